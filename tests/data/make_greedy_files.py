#!/usr/bin/python3
"""Small files that ask for much work or memory: each thing in them is valid, and only their sum is not."""
import base64, io, os, struct, tarfile, zipfile, zlib

from PIL import Image

os.chdir(os.path.dirname(os.path.abspath(__file__)))
side = 4000


def write(name, data):
    os.makedirs(os.path.dirname(name), exist_ok=True)
    open(name, 'wb').write(data)


# PDF: forms that draw each other twice, and pages that hold themselves.
def pdf(objects):
    text, places = '%PDF-1.4\n', []
    for number, body in enumerate(objects, 1):
        places.append(len(text))
        text += f'{number} 0 obj\n{body}\nendobj\n'
    table = ''.join(f'{place:010} 00000 n \n' for place in places)
    size = len(objects) + 1
    return (f'{text}xref\n0 {size}\n0000000000 65535 f \n{table}trailer << /Root 1 0 R /Size {size} >>\n'
            f'startxref\n{len(text)}\n%%EOF\n').encode('latin-1')


def form(drawn):
    return (f'<< /Type /XObject /Subtype /Form /BBox [0 0 200 200] /Resources << /XObject << /X {drawn} 0 R >> >>'
            ' /Length 11 >>\nstream\n/X Do /X Do\nendstream')


def masked(mask):
    """The same by soft masks, which takes time only, and no memory."""
    drawing = '/M gs 0 0 200 200 re f ' * 2
    return ('<< /Type /XObject /Subtype /Form /BBox [0 0 200 200] /Group << /S /Transparency /CS /DeviceGray >>'
            f' /Resources << /ExtGState << /M << /SMask << /S /Luminosity /G {mask} 0 R >> >> >> >>'
            f' /Length {len(drawing)} >>\nstream\n{drawing}\nendstream')


def two_pages(forms):
    """The second one is sound, and red."""
    page = '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents'
    return pdf(['<< /Type /Catalog /Pages 2 0 R >>', '<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] >>',
                f'{page} 5 0 R /Resources << /XObject << /X 7 0 R >> >> >>', f'{page} 6 0 R >>',
                '<< /Length 5 >>\nstream\n/X Do\nendstream',
                '<< /Length 26 >>\nstream\n1 0 0 rg 0 0 200 200 re f \nendstream', *forms])


write('pdf/bad/form_in_itself.pdf', two_pages([form(7)]))
write('pdf/bad/forms_doubling.pdf', two_pages([form(8 + i) for i in range(28)] + [form(99)]))
write('pdf/bad/masks_doubling.pdf', two_pages([masked(8 + i) for i in range(28)] + [masked(99)]))
write('pdf/bad/pages_in_themselves.pdf', pdf([
    '<< /Type /Catalog /Pages 2 0 R >>', '<< /Type /Pages /Count 3 /Kids [2 0 R 2 0 R 3 0 R] >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] >>']))

# A picture of one colour that unfolds to 2 GB.
red = io.BytesIO()
Image.new('RGB', (12000, 11900), (200, 0, 0)).save(red, 'JPEG2000', irreversible=True, quality_layers=[2000])
codes = red.getvalue().decode('latin-1')
write('pdf/bad/large_picture.pdf', pdf([
    '<< /Type /Catalog /Pages 2 0 R >>', '<< /Type /Pages /Count 1 /Kids [3 0 R] >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 20 20] /Contents 4 0 R /Resources << /XObject << /I 5 0 R >> >> >>',
    '<< /Length 23 >>\nstream\n20 0 0 20 0 0 cm /I Do \nendstream',
    '<< /Type /XObject /Subtype /Image /Width 12000 /Height 11900 /Filter /JPXDecode'
    f' /Length {len(codes)} >>\nstream\n{codes}\nendstream']))

# Metafiles: a picture of one pixel, stretched over everything.
pixel = struct.pack('<IiiHHIIiiII', 40, 1, 1, 1, 24, 0, 4, 0, 0, 0, 0) + b'\x20\x40\x80\0'
count = 300


def emf_record(kind, body):
    return struct.pack('<II', kind, 8 + len(body)) + body


stretch = emf_record(81, struct.pack('<4i', 0, 0, side, side) + struct.pack('<6i', 0, 0, 0, 0, 1, 1) +
                     struct.pack('<4I', 80, 40, 120, 4) + struct.pack('<IIii', 0, 0xCC0020, side, side) + pixel)
