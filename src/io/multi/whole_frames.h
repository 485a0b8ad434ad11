// Writes an animation from frames that show its whole picture. Frames after the first one only draw what has
// changed, unless that would cost colours.
#pragma once

#include <optional>
#include <vector>

#include "io/doors/gif_difference.h"
#include "io/multi/gif_sources.h"
#include "params/io_params.h"

namespace pixolan {

struct TPXImageWrite;

class TWholeFrames {
public:
    explicit TWholeFrames(TSize screen) : fScreen(screen) {}

    using TGoesOn = TGifSources::TGoesOn;
    // Adds an unchanged frame of a file as it is stored there, with the time that `params` tell. Returns
    // False when it would look different here, so that it must be added like any other. Must also be called
    // before other pictures are added, with null.
    bool Copy(const TStoredGIFFrame* frame, const TIOParams& params, const TGoesOn& goesOn);
    void Add(TPXImageWrite& frame);
    // Adds the last frame once more. Returns False when it must be added like any other.
    bool Repeat();
    // See TGifAnimation for `loopCount`. Returns False on failure.
    bool Write(TStream& stream, std::optional<int> loopCount) const;

private:
    std::vector<TGifGround> Grounds() const;
    bool DrawCopied(const TGoesOn& goesOn);
    bool HasGroundFor(const TStoredGIFFrame& frame, const TGoesOn& goesOn);
    void AddPart(TPXImageWrite& frame, const TGifDifference& part, const TPXBitmap& ground,
                 const TPXBitmap& picture);

    const TSize fScreen; // has room for all frames
    TGifAnimation fAnimation;
    int fCount = 0; // of frames
    TGifSources fSources;
    std::optional<TStoredGIFFrame> fCopied; // the last frame, if the bitmaps below don't show it yet
    std::vector<TGifFrameChange> fChanges;  // needed by the frames that follow
    TPXBitmap fShown;                       // what the last frame shows; empty if it has lost colours
    // If the last frame draws only a part: what lies below it, what is left when it is cleared, and its
    // parameters
    TPXBitmap fBelow;
    TPXBitmap fCleared;
    TIOParams fParams;
    bool fDrawsNothing = false; // as nothing has changed
};

}
