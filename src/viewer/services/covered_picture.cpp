#include "viewer/services/covered_picture.h"

#include <algorithm>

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
    const std::optional<TRect> picture = CroppingRect(view.GetLayer(0));
    if (!picture)
        return false;
    constexpr double Opaque = 0.9; // the eye finds nothing behind it
    // Letters are about that high on a page. The line of an arrow hides none.
    const int thickLine = std::max(picture->Width(), picture->Height()) / 100;
    for (int i = 1; i < view.LayersCount(); ++i) {
        const TPXLayer& layer = view.GetLayer(i);
        const bool isFilled =
            layer.Kind() != pxlkLine && layer.FillColor() != clNone && layer.FillOpacity() >= Opaque;
        const bool isThick = layer.Kind() != pxlkImage && layer.Kind() != pxlkText &&
                             layer.BorderColor() != clNone && layer.BorderWidth() >= std::max(thickLine, 4);
        if (layer.Visible() && !layer.IsMask() && layer.CombinedOpacity() >= Opaque &&
            (layer.Kind() == pxlkImage || isFilled || isThick) &&
            !Intersection(layer.LayerRect(), *picture).IsEmpty())
            return true;
    }
    return false;
}

}
