// Tests the stack of layers: changes by mouse and by code, undo, flattening and storing.
#include <cmath>
#include <random>

#include <QPainter>
#include <QTemporaryDir>
#include <QTextBlock>
#include <QTextEdit>
#include <QTextLayout>

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/pxxRichEdit.h"
#include "params/io_params.h"
#include "platform/engines/color_management.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/ink.h"
#include "support/pictures.h"
#include "support/scene.h"
#include "support/view_driver.h"
#include "viewer/layers/layers_file.h"
#include "viewer/services/covered_picture.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/rotate_tool.h"

using namespace pixolan;

namespace {

// Gives tests a view that records changes by mouse and by code for undo. Most tests put layers on
// the picture of the view, note their state with Stack and their look with Flattened, make a
// change, and compare again after it or after undoing it. The two complement each other: a figure
// can keep its place and look different, or look the same as another layer that took its place.
class LayerStack : public TDrivenView {
protected:
    LayerStack() {
        view.Proc().SetAutoUndo(true);
        view.Proc().SetUndoLimit(20);
        view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAllowMultiSelect,
                                                                   loAutoUndoChangesByUser,
                                                                   loAutoUndoChangesByCode});
    }

    // Right and bottom are exclusive, so {20, 20, 100, 80} is 80 x 60 pixels. The layer lies on
    // top of the stack after the call.
    TPXLayer& AddTile(const TRect& place, TColor color) {
        TPXBitmap tile(place.Width(), place.Height(), color);
        return view.GetLayer(view.LayersAdd(tile, place.Left, place.Top));
    }
    // Adds six layers. On a fresh view they get the indexes 1 to 6: picture, ellipse, line,
    // polygon, angle and text. Together with the background there are seven, and tests rely on
    // these numbers.
    void AddEveryKind() {
        AddTile({20, 20, 60, 50}, clTeal);
        view.LayersAdd(pxsEllipse, TRect{100, 20, 160, 70}, clNavy, 3, clAqua);
        view.LayersAdd(TPoint{20, 100}, TPoint{90, 140}, clRed, 4);
        const TPoint corners[] = {{120, 100}, {180, 110}, {150, 160}};
        view.LayersAdd(std::span<const TPoint>(corners), true, clBlack, 2, clYellow);
        view.LayersAdd(pxlkAngle, 220, 20, 80, 60);
        view.LayersAdd(QStringLiteral("Words"), 14, clBlack, QStringLiteral("Arial"), TFontStyles{}, 220,
                       120);
    }
    // Replaces the stack by what was stored of it. Callers have to fetch their layers again
    // afterwards, since those they knew were replaced by the ones that were read.
    void SaveAndOpenLayers() {
        TMemoryStream file;
        view.LayersSaveToStream(file, -1, false, false, false, false, {});
        file.SetPosition(0);
        ASSERT_TRUE(view.LayersLoadFromStream(file, false));
        view.Update();
    }
    // Describes the order, identity, place and pixels of the layers.
    QStringList Stack() {
        QStringList lines;
        for (int i = 0; i < view.LayersCount(); ++i) {
            TPXLayer& layer = view.GetLayer(i);
            QString line;
            // The identifier tells a layer that came back from a new one with the same looks. Undo
            // and files must keep it.
            QTextStream(&line) << layer.Guid().toString() << " kind " << int(layer.Kind()) << " at "
                               << layer.PosX() << ',' << layer.PosY() << ' ' << layer.Width() << 'x'
                               << layer.Height() << " turned " << layer.Rotate() << " mask " << layer.IsMask()
                               << " group " << layer.GroupIndex();
            // Only pictures have pixels of their own to compare. For figures and texts, the line
            // holds just kind, place and turn, so a changed colour or word has to be found through
            // Flattened.
            if (layer.Kind() == pxlkImage)
                line += ' ' + layer.Bitmap()->GetHash(QCryptographicHash::Md5, 0, true).toHex();
            lines << line;
        }
        return lines;
    }
    QImage Flattened() {
        TPXBitmap merged;
        view.LayersSaveMergedTo(merged, false);
        TBitmap result;
        merged.AssignTo(result);
        return result.AsImage().copy();
    }
    // Asks the view which grip lies in the middle of each grip rectangle of the current layer, so
    // the order of the rectangles doesn't matter. If none fits, the point is far outside, and a
    // drag from there misses the layer.
    TPoint Grip(TPXGrip grip) {
        const TPixolanView::TGripRects rects = view.GetLayerGripRects(view.LayersCurrent());
        for (const TRect& rect : rects)
            if (const TPoint middle{(rect.Left + rect.Right) / 2, (rect.Top + rect.Bottom) / 2};
                view.GetCurrentLayerGripAt(middle.X, middle.Y) == grip)
                return middle;
        return {-100, -100};
    }
};

double Distance(TPoint a, TPoint b) {
    return std::hypot(a.X - b.X, a.Y - b.Y);
}

}

TEST_F(LayerStack, LayersArePickedMovedAndMovedBack) {
    TPXLayer& lower = AddTile({20, 20, 100, 80}, clRed);
    TPXLayer& upper = AddTile({200, 20, 280, 80}, clBlue);
    view.SetMouseInteractLayers({mlMoveLayers});
    // The pointer goes 30 to the right and 100 down, so the tile at (20, 20) ends at (50, 120).
    // Pressing on it also makes it the current layer.
    Drag({{50, 50}, {80, 150}});
    EXPECT_EQ(view.LayersCurrent(), 1);
    EXPECT_EQ(lower.LayerRect(), (TRect{50, 120, 130, 180}));
    EXPECT_EQ(upper.PosX(), 200);

    // The key is held for one click only. If it stayed down, the next drag would begin with shift
    // as well and could change the selection.
    held = Qt::ShiftModifier;
    Click({240, 50});
    held = {};
    EXPECT_EQ(view.LayersSelCount(false), 2);
    Drag({{240, 50}, {260, 60}});
    EXPECT_EQ(lower.PosX(), 70);
    EXPECT_EQ(upper.PosX(), 220);
    // One step takes back both layers that were moved together. They are fetched anew from the
    // view for the checks and not read through the references from the beginning.
    view.Proc().Undo(true);
    EXPECT_EQ(view.GetLayer(1).PosX(), 50);
    EXPECT_EQ(view.GetLayer(2).PosX(), 200);
}

TEST_F(LayerStack, WhatLiesOnAPhotographGoesWithItsSizeAndItsFrame) {
    AddEveryKind();
    // The locked ellipse can't be moved by hand, but it has to go along when the photograph
    // beneath it changes.
    view.GetLayer(2).SetLocked(true);
    view.SetLayersCurrent(0);
    const QStringList stack = Stack();
    const QImage before = Flattened();
    const QSize whole = before.size();
    // The merged picture must be as large as the photograph at the start, so no layer may stick
    // out. Otherwise the sizes that are calculated from the frames below would not hold.
    ASSERT_EQ(whole, QSize(view.GetLayer(0).Width(), view.GetLayer(0).Height()));
    TPixolanProc& proc = view.Proc();
    // Each case tells which part of the old photograph the result shows. Crop includes its last
    // pixels, so 10 to 309 are 300 columns; a selection doesn't, so there the right end is 310.
    // The canvas grows by 40 columns, 20 on each side, and by 20 rows that all go above, as the
    // picture is put at the bottom.
    const struct {
        const char* Name;
        std::function<void()> Change;
        QRect Frame; // in the original photograph
        double Scale = 1;
    } cases[] = {
        {"half the size", [&] { proc.Resample(0.5, rfTriangle); }, before.rect(), 0.5},
        {"three times the size", [&] { proc.Resample(3.0, rfTriangle); }, before.rect(), 3},
        {"crop", [&] { proc.Crop(10, 15, 309, 179); }, {10, 15, 300, 165}},
        {"crop through and beside them", [&] { proc.Crop(50, 60, 249, 129); }, {50, 60, 200, 70}},
        {"crop to the selection",
         [&] {
             view.Select(10, 15, 310, 180);
             proc.CropSel(false, clNone);
         },
         {10, 15, 300, 165}},
        {"borders", [&] { proc.ImageResizeBorders(30, 20, 10, 5); }, before.rect().adjusted(-30, -20, 10, 5)},
        {"canvas", [&] { proc.ImageResize(whole.width() + 40, whole.height() + 20, pxhCenter, pxvBottom); },
         before.rect().adjusted(-20, -20, 20, 0)},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.Name);
        const int steps = proc.UndoCount();
        each.Change();
        const QImage after = Flattened();
        EXPECT_EQ(after.size(), (QSizeF(each.Frame.size()) * each.Scale).toSize());
        // Only the part that both pictures show is compared. With borders of 30 and 20 pixels, the
        // photograph is cut out of the result at (30, 20). Scaled results are brought back to the
        // old size instead, for which more difference is allowed.
        const QRect common = each.Frame & before.rect();
        const QImage expected = before.copy(common);
        const QImage same = each.Scale == 1
                                ? after.copy(common.translated(-each.Frame.topLeft()))
                                : after.scaled(whole, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        EXPECT_LT(Difference(same, expected).Share, each.Scale == 1 ? 0.0005 : 0.04);
        // Photograph and layers are changed in a single step, or the user would have to undo
        // several times and see them apart in between.
        EXPECT_EQ(proc.UndoCount(), steps + 1);
        proc.Undo(true);
        EXPECT_EQ(Stack(), stack);
        // The limit is so small that not even one pixel may differ after undo and redo.
        EXPECT_LT(Difference(Flattened(), before).Share, 1e-9);
        proc.Redo(true);
        EXPECT_LT(Difference(Flattened(), after).Share, 1e-9);
        proc.Undo(true);
    }
}

TEST_F(LayerStack, ALabelledPointerPointsToTheSamePlaceWhenItsPhotographIsResized) {
    for (const double factor : {0.5, 3.0}) {
        SCOPED_TRACE(factor);
        view.LayersClear(false);
        view.Assign(TPXBitmap(400, 300, clWhite));
        auto& line = static_cast<TPXLineLayer&>(view.GetLayer(view.LayersAdd(pxlkLine, 0, 0, 10, 10)));
        line.SetPoints(260, 200, 220, 120);
        line.SetLabelText("Look here");
        line.SetLineWidth(6);
        line.SetLabelBorderWidth(2);
        view.SetLayersCurrent(0);
        view.Proc().Resample(factor, rfTriangle);
        // With the factor 0.5 the line goes from (130, 100) to (110, 60) and is 3 pixels wide. The
        // layer also has room for its label, so scaling the box alone would not take the ends to
        // these points.
        EXPECT_EQ(line.LinePoint1(), TPoint(int(260 * factor), int(200 * factor)));
        EXPECT_EQ(line.LinePoint2(), TPoint(int(220 * factor), int(120 * factor)));
        EXPECT_EQ(line.LineWidth(), 6 * factor);
        EXPECT_EQ(line.LabelBorderWidth(), 2 * factor);
    }
}

// The lines of the caption are full. Widths of letters are rounded to whole pixels, so they don't shrink
// exactly like the box.
TEST_F(LayerStack, NoWordOfACaptionIsLostWhenItsPhotographIsResized) {
    // The size in the text is given in half points: 48 are 24 points, which are 32 pixels at 96
    // dots per inch.
    constexpr int LetterHeight = 32;
    for (int width = 300; width <= 900; width += 75)
        for (const double factor : {0.4, 0.5, 0.8}) {
            SCOPED_TRACE(testing::Message() << width << " pixels, " << factor);
            view.LayersClear(false);
            view.Assign(TPXBitmap(1000, 40, clWhite));
            auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 0, 0, width, 20)));
            text.SetEnableFormatting(true);
            text.SetRichText(R"({\rtf1\fs48 We spent two wonderful weeks in Rome and Naples with all the )"
                             R"(children in July 2026})");
            // The box is fitted to its lines before the change. There is no spare room in which a
            // further line could hide.
            text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
            const int height = text.Height();
            view.SetLayersCurrent(0);
            view.Proc().Resample(factor, rfTriangle);
            EXPECT_LE(text.SizeOfText(/*lengthenOnly=*/true).Height, text.Height());
            // Half a line is allowed. With the factor 0.5 that is 8 pixels, while another line
            // would need about 16, so a new line break can't go unnoticed.
            EXPECT_NEAR(text.Height(), height * factor, LetterHeight * factor / 2) << "no further line";
        }
}

TEST_F(LayerStack, APolygonKeepsItsShareOfAPhotographThatIsResized) {
    for (const int lineWidth : {1, 2, 5})
        for (const double factor : {0.5, 0.25, 3.0}) {
            view.Assign(TPXBitmap(400, 300, clWhite));
            auto& polygon = static_cast<TPXPolylineLayer&>(
                view.GetLayer(view.LayersAdd(std::vector<TPoint>{{41, 30}, {81, 30}, {81, 70}, {41, 70}},
                                             true, clNone, lineWidth, clRed)));
            view.SetLayersCurrent(0);
            view.Proc().Resample(factor, rfTriangle);
            // The square has sides of 40 pixels and an area of 1600. At half the size it must have
            // 400, at a quarter 100. The tolerance leaves no room for corners that are rounded to
            // whole pixels or for the width of the line.
            EXPECT_NEAR(polygon.CalculateArea(pxuPixels), 1600 * factor * factor, 1e-6) << lineWidth;
            // Scaling back has to give the very corner it had at the start. Points that were
            // rounded on the way would end up beside it.
            view.Proc().Resample(1 / factor, rfTriangle);
            EXPECT_EQ(polygon.GetPoints(2, pxpbBitmap), TDPoint(81, 70)) << lineWidth;
        }
}

TEST_F(LayerStack, ADrawingsPathsKeepTheirShareOfAPictureThatIsResized) {
    for (const double factor : {0.5, 20.0}) {
        TMemoryStream drawing("<svg width='48' height='48'><path d='M4 8H44V24H4Z' fill='red'/>"
                              "<path d='M12 40A12 8 0 0 1 36 40Q24 48 12 40Z' fill='red'/></svg>");
        ASSERT_EQ(view.LayersImport(drawing, ioSVG, false), 2);
        view.SetLayersCurrent(0);
        // A figure that is turned must still know its angle afterwards, or it is turned back to another
        // place.
        for (const int i : {1, 2})
            view.GetLayer(i).RotateByDelta(false, 30);
        view.Proc().Resample(factor, rfTriangle);
        for (const int i : {1, 2})
            view.GetLayer(i).RotateByDelta(false, -30);
        // The first path is a plain rectangle. The second begins with the upper half of an ellipse
        // with radii 12 and 8, which goes from row 40 up to 32. The curve below has its control
        // point at 48 and so reaches only to 44. That makes a box of 24 x 12.
        const QRectF places[]{{4, 8, 40, 16}, {12, 32, 24, 12}};
        for (int i = 0; i < 2; ++i) {
            const TPXLayerOutline figure = view.GetLayer(i + 1).Outline();
            const QRectF place = FormattedPath(figure.Points, figure.Formats).boundingRect();
            // Points of a layer count from the middle of a pixel, the numbers in the drawing from
            // its edge. The constant makes up for that difference.
            EXPECT_NEAR(place.left() + PixelMiddle, places[i].left() * factor, 0.01);
            EXPECT_NEAR(place.top() + PixelMiddle, places[i].top() * factor, 0.01);
            EXPECT_NEAR(place.width(), places[i].width() * factor, 0.01);
            EXPECT_NEAR(place.height(), places[i].height() * factor, 0.01);
        }
    }
}

