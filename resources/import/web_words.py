"""Word frequencies of the Chinese web, out of the word-break dictionary of ICU.

The dictionary lies as a trie in the library's data: a package of named items, one of
which holds 16-bit units. A word's value is a cost of about 7.7 for each factor e.
"""

import math
import struct

import packages

_COST_OF_E = 7.7


def _units():
    root = packages.debian("libicu72", "72.1-3+deb12u1")
    (library,) = (path for path in root.rglob("libicudata.so.72.*") if not path.is_symlink())
    data = library.read_bytes()

    def number(format_, at):
        return struct.unpack_from(format_, data, at)[0]

    package = data.index(b"CmnD") - 12
    contents = package + number("<H", package)
    for i in range(number("<I", contents)):
        name = contents + number("<I", contents + 4 + 8 * i)
        if data[name : data.index(b"\0", name)].endswith(b"/cjdict.dict"):
            item = contents + number("<I", contents + 8 + 8 * i)
            indexes = item + number("<H", item)
            start, end = number("<i", indexes), number("<i", indexes + 12)
            return struct.unpack_from(f"<{(end - start) // 2}H", data, indexes + start)
    raise SystemExit("the library has no dictionary of Chinese words")


def _costs():
    """{word: cost}, by walking the whole trie."""
    units = _units()

    def value(at, lead):
        if lead < 0x4000:
            return lead, at
        if lead < 0x7FFF:
            return (lead - 0x4000) << 16 | units[at], at + 1
        return units[at] << 16 | units[at + 1], at + 2

    def inner_value(at, lead):
        if lead < 0x4040:
            return (lead >> 6) - 1, at
        if lead < 0x7FC0:
            return ((lead & 0x7FC0) - 0x4040) << 10 | units[at], at + 1
        return units[at] << 16 | units[at + 1], at + 2

    def jump(at):
        lead = units[at]
        if lead < 0xFC00:
            return lead, at + 1
        if lead < 0xFFFF:
            return (lead - 0xFC00) << 16 | units[at + 1], at + 2
        return units[at + 1] << 16 | units[at + 2], at + 3

    found = {}
    todo = [(0, (), 0)]  # position, word so far, branches still to read there
    while todo:
        at, word, branches = todo.pop()
        if not branches:
            node = units[at]
            at += 1
            if node & 0x8000:
                found[word] = value(at, node & 0x7FFF)[0]
                continue
            if node >= 0x40:
                found[word], at = inner_value(at, node)
                node &= 0x3F
            if node >= 0x30:
                length = node - 0x2F
                todo.append((at + length, word + units[at : at + length], 0))
                continue
            if node == 0:
                node = units[at]
                at += 1
            branches = node + 1
        while branches > 5:
            distance, after = jump(at + 1)
            todo.append((after + distance, word, branches >> 1))
            branches -= branches >> 1
            at = after
        for _ in range(branches - 1):
            unit, node = units[at : at + 2]
            number, at = value(at + 2, node & 0x7FFF)
            if node & 0x8000:
                found[word + (unit,)] = number
            else:
                todo.append((at + number, word + (unit,), 0))
        todo.append((at + 1, word + (units[at],), 0))
    return {struct.pack(f"<{len(w)}H", *w).decode("utf-16-le"): c for w, c in found.items()}


def shares(words):
    """{word: share}, adding up to 1, for those of `words` that the dictionary has."""
    costs = _costs()
    uses = {word: math.exp(-costs[word] / _COST_OF_E) for word in words if word in costs}
    total = sum(uses.values())
    return {word: use / total for word, use in uses.items()}
