// Tests what layers draw on a PDF page.
#include <QPainterPath>
#include <QRegularExpression>

#include "io/pixolanio.h"
#include "layer_samples.h"
#include "layers/pdf/pdf_canvas.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// Stands in for a page and writes each call as one line of text, so a test can compare what was
// drawn, and in which order, with a pattern.
class TRecorder : public TPXPDFCanvas {
public:
    QStringList Calls;

    void AddImage(const TDRect& place, const TPXBitmap&, double rotation, double, const TIOParams&) override {
        Calls << QString("image %1 %2").arg(Text(place)).arg(rotation);
    }
    void AddPath(const QPainterPath& path, const TPXPDFPaint& paint) override {
        const QRectF box = path.boundingRect();
        // The path is reduced to its bounding box, which is enough to check place and scale but
        // not the shape.
        Calls << "path " + Text({box.left(), box.top(), box.right(), box.bottom()}) +
                     (paint.FillColor == clNone ? "" : " filled");
    }
    void AddText(const TRect& box, const TPXPDFText& text) override {
        Calls << QString("text %1 %2 %3").arg(Text(box), text.Text).arg(text.FontSize);
    }
    void AddDrawing(const std::function<void(QPainter&)>&) override { Calls << "drawing"; }
    void AddText(TDPoint, const TPXPDFText& text) override {
        Calls << QString("text %1 %2").arg(text.Text).arg(text.Rotation);
    }

private:
    static QString Text(const TDRect& r) {
        return QString("%1,%2,%3,%4").arg(r.Left).arg(r.Top).arg(r.Right).arg(r.Bottom);
    }
};

TEST(LayersToPDF, EachKindLandsOnThePageWithoutHavingBeenPainted) {
    TPixolanView view;
    view.PXBitmap()->Allocate(400, 200, clWhite);
    // The parameters are taken by reference, so the changes below reach the view that the layers
    // belong to.
    TIOParams& params = view.IO().Params();
    params.PDF_PaperWidth = params.PDF_PaperHeight = 220; // half the size, inside the margins
    params.PDF_PageMargin = 10;
    // A position is halved and moved by the margin of 10: PosX=20 gives 20, and a width of 41 ends
    // at 40.5. An image is recorded with its unturned box around its final centre. Turned by 90
    // degrees around its left edge, the box of 20 by 30 on the page moves its centre from (30, 25)
    // to (20, 15), which gives 10,0,30,30.
    const std::tuple<TPXLayerKind, const char*, const char*> cases[] = {
        {pxlkImage, "PosX=20|Width=41|Height=61|Rotate=30", "image 20,10,40.5,40.5 30"},
        {pxlkImage, "PosX=20|Width=40|Height=60|Rotate=90|RotateCenterX=0", "image 10,0,30,30 90"},
        {pxlkShape, "Rotate=30|FillColor=clNone", "path 10.*,10.*,[56][09].*,[56][09].*"},
        {pxlkLine, "LineStartShape=1|LineEndShape=2",
         "path 10.25,10.25,60.25,10.25|path .* filled|path 5.25,5.25,15.25,15.25 filled"},
        {pxlkLine, "LinePoints=100,100,0,0|LineCurve=2|LabelText=Up|LabelPosition=5",
         "path .*60.25.*|path [^f]*|text Up -45"},
        {pxlkPolyline, "PolylinePoints=0,0,1000,0,0,1000|BorderWidth=20", "path 10.25,10.25,60.25,60.25"},
        {pxlkAngle, "", "image .* 0"},
        {pxlkText, "Text=Hi|FontSize=12|BorderColor=0|BorderWidth=4|BorderRotate=20|Rotate=9",
         "path 1.*|text Hi 9"},
        {pxlkText, "Text=Hi|Rotate=10", "image 10,10,60,60 0"}};
    for (const auto& [kind, properties, expected] : cases) {
        TRecorder page;
        EXPECT_TRUE(LayerWith(kind, properties, &view)->AddToPDF(page));
        // The bars separate calls and are escaped to stand for themselves; the rest is a regular
        // expression. The pattern is anchored, so an additional call fails the test too.
        const QRegularExpression pattern(
            QRegularExpression::anchoredPattern(QString(expected).replace('|', "\\|")));
        EXPECT_TRUE(pattern.match(page.Calls.join('|')).hasMatch()) << page.Calls.join('|').toStdString();
    }
    TRecorder page;
    // A shape without a view reports that it drew nothing.
    EXPECT_FALSE(TPXShapeLayer(nullptr).AddToPDF(page));
    const auto turned =
        LayerWith(pxlkPolyline, "PolylinePoints=0,0,1000,0,0,1000|PolylineClosed=1|Rotate=20", &view);
    const QStringList before = PropertiesOf(*turned);
    // The page isn't looked at here. What counts is that writing a turned layer leaves its
    // properties as they were.
    turned->AddToPDF(page);
    EXPECT_EQ(PropertiesOf(*turned), before);
}

}
