// The colours of a document. Its files have one profile for all layers.
#include "codecs/color_conversion.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Null stands for sRGB.
const TPXICC* TPixolanView::DocumentProfile() {
    TIOParams* const params = fPixolanIO ? &fPixolanIO->Params() : nullptr;
    return ProfileForDocument(params && params->InputICCProfile_Assigned()
                                  ? &params->InputICCProfile()
                                  : LayerAt(0).Bitmap()->ColorProfileOpt());
}

void TPixolanView::BringToDocumentColors(TPXBitmap& picture) {
    BringToProfile(picture, DocumentProfile());
}

static bool HasColorsOfScreen(const TPXBitmap& picture) {
    return picture.PixelFormat() != pxCMYK && picture.PixelFormat() != pxCIELab;
}

void TPixolanView::BringFromElsewhere(TPXBitmap& picture) {
    const TPXICC* const own = picture.ColorProfileOpt();
    if ((!own || own->RawLen() == 0) && HasColorsOfScreen(picture) && DocumentProfile())
        picture.ColorProfile().Assign_sRGBProfile();
    BringToDocumentColors(picture);
}

static TPXBitmap* PictureOf(TPXLayer& layer) {
    return layer.Kind() == pxlkImage && !layer.IsMask() ? layer.Bitmap() : nullptr;
}

void TPixolanView::BringFromElsewhere(TPXLayer& layer) {
    if (TPXBitmap* const picture = PictureOf(layer))
        BringFromElsewhere(*picture);
}

TControlScope TPixolanView::NamedProfile(TPXLayer& layer) {
    const TPXICC* const profile = DocumentProfile();
    TPXBitmap* const bitmap = PictureOf(layer);
    if (!profile || !bitmap || !HasColorsOfScreen(*bitmap))
        return AtEnd([] {});
    const auto own = std::make_shared<TPXICC>();
    own->Assign(bitmap->ColorProfile());
    bitmap->ColorProfile().Assign(*profile);
    return AtEnd([bitmap, own] { bitmap->ColorProfile().Assign(*own); });
}

}
