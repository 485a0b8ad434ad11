/*
 * Draws layers whose picture is made anew for each size, and passes on their changes. A rendering
 * settles the layer first, prepares bitmap and canvas in BeginRendering, lets the kind's Draw
 * paint, and completes the pixels in EndRendering. The modes that only measure call Draw too, but
 * on a temporary canvas, and leave the destination alone. Changes of font and styling lead to
 * Reshaped. The helpers at the end turn fields of the layer into styles, points and outlines.
 */
#include "layers/kinds/vector_layer.h"

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/geometry/fitting.h"
#include "layers/kinds/point_runs.h"
#include "layers/model/layer_limits.h"

namespace pixolan {

namespace {

// Keeps the object, so that pointers to it stay valid.
void EnsureLayerBitmap(std::unique_ptr<TPXBitmap>& bitmap, int width, int height, TPXPixelFormat format) {
    if (!bitmap)
        bitmap = std::make_unique<TPXBitmap>();
    bitmap->FreeImage();
    bitmap->SetLocation(pxTBitmap);
    // A failed allocation raises, so callers can draw without checking the bitmap.
    if (!bitmap->Allocate(width, height, format))
        throw std::bad_alloc();
}

}

void EnsureLayerBitmap24(std::unique_ptr<TPXBitmap>& bitmap, int width, int height, TColor fill) {
    EnsureLayerBitmap(bitmap, width, height, px24RGB);
    bitmap->Fill(fill);
}

void EnsureLayerBitmap32(std::unique_ptr<TPXBitmap>& bitmap, int width, int height) {
    EnsureLayerBitmap(bitmap, width, height, px32RGB);
    for (int y = 0; y < height; ++y)
        std::fill_n(bitmap->Row<uint32_t>(y), width, qRgba(255, 255, 255, 0));
    bitmap->SetAlphaLocation(iaRGBA);
}

// Creation and changes

TPXVectorLayer::TPXVectorLayer(TPXLayerHost* owner, TPXLayerKind kind) : TPXLayer(owner) {
    fKind = kind;
}

void TPXVectorLayer::Initialize() {
    // Setting the defaults must not count as a change. The handlers below test the same flag at
    // each call, so later code can silence them in this way, too.
    const TTemporarily silence(fUpdating, true);
    SetDefaults();
    if (!fFont)
        return;
    // The handlers hold a plain pointer to the layer, so font and styling must not report changes
    // after it is gone.
    fFont->OnChange = fTextStyling->OnSizeChange = [this] {
        if (!fUpdating)
            Reshaped();
    };
}

void TPXVectorLayer::Reshaped() {
    // Comes first, so that the kind can adapt its box before the change is reported.
    ContentChanged();
    LayerChanged(true, true);
}

void TPXVectorLayer::Update(bool forceUpdate) {
    if (forceUpdate)
        Reshaped();
    Settle();
}

// Rendering

void TPXVectorLayer::CopyToBitmap(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool enableAlpha,
                                  bool useDisplayAR) {
    // Only in a window, some parts keep their size at each zoom.
    const TTemporarily unlocked(fScaleLocking, TPXScaleLocking());
    // With the locking cleared, BorderStyle lets the border width scale with the copy. A layer
    // without an owner is drawn in full quality.
    RenderLayer(dest, width, height, fOwner && fOwner->LayersFastOutput(), enableAlpha, useDisplayAR,
                pxlrCopy);
}

void TPXVectorLayer::RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                                 bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) {
    // Has to come before Width and Height are read below, as settling may still change them.
    Update(false);
    // These modes draw at the unzoomed size to calculate the points. `dest` isn't touched and may
    // stay null.
    if (mode == pxlrMeasureText || mode == pxlrGeometryOnly) {
        Measure([this](TPXCanvas& canvas) {
            Draw(canvas, Bounds(0, 0, Width(), Height()),
                 {.Mode = pxdmCalculate, .DrawnPoints = fDrawnPoints.get()});
        });
        return;
    }
    const TRendering rendering = BeginRendering(dest, {width, height}, {Width(), Height()}, fastDrawing,
                                                enableAlpha, useDisplayAR, mode);
    Draw(rendering.Canvas, rendering.Box, rendering.Drawing);
    EndRendering(*dest, enableAlpha);
    DoBeforeDrawLayer(*dest);
}

