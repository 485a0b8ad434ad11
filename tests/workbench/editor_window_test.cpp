// Tests the workbench as a user would operate it, without a screen.
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <set>

#include <QAbstractButton>
#include <QAbstractEventDispatcher>
#include <QClipboard>
#include <QComboBox>
#include <QDir>
#include <QDockWidget>
#include <QDoubleSpinBox>
#include <QDropEvent>
#include <QLineEdit>
#include <QMenuBar>
#include <QMessageBox>
#include <QMimeData>
#include <QProcess>
#include <QProgressDialog>
#include <QPushButton>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QShortcut>
#include <QSlider>
#include <QStatusBar>
#include <QTemporaryDir>
#include <QTextEdit>
#include <QThread>
#include <QTimer>
#include <QToolBar>
#include <QWheelEvent>

#include "actions/menus/layout_table.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxActionsMulti.h"
#include "actions/pxxToolbars.h"
#include "bitmap/lists/multi_bitmap.h"
#include "bitmap/shapes/shapes.h"
#include "codecs/failure_reasons.h"
#include "dialogs/hand.h"
#include "dialogs/printing/list_forms.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/clipboard_files.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/pxxRichEdit.h"
#include "params/io_params.h"
#include "pdf/pdf_viewer.h"
#include "processing/filters/convolution.h"
#include "support/printed_pages.h"
#include "support/read_file.h"
#include "support/test_data.h"
#include "support/typed_password.h"
#include "support/view_driver.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/crop_tool.h"
#include "viewer/tools/overlay_buttons.h"
#include "workbench/editor_window.h"

using namespace pixolan;

namespace {

TPXRichEdit* NoteIn(const QWidget& window) {
    for (QWidget* child : window.findChildren<QWidget*>())
        if (auto* note = dynamic_cast<TPXRichEdit*>(child))
            return note;
    return nullptr;
}

class EditorWindow : public ::testing::Test {
protected:
    const QTemporaryDir folder;
    TEditorWindow window;
    TPixolanView& view = window.View();
    THand hand{view};

    void SetUp() override {
        window.setWindowState({});
        window.resize(1400, 1000);
        window.show();
        Put("1.png", clRed);
        Put("2.png", clLime);
        window.GoTo(folder.filePath("1.png"));
        view.setFocus();
        Rest();
        // A slow load has shown its progress in a window. Without a screen, the focus doesn't return from
        // there by itself.
        window.activateWindow();
        Rest();
    }
    void Put(const QString& name, TColor color) {
        ASSERT_TRUE(TPXBitmap(3000, 2000, color).Write(folder.filePath(name)));
    }
    // Returns when the program waits for events.
    static void Rest() {
        QEventLoop loop;
        QTimer::singleShot(10, &loop, [&] {
            QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock,
                             &loop, &QEventLoop::quit, Qt::QueuedConnection);
        });
        loop.exec();
    }
    // Waits until this is true and the program waits for events.
    static bool RestUntil(const std::function<bool()>& isTrue) {
        return WaitUntil([&] {
            Rest();
            return isTrue();
        });
    }
    bool BecomesShown(TRGB color) {
        return RestUntil([&] { return Shown() == color; });
    }
    QWidget* OpenMenuInFolder(const QString& name) {
        TPixolanFolderMView& files = window.Folder();
        const TRect cell = files.ImageRect(files.FilenameToIndex(folder.filePath(name)));
        THand(files).Click({(cell.Left + cell.Right) / 2, (cell.Top + cell.Bottom) / 2}, Qt::RightButton);
        Rest();
        return QApplication::activePopupWidget();
    }
    TRGB Shown() { return view.PXBitmap()->Pixels(0, 0); }
    QString Notice() {
        for (const QLabel* label : view.findChildren<QLabel*>())
            if (label->isVisible())
                return label->text();
        return {};
    }
    TPoint PointAt(TPoint client) { return {view.XScr2Bmp(client.X), view.YScr2Bmp(client.Y)}; }
    void TurnWheel(TPoint at, int notches) {
        QWheelEvent event(QPointF(at.X, at.Y), view.mapToGlobal(QPointF(at.X, at.Y)), {}, {0, 120 * notches},
                          Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
        QApplication::sendEvent(&view, &event);
    }
};

}

TEST_F(EditorWindow, TheMouseLooksCloselyAtAPhotograph) {
    const TPoint place{view.ClientWidth() / 3, view.ClientHeight() / 3};
    const double fitted = view.Zoom();
    TPoint pointed;
    for (int notch = 0; notch < 16; ++notch) {
        if (notch == 8) // now the photograph is larger than the window
            pointed = PointAt(place);
        TurnWheel(place, 1);
    }
    EXPECT_GT(view.Zoom(), 2 * fitted);
    EXPECT_NEAR(PointAt(place).X, pointed.X, 8);
    EXPECT_NEAR(PointAt(place).Y, pointed.Y, 8);

    const TPoint before{view.ViewX(), view.ViewY()};
    hand.Drag({{200, 200}, {150, 160}});
    EXPECT_EQ(view.ViewX(), before.X + 50);
    EXPECT_EQ(view.ViewY(), before.Y + 40);
    view.SetMouseInteractGeneral({miBrushTool});
    hand.Press({150, 160}, Qt::MiddleButton);
    hand.Move({200, 200});
    hand.Release({200, 200}, Qt::MiddleButton);
    EXPECT_EQ(view.ViewX(), before.X);
    EXPECT_EQ(view.ViewY(), before.Y);
    hand.Key(Qt::Key_Escape);
    const double zoomed = view.Zoom();
    TurnWheel(place, -1);
    EXPECT_LT(view.Zoom(), zoomed);
    for (const double expected : {fitted, 100.0, fitted}) {
        hand.DoubleClick(place);
        Rest();
        EXPECT_EQ(view.Zoom(), expected);
    }
    EXPECT_FALSE(view.Modified());
}

TEST_F(EditorWindow, APictureKeepsRoomInASmallerWindow) {
    const int before = view.width();
    window.resize(600, 1000);
    Rest();
    EXPECT_GT(view.width(), 600 / 3);
    window.resize(1400, 1000);
    Rest();
    EXPECT_EQ(view.width(), before);
    window.resize(480, 1000);
    Rest();
    EXPECT_GT(view.width(), 480 / 4);
}

TEST_F(EditorWindow, WhoHasSelectedTextOnAPageMovesTheNextPhotographByHand) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("book.pdf"));
    window.GoTo(folder.filePath("book.pdf"));
    view.SetMouseInteractGeneral({miPdfSelectText, miPdfSelectRgn});
    Rest();
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miPdfSelectText));
    EXPECT_EQ(view.ButtonParams().ButtonState(pxbtPrevious), TButtonState::Hidden) << "on the first page";
    EXPECT_EQ(view.ButtonParams().ButtonState(pxbtNext), TButtonState::Enabled);
    window.GoTo(folder.filePath("2.png"));
    Rest();
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miScroll));
}

TEST_F(EditorWindow, ADamagedFileIsNeverShownAsAnotherOne) {
    QFile(folder.filePath("damaged.jpg")).open(QIODevice::WriteOnly);
    window.GoTo(folder.filePath("damaged.jpg"));
    Rest();
    EXPECT_TRUE(view.IsEmpty());
    EXPECT_TRUE(window.windowTitle().startsWith("damaged.jpg - ")) << window.windowTitle().toStdString();
    EXPECT_TRUE(Notice().startsWith("damaged.jpg can't be opened.\n\n")) << Notice().toStdString();
    EXPECT_TRUE(Notice().endsWith("The file is empty")) << Notice().toStdString();
    EXPECT_FALSE(view.Modified());

    // A medical report is a valid file, but has no picture.
    TPixolanIO report;
    report.PXBitmap()->Allocate(1, 1, clRed);
    report.Params().DICOM_ContainsImage = false;
    report.SaveToFile(folder.filePath("report.dcm"), 0);
    EXPECT_FALSE(window.Open(folder.filePath("report.dcm")));
    EXPECT_TRUE(Notice().endsWith("There is no picture in the file")) << Notice().toStdString();

    // If half of a photograph is missing, the user is told that the file is damaged.
    Put("half.jpg", clRed);
    QFile half(folder.filePath("half.jpg"));
    half.resize(half.size() / 2);
    EXPECT_TRUE(window.Open(half.fileName()));
    EXPECT_TRUE(window.statusBar()->currentMessage().startsWith("half.jpg: The data is damaged"))
        << window.statusBar()->currentMessage().toStdString();
    ASSERT_TRUE(QDir(folder.path()).mkdir("aside"));
    window.Folder().RefreshFileList();
    window.Folder().SetSelectedImage(0);
    window.Folder().OnImageSelect(window.Folder(), 0);
    EXPECT_TRUE(WaitUntil([&] { return view.IsEmpty(); }));
    EXPECT_EQ(window.statusBar()->currentMessage(), "") << "a folder isn't damaged";

    window.GoTo(folder.filePath("2.png"));
    EXPECT_TRUE(WaitUntil([&] { return Notice().isEmpty(); }));
    EXPECT_EQ(Shown(), TRGB{.g = 255});

    // If the file that is shown has been damaged meanwhile, its picture stays.
    QFile(folder.filePath("2.png")).resize(20);
    EXPECT_FALSE(window.Open(folder.filePath("2.png")));
    EXPECT_EQ(Shown(), TRGB{.g = 255});

    // After the damaged file has been moved away, the next one is shown.
    window.GoTo(folder.filePath("damaged.jpg"));
    Rest();
    EXPECT_TRUE(window.Folder().MoveSelectedFilesToFolder(folder.filePath("aside")));
    EXPECT_TRUE(WaitUntil([&] { return view.IO().Params().Filename == half.fileName(); }));
}

TEST_F(EditorWindow, ADamagedPageIsSteppedOver) {
    constexpr int width = 0x1234;
    TPXMultiBitmap pages;
    for (const int size : {300, width, 300})
        pages.AppendImage(TPXBitmap(size, 10, clBlue));
    const QString fileName = folder.filePath("pages.tif");
    ASSERT_TRUE(pages.Write(fileName, ioTIFF));
    QByteArray bytes = ReadFile(fileName);
    bytes.replace(QByteArray("\x34\x12\0\0", 4), QByteArray(4, '\0'));
    QFile file(fileName);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size());
    file.close();
    ASSERT_TRUE(window.Open(fileName));
    for (const char* state : {"300 x 10 pixels, 2 of 3 can't be opened", "300 x 10 pixels, 3 of 3"}) {
        hand.Key(Qt::Key_PageDown);
        Rest();
        const QList<QLabel*> labels = window.statusBar()->findChildren<QLabel*>();
        EXPECT_TRUE(std::ranges::any_of(labels, [&](QLabel* label) { return label->text() == state; }))
            << state;
    }
}

TEST_F(EditorWindow, LongWorkShowsItselfAndCanBeCalledOff) {
    for (int figure = 0; figure < 3; ++figure)
        view.LayersAdd(pxsEllipse, TRect{100, 100, 900, 700}, clLime, 1, clBlue);
    view.SetLayersCurrent(0);
    view.SetModified(false);
    bool isFirst = false, callsOff = false;
    int seen = 0;
    view.SetOnProgress([&, show = view.OnProgress()](void* worker, int percent) {
        show(worker, percent);
        if (std::exchange(isFirst, false))
            QThread::msleep(1100);
    });
    const auto pressTurn = [&] { // before the progress appears
        for (QAction* command : window.findChildren<QAction*>())
            if (QShortcutEvent key(QKeySequence("Ctrl+L"), 0); command->shortcut() == key.key())
                QCoreApplication::sendEvent(command, &key);
    };
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        if (auto* error = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
            ADD_FAILURE() << error->text().toStdString();
            error->reject();
        }
        auto* progress = qobject_cast<QProgressDialog*>(QApplication::activeModalWidget());
        if (!progress || ++seen > 1)
            return;
        EXPECT_FALSE(window.close());
        EXPECT_FALSE(window.Open(folder.filePath("2.png"))) << "as a dropped file does";
        pressTurn();
        if (callsOff)
            progress->cancel();
    });
    user.start(0);
    const TPXBitmap before(*view.PXBitmap());
    const auto run = [&](TBasePixolanViewAction&& command) {
        isFirst = true;
        seen = 0;
        command.SetPixolanView(&view);
        EXPECT_TRUE(command.Execute());
        EXPECT_GT(seen, 0);
        Rest();
        EXPECT_FALSE(QApplication::activeModalWidget());
        EXPECT_EQ(view.Modified(), !callsOff);
        EXPECT_EQ(view.PXBitmap()->Equals(before), callsOff);
        EXPECT_EQ(view.Proc().CanUndo(), !callsOff);
    };
    callsOff = true;
    run(TPixolanViewLayersMergeAll());
    view.LayersSelectAll(true);
    run(TPixolanViewLayersMerge());
    EXPECT_EQ(view.LayersCount(), 4);
    run(TPixolanViewNegative());
    callsOff = false;
    run(TPixolanViewNegative());

    int saves = 0;
    view.OnIONotify = [&, told = view.OnIONotify](TPixolanIO& io, TPXIOWorkType event) {
        told(io, event);
        if (event == pxftBeforeSave && ++saves)
            pressTurn();
    };
    EXPECT_TRUE(SavePicture(view, folder.filePath("3.png")));
    EXPECT_GT(saves, 0);
    EXPECT_GT(view.PXBitmap()->Width(), view.PXBitmap()->Height());
}

TEST_F(EditorWindow, NoWindowThatComesUpLeavesTheSliderForPagesPressed) {
    QFile::copy(TestData("tiff/multipage.tif"), folder.filePath("pages.tif"));
    window.GoTo(folder.filePath("pages.tif"));
    Rest();
    auto& pages = *window.statusBar()->findChild<QSlider*>();
    THand(pages).Press({5, pages.height() / 2});
    ASSERT_TRUE(pages.isSliderDown());
    QMessageBox question(&window);
    question.open(); // the question gets the release of the button
    EXPECT_FALSE(pages.isSliderDown());
    question.reject();

    // The slider must also keep the keyboard focus if the question appears while a third window is active.
    window.activateWindow();
    pages.setFocus();
    QDialog other;
    other.show();
    other.activateWindow();
    Rest();
    ASSERT_FALSE(pages.hasFocus());
    question.open();
    question.reject();
    EXPECT_EQ(window.focusWidget(), &pages);
}

TEST_F(EditorWindow, PageDownGoesOnAlsoOnTheSliderForPages) {
    QFile::copy(TestData("tiff/multipage.tif"), folder.filePath("pages.tif"));
    window.GoTo(folder.filePath("pages.tif"));
    Rest();
    const auto keys = window.statusBar()->findChild<QSlider*>()->findChildren<QShortcut*>();
    for (const auto& [key, page] : {std::pair(Qt::Key_PageDown, 1), {Qt::Key_PageUp, 0}}) {
        emit(*std::ranges::find(keys, QKeySequence(key), &QShortcut::key))->activated();
        Rest();
        EXPECT_EQ(view.IO().Params().ImageIndex(), page);
    }
    // The window may show its state between two quick steps.
    auto& pages = *window.statusBar()->findChild<QSlider*>();
    for (int step = 0; step < 2; ++step) {
        pages.triggerAction(QSlider::SliderSingleStepAdd);
        emit QAbstractEventDispatcher::instance()->aboutToBlock();
    }
    Rest();
    EXPECT_EQ(view.IO().Params().ImageIndex(), 2);
}

