"""Makes the engine's table of compatibility ideographs from the Unicode data."""

import pathlib

import packages

ENGINE = pathlib.Path(__file__).parent.parent.parent / "engine"


def main():
    folder = packages.debian("unicode-data", "15.0.0-1") / "usr/share/unicode"
    pairs = []
    for line in (folder / "UnicodeData.txt").open(encoding="utf-8"):
        fields = line.split(";")
        code = int(fields[0], 16)
        if (0xF900 <= code <= 0xFAD9 or 0x2F800 <= code <= 0x2FA1D) and fields[5]:
            pairs.append((code, int(fields[5], 16)))
    with (ENGINE / "aux/cjk_compatibility_fold.inc").open("w", encoding="utf-8") as out:
        out.write(
            "// Compatibility ideographs with the unified ones that they stand for, ascending. Made by\n"
            "// resources/import/compatibility.py.\n"
        )
        for start in range(0, len(pairs), 4):
            row = pairs[start : start + 4]
            out.write(" ".join(f"{{0x{a:05X}, 0x{b:05X}}}," for a, b in row) + "\n")


if __name__ == "__main__":
    main()
