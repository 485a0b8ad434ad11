// The frames that lead from one picture to another, or travel over one.
#pragma once

#include <QImage>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// The numbers 2 to 249 are valid and keep their value, but have no look of their own: they dissolve.
enum TPXTransitionType : uint8_t { pxttNone, pxttCrossDissolve, pxttPanZoom = 250 };

// How far the change is at the part t of its time: t, t², 1 - (1 - t)².
enum TPXTransitionTiming : uint8_t { pxttLinear, pxttExponential, pxttLogarithmic };

// A pan goes along the side of the picture that overhangs the display.
enum TPXPanZoomType : uint8_t { pxpzZoomIn, pxpzZoomOut, pxpzPan };

class TPXTransitionParams {
public:
    void Assign(const TPXTransitionParams& source) { *this = source; }

    TPXTransitionTiming Timing = pxttLinear;
    int PanZoomSmoothing = 255; // 0 moves by whole pixels of the picture, any other value between them
    TResampleFilter PanZoomFilter = rfFastLinear;
};

// Parts of the picture with the proportions of the display, without right and bottom.
struct TPXPanZoomRects {
    TRect StartRect;
    TRect EndRect;
};
// `effectZoom`: by how many percent the closer view is enlarged.
TPXPanZoomRects CalcPanZoomRects(TSize display, TSize image, TPXPanZoomType type, int effectZoom);

class TPXTransitionEffects {
public:
    TPXTransitionType Transition = pxttNone;
    TPXTransitionParams Params;
    TColor Background = clBlack; // beside the picture that is travelled over, and behind its alpha
    TRect StartRect;             // empty: the whole picture
    TRect EndRect;

    // Takes copies. The frames get the size of `source`.
    void PrepareBitmap(const TPXBitmap& source, const TPXBitmap& target);
    // The picture to travel over, after everything else has been set. Takes a copy.
    void SetFullImage(const TPXBitmap& image);

    // `progress` from 0 to 100, before the timing is applied. `dest` becomes px24RGB.
    void CreateBitmap(float progress, TPXBitmap& dest) const;

private:
    QRectF RectOrAll(const TRect& rect) const;
    void Dissolve(double part, TPXBitmap& dest) const;
    void PanZoom(double part, TPXBitmap& dest) const;

    TPXBitmap fSource;
    TPXBitmap fTarget;
    QImage fFullImage; // no larger than the closest view needs it
    TSize fFullSize;
};

}
