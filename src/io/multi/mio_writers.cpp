// Saves the images of a list into one file.
#include <algorithm>
#include <cmath>
#include <deque>
#include <map>
#include <set>

#include "codecs/bmp/icon.h"
#include "codecs/dicom/dicom.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/simple/pcx.h"
#include "codecs/simple/postscript.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "io/formats/detection.h"
#include "io/multi/entry_pages.h"
#include "io/multi/stored_dicom.h"
#include "io/multi/stored_icon.h"
#include "io/multi/whole_frames.h"
#include "io/picture/image_index.h"
#include "io/pxmio.h"
#include "params/buffered_streams.h"

namespace pixolan {

// Finds the sizes of pictures without making or reading those that aren't in the list yet.
class TSizesOfList {
public:
    explicit TSizesOfList(TPXCustomMultiBitmap& list) : fList(list) {}

    TSize operator()(int idx) {
        const TPXImageInfo* info = fList.GetImageInfo(idx);
        if (info && !info->image && info->Make && info->ImageOriginalWidth > 0)
            return {info->ImageOriginalWidth, info->ImageOriginalHeight};
        if (const TSize screen = info && !info->HasPixels() ? ScreenOf(info->Filename) : TSize();
            screen.Width > 0)
            return screen;
        return {fList.ImageWidth(idx), fList.ImageHeight(idx)};
    }

private:
    // All frames of an animation are shown on the same screen. Returns 0 x 0 for other files.
    TSize ScreenOf(const QString& page) {
        const qsizetype separator = page.lastIndexOf("::");
        if (separator < 0)
            return {};
        const auto [screen, isNew] = fScreens.try_emplace(page.left(separator));
        const QString& name = screen->first;
        if (isNew && CheckFileExists(name) && DetectFileFormat(name, dmContent) == ioGIF) {
            TFileStream file(name, fmOpenRead);
            screen->second = LeastGIFScreen(file);
        }
        return screen->second;
    }

