#!/usr/bin/env python3
"""Writes src/core/WordCharacters.inc: the ranges of letters, marks and digits beyond ASCII."""

import pathlib
import sys
import unicodedata


def ranges():
    start = None
    for c in range(0x80, 0x110001):
        inside = c <= 0x10FFFF and unicodedata.category(chr(c))[0] in "LMN"
        if inside and start is None:
            start = c
        elif not inside and start is not None:
            yield start, c - 1
            start = None


# Ranges that only unassigned characters part are joined, which keeps the table small.
merged = []
for first, last in ranges():
    if merged and all(unicodedata.category(chr(c)) == "Cn" for c in range(merged[-1][1] + 1, first)):
        merged[-1][1] = last
    else:
        merged.append([first, last])

lines = [f"// Made by scripts/tables/word-characters.py from Unicode {unicodedata.unidata_version}."]
row = ""
for first, last in merged:
    item = f"{{0x{first:X}, 0x{last:X}}}, "
    if len(row) + len(item) > 118:
        lines.append(row.rstrip())
        row = ""
    row += item
lines.append(row.rstrip())
root = pathlib.Path(sys.argv[0]).resolve().parents[2]
(root / "src/core/WordCharacters.inc").write_text("\n".join(lines) + "\n")
