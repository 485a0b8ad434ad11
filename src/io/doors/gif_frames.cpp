// Changing single frames of a GIF file.
#include <climits>
#include <span>

#include "codecs/exact_colors.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/indexed_picture.h"
#include "codecs/rewriting.h"
#include "codecs/written_picture.h"
#include "foundation/tasks/progress.h"
#include "io/component/picture_facts.h"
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

// What has to be drawn on a ground to make the picture.
struct TDifference {
    std::unique_ptr<TPXBitmap> Frame;
    TPoint Place;
    int64_t PixelCount = 0;
    int64_t Error = 0; // of all colours that come out otherwise, the squares of their distances
};

enum class TFrameSize : uint8_t { AsNeeded, Whole };

int64_t Distance(TRGB one, TRGB other) {
    const int red = one.r - other.r, green = one.g - other.g, blue = one.b - other.b;
    return red * red + green * green + blue * blue;
}

// The frame with fewer colours, and what that costs.
int64_t ReduceColors(TPXBitmap& frame, int colors) {
    TIndexedPicture fewer(frame, colors);
    std::vector<uint8_t> indexes(size_t(frame.Width()));
    int64_t error = 0;
    for (int y = 0; y < frame.Height(); ++y) {
        fewer.GetRow(y, indexes.data());
        for (int x = 0; x < frame.Width(); ++x)
            if (OpaquePixel(frame, x, y)) {
                TRGB& color = frame.Row<TRGB>(y)[x];
                const TRGB reduced = fewer.Palette()[indexes[size_t(x)]];
                error += Distance(std::exchange(color, reduced), reduced);
            }
    }
    return error;
}

// Leaves out what is no farther from the ground than the tolerance. Where that has too many colours, they are
// reduced, or the error is past all bounds.
TDifference DifferenceWithin(int tolerance, const TPXBitmap& ground, const TPXBitmap& picture,
                             TFrameSize size = TFrameSize::AsNeeded, bool reduces = false) {
    TDifference result{.Frame = std::make_unique<TPXBitmap>(picture)};
    TPXBitmap& frame = *result.Frame;
    TRect changed{INT_MAX, INT_MAX, 0, 0};
    for (int y = 0; y < frame.Height(); ++y)
        for (int x = 0; x < frame.Width(); ++x) {
            const TRGB *below = OpaquePixel(ground, x, y), *above = OpaquePixel(picture, x, y);
            const int64_t distance = below && above   ? Distance(*below, *above)
                                     : below != above ? INT64_MAX
                                                      : 0;
            if (distance <= int64_t(tolerance) * tolerance) {
                frame.AlphaChannel()->Scanline(y)[x] = 0;
                result.Error += distance;
            } else {
                ++result.PixelCount;
                changed = {std::min(changed.Left, x), std::min(changed.Top, y), std::max(changed.Right, x),
                           std::max(changed.Bottom, y)};
            }
        }
    if (size == TFrameSize::Whole)
        changed = {0, 0, frame.Width() - 1, frame.Height() - 1};
    else if (changed.Left > changed.Right)
        changed = {0, 0, 0, 0}; // a frame has a pixel at least
    frame.Crop(changed);
    result.Place = {changed.Left, changed.Top};
    constexpr int MostColors = 256; // one of them for what is transparent
    if (IndexExactly(frame, MostColors).Bitmap)
        return result;
    // What is the same may be drawn again where no colour can be spared for transparency.
    TPXBitmap opaque(picture);
    opaque.Crop(changed);
    if (size == TFrameSize::AsNeeded && opaque.AlphaChannel()->SyncFull() &&
        IndexExactly(opaque, MostColors).Bitmap) {
        opaque.SwitchTo(frame);
        result.Error = 0;
    } else {
        result.Error = reduces ? result.Error + ReduceColors(frame, MostColors - 1) : INT64_MAX;
    }
    return result;
}

// One of the whole size takes all that is below it along when it is cleared. Where a frame has no room for
// all colours, those that are next to the ground's may have to wait for a later one.
TDifference DifferenceOf(const TPXBitmap& ground, const TPXBitmap& picture,
                         TFrameSize size = TFrameSize::AsNeeded) {
    TDifference best = DifferenceWithin(0, ground, picture, size, true);
    for (const int tolerance : {8, 24})
        if (best.Error > 0)
            if (TDifference other = DifferenceWithin(tolerance, ground, picture, size, true);
                other.Error < best.Error)
                best = std::move(other);
    return best;
}

// `picture` has the size of the screen, and becomes what is seen. The result is the largest square of a
// distance to what it was.
int64_t Draw(const TPXBitmap& frame, TPoint place, const TPXBitmap& ground, TPXBitmap& picture) {
    int64_t worst = 0;
    for (int y = 0; y < picture.Height(); ++y)
        for (int x = 0; x < picture.Width(); ++x) {
            const bool isInside = x >= place.X && y >= place.Y;
            const TRGB* color = isInside ? OpaquePixel(frame, x - place.X, y - place.Y) : nullptr;
            if (!color)
                color = OpaquePixel(ground, x, y);
            const TRGB* const old = OpaquePixel(picture, x, y);
            worst = std::max(worst, color && old ? Distance(*color, *old) : color != old ? INT64_MAX : 0);
            picture.AlphaChannel()->Scanline(y)[x] = color ? 255 : 0;
            if (color)
                picture.Row<TRGB>(y)[x] = *color;
        }
    return worst;
}

TGifFrameBlocks Encode(const TDifference& difference, const TIOParams& shown) {
    TIOParams params;
    params.Assign(shown);
    params.GIF_XPos = difference.Place.X;
    params.GIF_YPos = difference.Place.Y;
    params.GIF_FlagTranspColor = false;
    params.BitsPerSample = 8;
    return EncodeGIFFrame(*difference.Frame, params);
}

