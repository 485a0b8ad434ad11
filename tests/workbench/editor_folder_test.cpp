// What the list of files does, and how the editor follows files that other programs change.
#include <algorithm>
#include <filesystem>

#include <QAccessible>
#include <QDir>
#include <QDockWidget>
#include <QDropEvent>
#include <QLineEdit>
#include <QMenuBar>
#include <QMimeData>
#include <QProcess>
#include <QStatusBar>
#include <QToolBar>

#include "actions/pxxActionsLayers.h"
#include "actions/pxxActionsMulti.h"
#include "bitmap/lists/multi_bitmap.h"
#include "dialogs/hand.h"
#include "foundation/pxsettings.h"
#include "io/pxxSevenZip.h"
#include "params/io_params.h"
#include "pdf/pdf_viewer.h"
#include "support/read_file.h"
#include "support/shell.h"
#include "support/test_data.h"
#include "support/typed_password.h"
#include "viewer/services/picture_files.h"
#include "workbench/open_editor.h"

using namespace pixolan;

TEST_F(EditorWindow, ADamagedFileIsNeverShownAsAnotherOne) {
    // Opening the file for writing creates it, and the temporary object closes it at once, which
    // leaves a file of zero bytes.
    QFile(folder.filePath("damaged.jpg")).open(QIODevice::WriteOnly);
    window.GoTo(folder.filePath("damaged.jpg"));
    Rest();
    EXPECT_TRUE(view.IsEmpty());
    EXPECT_TRUE(window.windowTitle().startsWith("damaged.jpg - ")) << window.windowTitle().toStdString();
    EXPECT_TRUE(Notice().startsWith("damaged.jpg can't be opened.\n\n")) << Notice().toStdString();
    EXPECT_TRUE(Notice().endsWith("The file is empty")) << Notice().toStdString();
    // The notice is drawn in the view, so a screen reader has to get the same text as the
    // description.
    EXPECT_EQ(QAccessible::queryAccessibleInterface(&view)->text(QAccessible::Description), Notice());
    EXPECT_FALSE(view.Modified());

    // A medical report is a valid file, but has no picture.
    TPixolanIO report;
    report.PXBitmap()->Allocate(1, 1, clRed);
    // One pixel has to be allocated to have something to save, but the file is marked as
    // containing no image. Reading has to heed the mark.
    report.Params().DICOM_ContainsImage = false;
    report.SaveToFile(folder.filePath("report.dcm"), 0);
    EXPECT_FALSE(window.Open(folder.filePath("report.dcm")));
    EXPECT_TRUE(Notice().endsWith("There is no picture in the file")) << Notice().toStdString();

    // If half of a photograph is missing, the user is told that the file is damaged.
    Put("half.jpg", clRed);
    QFile half(folder.filePath("half.jpg"));
    half.resize(half.size() / 2);
    // Here opening succeeds, in contrast to the empty file: what could be read is shown, and the
    // status bar tells about the damage.
    EXPECT_TRUE(window.Open(half.fileName()));
    EXPECT_TRUE(window.statusBar()->currentMessage().startsWith("half.jpg: The data is damaged"))
        << window.statusBar()->currentMessage().toStdString();
    ASSERT_TRUE(QDir(folder.path()).mkdir("aside"));
    window.Folder().RefreshFileList();
    window.Folder().SetSelectedImage(0);
    // The new folder stands before the files and has index 0. The handler is called directly, as
    // for a choice made in the list, and has to clear the picture together with the message about
    // damage.
    window.Folder().OnImageSelect(window.Folder(), 0);
    EXPECT_TRUE(WaitUntil([&] { return view.IsEmpty(); }));
    EXPECT_EQ(window.statusBar()->currentMessage(), "") << "a folder isn't damaged";

    window.GoTo(folder.filePath("2.png"));
    EXPECT_TRUE(WaitUntil([&] { return Notice().isEmpty(); }));
    EXPECT_EQ(Shown(), TRGB{.g = 255});

    // If the file that is shown has been damaged meanwhile, its picture stays.
    QFile(folder.filePath("2.png")).resize(20);
    // Twenty bytes are too few for a picture, so opening fails. The green picture from before the
    // damage may be the last copy and must stay.
    EXPECT_FALSE(window.Open(folder.filePath("2.png")));
    EXPECT_EQ(Shown(), TRGB{.g = 255});

    // After the damaged file has been moved away, the next one is shown.
    window.GoTo(folder.filePath("damaged.jpg"));
    Rest();
    EXPECT_TRUE(window.Folder().MoveSelectedFilesToFolder(folder.filePath("aside")));
    // The names are sorted, so half.jpg follows damaged.jpg and takes its place once that is gone.
    EXPECT_TRUE(WaitUntil([&] { return view.IO().Params().Filename == half.fileName(); }));
}

