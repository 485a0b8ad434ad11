/*
 * Sends Qt events to controls by hand and checks which handlers are called, in what order and with
 * what values. TRecorder overrides handlers of TCustomControl to write their calls as lines into
 * Log, and TakeLog empties it, so a check sees what came since the last one. SendMouse and
 * SendWheel deliver their event before they return, while posted messages wait for RunEvents.
 * Through OnPaint and OnScroll a test can make the recorder draw, throw or even be destroyed in
 * the middle of an event.
 */
#include "platform/controls/control.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>

#include <QContextMenuEvent>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>
#include <QScrollBar>
#include <QWheelEvent>

#include "platform/controls/application.h"
#include "platform/controls/timer.h"
#include "platform/graphics/bitmap.h"
#include "support/missing_block.h"

using namespace pixolan;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

// Records the events that reach it.
class TRecorder : public TCustomControl {
public:
    std::vector<std::string> Log;
    std::function<void()> OnPaint, OnScroll;

    // The tests count on this size: a border of one pixel leaves 198 by 98.
    TRecorder() { resize(200, 100); }

    std::vector<std::string> TakeLog() { return std::exchange(Log, {}); }

protected:
    void Note(const char* what, std::initializer_list<int> values) {
        std::string text = what;
        for (int value : values)
            text += " " + std::to_string(value);
        Log.push_back(text);
    }
    void WndProc(const TMessage& m) override { Note("message", {int(m.Msg), int(m.WParam), int(m.LParam)}); }
    void Paint() override {
        const TRect clip = Canvas().ClipRect();
        Note("paint", {clip.Left, clip.Top, clip.Right, clip.Bottom});
        if (OnPaint)
            OnPaint();
    }
    void Resized() override { Note("resized", {ClientWidth(), ClientHeight()}); }
    void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override {
        Note(shift.Has(ssDouble) ? "second down" : "down", {button, x, y});
    }
    void MouseUp(TMouseButton button, TShiftState, int x, int y) override { Note("up", {button, x, y}); }
    void DblClick(TMouseButton button, TShiftState, int, int) override { Note("double click", {button}); }
    bool MouseWheel(TShiftState, int delta, TPoint) override {
        Note("wheel", {delta});
        return true;
    }
    bool ContextPopup(TPoint p) override {
        Note("menu", {p.X, p.Y});
        return true;
    }
    void KeyDown(uint16_t& key, uint32_t, TShiftState) override { Note("key down", {key}); }
    void KeyUp(uint16_t& key, uint32_t, TShiftState) override { Note("key up", {key}); }
    void ScrollBarMoved(TScrollBarKind kind, TScrollCode code, int position) override {
        Note("scroll", {kind, code, position});
        CallHandler(OnScroll); // may destroy the control
    }
};

void SendMouse(QWidget& widget, QEvent::Type type, Qt::MouseButton button, Qt::MouseButtons held,
               QPointF at) {
    // held is the state after the event: a press includes its own button, a release doesn't.
    QMouseEvent event(type, at, widget.mapToGlobal(at), button, held, Qt::NoModifier);
    QCoreApplication::sendEvent(&widget, &event);
}

void SendWheel(QWidget& widget, QPoint angle, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
    // The angle is in eighths of a degree, where 120 is one usual notch.
    QWheelEvent event({5, 5}, widget.mapToGlobal(QPointF(5, 5)), {}, angle, Qt::NoButton, modifiers,
                      Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(&widget, &event);
}

QScrollBar* VerticalBar(QWidget& control) {
    for (QScrollBar* bar : control.findChildren<QScrollBar*>())
        if (bar->orientation() == Qt::Vertical)
            return bar;
    return nullptr;
}

void RunEvents() {
    QCoreApplication::sendPostedEvents();
    QCoreApplication::processEvents();
}

}

TEST(Messages, ArriveInOrderAfterTheHandlerAndNotAtAllWhenTheControlIsGone) {
    TRecorder here;
    auto gone = std::make_unique<TRecorder>();
    // The worker gets the numbers of the controls and doesn't touch the controls themselves. It
    // mixes messages to both, so dropping the lost ones must leave the order of the others alone.
    std::thread worker([&, number = here.Number(), lost = gone->Number()] {
        for (int i = 1; i <= 3; ++i) {
            PostControlMessage(lost, {8026, i, 0});
            PostControlMessage(number, {8026, i, i * 10});
        }
    });
    worker.join();
    EXPECT_THAT(here.Log, IsEmpty());
    gone.reset();
    RunEvents();
    EXPECT_THAT(here.Log, ElementsAre("message 8026 1 10", "message 8026 2 20", "message 8026 3 30"));
}

