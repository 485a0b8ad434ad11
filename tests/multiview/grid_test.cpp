/*
 * Checks a grid of thumbnails the way a user and a program meet it: selection, scrolling, loading
 * on demand, saving, undo, snapshots, animation and attached viewers. Many tests use pictures
 * whose green value is a number, so that reading a pixel tells which picture stands in a cell and
 * whether it was edited; a negative turns n into 255 - n. Files go into the fixture's folder, some
 * made or damaged by shell tools, whose output also serves as an independent judge of what the
 * grid has saved. Loads and viewer updates may finish later, so results are awaited with WaitUntil
 * before they are compared. The tests at the end use a second fixture, whose grid lists the layers
 * of the attached viewer.
 */
#include <numeric>

#include <QAccessible>
#include <QFile>
#include <QThread>

#include <gmock/gmock.h>

#include "bitmap/metadata/imaging_annot.h"
#include "codecs/failure_reasons.h"
#include "foundation/containers/dictionary.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "io/editing/way_back.h"
#include "io/pxmio.h"
#include "multiview/grid_fixture.h"
#include "multiview/layer_mview.h"
#include "processing/pixolanproc.h"
#include "support/printed_pages.h"
#include "support/read_file.h"
#include "support/shell.h"
#include "support/test_data.h"
#include "support/test_server.h"
#include "support/typed_password.h"
#include "support/view_driver.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/overlay_buttons.h"

using namespace pixolan;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

using Grid = TShownGrid<TPixolanMView>;
using LayerList = TShownGrid<TPixolanLayerMView>;

TEST_F(Grid, MouseAndKeysSelect) {
    // The parentheses matter: this is a vector of eighteen zeros, while braces would make the two
    // elements 18 and 0. The pictures may be alike, as only their indices are compared here.
    AppendNumbered(view.PXMBitmap(), std::vector(18, 0));
    view.SetEnableMultiSelect(true);
    Click(1);
    // Shift selects the range from the plain click on 1 to 3. Ctrl then adds 6 and takes 2 out
    // again, which leaves 1, 3 and 6.
    Click(3, Qt::ShiftModifier);
    Click(6, Qt::ControlModifier);
    Click(2, Qt::ControlModifier);
    EXPECT_THAT(view.MultiSelectedImagesList(), ElementsAre(1, 3, 6));
    // A right click on a selected entry makes it the current one but keeps the others selected, so
    // that a menu can act on the whole selection. The plain left click after it reduces the
    // selection to one entry.
    Click(1, {}, Qt::RightButton);
    EXPECT_THAT(view.MultiSelectedImagesList(), ElementsAre(1, 3, 6));
    EXPECT_EQ(view.SelectedImage(), 1) << "what the menu is for";
    Click(3);
    EXPECT_THAT(view.MultiSelectedImagesList(), ElementsAre(3));

    // Each step starts where the one before has ended, so the order of the pairs counts. There are
    // four cells to a row and two rows to a page: Down goes from 11 to 15, PageDown from 3 to 11.
    // Down from 15 would reach 19, past the last entry, and stops at 17, while Down from 16 stays,
    // as that is already the last row.
    const std::pair<Qt::Key, int> steps[] = {{Qt::Key_Up, 3},        {Qt::Key_Right, 4},  {Qt::Key_Left, 3},
                                             {Qt::Key_PageDown, 11}, {Qt::Key_Down, 15},  {Qt::Key_Down, 17},
                                             {Qt::Key_Left, 16},     {Qt::Key_Down, 16},  {Qt::Key_PageUp, 8},
                                             {Qt::Key_End, 17},      {Qt::Key_Right, 17}, {Qt::Key_Home, 0}};
    for (const auto& [key, selected] : steps) {
        Key(key);
        // Stops at the first wrong selection, since the later steps would start from the wrong
        // entry and fail as well.
        ASSERT_EQ(view.SelectedImage(), selected) << key;
        // The intersection equals the cell only if no part of it is cut off, so this checks that
        // each key has scrolled its entry fully into view.
        EXPECT_EQ(Intersection(view.ImageRect(selected), view.ClientRect()), view.ImageRect(selected));
    }
    // The range keeps its start at 0, where Home has left the selection. Down extends it to 4, and
    // Left shrinks it to 0 to 3.
    Key(Qt::Key_Down, Qt::ShiftModifier);
    Key(Qt::Key_Left, Qt::ShiftModifier);
    EXPECT_THAT(view.MultiSelectedImagesList(), ElementsAre(0, 1, 2, 3));

    // To select files that don't lie side by side, the arrow keys move without selecting, and the space bar
    // adds a file.
    Key(Qt::Key_Home);
    // Starts with 0 selected alone. Each round moves two entries on and adds the one it reaches,
    // so 2 and then 4 join.
    for (int i = 0; i < 2; ++i) {
        Key(Qt::Key_Right, Qt::ControlModifier);
        Key(Qt::Key_Right, Qt::ControlModifier);
        Key(Qt::Key_Space, Qt::ControlModifier);
    }
    EXPECT_THAT(view.MultiSelectedImagesList(), ElementsAre(0, 2, 4));
    Key(Qt::Key_Space, Qt::ControlModifier);
    Key(Qt::Key_Right, Qt::ControlModifier);
    // With Ctrl and Shift together the range is added to what was selected before, so 0 and 2
    // stay. The matcher leaves open in which order the list names the entries.
    Key(Qt::Key_Right, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_THAT(view.MultiSelectedImagesList(), testing::UnorderedElementsAre(0, 2, 4, 5, 6));
    // An arrow key without modifiers drops the whole selection and moves on from the current
    // entry, from 6 to 5.
    Key(Qt::Key_Left);
    EXPECT_THAT(view.MultiSelectedImagesList(), ElementsAre(5));

    // A partly hidden cell stays under the mouse, as a double click or a menu may follow.
    view.SelectedImageAlwaysVisible = true;
    // Hides the upper 20 pixels of the first row. The click on 1 must then not scroll, even though
    // the selected entry is to be kept visible.
    view.SetViewY(20);
    Click(1);
    EXPECT_EQ(view.ViewY(), 20);
}

TEST_F(Grid, ScreenReadersKnowItsEntries) {
    for (const char* name : {"a.png", "b.png", "c.png"})
        view.AppendImage(Save(name, 1));
    view.SetDefaultBottomText(pxdtFilename);
    // Qt keeps such interfaces in a cache of its own, so the test must not delete the pointer.
    QAccessibleInterface* list = QAccessible::queryAccessibleInterface(&view);
    ASSERT_TRUE(list && list->role() == QAccessible::List);
    QAccessibleInterface* last = list->child(2);
    EXPECT_EQ(last->text(QAccessible::Name), "c.png");
    EXPECT_EQ(last->parent(), list);
    // Presses the entry as assistive software would, without a mouse event. It has to change the
    // grid's real selection, and the states of the entries have to follow.
    last->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_EQ(view.SelectedImage(), 2);
    EXPECT_TRUE(last->state().selected);
    EXPECT_FALSE(list->child(0)->state().selected);

    // An entry remains the same object when it moves. Another entry in its place is another object.
    view.DeleteImage(0);
    // With entry 0 gone, the entry that was at 2 is at 1. Comparing pointers shows that the
    // interface belongs to the entry and not to the position.
    EXPECT_EQ(list->child(1), last);
    EXPECT_EQ(list->indexOfChild(last), 1);
    view.DeleteImage(1);
    // The pointer is used after its entry has been deleted. The interface must therefore outlive
    // the entry, and answer as invalid and with an empty name.
    EXPECT_FALSE(last->isValid());
    EXPECT_EQ(last->text(QAccessible::Name), "");
}

TEST_F(Grid, IsDarkOnADarkDesktop) {
    AppendNumbered(view.PXMBitmap(), {10, 20});
    view.SetSelectedImage(0);
    QPalette palette(QColor(49, 50, 51));
    palette.setColor(QPalette::Base, QColor(20, 22, 24));
    palette.setColor(QPalette::Highlight, QColor(10, 60, 120));
    // Paints the grid anew for each call, so the colours are those really drawn with the palette
    // of that moment.
    const auto colorAt = [&](TPoint place) { return view.grab().toImage().pixelColor(place.X, place.Y); };
    // The first place is the lower right corner, which the two cells leave free. The second lies
    // two pixels inside the cell of the selected entry, where its highlight shows around the
    // picture.
    const TPoint beside{view.ClientWidth() - 2, view.ClientHeight() - 2},
        selected{view.ImageRect(0).Left + 2, view.ImageRect(0).Top + 2};
    EXPECT_EQ(colorAt(beside), QColor(Qt::white));
    view.setPalette(palette);
    EXPECT_EQ(colorAt(beside), palette.color(QPalette::Base));
    EXPECT_EQ(colorAt(selected), palette.color(QPalette::Highlight));
    view.SetBackground(clYellow); // a colour that the program has set stays
    EXPECT_EQ(colorAt(beside), QColor(Qt::yellow));
}

TEST_F(Grid, AnotherWidthOrZoomKeepsThePlace) {
    AppendNumbered(view.PXMBitmap(), std::vector(200, 0));
    // Scrolls the row of entry 100 to the top, as the place that has to be found again after each
    // change of width.
    view.SetViewY(view.ImageRect(100).Top);
    for (int width : {460, 140, 260}) {
        view.resize(width, 190);
        QCoreApplication::processEvents();
        // Another width changes the number of cells in a row. If that number doesn't divide 100,
        // another entry begins the row in which 100 stands, hence the leeway of four entries.
        EXPECT_NEAR(view.ImageAtPos(40, 30), 100, 4) << width;
    }
    // Takes an entry near the lower right corner, which larger cells would push out of the window
    // unless the grid scrolls after it.
    const int last = view.ImageAtPos(230, 170);
    view.SetSelectedImage(last);
    view.SetZoom(200);
    EXPECT_EQ(Intersection(view.ImageRect(last), view.ClientRect()), view.ImageRect(last));
}

TEST_F(Grid, SelectionAndViewerStayWithTheirPictures) {
    AppendNumbered(view.PXMBitmap(), {10, 20, 30, 40, 50});
    auto viewer = std::make_unique<TPixolanView>();
    // Reads the green value, which is the number of the picture that the viewer holds at this
    // moment.
    auto shown = [&] { return viewer->PXBitmap()->Pixels(0, 0).g; };
    view.SetAttachedPixolanView(viewer.get());
    view.SetEnableMultiSelect(true);
    view.SetMultiSelectedImagesList({3, 1});
    // Follow the numbers: 10 20 30 40 50 becomes 40 10 20 30 50, and the entry inserted at 1 makes
    // it 40, empty, 10, 20, 30, 50. The selected pictures 40 and 20 are then at 0 and 3, and the
    // viewer still shows 40, the first one of the list given above.
    view.PXMBitmap().MoveImage(3, 0);
    view.InsertImageEx(1, false);
    EXPECT_THAT(view.MultiSelectedImagesList(), ElementsAre(0, 3));
    EXPECT_EQ(shown(), 40);
    // When the current picture goes, the other selected one, 20, takes over. It now stands at 2,
    // and when it is deleted too, its successor 30 moves into its place and is shown.
    view.DeleteImage(0);
    EXPECT_EQ(shown(), 20);
    view.DeleteImage(2);
    EXPECT_EQ(shown(), 30);

    bool handled = true;
    viewer->ButtonParams().OnButtonClickEx(*viewer, pxbtNext, mbLeft, {}, handled);
    EXPECT_TRUE(WaitUntil([&] { return shown() == 50; }));
    // In this handler, a program may ask whether to save what the viewer shows.
    int duringHandler = 0;
    // Lets time pass and events run inside the handler, so that an update of the viewer that was
    // already due would show itself. The viewer must still hold 50 here, and go to 30 only after
    // the handler has returned.
    view.OnImageSelect = [&](auto&&...) {
        QThread::msleep(5);
        QCoreApplication::processEvents();
        duringHandler = shown();
    };
    viewer->ButtonParams().OnButtonClickEx(*viewer, pxbtPrevious, mbLeft, {}, handled);
    EXPECT_EQ(duringHandler, 50);
    EXPECT_TRUE(WaitUntil([&] { return shown() == 30; }));
    // Destroys the viewer while it is attached. The grid has to go on without it when its list is
    // exchanged and emptied below.
    viewer.reset();
    TPXMultiBitmap other;
    AppendNumbered(other, {60, 70});
    // From here on, entries are counted in the other list. The selection made in the grid's own
    // list must not carry over, so deleting the first of the two pictures leaves nothing selected.
    view.SetExternalMBitmap(&other);
    view.DeleteImage(0);
    EXPECT_EQ(view.SelectedImage(), -1) << "nothing was selected in this list";
    // Returns to the grid's own list. The other one is a local variable and ends before the grid
    // of the fixture does.
    view.SetExternalMBitmap(nullptr);
    view.Clear();
    EXPECT_EQ(view.MultiSelectedImagesCount(), 0);
}

TEST_F(Grid, AListOfLivePicturesGrowsAndShrinksWithoutLosingItsPlace) {
    int first = 1;
    TPXMultiBitmap list;
    // The list asks here for what it doesn't store. The size is wanted each time, the picture only
    // if a bitmap is passed. An entry has the number first + idx, so first must be changed
    // together with the list, or the pictures would seem to have moved.
    list.OnGetVirtual = [&](void*, int idx, int& width, int& height, TPXBitmap* image, TIOParams*) {
        width = height = 40;
        if (image)
            image->Assign(NumberedPicture(first + idx, 40, 40));
    };
    list.SetIsVirtual(true);
    // Makes entries 0 to 40 with the numbers 1 to 41.
    list.SetVirtualCount(41);
    view.SetExternalMBitmap(&list);
    view.ScrollIntoView(40);
    Click(40);
    const int place = view.ViewY();
    EXPECT_GT(place, 0);
    // The new entry comes after the selected one, so neither the selection nor the scroll position
    // may change. Its number is 1 + 41 = 42.
    list.AppendImage();
    EXPECT_EQ(view.SelectedImage(), 40);
    EXPECT_EQ(view.ViewY(), place);
    EXPECT_EQ(NumberShown(41), 42);
    EXPECT_EQ(NumberShown(0), 1);

    // Set before the insertion, as the list may ask for pictures at once. The new entry gets
    // number 0, the others keep theirs one place further on, and the selection goes from 40 to 41
    // with its picture.
    first = 0;
    list.InsertImage(0);
    EXPECT_EQ(view.SelectedImage(), 41);
    EXPECT_EQ(NumberShown(0), 0);
    EXPECT_EQ(NumberShown(1), 1);

    // Undoes the shift in the same way: once the first entry is deleted, index 0 has number 1
    // again. The view was scrolled to the end before that, and must not jump although an entry
    // above it disappears.
    first = 1;
    view.ScrollIntoView(41);
    const int placeBelow = view.ViewY();
    list.DeleteImage(0);
    EXPECT_EQ(view.SelectedImage(), 40);
    EXPECT_EQ(view.ViewY(), placeBelow);
    EXPECT_EQ(NumberShown(0), 1);
    // 41 entries at first, two added and one deleted.
    EXPECT_EQ(list.VirtualCount(), 42);
    // The list is a local variable, so the grid has to let go of it before the test ends.
    view.SetExternalMBitmap(nullptr);
}

TEST_F(Grid, AClickOnWhatWasSelectedByItselfIsHeard) {
    AppendNumbered(view.PXMBitmap(), {10, 20, 30});
    int heard = 0;
    view.OnImageSelect = [&](auto&&...) { ++heard; };
    Click(0);
    // The next picture moves to index 0 and becomes selected without an event, so the count stays
    // at 1. The first of the two clicks that follow is heard although the index doesn't change,
    // while the second one tells nothing new: 2 in all.
    view.DeleteImage(0);
    EXPECT_EQ(view.SelectedImage(), 0);
    EXPECT_EQ(heard, 1);
    for (int i = 0; i < 2; ++i)
        Click(0);
    EXPECT_EQ(heard, 2);
}

// The fax is half an inch wide and high, with twice as many dots across as down.
TEST_F(Grid, AFaxThatIsTurnedALittleIsNotStretched) {
    TIOParams params;
    params.SetFileDpi(200, 100);
    const QString fax = folder.filePath("fax.tif");
    ASSERT_TRUE(TPXBitmap(100, 50, clRed).Write(fax, &params));
    ASSERT_TRUE(view.LoadFromFileOnDemand(fax, false));
    view.SetSelectedImage(0);
    // Keeps a state before each change. Both rounds depend on it, as they return to the unturned
    // fax with Undo.
    view.Proc().SetAutoUndo(true);
    // At 45 degrees the dots have to be made square first: 100 by 50 dots become 100 by 100 at 200
    // dpi, whose diagonal is about 141. At 90 degrees nothing needs to be resampled, and width and
    // height change places together with their resolutions.
    for (const auto& [angle, size, dpi] :
         {std::tuple{45.0, TSize{142, 142}, TPoint{200, 200}}, {90.0, TSize{50, 100}, TPoint{100, 200}}}) {
        view.Proc().Rotate(angle);
        TPXBitmap turned;
        view.CopyToPXBitmap(0, turned, true);
        EXPECT_NEAR(turned.Width(), size.Width, 2);
        EXPECT_NEAR(turned.Height(), size.Height, 2);
        const QString saved = folder.filePath("turned.tif");
        view.MIO().SaveToFile(saved);
        // Asks another program for the resolution, so that a mistake made alike in writing and
        // reading wouldn't go unnoticed.
        EXPECT_EQ(Shell(folder.path(), "identify -units PixelsPerInch -format '%x %y' turned.tif"),
                  QByteArray::number(dpi.X) + ' ' + QByteArray::number(dpi.Y));
        view.Proc().Undo();
        view.CopyToPXBitmap(0, turned, true);
        EXPECT_TRUE(turned.IsSize(100, 50));
    }
}

TEST_F(Grid, AClickLeavesWhatTheUserCanUndoInTheViewer) {
    view.AppendImage(TPXBitmap(80, 80, TColor(0x0A0A0A)));
    TPixolanView viewer;
    viewer.Proc().SetAutoUndo(true);
    view.SetAttachedPixolanView(&viewer);
    Click(0);
    ASSERT_TRUE(WaitUntil([&] { return viewer.PXBitmap()->Pixels(0, 0).g == 10; }));
    viewer.Proc().Negative();
    ASSERT_TRUE(viewer.Proc().CutToClipboard(pxcpFullImage));
    // The picture was turned from 10 to 245 and then cut out, so the viewer is empty but can undo.
    // A click on the entry that is already selected must not load the file's picture again, as
    // that would replace what Undo is to bring back.
    ASSERT_TRUE(viewer.IsEmpty());
    Click(0);
    view.UpdateAttachedPixolanView(false); // the grid's timer does this a moment later
    ASSERT_TRUE(viewer.Proc().CanUndo());
    viewer.Proc().Undo();
    EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 245);
}

