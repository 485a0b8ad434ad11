// ImageMagick's assertions check its callers' arguments, never data. The library ends the program when it has
// no memory for its own small records.
#include <algorithm>

#include <dlfcn.h>
#if __has_include(<MagickWand/MagickWand.h>)
#include <MagickWand/MagickWand.h>
#else
#include <wand/MagickWand.h>
#endif

#include "platform/engines/magick_engine.h"
#include "platform/files/files.h"

namespace pixolan {

namespace {

// Copies memory of the library and frees it.
QByteArray TakeBytes(void* memory, qsizetype size = -1) {
    // A size of -1 means text up to its terminating zero, so binary data must come with its size.
    // A null pointer gives an empty array, by which Write notices that it got nothing.
    const QByteArray bytes(static_cast<const char*>(memory), size);
    MagickRelinquishMemory(memory);
    return bytes;
}

std::unique_ptr<PixelWand, PixelWand* (*)(PixelWand*)> NewColor(const char* name) {
    PixelWand* color = NewPixelWand();
    PixelSetColor(color, name);
    return {color, DestroyPixelWand};
}

// Library functions that don't work on a wand report their errors here. Check doesn't see them, so
// callers go by the result of the function.
std::unique_ptr<ExceptionInfo, ExceptionInfo* (*)(ExceptionInfo*)> NewException() {
    return {AcquireExceptionInfo(), DestroyExceptionInfo};
}

// Map names the channels of a pixel in their order in memory, one letter each, and Storage is the
// type of each sample.
struct TRowLayout {
    const char* Map;
    StorageType Storage;
};

// A grey pixel has the same value in all three channels. Its red is exact, while its intensity is rounded.
TRowLayout LayoutOf(TMagickPixels pixels, bool isImport) {
    const char* gray = isImport ? "I" : "R";
    switch (pixels) {
    case TMagickPixels::Gray8:
        return {gray, CharPixel};
    case TMagickPixels::Gray16:
        return {gray, ShortPixel};
    case TMagickPixels::BGR:
        return {"BGR", CharPixel};
    // Alpha travels alone, one byte per pixel. BGR has no room for it, so a picture with alpha
    // needs a second pass over its rows.
    default:
        return {"A", CharPixel};
    }
}

// The wand holds the whole state: settings, loaded pages and the current page, on which most calls
// work. For reading, the scene and options come first, then Ping for the facts or Read for the
// pixels, then SelectPage and the calls for that page. For writing, NewPage makes the page that
// ImportRow fills and Write encodes.
class TMagickWand final : public IMagickWand {
public:
    ~TMagickWand() override { DestroyMagickWand(fWand); }

    void SetMonitor(std::function<bool(int)> monitor) override {
        // The monitor is stored before the callback is registered, as the callback calls it
        // unchecked. The library keeps this pointer, so the object must stay where it is.
        fMonitor = std::move(monitor);
        MagickSetProgressMonitor(fWand, ReportProgress, this);
    }
    void SetOption(const QByteArray& key, const QByteArray& value) override {
        MagickSetOption(fWand, key.constData(), value.constData());
    }

    void SetTransparentBackground() override { MagickSetBackgroundColor(fWand, NewColor("#00000000").get()); }
    // Scene 2 becomes "[2]", which SetCoder and Ping append to the file name. It must therefore be
    // set before loading. Without it the name asks for all pages.
    void SetScene(int scene) override { fScene = '[' + QByteArray::number(scene) + ']'; }
    void Ping(const QByteArray& coder, const QByteArray& file) override;
    void Ping(const QByteArray& coder, int fileHandle) override;
    void Read(const QByteArray& coder, const QByteArray& file) override {
        SetCoder(coder);
        CheckLoaded(MagickReadImageBlob(fWand, file.constData(), size_t(file.size())));
    }

    // Counts the pages that were loaded, which can be fewer than the file has when a scene was
    // chosen.
    int PageCount() override { return int(MagickGetNumberImages(fWand)); }
    void SelectPage(int index) override { Check(MagickSetIteratorIndex(fWand, index)); }
    TMagickFacts Facts() override;
    QByteArray Identify() override;
    TMagickColors Normalize() override;
    void ExportRow(int y, TMagickPixels pixels, void* row) override {
        // Needs pixels, so the page must come from Read. The row must have room for the full width
        // without padding: 2 bytes per pixel for Gray16, 3 for BGR, otherwise 1.
        const TRowLayout layout = LayoutOf(pixels, false);
        Check(MagickExportImagePixels(fWand, 0, y, MagickGetImageWidth(fWand), 1, layout.Map, layout.Storage,
                                      row));
    }

