// Writes layers as SVG and reads them.
#include <QFontInfo>

#include "layer_samples.h"
#include "layers/model/layer_look.h"
#include "layers/pxxSVG.h"
#include "support/ink.h"
#include "support/pictures.h"

using namespace pixolan;

namespace {

// AsPainted and LettersOf use sheets of this size, and AsRead has the same 200 by 200 written out
// in its SVG text. The two must change together, or the pictures can no longer be compared pixel
// by pixel.
constexpr int kSize = 200;

// Returns what this program reads from SVG, over white. Other tests compare the reader with other programs.
QImage AsRead(const QString& elements) {
    TPXBitmap bitmap;
    // A failed parse is reported here but does not end the test, because gtest's fatal ASSERT
    // macros cannot be used in a function that returns a value. The comparison that follows then
    // runs on whatever the bitmap holds.
    EXPECT_TRUE(TPXSVGParser().ParseSVG("<svg width='200' height='200' style='background-color:white'>" +
                                            elements + "</svg>",
                                        bitmap, {-1, -1}, true, false));
    TBitmap plain;
    bitmap.AssignTo(plain);
    // QImage::copy() makes a deep copy, so the result does not depend on the pixels of the local
    // bitmap, which is gone when the function returns.
    return plain.AsImage().copy();
}

// Counterpart of AsRead without the detour through SVG. The layer paints into a bitmap of its own,
// which is then laid at PosX and PosY on a white sheet, so a comparison checks the place as well
// as the look.
QImage AsPainted(TPXLayer& layer) {
    std::unique_ptr<TPXBitmap> rendering;
    layer.CopyToBitmap(rendering, 0, 0, true, false);
    TPXBitmap sheet(kSize, kSize, clWhite);
    sheet.MergeWithAlpha(*rendering, layer.PosX(), layer.PosY());
    TBitmap plain;
    sheet.AssignTo(plain);
    return plain.AsImage().copy();
}

// Each edge may be off by one pixel on its own. A box from 20 to 60 thus passes for one from 21 to
// 59, although their widths differ by two.
void ExpectBox(const TRect& found, const TRect& box, const QString& what) {
    EXPECT_LE(std::max({std::abs(found.Left - box.Left), std::abs(found.Top - box.Top),
                        std::abs(found.Right - box.Right), std::abs(found.Bottom - box.Bottom)}),
              1)
        << what.toStdString() << testing::PrintToString(found);
}

// Built from position and size because right() and bottom() of a QRect lie one pixel short of x +
// width and y + height.
TRect LettersOf(const QImage& picture) {
    const QRect box = InkOf(picture);
    return Bounds(box.x(), box.y(), box.width(), box.height());
}

// Takes the place from the rectangle of the look and not from PosX and PosY as AsPainted does, so
// the look may begin somewhere else than the layer.
TRect LettersOf(TPXLayer& layer) {
    TPlacedBitmap look = LookOf(layer, nullptr, {1, 1}, {});
    TPXBitmap sheet(kSize, kSize, clWhite);
    sheet.MergeWithAlpha(look.Change(), look.Rect().Left, look.Rect().Top);
    TBitmap plain;
    sheet.AssignTo(plain);
    return LettersOf(plain.AsImage());
}

}

