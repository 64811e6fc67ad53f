"""Short phrases for the pinyin dictionary: words that everybody joins all day.

Sentences are composed of as few words as possible, so 我也 must stand in the
dictionary beside 沃野, or nobody gets 我也不知道. Counted sources list words only.
The phrases follow from small classes of very common words that go together, and
from words/phrases.txt, which names others one by one.
"""

import itertools
import pathlib

WORDS = pathlib.Path(__file__).parent.parent / "words"
USES = 1_000_000_000  # weights are uses per this many words

WHO = "我 你 您 他 她 它 我们 你们 他们 她们 咱们 大家 谁 自己"
WHICH = "这 那 哪 每 某"
COUNT = "一 两 三 四 五 六 七 八 九 十 几 半 多少 这 那 哪 每 下 上 第一 第二 这几 那几"
UNIT = (
    "个 位 本 杯 部 次 天 年 月 点 件 家 条 张 只 种 些 句 遍 下 块 元 岁 口 份 双 座 辆 间 层 台"
    " 片 场 顿 趟 封 首 篇 支 把 瓶 碗 盒 包 斤 米 号 楼 周 分钟 小时 星期 个月"
)
HOW = "不 没 也 都 就 还 很 太 再 又 才 最 更 真 好 别 先 正 只 总 刚 正在 已经 一直 非常 比较 有点 一起 快"
WILL = "想 要 会 能 去 来 该 可以 应该 需要 喜欢 打算 准备 开始 不想 不要 不会 不能 没有"
DO = (
    "是 在 有 说 看 吃 喝 买 卖 做 走 到 给 用 让 写 听 问 打 找 开 睡 学 住 坐 等 玩 去 来 回 拿 带 送"
    " 发 接 见 懂 忘 记 叫 穿 换 教 读 洗 借 还 付 改 试 想 要 会 能 知道 觉得 回家 吃饭 睡觉 上班 下班"
)
END = "了 过 着 的 吗 吧 呢 得 到 完 好 给 在 来 去 起 上 下 出 一下 不到 不了 起来 出来"
QUALITY = (
    "好 大 小 多 少 高 低 长 短 远 近 快 慢 早 晚 冷 热 贵 难 累 忙 新 老 美 香 甜 辣 重 轻 干净 漂亮 便宜"
    " 好吃 好看 好听 高兴 简单 重要"
)
DAY = "今天 明天 昨天 现在 刚才 最近 晚上 早上"
WITH = "把 给 对 跟 和 向 从 到 为 被 让 叫 请 帮 带 在 找 等 陪 比 像"
PLACE = "这里 那里 这儿 那儿 哪里 哪儿 家 家里 学校 公司 北京 上海"
AFTER_WHO = "的 也 都 不 就 还 又 再 很 太 没 是 在 有 把 给 被 让 跟 和 对 想 要 会 能 去 来 说 看 叫 用 做 走 到 吃 喝 买 住 得 该 可以 觉得"

# Who goes with whom, and how much more often than chance.
PATTERNS = [
    (WHO, AFTER_WHO, 6),
    (WHO, DAY, 6),
    (DAY, "是 有 去 要 不 没 我 你 他 就 都", 2),
    ("这是 那是 不是 就是 都是 也是 还是", "我 你 他 她 谁 我的 你的 什么", 3),
    (WHICH, "是 都 也 就 不 里 边 样 时候 么多", 3),
    (COUNT, UNIT, 8),
    (HOW, DO, 3),
    (HOW, QUALITY, 8),
    (HOW, WILL, 3),
    (WILL, DO, 4),
    (DO, END, 3),
    (QUALITY, "的 了 吗 吧 得 一点 多了 极了", 4),
    (WITH, WHO, 4),
    ("在 去 到 来 从 回", PLACE, 6),
    ("请 帮我 给我 让我 请你 麻烦", DO + " 再 把 稍 不要", 2),
]


def _split(phrase, readings):
    """The reading of a phrase that is named without one: longest known words first."""
    reading = []
    while phrase:
        length = next(n for n in range(len(phrase), 0, -1) if phrase[:n] in readings)
        reading += readings[phrase[:length]][0]
        phrase = phrase[length:]
    return tuple(reading)


def phrase_weights(weights):
    """{(text, reading): weight} of phrases that `weights`, a table of that form, lacks."""
    readings = {}
    heaviest = {}
    for (text, reading), weight in weights.items():
        if weight > readings.get(text, (None, 0))[1]:
            readings[text] = reading, weight
        heaviest[reading] = max(heaviest.get(reading, 0), weight)

    phrases = {}
    for first, second, odds in PATTERNS:
        for a, b in itertools.product(first.split(), second.split()):
            if a == b or a not in readings or b not in readings:
                continue
            weight = readings[a][1] * readings[b][1] / USES * odds
            key = a + b, readings[a][0] + readings[b][0]
            phrases[key] = max(phrases.get(key, 0), weight)
    for key, weight in phrases.items():
        # 实在 is a word and 是在 a chance meeting: the word stays first.
        word = heaviest.get(key[1], 0)
        phrases[key] = min(weight, word / 2) if word > weight / 8 and word > 2000 else weight

    for line in (WORDS / "phrases.txt").read_text(encoding="utf-8").splitlines():
        for phrase in () if line.startswith("#") else line.split():
            key = phrase, _split(phrase, readings)
            phrases[key] = max(phrases.get(key, 0), 20_000)
    return {
        key: weight
        for key, weight in phrases.items()
        if weight >= 200 and weight > weights.get(key, 0)
    }
