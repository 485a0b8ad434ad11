/*
 * Produces the pixels of a layer as they are painted, and calculates where they belong in the
 * picture. LookOf is the centre: it scales or draws the layer upright, then applies edge
 * smoothing, mask, border, rotation, flip and effects, in an order on which these steps depend.
 * They all work on one TPlacedBitmap, whose Own marks the layer itself within a bitmap that may be
 * larger, and whose Place says where Own goes in the picture. The geometry functions find the same
 * places without making pixels, which lets masks and cropping agree with the rendering.
 */
#include "layers/model/layer_look.h"

#include <algorithm>
#include <cmath>

#include <QTransform>

#include "bitmap/color_profile/color_matching.h"
#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/definitions/pixel_formats.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_border.h"
#include "layers/model/layer_shadows.h"
#include "layers/model/layer_work.h"
#include "layers/pxxLayers.h"
#include "processing/geometry/mixing.h"
#include "processing/geometry/rotation.h"
#include "processing/geometry/turning.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/transparency/transparency.h"

namespace pixolan {

namespace {

// Only pictures count: drawn layers rotate inside their box.
bool IsTurned(const TPXLayer& layer) {
    return layer.Kind() == pxlkImage && layer.Rotate() != 0;
}

TSize BitmapSize(const TPXBitmap& bitmap) {
    return {bitmap.Width(), bitmap.Height()};
}

// The size of the layer before rotation, in pixels at the given scale. It is at least 1 by 1: a
// layer 3 pixels wide at a scale of 0.1 would otherwise round to 0.
TSize UprightPixels(const TPXLayer& layer, TDPoint scale) {
    return {std::max(RoundCoordinate(layer.Width() * scale.X), 1),
            std::max(RoundCoordinate(layer.Height() * scale.Y), 1)};
}

// Rotates points around the layer's centre of rotation.
QTransform Turning(const TPXLayer& layer) {
    const double x = layer.PosX() + std::trunc(layer.Width() * layer.RotateCenterX());
    const double y = layer.PosY() + std::trunc(layer.Height() * layer.RotateCenterY());
    // The factors apply from left to right: the centre moves to the origin, the points turn, and
    // the centre moves back. As QTransform turns clockwise where y points down, the negated angle
    // makes positive angles turn counter-clockwise.
    return QTransform::fromTranslate(-x, -y) * QTransform().rotate(-layer.Rotate()) *
           QTransform::fromTranslate(x, y);
}

// Reads a mask at points between its pixels. Outside its bitmap, the mask hides everything.
class TMaskReader {
public:
    // Keeps pointers to the rows, so the bitmap must outlive the reader and must not be
    // reallocated meanwhile. It must hold one byte per pixel.
    explicit TMaskReader(const TPXBitmap& values) : fWidth(values.Width()), fHeight(values.Height()) {
        for (int y = 0; y < fHeight; ++y)
            fRows.push_back(values.Scanline(y));
    }

