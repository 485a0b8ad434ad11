#!/bin/sh
# The hand-written figures.svg as both kinds of metafile, and as Inkscape shows it.
# Needs inkscape and fonts-liberation.
set -e
cd "$(dirname "$0")"
for kind in emf wmf png; do
    inkscape figures.svg -o figures.$kind
done
