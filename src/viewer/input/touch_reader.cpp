/*
 * Turns successive finger places into gestures or into presses and moves of the left mouse button.
 * A change in the number of fingers ends what was going on and sets a new start, from which
 * further movement is measured. Once a gesture is recognised, it is sent with a begin event, then
 * with its current values, then with an end event. A pan let go at speed is carried on by the
 * timer until it has slowed down.
 */
#include "viewer/input/touch_reader.h"

#include <cmath>

#include "platform/events.h"

namespace pixolan {

namespace {

constexpr double LeastMove = 10;       // pixels
constexpr double LeastTurn = 8;        // degrees
constexpr double LeastSpeed = 60;      // pixels a second
constexpr int CoastingStep = 16;       // milliseconds
constexpr double SpeedLeft = 0.93;     // after each step
constexpr int LongestRestInFlick = 80; // milliseconds

// angleTo counts from 0 to 360, so a small turn backwards would look nearly full. The remainder
// makes 350 into -10.
double Turn(const QLineF& from, const QLineF& to) {
    return std::remainder(from.angleTo(to), 360);
}

TPoint Rounded(QPointF point) {
    return {qRound(point.x()), qRound(point.y())};
}

}

TTouchReader::TTouchReader(const TPXViewerGestures& settings,
                           std::function<void(const TPXGesture&)> onGesture, TMouseEvent onMouse)
    : fSettings(settings), fOnGesture(std::move(onGesture)), fOnMouse(std::move(onMouse)) {
    fCoasting.SetInterval(CoastingStep);
    fCoasting.OnTimer = [this] { Coast(); };
}

void TTouchReader::Follow(const QList<QPointF>& fingers, int64_t time) {
    const QLineF span = fingers.isEmpty() ? QLineF() : QLineF(fingers.front(), fingers.back());
    const int64_t elapsed = time - std::exchange(fLastTime, time);
    if (const qsizetype before = std::exchange(fFingers, fingers.size()); before != fFingers) {
        // A finger that stops a flick must not click.
        const bool alone = before == 0 && fFingers == 1 && !fGesture;
        const TMouse mouse = std::exchange(fMouse, alone ? TMouse::Maybe : TMouse::No);
        // The finger was lifted before it had moved far enough, so press and release are sent
        // together now.
        const bool tapped = mouse == TMouse::Maybe && fingers.isEmpty();
        if (tapped)
            SendMouse(QEvent::MouseButtonPress, fLast.p1());
        if (tapped || mouse == TMouse::Pressed)
            SendMouse(QEvent::MouseButtonRelease, fLast.p1());
        // The time since the previous event tells a flick from a finger that rested before it was
        // lifted.
        End(fingers.isEmpty() && elapsed < LongestRestInFlick);
        // After lifting, fLast must stay, because coasting moves on from it.
        if (!fingers.isEmpty())
            fStart = fLast = span;
        return;
    }
    if (fingers.isEmpty())
        return;
    // Two events with the same time would divide by zero; the former speed is kept then.
    if (elapsed > 0)
        fSpeed = (span.center() - fLast.center()) * 1000 / double(elapsed);
    fLast = span;
    if (!fGesture && fMouse != TMouse::Pressed && (fGesture = Recognize(span))) {
        fMouse = TMouse::No;
        // Begin carries the place where the fingers came down, and the current place follows in
        // the same call.
        Send({pxgfBegin}, fStart);
    }
    if (fMouse == TMouse::Maybe && QLineF(fStart.p1(), span.p1()).length() > LeastMove) {
        fMouse = TMouse::Pressed;
        SendMouse(QEvent::MouseButtonPress, fStart.p1());
    }
    if (fMouse == TMouse::Pressed)
        SendMouse(QEvent::MouseMove, span.p1());
    else if (fGesture)
        Send({}, span);
}

void TTouchReader::Cancel() {
    // A cancelled touch must not click, but a pressed button still gets its release. The time
    // passed below equals LongestRestInFlick, which is just too long for coasting to start.
    if (fMouse == TMouse::Maybe)
        fMouse = TMouse::No;
    Follow({}, fLastTime + LongestRestInFlick);
}

void TTouchReader::SendMouse(QEvent::Type type, QPointF place) {
    // The handler may destroy this reader and its fOnMouse, so a copy is what runs.
    const TMouseEvent handler = fOnMouse;
    handler(type, place);
}

std::optional<TPXGestureID> TTouchReader::Recognize(const QLineF& span) const {
    if (fFingers > 1 && fSettings.ZoomEnabled && std::abs(span.length() - fStart.length()) > LeastMove)
        return pxgiZoom;
    if (fFingers > 1 && fSettings.LayerRotateEnabled && std::abs(Turn(fStart, span)) > LeastTurn)
        return pxgiRotate;
    const QLineF way(fStart.center(), span.center());
    // One finger needs permission for its main direction: 3 pixels across and 12 down asks for the
    // vertical option.
    const bool allowed = fFingers > 1 || (std::abs(way.dx()) > std::abs(way.dy())
                                              ? fSettings.Pan.PanWithSingleFingerHorizontally
                                              : fSettings.Pan.PanWithSingleFingerVertically);
    if ((fSettings.PanEnabled() || fSettings.LayerMoveEnabled()) && allowed && way.length() > LeastMove)
        return pxgiPan;
    return {};
}

void TTouchReader::Send(TPXGestureFlags flags, const QLineF& span) {
    // A turn of -360 to 360 degrees is spread over 0 to 65535, so 90 degrees becomes 40959.
    const double value = *fGesture == pxgiRotate ? (Turn(fStart, span) + 360) / 720 * 65535 : span.length();
    const TPXGesture gesture{flags, *fGesture, Rounded(span.center()), qRound(value),
                             flags.Has(pxgfInertia) ? Rounded(fSpeed) : TPoint{}};
    if (flags.Has(pxgfEnd)) {
        fGesture.reset();
        fCoasting.SetEnabled(false);
    }
    CallHandler(fOnGesture, gesture); // the handler may destroy the view, and this reader with it
}

void TTouchReader::End(bool lifted) {
    if (!fGesture)
        return;
    if (lifted && *fGesture == pxgiPan && fSpeed.manhattanLength() > LeastSpeed)
        fCoasting.SetEnabled(true);
    else
        Send(fCoasting.Enabled() ? TPXGestureFlags{pxgfInertia, pxgfEnd} : TPXGestureFlags{pxgfEnd}, fLast);
}

void TTouchReader::Coast() {
    // At 1000 pixels a second sideways, the first step moves 16 pixels and leaves a speed of 930.
    // The 39th step falls below LeastSpeed and ends the gesture.
    fLast.translate(fSpeed * CoastingStep / 1000);
    fSpeed *= SpeedLeft;
    if (fSpeed.manhattanLength() > LeastSpeed)
        Send({pxgfInertia}, fLast);
    else
        End(false);
}

}
