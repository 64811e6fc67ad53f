/*
 * Pairs of typed pinyin and the Chinese sentence it stands for, kept as constant data that a test
 * or benchmark can loop over.
 */
#pragma once

// For tests and benchmarks: what people type all day, and what they want first.

namespace mivora {

// Both members point to string literals, which last as long as the program, so nothing has to be
// freed or copied.
struct EverydaySentence {
  const char* typed;
  const char* text;
};

// Being inline, the array is one and the same in every source file that includes it. The pinyin
// has no spaces, tones or separators, so finding the syllables is part of the task: nichifanlema
// has to be split into ni, chi, fan, le and ma to give the five characters of 你吃饭了吗.
inline constexpr EverydaySentence kEverydaySentences[] = {
    {"jintiantianqihenhao", "今天天气很好"},
    {"womenmingtianqubeijingkaihui", "我们明天去北京开会"},
    {"zhegewentiwoyebuzhidao", "这个问题我也不知道"},
    {"nichifanlema", "你吃饭了吗"},
    {"woxianzaizailushang", "我现在在路上"},
    {"wanshangyiqichifanba", "晚上一起吃饭吧"},
    {"zhegedongxiduoshaoqian", "这个东西多少钱"},
    {"qingwenchezhanzenmezou", "请问车站怎么走"},
    {"mingtianzaoshangbadianjian", "明天早上八点见"},
    {"woxiangheyibeikafei", "我想喝一杯咖啡"},
    {"tamenyijinghuijiale", "他们已经回家了"},
    {"jintianwanshangyoukongma", "今天晚上有空吗"},
    {"xiexienidebangzhu", "谢谢你的帮助"},
    {"woyaoqumaidongxi", "我要去买东西"},
    {"zhoumowomenqupashan", "周末我们去爬山"},
    {"meiguanxibuyongdanxin", "没关系不用担心"},
    {"nijiaoshenmemingzi", "你叫什么名字"},
    {"woxihuantingyinyue", "我喜欢听音乐"},
    {"waimianzhengzaixiayu", "外面正在下雨"},
    {"qingbawenjianfageiwo", "请把文件发给我"},
    {"huiyishijiangaidaoxiawu", "会议时间改到下午"},
    {"wozuijingongzuohenmang", "我最近工作很忙"},
    {"zhebudianyingfeichanghaokan", "这部电影非常好看"},
    {"womenshenmeshihouchufa", "我们什么时候出发"},
    {"haizimendouzaixuexiao", "孩子们都在学校"},
    {"shoujimeidianle", "手机没电了"},
    {"wobutaimingbainideyisi", "我不太明白你的意思"},
    {"zhunishengrikuaile", "祝你生日快乐"},
    {"bangwodayigedianhua", "帮我打一个电话"},
    {"zhejiafanguandecaihenhaochi", "这家饭馆的菜很好吃"},
    {"wodediannaohuaile", "我的电脑坏了"},
    {"xiagexingqikaishifangjia", "下个星期开始放假"},
    {"zhongguodelishihenchang", "中国的历史很长"},
    {"qingzaishuoyibian", "请再说一遍"},
    {"tamingtianbulaishangban", "他明天不来上班"},
    {"womenxuyaogengduodeshijian", "我们需要更多的时间"},
};

}  // namespace mivora
