/*
 * Copies an animated GIF to a temporary file and composes its frames on demand. The page function
 * describes a frame and returns a maker, which later composes the picture from the same copy. As a
 * frame may cover only part of the screen, composing draws onto the result of the frames before
 * it, and the last composition is kept for the next request. All reading goes through one buffered
 * stream, so each method takes the lock and rewinds before it reads.
 */
#include "io/multi/stored_gif.h"

#include <algorithm>

#include "codecs/gif/gif.h"
#include "foundation/tasks/progress.h"
#include "io/pxmio.h"
#include "params/io_params.h"

namespace pixolan {

TStoredGIF::TStoredGIF(TStream& stream, bool nativePixelFormat) : fNativePixelFormat(nativePixelFormat) {
    fFile.Unlink();
    fFile.CopyFrom(stream, stream.Size() - stream.Position());
    fFile.SetPosition(0);
    fBytes = std::make_unique<TPXBufferedReadStream>(fFile, 65536, false);
}

bool TStoredGIF::Describe(TIOParams& frame) {
    const std::lock_guard locked(fLock);
    TSilentProgress progress;
    int count = 0;
    fBytes->SetPosition(0);
    GifReadStream(*fBytes, nullptr, frame, progress, count, nullptr, &fDescribed);
    // With fewer than two images there is nothing to compose, so the page gets no maker.
    if (progress.HasFailed || count < 2)
        return false;
    // The larger size counts: a frame 120 wide on a screen of 100 gives 120.
    DescribeWholeScreen(
        frame, {std::max(frame.Width, frame.GIF_WinWidth), std::max(frame.Height, frame.GIF_WinHeight)});
    // Colours of other frames may show through.
    frame.BitsPerSample = 8;
    frame.GIF_FlagTranspColor = false;
    return true;
}

bool TStoredGIF::DrawUpTo(int frame, std::optional<TGIFComposition>& drawn, TIOParams& params,
                          const std::function<bool()>& goesOn) {
    // Frames can only be added. With `Index` at 7, asking for 9 draws 8 and 9, asking for 7 reads
    // nothing and leaves `params` alone, and asking for 5 starts over.
    if (!drawn || frame < drawn->Index)
        drawn.emplace();
    TSilentProgress progress;
    while (drawn->Index < frame) {
        if (goesOn && !goesOn()) // not under the lock, as a handler may wait for another thread
            return false;
        // Locked anew for each frame, so other threads can read in between. `Compose` already
        // holds the lock when it calls this, which is why the mutex is recursive.
        const std::lock_guard locked(fLock);
        TPXBitmap next;
        params.SetImageIndex(drawn->Index + 1);
        params.NativePixelFormat = fNativePixelFormat;
        int count = 0;
        // Other calls may have moved the stream since the last frame, so its place can't be relied
        // on. The bookmark belongs to the composition.
        fBytes->SetPosition(0);
        ReadGIFFrame(*fBytes, next, params, progress, count, &drawn->Bookmark);
        if (progress.HasFailed || next.IsEmpty())
            return false;
        drawn->Add(next, params, fBytes->Size());
    }
    return true;
}

std::unique_ptr<TPXBitmap> TStoredGIF::Compose(int frame) {
    const std::lock_guard locked(fLock);
    TIOParams read;
    if (!DrawUpTo(frame, fComposition, read))
        return nullptr;
    auto picture = std::make_unique<TPXBitmap>();
    fComposition->Show(*picture);
    picture->HasAlphaChannel(true); // drops a channel that is opaque everywhere
    return picture;
}

std::optional<TGifContent> TStoredGIF::Content() {
    const std::lock_guard locked(fLock);
    fBytes->SetPosition(0);
    return ReadGIFContent(*fBytes);
}

TPXPagesOfFile GifPagesOf(TPixolanMIO& io, const QString& fileName) try {
    TFileStream stream(fileName, fmOpenRead);
    // A copy would keep another file open, so none is made once handles have reached this height.
    if (stream.Handle() > MostKeptHandle)
        return nullptr;
    const auto file = std::make_shared<TStoredGIF>(stream, io.NativePixelFormat);
    return [=](TIOParams& frame) {
        return file->Describe(frame) ? TStoredGIFFrame{file, frame.ImageIndex()} : TPXPictureMaker();
    };
} catch (const EPlatformError&) {
    return nullptr; // there is no space for a copy
}

}
