"""The 8,105 standard characters with their readings, from the Unicode data."""

import bz2
import re
import unicodedata

import packages

SYLLABLES = frozenset(
    """
    a ai an ang ao ba bai ban bang bao bei ben beng bi bian biao bie bin bing bo bu ca cai
    can cang cao ce cen ceng cha chai chan chang chao che chen cheng chi chong chou chu chua
    chuai chuan chuang chui chun chuo ci cong cou cu cuan cui cun cuo da dai dan dang dao de
    dei den deng di dia dian diao die ding diu dong dou du duan dui dun duo e ei en eng er fa
    fan fang fei fen feng fo fou fu ga gai gan gang gao ge gei gen geng gong gou gu gua guai
    guan guang gui gun guo ha hai han hang hao he hei hen heng hong hou hu hua huai huan
    huang hui hun huo ji jia jian jiang jiao jie jin jing jiong jiu ju juan jue jun ka kai
    kan kang kao ke kei ken keng kong kou ku kua kuai kuan kuang kui kun kuo la lai lan lang
    lao le lei leng li lia lian liang liao lie lin ling liu long lou lu luan lun luo lv lve
    ma mai man mang mao me mei men meng mi mian miao mie min ming miu mo mou mu na nai nan
    nang nao ne nei nen neng ni nian niang niao nie nin ning niu nong nou nu nuan nuo nv nve
    o ou pa pai pan pang pao pei pen peng pi pian piao pie pin ping po pou pu qi qia qian
    qiang qiao qie qin qing qiong qiu qu quan que qun ran rang rao re ren reng ri rong rou ru
    rua ruan rui run ruo sa sai san sang sao se sen seng sha shai shan shang shao she shei
    shen sheng shi shou shu shua shuai shuan shuang shui shun shuo si song sou su suan sui
    sun suo ta tai tan tang tao te tei teng ti tian tiao tie ting tong tou tu tuan tui tun
    tuo wa wai wan wang wei wen weng wo wu xi xia xian xiang xiao xie xin xing xiong xiu xu
    xuan xue xun ya yan yang yao ye yi yin ying yo yong you yu yuan yue yun za zai zan zang
    zao ze zei zen zeng zha zhai zhan zhang zhao zhe zhei zhen zheng zhi zhong zhou zhu zhua
    zhuai zhuan zhuang zhui zhun zhuo zi zong zou zu zuan zui zun zuo
    """.split()
)

# What no keyboard layout can type as it is written, and how people type it.
_TYPED_AS = {"ng": "en", "n": "en", "hng": "heng", "lo": "luo"}


def typed(reading):
    """A toned syllable as it is typed: lower case, without tone, ü as v."""
    plain = unicodedata.normalize("NFD", reading.lower()).replace("u\u0308", "v")
    plain = "".join(c for c in plain if not unicodedata.combining(c)).replace("ɡ", "g")
    return _TYPED_AS.get(plain, plain)


def unihan(*properties):
    """{property: {character: value}}"""
    folder = packages.debian("unicode-data", "15.0.0-1") / "usr/share/unicode"
    found = {name: {} for name in properties}
    for path in sorted(folder.glob("Unihan_*.txt.bz2")):
        with bz2.open(path, "rt", encoding="utf-8") as lines:
            for line in lines:
                fields = line.rstrip("\n").split("\t")
                if len(fields) == 3 and fields[1] in found:
                    found[fields[1]][chr(int(fields[0][2:], 16))] = fields[2]
    return found


def standard_characters():
    """{character: rank}, 1 to 8105; the first 3,500 are the common ones."""
    ranks = unihan("kTGH")["kTGH"]
    return {c: int(value.split(":")[1]) for c, value in ranks.items()}


def readings():
    """{character: {typed syllable: share}} for the standard characters.

    The shares of one character add up to 1. A reading that the dictionaries list but
    the frequency survey never met gets 0.2 %.
    """
    data = unihan("kTGH", "kTGHZ2013", "kHanyuPinlu")
    result = {}
    for character in data["kTGH"]:
        listed = re.findall(r":(\S+)", data["kTGHZ2013"][character])
        counts = {typed(reading): 0 for reading in listed}
        for reading, count in re.findall(r"(\S+?)\((\d+)\)", data["kHanyuPinlu"].get(character, "")):
            if typed(reading) in counts:
                counts[typed(reading)] += int(count)
        counted = sum(counts.values())
        first = typed(listed[0])
        if counted == 0:
            counts[first] = counted = 1
        shares = {r: max(n / counted, 0.002) for r, n in counts.items()}
        total = sum(shares.values())
        result[character] = {r: share / total for r, share in shares.items()}
    return result