TEST_F(EditorWindow, NoPageIsDeletedWithoutAQuestion) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("book.pdf"));
    window.GoTo(folder.filePath("book.pdf"));
    const int pages = view.PdfViewer().PageCount();
    for (const auto answer : {QMessageBox::No, QMessageBox::Yes}) {
        QTimer::singleShot(0, &window, [&] {
            auto* question = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            ASSERT_TRUE(question);
            question->button(answer)->click();
        });
        TPXPdfViewerDeletePage command;
        command.SetPixolanView(&view);
        command.Execute();
        EXPECT_EQ(view.PdfViewer().PageCount(), answer == QMessageBox::Yes ? pages - 1 : pages);
    }
    view.PdfViewer().SetEnabled(false);
}

TEST_F(EditorWindow, TheUsualKeySavesPicturesAndDocumentsUnderAnotherName) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("book.pdf"));
    for (const char* name : {"2.png", "book.pdf"}) {
        window.GoTo(folder.filePath(name));
        const hand::TInDialog<QDialog> question([](QDialog&) {});
        const QList<QAction*> commands = window.actions();
        (*std::ranges::find(commands, QKeySequence("Ctrl+Shift+S"), &QAction::shortcut))->trigger();
        EXPECT_EQ(question.Count, 1) << name;
    }
    view.PdfViewer().SetEnabled(false);
}

TEST_F(EditorWindow, WhoCallsOffThePasswordMayChooseTheDocumentAgain) {
    QFile::copy(TestData("pdf/protected.pdf"), folder.filePath("book.pdf"));
    window.Folder().RefreshFileList();
    TPixolanFolderMView& files = window.Folder();
    ASSERT_TRUE(WaitUntil([&] { return files.ImageCount() == 3; }));
    const auto buttons = [&] { return window.findChild<QToolBar*>()->actions().size(); };
    const auto before = buttons();
    int asked = 0;
    const TTypedPassword user([&] {
        const int wait = 3 * PXGlobalSettings().ProcessingDelayInterval();
        QEventLoop loop;
        QTimer::singleShot(wait, &loop, &QEventLoop::quit);
        loop.exec();
        EXPECT_EQ(buttons(), before) << "nobody knows yet what comes";
        return ++asked == 2 ? "sesame" : "";
    });
    const TRect cell = files.ImageRect(files.FilenameToIndex(folder.filePath("book.pdf")));
    const TPoint middle{(cell.Left + cell.Right) / 2, (cell.Top + cell.Bottom) / 2};
    THand(files).Click(middle);
    EXPECT_TRUE(WaitUntil([&] { return Notice().endsWith("needs a password"); })) << Notice().toStdString();
    THand(files).Click(middle);
    EXPECT_TRUE(WaitUntil([&] { return view.IsPdfViewerEnabled() && Notice().isEmpty(); }));
    EXPECT_EQ(asked, 2);
}

// A user with only the mouse can't press Enter.
TEST_F(EditorWindow, APictureIsCroppedWithTheMouseAlone) {
    for (const bool byButton : {false, true}) {
        const int width = view.PXBitmap()->Width();
        view.SetMouseInteractGeneral({miCropTool});
        TPixolanViewCrop button;
        button.SetPixolanView(&view);
        EXPECT_FALSE(button.Execute());
        const TPoint middle{view.ClientWidth() / 2, view.ClientHeight() / 2};
        hand.Drag({{middle.X - 100, middle.Y - 80}, {middle.X + 100, middle.Y + 80}});
        Rest();
        QStringList told;
        for (const QLabel* label : window.statusBar()->findChildren<QLabel*>())
            told += label->text();
        if (byButton)
            EXPECT_TRUE(button.Execute());
        else
            hand.DoubleClick(middle);
        EXPECT_LT(view.PXBitmap()->Width(), width / 2);
        EXPECT_TRUE(told.join('|').contains(
            QString("%1 x %2 selected").arg(view.PXBitmap()->Width()).arg(view.PXBitmap()->Height())));
        Rest();
        EXPECT_TRUE(view.MouseInteractGeneral().Has(miScroll));
    }
}

TEST_F(EditorWindow, ShiftKeepsTheProportionsOfFiguresAndFrames) {
    hand.held = Qt::ShiftModifier;
    TPixolanViewMouseCreateShapeLayers shapes;
    shapes.SetPixolanView(&view);
    shapes.Execute();
    hand.Drag({{200, 200}, {300, 400}});
    ASSERT_EQ(view.LayersCount(), 2);
    EXPECT_EQ(view.GetLayer(1).Width(), view.GetLayer(1).Height());
    view.SetLayersCurrentEx(0, true, true, true);
    view.SetMouseInteractLayers({});
    view.SetMouseInteractGeneral({miCropTool});
    hand.Drag({{200, 200}, {300, 400}});
    const TRect frame = view.CropTool().GetBitmapPolygon();
    EXPECT_NEAR((frame.Width() + 1.0) / (frame.Height() + 1), 3000.0 / 2000, 0.02);
}

TEST_F(EditorWindow, AClickBeginsATextAndTheNextOneEndsIt) {
    TPixolanViewMouseCreateTextLayers tool;
    tool.SetPixolanView(&view);
    tool.Execute();
    const TPoint place{300, 200}, pointed = PointAt(place);
    hand.Click(place);
    ASSERT_EQ(view.TextEditingLayer(), 1);
    EXPECT_NEAR(view.GetLayer(1).PosX(), pointed.X, 8);
    EXPECT_NEAR(view.GetLayer(1).PosY(), pointed.Y, 8);
    hand.Key(Qt::Key_A, "A", view.LayersTextEditor());
    hand.Drag({{500, 400}, {507, 405}}); // a hand moves a little as it clicks
    EXPECT_EQ(view.TextEditingLayer(), -1);
    EXPECT_EQ(view.LayersCount(), 2);

    // A click on a text edits that text.
    hand.Click({305, 205});
    Rest();
    EXPECT_EQ(view.TextEditingLayer(), 1);
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_EQ(view.LayersCount(), 2);

    // When all its words are deleted, the text is removed. One undo brings it back with its words.
    hand.Click({305, 205});
    Rest();
    hand.Key(Qt::Key_Backspace, {}, view.LayersTextEditor());
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_EQ(view.LayersCount(), 1);
    view.Proc().Undo();
    ASSERT_EQ(view.LayersCount(), 2);
    EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(1)).Text(), "A");

    // A new text without words is removed without a trace.
    const int steps = view.Proc().UndoCount();
    hand.Click({300, 600});
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_EQ(view.LayersCount(), 2);
    EXPECT_EQ(view.Proc().UndoCount(), steps);

    // Escape ends editing and keeps the words. After that, commands such as turning apply to the picture.
    hand.Click({300, 600});
    hand.Key(Qt::Key_B, "B", view.LayersTextEditor());
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_EQ(view.TextEditingLayer(), -1);
    EXPECT_EQ(view.LayersCount(), 3);
    view.Proc().Undo();
    EXPECT_EQ(view.LayersCount(), 2) << "not only its words go";
    view.Proc().Redo();
    EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(2)).Text(), "B");
    hand.Click({305, 605});
    Rest();
    EXPECT_EQ(view.TextEditingLayer(), 2);
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    TPixolanViewRotateLeft turn;
    turn.SetPixolanView(&view);
    EXPECT_TRUE(turn.Execute());
    EXPECT_EQ(view.GetLayer(0).Width(), 2000);
    // Commands may also apply to a pasted picture that is selected together with the text.
    TPXBitmap black(100, 100, clBlack);
    const int pasted = view.LayersAdd(black);
    view.SetLayersSelectedList({1, pasted});
    view.SetLayersCurrent(1);
    TPixolanViewNegative negative;
    negative.SetPixolanView(&view);
    EXPECT_TRUE(negative.Execute());
    EXPECT_EQ(view.LayersCurrent(), pasted);
    EXPECT_EQ(Shown(), (TRGB{255, 255, 255}));
    // The user can't paint on a text that undo has selected again.
    view.SetMouseInteractGeneral({miBrushTool});
    view.SetLayersCurrentEx(1, false, /*deselectOthers=*/true, true);
    Rest();
    EXPECT_EQ(view.LayersCurrent(), 0);
    view.SetLayersCurrent(1);
    hand.Key(Qt::Key_Escape);
    EXPECT_TRUE(view.MouseInteractLayers().IsEmpty());
    EXPECT_EQ(view.LayersCurrent(), 0);
}

TEST_F(EditorWindow, AWordBeginsWhereOneClicksAlsoNearTheEdge) {
    view.SetMouseInteractLayers({mlCreateTextLayers});
    for (const TPoint pixel : {TPoint{1000, 300}, {1900, 600}, {2600, 900}, {2850, 1850}}) {
        SCOPED_TRACE(pixel.X);
        hand.Click({view.XBmp2Scr(pixel.X), view.YBmp2Scr(pixel.Y)});
        ASSERT_GT(view.TextEditingLayer(), 0);
        TPXLayer& text = view.GetLayer(view.TextEditingLayer());
        hand.Key(Qt::Key_A, "A", view.LayersTextEditor());
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        const TRect words = SeenRect(text), picture = view.GetLayer(0).LayerRect();
        EXPECT_NEAR(words.Left, pixel.X, 20);
        EXPECT_NEAR(words.Top, std::min(pixel.Y, 2000 - 180), 60);
        EXPECT_EQ(Intersection(words, picture), words);
        EXPECT_LE(text.LayerRect().Right, picture.Right) << "its handles can be reached";
    }
}

TEST_F(EditorWindow, ADrawingWithoutAPictureGetsTextsByAClick) {
    view.ResetState();
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Click({300, 200});
    EXPECT_EQ(view.TextEditingLayer(), 1);
}

TEST_F(EditorWindow, NoLineIsLongerThanASmallPicture) {
    view.Assign(TPXBitmap(100, 100, clWhite));
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Click({view.XBmp2Scr(10), view.YBmp2Scr(10)});
    ASSERT_GT(view.TextEditingLayer(), 0);
    TPXLayer& text = view.GetLayer(view.TextEditingLayer());
    for (const QChar letter : QString("Pier seven of the harbour"))
        hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_LE(text.LayerRect().Right, 100);
    EXPECT_LE(text.LayerRect().Bottom, 100);
}

TEST_F(EditorWindow, ACaptionAtTheEdgeGoesOnInWholeWordsAndInSight) {
    const TRect picture = view.GetLayer(0).LayerRect();
    const auto type = [&](const QString& words) {
        for (const QChar letter : words)
            hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
    };
    const auto expectWhole = [&](TPXTextLayer& text, const QString& lines) {
        EXPECT_EQ(text.ShownLines().Text.remove(u'\r'), lines);
        EXPECT_EQ(Intersection(text.LayerRect(), picture), text.LayerRect()) << "with its handles";
    };
    const auto write = [&](TPoint pixel) {
        view.SetMouseInteractLayers({mlCreateTextLayers});
        hand.Click({view.XBmp2Scr(pixel.X), view.YBmp2Scr(pixel.Y)});
        ASSERT_GT(view.TextEditingLayer(), 0);
        auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(view.TextEditingLayer()));
        type("Pier");
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        expectWhole(text, "Pier");
        const TRect first = text.LayerRect();

        text.ActivateEditor();
        type(" seven of Copenhagen");
        expectWhole(text, "Pier seven of\nCopenhagen");
        hand.held = Qt::ShiftModifier;
        hand.Key(Qt::Key_Return, "\r", view.LayersTextEditor());
        hand.held = {};
        expectWhole(text, "Pier seven of\nCopenhagen\n");
        const TRect written = text.LayerRect();
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        EXPECT_EQ(text.LayerRect(), written);
        view.Proc().Undo();
        EXPECT_EQ(view.GetLayer(1).LayerRect(), first);
    };
    for (const bool formatted : {true, false}) {
        PXGlobalSettings().SetDefaultLayerEnableFormatting(formatted);
        for (const TPoint pixel : {TPoint{300, 300}, {1900, 600}, {2700, 900}, {2850, 1950}, {300, 1950}}) {
            SCOPED_TRACE(testing::Message() << formatted << ": " << pixel.X << ", " << pixel.Y);
            write(pixel);
            auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(1));
            const int letters = SeenRect(text).Height();
            text.Font()->SetHeight(text.Font()->Height() * 2);
            if (formatted)
                text.SetRichText(R"({\rtf1\fs400 Pier})");
            view.DoLayerNotify(1, pxlEditedProps);
            expectWhole(text, "Pier");
            EXPECT_GT(SeenRect(text).Height(), letters * 3 / 2);
            view.LayersRemove(1);
        }
    }
}

TEST_F(EditorWindow, ATextThatIsMadeNarrowerOrLowerKeepsItsLastLines) {
    const int index = view.LayersAdd(pxlkText, 100, 100, 900, 200);
    auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(index));
    text.SetEnableFormatting(true);
    text.SetRichText(R"({\rtf1\fs120 one two three four five six seven eight nine ten})");
    for (const TSize box : {TSize{400, 200}, TSize{600, 20}}) {
        text.SetBounds(100, 100, box.Width, box.Height);
        view.DoLayerNotify(index, pxlResized);
        EXPECT_EQ(text.Width(), box.Width);
        EXPECT_GE(text.Height(), text.SizeOfText(/*lengthenOnly=*/true).Height);
        EXPECT_GT(text.Height(), 200);
    }
}

