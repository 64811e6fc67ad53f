"""Makes the runs of words of the pinyin dictionary: runs.py WORDS OUT COUNTED

WORDS is the table of words. COUNTED is a folder of gzipped lines "words separated by spaces,
TAB, uses per 10^9 words". What stands in our own texts is added.
"""

import collections
import gc
import gzip
import math
import pathlib
import re
import sys

import cutting
import own_texts

LONGEST = 6  # characters
MOST = 1_200_000  # keeps the dictionary below 120 MB
PROTECTED = 8000  # the weight of a word that is in everyday use
FAR_AHEAD = 8  # 我是 is used that much more than 卧室
WORD_SHARE = 0.9  # what a run weighs beside a word that it must not pass
RUN_SHARE = 0.3  # a word of the same length is the better guess

# Uses of a word in our own texts before they say as much about its neighbours as the counts.
PRIOR = 300
FAR_LIKELIER = 20  # two words that meet by chance are then meant, not a run that people write
OPEN, OPEN_SHARE = "把被向从", 6  # nobody stops typing behind these: 下次吧 comes before 下次把
LEANING = frozenset("着吗吧呢啊们")  # belong to the word before: 这孩子 is meant, not 着孩子
SEEN = 20  # what is likely enough to be written at all
TOGETHER = 16  # so much more often than by chance do words meet that belong together
DISCOUNT = 0.5  # pairs seen once are mostly chance


class Words:
    def __init__(self, path):
        self.readings, self.uses, self.first = {}, collections.Counter(), {}
        best = {}
        for line in pathlib.Path(path).read_text(encoding="utf-8").splitlines():
            text, reading, weight = line.split("\t")
            weight = int(weight)
            self.uses[text] += weight
            if weight > self.first.get(reading, ("", 0))[1]:
                self.first[reading] = text, weight
            if weight > best.get(text, 0):
                best[text] = weight
                self.readings[text] = reading
        self.total = sum(self.uses.values())
        self._costs = {text: math.log(self.total / (uses + 0.5)) for text, uses in self.uses.items()}

    def reading(self, parts):
        return ":".join([self.readings[part] for part in parts])

    def split(self, clause):
        return cutting.cut(clause, self._costs)


def by_chance(first, total, reading):
    """The likeliest two texts that are read so, and how often they would meet by chance.

    `first` has the likeliest text of each reading, with its uses.
    """
    likeliest, most = "", 0
    at = reading.find(":")
    while at >= 0:
        start, end = first.get(reading[:at]), first.get(reading[at + 1 :])
        if start and end and start[1] * end[1] > most:
            likeliest, most = start[0] + end[0], start[1] * end[1]
        at = reading.find(":", at + 1)
    return likeliest, most / total


def first_texts(words, found):
    """The text that stands first for each reading, with its weight."""
    first = dict(words.first)
    for (text, reading), weight in found.items():
        if weight > first.get(reading, ("", 0))[1]:
            first[reading] = text, weight
    return first


def drop_composed(found, triples, first, rivals):
    """Drops the triples that come out of their pairs and words anyway."""
    leading = {text for text, _ in first.values()}
    for triple, reading in triples:
        if rivals[reading] == 1 and leading.issuperset((*triple, triple[0] + triple[1], triple[1] + triple[2])):
            found.pop(("".join(triple), reading), None)


def read_in_full(words, found, first):
    """我想念 must not stand before 我想你 for xiangni, so 我想你 is a run as well."""
    for (_, reading), uses in list(found.items()):
        start, last = reading.rsplit(":", 1)
        for end in range(1, len(last)):
            shorter = f"{start}:{last[:end]}"
            if last[:end] in words.first and shorter not in first:
                likeliest, weight = by_chance(first, words.total, shorter)
                if weight >= max(SEEN, uses / TOGETHER):
                    found[likeliest, shorter] = 1  # for these letters alone, not in sentences


def read_counts(path):
    with gzip.open(path, "rt", encoding="utf-8") as lines:
        for line in lines:
            parts, uses = line.rstrip("\n").split("\t")
            yield tuple(parts.split(" ")), int(uses)


def own_runs(words, counted):
    """{words: uses per 10^9 words} of the pairs and triples of our own texts."""
    clauses = collections.Counter(
        (kind, clause) for kind, text in own_texts.texts() for clause in re.findall("[一-鿿]+", text)
    )
    singles, pairs, triples = (collections.Counter() for _ in range(3))
    for (kind, clause), times in clauses.items():
        parts = words.split(clause)
        uses = min(times, 3) * own_texts.KINDS[kind]
        for word in parts:
            singles[word] += uses
        for pair in zip(parts, parts[1:]):
            pairs[pair] += uses
        for triple in zip(parts, parts[1:], parts[2:]):
            triples[triple] += uses

    found = {}
    for (first, second), seen in pairs.items():
        chance = words.uses[second] / words.total
        known = max(counted.get((first, second), 0) / max(words.uses[first], 1), chance)
        after = (seen - DISCOUNT + PRIOR * known) / (singles[first] + PRIOR)
        found[first, second] = words.uses[first] * after
    for triple, seen in triples.items():
        pair = triple[:2]
        found[triple] = found[pair] * (seen - DISCOUNT) / pairs[pair]
    return found


def main(words_path, out, counted_folder):
    gc.disable()  # millions of small objects, none of them in a cycle
    words = Words(words_path)
    counted = {}
    for name in ("pairs", "triples"):
        counted.update(read_counts(pathlib.Path(counted_folder) / f"{name}.tsv.gz"))

    found, triples = {}, []
    for runs in (counted, own_runs(words, counted)):
        for parts, weight in runs.items():
            text = "".join(parts)
            if len(text) > LONGEST or text in words.readings or parts[0] in LEANING:
                continue
            try:
                reading = words.reading(parts)
            except KeyError:
                continue
            if len(parts) == 3:
                triples.append((parts, reading))
            word = words.first.get(reading, ("", 0))[1]
            if not word:
                weight *= RUN_SHARE
            # Only what many people write passes a word.
            elif runs is not counted or PROTECTED <= word and weight < FAR_AHEAD * word:
                weight = min(weight, WORD_SHARE * word)
            found[text, reading] = max(found.get((text, reading), 0), weight)
    # 我试一个 is used, but whoever types its letters means 我是 and 一个.
    for (text, reading), weight in list(found.items()):
        likelier, chance = by_chance(words.first, words.total, reading)
        if weight < chance / FAR_LIKELIER and text != likelier:
            del found[text, reading]
    rivals = collections.Counter(reading for _, reading in found)
    for text, reading in found:
        if len(text) > 2 and text[-1] in OPEN and rivals[reading] > 1:
            found[text, reading] /= OPEN_SHARE
    first = first_texts(words, found)
    drop_composed(found, triples, first, rivals)
    if len(found) > MOST:
        least = sorted(found.values())[-MOST]
        found = {run: weight for run, weight in found.items() if weight >= least}
    read_in_full(words, found, first)
    for (text, reading), weight in list(found.items()):
        # 他, 她 and 它 sound the same, and only the first is a good guess.
        he = text.replace("她", "他").replace("它", "他")
        if he != text:
            found[he, reading] = max(found.get((he, reading), 0), 1.05 * weight + 1)

    with open(out, "w", encoding="utf-8", newline="\n") as file:
        file.writelines(f"{text}\t{reading}\t{max(1, round(weight))}\n" for (text, reading), weight in found.items())


if __name__ == "__main__":
    main(*sys.argv[1:])
