#!/usr/bin/env bash
# Makes the files of this folder and their references. Needs imagemagick and libopenjp2-tools.
set -euo pipefail
cd "$(dirname "$0")"
work=$(mktemp -d)
trap 'rm -r "$work"' EXIT

convert -seed 3 -size 45x33 plasma: -depth 8 "$work/rgb.ppm"
convert "$work/rgb.ppm" \( -size 45x33 gradient: \) -compose copyopacity -composite "PNG32:$work/alpha.png"
convert "$work/rgb.ppm" -colorspace gray -depth 4 "$work/grey4.pgm"
head -c $((46 * 34 * 3 / 2)) <(convert "$work/rgb.ppm" rgb:-) >"$work/planes.raw"

make() {
    opj_compress -i "$work/$1" -o "$2" -n 3 "${@:3}" >/dev/null
    opj_decompress -i "$2" -o "$2.png" >/dev/null
}
make rgb.ppm tiles_off_origin.j2k -t 16,16 -d 5,3 -I -r 4
make alpha.png alpha.jp2
make grey4.pgm grey4.jp2
make planes.raw subsampled.j2k -F 46,34,3,8,u@1x1:2x2:2x2 -r 2

# Scattered damage, with which a packet claims more data than its tile has.
mkdir -p bad
cp tiles_off_origin.j2k bad/segment_too_long.j2k
overwrite() { printf "$2" | dd of=bad/segment_too_long.j2k bs=1 seek="$1" conv=notrunc status=none; }
overwrite 80 '\x47'
overwrite 114 'h'
overwrite 323 '\xff\xff\xff\xff'
overwrite 376 '\x80\x80'
overwrite 1266 '\x80'