    int At(double x, double y) const {
        // Written as a negation so that NaN, for which every comparison fails, also counts as
        // outside.
        if (!(x >= 0 && y >= 0 && x < fWidth && y < fHeight))
            return 0;
        // Pixel centres lie at halves. An x of 2.5 reads column 2 alone, while 3.0 becomes 2.5 and
        // blends columns 2 and 3 equally, so values of 100 and 200 give 150. In the outer half of
        // an edge pixel, clamping repeats that pixel.
        x = std::clamp(x - 0.5, 0.0, fWidth - 1.0);
        y = std::clamp(y - 0.5, 0.0, fHeight - 1.0);
        const int column = int(x), row = int(y);
        const int right = std::min(column + 1, fWidth - 1);
        const uint8_t* upper = fRows[size_t(row)];
        const uint8_t* lower = fRows[size_t(std::min(row + 1, fHeight - 1))];
        const double fx = x - column, fy = y - row;
        const double above = upper[column] + (upper[right] - upper[column]) * fx;
        const double below = lower[column] + (lower[right] - lower[column]) * fx;
        return int(above + (below - above) * fy + 0.5);
    }
    // Lowers each of `alphas` to the value of the mask, which is read from (x, y) on, pixel for pixel.
    void Limit(uint8_t* alphas, int count, int x, int y) const {
        // Finds the part of the row that the mask covers. With x = -3, a count of 10 and a mask 5
        // wide, first is 3 and end is 8: entries 3 to 7 meet mask columns 0 to 4, and the others
        // are cleared.
        const int first = std::clamp(-x, 0, count), end = std::clamp(fWidth - x, first, count);
        const uint8_t* row = y >= 0 && y < fHeight ? fRows[size_t(y)] : nullptr;
        std::fill(alphas, alphas + (row ? first : count), 0);
        for (int i = first; row && i < end; ++i)
            alphas[i] = std::min(alphas[i], row[x + i]);
        std::fill(alphas + end, alphas + count, 0);
    }

private:
    int fWidth, fHeight;
    std::vector<const uint8_t*> fRows;
};

// Works on a look that is still upright and unflipped, because ToPicture starts from such pixels
// and includes rotation and flip itself. `detail` is the number of look pixels per picture pixel.
void ApplyMask(TPlacedBitmap& look, const TPXLayer& layer, TPXLayer& mask, double detail) {
    const std::unique_ptr<TPXBitmap> drawn =
        mask.Kind() == pxlkImage ? nullptr : mask.DrawnMask(std::min(detail, 1.0));
    const TPXBitmap* values = drawn ? drawn.get() : mask.Bitmap();
    // A mask without pixels leaves the look as it is instead of hiding it.
    if (values->IsEmpty())
        return;
    std::optional<TPXBitmap> grey;
    // The reader needs real rows of 8-bit grey. Other masks are converted in a copy, so the mask
    // layer keeps its bitmap.
    if (values->PixelFormat() != px8g || values->IsVirtual()) {
        grey.emplace(*values).RemoveAlphaChannel();
        grey->SetPixelFormat(px8g);
        values = &*grey;
    }
    // Leads from a pixel of the look to the layer's own pixels, on to the picture, and from there
    // back into the pixels of the mask.
    const QTransform map = QTransform::fromTranslate(-look.Own.Left, -look.Own.Top) *
                           ToPicture(layer, {look.Own.Width(), look.Own.Height()}, detail) *
                           ToPicture(mask, BitmapSize(*values)).inverted();
    // QPointF compares approximately, so an offset of 2.9999999999999 passes as whole. The rounded
    // value must be used afterwards, since truncating the original would give 2.
    const QPointF offset(std::nearbyint(map.dx()), std::nearbyint(map.dy()));
    const bool isAligned = map.type() <= QTransform::TxTranslate && QPointF(map.dx(), map.dy()) == offset;

    const TMaskReader reader(*values);
    const int width = look->Width();
    // The result goes into a new channel, as the look may still refer to the layer's own bitmap,
    // which must not change.
    auto alpha = TPXBitmap::CreateAsAlphaChannel(width, look->Height());
    const TPXBitmap* own = look.Alpha();
    RunInBands(width, look->Height(), [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            uint8_t* row = alpha->Scanline(y);
            if (own)
                std::copy_n(own->Scanline(y), width, row);
            if (isAligned) {
                reader.Limit(row, width, int(offset.x()), y + int(offset.y()));
                continue;
            }
            // The map is affine, so one step to the right in the look is a constant step of (m11,
            // m12) in the mask. Mapping the first pixel centre of a row is enough.
            const QPointF start = map.map(QPointF(0.5, y + 0.5));
            for (int x = 0; x < width; ++x)
                row[x] = uint8_t(
                    std::min<int>(row[x], reader.At(start.x() + x * map.m11(), start.y() + x * map.m12())));
        }
    });
    alpha->SetFull(false);
    look.ReplaceAlpha(std::move(alpha));
}

// The border is visible even where the picture is transparent.
void DrawBorder(TPXBitmap& bitmap, TColor color, int width) {
    const TRect whole = Bounds(0, 0, bitmap.Width(), bitmap.Height());
    DrawLayerBorder(bitmap, whole, color, width);
    // White in the alpha channel makes the pixels of the border opaque.
    if (bitmap.HasAlphaChannel())
        DrawLayerBorder(*bitmap.AlphaChannel(), whole, clWhite, width);
}

// Returns a read-only bitmap that rotates `source` while it is read, so that only visible pixels take time.
template <typename TSource>
std::unique_ptr<TPXBitmap> TurnedView(TSource&& source, double angle) {
    // The source is either a unique_ptr, which the view takes over, or a reference, whose bitmap
    // must outlive the view.
    return std::make_unique<TPXVirtualRotatedBitmap>(std::forward<TSource>(source), angle, clBlack);
}

void TurnView(TPlacedBitmap& look, double angle) {
    // Has to be fetched before Release hands the bitmap over. The view of the alpha channel goes
    // on reading this channel, which stays alive because the turned bitmap takes over its owner,
    // if the look had its own bitmap.
    auto* alpha = const_cast<TPXBitmap*>(look->AlphaChannelOpt());
    auto turnedAlpha =
        alpha ? TurnedView(*alpha, angle)
              : TurnedView(TPXBitmap::CreateAsAlphaChannel(look->Width(), look->Height()), angle);
    // Even an opaque picture gets transparent corners when it is turned.
    turnedAlpha->SetFull(false);
    std::unique_ptr<TPXBitmap> own = look.Release();
    auto turned = own ? TurnedView(std::move(own), angle) : TurnedView(const_cast<TPXBitmap&>(*look), angle);
    turned->ReplaceAlphaChannel(std::move(turnedAlpha));
    look.Take(std::move(turned));
}

// Layer 0 has nothing below it to receive a shadow. A layer outside the view has a negative index
// and may cast one.
bool CastsShadow(const TPXLayer& layer, const TLookOptions& how) {
    return layer.SoftShadow.Enabled && how.CastsShadow && layer.LayerIndex() != 0;
}

// Returns the room to leave around a rotated picture for a shadow that is the next step. Otherwise the
// picture would have to be copied, which takes long for a large one.
int RoomForShadow(const TPXLayer& layer, double scale, const TLookOptions& how) {
    // The conditions on flip, feathering, glow and handler rule out the steps that LookOf can take
    // between rotation and shadow. A new step there needs a condition here as well.
    const bool isNext = how.Shades && CastsShadow(layer, how) && layer.Flip() == fdNone &&
                        layer.AlphaEdgeFeathering() == 0 && !layer.InnerGlow.Enabled &&
                        !(layer.Owner() && layer.Owner()->HasBeforeDrawLayer());
    const TShadow shadow = ScaledShadow(layer.SoftShadow, scale);
    return isNext ? CalcShadowExtent(shadow.OffsetX, shadow.OffsetY, shadow.Radius) : 0;
}

void Turn(TPlacedBitmap& look, const TPXLayer& layer, double scale, const TLookOptions& how) {
    const TSize upright = BitmapSize(*look);
    int room = 0;
    // On the screen without a filter, a view that rotates on reading is enough. Otherwise the
    // pixels are rotated in memory, and quarter turns do without a filter because they just
    // rearrange pixels.
    if (how.ForScreen && how.RotationFilter == pxrNone) {
        TurnView(look, layer.Rotate());
    } else if (how.RotationFilter == pxrNone || QuarterTurnsOf(layer.Rotate()) >= 0) {
        look.Change().Rotate(layer.Rotate(), pxrNone, clNone);
    } else { // not with pxrFast, which doesn't keep the picture in the middle of its result
        auto turned = std::make_unique<TPXBitmap>();
        room = RoomForShadow(layer, scale, how);
        RotateSmoothly(*look, look.Alpha(), *turned, layer.Rotate(),
                       how.RotationFilter == pxrFast ? pxrBilinear : how.RotationFilter, {clNone, 0, room});
        look.Take(std::move(turned));
    }
    const TSize turned{look->Width() - room, look->Height() - room};
    // The room is the total for both sides. If the result is 320 wide with a room of 20, the layer
    // itself starts at 10 and is 300 wide.
    look.Own = Bounds(room / 2, room / 2, turned.Width, turned.Height);
    // A result in pixels of the picture isn't stretched. On the screen, a fast rotation covers the same place
    // as the good one that follows it.
    const bool keepsPixels = !how.ForScreen && upright == TSize{layer.Width(), layer.Height()};
    look.Place = keepsPixels ? TurnedPlace(layer, turned) : CoveredRect(layer);
}

// Tells whether the stored bytes are the colours to show, with no conversion, adjustment or colour
// map in between. An alpha channel must also match pixel for pixel. Stretch relies on this before
// it resamples stored values.
bool IsPaintedAsStored(const TPXBitmap& bitmap) {
    const TPXBitmap* alpha = bitmap.AlphaChannelOpt();
    const bool hasOffset = bitmap.GetChannelOffset(pxcRed) != 0 || bitmap.GetChannelOffset(pxcGreen) != 0 ||
                           bitmap.GetChannelOffset(pxcBlue) != 0;
    return bitmap.PixelFormat() == px24RGB && !bitmap.IsVirtual() && bitmap.Contrast() == 0 && !hasOffset &&
           bitmap.BlackValue() == bitmap.WhiteValue() && bitmap.ColorMap().empty() &&
           (!alpha || alpha->IsSize(bitmap.Width(), bitmap.Height(), px8g));
}

TPlacedBitmap Upright(TPXImageLayer& layer, TSize size, TResampleFilter filter) {
    const TPXBitmap& own = *layer.Bitmap();
    // The look starts with the layer's bitmap itself. Stretch replaces it if the pixels need
    // converting or another size, so a plain picture at its own size isn't copied here.
    TPlacedBitmap look(own, layer.LayerRect());
    look.Stretch(double(size.Width) / own.Width(), double(size.Height) / own.Height(),
                 layer.UseResampleFilter() ? layer.ResampleFilter() : filter);
    return look;
}

// Tints partly transparent pixels. This has to come before the mask and feathering, as their soft edges don't
// belong to the figure.
void SmoothEdges(TPlacedBitmap& look, const TPXLayer& layer, double scale, const TLookOptions& how) {
    const TColor color = layer.EdgeSmoothingColor();
    if (how.Shades && color != clNone && !layer.InnerGlow.Enabled && !CastsShadow(layer, how))
        ApplyInnerShadow(look.Change(), {0, 0, scale, how.Colors.FromScreen(ColorToTRGB(color))});
}

// Feathering softens edges next to transparent pixels. An opaque photograph has none, so its outermost pixels
// are cleared. This doesn't apply to the background, which has nothing around it.
void ClearOutermostPixels(TPXBitmap& alpha) {
    const int right = alpha.Width() - 1, bottom = alpha.Height() - 1;
    for (const TRect side :
         {TRect{0, 0, right, 0}, {0, bottom, right, bottom}, {0, 0, 0, bottom}, {right, 0, right, bottom}})
        alpha.FillRect(side.Left, side.Top, side.Right, side.Bottom, clBlack);
}

// Returns the distance, in pixels of the look, over which effects depend on other pixels.
int ReachOfEffects(const TPXLayer& layer, double scale, const TLookOptions& how) {
    // PartToDraw widens the visible part by this distance. If it were too short, effects near the
    // border of the view would depend on how far the layer is scrolled.
    const auto extent = [scale](const TPXVSoftShadow& effect) {
        const TShadow shadow = ScaledShadow(effect, scale);
        return CalcShadowExtent(shadow.OffsetX, shadow.OffsetY, shadow.Radius);
    };
    int reach = 2 + RoundCoordinate(5 * scale); // for smoothed edges and rounding
    // With a feathering of 10 at a scale of 1 and no glow or shadow, the reach is 2 + 5 + 20 = 27.
    if (how.Feathers)
        reach += RoundCoordinate(2 * layer.AlphaEdgeFeathering() * scale);
    if (how.Shades && layer.InnerGlow.Enabled)
        reach += extent(layer.InnerGlow);
    if (how.Shades && CastsShadow(layer, how))
        reach += extent(layer.SoftShadow);
    return reach;
}

// A part from 10 to 30 in a width of 100 becomes 70 to 90. Mirroring twice gives the original, so
// this serves for both directions.
TRect Mirrored(const TRect& part, TSize whole, TFlipDir flip) {
    if (flip == fdHorizontal)
        return {whole.Width - part.Right, part.Top, whole.Width - part.Left, part.Bottom};
    if (flip == fdVertical)
        return {part.Left, whole.Height - part.Bottom, part.Right, whole.Height - part.Top};
    return part;
}

// The shadow comes last because it follows the outline that feathering leaves, and because it may
// enlarge the bitmap.
void ApplyEffects(TPlacedBitmap& look, const TPXLayer& layer, double scale, const TLookOptions& how) {
    if (how.Feathers && layer.AlphaEdgeFeathering() > 0) {
        const int depth = layer.AlphaEdgeFeathering();
        TPXBitmap& alpha = *look.Change().AlphaChannel();
        if (RoundCoordinate(depth * scale) > 1 && !IsBackground(layer))
            ClearOutermostPixels(alpha);
        FeatherAlphaEdgesRect(look.Change(), {0, 0, alpha.Width(), alpha.Height()}, depth, true, scale);
    }
    if (!how.Shades)
        return;
    const auto shadowOf = [&](const TPXVSoftShadow& effect) {
        TShadow shadow = ScaledShadow(effect, scale);
        shadow.Color = how.Colors.FromScreen(shadow.Color);
        return shadow;
    };
    if (layer.InnerGlow.Enabled)
        ApplyInnerShadow(look.Change(), shadowOf(layer.InnerGlow));
    if (CastsShadow(layer, how)) {
        // One more than the largest 8-bit alpha value.
        constexpr int everything = 256;
        const TSize before = BitmapSize(*look);
        ApplySoftShadow(
            look.Change(), shadowOf(layer.SoftShadow),
            {.Intensity = layer.SoftShadow.Intensity,
             .AdaptSize = !IsTurned(layer) || look.Own.Width() >= before.Width, // see RoomForShadow
             .AlphaThreshold = how.ShadowOnly ? everything : PXGlobalSettings().LayerShadowAlphaThreshold()});
        // The bitmap grows evenly on both sides: from 100 to 120 pixels, Own moves by 10. If Turn
        // has already left the room, the size stays and so does Own.
        look.Own.Offset((look->Width() - before.Width) / 2, (look->Height() - before.Height) / 2);
    }
}

}

