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
    TFileVersion Version = {}; // only of a file that stays open
    QString Password;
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

    // Returns null for a short file, unless it has been kept.
    std::shared_ptr<TOpenFile> Open(const TFileVersion& version, const QString& password, bool isLong) {
        const std::lock_guard locked(fLock);
        if (!fFile || fFile->Version != version || fFile->Password != password) {
            if (!isLong)
                return nullptr;
            fFile = std::shared_ptr<TOpenFile>(new TOpenFile{version, password});
        }
        ++fUses;
        return fFile;
    }

    void Keep(const std::shared_ptr<TOpenFile>& file) {
        const std::lock_guard locked(fLock);
        ++fUses;
        fFile = file;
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

// Returns the file that the stream reads as a whole, or null.
static const TFileStream* FileOf(const TStream& stream) {
    const auto* buffered = dynamic_cast<const TPXBufferedReadStream*>(&stream);
    const auto* file = dynamic_cast<const TFileStream*>(buffered ? &buffered->Input() : &stream);
    return stream.Position() == 0 ? file : nullptr;
}

TSharedDocument::TSharedDocument(TStream& stream, const QString& password, const QString& fileName,
                                 std::function<bool()> goesOn) {
    constexpr std::chrono::milliseconds Pause{20};
    constexpr int MostPauses = 10;
    // Other files are opened quickly, and several threads can read their pages at once.
    constexpr int64_t LongFile = 32 << 20;
    constexpr int ManyPages = 2000;
    const TFileStream* const file = FileOf(stream);
    const std::optional<TFileVersion> version = file ? VersionOf(*file) : std::nullopt;
    if (version)
        fFile = TLastFile::Instance().Open(*version, password, file->Size() >= LongFile);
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
    if (version && fFile->Version == TFileVersion() && fFile->Document->PageCount() >= ManyPages) {
        fFile->Version = *version;
        fFile->Password = password;
        TLastFile::Instance().Keep(fFile);
    }
}

TSharedDocument::~TSharedDocument() {
    fFile->Document->SetGoesOn({});
    fFile->Reader = std::thread::id();
    fTurn.unlock();
    if (fFile->Version != TFileVersion())
        TLastFile::Instance().CloseSoon();
}

void TSharedDocument::CloseLast() {
    TLastFile::Instance().Close();
}

const TPdfDocument& TSharedDocument::operator*() const {
    return *fFile->Document;
}

}
