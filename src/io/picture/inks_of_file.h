// CMYK files are shown in the colours of the screen. Converting these back doesn't lead to the same inks:
// pure black would be printed with all four. So the inks are read from the file again when the picture is
// saved.
#pragma once

#include <memory>
#include <mutex>

#include "bitmap/lists/image_info.h"
#include "foundation/definitions/file_types.h"
#include "platform/files/streams.h"

namespace pixolan {

class TIOParams;
class TPixolanIO;
class TPXBitmap;

// The file of a picture that is shown without its inks. It stays open, as it may be replaced, moved or
// deleted before the picture is saved.
struct TFileOfInks {
    explicit TFileOfInks(const QString& fileName) : Stream(fileName, fmOpenRead) {}

    TFileStream Stream;
    std::mutex InUse;
};
// Returns null when the file has no inks that the picture lacks, and when too many files are already open.
std::shared_ptr<TFileOfInks> FileOfInks(const QString& fileName, const TPXBitmap& picture,
                                        const TIOParams& params);

// Replaces a picture in screen colours when the file to be written has inks. Pixels that still look as they
// did in the file get their inks from there, even if the picture was turned or cropped.
struct TPictureInInks {
    std::unique_ptr<TPXBitmap> Bitmap; // null when the file has no inks or can't be read any more
    bool IsWhole = false;              // all inks come from the file
};
// `page` reads the picture as it was before it was changed, with its inks. Without it, the file is found
// through the parameters.
TPictureInInks WithInksOfFile(const TPXBitmap& picture, TIOParams& params, TIOFileType fileType,
                              const TPXPictureMaker& page = {});

// Whether the component's picture gets all its inks back when it is saved.
bool KeepsInksOfFile(TPixolanIO& io, TIOFileType fileType);

}
