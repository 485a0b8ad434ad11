#!/usr/bin/python3
"""Makes the files of this folder. Needs python3-pydicom, python3-numpy, dcmtk and libgdcm-tools.

The samples follow a formula that dicom_test.cpp knows too. Where the coding loses something, or there is more
to a picture than its samples, dcmj2pnm makes the reference.
"""
import os
import subprocess

import numpy
from pydicom.dataset import Dataset, FileMetaDataset

os.chdir(os.path.dirname(os.path.abspath(__file__)))


def samples(bits, colors=1, width=27, height=21):
    frame, y, x, color = numpy.mgrid[:2, :height, :width, :colors]
    return (x * x * 131 + y * 977 + x * y * 59 + color * 21000 + frame * 5003) % 65536 >> (16 - bits)


def save(name, values, bits, photometric="MONOCHROME2", signed=False, **tags):
    data = Dataset()
    data.file_meta = FileMetaDataset()
    data.file_meta.TransferSyntaxUID = "1.2.840.10008.1.2.1"
    data.is_little_endian, data.is_implicit_VR = True, False
    data.SOPClassUID, data.SOPInstanceUID, data.PatientName = "1.2.840.10008.5.1.4.1.1.7.3", "1.2.3", "Doe"
    data.NumberOfFrames, data.Rows, data.Columns, data.SamplesPerPixel = values.shape
    data.PhotometricInterpretation, data.PlanarConfiguration = photometric, 0
    data.BitsAllocated = 1 if bits == 1 else (bits + 7) // 8 * 8
    data.BitsStored, data.HighBit, data.PixelRepresentation = bits, bits - 1, int(signed)
    for keyword, value in tags.items():
        setattr(data, keyword, value)
    if bits == 1:
        pixels = numpy.packbits(values.ravel(), bitorder="little")
    else:
        pixels = (values - (signed << (bits - 1))).astype("u1" if bits <= 8 else "u2")
    data.add_new("PixelData", "OW" if bits > 8 else "OB", pixels.tobytes())
    data.save_as(name + ".dcm", write_like_original=False)


def convert(source, name, *command):
    subprocess.run([*command, source + ".dcm", name + ".dcm"], check=True)


def reference(name, *options):
    subprocess.run(["dcmj2pnm", "+on", "+F", "2", *options, name + ".dcm", name + ".dcm.1.png"], check=True)


save("grey12", samples(12), 12)
convert("grey12", "grey12_implicit", "dcmconv", "+ti", "-F")
convert("grey12", "grey12_big_endian", "dcmconv", "+tb")
convert("grey12", "grey12_rle", "dcmcrle")
convert("grey12", "grey12_predictor5", "dcmcjpeg", "+el", "+sv", "5")
convert("grey12", "grey12_point_transform2", "dcmcjpeg", "+el", "+pt", "2")
convert("grey12", "grey12_jpeg2000", "gdcmconv", "--j2k")
convert("grey12", "grey12_lossy", "dcmcjpeg", "+ee", "+un")
save("signed16", samples(16), 16, signed=True)
convert("signed16", "signed16_fragments", "dcmcjpeg", "+e1", "+fs", "1", "-ot")
convert("signed16", "signed16_fragments_table", "dcmcjpeg", "+e1", "+fs", "1")
save("rgb", samples(8, 3), 8, "RGB")
convert("rgb", "rgb_rle", "dcmcrle")
convert("rgb", "rgb_lossless", "dcmcjpeg", "+el", "+sv", "7")
convert("rgb_lossless", "rgb_planes", "dcmdjpeg", "+pl")
convert("rgb", "rgb_lossy", "dcmcjpeg", "+eb", "+un")
save("bits", samples(1), 1)
save("white_zero_window", samples(12), 12, "MONOCHROME1", WindowCenter="40\\50", WindowWidth=1400,
     RescaleIntercept=-1024, RescaleSlope=1)
palette = {}
for i, color in enumerate(["Red", "Green", "Blue"]):
    palette[color + "PaletteColorLookupTableDescriptor"] = [40, 100, 16]
    palette[color + "PaletteColorLookupTableData"] = (numpy.arange(40) * (i + 2) % 200 * 257).astype("u2").tobytes()
save("palette", samples(8), 8, "PALETTE COLOR", **palette)

reference("grey12_lossy", "+Wm")
reference("rgb_lossy")
reference("white_zero_window", "+Wi", "1")
reference("palette")
