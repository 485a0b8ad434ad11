// A few bytes can keep the library busy for ever. So documents are read in separate processes, and the
// program never loads the library.
#include "platform/engines/svg_engine.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <utility>

#include "platform/adapters/svg_questions.h"
#include "platform/engines/reader_process.h"
#include "platform/memory.h"

#undef signals // Qt's macro has the name of a member in the headers below
#include <librsvg/rsvg.h>

namespace pixolan {

namespace {

constexpr TEngineName Reader{"svg_reader", ISvgEngine::EngineName.Package};

class TSvgDrawing final : public ISvgDrawing {
public:
    TSvgDrawing(const QByteArray& document, const std::function<bool()>& goesOn, bool hasOneQuestion = false,
                int64_t countedSize = INT64_MAX)
        : fDocument(document), fBytes(std::min<int64_t>(document.size(), countedSize)), fGoesOn(goesOn),
          fHasOneQuestion(hasOneQuestion) {
        Start();
    }

    QSizeF Size() override {
        if (!fSize)
            fSize = Unpack<QSizeF>(Ask(TSvgQuestion::Size, {}));
        return *fSize;
    }

    QImage Draw(QSizeF size, const QRect& part, const QString& element) override {
        if (size.isEmpty() || part.isEmpty())
            return {};
        // Half the pixels in each direction take a quarter of the memory.
        QSize pixels = part.size();
        for (double pagePixels = size.width() * size.height();; pagePixels /= 4, pixels /= 2) {
            try {
                return ImageOf(Ask(TSvgQuestion::Draw, element, size, part, pixels), pixels, part.size());
            } catch (const ESvgWithoutEnd& error) {
                constexpr double Small = 1e6; // which can't be the reason
                const bool isCalledOff = fGoesOn && !fGoesOn();
                if (isCalledOff || error.IsLate || pagePixels < Small)
                    throw;
            }
            Start();
        }
    }

    QRectF PaintedArea(const QString& element) override {
        return Unpack<QRectF>(Ask(TSvgQuestion::PaintedArea, element));
    }

    double ProcessorTime() const override {
        return fSecondsBefore + (fProcess ? fProcess->ProcessorTime() : 0);
    }

private:
    void Start() {
        fSecondsBefore = ProcessorTime();
        fProcess.reset(); // gives its memory back first
        fProcess.emplace(Reader, fHasOneQuestion);
        fUnsent = fDocument;
    }

    // `drawn` is the size at which the picture was drawn. It is enlarged to `size`.
    static QImage ImageOf(QByteArray pixels, QSize drawn, QSize size) {
        if (pixels.isEmpty())
            return {};
        auto* bytes = new QByteArray(std::move(pixels));
        const int row = 4 * drawn.width(), rows = int(bytes->size() / row);
        QImage image(
            reinterpret_cast<uchar*>(bytes->data()), drawn.width(), rows, row,
            QImage::Format_ARGB32_Premultiplied, [](void* data) { delete static_cast<QByteArray*>(data); },
            bytes);
        image.setOffset({0, drawn.height() - rows});
        return drawn == size ? image : image.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    }

    // The time for all attempts together. Large documents get more time and memory, as they may be maps.
    // These take up to half a second for each megabyte, and four times as long on a slow machine. `pixels` is
    // the size of the result.
    double Seconds(int64_t pixels) const {
        constexpr double Least = 3, Most = 60, BytesPerSecond = 550e3, PixelsPerSecond = 40e6;
        return std::min(std::max(Least, double(fBytes) / BytesPerSecond) + double(pixels) / PixelsPerSecond,
                        Most);
    }

    TReaderLimits Limits(int64_t pixels) const {
        constexpr double LeastLeft = 0.5; // seconds
        constexpr int64_t UsualMemory = int64_t(1) << 30, MemoryPerPixel = 40;
        const int64_t more = fBytes * MemoryPerByte + pixels * MemoryPerPixel;
        // Small drawings don't ask for the available memory, as that takes as long as drawing an icon.
        return {std::max(Seconds(pixels) - fSecondsBefore, LeastLeft),
                more < UsualMemory / 2 ? UsualMemory : std::min(UsualMemory + more, AvailableMemory())};
    }

