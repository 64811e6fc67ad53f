#!/usr/bin/env bash
# Draws the pictures of the skins that come with the program from the drawings in
# skins/, at two pixels a point. Needs librsvg2-bin.
set -euo pipefail
cd "$(dirname "$0")/skins"

find . -name '*.svg' | while read -r drawing; do
  rsvg-convert --zoom 2 --output "../../skins/${drawing%.svg}.png" "$drawing"
done
