// The library trusts its input: it ends the program on damaged data, or overruns its buffers. It can't be
// interrupted while it writes either. So everything is done in a separate process.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include <QFloat16>

#include "platform/engines/frames_apart.h"

#include <JXRGlue.h>
#undef min
#undef max

namespace pixolan {

namespace {

// The GUID is the key of the lookup, which fills in the rest: bit depth, colour format, bits per
// pixel and the flags for alpha and channel order. Both reading and writing derive their row
// layout from this record, so a format that the library's table lacks must throw here.
PKPixelInfo InfoOf(const PKPixelFormatGUID& format) {
    PKPixelInfo info{};
    info.pGUIDPixFmt = &format;
    if (Failed(PixelFormatLookup(&info, LOOKUP_FORWARD)))
        throw EPlatformError("JPEG XR: the pixel format isn't known");
    return info;
}

// ---- Samples ----

bool IsLinear(const PKPixelInfo& info) {
    // Signed and floating samples, and RGBE, are taken as linear light and have to be computed by
    // FromLinear. Unsigned samples are taken as already encoded, so ConvertRow may copy them.
    const BITDEPTH_BITS depth = info.bdBitDepth;
    return depth == BD_16S || depth == BD_16F || depth == BD_32S || depth == BD_32F ||
           info.cfColorFormat == CF_RGBE;
}

// Returns the format of the library's rows, or one of 16 bits for rows that must be computed.
QImage::Format FormatOf(const PKPixelInfo& info) {
    const bool hasAlpha = info.grBit & PK_pixfmtHasAlpha, isPremultiplied = info.grBit & PK_pixfmtPreMul;
    const bool isBGR = info.grBit & PK_pixfmtBGR;
    // QImage only carries the four bytes here: C, M, Y and K lie where R, G, B and X would.
    // TFrameFacts::IsCMYK tells the two apart. CMYK with any other pixel size falls through to the
    // exception below.
    if (info.cfColorFormat == CMYK && info.cbitUnit == 32)
        return QImage::Format_RGBX8888;
    if (info.cfColorFormat != Y_ONLY && info.cfColorFormat != CF_RGB && info.cfColorFormat != CF_RGBE)
        throw EPlatformError("JPEG XR: only grey, RGB and 8-bit CMYK pictures are read");
    // Must come before the switch, which doesn't know these depths: 128-bit float pixels would end
    // at the 8-bit formats below. Premultiplied ones get the plain format too, as FromLinear
    // divides the alpha out.
    if (IsLinear(info))
        return hasAlpha ? QImage::Format_RGBA64 : QImage::Format_RGBX64;
    switch (info.bdBitDepth) {
    case BD_1:
        return QImage::Format_Mono;
    case BD_5:
        return QImage::Format_RGB555;
    case BD_565:
        return QImage::Format_RGB16;
    case BD_10:
        return QImage::Format_RGB30;
    // Three samples of 16 bits make 48 bits, for which QImage has no format. Such rows are
    // declared as 64 bits, and ConvertRow adds the fourth sample.
    case BD_16:
        return info.cfColorFormat == Y_ONLY ? QImage::Format_Grayscale16
               : !hasAlpha                  ? QImage::Format_RGBX64
               : isPremultiplied            ? QImage::Format_RGBA64_Premultiplied
                                            : QImage::Format_RGBA64;
    default:
        break;
    }
    if (info.cbitUnit < 32)
        return info.cbitUnit == 8 ? QImage::Format_Grayscale8
               : isBGR            ? QImage::Format_BGR888
                                  : QImage::Format_RGB888;
    // The fourth byte is filler here. On little-endian machines Format_RGB32 lies in memory as B,
    // G, R, X, which is why it stands for the BGR order.
    if (!hasAlpha)
        return isBGR ? QImage::Format_RGB32 : QImage::Format_RGBX8888;
    if (isPremultiplied)
        return isBGR ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGBA8888_Premultiplied;
    return isBGR ? QImage::Format_ARGB32 : QImage::Format_RGBA8888;
}

// Fixed-point numbers have 13 or 24 bits behind the point.
float LinearSample(const PKPixelInfo& info, const uint8_t* pixel, int channel) {
    // The channel counts samples, not bytes, because the pointer is cast to the sample's type
    // first. In BD_16S, 8192 is 1.0 and 4096 is 0.5. Results may be negative or above 1, which
    // ToSample cuts off later.
    switch (info.bdBitDepth) {
    case BD_16S:
        return reinterpret_cast<const int16_t*>(pixel)[channel] / 8192.0f;
    case BD_16F:
        return reinterpret_cast<const qfloat16*>(pixel)[channel];
    case BD_32S:
        return float(reinterpret_cast<const int32_t*>(pixel)[channel]) / 16777216.0f;
    case BD_32F:
        return reinterpret_cast<const float*>(pixel)[channel];
    default: // three mantissas and their exponent
        // The exponent has a bias of 128, and 8 more are taken off because the mantissas are read
        // as whole numbers instead of fractions of 256. Mantissa 128 with exponent 129 gives 128 /
        // 2^7 = 1.0. Exponent 0 means black.
        return pixel[3] == 0 ? 0 : std::ldexp(float(pixel[channel]), pixel[3] - 136);
    }
}

// Maps 0..1 to 0..65535, so 0.5 becomes 32768. Larger values are limited before the cast, which
// would wrap them. The comparison is false for negative numbers and for NaN, so both become 0.
uint16_t ToSample(float value) {
    return uint16_t(value > 0 ? std::lround(std::min(value, 1.0f) * 65535) : 0);
}

// Converts linear light to sRGB. Samples that are brighter than white are clipped.
QRgba64 FromLinear(const PKPixelInfo& info, const uint8_t* pixel) {
    // Alpha is coverage, not light, so it's scaled without the sRGB curve. Formats without alpha
    // get 1, which fills the fourth sample of RGBX64 with 65535.
    const float alpha = info.grBit & PK_pixfmtHasAlpha ? LinearSample(info, pixel, 3) : 1;
    auto color = [&](int channel) {
        float light = LinearSample(info, pixel, info.cfColorFormat == Y_ONLY ? 0 : channel);
        // The division must precede the curve, which isn't linear: 0.25 at alpha 0.5 is light of
        // 0.5, or about 0.735 in sRGB. Where alpha is 0 there is nothing to divide by, and the
        // colour stays as stored.
        if ((info.grBit & PK_pixfmtPreMul) && alpha > 0)
            light /= alpha;
        // The straight part of the curve also takes the negative values, which keeps them away
        // from pow(). ToSample then turns them into 0.
        return ToSample(light <= 0.0031308f ? light * 12.92f : 1.055f * std::pow(light, 1 / 2.4f) - 0.055f);
    };
    return QRgba64::fromRgba64(color(0), color(1), color(2), ToSample(alpha));
}

void ConvertRow(const PKPixelInfo& info, const uint8_t* from, uint8_t* to, int width) {
    if (!IsLinear(info) && info.cbitUnit != 48) {
        // Copies the pixels without the padding of the library's rows. The size is rounded up to
        // whole bytes: 13 pixels of one bit take (13 + 7) / 8 = 2 bytes.
        std::memcpy(to, from, (size_t(width) * info.cbitUnit + 7) / 8);
        return;
    }
    // The source moves on by its own pixel size, 6 bytes for 48 bits, while the target takes 8
    // bytes per pixel. FormatOf returns a 64-bit format for exactly the rows that come here.
    for (int x = 0; x < width; ++x, from += info.cbitUnit / 8) {
        const auto* rgb = reinterpret_cast<const uint16_t*>(from);
        reinterpret_cast<QRgba64*>(to)[x] =
            IsLinear(info) ? FromLinear(info, from) : QRgba64::fromRgba64(rgb[0], rgb[1], rgb[2], 65535);
    }
}

// The library needs room for whole blocks of 16 x 16 pixels, also at the edges.
struct TRows {
    // The width is rounded up to a multiple of 128 pixels, which take 16 bytes for each bit of a
    // pixel, so the result is whole bytes at any depth. 300 pixels of 24 bits give 3 * 16 * 24 =
    // 1152 bytes, room for 384 pixels. The 16 additional rows cover the last block, whatever the
    // height.
    TRows(QSize size, uint32_t bitsPerPixel)
        : Stride((size_t(size.width()) + 127) / 128 * 16 * bitsPerPixel),
          Bytes(Stride * (size_t(size.height()) + 16)) {
        if (Stride > INT32_MAX)
            throw EPlatformError("JPEG XR: the picture is too wide");
    }
    // The order counts: Bytes is computed from Stride, and members are initialised as they are
    // declared.
    size_t Stride, Bytes;
};

// ---- Reading ----

// Runs in the other process.
class TJpegXrDecoder final : public IFrameDecoder {
public:
    // The decoder opened here serves for the header alone. DecodeRows opens another one on the
    // same bytes for each picture, because decoding changes the decoder's settings.
    explicit TJpegXrDecoder(const QByteArray& file)
        : fFile(file), fHeader(Open()), fInfo(InfoOf(fHeader.guidPixFormat)) {}

