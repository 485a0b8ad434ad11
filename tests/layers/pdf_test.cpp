// What layers put on a PDF page.
#include <QRegularExpression>

#include "io/pixolanio.h"
#include "layer_samples.h"
#include "layers/pdf/pdf_canvas.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

class TRecorder : public TPXPDFCanvas {
public:
    QStringList Calls;

    void AddImage(const TDRect& place, const TPXBitmap&, double rotation, double, const TIOParams&) override {
        Calls << QString("image %1 %2").arg(Text(place)).arg(rotation);
    }
    void AddShape(const TDRect& box, TPXShape, int angle, const TPXPDFPaint& paint) override {
        Calls << QString("shape %1 %2").arg(Text(box)).arg(angle) + Text(paint);
    }
    void AddEllipse(const TDRect& box, const TPXPDFPaint& paint) override {
        Calls << "ellipse " + Text(box) + Text(paint);
    }
    void AddLinePath(std::span<const TPoint> points, bool closed, const TPXPDFPaint& paint) override {
        Calls << QString("%1 of %2 from %3,%4")
                         .arg(closed ? "polygon" : "line")
                         .arg(points.size())
                         .arg(points[0].X)
                         .arg(points[0].Y) +
                     Text(paint);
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
    static QString Text(const TPXPDFPaint& paint) { return paint.FillColor == clNone ? "" : " filled"; }
};

TEST(LayersToPDF, EachKindLandsOnThePageWithoutHavingBeenPainted) {
    TPixolanView view;
    view.PXBitmap()->Allocate(400, 200, clWhite);
    TIOParams& params = view.IO().Params();
    params.PDF_PaperWidth = params.PDF_PaperHeight = 220; // half the size, inside the margins
    params.PDF_PageMargin = 10;
    const std::tuple<TPXLayerKind, const char*, const char*> cases[] = {
        {pxlkImage, "PosX=20|Width=40|Height=60|Rotate=30", "image 20,10,40,40 30"},
        {pxlkShape, "Rotate=30|FillColor=clNone", "shape 10.25,10.25,59.75,59.75 -30"},
        {pxlkLine, "LineStartShape=1|LineEndShape=2",
         "line of 2 from 10,10|polygon of 3 from .* filled|ellipse 5,5,15,15 filled"},
        {pxlkLine, "LinePoints=100,100,0,0|LineCurve=2|LabelText=Up|LabelPosition=5",
         "line of \\d\\d+ from 60,60|shape [^f]*|text Up -45"},
        {pxlkPolyline, "PolylinePoints=0,0,1000,0,0,1000|BorderWidth=20", "line of 3 from 10,10"},
        {pxlkAngle, "", "image .* 0"},
        {pxlkText, "Text=Hi|FontSize=12|BorderColor=0|BorderWidth=4|BorderRotate=20|Rotate=9",
         "shape 11,11,59,59 -20|text Hi 9"},
        {pxlkText, "Text=Hi|Rotate=10", "image 10,10,60,60 0"}};
    for (const auto& [kind, properties, expected] : cases) {
        TRecorder page;
        EXPECT_TRUE(LayerWith(kind, properties, &view)->AddToPDF(page));
        const QRegularExpression pattern(
            QRegularExpression::anchoredPattern(QString(expected).replace('|', "\\|")));
        EXPECT_TRUE(pattern.match(page.Calls.join('|')).hasMatch()) << page.Calls.join('|').toStdString();
    }
    TRecorder page;
    EXPECT_FALSE(TPXShapeLayer(nullptr).AddToPDF(page));
}

}
