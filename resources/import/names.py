"""Makes words/today.tsv: surnames with their forms of address, common names, and words of the
last years, which the counted sources lack. Run pinyin_words.py first.
"""

import pathlib

WORDS = pathlib.Path(__file__).parent.parent / "words"

# The commonest first. Those after "/" weigh a third.
SURNAMES = (
    "王李张刘陈杨赵黄周吴徐孙胡朱高林何郭马罗梁宋郑谢韩唐冯于董萧程曹袁邓许傅沈曾彭吕苏卢蒋蔡贾丁魏薛叶阎余潘杜戴夏钟汪田任姜范方石姚谭廖邹熊金陆郝孔白崔康毛邱秦江史顾侯邵孟龙万段"
    "/雷钱汤尹黎易常武乔贺赖龚文庞樊兰殷施陶洪翟安颜倪严牛温芦季俞章鲁葛伍韦申尤毕聂丛焦向柳邢路岳齐梅莫庄辛管祝左涂谷祁时舒耿牟卜詹关苗凌费纪靳盛童欧甄项曲成游阳裴席卫查屈鲍位覃霍翁隋植甘景薄单包司柏宁柯阮桂闵解强柴华车冉房边辜吉饶刁瞿戚丘古米池滕晋苑邬臧畅宫来嵺苟全褚廉简娄盖符奚木穆党燕郎邸冀谈姬屠连郜晏栾郁商蒙计喻揭窦迟宇敖糜鄢冷卓花仇艾蓝都巩稽井练仲乐虞卞封竺冼原官衣楚佟栗匡宗应台巫鞠僧桑荆谌银扬明沙薄伏岑习胥保和蔺"
)
READ = {"曾": "zeng", "单": "shan", "解": "xie", "仇": "qiu", "查": "zha", "盖": "ge", "乐": "yue", "都": "du", "薄": "bo", "覃": "qin", "翟": "zhai", "瞿": "qu", "任": "ren", "尤": "you", "石": "shi", "沈": "shen", "阮": "ruan", "冯": "feng", "车": "che", "尹": "yin", "万": "wan", "应": "ying", "贾": "jia", "卜": "bu", "殷": "yin"}  # fmt: skip
ADDRESS = {"老师": 9000, "先生": 7000, "总": 6000, "女士": 4000, "经理": 3000, "医生": 3000, "哥": 2500, "姐": 2500, "师傅": 2500, "叔叔": 1200, "阿姨": 2000, "教授": 1500, "同学": 1500, "律师": 800, "主任": 1500, "校长": 700, "局长": 400, "工": 300}  # fmt: skip
GIVEN = "伟 芳 娜 敏 静 丽 强 磊 军 洋 勇 艳 杰 娟 涛 明 超 霞 平 刚 鹏 辉 玲 婷 浩 宇 欣怡 子涵 梓涵 雨涵 浩然 宇轩 子轩 佳怡 思远 建国 建华 志强 秀英 桂英 晓明 小红 丽丽 婷婷 雪梅 海燕 俊杰 文博 一诺 梓萱".split()  # fmt: skip
LATELY = """
健康码 网课 带货 直播带货 学区房 单身狗 核酸 核酸检测 行程码 抗原 阳性 密接 居家办公 线上会议 腾讯会议 钉钉 飞书 企业微信 小程序 公众号 视频号 朋友圈 扫码 扫一扫
付款码 收款码 支付宝 花呗 余额宝 微信支付 拼多多 小红书 抖音 快手 哔哩哔哩 知乎 豆瓣 美团 饿了么 滴滴 顺丰 菜鸟驿站 京东 淘宝 闲鱼 携程 高德地图 网易云 爱奇艺 优酷 喜马拉雅 得物
外卖 外卖小哥 快递员 骑手 网约车 共享单车 充电宝 充电桩 新能源车 电动车 特斯拉 比亚迪 蔚来 小鹏 理想汽车 华为 小米 荣耀 大疆 瑞幸 喜茶 奈雪 蜜雪冰城 星巴克 海底捞 肯德基 麦当劳
奶茶 珍珠奶茶 杨枝甘露 螺蛳粉 酸辣粉 麻辣烫 麻辣香锅 小龙虾 烤冷面 煎饼果子 自热火锅 气泡水 拿铁 美式 冰美式 燕麦奶 牛油果 车厘子 三文鱼 轻食 减脂餐 预制菜
内卷 躺平 摆烂 社恐 社死 破防 上头 下头 打卡 种草 拔草 安利 吐槽 弹幕 网红 主播 博主 大佬 小哥哥 小姐姐 工具人 打工人 社畜 凡尔赛 佛系 柠檬精 杠精 干饭 干饭人 干货 剧透 追剧 刷剧
云计算 大数据 人工智能 机器学习 深度学习 大模型 大语言模型 提示词 智能体 区块链 比特币 元宇宙 虚拟机 微服务 运维 前端 后端 全栈 产品经理 需求文档 灰度发布 容器化 开源 代码审查 单元测试 接口文档
数据库 中间件 负载均衡 高并发 二维码 验证码 人脸识别 指纹解锁 固态硬盘 显卡 机械键盘 蓝牙耳机 降噪耳机 平板电脑 智能手表 扫地机器人 空气炸锅 破壁机 洗碗机 投影仪
考研 考公 考编 保研 双减 双一流 选调生 公务员 事业编 简历 面试官 内推 校招 社招 秋招 春招 实习生 试用期 五险一金 公积金 社保 个税 年终奖 绩效 加班费 调休 年假 带薪休假 离职 裁员 跳槽 背锅 甩锅
首付 房贷 公摊 二手房 物业费 房东 中介 合租 整租 民宿 高铁 动车 地铁口 打车 拼车 顺风车 自驾游 攻略 露营 飞盘 剧本杀 密室逃脱 健身房 瑜伽垫 普拉提 动感单车 马拉松 核心力量
二胎 三胎 月嫂 早教 辅导班 家长群 班主任 接孩子 幼儿园 学而思 网友 群主 群聊 表情包 语音条 已读不回 拉黑 屏蔽 截图 录屏 点赞 转发 私信 热搜 流量 粉丝 关注 取关 自拍 美颜 滤镜 短视频
""".split()


