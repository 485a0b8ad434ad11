// Transitions from one picture to the next, and panning and zooming over a picture.
#include <QElapsedTimer>
#include <QEventLoop>
#include <QScopeGuard>

#include "foundation/geometry/fitting.h"
#include "io/pixolanio.h"
#include "platform/graphics/bitmap.h"
#include "processing/transitions/transitions.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// A running transition holds this, as the view may be destroyed meanwhile.
struct TViewTransition {
    // These settings stay from run to run. Each run copies them into its engine when it is
    // prepared.
    TPXTransitionParams Params;
    // Serves one run only: RunPreparedTransition takes the rectangles out and leaves empty ones
    // behind.
    TPXPanZoomRects Rects;
    std::unique_ptr<TPXBitmap> Source; // what the view showed when the transition was prepared
    // The engine belongs to the newest run only. Runs that were ended by it still wait further down the call
    // stack, and may be many.
    std::unique_ptr<TPXTransitionEffects> Engine;
    TPXBitmap Frame;
    int Running = 0; // the number of the active run; 0: none
    // Only ever counts up, so a waiting run can tell that a newer one has started, even after that
    // one has ended.
    int Runs = 0;
};

namespace {

constexpr int FrameMilliseconds = 20;
constexpr int LastStep = 1024;

// Returns false when the program is ending.
bool ProcessEventsFor(int64_t milliseconds) {
    QEventLoop loop;
    // A frame that took longer than its 20 ms leaves a negative rest. It becomes 0, so that
    // pending events still get their turn.
    QTimer::singleShot(int(std::max<int64_t>(milliseconds, 0)), Qt::PreciseTimer, &loop, &QEventLoop::quit);
    return loop.exec() == 0;
}

std::unique_ptr<TPXBitmap> Capture(TPixolanView& view) {
    auto picture = std::make_unique<TPXBitmap>(view.ClientWidth(), view.ClientHeight(), px24RGB);
    view.PaintToEx(*picture, nullptr, true, true);
    return picture;
}

// Returns a window's size in pixels of the picture, which may be higher than wide.
TSize InPixels(TSize window, double pixelHeight) {
    // The width stays and the height is scaled: a window of 800 x 600 with a pixel height of 2
    // gives 800 x 300.
    return {window.Width, RoundCoordinate(window.Height / pixelHeight)};
}

}

TViewTransition& TPixolanView::Transition() {
    if (!fTransition)
        fTransition = std::make_shared<TViewTransition>();
    return *fTransition;
}

TPXTransitionParams& TPixolanView::TransitionParams() {
    return Transition().Params;
}

bool TPixolanView::TransitionRunning() const {
    return fTransition && fTransition->Running != 0;
}

void TPixolanView::AbortTransition() {
    if (!TransitionRunning())
        return;
    // This is all it takes to stop a run. Its loop compares the number after each wait and leaves,
    // and the run itself releases the engine and the frame.
    fTransition->Running = 0;
    Invalidate();
}

void TPixolanView::PrepareTransition() {
    // Has to be found out before AbortTransition clears the number. A transition that interrupts
    // another then starts from the frame on screen instead of jumping to the finished picture.
    const bool midway = TransitionRunning() && fTransition->Frame.IsSize(ClientWidth(), ClientHeight());
    AbortTransition();
    if (!ClientRect().IsEmpty())
        Transition().Source = midway ? std::make_unique<TPXBitmap>(fTransition->Frame) : Capture(*this);
}

void TPixolanView::FollowLoadWithTransition(TPXIOWorkType workType) {
    if (TransitionEffect == pxttNone || AsyncLoading())
        return;
    // The old picture has to be captured before loading replaces it. The run after loading then
    // uses it as its source.
    if (workType == pxftBeforeLoad)
        PrepareTransition();
    else if (workType == pxftAfterLoad && !IO().Aborting())
        RunTransition(TransitionEffect);
}

void TPixolanView::RunTransition(const TPanZoom& panZoom, int duration) {
    RunTransition(pxttPanZoom, panZoom, duration);
}

void TPixolanView::RunTransition(TPXTransitionType effect, const TPanZoom& panZoom, int duration) {
    SetLayersCurrent(0);
    const TSize picture{PXBitmap()->Width(), PXBitmap()->Height()};
    const TSize window = InPixels(ClientSize(), fPixelHeight);
    TPXPanZoomRects rects{panZoom.StartRect, panZoom.EndRect};
    // The effect chooses the rectangles only if both are empty. A single given one is kept, and
    // the other stays empty.
    if (rects.StartRect.IsEmpty() && rects.EndRect.IsEmpty())
        rects = CalcPanZoomRects(window, picture, panZoom.Effect, panZoom.EffectZoom);
    for (TRect* rect : {&rects.StartRect, &rects.EndRect})
        if (panZoom.MaintainAspectRatio && !rect->IsEmpty() && !ClientRect().IsEmpty())
            *rect = AdjustRectToAspect(*rect, picture, window, amInside);
    Transition().Rects = rects;
    Transition().Params.PanZoomSmoothing = panZoom.Smoothing;
    RunTransition(effect, duration);
}