TEST(Exceptions, BecomeTextsAndTheProgramGoesOn) {
    QStringList shown;
    SetExceptionViewer([&](const QString& text) { shown << text; });
    TRecorder control;
    control.OnPaint = [] { throw std::runtime_error("paint fault"); };
    control.show();
    RunEvents();
    TMessageReceiver receiver([](const TMessage&) { throw std::runtime_error("message fault"); });
    PostControlMessage(receiver.Number(), {});
    PostControlMessage(receiver.Number(), {});
    RunEvents();
    // The viewer refers to shown, so it must be replaced before shown ends.
    SetExceptionViewer(nullptr);
    // A second message of the same kind isn't shown while the first can't have been read yet.
    EXPECT_EQ(shown, (QStringList{"paint fault", "message fault"}));
}

TEST(Control, PaintsOnlyWhatIsInvalidAndKeepsWhatWasDrawnInBetween) {
    TRecorder control;
    // The handler fills the whole client area, so what stays red later was kept by the clip and
    // not by the handler.
    control.OnPaint = [&] {
        control.Canvas().Brush().SetColor(clWhite);
        control.Canvas().FillRect(control.ClientRect());
    };
    control.show();
    RunEvents();
    control.TakeLog();

    control.Canvas().Brush().SetColor(clRed);
    control.Canvas().FillRect({10, 10, 60, 60});
    RunEvents();
    EXPECT_THAT(control.TakeLog(), IsEmpty()) << "drawing is no reason to paint";
    EXPECT_EQ(control.grab().toImage().pixelColor(59, 59), QColor(Qt::red));

    // This makes the pixels 0 to 29 invalid, so (29, 29) turns white again and (30, 30) stays red.
    control.InvalidateRect({0, 0, 30, 30});
    control.Repaint();
    EXPECT_THAT(control.TakeLog(), ElementsAre("paint 0 0 30 30"));
    const QImage picture = control.grab().toImage();
    EXPECT_EQ(picture.pixelColor(29, 29), QColor(Qt::white));
    EXPECT_EQ(picture.pixelColor(30, 30), QColor(Qt::red)) << "painting is clipped to what is invalid";
}

TEST(Control, ClientSizeFollowsBorderAndBars) {
    TRecorder control;
    control.show();
    RunEvents();
    control.TakeLog();
    const int bar = control.ScrollBarSize(sbVertical);
    control.SetBorder(true);
    control.ShowScrollBar(sbVertical, true);
    control.ShowScrollBar(sbHorizontal, true);
    // Showing a bar that is already shown changes no size and so adds no line: four calls leave
    // three.
    control.ShowScrollBar(sbHorizontal, true);
    const auto size = [](int width, int height) {
        return "resized " + std::to_string(width) + " " + std::to_string(height);
    };
    EXPECT_THAT(control.TakeLog(),
                ElementsAre(size(198, 98), size(198 - bar, 98), size(198 - bar, 98 - bar)));
    EXPECT_EQ(control.ClientToScreen({0, 0}).X, control.mapToGlobal(QPoint(1, 1)).x());
}

TEST(Control, OnlyTheControlMovesTheThumb) {
    TRecorder control;
    control.show();
    control.ShowScrollBar(sbVertical, true);
    // A page of 10000 in a range up to 65535 leaves 65535 - 10000 + 1 = 55536 as the last
    // position, and 60000 is cut to it.
    control.SetScrollInfo(sbVertical, 65535, 10000, 60000);
    QScrollBar* bar = VerticalBar(control);
    EXPECT_EQ(bar->maximum(), 55536);
    EXPECT_EQ(bar->value(), 55536);
    control.SetScrollPos(sbVertical, 500);
    control.TakeLog();

    // The bar asks for 500 + 10000 = 10500, but the control doesn't follow, so the value stays.
    bar->triggerAction(QAbstractSlider::SliderPageStepAdd);
    EXPECT_EQ(bar->value(), 500);
    bar->setSliderDown(true);
    bar->setSliderPosition(3000);
    EXPECT_EQ(bar->sliderPosition(), 3000) << "a thumb under the hand stays there";
    // Letting go reports the last place, 3000, and then the end of the scrolling. As the control
    // still hasn't moved, the thumb returns to 500.
    bar->setSliderDown(false);
    EXPECT_EQ(bar->value(), 500);
    EXPECT_THAT(control.TakeLog(),
                ElementsAre("scroll 1 3 10500", "scroll 1 5 3000", "scroll 1 4 3000", "scroll 1 8 0"));
}

