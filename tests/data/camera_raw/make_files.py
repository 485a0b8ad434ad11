#!/usr/bin/python3
"""Makes a small camera file and its reference. Needs python3-numpy, python3-pil and libraw-bin.

camera.dng was taken with the camera on its side. It has a thumbnail of 12 x 8 pixels, a JPEG preview of 48 x 32
(both red in their left half) and a sensor of 72 x 48, whose samples are the file's last bytes.
"""
import io
import os
import struct
import subprocess

import numpy
from PIL import Image

BYTE, TEXT, SHORT, LONG, RATIO, SIGNED_RATIO = 1, 2, 3, 4, 5, 10


def half_red(width, height):
    picture = Image.new("RGB", (width, height), "blue")
    picture.paste("red", (0, 0, width // 2, height))
    return picture


def make_dng(width, height, noise=0):
    file = bytearray(b"II*\0\0\0\0\0")

    def put(data):
        file.extend(data + b"\0" * (len(data) % 2))
        return len(file) - len(data) - len(data) % 2

    def directory(tags):
        entries = b""
        for tag, (kind, *values) in sorted(tags.items()):
            code = {BYTE: "B", SHORT: "H", SIGNED_RATIO: "i"}.get(kind, "I")
            data = values[0] + b"\0" if kind == TEXT else struct.pack(f"<{len(values)}{code}", *values)
            count = len(data) if kind == TEXT else len(values) // (2 if kind in (RATIO, SIGNED_RATIO) else 1)
            entries += struct.pack("<HHI4s", tag, kind, count, data if len(data) <= 4 else struct.pack("<I", put(data)))
        return put(struct.pack("<H", len(tags)) + entries + b"\0" * 4)

    def picture(reduced, size, bits, compression, photometric, offset, length):
        return {254: (LONG, reduced), 256: (LONG, size[0]), 257: (LONG, size[1]), 258: (SHORT, *bits),
                259: (SHORT, compression), 262: (SHORT, photometric), 273: (LONG, offset), 277: (SHORT, len(bits)),
                278: (LONG, size[1]), 279: (LONG, length)}

    y, x = numpy.mgrid[:height, :width]
    waves = 1500 + 1200 * numpy.sin(x / (7 + x % 2 * 3)) * numpy.cos(y / (6 + y % 2 * 5))
    sensor = (waves + numpy.random.default_rng(1).uniform(0, noise, x.shape)).astype("<u2").tobytes()
    sensor_offset = 4096
    jpeg = io.BytesIO()
    half_red(48, 32).save(jpeg, "JPEG")
    jpeg, thumbnail = jpeg.getvalue(), half_red(12, 8).tobytes()

    raw = directory(picture(0, (width, height), [16], 1, 32803, sensor_offset, len(sensor)) |
                    {33421: (SHORT, 2, 2), 33422: (BYTE, 0, 1, 1, 2), 50717: (LONG, 4095)})
    preview = directory(picture(1, (48, 32), [8] * 3, 7, 6, put(jpeg), len(jpeg)))
    exif = directory({33434: (RATIO, 1, 8), 33437: (RATIO, 4, 1), 34855: (SHORT, 200)})
    matrix = [number for value in (90, -30, -10, -40, 120, 20, -10, 20, 70) for number in (value, 100)]
    first = directory(picture(1, (12, 8), [8] * 3, 1, 2, put(thumbnail), len(thumbnail)) | {
        271: (TEXT, b"Maker"), 272: (TEXT, b"One"), 274: (SHORT, 6), 282: (RATIO, 100, 1), 283: (RATIO, 100, 1),
        296: (SHORT, 3), 330: (LONG, raw, preview), 34665: (LONG, exif), 50706: (BYTE, 1, 4, 0, 0),
        50721: (SIGNED_RATIO, *matrix), 50728: (RATIO, 6, 10, 1, 1, 7, 10)})
    file[4:8] = struct.pack("<I", first)
    return file.ljust(sensor_offset, b"\0") + sensor


if __name__ == "__main__":
    os.chdir(os.path.dirname(os.path.abspath(__file__)))
    with open("camera.dng", "wb") as target:
        target.write(make_dng(72, 48))
    developed = subprocess.check_output("dcraw_emu -g 2.222 4.5 -q 2 -t 0 -Z - camera.dng".split())
    Image.open(io.BytesIO(developed)).save("camera.dng.png")
