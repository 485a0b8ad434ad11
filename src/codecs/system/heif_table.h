// The table of contents of a HEIF or AVIF file (ISO/IEC 23008-12), which tells where its pictures are stored,
// and how they are decoded and turned.
#pragma once

#include <cstdint>

#include <QByteArray>

namespace pixolan {

struct TPXTurns;

// Turns the picture without encoding it again, together with all that belongs to it: its alpha channel, gain
// map, depths and thumbnails. The rest of the file stays as it is. Raises EImageDataError for a film, and
// when the table is damaged.
QByteArray TurnHeif(const QByteArray& file, const TPXTurns& turn);

// Replaces the picture's EXIF data, a TIFF structure, and its XMP packet; an empty one is removed. Raises the
// same errors as TurnHeif.
QByteArray WithHeifMetadata(const QByteArray& file, const QByteArray& exif, const QByteArray& xmp);

// How the picture, or its first tile, is coded. The parameters are only known for HEVC.
struct THeifCoding {
    QByteArray Sequence, Picture; // the decoder's parameters
    int64_t Place = 0;            // position in the file where the coded data begins
};
// `start` is the beginning of the file, up to the end of the table. Raises the same errors as TurnHeif.
THeifCoding CodingOfHeif(const QByteArray& start);

}
