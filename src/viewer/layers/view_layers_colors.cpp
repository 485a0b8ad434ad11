// The colours of a document. Its files have one profile for all layers.
#include "codecs/color_conversion.h"
#include "foundation/definitions/pixel_formats.h"
#include "io/picture/picture_number.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "viewer/pixolanview.h"

namespace pixolan {

const TPXICC* TPixolanView::DocumentProfile() {
    return ProfileForDocument(fPixolanIO ? &fPixolanIO->Params() : nullptr,
                              LayerAt(0).Bitmap()->ColorProfileOpt());
}

const TPXBitmap* TPixolanView::BackgroundBelowFile() {
    const TPXBitmap* const background = LayerAt(0).Bitmap();
    return fPXBitmap == background || LayerAt(fLayersCurrent).IsMask() ? nullptr : background;
}

int TPixolanView::ShownPicture() {
    const TPXBitmap* const background = LayerAt(0).Bitmap();
    return background ? PictureNumber(background->Turns()) : 0;
}

void TPixolanView::BringToDocumentColors(TPXBitmap& picture) {
    BringToProfile(picture, DocumentProfile());
}

void TPixolanView::BringFromElsewhere(TPXBitmap& picture) {
    pixolan::BringFromElsewhere(picture, DocumentProfile());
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
    if (!profile || !bitmap || !ScreenFormats.Has(bitmap->PixelFormat()))
        return AtEnd([] {});
    const auto own = std::make_shared<TPXICC>();
    own->Assign(bitmap->ColorProfile());
    bitmap->ColorProfile().Assign(*profile);
    return AtEnd([bitmap, own] { bitmap->ColorProfile().Assign(*own); });
}

}
