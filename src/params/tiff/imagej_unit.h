// The scale that ImageJ stores in TIFF files
#pragma once

#include <QByteArray>

namespace pixolan {

// Whether the resolution is a scale in centimetres. ImageJ reads it in the unit that the description names,
// whatever the tag for the unit says.
inline bool IsScaleInCentimetres(const QByteArray& description) {
    return description.startsWith("ImageJ=") && description.contains("\nunit=cm");
}

}
