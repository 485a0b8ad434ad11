// TPXBitmap: regions that write back what was drawn on them, and shapes in place of the image.

#include <algorithm>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "processing/convert/color_reduction.h"

namespace pixolan {

namespace {

// `rect` includes its right and bottom, and may reach beyond the image.
std::unique_ptr<TPXBitmap> CutOut(const TPXBitmap& image, const TRect& rect, TPXPixelFormat format) {
    auto part = std::make_unique<TPXBitmap>(image, rect);
    // With Left -3, the image's column 0 belongs in column 3 of the part, so the pixels are copied
    // again at their proper place, together with their alpha.
    if (rect.Left < 0 || rect.Top < 0) // the constructor begins with the image's first column and row
        image.CopyRectTo(*part, std::max(0, rect.Left), std::max(0, rect.Top), std::max(0, -rect.Left),
                         std::max(0, -rect.Top), part->Width(), part->Height(), true);
    // pxNull stands for keeping the format of the image.
    if (format != pxNull)
        part->SetPixelFormat(format);
    return part;
}

// Compares two bitmaps of one format. If `before` is nullptr, the region was transparent.
bool IsDrawnOn(const TPXBitmap& drawn, const TPXBitmap* before, int x, int y) {
    if (!before)
        return drawn.Pixels_px32RGB(x, y).a != 0;
    // A pixel whose alpha alone was changed counts as drawn on.
    if (drawn.HasAlphaChannel() && before->HasAlphaChannel() &&
        drawn.AlphaChannelOpt()->Pixels_px8(x, y) != before->AlphaChannelOpt()->Pixels_px8(x, y))
        return true;
    // Bytes can't be compared here: a byte of px1g holds several pixels, and equal indexes of px8p
    // may mean different colours in two palettes.
    if (drawn.PixelFormat() == px1g || drawn.PixelFormat() == px8p)
        return drawn.Pixels(x, y) != before->Pixels(x, y);
    return memcmp(drawn.GetSegment(y, x, 1), before->GetSegment(y, x, 1), size_t(drawn.BitCount() / 8)) != 0;
}

// Returns the new contents of a rectangle of `target`, in its format, or as px24RGB for a palette image.
std::unique_ptr<TPXBitmap> ResultOf(const TPXBitmap& drawn, const TPXBitmap& target, const TRect& rect) {
    // A px32RGB drawing is laid over a copy of what the target has there. A drawing in any other
    // format already is the result and is just copied.
    std::unique_ptr<TPXBitmap> result;
    if (drawn.PixelFormat() == px32RGB) {
        result = CutOut(target, rect, px24RGB);
        // MergeWithAlpha can leave a channel behind. It is removed if the target's part had none,
        // because WriteBack takes a channel in the result as a reason to write alpha.
        bool hadAlpha = result->HasAlphaChannel();
        result->MergeWithAlpha(drawn, 0, 0, -1, -1, 255, rfNone, pxlNormal, false);
        if (!hadAlpha)
            result->RemoveAlphaChannel();
    } else {
        result = std::make_unique<TPXBitmap>(drawn);
    }
    // A palette image gets px24RGB at this stage, since WriteBack matches the colours to the
    // palette later, for the whole area at once.
    result->SetPixelFormat(target.PixelFormat() == px8p ? px24RGB : target.PixelFormat());
    result->SetAlphaLocation(target.AlphaLocation());
    return result;
}

// Conversion to another pixel format and back loses something, so only pixels that were drawn on are written.
// An overlay was transparent at first, any other region was a copy.
void WriteBack(const TPXBitmap& drawn, TPXBitmap& target, const TRect& rect, bool isOverlay) {
    const TPXPixelFormat format = target.PixelFormat();
    // Equal formats lose nothing, so the rectangle is copied whole. px8p is left out because the
    // palettes may differ, and px32RGB because it has to be merged.
    if (drawn.PixelFormat() == format && format != px8p && format != px32RGB)
        return drawn.CopyRectTo(target, 0, 0, rect.Left, rect.Top, drawn.Width(), drawn.Height(), true);

    // The channel is addressed with the image's coordinates below, so one of another size or
    // format is brought into line before a pointer to it is taken.
    if (const TPXBitmap* channel = target.AlphaChannelOpt();
        channel && !channel->IsSize(target.Width(), target.Height(), px8g))
        target.SyncAlphaChannel();
    // The copy goes through the same conversion as the region did, so rounding is equal on both
    // sides and a difference means that something was drawn. It has to be taken before the target
    // changes. An overlay that is no longer px32RGB is compared in this way as well.
    const auto before =
        isOverlay && drawn.PixelFormat() == px32RGB ? nullptr : CutOut(target, rect, drawn.PixelFormat());
    const auto result = ResultOf(drawn, target, rect);
    TPXBitmap* alpha =
        result->HasAlphaChannel() && target.AlphaLocation() != iaRGBA ? target.AlphaChannel() : nullptr;
    // Merging changes the alpha of untouched pixels, too.
    const bool isMerged = drawn.PixelFormat() == px32RGB;
    // The inclusive edges become exclusive ones: 0 to 9 turns into 0 to 10. The drawing's own size
    // is included because it may differ from the rectangle. For a rectangle from -2 to 7 and a
    // target 5 wide, columns 0 to 4 remain, which are columns 2 to 6 of the drawing.
    const TRect area = Intersection(Intersection({rect.Left, rect.Top, rect.Right + 1, rect.Bottom + 1},
                                                 Bounds(rect.Left, rect.Top, drawn.Width(), drawn.Height())),
                                    {0, 0, target.Width(), target.Height()});
    const auto isDrawn = [&](int x, int y) {
        return IsDrawnOn(drawn, before.get(), x - rect.Left, y - rect.Top);
    };
    TPXBitmap indexed; // the area in the palette of the target
    if (format == px8p && !area.IsEmpty()) {
        indexed.Allocate(area.Width(), area.Height(), px24RGB);
        // Untouched pixels enter with the target's present colours, so that the match sees the
        // area as it is going to look.
        for (int y = area.Top; y < area.Bottom; ++y)
            for (int x = area.Left; x < area.Right; ++x)
                indexed.SetPixels(x - area.Left, y - area.Top,
                                  isDrawn(x, y) ? result->Pixels(x - rect.Left, y - rect.Top)
                                                : target.Pixels(x, y));
        MatchPixelFormat(indexed, target, true);
        // The match can change the target's format. The work then starts again with the new
        // format, and as that isn't px8p, this branch isn't reached a second time.
        if (target.PixelFormat() != px8p) // the palette was full
            return WriteBack(drawn, target, rect, isOverlay);
    }
    for (int y = area.Top; y < area.Bottom; ++y)
        for (int x = area.Left; x < area.Right; ++x) {
            // `u` and `v` are the position in the drawing, `x` and `y` the one in the target.
            const int u = x - rect.Left, v = y - rect.Top;
            if (!isDrawn(x, y))
                continue;
            if (format == px1g)
                target.SetPixels_px1g(x, y, result->Pixels_px1g(u, v));
            else if (format == px8p)
                target.SetPixels_px8(x, y, indexed.Pixels_px8(x - area.Left, y - area.Top));
            else
                memcpy(target.GetSegment(y, x, 1), result->GetSegment(v, u, 1),
                       size_t(result->BitCount() / 8));
            target.SetFull(false);
            if (alpha && isMerged)
                target.SetAlpha(x, y, result->Alpha(u, v));
        }
    // Without merging, the drawing's channel is the new alpha for the whole rectangle, so it is
    // copied in one go and not by drawn pixels. The result stays full if both channels were full
    // before.
    if (alpha && !isMerged) {
        result->AlphaChannel()->CopyRectTo(*alpha, 0, 0, rect.Left, rect.Top, result->Width(),
                                           result->Height());
        alpha->SetFull(alpha->Full() && result->AlphaChannel()->Full());
    }
    target.Changed();
}

}

// The corners may come in any order and are included, so Left 5 and Right 2 give a region of 4
// columns. The region gets a function that writes it back to this bitmap. `format` has no effect
// on an overlay, which has to be px32RGB to hold alpha.
std::unique_ptr<TPXBitmap> TPXBitmap::CreateROIBitmap(TRect rect, TPXPixelFormat format,
                                                      bool performAlphaCompositing) {
    rect = {std::min(rect.Left, rect.Right), std::min(rect.Top, rect.Bottom), std::max(rect.Left, rect.Right),
            std::max(rect.Top, rect.Bottom)};
    std::unique_ptr<TPXBitmap> region;
    if (performAlphaCompositing) {
        region =
            std::make_unique<TPXBitmap>(rect.Right - rect.Left + 1, rect.Bottom - rect.Top + 1, px32RGB, 0);
        region->SetAlphaLocation(iaRGBA);
    } else {
        region = CutOut(*this, rect, format);
    }
    // This pointer owns nothing, as its deleter is empty. It exists so that regions can hold a
    // weak pointer, which no longer locks once `fSelf` is gone. A region that outlives the bitmap
    // then writes nothing.
    if (!fSelf)
        fSelf = std::shared_ptr<TPXBitmap>(this, [](TPXBitmap*) {});
    region->fWriteBack = [bitmap = std::weak_ptr<TPXBitmap>(fSelf), rect,
                          performAlphaCompositing](TPXBitmap& drawn) {
        if (std::shared_ptr<TPXBitmap> target = bitmap.lock())
            WriteBack(drawn, *target, rect, performAlphaCompositing);
    };
    return region;
}

std::unique_ptr<TPXCanvas> TPXBitmap::CreateROICanvas(const TRect& rect, bool antiAlias, bool useGDIPlus,
                                                      bool performAlphaCompositing) {
    std::shared_ptr<TPXBitmap> region = CreateROIBitmap(rect, px24RGB, performAlphaCompositing);
    auto canvas = std::make_unique<TPXCanvas>(region->Canvas(), antiAlias, useGDIPlus);
    canvas->SetOwner(region.get());
    // The canvas shares ownership of the region, which would otherwise end with this method while
    // the canvas still draws on it.
    canvas->SetROIBitmap(region);
    // Callers draw in the coordinates of the image: with Left 20, a point at 25 lands in column 5
    // of the region.
    canvas->Translate(-std::min(rect.Left, rect.Right), -std::min(rect.Top, rect.Bottom));
    // Source copy puts colour and alpha into the overlay as they are. They are mixed with the
    // image once, when the region is written back.
    if (performAlphaCompositing)
        canvas->SetCompositingMode(pxCompositingModeSourceCopy, pxCompositingQualityHighQuality);
    return canvas;
}

std::unique_ptr<TPXCanvas> TPXBitmap::CreateROICanvas(bool antiAlias, bool useGDIPlus,
                                                      bool performAlphaCompositing) {
    return CreateROICanvas({0, 0, Width() - 1, Height() - 1}, antiAlias, useGDIPlus, performAlphaCompositing);
}

// -1 stands for no current alpha. A call in that state first turns the bitmap into a px8g one that
// a canvas can draw on. Pen and brush get a grey with three equal parts, so 128 draws samples of
// 128. Passing -1 leaves both as they are, and the next call prepares the bitmap again.
void TPXBitmap::SetCanvasCurrentAlpha(int value) {
    if (fCanvasCurrentAlpha == -1) {
        SetPixelFormat(px8g);
        SetLocation(pxTBitmap);
    }
    if (value != -1) {
        TColor gray = RGB(value, value, value);
        Canvas().Pen().SetColor(gray);
        Canvas().Brush().SetColor(gray);
    }
    fCanvasCurrentAlpha = value;
    Changed();
}

void TPXBitmap::FillWithShape(TPXShape shape, int width, int height, TColor borderColor, int borderWidth,
                              TColor fillColor, bool alphaFill, bool usePreferedAR, int margins,
                              double opacity) {
    // Two values of the colour parameters are commands: -1 picks a random colour, and -2 cuts the
    // shape out of the image.
    constexpr TColor randomColor = TColor(-1), cutOut = TColor(-2);
    if (width <= 0)
        width = Width();
    if (height <= 0)
        height = Height();
    if (width <= 0 || height <= 0)
        return;
    // The image keeps its colours and just its alpha is drawn: 0 outside, white in the shape. The
    // call on the channel has an ordinary fill colour, so it doesn't enter this branch. It
    // allocates the channel as px24RGB, hence the conversion back to px8g. Width, height and
    // border of the caller aren't used here.
    if (fillColor == cutOut && !fIsAlpha) {
        TPXBitmap& alpha = *AlphaChannel();
        alpha.Fill(0);
        alpha.FillWithShape(shape, 0, 0, clNone, 0, clWhite, false, usePreferedAR, margins, opacity);
        alpha.SetPixelFormat(px8g);
        SyncAlphaChannel();
        return;
    }
    // Allocating replaces the old image. An alpha bitmap starts black, which is transparent
    // outside the shape, and a picture starts white.
    if (alphaFill)
        Allocate(width, height, px32RGB, 0xFFFFFF);
    else
        Allocate(width, height, px24RGB, fIsAlpha ? clBlack : clWhite);
    if (alphaFill) {
        SetAlphaLocation(iaRGBA);
        PXCanvas().SetCompositingMode(pxCompositingModeSourceOver);
    }

    TPXFrameStyle figure;
    figure.Shape = shape;
    figure.Border.Color = borderColor == randomColor ? RandomColor(true) : borderColor;
    figure.Border.Width = borderWidth;
    figure.Border.Opacity = opacity;
    figure.Fill.Color = fillColor == randomColor ? RandomColor(true) : fillColor;
    figure.Fill.Opacity = opacity;
    // The margin is taken off on both sides: a width of 100 with margin 10 leaves 80, starting at
    // 10.
    PXCanvas().AdvancedDrawShape(margins, margins, width - 2 * margins, height - 2 * margins, figure,
                                 usePreferedAR);
    if (alphaFill)
        SynchronizeRGBA(true, true);
    else if (!fIsAlpha)
        RemoveAlphaChannel();
    Changed();
    UpdateOwner(pxurImageEdited);
}

}
