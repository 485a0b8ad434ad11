// Paints a layer into the view's back buffer. Its look is rendered, kept if possible, and blended with what
// is there.
#include <algorithm>
#include <cmath>

#include <QHashFunctions>
#include <QScopeGuard>

#include "bitmap/canvas/drawing_styles.h"
#include "bitmap/pixels/pixel_hash.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_look.h"
#include "layers/model/layer_work.h"
#include "layers/pxxLayers.h"
#include "platform/controls/cursors.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

namespace {

// Brings a layer's look to the screen in three stages. PaintLook decides whether a kept look fits,
// a new one must be rendered, or the layer's own bitmap will do. LookOptionsFor and WorkingScale
// determine how a look is rendered, and LookOriginOf combines their results into the key by which
// kept looks are compared. LayDown then places the look on the screen, clips it to the picture
// where needed and blends it. These steps share fClientAreaBox, which PaintLook must update first,
// since the scale and the visible part are computed from it.
constexpr double EffectsZoomLimit = 500; // percent; above, shadows are as large as the screen

// Returns the number of pixels in a few windows, which is quickly drawn.
double FewPixels(const TPXBitmap& dest) {
    // A window of 800 x 600 gives 1.92 million for four windows, so the least of 4 million counts;
    // one of 1920 x 1080 gives about 8.3 million.
    constexpr double leastPixels = 4e6, destinations = 4;
    return std::min(std::max(leastPixels, destinations * dest.Width() * dest.Height()), MostRenderedPixels);
}

// Returns the most pixels for a figure that is drawn as a whole: a few windows, or no more than the picture
// under it has.
double PixelBudget(const TPXLayer& figure, const TPXLayer& picture, const TPXBitmap& dest) {
    // With a window of 1920 x 1080, a figure of 100 million pixels over a picture of 24 million
    // gets 24 million, unless MostRenderedPixels is lower. The outer maximum keeps small figures
    // sharp when zoomed in.
    return std::max(FewPixels(dest), std::min({double(figure.Width()) * figure.Height(),
                                               double(picture.OriginalWidth()) * picture.OriginalHeight(),
                                               MostRenderedPixels}));
}

// A hash of the pixels and of the settings for showing them.
size_t HashOfShown(const TPXBitmap* bitmap) {
    if (!bitmap)
        return 0;
    const TPXArrayOfTRGB& map = bitmap->ColorMap();
    // The colour map, contrast, levels and channel offsets are included because they change what
    // is seen while the stored pixels stay the same.
    return qHashMulti(HashOfPicture(*bitmap), qHashBits(map.data(), map.size() * sizeof(TRGB)),
                      bitmap->Contrast(), bitmap->BlackValue(), bitmap->WhiteValue(),
                      bitmap->GetChannelOffset(pxcRed), bitmap->GetChannelOffset(pxcGreen),
                      bitmap->GetChannelOffset(pxcBlue));
}

// Returns the place of the whole bitmap if the layer covers `box` of the screen.
TPXRectangle PlaceOnScreen(const TPlacedBitmap& look, const TRect& box, const TPXLayerHost& view) {
    // Own is the part of the bitmap that fills the box; a shadow, for example, lies outside it. If
    // Own spans columns 10 to 110 of a bitmap 120 wide and the box is 200 wide at 50, the scale is
    // 2, and the whole bitmap goes to 30 with a width of 240.
    const TRect& own = look.Own;
    const double scaleX = double(box.Width()) / own.Width();
    const double scaleY = double(box.Height()) / own.Height();
    TPXRectangle place{box.Left - RoundCoordinate(own.Left * scaleX),
                       box.Top - RoundCoordinate(own.Top * scaleY), RoundCoordinate(look->Width() * scaleX),
                       RoundCoordinate(look->Height() * scaleY)};
    // Small layers aren't stretched by a single pixel.
    const auto settle = [](int& shown, int stored, double zoom) {
        // At 80 % zoom, a look of 4 pixels that would be shown with 3 is shown with 4.
        if (std::abs(shown - stored) <= 1 && shown < 5 && zoom < 100)
            shown = stored;
    };
    settle(place.width, look->Width(), view.ZoomX());
    settle(place.height, look->Height(), view.ZoomY());
    return place;
}

// Renders the layer, with a waiting cursor for a large picture.
TPlacedBitmap LookToKeep(TPXLayer& layer, TPXLayer* mask, const TLookOrigin& origin) {
    constexpr double large = 50e6; // pixels, which take up to half a second
    // The guard stores the cursor before it can change and restores it on every way out, also when
    // rendering throws.
    const QScopeGuard ready([before = ScreenCursor()] { SetScreenCursor(before); });
    if (PartToDraw(layer, origin.Scale, origin.Options).Area() >= large &&
        !layer.Owner()->IsLayerTransforming())
        SetScreenCursor(crHourGlass);
    TPlacedBitmap look = LookOf(layer, mask, origin.Scale, origin.Options);
    if (look->IsVirtual())
        look.Change(); // otherwise each painting would compute it again
    return look;
}

// Without a filter, a black and white drawing that is shown reduced would lose its thin lines. The mean of
// single bits takes hardly longer.
TResampleFilter FilterFor(const TPXBitmap& shown, const TPXRectangle& place, TResampleFilter asked) {
    // Only a request for no filter is replaced, and only if both sides shrink; a filter chosen by
    // the caller stays.
    const bool isReduced = place.width < shown.Width() && place.height < shown.Height();
    return asked == rfNone && isReduced && shown.PixelFormat() == px1g && !shown.HasAlphaChannel()
               ? rfFastLinear
               : asked;
}

// The rectangles for UpdRect include their last column and row, unlike the others here: {0, 0,
// 100, 50} becomes {0, 0, 99, 49}.
TRect Inclusive(const TRect& r) {
    return {r.Left, r.Top, r.Right - 1, r.Bottom - 1};
}

}