void TPlacedBitmap::Stretch(double x, double y, TResampleFilter filter) {
    // Resampling reads stored values, so adjustments and other formats have to be turned into
    // plain colours first.
    if (!IsPaintedAsStored(*fBitmap))
        Take(AsShown(*fBitmap));
    const TSize size{std::max(RoundCoordinate(fBitmap->Width() * x), 1),
                     std::max(RoundCoordinate(fBitmap->Height() * y), 1)};
    if (!fBitmap->IsSize(size.Width, size.Height)) {
        auto stretched = NewBitmap(size.Width, size.Height, px24RGB);
        ResampleBitmap(*fBitmap, *stretched, filter);
        Take(std::move(stretched));
    }
    // Own is scaled along with the bitmap and stays at least 1 by 1, since Extent divides by its
    // size.
    Own =
        Bounds(RoundCoordinate(Own.Left * x), RoundCoordinate(Own.Top * y),
               std::max(RoundCoordinate(Own.Width() * x), 1), std::max(RoundCoordinate(Own.Height() * y), 1));
}

TShownPart TPlacedBitmap::PartAt(const TPXBitmap& dest, const TPXRectangle& place,
                                 TResampleFilter filter) const {
    return ShownPart(BitmapSize(*fBitmap), BitmapSize(dest), place, filter);
}

