// Tests the geometry of shapes, lines, angles and texts, and whether what they draw fits their box.
#include <cmath>
#include <random>

#include "foundation/geometry/geometry.h"
#include "layer_samples.h"
#include "platform/files/files.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// Hit tests, documents and conversions rely on the outline.
TEST(LayerOutline, EnclosesWhatIsPainted) {
    // Each kind is painted red and without a border, so a visible pixel belongs to the filled
    // area. The properties turn and mirror it in different ways, because the outline has to follow
    // both.
    const std::pair<TPXLayerKind, const char*> cases[] = {
        {pxlkShape, "Shape=0"},
        {pxlkShape, "Shape=5"},
        {pxlkShape, "Shape=18|Rotate=90"},
        {pxlkShape, "Shape=7|Rotate=30"},
        {pxlkShape, "Shape=7|AspectRatioLocked=1|Rotate=-50|Flip=0"},
        {pxlkShape, "Shape=14|AutoCurving=60|Flip=1"},
        {pxlkText, "BorderShape=7|BorderRotate=40|Rotate=10"},
        {pxlkPolyline, "PolylinePoints=0,0,1000,300,200,1000|PolylineClosed=1|Rotate=70|Flip=0"}};
    for (const auto& [kind, properties] : cases) {
        const auto layer = LayerWith(
            kind,
            QString("PosX=30|PosY=-20|Width=160|Height=90|FillColor=clRed|BorderColor=clNone|") + properties);
        const auto painted = Rendering(*layer);
        // The rendering and the outline differ by the layer's flip, so the picture is mirrored
        // before its pixels are compared with the points.
        if (layer->Flip() != fdNone)
            painted->Flip(layer->Flip());
        // A polyline made from the layer has to keep the same contour. It is built from the layer
        // itself and not from the outline, so the conversion is tested separately.
        const TPXDPointArray converted = TPXPolylineLayer(nullptr, *layer).Outline().Points;
        const TPXDPointArray outline = layer->Outline().Points;
        int outside = 0, unconverted = 0;
        for (int y = 0; y < painted->Height(); ++y)
            for (int x = 0; x < painted->Width(); ++x) {
                // The outline is in the coordinates of the document, while the picture starts at
                // 0, 0. With PosX=30 and PosY=-20, the pixel 0, 0 is tested as the point 30, -20.
                const int alpha = painted->Alpha(x, y), px = x + layer->PosX(), py = y + layer->PosY();
                // A pixel counts as wrong if it is empty inside the polygon or fully opaque
                // outside it. Partly transparent pixels never count, since the smoothed edge may
                // lie on either side.
                outside += alpha == (PointInDPolygon(px, py, outline) ? 0 : 255);
                unconverted += alpha == (PointInDPolygon(px, py, converted) ? 0 : 255);
            }
        // The limits depend on the painted area: of 10000 visible pixels, fewer than 200 may
        // contradict the outline and fewer than 400 the converted one, which is allowed twice as
        // much.
        EXPECT_LT(outside, Ink(*painted) / 50) << properties;
        EXPECT_LT(unconverted, Ink(*painted) / 25) << properties;
    }
}

TEST(ShapeLayer, IsHitWhereItPointsWhenTurned) {
    TPXShapeLayer arrow(nullptr);
    Change(arrow, "Shape=6|Rotate=90"); // a triangle whose tip was on top
    // The two points are given in different units, which the hit test has to convert before it
    // compares them with the turned triangle.
    EXPECT_TRUE(arrow.PointInShape(95, 10, pxpbBitmap));
    EXPECT_FALSE(arrow.PointInShape(50, 100, pxpbRange));
}

