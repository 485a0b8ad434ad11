// The scale that ImageJ stores in TIFF files
#pragma once

#include <QByteArray>

namespace pixolan {

// Whether a resolution with a unit must be stored per centimetre. ImageJ reads it in the unit that the
// description names, whatever the tag for the unit says. Only for micrometres does it convert centimetres.
inline bool IsScaleInCentimetres(const QByteArray& description) {
    return description.startsWith("ImageJ=") &&
           (description.contains("\nunit=cm") || description.contains("\nunit=um"));
}

}
