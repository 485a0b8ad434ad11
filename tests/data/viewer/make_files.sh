#!/bin/sh
# A picture whose pixels all differ, and ImageMagick's samplings of it.
set -e
cd "$(dirname "$0")"
convert -size 12x8 xc: -channel R -fx 'i/11' -channel G -fx 'j/7' -channel B -fx '(i+j)%3/2' +channel -strip PNG24:pixels.png
for percent in 50 100 150 200 250 300 750; do
    convert pixels.png -sample $percent% -strip PNG24:pixels_$percent.png
done
