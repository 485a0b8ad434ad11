// Rows of any pixel format as colours or greys, for operations that only read. Each object may be used by one
// thread only.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"

namespace pixolan {

class TColorRows {
public:
    explicit TColorRows(const TPXBitmap& bitmap) : fBitmap(bitmap) {}

    // Returns a row that is valid until the next call: the bitmap's own memory for px24RGB, else a buffer.
    const TRGB* operator[](int row);

private:
    const TPXBitmap& fBitmap;
    std::vector<TRGB> fRow;
};

// Greys from 0 to 255, by the settings' weights of the three colours.
class TGrayRows {
public:
    explicit TGrayRows(const TPXBitmap& bitmap);

    const uint8_t* operator[](int row);
    uint8_t GrayOf(TRGB color) const {
        int gray = (color.r * fWeights.Red + color.g * fWeights.Green + color.b * fWeights.Blue) / 100;
        return uint8_t(std::clamp(gray, 0, 255));
    }

private:
    const TPXBitmap& fBitmap;
    std::vector<uint8_t> fRow;
    TPXGlobalSettings::TGrayCoefficients fWeights;
};

// The opacity of each pixel, 0 to 255, wherever the bitmap keeps its alpha.
class TOpacities {
public:
    explicit TOpacities(const TPXBitmap& bitmap)
        : fInPixels(bitmap.AlphaLocation() == iaRGBA ? &bitmap : nullptr),
          fChannel(fInPixels ? nullptr : bitmap.FittedAlphaChannel()),
          fMayHide(fInPixels || (fChannel && !fChannel->Full())) {}

    int operator()(int x, int y) const {
        return fInPixels ? fInPixels->Row<TRGBA>(y)[x].a : fChannel ? fChannel->Scanline(y)[x] : 255;
    }
    bool MayHide() const { return fMayHide; } // false if all pixels are opaque
    bool IsHidden(int x, int y) const { return fMayHide && (*this)(x, y) == 0; }

    // Calls `work` with each column from `left` to `right` - 1 whose pixel is visible.
    template <typename TWork>
    void ForEachSeen(int y, int left, int right, const TWork& work) const {
        if (fMayHide) {
            for (int x = left; x < right; ++x)
                if ((*this)(x, y) != 0)
                    work(x);
        } else {
            for (int x = left; x < right; ++x)
                work(x);
        }
    }

private:
    const TPXBitmap* fInPixels;
    std::shared_ptr<const TPXBitmap> fChannel;
    bool fMayHide;
};

}
