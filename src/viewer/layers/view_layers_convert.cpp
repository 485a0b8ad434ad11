// Turning layers into pictures or polygons, and making their size, border and rotation permanent.
#include <algorithm>
#include <cmath>

#include <QTransform>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/curves.h"
#include "foundation/pxwords.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/model/layer_look.h"
#include "processing/geometry/turning.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/mapped_mask.h"

namespace pixolan {

namespace {

// Makes a line or an angle a filled figure as thick as its stroke.
void MakePolygon(TPXPolylineLayer& layer) {
    const TPXDPointArray p = layer.GetPoints(pxpbBitmap);
    // The direction of a segment turned by a quarter and made as long as the stroke is wide. From
    // (0, 0) to (10, 0) with a width of 4 it is (0, 4).
    const auto normal = [&](size_t from) {
        const TDPoint along = UnitVectorBetween(p[from], p[from + 1]);
        return DScale({-along.Y, along.X}, layer.BorderWidth());
    };
    // The given points become one edge, and the thickness is added on one side. The segment above
    // becomes (0, 0), (10, 0), (10, 4), (0, 4).
    if (p.size() == 2)
        layer.SetPointsD(std::array{p[0], p[1], DAdd(p[1], normal(0)), DAdd(p[0], normal(0))}, pxpbBitmap);
    else if (p.size() == 3)
        layer.SetPointsD(std::array{p[0], DAdd(p[0], normal(0)), DAdd(p[1], normal(0)), p[1], p[2],
                                    DSub(p[2], normal(1)), DSub(p[1], normal(1)), p[1]},
                         pxpbBitmap);
    else
        return;
    // Only now, since `normal` reads the old width. The fill shows the stroke from here on, so the
    // border shrinks to 1.
    layer.SetBorderWidth(1);
    layer.SetFillColor(layer.BorderColor());
    layer.SetPolylineClosed(true);
}

// Returns null for a layer that stays as it is.
std::unique_ptr<TPXLayer> Converted(TPXLayer& layer, const TPixolanView::TLayerConversion& how) {
    if (layer.Kind() == pxlkImage || layer.Kind() == how.DestType)
        return nullptr;
    if (how.DestType == pxlkPolyline) {
        auto polyline = std::make_unique<TPXPolylineLayer>(layer.Owner(), layer);
        // Asks the source for its kind, because the new layer is a polyline in any case.
        if (how.MakePolygons && (layer.Kind() == pxlkLine || layer.Kind() == pxlkAngle))
            MakePolygon(*polyline);
        return polyline;
    }
    auto image = std::make_unique<TPXImageLayer>(layer.Owner(), layer, how.QualityFactor, how.CropAlpha);
    // The pixels of a mask aren't colours, so they are left as drawn.
    if (!image->IsMask())
        DocumentColorsOf(layer).FromScreen(*image->Bitmap());
    if (!how.SmoothEdges)
        image->SetApplySmoothing(clNone);
    return image;
}

}

void TPixolanView::LayersConvertLayersEx(int layer, const TLayerConversion& how) {
    // The lowest layer can't be converted by its own index, and only images and polylines are
    // possible results.
    if (layer == 0 || LayersOf(layer).empty() || (how.DestType != pxlkImage && how.DestType != pxlkPolyline))
        return;
    LayersCancelEditor(true);
    // Tells which layers the conversion would leave alone, so that no undo step is made for
    // nothing. Where images are to be converted too, one that is unturned but half transparent
    // doesn't stay, as its opacity has to go into its pixels.
    const auto stays = [&](int index) {
        const TPXLayer& each = LayerAt(index);
        if (each.Kind() != pxlkImage || how.DestType != pxlkImage || !how.ConvertImages)
            return each.Kind() == pxlkImage || each.Kind() == how.DestType;
        return each.Rotate() == 0 && each.Opacity() >= 1;
    };
    const std::vector<int> asked = LayersOf(layer);
    // A ruler that was selected is gone by now.
    if (asked == std::vector{0} || std::ranges::all_of(asked, stays))
        return;
    const TMsgLanguageWords caption =
        how.DestType == pxlkPolyline ? PXMsg_ConvertToPolylineLayer : PXMsg_ConvertToImageLayer;
    // Keeps the replaced layers alive until this function returns, and so beyond `StackChanged`
    // and the updates.
    TLayers gone;
    const auto convert = [&](int index, TPXLayer& each) {
        if (std::unique_ptr<TPXLayer> converted = Converted(each, how)) {
            // The new layer takes the same index, so the indexes that `ChangeLayers` still has to
            // visit remain right.
            gone.push_back(std::exchange(fLayers[size_t(index)], std::move(converted)));
        } else if (how.DestType == pxlkImage && how.ConvertImages) {
            LayersFixRotations(index);
            // The opacity goes into the alpha channel as a byte: 0.2 becomes 51.
            if (each.Opacity() < 1)
                each.Bitmap()->AlphaFill(uint8_t(RoundCoordinate(each.Opacity() * 255)), true);
            // The pixels carry the opacity now. If the layer kept it too, it would count twice.
            each.SetOpacity(1);
            each.InvalidateCache();
        }
        return true;
    };
    ChangeInSteps(*this, how.DoSaveUndo, caption, pxuObjectsAndLayers, pxopConvertLayers, [&] {
        // Runs when this block is left, after the layers have been exchanged, and also if a
        // conversion throws. It reads `fLayersCurrent` only then.
        const TControlScope current = AtEnd([this] { StackChanged(fLayersCurrent, true); });
        ChangeLayers(layer, convert);
        LayersWillChange();
    });
}

void TPixolanView::LayersConvertToImageLayers(int layer, double qualityFactor, bool cropAlpha,
                                              bool convertImages) {
    LayersConvertLayersEx(layer, {pxlkImage, qualityFactor, cropAlpha, convertImages,
                                  WantsLayersUndo(loAutoUndoChangesByCode)});
}

void TPixolanView::ConvertLayer(int index, TPXLayerKind kind, double qualityFactor, bool cropAlpha,
                                bool makePolygon) {
    if (index < 0) // the layer isn't in the stack; negative numbers stand for several layers
        return;
    // Images are included only if the target is an image; for a polyline they stay untouched.
    LayersConvertLayersEx(index, {.DestType = kind,
                                  .QualityFactor = qualityFactor,
                                  .CropAlpha = cropAlpha,
                                  .ConvertImages = kind == pxlkImage,
                                  .DoSaveUndo = WantsLayersUndo(loAutoUndoChangesByCode),
                                  .MakePolygons = makePolygon});
}

void TPixolanView::LayersFixSizes(int layer) {
    // Layers of other kinds report no change, so `ChangeLayers` updates the view only if a size
    // was really fixed.
    ChangeLayers(layer, [this](int, TPXLayer& each) {
        return each.Kind() == pxlkImage && FixLayerSize(static_cast<TPXImageLayer&>(each), MergeSettings());
    });
}

void TPixolanView::LayersFixBorders(int layer) {
    ChangeLayers(layer, [](int, TPXLayer& each) {
        return each.Kind() == pxlkImage && FixLayerBorders(static_cast<TPXImageLayer&>(each));
    });
}

void TPixolanView::LayersFixRotations(int layer) {
    // Looks at the lowest layer even if `layer` names another one, and comes before the first
    // layer is turned.
    if (QuarterTurnsOf(LayerAt(0).Rotate()) < 0)
        MakePixelsSquare();
    ChangeLayers(layer, [this](int index, TPXLayer& each) {
        if (each.Kind() == pxlkImage)
            return FixLayerRotation(static_cast<TPXImageLayer&>(each), MergeSettings(), index > 0);
        // A polyline turns its points instead of pixels. Lines and other kinds keep their angle.
        if (each.Kind() != pxlkPolyline || each.Rotate() == 0)
            return false;
        static_cast<TPXPolylineLayer&>(each).FixRotation();
        return true;
    });
}

// Also true if there is nothing to turn: no current layer, one that isn't an image, or an empty
// bitmap. After a false answer the caller may thus use `CurrentLayer()` and `fPXBitmap` without
// further tests.
bool TPixolanView::IsCurrentLayerUpright() const {
    if (!IsLayerIndex(fLayersCurrent))
        return true;
    const TPXLayer& layer = *fLayers[size_t(fLayersCurrent)];
    return layer.Kind() != pxlkImage || !fPXBitmapValid || fPXBitmap->IsEmpty() ||
           (layer.Rotate() == 0 && layer.Flip() == fdNone);
}

void TPixolanView::MakeCurrentLayerUpright() {
    // Asked once before and once after the change, as the size of the bitmap and the place of the
    // layer may differ by then.
    const auto toPicture = [this] {
        return ToPicture(*CurrentLayer(), {fPXBitmap->Width(), fPXBitmap->Height()});
    };
    if (IsCurrentLayerUpright())
        return;
    TPixolanProc::TUnfinished change =
        BeginLayersChange(*this, WantsLayersUndo(loAutoUndoChangesByUser), PXMsg_RotateLayers, pxuFullLayer,
                          pxopRotateLayers, TChanging::InSteps);
    if (IsCurrentLayerUpright()) // a handler has made it upright
        return change.Commit();
    // Copied before the pixels change, because `PrepareSelecting` and `SelectInMask` work on the
    // view's own mask.
    TPXMask selection;
    if (fSelected)
        selection.Assign(fSelectionMask.get());
    const QTransform before = toPicture();
    {
        const TControlScope silence = HeldNotices();
        // A turned layer gets new pixels from `LayersFixRotations`. One that is only mirrored has
        // its bitmap flipped in place, which must happen before the flag is cleared below.
        if (CurrentLayer()->Rotate() != 0)
            LayersFixRotations(fLayersCurrent);
        else
            fPXBitmap->Flip(CurrentLayer()->Flip());
        CurrentLayer()->SetFlip(fdNone);
        CurrentLayer()->InvalidateCache();
        if (!selection.IsEmpty()) {
            PrepareSelecting();
            // Leads from a new pixel through the picture to the old pixel. In an unscaled layer
            // 100 wide that was mirrored left to right, the position 30 is taken from 70.
            const QTransform toOldPixels = toPicture() * before.inverted();
            SelectInMask(pxspReplace, [&](int) { MapMask(selection, toOldPixels, *fSelectionMask); });
        }
        change.Commit();
    }
    // Stands outside the block, so the view is updated after the notices are let go and the undo
    // step is complete.
    Update();
}

}
