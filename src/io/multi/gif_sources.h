// Finds out what frames of GIF files draw, and on which ground, so that they can be copied as they are stored
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "io/multi/stored_gif.h"
#include "platform/budget.h"

namespace pixolan {

class TGifSources {
public:
    using TGoesOn = std::function<bool()>; // returns False when the user has called off the operation

    // Returns the blocks of the frame's file. Null when they can't be copied onto this screen, or when
    // `params` ask for another form of the frame.
    const TGifContent* ContentFor(const TStoredGIFFrame& frame, const TIOParams& params, TSize screen);
    // Returns what the frame is drawn on in its file, valid until the next call. Null when it can't be read,
    // and for a frame before the last one: frames in another order would have to be drawn from the first one
    // on, again and again.
    const TPXBitmap* GroundOf(const TStoredGIFFrame& frame, const TGoesOn& goesOn);
    // Draws the frame. `below` receives what it is drawn on, and is empty for the first one; `params` receive
    // its place. Returns False when the operation was called off. Raises EImageDataError for a damaged file.
    bool Draw(const TStoredGIFFrame& frame, TPXBitmap& below, TPXBitmap& shown, TIOParams& params,
              const TGoesOn& goesOn);
    // Must be called before a frame is composed and coded anew because another one was changed. Raises
    // EPlatformError when that would be too much work for a file of its size.
    void TakeWorkFor(const TStoredGIFFrame& frame, TSize screen);

private:
    struct TSource {
        std::optional<TWorkBudget> Work;
        std::optional<TGifContent> Content;
        std::optional<TGIFComposition> Drawn;
    };
    std::map<std::shared_ptr<TStoredGIF>, TSource> fSources;
};

}
