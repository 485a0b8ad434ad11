// Reads and writes AVI files frame by frame.
#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "io/component/operation.h"
#include "io/picture/written_picture.h"
#include "io/pixolanio.h"
#include "io/video/film_frames.h"
#include "io/video/video_state.h"

namespace pixolan {

// Completes a film that is still being written when its owner goes away. Close can raise, for
// example when the WAV file could not be opened, and an exception that left a destructor would end
// the program.
TPXVideoState::~TPXVideoState() {
    try {
        if (AVIWriter)
            AVIWriter->Close();
    } catch (const std::exception&) {
        // Failures are only reported when the program calls `CloseAVIFile`.
    }
}

// Closes any film being read or written first, so only one is open at a time. Returns the number
// of frames, or 0 when the file can't be opened.
int TPixolanIO::OpenAVIFile(const QString& fileName) {
    CloseAVIFile();
    TPXVideoState& state = VideoState();
    state.AVIName = fileName;
    state.AVIFrames = OpenFrames(fileName, [&] { return OpenAVIFrames(fileName); });
    if (!state.AVIFrames)
        return 0;
    Params().AVI_FrameDelayTime = state.AVIFrames->Delay(0);
    return state.AVIFrames->Count();
}

bool TPixolanIO::IsOpenAVI() {
    return fVideoState && fVideoState->AVIFrames;
}

bool TPixolanIO::LoadFromAVI(int frameIndex) {
    CheckBitmapAvailable(false);
    // When the call is queued, the result isn't known yet, so False here doesn't mean that loading
    // failed.
    if (Queued([=, this] { LoadFromAVI(frameIndex); }))
        return false;
    bool loaded = false;
    RunOperation([&] {
        FinishWith(pxftAfterLoad);
        if (!IsOpenAVI()) {
            ReportMissingFrame(nullptr, frameIndex);
            return SetAborting(true);
        }
        TFilmFrames& frames = *fVideoState->AVIFrames;
        try {
            loaded = LoadPicture(fVideoState->AVIName, 0, [&](TPXBitmap& picture) {
                Params().SetImageCount(frames.Count());
                Params().AVI_FrameDelayTime = frames.Delay(frameIndex);
                if (!ReadFilmFrame(frames, frameIndex, picture, Params()))
                    SetAborting(true);
            });
        } catch (const EFileError& error) {
            ReportFailureReason(error.Text());
            SetAborting(true);
        }
    });
    // A frame that can't be read only sets Aborting within the callback, so the result of
    // LoadPicture alone isn't enough.
    return loaded && !Aborting();
}

TPXCreateAVIFileResult TPixolanIO::CreateAVIFile(const QString& fileName, double framesPerSecond,
                                                 const QByteArray& codec, const QString& wavFileName) {
    WaitThreads(false);
    SetAborting(false);
    // Comes before CloseAVIFile: a wrong file name extension raises while the film that is open
    // stays open.
    CheckAVISound(wavFileName);
    CloseAVIFile();
    // Set in advance so that each early return leaves it set; only success clears it.
    SetAborting(true);
    const std::optional<TRatio> rate = AVIRate(framesPerSecond);
    if (!rate)
        return pxaviUNSUPPORTED;
    const std::optional<uint32_t> coding = ChooseAVICoding(codec);
    if (!coding)
        return pxaviNOCOMPRESSOR;
    try {
        VideoState().AVIWriter = std::make_unique<TAVIWriter>(fileName, *rate, *coding, wavFileName);
    } catch (const EFileError&) {
        return pxaviUNKNOWNERROR;
    } catch (const std::bad_alloc&) {
        return pxaviMEMORY;
    }
    SetAborting(false);
    return pxaviOK;
}

void TPixolanIO::SaveToAVI() {
    WaitThreads(false);
    CheckBitmapAvailable(true);
    if (!fVideoState || !fVideoState->AVIWriter || !PrepareBitmap(true, {}, false))
        return SetAborting(true);
    // The frame's own parameters, not those of the component, decide about a palette.
    TWrittenPicture frame(*PXBitmap(), Params(), ioAVI);
    if (!fVideoState->AVIWriter->AddFrame(frame.Bitmap(), WantsPaletteFilm(frame.Params())))
        SetAborting(true);
}

void TPixolanIO::CloseAVIFile() {
    WaitThreads(false);
    if (!fVideoState)
        return;
    fVideoState->AVIFrames.reset();
    // The writer is moved out first. If Close raises, it is destroyed here and the state no longer
    // holds it, so the destructor of the state can't close it again.
    if (const std::unique_ptr<TAVIWriter> writer = std::move(fVideoState->AVIWriter)) {
        // Stays set if Close raises.
        SetAborting(true);
        SetAborting(!writer->Close());
    }
}

}
