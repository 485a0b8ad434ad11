// The part of the parameters' record that is a TIFF structure without pixels. It holds EXIF and GPS fields,
// the maker note, the XMP packet and the imaging annotations.
#pragma once

#include <QByteArray>

namespace pixolan {

class TIOParams;

QByteArray BuildTagBlock(const TIOParams& params);
// Replaces the values in the parameters, and removes those that the block lacks, including the thumbnail.
// Returns False when the block is damaged.
bool ReadTagBlock(const QByteArray& block, TIOParams& params);

}
