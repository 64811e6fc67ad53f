"""Makes uv_chars.tsv and the three schemes of auxcode/, by which people find a character
through its strokes, its parts or its wubi code. Run wubi.py's sources first: the weights
come from words/pinyin.tsv.
"""

import collections
import functools
import hashlib
import itertools
import json
import pathlib
import re

import characters
import packages
import shapes
import wubi

RESOURCES = pathlib.Path(__file__).parent.parent

# What people call the parts that are no characters of their own, or not by their reading.
PART_NAMES = {
    part: names.split(",")
    for part, names in (
        pair.split("=")
        for pair in """
        一=heng,yi 丨=shu 丿=pie 丶=dian 乀=na 亅=gou 乙=yi,zhe 乚=gou 亠=tou 冖=bao,mi 冫=bing
        丷=ba,dian 亻=ren 彳=ren,chi 讠=yan 饣=shi 飠=shi 纟=si 糹=si 糸=si,mi 钅=jin 刂=dao ⺈=dao
        氵=shui 氺=shui 灬=huo,dian 忄=xin 扌=shou 龵=shou 犭=quan,gou 礻=shi 衤=yi 𧘇=yi 阝=er,fu
        卩=er,jie 辶=zou ⻎=zou 廴=jian,yin 疒=bing 宀=bao,mian 艹=cao 卄=cao ⺮=zhu ⻊=zu 龰=zu
        攵=wen,pu ⺙=wen,pu 攴=pu,wen 夂=wen,zhi 囗=kou,wei 匚=kuang,fang 匸=kuang 冂=kuang,jiong
        凵=kuang,kan 勹=bao 厶=si 彡=pie,shan 罒=si,wang 爫=zhua 爪=zhua,zhao 覀=xi 虍=hu 𠂇=zuo
        𠂉=ren 㔾=er,jie 朩=mu 丬=jiang 巛=chuan 彐=xue,ji ⺕=xue 彑=ji ⺊=bu ⺌=xiao ⺍=xue ⺶=yang
        ⺧=niu 牜=niu ⺼=rou,yue 龶=qing,sheng 龷=gong 龸=shang 龺=zhao 𠃓=yang 耂=lao 䒑=cao 廾=cao,gong
        丆=chang 㐄=zhong 隹=zhui 髟=biao 豸=zhi 殳=shu 癶=deng,bo 幺=yao 亍=chu 乂=cha,yi 肀=yu
        """.split()
    )
}

# Wholes that nobody takes apart, although some dictionaries do.
LARGEST_WHOLE = 7


@functools.cache
def radicals():
    path = packages.debian("unicode-data", "15.0.0-1") / "usr/share/unicode"
    text = (path / "EquivalentUnifiedIdeograph.txt").read_text(encoding="utf-8")
    return {chr(int(code, 16)) for code in re.findall(r"^2[EF]\w+ *; (\w+)", text, re.MULTILINE)}


def is_whole(character):
    """Whether a person sees the character as one part."""
    size = len(shapes.strokes().get(character, ""))
    return (
        size <= 3
        or (character in radicals() and size <= LARGEST_WHOLE)
        or len(shapes.parts(character)) < 2
    )


def ways_apart(character):
    """Lists of parts, from the coarsest to the finest."""
    current = shapes.parts(character)
    if len(current) < 2:
        return []
    ways = [current]
    kind, _ = shapes.compositions()[character]
    if kind == "r3tr" and current[0] in _pairs():
        ways.append([current[0], _pairs()[current[0]]])
    while True:
        finer = [
            piece
            for part in current
            for piece in ([part] if is_whole(part) else shapes.parts(part))
        ]
        if finer == current:
            return ways
        ways.append(finer)
        current = finer


@functools.cache
def _pairs():
    """{木: 林}"""
    standard = characters.standard_characters()
    return {
        parts[0]: character
        for character, (kind, parts) in shapes.compositions().items()
        if kind == "ra" and character in standard
    }


def plain_readings():
    """{character: [typed syllable, ...]}, the most frequent first."""
    result = {
        character: sorted(shares, key=shares.get, reverse=True)
        for character, shares in characters.readings().items()
    }
    for character, reading in characters.unihan("kMandarin")["kMandarin"].items():
        result.setdefault(character, [characters.typed(reading.split()[0])])
    return result