TEST_F(EditorWindow, ADamagedPageIsSteppedOver) {
    // The unusual width is 4660, stored in the file as the bytes 34 12 00 00. It marks the middle
    // page, so that this page can be found and damaged among the bytes.
    constexpr int width = 0x1234;
    TPXMultiBitmap pages;
    for (const int size : {300, width, 300})
        pages.AppendImage(TPXBitmap(size, 10, clBlue));
    const QString fileName = folder.filePath("pages.tif");
    ASSERT_TRUE(pages.Write(fileName, ioTIFF));
    QByteArray bytes = ReadFile(fileName);
    // The lengths are given because the bytes contain zeros, at which a plain string would end. A
    // width of 0 makes the middle page unreadable and leaves the other two as they are.
    bytes.replace(QByteArray("\x34\x12\0\0", 4), QByteArray(4, '\0'));
    QFile file(fileName);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size());
    file.close();
    ASSERT_TRUE(window.Open(fileName));
    // The first key leads to the damaged page, while the size still is that of the page before.
    // The second has to get past it to page 3 instead of being stuck.
    for (const char* state : {"300 x 10 pixels, 2 of 3 can't be opened", "300 x 10 pixels, 3 of 3"}) {
        hand.Key(Qt::Key_PageDown);
        Rest();
        const QList<QLabel*> labels = window.statusBar()->findChildren<QLabel*>();
        EXPECT_TRUE(std::ranges::any_of(labels, [&](QLabel* label) { return label->text() == state; }))
            << state;
    }
}

TEST_F(EditorWindow, WhoCallsOffThePasswordMayChooseTheDocumentAgain) {
    QFile::copy(TestData("pdf/protected.pdf"), folder.filePath("book.pdf"));
    window.Folder().RefreshFileList();
    TPixolanFolderMView& files = window.Folder();
    ASSERT_TRUE(WaitUntil([&] { return files.ImageCount() == 3; }));
    // The number of buttons tells whether the toolbar has already been changed for a document.
    const auto buttons = [&] { return window.findChild<QToolBar*>()->actions().size(); };
    const auto before = buttons();
    int asked = 0;
    const TTypedPassword user([&] {
        // The delay is waited for three times over in a loop of its own, so timers that would
        // switch the toolbar have had their chance to run while the password is asked for.
        const int wait = 3 * PXGlobalSettings().ProcessingDelayInterval();
        QEventLoop loop;
        QTimer::singleShot(wait, &loop, &QEventLoop::quit);
        loop.exec();
        EXPECT_EQ(buttons(), before) << "nobody knows yet what comes";
        // The first answer is empty, which calls the question off, and the second is the right
        // password.
        return ++asked == 2 ? "sesame" : "";
    });
    const TRect cell = files.ImageRect(files.FilenameToIndex(folder.filePath("book.pdf")));
    const TPoint middle{(cell.Left + cell.Right) / 2, (cell.Top + cell.Bottom) / 2};
    THand(files).Click(middle);
    EXPECT_TRUE(WaitUntil([&] { return Notice().endsWith("needs a password"); })) << Notice().toStdString();
    // The file is already selected, so this click changes nothing in the selection. It must still
    // count as a new choice and ask again.
    THand(files).Click(middle);
    EXPECT_TRUE(WaitUntil([&] { return view.IsPdfViewerEnabled() && Notice().isEmpty(); }));
    EXPECT_EQ(asked, 2);
}

