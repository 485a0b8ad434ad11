// What is selected on some pixels, selected on others that show the same place.
#pragma once

#include <QTransform>

#include "bitmap/mask/mask.h"

namespace pixolan {

// Adds to `dest`, whose pixels `toSource` leads to those of `source`.
void MapMask(const TPXMask& source, const QTransform& toSource, TPXMask& dest);

}
