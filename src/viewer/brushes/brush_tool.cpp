/*
 * Turns the brush settings into dabs and lays them along a stroke. EffectiveBrushFill decides how
 * size, shape, dab and merging are chosen, so a temporary eraser changes them together. Fills
 * other than the smart eraser collect their dabs in the overlay of fStroke, which MergeStroke
 * combines with the picture. For the smart eraser, BeginStroke samples a key colour, and a dab
 * then rewrites the picture's alpha at once. Pictures, gradients and soft or turned shapes are
 * drawn into fBrushTempSrc, which is reused until the size or opacity changes or the stroke's
 * buffers are freed.
 */
#include "viewer/brushes/brush_tool.h"

#include <algorithm>
#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "layers/model/layer_look.h"
#include "processing/analysis/statistics.h"
#include "processing/effects/distortion.h"
#include "processing/rows/allocation.h"
#include "processing/transparency/transparency.h"
#include "viewer/brushes/dabs.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

bool IsShapeFill(TPXBrushFill fill) {
    return fill == pxbfSolid || fill == pxbfGradient;
}

bool IsSpray(TPXBrushFill fill) {
    return fill == pxbfSpray || fill == pxbfTexturedSpray;
}

bool IsTexture(TPXBrushFill fill) {
    return fill == pxbfTextured || fill == pxbfCenteredTexture;
}

// Without `size` the dab is as large as the turned picture.
std::unique_ptr<TPXBitmap> CreatePictureDab(const TPXBitmap& picture, double angle, std::optional<TSize> size,
                                            TPXCursorShape shape) {
    TPXBitmap whole(picture);
    whole.SyncAlphaChannel();
    std::unique_ptr<TPXBitmap> dab = ReadArea(whole, {0, 0, whole.Width(), whole.Height()});
    if (angle != 0)
        dab->Rotate(angle, pxrBicubic, clWhite);
    // Fitting follows the turn, which can enlarge the bitmap. Rounding comes last because it needs
    // the final size: 40 x 20 gets corners of 20 x 10 and becomes an ellipse.
    if (size)
        FitDabTo(*dab, *size);
    if (shape == pxcsCircle)
        RoundBitmapCorners(*dab, {dab->Width() / 2, dab->Height() / 2});
    dab->SyncAlphaChannel();
    return dab;
}

}

TPXBrushToolInteraction::TPXBrushToolInteraction(TPixolanView& parent)
    : TPXCursorToolInteraction(
          parent, {pxisBrushPainting, pxiPaintStart, pxiPainting, pxiPaintEnd, pxiPaintCanceled}) {
    fBrushSize = {10, 10};
    fBrushShape = pxcsDefault;
    fFeathering = 0;
    fBrushImage.OnChanged = [this](TPXBitmap&) { UpdateBrushCursor(); };
}

// The brush

void TPXBrushToolInteraction::SetBrushFill(TPXBrushFill fill) {
    if (std::exchange(fBrushFill, fill) != fill)
        UpdateBrushCursor();
}

void TPXBrushToolInteraction::SetBrushRotate(double angle) {
    if (std::exchange(fBrushRotate, angle) != angle)
        UpdateBrushCursor();
}

void TPXBrushToolInteraction::SetBrushPreview(bool preview) {
    if (std::exchange(fBrushPreview, preview) != preview)
        UpdateBrushCursor();
}

bool TPXBrushToolInteraction::LacksItsImage() const {
    return !fTemporaryEraseMode && fBrushFill == pxbfImage && fBrushImage.IsEmpty();
}

TPXBrushFill TPXBrushToolInteraction::EffectiveBrushFill() const {
    return fTemporaryEraseMode ? pxbfEraser : LacksItsImage() ? pxbfSolid : fBrushFill;
}

TPXCursorShape TPXBrushToolInteraction::EffectiveBrushShape() const {
    const TPXBrushFill fill = EffectiveBrushFill();
    if (fBrushShape == pxcsDefault && fill == pxbfImage)
        return pxcsRectangle;
    // Only shape fills and sprays keep round corners. A textured brush or an eraser set to
    // pxcsRoundRect works as a rectangle.
    if (fBrushShape == pxcsRoundRect)
        return IsShapeFill(fill) || IsSpray(fill) ? pxcsRoundRect : pxcsRectangle;
    return TPXCursorToolInteraction::EffectiveBrushShape();
}