TEST_F(LayerStack, AnAngleIsTheSameInASmallerPicture) {
    for (const double factor : {0.5, 0.33, 0.13}) {
        view.Assign(TPXBitmap(960, 540, clWhite));
        auto& angle =
            static_cast<TPXAngleLayer&>(view.GetLayer(view.LayersAdd(pxlkAngle, 100, 100, 300, 300)));
        angle.SetPoints(TPXAnglePoints{TPoint{411, 103}, {437, 251}, {392, 398}}, pxpbBitmap);
        const double sweep = angle.SweepAngle();
        view.SetLayersCurrent(0);
        view.Proc().Resample(factor, rfTriangle);
        // At 0.13 of the size, the corners would move the arms noticeably if they were rounded to
        // whole pixels. An equal factor in both directions must leave the angle as it is.
        EXPECT_NEAR(angle.SweepAngle(), sweep, 0.05) << factor;
        // The picture keeps its width and gets four times its height. Here the figure has to
        // change, so a layer may not simply hold on to its first angle.
        view.Proc().Resample(view.PXBitmap()->Width(), 4 * view.PXBitmap()->Height(), rfTriangle);
        EXPECT_GT(std::abs(angle.SweepAngle() - sweep), 3) << "who stretches it wants to see that";
    }
}

TEST_F(LayerStack, AnAngleWithAShortArmKeepsItsFigureAndItsPlace) {
    // One arm goes from (437, 239) to (430, 251) and is about 14 pixels long. At a fifth of the
    // size it has less than 3 pixels, where rounding an end by half a pixel would change the label
    // by many degrees.
    const struct {
        const char* Name;
        std::function<void()> Change;
        double Scale;
    } cases[] = {{"smaller", [&] { view.Proc().Resample(0.2, rfTriangle); }, 0.2},
                 {"turned and back",
                  [&] {
                      view.Proc().Rotate(35);
                      view.Proc().Rotate(-35);
                  },
                  1}};
    // Turning enlarges the photograph, and turning back doesn't make it small again. Distances
    // from its middle can be compared all the same, while places counted from the corner can't.
    const auto fromMiddle = [&](const TPXAngleLayer& angle, int point) {
        const TDPoint place = angle.GetPoints(point, pxpbBitmap);
        return TDPoint(place.X - view.GetLayer(0).Width() / 2.0, place.Y - view.GetLayer(0).Height() / 2.0);
    };
    for (const auto& [name, change, scale] : cases) {
        view.Assign(TPXBitmap(960, 540, clWhite));
        auto& angle =
            static_cast<TPXAngleLayer&>(view.GetLayer(view.LayersAdd(pxlkAngle, 100, 100, 300, 300)));
        angle.SetPoints(TPXAnglePoints{TPoint{437, 239}, {430, 251}, {52, 372}}, pxpbBitmap);
        const QString label = angle.FormattedLabel();
        TMemoryStream file; // storing rounds the points
        angle.SaveToStream(file, true, {}, 0);
        file.SetPosition(0);
        angle.LoadFromStream(file);
        const TDPoint before[] = {fromMiddle(angle, 0), fromMiddle(angle, 1), fromMiddle(angle, 2)};
        view.SetLayersCurrent(0);
        change();
        EXPECT_EQ(angle.FormattedLabel(), label) << name;
        for (int i = 0; i < 3; ++i) {
            const TDPoint now = fromMiddle(angle, i);
            // Each point may be up to one pixel away from where scaling puts it. The label above,
            // however, has to be the same text.
            EXPECT_LT(std::hypot(now.X - before[i].X * scale, now.Y - before[i].Y * scale), 1)
                << name << ", point " << i;
        }
    }
}

TEST_F(LayerStack, TheFigureOfAnAngleIsThatOfItsArmsHoweverLittleItIsStretched) {
    view.Assign(TPXBitmap(200, 200, clWhite));
    auto& angle = static_cast<TPXAngleLayer&>(view.GetLayer(view.LayersAdd(pxlkAngle, 20, 20, 60, 60)));
    // The second point is the vertex. One arm goes 60 pixels to the right, the other 60 to the
    // right and 60 up, which makes 45 degrees.
    angle.SetPoints(TPXAnglePoints{TPoint{100, 100}, {40, 100}, {100, 40}}, pxpbBitmap);
    const auto expectArms = [&](double atLeast) {
        // The difference of two directions may lie beyond half a circle. The remainder brings it
        // into the range from -180 to 180, whose absolute value is the figure that the layer
        // should show.
        const double arms = std::remainder(angle.EndAngle() - angle.StartAngle(), 360);
        EXPECT_NEAR(angle.SweepAngle(), std::abs(arms), 0.05);
        EXPECT_GT(angle.SweepAngle(), atLeast);
    };
    view.SetLayersCurrent(0);
    // Four small steps make the picture 232 / 200 = 1.16 times as high. The angle grows to the arc
    // tangent of 1.16, about 49 degrees. Each step changes little, so a layer that ignores small
    // changes would still say 45.
    for (const int height : {208, 216, 224, 232})
        view.Proc().Resample(200, height, rfTriangle);
    expectArms(48);

    AddTile({20, 150, 120, 190}, clTeal);
    view.SetLayersSelectedList({1, 2});
    view.SetLayersCurrentEx(2, true, false, true);
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
    Shown();
    // The same happens by hand, with the angle in a group that is made higher by 5 pixels six
    // times. The grip is looked up before each drag, as it moves with the box.
    for (int i = 0; i < 6; ++i) {
        const TPoint grip = Grip(pxBottomSide);
        Drag({grip, {grip.X, grip.Y + 5}});
    }
    expectArms(50);
}

// A drawing on a plain sheet may be saved together with its figures without a warning.
TEST_F(LayerStack, AFigureHidesOnlyWhatIsThere) {
    view.Assign(TPXBitmap(100, 100, clWhite));
    view.LayersAdd(pxsRectangle, TRect{10, 10, 60, 40}, clBlack, 1, clBlack);
    EXPECT_TRUE(HidingLayers(view).empty());
    // The navy square lies beside the black rectangle and stays visible. Only the next one, from
    // 20 to 30, lies beneath it and is lost in a merged picture.
    view.GetLayer(0).Bitmap()->FillRect(70, 70, 80, 80, clNavy);
    EXPECT_TRUE(HidingLayers(view).empty());
    view.GetLayer(0).Bitmap()->FillRect(20, 20, 30, 30, clNavy);
    EXPECT_FALSE(HidingLayers(view).empty());
}

TEST_F(LayerStack, RulersMeasureWhatThePictureShows) {
    view.Assign(TPXBitmap(200, 200, clWhite));
    view.SetDPI(100, 50); // pixels that are twice as high as wide
    auto& angle = static_cast<TPXAngleLayer&>(view.GetLayer(view.LayersAdd(pxlkAngle, 20, 20, 60, 60)));
    angle.SetPoints(TPXAnglePoints{TPoint{150, 50}, {50, 50}, {150, 100}}, pxpbBitmap);
    // The second arm falls by 50 rows over 100 columns. As the rows are twice as high, it falls as
    // far as it goes to the right, which is 45 degrees; counted in pixels it would be about 27.
    EXPECT_NEAR(std::abs(std::remainder(angle.RulerValue(pxrDefault), 360)), 45, 0.01);

    TPXLayer& line = view.GetLayer(view.LayersAdd(TPoint{0, 0}, TPoint{100, 0}, clRed, 1));
    line.SetRulerUnits(pxuInches);
    EXPECT_NEAR(line.RulerValue(pxrLength), 1, 0.02);
    // Without a resolution, inches can't be calculated. The ruler then falls back to pixels and
    // must say so in its units, as a bare 100 would be read as inches.
    view.IO().Params().SetFileDpi(0, 0); // like a file without a resolution
    EXPECT_NEAR(line.RulerValue(pxrLength), 100, 2);
    EXPECT_EQ(line.MeasuredUnits(), pxuPixels);
    view.SetLayersCurrentEx(0, true, true, true); // the only one in which pixels can be selected
    view.Select(10, 10, 50, 30);
    // The selection has 40 x 20 pixels, an area of 800 and a border of 120. These are pixels
    // although inches were asked for, as the resolution was taken away above.
    EXPECT_EQ(view.CalcSelectionArea(pxuInches), 800);
    EXPECT_EQ(view.CalcSelectionLen(pxuInches), 120);
    // 100 pixels are 5 microns, so one pixel is 0.05. The line measures 5, the selection 800 *
    // 0.05 * 0.05 = 2 in area and 120 * 0.05 = 6 around.
    view.SetScale(100, 5, pxuMicrons);
    line.SetRulerUnits(pxuMicrons);
    EXPECT_NEAR(line.RulerValue(pxrLength), 5, 0.1);
    EXPECT_NEAR(view.CalcSelectionArea(pxuMicrons), 2, 1e-9);
    EXPECT_NEAR(view.CalcSelectionLen(pxuMicrons), 6, 1e-9);

    // The label and its room follow the scale, also in a drawing.
    line.SetIsRuler(true);
    const int width = line.Width();
    // The longer number needs a wider layer. Setting the scale has to fit the box anew, or the
    // label would be cut off.
    view.SetScale(100, 70000, pxuMicrons);
    EXPECT_GT(line.Width(), width);
    TMemoryStream drawing;
    view.IO().SaveToStreamSVG(drawing);
    EXPECT_TRUE(drawing.Bytes().contains(line.RulerHint().toUtf8()));

    // A layers file that is read as one picture, for example to be put into another one, shows the same.
    auto& area = dynamic_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 20, 100, 180, 160)));
    area.SetAutoSize(true);
    area.SetIsRuler(true);
    view.SetScale(100, 70000, 50, 70000, pxuMicrons); // pixels that are twice as high as wide
    view.SetBackground(clWhite);                      // the layers reach beyond the picture
    const QImage seen = Flattened();
    const TDPoint dpi = view.ExactDpi();
    // The scale goes into the description of the file. The bitmap that reads the stream further
    // down has no view to ask, but has to show the same labels.
    view.IO().Params().QZN_Description = DescribeScale({dpi.X * view.ScaleX(), dpi.Y * view.ScaleY()});
    TMemoryStream file;
    view.IO().SaveToStreamQZN(file, false);
    file.SetPosition(0);
    TPXBitmap merged;
    ASSERT_TRUE(merged.Read(file, ioPXN));
    TBitmap result;
    merged.AssignTo(result);
    EXPECT_EQ(result.AsImage().convertToFormat(seen.format()), seen);
}

TEST_F(LayerStack, AGroupKeepsItsLookWhenItIsResizedHoweverTheMouseGoes) {
    AddTile({0, 0, 320, 240}, 0xE0FFFF);
    AddEveryKind();
    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 20, 180, 300, 60)));
    text.SetEnableFormatting(true);
    text.SetRichText(R"({\rtf1\fs64 Sale all week})");
    // Place and look before the drag are kept, since the first drag below has to end in exactly
    // this state.
    const QStringList stack = Stack();
    const QImage before = Flattened();
    view.SetLayersCurrentEx(0, true, true, true);
    // Resampling the whole picture to half its size gives the look that the group must have when
    // it is dragged to half. It is undone before the drags begin.
    view.Proc().Resample(0.5, rfTriangle);
    const QImage half = Flattened().copy(0, 0, 160, 120);
    view.Proc().Undo(true);

    view.SetLayersSelectedList({1, 2, 3, 4, 5, 6, 7, 8});
    view.SetLayersCurrentEx(1, true, false, true);
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
    Shown();
    // The big tile ends at (320, 240), so its bottom right grip has to be dragged to (160, 120)
    // for half the size. The other points take the box to nothing and far beyond the picture.
    const TPoint grip = Grip(pxBottomRight), nowhere{0, 0}, farAway{395, 290}, middle{160, 120};
    // The pointer comes back to where it started. If each move scaled the result of the one
    // before, the detour through a size of nothing would have destroyed the figures for good.
    Drag({grip, nowhere, farAway, {grip.X - 2, grip.Y - 1}, grip});
    EXPECT_EQ(Stack(), stack);
    EXPECT_EQ(Flattened(), before);
    // The direct way and the one with detours must end in the same pixels, so the size may depend
    // only on the start of the drag and the present place of the pointer.
    for (const std::vector<TPoint>& way : {std::vector{grip, middle}, {grip, nowhere, farAway, middle}}) {
        Drag(way);
        EXPECT_EQ(Flattened().copy(0, 0, 160, 120), half);
        view.Proc().Undo(true);
        EXPECT_EQ(Flattened(), before);
    }
    // The group gets narrower and at the same time higher. Its text must still have room for the
    // lines that this makes.
    Drag({grip, {150, 250}});
    EXPECT_LE(text.SizeOfText(/*lengthenOnly=*/true).Height, text.Height()) << "no word is lost";
}

TEST_F(LayerStack, AFrameThatReachesIntoThePictureBesideCutsThatToo) {
    view.Assign(TPXBitmap(60, 40, clRed));
    TPXBitmap beside(50, 40, clBlue);
    view.LayersAdd(beside, 60, 0);
    view.SetLayersCurrentEx(0, true, true, true);
    // The frame includes its last pixels: 10 to 80 are 71 columns and 5 to 35 are 31 rows. It goes
    // 21 columns into the blue picture, which starts at 60. Column 60 of the result was column 70,
    // so it has to be blue.
    view.Proc().Crop(10, 5, 80, 35);
    TPXBitmap merged;
    view.LayersSaveMergedTo(merged, false);
    EXPECT_TRUE(merged.IsSize(71, 31)) << merged.Width() << " x " << merged.Height();
    EXPECT_EQ(merged.Pixels(60, 10).ToColor(), clBlue);
}

TEST_F(LayerStack, WhatLiesOnAMirroredOrTurnedPhotographStaysThereWhenItIsCropped) {
    view.Assign(Scene(400, 300));
    AddTile({200, 150, 280, 220}, clRed);
    view.SetLayersCurrent(0);
    TPXLayer& photograph = view.GetLayer(0);
    // The frame for cropping counts in the photograph's own pixels. Its columns 0 to 299 are seen
    // at 100 to 399 when it is mirrored; turned by 180 degrees, its rows 0 to 199 are also seen at
    // 100 to 299. These parts of the merged picture must remain.
    const std::pair<std::function<void()>, QRect> cases[] = {
        {[&] { photograph.SetFlip(fdHorizontal); }, {100, 0, 300, 200}},
        {[&] { photograph.SetRotate(180); }, {100, 100, 300, 200}},
    };
    for (const auto& [turn, frame] : cases) {
        photograph.SetFlip(fdNone);
        turn();
        const QImage before = Flattened();
        view.Proc().Crop(0, 0, 299, 199);
        EXPECT_LT(Difference(Flattened(), before.copy(frame)).Share, 0.001);
        view.Proc().Undo();
    }
}

