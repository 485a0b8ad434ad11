/*
 * Turns a bitmap and the requested parameters into a page that can be stored. The constructor
 * settles pixel format, depth, compression and photometric interpretation, and writes the possible
 * combination back into the parameters. FitInto and StoreLike may still change how the page is
 * stored, so they belong before the first row is fetched. GetRow then builds the samples of a row
 * from the indexes or from the bitmap, and Predict turns a finished row into differences. Both are
 * const and work in a buffer of the caller, so that threads can share one context.
 */
#include "codecs/tiff/tiff_page.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/picture_form.h"
#include "params/io_params.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

TTIFFWriterContext::TTIFFWriterContext(TPXBitmap& bitmap, TIOParams& params) : fImage(&bitmap) {
    const TPXPixelFormat format = bitmap.PixelFormat();
    const bool staysLab = params.TIFF_PhotometInterpret == ioTIFF_CIELAB && params.SamplesPerPixel == 3;
    // A computed image only holds one row at a time, while several threads need theirs.
    if (format == px32RGB || (format == pxCIELab && !staysLab))
        ConvertImage(px24RGB);
    else if (bitmap.IsVirtual())
        ConvertImage(format);
    // Taken after the conversions, because fImage may point to a copy by now. An alpha for which
    // SyncFull() is true is left out, but StoreLike can bring it back.
    if (TPXBitmap* alpha = fImage->AlphaChannelOpt(); alpha && !alpha->SyncFull())
        fAlpha = &alpha->GetAtSize(fImage->Width(), fImage->Height(), px8g);

    // Normalize may replace the compression in the parameters, which ChooseCompression reads.
    // ChooseSamples in turn needs Compression for IsFax() and IsJPEG().
    Normalize(params);
    ChooseCompression(params);
    ChooseSamples(params);
}

TTIFFWriterContext::~TTIFFWriterContext() = default;

void TTIFFWriterContext::ConvertImage(TPXPixelFormat format) {
    if (!fCopy) {
        fCopy = std::make_unique<TPXBitmap>(*fImage);
        fImage = fCopy.get();
    }
    fCopy->SetPixelFormat(format);
}

// ---- What is possible ----

// The order matters, as each rule works on what those before it have left.
void TTIFFWriterContext::Normalize(TIOParams& params) {
    int& bits = params.BitsPerSample;
    int& samples = params.SamplesPerPixel;
    TIOTIFFPhotometInterpret& colors = params.TIFF_PhotometInterpret;
    auto become = [&](int newSamples, int newBits, TIOTIFFPhotometInterpret newColors) {
        samples = newSamples;
        bits = newBits;
        colors = newColors;
    };

    if (params.TIFF_Compression == ioTIFF_JPEG) {
        bits = 8;
        samples = samples == 1 ? 1 : 3;
    }
    // A palette would lose the transparency.
    if (fAlpha && samples <= 2 && bits > 1)
        become(4, 8, ioTIFF_RGB);
    else if (fImage->PixelFormat() == px24RGB && samples <= 2 && bits == 8)
        become(1, 8, ioTIFF_RGBPALETTE);
    ChooseBilevel(params);
    if (Quantize(params))
        return;

    // Every other pixel format is written as it is, whatever the parameters say.
    switch (fImage->PixelFormat()) {
    // ChooseBilevel leaves px1g only for one sample of one bit with black or white as zero, so the
    // parameters already fit.
    case px1g:
        break;
    case px8g:
    case px16g:
    case px32f: // programs that read the bare numbers expect them as they were
        // The depth comes from the bitmap: a request for 8 bits still stores px16g with 16. Of the
        // requested colours, only white as zero is respected.
        return become(1, fImage->BitCount(),
                      colors == ioTIFF_WHITEISZERO ? ioTIFF_WHITEISZERO : ioTIFF_BLACKISZERO);
    case px48RGB:
        return become(3, 16, ioTIFF_RGB);
    case pxCMYK:
        return become(4, 8, ioTIFF_CMYK);
    case pxCIELab:
        return become(3, 8, ioTIFF_CIELAB);
    default:
        const bool isConverted =
            samples == 3 && bits == 8 && (colors == ioTIFF_CMYK || colors == ioTIFF_CIELAB);
        const bool isDecodedYCbCr = colors == ioTIFF_YCBCR && params.TIFF_Compression == ioTIFF_JPEG;
        become(3, 8, isConverted || isDecodedYCbCr ? colors : ioTIFF_RGB);
    }
}

