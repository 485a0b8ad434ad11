// Descriptions in which programs of laboratories tell how the pages of a file lie, and which they believe
// more than the tags
//
// Python's usual library writes the sides of its array into the description of the first page. They are wrong
// when the page gets another size, or stands alone. ImageJ writes the number of its planes, and then expects
// them one directly behind the other. Here, each page follows its own tags.
#pragma once

#include <QByteArray>

#include "foundation/definitions/records.h"

namespace pixolan {

struct TPXTurns;
struct TTIFFDirectory;

// Returns the description without the number of planes; an empty one if it gives sides that aren't just those
// of this page.
QByteArray FittingDescription(const QByteArray& description, TSize page, int samplesPerPixel);
// Adapts the sides of the picture and of its pixels in the description of an OME file, for a picture that was
// turned and resized as `turns` tell. Returns other descriptions unchanged.
QByteArray OmeDescriptionAfter(QByteArray description, const TPXTurns& turns, TSize page);
// Does the same as FittingDescription with the description of a page.
void FitDescription(TTIFFDirectory& page, bool littleEndian);
// Removes only the number of planes.
void ForgetPlanes(TTIFFDirectory& page);
// Removes the line by which programs know a stack of ImageJ, whose pages all have the same sides.
void ForgetStack(TTIFFDirectory& page);

}
