// The pieces of a WebP file around its picture: colour profile, EXIF data and XMP packet.
#pragma once

#include "codecs/metadata_blocks.h"

namespace pixolan {

// From the stream's position, which stays. No picture data is read.
TMetadataBlocks ReadWebPMetadata(TStream& stream);

// A file with one picture and nothing else, with the pieces put into it.
QByteArray AddWebPMetadata(const QByteArray& file, TSize picture, bool hasAlpha,
                           const TMetadataBlocks& metadata);

// Any file, with other EXIF data and another packet. All else stays.
QByteArray WithWebPTexts(const QByteArray& file, TSize picture, bool hasAlpha, const QByteArray& exif,
                         const QByteArray& xmp);

}
