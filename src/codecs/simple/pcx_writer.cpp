/*
 * Writes a bitmap as PCX with 1, 4, 8 or 24 bits per pixel. PcxWriteStream picks the depth from
 * the params and makes a TPcxWriter, whose constructor fills the header except for its palette.
 * Write then prepares the picture, stores the header, and sends each row through WriteRow and
 * WritePlane. PreparePicture has to come first, because it fills the palettes and decides where
 * the rows are taken from.
 */
#include <algorithm>
#include <limits>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/indexed_picture.h"
#include "codecs/metadata_blocks.h"
#include "codecs/row_progress.h"
#include "codecs/simple/pcx.h"
#include "codecs/simple/pcx_header.h"
#include "foundation/storage/bits.h"
#include "params/io_params.h"
#include "platform/text/text.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

class TPcxWriter {
public:
    TPcxWriter(TStream& stream, TPXBitmap& bitmap, const TIOParams& params, int depth);
    void Write(TProgressRec& progress);

private:
    void PreparePicture();
    void WriteRow(int y);
    void WritePlane(std::span<const uint8_t> samples);

    TStream& fStream;
    // The caller's bitmap at first; PreparePicture redirects it to fCopy if it makes one.
    TPXBitmap* fImage;
    int fDepth;
    std::unique_ptr<TPXBitmap> fCopy;
    // Set for depths 4 and 8 only, where it supplies the rows instead of fImage.
    std::unique_ptr<TIndexedPicture> fIndexed;
    TPcxHeader fHeader = {};
    TPcxTrailer fTrailer = {};
    std::vector<uint8_t> fSamples;
    std::vector<uint8_t> fCoded;
};

}

// Returns the bytes written, at most twice as many as there are samples.
static int64_t PcxEncodeRow(uint8_t* output, std::span<const uint8_t> samples) {
    uint8_t* next = output;
    // Runs end with the span, so none continues in the next plane. The samples 5, 5, 5, 7 become
    // PcxRunMark + 3, 5, 7.
    for (size_t at = 0, run; at < samples.size(); at += run) {
        const uint8_t value = samples[at];
        for (run = 1; run < PcxLongestRun && at + run < samples.size() && samples[at + run] == value;)
            ++run;
        // A single value from the mark upwards would be read as a length, so it is written as a
        // run of 1. This is the case that takes two bytes for one sample.
        if (run > 1 || value >= PcxRunMark)
            *next++ = uint8_t(PcxRunMark + run);
        *next++ = value;
    }
    return next - output;
}

TPcxWriter::TPcxWriter(TStream& stream, TPXBitmap& bitmap, const TIOParams& params, int depth)
    : fStream(stream), fImage(&bitmap), fDepth(depth), fSamples(size_t(bitmap.Width())),
      fCoded(size_t(bitmap.Width()) * 2) {
    fHeader.Manufacturer = TPcxHeader::Signature;
    fHeader.Version = uint8_t(params.PCX_Version);
    fHeader.Encoding = params.PCX_Compression == ioPCX_RLE;
    fHeader.BitsPerPixel = uint8_t(std::min(depth, 8));
    fHeader.XMax = uint16_t(bitmap.Width() - 1);
    fHeader.YMax = uint16_t(bitmap.Height() - 1);
    // If either resolution exceeds 16 bits, both fields stay 0 rather than being cut off.
    if (HasDpiToWrite(params) &&
        std::max(params.DpiX(), params.DpiY()) <= std::numeric_limits<uint16_t>::max()) {
        fHeader.HDpi = uint16_t(std::lround(params.ExactDpiX()));
        fHeader.VDpi = uint16_t(std::lround(params.ExactDpiY()));
    }
    fHeader.Planes = depth == 24 ? 3 : 1;
    // Lines are rounded up to 16 bits: 5 pixels of 4 bits fill 3 bytes, but the line gets 4.
    // WritePlane adds the missing byte.
    fHeader.BytesPerLine = uint16_t(CalcRowLength(bitmap.Width(), fHeader.BitsPerPixel, 16));
    fHeader.PaletteInfo = depth != 24;
}

