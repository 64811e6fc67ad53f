"""Makes wubi/wubi86.tsv, the text of the wubi dictionary: text, code, weight.

Characters come with all their codes. Words get theirs by the rule for words, from the
word list of the pinyin dictionary, so run pinyin_words.py first.
"""

import collections
import functools
import gzip
import pathlib
import re
import sqlite3

import characters
import packages
import shapes

RESOURCES = pathlib.Path(__file__).parent.parent

# Uses per 10^9 words. Most words share their code with others, so rare ones would
# only stand in the way of those that a person means.
RAREST_WORD = 200


COMMON_PHRASE = 20_000
FAR_AHEAD = 8  # 不知道 is used that much more than 再生产

# Parts that stand on the left or on top and have one letter of their own.
SIMPLE_PARTS = dict(zip("钅讠纟车马土木氵亻火王石口阝日月女虫忄扌禾米目艹", "qyxlcfsiwogdkbjevjnrtoha", strict=True))

# A code that only one source has is worth a tenth of the usual one, which then makes
# the codes of words.
UNUSUAL = 10


def source_codes(table):
    """{character: {code, ...}}"""
    folder = packages.debian("ibus-table-wubi", "1.8.12-1") / "usr/share/ibus-table/tables"
    database = sqlite3.connect(f"file:{folder / table}?mode=ro&immutable=1", uri=True)
    codes = collections.defaultdict(set)
    for text, code in database.execute("SELECT phrase, tabkeys FROM phrases"):
        if shapes.is_unified(text) and re.fullmatch("[a-y]{1,4}", code):
            codes[text].add(code)
    return codes


@functools.cache
def character_codes():
    """{character: [code, ...]}, the full code that words are made from first."""
    wide = source_codes("wubi-haifeng86.db")
    # This one has the fourth letters that the other leaves out.
    complete = source_codes("wubi-jidian86.db")
    standard = characters.standard_characters()
    codes = {}
    for character in wide.keys() | (complete.keys() & standard.keys()):
        usual = complete.get(character) or wide[character]
        found = wide.get(character, set()) | usual
        codes[character] = sorted(found, key=lambda code: (code not in usual, -len(code), code))
    missing = {character: code_by_analogy(character, codes) for character in standard if character not in codes}
    return codes | {character: [code] for character, code in missing.items() if code}


@functools.cache
def _by_second_part():
    found = collections.defaultdict(list)
    for character, (kind, parts) in shapes.compositions().items():
        if len(parts) == 2 and parts[0] in SIMPLE_PARTS:
            found[kind, parts[1]].append(character)
    return found


def code_by_analogy(character, codes):
    """𬬻 is coded like 轳, but for the first part."""
    kind, parts = shapes.compositions().get(character, ("", []))
    if len(parts) != 2 or parts[0] not in SIMPLE_PARTS:
        return None
    likely = collections.Counter(
        codes[other][0][1:] for other in _by_second_part()[kind, parts[1]] if other in codes and other != character
    )
    return SIMPLE_PARTS[parts[0]] + min(likely, key=lambda rest: (-likely[rest], rest)) if likely else None


def word_code(text, full):
    """The code of a word of two or more characters; None when a character has none."""
    parts = [full.get(character) for character in text]
    if None in parts:
        return None
    if len(parts) == 2:
        return parts[0][:2] + parts[1][:2]
    if len(parts) == 3:
        return parts[0][0] + parts[1][0] + parts[2][:2]
    return parts[0][0] + parts[1][0] + parts[2][0] + parts[-1][0]


def phrases(full, rows):
    """(code, -weight, text) of what people write often, such as 不知道.

    Behind the words of its code, unless they are far rarer.
    """
    lightest, heaviest, known = {}, collections.Counter(), set()
    for code, weight, text in rows:
        lightest[code] = min(lightest.get(code, -weight), -weight)
        heaviest[code] = max(heaviest[code], -weight)
        known.add(text)
    for name in ("pairs", "triples"):
        with gzip.open(RESOURCES / f"words/counted/{name}.tsv.gz", "rt", encoding="utf-8") as lines:
            for line in lines:
                parts, uses = line.rstrip("\n").split("\t")
                text = parts.replace(" ", "")
                if int(uses) >= COMMON_PHRASE and 3 <= len(text) <= 6 and text not in known:
                    known.add(text)
                    code, weight = word_code(text, full), int(uses)
                    if code and weight < FAR_AHEAD * heaviest[code]:
                        weight = max(1, min(weight, lightest[code] - 1))
                    if code:
                        yield code, -weight, text


def main():
    weights = collections.Counter()
    for line in (RESOURCES / "words/pinyin.tsv").open(encoding="utf-8"):
        text, _, weight = line.split("\t")
        weights[text] += int(weight)
    inside = collections.Counter()
    for text, weight in weights.items():
        if len(text) > 1:
            for character in text:
                inside[character] += weight

    codes = character_codes()
    full = {character: found[0] for character, found in codes.items()}

    rows = []
    for character, found in codes.items():
        # Words are mostly typed whole, so what a character does inside them counts little.
        weight = max(1, weights[character] + inside[character] // 10)
        for code in found:
            usual = len(code) < len(found[0]) or code == found[0]
            rows.append((code, -weight if usual else -max(1, weight // UNUSUAL), character))
    for text, weight in weights.items():
        if len(text) > 1 and weight >= RAREST_WORD:
            code = word_code(text, full)
            if code and len(code) == 4:
                rows.append((code, -weight, text))
    rows += list(phrases(full, rows))
    rows.sort()
    with (RESOURCES / "wubi/wubi86.tsv").open("w", encoding="utf-8", newline="\n") as out:
        out.writelines(f"{text}\t{code}\t{-weight}\n" for code, weight, text in rows)


if __name__ == "__main__":
    main()