void TPlacedBitmap::PaintTo(TPXBitmap& dest, const TPXRectangle& place,
                            const TPXRenderOptions& options) const {
    // Painting notes what was shown, although the method is const: KeepShown and CanPaintTo rely
    // on it. After KeepShown, ask CanPaintTo first, as the remaining pixels fit just the places
    // that need the same ones.
    fPainted = PartAt(dest, place, options.Filter);
    fIsPaintedWithAlpha = options.EnableAlpha;
    if (!fShown)
        return fBitmap->RenderToTPXBitmap(dest, place, {0, 0, fBitmap->Width(), fBitmap->Height()}, options);
    TPXRenderOptions drawing = options;
    // The kept pixels already have their final size, so they are painted without a filter.
    drawing.Filter = rfNone;
    fShown->RenderToTPXBitmap(dest, fPainted.To, {0, 0, fShown->Width(), fShown->Height()}, drawing);
}

// Saves memory by keeping just the pixels that the last PaintTo showed, so there must have been
// one. A virtual bitmap of the same size takes the place of the full one, because PartAt and
// Extent still need its dimensions.
void TPlacedBitmap::KeepShown() {
    struct TSizeOnly : TPXBitmap {
        explicit TSizeOnly(TSize size) { MakeVirtual(size.Width, size.Height, px24RGB, 8); }
    };
    if (fShown)
        return;
    // Must come before Take, which gives up the full bitmap that is read here.
    fShown = PixelsShown(*fBitmap, fPainted, fIsPaintedWithAlpha);
    Take(std::make_unique<TSizeOnly>(BitmapSize(*fBitmap)));
}