void TPixolanView::RunTransition(TPXTransitionType effect, int duration) {
    // Comes before the checks, so that even a call with pxttNone ends a transition that is
    // running.
    AbortTransition();
    if (ClientRect().IsEmpty() || effect == pxttNone)
        return;
    WaitForImageReady();
    SetLayersCurrent(0);
    try {
        // A duration of 0 or less selects TransitionDuration. The lower limit of 1 keeps the
        // division by the duration in the loop valid.
        RunPreparedTransition(effect, std::max(duration > 0 ? duration : TransitionDuration, 1));
    } catch (const EControlDestroyed&) {
    }
}

void TPixolanView::RunPreparedTransition(TPXTransitionType effect, int duration) {
    Transition();
    // This copy keeps the state alive until the function returns, even if an event handler
    // destroys the view and its own pointer with it.
    const std::shared_ptr<TViewTransition> state = fTransition;
    TPXPanZoomRects rects = std::exchange(state->Rects, {});
    if (effect == pxttPanZoom && rects.StartRect.IsEmpty() && rects.EndRect.IsEmpty())
        rects =
            CalcPanZoomRects(InPixels(ClientSize(), fPixelHeight), {fPXBitmap->Width(), fPXBitmap->Height()},
                             pxpzZoomIn, TPanZoom().EffectZoom);
    // Replaces the engine of an older run that may still be waiting. That run doesn't use it
    // again, since its number no longer matches when its wait is over.
    state->Engine = std::make_unique<TPXTransitionEffects>();
    TPXTransitionEffects& engine = *state->Engine;
    engine.Transition = effect;
    engine.Params = state->Params;
    engine.Background = fBackground;
    engine.StartRect = rects.StartRect;
    engine.EndRect = rects.EndRect;
    try {
        const std::unique_ptr<TPXBitmap> source = std::move(state->Source), target = Capture(*this);
        // A source that was captured at another size can't be used.
        const bool prepared = source && source->IsSize(target->Width(), target->Height());
        // Without a usable source the transition leads from the target to itself.
        engine.PrepareBitmap(prepared ? *source : *target, *target);
        if (effect == pxttPanZoom)
            engine.SetFullImage(*fPXBitmap);
    } catch (const std::exception& error) {
        throw EPXException(QStringLiteral("Error encountered initializing transition: ") +
                           QString::fromUtf8(error.what()));
    }

    const QPointer<TPixolanView> alive(this);
    // From here on the run counts as active, and starting another one or aborting changes Running.
    const int run = state->Running = ++state->Runs;
    const auto end = qScopeGuard([&] {
        if (alive && state->Running == run)
            AbortTransition();
        // If a handler starts run 2 while run 1 waits, Runs is 2 when run 1 ends, so run 1 leaves
        // the engine and the frame alone. This also happens when an exception ends the run.
        if (state->Runs == run) {
            state->Engine.reset();
            state->Frame.FreeImage();
        }
    });
    const bool wasVisible = isVisible();
    QElapsedTimer clock;
    clock.start();
    // The steps follow the clock, so a slow machine drops frames.
    for (double part = 0; state->Running == run;) {
        const int64_t begun = clock.elapsed();
        // With a duration of 1000 ms, 250 ms after the start the part is 0.25, the step 256 and
        // the engine is asked for 25 percent.
        const int step = RoundCoordinate(part * LastStep);
        engine.CreateBitmap(float(100 * part), state->Frame);
        Fire(OnTransitionPaint, *this, state->Frame.VclBitmap(), effect, step);
        Invalidate();
        Repaint();
        Fire(OnTransitionStep, *this, step);
        // The limit in the calculation below makes the part exactly 1 at the end, so the finished
        // picture is always the last frame of a full run.
        if (part == 1)
            break;
        const bool goesOn = ProcessEventsFor(FrameMilliseconds - (clock.elapsed() - begun));
        // The events may have destroyed the view, so this is checked before any member is used. A
        // view that was hidden from the start doesn't end the run by being invisible.
        if (alive && (!goesOn || (wasVisible && !isVisible())))
            AbortTransition();
        part = std::min(double(clock.elapsed()) / duration, 1.0);
    }
    if (!alive)
        return;
    // Still true only if the run played to its end. An aborted or replaced run leaves the visible
    // part of the picture as it is.
    if (state->Running == run) {
        AbortTransition();
        if (effect == pxttPanZoom && !rects.EndRect.IsEmpty())
            SetVisibleBitmapRect(rects.EndRect);
    }
    Fire(OnTransitionStop, *this);
}

bool TPixolanView::PaintTransitionFrame() {
    // After a resize the old frame no longer fits, and false leaves the painting to the caller.
    if (!TransitionRunning() || !fTransition->Frame.IsSize(ClientWidth(), ClientHeight()))
        return false;
    CopyFrom(fTransition->Frame.VclBitmap(), ClientRect());
    return true;
}

}
