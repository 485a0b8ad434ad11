/*
 * Connects the WebP engine to the plug-in system and reads, writes and copies WebP pictures with
 * it. Reading identifies the file from its first bytes, fills the parameters and metadata, and
 * then decodes into a bitmap of its own, whose pixels the caller's bitmap takes over. Writing
 * encodes a converted copy and wraps the result in a larger container only if there is metadata.
 * The engine must be loaded before it is used, so reading and writing start with WebPLibAvailable.
 */
#include "codecs/bridges/webp.h"

#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/bridges/webp_container.h"
#include "codecs/color_conversion.h"
#include "codecs/guard.h"
#include "foundation/pxsettings.h"
#include "foundation/pxvision.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/engines/webp_engine.h"

namespace pixolan {

// ---- The plug-in ----

static bool WebPInitialize(const QString& folder, bool raiseError) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    const bool isFirst = !settings.ActivePlugIns().Has(pxpiWebP);
    // The start and success lines are logged only while the plug-in isn't active yet, so repeated
    // calls don't fill the log. A failure is logged each time.
    if (isFirst)
        settings.AppendDLLLoadingLog("PXWEBP INITIALIZATION...", true);
    try {
        const IEngine& engine = EngineLoader<IWebPEngine>().Load(folder);
        if (isFirst) {
            settings.AppendDLLLoadingLog("PXWebP Version: " + engine.Version());
            settings.AppendDLLLoadingLog("PXWebP Create: ok");
        }
        return true;
    } catch (const EEngineMissing& error) {
        settings.AppendDLLLoadingLog("PXWebP: Unable to load: " + error.Text());
        if (raiseError)
            throw EPXException("A library file (pixolan-webp.so) required for WebP support was not found. " +
                               error.Text());
        return false;
    }
}

void RegisterWebPPlugIn() {
    SetPlugInLoader(pxpiWebP, {WebPInitialize, GetWebPLibVersion, {}});
}

bool WebPLibAvailableIn(const QString& folder, bool raiseError) {
    return LoadPlugIn(pxpiWebP, folder, raiseError);
}

bool WebPLibAvailable(bool useExeFolder, bool raiseError) {
    return WebPLibAvailableIn(PlugInFolder(useExeFolder), raiseError);
}

QString GetWebPLibVersion() {
    return Engine<IWebPEngine>().Version();
}

// ---- Pictures ----

bool IsWebPStream(TStream& stream) {
    return PeekStream(stream, false, [&] {
        const QByteArray head = stream.ReadBytes(12);
        // The last comparison needs exactly four bytes, so a head shorter than 12 bytes never
        // matches.
        return head.startsWith("RIFF") && head.mid(8) == "WEBP";
    });
}

// Describes the rows of a bitmap, which must not be stored in fragments.
static TWebPRows RowsOf(TPXBitmap& bitmap) {
    // The step is the distance between two rows in memory and is negative if later rows lie at
    // lower addresses. A single row has no neighbour to measure, so its own length is used.
    const int64_t step = bitmap.Height() > 1 ? bitmap.Scanline(1) - bitmap.Scanline(0) : bitmap.RowLen();
    // With several fragments, one step couldn't lead from each row to the next.
    if (bitmap.FragmentsCount() > 1 || std::abs(step) > INT_MAX)
        throw std::bad_alloc();
    return {
        {bitmap.Width(), bitmap.Height(), bitmap.PixelFormat() == px32RGB}, bitmap.Scanline(0), int(step)};
}

static void FactsToParams(const TWebPFacts& facts, TIOParams& params) {
    params.FileType = ioWEBP;
    params.BitsPerSample = 8;
    params.SamplesPerPixel = 3;
    params.Width = params.OriginalWidth = facts.Width;
    params.Height = params.OriginalHeight = facts.Height;
    params.SetImageCount(1);
    params.WIC_CodecInfo = {"LibWebP", "Google Inc.", GetWebPLibVersion()};
}

void WebPReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        WebPLibAvailable(false, true);
        IWebPEngine& engine = Engine<IWebPEngine>();
        // The first chunk tells the length of the file, after which other data may follow.
        const int64_t start = stream.Position();
        const bool hasLength = IsWebPStream(stream);
        // 30 bytes hold the file header (12), a chunk header (8) and the 10 bytes of a VP8X chunk.
        // Without a bitmap nothing more is read for the facts.
        QByteArray file = stream.ReadBytes(30);
        // The length field doesn't count the first 8 bytes: a value of 1000 means 1008 in all, so
        // 978 more are read. The maximum with 0 covers lengths below the 30 bytes already read.
        if (bitmap && hasLength)
            file += stream.ReadBytes(std::max<int64_t>(
                qFromLittleEndian<uint32_t>(file.constData() + 4) + int64_t(8) - file.size(), 0));
        const std::optional<TWebPFacts> facts = hasLength ? engine.Identify(file) : std::nullopt;
        if (!facts)
            throw EPXException("WebP read error");
        FactsToParams(*facts, params);
        // ReadWebPMetadata expects the stream at the file's start and leaves it there, so the
        // position is set again afterwards, behind the bytes read.
        stream.SetPosition(start);
        TakeMetadata(ReadWebPMetadata(stream), params);
        params.SetFileDpi(0, 0);
        stream.SetPosition(std::min<int64_t>(start + file.size(), stream.Size()));
        if (!bitmap)
            return;

        // A few bytes can describe a blank picture of any size, so a large size is accepted only if the whole
        // picture can be decoded.
        const auto checkSize = [&] {
            CheckImageSize("WebP", facts->Width, facts->Height, px32RGB, {file.size(), 8});
        };
        if (facts->IsAnimation)
            checkSize();
        TPXBitmap picture;
        AllocateImage(picture, "WebP", facts->Width, facts->Height,
                      facts->HasAlpha || params.NativePixelFormat ? px32RGB : px24RGB,
                      {file.size(), 0, ExpansionUnlimited});
        // Remembers whether the user cancelled, because a cancelled decode also delivers too few
        // rows but must not raise an error.
        bool isWanted = true;
        const int rows = engine.Decode(
            file, RowsOf(picture), [&](int percent) { return isWanted = NotifyProgress(progress, percent); });
        if (rows < facts->Height)
            checkSize();
        // A partial picture is still delivered. With 40 of 100 rows decoded, rows 40 to 99 are
        // zeroed, the bitmap takes the picture, and the exception follows below. With no rows, the
        // bitmap keeps its old content.
        if (rows > 0) {
            for (int y = rows; y < picture.Height(); ++y)
                std::fill_n(picture.Scanline(y), picture.RowLen(), 0);
            // The old alpha channel belongs to the previous picture, so it goes before the new
            // pixels arrive.
            bitmap->RemoveAlphaChannel();
            bitmap->TakePixels(picture);
            if (params.NativePixelFormat)
                bitmap->SetAlphaLocation(iaRGBA);
            else if (facts->HasAlpha)
                bitmap->SynchronizeRGBA(true, true);
            ApplyInputProfile(*bitmap, params);
        }
        if (rows < facts->Height && isWanted)
            throw EPXException("WebP decode error");
    });
}

void WebPWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    WebPLibAvailable(true, true);
    // WebP stores each side in 14 bits, hence the limit of 16383.
    CheckWrittenSize("WebP", bitmap, 16383);
    TPXBitmap picture(bitmap);
    // Alpha that already lies in the fourth byte is encoded as it is. Otherwise the copy is
    // reduced to plain colours first, and a separate alpha channel is then merged into the pixels.
    if (picture.AlphaLocation() != iaRGBA) {
        picture.SetPixelFormat(px24RGB);
        if (picture.HasAlphaChannel(true))
            picture.SynchronizeRGBA(false, true);
    }
    bool isWanted = true;
    // ImageQuality is a fraction or a percentage.
    const double quality = params.ImageQuality() > 1 ? params.ImageQuality() : params.ImageQuality() * 100;
    // No quality value means lossless. Otherwise 0.8 and 80 both give 80, and exactly 1 counts as
    // a fraction and gives 100.
    const QByteArray file = Engine<IWebPEngine>().Encode(
        RowsOf(picture),
        params.Lossless ? std::nullopt : std::optional(float(std::clamp(quality, 0.0, 100.0))),
        [&](int percent) { return isWanted = NotifyProgress(progress, percent); });
    // This test comes before the one for an empty result, so that cancelling ends quietly. Nothing
    // has been written to the stream by then.
    if (!isWanted)
        return;
    if (file.isEmpty())
        throw EPXException("WebP encoding failed");
    const TMetadataBlocks metadata = MetadataWithoutIptc(params, "RGB ");
    const bool isBare = metadata.Exif.isEmpty() && metadata.Xmp.isEmpty() && metadata.Profile.isEmpty();
    stream.WriteBytes(isBare ? file
                             : WithWebPMetadata(file, {picture.Width(), picture.Height()},
                                                picture.PixelFormat() == px32RGB, metadata));
    NotifyProgress(progress, 100);
}

void WebPCopyWithTexts(TStream& source, TStream& target, TIOParams& params) {
    const QByteArray file = source.ReadBytes(BytesLeft(source));
    const std::optional<TWebPFacts> facts = Engine<IWebPEngine>().Identify(file);
    if (!facts)
        throw EPXException("WebP read error");
    TMetadataBlocks metadata = MetadataWithoutIptc(params, "RGB ");
    TMemoryStream own(file);
    // The pixels aren't converted, so the file's own profile still describes them and replaces the
    // one from the parameters.
    metadata.Profile = ReadWebPMetadata(own).Profile;
    target.WriteBytes(WithWebPMetadata(file, {facts->Width, facts->Height}, facts->HasAlpha, metadata));
}

}
