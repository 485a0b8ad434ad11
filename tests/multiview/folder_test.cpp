/*
 * Runs a folder grid over real files in a temporary folder and checks what it lists and shows, and
 * what becomes of unsaved work when files are renamed, moved, replaced or deleted. Pictures are
 * told apart by a number: Save writes it as a colour, and NumberShown or the green value of a
 * pixel reads it back. Negative turns n into 255 - n, so 245 stands for an edited 10. Many tests
 * attach a viewer, change something there, alter the disk and then compare both sides. Changes on
 * disk arrive through RefreshFileList, or with auto refresh while WaitUntil waits. Password
 * handlers are global, so the tests that set one remove it at their end.
 */
#include <algorithm>

#include <QAbstractButton>
#include <QApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QMessageBox>
#include <QProcess>
#include <QStorageInfo>
#include <QTimer>

#include "foundation/desktop/clipboard_files.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "io/pxxSevenZip.h"
#include "multiview/grid_fixture.h"
#include "multiview/pxxFolderMView.h"
#include "processing/pixolanproc.h"
#include "support/endless_document.h"
#include "support/full_disk.h"
#include "support/missing_block.h"
#include "support/read_file.h"
#include "support/shell.h"
#include "support/test_data.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;

namespace {

// Adds what these tests need beyond the shown grid: the list as one string, a file that is no
// picture, and a deletion that answers its own question.
class FolderView : public TShownGrid<TPixolanFolderMView> {
protected:
    // Gives the names in the order of the cells, joined by spaces, so one comparison checks both
    // content and order. An empty list gives an empty string.
    std::string Names() {
        QStringList names;
        for (int idx = 0; idx < view.ImageCount(); ++idx)
            names << ExtractFileName(view.ImageFileName(idx));
        return names.join(' ').toStdString();
    }
    // The content is text whatever the extension says, so a name such as broken.png makes a file
    // that can't be read as a picture. A failed ASSERT leaves this helper but not the test that
    // called it.
    void WriteText(const QString& name) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("no picture") > 0);
    }
    void DeleteSelected() {
        const QByteArray data = qgetenv("XDG_DATA_HOME");
        // The wastebasket is looked for below this directory, so deleted files land in the
        // temporary folder and not in that of the user who runs the tests. The old value is put
        // back afterwards.
        qputenv("XDG_DATA_HOME", QFile::encodeName(folder.filePath("share"))); // for the wastebasket
        // The question is modal and holds up the call below until it is answered. The timer must
        // therefore be set before, and it fires inside the event loop of the message box.
        QTimer::singleShot(0, [] {
            qobject_cast<QMessageBox*>(QApplication::activeModalWidget())->button(QMessageBox::Yes)->click();
        });
        EXPECT_TRUE(view.DeleteSelectedFilesFromFolder());
        qputenv("XDG_DATA_HOME", data);
    }
};

}

TEST_F(FolderView, ListsFoldersFirstAndGoesUpAndDown) {
    QDir(folder.path()).mkdir("z");
    Save("b10.bmp", 1, 50, 50);
    Save("B9.bmp", 2, 70, 70);
    // The name has the form that elsewhere means a page within a file, such as multipage.tif::1.
    // Here it is a file of its own and must be found as such.
    Save("a::1.bmp", 3, 60, 60);
    Save(".hidden.bmp", 4);
    Save("z/inner.bmp", 5);
    WriteText("broken.png");
    WriteText("notes.txt");
    Save("c.bmp", 6, 50, 50);
    view.SetFolder(folder.path());
    // Folders come first. Names are compared without regard to case and with their numbers as
    // numbers, so B9 precedes b10. The hidden file and the text are left out, but broken.png
    // stays, as its name promises a picture.
    EXPECT_EQ(Names(), "z a::1.bmp B9.bmp b10.bmp broken.png c.bmp");
    EXPECT_EQ(NumberShown(1), 3);
    EXPECT_EQ(view.GetImageType(4), pxftFile);
    view.SetSortOptions({pxsDescending});
    view.SetSortOrder(pxsbFileSize);
    // 70 x 70 is larger than 60 x 60, and that is larger than the two of 50 x 50. Those two are
    // equally large and stay in ascending order of name although the order is descending. The
    // folder stays in front.
    EXPECT_EQ(Names(), "z B9.bmp a::1.bmp b10.bmp c.bmp broken.png");
    // The mask takes effect with the type pxfCustom that follows. It is written in capitals and
    // must still find notes.txt.
    view.SetFileTypesMask("*.TXT");
    view.SetFileTypes(pxfCustom);
    EXPECT_EQ(Names(), "z notes.txt");
    view.SetFileTypes(pxfAllImages);

    Click(0);
    Key(Qt::Key_Return);
    EXPECT_EQ(Names(), "inner.bmp");
    Key(Qt::Key_Backspace);
    // Going up selects the folder that was left, so the same key sequence leads back into it.
    EXPECT_EQ(view.SelectedFilename(), folder.filePath("z"));
    view.SetFolder("/");
    // Above the root there is one more level, the list of volumes. From there it goes no further
    // up, and nothing in it can be deleted.
    ASSERT_TRUE(view.OpenParentFolder());
    // Where packages are built, the root is often a folder of another system, not a volume.
    const auto volumes = QStorageInfo::mountedVolumes();
    if (std::any_of(volumes.begin(), volumes.end(), [](const QStorageInfo& v) { return v.isRoot(); })) {
        EXPECT_EQ(view.SelectedFilename(), "/");
    }
    EXPECT_FALSE(view.CanOpenParentFolder());
    EXPECT_FALSE(view.DeleteSelectedFilesFromFolder());
}

// DICOM files on a disc have no extension.
TEST_F(FolderView, ADiscWithMedicalPicturesIsNotEmpty) {
    int number = 0;
    for (const char* name : {"1.2.840.7", "DICOMDIR", "IM00001", "IM00002"}) {
        // Written under a name with an extension, which tells the format, and then renamed to one
        // that doesn't. What makes the grid list the file afterwards can only be its content.
        const QString slice = Save("slice.dcm", ++number);
        ASSERT_TRUE(QFile::rename(slice, folder.filePath(name)));
    }
    WriteText("IM.txt");
    WriteText("README");
    for (const TPXFolderFileTypes types : {pxfAllImages, pxfAllImagesAndVideos}) {
        view.SetFileTypes(types);
        view.SetFolder(folder.path());
        EXPECT_EQ(Names(), "1.2.840.7 IM00001 IM00002");
    }
    EXPECT_EQ(view.GetImageType(1), pxftSupportedImage);
    // 120 is the width that Save gives a picture if no size is asked for.
    EXPECT_EQ(view.ImageWidth(2), 120);

    Shell(folder.path(), "python3 -m zipfile -c disc.zip README IM00001 IM00002 DICOMDIR");
    view.SetFolder(folder.filePath("disc.zip"));
    EXPECT_EQ(Names(), "IM00001 IM00002");
    EXPECT_EQ(view.GetImageType(1), pxftSupportedImage);
    // The members of an archive are read in the background, so the width is known when loading has
    // ended.
    EXPECT_TRUE(WaitUntil([&] { return !view.IsLoading(); }));
    EXPECT_EQ(view.ImageWidth(1), 120);
}

TEST_F(FolderView, IsClosedWhileFilesAreReadThatTakeLong) {
    for (const char* name : {"1.pdf", "2.pdf", "3.pdf"})
        PutEndlessDocument(folder.filePath(name));
    view.SetFolder(folder.path());
    QElapsedTimer time;
    time.start();
    // The condition just lets time pass while events are handled, so that the readers are at work
    // when the view goes. The check below makes sure that they haven't finished.
    ASSERT_TRUE(WaitUntil([&] { return time.elapsed() > 300; }));
    ASSERT_TRUE(view.IsLoading());
    time.start();
    // Destroys the view, which must not wait for the documents to be read to their end. The
    // reference to the view is dead from here on, so nothing below may use it.
    owned.reset();
    EXPECT_LT(time.elapsed(), cHeldUp);
}

TEST_F(FolderView, ARefreshKeepsSelectionAndPlace) {
    for (int i = 10; i < 50; ++i)
        Save(QString("%1.bmp").arg(i), i);
    view.SetAutoRefresh(true);
    view.SetFolder(folder.path());
    view.SetViewY(300);
    view.SetMultiSelectedImagesList({21, 22});
    // The files begin at 10, so index 21 shows number 31.
    ASSERT_EQ(NumberShown(21), 31);
    const TRect place = view.ImageRect(21);

    for (int i = 0; i < 5; ++i)
        Save(QString("%1.bmp").arg(i), i);
    QFile::remove(folder.filePath("10.bmp"));
    Save("31.bmp", 99, 130, 90);
    // Five files come and one goes: 40 + 5 - 1 = 44. In front of 31.bmp there are now 0 to 4 and
    // 11 to 30, so its index rises from 21 to 25. The new width of 130 tells that the changed file
    // has been read, too.
    ASSERT_TRUE(WaitUntil([&] { return view.ImageCount() == 44 && view.ImageWidth(25) == 130; }));
    EXPECT_EQ(view.MultiSelectedImagesList(), (std::vector{25, 26}));
    // The cell must be where it was on the screen although its index has changed, which means that
    // the view has to scroll along with it.
    EXPECT_EQ(view.ImageRect(25), place);
    EXPECT_EQ(NumberShown(25), 99);
}