TEST(Control, MayEndOrFailWhileABarMovesIt) {
    SetExceptionViewer([](const QString&) {});
    const std::pair<const char*, void (*)(QScrollBar&)> actions[] = {
        {"click on an arrow",
         [](QScrollBar& bar) {
             const QPointF arrow(bar.width() / 2.0, bar.height() - 3);
             SendMouse(bar, QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton, arrow);
             SendMouse(bar, QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton, arrow);
         }},
        {"thumb let go",
         [](QScrollBar& bar) {
             // The signals are blocked while the thumb is pulled, so that the handler is first
             // called when it is let go.
             bar.blockSignals(true);
             bar.setSliderDown(true);
             bar.setSliderPosition(50);
             bar.blockSignals(false);
             bar.setSliderDown(false);
         }},
    };
    for (const auto& [name, act] : actions)
        for (const bool ends : {true, false}) {
            SCOPED_TRACE(name);
            auto control = std::make_unique<TRecorder>();
            control->show();
            control->ShowScrollBar(sbVertical, true);
            control->SetScrollInfo(sbVertical, 100, 10, 20);
            const QPointer<QScrollBar> bar = VerticalBar(*control);
            control->OnScroll = [&, ends] {
                if (!ends)
                    throw std::runtime_error("Handler");
                // The bar belongs to the control, but Qt is still in the middle of its member
                // functions. It must outlive the control until Qt has come back.
                control.reset();
                EXPECT_TRUE(bar) << "Qt still works with it";
            };
            // The exception must be caught before it gets into Qt's code, or it would come out
            // here.
            act(*bar);
            EXPECT_EQ(control == nullptr, ends);
            EXPECT_TRUE(!control || bar->sliderPosition() == 20) << "the thumb isn't back";
            // Carries out the deletion that was put off, which an ordinary round of events outside
            // a loop doesn't do. If the control lives, so does its bar.
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
            EXPECT_EQ(bar.isNull(), ends);
        }
    RunEvents();
    SetExceptionViewer({});
}

TEST(Control, MouseEventsComeInTheOrderOfTheLibrary) {
    TRecorder control;
    control.SetBorder(true);
    control.show();
    RunEvents();
    control.TakeLog();

    SendMouse(control, QEvent::MouseButtonPress, Qt::RightButton, Qt::RightButton, {11, 21});
    // The menu event is sent between press and release, yet the handler hears of it after the
    // release. The border takes one pixel, so (11, 21) becomes (10, 20).
    QContextMenuEvent menu(QContextMenuEvent::Mouse, {11, 21}, control.mapToGlobal(QPoint(11, 21)));
    QCoreApplication::sendEvent(&control, &menu);
    SendMouse(control, QEvent::MouseButtonRelease, Qt::RightButton, Qt::NoButton, {11, 21});
    EXPECT_THAT(control.TakeLog(), ElementsAre("down 1 10 20", "up 1 10 20", "menu 10 20"));

    SendMouse(control, QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton, {11, 21});
    EXPECT_TRUE(control.MouseCapture());
    SendMouse(control, QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton, {11, 21});
    EXPECT_FALSE(control.MouseCapture());
    // Qt sends this event in place of the second press. The control makes a MouseDown with
    // ssDouble and then a DblClick of it.
    SendMouse(control, QEvent::MouseButtonDblClick, Qt::LeftButton, Qt::LeftButton, {11, 21});
    SendMouse(control, QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton, {11, 21});
    EXPECT_THAT(control.TakeLog(), ElementsAre("down 0 10 20", "up 0 10 20", "second down 0 10 20",
                                               "double click 0", "up 0 10 20"));
}

TEST(Control, WheelComesInNotchesAlsoWithAlt) {
    TRecorder control;
    SendWheel(control, {0, 120});
    // With Alt, Qt reports the vertical wheel as a horizontal one, so this counts as a notch. The
    // next event, horizontal without Alt, is ignored.
    SendWheel(control, {-120, 0}, Qt::AltModifier);
    SendWheel(control, {120, 0});
    // Small steps add up: after 50, 100 and 150 one notch is out and 30 remain, then 80 and 130
    // give the second.
    for (int i = 0; i < 5; ++i)
        SendWheel(control, {0, 50});
    EXPECT_THAT(control.TakeLog(), ElementsAre("wheel 120", "wheel -120", "wheel 120", "wheel 120"));
}