TEST_F(Grid, TheViewerSavesAsIfItHadOpenedTheFileItself) {
    // The damaged files keep their length: 4096 bytes of the photograph are replaced with zeros,
    // so the rest resumes at byte 8193, as tail counts from 1. In the TIFF file, 4000 bytes from
    // offset 40000 on become 0xFF. The PNG file just lacks its last 500 bytes.
    Shell(folder.path(), R"(
        convert -size 400x400 -seed 1 plasma: photo.jpg
        (head -c 4096 photo.jpg; head -c 4096 /dev/zero; tail -c +8193 photo.jpg) > damaged.jpg
        convert photo.jpg -depth 8 png:- | head -c -500 > cut.png
        convert photo.jpg -depth 8 -compress lzw -define tiff:rows-per-strip=16 whole.tif
        (head -c 40000 whole.tif; head -c 4000 /dev/zero | tr '\0' '\377'; tail -c +44001 whole.tif) > damaged.tif
        convert -size 16x16 xc:red sticker.psd
        convert -size 16x16 xc:red xc:blue -depth 8 pages.tif)");
    TPixolanView viewer;
    view.SetAttachedPixolanView(&viewer);
    // The second value is what the attached viewer must answer. Of these files, only the undamaged
    // photograph gives a way back.
    const std::pair<QString, TWayBack> cases[] = {
        {"photo.jpg", TWayBack::TurnedFile}, {"damaged.jpg", TWayBack::None},
        {"cut.png", TWayBack::None},         {"damaged.tif", TWayBack::None},
        {"sticker.psd", TWayBack::None},     {"pages.tif::1", TWayBack::None}};
    for (const auto& [entry, way] : cases) {
        view.SetImageFileName(view.AppendImage(), folder.filePath(entry));
        view.SetSelectedImage(view.ImageCount() - 1);
        // Cuts off the page, so that "pages.tif::1" gives "pages.tif", the name that the viewer's
        // parameters have for it.
        const QString file = folder.filePath(entry.section("::", 0, 0));
        // The viewer gets the picture some time after the selection. Its file name tells that the
        // new one has arrived, and without this wait the next line might judge the previous
        // picture.
        ASSERT_TRUE(WaitUntil([&] { return viewer.IO().Params().Filename == file; })) << entry.toStdString();
        EXPECT_EQ(WayBackInto(file, viewer.IO()), way) << entry.toStdString();
        // The pages of a list may be moved and saved while the viewer shows one.
        TPixolanView own;
        // Opens the same entry without the grid, as the measure for what the attached viewer
        // answered.
        ASSERT_TRUE(OpenPicture(own, {folder.filePath(entry)}));
        EXPECT_EQ(WayBackInto(file, own.IO()), entry.contains("::") ? TWayBack::TiffPage : way)
            << entry.toStdString();
    }

    // An entry without a picture, such as a folder, leaves nothing to save, and no file name.
    view.SetSelectedImage(view.AppendImage());
    EXPECT_TRUE(WaitUntil([&] { return viewer.IsEmpty(true); }));
    EXPECT_FALSE(viewer.Modified());
    EXPECT_EQ(viewer.IO().Params().Filename, QString());
}

TEST_F(Grid, EachPictureComesToTheViewerWithItsOwnWindow) {
    TPXDicomRange& range = PXGlobalSettings().IOParamDefaults().DICOM_Range;
    const TTemporarily measured(range, pxdrSetBlackWhite);
    const QString xRay = TestData("dicom/grey12_rle.dcm"), photo = Save("photo.bmp", 10);
    for (const QString& name : {xRay, photo})
        view.SetImageFileName(view.AppendImage(), name);
    TPixolanView viewer, own;
    view.SetAttachedPixolanView(&viewer);
    // The photograph in between and the return to the X-ray show that no black or white value
    // stays behind from the previous picture.
    for (const int idx : {0, 1, 0}) {
        view.SetSelectedImage(idx);
        const QString name = view.ImageFileName(idx);
        ASSERT_TRUE(WaitUntil([&] { return viewer.IO().Params().Filename == name; })) << idx;
        // Reads the file directly into a viewer that isn't attached. Its black and white values
        // are those expected from the grid's way of loading.
        ASSERT_TRUE(OpenPicture(own, {name}));
        TPXBitmap& shown = *viewer.PXBitmap();
        EXPECT_EQ(shown.BlackValue(), own.PXBitmap()->BlackValue()) << idx;
        EXPECT_EQ(shown.WhiteValue(), own.PXBitmap()->WhiteValue()) << idx;
        // Makes sure that the comparison above means something: the X-ray has a white value above
        // 0, the photograph hasn't.
        EXPECT_EQ(shown.WhiteValue() > 0, name == xRay);
        // Leaves a wrong value in the viewer on purpose. If it survived a change of picture, the
        // next round would find it.
        shown.SetWhiteValue(98645); // as by dragging the mouse
    }
}

