// Author, rights, title, dates, place and the like stand in the EXIF fields, which programs set. Photo
// managers write them a second time into the XMP packet, a third time into the IPTC records, and a fourth
// time into the texts of a PNG file, and show one of these.
#pragma once

#include <QByteArray>

namespace pixolan {

class TIOParams;

// Where the other kinds have a text that has changed in the EXIF fields since `params` were read or written,
// it becomes the new one there, or is taken out, unless the program has changed it there itself.
void RepeatTexts(TIOParams& params);
// The same for fields that are to come from `source`. A text that it lacks stays.
void RepeatTextsOf(const TIOParams& source, TIOParams& params);
// Programs that read a second packet, too, would show the text or the place that the first one had before.
void DropChangedTexts(QByteArray& second, const QByteArray& before, const QByteArray& now);

}