void TTIFFWriterContext::ChooseBilevel(TIOParams& params) {
    TIOTIFFPhotometInterpret& colors = params.TIFF_PhotometInterpret;
    const TPXPixelFormat format = fImage->PixelFormat();
    const bool hasOneBit = params.SamplesPerPixel == 1 && params.BitsPerSample == 1;
    const bool keepsColors =
        colors == ioTIFF_WHITEISZERO || colors == ioTIFF_RGBPALETTE || colors == ioTIFF_TRANSPMASK;
    // A one-bit request for a 24-bit picture becomes plain black and white even if a palette was
    // asked for. A px8p or px8g picture keeps the palette, and Quantize then reduces it to two
    // colours.
    if (hasOneBit && (format == px24RGB || !keepsColors))
        colors = ioTIFF_BLACKISZERO;

    const bool isBilevel = hasOneBit && (colors == ioTIFF_WHITEISZERO || colors == ioTIFF_BLACKISZERO);
    if (isBilevel && format != px1g) {
        if (fAlpha) {
            // LayOverWhite changes fCopy, so ConvertImage must have made one. fAlpha is cleared
            // before fCopy is replaced, since it may belong to the bitmap that is freed then.
            ConvertImage(px24RGB);
            LayOverWhite(*fCopy);
            fAlpha = nullptr;
        }
        fCopy = CreateBilevelCopy(*fImage, TBilevelFallback::BitmapDitherMethod).Bitmap;
        fImage = fCopy.get();
    } else if (!isBilevel && format == px1g) {
        ConvertImage(px24RGB);
    }
}

// Returns true when the page gets indexes: into a palette, or into the greys from black to white.
bool TTIFFWriterContext::Quantize(TIOParams& params) {
    const TPXPixelFormat format = fImage->PixelFormat();
    int& bits = params.BitsPerSample;
    // One bit only counts as a request for indexes together with a palette, as ChooseBilevel deals
    // with the rest. A px8p picture is indexed in any case, with 8 bits if the request doesn't
    // suit it.
    const bool isAsked =
        params.SamplesPerPixel == 1 && ((bits >= 2 && bits <= 8) || bits == 16 ||
                                        (bits == 1 && params.TIFF_PhotometInterpret == ioTIFF_RGBPALETTE));
    if (format == px8p && (!isAsked || bits > 8))
        bits = 8;
    else if (!isAsked || !(format == px24RGB || format == px8p || (format == px8g && bits < 8)))
        return false;
    if (format == px8g)
        ConvertImage(px24RGB);
    if (bits < 8) // readers support 1, 2, 4 and 8
        bits = int(std::bit_ceil(unsigned(bits)));

    // A request for 3 bits has become 4 by now and allows 16 colours. With 16 bits the limit stays
    // at 256, and GetIndexes widens the greys.
    fIndexed = std::make_unique<TIndexedPicture>(*fImage, 1 << std::min(bits, 8));
    params.SamplesPerPixel = 1;
    if (fIndexed->IsGrayScale()) {
        params.TIFF_PhotometInterpret = ioTIFF_BLACKISZERO;
        return true;
    }
    params.TIFF_PhotometInterpret = ioTIFF_RGBPALETTE;
    bits = std::min(bits, 8);
    Palette = fIndexed->Palette();
    constexpr TIOTIFFCompression keepIndexes[] = {ioTIFF_LZW, ioTIFF_PACKBITS, ioTIFF_ZIP, ioTIFF_DEFLATE};
    // JPEG would change the indexes and so pick other colours. Whatever isn't in the list gives
    // way to an uncompressed page.
    if (std::ranges::count(keepIndexes, params.TIFF_Compression) == 0)
        params.TIFF_Compression = ioTIFF_UNCOMPRESSED;
    return true;
}

