"""How likely words are: what decides every weight of the dictionary."""

import collections
import math

import texts  # and the folder of cutting

import cutting

_NEVER = 1e-9
LIVELY = ("talk", "tale", "phrase", "story", "essay")


class Language:
    """`shares` is the share of each word among all words."""

    def __init__(self, shares, standard):
        self._costs = {word: -math.log(share) for word, share in shares.items()}
        for character in standard:
            self._costs.setdefault(character, -math.log(_NEVER))
        self._uses = {kind: collections.Counter() for kind in texts.KINDS}
        self.words = collections.Counter()
        self._count(standard)
        self.shares = {word: self._share(word, share) for word, share in shares.items()}

    def correct(self, shares):
        """Takes shares that are known better than any text tells."""
        self.shares.update(shares)

    def split(self, clause):
        return cutting.cut(clause, self._costs)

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
