"""Makes wubi/wubi86.tsv, the text of the wubi dictionary: text, code, weight.

Characters come with all their codes. Words get theirs by the rule for words, from the
word list of the pinyin dictionary, so run pinyin_words.py first.
"""

import collections
import pathlib
import sqlite3

import characters
import packages
import shapes

RESOURCES = pathlib.Path(__file__).parent.parent

# Uses per 10^9 words. Most words share their code with others, so rare ones would
# only stand in the way of those that a person means.
RAREST_WORD = 200


def character_codes():
    """{character: [code, ...]}, each list in byte order."""
    folder = packages.debian("ibus-table-wubi", "1.8.12-1") / "usr/share/ibus-table/tables"
    table = sqlite3.connect(f"file:{folder / 'wubi-haifeng86.db'}?mode=ro&immutable=1", uri=True)
    codes = collections.defaultdict(list)
    for text, code in table.execute("SELECT phrase, tabkeys FROM phrases ORDER BY tabkeys"):
        if len(text) == 1 and shapes.is_unified(text):
            codes[text].append(code.lower())  # one stands there as TRUE
    return codes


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
    # The longest code; of several the first.
    full = {character: max(found, key=len) for character, found in codes.items()}

    rows = []
    for character, found in codes.items():
        # Words are mostly typed whole, so what a character does inside them counts little.
        weight = max(1, weights[character] + inside[character] // 10)
        rows += [(code, -weight, character) for code in found]
    for text, weight in weights.items():
        if len(text) > 1 and weight >= RAREST_WORD:
            code = word_code(text, full)
            if code and len(code) == 4:
                rows.append((code, -weight, text))
    rows.sort()
    with (RESOURCES / "wubi/wubi86.tsv").open("w", encoding="utf-8", newline="\n") as out:
        out.writelines(f"{text}\t{code}\t{-weight}\n" for code, weight, text in rows)


if __name__ == "__main__":
    main()
