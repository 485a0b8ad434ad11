// What a file gets for a picture: metadata that is true of it, the shape that the window shows, and the form
// that the file can hold. Every writer begins here.
#pragma once

#include <memory>

#include "bitmap/lists/image_info.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/picture_form.h"

namespace pixolan {

class TWrittenPicture {
public:
    // The parameters keep the metadata. All else that they say of the file is theirs as long as the object
    // lives. They and the picture must outlive it. For `page` see WithInksOfFile.
    TWrittenPicture(TPXBitmap& picture, TIOParams& params, TIOFileType fileType,
                    const TPXPictureMaker& page = {});

    TPXBitmap& Bitmap() { return fForm.Bitmap(); }
    // How the bitmap is to be coded.
    TIOParams& Params() { return fParams; }

private:
    struct TSquarePicture {
        TPXBitmap Bitmap;
        TIOParams Params;
    };
    static std::unique_ptr<TSquarePicture> SquarePictureFor(TIOFileType fileType, const TPXBitmap& picture,
                                                            TIOParams& params);

    // Null where the picture itself will do.
    const std::unique_ptr<TPXBitmap> fInks;
    const std::unique_ptr<TSquarePicture> fSquare;
    TIOParams& fParams;
    TPictureForm fForm;
};

}
