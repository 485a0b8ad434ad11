// A few bytes can keep the library busy for ever. So documents are read in processes of their own, and the
// program never loads it.
#include "platform/engines/svg_engine.h"

#include <algorithm>
#include <atomic>

#include "platform/adapters/svg_questions.h"
#include "platform/engines/reader_process.h"
#include "platform/memory.h"

#undef signals // a name of Qt's, and of a member in the headers below
#include <librsvg/rsvg.h>

namespace pixolan {

namespace {

constexpr TEngineName Reader{"svg_reader", ISvgEngine::cName.Package};

class TSvgDrawing final : public ISvgDrawing {
public:
    explicit TSvgDrawing(const QByteArray& document)
        : fBytes(document.size()), fSize(Unpack<QSizeF>(Ask(Pack(TSvgQuestion::Open), 0, document))) {}

    QSizeF Size() override { return fSize; }

    QImage Draw(QSize size, const QRect& part, const QString& element) override {
        const int64_t pixels = int64_t(part.width()) * part.height();
        if (size.isEmpty() || part.isEmpty())
            return {};
        auto* bytes = new QByteArray(Ask(Pack(TSvgQuestion::Draw, element.toUtf8(), size, part), pixels));
        QImage image(
            reinterpret_cast<uchar*>(bytes->data()), part.width(), part.height(), 4 * part.width(),
            QImage::Format_ARGB32_Premultiplied, [](void* data) { delete static_cast<QByteArray*>(data); },
            bytes);
        image.convertTo(QImage::Format_ARGB32);
        return image;
    }

    QRectF PaintedArea(const QString& element) override {
        return Unpack<QRectF>(Ask(Pack(TSvgQuestion::PaintedArea, element.toUtf8()), 0));
    }

private:
    // What a drawing is worth: large ones may be maps that take long, a few bytes can't.
    TReaderLimits Limits(int64_t pixels) const {
        constexpr double LeastSeconds = 5, MostSeconds = 60, BytesPerSecond = 1e6, PixelsPerSecond = 2e6;
        constexpr int64_t LeastMemory = int64_t(3) << 29, MemoryPerByte = 100, MemoryPerPixel = 40;
        return {std::min(LeastSeconds + double(fBytes) / BytesPerSecond + double(pixels) / PixelsPerSecond,
                         MostSeconds),
                std::min(LeastMemory + fBytes * MemoryPerByte + pixels * MemoryPerPixel, AvailableMemory())};
    }

    QByteArray Ask(const QByteArray& question, int64_t pixels, const QByteArray& document = {}) try {
        return fProcess.Ask(question, Limits(pixels), {}, document);
    } catch (const EReaderMissing&) {
        throw;
    } catch (const EReaderEnded& error) {
        throw EPlatformError(QStringLiteral("SVG: the drawing can't be read: ") + error.Text());
    }

    const int64_t fBytes;
    TReaderProcess fProcess{Reader};
    const QSizeF fSize;
};

class TSvgEngine final : public ISvgEngine {
public:
    // The file is read meanwhile.
    TSvgEngine() { TReaderProcess::Prepare(Reader); }

    QString Version() const override { return QStringLiteral(LIBRSVG_VERSION); }

    std::unique_ptr<ISvgDrawing> Open(const QByteArray& document) override {
        if (!fIsMissing)
            try {
                return std::make_unique<TSvgDrawing>(document);
            } catch (const EReaderMissing&) {
                fIsMissing = true; // starting a process each time would cost more than most drawings
            }
        throw EEngineMissing(
            QStringLiteral("Drawings need the package %1").arg(QLatin1String(cName.Package)));
    }

private:
    std::atomic<bool> fIsMissing = false;
};

}

}

PIXOLAN_ENGINE(pixolan::TSvgEngine)
