/*
 * Turns uncompressed video samples into 24-bit bitmaps. DecodeSample picks one of five stateless
 * decoders by subtype name and hands it the frame size, the stride and the bytes. Each decoder
 * first has Prepare check these against the buffer and allocate the bitmap, and only then reads
 * pixels, because the loops and copies after it do no bounds checks of their own. The sign of the
 * stride sets the order of the rows.
 */
#include "acquisition/video/video_samples.h"

#include <cstring>

#include "bitmap/pxxBitmaps.h"
#include "processing/convert/dib.h"

namespace pixolan {

namespace {

using TBytes = std::span<const uint8_t>;

// Zero would count as bottom-up, but DecodeSample turns it away before a decoder runs.
TFrameRows RowsOf(int stride) {
    return stride > 0 ? TFrameRows::TopDown : TFrameRows::BottomUp;
}

// Allocates the bitmap if the buffer holds the whole frame.
bool Prepare(TPXBitmap& bitmap, TPixelLayout layout, TSize size, int64_t step, TBytes buffer) {
    // The order of the tests matters. The limit on the width leaves room to multiply it by the
    // bytes of a pixel, and the limit on the step makes the cast to int valid and lets
    // DecodePlanes round an odd step up by one. Allocation comes last, so a frame that fails a
    // test leaves the bitmap as it was.
    return size.Width > 0 && size.Height > 0 && size.Width <= INT32_MAX / 8 && step <= INT32_MAX - 1 &&
           step >= TightStep(layout, size.Width) &&
           PictureBytes(layout, int(step), size.Height) <= int64_t(buffer.size()) &&
           bitmap.Allocate(size.Width, size.Height, px24RGB);
}

template <int PixelBytes>
bool DecodeRGB(TSize size, int stride, TBytes buffer, TPXBitmap& bitmap) {
    // Widened first, because the absolute value of the lowest int doesn't fit into an int.
    const int64_t step = std::abs(int64_t(stride));
    if (!Prepare(bitmap, PixelBytes == 3 ? TPixelLayout::BGR24 : TPixelLayout::BGR32, size, step, buffer))
        return false;
    for (int y = 0; y < size.Height; ++y) {
        const uint8_t* source = buffer.data() + y * step;
        // The source is read in buffer order and only the target row is flipped: with a negative
        // stride and 480 rows, the first row of the buffer goes to scanline 479.
        uint8_t* target = bitmap.Scanline(stride >= 0 ? y : size.Height - 1 - y);
        if constexpr (PixelBytes == 3) {
            // Both sides use three bytes per pixel in the same order, so a row is copied whole,
            // without the padding that the step may include.
            std::memcpy(target, source, size_t(size.Width) * 3);
        } else {
            // Each pixel overwrites the fourth byte of the one before it.
            for (int x = 1; x < size.Width; ++x, source += 4, target += 3)
                std::memcpy(target, source, 4);
            // The last pixel has no successor to repair a fourth byte, so exactly three are
            // copied. With a width of 2, the loop writes bytes 0 to 3 and this line writes bytes 3
            // to 5.
            std::memcpy(target, source, 3);
        }
    }
    return true;
}

// The frame converters round the size of the colour planes down, so a frame with an odd side is padded first.
bool DecodePlanes(TPixelLayout layout, TSize size, int step, TFrameRows rows, TBytes buffer,
                  TPXBitmap& bitmap) {
    // Only the NV12 converter takes a pitch. I420 data must have rows without gaps, which is why
    // its decoder passes the width as the step.
    auto decode = [&](TBytes data, TPXBitmap& target, TFrameRows order, int pitch) {
        return layout == TPixelLayout::I420 ? DecodeI420ToBitmap(data, target, order)
                                            : DecodeNV12ToBitmap(data, target, order, pitch);
    };
    const auto [width, height] = size;
    if (width % 2 == 0 && height % 2 == 0 && step % 2 == 0)
        return decode(buffer, bitmap, rows, step);
    // A 5x3 frame with a step of 5 is rebuilt as 6x4 with a step of 6.
    const int evenStep = step + step % 2, evenHeight = height + height % 2;
    // The vector starts out zeroed, so the added brightness column and row have defined values.
    // They are cut off again at the end.
    std::vector<uint8_t> even(size_t(PictureBytes(layout, evenStep, evenHeight)));
    for (int y = 0; y < height; ++y)
        std::memcpy(even.data() + int64_t(y) * evenStep, buffer.data() + int64_t(y) * step, size_t(width));
    // The colour data moves as one block, since its rows are already rounded up in the source. In
    // the 5x3 example it starts after 15 brightness bytes and has 6 * 2 = 12 bytes, but belongs at
    // offset 24 in the padded frame.
    std::memcpy(even.data() + int64_t(evenStep) * evenHeight, buffer.data() + int64_t(step) * height,
                size_t(evenStep) * size_t(evenHeight / 2));
    // Decoded in buffer order whatever the row order of the frame is. Flipping here would bring
    // the padding row to the top, so the flip waits until that row is dropped.
    TPXBitmap filled(width + width % 2, evenHeight, px24RGB);
    if (!decode(even, filled, TFrameRows::TopDown, evenStep))
        return false;
    // Copies only the real rows and columns. In a bottom-up frame of height 3, row 0 goes to
    // scanline 2.
    for (int y = 0; y < height; ++y)
        std::memcpy(bitmap.Scanline(rows == TFrameRows::TopDown ? y : height - 1 - y), filled.Scanline(y),
                    size_t(width) * 3);
    return true;
}

// The overrides are private here and in the other decoders, so callers reach them through the base
// class.
class TPXMediaFoundationVideoSampleDecoder_RGB24 final : public TPXMediaFoundationVideoSampleDecoder {
    QString GetSubType() const override { return "RGB24"; }
    bool Decode(int width, int height, int stride, TBytes buffer, TPXBitmap& bitmap) const override {
        return DecodeRGB<3>({width, height}, stride, buffer, bitmap);
    }
};

class TPXMediaFoundationVideoSampleDecoder_RGB32 final : public TPXMediaFoundationVideoSampleDecoder {
    QString GetSubType() const override { return "RGB32"; }
    bool Decode(int width, int height, int stride, TBytes buffer, TPXBitmap& bitmap) const override {
        return DecodeRGB<4>({width, height}, stride, buffer, bitmap);
    }
};

class TPXMediaFoundationVideoSampleDecoder_YUY2 final : public TPXMediaFoundationVideoSampleDecoder {
    QString GetSubType() const override { return "YUY2"; }
    bool Decode(int width, int height, int stride, TBytes buffer, TPXBitmap& bitmap) const override {
        // Only the sign of the stride is used; the rows must follow each other without gaps. Two
        // pixels share four bytes, and an odd last pixel still takes a full group, so a width of 5
        // needs 12 bytes. The sum is done in 64 bits because the width is not checked until
        // Prepare runs.
        return Prepare(bitmap, TPixelLayout::YUY2, {width, height}, (int64_t(width) + 1) / 2 * 4, buffer) &&
               DecodeYUY2ToBitmap(buffer, bitmap, RowsOf(stride));
    }
};

class TPXMediaFoundationVideoSampleDecoder_I420 final : public TPXMediaFoundationVideoSampleDecoder {
    QString GetSubType() const override { return "I420"; }
    bool Decode(int width, int height, int stride, TBytes buffer, TPXBitmap& bitmap) const override {
        // As with YUY2, the stride gives only the row order, and the brightness rows are taken to
        // be exactly as long as the width.
        return Prepare(bitmap, TPixelLayout::I420, {width, height}, width, buffer) &&
               DecodePlanes(TPixelLayout::I420, {width, height}, width, RowsOf(stride), buffer, bitmap);
    }
};

class TPXMediaFoundationVideoSampleDecoder_NV12 final : public TPXMediaFoundationVideoSampleDecoder {
    QString GetSubType() const override { return "NV12"; }
    bool Decode(int width, int height, int stride, TBytes buffer, TPXBitmap& bitmap) const override {
        const int64_t pitch = std::abs(int64_t(stride));
        // Here the size of the stride counts, so padded rows are possible. Prepare must succeed
        // before the pitch is narrowed to int, which the short-circuit ensures.
        return Prepare(bitmap, TPixelLayout::NV12, {width, height}, pitch, buffer) &&
               DecodePlanes(TPixelLayout::NV12, {width, height}, int(pitch), RowsOf(stride), buffer, bitmap);
    }
};

}

// The decoders are created on the first call and live until the program ends, so the span and the
// pointers in it can be kept.
std::span<const TPXMediaFoundationVideoSampleDecoder* const> VideoSampleDecoders() {
    static const TPXMediaFoundationVideoSampleDecoder_RGB24 rgb24{};
    static const TPXMediaFoundationVideoSampleDecoder_RGB32 rgb32{};
    static const TPXMediaFoundationVideoSampleDecoder_YUY2 yuy2{};
    static const TPXMediaFoundationVideoSampleDecoder_I420 i420{};
    static const TPXMediaFoundationVideoSampleDecoder_NV12 nv12{};
    static const TPXMediaFoundationVideoSampleDecoder* const decoders[] = {&rgb24, &rgb32, &yuy2, &i420,
                                                                           &nv12};
    return decoders;
}

const TPXMediaFoundationVideoSampleDecoder* FindVideoSampleDecoder(const QString& subType) {
    // The first match wins. A new decoder is found only if its name is spelled exactly as
    // SubTypeName writes it.
    for (const TPXMediaFoundationVideoSampleDecoder* decoder : VideoSampleDecoders())
        if (decoder->GetSubType() == subType)
            return decoder;
    return nullptr;
}

// The stream type is derived once, here. Changing MediaType afterwards doesn't update it, and
// DecodeSample goes by the stored text.
TPXMFReceivedSample::TPXMFReceivedSample(const QByteArray& sample, uint32_t streamIndex, uint32_t streamFlags,
                                         int64_t timeStamp, const TPXMediaType& mediaType)
    : Sample(sample), StreamIndex(streamIndex), StreamFlags(streamFlags), TimeStamp(timeStamp),
      MediaType(mediaType), StreamType(MajorTypeName(mediaType)) {}

bool TPXMFReceivedSample::DecodeSample(TPXBitmap& destBitmap) const {
    QString errorMsg;
    return DecodeSample(destBitmap, errorMsg);
}

// An empty text together with false means that there was no picture to decode, such as an audio
// sample or an empty one.
bool TPXMFReceivedSample::DecodeSample(TPXBitmap& destBitmap, QString& errorMsg) const {
    errorMsg.clear();
    if (StreamType != "Video" || Sample.isEmpty())
        return false;
    // A missing subtype is looked up as 0, so it takes the same path as one without a decoder.
    const QString subType = SubTypeName(MediaType.SubType.value_or(0));
    const TPXMediaFoundationVideoSampleDecoder* decoder = FindVideoSampleDecoder(subType);
    // Compressed pictures have no stride either, but for them the error below, which names the coding, says
    // more.
    const int stride = DefaultStrideOf(MediaType);
    if (decoder && stride == 0) {
        errorMsg = "Stride is 0";
        return false;
    }
    const auto [width, height] = MediaType.FrameSize.value_or(TSize());
    // A view of the bytes in Sample, not a copy, so it holds only while Sample is unchanged.
    const TBytes bytes(reinterpret_cast<const uint8_t*>(Sample.constData()), size_t(Sample.size()));
    if (decoder && decoder->Decode(width, height, stride, bytes, destBitmap))
        return true;
    // Reached both when no decoder exists and when one refuses the data, so an RGB24 buffer that
    // is too short gives: Cannot render "RGB24".
    errorMsg = "Cannot render \"" + subType + '"';
    return false;
}

}
