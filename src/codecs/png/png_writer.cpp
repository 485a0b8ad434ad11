/*
 * Chooses how a bitmap is stored as PNG and writes it. Building the picture settles the colour
 * type, depth and palette, with a converted copy or an index where the bitmap's own samples don't
 * fit. From then on it is only read: the encoder fetches rows through GetRow, possibly on several
 * threads, in the byte order of the file. Resolution, filters, texts, EXIF and colour profile come
 * from the parameters. Depths must be normalised before the picture is built, since the choice of
 * form compares them with exact values.
 */
#include <array>
#include <cmath>

#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/exact_colors.h"
#include "codecs/guard.h"
#include "codecs/indexed_picture.h"
#include "codecs/metadata_blocks.h"
#include "codecs/png/png.h"
#include "codecs/png/png_engine.h"
#include "codecs/png/png_metadata.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/thread_pool.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// The picture in the form in which the file stores it.
class TPngPicture {
public:
    TPngPicture(TPXBitmap& bitmap, const TIOParams& params);

    const TPngHeader& Header() const { return fHeader; }
    void GetRow(int y, uint8_t* row) const;
    int ThreadCount() const;

private:
    void ChooseForm(const TIOParams& params);
    void UseSamples();
    void UseTwoColors();
    void UseColors(bool isDeep);
    void UsePalette();
    void FillDeepRow(int y, uint8_t* row) const;
    void FillGreyRow(int y, uint8_t* row) const;
    void FillColorRow(int y, uint8_t* row) const;
    void FillPaletteRow(int y, uint8_t* row) const;

    TPngHeader fHeader;
    TPXBitmap* fImage;
    std::unique_ptr<TPXBitmap> fCopy;
    TPXBitmap* fAlpha = nullptr; // null when the picture is opaque
    std::unique_ptr<TIndexedPicture> fIndexed;
    bool fReservesClear = false; // entry 0 stands for the transparent pixels
};

}

TPngPicture::TPngPicture(TPXBitmap& bitmap, const TIOParams& params) : fImage(&bitmap) {
    if (bitmap.PixelFormat() == px32RGB) {
        // Moves the alpha from the fourth bytes into a channel.
        fCopy = std::make_unique<TPXBitmap>(bitmap);
        fCopy->SetPixelFormat(px24RGB);
        fImage = fCopy.get();
    }
    // An opaque channel is left out, so the file gets no alpha. Any other is brought to the
    // picture's size with one byte per pixel, as the row methods expect.
    if (TPXBitmap* alpha = fImage->AlphaChannelOpt(); alpha && !alpha->SyncFull())
        fAlpha = &alpha->GetAtSize(fImage->Width(), fImage->Height(), px8g);
    fHeader.Width = fImage->Width();
    fHeader.Height = fImage->Height();
    fHeader.Interlaced = params.PNG_Interlaced;
    fHeader.Background = params.PNG_Background;
    // Comes last, since the choice depends on the image and alpha found above.
    ChooseForm(params);
}

void TPngPicture::ChooseForm(const TIOParams& params) {
    const TPXPixelFormat format = fImage->PixelFormat();
    // Depth is never raised: when 16 bits are asked for, a px24RGB picture still gets 8.
    const bool isDeep = params.BitsPerSample == 16;
    // Only bitmaps that are grey already are stored as grey with alpha. A px24RGB picture with two
    // samples of 8 bits becomes a colour picture.
    const bool isGreyWithAlpha = params.SamplesPerPixel == 2 && (format == px8g || format == px16g);
    if (isGreyWithAlpha || (!fAlpha && format == px1g && params.SamplesPerPixel == 1))
        UseSamples();
    else if (!fAlpha && params.BitsPerSample == 1)
        UseTwoColors();
    else if (params.SamplesPerPixel > 1)
        UseColors(isDeep && (format == px48RGB || format == px16g));
    else if (!fAlpha && isDeep && format == px16g)
        UseSamples();
    else
        UsePalette();
}

void TPngPicture::UseSamples() {
    // Two samples may have been asked for while the alpha is opaque; the picture then becomes
    // plain grey.
    fHeader.ColorType = fAlpha ? pngGrayAlpha : pngGray;
    fHeader.BitDepth = fImage->BitCount();
}

void TPngPicture::UseTwoColors() {
    TBilevelCopy copy = CreateBilevelCopy(*fImage, TBilevelFallback::BitmapDitherMethod);
    fCopy = std::move(copy.Bitmap);
    fImage = fCopy.get();
    UseSamples();
    // One-bit grey means 0 for black and 1 for white, so this pair needs no palette. Any other
    // pair, even white before black, gets a palette of two entries for the same bits.
    if (copy.Colors == std::array<TRGB, 2>{TRGB{0, 0, 0}, TRGB{255, 255, 255}})
        return;
    fHeader.ColorType = pngPalette;
    fHeader.Palette.assign(copy.Colors.begin(), copy.Colors.end());
}