TEST_F(LayerStack, ATextThatIsStillBeingTypedGoesWithTheOthers) {
    // These changes read or move the box of a text. A text in an open editor may not have its
    // final size yet, so they have to take what was typed into account.
    const std::function<void()> changes[] = {
        [&] { view.Proc().Resample(0.5, rfTriangle); },
        [&] { view.Proc().Crop(50, 40, 349, 259); },
        [&] { view.LayersCropBackground(false, 255, true, true); },
        [&] { view.LayersRepositionAll(30, 20, false, false, true); },
        [&] { view.LayersSizeAll(0.5, 0.5, false, false, true); },
        [&] { view.LayersAlign(ilaAlignToRight, pxliAll); },
    };
    const int text = view.LayersAdd(pxlkText, 200, 150, 100, 60);
    static_cast<TPXTextLayer&>(view.GetLayer(text)).SetEnableFormatting(true);
    static_cast<TPXTextLayer&>(view.GetLayer(text)).SetRichText(R"({\rtf1\fs20 Old})");
    for (const auto& change : changes) {
        SCOPED_TRACE(&change - changes);
        TRect places[2];
        // The same change is made twice: first with the editor closed beforehand, then with it
        // still open. The places are stored under false and true and must be equal.
        for (const bool isTyping : {false, true}) {
            const int steps = view.Proc().UndoCount();
            view.LayersActivateTextEditor(text);
            Key(Qt::Key_X, "x", view.LayersTextEditor());
            if (!isTyping)
                view.LayersCancelEditor(true);
            view.SetLayersCurrent(0);
            change();
            view.LayersCancelEditor(true);
            places[isTyping] = view.GetLayer(text).LayerRect();
            // Goes back to the number of steps that was noted before typing, so that the second
            // run starts from the same text and place as the first.
            while (view.Proc().UndoCount() > steps)
                view.Proc().Undo();
        }
        EXPECT_EQ(places[1], places[0]);
    }
}

TEST_F(LayerStack, AFigureThatEndsAtThePhotographIsWholeWhenThatIsRemoved) {
    TPXLayer& figure =
        view.GetLayer(view.LayersAdd(pxsRectangle, TRect{350, 20, 450, 80}, clNone, 0, clNavy));
    // The figure reaches 50 pixels beyond the photograph, which is 400 wide, but is cut at its
    // edge. So it doesn't enlarge the merged picture.
    figure.SetCropped(true);
    EXPECT_EQ(Flattened().size(), QSize(400, 300));
    view.LayersRemove(0);
    // With the photograph gone there is no edge left to cut at. The figure shows up to its right
    // end at 450, and its bottom at 80 decides the height.
    EXPECT_EQ(Flattened().size(), QSize(450, 80));
    view.SetZoom(50);
    // At 50 percent, the window pixel (215, 25) is the point (430, 50) of the document. It lies to
    // the right of the old edge, so it shows that the window no longer cuts the figure either.
    EXPECT_EQ(Shown().pixel(215, 25), QColor(0, 0, 128).rgb());
}

TEST_F(LayerStack, AnEdgeThatCutsAllLayersDoesSoInEveryFile) {
    view.SetLayersCropped(true);
    // The tile crosses the lower right corner, the next one lies wholly outside, and the ellipse
    // crosses the upper left corner with negative coordinates. Each is a different way in which a
    // file could become too large or show too much.
    AddTile({350, 200, 450, 350}, clBlue);
    AddTile({500, 0, 550, 50}, clRed);
    view.LayersAdd(pxsEllipse, TRect{-50, -40, 60, 50}, clNavy, 3, clAqua);
    const QImage seen = Flattened();
    ASSERT_EQ(seen.size(), QSize(400, 300));
    const QTemporaryDir folder;
    for (const char* type : {"qzn", "psd", "svg", "png"}) {
        SCOPED_TRACE(type);
        const QString file = folder.filePath(QString("cut.") + type);
        ASSERT_TRUE(SavePicture(view, file));
        TPixolanView other;
        // Without this setting a PSD file could come back as one merged picture, and the test
        // would say nothing about its layers.
        other.IO().Params().PSD_LoadLayers = true;
        ASSERT_TRUE(OpenPicture(other, {.FileName = file, .AsLayers = true}));
        EXPECT_TRUE(other.GetLayer(0).Locked()) << "a text that is begun there would move it";
        TPXBitmap merged;
        other.LayersSaveMergedTo(merged, false);
        TBitmap result;
        merged.AssignTo(result);
        EXPECT_EQ(result.AsImage().size(), seen.size());
        EXPECT_LT(Difference(result.AsImage().copy(), seen).Share, 0.005);
    }
}

TEST_F(LayerStack, TheBackgroundGrowsToALayerThatItsEdgeCuts) {
    view.SetLayersCropped(true);
    AddTile({300, 100, 500, 400}, clRed);
    view.SetLayersSelectedList({1});
    // The background is fitted to the selected tile, which is 200 x 300 pixels and ends beyond the
    // old edge at the right and at the bottom. Its last pixel (199, 299) was cut away before and
    // has to be visible now.
    view.LayersCropBackground(true, 255, true, true);
    EXPECT_EQ(view.GetLayer(0).LayerRect(), Bounds(0, 0, 200, 300));
    EXPECT_EQ(Flattened().size(), QSize(200, 300));
    EXPECT_EQ(QColor(Flattened().pixel(199, 299)), QColor(Qt::red));
}

TEST_F(LayerStack, APhotographThatIsPutBehindItsFrameLeavesTheDocumentsEdgeWhereItIs) {
    view.SetLayersCropped(true);
    view.PXBitmap()->Fill(clNavy);
    // Through the hole from 100 to 199 one can see what lies behind the photograph. It tells later
    // whether the red picture really is below it.
    view.PXBitmap()->AlphaChannel()->FillRect(100, 100, 199, 199, 0); // a hole
    AddTile({50, 50, 350, 250}, clRed);
    const QStringList before = Stack();
    view.SetLayersCurrentEx(0, true, true, true);
    // The photograph itself goes one place up. It is then the topmost layer and can be moved,
    // while the document must keep its size of 400 x 300.
    view.LayersArrangeEx(pxliSelected, view.OneUp, true, true, true);
    EXPECT_EQ(view.LayersCurrent(), view.LayersCount() - 1) << "the frame";
    EXPECT_TRUE(!view.CurrentLayer()->Locked() && view.CurrentLayer()->VisibleBox()) << "can be moved";
    const QImage framed = Flattened();
    EXPECT_EQ(framed.size(), QSize(400, 300));
    // Red shows only in the hole. At (60, 60) the photograph now covers the red picture, and (10,
    // 10) was never covered by it.
    EXPECT_EQ(QColor(framed.pixel(150, 150)), QColor(Qt::red));
    EXPECT_EQ(QColor(framed.pixel(60, 60)), QColor(0, 0, 128));
    EXPECT_EQ(QColor(framed.pixel(10, 10)), QColor(0, 0, 128));
    view.Proc().Undo();
    EXPECT_EQ(Stack(), before);
    // The plain call only swaps the places. It must not add a layer for the edge of the document,
    // so the count stays at 2.
    view.LayersArrange(0, 1, false);
    EXPECT_EQ(view.LayersCount(), 2) << "programs count on it";
}

TEST_F(LayerStack, TheSelectionStaysWhereItIsSeenWhenLayersComeAndGo) {
    // A selection is stored in pixels of the current layer. Converting its corner to the window
    // shows where the user sees it, whichever layer is current.
    const auto seen = [&] {
        const TPoint corner = view.CurrentLayer()->BitmapToScreen(TPoint{view.SelX1(), view.SelY1()});
        return TRect(corner.X, corner.Y, corner.X + view.SelectedRect().width,
                     corner.Y + view.SelectedRect().height);
    };
    view.Select(60, 50, 120, 90);
    view.Repaint();
    const TRect before = seen();
    // The new tile becomes the current layer. Its corner is at (40, 30), so a selection that was
    // at (60, 50) has to be stored as (20, 20) to stay in its place.
    AddTile({40, 30, 200, 150}, clRed);
    EXPECT_EQ(view.LayersCurrent(), 1);
    EXPECT_EQ(seen(), before);
    AddTile({20, 10, 300, 250}, clBlue);
    EXPECT_EQ(seen(), before);
    // Undo makes another layer the current one.
    view.Proc().SetAutoUndo(true);
    // The step is recorded for the topmost layer, then another one is made current. Undo has to
    // return to the topmost layer, and the selection must be converted once more.
    view.Proc().Negative();
    view.SetLayersCurrent(1);
    view.Proc().Undo();
    EXPECT_EQ(view.LayersCurrent(), 2);
    EXPECT_EQ(seen(), before);
    view.SetLayersCurrent(1);
    EXPECT_EQ(seen(), before);
    // Removing layers makes others the current ones. The selection goes through the same
    // conversion then, down to the background.
    view.LayersRemove(2);
    EXPECT_EQ(seen(), before);
    view.LayersRemove(1);
    EXPECT_EQ(seen(), before);
}

TEST_F(LayerStack, AFileOfOneLayerIsReadAsItLooks) {
    // The blue part is at the left in the stored pixels and at the right on the screen. A reader
    // that ignores the flip of the single layer would find blue at column 0.
    view.PXBitmap()->FillRect(0, 0, 99, 299, clBlue);
    view.GetLayer(0).SetFlip(fdHorizontal);
    const QTemporaryDir folder;
    const QString file = folder.filePath("one.qzn");
    view.IO().SaveToFile(file, 0);
    TPXBitmap read;
    ASSERT_TRUE(read.Read(file));
    EXPECT_EQ(read.Pixels(0, 0).ToColor(), clWhite);
    EXPECT_EQ(read.Pixels(read.Width() - 1, 0).ToColor(), clBlue);
}

TEST_F(LayerStack, DraggedGripFollowsThePointerAndTheOppositeOneStays) {
    TPXLayer& layer = AddTile({140, 100, 260, 180}, clRed);
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers});
    const std::pair<TPXGrip, TPXGrip> pairs[] = {{pxTopLeft, pxBottomRight},
                                                 {pxTopRight, pxBottomLeft},
                                                 {pxLeftSide, pxRightSide},
                                                 {pxTopSide, pxBottomSide}};
    for (double angle : {0., 30.})
        for (auto [grip, opposite] : pairs)
            for (int turn = 0; turn < 2; ++turn, std::swap(grip, opposite)) {
                SCOPED_TRACE(testing::Message() << angle << " degrees, grip " << int(grip));
                // Bounds and angle are set anew each time, as the drag before has changed them.
                // The grips are then looked up in a freshly drawn window.
                layer.SetBounds(140, 100, 120, 80);
                layer.SetRotate(angle);
                view.Update();
                Shown();
                const TPoint from = Grip(grip), fixed = Grip(opposite);
                // The pointer moves away from the opposite grip by a quarter of their distance.
                // That makes the layer larger along its own axes, also when it is turned by 30
                // degrees.
                const TPoint to{from.X + (from.X - fixed.X) / 4, from.Y + (from.Y - fixed.Y) / 4};
                Drag({from, to});
                Shown();
                EXPECT_LE(Distance(Grip(grip), to), 3);
                EXPECT_LE(Distance(Grip(opposite), fixed), 2);
            }
}

TEST_F(LayerStack, EveryChangeIsUndone) {
    view.Assign(TPXBitmap(200, 160, clWhite));
    AddEveryKind();
    // The seed is fixed, so a failing step fails again in the next run. The trace below names the
    // step and the kind of change.
    std::mt19937 random(1);
    const auto below = [&](int limit) { return int(random() % unsigned(limit)); };
    const auto any = [&] { return below(view.LayersCount()); };
    const std::function<void()> changes[] = {
        [&] {
            AddTile(Bounds(below(150), below(100), 5 + below(30), 5 + below(30)), TColor(below(0xFFFFFF)));
        },
        [&] { view.LayersInsert(any(), pxsStar5, below(150), below(100), 30, 30); },
        [&] { view.LayersAdd(TPixolanView::TGradientMask{}, below(150), below(100), 30, 30); },
        [&] { view.LayersRemove(any()); },
        [&] { view.LayersArrange(any(), any(), false); },
        [&] { view.LayersGroup(true); },
        [&] { view.LayersUngroup(true); },
        [&] { view.LayersMerge(any(), any(), true); },
        [&] { view.LayersConvertToImageLayers(any()); },
        [&] { view.LayersSetProperties(any(), "PosX", QString::number(below(100))); },
        [&] { view.LayersRotateAll(below(90), true, false); },
        [&] { view.LayersAlign(TPXAlignLayers(below(14)), pxliSelected); },
    };
    // Each round makes one random change, takes it back and compares the stack. Some changes are
    // then redone and stay, so the following rounds start from ever different stacks.
    for (int step = 0; step < 300; ++step) {
        view.LayersDeselectAll();
        view.SetLayersCurrent(any());
        view.GetLayer(any()).SetSelected(true);
        // Old steps are dropped, so that the Undo further down can only take back the change of
        // this round.
        view.Proc().ClearAllUndo();
        view.Proc().ClearAllRedo();
        const QStringList before = Stack();
        const int change = below(std::size(changes));
        SCOPED_TRACE(testing::Message() << "step " << step << ", change " << change);
        changes[change]();
        ASSERT_LT(view.LayersCurrent(), view.LayersCount());
        // These conditions must hold after any change: the current index is valid, the background
        // isn't a mask, and the bitmap of the view is that of the current picture layer.
        ASSERT_FALSE(view.GetLayer(0).IsMask());
        if (view.CurrentLayer() && view.CurrentLayer()->Kind() == pxlkImage) {
            ASSERT_EQ(view.PXBitmap(), view.CurrentLayer()->Bitmap());
        }
        const QStringList after = Stack();
        view.Proc().Undo(true);
        ASSERT_EQ(Stack().join('\n').toStdString(), before.join('\n').toStdString());
        // A change is kept only if it leaves 5 to 11 layers and its number is even or odd like the
        // step. The stack thus neither runs empty nor grows without end, and about half of the
        // changes remain undone.
        if (after.size() > 4 && after.size() < 12 && change % 2 == step % 2) {
            view.Proc().Redo(true);
            ASSERT_EQ(Stack().join('\n').toStdString(), after.join('\n').toStdString());
        }
    }
}

TEST_F(LayerStack, FlatteningGivesWhatIsShownAndChangesNothing) {
    AddEveryKind();
    // Half of the blue over the white background gives red a value of about 127 at (70, 90), a
    // point that no other figure covers.
    AddTile({30, 30, 130, 120}, clBlue).SetOpacity(0.5);
    view.LayersDeselectAll();
    view.LayersFastDrawing = pxfNormal;
    view.Update();
    const QStringList before = Stack();
    EXPECT_LT(Difference(Flattened(), Shown()).Share, 0.005);
    EXPECT_NEAR(qRed(Flattened().pixel(70, 90)), 127, 1);
    // Merging works with the layers of the view itself, so it is checked that it leaves them as
    // they were.
    EXPECT_EQ(Stack(), before);
}

TEST_F(LayerStack, ShadowedAndTurnedLayersAreFlattenedWhereTheyAreShown) {
    // Returns the middle of the blue pixels.
    const auto middle = [](const QImage& image) {
        QPointF sum;
        int count = 0;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                if (qBlue(image.pixel(x, y)) - qRed(image.pixel(x, y)) > 127) {
                    sum += QPointF(x, y);
                    ++count;
                }
        return sum / count;
    };
    const auto expectSamePlace = [&](double tolerance) {
        view.LayersDeselectAll();
        view.Update();
        const QPointF off = middle(Flattened()) - middle(Shown());
        EXPECT_NEAR(off.x(), 0, tolerance);
        EXPECT_NEAR(off.y(), 0, tolerance);
    };
    view.LayersFastDrawing = pxfNormal;
    view.LayersAdd(pxsEllipse, TRect{100, 20, 160, 70}, clBlue, 3, clBlue);
    // A shadow needs more room than its figure, and on one side this moves the corner of what is
    // drawn. The figure itself must not move with it.
    view.GetLayer(1).SoftShadow.Enabled = true;
    expectSamePlace(0.1);
    view.LayersRemove(1);

    TPXLayer& tile = AddTile({150, 130, 241, 160}, clBlue);
    // The tile turns around a point near its left end. A wrong centre therefore moves it far,
    // while a turn around its middle would hide the mistake.
    tile.SetRotateCenterX(0.1);
    for (double angle : {-100, -45, 10, 30, 77, 90, 135, 180, 200}) {
        SCOPED_TRACE(angle);
        tile.SetRotate(angle);
        expectSamePlace(
            0.6); // the view's hard edges and the result's smooth ones round their size differently
    }
}

