// The colours of a document. Its files have one profile for all layers.
#include "bitmap/color_profile/color_matching.h"
#include "foundation/tasks/questions.h"
#include "io/picture/deep_colors.h"
#include "io/picture/image_index.h"
#include "io/picture/picture_number.h"
#include "layers/model/layer_look.h"
#include "params/io_params.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Brings pictures to the colour profile of the lowest layer, which stands for the whole document.
// `ReadFromElsewhere` reads a file and passes the result to `BringFromElsewhere`, whose overload
// for layers does the same for a layer's own picture. Layer 0 must exist, as its bitmap and
// profile are read without a check.
const TPXBitmap* TPixolanView::BackgroundBelowFile() {
    const TPXBitmap* const background = LayerAt(0).Bitmap();
    return fPXBitmap == background || LayerAt(fLayersCurrent).IsMask() ? nullptr : background;
}

int TPixolanView::ShownPicture() {
    const TPXBitmap* const background = LayerAt(0).Bitmap();
    return background ? PictureNumber(background->Turns()) : 0;
}

void TPixolanView::BringToDocumentColors(TPXBitmap& picture) {
    BringToProfile(picture, DocumentProfileOf(LayerAt(0)));
}

void TPixolanView::BringFromElsewhere(TPXBitmap& picture) {
    pixolan::BringFromElsewhere(picture, DocumentProfileOf(LayerAt(0)));
}

bool TPixolanView::ReadFromElsewhere(const QString& fileName, TPXBitmap& picture, TIOParams& params) {
    const TIndexedFileName file = SplitFileNameAndIndex(fileName);
    const TQuestionsUntilCancelled questions; // the archive of the file is opened twice
    const TQuestionsFor view(*this);
    // Must be set before `Read`, which gets these parameters.
    params.NativePixelFormat = HasDeepColors(file.Name, file.Index.value_or(0));
    // After a failure the picture is neither converted nor to be used.
    if (!picture.Read(fileName, &params))
        return false;
    if (picture.PixelFormat() == px16g)
        picture.SetPixelFormat(px48RGB); // the user may paint on it in colours
    BringFromElsewhere(picture);
    return true;
}

// Null for masks and for layers that aren't pictures, so the caller leaves them unconverted.
static TPXBitmap* PictureOf(TPXLayer& layer) {
    return layer.Kind() == pxlkImage && !layer.IsMask() ? layer.Bitmap() : nullptr;
}

void TPixolanView::BringFromElsewhere(TPXLayer& layer) {
    if (TPXBitmap* const picture = PictureOf(layer))
        BringFromElsewhere(*picture);
}

}
