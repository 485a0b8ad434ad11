#!/usr/bin/python3
"""Makes the files in pcx/, dcx/, tga/, pnm/ and wbmp/. Needs netpbm, ImageMagick and Pillow.

Each reference is what one of these reads from the file, never what this script meant to put into it.
"""
import io
import random
import struct
import subprocess
from pathlib import Path

from PIL import Image

HERE = Path(__file__).parent
WIDTH, HEIGHT = 13, 7


def run(command, data):
    return subprocess.run(command, shell=True, input=data, capture_output=True, check=True).stdout


def picture(colors, seed=1):
    """Runs and single pixels of so many colours, as a pixmap."""
    dice = random.Random(seed)
    palette = [bytes(dice.randrange(256) for _ in range(3)) for _ in range(colors)]
    pixels = []
    while len(pixels) < WIDTH * HEIGHT:
        pixels += [dice.choice(palette)] * dice.choice((1, 1, 1, 2, 5))
    return b"P6 %d %d 255\n" % (WIDTH, HEIGHT) + b"".join(pixels[:WIDTH * HEIGHT])


def put(name, data, judge=None, page=""):
    path = HERE / name
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(data)
    if judge:
        source = data if judge == "pillow" else run(judge, data)
        image = Image.open(io.BytesIO(source))
        image.seek(int(page[1:] or 0))
        image.convert("RGBA").save(f"{path}{page}.png", optimize=True)


many, bits = picture(60), run("ppmtopgm | pgmtopbm -threshold", picture(60))

for name, options, colors in [("planes_of_rgb", "-24bit", 60), ("trailer_palette", "-8bit", 60),
                              ("four_bit_planes", "-planes 4", 14), ("three_bit_planes", "-planes 3", 7),
                              ("nibbles", "-packed", 14), ("two_bits", "-packed", 4)]:
    put(f"pcx/{name}.pcx", run(f"ppmtopcx {options}", picture(colors)), "pcxtoppm")
put("pcx/bilevel.pcx", run("convert - pcx:-", bits), "pcxtoppm")
put("pcx/alpha.pcx", run("convert - -alpha set -channel A -fx i/w pcx:-", many), "convert pcx:- png32:-")
pcx = struct.pack("<4B6H48xxBHH58x", 10, 5, 1, 8, 0, 0, 3, 1, 72, 72, 3, 4, 0)
put("pcx/runs_cross_lines.pcx", pcx + b"\xC6\x20\xC0\x00\x01\xC9\xF0\x05\xC7\x80", "pcxtoppm")
put("pcx/refused/huge.pcx", pcx[:8] + struct.pack("<2H", 60000, 60000) + pcx[12:66] + b"\x62\xEA" + pcx[68:] + bytes(9))
put("pcx/bad/short_lines.pcx", pcx[:66] + b"\1\0" + pcx[68:] + bytes(30))

pages = [run("ppmtopcx -24bit", picture(60, seed)) for seed in (2, 3)]
# The second page lies first in the file.
dcx = struct.pack("<4I", 0x3ADE68B1, 16 + len(pages[1]), 16, 0) + pages[1] + pages[0]
for page in (".0", ".1"):
    put("dcx/two_pages.dcx", dcx, "pillow", page)


def targa(kind, depth, descriptor, data, palette=b"", first=0, entry=0, size=(WIDTH, HEIGHT)):
    count = len(palette) * 8 // entry if entry else 0
    return struct.pack("<3B2HB4H2B", 0, bool(palette), kind, first, count, entry, 0, 0, *size, depth,
                       descriptor) + palette + data


noise = random.Random(4).randbytes(WIDTH * HEIGHT * 4)
for name, options in [("runs_rgb", "-rgb"), ("runs_palette", "-cmap")]:
    put(f"tga/{name}.tga", run(f"pamtotga {options}", many), "tgatoppm")
put("tga/gray_palette.tga", run("ppmtopgm | pamtotga -cmap", many), "tgatoppm")
put("tga/gray.tga", run("ppmtopgm | pamtotga -mono -norle", many), "tgatoppm")
put("tga/bottom_right_alpha.tga", targa(2, 32, 0x18, noise), "pillow")
put("tga/gray_with_alpha.tga", targa(3, 16, 0x28, noise[:WIDTH * HEIGHT * 2]), "pillow")
put("tga/one_bit_of_alpha.tga", targa(2, 16, 0x21, noise[:WIDTH * HEIGHT * 2]), "convert tga:- png32:-")
put("tga/palette_from_five.tga", targa(1, 8, 0, bytes(5 + n % 9 for n in noise[:91]), noise[:27], 5, 24), "tgatoppm")
put("tga/packets_cross_rows.tga", targa(10, 24, 0x20, b"\x89abc\x09" + noise[:30] + b"\xC6xyz"), "tgatoppm")
put("tga/bad/long_palette.tga", targa(1, 8, 0, noise[:91], bytes(900), 65500, 24))
put("tga/refused/huge.tga", targa(10, 32, 0, b"\xFFabcd" * 9, size=(65535, 65535)))

for name, steps in [("bits", "ppmtopgm | pgmtopbm -threshold"), ("gray_15", "ppmtopgm | pamdepth 15"),
                    ("gray_1000", "ppmtopgm | pamdepth 1000"), ("color_15", "pamdepth 15"),
                    ("color_1023", "pamdepth 1023"), ("color_65535", "pamdepth 65535")]:
    put(f"pnm/{name}.pnm", run(steps, many), "pamdepth 255")
    if name in ("bits", "gray_1000", "color_15"):
        put(f"pnm/{name}_text.pnm", run(f"{steps} | pnmtoplainpnm", many), "pamdepth 255")
put("pnm/comments_anywhere.pnm", b"P2#1\n2# 2\n1 9\n3 # 4\n6\n", "pamdepth 255")
put("pnm/bad/maximum_0.pnm", b"P5 2 1 0\n\0\0")
put("pnm/refused/huge.pnm", b"P6 30000 30000 255\nabc")

put("wbmp/wide.wbmp", run("pamscale -width 131 -height 3 -nomix | pbmtowbmp", bits), "wbmptopbm")