// The plain eraser keeps fBrushSize, whatever size the base class reports. A locked picture takes
// the extent of its turned form, so 30 x 10 at 90 degrees gives 10 x 30.
TSize TPXBrushToolInteraction::CurrentBrushSize() const {
    const TPXBrushFill fill = EffectiveBrushFill();
    const TSize pressed = TPXCursorToolInteraction::CurrentBrushSize();
    if (fill != pxbfImage)
        return fill == pxbfEraser ? fBrushSize : pressed;
    if (BrushImageSizeLocked)
        return CalcRotatedExtent(fBrushImage.Width(), fBrushImage.Height(), fBrushRotate);
    // An unlocked picture is never enlarged: a brush of 50 x 50 with a picture of 32 x 20 paints
    // dabs of 32 x 20.
    return {std::min(pressed.Width, fBrushImage.Width()), std::min(pressed.Height, fBrushImage.Height())};
}

bool TPXBrushToolInteraction::IsTurnedShape() const {
    return fBrushRotate != 0 && IsShapeFill(EffectiveBrushFill());
}

bool TPXBrushToolInteraction::ErasesWith(TMouseButton button, bool pen) const {
    // For a pen, one effect that isn't enFalse is enough, so enAuto counts. The mouse needs
    // enTrue, and the default enAuto leaves its right button alone.
    const bool penHasEffects = PenEffects.BrushSizeEnabled != enFalse || PenEffects.OpacityEnabled != enFalse;
    return button == mbRight && (pen ? penHasEffects : RightButtonEraser == enTrue);
}

TRGB TPXBrushToolInteraction::PaintColor() const {
    if (EffectiveBrushFill() != pxbfEraser)
        return InPicture(BrushColor);
    // With clNone the background colour returned here has no effect, since MergeStroke then paints
    // no colours.
    return InPicture(EraserColor == clDefault || EraserColor == clNone ? fParent.Background() : EraserColor);
}

TGrain TPXBrushToolInteraction::Grain(TPXCursorShape shape, TRGB color, int alphaMin, int alphaMax) const {
    const auto pressed = [this](int alpha) {
        // Samples can bring limits that BeginStroke hasn't clamped, so they are clamped before the
        // scaling. At an opacity of 0.5, 84 becomes 42.
        return RoundCoordinate(CurrentOpacity() * std::clamp(alpha, 0, 255));
    };
    return {shape, color, pressed(alphaMin), pressed(alphaMax)};
}

// Showing it

TPXBrushSample TPXBrushToolInteraction::OwnSample() const {
    // A locked picture is described by its size before the turn, since DrawSample applies the
    // angle. The sample points to fBrushImage and must not outlive the tool.
    const bool likeImage = EffectiveBrushFill() == pxbfImage && BrushImageSizeLocked;
    const TSize size = likeImage ? TSize{fBrushImage.Width(), fBrushImage.Height()} : fBrushSize;
    return {size.Width,  size.Height,   fBrushFill,   EffectiveBrushShape(), BrushColor,
            BrushColor2, BrushGradient, fBrushRotate, &fBrushImage};
}

std::unique_ptr<TPXBitmap> TPXBrushToolInteraction::DrawSample(const TPXBrushSample& sample) const {
    if (sample.Fill == pxbfImage && sample.Image && !sample.Image->IsEmpty()) {
        const TSize cut{std::min(sample.Width, sample.Image->Width()),
                        std::min(sample.Height, sample.Image->Height())};
        return CreatePictureDab(*sample.Image, sample.Rotate,
                                BrushImageSizeLocked ? std::nullopt : std::optional(cut), sample.Shape);
    }
    if (IsSpray(sample.Fill) || IsTexture(sample.Fill))
        return DrawGrainySample(sample);
    TBrushTip tip{.Size = {sample.Width, sample.Height},
                  .Shape = sample.Shape,
                  .Color = clWhite,
                  .AntiAlias = HasSoftEdge()};
    if (IsEraser(sample.Fill))
        return CreateBrushShapeBitmap(tip);
    if (!IsShapeFill(sample.Fill))
        return TPXCursorToolInteraction::DrawSample(sample);
    tip.Color = sample.Color1;
    tip.Color2 = sample.Fill == pxbfGradient ? sample.Color2 : TColor(clNone);
    tip.Gradient = sample.Gradient;
    tip.Opacity = CurrentOpacity();
    tip.Angle = sample.Rotate;
    return CreateBrushShapeBitmap(tip);
}

