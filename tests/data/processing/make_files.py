#!/usr/bin/python3
"""A picture, and what SciPy, Pillow, ImageMagick and FFmpeg make of it.

Needs what ../samples.py needs, and python3-scipy and ffmpeg.
"""
import math, os, sys
import numpy
from PIL import Image
from scipy import ndimage

os.chdir(os.path.dirname(os.path.abspath(__file__)))
sys.path.append('..')
from samples import *

photo = landscape(96, 64)
save('photo.png', photo)
pixels = numpy.asarray(photo, float)
print('For the statistics:', len(set(photo.getdata())), 'colours, means', pixels.mean((0, 1)), 'red 120:',
      photo.histogram()[120], 'green 140:', photo.histogram()[256 + 140])

for sigma in 1, 8:
    save(f'blur_{sigma}.png', ndimage.gaussian_filter(pixels, (sigma, sigma, 0), mode='nearest'))
save('area_24x16.png', photo.resize((24, 16), Image.BOX))
# Our kernels put the centres of the outermost pixels on each other, Pillow the corners: its box is moved to match.
framed = Image.fromarray(numpy.pad(numpy.asarray(photo), ((9, 9), (9, 9), (0, 0)), 'edge'))
for name, size, kernel in (('lanczos3', (35, 23), Image.LANCZOS), ('lanczos3', (131, 90), Image.LANCZOS),
                           ('triangle', (40, 27), Image.BILINEAR)):
    x, y = 95 / (size[0] - 1) / 2, 63 / (size[1] - 1) / 2
    save('%s_%dx%d.png' % (name, *size), framed.resize(size, kernel, (9.5 - x, 9.5 - y, 104.5 + x, 72.5 + y)))

grey = pixels.astype(int) @ (21, 71, 8) // 100
edges = numpy.hypot(ndimage.sobel(grey, 0), ndimage.sobel(grey, 1)) // 4
save('sobel.png', numpy.pad(edges[1:-1, 1:-1].clip(0, 255), 1))

cos, sin = math.cos(math.radians(7.3)), math.sin(math.radians(7.3))
y, x = numpy.mgrid[:76, :103] - numpy.array([37.5, 51])[:, None, None]
places = 31.5 + x * sin + y * cos, 47.5 + x * cos - y * sin
save('turned_7.3.png', numpy.dstack([ndimage.map_coordinates(pixels[..., channel], places, order=1, mode='grid-constant')
                                     for channel in range(3)]))

specks = numpy.random.RandomState(4).rand(48, 70) < 0.42
save('specks.png', specks * 255)
for neighbours, reach in (4, 1), (8, 2):
    labels, _ = ndimage.label(specks, ndimage.generate_binary_structure(2, reach))
    save(f'specks_without_{neighbours}.png', (specks & (numpy.bincount(labels.flat)[labels] > 6)) * 255)

os.makedirs('dib', exist_ok=True)
for name, options, kind in (('bits1', '-monochrome', 'BMP3'), ('bits4', '-colors 16 -compress None', 'BMP3'),
                            ('bits8', '-colors 256 -compress None', 'BMP3'), ('runs8', '+dither -colors 20 -compress RLE', 'BMP3'),
                            ('bits16', '-define bmp:subtype=RGB565', 'BMP'), ('bits32', '-alpha opaque', 'BMP')):
    convert(f'photo.png {options} {kind}:dib/{name}.bmp')
    convert(f'dib/{name}.bmp PNG24:dib/{name}.png')

landscape(16, 8)
os.makedirs('yuv', exist_ok=True)
for name, layout in (('I420', 'yuv420p'), ('NV12', 'nv12'), ('YUY2', 'yuyv422'), ('UYVY', 'uyvy422'), ('YVYU', 'yvyu422')):
    run(f'ffmpeg -v error -y -i @/landscape.png -f rawvideo -pix_fmt {layout} yuv/{name}.yuv')
    run(f'ffmpeg -v error -y -f rawvideo -pix_fmt {layout} -s 16x8 -i yuv/{name}.yuv -sws_flags neighbor -pix_fmt rgb24 '
        f'yuv/{name}.png')
planes = read('yuv/I420.yuv')
write('yuv/YV12.yuv', planes[:128] + planes[160:] + planes[128:160])
write('yuv/YV12.png', read('yuv/I420.png'))
