// The part of the parameters' record that is a TIFF structure without pixels: EXIF and GPS fields, the maker
// note, the XMP packet and the imaging annotations.
#pragma once

#include <QByteArray>

namespace pixolan {

class TIOParams;

QByteArray BuildTagBlock(const TIOParams& params);
// What the block lacks is gone from the parameters afterwards, the thumbnail too. False when it is damaged.
bool ReadTagBlock(const QByteArray& block, TIOParams& params);

}