std::unique_ptr<TPXBitmap> TPXBrushToolInteraction::DrawGrainySample(const TPXBrushSample& sample) const {
    // In a sample, -1 means that the tool's own setting applies.
    const auto orOwn = [](auto value, auto own) { return value == -1 ? own : value; };
    const TRect box{0, 0, sample.Width, sample.Height};
    TStrokeOverlay paper(box);
    paper.Cover(box, [&](const TRect& area) { paper.FillColors(area, {255, 255, 255}); });
    const TGrain grain =
        Grain(sample.Shape, ColorToTRGB(sample.Color1), orOwn(sample.TextureAlphaMin, AlphaTextureMin),
              sample.Fill == pxbfSpray ? 255 : orOwn(sample.TextureAlphaMax, AlphaTextureMax));
    // The sample has as many dabs as a short stroke: a single dab of a spray would hardly show.
    const int dabs = std::min(sample.Width, sample.Height) / 3;
    // A sample of 30 x 60 counts as 10 dabs, so the default density of 1.8 is passed as 18.
    if (IsSpray(sample.Fill))
        FillSpray(paper, box, grain, orOwn(sample.SprayDensity, SprayDensity) * dabs,
                  sample.Fill == pxbfTexturedSpray);
    else
        FillTexture(paper, box, grain, sample.Fill == pxbfCenteredTexture);
    return paper.Copy(box);
}

void TPXBrushToolInteraction::ShowBrushCursor() {
    TSize size = Dabbing().Size;
    // The zone cursor is given no angle, so a turned shape gets a square of its longer side: 30 x
    // 18 shows as 30 x 30.
    if (IsTurnedShape())
        size.Width = size.Height = std::max(size.Width, size.Height);
    fParent.SetTempZoneCursor(EffectiveBrushShape(), size.Width, size.Height);
    if (!fBrushPreview || IsEraser(EffectiveBrushFill()))
        return;
    if (const std::unique_ptr<TPXBitmap> preview = GetBrushPreview();
        preview->Width() > 4 && preview->Height() > 4)
        fParent.SetZoneCursorBitmap(preview.get());
}

// Strokes

TRect TPXBrushToolInteraction::BeginStroke(TPoint point, bool userAction) {
    // The minimum is limited first because it is the lower bound for the maximum. A minimum of 300
    // becomes 255 and lifts the maximum to 255 as well.
    AlphaTextureMin = std::clamp(AlphaTextureMin, 0, 255);
    AlphaTextureMax = std::clamp(AlphaTextureMax, AlphaTextureMin, 255);
    // EffectiveBrushFill reports solid for an empty picture brush, yet no stroke begins with it.
    // ContinueStroke refuses in the same way.
    if (LacksItsImage())
        return {};
    if (userAction && EffectiveBrushFill() == pxbfSmartEraser)
        SampleEraserKey(point);
    return TPXCursorToolInteraction::BeginStroke(point, userAction);
}

TRect TPXBrushToolInteraction::ContinueStroke(TPoint point) {
    return LacksItsImage() ? TRect{} : TPXCursorToolInteraction::ContinueStroke(point);
}

TPXCursorToolInteraction::TDabbing TPXBrushToolInteraction::Dabbing() const {
    TSize size = CurrentBrushSize();
    if (IsTurnedShape()) {
        const TPoint turned = CalcRotatedSize(size.Width, size.Height, fBrushRotate).ToPoint();
        size = {turned.X, turned.Y};
    }
    const int step = std::clamp(BrushStep, -LargestSide, LargestSide);
    const bool isSmart = EffectiveBrushFill() == pxbfSmartEraser;
    // A step of -8 gives a hold distance of 8, while 8 gives a grid without one. Sides are at
    // least 1, even if the computed size falls to 0. A smart eraser of 64 x 48 has a spacing of 3,
    // and below 32 pixels it is 1. Direct is set for the smart eraser, whose dabs bypass the
    // overlay.
    return {
        .Size = {std::max(size.Width, 1), std::max(size.Height, 1)},
        .Grid = step,
        .HoldDistance = step < -1 ? -step : 0,
        // Each dab looks at all colours under it. This distance is short enough to keep a round edge round.
        .Spacing = isSmart ? std::max(std::min(size.Width, size.Height) / 16, 1) : 1,
        .OnlyAtEnd = step < -1 ? PaintMode == pxpmDiscrete : step > 1 && PaintMode == pxpmContinuous,
        .AtRest = IsSpray(EffectiveBrushFill()),
        .Direct = isSmart};
}

