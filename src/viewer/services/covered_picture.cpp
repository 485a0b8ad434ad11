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

THidingLayers HidingLayers(TPixolanView& view) {
    TPXLayer& background = view.GetLayer(0);
    const std::optional<TRect> place = CroppingRect(background);
    return place ? HidingLayers(*background.Bitmap(), *place, view) : THidingLayers();
}

static bool HasOneColor(const TPXBitmap& picture) {
    return picture.IsBlank() && (!picture.HasAlphaChannel() || picture.AlphaChannelOpt()->IsBlank());
}

// The part excludes its right column and bottom row.
static bool HasOneColor(const TPXBitmap& picture, const TRect& part) {
    constexpr int Step = 16; // photographs differ within a few rows, so they needn't be copied
    bool hasOne = true;
    for (int top = part.Top; hasOne && !part.IsEmpty() && top < part.Bottom; top += Step) {
        const int last = std::min(top + Step, part.Bottom - 1); // the next step begins with this row
        hasOne = HasOneColor(TPXBitmap(picture, {part.Left, top, part.Right - 1, last}));
    }
    return hasOne;
}

// Whether the edge of the picture cuts off something of a text or a pasted picture.
static bool IsCutOff(TPXLayer& layer, const TRect& picture, int letterHeight) {
    if (!IsCropped(layer) || (layer.Kind() != pxlkImage && layer.Kind() != pxlkText))
        return false;
    const TRect whole = DrawnRect(layer),
                kept = Intersection(whole, {picture.Left - letterHeight, picture.Top - letterHeight,
                                            picture.Right + letterHeight, picture.Bottom + letterHeight});
    if (kept == whole || layer.Kind() == pxlkText || layer.Rotate() != 0 || layer.Flip() != fdNone)
        return kept != whole;
    // An empty margin may lie beyond the edge.
    const TPXBitmap& bitmap = *layer.Bitmap();
    const int width = bitmap.Width(), height = bitmap.Height();
    const auto column = [&](int x) { return int(int64_t(x - whole.Left) * width / whole.Width()); };
    const auto row = [&](int y) { return int(int64_t(y - whole.Top) * height / whole.Height()); };
    if (kept.IsEmpty())
        return !HasOneColor(bitmap, {0, 0, width, height});
    return !HasOneColor(bitmap, {0, 0, width, row(kept.Top)}) ||
           !HasOneColor(bitmap, {0, row(kept.Bottom), width, height}) ||
           !HasOneColor(bitmap, {0, 0, column(kept.Left), height}) ||
           !HasOneColor(bitmap, {column(kept.Right), 0, width, height});
}

THidingLayers HidingLayers(const TPXBitmap& picture, const TRect& place, TPixolanView& view) {
    const bool isBlank = HasOneColor(picture); // such as the sheet below a drawing
    constexpr double Opaque = 0.9;             // nothing can be seen behind it
    // Letters are about that high on a page. A thinner line, such as that of an arrow, hides none.
    const int letterHeight = std::max(std::max(place.Width(), place.Height()) / 100, 4);
    const auto covers = [&](const TPXLayer& layer) {
        const bool isFilled =
            layer.Kind() != pxlkLine && layer.FillColor() != clNone && layer.FillOpacity() >= Opaque;
        const bool isThick = layer.Kind() != pxlkImage && layer.Kind() != pxlkText &&
                             layer.BorderColor() != clNone && layer.BorderWidth() >= letterHeight;
        TRect covered = Intersection(layer.LayerRect(), place);
        covered.Offset(-place.Left, -place.Top);
        return layer.CombinedOpacity() >= Opaque && (layer.Kind() == pxlkImage || isFilled || isThick) &&
               !covered.IsEmpty() &&
               !(picture.IsSize(place.Width(), place.Height()) && HasOneColor(picture, covered));
    };
    THidingLayers hiding;
    for (int i = 1; i < view.LayersCount(); ++i) {
        TPXLayer& layer = view.GetLayer(i);
        if (layer.Visible() && !layer.IsMask() &&
            ((!isBlank && covers(layer)) || IsCutOff(layer, place, letterHeight)))
            hiding.emplace_back(layer.Guid(), TSize{place.Width(), place.Height()});
    }
    return hiding;
}

bool HidesMore(const THidingLayers& hiding, const THidingLayers& known) {
    return std::ranges::any_of(hiding, [&](const auto& each) { return !std::ranges::count(known, each); });
}

}