void TPXLayer::PaintTo(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting) {
    if (fOriginalAspectRatio == 0)
        UpdateOriginalAspectRatio();
    PaintLook(dest, layerIndex, painting, true);
}

// Lines stay smooth below 100 %, where they are thin.
TPXLayerPainting TPXLayer::InHaste(const TPXLayerPainting& painting) const {
    TPXLayerPainting hasty = painting;
    hasty.FastDrawing = !(fKind == pxlkLine && fOwner->ZoomX() < 100);
    return hasty;
}

// Returns the visible part of a figure that is much larger than the window, or whose look can't be kept.
// Drawing all of it would take long, and again at each step of scrolling.
std::optional<TDRect> TPXLayer::PartInSight(const TPXBitmap& dest, int layerIndex) const {
    // The box is in client pixels, so the window begins at -box.Left within the layer. The result
    // is in the layer's own pixels. Nullopt means that the layer is drawn as a whole.
    const TRect& box = fClientAreaBox;
    const double pixels = double(box.Width()) * box.Height();
    const auto canKeep = [&](double look) { return KeptPixelsWith(look, layerIndex) <= MostKeptPixels(); };
    // A whole figure is preferred only if it is both quick to draw and small enough to be kept.
    if (!CanDrawPart() || CanCacheContent(layerIndex) || (pixels <= FewPixels(dest) && canKeep(pixels)))
        return std::nullopt;
    // A part that is kept ends at multiples of half a window, so that it serves for several steps.
    constexpr double mostWindows = 1.5 * 1.5;
    // A window that isn't aligned to the half-window grid touches three halves in each direction,
    // hence at most 1.5 x 1.5 windows.
    const bool isKept = canKeep(std::min(pixels, mostWindows * dest.Width() * dest.Height()));
    // A part that won't be kept gains nothing from spare room, so it ends at whole screen pixels.
    const double x = isKept ? dest.Width() / 2.0 : 1, y = isKept ? dest.Height() / 2.0 : 1;
    const double scaleX = double(Width()) / box.Width(), scaleY = double(Height()) / box.Height();
    // For a window 1000 wide and a box at -700, the grid is 500: the part runs from floor(1.4) *
    // 500 = 500 to ceil(3.4) * 500 = 2000. It stays the same while the box moves between -501 and
    // -999, so the kept look still matches.
    return TDRect(std::floor(-box.Left / x) * x * scaleX, std::floor(-box.Top / y) * y * scaleY,
                  std::ceil((dest.Width() - box.Left) / x) * x * scaleX,
                  std::ceil((dest.Height() - box.Top) / y) * y * scaleY);
}

