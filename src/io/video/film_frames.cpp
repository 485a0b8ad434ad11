/*
 * Turns decoded film pictures into bitmaps and fills in the parameters that describe them.
 * ReadFilmFrame is the full path: it fetches a picture, has CopyPictureToBitmap write the pixels,
 * then sets depth, resolution and size. Its failures end in ReportMissingFrame, which words the
 * reason from the state of the film and the index. OpenAVIFrames comes before this path and turns
 * away files without a usable frame rate.
 */
#include "io/video/film_frames.h"

#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "foundation/definitions/pixel_formats.h"
#include "params/io_params.h"
#include "platform/files/streams.h"

namespace pixolan {

bool CopyPictureToBitmap(const IVideoPicture& picture, TPXBitmap& bitmap) {
    const auto [width, height] = picture.Size();
    if (!bitmap.IsSize(width, height, px24RGB) && !bitmap.Allocate(width, height, px24RGB))
        return false;
    if (bitmap.Memory()) {
        // Scanline(0) is the top row. In a bottom-up bitmap the next row lies lower in memory, so
        // the step is negative.
        const int step = int(bitmap.Origin() == pxboBOTTOMLEFT ? -bitmap.RowLen() : bitmap.RowLen());
        return picture.ConvertTo({TPixelLayout::BGR24, {width, height}, bitmap.Scanline(0), step});
    }
    // Without one block of memory, the rows are copied singly. An empty array means that the
    // conversion failed; it skips the loop and makes the result false.
    const QByteArray rows = PictureToBytes(picture, TPixelLayout::BGR24);
    for (int y = 0; y < height && !rows.isEmpty(); ++y)
        std::memcpy(bitmap.Scanline(y), rows.constData() + int64_t(y) * width * 3, size_t(width) * 3);
    return !rows.isEmpty();
}

// Checked here, as the engine would invent a frame rate. The stream header has scale and rate 20 bytes after
// its type.
static bool LacksFrameRate(const QString& fileName) {
    const QByteArray head = TFileStream(fileName, fmOpenRead).ReadBytes(64 << 10);
    // The 36 bytes cover both fields read below, the last of which ends at 32 + 4. A header beyond
    // the first 64 KB isn't found, and the file then counts as having a rate.
    for (qsizetype at = 0; (at = head.indexOf("strh", at)) >= 0 && at + 36 <= head.size(); at += 4)
        if (head.mid(at + 8, 4) == "vids")
            return qFromLittleEndian<uint32_t>(head.constData() + at + 28) == 0 ||
                   qFromLittleEndian<uint32_t>(head.constData() + at + 32) == 0;
    return false;
}

std::unique_ptr<TFilmFrames> OpenAVIFrames(const QString& fileName) {
    std::unique_ptr<TFilmFrames> frames = TFilmFrames::Open(fileName, TContainers::AVI);
    return frames && !LacksFrameRate(fileName) ? std::move(frames) : nullptr;
}

QString MissingForFilms() {
    try {
        Engine<IVideoEngine>();
        return {};
    } catch (const EEngineMissing& error) {
        return error.Text();
    }
}

void ReportMissingFrame(const TFilmFrames* frames, int index) {
    if (!frames)
        ReportFailureReason("No film is open");
    else if (index < 0 || index >= frames->Count())
        ReportFailureReason(QStringLiteral("The film has only %1 frames").arg(frames->Count()));
    else
        ReportFailureReason("The film is damaged, and this frame can't be read");
}

bool ReadFilmFrame(TFilmFrames& frames, int index, TPXBitmap& bitmap, TIOParams& params) {
    const TVideoPicture picture = frames.Picture(index);
    if (!picture || !CopyPictureToBitmap(*picture, bitmap)) {
        bitmap.FreeImage();
        ReportMissingFrame(&frames, index);
        return false;
    }
    if (frames.Format().BitsPerPixel == 1)
        bitmap.SetPixelFormat(px1g);
    const TPXSampleLayout samples = BitCountToSamples(frames.Format().BitsPerPixel, false);
    params.BitsPerSample = samples.BitsPerSample;
    params.SamplesPerPixel = samples.SamplesPerPixel;
    SetFrameResolution(params, frames);
    params.FreeColorMap();
    SetFrameSize(params, picture->Size());
    return true;
}

void SetFrameSize(TIOParams& params, TSize size) {
    params.Width = params.OriginalWidth = size.Width;
    params.Height = params.OriginalHeight = size.Height;
}

void SetFrameResolution(TIOParams& params, const TFilmFrames& frames) {
    params.UpdateDpi(dpiResetToDefault);
    // With pixels 1.5 times as wide as high and 100 dpi across, the vertical resolution becomes
    // 150.
    if (const double pixelWidth = frames.Format().PixelAspect.Value(); pixelWidth != 1)
        params.UpdateDpi(-1, params.DpiX() * pixelWidth);
}

}
