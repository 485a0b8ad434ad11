// Runs in a separate process: see svg.cpp.
#include <algorithm>
#include <memory>
#include <new>

#include <QRectF>
#include <QScopeGuard>

#include "platform/adapters/svg_questions.h"
#include "platform/engines/reader_process.h"
#include "platform/memory.h"

#undef signals // Qt's macro has the name of a member in the headers below
#include <librsvg/rsvg.h>

namespace pixolan {

namespace {

template <auto Function>
struct TRelease {
    template <typename T>
    void operator()(T* object) const {
        Function(object);
    }
};

// Turns an error of the library into one of ours.
class TFailure {
public:
    ~TFailure() { g_clear_error(&fError); }
    operator GError**() { return &fError; }
    void Check(bool done) const {
        if (!done)
            throw EPlatformError(QStringLiteral("SVG: ") +
                                 QString::fromUtf8(fError ? fError->message : "the drawing can't be read"));
    }

private:
    GError* fError = nullptr;
};

// The parser's limits stop documents that expand without end. Only large documents may exceed them, as
// embedded photographs are long texts.
RsvgHandleFlags FlagsFor(const QByteArray& document) {
    constexpr qsizetype LongestText = 10'000'000;
    return document.size() > LongestText ? RSVG_HANDLE_FLAG_UNLIMITED : RSVG_HANDLE_FLAGS_NONE;
}

class TSvgReader final : public IReader {
public:
    QByteArray Answer(const QByteArray& request) override try {
        QDataStream stream(request);
        const auto question = Unpack<TSvgQuestion>(stream);
        const QByteArray element = Unpack<QByteArray>(stream);
        const QSizeF size = Unpack<QSizeF>(stream);
        const QRect part = Unpack<QRect>(stream);
        const QSize pixels = Unpack<QSize>(stream);
        if (!stream.atEnd())
            Open(request.mid(stream.device()->pos()));
        switch (question) {
        case TSvgQuestion::Size:
            return Pack(Size());
        case TSvgQuestion::Draw:
            return Draw(size, part, pixels, element);
        case TSvgQuestion::PaintedArea:
            return Pack(PaintedArea(element));
        }
        return {};
    } catch (const EPlatformError&) {
        fHasFailed = fHasFailed || fDocument; // a document that can't be opened does no harm
        throw;
    }

    QByteArrayView Unfinished() const override { return fUnfinished; }