TEST_F(LayerStack, FileBringsEveryKindBack) {
    AddEveryKind();
    const QTemporaryDir folder;
    const QString name = folder.filePath("stack.qzn");
    // The description belongs to the document. Loading the file has to bring it back, but
    // importing its layers into an open document must leave the present one alone.
    view.IO().Params().QZN_Description = "Seven layers";
    view.IO().SaveToFile(name, 0);
    const QStringList saved = Stack();
    const QImage flat = Flattened();

    view.LayersClear(true);
    ASSERT_TRUE(view.IO().LoadFromFile(name, true));
    EXPECT_EQ(Stack(), saved);
    EXPECT_EQ(view.IO().Params().QZN_Description, "Seven layers");
    view.IO().Params().QZN_Description = "Fourteen layers";
    // The background of the file is imported as a layer too, so six added layers make seven.
    EXPECT_EQ(view.LayersImport(name, true), 7);
    EXPECT_EQ(view.IO().Params().QZN_Description, "Fourteen layers");

    TPXBitmap withoutView;
    // A bitmap that reads the file without any view gets the merged picture.
    ASSERT_TRUE(withoutView.Read(name));
    TBitmap merged;
    withoutView.AssignTo(merged);
    EXPECT_LT(Difference(merged.AsImage(), flat).Share, 0.005);
}

// Adobe RGB (200, 60, 50) is sRGB (231, 57, 46).
TEST_F(LayerStack, FileKeepsTheColorsOfAWideGamut) {
    // The fields are in the order blue, green, red, so these are the same numbers as in RGB(200,
    // 60, 50).
    constexpr TRGB Stored{50, 60, 200};
    TPXBitmap photo(40, 30, RGB(200, 60, 50));
    photo.ColorProfile().Assign_AdobeRGB1998();
    const QByteArray profile = photo.ColorProfile().Raw();
    // The raw values 200 and 60 have to become 231 and 57 wherever the picture leaves its wide
    // gamut.
    const auto expectSRGB = [](const TPXBitmap& picture, const char* road) {
        EXPECT_NEAR(picture.Pixels(20, 15).r, 231, 1) << road;
        EXPECT_NEAR(picture.Pixels(20, 15).g, 57, 1) << road;
    };
    const QTemporaryDir folder;
    const QString name = folder.filePath("photo.qzn");
    view.Assign(photo);
    // Alone in its document, the photo is not converted: the raw numbers and the profile must come
    // back unchanged, as a conversion would lose colours.
    const auto expectAsItWas = [&](TPixolanView& other, const char* road) {
        EXPECT_EQ(other.PXBitmap()->Pixels(20, 15), Stored) << road;
        EXPECT_EQ(other.PXBitmap()->ColorProfile().Raw(), profile) << road;
    };
    // A damaged file may name any compression.
    for (const int compression : {-1, -2, int(ioPNG), int(ioCUR)}) {
        view.LayersSaveToFile(name, compression);
        TPixolanView other;
        ASSERT_TRUE(other.IO().LoadFromFile(name, true));
        expectAsItWas(other, "file");
        EXPECT_EQ(other.IO().Params().InputICCProfile().Raw(), profile);
    }
    TMemoryStream state;
    view.SaveState(state);
    state.SetPosition(0);
    TPixolanView restored;
    ASSERT_TRUE(restored.LoadState(state));
    expectAsItWas(restored, "state");

    TPXBitmap alone;
    ASSERT_TRUE(alone.Read(name));
    EXPECT_EQ(alone.ColorProfile().Raw(), profile);
    ASSERT_TRUE(alone.Write(name));
    // With colour management, the picture is converted while it is loaded. The setting is global,
    // so it is switched off right afterwards. The check in between is one that doesn't leave the
    // test, or later tests would run with the setting still on.
    PXGlobalSettings().SetEnableCMS(true);
    TPixolanView managed;
    EXPECT_TRUE(managed.IO().LoadFromFile(name, true));
    PXGlobalSettings().SetEnableCMS(false);
    expectSRGB(*managed.PXBitmap(), "managed");

    // In another document, the photo is converted to the colours of that document, and the other way round.
    TPixolanView plain;
    plain.Assign(TPXBitmap(40, 30, clWhite));
    plain.LayersAdd(photo, 0, 0);
    expectSRGB(*plain.GetLayer(1).Bitmap(), "added");
    plain.LayersLoadFromFile(name, true);
    expectSRGB(*plain.GetLayer(2).Bitmap(), "from a file");
    plain.SetLayersCurrent(1);
    ASSERT_TRUE(plain.Proc().CopyToClipboard(pxcpLayer));
    // The converted copy comes back from the clipboard into the wide gamut, and its red has to
    // return from 231 to 200.
    ASSERT_TRUE(view.Proc().PasteFromClipboard(pxcpLayer));
    EXPECT_NEAR(view.GetLayer(1).Bitmap()->Pixels(20, 15).r, Stored.r, 1);
    // A file without a profile is sRGB.
    TPXBitmap logo(40, 30, RGB(231, 57, 46));
    logo.SetPixels(0, 0, TRGB{});
    plain.Assign(logo);
    plain.LayersAdd(logo, 0, 0);
    for (const char* type : {"logo.png", "logo.psd", "logo.svg"}) {
        plain.IO().SaveToFile(folder.filePath(type), 0);
        ASSERT_GT(view.LayersImport(folder.filePath(type), true), 0) << type;
        EXPECT_NEAR(view.GetLayer(view.LayersCount() - 1).Bitmap()->Pixels(20, 15).r, Stored.r, 1) << type;
    }
    // The merged picture keeps the profile of the document, although layers without one were
    // added.
    view.LayersMergeAll(true);
    EXPECT_EQ(view.PXBitmap()->ColorProfile().Raw(), profile);
}

// The greys are shown by their profile, as in other programs. If profiles aren't used, they keep their
// values.
TEST_F(LayerStack, AGreyPhotographLooksTheSameWithColoursOverIt) {
    // 128 / 255 is 0.502, and to the power of 1.8 that is a brightness of 0.289. The curve of sRGB
    // stores this brightness as 0.574, which is 146 of 255.
    constexpr int Stored = 128, Seen = 146; // the same grey at gamma 1.8 and in sRGB
    const QTemporaryDir folder;
    const QString photo = folder.filePath("photo.png");
    TPXBitmap greys(40, 30, RGB(Stored, Stored, Stored));
    greys.SetPixelFormat(px8g);
    greys.ColorProfile().LoadFromBuffer(GrayProfile(1.8));
    ASSERT_TRUE(greys.Write(photo));
    ASSERT_TRUE(view.IO().LoadFromFile(photo, true));
    ASSERT_TRUE(TPXBitmap(16, 16, RGB(200, 60, 50)).Write(folder.filePath("colors.png")));
    // The coloured picture covers only the first 16 rows and columns. The point (30, 20) below is
    // therefore pure grey, and (4, 4) is pure colour.
    ASSERT_EQ(view.LayersInsert(1, folder.filePath("colors.png"), 0, 0, -1, -1), 1);

    // Saves the stack in one way and loads the file twice, without and with colour management.
    // Without it the stored 128 must come back, with it the 146 that is seen. The colours have to
    // survive beside the greys.
    const auto expectSeen = [&](const char* name, const std::function<void(const QString& file)>& save) {
        SCOPED_TRACE(name);
        const QString file = folder.filePath(name);
        save(file);
        for (const bool isManaged : {false, true}) {
            TPixolanView other;
            other.IO().Params().PSD_LoadLayers = true;
            PXGlobalSettings().SetEnableCMS(isManaged);
            EXPECT_TRUE(other.IO().LoadFromFile(file, true));
            PXGlobalSettings().SetEnableCMS(false);
            TPXBitmap merged;
            other.LayersSaveMergedTo(merged, false);
            EXPECT_NEAR(merged.Pixels(30, 20).g, isManaged ? Seen : Stored, 1);
            if (isManaged) {
                EXPECT_NEAR(merged.Pixels(4, 4).r, 200, 3);
                EXPECT_NEAR(merged.Pixels(4, 4).g, 60, 3);
            }
        }
    };
    const auto saveMerged = [&](const QString& file) { view.LayersSaveMergedTo(file, false); };
    const auto save = [&](const QString& file) { view.IO().SaveToFile(file, 0); };
    for (const char* name : {"merged.png", "merged.jpg", "merged.tif", "merged.psd"})
        expectSeen(name, saveMerged);
    expectSeen("layers.psd", save);
    expectSeen("layers.qzn", [&](const QString& file) { view.LayersSaveToFile(file, 1); });
    // After merging, greys and colours are in one bitmap with one profile. Saved flat, it has to
    // pass the same test.
    view.LayersMergeAll(true);
    expectSeen("flat.png", save);
}

TEST_F(LayerStack, APictureThatIsLoadedIntoALayerGetsTheColoursOfTheDocument) {
    const QTemporaryDir folder;
    const QString wide = folder.filePath("wide.png"), usual = folder.filePath("usual.png");
    TPXBitmap photo(40, 30, RGB(200, 60, 50)); // sRGB (231, 57, 46)
    ASSERT_TRUE(TPXBitmap(40, 30, RGB(231, 57, 46)).Write(usual));
    photo.ColorProfile().Assign_AdobeRGB1998();
    ASSERT_TRUE(photo.Write(wide));
    // Each pair names the file of the background, the file for the layer, and the red that both
    // must then have. The colour is the same in both files, so the result depends only on the
    // space of the document: 231 in sRGB, 200 in the wide gamut.
    for (const auto& [background, upper, red] : {std::tuple(usual, wide, 231), {wide, usual, 200}})
        for (const bool inBackground : {false, true}) {
            TPixolanView document;
            ASSERT_TRUE(document.IO().LoadFromFile(background, true));
            // An empty layer is made and becomes the current one, so the second file is loaded
            // into it and not into the background.
            document.SetLayersCurrent(document.LayersAdd(pxlkImage, 0, 0, 10, 10));
            document.IO().AsyncMode = inBackground;
            ASSERT_TRUE(document.IO().LoadFromFile(upper, true));
            // When loading goes on in the background, the pixels must be there before they are
            // read. Without this wait the result would depend on chance.
            document.IO().WaitThreads(false);
            EXPECT_NEAR(document.GetLayer(1).Bitmap()->Pixels(20, 15).r, red, 1);
            EXPECT_EQ(document.GetLayer(0).Bitmap()->Pixels(20, 15).r, red);
            // The profile belongs to the document. It may only be there if the background brought
            // one, whatever was loaded into the layer above.
            EXPECT_EQ(document.IO().Params().InputICCProfile_Assigned(), background == wide);
        }
}

TEST_F(LayerStack, DrawingsOfEverySizeBecomeLayers) {
    const auto import = [&](const QByteArray& svg) {
        TMemoryStream file(svg);
        return view.LayersImport(file, ioSVG, false);
    };
    ASSERT_EQ(
        import("<svg width='12000' height='6000'><rect x='2000' y='2000' width='2000' height='2000'/></svg>"),
        1);
    // The drawing is too large and is imported at half its size. The figure has to shrink with it:
    // 2000 becomes 1000, for its place as well as for its width.
    EXPECT_EQ(QSize(view.PXBitmap()->Width(), view.PXBitmap()->Height()), QSize(6000, 3000));
    EXPECT_EQ(view.GetLayer(1).LayerRect(), (TRect{1000, 1000, 2000, 2000}));

    // Drawing programs write 5.4989 for 5.5.
    for (const QByteArray figure :
         {"<rect x='5.5' y='5.5' width='10' height='10'", "<path d='M5.5 5.5h10v10h-10z'"}) {
        const auto place = [&](QByteArray text) {
            import("<svg width='20' height='20'>" + text + " fill='none' stroke='red'/></svg>");
            return view.GetLayer(1).LayerRect();
        };
        // Both spellings must give the same box. If the smaller number were rounded down and 5.5
        // up, the figures of a drawing would lie one pixel apart.
        EXPECT_EQ(place(QByteArray(figure).replace("5.5", "5.4989")), place(figure)) << figure.data();
    }

    // A figure with more points than a layer can hold becomes a picture. A file that can't be read changes
    // nothing.
    const QByteArray line = QByteArray("L1 9L9 9").repeated(4000);
    EXPECT_EQ(
        import("<svg width='20' height='20'><rect width='9' height='9'/><path d='M0 0" + line + "'/></svg>"),
        2);
    EXPECT_EQ(view.GetLayer(2).Kind(), pxlkImage);
    const QStringList before = Stack();
    // The text breaks off within an element. The complete rectangle before it must not be taken
    // over, and the layers of the last import have to remain.
    EXPECT_EQ(import("<svg width='20' height='20'><rect width='9' height='9'/><g><rect wid"), -1);
    EXPECT_EQ(Stack(), before);
}

// The box of the path may have begun between two pixels.
TEST_F(LayerStack, AResizedPathComesBackFromAFileAsLargeAsItWas) {
    const std::vector<TDPoint> points{{20, 20}, {100, 30}, {60, 90}, {25, 60}};
    const std::vector<TPXPointFormat> formats{
        {pxpaMoveTo}, {pxpaBezierCurveTo, false, 50, 0, 90, 10}, {pxpaLineTo}, {pxpaLineTo, true}};
    for (const int border : {1, 2, 5}) {
        view.Assign(TPXBitmap(200, 200, clWhite));
        // The path begins as a small plain polyline, which is then switched to a complex one and
        // given its real points, one of them a curve.
        view.LayersAdd(std::vector<TPoint>{{0, 0}, {9, 9}}, true, clBlue, border, clNone);
        auto& path = static_cast<TPXPolylineLayer&>(view.GetLayer(1));
        path.SetEnableComplexPath(true);
        path.SetPoints(points, formats, pxpbBitmap);
        view.Update();
        // The path is 80 x 70 pixels without its line. Stretched to 97 x 71, its points get
        // fractions, and a box that is rounded from them anew after loading could differ by a
        // pixel.
        path.SetWidth(97);
        path.SetHeight(71);
        view.Update();
        const TRect before = path.LayerRect();
        SaveAndOpenLayers();
        EXPECT_EQ(view.GetLayer(1).LayerRect(), before) << border;
        view.LayersClear(true);
    }
}

TEST_F(LayerStack, ADrawingWithAFigureThatIsTooLargeForALayerIsOnePicture) {
    TMemoryStream drawing(
        "<svg width='60' height='40'><rect x='-20000' width='40000' height='40' fill='red'/>"
        "<circle cx='30' cy='20' r='9' fill='blue'/></svg>");
    // The rectangle is 40000 pixels wide and reaches far beyond the sheet. Instead of dropping it
    // or cutting it into a wrong layer, the import makes one picture of both figures, which must
    // still show the circle on top.
    ASSERT_EQ(view.LayersImport(drawing, ioSVG, false), 1);
    const auto merged = view.MergedStack(clWhite);
    EXPECT_EQ(merged->Bitmap()->Pixels(5, 5).ToColor(), clRed);
    EXPECT_EQ(merged->Bitmap()->Pixels(30, 20).ToColor(), clBlue);
}

