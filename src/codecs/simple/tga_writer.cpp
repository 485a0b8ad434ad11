/*
 * Writes one picture to a stream as TGA: header, optional text and palette, rows from the top
 * down, then an extension area and a footer. The constructor fixes the depth and the number of
 * palette colours, and PreparePicture converts the picture to match, so it has to run before
 * anything is written. Each row passes through `fRow`, which FillRow fills in the file's layout
 * and which is then stored plain or through WritePackets.
 */
#include <cstring>

#include <QDateTime>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/indexed_picture.h"
#include "codecs/picture_form.h"
#include "codecs/row_progress.h"
#include "codecs/simple/tga.h"
#include "codecs/simple/tga_header.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

class TTgaWriter {
public:
    TTgaWriter(TStream& stream, TPXBitmap& bitmap, TIOParams& params, const TPXMask* alphaMask);
    void Write(TProgressRec& progress);

private:
    void PreparePicture();
    void WriteHeader();
    void FillRow(int y);
    void WritePackets();
    void WriteTrailer(int64_t start);

    TStream& fStream;
    TPXBitmap* fImage;
    TIOParams& fParams;
    // Null if there is no mask, but never null when `fDepth` is 32.
    const TPXMask* fAlpha;
    int fDepth;      // bits per pixel in the file
    int fColors = 0; // of the palette
    bool fIsGray = false;
    // Declared before `fIndexed`, which may be built from it, so that it is destroyed later.
    std::unique_ptr<TPXBitmap> fCopy;
    std::unique_ptr<TIndexedPicture> fIndexed;
    std::vector<TRGB> fPalette;
    std::array<uint8_t, 256> fGrays = {}; // of the palette's entries
    std::vector<uint8_t> fRow;
};

}

TTgaWriter::TTgaWriter(TStream& stream, TPXBitmap& bitmap, TIOParams& params, const TPXMask* alphaMask)
    : fStream(stream), fImage(&bitmap), fParams(params), fAlpha(alphaMask) {
    // A palette would lose the transparency.
    if (params.SamplesPerPixel != 1 || (alphaMask && params.BitsPerSample > 1)) {
        fDepth = alphaMask ? 32 : 24;
    } else {
        // Even few colours take a byte per pixel, as hardly any program reads smaller ones.
        fDepth = 8;
        fColors = params.BitsPerSample == 1 ? 2 : params.BitsPerSample == 4 ? 16 : 256;
        fIsGray = fColors == 256 && params.TGA_GrayLevel;
    }
    // This changes the caller's parameters, and WriteHeader and Write read the flag from there.
    // Run lengths remain possible for 24-bit pixels and for 256 colours or greys.
    if (fDepth != 24 && fColors != 256)
        params.TGA_Compressed = false;
    fRow.resize(size_t(CalcRowLength(bitmap.Width(), fDepth, 8)));
}

void TTgaWriter::PreparePicture() {
    // Transparency has to be blended into white before the reduction, since two palette colours
    // can't hold it.
    if (fColors == 2 && fImage->PixelFormat() != px1g) {
        TPXBitmap opaque(*fImage);
        if (fAlpha)
            LayOverWhite(opaque);
        TBilevelCopy copy = CreateBilevelCopy(opaque, TBilevelFallback::BitmapDitherMethod);
        fPalette.assign(copy.Colors.begin(), copy.Colors.end());
        fCopy = std::move(copy.Bitmap);
    }
    if (fColors > 0) {
        fIndexed = std::make_unique<TIndexedPicture>(fCopy ? *fCopy : *fImage, fColors);
        // A bilevel copy brings its own colours; otherwise those found by TIndexedPicture are
        // taken.
        if (fPalette.empty())
            fPalette = fIndexed->Palette();
        // The parameters get the palette before WriteHeader fills it up to `fColors` entries.
        fParams.InitColorMap(int(fPalette.size()), fPalette.data());
        std::transform(fPalette.begin(), fPalette.end(), fGrays.begin(),
                       [](TRGB color) { return uint8_t(PXGlobalSettings().RGBToGray(color)); });
    } else if (fDepth >= 24 && fImage->PixelFormat() != px24RGB) {
        fCopy = CopyTo24Bit(*fImage);
    }
    // From here on, sizes and rows come from the converted copy. FillRow depends on this when it
    // reads true colour rows as TRGB.
    if (fCopy)
        fImage = fCopy.get();
}