TEST(LayersAsSvg, ShowWhatIsPainted) {
    const QString box =
        "PosX=20|PosY=30|Width=160|Height=120|BorderColor=clNavy|BorderWidth=12|FillColor=clBtnShadow|";
    const auto shape = [](TPXShape kind) { return QStringLiteral("Shape=%1|").arg(int(kind)); };
    // Some cases repeat a name that is already in the shared box, such as BorderWidth, and count
    // on the later value. The second polyline is a star whose lines cross, so its middle shows
    // whether the saved fill rule matches the painted one.
    const std::pair<TPXLayerKind, QString> cases[] = {
        {pxlkShape, box + shape(pxsRoundRect)},
        {pxlkShape, box + shape(pxsEllipse) + "Rotate=30"},
        {pxlkShape, box + shape(pxsZoomIn) + "BorderWidth=3"},
        {pxlkPolyline, box + "PolylinePoints=0,0,1000,0,500,1000,MoveTo,MoveTo,400,200,600,200,500,600|"
                             "PolylineClosed=1|BorderWidth=2"},
        {pxlkPolyline, box + "PolylinePoints=500,0,800,1000,0,350,1000,350,200,1000|PolylineClosed=1|"
                             "BorderWidth=1|FillColor=clBlack"},
        {pxlkShape, box + shape(pxsRectangle) + "BorderColor=clNone|FillOpacity=0.3"},
        {pxlkText,
         box + "BorderWidth=2|Text=MMMM|FontName=Arial|FontSize=28|TextAlignment=1|TextLayout=2|Rotate=90"},
        {pxlkLine, "LineWidth=5|LineCurve=1.5|LineStartShape=1|LineEndShape=2|LinePoints=30,100,170,100"},
        {pxlkLine, "LineWidth=5|LineCurve=0.4|LinePoints=70,150,130,150"}, // more than half a circle
        {pxlkLine, "LineWidth=20|LineStartShape=1|LineEndShape=8|LineShapeSize=60|LinePoints=60,100,140,100"},
        {pxlkLine, "LineWidth=16|LineStartShape=9|LineEndShape=9|LineShapeSize=50|LinePoints=60,100,140,100"},
        {pxlkText, box + "BorderWidth=2|Text=A few words that do not fit one "
                         "line|FontName=Arial|FontSize=15|TextAlignment=2|TextLayout=2"},
    };
    for (const auto& [kind, properties] : cases) {
        const auto layer = LayerWith(kind, properties);
        const QString svg = layer->GetAsSVG();
        // In these small copies, half a pixel makes no difference.
        const auto reduced = [](const QImage& image) {
            // One pixel of the copy stands for 5 by 5 of the picture (200 / 40). An upright edge
            // that is off by half a pixel changes it by about a tenth, while a missing or
            // misplaced part still shows.
            return image.scaled(40, 40, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        };
        EXPECT_LT(Difference(reduced(AsRead(svg)), reduced(AsPainted(*layer))).Mean, 4) << svg.toStdString();
    }
}

TEST(LayersAsSvg, AFlippedTextIsMirrored) {
    // The box must stay in the middle of the sheet: 20 + 160 / 2 and 30 + 140 / 2 are both 100.
    // Only then does mirroring the whole picture put the box back on itself, as the comparison
    // below needs. The letters look different after either flip.
    const QString text = "PosX=20|PosY=30|Width=160|Height=140|Text=FL7|FontName=Arial|FontSize=40|"
                         "TextAlignment=0|TextLayout=0|Flip=%1";
    const QImage plain = AsRead(LayerWith(pxlkText, text.arg(int(fdNone)))->GetAsSVG());
    for (TFlipDir flip : {fdHorizontal, fdVertical}) {
        const QString svg = LayerWith(pxlkText, text.arg(int(flip)))->GetAsSVG();
        TPXTextLayer back(nullptr);
        back.SetAsSVG(svg);
        // The flip has to come back as a property too; the picture alone would not show that the
        // layer can still be edited as a flipped text.
        EXPECT_EQ(back.Flip(), flip);
        const QImage flipped = AsRead(svg);
        EXPECT_LT(Difference(flipped, plain.mirrored(flip == fdHorizontal, flip == fdVertical)).Mean, 2)
            << flip;
    }
}

TEST(LayersAsSvg, TurnedTextStandsWhereItIsPainted) {
    for (int angle : {0, 90, 270, 30})
        for (int side : {0, 1, 2})
            for (TFlipDir flip : {fdNone, fdHorizontal, fdVertical}) {
                // Both %2 markers are filled by the same arg() call, so alignment and layout move
                // together: 0, 1 or 2 for both. With four angles and three flips this makes 36
                // cases.
                const QString look = QStringLiteral("Rotate=%1|TextAlignment=%2|TextLayout=%2|Flip=%3")
                                         .arg(angle)
                                         .arg(side)
                                         .arg(int(flip));
                const auto layer = LayerWith(
                    pxlkText,
                    "PosX=20|PosY=30|Width=151|Height=120|Text=HLH|FontName=Arial|FontSize=20|" + look);
                const QString svg = layer->GetAsSVG();
                TPXTextLayer back(nullptr);
                back.SetAsSVG(svg);
                // The painted layer is the measure for two results: the SVG drawn as a picture,
                // and a new text layer loaded from the same SVG.
                const TRect painted = LettersOf(*layer);
                ExpectBox(LettersOf(AsRead(svg)), painted, look);
                ExpectBox(LettersOf(back), painted, look + " back");
            }
}

TEST(LayersAsSvg, ATextWithHighMarksComesBackToItsPlace) {
    // Four combining marks are stacked on the A, so the ink rises well above ordinary letters. A
    // position worked out from the usual height of a line must still bring the text back to within
    // a pixel.
    const auto layer = LayerWith(pxlkText, "PosX=20|PosY=30|Width=150|Height=120|FontName=DejaVu Sans|"
                                           "FontSize=40|Text=xA\u030A\u0301\u0302\u0303x");
    TPXTextLayer back(nullptr);
    back.SetAsSVG(layer->GetAsSVG());
    ExpectBox(LettersOf(back), LettersOf(*layer), "marks");
}

TEST(LayersAsSvg, TheLabelOfALineStandsWhereItIsPainted) {
    // The first two lines cover the same pixels in opposite directions and the third slopes, so
    // the place of the label is tested against the direction of the line as well.
    for (const TPXLineLabelPos position : {pxlpAbove, pxlpBelow, pxlpAutoAbove, pxlpAtEnd})
        for (const char* points : {"30,100,170,100", "170,100,30,100", "40,60,160,140"}) {
            const QString look =
                QStringLiteral("LinePoints=%1|LabelPosition=%2").arg(points).arg(int(position));
            // The line is white on a white sheet, which leaves the label as the only ink to
            // measure.
            const auto layer = LayerWith(
                pxlkLine, "LineColor=clWhite|LineWidth=3|LabelText=HLH|FontName=Arial|FontSize=14|" + look);
            const TRect painted = LettersOf(*layer);
            // Guards the comparison below: if no label were painted at all, two empty boxes could
            // agree.
            EXPECT_GT(painted.Width(), 10);
            ExpectBox(LettersOf(AsRead(layer->GetAsSVG())), painted, look);
        }
}

TEST(LayersAsSvg, TextThatItsBoxCutsOffComesBackAsText) {
    const auto layer =
        LayerWith(pxlkText, "PosX=20|PosY=30|Width=80|Height=30|Text=First words and many more|FontSize=20");
    const QString svg = layer->GetAsSVG();
    // The box ends at 30 + 30 = 60, so nothing of the wrapped text may show below it, although the
    // text itself is kept in the file.
    EXPECT_LE(InkOf(AsRead(svg)).bottom(), 60);
    TPXTextLayer back(nullptr);
    back.SetAsSVG(svg);
    EXPECT_TRUE(back.Text().startsWith("First"));
}

TEST(LayersAsSvg, ComeBackAsTheyWere) {
    // The name and the address hold characters that XML must escape, & and the double quote, and
    // the name also has an emoji that takes two UTF-16 units in a QString.
    const QString common =
        "Name=Müller & \"Söhne\" 😀|URL=http://a/?b&c|Opacity=0.5|BorderColor=clNavy|BorderWidth=6|";
    const QString box = "PosX=20|PosY=30|Width=160|Height=120|FillColor=clLime|";
    const std::pair<TPXLayerKind, QString> cases[] = {
        {pxlkShape, box + QStringLiteral("Shape=%1").arg(int(pxsRectangle))},
        {pxlkShape, box + QStringLiteral("Shape=%1").arg(int(pxsEllipse))},
        {pxlkLine, "LinePoints=30,100,170,20"},
        {pxlkPolyline, box + "PolylinePoints=0,0,1000,0,500,1000|PolylineClosed=1"},
        {pxlkImage, box + "Rotate=30"}};
    for (const auto& [kind, properties] : cases) {
        const auto layer = CreateLayer(kind, nullptr), back = CreateLayer(kind, nullptr);
        if (kind == pxlkImage)
            layer->Bitmap()->Allocate(4, 2, clRed);
        Change(*layer, common + properties);
        const QString svg = layer->GetAsSVG();
        back->SetAsSVG(svg);
        ExpectBox(back->LayerRect(), layer->LayerRect(), svg);
        EXPECT_EQ(back->Name(), layer->Name());
        EXPECT_EQ(back->URL(), layer->URL());
        EXPECT_EQ(back->Opacity(), 0.5);
        EXPECT_NEAR(back->Rotate(), layer->Rotate(), 0.01);
        if (kind == pxlkImage) {
            // The last pixel of the 4 by 2 bitmap, so the picture must come back in at least its
            // full size.
            EXPECT_EQ(back->Bitmap()->Pixels(3, 1).ToColor(), clRed);
            // Without this attribute SVG keeps the proportions of a picture: 4 by 2 pixels in a
            // box of 160 by 120 would be shown as 160 by 80.
            EXPECT_TRUE(svg.contains(R"(preserveAspectRatio="none")"));
        } else {
            EXPECT_EQ(back->BorderColor(), clNavy);
            EXPECT_EQ(back->BorderWidth(), 6);
        }
    }
    // A layer refuses what it cannot hold by throwing: an image tag given to a shape, with this
    // exact message, and a rectangle 10001 wide.
    EXPECT_EQ(ErrorOf([] { CreateLayer(pxlkShape, nullptr)->SetAsSVG("<image/>"); }),
              "Image tags must be assigned to a TPXImageLayer");
    EXPECT_THROW(CreateLayer(pxlkShape, nullptr)->SetAsSVG("<rect width='10001'/>"), EPXException);
}

TEST(LayersFromSvg, TheBoxOfACurveEndsWhereTheCurveDoes) {
    TPXPolylineLayer curve(nullptr);
    // Halfway along, the curve is at y = 100 / 4 + 20 * 3 / 4 = 40, its highest point. A box round
    // the handles would give 20 and a height of 80 instead of 40 and 60.
    curve.SetAsSVG("<path d='M80 100C80 20 160 20 160 100Z'/>"); // the handles lie 20 pixels above the curve
    EXPECT_NEAR(curve.PosY(), 40, 2);
    EXPECT_NEAR(curve.Height(), 60, 3);
}

TEST(LayersFromSvg, TurnedFiguresKeepTheirPlaceAndProportions) {
    // The matrix maps (x, y) to (y, -x). The thin rectangle, which lies left of the sheet with x
    // from -94 to -88 and y from 20 to 165, thus becomes a flat bar from 20 to 165 across and 88
    // to 94 down. The first figure likewise turns from 120 by 60 into 60 by 120.
    for (const char* figure :
         {"<rect x='100' y='20' width='120' height='60' transform='rotate(90 100 20)'/>",
          "<ellipse cx='100' cy='100' rx='80' ry='20' transform='rotate(30 100 100)'/>",
          "<rect x='30' y='80' width='140' height='30' transform='rotate(-50 100 100)'/>",
          "<rect x='-94' y='20' width='6' height='145' rx='3' transform='matrix(0,-1,1,0,0,0)'/>",
          "<rect x='30' y='50' width='140' height='90' rx='35'/>",
          "<rect x='50' y='70' width='100' height='60' fill='yellow' fill-opacity='0.4' stroke='black' "
          "stroke-width='8' transform='rotate(20 100 100)'/>",
          "<rect x='40' y='60' width='120' height='70' rx='25' transform='rotate(30 100 95)'/>"}) {
        TPXShapeLayer layer(nullptr);
        layer.SetAsSVG(figure);
        EXPECT_LT(Difference(AsPainted(layer), AsRead(figure)).Share, 0.015) << figure;
    }
}

TEST(LayersFromSvg, AreFilledWhereTheFileIs) {
    // The star comes twice because its middle is wound round twice: filled by the default nonzero
    // rule, empty with evenodd. The open polyline is filled as if closed. The arc of radius 6000
    // bulges only 180² / (8 * 6000), about 0.7 pixels, and the last ellipse has a half axis of 99
    // for half a chord of 98.99, so it barely reaches.
    for (const char* figure :
         {"<path fill-rule='evenodd' d='M10 10H190V190H10z M30 100A70 70 0 0 1 170 "
          "100C170 200 90 160 30 100z "
          "M80 60h40v40h-40z'/>",
          "<path fill-rule='evenodd' d='M10 10V190H190V10z M10 50v100h100v-100z'/>",
          "<polygon points='100,10 160,190 10,75 190,75 40,190'/>",
          "<polygon points='100,10 160,190 10,75 190,75 40,190' fill-rule='evenodd'/>",
          "<polyline points='10,10 100,190 190,10' fill='green'/>",
          "<path d='M60 60H140L100 130z' fill='yellow' stroke='black' stroke-width='20'/>",
          "<polygon points='60,60 140,60 100,130' stroke='red' stroke-width='20'/>",
          "<path d='M10 100A6000 6000 0 0 1 190 100L100 190z'/>",
          "<path d='M30 30A99 20 45 0 1 170 170A99 20 45 0 1 30 30z'/>"}) {
        TPXPolylineLayer layer(nullptr);
        layer.SetAsSVG(figure);
        EXPECT_LT(Difference(AsPainted(layer), AsRead(figure)).Share, 0.03) << figure;
    }
}

TEST(SvgDrawing, WhatFadesOrBlendsDoesSoAsOne) {
    const QString parts = "<rect width='200' height='200' fill='red'/><g><title>No part</title>"
                          "<circle cx='100' cy='100' r='50' fill='blue'/></g>";
    const QString figure = "<path d='M0 0H200V100H0z' fill='red' stroke='blue' stroke-width='80' ";
    // The probed pixel lies in the blue circle over the red square. Faded as one, blue on white
    // gives 127, 127, 255; faded one by one, the red would shine through. In the figure, the
    // stroke covers y from 60 to 140 and so overlaps the fill there. The V is hit only by its
    // pointed corner, which reaches 15 / sin(18.4°), about 47 pixels, below y = 60.
    const std::pair<QString, QRgb> cases[] = {
        {"<g opacity='0.5'>" + parts + "</g>", qRgb(127, 127, 255)},
        {"<g opacity='0.5'><g opacity='0.5'>" + parts + "</g></g>", qRgb(191, 191, 255)},
        {"<g style='mix-blend-mode:multiply'>" + parts + "</g>", qRgb(0, 0, 255)},
        {figure + "opacity='0.5'/>", qRgb(127, 127, 255)},
        {"<path d='M80 0L100 60L120 0' fill='none' stroke='blue' stroke-width='30'/>", qRgb(0, 0, 255)},
        {figure + "stroke-opacity='0.5'/>", qRgb(127, 0, 127)},
        {figure + "fill-opacity='0.5'/>", qRgb(0, 0, 255)}};
    for (const auto& [elements, expected] : cases) {
        const QRgb found = AsRead(elements).pixel(100, 95);
        // A tolerance of 2 allows for rounding, since half of 255 is no whole number.
        EXPECT_NEAR(qRed(found), qRed(expected), 2) << elements.toStdString();
        EXPECT_NEAR(qGreen(found), qGreen(expected), 2) << elements.toStdString();
        EXPECT_NEAR(qBlue(found), qBlue(expected), 2) << elements.toStdString();
    }
}

// The figure is painted in parts, for speed.
TEST(SvgDrawing, AFigureWithManyLongEdgesHasNoSeams) {
    // Odd x values go to the bottom and even ones to the top, which makes a row of narrow
    // triangles with their bases at y = 0 and their tips at y = 200.
    QString spikes = "M0 0";
    for (int x = 1; x <= kSize; ++x)
        spikes += QStringLiteral("L%1 %2").arg(x).arg(x % 2 * kSize);
    // With one byte for each pixel, the loop below can add up the bytes of a row directly.
    const QImage picture = AsRead("<path d='" + spikes + "z'/>").convertToFormat(QImage::Format_Grayscale8);
    for (int y = 0; y < kSize; ++y) {
        double sum = 0;
        for (int x = 0; x < kSize; ++x)
            sum += picture.constScanLine(y)[x];
        // The black share of a row shrinks evenly from all to nothing, so the mean brightness
        // grows with y: row 100 should have 255 * 100.5 / 200, about 128. A seam along a row would
        // pull its mean away from this.
        EXPECT_NEAR(sum / kSize, 255 * (y + 0.5) / kSize, 3) << y;
    }
}

// Polygons that were drawn in this program are written like this one.
TEST(LayersFromSvg, KeepTheirPlaceInAnotherColor) {
    TPXPolylineLayer layer(nullptr);
    layer.SetAsSVG("<polygon points='20.5,20.5 109.5,20.5 109.5,89.5' fill='blue' stroke='red' "
                   "stroke-width='2' stroke-linejoin='round'/>");
    // The ink before and after must match exactly, without the pixel of tolerance that ExpectBox
    // gives.
    const QRect drawn = InkOf(AsPainted(layer));
    layer.SetBorderColor(clGreen);
    EXPECT_EQ(InkOf(AsPainted(layer)), drawn);
}

TEST(LayersFromSvg, KeepTheirPlaceUnderAnotherLine) {
    for (const char* figure : {"<path d='M20 20h90v70z' fill='blue' stroke='red'/>",
                               "<polygon points='20.5,20.5 109.5,20.5 109.5,89.5' "
                               "fill='blue' stroke='red'/>",
                               "<polygon points='20.5,20.5 109.5,20.5 109.5,89.5 20.5,89.5' "
                               "fill='blue' stroke='red' stroke-width='2'/>"}) {
        TPXPolylineLayer layer(nullptr);
        layer.SetAsSVG(figure);
        EXPECT_TRUE(layer.SupportsFeature(pxlfFill));
        const QRect drawn = InkOf(AsPainted(layer));
        // From 20.5 to 109.5 are 89 pixels, and half a line on either side makes about 90; the
        // height is likewise 69 plus the line.
        EXPECT_NEAR(drawn.width(), 90, 1) << figure;
        EXPECT_NEAR(drawn.height(), 70, 1) << figure;
        // The list is filled before the first round, so BorderWidth() is still the width from the
        // file. The last round therefore puts the old width back after 3 and 5, and the ink must
        // be where it was.
        for (const int width : {3, 5, layer.BorderWidth()})
            layer.SetLineWidth(width);
        EXPECT_EQ(InkOf(AsPainted(layer)), drawn) << figure;
    }
}

TEST(LayersFromSvg, AreRoundAfterTheyWereTurned) {
    TPXPolylineLayer layer(nullptr);
    // Two half circles of radius 40. A turned circle still measures 80 by 80, whereas a square of
    // that size turned by 30 degrees would measure about 109.
    layer.SetAsSVG("<path d='M20 60a40 40 0 0 1 80 0a40 40 0 0 1 -80 0z'/>");
    layer.SetRotate(30);
    const QRect drawn = InkOf(AsPainted(layer));
    EXPECT_NEAR(drawn.width(), 80, 2);
    EXPECT_NEAR(drawn.height(), 80, 2);
}

// A narrower figure has sharper corners, which reach further or are cut off.
TEST(LayersFromSvg, AreSavedWhereTheyAreSeenAfterAResizing) {
    // Each text closes the d attribute itself and opens stroke-width, whose last quote comes from
    // the template below. SVG's default miter limit of 4 cuts off corners under about 29 degrees.
    // The one at 180,50 in the second line has about 7 degrees, but 45 or more once the figure is
    // 24 wide, so a point appears that was cut off before.
    for (const char* line : {"M20 40L120 40L70 140' stroke-width='6", "M20 40L180 50L20 60z' stroke-width='9",
                             "M20 40L180 50L20 75L120 120' stroke-width='8"})
        for (const int width : {24, 36, 60}) {
            SCOPED_TRACE(testing::Message() << line << ", " << width);
            TPXPolylineLayer layer(nullptr), saved(nullptr);
            layer.SetAsSVG(QString("<path fill='none' stroke='blue' d='%1'/>").arg(line));
            layer.SetWidth(width);
            saved.SetAsSVG(layer.GetAsSVG());
            EXPECT_EQ(InkOf(AsPainted(saved)), InkOf(AsPainted(layer)));
        }
}

TEST(LayersFromSvg, KeepTheirPlaceWithLockedProportions) {
    TPXPolylineLayer layer(nullptr);
    layer.SetAsSVG("<path d='M20 40L180 50L20 60z' fill='lime' stroke='blue' stroke-width='9'/>");
    const QImage before = AsPainted(layer);
    layer.SetAspectRatioLocked(true);
    // Locking alone must not touch a single pixel: this compares the whole pictures, not just the
    // boxes of their ink.
    EXPECT_EQ(AsPainted(layer), before);
}

TEST(LayersFromSvg, APointIsAddedToACurveAndNotToTheLineAcrossIt) {
    TPXPolylineLayer layer(nullptr);
    layer.SetAsSVG("<path d='M20 60C20 38 38 20 60 20C82 20 100 38 100 60C100 82 82 100 60 100"
                   "C38 100 20 82 20 60z'/>");
    const QImage before = AsPainted(layer);
    const int count = layer.PointCount();
    // The point 40,80 is the middle of the straight line from 60,100 to 20,60, about 12 pixels
    // inside the circle. Were the new point put there, the outline would be dented; it has to go
    // onto the curve, which keeps the picture nearly the same.
    layer.InsertIntoLine(count - 2, 40, 80, pxpbBitmap);
    EXPECT_EQ(layer.PointCount(), count + 1);
    EXPECT_LT(Difference(AsPainted(layer), before).Most, 32);
}

TEST(LayersFromSvg, HaveLettersOfTheFilesSize) {
    TPXTextLayer text(nullptr);
    text.SetAsSVG("<text x='9' y='50' font-size='14'>a</text>"); // 10.5 points
    // A negative height is the size of the letters in pixels, without the extra space above them.
    // Whole points would miss it: 10 points are about 13 pixels and 11 are about 15.
    EXPECT_EQ(text.Font()->Height(), -14);
}

TEST(LayersFromSvg, HaveAFontThatIsThere) {
    TPXTextLayer text(nullptr);
    // The first family does not exist, so the next one in the list counts, without the quotes
    // round its name. The test needs Liberation Mono to be installed.
    text.SetAsSVG("<text x='9' y='50' font-family=\"Nowhere Sans, 'Liberation Mono', serif\">a</text>");
    EXPECT_EQ(text.Font()->Name(), "Liberation Mono");
    text.SetAsSVG("<text x='9' y='50' font-family='serif'>a</text>");
    // Without the name of the font, other programs would use the next one in the list.
    EXPECT_TRUE(text.GetAsSVG().contains("serif, '" + QFontInfo(QFont("serif")).family()));
}
