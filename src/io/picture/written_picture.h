// Prepares a picture for a file: with metadata that match it, in the shape that the window shows, and in a
// form that the file can hold. Every writer begins with this.
#pragma once

#include <memory>

#include "bitmap/lists/image_info.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/picture_form.h"
#include "foundation/definitions/temporarily.h"

namespace pixolan {

class TWrittenPicture {
public:
    // The metadata in `params` stay as they are fitted here; all other changes to `params` end with the
    // object. `picture` and `params` must outlive it. For `page` see WithInksOfFile.
    TWrittenPicture(TPXBitmap& picture, TIOParams& params, TIOFileType fileType,
                    const TPXPictureMaker& page = {});

    TPXBitmap& Bitmap() { return fForm.Bitmap(); }
    // Returns the parameters with which the bitmap is to be coded.
    TIOParams& Params() { return fParams; }

    struct TSquarePicture {
        TPXBitmap Bitmap;
        TIOParams Params;
    };
    // Returns the picture with square pixels, or null when it has them already or the format needs none.
    static std::unique_ptr<TSquarePicture> SquarePictureFor(TIOFileType fileType, const TPXBitmap& picture,
                                                            TIOParams& params);

private:
    // Null when the picture itself can be written
    const std::unique_ptr<TPXBitmap> fInks;
    const TTemporarily<TIOExifFields> fExif; // of a file of another format
    const std::unique_ptr<TSquarePicture> fSquare;
    TIOParams& fParams;
    TPictureForm fForm;
};

}
