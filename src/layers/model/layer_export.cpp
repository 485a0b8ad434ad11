/*
 * Decides how much of a layer an SVG or PDF file can draw by itself, and renders the rest as a
 * picture. ExportOf collects the reasons for a picture; without one it returns an empty result,
 * and the file draws the figure. Otherwise LookOf renders the whole layer or just its shadow.
 * Later steps work on that bitmap: they blend it with the layers below, crop it to the background
 * and adapt its alpha. The table of blend modes decides which modes are left to the file.
 */
#include "layers/model/layer_export.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "bitmap/color_profile/icc.h"
#include "foundation/colors/blending.h"
#include "foundation/colors/compositing.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_merge.h"
#include "layers/model/layer_work.h"

namespace pixolan {

namespace {

constexpr double Sharpness = 3; // the scale at which figures are exported as pictures

// Two equal colours, or a missing one, make a plain fill, which needs no picture.
bool HasGradient(TPXLayer& layer) {
    return layer.SupportsFeature(pxlfFill) && layer.FillColor() != clNone && layer.FillColor2() != clNone &&
           layer.FillColor2() != layer.FillColor() && layer.FillGradient() != gpgNone;
}

bool HasDashes(const TPXLayer& layer) {
    const auto* line = dynamic_cast<const TPXLineLayer*>(&layer);
    const auto* polyline = dynamic_cast<const TPXPolylineLayer*>(&layer);
    return (line && line->LineStyle() != pxgpSolid) || (polyline && polyline->LineStyle() != pxgpSolid);
}

bool HasStyledText(TPXLayer& layer) {
    const auto* text = dynamic_cast<const TPXTextLayer*>(&layer);
    const bool isFormatted = text && text->IsFormatted(); // its letters have their own look
    return layer.Font() && layer.TextStyling().IsStyled() && !isFormatted;
}

// A flip alone is no obstacle. It counts only if the line has a label or a ruler's text.
bool HasMirroredLabel(const TPXLayer& layer) {
    const auto* line = dynamic_cast<const TPXLineLayer*>(&layer);
    return line && (line->IsRuler() || !line->LabelText().isEmpty()) && line->Flip() != fdNone;
}

bool HasCutFrame(TPXLayer& layer) {
    auto* text = dynamic_cast<TPXTextLayer*>(&layer);
    return text && text->HasFrame() && !text->IsFormatted() && text->ShownLines().IsFrameCut;
}

// Whether the layer's figure is one that SVG and PDF can't draw.
bool IsOrnate(TPXLayer& layer) {
    return layer.Kind() == pxlkAngle || // it has an arc
           (layer.Kind() != pxlkImage && (HasGradient(layer) || HasDashes(layer) || HasStyledText(layer) ||
                                          HasMirroredLabel(layer) || HasCutFrame(layer)));
}

// Returns a whole number of at least 1. A picture gets enough pixels to keep its detail: one 3000
// wide, shown at 1200, gives 2.5 and so 3. An enlarged picture stays at 1.
double ScaleFor(const TPXLayer& layer) {
    const double scale = layer.Kind() == pxlkImage
                             ? std::max(std::ceil(double(layer.OriginalWidth()) / layer.Width()), 1.0)
                         : layer.AlphaEdgeFeathering() > 0 ? 1 // thin parts are feathered by their pixels
                                                           : Sharpness;
    // The root is taken because the scale applies to both width and height. If the limit would
    // allow 2.7, the scale is at most 2. A layer that exceeds the limit even at 1 is still
    // rendered at 1.
    const double most = std::sqrt(MostRenderedPixels / (double(layer.Width()) * layer.Height()));
    return std::min(scale, std::max(std::floor(most), 1.0));
}

}

// Used in both directions, for writing and reading. An entry here also means that ExportOf leaves
// this mode to the file instead of blending the pixels itself.
static constexpr std::pair<TPXRenderOperation, TBlendModeName> NamedBlendModes[] = {
    {pxlMul, {"multiply", "Multiply"}},
    {pxlScreen, {"screen", "Screen"}},
    {pxlOverlay, {"overlay", "Overlay"}},
    {pxlHardLight, {"hard-light", "HardLight"}},
    {pxlMIN, {"darken", "Darken"}},
    {pxlMAX, {"lighten", "Lighten"}},
    {pxlSub, {"difference", "Difference"}},
    {pxlExclusion, {"exclusion", "Exclusion"}},
    {pxlColorEdge, {"color-dodge", "ColorDodge"}},
    {pxlColorBurn, {"color-burn", "ColorBurn"}},
    {pxlHue, {"hue", "Hue"}},
    {pxlSaturation, {"saturation", "Saturation"}},
    {pxlColor, {"color", "Color"}},
    {pxlLuminosity, {"luminosity", "Luminosity"}}};

const TBlendModeName* BlendModeName(TPXRenderOperation operation) {
    // The binding has to be a reference: the returned address must point into the static table,
    // not to a copy that ends with the loop.
    for (const auto& [mode, name] : NamedBlendModes)
        if (mode == operation)
            return &name;
    return nullptr;
}

TPXRenderOperation OperationOfSVGBlendMode(QStringView name) {
    for (const auto& [mode, names] : NamedBlendModes)
        if (name == QLatin1String(names.Svg))
            return mode;
    // pxlSoftLight can be read but isn't in the table. On export BlendModeName returns null for
    // it, so ExportOf blends such a layer into its picture if it has others below.
    return name == u"soft-light" ? pxlSoftLight : pxlNormal;
}

void BlendWithStack(TPlacedBitmap& look, const TPXLayer& layer) {
    TPXLayerHost& view = *layer.Owner();
    std::vector<TPXLayer*> below;
    for (int i = 0; i < layer.LayerIndex(); ++i)
        below.push_back(&view.GetLayer(i));
    // Some modes affect every other row, counted from the top of the document. So the merged layers have to
    // cover all of it, even if only this layer reaches the top.
    const TPXRectangle document = view.LayersRect(false, false);
    const auto stack = MergedLayer(nullptr, PairWithMasks(below), true,
                                   {.Cropped = view.LayersCropped(),
                                    .Room = Bounds(document.x, document.y, document.width, document.height)});
    TPXBitmap& bitmap = look.Change();
    const TPXBitmap& lower = *stack->Bitmap();
    // Both places are in document coordinates, and only their overlap is blended. With the look at
    // 40 and the stack at 0, column 0 of the look meets column 40 of the stack.
    const TRect place = stack->LayerRect(), whole = look.Rect(), both = Intersection(whole, place);
    // Without an overlap the width may be negative, which would turn into a huge size. As 0 it
    // leaves the row empty, and the loop doesn't start.
    std::vector<TRGB> blended(size_t(std::max(both.Width(), 0)));
    for (int y = both.Top; y < both.Bottom && !blended.empty(); ++y) {
        TRGB* colors = bitmap.Row<TRGB>(y - whole.Top) + (both.Left - whole.Left);
        std::copy_n(lower.Row<TRGB>(y - place.Top) + (both.Left - place.Left), blended.size(),
                    blended.begin());
        // The row buffer goes in with the colours from below and comes out with the blended ones.
        // The last argument counts rows from the top of the stack, not of the look, for the modes
        // that depend on it.
        BlendRow(colors, blended.data(), int(blended.size()), layer.Operation(), y - place.Top);
        const TPXBitmap* alpha = lower.AlphaChannelOpt();
        const uint8_t* shares = alpha ? alpha->Scanline(y - place.Top) + (both.Left - place.Left) : nullptr;
        // The alpha of the stack sets the share of the blended colour. Without an alpha channel
        // the blended colour is taken as it is.
        for (size_t x = 0; x < blended.size(); ++x)
            colors[x] = shares ? Mixed(colors[x], blended[x], shares[x]) : blended[x];
    }
}

void MakeUpForFading(TPXBitmap& alpha, int transparency) {
    // At 255 there is nothing to make up for, and 0 would be a divisor below.
    if (transparency <= 0 || transparency >= 255)
        return;
    std::array<uint8_t, 256> made;
    // Divides in advance by what the file multiplies with, rounding to the nearest. With a
    // transparency of 128, an alpha of 64 becomes 128, which the file turns back into 64. An alpha
    // of 200 would become 398 and is cut to 255, which ends up as 128, the limit.
    for (int value = 0; value < 256; ++value)
        made[size_t(value)] = uint8_t(std::min((value * 255 + transparency / 2) / transparency, 255));
    for (int y = 0; y < alpha.Height(); ++y) {
        uint8_t* row = alpha.Scanline(y);
        std::transform(row, row + alpha.Width(), row, [&](uint8_t value) { return made[value]; });
    }
}

TLayerExport ExportOf(TPXLayer& layer, bool asPicture) {
    TPXLayerHost* view = layer.Owner();
    const bool isPicture = layer.Kind() == pxlkImage, isUpper = view && layer.LayerIndex() > 0;
    TPXLayer* mask = layer.IsMask() ? nullptr : layer.GetLayerMask();
    const bool blends = isUpper && layer.Operation() != pxlNormal && !BlendModeName(layer.Operation());
    // The lowest layer casts no shadow. The test is for 0 exactly, so a layer outside the stack,
    // with a negative index, can have one.
    const bool castsShadow = layer.SoftShadow.Enabled && layer.LayerIndex() != 0;
    std::optional<TRect> background;
    if (isUpper && IsCropped(layer)) {
        const TRect area = view->GetLayer(0).LayerRect(), covered = CoveredRect(layer);
        const TPXRectangle all = view->LayersRect(false, false);
        // If the page has the size of the background, it crops the layers by itself.
        const bool isPage = area == Bounds(all.x, all.y, all.width, all.height);
        // A layer that lies within the background needs no crop unless it casts a shadow. With a
        // background from 0 to 100, one from 80 to 120 is cropped, as the intersection ends at
        // 100.
        if (!isPage && (castsShadow || Intersection(area, covered) != covered))
            background = area;
    }
    // For such pictures the file's way of applying transparency differs from the view's, so their
    // alpha has to go through MakeUpForFading.
    const bool isSoft = isPicture && layer.Transparency() < 255 && layer.Bitmap()->HasAlphaChannel();
    // A translucent figure fades together with its shadow, which must not show through it.
    const bool isWhole =
        asPicture || isSoft || mask || background || blends || layer.AlphaEdgeFeathering() > 0 ||
        layer.InnerGlow.Enabled || IsOrnate(layer) ||
        (castsShadow && (isPicture || layer.CombinedOpacity() < 1 || layer.FillOpacity() < 1));
    if (!isWhole && !castsShadow)
        return {};
    // Blending and cropping match the bitmap with the document pixel by pixel, so they rule out a
    // larger scale.
    const double scale = blends || background ? 1 : ScaleFor(layer);
    TPlacedBitmap look =
        LookOf(layer, mask, {scale, scale}, {.ShadowOnly = !isWhole, .Colors = DocumentColorsOf(layer)});
    if (const TPXICC* const profile = DocumentProfileOf(layer))
        look.Change().ColorProfile().Assign(*profile);
    // Files use the bitmap's own alpha channel, so a separate one has to be put into it.
    if (look.Alpha() != look->AlphaChannelOpt())
        look.Change();
    if (blends)
        BlendWithStack(look, layer);
    if (background)
        ShowOnly(look.Change(), {look.Rect().Left, look.Rect().Top}, *background);
    // Comes after the crop, so that it works on the alpha that goes into the file.
    if (layer.Transparency() < 255 && look.Alpha())
        MakeUpForFading(*look.Change().AlphaChannel(), layer.Transparency());
    // A picture of the whole layer replaces the figure. If it holds only the shadow, the file
    // still draws the figure over it.
    return {std::move(look), !isWhole};
}

}
