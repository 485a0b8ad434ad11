// Changing single frames of a GIF file.
#include <climits>

#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/rewriting.h"
#include "codecs/written_picture.h"
#include "foundation/tasks/progress.h"
#include "io/doors/door.h"
#include "io/doors/gif_composition.h"
#include "io/formats/file_formats.h"

namespace pixolan {

namespace {

// The frames of a file, one after the other.
class TFrameReader {
public:
    explicit TFrameReader(TStream& stream)
        : fStream(stream), fStart(stream.Position()), fLength(BytesLeft(stream)) {}

    // Draws the next frame. False behind the last one.
    bool Advance() {
        std::atomic<bool> failed = false;
        TProgressRec progress = InitProgressRecNoEvent(failed, true);
        if (fIndex + 1 >= fCount)
            return false;
        Below.AssignEx(Shown.Ground(), false);
        fStream.SetPosition(fStart);
        Params.SetImageIndex(++fIndex);
        ReadGIFFrame(fStream, Frame, Params, progress, fCount, &fBookmark);
        if (failed || Frame.IsEmpty())
            throw EImageDataError("GIF", "a frame behind the changed one can't be read");
        Shown.Add(Frame,
                  {Params.GIF_XPos, Params.GIF_YPos, Params.GIF_WinWidth, Params.GIF_WinHeight,
                   Params.GIF_Action, Params.GIF_Background},
                  fLength);
        return true;
    }

