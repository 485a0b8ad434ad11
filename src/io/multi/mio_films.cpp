// Loads all frames of a film into a list, and saves a list as an AVI file.
#include "codecs/failure_reasons.h"
#include "io/multi/entry_pages.h"
#include "io/pxmio.h"
#include "io/video/avi_writer.h"
#include "io/video/film_frames.h"

namespace pixolan {

// Shared by both loaders below, which differ in how they open the film and in the file type they
// pass. A frame that can't be read aborts the load.
static void LoadFrames(TPixolanMIO& io, TFilmFrames& frames, TIOFileType fileType, const QString& fileName) {
    io.LoadImages(fileType, frames.Count(), [&](TPXImageRead& frame) {
        if (!ReadFilmFrame(frames, frame.Index, frame.Bitmap, frame.Params))
            io.SetAborting(true);
        frame.Params.Filename = fileName;
        // Both fields get the same capped number of milliseconds. ShortestOfUnevenFilm compares
        // them exactly, so rounding just one of them here would make each film look edited.
        frame.DelayTime = frame.Params.MEDIAFILE_FrameDelayTime = std::min(frames.Delay(frame.Index), 1e9);
    });
}

// Aborts in any case, but reports a reason only if something needed for films is missing.
static void RefuseFilm(TPixolanMIO& io, const QString& fileName) {
    if (const QString missing = MissingForFilms(); !missing.isEmpty())
        ReportFailureReason(fileName, missing);
    io.SetAborting(true);
}

// Falls back to the general film reader when OpenAVIFrames returns null; that reader then decides
// whether the load fails.
bool TPixolanMIO::LoadFromFileAVI(const QString& fileName) {
    return LoadNamed(fileName, [&] {
        if (const std::unique_ptr<TFilmFrames> frames = OpenAVIFrames(fileName))
            LoadFrames(*this, *frames, ioAVI, fLoadingFileName);
        else
            LoadFromMediaFile(fileName);
    });
}

bool TPixolanMIO::LoadFromMediaFile(const QString& fileName) {
    return LoadNamed(fileName, [&] {
        if (const std::unique_ptr<TFilmFrames> frames = TFilmFrames::Open(
                fileName, TContainers::Films, false, [this](int percent) { return DoProgress(percent); }))
            LoadFrames(*this, *frames, 0, fLoadingFileName);
        else
            RefuseFilm(*this, fileName);
    });
}

// Returns the shortest time of a picture if all still have the times of a film whose rate varies. Otherwise
// returns 0.
static double ShortestOfUnevenFilm(TPixolanMIO& io, const std::vector<int>& images) {
    // In milliseconds, so the step never drops below 8.33 and an uneven film gets at most 120
    // frames a second.
    constexpr double Least = 1000.0 / 120;
    double shortest = 1e9, longest = 0;
    for (const int idx : images) {
        const double time = io.PXMBitmap()->ImageDelayTime(idx);
        if (time != io.Params(idx)->MEDIAFILE_FrameDelayTime)
            return 0;
        shortest = std::min(shortest, time);
        longest = std::max(longest, time);
    }
    // Times of 40 and 100 give a step of 40. Equal times, or a single picture, give 0, and no
    // frames are added.
    return shortest < longest ? std::max(shortest, Least) : 0;
}

void TPixolanMIO::SaveToFileAVI(const QString& fileName, const QByteArray& codec, bool selectedOnly,
                                const QString& wavFileName) {
    const std::vector<int> images = HasImageList() ? ImagesToWrite(selectedOnly) : std::vector<int>();
    if (images.empty())
        return SetAborting(true);
    CheckAVISound(wavFileName);
    const std::optional<uint32_t> coding = ChooseAVICoding(codec);
    if (!coding)
        return SetAborting(true);
    // The first picture decides for all frames, as the flag is passed unchanged to each AddFrame.
    const bool withPalette = WantsPaletteFilm(*Params(images.front()));
    RunOperation(pxtSaving, [&] {
        // The first picture's time counts for all. Frames of an uneven film are repeated instead until the
        // next one is due, as its sound would no longer fit.
        const double step = ShortestOfUnevenFilm(*this, images),
                     delayTime = step > 0 ? step : List().ImageDelayTime(images.front());
        double end = 0;
        int count = 0;
        // The clamp keeps a time of 0 from dividing by zero: it counts as 1 ms, or 1000 frames a
        // second.
        const std::optional<TRatio> rate = AVIRate(1000 / std::clamp(delayTime, 1.0, 1e8));
        if (!rate)
            return SetAborting(true);
        TAVIWriter file(fileName, *rate, *coding, wavFileName);
        SaveImages(
            ioAVI, selectedOnly,
            [&](TPXImageWrite& image) {
                if (!file.AddFrame(image.Bitmap, withPalette))
                    return SetAborting(true);
                end += image.DelayTime;
                // Compares with the running total, so that rounding errors don't add up. With a
                // step of 40, a picture of 100 ms gets two frames (60 < 100, but not 100 < 100).
                // If another of 100 follows, end is 200 and it gets three (140 and 180 < 200, but
                // not 220).
                for (++count; step > 0 && (count + 0.5) * step < end; ++count)
                    file.RepeatFrame();
            },
            [&] {
                fPages->FreeFrom(fileName);
                // A failed Close also aborts, which keeps NoteSaved below from being called.
                SetAborting(!file.Close());
            },
            {},
            [&](const TPXImageCopy&) {
                file.RepeatFrame();
                return true;
            });
        if (!Aborting())
            NoteSaved(fileName);
    });
}

}
