/*
 * Renders single frames of a dissolve between two pictures, or of a pan or zoom across one, and
 * works out the start and end views for the latter. It paints from flattened copies: PrepareBitmap
 * fixes the frame size, and SetFullImage scales the large picture to suit that size and both
 * views, so it has to run second. CreateBitmap turns the progress into a share from 0 to 1 and
 * hands it to Dissolve or PanZoom. It changes nothing in the object, so frames may be requested in
 * any order.
 */
#include "processing/transitions/transitions.h"

#include <algorithm>
#include <cmath>

#include <QPainter>

#include "foundation/geometry/measuring.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

namespace {

double Timed(double t, TPXTransitionTiming timing) {
    switch (timing) {
    case pxttExponential:
        return t * t;
    case pxttLogarithmic:
        return 1 - (1 - t) * (1 - t);
    default:
        return t;
    }
}

// Draws the picture on `background`, in px24RGB.
void Flatten(const TPXBitmap& picture, TSize size, TColor background, TResampleFilter filter,
             TPXBitmap& dest) {
    if (!dest.Allocate(size.Width, size.Height, ColorToRGB(background)))
        throw std::bad_alloc();
    TPXRenderOptions options;
    options.Filter = picture.IsSize(size.Width, size.Height) ? rfNone : filter;
    picture.RenderToTPXBitmap(dest, {0, 0, size.Width, size.Height},
                              {0, 0, picture.Width(), picture.Height()}, options);
}

}

TPXPanZoomRects CalcPanZoomRects(TSize display, TSize image, TPXPanZoomType type, int effectZoom) {
    if (display.Width < 1 || display.Height < 1 || image.Width < 1 || image.Height < 1)
        return {};
    const TSize wide = CalcProportionalFit(display, image);
    // A 400 x 300 display and a 1000 x 600 picture give a wide view of 800 x 600. An `effectZoom`
    // of 25 makes the factor 0.8 and the close view 640 x 480. A negative zoom counts as 0, so the
    // close view isn't larger than the wide one.
    const double factor = 100.0 / (100.0 + std::max(effectZoom, 0));
    const TSize close{std::max(RoundCoordinate(wide.Width * factor), 1),
                      std::max(RoundCoordinate(wide.Height * factor), 1)};
    const auto centred = [&](TSize size) {
        return Bounds((image.Width - size.Width) / 2, (image.Height - size.Height) / 2, size.Width,
                      size.Height);
    };
    if (type != pxpzPan)
        return type == pxpzZoomIn ? TPXPanZoomRects{centred(wide), centred(close)}
                                  : TPXPanZoomRects{centred(close), centred(wide)};
    TPXPanZoomRects rects{centred(close), centred(close)};
    // In the example above, 200 columns and no rows are to spare, so the pan goes across. The
    // centred view begins at 180 and is shifted to 0 for the start and to 360 for the end, where
    // its right side meets 1000.
    const bool across = image.Width - wide.Width >= image.Height - wide.Height;
    const TRect middle = centred(close);
    rects.StartRect.Offset(across ? -middle.Left : 0, across ? 0 : -middle.Top);
    rects.EndRect.Offset(across ? image.Width - middle.Right : 0, across ? 0 : image.Height - middle.Bottom);
    return rects;
}

void TPXTransitionEffects::PrepareBitmap(const TPXBitmap& source, const TPXBitmap& target) {
    const TSize size{source.Width(), source.Height()};
    Flatten(source, size, Background, rfNone, fSource);
    // The target is stretched to the size of the source, whatever its proportions, because
    // Dissolve reads both with the same indexes.
    Flatten(target, size, Background, rfFastLinear, fTarget);
}

QRectF TPXTransitionEffects::RectOrAll(const TRect& rect) const {
    return rect.IsEmpty() ? QRect(0, 0, fFullSize.Width, fFullSize.Height) : rect.ToQt();
}

