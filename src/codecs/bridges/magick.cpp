#include "codecs/bridges/magick.h"

#include <cmath>

#include <QCoreApplication>
#include <QThread>
#include <QXmlStreamReader>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "foundation/containers/dictionary.h"
#include "foundation/desktop/file_names.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "layers/svg/svg_document.h"
#include "params/buffered_streams.h"
#include "params/io_params.h"
#include "platform/engines/magick_engine.h"
#include "platform/files/files.h"
#include "platform/text/text.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

using TMagickFormat = TPXMiscPluginsImageMagick_Format;

// ---- The libraries ----

static std::atomic<IMagickEngine*> gRunningEngine = nullptr;

// Loads the libraries if necessary. Raises EEngineMissing.
static IMagickEngine& RunningEngine(const QString& folder = {}) {
    if (IMagickEngine* engine = gRunningEngine)
        return *engine;
    PXGlobalSettings().AppendDLLLoadingLog("IMAGEMAGICK INITIALIZATION...", true);
    try {
        auto& engine = static_cast<IMagickEngine&>(EngineLoader<IMagickEngine>().Load(folder));
        engine.Start();
        PXGlobalSettings().AppendDLLLoadingLog("ImageMagick " + engine.Version() + ": Loaded");
        return *(gRunningEngine = &engine);
    } catch (const EEngineMissing& error) {
        PXGlobalSettings().AppendDLLLoadingLog(error.Text() + ": FAILED");
        throw;
    }
}

bool TPXMiscPluginsImageMagick::IsAvailable(const QString& folder) {
    try {
        RunningEngine(folder);
        return true;
    } catch (const EEngineMissing&) {
        return false;
    }
}

void TPXMiscPluginsImageMagick::Initialize(bool reinitialize, const QString& folder) {
    if (reinitialize)
        Finalize();
    IsAvailable(folder);
}

void TPXMiscPluginsImageMagick::Finalize() {
    if (IMagickEngine* engine = gRunningEngine.exchange(nullptr))
        engine->Stop();
}

// ---- Coders ----

static constexpr int HeadSize = 8192;

static QByteArrayList CodersOf(const TMagickFormat& format) {
    return QByteArray(format.Ext).split(';');
}

// Refuses drawings that link to other files, as the library would open whatever is named there, with any of
// its coders.
static void RefuseLinkedPictures(const QByteArray& svg) {
    QXmlStreamReader xml(UnpackSVG(svg));
    xml.setNamespaceProcessing(false);
    while (!xml.atEnd())
        if (xml.readNext() == QXmlStreamReader::StartElement &&
            xml.qualifiedName().endsWith(u"image", Qt::CaseInsensitive))
            for (const QXmlStreamAttribute& link : xml.attributes())
                if (link.qualifiedName().endsWith(u"href", Qt::CaseInsensitive) &&
                    !link.value().startsWith(u"data:"))
                    throw EImageDataError("SVG", "the drawing takes a picture from another file");
    if (xml.hasError())
        throw EImageDataError("SVG", xml.errorString());
}

namespace {

// A file for the library. Its bytes are read only when they are needed.
class TMagickInput {
public:
    // Raises EImageDataError for a file that the library must not be given.
    TMagickInput(TStream& stream, const TMagickFormat& format, const QString& fileName = {})
        : fStream(stream), fStart(stream.Position()), fSize(BytesLeft(stream)) {
        ChooseCoder(format, fileName);
    }

    int64_t Size() const { return fSize; }
    void Read(IMagickWand& wand) { wand.Read(fCoder, Bytes()); }

    // If the bytes have been checked, passes them instead of the file, which may have changed since.
    void Ping(IMagickWand& wand) {
        if (const TFileStream* file = WholeFile(); file && !fBytes)
            wand.Ping(fCoder, file->Handle());
        else
            wand.Ping(fCoder, Bytes());
    }

private:
    // Returns null when the stream is something else.
    const TFileStream* WholeFile() const {
        const auto* buffered = dynamic_cast<const TPXBufferedReadStream*>(&fStream);
        const auto* file = dynamic_cast<const TFileStream*>(buffered ? &buffered->Input() : &fStream);
        return file && file->Size() == fSize ? file : nullptr;
    }

    const QByteArray& Bytes() {
        if (!fBytes) {
            fStream.SetPosition(fStart);
            fBytes = fStream.ReadBytes(fSize);
        }
        return *fBytes;
    }