// The result becomes part of the key of a kept look, so whatever is set here also decides when a
// look is rendered anew. In particular, a change of Seen while scrolling makes the old look unfit.
TLookOptions TPXLayer::LookOptionsFor(const TPXBitmap& dest, int layerIndex,
                                      const TPXLayerPainting& painting) const {
    const TPXLayerFastDrawingEffects left = PXGlobalSettings().LayerFastDrawingEffects();
    const bool fast = painting.FastDrawing;
    // Above the limit, feathering and shadows are left out even for a careful drawing. In haste,
    // the global settings can leave them out at any zoom.
    const bool effects = fOwner->ZoomX() <= EffectsZoomLimit;
    return {.Filter = painting.SizeFilter,
            .RotationFilter = painting.RotationFilter,
            .ForScreen = true,
            .EnableAlpha = painting.EnableAlpha,
            .FastDrawing = fast || (fForceLayerCaching && left.Has(pxleNoAntiAlias)),
            .Feathers = effects && !(fast && left.Has(pxleNoFeathering)),
            .Shades = effects && !(fast && left.Has(pxleNoSoftShadows)),
            .CastsShadow = layerIndex > 0,
            .Colors = DocumentColorsOf(fOwner->GetLayer(0)),
            .Seen = PartInSight(dest, layerIndex)};
}

// Condenses what alters the picture but isn't compared elsewhere in the key: the bitmap's pixels,
// the text styling and global settings. A property added to the rendering that can change without
// a notice to the layer belongs here, or old looks would go on being shown.
size_t TPXLayer::SilentState() const {
    const TPXCanvasTextStyling& text = *fTextStyling;
    const TPXGlobalSettings& settings = PXGlobalSettings();
    // Only rulers depend on the units and decimal places, so other layers keep their looks when
    // these change.
    const size_t measure =
        IsRuler() ? qHashMulti(0, settings.MeasureDecimalPlaces(), settings.MeasureUnits(fRulerUnits)) : 0;
    return qHashMulti(measure, HashOfShown(OwnBitmap()), fAntiAlias, text.BorderColor, text.BorderLineJoin,
                      text.FillTransparency1, text.FillTransparency2, text.FillColor2, text.FillGradient,
                      settings.LayerCurveQuality(), settings.UseGDIPlus(),
                      !fOwner || fOwner->EnableAlphaChannel(), fOwner && fOwner->HasBeforeDrawLayer());
}

void TPXLayer::FollowSilentChanges() {
    // The new state is stored at once, so that one change discards the drawings only once.
    const size_t state = SilentState();
    if (std::exchange(fSilentState, state) != state)
        ForgetDrawings();
}

TLookOrigin TPXLayer::LookOriginOf(const TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting) {
    const TLookOptions options = LookOptionsFor(dest, layerIndex, painting);
    TLookOrigin origin{.Scale = WorkingScale(dest, options),
                       .Options = options,
                       .Shadow = SoftShadow,
                       .Glow = InnerGlow,
                       .ShadowThreshold = PXGlobalSettings().LayerShadowAlphaThreshold(),
                       .Smoothing = EdgeSmoothingColor()};
    if (const TPXLayer* mask = painting.Mask) {
        // The mask's pixels are baked into the look, so its state, identity and count of changes
        // belong to the key.
        origin.Mask = qHashMulti(mask->SilentState(), mask->Guid(), mask->Changes());
        // The mask's place is relative to the layer. If the layer is at 100 and the mask at 130,
        // the key holds 30, and still does after both have moved by 50.
        origin.MaskPlace =
            Bounds(mask->PosX() - PosX(), mask->PosY() - PosY(), mask->Width(), mask->Height());
    }
    return origin;
}

