// Copying the properties of one layer to another, and exchanging them.
#include <utility>

#include "bitmap/canvas/drawing_styles.h"
#include "bitmap/pxxBitmaps.h"
#include "layers/pxxLayers.h"
#include "platform/not_built.h"

namespace pixolan {

void TPXLayer::Assign(TPXLayer& source) {
    fUpdating = true;
    if (fKind == source.fKind) {
        fResizedWidth = source.fResizedWidth;
        fResizedHeight = source.fResizedHeight;
        fPosX = source.fPosX;
        fPosY = source.fPosY;
    } else {
        SetWidthD(source.WidthD());
        SetHeightD(source.HeightD());
        SetPosXD(source.PosXD());
        SetPosYD(source.PosYD());
    }
    fVisible = source.fVisible;
    fVisibleBox = source.fVisibleBox;
    fSelectable = source.fSelectable;
    fTransparency = source.fTransparency;
    fOpacity = source.fOpacity;
    fClientAreaBox = source.fClientAreaBox;
    fCropped = source.fCropped;
    fLocked = source.fLocked;
    fOperation = source.fOperation;
    fName = source.fName;
    fHint = source.fHint;
    fURL = source.fURL;
    fIsMask = source.fIsMask;
    fMaskInverted = source.fMaskInverted;
    fMaskIsTemporary = source.fMaskIsTemporary;
    fDrawOuter = source.fDrawOuter;
    fAlphaEdgeFeathering = source.fAlphaEdgeFeathering;
    fGroupIndex = source.fGroupIndex;
    fSelected = source.fSelected;
    fAspectRatioLocked = source.fAspectRatioLocked;
    fBorderColor = source.fBorderColor;
    fBorderWidth = source.fBorderWidth;
    fFillColor = source.fFillColor;
    fFillColor2 = source.fFillColor2;
    fFillGradient = source.fFillGradient;
    fFillOpacity = source.fFillOpacity;
    fRotate = source.Rotate();
    fAntiAlias = source.fAntiAlias;
    fOriginalAspectRatio = source.fOriginalAspectRatio;
    fRotateCenterX = source.fRotateCenterX;
    fRotateCenterY = source.fRotateCenterY;
    fFlip = source.fFlip;
    fScaleLocking = source.fScaleLocking;
    fRulerMode = source.fRulerMode;
    fRulerUnits = source.fRulerUnits;
    if (fFont && source.fFont)
        *fFont = *source.fFont;
    SoftShadow = source.SoftShadow;
    InnerGlow = source.InnerGlow;
    fTextStyling->Assign(*source.fTextStyling);
    fUserData.clear();
    AssignKind(source);
    fUpdating = false;
    LayerChanged(true, true);
}

void TPXLayer::Swap(TPXLayer& other) {
    if (fKind != other.fKind)
        throw EPXException(QStringLiteral("Layers must be of same type"));
    const auto exchange = [&](auto... members) { (std::swap(this->*members, other.*members), ...); };
    exchange(&TPXLayer::fResizedWidth, &TPXLayer::fResizedHeight, &TPXLayer::fPosX, &TPXLayer::fPosY,
             &TPXLayer::fVisible, &TPXLayer::fVisibleBox, &TPXLayer::fSelectable, &TPXLayer::fTransparency,
             &TPXLayer::fOpacity, &TPXLayer::fFillOpacity, &TPXLayer::fCropped, &TPXLayer::fLocked,
             &TPXLayer::fOperation, &TPXLayer::fUserData, &TPXLayer::fName, &TPXLayer::fHint, &TPXLayer::fURL,
             &TPXLayer::fIsMask, &TPXLayer::fMaskInverted, &TPXLayer::fMaskIsTemporary, &TPXLayer::fDrawOuter,
             &TPXLayer::fGuid, &TPXLayer::fAlphaEdgeFeathering, &TPXLayer::fGroupIndex, &TPXLayer::fSelected,
             &TPXLayer::fAspectRatioLocked, &TPXLayer::fTag, &TPXLayer::fModifiedDate,
             &TPXLayer::fBorderColor, &TPXLayer::fBorderWidth, &TPXLayer::fFillColor, &TPXLayer::fFillColor2,
             &TPXLayer::fFillGradient, &TPXLayer::fRotate, &TPXLayer::fRotateCenterX,
             &TPXLayer::fRotateCenterY, &TPXLayer::fAntiAlias, &TPXLayer::fOriginalAspectRatio,
             &TPXLayer::fFlip, &TPXLayer::fRulerMode, &TPXLayer::fRulerUnits, &TPXLayer::fScaleLocking,
             &TPXLayer::SoftShadow, &TPXLayer::InnerGlow, &TPXLayer::fTextStyling);
    if (fFont && other.fFont)
        std::swap(fFont, other.fFont);
    SwapKind(other);
    LayerChanged(true, true);
    other.LayerChanged(true, true);
}

void TPXLayer::SetAsSVG(const QString&) {
    NotBuilt("TPXLayer::SetAsSVG");
}

}