std::pair<TMsgLanguageWords, TPXOperation> TPXBrushToolInteraction::UndoName() const {
    if (IsEraser(EffectiveBrushFill()))
        return {PXMsg_Eraser, pxopEraser};
    return {PXMsg_PaintBrush, pxopPaintBrush};
}

void TPXBrushToolInteraction::ColorNewArea(const TRect& area) {
    fStroke->Overlay.FillColors(area, PaintColor());
}

// The dab is made once for each stroke, and again when the pen has changed its size or opacity.
const TPXBitmap& TPXBrushToolInteraction::DabSource(TSize size) {
    // Only the size is compared, so a new opacity has to drop the dab, which OpacityChanged does.
    // The returned reference lasts no longer than this dab.
    if (fBrushTempSrc && fBrushTempSrc->IsSize(size.Width, size.Height))
        return *fBrushTempSrc;
    TPXBrushSample sample = OwnSample();
    if (sample.Fill == pxbfImage) {
        fBrushTempSrc = CreatePictureDab(fBrushImage, fBrushRotate, size, sample.Shape);
        // CreatePictureDab takes no opacity, so a picture gets it here. Shapes already have it
        // from DrawSample.
        if (CurrentOpacity() < 1)
            fBrushTempSrc->AlphaFill(uint8_t(RoundCoordinate(CurrentOpacity() * 255)), true);
    } else {
        // Shapes are drawn at their unturned size, as DrawSample applies the angle. FitDabTo then
        // brings the result to the turned size from Dabbing.
        sample.Width = CurrentBrushSizeX();
        sample.Height = CurrentBrushSizeY();
        fBrushTempSrc = DrawSample(sample);
        FitDabTo(*fBrushTempSrc, size);
    }
    DocumentColorsOf(fParent.GetLayer(0)).FromScreen(*fBrushTempSrc);
    return *fBrushTempSrc;
}

void TPXBrushToolInteraction::PaintDab(const TRect& dab) {
    TStrokeOverlay& overlay = fStroke->Overlay;
    const TPXBrushFill fill = EffectiveBrushFill();
    const TPXCursorShape shape = EffectiveBrushShape();
    // A spray or texture dab with a side of 1 pixel falls through to the last branch, which fills
    // it with an alpha of 255.
    const bool hasRoomForGrain = dab.Width() > 1 && dab.Height() > 1;
    if (fill == pxbfSmartEraser) {
        EraseKeyColor(dab);
    } else if (fill == pxbfImage || fill == pxbfGradient ||
               (fill == pxbfSolid && (IsTurnedShape() || HasSoftEdge()))) {
        // A solid brush with round corners also arrives here, even without AntiAlias, because
        // HasSoftEdge counts them. The last branch can only tell rectangles from other shapes.
        const TDabMerging merging = PaintMode != pxpmContinuous ? TDabMerging::Replace
                                    : fill == pxbfSolid         ? TDabMerging::Coverage
                                                                : TDabMerging::Paint;
        MergeDabIntoOverlay(overlay, DabSource({dab.Width(), dab.Height()}), {dab.Left, dab.Top}, merging);
    } else if (IsSpray(fill) && hasRoomForGrain) {
        FillSpray(overlay, dab,
                  Grain(shape, PaintColor(), AlphaTextureMin, fill == pxbfSpray ? 255 : AlphaTextureMax),
                  SprayDensity, fill == pxbfTexturedSpray);
    } else if (IsTexture(fill) && hasRoomForGrain) {
        FillTexture(overlay, dab, Grain(shape, PaintColor(), AlphaTextureMin, AlphaTextureMax),
                    fill == pxbfCenteredTexture);
    } else {
        const auto alpha = uint8_t(fill == pxbfEraser ? RoundCoordinate(CurrentOpacity() * 255) : 255);
        ForEachRunOf(overlay, dab, shape != pxcsRectangle,
                     [&](const auto& run) { std::fill_n(run.Alpha, run.Count, alpha); });
    }
}

