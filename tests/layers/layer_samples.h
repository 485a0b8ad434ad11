// Provides layers for tests, and functions that examine their pictures.
#pragma once

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "support/printing.h"

namespace pixolan {

// GoogleTest finds this function through the namespace of its argument. Failed comparisons then
// show the corners instead of raw bytes.
inline void PrintTo(const TRect& r, std::ostream* out) {
    *out << '(' << r.Left << ", " << r.Top << ", " << r.Right << ", " << r.Bottom << ')';
}

inline void PrintTo(const TPoint& p, std::ostream* out) {
    *out << '(' << p.X << ", " << p.Y << ')';
}

inline constexpr TPXLayerKind AllLayerKinds[] = {pxlkImage,    pxlkShape, pxlkLine,
                                                 pxlkPolyline, pxlkText,  pxlkAngle};

// Sets properties from "Name=Value" pairs, which have no prefix and are separated by "|".
inline void Change(TPXLayer& layer, const QString& properties) {
    // Each pair is applied on its own and in the given order, so later ones act on a layer that
    // already has the earlier ones. A value can't contain "|", and a trailing "|" does no harm.
    for (const QString& line : properties.split(u'|', Qt::SkipEmptyParts))
        layer.SetProperties({"PXLP_" + line});
}

inline std::unique_ptr<TPXLayer> LayerWith(TPXLayerKind kind, const QString& properties,
                                           TPXLayerHost* owner = nullptr) {
    // Without an owner, the layer belongs to no view, and the caller keeps it alive.
    std::unique_ptr<TPXLayer> layer = CreateLayer(kind, owner);
    Change(*layer, properties);
    return layer;
}

inline QStringList PropertiesOf(TPXLayer& layer) {
    QStringList lines;
    layer.GetProperties(lines);
    return lines;
}

// Returns a layer in which almost no property has its default value.
inline std::unique_ptr<TPXLayer> UnusualLayer(TPXLayerKind kind) {
    // The entries are picked by the value of the kind, so they must stay in the order of the
    // enumeration. Adjacent literals are joined, and only the commas separate one kind from the
    // next.
    const char* const own[] = {
        "ImageResampleFilter=5|ImageUseResampleFilter=1|RotateCenterX=0.25|Rotate=12.5",
        "Shape=14|ShapeModifier=7|AutoCurving=20|Rotate=-40",
        "LineColor=clTeal|LineWidth=3|LineStyle=2|LineFillColor=clLime|LabelText=Two/**/"
        "lines|LabelAlignment=1|"
        "LabelPosition=1|LabelColor=clNavy|LabelWidth=2|BorderShape=5|ReadOnly=1|TextOverflow=1|HorzMargin=0."
        "1|"
        "VertMargin=0.2|LineEndShape=3|LineShapeSize=14|LineStartShape=1|LineCurve=2.5|LinePoints=-30,40,90,"
        "10",
        "PolylinePoints=0,0,1000,200,500,1000,MoveTo,MoveTo,400,300,600,400,500,600|PolylineClosed=1|"
        "LineStyle=3|"
        "AutoCurving=5|Rotate=20",
        "BorderShape=0|Text=Müller/**/& Söhne|RichText={\\rtf1 "
        "x}|EnableFormatting=1|ReadOnly=1|TextOverflow=2|"
        "TextAlignment=2|TextLayout=1|WordWrap=0|HorzMargin=0.1|VertMargin=0.05|BorderRotate=15|TextOffsetX="
        "0.1|"
        "TextOffsetY=-0.1|MaxWidth=70|Rotate=30",
        "AnglePoints=1000,0,0,250,500,1000|LabelText=%s deg|AngleMode=2"};
    auto layer = LayerWith(
        kind, "Width=120|Height=80|PosX=-15|PosY=25|Visible=0|VisibleBox=0|Selectable=0|Transparency=200|"
              "Opacity=0.75|"
              "FillOpacity=0.5|Cropped=1|Locked=1|Operation=11|Name=Sky "
              "😀|Tag=-7|Hint=Up/**/there|URL=http://a/?b&c|"
              "DrawOuter=1|AlphaEdgeFeathering=2|GroupIndex=4|Selected=1|RulerMode=1|RulerUnits=4|"
              "BorderColor=$00123456|"
              "BorderWidth=4|FillColor=clBtnFace|FillColor2=clYellow|FillGradient=6|AntiAlias=0|Flip=1|"
              "SoftShadowEnabled=1|SoftShadowRadius=2.5|SoftShadowOffsetX=-4|SoftShadowOffsetY=6|"
              "SoftShadowIntensity=80|"
              "SoftShadowColor=clMaroon|InnerGlowEnabled=1|InnerGlowRadius=4|InnerGlowOffsetX=1|"
              "InnerGlowColor=clAqua|"
              "FontName=Courier New|FontSize=18|FontColor=clGreen|TextBorderWidth=1|TextBorderColor=clGray|"
              "TextBorderLineJoin=2|TextFillTransparency1=250|TextFillTransparency2=90|TextFillColor2=clBlue|"
              "TextFillGradient=3");
    // An image also has pixels that must be copied. The one pixel of another colour reveals a
    // bitmap that was merely allocated again with the same size and fill.
    if (kind == pxlkImage) {
        layer->Bitmap()->Allocate(9, 5, clFuchsia, 100);
        layer->Bitmap()->SetPixels(2, 1, {1, 2, 3});
    }
    // The properties of the kind come last, so they act on a layer that already has its common
    // size and position, and they win over common ones.
    Change(*layer, own[kind]);
    return layer;
}

inline std::unique_ptr<TPXBitmap> Rendering(TPXLayer& layer, int zoom = 1) {
    std::unique_ptr<TPXBitmap> bitmap;
    // The layer is drawn at the larger size and not enlarged afterwards: 100 x 50 at zoom 3 gives
    // a bitmap of 300 x 150. The call fills the empty pointer.
    layer.CopyToBitmap(bitmap, layer.Width() * zoom, layer.Height() * zoom, true, false);
    return bitmap;
}

// Counts the pixels that are more than half visible.
inline int Ink(TPXBitmap& bitmap, const TRect& part) {
    int count = 0;
    // Right and Bottom are exclusive, and the part must lie within the bitmap.
    for (int y = part.Top; y < part.Bottom; ++y)
        for (int x = part.Left; x < part.Right; ++x)
            count += bitmap.Alpha(x, y) > 127;
    return count;
}

inline int Ink(TPXBitmap& bitmap) {
    return Ink(bitmap, {0, 0, bitmap.Width(), bitmap.Height()});
}

// Returns the text of the error that the action throws, or an empty string if it succeeds. Only
// platform errors are caught; others go on to GoogleTest and fail the test.
template <typename Action>
QString ErrorOf(Action action) {
    try {
        action();
    } catch (const EPlatformError& error) {
        return error.Text();
    }
    return {};
}

}
