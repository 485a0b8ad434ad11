// The pieces around the picture in a WebP file: colour profile, EXIF data and XMP packet.
#pragma once

#include "codecs/metadata_blocks.h"

namespace pixolan {

// Reads from the stream's position, which doesn't change. No picture data is read.
TMetadataBlocks ReadWebPMetadata(TStream& stream);

// Returns the file with these pieces instead of its own. Everything else stays.
QByteArray WithWebPMetadata(const QByteArray& file, TSize picture, bool hasAlpha,
                            const TMetadataBlocks& metadata);

}