TEST_F(Grid, WhatTheViewerSavedIsThereWhenItComesBack) {
    for (const int number : {10, 20})
        view.SetImageFileName(view.AppendImage(), Save(QString("%1.bmp").arg(number), number));
    TPixolanView viewer;
    // Selects an entry and waits for its number in the viewer, as the viewer may get the picture
    // only later.
    const auto select = [&](int idx, int number) {
        view.SetSelectedImage(idx);
        EXPECT_TRUE(WaitUntil([&] { return viewer.PXBitmap()->Pixels(0, 0).g == number; })) << number;
    };
    view.SetSelectedImage(0);
    view.SetAttachedPixolanView(&viewer);
    select(0, 10);
    // The saved picture differs from the old file in both size and colour: 10 becomes 245, which
    // the thumbnail and the viewer must show later.
    viewer.Proc().Crop(0, 0, 9, 9);
    viewer.Proc().Negative();
    // The next picture is chosen before the file has been written.
    viewer.IO().AsyncMode = true;
    // Holds the threads that write in the background, so the save can't have finished when the
    // other picture is selected in the next step.
    viewer.IO().SuspendThreads();
    ASSERT_TRUE(SavePicture(viewer, view.ImageFileName(0)));
    select(1, 20);
    // The thumbnail is borrowed for each look and given back before the result is returned. It may
    // still be missing, so the pointer is checked, and the pixel is read before the release, after
    // which the pointer must not be used.
    EXPECT_TRUE(WaitUntil([&] {
        const TPXBitmap* thumbnail = view.GetTPXBitmap(0, false);
        const bool isNew = thumbnail && thumbnail->Pixels(0, 0).g == 245;
        view.ReleaseBitmap(0, false);
        return isNew;
    }));
    // Shows the negative, 255 - 10 = 245, and not the picture that the viewer had at first.
    select(0, 245);
    // If the file is gone, only the list still has the picture.
    QFile::remove(view.ImageFileName(0));
    select(1, 20);
    select(0, 245);
}

TEST_F(Grid, AViewerThatIsAttachedKeepsWhatIsNotSaved) {
    for (const int number : {10, 20})
        view.SetImageFileName(view.AppendImage(), Save(QString("%1.bmp").arg(number), number));
    // The cases are no selection, the entry whose file the viewer has opened, and another entry.
    // In none of them may attaching the viewer replace its unsaved negative.
    for (const int selected : {-1, 0, 1}) {
        TPixolanView viewer;
        ASSERT_TRUE(OpenPicture(viewer, {view.ImageFileName(0)}));
        viewer.Proc().Negative();
        view.SetSelectedImage(selected);
        view.SetAttachedPixolanView(&viewer);
        view.Update();
        EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 245) << selected;
        EXPECT_TRUE(viewer.Modified()) << selected;
        // Choosing an entry does replace the unsaved picture. In the last round 1 is selected
        // already, and choosing it once more must have the same effect.
        view.SetSelectedImage(1);
        EXPECT_TRUE(WaitUntil([&] { return viewer.PXBitmap()->Pixels(0, 0).g == 20; })) << selected;
        view.SetAttachedPixolanView(nullptr);
        viewer.ClearAll(); // leaves nothing to keep
        // With nothing unsaved in the viewer, attaching brings the selected picture at once, so
        // the next line doesn't wait.
        view.SetAttachedPixolanView(&viewer);
        EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 20);
    }
}

TEST_F(Grid, AThumbnailShowsWhatItsViewerSaves) {
    view.SetImageFileName(view.AppendImage(), Save("a.bmp", 10));
    TPixolanView viewer;
    viewer.show();
    viewer.Proc().SetAutoUndo(true);
    view.SetSelectedImage(0);
    view.SetAttachedPixolanView(&viewer);
    ASSERT_EQ(NumberShown(0), 10);
    for (const bool async : {false, true}) {
        QThread::msleep(20); // files written in the same tick of the system's clock have the same date
        viewer.IO().AsyncMode = async;
        viewer.Proc().Negative();
        // Both rounds invert the same picture: the first makes 245 of 10, the second, which saves
        // in the background, makes 10 of it again.
        const int number = async ? 10 : 245;
        ASSERT_TRUE(SavePicture(viewer, view.ImageFileName(0)));
        EXPECT_TRUE(WaitUntil([&] { return NumberShown(0) == number; })) << async;
        // The save must not make the grid load the file into the viewer again, as that would cost
        // the viewer its undo steps.
        EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, number);
        EXPECT_TRUE(viewer.Proc().CanUndo()) << "the viewer keeps its picture";
    }
}

TEST_F(Grid, TheLinesOfATextAreKeptApart) {
    view.AppendImage();
    // Returns the whole painted grid, so two texts count as equal only if they look the same to
    // the pixel.
    const auto painted = [&](const QString& text) {
        view.SetImageBottomText(0, text);
        return view.grab().toImage();
    };
    const QImage apart = painted("one two");
    // Shows first that a missing gap can be seen in the picture. Otherwise the comparison after
    // it, in which a line break has to look like a space, would prove nothing.
    EXPECT_NE(painted("onetwo"), apart);
    EXPECT_EQ(painted("one\r\ntwo"), apart);
}

TEST_F(Grid, EveryStyleShowsEachPictureInItsCell) {
    for (int i = 0; i < 30; ++i)
        view.SetImageFileName(view.AppendImage(), Save(QString("%1.png").arg(i), i));
    view.AutoAdjustStyle = true;
    view.SoftShadow.Enabled = true;
    for (TPXMStyle style : {pxmsFilenames, pxmsColumns, pxmsFlatAndWide, pxmsFlat, pxmsLargeFlat}) {
        view.SetStyle(style);
        // Goes from the last entry back to the second, so that the grid has to scroll in both
        // directions.
        for (int idx : {29, 1}) {
            // The returned colour isn't needed. The call is there so that the cell is on the
            // screen with its picture when it is looked up and grabbed below.
            ColorShown(idx);
            const TRect cell = view.ImageRect(idx);
            // A point that lies in the picture in each of the styles: half a cell height from the
            // left edge, as a text may stand to the right, and a little above the middle, as a
            // text may stand below.
            const TPoint picture{cell.Left + cell.Height() / 2, cell.Top + cell.Height() * 2 / 5};
            EXPECT_EQ(view.ImageAtPos(picture.X, picture.Y), idx) << int(style);
            EXPECT_EQ(view.grab().toImage().pixelColor(picture.ToQt()).green(), idx) << int(style);
        }
    }
    view.SetThumbWidth(60);
    view.resize(200, 400);
    for (TPXMStyle style : {pxmsFilenames, pxmsFlatAndWide}) {
        view.SetStyle(style);
        EXPECT_LE(view.ImageRect(0).Right, view.ClientWidth()) << "a text can be shorter";
    }
}

TEST_F(Grid, IsMirroredInAnArabicWindow) {
    view.setLayoutDirection(Qt::RightToLeft);
    for (int i = 0; i < 18; ++i)
        view.SetImageFileName(view.AppendImage(), Save(QString("%1.png").arg(i), i));
    const auto middle = [&](int idx) { return view.ImageRect(idx).ToQt().center(); };
    // Checks three things that must agree in a mirrored grid: the picture painted in a cell, the
    // entry found at its middle, and a rectangle that lies fully in the window.
    const auto expectInPlace = [&](int idx) {
        EXPECT_EQ(NumberShown(idx), idx);
        EXPECT_EQ(view.ImageAtPos(middle(idx).x(), middle(idx).y()), idx);
        EXPECT_EQ(Intersection(view.ImageRect(idx), view.ClientRect()), view.ImageRect(idx));
    };
    for (const int idx : {0, 1, 3, 4, 17})
        expectInPlace(idx);
    // The last row holds 16 and 17. Later entries stand further left, and 17 shares its column
    // with 1, the second of the first row, since 17 - 1 is a multiple of the four cells in a row.
    EXPECT_LT(middle(17).x(), middle(16).x());
    EXPECT_EQ(middle(17).x(), middle(1).x()) << "a short row begins at the right, too";
    view.SetSelectedImage(5);
    // The arrow keys follow what one sees: Left goes on from 5 to 6, and Right goes back from 10
    // to 9. Down still adds a row of four.
    for (const auto& [key, selected] : {std::pair(Qt::Key_Left, 6), {Qt::Key_Down, 10}, {Qt::Key_Right, 9}}) {
        Key(key);
        EXPECT_EQ(view.SelectedImage(), selected);
    }

    // In a single row that is wider than the window, the mouse pulls the later ones in from the left.
    view.SetGridWidth(0);
    view.MouseInteract = {mmiScroll};
    view.ScrollIntoView(0);
    expectInPlace(0);
    const int before = middle(0).x();
    // Drags by 100 pixels to the right. The first entry must move by just that distance, which a
    // mirrored scroll position with the wrong sign would not give.
    THand(view).Drag({{40, 30}, {140, 30}});
    EXPECT_EQ(middle(0).x(), before + 100);
    for (const int idx : {17, 9})
        expectInPlace(idx);

    // The last column is that of the dates.
    view.AutoAdjustStyle = true;
    view.SetStyle(pxmsColumns);
    // The header is clicked at the left end, where the last column lies in a mirrored window. The
    // click near the right end then has to find the first column, that of the file names.
    THand(view).Click({10, 5});
    EXPECT_EQ(view.SortOrder(), pxsbEditDate);
    THand(view).Click({view.ClientWidth() - 60, 5});
    EXPECT_EQ(view.SortOrder(), pxsbFilenameWithoutPath);
}

TEST_F(Grid, TheShadowOfAPictureFallsBesideIt) {
    TPXBitmap frame(120, 90, clWhite);
    // Makes a hole of 80 by 50 pixels, and below a smaller one in the corner. The shadow must
    // follow the outline of the frame and not fill the large hole.
    frame.AlphaFillRect(20, 20, 99, 69, 0);
    frame.AlphaFillRect(0, 0, 9, 9, 0);
    ASSERT_TRUE(frame.Write(folder.filePath("frame.png")));
    view.AppendImage(folder.filePath("frame.png"));
    // Counts the pixels of the cell that are darker than a light grey. A text or border counts
    // too, so only the growth between two calls means anything.
    const auto countDark = [&] {
        const QImage cell = view.grab().toImage().copy(view.ImageRect(0).ToQt());
        int count = 0;
        for (int y = 0; y < cell.height(); ++y)
            for (int x = 0; x < cell.width(); ++x)
                count += qGray(cell.pixel(x, y)) < 230;
        return count;
    };
    // Both values are taken before the shadow is switched on, as the state to compare with.
    const QColor without = ColorShown(0);
    const int darkWithout = countDark();
    view.SoftShadow.Enabled = true;
    view.Update();
    EXPECT_EQ(ColorShown(0), without) << "through the hole";
    EXPECT_GT(countDark(), darkWithout + 50) << "a white picture needs an edge";
}

TEST_F(Grid, SortingDeletingAndClosingWhileItLoads) {
    // The width of a picture encodes its number too, 300 - i, so a size kept for the wrong entry
    // can be told from the right one. The second call finds the files already written.
    auto fill = [&] {
        for (int i = 1; i <= 60; ++i) {
            const QString name = QString("p%1.bmp").arg(i), path = folder.filePath(name);
            view.SetImageFileName(view.AppendImage(),
                                  QFile::exists(path) ? path : Save(name, i, 300 - i, 200));
        }
    };
    fill();
    // Sorts, deletes and scrolls while pictures are still being loaded, so that results arrive for
    // entries that have moved or gone. Each round deletes one entry, which leaves 40 of the 60.
    for (int round = 0; round < 20; ++round) {
        view.Repaint();
        view.Sort(round % 3 ? pxsbFilename : pxsbImageSize, round % 2 == 0);
        view.DeleteImage(round % 5);
        view.SetViewY(round * 97 % 500);
        QCoreApplication::processEvents();
    }
    view.Sort(pxsbFilename);
    int last = 0;
    for (int idx = 0; idx < view.ImageCount(); ++idx) {
        const int number = NumberShown(idx);
        // Name, painted picture and size must belong together. A result delivered to the old index
        // of an entry would break one of these checks.
        EXPECT_EQ(view.ImageFileName(idx), folder.filePath(QString("p%1.bmp").arg(number)));
        // The exchange returns the previous number and stores the new one, so the numbers have to
        // grow from entry to entry. This also shows that sorting by name puts p2 before p10.
        EXPECT_GT(number, std::exchange(last, number));
        EXPECT_EQ(view.ImageWidth(idx), 300 - number);
        EXPECT_EQ(view.PXMBitmap().GetImageInfo(idx)->image, nullptr);
    }
    view.Clear();
    fill();
    view.Repaint();
    // Destroys the fixture's grid right after a repaint, when loads may still be under way. The
    // events that are processed next must not reach it any more.
    owned.reset();
    QCoreApplication::processEvents();
}