bool TPlacedBitmap::CanPaintTo(const TPXBitmap& dest, const TPXRectangle& place,
                               TResampleFilter filter) const {
    return !fShown || PartAt(dest, place, filter).HasPixelsOf(fPainted);
}

double TPlacedBitmap::PixelCount() const {
    const TPXBitmap& pixels = fShown ? *fShown : *fBitmap;
    // Converted before multiplying, as the product may exceed an int.
    return double(pixels.Width()) * pixels.Height();
}

// Extends Place to the whole bitmap, including room for shadows. If Own covers 10 to 110 of a
// bitmap 120 wide and Place covers 100 to 300, a pixel is 2 wide and the result reaches from 80 to
// 320.
TDRect TPlacedBitmap::Extent() const {
    const double x = double(Place.Width()) / Own.Width(), y = double(Place.Height()) / Own.Height();
    const double left = Place.Left - Own.Left * x, top = Place.Top - Own.Top * y;
    return {left, top, left + fBitmap->Width() * x, top + fBitmap->Height() * y};
}

// The lowest layer sets the colours for the whole stack. A layer without an owner counts as its
// own lowest layer, and a lowest layer that isn't an image gives no profile.
const TPXICC* DocumentProfileOf(TPXLayer& layer) {
    TPXLayer& lowest = layer.Owner() ? layer.Owner()->GetLayer(0) : layer;
    return lowest.Kind() == pxlkImage ? ProfileForDocument(lowest.Bitmap()->ColorProfileOpt()) : nullptr;
}

TDocumentColors DocumentColorsOf(TPXLayer& layer) {
    return TDocumentColors(DocumentProfileOf(layer));
}

void NameDocumentProfile(TPXLayer& layer) {
    const TPXICC* const profile = DocumentProfileOf(layer);
    TPXBitmap* const picture = layer.Kind() == pxlkImage && !layer.IsMask() ? layer.Bitmap() : nullptr;
    // Attaches the profile without converting anything, so the pixels must already be in the
    // colours of the document.
    if (profile && picture && ScreenFormats.Has(picture->PixelFormat()))
        picture->ColorProfile().Assign(*profile);
}

TColor InDocument(TPXLayer& layer, TColor chosen) {
    const TDocumentColors colors = DocumentColorsOf(layer);
    // clNone means that there is no colour. Converting it would turn it into a real one.
    return colors.AreSRGB() || chosen == clNone ? chosen : colors.FromScreen(ColorToTRGB(chosen)).ToColor();
}