// The line reaches further out from the corners than the path is wide.
TEST_F(LayerStack, APathThatIsMadeSmallerThanItsLineIsSeenAndKeepsItsSizeInFilesAndUnderOtherLines) {
    const std::vector<TPXPointFormat> formats{{pxpaMoveTo}, {pxpaLineTo}, {pxpaLineTo, true}};
    view.Assign(TPXBitmap(200, 200, clWhite));
    view.LayersAdd(std::vector<TPoint>{{0, 0}, {9, 9}}, true, clBlue, 7, clNone);
    auto& path = static_cast<TPXPolylineLayer&>(view.GetLayer(1));
    path.SetEnableComplexPath(true);
    path.SetPoints(std::vector<TDPoint>{{20, 20}, {146, 28}, {30, 107}}, formats, pxpbBitmap);
    // The box gets 17 x 12 pixels, while the line alone is 7 wide and its pointed corners reach
    // out further. Subtracting the line from the box may leave nothing for the points, so this is
    // the hard case.
    path.SetWidth(17);
    path.SetHeight(12);
    view.Update();
    const TRect before = path.LayerRect();
    const auto look = [&] {
        TBitmap shown;
        view.MergedStack(clWhite)->Bitmap()->AssignTo(shown);
        return shown.AsImage().copy();
    };
    const QImage seen = look();
    // The middle of the box must be blue, which shows that the figure didn't vanish when it was
    // made so small.
    EXPECT_EQ(seen.pixel(before.Left + before.Width() / 2, before.Top + before.Height() / 2),
              qRgb(0, 0, 255));
    // A wider line and back again must leave no trace. The room for the line is added to and taken
    // from the box each time, so an error would remain.
    path.SetLineWidth(9);
    view.Update();
    path.SetLineWidth(7);
    view.Update();
    EXPECT_EQ(path.LayerRect(), before);
    SaveAndOpenLayers();
    EXPECT_EQ(view.GetLayer(1).LayerRect(), before);
    EXPECT_EQ(look(), seen);
}

// When the path is made smaller, its corners get blunter and its line reaches less far out. The box keeps the
// room that becomes free.
TEST_F(LayerStack, ADrawingsPathThatIsMadeSmallKeepsItsSizeInFilesAndUnderOtherLines) {
    // With a locked ratio, the layer may treat a new width or height differently. The box has to
    // have the demanded size either way.
    for (const bool isLocked : {false, true}) {
        TMemoryStream drawing("<svg width='300' height='220'><path d='M140 174L92 121L87 22L162 130L229 78' "
                              "fill='none' stroke='blue' stroke-width='9'/></svg>");
        ASSERT_EQ(view.LayersImport(drawing, ioSVG, false), 1);
        auto& path = static_cast<TPXPolylineLayer&>(view.GetLayer(1));
        path.SetAspectRatioLocked(isLocked);
        path.SetWidth(40);
        path.SetHeight(42);
        view.Update();
        const TRect before = path.LayerRect();
        EXPECT_EQ(before.Width(), 40);
        EXPECT_EQ(before.Height(), 42);
        // Another style of line can need other room. The box that the user chose has to stay
        // nevertheless.
        path.SetLineStyle(pxgpDash);
        view.Update();
        EXPECT_EQ(path.LayerRect(), before) << isLocked;
        SaveAndOpenLayers();
        EXPECT_EQ(view.GetLayer(1).LayerRect(), before) << isLocked;
    }
}

TEST_F(LayerStack, SmallFiguresWithWideLinesLookInFilesAsInTheWindow) {
    const std::vector<TPoint> zigzag{{30, 30}, {110, 40}, {32, 60}, {115, 80}, {35, 110}};
    // Adds the zigzag and only then gives it its small size, so it is scaled with its line already
    // set. The turn comes last and belongs to the finished box.
    const auto addPolyline = [&](int line, bool isPath, TSize size, int angle) {
        view.LayersAdd(zigzag, false, clNavy, line, clNone);
        auto& layer = static_cast<TPXPolylineLayer&>(view.GetLayer(1));
        layer.SetFillColor(clYellow);
        layer.SetEnableComplexPath(isPath);
        view.Update();
        layer.SetWidth(size.Width);
        layer.SetHeight(size.Height);
        layer.SetRotate(angle);
    };
    const auto addShape = [&](TPXShape shape, int line) {
        view.LayersAdd(shape, TRect{20, 20, 60, 44}, clNavy, line, clYellow);
    };
    const std::function<void()> figures[] = {[&] {
                                                 addPolyline(10, false, {10, 10}, 0);
                                             },
                                             [&] {
                                                 addPolyline(10, false, {10, 10}, 30);
                                             },
                                             [&] {
                                                 addPolyline(10, false, {10, 10}, 90);
                                             },
                                             [&] {
                                                 addPolyline(2, true, {50, 60}, 0);
                                             },
                                             [&] {
                                                 addPolyline(9, true, {40, 58}, 0);
                                             },
                                             [&] { addShape(pxsEllipse, 14); },
                                             [&] { addShape(pxsEllipse, 30); },
                                             [&] { addShape(pxsRoundRect, 5); },
                                             [&] { addShape(pxsStar5, 30); }};
    int number = 0;
    for (const auto& add : figures) {
        SCOPED_TRACE(number++);
        view.LayersClear(true);
        view.Assign(TPXBitmap(150, 150, clWhite));
        add();
        view.Update();
        // Counts pixels with little red. The navy line is counted, while the yellow filling and
        // the white sheet have full red and are not.
        const auto darkPixels = [](const TPXBitmap& picture) {
            int count = 0;
            for (int y = 0; y < picture.Height(); ++y)
                for (int x = 0; x < picture.Width(); ++x)
                    count += picture.Pixels(x, y).r < 200;
            return count;
        };
        // The drawing is written and read by another view, where the browser-like rendering of the
        // figures replaces that of the layers.
        TMemoryStream file;
        view.IO().SaveToStream(file, ioSVG);
        file.SetPosition(0);
        TPixolanView other;
        ASSERT_TRUE(other.IO().LoadFromStream(file, ioSVG));
        const int seen = darkPixels(*view.MergedStack(clWhite)->Bitmap());
        EXPECT_GT(seen, 60);
        // Ten pixels and a tenth of the count are allowed, so 60 for a figure of 500. The lower
        // limit above makes sure that two empty pictures don't pass as equal.
        EXPECT_NEAR(darkPixels(*other.PXBitmap()), seen, 10 + seen / 10);
    }
}

TEST_F(LayerStack, ATurnedPictureLiesInADrawingWhereTheWindowShowsIt) {
    for (const double angle : {90, 133, 180}) {
        view.LayersClear(true);
        view.Assign(TPXBitmap(150, 150, clWhite));
        // The tile has 61 x 41 pixels. With odd sizes, the middle lies on a pixel and not between
        // two, and a wrong rounding of the turned box moves it by one.
        AddTile({40, 50, 101, 91}, clNavy).SetRotate(angle);
        TMemoryStream file;
        view.IO().SaveToStream(file, ioSVG);
        file.SetPosition(0);
        TPixolanView other;
        ASSERT_TRUE(other.IO().LoadFromStream(file, ioSVG));
        TBitmap drawing;
        other.PXBitmap()->AssignTo(drawing);
        EXPECT_EQ(InkOf(drawing.AsImage(), 128), InkOf(Flattened(), 128)) << angle;
    }
}

TEST_F(LayerStack, StraightPolylinesLieWhereALineDoesAlsoOnATurnedPicture) {
    // Draws one figure on a fresh sheet and turns the sheet if asked to. The line and the
    // polylines go through the same steps, so their pictures can be compared.
    const auto look = [&](const std::function<void()>& add, int angle) {
        view.LayersClear(true);
        view.Assign(TPXBitmap(90, 60, clWhite));
        add();
        view.SetLayersCurrent(0);
        if (angle != 0)
            view.Proc().Rotate(angle);
        TBitmap stack;
        view.MergedStack(clWhite)->Bitmap()->AssignTo(stack);
        return stack.AsImage().copy();
    };
    const std::vector<TPoint> points{{20, 30}, {70, 30}};
    for (const int angle : {0, 90, 180, 270})
        for (const int width : {1, 3, 7}) {
            // The line layer serves as the measure for the two kinds of polyline with the same
            // ends and width.
            const QImage expected = look(
                [&] {
                    view.LayersAdd(pxlkLine, 0, 0, 9, 9);
                    auto& line = static_cast<TPXLineLayer&>(view.GetLayer(1));
                    line.SetPoints(points, pxpbBitmap);
                    line.SetBorderColor(clNavy);
                    line.SetBorderWidth(width);
                },
                angle);
            for (const bool isPath : {false, true}) {
                const QImage seen = look(
                    [&] {
                        view.LayersAdd(points, false, clNavy, width, clNone);
                        static_cast<TPXPolylineLayer&>(view.GetLayer(1)).SetEnableComplexPath(isPath);
                        view.Update();
                    },
                    angle);
                const QRect ink = InkOf(seen, 128), line = InkOf(expected, 128);
                // Adds the distances of the two middles across and down. Two pixels are allowed
                // for the different rounding of the kinds of layer.
                const int shift = (ink.center() - line.center()).manhattanLength();
                EXPECT_LE(shift, 2) << angle << " " << width << " " << isPath;
                // The shorter side of the ink is the thickness of the line. It must be exact, as a
                // box that is one pixel short would cut a line that is 1 pixel wide entirely.
                EXPECT_EQ(std::min(ink.width(), ink.height()), width) << angle << " " << isPath;
            }
        }
}

TEST_F(LayerStack, AFrameThatLeavesNoRoomForItsTextKeepsItsHeight) {
    view.Assign(TPXBitmap(160, 110, clWhite));
    view.LayersAdd(pxlkText, 30, 30, 100, 50);
    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(1));
    text.SetText("Ab");
    text.SetAutoSize(false);
    text.SetBorderColor(clNavy);
    // Frames of 16 pixels above and below leave 50 - 32 = 18 pixels between them, too few for the
    // text. The layer must not grow to make room.
    text.SetBorderWidth(16);
    text.SetBounds(30, 30, 100, 50);
    TBitmap stack;
    view.MergedStack(clWhite)->Bitmap()->AssignTo(stack);
    EXPECT_EQ(InkOf(stack.AsImage(), 128), QRect(30, 30, 100, 50));
}

TEST_F(LayerStack, FileThatIsCutOffLeavesTheStackAlone) {
    // A tiny picture keeps the file short, as the loop below runs once for each of its bytes.
    view.Assign(TPXBitmap(8, 8, clWhite));
    view.LayersAdd(pxsEllipse, TRect{1, 1, 6, 6}, clNavy, 1, clAqua);
    TMemoryStream file;
    view.LayersSaveToStream(file, -1, false, false, false, false, {});
    // The ellipse is in the file but no longer in the view. If a broken file were taken over even
    // in part, the stack would differ from the one noted here.
    view.LayersRemove(1);
    const QStringList before = Stack();
    // Cuts the stream shorter by one byte at a time, down to nothing, so the end falls into every
    // part of the format once.
    for (int64_t size = file.Size() - 1; size >= 0; --size) {
        file.SetSize(size);
        file.SetPosition(0);
        ASSERT_FALSE(view.IO().LoadFromStreamQZN(file, false)) << size;
        ASSERT_EQ(Stack(), before) << size;
    }
}

TEST_F(LayerStack, TextIsEditedInPlace) {
    const int index =
        view.LayersAdd(QStringLiteral("Old"), 14, clBlack, QStringLiteral("Arial"), TFontStyles{}, 50, 50);
    const auto text = [&] { return static_cast<TPXTextLayer&>(view.GetLayer(index)).Text(); };
    view.SetMouseInteractLayers({mlMoveLayers});
    // Escape comes first and has to throw the typed letter away, so the text is still the old one
    // when the second pass begins. Return keeps the letter.
    for (Qt::Key last : {Qt::Key_Escape, Qt::Key_Return}) {
        EXPECT_EQ(text(), "Old");
        Shown();
        DoubleClick({60, 60});
        ASSERT_EQ(view.TextEditingLayer(), index);
        Key(Qt::Key_End, {}, view.LayersTextEditor());
        Key(Qt::Key_X, "x", view.LayersTextEditor());
        Key(last, {}, view.LayersTextEditor());
        EXPECT_EQ(view.TextEditingLayer(), -1);
    }
    EXPECT_EQ(text(), "Oldx");
    // The whole time in the editor is one step, which brings the old text back.
    view.Proc().Undo(false);
    EXPECT_EQ(text(), "Old");
}

TEST_F(LayerStack, FormattedTextIsEditedWhereItStands) {
    auto& layer = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 10, 10, 90, 120)));
    layer.SetEnableFormatting(true);
    layer.SetRichText(R"({\rtf1\fs20 Words {\b that wrap} in the narrow layer})");
    view.LayersFastDrawing = pxfNormal; // otherwise, a layer is only stretched for a while after zooming
    view.SetZoom(200);
    view.SetViewXY(0, 0);
    view.SetLayersDrawBox(false);
    // The last row and column are taken off, so that the same rectangle can be cut from the window
    // and from the editor.
    const QRect box = layer.ClientAreaBox().ToQt().adjusted(0, 0, -1, -1);
    QWidget* editor = nullptr;
    // The three pairs go through left, middle and right together with top, centre and bottom,
    // since the editor has to find the lines at each of them.
    for (const auto& [alignment, layout] :
         {std::pair(pxjLeft, pxlTop), {pxjCenter, pxlCenter}, {pxjRight, pxlBottom}}) {
        view.LayersCancelEditor(false);
        layer.SetAlignment(alignment);
        layer.SetLayout(layout);
        const QImage painted = Shown().copy(box);
        view.LayersActivateTextEditor(1);
        editor = view.LayersTextEditor();
        // Without the focus the editor shows no cursor, which would otherwise count as a
        // difference.
        editor->clearFocus();
        const QImage edited = editor->grab(QRect({}, box.size())).toImage();
        int differing = 0;
        // Counts pixels whose grey differs by more than 2. None is allowed, so the letters must
        // not move by even a fraction when editing begins.
        for (int y = 0; y < box.height(); ++y)
            for (int x = 0; x < box.width(); ++x)
                differing += std::abs(qGray(edited.pixel(x, y)) - qGray(painted.pixel(x, y))) > 2;
        EXPECT_EQ(differing, 0) << int(alignment);
    }

    // Escape discards the letter. The pointer to the editor is from the last pass and is used on
    // to the end of the test, so it relies on the view taking the same editor again.
    Key(Qt::Key_X, "x", editor);
    Key(Qt::Key_Escape, {}, editor);
    EXPECT_EQ(layer.Text(), "Words that wrap in the narrow layer");

    const QString before = layer.RichText();
    view.SetModified(false);
    view.LayersActivateTextEditor(1);
    Key(Qt::Key_Z, "z", editor);
    // What is typed shows in the layer at once, not only when the editor is closed.
    EXPECT_EQ(layer.Text(), "Words that wrap in the narrow layerz");
    static_cast<TPXRichEdit*>(editor)->Undo();
    EXPECT_EQ(layer.RichText(), before) << "as the editor shows it";
    view.LayersCancelEditor(true);
    EXPECT_EQ(layer.RichText(), before);
    // Typing and taking it back in the editor leaves nothing to save, so closing it must not mark
    // the document as changed.
    EXPECT_FALSE(view.Modified());

    view.LayersActivateTextEditor(1);
    auto* rich = static_cast<TPXRichEdit*>(editor);
    EXPECT_EQ(rich->Color(), clWhite);
    // White letters would vanish on the white background of the editor. It has to choose another
    // colour for itself, which must not get into the layer.
    rich->SelAttributes().SetColor(clWhite);
    Key(Qt::Key_Y, "y", editor);
    EXPECT_NE(rich->Color(), clWhite) << "or nobody sees what he types";
    view.LayersCancelEditor(true);
    EXPECT_EQ(layer.Text(), "Words that wrap in the narrow layery");
    // Bold letters and their colour in the middle of the text are still there, although only one
    // letter was added at the end.
    EXPECT_TRUE(layer.IsFormatted() && layer.RichText().contains("\\b\\cf1 that wrap"));
}

