// Draws SVG documents into the picture, and writes them from the picture or from the layers of the view.
#include <algorithm>
#include <optional>

#include <QCoreApplication>

#include <libdeflate.h>

#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/progress.h"
#include "io/doors/door.h"
#include "io/formats/file_formats.h"
#include "io/picture/written_picture.h"
#include "layers/model/layer_host.h"
#include "layers/pxxSVG.h"
#include "layers/svg/svg_document.h"
#include "layers/svg/svg_pictures.h"
#include "layers/svg/svg_writer.h"
#include "params/io_params.h"
#include "platform/engines/svg_engine.h"
#include "platform/files/files.h"

namespace pixolan {

// The type under which the registry has a renderer that is better than the library's own parser: the engine,
// or the plug-in of a program. Everywhere else, SVG documents have the type ioSVG.
static constexpr TIOFileType ioDrawnSVG = 4118;

// Returns an empty text for a damaged document.
static QByteArray MendedSVG(const QString& text, int64_t countedSize) {
    const TSVGDocument document(text, {}, countedSize);
    return document.Error().isEmpty() ? document.Content(document.Root()).toUtf8() : QByteArray();
}

// Whether only the paper was drawn. It may have margins, and covers its outermost pixels only in part.
static bool IsPlain(const QImage& image) {
    const QRect inside = InkOf(image).adjusted(1, 1, -1, -1);
    if (inside.isEmpty())
        return true;
    const auto row = [&](int y) {
        return reinterpret_cast<const QRgb*>(image.constScanLine(y)) + inside.left();
    };
    for (int y = inside.top(); y <= inside.bottom(); ++y)
        if (std::count(row(y), row(y) + inside.width(), *row(inside.top())) < inside.width())
            return false;
    return true;
}

// Draws the document with the engine. If drawing takes too long, returns what was drawn until then. Returns a
// null image if only the paper was drawn, if the engine is missing, or if the document is damaged: the parser
// then draws what it can. The parser is much faster with lines that cross each other thousands of times.
// `text` is the document as the parser has read it, which tolerates more errors than the engine.
static QImage DrawWhole(const QByteArray& document, const QString& text, QSize picture, QSizeF page,
                        int64_t countedSize, TProgressRec& progress, bool& isPartial) try {
    const auto goesOn = [&] { return NotifyProgress(progress, 0); };
    return Engine<ISvgEngine>().Draw(document, page, picture, goesOn, countedSize);
} catch (const EEngineMissing&) {
    return {};
} catch (const EPlatformError& error) {
    const auto* withoutEnd = dynamic_cast<const ESvgWithoutEnd*>(&error);
    isPartial = withoutEnd != nullptr;
    if (const QByteArray mended = isPartial ? QByteArray() : MendedSVG(text, countedSize); !mended.isEmpty())
        return DrawWhole(mended, {}, picture, page, countedSize, progress, isPartial);
    ReportFailureReason(error.Text());
    return withoutEnd && !IsPlain(withoutEnd->Part) ? withoutEnd->Part : QImage();
}

static void ReadSVG(TCodecLoad& load, TSize size, bool maintainAR) {
    const TPXFileFormatInfo* drawer = GetFileFormatInfoByType(ioDrawnSVG);
    if (load.Bitmap && drawer && drawer->ServedAs == 0)
        return drawer->ReadFunction(load.Stream, load.Bitmap, load.Params, load.Progress);
    // The engine starts while the document is being read.
    const bool isDrawn = load.Bitmap && drawer && IsEngineAvailable<ISvgEngine>();
    const QByteArray file = load.Stream.ReadBytes(BytesLeft(load.Stream));
    TMemoryStream document(file);
    TPXSVGParser parser;
    parser.ProcessDefines = true;
    parser.Progress = &load.Progress;
    bool isPartial = false;
    if (isDrawn)
        parser.DrawDocument = [&](QSize picture, QSizeF page) {
            const QByteArray bytes = UnpackSVG(file);
            return DrawWhole(bytes, parser.SvgRawContent(), picture, page, CountedSVGSize(file, bytes.size()),
                             load.Progress, isPartial);
        };
    TPXBitmap unused;
    if (!parser.ParseSVG({}, &document, load.Bitmap ? *load.Bitmap : unused, size, maintainAR,
                         load.IO.NativePixelFormat(), !load.Bitmap)) {
        if (!isPartial)
            ReportFailureReason("SVG: the drawing is damaged or too complex");
        isPartial = true;
    }
    if (isPartial)
        load.IO.SetAborting(true);
    TIOParams& params = load.Params;
    params.Width = params.OriginalWidth = RoundCoordinate(parser.SvgWidth());
    params.Height = params.OriginalHeight = RoundCoordinate(parser.SvgHeight());
    const TPXPixelFormat format = load.Bitmap ? load.Bitmap->PixelFormat() : px24RGB;
    params.BitsPerSample = format == px1g ? 1 : 8;
    params.SamplesPerPixel = format == px1g || format == px8g ? 1 : 3;
    params.SVG_TagCount = parser.SvgTagCount();
    params.SVG_Title = parser.SvgTitle();
    params.SetImageCount(1);
    params.UpdateDpi(dpiResetToDefault);
}

static TCodecFormat SVGFormat(TSize size, bool maintainAR) {
    return {.FileType = ioSVG,
            .Read = [=](TCodecLoad& load) { ReadSVG(load, size, maintainAR); },
            .HasResolution = false};
}

bool TPixolanIO::ImportFromFileSVG(const QString& fileName, int width, int height, bool maintainAR) {
    return LoadCodecFile(*this, SVGFormat({width, height}, maintainAR), fileName).value_or(0) >= 0;
}

bool TPixolanIO::ImportFromStreamSVG(TStream& stream, int width, int height, bool maintainAR) {
    return RunOperation([&] { LoadCodecStream(*this, SVGFormat({width, height}, maintainAR), stream); });
}

// Never queued, as layers belong to the GUI thread. The current layer need not have a bitmap.
void TPixolanIO::SaveToStreamSVG(TStream& stream) {
    SaveView([&] {
        auto* view = dynamic_cast<TPXLayerHost*>(AttachedPixolan());
        TProgressRec progress = view ? ProgressOnView() : ProgressRecord();
        std::optional<TWrittenPicture> picture;
        if (!view && PrepareBitmap(true, {}, false))
            picture.emplace(*PXBitmap(), Params(), ioSVG);
        SvgWriteStream(stream, view, picture ? &picture->Bitmap() : nullptr, Params(), progress);
    });
}

static QByteArray Gzipped(const QByteArray& text) {
    constexpr int UsualLevel = 6;
    const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> compressor(
        libdeflate_alloc_compressor(UsualLevel), libdeflate_free_compressor);
    QByteArray file(qsizetype(libdeflate_gzip_compress_bound(compressor.get(), size_t(text.size()))), 0);
    file.resize(qsizetype(libdeflate_gzip_compress(compressor.get(), text.constData(), size_t(text.size()),
                                                   file.data(), size_t(file.size()))));
    return file;
}

void TPixolanIO::SaveToFileSVG(const QString& fileName) {
    SaveView([&] {
        TFileReplacement file(fileName);
        TMemoryStream text;
        const bool isCompressed = FileHasExt(fileName, ".svgz");
        SaveToStreamSVG(isCompressed ? static_cast<TStream&>(text) : file.Stream());
        if (Aborting())
            return;
        if (isCompressed)
            file.Stream().WriteBytes(Gzipped(text.Bytes()));
        file.Commit();
        TakeNameOfSaved(fileName, ioSVG);
    });
}

void OpenSVGDoor() {
    static const TCodecFormat parameters = SVGFormat({-1, -1}, true);
    TPXFormatMethods methods{.Codec = &parameters};
    methods.LoadFromFile = [](TPixolanIO& io, const QString& fileName, TSize size) {
        return io.ImportFromFileSVG(fileName, size.Width, size.Height, true);
    };
    methods.LoadFromStream = [](TPixolanIO& io, TStream& stream, TSize size) {
        return io.ImportFromStreamSVG(stream, size.Width, size.Height, true);
    };
    methods.SaveToFile = &TPixolanIO::SaveToFileSVG;
    methods.SaveToStream = &TPixolanIO::SaveToStreamSVG;
    RegisterFormatMethods(ioSVG, methods);
    auto drawer = std::make_unique<TPXFileFormatInfo>();
    drawer->FileType = ioDrawnSVG;
    drawer->FullName = QStringLiteral("Scalable Vector Graphics");
    drawer->ServedAs = ioSVG;
    RegisterFileFormat(std::move(drawer));
    // When the program is started with a drawing, the engine starts while the window is being built, so that
    // the drawing appears sooner.
    if (std::ranges::any_of(QCoreApplication::arguments().mid(1), [](const QString& argument) {
            return FileHasExt(argument, ".svg") || FileHasExt(argument, ".svgz");
        }))
        IsEngineAvailable<ISvgEngine>();
}

}
