// The dabs of which a stroke consists. Rectangles exclude their right column and bottom row.
#pragma once

#include <algorithm>
#include <memory>

#include "foundation/colors/compositing.h"
#include "viewer/brushes/stroke_overlay.h"
#include "viewer/view_types.h"

namespace pixolan {

// Returns the first column of the ellipse in `box` in row `y`, and the column after its last one.
std::pair<int, int> EllipseColumns(const TRect& box, int y);

// Calls `work` for each row of a rectangle, or of the ellipse in it.
template <typename Work>
void ForEachRunOf(TStrokeOverlay& overlay, const TRect& box, bool elliptic, Work&& work) {
    for (int y = std::max(box.Top, overlay.Area().Top); y < std::min(box.Bottom, overlay.Area().Bottom);
         ++y) {
        const auto [left, right] = elliptic ? EllipseColumns(box, y) : std::pair{box.Left, box.Right};
        if (const TStrokeOverlay::TRun run = overlay.Run(y, left, right); run.Count > 0)
            work(run);
    }
}

// Dabs that are made once and used many times: px24RGB with an alpha channel

struct TBrushTip {
    TSize Size;
    TPXCursorShape Shape = pxcsCircle;
    TColor Color = clBlack;
    TColor Color2 = clNone; // the second colour of a gradient
    TPXGDIPlusGradient Gradient = gpgNone;
    double Opacity = 1;
    bool AntiAlias = true;
    double Angle = 0; // degrees; the bitmap grows to hold the turned shape
};
std::unique_ptr<TPXBitmap> CreateBrushShapeBitmap(const TBrushTip& tip);

// Cuts or widens the dab around its middle.
void FitDabTo(TPXBitmap& dab, TSize size);

enum class TDabMerging : uint8_t {
    Coverage,    // colours stay, as the stroke already has the single colour of the dab
    Paint,       // colours mix with what was painted before
    OverPicture, // colours also mix with the picture, which the stroke holds where nothing was painted
    Replace
};
void MergeDabIntoOverlay(TStrokeOverlay& overlay, const TPXBitmap& dab, TPoint place, TDabMerging merging);

// Dabs that are different each time

struct TGrain {
    TPXCursorShape Shape = pxcsCircle;
    TRGB Color{};
    int AlphaMin = 0;
    int AlphaMax = 255;
};
// `density` is the number of points for each pixel of the smaller side. Points without texture have AlphaMax.
void FillSpray(TStrokeOverlay& overlay, const TRect& box, const TGrain& grain, double density, bool textured);
// A centred texture fades towards its rim.
void FillTexture(TStrokeOverlay& overlay, const TRect& box, const TGrain& grain, bool centered);

}
