/*
 * Resets a layer's properties and spreads the news of its changes. SetDefaults fills the common
 * fields and then hands over to SetKindDefaults. LayerChanged records a change, drops the drawings
 * through InvalidateCache if asked, and tells the owner once the layer has an index in the stack.
 * While fUpdating is set, LayerChanged does nothing, so code that changes several fields can
 * report them once at the end.
 */
#include "bitmap/canvas/drawing_styles.h"
#include "bitmap/canvas/points_list.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"

namespace pixolan {

TPXLayer::TPXLayer(TPXLayerHost* owner)
    : fOwner(owner), fModifiedDate(QDateTime::currentDateTime()), fGuid(QUuid::createUuid()),
      fCachedShapePoints(std::make_shared<TPXDPointsList>()),
      fDrawnPoints(std::make_shared<TPXDPointsList>(true)),
      fTextStyling(std::make_shared<TPXCanvasTextStyling>()) {}

TPXLayer::~TPXLayer() = default;

void TPXLayer::SetDefaults() {
    fIsMask = fMaskInverted = fMaskIsTemporary = false;
    fRotate = 0;
    fRotateCenterX = fRotateCenterY = 0.5;
    fFlip = fdNone;
    fAntiAlias = true;
    fPosX = fPosY = 0;
    fResizedWidth = fResizedHeight = 0;
    fAspectRatioLocked = false;
    fOriginalAspectRatio = 0;
    fFillOpacity = 1;
    fScaleLocking = {};
    fName.clear();
    fHint.clear();
    fURL.clear();
    fTag = 0;
    fDrawOuter = false;
    fVisible = fVisibleBox = fSelectable = true;
    fTransparency = 255;
    fOpacity = 1;
    fAlphaEdgeFeathering = 0;
    fCropped = fLocked = fSelected = false;
    fGroupIndex = 0;
    fOperation = pxlNormal;
    fRulerMode = pxrmNone;
    fRulerUnits = PXGlobalSettings().DefaultMeasureUnit();
    SoftShadow = {};
    InnerGlow = {};
    InnerGlow.SetOffsetX(0);
    InnerGlow.SetOffsetY(0);
    InnerGlow.Intensity = 0;
    InnerGlow.ShadowColor = {255, 255, 255};
    SoftShadow.SetOffsetX(0);
    SoftShadow.SetOffsetY(0);
    fTextStyling->Reset();
    // Comes last, so that a kind can replace the common values set above.
    SetKindDefaults();
}

// Resets the font in place, so a pointer to an existing fFont stays valid.
void TPXLayer::InitLayerFont(int size) {
    if (!fFont)
        fFont = std::make_unique<TFont>();
    *fFont = TFont();
    fFont->SetName(QStringLiteral("Arial"));
    fFont->SetColor(clBlack);
    fFont->SetSize(size);
}

TPXCanvasTextStyling& TPXLayer::TextStyling() {
    return *fTextStyling;
}

void TPXLayer::LayerChanged(bool invalidate, bool setModified) {
    if (fUpdating)
        return;
    // With invalidate, InvalidateCache adds one more. The counter shows that something has
    // changed, not how often.
    ++fChanges;
    if (TPXBitmap* bitmap = OwnBitmap())
        bitmap->SetModified_UpdateLayer(false);
    if (setModified) {
        fModified = true;
        fModifiedDate = QDateTime::currentDateTime();
    }
    if (invalidate)
        InvalidateCache();
    // A layer that isn't in the stack yet, or is only rendered, isn't a part of the picture.
    if (LayerIndex() >= 0)
        fOwner->LayersWillChange();
}

void TPXLayer::ForgetDrawings() {
    // Only the flag falls. The bitmap stays and serves as the target of the next rendering.
    fCachedLayerBitmapValid = false;
    fKeptLooks.clear();
    fCachedShapePoints->Clear();
}

// Goes on downwards through a row of masks: with masks at 3 and 2, a change of 3 also clears 2 and
// then 1, where it stops if 1 is no mask.
void TPXLayer::InvalidateCache() {
    ++fChanges;
    ForgetDrawings();
    // A mask changes the look of the layer below it.
    if (const int index = LayerIndex(); fIsMask && index > 0)
        fOwner->GetLayer(index - 1).InvalidateCache();
}

void TPXLayer::DoBeforeDrawLayer(TPXBitmap& dest) {
    if (fOwner && fOwner->HasBeforeDrawLayer())
        fOwner->DoBeforeDrawLayer(dest, LayerIndex());
}

}
