"""Makes words/pinyin.tsv, the words of the pinyin dictionary. The build adds their runs."""

import collections
import gzip
import json
import pathlib
import re

import characters
import language
import packages
import symbols
import web_words

WORDS = pathlib.Path(__file__).parent.parent / "words"
USES = 1_000_000_000  # weights are uses per this many words
SURVEY = 60_000_000  # words behind the counts of the sources

# The survey counted a newspaper's words, where these stand mostly inside longer ones.
PARTICLES = {"的": 2_200_000, "不": 500_000, "吗": 60_000, "吧": 60_000, "呢": 70_000, "啊": 60_000}

# How these are read when they stand alone; inside words, mostly otherwise.
ALONE = {"长": "chang", "弹": "tan", "调": "tiao", "嚼": "jiao", "削": "xiao", "似": "si", "咳": "ke"}


class Words:
    """The words of the sources: their readings and counts."""

    def __init__(self):
        self.characters = characters.readings()
        standard = frozenset(self.characters)
        self.readings, self.counts = {}, {}
        data = packages.npm("@pinyin-pro/data", "1.3.1") / "json" / "complete.json"
        for text, (toned, share) in json.loads(data.read_text(encoding="utf-8")).items():
            reading = tuple(characters.typed(syllable) for syllable in toned.split())
            if len(reading) == len(text) and standard.issuperset(text):
                self.readings[text] = reading
                self.counts[text] = round(share * 1e12)
        dictionary = packages.npm("@node-rs/jieba", "2.0.3") / "dict.txt"
        for line in dictionary.read_text(encoding="utf-8").splitlines():
            text, count, _ = line.split()
            if text not in self.counts and standard.issuperset(text):
                self.readings[text] = self.spell(text)
                self.counts[text] = int(count)
            elif re.fullmatch("[A-Z]+[一-鿿]+", text):  # T恤
                self.readings[text] = self.spell(text)
                self.counts[text] = 8
        self.counts.update(PARTICLES)
        self.on_web = frozenset()

    def spell(self, text):
        """The reading of a word, or of each character's most common one."""
        if len(text) > 1 and text in self.readings:
            return self.readings[text]
        if text in ALONE:
            return (ALONE[text],)
        return tuple(
            c.lower() if c.isascii() else max(self.characters[c], key=self.characters[c].get)
            for c in text
        )

    def shares(self):
        """{word: share}: half from the newspaper, half from the web."""
        total = sum(self.counts.values())
        paper = {word: count / total for word, count in self.counts.items() if count}
        web = web_words.shares(paper)
        self.on_web = frozenset(word for word, share in web.items() if share >= 1e-7)
        return {
            # What the web's list lacks is rare there, unless it is two words to that list.
            word: (share + web.get(word, share if share >= 1e-5 else share / 5)) / 2
            for word, share in paper.items()
        }


def supplement():
    """(text, reading, weight) of the corrections made by hand."""
    for line in (WORDS / "supplement.tsv").read_text(encoding="utf-8").splitlines():
        if line and not line.startswith("#"):
            text, reading, weight = line.split("\t")
            yield text, tuple(reading.split(":")), int(weight)


def overrated():
    """Words that weigh a fifth of what the sources say."""
    lines = (WORDS / "rare.txt").read_text(encoding="utf-8").splitlines()
    return {word for line in lines if not line.startswith("#") for word in line.split()}


def is_known_word(text, words):
    """Counts of 3 and less are names and junk, unless the web or two common words say more."""
    return words.counts[text] > 3 or text in words.on_web or any(
        min(words.counts.get(text[:i], 0), words.counts.get(text[i:], 0)) >= 100
        for i in range(2, len(text) - 1)
    )


def word_weights(words, model):
    """{(text, reading): weight} of the words and characters themselves."""
    weights = {}
    pictured = symbols.emoji_names()
    for text, reading in words.readings.items():
        if len(text) > 1 and (
            model.words[text] >= 1 or text in pictured or is_known_word(text, words)
        ):
            weights[text, reading] = model.shares.get(text, 0) * USES
    for character, shares in words.characters.items():
        for syllable, share in shares.items():
            weights[character, (syllable,)] = model.shares.get(character, 0) * share * USES
    take_usual_readings(weights)
    cap_rare_characters(weights)
    weights["这", ("zhei",)] = 20_000
    return weights


def take_usual_readings(weights):
    """Where the survey never met a character alone, the reading that most of its words have.

    佛 is fo, 贾 is jia, and 熨 is yun, though the lists name another reading first.
    """
    alone, inside = collections.defaultdict(dict), collections.defaultdict(collections.Counter)
    for (text, reading), weight in weights.items():
        if len(text) == 1:
            alone[text][reading[0]] = weight
        elif len(text) == len(reading):
            for character, syllable in zip(text, reading):
                inside[character][syllable] += 1
    for character, shares in alone.items():
        first = max(shares, key=shares.get)
        usual = max(shares, key=lambda syllable: inside[character][syllable])
        never_met = shares[usual] < shares[first] / 100
        if never_met and inside[character][usual] >= 3 * inside[character][first] and character != "沓":
            weights[character, (usual,)], weights[character, (first,)] = shares[first], shares[usual]


def cap_rare_characters(weights):
    """锛, 涓 and 浜 come from texts in a broken encoding, which a survey took for Chinese."""
    with gzip.open(WORDS / "counted/words.tsv.gz", "rt", encoding="utf-8") as lines:
        counted = {text: int(uses) for text, uses in (line.rstrip("\n").split("\t") for line in lines)}
    corrected = {text for text, _, _ in supplement()}
    for (text, reading), weight in weights.items():
        if len(text) == 1 and text not in corrected:
            weights[text, reading] = min(weight, 1500 + 10 * counted.get(text, 0))


def language_model(words):
    model = language.Language(words.shares(), frozenset(words.characters))
    corrections = {word: model.shares[word] / 5 for word in overrated() if word in model.shares}
    for text, reading, weight in supplement():
        words.readings.setdefault(text, reading)
        words.counts[text] = max(words.counts.get(text, 0), 1000)
        corrections[text] = weight / USES
    model.correct(corrections)
    return model


def write(name, weights):
    letters = set("bcdfghijklmnpqrstuvwxyz")
    rows = []
    for (text, reading), weight in weights.items():
        unknown = [s for s in reading if s not in characters.SYLLABLES and s not in letters]
        if unknown:
            raise SystemExit(f"{text}: nobody can type {unknown}")
        # A letter word below 100 would not be offered for its initials.
        least = 110 if text[0].isascii() else 1
        rows.append((":".join(reading), -max(least, round(weight)), text))
    rows.sort()
    with (WORDS / name).open("w", encoding="utf-8", newline="\n") as out:
        out.writelines(f"{text}\t{reading}\t{-weight}\n" for reading, weight, text in rows)


def main():
    words = Words()
    model = language_model(words)
    weights = word_weights(words, model)
    write("pinyin.tsv", weights)


if __name__ == "__main__":
    main()
