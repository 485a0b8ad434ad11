#include "foundation/definitions/pixel_formats.h"

#include "platform/text/text.h"

namespace pixolan {

QString PixelFormatToStr(TPXPixelFormat format) {
    static constexpr const char* FormatNames[] = {"pxNull",  "px1g",     "px8p",   "px8g",
                                                  "px16g",   "px24RGB",  "px32f",  "pxCMYK",
                                                  "px48RGB", "pxCIELab", "px32RGB"};
    return QString::fromLatin1(FormatNames[format <= px32RGB ? format : pxNull]);
}

QString RectToStr(const TRect& r) {
    return FormatTextDot("(%d, %d, %d, %d)", r.Left, r.Top, r.Right, r.Bottom);
}

TPXSampleLayout PixelFormatSamples(TPXPixelFormat format) {
    switch (format) {
    case px1g:
        return {1, 1};
    case px8p:
    case px8g:
        return {8, 1};
    case px16g:
        return {16, 1};
    case px32f:
        return {32, 1};
    case px32RGB:
        return {8, 4};
    default:
        return {8, 3};
    }
}

TPXSampleLayout BitCountToSamples(int bitCount, bool hasAlpha) {
    switch (bitCount) {
    case 1:
    case 4:
    case 8:
        return {bitCount, 1};
    case 15:
        return {5, 3};
    default:
        return {8, bitCount == 32 && hasAlpha ? 4 : 3};
    }
}

}
