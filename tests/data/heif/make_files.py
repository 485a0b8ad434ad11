#!/usr/bin/env python3
"""A photograph with the gain map that phones keep beside it, and a picture that names Display P3 by numbers. Needs
ImageMagick, libheif-examples and libavif-bin."""
import struct
import subprocess
import tempfile
from pathlib import Path

ALPHA = b"urn:mpeg:hevc:2015:auxid:1"
GAIN_MAP = b"urn:com:apple:photo:2020:aux:hdrgainmap"


def with_gain_map(file):
    """What the encoder has written as an alpha channel gets the name of a gain map, and all room that it needs."""
    more = len(GAIN_MAP) - len(ALPHA)
    for box in (b"meta", b"iprp", b"ipco", b"auxC"):
        at = file.index(box) - 4
        (size,) = struct.unpack(">I", file[at : at + 4])
        file = file[:at] + struct.pack(">I", size + more) + file[at + 4 :]
    at = file.index(b"iloc") + 8
    assert file[at] == 0x44 and file[at + 1] == 0x40  # numbers of four bytes, and no index
    (count,) = struct.unpack(">H", file[at + 2 : at + 4])
    at += 4
    for _ in range(count):
        _, method, _, base, extents = struct.unpack(">HHHIH", file[at : at + 12])
        if method == 0:
            file = file[: at + 6] + struct.pack(">I", base + more) + file[at + 10 :]
        at += 12 + 8 * extents
    return file.replace(ALPHA, GAIN_MAP)


with tempfile.TemporaryDirectory() as folder:
    source, coded = f"{folder}/source.png", f"{folder}/coded.heic"
    subprocess.run(["convert", "-size", "64x48", "gradient:red-blue", "-alpha", "set", "-channel", "A",
                    "-fx", "i/w", f"PNG32:{source}"], check=True)
    subprocess.run(["heif-enc", "-q", "50", source, "-o", coded], check=True)
    Path(__file__).with_name("gain_map.heic").write_bytes(with_gain_map(Path(coded).read_bytes()))
    subprocess.run(["convert", "-size", "16x16", "xc:red", source], check=True)
    subprocess.run(["avifenc", "--cicp", "12/13/6", source, str(Path(__file__).with_name("display_p3.avif"))],
                   check=True)
