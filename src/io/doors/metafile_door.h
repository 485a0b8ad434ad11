// Draws metafiles into the picture or over it.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

// Returns the size that `request` asks for (see CalcTargetSize), limited by the settings'
// MaxImageEMFMatrixSize and MaxImageEMFSize, and at least 1 x 1.
TSize LimitMetafileRasterSize(TSize source, TSize request, bool maintainAR);

}
