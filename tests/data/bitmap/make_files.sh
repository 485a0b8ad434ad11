#!/bin/sh
# Needs imagemagick and libimage-exiftool-perl. Prints the decibels that the quantizer's test compares with.
set -e
cd "$(dirname "$0")"
convert -seed 5 -size 640x480 plasma:fractal -blur 0x2 -quality 60 -strip colours.jpg
for colours in 256 64 16; do
    convert colours.jpg \( +clone +dither -colors $colours \) -metric PSNR -compare -format "$colours: %[distortion]\n" info:
done

convert -size 8x8 xc: texts.jpg
exiftool -q -overwrite_original -IPTC:CodedCharacterSet=UTF8 '-IPTC:ObjectName=Hafen bei Nacht' '-IPTC:By-line=Jörg Müller' \
    -IPTC:Keywords=harbour -IPTC:Keywords=ship texts.jpg
exiftool -b -IPTC texts.jpg >exiftool.iptc
rm texts.jpg