TEST(Control, RepeatedKeysComeWithoutReleases) {
    TRecorder control;
    const auto send = [&](QEvent::Type type, bool repeat) {
        QKeyEvent event(type, Qt::Key_Right, Qt::NoModifier, QString(), repeat);
        QCoreApplication::sendEvent(&control, &event);
    };
    send(QEvent::KeyPress, false);
    // A held key can send pairs of release and press marked as repeats. The release is dropped, so
    // KeyUp tells of the real end.
    send(QEvent::KeyRelease, true);
    send(QEvent::KeyPress, true);
    send(QEvent::KeyRelease, false);
    EXPECT_THAT(control.TakeLog(), ElementsAre("key down 39", "key down 39", "key up 39"));
}

TEST(Control, DigitsAreThoseOfTheKeyOnEveryKeyboard) {
    // Scan codes 10 to 19 are the digit row from 1 to 9 and 0. There the place decides: ampersand
    // is 1 at code 10 and 7 at code 16. Minus remains minus even at 15, and without a scan code
    // ampersand counts as on an American keyboard.
    const struct {
        int Key;
        quint32 ScanCode;
        int Expected;
    } cases[] = {
        {Qt::Key_0, 19, '0'},
        {Qt::Key_Agrave, 19, '0'}, // French
        {Qt::Key_Ampersand, 10, '1'},
        {Qt::Key_Ampersand, 16, '7'}, // French, American
        {Qt::Key_Minus, 15, VK_OEM_MINUS},
        {Qt::Key_Ampersand, 0, '7'}, // French, sent by a program
    };
    for (const auto& c : cases)
        EXPECT_EQ(VirtualKeyOf(QKeyEvent(QEvent::KeyPress, c.Key, Qt::ControlModifier, c.ScanCode, 0, 0)),
                  c.Expected)
            << c.Key << " " << c.ScanCode;
}

// Qt drops the release while a dialog blocks the window.
TEST(Control, HearsTheEndOfAPressWhoseReleaseNeverCame) {
    TCustomControl control;
    control.resize(50, 50);
    int releases = 0;
    control.OnMouseUp = [&](TMouseButton, TShiftState, int, int) { ++releases; };
    SendMouse(control, QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton, {5, 5});
    // This move still reports the button as held. The next one doesn't, which tells the control
    // that the release was lost; the move after that must not report it again.
    SendMouse(control, QEvent::MouseMove, Qt::NoButton, Qt::LeftButton, {6, 5});
    EXPECT_EQ(releases, 0);
    for (const int x : {7, 8})
        SendMouse(control, QEvent::MouseMove, Qt::NoButton, Qt::NoButton, {double(x), 5});
    EXPECT_EQ(releases, 1);
    EXPECT_FALSE(control.MouseCapture());
}

TEST(Control, SurvivesAHandlerThatDestroysIt) {
    auto* control = new TCustomControl;
    control->OnMouseUp = [&](TMouseButton, TShiftState, int, int) { delete control; };
    control->resize(50, 50);
    SendMouse(*control, QEvent::MouseButtonPress, Qt::RightButton, Qt::RightButton, {5, 5});
    QMouseEvent release(QEvent::MouseButtonRelease, {5, 5}, {5, 5}, Qt::RightButton, Qt::NoButton,
                        Qt::NoModifier);
    // The handler deletes control during this call, so the pointer must not be used afterwards.
    QCoreApplication::sendEvent(control, &release);

    auto timer = std::make_unique<TTimer>();
    timer->SetInterval(1);
    timer->OnTimer = [&] { timer.reset(); };
    timer->SetEnabled(true);
    // The handler destroys the timer and with it the function being run. The loop ends when timer
    // is empty and has no time limit.
    while (timer)
        RunEvents();
}

#ifdef PIXOLAN_MISSING_BLOCK
TEST(Control, SaysThatThereIsNoRoomForItsPicture) {
    TRecorder control;
    const TBitmap picture(200, 100, pf24bit);
    const auto show = [&] { control.CopyFrom(picture, {0, 0, 200, 100}); };
    {
        // While memory exists, there is no room for the picture, 60,000 bytes at three bytes a
        // pixel, and this must arrive as an exception. Afterwards the same call works, so the
        // failure leaves the control usable.
        const TMissingBlock memory(0, 50'000);
        EXPECT_THROW(show(), std::bad_alloc);
    }
    EXPECT_NO_THROW(show());
}
#endif