TPlacedBitmap LookOf(TPXLayer& layer, TPXLayer* mask, TDPoint scale, const TLookOptions& how) {
    const TSize size = UprightPixels(layer, scale);
    // Borders, blurs and feathering take a single factor. Scales of 2 and 1 give 1.5.
    const double meanScale = (scale.X + scale.Y) / 2;
    auto* picture = dynamic_cast<TPXImageLayer*>(&layer);
    // Pictures are scaled as a whole, while other layers draw just the part that PartToDraw finds.
    TPlacedBitmap look =
        picture ? Upright(*picture, size, how.Filter) : layer.Drawn(size, PartToDraw(layer, scale, how), how);
    if (!picture && !how.Colors.AreSRGB())
        how.Colors.FromScreen(look.Change());
    SmoothEdges(look, layer, meanScale, how);
    if (mask)
        ApplyMask(look, layer, *mask, meanScale);
    if (mask && how.ForScreen)
        look.Change(); // painting uses only the bitmap's own alpha
    if (picture) {
        // The border follows the mask, which would otherwise hide parts of it, and precedes the
        // rotation, so that it turns with the picture.
        if (const int border = layer.ScaledBorderWidth(meanScale); border > 0)
            DrawBorder(look.Change(), how.Colors.FromScreen(ColorToTRGB(layer.BorderColor())).ToColor(),
                       border);
        if (layer.Rotate() != 0)
            Turn(look, layer, meanScale, how);
        // The handler gets the layer's index, which a layer outside the view doesn't have.
        if (TPXLayerHost* view = layer.Owner(); view && view->HasBeforeDrawLayer() && layer.LayerIndex() >= 0)
            view->DoBeforeDrawLayer(look.Change(), layer.LayerIndex());
    }
    if (layer.Flip() != fdNone) {
        look.Change().Flip(layer.Flip());
        // Own need not lie in the middle, as a drawn layer may reach further beyond its box on one
        // side. The shadow is added after the flip, so its offset isn't mirrored.
        look.Own = Mirrored(look.Own, BitmapSize(*look), layer.Flip());
    }
    ApplyEffects(look, layer, meanScale, how);
    return look;
}

// The result is in scaled pixels from the corner of the upright box, so it may start below 0 where
// the drawing reaches beyond the box.
TRect PartToDraw(TPXLayer& layer, TDPoint scale, const TLookOptions& how) {
    const TSize size = UprightPixels(layer, scale);
    const TRect box = Bounds(0, 0, layer.Width(), layer.Height()), drawn = layer.DrawnBox();
    const auto pixels = [](int length, double factor) { return RoundCoordinate(std::ceil(length * factor)); };
    // Fractions round outwards. If a box 100 wide is drawn from -3 to 105 at a scale of 1.5, the
    // part runs from -5 to 150 + 8 = 158.
    const TRect whole{-pixels(box.Left - drawn.Left, scale.X), -pixels(box.Top - drawn.Top, scale.Y),
                      size.Width + pixels(drawn.Right - box.Right, scale.X),
                      size.Height + pixels(drawn.Bottom - box.Bottom, scale.Y)};
    if (!how.Seen)
        return whole;
    // The seen area refers to the flipped layer, but drawing happens before the flip, so the area
    // is mirrored back.
    const TRect seen = Mirrored(TDRect(how.Seen->Left * scale.X, how.Seen->Top * scale.Y,
                                       how.Seen->Right * scale.X, how.Seen->Bottom * scale.Y)
                                    .ToRect(),
                                size, layer.Flip());
    const int reach = ReachOfEffects(layer, (scale.X + scale.Y) / 2, how);
    const TRect part = Intersection(whole, Inflated(seen, reach));
    // If nothing is in view, a single pixel remains, so that the later steps have a bitmap to work
    // on.
    return part.IsEmpty() ? Bounds(0, 0, 1, 1) : part;
}

// Maps pixels of an upright bitmap of the given size to the picture. Without rotation, for a layer
// at 50 that is 200 wide and a bitmap 100 wide, pixel 10 lands at 10 * 2 + 50 = 70.
QTransform ToPicture(const TPXLayer& layer, TSize pixels, double detail) {
    const TRect place = CoveredRect(layer);
    QTransform map;
    if (IsTurned(layer)) {
        const TSize upright = UprightPixels(layer, {detail, detail}), turned = TurnedPixels(layer, detail);
        // Turns around the middle of the bitmap after scaling it to the upright size. The second
        // scaling absorbs the rounding of the turned size, so the result fills the covered
        // rectangle as the painted look does.
        map = QTransform::fromTranslate(-pixels.Width / 2.0, -pixels.Height / 2.0) *
              QTransform::fromScale(double(upright.Width) / pixels.Width,
                                    double(upright.Height) / pixels.Height) *
              QTransform().rotate(-layer.Rotate()) *
              QTransform::fromScale(double(place.Width()) / turned.Width,
                                    double(place.Height()) / turned.Height) *
              QTransform::fromTranslate((place.Left + place.Right) / 2.0, (place.Top + place.Bottom) / 2.0);
    } else {
        map = QTransform::fromScale(double(layer.Width()) / pixels.Width,
                                    double(layer.Height()) / pixels.Height) *
              QTransform::fromTranslate(layer.PosX(), layer.PosY());
    }
    // Mirrors about the middle of the covered rectangle, after everything else. If it runs from 50
    // to 250, 70 becomes 230.
    if (layer.Flip() == fdHorizontal)
        map *= QTransform(-1, 0, 0, 1, place.Left + place.Right, 0);
    else if (layer.Flip() == fdVertical)
        map *= QTransform(1, 0, 0, -1, 0, place.Top + place.Bottom);
    return map;
}