void TPngPicture::UseColors(bool isDeep) {
    if (const TPXPixelFormat format = isDeep ? px48RGB : px24RGB; fImage->PixelFormat() != format) {
        auto copy = std::make_unique<TPXBitmap>();
        CopyInFormat(*fImage, *copy, format);
        fCopy = std::move(copy);
        fImage = fCopy.get();
    }
    fHeader.ColorType = fAlpha ? pngRGBA : pngRGB;
    fHeader.BitDepth = isDeep ? 16 : 8;
}

// An opaque picture gets up to 256 colours, or becomes grey. With alpha, each entry keeps its
// exact alpha if 256 are enough; otherwise pixels can only be clear or opaque.
void TPngPicture::UsePalette() {
    if (fAlpha) {
        // Each entry has its own alpha, if 256 entries are enough.
        if (TExactColors few = IndexExactly(*fImage, 256); few.Bitmap) {
            for (const TRGBA& color : few.Colors) {
                fHeader.Palette.push_back({color.b, color.g, color.r});
                fHeader.PaletteAlpha += char(color.a);
            }
            fHeader.ColorType = pngPalette;
            fCopy = std::move(few.Bitmap);
            fIndexed = std::make_unique<TIndexedPicture>(*fCopy, 256);
            return;
        }
        fReservesClear = true;
    }
    // With one entry reserved, the indexes end at 254, so that FillPaletteRow can add 1 and stay
    // within a byte.
    fIndexed = std::make_unique<TIndexedPicture>(*fImage, fReservesClear ? 255 : 256);
    // The indexes then go out as grey samples, without a palette.
    if (!fAlpha && fIndexed->IsGrayScale()) {
        fHeader.ColorType = pngGray;
        return;
    }
    fHeader.ColorType = pngPalette;
    fHeader.Palette = fIndexed->Palette();
    if (fReservesClear) {
        // Clear pixels get the background colour, which shows where a viewer ignores transparency.
        // One alpha byte is enough, as entries beyond the list count as opaque.
        fHeader.Palette.insert(fHeader.Palette.begin(), *fHeader.Background);
        fHeader.PaletteAlpha = QByteArray(1, '\0');
    }
}

// A computed image only holds one row at a time.
int TPngPicture::ThreadCount() const {
    return fImage->IsVirtual() || (fAlpha && fAlpha->IsVirtual())
               ? 1
               : GetImageProcThreadCount(fImage->Width(), fImage->Height());
}

// The order of the tests matters: FillDeepRow handles grey and colour, with or without alpha, so
// 16 bits come before the colour types. A palette from UseTwoColors has no index and reaches
// CopyPixels with its bits as they are.
void TPngPicture::GetRow(int y, uint8_t* row) const {
    if (fIndexed)
        FillPaletteRow(y, row);
    else if (fHeader.BitDepth == 16)
        FillDeepRow(y, row);
    else if (fHeader.ColorType == pngGrayAlpha)
        FillGreyRow(y, row);
    else if (fAlpha)
        FillColorRow(y, row);
    else if (fHeader.ColorType == pngRGB)
        CopySwapRedBlue24(fImage->Scanline(y), row, fImage->Width());
    else
        CopyPixels(fImage->Scanline(y), row, fImage->Width(), fHeader.BitDepth);
}

void TPngPicture::FillGreyRow(int y, uint8_t* row) const {
    const uint8_t* alpha = fAlpha->Scanline(y);
    for (const uint8_t grey : std::span(fImage->Scanline(y), size_t(fImage->Width()))) {
        *row++ = grey;
        *row++ = *alpha++;
    }
}

// The bitmap holds blue first, the file red.
void TPngPicture::FillColorRow(int y, uint8_t* row) const {
    const uint8_t* alpha = fAlpha->Scanline(y);
    for (const TRGB& color : std::span(fImage->Row<TRGB>(y), size_t(fImage->Width()))) {
        *row++ = color.r;
        *row++ = color.g;
        *row++ = color.b;
        *row++ = *alpha++;
    }
}

// Writes the samples in their order, then the alpha.
void TPngPicture::FillDeepRow(int y, uint8_t* row) const {
    const uint16_t* sample = fImage->Row<uint16_t>(y);
    const int samples = fImage->ChannelCount();
    // PNG stores the high byte of each sample first.
    if (!fAlpha)
        return qToBigEndian<uint16_t>(sample, int64_t(fImage->Width()) * samples, row);
    // Writing the alpha byte twice multiplies it by 257: 128 becomes 0x8080, and 255 becomes
    // 65535. The reader's rounding gives the same bytes back.
    for (const uint8_t alpha : std::span(fAlpha->Scanline(y), size_t(fImage->Width()))) {
        qToBigEndian<uint16_t>(sample, samples, row);
        sample += samples;
        row += samples * 2;
        *row++ = alpha;
        *row++ = alpha;
    }
}

