/*
 * Runs the retouching brush, whose effects either show through a painted mask or go straight into
 * the picture. In most modes, PaintDab just marks pixels in the overlay, and ApplyToBrushedArea
 * computes the effect from the picture's colours that ColorNewArea has put there. Smudging paints
 * carried colours into the overlay instead. Inpainting and warping write with ChangePicture at
 * each dab and are completed by FinishDirectStroke. The carried colours, sketches and warper last
 * until FreeStrokeBuffers drops them.
 */
#include "viewer/brushes/retouch_tool.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "bitmap/pixels/warp.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/measuring.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "processing/effects/distortion.h"
#include "processing/effects/pencil_sketch.h"
#include "processing/effects/stylizing.h"
#include "processing/effects/vision_effects.h"
#include "processing/filters/blur.h"
#include "processing/filters/hidden_colors.h"
#include "processing/filters/local_filters.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/tone/hue_saturation.h"
#include "processing/tone/tone.h"
#include "viewer/brushes/dabs.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Beyond this many standard deviations a Gaussian blur has no weights.
constexpr double GaussianReach = 5;
// Sketching the whole of a long stroke takes many seconds. Done in blocks, it takes time only for those that
// the stroke covers, and only once for each.
constexpr int SketchBlock = 64, SketchContext = 16;

// Neighbouring blocks get different pencil lines, but each block gets the same ones every time.
unsigned SketchSeedAt(TPoint place) {
    // The corner block gets 1, the block at column 64 gets 65, and the one at row 64 gets 4194369.
    // Unsigned arithmetic lets large positions wrap around.
    return unsigned(place.Y) * 65537 + unsigned(place.X) + 1;
}

// Only the shorter side grows, and an odd surplus puts the extra pixel at the left or top: 10 wide
// and 15 high becomes 15 by 15, with 3 columns added before and 2 after.
TRect MadeSquare(TRect rect) {
    const int surplus = rect.Height() - rect.Width();
    const int before = (std::abs(surplus) + 1) / 2, after = std::abs(surplus) / 2;
    if (surplus > 0)
        return {rect.Left - before, rect.Top, rect.Right + after, rect.Bottom};
    return {rect.Left, rect.Top - before, rect.Right, rect.Bottom + after};
}

}

TPXRetouchToolInteraction::TPXRetouchToolInteraction(TPixolanView& parent)
    : TPXCursorToolInteraction(
          parent, {pxisRetouching, pxiRetouchStart, pxiRetouching, pxiRetouchEnd, pxiRetouchCanceled}) {}

TPXRetouchToolInteraction::~TPXRetouchToolInteraction() = default;

// Modes

void TPXRetouchToolInteraction::SetRetouchMode(TPXRetouchMode mode) {
    if (std::exchange(fRetouchMode, mode) == mode)
        return;
    // NearestShape depends on the mode, so the shape is set again once the new mode is stored.
    // Warping, for example, turns a rectangle into a circle.
    SetBrushShape(fBrushShape);
    if (mode == pxrmPXVisionInpaint || mode == pxrmPXVisionSmooth)
        fHasVision = PXGlobalSettings().RegisterPlugIns({pxpiPXVision}, false).Has(pxpiPXVision);
    Cancel();
}

// Without the plug-in, inpainting falls back to smudging and the vision smoothing to the plain
// one. Code that chooses an algorithm has to ask here, while fRetouchMode keeps what was selected.
TPXRetouchMode TPXRetouchToolInteraction::EffectiveMode() const {
    if (fRetouchMode == pxrmPXVisionInpaint && !fHasVision)
        return pxrmSmudge;
    return fRetouchMode == pxrmPXVisionSmooth && !fHasVision ? pxrmSmooth : fRetouchMode;
}

TPXCursorShape TPXRetouchToolInteraction::NearestShape(TPXCursorShape shape) const {
    shape = TPXCursorToolInteraction::NearestShape(shape);
    return fRetouchMode == pxrmWarp && shape == pxcsRectangle ? pxcsCircle : shape;
}

TPXCursorShape TPXRetouchToolInteraction::EffectiveBrushShape() const {
    return NearestShape(TPXCursorToolInteraction::EffectiveBrushShape());
}

