// Changing single frames of a GIF file.
#include "codecs/gif/gif.h"
#include "codecs/rewriting.h"
#include "io/doors/door.h"
#include "io/formats/file_formats.h"

namespace pixolan {

// Puts the picture in as frame GIF_ImageIndex, before the old one or in its place. The result is an
// animation that repeats for ever, on a screen that has room for the frame.
static int PutFrame(TPixolanIO& io, const QString& fileName, bool replaces) {
    int frames = 0;
    const bool isDone = io.RunWork(pxftBeforeOther, [&] {
        TIOParams& params = io.Params();
        TPXBitmap& bitmap = *io.PXBitmap();
        params.GIF_WinWidth = std::max(params.GIF_WinWidth, params.GIF_XPos + bitmap.Width());
        params.GIF_WinHeight = std::max(params.GIF_WinHeight, params.GIF_YPos + bitmap.Height());
        if (!RewriteFile(fileName, [&](TStream& source, TStream& target) {
                TMemoryStream work;
                if (!CopyGIFWithoutFrame(source, work, replaces ? params.GIF_ImageIndex() : -1))
                    return false;
                TProgressRec progress = io.ProgressRecord();
                work.SetPosition(0);
                frames = GifInsertFrameStream(work, bitmap, params, progress);
                work.SetPosition(0);
                return frames > 0 &&
                       CopyGIFWithLoop(work, target, 0, params.GIF_WinWidth, params.GIF_WinHeight);
            }))
            io.SetAborting(true);
    });
    return isDone ? frames : 0;
}

int TPixolanIO::InsertToFileGIF(const QString& fileName) {
    CheckBitmapAvailable(true);
    return QueuedSave([=, this] { InsertToFileGIF(fileName); }) ? -1 : PutFrame(*this, fileName, false);
}

int TPixolanIO::ReplaceFileGIF(const QString& fileName) {
    CheckBitmapAvailable(true);
    return QueuedSave([=, this] { ReplaceFileGIF(fileName); }) ? -1 : PutFrame(*this, fileName, true);
}

bool DeleteGIFFrameFromFile(const QString& fileName, int index) {
    return RewriteFile(fileName, [&](TStream& source, TStream& target) {
        return CopyGIFWithoutFrame(source, target, index).has_value();
    });
}

}