TEST_F(FolderView, FilesThatComeOneByOneDontMoveWhatIsSeen) {
    for (int i = 20; i < 60; ++i)
        Save(QString("%1.bmp").arg(i), i);
    view.SetFolder(folder.path());
    view.SetViewY(300);
    int first = 0;
    // Finds the first cell of which something is visible. Cells above it end at or before the
    // upper edge of the view.
    while (view.ImageRect(first).Bottom <= 0)
        ++first;
    const int top = view.ImageRect(first).Top;
    for (int i = 0; i < 12; ++i) {
        Save(QString("%1.bmp").arg(i), i);
        view.RefreshFileList();
        // Each new name sorts before all that were there, from 20 on, so the cell that was seen
        // first moves on by one index per file. After the first file it is first + 1. Its top must
        // not move by a single pixel.
        EXPECT_EQ(view.ImageRect(first + i + 1).Top, top);
    }
}

TEST_F(FolderView, AFileThatMovesToTheEndDoesntTakeTheListAlong) {
    for (int i = 10; i < 50; ++i) {
        QFile file(Save(QString("%1.bmp").arg(i), i));
        ASSERT_TRUE(file.open(QIODevice::ReadWrite));
        // Gives the files times from 1:10 to 1:49 of the same day, so that their order by date is
        // that of their numbers.
        file.setFileTime(QDateTime(QDate(2020, 1, 1), QTime(1, i)), QFileDevice::FileModificationTime);
    }
    view.SetSortOrder(pxsbEditDate);
    view.SetFolder(folder.path());
    view.SetViewY(300);
    int first = 0;
    while (view.ImageRect(first).Bottom <= 0)
        ++first;
    const int place = view.ViewY();
    // Writing the first visible file anew gives it the present time, which puts it behind all the
    // files of 2020. Had the view held on to that cell, it would have jumped to the end of the
    // list.
    Save(ExtractFileName(view.ImageFileName(first)), 1);
    view.RefreshFileList();
    EXPECT_EQ(view.ViewY(), place);
}

TEST_F(FolderView, CopiesAndSavedFilesKeepTheirPlaceInTheOrderOfCreation) {
    for (int i = 0; i < 3; ++i)
        Save(QString("%1.bmp").arg(i), i);
    QFile copy(folder.filePath("2.bmp"));
    // A copied file often keeps the time of its last change, which then lies before its creation.
    // 2.bmp gets such a time here.
    ASSERT_TRUE(copy.open(QIODevice::ReadWrite) &&
                copy.setFileTime(QDateTime({2020, 1, 1}, {}), QFileDevice::FileModificationTime));
    view.SetSortOrder(pxsbCreateDate);
    view.SetFolder(folder.path());
    // Many programs save by putting a new file in the place of the old one. 0.bmp is treated like
    // that and must not move behind 1.bmp for it.
    ASSERT_TRUE(QFile::remove(folder.filePath("0.bmp")));
    Save("0.bmp", 7, 130, 90);
    view.RefreshFileList();
    // 2.bmp comes first because of its old time, although it was written last. The replaced 0.bmp,
    // now with number 7, keeps its place before 1.bmp.
    EXPECT_EQ((std::vector{NumberShown(0), NumberShown(1), NumberShown(2)}), (std::vector{2, 7, 1}));
    Shell(folder.path(), "python3 -m zipfile -c all.zip 0.bmp 1.bmp 2.bmp"); // stores no time of creation
    view.SetFolder(folder.filePath("all.zip"));
    // A ZIP file notes times in steps of two seconds, and the other two files may fall into the
    // same step. So only the first name is certain.
    EXPECT_EQ(Names().substr(0, 5), "2.bmp");
}

TEST_F(FolderView, AnArchiveIsSortedBySizesThatHaveNotBeenShownYet) {
    Save("a.bmp", 1, 90, 90);
    Save("b.bmp", 2, 300, 300); // its beginning is unpacked
    Save("c.bmp", 3, 50, 50);
    Shell(folder.path(), "python3 -m zipfile -c all.zip a.bmp b.bmp c.bmp");
    view.SetSortOrder(pxsbImageSize);
    view.SetFolder(folder.filePath("all.zip"));
    // Checked right after the folder is set, without waiting for thumbnails: the sizes have to be
    // known when the list is sorted. In pixels they are 2500, 8100 and 90000.
    EXPECT_EQ(Names(), "c.bmp a.bmp b.bmp");
}

TEST_F(FolderView, AFolderThatWasAwayIsFollowedAgain) {
    Save("1.bmp", 1);
    view.SetAutoRefresh(true);
    view.SetFolder(folder.path());
    const auto lists = [&](int count) { return WaitUntil([&] { return view.ImageCount() == count; }); };
    // The folder itself gets another name, so its path leads nowhere for a while and the list
    // becomes empty.
    ASSERT_TRUE(QDir().rename(folder.path(), folder.path() + "-away"));
    EXPECT_TRUE(lists(0));
    ASSERT_TRUE(QDir().rename(folder.path() + "-away", folder.path()));
    EXPECT_TRUE(lists(1));
    // The list could be right after the return without being watched any longer. A further file
    // shows whether changes are still noticed.
    Save("2.bmp", 2);
    EXPECT_TRUE(lists(2));
}

TEST_F(FolderView, AnArchiveThatAnotherProgramReplacesIsListedAnew) {
    const QString archive = folder.filePath("album.zip");
    // Packs into a file of another name and then renames it over the old one. The archive is thus
    // replaced in one step by a different file, as many programs do it, and a watch on the old
    // file alone would miss that.
    const auto pack = [&](const QByteArray& names) {
        Shell(folder.path(), "python3 -m zipfile -c new " + names + " && mv new album.zip");
    };
    Save("1.bmp", 1);
    Save("2.bmp", 2);
    pack("1.bmp 2.bmp");
    view.SetAutoRefresh(true);
    view.SetFolder(archive);
    ASSERT_EQ(Names(), "1.bmp 2.bmp");
    Save("1.bmp", 99);
    Save("3.bmp", 3);
    pack("1.bmp 3.bmp");
    EXPECT_TRUE(WaitUntil([&] { return Names() == "1.bmp 3.bmp"; }));
    // 1.bmp is in both archives under the same name. The new number proves that its thumbnail
    // wasn't kept from the old one.
    EXPECT_EQ(NumberShown(0), 99);
    ASSERT_TRUE(QFile::remove(archive));
    EXPECT_TRUE(WaitUntil([&] { return view.ImageCount() == 0; }));
    // The archive comes back after it was gone and the list was empty, and must be found again at
    // the same path.
    pack("2.bmp");
    EXPECT_TRUE(WaitUntil([&] { return Names() == "2.bmp"; }));
}