void TPngPicture::FillPaletteRow(int y, uint8_t* row) const {
    fIndexed->GetRow(y, row);
    if (!fReservesClear)
        return;
    const int threshold = PXGlobalSettings().DefaultAlphaThreshold();
    const uint8_t* alpha = fAlpha->Scanline(y);
    // With a threshold of 128, index 7 becomes 8 at alpha 200 but 0 at alpha 100.
    for (uint8_t& index : std::span(row, size_t(fImage->Width())))
        index = *alpha++ < threshold ? 0 : uint8_t(index + 1);
}

// Changes the caller's parameters: 12 bits become 16, and a single sample of 4 bits becomes 8.
// Several samples of 1 bit stay as they are.
static void NormalizeSamples(TIOParams& params) {
    if (params.BitsPerSample > 8)
        params.BitsPerSample = 16;
    else if (params.SamplesPerPixel == 1 && params.BitsPerSample != 1)
        params.BitsPerSample = 8;
}

static TPngEncoding EncodingFor(const TPngHeader& header, TIOParams& params) {
    // The bits are those that TBandEncoder::FilterRow tests: none, left, Paeth, up, average, and
    // all five together.
    static constexpr std::array<int, 6> filters = {0x08, 0x10, 0x80, 0x20, 0x40, 0xF8}; // by TIOPNGFilter
    TPngEncoding encoding;
    // A number beyond the table selects the last entry, which allows all filters.
    encoding.Filters = filters[std::min<size_t>(params.PNG_Filter, filters.size() - 1)];
    // Colour indexes, and bytes that hold several pixels, compress better than their differences.
    if (params.PNG_Filter == ioPNG_FILTER_ALL && (header.ColorType == pngPalette || header.BitDepth < 8))
        encoding.Filters = filters[ioPNG_FILTER_NONE];
    encoding.CompressionLevel = std::clamp(params.PNG_Compression, 0, 9);
    encoding.Texts = PngTexts(params);

    // The profile must suit the colours as stored, so the header's form has to be settled by now.
    const TMetadataBlocks metadata = MetadataToWrite(params, header.IsGrey() ? "GRAY" : "RGB ");
    encoding.Exif = metadata.Exif;
    encoding.ColorProfile = ProfileForPNG(metadata.Profile, header.IsGrey());
    return encoding;
}

// Returns 0 for a picture that is no map, or whose scale is too small for a whole number.
static TDPoint PixelsPerMetreOfMap(const TPXTurns& turns, const TIOParams& params) {
    if (params.EXIF_ResolutionUnit != ruNone || turns.Picture != 0 ||
        (params.FileTypeAsRead() != ioPNG && params.FileTypeAsRead() != ioTIFF))
        return {};
    TDPoint scale = params.PNG_PixelsPerMetre;
    // An odd number of quarter turns exchanges the axes. Growth is applied afterwards, so it
    // refers to the turned picture.
    if (turns.Quarters % 2 != 0)
        std::swap(scale.X, scale.Y);
    scale = {scale.X * turns.Growth.X, scale.Y * turns.Growth.Y};
    // The file holds whole numbers, and rounding may cost 1 percent at most: 2.01 passes, but 10.2
    // fails, as 0.2 exceeds 0.102. From 50 upwards every value passes, since rounding changes it
    // by 0.5 at most.
    const auto isWhole = [](double value) { return std::abs(std::nearbyint(value) - value) <= value / 100; };
    return isWhole(scale.X) && isWhole(scale.Y) ? scale : TDPoint();
}

void PngWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    if (bitmap.Width() < 1 || bitmap.Height() < 1)
        throw EPXException("Invalid bitmap");
    RunCodec(progress, [&] {
        if (PXGlobalSettings().ActivePNGEngine() == pxenNone)
            throw EImageDataError("PNG", "no engine is selected in the settings");
        NormalizeSamples(params);
        TPngPicture picture(bitmap, params);
        TPngHeader header = picture.Header();
        TDPoint scale = PixelsPerMetreOfMap(bitmap.Turns(), params);
        // The scale of a map takes precedence. Otherwise 300 dpi become 11811 pixels per metre,
        // and without dpi both numbers stay 0.
        if (scale.X <= 0 && HasDpiToWrite(params)) {
            constexpr double InchesPerMetre = 100 / 2.54;
            scale = {params.ExactDpiX() * InchesPerMetre, params.ExactDpiY() * InchesPerMetre};
            // Without a unit, the numbers only state the pixel's proportions.
            header.HasPixelShape = params.EXIF_ResolutionUnit == ruNone;
        }
        header.PixelsPerMetreX = uint32_t(std::nearbyint(scale.X));
        header.PixelsPerMetreY = uint32_t(std::nearbyint(scale.Y));

        TPngEncoder png(stream, progress.Aborting, header, EncodingFor(header, params));
        // Rows may be fetched on several threads, so the picture must stay unchanged until
        // WriteRows returns.
        png.WriteRows([&](int y, uint8_t* row) { picture.GetRow(y, row); }, picture.ThreadCount(), progress);
    });
}

}
