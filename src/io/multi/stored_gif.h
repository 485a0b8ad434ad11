// A copy of an animation, whose frames are composed when they are needed, whatever happens to the file
#pragma once

#include <memory>
#include <optional>

#include "io/doors/gif_composition.h"
#include "io/multi/multi_formats.h"
#include "params/buffered_streams.h"
#include "platform/files/files.h"

namespace pixolan {

class TStoredGIF {
public:
    // Copies the rest of the stream. Raises when there is no space for it.
    explicit TStoredGIF(TStream& stream);

    // Reads the parameters of the frame that `frame` names, as of the whole picture that the animation shows.
    // Returns False when it can't be read.
    bool Describe(TIOParams& frame);
    // Returns the frame as the animation shows it, or null when it can't be read. This has to draw all frames
    // between the last one that was returned and this one, or from the first one on.
    std::unique_ptr<TPXBitmap> Compose(int frame, bool nativePixelFormat);

private:
    TTemporaryFile fFile;
    std::unique_ptr<TPXBufferedReadStream> fBytes;
    TGifBookmark fBookmark;
    TGifBookmark fDescribed; // the place behind the last frame that was described
    std::optional<TGIFComposition> fComposition{std::in_place};
};

// The method `PagesOf` of TPXMultiFormatMethods for GIF
TPXPagesOfFile GifPagesOf(TPixolanMIO& io, const QString& fileName);

}
