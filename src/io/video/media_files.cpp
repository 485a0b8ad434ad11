// Loads single frames of films in any format.
#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/tasks/progress.h"
#include "io/component/operation.h"
#include "io/picture/picture_facts.h"
#include "io/picture/square_pixels.h"
#include "io/pixolanio.h"
#include "io/video/film_frames.h"
#include "io/video/video_state.h"
#include "platform/files/streams.h"

namespace pixolan {

TPXVideoState& TPixolanIO::VideoState() {
    if (!fVideoState)
        fVideoState = std::make_shared<TPXVideoState>();
    return *fVideoState;
}

struct TPXShownFilm {
    TFileStamp File;
    TIOFileType FileType;
    std::unique_ptr<TFilmFrames> Frames;
};

// Returns False after the operation was cancelled.
static std::function<bool(int percent)> ReportTo(TProgressRec progress) {
    return
        [progress = std::move(progress)](int percent) mutable { return NotifyProgress(progress, percent); };
}

// Called by `LoadFromFile`. The film stays open until another picture is loaded, as opening it for each frame
// would mean decoding it from the last key frame on. A film that the program itself has opened isn't touched.
void TPixolanIO::LoadVideoFrame(const QString& fileName, TIOFileType fileType) {
    CheckBitmapAvailable(false);
    const std::shared_ptr<TPXIOOperation> operation = fOperation; // a handler may end the component
    std::shared_ptr<TPXShownFilm> film = std::move(operation->ShownFilm);
    bool isForThumbnail = false;
    if (const TFileStamp file = StampOf(fileName);
        !film || film->File != file || film->FileType != fileType) {
        film.reset(); // there may be no memory for two decoders
        isForThumbnail = fileType != ioAVI && Params().GetThumbnail() && Params().ImageIndex() == 0;
        ClearAborting(); // reading the file as another format may have failed
        const TPXUse use = CalledFromWorkerThread() ? nullptr : Occupy(this);
        film = std::make_shared<TPXShownFilm>(
            TPXShownFilm{file, fileType,
                         fileType == ioAVI ? OpenAVIFrames(fileName)
                                           : TFilmFrames::Open(fileName, TContainers::Films, isForThumbnail,
                                                               ReportTo(ProgressRecord()))});
    }
    if (!film->Frames)
        return void(RefuseWork(MissingForFilms()));
    TFilmFrames& frames = *film->Frames;
    LoadPicture(fileName, fileType, [&](TPXBitmap& picture) {
        TIOParams& params = Params();
        params.SetImageCount(frames.Count());
        (fileType == ioAVI ? params.AVI_FrameDelayTime : params.MEDIAFILE_FrameDelayTime) =
            frames.Delay(params.ImageIndex());
        if (!ReadFilmFrame(frames, params.ImageIndex(), picture, params))
            SetAborting(true);
    });
    if (!isForThumbnail)
        operation->ShownFilm = std::move(film);
}

// The picture and its parameters stay until a frame replaces them.
std::unique_ptr<TFilmFrames>
TPixolanIO::OpenFrames(const QString& fileName, const std::function<std::unique_ptr<TFilmFrames>()>& open) {
    std::unique_ptr<TFilmFrames> frames;
    RunOperation([&] {
        fOperation->Run.FileName = fileName;
        try {
            TFileStream(fileName, fmOpenRead);
            frames = open();
            if (const QString missing = frames ? QString() : MissingForFilms(); !frames)
                ReportFailureReason(missing.isEmpty() ? "The file isn't a film that can be opened this way"
                                                      : missing);
        } catch (const EFileError& error) {
            ReportFailureReason(error.Text());
        }
        SetAborting(!frames);
    });
    return frames;
}

int TPixolanIO::OpenMediaFile(const QString& fileName) {
    CloseMediaFile();
    VideoState();
    const std::shared_ptr<TPXVideoState> state = fVideoState; // a handler may end the component
    state->IsMediaFileOpen = true;
    state->MediaName = fileName;
    state->MediaFrames = OpenFrames(fileName, [&] {
        const TPXUse use = CalledFromWorkerThread() ? nullptr : Occupy(this);
        return TFilmFrames::Open(fileName, TContainers::Films, false, ReportTo(ProgressRecord()));
    });
    return state->MediaFrames ? state->MediaFrames->Count() : 0;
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

// Reads directly into the bitmap, whose storage is reused for each frame.
bool TPixolanIO::LoadFromMediaFile(int frameIndex) {
    WaitThreads(false);
    CheckBitmapAvailable(false);
    TFilmFrames* frames = fVideoState ? fVideoState->MediaFrames.get() : nullptr;
    TVideoPicture picture;
    QString failure;
    try {
        picture = frames ? frames->Picture(frameIndex) : nullptr;
    } catch (const EFileError& error) {
        failure = error.Text();
    }
    if (!picture || !PrepareBitmap(false, {}, false) || !CopyPictureToBitmap(*picture, *PXBitmap()))
        return RunOperation([&] {
            fOperation->Run.FileName = frames ? fVideoState->MediaName : QString();
            if (failure.isEmpty())
                ReportMissingFrame(frames, frameIndex);
            else
                ReportFailureReason(failure);
            SetAborting(true);
        });
    PXBitmap()->RemoveAlphaChannel();
    if (Params().Filename != fVideoState->MediaName) {
        PXBitmap()->ResetSettings();
        ForgetFile(*this);
        Params().Filename = fVideoState->MediaName;
        Params().SetImageCount(frames->Count());
        SetFrameSize(Params(), frames->Format().Size);
    }
    Params().SetImageIndex(frameIndex);
    Params().MEDIAFILE_FrameDelayTime = frames->Delay(frameIndex);
    // All layers share the shape of their pixels, so a frame beside other layers is enlarged instead.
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
