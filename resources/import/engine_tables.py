"""Makes the tables of Chinese that are compiled into the engine."""

import collections
import math
import pathlib

import characters
import pinyin_words

ENGINE = pathlib.Path(__file__).parent.parent.parent / "engine"

LETTERS = "bcdfghijklmnpqrstuvxyz"
# Rows whose value is fixed, whatever the survey says.
PINNED = {
    "shi": -3.4559, "yi": -3.7606, "de": -4.1645, "er": -5.4808, "a": -6.9019,
    "b": -10.8510, "l": -16.7195, "j": -17.8269,
}  # fmt: skip
UNSEEN = -17.0
LONE_LETTER = -14.0  # far below every syllable in use


def syllable_frequencies():
    counts = collections.Counter()
    words = pinyin_words.Words()
    weights = pinyin_words.word_weights(words, pinyin_words.language_model(words))
    for (_, reading), weight in weights.items():
        for syllable in reading:
            if syllable in characters.SYLLABLES:
                counts[syllable] += weight
    total = sum(counts.values())
    values = {letter: LONE_LETTER for letter in LETTERS}
    for syllable in characters.SYLLABLES - {"rua"}:
        count = counts[syllable]
        values[syllable] = max(math.log(count / total), UNSEEN) if count else UNSEEN
    values["lue"], values["nue"] = values["lve"], values["nve"]
    values.update(PINNED)
    rows = "".join(f'{{"{s}", {value:.4f}f}},\n' for s, value in sorted(values.items()))
    (ENGINE / "spelling" / "syllable_frequencies.inc").write_text(
        "// Syllables and lone letters with the natural logarithms of their frequencies, in byte\n"
        "// order. Made by resources/import/engine_tables.py.\n" + rows
    )


def common_characters():
    ranks = characters.standard_characters()
    common = sorted(ord(c) for c, rank in ranks.items() if rank <= 3500)
    lines = []
    for start in range(0, len(common), 12):
        lines.append("    " + " ".join(f"0x{c:04X}," for c in common[start : start + 12]) + "\n")
    (ENGINE / "candidates" / "common_characters.inc").write_text(
        "// The 3,500 common Chinese characters, ascending. Made by\n"
        "// resources/import/engine_tables.py.\n" + "".join(line.lstrip() for line in lines)
    )


if __name__ == "__main__":
    syllable_frequencies()
    common_characters()
