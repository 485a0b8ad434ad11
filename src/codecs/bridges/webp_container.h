// The pieces of a WebP file around its picture: colour profile, EXIF data and XMP packet.
#pragma once

#include "codecs/metadata_blocks.h"

namespace pixolan {

// From the stream's position, which stays. No picture data is read.
TMetadataBlocks ReadWebPMetadata(TStream& stream);

// The file with these pieces in place of its own. All else stays.
QByteArray WithWebPMetadata(const QByteArray& file, TSize picture, bool hasAlpha,
                            const TMetadataBlocks& metadata);

}