void TTIFFWriterContext::ChooseCompression(const TIOParams& params) {
    // The index is a TIOTIFFCompression.
    constexpr int codes[] = {tcNone,    tcHuffman, tcGroup3,   tcGroup3,  tcGroup4,      tcLZW,
                             tcOldJPEG, tcJPEG,    tcPackBits, tcDeflate, tcAdobeDeflate};
    Compression = params.TIFF_Compression < std::size(codes) ? codes[params.TIFF_Compression] : tcNone;
    if (IsFax() && fImage->PixelFormat() != px1g)
        Compression = tcNone;
    T4Options = params.TIFF_Compression == ioTIFF_G3FAX2D;
    FillOrder = IsFax() && params.TIFF_FillOrder == 2 ? 2 : 1;
    // ChooseSamples uses this as an index into the four entries of ofJPEG, so values from
    // ioJPEG_YCbCrK on become RGB.
    JPEGColorSpace = params.TIFF_JPEGColorSpace < ioJPEG_YCbCrK ? params.TIFF_JPEGColorSpace : ioJPEG_RGB;
    // For the old style, other programs only support greys and YCbCr.
    if (Compression == tcOldJPEG && JPEGColorSpace != ioJPEG_GRAYLEV)
        JPEGColorSpace = ioJPEG_YCbCr;
}

void TTIFFWriterContext::ChooseSamples(const TIOParams& params) {
    // The indexes are TIOJPEGColorspace and TIOTIFFPhotometInterpret.
    constexpr int ofJPEG[] = {tpRGB, tpBlackIsZero, tpYCbCr, tpCMYK};
    constexpr int ofPixels[] = {tpBlackIsZero, tpBlackIsZero, tpRGB, tpPalette,
                                tpRGB,         tpCMYK,        tpRGB, tpCIELab};
    // Fax pages get white as zero whatever the parameters say, and GetColors inverts their bits to
    // match.
    const bool isWhiteZero = IsFax() || params.TIFF_PhotometInterpret == ioTIFF_WHITEISZERO;
    Photometric = IsJPEG()      ? ofJPEG[JPEGColorSpace]
                  : isWhiteZero ? tpWhiteIsZero
                                : ofPixels[params.TIFF_PhotometInterpret];
    BitsPerSample = IsJPEG() ? 8 : params.BitsPerSample;
    SamplesPerPixel = Photometric == tpCMYK                                      ? 4
                      : Photometric <= tpBlackIsZero || Photometric == tpPalette ? 1
                                                                                 : 3;

    // SamplesPerPixel still counts the colours alone here. The alpha has to be dropped before the
    // predictor is chosen and before HasAlpha() adds its sample.
    if (SamplesPerPixel < 3 || IsJPEG() || IsFax())
        fAlpha = nullptr;
    if (Compression == tcLZW && BitsPerSample == 8 && SamplesPerPixel == 3 && !fAlpha)
        Predictor = 2;
    SamplesPerPixel += HasAlpha();
}

void TTIFFWriterContext::FitInto(int64_t bytes, TIOParams& params) {
    // Only the size of an uncompressed page is known beforehand. 1000 x 1000 pixels with three
    // samples of 8 bits need 3,000,000 bytes, so a limit of 2,000,000 switches to Deflate.
    if (Compression != tcNone || RowBytes() * fImage->Height() <= bytes)
        return;
    params.TIFF_Compression = ioTIFF_ZIP;
    Compression = tcDeflate;
}