TSize TPXRetouchToolInteraction::CurrentBrushSize() const {
    // Smudge drops the colours it carries whenever the dab changes its size, so its size has to
    // stay the same during a stroke.
    const bool keepsSize = EffectiveMode() == pxrmSmudge || fRetouchMode == pxrmMotionBlur;
    return keepsSize ? fBrushSize : TPXCursorToolInteraction::CurrentBrushSize();
}

// Strokes

TRect TPXRetouchToolInteraction::BeginStroke(TPoint point, bool userAction) {
    // Comes first, so that a refusal by exception leaves no stroke begun.
    if (fRetouchMode == pxrmWarp)
        RequireImageLayer(fParent, "Warping");
    return TPXCursorToolInteraction::BeginStroke(point, userAction);
}

TPXCursorToolInteraction::TDabbing TPXRetouchToolInteraction::Dabbing() const {
    TDabbing dabbing{CurrentBrushSize()};
    const int side = std::min(dabbing.Size.Width, dabbing.Size.Height);
    const TPXRetouchMode mode = EffectiveMode();
    if (mode == pxrmMotionBlur)
        dabbing.Enlargement = std::clamp(MotionBlurRadius, 0, LargestSide);
    if (mode == pxrmPixelize)
        dabbing.Grid = std::min(BlockSize(), EffectiveBrushShape() == pxcsCircle ? side / 2 : side);
    // Each of these dabs takes milliseconds, and replaces nearly all of the previous dab.
    if (mode == pxrmPXVisionInpaint)
        dabbing.Spacing = std::max(side / 4, 1);
    dabbing.OnlyAtEnd = mode == pxrmSwirl || mode == pxrmWarp;
    // Both modes call ChangePicture from their dabs. As the mode is the effective one, inpainting
    // that has fallen back to smudging isn't direct.
    dabbing.Direct = mode == pxrmPXVisionInpaint || mode == pxrmWarp;
    return dabbing;
}

int TPXRetouchToolInteraction::BlockSize() const {
    // The lower limit of 1 keeps WholeBlocks from dividing by zero.
    return fRetouchMode == pxrmPencilSketch ? SketchBlock : std::clamp(PixelizeBlockSize, 1, LargestSide);
}

// Blocks are counted from the picture's corner, so that the mosaic doesn't move while the stroke grows.
TRect TPXRetouchToolInteraction::WholeBlocks(const TRect& rect) const {
    // Cutting to the picture first keeps positions from being negative, for which the division
    // would round up. With blocks of 10, columns 13 to 27 become 10 to 30. The last block can
    // reach past the picture's edge, so callers that read pixels have to cut again.
    const TRect inside = Intersection(rect, fStroke->PictureRect);
    const auto down = [block = BlockSize()](int position) { return position / block * block; };
    return {down(inside.Left), down(inside.Top), down(inside.Right + BlockSize() - 1),
            down(inside.Bottom + BlockSize() - 1)};
}

TRect TPXRetouchToolInteraction::OverlayAreaFor(const TRect& wanted) const {
    const bool inBlocks = fRetouchMode == pxrmPixelize || fRetouchMode == pxrmPencilSketch;
    // Matches what SketchAtOnce copies for a block: the block widened by the feather, then by the
    // reach of the effect and the one pixel that AreaNeededFor adds.
    const int context = fRetouchMode == pxrmPencilSketch ? SketchContext + 1 + FeatherReach() : 0;
    return Intersection(inBlocks                    ? Inflated(WholeBlocks(wanted), context)
                        : fRetouchMode == pxrmSwirl ? MadeSquare(wanted)
                                                    : wanted,
                        fStroke->PictureRect);
}

void TPXRetouchToolInteraction::ColorNewArea(const TRect& area) {
    const TPXBitmap& picture = Picture();
    fStroke->Overlay.ForEachRun(area, [&](const TStrokeOverlay::TRun& run) {
        ReadColors(picture, run.Start, run.Count, run.Colors);
        // A swirl shows in the whole of its area, not just under the dabs.
        if (fRetouchMode == pxrmSwirl)
            std::fill_n(run.Alpha, run.Count, 255);
    });
}

