#!/bin/sh
# A library that holds nothing but resources. Needs imagemagick, icoutils and binutils-mingw-w64-x86-64.
set -e
target=$(cd "$(dirname "$0")" && pwd)/resources.dll
folder=$(mktemp -d)
trap 'rm -r "$folder"' EXIT
cd "$folder"
for side in 256 32 16; do
    convert -size ${side}x$side -seed 1 plasma: -alpha set -channel A -fx i/w -strip PNG32:$side.png
done
icotool -c -o main.ico -r 256.png
icotool -c -o small.ico 32.png 16.png
python3 - <<'END'
# icotool puts pictures that stay PNG last; here the large one comes first.
import struct
first, rest = open('main.ico', 'rb').read(), open('small.ico', 'rb').read()
entries, data = b'', b''
for file, at in (first, 6), (rest, 6), (rest, 22):
    size, offset = struct.unpack_from('<II', file, at + 8)
    entries += file[at:at + 12] + struct.pack('<I', 54 + len(data))
    data += file[offset:offset + size]
open('main.ico', 'wb').write(struct.pack('<HHH', 0, 1, 3) + entries + data)
END
icotool -c --cursor -o pointer.cur 16.png
printf 'hello resource' >hello.txt
cat >resources.rc <<'END'
MAIN ICON "main.ico"
POINTER CURSOR "pointer.cur"
PICTURE RCDATA "hello.txt"
7 RCDATA { "second" }
STUFF MYTYPE "hello.txt"
1 VERSIONINFO FILEVERSION 3,14,15,926 {}
END
x86_64-w64-mingw32-windres --preprocessor=cat resources.rc resources.o
x86_64-w64-mingw32-ld --dll -s -e 0 --no-insert-timestamp resources.o -o "$target"
chmod -x "$target"
