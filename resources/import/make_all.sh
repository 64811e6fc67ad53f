#!/usr/bin/env bash
# Makes all committed tables of language data again, in the order in which they need each other.
set -euo pipefail
cd "$(dirname "$0")"

for script in pinyin_words names engine_tables wubi shape_tables symbols english_words glossary compatibility symbol_ranges; do
  echo "$script"
  python3 "$script.py"
done
