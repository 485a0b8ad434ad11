// Tests the rulers of the view, and the ruler that is a control.
#include <QMenu>

#include "foundation/pxsettings.h"
#include "support/view_driver.h"
#include "viewer/rulers/ruler_params.h"
#include "viewer/rulers/rulerbox.h"

using namespace pixolan;

namespace {

using TPixels = std::vector<int>;

TPixels Where(int from, int to, const std::function<bool(int)>& holds) {
    TPixels found;
    for (int i = from; i < to; ++i)
        if (holds(i))
            found.push_back(i);
    return found;
}

// A move names no button but reports the left one as held, so it counts as a drag. The event is
// handled before the call returns.
void SendMouse(QWidget& to, QEvent::Type type, QPoint at) {
    QMouseEvent event(type, at, to.mapToGlobal(at), type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                      type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, {});
    QApplication::sendEvent(&to, &event);
}

// Reads the rulers back from painted pixels. The white picture has 100 DPI, so an inch is 100
// picture pixels, and the red and blue text colours let LongTicks find ticks by colour. The
// positions in the tests count on a window of 400 by 300 and rulers 40 pixels thick.
class Rulers : public TDrivenView {
protected:
    TPXViewRulerParams& rulers = view.RulerParams();

    Rulers() {
        view.Assign(TPXBitmap(1500, 1200, clWhite));
        view.SetDPI(100, 100);
        view.SetShowRulers({rdHorizontal, rdVertical});
        rulers.SetTextColor(clRed);
        rulers.SetInvalidTextColor(clBlue);
    }

    // Bit 0 of `bits` puts the rulers on the far side. Bit 1 inverts them.
    void Arrange(int bits) {
        rulers.SetHorzPos(TGripsDir(bits & 1));
        rulers.SetVertPos(TGripsXDir(bits & 1));
        rulers.SetHorzInverted(bits & 2);
        rulers.SetVertInverted(bits & 2);
    }
    // `depth` is the distance from the edge of the window.
    TPoint On(TRulerDir dir, int along, int depth) const {
        // One ruler answers for both, because Arrange puts both on the same side. On the far side
        // a depth of 17 becomes row 282 or column 382.
        const bool near = rulers.HorzPos() == gdUp;
        return dir == rdHorizontal ? TPoint{along, near ? depth : 299 - depth}
                                   : TPoint{near ? depth : 399 - depth, along};
    }
    TColor ColorAt(TPoint point) { return view.Canvas().Pixels(point.X, point.Y); }
    TPixels LongTicks(TRulerDir dir, TColor color = clRed) {
        view.Repaint();
        const TRect inside = view.AreaInsideRulers();
        const bool across = dir == rdHorizontal;
        // A long tick has its colour at both depths; a shorter tick or a digit that covers just
        // one of them isn't counted.
        return Where(across ? inside.Left : inside.Top, across ? inside.Right : inside.Bottom, [&](int i) {
            return ColorAt(On(dir, i, 17)) == color && ColorAt(On(dir, i, 24)) == color;
        });
    }
};

}

