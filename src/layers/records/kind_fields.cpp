// The fields of the drawn kinds, which follow the common fields of a record.
#include <optional>

#include "foundation/geometry/geometry.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/records/layer_record.h"

namespace pixolan {

namespace {

// Up to version 10100, only lines and texts could be rulers, and had fields of their own for it.
void TransferOldRuler(TPXLayerRecord& record, TPXRulerMode& mode, TPXUnits& units) {
    // Old versions know only whether there is a ruler. Each mode but pxrmNone is written as true,
    // and comes back as pxrmLabel.
    bool isRuler = mode != pxrmNone;
    record.Field(isRuler);
    record.Ordinal(units, pxuPixels);
    if (record.IsReading())
        mode = isRuler ? pxrmLabel : pxrmNone;
}

// Programs that don't know kept lines read any value but `No` as AutoSize.
void TransferAutoSize(TPXLayerRecord& record, bool& autoSize, bool& keepsLines, bool& hasLineLimit) {
    enum : uint8_t { No, Yes, YesWithKeptLines, YesWithLineLimit };
    // Packs three flags into one byte. Automatic size with kept lines but no limit gives 2, which
    // older programs take as AutoSize. Without automatic size the result is 0, whatever the other
    // two flags are.
    uint8_t stored = !autoSize ? No : !keepsLines ? Yes : !hasLineLimit ? YesWithKeptLines : YesWithLineLimit;
    record.Plain(stored);
    if (!record.IsReading())
        return;
    autoSize = stored != No;
    hasLineLimit = stored == YesWithLineLimit;
    // A line limit implies kept lines, so a stored 3 sets all three flags and a 2 leaves out the
    // limit. A value above 3 sets only autoSize, just as older programs read it.
    keepsLines = hasLineLimit || stored == YesWithKeptLines;
}

// Checks the extent of points, which the check in TransferBaseFields doesn't cover, as that one
// sees only the size of the layer.
void CheckExtent(const TPXLayerRecord& record, const TDRect& bounds) {
    record.CheckSize(bounds.Width(), bounds.Height());
}

// A flag comes first, and the coordinates follow only if it is set. When reading, the flag from
// the record decides: it can remove a point that the layer had, or create one to read into.
void TransferPoint(TPXLayerRecord& record, std::optional<TDPoint>& point) {
    bool isSet = point.has_value();
    record.Field(isSet);
    if (!isSet)
        return point.reset();
    if (!point)
        point.emplace();
    record.Field(point->X);
    record.Field(point->Y);
}

}

void TPXShapeLayer::TransferFields(TPXLayerRecord& record) {
    record.Shape(fShape, pxsEllipse);
    record.Field(fShapeModifier);
    if (record.Version() > 13099)
        record.Field(fAutoCurving, LargestCurving);
}

void TPXLineLayer::TransferFields(TPXLayerRecord& record) {
    const int version = record.Version();
    record.Field(fLineColor);
    record.Field(fLineWidth, LargestDetail);
    if (version >= 12200)
        record.Ordinal(fLineStyle, pxgpSolid);
    record.Field(fLineFillColor);
    record.Field(*fFont);
    record.Field(fLabelText);
    record.Ordinal(fLabelAlignment, pxjCenter);
    record.Ordinal(fLabelPosition, pxlpAtEnd);
    record.Shape(fLabelShape, pxsRectangle);
    record.Field(fReadOnly);
    record.Field(fShapeSize, LargestDetail);
    record.Ordinal(fStartShape, pxesNone);
    record.Ordinal(fEndShape, pxesNone);
    if (version >= 9000) {
        // Goes through a local, because the curve has to be set with SetCurve rather than
        // directly.
        double curve = fCurve;
        record.Field(curve);
        SetCurve(curve);
    } else {
        // The bytes of the old layout differ by version: 8 + 8 = 16 for 7000, 8 + 8 + 1 = 17 for
        // 7001, and 8 + 1 = 9 from 7002 to 8999.
        record.Unused((version <= 7001 ? 8 : 0) + 8 + (version >= 7001 ? 1 : 0));
    }
    // From 10101 on, TransferBaseFields handles the ruler for all kinds, so it must not be
    // transferred here again.
    if (version >= 7004 && version <= 10100)
        TransferOldRuler(record, fRulerMode, fRulerUnits);
    if (version >= 8000) {
        record.Field(fLabelHorzMargin, LargestFraction);
        record.Field(fLabelVertMargin, LargestFraction);
        record.Ordinal(fTextOverflow, pxoTruncate);
    }
    if (version >= 9000) {
        for (TDPoint& point : fPoints) {
            record.Field(point.X);
            record.Field(point.Y);
        }
        record.Field(fOffset);
    } else {
        // The line ran through the middle of its box.
        const TRect box = TDRect(fPosX, fPosY, fPosX + fResizedWidth, fPosY + fResizedHeight).ToRect();
        // Old records have no points, so they are derived from the box and the angle that
        // TransferBaseFields has read before.
        const auto [from, to] = CalcLineInRect(box, RoundCoordinate(fRotate));
        // Two points at -1, -1 mean that no line was found; the diagonal of the box takes its
        // place.
        if (from == TPoint{-1, -1} && to == from)
            fPoints = {TPoint{box.Left, box.Top}, TPoint{box.Right, box.Bottom}};
        else
            fPoints = {from, to};
    }
    CheckExtent(record, GetDPointsBounds(fPoints));
    if (!record.IsReading())
        return;
    fPendingRotate = false;
    // Set only after reading, so that the layer is updated from its new points.
    fUpdatePending = true;
}

void TPXPolylineLayer::TransferFields(TPXLayerRecord& record) {
    const int version = record.Version();
    if (record.IsReading()) {
        fPoints.LoadFromStream(record.Stream(), version);
        if (version <= 8005)
            SetPointsD(GetPoints(pxpbBitmap), pxpbRange);
        Reshaped();
        // Cleared after the points were set and Reshaped has run, so that neither leaves an update
        // or a scaling pending.
        fUpdatePending = fScalePending = false;
    } else if (version > 13499) {
        fPoints.SaveToStream(record.Stream());
    } else {
        TPXDPointsList plain; // curves become lines
        // Versions up to 13499 hold only one plain list of points, so the runs of a complex path
        // are joined into one.
        plain.SetPoints(EnableComplexPath() ? JoinRuns(Runs(), fPolylineClosed) : GetPoints(pxpbBitmap));
        plain.SaveToStream(record.Stream());
    }
    CheckExtent(record, GetDPointsBounds(fPoints.Points()));
    record.Field(fPolylineClosed);
    if (version > 7999)
        record.Field(fAutoSize);
    if (record.IsReading()) {
        const int room = LineRoom(), width = ScaledBorderWidth(1);
        const TDRect range = fPoints.GetPointsRange();
        // Recognizes a box that has room for just the line width. With points 100 wide and a
        // border of 4, that is a stored width of 104, and the height must match in the same way.
        const bool isForRoundCorners = fResizedWidth == RoundCoordinate(range.Width() + width) &&
                                       fResizedHeight == RoundCoordinate(range.Height() + width);
        fBoxedRoom = isForRoundCorners && !IsMemoryVersion(version) ? width : room; // as older files have it
        // If such a box was made for a room of 4 and LineRoom gives 10, the layer has to be fitted
        // again. Without automatic size, the box stays as it was stored.
        fUpdatePending = fAutoSize && fBoxedRoom != room;
    }
    if (version > 12199)
        record.Ordinal(fLineStyle, pxgpSolid);
    if (version > 13099)
        record.Field(fAutoCurving, LargestCurving);
    if (version == MemoryLayerVersion) // not for comparing, as it isn't visible
        record.Field(fTurned);
}

void TPXAngleLayer::TransferFields(TPXLayerRecord& record) {
    constexpr double noSweep = -999;
    // Applies to writing as well as to reading, as there is no older layout for this kind.
    if (record.Version() < 8005)
        throw EPXException("Unexpected version");
    record.Field(*fFont);
    record.Field(fLabelText);
    record.Field(fLabelDecimalPlaces);
    record.Ordinal(fAngleMode, pxaNormal);
    // Files store the points in whole thousandths of the inner box.
    const bool isExact = IsMemoryVersion(record.Version());
    TPXAnglePoints stored = GetPoints(pxpbRange);
    // The record has no count of the points. The number in the layer decides how many are
    // transferred.
    for (size_t i = 0; i < stored.size(); ++i) {
        if (isExact) {
            // Undo steps keep the exact points, including the ones that aren't set.
            TransferPoint(record, fPoints[i]);
        } else {
            record.Field(stored[i].X);
            record.Field(stored[i].Y);
        }
    }
    record.Field(fRealPosX);
    record.Field(fRealPosY);
    record.Field(fRealWidth);
    record.Field(fRealHeight);
    record.Field(fWasRotate);
    record.Field(fOffset);
    // -999 stands for an unknown sweep. It is written with fewer than three points, and stays in
    // place when the version is too old to have the field.
    double sweep = record.IsReading() || PointCount() < 3 ? noSweep : SweepAngle();
    if (record.Version() > 10209)
        record.Field(sweep);
    // Has to wait until the fields of the box are read, since the stored points are relative to
    // it.
    if (record.IsReading() && !isExact)
        SetPoints(stored, pxpbRange);
    CheckExtent(record, InnerBox());
    CheckExtent(record, GetDPointsBounds(LeadingPoints()));
    if (!record.IsReading())
        return;
    // Accepts only 0 to 360, so 270 is kept, while -999 or a damaged value leaves the sweep unset.
    fSweepAngle = sweep >= 0 && sweep <= 360 ? std::optional(sweep) : std::nullopt;
    fUpdatePending = true;
}

void TPXTextLayer::TransferFields(TPXLayerRecord& record) {
    const int version = record.Version();
    record.Field(fText);
    if (version >= 8006) {
        record.Field(fRichText);
        record.Field(fEnableFormatting);
    } else {
        // Older records have no formatted text, and that of the layer must not outlive the
        // reading.
        fRichText.clear();
        fEnableFormatting = false;
    }
    record.Shape(fBorderShape, pxsRectangle);
    record.Field(*fFont);
    // Computed from the layer for writing. When reading, TransferAutoSize replaces it, and the
    // result decides further down what the stored width means.
    bool keepsLineLimit = HasFixedLines() && LineLimit() > 0;
    TransferAutoSize(record, fAutoSize, fKeepsLines, keepsLineLimit);
    record.Field(fReadOnly);
    record.Ordinal(fAlignment, pxjLeft);
    record.Ordinal(fLayout, pxlTop);
    if (version >= 8000) {
        record.Field(fWordWrap);
        record.Field(fHorzMargin, LargestFraction);
        record.Field(fVertMargin, LargestFraction);
        record.Ordinal(fTextOverflow, pxoTruncate);
    }
    if (version >= 8000 && version <= 10100)
        TransferOldRuler(record, fRulerMode, fRulerUnits);
    if (version >= 8002)
        record.Field(fBorderRotate);
    if (version >= 9025) {
        record.Field(fTextOffsetX, LargestFraction);
        record.Field(fTextOffsetY, LargestFraction);
    }
    if (version >= 13600) {
        // Programs that don't know kept lines would ignore their LineLimit, but follow a MaxWidth.
        int maxWidth = keepsLineLimit ? LineLimit() : fMaxWidth;
        record.Field(maxWidth);
        // A line limit is kept in fMaxWidth as a negative number. A stored 500 becomes -500 if the
        // record has a line limit, and stays 500 as an ordinary maximum width. Values up to 1 are
        // taken over unchanged.
        if (record.IsReading())
            fMaxWidth = keepsLineLimit && maxWidth > 1 ? -maxWidth : maxWidth;
    }
}

}
