#pragma once

#include <QString>

namespace pixolan {

// Whether the picture has more than 8 bits a colour that a load with `NativePixelFormat` keeps. X-rays,
// photographs of stars and film scans may be so dark that 8 bits would leave only a few greys.
bool HasDeepColors(const QString& fileName, int frame);

}
