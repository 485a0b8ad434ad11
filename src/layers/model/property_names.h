// The names by which `TPXLayer::SetProperties`, `TPixolanView::LayersSetProperties` and `LayerDefaults` take
// the properties of layers, a line for each: "PXLP_LineWidth=4". A name that a kind of layer doesn't have, or
// a value that can't be read, changes nothing; so one list serves all kinds.
//
// Values are numbers, True or False, colours ("clRed", "clTomato", "$0000FF": red is the lowest byte) and the
// ordinals of enumerations, which are given in brackets. "/**/" breaks a line. Lengths are pixels, angles
// degrees. `GetProperties` returns all properties of a layer.
//
// All kinds
//   Width Height PosX PosY Rotate Flip (TFlipDir) AspectRatioLocked Name Hint URL Tag Guid GroupIndex
//   Visible VisibleBox Selectable Selected Locked Cropped AntiAlias
//   Transparency (0 invisible, 255 opaque) Opacity (0 to 1) Operation (TPXRenderOperation)
//   FillColor FillColor2 FillGradient (TPXGDIPlusGradient) FillOpacity BorderColor BorderWidth
//   IsMask MaskInverted DrawOuter AlphaEdgeFeathering RotateCenterX RotateCenterY
//   IsRuler RulerMode (TPXRulerMode) RulerUnits (TPXUnits)
//   SoftShadowEnabled SoftShadowRadius SoftShadowOffsetX SoftShadowOffsetY SoftShadowIntensity SoftShadowColor
//   InnerGlowEnabled InnerGlowRadius InnerGlowOffsetX InnerGlowOffsetY InnerGlowColor
// Texts, and the labels of lines and angles
//   FontName FontSize FontColor TextBorderWidth TextBorderColor TextBorderLineJoin
//   TextFillTransparency1 TextFillTransparency2 TextFillColor2 TextFillGradient (TPXGDIPlusGradient)
// Texts
//   Text RichText EnableFormatting AutoSize WordWrap MaxWidth ReadOnly TextOverflow (TPXTextOverflow)
//   TextAlignment (TPXAlignment) TextLayout (TPXLayout) TextOffsetX TextOffsetY HorzMargin VertMargin
//   BorderShape (TPXShape) BorderRotate
// Lines
//   LinePoints (x,y,x,y) LineColor LineWidth LineStyle (TPXGPPenStyle) LineFillColor LineCurve LineLength
//   LineStartShape LineEndShape (TPXLineEndShape; they are at the second and at the first point) LineShapeSize
//   LabelText LabelPosition (TPXLineLabelPos) LabelAlignment (TPXAlignment) LabelColor LabelWidth
//   BorderShape (TPXShape) HorzMargin VertMargin TextOverflow (TPXTextOverflow) ReadOnly
// Shapes
//   Shape (TPXShape) ShapeModifier AutoCurving
// Polylines
//   PolylinePoints (x,y,x,y...) PolylineClosed LineStyle (TPXGPPenStyle) AutoSize AutoCurving
// Angles
//   AnglePoints (x,y,x,y,x,y) AngleMode (TPXAngleMode) StartAngle EndAngle LabelText
//   IncreaseAngle DecreaseAngle (by so many degrees)
// Pictures
//   ImageUseResampleFilter ImageResampleFilter (TResampleFilter)
// Actions, which are carried out once, whatever the value
//   RestoreAspectRatio RestorePreferredAspectRatio; SizeToFit (texts), RestoreSize (pictures), InvertAngle
#pragma once

#include <QString>

namespace pixolan {

inline constexpr QLatin1String LayerPropertyPrefix("PXLP_");

}
