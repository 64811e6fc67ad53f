"""Makes symbols.json, the pages of symbols and the emoji behind words, from the lists in
symbols/ and from the names that the Unicode project gives to emoji. Run pinyin_words.py first.
"""

import json
import pathlib
import re

import packages

RESOURCES = pathlib.Path(__file__).parent.parent


def lines(name):
    text = (RESOURCES / "symbols" / name).read_text(encoding="utf-8")
    return [line for line in text.splitlines() if line and not line.startswith("#")]


def categories():
    result = []
    for line in lines("categories.txt"):
        if heading := re.fullmatch(r"([a-z]{2}) (\w+)", line):
            result.append({"code": heading[1], "name": heading[2], "candidates": []})
        else:
            result[-1]["candidates"] += line.split()
    for category in result:
        category["candidates"] = list(dict.fromkeys(category["candidates"]))
    return result


def emoji():
    """{emoji as its annotations write it: emoji as it is shown}, without skin colours."""
    folder = packages.debian("unicode-data", "15.0.0-1") / "usr/share/unicode/emoji"
    found = {}
    for line in (folder / "emoji-test.txt").open(encoding="utf-8"):
        if match := re.match(r"[0-9A-F ]+; fully-qualified +# (\S+) E", line):
            found[match[1].replace("\ufe0f", "")] = match[1]
    return found


def emoji_names():
    """{name: [emoji, ...]}"""
    shown = emoji()
    path = packages.npm("cldr-annotations-full", "48.2.0") / "annotations/zh/annotations.json"
    annotations = json.loads(path.read_text(encoding="utf-8"))["annotations"]["annotations"]
    result = {}
    for symbol, names in annotations.items():
        symbol = symbol.replace("\ufe0f", "")
        (name,) = names["tts"]
        # Single characters are too frequent to carry an emoji each time.
        if symbol in shown and len(name) > 1:
            result.setdefault(name, []).append(shown[symbol])
    return result


def emoji_words():
    words = {line.split("\t")[0] for line in (RESOURCES / "words/pinyin.tsv").open(encoding="utf-8")}
    result = {name: found for name, found in emoji_names().items() if name in words}
    known = set(emoji().values())
    for line in lines("emoji.txt"):
        word, *own = line.split()
        if unknown := set(own) - known:
            raise SystemExit(f"{word}: no emoji {unknown}")
        result[word] = own
    return {word: found for word, found in sorted(result.items()) if found}


def main():
    symbol_words = {word: symbols for word, *symbols in map(str.split, lines("words.txt"))}
    data = {
        "version": 1,
        "categories": categories(),
        "emoji_words": emoji_words(),
        "symbol_words": symbol_words,
    }
    text = json.dumps(data, ensure_ascii=False, indent=1)
    # One list a line keeps the file readable.
    text = re.sub(r"\[\s+((?:\"[^\"]*\",?\s*)+)\]", lambda m: "[" + " ".join(m[1].split()) + "]", text)
    assert json.loads(text) == data
    (RESOURCES / "symbols.json").write_text(text + "\n", encoding="utf-8")


if __name__ == "__main__":
    main()
