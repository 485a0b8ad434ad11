// Playing the frames of a file, and showing this view's picture in another view with a delay.
#include <algorithm>
#include <deque>

#include <QElapsedTimer>

#include "foundation/tasks/occupancy.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "platform/errors.h"
#include "viewer/pixolanview.h"
#include "viewer/services/covered_picture.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

// Playing

void TPixolanView::SetPlaying(bool playing) {
    if (fPlaying == playing)
        return;
    WaitForImageReady();
    fPlaying = playing;
    if (playing)
        AboutLayers(*this).IsOfPlaying = true;
    StartFrameTimer();
}

// `spent` milliseconds of the frame's time have gone into loading it.
void TPixolanView::StartFrameTimer(int spent) {
    fPlayTimer.SetEnabled(false);
    if (!fPlaying || IO().Params().ImageCount() < 2)
        return;
    if (!(PlaySpeed > 0))
        PlaySpeed = 1;
    TIOParams& params = IO().Params();
    int delay = params.ImageDelayTime();
    if (delay <= 0)
        delay = params.FileType == ioTIFF || params.FileType == ioPDF ? 1000 : 100;
    fPlayTimer.OnTimer = [this] { PlayNextFrame(); };
    fPlayTimer.SetInterval(std::max(RoundCoordinate(delay / PlaySpeed) - spent, 1));
    fPlayTimer.SetEnabled(true);
}

void TPixolanView::PlayNextFrame() {
    fPlayTimer.SetEnabled(false);
    TPixolanIO& io = IO();
    // An operation that processes events may have the picture.
    if (IsRefused(&io) || IsRefused(io.PXBitmap()))
        return StartFrameTimer();
    // An edited frame must not be replaced. Layers stay when the frame below them changes.
    if (LayersCount() > 1 ? io.PXBitmap()->Modified() : Modified()) {
        fPlaying = false;
        return;
    }
    QElapsedTimer time;
    time.start();
    const TControlScope quiet = Temporarily(io.OnProgress, {});
    // Frames that the handler declines are skipped, for one full round at most.
    bool show = false;
    int next = 0;
    for (int steps = io.Params().ImageCount(); !show && fPlaying && steps > 0; --steps) {
        next = io.Params().ImageIndex() + 1;
        const bool atEnd = next >= io.Params().ImageCount();
        next = atEnd ? 0 : next;
        show = true;
        if (PlayLoop || !atEnd)
            Fire(OnPlayFrame, *this, next, show);
        if (!fPlaying)
            return; // the handler wants to stop at the current frame
        if (show) {
            try {
                Outlive(*this, [&] { io.Seek(atEnd ? pxioSeekFirst : pxioSeekNext); });
            } catch (const EFileError&) { // the file has been moved or deleted
                fPlaying = false;
                return;
            }
        } else {
            io.Params().SetImageIndex(next);
        }
        if (atEnd && !PlayLoop)
            fPlaying = false;
    }
    // A damaged frame is shown as far as it can be read.
    if (show && io.Aborting() && io.PictureSource.ImageIndex != next)
        fPlaying = false;
    StartFrameTimer(int(time.elapsed()));
}

// Post frames

struct TPXPostFramesTarget {
    QPointer<TPixolanView> Target;
    TTimer Timer;
    std::deque<TPXBitmap> Frames; // the oldest first
};

void TPixolanView::BeginPostFrames(TPixolanView& target, int delay, int interval) {
    EndPostFrames(target);
    if (interval <= 0)
        return;
    auto post = std::make_shared<TPXPostFramesTarget>();
    post->Target = &target;
    post->Timer.SetInterval(interval);
    post->Timer.OnTimer = [this, weak = std::weak_ptr(post), ticks = size_t(std::max(delay, 0) / interval)] {
        const std::shared_ptr<TPXPostFramesTarget> running = weak.lock();
        running->Timer.SetEnabled(!running->Target.isNull());
        running->Frames.emplace_back().AssignEx(*PXBitmap(), false);
        if (!running->Target || running->Frames.size() <= ticks)
            return;
        TPXBitmap& shown = *running->Target->PXBitmap();
        const bool isFree = !IsRefused(&shown);
        if (isFree)
            shown.AssignEx(running->Frames.front(), false);
        running->Frames.pop_front();
        if (isFree)
            running->Target->Update();
    };
    post->Timer.SetEnabled(true);
    fPostFrames.push_back(std::move(post));
}

void TPixolanView::EndPostFrames(TPixolanView& target) {
    std::erase_if(fPostFrames, [&](const auto& post) { return !post->Target || post->Target == &target; });
}

}
