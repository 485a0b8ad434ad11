"""What the scripts that make test files share. Needs python3-numpy, python3-pil and imagemagick."""
import atexit, io, os, shlex, shutil, subprocess, tempfile
import numpy
from PIL import Image, ImageDraw

scratch = tempfile.mkdtemp()
atexit.register(shutil.rmtree, scratch)


def run(command):
    """`@` stands for the scratch folder."""
    return subprocess.run(shlex.split(command.replace('@', scratch)), check=True, stdout=subprocess.PIPE).stdout


def convert(arguments):
    *options, target = arguments.rsplit(' ', 1)
    return run(f'convert {options[0]} -define png:exclude-chunks=date,time,gAMA,cHRM,bKGD {target}')


def read(name):
    return open(name.replace('@', scratch), 'rb').read()


def write(name, data):
    name = name.replace('@', scratch)
    os.makedirs(os.path.dirname(name) or '.', exist_ok=True)
    open(name, 'wb').write(data)


def encoded(image, kind, **options):
    file = io.BytesIO()
    image.save(file, kind, **options)
    return file.getvalue()


def save(name, pixels):
    image = pixels if isinstance(pixels, Image.Image) else Image.fromarray(numpy.rint(pixels).astype('uint8'))
    write(name, encoded(image, 'PNG', optimize=True))


def landscape(width, height):
    """Stands for a photograph: slow changes, soft edges, some grain. It is also saved as @/landscape.png."""
    y, x = numpy.mgrid[0:1:height * 4j, 0:1:width * 4j]
    sky = numpy.dstack([90 + 110 * y + 30 * x, 130 + 70 * y, 220 - 60 * y - 30 * x])
    image = Image.fromarray(sky.astype('uint8'))
    draw = ImageDraw.Draw(image)
    w, h = image.size
    draw.ellipse((0.62 * w, 0.12 * h, 0.82 * w, 0.4 * h), (235, 205, 110))
    for level, waves, colour in (0.55, 7, (100, 140, 110)), (0.78, 11, (70, 90, 50)):
        ridge = [(at, h * (level + 0.1 * numpy.sin(waves * at / w))) for at in range(w + 1)]
        draw.polygon(ridge + [(w, h), (0, h)], colour)
    pixels = numpy.asarray(image.resize((width, height), Image.BICUBIC), float)
    pixels += numpy.random.RandomState(1).normal(0, 2, (height, width, 1))
    result = Image.fromarray(pixels.clip(0, 255).astype('uint8'))
    save('@/landscape.png', result)
    return result