TEST_F(Grid, AThumbnailNeverStandsInForItsPicture) {
    const QString pages = folder.filePath("pages.tif");
    TPXMultiBitmap list;
    for (int number : {10, 20, 30})
        list.AppendImage(NumberedPicture(number, 300, 200));
    ASSERT_TRUE(list.Write(pages));
    view.SetStoreType(pxtThumb);
    ASSERT_TRUE(view.LoadFromFileOnDemand(pages));
    const QString photo = Save("photo.jpg", 40, 800, 400);
    // With true as the last argument, the photograph joins the three pages as entry 3 instead of
    // replacing them.
    ASSERT_TRUE(view.LoadFromFileOnDemand(photo, true));
    EXPECT_EQ(NumberShown(2), 30);
    EXPECT_EQ(view.ImageFileName(0), pages + "::0");
    EXPECT_EQ(view.ImageFileName(3), photo);

    TPXBitmap* thumbnail = view.GetTPXBitmap(3, false);
    EXPECT_LE(thumbnail->Width(), 60);
    // Spoils the thumbnail on purpose. Were the thumbnail ever saved in place of the photograph,
    // the file would hold a white picture, at most 60 pixels wide.
    thumbnail->Fill(clWhite);
    view.ReleaseBitmap(3, true);
    view.SetSelectedImage(1);
    view.Proc().Negative();
    view.Proc().Rotate(90);
    view.SetImageDelayTime(1, 50); // doesn't change the picture
    // Takes back the rotation but not the negative, as the delay set in between isn't an undo
    // step. So the picture is 300 wide again and has the number 255 - 20 = 235.
    view.Proc().Undo();
    EXPECT_EQ(NumberShown(1), 235);
    EXPECT_EQ(view.ImageWidth(1), 300);
    view.DeleteImage(0);
    view.SetSelectedImage(1);
    // Another picture is selected now, and the rotation that was undone belonged to the one before
    // it.
    EXPECT_FALSE(view.Proc().CanRedo());
    EXPECT_THROW(TPixolanProc().SetAttachedPixolan(&view), EPXException);

    view.SetSelectedImage(0);
    view.Proc().Flip(fdHorizontal);
    EXPECT_TRUE(view.Proc().CanUndo());
    // Saves twice, as the pages have other numbers in the file after the first time.
    for (int i = 0; i < 2; ++i)
        view.MIO().SaveToFile(pages);
    EXPECT_FALSE(view.Proc().CanUndo()) << "nothing would come back";
    TPXMultiBitmap saved(pages);
    // The list is 235, 30, 40 after the first page was deleted and the second inverted. The flip
    // doesn't show here, as it leaves the number alone. The widths below prove that whole pictures
    // were saved.
    EXPECT_THAT(NumbersOf(saved), ElementsAre(235, 30, 40));
    EXPECT_EQ(saved.ImageWidth(0), 300);
    EXPECT_EQ(saved.ImageWidth(2), 800);
    EXPECT_EQ(view.PXMBitmap().GetImageInfo(2)->image, nullptr);
}

TEST_F(Grid, APictureThatTheListHasLentStaysWhoeverElseLooksAtIt) {
    view.SetStoreType(pxtThumb);
    view.SetImageFileName(view.AppendImage(), Save("photo.png", 5));
    // Borrows the picture while the grid otherwise keeps thumbnails only.
    TPXLentImage lent(view.PXMBitmap(), 0);
    TPXBitmap seen;
    // Another reader copies the same entry and is done with it. The borrowed picture must not be
    // dropped at that point, or the pixel set next would be lost.
    view.CopyToPXBitmap(0, seen);
    lent->SetPixels(0, 0, {200, 200, 200});
    lent.SaveChanges();
    EXPECT_EQ(NumbersOf(view.PXMBitmap()), std::vector(1, 200));
}

TEST_F(Grid, WhoGoesThroughTheListDoesNotFillTheDisk) {
    view.SetStoreType(pxtThumb);
    TPXCustomMultiBitmap& list = view.PXMBitmap();
    for (const char* name : {"edited.png", "1.png", "2.png", "3.png"}) {
        ASSERT_TRUE(TPXBitmap(10000, 6000, px1g).SaveToFile(folder.filePath(name)));
        view.SetImageFileName(view.AppendImage(), folder.filePath(name));
    }
    // Marks the first picture as changed, without changing a pixel. From now on the list can't get
    // it back from its file, so it has to keep it.
    TPXLentImage(list, 0).SaveChanges();
    for (int idx = 1; idx < 4; ++idx)
        EXPECT_EQ(list.ImageWidth(idx), 10000);
    std::vector<int> kept;
    for (int idx = 0; idx < 4; ++idx)
        if (list.GetImageInfo(idx)->image)
            kept.push_back(idx);
    // The changed picture stays whatever happens. Of the others only the last two that were looked
    // at, 2 and 3, are kept, while 1 has been dropped and can be loaded again.
    EXPECT_EQ(kept, std::vector({0, 2, 3}));
}

// Adds an outdated thumbnail, as left by an editor that changes a photograph, but not the small picture in
// it.
static void GiveOldThumbnail(const QString& photo, const QString& thumbnail) {
    QFile file(photo), small(thumbnail);
    ASSERT_TRUE(small.open(QIODevice::ReadOnly) && file.open(QIODevice::ReadWrite));
    // Leaves out the first two bytes of the photograph, the JPEG start marker, which is written
    // again together with the new block. The photograph must therefore begin with that marker.
    const QByteArray pixels = small.readAll(), rest = file.readAll().mid(2);
    QByteArray block;
    QDataStream exif(&block, QIODevice::WriteOnly);
    // The length is given because the text contains zero bytes. MM announces big-endian numbers,
    // which is also how QDataStream writes by default. Offsets in the block count from this MM,
    // six bytes after its start.
    exif.writeRawData("Exif\0\0MM\0*", 10);
    // Writes the orientation, then the directory of the thumbnail: compression, offset and length.
    exif << quint32(8) << quint16(1) << quint16(0x0112) << quint16(3) << quint32(1) << quint32(1 << 16);
    // The first directory begins at 8 and takes 2 + 12 + 4 bytes, so the next one is at 26. That
    // one has three entries and takes 2 + 3 * 12 + 4 = 42 bytes, so the thumbnail follows at 68,
    // the offset written below.
    exif << quint32(26) << quint16(3);
    exif << quint16(0x0103) << quint16(3) << quint32(1) << quint16(6) << quint16(0);
    exif << quint16(0x0201) << quint16(4) << quint32(1) << quint32(68);
    exif << quint16(0x0202) << quint16(4) << quint32(1) << quint32(pixels.size()) << quint32(0);
    exif.writeRawData(pixels.constData(), int(pixels.size()));
    file.seek(0);
    QDataStream out(&file);
    // Writes the start marker and the marker of the EXIF block in one number. The length counts
    // its own two bytes but not the marker, and has only 16 bits, so the block with its thumbnail
    // must not exceed 65533 bytes.
    out << quint32(0xFFD8FFE1) << quint16(block.size() + 2);
    file.write(block + rest);
}

TEST_F(Grid, TheThumbnailInAPhotographGivesWayToItsPicture) {
    const QString thumbnail = Save("old.jpg", 200, 160, 80);
    view.SetStoreType(pxtFastThumb);
    std::vector<int> numbers;
    // Notes what an entry shows at the moment when it is reported as loaded. The bitmap is
    // borrowed for that and has to be released each time.
    view.OnImageLoaded = [&](TPXCustomMView&, int idx) {
        numbers.push_back(view.GetTPXBitmap(idx, false)->Pixels(30, 15).g);
        view.ReleaseBitmap(idx, false);
    };
    // The second photograph was cropped until it was smaller than its thumbnail.
    for (const int width : {800, 100}) {
        const QString photo = Save(QString("%1.jpg").arg(width), 40, width, width / 2);
        GiveOldThumbnail(photo, thumbnail);
        const int idx = view.AppendImage();
        view.SetImageFileName(idx, photo);
        // The number 40 is that of the photograph, while its outdated thumbnail has 200. The cell
        // may show 200 at first, but must come to 40 by itself.
        EXPECT_TRUE(WaitUntil([&] { return NumberShown(idx) == 40; })) << width;
        EXPECT_EQ(view.ImageWidth(idx), width);
    }
    // Each photograph was reported once, with its old thumbnail. The check comes before the change
    // of size below, as that may load the pictures again.
    EXPECT_THAT(numbers, ElementsAre(200, 200));

    // A larger thumbnail is made from the photograph itself at once.
    view.SetThumbWidth(100);
    view.SetThumbHeight(100);
    EXPECT_EQ(NumberShown(0), 40);
}

// Only the first pages are decoded at once.
TEST_F(Grid, ALongDocumentOutlivesItsFile) {
    constexpr int Pages = 30;
    const QString fileName = folder.filePath("long.tif");
    TPXMultiBitmap document;
    // Each page can be told by its number, its width and its resolution, all derived from its
    // index. The largest number, 29 * 5 = 145, still fits into a colour value.
    for (int page = 0; page < Pages; ++page) {
        document.AppendImage(NumberedPicture(page * 5, 50 + page, 40));
        document.Params(page)->UpdateDpi(100 + page, 100 + page);
    }
    ASSERT_TRUE(document.Write(fileName, ioTIFF));
    ASSERT_TRUE(view.MIO().LoadFromFile(fileName));
    EXPECT_FALSE(view.PXMBitmap().Modified());
    // Overwrites the file while most of its pages haven't been decoded. They must come from what
    // the list has kept, since the path now leads to other content.
    QFile file(fileName);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly | QIODevice::Truncate));
    file.write("something else");
    file.close();

    // The pages from 25 on move up by one, so that index 28 is page 29, with a width of 79 and 129
    // dpi. Page 23 stays where it is and has to show 115.
    view.DeleteImage(24);
    EXPECT_EQ(NumberShown(23), 23 * 5);
    TMemoryStream snapshot;
    view.PXMBitmap().SaveSnapshot(snapshot);
    // Writing has left the position at the end, from where nothing could be read.
    snapshot.SetPosition(0);
    TPXMultiBitmap restored;
    ASSERT_TRUE(restored.LoadSnapshot(snapshot));
    // Saves to the path whose content has been replaced, so the pages can't be copied from there
    // either.
    view.MIO().SaveToFile(fileName);
    TPXMultiBitmap saved(fileName);
    for (TPXMultiBitmap* list : {&restored, &saved}) {
        ASSERT_EQ(list->Count(), Pages - 1);
        EXPECT_EQ(list->ImageWidth(28), 50 + 29);
    }
    EXPECT_EQ(saved.Params(28)->DpiX(), 129);
}

