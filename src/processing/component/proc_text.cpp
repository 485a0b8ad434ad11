// TPixolanProc: text, drawn onto the whole image whatever is selected.

#include <algorithm>

#include "bitmap/pxgdiplus.h"
#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

int ResolvePosition(int position, int imageSide, int textSide) {
    switch (position) {
    case TPixolanProc::NearStart:
        return imageSide / 20;
    case TPixolanProc::Centered:
        return (imageSide - textSide) / 2;
    case TPixolanProc::NearEnd:
        return imageSide - textSide - imageSide / 20;
    case TPixolanProc::AtEnd:
        return imageSide - textSide;
    default:
        return position;
    }
}

TPoint ResolvePosition(TPoint position, const TPXBitmap& image, TSize text) {
    return {ResolvePosition(position.X, image.Width(), text.Width),
            ResolvePosition(position.Y, image.Height(), text.Height)};
}

int SaturatedSum(int64_t a, int64_t b) {
    return int(std::clamp<int64_t>(a + b, INT32_MIN, INT32_MAX));
}

// A canvas for measuring. The image's own canvas would move its pixels, and convert formats that it can't
// draw on.
struct TMeasuringCanvas {
    TBitmap Bitmap{1, 1, pf24bit};
    TPXCanvas Canvas{Bitmap.Canvas()};
};

// Returns a canvas whose drawing reaches the image when it is destroyed, or nullptr if the region lies
// outside the image. If the image's format holds more than a canvas, only the text is laid over the image;
// all other pixels stay unchanged.
std::unique_ptr<TPXCanvas> CanvasOver(TPXBitmap& image, const TRect& region, bool antiAlias) {
    const TRect area = ClipToBitmap(region, image);
    if (area.IsEmpty())
        return nullptr;
    if (image.PixelFormat() == px8p && image.HasAlphaChannel(true))
        image.SetPixelFormat(px24RGB); // single pixels can't be laid over a palette
    const bool isOverlay = image.HasAlphaChannel(true) || image.BitCount() > 24 ||
                           image.PixelFormat() == px16g || image.PixelFormat() == pxCIELab;
    auto canvas = image.CreateROICanvas({area.Left, area.Top, area.Right - 1, area.Bottom - 1}, antiAlias,
                                        true, isOverlay);
    canvas->SetCompositingMode(pxCompositingModeSourceOver); // the text lies on its frame
    return canvas;
}

}

// ---- Plain text ----

TRect TPixolanProc::PaintText(TPoint position, TSize box, const QString& text, const TFont& font, int angle,
                              bool antiAlias, bool autoEnlarge, bool measureOnly) {
    TMeasuringCanvas measuring;
    measuring.Canvas.Font() = font;
    const TSize upright = measuring.Canvas.MeasureText(text);
    const TSize size =
        angle == 0 ? upright : CalcRotatedRectExtent({0, 0, upright.Width, upright.Height}, angle);
    auto boundsIn = [&](const TPXBitmap& image) {
        const auto [x, y] = ResolvePosition(position, image, size);
        return TRect{x, y, SaturatedSum(x, size.Width), SaturatedSum(y, size.Height)};
    };
    TRect bounds;
    if (measureOnly) {
        TAnalysis analysis = BeginWholeImageAnalysis({});
        bounds = boundsIn(analysis.Bitmap());
        analysis.Commit();
        return bounds;
    }
    ProcessWholeImage({}, PXMsg_InsertText, pxopTextOut, [&](TPXBitmap& image) {
        bounds = boundsIn(image);
        const int x = bounds.Left, y = bounds.Top, width = image.Width(), height = image.Height();
        // The image never shrinks, even if the text begins left of it or above it.
        if (autoEnlarge && (bounds.Right > width || bounds.Bottom > height))
            image.Resize(std::max(width, SaturatedSum(std::max(width, size.Width), x)),
                         std::max(height, SaturatedSum(std::max(height, size.Height), y)), Background(),
                         image.HasAlphaChannel() && !image.IsEmpty() ? image.Alpha(0, 0) : 255);
        const bool hasBox = box.Width != 0 || box.Height != 0;
        // Slanted letters reach beyond the measured size, and a box may wrap the text to any height.
        const int left = SaturatedSum(x, -upright.Height), top = SaturatedSum(y, -upright.Height);
        const TRect reach = hasBox ? TRect{left, top, INT32_MAX, INT32_MAX}
                                   : TRect{left, top, SaturatedSum(bounds.Right, upright.Height),
                                           SaturatedSum(bounds.Bottom, upright.Height)};
        const auto canvas = CanvasOver(image, reach, antiAlias);
        if (!canvas)
            return;
        if (!antiAlias)
            canvas->SetTextRendering(pxtrTextRenderingHintSingleBitPerPixel);
        canvas->Brush().SetColor(font.Color());
        canvas->Font() = font;
        if (hasBox)
            canvas->DrawText(text, {x, y, SaturatedSum(x, box.Width), SaturatedSum(y, box.Height)}, -angle,
                             pxjLeft);
        else
            canvas->DrawText(text, x, y, -angle, pxjLeft);
    });
    return bounds;
}