void TPXRetouchToolInteraction::PaintDab(const TRect& dab) {
    switch (EffectiveMode()) {
    case pxrmSmudge:
        return Smudge(dab);
    case pxrmPXVisionInpaint:
        return Inpaint(dab);
    case pxrmWarp:
        return Warp(dab);
    default:
        // Just the mask changes here, as the overlay already has the picture's colours. Painting a
        // pixel twice makes no difference.
        ForEachRunOf(fStroke->Overlay, dab, EffectiveBrushShape() == pxcsCircle,
                     [](const auto& run) { std::fill_n(run.Alpha, run.Count, 255); });
    }
}

void TPXRetouchToolInteraction::FreeStrokeBuffers() {
    fCarried.reset();
    // Sketches are found by their place and size alone, so those of an earlier stroke would be
    // taken for the new one.
    fSketches.clear();
    fWarper.reset();
    // Has to go along with the warper, because FinishDirectStroke uses the warper whenever this is
    // set.
    fHasWarped = false;
}

// Effects that work dab by dab

// Each dab lays down the carried colour, after picking up a little of the colour under the dab before it.
void TPXRetouchToolInteraction::Smudge(const TRect& dab) {
    const int width = dab.Width(), height = dab.Height();
    // The harder the pressure, the less new colour is picked up and the further the old one is
    // drawn. If the product is 30, the brush takes 10 parts of 255 from each opaque pixel.
    const int pickUp = std::clamp(40 - RoundCoordinate(CurrentOpacity() * 2 * SmudgePressure), 0, 255);
    // A new brush carries nothing, which its alpha of 0 marks. It picks up its first colours from
    // under the dab itself.
    if (!fCarried || !fCarried->IsSize(width, height)) {
        fCarried = NewBitmap(width, height, px24RGB, clBlack, 0);
        fSmudgePreviousPt = {dab.Left, dab.Top};
    }
    const TRect from = Bounds(fSmudgePreviousPt.X, fSmudgePreviousPt.Y, width, height);
    const TRect inside = Intersection(from, fStroke->PictureRect);
    // Colours come from the picture as it was before the stroke, so a smear isn't picked up again.
    const std::unique_ptr<TPXBitmap> picture = inside.IsEmpty() ? nullptr : PictureBefore(inside);
    for (int y = inside.Top; y < inside.Bottom; ++y) {
        auto [left, right] =
            EffectiveBrushShape() == pxcsCircle ? EllipseColumns(from, y) : std::pair{from.Left, from.Right};
        left = std::max(left, inside.Left);
        // Also ends each row when the area lies beside the picture, before the null `picture` is
        // used.
        const int count = std::min(right, inside.Right) - left;
        if (count <= 0)
            continue;
        const TRGB* colors = picture->Row<TRGB>(y - inside.Top) + (left - inside.Left);
        const uint8_t* alpha = picture->AlphaChannel()->Scanline(y - inside.Top) + (left - inside.Left);
        TRGB* carried = fCarried->Row<TRGB>(y - from.Top) + (left - from.Left);
        uint8_t* carriedAlpha = fCarried->AlphaChannel()->Scanline(y - from.Top) + (left - from.Left);
        for (size_t i = 0; i < size_t(count); ++i) {
            if (alpha[i] == 0)
                continue;
            // Where the brush carries no colour yet, it takes the whole of the new one.
            carried[i] =
                Mixed(carried[i], colors[i], carriedAlpha[i] == 0 ? 255 : std::min<int>(pickUp, alpha[i]));
            // Halving limits the carried alpha to 128, so a dab covers what lies below it by about
            // half. Rounding up keeps even an alpha of 1 from becoming 0, which would mean that
            // nothing is carried.
            carriedAlpha[i] = uint8_t((alpha[i] + 1) / 2);
        }
    }
    fSmudgePreviousPt = {dab.Left, dab.Top};
    // Stands between picking up and merging: it needs the colours just carried, and the merge
    // mixes with what it leaves in the overlay.
    ClearHiddenColorsUnder(dab);
    MergeDabIntoOverlay(fStroke->Overlay, *fCarried, fSmudgePreviousPt, TDabMerging::OverPicture);
}

