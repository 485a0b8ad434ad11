#!/usr/bin/python3
"""Makes the documents in this folder. Needs psd-tools, which reads each of them for its reference."""
import random
import struct
from pathlib import Path

from PIL import Image, ImageChops
from psd_tools import PSDImage
from psd_tools.compression import compress

HERE = Path(__file__).parent
BITMAP, GRAY, INDEXED, RGB, CMYK, LAB = 0, 1, 2, 3, 4, 9
RAW, RUNS, ZIP, PREDICTED = range(4)


def block(data, size=4):
    return len(data).to_bytes(size, "big") + data


def resource(number, data):
    return b"8BIM" + struct.pack(">HH", number, 0) + block(data) + bytes(len(data) % 2)


def samples(dice, count):
    data = b""
    while len(data) < count:
        data += dice.randbytes(1) * dice.choice((1, 1, 1, 6))
    return data[:count]


def layer(name, box, channels, opacity=255, flags=0, mask=None, clipped=False):
    """`box` is left, top, right, bottom. `mask` is a box and what lies outside it. Channels are samples by id."""
    return name, box, channels, opacity, flags, mask, clipped


def layer_section(layers, depth, coding, version):
    records, data = b"", b""
    for name, box, channels, opacity, flags, mask, clipped in layers:
        records += struct.pack(">4iH", box[1], box[0], box[3], box[2], len(channels))
        for number, plane in channels.items():
            left, top, right, bottom = mask[0] if number == -2 else box
            coded = struct.pack(">H", coding if plane else RAW)
            coded += compress(plane, coding, right - left, bottom - top, depth, version) if plane else b""
            records += struct.pack(">h", number) + len(coded).to_bytes(4 * version, "big")
            data += coded
        extra = block(struct.pack(">4iB3x", *(mask[0][i] for i in (1, 0, 3, 2)), mask[1]) if mask else b"")
        extra += block(b"") + block(name, 1) + bytes(-(len(name) + 1) % 4)
        records += b"8BIMnorm" + struct.pack("4B", opacity, clipped, flags, 0) + block(extra)
    info = struct.pack(">h", len(layers)) + records + data
    if layers and depth > 8:
        return (block(b"", 4 * version) + block(b"") + b"8BIMMt16" + block(b"", 4 * version) + b"8BIMLr16" +
                block(info + bytes(-len(info) % 4), 4 * version))
    return block(info + bytes(len(info) % 2), 4 * version) + block(b"") if layers else b""


