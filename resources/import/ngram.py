#!/usr/bin/env python3
"""Makes the trigram file of the neural models from counted words.

    ngram.py FOLDER OUT      FOLDER holds words.tsv.gz, pairs.tsv.gz, triples.tsv.gz

Lines are "word word TAB uses". A word counts also as its parts, 喝水 as 喝 and 水, so
that what follows 喝 is known however it is cut. vexa/ngram.h describes the file.
"""

import collections
import gzip
import math
import struct
import sys

MOST_PAIRS = 450_000
MOST_TRIPLES = 280_000
UNKNOWN = "<unk>"
UNKNOWN_USES = 20.0
LEAST_REST = 0.02  # of each context's share is left for words that were not seen there


def read(path):
    with gzip.open(path, "rt", encoding="utf-8") as lines:
        for line in lines:
            words, uses = line.rstrip("\n").split("\t")
            yield tuple(words.split(" ")), float(uses)


def parts(word, uses):
    """The likeliest cut of a word into shorter known ones."""
    best = [(0.0, [])] + [None] * len(word)
    for end in range(1, len(word) + 1):
        for start in range(end):
            piece = word[start:end]
            if piece == word or best[start] is None or (end - start > 1 and piece not in uses):
                continue
            score = best[start][0] + math.log(uses.get(piece, 0.5) / 1e9)
            if best[end] is None or score > best[end][0]:
                best[end] = (score, best[start][1] + [piece])
    return best[-1][1]


def packed(value):
    return max(-32768, min(32767, round(value * 2048)))


def main(folder, out):
    counted = {words[0]: uses for words, uses in read(f"{folder}/words.tsv.gz")}
    pairs = collections.Counter(dict(read(f"{folder}/pairs.tsv.gz")))
    triples = collections.Counter(dict(read(f"{folder}/triples.tsv.gz")))

    really_counted = set(pairs) | set(triples)

    uses = collections.Counter(counted)
    for word, count in counted.items():
        if len(word) < 2:
            continue
        cut = parts(word, counted)
        for piece in cut:
            uses[piece] += count
        for pair in zip(cut, cut[1:]):
            pairs[pair] += count
        for triple in zip(cut, cut[1:], cut[2:]):
            triples[triple] += count
    for pair in pairs:
        for word in pair:
            uses[word] += 0
    uses[UNKNOWN] = UNKNOWN_USES
    total = sum(uses.values())
    p1 = {word: max(count, 0.5) / total for word, count in uses.items()}

    def shares(counts, context_uses):
        """P of each sequence after its context, and the sum of a context's."""
        sums = collections.Counter()
        for words, count in counts.items():
            sums[words[:-1]] += count
        whole = {c: max(context_uses(c), s / (1 - LEAST_REST)) for c, s in sums.items()}
        return {words: count / whole[words[:-1]] for words, count in counts.items()}

    def best(p, shorter, most):
        """Those that say the most beyond what the shorter context says."""
        def gain(words):
            return p[words] * p1[words[0]] * abs(math.log(p[words] / shorter(words)))
        # Only telling sequences were counted. One that is known from inside a word alone
        # says how often it is at least, never that it is rare.
        telling = [w for w in p if w in really_counted or p[w] > shorter(w)]
        return sorted(telling, key=gain, reverse=True)[:most]

    p2 = shares(pairs, lambda context: uses[context[0]])
    kept = best(p2, lambda words: p1[words[1]], MOST_PAIRS)
    p2 = {words: p2[words] for words in kept}
    triples = {words: count for words, count in triples.items() if words[:2] in p2}
    p3 = shares(triples, lambda context: pairs[context])

    def after_two(words):
        return p2.get(words[1:], p1[words[2]])
    kept = best(p3, after_two, MOST_TRIPLES)
    p3 = {words: p3[words] for words in kept}

    def backoffs(p, shorter):
        """What is left of a context's share, over what the shorter one gives the rest."""
        seen = collections.Counter()
        given = collections.Counter()
        for words, share in p.items():
            seen[words[:-1]] += share
            given[words[:-1]] += shorter(words)
        return {c: math.log10(max(1 - seen[c], LEAST_REST) / max(1 - given[c], LEAST_REST))
                for c in seen}
    backoff1 = backoffs(p2, lambda words: p1[words[1]])
    backoff2 = backoffs(p3, after_two)

    vocabulary = sorted(uses, key=lambda word: word.encode())
    ids = {word: i for i, word in enumerate(vocabulary)}
    two = sorted(p2, key=lambda words: [ids[word] for word in words])
    places = {words: i for i, words in enumerate(two)}
    three = sorted(p3, key=lambda words: (places[words[:2]], ids[words[2]]))

    def index(count, firsts):
        starts = [0] * (count + 1)
        for first in firsts:
            starts[first + 1] += 1
        for i in range(count):
            starts[i + 1] += starts[i]
        return starts

    blob = b"".join(word.encode() for word in vocabulary)
    offsets = [0]
    for word in vocabulary:
        offsets.append(offsets[-1] + len(word.encode()))
    data = bytearray(b"KVNGRAM1" + struct.pack("<4I", len(vocabulary), len(two), len(three), 0))

    def table(kind, values):
        data.extend(bytes(-len(data) % 8))
        data.extend(values if kind is None else struct.pack(f"<{len(values)}{kind}", *values))
    table("I", offsets)
    table(None, blob)
    table("h", [packed(math.log10(p1[word])) for word in vocabulary])
    table("h", [packed(backoff1.get((word,), 0)) for word in vocabulary])
    table("I", index(len(vocabulary), (ids[words[0]] for words in two)))
    table("I", [ids[words[1]] for words in two])
    table("h", [packed(math.log10(p2[words])) for words in two])
    table("h", [packed(backoff2.get(words, 0)) for words in two])
    table("I", index(len(two), (places[words[:2]] for words in three)))
    table("I", [ids[words[2]] for words in three])
    table("h", [packed(math.log10(p3[words])) for words in three])
    with open(out, "wb") as file:
        file.write(data)
    print(f"{len(vocabulary)} words, {len(two)} pairs, {len(three)} triples, {len(data)} bytes")


if __name__ == "__main__":
    main(*sys.argv[1:])