TEST_F(EditorWindow, LargerLettersLeaveTheWordsOfACaptionWhole) {
    const TRect picture = view.GetLayer(0).LayerRect();
    const auto enlargeInEditor = [&](TPXTextLayer& text, double factor) {
        text.ActivateEditor();
        auto& editor = dynamic_cast<TPXRichEdit&>(*view.LayersTextEditor());
        editor.SelectAll();
        editor.SelAttributes().SetSize(int(editor.SelAttributes().Size() * factor));
        view.FinishEditing();
    };
    const auto enlargeInProperties = [&](TPXTextLayer& text, double factor) {
        text.Font()->SetHeight(int(text.Font()->Height() * factor));
        view.DoLayerNotify(1, pxlEditedProps);
    };
    for (const bool formatted : {true, false}) {
        PXGlobalSettings().SetDefaultLayerEnableFormatting(formatted);
        const std::function<void(TPXTextLayer&, double)> enlarge =
            formatted ? std::function(enlargeInEditor) : enlargeInProperties;
        for (const TPoint pixel : {TPoint{300, 300}, {2700, 900}, {2850, 1950}})
            for (const double degrees : {0, 90}) {
                SCOPED_TRACE(testing::Message() << formatted << ": " << pixel.X << ", by " << degrees);
                view.SetMouseInteractLayers({mlCreateTextLayers});
                hand.Click({view.XBmp2Scr(pixel.X), view.YBmp2Scr(pixel.Y)});
                ASSERT_EQ(view.TextEditingLayer(), 1);
                for (const QChar letter : QString("Copenhagen"))
                    hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
                hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
                auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(1));
                text.SetRotate(degrees);
                view.DoLayerNotify(1, pxlRotated);
                const auto line = [&] {
                    return degrees == 0 ? SeenRect(text).Width() : SeenRect(text).Height();
                };
                const int before = line();
                for (const double factor : {2.0, 1.2, 0.5}) {
                    const int last = line();
                    enlarge(text, factor);
                    EXPECT_NEAR(line(), last * factor, last * factor / 20);
                    EXPECT_TRUE(degrees != 0 || Intersection(text.LayerRect(), picture) == text.LayerRect());
                }
                EXPECT_GT(line(), before);
                view.LayersRemove(1);
            }
    }
}

TEST_F(EditorWindow, APictureThatWasCopiedAsAFileIsPastedUponTheOpenOne) {
    const auto paste = [&](const QStringList& files) {
        CopyFilesToClipboard(files);
        TPixolanViewPasteFromClipboard command;
        command.SetPixolanView(&view);
        command.Execute();
        return view.LayersCount();
    };
    EXPECT_EQ(paste({folder.path()}), 1);
    EXPECT_EQ(paste({folder.filePath("1.png"), folder.filePath("2.png")}), 1);
    view.Select(100, 100, 200, 200); // only pixels from the clipboard are fitted into a selection
    ASSERT_EQ(paste({folder.filePath("2.png")}), 2);
    EXPECT_FALSE(view.Selected());
    EXPECT_EQ(view.GetLayer(1).Bitmap()->Pixels(0, 0).g, 255);
    view.Proc().Undo();
    EXPECT_EQ(view.LayersCount(), 1);
}

TEST_F(EditorWindow, APastedPictureIsNoLargerThanTheOpenOne) {
    TPXBitmap large(6000, 3000, clBlue);
    ASSERT_TRUE(large.Write(folder.filePath("large.png")));
    for (const bool asFile : {false, true}) {
        if (asFile)
            CopyFilesToClipboard({folder.filePath("large.png")});
        else
            large.CopyToClipboard(true, true, 96, 96);
        TPixolanViewPasteFromClipboard paste;
        paste.SetPixolanView(&view);
        paste.Execute();
        ASSERT_EQ(view.LayersCount(), 2);
        EXPECT_EQ(view.GetLayer(1).LayerRect(), (TRect{0, 0, 3000, 1500}));
        view.Proc().Undo();
        EXPECT_EQ(view.LayersCount(), 1);
    }
}

TEST_F(EditorWindow, WordsThatWereCopiedArePastedAsATextThatCanBeMoved) {
    for (const auto& [type, data] : {std::pair("text/plain", "Words"), {"text/rtf", "{\\rtf1 Words}"}}) {
        view.Select(100, 100, 200, 200);
        auto* copied = new QMimeData;
        copied->setData(type, data);
        QGuiApplication::clipboard()->setMimeData(copied);
        TPixolanViewPasteFromClipboard command;
        command.SetPixolanView(&view);
        command.Execute();
        ASSERT_EQ(view.TextEditingLayer(), view.LayersCount() - 1) << type;
        EXPECT_FALSE(view.Selected());
        EXPECT_TRUE(view.MouseInteractLayers().Has(mlMoveLayers));
        view.FinishEditing();
    }
}

TEST_F(EditorWindow, WhatIsPastedWhileZoomedInLiesInSight) {
    const std::function<void()> copies[] = {
        [&] { TPXBitmap(60, 40, clBlue).CopyToClipboard(true, true, 96, 96); },
        [&] { QGuiApplication::clipboard()->setText("Words"); },
        [&] {
            ASSERT_TRUE(TPXBitmap(60, 40, clBlue).Write(folder.filePath("stamp.png")));
            CopyFilesToClipboard({folder.filePath("stamp.png")});
        },
        [&] {
            view.SetLayersCurrentEx(view.LayersAdd(60, 40, px24RGB, 40, 40), true, true, true);
            view.Proc().CopyToClipboard(pxcpLayer);
        }};
    for (const auto& copy : copies) {
        SCOPED_TRACE(&copy - copies);
        for (const TRect sight : {TRect{0, 0, 3000, 2000}, TRect{2600, 1700, 3000, 2000}}) {
            window.GoTo(folder.filePath("2.png"));
            window.GoTo(folder.filePath("1.png"));
            Rest();
            view.SetVisibleBitmapRect(sight);
            copy();
            std::vector<TRect> places;
            for (int round = 0; round < 2; ++round) {
                const int before = view.LayersCount();
                TPixolanViewPasteFromClipboard paste;
                paste.SetPixolanView(&view);
                paste.Execute();
                view.FinishEditing();
                ASSERT_EQ(view.LayersCount(), before + 1);
                places.push_back(view.GetLayer(before).LayerRect());
                EXPECT_EQ(Intersection(places.back(), view.VisibleBitmapRect()), places.back());
                EXPECT_EQ(places.back().Left < 1000, sight.Left == 0) << "it keeps its place";
                view.Proc().Undo();
                EXPECT_EQ(view.LayersCount(), before);
                view.Proc().Redo();
                ASSERT_EQ(view.LayersCount(), before + 1);
                EXPECT_EQ(view.GetLayer(before).LayerRect(), places.back());
            }
            EXPECT_NE(places[0], places[1]);
            view.SetModified(false);
        }
    }
}

TEST_F(EditorWindow, TheClipboardServesTheTextThatIsBeingWritten) {
    const auto run = [&](TBasePixolanViewAction&& command) {
        command.SetPixolanView(&view);
        command.Execute();
    };
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Drag({{100, 100}, {300, 200}});
    QGuiApplication::clipboard()->setText("Words");
    run(TPixolanViewPasteFromClipboard());
    const auto text = [&] { return static_cast<TPXTextLayer&>(view.GetLayer(1)).Text(); };
    run(TPixolanViewCutToClipboard());
    EXPECT_EQ(text(), "Words") << "nothing is marked";
    const auto mark = [&] { dynamic_cast<QTextEdit&>(*view.LayersTextEditor()).selectAll(); };
    mark();
    run(TPixolanViewCutToClipboard());
    EXPECT_EQ(text(), "");
    run(TPixolanViewPasteFromClipboard());
    mark();
    run(TPixolanViewCopyToClipboard());
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "Words");

    auto* page = new QMimeData;
    page->setText(" of a page");
    page->setHtml("<span style='font-size: 3px'> of a page</span>");
    page->setImageData(QImage(50, 50, QImage::Format_RGB32));
    QGuiApplication::clipboard()->setMimeData(page);
    const auto press = [&] {
        QKeyEvent event(QEvent::KeyPress, Qt::Key_V, Qt::ControlModifier);
        QApplication::sendEvent(QApplication::focusWidget(), &event);
    };
    view.FinishEditing();
    static_cast<TPXTextLayer&>(view.GetLayer(1)).SetEnableFormatting(true);
    view.LayersActivateTextEditor(1);
    auto& words = dynamic_cast<TPXRichEdit&>(*view.LayersTextEditor());
    words.SetSelStart(words.GetTextLengthEx());
    const int size = words.SelAttributes().Size();
    press();
    EXPECT_EQ(text(), "Words of a page");
    EXPECT_EQ(words.SelAttributes().Size(), size);

    TPXBitmap(50, 50, clBlue).CopyToClipboard(true, true, 96, 96);
    press();
    EXPECT_EQ(view.TextEditingLayer(), -1) << "it would hide the picture";
    ASSERT_EQ(view.LayersCount(), 3);
    EXPECT_EQ(text(), "Words of a page");
}

TEST_F(EditorWindow, WhoSavesInTheMiddleOfATextGoesOnWithIt) {
    ASSERT_TRUE(SavePicture(view, folder.filePath("layers.qzn")));
    for (const QString words : {"Words", ""}) {
        const int text = view.LayersAdd(pxlkText, 100, 100, 300, 200);
        static_cast<TPXTextLayer&>(view.GetLayer(text)).SetEnableFormatting(true);
        view.LayersActivateTextEditor(text);
        const auto editor = [&] { return dynamic_cast<TPXRichEdit*>(view.LayersTextEditor()); };
        ASSERT_TRUE(editor());
        editor()->SetSelText(words);
        editor()->SetSelection(2, 4, false);
        TPixolanViewLayersSave save;
        save.SetPixolanView(&view);
        save.Execute();
        EXPECT_FALSE(view.Modified());
        EXPECT_EQ(view.TextEditingLayer(), words.isEmpty() ? -1 : text);
        EXPECT_TRUE(words.isEmpty() || editor()->SelText() == "rd");
    }
    const int line = view.LayersAdd(TPoint{300, 300}, TPoint{900, 700}, clRed, 5);
    auto& label = static_cast<TPXLineLayer&>(view.GetLayer(line));
    label.SetLabelPosition(pxlpAtEnd);
    label.SetLabelText("Wods");
    view.LayersActivateTextEditor(line);
    hand.Key(Qt::Key_Left, {}, view.LayersTextEditor());
    hand.Key(Qt::Key_Left, {}, view.LayersTextEditor());
    TPixolanViewLayersSave save;
    save.SetPixolanView(&view);
    save.Execute();
    ASSERT_EQ(view.TextEditingLayer(), line);
    hand.Key(Qt::Key_R, "r", view.LayersTextEditor());
    EXPECT_EQ(label.LabelText(), "Words");

    for (QDockWidget* dock : window.findChildren<QDockWidget*>()) {
        dock->show();
        if (TPXRichEdit* note = NoteIn(*dock))
            note->setFocus();
    }
    const QWidget* const note = QApplication::focusWidget();
    ASSERT_NE(note, view.LayersTextEditor());
    save.Execute();
    EXPECT_FALSE(view.Modified());
    EXPECT_EQ(QApplication::focusWidget(), note) << "its words would come upon the picture";
}

TEST_F(EditorWindow, APictureWithoutAFileGetsItsNameAlsoInTheMiddleOfAText) {
    view.ResetState();
    view.Assign(TPXBitmap(300, 200, clWhite));
    const int text = view.LayersAdd(pxlkText, 10, 10, 100, 50);
    view.LayersActivateTextEditor(text);
    hand.Key(Qt::Key_A, "a", view.LayersTextEditor());
    Rest();
    const hand::TInDialog<QDialog> question([](QDialog&) {});
    const QList<QAction*> buttons = window.findChild<QToolBar*>()->actions();
    (*std::ranges::find(buttons, QKeySequence("Ctrl+S"), &QAction::shortcut))->trigger();
    EXPECT_EQ(question.Count, 1);
    EXPECT_EQ(view.TextEditingLayer(), text);
}

TEST_F(EditorWindow, EnterClosesAPolygonAndEscapeGivesItUp) {
    view.SetMouseInteractGeneral({miSelectPolygon});
    for (const Qt::Key key : {Qt::Key_Escape, Qt::Key_Return}) {
        for (const TPoint corner : {TPoint{200, 200}, {300, 200}, {300, 300}})
            hand.Click(corner);
        hand.Key(key);
        EXPECT_EQ(view.Selected(), key == Qt::Key_Return);
        EXPECT_EQ(view.InteractionState(), pxisNone);
        EXPECT_TRUE(view.MouseInteractGeneral().Has(miSelectPolygon)) << "for the next one";
    }
}

TEST_F(EditorWindow, ATextIsFinishedWhenAListGetsTheKeys) {
    const auto isLayers = [](QWidget* widget) {
        return dynamic_cast<TPixolanLayerMView*>(widget) != nullptr;
    };
    const QList<QWidget*> widgets = window.findChildren<QWidget*>();
    const auto layers = std::find_if(widgets.begin(), widgets.end(), isLayers);
    ASSERT_NE(layers, widgets.end());
    for (QWidget* list : {static_cast<QWidget*>(&window.Folder()), *layers}) {
        const int layer = view.LayersAdd(pxlkText);
        view.LayersActivateTextEditor(layer);
        QWidget* const editor = QApplication::focusWidget();
        ASSERT_EQ(editor, view.LayersTextEditor());
        hand.Key(Qt::Key_A, "a", editor);
        list->setFocus(Qt::MouseFocusReason);
        THand(*list).Click({list->width() / 2, list->height() - 5}); // below the last entry
        EXPECT_EQ(view.TextEditingLayer(), -1) << "its letters would be lost";
        EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(layer)).Text(), "a");
    }
}

TEST_F(EditorWindow, CommandsOfTheMenuServeTheNoteThatIsBeingWritten) {
    const auto run = [&](TBasePixolanViewAction&& command) {
        command.SetPixolanView(&view);
        return command.Execute();
    };
    view.LayersAdd(pxlkText);
    for (QDockWidget* dock : window.findChildren<QDockWidget*>())
        dock->show();
    TPXRichEdit& note = *NoteIn(window);
    note.setFocus();
    ASSERT_EQ(QApplication::focusWidget(), &note);
    note.SetSelText("Words");
    EXPECT_FALSE(run(TPixolanViewCutToClipboard())) << "nothing is marked";
    note.SelectAll();
    run(TPixolanViewCutToClipboard());
    EXPECT_EQ(note.Text(), "");
    run(TPixolanViewPasteFromClipboard());
    EXPECT_EQ(note.Text(), "Words");
    run(TPixolanViewUndo());
    EXPECT_EQ(note.Text(), "");
    run(TPixolanViewRedo());
    EXPECT_EQ(note.Text(), "Words");
    EXPECT_EQ(view.LayersCount(), 2);

    run(TPixolanViewRotateRight());
    const auto press = [&](int key) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::ControlModifier);
        QApplication::sendEvent(&note, &event);
    };
    EXPECT_EQ(QApplication::focusWidget(), &note) << "or words would be commands";
    press(Qt::Key_Z);
    EXPECT_EQ(view.PXBitmap()->Width(), 3000) << "that was done last";
    EXPECT_EQ(note.Text(), "Words");
    press(Qt::Key_Z);
    EXPECT_EQ(note.Text(), "");
    press(Qt::Key_Y);
    EXPECT_EQ(note.Text(), "Words");
    press(Qt::Key_Y);
    EXPECT_EQ(view.PXBitmap()->Width(), 2000);
    press(Qt::Key_Z);
    EXPECT_EQ(view.PXBitmap()->Width(), 3000);
}