TEST_F(FolderView, AnArchiveIsOnlyReadWhenItIsComplete) {
    Save("1.bmp", 1);
    Save("2.bmp", 2);
    // A tar file has no directory at its end, so a half-written one can be listed up to the point
    // where it breaks off. That makes it a good test of whether the view waits.
    Shell(folder.path(), "tar cf album.tar 1.bmp 2.bmp");
    const QByteArray bytes = ReadFile(folder.filePath("album.tar"));
    view.SetAutoRefresh(true);
    view.SetFolder(folder.filePath("album.tar"));
    bool stays = false; // a busy machine may interrupt the writer, so it gets several attempts
    for (int attempt = 0; attempt < 5 && !stays; ++attempt) {
        // Starts every attempt from a complete list, since an interrupted one may have left the
        // view with a part of it.
        ASSERT_TRUE(WaitUntil([&] { return Names() == "1.bmp 2.bmp"; }));
        view.SetSelectedImage(1);
        QFile file(folder.filePath("album.tar"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        // Opening has emptied the file. It now grows by fortieths, with 20 ms between them in
        // which events are handled, so that the view hears of many unfinished states.
        for (qsizetype at = 0, part = bytes.size() / 40; at < bytes.size(); at += part) {
            file.write(bytes.mid(at, part));
            file.flush();
            QElapsedTimer pause;
            for (pause.start(); pause.elapsed() < 20;)
                QCoreApplication::processEvents();
        }
        // The second file is selected before the writing. A list made from half an archive would
        // lack that file and thereby lose the selection.
        stays = view.SelectedImage() == 1;
    }
    EXPECT_TRUE(stays);
}

TEST_F(FolderView, AnEditedPictureOutlivesItsFile) {
    for (const char* name : {"edited.bmp", "seen.bmp"})
        Save(name, 10);
    view.SetFolder(folder.path());
    view.SetSelectedImage(0);
    view.Proc().Negative();
    // Loads the second picture and lets it go again, without changing it. Having been looked at
    // must not keep a file in the list once it is gone.
    ASSERT_TRUE(view.GetTPXBitmap(1, true));
    view.ReleaseBitmap(1);
    for (const char* name : {"edited.bmp", "seen.bmp"})
        QFile::remove(folder.filePath(name));
    view.RefreshFileList();
    // The edited picture exists nowhere but in the grid now, so its entry stays and shows 255 -
    // 10.
    EXPECT_EQ(Names(), "edited.bmp");
    EXPECT_EQ(NumberShown(0), 245);

    // An edited file leaves the list if it is deleted in this view.
    Save("edited.bmp", 10);
    DeleteSelected();
    EXPECT_EQ(view.FilenameToIndex(folder.filePath("edited.bmp")), -1);
}

TEST_F(FolderView, AFileWhosePixelsAreAllLostIsNoBlackPicture) {
    QFile::resize(Save("half.bmp", 1), 20000);
    // 54 bytes are the headers of a plain BMP file, 14 + 40, so not one pixel remains. The other
    // file keeps a part of its rows and still counts as a picture.
    QFile::resize(Save("none.bmp", 2), 54);
    view.SetFolder(folder.path());
    ColorShown(0);
    EXPECT_EQ(view.GetImageType(0), pxftSupportedImage);
    EXPECT_EQ(view.GetImageType(1), pxftFile);
    EXPECT_EQ(view.GetTPXBitmap(1, true), nullptr);
}

TEST_F(FolderView, TheViewerFollowsItsFileUntilItIsWorkedOn) {
    TPixolanView viewer;
    Save("a.bmp", 10);
    view.SetFolder(folder.path());
    view.SetAttachedPixolanView(&viewer);
    view.SetSelectedImage(0);
    Save("a.bmp", 20, 50, 50);
    // The viewer has no work of its own yet and takes over the changed file. This is seen below:
    // its negative is 235, that is 255 - 20, and not 245.
    view.RefreshFileList();
    viewer.Proc().Negative();
    Save("a.bmp", 30, 60, 60);
    view.SetAnnotationsVisible(true);
    view.RefreshFileList();
    EXPECT_EQ(NumberShown(0), 30);
    EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 235);
    // Leaving the folder, coming back and selecting the same file is no reason either to replace
    // the unsaved picture.
    view.SetFolder("/");
    view.SetFolder(folder.path());
    view.SetSelectedImage(0);
    EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 235);
}

TEST_F(FolderView, UnsavedWorkInTheViewerStaysUntilSomebodySelects) {
    const auto shown = [](TPixolanView& viewer) { return viewer.PXBitmap()->Pixels(0, 0).g; };
    const QString album = folder.filePath("album");
    // Each deed takes the selection away from a.bmp, or a.bmp away from the list, without a user
    // choosing another picture for the viewer. The lambdas refer to the view and are run one by
    // one in the loop below.
    const std::pair<const char*, std::function<void()>> deeds[] = {
        {"to the parent folder", [&] { Key(Qt::Key_Backspace); }},
        {"a new folder", [&] { EXPECT_TRUE(view.CreateNewFolder("new", false)); }},
        {"files of other types", [&] { view.SetFileTypesMask("*.png"); }},
        {"another program takes the file away",
         [&] {
             QFile::remove(album + "/a.bmp");
             view.RefreshFileList();
         }},
        {"that happens while another viewer shows it",
         [&] {
             TPixolanView lent;
             // While the function runs, the lent viewer takes the place of the attached one. It
             // shows 10, the state of the file, and not the unsaved 245. As it holds no work, it
             // may go on to b.bmp when a.bmp disappears.
             view.WithPixolanView(lent, [&] {
                 EXPECT_EQ(shown(lent), 10);
                 QFile::remove(album + "/a.bmp");
                 view.RefreshFileList();
                 EXPECT_EQ(shown(lent), 20);
             });
         }},
        {"who looks at it in a window of its own goes on to the next",
         [&] {
             TPixolanView lent;
             view.WithPixolanView(lent, [&] { view.SelectSeek(iskRight); });
         }},
        {"the program empties the list", [&] { view.Clear(); }},
        {"nothing is selected", [&] { view.Deselect(); }},
        {"its file is taken out of the selection",
         [&] { Click(view.SelectedImage(), Qt::ControlModifier); }}};
    QDir(folder.path()).mkdir("album");
    view.SetFileTypes(pxfCustom);
    for (const auto& [name, deed] : deeds) {
        SCOPED_TRACE(name);
        TPixolanView viewer;
        // Some deeds change the mask, the folder or the files, so each pass sets them up anew.
        view.SetFileTypesMask("*.bmp");
        Save("album/a.bmp", 10);
        Save("album/b.bmp", 20);
        view.SetFolder(album);
        view.RefreshFileList();
        view.SetAttachedPixolanView(&viewer);
        view.SetSelectedImage(view.FilenameToIndex(album + "/a.bmp"));
        ASSERT_EQ(shown(viewer), 10);
        viewer.Proc().Negative();
        deed();
        // Gives a delayed update the chance to arrive. Without it, a picture that is replaced a
        // moment later would go unnoticed.
        QThread::msleep(5);
        QCoreApplication::processEvents();
        EXPECT_EQ(shown(viewer), 245);
        EXPECT_TRUE(viewer.Modified());
        // The viewer still keeps the picture after it has been saved.
        ASSERT_TRUE(SavePicture(viewer, folder.filePath("saved.bmp")));
        view.Update();
        EXPECT_EQ(shown(viewer), 245);

        view.SetFileTypesMask("*.bmp");
        view.SetFolder(album);
        view.RefreshFileList();
        // A click is such a choice and must bring b.bmp, even if its cell is already selected.
        Click(view.FilenameToIndex(album + "/b.bmp")); // may have been selected in place of the other picture
        EXPECT_TRUE(WaitUntil([&] { return shown(viewer) == 20; }));
    }
}

TEST_F(FolderView, KeepsWhatItsCellsShowAndReadsTheRestWhenAsked) {
    TPixolanIO io;
    io.PXBitmap()->Assign(NumberedPicture(10, 300, 200));
    io.Params().EXIF_Artist = "Ada";
    io.SaveToFile(folder.filePath("a.jpg"), 0);
    view.SetFolder(folder.path());
    // Painting the cells is what requests their thumbnails.
    view.grab();
    ASSERT_TRUE(WaitUntil([&] { return !view.IsLoading(); }));
    // What a cell needs is known after loading, such as the original width. The artist isn't among
    // it, and KnownParams tells what is there without reading more.
    EXPECT_EQ(view.PXMBitmap().KnownParams(0)->EXIF_Artist, "");
    EXPECT_EQ(view.PXMBitmap().GetImageInfo(0)->ImageOriginalWidth, 300);
    // Params, in contrast, reads the file for what is still missing.
    EXPECT_EQ(view.MIO().Params(0)->EXIF_Artist, "Ada");
}

TEST_F(FolderView, ARenamedFileIsStillThatOfItsPicture) {
    TPixolanView viewer;
    Save("a.png", 10);
    view.SetFolder(folder.path());
    view.SetAttachedPixolanView(&viewer);
    view.SetSelectedImage(0);
    // This is set in the grid's parameters and isn't in the file. It must outlast both the
    // renaming and the later load of the picture.
    view.MIO().Params(0)->EXIF_Copyright = "Ada";
    viewer.Proc().Negative();
    ASSERT_TRUE(view.RenameFile(0, "b.png"));
    const QString renamed = folder.filePath("b.png");
    EXPECT_EQ(viewer.IO().Params().Filename, renamed);
    // The viewer knows the file under its new name, so its work can still be saved there as a
    // whole.
    EXPECT_EQ(WayBackInto(renamed, viewer.IO()), TWayBack::WholeFile);
    EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 245);
    ASSERT_TRUE(view.GetTPXBitmap(0, true));
    EXPECT_EQ(view.MIO().Params(0)->EXIF_Copyright, "Ada");

    // A file may also be renamed while its thumbnail is being loaded.
    Save("x.png", 20, 3000, 2000);
    view.RefreshFileList();
    view.grab(); // requests the thumbnail
    ASSERT_TRUE(view.RenameFile(1, "y.png"));
    ASSERT_TRUE(WaitUntil([&] { return !view.IsLoading(); }));
    // The load was requested under the old name. Its result must not bring that name back.
    EXPECT_EQ(view.MIO().Params(1)->Filename, folder.filePath("y.png"));
}