// The smart eraser

void TPXBrushToolInteraction::SampleEraserKey(TPoint point) {
    RequireImageLayer(fParent, "Brush");
    // The area reaches 0.8 of the brush size to each side, so a brush of 10 pixels at x = 100
    // samples from 92 to 108. Pen pressure doesn't alter it, as fBrushSize is used.
    const double across = 0.8 * fBrushSize.Width, down = 0.8 * fBrushSize.Height;
    const TRect around{TruncCoordinate(point.X - across), TruncCoordinate(point.Y - down),
                       TruncCoordinate(std::ceil(point.X + across)),
                       TruncCoordinate(std::ceil(point.Y + down))};
    const TRect area = Intersection(around, {0, 0, Picture().Width(), Picture().Height()});
    if (area.IsEmpty())
        return;
    const auto colors = NewBitmap(area.Width(), area.Height(), px24RGB);
    for (int y = area.Top; y < area.Bottom; ++y)
        ReadColors(Picture(), {area.Left, y}, area.Width(), colors->Row<TRGB>(y - area.Top));
    fEraserKeyColor = CalcAverageColorSampled(*colors, {0, 0, area.Width(), area.Height()}, 100,
                                              EffectiveBrushShape() == pxcsCircle)
                          .Color;
}

void TPXBrushToolInteraction::EraseKeyColor(const TRect& dab) {
    const int feathering = std::clamp(fFeathering, 0, 256);
    TRect box = dab;
    const TRect area = Intersection(Inflated(box, feathering), fStroke->PictureRect);
    if (area.IsEmpty())
        return;
    const std::unique_ptr<TPXBitmap> pixels = ReadArea(Picture(), area);
    const TPXBitmap before(*pixels->AlphaChannel());
    // The box moves into the coordinates of the copied area. At the picture's edge it may start
    // below 0, which works because RemoveChromaKeyInRect clips its region.
    box.Offset(-area.Left, -area.Top);
    const TPXChromaKeyOptions& options = fParent.ChromaKeyOptions;
    // The tolerance is doubled: 0.15 becomes 0.3, which admits chroma distances up to 0.1, as the
    // key holds three times the distance. The alpha is what remains after erasing, so a strength
    // of 0.2 gives 204 and full strength gives 0.
    RemoveChromaKeyInRect(
        *pixels, box, EffectiveBrushShape() == pxcsCircle,
        {fEraserKeyColor, 2 * options.Tolerance, options.Saturation, feathering},
        uint8_t(255 - RoundCoordinate(255 * std::clamp(EraserOpacity * CurrentOpacity(), 0.0, 1.0))));
    // A weak eraser must not make transparent pixels visible again.
    before.MergeRectTo(*pixels->AlphaChannel(), 0, 0, 0, 0, area.Width(), area.Height(), pxmmMin);
    ChangePicture({area.Left, area.Top}, *pixels);
}

// Merging

void TPXBrushToolInteraction::MergeStroke(TPXBitmap& stroke, TPXBitmap& picture) const {
    const int width = stroke.Width(), height = stroke.Height();
    const auto paintColors = [&](int transparency) {
        stroke.RenderToTPXBitmapEx(picture, {0, 0, width, height}, {0, 0, width, height}, true, transparency,
                                   rfNone, Operation);
    };
    if (EffectiveBrushFill() == pxbfEraser) {
        const double strength = std::clamp(EraserOpacity, 0.0, 1.0);
        // The stroke's alpha already holds the current opacity, and EraserOpacity scales it once
        // more. Colours follow at the same strength, unless clNone keeps those of the picture.
        stroke.MergeAlphaRectTo(picture, 0, 0, 0, 0, width, height, pxmmSubtract, strength);
        if (EraserColor != clNone)
            paintColors(RoundCoordinate(strength * 255));
    } else if (TransparencyMode == pxtmReplace) {
        // Transparency weights only the alpha that is taken over; the colours are then painted
        // with the full 255.
        stroke.MergeAlphaRectTo(picture, 0, 0, 0, 0, width, height, pxmmReplaceWithSrc, Transparency / 255.0);
        paintColors(255);
    } else {
        TPXCursorToolInteraction::MergeStroke(stroke, picture);
    }
}

}
