// Tests the program's window, without a screen.
#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QFile>
#include <QLabel>
#include <QMenu>
#include <QMessageBox>
#include <QMouseEvent>
#include <QTemporaryDir>
#include <QTimer>
#include <QToolButton>

#include "demo/uMain.h"
#include "io/pixolanio.h"
#include "support/test_data.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// Each test starts with a form that shows a red picture of 1200 x 900. Members are destroyed in
// reverse order: the timer goes first, so it can't touch messages any more, and the folder
// outlives the form that opened files in it.
class MainForm : public ::testing::Test {
protected:
    QTemporaryDir folder;
    TForm1 form;
    TPixolanView& view = *form.PixolanView1;
    QStringList messages;

    void SetUp() override {
        // A message box runs its own event loop and holds up the test until it is closed. The
        // timer still fires inside that loop, notes the text and accepts the box; without it a
        // failed OpenFile would wait forever.
        QObject::connect(&fReader, &QTimer::timeout, [this] {
            if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
                messages << box->text();
                box->accept();
            }
        });
        fReader.start(5);
        form.show();
        // The name contains characters that mean markup or a shortcut key to a label, so the
        // status bar has to take care to show it literally.
        ASSERT_TRUE(TPXBitmap(1200, 900, clRed).Write(folder.filePath("<b>x&y.png")));
        ASSERT_TRUE(form.OpenFile(folder.filePath("<b>x&y.png")));
    }

    void ExpectTheFailureWasToldAndThePictureKept() {
        // Stops here if there was no message, as the next line reads the first one.
        ASSERT_EQ(messages.size(), 1);
        EXPECT_TRUE(messages[0].startsWith("The image could not be loaded.\n\n"));
        EXPECT_EQ(form.StatusPanels[1]->text(), "<b>x&y.png");
        EXPECT_EQ(view.PXBitmap()->Width(), 1200);
    }

private:
    QTimer fReader;
};

}

TEST_F(MainForm, FileThatIsNoPicture) {
    QFile file(folder.filePath("text.png"));
    // The form opens the file by name while it is still open here, so the text must be flushed
    // first.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("no picture") && file.flush());
    EXPECT_FALSE(form.OpenFile(file.fileName()));
    ExpectTheFailureWasToldAndThePictureKept();
}

TEST_F(MainForm, MayGoWhileItOpensAPicture) {
    auto* other = new TForm1;
    other->show();
    // The handler deletes the form in the middle of its own OpenFile, which must then return false
    // without using its members again. That is why this form is on the heap.
    other->PixolanView1->OnImageLoaded = [other](auto&&...) { delete other; };
    EXPECT_FALSE(other->OpenFile(folder.filePath("<b>x&y.png")));
}

TEST_F(MainForm, CaptureWithoutAScreen) {
    const QByteArray display = qgetenv("DISPLAY");
    qunsetenv("DISPLAY");
    form.ScreenCapture1->menu()->actions().at(1)->trigger();
    // Put back before anything is checked, for the tests that follow.
    qputenv("DISPLAY", display);
    ExpectTheFailureWasToldAndThePictureKept();
    EXPECT_TRUE(form.isVisible());
}

TEST_F(MainForm, TheTitleNamesACaptureOnlyWhileItIsShown) {
    const QString title = form.windowTitle();
    form.setWindowTitle("Desktop Capture.png");
    ASSERT_TRUE(form.OpenFile(folder.filePath("<b>x&y.png")));
    EXPECT_EQ(form.windowTitle(), title);
}

TEST_F(MainForm, LayersOfAFileGoWhenAPictureIsOpened) {
    view.LayersAdd(pxsEllipse, 10, 10, 50, 50);
    // Layer 0 is the picture itself. It is moved and resized so that the last check can tell
    // whether opening a file resets it.
    view.GetLayer(0).SetBounds(5, 5, 100, 100);
    view.LayersSaveToFile(folder.filePath("stack.qzn"));
    ASSERT_TRUE(form.OpenFile(folder.filePath("stack.qzn")));
    EXPECT_EQ(view.LayersCount(), 2);
    ASSERT_TRUE(form.OpenFile(folder.filePath("<b>x&y.png")));
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_EQ(view.GetLayer(0).LayerRect(), (TRect{0, 0, 1200, 900}));
}

TEST_F(MainForm, ThePagesOfADocumentAreTurnedUntilAPictureIsOpened) {
    ASSERT_TRUE(form.OpenFile(TestData("pdf/sample.pdf")));
    QKeyEvent key(QEvent::KeyPress, Qt::Key_PageDown, {});
    QApplication::sendEvent(&view, &key);
    // Pages count from 0, so this is the second one.
    EXPECT_EQ(view.IO().Params().ImageIndex(), 1);
    const QPoint point(view.XBmp2Scr(60), view.YBmp2Scr(60));
    QMouseEvent move(QEvent::MouseMove, point, point, Qt::NoButton, Qt::NoButton, {});
    QApplication::sendEvent(&view, &move);
    EXPECT_EQ(form.StatusPanels[4]->text(), "Alpha: 255");
    ASSERT_TRUE(form.OpenFile(folder.filePath("<b>x&y.png")));
    EXPECT_FALSE(view.IsPdfViewerEnabled());
    EXPECT_EQ(view.PXBitmap()->Width(), 1200);
}

TEST_F(MainForm, FitBoxShrinksThePictureAndLetsItGo) {
    form.Fit1->click();
    // The exact zoom depends on the size of the view, so only a bound is checked.
    EXPECT_LT(view.Zoom(), 50);
    EXPECT_FALSE(view.CanScroll());
    form.Fit1->click();
    EXPECT_EQ(view.Zoom(), 100);
}

// A picture without an alpha channel is shown as 255; asking for the value must not add a channel
// to it.
TEST_F(MainForm, PointingAtAnOpaquePictureMakesNoAlphaChannel) {
    QMouseEvent move(QEvent::MouseMove, QPoint(50, 50), QPoint(50, 50), Qt::NoButton, Qt::NoButton, {});
    QApplication::sendEvent(&view, &move);
    EXPECT_EQ(form.StatusPanels[4]->text(), "Alpha: 255");
    EXPECT_FALSE(view.PXBitmap()->HasAlphaChannel());
}
