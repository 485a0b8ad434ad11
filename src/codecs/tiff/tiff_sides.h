// Python's usual library for TIFF files writes the sides of its array into the description of the first page,
// and believes them more than the tags. They are wrong when the page gets another size, or stands alone.
#pragma once

#include <QByteArray>

#include "foundation/definitions/records.h"

namespace pixolan {

struct TTIFFDirectory;

// Whether the description gives sides, and they aren't just those of this page.
bool DescribesOtherSides(const QByteArray& description, TSize page, int samplesPerPixel);
// Removes such a description.
void ForgetOtherSides(TTIFFDirectory& page, bool littleEndian);

}