// Keeps the carried colour from mixing with the hidden colours of fully transparent pixels.
void TPXRetouchToolInteraction::ClearHiddenColorsUnder(const TRect& dab) {
    const TRect inside = Intersection(dab, fStroke->PictureRect);
    if (inside.IsEmpty() || PictureIsOpaque())
        return;
    const std::unique_ptr<TPXBitmap> alpha = PictureBefore(inside)->DetachAlphaChannel();
    fStroke->Overlay.ForEachRun(inside, [&](const TStrokeOverlay::TRun& run) {
        const uint8_t* opacity = alpha->Scanline(run.Start.Y - inside.Top) + (run.Start.X - inside.Left);
        const TRGB* carried = fCarried->Row<TRGB>(run.Start.Y - dab.Top) + (run.Start.X - dab.Left);
        for (int i = 0; i < run.Count; ++i)
            if (opacity[i] == 0 && run.Alpha[i] == 0)
                run.Colors[i] = carried[i];
    });
}

void TPXRetouchToolInteraction::Inpaint(const TRect& dab) {
    const int range = InpaintRange();
    // The square adds the range on both sides of the average dab side: a dab of 20 by 20 with a
    // range of 5 gives a square of 30.
    const int side = (dab.Width() + dab.Height()) / 2 + 2 * range;
    const TRect square =
        Bounds(dab.Left + (dab.Width() - side) / 2, dab.Top + (dab.Height() - side) / 2, side, side);
    const TRect area = Intersection(square, fStroke->PictureRect);
    if (area.IsEmpty())
        return;
    // `hole` holds this dab alone, so just its pixels are filled now. The stroke's overlay gets
    // the same mark, from which InpaintStroke later knows all that was painted.
    TStrokeOverlay hole(area);
    for (TStrokeOverlay* painted : {&hole, &fStroke->Overlay}) {
        painted->Cover(area, [&](const TRect& part) { painted->FillColors(part, {}); });
        ForEachRunOf(*painted, dab, EffectiveBrushShape() == pxcsCircle,
                     [](const auto& run) { std::fill_n(run.Alpha, run.Count, 255); });
    }
    ChangePicture({area.Left, area.Top}, *Inpainted(area, hole));
}

// Each dab also takes colours from the dabs before it, and so draws them along. In the end, the stroke is
// filled once more with colours from beside it. This is done in tiles, as the library is slow with long
// holes.
void TPXRetouchToolInteraction::InpaintStroke() {
    constexpr int TileSize = 1024;
    TStrokeOverlay& hole = fStroke->Overlay;
    const TRect all = hole.Area();
    const int context = std::max(fBrushSize.Width, fBrushSize.Height) + InpaintRange();
    for (int top = all.Top; top < all.Bottom; top += TileSize)
        for (int left = all.Left; left < all.Right; left += TileSize) {
            const TRect tile = Bounds(left, top, TileSize, TileSize);
            if (!hole.IsPaintedIn(tile))
                continue;
            // The surroundings give the fill its source colours. Painted pixels among them are
            // filled too, but stay marked until their own tile comes.
            const TRect area = Intersection(Inflated(tile, context), all);
            ChangePicture({area.Left, area.Top}, *Inpainted(area, hole));
            // Clearing the mark after the fill turns this tile into a source of colours for the
            // tiles that follow.
            hole.ForEachRun(tile, [](const auto& run) { std::fill_n(run.Alpha, run.Count, 0); });
        }
}

// Returns a part of the picture, with the painted pixels filled.
std::unique_ptr<TPXBitmap> TPXRetouchToolInteraction::Inpainted(const TRect& area,
                                                                const TStrokeOverlay& hole) const {
    std::unique_ptr<TPXBitmap> pixels = ReadArea(Picture(), area);
    // The library gets colours without transparency. Spreading the visible colours first keeps
    // hidden ones from being drawn into the hole, and the picture's own alpha returns at the end.
    std::unique_ptr<TPXBitmap> alpha = pixels->DetachAlphaChannel();
    SpreadVisibleColors(*pixels, *alpha);
    InpaintBitmap(*pixels, *hole.Copy(area)->AlphaChannel(), InpaintRange(), InpaintMethod);
    pixels->ReplaceAlphaChannel(std::move(alpha));
    return pixels;
}

