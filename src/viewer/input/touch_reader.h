// Recognises gestures from the places of fingers.
#pragma once

#include <functional>
#include <optional>

#include <QEvent>
#include <QLineF>
#include <QList>

#include "platform/controls/timer.h"
#include "viewer/input/gestures.h"

namespace pixolan {

// Fingers must move a little before they mean anything. The first enabled gesture that they make then lasts
// until a finger is lifted or added. A single finger that makes no gesture acts as the mouse with its left
// button.
class TTouchReader {
public:
    // `place` is in screen pixels. The handler must raise if it has destroyed the reader.
    using TMouseEvent = std::function<void(QEvent::Type, QPointF place)>;
    TTouchReader(const TPXViewerGestures& settings, std::function<void(const TPXGesture&)> onGesture,
                 TMouseEvent onMouse);

    // `fingers` are the places of all touching fingers in screen pixels, `time` is in milliseconds.
    void Follow(const QList<QPointF>& fingers, int64_t time);
    // Must be called when the system takes the touch over.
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
    // Lines from the first finger to the last one.
    QLineF fStart;
    QLineF fLast;
    int64_t fLastTime = 0;
    QPointF fSpeed; // pixels a second
    TTimer fCoasting;
};

}