TEST_F(Grid, PagesThatNobodyChangedAreSavedAsTheyAre) {
    // Makes five pages in either byte order, and with 16 bits per sample. The tag 305 goes to the
    // page with index 3, counted from 0, as a mark that survives only if the page is copied along
    // with its tags.
    Shell(folder.path(), R"(
        convert -size 160x120 -seed 1 plasma: plasma: plasma: plasma: plasma: -compress JPEG -quality 30 little.tif
        convert little.tif -define tiff:endian=msb -quality 30 big.tif
        convert -size 160x120 -seed 1 plasma: plasma: plasma: plasma: plasma: \
            -depth 16 -define tiff:endian=msb -compress LZW deep.tif
        for name in little big; do tiffset -d 3 -s 305 "a scanner" $name.tif; done)");
    const QString saved = folder.filePath("saved.tif");
    for (const char* name : {"little.tif", "big.tif", "deep.tif"}) {
        const QString fileName = folder.filePath(name);
        TPXMultiBitmap before(fileName);
        view.PXMBitmap().Clear();
        ASSERT_TRUE(view.MIO().LoadFromFile(fileName));
        // Removes the source, so that unchanged pages have to come from what the list has kept of
        // it.
        ASSERT_TRUE(QFile::remove(fileName));
        view.DeleteImage(0);
        view.SetSelectedImage(0);
        view.Proc().Negative();
        view.MIO().Params(1)->SetDpi(300);
        // After the deletion the list holds pages 1, 2, 3, 4, and now 1, 2, 4, 3. The first is
        // inverted, the second has another resolution, and the last two have only moved, which is
        // what the comparisons of hashes below rely on.
        view.PXMBitmap().MoveImage(3, 2);
        // Keeps one page borrowed throughout, as saving must work even then.
        TPXLentImage lent(view.PXMBitmap(), 1);
        // The second round saves over the file that the first has written, from which the pages
        // may be taken by then.
        for (int round = 0; round < 2; ++round) {
            view.MIO().SaveToFile(saved);
            EXPECT_FALSE(view.PXMBitmap().Modified());
            TPXMultiBitmap after(saved);
            ASSERT_EQ(after.Count(), 4) << name;
            EXPECT_NE(after.ImageHash(0), before.ImageHash(1)) << name;
            EXPECT_EQ(after.Params(1)->DpiX(), 300) << name;
            EXPECT_EQ(after.ImageHash(2), before.ImageHash(4)) << name;
            EXPECT_EQ(after.ImageHash(3), before.ImageHash(3)) << name;
        }
        // Two of the four pages still have 16 bits per sample, which they would lose by being
        // decoded and encoded again.
        EXPECT_EQ(Shell(folder.path(), "tiffinfo saved.tif 2>&1").count("Bits/Sample: 16"),
                  name == QString("deep.tif") ? 2 : 0);
        EXPECT_EQ(Shell(folder.path(), "tiffinfo saved.tif 2>&1").count("a scanner"),
                  name != QString("deep.tif"));
        // A save that is cancelled half-way leaves the file unchanged.
        const QByteArray whole = ReadFile(saved);
        // Cancels as soon as half of the work is reported. The handler is removed after the save,
        // or it would cancel the saves of the next document as well.
        view.MIO().OnProgress = [&](void*, int percent) { view.MIO().SetAborting(percent >= 50); };
        view.MIO().SaveToFile(saved);
        view.MIO().OnProgress = {};
        EXPECT_TRUE(view.MIO().Aborting());
        EXPECT_EQ(ReadFile(saved), whole);
    }
}

TEST_F(Grid, PagesThatCameOnDemandAreSavedAsTheyAre) {
    const QString pages = folder.filePath("pages.tif"), copy = folder.filePath("copy.tif"),
                  other = folder.filePath("other.tif");
    Shell(folder.path(), R"(
        convert -size 160x120 -depth 16 -seed 1 plasma: plasma: plasma: plasma: plasma: -compress Zip pages.tif
        convert -size 160x120 -depth 16 xc:red other.tif)");
    const auto depthsIn = [&](const char* name) {
        return Shell(folder.path(), QString("identify -format '%z ' %1").arg(name)).toStdString();
    };
    ASSERT_TRUE(view.LoadFromFileOnDemand(pages));
    ASSERT_TRUE(view.LoadFromFileOnDemand(other, true));
    // The raw pixels of a camera lie in a TIFF file, beside a small picture.
    ASSERT_TRUE(view.LoadFromFileOnDemand(TestData("camera_raw/camera.dng"), true));
    view.DeleteImage(0);
    view.SetSelectedImage(1);
    // Edits page 2 of the file, which is entry 1 after the deletion. An edited page is encoded
    // again and then has 8 bits.
    view.Proc().Negative();
    // Loads two pictures without changing them. To have been looked at must not count as a change,
    // so page 3 still has to be copied with its 16 bits.
    for (const int seen : {2, 4}) {
        ASSERT_TRUE(view.GetTPXBitmap(seen, true));
        view.ReleaseBitmap(seen);
    }
    view.PXMBitmap().MoveImage(3, 0);
    // This picture was loaded above, but its file no longer holds it. It has to be saved from
    // memory, with 8 bits, as copying from the file would bring in the other program's picture.
    Shell(folder.path(), "convert -size 160x120 -depth 16 gradient: other.tif"); // changed by another program
    view.MIO().SaveToFile(copy);
    // The order is page 4, 1, 2, 3, then the other file and the camera's picture. Pages 4, 1 and 3
    // are copied with 16 bits, and the other three are encoded with 8.
    EXPECT_EQ(depthsIn("copy.tif"), "16 16 8 16 8 8 ");
    TPXMultiBitmap saved(copy);
    EXPECT_EQ(saved.ImageWidth(5), view.ImageWidth(5));
    for (const int idx : {0, 1, 3, 4})
        EXPECT_EQ(saved.ImageHash(idx), view.PXMBitmap().ImageHash(idx)) << idx;

    // Saves several times over the file from which the pages came.
    for (const char* depths : {"16 16 8 16 8 8 ", "16 16 8 8 8 8 "}) {
        // In the first round the file is replaced while its own pages are being copied from it.
        // Then entry 3 is inverted, so the second save has one page less with 16 bits.
        view.MIO().SaveToFile(pages);
        EXPECT_EQ(depthsIn("pages.tif"), depths);
        EXPECT_FALSE(view.PXMBitmap().Modified());
        view.SetSelectedImage(3);
        view.Proc().Negative();
    }
    saved.Clear();
    ASSERT_TRUE(saved.Read(pages));
    EXPECT_EQ(saved.ImageHash(0), view.PXMBitmap().ImageHash(0));
}

TEST_F(Grid, FramesThatCameOnDemandLookTheSameInAnotherOrder) {
    // The second frame leaves a hole in the first one, which those behind it don't fill.
    Shell(folder.path(), R"(
        convert -loop 0 -dispose None \( -size 40x30 xc:none -fill red -draw 'rectangle 0,0 29,29' \) \
            -dispose Background \( -size 12x9 xc:blue -repage 40x30+25+2 \) \
            -dispose None \( -size 9x9 xc:lime -repage 40x30+28+18 \) \
            \( -size 3x3 xc:black -repage 40x30+1+1 \) film.gif)");
    ASSERT_TRUE(view.LoadFromFileOnDemand(folder.filePath("film.gif")));
    // A frame in the file holds only a part of the picture and is drawn over what the ones before
    // have left. In another order the parts wouldn't fit, so the save has to work from the frames
    // as they are seen.
    view.PXMBitmap().SwapImages(0, 2);
    view.MIO().SaveToFile(folder.filePath("swapped.gif"));
    // Both films are taken apart into complete frames, and frames 0 and 2 are compared crosswise.
    // The tool prints the number of differing pixels without a line break, on the error output, so
    // four equal pairs give "0000".
    EXPECT_EQ(Shell(folder.path(), R"(
        for name in film swapped; do convert $name.gif -coalesce +adjoin $name-%d.png; done
        for pair in '0 2' '1 1' '2 0' '3 3'; do
            set -- $pair; compare -metric AE film-$1.png swapped-$2.png null: 2>&1
        done)"),
              "0000");
}

TEST_F(Grid, ScansAreJoinedWithoutLoss) {
    Shell(folder.path(),
          "convert -size 160x120 -seed 1 plasma: plasma: -compress JPEG -quality 30 +adjoin %d.tif");
    // Collects the same two pages without the grid. Both lists grow with each file that is read
    // into them, and the low JPEG quality makes a second encoding likely to show as a difference.
    TPXMultiBitmap before;
    for (const char* name : {"0.tif", "1.tif"}) {
        ASSERT_TRUE(before.Read(folder.filePath(name)));
        ASSERT_TRUE(view.MIO().LoadFromFile(folder.filePath(name)));
    }
    view.MIO().SaveToFile(folder.filePath("both.tif"));
    TPXMultiBitmap after(folder.filePath("both.tif"));
    EXPECT_TRUE(after.Equals(before));
}

TEST_F(Grid, ManyDocumentsLeaveRoomForOtherFiles) {
    const QString fileName = folder.filePath("two.tif");
    TPXMultiBitmap document;
    AppendNumbered(document, {10, 20});
    ASSERT_TRUE(document.Write(fileName, ioTIFF));
    for (int i = 0; i < 600; ++i)
        ASSERT_TRUE(view.MIO().LoadFromFile(fileName)) << i;
    // Counts the open files of this process, as Linux lists them. If each of the 600 loaded
    // documents kept its own file open, the count would pass the limit here.
    EXPECT_LT(QDir("/proc/self/fd").count(), 600u);
    EXPECT_EQ(view.ImageCount(), 1200);
}

TEST_F(Grid, ADamagedPageOfALongDocumentIsNamedByTheSaveThatNeedsIt) {
    constexpr int Pages = 23, Damaged = 21, Header = 8;
    const QString fileName = folder.filePath("long.tif"), copy = folder.filePath("copy.tif");
    TPXMultiBitmap document;
    for (int page = 0; page < Pages; ++page) {
        // The pages must be identical, content and compression alike, as the place of the damage
        // is computed from their equal sizes.
        document.AppendImage(NumberedPicture(7, 200, 150));
        document.Params(page)->TIFF_Compression = ioTIFF_LZW;
    }
    ASSERT_TRUE(document.Write(fileName, ioTIFF));
    QFile file(fileName);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    // All pages take the same room, and begin with their pixels.
    const int64_t room = (file.size() - Header) / Pages;
    // The damage begins a third into the room of the page and covers a quarter of it. It hits the
    // compressed pixels and leaves what follows them in the page untouched, so the file still
    // opens with all its pages.
    file.seek(Header + Damaged * room + room / 3);
    file.write(QByteArray(int(room / 4), '\xFF'));
    file.close();

    // The damaged page is copied as it is, even into a new file, until it has to be encoded again.
    ASSERT_TRUE(view.MIO().LoadFromFile(fileName));
    ASSERT_EQ(view.ImageCount(), Pages);
    view.MIO().SaveToFile(copy);
    // Finding the bytes of the damage in the copy proves that the page was taken over without
    // being decoded.
    EXPECT_EQ(ReadFile(copy).count(QByteArray(int(room / 4), '\xFF')), 1);
    ASSERT_TRUE(QFile::remove(copy));
    // Another compression forces the page to be decoded, and only then does the damage matter.
    view.MIO().Params(Damaged)->TIFF_Compression = ioTIFF_ZIP;
    try {
        view.MIO().SaveToFile(copy);
        ADD_FAILURE() << "a damaged page was saved";
    } catch (const EPXException& error) {
        // The message counts from 1, so index 21 is image 22. In the second half the first page
        // has been deleted, and the same page is image 21.
        EXPECT_TRUE(QString(error.what()).startsWith("Image 22: ")) << error.what();
    }
    // The failed save must not leave an unfinished file behind.
    EXPECT_FALSE(QFile::exists(copy));

    // The result is the same if the pages are loaded one by one, and the list is saved into its own file.
    ASSERT_TRUE(view.LoadFromFileOnDemand(fileName));
    view.DeleteImage(0);
    view.SetSelectedImage(Damaged - 1);
    view.Proc().Negative(); // doesn't bring back the lost pixels
    try {
        view.MIO().SaveToFile(fileName);
        ADD_FAILURE() << "a damaged page was saved";
    } catch (const EPXException& error) {
        EXPECT_TRUE(QString(error.what()).startsWith("Image 21: ")) << error.what();
    }

    // Empties the list first, since loading adds to what is there and the count below would be
    // wrong.
    view.PXMBitmap().Clear();
    view.MIO().AllowMalformedPages = true;
    ASSERT_TRUE(view.MIO().LoadFromFile(fileName));
    view.MIO().SaveToFile(copy);
    EXPECT_EQ(TPXMultiBitmap(copy).Count(), Pages);
}