// The picture has a line every inch. The marks are compared with the lines that the window shows.
TEST_F(Rulers, MarksStandAtThePicturesOwnPixels) {
    TPXBitmap grid(1500, 1200, clWhite);
    for (int i = 0; i < 1500; i += 100) {
        grid.FillRect(i, 0, i + 9, 1199, clLime);
        grid.FillRect(0, std::min(i, 1100), 1499, std::min(i, 1100) + 9, clLime);
    }
    view.Assign(grid);
    // The second value is the label distance that makes one inch in each unit, so the four units
    // must mark the same lines.
    for (const auto& [units, perInch] : {std::pair{pxuInches, 1.0}, std::pair{pxuMillimeters, 25.4},
                                         std::pair{pxuPixels, 100.0}, std::pair{pxuFeet, 1 / 12.0}})
        for (const int zoom : {33, 100, 300, 1600})
            for (int bits = 0; bits < 4; ++bits) {
                SCOPED_TRACE(testing::Message() << int(units) << ' ' << zoom << ' ' << bits);
                Arrange(bits);
                rulers.SetUnits(units);
                rulers.SetLabelFrequency(perInch);
                view.SetZoom(zoom);
                // An inch takes `zoom` window pixels, so the line at two inches stands 37 pixels
                // from the left of the picture area and the row at one inch 13 from its top. A
                // line is thus in sight even at 1600, where an inch is wider than the window.
                view.SetViewXY(zoom * 2 - 37, zoom - 13);
                const TRect inside = view.AreaInsideRulers();
                const TPixels columns = LongTicks(rdHorizontal), rows = LongTicks(rdVertical);
                const auto expectAtEdges = [&](const TPixels& ticks, int from, int to, auto pointAt) {
                    const TPixels edges = Where(from + 1, to, [&](int i) {
                        return ColorAt(pointAt(i)) == clLime && ColorAt(pointAt(i - 1)) == clWhite;
                    });
                    // Keeps the comparison from passing with nothing to compare.
                    ASSERT_FALSE(edges.empty());
                    ASSERT_EQ(ticks.size(), edges.size());
                    for (size_t i = 0; i < ticks.size(); ++i)
                        EXPECT_NEAR(ticks[i], edges[i], zoom < 100 ? 1 : 0);
                };
                // Two pixels inside, the row is white between the lines: at zoom 100 the view
                // starts at row 87, so picture row 89 is read.
                expectAtEdges(columns, inside.Left, inside.Right, [&](int x) {
                    return TPoint{x, inside.Top + 2};
                });
                expectAtEdges(rows, inside.Top, inside.Bottom, [&](int y) {
                    return TPoint{inside.Left + 2, y};
                });
            }
}

TEST_F(Rulers, ValuesBesideACentredPictureFollowTheSetting) {
    view.Assign(TPXBitmap(200, 100, clWhite));
    view.SetCenter(true);
    rulers.SetLabelFrequency(50);
    // The 360 pixels beside the ruler leave 80 on each side of the picture, so 0 stands at 40 + 80
    // = 120 and 200 at 320. The blue ticks are -50 and 250.
    EXPECT_EQ(LongTicks(rdHorizontal), (TPixels{120, 170, 220, 270, 320}));
    EXPECT_EQ(LongTicks(rdHorizontal, clBlue), (TPixels{70, 370}));
    // Seven red ticks mean that the two outside the picture are drawn in the ordinary colour.
    for (const auto& [display, ticks, lowestLabel] :
         {std::tuple{pxnvNever, 5u, 0}, std::tuple{pxnvTicksOnly, 7u, 0}, std::tuple{pxnvAlways, 7u, -50}}) {
        double lowest = 1000;
        view.OnRulerGetText = [&](TCustomControl&, TRulerDir, double value, QString&) {
            lowest = std::min(lowest, value);
        };
        rulers.SetDisplayNegativeValues(display);
        EXPECT_EQ(LongTicks(rdHorizontal).size(), ticks);
        EXPECT_EQ(lowest, lowestLabel);
    }
}

TEST_F(Rulers, GripsStayUnderThePointerAndOnThePicture) {
    view.SetZoom(200);
    rulers.SetHorzGripsCount(1);
    rulers.SetVertGripsCount(1);
    rulers.GripsPosBase = pxrbScreen;
    for (int bits = 0; bits < 4; ++bits)
        for (const TRulerDir dir : {rdHorizontal, rdVertical}) {
            SCOPED_TRACE(testing::Message() << bits << ' ' << int(dir));
            const auto grip = [&] {
                return dir == rdHorizontal ? rulers.HorzGripsPos(0) : rulers.VertGripsPos(0);
            };
            const auto origin = [&] { return dir == rdHorizontal ? view.ViewX() : view.ViewY(); };
            Arrange(bits);
            view.SetViewXY(3, 3);
            rulers.SetHorzGripsPos(0, 100);
            rulers.SetVertGripsPos(0, 100);
            // Pressed 3 pixels beside the grip at 100, and the grip has to keep that distance: the
            // pointer at 203 gives 200, even off the ruler at depth 150.
            Press(On(dir, 103, 35));
            Move(On(dir, 104, 35));
            EXPECT_EQ(grip(), 101);
            Move(On(dir, 203, 150));
            EXPECT_EQ(grip(), 200);
            view.Repaint();
            EXPECT_EQ(ColorAt(On(dir, 200, 35)), ColorToRGB(cl3DLight));
            for (int beyond = 1; beyond < 6; ++beyond)
                Move(On(dir, -beyond, 35));
            Release(On(dir, -5, 35));
            EXPECT_EQ(origin(), 0);
            // The grip stops at the first pixel of the picture, which is 0 with the rulers on the
            // far side and 40 beside a near one.
            EXPECT_EQ(grip(), bits & 1 ? 0 : 40);
        }
}

