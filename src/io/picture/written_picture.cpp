#include "io/picture/written_picture.h"

#include "codecs/repeated_texts.h"
#include "io/picture/inks_of_file.h"
#include "io/picture/picture_metadata.h"
#include "io/picture/square_pixels.h"
#include "params/exif/resolution_unit.h"

namespace pixolan {

std::unique_ptr<TWrittenPicture::TSquarePicture>
TWrittenPicture::SquarePictureFor(TIOFileType fileType, const TPXBitmap& picture, TIOParams& params) {
    const double pixelHeight = params.PixelHeightOnScreen();
    if (pixelHeight == 1 || picture.IsEmpty() || !FormatRow(fileType).Is(ftSquarePixels))
        return nullptr;
    auto square = std::make_unique<TSquarePicture>();
    square->Bitmap.Assign(picture);
    square->Params.Assign(params);
    EnlargeToSquarePixels(square->Bitmap, pixelHeight);
    square->Params.SetDpi(std::max(params.DpiX(), params.DpiY()));
    if (params.EXIF_ResolutionUnit == ruNone) // then the resolution only tells the shape of the pixels
        square->Params.EXIF_ResolutionUnit = ruNone;
    FitMetadataToPicture(square->Params, square->Bitmap);
    return square;
}

// Fits the metadata to the picture, and returns the EXIF fields for the file.
static TIOExifFields FittedExif(TIOParams& params, TPXBitmap& picture, TIOFileType fileType) {
    FitMetadataToPicture(params, picture);
    if (params.FileTypeAsRead() == fileType)
        return params;
    // Some files have one resolution in their EXIF data and another elsewhere, and programs differ in which
    // one they use. A file of another type gets only the resolution of the picture.
    if (params.EXIF_ResolutionUnit == ruInch)
        params.PutDpiIntoExif();
    return ExifForOtherFormat(params);
}

TWrittenPicture::TWrittenPicture(TPXBitmap& picture, TIOParams& params, TIOFileType fileType,
                                 const TPXPictureMaker& page)
    : fInks(WithInksOfFile(picture, params, fileType, page).Bitmap),
      fExif(params, FittedExif(params, picture, fileType), params.FileTypeAsRead() != fileType),
      fSquare(SquarePictureFor(fileType, picture, params)), fParams(fSquare ? fSquare->Params : params),
      fForm(fSquare ? fSquare->Bitmap
            : fInks ? *fInks
                    : picture,
            fParams, fileType) {}

}