TEST_F(LayerStack, WhoHearsOfAChangeHearsOfItOnce) {
    for (int i = 0; i < 4; ++i)
        view.LayersAdd(pxsEllipse, TRect{5, 5, 25, 25}, clNavy, 2, clLime);
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"add",
         [&] {
             view.LayersAdd(pxsEllipse, TRect{5, 5, 25, 25}, clNavy, 2, clLime);
         }},
        {"arrange", [&] { view.LayersArrange(1, 2, false); }},
        {"arrange quietly", [&] { view.LayersArrangeEx(1, 2, false, false, true); }},
        {"tell of an arrangement", [&] { view.DoLayerNotify(1, pxlArranged); }},
        {"size", [&] { view.LayersSizeAll(1.2, 1.2, false, true, true); }},
        {"remove", [&] { view.LayersRemove(1); }},
        {"remove quietly", [&] { view.LayersRemoveEx(1, false, false, true, true); }}};
    for (const auto& [name, change] : changes) {
        int told = 0;
        view.OnImageChangeEx = [&](auto&&...) { ++told; };
        change();
        // A message may be held back until the view is updated. Updating before the count is read
        // catches both a late message and a second one.
        view.Update();
        EXPECT_EQ(told, 1) << name;
    }
}

TEST_F(LayerStack, HandlerMayRemoveTheLayerOrDestroyTheView) {
    view.SetMouseInteractLayers({mlMoveLayers});
    AddTile({20, 20, 100, 80}, clRed);
    AddTile({20, 20, 100, 80}, clBlue);
    // Removes the layer that is just being dragged. The count of 3 makes sure that this happens
    // once, and the remaining moves of the drag then find a stack in which that layer is missing.
    view.OnLayerNotify = [](TPixolanView& sender, int layer, TPXLayerEvent event) {
        if (event == pxlMoving && sender.LayersCount() == 3)
            sender.LayersRemove(layer);
    };
    Drag({{50, 50}, {80, 80}, {90, 90}});
    EXPECT_EQ(view.LayersCount(), 2);

    // Destroys the view in the middle of its own mouse handling. From then on the reference to the
    // view may not be used, so the loop below asks before each move whether the view is still
    // there.
    view.OnLayerNotify = [&](TPixolanView&, int, TPXLayerEvent event) {
        if (event == pxlMoving)
            owned.reset();
    };
    // The remaining layer may have been moved by the drag before, so the place to press is taken
    // from where it lies now.
    const TPoint inside{view.GetLayer(1).PosX() + 30, view.GetLayer(1).PosY() + 30};
    Press(inside);
    for (int step = 1; step < 5 && owned; ++step)
        Move({inside.X + 10 * step, inside.Y});
    EXPECT_FALSE(owned);
}

TEST_F(LayerStack, ProgressHandlerThatTakesTheImageAwayEndsTheOperation) {
    // The test needs an operation that reports its progress at least once, which is why the
    // picture is large.
    AddTile({0, 0, 1200, 900}, clRed);
    // The handler takes away the layer whose pixels are being blurred. The operation must notice
    // this after the call and stop with an exception before it touches them again.
    view.SetOnProgress([&](void*, int) { view.LayersRemove(1); });
    EXPECT_THROW(view.Proc().Blur(3), EPXException);
    AddTile({0, 0, 1200, 900}, clRed);
    // Here the view itself is gone. The exception is of another type, so that callers can tell it
    // from an error with a message for the user.
    view.SetOnProgress([&](void*, int) { owned.reset(); });
    EXPECT_THROW(view.Proc().Blur(3), EControlDestroyed) << "nothing that a user should read of";
}

TEST_F(LayerStack, BorrowedBitmapIsShownAndStaysItsOwners) {
    TPXBitmap outside(30, 30, clLime);
    // The view only borrows the bitmap, which lives in the test. After the view is destroyed, it
    // must still be usable and no longer point to its former owner.
    view.SetExternalBitmap(&outside);
    EXPECT_EQ(Shown().pixel(5, 5), qRgb(0, 255, 0));
    owned.reset();
    outside.Fill(clRed);
    EXPECT_EQ(outside.Owner(), nullptr);
}

TEST_F(LayerStack, EditorStaysWithItsLayerWhenAnotherComesBelow) {
    view.LayersActivateTextEditor(
        view.LayersAdd(QStringLiteral("Old"), 14, clBlack, QString(), TFontStyles{}, 50, 50));
    // The new layer goes in at index 1 and pushes the text to 2. An editor that remembered the old
    // number would write its text into a picture.
    view.LayersInsert(1, 9, 9, px24RGB);
    ASSERT_EQ(view.TextEditingLayer(), 2);
    Key(Qt::Key_X, "x", view.LayersTextEditor());
    view.LayersCancelEditor(true);
    EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(2)).Text(), "Oldx");
}

TEST_F(LayerStack, WhoTypesSeesTheLinesOfTheLayer) {
    for (const double zoom : {100, 200}) {
        view.SetZoom(zoom);
        const int index = view.LayersAdd(QStringLiteral("Old"), 20, clBlack, "Arial", TFontStyles{}, 50, 50);
        view.LayersActivateTextEditor(index);
        auto* editor = qobject_cast<QTextEdit*>(view.LayersTextEditor());
        // The editor is wider than the room for the text in the layer. If it broke its lines at
        // its own width, they would be longer than those in the layer.
        ASSERT_TRUE(editor && editor->width() > view.GetLayer(index).ClientAreaBox().Width());
        editor->append("and some new words");
        QCoreApplication::processEvents();
        int lines = 0;
        // Counts the lines as they are laid out, with those that only come from wrapping, since a
        // paragraph can have several. The layer gives its shown lines with a break between them,
        // so their number is one more than the breaks.
        for (QTextBlock block = editor->document()->begin(); block.isValid(); block = block.next())
            lines += block.layout()->lineCount();
        EXPECT_EQ(lines, static_cast<TPXTextLayer&>(view.GetLayer(index)).ShownLines().Text.count('\n') + 1)
            << zoom;
        view.LayersCancelEditor(true);
    }
}

TEST_F(LayerStack, UndoKeepsANarrowLayerAndWhatIsKnownOfTheFile) {
    TIOParams& params = view.IO().Params();
    // These values describe the file and not the layers. A step of undo that restored the
    // parameters as a whole would set them back.
    params.SetImageCount(5);
    params.QZN_Compression = ioPNG;
    // The tile is a single column wide, which is where a box that is rounded or widened while it
    // is stored would show.
    AddTile({10, 10, 11, 40}, clRed);
    const QStringList before = Stack();
    view.LayersRemove(1);
    view.Proc().Undo(true);
    EXPECT_EQ(Stack(), before);
    EXPECT_EQ(params.ImageCount(), 5);
    EXPECT_EQ(params.QZN_Compression, ioPNG);
}

TEST_F(LayerStack, PicturesOfALayersFileHaveTheQualityOfItsParameters) {
    view.Assign(Scene(300, 200));
    TIOParams& params = view.IO().Params();
    params.QZN_Compression = ioJPEG;
    int64_t worse = 0;
    for (const int quality : {10, 50, 95}) {
        params.JPEG_Quality = quality;
        TMemoryStream file;
        view.IO().SaveToStreamQZN(file, false);
        // Each higher quality must give a file that is larger by more than 500 bytes. If the
        // setting were ignored, the three files would have about the same size.
        EXPECT_GT(file.Size(), worse + 500) << quality;
        worse = file.Size();
    }
}

TEST_F(LayerStack, ALayersFileKeepsTheResolution) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("a.qzn");
    view.SetDPI(238, 119);
    view.IO().SaveToFile(file, 0);
    TPixolanView other;
    other.SetDPI(150, 150);
    // Adding layers to a document leaves its resolution of 150. Only opening the file as a
    // document, in the next step, takes over 238 x 119, separately for both directions.
    ASSERT_TRUE(other.IO().LoadFromFileQZN(file, true)); // adds to the existing layers
    EXPECT_EQ(other.DpiX(), 150);
    ASSERT_TRUE(other.IO().LoadFromFile(file, true));
    EXPECT_EQ(other.DpiX(), 238);
    EXPECT_EQ(other.DpiY(), 119);
}

TEST_F(LayerStack, NotesThatAreSavedAloneAreNotTheDocument) {
    const QTemporaryDir folder;
    view.IO().SaveToFile(folder.filePath("plan.png"), 0);
    view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clBlue, 1, clBlue);
    view.SetModified(true);
    view.LayersSelectAll(false);
    // Only the selected layers are written. So the document keeps the name under which it was
    // saved as a whole, and it still counts as changed, or the user could close it and lose his
    // work.
    view.IO().SaveToFileQZN(folder.filePath("notes.qzn"), true);
    EXPECT_EQ(view.IO().Params().Filename, folder.filePath("plan.png"));
    EXPECT_TRUE(view.Modified());
}

TEST_F(LayerStack, ALayersFileKeepsWhatIsSaidOfThePhotograph) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("a.qzn");
    TIOParams& params = view.IO().Params();
    params.EXIF_Artist = "Ada";
    params.SetXMP_Info("<x:xmpmeta xmlns:x=\"adobe:ns:meta/\"/>");
    params.SetIPTC_Photoshop(5, "Title");
    view.LayersAdd(pxsEllipse, 10, 10, 50, 50);
    view.IO().SaveToFile(file, 0);

    TPixolanView layered;
    // The view has an author of its own before it reads the file. Adding layers must not replace
    // him, while opening the file must.
    layered.IO().Params().EXIF_Artist = "Eve";
    ASSERT_TRUE(layered.IO().LoadFromFileQZN(file, true)); // adds to the existing layers
    EXPECT_EQ(layered.IO().Params().EXIF_Artist, "Eve");
    TPixolanIO merged;
    // The same file is opened by a view and by a reader without one. Both have to give back the
    // artist, the XMP text and the title.
    for (TPixolanIO* io : {&layered.IO(), &merged}) {
        ASSERT_TRUE(io->LoadFromFile(file, true));
        EXPECT_EQ(io->Params().EXIF_Artist, "Ada");
        EXPECT_TRUE(io->Params().XMP_Info().contains("xmpmeta"));
        // The title that was set as number 5 is found in record 2, where IPTC keeps what describes
        // the content.
        EXPECT_GE(io->Params().IPTC_Info().IndexOf(2, 5), 0);
    }
}

TEST_F(LayerStack, APictureIsNotSavedLargerWhenItIsTurnedUnderWhatLiesOnIt) {
    view.Assign(TPXBitmap(60, 40, clRed));
    view.Proc().SetAutoUndo(true);
    view.LayersAdd(pxsRectangle, TRect{45, 5, 55, 15}, clBlue, 0, clBlue);
    view.SetLayersCurrentEx(0, true, true, true);
    TPXBitmap merged;
    // A point (x, y) goes to (y, 60 - x). The rectangle from (45, 5) to (55, 15) therefore lands
    // at (5, 5) to (15, 15), and (10, 10) is in it. A layer that stayed at x = 45 would stick out
    // of the 40 columns and enlarge the merged picture.
    view.Proc().Rotate(90);
    view.LayersSaveMergedTo(merged, false);
    EXPECT_TRUE(merged.IsSize(40, 60)) << merged.Width() << " x " << merged.Height();
    EXPECT_EQ(merged.Pixels(10, 10).b, 255) << "it goes with the picture";
    view.Proc().Rotate(90);
    // Twice 90 and once 180 degrees make a full turn, so the rectangle has to be back at 45. The
    // three steps are then undone one by one.
    view.Proc().Rotate(180);
    EXPECT_EQ(view.GetLayer(1).PosX(), 45) << "nor does a turn the wrong way leave a trace";
    for (int turn = 0; turn < 3; ++turn)
        view.Proc().Undo();
    view.LayersSaveMergedTo(merged, false);
    EXPECT_TRUE(merged.IsSize(60, 40));
    EXPECT_EQ(merged.Pixels(50, 10).b, 255);
}

// A picture that retouches a photograph must stay in its place, whatever its size and rotation.
TEST_F(LayerStack, PicturesTurnWithThePhotographThatTheyLieOn) {
    // The view turns to the left for positive angles, Qt to the right, hence the minus.
    const auto turned = [](const QImage& picture, double degrees) {
        return picture.transformed(QTransform().rotate(-degrees));
    };
    // Each step has the change and the same change as Qt makes it on the merged picture. Both must
    // agree in every pixel, so no layer may be resampled or moved by a fraction.
    const struct {
        const char* Name;
        std::function<void(TPixolanProc&)> Turn;
        std::function<QImage(const QImage&)> Expected;
    } steps[] = {{"left", [](TPixolanProc& proc) { proc.Rotate(90); },
                  [&](const QImage& before) { return turned(before, 90); }},
                 {"mirrored", [](TPixolanProc& proc) { proc.Flip(fdHorizontal); },
                  [](const QImage& before) { return before.mirrored(true, false); }},
                 {"right", [](TPixolanProc& proc) { proc.Rotate(-90); },
                  [&](const QImage& before) { return turned(before, -90); }},
                 {"upside down", [](TPixolanProc& proc) { proc.Flip(fdVertical); },
                  [](const QImage& before) { return before.mirrored(false, true); }},
                 {"half a turn", [](TPixolanProc& proc) { proc.Rotate(180); },
                  [&](const QImage& before) { return turned(before, 180); }}};
    // With 61 columns the middle lies on a pixel, with 60 between two. The tiles also have odd and
    // even sides, so a rounding that is right for one may be wrong for the other.
    for (const TSize size : {TSize{60, 40}, TSize{61, 40}}) {
        SCOPED_TRACE(size.Width);
        view.Assign(TPXBitmap(size.Width, size.Height, clRed));
        view.Proc().SetAutoUndo(true);
        TPXBitmap retouched(size.Width, size.Height, clLime);
        retouched.FillRect(0, 0, 9, 4, clBlue);
        view.LayersAdd(retouched, 0, 0);
        AddTile({20, 11, 36, 20}, clYellow);
        AddTile({41, 25, 52, 31}, clBlack).SetRotate(90);
        AddTile({4, 20, 16, 30}, clAqua);
        // Five of the twelve columns of the mask are white. As it isn't symmetrical, it shows
        // whether the mask turns together with the layer beneath it.
        TPXBitmap half(12, 10, clBlack);
        half.FillRect(0, 0, 4, 9, double(clWhite));
        TPXLayer& mask = view.GetLayer(view.LayersAdd(half, 4, 20));
        mask.SetVisible(false);
        mask.SetIsMask(true);
        view.SetLayersCurrentEx(0, true, true, true);
        QList<QImage> seen{Flattened().convertToFormat(QImage::Format_RGB32)};
        for (const auto& [name, turn, expected] : steps) {
            SCOPED_TRACE(name);
            turn(view.Proc());
            seen << Flattened().convertToFormat(QImage::Format_RGB32);
            // The last image is the one after the step, the one before it in the list shows the
            // state from which the step started.
            EXPECT_EQ(seen.last(), expected(seen[seen.size() - 2]));
        }
        // The list has one image more than there are steps, as it begins with the state before the
        // first. So undoing step i has to give image i.
        for (int i = int(std::size(steps)) - 1; i >= 0; --i) {
            view.Proc().Undo();
            EXPECT_EQ(Flattened().convertToFormat(QImage::Format_RGB32), seen[i]) << steps[i].Name;
        }
        view.Proc().ClearAllUndo();
        view.LayersClear(false);
    }
}