    TPXCustomMultiBitmap& fList;
    std::map<QString, TSize> fScreens; // by the names of files
};

// Gives the frames of an animation whole hundredths of a second. All together they last as long as the
// pictures of the list.
class TGifTimes {
public:
    // Returns nothing for a frame that must be left out. Players show a frame of less than two hundredths for
    // a whole tenth of a second, so a film with more than 50 frames a second would become very slow.
    std::optional<int> Next(double milliseconds) {
        constexpr int Shortest = 2, Longest = 0xFFFF;
        if (!(milliseconds > 1)) // the list has no time for the picture
            return 0;
        fEnd += milliseconds / 10;
        const int unit = milliseconds < 10 * Shortest ? Shortest : 1;
        double time = std::round(fEnd / unit) * unit - fWritten;
        if (fWritten == 0) // there must be a frame
            time = std::max<double>(time, Shortest);
        if (time < Shortest)
            return std::nullopt;
        if (time > Longest)
            fEnd = fWritten + Longest;
        const int written = int(std::min<double>(time, Longest));
        fWritten += written;
        return written;
    }

private:
    double fEnd = 0; // of the last picture, in hundredths of a second
    double fWritten = 0;
};

// Returns False when frames were left out.
static bool SaveGIF(TPixolanMIO& io, TStream& stream, bool selectedOnly, std::optional<int> loopCount) {
    TSize screen;
    TSizesOfList sizeOf(*io.PXMBitmap());
    const std::vector<int> sources = io.ImagesToWrite(selectedOnly);
    for (const int source : sources) {
        const TSize size = sizeOf(source);
        screen = {std::max(screen.Width, size.Width), std::max(screen.Height, size.Height)};
        if (!io.DoProgress(0) || !io.HasImageList()) // a picture may have been made to find its size
            return true;
    }
    const bool isAlone = sources.size() == 1;
    TWholeFrames animation(screen);
    TGifTimes times;
    bool isTold = false, isWhole = true;
    double lastTime = 0;
    // An existing animation keeps its loop count, even after a new title frame. A new one gets the wanted
    // count.
    const auto takeLoopCount = [&](const TIOParams& params) {
        const bool isAnimation = params.FileType == ioGIF && params.ImageCount() > 1;
        if (const int wanted = params.GIF_LoopCount; !isTold && (isAnimation || wanted != 0)) {
            loopCount = wanted < 0 ? std::nullopt : std::optional(wanted);
            isTold = true;
        }
    };
    io.SaveImages(
        ioGIF, selectedOnly,
        [&](TPXImageWrite& frame) {
            frame.Bitmap.HasAlphaChannel(true);
            // Only the parameters of a GIF follow the delay time of their entry. Those of an AVI film have
            // the whole hundredths of it.
            const int delay = frame.Params.GIF_DelayTime;
            lastTime = 0;
            if (frame.Params.FileType != ioGIF && (delay == 0 || delay == int(frame.DelayTime / 10))) {
                const std::optional<int> time = times.Next(lastTime = frame.DelayTime);
                isWhole &= time.has_value();
                if (!time)
                    return;
                frame.Params.GIF_DelayTime = *time;
            }
            takeLoopCount(frame.Params);
            animation.Add(frame);
        },
        [&] { io.SetAborting(!animation.Write(stream, loopCount)); },
        [&](const TPXImageCopy& frame) {
            const auto* stored = frame.Pending.target<TStoredGIFFrame>();
            if (!animation.Copy(isAlone ? nullptr : stored, frame.Params, frame.GoesOn))
                return false;
            lastTime = 0;
            takeLoopCount(frame.Params);
            frame.Params.SetImageIndex(frame.Index);
            return true;
        },
        [&](const TPXImageCopy&) {
            // The repeated frame has the time of the last one.
            const bool isSame = lastTime == 0 || (lastTime >= 20 && std::fmod(lastTime, 10) == 0);
            if (!isSame || !animation.Repeat())
                return false;
            times.Next(lastTime);
            return true;
        });
    return isWhole;
}

void TPixolanMIO::SaveToStreamGIF(TStream& stream, bool selectedOnly) {
    RunOperation(pxtSaving, [&] { SaveGIF(*this, stream, selectedOnly, std::nullopt); });
}

void TPixolanMIO::SaveToFileGIF(const QString& fileName, bool selectedOnly) {
    constexpr int ForEver = 0;
    SaveFile(fileName, [&](TStream& file) {
        if (!SaveGIF(*this, file, selectedOnly, ForEver))
            fHasWrittenAll = false;
    });
}

void TPixolanMIO::SaveToStreamDCX(TStream& stream, bool selectedOnly) {
    std::vector<QByteArray> pages;
    SaveImages(
        ioDCX, selectedOnly,
        [&](TPXImageWrite& page) {
            TMemoryStream picture;
            PcxWriteStream(picture, page.Bitmap, page.Params, page.Progress);
            pages.push_back(picture.Bytes());
        },
        [&] {
            TProgressRec progress = ProgressRecord();
            DcxWritePages(stream, pages, progress);
        },
        {},
        [&](const TPXImageCopy&) {
            pages.push_back(QByteArray(pages.back()));
            return true;
        });
}

void TPixolanMIO::SaveToStreamPS(TStream& stream, bool selectedOnly) {
    TPXBufferedWriteStream buffered(stream, 65536);
    std::unique_ptr<TPSDocument> document;
    SaveImages(
        ioPS, selectedOnly,
        [&](TPXImageWrite& page) {
            if (!document)
                document = BeginPSFile(buffered, page.Params);
            AddPSPage(*document, buffered, page.Bitmap, page.Params, page.Progress);
        },
        [&] {
            EndPSFile(std::move(document), buffered);
            SetAborting(!buffered.Flush());
        },
        {},
        [&](const TPXImageCopy& page) {
            RepeatPSPage(*document, buffered, page.Progress);
            return true;
        });
}

void TPixolanMIO::SaveToStreamICO(TStream& stream, bool selectedOnly) {
    const std::vector<int> sources = ImagesToWrite(selectedOnly);
    std::deque<TPXBitmap> bitmaps; // their addresses stay when more are added
    std::deque<TIOParams> params;
    std::vector<TIconImage> icons;
    SaveThese(
        ioICO, sources,
        [&](TPXImageWrite& image) {
            const TIconImage icon{.Bitmap = &bitmaps.emplace_back(), .Params = &params.emplace_back()};
            FitToIcon(image.Bitmap); // as all icons are in memory before the first one is written
            image.Bitmap.SwitchTo(*icon.Bitmap);
            icon.Params->Assign(image.Params);
            icons.push_back(icon);
        },
        [&] {
            TProgressRec progress = ProgressRecord();
            progress.OnProgress = nullptr;
            IcoWriteMultiStream(stream, icons, progress);
        },
        [&](const TPXImageCopy& image) {
            const auto* stored = image.Pending.target<TStoredIcon>();
            if (!stored || !stored->IsMeantBy(image.Params))
                return false;
            icons.push_back({.File = stored->File, .Index = stored->Index});
            image.Params.SetImageIndex(image.Index);
            return true;
        });
}

static void PrepareDicomFrame(TPXBitmap& bitmap, TIOParams& params) {
    // The file gets what the window shows.
    if (params.DICOM_Range == pxdrSetBlackWhite && params.DICOM_ContainsImage) {
        bitmap.StretchValues();
        params.DICOM_Range = pxdrAdjust;
    }
    params.Width = bitmap.Width();
    params.Height = bitmap.Height();
    params.SetBitDepthFromPixelFormat(bitmap.PixelFormat());
}

// Lengths are measured in slices, so their spacing must be the same in the nine digits that are saved. Other
// formats round the resolution of a picture, by less than one pixel in a thousand.
static bool HaveEqualResolutions(const TIOParams& some, const TIOParams& others) {
    const bool areSlices = some.FileTypeAsRead() == ioDICOM && others.FileTypeAsRead() == ioDICOM;
    const double rounding = areSlices ? 1e-8 : 1e-3;
    const auto areEqual = [=](double dpi, double other) { return std::abs(dpi - other) <= dpi * rounding; };
    return areEqual(some.ExactDpiX(), others.ExactDpiX()) && areEqual(some.ExactDpiY(), others.ExactDpiY());
}

// Returns nothing unless the new file can have all frames as they are stored. Raises EPXException when
// measured values or overlays of unchanged ones would be lost.
static std::vector<TDicomStoredFrame> FramesToCopy(TPixolanMIO& io, const std::vector<int>& images) {
    std::vector<TDicomStoredFrame> frames;
    std::set<std::shared_ptr<TStoredDICOM>> files;
    for (const int idx : images) {
        const TPXPictureMaker unchanged = io.Pages().Unchanged(idx, ioDICOM);
        const TPXPictureMaker page = unchanged ? unchanged : io.Pages().Undone(idx, ioDICOM);
        const auto* const frame = page.target<TStoredDICOMFrame>();
        const TIOParams& params = *io.Params(idx);
        // A caller who sets a depth, or wants only the tags, does without the stored values.
        if (!frame || !params.DICOM_ContainsImage || params.IsDepthSetByCaller())
            continue;
        files.insert(frame->File);
        if (frame->IsMeantBy(params))
            frames.push_back({frame->File->Bytes(), frame->Index});
    }
    if (!frames.empty() && frames.size() == images.size() &&
        DicomCopyFrames(frames, *io.Params(images[0]), nullptr))
        return frames;
    if (std::ranges::any_of(files, [](const auto& file) { return file->HoldsMoreThanIsShown(); }))
        throw EPXException(
            "DICOM saving: measured values or overlays would be lost. Slices in one file must be unchanged, "
            "agree in size, depth, compression, spacing, scale, units and overlays, and have no tags for "
            "single frames. Save the others in files of their own, or what is shown as a TIFF file");
    return {};
}

void TPixolanMIO::SaveToStreamDICOM(TStream& stream, bool selectedOnly) {
    TIOParams first; // used by the writer for the whole file
    TPXPixelFormat firstFormat = pxNull;
    bool hasSpacing = false; // in any frame so far
    TProgressRec progress;
    std::unique_ptr<TPXDicomWriteContext> file;
    RunOperation(pxtSaving, [&] {
        const std::vector<TDicomStoredFrame> frames = FramesToCopy(*this, ImagesToWrite(selectedOnly));
        const auto write = [&](TPXImageWrite& frame) {
            PrepareDicomFrame(frame.Bitmap, frame.Params);
            hasSpacing |= frame.Params.HasDICOM_PixelSpacing();
            if (!file) {
                first.Assign(frame.Params);
                firstFormat = frame.Bitmap.PixelFormat();
                progress = frame.Progress;
                file = BeginDicomWrite(stream, first, first.DICOM_ContainsImage ? frame.Count : 0, true,
                                       progress, frame.Bitmap.Turns());
            }
            if (!frame.Bitmap.IsSize(first.Width, first.Height))
                throw EPXException("DICOM saving: Frame sizes do not match");
            if (frame.Bitmap.PixelFormat() != firstFormat)
                throw EPXException("DICOM saving: Frame pixel formats do not match");
            if (hasSpacing && !HaveEqualResolutions(frame.Params, first))
                throw EPXException("DICOM saving: Frame pixel spacings do not match. Save the pictures in "
                                   "files of their own, or all in a TIFF file");
            AddDicomWriteImage(*file, frame.Bitmap);
        };
        const auto copy = [&](const TPXImageCopy& frame) {
            if (frames.empty())
                return false;
            if (frame.Index == 0)
                first.Assign(frame.Params);
            frame.Params.SetImageIndex(frame.Index);
            return true;
        };
        const auto close = [&] {
            if (frames.empty())
                return EndDicomWrite(std::move(file));
            const auto goesOn = [this] { return DoProgress(99); };
            if (!DicomCopyFrames(frames, first, &stream, goesOn))
                SetAborting(true);
        };
        SaveImages(ioDICOM, selectedOnly, write, close, copy);
    });
}

#define PX_FILE_WRITER(Name)                                                                                 \
    void TPixolanMIO::SaveToFile##Name(const QString& fileName, bool selectedOnly) {                         \
        SaveFile(fileName, [&](TStream& file) { SaveToStream##Name(file, selectedOnly); });                  \
    }

PX_FILE_WRITER(DCX)
PX_FILE_WRITER(DICOM)
PX_FILE_WRITER(ICO)
PX_FILE_WRITER(PS)

}
