// The EXIF marker of a JPEG that was turned or cropped.
#pragma once

#include <QByteArray>

#include "platform/geometry.h"

namespace pixolan {

// The marker with the picture's new size and thumbnail (a JPEG), and with `isUpright` the orientation 1. All
// else stays where it is, also tags and maker notes that the library doesn't know. Where the new thumbnail
// has no room there is none. Empty when the marker is damaged, or its thumbnail is no JPEG.
QByteArray RenewExifMarker(const QByteArray& marker, TSize picture, bool isUpright,
                           const QByteArray& thumbnail);

}