    TPXBitmap Frame; // by itself
    TPXBitmap Below; // what it was drawn on
    TIOParams Params;
    TGIFComposer Shown;

private:
    TStream& fStream;
    const int64_t fStart, fLength;
    TGifBookmark fBookmark;
    int fIndex = -1;
    int fCount = INT_MAX;
};

// nullptr for a transparent pixel.
const TRGB* OpaquePixel(const TPXBitmap& picture, int x, int y) {
    const bool isOpaque = x < picture.Width() && y < picture.Height() &&
                          (!picture.HasAlphaChannel() || picture.AlphaChannelOpt()->Scanline(y)[x] != 0);
    return isOpaque ? picture.Row<TRGB>(y) + x : nullptr;
}

bool IsSamePixel(const TRGB* one, const TRGB* other) {
    return one && other ? *one == *other : one == other;
}

// How many pixels a frame has to draw to make the picture of the ground; nothing when it can't, since one has
// to go.
std::optional<int64_t> PixelsToDraw(const TPXBitmap& ground, const TPXBitmap& picture) {
    int64_t count = 0;
    for (int y = 0; y < std::max(ground.Height(), picture.Height()); ++y)
        for (int x = 0; x < std::max(ground.Width(), picture.Width()); ++x) {
            const TRGB *below = OpaquePixel(ground, x, y), *above = OpaquePixel(picture, x, y);
            if (below && !above)
                return std::nullopt;
            count += !IsSamePixel(below, above);
        }
    return count;
}

bool LooksAlike(const TPXBitmap& one, const TPXBitmap& other) {
    return PixelsToDraw(one, other) == 0;
}

// The frame, as it stands in the file, makes the picture of the ground.
bool Makes(const TPXBitmap& picture, const TPXBitmap& frame, TPoint place, const TPXBitmap& ground) {
    for (int y = 0; y < picture.Height(); ++y)
        for (int x = 0; x < picture.Width(); ++x) {
            const bool isDrawn = x >= place.X && y >= place.Y && OpaquePixel(frame, x - place.X, y - place.Y);
            if (!isDrawn && !IsSamePixel(OpaquePixel(ground, x, y), OpaquePixel(picture, x, y)))
                return false;
        }
    return true;
}

enum class TFrameSize : uint8_t { AsNeeded, Whole };

// The frame that makes the picture of the ground. Few pixels have few colours, so that mostly none is lost.
// One of the whole size takes all that is below it along when it is cleared.
TGifFrameBlocks EncodeDifference(const TPXBitmap& ground, const TPXBitmap& picture, const TIOParams& shown,
                                 TFrameSize size = TFrameSize::AsNeeded) {
    TPXBitmap frame(picture);
    TRect changed{INT_MAX, INT_MAX, 0, 0};
    for (int y = 0; y < frame.Height(); ++y)
        for (int x = 0; x < frame.Width(); ++x)
            if (IsSamePixel(OpaquePixel(ground, x, y), OpaquePixel(picture, x, y)))
                frame.AlphaChannel()->Scanline(y)[x] = 0;
            else
                changed = {std::min(changed.Left, x), std::min(changed.Top, y), std::max(changed.Right, x),
                           std::max(changed.Bottom, y)};
    if (size == TFrameSize::Whole)
        changed = {0, 0, frame.Width() - 1, frame.Height() - 1};
    else if (changed.Left > changed.Right)
        changed = {0, 0, 0, 0}; // a frame has a pixel at least
    frame.Crop(changed);
    TIOParams params;
    params.Assign(shown);
    params.GIF_XPos = changed.Left;
    params.GIF_YPos = changed.Top;
    params.GIF_FlagTranspColor = false;
    params.BitsPerSample = 8;
    return EncodeGIFFrame(frame, params);
}

// Later frames often hold only what changes. Where a frame was put in, replaced or taken out, the one before
// the place may leave something else behind, which nobody sees of itself: what the next one needs, or comes
// closest to it. The next one then draws what is missing, and so on until one finds what it did in the old
// file. `shift` is the number of frames that have come in before them.
std::vector<TGifFrameChange> ChangesOfOthers(TStream& oldFile, TStream& newFile, int place, int shift) {
    TFrameReader old(oldFile), present(newFile);
    for (int i = 0; i < place + (shift > 0 ? 0 : 1); ++i)
        old.Advance();
    int last = place - (shift < 0 ? 1 : 0);
    for (int i = 0; i <= last; ++i)
        present.Advance();
    TPXBitmap before(present.Below), picture(present.Shown.Picture()), left(present.Shown.Ground());
    TPXGIFAction action = present.Params.GIF_Action;

    std::vector<TGifFrameChange> changes;
    for (;; ++last) {
        const TPXBitmap expected(old.Shown.Ground());
        if (!old.Advance())
            return changes;
        const TPXBitmap& wanted = old.Shown.Picture();

        // Programs differ in what they restore behind the first frame, but not in how they clear it.
        struct {
            TPXGIFAction Action;
            const TPXBitmap& Left;
        } const choices[] = {{action, left},
                             {ioGIF_DontRemove, picture},
                             {last > 0 ? ioGIF_RestorePrev : ioGIF_DrawBackground, before}};
        const auto* chosen = std::ranges::find_if(
            choices, [&](const auto& choice) { return LooksAlike(choice.Left, expected); });
        const bool isDone = chosen != std::end(choices);
        // A frame that covers what has changed needs no other colours than its own.
        if (!isDone)
            chosen = std::ranges::find_if(choices, [&](const auto& choice) {
                return Makes(wanted, old.Frame, {old.Params.GIF_XPos, old.Params.GIF_YPos}, choice.Left);
            });
        const bool stays = chosen != std::end(choices);
        int64_t fewest = INT64_MAX;
        for (const auto& choice : choices)
            if (const auto count = PixelsToDraw(choice.Left, wanted); !stays && count && *count < fewest) {
                fewest = *count;
                chosen = &choice;
            }

        auto changeOfLast = [&]() -> TGifFrameChange& {
            if (changes.empty() || changes.back().Index != last)
                changes.push_back({last});
            return changes.back();
        };
        TPXBitmap ground;
        if (chosen == std::end(choices)) {
            // What has to go, goes with a frame that lies over all of it.
            changeOfLast() = {last, ioGIF_DrawBackground,
                              EncodeDifference(before, picture, present.Params, TFrameSize::Whole)};
        } else {
            ground.AssignEx(chosen->Left, false);
            if (last >= 0 && chosen->Action != action)
                changeOfLast().Action = chosen->Action;
        }
        const TPXGIFAction oldAction = old.Params.GIF_Action;
        if (isDone || (stays && oldAction != ioGIF_RestorePrev))
            return changes;
        if (!stays)
            changes.push_back({last + 1, ioGIF_DontRemove, EncodeDifference(ground, wanted, old.Params)});
        present.Params.Assign(old.Params);
        action = stays ? oldAction : ioGIF_DontRemove;
        before.AssignEx(ground, false);
        picture.AssignEx(wanted, false);
        left.AssignEx(stays ? ground : wanted, false);
    }
}

// The frame has the size of the screen, and was seen by itself: where it is transparent, those before it must
// leave nothing behind.
std::vector<TGifFrameChange> ChangesBelow(TStream& file, int place) {
    if (place == 0)
        return {};
    TFrameReader frames(file);
    for (int i = 0; i < place; ++i)
        frames.Advance();
    const TPXBitmap below(frames.Below), last(frames.Shown.Picture());
    TIOParams params;
    params.Assign(frames.Params);
    frames.Advance();
    if (PixelsToDraw(frames.Below, frames.Frame))
        return {};
    return {{place - 1, ioGIF_DrawBackground, EncodeDifference(below, last, params, TFrameSize::Whole)}};
}

// From the old file and what was made of it to the new one.
bool CopyWithLaterFrames(TStream& source, int64_t start, TMemoryStream& work, TStream& target, int place,
                         int shift) {
    source.SetPosition(start);
    work.SetPosition(0);
    const std::vector<TGifFrameChange> changes = ChangesOfOthers(source, work, place, shift);
    work.SetPosition(0);
    return CopyGIFWithChanges(work, target, changes);
}

}

// Puts the picture in as frame GIF_ImageIndex, before the old one or in its place, on a screen that has room
// for it. A picture that becomes an animation by this repeats for ever.
static int PutFrame(TPixolanIO& io, const QString& fileName, bool replaces) {
    int frames = 0;
    const bool isDone = io.RunWork(pxftBeforeOther, [&] {
        TIOParams& params = io.Params();
        const int x = params.GIF_XPos, y = params.GIF_YPos;
        TWrittenPicture picture(*io.PXBitmap(), params, ioGIF);
        TPXBitmap& bitmap = picture.Bitmap();
        params.GIF_XPos = x;
        params.GIF_YPos = y;
        params.GIF_WinWidth = std::max(params.GIF_WinWidth, params.GIF_XPos + bitmap.Width());
        params.GIF_WinHeight = std::max(params.GIF_WinHeight, params.GIF_YPos + bitmap.Height());
        const int place = params.GIF_ImageIndex();
        if (!RewriteFile(fileName, [&](TStream& source, TStream& target) {
                const int64_t start = source.Position();
                TMemoryStream work, sized, cleared;
                const std::optional<int> others = CopyGIFWithoutFrame(source, work, replaces ? place : -1);
                if (!others)
                    return false;
                TProgressRec progress = io.ProgressRecord();
                work.SetPosition(0);
                frames = GifInsertFrameStream(work, bitmap, params, progress);
                work.SetPosition(0);
                const bool wasPicture = !replaces && *others == 1;
                if (frames == 0 ||
                    !CopyGIFWithRoom(work, sized, params.GIF_WinWidth, params.GIF_WinHeight, wasPicture))
                    return false;
                const bool isWhole = replaces && !params.GIF_RAWLoad && x == 0 && y == 0 &&
                                     bitmap.IsSize(params.GIF_WinWidth, params.GIF_WinHeight);
                sized.SetPosition(0);
                const std::vector<TGifFrameChange> below =
                    isWhole ? ChangesBelow(sized, place) : std::vector<TGifFrameChange>();
                sized.SetPosition(0);
                if (!CopyGIFWithChanges(sized, cleared, below))
                    return false;
                return place >= *others ? target.WriteBytes(cleared.Bytes()),
                       true : CopyWithLaterFrames(source, start, cleared, target, place, replaces ? 0 : 1);
            }))
            io.SetAborting(true);
    });
    return isDone ? frames : 0;
}

int TPixolanIO::InsertToFileGIF(const QString& fileName) {
    CheckBitmapAvailable(true);
    return QueuedSave([=, this] { InsertToFileGIF(fileName); }) ? -1 : PutFrame(*this, fileName, false);
}

int TPixolanIO::ReplaceFileGIF(const QString& fileName) {
    CheckBitmapAvailable(true);
    return QueuedSave([=, this] { ReplaceFileGIF(fileName); }) ? -1 : PutFrame(*this, fileName, true);
}

bool DeleteGIFFrameFromFile(const QString& fileName, int index) {
    return RewriteFile(fileName, [&](TStream& source, TStream& target) {
        const int64_t start = source.Position();
        TMemoryStream work;
        const std::optional<int> others = CopyGIFWithoutFrame(source, work, index);
        return others && CopyWithLaterFrames(source, start, work, target, index, -1);
    });
}

}
