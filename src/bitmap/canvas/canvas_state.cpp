// The state of a smooth canvas, and where its drawing lands.
#include <cmath>

#include "bitmap/canvas/smooth_painting.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "platform/events.h"

namespace pixolan {

namespace {

bool IsSmooth(TPXCanvasSmoothingMode mode) {
    return mode == pxsmBestRenderingQuality || mode == pxsmAntialias || mode == pxsmAntialias8x8;
}

// Returns the pixels that a figure may touch: a pen adds half its width, and more at mitred corners.
QRect AreaOf(TPXCanvas& canvas, const QRectF& figure) {
    if (figure.isNull())
        return {};
    const TPXPen& pen = canvas.Pen();
    // A mitred corner can stick out by several pen widths, so a pen of width 4 adds 4 * 5 + 2 = 22
    // on each side, but with round joins only 4 + 2 = 6. An invisible pen still leaves 2.
    double margin = !pen.IsVisible() ? 2 : pen.Width() * (pen.LineJoin() == pxljRound ? 1 : 5) + 2;
    // A figure given from right to left has a negative width, and without normalizing, the margins
    // would shrink it.
    return figure.normalized().adjusted(-margin, -margin, margin, margin).toAlignedRect();
}

}

// Points go through the canvas's own transform first, then the saved one. Translate also moves
// fCanvas, but the saved transform is used here, so that shift isn't counted twice.
TCanvas::TState TSmoothPainting::StateOf(const TPXCanvas& canvas) {
    TCanvas::TState state{canvas.fCanvas.Clip(), canvas.fTransform * canvas.fSavedState.transform};
    if (canvas.fClip)
        state.clip = state.clip ? *state.clip & *canvas.fClip : *canvas.fClip;
    return state;
}

TSmoothPainting::TSmoothPainting(TPXCanvas& canvas, const QRectF& area)
    : fPainting(canvas.fCanvas, StateOf(canvas), AreaOf(canvas, area),
                IsSmooth(canvas.fSmoothingMode) && canvas.fCompositingMode == pxCompositingModeSourceOver
                    ? TPainting::TWay::Blended
                    : TPainting::TWay::Direct),
      fIsShifted(IsSmooth(canvas.fSmoothingMode)) {
    if (fIsShifted) {
        fPainting->setRenderHint(QPainter::Antialiasing);
        // Multiplied on the right, the shift is half a device pixel at any zoom or angle, so whole
        // device coordinates fall on pixel centres.
        fPainting->setTransform(fPainting->transform() * QTransform::fromTranslate(0.5, 0.5));
    }
    if (canvas.fCompositingMode == pxCompositingModeSourceCopy)
        fPainting->setCompositionMode(QPainter::CompositionMode_Source);
}

// Takes the half-pixel shift back. The flag makes a second call, or a call on a painting that was
// never shifted, do nothing.
void TSmoothPainting::UsePixelCorners() {
    if (fIsShifted)
        fPainting->setTransform(fPainting->transform() * QTransform::fromTranslate(-0.5, -0.5));
    fIsShifted = false;
}

TPXCanvas::TPXCanvas(TCanvas& canvas, bool antiAlias, bool useGDIPlus)
    : fCanvas(canvas), fSavedState(canvas.SaveState()), fPen(&canvas.Pen()), fBrush(&canvas.Brush()),
      fPenPos(canvas.PenPos()), fUseGDIPlus(useGDIPlus && PXGlobalSettings().UseGDIPlus()),
      fSmoothingMode(antiAlias && fUseGDIPlus ? pxsmBestRenderingQuality : pxsmBestPerformance),
      fTextRendering(antiAlias ? pxtrTextRenderingHintAntiAlias : pxtrTextRenderingHintSystemDefault) {}

TPXCanvas::~TPXCanvas() {
    // Handlers run before the state is restored, so they still see the canvas as the drawing left
    // it.
    CallHandler(OnDestroy);
    fCanvas.RestoreState(fSavedState);
}

void TPXCanvas::RequireGDIPlus() const {
    if (!fUseGDIPlus)
        throw EPXException("Method requires GDI+");
}

void TPXCanvas::SetCompositingMode(TPXCanvasCompositingMode mode, TPXCanvasCompositingQuality /*quality*/) {
    fCompositingMode = mode;
}

int TPXCanvas::CanvasWidth() const {
    return fOwner ? fOwner->Width() : -1;
}

int TPXCanvas::CanvasHeight() const {
    return fOwner ? fOwner->Height() : -1;
}

void TPXCanvas::SetClipRect(const TRect& rect) {
    // The clip is kept in device pixels, so later transforms don't move it. It replaces the
    // previous clip; a caller who wants the overlap must intersect the two.
    fClip = QRegion((fTransform * fSavedState.transform).mapToPolygon(rect.ToQt()));
}

void TPXCanvas::Translate(double dx, double dy) {
    fTransform.translate(dx, dy);
    // The plain canvas moves by whole pixels, truncated towards zero: 2.7 becomes 2, while
    // fTransform keeps 2.7.
    fCanvas.Translate(int(dx), int(dy));
}

void TPXCanvas::Rotate(double angle) {
    RequireGDIPlus();
    fTransform.rotate(angle);
}

void TPXCanvas::MatrixTransform(const TAffineMatrix& matrix) {
    RequireGDIPlus();
    // Replaces earlier translations and rotations instead of adding to them.
    fTransform = QTransform(matrix.M11, matrix.M12, matrix.M21, matrix.M22, matrix.Dx, matrix.Dy);
}

void TPXCanvas::ResetTransform() {
    fTransform = {};
    fCanvas.SetTransform(fSavedState.transform);
}

void TPXCanvas::SetPenPos(TPoint position) {
    fPenPos = position;
    fCanvas.MoveTo(position.X, position.Y);
}

}
