#include "platform/controls/guarded_events.h"

#include <QCoreApplication>
#include <QEvent>
#include <QThread>

#include "platform/controls/application.h"
#include "platform/controls/messages.h"
#include "platform/events.h"

namespace pixolan {

namespace {

// Delivers an event within an event of its own, so that Qt counts the depth of its loops as usual.
class TCarrier : public QObject {
public:
    TCarrier(QObject& receiver, QEvent& event) : fReceiver(receiver), fEvent(event) {}

    bool event(QEvent*) override {
        try {
            return QCoreApplication::instance()->notify(&fReceiver, &fEvent);
        } catch (const EControlDestroyed&) {
            GiveUpEvent(fEvent);
        } catch (...) {
            const bool isInHandler = HandlerDepth() > QThread::currentThread()->loopLevel();
            if (!isInHandler)
                throw;
            GiveUpEvent(fEvent);
        }
        return true;
    }

private:
    QObject& fReceiver;
    QEvent& fEvent;
};

// Qt calls this for each event before it goes to the application object. `data` has the receiver, the event
// and the place for the result.
bool Deliver(void** data) {
    auto& receiver = *static_cast<QObject*>(data[0]);
    if (!IsGuiThread() || dynamic_cast<TCarrier*>(&receiver))
        return false;
    TCarrier carrier(receiver, *static_cast<QEvent*>(data[1]));
    QEvent event(QEvent::None);
    *static_cast<bool*>(data[2]) = QCoreApplication::sendEvent(&carrier, &event);
    return true;
}

}

void StartGuardingEvents() {
    QInternal::registerCallback(QInternal::EventNotifyCallback, Deliver);
}

void StopGuardingEvents() {
    QInternal::unregisterCallback(QInternal::EventNotifyCallback, Deliver);
}

void GiveUpEvent(QEvent& event) {
    if (event.type() == QEvent::Close)
        event.ignore();
    ReportCaughtException();
}

}
