// Taking frames out of the chain, moving through a film, drawing its picture.
#include "acquisition/pxds.h"
#include "acquisition/video/video_samples.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/storage/bits.h"
#include "io/video/film_frames.h"
#include "platform/disc/navigator.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

// In pixels. No screen is larger.
static constexpr int64_t LargestSmoothArea = 8192 * 4608;

// The size comes from the newest picture if possible, since it may change within a stream.
TSize TPXDirectShow::VideoSize() const {
    // A camera is not asked for its newest picture; its size comes from fPictureFormat.
    const TVideoPicture picture = fPlayer && !fCamera ? fPlayer->NewestPicture() : nullptr;
    return picture ? picture->Size() : fPictureFormat ? fPictureFormat->Size : TSize();
}

bool TPXDirectShow::GetSample(TPXBitmap& destBitmap, bool resample) {
    // The empty buffer stands for the player's newest picture in the grabber's format. If that
    // fails, the picture of the renderer is tried below.
    if (fGrabberFormat && BufferToTPXBitmap({}, destBitmap))
        return true;
    const TVideoPicture picture = fPlayer && fHasRenderer ? fPlayer->NewestPicture() : nullptr;
    // The size is read before the copy, which may replace it, so that resampling can restore it.
    const int width = destBitmap.Width(), height = destBitmap.Height();
    if (!picture || !CopyPictureToBitmap(*picture, destBitmap))
        return false;
    if (resample && width > 0 && height > 0)
        destBitmap.Resample(width, height, rfNone);
    return true;
}

bool TPXDirectShow::BufferToTPXBitmap(std::span<const uint8_t> buffer, TPXBitmap& destBitmap) {
    if (!fGrabberFormat || !fPictureFormat || !fPlayer)
        return false;
    const auto [width, height] = VideoSize();
    const bool has24Bits = fGrabberFormat == MEDIASUBTYPE_RGB24;
    // For other formats the bitmap only gets the size of the video. The result is still false, so
    // GetSample goes on to the renderer's picture.
    if (!has24Bits && fGrabberFormat != MEDIASUBTYPE_RGB32) {
        destBitmap.Allocate(width, height, px24RGB);
        return false;
    }
    if (!buffer.empty()) {
        // The step is passed as negative because uncompressed RGB samples in DirectShow usually
        // begin with the bottom row.
        const int step = int(CalcRowLength(width, has24Bits ? 24 : 32));
        return FindVideoSampleDecoder(has24Bits ? "RGB24" : "RGB32")
            ->Decode(width, height, -step, buffer, destBitmap);
    }
    const TVideoPicture picture = fPlayer->NewestPicture();
    // A bitmap kept in a file is moved to memory before it is filled, but only if there is a
    // picture to put there.
    if (picture && destBitmap.Location() == pxFile)
        destBitmap.SetLocation(pxMemory);
    return picture && CopyPictureToBitmap(*picture, destBitmap);
}

// Time

int64_t TPXDirectShow::ConvertTimeFormat(int64_t source, TPXTimeFormat sourceFormat,
                                         TPXTimeFormat targetFormat) const {
    if (!fPlayer)
        return 0;
    // Gives the length of one step of a format in media time. 0 marks a format that can't be
    // converted, including frames while their duration is unknown.
    auto unit = [this](TPXTimeFormat format) -> int64_t {
        return format == tfTime || format == tfNone ? 1 : format == tfFrame ? GetAverageTimePerFrame() : 0;
    };
    int64_t time = 0;
    // Converts by way of media time and rounds down. With frames of 400000, frame 50 is time
    // 20000000, and time 20100000 is frame 50 again. The target's unit is tested first to prevent
    // a division by zero, and an overflowing product gives 0.
    return unit(targetFormat) == 0 || __builtin_mul_overflow(source, unit(sourceFormat), &time)
               ? 0
               : time / unit(targetFormat);
}

void TPXDirectShow::SetTimeFormat(TPXTimeFormat format) {
    // Frames are accepted only while their duration is known. Otherwise the former format stays,
    // since every conversion to frames would give 0.
    if (format == tfTime || (format == tfFrame && GetAverageTimePerFrame() > 0))
        fTimeFormat = format;
}

int64_t TPXDirectShow::Duration() const {
    // For a disc this is the length of the current title. An input of unknown length has duration
    // 0.
    return ConvertTimeFormat(fDisc ? fDisc->Location().TotalTime : fFilmDuration.value_or(0), tfTime,
                             fTimeFormat);
}

