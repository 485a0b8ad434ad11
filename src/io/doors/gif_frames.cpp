// Changes single frames of a GIF file.
#include <climits>
#include <span>

#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/rewriting.h"
#include "foundation/tasks/progress.h"
#include "io/doors/door.h"
#include "io/doors/gif_composition.h"
#include "io/doors/gif_difference.h"
#include "io/editing/unopened_files.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_facts.h"
#include "io/picture/written_picture.h"
#include "params/buffered_streams.h"
#include "platform/budget.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Limits the pixels that are compared or copied. A file with one pixel per frame can have a large screen, and
// finding out what a later frame needs takes many passes over all of it.
constexpr TDocumentCost EditedPixels{1.5e9, 1500};
constexpr int LooksForDifference = 4, LooksForDecoding = 4;

int64_t AreaOf(const TPXBitmap& picture) {
    return int64_t(picture.Width()) * picture.Height();
}

// Reads the frames of a file one after the other.
class TFrameReader {
public:
    TFrameReader(TStream& stream, TWorkBudget& work)
        : fStream(stream, BufferSize, false), fStart(stream.Position()), fLength(BytesLeft(stream)),
          fWork(work) {}

    // Draws the next frame. Returns False after the last one.
    bool Advance() {
        if (fIndex + 1 >= fCount)
            return false;
        fWork.Take(AreaOf(Shown.Picture()));
        Below.AssignEx(Shown.Ground(), false);
        DrawNext();
        return true;
    }
    // The frames before `index` are drawn without keeping what lies below them, as most cover a small part of
    // the screen.
    void AdvanceTo(int index) {
        while (fIndex + 1 < std::min(index, fCount))
            DrawNext();
        Advance();
    }

    TPXBitmap Frame; // the frame by itself
    TPXBitmap Below; // what the frame was drawn on
    TIOParams Params;
    TGIFComposer Shown;

private:
    static constexpr int BufferSize = 65536;

    void DrawNext() {
        TSilentProgress progress;
        fStream.SetPosition(fStart);
        Params.SetImageIndex(++fIndex);
        ReadGIFFrame(fStream, Frame, Params, progress, fCount, &fBookmark);
        if (progress.HasFailed || Frame.IsEmpty())
            throw EImageDataError("GIF", "a frame after the changed one can't be read");
        fWork.Take(LooksForDecoding * AreaOf(Frame));
        Shown.Add(Frame,
                  {Params.GIF_XPos, Params.GIF_YPos, Params.GIF_WinWidth, Params.GIF_WinHeight,
                   Params.GIF_Action, Params.GIF_Background},
                  fLength);
    }

    TPXBufferedReadStream fStream;
    const int64_t fStart, fLength;
    TWorkBudget& fWork;
    TGifBookmark fBookmark;
    int fIndex = -1;
    int fCount = INT_MAX;
};

bool LooksAlike(const TPXBitmap& one, const TPXBitmap& other) {
    return PixelsToDraw(one, other) == 0;
}

// Whether the ground becomes the picture when the frame is drawn on it as it is stored in the file
bool Makes(const TPXBitmap& picture, const TPXBitmap& frame, TPoint place, const TPXBitmap& ground) {
    for (int y = 0; y < picture.Height(); ++y) {
        const TGifPixels drawn(frame, std::max(y - place.Y, 0)), below(ground, y), wanted(picture, y);
        for (int x = 0; x < picture.Width(); ++x) {
            const bool isDrawn = x >= place.X && y >= place.Y && drawn[x - place.X];
            if (!isDrawn && !IsSamePixel(below[x], wanted[x]))
                return false;
        }
    }
    return true;
}

// Returns the ground on which the picture comes out best and, among equals, has the fewest pixels to draw.
// Returns null when each ground has pixels that would have to be removed.
const TGifGround* BestGround(std::span<const TGifGround> grounds, const TPXBitmap& picture,
                             TWorkBudget& work) {
    const TGifGround* best = nullptr;
    std::pair<int64_t, int64_t> least;
    for (const TGifGround& ground : grounds) {
        work.Take(LooksForDifference * AreaOf(picture));
        if (!PixelsToDraw(ground.Left, picture))
            continue;
        const TGifDifference needed = DifferenceWithin(0, ground.Left, picture);
        if (const std::pair cost(needed.Error, needed.PixelCount); !best || cost < least) {
            least = cost;
            best = &ground;
        }
    }
    return best;
}

