// Layers as rulers: lengths, areas and angles, and their texts.
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "foundation/text/numbers.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/text_layer.h"
#include "params/io_params.h"

namespace pixolan {

static QString HintLine(TMsgLanguageWords word, const QString& value) {
    return LookupMsgWord(word) + QLatin1String(": ") + value;
}

// The same aspect picks the value and decides about the superscript two, so the number and its
// unit can't disagree.
static QString HintLine(TMsgLanguageWords word, TPXLayer& layer, TPXRulerAspect aspect) {
    return HintLine(word, layer.FormatRulerValue(layer.RulerValue(aspect), aspect == pxrArea));
}

// Modes

void TPXLayer::SetRulerMode(TPXRulerMode mode) {
    // Falls back before the comparison below. Asking again for a label that can't be shown then
    // counts as no change and causes no redraw.
    if (mode == pxrmLabel && !CanShowMeasure())
        mode = pxrmHintOnly;
    if (std::exchange(fRulerMode, mode) == mode)
        return;
    ContentChanged();
    LayerChanged(true, true);
}

void TPXTextLayer::SetRulerMode(TPXRulerMode mode) {
    // This has to come before the base method stores the new mode, because IsRuler() must still
    // answer for the old one. A layer that is a ruler already keeps its formatting.
    if (mode == pxrmLabel && !IsRuler())
        fEnableFormatting = false;
    TPXLayer::SetRulerMode(mode);
}

void TPXLayer::SetIsRuler(bool isRuler) {
    SetRulerMode(isRuler ? pxrmLabel : pxrmNone);
}

void TPXLayer::SetRulerUnits(TPXUnits units) {
    if (std::exchange(fRulerUnits, units) == units)
        return;
    ContentChanged();
    LayerChanged(true, true);
}

// Values

// Returns 0 if the resolution isn't known. Lengths are then measured in pixels.
TDPoint TPXLayer::MeasuringDpi() const {
    return fOwner ? fOwner->LayersIOParams().MeasuringDpi({fOwner->ScaleX(), fOwner->ScaleY()})
                  : fMeasuringDpi;
}

// Every aspect but pxrLength gives the area here, so pxrDefault does too.
double TPXLayer::RulerValue(TPXRulerAspect aspect) {
    const TDRect box(0, 0, Width(), Height());
    const TDPoint dpi = MeasuringDpi();
    return aspect == pxrLength ? MeasureRectPerimeter(box, fRulerUnits, IsElliptical(), dpi.X, dpi.Y)
                               : MeasureRectArea(box, fRulerUnits, IsElliptical(), dpi.X, dpi.Y);
}

double TPXLineLayer::RulerValue(TPXRulerAspect aspect) {
    if (aspect == pxrArea)
        return TPXLayer::RulerValue(aspect);
    // The end points are read directly below, so a rotation that is still pending must reach them
    // first. The direction matters: with 300 dpi across and 150 dpi down, 300 pixels are one inch
    // or two.
    ApplyPendingRotation();
    const TDPoint dpi = MeasuringDpi();
    return MeasureDistance(fPoints[0], fPoints[1], fRulerUnits, dpi.X, dpi.Y);
}

double TPXPolylineLayer::RulerValue(TPXRulerAspect aspect) {
    return aspect == pxrLength ? CalculateLength(fRulerUnits) : CalculateArea(fRulerUnits);
}

double TPXAngleLayer::RulerValue(TPXRulerAspect aspect) {
    if (aspect != pxrDefault)
        return TPXLayer::RulerValue(aspect);
    // Three points enclose an angle. With fewer, the direction of the first arm is turned round by
    // half a circle, so 30 degrees become 210.
    return PointCount() == 3 ? TrueSweep() : NormalizeAngleDeg(ArmAngle(0, PixelHeight()) + 180);
}

// Texts

QString TPXLayer::FormatRulerValue(double value, bool isArea) const {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    const QString text = FormatFloatPlaces(value, settings.MeasureDecimalPlaces(), true) + u' ' +
                         settings.MeasureUnits(MeasuredUnits());
    return isArea ? text + u'²' : text;
}

QString TPXLayer::RulerHint() {
    return HintLine(PXMsg_Area, *this, pxrArea);
}

QString TPXLineLayer::RulerHint() {
    return FormatRulerValue(RulerValue(pxrLength), false);
}

QString TPXPolylineLayer::RulerHint() {
    const QString length = HintLine(PXMsg_Length, *this, pxrLength);
    // The line with the area is left out if the area is 0, and the length then stands alone.
    return RulerValue(pxrArea) > 0 ? length + QLatin1String("\r\n") + TPXLayer::RulerHint() : length;
}

QString TPXAngleLayer::RulerHint() {
    // Takes the layer's own number of decimal places, and not the one from the global settings
    // that FormatRulerValue uses for lengths and areas.
    return HintLine(PXMsg_Angle,
                    FormatFloatPlaces(RulerValue(pxrDefault), fLabelDecimalPlaces, false) + u'°');
}

QString TPXTextLayer::RulerHint() {
    const QString area = TPXLayer::RulerHint();
    return ScaledBorderWidth(1) > 0
               ? area + QLatin1String("\r\n") + HintLine(PXMsg_Perimeter, *this, pxrLength)
               : area;
}

}