void TPXTransitionEffects::SetFullImage(const TPXBitmap& image) {
    // This has to be set before RectOrAll is called below, which falls back on it for empty
    // rectangles.
    fFullSize = {image.Width(), image.Height()};
    fFullImage = {};
    if (image.IsEmpty())
        return;
    const QSizeF closest = RectOrAll(StartRect).size().boundedTo(RectOrAll(EndRect).size());
    // Frames of 400 x 300 and a closest view of 640 x 480 need a scale of 0.625, so a picture of
    // 1000 x 600 is kept as 625 x 375. Smaller pictures aren't enlarged here; PanZoom does that
    // while painting.
    const double scale =
        std::min(std::max(fSource.Width() / closest.width(), fSource.Height() / closest.height()), 1.0);
    TPXBitmap reduced;
    Flatten(image,
            {std::max(RoundCoordinate(image.Width() * scale), 1),
             std::max(RoundCoordinate(image.Height() * scale), 1)},
            Background, Params.PanZoomFilter, reduced);
    fFullImage = reduced.VclBitmap().AsImage().convertToFormat(QImage::Format_RGB32);
}

void TPXTransitionEffects::CreateBitmap(float progress, TPXBitmap& dest) const {
    // Progress outside 0 to 100 is held at the ends. NaN fails the comparison and counts as 0.
    const double part = Timed(progress > 0 ? std::min(progress / 100.0, 1.0) : 0, Params.Timing);
    dest.RemoveAlphaChannel();
    if (!dest.Allocate(fSource.Width(), fSource.Height(), px24RGB))
        throw std::bad_alloc();
    // Without a transition the share is 1, which shows the target at any progress.
    if (Transition == pxttPanZoom)
        PanZoom(part, dest);
    else
        Dissolve(Transition == pxttNone ? 1 : part, dest);
}

void TPXTransitionEffects::Dissolve(double part, TPXBitmap& dest) const {
    // Shares are in 1/65536, so 0 and 1 reproduce a picture exactly. A share of 0.25 gives 16384,
    // which mixes 200 and 100 to 175. The largest sum, 255 * 65536 + 32768, fits into 32 bits.
    const uint32_t weight = uint32_t(std::lround(part * 65536));
    const int64_t samples = int64_t(dest.Width()) * 3;
    for (int y = 0; y < dest.Height(); ++y) {
        const uint8_t *from = fSource.Scanline(y), *to = fTarget.Scanline(y);
        uint8_t* mixed = dest.Scanline(y);
        for (int64_t i = 0; i < samples; ++i)
            mixed[i] = uint8_t((from[i] * (65536 - weight) + to[i] * weight + 32768) >> 16);
    }
}

void TPXTransitionEffects::PanZoom(double part, TPXBitmap& dest) const {
    const QRectF start = RectOrAll(StartRect), end = RectOrAll(EndRect);
    QRectF seen(start.topLeft() + (end.topLeft() - start.topLeft()) * part,
                start.size() + (end.size() - start.size()) * part);
    if (Params.PanZoomSmoothing == 0)
        seen = QRect(seen.topLeft().toPoint(), seen.size().toSize());
    QImage frame(dest.Width(), dest.Height(), QImage::Format_RGB32);
    frame.fill(ToQColor(Background));
    // The block ends the painter before the frame is converted, as an image must not change its
    // format while it is being painted on.
    if (!fFullImage.isNull() && !frame.isNull()) {
        QPainter painter(&frame);
        painter.setRenderHint(QPainter::SmoothPixmapTransform,
                              Params.PanZoomSmoothing != 0 || Params.PanZoomFilter != rfNone);
        // Qt would put a picture that is only moved, not scaled, on whole pixels.
        const double neverOne = 1 + 1e-9;
        // Maps the visible part onto the whole frame. The reduced copy is drawn at the full size
        // of the picture, so the views keep their original coordinates. What lies beside the
        // picture keeps the background.
        painter.scale(frame.width() / seen.width() * neverOne, frame.height() / seen.height());
        painter.translate(-seen.topLeft());
        painter.drawImage(RectOrAll({}), fFullImage);
    }
    frame.convertTo(QImage::Format_BGR888);
    for (int y = 0; y < frame.height(); ++y)
        CopyPixels(frame.constScanLine(y), dest.Scanline(y), frame.width(), 24);
}

}