TEST_F(Grid, ADamagedFileTakesTheListOnlyWhenSomeOfItCanBeShown) {
    AppendNumbered(view.PXMBitmap(), {10, 20, 30});
    view.PXMBitmap().SetFilename("album.tif");
    view.SetSelectedImage(1);
    view.Proc().Negative();
    const QString page = folder.filePath("page.tif"), film = folder.filePath("film.gif");
    ASSERT_TRUE(NumberedPicture(40).SaveToFile(page));
    // Leaves only the first 12 bytes, too little for a page. The failed load must change nothing:
    // selection, pictures, file name, and also the undo step, which still turns 235 back into 20.
    QFile::resize(page, 12);
    EXPECT_FALSE(view.LoadFromFileOnDemand(page));
    EXPECT_EQ(view.SelectedImage(), 1);
    view.Proc().Undo();
    EXPECT_THAT(NumbersOf(view.PXMBitmap()), ElementsAre(10, 20, 30));
    EXPECT_EQ(view.PXMBitmap().Filename(), "album.tif");
    EXPECT_TRUE(view.PXMBitmap().Modified());

    TPXMultiBitmap frames;
    for (const int number : {50, 60, 70})
        frames.AppendImage(NumberedPicture(number, 90, 90));
    ASSERT_TRUE(frames.Write(film));
    // Only the end of the film is missing. Its first frame can be shown, so this time the film
    // takes the place of the list, together with its file name.
    QFile::resize(film, QFileInfo(film).size() - 10);
    view.LoadFromFileOnDemand(film);
    EXPECT_EQ(NumberShown(0), 50);
    EXPECT_EQ(view.PXMBitmap().Filename(), film);
}

TEST_F(Grid, AnEntryTellsOfTheFileThatItHasNow) {
    const QString small = Save("small.bmp", 1, 10, 10), large = Save("large.bmp", 2, 50, 50);
    const int idx = view.AppendImage();
    view.SetImageFileName(idx, small);
    EXPECT_EQ(view.ImageFileSize(idx), QFileInfo(small).size());
    view.SetImageFileName(idx, large);
    EXPECT_EQ(view.ImageFileSize(idx), QFileInfo(large).size());
    // A size that the program has set itself isn't replaced by that of the file named afterwards.
    const int told = view.AppendImage();
    view.SetImageFileSize(told, 7);
    view.SetImageFileName(told, small);
    EXPECT_EQ(view.ImageFileSize(told), 7);
}

TEST_F(Grid, WhatIsSetSurvivesTheLoadThatComesAfterIt) {
    for (int number : {1, 2, 3})
        view.LoadFromFileOnDemand(Save(QString("%1.bmp").arg(number), number), true);
    // None of the pictures has been shown yet, so these values are set before the entries are
    // loaded, and the load must not overwrite them with what the files say.
    view.MIO().Params(0)->TIFF_Compression = ioTIFF_PACKBITS;
    view.MIO().Params(1)->EXIF_Artist = "Ada";
    view.MIO().Params(0)->PDF_Title = "Album";
    view.MIO().Params(1)->TIFF_PageName = "Second";
    view.MIO().Params(1)->SetDpi(600);
    view.MIO().Params(1)->GIF_DelayTime = 20;
    view.MIO().Params(1)->GIF_LoopCount = 3;
    view.MIO().Params(1)->Dict().Insert("Own", 7);
    view.MIO().Params(1)->ImagingAnnot().AddObject({.attrib = {.uType = pxmkHollowRectangle}});
    view.MIO().Params(1)->SetEXIF_Orientation(6);
    // Spreads the compression of entry 0 to the others. The saved file must therefore have it in
    // all three pages, though it was set for one.
    view.MIO().DuplicateCompressionInfo();
    // Shows the entry, which makes the grid load it after its parameters were set.
    EXPECT_EQ(NumberShown(1), 2);
    view.MIO().SaveToFile(folder.filePath("pages.tif"));
    TPXMultiBitmap saved(folder.filePath("pages.tif"));
    for (int idx = 0; idx < 3; ++idx)
        EXPECT_EQ(saved.Params(idx)->TIFF_Compression, ioTIFF_PACKBITS) << idx;
    EXPECT_EQ(saved.Params(1)->EXIF_Artist, "Ada");
    EXPECT_EQ(saved.Params(1)->TIFF_PageName, "Second");
    EXPECT_EQ(saved.Params(1)->DpiX(), 600);
    // These values are looked up in the list itself rather than in the saved TIFF file.
    EXPECT_EQ(view.MIO().Params(0)->PDF_Title, "Album");
    EXPECT_EQ(view.MIO().Params(1)->Dict().GetInteger("Own", 0), 7);
    EXPECT_EQ(view.MIO().Params(1)->GIF_DelayTime, 20);
    EXPECT_EQ(view.MIO().Params(1)->GIF_LoopCount, 3);
    EXPECT_EQ(view.MIO().Params(1)->ImagingAnnot().ObjectsCount(), 1);
    EXPECT_EQ(view.MIO().Params(1)->EXIF_Orientation(), 6);
}

TEST_F(Grid, AFrameOfAnyFilmHasItsParametersBeforeItIsShown) {
    for (const char* film : {"video/mpeg4.avi::3", "video/h264.mp4::3"}) {
        // Has to exist before the film is opened, so that its list would hold whatever failure is
        // reported meanwhile. That list must stay empty.
        const TFailureReasons reasons;
        const int idx = view.AppendImage();
        view.SetImageFileName(idx, TestData(film));
        TIOParams& params = *view.MIO().Params(idx);
        // Asking for the parameters is enough to have them read, before the frame itself is
        // wanted. They are fetched anew after the load instead of through this reference, to see
        // what the list has then.
        EXPECT_GT(params.Width, 0) << film;
        params.EXIF_Artist = "Ada";
        EXPECT_TRUE(view.GetTPXBitmap(idx, true)) << film;
        EXPECT_EQ(view.MIO().Params(idx)->EXIF_Artist, "Ada") << film;
        EXPECT_EQ(reasons.Texts, QStringList());
    }
}

TEST_F(Grid, APictureAtAnAddressHasItsParametersBeforeItIsShown) {
    const QByteArray photo = ReadFile(Save("photo.png", 9));
    TServer server{{"/photo.png", "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " +
                                      QByteArray::number(photo.size()) + "\r\n\r\n" + photo}};
    const int idx = view.AppendImage();
    view.SetImageFileName(idx, server.Url("/photo.png"));
    // The width can only come from the server, which must have been asked before the picture is
    // shown. The name of the artist is set after that and has to survive the load of the picture.
    EXPECT_EQ(view.MIO().Params(idx)->Width, 120);
    view.MIO().Params(idx)->EXIF_Artist = "Ada";
    EXPECT_TRUE(view.GetTPXBitmap(idx, true));
    EXPECT_EQ(view.MIO().Params(idx)->EXIF_Artist, "Ada");
}

// A delay or loop count of 0 is a valid value.
TEST_F(Grid, AnAnimationMayBeToldToShowItsFramesAtOnceAndForEver) {
    TPXMultiBitmap list;
    for (int number : {10, 20}) {
        TIOParams& params = *list.Params(list.AppendImage(NumberedPicture(number, 90, 90)));
        params.GIF_DelayTime = 20;
        params.GIF_LoopCount = 3;
    }
    ASSERT_TRUE(list.Write(folder.filePath("film.gif")));
    ASSERT_TRUE(view.LoadFromFileOnDemand(folder.filePath("film.gif")));
    for (int idx : {0, 1}) {
        TIOParams& params = *view.MIO().Params(idx);
        EXPECT_EQ(params.GIF_DelayTime, 20);
        EXPECT_EQ(params.GIF_LoopCount, 3);
        // The film says 20 and 3. When the frame is loaded afterwards, a test for "not 0" would
        // take these zeros for unset values and put the film's values back.
        params.GIF_DelayTime = params.GIF_LoopCount = 0;
        ASSERT_TRUE(view.GetTPXBitmap(idx, true));
        EXPECT_EQ(view.MIO().Params(idx)->GIF_DelayTime, 0);
        EXPECT_EQ(view.MIO().Params(idx)->GIF_LoopCount, 0);
    }
}

TEST_F(Grid, WhatNoFileHoldsStaysSetAfterASave) {
    view.SetStoreType(pxtThumb);
    view.SetImageFileName(view.AppendImage(), Save("photo.jpg", 9));
    view.MIO().Params(0)->JPEG_Quality = 97;
    view.MIO().Params(0)->TIFF_Compression = ioTIFF_LZW;
    view.MIO().Params(0)->PNG_Compression = 9;
    view.MIO().Params(0)->EXIF_Artist = "Ada";
    // The first round saves while nobody has borrowed the picture, the second while it is lent.
    for (const bool isLent : {false, true}) {
        ASSERT_TRUE(!isLent || view.GetTPXBitmap(0, true));
        ASSERT_TRUE(view.PXMBitmap().GetImageToFile(0, folder.filePath("photo.jpg"), view.MIO().Params(0)));
        view.ImageSaved(0);
        // After the save the pixels can be read from the file again, so the list drops them,
        // unless the picture is lent. The comparison says that it has pixels in just the second
        // round.
        EXPECT_NE(view.PXMBitmap().GetImageInfo(0)->HasPixels(), !isLent);
        if (isLent)
            view.ReleaseBitmap(0);
        // Loads the picture from the file that was just written. Of the values below, those that
        // the JPEG file can't hold must have been kept by the list.
        ASSERT_TRUE(view.GetTPXBitmap(0, true));
        view.ReleaseBitmap(0);
        const TIOParams& params = *view.MIO().Params(0);
        EXPECT_EQ(params.JPEG_Quality, 97);
        EXPECT_EQ(params.TIFF_Compression, ioTIFF_LZW);
        EXPECT_EQ(params.PNG_Compression, 9);
        EXPECT_EQ(params.EXIF_Artist, "Ada");
    }
}

// Each attempt would ask for the password.
TEST_F(Grid, AFileThatCannotBeReadIsTriedOnceForItsParameters) {
    int asked = 0;
    const TTypedPassword user([&] {
        ++asked;
        return "";
    });
    view.SetImageFileName(view.AppendImage(), TestData("pdf/protected.pdf"));
    // The first access tries to read the file and asks for the password. The second one, in the
    // next line, has to make do with the failure and ask nothing.
    view.MIO().Params(0)->EXIF_Artist = "Ada";
    EXPECT_EQ(view.MIO().Params(0)->EXIF_Artist, "Ada");
    EXPECT_EQ(asked, 1);
    // Loading the picture itself asks again.
    EXPECT_FALSE(view.GetTPXBitmap(0, true));
    EXPECT_EQ(asked, 2);
}

TEST_F(Grid, AProtectedFileAsksTheViewersUserOnce) {
    int asked = 0;
    const TTypedPassword user([&] {
        ++asked;
        return "sesame";
    });
    TPixolanView viewer;
    view.SetStoreType(pxtThumb);
    view.SetImageFileName(view.AppendImage(), TestData("pdf/protected.pdf"));
    // Waits for the grid's own attempt at a thumbnail, so that it can't add to the count later on.
    ASSERT_TRUE(WaitUntil([&] { return !view.IsLoading(); }));
    view.SetSelectedImage(0);
    view.SetAttachedPixolanView(&viewer);
    EXPECT_FALSE(viewer.PXBitmap()->IsEmpty());
    // How often the user was asked until now is left open. What counts is that a further update of
    // the viewer doesn't ask again.
    const int atTheClick = asked;
    view.Update();
    EXPECT_EQ(asked, atTheClick);
    view.SetAttachedPixolanView(nullptr);
}

TEST_F(Grid, WhoIsAskedForAPasswordMayEndTheGridThatWaitsForItsViewer) {
    // Destroys the grid from inside the question, while a function of the grid may still be
    // waiting for its viewer further up the call stack.
    const TTypedPassword user([&] {
        owned.reset();
        return "";
    });
    const QStringList files{Save("a.png", 10), Save("b.png", 20)};
    const QString secret = folder.filePath("secret.pdf"); // the password of this copy isn't known yet
    QFile::copy(TestData("pdf/protected.pdf"), secret);
    for (const bool modified : {false, true})
        for (const int clicked : {0, 1}) {
            // Each of the four rounds needs a new grid, as the question for the password ends the
            // old one.
            owned = std::make_unique<TPixolanMView>();
            owned->resize(400, 300);
            for (const QString& file : files)
                owned->SetImageFileName(owned->AppendImage(), file);
            TPixolanView viewer;
            owned->SetAttachedPixolanView(&viewer);
            owned->SetSelectedImage(0);
            viewer.SetModified(modified);
            // Loads in the background, so that the viewer is still busy when the grid gets the
            // click.
            viewer.IO().AsyncMode = true;
            viewer.IO().LoadFromFile(secret, true);
            const QPoint place = owned->ImageRect(clicked).ToQt().center();
            for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease})
                if (owned) {
                    // The grid may be gone after the press already, so it is checked again before
                    // the release is sent. The event is built on the stack and sent at once,
                    // without a detour through the queue.
                    QMouseEvent event(type, place, place, Qt::LeftButton, Qt::NoButton, {});
                    QApplication::sendEvent(owned.get(), &event);
                }
            EXPECT_TRUE(WaitUntil([&] { return !owned; }));
        }
}

