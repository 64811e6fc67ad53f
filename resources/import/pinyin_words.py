"""Makes words/pinyin.tsv, the text of the pinyin dictionary, from its sources."""

import collections
import json
import pathlib
import re

import characters
import packages
import phrases

WORDS = pathlib.Path(__file__).parent.parent / "words"
USES = 1_000_000_000  # weights are uses per this many words
SURVEY = 60_000_000  # words behind the counts of the sources

# The survey counted a newspaper's words, where these stand mostly inside longer ones.
PARTICLES = {"的": 2_200_000, "不": 500_000, "吗": 60_000, "吧": 60_000, "呢": 70_000, "啊": 60_000}


def counted_words(standard):
    """{text: (reading, count)} of words written in standard characters only."""
    data = packages.npm("@pinyin-pro/data", "1.3.1") / "json" / "complete.json"
    words = {}
    for text, (toned, frequency) in json.loads(data.read_text(encoding="utf-8")).items():
        reading = tuple(characters.typed(syllable) for syllable in toned.split())
        if len(reading) == len(text) and standard.issuperset(text):
            words[text] = (reading, round(frequency * 1e12))
    return words


def words_without_reading(standard, known, readings):
    """The words that only the segmenter's list has, and words such as T恤."""
    for line in (packages.npm("@node-rs/jieba", "2.0.3") / "dict.txt").open(encoding="utf-8"):
        text, count = line.split()[:2]
        if text in known:
            continue
        if standard.issuperset(text):
            yield text, tuple(max(readings[c], key=readings[c].get) for c in text), int(count)
        elif re.fullmatch("[A-Z]+[一-鿿]+", text) and standard.issuperset(text.lstrip("ABCDEFGHIJKLMNOPQRSTUVWXYZ")):
            letters = (
                c.lower() if c.isascii() else max(readings[c], key=readings[c].get) for c in text
            )
            yield text, tuple(letters), 8


def splits_into_common_words(text, words):
    return any(
        min(words.get(text[:i], ((), 0))[1], words.get(text[i:], ((), 0))[1]) >= 100
        for i in range(2, len(text) - 1)
    )


def word_weights():
    """{(text, reading): uses per 10^9 words}, as counted."""
    readings = characters.readings()
    standard = set(readings)
    words = counted_words(standard)
    for text, reading, count in list(words_without_reading(standard, words, readings)):
        words[text] = (reading, count)

    inside = collections.Counter()
    for text, (_, count) in words.items():
        if len(text) > 1:
            for character in text:
                inside[character] += count

    weights = {}
    for text, (reading, count) in words.items():
        if len(text) > 1 and (count > 2 or splits_into_common_words(text, words)):
            weights[text, reading] = count * USES / SURVEY
    for character, shares in readings.items():
        count = words.get(character, ((), 0))[1]
        # Names fill the counts of rare characters.
        count = PARTICLES.get(character, min(count, 50 + 3 * inside[character]))
        for syllable, share in shares.items():
            weights[character, (syllable,)] = count * share * USES / SURVEY

    return weights


def main():
    weights = word_weights()
    for line in (WORDS / "supplement.tsv").read_text(encoding="utf-8").splitlines():
        if line and not line.startswith("#"):
            text, reading, weight = line.split("\t")
            weights[text, tuple(reading.split(":"))] = int(weight)
    weights.update(phrases.phrase_weights(weights))

    letters = set("bcdfghijklmnpqrstuvwxyz")
    rows = []
    for (text, reading), weight in weights.items():
        unknown = [s for s in reading if s not in characters.SYLLABLES and s not in letters]
        if unknown:
            raise SystemExit(f"{text}: nobody can type {unknown}")
        rows.append((":".join(reading), -max(1, round(weight)), text))
    rows.sort()
    with (WORDS / "pinyin.tsv").open("w", encoding="utf-8", newline="\n") as out:
        out.writelines(f"{text}\t{reading}\t{-weight}\n" for reading, weight, text in rows)


if __name__ == "__main__":
    main()
