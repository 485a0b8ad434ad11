#!/usr/bin/python3
"""The codings and layouts of TIFF, its metadata, and damaged files. The references are what ImageMagick or libtiff
decodes. More files come from ../make_hard_cases.py.

Needs what ../samples.py needs, and libtiff-tools, libjpeg-turbo-progs and libimage-exiftool-perl.
"""
import os, re, struct, sys, zlib
import numpy

os.chdir(os.path.dirname(os.path.abspath(__file__)))
sys.path.append('..')
from samples import *


def judged(name, page=''):
    convert(f'{name}[{page or 0}] -colorspace sRGB -depth 8 PNG32:{name}{page and "." + page}.png')


def judged_by_libtiff(name):
    run(f'tiff2rgba -c none {name} @/decoded.tif')
    convert(f'@/decoded.tif PNG24:{name}.png')


def tiff(tags, data, loops=False):
    """One page of LONG values. The data comes first, at offset 8."""
    data += bytes(len(data) % 2)
    entries = b''
    for tag, values in sorted(tags.items()):
        values = values if isinstance(values, list) else [values]
        entries += struct.pack('<HHII', tag, 4, len(values), values[0] if len(values) == 1 else 8 + len(data))
        data += struct.pack(f'<{len(values)}I', *values) if len(values) > 1 else b''
    at = 8 + len(data)
    return b'II*\0' + struct.pack('<I', at) + data + struct.pack('<H', len(tags)) + entries + struct.pack('<I', at * loops)


picture = landscape(61, 43)
FADE = '( -size 61x43 gradient:white-gray25 ) -compose CopyOpacity -composite -depth 8'
for name, options, coding in (
        ('samples/alpha16', f'{FADE} -depth 16', '-c zip:2'),
        ('samples/alpha_associated', f'{FADE} -define tiff:alpha=associated', '-c lzw:2'),
        ('bigtiff_tiles', '', '-8 -t -w 32 -l 16 -c zip:2'),
        ('samples/cmyk', '-colorspace CMYK', '-c lzw:2'),
        ('fillorder_bigendian', '', '-B -f lsb2msb'),
        ('samples/float_predictor', '-colorspace Gray -auto-level -define quantum:format=floating-point -depth 32', '-r 33 -c zip:3'),
        ('fax/g3_1d', '-monochrome -depth 1', '-c g3'),
        ('fax/g3_2d', '-monochrome -depth 1', '-r 10 -c g3:2d:fill'),
        ('fax/g4_lsb', '-monochrome -depth 1', '-f lsb2msb -c g4'),
        ('samples/gray4', '-colorspace Gray -depth 4', ''),
        ('jpeg/jpeg_tiles', '', '-t -w 32 -l 32 -c jpeg:r:90'),
        ('lzw_predictor', '', '-r 10 -c lzw:2'),
        ('packbits_planes', '', '-p separate -r 16 -c packbits'),
        ('palette', '-colors 16 -type Palette -depth 4', ''),
        ('rgb16_bigendian', '-depth 16', '-B -r 22 -c lzw:2')):
    convert(f'@/landscape.png {options} -compress {"Zip" if "float" in name else "None"} @/plain.tif')
    run(f'tiffcp {coding} @/plain.tif {name}.tif')
    judged(name + '.tif')
run('tiffcp lzw_predictor.tif fax/g4_lsb.tif palette.tif multipage.tif')
for page in '012':
    judged('multipage.tif', page)

YCBCR = {256: 61, 257: 43, 258: [8, 8, 8], 262: 6, 277: 3, 530: [2, 2]}
samples = numpy.pad(numpy.asarray(picture.convert('YCbCr')), ((0, 1), (0, 1), (0, 0)), 'edge')
blocks = samples.reshape(22, 2, 31, 2, 3).transpose(0, 2, 1, 3, 4).reshape(22, 31, 4, 3)
data = numpy.dstack([blocks[..., 0], blocks[..., 1:].mean(2)]).astype('uint8').tobytes()
write('samples/ycbcr_2x2.tif', tiff({**YCBCR, 259: 1, 273: 8, 278: 43, 279: len(data)}, data))
judged_by_libtiff('samples/ycbcr_2x2.tif')
# Levels from 16 to 235, and runs that go on from one row into the next.
run('ffmpeg -v error -y -i @/landscape.png -pix_fmt yuv420p -compression_algo packbits samples/ycbcr_video.tif')
# libtiff rounds the colour differences first; this is the standard's formula.
planes = numpy.frombuffer(run('ffmpeg -v error -i @/landscape.png -pix_fmt yuv420p -f rawvideo -'), 'uint8').astype(float)
y, cb, cr = (planes[:43 * 61].reshape(43, 61) - 15) * 255 / 220, *(
    (plane.reshape(22, 31).repeat(2, 0).repeat(2, 1)[:43, :61] - 128) * 127 / 112 for plane in numpy.split(planes[43 * 61:], 2))
save('samples/ycbcr_video.tif.png', numpy.dstack([y + 1.402 * cr, y - 0.344136 * cb - 0.714136 * cr, y + 1.772 * cb]).clip(0, 255))

greys = numpy.dstack([numpy.asarray(picture.convert('L')), numpy.full((43, 61), 200, 'uint8')])
data = (greys / 255).astype('float32').tobytes()
write('samples/float_gray_alpha.tif', tiff({256: 61, 257: 43, 258: [32, 32], 259: 1, 262: 1, 273: 8, 277: 2, 278: 43,
                                            279: len(data), 338: 2, 339: [3, 3]}, data))