// Later frames often hold only what changes. When a frame was inserted, replaced or removed, the frame before
// that place may be told to leave something else behind, which isn't visible by itself: what the next frame
// needs, or what comes closest to it. The next frame then draws what is missing, and so on, until a frame
// finds the same ground as in the old file. `shift` is the number of frames that were inserted before them.
std::vector<TGifFrameChange> ChangesOfOthers(TStream& oldFile, TStream& newFile, int place, int shift,
                                             TWorkBudget& work) {
    int last = place - (shift < 0 ? 1 : 0);
    TPXBitmap before, picture, left;
    TIOParams shown;
    {
        TFrameReader present(newFile, work);
        if (last >= 0)
            present.AdvanceTo(last);
        present.Below.SwitchTo(before);
        present.Frame.FreeImage();
        picture.AssignEx(present.Shown.Picture(), false);
        left.AssignEx(present.Shown.Ground(), false);
        shown.Assign(present.Params);
    }
    TPXGIFAction action = shown.GIF_Action;
    TFrameReader old(oldFile, work);
    if (const int known = place - (shift > 0 ? 1 : 0); known >= 0)
        old.AdvanceTo(known);

    std::vector<TGifFrameChange> changes;
    for (;; ++last) {
        if (!old.Advance())
            return changes;
        const TPXBitmap &expected = old.Below, &wanted = old.Shown.Picture();
        const auto lookAtScreen = [&] { work.Take(AreaOf(wanted)); };

        // Programs differ in what they restore after the first frame. After the others, restoring is the best
        // way to remove an inserted frame: if it has no transparent colour, some programs clear it to the
        // background colour.
        const bool isNew = shift > 0 && last == place && last > 0;
        const TPXGIFAction removal = last > 0 ? ioGIF_RestorePrev : ioGIF_DrawBackground;
        const TGifGround choices[] = {{isNew ? removal : action, isNew ? before : left},
                                      {ioGIF_DontRemove, picture},
                                      {removal, before}};
        const auto* chosen = std::ranges::find_if(choices, [&](const auto& choice) {
            lookAtScreen();
            return LooksAlike(choice.Left, expected);
        });
        const bool isDone = chosen != std::end(choices);
        // A frame that covers everything that has changed can keep its colours.
        if (!isDone)
            chosen = std::ranges::find_if(choices, [&](const auto& choice) {
                lookAtScreen();
                return Makes(wanted, old.Frame, {old.Params.GIF_XPos, old.Params.GIF_YPos}, choice.Left);
            });
        const bool stays = chosen != std::end(choices);
        if (const TGifGround* const best = stays ? nullptr : BestGround(choices, wanted, work))
            chosen = best;

        auto changeOfLast = [&]() -> TGifFrameChange& {
            if (changes.empty() || changes.back().Index != last)
                changes.push_back({last});
            return changes.back();
        };
        TPXBitmap ground;
        if (chosen == std::end(choices)) {
            // To remove pixels, the last frame is extended to the whole screen and cleared afterwards.
            changeOfLast() = {last, ioGIF_DrawBackground,
                              EncodeDifference(DifferenceOf(before, picture, TGifFrameSize::Whole), shown)};
        } else {
            ground.AssignEx(chosen->Left, false);
            if (last >= 0 && chosen->Action != action)
                changeOfLast().Action = chosen->Action;
        }
        const TPXGIFAction oldAction = old.Params.GIF_Action;
        if (isDone || (stays && oldAction != ioGIF_RestorePrev))
            return changes;
        shown.Assign(old.Params);
        ground.SwitchTo(before);
        picture.AssignEx(wanted, false);
        action = oldAction;
        TGifDifference difference;
        work.Take(LooksForDifference * AreaOf(wanted));
        if (!stays)
            difference = DifferenceWithin(0, before, wanted);
        // Small differences that an earlier frame had no colours for can wait until a later frame has them.
        constexpr int64_t HardlySeen = 24 * 24;
        const bool canWait = difference.Error > 0 && oldAction != ioGIF_DrawBackground &&
                             DrawOnGround(old.Frame, {old.Params.GIF_XPos, old.Params.GIF_YPos}, before,
                                          picture) <= HardlySeen;
        if (!stays && !canWait) {
            if (difference.Error > 0) {
                work.Take(3 * LooksForDifference * AreaOf(wanted));
                difference = DifferenceOf(before, wanted);
            }
            action = ioGIF_DontRemove;
            changes.push_back({last + 1, action, EncodeDifference(difference, old.Params)});
            picture.AssignEx(wanted, false);
            DrawOnGround(*difference.Frame, difference.Place, before, picture);
        }
        left.AssignEx(action == ioGIF_RestorePrev ? before : picture, false);
    }
}