def readings():
    """{character or word: its usual reading}"""
    found = {}
    for line in (WORDS / "pinyin.tsv").open(encoding="utf-8"):
        text, reading, weight = line.split("\t")
        found.setdefault(text, []).append((-int(weight), reading))
    return {text: min(ways)[1] for text, ways in found.items()}


def main():
    known = readings()
    rows = {}

    def add(text, reading, weight):
        rows[reading, text] = max(rows.get((reading, text), 0), round(weight))

    def spell(text):
        """By the longest words that are known."""
        if not text:
            return []
        length = next(n for n in range(len(text), 0, -1) if text[:n] in known)
        return [known[text[:length]], *spell(text[length:])]

    common, rarer = SURNAMES.split("/")
    for place, surname in enumerate(common + rarer):
        if surname not in known:
            continue
        reading = READ.get(surname, known[surname])
        share = 5 / (5 + place) if surname in common else 1 / (5 + place)
        for address, weight in ADDRESS.items():
            add(surname + address, ":".join([reading, *spell(address)]), 50 + weight * share)
        for number, given in enumerate(GIVEN if place < 40 else ()):
            add(surname + given, ":".join([reading, *spell(given)]), 20 + 2500 * share / (1 + number / 8))
    for word in LATELY:
        add(word, ":".join(spell(word)), 3000)
    with (WORDS / "today.tsv").open("w", encoding="utf-8", newline="\n") as out:
        out.writelines(f"{text}\t{reading}\t{weight}\n" for (reading, text), weight in sorted(rows.items()))


if __name__ == "__main__":
    main()