void TTgaWriter::WriteHeader() {
    // Without a text there is no ID, as widespread programs take it for pixels.
    const QByteArray text = fParams.TGA_Descriptor.left(254), id = text.isEmpty() ? text : text + '\0';
    const TTgaKind kind = fDepth >= 24 ? tkTrueColor : fIsGray ? tkGray : tkColorMapped;
    // The text was cut at 254 bytes so that, with its closing zero, it fits the 255 that the
    // single byte of IdLength can express. TopDown has to agree with the loop in Write, which
    // begins with row 0.
    fStream.WriteValue(TTgaHeader{
        .IdLength = uint8_t(id.size()),
        .ColorMapType = kind == tkColorMapped,
        .ImageType = uint8_t(kind + (fParams.TGA_Compressed ? TTgaHeader::RunLengths : 0)),
        .MapFirst = 0,
        .MapLength = uint16_t(fColors),
        .MapEntryBits = uint8_t(fColors > 0 ? 24 : 0),
        .XOrigin = uint16_t(fParams.TGA_XPos),
        .YOrigin = uint16_t(fParams.TGA_YPos),
        .Width = uint16_t(fImage->Width()),
        .Height = uint16_t(fImage->Height()),
        .Depth = uint8_t(fDepth),
        .Descriptor = uint8_t(TTgaHeader::TopDown + (fDepth == 32 ? 8 : 0)),
    });
    fStream.WriteBytes(id);
    if (kind == tkColorMapped) {
        // The header promises `fColors` entries, so a picture with 5 of 16 colours gets 11 more
        // entries here.
        fPalette.resize(size_t(fColors));
        fStream.WriteBuffer(fPalette.data(), fColors * int64_t(sizeof(TRGB)));
    }
}

void TTgaWriter::FillRow(int y) {
    if (fIndexed) {
        fIndexed->GetRow(y, fRow.data());
        // A grey file carries no palette, so each index is replaced by the grey of its entry.
        if (fIsGray)
            for (uint8_t& index : fRow)
                index = fGrays[index];
    } else if (fDepth == 32) {
        const TRGB* colors = fImage->Row<TRGB>(y);
        auto* pixels = reinterpret_cast<TRGBA*>(fRow.data());
        // The file wants blue first.
        for (int x = 0; x < fImage->Width(); ++x)
            pixels[x] = {colors[x].b, colors[x].g, colors[x].r, uint8_t(fAlpha->GetPixel(x, y))};
    } else {
        CopyPixels(fImage->Scanline(y), fRow.data(), fImage->Width(), fDepth);
    }
}

// Packets end with the row.
void TTgaWriter::WritePackets() {
    const int size = fDepth / 8, width = fImage->Width();
    auto pixel = [&](int x) { return fRow.data() + x * size; };
    // False for the last pixel, which keeps the loop over a run inside the row.
    auto equalsNext = [&](int x) {
        return x + 1 < width && std::equal(pixel(x), pixel(x + 1), pixel(x + 1));
    };
    QByteArray packets;
    // The row A A B C C C becomes a run of two, a literal packet with B, and a run of three.
    for (int x = 0, count; x < width; x += count) {
        const bool isRun = equalsNext(x);
        count = 1;
        if (isRun) {
            while (count < TgaLongestPacket && equalsNext(x + count - 1))
                ++count;
        } else {
            // Stops before a pixel that begins a run. The row's last pixel is left to the next
            // step, which adds it, so A B C becomes one packet of three. The limit is one lower
            // here to leave room for that pixel.
            while (count < TgaLongestPacket - 1 && x + count + 1 < width && !equalsNext(x + count))
                ++count;
            if (x + count + 1 == width)
                ++count;
        }
        // The count is stored less one: a run of three gives TgaRunMark + 2, followed by a single
        // pixel.
        packets += char((isRun ? TgaRunMark : 0) + count - 1);
        packets.append(reinterpret_cast<const char*>(pixel(x)), isRun ? size : count * size);
    }
    fStream.WriteBytes(packets);
}

