#!/usr/bin/python3
"""Valid files at the edges of what their formats allow, and files that lie about their size.

Needs libtiff-tools, libjpeg-turbo-progs, python3-pil, python3-numpy and python3-tifffile. The references are
what libtiff decodes.
"""
import io, os, struct, subprocess, tempfile
import numpy, tifffile
from PIL import Image

os.chdir(os.path.dirname(os.path.abspath(__file__)))
scratch = tempfile.TemporaryDirectory()
plain = scratch.name + '/plain.tif'


def write(name, data):
    os.makedirs(os.path.dirname(name), exist_ok=True)
    open(name, 'wb').write(data)


def tiffcp(*arguments):
    subprocess.run(['tiffcp', *arguments], check=True)


def decoded(name):
    tiffcp('-c', 'none', name, plain)
    return tifffile.imread(plain)


def tiff(tags, data):
    """One page with the data at offset 8, and one number for each tag."""
    data += b'\0' * (len(data) % 2)
    entries = b''.join(struct.pack('<HHII', tag, 4, 1, value) for tag, value in sorted(tags.items()))
    return b'II*\0' + struct.pack('<I', 8 + len(data)) + data + struct.pack('<H', len(tags)) + entries + b'\0' * 4


def encoded(picture, form, **options):
    file = io.BytesIO()
    picture.save(file, form, **options)
    return file.getvalue()


y, x = numpy.mgrid[0:40, 0:45]
ramps = numpy.dstack([x * 5, y * 6, 250 - x - y * 3, x * 2 + y]).astype('uint8')

# Fax codes of a dithered picture are several times as long as its pixels.
checks = Image.fromarray((numpy.indices((40, 400)).sum(0) % 2).astype(bool))
checks.save('tiff/fax/g3_dithered.tif', compression='group3')
checks.save('tiff/fax/g3_dithered.tif.png')

# JPEG blocks hold whatever the page says.
for name, samples, options, to_picture in [
    ('jpeg_cmyk', ramps, dict(photometric='separated'),
     lambda s: (255 - s[..., :3].astype(int)) * (255 - s[..., 3:].astype(int)) // 255),
    ('jpeg_alpha', ramps, dict(photometric='rgb', extrasamples=[2]), lambda s: s),
    ('jpeg_white_is_zero', ramps[..., 0], dict(photometric='miniswhite'), lambda s: 255 - s),
    ('jpeg_planes', ramps[..., :3].transpose(2, 0, 1), dict(photometric='rgb', planarconfig='separate'),
     lambda s: s.transpose(1, 2, 0)),
]:
    tifffile.imwrite(plain, samples, metadata=None, **options)
    tiffcp('-c', 'jpeg:r', '-r', '16', plain, f'tiff/jpeg/{name}.tif')
    Image.fromarray(to_picture(decoded(f'tiff/jpeg/{name}.tif')).astype('uint8')).save(f'tiff/jpeg/{name}.tif.png')

tifffile.imwrite(plain, ramps[..., :3], photometric='ycbcr', subsampling=(1, 1), metadata=None)
tiffcp('-c', 'lzw:2', plain, 'tiff/samples/ycbcr_predictor.tif')
subprocess.run(['tiff2rgba', '-n', '-c', 'none', 'tiff/samples/ycbcr_predictor.tif', plain], check=True)
Image.open(plain).save('tiff/samples/ycbcr_predictor.tif.png')

small = ramps[::4, ::4]
floats = numpy.dstack([(small[..., :3] / 255) ** (1 / 0.45470692717584), small[..., 3] / 255])
tifffile.imwrite('tiff/samples/float_alpha.tif', floats.astype('float32'), photometric='rgb', extrasamples=[2], metadata=None)
Image.fromarray(small).save('tiff/samples/float_alpha.tif.png')

planes = numpy.dstack([small[..., :3], small[..., :1], small[..., 3]]).transpose(2, 0, 1)
tifffile.imwrite('tiff/samples/planes_alpha_last.tif', planes, photometric='rgb', planarconfig='separate',
                 extrasamples=[0, 2], compression='zlib', metadata=None)
Image.fromarray(small).save('tiff/samples/planes_alpha_last.tif.png')

with tifffile.TiffWriter('tiff/pyramid.tif') as file:
    file.write(ramps[..., :3], tile=(16, 32), planarconfig='contig', subifds=1, compression='zlib', metadata=None)
    file.write(small[..., :3], subfiletype=1, compression='zlib', metadata=None)
Image.fromarray(ramps[..., :3]).save('tiff/pyramid.tif.png')

# The end code comes a row early.
file = bytearray(encoded(Image.new('P', (4, 3)), 'GIF'))
struct.pack_into('<H', file, 8, 4)
struct.pack_into('<H', file, file.index(b',\0\0\0\0') + 7, 4)
write('gif/early_end.gif', file)
Image.new('RGB', (4, 4)).save('gif/early_end.gif.png')

# As empty as a large picture can be.
write('tiff/blank/fax.tif', tiff({256: 14000, 257: 40000, 258: 1, 259: 4, 262: 0, 273: 8, 279: 5000}, b'\xFF' * 5000))
drawing = Image.new('P', (6000, 4000))
drawing.putpalette([255, 255, 255, 0, 0, 128])
write('png/blank/palette1.png', encoded(drawing, 'PNG', bits=1))
write('bmp/blank/rle8.bmp', b'BM' + struct.pack('<IIIIiiHHIIiiII', 60, 0, 58, 40, 6000, 4000, 1, 8, 1, 2, 0, 0, 1, 0) +
      b'\0\0\0\0' + b'\0\1')
write('jpeg/blank/arithmetic.jpg', subprocess.run(['cjpeg', '-arithmetic'], stdout=subprocess.PIPE, check=True,
                                                  input=encoded(Image.new('L', (6000, 4000)), 'PPM')).stdout)

# Small files that would take minutes or gigabytes if they were believed.
lzw = {258: 8, 259: 5, 262: 1}
write('tiff/refused/tiles_past_the_table.tif',
      tiff({**lzw, 256: 4700, 257: 4700, 322: 1, 323: 1, 324: 8, 325: 4}, b'\x80\x00\x20\x20'))
write('tiff/refused/planes.tif', tiff({**lzw, 256: 1, 257: 1, 273: 8, 277: 65535, 279: 2, 284: 2}, b'\x80\x00'))
tiny = encoded(Image.new('L', (16, 16), 200), 'JPEG', progressive=True)
write('tiff/refused/small_jpeg.tif', tiff({256: 200, 257: 200, 258: 8, 259: 7, 262: 1, 273: 8, 279: len(tiny)}, tiny))
huge = bytearray(tiny)
struct.pack_into('>HH', huge, huge.index(b'\xFF\xC2') + 5, 65000, 65000)
write('jpeg/refused/progressive.jpg', huge)
