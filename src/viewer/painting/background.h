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
    TColor Color2 = clNone; // clNone: chosen to suit `Color`
    TPXGDIPlusGradient GradientDir = gpgVertical;
    TColor GradientEndColor = clBtnShadow;
    int ChessboardSize = 16;
    TBrushStyle ChessboardBrushStyle = bsSolid;
    QImage Wallpaper;
    TPXWallpaperStyle WallpaperStyle = pxwoNormal;
    TPXBitmap* LiveBackground = nullptr; // the blurred picture; may be null

    friend bool operator==(const TPXBackground&, const TPXBackground&) = default;
};

// Returns `color2`, or a colour that suits `background` when `color2` is clNone.
TColor SecondBackgroundColor(TColor background, TColor color2);

// Fills `area`. `image` is the picture's place, for the styles that frame it. `bitmap` is the bitmap that
// `canvas` draws on, or null for another canvas: then the styles that work on pixels draw nothing or a solid
// colour. A chessboard on a 24-bit bitmap is written straight into it unless `forceCanvas` is set.
void DrawStyledBackground(TCanvas& canvas, TBitmap* bitmap, const TPXBackground& background,
                          const TRect& area, const TRect& image, bool forceCanvas);

// Keeps a background as it was drawn last. Some styles work on all pixels at once, which takes long on a
// large window. Any part can be copied from the kept background.
class TKeptBackground {
public:
    static bool Keeps(TPXBackgroundStyle style);
    // Draws into `area` of a 24-bit bitmap, within the clip of its canvas.
    void DrawTo(TBitmap& dest, const TPXBackground& background, const TRect& area, const TRect& image);

private:
    TBitmap fPixels;
    TPXBackground fDrawn;
    TRect fArea, fImage;
};

// Tiles the picture from the canvas's origin on.
void TileGraphic(TCanvas& canvas, int width, int height, const QImage& graphic);

}