// Whether the other page has the same kind of picture, in a form that this one can take on
bool TTIFFWriterContext::CanBeLike(const TTIFFPlaneForm& page) const {
    constexpr int64_t LongestTileSide = 4096, MostBesideEachOther = 64 << 20; // bytes of tiles
    const auto isTileSide = [](int64_t side) {
        return side > 0 && side <= LongestTileSide && side % 16 == 0;
    };
    const bool isDeflated = IsDeflate(Compression), canPredict = isDeflated || Compression == tcLZW;
    const bool lacksAlpha = !fAlpha && !IsJPEG() && SamplesPerPixel >= 3 && fImage->HasAlphaChannel();
    // Both codes for Deflate count as the same compression. Predictor 3 needs 32 bits because
    // Predict takes the samples apart as floats. The last test limits the memory for one row of
    // tiles: at 30,000 bytes per row, tiles of 256 rows need 7,680,000 bytes and pass, while 4096
    // rows would need 122,880,000.
    return page.Width == fImage->Width() && page.Height == fImage->Height() &&
           (page.Samples == SamplesPerPixel || (lacksAlpha && page.Samples == SamplesPerPixel + 1)) &&
           page.Bits == BitsPerSample &&
           (page.Photometric == Photometric || (IsFax() && page.Photometric == tpBlackIsZero)) &&
           (page.Compression == Compression || (isDeflated && IsDeflate(page.Compression))) &&
           (page.Predictor == 1 || (canPredict && page.Predictor == 2 && BitsPerSample >= 8) ||
            (canPredict && page.Predictor == 3 && BitsPerSample == 32)) &&
           (page.TileWidth == 0 || (isTileSide(page.TileWidth) && isTileSide(page.TileLength) &&
                                    page.TileLength * RowBytes() <= MostBesideEachOther));
}

void TTIFFWriterContext::StoreLike(std::span<const TTIFFPlaneForm> pages) {
    const auto page = std::ranges::find_if(pages, [this](const auto& form) { return CanBeLike(form); });
    if (page == pages.end() || Compression == tcOldJPEG)
        return;
    if (page->Samples > SamplesPerPixel) { // an opaque alpha, which is usually left out
        // CanBeLike accepts an additional sample only if the image has an alpha channel, so there
        // is one to fetch.
        fAlpha = &fImage->AlphaChannelOpt()->GetAtSize(fImage->Width(), fImage->Height(), px8g);
        ++SamplesPerPixel;
    }
    // GetColors goes by this value, so a fax page that takes over black as zero is no longer
    // inverted.
    Photometric = int(page->Photometric);
    Compression = int(page->Compression);
    Predictor = int(page->Predictor);
    TileWidth = int(page->TileWidth);
    RowsPerStrip = int(TileWidth > 0 ? page->TileLength : page->RowsPerStrip);
}

// ---- Rows ----

bool TTIFFWriterContext::CanWorkInParallel() const {
    const bool converts =
        fImage->PixelFormat() == px24RGB && (Photometric == tpCMYK || Photometric == tpCIELab);
    return !converts || IsColorConversionOurs();
}

void TTIFFWriterContext::GetRow(int y, uint8_t* row, std::vector<uint8_t>& scratch) const {
    if (fIndexed) {
        GetIndexes(y, row, scratch);
    } else {
        // The colours are packed at the start of the row, and AddAlpha then spreads them within
        // the same buffer.
        GetColors(y, row);
        if (fAlpha)
            AddAlpha(y, row);
    }
}

// Stores each sample as the difference to that of the pixel on its left.
template <typename T>
static void Subtract(std::span<uint8_t> row, int samples) {
    T* const values = reinterpret_cast<T*>(row.data());
    // Goes from right to left, so that the left neighbour still has its original value: 10, 12, 15
    // becomes 10, 2, 3. Differences wrap around, and the first pixel stays as it is. The signed
    // index ends the loop at once for an empty row.
    for (int64_t i = int64_t(row.size() / sizeof(T)) - 1; i >= samples; --i)
        values[i] = T(values[i] - values[i - samples]);
}

void TTIFFWriterContext::Predict(std::span<uint8_t> row, std::vector<uint8_t>& scratch) const {
    if (Predictor == 3) { // first the highest bytes of all samples, then the next ones, and so on
        // The copy is needed because the bytes change places within the row. For two floats, the
        // bytes 0 to 7 are stored in the order 3, 7, 2, 6, 1, 5, 0, 4.
        scratch.assign(row.begin(), row.end());
        const size_t count = row.size() / sizeof(float);
        for (size_t i = 0; i < count; ++i)
            for (size_t byte = 0; byte < sizeof(float); ++byte)
                row[byte * count + i] = scratch[(i + 1) * sizeof(float) - 1 - byte];
    }
    if (Predictor == 3 || (Predictor == 2 && BitsPerSample == 8))
        Subtract<uint8_t>(row, SamplesPerPixel);
    else if (Predictor == 2 && BitsPerSample == 16)
        Subtract<uint16_t>(row, SamplesPerPixel);
    else if (Predictor == 2)
        Subtract<uint32_t>(row, SamplesPerPixel);
}

