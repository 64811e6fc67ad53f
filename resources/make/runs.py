"""Makes the runs of words of the pinyin dictionary: runs.py WORDS RUNS OUT COUNTS...

WORDS and RUNS are word tables, COUNTS gzipped lines of words separated by spaces, TAB, uses
per 10^9 words. What was counted in texts stands beside the runs that were only worked out.
"""

import gzip
import sys

LONGEST = 6  # characters
PROTECTED = 8000  # the weight of a word that is in everyday use
FAR_AHEAD = 8  # 我是 is used that much more than 卧室
UNSEEN_SHARE = 0.9
RUN_SHARE = 0.3  # a word of the same length is the better guess


def table(path):
    with open(path, encoding="utf-8") as lines:
        for line in lines:
            text, reading, weight = line.rstrip("\n").split("\t")
            yield text, reading, int(weight)


def main(words, runs, out, *counts):
    readings, heaviest, known = {}, {}, set()
    for text, reading, weight in table(words):
        known.add(text)
        heaviest[reading] = max(heaviest.get(reading, 0), weight)
        if weight > readings.get(text, ("", 0))[1]:
            readings[text] = reading, weight

    found = {}
    for path in counts:
        with gzip.open(path, "rt", encoding="utf-8") as lines:
            for line in lines:
                parts, uses = line.rstrip("\n").split("\t")
                parts = parts.split(" ")
                text = "".join(parts)
                if len(parts) < 2 or len(text) > LONGEST or text in known:
                    continue
                if any(part not in readings for part in parts):
                    continue
                key = text, ":".join(readings[part][0] for part in parts)
                weight, word = int(uses), heaviest.get(key[1], 0)
                if not word:
                    weight *= RUN_SHARE
                elif word >= PROTECTED and weight < FAR_AHEAD * word:
                    weight = min(weight, UNSEEN_SHARE * word)
                found[key] = max(found.get(key, 0), weight)
    for text, reading, weight in table(runs):
        # A run that nobody has seen never stands before a plain word.
        word = heaviest.get(reading, 0)
        if (text, reading) not in found:
            found[text, reading] = min(weight, UNSEEN_SHARE * word) if word else weight

    with open(out, "w", encoding="utf-8", newline="\n") as file:
        file.writelines(f"{text}\t{reading}\t{max(1, round(weight))}\n" for (text, reading), weight in found.items())


if __name__ == "__main__":
    main(*sys.argv[1:])