    int FrameCount() override { return 1; }

    TFrameFacts Facts(int) override {
        // The offsets come from the file. mid() returns only bytes that exist, so a profile beyond
        // the end becomes empty or short. The version number is replaced in a copy, since the open
        // decoders still read from fFile.
        const WmpDEMisc& places = fHeader.WMP.wmiDEMisc;
        return {.Size = Size(),
                .Format = FormatOf(fInfo),
                .IsCMYK = fInfo.cfColorFormat == CMYK,
                .DpiX = fHeader.fResX,
                .DpiY = fHeader.fResY,
                .Profile = fFile.mid(places.uColorProfileOffset, places.uColorProfileByteCount),
                // The file is a TIFF structure with a version number of its own.
                .Exif = QByteArray(fFile).replace(2, 2, "*\0", 2)};
    }

    QImage Decode(int index, int divisor) override {
        CheckIsWhole();
        // Rounds up, so that no side shrinks to 0: 1001 pixels with divisor 4 become 251.
        const QSize size((Size().width() + divisor - 1) / divisor, (Size().height() + divisor - 1) / divisor);
        // When the library itself reduces a grey picture with alpha, the colours turn black.
        const bool isCodedGray = fHeader.WMP.wmiSCP.cfColorFormat == Y_ONLY; // whatever the header says
        // The inner call has divisor 1 and can't come here again. Smooth scaling may return
        // another format than it was given, so the result is converted back to the one that Facts
        // has announced.
        if (divisor > 1 && isCodedGray && (fInfo.grBit & PK_pixfmtHasAlpha))
            return Decode(index, 1)
                .scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                .convertToFormat(FormatOf(fInfo));
        const TRows rows(size, fInfo.cbitUnit);
        const std::vector<uint8_t> decoded = DecodeRows(size, rows);
        QImage pixels(size, FormatOf(fInfo));
        if (pixels.isNull())
            throw std::bad_alloc();
        if (pixels.format() == QImage::Format_Mono)
            pixels.setColorTable({qRgb(0, 0, 0), qRgb(255, 255, 255)});
        // The library's rows and those of QImage have different strides, so the picture can't be
        // copied in one piece.
        for (int y = 0; y < pixels.height(); ++y)
            ConvertRow(fInfo, decoded.data() + rows.Stride * size_t(y), pixels.scanLine(y), size.width());
        return pixels;
    }

private:
    static void Check(bool done) {
        if (!done)
            throw EPlatformError("JPEG XR: the data can't be decoded");
    }