// Returns the changes for an inserted frame of the size of the screen. If it has more colours than a frame
// can hold, it is reduced to the difference from the frame before. If it `wasSeen` by itself, and is
// transparent in places, the frames before it must leave nothing behind there.
std::vector<TGifFrameChange> ChangesForWhole(TStream& file, int place, TPXBitmap& picture,
                                             const TIOParams& params, bool wasSeen, TWorkBudget& work) {
    if (place == 0)
        return {};
    picture.SetPixelFormat(px24RGB);
    const int64_t start = file.Position();
    bool hasAllColors, nothingHasToGo;
    {
        TFrameReader frames(file, work);
        frames.AdvanceTo(place);
        hasAllColors = LooksAlike(frames.Frame, picture);
        nothingHasToGo = !wasSeen || PixelsToDraw(frames.Below, frames.Frame);
    }
    if (hasAllColors && nothingHasToGo)
        return {};
    file.SetPosition(start);
    TFrameReader frames(file, work);
    frames.AdvanceTo(place - 1);
    const TPXBitmap last(frames.Shown.Picture());
    if (!hasAllColors) {
        const TGifGround choices[] = {{frames.Params.GIF_Action, frames.Shown.Ground()},
                                      {ioGIF_DontRemove, last},
                                      {place > 1 ? ioGIF_RestorePrev : ioGIF_DrawBackground, frames.Below}};
        if (const TGifGround* const ground = BestGround(choices, picture, work))
            return {
                {place - 1, ground->Action},
                {place, params.GIF_Action, EncodeDifference(DifferenceOf(ground->Left, picture), params)}};
    }
    if (nothingHasToGo)
        return {};
    return {{place - 1, ioGIF_DrawBackground,
             EncodeDifference(DifferenceOf(frames.Below, last, TGifFrameSize::Whole), frames.Params)}};
}

// Makes the first frame cover the whole screen: see PutOnGIFScreen.
bool CopyWithWholeFirst(TMemoryStream& source, TStream& target, TWorkBudget& work) {
    source.SetPosition(0);
    TFrameReader frames(source, work);
    frames.Advance();
    const TPXBitmap& screen = frames.Shown.Picture();
    std::vector<TGifFrameChange> changes;
    if (!frames.Frame.IsSize(screen.Width(), screen.Height()))
        changes = {
            {0, frames.Params.GIF_Action,
             EncodeDifference(DifferenceOf(TPXBitmap(), screen, TGifFrameSize::Whole), frames.Params)}};
    source.SetPosition(0);
    return CopyGIFWithChanges(source, target, changes);
}

// Copies `made`, the changed version of `source`, to `target`, and adapts the later frames to the change.
bool CopyWithLaterFrames(TStream& source, int64_t start, TMemoryStream& made, TStream& target, int place,
                         int shift, TWorkBudget& work) {
    source.SetPosition(start);
    made.SetPosition(0);
    const std::vector<TGifFrameChange> changes = ChangesOfOthers(source, made, place, shift, work);
    made.SetPosition(0);
    return CopyGIFWithChanges(made, target, changes);
}
}

// The frames are composed and compared on the whole screen, which takes about thirty bytes per pixel. A few
// bytes of the file can ask for any number of pixels.
static void CheckScreen(TStream& file) {
    constexpr TDocumentCost screenPixels{35e6, 200};
    const int64_t start = file.Position(), length = BytesLeft(file);
    const TSize screen = LeastGIFScreen(file);
    file.SetPosition(start);
    if (!TBudget(screenPixels, length).Take(int64_t(screen.Width) * screen.Height))
        throw EImageDataError("GIF",
                              FormatTextDot("frames of %d x %d pixels can't be changed in a file of %d bytes",
                                            screen.Width, screen.Height, length));
}

