"""Makes words/today.tsv: surnames with their forms of address, common names, and the words of
words/recent.txt, which the counted sources lack. Run pinyin_words.py first.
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


# Read otherwise in these words than alone.
INSIDE = {"查重": "cha:chong", "降重": "jiang:chong", "还贷": "huan:dai", "得物": "de:wu", "煲仔": "bao:zai", "地三鲜": "di:san:xian", "洗地": "xi:di", "打卡地": "da:ka:di", "回调": "hui:diao"}  # fmt: skip
RECENT_WEIGHT = 3000


def recent():
    for line in (WORDS / "recent.txt").open(encoding="utf-8"):
        if not line.startswith("#"):
            yield from line.split()


def readings():
    """{character or word: its usual reading}, and {reading: the weight of its heaviest word}"""
    found, heaviest = {}, {}
    for line in (WORDS / "pinyin.tsv").open(encoding="utf-8"):
        text, reading, weight = line.split("\t")
        found.setdefault(text, []).append((-int(weight), reading))
        heaviest[reading] = max(heaviest.get(reading, 0), int(weight))
    return {text: min(ways)[1] for text, ways in found.items()} | INSIDE, heaviest


def main():
    known, heaviest = readings()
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
    for word in recent():
        reading = ":".join(spell(word))
        # 取件 stays behind 区间, which is older and more often meant.
        namesake = heaviest.get(reading, 0)
        add(word, reading, min(RECENT_WEIGHT, 0.9 * namesake) if namesake >= 1000 else RECENT_WEIGHT)
    with (WORDS / "today.tsv").open("w", encoding="utf-8", newline="\n") as out:
        out.writelines(f"{text}\t{reading}\t{weight}\n" for (reading, text), weight in sorted(rows.items()))


if __name__ == "__main__":
    main()