    // The decoder is never closed, as the process ends with its file.
    PKImageDecode& Open() const {
        WMPStream* stream = nullptr;
        PKImageDecode* decoder = nullptr;
        // Each step needs the one before, and && stops at the first failure. The stream reads
        // directly from the bytes of fFile, which therefore must stay unchanged while a decoder is
        // in use.
        Check(!Failed(CreateWS_Memory(&stream, const_cast<char*>(fFile.constData()), size_t(fFile.size()))) &&
              !Failed(PKImageDecode_Create_WMP(&decoder)) && !Failed(decoder->Initialize(decoder, stream)));
        return *decoder;
    }

    QSize Size() const { return {int(fHeader.uWidth), int(fHeader.uHeight)}; }

    // If the file is cut off, the library would go on with whatever its buffer holds.
    void CheckIsWhole() const {
        const WmpDEMisc& places = fHeader.WMP.wmiDEMisc;
        // The sums are made in 64 bits, as two 32-bit numbers could wrap to a small end. Of the
        // alpha plane only the first byte is required, because its stated length may be counted
        // from the beginning of the file, as explained in Encode.
        const uint64_t end = std::max(uint64_t(places.uImageOffset) + places.uImageByteCount,
                                      fHeader.WMP.bHasAlpha ? uint64_t(places.uAlphaOffset) + 1 : 0);
        if (end > uint64_t(fFile.size()))
            throw EPlatformError("JPEG XR: the file is cut off");
    }