// A layer that turned with its photograph shows its pixels turned or mirrored.
TEST_F(LayerStack, PicturesTurnAsTheyAreSeenWhateverTurnTheyHave) {
    const struct {
        std::function<void(TPixolanProc&)> Turn;
        QTransform Expected;
    } steps[] = {{[](TPixolanProc& proc) { proc.Rotate(90); }, QTransform().rotate(-90)},
                 {[](TPixolanProc& proc) { proc.Flip(fdHorizontal); }, QTransform::fromScale(-1, 1)},
                 {[](TPixolanProc& proc) { proc.Flip(fdVertical); }, QTransform::fromScale(1, -1)}};
    // The sheet is square and keeps its size when it is turned. The sticker has its middle at (30,
    // 30), the middle of the sheet, and a blue mark in one corner tells how it is turned and
    // mirrored.
    view.Assign(TPXBitmap(60, 60, clRed));
    TPXBitmap sticker(20, 10, clLime);
    sticker.FillRect(0, 0, 4, 2, clBlue);
    view.LayersAdd(sticker, 20, 25); // in the middle
    // Either the sheet or the sticker is the current layer, with each mixture of two turns and
    // three ways of mirroring, twelve in all. Mirroring what is already turned by 90 degrees swaps
    // the two directions in the stored pixels, though not for the eye.
    for (const int index : {0, 1})
        for (const double turned : {0, 90})
            for (const TFlipDir flip : {fdNone, fdHorizontal, fdVertical}) {
                SCOPED_TRACE(QStringLiteral("layer %1, %2 degrees, mirrored %3")
                                 .arg(index)
                                 .arg(turned)
                                 .arg(int(flip))
                                 .toStdString());
                view.SetLayersCurrentEx(index, true, true, true);
                view.GetLayer(index).SetRotate(turned);
                view.GetLayer(index).SetFlip(flip);
                const QImage before = Flattened().convertToFormat(QImage::Format_RGB32);
                for (const auto& [turn, expected] : steps) {
                    turn(view.Proc());
                    EXPECT_EQ(Flattened().convertToFormat(QImage::Format_RGB32),
                              before.transformed(expected));
                    view.Proc().Undo();
                    EXPECT_EQ(Flattened().convertToFormat(QImage::Format_RGB32), before);
                }
                if (index == 0)
                    continue; // below the other layer
                // Turning all layers around their own middles has to look the same as turning the
                // sheet, since both middles are the same point.
                view.LayersRotateAll(90, true, false);
                EXPECT_EQ(Flattened().convertToFormat(QImage::Format_RGB32),
                          before.transformed(steps[0].Expected));
            }
}

TEST_F(LayerStack, PathsKeepTheirSizeWhenTheirPhotographIsTurned) {
    view.Assign(TPXBitmap(200, 150, clWhite));
    view.LayersAdd(std::vector<TPoint>{{40, 30}, {140, 30}, {140, 50}}, true, clNone, 0, clNavy);
    auto& path = static_cast<TPXPolylineLayer&>(view.GetLayer(1));
    path.SetEnableComplexPath(true);
    for (const bool isLocked : {false, true}) {
        path.SetAspectRatioLocked(isLocked);
        // The angle adds up, so the second pass begins at 30 degrees. The path is never parallel
        // to the edges when the photograph is turned.
        path.RotateByDelta(false, 15);
        view.SetLayersCurrentEx(0, true, true, true);
        const QRect before = InkOf(Flattened(), 128);
        view.Proc().Rotate(90);
        const QRect now = InkOf(Flattened(), 128);
        // A quarter turn to the left swaps width and height of the ink, and what was the distance
        // from the top becomes the distance from the left. A pixel is allowed for smooth edges.
        EXPECT_NEAR(now.width(), before.height(), 1) << isLocked;
        EXPECT_NEAR(now.height(), before.width(), 1) << isLocked;
        EXPECT_NEAR(now.left(), before.top(), 1) << isLocked;
        view.Proc().Rotate(-90);
    }
}

// Otherwise the figures of a drawing would come apart.
TEST_F(LayerStack, PathsAndPolylinesGoTogetherWhenTheirPhotographIsStraightened) {
    view.Assign(TPXBitmap(200, 150, clWhite));
    const auto add = [&]() -> TPXPolylineLayer& {
        return static_cast<TPXPolylineLayer&>(view.GetLayer(
            view.LayersAdd(std::vector<TPoint>{{40, 30}, {140, 30}, {140, 50}}, true, clNone, 0, clNavy)));
    };
    // The same triangle is added three times: as a plain polyline, as a path, and with a locked
    // ratio. They may be stored differently but have to end at the same points.
    TPXPolylineLayer &polyline = add(), &path = add(), &locked = add();
    path.SetEnableComplexPath(true);
    locked.SetAspectRatioLocked(true);
    view.SetLayersCurrentEx(0, true, true, true);
    view.Proc().Rotate(10);
    const TPXDPointArray points = polyline.GetPoints(pxpbBitmap);
    // The upper side is 100 pixels long and level. After 10 degrees to the left, its left end lies
    // 100 * sin(10) = 17.4 pixels lower than the right one.
    EXPECT_NEAR(points[0].Y - points[1].Y, 100 * std::sin(DegreesToRadians(10)), 0.1);
    EXPECT_EQ(path.GetPoints(pxpbBitmap), points);
    EXPECT_TRUE(path.EnableComplexPath());
    EXPECT_EQ(locked.GetPoints(pxpbBitmap), points);
}

TEST_F(LayerStack, WhatTurnedWithAPhotographIsResizedWithItAsItLies) {
    view.Assign(TPXBitmap(60, 40, clRed));
    AddTile({10, 10, 30, 20}, clBlue);
    view.SetLayersCurrentEx(0, true, true, true);
    view.Proc().Rotate(90);
    const QImage before = Flattened().convertToFormat(QImage::Format_RGB32);
    // The turned picture has 40 x 60 pixels and gets half its width. The blue layer is turned
    // itself, so its height has to be halved in its own pixels for it to look narrower.
    view.Proc().Resample(20, 60, rfBilinear);
    EXPECT_EQ(Flattened().convertToFormat(QImage::Format_RGB32), before.scaled(20, 60));
}

TEST_F(LayerStack, TurnedPicturesAreAlignedByWhatOneSeesOfThem) {
    // The tile of 60 x 20 pixels is seen as 20 x 60. If its box without the turn were moved to the
    // corner, 20 pixels of it would stand off from the left edge.
    AddTile({100, 100, 160, 120}, clBlue).SetRotate(90);
    view.LayersAlign(ilaAlignToLeft, 1);
    view.LayersAlign(ilaAlignToTop, 1);
    QImage expected(400, 300, QImage::Format_RGB32);
    expected.fill(Qt::white);
    QPainter(&expected).fillRect(0, 0, 20, 60, Qt::blue);
    EXPECT_EQ(Flattened().convertToFormat(QImage::Format_RGB32), expected);
}

TEST_F(LayerStack, PicturesWithoutABackgroundStayWhenThatIsTurned) {
    TPixolanView collage;
    TPXBitmap tile(20, 10, clBlue);
    collage.LayersAdd(tile, 50, 30);
    collage.LayersAdd(tile, 10, 30);
    // The current layer 0 is empty and has no picture on which the tiles could lie. Turning it is
    // no reason to move them.
    collage.SetLayersCurrentEx(0, true, true, true);
    collage.Proc().Flip(fdHorizontal);
    collage.Proc().Rotate(90);
    EXPECT_EQ(collage.GetLayer(1).LayerRect(), (TRect{50, 30, 70, 40}));
    EXPECT_EQ(collage.GetLayer(2).LayerRect(), (TRect{10, 30, 30, 40}));
}

TEST_F(LayerStack, AGroupStaysTogetherWhenItsPhotographIsTurnedAndAtTheEdgeThatStopsIt) {
    view.Assign(TPXBitmap(300, 200, clWhite));
    view.LayersAdd(pxsRectangle, Bounds(200, 20, 90, 40), clBlue, 0, clBlue);
    view.LayersAdd(pxlkText, 210, 25, 60, 30);
    view.SetLayersSelectedList({1, 2});
    view.LayersGroup(true);
    view.SetLayersCurrentEx(0, true, true, true);
    // The middle of the rectangle goes from (245, 40) to (40, 55). It stays upright with a width
    // of 90, so it would begin at -5 and is pushed to 0. The text has to move by the same 5 pixels
    // and keeps its distance of (10, 5).
    view.Proc().Rotate(90);
    EXPECT_EQ(view.GetLayer(1).LayerRect(), Bounds(0, 35, 90, 40));
    EXPECT_EQ(view.GetLayer(2).LayerRect(), Bounds(10, 40, 60, 30)) << "a label in its frame";

    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loPreventOutOfBounds});
    view.SetMouseInteractLayers({mlMoveLayers});
    // The pointer goes 45 to the left and 40 down. The group is at the left edge already, so only
    // the way down remains, from 35 to 75.
    Drag({{50, 50}, {5, 90}});
    EXPECT_EQ(view.GetLayer(1).LayerRect(), Bounds(0, 75, 90, 40));
    EXPECT_EQ(view.GetLayer(2).LayerRect(), Bounds(10, 80, 60, 30));
    // The photograph is 200 wide now, so the rectangle stops at 200 - 90 = 110. The text stops
    // with it at 120, although it would have had room to go on to 140.
    Drag({{5, 90}, {250, 90}});
    EXPECT_EQ(view.GetLayer(2).LayerRect(), Bounds(120, 80, 60, 30));
}

// An arrow must still point at the same object, and a black box must hide the same part.
TEST_F(LayerStack, MarksStayOnTheirSpotOfATurnedPhotograph) {
    // Each entry puts one kind of mark on the sheet. They differ in how they can follow a turn: by
    // swapping their sides, by an angle, by mirroring or by moving their points.
    const std::function<void()> marks[] = {
        [&] {
            view.LayersAdd(pxsRectangle, TRect{20, 30, 100, 50}, clNone, 0, clNavy);
        },
        [&] {
            view.LayersAdd(pxsEllipse, TRect{20, 30, 100, 50}, clRed, 4, clNone);
        },
        [&] {
            view.LayersAdd(pxsTriangle, TRect{20, 30, 100, 50}, clNone, 0, clNavy);
        },
        [&] {
            view.GetLayer(view.LayersAdd(pxsRectangle, TRect{20, 30, 100, 50}, clNone, 0, clNavy))
                .SetAspectRatioLocked(true);
        },
        [&] {
            view.GetLayer(view.LayersAdd(pxsRectangle, TRect{20, 30, 100, 60}, clNone, 0, clNavy))
                .SetRotate(30);
        },
        [&] {
            view.LayersAdd(TPoint{20, 30}, TPoint{90, 100}, clRed, 6);
        },
        [&] {
            const TPoint corners[] = {{20, 30}, {100, 40}, {50, 90}};
            view.LayersAdd(std::span<const TPoint>(corners), true, clNone, 0, clNavy);
        }};
    const struct {
        std::function<void(TPixolanProc&)> Turn;
        QTransform Expected;
    } turns[] = {{[](TPixolanProc& proc) { proc.Rotate(90); }, QTransform().rotate(-90)},
                 {[](TPixolanProc& proc) { proc.Rotate(-90); }, QTransform().rotate(90)},
                 {[](TPixolanProc& proc) { proc.Flip(fdHorizontal); }, QTransform(-1, 0, 0, 1, 0, 0)},
                 {[](TPixolanProc& proc) { proc.Rotate(180); }, QTransform().rotate(180)},
                 {[](TPixolanProc& proc) { proc.Flip(fdVertical); }, QTransform(1, 0, 0, -1, 0, 0)}};
    for (const auto& mark : marks) {
        SCOPED_TRACE(&mark - marks);
        view.Assign(TPXBitmap(200, 150, clWhite));
        view.Proc().SetAutoUndo(true);
        mark();
        view.SetLayersCurrentEx(0, true, true, true);
        const QStringList before = Stack();
        for (const auto& turn : turns) {
            SCOPED_TRACE(&turn - turns);
            // Qt turns the merged picture, which gives the spot where the mark has to be seen.
            // Layers that are drawn anew have slightly different edges, so up to 300 pixels may
            // differ clearly.
            const QImage expected = Flattened().transformed(turn.Expected);
            turn.Turn(view.Proc());
            const QImage now = Flattened();
            ASSERT_EQ(now.size(), expected.size());
            int different = 0;
            for (int y = 0; y < now.height(); ++y)
                for (int x = 0; x < now.width(); ++x)
                    different += std::abs(qGray(now.pixel(x, y)) - qGray(expected.pixel(x, y))) > 96;
            EXPECT_LE(different, 300) << "but for its edges";
        }
        while (view.Proc().CanUndo())
            view.Proc().Undo();
        view.LayersClear(false);
    }
}

// The result must be the same as if the photograph was turned first and cropped afterwards.
TEST_F(LayerStack, WhatLiesOnAPhotographStaysOnItsSpotWhenATurnedFrameCutsThat) {
    AddEveryKind();
    AddTile({200, 180, 260, 240}, clRed).SetRotate(20);
    TPXBitmap half(60, 60, clBlack);
    half.FillRect(0, 0, 29, 59, double(clWhite));
    // The mask covers the same square as the red tile beneath it but isn't turned like that. It
    // still has to follow when the frame is cut.
    TPXLayer& mask = view.GetLayer(view.LayersAdd(half, 200, 180));
    mask.SetVisible(false);
    mask.SetIsMask(true);
    // The end of the arrow is checked by itself further down. The layer is locked, which must not
    // keep it from going along.
    const TPoint tip{300, 210};
    const int arrow = view.LayersAdd(TPoint{340, 250}, tip, clRed, 4);
    view.GetLayer(arrow).SetLocked(true);
    const TRect label{290, 60, 370, 90};
    const int box = view.LayersAdd(pxsRectangle, label, clNavy, 2, clWhite);
    view.LayersAdd(pxlkText, label.Left + 5, label.Top + 5, 60, 20);
    view.SetLayersSelectedList({box, box + 1});
    view.LayersGroup(true);
    view.SetLayersCurrentEx(0, true, true, true);
    view.Proc().ClearAllUndo();

    // Collects box, angle and the mark for cutting of each layer as numbers. Boxes can then be
    // compared with a tolerance, unlike the text that Stack gives.
    const auto places = [&] {
        std::vector<std::array<double, 6>> all;
        for (int i = 0; i < view.LayersCount(); ++i) {
            const TPXLayer& layer = view.GetLayer(i);
            const TRect place = layer.LayerRect();
            all.push_back({double(place.Left), double(place.Top), double(place.Right), double(place.Bottom),
                           layer.Rotate(), double(layer.Cropped())});
        }
        return all;
    };
    const QStringList before = Stack();
    // The first frame has the same middle as the photograph. The second lies beside it, and the
    // third begins at -20, outside of the photograph, with a quarter turn.
    const struct {
        TRect Frame; // includes its last pixels
        double Rotation;
    } cases[] = {{{50, 30, 349, 269}, 15}, {{100, 20, 380, 239}, -40}, {{-20, 50, 279, 209}, 90}};
    for (const auto& [frame, rotation] : cases) {
        SCOPED_TRACE(rotation);
        const double slant = rotation * std::acos(-1) / 180;
        const auto turned = [&](double x, double y) { // clockwise
            return TDPoint(x * std::cos(slant) - y * std::sin(slant),
                           x * std::sin(slant) + y * std::cos(slant));
        };
        // The frame includes its last pixels, hence the 1: (50 + 349 + 1) / 2 is 200, which is
        // half of the 400 columns. The way from the middle of the photograph is then turned, as
        // the photograph will turn beneath the frame.
        const TDPoint middle((frame.Left + frame.Right + 1) / 2.0, (frame.Top + frame.Bottom + 1) / 2.0);
        const TDPoint way = turned(middle.X - 200, middle.Y - 150);
        view.Proc().Rotate(-rotation, pxrFast);
        // Gives the first column or row of the frame in the turned photograph: its middle, plus
        // the way, minus half the frame. The width of a TRect is right minus left, so one is added
        // for the last pixel.
        const auto first = [](int picture, double way, int frame) {
            return int(std::lround(picture / 2.0 + way - (frame + 1) / 2.0));
        };
        const int left = first(view.GetLayer(0).Width(), way.X, frame.Width()),
                  top = first(view.GetLayer(0).Height(), way.Y, frame.Height());
        // Width and height are one less than the number of pixels, so adding them gives the last
        // column and row, which Crop expects.
        view.Proc().Crop(left, top, left + frame.Width(), top + frame.Height());
        const auto expected = places();
        while (view.Proc().CanUndo())
            view.Proc().Undo();
        ASSERT_EQ(Stack(), before);

        view.Proc().Crop(frame, rotation, pxrFast);
        const auto cut = places();
        for (size_t i = 0; i < cut.size(); ++i)
            for (size_t k = 0; k < cut[i].size(); ++k)
                EXPECT_NEAR(cut[i][k], expected[i][k], k < 4 ? 1 : 1e-9) << "layer " << i << ", value " << k;
        // The tip is taken at the middle of its pixel, which is half a pixel from its corner, and
        // turned around the middle of the frame. There it has to lie in the new photograph,
        // independently of what the first way gave.
        const TDPoint spot = turned(tip.X + 0.5 - middle.X, tip.Y + 0.5 - middle.Y);
        const TDPoint end = static_cast<TPXLineLayer&>(view.GetLayer(arrow)).GetPoints(pxpbBitmap)[1];
        EXPECT_NEAR(end.X + 0.5, (frame.Width() + 1) / 2.0 + spot.X, 1);
        EXPECT_NEAR(end.Y + 0.5, (frame.Height() + 1) / 2.0 + spot.Y, 1);
        // Turning and cutting are a single step for the user, and redo gives the very same numbers
        // as before.
        EXPECT_EQ(view.Proc().UndoCount(), 1);
        view.Proc().Undo(true);
        EXPECT_EQ(Stack(), before);
        view.Proc().Redo(true);
        EXPECT_EQ(places(), cut);
        view.Proc().Undo(true);
    }
}

