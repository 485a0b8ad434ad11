#!/usr/bin/env bash
# Makes the files of this folder and their references. Needs imagemagick and webp.
set -euo pipefail
cd "$(dirname "$0")"
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT

convert -seed 3 -size 45x33 plasma: "PNG24:$work/rgb.png"
convert "$work/rgb.png" \( -size 45x33 gradient: \) -compose copyopacity -composite "PNG32:$work/alpha.png"

cwebp -quiet -q 90 "$work/rgb.png" -o lossy.webp
cwebp -quiet "$work/alpha.png" -o lossy_alpha.webp
cwebp -quiet -lossless "$work/alpha.png" -o lossless_alpha.webp
for name in lossy lossy_alpha lossless_alpha; do
    dwebp -quiet $name.webp -o $name.webp.png
done
webpmux -frame lossy.webp +100 -frame lossy_alpha.webp +100 -o animation.webp 2>/dev/null
cp lossy.webp.png animation.webp.png

# The canvas claims four million columns, and the first frame is out of place and damaged.
mkdir -p bad
cp animation.webp bad/huge_canvas.webp
overwrite() { printf "$2" | dd of=bad/huge_canvas.webp bs=1 seek="$1" conv=notrunc status=none; }
overwrite 26 '\x40'
overwrite 53 '\x20'
overwrite 102 '\x33'
overwrite 459 '\x01\x01\x01\x01'