TEST_F(FolderView, UnsavedWorkDoesNotGoOverAFileThatHasComeToItsName) {
    QDir(folder.path()).mkdir("other");
    // The files a.png and other/a.png share their name but not their picture. Two of the deeds
    // bring the second one to the place of the first, and the other renames b.png.
    const QString name = folder.filePath("a.png"), other = folder.filePath("other/a.png");
    const std::pair<const char*, std::function<bool()>> deeds[] = {
        {"renamed", [&] { return view.RenameFile(view.FilenameToIndex(folder.filePath("b.png")), "a.png"); }},
        {"copied",
         [&] {
             CopyFilesToClipboard({other});
             return view.PasteFilesFromClipboard();
         }},
        {"moved", [&] {
             CutFilesToClipboard({other});
             return view.PasteFilesFromClipboard();
         }}};
    for (const auto& [how, deed] : deeds) {
        SCOPED_TRACE(how);
        TPixolanView viewer;
        // Written anew in each pass, since the deeds rename or move files and the test itself
        // deletes a.png.
        Save("a.png", 10);
        Save("b.png", 30);
        Save("other/a.png", 30);
        view.SetFolder(folder.path());
        view.RefreshFileList();
        view.SetAttachedPixolanView(&viewer);
        view.SetSelectedImage(view.FilenameToIndex(name));
        viewer.Proc().Negative();
        // The file goes while the viewer holds unsaved work on it. Its name is free then, and the
        // deed gives it to a picture with the number 30.
        QFile::remove(name);
        view.RefreshFileList();
        ASSERT_TRUE(deed());
        EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 245);
        // The name is the same, but the file is another one. Saving back would destroy a picture
        // that the viewer has not shown.
        EXPECT_EQ(WayBackInto(name, viewer.IO()), TWayBack::None);
        view.SetSelectedImage(view.FilenameToIndex(name));
        EXPECT_TRUE(WaitUntil([&] { return viewer.PXBitmap()->Pixels(0, 0).g == 30; }));
        // After the new file has been loaded, the viewer shows what is in it, and saving back is
        // possible again.
        EXPECT_EQ(WayBackInto(name, viewer.IO()), TWayBack::WholeFile);
    }
}

TEST_F(FolderView, WhatWasDoneInTheGridDoesNotGoOverWhatOthersHaveWrittenMeanwhile) {
    TPixolanView viewer;
    const QString name = Save("a.png", 10);
    view.SetFolder(folder.path());
    for (const bool isWritten : {false, true}) {
        // Without a viewer, the edit is made in the grid's own picture, which the viewer receives
        // when it is attached.
        view.SetAttachedPixolanView(nullptr);
        view.SetSelectedImage(0);
        view.Proc().Negative();
        if (isWritten)
            Save("a.png", 20, 90, 90);
        view.SetAttachedPixolanView(&viewer);
        // In the second pass, the file has been written after the grid had read and edited its
        // picture. The viewer must take over that knowledge along with the picture, or a save
        // would overwrite the newer file.
        EXPECT_EQ(WayBackInto(name, viewer.IO()), isWritten ? TWayBack::None : TWayBack::WholeFile);
    }
}

TEST_F(FolderView, AClickBringsTheViewerBackFromAnotherFile) {
    TPixolanView viewer;
    const auto shows = [&](int number) {
        return WaitUntil([&] { return viewer.PXBitmap()->Pixels(0, 0).g == number; });
    };
    Save("a.png", 10);
    Save("b.png", 20);
    view.SetFolder(folder.path());
    view.SetAttachedPixolanView(&viewer);
    Click(0);
    ASSERT_TRUE(shows(10));
    // Opens a file in the viewer alone. The grid isn't told, and a.png remains its selected cell,
    // so the click below is on a cell that is already selected.
    ASSERT_TRUE(OpenPicture(viewer, {folder.filePath("b.png")}));
    Click(0);
    EXPECT_TRUE(shows(10));

    viewer.Proc().Negative();
    // Saved under the name of the other file, so the viewer now belongs to b.png, while a.png
    // still holds 10. The flip makes a new unsaved change without altering the colour that the
    // test looks at.
    ASSERT_TRUE(SavePicture(viewer, folder.filePath("b.png")));
    viewer.Proc().Flip(fdHorizontal);
    int asked = 0;
    // The handler is called while the viewer still has its old picture, and that is the last
    // chance to save it.
    view.OnImageSelect = [&](auto&&...) {
        ++asked;
        EXPECT_TRUE(shows(245));
        EXPECT_TRUE(SavePicture(viewer, viewer.IO().Params().Filename));
    };
    Click(0);
    EXPECT_TRUE(shows(10));
    EXPECT_EQ(asked, 1);
    // A click on the picture that is already shown doesn't choose another one.
    viewer.Proc().Negative();
    Click(0);
    EXPECT_EQ(asked, 1);
    EXPECT_TRUE(shows(245));

    // Discarded changes must not look as if they were in the file.
    view.OnImageSelect = [&](auto&&...) { viewer.SetModified(false); };
    view.SetFolder("/");
    view.SetFolder(folder.path());
    Click(0);
    EXPECT_TRUE(shows(10));
}

TEST_F(FolderView, AViewerThatShowsNothingOfTheGridHasNoPicture) {
    TPixolanView viewer;
    // Starts as true, so the first check for false also proves that the handler was called.
    bool heard = true;
    viewer.OnImageChange = [&](TPixolanView&) { heard = viewer.HasPicture(); };
    // The different ways to ask for a picture must agree: the two properties, what a handler of
    // the change sees, and whether something can be saved. The copy goes into a folder of its own,
    // so it doesn't appear in the grid. Removing it tells whether it was written and clears the
    // way for the next call.
    const auto expect = [&](bool hasPicture) {
        EXPECT_EQ(viewer.HasPicture(), hasPicture);
        EXPECT_EQ(viewer.IsEmpty(), !hasPicture);
        EXPECT_EQ(heard, hasPicture);
        const QString copy = folder.filePath("copies/copy.png");
        EXPECT_EQ(SavePicture(viewer, copy), hasPicture);
        EXPECT_EQ(QFile::remove(copy), hasPicture);
    };
    QDir(folder.path()).mkdir("copies");
    // A single pixel is the smallest picture there is, and it must not be taken for an empty
    // viewer.
    const QString name = Save("a.png", 10, 1, 1);
    WriteText("damaged.png");
    view.SetFolder(folder.path());
    view.SetAttachedPixolanView(&viewer);
    expect(false);
    // The second round also checks the way back from a picture to a damaged file, not just the way
    // from nothing.
    for (int round = 0; round < 2; ++round) {
        view.SetSelectedImage(view.FilenameToIndex(folder.filePath("damaged.png")));
        expect(false);
        view.SetSelectedImage(view.FilenameToIndex(name));
        expect(true);
    }
    QFile::remove(name);
    view.RefreshFileList();
    expect(false);
}

TEST_F(FolderView, AClickShowsAPictureAgainThatTheProgramHasTakenAway) {
    TPixolanView viewer;
    const auto shows = [&](int number) {
        return WaitUntil([&] { return viewer.PXBitmap()->Pixels(0, 0).g == number; });
    };
    Save("a.png", 10);
    view.SetFolder(folder.path());
    view.SetAttachedPixolanView(&viewer);
    // Both calls empty the viewer. They differ in that ClearAll counts as a change that could be
    // saved, while ResetState leaves the viewer unmodified.
    for (const auto& [takeAway, isChange] :
         {std::pair(&TPixolanView::ResetState, false), {&TPixolanView::ClearAll, true}})
        for (const bool deselects : {false, true}) {
            SCOPED_TRACE(testing::Message() << isChange << deselects);
            Click(0);
            ASSERT_TRUE(shows(10));
            viewer.Proc().Negative();
            // Save runs first, as it provides the name, and writes 10. The viewer then writes its
            // 245 over it. So the file holds the edited picture and the viewer has nothing
            // unsaved.
            ASSERT_TRUE(SavePicture(viewer, Save("a.png", 10)));
            (viewer.*takeAway)();
            EXPECT_EQ(viewer.Modified(), isChange);
            if (deselects)
                view.Deselect();
            // An update by the program leaves the viewer empty. The click that follows brings the
            // picture back, whether or not the cell was still selected.
            view.Update(); // not requested by the user
            EXPECT_TRUE(viewer.IsEmpty());
            Click(0);
            EXPECT_TRUE(shows(245));
            // Puts the 10 back into the file and lets the grid notice it, as the next pass begins
            // with that number.
            Save("a.png", 10);
            view.RefreshFileList();
        }
}

