// Scrolling and zooming in steps that get smaller.
#include <cmath>

#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr int StepInterval = 30; // milliseconds

// Returns false when the timer was running already.
bool Start(TTimer& timer, std::function<void()> step) {
    if (timer.Enabled())
        return false;
    timer.OnTimer = std::move(step);
    timer.SetInterval(StepInterval);
    timer.SetEnabled(true);
    return true;
}

}

// Fires OnFinishSmoothTask only if the timer was still running, so ending a task twice reports it
// once. The timer stops before the event, so a handler finds the task finished.
void TPixolanView::EndSmoothTask(TPXSmoothTask task) {
    TTimer& timer = task == pxstScroll ? fSmoothScrollTimer : fSmoothZoomTimer;
    if (!timer.Enabled())
        return;
    timer.SetEnabled(false);
    Fire(OnFinishSmoothTask, *this, task);
}

void TPixolanView::SetViewXYSmooth(int x, int y) {
    // Stored before the timer is checked, so a call during a running scroll only changes where the
    // next tick heads.
    fSmoothScrollDest = {x, y};
    if (SmoothScrollValue <= 0)
        SetViewXY(x, y);
    else if (Start(fSmoothScrollTimer, [this] { SmoothScrollStep(); }))
        SmoothScrollStep();
}

void TPixolanView::SmoothScrollStep() {
    const TPoint old{fViewX, fViewY};
    // Covers one part in SmoothScrollValue of what is left: with 4, going from 100 to 200 reaches
    // 125 first. The max keeps a value set to 0 during the scroll from becoming the divisor.
    const auto nearer = [this](double from, int to) {
        return RoundCoordinate(from - (from - to) / std::max(SmoothScrollValue, 1));
    };
    SetViewXY(nearer(old.X, fSmoothScrollDest.X), nearer(old.Y, fSmoothScrollDest.Y));
    if (old == TPoint{fViewX, fViewY} || CurrentShiftState().Has(ssLeft))
        EndSmoothTask(pxstScroll);
}

void TPixolanView::SetZoomSmooth(double zoom, int x, int y) {
    if (!(zoom > 0))
        return;
    fSmoothZoomDest = zoom;
    // Keeps the picture pixel taken at the first step while the point stays the same, so rounding
    // in the steps can't make the picture drift.
    if (!fSmoothZoomTimer.Enabled() || fSmoothZoomPos.Given() != TPoint{x, y})
        fSmoothZoomPos = {*this, {x, y}};
    if (SmoothZoomValue <= 0)
        ZoomSmoothlyTo(zoom);
    else if (Start(fSmoothZoomTimer, [this] { SmoothZoomStep(); }))
        SmoothZoomStep();
}

void TPixolanView::ZoomSmoothlyTo(double zoom) {
    const TPoint client = fSmoothZoomPos.Given(), pixel = fSmoothZoomPos.Pixel(), page = PageOrigin();
    if (client == TPoint{-1, -1})
        SetZoom(zoom);
    else
        ZoomAbout({page.X + pixel.X + 0.5, page.Y + pixel.Y + 0.5}, client, zoom);
}

void TPixolanView::SmoothZoomStep() {
    const double old = Zoom();
    // The steps only shrink towards the destination, so the last percent is taken in one jump.
    const bool arrives = std::abs(old - fSmoothZoomDest) <= 1;
    ZoomSmoothlyTo(arrives ? fSmoothZoomDest : old - (old - fSmoothZoomDest) / std::max(SmoothZoomValue, 1));
    // A zoom that a limit or a handler holds back would never reach its destination.
    if (arrives || Zoom() == old || CurrentShiftState().Has(ssLeft))
        EndSmoothTask(pxstZoom);
}

}
