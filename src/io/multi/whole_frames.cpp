#include "io/multi/whole_frames.h"

#include <algorithm>

#include "codecs/exact_colors.h"
#include "codecs/guard.h"
#include "io/pxmio.h"
#include "platform/files/streams.h"

namespace pixolan {

// Returns what the last frame can leave behind. The choice isn't visible by itself.
std::vector<TGifGround> TWholeFrames::Grounds() const {
    if (fShown.IsEmpty())
        return {};
    std::vector<TGifGround> grounds{{ioGIF_DontRemove, fShown}};
    if (!fBelow.IsEmpty()) {
        if (fCount > 1) // programs differ in what they restore after the first frame
            grounds.push_back({ioGIF_RestorePrev, fBelow});
        grounds.push_back({ioGIF_DrawBackground, fCleared});
    }
    return grounds;
}

static void Clear(TPXBitmap& picture, const TRect& part) {
    const TRect cleared = Intersection(part, {0, 0, picture.Width(), picture.Height()});
    for (int y = cleared.Top; y < cleared.Bottom; ++y)
        std::fill_n(picture.AlphaChannel()->Scanline(y) + cleared.Left, cleared.Width(), uint8_t(0));
}

void TWholeFrames::AddPart(TPXImageWrite& frame, const TGifDifference& part, const TPXBitmap& ground,
                           const TPXBitmap& picture) {
    TIOParams& params = frame.Params;
    params.GIF_XPos = part.Place.X;
    params.GIF_YPos = part.Place.Y;
    params.GIF_FlagTranspColor = false;
    // Transparency counts as a colour, too. One bit isn't enough for a single colour.
    params.BitsPerSample = std::max(params.BitsPerSample, 2);
    while (1 << params.BitsPerSample < part.ColorCount)
        ++params.BitsPerSample;
    fAnimation.Add(*part.Frame, params, frame.Progress);
    ++fCount;
    fDrawsNothing = part.PixelCount == 0;
    fParams.Assign(params);
    TPXBitmap(ground).SwitchTo(fBelow);
    fShown.AssignEx(picture, false);
    fCleared.AssignEx(picture, false);
    Clear(fCleared, Bounds(part.Place.X, part.Place.Y, part.Frame->Width(), part.Frame->Height()));
}

// Only a program that has set the depth asks for fewer colours than the picture has.
static bool LosesColors(const TPXBitmap& picture, int bits) {
    return bits < 8 && picture.PixelFormat() != px1g &&
           (picture.PixelFormat() != px8p || picture.PaletteUsed() > 1 << bits);
}

// The bitmaps don't follow the frames that are copied one after the other, as most of them are never needed.
// Returns False when the user has called off the operation.
bool TWholeFrames::DrawCopied(const TGoesOn& goesOn) {
    if (!fCopied)
        return true;
    const TStoredGIFFrame last = *std::exchange(fCopied, {});
    const int delayTime = fParams.GIF_DelayTime;
    if (!fSources.Draw(last, fBelow, fShown, fParams, goesOn))
        return false;
    fParams.GIF_DelayTime = delayTime;
    if (fBelow.IsEmpty())
        TPXBitmap(fScreen.Width, fScreen.Height, clBlack, 0).SwitchTo(fBelow);
    fCleared.AssignEx(fShown, false);
    Clear(fCleared, Bounds(fParams.GIF_XPos, fParams.GIF_YPos, fParams.Width, fParams.Height));
    fDrawsNothing = false;
    return true;
}

// Whether the last frame can leave behind what the frame is drawn on in its file
bool TWholeFrames::HasGroundFor(const TStoredGIFFrame& frame, const TGoesOn& goesOn) {
    if (fCount == 0)
        return frame.Index == 0; // another one may not cover the screen
    const TPXBitmap* const needed = fSources.GroundOf(frame, goesOn);
    if (!needed)
        return false;
    const TPXBitmap nothing; // left by a whole frame that is cleared
    std::vector<TGifGround> grounds = Grounds();
    if (fBelow.IsEmpty())
        grounds.push_back({ioGIF_DrawBackground, nothing});
    for (const TGifGround& ground : grounds)
        if (PixelsToDraw(ground.Left, *needed) == 0) {
            fChanges.push_back({fCount - 1, ground.Action});
            return true;
        }
    return false;
}

bool TWholeFrames::Copy(const TStoredGIFFrame* frame, const TIOParams& params, const TGoesOn& goesOn) {
    const TGifContent* const content = frame ? fSources.ContentFor(*frame, params, fScreen) : nullptr;
    const bool isNext =
        content && fCopied && fCopied->File == frame->File && fCopied->Index + 1 == frame->Index;
    if (!isNext && (!DrawCopied(goesOn) || !content))
        return false;
    if (!isNext && !HasGroundFor(*frame, goesOn)) {
        fSources.TakeWorkFor(*frame, fScreen);
        return false;
    }
    fAnimation.Copy(*content, frame->Index, params);
    fParams.GIF_DelayTime = params.GIF_DelayTime;
    fCopied = *frame;
    ++fCount;
    return true;
}

void TWholeFrames::Add(TPXImageWrite& frame) {
    constexpr int MostColors = 256;
    TIOParams& params = frame.Params;
    TPoint place{};
    // A frame at a position of its own is a part of the picture.
    const bool isPicture = params.GIF_XPos == 0 && params.GIF_YPos == 0 && !params.GIF_RAWLoad;
    if (isPicture) {
        // A picture that was alone in its file doesn't say what happens to it before the next frame.
        if (params.GIF_Action == ioGIF_None)
            params.GIF_Action = ioGIF_DrawBackground;
        // Wide and upright photographs are centred on each other, as in the transitions between them.
        place = {(fScreen.Width - frame.Bitmap.Width()) / 2, (fScreen.Height - frame.Bitmap.Height()) / 2};
        if (fCount == 0)
            PutOnGIFScreen(frame.Bitmap, fScreen, std::exchange(place, {}));
    }
    TPXBitmap picture(frame.Bitmap);
    picture.SetPixelFormat(px24RGB);
    picture.AlphaChannel(); // created if there is none
    if (isPicture)
        PutOnGIFScreen(picture, fScreen, place);
    const bool isOnWholeScreen = params.GIF_XPos == 0 && params.GIF_YPos == 0;
    const std::vector<TGifGround> grounds = isOnWholeScreen ? Grounds() : std::vector<TGifGround>();

    const TGifGround* hiding = nullptr; // a ground that wouldn't show through the picture
    for (const TGifGround& ground : grounds) {
        if (!PixelsToDraw(ground.Left, picture))
            continue;
        hiding = hiding ? hiding : &ground;
        if (LosesColors(frame.Bitmap, params.BitsPerSample))
            break;
        if (const TGifDifference part = DifferenceWithin(0, ground.Left, picture); part.Error == 0) {
            fChanges.push_back({fCount - 1, ground.Action});
            return AddPart(frame, part, ground.Left, picture);
        }
    }
    const TExactColors few = IndexExactly(picture, MostColors);

    // If the last frame was a part, nothing below it may show through this one.
    if (!fBelow.IsEmpty()) {
        if (hiding)
            fChanges.push_back({fCount - 1, hiding->Action});
        else
            fChanges.push_back(
                {fCount - 1, ioGIF_DrawBackground,
                 EncodeDifference(DifferenceOf(fBelow, fShown, TGifFrameSize::Whole), fParams)});
    }
    params.GIF_XPos += place.X;
    params.GIF_YPos += place.Y;
    fAnimation.Add(frame.Bitmap, params, frame.Progress, frame.Count > 1);
    ++fCount;
    fBelow.FreeImage();
    fShown.FreeImage();
    if (few.Bitmap && few.Colors.size() <= size_t(1) << std::min(params.BitsPerSample, 8))
        picture.SwitchTo(fShown);
}

bool TWholeFrames::Repeat() {
    const bool isPart = !fBelow.IsEmpty();
    if (isPart && !fDrawsNothing)
        return false; // it would be drawn on another ground
    if (isPart)
        fChanges.push_back({fCount - 1, ioGIF_DontRemove});
    fAnimation.RepeatLast();
    ++fCount;
    return true;
}

bool TWholeFrames::Write(TStream& stream, std::optional<int> loopCount) const {
    TMemoryStream file;
    fAnimation.Write(file, loopCount);
    file.SetPosition(0);
    return CopyGIFWithChanges(file, stream, fChanges);
}

}
