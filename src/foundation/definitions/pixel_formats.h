// Plain facts about pixel formats, and texts for logs.
#pragma once

#include <QString>

#include "foundation/definitions/records.h"

namespace pixolan {

constexpr TPXPixelFormats GreyFormats{px1g, px8g, px16g, px32f};
// Formats of greys and of red, green and blue. A colour profile for one of them also describes the others.
constexpr TPXPixelFormats ScreenFormats = GreyFormats + TPXPixelFormats{px8p, px24RGB, px48RGB, px32RGB};

QString PixelFormatToStr(TPXPixelFormat format);
// Returns "(1, 2, 3, 4)": left, top, right, bottom.
QString RectToStr(const TRect& r);

struct TPXSampleLayout {
    int BitsPerSample = 8;
    int SamplesPerPixel = 3;

    friend bool operator==(const TPXSampleLayout&, const TPXSampleLayout&) = default;
};

// Returns how image parameters describe a bitmap's format. They have no layout of their own for CMYK and 48
// bits: both count as 3 samples of 8 bits.
TPXSampleLayout PixelFormatSamples(TPXPixelFormat format);
TPXSampleLayout BitCountToSamples(int bitCount, bool hasAlpha);

}
