// CMYK files are shown in colors of the screen. No way leads from these back to the same inks: pure black
// would be printed with all four.
#pragma once

#include <memory>
#include <mutex>

#include "bitmap/lists/image_info.h"
#include "foundation/definitions/file_types.h"
#include "platform/files/streams.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// That of a picture which is shown without its inks stays open: it may be replaced, moved or deleted before
// the picture is saved.
struct TFileOfInks {
    explicit TFileOfInks(const QString& fileName) : Stream(fileName, fmOpenRead) {}

    TFileStream Stream;
    std::mutex InUse;
};
// Null where the picture has all that the file has, and where too many are open already.
std::shared_ptr<TFileOfInks> FileOfInks(const QString& fileName, const TPXBitmap& picture,
                                        const TIOParams& params);

// In place of a picture in colors of the screen, for a file that is to have inks. Each pixel has those of the
// file that it was read from, wherever it still looks the same, also when the picture was turned or cropped.
struct TPictureInInks {
    std::unique_ptr<TPXBitmap> Bitmap; // null where the file has none, or can't be read any more
    bool IsWhole = false;              // all of them are the file's
};
// `page` reads what the picture was before it was changed, with its inks. Without that, the parameters tell
// its file.
TPictureInInks WithInksOfFile(const TPXBitmap& picture, TIOParams& params, TIOFileType fileType,
                              const TPXPictureMaker& page = {});

}
