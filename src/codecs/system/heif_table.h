// The table of contents of a HEIF or AVIF file (ISO/IEC 23008-12), which says where its pictures lie, and how
// they are decoded and turned.
#pragma once

#include <cstdint>

#include <QByteArray>

namespace pixolan {

struct TPXTurns;

// Turns the picture without coding a pixel anew, together with all that belongs to it: its alpha channel,
// gain map, depths and thumbnails. The rest of the file stays as it is. Raises EImageDataError for a film,
// and where the table is damaged.
QByteArray TurnHeif(const QByteArray& file, const TPXTurns& turn);

// The picture's EXIF data, a TIFF structure, and its XMP packet become these; what is empty goes. Raises the
// same.
QByteArray WithHeifMetadata(const QByteArray& file, const QByteArray& exif, const QByteArray& xmp);

// How the picture is coded, or the first tile of it: by HEVC, where it says so.
struct THeifCoding {
    QByteArray Sequence, Picture; // the decoder's parameters
    int64_t Place = 0;            // in the file, where the coded data begins
};
// `start` has the table. Raises EImageDataError, too.
THeifCoding CodingOfHeif(const QByteArray& start);

}
