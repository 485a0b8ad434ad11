// Transfers a selection between pictures whose pixels differ but show the same place.
#pragma once

#include <QTransform>

#include "bitmap/mask/mask.h"

namespace pixolan {

// Adds the selection in `source` to `dest`. `toSource` maps pixels of `dest` to those of `source`.
void MapMask(const TPXMask& source, const QTransform& toSource, TPXMask& dest);

}