TEST_F(Rulers, GripsKeepTheirColumnThroughUnitsAndAreReported) {
    QStringList events;
    const auto note = [&](const char* what) {
        return [&events, what](TCustomControl&, TRulerDir, int grip, double pos) {
            events << QString("%1 %2 %3").arg(what).arg(grip).arg(pos);
        };
    };
    rulers.SetHorzGripsCount(2);
    rulers.SetHorzGripsPos(0, HiddenGripPos);
    rulers.SetHorzGripsPos(1, 150);
    rulers.SetHorzGripsMax(1, 1000);
    view.OnRulerGripPosChange = note("moved");
    view.OnRulerGripClick = note("click");
    view.OnRulerGripDblClick = note("double");
    view.OnRulerClick = [&](TCustomControl&, TRulerDir, double pos) { events << QString::number(pos); };

    Click({200, 10}, Qt::RightButton);
    auto* menu = view.findChild<QMenu*>();
    ASSERT_TRUE(menu);
    EXPECT_TRUE(menu->actions().front()->isChecked());
    menu->actions().at(2)->trigger();
    menu->close();
    EXPECT_EQ(rulers.Units(), pxuInches);
    EXPECT_EQ(rulers.HorzGripsPos(0), HiddenGripPos);
    // Positions and limits still count picture pixels after the change to inches, while the
    // handlers get inches: 1.5 for 150.
    EXPECT_EQ(rulers.HorzGripsPos(1), 150);
    EXPECT_EQ(rulers.HorzGripsMax(1), 1000);

    Move({240, 100});
    Click({240, 10}); // on the line that follows the cursor
    DoubleClick({190, 35});
    rulers.SetSnapGrips(pxsnSnapToLabel);
    // The pointer ends at 260 - 40 = 220 pixels or 2.2 inches, which snaps to the label at 2.25.
    // The key then goes one label on, to 2.5.
    Drag({{190, 35}, {260, 35}});
    held = Qt::ShiftModifier;
    Key(Qt::Key_Right);
    events.removeDuplicates();
    EXPECT_EQ(events.join('|').toStdString(), "moved 1 1.5|2|click 1 1.5|double 1 1.5|moved 0 -10000|"
                                              "moved 1 1.75|moved 1 2.25|moved 1 2.5");
    // Forty steps of a quarter inch from 250 would reach 1250, so the limit of 1000 has to stop
    // them. The view must follow the grip.
    for (int i = 0; i < 40; ++i)
        Key(Qt::Key_Right);
    EXPECT_EQ(rulers.HorzGripsPos(1), 1000);
    EXPECT_TRUE(view.AreaInsideRulers().Contains({view.XBmp2Scr(1000), 100}));

    view.SetScaleY(0.001); // an inch has less than a pixel
    EXPECT_EQ(rulers.Units(), pxuPixels);
    EXPECT_EQ(rulers.HorzGripsPos(1), 1000);
}

TEST_F(Rulers, ADragBelongsToWhereItBegan) {
    view.SetMouseInteractGeneral({miSelect});
    Drag({{200, 10}, {300, 200}});
    EXPECT_FALSE(view.Selected());
    // Begins on the picture and ends over the rulers' corner, so the selection is cut off at 0, 0.
    // The click on the ruler must leave it in place.
    Drag({{140, 140}, {20, 20}});
    Click({300, 10});
    ASSERT_TRUE(view.Selected());
    EXPECT_EQ(view.SelectedRect().x, 0);
    EXPECT_EQ(view.SelectedRect().y, 0);

    view.SetMouseInteractGeneral({miZoom, miDblClickZoom});
    DoubleClick({300, 10});
    EXPECT_EQ(view.Zoom(), 100);
}