save('samples/float_gray_alpha.tif.png', Image.fromarray(greys, 'LA').convert('RGBA'))

# Counts in colours; the largest one is white.
counts = 9 * numpy.asarray(picture).astype('uint32')
data = zlib.compress(counts.tobytes(), 9)
write('samples/rgb_counts.tif', tiff({256: 61, 257: 43, 258: [32] * 3, 259: 8, 262: 2, 273: 8, 277: 3, 278: 43,
                                      279: len(data)}, data))
save('samples/rgb_counts.tif.png', counts / counts.max() * 255)

# A stored selection, which nobody has called transparency.
selection = numpy.dstack([greys[..., 0], 255 - greys[..., 0]])
write('samples/gray_selection.tif', tiff({256: 61, 257: 43, 258: [8, 8], 259: 1, 262: 1, 273: 8, 277: 2, 278: 43,
                                          279: selection.size, 338: 0}, selection.tobytes()))
save('samples/gray_selection.tif.png', greys[..., 0])

# One JPEG stream whose restart intervals are the strips.
write('@/in.ppm', encoded(picture, 'PPM'))
jpeg = run('cjpeg -quality 90 -restart 1 @/in.ppm')
head = jpeg.index(b'\xff\xda') + 14
strips = re.split(b'\xff[\xd0-\xd7]', jpeg[head:-2])
offsets = [8 + head + sum(len(strip) + 2 for strip in strips[:at]) for at in range(len(strips))]
write('jpeg/jpeg_old_style.tif', tiff({**YCBCR, 259: 6, 273: offsets, 278: 16, 279: [len(strip) for strip in strips], 512: 1,
                                  513: 8, 514: head}, jpeg))
write('@/whole.jpg', jpeg)
convert('@/whole.jpg PNG24:jpeg/jpeg_old_style.tif.png')

# A JPEG stream for each strip.
strips = [picture.crop((0, top, 61, min(top + 16, 43))) for top in (0, 16, 32)]
streams = [encoded(strip, 'JPEG', quality=90) for strip in strips]
offsets = [8 + sum(map(len, streams[:at])) for at in range(len(streams))]
write('jpeg/jpeg_old_strips.tif', tiff({**YCBCR, 259: 6, 273: offsets, 278: 16, 279: [len(stream) for stream in streams],
                                        512: 1}, b''.join(streams)))
for at, stream in enumerate(streams):
    write(f'@/strip{at}.jpg', stream)
convert('@/strip0.jpg @/strip1.jpg @/strip2.jpg -append +repage PNG24:jpeg/jpeg_old_strips.tif.png')

# ---- Metadata

EXIF = ("-overwrite_original -q -Make=Maker '-Model=Model 1' -Artist=Jörg -XPTitle=Ünicode -ExposureTime=1/250 -FNumber=2.8 "
        "-ISO=400 '-DateTimeOriginal=2020:02:28 10:00:00' -ExposureCompensation=-0.7 -ExifIFD:Flash#=16 -FocalLength=35 "
        "-UserComment=Grüße '-LensModel=Lens 35' -InteropIndex#=R03 -GPSLatitude=33.5 -GPSLatitudeRef=S "
        "-GPSLongitude=151.25 -GPSLongitudeRef=E -GPSAltitude=12.5 -GPSAltitudeRef#=0")
write('@/exif.jpg', encoded(landscape(8, 8), 'JPEG'))
convert('@/landscape.png -units PixelsPerCentimeter -density 200x100 -compress None metadata.tif')
run(f'exiftool {EXIF} -IPTC:ObjectName=Title -IPTC:Keywords=one -IPTC:Keywords=two -XMP-dc:Creator=me metadata.tif')
write('@/small.jpg', encoded(landscape(4, 4), 'JPEG'))
run(f'exiftool {EXIF} -Orientation#=6 -ThumbnailImage<=@/small.jpg @/exif.jpg')
write('exif_with_thumbnail.bin', run('exiftool -b -EXIF @/exif.jpg'))

# ---- Damaged

GREY = {256: 20, 257: 20, 258: 8, 259: 1, 262: 1, 273: 8, 277: 1, 278: 20, 279: 400}
noise = numpy.random.RandomState(3).bytes(400)
write('bad/fax_damaged.tif', tiff({**GREY, 256: 218, 257: 84, 258: 1, 259: 4, 262: 0, 278: 84}, noise))
write('bad/loop_to_self.tif', tiff(GREY, noise, loops=True))
write('bad/many_samples.tif', tiff({**GREY, 256: 65535, 257: 900, 259: 32946, 277: 65535}, noise))
write('bad/no_strips.tif', tiff({256: 10, 257: 8, 258: 16, 259: 1, 262: 1, 277: 300000000}, b''))
write('bad/jpeg_tables.tif', tiff({**YCBCR, 259: 7, 273: [3000, 4000, 5000], 278: 16, 279: [1000] * 3,
                                   347: list(jpeg[:40])}, noise))
write('bad/tile_sizes.tif', tiff({**YCBCR, 259: 7, 322: 256, 323: 256, 324: [4873, 65270], 325: [60397, 7693],
                                  530: [18761, 42]}, b''))
