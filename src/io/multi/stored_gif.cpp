#include "io/multi/stored_gif.h"

#include <atomic>

#include "foundation/tasks/progress.h"
#include "params/io_params.h"

namespace pixolan {

TStoredGIF::TStoredGIF(TStream& stream) {
    fFile.Unlink();
    fFile.CopyFrom(stream, stream.Size() - stream.Position());
    fFile.SetPosition(0);
    fBytes = std::make_unique<TPXBufferedReadStream>(fFile, 65536, false);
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

}
