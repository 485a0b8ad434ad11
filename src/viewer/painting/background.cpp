/*
 * Draws what lies behind and around a picture: plain fills, brush patterns, chessboards,
 * gradients, shadows and textures, with an optional wallpaper on top. DrawStyledBackground chooses
 * by style and works through the canvas or directly on the rows of the bitmap, so the two have to
 * belong together. Without a bitmap, the styles that need one draw less or nothing.
 * TKeptBackground holds a finished 24-bit drawing and the values it was made from. It draws anew
 * through DrawStyledBackground when one of them differs, and then copies the rows inside the clip
 * rectangle.
 */
#include "viewer/painting/background.h"

#include <algorithm>
#include <cstring>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/colors/gradient_fill.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/rectangles.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "viewer/painting/shading.h"

namespace pixolan {

namespace {

void FillArea(TCanvas& canvas, const TRect& area, TBrushStyle style, TColor color, TColor color2) {
    TBrush& brush = canvas.Brush();
    // A pattern brush paints only its lines, so the area first gets a solid coat in the first
    // color and the lines then take the second. Without a second color the brush is used once, in
    // the first.
    if (style != bsSolid && color2 != clNone) {
        brush.SetColor(color);
        brush.SetStyle(bsSolid);
        canvas.FillRect(area);
        brush.SetColor(color2);
    } else {
        brush.SetColor(color);
    }
    brush.SetStyle(style);
    canvas.FillRect(area);
    brush.SetStyle(bsSolid);
}

void ChessboardOnCanvas(TCanvas& canvas, const TRect& area, int size, TBrushStyle style, TColor first,
                        TColor second) {
    canvas.Brush().SetStyle(style);
    for (int y = area.Top, row = 0; y < area.Bottom; y += size, ++row)
        for (int x = area.Left, column = 0; x < area.Right; x += size, ++column) {
            canvas.Brush().SetColor((row + column) % 2 ? second : first);
            canvas.Brush().SetStyle(style);
            // Squares at the right and bottom are cut off at the edge of the area.
            canvas.FillRect({x, y, std::min(x + size, area.Right), std::min(y + size, area.Bottom)});
        }
    canvas.Brush().SetStyle(bsSolid);
}

void ChessboardInPixels(TBitmap& bitmap, const TRect& area, const TRect& clip, int size, TColor first,
                        TColor second) {
    const TRGB colors[2] = {ColorToTRGB(first), ColorToTRGB(second)};
    // Rows are written directly, with no canvas to clip them, so this intersection is what keeps
    // the writes inside the bitmap. Squares are still counted from the corner of the area, so a
    // partial repaint meets the squares already there.
    const TRect seen = Intersection(Intersection(area, clip), {0, 0, bitmap.Width(), bitmap.Height()});
    for (int y = seen.Top; y < seen.Bottom; ++y) {
        auto* pixel = reinterpret_cast<TRGB*>(bitmap.ScanLine(y));
        const int row = (y - area.Top) / size;
        for (int x = seen.Left; x < seen.Right;) {
            const int column = (x - area.Left) / size;
            // Fills a run up to the end of the square or of the visible part. With squares of 8
            // and an area starting at 0, a clip starting at 10 gives column 1 and a first run from
            // 10 to 16.
            const int end = std::min(area.Left + (column + 1) * size, seen.Right);
            std::fill(pixel + x, pixel + end, colors[(row + column) % 2]);
            x = end;
        }
    }
}

void Chessboard(TCanvas& canvas, TBitmap* bitmap, const TPXBackground& background, const TRect& area,
                TColor color, TColor color2, bool forceCanvas) {
    // A size of 0 would divide by zero in one variant and loop forever in the other.
    const int size = std::max(background.ChessboardSize, 1);
    const TBrushStyle style = background.ChessboardBrushStyle;
    // Writing pixels directly works only for solid squares and for rows of three-byte TRGB values.
    // With forceCanvas the colors are in the same order as on the canvas, and without it they are
    // swapped.
    if (!bitmap || style != bsSolid || bitmap->PixelFormat() != pf24bit)
        ChessboardOnCanvas(canvas, area, size, style, color2, color);
    else if (forceCanvas)
        ChessboardInPixels(*bitmap, area, canvas.ClipRect(), size, color2, color);
    else
        ChessboardInPixels(*bitmap, area, canvas.ClipRect(), size, color, color2);
}

void Gradient(TCanvas& canvas, const TRect& area, TPXGDIPlusGradient direction, TColor from, TColor to) {
    if (direction == gpgVertical)
        GradientFillRectGDI(canvas, area, from, to, true);
    else
        TPXCanvas(canvas).GradientFillRect(area, from, to, direction);
}

void Diagonals(TCanvas& canvas, const TRect& area, TColor color) {
    TPainting painter(canvas, area.ToQt());
    painter->setRenderHint(QPainter::Antialiasing);
    // Moves the whole coordinates to the middle of the pixels, so that the antialiased lines run
    // from corner pixel to corner pixel.
    painter->translate(0.5, 0.5);
    painter->setPen(QPen(ToQColor(color), 1.001));
    painter->drawLine(area.Left, area.Top, area.Right - 1, area.Bottom - 1);
    painter->drawLine(area.Left, area.Bottom - 1, area.Right - 1, area.Top);
}

// Two pixels wide: dark above and left, light below and right.
void SunkenEdge(TCanvas& canvas, const TRect& image) {
    const auto frame = [&](int grow, TColor dark, TColor light) {
        // Both frames lie outside the image. For an image from 10 up to but not including 20,
        // growing by 1 gives lines at 9 and 20, and growing by 2 gives 8 and 21.
        const int l = image.Left - grow, t = image.Top - grow, r = image.Right + grow - 1,
                  b = image.Bottom + grow - 1;
        canvas.Pen() = {};
        canvas.Pen().SetColor(dark);
        canvas.MoveTo(l, b);
        canvas.LineTo(l, t);
        canvas.LineTo(r, t);
        canvas.Pen().SetColor(light);
        canvas.LineTo(r, b);
        canvas.LineTo(l - 1, b);
    };
    frame(2, clBtnShadow, clBtnHighlight);
    frame(1, cl3DDkShadow, cl3DLight);
}

void Wallpaper(TCanvas& canvas, const QImage& picture, TPXWallpaperStyle style, TSize size) {
    const TRect whole{0, 0, picture.width(), picture.height()};
    switch (style) {
    case pxwoStretch:
        canvas.DrawImage({0, 0, size.Width, size.Height}, picture, whole);
        break;
    case pxwoTile:
        TileGraphic(canvas, size.Width, size.Height, picture);
        break;
    default:
        canvas.DrawImage(whole, picture, whole);
        break;
    }
}

}

void TileGraphic(TCanvas& canvas, int width, int height, const QImage& graphic) {
    const TRect whole{0, 0, graphic.width(), graphic.height()};
    // The loops advance by the size of the picture, so an empty one would never let them end.
    if (whole.IsEmpty())
        return;
    for (int y = 0; y < height; y += whole.Bottom)
        for (int x = 0; x < width; x += whole.Right)
            canvas.DrawImage(Bounds(x, y, whole.Right, whole.Bottom), graphic, whole);
}

TColor SecondBackgroundColor(TColor background, TColor color2) {
    if (color2 != clNone)
        return color2;
    if (background == clBtnFace)
        return clWhite;
    // A system color holds an index instead of red, green and blue, so inverting its bits would
    // not give a contrasting color.
    if ((background & clSystemColor) == clSystemColor)
        return 0xEEEEEE;
    // The complement, without the top byte: 0x102030 gives 0xEFDFCF.
    return ~background & 0xFFFFFF;
}

void DrawStyledBackground(TCanvas& canvas, TBitmap* bitmap, const TPXBackground& background,
                          const TRect& area, const TRect& image, bool forceCanvas) {
    const TColor color = background.Color;
    const TColor color2 = SecondBackgroundColor(color, background.Color2);
    const bool showsImage = image.Width() >= 2 && image.Height() >= 2;
    const auto solid = [&](TColor c) { FillArea(canvas, area, bsSolid, c, clNone); };

    switch (background.Style) {
    case pxbsSolid:
        solid(color);
        break;
    case pxbsHorizontal:
    case pxbsVertical:
    case pxbsFDiagonal:
    case pxbsBDiagonal:
    case pxbsCross:
    case pxbsDiagCross: {
        // The cast below carries the distance from the first pattern over to the brush styles, so
        // both enumerations must list the patterns in the same order. The assertion compares only
        // the distance between the first and the last.
        static_assert(bsDiagCross - bsHorizontal == pxbsDiagCross - pxbsHorizontal);
        const auto style = TBrushStyle(bsHorizontal + (background.Style - pxbsHorizontal));
        FillArea(canvas, area, style, color, color2);
        break;
    }
    case pxbsChessboard:
        Chessboard(canvas, bitmap, background, area, color, color2, forceCanvas);
        break;
    case pxbsDiagonals:
        solid(color);
        Diagonals(canvas, area, color2);
        break;
    case pxbsCropped:
        solid(clBtnFace);
        if (showsImage)
            SunkenEdge(canvas, image);
        break;
    case pxbsCropShadow:
        solid(color);
        if (showsImage && bitmap)
            DrawCropShadow(*bitmap, image);
        break;
    case pxbsGradient:
        Gradient(canvas, area, background.GradientDir, color, background.GradientEndColor);
        break;
    case pxbsSoftShadow:
        if (bitmap) {
            solid(color);
            if (showsImage)
                DrawSoftShadowAround(*bitmap, image);
        }
        break;
    case pxbsPhotoLike: {
        // These colors count as no choice of their own and give way to a light gray. The
        // chessboard inside the image still uses the color as set.
        const bool plain = color == clBlack || color == clNone || color == clBtnFace;
        solid(plain ? 0xB0B0B0 : color);
        if (image.Width() > 1 || image.Height() > 1) {
            canvas.Pen() = {};
            // A clear brush leaves only the outline, one pixel outside the image. It has to be
            // solid again for the fills that follow.
            canvas.Brush().SetStyle(bsClear);
            canvas.Rectangle(Inflated(image, 1));
            canvas.Brush().SetStyle(bsSolid);
        }
        Chessboard(canvas, bitmap, background, image, color, color2, forceCanvas);
        break;
    }
    case pxbsBlurredImage:
        if (background.LiveBackground && !background.LiveBackground->IsEmpty())
            background.LiveBackground->DrawToCanvas(canvas, 0, 0);
        else
            solid(color);
        break;
    case pxbsPaper:
        if (bitmap)
            DrawPaperBackground(*bitmap, bitmap->Width(), bitmap->Height());
        break;
    case pxbsMetal:
        if (bitmap)
            DrawMetalBackground(*bitmap, bitmap->Width(), bitmap->Height());
        break;
    }
    // Comes after the style, so the wallpaper covers whatever the style has drawn.
    if (!background.Wallpaper.isNull())
        Wallpaper(canvas, background.Wallpaper, background.WallpaperStyle, {area.Width(), area.Height()});
}

// Tells which styles are meant for keeping. DrawTo doesn't ask, so the choice is up to its caller.
bool TKeptBackground::Keeps(TPXBackgroundStyle style) {
    constexpr TSet<TPXBackgroundStyle> kept{pxbsDiagonals, pxbsCropShadow, pxbsSoftShadow, pxbsPaper,
                                            pxbsMetal};
    return kept.Has(style);
}

void TKeptBackground::DrawTo(TBitmap& dest, const TPXBackground& background, const TRect& area,
                             const TRect& image) {
    const TRect whole{0, 0, dest.Width(), dest.Height()};
    // A change in size, settings, area or image position makes the kept pixels stale. The clip
    // rectangle is not compared, because the whole background is drawn and only the copy below is
    // clipped.
    if (whole != TRect{0, 0, fPixels.Width(), fPixels.Height()} || background != fDrawn || area != fArea ||
        image != fImage) {
        fPixels.SetPixelFormat(pf24bit);
        fPixels.SetSize(whole.Right, whole.Bottom);
        DrawStyledBackground(fPixels.Canvas(), &fPixels, background, area, image, true);
        fDrawn = background;
        fArea = area;
        fImage = image;
    }
    // Stays inside the bitmaps, which have the same size by now. The copy takes three bytes per
    // pixel, so a part starting at 10 begins at byte 30, and dest has to be a 24-bit bitmap as
    // well.
    const TRect part = Intersection(dest.Canvas().ClipRect(), Intersection(area, whole));
    if (!part.IsEmpty())
        for (int y = part.Top; y < part.Bottom; ++y)
            std::memcpy(dest.ScanLine(y) + 3 * part.Left, fPixels.ScanLine(y) + 3 * part.Left,
                        size_t(part.Width()) * 3);
}

}
