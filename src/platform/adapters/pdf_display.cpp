// The library can't be interrupted, and a few bytes can keep it busy for ever. So every document is read in a
// separate process, which ends when a page takes too long; the next page gets a new process. The program
// never loads the library.
#include "platform/engines/pdf_engine.h"

#include <algorithm>

#include <QElapsedTimer>
#include <QHash>

#include "platform/adapters/pdf_questions.h"
#include "platform/engines/reader_process.h"

namespace pixolan {

namespace {

constexpr TEngineName Reader{"pdf_reader", "qt6-pdf-dev"};

class TPdfDisplay final : public IPdfDisplay {
public:
    TPdfDisplay(const QByteArray& document, const QString& password, std::function<bool()> goesOn)
        : fBytes(document), fPassword(password) {
        SetGoesOn(std::move(goesOn));
        Open();
    }

    int PageCount() override { return fPageCount; }

    // When a caller lists the pages of a long document, the sizes of the next pages are fetched too, twice as
    // many each time.
    QSizeF PageSize(int page) override {
        constexpr int MostAtOnce = 256;
        const int known = int(fSizes.size()), end = fFirstSize + known;
        if (page < fFirstSize || page >= end) {
            const int wanted = page == end ? std::clamp(2 * known, 1, MostAtOnce) : 1;
            fSizes = Unpack<QList<QSizeF>>(Ask(TQuestion::PageSizes, page, wanted));
            fFirstSize = page;
        }
        return fSizes.value(page - fFirstSize);
    }

    QImage Render(int page, QSize size, const QRect& part, const TPdfRenderOptions& options) override {
        fPixels = double(part.width()) * part.height();
        auto* pixels = new QByteArray(
            Ask(TQuestion::Render, page, size, part, options.Annotations, options.OptimizeForLCD));
        const auto release = [](void* bytes) { delete static_cast<QByteArray*>(bytes); };
        if (pixels->size() != qsizetype(4) * part.width() * part.height()) {
            release(pixels);
            throw EPdfError(QStringLiteral("Page %1 of the PDF document can't be read").arg(page + 1));
        }
        return QImage(reinterpret_cast<uchar*>(pixels->data()), part.width(), part.height(), 4 * part.width(),
                      QImage::Format_ARGB32, release, pixels);
    }

    TPdfText Text(int page, const QTransform& toShown, int first, int count) override {
        const QByteArray answer = Ask(TQuestion::Text, page, toShown, first, count);
        QDataStream stream(answer);
        TPdfText text{Unpack<QString>(stream), {}};
        const auto boxes = Unpack<QList<QRectF>>(stream);
        text.Boxes.assign(boxes.begin(), boxes.end());
        return text;
    }

    int LettersBefore(int page, const QTransform& toShown, QPointF start, QPointF point) override {
        return Unpack<int>(Ask(TQuestion::LettersBefore, page, toShown, start, point));
    }

    void SetGoesOn(std::function<bool()> goesOn) override { fGoesOn = std::move(goesOn); }
    void SetPatience(std::optional<int> milliseconds) override { fPatience = milliseconds; }
    void Rest() override {
        if (fQuestion.isEmpty())
            Drop();
    }

private:
    // Large documents get more time and memory, as they may hold maps that take long to draw. Translucent
    // content costs much for each pixel.
    TReaderLimits Limits(double pixels) const {
        constexpr double LeastSeconds = 2, MostSeconds = 60, BytesPerSecond = 100e3, PixelsPerSecond = 1e6;
        // A JPEG 2000 picture expands to hundreds of times its size, and each translucent group is drawn
        // separately. If memory is lacking for a picture, the page comes without it.
        constexpr double LeastMemory = 768 << 20, MostMemory = 8.0 * (1 << 30), MemoryPerByte = 300,
                         MemoryPerPixel = 40;
        const auto size = double(fBytes.size());
        const double more = size * MemoryPerByte + pixels * MemoryPerPixel;
        return {std::min(LeastSeconds + size / BytesPerSecond, MostSeconds) + pixels / PixelsPerSecond,
                int64_t(std::min(LeastMemory + more, MostMemory))};
    }