TFont TPixolanProc::CanvasFontWith(const QString& name, int size, TColor color, TFontStyles style) {
    CheckActiveLayerBitmap();
    TFont font = fPXBitmap->Location() == pxTBitmap ? fPXBitmap->Canvas().Font() : TFont();
    if (!name.isEmpty())
        font.SetName(name);
    if (size >= 1)
        font.SetSize(size);
    font.SetColor(color);
    font.SetStyle(style);
    return font;
}

TRect TPixolanProc::TextOut(int x, int y, const QString& text, const TFont& font, int angle, bool antiAlias,
                            bool autoEnlarge, bool measureOnly) {
    return PaintText({x, y}, {}, text, font, angle, antiAlias, autoEnlarge, measureOnly);
}

TRect TPixolanProc::TextOut(const TRect& rect, const QString& text, const TFont& font, int angle,
                            bool measureOnly) {
    return PaintText({rect.Left, rect.Top}, {rect.Width(), rect.Height()}, text, font, angle, false, false,
                     measureOnly);
}

TRect TPixolanProc::TextOut(int x, int y, const QString& text, const QString& fontName, int fontSize,
                            TColor fontColor, TFontStyles style, int angle, bool antiAlias, bool autoEnlarge,
                            bool measureOnly) {
    return TextOut(x, y, text, CanvasFontWith(fontName, fontSize, fontColor, style), angle, antiAlias,
                   autoEnlarge, measureOnly);
}

TRect TPixolanProc::TextOut(const TRect& rect, const QString& text, const QString& fontName, int fontSize,
                            TColor fontColor, TFontStyles style, int angle, bool measureOnly) {
    return TextOut(rect, text, CanvasFontWith(fontName, fontSize, fontColor, style), angle, measureOnly);
}

// ---- Styled text ----

static TPXTextStyle CanvasStyleOf(const TPixolanProc::TTextStyle& style, const TFont& font, int angle,
                                  double margin) {
    TPXTextStyle drawn;
    drawn.Font = &font;
    drawn.Align = style.Align;
    drawn.Layout = style.Layout;
    drawn.Angle = angle;
    drawn.Overflow = style.AutoShrink ? pxoShrink : pxoTruncate;
    drawn.WordWrap = style.WordWrap;
    drawn.HorzMargin = drawn.VertMargin = margin;
    drawn.OffsetY = style.VertOffset;
    drawn.Styling.SetBorderWidth(style.BorderWidth);
    drawn.Styling.BorderColor = style.BorderColor;
    drawn.Styling.FillTransparency1 = style.FillTransparency1;
    drawn.Styling.FillTransparency2 = style.FillTransparency2;
    drawn.Styling.FillColor2 = style.FillColor2;
    drawn.Styling.FillGradient = style.FillGradient;
    return drawn;
}

static TPXFrameStyle CanvasStyleOf(const TPixolanProc::TTextFrame& frame) {
    TPXFrameStyle drawn;
    drawn.Shape = frame.Shape;
    drawn.Border.Color = frame.BorderColor;
    drawn.Border.Width = frame.Width;
    drawn.Fill = {frame.FillColor, frame.FillColor2, frame.FillGradient};
    return drawn;
}

TSize TPixolanProc::TextOutEx(int x, int y, int width, int height, const QString& text, const TFont& font,
                              int angle, const TTextStyle& style, const TTextFrame& frame,
                              bool calculateOnly) {
    const TPXTextStyle textStyle = CanvasStyleOf(style, font, angle, frame.Margin);
    const TPXFrameStyle frameStyle = CanvasStyleOf(frame);
    TSize size = TMeasuringCanvas().Canvas.AdvancedDrawText(0, 0, width, height, text, textStyle, frameStyle,
                                                            style.AntiAlias, true);
    if (calculateOnly) {
        BeginWholeImageAnalysis({}).Commit();
        return size;
    }
    ProcessWholeImage({}, PXMsg_InsertText, pxopTextOut, [&](TPXBitmap& image) {
        const auto [left, top] = ResolvePosition({x, y}, image, size);
        if (const auto canvas = CanvasOver(image, WholeBitmap(image), style.AntiAlias))
            size = canvas->AdvancedDrawText(left, top, width, height, text, textStyle, frameStyle,
                                            style.AntiAlias);
    });
    return size;
}

TSize TPixolanProc::TextOutEx(int x, int y, int width, int height, const QString& text, const TFont& font,
                              int angle, const TTextStyle& style, bool calculateOnly) {
    return TextOutEx(x, y, width, height, text, font, angle, style, TTextFrame(), calculateOnly);
}

}