void TPcxWriter::PreparePicture() {
    std::vector<TRGB> palette;
    if (fDepth == 1 && fImage->PixelFormat() == px1g) {
        palette = {{0, 0, 0}, {255, 255, 255}};
    } else if (fDepth == 1) {
        TBilevelCopy copy = CreateBilevelCopy(*fImage, TBilevelFallback::BitmapDitherMethod);
        palette.assign(copy.Colors.begin(), copy.Colors.end());
        fCopy = std::move(copy.Bitmap);
    } else if (fDepth <= 8) {
        fIndexed = std::make_unique<TIndexedPicture>(*fImage, 1 << fDepth);
        palette = fIndexed->Palette();
    } else if (fImage->PixelFormat() != px24RGB) {
        fCopy = CopyTo24Bit(*fImage);
    }
    if (fCopy)
        fImage = fCopy.get();
    // Up to 16 colours go into the header, 256 into the trailer. At depth 24 the palette is empty
    // and nothing is copied.
    std::transform(palette.begin(), palette.end(), fDepth == 8 ? fTrailer.begin() : fHeader.Palette.begin(),
                   [](TRGB color) {
                       return TPcxColor{color.r, color.g, color.b};
                   });
}

void TPcxWriter::WritePlane(std::span<const uint8_t> samples) {
    if (fHeader.Encoding == 0)
        fStream.WriteBuffer(samples.data(), int64_t(samples.size()));
    else
        fStream.WriteBuffer(fCoded.data(), PcxEncodeRow(fCoded.data(), samples));
    // Rounding to 16 bits adds at most one byte. Being below the run mark, a zero is valid in both
    // encodings.
    if (samples.size() < fHeader.BytesPerLine)
        fStream.WriteValue(uint8_t(0));
}

void TPcxWriter::WriteRow(int y) {
    const int width = fImage->Width();
    if (fDepth == 24) {
        const TRGB* pixels = fImage->Row<TRGB>(y);
        for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b}) {
            std::transform(pixels, pixels + width, fSamples.begin(), std::mem_fn(channel));
            WritePlane(fSamples);
        }
        return;
    }
    if (fIndexed)
        fIndexed->GetRow(y, fSamples.data());
    else
        CopyPixels(fImage->Scanline(y), fSamples.data(), width, 1);
    // Indices arrive as one byte per pixel and are packed in place, two to a byte.
    if (fDepth == 4)
        PackNibbles(fSamples, fSamples.data());
    WritePlane(std::span(fSamples).first(size_t(CalcRowLength(width, fDepth, 8))));
}

void TPcxWriter::Write(TProgressRec& progress) {
    PreparePicture();
    fStream.WriteValue(fHeader);
    TRowProgress rows(progress, fImage->Height());
    for (int y = 0; y < fImage->Height(); ++y) {
        WriteRow(y);
        if (!rows.Advance())
            return;
    }
    // The trailer must be the last thing written, as readers look for it by counting back from the
    // end.
    if (fDepth == 8) {
        fStream.WriteValue(PcxTrailerMark);
        fStream.WriteValue(fTrailer);
    }
}

void PcxWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    RunCodec(progress, [&] {
        // One bit per sample wins over the number of samples. A single sample of 2 bits becomes
        // depth 4 and one of 16 bits depth 8, while several samples of 8 bits give 24.
        const int depth = params.BitsPerSample == 1     ? 1
                          : params.SamplesPerPixel != 1 ? 24
                          : params.BitsPerSample <= 4   ? 4
                                                        : 8;
        CheckWrittenSize("PCX", bitmap, 0xFFFE); // the even length of a line must fit into 16 bits
        TPcxWriter(stream, bitmap, params, depth).Write(progress);
    });
}

}
