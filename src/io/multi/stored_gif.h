// A copy of an animation, whose frames are composed when they are needed, whatever happens to the file
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "io/doors/gif_composition.h"
#include "io/multi/multi_formats.h"
#include "params/buffered_streams.h"
#include "platform/files/files.h"

namespace pixolan {

// Lists that have frames of the same file share the copy, and may be used by different threads.
class TStoredGIF {
public:
    // Copies the rest of the stream. Raises when there is no space for it.
    TStoredGIF(TStream& stream, bool nativePixelFormat);

    // Reads the parameters of the frame that `frame` names, as of the whole picture that the animation shows.
    // Returns False when it can't be read.
    bool Describe(TIOParams& frame);
    // Returns the frame as the animation shows it, or null when it can't be read. This has to draw all frames
    // between the last one that was returned and this one, or from the first one on.
    std::unique_ptr<TPXBitmap> Compose(int frame);
    // Draws the frames after the last one in `drawn` up to this one, or all from the first one on. `params`
    // receives the parameters of the last frame alone. Returns False when a frame can't be read, and when
    // `goesOn`, which is called for each frame, returns False.
    bool DrawUpTo(int frame, std::optional<TGIFComposition>& drawn, TIOParams& params,
                  const std::function<bool()>& goesOn = {});
    // Returns the blocks of the file, or nothing when it is damaged.
    std::optional<TGifContent> Content();
    int64_t Size() const { return fBytes->Size(); }

private:
    const bool fNativePixelFormat;
    TTemporaryFile fFile;
    std::unique_ptr<TPXBufferedReadStream> fBytes;
    TGifBookmark fDescribed; // the place after the last frame that was described
    std::optional<TGIFComposition> fComposition;
    std::recursive_mutex fLock;
};

// Makes the picture of a list's entry.
struct TStoredGIFFrame {
    std::shared_ptr<TStoredGIF> File;
    int Index;

    std::unique_ptr<TPXBitmap> operator()(TIOParams&) const { return File->Compose(Index); }
};

// The method `PagesOf` of TPXMultiFormatMethods for GIF
TPXPagesOfFile GifPagesOf(TPixolanMIO& io, const QString& fileName);

}
