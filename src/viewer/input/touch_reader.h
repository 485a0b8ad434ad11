// Makes gestures of the places of fingers.
#pragma once

#include <functional>
#include <optional>

#include <QEvent>
#include <QLineF>
#include <QList>

#include "platform/controls/timer.h"
#include "viewer/input/gestures.h"

namespace pixolan {

// Fingers that have come down mean nothing until they have moved a little. What they do first, of the things
// that are enabled, is their gesture until one of them is lifted or another one comes. A single finger that
// makes no gesture is the mouse with its left button.
class TTouchReader {
public:
    // The place is in pixels of the screen. Must raise if it has destroyed the reader.
    using TMouseEvent = std::function<void(QEvent::Type, QPointF place)>;
    TTouchReader(const TPXViewerGestures& settings, std::function<void(const TPXGesture&)> onGesture,
                 TMouseEvent onMouse);

    // All fingers that are down, in pixels of the screen, and the time in milliseconds.
    void Follow(const QList<QPointF>& fingers, int64_t time);
    // The system has taken the fingers for itself.
    void Cancel();

private:
    std::optional<TPXGestureID> Recognize(const QLineF& span) const;
    void Send(TPXGestureFlags flags, const QLineF& span);
    void End(bool lifted);
    void Coast();
    void SendMouse(QEvent::Type type, QPointF place);

    const TPXViewerGestures& fSettings;
    std::function<void(const TPXGesture&)> fOnGesture;
    TMouseEvent fOnMouse;
    enum class TMouse : uint8_t { No, Maybe, Pressed };
    TMouse fMouse = TMouse::No;
    qsizetype fFingers = 0;
    std::optional<TPXGestureID> fGesture;
    // From the first finger to the last one.
    QLineF fStart;
    QLineF fLast;
    int64_t fLastTime = 0;
    QPointF fSpeed; // pixels a second
    TTimer fCoasting;
};

}
