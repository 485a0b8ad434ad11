/*
 * Reads a JPEG picture and lets the frame's header pick the decoder; both public functions take
 * the same path through ReadFrame. Frames of 8 bits that aren't lossless go to the general JPEG
 * reader, which fills the parameters itself. For the others, the parameters are filled from the
 * header before the samples are decoded, and the bitmap is then turned into 24-bit colour unless
 * the caller wants the native format.
 */
#include "codecs/jpeg/jpeg_medical.h"

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_engine.h"
#include "codecs/jpeg/jpeg_scans.h"
#include "params/io_params.h"

namespace pixolan {

static void FrameToParams(const TJpegFrame& frame, bool isYCbCr, TIOParams& params) {
    params.JPEG_WarningTot = params.JPEG_WarningCode = 0;
    params.SetImageCount(1);
    params.Width = params.OriginalWidth = frame.Width;
    params.Height = params.OriginalHeight = frame.Height;
    params.BitsPerSample = frame.Precision;
    params.SamplesPerPixel = int(frame.Components.size());
    params.JPEG_ColorSpace = params.SamplesPerPixel == 1 ? ioJPEG_GRAYLEV
                             : isYCbCr                   ? ioJPEG_YCbCr
                                                         : ioJPEG_RGB;
    params.JPEG_Progressive = false;
    params.FreeColorMap();
    params.UpdateDpi(frame.DpiX, frame.DpiY);
}

static void MakeTrueColor(TPXBitmap& bitmap, int precision) {
    const int channels = bitmap.ChannelCount();
    // Moves the samples to the top of the 16-bit range before the format changes: with 12 bits,
    // 4095 << 4 is 65520. Up to 8 bits, the bitmap has bytes and the loop doesn't run.
    for (int y = 0; precision > 8 && y < bitmap.Height(); ++y)
        for (uint16_t& sample : std::span(bitmap.Row<uint16_t>(y), bitmap.Width() * channels))
            sample <<= 16 - precision;
    bitmap.SetPixelFormat(px24RGB);
}

// Scanners don't always use the bit depth that their files announce, so the frame's header decides.
static int ReadFrame(TStream& stream, TPXBitmap& bitmap, TIOParams& params, bool nativePixelFormat,
                     TProgressRec& progress, TJpegColors colors) {
    // Stays 0 when a decoder throws, as it's only set on return.
    int rows = 0;
    RunCodec(progress, [&] {
        const int64_t start = FindJpegStart(stream);
        if (start < 0)
            throw EImageDataError("JPEG", "the data doesn't begin with its signature");
        stream.SetPosition(start);
        const auto* memory = dynamic_cast<TMemoryStream*>(&stream);
        const QByteArray data = memory ? memory->Bytes() : ReadExactly(stream, BytesLeft(stream), "JPEG");
        // A memory stream gives all its bytes, so those before the start marker are cut off here.
        // Data read from another kind of stream already begins there.
        TJpegScans scans(QByteArrayView(data).sliced(memory ? start : 0));
        const TJpegFrame& frame = scans.Frame();
        const bool isLossless = frame.Process == TJpegFrame::Lossless;
        const bool isYCbCr = !isLossless && frame.IsYCbCr(colors != jcRGBUnlessMarked);

        if (!isLossless && frame.Precision == 8) {
            // Reading the data above may have moved the stream to its end. RawYCbCr keeps the
            // engine from converting components that the frame's header shows not to be YCbCr.
            stream.SetPosition(start);
            rows = JpegReadStreamEx(stream, &bitmap, params, progress,
                                    {.NativePixelFormat = nativePixelFormat,
                                     .ReadICC = true,
                                     .FinishCMS = true,
                                     .RawYCbCr = !isYCbCr});
            return;
        }
        FrameToParams(frame, isYCbCr, params);
        rows = isLossless ? DicomDecodeLosslessJpeg(scans, bitmap, progress)
                          : DecodeExtendedJpeg(scans, isYCbCr, bitmap, progress);
        if (!nativePixelFormat)
            MakeTrueColor(bitmap, frame.Precision);
    });
    return rows;
}

int Jpeg8ReadStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, bool nativePixelFormat,
                    TProgressRec& progress, TJpegColors colors) {
    return ReadFrame(stream, bitmap, params, nativePixelFormat, progress, colors);
}

int Jpeg12ReadStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, bool nativePixelFormat,
                     TProgressRec& progress, TJpegColors colors) {
    return ReadFrame(stream, bitmap, params, nativePixelFormat, progress, colors);
}

}
