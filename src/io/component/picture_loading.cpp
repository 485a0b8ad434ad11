// How a new picture takes the place of the component's: read aside, and put in when there is one.
#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "io/background/hand_over.h"
#include "io/component/operation.h"
#include "io/component/picture_metadata.h"
#include "io/pixolanio.h"

namespace pixolan {

// A TBitmap holds none of the deeper formats.
static bool FitsSurface(TPXPixelFormat format) {
    return TPXPixelFormats{px1g, px8p, px8g, px24RGB, px32RGB}.Has(format);
}

// The bitmap keeps its place, its layout and its settings; all that describes pixels comes with the picture.
void TPixolanIO::TakeOver(TPXBitmap& picture) {
    TPXBitmap& bitmap = *fPXBitmap;
    // The picture would lie behind the pages.
    if (TPXAttachedPdfViewer* document = fPixolanView ? fPixolanView->AttachedPdfViewer() : nullptr)
        document->Close();
    if (IPXEffectsChain* chain = bitmap.EnabledEffectsChain())
        chain->Reset(true);
    if (bitmap.EncapsulatedFromTBitmap() && !FitsSurface(picture.PixelFormat()))
        picture.SetPixelFormat(picture.PixelFormat() == px16g ? px8g : px24RGB);
    if (bitmap.Location() != pxTBitmap) {
        picture.SetOrigin(bitmap.Origin());
        picture.SetBitAlignment(bitmap.BitAlignment());
    }
    std::unique_ptr<TPXBitmap> alpha = picture.DetachAlphaChannel();
    const TPXAlphaLocation alphaLocation = picture.AlphaLocation();
    const bool isCallersMemory = bitmap.EncapsulatedFromMemory() && picture.PixelFormat() != px8p &&
                                 bitmap.IsSize(picture.Width(), picture.Height(), picture.PixelFormat());
    bitmap.ReplaceAlphaChannel(nullptr);
    if (isCallersMemory)
        picture.CopyRectTo(bitmap, 0, 0, 0, 0, picture.Width(), picture.Height());
    else
        bitmap.TakePixels(picture);
    bitmap.SetAlphaLocation(alphaLocation);
    bitmap.SetPaletteUsed(picture.PaletteUsed());
    bitmap.SetBlackValue(picture.BlackValue());
    bitmap.SetWhiteValue(picture.WhiteValue());
    if (picture.ColorProfileOpt() || bitmap.ColorProfileOpt())
        bitmap.ColorProfile().Assign(picture.ColorProfile());
    bitmap.ReplaceAlphaChannel(fBitmap ? nullptr : std::move(alpha));
    bitmap.SetModified(picture.Modified());
}

bool TPixolanIO::ReplacePicture(const std::function<void(TPXBitmap& picture)>& make) {
    const bool forView = CalledFromWorkerThread() && fPixolanView;
    const TTemporarily loading(fLoading, true, IsGuiThread());
    TIOParams& params = Params();
    TIOParams before;
    before.Assign(params);
    auto picture = std::make_unique<TPXBitmap>();
    picture->SetMinFileSize(fPXBitmap->MinFileSize());
    try {
        const TTemporarily worked(fWorkerBitmap, picture.get(), forView);
        make(*picture);
    } catch (...) {
        params.Assign(before);
        throw;
    }
    // A medical report has tags and no pixels.
    const bool isReport = params.FileType == ioDICOM && !params.DICOM_ContainsImage && !Aborting();
    // Who has called a load off does not want to see its first rows.
    if ((picture->IsEmpty() && !isReport) || (forView && fOperation->StopRequested())) {
        params.Assign(before);
        SetAborting(true);
        return false;
    }
    if (forView)
        fHandOver->PostPicture(std::move(picture));
    else
        TakeOver(*picture);
    Update();
    return true;
}

bool TPixolanIO::LoadPicture(const QString& fileName, TIOFileType fileType,
                             const std::function<void(TPXBitmap& picture)>& read) {
    return RunWork(pxftBeforeLoad, [&] {
        const bool replaced = ReplacePicture([&](TPXBitmap& picture) {
            Params().ReadFrom(fileName, fileType, [&] { read(picture); });
            TurnUprightAsWanted(Params(), picture);
            TieMetadataToPicture(Params(), picture);
            picture.SetModified(false);
        });
        if (!replaced)
            return;
        PictureSource = {fileName, Params().ImageIndex()};
        ClearModified(false);
    });
}

}