TEST_F(FolderView, WorkWhoseSaveFailsStaysInTheViewer) {
    Save("a.png", 10);
    Save("b.png", 20);
    // This folder doesn't exist, so a save there has to fail.
    const QString gone = folder.filePath("gone/a.png");
    const std::function<void(TPixolanView&)> saves[] = {
        [&](TPixolanView& viewer) { SavePicture(viewer, gone); },
        [&](TPixolanView& viewer) {
            try {
                viewer.IO().SaveToFile(gone, 0);
            } catch (const EPlatformError&) {
            }
        },
        [&](TPixolanView& viewer) { // cancelled
            // Holds the worker back so that the save is still waiting when it is given up.
            viewer.IO().SuspendThreads();
            SavePicture(viewer, gone);
            viewer.IO().WaitThreads(true);
        }};
    // The save is tried either by the handler that the selection calls, or just before the program
    // or a click selects the next picture. In background mode the failure may become known after
    // the selection, which is the hard case.
    enum TSelects { InHandler, ByProgram, ByClick };
    for (const auto& save : saves)
        for (const TSelects how : {InHandler, ByProgram, ByClick})
            for (const bool inBackground : {false, true}) {
                SCOPED_TRACE(testing::Message() << &save - saves << ' ' << how << ' ' << inBackground);
                TPixolanView viewer;
                viewer.IO().AsyncMode = inBackground;
                view.SetFolder(folder.path());
                view.SetAttachedPixolanView(&viewer);
                view.SetSelectedImage(0);
                viewer.Proc().Negative();
                if (how == InHandler)
                    view.OnImageSelect = [&](auto&&...) { save(viewer); };
                else
                    save(viewer);
                how == ByProgram ? view.SetSelectedImage(1) : Click(1);
                view.OnImageSelect = {};
                // Lets news of a failed background save arrive, along with a delayed change of the
                // picture that might follow it.
                for (int i = 0; i < 5; ++i, QThread::msleep(2))
                    QCoreApplication::processEvents();
                // The selection must not have replaced the picture, since the work is in no file.
                EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 245);
                EXPECT_TRUE(viewer.Modified());
                // Selecting once more discards the unsaved work.
                view.SetSelectedImage(1);
                EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 20);
                view.SetAttachedPixolanView(nullptr);
            }
}

TEST_F(FolderView, WhatWasDoneToAPictureIsSavedWhereItsFileHasGone) {
    TPixolanView viewer;
    QDir(folder.path()).mkdir("new");
    const QString moved = folder.filePath("new/a.png");
    view.SetFolder(folder.path());
    view.SetAttachedPixolanView(&viewer);
    for (const bool inViewer : {true, false}) {
        // Removes what an earlier pass has moved there, so that the name is free.
        QFile::remove(moved);
        Save("a.png", 10);
        view.RefreshFileList();
        view.SetSelectedImage(1);
        // Brings the viewer up to date with the selection before and after the edit. The first
        // call makes both begin with the same picture, the second passes on what was done in the
        // grid.
        view.UpdateAttachedPixolanView(false);
        (inViewer ? viewer.Proc() : view.Proc()).Negative();
        view.UpdateAttachedPixolanView(false);
        ASSERT_TRUE(view.MoveSelectedFilesToFolder(folder.filePath("new")));
        EXPECT_EQ(viewer.IO().Params().Filename, moved) << inViewer;
        EXPECT_EQ(viewer.PXBitmap()->Pixels(0, 0).g, 245) << inViewer;
        // Work in the viewer goes along with the viewer, and the entry leaves the list. Work in
        // the grid has no other place, so its entry stays in the list at index 1, under the path
        // in the other folder.
        EXPECT_EQ(view.FilenameToIndex(moved), inViewer ? -1 : 1);
    }
    // The change also follows when the folder of the file is renamed.
    ASSERT_TRUE(view.RenameFile(0, "other"));
    // The entry lies in the renamed folder, so its path has to change with it: new/a.png becomes
    // other/a.png, and the edit still belongs to it.
    EXPECT_TRUE(view.IsEdited(view.FilenameToIndex(folder.filePath("other/a.png"))));
    ASSERT_TRUE(view.RenameFile(0, "new"));

    // The view may show another folder when that happens.
    view.SetFolder(folder.filePath("new"));
    view.SetSelectedImage(0);
    viewer.Proc().Negative();
    view.SetFolder(folder.path());
    ASSERT_TRUE(view.RenameFile(0, "old"));
    // The grid lists the parent folder and not the file itself. The viewer must follow all the
    // same, as the folder's name is part of its path.
    EXPECT_EQ(viewer.IO().Params().Filename, folder.filePath("old/a.png"));
    // Cutting and pasting moves the file up into the folder that is shown, and the viewer follows
    // there, too.
    CutFilesToClipboard({folder.filePath("old/a.png")});
    ASSERT_TRUE(view.PasteFilesFromClipboard());
    EXPECT_EQ(viewer.IO().Params().Filename, folder.filePath("a.png"));
}

TEST_F(FolderView, AViewerThatIsNotAttachedCanFollowItsFile) {
    TPixolanView viewer;
    // The handler hears of moved files and of moved folders. FollowMovedFile has to find out
    // whether the viewer's file is concerned.
    view.OnFileMoved = [&](auto&, const QString& oldName, const QString& newName) {
        FollowMovedFile(viewer, oldName, newName);
    };
    Save("a.png", 10);
    // This name begins with the whole name of the other file, so a comparison of beginnings alone
    // would confuse them.
    Save("a.png.bmp", 20);
    QDir(folder.path()).mkdir("new");
    // The viewer gets a relative path, while the grid reports absolute ones. Both must be
    // recognised as the same file.
    ASSERT_TRUE(OpenPicture(viewer, {QDir().relativeFilePath(folder.filePath("a.png"))}));
    view.SetFolder(folder.path());
    const auto select = [&](const char* name) {
        view.SetSelectedImage(view.FilenameToIndex(folder.filePath(name)));
    };
    select("a.png");
    // The file goes from a.png to b.png and then to new/b.png. With the folder renamed, it ends as
    // old/b.png.
    ASSERT_TRUE(view.RenameFile(view.SelectedImage(), "b.png"));
    ASSERT_TRUE(view.MoveSelectedFilesToFolder(folder.filePath("new")));
    select("new");
    ASSERT_TRUE(view.RenameFile(view.SelectedImage(), "old"));
    const QString now = folder.filePath("old/b.png");
    EXPECT_EQ(viewer.IO().Params().Filename, now);
    viewer.Proc().Negative();
    ASSERT_EQ(WayBackInto(now, viewer.IO()), TWayBack::WholeFile);
    ASSERT_TRUE(SavePictureBack(viewer, TWayBack::WholeFile));
    // Saving back must not leave a file under one of the former names, so both folders are looked
    // through.
    EXPECT_EQ(Names(), "old a.png.bmp");
    EXPECT_EQ(QDir(folder.filePath("old")).entryList(QDir::Files), QStringList("b.png"));

    select("a.png.bmp");
    DeleteSelected();
    // The deleted file wasn't the viewer's. Below, the folder that holds the viewer's file goes,
    // and the picture then counts as unsaved.
    EXPECT_FALSE(viewer.Modified());
    select("old");
    DeleteSelected();
    EXPECT_TRUE(viewer.Modified()) << "the picture is in no file";
    view.CreateNewFolder("old", false);
    // Makes another picture arrive at exactly the path where the viewer's file used to be.
    Save("old/c.png", 30);
    view.SetFolder(folder.filePath("old"));
    ASSERT_TRUE(view.RenameFile(0, "b.png"));
    EXPECT_EQ(WayBackInto(now, viewer.IO()), TWayBack::None) << "another picture has that name now";
}

TEST_F(FolderView, WhatIsBeingSavedWhileItsFileIsRenamedGoesToTheNewName) {
    TPixolanView viewer;
    view.OnFileMoved = [&](auto&, const QString& oldName, const QString& newName) {
        FollowMovedFile(viewer, oldName, newName);
    };
    Save("a.png", 10);
    view.SetFolder(folder.path());
    ASSERT_TRUE(OpenPicture(viewer, {folder.filePath("a.png")}));
    viewer.Proc().Negative();
    viewer.IO().AsyncMode = true;
    // The save is accepted but can't begin, so the renaming meets it while it is still waiting.
    viewer.IO().SuspendThreads();
    ASSERT_TRUE(SavePicture(viewer, folder.filePath("a.png")));
    ASSERT_TRUE(view.RenameFile(0, "b.png"));
    EXPECT_EQ(Names(), "b.png");
    // The work must be in the renamed file, and a.png must not have been written again, or it
    // would be listed beside it.
    EXPECT_EQ(NumberShown(0), 245);
    EXPECT_EQ(viewer.IO().Params().Filename, folder.filePath("b.png"));
    EXPECT_EQ(WayBackInto(folder.filePath("b.png"), viewer.IO()), TWayBack::WholeFile);
}

