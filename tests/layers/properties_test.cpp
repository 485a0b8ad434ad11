// Tests properties by name, features, names and measures.
#include "io/pixolanio.h"
#include "layer_samples.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// The '=' belongs to the compared start, so that a key isn't mistaken for a longer one that begins
// alike. The value is whatever follows the first '=', further ones included. "(none)" tells a key
// that the layer doesn't list from one with an empty value.
QString ValueOf(TPXLayer& layer, const QString& key) {
    for (const QString& line : PropertiesOf(layer))
        if (line.startsWith("PXLP_" + key + '='))
            return line.section('=', 1);
    return "(none)";
}

// The list of one layer, given to a fresh layer of the same kind, must lead to the same list
// again. No entry may hold a line break, as an entry is one line.
TEST(LayerProperties, AListMakesTheSameLayer) {
    for (TPXLayerKind kind : AllLayerKinds) {
        const QStringList lines = PropertiesOf(*UnusualLayer(kind));
        EXPECT_FALSE(lines.join("").contains('\n'));
        const auto layer = CreateLayer(kind, nullptr);
        layer->SetProperties(lines);
        EXPECT_EQ(PropertiesOf(*layer), lines);
    }
    // Properties that fixed the old size must not keep the layer from taking the new one.
    for (const char* before : {"Width=300|AspectRatioLocked=1", "AutoSize=1"}) {
        const QStringList lines = PropertiesOf(*UnusualLayer(pxlkText));
        const auto layer = LayerWith(pxlkText, before);
        layer->SetProperties(lines);
        EXPECT_EQ(PropertiesOf(*layer), lines) << before;
    }
}

// The target layers start with another width, another size rule or a turned border. The list must
// win over these, though a locked ratio and an automatic size both change the box while other
// properties are being set.
TEST(LayerProperties, AListGivesALockedTextItsOwnProportions) {
    const QStringList lines =
        PropertiesOf(*LayerWith(pxlkText, "Width=100|Height=200|AspectRatioLocked=1|Text=Words|AutoSize=1"));
    for (const char* before : {"Width=300|AspectRatioLocked=1", "AutoSize=1", "BorderRotate=90"}) {
        const auto layer = LayerWith(pxlkText, before);
        layer->SetProperties(lines);
        EXPECT_EQ(PropertiesOf(*layer), lines) << before;
    }
}

TEST(LayerProperties, ReadValuesInAllTheirForms) {
    // Keys ignore case and the blanks around them. A comma serves as decimal point, and whole
    // turns are taken off an angle: 725.5 - 720 = 5.5. The fifth number of the line points is
    // ignored; the line of (30, 40) is 50 long, so a length of 100 doubles it to (60, 80) and the
    // end to 61,82. Red is the lowest byte of a colour, hence 255 is clRed. Setting a plain text
    // empties the formatted one.
    const std::tuple<TPXLayerKind, const char*, const char*, const char*> cases[] = {
        {pxlkShape, "visible=yes", "Visible", "False"},
        {pxlkShape, "Locked=t", "Locked", "True"},
        {pxlkShape, "Opacity=0,5", "Opacity", "0.5"},
        {pxlkShape, "Name \t=  Sky = blue ", "Name", "Sky = blue"},
        {pxlkShape, "FillColor=255", "FillColor", "clRed"},
        {pxlkShape, "FillColor=$1a2b3c", "FillColor", "$001A2B3C"},
        {pxlkShape, "Rotate=725.5", "Rotate", "5.5"},
        {pxlkImage, "FontName=Arial", "FontName", "(none)"},
        {pxlkLine, "BorderColor=clRed", "BorderColor", "(none)"},
        {pxlkLine, "BorderColor=clRed", "LabelColor", "clRed"},
        {pxlkLine, "LinePoints=1,2,31,42,9|LineLength=100", "LinePoints", "1,2,61,82"},
        {pxlkText, "RichText=x|Text=y", "RichText", ""},
        {pxlkAngle, "IncreaseAngle=45|DecreaseAngle=135", "AnglePoints", "0,0,0,500,0,1000"}};
    for (const auto& [kind, change, key, value] : cases)
        EXPECT_EQ(ValueOf(*LayerWith(kind, change), key), value) << change;
    // A hundred results must be light: the darkest of the three channels has to be at least 105.
    // The last shift needs no mask, since the bits from 16 upwards are the third channel.
    for (int i = 0; i < 100; ++i) {
        const TColor light = StrToLayerColor("-2");
        ASSERT_GE(std::min({light & 255, light >> 8 & 255, light >> 16}), 105u);
    }
}

// The values are no numbers, lie out of range, have a fraction where a whole number is needed, or
// give an incomplete set of coordinates. Each must be passed over without touching the layer.
TEST(LayerProperties, AMalformedValueChangesNothing) {
    const std::pair<TPXLayerKind, const char*> cases[] = {
        {pxlkShape, "Opacity=abc|Opacity=nan|Shape=124|Operation=-1|FillColor=reddish|Guid={1}|Width=1.5"},
        {pxlkLine, "LinePoints=1,2,3|LabelPosition=7|LineWidth=2000000000|FontSize=$7FFFFFFF"},
        {pxlkPolyline, "PolylinePoints=1,2,3,x|PolylinePoints=1,2,3"},
        {pxlkAngle, "AnglePoints=1,2,3,4,5"}};
    for (const auto& [kind, change] : cases) {
        const auto layer = UnusualLayer(kind);
        const QStringList before = PropertiesOf(*layer);
        // Building the sample may have marked the layer as modified, so the mark is cleared before
        // the test.
        layer->SetModified(false);
        Change(*layer, change);
        EXPECT_EQ(PropertiesOf(*layer), before);
        EXPECT_FALSE(layer->Modified()) << change;
        // A key that isn't known does mark the layer, unlike a known key with a bad value.
        Change(*layer, "NoSuchKey=1");
        EXPECT_TRUE(layer->Modified());
    }
}