int64_t TPXDirectShow::Position() const {
    const int64_t position = fPlayer ? fPlayer->Position() : 0;
    // An empty optional is not greater than 0, so the position is limited only when the film's
    // duration is known.
    return ConvertTimeFormat(fFilmDuration > 0 ? std::min(position, *fFilmDuration) : position, tfTime,
                             fTimeFormat);
}

void TPXDirectShow::SetPosition(int64_t position) {
    if (fPlayer)
        fPlayer->Seek(ConvertTimeFormat(position, fTimeFormat, tfTime));
}

double TPXDirectShow::Rate() const {
    return fPlayer ? fPlayer->Rate() : 0;
}

void TPXDirectShow::SetRate(double rate) {
    // Zero and negative rates are ignored here; DVDPlayAdvanced is the way to play backwards.
    if (fPlayer && rate > 0)
        fPlayer->SetRate(rate);
}

bool TPXDirectShow::Step(int frames) {
    if (!fPlayer || fCamera || !fSource || frames < 1)
        return false;
    // The film remains paused afterwards, even if the step itself fails and no event is added.
    Pause();
    if (!fPlayer->Step(frames))
        return false;
    AddEvent(EC_STEP_COMPLETE);
    return true;
}

int64_t TPXDirectShow::GetAverageTimePerFrame() const {
    // The disc is asked each time, as its frame time belongs to the current location. 0 means
    // unknown, which SetTimeFormat and ConvertTimeFormat both check for.
    return fDisc ? fDisc->Location().FrameTime : fPictureFormat ? fPictureFormat->FrameRate.Period() : 0;
}

// Drawing

void TPXDirectShow::SetVideoRenderRect(const TRect& source, const TRect& dest) {
    if (!fHasRenderer)
        return;
    fRenderSource = source;
    fRenderDest = dest;
}

void TPXDirectShow::GetVideoRenderRect(TRect& source, TRect& dest) const {
    // Without a renderer both arguments keep the values that the caller gave them.
    if (!fHasRenderer)
        return;
    // An empty source rectangle stands for the whole picture and follows its size when that
    // changes within the stream.
    source = fRenderSource.IsEmpty() ? Bounds(0, 0, VideoSize().Width, VideoSize().Height) : fRenderSource;
    dest = fRenderDest;
}

TSize TPXDirectShow::GetVideoRenderNativeSize() const {
    return fHasRenderer ? VideoSize() : TSize();
}

void TPXDirectShow::RepaintVideo(TCanvas& canvas) {
    const TVideoPicture picture = fPlayer && fHasRenderer ? fPlayer->NewestPicture() : nullptr;
    if (!picture || fRenderDest.IsEmpty())
        return;
    // The picture is converted only when it differs from the last one drawn. Repainting a paused
    // film reuses fRenderedImage.
    if (std::exchange(fRendered, picture) != picture) {
        const TSize size = picture->Size();
        if (fRenderedImage.size() != QSize(size.Width, size.Height))
            fRenderedImage = QImage(size.Width, size.Height, QImage::Format_RGB32);
        // The image is dropped if the conversion fails, so that no partly converted or older
        // picture remains in it. The same picture is not converted again at the next repaint.
        if (!fRenderedImage.isNull() && !picture->ConvertTo({TPixelLayout::BGR32, size, fRenderedImage.bits(),
                                                             int(fRenderedImage.bytesPerLine())}))
            fRenderedImage = {};
    }
    TRect source, dest;
    GetVideoRenderRect(source, dest);
    // Clipping to the image keeps the direct access to its pixels below within its memory.
    const QRect part = source.ToQt() & fRenderedImage.rect();
    // Smooth scaling is skipped if nothing is visible, if the size already fits, or if the area is
    // so large that it would take too long.
    if (part.isEmpty() || part.size() == dest.ToQt().size() || dest.Area() > LargestSmoothArea)
        return canvas.DrawImage(dest, fRenderedImage, source);
    // The canvas stretches by the nearest pixel, which makes fine patterns flicker in a moving picture.
    const QImage shown(fRenderedImage.constScanLine(part.top()) + 4 * part.left(), part.width(),
                       part.height(), fRenderedImage.bytesPerLine(), QImage::Format_RGB32);
    // The image named shown only refers to the pixels of fRenderedImage, at 4 bytes each, so it
    // must not outlive them. The scaled copy already has the size of the destination, hence the
    // source rectangle that starts at 0.
    canvas.DrawImage(dest, shown.scaled(dest.ToQt().size(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation),
                     Bounds(0, 0, dest.Width(), dest.Height()));
}

}
