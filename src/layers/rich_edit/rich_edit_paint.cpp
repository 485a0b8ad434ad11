// Painting and measuring. Both use a copy, as the text in the control has to keep its lines.
#include "layers/pxxRichEdit.h"
#include "layers/rich_text/rich_text.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

namespace {

// Draws the text on canvases and bitmaps and tells how much room it needs. An empty rectangle
// means "from here to the edge": ReachingTo keeps its left and top and takes the given right and
// bottom, so {10, 10, 10, 10} on a bitmap of 200 by 100 becomes {10, 10, 200, 100}. The overloads
// with a margin turn it into a rectangle, those for TBitmap go on to the one for TCanvas, and
// those for TPXBitmap paint into it directly.
TRect ReachingTo(const TRect& rect, int right, int bottom) {
    return rect.IsEmpty() ? TRect{rect.Left, rect.Top, right, bottom} : rect;
}

}

void TPXRichEdit::PaintTo(TCanvas& dest, const TRect& rect, TPXHAlign hAlign, TPXVAlign vAlign, double scaleX,
                          double scaleY, bool allowWrapping) const {
    const TRect box = ReachingTo(rect, contentsRect().width(), contentsRect().height());
    // The box can still be empty, if its left or top lies beyond the edge of the control.
    if (box.IsEmpty())
        return;
    TPainting painter(dest, box.ToQt());
    // Text that is centred or aligned to the right needs a line width, so it always wraps.
    TPXRichText(*fText).Paint(*painter,
                              {box, hAlign, vAlign, scaleX, scaleY, allowWrapping || hAlign != pxhLeft});
}

void TPXRichEdit::PaintTo(TBitmap& bitmap, const TRect& rect, TPXHAlign hAlign, TPXVAlign vAlign,
                          bool paintBackground, double scaleX, double scaleY, bool allowWrapping) const {
    if (paintBackground) {
        bitmap.Canvas().Brush().SetColor(fColor);
        bitmap.Canvas().FillRect(Bounds(0, 0, bitmap.Width(), bitmap.Height()));
    }
    // The rectangle is completed here with the size of the bitmap, because the overload for
    // canvases would complete it with the size of the control.
    if (const TRect box = ReachingTo(rect, bitmap.Width(), bitmap.Height()); !box.IsEmpty())
        PaintTo(bitmap.Canvas(), box, hAlign, vAlign, scaleX, scaleY, allowWrapping);
}

void TPXRichEdit::PaintTo(TBitmap& bitmap, int margin, TPXHAlign hAlign, TPXVAlign vAlign,
                          bool paintBackground, double scaleX, double scaleY, bool allowWrapping) const {
    PaintTo(bitmap, {margin, margin, bitmap.Width() - margin, bitmap.Height() - margin}, hAlign, vAlign,
            paintBackground, scaleX, scaleY, allowWrapping);
}

void TPXRichEdit::PaintTo(TPXBitmap& bitmap, const TRect& rect, TPXHAlign hAlign, TPXVAlign vAlign,
                          bool paintBackground, bool enableAlpha, double scaleX, double scaleY,
                          bool allowWrapping) const {
    // A background replaces all pixels with fColor and leaves no alpha channel, whatever
    // enableAlpha says. With enableAlpha alone, the text goes on a new white bitmap that keeps its
    // channel. With neither, it goes over the existing pixels, whose alpha channel is removed.
    if (paintBackground || enableAlpha)
        bitmap.Assign(TPXBitmap(bitmap.Width(), bitmap.Height(), paintBackground ? fColor : clWhite, 0));
    if (paintBackground || !enableAlpha)
        bitmap.RemoveAlphaChannel();
    TPXRichText(*fText).Paint(bitmap, {ReachingTo(rect, bitmap.Width(), bitmap.Height()), hAlign, vAlign,
                                       scaleX, scaleY, allowWrapping || hAlign != pxhLeft});
}

void TPXRichEdit::PaintTo(TPXBitmap& bitmap, int margin, TPXHAlign hAlign, TPXVAlign vAlign,
                          bool paintBackground, bool enableAlpha, double scaleX, double scaleY,
                          bool allowWrapping) const {
    PaintTo(bitmap, {margin, margin, bitmap.Width() - margin, bitmap.Height() - margin}, hAlign, vAlign,
            paintBackground, enableAlpha, scaleX, scaleY, allowWrapping);
}

TPXRichText TPXRichEdit::UnzoomedText() const {
    return TPXRichText(*fText);
}

TSize TPXRichEdit::TextSize(int maxWidth, bool allowWrapping) const {
    // The width is given in zoomed pixels and measured without zoom. At least 1 is passed on, as 0
    // stands for text that doesn't wrap.
    const int width = maxWidth > 0 && allowWrapping ? std::max(RoundCoordinate(maxWidth / Scale()), 1) : 0;
    const TSize size = GetTextLengthEx() == 0 ? TSize{} : UnzoomedText().TextSize(width);
    const auto zoomed = [&](int length) { return RoundCoordinate(std::ceil(length * Scale())); };
    // Lengths are rounded up so that the last pixel isn't cut off: 101 at a scale of 1.5 is 151.5
    // and becomes 152. The pixel for the caret is added only if no width is given, so empty text
    // is then 1 wide and 0 high.
    return {zoomed(size.Width) + (maxWidth <= 0), zoomed(size.Height)}; // plus the caret
}

int TPXRichEdit::TextWidth(bool) const {
    return TextSize(0, false).Width;
}

int TPXRichEdit::TextHeight(int width) const {
    return TextSize(width, true).Height;
}

}