TEST_F(LayerStack, NamesInAFrameAroundTheWholePhotographGoWithWhatTheyName) {
    view.Assign(TPXBitmap(300, 200, clWhite));
    view.LayersAdd(pxsRectangle, TRect{0, 0, 300, 200}, clRed, 4, clNone);
    // Both texts lie within the big rectangle. They must not be taken for parts of one figure that
    // stays together as it is, since they name different things.
    for (const int x : {40, 200})
        view.LayersAdd(pxlkText, x, 150, 60, 20);
    view.SetLayersCurrentEx(0, true, true, true);
    view.Proc().Flip(fdHorizontal);
    // Each text goes to the mirrored place: 300 - 40 - 60 = 200 for the left one and 300 - 200 -
    // 60 = 40 for the right one. So they change sides and stay upright.
    EXPECT_EQ(view.GetLayer(2).LayerRect(), Bounds(200, 150, 60, 20));
    EXPECT_EQ(view.GetLayer(3).LayerRect(), Bounds(40, 150, 60, 20));
    view.Proc().Rotate(90);
    EXPECT_EQ(view.GetLayer(1).LayerRect(), Bounds(0, 0, 200, 300)) << "still around it";
}

TEST_F(LayerStack, ACaptionAtTheEdgeIsBackWhenItsPhotographHasBeenTurnedAllTheWayAround) {
    view.Assign(TPXBitmap(300, 200, clWhite));
    view.LayersAdd(pxsRectangle, TRect{0, 160, 300, 200}, clNone, 0, clNavy);
    view.LayersAdd(pxlkText, 20, 170, 120, 20);
    // The text in the corner stays level when the photograph is turned. Its middle goes to (10,
    // 250), so with a width of 100 it would begin at -40 and has to be pushed back in.
    view.LayersAdd(pxlkText, 0, 0, 100, 20);
    view.SetLayersCurrentEx(0, true, true, true);
    const QStringList before = Stack();
    for (const int angle : {90, -90}) {
        for (int quarter = 0; quarter < 4; ++quarter) {
            view.Proc().Rotate(angle);
            const TRect shown = view.GetLayer(3).LayerRect();
            // After each quarter the text has to lie wholly on the photograph. The pushes must not
            // add up, however: after four quarters the stack is the same as at the start.
            EXPECT_EQ(Intersection(shown, view.GetLayer(0).LayerRect()), shown);
        }
        EXPECT_EQ(Stack(), before);
    }
}

// What counts is the place of the words. The box may be much wider, and extend beyond the photograph.
TEST_F(LayerStack, ACaptionStaysOnWhatItNamesHoweverWideItsBoxIs) {
    // The boxes have odd and even sizes, and some reach beyond the photograph of 401 x 300. The
    // words stand at the left, at the right, in the middle, in several lines, turned, mirrored and
    // with different alignments in one text.
    const struct {
        std::function<void(TPXTextLayer&)> Write;
        TRect Box;
    } captions[] = {{[](TPXTextLayer&) {}, {10, 100, 261, 140}},
                    {[](TPXTextLayer&) {}, {320, 240, 571, 280}},
                    {[](TPXTextLayer& text) { text.SetAlignment(pxjRight); }, {60, 10, 350, 91}},
                    {[](TPXTextLayer& text) { text.SetAlignment(pxjCenter); }, {-100, 200, 201, 240}},
                    {[](TPXTextLayer& text) { text.SetText("One\r\ntwo\r\n3"); }, {80, 150, 391, 290}},
                    {[](TPXTextLayer& text) { text.SetRotate(65); }, {80, 50, 391, 290}},
                    {[](TPXTextLayer& text) { text.SetFlip(fdHorizontal); }, {80, 50, 391, 90}},
                    {[](TPXTextLayer& text) {
                         text.SetEnableFormatting(true);
                         text.SetRichText(R"({\rtf1\fs40 One\par\qr Two})");
                     },
                     {80, 100, 311, 190}}};
    // Each turn comes with the one that takes it back, and with the matrix by which Qt makes the
    // same turn.
    const struct {
        std::function<void()> Turn, Back;
        QTransform Way;
    } turns[] = {
        {[&] { view.Proc().Rotate(90); }, [&] { view.Proc().Rotate(-90); }, QTransform().rotate(-90)},
        {[&] { view.Proc().Rotate(-90); }, [&] { view.Proc().Rotate(90); }, QTransform().rotate(90)},
        {[&] { view.Proc().Rotate(180); }, [&] { view.Proc().Rotate(180); }, QTransform().rotate(180)},
        {[&] { view.Proc().Flip(fdHorizontal); },
         [&] { view.Proc().Flip(fdHorizontal); },
         {-1, 0, 0, 1, 0, 0}},
        {[&] { view.Proc().Flip(fdVertical); }, [&] { view.Proc().Flip(fdVertical); }, {1, 0, 0, -1, 0, 0}}};
    // With another zoom than 100, a place that is measured in window pixels by mistake would not
    // fit the photograph.
    view.SetZoom(70);
    for (const auto& caption : captions) {
        SCOPED_TRACE(&caption - captions);
        view.LayersClear(false);
        view.Assign(TPXBitmap(401, 300, clWhite));
        // If the box sticks out, the layers are cut at the photograph. Otherwise the empty part of
        // the box would enlarge the merged picture.
        view.SetLayersCropped(Intersection(caption.Box, view.GetLayer(0).LayerRect()) != caption.Box);
        auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText)));
        text.Font()->SetHeight(-20);
        text.SetText("One");
        text.SetLayerRect(caption.Box);
        caption.Write(text);
        view.SetLayersCurrentEx(0, true, true, true);
        const QStringList before = Stack();
        for (const auto& turn : turns) {
            SCOPED_TRACE(&turn - turns);
            const QImage upright = Flattened();
            // Takes the middle of the visible letters before the turn and maps it as Qt maps the
            // picture, with the shift that brings the turned picture back to the origin.
            const QPointF expected = QImage::trueMatrix(turn.Way, upright.width(), upright.height())
                                         .map(QRectF(InkOf(upright)).center());
            turn.Turn();
            const QImage turned = Flattened();
            EXPECT_EQ(turned.size(), upright.transformed(turn.Way).size());
            const QPointF way = QRectF(InkOf(turned)).center() - expected;
            EXPECT_LT(std::hypot(way.x(), way.y()), 9) << "an upright line has more room above than below";
            view.Proc().Undo();
            EXPECT_EQ(Stack(), before);
            // After undo, the turn is made again and then taken back by the opposite turn. Both
            // ways have to lead to the same stack, including the identifiers.
            view.Proc().Redo();
            turn.Back();
            EXPECT_EQ(Stack(), before);
        }
        for (const int angle : {90, -90}) {
            for (int quarter = 0; quarter < 4; ++quarter)
                view.Proc().Rotate(angle);
            // The first line describes the photograph itself and is left out. The text has to be
            // back in its exact place.
            EXPECT_EQ(Stack().mid(1), before.mid(1));
        }
    }
}

TEST_F(LayerStack, ARouteStaysOnItsRoadWhenTheMapIsStraightened) {
    view.Assign(TPXBitmap(200, 200, clWhite));
    const TPoint route[] = {{20, 100}, {100, 40}, {180, 100}, {100, 99}};
    auto& line = static_cast<TPXPolylineLayer&>(
        view.GetLayer(view.LayersAdd(std::span<const TPoint>(route), false, clRed, 3, clNone)));
    view.SetLayersCurrentEx(0, true, true, true);
    view.Proc().Rotate(20);
    const TPXDPointArray points = line.GetPoints(pxpbBitmap);
    // Points count from the middle of a pixel, so the middle of 200 pixels is 99.5, and the new
    // middle is calculated in the same way.
    const double middle = (view.GetLayer(0).Width() - 1) / 2.0, slant = 20 * std::acos(-1) / 180;
    ASSERT_EQ(points.size(), std::size(route));
    for (size_t i = 0; i < points.size(); ++i) {
        const double x = route[i].X - 99.5, y = route[i].Y - 99.5;
        // For a turn to the left, the point (20, 100) is 79.5 to the left of the middle and 0.5
        // below. It goes to 74.5 to the left and 27.7 below.
        EXPECT_NEAR(points[i].X, middle + x * std::cos(slant) + y * std::sin(slant), 1.5) << i;
        EXPECT_NEAR(points[i].Y, middle - x * std::sin(slant) + y * std::cos(slant), 1.5) << i;
    }
}

TEST_F(LayerStack, WhatWasCutOffBesideAPhotographStaysOutOfSightWhenThatIsTurnedThereAndBack) {
    view.Assign(TPXBitmap(60, 40, clRed));
    view.SetLayersCropped(true);
    // The layers lie beyond or across the edge.
    for (const TRect& place : {TRect{70, 10, 80, 20}, {10, 45, 20, 55}, {15, 30, 35, 50}})
        view.LayersAdd(pxsRectangle, place, clNone, 0, place.Left == 15 ? clRed : clBlue);
    view.SetLayersCurrentEx(0, true, true, true);
    const QStringList before = Stack();
    for (const auto& [there, back] : {std::pair{90, -90}, {-90, 90}}) {
        view.Proc().Rotate(there);
        // The turned photograph has 40 x 60 pixels and must be red throughout. A layer that was
        // pushed onto it, like a caption at the edge, would be found here.
        QImage expected(40, 60, QImage::Format_RGB32);
        expected.fill(Qt::red);
        EXPECT_EQ(Flattened().convertToFormat(QImage::Format_RGB32), expected);
        view.Proc().Rotate(back);
        EXPECT_EQ(Stack().mid(1), before.mid(1));
    }
}

TEST_F(LayerStack, WhatEndsAtThePicturesEdgeStillDoesWhenThatIsResized) {
    const auto sizeAfter = [&](double factor) {
        view.SetLayersCurrent(0);
        view.Proc().Resample(factor, rfTriangle);
        return Flattened().size();
    };
    view.Assign(TPXBitmap(10, 10, clRed));
    AddTile({5, 5, 10, 10}, clBlue);
    // At 0.3 of the size, the blue tile goes from 1.5 to 3. If place and size were both rounded
    // up, it would end at 4 and enlarge the picture of 3 x 3 pixels.
    EXPECT_EQ(sizeAfter(0.3), QSize(3, 3)) << "half pixels";

    view.LayersClear(false);
    view.Assign(TPXBitmap(400, 300, clWhite));
    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 0, 0, 300, 20)));
    text.SetEnableFormatting(true);
    text.SetRichText(R"({\rtf1\fs48 We spent two wonderful weeks in Rome})");
    text.SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
    // The text is put with its last line exactly at the lower edge. Its height after resizing
    // follows from its letters, so the box could end a little below 150 unless its place is
    // corrected.
    text.SetPosY(300 - text.Height());
    EXPECT_EQ(sizeAfter(0.5), QSize(200, 150));
}

TEST_F(LayerStack, ATurnByHandThatIsTakenBackLeavesWhatLiesOnThePictureAsItWas) {
    view.Assign(TPXBitmap(60, 40, clRed));
    view.LayersAdd(pxsRectangle, TRect{45, 5, 55, 15}, clBlue, 0, clBlue);
    view.SetLayersCurrentEx(0, true, true, true);
    view.SetModified(false);
    const QStringList before = Stack();
    const std::function<void()> ways[] = {[&] { view.RotateTool().Cancel(); }, [&] { view.Proc().Undo(); }};
    for (const auto& takeBack : ways) {
        view.SetMouseInteractGeneral({miRotateTool});
        // The angles are not added up: each one is meant from the start, and the layer must not
        // keep traces of those tried before.
        for (const int angle : {90, 0, 90})
            view.RotateTool().SetRotation(angle);
        // At 90 degrees the rectangle begins at 60 - 55 = 5, which shows that it follows the tool
        // before the turn is confirmed.
        EXPECT_EQ(view.GetLayer(1).PosX(), 5);
        takeBack();
        EXPECT_EQ(Stack(), before);
        EXPECT_FALSE(view.GetLayer(1).Cropped());
        // Both ways of taking the turn back have to leave the document unchanged, also in the mark
        // that asks the user to save.
        EXPECT_FALSE(view.Modified());
    }
}

TEST_F(LayerStack, CopyKeyOnAFigureThatIsNotSelectedIsNoError) {
    view.LayersAdd(pxsEllipse, 10, 10, 50, 50);
    view.LayersDeselectAll();
    uint16_t key = 'C';
    // Ctrl+C finds a current layer that isn't selected. There is nothing to copy, and the key must
    // not end in an exception.
    EXPECT_NO_THROW(view.LayersProcessKeyDown(key, {ssCtrl}, true, true, true));
}

TEST_F(LayerStack, HandlerOfAnUndoStepMayDestroyTheView) {
    AddTile({20, 20, 100, 80}, clRed);
    // The handler is called while the layer is being removed and destroys the view. The call has
    // to end with the exception for a destroyed control and must not go on to the layer.
    view.SetOnSaveUndo([&](TPixolanProc&, TPXUndoSource) { owned.reset(); });
    EXPECT_THROW(view.LayersRemove(1), EControlDestroyed);
}
