// Frames of an animation, each as it is seen, back into a file. Behind the first one they draw only what they
// change, unless that would cost colours.
#pragma once

#include <optional>
#include <vector>

#include "io/doors/gif_difference.h"
#include "params/io_params.h"

namespace pixolan {

struct TPXImageWrite;

class TWholeFrames {
public:
    explicit TWholeFrames(TSize screen) : fScreen(screen) {}

    void Add(TPXImageWrite& frame);
    // The last one once more. False where that has to be added like any other.
    bool Repeat(int index);
    // `loopCount` as for TGifAnimation. False when it can't be done.
    bool Write(TStream& stream, std::optional<int> loopCount) const;

private:
    std::vector<TGifGround> Grounds() const;
    void AddPart(TPXImageWrite& frame, const TGifDifference& part, const TPXBitmap& ground,
                 const TPXBitmap& picture);

    const TSize fScreen; // has room for all of them
    TGifAnimation fAnimation;
    std::vector<TGifFrameChange> fChanges; // that others behind them have asked for
    TPXBitmap fShown;                      // what the last frame shows; empty where it has lost colours
    // Where it draws only a part: what that lies on, what is left when it is cleared, and its own parameters.
    TPXBitmap fBelow;
    TPXBitmap fCleared;
    TIOParams fParams;
    bool fDrawsNothing = false; // since nothing has changed
};

}