void TPXRetouchToolInteraction::Warp(const TRect& dab) {
    const TPoint point{dab.Left + dab.Width() / 2, dab.Top + dab.Height() / 2};
    // The first dab sets up the warper and changes nothing in the picture; later dabs drag from
    // there. A stroke that starts outside the picture never gets a warper, so all its dabs are
    // without effect.
    if (fWarper) {
        fWarper->UpdateWarp({point.X - fWarpOrigin.X, point.Y - fWarpOrigin.Y});
        fHasWarped = true;
        ShowWarp();
    } else if (fStroke->PictureRect.Contains(fStroke->Start)) {
        // The area that the warp can move or take pixels from.
        const TRect area =
            Intersection(Inflated(dab, 8 * std::max(dab.Width(), dab.Height())), fStroke->PictureRect);
        fWarpOrigin = {area.Left, area.Top};
        const std::unique_ptr<TPXBitmap> pixels = ReadArea(Picture(), area);
        SpreadVisibleColors(*pixels, *pixels->AlphaChannel());
        fWarper = std::make_unique<TPXWarper>(*pixels);
        fWarper->BeginWarp({point.X - area.Left, point.Y - area.Top}, {dab.Width(), dab.Height()});
    }
}

void TPXRetouchToolInteraction::ShowWarp() {
    const TPoint place = fWarper->WarpedImagePosition();
    ChangePicture({fWarpOrigin.X + place.X, fWarpOrigin.Y + place.Y}, fWarper->WarpedImage());
}

void TPXRetouchToolInteraction::FinishDirectStroke() {
    // A stroke that hasn't grown was already filled by its own dab.
    if (fStroke->HasGrown)
        InpaintStroke();
    if (!fHasWarped)
        return;
    fWarper->EndWarp();
    ShowWarp();
}

// Effects that show through the stroke

// Returns how far away the pixels lie that the effect looks at, or nothing when it depends on the whole
// stroke.
std::optional<double> TPXRetouchToolInteraction::EffectReach() const {
    switch (EffectiveMode()) {
    case pxrmSmudge:
        return GaussianReach * SmudgeBlur;
    case pxrmBlur:
        return GaussianReach * BlurRadius;
    case pxrmUnsharpen:
        return GaussianReach * UnsharpenRadius;
    case pxrmMotionBlur:
        // A negative angle follows the stroke, so each move can change the blur everywhere. With a
        // fixed angle, the reach is known.
        return MotionBlurAngle < 0 ? std::nullopt : std::optional(2.0 * MotionBlurRadius);
    case pxrmSharpen:
        return SharpenNeighbourhood;
    case pxrmSmooth:
        return SmoothRadius;
    case pxrmPXVisionSmooth:
        return DenoiseReach;
    case pxrmPencilSketch:
        return SketchContext;
    case pxrmBrightness:
    case pxrmSaturation:
        return 0;
    default:
        return {};
    }
}

TRect TPXRetouchToolInteraction::AreaNeededFor(const TRect& part) const {
    if (fRetouchMode == pxrmPixelize)
        return WholeBlocks(part);
    const std::optional<double> reach = EffectReach();
    // The extra pixel makes up for the fraction cut off: a reach of 7.5 gives 8. Effects without a
    // known reach need the whole overlay.
    return reach ? Inflated(part, std::clamp(TruncCoordinate(*reach), 0, LargestSide) + 1)
                 : BoxAround(part, fStroke->Overlay.Area());
}

// The slow effects look much the same piece by piece. Applied to the whole of a long stroke, they would hold
// up each move of the mouse.
TRect TPXRetouchToolInteraction::AreaNeededToShow(const TRect& part) const {
    constexpr int Context = 32;
    const bool isSlow = (fRetouchMode == pxrmAutoSharpen || fRetouchMode == pxrmMotionBlur) &&
                        fStroke->Overlay.Area().Area() > 512 * 512;
    // Applies above 262144 pixels, such as 600 by 500. Motion blur at a fixed angle has a known
    // reach and goes the exact way.
    return isSlow && !EffectReach() ? Inflated(part, Context) : AreaNeededFor(part);
}

