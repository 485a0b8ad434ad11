/*
 * Opens the dialogs for opening and saving pictures with a simulated user and checks what they
 * show, return and leave behind. A modal dialog blocks the test, so the user's part is a function
 * handed to a TInDialog object, which must exist before the call that opens the dialog. Its timer
 * finds the open window, runs the function and rejects the window if it is still visible, so a
 * test that doesn't confirm gets the result of a cancelled dialog. The fixture supplies a
 * temporary folder and the helpers that type a name, choose a type and confirm.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sys/stat.h>

#include <QAbstractItemView>
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QInputDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>
#include <QTemporaryDir>
#include <QThread>
#include <QTimer>

#include "dialogs/files/file_cancel.h"
#include "dialogs/files/preview_window.h"
#include "dialogs/hand.h"
#include "dialogs/iopreviews.h"
#include "dialogs/pxopensavedlg.h"
#include "foundation/definitions/temporarily.h"
#include "io/editing/way_back.h"
#include "io/formats/file_formats.h"
#include "io/pxmio.h"
#include "multiview/pxmview.h"
#include "processing/pixolanproc.h"
#include "support/endless_document.h"
#include "support/own_share.h"
#include "support/shell.h"
#include "support/test_data.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/overlay_buttons.h"

namespace pixolan {

using namespace hand;

namespace {

// GoogleTest builds a new fixture object for each test, so every test starts with an empty folder,
// which QTemporaryDir deletes together with its files.
class FileDialogs : public ::testing::Test {
protected:
    QString Save(const QString& name, int width, int height) {
        // EXPECT doesn't end the function, so the path is returned even when writing failed.
        EXPECT_TRUE(TPXBitmap(width, height, clTeal).Write(folder.filePath(name)));
        return folder.filePath(name);
    }

    template <typename Widget>
    static Widget& Child(QWidget& window, const char* name) {
        // The search goes by object name alone and the cast then checks the class, which also
        // works for widgets without a Q_OBJECT macro of their own. A widget of another class
        // throws std::bad_cast. The window must have a child of this name.
        return dynamic_cast<Widget&>(*window.findChild<QWidget*>(name));
    }

    static void TypeName(QFileDialog& window, const QString& name) {
        auto& field = Child<QLineEdit>(window, "fileNameEdit");
        // Qt lets the list's selection follow the text only while the field has the focus.
        Activate(window);
        field.setFocus();
        // The inserted text replaces the selection, so nothing of an earlier name remains.
        field.selectAll();
        field.insert(name);
        // Handling one event can post another, such as the loading of a preview after a change of
        // the text. Several rounds let such chains run before the caller checks the window.
        for (int i = 0; i < 3; ++i)
            QApplication::processEvents();
    }

    static void ChooseType(QFileDialog& window, const QString& description) {
        auto& types = Child<QComboBox>(window, "fileTypeCombo");
        // A part of the description is enough, and the first entry that contains it is taken.
        types.setCurrentIndex(types.findText(description, Qt::MatchContains));
        // Qt emits this signal for a choice by the user, not for setCurrentIndex(), so it is sent
        // by hand.
        emit types.activated(types.currentIndex());
    }

    // QFileDialog makes accept() protected, while it is public in QDialog. The call is virtual, so
    // the file dialog's own checks still run.
    static void Confirm(QDialog& window) { window.accept(); }

    // Returns the folder in which a dialog for saving opens. The user then leaves it in another one.
    static QString OpensIn(const QString& leaveTo) {
        QString folder;
        // The timer fires once the dialog's event loop runs. Capturing locals by reference works
        // because the call below doesn't return before the dialog is closed.
        QTimer::singleShot(0, qApp, [&] {
            auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            // This has to be read before the next line changes the folder.
            folder = dialog->directory().path();
            dialog->setDirectory(leaveTo);
            dialog->findChild<QLineEdit*>()->setText("a.png");
            static_cast<QDialog*>(dialog)->accept();
        });
        // No folder is passed, so the dialog has to pick one itself, which is what the callers
        // examine.
        EXPECT_EQ(TPixolanIO().ExecuteSaveDialog({}), QDir(leaveTo).filePath("a.png"));
        return folder;
    }

    QTemporaryDir folder;
};

}

TEST_F(FileDialogs, ThePreviewIsReducedUntilAZoomIsChosen) {
    const QString photo = Save("photo.jpg", 4000, 3000);
    Save("layers.qzn", 4000, 3000);
    ASSERT_TRUE(QFile::copy(TestData("gif/bad/cut_off.gif"), folder.filePath("half.gif")));
    QFile broken(folder.filePath("broken.png"));
    // The file stays open while the dialog reads it, so its four bytes must be flushed to reach
    // the disk. They are the start of a PNG signature with no picture after it.
    ASSERT_TRUE(broken.open(QFile::WriteOnly) && broken.write("\x89PNG") && broken.flush());
    TOpenPixolanDialog dialog;
    dialog.SetInitialDir(folder.path());
    dialog.DefaultExt = "jpg";
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        auto& view = Child<TPixolanView>(window, "PixolanView");
        auto& label = Child<QLabel>(window, "PicLabel2");
        // The label gives the full size while the view holds a reduced picture: 4000 / 16 = 250
        // pixels for the layered file and 4000 / 8 = 500 for the JPEG.
        for (const auto& [name, width] : {std::pair("layers.qzn", 250), std::pair("photo.jpg", 500)}) {
            TypeName(window, name);
            EXPECT_TRUE(label.text().startsWith("4000 x 3000")) << label.text().toStdString();
            EXPECT_EQ(view.PXBitmap()->Width(), width);
        }
        Child<QComboBox>(window, "ZoomCombo").setCurrentText("300%");
        EXPECT_EQ(view.ZoomFilter(), rfNone) << "single pixels are shown";
        Child<QComboBox>(window, "ZoomCombo").setCurrentText("100%");
        // A chosen zoom needs the real pixels, so the bitmap is now 4000 wide instead of 500.
        EXPECT_EQ(std::pair(view.PXBitmap()->Width(), view.Zoom()), std::pair(4000, 100.0));

        TypeName(window, "half.gif");
        EXPECT_TRUE(label.text().startsWith("40 x 30")) << "half a picture is shown";
        TypeName(window, "broken.png");
        // A file that can't be read must also clear what the previous one showed: the label is
        // empty and the bitmap is down to a width of 1.
        EXPECT_TRUE(label.text().isEmpty() && view.PXBitmap()->Width() == 1);
        dialog.PreviewCheck().setChecked(false);
        TypeName(window, "photo.jpg");
        // Without the preview the size is still told, but no picture is loaded, hence the width of
        // 1.
        EXPECT_TRUE(label.text().startsWith("4000") && view.PXBitmap()->Width() == 1);
        // The name lacks its extension, and DefaultExt has to complete it to photo.jpg, the one
        // file expected in the result.
        TypeName(window, "photo");
        Confirm(window);
    });
    ASSERT_TRUE(dialog.Execute());
    EXPECT_EQ(dialog.Files(), QStringList{photo});
}

TEST_F(FileDialogs, ThePreviewTellsTheSizeOfAPhotographAsItAppears) {
    const TTemporarily turns(PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation, true);
    Save("shown.jpg", 400, 300);
    Save("small.jpg", 40, 30);
    // Orientation 6 in Exif means a quarter turn, so 400 x 300 pixels appear as 300 x 400. The
    // file camera.jpg also carries a thumbnail of 40 x 30, whose size must not be taken for that
    // of the photograph.
    Shell(folder.path(), "exiftool -n -Orientation=6 shown.jpg; cp shown.jpg unseen.jpg;"
                         "exiftool '-ThumbnailImage<=small.jpg' -o camera.jpg shown.jpg");
    TOpenPixolanDialog dialog;
    dialog.GetExifThumbnail = true;
    dialog.SetInitialDir(folder.path());
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        for (const char* name : {"shown.jpg", "camera.jpg", "unseen.jpg"}) {
            // The QString makes this a comparison of characters; two plain char pointers would be
            // compared by address. For unseen.jpg the preview is off, so the turned size has to be
            // found without showing the picture.
            dialog.PreviewCheck().setChecked(name != QString("unseen.jpg"));
            TypeName(window, name);
            EXPECT_THAT(Child<QLabel>(window, "PicLabel2").text().toStdString(),
                        testing::StartsWith("300 x 400"))
                << name;
        }
    });
    dialog.Execute();
}

TEST_F(FileDialogs, MedicalPicturesAreListedWithoutAnExtension) {
    // Each rename frees the name slice.dcm for the next round. DICOMDIR has the same content as
    // the other two and yet is missing from the lists expected below, as is the text file README.
    for (const char* name : {"IM00001", "IM00002", "DICOMDIR"})
        ASSERT_TRUE(QFile::rename(Save("slice.dcm", 40, 30), folder.filePath(name)));
    Save("photo.jpg", 40, 30);
    QFile text(folder.filePath("README"));
    ASSERT_TRUE(text.open(QFile::WriteOnly) && text.write("IM") > 0);
    TOpenPixolanDialog dialog;
    dialog.SetInitialDir(folder.path());
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        const auto lists = [&](const QStringList& names) {
            const QAbstractItemView& list = Child<QAbstractItemView>(window, "listView");
            // Qt's file system model reads folders in a thread of its own, so the rows arrive some
            // time after the window opened or the type changed.
            return WaitUntil([&] {
                QStringList listed;
                for (int row = 0; row < list.model()->rowCount(list.rootIndex()); ++row)
                    listed << list.model()->index(row, 0, list.rootIndex()).data().toString();
                // Comparing whole lists also catches a surplus file and a wrong order.
                return listed == names;
            });
        };
        EXPECT_TRUE(lists({"IM00001", "IM00002", "photo.jpg"}));
        ChooseType(window, "JPEG");
        EXPECT_TRUE(lists({"photo.jpg"}));
        ChooseType(window, "DICOM");
        EXPECT_TRUE(lists({"IM00001", "IM00002"}));
    });
    dialog.Execute();
}

TEST_F(FileDialogs, FilmsAreShownAndLockedDocumentsAskNothing) {
    const QString joined = folder.filePath("joined.mpg");
    // The same film twice in a row must count as 100 frames, so a count that ends with the first
    // part would fail.
    Shell(folder.path(), QString("cat %1 %1 > joined.mpg").arg(TestData("video/mpeg1.mpg")));
    // The empty function makes this a mere counter. Should a password be asked for after all, the
    // question is cancelled and the test fails instead of hanging.
    const TInDialog<QInputDialog> password([](QInputDialog&) {});
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        const auto shows = [&](const QString& film, const char* frames) {
            TypeName(window, film);
            EXPECT_THAT(Child<QLabel>(window, "PicLabel2").text().toStdString(), testing::EndsWith(frames))
                << film.toStdString();
        };
        shows(TestData("video/h264.mp4"), ", 50 frames");
        shows(joined, ", 100 frames");
        TypeName(window, TestData("pdf/protected.pdf"));
    });
    TOpenPixolanDialog().Execute();
    EXPECT_EQ(password.Count, 0);
    // Looking at a locked document must not leave the program's own setting for password questions
    // switched off.
    EXPECT_TRUE(PXGlobalSettings().AutoPromptForPassword());
}

TEST_F(FileDialogs, AFileThatTakesLongCanBeLeft) {
    const QString photo = Save("photo.jpg", 40, 30);
    const QString endless = PutEndlessDocument(folder.filePath("endless.pdf"));
    for (const bool isClosed : {false, true}) {
        const TInDialog<QFileDialog> user([&](QFileDialog& window) {
            QElapsedTimer time;
            QTimer leaving;
            // TypeName() below is held up while the document is read, so leaving has to come from
            // a timer that fires during the reading. The override cursor tells that it has begun.
            leaving.callOnTimeout([&] {
                if (!QApplication::overrideCursor())
                    return; // it isn't being read yet
                // Stopped before anything else, so that the file is left once.
                leaving.stop();
                time.start();
                isClosed ? window.reject() : TypeName(window, photo);
            });
            leaving.start(1);
            TypeName(window, endless);
            // The clock is invalid until the timer starts it, so this waits for the moment of
            // leaving even if reading began after TypeName() had returned.
            EXPECT_TRUE(WaitUntil([&] { return time.isValid(); }));
            EXPECT_LT(time.elapsed(), cHeldUp);
            // With another name chosen, its preview must have replaced the endless one; in a
            // closed window nothing more may be loaded.
            EXPECT_EQ(Child<QLabel>(window, "PicLabel2").text().startsWith("40 x 30"), !isClosed);
        });
        TOpenPixolanDialog().Execute();
        EXPECT_EQ(user.Count, 1);
    }
}

TEST_F(FileDialogs, APipeIsNeitherShownNorAccepted) {
    // Opening a pipe for reading blocks until someone writes to it, and here nobody does. A dialog
    // that tried to read it would hang.
    ASSERT_EQ(mkfifo(qPrintable(folder.filePath("pipe.png")), 0600), 0);
    const TInDialog<QMessageBox> complaint([](QMessageBox&) {});
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        TypeName(window, "pipe.png");
        Confirm(window);
    });
    // The refused window stays open until the TInDialog object rejects it, hence the empty name.
    EXPECT_EQ(TPixolanIO().ExecuteOpenDialog({.InitialDir = folder.path()}), "");
    EXPECT_EQ(complaint.Count, 1);
}

TEST_F(FileDialogs, NameAndDefaultChooseTheFirstType) {
    // A default of PNG holds for an empty name and for a.png. With a.jpg that entry would not fit
    // the name, so the one for all images is expected, as it is when the default is -1.
    const struct {
        const char* Name;
        TIOFileType Default;
        const char* Entry;
    } cases[] = {{"", ioPNG, "Portable Network"},
                 {"a.png", ioPNG, "Portable Network"},
                 {"a.jpg", ioPNG, "All Image"},
                 {"", -1, "All Image"}};
    for (const auto& [name, type, entry] : cases) {
        TOpenPixolanDialog dialog;
        dialog.SetInitialDir(folder.path());
        dialog.SetFileName(name);
        dialog.FilterDefault = type;
        const TInDialog<QFileDialog> user([&, entry = entry](QFileDialog& window) {
            EXPECT_THAT(window.selectedNameFilter().toStdString(), testing::HasSubstr(entry));
        });
        EXPECT_FALSE(dialog.Execute());
    }
}

TEST_F(FileDialogs, APictureWithoutAFileIsSavedWhereTheProgramIs) {
    const QTemporaryDir first, second;
    // The current folder is copied now, not when the guard runs. Being declared after the
    // temporary folders, the guard runs before they are deleted, so the process has left them by
    // then.
    const auto former = qScopeGuard([folder = QDir::currentPath()] { QDir::setCurrent(folder); });
    QDir::setCurrent(first.path());
    // The first dialog follows the program's folder and is left in the one for temporary files,
    // where the second then opens. Once the program's folder changes, the new one counts more than
    // the remembered one.
    EXPECT_EQ(OpensIn(QDir::tempPath()), first.path());
    EXPECT_EQ(OpensIn(first.path()), QDir::tempPath()) << "where the last one was left";
    QDir::setCurrent(second.path());
    EXPECT_EQ(OpensIn(first.path()), second.path());
}

TEST_F(FileDialogs, TheNextOneDoesntWaitForAShareThatNoLongerAnswers) {
    const QTemporaryDir elsewhere;
    TOwnShare share(folder.path());
    if (!share.IsMounted())
        GTEST_SKIP() << "Nothing can be mounted here";
    // This call just makes the share the remembered folder; where it opens is not of interest.
    OpensIn(folder.path());
    EXPECT_EQ(OpensIn(folder.path()), folder.path()) << "where the last one was left";
    share.StopAnswering();
    QElapsedTimer time;
    time.start();
    // The remembered folder can't be reached, so the home folder is expected in its place, within
    // ten seconds.
    EXPECT_EQ(OpensIn(elsewhere.path()), QDir::homePath());
    EXPECT_LT(time.elapsed(), 10'000);
}

TEST_F(FileDialogs, SeveralFilesComeAsAList) {
    // The bar in the first name must come through unchanged, so it can't serve to separate the
    // names.
    const QStringList files{Save("a|b.png", 2, 2), Save("c.png", 2, 2)};
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        ChooseType(window, "JPEG"); // the list then hides files of other types
        // Several names are typed in quotes with a space between them, and the result has to keep
        // their order.
        TypeName(window, "\"a|b.png\" \"c.png\"");
        EXPECT_TRUE(Child<QDialogButtonBox>(window, "buttonBox").button(QDialogButtonBox::Open)->isEnabled());
        Confirm(window);
    });
    EXPECT_EQ(TPixolanMIO().ExecuteOpenDialog({.InitialDir = folder.path()}, true), files);
}

TEST_F(FileDialogs, TheChosenFrameBelongsToItsFile) {
    TPXMultiBitmap pages;
    // The widths are 20, 21 and 22, so a width tells which frame is meant.
    for (int i = 0; i < 3; ++i)
        pages.AppendImage(TPXBitmap(20 + i, 10, clRed));
    TPixolanMIO(pages).SaveToFile(folder.filePath("pages.tif"));
    Save("single.jpg", 8, 8);
    for (const bool thenAnother : {false, true}) {
        const TInDialog<QFileDialog> user([&](QFileDialog& window) {
            TypeName(window, "pages.tif");
            auto& frames = Child<TPixolanMView>(window, "PixolanMView");
            auto& label = Child<QLabel>(window, "PicLabel2");
            EXPECT_THAT(label.text().toStdString(), testing::MatchesRegex("20 x 10.*3 frames"));
            // The End key goes to the last frame, and the label must follow from 20 to 22.
            Key(frames, QEvent::KeyPress, Qt::Key_End);
            EXPECT_THAT(label.text().toStdString(), testing::MatchesRegex("22 x 10.*3 frames"));
            if (thenAnother)
                TypeName(window, "single.jpg");
            Confirm(window);
        });
        TPixolanIO io;
        const QString name = io.ExecuteOpenDialog({.InitialDir = folder.path()});
        // The name says nothing about a frame, so the object that ran the dialog has to remember
        // it. For single.jpg the choice made in pages.tif must be forgotten, which gives its width
        // of 8.
        ASSERT_TRUE(io.LoadFromFile(name, true)) << qPrintable(name);
        EXPECT_EQ(io.PXBitmap()->Width(), thenAnother ? 8 : 22);
    }
}

TEST_F(FileDialogs, TheExtensionComesBeforeTheQuestion) {
    Save("photo.png", 2, 2);
    TPixolanIO io;
    const TInDialog<QMessageBox> question([](QMessageBox& box) { box.button(QMessageBox::No)->click(); });
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        auto& name = Child<QLineEdit>(window, "fileNameEdit");
        TypeName(window, "photo");
        // PNG is the default, so "photo" becomes photo.png, which exists. The question must be
        // about that name, and the answer No keeps the window open.
        Confirm(window);
        EXPECT_EQ(question.Count, 1);
        ASSERT_TRUE(window.isVisible());
        ChooseType(window, "TIFF");
        EXPECT_EQ(name.text(), "photo.tiff");
        TypeName(window, "copy.tif");
        ChooseType(window, "TIFF");
        // Another spelling of an extension of the same type stays: .tif isn't turned into .tiff.
        EXPECT_EQ(name.text(), "copy.tif");
        TypeName(window, "v1.2 draft");
        ChooseType(window, "JPEG");
        // What follows the dot is no extension of a picture, so the text isn't touched here. On
        // confirming, .jpeg is added to the whole name instead of replacing its end.
        EXPECT_EQ(name.text(), "v1.2 draft");
        Confirm(window);
    });
    EXPECT_EQ(io.ExecuteSaveDialog({.InitialDir = folder.path(), .DefaultFileType = ioPNG}),
              folder.filePath("v1.2 draft.jpeg"));
    EXPECT_EQ(io.Params().FileType, ioJPEG);
}

TEST_F(FileDialogs, AFilmIsRefusedAtOnceUnlessItsTypeIsOffered) {
    ASSERT_TRUE(QFile::copy(TestData("video/h264.mp4"), folder.filePath("film.mp4")));
    QStringList texts;
    const TInDialog<QMessageBox> message([&](QMessageBox& box) { texts << box.text(); });
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        TypeName(window, "film.mp4");
        Confirm(window);
        // The file exists, so a question about overwriting could come too. Exactly one text proves
        // that the refusal came alone.
        EXPECT_EQ(texts, QStringList("film.mp4: A film can't be made of one picture"));
        ASSERT_TRUE(window.isVisible());
        TypeName(window, "new.avi");
        Confirm(window);
    });
    TPixolanIO io;
    EXPECT_EQ(io.ExecuteSaveDialog({.InitialDir = folder.path(), .ShowFormats = pxsfImagesOnly}), "");
    // Both names were refused in the first dialog. The list is emptied because the same function
    // runs again in the second one and expects a single text after film.mp4; there new.avi is
    // accepted.
    EXPECT_EQ(std::exchange(texts, {}).size(), 2);
    EXPECT_EQ(io.ExecuteSaveDialog({.InitialDir = folder.path(), .ShowFormats = pxsfImagesAndVideos}),
              folder.filePath("new.avi"));
}

TEST_F(FileDialogs, ACopyEndsLikeItsOriginal) {
    for (const QString extension : {".jpg", ".jpeg", ".tif"}) {
        const TInDialog<QFileDialog> user([&](QFileDialog& window) {
            TypeName(window, "copy");
            Confirm(window);
        });
        TPixolanIO io;
        io.Params().Filename = folder.filePath("photo" + extension);
        // The ending is taken from the original as it is written, so .jpg and .jpeg stay apart
        // although both mean the same type.
        EXPECT_EQ(io.ExecuteSaveDialog({}), folder.filePath("copy" + extension));
    }
}

TEST_F(FileDialogs, WhatHasNoWayBackIntoItsFileIsSavedBesideIt) {
    QFile::copy(TestData("archives/album.zip"), folder.filePath("album.zip"));
    QString type;
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        type = window.selectedNameFilter();
        // Nothing is typed, so the result is the name that the dialog proposed.
        Confirm(window);
    });
    // A raw photograph is offered as a JPEG, a PNG file under its own name, and a picture from
    // within an archive goes into the folder that holds the archive.
    const std::tuple<QString, QString, QString> cases[] = {
        {"photo.nef", "photo.jpeg", "JPEG Image"},
        {"photo.png", "photo.png", "Portable Network Graphics"},
        {"album.zip/album/photo.png", "photo.png", "Portable Network Graphics"}};
    for (const auto& [opened, saved, savedType] : cases) {
        TPixolanIO io;
        io.Params().Filename = folder.filePath(opened);
        EXPECT_EQ(io.ExecuteSaveDialog({.DefaultFileType = -1, .ShowFormats = pxsfLayerFormatsPriority}),
                  folder.filePath(saved));
        EXPECT_TRUE(type.startsWith(savedType)) << type.toStdString(); // some versions add the extensions
    }
}

TEST_F(FileDialogs, APictureWhoseFolderIsGoneKeepsItsName) {
    TPixolanIO io;
    // The folder "gone" was never created.
    io.Params().Filename = folder.filePath("gone/photo.png");
    EXPECT_STREQ(WayBackInto(io.Params().Filename, io).Obstacle, "its folder no longer exists");
    QString proposed;
    const TInDialog<QFileDialog> user(
        [&](QFileDialog& window) { proposed = Child<QLineEdit>(window, "fileNameEdit").text(); });
    io.ExecuteSaveDialog({});
    EXPECT_EQ(proposed, "photo.png");
}

TEST_F(FileDialogs, TheSystemsDialogKeepsTheTypeOfANameWithADot) {
    PXGlobalSettings().SetUseWindowsOpenSaveDialogs(true);
    const TInDialog<QMessageBox> question([](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
    // PNG has to come out both ways: as the default that nobody changes, and as the user's choice
    // against a default of JPEG.
    for (const bool chooses : {false, true}) {
        const TInDialog<QFileDialog> user([&](QFileDialog& window) {
            TypeName(window, "v1.2 draft");
            if (chooses)
                ChooseType(window, "Portable Network");
            Confirm(window);
        });
        TPXBitmap picture(8, 8, clRed);
        TPixolanIO io(picture);
        const QString name = io.ExecuteSaveDialog({.InitialDir = folder.path(),
                                                   .DefaultFileType = chooses ? ioJPEG : ioPNG,
                                                   .OverwritePrompt = false});
        EXPECT_EQ(name, folder.filePath("v1.2 draft.png"));
        // The file now exists when the second round returns the same name, so that round also
        // shows that OverwritePrompt = false keeps the question away.
        io.SaveToFile(name, 0);
    }
    EXPECT_EQ(question.Count, 0);
    PXGlobalSettings().SetUseWindowsOpenSaveDialogs(false);
}

TEST_F(FileDialogs, CancellingTakesBackTheOptionsOfEveryImage) {
    TPXMultiBitmap pages;
    TPixolanMIO mio(pages);
    EXPECT_EQ(mio.ExecuteSaveDialog({}), "") << "nothing to save, and no dialog";
    for (int i = 0; i < 2; ++i)
        pages.AppendImage(TPXBitmap(8, 8, clRed));
    // The two images start with different values, so the end of the test can tell whether each got
    // back its own.
    mio.Params(1)->TIFF_Compression = ioTIFF_PACKBITS;
    const TInDialog<TfIOPreviews> options([](TfIOPreviews& form) {
        form.CurrentParams.TIFF_Compression = ioTIFF_LZW;
        form.btnOK->click();
    });
    const TInDialog<QFileDialog> user([&](QFileDialog& window) {
        TypeName(window, "pages.tif");
        // The click returns after the options dialog was closed by the function above, so the new
        // value can be checked at once.
        Child<QPushButton>(window, "AdvancedButton").click();
        EXPECT_EQ(mio.Params(1)->TIFF_Compression, ioTIFF_LZW);
    });
    // The file dialog isn't confirmed, so the options that were accepted inside it must be undone
    // as well.
    EXPECT_EQ(mio.ExecuteSaveDialog({.InitialDir = folder.path()}), "");
    EXPECT_EQ(mio.Params(0)->TIFF_Compression, ioTIFF_UNCOMPRESSED);
    EXPECT_EQ(mio.Params(1)->TIFF_Compression, ioTIFF_PACKBITS);
}

TEST(PreviewWindow, IsNeitherTinyNorLargerThanTheMonitor) {
    const TPXBitmap banner(30000, 100, px1g, 0);
    const TInDialog<> user([](QDialog& form) {
        // The width is limited to four fifths of the monitor's. At that scale the banner would be
        // a few pixels high, so the height comes from a lower limit of 200.
        EXPECT_EQ(form.size(), QSize(form.screen()->availableSize().width() * 4 / 5, 200));
    });
    ShowBitmapPreviewForm(&banner);
    EXPECT_EQ(user.Count, 1);
}

TEST(PreviewWindow, LeavesTheWorkInTheGridsOwnViewer) {
    TPixolanMView grid;
    for (const TColor color : {clBlack, clRed})
        grid.AppendImage(TPXBitmap(40, 30, color));
    grid.SetSelectedImage(0);
    TPixolanView viewer;
    grid.SetAttachedPixolanView(&viewer);
    // The change stays in the viewer; the grid's own image remains black.
    viewer.Proc().Negative();
    const TInDialog<> user([&](QDialog& form) {
        auto* shown = dynamic_cast<TPixolanView*>(form.findChild<QWidget*>("PXV"));
        // While the form is open, its viewer takes the place of the attached one. It shows the
        // grid's black image and not the negative.
        EXPECT_EQ(grid.AttachedPixolanView(), shown);
        EXPECT_EQ(shown->PXBitmap()->Pixels(1, 1), TRGB());
    });
    ShowMViewPreviewForm(&grid);
    EXPECT_EQ(user.Count, 1);
    EXPECT_TRUE(viewer.Modified());
    // The negative of black has a green value of 255 and the red second image has 0, so green
    // alone tells below whether the viewer went on to the next image. It does so if it was
    // attached to the grid again.
    EXPECT_EQ(viewer.PXBitmap()->Pixels(1, 1).g, 255);
    bool handled = false;
    viewer.ButtonParams().OnButtonClickEx(viewer, pxbtNext, mbLeft, {}, handled);
    EXPECT_TRUE(WaitUntil([&] { return viewer.PXBitmap()->Pixels(1, 1).g == 0; }));
}

// It would catch the keys that were pressed during the work.
TEST(FileCancel, NoProgressAppearsWhenTheWorkIsDone) {
    QWidget window;
    TFileCancel cancel(&window, {});
    QThread::msleep(1100);
    bool isHandled = false;
    // A timer of zero fires as soon as events are handled, so the flag tells whether GoesOn() did
    // that. At 100 it must not, at 50 it must, and the sleep before handles none.
    QTimer::singleShot(0, [&] { isHandled = true; });
    EXPECT_TRUE(cancel.GoesOn(100));
    EXPECT_FALSE(isHandled);
    EXPECT_TRUE(cancel.GoesOn(50));
    EXPECT_TRUE(isHandled);
}

}
