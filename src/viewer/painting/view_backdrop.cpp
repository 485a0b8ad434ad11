// Painting the background behind the layers.
#include <algorithm>

#include "foundation/geometry/fitting.h"
#include "foundation/pxxThemes.h"
#include "layers/model/layer_look.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "processing/filters/blur.h"
#include "viewer/painting/background.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Copies the settings as they are, without theme colours; `LiveBackground` stays null here.
TPXBackground TPXView::BaseBackground() const {
    TPXBackground background;
    background.Style = fBackgroundStyle;
    background.Color = fBackground;
    background.Color2 = fBackgroundColor2;
    background.GradientDir = fGradientDir;
    background.GradientEndColor = fGradientEndColor;
    background.ChessboardSize = fChessboardSize;
    background.ChessboardBrushStyle = fChessboardBrushStyle;
    background.Wallpaper = fWallpaper;
    background.WallpaperStyle = fWallpaperStyle;
    return background;
}

TPXBackground TPixolanView::BackgroundSettings() const {
    TPXBackground background = BaseBackground();
    background.Color = GetThemedColor(palette(), tcrPanel, background.Color);
    background.GradientEndColor = GetThemedColor(palette(), tcrGradientBase, background.GradientEndColor);
    // The pointer is only borrowed: the view keeps the blurred picture, and it's null until the
    // first rebuild.
    background.LiveBackground = fLiveBackground.get();
    return background;
}

void TPixolanView::DrawBackgroundToCanvas(TCanvas& canvas, int width, int height) {
    // A width or height of -1 stands for the view's own.
    const TRect area{0, 0, width == -1 ? Width() : width, height == -1 ? Height() : height};
    DrawStyledBackground(canvas, nullptr, BackgroundSettings(), area, {}, false);
}

// Tells whether the first layer alone hides all of `dest`. One condition that fails is enough for
// false: an offset, a mask, any translucency, or a size other than that of the layers' area. There
// has to be at least one layer.
bool TPixolanView::PictureCovers(const TPXBitmap& dest, bool transparent) {
    TPXLayer& picture = *fLayers.front();
    const TRect all{0, 0, dest.Width(), dest.Height()};
    const TRect shown = Intersection(picture.UpdateClientAreaBox(true), Bounds(fOffX, fOffY, fRW, fRH));
    return picture.Visible() && picture.PosX() == 0 && picture.PosY() == 0 && ShowsPlainBitmap(picture) &&
           Intersection(all, shown) == all && !(transparent && fEnableAlphaChannel) &&
           !picture.GetLayerMask() && picture.Transparency() == 255 && picture.Opacity() >= 1 &&
           picture.OriginalWidth() == fLayersRect.width && picture.OriginalHeight() == fLayersRect.height;
}

void TPixolanView::PaintBackground(TPXBitmap& dest, TColor color, bool onlyUnderPicture) {
    TBitmap& bitmap = dest.VclBitmap();
    TCanvas& canvas = bitmap.Canvas();
    // The handler and the drawing below may change the canvas, so its state is put back at the
    // end.
    const TCanvas::TState state = canvas.SaveState();
    const TRect whole{0, 0, dest.Width(), dest.Height()};
    bool handled = false;
    Fire(OnDrawBackground, *this, canvas, whole, handled);
    if (!handled) {
        // The rebuild comes before BackgroundSettings, which would otherwise pick up a null
        // pointer the first time.
        if (fNeedUpdateLiveBackground && fBackgroundStyle == pxbsBlurredImage)
            RebuildLiveBackground();
        TPXBackground background = BackgroundSettings();
        // A given colour replaces the view's style for this call only.
        if (color != clNone) {
            background.Style = pxbsSolid;
            background.Color = color;
        }
        const TRect picture = Bounds(fOffX, fOffY, fRW, fRH), area = onlyUnderPicture ? picture : whole;
        // The view's own style decides here, not the replaced one. A call with a plain colour
        // therefore doesn't throw the kept background away.
        if (!TKeptBackground::Keeps(fBackgroundStyle))
            fKeptBackground.reset();
        else if (!fKeptBackground)
            fKeptBackground = std::make_unique<TKeptBackground>();
        // Only a 24-bit bitmap can use the kept background; others are drawn afresh.
        if (TKeptBackground::Keeps(background.Style) && bitmap.PixelFormat() == pf24bit)
            fKeptBackground->DrawTo(bitmap, background, area, picture);
        else
            DrawStyledBackground(canvas, &bitmap, background, area, picture, true);
    }
    canvas.RestoreState(state);
}

// Renders the picture blurred and large enough to fill the view.
void TPixolanView::RebuildLiveBackground() {
    // Reset before anything can fail, so an empty picture or an error isn't tried again at each
    // painting.
    fNeedUpdateLiveBackground = false;
    if (!fLiveBackground)
        fLiveBackground = std::make_unique<TPXBitmap>();
    // The object is emptied and not replaced, so pointers to it stay valid.
    fLiveBackground->Clear();
    const TPXBitmap* picture = fLayers.front()->Bitmap();
    if (!picture || picture->IsEmpty())
        return;
    try {
        fLiveBackground->Allocate(Width(), Height(), px24RGB, double(ColorToRGB(fBackground)));
        TFitOptions cover;
        cover.Fill = true;
        cover.CenterH = cover.CenterV = true;
        const TRect place =
            CalcFitRect({picture->Width(), picture->Height()}, {Width(), Height()}, {}, cover);
        // At 0.75 a quarter of the background colour shows through the picture.
        TPXRenderOptions faded;
        faded.Opacity = 0.75;
        picture->RenderToTPXBitmap(*fLiveBackground, {place.Left, place.Top, place.Width(), place.Height()},
                                   {0, 0, picture->Width(), picture->Height()}, faded);
        // The blur comes last, so it also softens the edges between the picture and the colour
        // around it.
        GaussianBlurBitmap(*fLiveBackground, 8);
    } catch (...) {
        // Without the blurred picture the background is a plain colour.
        fLiveBackground->Clear();
    }
}

}