// This must work whether the grid has loaded a reduced picture or the whole one.
TEST_F(Grid, WhatOthersWriteIntoAFileMeanwhileIsKept) {
    view.SetStoreType(pxtThumb);
    for (int width : {30, 900}) {
        const QString file = Save(QString("%1.png").arg(width), 5, width, width);
        const int idx = view.AppendImage();
        view.SetImageFileName(idx, file);
        EXPECT_EQ(NumberShown(idx), 5);
        TIOParams others;
        others.PNG_TextKeys = {"Title"};
        others.PNG_TextValues = {"Rose"};
        // Another program replaces the picture after the grid has shown it, and adds a text.
        // Loading the whole picture must then read the parameters again instead of keeping the
        // earlier ones.
        ASSERT_TRUE(NumberedPicture(6, width, width).Write(file, &others));
        ASSERT_TRUE(view.GetTPXBitmap(idx, true));
        EXPECT_EQ(view.MIO().Params(idx)->PNG_TextValues, QStringList("Rose")) << width;
    }
}

// Saving the grid would undo the changes of other programs.
TEST_F(Grid, TellsWhetherOthersHaveWrittenIntoItsFile) {
    const QString file = folder.filePath("scan.tif");
    const auto write = [&](std::vector<int> pages) {
        TPXMultiBitmap list;
        AppendNumbered(list, pages);
        ASSERT_TRUE(list.Write(file));
    };
    // Asks for each entry separately, as a list may have its pages from several files.
    const auto changed = [&] {
        std::vector<bool> answers;
        for (int idx = 0; idx < view.ImageCount(); ++idx)
            answers.push_back(view.HasFileChanged(idx));
        return answers;
    };
    for (const int count : {3, 1})
        for (const bool onDemand : {true, false}) {
            SCOPED_TRACE(testing::Message() << count << " pages, on demand: " << onDemand);
            const std::vector all(size_t(count), true), none(size_t(count), false);
            write(std::vector(size_t(count), 10));
            view.PXMBitmap().Clear();
            ASSERT_TRUE(onDemand ? view.LoadFromFileOnDemand(file) : view.MIO().LoadFromFile(file));
            view.SetSelectedImage(count - 1);
            // The program's own edit isn't a change by others, so the answers stay false.
            view.Proc().Negative();
            EXPECT_EQ(changed(), none);
            write({20, 30, 40, 50});
            EXPECT_EQ(changed(), all);

            // After each save, the list and the file it was saved into agree again, even if others
            // had written into that file before. The names lead away from the first file and back
            // to it.
            for (const QString& name : {file, folder.filePath("new.tif"), file}) {
                view.MIO().SaveToFile(name);
                EXPECT_EQ(changed(), none) << name.toStdString();
            }
            // With several pages the last argument is true, and the list remains bound to its
            // former file, so the write that follows is noticed. With a single page the list now
            // belongs to page.tif, and the former file no longer concerns it.
            view.MIO().SaveToFile(folder.filePath("page.tif"), count > 1);
            write({20, 30, 40, 50, 60});
            EXPECT_EQ(changed(), count > 1 ? all : none);
        }
}

// The pixels of a fax are made square, and its EXIF data must agree with that.
TEST_F(Grid, APictureHasTheResolutionWithWhichItWasLoaded) {
    TIOParams fax;
    fax.EXIF_Make = "Maker";
    fax.SetDpiX(204);
    fax.SetDpiY(102);
    ASSERT_TRUE(NumberedPicture(5, 200, 50).Write(folder.filePath("fax.tif"), &fax));
    view.MIO().AutoAdjustDPI = true;
    view.SetImageFileName(view.AppendImage(), folder.filePath("fax.tif"));
    // The picture hasn't been loaded yet, so this is still the value of the file. The order of
    // these three lines counts: asking for the height loads the picture and doubles its 50 lines,
    // and only then do both resolutions have to be 204.
    EXPECT_EQ(view.MIO().Params(0)->EXIF_YResolution(), 102);
    EXPECT_EQ(view.PXMBitmap().ImageHeight(0), 100);
    EXPECT_EQ(view.MIO().Params(0)->EXIF_YResolution(), 204);
}

TEST_F(Grid, TheThumbnailOfAFaxIsAsHighAsItIsOnPaper) {
    TIOParams fax;
    fax.UpdateDpi(204, 102);
    ASSERT_TRUE(NumberedPicture(5, 200, 50).Write(folder.filePath("fax.tif"), &fax));
    view.SetStoreType(pxtThumb);
    view.SetImageFileName(view.AppendImage(), folder.filePath("fax.tif"));
    view.SetPXBitmapEx(view.AppendImage(), NumberedPicture(5, 200, 50)); // a picture without a file
    view.MIO().Params(1)->UpdateDpi(204, 102);
    for (const int idx : {0, 1}) {
        ASSERT_EQ(NumberShown(idx), 5) << idx;
        const QImage shown = view.grab().toImage();
        // Goes a little up from the middle of the cell, to start inside the picture.
        const QPoint middle = view.ImageRect(idx).ToQt().center() - QPoint(0, 6);
        // Counts the pixels from the middle to the edge of the picture in one direction. The start
        // is counted both ways, so each sum is one too large. On paper the fax measures 200 / 204
        // by 50 / 102 inches, twice as wide as high, which the tolerance of 4 allows for rounding.
        const auto length = [&](QPoint step) {
            int count = 0;
            for (QPoint at = middle; shown.pixelColor(at).green() == 5; at += step)
                ++count;
            return count;
        };
        EXPECT_NEAR(length({1, 0}) + length({-1, 0}), 2 * (length({0, 1}) + length({0, -1})), 4) << idx;
    }
}

TEST_F(Grid, APictureThatIsSavedAgainAndAgainKeepsItsMetadataTrue) {
    const QString photo = folder.filePath("photo.jpg");
    TIOParams params;
    params.EXIF_Make = "Maker";
    params.SetEXIF_Orientation(6);
    // Adds a small picture to the EXIF data. It has to be renewed with each save, or it would keep
    // the number 9 when the photograph no longer has it.
    params.SetEXIF_Bitmap(std::make_unique<TPXBitmap>(NumberedPicture(9, 60, 40)));
    ASSERT_TRUE(NumberedPicture(9, 120, 80).Write(photo, &params));
    view.SetStoreType(pxtThumb);
    for (const QString& file : {photo, Save("other.png", 1)})
        view.SetImageFileName(view.AppendImage(), file);
    view.SetSelectedImage(0);
    // Saves the way a program does, writing the file and then telling the grid. The orientation
    // must be 1 afterwards, in the list and in the file, as the pixels are stored upright by then;
    // a 6 would turn them a second time.
    const auto save = [&](int number) {
        ASSERT_TRUE(view.PXMBitmap().GetImageToFile(0, photo, view.MIO().Params(0)));
        view.ImageSaved(0);
        EXPECT_EQ(view.MIO().Params(0)->EXIF_Orientation(), 1);
        TIOParams saved;
        ASSERT_TRUE(saved.Read(photo, ioJPEG));
        EXPECT_EQ(saved.EXIF_Make, "Maker");
        EXPECT_EQ(saved.EXIF_Orientation(), 1);
        ASSERT_TRUE(saved.EXIF_Bitmap());
        // Reads the number with some tolerance, as JPEG doesn't keep colours exactly.
        EXPECT_NEAR(saved.EXIF_Bitmap()->Pixels(5, 5).g, number, 3);
    };
    view.Proc().Rotate(270);
    save(9);
    view.Proc().Negative();
    save(255 - 9);
    // Visits the other picture in between, so that the first one may be dropped and have to come
    // from its saved file. The negative of 246 must then give 9 again.
    view.SetSelectedImage(1);
    ASSERT_TRUE(view.GetPXBitmap());
    view.SetSelectedImage(0);
    view.Proc().Negative();
    save(9);

    // Saving must also work while the picture is lent. Parameters that are set after a save stay, even if the
    // picture is released later.
    ASSERT_TRUE(view.GetTPXBitmap(0, true));
    for (int number : {255 - 9, 9}) {
        view.Proc().Negative();
        save(number);
    }
    view.MIO().Params(0)->EXIF_Copyright = "Ada";
    view.ReleaseBitmap(0);
    ASSERT_TRUE(view.GetTPXBitmap(0, true));
    EXPECT_EQ(view.MIO().Params(0)->EXIF_Copyright, "Ada");
}

TEST_F(Grid, FramesThatWereNeverSeenKeepTheirNewTimes) {
    TPXMultiBitmap list;
    for (int number = 0; number < 40; ++number)
        list.SetImageDelayTime(list.AppendImage(NumberedPicture(number, 9, 9)), 70);
    const QString file = folder.filePath("film.gif");
    ASSERT_TRUE(list.Write(file));
    ASSERT_TRUE(view.LoadFromFileOnDemand(file));
    // The delay is known from the film, though its last frame hasn't been shown.
    EXPECT_EQ(view.ImageDelayTime(39), 70);
    for (int idx = 0; idx < 40; ++idx)
        view.SetImageDelayTime(idx, 500);
    // Saves into the film from which the frames still have to be read, as none of them was ever
    // displayed. Their new times must go with them.
    view.MIO().SaveToFile(file);
    TPXMultiBitmap saved(file);
    ASSERT_EQ(saved.Count(), 40);
    for (int idx = 0; idx < 40; ++idx)
        EXPECT_EQ(saved.ImageDelayTime(idx), 500) << idx;
}

TEST_F(Grid, PlaysTheFramesOfAnAnimationInOrder) {
    TPXMultiBitmap list;
    for (int number : {10, 20, 30, 40})
        list.SetImageDelayTime(list.AppendImage(NumberedPicture(number, 90, 90)), 20);
    ASSERT_TRUE(list.Write(folder.filePath("film.gif")));
    ASSERT_TRUE(view.LoadFromFileOnDemand(folder.filePath("film.gif")));
    for (int idx = 0; idx < 4; ++idx)
        EXPECT_NEAR(NumberShown(idx), 10 + 10 * idx, 2);
    EXPECT_EQ(view.ImageDelayTime(3), 20);

    // The film is added behind the four frames of the animation, so its first frames begin at
    // index 4.
    ASSERT_TRUE(view.LoadFromFileOnDemand(TestData("video/h264.mp4"), true));
    NumberShown(4);
    EXPECT_NEAR(view.ImageDelayTime(4), 41.708, 0.001);
    // The next entry moves to index 4 with each deletion, so the index stays the same until only
    // the animation is left.
    while (view.ImageCount() > 4)
        view.DeleteImage(4);

    // Without a loop, playing ends by itself at the last frame, which the wait below relies on.
    // While it plays, the grid shows single frames, and it returns to the grid afterwards.
    view.PlayLoop = false;
    view.SetPlaying(true);
    EXPECT_EQ(view.DisplayMode(), mdSingle);
    EXPECT_TRUE(WaitUntil([&] { return !view.Playing(); }));
    EXPECT_EQ(view.VisibleFrame(), 3);
    EXPECT_EQ(view.DisplayMode(), mdGrid);
}