// Inserts the picture before frame GIF_ImageIndex or replaces that frame, and enlarges the screen if
// necessary. A single picture that becomes an animation repeats for ever.
static int PutFrame(TPixolanIO& io, const QString& fileName, bool replaces) {
    int frames = 0;
    const bool isDone = io.RunWork(pxftBeforeOther, [&] {
        const int x = io.Params().GIF_XPos, y = io.Params().GIF_YPos;
        TPXBitmap shown(*io.PXBitmap());
        TIOParams old;
        old.GetMetaData = io.Params().GetMetaData;
        const bool isKnown = old.Read(fileName, ioGIF),
                   hasTextsOfFile = replaces && isKnown && IsFileOfPicture(io, fileName),
                   coversScreen = isKnown && io.Params().GIF_ImageIndex() == 0 && !io.Params().GIF_RAWLoad &&
                                  x == 0 && y == 0;
        // The screen is counted in square pixels.
        const auto square =
            coversScreen ? TWrittenPicture::SquarePictureFor(ioGIF, shown, io.Params()) : nullptr;
        TPXBitmap& whole = square ? square->Bitmap : shown;
        TProgressRec putting = io.ProgressRecord();
        TFileStream file(fileName, fmOpenRead);
        if (!RunCodec(putting, [&] {
                CheckScreen(file);
                if (coversScreen)
                    PutOnGIFScreen(whole, {old.GIF_WinWidth, old.GIF_WinHeight});
            }))
            return;
        TWorkBudget pixels(EditedPixels, file.Size(), [&] { return NotifyProgress(putting, 0); });
        TWrittenPicture picture(whole, square ? square->Params : io.Params(), ioGIF);
        TPXBitmap& bitmap = picture.Bitmap();
        TIOParams& params = picture.Params();
        params.GIF_XPos = x;
        params.GIF_YPos = y;
        params.GIF_WinWidth = std::max(params.GIF_WinWidth, params.GIF_XPos + bitmap.Width());
        params.GIF_WinHeight = std::max(params.GIF_WinHeight, params.GIF_YPos + bitmap.Height());
        const int place = params.GIF_ImageIndex();
        if (!RewriteFile(fileName, [&](TStream& source, TStream& target) {
                const int64_t start = source.Position();
                TMemoryStream work, sized, filled, changed;
                const std::optional<int> others = CopyGIFWithoutFrame(source, work, replaces ? place : -1);
                work.SetPosition(0);
                if (!others || (hasTextsOfFile && !RewriteStream(work, [&](TStream& from, TStream& to) {
                                    return CopyGIFWithTexts(from, to, old, params);
                                })))
                    return false;
                TProgressRec progress = io.ProgressRecord();
                work.SetPosition(0);
                frames = GifInsertFrameStream(work, bitmap, params, progress);
                work.SetPosition(0);
                const bool wasPicture = !replaces && *others == 1;
                if (frames == 0 ||
                    !CopyGIFWithRoom(work, sized, params.GIF_WinWidth, params.GIF_WinHeight, wasPicture))
                    return false;
                const auto screenOf = [](const TMemoryStream& file) { return file.Bytes().mid(6, 4); };
                const bool hasNewRoom = screenOf(work) != screenOf(sized);
                if (!hasNewRoom)
                    filled.WriteBytes(sized.Bytes());
                else if (!CopyWithWholeFirst(sized, filled, pixels))
                    return false;
                const bool isWhole = !params.GIF_RAWLoad && x == 0 && y == 0 &&
                                     bitmap.IsSize(params.GIF_WinWidth, params.GIF_WinHeight);
                filled.SetPosition(0);
                TPXBitmap drawn;
                bitmap.SwitchTo(drawn); // frees memory, as a large screen leaves no room for many copies
                shown.FreeImage();
                const std::vector<TGifFrameChange> changes =
                    isWhole
                        ? ChangesForWhole(filled, std::min(place, *others), drawn, params, replaces, pixels)
                        : std::vector<TGifFrameChange>();
                filled.SetPosition(0);
                if (!CopyGIFWithChanges(filled, changed, changes))
                    return false;
                if (place >= *others) {
                    target.WriteBytes(changed.Bytes());
                    return true;
                }
                drawn.FreeImage();
                return CopyWithLaterFrames(source, start, changed, target, place, replaces ? 0 : 1, pixels);
            }))
            return io.SetAborting(true);
        io.SetAborting(false);
        if (replaces)
            NoteOwnChange(io, fileName);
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

bool DeleteGIFFrameFromFile(const QString& fileName, int index, const TGoesOn& goesOn) {
    if (!HasOtherPictures(fileName, index))
        return false;
    return RewriteFile(fileName, [&](TStream& source, TStream& target) {
        CheckScreen(source);
        const int64_t start = source.Position();
        TWorkBudget pixels(EditedPixels, BytesLeft(source), [&] { return !goesOn || goesOn(0); });
        TMemoryStream work, changed;
        return CopyGIFWithoutFrame(source, work, index) &&
               CopyWithLaterFrames(source, start, work, index == 0 ? changed : target, index, -1, pixels) &&
               (index > 0 || CopyWithWholeFirst(changed, target, pixels));
    });
}

bool DeleteGIFFrameFromFile(const QString& fileName, int index) {
    return DeleteGIFFrameFromFile(fileName, index, {});
}
}
