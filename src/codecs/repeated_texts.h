// Author, rights, title, dates, place and the like stand in the EXIF fields, which programs set. Photo
// managers write them a second time into the XMP packet, a third time into the IPTC records, and a fourth
// time into the texts of a PNG file, and show one of these.
#pragma once

#include <QByteArray>

namespace pixolan {

class TIOParams;

// Where packet and records of `params` have such a text, it becomes that of `source`, if it has changed since
// `params` were read or written, and the program hasn't changed it there itself. `withEmptied`: also those
// that were taken out.
void RepeatTexts(const TIOParams& source, bool withEmptied, TIOParams& params);
// Programs that read a second packet, too, would show the text or the place that the first one had before.
void DropChangedTexts(QByteArray& second, const QByteArray& before, const QByteArray& now);

}
