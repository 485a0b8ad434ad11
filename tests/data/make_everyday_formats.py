#!/usr/bin/python3
"""BMP, icons, cursors, GIF, JPEG and PNG. Beside each file stands what another program makes of it, or, for a
file that is put together here, the pixels that went in.

Needs what samples.py needs, and icoutils, libjpeg-turbo-progs and libimage-exiftool-perl.
"""
import os, struct, zlib
import numpy
from PIL import Image, PngImagePlugin
from samples import *

os.chdir(os.path.dirname(os.path.abspath(__file__)))
for folder in 'animations bmp cur gif ico jpeg metadata png'.split():
    os.makedirs(folder, exist_ok=True)


def judged(name):
    convert(f'{name} -depth 8 PNG32:{name}.png')


def made(name, options, kind=''):
    convert(f'@/landscape.png {options} {kind}{name}')
    judged(name)


# ---- BMP

def bmp(name, size, bits, coding, data, colours=b'', masks=b''):
    header = struct.pack('<IiiHHIIiiII', 40 + len(masks), *size, 1, bits, coding, len(data), 2835, 2835,
                         len(colours) // 4, 0) + masks + colours
    write(name, b'BM' + struct.pack('<III', 14 + len(header) + len(data), 0, 14 + len(header)) + header + data)


def padded(rows):
    return b''.join(bytes(row).ljust((len(row) + 3) // 4 * 4, b'\0') for row in rows)


picture = landscape(63, 32)
made('bmp/os2.bmp', '-colors 200 -type Palette -compress None', 'BMP2:')
made('bmp/rle8.bmp', '+dither -colors 200 -type Palette -compress RLE', 'BMP3:')
for coding, name, kind in (4, 'jpeg', 'JPEG'), (5, 'png', 'PNG'):
    write('@/inner', encoded(picture, kind))
    bmp(f'bmp/embedded_{name}.bmp', picture.size, 0, coding, read('@/inner'), masks=bytes(84))
    save(f'bmp/embedded_{name}.bmp.png', Image.open(scratch + '/inner'))

# Runs and literal stretches of odd and even lengths in turn.
indexes = picture.quantize(13)
runs = b''
for number, row in enumerate(numpy.asarray(indexes)[::-1].tolist()):
    while row:
        length = 1
        while length < len(row) and (length < 2 or row[length] == row[length - 2]):
            length += 1
        if length < 5 and len(row) >= 3:
            length = min(3 + number % 6, len(row))
            pairs = bytes(a << 4 | b for a, b in zip(row[:length:2], row[1:length:2] + [0]))
            runs += bytes([0, length]) + pairs + bytes(len(pairs) % 2)
        else:
            runs += bytes([length, row[0] << 4 | row[1 % length]])
        row = row[length:]
    runs += b'\0\0'
palette = b''.join(bytes(indexes.getpalette()[3 * i:3 * i + 3][::-1] + [0]) for i in range(13))
bmp('bmp/rle4.bmp', picture.size, 4, 2, runs + b'\0\1', palette)
judged('bmp/rle4.bmp')

dots = padded(numpy.packbits(numpy.asarray(picture.convert('1'))[::-1], axis=1))
bmp('bmp/white_black.bmp', picture.size, 1, 0, dots, b'\xff\xff\xff\0\0\0\0\0')
judged('bmp/white_black.bmp')
bmp('bmp/one_color.bmp', picture.size, 1, 0, bytes(len(dots)), b'\xff\x40\x40\0')
save('bmp/one_color.bmp.png', Image.new('RGB', picture.size, (64, 64, 255)))
write('bmp/bad/cut_off.bmp', read('bmp/white_black.bmp')[:150])
bmp('bmp/bad/huge.bmp', (3000000, 2000000), 24, 0, bytes(range(240)))

random = numpy.random.RandomState(2)
for name, bits, widths, height in (('11_11_10', 32, (0, 11, 11, 10), 7), ('2_3_1', 16, (0, 2, 3, 1), 7),
                                   ('4444_alpha', 16, (4, 4, 4, 4), -7)):
    values, masks, planes = numpy.zeros((7, 13), 'int64'), [], []
    for at, width in enumerate(widths):  # alpha, red, green, blue from the top bits down
        shift, most = sum(widths[at + 1:]), (1 << width) - 1
        sample = random.randint(0, most + 1, (7, 13))
        values |= sample << shift
        masks.append(most << shift)
        # A byte's worth of bits is taken as it is, fewer are spread so that white stays white.
        planes.append(sample >> width - 8 if width > 8 else sample * 255 / most if width else sample + 255)
    rows = [row.astype(f'<u{bits // 8}').tobytes() for row in (values if height < 0 else values[::-1])]
    bmp(f'bmp/masks_{name}.bmp', (13, height), bits, 3, padded(rows), masks=struct.pack('<4I', *masks[1:], masks[0]))
    save(f'bmp/masks_{name}.bmp.png', numpy.dstack(planes[1:] + planes[:1]))

# ---- Icons and cursors

def icon(name, pictures):
    """`pictures` are files of the scratch folder, with icotool's options."""
    run(f'icotool -c -o {name} {pictures}')


def extracted(name, index, reference):
    run(f'icotool -x -i {index} -o {reference} {name}')


def patched(data, at, value):
    return data[:at] + value + data[at + len(value):]


HOLE = "-alpha set ( -size 8x8 xc:black ) -compose DstOut -composite"
landscape(20, 15)
convert(f'@/landscape.png -colors 200 {HOLE} PNG32:@/many.png')
convert(f'@/landscape.png -colors 12 {HOLE} PNG32:@/few.png')
icon('ico/two_images.ico', '@/many.png @/few.png')
for index in 0, 1:
    extracted('ico/two_images.ico', index + 1, f'ico/two_images.ico.{index}.png')
landscape(16, 16)
convert("-size 16x16 xc:black -fill white -draw 'rectangle 3,4 12,11' PNG24:@/two.png")
convert(f'@/landscape.png {HOLE} PNG32:@/hole.png')
convert('@/landscape.png -colors 200 PNG24:@/many.png')
for name, pictures in ('bilevel', '@/two.png'), ('embedded_png', '-r @/hole.png'), ('wrong_height', '@/many.png'):
    icon(f'ico/{name}.ico', pictures)
    extracted(f'ico/{name}.ico', 1, f'ico/{name}.ico.png')
write('ico/wrong_height.ico', patched(read('ico/wrong_height.ico'), 7, b'\x20'))  # the directory counts the mask in
write('ico/bad/huge.ico', patched(read('ico/bilevel.ico'), 26, struct.pack('<ii', 65535, 65535)))
convert("-size 32x32 xc:none -fill orange -stroke navy -draw 'polygon 2,2 26,14 15,17 11,29' PNG32:@/arrow.png")
icon('cur/arrow.cur', '--cursor -X 2 -Y 2 @/arrow.png')
extracted('cur/arrow.cur', 1, 'cur/arrow.cur.png')
write('cur/bad/no_cursors.cur', struct.pack('<HHH', 0, 2, 0))

# ---- GIF

landscape(21, 17)
made('gif/interlaced.gif', '-interlace GIF')
made('gif/transparent.gif', HOLE)
convert('-size 10x9 gradient:lime-black ( -size 5x4 gradient:red-blue -repage +3+2 ) -loop 0 gif/two_frames.gif')
convert('gif/two_frames.gif[1] +repage PNG32:gif/two_frames.gif.1.png')


def gif(size, frame_size, palette, code_size, data):
    blocks = b''.join(bytes([len(data[at:at + 255])]) + data[at:at + 255] for at in range(0, len(data), 255))
    return (b'GIF89a' + struct.pack('<HHBBB', *size, 0xF7, 0, 0) + bytes(palette).ljust(768, b'\0') + b',' +
            struct.pack('<HHHHBB', 0, 0, *frame_size, 0, code_size) + blocks + b'\0;')


# The first codes have 12 bits already, though 9 would do.
indexes = landscape(40, 30).quantize(256)
codes = [2048, *indexes.getdata(), 2049]
data = sum(code << 12 * at for at, code in enumerate(codes)).to_bytes((len(codes) * 12 + 7) // 8, 'little')
write('gif/long_codes.gif', gif(indexes.size, indexes.size, indexes.getpalette(), 11, data))
save('gif/long_codes.gif.png', indexes.convert('RGB'))
# Where the file is cut off, the rest has the first colour.
write('gif/bad/cut_off.gif', read('gif/long_codes.gif')[:-2 - 60])
seen = numpy.asarray(indexes).flatten()
seen[(len(data) - 60) * 8 // 12 - 1:] = 0
indexes.putdata(seen)
save('gif/bad/cut_off.gif.png', indexes.convert('RGB'))
write('gif/bad/huge_frame.gif', gif((32, 32), (65535, 65535), [], 8, b'\0\1'))

# The tests ask ImageMagick for the frames.
def figures(matte):
    places = ('+5+4', 'red'), ('+17+12', 'lime'), ('+30+22', 'blue'), ('+8+20', 'yellow')
    return ' '.join(f"( -size 16x16 xc:{matte} +antialias -fill {colour} -draw 'circle 8,8 8,2' -repage 50x40{at} )"
                    for at, colour in places)


GROUND = '-delay 10 -dispose None -size 50x40 xc:lightblue'
convert(f'{GROUND} -dispose Background {figures("gray")} -loop 0 animations/dispose_bgnd.gif')
convert(f'{GROUND} -dispose Previous {figures("gray")} -loop 0 animations/dispose_prev.gif')
convert(f'-delay 10 -dispose None ( @/landscape.png {HOLE} -repage 50x40+0+0 ) -dispose Background {figures("none")} '
        '-loop 0 animations/dispose_bgnd_transparency.gif')
convert(f'-delay 10 -dispose Previous {figures("none")} animations/dispose_prev_first_frame.gif')

# ---- JPEG

picture = landscape(53, 41)
write('@/in.ppm', encoded(picture, 'PPM'))
for name, options in ('gray', '-grayscale'), ('progressive', '-progressive'), ('rgb', '-rgb'), ('ycc420', ''):
    write(f'jpeg/{name}.jpg', run(f'cjpeg -quality 90 {options} @/in.ppm'))
    judged(f'jpeg/{name}.jpg')
convert('@/landscape.png -colorspace CMYK -quality 90 jpeg/cmyk.jpg')
convert('jpeg/cmyk.jpg -colorspace sRGB PNG24:jpeg/cmyk.jpg.png')
write('jpeg/starts_late.jpg', bytes(100) + read('jpeg/ycc420.jpg'))
write('jpeg/starts_late.jpg.png', read('jpeg/ycc420.jpg.png'))
write('jpeg/bad/cut_off.jpg', read('jpeg/ycc420.jpg')[:900])

# ---- PNG

def png(colour_type, bits):
    return f'-define png:color-type={colour_type} -define png:bit-depth={bits}'


def chunk(kind, data):
    return struct.pack('>I', len(data)) + kind + data + struct.pack('>I', zlib.crc32(kind + data))


def raw_png(size, bits, colour_type, chunks, rows):
    return (b'\x89PNG\r\n\x1a\n' + chunk(b'IHDR', struct.pack('>IIBBBBB', *size, bits, colour_type, 0, 0, 0)) + chunks +
            chunk(b'IDAT', zlib.compress(b''.join(b'\0' + row for row in rows))) + chunk(b'IEND', b''))


picture = landscape(31, 29)
made('png/gray1.png', f'-monochrome {png(0, 1)}')
made('png/palette2.png', f'-colors 4 {png(3, 2)}')
made('png/interlaced_palette.png', '-interlace PNG', 'PNG8:')
made('png/interlaced_rgba16.png', '( -size 31x29 gradient: ) -compose CopyOpacity -composite -depth 8 -interlace PNG',
     'PNG64:')
# Only all 16 bits tell the transparent grey from its neighbour.
greys = numpy.asarray(picture.convert('L')).astype('>u2') * 257
greys[:8], greys[8:12] = 0x4041, 0x4040
for name, data in (
        ('gray16_transparent', raw_png((31, 29), 16, 0, chunk(b'tRNS', b'\x40\x41'), [row.tobytes() for row in greys.astype('>u2')])),
        ('gray1_transparent', raw_png((2, 1), 1, 0, chunk(b'tRNS', b'\0\1'), [b'\x40'])),
        ('palette1_transparent', raw_png((2, 1), 1, 3, chunk(b'PLTE', b'\xff\0\0\xff\xff\xff') + chunk(b'tRNS', b'\0'), [b'\x40']))):
    write(f'png/{name}.png', data)
    judged(f'png/{name}.png')
write('png/bad/huge_profile.png', raw_png((1, 1), 1, 0, struct.pack('>I', 0x3FFFFFFF) + b'iCCP', [b'\0']))

# ---- Metadata

exif = Image.Exif()
exif.update({271: 'Acme', 274: 6, 282: 200, 283: 200, 296: 3})
small = landscape(8, 8)
write('metadata/exif_per_centimetre.jpg', encoded(small, 'JPEG', exif=exif))
texts = PngImagePlugin.PngInfo()
texts.add_text('Comment', 'hello')
texts.add_text('Title', 'grüße', zip=True)
texts.add_itxt('Author', 'Łukasz', zip=True)
texts.add_itxt('XML:com.adobe.xmp', '<x:xmpmeta xmlns:x="adobe:ns:meta/"></x:xmpmeta>')
write('metadata/texts.png', encoded(small, 'PNG', pnginfo=texts, dpi=(300, 300), exif=exif))
write('@/small.jpg', encoded(landscape(8, 6), 'JPEG'))
write('metadata/thumbnail.jpg', encoded(landscape(40, 30), 'JPEG'))
run('exiftool -q -overwrite_original -Orientation#=6 -ThumbnailImage<=@/small.jpg metadata/thumbnail.jpg')