std::vector<TRect> TPXRetouchToolInteraction::PartsToMerge(const TRect& area) {
    if (fRetouchMode != pxrmPencilSketch)
        return TPXCursorToolInteraction::PartsToMerge(area);
    std::vector<TRect> parts;
    const TRect blocks = WholeBlocks(area);
    for (int top = blocks.Top; top < blocks.Bottom; top += SketchBlock)
        for (int left = blocks.Left; left < blocks.Right; left += SketchBlock)
            if (const TRect block =
                    Intersection(Bounds(left, top, SketchBlock, SketchBlock), fStroke->PictureRect);
                fStroke->Overlay.IsPaintedIn(Inflated(block, FeatherReach())))
                parts.push_back(block);
    // Fills fSketches in advance, so that Sketch finds these blocks there.
    SketchAtOnce(parts);
    return parts;
}

// Replaces the colours of fully transparent pixels, which don't belong to the picture.
void TPXRetouchToolInteraction::PrepareForEffect(TPXBitmap& stroke, const TRect& place) {
    // Set before the early return, as Sketch needs the place for its lookup and its seed with
    // opaque pictures too.
    fEffectPlace = {place.Left, place.Top};
    if (PictureIsOpaque())
        return;
    const std::unique_ptr<TPXBitmap> alpha =
        PictureBefore(Intersection(place, fStroke->PictureRect))->DetachAlphaChannel();
    // Smudging can paint on transparent pixels. The larger alpha makes these count as visible, so
    // spreading doesn't replace their colours.
    if (EffectiveMode() == pxrmSmudge)
        stroke.AlphaChannel()->MergeRectTo(*alpha, 0, 0, 0, 0, alpha->Width(), alpha->Height(), pxmmMax);
    SpreadVisibleColors(stroke, *alpha);
}

void TPXRetouchToolInteraction::MergeStroke(TPXBitmap& stroke, TPXBitmap& picture) const {
    if (EffectiveMode() == pxrmSmudge)
        return TPXCursorToolInteraction::MergeStroke(stroke, picture);
    // Apart from smudging, effects change colours and leave transparency alone, so the alpha is
    // set aside during the merge.
    std::unique_ptr<TPXBitmap> alpha = picture.DetachAlphaChannel();
    TPXCursorToolInteraction::MergeStroke(stroke, picture);
    picture.ReplaceAlphaChannel(std::move(alpha));
}

double TPXRetouchToolInteraction::MotionAngle() const {
    const bool follows = MotionBlurAngle < 0 && fStroke;
    return NormalizeAngleDeg(follows ? RadiansToDegrees(CalcLineAngle(fStroke->Start, fStroke->Last))
                                     : MotionBlurAngle);
}

void TPXRetouchToolInteraction::ApplyToBrushedArea(TPXBitmap& bitmap) {
    // A custom handler gets the bitmap with the mask still in its alpha channel, unlike the
    // built-in effects.
    if (fRetouchMode == pxrmCustom)
        return ApplyCustomEffect(bitmap);
    // The alpha channel holds the dabs, not the transparency of the picture.
    std::unique_ptr<TPXBitmap> mask = bitmap.DetachAlphaChannel();
    ApplyEffect(bitmap);
    if (mask)
        bitmap.ReplaceAlphaChannel(std::move(mask));
}

void TPXRetouchToolInteraction::ApplyEffect(TPXBitmap& bitmap) {
    const int width = bitmap.Width(), height = bitmap.Height();
    const TRect all{0, 0, width, height};
    switch (EffectiveMode()) {
    case pxrmSmudge:
        // A single dab isn't blurred. Without a stroke, the blur is applied as well.
        if (!fStroke || fStroke->HasGrown)
            GaussianBlurBitmap(bitmap, SmudgeBlur);
        return;
    case pxrmBlur:
        return GaussianBlurBitmap(bitmap, BlurRadius);
    case pxrmMotionBlur:
        return MotionBlurBitmap(bitmap, MotionAngle(), MotionBlurRadius, MotionBlurSigma);
    case pxrmAutoSharpen:
        return AutoSharpBitmap(bitmap, AutoSharpenIntensity, AutoSharpenRate);
    case pxrmSharpen:
        return SharpenBitmap(bitmap, all, SharpenIntensity, SharpenNeighbourhood);
    case pxrmUnsharpen:
        return UnsharpMaskBitmap(bitmap, all, {UnsharpenRadius, UnsharpenAmount, UnsharpenThreshold});
    case pxrmSmooth:
        return SymmetricNearestNeighbourBitmap(bitmap, SmoothRadius);
    case pxrmPixelize:
        return PixelizeBitmap(bitmap, all, BlockSize());
    case pxrmBrightness:
        return AdjustIntensityRGB(bitmap, all,
                                  {BrightnessAdjustment, BrightnessAdjustment, BrightnessAdjustment});
    case pxrmSaturation:
        return AdjustSaturationBitmap(bitmap, SaturationAmount + 100);
    case pxrmWave:
        return WaveBitmap(bitmap, {WaveAmplitude, WaveLength, WavePhase});
    case pxrmPencilSketch:
        return Sketch(bitmap);
    case pxrmPXVisionSmooth:
        return DenoiseBitmap(bitmap, DenoiseFilterStrength);
    case pxrmSwirl:
        return SwirlBitmap(bitmap, {width / 2.0, height / 2.0}, std::max(width, height) / 2.0, SwirlTwists);
    case pxrmCustom:
    case pxrmPXVisionInpaint:
    case pxrmWarp:
        return;
    }
}

