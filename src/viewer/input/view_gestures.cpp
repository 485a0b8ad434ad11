// Scrolling and zooming a view with the fingers, and moving and turning its current layer.
#include <algorithm>

#include <QGuiApplication>
#include <QTouchEvent>

#include "foundation/pxwords.h"
#include "platform/controls/application.h"
#include "processing/component/undo.h"
#include "viewer/input/touch_reader.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

bool Acts(const TPXGestureOptions& options, const TPXGesture& gesture) {
    // Steps that come from coasting count only where the options allow inertia.
    return options.Inertia || !gesture.Flags.Has(pxgfInertia);
}

void SendAsMouse(TPXView& view, QEvent::Type type, QPointF screenPixel) {
    // The reader works in physical pixels, but Qt's mouse events don't: at a pixel ratio of 2, 300
    // becomes 150.
    const QPointF place = screenPixel / view.devicePixelRatioF();
    // Qt wants the button that caused the event and then the buttons still held. A move has no
    // cause, and after a release nothing is held.
    QMouseEvent event(type, view.mapFromGlobal(place), place,
                      type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                      type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton,
                      QGuiApplication::keyboardModifiers());
    const QPointer<TPXView> alive(&view);
    QCoreApplication::sendEvent(&view, &event);
    // The reader may have gone with the view. Raising leaves its code at once, before it touches
    // its fields again.
    if (!alive)
        throw EControlDestroyed();
}

// Unlike std::clamp, this function allows `low` to be above `high`.
double Limited(double value, double low, double high) {
    // When the limits are crossed, `low` wins: a value of 5 between 10 and 0 gives 10.
    return std::max(std::min(value, high), low);
}

}

// While no gesture is enabled, Qt turns touches into mouse events.
bool TPXView::event(QEvent* event) {
    const QEvent::Type type = event->type();
    const bool touch = type == QEvent::TouchBegin || type == QEvent::TouchUpdate ||
                       type == QEvent::TouchEnd || type == QEvent::TouchCancel;
    if (!touch || !Gestures.Enabled())
        return TCustomControl::event(event);
    const auto& touches = *static_cast<QTouchEvent*>(event);
    QList<QPointF> fingers;
    // Lifted fingers are still listed in the event. Leaving them out changes the count, by which
    // the reader notices the lifting.
    for (const QEventPoint& point : touches.points())
        if (point.state() != QEventPoint::Released)
            fingers << point.globalPosition() * devicePixelRatioF();
    // The reader refers to Gestures instead of copying it, so later changes of the settings reach
    // it too.
    if (!fTouchReader)
        fTouchReader = std::make_unique<TTouchReader>(
            Gestures, [this](const TPXGesture& gesture) { HandleGesture(gesture); },
            [this](QEvent::Type action, QPointF place) { SendAsMouse(*this, action, place); });
    event->accept();
    // Exceptions must not pass through Qt's event loop. They include the one raised when a handler
    // has destroyed the view, so no member may be used after this block.
    try {
        if (type == QEvent::TouchCancel)
            fTouchReader->Cancel();
        else
            fTouchReader->Follow(fingers, int64_t(touches.timestamp()));
    } catch (...) {
        ReportCaughtException();
    }
    return true;
}

void TPXView::DoPixolanGesture(const TPXGesture& gesture, bool& handled) {
    Fire(OnPixolanGesture, *this, gesture, handled);
}

bool TPXView::HandleGesture(const TPXGesture& gesture) {
    if (!Gestures.Enabled())
        return false;
    bool handled = false;
    DoPixolanGesture(gesture, handled);
    if (handled)
        return true;
    // Later events are worked out from these values and not from the previous event, so rounding
    // doesn't add up. The begin event goes on to LayerGesture, which notes its own start.
    if (gesture.Flags.Has(pxgfBegin)) {
        fGestureStart = gesture.Location;
        fGestureStartValue = gesture.Value;
        fGestureBaseView = {ViewX(), ViewY()};
        fGestureBaseZoom = Zoom();
    } else if (gesture.ID == pxgiZoom) {
        const TPXGestureZoomOptions& options = Gestures.Zoom;
        // Fingers that began at the same place have a distance of 0, by which the zoom can't be
        // divided.
        if (!Gestures.ZoomEnabled || !Acts(options, gesture) || fGestureStartValue == 0)
            return false;
        // Begun at a zoom of 50 with the fingers 200 apart, a distance of 300 gives 75. The limits
        // apply before the multiplier and the snapping.
        const double zoom =
            Limited(fGestureBaseZoom * gesture.Value / fGestureStartValue, options.Min, options.Max);
        PinchZoom(ScreenToClient(gesture.Location), options.ApplySnap(zoom * options.Multiplier));
        return true;
    } else if (gesture.ID == pxgiPan && Gestures.PanEnabled() && Acts(Gestures.Pan, gesture)) {
        const auto origin = [&](double base, double moved, int low, int high) {
            // The picture follows the finger, so the origin goes the other way: from 100, a move
            // of 30 to the right leads to 70.
            return TruncCoordinate(Limited(base - moved, low, high) * Gestures.Pan.Multiplier);
        };
        const TRect& limits = Gestures.Pan.BoundingBox;
        SetViewX(origin(fGestureBaseView.X, gesture.Location.X - fGestureStart.X, limits.Left, limits.Right));
        SetViewY(origin(fGestureBaseView.Y, gesture.Location.Y - fGestureStart.Y, limits.Top, limits.Bottom));
        return true;
    }
    // A pan gets here only when the view didn't use it for scrolling.
    return LayerGesture(gesture);
}

