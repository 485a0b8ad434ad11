#include "viewer/services/covered_picture.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/rectangles.h"
#include "io/editing/way_back.h"
#include "io/formats/file_formats.h"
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
    const TRect all = RectangleToRect(view.LayersRect(false, false)); // counts if there is no picture below
    return HidingLayers(*background.Bitmap(), CroppingRect(background).value_or(all), view);
}

static bool HasOneColor(const TPXBitmap& picture) {
    return picture.IsBlank() && (!picture.HasAlphaChannel() || picture.AlphaChannelOpt()->IsBlank());
}

// The part excludes its right column and bottom row.
static bool HasOneColor(const TPXBitmap& picture, const TRect& part) {
    constexpr int Step = 16; // photographs differ within a few rows, so they needn't be copied
    for (int top = part.Top; !part.IsEmpty() && top < part.Bottom; top += Step) {
        const int last = std::min(top + Step, part.Bottom - 1); // the next step begins with this row
        if (!HasOneColor(TPXBitmap(picture, {part.Left, top, part.Right - 1, last})))
            return false;
    }
    return true;
}

// Returns the part of the view's picture in which a text or a pasted picture lies, without its plain margins.
static TRect ContentRect(TPXLayer& layer) {
    const TRect whole = DrawnRect(layer);
    if (layer.Kind() == pxlkText || layer.Rotate() != 0 || layer.Flip() != fdNone)
        return whole;
    const TPXBitmap& bitmap = *layer.Bitmap();
    const int width = bitmap.Width(), height = bitmap.Height();
    constexpr int Step = 8; // each strip also has a row or column of the next one, to compare their colors
    int left = 0, top = 0, right = width, bottom = height;
    while (top < bottom && HasOneColor(bitmap, {0, top, width, std::min(top + Step + 1, bottom)}))
        top += Step;
    while (top < bottom && HasOneColor(bitmap, {0, std::max(bottom - Step - 1, top), width, bottom}))
        bottom -= Step;
    if (top >= bottom)
        return {};
    while (left < right && HasOneColor(bitmap, {left, top, std::min(left + Step + 1, right), bottom}))
        left += Step;
    while (left < right && HasOneColor(bitmap, {std::max(right - Step - 1, left), top, right, bottom}))
        right -= Step;
    const double columns = double(whole.Width()) / width, rows = double(whole.Height()) / height;
    return {whole.Left + int(left * columns), whole.Top + int(top * rows),
            whole.Left + int(std::ceil(right * columns)), whole.Top + int(std::ceil(bottom * rows))};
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
        return layer.CombinedOpacity() >= Opaque && (layer.Kind() == pxlkImage || isFilled || isThick);
    };
    const auto hidesPicture = [&](TRect covered) {
        covered.Offset(-place.Left, -place.Top);
        return !isBlank && !(picture.IsSize(place.Width(), place.Height()) && HasOneColor(picture, covered));
    };
    std::vector<TRect> below; // texts and pasted pictures
    const auto hidesLayer = [&](const TRect& covered) {
        return std::ranges::any_of(below,
                                   [&](const TRect& each) { return !Intersection(each, covered).IsEmpty(); });
    };
    const TRect kept = Inflated(place, letterHeight);
    THidingLayers hiding;
    for (int i = 1; i < view.LayersCount(); ++i) {
        TPXLayer& layer = view.GetLayer(i);
        if (!layer.Visible() || layer.IsMask())
            continue;
        const TRect covered = Intersection(layer.LayerRect(), place);
        const TRect content =
            layer.Kind() == pxlkImage || layer.Kind() == pxlkText ? ContentRect(layer) : TRect();
        const bool isCutOff =
            !content.IsEmpty() && IsCropped(layer) && Intersection(content, kept) != content;
        if (isCutOff ||
            (covers(layer) && !covered.IsEmpty() && (hidesPicture(covered) || hidesLayer(covered))))
            hiding.push_back({layer.Guid(), layer.Kind() == pxlkImage,
                              isCutOff ? TSize{place.Width(), place.Height()} : TSize()});
        below.push_back(content);
    }
    return hiding;
}

bool HidesMore(const THidingLayers& hiding, const TAboutLayers& about) {
    const bool mayHideName = GetFileTypeByFileName(about.CoveredFile) == ioPDF;
    return std::ranges::any_of(hiding, [&](const THidingLayer& each) {
        const bool isOfCollage = about.Collage && (each.IsPicture || !mayHideName) &&
                                 (each.CroppedBy == TSize() || each.CroppedBy == about.Collage);
        return !isOfCollage && !std::ranges::count(about.Known, each);
    });
}

}
