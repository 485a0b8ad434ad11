#!/usr/bin/python3
"""References for levels and enhancement: the formulas in their plain form, on whole planes and without the
library's strips, tiles and tables. The colour cube is applied by FFmpeg.

Needs python3-numpy, python3-pil and ffmpeg.
"""
import math, os, subprocess
import numpy as np
from PIL import Image

os.chdir(os.path.dirname(os.path.abspath(__file__)))


def save(name, rgb):
    Image.fromarray(np.clip(rgb, 0, 255).astype(np.uint8)).save(name + '.png', optimize=True)


def scene(width, height):
    y, x = np.mgrid[:height, :width]
    light = 0.25 + 0.75 * (np.sin(x / 23) * np.cos(y / 9) > 0.1)
    return (np.dstack([130 + 100 * np.sin(x / 7), 40 + y * 190 / height, 120 + 90 * np.cos((x + y) / 15)])
            * light[..., None]).astype(int)


def luma(rgb):
    return rgb @ [299, 587, 114] // 1000


def auto_equalize(rgb):
    grey = lambda c: c @ [21, 71, 8] // 100
    counts, step = np.bincount(grey(rgb).ravel(), minlength=256), rgb[..., 0].size / 256
    low, high, level, waiting = np.zeros(256, int), np.zeros(256, int), 0, 0
    for v in range(256):
        low[v] = min(level, 255)
        waiting += counts[v]
        while waiting > step:
            waiting, level = waiting - step, level + 1
        high[v] = min(level, 255)
    padded, (h, w) = np.pad(rgb, ((1, 1), (1, 1), (0, 0)), 'edge'), rgb.shape[:2]
    mean = sum(padded[j:j + h, i:i + w] for j in range(3) for i in range(3)) // 9
    lo, hi, around = (a[..., None] for a in (low[grey(rgb)], high[grey(rgb)], grey(mean)))
    return np.select([lo == hi, around > hi, around < lo], [low[rgb], high[rgb], low[rgb]], mean)