TEST(LayerKinds, CutNothingOffAfterAChangeByName) {
    // Each case holds the kind, the properties at the start, and those that are changed later. The
    // later ones need more room than the box has at first.
    const std::tuple<TPXLayerKind, const char*, const char*> cases[] = {
        {pxlkLine, "LineStartShape=1|LineEndShape=2", "LineWidth=15"},
        {pxlkLine, "LineStartShape=4|LineEndShape=8|LineLength=30", "LineWidth=9"},
        {pxlkLine, "LinePoints=0,0,80,60|LabelText=a", "LabelText=A much longer label|FontSize=30"},
        {pxlkLine, "LinePoints=90,0,0,200|LabelText=Along|LabelPosition=5", "LineCurve=0.5"},
        {pxlkAngle, "", "BorderWidth=12|LabelText=About %s degrees"},
        {pxlkText, "Text=a|AutoSize=1", "Text=Much more than before/**/and lower|FontSize=40"},
        {pxlkText, "Text=Upright at first|AutoSize=1", "Rotate=90"}};
    for (const auto& [kind, before, after] : cases) {
        const auto layer = LayerWith(kind, before);
        const int oldInk = Ink(*Rendering(*layer));
        // Without the label's border and the fill, only lines and letters are counted. A filled
        // background would touch the edge of the box and hide that letters are cut off.
        Change(*layer, QString(after) + "|LabelWidth=0|FillOpacity=0");
        const TRect box = layer->LayerRect();
        // The changes by name must already have given the box its final size. If a forced update
        // still altered it, the layer would have been drawn in an outdated box until then.
        layer->Update(true);
        EXPECT_EQ(layer->LayerRect(), box) << after;
        for (int zoom : {1, 3}) {
            const auto bitmap = Rendering(*layer, zoom);
            const TRect inner{1, 1, bitmap->Width() - 1, bitmap->Height() - 1};
            // Whatever is cut off ends in the outermost pixels. If more than 4 percent of the ink
            // lies in that frame of one pixel, the drawing probably goes on beyond the box.
            EXPECT_GT(Ink(*bitmap, inner), Ink(*bitmap) * 96 / 100) << after; // it may touch the edge
            // The changed layer must not show much less than before. At zoom 3 an area grows
            // ninefold, so at least 6.75 times the old ink is expected there.
            EXPECT_GT(Ink(*bitmap), oldInk * zoom * zoom * 3 / 4) << after;
        }
    }
}

TEST(LineLayer, EndShapesAndArcsStayClearOfTheEdgeOfItsBox) {
    // Each line has a part that reaches beyond its two points: a large shape at the start, a shape
    // at the end of a thick line, or an arc.
    for (const char* line : {"LineWidth=3|LineStartShape=9|LineShapeSize=35|LinePoints=0,0,80,0",
                             "LineWidth=9|LineEndShape=1|LineShapeSize=5|LinePoints=201,119,106,118",
                             "LineWidth=1|LineCurve=-0.26|LinePoints=244,69,179,285"}) {
        const auto bitmap = Rendering(*LayerWith(pxlkLine, line), 2);
        // This is stricter than the test above: no pixel of the outermost frame may be more than
        // half visible, even at double size.
        EXPECT_EQ(Ink(*bitmap, {1, 1, bitmap->Width() - 1, bitmap->Height() - 1}), Ink(*bitmap)) << line;
    }
}

TEST(LineLayer, ARightAlignedLabelWithWideMarginsKeepsAllItsWords) {
    // No line, label border or fill is visible here, so the result is the ink of the letters
    // alone.
    const auto letters = [](int alignment) {
        const auto line =
            LayerWith(pxlkLine, "LineWidth=0|LabelText=Length 48259|FontSize=27|LabelPosition=1|"
                                "LabelWidth=0|FillOpacity=0|HorzMargin=0.28|LabelAlignment=" +
                                    QString::number(alignment));
        return Ink(*Rendering(*line));
    };
    // The alignment may only move the letters. A tenth is left for edges that fall differently on
    // the pixels, while a missing word would cost more.
    EXPECT_NEAR(letters(pxjRight), letters(pxjLeft), letters(pxjLeft) / 10);
}

