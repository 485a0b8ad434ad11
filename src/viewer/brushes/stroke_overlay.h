// A stroke while it is being painted: colours and coverage that float over the picture.
#pragma once

#include <functional>
#include <memory>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// All coordinates are pixels of the picture. Rectangles exclude their right column and bottom row.
class TStrokeOverlay {
public:
    // Pixels that lie side by side in one row.
    struct TRun {
        TPoint Start;
        int Count;
        TRGB* Colors;
        uint8_t* Alpha;
    };

    explicit TStrokeOverlay(const TRect& picture) : fPicture(picture) {}

    const TRect& Area() const { return fArea; }
    // Makes the area include `rect`. New pixels are transparent, and `color` must give them their colours,
    // one rectangle at a time.
    void Cover(const TRect& rect, const std::function<void(const TRect&)>& color);

    // Returns the part of a row from `left` to before `right` that lies in the area. It may be empty.
    TRun Run(int y, int left, int right);
    template <typename Work>
    void ForEachRun(const TRect& rect, Work&& work) {
        const TRect part = Intersection(rect, fArea);
        for (int y = part.Top; y < part.Bottom; ++y)
            work(Run(y, part.Left, part.Right));
    }
    void FillColors(const TRect& rect, TRGB color);
    bool IsPaintedIn(const TRect& rect);
    // Returns px24RGB with an alpha channel. `part` must lie in the area.
    std::unique_ptr<TPXBitmap> Copy(const TRect& part) const;

private:
    void MakeRoom(const TRect& area);

    TRect fPicture;
    TRect fArea;
    TRect fRoom; // the place of the bitmap, which is larger than the area, so that it is seldom copied
    std::unique_ptr<TPXBitmap> fPixels;
    TPXBitmap* fAlpha = nullptr; // the alpha channel of fPixels
};

}
