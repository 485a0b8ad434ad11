#include "pdf/document/shared_document.h"

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>
#include <utility>

#include <QCoreApplication>
#include <QScopeGuard>
#include <QTimer>

#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/file_version.h"
#include "foundation/tasks/questions.h"
#include "params/buffered_streams.h"
#include "pdf/pxxPdfiumCore.h"
#include "platform/files/streams.h"

namespace pixolan {

struct TSharedDocument::TOpenFile {
    const TFileVersion Identity = {};
    const QString Password;
    std::timed_mutex Turn;
    std::atomic<std::thread::id> Reader;    // whose turn it is
    std::atomic<bool> IsReaderWaiting;      // for something that may need this file, too
    std::unique_ptr<TPdfDocument> Document; // null until somebody has opened it

    // Notes that the reader is waiting while it runs `call`, which may not return until a suspended load
    // continues or the user has typed a password.
    template <typename Result, typename... Args>
    std::function<Result(Args...)> Noted(std::function<Result(Args...)> call) {
        return [this, call = std::move(call)](Args... args) {
            const bool wasWaiting = IsReaderWaiting.exchange(true);
            const QScopeGuard goOn([&] { IsReaderWaiting = wasWaiting; });
            return call(args...);
        };
    }
};

// Never destroyed, as other threads may read until the program ends.
class TSharedDocument::TLastFile {
public:
    static TLastFile& Instance() {
        static auto* const instance = new TLastFile;
        return *instance;
    }

    std::shared_ptr<TOpenFile> Open(const TFileVersion& identity, const QString& password) {
        const std::lock_guard locked(fLock);
        ++fUses;
        if (!fFile || fFile->Identity != identity || fFile->Password != password)
            fFile = std::shared_ptr<TOpenFile>(new TOpenFile{identity, password});
        return fFile;
    }

    // Uses a timer of the GUI thread, as other threads have none.
    void CloseSoon() {
        constexpr std::chrono::seconds Patience{3};
        QObject* const application = QCoreApplication::instance();
        const std::lock_guard locked(fLock);
        const auto close = [this, uses = fUses] { Close(uses); };
        QMetaObject::invokeMethod(
            application, [=] { QTimer::singleShot(Patience, application, close); }, Qt::QueuedConnection);
    }

    // Keeps the file if it has been used since `uses` was noted.
    void Close(std::optional<int64_t> uses = {}) {
        std::shared_ptr<TOpenFile> file;
        const std::lock_guard locked(fLock);
        if (uses.value_or(fUses) == fUses)
            file = std::move(fFile);
    }

private:
    std::mutex fLock;
    std::shared_ptr<TOpenFile> fFile;
    int64_t fUses = 0;
};

// Returns nothing for a short file: that is opened quickly, and several threads can read its pages at once.
static std::optional<TFileVersion> IdentityOfLong(const TStream& stream) {
    constexpr int64_t Long = 32 << 20;
    const auto* buffered = dynamic_cast<const TPXBufferedReadStream*>(&stream);
    const auto* file = dynamic_cast<const TFileStream*>(buffered ? &buffered->Input() : &stream);
    return file && stream.Position() == 0 && file->Size() >= Long ? VersionOf(*file) : std::nullopt;
}

TSharedDocument::TSharedDocument(TStream& stream, const QString& password, const QString& fileName,
                                 std::function<bool()> goesOn) {
    constexpr std::chrono::milliseconds Pause{20};
    constexpr int MostPauses = 10;
    const std::optional<TFileVersion> identity = IdentityOfLong(stream);
    if (identity)
        fFile = TLastFile::Instance().Open(*identity, password);
    // A progress handler may load a page while this thread is loading another one.
    if (!fFile || fFile->Reader == std::this_thread::get_id())
        fFile = std::shared_ptr<TOpenFile>(new TOpenFile);
    fTurn = std::unique_lock(fFile->Turn, std::defer_lock);
    for (int pauses = 0; !fTurn.try_lock_for(Pause);) {
        if (goesOn && !goesOn())
            throw EPdfError(QStringLiteral("Reading the PDF document was cancelled"));
        // The reader may be waiting for this very thread.
        pauses = fFile->IsReaderWaiting ? pauses + 1 : 0;
        if (pauses == MostPauses) {
            fFile = std::shared_ptr<TOpenFile>(new TOpenFile);
            fTurn = std::unique_lock(fFile->Turn, std::defer_lock);
        }
    }
    fFile->Reader = std::this_thread::get_id();
    if (goesOn)
        goesOn = fFile->Noted(std::move(goesOn));
    if (fFile->Document) {
        fFile->Document->SetGoesOn(std::move(goesOn));
        return;
    }
    auto leave = qScopeGuard([this] { fFile->Reader = std::thread::id(); });
    auto document = std::make_unique<TPdfDocument>();
    document->SetGoesOn(std::move(goesOn));
    using TAsk = std::function<std::optional<QString>(const TPXQuestion&)>;
    const TAsk ask = QuestionsOfThisThread(), putHere = [](const TPXQuestion&put) { return put(); };
    const TTemporarily noted(QuestionsOfThisThread(), fFile->Noted(ask ? ask : putHere));
    document->LoadFromStream(stream, password, fileName);
    fFile->Document = std::move(document);
    leave.dismiss();
}

TSharedDocument::~TSharedDocument() {
    fFile->Document->SetGoesOn({});
    fFile->Reader = std::thread::id();
    fTurn.unlock();
    if (fFile->Identity != TFileVersion())
        TLastFile::Instance().CloseSoon();
}

void TSharedDocument::CloseLast() {
    TLastFile::Instance().Close();
}

const TPdfDocument& TSharedDocument::operator*() const {
    return *fFile->Document;
}

}
