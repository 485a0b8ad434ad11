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

struct TWholeFrame {
    int Index;
    TPXBitmap Picture; // of the whole screen
    TIOParams Params;

    void Put(const TPXBitmap& picture, TPXGIFAction action) {
        Picture.AssignEx(picture, false);
        Params.GIF_XPos = Params.GIF_YPos = 0;
        Params.GIF_Action = action;
        Params.BitsPerSample = 8;
        Params.GIF_FlagTranspColor = Picture.HasAlphaChannel(true);
    }
};

// The frames of a file, one after the other.
class TFrameReader {
public:
    explicit TFrameReader(TStream& stream)
        : fStream(stream), fStart(stream.Position()), fLength(BytesLeft(stream)) {}

    // Draws the next frame. False behind the last one.
    bool Advance() {
        TPXBitmap frame;
        std::atomic<bool> failed = false;
        TProgressRec progress = InitProgressRecNoEvent(failed, true);
        if (fIndex + 1 >= fCount)
            return false;
        fStream.SetPosition(fStart);
        Params.SetImageIndex(++fIndex);
        ReadGIFFrame(fStream, frame, Params, progress, fCount, &fBookmark);
        if (failed || frame.IsEmpty())
            throw EImageDataError("GIF", "a frame behind the changed one can't be read");
        Shown->Add(frame, PlaceOf(Params), fLength);
        return true;
    }
    // As if the present frame were a whole one.
    void Replace(const TWholeFrame& frame) {
        TPXBitmap picture(frame.Picture);
        Shown = std::make_unique<TGIFComposer>();
        Shown->Add(picture, PlaceOf(frame.Params), fLength);
    }

    TIOParams Params; // of the present frame
    std::unique_ptr<TGIFComposer> Shown = std::make_unique<TGIFComposer>();

private:
    static TGIFFrame PlaceOf(const TIOParams& params) {
        return {params.GIF_XPos,      params.GIF_YPos,   params.GIF_WinWidth,
                params.GIF_WinHeight, params.GIF_Action, params.GIF_Background};
    }

    TStream& fStream;
    const int64_t fStart, fLength;
    TGifBookmark fBookmark;
    int fIndex = -1;
    int fCount = INT_MAX;
};

// Calls `test` with the pixels of both where either is opaque; nullptr for a transparent one. False when one
// fails.
template <typename F>
bool AllPixels(const TPXBitmap& one, const TPXBitmap& other, F&& test) {
    auto pixel = [](const TPXBitmap& picture, int x, int y) -> const TRGB* {
        const bool isOpaque = x < picture.Width() && y < picture.Height() &&
                              (!picture.HasAlphaChannel() || picture.AlphaChannelOpt()->Scanline(y)[x] != 0);
        return isOpaque ? picture.Row<TRGB>(y) + x : nullptr;
    };
    for (int y = 0; y < std::max(one.Height(), other.Height()); ++y)
        for (int x = 0; x < std::max(one.Width(), other.Width()); ++x)
            if (!test(pixel(one, x, y), pixel(other, x, y)))
                return false;
    return true;
}

bool LooksAlike(const TPXBitmap& one, const TPXBitmap& other) {
    return AllPixels(one, other, [](const TRGB* a, const TRGB* b) { return a && b ? *a == *b : a == b; });
}

bool Covers(const TPXBitmap& picture, const TPXBitmap& ground) {
    return AllPixels(picture, ground, [](const TRGB* above, const TRGB* below) { return above || !below; });
}

// Later frames often hold only what changes. Where a frame was put in, replaced or taken out, those that no
// longer find what they are drawn on are written whole, as the old file showed them. `shift` is the number of
// frames that have come in before them.
std::vector<std::unique_ptr<TWholeFrame>> FramesToRenew(TStream& oldFile, TStream& newFile, int place,
                                                        int shift) {
    TFrameReader old(oldFile), present(newFile);
    for (int i = 0; i < place + (shift > 0 ? 0 : 1); ++i)
        old.Advance();
    bool hasPrevious = false;
    for (int i = 0; i < place + (shift < 0 ? 0 : 1); ++i)
        hasPrevious = present.Advance();

    std::vector<std::unique_ptr<TWholeFrame>> renewed;
    auto renew = [&](int index, const TIOParams& params, const TPXBitmap& picture, TPXGIFAction action) {
        if (renewed.empty() || renewed.back()->Index != index) {
            renewed.push_back(std::make_unique<TWholeFrame>(index));
            renewed.back()->Params.Assign(params);
        }
        renewed.back()->Put(picture, action);
    };
    for (int index = place + (shift < 0 ? 0 : 1);; ++index) {
        const TPXBitmap previous(present.Shown->Picture());
        TIOParams previousParams;
        previousParams.Assign(present.Params);
        const TPXBitmap ground(present.Shown->Ground());
        if (LooksAlike(ground, old.Shown->Ground()) || !old.Advance() || !present.Advance())
            return renewed;
        const TPXBitmap& wanted = old.Shown->Picture();
        if (!LooksAlike(present.Shown->Picture(), wanted)) {
            if (hasPrevious && !Covers(wanted, ground))
                renew(index - 1, previousParams, previous, ioGIF_DrawBackground);
            const bool stays = old.Params.GIF_Action <= ioGIF_DontRemove;
            renew(index, old.Params, wanted, stays ? ioGIF_DontRemove : ioGIF_DrawBackground);
            present.Replace(*renewed.back());
        }
        hasPrevious = true;
    }
}

// From the old file and what was made of it to the new one.
bool CopyWithLaterFrames(TStream& source, int64_t start, TMemoryStream& work, TStream& target, int place,
                         int shift) {
    source.SetPosition(start);
    work.SetPosition(0);
    for (const std::unique_ptr<TWholeFrame>& frame : FramesToRenew(source, work, place, shift)) {
        TMemoryStream without;
        std::atomic<bool> failed = false;
        TProgressRec progress = InitProgressRecNoEvent(failed, true);
        work.SetPosition(0);
        if (!CopyGIFWithoutFrame(work, without, frame->Index))
            return false;
        without.SetPosition(0);
        frame->Params.SetImageIndex(frame->Index);
        if (GifInsertFrameStream(without, frame->Picture, frame->Params, progress) == 0)
            return false;
        work.Clear();
        work.WriteBytes(without.Bytes());
    }
    target.WriteBytes(work.Bytes());
    return true;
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
                TMemoryStream work, sized;
                const std::optional<int> others = CopyGIFWithoutFrame(source, work, replaces ? place : -1);
                if (!others)
                    return false;
                TProgressRec progress = io.ProgressRecord();
                work.SetPosition(0);
                frames = GifInsertFrameStream(work, bitmap, params, progress);
                work.SetPosition(0);
                if (frames == 0 ||
                    !CopyGIFWithLoop(work, sized, {}, params.GIF_WinWidth, params.GIF_WinHeight))
                    return false;
                return place >= *others ? target.WriteBytes(sized.Bytes()),
                       true : CopyWithLaterFrames(source, start, sized, target, place, replaces ? 0 : 1);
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
