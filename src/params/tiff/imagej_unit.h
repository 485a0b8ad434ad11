// The scale that ImageJ stores in TIFF files
#pragma once

#include <QByteArray>

#include "params/exif/resolution_unit.h"

namespace pixolan {

// ImageJ reads the resolution of a page in the unit that its own description names, whatever the tag for the
// unit says. Returns how many of these units make an inch, and 0 for the descriptions of other programs and
// for those that name no length.
double ImageJUnitsPerInch(const QByteArray& description);
// Returns the tag that ImageJ writes for such a unit. It has none for most of them.
constexpr int TagForImageJ(double unitsPerInch) {
    return unitsPerInch == 1 ? ruInch : unitsPerInch == 2.54 ? ruCentimetre : ruNone;
}

}
