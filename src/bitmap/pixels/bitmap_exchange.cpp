// Images to and from the platform's bitmaps, masks and dib bitmaps.
#include <algorithm>

#include "bitmap/mask/mask.h"
#include "bitmap/pixels/dib_bitmap.h"
#include "bitmap/pixels/grey_levels.h"
#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"

namespace pixolan {

// The target gets the depth nearest to the image's own. Rows of 1, 8, 24 and 32 bits are copied as
// they stand, while px16g and px32f are reduced to 8-bit grey. With alphaToRGBA, a px24RGB image
// that has a channel is merged into a copy first, because this method is const and must leave the
// image as it is.
void TPXBitmap::CopyToTBitmap(TBitmap& dest, bool alphaToRGBA) const {
    if (alphaToRGBA && PixelFormat() == px24RGB && HasAlphaChannel()) {
        TPXBitmap withAlpha(*this);
        withAlpha.SynchronizeRGBA(false, true);
        withAlpha.CopyToTBitmap(dest);
        return;
    }
    static constexpr struct {
        TPXPixelFormat Format;
        const char* Message;
    } Refused[] = {{pxCMYK, "CMYK to TBitmap not supported"},
                   {px48RGB, "RGB48 to TBitmap not supported"},
                   {pxCIELab, "CIELab to TBitmap not supported"}};
    // The check comes before the first change to dest, so a refused image leaves the target
    // untouched.
    for (const auto& refused : Refused)
        if (PixelFormat() == refused.Format)
            throw EPXException(refused.Message);

    // Format and palette are set while dest is one pixel in size, so no full-sized old content has
    // to go through the change of format. The real size follows at the end.
    dest.SetSize(1, 1);
    dest.SetPixelFormat(fPixelFormat == px1g                                ? pf1bit
                        : fPixelFormat == px24RGB || fPixelFormat == pxNull ? pf24bit
                        : fPixelFormat == px32RGB                           ? pf32bit
                                                                            : pf8bit);
    if (fPixelFormat == px8p) {
        std::vector<TColor> colors;
        for (TRGB color : fRGBPalette)
            colors.push_back(color.ToColor());
        dest.SetPalette(colors);
    } else if (dest.PixelFormat() == pf8bit) {
        // px8g, px16g and px32f put grey levels in the target, not palette indexes, so they need a
        // ramp in place of the image's own palette.
        dest.SetPalette(GreyRamp());
    }
    dest.SetSize(Width(), Height());
    // px16g keeps the high byte, so 65535 becomes 255 and 255 becomes 0. For copied rows the
    // shorter of the two lengths counts, as the two bitmaps may pad their rows differently.
    for (int y = 0; y < fHeight; ++y) {
        uint8_t* target = dest.ScanLine(y);
        if (fPixelFormat == px16g)
            for (int x = 0; x < fWidth; ++x)
                target[x] = uint8_t(Row<uint16_t>(y)[x] >> 8);
        else if (fPixelFormat == px32f)
            for (int x = 0; x < fWidth; ++x)
                target[x] = FloatToGrey8(Row<float>(y)[x]);
        else
            memcpy(target, Scanline(y), size_t(std::min(fRowLen, dest.RowLen())));
    }
}

void TPXBitmap::CopyFromTBitmap(TBitmap& source, bool syncRGBA) {
    // When the source is this image's own storage, making room could replace the pixels that are
    // still to be read, so the method starts again from a copy.
    if (&source == fStore.Bitmap().get()) {
        TBitmap copy(source);
        return CopyFromTBitmap(copy, syncRGBA);
    }
    TPXPixelFormat format = source.PixelFormat() == pf1bit    ? px1g
                            : source.PixelFormat() == pf8bit  ? px8p
                            : source.PixelFormat() == pf32bit ? px32RGB
                                                              : px24RGB;
    // An empty source stops here, after the image has taken its size and format, and Changed() is
    // still called.
    MakeRoomForCopy(LayoutAt(source.Width(), source.Height()), format);
    if (IsEmpty())
        return Changed();
    if (format == px8p) {
        const std::vector<TColor>& colors = source.Palette();
        // A TColor has red in its lowest byte, while TRGB starts with blue: 0x00FF8000 gives b
        // 255, g 128, r 0. Entries beyond the source's palette keep what they held.
        for (size_t i = 0; i < colors.size() && i < 256; ++i)
            fRGBPalette[i] = {uint8_t(colors[i] >> 16), uint8_t(colors[i] >> 8), uint8_t(colors[i])};
        LoadPaletteIntoBitmap();
    }
    for (int y = 0; y < fHeight; ++y)
        memcpy(Scanline(y), source.ScanLine(y), size_t(std::min(fRowLen, source.RowLen())));
    // The fourth byte has to be declared as alpha before SynchronizeRGBA() runs, since that is
    // where the alpha lies after the rows are copied.
    if (format == px32RGB)
        fAlphaLocation = iaRGBA;
    if (format == px32RGB && syncRGBA)
        SynchronizeRGBA(true, true);
    else
        Changed();
}

void TPXBitmap::AssignEx(TBitmap& source) {
    CopyFromTBitmap(source, !KeepsNativePixelFormat());
}

// ---- Graphics and image lists ----

// Takes over a graphic. An alpha that is the same everywhere is dropped.
static void TakeGraphic(TBitmap& graphic, TPXBitmap& bitmap, bool nativeFormat) {
    bitmap.CopyFromTBitmap(graphic, !nativeFormat);
    // With a native format the alpha stays in the fourth byte, so there is no channel to test or
    // drop.
    if (!nativeFormat && bitmap.HasAlphaChannel() && bitmap.AlphaChannel()->IsBlank())
        bitmap.RemoveAlphaChannel();
}

void TPXBitmap::AssignEx(const QImage& source) {
    TBitmap graphic;
    graphic.AssignImage(source);
    TakeGraphic(graphic, *this, KeepsNativePixelFormat());
}

// A width or height of 0 or less stands for the graphic's own, each taken separately. A graphic of
// 100 x 50 drawn with width 200 and height 0 becomes 200 x 50, so the proportions are not kept.
void DrawGraphicToBitmap(const QImage& graphic, TPXBitmap& bitmap, int width, int height, bool nativeFormat) {
    QSize size(width > 0 ? width : graphic.width(), height > 0 ? height : graphic.height());
    TBitmap drawn;
    // Smooth scaling may return premultiplied pixels, so the conversion to plain ARGB comes after
    // it.
    drawn.AssignImage(graphic.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                          .convertToFormat(QImage::Format_ARGB32));
    TakeGraphic(drawn, bitmap, nativeFormat);
}

void DrawGraphicToBitmap(const TPXMetafile& graphic, TPXBitmap& bitmap, int width, int height,
                         bool nativeFormat) {
    TPXBitmap drawn(width > 0 ? width : graphic.Width(), height > 0 ? height : graphic.Height(), px32RGB,
                    clWhite); // with alpha 0
    drawn.SetAlphaLocation(iaRGBA);
    // An image without pixels offers nothing to draw on, but it still goes on to TakeGraphic().
    if (!drawn.IsEmpty())
        drawn.PXCanvas().Draw(graphic, 0, 0, drawn.Width(), drawn.Height());
    TakeGraphic(drawn.VclBitmap(), bitmap, nativeFormat);
}

void TPXBitmap::AddToImageList(std::vector<QImage>& dest, bool alpha32Bit) const {
    // Without alpha32Bit the alpha serves as a mask, so an image that has none is refused.
    if (!alpha32Bit && !HasAlphaChannel() && AlphaLocation() != iaRGBA)
        throw EPXException("Invalid Alpha channel");
    TPXBitmap copy(*this);
    // The merge is done on the copy, so the alpha of this image stays where it is.
    if (copy.AlphaLocation() != iaRGBA)
        copy.SynchronizeRGBA(false, true);
    QImage image(Width(), Height(), QImage::Format_ARGB32);
    for (int y = 0; y < image.height(); ++y) {
        std::span pixels(reinterpret_cast<TRGBA*>(image.scanLine(y)), size_t(image.width()));
        // TRGBA lies in memory as b, g, r, a, which is how Format_ARGB32 is laid out on a
        // little-endian machine, so pixels need no reordering.
        std::copy_n(copy.Row<TRGBA>(y), pixels.size(), pixels.begin());
        if (!alpha32Bit)
            for (TRGBA& pixel : pixels)
                pixel.a = pixel.a < 125 ? 0 : 255;
    }
    dest.push_back(std::move(image));
}

// ---- Masks ----

void TPXBitmap::CopyFromTPXMask(TPXMask* source) {
    if (source) {
        MakeRoomForCopy(LayoutAt(source->Width(), source->Height()),
                        source->BitsPerPixel() == 1 ? px1g : px8g);
        for (int y = 0; y < fHeight; ++y)
            memcpy(Scanline(y), source->GetScanline(y), size_t(std::min(fRowLen, source->RowLen())));
        // The rows were copied without the pixel setters, which would have kept fFull up to date,
        // so the flag is taken from the mask.
        fFull = source->Full();
    } else {
        // No mask means that everything is selected, so the image keeps its size and is filled
        // with 255.
        Fill(255);
    }
    // Alpha() and SetAlpha() address a channel by bytes, so a 1-bit mask must be widened when this
    // image is one.
    if (fIsAlpha)
        SetPixelFormat(px8g);
    Changed();
}

void TPXBitmap::CopyToTPXMask(TPXMask& dest) const {
    TPXPixelFormat format = PixelFormat();
    // Other formats leave dest exactly as it was.
    if (format != px1g && format != px8g && format != px24RGB)
        return;
    dest.AllocateBits(fWidth, fHeight, format == px1g ? 1 : 8);
    for (int y = 0; y < fHeight; ++y) {
        uint8_t* target = dest.GetScanline(y);
        if (format == px24RGB)
            for (int x = 0; x < fWidth; ++x)
                target[x] = uint8_t(PXGlobalSettings().RGBToGray(Row<TRGB>(y)[x]));
        else
            memcpy(target, Scanline(y), size_t(std::min(fRowLen, dest.RowLen())));
    }
    if (format != px24RGB)
        dest.SetFull(fFull);
}

// ---- Dib bitmaps ----

void TPXBitmap::CopyFromTDibBitmap(TPXDibbitmap* source) {
    if (source) {
        static constexpr TPXPixelFormat Formats[] = {px1g, px8g, px24RGB, px32RGB};
        // The bit count alone decides: 8 bits become px8g, whatever palette the source has, and a
        // count such as 16 raises the exception before this image is altered.
        auto format = std::find_if(std::begin(Formats), std::end(Formats), [&](TPXPixelFormat candidate) {
            return PixelFormatBitCount(candidate) == source->BitCount();
        });
        if (format == std::end(Formats))
            throw EPXException(FormatPXError(pxerUnsupportedPixelFormat));
        MakeRoomForCopy(LayoutAt(source->Width(), source->Height()), *format);
        for (int y = 0; y < fHeight; ++y)
            memcpy(Scanline(y), source->Scanline(y), size_t(std::min(fRowLen, source->RowLen())));
    }
    Changed();
}

// Returns a view of the same pixels, for copying rectangles.
static std::unique_ptr<TPXBitmap> WrapDibBitmap(TPXDibbitmap& bitmap) {
    auto view = std::make_unique<TPXBitmap>();
    // The view works on the dib's own bitmap, so whatever is written to it lands in the dib. The
    // dib has to outlive the view.
    view->EncapsulateTBitmap(&bitmap.Bitmap());
    return view;
}

void TPXBitmap::MergeFromTDibBitmap(TPXDibbitmap& source, int x, int y) {
    WrapDibBitmap(source)->CopyRectTo(*this, 0, 0, x, y, source.Width(), source.Height());
}

void TPXBitmap::CopyToTDibBitmap(TPXDibbitmap& dest, int sourceX, int sourceY, int sourceWidth,
                                 int sourceHeight) const {
    // The temporary view lives until the end of this statement, long enough for the copy to reach
    // dest.
    CopyRectTo(*WrapDibBitmap(dest), sourceX, sourceY, 0, 0, sourceWidth, sourceHeight);
}

}