    // Always chooses one of the format's own coders, whatever content and name say.
    void ChooseCoder(const TMagickFormat& format, const QString& fileName) {
        const QByteArrayList coders = CodersOf(format);
        fCoder = GetFileExtLower(fileName, false).toUpper().toLatin1();
        if (!coders.contains(fCoder))
            fCoder = RunningEngine().CoderOf(fStream.ReadBytes(HeadSize));
        if (!coders.contains(fCoder))
            fCoder = coders.first();
        // The coder "RGB" means samples without a header, and other coders for "SVG" try another program
        // first.
        if (fCoder == "RGB")
            fCoder = "SGI";
        if (fCoder.contains("SVG")) {
            RefuseLinkedPictures(Bytes());
            fCoder = fCoder == "RSVG" ? fCoder : "MSVG";
        }
    }

    TStream& fStream;
    int64_t fStart, fSize;
    std::optional<QByteArray> fBytes;
    QByteArray fCoder;
};

}

bool IsMagickStream(TStream& stream, const TMagickFormat& format) {
    return PeekStream(stream, false, [&] {
        return CodersOf(format).contains(RunningEngine().CoderOf(stream.ReadBytes(HeadSize)));
    });
}

int GetMagickImageCount(TStream& stream, const TMagickFormat& format) {
    return PeekStream(stream, 0, [&] {
        const std::unique_ptr<IMagickWand> wand = RunningEngine().NewWand();
        TMagickInput(stream, format).Ping(*wand);
        return wand->PageCount();
    });
}

int TPXMiscPluginsImageMagick::MagickPageCount(TStream& stream) {
    const auto formats = MagickFormats();
    return GetMagickImageCount(
        stream, *std::find_if(formats.begin(), formats.end(),
                              [](const TMagickFormat& format) { return format.Typ == ioPlugInPDF; }));
}

// ---- Progress and options ----

// The work has two halves: the library's own, and the transfer of the rows. Handlers may touch windows, so
// they are called on the main thread only. Returns false when the caller wants to stop.
static bool ReportProgress(TProgressRec& progress, int half, int percent, int& lastPercent) {
    const QCoreApplication* application = QCoreApplication::instance();
    if (application && QThread::currentThread() == application->thread())
        NotifyProgressIfChanged(progress, half * 50 + percent / 2, lastPercent);
    return !progress.Aborting || !*progress.Aborting;
}

static void PassOptions(IMagickWand& wand, TIOParams& params) {
    if (!params.Dict().HasKey("ImageMagick"))
        return;
    const TPXDictionary& options = params.Dict().GetDictionary("ImageMagick");
    options.ForEach([&](const QString& key, const TPXDictionaryValue&) {
        if (!key.isEmpty())
            wand.SetOption(key.toUtf8(), options.GetString(key).toUtf8());
    });
}

// ---- Reading ----

namespace {

class TMagickReader {
public:
    TMagickReader(TStream& stream, TIOParams& params, TProgressRec& progress, const TMagickFormat& format)
        : fParams(params), fProgress(progress), fFormat(format), fFile(stream, format, params.Filename) {}
    void Read(TPXBitmap* bitmap);

private:
    enum class TExtent : uint8_t { Facts, Pixels };
    std::unique_ptr<IMagickWand> OpenPage(TExtent extent);
    QString ChooseDensity();
    void FactsToParams(const TMagickFacts& facts, TPXPixelFormat format);
    void ExportRows(IMagickWand& wand, TPXBitmap& bitmap, bool withAlpha);

    TIOParams& fParams;
    TProgressRec& fProgress;
    const TMagickFormat& fFormat;
    TMagickInput fFile;
    QString fDensity;
    int fPercent = 0;
};

}

std::unique_ptr<IMagickWand> TMagickReader::OpenPage(TExtent extent) {
    std::unique_ptr<IMagickWand> wand = RunningEngine().NewWand();
    if (!fDensity.isEmpty())
        wand->SetOption("density", fDensity.toUtf8());
    PassOptions(*wand, fParams);
    if (fFormat.Typ == ioPlugInSVG)
        wand->SetTransparentBackground();
    // A Photo CD holds one picture in six sizes: the index chooses among them, the largest by default.
    const int index = fParams.ImageIndex();
    const bool isPhotoCD = fFormat.Typ == ioPlugInPhotoCD;
    constexpr int EndOfThirdSize = 0xC2000; // where some files end
    if (isPhotoCD)
        wand->SetScene(index != 0 ? index : fFile.Size() > EndOfThirdSize ? 6 : 3);

    if (extent == TExtent::Facts) {
        fFile.Ping(*wand);
    } else {
        wand->SetMonitor([this](int percent) { return ReportProgress(fProgress, 0, percent, fPercent); });
        fFile.Read(*wand);
    }
    const int count = wand->PageCount();
    fParams.SetImageCount(count);
    if (index < 0 || index > (isPhotoCD ? 6 : count - 1))
        throw EImageDataError(fFormat.Des,
                              FormatTextDot("there is no page %d, the file has %d", index + 1ll, count));
    wand->SelectPage(isPhotoCD ? 0 : index);
    return wand;
}