TEST_F(FolderView, TheGridGoesOnWithWhatTheViewerHasSaved) {
    TPixolanView viewer;
    viewer.show();
    view.SetAttachedPixolanView(&viewer);
    // Both ways of storing are tested, as the grid must go on with the saved picture whether it
    // keeps whole pictures or thumbnails.
    for (const TPXStoreType type : {pxtNormal, pxtThumb})
        for (const bool isEdited : {false, true}) {
            SCOPED_TRACE(testing::Message() << type << isEdited);
            view.SetStoreType(type);
            Save("a.png", 10);
            view.SetFolder(folder.path());
            view.SetSelectedImage(0);
            EXPECT_EQ(view.GetPXBitmap()->Pixels(0, 0).g, 10);
            if (isEdited)
                view.Proc().Flip(fdVertical);
            viewer.Proc().Negative();
            ASSERT_TRUE(SavePicture(viewer, folder.filePath("a.png")));
            EXPECT_FALSE(view.IsEdited(0));
            view.Proc().Flip(fdHorizontal);
            // The next edit in the grid has to start from the saved 245. An outdated copy would
            // give 10.
            EXPECT_EQ(view.GetPXBitmap()->Pixels(0, 0).g, 245);
            view.SetFolder("/");
        }
}

TEST_F(FolderView, WhatWasDoneInTheGridAfterTheViewerGotThePictureOutlivesItsSave) {
    TPixolanView viewer;
    Save("a.png", 10);
    view.SetFolder(folder.path());
    view.SetAttachedPixolanView(&viewer);
    view.SetSelectedImage(0);
    // The layer is unsaved work in the viewer. What the grid does next therefore isn't contained
    // in the picture that the viewer saves.
    viewer.LayersAdd(pxsEllipse, TRect{5, 5, 25, 25}, clNavy, 2, clLime);
    viewer.Update();
    view.Proc().Negative();
    ASSERT_TRUE(SavePicture(viewer, folder.filePath("a.png")));
    // The file has the viewer's state, but the grid's negative isn't in it, so the entry must
    // still count as edited.
    EXPECT_TRUE(view.IsEdited(0));
    view.Proc().Rotate(90);
    view.UpdateAttachedPixolanView(false); // shows the grid's picture instead
    ASSERT_TRUE(view.IsEdited(0));
    for (TPXBitmap* picture : {view.GetPXBitmap(), viewer.PXBitmap()}) {
        // The picture of 120 x 90 has been turned by a quarter in the grid. Size and colour show
        // that the viewer has taken over both edits and no longer shows its own layer.
        EXPECT_TRUE(picture->IsSize(90, 120));
        EXPECT_EQ(picture->Pixels(0, 0).g, 245);
    }
    // The viewer now shows a picture that isn't a further state of what it saved, so it has no way
    // back into the file.
    EXPECT_EQ(WayBackInto(folder.filePath("a.png"), viewer.IO()), TWayBack::None);
}