def toned_readings():
    data = characters.unihan("kMandarin", "kTGHZ2013")
    result = {character: reading.split()[:1] for character, reading in data["kMandarin"].items()}
    for character, listed in data["kTGHZ2013"].items():
        first = result.get(character, [])
        result[character] = list(dict.fromkeys(first + re.findall(r":(\S+)", listed)))
    return result


def character_uses():
    uses = collections.Counter()
    for line in (RESOURCES / "words/pinyin.tsv").open(encoding="utf-8"):
        text, _, weight = line.split("\t")
        for character in text:
            uses[character] += int(weight)
    return uses


def write_scheme(name, titles, alphabet, longest, example, codes):
    folder = RESOURCES / "auxcode"
    rows = [f"{c}\t{','.join(codes[c])}\n" for c in sorted(codes) if codes[c]]
    data = "".join(rows).encode()
    (folder / f"{name}.chars.tsv").write_bytes(data)
    manifest = {
        "schema_version": 1,
        "kind": "aux_code",
        "id": name,
        **titles,
        "version": "1",
        "aux_code": {
            "alphabet": alphabet,
            "max_code_len": longest,
            "data": "chars.tsv",
            "data_sha256": hashlib.sha256(data).hexdigest(),
            "example": example,
        },
    }
    text = json.dumps(manifest, ensure_ascii=False, indent=2) + "\n"
    (folder / f"{name}.scheme.json").write_text(text, encoding="utf-8")


def main():
    strokes = shapes.strokes()
    plain = plain_readings()
    toned = toned_readings()
    uses = character_uses()
    in_use = set(characters.standard_characters()) | set(characters.unihan("kUnihanCore2020")["kUnihanCore2020"])

    ways = {character: ways_apart(character) for character in in_use}
    parts = {part for found in ways.values() for way in found for part in way}
    names = {
        character: list(dict.fromkeys(PART_NAMES.get(character, []) + plain.get(character, [])))
        for character in in_use | parts
    }

    with (RESOURCES / "uv_chars.tsv").open("w", encoding="utf-8", newline="\n") as out:
        out.write("# character, strokes, readings, codes as a part, uses, ways to take it apart\n")
        for character in sorted(in_use | parts):
            # A character's own readings come first; other programs show and search them.
            codes = dict.fromkeys(plain.get(character, []) + names[character])
            apart = ";".join(" ".join(way) for way in ways.get(character, []))
            fields = [
                character,
                strokes.get(character, ""),
                ",".join(toned.get(character, [])),
                ",".join(codes),
                str(uses[character]),
                apart,
            ]
            if fields[1] or fields[3]:
                out.write("\t".join(fields) + "\n")

    def letters(part):
        return list(dict.fromkeys(name[0] for name in names[part][:2])) if part in PART_NAMES else [
            name[0] for name in names[part][:1]
        ]  # fmt: skip

    components = {}
    for character in in_use:
        # The coarsest and the finest way: 湖 is 氵 and 胡, or 氵 and 月.
        found = [[character]] if is_whole(character) else ways[character]
        pairs = (
            itertools.product(letters(way[0]), letters(way[-1])) for way in (found[0], found[-1])
        )
        components[character] = list(dict.fromkeys("".join(pair) for pair in itertools.chain(*pairs)))
    write_scheme(
        "components",
        {"name": "部件", "name_en": "Components"},
        "abcdefghijklmnopqrstuvwxyz",
        2,
        {"zh": "好：女 n，子 z", "en": "好: 女 n, 子 z"},
        components,
    )
    write_scheme(
        "wubi",
        {"name": "五笔", "name_en": "Wubi"},
        "abcdefghijklmnopqrstuvwxy",
        4,
        {"zh": "好：vbg", "en": "好: vbg"},
        {c: found[:1] for c, found in wubi.character_codes().items() if c in in_use},
    )
    write_scheme(
        "strokes",
        {"name": "笔画", "name_en": "Strokes"},
        "hspnz",
        8,
        {"zh": "好：折撇横折竖横 zphzsh", "en": "好: zphzsh"},
        {c: [strokes[c][:8]] for c in in_use if c in strokes},
    )


if __name__ == "__main__":
    main()
