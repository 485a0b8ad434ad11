// Programs set author, rights, title, dates, place and the like in the EXIF fields. Photo managers write the
// same texts into the XMP packet, the IPTC records and the texts of a PNG file as well, and show any one of
// these.
#pragma once

#include <QByteArray>

namespace pixolan {

class TIOExifFields;
class TIOParams;

// Copies texts that have changed in the EXIF fields since `params` were read or written to the other places
// that have them, or removes them there. A text that the program has changed in such a place itself stays.
void RepeatTexts(TIOParams& params);
// Does the same for EXIF fields that are to come from `source`. A text that `source` lacks stays.
void RepeatTextsOf(const TIOParams& source, TIOParams& params);
// Removes the texts and the place that differ between `before` and `now` from a second packet. Programs that
// read it, too, would show the old ones.
void DropChangedTexts(QByteArray& second, const QByteArray& before, const QByteArray& now);

// Returns the EXIF fields for a file of another format. Empty ones get the texts that only the fields of the
// old file's own format have.
TIOExifFields ExifForOtherFormat(const TIOParams& params);
// Adds the texts that only the IPTC records have to a packet.
void AddTextsOfIptc(const TIOParams& params, QByteArray& packet);

}