// Returns an empty text for the file's own density.
QString TMagickReader::ChooseDensity() {
    const TPXDictionary& options = fParams.Dict();
    for (const char* key : {"PDF:Density", "ImageMagick:Density"})
        if (options.HasKey(key))
            return options.GetString(key);

    auto side = [&](const char* key, int loadTo) {
        const int asked = options.GetInteger(key, 0);
        return asked == 0 && fParams.AutoScaleImport ? loadTo : asked;
    };
    const double scale = options.GetDouble("ImageMagick:Scale", 0);
    TSize box{side("ImageMagick:Width", fParams.LoadToWidth),
              side("ImageMagick:Height", fParams.LoadToHeight)};
    if (scale <= 0 && box.Width <= 0 && box.Height <= 0)
        return {};
    const TMagickFacts own = OpenPage(TExtent::Facts)->Facts();
    if (own.DpiX <= 0 || own.DpiY <= 0 || own.Width < 1 || own.Height < 1)
        return {};

    double scaleX = scale, scaleY = scale;
    if (scale <= 0) {
        if (box.Width > 0 && box.Height > 0 && options.GetBoolean("ImageMagick:AspectRatio", false))
            box = CalcProportionalFit({int(own.Width), int(own.Height)}, box);
        const double width =
            box.Width > 0 ? box.Width : std::nearbyint(double(own.Width) * box.Height / double(own.Height));
        const double height = box.Height > 0 ? box.Height : double(own.Height * box.Width / own.Width);
        scaleX = width / double(own.Width);
        scaleY = height / double(own.Height);
    }
    return FormatTextDot("%.0fx%.0f", std::nearbyint(scaleX * own.DpiX), std::nearbyint(scaleY * own.DpiY));
}

static TPXPixelFormat PixelFormatFor(TMagickColors colors, int depth, bool native) {
    if (colors == TMagickColors::Any)
        return px24RGB;
    return colors == TMagickColors::BlackAndWhite ? px1g : depth == 16 && native ? px16g : px8g;
}

void TMagickReader::FactsToParams(const TMagickFacts& facts, TPXPixelFormat format) {
    fParams.Width = fParams.OriginalWidth = int(facts.Width);
    fParams.Height = fParams.OriginalHeight = int(facts.Height);
    fParams.SamplesPerPixel = PixelFormatChannelCount(format);
    fParams.BitsPerSample = PixelFormatBitCount(format) / fParams.SamplesPerPixel;
    fParams.UpdateDpi(facts.DpiX, facts.DpiY);
    fParams.FreeColorMap();
}

void TMagickReader::ExportRows(IMagickWand& wand, TPXBitmap& bitmap, bool withAlpha) {
    const TPXPixelFormat format = bitmap.PixelFormat();
    const TMagickPixels pixels = format == px24RGB ? TMagickPixels::BGR
                                 : format == px16g ? TMagickPixels::Gray16
                                                   : TMagickPixels::Gray8;
    std::vector<uint8_t> grays(format == px1g ? size_t(bitmap.Width()) : 0);
    if (withAlpha)
        bitmap.AlphaChannel()->SetFull(false);
    for (int y = 0;
         y < bitmap.Height() && ReportProgress(fProgress, 1, (y + 1) * 100 / bitmap.Height(), fPercent);
         ++y) {
        wand.ExportRow(y, pixels, format == px1g ? grays.data() : bitmap.Scanline(y));
        for (size_t x = 0; x < grays.size(); ++x)
            SetBufferBit(bitmap.Scanline(y), int64_t(x), grays[x] != 0);
        if (withAlpha)
            wand.ExportRow(y, TMagickPixels::Alpha, bitmap.AlphaChannel()->Scanline(y));
    }
}