// With points on whole pixels, the ruler would have another length. A number that is cut off would be wrong.
TEST(LineLayer, ARulerShowsItsWholeLength) {
    const QString look = "LineColor=clWhite|LabelPosition=3|FontName=Arial|FontSize=12|TextOverflow=%1|";
    const std::pair<TDPoint, const char*> cases[] = {{{160.44, 0}, "160.44 Pixels"}, {{60, 0}, "60 Pixels"}};
    for (const auto& [end, text] : cases) {
        TPXLineLayer ruler(nullptr), line(nullptr);
        // The ruler would truncate a text that doesn't fit, and the other line would shrink it.
        // They can only look alike if the label has enough room for the whole text at its full
        // size.
        Change(ruler, look.arg(int(pxoTruncate)) + "IsRuler=1|RulerUnits=0");
        Change(line, look.arg(int(pxoShrink)) + "LabelText=" + text);
        for (TPXLineLayer* each : {&ruler, &line})
            each->SetPointsD(TPXLinePoints{TDPoint(0, 0), end});
        EXPECT_EQ(ruler.RulerHint(), text);
        // Two pictures without labels would be equal too. So the ink has to be more than twice the
        // length of the line, which means over 320 pixels for the length 160.44.
        const int ink = Ink(*Rendering(ruler)), bare = int(end.X);
        EXPECT_GT(ink, 2 * bare);
        EXPECT_EQ(ink, Ink(*Rendering(line))) << text;
    }
}

TEST(LineLayer, ARoundLabelGrowsWithTheZoomAndNoMore) {
    const auto line = LayerWith(pxlkLine, "LabelText=Round|BorderShape=0|HorzMargin=0.3|VertMargin=0.3");
    const int ink = Ink(*Rendering(*line));
    // At zoom 3, width and height triple, so the ink is nine times as large. A deviation of one
    // original ink is allowed, which gives a range from eight to ten times.
    EXPECT_NEAR(Ink(*Rendering(*line, 3)), 9 * ink, ink);
}

TEST(LineLayer, BoxFollowsThePointsAndMovesThem) {
    TPXLineLayer line(nullptr);
    line.SetPoints(50, 80, 10, 20);
    const TRect box = line.LayerRect();
    // The box encloses both points with one pixel to spare on each side: x runs from 10 - 1 to 50
    // + 1, and y from 20 - 1 to 80 + 1.
    EXPECT_EQ(box, (TRect{9, 19, 51, 81}));
    // The box moves by 5 and -7 and gets 10 pixels wider. The second point, at the upper left,
    // only moves to 15, 13. The first one also takes the extra width: 50 + 5 + 10 = 65.
    line.SetBounds(box.Left + 5, box.Top - 7, box.Width() + 10, box.Height());
    EXPECT_EQ(line.LinePoint1(), (TPoint{65, 73}));
    EXPECT_EQ(line.LinePoint2(), (TPoint{15, 13}));

    line.SetLabelText("Here");
    const TRect label = line.LabelRect();
    // The label's rectangle is relative to the layer. It equals its intersection with the box only
    // if it lies completely inside.
    EXPECT_EQ(Intersection(label, {0, 0, line.Width(), line.Height()}), label);
    // Drawing at another zoom must not leave scaled values behind in the layer, so the label and
    // the points are compared again afterwards.
    Rendering(line, 2);
    EXPECT_EQ(line.LabelRect(), label);
    EXPECT_EQ(line.LinePoint2(), (TPoint{15, 13}));

    // A line has the points 0 and 1, so 2 is the first index that is refused.
    EXPECT_EQ(ErrorOf([&] { line.GetPoints(2, pxpbBitmap); }), "Index out of bounds (2)");
    // Curves that are too slight are raised to 0.025 and keep their sign, while 12 is stored as 0.
    for (const auto& [set, stored] : {std::pair(0.01, 0.025), {-0.01, -0.025}, {12, 0}}) {
        line.SetCurve(set);
        EXPECT_EQ(line.Curve(), stored);
    }
}

TEST(LineLayer, TurnsAboutItsMiddleWhenItIsNextUsed) {
    TPXLineLayer line(nullptr);
    line.SetRotate(90);
    // SetRotate() only notes the angle, so the points are still the old ones here. Height() then
    // applies it: the line turns about its middle 50, 0, and its length of 100 plus one pixel on
    // each side makes 102.
    EXPECT_EQ(line.LinePoint2(), (TPoint{100, 0}));
    EXPECT_EQ(line.Height(), 102);
    EXPECT_EQ(line.LinePoint2(), (TPoint{50, -50}));
    // The angle is absolute and not added to the 90 degrees. The first point stays at 50, 50, so a
    // line of 30 pixels to the left ends at 20, 50.
    line.RotateLine(180, 1);
    line.SetLineLength(30);
    EXPECT_EQ(line.LinePoint2(), (TPoint{20, 50}));
    EXPECT_EQ(line.Rotate(), 180);
}

