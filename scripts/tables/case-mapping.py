#!/usr/bin/env python3
"""Writes src/core/CaseMapping.inc: Unicode's simple case mappings beyond ASCII, as runs of equal distance.

Usage: case-mapping.py UnicodeData.txt   (Debian's package unicode-data has it)
"""

import pathlib
import sys


def runs(pairs):
    """Joins pairs (from, to) to runs (first, last, step, distance)."""
    out = []
    for source, target in pairs:
        distance = target - source
        if out:
            first, last, step, before = out[-1]
            gap = source - last
            if before == distance and gap in (1, 2) and (step == 0 or gap == step):
                out[-1] = [first, source, gap, distance]
                continue
        out.append([source, source, 0, distance])
    return [[first, last, step or 1, distance] for first, last, step, distance in out]


lower, upper = [], []
for line in open(sys.argv[1], encoding="ascii"):
    fields = line.rstrip("\n").split(";")
    code = int(fields[0], 16)
    if code < 0x80:
        continue
    if fields[12]:
        upper.append((code, int(fields[12], 16)))
    if fields[13]:
        lower.append((code, int(fields[13], 16)))

lines = ["// Made by scripts/tables/case-mapping.py from Unicode's character data."]
for name, pairs in (("toLowerRuns", lower), ("toUpperRuns", upper)):
    lines.append(f"constexpr CaseRun {name}[] = {{")
    row = "   "
    for run in runs(pairs):
        item = " {0x%X, 0x%X, %d, %d}," % tuple(run)
        if len(row) + len(item) > 118:
            lines.append(row)
            row = "   "
        row += item
    lines += [row, "};"]
root = pathlib.Path(sys.argv[0]).resolve().parents[2]
(root / "src/core/CaseMapping.inc").write_text("\n".join(lines) + "\n")
