/*
 * Messages travel as queued calls on the application object, which carry the receiver's number and
 * not a pointer. In the GUI thread the number is looked up in a table that constructors fill and
 * destructors clear, so a message to a destroyed receiver finds no entry.
 */
#include "platform/controls/messages.h"

#include <atomic>
#include <memory>
#include <unordered_map>

#include <QCoreApplication>

#include "platform/controls/application.h"
#include <QThread>

namespace pixolan {

namespace {

// Only the GUI thread uses the receivers: they live there, and messages are delivered there.
auto& Receivers() {
    // Shared pointers let Deliver hold on to a handler that erases its own entry while it runs.
    static std::unordered_map<TControlNumber, std::shared_ptr<std::function<void(const TMessage&)>>>
        receivers;
    return receivers;
}

void Deliver(TControlNumber number, const TMessage& message) {
    auto found = Receivers().find(number);
    if (found == Receivers().end())
        return;
    // The handler may destroy its receiver.
    auto handler = found->second;
    // Qt's event loop doesn't support exceptions that pass through it.
    try {
        (*handler)(message);
    } catch (...) {
        ReportCaughtException();
    }
}

}

bool IsGuiThread() {
    const QCoreApplication* application = QCoreApplication::instance();
    return application && application->thread() == QThread::currentThread();
}

void PostControlMessage(TControlNumber receiver, TMessage message) {
    if (QCoreApplication* application = QCoreApplication::instance(); application && receiver)
        QMetaObject::invokeMethod(
            application, [receiver, message] { Deliver(receiver, message); }, Qt::QueuedConnection);
}

TMessageReceiver::TMessageReceiver(std::function<void(const TMessage&)> handler) {
    static std::atomic<TControlNumber> last = 0;
    // Counts before use: the first receiver gets 1, as 0 names nobody.
    fNumber = ++last;
    Receivers()[fNumber] = std::make_shared<std::function<void(const TMessage&)>>(std::move(handler));
}

TMessageReceiver::~TMessageReceiver() {
    Receivers().erase(fNumber);
}

}
