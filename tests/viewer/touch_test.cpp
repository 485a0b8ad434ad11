// Tests fingers and pen with artificial events.
#include <QPointingDevice>

#include "processing/pixolanproc.h"
#include "support/view_driver.h"

using namespace pixolan;

namespace {

// Sends artificial touch and tablet events to a view and checks zoom, scrolling, layers and
// selection. Slide plays a whole gesture as begin, update and end through Fingers, while Pen sends
// a single tablet event. The gestures that are enabled decide what a slide does, and one that
// matches none of them acts as the mouse. The clock of the events is shared by the slides of a
// test and only runs forward.
class Touch : public TDrivenView {
protected:
    Touch() { view.Assign(TPXBitmap(1000, 1000, clWhite)); }

    // The fingers rest before they are lifted, so that the movement doesn't go on.
    void Slide(const QList<QPointF>& from, const QList<QPointF>& to) {
        Fingers(QEvent::TouchBegin, QEventPoint::Pressed, from);
        Fingers(QEvent::TouchUpdate, QEventPoint::Updated, to);
        Fingers(QEvent::TouchEnd, QEventPoint::Released, to);
    }
    // The left button is named as the cause of a press or release but not of a move; the buttons
    // held are passed separately.
    void Pen(QEvent::Type type, QPointF at, double pressure, Qt::MouseButtons buttons) {
        QTabletEvent event(type, QPointingDevice::primaryPointingDevice(), at, view.mapToGlobal(at), pressure,
                           0, 0, 0, 0, 0, {}, type == QEvent::TabletMove ? Qt::NoButton : Qt::LeftButton,
                           buttons);
        QApplication::sendEvent(&view, &event);
    }

private:
    void Fingers(QEvent::Type type, QEventPoint::State state, const QList<QPointF>& places) {
        QList<QEventPoint> points;
        // The number of points so far serves as the id, so a finger keeps its id through the three
        // events if the places are in the same order.
        for (const QPointF place : places)
            points << QEventPoint(int(points.size()), state, place, view.mapToGlobal(place));
        QTouchEvent event(type, &fScreen, {}, points);
        // Each event is 200 ms later than the last by its own clock, without real waiting. The end
        // is thus 200 ms after the last movement, at the same place.
        event.setTimestamp(fTime += 200);
        QApplication::sendEvent(&view, &event);
    }

    // Five fingers at most and no buttons.
    QPointingDevice fScreen{"screen",
                            1,
                            QInputDevice::DeviceType::TouchScreen,
                            QPointingDevice::PointerType::Finger,
                            QInputDevice::Capability::Position,
                            5,
                            0};
    quint64 fTime = 0;
};

}

TEST_F(Touch, FingersZoomPanTurnAndMove) {
    view.Gestures.ZoomEnabled = true;
    view.Gestures.SetPanEnabled(true);
    // The finger goes 50 to the left and 30 up, so the view scrolls right by 50 and down by 30.
    Slide({{150, 100}}, {{100, 70}});
    EXPECT_EQ((TPoint{view.ViewX(), view.ViewY()}), (TPoint{50, 30}));
    Slide({{150, 100}, {250, 100}}, {{100, 100}, {300, 100}});
    EXPECT_EQ(view.Zoom(), 200);
    // The distance shrinks from 200 to 102, which would make 102 percent; the zoom settles on 100.
    Slide({{100, 100}, {300, 100}}, {{149, 100}, {251, 100}});
    EXPECT_EQ(view.Zoom(), 100);

    TPXLayer& layer = view.GetLayer(view.LayersAdd(100, 50, px24RGB, 50, 50));
    view.Gestures.LayerRotateEnabled = true;
    view.Gestures.SetLayerMoveEnabled(true);
    // The fingers end 70 apart across and 72 up, about 45.8 degrees, and the layer settles on 45.
    // Their middle stays at 150,100.
    Slide({{100, 100}, {200, 100}}, {{115, 136}, {185, 64}});
    EXPECT_EQ(layer.Rotate(), 45);
    Slide({{100, 100}}, {{140, 120}});
    EXPECT_EQ((TPoint{layer.PosX(), layer.PosY()}), (TPoint{90, 70}));
    view.SetDPI(200, 100); // the pixels are twice as high as wide
    // The 20 pixels down are now 10 rows of the picture, so Y goes from 70 to 80, while X gets the
    // full 40.
    Slide({{100, 100}}, {{140, 120}});
    EXPECT_EQ((TPoint{layer.PosX(), layer.PosY()}), (TPoint{130, 80}));
}

TEST_F(Touch, FingersChangeALayerAsTheMouseDoes) {
    view.Proc().SetUndoLimit(5);
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByUser});
    TPXLayer& layer = view.GetLayer(view.LayersAdd(100, 50, px24RGB, 50, 50));
    // Adding the layer may have been recorded, and the count below must include just the gesture.
    view.Proc().ClearAllUndo();
    view.Gestures.SetLayerMoveEnabled(true);
    std::vector<TPXLayerEvent> heard;
    view.OnLayerNotify = [&](TPixolanView&, int, TPXLayerEvent event) { heard.push_back(event); };
    Slide({{100, 100}}, {{140, 120}});
    // A slide is several events but one change: one notification and one undo step.
    EXPECT_EQ(heard, std::vector{pxlMoved});
    EXPECT_EQ(view.Proc().UndoCount(), 1);
    view.Proc().Undo();
    EXPECT_EQ(layer.PosX(), 50);
    layer.SetLocked(true);
    Slide({{100, 100}}, {{140, 120}});
    EXPECT_EQ(layer.PosX(), 50);
}

TEST_F(Touch, FingerThatMakesNoGestureIsTheMouse) {
    view.Gestures.ZoomEnabled = true;
    view.SetMouseInteractGeneral({miSelect});
    Slide({{20, 30}}, {{120, 80}});
    EXPECT_EQ(view.SelectedRect(), (TPXRectangle{20, 30, 100, 50}));

    view.Gestures.SetPanEnabled(true);
    // Now a gesture takes the slide, so the selection stays. Moving by a single pixel is too
    // little for panning and counts as a click, which removes the selection.
    Slide({{300, 200}}, {{250, 200}});
    EXPECT_TRUE(view.Selected());
    Slide({{300, 200}}, {{301, 200}});
    EXPECT_FALSE(view.Selected());
}

TEST_F(Touch, PenTellsWhatIsNew) {
    std::vector<TPXPointerEventType> told;
    view.OnPointer = [&](TPixolanView&, TPXPointerEventType type, auto...) { told.push_back(type); };
    Pen(QEvent::TabletMove, {5, 5}, 0, {});
    Pen(QEvent::TabletMove, {5, 5}, 0, {});
    Pen(QEvent::TabletPress, {5, 5}, 0.5, Qt::LeftButton);
    Pen(QEvent::TabletMove, {6, 5}, 0.5, Qt::LeftButton);
    Pen(QEvent::TabletMove, {6, 5}, 0.5, Qt::LeftButton);
    Pen(QEvent::TabletRelease, {6, 5}, 0.1, {});
    // Six events make four calls: the second hover and the second move repeat place and pressure,
    // so they aren't told.
    EXPECT_EQ(told, (std::vector{pxpeHover, pxpeDown, pxpeMove, pxpeUp}));
}
