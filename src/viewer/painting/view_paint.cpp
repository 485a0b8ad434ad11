// Painting the window: the back buffer, and what is drawn over it.
#include <algorithm>

#include <QTimer>

#include "bitmap/pxgdiplus.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "platform/graphics/bitmap.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/painting/background.h"
#include "viewer/painting/paused_painting.h"
#include "viewer/painting/shading.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"

namespace pixolan {

// Brings the picture to the window and draws over it what must not stay in the back buffer. Paint
// calls PaintImage, which passes the area to repaint to PaintRect. That renders into the back
// buffer through PaintToEx if the buffer is out of date or a pause left it unfinished, and then
// copies it to the window. Guide lines, snap points and the zone cursor go straight onto the
// window afterwards. fUpdateBackBuffer and fPausedPainting together decide whether layers are
// rendered again or the stored pixels suffice. DrawTo finishes a paused painting before it copies
// the picture's part of the same buffer.
TBitmap& TPixolanView::BackBuffer() {
    return fBackBuffer->VclBitmap();
}

void TPixolanView::Paint() {
    const TSize client = ClientSize();
    if (client.Width <= 0 || client.Height <= 0 || PaintTransitionFrame())
        return;
    // When a handler throws, a part of the picture is missing, but the texts below are still drawn.
    try {
        // Each move of the mouse repaints the rulers. The picture needn't be painted for that.
        const std::optional<QRegion>& clip = Canvas().Clip();
        if (!clip || clip->intersects(AreaInsideRulers().ToQt())) {
            if (fLockPaint == 0)
                PaintImage();
            fFullUpdateRequest = false;
        }
        DrawSelectionOutline();
        Fire(OnPaint, *this);
    } catch (const EControlDestroyed&) {
        // The view must not be touched once it is destroyed, so this exception skips the rest of
        // Paint, while others are swallowed.
        throw;
    } catch (...) {
    }
    // The larger of two rulers sets the distance, so that a text in the corner clears both: with a
    // left ruler of 20 and a top one of 30 it is 30 plus the margin.
    const TEdges rulers = RulerAreas();
    PaintDebugInfo(std::max(rulers.Left, rulers.Top) + fOuterMargin);
    PaintVersionText(std::max(rulers.Right, rulers.Bottom) + fOuterMargin);
    if (fLockPaint == 0)
        fRulerParams->Paint(Canvas());
    if (!fInteractionHint.isEmpty() && EnableInteractionHints) {
        Canvas().Font() = GetScaledDialogFont(this);
        DrawViewHintBox(Canvas(), InteractionHintBox(), fInteractionHint);
    }
    // The handler of the cursor may destroy the view, which Qt needs until it has been painted.
    if (AutoCursors && std::exchange(fFirstTimeSetCursor, false))
        QTimer::singleShot(0, this, [this] { SetCursor(fCursor); });
    // The first drag writes sizes beside the mouse: their fonts are loaded now, once for all views.
    static bool areFontsReady = false;
    if (!std::exchange(areFontsReady, true))
        QTimer::singleShot(0, this, [this] { WarmUpCanvasText(Canvas()); });
}

void TPixolanView::PaintImage() {
    const TRect client = ClientRect();
    {
        // Each move of the mouse invalidates the rulers too. The clip keeps them from enlarging the box to
        // paint.
        const TControlScope restore =
            AtEnd([this, state = Canvas().SaveState()] { Canvas().RestoreState(state); });
        Canvas().IntersectClip(AreaInsideRulers());
        // A pending full update takes the client area instead of the clip; either way the rulers
        // are cut off.
        PaintRect(Intersection(fFullUpdateRequest ? client : Canvas().ClipRect(), AreaInsideRulers()));
    }
    // pxdgPixelGrid ends in the default branch, because PaintPixelGrid draws that grid into the
    // back buffer.
    switch (EffectiveGridKind()) {
    case pxdgGuideLines:
        PaintGuideLines();
        break;
    case pxdgRulerGuides:
        fRulerParams->PaintRulerGuides(Canvas());
        break;
    case pxdgSnapPoints:
        PaintSnapPoints();
        break;
    default:
        break;
    }
    if (fCurrZoneCursor.Shape != pxcsDefault) {
        // A custom cursor has its own size and no cross hair. The circle passed for it shows when
        // it has no bitmap.
        const bool custom = fCurrZoneCursor.Shape == pxcsCustom;
        const TSize size = custom ? fCurrZoneCursor.Size : ZoneCursorOnScreen();
        fLastZoneCursorRect = PaintZoneCursor(Canvas(), custom ? pxcsCircle : fCurrZoneCursor.Shape,
                                              MousePos(), size, !custom, fCurrZoneCursor.Bitmap.get());
    }
    Fire(OnDrawCanvas, *this, Canvas(), client);
    PaintNavigatorFrame();
}

// Brings the back buffer up to date where needed, then shows `rect` of it. The size is checked
// before the tools get the buffer, as a new allocation loses the old pixels.
void TPixolanView::PaintRect(const TRect& rect) {
    if (fInteractionList.NeedBackBufferUpdate())
        fUpdateBackBuffer = true;
    const TSize client = ClientSize();
    if (fBackBuffer->Width() != client.Width || fBackBuffer->Height() != client.Height) {
        fBackBuffer->Allocate(client.Width, client.Height, px24RGB);
        fUpdateBackBuffer = true;
    }
    fInteractionList.BeforePaintBackBuffer(*fBackBuffer);
    if (fUpdateBackBuffer)
        fPausedPainting.reset(); // its area is invalid, and thus in `rect`
    if (fUpdateBackBuffer || fPausedPainting) {
        // A continued painting must cover the area with which it began, even if the window now
        // asks for a smaller part.
        const TRect area = fPausedPainting ? fPausedPainting->Area : rect;
        const TControlScope limit = LimitedTo(fBackBuffer->Canvas(), &area);
        // Small parts are painted well at once, so that they don't stand out.
        const bool isWhole = area == AreaInsideRulers();
        // This is decided when a whole painting begins and kept while it is continued, so that
        // FilterOf treats the layers of all its passes alike.
        if (isWhole && !fPausedPainting)
            fLacksZoomFilter = fActiveZoomFilter != fZoomFilter;
        PaintToEx(*fBackBuffer, &area, true, true);
        if (isWhole)
            fIsPaintedInHaste = DrawsInHaste();
        // These go over the buffer after each pass. They don't pile up, since a continued painting
        // first restores the copy that PausePainting took before them.
        PaintVideo();
        Fire(OnDrawBackBuffer, *this);
        fLayerMouse->PaintRubberBand(*fBackBuffer);
        // This is cleared after a paused pass too: fPausedPainting alone then brings the next call
        // back into this block.
        fUpdateBackBuffer = false;
    }
    fInteractionList.PaintBackBuffer(*fBackBuffer);
    // A tool that returns true here has shown the rectangle itself, and the copy would cover its
    // work.
    if (!fInteractionList.PaintRectExclusive(rect))
        CopyFrom(BackBuffer(), rect);
    DrawRubberBand();
    fInteractionList.PaintRect(rect);
}

void TPixolanView::FinishPainting() {
    // A negative limit turns pauses off in PaintToEx, so the single PaintRect below gets through
    // the remaining layers. The old limit returns at the end of the scope.
    const TControlScope noPauses = Temporarily(LongestPainting, -1);
    if (fPausedPainting)
        PaintRect(AreaInsideRulers());
}

void TPixolanView::DrawTo(TCanvas& canvas) {
    FinishPainting();
    canvas.CopyRect({0, 0, fRW, fRH}, BackBuffer().Canvas(), Bounds(fOffX, fOffY, fRW, fRH));
}

void TPixolanView::DrawTo(TPXBitmap& dest) {
    FinishPainting();
    dest.Allocate(fRW, fRH, px24RGB);
    fBackBuffer->CopyRectTo(dest, fOffX, fOffY, 0, 0, fRW, fRH);
}

TRect TPixolanView::InteractionHintBox() {
    if (fInteractionHint.isEmpty())
        return {};
    // The box depends on the size of the text, so the font must be set before measuring, and be
    // the one with which Paint draws the hint.
    Canvas().Font() = GetScaledDialogFont(this);
    return ViewHintBox(Canvas(), {fInteractionHintPlace.X, fInteractionHintPlace.Y},
                       fInteractionHintPlace.Alignment, fInteractionHint, fInteractionHintPlace.MinText);
}

// Grids

TPXGridKind TPixolanView::EffectiveGridKind() const {
    // An explicit choice wins. Otherwise it is enough that one of the two zooms reaches the limit
    // for the pixel grid; below it, the guides depend on whether rulers are shown.
    if (fDisplayGridKind != pxdgAuto)
        return fDisplayGridKind;
    const int least = PXGlobalSettings().MinZoomDisplayGrid();
    if (fZoomX >= least || fZoomY >= least)
        return pxdgPixelGrid;
    return fShowRulers.IsEmpty() ? pxdgGuideLines : pxdgRulerGuides;
}

void TPixolanView::SetDisplayGridKind(TPXGridKind kind) {
    fDisplayGridKind = kind;
    ComponentStuffChanged();
}

void TPixolanView::SetDisplayGridLyr(int layer) {
    fDisplayGridLyr = layer;
    ComponentStuffChanged();
}

TPen TPixolanView::GridPen(int line) {
    TPXGlobalSettings& settings = PXGlobalSettings();
    TPen pen = settings.GridPen();
    if (settings.GridMajorStep() > 1 && line % settings.GridMajorStep() == 0)
        pen.SetMode(pen.Mode() == pmCopy ? pmNotCopy : pmCopy);
    return pen;
}

void TPixolanView::PaintGuideLines() {
    // Besides leaving nothing to draw, a height of zero would be a divisor below.
    if (fExtX <= 0 || fExtY <= 0)
        return;
    const TSize client = ClientSize();
    const int wanted = PXGlobalSettings().GuidelineCount();
    // The wanted count is meant for a picture that fills the window, and shrinks or grows with it.
    // With 3 wanted and picture and window both 800 x 400, across and down are 3; the wide window
    // then makes 3 * 800 / 400 = 6 vertical lines beside 3 horizontal ones.
    const int across = RoundCoordinate(double(wanted) * fExtX / client.Width);
    const int down = RoundCoordinate(double(wanted) * fExtY / client.Height);
    int vertical = std::max({across, down, 1});
    if (client.Width >= client.Height)
        vertical = RoundCoordinate(double(vertical) * fExtX / fExtY);
    const int horizontal = std::max(down, 1);
    TCanvas& canvas = Canvas();
    for (int i = 1; i <= vertical; ++i) {
        canvas.Pen() = GridPen(i);
        // Dividing by one more than the count keeps the lines off the edges: 3 lines over a length
        // of 400 lie at 100, 200 and 300.
        const int x = fOffX + RoundCoordinate(double(fExtX) / (vertical + 1) * i);
        canvas.MoveTo(x, fOffY);
        canvas.LineTo(x, fOffY + fExtY);
    }
    for (int i = 1; i <= horizontal; ++i) {
        canvas.Pen() = GridPen(i);
        const int y = fOffY + RoundCoordinate(double(fExtY) / (horizontal + 1) * i);
        canvas.MoveTo(fOffX, y);
        canvas.LineTo(fOffX + fExtX, y);
    }
}

void TPixolanView::PaintSnapPoints() {
    const int step = LayersSnapDist;
    // Points closer than 5 pixels would hide the picture.
    if (step < 5)
        return;
    const TPXLayer& background = *fLayers.front();
    const int border = background.BorderColor() == clNone ? 0 : background.BorderWidth();
    TCanvas& canvas = Canvas();
    canvas.Pen() = PXGlobalSettings().GridPen();
    // The points lie on multiples of the step in window coordinates, not counted from the
    // picture's corner. With a step of 10, an offset of 25 and a border of 3, the first column is
    // 28 / 10 + 1 = 3, thus x = 30.
    for (int column = (border + fOffX) / step + 1; column <= (fOffX + fExtX) / step; ++column)
        for (int row = (border + fOffY) / step + 1; row <= (fOffY + fExtY) / step; ++row) {
            canvas.MoveTo(column * step, row * step);
            canvas.LineTo(column * step + 1, row * step + 1);
        }
}

// Zone cursor

TRect TPixolanView::PaintZoneCursor(TCanvas& canvas, TPXCursorShape shape, TPoint center, TSize size,
                                    bool crossHair, TPXBitmap* cursorBitmap) {
    if (shape == pxcsDefault || !ClientRect().Contains(center))
        return {};
    const int halfWidth = size.Width / 2;
    const int halfHeight = size.Height / 2;
    // The added 1 makes up for the excluded right and bottom edge: a size of 10 around 50 gives 46
    // to 55, whose pixels 46 to 54 lie evenly about the centre.
    TRect box{center.X - halfWidth + 1, center.Y - halfHeight + 1, center.X + halfWidth,
              center.Y + halfHeight};
    const TPen pen = canvas.Pen();
    const TBrush brush = canvas.Brush();
    const TCanvas::TState state = canvas.SaveState();
    canvas.IntersectClip(AreaInsideRulers());
    canvas.Pen() = {};
    // This mode mixes the pen with the inverse of what lies below, so the outline adapts to the
    // picture.
    canvas.Pen().SetMode(pmMergePenNot);
    canvas.Brush().SetStyle(bsClear);
    if (cursorBitmap) {
        cursorBitmap->RenderToCanvasWithAlpha(canvas, {box.Left, box.Top, box.Width(), box.Height()},
                                              {0, 0, cursorBitmap->Width(), cursorBitmap->Height()});
    } else if (size.Width > 5 && size.Height > 5) {
        const int corner = std::min(box.Width(), box.Height()) / 3;
        if (shape == pxcsCircle)
            canvas.Ellipse(box);
        else if (shape == pxcsRoundRect)
            canvas.RoundRect(box, corner, corner);
        else
            canvas.Rectangle(box);
    }
    if (crossHair) {
        const int smallest = std::min(size.Width, size.Height);
        // From a size of 24 on, the arms end 4 pixels inside the shape, but are at most 13 long:
        // 24 gives 8, and 40 gives 13. In smaller shapes they are 13 and stick out.
        const int arm = smallest >= 24 ? std::min(std::min(halfWidth, halfHeight) - 4, 13) : 13;
        const auto [x, y] = center;
        canvas.MoveTo(x - arm, y);
        canvas.LineTo(x + arm, y);
        canvas.MoveTo(x, y - arm);
        canvas.LineTo(x, y + arm);
        // The arms may reach beyond the shape, and the returned box must include them, as
        // PaintImage keeps it as the place of the cursor.
        box = {std::min(box.Left, x - arm), std::min(box.Top, y - arm), std::max(box.Right, x + arm),
               std::max(box.Bottom, y + arm)};
    }
    canvas.RestoreState(state);
    canvas.Pen() = pen;
    canvas.Brush() = brush;
    const int grow = fMouseInteractGeneral.Has(miCloneTool) ? 12 : cursorBitmap ? 5 : 0;
    return Inflated(box, grow);
}

}