    // Draws a letter, as the library looks for all fonts of the system when it needs the first one.
    void WarmUp() override {
        Open(R"(<svg xmlns="http://www.w3.org/2000/svg"><text y="9">a</text></svg>)");
        Draw({9, 9}, {0, 0, 9, 9}, {9, 9}, {});
        Forget();
    }

    // The process isn't used again after a failure: once a letter was too large, the library draws no more
    // letters of that font.
    bool Forget() override {
        fDocument.reset();
        fPicture.reset();
        return !fHasFailed;
    }

private:
    // The document gets no address of its own, so it can't reach anything that it links to.
    void Open(const QByteArray& document) {
        const std::unique_ptr<GInputStream, TRelease<g_object_unref>> stream(
            g_memory_input_stream_new_from_data(document.constData(), document.size(), nullptr));
        TFailure failure;
        fDocument.reset(
            rsvg_handle_new_from_stream_sync(stream.get(), nullptr, FlagsFor(document), nullptr, failure));
        failure.Check(fDocument != nullptr);
        rsvg_handle_set_dpi(fDocument.get(), 96);
        fHasTiles = document.contains("feTile");
    }

    QSizeF Size() const {
        double width = 0, height = 0;
        if (rsvg_handle_get_intrinsic_size_in_pixels(fDocument.get(), &width, &height))
            return {width, height};
        return ViewBox().size();
    }

    QRectF ViewBox() const {
        gboolean hasBox = false;
        RsvgRectangle box{};
        rsvg_handle_get_intrinsic_dimensions(fDocument.get(), nullptr, nullptr, nullptr, nullptr, &hasBox,
                                             &box);
        return hasBox ? QRectF(box.x, box.y, box.width, box.height) : QRectF();
    }

    // A document without a view box can only be drawn at its own size, and is stretched afterwards.
    QSizeF Viewport(QSizeF size) const {
        const QSizeF own = Size();
        return own.isEmpty() || !ViewBox().isEmpty() ? size : own;
    }

    static QByteArray Fragment(const QByteArray& element) {
        return element.isEmpty() ? element : '#' + element;
    }

    // `pixels` is the size of the result, to which the part is scaled. The picture of an element begins with
    // its first row that isn't empty, as copying takes longer than drawing an arrow.
    QByteArray Draw(QSizeF size, const QRect& part, QSize pixels, const QByteArray& element) {
        fPicture.reset(); // gives its memory back first
        // The surface takes no memory until something is painted on it. A group comes there as a whole, after
        // its parts have been drawn elsewhere.
        fPicture.reset(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, pixels.width(), pixels.height()));
        char* const bytes = reinterpret_cast<char*>(cairo_image_surface_get_data(fPicture.get()));
        if (!bytes)
            throw std::bad_alloc();
        PreferLargePages(bytes, int64_t(4) * pixels.width() * pixels.height());
        const auto drawn = QByteArray::fromRawData(bytes, qsizetype(4) * pixels.width() * pixels.height());
        fUnfinished = drawn;
        const QScopeGuard stop([&] { fUnfinished = {}; });
        const std::unique_ptr<cairo_t, TRelease<cairo_destroy>> painter(cairo_create(fPicture.get()));
        const QSizeF viewport = Viewport(size);
        const RsvgRectangle whole{0, 0, viewport.width(), viewport.height()};
        cairo_scale(painter.get(), double(pixels.width()) / part.width(),
                    double(pixels.height()) / part.height());
        cairo_translate(painter.get(), -part.x(), -part.y());
        cairo_scale(painter.get(), size.width() / viewport.width(), size.height() / viewport.height());
        TFailure failure;
        failure.Check(element.isEmpty()
                          ? rsvg_handle_render_document(fDocument.get(), painter.get(), &whole, failure)
                          : rsvg_handle_render_layer(fDocument.get(), painter.get(),
                                                     Fragment(element).constData(), &whole, failure));
        cairo_surface_flush(fPicture.get());
        if (element.isEmpty() || pixels != part.size())
            return drawn;
        const auto* const first = reinterpret_cast<const uint32_t*>(bytes);
        const auto* const lastRow = first + qsizetype(pixels.width()) * (pixels.height() - 1);
        const auto* const ink = std::find_if(first, lastRow, [](uint32_t pixel) { return pixel != 0; });
        const qsizetype start = (ink - first) / pixels.width() * pixels.width() * 4;
        return QByteArray::fromRawData(bytes + start, drawn.size() - start);
    }

    // The library measures a document with a size of its own at that size, whatever size it is given. A tiny
    // one saves the work of the filters, but ends the process if a filter has tiles.
    QRectF PaintedArea(const QByteArray& element) {
        RsvgRectangle whole{0, 0, 1, 1};
        if (fHasTiles || !rsvg_handle_get_intrinsic_size_in_pixels(fDocument.get(), nullptr, nullptr))
            whole = {0, 0, Size().width(), Size().height()};
        RsvgRectangle painted{};
        TFailure failure;
        failure.Check(rsvg_handle_get_geometry_for_layer(
            fDocument.get(), element.isEmpty() ? nullptr : Fragment(element).constData(), &whole, &painted,
            nullptr, failure));
        return {painted.x, painted.y, painted.width, painted.height};
    }

    std::unique_ptr<RsvgHandle, TRelease<g_object_unref>> fDocument;
    std::unique_ptr<cairo_surface_t, TRelease<cairo_surface_destroy>> fPicture; // holds the last answer
    QByteArrayView fUnfinished; // its pixels while it is being drawn
    bool fHasTiles = false;
    bool fHasFailed = false;
};

}

}

PIXOLAN_READER(pixolan::TSvgReader)
