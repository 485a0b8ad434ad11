// Plain facts about pixel formats, and texts for logs.
#pragma once

#include <QString>

#include "foundation/definitions/records.h"

namespace pixolan {

constexpr TPXPixelFormats GreyFormats{px1g, px8g, px16g, px32f};
// Greys and mixtures of red, green and blue. A colour profile for one describes the others as well.
constexpr TPXPixelFormats ScreenFormats = GreyFormats + TPXPixelFormats{px8p, px24RGB, px48RGB, px32RGB};

QString PixelFormatToStr(TPXPixelFormat format);
// "(1, 2, 3, 4)": left, top, right, bottom.
QString RectToStr(const TRect& r);

struct TPXSampleLayout {
    int BitsPerSample = 8;
    int SamplesPerPixel = 3;

    friend bool operator==(const TPXSampleLayout&, const TPXSampleLayout&) = default;
};

// How image parameters describe a bitmap's format. They know no layout of their own for CMYK and 48 bits:
// both read as 3 samples of 8 bits.
TPXSampleLayout PixelFormatSamples(TPXPixelFormat format);
TPXSampleLayout BitCountToSamples(int bitCount, bool hasAlpha);

}
