/*
 * Edits a video sample in its own buffer: the video engine converts the picture to 32-bit RGB, Qt
 * crops, mirrors, turns and draws it, and the engine converts the result back to the original
 * layout. The setters and Process share only the settings, which the mutex guards. Without an
 * engine samples pass through unchanged, but a picture that fails on the way leaves an empty
 * sample.
 */
#include "acquisition/video/video_processor.h"

#include <QPainter>

#include "platform/controls/messages.h"
#include "platform/desktop/windows.h"
#include "platform/engines/video_engine.h"

namespace pixolan {

// Describes the pixels of the image without copying them, so the image must outlive the result,
// and a conversion into these rows writes to the image itself.
static TPictureRows RowsOf(QImage& image) {
    return {TPixelLayout::BGR32, {image.width(), image.height()}, image.bits(), int(image.bytesPerLine())};
}

bool TPXMediaFoundationVideoProcessor::IsAvailable() const {
    return VideoEngineOpt() != nullptr;
}

void TPXMediaFoundationVideoProcessor::SetSourceRectangle(const TRect& rect) {
    const std::lock_guard lock(fLock);
    fSettings.Source = rect;
}

void TPXMediaFoundationVideoProcessor::SetDestinationRectangle(const TRect& rect) {
    const std::lock_guard lock(fLock);
    fSettings.Destination = rect;
}

void TPXMediaFoundationVideoProcessor::SetMirror(TPXMediaFoundationVideoProcessorMirror mirror) {
    const std::lock_guard lock(fLock);
    fSettings.Mirror = mirror;
}

void TPXMediaFoundationVideoProcessor::SetRotation(TPXMediaFoundationVideoProcessorRotation rotation) {
    const std::lock_guard lock(fLock);
    fSettings.Rotation = rotation;
}

void TPXMediaFoundationVideoProcessor::LookAtDisplay() {
    // On any other thread this does nothing, and the rotation set before stays in force.
    if (IsGuiThread())
        SetDisplayRotation(GetDisplayRotation());
}

void TPXMediaFoundationVideoProcessor::SetDisplayRotation(int degrees) {
    const std::lock_guard lock(fLock);
    fSettings.DisplayRotation = degrees;
}

void TPXMediaFoundationVideoProcessor::Process(TPXMFReceivedSample& sample) const {
    IVideoEngine* engine = VideoEngineOpt();
    if (!engine || sample.StreamType != "Video" || sample.Sample.isEmpty())
        return;
    std::unique_lock lock(fLock);
    // The copy gives the whole picture one consistent set of settings and keeps the setters from
    // waiting for the slow work below.
    const TSettings settings = fSettings;
    lock.unlock();

    const std::optional<TPixelLayout> layout = LayoutOfSubType(sample.MediaType.SubType.value_or(0));
    const TSize size = sample.MediaType.FrameSize.value_or(TSize());
    const int step = DefaultStrideOf(sample.MediaType);
    // This comes before the test for idle settings, so a sample with an unsuitable layout, row
    // step or length is emptied even if nothing would be changed.
    if (!layout || step < TightStep(*layout, size.Width) ||
        PictureBytes(*layout, step, size.Height) > sample.Sample.size())
        return sample.Sample.clear();
    // A full turn counts as none: 360 gives 0, while 90 stays 90.
    const int turn = settings.Rotation == mfprNormal ? settings.DisplayRotation % 360 : 0;
    if (settings.Source.IsEmpty() && settings.Destination.IsEmpty() && settings.Mirror == mfpmNone &&
        turn == 0)
        return;

    // The call of data() detaches the bytes from other copies of the array. The same rows receive
    // the result at the end, so the sample must not be resized in between.
    const TPictureRows rows{*layout, size, reinterpret_cast<uint8_t*>(sample.Sample.data()), step};
    QImage part(size.Width, size.Height, QImage::Format_RGB32), result(part.size(), part.format());
    const TVideoPicture given = engine->CopyPicture(rows);
    if (!given || part.isNull() || result.isNull() || !given->ConvertTo(RowsOf(part)))
        return sample.Sample.clear();
    // The intersection keeps the crop within the picture where the rectangle reaches over an edge.
    if (!settings.Source.IsEmpty())
        part = part.copy(settings.Source.ToQt() & part.rect());
    // Mirroring has to come first: after a quarter turn the horizontal and vertical axes would be
    // swapped.
    part = part.mirrored(settings.Mirror == mfpmHorizontal, settings.Mirror == mfpmVertical)
               .transformed(QTransform().rotate(turn));
    QRect place = settings.Destination.IsEmpty() ? result.rect() : settings.Destination.ToQt();
    // A quarter turn swaps the sides, so the picture is fitted and centred instead of stretched.
    // For example, 640x480 becomes 480x640, shrinks to 360x480 within a 640x480 destination and
    // starts 140 pixels from its left edge.
    if (turn % 180 != 0) {
        const QSize fitted = part.size().scaled(place.size(), Qt::KeepAspectRatio);
        place = {place.topLeft() +
                     QPoint(place.width() - fitted.width(), place.height() - fitted.height()) / 2,
                 fitted};
    }
    // A new QImage has undefined pixels, so the area that the picture doesn't cover must be
    // filled.
    result.fill(Qt::black);
    QPainter painter(&result);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(place, part);
    painter.end();
    const TVideoPicture made = engine->CopyPicture(RowsOf(result));
    // After a failure the buffer may be partly overwritten, so it is not passed on.
    if (!made || !made->ConvertTo(rows))
        sample.Sample.clear();
}

}
