// Single frames of any film.
#include "bitmap/pxxBitmaps.h"
#include "io/picture/square_pixels.h"
#include "io/pixolanio.h"
#include "io/video/film_frames.h"
#include "io/video/video_state.h"

namespace pixolan {

TPXVideoState& TPixolanIO::VideoState() {
    if (!fVideoState)
        fVideoState = std::make_shared<TPXVideoState>();
    return *fVideoState;
}

// For `LoadFromFile`. What the program has opened itself stays open.
void TPixolanIO::LoadVideoFrame(const QString& fileName, TIOFileType fileType) {
    CheckBitmapAvailable(false);
    const std::unique_ptr<TFilmFrames> frames =
        fileType == ioAVI ? OpenAVIFrames(fileName) : TFilmFrames::Open(fileName);
    if (!frames)
        return void(RefuseWork());
    LoadPicture(fileName, fileType, [&](TPXBitmap& picture) {
        TIOParams& params = Params();
        params.SetImageCount(frames->Count());
        (fileType == ioAVI ? params.AVI_FrameDelayTime : params.MEDIAFILE_FrameDelayTime) =
            FrameDelay(*frames);
        ReadFilmFrame(*frames, params.ImageIndex(), picture, params);
    });
}

int TPixolanIO::OpenMediaFile(const QString& fileName) {
    TIOParams& params = Params();
    TPXVideoState& state = VideoState();
    CloseMediaFile();
    state.IsMediaFileOpen = true;
    state.MediaFrames = TFilmFrames::Open(fileName);
    SetAborting(!state.MediaFrames);
    if (!state.MediaFrames)
        return 0;
    params.SetImageCount(state.MediaFrames->Count());
    params.FileType = 0;
    if (TPXBitmap* frame = PXBitmap()) // as each frame will be seen
        frame->ResetSettings();
    ClearModified(false);
    params.Filename = fileName;
    SetFrameSize(params, state.MediaFrames->Format().Size);
    return state.MediaFrames->Count();
}

bool TPixolanIO::IsOpenMediaFile() {
    return fVideoState && fVideoState->IsMediaFileOpen;
}

void TPixolanIO::CloseMediaFile() {
    if (!fVideoState)
        return;
    fVideoState->IsMediaFileOpen = false;
    fVideoState->MediaFrames.reset();
}

// Straight into the bitmap, whose storage serves one frame after the other.
bool TPixolanIO::LoadFromMediaFile(int frameIndex) {
    WaitThreads(false);
    CheckBitmapAvailable(false);
    TFilmFrames* frames = fVideoState ? fVideoState->MediaFrames.get() : nullptr;
    const TVideoPicture picture = frames ? frames->Picture(frameIndex) : nullptr;
    if (!picture || !PrepareBitmap(false, {}, false) || !CopyPictureToBitmap(*picture, *PXBitmap()))
        return false;
    PXBitmap()->RemoveAlphaChannel();
    Params().SetImageIndex(frameIndex);
    Params().MEDIAFILE_FrameDelayTime = FrameDelay(*frames);
    // Beside other layers it gets more pixels: they are all of one shape.
    TIOParams film;
    SetFrameResolution(film, *frames);
    const double pixelHeight = film.PixelHeightOnScreen(), shown = Params().PixelHeightOnScreen();
    if (pixelHeight != shown && fPixolanView && fPixolanView->LayersCount() > 1)
        EnlargeToSquarePixels(*PXBitmap(), pixelHeight / shown);
    else if (pixelHeight != shown)
        Params().UpdateDpi(film.DpiX(), film.DpiY());
    SetLoadedModified(false);
    ShowLoaded();
    return true;
}

IPXVideoPlayer* TPixolanIO::VideoPlayerOpt() const {
    return fVideoState ? fVideoState->Player.get() : nullptr;
}

void TPixolanIO::UpdateMediaNotifyTarget() {
    if (!fVideoState || !fPixolanView)
        return;
    for (TPXVideoSender* sender :
         {static_cast<TPXVideoSender*>(fVideoState->Player.get()), fVideoState->SourceReader.get()})
        if (sender)
            sender->NotifyView(fPixolanView->MessageNumber());
}

}