// Tries to show a good look first, even if the caller asks for fast drawing, and renders a hasty
// one only if no good look is at hand.
void TPXLayer::PaintLook(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& asked, bool mayKeep) {
    UpdateClientAreaBox(true);
    // The stored bitmap can be shown directly only without a mask, and if it needs no resizing or
    // is resized without a filter.
    const auto showsBitmap = [this](const TPXLayerPainting& painting) {
        return !painting.Mask && ShowsPlainBitmap(*this) &&
               (IsOriginalSize() || (painting.Filter == rfNone && painting.SizeFilter == rfNone));
    };
    TPXLayerPainting painting = asked;
    painting.FastDrawing = false;
    TPXLayerPainting hasty = asked.FastDrawing ? InHaste(asked) : painting;
    if (hasty.FastDrawing && PXGlobalSettings().LayerFastDrawingEffects().Has(pxleNoMasks))
        hasty.Mask = nullptr;

    mayKeep = mayKeep && MayKeepLooks(layerIndex);
    // Looks from an earlier time when keeping was allowed would only occupy memory.
    if (!mayKeep)
        fKeptLooks.clear();
    // In haste with nothing kept, the search would be in vain, so the hash of the pixels isn't
    // computed either.
    if (mayKeep && !showsBitmap(painting) && (!hasty.FastDrawing || !fKeptLooks.empty())) {
        // This has to precede the search, because the silent state isn't part of the key and an
        // outdated look would match.
        FollowSilentChanges();
        for (auto& [madeOf, look, position] : fKeptLooks) {
            // Moving a layer doesn't change its look. One made at X = 10 is shifted by 15 when the
            // layer is now at 25; the position is then updated so that the next painting doesn't
            // shift it again.
            look.Place.Offset(PosX() - position.X, PosY() - position.Y);
            position = {PosX(), PosY()};
        }
        const TLookOrigin origin = LookOriginOf(dest, layerIndex, painting);
        auto kept = std::ranges::find_if(fKeptLooks, [&](const TKeptLook& each) {
            const TPXRectangle place = PlaceOnScreen(each.Look, ScreenBox(each.Look.Place), *fOwner);
            // An equal key isn't enough: the look must also be paintable at its present place with
            // this filter.
            return each.Origin == origin && each.Look.CanPaintTo(dest, place, painting.Filter);
        });
        // While the user scrolls, a figure that had a good look is drawn well again.
        const bool goesOn =
            origin.Options.Seen && !fKeptLooks.empty() && fKeptLooks.front().Origin.Scale == origin.Scale;
        if (kept == fKeptLooks.end() && (!hasty.FastDrawing || goesOn)) {
            // During a transformation the earlier looks stay, so that a return to a previous state
            // can use them. Otherwise they are freed before the new one is rendered, not after.
            if (!fOwner->IsLayerTransforming())
                fKeptLooks.clear(); // its memory is needed
            kept = fKeptLooks.insert(fKeptLooks.begin(),
                                     {origin, LookToKeep(*this, painting.Mask, origin), {PosX(), PosY()}});
        }
        // A good look that is kept is better than a new one from fast drawing.
        if (kept != fKeptLooks.end()) {
            // The look in use goes to the front, where the test for scrolling expects it next
            // time.
            std::iter_swap(fKeptLooks.begin(), kept);
            LayDown(dest, fKeptLooks.front().Look, painting);
            // Limiting comes after painting, as the look must exist until it has been laid down.
            return LimitKeptLooks(layerIndex);
        }
    }
    if (showsBitmap(hasty))
        return LayDown(dest, TPlacedBitmap(*OwnBitmap(), LayerRect()), hasty);
    const TLookOptions options = LookOptionsFor(dest, layerIndex, hasty);
    // This look serves a single painting and is not kept.
    LayDown(dest, LookOf(*this, hasty.Mask, WorkingScale(dest, options), options), hasty);
}

