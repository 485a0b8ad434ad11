// Cutting the current layer to the crop's frame.
#include <cmath>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/tools/crop_tool.h"

namespace pixolan {

TRect TPXCropToolInteraction::CutRect() const {
    // A whole number may come back from the screen a little too small.
    const auto pixel = [](double position) { return TruncCoordinate(std::floor(position + 1e-6)); };
    const TDPoint first = fBitmapPolygon[0], last = fBitmapPolygon[2];
    return OrderRect({pixel(first.X), pixel(first.Y), pixel(last.X), pixel(last.Y)});
}

// A rectangle that is turned over a stretched picture is no rectangle of its pixels.
bool TPXCropToolInteraction::CutsQuadrilateral() const {
    const TDPoint first = ToScreen(TDPoint(0, 0)), next = ToScreen(TDPoint(1, 1));
    const double across = next.X - first.X, down = next.Y - first.Y;
    return fMode == pxctmPerspective || (Rotation != 0 && std::abs(across / down - 1) > 0.005);
}

void TPXCropToolInteraction::ImageChanged(int changeSource) {
    fPictureWasCut = fPictureWasCut || changeSource != LayersChanged;
    TPXUserInteraction::ImageChanged(changeSource);
}

// The processing component doesn't say when it has declined; the view hears when it hasn't.
bool TPXCropToolInteraction::CutBitmap() {
    const TControlScope listening = fParent.Temporarily(fEnabled, true);
    fPictureWasCut = false;
    Outlive(fParent, [&] {
        if (CutsQuadrilateral())
            fParent.Proc().Crop(RotatedBitmapPolygon());
        else
            fParent.Proc().Crop(CutRect(), Rotation, AntialiasMode);
    });
    return fPictureWasCut;
}

// What remains stays where it was among the other layers, and one undo step holds all of them.
bool TPXCropToolInteraction::CutLayer() {
    const TControlScope lock = fParent.LockedUpdate();
    const TLayerRef cut(fParent, fParent.LayersCurrent());
    const TPXLayer& before = *cut.Layer();
    const TDPoint stretch = before.Stretch();
    const bool isScaled = !before.IsOriginalSize();
    const TDPoint corner =
        fMode == pxctmPerspective ? fBitmapPolygon[0] : TDPoint(CutRect().Left, CutRect().Top);
    const TDPoint kept = before.BitmapToPicture(corner);

    bool takeStepBack = fParent.Proc().AutoUndo();
    if (takeStepBack)
        SaveUndoStep(fParent, LookupMsgWord(PXMsg_CropImage), pxuFullLayer, pxopCrop);
    {
        const TControlScope onFailure = fParent.AtEnd([&] {
            if (takeStepBack)
                TakeBackUndoStep(fParent, pxopCrop);
        });
        const TControlScope oneStep = WithoutAutoUndo(fParent);
        if (!CutBitmap())
            return false;
        takeStepBack = false;
    }
    TPXLayer* layer = cut.Layer();
    if (!layer)
        return true;
    if (isScaled) {
        layer->SetWidthD(stretch.X * layer->OriginalWidth());
        layer->SetHeightD(stretch.Y * layer->OriginalHeight());
    }
    const TDPoint shown = layer->BitmapToPicture({});
    const TDPoint shift(kept.X - shown.X, kept.Y - shown.Y);
    if (cut.Index() > 0) {
        layer->SetPosXD(layer->PosXD() + shift.X);
        layer->SetPosYD(layer->PosYD() + shift.Y);
    } else {
        fParent.LayersRepositionAll(-RoundCoordinate(shift.X), -RoundCoordinate(shift.Y), false, false,
                                    false);
        fParent.GetLayer(0).SetPosX(0);
        fParent.GetLayer(0).SetPosY(0);
    }
    return true;
}

bool TPXCropToolInteraction::Enact() {
    if (!fSelectionValid)
        return false;
    RequireImageLayer(fParent, "Cropping");
    {
        const TControlScope own = OwnChanges();
        if (!(fParent.LayersCount() > 1 ? CutLayer() : CutBitmap()))
            return false;
    }
    fUpright.Keep();
    Clear();
    DoUserInteraction(pxiCropEnacted, 0);
    return true;
}

}