// Returns the value in ten-thousandths, or in a coarser unit if it would exceed 16 bits.
static TTgaRatio ToRatio(double value) {
    // 2.2 becomes 22000/10000, while 7 would need 70000 and so becomes 7000/1000.
    int denominator = 10000;
    while (denominator > 1 && value * denominator >= 65536)
        denominator /= 10;
    // The tiny addition keeps a product just below a whole number from being truncated to the
    // number before. Values of zero or less give 0/10000, and huge ones stop at 65535.
    return {uint16_t(value > 0 ? std::min(value * denominator + 1e-9, 65535.0) : 0), uint16_t(denominator)};
}

void TTgaWriter::WriteTrailer(int64_t start) {
    // Whatever isn't set below stays zero, including the time stamp if the date is invalid.
    TTgaExtension area = {};
    area.Size = sizeof area;
    // Longer texts are cut, as qstrncpy always leaves room for the closing zero.
    qstrncpy(area.Author, fParams.TGA_Author.constData(), sizeof area.Author);
    qstrncpy(area.JobName, fParams.TGA_ImageName.constData(), sizeof area.JobName);
    if (const QDateTime stamp = DaysToDateTime(fParams.TGA_Date); stamp.isValid()) {
        area.Month = uint16_t(stamp.date().month());
        area.Day = uint16_t(stamp.date().day());
        area.Year = uint16_t(stamp.date().year());
        area.Hour = uint16_t(stamp.time().hour());
        area.Minute = uint16_t(stamp.time().minute());
        area.Second = uint16_t(stamp.time().second());
    }
    area.KeyRed = fParams.TGA_Background.r;
    area.KeyGreen = fParams.TGA_Background.g;
    area.KeyBlue = fParams.TGA_Background.b;
    area.AspectRatio = ToRatio(fParams.TGA_AspectRatio);
    area.Gamma = ToRatio(fParams.TGA_Gamma);
    // Readers that know this area ignore the fourth byte unless it is declared here.
    area.AttributesType = fDepth == 32 ? TTgaExtension::UsefulAlpha : 0;

    // Counted from the beginning of the picture, not of the stream, and taken before the area
    // itself is written.
    const int64_t offset = fStream.Position() - start;
    fStream.WriteValue(area);
    // An offset that exceeds 32 bits is given as 0.
    fStream.WriteValue(TTgaFooter{offset <= UINT32_MAX ? uint32_t(offset) : 0, 0, TTgaFooter::Expected});
}

void TTgaWriter::Write(TProgressRec& progress) {
    PreparePicture();
    const int64_t start = fStream.Position();
    WriteHeader();
    TRowProgress rows(progress, fImage->Height());
    for (int y = 0; y < fImage->Height(); ++y) {
        FillRow(y);
        if (fParams.TGA_Compressed)
            WritePackets();
        else
            fStream.WriteBuffer(fRow.data(), int64_t(fRow.size()));
        // A cancelled picture ends here, without a trailer.
        if (!rows.Advance())
            return;
    }
    WriteTrailer(start);
}

void TgaWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    const TPXMask* alphaMask) {
    RunCodec(progress, [&] {
        // The header has only 16 bits for each side.
        CheckWrittenSize("TGA", bitmap, 0xFFFF);
        TTgaWriter(stream, bitmap, params, alphaMask).Write(progress);
    });
}

}