    void Open() {
        // Opening only counts the pages. A document of 10,000 pages needs a tenth of a second.
        constexpr double LeastSeconds = 2, BytesPerSecond = 1e6;
        TReaderLimits limits = Limits(0);
        limits.Seconds = std::min(limits.Seconds, LeastSeconds + double(fBytes.size()) / BytesPerSecond);
        const QByteArray answer = [&] {
            try {
                fProcess = std::make_unique<TReaderProcess>(Reader);
                return fProcess->Ask(Pack(TQuestion::Open, 0, fPassword), limits, fGoesOn, fBytes);
            } catch (const EPlatformError& error) {
                fProcess.reset();
                throw EPdfError(QStringLiteral("The PDF document can't be read: ") + error.Text());
            }
        }();
        QDataStream stream(answer);
        const auto result = Unpack<TOpened>(stream);
        if (result == TOpened::WrongPassword)
            throw EPdfPassword();
        if (result == TOpened::Damaged)
            throw EPdfError(QStringLiteral("The file isn't a PDF document, or it is damaged"));
        fPageCount = Unpack<int>(stream);
    }

    template <typename... Values>
    QByteArray Ask(TQuestion question, int page, const Values&... values) {
        return Ask(Pack(question, page, values...), page);
    }

    QByteArray Ask(const QByteArray& question, int page) {
        if (const auto refused = fRefused.constFind(page); refused != fRefused.constEnd())
            throw EPdfError(*refused);
        if (!fQuestion.isEmpty() && fQuestion != question)
            FinishLateOne();
        if (fLate.first == question)
            return std::exchange(fLate, {}).second;
        if (fQuestion.isEmpty())
            Begin(question, page);
        return Await();
    }

    // Waits for the answer to a question whose caller has stopped waiting, and keeps it for the next time.
    void FinishLateOne() try {
        const QByteArray question = fQuestion;
        fLate = {question, Await()};
    } catch (const EPdfBusy&) {
        throw;
    } catch (const EPdfError&) {
        // The error belongs to the late question, which was about another page.
    }

    void Begin(const QByteArray& question, int page) {
        const TReaderLimits limits = Limits(fPixels);
        if (!fProcess)
            Open();
        try {
            fProcess->Begin(question, limits);
        } catch (const EReaderEnded&) { // the process has ended while it was idle
            Open();
            fProcess->Begin(question, limits);
        }
        fQuestion = question;
        fQuestionPage = page;
        fSince.start();
    }

    QByteArray Await() try {
        constexpr int Pause = 20; // milliseconds
        for (;;) {
            if (auto answer = fProcess->Wait(Pause)) {
                fQuestion.clear();
                return *std::move(answer);
            }
            if (fPatience && fSince.elapsed() >= *fPatience)
                throw EPdfBusy(QStringLiteral("The PDF document is still being read"));
            if (fGoesOn && !fGoesOn()) {
                Drop();
                throw EPdfError(QStringLiteral("Reading the PDF document was cancelled"));
            }
        }
    } catch (const EReaderEnded& error) {
        Drop();
        fRefused[fQuestionPage] = QStringLiteral("Page %1 of the PDF document can't be read: %2")
                                      .arg(fQuestionPage + 1)
                                      .arg(error.Text());
        throw EPdfError(fRefused[fQuestionPage]);
    }

    void Drop() {
        fProcess.reset();
        fQuestion.clear();
    }

    const QByteArray fBytes;
    const QString fPassword;
    int fPageCount = 0;
    QList<QSizeF> fSizes; // of successive pages
    int fFirstSize = 0;   // the page of the first size
    std::function<bool()> fGoesOn;
    std::optional<int> fPatience;
    double fPixels = 0; // size of the last picture that was asked for

    std::unique_ptr<TReaderProcess> fProcess;
    QByteArray fQuestion; // the question that the process works on
    int fQuestionPage = 0;
    QElapsedTimer fSince;
    std::pair<QByteArray, QByteArray> fLate; // a question and its answer that nobody has fetched yet
    QHash<int, QString> fRefused;            // reasons not to try a page again
};

class TPdfEngine final : public IPdfDisplayEngine {
public:
    // The process starts while the structure of the first document is read.
    TPdfEngine() { TReaderProcess::Prepare(Reader); }

    QString Version() const override { return QString::fromLatin1(qVersion()); }

    std::unique_ptr<IPdfDisplay> Open(const QByteArray& document, const QString& password,
                                      const std::function<bool()>& goesOn) override {
        return std::make_unique<TPdfDisplay>(document, password, goesOn);
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TPdfEngine)
