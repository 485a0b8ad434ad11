// The frames of a transition from one picture to another, or of a pan or zoom over one picture.
#pragma once

#include <memory>

#include <QImage>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// The numbers 2 to 249 are valid and kept, but have no effect of their own: they dissolve.
enum TPXTransitionType : uint8_t { pxttNone, pxttCrossDissolve, pxttPanZoom = 250 };

// The progress of the change at the time t, from 0 to 1: t, t², 1 - (1 - t)².
enum TPXTransitionTiming : uint8_t { pxttLinear, pxttExponential, pxttLogarithmic };

// A pan moves along the side of the picture that exceeds the display.
enum TPXPanZoomType : uint8_t { pxpzZoomIn, pxpzZoomOut, pxpzPan };

class TPXTransitionParams {
public:
    void Assign(const TPXTransitionParams& source) { *this = source; }

    TPXTransitionTiming Timing = pxttLinear;
    int PanZoomSmoothing = 255; // 0 moves by whole pixels of the picture, any other value by fractions
    TResampleFilter PanZoomFilter = rfFastLinear;
};

// Parts of the picture with the proportions of the display. They exclude right and bottom.
struct TPXPanZoomRects {
    TRect StartRect;
    TRect EndRect;
};
// `effectZoom` tells by how many percent the closer view is enlarged.
TPXPanZoomRects CalcPanZoomRects(TSize display, TSize image, TPXPanZoomType type, int effectZoom);

// Returns the whole picture in the middle of a frame of that size. `canStretch` enlarges a smaller one.
std::unique_ptr<TPXBitmap> PictureInFrame(const TPXBitmap& picture, TSize size, TColor background,
                                          bool canStretch, TResampleFilter filter);

class TPXTransitionEffects {
public:
    TPXTransitionType Transition = pxttNone;
    TPXTransitionParams Params;
    TColor Background = clBlack; // beside the picture of a pan or zoom, and behind its alpha
    TRect StartRect;             // empty: the whole picture
    TRect EndRect;

    // Copies both pictures. The frames get the size of `source`.
    void PrepareBitmap(const TPXBitmap& source, const TPXBitmap& target);
    // Copies the picture for a pan or zoom. Call this after everything else has been set.
    void SetFullImage(const TPXBitmap& image);

    // `progress` is 0 to 100, before the timing is applied. `dest` becomes px24RGB.
    void CreateBitmap(float progress, TPXBitmap& dest) const;

private:
    QRectF RectOrAll(const TRect& rect) const;
    void Dissolve(double part, TPXBitmap& dest) const;
    void PanZoom(double part, TPXBitmap& dest) const;

    TPXBitmap fSource;
    TPXBitmap fTarget;
    QImage fFullImage; // no larger than the closest view needs
    TSize fFullSize;
};

}