TEST(AngleLayer, ReportsTheSideThatItsModeAsksFor) {
    TPXAngleLayer angle(nullptr);
    // The two sides add up to 360 degrees. The inverted mode reports 360 - 270 = 90, and the last
    // two modes pick the larger or the smaller side.
    for (const auto& [mode, sweep] :
         {std::pair(pxaNormal, 270), {pxaInverted, 90}, {pxaLargeOnly, 270}, {pxaSmallOnly, 90}}) {
        angle.SetAngleMode(mode);
        EXPECT_EQ(angle.SweepAngle(), sweep);
    }
    angle.SetAngleMode(pxaInverted);
    // The sweep is set as the current mode reports it: in the inverted mode, 30 has to be read
    // back as 30, not as 330.
    angle.SetSweepAngle(30);
    EXPECT_EQ(angle.SweepAngle(), 30);
    EXPECT_EQ(angle.EndAngle(), 60);
    // Inverting exchanges the two arms, so the sweep becomes 360 - 30 = 330 and the old end of 60
    // becomes the start. Turning by 15 then moves this start to 75.
    angle.InvertAngle();
    angle.SetRotate(15);
    EXPECT_EQ(angle.FormattedLabel(), "330°");
    EXPECT_EQ(angle.StartAngle(), 75);
    angle.Clear();
    EXPECT_EQ(angle.PointCount(), 0);
    // A layer without points still has to be drawn, and its picture stays empty.
    EXPECT_EQ(Ink(*Rendering(angle)), 0);
}

TEST(AngleLayer, OtherPointsStayWhileOneIsDragged) {
    TPXAngleLayer angle(nullptr);
    angle.SetPoints(TPXAnglePoints{{{333, 777}, {1500, 777}, {4000, 777}}}, pxpbBitmap);
    // The fixed seed gives the same drags in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int drag = 0; drag < 1000; ++drag) {
        const int x = int(random() % 9000) - 3000, y = int(random() % 9000) - 3000;
        // The dragged point lies anywhere from -3000 to 5999, so the box changes all the time. If
        // the other points were rounded whenever it does, they would wander off over 1000 drags.
        angle.SetPoints(2, x, y, pxpbBitmap, false);
        angle.Update(false);
        // The first arm points to the left, at 180 degrees. The sweep is therefore the direction
        // of the dragged arm plus 180, with y negated because it grows downwards on the screen.
        ASSERT_NEAR(angle.SweepAngle(), std::atan2(777 - y, x - 1500) * 180 / M_PI + 180, 1e-6);
    }
    EXPECT_LT(DPointDistance(angle.GetPoints(0, pxpbBitmap), {333, 777}), 0.01);
    EXPECT_LT(DPointDistance(angle.GetPoints(1, pxpbBitmap), {1500, 777}), 0.01);
}

TEST(TextLayer, SizesItselfToItsText) {
    TPixolanView view;
    view.resize(600, 400);
    view.PXBitmap()->Allocate(600, 400, clWhite);
    view.Update();
    TPXTextLayer text(&view);
    text.SizeToText();
    // An empty text gives no size, so the box gets a small one of 10 x 10 pixels.
    EXPECT_EQ(text.LayerRect(), (TRect{0, 0, 10, 10}));
    text.SetText("one two three four five six seven eight nine ten");
    text.SizeToText();
    const TRect oneLine = text.LayerRect();
    const int ink = Ink(*Rendering(text));

    // The limit breaks the text into at least three lines. Its ink has to stay about the same,
    // since wrapping must not lose words.
    text.SetMaxWidth(120);
    text.SizeToText();
    EXPECT_LE(text.Width(), 125);
    EXPECT_GT(text.Height(), 3 * oneLine.Height() - 3);
    EXPECT_NEAR(Ink(*Rendering(text)), ink, ink / 10);

    // With a width of its own and a border, the text wraps, and the box doesn't grow with each call.
    Change(text, "MaxWidth=0|BorderColor=clBlack|BorderWidth=5|Width=140");
    for (int i = 0; i < 5; ++i)
        text.SizeToText(true, true);
    EXPECT_EQ(text.Width(), 140);
}