TEST_F(EditorWindow, AMenuLeavesTheNameOfAFileThatIsBeingWritten) {
    TPixolanFolderMView& files = window.Folder();
    bool isWriting = false;
    QTimer::singleShot(0, &files, [&] {
        auto& name = dynamic_cast<QLineEdit&>(*QApplication::focusWidget());
        name.setText("other.png");
        window.menuBar()->setFocus(Qt::MenuBarFocusReason);
        QTimer::singleShot(0, &files, [&] {
            isWriting = QFile::exists(folder.filePath("1.png"));
            view.setFocus();
        });
    });
    EXPECT_TRUE(files.RenameFile());
    EXPECT_TRUE(isWriting);
    EXPECT_TRUE(QFile::exists(folder.filePath("other.png")));
}

TEST_F(EditorWindow, TheNameThatIsBeingWrittenStaysWithItsFile) {
    TPixolanFolderMView& files = window.Folder();
    QPoint way, wayOfFile;
    QTimer::singleShot(0, &files, [&] {
        const QWidget& name = *QApplication::focusWidget();
        const auto corner = [&] {
            return files.ImageRect(files.FilenameToIndex(folder.filePath("1.png"))).ToQt();
        };
        const QPoint before = name.pos(), fileBefore = corner().topLeft();
        for (const char* added : {"0.png", "00.png", "000.png"})
            Put(added, clBlue);
        files.RefreshFileList();
        Rest();
        way = name.pos() - before;
        wayOfFile = (corner().topLeft() - fileBefore) / files.devicePixelRatioF();
        QFile::remove(folder.filePath("1.png"));
        files.RefreshFileList();
    });
    EXPECT_FALSE(files.RenameFile());
    EXPECT_NE(way, QPoint());
    EXPECT_EQ(way, wayOfFile);
}

TEST_F(EditorWindow, ANameThatIsBeingWrittenStaysWhenAnotherFolderIsOpened) {
    ASSERT_TRUE(QDir(folder.path()).mkdir("sub"));
    QTimer::singleShot(0, &window, [&] {
        dynamic_cast<QLineEdit&>(*QApplication::focusWidget()).setText("other.png");
        window.Folder().SetFolder(folder.filePath("sub"));
    });
    EXPECT_TRUE(window.Folder().RenameFile());
    EXPECT_TRUE(QFile::exists(folder.filePath("other.png")));
    Rest();
    EXPECT_EQ(view.IO().Params().Filename, folder.filePath("other.png")) << "it is still shown";
}

TEST_F(EditorWindow, TheFirstWordMakesTheLabelOfALine) {
    view.SetMouseInteractLayers({mlClickCreateLineLayers});
    hand.Drag({{300, 200}, {500, 300}});
    const auto line = [&]() -> TPXLineLayer& { return static_cast<TPXLineLayer&>(*view.CurrentLayer()); };
    const auto begin = [&](TPXLineLabelPos position) -> QTextEdit& {
        line().SetLabelPosition(position);
        view.Update();
        view.SetModified(false);
        TPXLineLayerShowLabel label;
        label.SetPixolanView(&view);
        label.Execute();
        return dynamic_cast<QTextEdit&>(*view.LayersTextEditor());
    };
    const int steps = view.Proc().UndoCount();
    const auto press = [](QWidget& text, int key, Qt::KeyboardModifiers modifiers) {
        QKeyEvent event(QEvent::KeyPress, key, modifiers);
        QApplication::sendEvent(&text, &event);
    };
    const std::function<void(QWidget&)> ways[] = {
        [&](QWidget&) {
            hand.Click({100, 100});
        },
        [&](QWidget& text) { press(text, Qt::Key_Escape, {}); },
        [&](QWidget& text) { press(text, Qt::Key_Z, Qt::ControlModifier); },
        [&](QWidget&) {
            TPixolanViewUndo button;
            button.SetPixolanView(&view);
            button.Execute();
        },
    };
    for (const auto& leave : ways) {
        leave(begin(pxlpAtEnd));
        EXPECT_LT(view.TextEditingLayer(), 0);
        EXPECT_EQ(view.LayersCount(), 2);
        EXPECT_EQ(line().LabelText(), "");
        EXPECT_FALSE(view.Modified());
        EXPECT_EQ(view.Proc().UndoCount(), steps);
    }
    for (const TPXLineLabelPos position : {pxlpAtStart, pxlpHide}) {
        QTextEdit& text = begin(position);
        const QPoint place = text.geometry().center();
        text.insertPlainText("W");
        EXPECT_LT((text.geometry().center() - place).manhattanLength(), 20);
        view.FinishEditing();
        EXPECT_EQ(line().LabelText(), "W");
        EXPECT_GT(line().LabelRect().Width(), 0);
        EXPECT_TRUE(view.Modified());
        view.Proc().Undo();
        EXPECT_EQ(line().LabelRect(), TRect());
        EXPECT_EQ(view.Proc().UndoCount(), steps);
    }
    QTextEdit& text = begin(pxlpAtEnd);
    text.insertPlainText("Words");
    press(text, Qt::Key_Z, Qt::ControlModifier);
    press(text, Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(line().LabelText(), "");
    view.Proc().Redo();
    EXPECT_EQ(line().LabelText(), "Words");
}

TEST_F(EditorWindow, NobodyIsAskedWhetherToSaveAnEmptyText) {
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Drag({{100, 100}, {300, 200}});
    ASSERT_EQ(view.TextEditingLayer(), 1);
    dynamic_cast<QTextEdit&>(*view.LayersTextEditor()).insertPlainText("\n");
    view.FinishEditing();
    EXPECT_EQ(view.LayersCount(), 1);
    hand.Drag({{100, 100}, {300, 200}});
    ASSERT_EQ(view.TextEditingLayer(), 1);
    QTimer::singleShot(0, &window, [] {
        if (QWidget* question = QApplication::activeModalWidget())
            question->close();
    });
    EXPECT_TRUE(window.close());
}

TEST_F(EditorWindow, UndoTakesBackATextThatWasPastedOrBegun) {
    const auto press = [&](int key) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::ControlModifier);
        QApplication::sendEvent(QApplication::focusWidget(), &event);
    };
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Drag({{100, 100}, {300, 200}});
    ASSERT_EQ(view.LayersCount(), 2);
    press(Qt::Key_Z);
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_FALSE(view.Proc().CanRedo()) << "an empty text would stay without being seen";

    hand.Drag({{100, 100}, {300, 200}});
    dynamic_cast<QTextEdit&>(*view.LayersTextEditor()).insertPlainText("Words");
    press(Qt::Key_Z);
    press(Qt::Key_Z);
    EXPECT_EQ(view.LayersCount(), 1);
    TPixolanViewRedo redo;
    redo.SetPixolanView(&view);
    redo.Execute();
    ASSERT_EQ(view.LayersCount(), 2);
    EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(1)).Text(), "Words");
    view.LayersRemove(1);

    QGuiApplication::clipboard()->setText("Words");
    TPixolanViewPasteFromClipboard paste;
    paste.SetPixolanView(&view);
    paste.Execute();
    ASSERT_EQ(view.LayersCount(), 2);
    press(Qt::Key_Z);
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_TRUE(view.Proc().CanRedo());
}

TEST_F(EditorWindow, BrushesAreAsLargeAsThePictureNeedsThem) {
    TPXCursorToolInteraction* const brushes[] = {&view.BrushTool(), &view.CloneTool(), &view.RetouchTool()};
    const auto isFitted = [&](const auto* brush) { return brush->BrushSize() * view.Zoom() / 100 >= 8; };
    EXPECT_TRUE(WaitUntil([&] {
        Rest(); // the window may not have been painted yet
        return std::ranges::all_of(brushes, isFitted);
    }));
    view.BrushTool().SetBrushSize(20);
    view.Assign(TPXBitmap(300, 200, clWhite));
    Rest();
    EXPECT_EQ(view.BrushTool().BrushSize(), 20) << "as the user has chosen it";
    EXPECT_LT(view.CloneTool().BrushSize(), 20);
}

TEST_F(EditorWindow, ALargeBrushHidesAFaceInALargePhotograph) {
    constexpr int Eye = 40;
    TPXBitmap face(3000, 2000, clWhite);
    for (int y = 0; y < face.Height(); y += Eye)
        for (int x = y % (2 * Eye); x < face.Width(); x += 2 * Eye)
            face.FillRect(x, y, x + Eye - 1, y + Eye - 1, clBlack);
    for (const TPXRetouchMode mode : {pxrmBlur, pxrmPixelize}) {
        view.Assign(face);
        Rest();
        view.RetouchTool().SetRetouchMode(mode);
        view.RetouchTool().SetBrushSize(400);
        view.SetMouseInteractGeneral({miRetouchTool});
        hand.Click({view.XBmp2Scr(1500), view.YBmp2Scr(1000)});
        int darkest = 255, lightest = 0;
        for (int x = 1450; x < 1550; ++x) {
            const int shade = view.PXBitmap()->Pixels(x, 1020).g;
            darkest = std::min(darkest, shade);
            lightest = std::max(lightest, shade);
        }
        EXPECT_LT(lightest - darkest, 100) << int(mode);
    }
}

TEST_F(EditorWindow, AButtonTakesUpTheToolThatWasChosenLastFromItsMenu) {
    const auto button = [&](int id) {
        for (const QToolBar* toolbar : window.findChildren<QToolBar*>())
            for (QAction* action : toolbar->actions())
                if (TCustomPixolanToolbar::ButtonID(*action) == id)
                    return action;
        throw std::logic_error("There is no such button");
    };
    TPixolanViewMouseSelectPolygon polygon;
    polygon.SetPixolanView(&view);
    polygon.Execute();
    Rest();
    EXPECT_TRUE(button(idSelect)->isChecked());
    EXPECT_TRUE(button(idSelect)->toolTip().startsWith(polygon.Hint()));
    hand.Key(Qt::Key_Escape);
    EXPECT_FALSE(view.MouseInteractGeneral().Has(miSelectPolygon));
    button(idSelect)->trigger();
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miSelectPolygon));

    // Texts have a button of their own, so they don't count here.
    for (const TPXMouseInteractLayerItem other : {mlClickCreateLineLayers, mlCreateTextLayers}) {
        view.SetMouseInteractLayers({other});
        Rest();
        hand.Key(Qt::Key_Escape);
    }
    button(idAddLayers)->trigger();
    EXPECT_TRUE(view.MouseInteractLayers().Has(mlClickCreateLineLayers));
}

TEST_F(EditorWindow, TheNextArrowIsLikeTheOneBefore) {
    const auto draw = [&]() -> TPXLineLayer& {
        view.SetLayersCurrentEx(0, true, true, true);
        view.SetMouseInteractLayers({mlClickCreateLineLayers});
        hand.Drag({{300, 200}, {500, 300}});
        Rest();
        return static_cast<TPXLineLayer&>(*view.CurrentLayer());
    };
    draw().SetStartShape(pxesArrow);
    Rest();
    EXPECT_EQ(draw().StartShape(), pxesArrow);

    // This line may have come from a file. The user has only looked at it.
    const int other = view.LayersAddEx({.Kind = pxlkLine, .Width = 200, .Height = 200, .SelLayer = true});
    view.GetLayer(other).SetBorderColor(clBlue);
    Rest();
    EXPECT_EQ(draw().BorderColor(), clRed);

    draw().SetBorderWidth(0);
    Rest();
    EXPECT_GT(draw().BorderWidth(), 0) << "nobody would see it";

    TPXLineLayer& thick = draw();
    view.Proc().SaveUndo("Thicker", pxuLayer);
    thick.SetBorderWidth(40);
    Rest();
    EXPECT_EQ(draw().BorderWidth(), 40);
    view.Proc().Undo();
    Rest();
    view.Proc().Undo();
    Rest();
    EXPECT_LT(draw().BorderWidth(), 40) << "the user has taken it back";

    // When the file is opened again, it contains the same lines without the discarded changes.
    const QString drawing = folder.filePath("drawing.qzn");
    view.IO().SaveToFile(drawing, 0);
    const auto open = [&]() -> TPXLayer& {
        view.SetModified(false);
        EXPECT_TRUE(window.Open(drawing));
        view.SetLayersCurrentEx(1, true, true, true);
        Rest();
        return *view.CurrentLayer();
    };
    open().SetBorderColor(clGreen);
    Rest();
    open();
    EXPECT_EQ(draw().BorderColor(), clGreen);
}

TEST_F(EditorWindow, AShapeKeepsItsSizeWhenItIsTurned) {
    for (const TPXShape kind :
         {pxsRectangle, pxsEllipse, pxsStar5, pxsArrowRight, pxsTriangle, pxsShootingArrowNW}) {
        for (const int line : {1, 12}) {
            SCOPED_TRACE(testing::Message() << "shape " << int(kind) << ", line " << line);
            auto& shape = dynamic_cast<TPXShapeLayer&>(view.GetLayer(view.LayersAdd(pxlkShape)));
            shape.SetShape(kind);
            shape.SetBorderWidth(line);
            shape.SetBounds(1000, 800, 400, 100);
            const auto length = [&] {
                const TPXDPointArray points = shape.Outline().Points;
                double sum = 0;
                for (size_t i = 1; i < points.size(); ++i)
                    sum += std::hypot(points[i].X - points[i - 1].X, points[i].Y - points[i - 1].Y);
                return sum;
            };
            const double before = length();
            const auto turn = [&](double degrees) {
                shape.RotateByDelta(false, degrees);
                view.DoLayerNotify(shape.LayerIndex(), pxlRotating);
            };
            for (const double degrees : {1, 29, 15, 45, 100, 50, 60}) {
                turn(degrees);
                EXPECT_NEAR(length(), before, before / 50) << shape.Rotate();
            }
            // A copy keeps the same size when it is turned further.
            TPXLayer& copy = view.GetLayer(view.LayersInsert(view.LayersCount(), shape));
            copy.SetBorderWidth(line);
            view.DoLayerNotify(copy.LayerIndex(), pxlCreated);
            copy.RotateByDelta(false, 60);
            view.DoLayerNotify(copy.LayerIndex(), pxlRotating);
            EXPECT_NEAR(copy.Width(), 400, 20);
            EXPECT_NEAR(copy.Height(), 100, 10);
            EXPECT_FALSE(copy.AspectRatioLocked());
            view.LayersRemove(copy.LayerIndex());
            view.SetLayersCurrentEx(shape.LayerIndex(), true, true, true);

            turn(60);
            EXPECT_EQ(shape.LayerRect(), Bounds(1000, 800, 400, 100));
            EXPECT_FALSE(shape.AspectRatioLocked());

            // The shape also keeps its size if the whole picture was turned meanwhile.
            view.SetLayersCurrent(0);
            view.Proc().Rotate(90);
            view.SetLayersCurrentEx(shape.LayerIndex(), true, true, true);
            for (const double degrees : {30, 60, 90}) {
                turn(degrees);
                EXPECT_NEAR(length(), before, before / 50) << shape.Rotate();
            }
            turn(180);
            EXPECT_EQ(shape.Width(), 100);
            view.SetLayersCurrent(0);
            view.Proc().Rotate(-90);
        }
    }
}

