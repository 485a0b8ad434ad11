#include <array>
#include <cmath>

#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/indexed_picture.h"
#include "codecs/metadata_blocks.h"
#include "codecs/png/png.h"
#include "codecs/png/png_engine.h"
#include "codecs/png/png_metadata.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/thread_pool.h"
#include "params/io_params.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// The picture in the form in which the file will have it.
class TPngPicture {
public:
    TPngPicture(TPXBitmap& bitmap, const TIOParams& params);

    const TPngHeader& Header() const { return fHeader; }
    void GetRow(int y, uint8_t* row) const;
    int ThreadCount() const;

private:
    void ChooseForm(const TIOParams& params);
    void UseSamples(TPXPixelFormat format);
    void UseColors();
    void UsePalette();
    void FillColorRow(int y, uint8_t* row) const;
    void FillPaletteRow(int y, uint8_t* row) const;

    TPngHeader fHeader;
    TPXBitmap* fImage;
    std::unique_ptr<TPXBitmap> fCopy;
    TPXBitmap* fAlpha = nullptr; // nothing when the picture is opaque
    std::unique_ptr<TIndexedPicture> fIndexed;
};

}

TPngPicture::TPngPicture(TPXBitmap& bitmap, const TIOParams& params) : fImage(&bitmap) {
    if (bitmap.PixelFormat() == px32RGB) {
        // Brings the alpha of the fourth bytes into a channel.
        fCopy = std::make_unique<TPXBitmap>(bitmap);
        fCopy->SetPixelFormat(px24RGB);
        fImage = fCopy.get();
    }
    if (TPXBitmap* alpha = fImage->AlphaChannelOpt(); alpha && !alpha->SyncFull())
        fAlpha = &alpha->GetAtSize(fImage->Width(), fImage->Height(), px8g);
    fHeader.Width = fImage->Width();
    fHeader.Height = fImage->Height();
    fHeader.Interlaced = params.PNG_Interlaced;
    fHeader.Background = params.PNG_Background;
    ChooseForm(params);
}

void TPngPicture::ChooseForm(const TIOParams& params) {
    const TPXPixelFormat format = fImage->PixelFormat();
    if (params.BitsPerSample == 1 && !fAlpha)
        UseSamples(px1g);
    else if (params.SamplesPerPixel > 1)
        UseColors();
    else if (format == px16g && params.BitsPerSample == 16 && !fAlpha)
        UseSamples(px16g);
    else
        UsePalette();
}

void TPngPicture::UseSamples(TPXPixelFormat format) {
    if (format == px1g && fImage->PixelFormat() != px1g) {
        fCopy = CreateBilevelCopy(*fImage, TBilevelFallback::BitmapDitherMethod).Bitmap;
        fImage = fCopy.get();
    }
    fHeader.ColorType = pngGray;
    fHeader.BitDepth = fImage->BitCount();
}

void TPngPicture::UseColors() {
    if (fImage->PixelFormat() != px24RGB) {
        fCopy = CopyTo24Bit(*fImage);
        fImage = fCopy.get();
    }
    fHeader.ColorType = fAlpha ? pngRGBA : pngRGB;
}

void TPngPicture::UsePalette() {
    // With transparency, entry 0 marks the transparent pixels.
    fIndexed = std::make_unique<TIndexedPicture>(*fImage, fAlpha ? 255 : 256);
    if (!fAlpha && fIndexed->IsGrayScale()) {
        fHeader.ColorType = pngGray;
        return;
    }
    fHeader.ColorType = pngPalette;
    fHeader.Palette = fIndexed->Palette();
    if (fAlpha) {
        fHeader.Palette.insert(fHeader.Palette.begin(), *fHeader.Background);
        fHeader.PaletteAlpha = QByteArray(1, '\0');
    }
}

// A computed image has one row at a time.
int TPngPicture::ThreadCount() const {
    return fImage->IsVirtual() || (fAlpha && fAlpha->IsVirtual())
               ? 1
               : GetImageProcThreadCount(fImage->Width(), fImage->Height());
}

void TPngPicture::GetRow(int y, uint8_t* row) const {
    if (fIndexed)
        FillPaletteRow(y, row);
    else if (fAlpha)
        FillColorRow(y, row);
    else if (fHeader.ColorType == pngRGB)
        CopySwapRedBlue24(fImage->Scanline(y), row, fImage->Width());
    else if (fHeader.BitDepth == 16)
        qToBigEndian<uint16_t>(fImage->Scanline(y), fImage->Width(), row);
    else
        CopyPixels(fImage->Scanline(y), row, fImage->Width(), fHeader.BitDepth);
}

void TPngPicture::FillColorRow(int y, uint8_t* row) const {
    const uint8_t* alpha = fAlpha->Scanline(y);
    for (const TRGB& color : std::span(fImage->Row<TRGB>(y), size_t(fImage->Width()))) {
        *row++ = color.r;
        *row++ = color.g;
        *row++ = color.b;
        *row++ = *alpha++;
    }
}

void TPngPicture::FillPaletteRow(int y, uint8_t* row) const {
    fIndexed->GetRow(y, row);
    if (!fAlpha)
        return;
    const int threshold = PXGlobalSettings().DefaultAlphaThreshold();
    const uint8_t* alpha = fAlpha->Scanline(y);
    for (uint8_t& index : std::span(row, size_t(fImage->Width())))
        index = *alpha++ < threshold ? 0 : uint8_t(index + 1);
}

static void NormalizeSamples(TIOParams& params) {
    if (params.BitsPerSample > 8)
        params.BitsPerSample = 16;
    else if (params.SamplesPerPixel == 1 && params.BitsPerSample != 1)
        params.BitsPerSample = 8;
}

static TPngEncoding EncodingFor(TPngColorType colorType, TIOParams& params) {
    static constexpr std::array<int, 6> filters = {0x08, 0x10, 0x80, 0x20, 0x40, 0xF8}; // by TIOPNGFilter
    TPngEncoding encoding;
    encoding.Filters = filters[std::min<size_t>(params.PNG_Filter, filters.size() - 1)];
    encoding.CompressionLevel = std::clamp(params.PNG_Compression, 0, 9);
    encoding.Texts = PngTexts(params);

    // Without their profile, colours that aren't sRGB would look wrong.
    const TMetadataBlocks metadata = MetadataToWrite(params);
    encoding.Exif = metadata.Exif;
    if (colorType != pngGray)
        encoding.ColorProfile = metadata.Profile;
    return encoding;
}

void PngWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    if (bitmap.Width() < 1 || bitmap.Height() < 1)
        throw EPXException("Invalid bitmap");
    RunCodec(progress, [&] {
        if (PXGlobalSettings().ActivePNGEngine() == pxenNone)
            throw EImageDataError("PNG", "the settings name no engine");
        NormalizeSamples(params);
        TPngPicture picture(bitmap, params);
        TPngHeader header = picture.Header();
        constexpr double InchesPerMetre = 100 / 2.54;
        header.PixelsPerMetreX = uint32_t(std::nearbyint(std::max(params.DpiX(), 0) * InchesPerMetre));
        header.PixelsPerMetreY = uint32_t(std::nearbyint(std::max(params.DpiY(), 0) * InchesPerMetre));

        TPngEncoder png(stream, progress.Aborting, header, EncodingFor(header.ColorType, params));
        png.WriteRows([&](int y, uint8_t* row) { picture.GetRow(y, row); }, picture.ThreadCount(), progress);
    });
}

}