// Writes the samples without alpha.
void TTIFFWriterContext::GetColors(int y, uint8_t* row) const {
    const int width = fImage->Width();
    const uint8_t* pixels = fImage->Scanline(y);
    if (fImage->PixelFormat() != px24RGB)
        std::memcpy(row, pixels, size_t((int64_t(width) * fImage->BitCount() + 7) / 8));
    else if (Photometric == tpRGB)
        CopySwapRedBlue24(pixels, row, width);
    else
        ConvertColorRow(pixels, pxcmsBGR, row, Photometric == tpCMYK ? pxcmsCMYK : pxcmsCIELab, width,
                        nullptr);

    // Inverting the bits of a float wouldn't give its opposite, so these are subtracted from 1 and
    // skip the inversion below.
    if (Photometric == tpWhiteIsZero && BitsPerSample == 32) {
        for (float& grey : std::span(reinterpret_cast<float*>(row), size_t(width)))
            grey = 1 - grey;
        return;
    }
    // In memory, ink is inverted, and set bits are white.
    const int64_t inverted = Photometric == tpCMYK          ? int64_t(width) * 4
                             : Photometric == tpWhiteIsZero ? RowBytes()
                                                            : 0;
    // The alpha isn't in the row yet, so only colours are inverted. Going byte by byte also suits
    // 16-bit greys, and a count of 0 leaves the row alone.
    std::transform(row, row + inverted, row, [](uint8_t value) { return uint8_t(~value); });
    // Clears the padding bits, which the inversion may have set. For a width of 10, 0xFF00 >> 2
    // ends in 0xC0, which keeps the two leftmost bits of the last byte.
    if (BitsPerSample == 1 && width % 8 != 0)
        row[width / 8] &= uint8_t(0xFF00 >> width % 8);
}

void TTIFFWriterContext::GetIndexes(int y, uint8_t* row, std::vector<uint8_t>& scratch) const {
    if (BitsPerSample == 8)
        return fIndexed->GetRow(y, row);
    scratch.resize(size_t(fImage->Width()));
    fIndexed->GetRow(y, scratch.data());
    uint32_t pending = 0;
    int count = 0;
    for (uint8_t index : scratch) {
        // With 4 bits, the indexes 3 and 10 make the byte 0x3A. With 16 bits, 255 * 257 is 65535,
        // and as both bytes are equal, their order doesn't matter. Bits that were already written
        // drop out at the top of `pending`.
        pending = pending << BitsPerSample | (BitsPerSample == 16 ? index * 257u : index);
        for (count += BitsPerSample; count >= 8; count -= 8)
            *row++ = uint8_t(pending >> (count - 8));
    }
    // The last bits move to the top of their byte: the 2-bit indexes 1, 2, 3 end as 0x6C.
    if (count > 0)
        *row = uint8_t(pending << (8 - count));
}

// Moves the pixels apart, the last one first, and puts the alpha after each.
void TTIFFWriterContext::AddAlpha(int y, uint8_t* row) const {
    const int64_t sampleBytes = BitsPerSample / 8, colorBytes = (SamplesPerPixel - 1) * sampleBytes;
    const uint8_t* alpha = fAlpha->Scanline(y);
    uint8_t* to = row + RowBytes();
    // Backwards, `to` never passes colours that are still to be read. A 16-bit sample gets the
    // alpha byte twice, which scales 0 to 255 exactly to 0 to 65535.
    for (int64_t x = fImage->Width() - 1; x >= 0; --x) {
        *--to = alpha[x];
        if (sampleBytes == 2)
            *--to = alpha[x];
        for (int64_t i = colorBytes - 1; i >= 0; --i)
            *--to = row[x * colorBytes + i];
    }
}

}
