#include "viewer/services/covered_picture.h"

#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "io/editing/way_back.h"
#include "layers/model/layer_look.h"
#include "viewer/pixolanview.h"

namespace pixolan {

TAboutLayers& AboutLayers(TPixolanView& view) {
    struct TAbout : QObject {
        using QObject::QObject;
        TAboutLayers Said;
    };
    for (QObject* child : view.children())
        if (auto* about = dynamic_cast<TAbout*>(child))
            return about->Said;
    return (new TAbout(&view))->Said;
}

TKeptLayers LayersSavedIn(const QString& fileName, TPixolanView& view) {
    return fileName == AboutLayers(view).FlatFile ? TKeptLayers::None : LayersKeptIn(fileName);
}

bool HidesPartOfPicture(TPixolanView& view) {
    TPXLayer& background = view.GetLayer(0);
    const std::optional<TRect> place = CroppingRect(background);
    return place && HidesPartOf(*background.Bitmap(), *place, view);
}

bool HidesPartOf(const TPXBitmap& picture, const TRect& place, TPixolanView& view) {
    if (picture.IsBlank()) // such as the sheet below a drawing
        return false;
    // There is nothing to hide in such a part. It excludes its right column and bottom row.
    const auto hasOneColor = [&](const TRect& part) {
        return picture.IsSize(place.Width(), place.Height()) &&
               TPXBitmap(picture, {part.Left, part.Top, part.Right - 1, part.Bottom - 1}).IsBlank();
    };
    constexpr double Opaque = 0.9; // nothing can be seen behind it
    // Letters are about that high on a page. A thinner line, such as that of an arrow, hides none.
    const int thickLine = std::max(place.Width(), place.Height()) / 100;
    for (int i = 1; i < view.LayersCount(); ++i) {
        const TPXLayer& layer = view.GetLayer(i);
        const bool isFilled =
            layer.Kind() != pxlkLine && layer.FillColor() != clNone && layer.FillOpacity() >= Opaque;
        const bool isThick = layer.Kind() != pxlkImage && layer.Kind() != pxlkText &&
                             layer.BorderColor() != clNone && layer.BorderWidth() >= std::max(thickLine, 4);
        TRect covered = Intersection(layer.LayerRect(), place);
        covered.Offset(-place.Left, -place.Top);
        if (layer.Visible() && !layer.IsMask() && layer.CombinedOpacity() >= Opaque &&
            (layer.Kind() == pxlkImage || isFilled || isThick) && !covered.IsEmpty() && !hasOneColor(covered))
            return true;
    }
    return false;
}

}