void TMagickReader::Read(TPXBitmap* bitmap) {
    fDensity = ChooseDensity();
    std::unique_ptr<IMagickWand> wand = OpenPage(TExtent::Facts);
    TMagickFacts facts = wand->Facts();
    if (!bitmap) {
        const TMagickColors colors = !facts.IsGray || facts.HasAlpha ? TMagickColors::Any
                                     : facts.Depth == 1              ? TMagickColors::BlackAndWhite
                                                                     : TMagickColors::Grays;
        FactsToParams(facts, PixelFormatFor(colors, facts.Depth, fParams.NativePixelFormat));
        fParams.SetXMP_Info(wand->Identify());
        return;
    }
    const TImageData data(fFile.Size(), 0, ExpansionUnlimited);
    CheckImageSize(fFormat.Des, facts.Width, facts.Height, px32RGB, data);

    wand = OpenPage(TExtent::Pixels);
    const TMagickColors colors = wand->Normalize();
    facts = wand->Facts();
    const TPXPixelFormat format = PixelFormatFor(colors, facts.Depth, fParams.NativePixelFormat);
    FactsToParams(facts, format);
    AllocateImage(*bitmap, fFormat.Des, facts.Width, facts.Height, format, data, 0);
    ExportRows(*wand, *bitmap, fParams.Dict().GetBoolean("ImageMagick:EnableAlpha", facts.HasAlpha));
}

void MagickReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                      const TMagickFormat& format) {
    RunCodec(progress, [&] { TMagickReader(stream, params, progress, format).Read(bitmap); });
}

// ---- Writing ----

// Returns a copy in px1g or px24RGB, with the alpha in a channel of its own.
static std::unique_ptr<TPXBitmap> CopyForWriting(const TPXBitmap& bitmap) {
    auto copy = std::make_unique<TPXBitmap>(bitmap);
    if (copy->PixelFormat() == px32RGB && !copy->HasAlphaChannel())
        copy->SynchronizeRGBA(true, true);
    if (copy->PixelFormat() != px1g || copy->HasAlphaChannel())
        copy->SetPixelFormat(px24RGB);
    if (copy->HasAlphaChannel())
        copy->SyncAlphaChannel();
    return copy;
}

static bool ImportRows(IMagickWand& wand, const TPXBitmap& image, TProgressRec& progress) {
    const bool isBilevel = image.PixelFormat() == px1g;
    std::vector<uint8_t> grays(isBilevel ? size_t(image.Width()) : 0);
    for (int y = 0, percent = 0; y < image.Height(); ++y) {
        for (size_t x = 0; x < grays.size(); ++x)
            grays[x] = GetBufferBit(image.Scanline(y), int64_t(x)) ? 255 : 0;
        wand.ImportRow(y, isBilevel ? TMagickPixels::Gray8 : TMagickPixels::BGR,
                       isBilevel ? grays.data() : image.Scanline(y));
        if (const TPXBitmap* alpha = image.AlphaChannelOpt())
            wand.ImportRow(y, TMagickPixels::Alpha, alpha->Scanline(y));
        if (!ReportProgress(progress, 0, int((y + 1ll) * 100 / image.Height()), percent))
            return false;
    }
    return true;
}

void MagickWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                       const TMagickFormat& format) {
    RunCodec(progress, [&] {
        CheckWrittenSize(format.Des, bitmap);
        const bool isReady =
            (bitmap.PixelFormat() == px1g || bitmap.PixelFormat() == px24RGB) && !bitmap.HasAlphaChannel();
        const std::unique_ptr<TPXBitmap> copy = isReady ? nullptr : CopyForWriting(bitmap);
        const TPXBitmap& image = copy ? *copy : bitmap;
        const bool isBilevel = image.PixelFormat() == px1g;

        int percent = 0;
        const std::unique_ptr<IMagickWand> wand = RunningEngine().NewWand();
        wand->SetMonitor([&](int done) { return ReportProgress(progress, 1, done, percent); });
        wand->NewPage({.Width = image.Width(),
                       .Height = image.Height(),
                       .Depth = isBilevel ? 1 : 8,
                       .IsGray = isBilevel,
                       .HasAlpha = image.HasAlphaChannel(),
                       .DpiX = double(params.DpiX()),
                       .DpiY = double(params.DpiY())});
        const int quality =
            params.Dict().GetInteger("ImageMagick:Quality", int(std::nearbyint(params.ImageQuality() * 100)));
        if (quality > 0)
            wand->SetQuality(quality);
        if (params.Lossless)
            for (const char* key : {"webp:lossless", "heic:lossless"})
                wand->SetOption(key, "true");
        PassOptions(*wand, params);
        if (!ImportRows(*wand, image, progress))
            return;
        stream.WriteBytes(wand->Write(CodersOf(format).first()));
        ReportProgress(progress, 1, 100, percent);
    });
}

}