// Drawn layers are rendered in the resolution of the screen.
TDPoint TPXLayer::WorkingScale(const TPXBitmap& dest, const TLookOptions& how) {
    // The look is then rendered in pixels of the picture, independently of the zoom, and stretched
    // when it is laid down.
    if (fForceLayerCaching)
        return {1, 1};
    const TRect& box = fClientAreaBox;
    TDPoint scale{double(box.Width()) / Width(), double(box.Height()) / Height()};
    const double most = how.Seen ? MostRenderedPixels : PixelBudget(*this, fOwner->GetLayer(0), dest),
                 pixels = double(PartToDraw(*this, scale, how).Area());
    // The area grows with both factors, hence the root: at 32 million pixels with 8 million
    // allowed, each factor is multiplied by sqrt(1/4) = 0.5.
    if (pixels > most)
        scale = {scale.X * std::sqrt(most / pixels), scale.Y * std::sqrt(most / pixels)};
    // A rendering for a single painting has no more pixels than the layer, and is stretched.
    const bool isPassing =
        how.FastDrawing && (fKind == pxlkShape || fKind == pxlkText) && !CanCacheContent(LayerIndex());
    return isPassing ? TDPoint{std::min(scale.X, 1.0), std::min(scale.Y, 1.0)} : scale;
}

// Records which part of the bitmap went where, with cropping taken into account. LayDown doesn't
// paint from this record, but from PlaceOnScreen and UpdRect.
void TPXLayer::ComputeDrawingInfo(const TRect& place, TSize bitmap) {
    const TRect& box = fClientAreaBox;
    const auto [width, height] = bitmap;
    TPXDrawingInfo info{box.Left, box.Top, box.Width(), box.Height(), 0, 0, width, height};
    if (IsCropped(*this)) {
        const TRect picture = fOwner->GetLayer(0).LayerRect();
        if (fOwner->XScr2Bmp(info.XDst) < picture.Left) {
            // A layer at -50 that is 200 wide, with a bitmap of 400, loses 50 * 400 / 200 = 100
            // source columns, which leaves 300.
            info.XSrc = -TruncCoordinate(double(place.Left - picture.Left) * width / place.Width());
            info.WidthSrc = width - info.XSrc;
            info.XDst = fOwner->XBmp2Scr(picture.Left);
            info.WidthDst = fOwner->XBmp2Scr(place.Right) - info.XDst;
        }
        if (fOwner->YScr2Bmp(info.YDst) < picture.Top) {
            info.YSrc = -TruncCoordinate(double(place.Top - picture.Top) * height / place.Height());
            info.HeightSrc = height - info.YSrc;
            info.YDst = fOwner->YBmp2Scr(picture.Top);
            info.HeightDst = fOwner->YBmp2Scr(place.Bottom) - info.YDst;
        }
        // The right and bottom sides come after the left and top ones, since they start from the
        // corrected XDst and YDst. The test of the box prevents a division by zero.
        if (fOwner->XScr2Bmp(info.XDst + info.WidthDst) > picture.Right && box.Width() > 0) {
            info.WidthDst = fOwner->XBmp2Scr(picture.Right) - info.XDst;
            info.WidthSrc = TruncCoordinate(double(width) / box.Width() * info.WidthDst);
        }
        if (fOwner->YScr2Bmp(info.YDst + info.HeightDst) > picture.Bottom && box.Height() > 0) {
            info.HeightDst = fOwner->YBmp2Scr(picture.Bottom) - info.YDst;
            info.HeightSrc = TruncCoordinate(double(height) / box.Height() * info.HeightDst);
        }
    }
    fDrawingInfo = info;
}