#ifdef PIXOLAN_MISSING_BLOCK
// The picture also keeps its undo steps, so that the next edit begins with what is visible.
TEST_F(FolderView, APictureWhoseChangeHasNoRoomStaysAsItWas) {
    Save("a.png", 10, 400, 300);
    view.SetFolder(folder.path());
    view.SetSelectedImage(0);
    view.Proc().SetAutoUndo(true);
    view.Proc().SetUndoLimit(9);
    // Two flips and one undo leave one step in each direction. So there is a step to lose on
    // either side when a later change fails.
    view.Proc().Flip(fdVertical);
    view.Proc().Flip(fdHorizontal);
    view.Proc().Undo();
    // Reads the picture through a copy, as a user of the grid gets it. This can be compared with
    // the picture that the edits work on.
    const auto shown = [&] {
        TPXBitmap picture;
        view.CopyToPXBitmap(0, picture, true);
        return picture.GetHash(QCryptographicHash::Md5, 0, true);
    };
    const std::function<void()> works[] = {[&] { view.Proc().Negative(); }, [&] { view.Proc().Rotate(90); },
                                           [&] { view.Proc().Undo(); }, [&] { view.Proc().Redo(); }};
    int failed = 0;
    for (const auto& work : works) {
        const QByteArray before = shown();
        const int undoCount = view.Proc().UndoCount(), redoCount = view.Proc().RedoCount();
        // Lets memory fail at a later point each time, until the work gets through and the loop
        // ends. The works build on each other: Undo finds the rotation, and Redo then finds what
        // Undo took back.
        for (int blocks = 0; blocks < 9; ++blocks) {
            SCOPED_TRACE(testing::Message() << &work - works << ", " << blocks);
            bool hasFailed = false;
            try {
                // Both shortages end with the try block, so that the hashes below are made with
                // room again.
                const TFullDisk disk(0);
                const TMissingBlock memory(blocks, 300'000, INT_MAX);
                work();
            } catch (const std::exception&) {
                hasFailed = true;
            }
            // Checked after success as well as failure: the picture to be edited next and the one
            // that is visible must be the same.
            EXPECT_EQ(view.GetPXBitmap()->GetHash(QCryptographicHash::Md5, 0, true), shown());
            if (!hasFailed)
                break;
            ++failed;
            EXPECT_EQ(shown(), before);
            if (blocks == 0) // no room for a step unless older ones are removed
                continue;
            EXPECT_EQ(view.Proc().UndoCount(), undoCount);
            EXPECT_EQ(view.Proc().RedoCount(), redoCount);
        }
    }
    // If nothing had failed, the checks above would have said nothing.
    EXPECT_GT(failed, 0);
}
#endif

TEST_F(FolderView, WhoHearsOfAChangeMayListAnotherFolderOrTheSameAgain) {
    QDir(folder.path()).mkdir("other");
    Save("other/z.bmp", 5);
    // Each deed comes with the list that must result when it is done in the middle of a refresh.
    const std::tuple<const char*, std::function<void()>, const char*> deeds[] = {
        {"refresh", [&] { view.RefreshFileList(); }, "other c.bmp d.bmp"},
        {"another folder", [&] { view.SetFolder(folder.filePath("other")); }, "z.bmp"},
        {"delete the first", [&] { view.DeleteImage(0); }, "other c.bmp d.bmp"}};
    for (const auto& [name, deed, names] : deeds) {
        SCOPED_TRACE(name);
        QFile::remove(folder.filePath("d.bmp"));
        for (const char* file : {"a.bmp", "b.bmp", "c.bmp"})
            Save(file, 10);
        view.SetFolder(folder.path());
        view.RefreshFileList();
        for (const char* file : {"a.bmp", "b.bmp"})
            QFile::remove(folder.filePath(file));
        Save("d.bmp", 10);
        // Answers the first change that the refresh reports, when the list may be half done, since
        // two files go and one comes. The handler takes itself off before it acts, as the deed
        // changes the list again.
        view.PXMBitmap().OnChanged = [&, deed = deed](void*, int) {
            view.PXMBitmap().OnChanged = nullptr;
            deed();
        };
        // The refresh continues after the deed has made a new list. It must not add its own,
        // outdated findings to that one.
        view.RefreshFileList();
        EXPECT_EQ(Names(), names);
    }
    Save("e.bmp", 10);
    view.SetFolder(folder.path());
    Save("f.bmp", 10);
    view.PXMBitmap().OnChanged = [&](void*, int) {
        for (int idx = 0; idx < view.ImageCount(); ++idx)
            EXPECT_NE(view.ImageFileName(idx), "") << "an entry is complete when somebody hears of it";
    };
    view.RefreshFileList();
    EXPECT_EQ(Names(), "other c.bmp d.bmp e.bmp f.bmp");
}

TEST_F(FolderView, AFileThatTheViewerStillSavesGoesWholeAndLeavesNoOther) {
    TPixolanView viewer;
    // Saves run in the background, so a file can be renamed or moved before it is written.
    viewer.IO().AsyncMode = true;
    Save("a.bmp", 10);
    Save("last.bmp", 20);
    view.SetFolder(folder.path());
    ASSERT_TRUE(view.CreateNewFolder("album", false));
    view.SetAttachedPixolanView(&viewer);
    // A handler of the finished save may list the files anew.
    viewer.IO().OnFinishWork = [&](void*) {
        // Turns the order round at each finished save. The indices change with it, possibly in the
        // middle of a rename or move, which therefore can't rely on an index that it noted before.
        view.SetSortOptions(view.SortOptions().Has(pxsDescending) ? TPXMSortOptions{}
                                                                  : TPXMSortOptions{pxsDescending});
    };
    // The first part is the name under which the file must be found after the deed.
    const std::pair<const char*, std::function<void()>> deeds[] = {
        {"b.bmp", [&] { EXPECT_TRUE(view.RenameFile(view.SelectedImage(), "b.bmp")); }},
        {"album/a.bmp", [&] { EXPECT_TRUE(view.MoveSelectedFilesToFolder(folder.filePath("album"))); }},
        {"album/a.bmp", [&] {
             CutFilesToClipboard({folder.filePath("a.bmp")});
             view.SetFolder(folder.filePath("album"));
             EXPECT_TRUE(view.PasteFilesFromClipboard());
             view.SetFolder(folder.path());
         }}};
    for (const auto& [name, deed] : deeds) {
        SCOPED_TRACE(name);
        QFile::remove(folder.filePath(name));
        Save("a.bmp", 10);
        view.RefreshFileList();
        view.SetSelectedImage(view.FilenameToIndex(folder.filePath("a.bmp")));
        ASSERT_TRUE(WaitUntil([&] { return viewer.PXBitmap()->Pixels(0, 0).g == 10; }));
        viewer.Proc().Negative();
        // Keeps the save waiting until the deed has asked for its file.
        viewer.IO().SuspendThreads();
        ASSERT_TRUE(SavePicture(viewer, folder.filePath("a.bmp")));
        deed();
        // Waits for work that is still going on, without cancelling it. A save that comes too late
        // would do its harm here, so the files are checked afterwards.
        viewer.IO().WaitThreads(false);
        QCoreApplication::processEvents();
        // A late save under the old name would have made this file again. The new one must hold
        // the edited picture, readable and with 245.
        EXPECT_FALSE(QFile::exists(folder.filePath("a.bmp")));
        TPXBitmap saved;
        ASSERT_TRUE(saved.Read(folder.filePath(name)));
        EXPECT_EQ(saved.Pixels(0, 0).g, 245);
    }
}

TEST_F(FolderView, RenamesCopiesAndMovesFiles) {
    Save("a.bmp", 1);
    Save("m.bmp", 2);
    view.SetFolder(folder.path());
    view.SetSelectedImage(0);
    auto rename = [&](Qt::Key key) {
        // RenameFile returns when the editor is closed, so the keys have to come from a timer that
        // was set before.
        QTimer::singleShot(0, &view, [&] {
            auto* editor = view.findChild<QLineEdit*>();
            // The editor selects the name without its extension. Just x is entered, and the file
            // becomes x.bmp, so the extension is kept.
            EXPECT_EQ(editor->selectedText() + ".bmp", editor->text());
            editor->setText("x");
            QKeyEvent event(QEvent::KeyPress, key, {});
            QApplication::sendEvent(editor, &event);
        });
        return view.RenameFile(true);
    };
    EXPECT_FALSE(rename(Qt::Key_Escape));
    EXPECT_TRUE(rename(Qt::Key_Return));
    EXPECT_EQ(view.SelectedFilename(), folder.filePath("x.bmp"));

    view.CopySelectedFilesToClipboard();
    // Pasted into the folder that it comes from, the copy needs another name and becomes x
    // (2).bmp.
    EXPECT_TRUE(view.PasteFilesFromClipboard());
    ASSERT_TRUE(view.CreateNewFolder("new", false));
    EXPECT_EQ(Names(), "new m.bmp x (2).bmp x.bmp");
    // The indices stand for m.bmp and x.bmp, with the copy between them left where it is.
    view.SetMultiSelectedImagesList({1, 3});
    EXPECT_TRUE(view.MoveSelectedFilesToFolder(folder.filePath("new")));
    EXPECT_EQ(Names(), "new x (2).bmp");
    view.SetFolder(folder.filePath("new"));
    EXPECT_EQ(Names(), "m.bmp x.bmp");

    // Files that were cut can be pasted once.
    view.SetSelectedImage(0);
    view.CutSelectedFilesToClipboard();
    // Pasting where the file already lies succeeds and moves nothing. The clipboard keeps the
    // file, which is used up by the paste into the other folder.
    EXPECT_TRUE(view.PasteFilesFromClipboard());
    EXPECT_TRUE(view.CanPasteFilesFromClipboard()) << "it is still where it was";
    view.SetFolder(folder.path());
    EXPECT_TRUE(view.PasteFilesFromClipboard());
    EXPECT_EQ(Names(), "new m.bmp x (2).bmp");
    EXPECT_FALSE(view.CanPasteFilesFromClipboard());
}

TEST_F(FolderView, TellsAnArchiveFromAFolderOfThatName) {
    QDir(folder.path()).mkdir("photos.zip");
    QFile::copy(TestData("archives/album.zip"), folder.filePath("real.zip"));
    // Makes a file of no bytes. Its type goes by the name, as it contains nothing that could be
    // recognised.
    TFileStream(folder.filePath("empty.zip"), fmCreate);
    view.SetFolder(folder.path());
    view.SetDefaultTopText(pxdtFileType);
    ASSERT_EQ(Names(), "empty.zip photos.zip real.zip");
    const QString folders = view.GetDefaultText(1, pxtpTop), archives = view.GetDefaultText(2, pxtpTop);
    EXPECT_NE(folders, archives);
    EXPECT_EQ(view.GetDefaultText(0, pxtpTop), archives);
    // The archive lies in another one, which doesn't state its size.
    WriteText("inner.zip");
    // The file contains text, so nothing can be listed. FolderFault tells this apart from an
    // archive that is empty, and it is cleared by the next folder that can be read.
    view.SetFolder(folder.filePath("inner.zip"));
    EXPECT_EQ(Names(), "");
    EXPECT_FALSE(view.FolderFault().isEmpty()) << "it's no archive";
    view.SetFolder(folder.path());
    EXPECT_TRUE(view.FolderFault().isEmpty());
    // gzip replaces the file by inner.zip.gzip, which the grid opens as an archive with one
    // member.
    ASSERT_EQ(QProcess::execute("gzip", {"-S", ".gzip", folder.filePath("inner.zip")}), 0);
    view.SetFolder(folder.filePath("inner.zip.gzip"));
    ASSERT_EQ(Names(), "inner.zip");
    EXPECT_EQ(view.GetDefaultText(0, pxtpTop), archives);
}

TEST_F(FolderView, ArchivesAreFoldersThatNobodyChanges) {
    // The numbers are the places in the sorted list. No sample exists for comic.cbz, so it is a
    // copy of album.zip under another name, which is enough as the two share their format.
    const std::pair<const char*, int> archives[] = {
        {"album.7z", 0}, {"album.rar", 1}, {"album.zip", 2}, {"comic.cbz", 3}};
    for (const auto& [name, idx] : archives)
        QFile::copy(TestData(QString("archives/") + (idx < 3 ? name : "album.zip")), folder.filePath(name));
    view.SetFolder(folder.path());
    for (const auto& [name, idx] : archives) {
        SCOPED_TRACE(name);
        const QString archive = folder.filePath(name);
        // Reads at most 1 MiB, to be compared after the refused changes.
        const QByteArray before = TFileStream(archive, fmOpenRead).ReadBytes(1 << 20);
        ASSERT_EQ(view.ImageFileName(idx), archive);
        Click(idx);
        Key(Qt::Key_Return);
        ASSERT_EQ(Names(), "album");
        Click(0);
        Key(Qt::Key_Return);
        ASSERT_EQ(Names(), "Ω a.ppm");
        EXPECT_TRUE(WaitUntil([&] { return !view.IsLoading(); }));
        // Width and pixel are those of the picture in the sample, so the member was really
        // unpacked and not just listed.
        EXPECT_EQ(view.ImageWidth(1), 6);
        TPXBitmap picture;
        view.CopyToPXBitmap(1, picture);
        EXPECT_EQ(picture.Pixels(0, 0).g, 1);

        Click(1);
        const QString member = view.SelectedFilename();
        // No timer waits to answer a question here. The refusal must come without one, or the test
        // would hang in a message box.
        EXPECT_FALSE(view.DeleteSelectedFilesFromFolder());
        EXPECT_FALSE(view.MoveSelectedFilesToFolder(folder.path()));
        EXPECT_FALSE(view.RenameFile(1, "b.ppm"));
        EXPECT_FALSE(view.CreateNewFolder("new", false));
        EXPECT_FALSE(view.CanPasteFilesFromClipboard());
        EXPECT_THROW(picture.SaveToFile(member), EFileError);
        EXPECT_EQ(TFileStream(archive, fmOpenRead).ReadBytes(1 << 20), before);

        Key(Qt::Key_Backspace);
        EXPECT_EQ(view.SelectedFilename(), archive + "/album");
        Key(Qt::Key_Backspace);
        EXPECT_EQ(view.SelectedFilename(), archive);
        // The archive is selected and is also the target, and nothing can be moved into itself.
        EXPECT_FALSE(view.MoveSelectedFilesToFolder(archive));
    }
}

TEST_F(FolderView, NamesInAnArchiveLeadNowhereElseAndArchivesMayHoldOthers) {
    Save("one.bmp", 1);
    Save("two.bmp", 2);
    // Writes an archive with names that lead upwards, start at the root or use backslashes, and
    // one of the kind that macOS adds. All contain two.bmp. It also holds inner.zip twice, once in
    // a folder that is itself called folder.zip.
    const QByteArray make = "import os, sys, zipfile\n"
                            "os.chdir(sys.argv[1])\n"
                            "with zipfile.ZipFile('inner.zip', 'w') as z: z.write('two.bmp', 'deep/c.bmp')\n"
                            "with zipfile.ZipFile('outer.zip', 'w') as z:\n"
                            "    for name in ['../../one.bmp', '/b.bmp', 'd\\\\..\\\\e.bmp', "
                            "'__MACOSX/._b.bmp']: "
                            "z.writestr(name, open('two.bmp', 'rb').read())\n"
                            "    z.write('inner.zip')\n"
                            "    z.write('inner.zip', 'folder.zip/inner.zip')\n";
    ASSERT_EQ(QProcess::execute("python3", {"-c", make, folder.path()}), 0);
    view.SetFolder(folder.filePath("outer.zip"));
    // ../../one.bmp and /b.bmp are listed at the top of the archive, the backslash separates
    // folders like a slash, so that d appears, and __MACOSX is left out.
    EXPECT_EQ(Names(), "d folder.zip inner.zip b.bmp one.bmp");
    EXPECT_EQ(NumberShown(3), 2);
    EXPECT_EQ(NumberShown(4), 2) << "the file beside the archive has another number";
    // The path crosses a folder that is named like an archive and then a real archive within the
    // archive. The folder deep follows, taken from the first cell.
    view.SetFolder(folder.filePath("outer.zip/folder.zip/inner.zip"));
    view.SetFolder(view.ImageFileName(0));
    EXPECT_EQ(Names(), "c.bmp");
    EXPECT_EQ(NumberShown(0), 2);
    TPixolanIO io;
    // The path that the grid gives out can also be opened without the grid.
    EXPECT_TRUE(io.LoadFromFile(view.ImageFileName(0), true));
    EXPECT_EQ(io.PXBitmap()->Pixels(0, 0).g, 2);
}

TEST_F(FolderView, NamesInAnArchiveAreThoseThatTheirWriterMeant) {
    // Writes the same name in three ways: as UTF-8 in a ZIP file, as the single byte of the DOS
    // character set, and as Latin-1 in a tar file. For the second, the letter D is replaced in a
    // finished archive. One byte takes the place of one, so the positions in the file stay right.
    const QByteArray make =
        "import sys, zipfile, tarfile\n"
        "zipfile.ZipFile('utf8.zip', 'w').writestr('\xC3\xA4.bmp', b'')\n"
        "zipfile.ZipFile('x.zip', 'w').writestr('D.bmp', b'')\n"
        "open('dos.zip', 'wb').write(open('x.zip', 'rb').read().replace(b'D', b'\\x84'))\n"
        "with tarfile.open('latin.tar', 'w', format=tarfile.GNU_FORMAT, "
        "encoding='latin-1') as t: t.addfile(tarfile.TarInfo('\xC3\xA4.bmp'))\n";
    QProcess python;
    python.setWorkingDirectory(folder.path());
    python.start("python3", {"-c", make});
    ASSERT_TRUE(python.waitForFinished() && python.exitCode() == 0);
    view.SetFolder(folder.path());
    EXPECT_EQ(Names(), "dos.zip latin.tar utf8.zip x.zip");
    // The fourth file, x.zip, was merely the model for dos.zip and still has the name D.bmp.
    for (const int idx : {0, 1, 2}) {
        view.SetFolder(folder.path());
        view.SetFolder(view.ImageFileName(idx));
        EXPECT_EQ(Names(), "ä.bmp") << idx;
    }
}

// A picture in an archive has no header that could be read before the picture.
TEST_F(FolderView, WhatIsSetForAPictureInAnArchiveSurvivesItsLoad) {
    view.SetFolder(TestData("archives/album.zip/album"));
    view.MIO().Params(1)->EXIF_Artist = "Ada";
    ColorShown(1); // waits for its thumbnail, which is smaller than the letters below it
    // Loads the whole picture, whose own parameters must not replace the artist that was set
    // before the load.
    ASSERT_TRUE(view.GetTPXBitmap(1, true));
    EXPECT_EQ(view.MIO().Params(1)->EXIF_Artist, "Ada");
}

TEST_F(FolderView, AProtectedArchiveAsksOnce) {
    int asked = 0;
    // The handler gives the right password and counts how often it is needed.
    PXGlobalSettings().OnPassword = [&](void*, const QString&, TIOFileType, QString& password,
                                        bool& handled) {
        password = "open";
        handled = true;
        ++asked;
    };
    // Waits for the thumbnails, as the type of a.ppm at index 1 depends on whether it could be
    // read.
    const auto kindOfPicture = [&] {
        EXPECT_TRUE(WaitUntil([&] { return !view.IsLoading(); }));
        return view.GetImageType(1);
    };
    view.SetFolder(TestData("archives/locked.zip"));
    view.SetFolder(view.ImageFileName(0));
    ASSERT_EQ(Names(), "Ω a.ppm");
    EXPECT_EQ(kindOfPicture(), pxftSupportedImage);
    // Listing the archive, going into its folder and loading the thumbnail have used the same
    // answer.
    EXPECT_EQ(asked, 1);

    // Without a password, the view shows the names. It shows the pictures as soon as the password is known.
    PXGlobalSettings().OnPassword = [](void*, const QString&, TIOFileType, QString&, bool& handled) {
        handled = true;
    };
    // Forgets the password that was just given, as it would otherwise open the archive again
    // without a question.
    SetLastArchivePassword({});
    view.SetFolder(folder.path());
    view.SetFolder(TestData("archives/locked.zip/album"));
    // Names in a ZIP file are readable without the password, the contents aren't. So the entry is
    // there but counts as a plain file.
    EXPECT_EQ(kindOfPicture(), pxftFile);
    SetLastArchivePassword("open");
    view.RefreshFileList();
    EXPECT_EQ(kindOfPicture(), pxftSupportedImage);

    // A user who doesn't know the outer password isn't asked a second time after the same click.
    SetLastArchivePassword({});
    asked = 0;
    PXGlobalSettings().OnPassword = [&](void*, const QString&, TIOFileType, QString&, bool& handled) {
        handled = true;
        ++asked;
    };
    view.SetFolder(TestData("archives/nested.zip/locked.zip"));
    EXPECT_EQ(asked, 1);
    view.SetFolder(TestData("archives/locked.zip/album"));
    // Setting the folder may itself ask, so the count is taken afterwards. What loading in the
    // background adds to it must be nothing.
    const int atTheClick = asked;
    EXPECT_EQ(kindOfPicture(), pxftFile); // loading its thumbnail doesn't ask
    EXPECT_EQ(asked, atTheClick);
    // Handler and password hold for the whole program, so tests that run later would otherwise
    // find them.
    PXGlobalSettings().OnPassword = nullptr;
    SetLastArchivePassword({});
}

TEST_F(FolderView, MayGoWhileItAsksForAPassword) {
    std::unique_ptr<TPixolanFolderMView> doomed;
    // Destroys the view that is just asking. When the handler returns, the view's own code must
    // not touch its members any more and leaves with EControlDestroyed.
    PXGlobalSettings().OnPassword = [&](void*, const QString&, TIOFileType, QString&, bool& handled) {
        doomed.reset();
        handled = true;
    };
    const QString archive = TestData("archives/locked.zip");
    doomed = std::make_unique<TPixolanFolderMView>();
    EXPECT_THROW(doomed->SetFolder(archive), EControlDestroyed);
    doomed = std::make_unique<TPixolanFolderMView>();
    // Setting this folder doesn't ask, or the view would be gone already. The question comes when
    // the picture itself is needed.
    doomed->SetFolder(archive + "/album");
    EXPECT_THROW(doomed->GetTPXBitmap(1, true), EControlDestroyed);
    EXPECT_FALSE(doomed);
    PXGlobalSettings().OnPassword = nullptr;
}

TEST_F(FolderView, MayGoWhileItComplainsOfAFolderThatIsThere) {
    QDir(folder.path()).mkdir("taken");
    auto doomed = std::make_unique<TPixolanFolderMView>();
    doomed->SetFolder(folder.path());
    // The timer belongs to the other view, which outlives the one that it destroys. It fires while
    // the complaint is open, as the call below doesn't return before that.
    QTimer::singleShot(0, &view, [&] {
        EXPECT_TRUE(QApplication::activeModalWidget());
        doomed.reset();
    });
    // The view is gone when the message box closes. The call must still come back in order and
    // report that no folder was made.
    EXPECT_FALSE(doomed->CreateNewFolder("taken", false));
    EXPECT_FALSE(doomed);
}
