#!/usr/bin/python3
"""References for the distortions: their formulas in the plain form, pixel by pixel. Needs python3-numpy and
python3-pil."""
import os
from math import acos, asin, atan2, cos, hypot, pi, sin, sqrt, tan
import numpy as np
from PIL import Image

os.chdir(os.path.dirname(os.path.abspath(__file__)))
W, H = 37, 26
y, x = np.mgrid[:H, :W]
source = np.dstack([x * 7, y * 9, (x // 3 + y // 2) % 2 * 150 + x * y % 50])


def save(name, pixel):
    rows = [[pixel(x, y) for x in range(W)] for y in range(H)]
    Image.fromarray(np.clip(rows, 0, 255).astype(np.uint8)).save(name + '.png', optimize=True)


def at(x, y):
    return source[min(max(y, 0), H - 1), min(max(x, 0), W - 1)]


def lens(refraction, left=5, top=3, a=13, b=9):
    def refract(u, z):
        alpha = acos(u / hypot(u, z))
        return u - tan(pi / 2 - alpha - asin(sin(pi / 2 - alpha) / abs(refraction))) * z

    def pixel(x, y):
        u, v = x - left - a + 0.5, -(y - top - b) - 0.5
        if v * v >= b * b - b * b * u * u / a / a:
            return at(x, y)
        z = min(a, b) * sqrt(1 - u * u / a / a - v * v / b / b) * np.sign(refraction)
        return at(left + int(refract(u, z) + a), top + int(b - refract(v, z)))
    return pixel


def wave(amplitude, length, phase, reflective):
    def pixel(x, y):
        cx, cy, my = (W - 1) / 2, (H - 1) / 2, W / H
        s = sin(phase * pi / 180 + pi * hypot(x - cx, (y - cy) * my) / length)
        sx, sy = ((cx + (x - cx) * abs(s) * amplitude, cy + (y - cy) * abs(s) * amplitude) if reflective
                  else (x + s * amplitude, y + s * amplitude / my))
        i, j, u, v = min(max(int(sx), 0), W - 2), min(max(int(sy), 0), H - 2), sx % 1, sy % 1
        return ((at(i, j) * (1 - u) + at(i + 1, j) * u) * (1 - v)
                + (at(i, j + 1) * (1 - u) + at(i + 1, j + 1) * u) * v + 1e-9)
    return pixel


def swirl(x, y, twists=0.37):
    distance = hypot(x - W / 2, y - H / 2)
    if distance >= H / 2:
        return at(x, y)
    angle = atan2(y - H / 2, x - W / 2) + twists * (1 - distance / (H / 2)) * 2 * pi
    return at(round(W / 2 + distance * cos(angle)), round(H / 2 + distance * sin(angle)))


def stretch(x, y, curves=((0.11, 0, 0, 0.9), (0, 0.23, 0, 0.7), (0, 0, -0.31, 1.6))):
    dx, dy = x - W // 2, y - H // 2
    factors = [np.polyval(curve, hypot(dx, dy) / (H / 2)) for curve in curves]
    places = [(round(dy * f) + H // 2, round(dx * f) + W // 2) for f in factors]
    return [source[j, i, c] if 0 <= i < W and 0 <= j < H else 0 for c, (j, i) in enumerate(places)]


def bump(x, y, light=(12, 9), lamp=(30, 20), percent=40, color=np.array([255, 200, 100])):
    grey = lambda x, y: at(x, y) @ [21, 71, 8] // 100
    i = np.clip(grey(x + 1, y) - grey(x - 1, y) - int((x - light[0]) / lamp[0] * 128), -128, 127)
    j = np.clip(grey(x, y + 1) - grey(x, y - 1) - int((y - light[1]) / lamp[1] * 128), -128, 127)
    lit = int(max(1 - (hypot(i, j) or sqrt(2)) / 128, 0) * 256)
    return np.rint(at(x, y) * percent / 100 + color / 255 * (100 - percent) / 100 * lit)


def morph(x, y, lines=(((5, 5, 30, 6), (8, 2, 28, 11)), ((10, 20, 12, 9), (4, 22, 15, 12))), share=1 / 3):
    point, shift, weights = complex(x, y), 0, 0
    for first, second in lines:
        now = np.add(first, np.subtract(second, first) * share)
        (p0, q0), (p, q) = ((complex(*line[:2]), complex(*line[2:])) for line in (first, now))
        place = (point - p) / (q - p)
        u, v = place.real, place.imag * abs(q - p)
        distance = abs(point - p) if u <= 0 else abs(point - q) if u >= 1 else abs(v)
        weight = (abs(q - p)**0.75 / (0.001 + distance))**2
        shift += (p0 + (q0 - p0) * complex(u, v / abs(q0 - p0)) - point) * weight
        weights += weight
    return at(int(x + (shift / weights).real + 0.5), int(y + (shift / weights).imag + 0.5))


for name, pixel in dict(source=at, lens=lens(1.7), lens_concave=lens(-2.5), wave=wave(3, 5, 40, False),
                        wave_reflective=wave(2, 9, 10, True), swirl=swirl, stretch=stretch, bump=bump,
                        morph=morph).items():
    save(name, pixel)
