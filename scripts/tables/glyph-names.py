#!/usr/bin/env python3
"""Writes src/pdf/GlyphNames.inc: what the Adobe Glyph List calls the upper half of Windows' code pages.

Usage: glyph-names.py   (needs Debian's package python3-fonttools)
"""

import pathlib

from fontTools import agl

names = {}
for name, codes in agl.LEGACY_AGL2UV.items():
    if len(codes) == 1:
        names.setdefault(codes[0], []).append(name)
usual = {0x20AC: "euro", 0xA0: "nonbreakingspace", 0xAD: "softhyphen", 0xB5: "mu1", 0xAF: "overscore"}


def glyph(page, byte):
    try:
        code = ord(bytes([byte]).decode(f"cp{page}"))
    except UnicodeDecodeError:
        return ".notdef"
    known = names.get(code, [])
    if code in usual:
        return usual[code]
    if not known:
        return ".notdef"
    afii = [name for name in known if name.startswith("afii")]
    preferred = agl.UV2AGL.get(code)
    return afii[0] if afii else preferred if preferred in known else max(known, key=len)


lines = ["// Made by scripts/tables/glyph-names.py from the Adobe Glyph List."]
for page in (1250, 1251, 1252, 1253, 1254, 1255, 1256, 1257, 1258):
    lines.append(f"constexpr char glyphNames{page}[] =")
    row = '    "'
    for byte in range(128, 256):
        word = "/" + glyph(page, byte)
        if len(row) + len(word) > 116:
            lines.append(row + '"')
            row = '    "'
        row += word
    lines.append(row + '";')
path = pathlib.Path(__file__).parents[2] / "src/pdf/GlyphNames.inc"
path.write_text("\n".join(lines) + "\n", encoding="ascii")