// What a frame may leave behind, which nobody sees of itself.
struct TGround {
    TPXGIFAction Action;
    const TPXBitmap& Left;
};

// The one on which the picture comes out best, and then with the least to draw. Null where something has to
// go.
const TGround* BestGround(std::span<const TGround> grounds, const TPXBitmap& picture) {
    const TGround* best = nullptr;
    std::pair<int64_t, int64_t> least;
    for (const TGround& ground : grounds) {
        if (!PixelsToDraw(ground.Left, picture))
            continue;
        const TDifference needed = DifferenceWithin(0, ground.Left, picture);
        if (const std::pair cost(needed.Error, needed.PixelCount); !best || cost < least) {
            least = cost;
            best = &ground;
        }
    }
    return best;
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
        const TGround choices[] = {{action, left},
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
        if (const TGround* const best = stays ? nullptr : BestGround(choices, wanted))
            chosen = best;

        auto changeOfLast = [&]() -> TGifFrameChange& {
            if (changes.empty() || changes.back().Index != last)
                changes.push_back({last});
            return changes.back();
        };
        TPXBitmap ground;
        if (chosen == std::end(choices)) {
            // What has to go, goes with a frame that lies over all of it.
            changeOfLast() = {last, ioGIF_DrawBackground,
                              Encode(DifferenceOf(before, picture, TFrameSize::Whole), present.Params)};
        } else {
            ground.AssignEx(chosen->Left, false);
            if (last >= 0 && chosen->Action != action)
                changeOfLast().Action = chosen->Action;
        }
        const TPXGIFAction oldAction = old.Params.GIF_Action;
        if (isDone || (stays && oldAction != ioGIF_RestorePrev))
            return changes;
        present.Params.Assign(old.Params);
        before.AssignEx(ground, false);
        picture.AssignEx(wanted, false);
        action = oldAction;
        TDifference difference;
        if (!stays)
            difference = DifferenceWithin(0, ground, wanted);
        // What little an earlier frame had no room for can wait until one has it.
        constexpr int64_t HardlySeen = 24 * 24;
        const bool canWait =
            difference.Error > 0 && oldAction != ioGIF_DrawBackground &&
            Draw(old.Frame, {old.Params.GIF_XPos, old.Params.GIF_YPos}, ground, picture) <= HardlySeen;
        if (!stays && !canWait) {
            if (difference.Error > 0)
                difference = DifferenceOf(ground, wanted);
            action = ioGIF_DontRemove;
            changes.push_back({last + 1, action, Encode(difference, old.Params)});
            picture.AssignEx(wanted, false);
            Draw(*difference.Frame, difference.Place, ground, picture);
        }
        left.AssignEx(action == ioGIF_RestorePrev ? ground : picture, false);
    }
}

// A frame of the size of the screen has been put in. Where it has more colours than a frame can hold, it
// becomes what differs from the one before. And one that `wasSeen` by itself is transparent in places: those
// before it must leave nothing behind there.
std::vector<TGifFrameChange> ChangesForWhole(TStream& file, int place, const TPXBitmap& bitmap,
                                             const TIOParams& params, bool wasSeen) {
    if (place == 0)
        return {};
    TPXBitmap picture(bitmap);
    picture.SetPixelFormat(px24RGB);
    TFrameReader frames(file);
    for (int i = 0; i < place; ++i)
        frames.Advance();
    const TPXBitmap below(frames.Below), last(frames.Shown.Picture());
    TIOParams ofLast;
    ofLast.Assign(frames.Params);
    frames.Advance();
    if (!LooksAlike(frames.Frame, picture)) {
        const TGround choices[] = {{ofLast.GIF_Action, frames.Below},
                                   {ioGIF_DontRemove, last},
                                   {place > 1 ? ioGIF_RestorePrev : ioGIF_DrawBackground, below}};
        if (const TGround* const ground = BestGround(choices, picture))
            return {{place - 1, ground->Action},
                    {place, params.GIF_Action, Encode(DifferenceOf(ground->Left, picture), params)}};
    }
    if (!wasSeen || PixelsToDraw(frames.Below, frames.Frame))
        return {};
    return {{place - 1, ioGIF_DrawBackground, Encode(DifferenceOf(below, last, TFrameSize::Whole), ofLast)}};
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
                TMemoryStream work, sized, changed;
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
                const bool isWhole = !params.GIF_RAWLoad && x == 0 && y == 0 &&
                                     bitmap.IsSize(params.GIF_WinWidth, params.GIF_WinHeight);
                sized.SetPosition(0);
                const std::vector<TGifFrameChange> changes =
                    isWhole ? ChangesForWhole(sized, std::min(place, *others), bitmap, params, replaces)
                            : std::vector<TGifFrameChange>();
                sized.SetPosition(0);
                if (!CopyGIFWithChanges(sized, changed, changes))
                    return false;
                return place >= *others ? target.WriteBytes(changed.Bytes()),
                       true : CopyWithLaterFrames(source, start, changed, target, place, replaces ? 0 : 1);
            }))
            io.SetAborting(true);
        else if (replaces)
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

bool DeleteGIFFrameFromFile(const QString& fileName, int index) {
    return RewriteFile(fileName, [&](TStream& source, TStream& target) {
        const int64_t start = source.Position();
        TMemoryStream work;
        const std::optional<int> others = CopyGIFWithoutFrame(source, work, index);
        return others && CopyWithLaterFrames(source, start, work, target, index, -1);
    });
}

}
