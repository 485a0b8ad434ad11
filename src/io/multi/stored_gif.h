// A copy of an animation, whose frames are composed when they are needed, whatever happens to the file
#pragma once

#include <memory>
#include <optional>

#include "io/doors/gif_composition.h"
#include "params/buffered_streams.h"
#include "platform/files/files.h"

namespace pixolan {

class TStoredGIF {
public:
    // Copies the rest of the stream. Raises when there is no space for it.
    explicit TStoredGIF(TStream& stream);

    // Returns the frame as the animation shows it, or null when it can't be read. This has to draw all frames
    // between the last one that was returned and this one, or from the first one on.
    std::unique_ptr<TPXBitmap> Compose(int frame, bool nativePixelFormat);

private:
    TTemporaryFile fFile;
    std::unique_ptr<TPXBufferedReadStream> fBytes;
    TGifBookmark fBookmark;
    std::optional<TGIFComposition> fComposition{std::in_place};
};

}