TEST_F(EditorWindow, AShapeThatWasTurnedWithThePictureIsResizedAsTheHandWants) {
    TPXLayer& shape = view.GetLayer(view.LayersAdd(pxlkShape));
    shape.SetBounds(1000, 800, 400, 100);
    shape.SetRotate(90);
    view.DoLayerNotify(1, pxlRotating);
    shape.SetUserData({}); // like a copy
    view.SetModified(false);
    view.DoLayerNotify(1, pxlMouseOver);
    EXPECT_FALSE(view.Modified());

    view.SetLayersCurrentEx(0, true, true, true);
    view.Proc().Rotate(shape.Rotate() == 90 ? -90 : 90);
    view.SetLayersCurrentEx(1, true, true, true);
    ASSERT_EQ(shape.Rotate(), 0);
    shape.SetWidth(600);
    view.DoLayerNotify(1, pxlResized);
    EXPECT_EQ(shape.Width(), 600);
    EXPECT_EQ(shape.Height(), 100);

    shape.SetAspectRatioLocked(true);
    view.DoLayerNotify(1, pxlEditedProps);
    const double proportions = shape.OriginalAspectRatio();
    for (const int degrees : {90, 0}) {
        shape.SetRotate(degrees);
        view.DoLayerNotify(1, pxlRotating);
    }
    EXPECT_TRUE(shape.AspectRatioLocked());
    EXPECT_NEAR(shape.OriginalAspectRatio(), proportions, 0.01);
}

TEST_F(EditorWindow, ACopyLooksLikeTheFigureThatItWasDraggedFrom) {
    TPXLayer& shape = view.GetLayer(view.LayersAdd(pxlkShape));
    shape.SetBounds(1000, 800, 400, 300);
    shape.SetFillColor(clNavy);
    shape.SetBorderWidth(1);
    TPixolanViewMouseEditLayers edit;
    edit.BindTo(&view);
    ASSERT_TRUE(edit.Execute());
    const TPoint middle{view.XBmp2Scr(1200), view.YBmp2Scr(950)};
    THand hand(view);
    hand.held = Qt::ControlModifier;
    hand.Drag({middle, {middle.X + 90, middle.Y}});
    ASSERT_EQ(view.LayersCount(), 3);
    EXPECT_EQ(view.GetLayer(2).FillColor(), clNavy);
    EXPECT_EQ(view.GetLayer(2).BorderWidth(), 1);
}

TEST_F(EditorWindow, AFrameThatIsDraggedOverThePictureSelectsFiguresAndWholeGroups) {
    for (const int x : {300, 900, 1500})
        view.LayersAdd(pxlkShape, x, 300, 200, 200);
    view.SetLayersSelectedList({1, 3});
    view.LayersGroup(true);
    view.SetMouseInteractGeneral({});
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers});
    Rest();
    const auto frame = [&](int left, int right) {
        hand.Drag({{view.XBmp2Scr(left), view.YBmp2Scr(100)}, {view.XBmp2Scr(right), view.YBmp2Scr(400)}});
        return view.LayersSelectedList();
    };
    EXPECT_EQ(frame(700, 1000), (TPXArrayOfInteger{2}));
    EXPECT_EQ(frame(100, 400), (TPXArrayOfInteger{1, 3}));
    EXPECT_EQ(frame(2000, 2500), TPXArrayOfInteger{});
    // The frame may begin on a figure that can't be moved.
    view.GetLayer(2).SetFillColor(clBlue);
    view.GetLayer(2).SetLocked(true);
    hand.Drag({{view.XBmp2Scr(1000), view.YBmp2Scr(350)}, {view.XBmp2Scr(1600), view.YBmp2Scr(450)}});
    EXPECT_EQ(view.LayersSelectedList(), (TPXArrayOfInteger{1, 2, 3}));
}

TEST_F(EditorWindow, WhoPicksFiguresOneByOneDoesNotMeanThePictureBelowThem) {
    for (const int x : {300, 900, 1500})
        view.LayersAdd(pxlkShape, x, 300, 200, 200);
    for (int i = 1; i < 4; ++i)
        view.GetLayer(i).SetFillColor(clBlue);
    view.SetLayersCurrentEx(0, true, true, true);
    view.SetMouseInteractGeneral({});
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers});
    Rest();
    hand.held = Qt::ShiftModifier;
    for (const int x : {400, 1000, 2500}) // the last click misses
        hand.Click({view.XBmp2Scr(x), view.YBmp2Scr(400)});
    EXPECT_EQ(view.LayersSelectedList(), (TPXArrayOfInteger{1, 2}));
    hand.held = {};
    hand.Key(Qt::Key_Delete);
    EXPECT_EQ(view.LayersCount(), 2);
}

TEST_F(EditorWindow, AllFiguresAreChosenByAKeyAndMovedAndRemovedTogether) {
    for (const int x : {300, 900})
        view.GetLayer(view.LayersAdd(pxlkShape, x, 300, 200, 200)).SetFillColor(clBlue);
    hand.Key(Qt::Key_Escape); // makes the picture current, without a tool
    ASSERT_EQ(view.LayersCurrent(), 0);
    const auto selectAll = [&] {
        hand.held = Qt::ControlModifier;
        hand.Key(Qt::Key_A);
        hand.held = {};
    };
    view.SetMouseInteractGeneral({miSelect}); // selects pixels, not layers
    selectAll();
    EXPECT_TRUE(view.Selected());
    EXPECT_EQ(RectangleToRect(view.SelectedRect()), view.GetLayer(0).LayerRect());
    for (int i = 0; i < 2; ++i) // ends the selection, then the tool
        hand.Key(Qt::Key_Escape);
    selectAll();
    EXPECT_EQ(view.LayersSelectedList(), (TPXArrayOfInteger{1, 2}));
    hand.Drag({{view.XBmp2Scr(1000), view.YBmp2Scr(400)}, {view.XBmp2Scr(1000), view.YBmp2Scr(900)}});
    for (const int figure : {1, 2})
        EXPECT_GT(view.GetLayer(figure).PosY(), 600);
    hand.Key(Qt::Key_Delete);
    EXPECT_EQ(view.LayersCount(), 1);
}

TEST_F(EditorWindow, FiguresAndTextsOfAGroupStayWhereTheyAreInIt) {
    TPXBitmap patch(100, 100, clBlue);
    view.LayersAdd(patch, 1000, 800);
    auto& triangle = static_cast<TPXShapeLayer&>(view.GetLayer(view.LayersAdd(pxlkShape)));
    triangle.SetShape(pxsTriangle);
    triangle.SetBounds(1400, 600, 400, 200);
    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText)));
    text.SetText("i");
    text.SetBounds(1000, 1200, 800, 200);
    view.SetLayersSelectedList({1, 2, 3});
    view.LayersGroup(true);
    const auto fromPatch = [&](TDPoint point) {
        const TPXLayer& first = view.GetLayer(1);
        return TDPoint(point.X - first.PosXD() - 50, point.Y - first.PosYD() - 50);
    };
    const TDPoint corner = fromPatch(triangle.Outline().Points[0]), word = fromPatch(MiddleOfCaption(text));
    view.LayersRotateAll(45, true, false);
    view.DoLayerNotify(1, pxlRotated);
    const auto expectTurned = [](TDPoint now, TDPoint before, double tolerance) {
        const TDPoint turned = RotateDPointXY(before, {}, 45);
        EXPECT_NEAR(now.X, turned.X, tolerance);
        EXPECT_NEAR(now.Y, turned.Y, tolerance);
    };
    expectTurned(fromPatch(triangle.Outline().Points[0]), corner, 3);
    expectTurned(fromPatch(MiddleOfBox(text)), word, 1);

    view.LayersRotateAll(-45, true, false);
    view.DoLayerNotify(1, pxlRotated);
    const auto expectBack = [&] {
        EXPECT_NEAR(MiddleOfCaption(text).X, 1050 + word.X, 2);
        EXPECT_NEAR(MiddleOfCaption(text).Y, 850 + word.Y, 2);
    };
    expectBack();
    for (const int degrees : {45, 0}) { // turned alone, in its properties
        text.SetRotate(degrees);
        view.DoLayerNotify(3, pxlRotating);
    }
    expectBack();
}

TEST_F(EditorWindow, ATextKeepsItsPlaceAndLinesWhenItIsTurned) {
    const auto expectWhole = [&](TPXTextLayer& text) {
        view.SetLayersCurrentEx(text.LayerIndex(), true, true, true);
        const TDPoint middle = MiddleOfCaption(text);
        const double before = text.Rotate();
        for (const double degrees : {15.0, 75.0, -90.0, -before, before}) {
            text.SetRotate(text.Rotate() + degrees);
            view.DoLayerNotify(text.LayerIndex(), pxlRotated);
            EXPECT_EQ(text.ShownLines().Text, "Room temperature") << text.Rotate();
            EXPECT_NEAR(MiddleOfCaption(text).X, middle.X, 2) << text.Rotate();
            EXPECT_NEAR(MiddleOfCaption(text).Y, middle.Y, 2) << text.Rotate();
        }
    };
    for (const TFlipDir flip : {fdNone, fdHorizontal, fdVertical}) {
        SCOPED_TRACE(int(flip));
        auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText)));
        text.SetText("Room temperature");
        text.SetBounds(1000, 800, 1500, 300);
        text.SetFlip(flip);
        expectWhole(text);
    }
    view.SetModified(false);

    QFile drawing(folder.filePath("chart.svg"));
    ASSERT_TRUE(drawing.open(QIODevice::WriteOnly));
    drawing.write(R"svg(<svg xmlns="http://www.w3.org/2000/svg" width="800" height="600" font-size="24">
        <text transform="translate(180 420) rotate(-90)">Room temperature</text>
        <text transform="translate(380 320) rotate(20)">Room temperature</text>
        <text x="300" y="90">Room temperature</text></svg>)svg");
    drawing.close();
    ASSERT_TRUE(window.Open(drawing.fileName(), 0, true));
    ASSERT_EQ(view.LayersCount(), 4);
    for (int i : {1, 2, 3}) {
        auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(i));
        expectWhole(text);
        text.Font()->SetHeight(-48);
        view.DoLayerNotify(i, pxlEditedProps);
        EXPECT_EQ(text.ShownLines().Text, "Room temperature") << text.Rotate();
    }
}

TEST_F(EditorWindow, ATurnedTextThatGetsMoreWordsStaysWhereItBegins) {
    struct {
        TPXAlignment Alignment;
        double Growth; // movement of its middle, along the line
    } const alignments[] = {{pxjLeft, 0.5}, {pxjCenter, 0}, {pxjRight, -0.5}};
    for (const auto& [alignment, growth] : alignments)
        for (const double degrees : {65, 90, 180, -30}) {
            SCOPED_TRACE(testing::Message() << int(alignment) << " by " << degrees);
            auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText)));
            text.SetText("Turn me");
            text.SetAlignment(alignment);
            text.SetBounds(1000, 900, 1200, 150);
            text.SetRotate(degrees);
            view.DoLayerNotify(text.LayerIndex(), pxlRotated);
            const TDPoint before = MiddleOfCaption(text);
            const int length = text.ShownLines().Size.Width;
            text.ActivateEditor();
            dynamic_cast<QTextEdit&>(*view.LayersTextEditor()).insertPlainText(", please");
            view.FinishEditing();
            const TDPoint now = MiddleOfCaption(text),
                          way = RotateDPointXY({now.X - before.X, now.Y - before.Y}, {}, -degrees);
            EXPECT_GT(text.ShownLines().Size.Width, length * 3 / 2);
            EXPECT_NEAR(way.X, growth * (text.ShownLines().Size.Width - length), 6);
            EXPECT_NEAR(way.Y, 0, 6);
            view.LayersRemove(text.LayerIndex());
        }
}

TEST_F(EditorWindow, AFramedTextThatIsCopiedOnASlantKeepsItsFrame) {
    TPXLayer& text = view.GetLayer(view.LayersAdd(pxlkText));
    text.SetBounds(1000, 800, 900, 300);
    text.SetFillColor(clYellow);
    const auto turnTo = [&](TPXLayer& layer, double degrees) {
        layer.SetRotate(degrees);
        view.DoLayerNotify(layer.LayerIndex(), pxlRotated);
    };
    turnTo(text, 30);
    TPixolanViewMouseEditLayers edit;
    edit.BindTo(&view);
    ASSERT_TRUE(edit.Execute());
    const TPoint middle{view.XBmp2Scr(1450), view.YBmp2Scr(950)};
    hand.held = Qt::ControlModifier;
    hand.Drag({middle, {middle.X + 90, middle.Y}});
    ASSERT_EQ(view.LayersCount(), 3);
    TPXLayer& copy = view.GetLayer(2);
    turnTo(copy, 0);
    EXPECT_EQ(copy.Width(), 900);
    EXPECT_GE(copy.Height(), 300);
}

TEST_F(EditorWindow, AShapeTurnsOnFromWhereItsPictureHasBroughtIt) {
    TPXLayer& shape = view.GetLayer(view.LayersAdd(pxlkShape));
    shape.SetBounds(1000, 800, 400, 100);
    TPXLayerRotateLeft left;
    TPXLayerRotateRight right;
    TPixolanViewRotateRight turnPicture;
    for (TPXAction* turn :
         std::initializer_list<TPXAction*>{&left, &left, &turnPicture, &turnPicture, &left, &right}) {
        turn->BindTo(&view);
        ASSERT_TRUE(turn->Execute());
        view.SetLayersCurrentEx(1, true, true, true); // turning the picture has deselected the shape
    }
    EXPECT_NEAR(shape.Width(), 100, 1);
    EXPECT_NEAR(shape.Height(), 400, 1);
}

TEST_F(EditorWindow, SmallToolbarsLeaveTheToolsOfTheWindowAlone) {
    window.activateWindow();
    ASSERT_TRUE(WaitUntil([&] { return view.hasFocus(); }));
    view.SelectionBase = pxsbBitmap;
    view.SetZoom(50);
    view.SetViewXY(0, 0);
    view.Select(5, 5, 1000, 1000);
    ASSERT_TRUE(WaitUntil([&] {
        window.activateWindow();
        return view.Toolbar() && view.Toolbar()->isVisible();
    }));
    const QRect area(view.mapToGlobal(QPoint()), view.size());
    EXPECT_TRUE(area.contains(view.Toolbar()->geometry()));

    view.Deselect();
    view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers});
    const int line = view.LayersAddEx({.Kind = pxlkLine, .Width = 200, .Height = 200, .SelLayer = true});
    // The handle lies above the line, or below it. The toolbar appears below if there is no room above.
    for (const auto& [from, to] : {std::pair(TPoint{1200, 900}, TPoint{600, 800}),
                                   {TPoint{600, 20}, TPoint{1200, 120}},
                                   {TPoint{1200, 120}, TPoint{600, 20}}}) {
        static_cast<TPXLineLayer&>(view.GetLayer(line)).SetPoints(from.X, from.Y, to.X, to.Y, pxpbBitmap);
        ASSERT_TRUE(WaitUntil([&] {
            window.activateWindow();
            return view.Toolbar()->isVisible() && view.Toolbar()->ButtonMode() == pxvLayerSelection;
        }));
        view.Toolbar()->Reposition();
        const QRect handle = view.GetLayerGripRects(line).back().ToQt().translated(area.topLeft());
        EXPECT_FALSE(view.Toolbar()->geometry().intersects(handle)) << from.X << ", " << from.Y;
    }

    // The toolbar must not hide another selected figure either.
    for (const int top : {500, 600})
        view.LayersAdd(pxlkShape, 900, top, 200, 60);
    view.SetLayersSelectedList({2, 3});
    ASSERT_EQ(view.LayersCurrent(), 3);
    view.Toolbar()->Reposition();
    for (const int figure : {2, 3})
        EXPECT_FALSE(view.Toolbar()->geometry().intersects(
            view.GetLayer(figure).ClientAreaBox().ToQt().translated(area.topLeft())));
}

