"""Cuts Chinese text into words."""

import math

_LONGEST = 7  # characters


def cut(clause, costs):
    """The clause in its most likely words, or nothing when a character is unknown.

    `costs` is how unlikely each word is, as a logarithm.
    """
    length = len(clause)
    best = [0.0] + [math.inf] * length
    start = [0] * (length + 1)
    for i in range(length):
        for j in range(i + 1, min(length, i + _LONGEST) + 1):
            cost = costs.get(clause[i:j])
            if cost is not None and best[i] + cost < best[j]:
                best[j] = best[i] + cost
                start[j] = i
    words = []
    while length and best[-1] < math.inf:
        words.append(clause[start[length] : length])
        length = start[length]
    return words[::-1]
