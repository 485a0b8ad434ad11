// The part of a record that all kinds of layers have.
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/file_names.h"
#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"
#include "layers/records/layer_record.h"

namespace pixolan {

namespace {

// Versions below 10000 know eight gradients, from 0 on, and then "none".
constexpr uint8_t OldCodeOfNone = 8;

// Folds the one-sided gradients into the symmetric ones that old versions know, by calling itself
// once more with the symmetric value. For the others the old code is the ordinal less one, so
// ordinal 3 becomes code 2, and TransferGradient adds the one again. The folding can't be undone:
// gpgLeft comes back from an old file as gpgHorizontal.
uint8_t OldCodeOf(TPXGDIPlusGradient gradient) {
    switch (gradient) {
    case gpgNone:
        return OldCodeOfNone;
    case gpgLeft:
    case gpgRight:
        return OldCodeOf(gpgHorizontal);
    case gpgTop:
    case gpgBottom:
        return OldCodeOf(gpgVertical);
    case gpgTopLeft:
    case gpgBottomRight:
        return OldCodeOf(gpgDiagonal);
    case gpgTopRight:
    case gpgBottomLeft:
        return OldCodeOf(gpgDiagonal2);
    default:
        return uint8_t(gradient - 1);
    }
}

void TransferGradient(TPXLayerRecord& record, TPXGDIPlusGradient& gradient) {
    if (record.Version() >= 10000) {
        record.Ordinal(gradient, gpgVertical);
        return;
    }
    // Only writing needs this value; reading overwrites it with the code from the record.
    uint8_t code = OldCodeOf(gradient);
    record.Plain(code);
    // The test for 8 has to come first, because 8 + 1 could also be the ordinal of a newer
    // gradient. The sum is an int, so a stored 255 gives 256 and doesn't wrap around to gpgNone.
    if (record.IsReading())
        gradient = code == OldCodeOfNone                       ? gpgNone
                   : IsOrdinalOf<TPXGDIPlusGradient>(code + 1) ? TPXGDIPlusGradient(code + 1)
                                                               : gpgVertical;
}

void TransferShadow(TPXLayerRecord& record, TPXVSoftShadow& shadow) {
    record.Field(shadow.Enabled);
    record.Field(shadow.Radius, LargestBlur);
    // Works on a copy of the offset. Reading clamps the result to LargestBlur in both directions,
    // while writing hands the value back without clamping.
    const auto offset = [&](double value) {
        if (record.Version() > 10100)
            record.Field(value);
        else
            record.Whole(value, RoundCoordinate(value));
        return record.IsReading() ? std::clamp<double>(value, -LargestBlur, LargestBlur) : value;
    };
    // The setters run in both directions, so that one line serves reading and writing. X has to
    // stay before Y, since each call moves the record on.
    shadow.SetOffsetX(offset(shadow.ExactOffsetX()));
    shadow.SetOffsetY(offset(shadow.ExactOffsetY()));
    record.Field(shadow.Intensity, LargestDetail);
    record.Plain(shadow.ShadowColor);
}

void TransferStyling(TPXLayerRecord& record, TPXCanvasTextStyling& styling) {
    // The width is reached through a getter and a setter, so it passes through a local; the setter
    // is called only for a value that was read.
    int borderWidth = styling.BorderWidth();
    record.Field(borderWidth, LargestDetail);
    if (record.IsReading())
        styling.SetBorderWidth(borderWidth);
    record.Field(styling.BorderColor);
    record.Ordinal(styling.BorderLineJoin, pxljMiter);
    record.Field(styling.FillTransparency1, 255);
    record.Field(styling.FillTransparency2, 255);
    record.Field(styling.FillColor2);
    record.Ordinal(styling.FillGradient, gpgNone);
}

}

// One function reads and writes, so the order of the calls is the layout of the record. A field
// can't be moved, and a new one needs a version condition, or older records would be read out of
// step from there on.
void TPXLayer::TransferBaseFields(TPXLayerRecord& record) {
    const int version = record.Version();
    // Records for comparing leave out the client area, the selection and the date of change, so
    // layers that differ only in these count as equal.
    const bool isCompared = version == ComparedLayerVersion;
    record.Field(fGuid);
    record.Whole(fResizedWidth, RoundCoordinate(fResizedWidth));
    record.Whole(fResizedHeight, RoundCoordinate(fResizedHeight));
    // A long text on one line is wider than any figure that somebody draws.
    record.CheckSize(fResizedWidth, fResizedHeight, fKind == pxlkText ? LargestCoordinate - 1 : LargestSide);
    record.Field(fVisible);
    record.Field(fVisibleBox);
    record.Field(fSelectable);
    record.Field(fTransparency, 255);
    record.Field(fOpacity, 1);
    if (version > 8002)
        record.Field(fFillOpacity, 1);
    record.Whole(fPosX, TruncCoordinate(fPosX));
    record.Whole(fPosY, TruncCoordinate(fPosY));
    if (!isCompared) {
        if (!record.IsReading())
            UpdateClientAreaBox(true); // or the record would depend on whether the layer was painted
        record.Field(fClientAreaBox);
    }
    // Files get a computed flag instead of the layer's own. It goes through a local, so that
    // saving doesn't change fCropped.
    bool isCropped = record.IsReading() || IsMemoryVersion(version) ? fCropped : IsCroppedInFiles(*this);
    record.Field(isCropped);
    if (record.IsReading())
        fCropped = isCropped;
    record.Field(fLocked);
    record.Ordinal(fOperation, pxlNormal);
    record.Field(fUserData);
    record.Field(fName);
    if (version >= 10100)
        record.Field(fHint);
    if (version >= 10000)
        record.Field(fURL);
    record.Field(fIsMask);
    if (version > 8002)
        record.Field(fMaskInverted);
    record.Field(fDrawOuter);
    record.Field(fRotate);
    record.Field(fRotateCenterX, 1000);
    record.Field(fRotateCenterY, 1000);
    if (version > 8999)
        record.Ordinal(fFlip, fdNone);
    record.Field(fAlphaEdgeFeathering, LargestBlur);
    if (!isCompared)
        record.Field(fSelected);
    record.Field(fGroupIndex);
    record.Field(fAspectRatioLocked);
    record.Field(fAntiAlias);
    if (!isCompared) {
        record.Field(fOriginalAspectRatio, LargestSide);
    } else if (fAspectRatioLocked) { // otherwise it has no effect
        // Restores the ratio at the end of the block, so comparing a layer that was never painted
        // doesn't change it.
        const TTemporarily asBefore(fOriginalAspectRatio, fOriginalAspectRatio);
        if (fOriginalAspectRatio == 0) // the first painting sets it
            UpdateOriginalAspectRatio();
        record.Field(fOriginalAspectRatio, LargestSide);
    }
    if (version > 7000)
        record.Field(fTag);
    record.Field(fBorderColor);
    record.Field(fBorderWidth, LargestDetail);
    record.Field(fFillColor);
    record.Field(fFillColor2);
    TransferGradient(record, fFillGradient);
    TransferShadow(record, SoftShadow);
    if (version >= 9010)
        TransferShadow(record, InnerGlow);
    if (version >= 10000)
        TransferStyling(record, *fTextStyling);
    if (version > 10100) {
        record.Ordinal(fRulerMode, pxrmNone);
        record.Ordinal(fRulerUnits, pxuPixels);
    }
    if (version > 11309) {
        // The intersection drops bits that this program doesn't know, so a newer file can't bring
        // them into the set.
        uint8_t bits = fScaleLocking.ToBits();
        record.Plain(bits);
        fScaleLocking = TPXScaleLocking::FromBits(bits) * TPXScaleLocking{pxslBorder, pxslFont, pxslSize};
    } else if (version >= 10310) {
        // Versions 10310 to 11309 have one byte in this place. It must be passed over, or the
        // fields after it would shift.
        record.Unused(1);
    }
    if (version > 11449 && !isCompared) {
        double days = DateTimeToDays(fModifiedDate);
        record.Field(days, 3e6); // a little beyond the year 9999
        if (record.IsReading())
            fModifiedDate = DaysToDateTime(days);
    }
    if (IsMemoryVersion(version))
        record.Field(fMaskIsTemporary);
}

void TPXLayer::ReadRecord(TPXLayerRecord& record) {
    // Starting over lets one record be read several times, which LoadFromStream uses to fill a
    // trial layer and then this one.
    record.Rewind();
    {
        // Holds back updates while only some of the fields are new. The block ends before
        // LayerChanged, which then reports the finished layer once.
        const TTemporarily silence(fUpdating, true);
        // Older records have neither text, so the old values would otherwise survive the reading.
        fHint.clear();
        fURL.clear();
        TransferBaseFields(record);
        TransferFields(record);
    }
    fLayerSize = record.Size();
    LayerChanged(true, false);
    // Comes after LayerChanged, so that loading doesn't leave the layer marked as modified.
    SetModified(false);
}

void TPXLayer::LoadFromStream(TStream& stream) {
    TPXLayerRecord record(stream, fKind);
    CreateLayer(fKind, nullptr)->ReadRecord(record); // a damaged record raises before this layer changes
    ReadRecord(record);
}

// The unnamed parameters concern pictures, and this implementation has none to write. Pending
// changes are carried out first, so that the record gets the final fields.
void TPXLayer::SaveToStream(TStream& stream, bool, TIOFileType, int version, std::optional<int>) {
    Update(false);
    TPXLayerRecord record(stream, fKind, version);
    TransferBaseFields(record);
    TransferFields(record);
    record.EndWriting();
    fLayerSize = record.Size();
}

}