TEST_F(EditorWindow, ALineThatHasJustBeenDrawnCanBeTurned) {
    TPixolanViewMouseClickCreateLineLayers draw;
    draw.AllowEditing = true;
    draw.BindTo(&view);
    ASSERT_TRUE(draw.Execute());
    const int line = view.LayersAddEx({.Kind = pxlkLine, .Width = 200, .Height = 200, .SelLayer = true});
    TPixolanViewMouseEditLayers edit;
    edit.BindTo(&view);
    ASSERT_TRUE(edit.Execute());
    EXPECT_EQ(view.MouseInteractLayers(),
              (TPXMouseInteractLayers{mlMoveLayers, mlResizeLayers, mlRotateLayers}));
    EXPECT_EQ(view.LayersCurrent(), line);
}

TEST_F(EditorWindow, KeysGiveUpAndGoOn) {
    view.SelectionBase = pxsbBitmap;
    hand.held = Qt::ControlModifier;
    hand.Key(Qt::Key_A);
    hand.held = {};
    EXPECT_EQ(RectangleToRect(view.SelectedRect()), view.GetLayer(0).LayerRect());
    view.Select(0, 0, 500, 500);
    hand.Key(Qt::Key_Delete);
    EXPECT_EQ(Shown(), (TRGB{255, 255, 255})) << "the part that is marked";
    view.Proc().Undo();
    EXPECT_EQ(Shown(), TRGB{.r = 255});
    view.Select(0, 0, 500, 500);
    hand.Key(Qt::Key_Escape);
    EXPECT_FALSE(view.Selected());
    view.SetMouseInteractGeneral({miBrushTool});
    const QList<QAction*> commands = window.actions();
    (*std::ranges::find(commands, QKeySequence(Qt::Key_F11), &QAction::shortcut))->trigger();
    ASSERT_TRUE(window.isFullScreen());
    hand.Key(Qt::Key_Escape);
    EXPECT_FALSE(window.isFullScreen());
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miBrushTool));
    hand.Key(Qt::Key_Escape);
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miScroll));

    for (const auto& [next, back] : {std::pair(Qt::Key_Right, Qt::Key_Left),
                                     {Qt::Key_End, Qt::Key_Home},
                                     {Qt::Key_Space, Qt::Key_Backspace}}) {
        hand.Key(next);
        EXPECT_TRUE(BecomesShown({.g = 255})) << next;
        hand.Key(back);
        EXPECT_TRUE(BecomesShown({.r = 255})) << back;
    }
    hand.Key(Qt::Key_End);
    EXPECT_TRUE(BecomesShown({.g = 255}));
    Rest();
    window.Folder().SetSelectedImage(-1); // like a click beside the pictures
    hand.Key(Qt::Key_Right);
    Rest();
    EXPECT_EQ(Shown(), TRGB{.g = 255}) << "the last one";
    hand.Key(Qt::Key_Home);
    EXPECT_TRUE(BecomesShown({.r = 255}));
    // In an enlarged photograph, the arrow keys scroll, whatever tool is active.
    view.SetMouseInteractGeneral({miRotateTool});
    view.SetZoom(100);
    const int before = view.ViewX();
    hand.Key(Qt::Key_Right);
    Rest();
    EXPECT_GE(view.ViewX(), before + 50);
    EXPECT_EQ(Shown(), TRGB{.r = 255});
    EXPECT_FALSE(view.Modified());
}

TEST_F(EditorWindow, TheNextPictureComesAlsoWhenAnotherProgramHasTakenThisOneAway) {
    Put("3.png", clBlue);
    Put("4.png", clWhite);
    const auto takeAway = [&](const char* name) {
        window.GoTo(folder.filePath(name));
        Rest();
        const TRGB shown = Shown();
        ASSERT_TRUE(QFile::remove(folder.filePath(name)));
        window.Folder().RefreshFileList();
        Rest();
        EXPECT_EQ(Shown(), shown) << "it may be saved anew";
    };
    takeAway("2.png");
    hand.Key(Qt::Key_Right);
    EXPECT_TRUE(BecomesShown({.b = 255}));
    takeAway("4.png"); // the last picture
    hand.Key(Qt::Key_Right);
    Rest();
    EXPECT_EQ(Shown(), (TRGB{255, 255, 255}));
    hand.Key(Qt::Key_Left);
    EXPECT_TRUE(BecomesShown({.b = 255}));
}

// The file may be a chart in full screen that is drawn again and again.
TEST_F(EditorWindow, AFileThatAnotherProgramWritesAnewIsShownAlsoWithoutTheFolder) {
    for (QDockWidget* dock : window.findChildren<QDockWidget*>())
        dock->hide();
    Rest();
    view.SetZoom(80);
    view.SetViewXY(300, 200);
    for (const TRGB next : {TRGB{.b = 255}, TRGB{.g = 255}}) {
        Put("1.png", next.b ? clBlue : clLime);
        EXPECT_TRUE(BecomesShown(next));
        EXPECT_EQ(std::tuple(view.Zoom(), view.ViewX(), view.ViewY()), std::tuple(80, 300, 200));
    }
    view.Proc().Negative();
    const TRGB worked = Shown();
    Put("1.png", clRed);
    window.Folder().RefreshFileList();
    Rest();
    Rest();
    EXPECT_EQ(Shown(), worked);
}

TEST_F(EditorWindow, AFileThatIsRestoredFromABackupIsShown) {
    const QString name = folder.filePath("1.png"), backup = folder.filePath("1.bak");
    Put("1.png", clBlue);
    const QDateTime time = QFileInfo(name).lastModified();
    ASSERT_TRUE(BecomesShown({.b = 255}));
    ASSERT_TRUE(QFile::copy(name, backup));
    Put("1.png", clLime);
    window.OpenAgain(); // as after a command that turns files
    Rest();
    ASSERT_EQ(Shown(), (TRGB{.g = 255}));
    ASSERT_TRUE(QFile::remove(name) && QFile::copy(backup, name));
    QFile restored(name);
    ASSERT_TRUE(restored.open(QIODevice::ReadWrite) &&
                restored.setFileTime(time, QFileDevice::FileModificationTime));
    restored.close();
    EXPECT_TRUE(BecomesShown({.b = 255}));
}

TEST_F(EditorWindow, APictureThatAnotherProgramWritesAnewStaysUntilTheDialogIsClosed) {
    window.Soon([&] { // as a command that opens a dialog
        Put("1.png", clBlue);
        window.Folder().RefreshFileList();
        Rest();
        Rest();
        EXPECT_EQ(Shown(), TRGB{.r = 255});
    });
    EXPECT_TRUE(BecomesShown({.b = 255}));
}

TEST_F(EditorWindow, OnlyPagesThatAreStillInTheFileAreOffered) {
    const QString file = folder.filePath("fax.tif");
    const auto write = [&](int count) {
        TPXMultiBitmap pages;
        for (int page = 0; page < count; ++page)
            pages.AppendImage(TPXBitmap(400, 300, page == 0 ? clWhite : clBlue));
        ASSERT_TRUE(pages.Write(file, ioTIFF));
    };
    const auto isAt = [&](int index, int count) {
        const TIOParams& params = view.IO().Params();
        return RestUntil([&] { return params.ImageIndex() == index && params.ImageCount() == count; });
    };
    for (const bool isEdited : {true, false}) { // and saved, so that it has undo steps
        SCOPED_TRACE(isEdited);
        write(6);
        ASSERT_TRUE(window.Open(file, 4));
        if (isEdited) {
            view.Proc().Negative();
            TPixolanViewLayersSave save;
            save.SetPixolanView(&view);
            ASSERT_TRUE(save.Execute());
            ASSERT_FALSE(view.Modified());
        }
        const TRGB page = Shown();
        write(5);
        EXPECT_TRUE(isAt(4, 5));
        write(1);
        EXPECT_TRUE(isAt(1, 2)) << "the shown page exists only here";
        EXPECT_EQ(Shown(), isEdited ? page : TRGB{.b = 255});
        hand.Key(Qt::Key_PageUp);
        EXPECT_TRUE(isAt(0, 1));
        EXPECT_EQ(Shown(), (TRGB{255, 255, 255}));
    }
}

TEST_F(EditorWindow, ADownloadThatWasChosenTooEarlyIsShownWhenItIsComplete) {
    const QByteArray bytes = ReadFile(folder.filePath("2.png"));
    TEditorFolder& list = window.Folder();
    for (const bool isAlone : {true, false}) { // or selected together with another file
        SCOPED_TRACE(isAlone);
        QFile file(folder.filePath(isAlone ? "3.png" : "4.png"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes.first(10)) && file.flush());
        window.GoTo(file.fileName());
        Rest();
        if (!isAlone)
            list.SetMultiSelectedImagesList({0, list.FilenameToIndex(file.fileName())});
        EXPECT_FALSE(Notice().isEmpty());
        file.write(bytes.sliced(10));
        file.close();
        EXPECT_TRUE(RestUntil([&] { return Notice().isEmpty() && Shown() == TRGB{.g = 255}; }));
        EXPECT_EQ(list.MultiSelectedImagesCount(), isAlone ? 1 : 2);
    }
}

TEST_F(EditorWindow, ADamagedFileThatIsDeletedAndWrittenAnewIsMarkedAgain) {
    QFile file(folder.filePath("1b.png"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.close();
    window.GoTo(file.fileName());
    Rest();
    EXPECT_FALSE(Notice().isEmpty());
    ASSERT_TRUE(file.remove());
    EXPECT_TRUE(WaitUntil([&] { return window.Folder().ImageCount() == 2; }));
    Put("1b.png", clBlue);
    EXPECT_TRUE(BecomesShown({.b = 255}));
    EXPECT_EQ(window.Folder().SelectedFilename(), file.fileName()) << "Delete would remove its neighbour";
}

TEST_F(EditorWindow, ADocumentThatIsWrittenAnewStaysWhereItIsRead) {
    const QString file = folder.filePath("draft.pdf");
    const auto write = [&](int count) {
        TPXMultiBitmap pages;
        for (int page = 0; page < count; ++page)
            pages.AppendImage(TPXBitmap(400, 300, clBlue));
        ASSERT_TRUE(pages.Write(file, ioPDF));
    };
    const auto follow = [&](int count) {
        write(count);
        EXPECT_TRUE(RestUntil([&] { return view.IO().Params().ImageCount() == count; }));
    };
    write(6);
    ASSERT_TRUE(window.Open(file, 4));
    view.PdfViewer().SetViewRotation(pxpr90Clockwise);
    view.SetZoom(400);
    view.SetViewXY(view.ViewX() + 70, view.ViewY() + 90);
    const TPoint place(view.ViewX(), view.ViewY());
    follow(7);
    EXPECT_EQ(view.Zoom(), 400);
    EXPECT_EQ(TPoint(view.ViewX(), view.ViewY()), place);
    EXPECT_EQ(view.PdfViewer().PageIndex(), 4);
    EXPECT_EQ(view.PdfViewer().ViewRotation(), pxpr90Clockwise);
    follow(3);
    EXPECT_EQ(view.PdfViewer().PageIndex(), 2) << "the last one";
}

TEST_F(EditorWindow, AfterACopyWasSavedElsewhereTheOriginalCanBeOpened) {
    const QTemporaryDir elsewhere;
    for (const auto& [key, next] :
         {std::pair{Qt::Key_Left, TRGB{.r = 255}}, {Qt::Key_Right, TRGB{.g = 255}}}) {
        window.GoTo(folder.filePath("1.png"));
        Rest();
        view.Proc().Negative();
        view.IO().SaveToFile(elsewhere.filePath("copy.png"), 0);
        view.SetModified(false);
        Rest();
        EXPECT_EQ(window.Folder().SelectedImage(), -1) << "F2 would rename the original";
        hand.Key(key);
        Rest();
        EXPECT_EQ(Shown(), next);
    }
}

TEST_F(EditorWindow, TabLeadsToAllThatHasSomethingToShow) {
    const auto places = [](TEditorWindow& editor) {
        std::set<QWidget*> passed;
        while (passed.insert(editor.focusWidget()).second)
            THand(*editor.focusWidget()).Key(Qt::Key_Tab);
        return passed;
    };
    TEditorWindow empty;
    empty.GoTo(folder.path());
    empty.show();
    const std::set<QWidget*> expected{&empty.View(), &empty.Folder()};
    for (int i = 0; i < 100 && places(empty) != expected; ++i) // the list of layers is filled later
        Rest();
    EXPECT_EQ(places(empty), expected);
    EXPECT_TRUE(places(window).contains(&view));
}

TEST_F(EditorWindow, SpacePressedTwiceDoesNotSave) {
    view.Proc().Negative();
    bool wasAsked = false;
    QTimer::singleShot(500, &window, [&] {
        QWidget* question = QApplication::activeModalWidget();
        ASSERT_TRUE(wasAsked = question);
        QWidget* focused = question->focusWidget() ? question->focusWidget() : question;
        THand(*focused).Key(Qt::Key_Space);
        EXPECT_TRUE(question->isVisible());
        THand(*question).Key(Qt::Key_Escape);
        EXPECT_FALSE(QApplication::activeModalWidget()) << "asked twice";
    });
    for (const Qt::Key key : {Qt::Key_Space, Qt::Key_Backspace, Qt::Key_Space}) // while the program is busy
        hand.Key(key);
    EXPECT_TRUE(WaitUntil([&] { return wasAsked; }));
    Rest();
    EXPECT_TRUE(view.Modified());
    EXPECT_EQ(Shown(), (TRGB{.b = 255, .g = 255}));
}

TEST_F(EditorWindow, NoDraftIsSavedWhileTheMouseTurnsThePicture) {
    view.SetMouseInteractGeneral({miRotateTool});
    hand.Press({100, 600});
    hand.Move({140, 600});
    ASSERT_TRUE(WaitUntil([&] { return view.Modified(); }));
    TPixolanViewLayersSave save;
    save.SetPixolanView(&view);
    EXPECT_TRUE(save.Execute());
    ASSERT_TRUE(WaitUntil([&] { return !view.Modified(); }));
    hand.Release({140, 600});
    EXPECT_FALSE(view.Modified()) << "it has become another one";
}

TEST_F(EditorWindow, ButtonsForFramesLeadFromAPhotographToTheNextOne) {
    QDir(folder.path()).mkdir("0");
    window.Folder().RefreshFileList();
    ASSERT_TRUE(WaitUntil([&] { return window.Folder().ImageCount() == 3; }));
    TPixolanViewSeekNext next;
    TPixolanViewSeekPrior prior;
    next.SetPixolanView(&view);
    prior.SetPixolanView(&view);
    EXPECT_TRUE(next.Execute());
    EXPECT_TRUE(BecomesShown({.g = 255}));
    EXPECT_FALSE(next.Execute());
    EXPECT_TRUE(prior.Execute());
    EXPECT_TRUE(BecomesShown({.r = 255}));
    EXPECT_FALSE(prior.Execute()) << "there is only a folder before it";
}

TEST_F(EditorWindow, WhoGoesOnLooksAtTheNextPictureOrRetouchesThatToo) {
    view.SetMouseInteractLayers({mlCreateTextLayers});
    window.GoTo(folder.filePath("2.png"));
    EXPECT_TRUE(view.MouseInteractLayers().IsEmpty());
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miScroll));
    view.SetMouseInteractGeneral({miCloneTool});
    window.GoTo(folder.filePath("1.png"));
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miCloneTool));
}

