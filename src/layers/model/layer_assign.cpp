// Copying the properties of one layer to another, and exchanging them.
#include <optional>
#include <utility>

#include "bitmap/canvas/drawing_styles.h"
#include "bitmap/canvas/points_list.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "layers/pxxLayers.h"

namespace pixolan {

// Makes this layer look like the source, which may be of another kind. The layer keeps its own
// GUID and tag, and its user data is emptied rather than copied. All changes are reported by the
// single LayerChanged at the end.
void TPXLayer::Assign(TPXLayer& source) {
    if (&source == this)
        return;
    std::optional<TTemporarily<bool>> silence(std::in_place, fUpdating, true);
    source.Settle();
    const bool sameKind = fKind == source.fKind;
    // Layers of one kind copy the stored fields as they are. Between kinds the values pass through
    // getters and setters, so the result follows what the source reports, not how it stores it.
    if (sameKind) {
        fBorderColor = source.fBorderColor;
        fBorderWidth = source.fBorderWidth;
        fFillColor = source.fFillColor;
        fResizedWidth = source.fResizedWidth;
        fResizedHeight = source.fResizedHeight;
        fPosX = source.fPosX;
        fPosY = source.fPosY;
    } else {
        SetBorderColor(source.BorderColor());
        SetBorderWidth(source.BorderWidth());
        SetFillColor(source.FillColor());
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
    SetRulerMode(source.fRulerMode);
    fRulerUnits = source.fRulerUnits;
    // Copies the value into the existing font object. If either layer has no font, this one keeps
    // what it has.
    if (fFont && source.fFont)
        *fFont = *source.fFont;
    SoftShadow = source.SoftShadow;
    InnerGlow = source.InnerGlow;
    fTextStyling->Assign(*source.fTextStyling);
    fUserData.clear();
    // The kind's own part comes after the common fields, which it therefore finds already set.
    AssignKind(source);
    // The angle was written straight into fRotate, so a layer that took it from another kind still
    // has to be told. This happens while notices are silenced.
    if (!sameKind && fRotate != 0)
        Rotated();
    // Has to end before the call below, because LayerChanged returns at once while fUpdating is
    // set, and the caches would keep the old look.
    silence.reset();
    LayerChanged(true, true);
}

// Exchanges the contents of two layers, while the objects keep their owners. Unlike in Assign,
// GUID, tag and user data move too. Different kinds are refused before anything has been touched.
void TPXLayer::Swap(TPXLayer& other) {
    if (fKind != other.fKind)
        throw EPXException(QStringLiteral("Layers must be of same type"));
    // Takes pointers to members and swaps each of them between the two layers. A new common field
    // has to be added to the list below, or it stays behind.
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
             &TPXLayer::SoftShadow, &TPXLayer::InnerGlow);
    {
        // Fonts and stylings notify the layer they belong to, so only their values are exchanged.
        const TTemporarily silence(fUpdating, true), silenceOther(other.fUpdating, true);
        std::swap(*fTextStyling, *other.fTextStyling);
        if (fFont)
            std::swap(*fFont, *other.fFont);
    }
    // Exchanges the points themselves, not the shared pointers, so whoever holds such a pointer
    // still sees the points of the same layer. fCachedShapePoints needs no exchange, as
    // invalidating clears it.
    std::swap(*fDrawnPoints, *other.fDrawnPoints);
    SwapKind(other);
    // Both notices wait until SwapKind is done, so that neither layer is reported half exchanged.
    LayerChanged(true, true);
    other.LayerChanged(true, true);
}

}
