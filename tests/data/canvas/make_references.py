#!/usr/bin/python3
"""Draws the reference pictures of the canvas tests: figures with cairo, paths with librsvg.

The tests draw the same coordinates: a figure that changes here needs the same change there. Needs python3-cairo
and librsvg2-bin.
"""
import math
import os
import random
import subprocess

import cairo

os.chdir(os.path.dirname(os.path.abspath(__file__)))
SIZE = 120


def figure(name, draw):
    surface = cairo.ImageSurface(cairo.FORMAT_RGB24, SIZE, SIZE)
    context = cairo.Context(surface)
    context.set_source_rgb(1, 1, 1)
    context.paint()
    context.translate(0.5, 0.5)  # pixel centres lie at whole numbers
    context.set_line_cap(cairo.LINE_CAP_BUTT)
    context.set_source_rgb(0, 0, 0)
    draw(context)
    surface.write_to_png(f"{name}.png")


def fan(width):
    def draw(context):
        context.set_line_width(width)
        for i in range(12):
            angle = math.radians(i * 30 + 7)
            context.move_to(60 + 12 * math.cos(angle), 60 + 12 * math.sin(angle))
            context.line_to(60 + 55 * math.cos(angle), 60 + 55 * math.sin(angle))
            context.stroke()
    return draw


def dashes(context):
    patterns = [[], [5, 5], [1, 1], [3, 1, 1, 1], [3, 1, 1, 1, 1, 1], [10, 5], [3, 1]]
    context.set_line_width(3)
    for i, pattern in enumerate(patterns):
        context.set_dash([length * 3 for length in pattern])
        context.move_to(5, 10 + i * 15)
        context.line_to(112, 14 + i * 15)
        context.stroke()


def joins(context):
    context.set_line_width(9)
    context.set_miter_limit(10)
    for i, join in enumerate([cairo.LINE_JOIN_MITER, cairo.LINE_JOIN_BEVEL, cairo.LINE_JOIN_ROUND]):
        context.set_line_join(join)
        context.move_to(10, 30 + i * 38)
        context.line_to(45, 10 + i * 38)
        context.line_to(80, 30 + i * 38)
        context.line_to(110, 12 + i * 38)
        context.stroke()


def ellipse_arc(context, x, y, width, height, start, sweep):
    """An arc whose angles are those of rays from the centre."""
    def parameter(angle):
        ray = math.radians(angle)
        t = math.degrees(math.atan2(width * math.sin(ray), height * math.cos(ray)))
        return t + 360 * round((angle - t) / 360)
    context.save()
    context.translate(x + width / 2, y + height / 2)
    context.scale(width / 2, height / 2)
    first, last = parameter(start), parameter(start + sweep)
    (context.arc if sweep > 0 else context.arc_negative)(0, 0, 1, math.radians(first), math.radians(last))
    context.restore()


def pies(context):
    context.set_line_width(2)
    for i, (start, sweep) in enumerate([(0, 60), (40, 200), (-30, -100), (200, 300)]):
        x, y = 5 + i % 2 * 60, 10 + i // 2 * 55
        context.move_to(x + 25, y + 15)
        ellipse_arc(context, x, y, 50, 30, start, sweep)
        context.close_path()
        context.set_source_rgb(1, 0, 0)
        context.fill_preserve()
        context.set_source_rgb(0, 0, 0)
        context.stroke()


def ellipses(context):
    """Boxes are one pixel smaller than their edges say."""
    for i, (width, height) in enumerate([(50, 50), (50, 20), (20, 50), (51, 51)]):
        x, y = 4 + i % 2 * 58, 4 + i // 2 * 58
        context.new_path()
        ellipse_arc(context, x, y, width - 1, height - 1, 0, 360)
        context.close_path()
        context.set_source_rgb(1, 0, 0)
        context.fill_preserve()
        context.set_source_rgb(0, 0, 0)
        context.set_line_width(1)
        context.stroke()


def random_path(rng, x, y):
    def coordinate(offset):
        return round(offset + rng.uniform(4, 56), 2)
    commands = [("M", coordinate(x), coordinate(y))]
    for _ in range(rng.randint(2, 5)):
        kind = rng.choice("LCQAAM")
        end = (coordinate(x), coordinate(y))
        if kind == "C":
            commands.append(("C", coordinate(x), coordinate(y), coordinate(x), coordinate(y), *end))
        elif kind == "Q":
            commands.append(("Q", coordinate(x), coordinate(y), *end))
        elif kind == "A":
            commands.append(("A", rng.randint(5, 16), rng.randint(5, 16), rng.choice([0, 30, 75, 200]),
                             rng.randint(0, 1), rng.randint(0, 1), *end))
        else:
            commands.append((kind, *end))
    if rng.random() < 0.5 and commands[-1][0] != "M":
        commands.append(("Z",))
    return commands


def paths():
    """30 random paths, as SVG for librsvg and as numbers for the test."""
    rng = random.Random(5)
    sheet = [random_path(rng, i % 6 * 60, i // 6 * 60) for i in range(30)]
    with open("paths.txt", "w") as text:
        for commands in sheet:
            for command in commands:
                text.write(" ".join(map(str, command)) + "\n")
            text.write("\n")
    svg = '<svg xmlns="http://www.w3.org/2000/svg" width="360" height="300">' \
          '<rect width="360" height="300" fill="white"/><g transform="translate(0.5 0.5)">'
    for commands in sheet:
        data = " ".join(" ".join(map(str, command)) for command in commands)
        svg += f'<path d="{data}" stroke="black" stroke-width="3" stroke-linejoin="bevel" fill="red"/>'
    subprocess.run(["rsvg-convert", "-o", "paths.png"], input=(svg + "</g></svg>").encode(), check=True)


figure("thin_lines", fan(1))
figure("wide_lines", fan(5))
figure("dashes", dashes)
figure("joins", joins)
figure("pies", pies)
figure("ellipses", ellipses)
paths()
