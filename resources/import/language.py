"""How likely words and pairs of words are: what decides every weight of the dictionary."""

import collections
import math

import texts

# The words that a sentence is built with; what they join is learned by word class.
_FUNCTION_WORDS = 400
# A pair counts this much less than it was seen: pairs seen once are mostly chance.
_DISCOUNT = 0.5
# Uses of a word before its own pairs weigh as much as the average of its class.
_PRIOR = 200
_NEVER = 1e-9
LIVELY = ("talk", "tale", "phrase", "story", "essay")


class Language:
    """`shares` is the share of each word among all words, `classes` its word class."""

    def __init__(self, shares, classes, standard):
        self._classes = classes
        self._costs = {word: -math.log(share) for word, share in shares.items()}
        for character in standard:
            self._costs.setdefault(character, -math.log(_NEVER))
        self._uses = {kind: collections.Counter() for kind in texts.KINDS}
        self.words, self.pairs, self.triples = (collections.Counter() for _ in range(3))
        self._count(standard)
        self.shares = {word: self._share(word, share) for word, share in shares.items()}

    def correct(self, shares):
        """Takes shares that are known better than any text tells."""
        self.shares.update(shares)

    def learn_classes(self):
        """To be called once the shares are final and before `pair`."""
        ranked = sorted((w for w in self.shares if len(w) <= 3), key=lambda w: -self.shares[w])
        self._function = frozenset(ranked[:_FUNCTION_WORDS])
        self._followers = collections.Counter(first for first, _ in self.pairs)
        self._total = sum(self.words.values())
        self._class_uses = collections.Counter()
        for word, count in self.words.items():
            self._class_uses[self._class(word)] += count
        self._joined = collections.Counter()
        for (first, second), count in self.pairs.items():
            # No single phrase may speak for its whole class.
            if second in self._function:
                self._joined[self._class(first), second] += min(count, 20)
            if first in self._function:
                self._joined[first, self._class(second)] += min(count, 20)

    def pair(self, first, second):
        """The share of `second` right after `first` among all pairs."""
        seen = max(self.pairs[first, second] - _DISCOUNT, 0)
        # What was taken from the pairs that were seen belongs to the others.
        unseen = _PRIOR + _DISCOUNT * self._followers[first]
        after = (seen + unseen * self._expected(first, second)) / (self.words[first] + _PRIOR)
        return self.shares.get(first, _NEVER) * after

    def triple(self, first, second, third):
        seen = max(self.triples[first, second, third] - _DISCOUNT, 0)
        return self.pair(first, second) * seen / max(self.pairs[first, second], 1)

    def function_words(self):
        return sorted(self._function)

    def split(self, clause):
        """The clause in its most likely words."""
        length = len(clause)
        best = [0.0] + [math.inf] * length
        start = [0] * (length + 1)
        for i in range(length):
            for j in range(i + 1, min(length, i + 7) + 1):
                cost = self._costs.get(clause[i:j])
                if cost is not None and best[i] + cost < best[j]:
                    best[j] = best[i] + cost
                    start[j] = i
        words = []
        while length:
            words.append(clause[start[length] : length])
            length = start[length]
        return words[::-1]

    def _count(self, standard):
        seen = collections.Counter(
            (kind, clause) for kind, clause in texts.clauses() if standard.issuperset(clause)
        )
        for (kind, clause), times in seen.items():
            words = self.split(clause)
            times = min(times, 3)  # menus and messages repeat themselves
            for word in words:
                self._uses[kind][word] += times
            times *= texts.KINDS[kind]
            for word in words:
                self.words[word] += times
            for pair in zip(words, words[1:]):
                self.pairs[pair] += times
            for triple in zip(words, words[1:], words[2:]):
                self.triples[triple] += times

    def _share(self, word, known):
        """Half from the large surveys, half from our texts, which know today's words."""

        def share(kinds):
            # A survey's share stands in for 200,000 words of text.
            uses = sum(texts.KINDS[kind] * self._uses[kind][word] for kind in kinds)
            total = sum(texts.KINDS[kind] * self._totals[kind] for kind in kinds)
            return (uses + 200_000 * known) / (total + 200_000)

        return 0.4 * known + 0.4 * share(LIVELY) + 0.2 * share(("report", "manual"))

    @property
    def _totals(self):
        if not hasattr(self, "_total_uses"):
            self._total_uses = {kind: sum(uses.values()) for kind, uses in self._uses.items()}
        return self._total_uses

    def _class(self, word):
        return self._classes.get(word, "n")

    def _expected(self, first, second):
        """The share of `second` after words like `first`."""
        factors = []
        if second in self._function:
            uses = self._class_uses[self._class(first)] * self.words[second] / self._total
            factors.append((self._joined[self._class(first), second] + 1) / (uses + 5))
        if first in self._function:
            uses = self._class_uses[self._class(second)] * self.words[first] / self._total
            factors.append((self._joined[first, self._class(second)] + 1) / (uses + 5))
        factor = min(max(sum(factors) / len(factors), 0.05), 6) if factors else 1
        return self.shares.get(second, _NEVER) * factor
