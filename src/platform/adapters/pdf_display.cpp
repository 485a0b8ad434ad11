// The library can't be interrupted, and a few bytes can keep it busy for ever. So every document is read in a
// process of its own, which ends when a page takes too long; the next page gets another one.
#include "platform/engines/pdf_engine.h"

#include <algorithm>

#include <QBuffer>
#include <QDataStream>
#include <QElapsedTimer>
#include <QHash>
#include <QPdfDocument>
#include <QPdfSelection>

#include "platform/engines/reader_process.h"

namespace pixolan {

namespace {

enum class TQuestion : uint8_t { Open, PageSize, Render, Text, LettersBefore };
enum class TOpened : uint8_t { Well, WrongPassword, Damaged };

template <typename... Values>
QByteArray Pack(const Values&... values) {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    (stream << ... << values);
    return bytes;
}

template <typename T>
T Unpack(QDataStream& stream) {
    T value{};
    stream >> value;
    return value;
}

// ---- In the other process ----

class TPdfReader final : public IReader {
public:
    QByteArray Answer(const QByteArray& request) override {
        QDataStream stream(request);
        const auto question = Unpack<TQuestion>(stream);
        const int page = Unpack<int>(stream);
        switch (question) {
        case TQuestion::Open: {
            const QString password = Unpack<QString>(stream);
            const TOpened result = Open(request.mid(stream.device()->pos()), password);
            return Pack(result, fDocument.pageCount());
        }
        case TQuestion::PageSize:
            return Pack(fDocument.pagePointSize(page));
        case TQuestion::Render: {
            const QSize size = Unpack<QSize>(stream);
            const QRect part = Unpack<QRect>(stream);
            const bool annotations = Unpack<bool>(stream), forLCD = Unpack<bool>(stream);
            return Render(page, size, part, {annotations, forLCD});
        }
        case TQuestion::Text: {
            const int first = Unpack<int>(stream), count = Unpack<int>(stream);
            return Text(page, first, count);
        }
        case TQuestion::LettersBefore: {
            const QPointF start = Unpack<QPointF>(stream), point = Unpack<QPointF>(stream);
            const QTransform flip = Flip(page);
            const QPdfSelection found = fDocument.getSelection(page, flip.map(start), flip.map(point));
            return Pack(found.isValid() ? found.endIndex() : 0);
        }
        }
        return {};
    }

    // The library looks for all fonts of the system when it needs the first one.
    void WarmUp() override {
        QByteArray text = "%PDF-1.4\n"
                          "1 0 obj <</Type/Catalog /Pages 2 0 R>> endobj\n"
                          "2 0 obj <</Type/Pages /Kids[3 0 R] /Count 1>> endobj\n"
                          "3 0 obj <</Type/Page /Parent 2 0 R /MediaBox[0 0 9 9] /Contents 4 0 R"
                          " /Resources<</Font<</F 5 0 R>>>>>> endobj\n"
                          "4 0 obj <</Length 22>> stream\nBT /F 9 Tf (a) Tj ET  \nendstream endobj\n"
                          "5 0 obj <</Type/Font /Subtype/Type1 /BaseFont/Serif>> endobj\n"
                          "trailer <</Root 1 0 R>>\n";
        QBuffer buffer(&text);
        buffer.open(QIODevice::ReadOnly);
        QPdfDocument document;
        document.load(&buffer);
        document.render(0, {9, 9});
    }

    bool Forget() override {
        fDocument.close();
        fBuffer.close();
        fBuffer.setData({});
        fRendered = {};
        return true;
    }

private:
    TOpened Open(const QByteArray& document, const QString& password) {
        fBuffer.setData(document);
        fBuffer.open(QIODevice::ReadOnly);
        fDocument.setPassword(password);
        fDocument.load(&fBuffer);
        return fDocument.error() == QPdfDocument::Error::IncorrectPassword ? TOpened::WrongPassword
               : fDocument.status() == QPdfDocument::Status::Ready         ? TOpened::Well
                                                                           : TOpened::Damaged;
    }

    // The pixels alone. Nothing when the page can't be read.
    QByteArray Render(int page, QSize size, const QRect& part, const TPdfRenderOptions& options) {
        using TFlag = QPdfDocumentRenderOptions::RenderFlag;
        QPdfDocumentRenderOptions::RenderFlags flags;
        flags.setFlag(TFlag::Annotations, options.Annotations);
        flags.setFlag(TFlag::OptimizedForLcd, options.OptimizeForLCD);
        QPdfDocumentRenderOptions wanted;
        wanted.setRenderFlags(flags);
        if (part.size() != size) {
            wanted.setScaledSize(size);
            // The library takes the distance from the first to the last pixel for the width, and would
            // shrink the page by it.
            wanted.setScaledClipRect(part.adjusted(0, 0, 1, 1));
        }
        fRendered = fDocument.render(page, part.size(), wanted).convertToFormat(QImage::Format_ARGB32);
        return QByteArray::fromRawData(reinterpret_cast<const char*>(fRendered.constBits()),
                                       fRendered.sizeInBytes());
    }