TEST_F(EditorWindow, AMenuInTheFolderAsksNothingAboutTheOpenPicture) {
    TPixolanFolderMView& files = window.Folder();
    Rest();
    // Meanwhile another program writes the shown file anew.
    QWidget* menu = OpenMenuInFolder("2.png");
    ASSERT_TRUE(menu);
    Put("1.png", clBlue);
    files.RefreshFileList();
    Rest();
    menu->close();
    EXPECT_TRUE(BecomesShown({.b = 255}));
    EXPECT_EQ(files.SelectedFilename(), folder.filePath("1.png"));

    view.Proc().Negative();
    ASSERT_TRUE(view.Modified());
    menu = OpenMenuInFolder("2.png");
    ASSERT_TRUE(menu);
    EXPECT_FALSE(QApplication::activeModalWidget());
    EXPECT_EQ(files.SelectedFilename(), folder.filePath("2.png"));
    menu->close();
    // After the menu has closed, the folder marks the picture that the window shows.
    Rest();
    EXPECT_EQ(files.SelectedFilename(), folder.filePath("1.png"));
    view.SetModified(false);

    window.ShowNothing();
    menu = OpenMenuInFolder("2.png");
    ASSERT_TRUE(menu);
    menu->close();
    Rest();
    Rest();
    EXPECT_TRUE(view.IsEmpty());
    EXPECT_EQ(files.SelectedImage(), -1) << "a click opens the file";

    QDir(folder.path()).mkdir("0");
    files.RefreshFileList();
    Rest();
    menu = OpenMenuInFolder("0");
    ASSERT_TRUE(menu);
    menu->close();
    Rest();
    Rest();
    EXPECT_EQ(files.SelectedFilename(), folder.filePath("0"));
}

TEST_F(EditorWindow, APictureStaysOpenWhenItsFolderIsRenamedInTheList) {
    TPixolanFolderMView& files = window.Folder();
    const QString before = folder.filePath("other"), after = folder.filePath("another");
    QDir().mkdir(before);
    Put("other/3.png", clBlue);
    window.GoTo(before + "/3.png");
    view.Proc().Negative();
    ASSERT_TRUE(SavePicture(view, before + "/3.png"));
    ASSERT_TRUE(files.OpenParentFolder());
    Rest();
    ASSERT_EQ(files.SelectedFilename(), before);
    ASSERT_TRUE(files.RenameFile(files.SelectedImage(), "another"));
    Rest();
    Rest();
    EXPECT_EQ(view.IO().Params().Filename, after + "/3.png");
    EXPECT_TRUE(view.Proc().CanUndo());
    EXPECT_FALSE(view.Modified());

    // But it goes with a folder that is deleted.
    QDir(after).removeRecursively();
    files.OnFileMoved(files, after, {});
    Rest();
    EXPECT_FALSE(view.Proc().CanUndo());
}

TEST_F(EditorWindow, AMenuInAnotherFolderLeavesTheOpenPicture) {
    TPixolanFolderMView& files = window.Folder();
    const QString otherFolder = folder.filePath("other");
    QDir().mkdir(otherFolder);
    Put("other/3.png", clBlue);
    files.SetFolder(otherFolder);
    Rest();
    QWidget* menu = OpenMenuInFolder("other/3.png");
    ASSERT_TRUE(menu);
    menu->close();
    Rest();
    Rest();
    EXPECT_EQ(Shown(), TRGB{.r = 255});

    // But when a command of the menu moves the shown file away, the next picture is opened.
    files.SetFolder(folder.path());
    Rest();
    menu = OpenMenuInFolder("1.png");
    ASSERT_TRUE(menu);
    menu->close();
    EXPECT_TRUE(files.MoveSelectedFilesToFolder(otherFolder));
    EXPECT_TRUE(BecomesShown({.g = 255}));
}

TEST_F(EditorWindow, AllSelectedPicturesAreTurned) {
    TPixolanFolderMView& files = window.Folder();
    Rest();
    files.SelectAll();
    TPixolanMViewRotateRight turn(nullptr, /*autoSaveChanges=*/true);
    turn.SetPixolanMView(&files);
    EXPECT_TRUE(turn.Execute());
    for (const char* name : {"1.png", "2.png"}) {
        TPXBitmap stored;
        ASSERT_TRUE(stored.Read(folder.filePath(name)));
        EXPECT_TRUE(stored.IsSize(2000, 3000)) << name;
    }
    EXPECT_EQ(files.MultiSelectedImagesCount(), 2);
    EXPECT_EQ(files.SelectedFilename(), folder.filePath("1.png")) << "the folder has scrolled away";
    EXPECT_TRUE(WaitUntil([&] { return view.PXBitmap()->Width() == 2000; }));
}

TEST_F(EditorWindow, AnArchiveIsAFolder) {
    window.GoTo(TestData("archives/album.zip"));
    EXPECT_TRUE(WaitUntil([&] { return window.Folder().IsInArchive() && !view.IsEmpty(); }));
    // If the archive is only selected, the window must not show another picture.
    window.Folder().OpenParentFolder();
    CallHandler(window.Folder().OnImageSelect, window.Folder(), window.Folder().SelectedImage());
    Rest();
    EXPECT_TRUE(Notice().endsWith("to open album.zip.")) << Notice().toStdString();
    EXPECT_TRUE(view.IsEmpty());
}

TEST_F(EditorWindow, AnArchiveThatAnotherProgramReplacesIsFollowed) {
    const auto pack = [&](const QStringList& names) {
        QProcess::execute("python3", QStringList{"-m", "zipfile", "-c", folder.filePath("new")} + names);
        std::filesystem::rename(folder.filePath("new").toStdString(),
                                folder.filePath("album.zip").toStdString());
    };
    Put("3.png", clBlue);
    const QString first = folder.filePath("1.png"), second = folder.filePath("2.png"),
                  third = folder.filePath("3.png");
    pack({first, second, third});
    window.GoTo(folder.filePath("album.zip/2.png"));
    Rest();
    ASSERT_EQ(Shown(), (TRGB{.g = 255}));
    Put("2.png", clRed);
    pack({first, second, third});
    EXPECT_TRUE(BecomesShown({.r = 255}));
    pack({first, third});
    EXPECT_TRUE(RestUntil([&] { return window.Folder().ImageCount() == 2; }));
    EXPECT_EQ(Shown(), (TRGB{.r = 255})) << "it may be saved elsewhere";
    hand.Key(Qt::Key_Right);
    EXPECT_TRUE(BecomesShown({.b = 255}));

    ASSERT_TRUE(QFile::resize(second, 20));
    pack({first, second});
    window.GoTo(folder.filePath("album.zip/2.png"));
    Rest();
    EXPECT_FALSE(Notice().isEmpty());
    Put("2.png", clLime);
    pack({first, second});
    EXPECT_TRUE(RestUntil([&] { return Notice().isEmpty() && Shown() == TRGB{.g = 255}; }));
}

TEST_F(EditorWindow, WhoBrowsesByKeysIsNotHeldByAnAnimation) {
    QFile::copy(TestData("gif/two_frames.gif"), folder.filePath("1b.gif"));
    window.Folder().RefreshFileList();
    ASSERT_TRUE(WaitUntil([&] { return window.Folder().ImageCount() == 3; }));
    for (const bool moves : {true, false}) {
        window.GoTo(folder.filePath("1b.gif"));
        Rest();
        view.SetPlaying(moves);
        if (!moves)
            for (const int frame : {0, 1}) {
                EXPECT_TRUE(WaitUntil([&] { return view.IO().Params().ImageIndex() == frame; }));
                hand.Key(Qt::Key_Space);
            }
        else
            hand.Key(Qt::Key_Space);
        EXPECT_TRUE(BecomesShown({.g = 255})) << moves;
    }
}

TEST_F(EditorWindow, WhoBrowsesByKeysLeavesADocumentAtItsEnds) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("1b.pdf"));
    window.Folder().RefreshFileList();
    ASSERT_TRUE(WaitUntil([&] { return window.Folder().ImageCount() == 3; }));
    for (const auto& [key, next] : {std::pair(Qt::Key_Space, "2.png"),
                                    {Qt::Key_Backspace, "1.png"},
                                    {Qt::Key_Right, "2.png"},
                                    {Qt::Key_Left, "1.png"}}) {
        window.GoTo(folder.filePath("1b.pdf"));
        Rest();
        view.PdfViewer().SetShowAllPages(false);
        const int last = view.PdfViewer().PageCount() - 1;
        const bool isForward = next == std::string("2.png");
        view.PdfViewer().SetPageIndex(isForward ? last - 1 : 1);
        hand.Key(key);
        Rest();
        EXPECT_EQ(view.PdfViewer().PageIndex(), isForward ? last : 0);
        hand.Key(key);
        EXPECT_TRUE(WaitUntil([&] { return view.IO().Params().Filename == folder.filePath(next); })) << next;
    }
}

TEST_F(EditorWindow, ADocumentIsReadByWheelAndArrowKeys) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("1b.pdf"));
    window.GoTo(folder.filePath("1b.pdf"));
    Rest();
    const auto page = [&] { return view.PdfViewer().PageIndex(); };
    const int last = view.PdfViewer().PageCount() - 1;
    ASSERT_GT(last, 0);
    const std::function<void(int)> ways[] = {
        [&](int step) { hand.Key(step > 0 ? Qt::Key_Right : Qt::Key_Left); },
        [&](int step) { hand.Key(step > 0 ? Qt::Key_Down : Qt::Key_Up); },
        [&](int step) {
            TurnWheel({200, 200}, -step);
        },
    };
    for (const bool showsAll : {true, false})
        for (const double zoom : {view.Zoom(), 2 * view.Zoom()})
            for (const auto& turn : showsAll ? std::span(ways, 1) : std::span(ways)) {
                SCOPED_TRACE(testing::Message() << showsAll << ", " << zoom << ", " << &turn - ways);
                view.PdfViewer().SetShowAllPages(showsAll);
                view.SetZoom(zoom);
                view.PdfViewer().SetPageIndex(0);
                for (const auto& [step, end] : {std::pair(1, last), {-1, 0}}) {
                    for (int i = 0; i < 1000 && page() != end; ++i)
                        turn(step);
                    EXPECT_EQ(page(), end);
                    if (&turn != ways) // Left and Right go on to the next file
                        turn(step);
                }
            }
    EXPECT_EQ(window.Folder().ShownFile(), folder.filePath("1b.pdf"));
}

TEST_F(EditorWindow, KeysReadADocumentToTheEndOfEachPage) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("1b.pdf"));
    window.GoTo(folder.filePath("1b.pdf"));
    Rest();
    view.PdfViewer().SetShowAllPages(false);
    view.SetZoom(8 * view.Zoom());
    view.PdfViewer().SetPageIndex(0);
    hand.Key(Qt::Key_PageUp);
    EXPECT_EQ(view.ViewY(), 0);
    const int last = view.PdfViewer().PageCount() - 1;
    for (const auto& [key, end] : {std::pair(Qt::Key_PageDown, last), {Qt::Key_PageUp, 0}})
        for (int i = 0; i < 1000 && view.PdfViewer().PageIndex() != end; ++i) {
            const int page = view.PdfViewer().PageIndex(), y = view.ViewY(), bottom = view.GetMaxViewXY().Y;
            ASSERT_GT(bottom, 0);
            hand.Key(key);
            if (view.PdfViewer().PageIndex() != page) {
                EXPECT_EQ(y, key == Qt::Key_PageDown ? bottom : 0);
                EXPECT_EQ(view.ViewY(), key == Qt::Key_PageDown ? 0 : view.GetMaxViewXY().Y);
            }
        }
    EXPECT_EQ(view.PdfViewer().PageIndex(), 0);
}

TEST_F(EditorWindow, KeysReadADocumentThatAClickInTheFolderHasOpened) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("1b.pdf"));
    TEditorFolder& files = window.Folder();
    files.RefreshFileList();
    ASSERT_TRUE(WaitUntil([&] { return files.ImageCount() == 3; }));
    const int document = files.FilenameToIndex(folder.filePath("1b.pdf"));
    const TRect cell = files.ImageRect(document);
    THand list(files);
    const auto click = [&] {
        files.setFocus();
        list.Click({(cell.Left + cell.Right) / 2, (cell.Top + cell.Bottom) / 2});
        Rest();
    };
    click();
    EXPECT_EQ(files.ShownEntry(), document);
    EXPECT_TRUE(view.hasFocus());
    click(); // as the second half of a double click
    EXPECT_TRUE(view.hasFocus());

    files.Choose(document - 1);
    Rest();
    files.setFocus();
    list.Key(Qt::Key_Right);
    Rest();
    EXPECT_EQ(files.ShownEntry(), document);
    EXPECT_TRUE(files.hasFocus());
}

TEST_F(EditorWindow, ADocumentKeepsItsPlaceWhenTheWindowChangesItsWidth) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("1b.pdf"));
    window.GoTo(folder.filePath("1b.pdf"));
    Rest();
    const QSize before = window.size();
    for (const QSize size : {QSize(before.width() / 2, before.height()), before}) {
        window.resize(size);
        Rest();
        EXPECT_EQ(view.PdfViewer().PageIndex(), 0);
        EXPECT_EQ(view.ViewY(), 0);
    }
}

