// A copy of an animation, whose frames are made when they are needed, whatever becomes of the file.
#pragma once

#include <memory>
#include <optional>

#include "io/doors/gif_composition.h"
#include "params/buffered_streams.h"
#include "platform/files/files.h"

namespace pixolan {

class TStoredGIF {
public:
    // Of what follows in the stream. Raises when there is no room for it.
    explicit TStoredGIF(TStream& stream);

    // As the animation shows it; null when it can't be read. All frames that lie between it and the one that
    // was last asked for have to be drawn, or those from the first one.
    std::unique_ptr<TPXBitmap> Compose(int frame, bool nativePixelFormat);

private:
    TTemporaryFile fFile;
    std::unique_ptr<TPXBufferedReadStream> fBytes;
    TGifBookmark fBookmark;
    std::optional<TGIFComposition> fComposition{std::in_place};
};

}