TEST_F(Rulers, RulersAndWhatLiesOverThePictureSpareEachOther) {
    view.SetDisplayGridKind(pxdgRulerGuides);
    view.SetViewXY(30, 30);
    const TPixels ticks = LongTicks(rdHorizontal);
    const auto guides = [&] { return Where(40, 400, [&](int x) { return ColorAt({x, 203}) != clWhite; }); };
    EXPECT_EQ(guides(), ticks);
    Move({123, 123});
    view.Repaint();
    EXPECT_EQ(ColorAt({123, 20}), ColorToRGB(clWindowFrame));
    EXPECT_EQ(guides(), ticks);

    view.Select(10, 10, 100, 100);
    view.Repaint();
    // Column 110 is the right side of the selection, 100 - 30 + 40. An outline drawn over the
    // ruler would add black pixels to rows 0 to 39.
    const auto band = [&] { return Where(0, 40, [&](int y) { return ColorAt({110, y}) == clBlack; }); };
    const TPixels before = band();
    view.RestartSelStable(false); // the outline is then drawn by a timer
    ASSERT_TRUE(WaitUntil([&] { return view.IsSelStable(); }));
    EXPECT_EQ(band(), before);
}

TEST_F(Rulers, ThePictureIsFittedAndZoomedBetweenThem) {
    for (int bits = 0; bits < 2; ++bits) {
        Arrange(bits);
        view.Fit();
        const int start = bits ? 0 : 40;
        // The height decides, as 260 / 1200 is less than 360 / 1500, so the width is 1500 * 260 /
        // 1200 = 325.
        EXPECT_EQ(view.RectBmp2Scr({0, 0, 1500, 1200}), Bounds(start, start, 325, 260));
        view.SetVisibleBitmapRect({360, 260, 720, 520});
        EXPECT_EQ(view.VisibleBitmapRect(), (TRect{360, 260, 720, 520}));
        const int under = view.XScr2Bmp(200);
        view.ZoomAt(200, 100, 400, false);
        EXPECT_NEAR(view.XScr2Bmp(200), under, 1);
    }
}

TEST(RulerBox, FitsItsRangeAlongItselfAndSurvivesAnySize) {
    TRulerBox box;
    box.SetRulerDir(rdVertical);
    box.SetViewMin(-50);
    box.SetViewMax(100);
    box.SetFitInView(true);
    box.show();
    // Empty and tiny sizes are painted in between; back at 300 pixels, the 150 units must again
    // take 2 pixels each.
    for (const QSize size : {QSize(40, 300), QSize(0, 0), QSize(1, 1), QSize(40, 300)}) {
        box.resize(size);
        box.grab();
    }
    EXPECT_EQ(box.DotPerUnit(), 2);
    EXPECT_EQ(box.ViewPos(), -50);
    SendMouse(box, QEvent::MouseButtonPress, {33, 97});
    SendMouse(box, QEvent::MouseMove, {33, -20});
    EXPECT_EQ(box.GripsPos(0), -50);
    // A loop that steps by zero, a negative number, NaN or next to nothing would not reach its
    // end, so the check is that each grab returns.
    for (const double frequency : {0.0, -1.0, 1e-300, 1e308, std::nan("")}) {
        // True for 1e308 alone, as comparisons with NaN are false.
        box.SetMinLabelSpacing(frequency > 1 ? 30 : 0);
        box.SetFrequency(frequency);
        box.grab();
        box.SetLabelFreq(frequency);
        box.grab();
    }
}

TEST(RulerBox, KeepsScrollingWhileAGripIsHeldBeyondItsEnd) {
    auto box = std::make_unique<TRulerBox>();
    box->SetScrollRate(10);
    box->SetViewMax(330);
    box->SetGripsPos(0, 100);
    box->show();
    SendMouse(*box, QEvent::MouseButtonPress, {100, 30});
    SendMouse(*box, QEvent::MouseMove, {320, 30});
    EXPECT_EQ(box->ViewPos(), 10);
    // No mouse event comes after the move, so the box has to scroll on by itself, from 10 to 30.
    EXPECT_TRUE(WaitUntil([&] { return box->GripsPos(0) == 330; }));
    EXPECT_EQ(box->ViewPos(), 30);
    // Deletes the box from inside its own handler, so the box must not use its members after that
    // call.
    box->OnRulerPosChange = [&](TCustomControl&, TRulerDir, int, double) { box.reset(); };
    EXPECT_TRUE(WaitUntil([&] { return !box; }));
}