TEST_F(EditorWindow, AMenuLeavesTheNameOfAFileThatIsBeingWritten) {
    TPixolanFolderMView& files = window.Folder();
    bool isWriting = false;
    // RenameFile waits until the name has been written, so the user's part has to be queued
    // beforehand. It then runs while the field has the focus.
    QTimer::singleShot(0, &files, [&] {
        auto& name = dynamic_cast<QLineEdit&>(*QApplication::focusWidget());
        name.setText("other.png");
        window.menuBar()->setFocus(Qt::MenuBarFocusReason);
        // One more round of events passes before the check, so that a renaming caused by the menu
        // would have happened. The old file still has to be there; only the view, which takes the
        // focus next, ends the writing.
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
    // The field and the file are compared by how far they move, not by where they are, as the
    // field doesn't fill the whole cell.
    QTimer::singleShot(0, &files, [&] {
        const QWidget& name = *QApplication::focusWidget();
        const auto corner = [&] {
            return files.ImageRect(files.FilenameToIndex(folder.filePath("1.png"))).ToQt();
        };
        const QPoint before = name.pos(), fileBefore = corner().topLeft();
        // These names sort before 1.png, so the file has to move by three places.
        for (const char* added : {"0.png", "00.png", "000.png"})
            Put(added, clBlue);
        files.RefreshFileList();
        Rest();
        way = name.pos() - before;
        // The list counts in pixels of the screen, while a widget's position is in Qt's units. The
        // ratio makes both comparable.
        wayOfFile = (corner().topLeft() - fileBefore) / files.devicePixelRatioF();
        // A file that has gone can't be renamed, so this ends the writing, and RenameFile below
        // has to return false.
        QFile::remove(folder.filePath("1.png"));
        files.RefreshFileList();
    });
    EXPECT_FALSE(files.RenameFile());
    // Two zeros would also be equal, so this makes sure that the file has moved at all.
    EXPECT_NE(way, QPoint());
    EXPECT_EQ(way, wayOfFile);
}

TEST_F(EditorWindow, ANameThatIsBeingWrittenStaysWhenAnotherFolderIsOpened) {
    ASSERT_TRUE(QDir(folder.path()).mkdir("sub"));
    QTimer::singleShot(0, &window, [&] {
        dynamic_cast<QLineEdit&>(*QApplication::focusWidget()).setText("other.png");
        // Changing the folder takes the file out of the list while its name is being written. The
        // name has to be given to the file nevertheless, and the open picture has to follow it.
        window.Folder().SetFolder(folder.filePath("sub"));
    });
    EXPECT_TRUE(window.Folder().RenameFile());
    EXPECT_TRUE(QFile::exists(folder.filePath("other.png")));
    Rest();
    EXPECT_EQ(view.IO().Params().Filename, folder.filePath("other.png")) << "it is still shown";
}

TEST_F(EditorWindow, TheNextPictureComesAlsoWhenAnotherProgramHasTakenThisOneAway) {
    Put("3.png", clBlue);
    Put("4.png", clWhite);
    // The picture is noted before its file is removed, and must outlive both the refreshed list
    // and the events after it.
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
    // The shown file has no place in the list any more. The way on is counted from where it was,
    // so after 2.png comes 3.png.
    hand.Key(Qt::Key_Right);
    EXPECT_TRUE(BecomesShown({.b = 255}));
    takeAway("4.png"); // the last picture
    // Nothing follows the last picture, so it stays, and the way back still leads to 3.png.
    hand.Key(Qt::Key_Right);
    Rest();
    EXPECT_EQ(Shown(), (TRGB{255, 255, 255}));
    hand.Key(Qt::Key_Left);
    EXPECT_TRUE(BecomesShown({.b = 255}));
}

// The file may be a chart in full screen that is drawn again and again.
TEST_F(EditorWindow, AFileThatAnotherProgramWritesAnewIsShownAlsoWithoutTheFolder) {
    // The list is hidden, so following the file can't depend on it being visible.
    for (QDockWidget* dock : window.findChildren<QDockWidget*>())
        dock->hide();
    Rest();
    view.SetZoom(80);
    view.SetViewXY(300, 200);
    for (const TRGB next : {TRGB{.b = 255}, TRGB{.g = 255}}) {
        Put("1.png", next.b ? clBlue : clLime);
        EXPECT_TRUE(BecomesShown(next));
        // A drawing that is renewed must not jump, so zoom and position are compared after each
        // new version.
        EXPECT_EQ(std::tuple(view.Zoom(), view.ViewX(), view.ViewY()), std::tuple(80, 300, 200));
    }
    // From here on the picture holds unsaved work, and the version on the disk must not replace
    // it, even after the list was refreshed and two rests have given time for it.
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
    // The time of the blue version is kept, because copying a file gives the copy a new one.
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
    // While this function runs, it stands for an open dialog. The new version must wait although
    // the events are handled twice, and comes after the function has returned.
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
    // The first page is white and the others are blue, so the colour tells whether the first page
    // or a later one is shown.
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
        // Index 4 is the fifth of six pages. It still exists when five are left, but not when
        // there is one.
        ASSERT_TRUE(window.Open(file, 4));
        if (isEdited) {
            // Blue becomes yellow and is saved, so the picture has undo steps but no unsaved
            // changes.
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
        // The file has one page left, and the shown one is kept as a second beside it: index 1 of
        // 2.
        EXPECT_TRUE(isAt(1, 2)) << "the shown page exists only here";
        // The edited page has to stay yellow although the file was written anew with blue at its
        // place. The page that was not edited is blue either way.
        EXPECT_EQ(Shown(), isEdited ? page : TRGB{.b = 255});
        hand.Key(Qt::Key_PageUp);
        // Once the page that exists only in the window has been left, it is no longer counted.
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
        // The first ten bytes reach the disk by the flush while the file stays open, as in a
        // download that is still running.
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(bytes.first(10)) && file.flush());
        window.GoTo(file.fileName());
        Rest();
        if (!isAlone)
            list.SetMultiSelectedImagesList({0, list.FilenameToIndex(file.fileName())});
        EXPECT_FALSE(Notice().isEmpty());
        file.write(bytes.sliced(10));
        file.close();
        EXPECT_TRUE(RestUntil([&] { return Notice().isEmpty() && Shown() == TRGB{.g = 255}; }));
        // Showing the completed file must not reduce a selection of two files to the one that is
        // shown.
        EXPECT_EQ(list.MultiSelectedImagesCount(), isAlone ? 1 : 2);
    }
}

TEST_F(EditorWindow, ADamagedFileThatIsDeletedAndWrittenAnewIsMarkedAgain) {
    // The name sorts between the two other files, so a neighbour could easily be marked in its
    // place.
    QFile file(folder.filePath("1b.png"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.close();
    window.GoTo(file.fileName());
    Rest();
    EXPECT_FALSE(Notice().isEmpty());
    ASSERT_TRUE(file.remove());
    // The list has to have noticed the removal before the file is written again, or both would
    // look like a single change.
    EXPECT_TRUE(WaitUntil([&] { return window.Folder().ImageCount() == 2; }));
    Put("1b.png", clBlue);
    EXPECT_TRUE(BecomesShown({.b = 255}));
    // The new picture alone is not enough: the mark in the list has to be on the same file, since
    // the keys for files act on the marked one.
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
    // The new number of pages shows that the changed document has been read. Until then, place and
    // zoom would be the old ones in any case.
    const auto follow = [&](int count) {
        write(count);
        EXPECT_TRUE(RestUntil([&] { return view.IO().Params().ImageCount() == count; }));
    };
    write(6);
    ASSERT_TRUE(window.Open(file, 4));
    view.PdfViewer().SetViewRotation(pxpr90Clockwise);
    view.SetZoom(400);
    view.SetViewXY(view.ViewX() + 70, view.ViewY() + 90);
    // The position is read back instead of being calculated, because the view may limit how far it
    // can be moved.
    const TPoint place(view.ViewX(), view.ViewY());
    follow(7);
    EXPECT_EQ(view.Zoom(), 400);
    EXPECT_EQ(TPoint(view.ViewX(), view.ViewY()), place);
    EXPECT_EQ(view.PdfViewer().PageIndex(), 4);
    EXPECT_EQ(view.PdfViewer().ViewRotation(), pxpr90Clockwise);
    follow(3);
    // Index 4 doesn't exist among three pages, so the last one, index 2, has to be shown.
    EXPECT_EQ(view.PdfViewer().PageIndex(), 2) << "the last one";
}

TEST_F(EditorWindow, LeftLeadsToTheNextPictureInAnArabicWindow) {
    // In a window that reads from right to left the keys change their roles, so Left leads from
    // the red 1.png to the green 2.png.
    window.setLayoutDirection(Qt::RightToLeft);
    hand.Key(Qt::Key_Left);
    EXPECT_TRUE(BecomesShown({.g = 255}));
    hand.Key(Qt::Key_Right);
    EXPECT_TRUE(BecomesShown({.r = 255}));
}

TEST_F(EditorWindow, AfterACopyWasSavedElsewhereTheOriginalCanBeOpened) {
    const QTemporaryDir elsewhere;
    // Left leads to the original and Right to the picture after it. Right is tried twice, because
    // the key may also arrive in the list.
    for (const auto& [key, next, control] : std::initializer_list<std::tuple<Qt::Key, TRGB, QWidget*>>{
             {Qt::Key_Left, {.r = 255}, &view},
             {Qt::Key_Right, {.g = 255}, &view},
             {Qt::Key_Right, {.g = 255}, &window.Folder()}}) {
        window.GoTo(folder.filePath("1.png"));
        Rest();
        // The copy is the negative, so red below can only come from the original file being read
        // again.
        view.Proc().Negative();
        view.IO().SaveToFile(elsewhere.filePath("copy.png"), 0);
        view.SetModified(false);
        Rest();
        // The view now belongs to the copy, which isn't in this folder, so no file of the list may
        // be marked.
        EXPECT_EQ(window.Folder().SelectedImage(), -1) << "F2 would rename the original";
        hand.Key(key, {}, control);
        Rest();
        EXPECT_EQ(Shown(), next);
    }
}

TEST_F(EditorWindow, ButtonsForFramesLeadFromAPhotographToTheNextOne) {
    // The folder sorts before the pictures and is the third entry. Going back from the first
    // picture must not lead into it.
    QDir(folder.path()).mkdir("0");
    window.Folder().RefreshFileList();
    ASSERT_TRUE(WaitUntil([&] { return window.Folder().ImageCount() == 3; }));
    TPixolanViewSeekNext next;
    TPixolanViewSeekPrior prior;
    next.SetPixolanView(&view);
    prior.SetPixolanView(&view);
    EXPECT_TRUE(next.Execute());
    EXPECT_TRUE(BecomesShown({.g = 255}));
    // The command reports whether there was somewhere to go, and 2.png is the last picture.
    EXPECT_FALSE(next.Execute());
    EXPECT_TRUE(prior.Execute());
    EXPECT_TRUE(BecomesShown({.r = 255}));
    EXPECT_FALSE(prior.Execute()) << "there is only a folder before it";
}

TEST_F(EditorWindow, WhoGoesOnLooksAtTheNextPictureOrRetouchesThatToo) {
    // A tool for adding text belongs to the picture it was chosen for, and the next picture begins
    // with scrolling. The clone tool below stays, so that a row of pictures can be retouched.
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
    // Marking a file normally leads to opening it, which would ask about the unsaved changes. For
    // a menu nothing is opened, so nothing may be asked.
    EXPECT_FALSE(QApplication::activeModalWidget());
    EXPECT_EQ(files.SelectedFilename(), folder.filePath("2.png"));
    menu->close();
    // After the menu has closed, the folder marks the picture that the window shows.
    Rest();
    EXPECT_EQ(files.SelectedFilename(), folder.filePath("1.png"));
    view.SetModified(false);

    // With an empty window there is no shown picture to go back to, so the mark has to vanish when
    // the menu closes. Staying marked, the file could not be chosen by a click.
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
    // A folder is no picture that could be opened by mistake, so it may stay marked.
    EXPECT_EQ(files.SelectedFilename(), folder.filePath("0"));
}

TEST_F(EditorWindow, APictureStaysOpenWhenItsFolderIsRenamedInTheList) {
    TPixolanFolderMView& files = window.Folder();
    const QString before = folder.filePath("other"), after = folder.filePath("another");
    QDir().mkdir(before);
    Put("other/3.png", clBlue);
    window.GoTo(before + "/3.png");
    view.Proc().Negative();
    // The picture is edited and saved, so it has undo steps and no unsaved changes. The undo steps
    // tell later whether it stayed open or was read anew.
    ASSERT_TRUE(SavePicture(view, before + "/3.png"));
    ASSERT_TRUE(files.OpenParentFolder());
    Rest();
    ASSERT_EQ(files.SelectedFilename(), before);
    ASSERT_TRUE(files.RenameFile(files.SelectedImage(), "another"));
    Rest();
    Rest();
    // The path changes in its middle, at the folder, and the open picture has to take that over
    // without being loaded again.
    EXPECT_EQ(view.IO().Params().Filename, after + "/3.png");
    EXPECT_TRUE(view.Proc().CanUndo());
    EXPECT_FALSE(view.Modified());

    // But it goes with a folder that is deleted.
    QDir(after).removeRecursively();
    // An empty new name means that the folder is gone. The picture and its undo steps have to go
    // too.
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
    // Two rests give a delayed opening of the marked file time to happen, before the red picture
    // is found unchanged.
    Rest();
    Rest();
    EXPECT_EQ(Shown(), TRGB{.r = 255});

    // But when a command of the menu moves the shown file away, the next picture is opened.
    files.SetFolder(folder.path());
    Rest();
    menu = OpenMenuInFolder("1.png");
    ASSERT_TRUE(menu);
    // The menu is closed before its command runs, so the shown file is moved away at a moment when
    // the mark may just be going back.
    menu->close();
    EXPECT_TRUE(files.MoveSelectedFilesToFolder(otherFolder));
    EXPECT_TRUE(BecomesShown({.g = 255}));
}

TEST_F(EditorWindow, TheStatusBarTellsWhereAllMovedFilesAre) {
    const QTemporaryDir elsewhere;
    // The message names the folder with its closing slash, so the same text serves for the move
    // and for the comparison.
    const QString other = elsewhere.path() + '/';
    Rest();
    // The first round moves 1.png and 2.png. The file that is put there afterwards is alone in the
    // second round, so the message names it instead of giving a number.
    for (const char* news : {"2 files have been moved to ", "3.png has been moved to "}) {
        window.Folder().SelectAll();
        EXPECT_TRUE(window.Folder().MoveSelectedFilesToFolder(other));
        Rest();
        EXPECT_EQ(window.statusBar()->currentMessage(), news + other);
        Put("3.png", clBlue);
        window.Folder().RefreshFileList();
        Rest();
    }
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
        // The files are read from the disk again, because the turning has to be stored and not
        // just shown in the list. 3000 by 2000 becomes 2000 by 3000.
        ASSERT_TRUE(stored.Read(folder.filePath(name)));
        EXPECT_TRUE(stored.IsSize(2000, 3000)) << name;
    }
    EXPECT_EQ(files.MultiSelectedImagesCount(), 2);
    EXPECT_EQ(files.SelectedFilename(), folder.filePath("1.png")) << "the folder has scrolled away";
    // The window shows one of the turned files and has to follow its new version.
    EXPECT_TRUE(WaitUntil([&] { return view.PXBitmap()->Width() == 2000; }));
}

TEST_F(EditorWindow, AnArchiveIsAFolder) {
    window.GoTo(TestData("archives/album.zip"));
    // Going to the archive has to lead inside, through the only folder in it, to the first
    // picture.
    EXPECT_TRUE(WaitUntil([&] { return window.Folder().IsInArchive() && !view.IsEmpty(); }));
    EXPECT_TRUE(window.Folder().SelectedFilename().endsWith("album.zip/album/a.ppm")) << "the only folder";
    EXPECT_EQ(window.focusWidget(), &view) << "Page Down shows the next picture";
    // If the archive is only selected, the window must not show another picture.
    while (window.Folder().IsInArchive())
        window.Folder().OpenParentFolder();
    // The handler is called as for a choice in the list. The archive has to be announced as
    // something to open, while the window stays empty.
    CallHandler(window.Folder().OnImageSelect, window.Folder(), window.Folder().SelectedImage());
    Rest();
    EXPECT_TRUE(Notice().endsWith("to open album.zip.")) << Notice().toStdString();
    EXPECT_TRUE(view.IsEmpty());
}

TEST_F(EditorWindow, ALockedArchiveAsksOnceForEachChoice) {
    TPixolanFolderMView& files = window.Folder();
    int asked = 0;
    // It is empty at first, so the questions are called off until the word is given below.
    QString answer;
    const TTypedPassword user([&] {
        ++asked;
        return answer;
    });
    // The header of a PNG file is read before the picture.
    Shell(folder.path(), "convert -size 20x20 xc:red a.png && zip -q -P open locked.zip a.png");
    const QString archive = folder.filePath("locked.zip");
    // Once the archive is chosen and once the file in it. The header and the picture both need the
    // password, but a refusal has to hold for both, so one question is enough.
    for (const QString& path : {archive, archive + "/a.png"}) {
        asked = 0;
        files.SetFolder(folder.path());
        window.GoTo(path);
        Rest();
        EXPECT_EQ(asked, 1) << path.toStdString();
    }
    // Without the password the header can't be read, so the entry counts as a mere file and not as
    // a picture.
    EXPECT_TRUE(WaitUntil([&] { return files.GetImageType(files.SelectedImage()) == pxftFile; }));
    answer = "open";
    window.Folder().OnMouseDown(mbLeft, {}, 0, 0);
    EXPECT_TRUE(WaitUntil([&] { return !view.IsEmpty(); }));
    EXPECT_TRUE(WaitUntil([&] { return files.GetImageType(files.SelectedImage()) == pxftSupportedImage; }));
    // One question was counted in the last round of the loop and one for the click. Neither the
    // picture nor the list may ask again once the password is known.
    EXPECT_EQ(asked, 2);
    // The password is remembered beyond this window, so it is cleared for whatever runs next.
    SetLastArchivePassword({});
}

TEST_F(EditorWindow, AnArchiveThatAnotherProgramReplacesIsFollowed) {
    const auto pack = [&](const QStringList& names) {
        // The archive is written under another name and then put in place in one step, so no half
        // written one is ever seen. The standard library is used because QFile::rename doesn't
        // replace an existing file.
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
    // The name within the archive stays the same and just the content changes, from green to red.
    // The shown picture has to be read again from the new archive.
    pack({first, second, third});
    EXPECT_TRUE(BecomesShown({.r = 255}));
    pack({first, third});
    EXPECT_TRUE(RestUntil([&] { return window.Folder().ImageCount() == 2; }));
    EXPECT_EQ(Shown(), (TRGB{.r = 255})) << "it may be saved elsewhere";
    // The shown entry is missing from the list, but the way on still leads from its former place
    // to 3.png.
    hand.Key(Qt::Key_Right);
    EXPECT_TRUE(BecomesShown({.b = 255}));

    // The damaged entry is followed too: once a whole file has taken its place, the notice has to
    // give way to the picture.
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
    // The name puts the animation between the two pictures, so the way on leads to the green one.
    QFile::copy(TestData("gif/two_frames.gif"), folder.filePath("1b.gif"));
    window.Folder().RefreshFileList();
    ASSERT_TRUE(WaitUntil([&] { return window.Folder().ImageCount() == 3; }));
    // While the animation plays, one press of Space has to leave it. While it stands still, the
    // presses first step through its two frames and then go on to the next picture.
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

TEST_F(EditorWindow, AFileThatIsDroppedOnTheFolderIsPutThere) {
    const QTemporaryDir elsewhere;
    ASSERT_TRUE(TPXBitmap(30, 20, clBlue).Write(elsewhere.filePath("new.png")));
    QMimeData files;
    files.setUrls({QUrl::fromLocalFile(elsewhere.filePath("new.png"))});
    QWidget& list = window.Folder();
    // Just above the lower edge there is free space and no entry, so the file is meant for the
    // folder that is shown.
    const QPoint place(5, list.height() - 5);
    // A drop is preceded by entering in Qt, and the list can accept or refuse there, so both
    // events are sent in this order.
    QDragEnterEvent enter(place, Qt::CopyAction, &files, Qt::LeftButton, {});
    QApplication::sendEvent(&list, &enter);
    QDropEvent drop(place, Qt::CopyAction, &files, Qt::LeftButton, {});
    QApplication::sendEvent(&list, &drop);
    EXPECT_TRUE(WaitUntil([&] { return QFile::exists(folder.filePath("new.png")); }));
    Rest();
    // The file has to come to the folder. The list must not go to the place that the file was
    // dragged from.
    EXPECT_EQ(window.Folder().Folder(), folder.path() + '/');
}