TEST_F(Grid, WhatIsPaintedInTheViewerOutlivesPlayingAndNewEntries) {
    view.PlayLoop = false;
    for (const TPXMDisplayMode mode : {mdGrid, mdSingle}) {
        SCOPED_TRACE(mode);
        view.Clear();
        AppendNumbered(view.PXMBitmap(), {10, 20, 30});
        view.SetDisplayMode(mode);
        TPixolanView viewer;
        // Handles waiting events first, so that an update of the viewer that is due would be seen
        // in the result.
        const auto shown = [&] {
            QCoreApplication::processEvents();
            return viewer.PXBitmap()->Pixels(0, 0).g;
        };
        view.SetSelectedImage(0);
        view.SetAttachedPixolanView(&viewer);
        viewer.Proc().Negative();
        // Playing passes through all the entries, and the viewer must not follow while it holds an
        // unsaved picture, the negative 245.
        view.SetPlaying(true);
        EXPECT_TRUE(WaitUntil([&] { return !view.Playing(); }));
        EXPECT_EQ(shown(), 245);
        // The new entry becomes the selected one, but the viewer keeps its unsaved picture all the
        // same.
        view.AppendImage(NumberedPicture(40));
        EXPECT_EQ(view.SelectedImage(), 3);
        EXPECT_EQ(shown(), 245);
        EXPECT_TRUE(viewer.Modified());
        // After the picture has been saved, the program can make the viewer follow again.
        viewer.SetModified(false);
        // Clearing the mark doesn't bring a new picture by itself. Only the explicit update does,
        // and after it the viewer also follows a change of the selected entry, from 40 to 50.
        EXPECT_EQ(shown(), 245);
        view.UpdateAttachedPixolanView(true);
        EXPECT_EQ(shown(), 40);
        view.SetPXBitmapEx(3, NumberedPicture(50));
        EXPECT_EQ(shown(), 50);
    }
}

TEST_F(Grid, ASnapshotBringsBackWhatItShowed) {
    std::vector<int> numbers(40);
    std::iota(numbers.begin(), numbers.end(), 1);
    AppendNumbered(view.PXMBitmap(), numbers);
    const int member = view.PXMBitmap().AppendImage();
    TPXImageInfo& info = *view.PXMBitmap().GetImageInfo(member);
    // This name tells of a place inside an archive, not of a file on the disk. The snapshot has to
    // keep the mark below, so that the restored entry doesn't count as loadable from that path.
    info.Filename = "etc/passwd";
    info.IsArchiveMember = true;
    info.FileSize = 1234;
    view.SetEnableMultiSelect(true);
    // Brings the row of entry 20 to the top, with its border, so that the scroll position in the
    // snapshot isn't 0.
    view.SetViewY(view.ImageRect(20).Top - view.VertBorder());
    view.SetMultiSelectedImagesList({22, 25});
    const QString file = folder.filePath("grid.snapshot");
    view.SaveSnapshot(file);

    TPixolanMView other;
    // The scroll position is compared in pixels, so the second grid needs the same size, border
    // and cells as the first. Otherwise the same place would have another number.
    other.resize(view.size());
    other.SetBorder(false);
    other.SetScrollBars(ssNone);
    other.SetThumbWidth(60);
    other.SetThumbHeight(60);
    other.SetEnableMultiSelect(true);
    ASSERT_TRUE(other.LoadSnapshot(file));
    EXPECT_EQ(NumbersOf(other.PXMBitmap()), NumbersOf(view.PXMBitmap()));
    EXPECT_THAT(other.MultiSelectedImagesList(), ElementsAre(22, 25));
    EXPECT_EQ(other.SelectedImage(), view.SelectedImage());
    EXPECT_EQ(other.ViewY(), view.ViewY());
    EXPECT_FALSE(other.PXMBitmap().GetImageInfo(member)->HasLoadableFile());
    EXPECT_EQ(other.ImageFileSize(member), 1234);
}

TEST_F(Grid, ADamagedSnapshotChangesNothing) {
    TPixolanMView source;
    AppendNumbered(source.PXMBitmap(), {1, 2});
    TMemoryStream whole;
    source.SaveSnapshot(whole, {});
    // Tells whether the grid accepts these bytes as a snapshot.
    const auto loads = [&](const QByteArray& bytes) {
        TMemoryStream stream(bytes);
        return view.LoadSnapshot(stream);
    };
    // The grid's own data are followed by the snapshot of the list.
    for (qsizetype at = 0; at < whole.Size(); at += at < 150 ? 1 : 50) {
        // Starts each round from the same list, as a snapshot that was accepted in the round
        // before has replaced it.
        view.Clear();
        AppendNumbered(view.PXMBitmap(), {9});
        // A snapshot that is cut off at any of these places must be refused.
        ASSERT_FALSE(loads(whole.Bytes().left(at))) << at;
        QByteArray damaged = whole.Bytes();
        damaged[at] = char(~damaged[at]);
        // One inverted byte may go unnoticed, if it only changes a pixel for example. But if the
        // snapshot is refused, the old list must still be there as a whole.
        if (!loads(damaged)) {
            ASSERT_THAT(NumbersOf(view.PXMBitmap()), ElementsAre(9)) << at;
        }
    }
    TMemoryStream list;
    source.PXMBitmap().SaveSnapshot(list);
    // The snapshot of a list lacks the grid's own data in front, and must not pass for that of a
    // grid.
    EXPECT_FALSE(loads(list.Bytes()));
}

TEST_F(Grid, AMorphingSequenceMovesLinesAndColoursTogether) {
    // Shows a bar that is an eighth as wide as the picture, with a line at its left edge.
    TPixolanView source, target;
    const auto show = [](TPixolanView& viewer, int width, int left, TColor color) {
        TPXBitmap picture(width, 20, clBlack);
        // For the source the bar covers columns 8 to 12. For the target it covers 56 to 65, which
        // is 28 to 32 at half the size, so both bars have the same width there.
        picture.FillRect(left, 0, left + width / 8 - 1, 19, color);
        viewer.Assign(picture);
        viewer.LayersAdd(TPoint{left, 18}, TPoint{left, 2}, clWhite, 1);
    };
    show(source, 40, 8, clRed);
    show(target, 80, 56, clBlue); // when scaled down, the bar begins at 28
    view.AppendImage(*source.PXBitmap());
    view.CreateMorphingSequence(source, target, 4);
    ASSERT_EQ(view.ImageCount(), 4);
    for (int frame = 1; frame < 4; ++frame) {
        const TPXLentImage picture(view.PXMBitmap(), frame);
        ASSERT_TRUE(picture->IsSize(40, 20));
        // The bar moves from 8 to 28 in four steps, by 5 columns each, and 2 more lead to its
        // middle: 15, 20 and 25. In the first of these frames, red is at 191 and blue at 63.
        const int middle = 8 + 5 * frame + 2;
        EXPECT_NEAR(picture->Pixels(middle, 10).r, 255 * (4 - frame) / 4, 1) << frame;
        EXPECT_NEAR(picture->Pixels(middle, 10).b, 255 * frame / 4, 1) << frame;
        // The bar is 5 columns wide, so 5 columns from its middle the picture must be black.
        // Without the lines to guide it, the bar would fade in place and leave colour there.
        for (const int beside : {middle - 5, middle + 5})
            EXPECT_EQ(picture->Pixels(beside, 10), TRGB()) << frame;
    }
}

TEST_F(LayerList, ASmallStickerIsShownAsItIs) {
    TPixolanView viewer;
    viewer.Assign(TPXBitmap(16, 16, clRed));
    view.SetAttachedPixolanView(&viewer);
    view.SetStyle(pxmsFlat);
    view.SetZoom(100);
    EXPECT_EQ(ColorShown(0), Qt::red);
    // The picture is much smaller than it could be shown, and at this zoom it must keep its size
    // instead of being enlarged.
    EXPECT_EQ(BoxOfColor(view.grab().toImage(), Qt::red).size(), QSize(16, 16));
}

TEST_F(LayerList, APictureIsTurnedAndMirroredThereAsOneSeesIt) {
    TPixolanView viewer;
    viewer.Assign(TPXBitmap(80, 80, clWhite));
    TPXBitmap flag(20, 10, clRed);
    // Paints the left quarter blue, so that one can tell which way the flag has been turned and
    // mirrored.
    flag.FillRect(0, 0, 4, 9, clBlue);
    TPXLayer& layer = viewer.GetLayer(viewer.LayersAdd(flag, 10, 10));
    layer.SetRotate(90);
    layer.SetFlip(fdVertical);
    view.SetAttachedPixolanView(&viewer);
    view.SetStyle(pxmsFlat);
    view.SetZoom(100);
    ASSERT_EQ(ColorShown(0), Qt::red);
    const QImage shown = view.grab().toImage();
    const QRect red = BoxOfColor(shown, Qt::red), blue = BoxOfColor(shown, Qt::blue);
    // A quarter turn makes the flag 10 wide and 20 high, of which red takes 15 and blue 5. The
    // blue end has to lie directly above the red one, which fails if the turn or the mirroring is
    // left out.
    EXPECT_EQ(red.size(), QSize(10, 15));
    EXPECT_EQ(blue, QRect(red.left(), red.top() - 5, 10, 5));
}

TEST_F(LayerList, TellsOfALayerWhenItStays) {
    TPixolanView viewer;
    viewer.resize(100, 100);
    viewer.Assign(TPXBitmap(100, 100, clWhite));
    view.SetAttachedPixolanView(&viewer);
    THand hand(viewer);
    // The first tool draws a layer only for as long as the mouse is held, the second creates one
    // that stays.
    for (const bool measures : {true, false}) {
        viewer.SetMouseInteractGeneral(measures ? TPXMouseInteract{miMeasureLength} : TPXMouseInteract{});
        viewer.SetMouseInteractLayers(measures ? TPXMouseInteractLayers{}
                                               : TPXMouseInteractLayers{mlCreateShapeLayers});
        hand.Press({10, 10});
        hand.Move({50, 50});
        // The viewer already has a second layer while the button is down. The list must not show
        // it yet, whichever tool has made it. In the second round the count also proves that the
        // measured line is gone.
        ASSERT_EQ(viewer.LayersCount(), 2);
        view.RefreshLayers();
        EXPECT_EQ(view.ImageCount(), 1) << measures;
        hand.Release({50, 50});
    }
    EXPECT_TRUE(WaitUntil([&] { return view.ImageCount() == 2; }));
}

TEST_F(LayerList, FollowsTheViewerAndSelectsThere) {
    auto viewer = std::make_unique<TPixolanView>();
    viewer->Assign(NumberedPicture(10, 100, 100));
    view.SetAttachedPixolanView(viewer.get());
    view.SetStyle(pxmsFlat);
    view.SetZoom(100);
    TPXBitmap picture = NumberedPicture(20, 50, 50);
    viewer->LayersAdd(picture);
    viewer->LayersAdd(pxsRectangle, TRect{0, 0, 80, 80}, clNone, 0, TColor(0x1E1E1E));
    ASSERT_TRUE(WaitUntil([&] { return view.ImageCount() == 3; }));
    EXPECT_EQ(view.SelectedImage(), 0);
    // The list begins with the uppermost layer, so entry idx is layer 2 - idx. The rectangle has
    // the number 30, the added picture 20 and the picture at the bottom 10.
    for (int idx = 0; idx < 3; ++idx)
        EXPECT_EQ(NumberShown(idx), 30 - 10 * idx);

    Click(1);
    EXPECT_EQ(viewer->LayersCurrent(), 1);
    viewer->Proc().Negative();
    EXPECT_TRUE(WaitUntil([&] { return NumberShown(1) == 235; }));
    // Adds layer 2 to the selection and makes it current. The right click then makes layer 1
    // current again, while both stay selected.
    Click(0, Qt::ControlModifier);
    EXPECT_EQ(viewer->LayersCurrent(), 2);
    Click(1, {}, Qt::RightButton);
    EXPECT_EQ(viewer->LayersCurrent(), 1) << "what the menu is for";
    EXPECT_EQ(viewer->LayersSelectedList().size(), 2u);
    // A row may still show a layer as selected after the viewer has deselected it. A click on the row then
    // selects the layer again.
    Click(0);
    viewer->LayersDeselectAll();
    view.RefreshLayers();
    Click(0);
    EXPECT_TRUE(viewer->GetLayer(2).Selected());
    viewer->LayersRemove(2);
    view.Repaint();
    ASSERT_TRUE(WaitUntil([&] { return view.ImageCount() == 2; }));
    // Selects in the viewer instead of the list. With two layers left, the lowest one is entry 1.
    viewer->SetLayersCurrentEx(0, true, true, true);
    EXPECT_TRUE(WaitUntil([&] { return view.SelectedImage() == 1; }));
    // Destroys the viewer while it is attached. The list has no layers to show any more and must
    // empty itself.
    viewer.reset();
    EXPECT_EQ(view.ImageCount(), 0);
}