    QByteArray Text(int page, int first, int count) {
        const QPdfSelection found =
            count < 0 ? fDocument.getAllText(page) : fDocument.getSelectionAtIndex(page, first, count);
        QList<QRectF> boxes;
        const QTransform flip = Flip(page);
        for (const QPolygonF& box : found.bounds())
            boxes.push_back(flip.mapRect(box.boundingRect()));
        return Pack(found.text(), boxes);
    }

    // The library's text lies in user space, with y counted down from the height of the turned page.
    QTransform Flip(int page) { return {1, 0, 0, -1, 0, fDocument.pagePointSize(page).height()}; }

    QBuffer fBuffer;
    QPdfDocument fDocument;
    QImage fRendered; // while it is sent
};

// ---- In the program ----

class TPdfDisplay final : public IPdfDisplay {
public:
    TPdfDisplay(const QByteArray& document, const QString& password, std::function<bool()> goesOn)
        : fBytes(document), fPassword(password) {
        SetGoesOn(std::move(goesOn));
        Open();
    }

    int PageCount() override { return fPageCount; }

    QSizeF PageSize(int page) override { return Answer<QSizeF>(Ask(TQuestion::PageSize, page)); }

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

    TPdfText Text(int page, int first, int count) override {
        const QByteArray answer = Ask(TQuestion::Text, page, first, count);
        QDataStream stream(answer);
        TPdfText text{Unpack<QString>(stream), {}};
        const auto boxes = Unpack<QList<QRectF>>(stream);
        text.Boxes.assign(boxes.begin(), boxes.end());
        return text;
    }

    int LettersBefore(int page, QPointF start, QPointF point) override {
        return Answer<int>(Ask(TQuestion::LettersBefore, page, start, point));
    }

    void SetGoesOn(std::function<bool()> goesOn) override { fGoesOn = std::move(goesOn); }
    void SetPatience(std::optional<int> milliseconds) override { fPatience = milliseconds; }

private:
    template <typename T>
    static T Answer(const QByteArray& answer) {
        QDataStream stream(answer);
        return Unpack<T>(stream);
    }

    // What a document is worth: large ones may hold maps that take long to draw, a few bytes can't. What is
    // translucent costs much for each pixel.
    TReaderLimits Limits(double pixels) const {
        constexpr double LeastSeconds = 1.5, MostSeconds = 60, BytesPerSecond = 100e3, PixelsPerSecond = 1e6;
        constexpr double LeastMemory = 1.5 * (1 << 30), MostMemory = 8.0 * (1 << 30), MemoryPerByte = 100;
        const auto size = double(fBytes.size());
        return {std::min(LeastSeconds + size / BytesPerSecond, MostSeconds) + pixels / PixelsPerSecond,
                int64_t(std::min(LeastMemory + size * MemoryPerByte, MostMemory))};
    }

    void Open() {
        const QByteArray answer = [&] {
            try {
                fProcess = std::make_unique<TReaderProcess>();
                return fProcess->Ask(Pack(TQuestion::Open, 0, fPassword) + fBytes, Limits(0), fGoesOn);
            } catch (const EPlatformError& error) {
                fProcess.reset();
                throw EPdfError(QStringLiteral("The PDF document can't be read: ") + error.Text());
            }
        }();
        QDataStream stream(answer);
        const auto result = Unpack<TOpened>(stream);
        if (result == TOpened::WrongPassword)
            throw EPdfPassword(QStringLiteral("The PDF document needs a password"));
        if (result == TOpened::Damaged)
            throw EPdfError(QStringLiteral("The file is no PDF document, or it is damaged"));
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

    // Somebody was too impatient for it. Its answer is kept for him.
    void FinishLateOne() try {
        const QByteArray question = fQuestion;
        fLate = {question, Await()};
    } catch (const EPdfBusy&) {
        throw;
    } catch (const EPdfError&) {
        // That was about another page.
    }

    void Begin(const QByteArray& question, int page) {
        const TReaderLimits limits = Limits(fPixels);
        if (!fProcess)
            Open();
        try {
            fProcess->Begin(question, limits);
        } catch (const EReaderEnded&) { // while it had nothing to do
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
                throw EPdfError(QStringLiteral("Reading the PDF document was called off"));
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
    std::function<bool()> fGoesOn;
    std::optional<int> fPatience;
    double fPixels = 0; // that were last asked for

    std::unique_ptr<TReaderProcess> fProcess;
    QByteArray fQuestion; // that it works on
    int fQuestionPage = 0;
    QElapsedTimer fSince;
    std::pair<QByteArray, QByteArray> fLate; // a question and its answer, which nobody has fetched
    QHash<int, QString> fRefused;            // by page: why it is not tried again
};

class TPdfEngine final : public IPdfDisplayEngine {
public:
    // The structure of the first document is read meanwhile.
    TPdfEngine() { TReaderProcess::Prepare(); }

    QString Version() const override { return QString::fromLatin1(qVersion()); }

    std::unique_ptr<IPdfDisplay> Open(const QByteArray& document, const QString& password,
                                      const std::function<bool()>& goesOn) override {
        return std::make_unique<TPdfDisplay>(document, password, goesOn);
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TPdfEngine)
PIXOLAN_READER(pixolan::TPdfReader)