TSize TurnedPixels(const TPXLayer& layer, double detail) {
    const TSize upright = UprightPixels(layer, {detail, detail});
    // Measured between pixel centres: the columns 0 to 3 have their middle at 1.5.
    const TDPoint middle{(upright.Width - 1) / 2.0, (upright.Height - 1) / 2.0};
    return CalcRotatedSizeInt(upright.Width, upright.Height, middle, layer.Rotate());
}

// Finds how many pixels to render per picture pixel, so that zooming in reveals detail of a bitmap
// that is shown reduced. The layer must have an owner.
double DetailInView(const TPXLayer& picture) {
    const int columns = picture.OriginalWidth(), rows = picture.OriginalHeight();
    const double zoom = std::max(picture.Owner()->ZoomX() / 100, 1.0);
    // A bitmap of 4000 columns in a layer 1000 wide offers a detail of 4, if its rows allow as
    // much. At a zoom of 200 percent, 2 is enough.
    const double detail =
        std::clamp(std::min(columns / picture.WidthD(), rows / picture.HeightD()), 1.0, zoom);
    const TDPoint turned = CalcRotatedSize(picture.Width(), picture.Height(), picture.Rotate());
    const double most = std::max(MostRenderedPixels, 4.0 * columns * rows);
    // Detail counts in both directions, so the limit for the number of pixels enters as a square
    // root. It may push the result below 1.
    return std::min(detail, std::sqrt(most / (turned.X * turned.Y)));
}

// Turning a box about any point equals turning it about its middle and then shifting it. This
// returns the box with that shift but without the turn, which is left to the caller.
TDRect BoxTurnedAboutItsMiddle(const TPXLayer& layer) {
    const TDPoint middle(layer.PosXD() + layer.Width() / 2.0, layer.PosYD() + layer.Height() / 2.0);
    const TDPoint turned = RotateDPointXY(middle,
                                          {layer.PosXD() + layer.Width() * layer.RotateCenterX(),
                                           layer.PosYD() + layer.Height() * layer.RotateCenterY()},
                                          layer.Rotate());
    TDRect box = layer.LayerRect();
    box.Offset(turned.X - middle.X, turned.Y - middle.Y);
    return box;
}

TRect TurnedPlace(const TPXLayer& layer, TSize size) {
    const TRect box = layer.LayerRect();
    const QPointF middle =
        Turning(layer).map(QPointF(box.Left + box.Width() / 2.0, box.Top + box.Height() / 2.0));
    // Rotation leaves rounding errors on both sides of whole numbers.
    constexpr double Half = 0.5 + 1e-6;
    // With the middle at 150 and a width of 301, -0.5 + 0.500001 rounds down to 0. It still does
    // if the middle arrives as 149.9999999, so the place doesn't jump by a pixel.
    return Bounds(int(std::floor(middle.x() - size.Width / 2.0 + Half)),
                  int(std::floor(middle.y() - size.Height / 2.0 + Half)), size.Width, size.Height);
}

// The area of the layer itself, without its shadow. A flip doesn't matter, as it mirrors the layer
// within this area.
TRect CoveredRect(const TPXLayer& layer) {
    return IsTurned(layer) ? TurnedPlace(layer, TurnedPixels(layer, 1)) : layer.LayerRect();
}

TRect DrawnRect(TPXLayer& layer) {
    if (layer.Kind() == pxlkImage)
        return CoveredRect(layer);
    // DrawnBox is relative to the layer's box and may exceed it, so it is mirrored within the box
    // before it moves to the layer's position.
    TRect drawn = Mirrored(layer.DrawnBox(), {layer.Width(), layer.Height()}, layer.Flip());
    drawn.Offset(layer.PosX(), layer.PosY());
    return drawn;
}

TRect CroppedRect(const TPXLayer& layer, const TRect& background, bool areAllCropped) {
    const TRect covered = CoveredRect(layer);
    return areAllCropped || layer.Cropped() ? Intersection(covered, background) : covered;
}

std::optional<TRect> CroppingRect(const TPXLayer& background) {
    return IsEmptyBackground(background, false) ? std::nullopt : std::optional(background.LayerRect());
}

bool IsEmptyBackground(const TPXLayer& lowest, bool isAlone) {
    // Both the bitmap and the layer must be smaller than 2 by 2, since a tiny picture may have
    // been enlarged on purpose. For a lone layer, the view decides whether a picture of one pixel
    // was really put there.
    return lowest.Kind() == pxlkImage && lowest.OriginalWidth() < 2 && lowest.OriginalHeight() < 2 &&
           lowest.Width() < 2 && lowest.Height() < 2 &&
           (!isAlone || (lowest.Owner() && !lowest.Owner()->HasPicture()));
}