TPXVectorLayer::TRendering TPXVectorLayer::BeginRendering(std::unique_ptr<TPXBitmap>& dest, TSize size,
                                                          TSize unzoomed, bool fastDrawing, bool enableAlpha,
                                                          bool useDisplayAR, TPXLayerRenderMode mode) {
    // A size below 1 stands for the layer's own size, in each direction separately.
    if (size.Width < 1)
        size.Width = unzoomed.Width;
    if (size.Height < 1)
        size.Height = unzoomed.Height;
    // The bitmap holds only the drawn part, but the canvas is shifted so that Draw can use the
    // coordinates of the whole figure. If the part begins at (100, 50), that point lands on pixel
    // (0, 0).
    const TRect part = fDrawnPart.IsEmpty() ? Bounds(0, 0, size.Width, size.Height) : fDrawnPart;
    if (enableAlpha)
        EnsureLayerBitmap32(dest, part.Width(), part.Height());
    else
        EnsureLayerBitmap24(dest, part.Width(), part.Height(), clWhite);
    TPXCanvas& canvas = dest->PXCanvas();
    canvas.Translate(-part.Left, -part.Top);
    canvas.SetCompositingMode(pxCompositingModeSourceOver);

    TRect box = Bounds(0, 0, size.Width, size.Height);
    if (useDisplayAR) {
        box = CalcFitRectInBox(unzoomed, box, {.CenterH = true, .CenterV = true});
        // A very flat or narrow layer could be rounded to nothing when it is fitted in.
        box = Bounds(box.Left, box.Top, std::max(box.Width(), 1), std::max(box.Height(), 1));
    }
    // The zoom follows the fitted box, not the requested size: a layer of 200 x 100 fitted into
    // 300 x 300 gets a box of 300 x 150 and a zoom of 1.5 both ways. Fast drawing gives up smooth
    // shapes, but text stays smooth.
    TPXDrawing drawing{.ZoomX = double(box.Width()) / unzoomed.Width,
                       .ZoomY = double(box.Height()) / unzoomed.Height,
                       .AntiAlias = fAntiAlias && !fastDrawing,
                       .AntiAliasText = fAntiAlias};
    // A copy must not change what the layer knows about its place on the screen.
    if (mode == pxlrPaint) {
        drawing.Mode = pxdmDrawAndKeep;
        drawing.CachedPoints = fCachedShapePoints.get();
        drawing.DrawnPoints = fDrawnPoints.get();
    }
    // The result refers to the canvas inside `dest`, so that bitmap must outlive it.
    return {canvas, box, drawing, size};
}

void TPXVectorLayer::EndRendering(TPXBitmap& dest, bool enableAlpha) {
    // Takes back the shift for the drawn part. Whatever draws on the bitmap afterwards counts from
    // its own corner.
    dest.PXCanvas().ResetTransform();
    if (enableAlpha)
        dest.SynchronizeRGBA(true, true);
}

void TPXVectorLayer::Measure(const std::function<void(TPXCanvas&)>& work) {
    // Bitmap and canvas end with this call, so `work` must not keep a reference to the canvas.
    TBitmap surface;
    TPXCanvas canvas(surface.Canvas());
    work(canvas);
}

// Styles

TPXLineStyle TPXVectorLayer::BorderStyle() const {
    return {.Color = fBorderColor, .Width = fBorderWidth, .ScaleWidth = !fScaleLocking.Has(pxslBorder)};
}

TPXFillStyle TPXVectorLayer::FillStyle() const {
    return {fFillColor, fFillColor2, fFillGradient, fFillOpacity};
}

double TPXVectorLayer::LockedAspectRatio(TPXShape shape) const {
    if (!fAspectRatioLocked)
        return 0;
    // A recorded ratio takes precedence over the one that belongs to the shape.
    return fOriginalAspectRatio != 0 ? fOriginalAspectRatio : GetShapeAspectRatio(shape);
}

bool TPXVectorLayer::HasSolidFill() const {
    // A gradient without a second colour, or between two equal ones, also counts as solid. Opacity
    // plays no part here.
    return fFillColor != clNone &&
           (fFillGradient == gpgNone || fFillColor2 == clNone || fFillColor2 == fFillColor);
}

bool TPXVectorLayer::HasStyledText() const {
    return fTextStyling->IsStyled();
}

// Points

TDPoint TPXVectorLayer::Converted(TDPoint point, const TDRect& box, TPXPointBase from,
                                  TPXPointBase to) const {
    ConvertPointBase(point.X, point.Y, box, from, to);
    return {UsableCoordinate(point.X), UsableCoordinate(point.Y)};
}

TDPoint TPXVectorLayer::SnappedAround(TDPoint point, TDPoint center) const {
    SnapPointToRotateStep(point.X, point.Y, {1000, 1000}, center); // a range whose units are pixels
    return point;
}

TPXLayerOutline TPXVectorLayer::FlippedOutline(TPXLayerOutline outline) const {
    // Flipping is applied to the finished outline, point by point.
    if (fFlip != fdNone)
        ChangeOutline(outline, [this](TDPoint p) { return Flipped(p); });
    return outline;
}

TPXLayerOutline TPXVectorLayer::OutlineOf(const TPXFrameStyle& figure) const {
    return FlippedOutline(ShapeOutline(LayerRect(), figure));
}

void TPXVectorLayer::RaiseIndexError(int index) {
    throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
}

}