void TPixolanView::PinchZoom(TPoint center, double zoom) {
    if (Gestures.Zoom.ZoomAtPinch)
        ZoomAt(center.X, center.Y, zoom, false);
    else
        SetZoom(zoom);
}

// As with the mouse, a whole gesture is one undo step, and a locked layer stays where it is.
bool TPixolanView::LayerGesture(const TPXGesture& gesture) {
    if (gesture.Flags.Has(pxgfBegin)) {
        fGestureBasePos = {CurrentLayer()->PosX(), CurrentLayer()->PosY()};
        fGestureBaseRotate = TurnOf(*CurrentLayer());
        fGestureChangesLayer = false;
        return false;
    }
    const bool moves =
        gesture.ID == pxgiPan && Gestures.LayerMoveEnabled() && Acts(Gestures.LayerMove, gesture);
    const bool turns =
        gesture.ID == pxgiRotate && Gestures.LayerRotateEnabled && Acts(Gestures.LayerRotate, gesture);
    const bool acts = (moves || turns) && !CurrentLayer()->Locked();
    // Undo is saved just before the first change, so a gesture that leaves the layer alone adds no
    // step. The flag keeps later events from saving again.
    if (acts && !std::exchange(fGestureChangesLayer, true))
        SaveLayersUndo(loAutoUndoChangesByUser, moves ? PXMsg_MoveLayers : PXMsg_RotateLayers, pxuLayer,
                       moves ? pxopMoveLayers : pxopRotateLayers);
    if (acts)
        FollowGesture(*CurrentLayer(), gesture);
    // This doesn't depend on `acts`: when coasting is refused for the layer, the end event must
    // still report the change made before.
    if (gesture.Flags.Has(pxgfEnd) && std::exchange(fGestureChangesLayer, false))
        DoLayerNotify(fLayersCurrent, gesture.ID == pxgiPan ? pxlMoved : pxlRotated);
    return acts;
}

void TPixolanView::FollowGesture(TPXLayer& layer, const TPXGesture& gesture) {
    if (gesture.ID == pxgiPan) {
        const TPXGestureLayerMoveOptions& options = Gestures.LayerMove;
        const auto position = [&](double base, int moved, double zoom, int low, int high) {
            // Screen pixels become picture pixels: 30 pixels at a zoom of 200 move the layer by
            // 15.
            const double wanted = Limited(base + std::trunc(moved / (zoom / 100)), low, high);
            return std::trunc(options.ApplySnap(wanted * options.Multiplier));
        };
        const TRect& limits = options.BoundingBox;
        layer.SetPosXD(position(fGestureBasePos.X, gesture.Location.X - fGestureStart.X, fZoomX, limits.Left,
                                limits.Right));
        layer.SetPosYD(position(fGestureBasePos.Y, gesture.Location.Y - fGestureStart.Y, fZoomY, limits.Top,
                                limits.Bottom));
    } else {
        const TPXGestureLayerRotateOptions& options = Gestures.LayerRotate;
        // Undoes the packing in TTouchReader::Send. A value of 40959 gives back about 90 degrees,
        // and the middle of the range means no turn.
        const double turn = (gesture.Value & 0xFFFF) / 65535.0 * 720 - 360;
        TurnTo(layer, options.ApplySnap(Limited(fGestureBaseRotate + turn, options.Min, options.Max) *
                                        options.Multiplier));
    }
    Update();
}

}