bool IsEmptyBackground(const TPXLayer& layer) {
    // The first test also ensures that there is an owner for the second.
    return IsBackground(layer) && IsEmptyBackground(layer, layer.Owner()->LayersCount() == 1);
}

bool IsBackground(const TPXLayer& layer) {
    return layer.Owner() && &layer == &layer.Owner()->GetLayer(0);
}

bool IsCropped(const TPXLayer& layer) {
    const bool isMeant = layer.Cropped() || (layer.Owner() && layer.Owner()->LayersCropped());
    // An empty background has no area to crop to, so the layers above it stay whole.
    return isMeant && !IsBackground(layer) &&
           !(layer.Owner() && IsEmptyBackground(layer.Owner()->GetLayer(0)));
}

bool IsCroppedInFiles(const TPXLayer& layer) {
    if (layer.Cropped() || layer.IsMask() || !IsCropped(layer))
        return layer.Cropped();
    const TRect covered = CoveredRect(layer);
    // Cropping that comes from the view's setting counts just where the background really cuts
    // something off. The owner exists here, because IsCropped can't otherwise be true for a layer
    // that isn't cropped itself.
    return Intersection(covered, layer.Owner()->GetLayer(0).LayerRect()) != covered;
}

bool HasEffects(const TPXLayer& layer) {
    return layer.AlphaEdgeFeathering() > 0 || layer.InnerGlow.Enabled ||
           (layer.SoftShadow.Enabled && layer.LayerIndex() != 0);
}

// True if, apart from scaling, LookOf would leave the bitmap unchanged, so a new step there
// belongs here too. A mask isn't considered.
bool ShowsPlainBitmap(const TPXLayer& layer) {
    return layer.Kind() == pxlkImage && layer.Rotate() == 0 && layer.Flip() == fdNone &&
           layer.ScaledBorderWidth(1) < 1 && !HasEffects(layer) && layer.EdgeSmoothingColor() == clNone &&
           !(layer.Owner() && layer.Owner()->HasBeforeDrawLayer());
}

TResampleFilter QuickFilter(const TPXLayer& layer, const TPXBitmap& picture, TResampleFilter asked) {
    constexpr TSet<TPXPixelFormat> quick{px1g, px8g, px8p, px24RGB};
    const TPXLayerHost* view = layer.Owner();
    // The quick filter is meant for reduced views of an untouched picture. rfNone tells the caller
    // that it doesn't apply.
    if (asked == rfNone || !view || view->ZoomX() >= 100 || view->ZoomY() >= 100 || !layer.IsOriginalSize() ||
        !ShowsPlainBitmap(layer))
        return rfNone;
    const TPXBitmap* alpha = picture.AlphaChannelOpt();
    const bool isOpaque = !alpha || alpha->Full();
    return isOpaque && !picture.IsVirtual() && quick.Has(picture.PixelFormat()) ? rfFastLinear : rfNone;
}

// Makes the pixels outside `area` transparent, where `corner` is the bitmap's place in the same
// coordinates. A bitmap that lies wholly inside isn't touched.
void ShowOnly(TPXBitmap& bitmap, TPoint corner, const TRect& area) {
    const TRect whole = Bounds(corner.X, corner.Y, bitmap.Width(), bitmap.Height());
    const TRect kept = Intersection(whole, area);
    if (kept == whole)
        return;
    TPXBitmap& alpha = *bitmap.AlphaChannel();
    alpha.SetFull(false);
    for (int y = whole.Top; y < whole.Bottom; ++y) {
        uint8_t* row = alpha.Scanline(y - whole.Top);
        const bool isSeen = y >= kept.Top && y < kept.Bottom && kept.Left < kept.Right;
        // Clears the left side, or the whole row if nothing of it is kept. For a bitmap 100 wide
        // at 10 and an area from 30 to 80, the columns 0 to 19 and 70 to 99 are cleared.
        std::fill_n(row, isSeen ? kept.Left - whole.Left : whole.Width(), 0);
        if (isSeen)
            std::fill(row + (kept.Right - whole.Left), row + whole.Width(), 0);
    }
}

std::unique_ptr<TPXBitmap> AsShown(const TPXBitmap& bitmap) {
    const TPXRectangle whole{0, 0, bitmap.Width(), bitmap.Height()};
    auto shown = NewBitmap(whole.width, whole.height, px24RGB);
    // Without blending, the colours of transparent pixels survive. The alpha channel is carried
    // over separately below.
    bitmap.RenderToTPXBitmap(*shown, whole, whole, {.EnableAlpha = false});
    // Alpha that is stored within the pixels is detached from a copy, as the source must keep its
    // own.
    if (bitmap.AlphaLocation() == iaRGBA)
        shown->ReplaceAlphaChannel(TPXBitmap(bitmap).DetachAlphaChannel(true));
    else if (const auto alpha = bitmap.FittedAlphaChannel())
        shown->ReplaceAlphaChannel(std::make_unique<TPXBitmap>(*alpha));
    return shown;
}

}