end = emf_record(14, struct.pack('<III', 0, 16, 20))


def emf(*records, objects=1):
    data = b''.join(records) + end
    header = struct.pack('<8i', 0, 0, side - 1, side - 1, 0, 0, side * 10, side * 10)
    header += struct.pack('<IIIIHHIII', 0x464D4520, 0x10000, 88 + len(data), len(records) + 2, objects, 0, 0, 0, 0)
    header += struct.pack('<4i', 1000, 1000, 100, 100)
    return emf_record(1, header) + data


write('metafiles/bad/stretched.emf', emf(*[stretch] * count))

# Figures that have much longer edges than area, and letters as large as a tenth of the picture.
points = b''.join(struct.pack('<2h', 2 * i, i % 2 * side) for i in range(side // 2))
spikes = emf_record(86, struct.pack('<4iI', 0, 0, side, side, side // 2) + points)
write('metafiles/bad/spikes.emf', emf(*[spikes] * 3))
# The same as a clip, below which a rectangle was drawn.
write('metafiles/bad/clip_of_spikes.emf', emf(
    emf_record(43, struct.pack('<4i', 0, 0, side, side)), emf_record(59, b''), *[spikes] * 3, emf_record(60, b''),
    emf_record(67, struct.pack('<I', 5))))

font = emf_record(82, struct.pack('<6i', 1, 400, 0, 0, 0, 400) + bytes(8) + 'Arial'.encode('utf-16le').ljust(292, b'\0'))
select = emf_record(37, struct.pack('<I', 1))
letters = ('W' * 40).encode('utf-16le')
text = emf_record(84, struct.pack('<4iIff', 0, 0, side, side, 1, 1, 1) + struct.pack('<4I', 0, 50, 40, 76) + bytes(24) +
                  letters)
write('metafiles/bad/letters.emf', emf(font, select, *[text] * 100, objects=2))


def wmf_record(function, body):
    return struct.pack('<IH', 3 + len(body) // 2, function) + body


stretch = wmf_record(0x0F43, struct.pack('<IH', 0xCC0020, 0) + struct.pack('<8h', 1, 1, 0, 0, side, side, 0, 0) + pixel)
records = (wmf_record(0x020B, struct.pack('<2h', 0, 0)) + wmf_record(0x020C, struct.pack('<2h', side, side)) +
           stretch * count + wmf_record(0, b''))
placeable = struct.pack('<IHhhhhHI', 0x9AC6CDD7, 0, 0, 0, side, side, 96, 0)
checksum = 0
for word in struct.unpack('<10H', placeable):
    checksum ^= word
write('metafiles/bad/stretched.wmf', placeable + struct.pack('<H', checksum) + struct.pack(
    '<HHHIHIH', 1, 9, 0x300, 9 + len(records) // 2, 0, len(stretch) // 2, 0) + records)

# SVG: the same with embedded pictures, with circles, and with figures that have much longer edges than area.
chunk = lambda name, data: struct.pack('>I', len(data)) + name + data + struct.pack('>I', zlib.crc32(name + data))
png = (b'\x89PNG\r\n\x1a\n' + chunk(b'IHDR', struct.pack('>IIBBBBB', 1, 1, 8, 2, 0, 0, 0)) +
       chunk(b'IDAT', zlib.compress(b'\0\x20\x40\x80')) + chunk(b'IEND', b''))
picture = (f'<image width="{side}" height="{side}" href="data:image/png;base64,{base64.b64encode(png).decode()}"/>\n')
circle = f'<circle cx="2000" cy="2000" r="2000" fill="#204080" opacity="0.5" stroke="red" stroke-width="400"/>\n'
spikes = ''.join(f'L{2 * i} {i % 2 * side}' for i in range(side // 2))
spikes = f'<path d="M0 0{spikes}z"/>\n'
for name, figures in ('pictures', picture * 100), ('circles', circle * 500), ('spikes', spikes * 6):
    write(f'svg/bad/{name}.svg', (f'<svg xmlns="http://www.w3.org/2000/svg" width="{side}" height="{side}">\n' +
                                  figures + '</svg>\n').encode())

# PSD: layers of zeros, in a document that says it has no merged picture.
row = zlib.compress(bytes(side * side), 9)
channel = struct.pack('>H', 2) + row
record = (struct.pack('>4iH', 0, 0, side, side, 1) + struct.pack('>hI', 0, len(channel)) +
          b'8BIMnorm' + bytes([255, 0, 0, 0]) + struct.pack('>I', 12) + bytes(12))
layers = struct.pack('>h', 60) + record * 60 + channel * 60
layers += b'\0' * (len(layers) % 2)
section = struct.pack('>I', len(layers)) + layers + struct.pack('>I', 0)
version = struct.pack('>IB', 1, 0) + struct.pack('>II', 0, 0) + struct.pack('>I', 1)
version += b'\0' * (len(version) % 2)
resource = b'8BIM' + struct.pack('>HHI', 1057, 0, len(version)) + version
write('psd/bad/layers_of_zeros.psd', b'8BPS' + struct.pack('>H6xHIIHH', 1, 3, side, side, 8, 3) +
      struct.pack('>I', 0) + struct.pack('>I', len(resource)) + resource + struct.pack('>I', len(section)) + section +
      struct.pack('>H', 0))

# GIF: frames of one pixel on a large screen, one beside the other.
frames = b''.join(b'\x21\xf9\x04\x04\x0a\0\0\0' + b'\x2c' + struct.pack('<4HB', x, 5, 1, 1, 0) +
                  b'\x02\x02\x44\x01\0' for x in range(200))
write('gif/bad/many_frames.gif', b'GIF89a' + struct.pack('<HHBBB', side, side, 0x80, 0, 0) +
      b'\x20\x40\x80\xff\xff\xff' + frames + b';')

# RTF: tables within tables.
deepest = 8
table = ''.join(f'\\pard\\intbl\\itap{depth} x\\nestcell{{\\*\\nesttableprops\\trowd\\cellx2000\\nestrow}}\n'
                for depth in range(deepest, 1, -1))
write('rtf/bad/nested_tables.rtf', ('{\\rtf1\\ansi\n' + (
    '\\trowd\\cellx9000\n' + table + '\\pard\\intbl\\itap1 x\\cell\\row\n') * 400 + '}').encode())

# PNG: metadata whose many entries share their bytes, and a profile that promises the largest table there is.
def png_with(name, data):
    rows = zlib.compress((b'\0' + b'\x20\x40\x80' * 64) * 48)
    return (b'\x89PNG\r\n\x1a\n' + chunk(b'IHDR', struct.pack('>IIBBBBB', 64, 48, 8, 2, 0, 0, 0)) + chunk(name, data) +
            chunk(b'IDAT', rows) + chunk(b'IEND', b''))


count, size = 20000, 1000000
entries = b''.join(struct.pack('<HHII', tag, 7, size - 100, 8) for tag in range(1000, 1000 + count))
exif = (b'Exif\0\0II*\0\x08\0\0\0' + struct.pack('<H', count) + entries).ljust(size, b'\0')
write('png/bad/shared_metadata.png', png_with(
    b'zTXt', b'Raw profile type exif\0\0' + zlib.compress(b'\nexif\n%8d\n' % size + exif.hex().encode(), 9)))

white = b'XYZ \0\0\0\0' + struct.pack('>III', 0xF6D6, 0x10000, 0xD32D)
matrix = struct.pack('>9i', 65536, 0, 0, 0, 65536, 0, 0, 0, 65536)
table = b'mft2\0\0\0\0\3\3\xff\0' + matrix + struct.pack('>HH', 2, 2) + b'\x55' * 1000
header = (struct.pack('>I4sI', 156 + len(white) + len(table), b'lcms', 0x2100000) + b'scnrRGB Lab ').ljust(36, b'\0')
header = (header + b'acsp').ljust(68, b'\0') + white[8:]
tags = struct.pack('>I4sII4sII', 2, b'wtpt', 156, len(white), b'A2B0', 156 + len(white), len(table))
profile = header.ljust(128, b'\0') + tags + white + table
write('png/bad/large_table.png', png_with(b'iCCP', b'a\0\0' + zlib.compress(profile)))

# What follows is long, though it says little: it stands packed in one archive.
packed = zipfile.ZipFile('greedy.zip', 'w', zipfile.ZIP_DEFLATED, compresslevel=9)


def pack(name, data):
    packed.writestr(zipfile.ZipInfo(name), data, zipfile.ZIP_DEFLATED)


# JPEG: a quarter of a million empty comments, and a table by whose last value nobody can divide.
jpeg = open('jpeg/ycc420.jpg', 'rb').read()
pack('comments.jpg', jpeg[:2] + b'\xff\xfe\0\2' * 240000 + jpeg[2:])
table = jpeg.index(b'\xff\xdb')
last = table + 1 + struct.unpack('>H', jpeg[table + 2:table + 4])[0]
pack('zero_in_table.jpg', jpeg[:last] + b'\0' + jpeg[last + 1:])

# The same scan again and again, each the time of a large picture.
gray = io.BytesIO()
Image.new('L', (6000, 6000), 90).save(gray, 'JPEG', progressive=True)
gray = gray.getvalue()
pack('scans.jpg', gray[:-2] + gray[gray.rindex(b'\xff\xda'):-2] * 600 + gray[-2:])

# JPEG 2000 in high-throughput coding: two bytes in its only block that can't follow each other.
segment = lambda marker, data: struct.pack('>HH', marker, len(data) + 2) + data
block = b'\xff' * 30 + b'\0\2'
packet = b'\xee\x80' + block
pack('high_throughput.jhc', b'\xff\x4f' + segment(0xFF51, struct.pack(
    '>H8IH3B', 0x4000, 64, 64, 0, 0, 64, 64, 0, 0, 1, 7, 1, 1)) + segment(0xFF50, struct.pack('>IH', 0x20000, 0)) +
    segment(0xFF52, struct.pack('>BBHB5B', 0, 0, 1, 0, 0, 4, 4, 0x40, 1)) + segment(0xFF5C, b'\x20\x40') +
    segment(0xFF90, struct.pack('>HIBB', 0, 14 + len(packet), 0, 1)) + b'\xff\x93' + packet + b'\xff\xd9')

# RTF: pictures that are higher together than a text can be, and a paragraph that changes with each letter.
pixel = png.hex()
pack('pictures.rtf', '{\\rtf1\n' + f'{{\\pict\\pngblip\\picwgoal60000\\pichgoal60000 {pixel}}}\n' * 4000 + '}')
pack('runs.rtf', '{\\rtf1\n' + '\\b a\\b0 b' * 40000 + '}')


# TIFF: pages that share their pixels, and others that share their metadata.
def tiff(pages, side, pixels, more, shared):
    data = b'II*\0' + struct.pack('<I', 8 + len(pixels) + len(shared)) + pixels + shared
    tags = [(256, 4, 1, side), (257, 4, 1, side), (258, 3, 1, 8), (259, 3, 1, 8), (262, 3, 1, 1), (273, 4, 1, 8),
            (277, 3, 1, 1), (278, 4, 1, side), (279, 4, 1, len(pixels))] + more
    size = 2 + 12 * len(tags) + 4
    directory = struct.pack('<H', len(tags)) + b''.join(struct.pack('<HHII', *tag) for tag in tags)
    for page in range(pages):
        data += directory + struct.pack('<I', len(data) + size if page < pages - 1 else 0)
    return data


pack('pages_of_zeros.tif', tiff(500, 8000, zlib.compress(bytes(8000 * 8000), 9), [], b''))
pixels = zlib.compress(bytes(16 * 16))
xmp = b'<x:xmpmeta xmlns:x="adobe:ns:meta/"><!--' + b'x' * 500000 + b'--></x:xmpmeta>'
pack('shared_metadata.tif', tiff(3000, 16, pixels, [(700, 1, len(xmp), 8 + len(pixels))], xmp))

# GIF: more frames than any film of that kind has.
frame = b'\x21\xf9\x04\x04\x0a\0\0\0' + b'\x2c' + struct.pack('<4HB', 0, 0, 1, 1, 0) + b'\x02\x02\x44\x01\0'
pack('frames.gif', b'GIF89a' + struct.pack('<HHBBB', 16, 16, 0x80, 0, 0) + b'\x20\x40\x80\xff\xff\xff' +
     frame * 30000 + b';')
pack('frames_of_a_pixel.gif', b'GIF89a' + struct.pack('<HHBBB', 500, 500, 0x80, 0, 0) + b'\x20\x40\x80\xff\xff\xff' +
     frame * 8000 + b';')

# TAR: two thousand icons.
icons = io.BytesIO()
with tarfile.open(fileobj=icons, mode='w', format=tarfile.USTAR_FORMAT) as archive:
    for number in range(2000):
        entry = tarfile.TarInfo(f'{number}.png')
        entry.size = len(png)
        archive.addfile(entry, io.BytesIO(png))
pack('icons.tar', icons.getvalue())

# TIFF: a thousand pages that name the same keywords, and the same profile with much behind its tables.
keywords = b'\x1c\x02\x19\0\3abc' * 13000
profile = struct.pack('>I', 800000) + profile[4:].ljust(799996, b'\0')
start = 8 + len(pixels)
pack('shared_records.tif', tiff(1000, 16, pixels, [(33723, 1, len(keywords), start),
                                                   (34675, 7, len(profile), start + len(keywords))], keywords + profile))

# TIFF: thousands of pages that name the same long texts, the same fields of a camera, and the same strips.
letters = b'a' * 500000
pack('shared_texts.tif', tiff(2000, 16, pixels, [(tag, 2, len(letters), start) for tag in (
    269, 270, 271, 272, 285, 305, 306, 315, 316, 337, 33432)], letters))
fields = struct.pack('<H', 4000) + b''.join(
    struct.pack('<HHII', 40000 + number, 2, 48000, start) for number in range(4000)) + bytes(4)
pack('shared_fields.tif', tiff(2000, 16, pixels, [(34665, 4, 1, start)], fields))
strips = struct.pack('<I', 8) * 60000
pack('shared_strips.tif', tiff(3000, 16, pixels, [(324, 4, 60000, start), (325, 4, 60000, start)], strips))

# HEIF: thousands of pictures that share their pixels and have many properties, and thousands of EXIF blocks that
# share their bytes. `boxes` reads what lies in a box, `box` writes one.
def boxes(data):
    while data:
        size = struct.unpack('>I', data[:4])[0]
        yield data[4:8], data[8:size]
        data = data[size:]


def box(name, data):
    return struct.pack('>I', len(data) + 8) + name + data


photograph = open('heif/display_p3.avif', 'rb').read()
parts = dict(boxes(photograph))
table = dict(boxes(parts[b'meta'][4:]))
properties = dict(boxes(table[b'iprp']))[b'ipco']
number = lambda value: struct.pack('>H', value)


def heif(pictures, links, blocks, more):
    """The first picture's properties are repeated `links` times."""
    pixels = parts[b'mdat']
    linked = b''.join(number(i + 1) for i in range(len(list(boxes(properties))))) * links
    count = pictures + blocks
    names = b''.join(box(b'infe', b'\2\0\0\0' + number(i + 1) + b'\0\0' + (b'av01' if i < pictures else b'Exif') + b'\0')
                     for i in range(count))
    references = b''.join(box(b'cdsc', number(i + 1) + number(1) + number(1)) for i in range(pictures, count))
    start = 0
    while True:
        places = b''.join(number(i + 1) + b'\0\0' + number(1) + (
            struct.pack('>II', start, len(pixels)) if i < pictures else
            struct.pack('>II', start + len(pixels), len(more))) for i in range(count))
        file = box(b'ftyp', parts[b'ftyp']) + box(b'meta', bytes(4) + box(b'hdlr', table[b'hdlr']) + box(
            b'pitm', bytes(4) + number(1)) + box(b'iloc', bytes(4) + b'\x44\0' + number(count) + places) + box(
            b'iinf', bytes(4) + number(count) + names) + (box(b'iref', bytes(4) + references) if blocks else b'') +
            box(b'iprp', box(b'ipco', properties) + box(b'ipma', b'\0\0\0\1' + struct.pack('>I', pictures) + b''.join(
                number(i + 1) + bytes([len(linked) // 2]) + linked for i in range(pictures)))))
        if start == len(file) + 8:
            return file + box(b'mdat', pixels + more)
        start = len(file) + 8


pack('pictures.heic', heif(2500, 8, 0, b''))
pack('shared_exif.heic', heif(1, 1, 1500, bytes(1000000)))
# ZIP: blank pictures, which shrink twice.
blank, pictures = io.BytesIO(), io.BytesIO()
Image.new('RGB', (side, side)).save(blank, 'PNG')
with zipfile.ZipFile(pictures, 'w', zipfile.ZIP_DEFLATED, compresslevel=9) as archive:
    for number in range(20):
        archive.writestr(zipfile.ZipInfo(f'{number}.png'), blank.getvalue(), zipfile.ZIP_DEFLATED)
pack('blank_pictures.zip', pictures.getvalue())
packed.close()