    void NewPage(const TMagickFacts& facts) override;
    void ImportRow(int y, TMagickPixels pixels, const void* row) override {
        const TRowLayout layout = LayoutOf(pixels, true);
        Check(MagickImportImagePixels(fWand, 0, y, MagickGetImageWidth(fWand), 1, layout.Map, layout.Storage,
                                      row));
    }
    void SetQuality(int quality) override {
        // The wand's settings and the current page each have a quality of their own. Both are set
        // so that they agree, which requires that the page already exists.
        MagickSetCompressionQuality(fWand, size_t(quality));
        MagickSetImageCompressionQuality(fWand, size_t(quality));
    }
    QByteArray Write(const QByteArray& coder) override;

private:
    static MagickBooleanType ReportProgress(const char* step, MagickOffsetType offset, MagickSizeType span,
                                            void* self) noexcept;
    void Check(bool succeeded);
    void SetCoder(const QByteArray& coder);
    void CheckLoaded(bool succeeded);

    MagickWand* fWand = NewMagickWand();
    std::function<bool(int)> fMonitor;
    QByteArray fScene;
};

// Called from C code, which exceptions must not cross, hence noexcept: a monitor that throws would
// end the program. Returning MagickFalse asks the library to stop its work.
MagickBooleanType TMagickWand::ReportProgress(const char*, MagickOffsetType offset, MagickSizeType span,
                                              void* self) noexcept {
    const auto done = MagickSizeType(offset);
    // Limits the calls to about a hundred. With a span of 1000 every tenth offset is reported, and
    // also the last one, 999. A span of 0 is caught first, and spans up to 99 skip the division,
    // whose divisor would be 0.
    if (span == 0 || (span > 99 && done + 1 != span && done % (span / 100) != 0))
        return MagickTrue;
    // Calculated as double, because done * 100 could overflow. The limit also catches an offset
    // beyond the span.
    const int percent = int(std::min(double(done) * 100 / double(span), 100.0));
    return static_cast<TMagickWand*>(self)->fMonitor(percent) ? MagickTrue : MagickFalse;
}

void TMagickWand::Check(bool succeeded) {
    if (succeeded)
        return;
    ExceptionType severity;
    const QByteArray reason = TakeBytes(MagickGetException(fWand, &severity));
    throw EPlatformError("ImageMagick: " + QString::fromUtf8(reason.isEmpty() ? "the work failed" : reason));
}

// Fails early when the installation lacks the coder. For TIFF and scene 2 the name becomes
// "TIFF:[2]", which the blob functions follow although there's no file of that name.
void TMagickWand::SetCoder(const QByteArray& coder) {
    if (!MagickSetFormat(fWand, coder.constData()))
        throw EPlatformError("ImageMagick: this installation has no coder for " + QString::fromLatin1(coder));
    // The library goes by the content of the file, unless the coder stands before the file name.
    MagickSetFilename(fWand, QByteArray(coder + ':' + fScene).constData());
}

// Some coders succeed with the intact part of a damaged file, so errors are checked too.
void TMagickWand::CheckLoaded(bool succeeded) {
    // The page count is checked because a call may succeed without giving a picture. Warnings rank
    // below ErrorException and are let through.
    Check(succeeded && PageCount() > 0 && MagickGetExceptionType(fWand) < ErrorException);
}

void TMagickWand::Ping(const QByteArray& coder, const QByteArray& file) {
    if (coder == "MAT") // this coder refuses every file that it may not read whole
        return Read(coder, file);
    SetCoder(coder);
    // SetCoder has thrown already if the library doesn't know this coder, so the lookup finds its
    // record.
    const MagickInfo* info = GetMagickInfo(coder.constData(), NewException().get());
    if (GetMagickBlobSupport(info))
        return CheckLoaded(MagickPingImageBlob(fWand, file.constData(), size_t(file.size())));
    // Some coders need a file. The library makes one for reading, but not for pinging, where these coders
    // call themselves until they wait for their own lock.
    TTemporaryFile copy;
    copy.WriteBytes(file);
    // The other overload does the rest by handle. The copy stays in scope until that call has
    // returned.
    Ping(coder, copy.Handle());
}

void TMagickWand::Ping(const QByteArray& coder, int fileHandle) {
    SetCoder(coder);
    // On Linux this path leads to the open file of this process, so no real file name is needed.
    // Handle 7 with scene 0 gives a name such as "PDF:/proc/self/fd/7[0]", which replaces the one
    // that SetCoder has set.
    const QByteArray name = coder + ":/proc/self/fd/" + QByteArray::number(fileHandle) + fScene;
    CheckLoaded((coder == "MAT" ? MagickReadImage : MagickPingImage)(fWand, name.constData()));
}

// The library's own report would take seconds to measure pixels that were never read, and find them all
// black.
QByteArray TMagickWand::Identify() {
    // Points to the wand's own image, not to a copy, and needs a loaded page. Everything below
    // comes from its header and properties, so a ping is enough.
    const Image& image = *GetImageFromMagickWand(fWand);
    QByteArray report = "Image:\n";
    const auto add = [&](const QByteArray& key, const QByteArray& value) {
        report += "  " + key + ": " + value + '\n';
    };
    const auto pair = [](auto x, auto y) { return QByteArray::number(x) + 'x' + QByteArray::number(y); };
    add("Format", image.magick);
    add("Geometry", pair(image.columns, image.rows));
    double dpiX = 0, dpiY = 0;
    MagickGetImageResolution(fWand, &dpiX, &dpiY);
    add("Resolution", pair(dpiX, dpiY));
    add("Units", CommandOptionToMnemonic(MagickResolutionOptions, image.units));
    add("Colorspace", CommandOptionToMnemonic(MagickColorspaceOptions, image.colorspace));
    add("Depth", QByteArray::number(image.depth) + "-bit");
    add("Compression", CommandOptionToMnemonic(MagickCompressOptions, image.compression));
    add("Orientation", CommandOptionToMnemonic(MagickOrientationOptions, image.orientation));
    report += "  Properties:\n";
    // The position of the iterator is kept in the image. Without the reset, a second report would
    // start where the first one ended and list no properties.
    ResetImagePropertyIterator(&image);
    while (const char* key = GetNextImageProperty(&image))
        add(QByteArray("  ") + key, TakeBytes(MagickGetImageProperty(fWand, key)));
    return report;
}

TMagickFacts TMagickWand::Facts() {
    TMagickFacts facts{.Width = int64_t(MagickGetImageWidth(fWand)),
                       .Height = int64_t(MagickGetImageHeight(fWand)),
                       .Depth = int(MagickGetImageDepth(fWand)),
                       .IsGray = MagickGetImageColorspace(fWand) == GRAYColorspace,
                       .HasAlpha = MagickGetImageAlphaChannel(fWand) == MagickTrue};
    MagickGetImageResolution(fWand, &facts.DpiX, &facts.DpiY);
    // TMagickFacts counts dots per inch: 118.11 per centimetre become about 300. Numbers without a
    // unit are passed on as they are.
    if (MagickGetImageUnits(fWand) == PixelsPerCentimeterResolution) {
        facts.DpiX *= 2.54;
        facts.DpiY *= 2.54;
    }
    return facts;
}

TMagickColors TMagickWand::Normalize() {
    const ColorspaceType space = MagickGetImageColorspace(fWand);
    // Converts CMYK, Lab and the like, so that the rows exported later really hold grey or BGR. It
    // has to happen before the tests below, which look at the converted pixels and thus need a
    // page from Read.
    if (space != sRGBColorspace && space != RGBColorspace && space != GRAYColorspace)
        Check(MagickTransformImageColorspace(fWand, sRGBColorspace));
    const auto* image = GetImageFromMagickWand(fWand);
    const auto exception = NewException();
    // In some versions, the type of a picture in black and white is Grayscale, too.
    if (IdentifyImageMonochrome(image, exception.get()))
        return TMagickColors::BlackAndWhite;
    // Only the plain type counts as grey. The library has another type for grey with alpha, which
    // gives Any here.
    return IdentifyImageType(image, exception.get()) == GrayscaleType ? TMagickColors::Grays
                                                                      : TMagickColors::Any;
}

void TMagickWand::NewPage(const TMagickFacts& facts) {
    // The new image becomes the current page, to which the calls below and later ImportRow apply.
    // Colour space and alpha must be settled before rows are imported, as they decide how the
    // samples are taken.
    Check(MagickNewImage(fWand, size_t(facts.Width), size_t(facts.Height), NewColor("white").get()));
    MagickSetImageUnits(fWand, PixelsPerInchResolution);
    MagickSetImageResolution(fWand, facts.DpiX, facts.DpiY);
    MagickSetDepth(fWand, size_t(facts.Depth));
    Check(MagickSetImageDepth(fWand, size_t(facts.Depth)));
    Check(MagickSetImageColorspace(fWand, facts.IsGray ? GRAYColorspace : sRGBColorspace));
    Check(MagickSetImageMatte(fWand, facts.HasAlpha ? MagickTrue : MagickFalse));
}

// In Debian's 6.9.11, the writer for MAT calls a function that the library lacks, which ends the program. The
// writers for films store nothing but the plain pixels.
static bool HasBrokenWriter(const QByteArray& coder) {
    if (coder == "M2V" || coder == "MP4")
        return true;
    // 0x69B stands for 6.9.11, one hexadecimal digit per part. dlsym looks for the function in
    // everything that is loaded, so an installation that does have it may still write.
    return coder == "MAT" && MagickLibVersion == 0x69B && !dlsym(RTLD_DEFAULT, "GetMagickUTCTime");
}

QByteArray TMagickWand::Write(const QByteArray& coder) {
    // Must come before the writer is called, since a missing function ends the program and can't
    // be caught as an error.
    if (HasBrokenWriter(coder))
        throw EPlatformError("ImageMagick: this installation can't write " + QString::fromLatin1(coder));
    SetCoder(coder);
    Check(MagickSetImageFormat(fWand, coder.constData()));
    size_t size = 0;
    // Encodes the current page alone. The size is passed on to TakeBytes because the file may
    // contain zero bytes.
    void* memory = MagickGetImageBlob(fWand, &size);
    const QByteArray file = TakeBytes(memory, qsizetype(size));
    // A writer may return data and still have reported an error, so both are checked.
    Check(!file.isEmpty() && MagickGetExceptionType(fWand) < ErrorException);
    return file;
}

// Owns the library's start and end. Wands and CoderOf need a library that runs, but take no lock
// themselves, so Start must come before them and Stop after the last wand is gone.
class TMagickEngine final : public IMagickEngine {
public:
    // Comes from the headers used for the build, not from the library that is loaded.
    QString Version() const override { return QStringLiteral(MagickLibVersionText); }
    void Start() override;
    void Stop() override {
        // Calls aren't counted: the first Stop after any number of Starts ends the library, and
        // further ones do nothing.
        std::lock_guard lock(fLock);
        if (std::exchange(fRuns, false))
            MagickWandTerminus();
    }
    std::unique_ptr<IMagickWand> NewWand() override { return std::make_unique<TMagickWand>(); }
    QByteArray CoderOf(const QByteArray& head) override;

private:
    std::mutex fLock;
    bool fRuns = false;
};

void TMagickEngine::Start() {
    std::lock_guard lock(fLock);
    if (std::exchange(fRuns, true))
        return;
    MagickWandGenesis();
    // Limits what a hostile file may take. Stricter limits of the system's policy stay.
    constexpr MagickSizeType Gigabyte = 1 << 30;
    constexpr std::pair<ResourceType, MagickSizeType> Limits[] = {
        {WidthResource, 65535},         {HeightResource, 65535}, {ListLengthResource, 4096},
        {MemoryResource, Gigabyte / 2}, {MapResource, Gigabyte}, {DiskResource, 4 * Gigabyte}};
    // The smaller number wins: if the policy allows 256 MB of memory, that stays, while an
    // unlimited one drops to 512 MB.
    for (const auto& [resource, limit] : Limits)
        MagickSetResourceLimit(resource, std::min(limit, MagickGetResourceLimit(resource)));
}

QByteArray TMagickEngine::CoderOf(const QByteArray& head) {
    // Compares the first bytes with the library's list of signatures. The result is empty if none
    // matches, so the caller must be ready to do without a coder's name.
    const MagicInfo* magic = GetMagicInfo(reinterpret_cast<const unsigned char*>(head.constData()),
                                          size_t(head.size()), NewException().get());
    return magic ? GetMagicName(magic) : "";
}

}

}

PIXOLAN_ENGINE(pixolan::TMagickEngine)