def equalize_colors(rgb, size, slope, cut, neighbour):
    (height, width), step = rgb.shape[:2], max(rgb.shape[1] // size, 1)
    h, w = height // step, width // step
    small = rgb[(np.arange(h) * (height / h)).astype(int)][:, (np.arange(w) * (width / w)).astype(int)]
    y, x = (a.ravel() for a in np.mgrid[:h, :w])
    distance = np.hypot(x[:, None] - x, y[:, None] - y) + np.eye(h * w) * 1e6
    slope, out, scale = math.tan(math.radians(slope)), rgb.copy(), width / w
    for c in range(3):
        v = small[..., c].ravel()
        r = np.clip((v[:, None] - v) * slope, -cut * slope * 2.55, cut * slope * 2.55)
        r = (r / distance).sum(1) / (abs(r).max(1)[:, None] / distance).sum(1)
        after = np.rint(255 / np.ptp(r) * (r - r.min())).reshape(h, w)
        for (j, i), level in np.ndenumerate(rgb[..., c]):
            window = np.s_[max(0, int(j / scale) - 1):int(j / scale) + 2,
                           max(0, int(i / scale) - neighbour):int(i / scale) + neighbour + 1]
            pairs = list(zip(small[..., c][window].ravel(), after[window].ravel()))
            oh, eh = min((p for p in pairs if p[0] >= level), key=lambda p: p[0], default=(255, 255))
            ol, el = max((p for p in pairs if p[0] <= level), key=lambda p: p[0], default=(0, 0))
            out[j, i, c] = round((eh - el) * (level - ol) / max(1, oh - ol) + el)
    return out


def recurse(lines, gain, feedback, history):
    out = list(history)  # the oldest first
    for x in lines:
        out.append(gain * x + feedback[0] * out[-1] + feedback[1] * out[-2] + feedback[2] * out[-3])
    return np.array(out[3:])


def mirrored_gauss(planes, sigma):
    q = 0.98711 * sigma - 0.96330 if sigma >= 2.5 else 3.97156 - 4.14554 * math.sqrt(1 - 0.26891 * sigma)
    b0 = 1.57825 + 2.44413 * q + 1.4281 * q**2 + 0.422205 * q**3
    b = np.float32([2.44413 * q + 2.85619 * q**2 + 1.26661 * q**3, -1.4281 * q**2 - 1.26661 * q**3,
                    0.422205 * q**3] / np.float64(b0)).astype(float)
    for _ in range(2):
        planes = planes.swapaxes(0, 1)
        n, zeros = len(planes), [0 * planes[0]] * 3
        forward = recurse(np.concatenate([planes[::-1], planes, planes[::-1]]), 1 - b.sum(), b, zeros)
        planes = recurse(forward[::-1], 1 - b.sum(), b, zeros)[::-1][n:2 * n]
    return planes


def retinex(planes, sigmas, variance):
    planes = planes + 1.0
    r = sum(np.log(planes) - np.log(mirrored_gauss(planes, s)) for s in sigmas) / len(sigmas)
    r *= np.log(128 * planes) - np.log(planes.sum(2, keepdims=True))
    return np.clip((r - r.mean() + variance * r.std()) * 255 / (2 * variance * r.std()), 0, 255).astype(int)


def with_luma(rgb, y):
    cb = (rgb @ [-16874, -33126, 50000] + 12800000) // 100000 - 128
    cr = (rgb @ [50000, -41869, -8131] + 12800000) // 100000 - 128
    return np.dstack([y + 1.402 * cr, y - 0.34414 * cb - 0.71414 * cr, y + 1.772 * cb]) + 1e-9


def repeating_gauss(plane, sigma):
    """Each line goes on with its last value for long enough: no boundary matrix."""
    q = 0.0561 * sigma**2 + 0.5784 * sigma - 0.2568
    c = (q * q + 2.21566 * q + 3.2037296485) * (q + 1.1668)
    a = [q * (3 * q * q + 6.76492 * q + 5.7889617365) / c, -q * q * (3 * q + 3.38246) / c, q**3 / c]
    for _ in range(2):
        plane = plane.T
        forward = recurse(np.pad(plane, ((0, 200), (0, 0)), 'edge'), 3.7381117538698 / c, a, [plane[0]] * 3)
        plane = recurse(forward[::-1], 3.7381117538698 / c, a, [forward[-1]] * 3)[::-1][:len(plane)]
    return plane


def adapt_luminance(rgb, gamma):
    lumas = luma(rgb)
    x = lumas / 255
    for sigma in 3, 1.5:
        around = repeating_gauss(x, sigma) + 0.5 * x.mean()
        x = x * (around + 1) / (x + around)
    encode, decode = (np.rint((np.arange(256) / 255)**(1 / g) * 255) for g in (2.2, gamma))
    encode[0] = 1
    ratio = (x * 255 / encode[lumas])[..., None]
    return decode[np.minimum(encode[rgb] * ratio, 255).astype(int)]


small, wide = scene(47, 31), scene(420, 14)  # wide: several strips, and two tiles
save('small', small)
save('wide', wide)
save('auto_equalized', auto_equalize(small))
save('colors_equalized', equalize_colors(small, 15, 20, 40, 2))
save('retinex', retinex(wide, [2, 2 + 200 / 3, 2 + 400 / 3], 1.8))
save('retinex_luma', with_luma(wide, retinex(luma(wide)[..., None], [40 - 38**(i / 4) for i in range(4)], 2)[..., 0]))
save('adapted', adapt_luminance(wide, 0.35))

with open('mixing.cube', 'w', newline='\r\n') as cube:
    cube.write('TITLE "Every channel depends on the others"\nLUT_3D_SIZE 3\n# red changes fastest\n')
    for b, g, r in np.ndindex(3, 3, 3):
        cube.write('%g %g\t%e\n' % (g * b / 4, 1e-5 + r * r / 5, (r + 2 - g) * b / 8))
subprocess.run('ffmpeg -v error -y -i small.png -vf lut3d=mixing.cube:interp=trilinear mixed.png'.split(), check=True)