    std::vector<uint8_t> DecodeRows(QSize size, const TRows& rows) const {
        PKImageDecode& decoder = Open();
        CWMImageInfo& image = decoder.WMP.wmiI;
        image.oOrientation = O_NONE;
        image.cROILeftX = image.cROITopY = 0;
        // The library reduces the picture itself when the thumbnail is smaller than the picture.
        // The region is given in reduced pixels too, and must agree with the rectangle for Copy
        // and with the size that the rows were made for.
        image.cThumbnailWidth = image.cROIWidth = size_t(size.width());
        image.cThumbnailHeight = image.cROIHeight = size_t(size.height());
        // Must follow the same flag as the pixel format, since cbitUnit, and with it the layout of
        // the rows, includes the alpha channel.
        decoder.WMP.wmiSCP.uAlphaMode = fInfo.grBit & PK_pixfmtHasAlpha ? 2 : 0;
        const PKRect whole{0, 0, size.width(), size.height()};
        std::vector<uint8_t> decoded(rows.Bytes);
        Check(!Failed(decoder.Copy(&decoder, &whole, decoded.data(), U32(rows.Stride))));
        return decoded;
    }

    // The order of these three counts: Open() reads fFile to make fHeader, and fInfo is looked up
    // from the format in fHeader.
    const QByteArray fFile;
    const PKImageDecode& fHeader;
    const PKPixelInfo fInfo;
};

// ---- Writing ----

struct TOutput : WMPStream {
    // The library calls plain function pointers, so the lambdas capture nothing and get their
    // object back by casting the stream. WMPStream{} sets the callbacks that aren't assigned here
    // to null.
    TOutput() : WMPStream{} {
        Close = [](WMPStream**) -> ERR { return WMP_errSuccess; };
        Write = [](WMPStream* stream, const void* data, size_t size) -> ERR {
            auto& output = *static_cast<TOutput*>(stream);
            // Writing may overwrite, append or do both. With 100 bytes present, 8 bytes at
            // position 96 end at 104 and append 4; at position 40 they append none. The difference
            // must be signed, or it would wrap in the second case. A gap after a jump past the end
            // is filled with zeros.
            const size_t end = output.Position + size;
            output.Bytes.append(std::max<qsizetype>(qsizetype(end) - output.Bytes.size(), 0), 0);
            std::memcpy(output.Bytes.data() + output.Position, data, size);
            output.Position = end;
            return WMP_errSuccess;
        };
        SetPos = [](WMPStream* stream, size_t position) -> ERR {
            static_cast<TOutput*>(stream)->Position = position;
            return WMP_errSuccess;
        };
        GetPos = [](WMPStream* stream, size_t* position) -> ERR {
            *position = static_cast<TOutput*>(stream)->Position;
            return WMP_errSuccess;
        };
    }