TEST(TextLayer, LoadsTextFiles) {
    TPXTextLayer text(nullptr);
    TTemporaryFile file({}, "text", ".txt");
    EXPECT_EQ(ErrorOf([&] { text.LoadTextFromFile(file.FileName()); }),
              "Cannot load text file: " + file.FileName());
    // The literal is split because a hexadecimal escape takes all hex digits that follow, and the
    // letters c, a and f would be read as part of the third byte.
    file.WriteBytes("\xEF\xBB\xBF"
                    "caf\xC3\xA9\nlatte");
    text.LoadTextFromFile(file.FileName());
    // The byte order mark is dropped, each line break becomes CR and LF, and the last line gets
    // one too.
    EXPECT_EQ(text.Text(), "café\r\nlatte\r\n");
    // The extension decides how a file is read, in capitals as well, so this name leads to the
    // Word branch and its own message.
    EXPECT_EQ(ErrorOf([&] { text.LoadTextFromFile("a.DOCX"); }), "Cannot load Word document: a.DOCX");
}

// Nothing can stop the layout of a text, which would take many seconds.
TEST(TextLayer, RefusesFormattedTextsThatAreMuchTooLong) {
    // Both paragraphs and table rows have to be counted, as either can make a text long: 200,000
    // of them hold only one letter each.
    for (const QByteArray& part : {QByteArray("a\\par "), QByteArray("\\intbl a\\cell\\row")}) {
        const QByteArray rtf = "{\\rtf1 " + part.repeated(200'000) + "}";
        TPXTextLayer text(nullptr);
        TTemporaryFile file({}, "text", ".rtf");
        file.WriteBytes(rtf);
        EXPECT_EQ(ErrorOf([&] { text.LoadTextFromFile(file.FileName()); }),
                  "The text is too long for a layer: " + file.FileName());
    }
}

TEST(TextLayer, TurnsFormattedText) {
    TPXTextLayer text(nullptr);
    text.SetEnableFormatting(true);
    // The text is a table row of 60 x 20 pixels, of which only the left half is filled.
    text.SetRichText(R"({\rtf1{\colortbl;\red0\green0\blue0;}\trowd\trrh300\clcbpat1\cellx450\cellx900)"
                     R"(\intbl\fs8{\v plain}\cell\cell\row\pard\fs1\par})");
    EXPECT_EQ(text.Text(), "\t\r\n");
    text.SetAutoSize(true);
    // RTF measures in twips, 15 to a pixel at 96 dpi: 900 make 60 pixels and 300 make 20. Two more
    // pixels on each side result in 64 x 24.
    EXPECT_EQ(text.LayerRect(), (TRect{0, 0, 64, 24}));
    // At zoom 2, the filled cell of 30 x 20 pixels starts at 4, 4 and covers 60 x 40. All pixels
    // of this part must be visible.
    EXPECT_EQ(Ink(*Rendering(text, 2), {4, 4, 64, 44}), 60 * 40);
    text.SetRotate(90);
    EXPECT_EQ(text.LayerRect(), (TRect{0, 0, 24, 64}));
    // The text turns counterclockwise, so the filled left half is now the lower one, in rows 32 to
    // 61.
    EXPECT_EQ(Ink(*Rendering(text), {2, 32, 22, 62}), 30 * 20);
    text.SetRotate(30);
    EXPECT_NEAR(Ink(*Rendering(text)), 30 * 20, 40);
    text.SetText("other");
    EXPECT_FALSE(text.IsFormatted());
}

TEST(TextLayer, KeepsItsLinesWhenItsBoxFollowsThem) {
    TPixolanView view;
    view.resize(600, 400);
    for (const bool isFormatted : {false, true}) {
        SCOPED_TRACE(isFormatted);
        TPXTextLayer text(&view);
        text.SetEnableFormatting(isFormatted);
        const QString words = "one two three four five six seven eight nine ten";
        isFormatted ? text.SetRichText(words) : text.SetText(words);
        text.SetMaxWidth(120);
        text.SetKeepsLines(true);
        text.SetAutoSize(true);
        const int width = text.Width(), height = text.Height(), ink = Ink(*Rendering(text));
        EXPECT_GT(height, 50);
        // Only 40 pixels remain to the right of the layer. The turn must not wrap the text anew to
        // fit them, so width and height have to change places.
        text.SetPosX(560); // next to the view's edge
        text.SetRotate(90);
        EXPECT_NEAR(text.Width(), height, 2);
        EXPECT_NEAR(text.Height(), width, 2);
        text.SetRotate(30);
        EXPECT_NEAR(Ink(*Rendering(text)), ink, ink / 8);
        // The picture and the limit have to survive saving for each combination, including a
        // negative limit.
        for (const auto& [keepsLines, maxWidth] : {std::pair(true, 120), {true, -120}, {false, 120}}) {
            text.SetKeepsLines(keepsLines);
            text.SetMaxWidth(maxWidth);
            TMemoryStream file;
            text.SaveToStream(file, false, -1, 0);
            file.SetPosition(0);
            TPXTextLayer reopened(&view);
            reopened.LoadFromStream(file);
            EXPECT_TRUE(Rendering(reopened)->Equals(*Rendering(text))) << keepsLines << maxWidth;
            EXPECT_EQ(reopened.MaxWidth(), maxWidth) << "larger letters would break the line";
            // The last four bytes are 120 as a little-endian number, for -120 as well. The length
            // is passed because the zeros would otherwise end the string.
            EXPECT_TRUE(file.Bytes().endsWith(QByteArray("\x78\0\0\0", 4))) << "other programs need a width";
        }
    }
}

TEST(LayerKinds, AssignAndSwapTakeEverythingAlong) {
    for (TPXLayerKind kind : AllLayerKinds) {
        const auto layer = UnusualLayer(kind), other = CreateLayer(kind, nullptr),
                   copy = CreateLayer(kind, nullptr);
        const QStringList unusual = PropertiesOf(*layer), usual = PropertiesOf(*other);
        copy->Assign(*layer);
        // The GUID and the tag are copied separately, so that the complete lists of properties can
        // be compared.
        copy->SetGuid(layer->Guid());
        copy->SetTag(layer->Tag());
        EXPECT_EQ(PropertiesOf(*copy), unusual);
        layer->Swap(*other);
        EXPECT_EQ(PropertiesOf(*other), unusual);
        EXPECT_EQ(PropertiesOf(*layer), usual);
        if (!layer->Font())
            continue;
        // After the swap, the layer holds the font that belonged to the other one. Its changes
        // have to reach the new owner, or they would go unnoticed.
        layer->SetModified(false);
        layer->Font()->SetSize(50);
        EXPECT_TRUE(layer->Modified()) << "a font reports to the layer that has it";
    }
    EXPECT_EQ(ErrorOf([] { TPXShapeLayer(nullptr).Swap(*CreateLayer(pxlkText, nullptr)); }),
              "Layers must be of same type");
}

TEST(LayerKinds, GrowWhileTheyAreTurnedWhenTheViewWantsThat) {
    TPixolanView view;
    view.SetLayerOptions({loResizeOnRotate});
    const auto shape = LayerWith(pxlkShape, "Width=200|Height=50", &view);
    for (const double angle : {30, 15, 45}) { // each angle is a separate drag
        // Each drag starts from the size and angle that the last one reached. Together they turn
        // by 90 degrees, so 200 x 50 has to become exactly 50 x 200, without growth that adds up.
        shape->StoreUnrotatedSize();
        shape->RotateByDelta(false, angle);
    }
    EXPECT_EQ(shape->LayerRect(), (TRect{0, 0, 50, 200}));
}

}