    // Filters reserve more memory than they use, so the limit above must be higher than this one.
    bool GoesOn() const {
        constexpr int64_t MostUsed = int64_t(970) << 20; // a gigabyte with what the program itself needs
        if (fProcess->UsedMemory() + KeptBytes > MostUsed + fBytes * MemoryPerByte)
            throw EReaderEnded(QStringLiteral("it takes too much memory"));
        return !fGoesOn || fGoesOn();
    }

    QByteArray Ask(TSvgQuestion question, const QString& element, QSizeF size = {}, const QRect& part = {},
                   QSize pixels = {0, 0}) try {
        if (!fProcess)
            Start();
        return fProcess->Ask(
            Pack(question, element.toUtf8(), size, part, pixels),
            Limits(int64_t(part.width()) * part.height()), [this] { return GoesOn(); },
            std::exchange(fUnsent, {}));
    } catch (const EReaderMissing&) {
        throw;
    } catch (EReaderEnded& error) {
        ESvgWithoutEnd withoutEnd(error.IsLate ? QStringLiteral("SVG: the whole drawing takes too long")
                                               : QStringLiteral("SVG: the whole drawing can't be read: ") +
                                                     error.Text());
        withoutEnd.Part = ImageOf(std::move(error.Unfinished), pixels, part.size());
        withoutEnd.IsLate = error.IsLate;
        throw withoutEnd;
    } catch (const EPlatformError&) {
        // The caller may mend the document and try again, which would take as long.
        if (ProcessorTime() < Seconds(0) / 2)
            throw;
        throw ESvgWithoutEnd(QStringLiteral("SVG: the drawing is damaged or too complex"));
    }

    static constexpr int64_t MemoryPerByte = 100;

    const QByteArray fDocument;
    QByteArray fUnsent;   // the document, until it is sent with the first question
    const int64_t fBytes; // by which its time and memory are limited
    const std::function<bool()> fGoesOn;
    const bool fHasOneQuestion;
    std::optional<TReaderProcess> fProcess; // missing if a further one couldn't be started
    double fSecondsBefore = 0;              // which an earlier process has taken
    std::optional<QSizeF> fSize;
};

class TSvgEngine final : public ISvgEngine {
public:
    // The process starts while the file is read.
    TSvgEngine() { TReaderProcess::Prepare(Reader); }

    QString Version() const override { return QStringLiteral(LIBRSVG_VERSION); }

    void Expect(size_t drawings) override { TReaderProcess::Prepare(Reader, drawings); }

    std::unique_ptr<ISvgDrawing> Open(const QByteArray& document,
                                      const std::function<bool()>& goesOn) override {
        return UnlessMissing([&] {
            auto drawing = std::make_unique<TSvgDrawing>(document, goesOn);
            drawing->Size();
            return drawing;
        });
    }

    QImage Draw(const QByteArray& document, QSizeF size, QSize picture, const std::function<bool()>& goesOn,
                int64_t countedSize) override {
        return UnlessMissing([&] {
            return TSvgDrawing(document, goesOn, true, countedSize).Draw(size, QRect({}, picture), {});
        });
    }

private:
    // Remembers a missing library, as starting a process each time would cost more than most drawings.
    template <typename F>
    std::invoke_result_t<F> UnlessMissing(F&& work) {
        if (!fIsMissing)
            try {
                return work();
            } catch (const EReaderMissing&) {
                fIsMissing = true;
            }
        throw EEngineMissing(
            QStringLiteral("Drawings need the package %1").arg(QLatin1String(EngineName.Package)));
    }

    std::atomic<bool> fIsMissing = false;
};

}

}

PIXOLAN_ENGINE(pixolan::TSvgEngine)
