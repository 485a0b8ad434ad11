// The background styles of the views.
#pragma once

#include <QImage>

#include "platform/graphics/bitmap.h"
#include "platform/graphics/graphics.h"
#include "viewer/view_types.h"

namespace pixolan {

class TCanvas;
class TPXBitmap;

struct TPXBackground {
    TPXBackgroundStyle Style = pxbsSolid;
    TColor Color = clBtnFace;
    TColor Color2 = clNone; // clNone: chosen to suit the first
    TPXGDIPlusGradient GradientDir = gpgVertical;
    TColor GradientEndColor = clBtnShadow;
    int ChessboardSize = 16;
    TBrushStyle ChessboardBrushStyle = bsSolid;
    QImage Wallpaper;
    TPXWallpaperStyle WallpaperStyle = pxwoNormal;
    TPXBitmap* LiveBackground = nullptr; // the blurred picture, may be missing

    friend bool operator==(const TPXBackground&, const TPXBackground&) = default;
};

// The colour that goes with `background` when the caller has chosen none.
TColor SecondBackgroundColor(TColor background, TColor color2);

// Fills `area`. `image` is where the picture lies, for the styles that frame it. `bitmap` is the one that
// `canvas` draws on, null when it draws elsewhere; the styles that work on pixels then draw nothing or a
// solid colour. A chessboard on a 24-bit bitmap is written straight into it unless `forceCanvas` is set.
void DrawStyledBackground(TCanvas& canvas, TBitmap* bitmap, const TPXBackground& background,
                          const TRect& area, const TRect& image, bool forceCanvas);

// A background as it was drawn last. The styles that work on all pixels at once take long on a large window,
// and any part of it can then be had alone.
class TKeptBackground {
public:
    static bool Keeps(TPXBackgroundStyle style);
    // Into `area` of a 24-bit bitmap, within the clip of its canvas.
    void DrawTo(TBitmap& dest, const TPXBackground& background, const TRect& area, const TRect& image);

private:
    TBitmap fPixels;
    TPXBackground fDrawn;
    TRect fArea, fImage;
};

// Repeats the picture from the canvas's origin on.
void TileGraphic(TCanvas& canvas, int width, int height, const QImage& graphic);

}