def document(mode, depth, channels, coding, version=1, size=(13, 7), layers=(), resources=b"", merged=None):
    dice = random.Random(mode * 100 + depth)
    width, height = size
    merged = merged or samples(dice, (width * depth + 7) // 8 * height * channels)
    return (b"8BPS" + struct.pack(">H6xHIIHH", version, channels, height, width, depth, mode) +
            block(dice.randbytes(768) if mode == INDEXED else b"") + block(resources) +
            block(layer_section(layers, depth, coding, version), 4 * version) + struct.pack(">H", coding) +
            compress(merged, coding, (width + 7) // 8 if depth == 1 else width, height * channels, max(depth, 8),
                     version))


def put(name, data, judge=None):
    path = HERE / name
    path.parent.mkdir(exist_ok=True)
    path.write_bytes(data)
    if judge:
        judge(PSDImage.open(path)).convert("RGBA").save(f"{path}.png", optimize=True)


def pasted(read):
    """For opaque layers of 16 bits, which psd-tools can read but not merge."""
    picture = read[0].topil()
    picture.paste(read[1].topil(), read[1].offset)
    return picture


def clipped_together(layers, size):
    """What opaque and empty pixels come to: a clipped layer is seen on the last unclipped one only."""
    picture = Image.new("RGBA", size, "white")
    for _, box, channels, _, flags, mask, clipped in layers:
        planes = {number: Image.frombytes("L", (box[2] - box[0], box[3] - box[1]), plane)
                  for number, plane in channels.items() if number != -2}
        seen = Image.new("L", size, 0)
        seen.paste(planes.get(-1, 255), box)
        if mask:
            (left, top, right, bottom), outside = mask
            opening = Image.new("L", size, outside)
            opening.paste(Image.frombytes("L", (right - left, bottom - top), channels[-2]), mask[0])
            seen = ImageChops.multiply(seen, opening)
        if clipped:
            seen = ImageChops.multiply(seen, base)
        else:
            base = seen if not flags else Image.new("L", size, 0)
        colors = Image.new("RGB", size)
        colors.paste(Image.merge("RGB", [planes[i] for i in range(3)]), box)
        picture.paste(colors, (0, 0), seen if not flags else Image.new("L", size, 0))
    return picture


def main():
    merged = PSDImage.topil
    put("bitmap.psd", document(BITMAP, 1, 1, RAW, size=(16, 5)), merged)
    put("gray_16.psd", document(GRAY, 16, 1, RUNS), merged)
    put("indexed.psd", document(INDEXED, 8, 1, RUNS), merged)
    put("rgb.psd", document(RGB, 8, 3, RAW), merged)
    put("rgb_16.psb", document(RGB, 16, 3, RUNS, version=2), merged)
    put("rgb_16_predicted.psd", document(RGB, 16, 3, PREDICTED), merged)
    put("cmyk.psd", document(CMYK, 8, 4, RUNS), merged)

    dice = random.Random(7)

    def colors(count, more={}):
        return {0: samples(dice, count), 1: samples(dice, count), 2: samples(dice, count), **more}

    # No merged picture. The layer without pixels has a mask, which must not go to the layer below it.
    layers = [layer(b"Ground", (0, 0, 13, 7), colors(91)),
              layer(b"Empty", (0, 0, 0, 0), {0: b"", -2: bytes(4)}, mask=((0, 0, 2, 2), 0)),
              layer(b"Masked", (-2, 1, 6, 6), colors(40, {-1: samples(dice, 40), -2: samples(dice, 6)}),
                    mask=((1, 2, 4, 4), 255)),
              layer(b"Hidden", (0, 0, 2, 2), colors(4), flags=2),
              layer(b"Half", (8, 2, 15, 5), colors(21, {-3: bytes(21), -1: samples(dice, 21)}), opacity=128)]
    no_merged = resource(1057, struct.pack(">IBIII", 1, 0, 0, 0, 1))
    put("layers.psb", document(RGB, 8, 3, ZIP, 2, layers=layers, resources=no_merged, merged=b"\xFF" * 273),
        lambda read: read.composite(force=True))

    small = document(RGB, 8, 3, RUNS, layers=[layer(b"", (0, 0, 13, 7), colors(91))])
    deep = [layer(b"Ground", (0, 0, 13, 7), colors(182)), layer(b"Top", (2, 1, 6, 3), colors(16))]
    put("layers_16.psd", document(RGB, 16, 3, PREDICTED, layers=deep, resources=no_merged, merged=b"\xFF" * 546), pasted)
    put("bad/huge_layer.psd", small.replace(struct.pack(">4i", 0, 0, 7, 13), struct.pack(">4i", 0, 0, 7, 9000000)))
    put("refused/huge_with_layer.psd", small.replace(struct.pack(">II", 7, 13), struct.pack(">II", 45, 385876037), 1))
    put("refused/huge.psd", document(RGB, 8, 3, RAW).replace(struct.pack(">II", 7, 13), struct.pack(">II", 30000, 30000)))

    def holes(count):
        return bytes(dice.choice((0, 255, 255)) for _ in range(count))

    # Clipped to a layer with holes, to a masked one and to a hidden one.
    layers = [layer(b"Ground", (0, 0, 13, 7), colors(91)),
              layer(b"Holes", (1, 1, 7, 6), colors(30, {-1: holes(30)})),
              layer(b"Wide", (-1, 0, 6, 4), colors(28, {-1: holes(28)}), clipped=True),
              layer(b"Masked", (3, 2, 12, 7), colors(45, {-2: holes(6)}), mask=((3, 3, 6, 5), 255), clipped=True),
              layer(b"Window", (7, 0, 13, 4), colors(24, {-2: holes(6)}), mask=((8, 1, 11, 3), 0)),
              layer(b"Behind", (0, 0, 13, 7), colors(91), clipped=True),
              layer(b"Hidden", (0, 0, 5, 5), colors(25), flags=2),
              layer(b"Gone", (0, 0, 13, 7), colors(91), clipped=True)]
    put("clipped.psd", document(RGB, 8, 3, RAW, layers=layers, resources=no_merged, merged=b"\xFF" * 273),
        lambda read: clipped_together(layers, (13, 7)))


if __name__ == "__main__":
    main()