    QByteArray Bytes;
    size_t Position = 0;
};

// The result refers to the library's own constants, so Encode may keep the reference. RGBX64 is
// stored without its filler as 48 bits. Formats that aren't listed count as BGRA, and StoredRows
// converts them, unless isCMYK says that the four bytes are inks.
const PKPixelFormatGUID& StoredFormat(const QImage& pixels, bool isCMYK) {
    switch (pixels.format()) {
    case QImage::Format_Mono:
        return GUID_PKPixelFormatBlackWhite;
    case QImage::Format_Grayscale8:
        return GUID_PKPixelFormat8bppGray;
    case QImage::Format_Grayscale16:
        return GUID_PKPixelFormat16bppGray;
    case QImage::Format_RGBX64:
        return GUID_PKPixelFormat48bppRGB;
    case QImage::Format_RGBA64:
        return GUID_PKPixelFormat64bppRGBA;
    case QImage::Format_RGB888:
        return GUID_PKPixelFormat24bppRGB;
    default:
        return isCMYK ? GUID_PKPixelFormat32bppCMYK : GUID_PKPixelFormat32bppBGRA;
    }
}

QByteArray StoredRows(const QImage& source, const PKPixelInfo& info, const TRows& rows) {
    // In memory ARGB32 is B, G, R, A on little-endian machines, as the stored format wants it. The
    // conversion also undoes premultiplied alpha. Other formats already have the right order.
    const QImage pixels = info.grBit & PK_pixfmtBGR ? source.convertToFormat(QImage::Format_ARGB32) : source;
    QByteArray stored(qsizetype(rows.Bytes), 0);
    for (int y = 0; y < pixels.height(); ++y) {
        char* row = stored.data() + rows.Stride * size_t(y);
        // Rows of 48 bits are the reverse of ConvertRow: of each pixel's 8 bytes the first 6 are
        // kept, and the filler is dropped.
        if (info.cbitUnit != 48)
            std::memcpy(row, pixels.constScanLine(y), (size_t(pixels.width()) * info.cbitUnit + 7) / 8);
        else
            for (size_t x = 0; x < size_t(pixels.width()); ++x)
                std::memcpy(row + x * 6, pixels.constScanLine(y) + x * 8, 6);
    }
    return stored;
}

void Check(ERR result) {
    if (Failed(result))
        throw EPlatformError(QStringLiteral("JPEG XR: the picture can't be encoded (%1)").arg(result));
}

// The other end of TJpegXrEngine: that class hands the work over, and this one calls the library,
// through TJpegXrDecoder for reading and directly for writing.
class TJpegXrReader final : public TFrameReader {
public:
    // The base class stands on the left so that its part runs in any case. After a read the answer
    // is false, whatever the base says.
    bool Forget() override { return TFrameReader::Forget() && !fHasRead; }

private:
    std::unique_ptr<IFrameDecoder> Open(const QByteArray& file) override {
        // Set before the decoder is made, because its constructor may throw after it has already
        // opened something that isn't closed.
        fHasRead = true;
        return std::make_unique<TJpegXrDecoder>(file);
    }

