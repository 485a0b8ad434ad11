/*
 * Carries changes from the folder monitor's thread to handlers on the GUI thread. The monitor's
 * callbacks put each event or error into a shared queue and post a message for it; the receiver
 * answers with Deliver, which takes one item and calls OnNotify or OnError. Start creates monitor
 * and queue together and Stop drops both. Changed settings take effect by a restart, while the
 * wanted actions and causes are tested only at delivery.
 */
#include "foundation/desktop/folder_watch.h"

#include <list>
#include <mutex>
#include <variant>

#include "foundation/definitions/errors.h"
#include "foundation/desktop/file_names.h"
#include "platform/controls/application.h"

namespace pixolan {

// What the monitor's thread has seen and the GUI thread hasn't handled yet. Every item gets a message of its
// own, which keeps them in order even while a handler processes events.
struct TPXFolderWatch::TQueue {
    struct TError {
        int Code;
        QString Text;
    };
    using TItem = std::variant<TFolderEventInfo, TError>;

    void Add(TItem item, TControlNumber receiver) {
        // Adding and posting share one lock, so no message can find its item still missing.
        std::lock_guard lock(Lock);
        Items.push_back(std::move(item));
        PostControlMessage(receiver, {});
    }
    // Returns the oldest item, or none when the message belonged to an earlier queue.
    std::list<TItem> Take() {
        std::lock_guard lock(Lock);
        std::list<TItem> first;
        if (!Items.empty())
            first.splice(first.begin(), Items, Items.begin());
        return first;
    }

    std::mutex Lock;
    std::list<TItem> Items;
};

TPXFolderWatch::TPXFolderWatch() : fReceiver([this](const TMessage&) { Deliver(); }) {}

TPXFolderWatch::~TPXFolderWatch() {
    // Stop would otherwise call OnChange with an object that is being destroyed.
    OnChange = nullptr;
    Stop();
}

void TPXFolderWatch::Start(const QString& path) {
    if (!path.isEmpty())
        fPath = path;
    if (fPath.isEmpty())
        throw EPXException(QStringLiteral("No Path!"));
    if (Running() || !IsDirectoryPath(fPath))
        return;
    try {
        // The callbacks hold the queue itself and not `this`, so it lives as long as either side
        // needs it. fQueue is set only after the monitor was created; if that throws, the watch
        // isn't running and OnError gets code 0.
        auto queue = std::make_shared<TQueue>();
        const TControlNumber receiver = fReceiver.Number();
        fMonitor = std::make_unique<TFolderMonitor>(
            fPath, fWatchSubTree, [=](const TFolderEventInfo& event) { queue->Add(event, receiver); },
            [=](int code, const QString& text) {
                queue->Add(TQueue::TError{code, text}, receiver);
            });
        fQueue = std::move(queue);
    } catch (const std::exception& e) {
        Fire(OnError, this, 0, QString::fromUtf8(e.what()));
    }
    Changed();
}

void TPXFolderWatch::Stop() {
    if (!Running())
        return;
    fMonitor.reset();
    // Items not yet delivered are lost with the queue. Their messages still arrive, and find
    // either no queue or a newer one.
    fQueue.reset();
    Changed();
}

void TPXFolderWatch::Restart() {
    if (Running()) {
        Stop();
        Start();
    } else {
        Changed();
    }
}

void TPXFolderWatch::Changed() {
    Fire(OnChange, this);
}

void TPXFolderWatch::SetPath(const QString& path) {
    if (path == fPath)
        return;
    // Must be read before Stop, after which Running is false.
    const bool start = Running() || fAutoStart;
    Stop();
    fPath = path;
    if (start && !fPath.isEmpty())
        Start();
    else
        Changed();
}

void TPXFolderWatch::SetAutoStart(bool autoStart) {
    // Only the change from off to on starts the watch; setting it again has no effect.
    const bool start = autoStart && !fAutoStart && !fPath.isEmpty();
    fAutoStart = autoStart;
    if (start)
        Start();
}

bool TPXFolderWatch::IsWanted(const TFolderEventInfo& event) const {
    if (event.Name.endsWith(QStringLiteral(".tmp"), Qt::CaseInsensitive) && event.Name.contains('~'))
        return false;
    // The cast requires TFolderEvent to number its values as TWatchAction does.
    if (!fWatchActions.Has(TWatchAction(event.Event)))
        return false;
    // One matching option is enough: a write is reported with woSize alone, even if the size
    // stayed the same. woLastAccess and woCreation belong to no cause, so by themselves they let
    // nothing through.
    const TWatchOptions causes = event.Event != TFolderEvent::Modified
                                     ? TWatchOptions{event.IsFolder ? woFolderName : woFileName}
                                 : event.IsAttribute ? TWatchOptions{woAttributes, woSecurity}
                                                     : TWatchOptions{woSize, woLastWrite};
    return !(fWatchOptions * causes).IsEmpty();
}

void TPXFolderWatch::Deliver() {
    // Thousands of files may change at once. If every handler processed events, the nested calls would use up
    // the stack.
    constexpr int Deepest = 10;
    // With ten calls active, an eleventh only counts its message and returns. The innermost active
    // call catches up in the loop below once its own handler has returned.
    if (fTellings == Deepest) {
        ++fPutOff;
        return;
    }
    // A handler may destroy the watch, so `life` has to be tested before fPutOff is touched.
    const std::weak_ptr<const void> life = Life();
    const TControlScope telling = Temporarily(fTellings, fTellings + 1);
    Guarded([this] { TellNext(); });
    while (!life.expired() && fPutOff > 0) {
        --fPutOff;
        Guarded([this] { TellNext(); });
    }
}

void TPXFolderWatch::TellNext() {
    if (!fQueue)
        return;
    // The list returned by Take lives until the loop ends, so the item stays valid even if the
    // handler stops the watch and drops the queue.
    for (const TQueue::TItem& item : fQueue->Take())
        if (const auto* error = std::get_if<TQueue::TError>(&item))
            Fire(OnError, this, error->Code, error->Text);
        else if (const auto& event = std::get<TFolderEventInfo>(item); IsWanted(event))
            Fire(OnNotify, this, TWatchAction(event.Event), AddTrailingPathDelimiter(fPath) + event.Name);
}

}