TEST_F(EditorWindow, AFaxIsPrintedWholeAndWithWhatWasWrittenOnIt) {
    TPXMultiBitmap pages;
    for (const TColor color : {clRed, clBlue, clLime})
        pages.AppendImage(TPXBitmap(400, 300, color));
    ASSERT_TRUE(pages.Write(folder.filePath("fax.tif"), ioTIFF));
    window.GoTo(folder.filePath("fax.tif"), 1);
    view.LayersAdd(pxsRectangle, TRect{100, 100, 300, 200}, clRed, 1, clRed);
    std::optional<TPrintedPages> paper;
    const hand::TInDialog<TfpxPrnForm3> user([&](TfpxPrnForm3& form) {
        paper.emplace();
        form.btnPrint->click();
    });
    TPixolanViewDoPrintPreviewDialog print;
    print.SetPixolanView(&view);
    print.Execute();
    ASSERT_TRUE(paper);
    const QList<QImage> printed = paper->Pages();
    ASSERT_EQ(printed.size(), 3);
    EXPECT_FALSE(BoxOfColor(printed[0], Qt::red).isEmpty());
    EXPECT_FALSE(BoxOfColor(printed[1], Qt::red).isEmpty());
    EXPECT_TRUE(view.Modified());
    view.SetModified(false);
}

TEST_F(EditorWindow, ContactSheetsOfAProtectedDocumentAskForNoPassword) {
    QFile::copy(TestData("pdf/protected.pdf"), folder.filePath("book.pdf"));
    int asked = 0;
    const TTemporarily<TPXPasswordEvent> asking(
        PXGlobalSettings().OnPassword,
        [&](void*, const QString&, TIOFileType, QString& password, bool& handled) {
            handled = ++asked;
            password = "sesame";
        });
    window.GoTo(folder.filePath("book.pdf"));
    ASSERT_EQ(asked, 1);
    std::optional<TPrintedPages> paper;
    const hand::TInDialog<TfpxPrnForm3> user([&](TfpxPrnForm3& form) {
        const auto listed = [&] { return BoxOfColor(form.PixolanMView1->grab().toImage(), Qt::white); };
        EXPECT_TRUE(WaitUntil([&] { return listed().height() > 120; })) << "an icon in place of the page";
        paper.emplace();
        form.btnPrint->click();
    });
    QMenu& file = *window.menuBar()->actions().front()->menu();
    emit file.aboutToShow();
    const QList<QAction*> items = file.actions();
    (*std::ranges::find_if(items, [](QAction* item) { return item->text().contains("&Pages"); }))->trigger();
    ASSERT_TRUE(paper);
    EXPECT_EQ(paper->Pages().size(), 1);
    EXPECT_EQ(asked, 1);
}

TEST_F(EditorWindow, ContactSheetsNameADocumentThatTheyCantShow) {
    QFile::copy(TestData("pdf/protected.pdf"), folder.filePath("book.pdf"));
    const TTemporarily<TPXPasswordEvent> declining(
        PXGlobalSettings().OnPassword,
        [](void*, const QString&, TIOFileType, QString&, bool& handled) { handled = true; });
    TEditorFolder& files = window.Folder();
    files.RefreshFileList();
    ASSERT_TRUE(WaitUntil([&] { return files.ImageCount() == 3; }));
    const int book = files.FilenameToIndex(folder.filePath("book.pdf"));
    ASSERT_TRUE(WaitUntil([&] { return files.GetImageType(book) == pxftFile; })) << "has been tried";
    std::optional<TPrintedPages> paper;
    const hand::TInDialog<TfpxPrnForm3> user([&](TfpxPrnForm3& form) {
        paper.emplace();
        form.btnPrint->click();
    });
    QMenu& file = *window.menuBar()->actions().front()->menu();
    emit file.aboutToShow();
    const QList<QAction*> items = file.actions();
    (*std::ranges::find_if(items, [](QAction* item) {
        return item->text().contains("the &Folder");
    }))->trigger();
    ASSERT_TRUE(paper);
    EXPECT_TRUE(paper->Text().contains("book.pdf"));
}

TEST_F(EditorWindow, WhatIsHiddenStaysHidden) {
    const QString arrangement = folder.filePath("window.ini");
    const auto start = [&] {
        auto next = std::make_unique<TEditorWindow>();
        next->KeepArrangementIn(arrangement);
        next->show();
        return next;
    };
    const auto tools = [](const auto& editor) { return editor->template findChild<QToolBar*>("Tools"); };
    {
        const auto first = start();
        EXPECT_TRUE(tools(first)->isVisible());
        for (QToolBar* toolbar : first->findChildren<QToolBar*>(Qt::FindDirectChildrenOnly))
            toolbar->hide();
        first->Folder().SetSortOrder(pxsbCreateDate);
        for (const QAction* command : first->actions())
            if (command->shortcut() == QKeySequence(Qt::Key_F11)) // hides everything for a while
                const_cast<QAction*>(command)->trigger();
        first->close();
    }
    {
        const auto second = start();
        EXPECT_FALSE(second->isFullScreen());
        EXPECT_TRUE(second->menuBar()->isVisible());
        EXPECT_TRUE(second->Folder().isVisible());
        EXPECT_FALSE(tools(second)->isVisible());
        EXPECT_EQ(second->Folder().SortOrder(), pxsbCreateDate);
        // The keys of hidden tools still work. Those for documents only exist with a document.
        const auto hasKey = [&](const char* key) {
            const QList<QAction*> commands = second->actions();
            return std::ranges::count(commands, QKeySequence(key), &QAction::shortcut) == 1;
        };
        EXPECT_TRUE(WaitUntil([&] { return hasKey("Ctrl+Z"); }));
        QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("book.pdf"));
        second->GoTo(folder.filePath("book.pdf"));
        Rest();
        EXPECT_FALSE(hasKey("Ctrl+Z"));
        EXPECT_TRUE(hasKey("Ctrl+O"));
    }
    for (const QByteArray damage :
         {"", "\0\xff[[", "[General]\nparts=@ByteArray(\\0\\0\\0\\xff)\norder=200\n"}) {
        QFile file(arrangement);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(damage) == damage.size());
        file.close();
        const auto next = start();
        EXPECT_TRUE(tools(next)->isVisible());
        EXPECT_EQ(next->Folder().SortOrder(), window.Folder().SortOrder());
    }
}

TEST_F(EditorWindow, AFileThatIsDroppedOnTheFolderIsPutThere) {
    const QTemporaryDir elsewhere;
    ASSERT_TRUE(TPXBitmap(30, 20, clBlue).Write(elsewhere.filePath("new.png")));
    QMimeData files;
    files.setUrls({QUrl::fromLocalFile(elsewhere.filePath("new.png"))});
    QWidget& list = window.Folder();
    const QPoint place(5, list.height() - 5);
    QDragEnterEvent enter(place, Qt::CopyAction, &files, Qt::LeftButton, {});
    QApplication::sendEvent(&list, &enter);
    QDropEvent drop(place, Qt::CopyAction, &files, Qt::LeftButton, {});
    QApplication::sendEvent(&list, &drop);
    EXPECT_TRUE(WaitUntil([&] { return QFile::exists(folder.filePath("new.png")); }));
    Rest();
    EXPECT_EQ(window.Folder().Folder(), folder.path() + '/');
}

TEST_F(EditorWindow, TheEditorsOwnButtonsAreSeenOnADarkDesktop) {
    const auto lightness = [&] {
        const QList<QAction*> buttons = window.Folder().Toolbar().actions();
        const QImage icon = buttons[1]->icon().pixmap(16).toImage();
        int sum = 0, count = 0;
        for (int y = 0; y < icon.height(); ++y)
            for (int x = 0; x < icon.width(); ++x)
                if (const QRgb pixel = icon.pixel(x, y); qAlpha(pixel) > 128 && ++count)
                    sum += qGray(pixel);
        return sum / std::max(count, 1);
    };
    const int before = lightness();
    QPalette dark = QApplication::palette();
    dark.setColor(QPalette::Window, QColor(30, 30, 30));
    window.setPalette(dark);
    EXPECT_GT(lightness(), before + 50);
}

// A picture of a microscope tells no resolution, but shows a scale bar.
TEST_F(EditorWindow, TheLengthOfAMeasuredLineGivesTheScale) {
    const QScopeGuard restore(
        [unit = PXGlobalSettings().DefaultMeasureUnit()] { PXGlobalSettings().SetDefaultMeasureUnit(unit); });
    Put("3.png", clBlue);
    TIOParams untold;
    untold.UpdateDpi(dpiResetToDefault);
    ASSERT_TRUE(TPXBitmap(500, 400, clRed).Write(folder.filePath("other.png"), &untold));
    const auto setScale = [&] {
        for (const QAction* title : window.menuBar()->actions()) {
            emit title->menu()->aboutToShow();
            for (QAction* item : title->menu()->actions())
                if (item->text().remove('&').startsWith("Set Scale"))
                    return item->trigger();
        }
        FAIL() << "no such command";
    };
    const auto told = [&] {
        Rest();
        return window.statusBar()->findChild<QLabel*>()->text().toStdString();
    };
    const auto measure = [&] { // 400 pixels of the window
        hand.Drag({{100, 100}, {500, 100}});
        return told();
    };
    setScale();
    Rest();
    ASSERT_TRUE(view.MouseInteractGeneral().Has(miMeasureLength));
    {
        const hand::TInDialog<QDialog> user([](QDialog& form) {
            form.findChild<QDoubleSpinBox*>()->setValue(50);
            auto* units = form.findChild<QComboBox*>();
            units->setCurrentIndex(units->findData(int(pxuMicrons)));
            form.accept();
        });
        EXPECT_TRUE(QString::fromStdString(measure()).endsWith("Pixels = 50 Microns"));
        EXPECT_EQ(user.Count, 1);
    }
    EXPECT_EQ(measure(), "50 Microns");
    view.Proc().Resample(1500, 1000, rfNone);
    Rest();
    view.Fit(false);
    EXPECT_EQ(measure(), "50 Microns");
    view.Proc().Undo();
    view.SetModified(false);

    // The next picture of the same camera has the same scale, and any other has none.
    EXPECT_TRUE(window.Open(folder.filePath("3.png")));
    EXPECT_EQ(measure(), "50 Microns (scale of 1.png)");
    EXPECT_TRUE(window.Open(folder.filePath("other.png")));
    EXPECT_EQ(told().find("Microns"), std::string::npos) << "that was measured in the picture before";
    EXPECT_TRUE(QString::fromStdString(measure()).endsWith("Pixels"));

    EXPECT_TRUE(window.Open(folder.filePath("1.png")));
    EXPECT_EQ(measure(), "50 Microns");
    window.ShowNothing();
    QImage copied(3000, 2000, QImage::Format_RGB32);
    copied.fill(Qt::red);
    QGuiApplication::clipboard()->setImage(copied);
    TPixolanViewPasteFromClipboard paste;
    paste.SetPixolanView(&view);
    ASSERT_TRUE(paste.Execute());
    Rest();
    view.SetMouseInteractGeneral({miMeasureLength});
    EXPECT_TRUE(QString::fromStdString(measure()).endsWith("Pixels"));
    view.SetModified(false);
    EXPECT_TRUE(window.Open(folder.filePath("other.png")));

    // A figure is copied with its decimals, and an angle doesn't depend on where it was begun.
    auto& figure = *window.statusBar()->findChild<QLabel*>();
    hand.Drag({{100, 100}, {200, 170}});
    hand::Mouse(figure, QEvent::MouseButtonDblClick, {8, figure.height() / 2});
    EXPECT_EQ(figure.selectedText(), "122.07");
    view.SetMouseInteractGeneral({miMeasureAngle});
    for (const auto& [from, to] : {std::pair(TPoint{300, 200}, TPoint{300, 300}), {{300, 300}, {300, 200}}}) {
        for (const TPoint point : {from, {200, 200}, to}) {
            hand.Move(point);
            hand.Press(point);
            hand.Release(point);
        }
        EXPECT_EQ(figure.text(), "Angle: 45.0°");
    }
}

TEST_F(EditorWindow, AnAnimationMovesUntilSomebodyWorksOnIt) {
    window.GoTo(TestData("gif/two_frames.gif"));
    const auto frame = [&] { return view.IO().Params().ImageIndex(); };
    EXPECT_TRUE(WaitUntil([&] { return frame() == 1; }));
    window.OpenAgain();
    EXPECT_TRUE(WaitUntil([&] { return frame() == 0; }));
    view.SetMouseInteractGeneral({miSelect});
    EXPECT_TRUE(WaitUntil([&] { return !view.Playing(); }));
    EXPECT_EQ(frame(), 0);

    Rest(); // the slider shows the state of the window only then
    auto& frames = *window.statusBar()->findChild<QSlider*>();
    for (const auto& [action, shown] :
         {std::pair(QSlider::SliderToMaximum, 1), {QSlider::SliderToMinimum, 0}}) {
        frames.triggerAction(action);
        Rest();
        EXPECT_EQ(frame(), shown);
        EXPECT_FALSE(view.Playing());
    }
    view.SetPlaying(true);
    view.Proc().Negative();
    EXPECT_FALSE(view.Playing()); // it would go on if the frame was saved at once
}

// Every word is replaced, as by a file of translations.
TEST(EditorWords, NoneStayEnglish) {
    for (int word = 0; word < PXMsg_Count; ++word)
        SetCustomizedWord(msEnglish, TMsgLanguageWords(word), LookupMsgWord(TMsgLanguageWords(word)) + '~');
    const QScopeGuard restore(ClearCustomizedWords);
    TEditorWindow window;
    window.show();
    QStringList english;
    const auto look = [&](QString text) {
        text = text.section('\t', 0, 0);
        if (text.contains(QRegularExpression("[a-z]{3}")) && !text.contains('~'))
            english += text;
    };
    const std::function<void(QMenu&)> lookInto = [&](QMenu& menu) {
        emit menu.aboutToShow();
        for (const QAction* item : menu.actions()) {
            look(item->text());
            if (item->menu())
                lookInto(*item->menu());
        }
    };
    for (const QAction* title : window.menuBar()->actions()) {
        look(title->text());
        lookInto(*title->menu());
    }
    for (const QDockWidget* panel : window.findChildren<QDockWidget*>())
        look(panel->windowTitle());
    for (const QToolBar* toolbar : window.findChildren<QToolBar*>()) {
        look(toolbar->windowTitle());
        for (const QAction* button : toolbar->actions())
            look(button->toolTip());
    }
    for (const QLabel* label : window.findChildren<QLabel*>())
        look(label->text());
    for (int shape = pxsEllipse; shape <= pxsPan; ++shape)
        look(GetShapeName(TPXShape(shape)));
    for (int filter = 0; filter < GetFilterPresetCount(); ++filter)
        look(GetFilterPresetName(filter));
    const TFailureReasons reasons;
    ReportFailureReason("The file is empty");
    look(reasons.Texts.value(0));
    TIOParams tiff;
    tiff.FileType = ioTIFF;
    look(tiff.FileTypeStr());
    EXPECT_EQ(english.join(" | "), "");
}