TEST(LayerFeatures, DependOnWhatTheLayerShows) {
    // Features follow the present state and not just the kind. A line can be filled only with
    // certain end shapes, and its label has a font only in some positions. The aspect ratio counts
    // as a feature once the height has left the locked proportions, here from 50 to 60, and no
    // longer after they are restored.
    const std::tuple<TPXLayerKind, const char*, TPXLayerFeatures, bool> cases[] = {
        {pxlkLine, "LineStartShape=6|LineEndShape=6", pxlfFill, false},
        {pxlkLine, "LineEndShape=1", pxlfFill, true},
        {pxlkLine, "LabelText=a", pxlfTextEditing, true},
        {pxlkLine, "LabelText=a|LabelPosition=0", pxlfFont, false},
        {pxlkLine, "IsRuler=1", pxlfTextEditing, false},
        {pxlkPolyline, "", pxlfGradient, false},
        {pxlkShape, "Height=50|AspectRatioLocked=1", pxlfAspectRatio, false},
        {pxlkShape, "Height=50|AspectRatioLocked=1|Height=60", pxlfAspectRatio, true},
        {pxlkShape, "Shape=43|RestorePreferredAspectRatio=", pxlfAspectRatio, false}};
    for (const auto& [kind, change, feature, supported] : cases)
        EXPECT_EQ(LayerWith(kind, change)->SupportsFeature(feature), supported) << change;
}

TEST(LayerFeatures, AdjustTheText) {
    // Plain and formatted texts are tried alike, since the same call must change both.
    for (const char* words : {"Text=Words", R"(EnableFormatting=1|RichText={\rtf1\fs24 Wo{\i rds}})"}) {
        const auto layer = LayerWith(pxlkText, QString("%1|FontSize=12|AutoSize=1").arg(words));
        auto& text = static_cast<TPXTextLayer&>(*layer);
        const int width = text.Width();
        // With automatic size the width follows the letters. Bold makes it larger, and a second
        // toggle must bring back exactly the old width.
        text.SetTextProperties(pxtaToggleStyle, fsBold);
        EXPECT_GT(text.Width(), width) << words;
        text.SetTextProperties(pxtaToggleStyle, fsBold);
        EXPECT_EQ(text.Width(), width) << words;
        // 12 - 12 would be 0, but the size stops at 1.
        text.SetTextProperties(pxtaAdjustFontSize, -12);
        EXPECT_EQ(int(text.LetterHeight()), 1) << words;
    }
}

TEST(LayerNames, DescribeAndMeasure) {
    TPixolanView view;
    // With 100 pixels to the inch a default side of 100 pixels is one inch, which makes the
    // expected measures easy to follow.
    view.IO().Params().SetDpi(100);
    // The shape is 200 by 100 pixels, that is 2 by 1 inches. The line goes 300 across and 400 up:
    // 500 pixels at 53°, or 5 inches, which are 12.7 cm. The polyline runs along two sides of its
    // box and encloses half of it, hence 2 inches and 0.5 square inches.
    const std::tuple<TPXLayerKind, const char*, const char*, const char*> cases[] = {
        {pxlkShape, "Shape=58|Width=200|RulerUnits=1", "Narrow Frame", "Area: 2 Inches²"},
        {pxlkLine, "LinePoints=0,0,300,-400|RulerUnits=4", "500 pixels 53°", "12.7 CM"},
        {pxlkPolyline, "PolylinePoints=0,0,1000,0,1000,1000|RulerUnits=1", "3 Points",
         "Length: 2 Inches\r\nArea: 0.5 Inches²"},
        {pxlkText, "Text=a|BorderColor=0|RulerUnits=1", "a", "Area: 1 Inches²\r\nPerimeter: 4 Inches"},
        {pxlkAngle, "EndAngle=135", "45.0°", "Angle: 45.0°"}};
    for (const auto& [kind, change, description, hint] : cases) {
        // The view is passed on because the layer takes the resolution for its measures from
        // there.
        const auto layer = LayerWith(kind, change, &view);
        EXPECT_EQ(layer->GetDescription(), description);
        EXPECT_EQ(layer->RulerHint(), hint);
    }
    EXPECT_EQ(view.GetLayer(0).GetDefaultName(true, true), "Background");
    EXPECT_EQ(LayerWith(pxlkShape, "IsMask=1")->KindStr(), "Mask (Shape)");
    EXPECT_EQ(LayerWith(pxlkShape, "IsRuler=1")->RulerMode(), pxrmHintOnly);
    // Only the first 15 letters go into the name. A layer that belongs to no view has the index
    // -1.
    EXPECT_EQ(LayerWith(pxlkText, "Text=abcdefghijklmnopqrstuvwxy")->GetDefaultName(true, false),
              "Layer -1: abcdefghijklmno...");
}

}