TPXRenderOptions TPXLayer::RenderOptions(const TPXLayerPainting& painting, const TPXBitmap& shown,
                                         const TPXRectangle& place) const {
    return {.EnableAlpha = painting.EnableAlpha,
            .SolidBackground = painting.SolidBackground,
            .Transparency = fTransparency,
            .Filter = FilterFor(shown, place, painting.Filter),
            .RenderOperation = IsBackground(*this) ? pxlNormal : fOperation, // there is nothing below it
            .Opacity = fOpacity,
            .UpdRect = painting.UpdRect};
}

void TPXLayer::LayDown(TPXBitmap& dest, const TPlacedBitmap& look, const TPXLayerPainting& painting) {
    const TRect& own = look.Own;
    // The box now follows the look's place, which can differ from the one that PaintLook set at
    // its start.
    const TRect box = fClientAreaBox = ScreenBox(look.Place);
    const bool isUprightPicture = OwnBitmap() && fRotate == 0;
    // An upright picture counts in its stored pixels, a rotated one in pixels of the document, and
    // a figure in those of its rendering.
    ComputeDrawingInfo(look.Place, isUprightPicture ? TSize{OriginalWidth(), OriginalHeight()}
                                   : OwnBitmap()    ? TSize{look.Place.Width(), look.Place.Height()}
                                                    : TSize{own.Width(), own.Height()});
    const TPXRectangle place = PlaceOnScreen(look, box, *fOwner);
    TPXRenderOptions options = RenderOptions(painting, *look, place);
    const bool isCropped = IsCropped(*this);
    if (!isCropped && painting.OutsideAlpha >= 255) {
        look.PaintTo(dest, place, options);
        return;
    }
    const TRect all = painting.UpdRect ? *painting.UpdRect : TRect{0, 0, dest.Width() - 1, dest.Height() - 1};
    const auto paintWithin = [&](const TRect& area, int transparency) {
        const TRect part{std::max(all.Left, area.Left), std::max(all.Top, area.Top),
                         std::min(all.Right, area.Right), std::min(all.Bottom, area.Bottom)};
        // Both ends are included, so an area with equal sides is still one pixel wide and only a
        // crossed one is empty.
        if (part.Left > part.Right || part.Top > part.Bottom)
            return;
        // The pointer refers to a local rectangle, so it is valid only for the call below and is
        // set anew for each area.
        options.UpdRect = &part;
        options.Transparency = std::min(fTransparency, transparency);
        look.PaintTo(dest, place, options);
    };
    const TRect inside = Inclusive(ScreenBox(fOwner->GetLayer(0).LayerRect()));
    // 255 sets no limit, so within the picture the layer's own transparency counts.
    paintWithin(inside, 255);
    if (isCropped)
        return;
    // The strips above and below take the full width, those at the sides only the rows of the
    // picture. No pixel is in two of them, as it would be blended twice. With 0 to 99 in all and
    // 20 to 79 inside, the upper strip has rows 0 to 19 and the left one columns 0 to 19 of rows
    // 20 to 79.
    paintWithin({all.Left, all.Top, all.Right, inside.Top - 1}, painting.OutsideAlpha);
    paintWithin({all.Left, inside.Top, inside.Left - 1, inside.Bottom}, painting.OutsideAlpha);
    paintWithin({inside.Right + 1, inside.Top, all.Right, inside.Bottom}, painting.OutsideAlpha);
    paintWithin({all.Left, inside.Bottom + 1, all.Right, all.Bottom}, painting.OutsideAlpha);
}

void TPXLayer::DrawToCanvas(TCanvas& dest, int width, int height, bool useDisplayAR) {
    std::unique_ptr<TPXBitmap> copy;
    CopyToBitmap(copy, width, height, true, useDisplayAR);
    // The copy is blended at the canvas origin and freed on return.
    copy->DrawToCanvasWithAlpha(dest, 0, 0);
}

void TPXLayer::RenderGeometryOnly() {
    // In this mode the points and rectangles are computed at the layer's own size, and nothing is
    // drawn.
    RenderLayer(LayerWorkBitmap(), Width(), Height(), true, false, true, pxlrGeometryOnly);
}

}