// Sketches are kept, as many moves of the mouse touch the same block, and drawing it takes much longer than a
// move.
void TPXRetouchToolInteraction::Sketch(TPXBitmap& block) const {
    const auto known = fSketches.find({fEffectPlace.X, fEffectPlace.Y, block.Width(), block.Height()});
    if (known != fSketches.end())
        block.AssignImage(std::as_const(*known->second));
    else
        DrawSketch(block, fEffectPlace);
}

// Takes the place as an argument, because several blocks are drawn at the same time and
// fEffectPlace holds just one.
void TPXRetouchToolInteraction::DrawSketch(TPXBitmap& block, TPoint place) const {
    PencilSketchBitmap(block, {.GrayScale = PencilSketchGray,
                               .LevelSteps = PencilSketchLevels,
                               .LineThickness = PencilSketchThickness,
                               .LineAlpha = PencilSketchAlpha,
                               .LineDensity = PencilSketchDensity,
                               .Seed = SketchSeedAt(place)});
}

// Sketches all blocks in one go, as a single one is too small to be spread over threads.
void TPXRetouchToolInteraction::SketchAtOnce(const std::vector<TRect>& blocks) {
    std::vector<std::pair<TRect, std::unique_ptr<TPXBitmap>>> sketches;
    for (const TRect& block : blocks) {
        // Has to give the same place and size that Sketch looks up later, or the block would be
        // drawn again.
        const TRect place =
            Intersection(AreaNeededFor(Inflated(block, FeatherReach())), fStroke->Overlay.Area());
        if (fSketches.contains({place.Left, place.Top, place.Width(), place.Height()}))
            continue;
        auto colors = fStroke->Overlay.Copy(place);
        // Preparation stays outside the threads, as it writes fEffectPlace.
        PrepareForEffect(*colors, place);
        colors->DetachAlphaChannel();
        sketches.emplace_back(place, std::move(colors));
    }
    const int count = int(sketches.size());
    // Each index belongs to one band, so no two threads draw on the same bitmap.
    RunInBandCount(GetImageProcThreadCount(count, INT32_MAX), count, [&](int, int first, int end) {
        for (int i = first; i < end; ++i)
            DrawSketch(*sketches[size_t(i)].second,
                       {sketches[size_t(i)].first.Left, sketches[size_t(i)].first.Top});
    });
    // The map is filled after the drawing, since threads adding to it together would disturb each
    // other.
    for (auto& [place, sketch] : sketches)
        fSketches[{place.Left, place.Top, place.Width(), place.Height()}] = std::move(sketch);
}

void TPXRetouchToolInteraction::ApplyCustomEffect(TPXBitmap& bitmap) {
    const int width = bitmap.Width(), height = bitmap.Height();
    if (!fParent.OnCustomRetouch)
        return ConvertRectToGray(bitmap, {0, 0, width, height});
    fParent.Fire(fParent.OnCustomRetouch, fParent, bitmap);
    // The mask and the merge rely on the old size. The pixel format may change, and is turned back
    // into px24RGB below.
    if (!bitmap.IsSize(width, height))
        throw EPXException(QStringLiteral("Brush size cannot be changed in Retouch event!"));
    bitmap.SetPixelFormat(px24RGB);
    bitmap.SyncAlphaChannel();
}

}