    QByteArray Encode(const QImage& pixels, const TFrameFacts& facts,
                      const TFrameEncoding& encoding) override {
        const PKPixelFormatGUID& format = StoredFormat(pixels, facts.IsCMYK);
        const PKPixelInfo info = InfoOf(format);
        // The step of the quantiser: 1 is lossless. Its effect doubles every 16 steps, so deep samples take
        // larger ones.
        const bool isLossless = encoding.IsLossless || encoding.Quality >= 1 || info.bdBitDepth == BD_1;
        // Quality 0.9 gives 5 + 6.2, rounded to 11, and 107 for 16-bit samples. Quality 0 gives 67
        // and 163, so the sum fits into a byte for qualities from 0 to 1.
        const auto step = U8(isLossless ? 1
                                        : std::lround(5 + 62 * (1 - encoding.Quality)) +
                                              (info.bdBitDepth == BD_16 ? 96 : 0));
        // make_unique zeroes the structure, so whatever isn't set below is 0, such as the cuts of
        // large pictures.
        const auto options = std::make_unique<CWMIStrCodecParam>();
        // RGB is stored as brightness and colour difference at full resolution. Only 8-bit RGB may
        // have its colour reduced; Subsampling is cast as it is, so it must use the numbers of
        // COLORFORMAT.
        options->cfColorFormat = info.cfColorFormat == CF_RGB ? YUV_444 : info.cfColorFormat;
        if (info.cfColorFormat == CF_RGB && info.bdBitDepth == BD_8)
            options->cfColorFormat = COLORFORMAT(encoding.Subsampling);
        options->bdBitDepth = BD_LONG;
        options->olOverlap = OVERLAP(encoding.Overlap);
        // The library collects the parts of larger pictures in temporary files with predictable names.
        constexpr int64_t MostPixelsInMemory = 16'000'000;
        options->bfBitstreamFormat = SPATIAL;
        if (int64_t(pixels.width()) * pixels.height() < MostPixelsInMemory) {
            options->bfBitstreamFormat = encoding.IsFrequencyOrder ? FREQUENCY : SPATIAL;
            // Cuts lie between blocks of 16 rows, so there can't be more than the picture has such
            // borders. A height of 100 has 7 rows of blocks and allows 99 / 16 = 6 cuts.
            options->cNumOfSliceMinus1H = U32(std::min(encoding.HorizontalCuts, (pixels.height() - 1) / 16));
            options->cNumOfSliceMinus1V = U32(std::min(encoding.VerticalCuts, (pixels.width() - 1) / 16));
        }
        options->sbSubband = SB_ALL;
        options->uAlphaMode = info.grBit & PK_pixfmtHasAlpha ? 2 : 0;
        // A step given by the caller takes precedence over everything derived from the quality,
        // even over lossless; 0 means that none is given.
        options->uiDefaultQPIndex = encoding.Step ? U8(encoding.Step) : step;
        options->uiDefaultQPIndexAlpha = 1;

        TOutput output;
        PKImageEncode* encoder = nullptr;
        Check(PKImageEncode_Create_WMP(&encoder));
        // Releases the encoder on every way out, also when a Check below throws. It's declared
        // after the output, so it's destroyed first and the encoder still has its stream.
        const std::unique_ptr<PKImageEncode*, ERR (*)(PKImageEncode**)> release(&encoder, encoder->Release);
        Check(encoder->Initialize(encoder, &output, options.get(), sizeof *options));
        // The encoder keeps separate parameters for the alpha plane. They're set after Initialize
        // and before the pixels are written, so that alpha stays lossless at every quality.
        encoder->WMP.wmiSCP_Alpha.uiDefaultQPIndex = 1;
        // Format, size, resolution and profile must all be known before WritePixels, which also
        // writes the header.
        Check(encoder->SetPixelFormat(encoder, format));
        Check(encoder->SetSize(encoder, pixels.width(), pixels.height()));
        Check(encoder->SetResolution(encoder, float(facts.DpiX), float(facts.DpiY)));
        if (!facts.Profile.isEmpty())
            Check(encoder->SetColorContext(encoder, reinterpret_cast<const U8*>(facts.Profile.constData()),
                                           U32(facts.Profile.size())));
        const TRows rows(pixels.size(), info.cbitUnit);
        QByteArray stored = StoredRows(pixels, info, rows);
        Check(encoder->WritePixels(encoder, U32(pixels.height()), reinterpret_cast<U8*>(stored.data()),
                                   U32(rows.Stride)));
        // Corrects the length of the alpha plane, which the library counts from the beginning of the file.
        constexpr size_t ValueInEntry = 8;
        // An entry of a TIFF directory has 2 bytes for the tag, 2 for the type and 4 for the
        // count, so its value starts at byte 8. The length is known only after WritePixels, and
        // PutULong goes back into the finished output to overwrite it.
        if (options->uAlphaMode == 2)
            Check(PutULong(&output, encoder->WMP.wmiDEMisc.uOffAlphaByteCount + ValueInEntry,
                           U32(encoder->WMP.nCbAlpha)));
        return output.Bytes;
    }

    bool fHasRead = false; // decoders are never closed, so this process can't read again
};

}

class TJpegXrEngine final : public IJpegXrEngine {
public:
    QString Version() const override {
        // The major version stands above the low byte: 0x0102 would read 1.2.
        return QStringLiteral("%1.%2").arg(WMP_SDK_VERSION >> 8).arg(WMP_SDK_VERSION & 0xFF);
    }

    std::unique_ptr<IFrameDecoder> Open(const QByteArray& file) override {
        return OpenFramesApart(EngineName, file);
    }

    QByteArray Encode(const QImage& pixels, const TFrameFacts& facts, const TFrameEncoding& encoding,
                      const std::function<bool()>& goesOn) override {
        return EncodeFrameApart(EngineName, pixels, facts, encoding, goesOn);
    }
};

}

PIXOLAN_ENGINE(pixolan::TJpegXrEngine)
PIXOLAN_READER(pixolan::TJpegXrReader)
