// The order of colour channels.
#pragma once

#include <QString>

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// Rearranges the channels by a text such as "BGR".
void ArrangeChannelsBitmap(TPXBitmap& bitmap, const QString& pattern, const TPercentEvent& onPercent = {});

}
