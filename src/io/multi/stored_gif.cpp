#include "io/multi/stored_gif.h"

#include <algorithm>
#include <atomic>

#include "codecs/gif/gif.h"
#include "foundation/tasks/progress.h"
#include "io/pxmio.h"
#include "params/io_params.h"

namespace pixolan {

TStoredGIF::TStoredGIF(TStream& stream) {
    fFile.Unlink();
    fFile.CopyFrom(stream, stream.Size() - stream.Position());
    fFile.SetPosition(0);
    fBytes = std::make_unique<TPXBufferedReadStream>(fFile, 65536, false);
}

bool TStoredGIF::Describe(TIOParams& frame) {
    std::atomic<bool> isAborting = false;
    TProgressRec progress = InitProgressRecNoEvent(isAborting, true);
    int count = 0;
    fBytes->SetPosition(0);
    GifReadStream(*fBytes, nullptr, frame, progress, count, nullptr, &fDescribed);
    if (isAborting || count < 2)
        return false;
    DescribeWholeScreen(
        frame, {std::max(frame.Width, frame.GIF_WinWidth), std::max(frame.Height, frame.GIF_WinHeight)});
    // Colours of other frames may show through.
    frame.BitsPerSample = 8;
    frame.GIF_FlagTranspColor = false;
    return true;
}

std::unique_ptr<TPXBitmap> TStoredGIF::Compose(int frame, bool nativePixelFormat) {
    if (frame < fComposition->Index) {
        fComposition.emplace();
        fBookmark = {};
    }
    std::atomic<bool> isAborting = false;
    TProgressRec progress = InitProgressRecNoEvent(isAborting, true);
    while (fComposition->Index < frame) {
        TPXBitmap next;
        TIOParams params;
        params.SetImageIndex(fComposition->Index + 1);
        params.NativePixelFormat = nativePixelFormat;
        int count = 0;
        fBytes->SetPosition(0);
        ReadGIFFrame(*fBytes, next, params, progress, count, &fBookmark);
        if (isAborting || next.IsEmpty())
            return nullptr;
        fComposition->Add(next, params, fBytes->Size());
    }
    auto picture = std::make_unique<TPXBitmap>();
    fComposition->Show(*picture);
    picture->HasAlphaChannel(true); // drops a channel that is opaque everywhere
    return picture;
}

TPXPagesOfFile GifPagesOf(TPixolanMIO& io, const QString& fileName) try {
    TFileStream stream(fileName, fmOpenRead);
    if (stream.Handle() > MostKeptHandle)
        return nullptr;
    const auto file = std::make_shared<TStoredGIF>(stream);
    return [=, native = io.NativePixelFormat](TIOParams& frame) -> TPXPictureMaker {
        if (!file->Describe(frame))
            return nullptr;
        return [=, index = frame.ImageIndex()](TIOParams&) { return file->Compose(index, native); };
    };
} catch (const EPlatformError&) {
    return nullptr; // there is no space for a copy
}

}
