#!/usr/bin/env python3
"""Makes the archives of this folder. Needs zip, tar and 7zz. Each picture is of one grey, which is its number."""
import gzip
import io
import os
import shutil
import struct
import subprocess
import tarfile
import tempfile
import zipfile
import zlib
from pathlib import Path

HERE = Path(__file__).resolve().parent


def picture(number):
    return b"P6 6 4 255\n" + bytes([number]) * 72


def run(name, *command):
    (HERE / name).unlink(missing_ok=True)
    subprocess.run([str(HERE / name) if word == "@" else word for word in command], check=True,
                   stdout=subprocess.DEVNULL)


def zipped(members):
    data = io.BytesIO()
    with zipfile.ZipFile(data, "w") as archive:
        for name, content in members:
            archive.writestr(zipfile.ZipInfo(name), content)
    return data.getvalue()


def rar(files):
    """Stored, in the form of RAR 5: blocks that begin with their checksum and size."""
    def number(value):
        return bytes([value & 127 | 128]) + number(value >> 7) if value > 127 else bytes([value])

    def block(kind, flags, fields, content=b""):
        header = number(kind) + number(flags) + (number(len(content)) if content else b"") + fields
        header = number(len(header)) + header
        return struct.pack("<I", zlib.crc32(header)) + header + content

    data = b"Rar!\x1a\7\1\0" + block(1, 0, number(0))
    for name, content in files.items():
        stored = name.encode()
        data += block(2, 2, number(4) + number(len(content)) + number(0o100644) +
                      struct.pack("<I", zlib.crc32(content)) + number(0) + number(1) + number(len(stored)) + stored,
                      content)
    return data + block(5, 0, number(0))


def blank_fax(width, height):
    """In fax coding of group 4, where a white row is one bit."""
    rows = b"\xff" * (height // 8) + b"\0\x10\x01"
    tags = [(256, width), (257, height), (258, 1), (259, 4), (262, 0), (273, 8), (277, 1), (278, height),
            (279, len(rows))]
    directory = struct.pack("<H", len(tags)) + b"".join(struct.pack("<HHII", tag, 4, 1, value) for tag, value in tags)
    return struct.pack("<2sHI", b"II", 42, 8 + len(rows)) + rows + directory + bytes(4)


with zipfile.ZipFile(HERE / "faxes.zip", "w", zipfile.ZIP_DEFLATED) as archive:
    for page in range(12):
        archive.writestr(zipfile.ZipInfo(f"{page:02}.tif"), blank_fax(4960, 7016), zipfile.ZIP_DEFLATED)

with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    Path("album/Ω").mkdir(parents=True)
    files = {"album/._a.ppm": b"\0\5\x16\7 a resource fork", "album/a.ppm": picture(1),
             "album/notes.txt": b"no picture", "album/unnamed": picture(2), "album/Ω/c.ppm": picture(3)}
    for name, content in files.items():
        Path(name).write_bytes(content)
    Path("album/link.ppm").symlink_to("/etc/passwd")
    names = ["album", *files, "album/link.ppm"]
    run("album.zip", "zip", "-y", "@", *names)
    run("locked.zip", "zip", "-y", "-P", "open", "@", *names)
    shutil.copy(HERE / "locked.zip", "locked.zip")
    Path("e.ppm").write_bytes(picture(5))
    run("nested.zip", "zip", "-P", "outer", "@", "locked.zip", "e.ppm")
    run("album.tar", "tar", "--no-recursion", "--owner=0", "--group=0", "-b1", "-cf", "@", *names)
    run("album.7z", "7zz", "a", "@", *files)
    run("locked.7z", "7zz", "a", "-popen", "@", *files)

(HERE / "album.rar").write_bytes(rar(files))
(HERE / "single.ppm.gzip").write_bytes(gzip.compress(picture(4), mtime=0))
(HERE / "checksum.zip").write_bytes(
    zipped([("a.ppm", picture(1)), ("b.ppm", picture(2))]).replace(bytes([2]) * 72, bytes([2]) * 71 + b"\3"))
(HERE / "texts.zip").write_bytes(zipped([(f"{i}.txt", b"no picture") for i in range(100)]))
(HERE / "colons.zip").write_bytes(zipped([("a::b.ppm", picture(1)), ("c::1/d.ppm", picture(2))]))
with tarfile.open(HERE / "escaping.tar.bz2", "w:bz2") as archive:
    for name in ["../a.ppm", "b\\..\\..\\a.ppm", "/tmp/pixolan_escaped.ppm", "link/a.ppm"]:
        member = tarfile.TarInfo(name)
        member.size = len(picture(1))
        archive.addfile(member, io.BytesIO(picture(1)))
