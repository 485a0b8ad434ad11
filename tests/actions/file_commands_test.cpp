/*
 * Checks what the commands for opening and saving do to files, to the view and to the questions
 * that the user gets. A test makes its files with command line tools, opens one in the view,
 * changes it, runs a command while handlers answer the dialogs, and then looks at the files with
 * those tools again. The helpers of the fixture count dialogs and questions, because asking too
 * often is as wrong as not asking. Three things are compared again and again: the bytes of the
 * older file, whether the view still counts as modified, and which file it regards as its
 * document.
 */
#include <optional>

#include <QClipboard>
#include <QElapsedTimer>
#include <QMessageBox>
#include <QPainter>
#include <QPdfWriter>
#include <QProgressDialog>
#include <QPushButton>
#include <QSpinBox>
#include <QTextEdit>
#include <QThread>

#include "actions/command_fixture.h"
#include "dialogs/iopreviews.h"
#include "foundation/pxsettings.h"
#include "io/editing/way_back.h"
#include "pdf/pdf_viewer.h"
#include "platform/controls/cursors.h"
#include "platform/desktop/message_box.h"
#include "support/full_disk.h"
#include "support/test_data.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/services/picture_files.h"

namespace pixolan {

namespace {

class FileCommands : public TCommandTest {
protected:
    FileCommands() { ShowPicture(view); }

    // Loads a file and inverts its colours. The name may end with "::" and the index of a page,
    // counted from 0, so "pages.tif::2" is the third page. Save has to be disabled right after
    // loading; only the change enables it. A failed ASSERT leaves just this helper, and the test
    // itself goes on.
    void OpenAndChange(const QString& name) {
        ASSERT_TRUE(view.IO().LoadFromFile(Path(name), true));
        EXPECT_FALSE(IsEnabled(save));
        For<TPixolanViewNegative>(view).trigger();
    }

    // Accepts the proposed name, and answers every question with Yes.
    void SaveAsProposed() {
        // The handler is in force as long as `user` exists, and `Count` tells how often it was
        // called. QFileDialog::accept() is protected, but QDialog's is public and virtual, so the
        // cast below makes the call possible and still runs the file dialog's own code.
        const hand::TInDialog<QFileDialog> user([this](QFileDialog& dialog) {
            const bool isOneOfMany = view.IO().Params().ImageCount() > 1;
            EXPECT_TRUE(dialog.windowTitle().contains("Unable to save to "));
            EXPECT_EQ(dialog.windowTitle().startsWith("Save Only Picture "), isOneOfMany);
            static_cast<QDialog&>(dialog).accept();
        });
        const hand::TInDialog<QMessageBox> careless(
            [](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
        For<TPixolanViewSave>(view).Execute();
        EXPECT_EQ(user.Count, 1);
        EXPECT_FALSE(IsEnabled(save));
    }

    // Saves, answers the only question with `button`, and chooses `otherName` if a file dialog appears.
    // Returns the number of file dialogs.
    int SaveAndAnswer(QMessageBox::StandardButton button, const QString& otherName) {
        // Expects exactly one question, whatever the answer. Where no question may come, tests
        // call Choose() directly.
        const hand::TInDialog<QMessageBox> user([=](QMessageBox& box) { box.button(button)->click(); });
        const int dialogs = Choose(For<TPixolanViewLayersSave>(view), Path(otherName));
        EXPECT_EQ(user.Count, 1);
        return dialogs;
    }

    // Saves, under another name if there is one, and gives the same answer to all questions. Returns their
    // number.
    int QuestionsOnSaving(QMessageBox::StandardButton answer, const QString& otherName = {}) {
        // Also keeps the last text and the default button for the test to look at. LastQuestion
        // isn't cleared here, so it still holds an earlier text if no question came.
        const hand::TInDialog<QMessageBox> user([&](QMessageBox& box) {
            LastQuestion = box.text() + box.informativeText();
            // Without the first condition, a box that has neither a default button nor a Yes
            // button would compare null with null and count as keeping the layers.
            EnterKeepsLayers = box.defaultButton() && box.defaultButton() == box.button(QMessageBox::Yes);
            if (QAbstractButton* button = box.button(answer))
                button->click();
        });
        // A document of pages is saved with the plain commands, any other picture with those for
        // layers. A file dialog must appear exactly when another name was given.
        TPXAction& sameName = view.AttachedPdfViewer()
                                  ? For<TPixolanViewSave>(view)
                                  : static_cast<TPXAction&>(For<TPixolanViewLayersSave>(view));
        TPXAction& newName = view.AttachedPdfViewer()
                                 ? For<TPixolanViewPromptToSave>(view)
                                 : static_cast<TPXAction&>(For<TPixolanViewLayersPromptToSave>(view));
        EXPECT_EQ(Choose(otherName.isEmpty() ? sameName : newName, Path(otherName)),
                  otherName.isEmpty() ? 0 : 1);
        // The answer therefore has to be one that leads to a saved file. For Cancel, tests use a
        // handler of their own.
        EXPECT_FALSE(view.Modified());
        return user.Count;
    }

    // Whether there is pure green in one of the pictures in the file, be it visible or not.
    bool HoldsGreen(const QString& name) {
        // In a PDF file, all embedded pictures are extracted and their pixels listed as text. grep
        // fails when it finds nothing, hence the `|| true`. Older parts are removed first, or they
        // would be searched as well.
        if (name.endsWith("pdf"))
            return !Shell("rm -f part*; pdfimages -png " + name +
                          " part; for i in part*; do convert $i -depth 8 "
                          "txt:; done | grep -m1 00FF00 || true")
                        .isEmpty();
        TPixolanView other;
        // Opened as layers, the file shows what lies below other layers. A merged picture would
        // hide just what this looks for. Only the exact colour 0, 255, 0 counts, so test files
        // must keep it without loss.
        EXPECT_TRUE(OpenPicture(other, {Path(name), 0, /*AsLayers=*/true}));
        for (int i = 0; i < other.LayersCount(); ++i) {
            const TPXBitmap& picture = *other.GetLayer(i).Bitmap();
            for (int y = 0; y < picture.Height(); ++y)
                for (int x = 0; x < picture.Width(); ++x)
                    if (const TRGB pixel = picture.Pixels(x, y); pixel.g == 255 && pixel.r + pixel.b == 0)
                        return true;
        }
        return false;
    }

    // Returns the name that the command's dialog proposes, and cancels the dialog.
    static QString ProposedName(TPXAction& command, QString* title = nullptr) {
        QString name;
        // The handler only reads the name and the title. As it doesn't accept, the dialog is
        // cancelled and nothing is saved.
        const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
            name = dialog.findChild<QLineEdit*>("fileNameEdit")->text();
            if (title)
                *title = dialog.windowTitle();
        });
        EXPECT_TRUE(command.Execute());
        return name;
    }

    // Saves the merged layers, and agrees that they can't be edited again.
    void SaveMergedAs(const QString& name) {
        // Expects one file dialog and one question, so the view must hold something that the new
        // file can't keep or that others could uncover. For a save without a question, Choose() is
        // the right helper.
        const hand::TInDialog<QMessageBox> user(
            [](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
        EXPECT_EQ(Choose(For<TPixolanViewLayersPromptToSave>(view), Path(name)), 1);
        EXPECT_EQ(user.Count, 1);
        EXPECT_FALSE(view.Modified());
    }

    // A save that didn't happen must leave three traces: the command is still enabled, the undo
    // steps are still there, and the command has no file name to report.
    void ExpectUnsaved() {
        EXPECT_TRUE(IsEnabled(save));
        EXPECT_TRUE(view.Proc().CanUndo());
        EXPECT_EQ(save.Filename(), "");
    }

    // Page n has the grey level n. All pages but the first have the width `laterWidth`.
    void WritePages(const QString& name, int count, int laterWidth) {
        // The grey levels tell later which page is which and whether it was inverted: page 3 is
        // 030303, inverted FCFCFC, or 252. The first page creates the file, and each later one is
        // inserted at the index page - 1. All pages are 12 high.
        for (int page = 1; page <= count; ++page) {
            TPXBitmap picture(page == 1 ? 16 : laterWidth, 12, px24RGB, page * 0x010101);
            TPixolanIO io(picture);
            io.Params().GIF_Action = ioGIF_DontRemove;
            io.Params().SetImageIndex(page - 1);
            if (page == 1)
                io.SaveToFile(Path(name), 0);
            else
                name.endsWith("gif") ? io.InsertToFileGIF(Path(name)) : io.InsertToFileTIFF(Path(name));
        }
    }

    void WritePdf(const QString& name, const QStringList& pages) {
        QPdfWriter writer(Path(name));
        // Declared after the writer, so it is destroyed and ends the painting before the writer
        // goes.
        QPainter painter(&writer);
        for (const QString& text : pages) {
            // The writer starts with a page, so only later texts need a new one. The comparison is
            // by text, which means that no later text may equal the first.
            if (text != pages.first())
                writer.newPage();
            painter.drawText(500, 500, text);
        }
    }

    QString LastQuestion;
    bool EnterKeepsLayers = false;
    // The view has to come before the commands below, which are bound to it while they are
    // initialized. It also owns them.
    TPixolanView view;
    TPixolanViewSave& save = For<TPixolanViewSave>(view);
    TPixolanViewPromptToOpen& open = For<TPixolanViewPromptToOpen>(view);
};

}

TEST_F(FileCommands, SavingOnePageLeavesTheOthers) {
    Shell("echo broken > broken.png");
    for (const QString name : {"pages.tif", "pages.gif"}) {
        SCOPED_TRACE(qPrintable(name));
        // Shrinks each page to one pixel and prints its green value, so six untouched pages give
        // "1 2 3 4 5 6". Frames of a GIF file may hold only what has changed, and -coalesce
        // completes them first.
        const auto greys = [&] {
            return Shell(
                "convert " + name +
                " -coalesce -sample '1x1!' -depth 8 rgb:- | od -An -v -tu1 -w3 | awk '{print $2}' | xargs");
        };
        WritePages(name, 6, 16);
        OpenAndChange(name + "::2");
        // A failed attempt to open another file must not change which page is saved.
        Choose(open, Path("broken.png"));
        const QString complaint = Complaints().join('|');
        EXPECT_TRUE(complaint.startsWith("The image could not be loaded.") &&
                    complaint.contains("broken.png: "))
            << qPrintable(complaint);
        EXPECT_EQ(Choose(save, {}), 0);
        // Only the third page has changed, from 3 to 255 - 3 = 252.
        EXPECT_EQ(greys(), "1 2 252 4 5 6");
        EXPECT_FALSE(IsEnabled(save));

        // This must also work if the document itself, or a link to it, is chosen as the new name.
        Shell("ln -s " + name + " link-" + name);
        for (const QString& chosen : {name, "link-" + name}) {
            For<TPixolanViewNegative>(view).trigger();
            // Each inversion turns the page back, so what is expected depends on what the file
            // holds now. The round with the file's own name goes from 252 to 3, and the one with
            // the link from 3 to 252.
            const QString expected = greys().contains("252") ? "1 2 3 4 5 6" : "1 2 252 4 5 6";
            const hand::TInDialog<QMessageBox> careless(
                [](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
            Choose(For<TPixolanViewPromptToSave>(view), Path(chosen));
            EXPECT_EQ(careless.Count, 1);
            EXPECT_EQ(greys(), expected);
            EXPECT_FALSE(IsEnabled(save));
        }
    }
}

TEST_F(FileCommands, WhereAPageCannotBeSavedAllPagesGoIntoAnotherFile) {
    const auto pages = [&](const QString& name) {
        return Shell("identify -format '%w%[hex:p{0,0}] ' " + name);
    };
    WritePages("pages.tif", 3, 20);
    const QByteArray old = Bytes("pages.tif");
    OpenAndChange("pages.tif::1");
    // Nearly no room is left, so saving into pages.tif fails. The handler frees the disk while the
    // dialog is open, as the save into all.tif has to succeed.
    std::optional<TFullDisk> full(std::in_place, 100);
    const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
        full.reset();
        EXPECT_EQ(dialog.windowTitle(), "Save All 3 Pictures As - Unable to save to pages.tif: "
                                        "There is no room left, or the device has failed");
        dialog.findChild<QLineEdit*>("fileNameEdit")->setText(Path("all.tif"));
        static_cast<QDialog&>(dialog).accept();
    });
    save.Execute();
    EXPECT_EQ(user.Count, 1);
    EXPECT_EQ(Bytes("pages.tif"), old);
    // Page 1 is 16 wide, the others 20. Page 2 is inverted, 255 - 2 = FD, while the pages before
    // and after it are copied along unchanged.
    EXPECT_EQ(pages("all.tif"), "16010101 20FDFDFD 20030303");
    EXPECT_FALSE(IsEnabled(save));

    // The new file is the document now.
    For<TPixolanViewNegative>(view).trigger();
    EXPECT_EQ(Choose(save, {}), 0);
    EXPECT_EQ(pages("all.tif"), "16010101 20020202 20030303");
}

// Pages of a file with 64-bit offsets get a classic one, as long as that can hold them.
TEST_F(FileCommands, OfAFileThatGetsNoPagesOneGoesIntoAnother) {
    WritePages("pages.tif", 3, 20);
    // The first file has the other byte order, the second one 64-bit offsets. Saving a page has to
    // work in both without touching the two others.
    Shell("convert pages.tif -define tiff:endian=msb msb.tif; convert pages.tif TIFF64:long.tif");
    for (const char* name : {"msb.tif", "long.tif"}) {
        OpenAndChange(QString(name) + "::1");
        EXPECT_EQ(Choose(save, {}), 0);
        EXPECT_EQ(Shell(QString("identify -format '%[hex:p{0,0}] ' ") + name), "010101 FDFDFD 030303");
    }

    // Makes the file longer than 32-bit offsets can reach. truncate only sets the length, so the 5
    // GB needn't be written.
    Shell("convert pages.tif TIFF64:long.tif; truncate -s 5G long.tif");
    OpenAndChange("long.tif::1");
    const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
        EXPECT_EQ(dialog.windowTitle(), "Save Only Picture 2 of 3 As - Unable to save to long.tif: it has "
                                        "more than 4 GB");
        dialog.findChild<QLineEdit*>("fileNameEdit")->setText(Path("new.tif"));
        static_cast<QDialog&>(dialog).accept();
    });
    save.Execute();
    EXPECT_EQ(user.Count, 1);
    // The big file still has its three old pages, and the new one holds only the inverted page.
    EXPECT_EQ(Shell("identify -format '%[hex:p{0,0}] ' long.tif new.tif"), "010101 020202 030303 FDFDFD");
    EXPECT_FALSE(IsEnabled(save));
}

TEST_F(FileCommands, WhatElseTheOwnFileHoldsIsNotReplacedUnasked) {
    Shell("for name in moving.webp fax.dcx layers.psd; do convert -size 16x12 xc:red xc:blue $name; done");
    Shell("echo '<svg xmlns=\"http://www.w3.org/2000/svg\"><circle r=\"9\"/></svg>' > drawing.svg");
    for (const QString name : {"moving.webp", "fax.dcx", "layers.psd", "drawing.svg"}) {
        SCOPED_TRACE(qPrintable(name));
        OpenAndChange(name);
        if (name == "drawing.svg") // the layers don't contain the drawing's own elements
            view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clBlack, 1, clLime);
        const QByteArray before = Bytes(name);
        // No has to come first, as it must leave the file and the change in place for the second
        // round. Yes then replaces the file, and the loop ends.
        for (const auto answer : {QMessageBox::No, QMessageBox::Yes}) {
            const hand::TInDialog<QMessageBox> user([&](QMessageBox& box) {
                // Two questions are expected. Only the one about the rest of the file gets the
                // answer under test; the other is always confirmed, so it can't be what keeps the
                // file.
                const bool isAboutRest = box.text().contains("Replace it anyway?");
                box.button(isAboutRest ? answer : QMessageBox::Yes)->click();
            });
            Choose(For<TPixolanViewPromptToSave>(view), Path(name));
            EXPECT_EQ(user.Count, 2);
            EXPECT_EQ(Bytes(name) == before, answer == QMessageBox::No);
            EXPECT_EQ(IsEnabled(save), answer == QMessageBox::No);
        }
    }
}

TEST_F(FileCommands, APageThatHasItsOwnFileNowReplacesTheOldDocumentOnlyWhenTheUserAgrees) {
    WritePages("pages.tif", 3, 16);
    const QByteArray document = Bytes("pages.tif");
    auto& saveAs = For<TPixolanViewPromptToSave>(view);
    OpenAndChange("pages.tif::1");
    // From here on, the page's document is page.gif. Choosing pages.tif afterwards would put one
    // picture in the place of three, and the question has to say so.
    Choose(saveAs, Path("page.gif"));
    for (const auto answer : {QMessageBox::No, QMessageBox::Yes}) {
        const hand::TInDialog<QMessageBox> user([&](QMessageBox& box) {
            const bool isAboutPages = box.text().contains("pages.tif holds 3 pictures");
            box.button(isAboutPages ? answer : QMessageBox::Yes)->click();
        });
        Choose(saveAs, Path("pages.tif"));
        EXPECT_EQ(user.Count, 2);
        EXPECT_EQ(Bytes("pages.tif") == document, answer == QMessageBox::No);
    }
}

TEST_F(FileCommands, NoBlankPixelReplacesThePhotographWhenAllLayersAreDeleted) {
    Shell("convert -size 16x12 xc:red photo.png");
    OpenAndChange("photo.png");
    auto& saveLayers = For<TPixolanViewLayersSave>(view);
    view.LayersAdd(pxlkShape);
    auto& saveLayersAs = For<TPixolanViewLayersPromptToSave>(view);
    EXPECT_TRUE(IsEnabled(saveLayers) && IsEnabled(saveLayersAs));
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAllowMultiSelect});
    // Everything is removed together, with layer 0, the photograph, selected as well. With no
    // layers left there is nothing worth saving, so both commands have to be disabled rather than
    // write an empty picture over photo.png.
    view.LayersSelectAll(true);
    view.GetLayer(0).SetSelected(true);
    For<TPixolanViewLayersRemoveCurrent>(view).trigger();
    EXPECT_FALSE(IsEnabled(saveLayers) || IsEnabled(saveLayersAs));
}

TEST_F(FileCommands, ANewPictureDoesNotReplaceThePhotographBefore) {
    Shell("convert -size 16x12 xc:red photo.png");
    const QByteArray old = Bytes("photo.png");
    TPixolanView other;
    other.Assign(TPXBitmap(4, 4, clLime));
    other.SaveState(Path("other.state"));
    other.LayersSaveToFile(Path("other.qzn"));
    other.IO().SaveToFile(Path("other.png"), 0);
    // Six ways to give the view another content. After each of them the view must have forgotten
    // photo.png, or the next save would overwrite it without asking.
    const std::function<void()> beginnings[] = {[&] { view.ClearAll(); },
                                                [&] { view.Blank(); },
                                                [&] { view.MoveContentTo(other); },
                                                [&] { view.LoadState(Path("other.state")); },
                                                [&] { view.LayersLoadFromFile(Path("other.qzn"), false); },
                                                [&] { view.LayersImport(Path("other.png"), false); }};
    for (const auto& begin : beginnings) {
        OpenAndChange("photo.png");
        // Marks the metadata of the photograph, which must not pass to the new picture either.
        view.IO().Params().EXIF_Artist = "Ann";
        begin();
        EXPECT_EQ(view.IO().Params().EXIF_Artist, QByteArray());
        view.Assign(TPXBitmap(8, 8, clYellow));
        EXPECT_EQ(Choose(save, Path("new.png")), 1);
        // Removes the file at once. Otherwise the next round would choose an existing name and be
        // asked whether to replace it.
        EXPECT_EQ(Shell("identify -format '%w' new.png; rm new.png"), "8");
        EXPECT_EQ(Bytes("photo.png"), old);
    }
    // Undo brings back a picture that was cut.
    OpenAndChange("photo.png");
    // Undo has to bring back more than the pixels: the picture belongs to photo.png again, so Save
    // writes there without a dialog.
    EXPECT_TRUE(view.Proc().CutToClipboard(pxcpFullImage));
    view.Proc().Undo(true);
    EXPECT_EQ(Choose(save, {}), 0);
    EXPECT_EQ(Shell("identify -format '%w' photo.png"), "16");
}

TEST_F(FileCommands, ANameIsAskedForWhereWritingBackWouldDoHarm) {
    QFile::copy(TestData("camera_raw/camera.dng"), Path("camera.dng"));
    Shell("convert -size 16x16 xc:red xc:blue pages.dcx");
    WritePdf("text.pdf", {"one"});
    Shell("convert -size 16x16 xc:red xc:blue moving.webp; convert -size 16x16 xc:red xc:red xc:blue "
          "layers.psd; convert -size 16x16 xc:red xc:blue cropped.gif");
    for (const QString name :
         {"camera.dng", "pages.dcx", "moving.webp", "text.pdf", "layers.psd", "cropped.gif"}) {
        SCOPED_TRACE(qPrintable(name));
        const QByteArray old = Bytes(name);
        OpenAndChange(name);
        view.Proc().Crop(0, 0, 7, 7);
        // The dialog is cancelled here, which must change neither the file nor the state of the
        // view. SaveAsProposed() then accepts the proposed name, and the old file must still be
        // the same.
        EXPECT_EQ(Choose(save, {}), 1);
        EXPECT_EQ(Bytes(name), old);
        ExpectUnsaved();
        SaveAsProposed();
        EXPECT_EQ(Bytes(name), old);
    }
    EXPECT_EQ(Shell("identify -format '%m %w ' 'cropped (2).gif'"), "GIF 8");

    // A JPEG picture followed by the beginning of an MP4 film. Encoding the changed picture into
    // this file would lose the film, so another name is proposed, and the quality of 97 goes
    // along.
    Shell("(convert -size 16x16 xc:red -quality 97 jpg:-; printf '\\0\\0\\0\\030ftypmp42') > phone.jpg");
    const int usual = view.IO().Params().JPEG_Quality;
    OpenAndChange("phone.jpg");
    EXPECT_EQ(Choose(save, {}), 1);
    SaveAsProposed();
    EXPECT_EQ(Shell("identify -format %Q 'phone (2).jpg'"), "97");
    OpenAndChange("phone.jpg");
    Choose(For<TPixolanViewPromptToSave>(view), Path("copy.jpg"));
    EXPECT_EQ(Shell("identify -format %Q copy.jpg"), "97");
    Choose(For<TPixolanViewLayersPromptToSave>(view), Path("without extension"));
    EXPECT_EQ(Shell("identify -format %m 'without extension'.*"), "JPEG");
    // The quality of a photograph applies to its own copies only. The setting the view had before
    // must be back, or later pictures would be saved with 97.
    EXPECT_EQ(view.IO().Params().JPEG_Quality, usual);
    OpenAndChange("moving.webp");
    Choose(save, Path("copy.png"));
    EXPECT_EQ(Shell("identify -format %m copy.png"), "PNG");
    EXPECT_FALSE(IsEnabled(save));
}

// Blocks that extend beyond the edge can't be moved. If the photograph was encoded again, it would lose a
// little each time.
TEST_F(FileCommands, APhotographOfAnySizeIsTurnedAgainAndAgainWithoutLoss) {
    PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = true;
    // With 2x2 sampling the blocks are 16 pixels wide. 75 = 4 * 16 + 11 and 53 = 3 * 16 + 5, so
    // both edges cut through blocks. turned.ppm is the expected picture, made by another program.
    Shell("convert -size 75x53 plasma: -sampling-factor 2x2 photo.jpg; cp photo.jpg old.jpg\n"
          "convert old.jpg -rotate 90 -flop turned.ppm\n"
          "printf '\\0\\0\\0\\030ftypmp42\\0\\0\\0\\0isommp42' >> photo.jpg");
    const auto differences = [&](const QString& other) {
        // Prints the number of differing pixels, with no line break, and then the last 8 bytes of
        // the file. "0isommp42" therefore means that no pixel differs and the appended film is
        // still complete.
        return Shell("convert photo.jpg -auto-orient now.ppm; compare -metric AE now.ppm " + other +
                     " null: 2>&1 || true; tail -c 8 photo.jpg");
    };
    ASSERT_TRUE(view.IO().LoadFromFile(Path("photo.jpg"), true));
    // The view turns counterclockwise, so 270 here is the same as `-rotate 90` above. Each step is
    // saved on its own, which would show a loss that adds up.
    view.Proc().Rotate(270);
    EXPECT_EQ(Choose(save, {}), 0);
    view.Proc().Flip(fdHorizontal);
    EXPECT_EQ(Choose(save, {}), 0);
    EXPECT_EQ(differences("turned.ppm"), "0isommp42");
    // Undoes both steps in reverse order. The result has to equal the first file exactly.
    view.Proc().Flip(fdHorizontal);
    view.Proc().Rotate(90);
    EXPECT_EQ(Choose(save, {}), 0);
    EXPECT_EQ(differences("old.jpg"), "0isommp42");
    // A change that has been undone doesn't require another file.
    const QByteArray old = Bytes("photo.jpg");
    For<TPixolanViewNegative>(view).trigger();
    view.Proc().Undo();
    // Forces a save although nothing differs from the file. It must write the same bytes, without
    // encoding the picture again.
    view.SetModified(true);
    EXPECT_EQ(Choose(save, {}), 0);
    EXPECT_EQ(Bytes("photo.jpg"), old);
    // Options that the user has chosen must be applied.
    view.Proc().Rotate(90);
    // Takes the place of the options dialog when AdvancedButton is clicked. The turn alone could
    // be saved without loss, but the chosen quality of 20 can only be reached by encoding, so it
    // has to win.
    view.IO().OnDoPreviews = [&](void*, bool& handled) {
        view.IO().Params().JPEG_Quality = 20;
        handled = true;
    };
    const hand::TInDialog<QMessageBox> careless(
        [](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
    const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
        dialog.findChild<QPushButton*>("AdvancedButton")->click();
        static_cast<QDialog&>(dialog).accept();
    });
    For<TPixolanViewPromptToSave>(view).Execute();
    EXPECT_EQ(Shell("identify -format %Q photo.jpg"), "20");
    // These settings are shared by the whole program, so the value is put back for later tests.
    PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = false;
}

// A phone's gain map or film is kept, and the picture isn't encoded again.
TEST_F(FileCommands, AFileWhosePictureWasOnlyTurnedIsTurnedAsAWhole) {
    // The result is the same for all orientations of a JPEG picture.
    const auto look = [&](const QString& name) {
        // For JPEG, the sums of all four orientations are sorted, so turning the stored blocks
        // doesn't change the list. The artist and the last 24 bytes follow. For HEIF, every
        // picture in the file is decoded, with the auxiliary ones such as the gain map, and this
        // result does change with the orientation.
        return name.endsWith("jpg")
                   ? Shell("for angle in 90 180 270; do jpegtran -copy none -optimize -rotate $angle " +
                           name + " | md5sum; done > sums.txt; jpegtran -copy none -optimize " + name +
                           " | md5sum >> sums.txt; sort sums.txt; exiftool -Artist " + name +
                           "; tail -c 24 " + name + " | strings")
                   : Shell(
                         "rm -f now*.png; heif-convert --with-aux --no-colons " + name +
                         " now.png > now.txt; for part in now*.png; do convert $part rgba:- | md5sum; done");
    };
    for (const bool isUpright : {false, true}) {
        PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = isUpright;
        QFile::copy(TestData("heif/gain_map.heic"), Path("photo.heic"));
        // Makes four files: a HEIF photograph with a title, one with 10 bits per channel, a JPEG
        // picture that is stored lying and names an artist, and the same picture with a film
        // behind it. The 24 bytes at the end are what look() reads with `tail -c 24`.
        Shell(R"(
            chmod u+w photo.heic
            exiftool -q -overwrite_original -XMP-dc:Title=Old photo.heic
            convert -size 64x48 gradient:red-blue -depth 16 deep.png
            heif-enc -b 10 deep.png -o deep.heic
            convert deep.png -sampling-factor 2x2 -quality 85 photo.jpg
            exiftool -q -overwrite_original -Orientation#=6 -Artist=Somebody photo.jpg
            (cat photo.jpg; printf '\0\0\0\030ftypmp42\0\0\0\0isommp42') > film.jpg)");
        for (const QString name : {"photo.heic", "deep.heic", "photo.jpg", "film.jpg"}) {
            SCOPED_TRACE(qPrintable(name));
            if (isUpright && name.endsWith("heic")) // HEIF files are always opened upright
                continue;
            const QString before = look(name);
            ASSERT_TRUE(view.IO().LoadFromFile(Path(name), true));
            // The file is compared with its state before the first turn. Width, height and two
            // pixels are compared with the view, which shows whether the file was turned the right
            // way. The tolerance of 3 allows for the loss in decoding.
            const auto expectSaved = [&](bool isAsBefore) {
                EXPECT_EQ(Choose(save, {}), 0);
                EXPECT_FALSE(view.Modified());
                EXPECT_EQ(look(name) == before, isAsBefore) << qPrintable(before + "\n" + look(name));
                TPXBitmap saved;
                ASSERT_TRUE(saved.Read(Path(name)));
                EXPECT_TRUE(saved.IsSize(view.PXBitmap()->Width(), view.PXBitmap()->Height()));
                EXPECT_NEAR(saved.Pixels(0, 0).r, view.PXBitmap()->Pixels(0, 0).r, 3);
                EXPECT_NEAR(saved.Pixels(40, 0).r, view.PXBitmap()->Pixels(40, 0).r, 3);
            };
            const bool isJpeg = name.endsWith("jpg");
            // The turns add up: 270, then 270 + 180 = 450, which is 90, after the undo 270 again,
            // and with 90 more 360. Only then does a HEIF file look as it did at first, while a
            // JPEG file does so after each step.
            view.Proc().Rotate(270);
            expectSaved(isJpeg);
            view.Proc().Rotate(180);
            expectSaved(isJpeg);
            view.Proc().Undo();
            expectSaved(isJpeg);
            view.Proc().Rotate(90);
            expectSaved(true);
            // Other changes to the metadata are saved together with each turn.
            view.IO().Params().SetXMP_Info(
                "<r:Description xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#' "
                "dc:title='A title'/>");
            // The second name is longer and has an apostrophe, so the metadata grows and needs
            // care with quotes.
            for (const QString artist : {"Somebody else", "Somebody else's friend"}) {
                view.IO().Params().EXIF_Artist = artist.toLatin1();
                view.Proc().Rotate(90);
                EXPECT_EQ(Choose(save, {}), 0);
                EXPECT_EQ(Shell("exiftool -a -s3 -Artist -Title " + name), artist + "\nA title");
                view.Proc().Rotate(270);
                EXPECT_EQ(Choose(save, {}), 0);
                // After the turn back, the artist's name is the only difference that look() may
                // show. It is replaced in the output before comparing.
                EXPECT_EQ(look(name).replace(artist, "Somebody"), before);
            }
        }
        // QFile::copy() doesn't overwrite, so the next round would go on with the changed file.
        Shell("rm photo.heic");
    }
    PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = false;
}

TEST_F(FileCommands, APictureThatNamesItsColorsByNumbersIsTurnedWithoutLoss) {
    QFile::copy(TestData("heif/display_p3.avif"), Path("photo.avif"));
    Shell("chmod u+w photo.avif");
    ASSERT_TRUE(view.IO().LoadFromFile(Path("photo.avif"), true));
    QThread::msleep(1100); // profiles have the second of their creation
    view.Proc().Rotate(90);
    EXPECT_EQ(Choose(save, {}), 0);
    // The turn must be stored as a property of the picture, not by encoding its pixels again. A
    // turn by 90 counterclockwise is one by 270 clockwise, and exiftool prints it in one of two
    // ways.
    const QString rotation = Shell("exiftool -s3 -Rotation photo.avif"); // depends on the version
    EXPECT_TRUE(rotation == "90" || rotation == "Rotate 270 CW") << rotation.toStdString();
}

// Nobody has chosen the frame that is shown while an animation plays.
TEST_F(FileCommands, AnAnimationIsTurnedAsAWholeAndNoFrameIsChangedByChance) {
    // Three frames of 30 x 20, each with its own colour in the 10 columns on the left and white
    // elsewhere. leftSides() reads the pixel at 2,2 of each frame: a colour, or white if the frame
    // is mirrored.
    Shell(R"(
        convert -delay 5 -size 30x20 xc:white -fill red -draw 'rectangle 0,0 9,19' \
            \( xc:white -fill lime -draw 'rectangle 0,0 9,19' \) \
            \( xc:white -fill blue -draw 'rectangle 0,0 9,19' \) moving.gif)");
    const auto leftSides = [&] {
        return Shell("convert moving.gif -coalesce -depth 8 -format '%[hex:p{2,2}] ' info: | sed 's/ $//'");
    };
    auto& saveLayers = For<TPixolanViewLayersSave>(view);
    ASSERT_TRUE(OpenPicture(view, {Path("moving.gif")}));
    view.SetPlaying(true);
    // Waits until the second frame is shown, so the changes below meet an animation that has moved
    // on from its first frame.
    ASSERT_TRUE(WaitUntil([&] { return view.IO().Params().ImageIndex() == 1; }));
    view.Proc().Flip(fdHorizontal);
    EXPECT_EQ(Choose(saveLayers, {}), 0);
    EXPECT_FALSE(view.Modified());
    EXPECT_EQ(leftSides(), "FFFFFF FFFFFF FFFFFF");
    view.Proc().Flip(fdHorizontal);
    {
        const hand::TInDialog<QMessageBox> replaces(
            [](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
        EXPECT_EQ(Choose(For<TPixolanViewPromptToSave>(view), Path("moving.gif")), 1);
    }
    EXPECT_FALSE(view.Modified());
    EXPECT_EQ(leftSides(), "FF0000 00FF00 0000FF");
    view.Proc().Negative();
    // Inverting concerns one frame, which the user may have hit by chance, so it brings a
    // question. Cancel leaves the file as it was; Save changes just the shown frame, from 00FF00
    // to FF00FF.
    for (const auto button : {QMessageBox::Cancel, QMessageBox::Save}) {
        EXPECT_EQ(SaveAndAnswer(button, {}), 0);
        EXPECT_EQ(view.Modified(), button == QMessageBox::Cancel);
        EXPECT_EQ(leftSides(), view.Modified() ? "FF0000 00FF00 0000FF" : "FF0000 FF00FF 0000FF");
    }
    view.SetPlaying(false); // the timer may not have noticed the edited frame yet
    // After this step the user has picked a frame, and a flip applies to it alone. The third frame
    // becomes white on the left and the two others keep their colours.
    For<TPixolanViewSeekNext>(view).Execute();
    view.Proc().Flip(fdHorizontal);
    EXPECT_EQ(Choose(saveLayers, {}), 0);
    EXPECT_EQ(leftSides(), "FF0000 FF00FF FFFFFF") << "the user has chosen this frame";
}

TEST_F(FileCommands, AWebPPictureKeepsItsPixelsUnderNewTexts) {
    // The files differ in what has to survive: lossy pixels, transparency, lossless pixels, an
    // orientation tag, and data that follows the picture.
    Shell(R"(
        convert -size 63x47 plasma: -quality 60 photo.webp
        convert photo.webp -alpha set -channel A -evaluate set 50% -quality 60 clear.webp
        convert photo.webp -define webp:lossless=true whole.webp
        convert photo.webp -quality 60 lying.webp
        exiftool -q -overwrite_original -Orientation#=6 lying.webp
        (cat photo.webp; echo "more data") > followed.webp)");
    // The file has a chunk of odd length, whose padding byte is missing.
    QByteArray odd = Bytes("photo.webp") + '\0';
    // Offset 4 is the lowest byte of the length of the whole file, offset 16 that of the first
    // chunk. Both grow by the one byte that was appended above.
    for (const int length : {4, 16})
        ++odd[length];
    TFileStream(Path("odd.webp"), fmCreate).WriteBytes(odd);
    const auto look = [this](const QString& name) {
        return Shell("convert " + name + " -auto-orient rgba:- | md5sum");
    };
    PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = true;
    for (const QString name :
         {"photo.webp", "clear.webp", "whole.webp", "followed.webp", "odd.webp", "lying.webp"}) {
        SCOPED_TRACE(qPrintable(name));
        const QString before = look(name);
        ASSERT_TRUE(view.IO().LoadFromFile(Path(name), true));
        const int usualDpi = view.IO().Params().DpiX(); // most of the files don't state it
        view.IO().Params().SetDpi(usualDpi);
        view.SetModified(true);
        EXPECT_EQ(Choose(save, {}), 0);
        EXPECT_EQ(Shell("exiftool -s3 -XResolution " + name), QString::number(usualDpi));
        // The texts are a first entry, a longer one, and an empty one that has to remove the
        // entry. The pixels must stay the same each time.
        for (const QString artist : {"Somebody", "Somebody else", ""}) {
            view.IO().Params().EXIF_Artist = artist.toLatin1();
            view.SetModified(true);
            EXPECT_EQ(Choose(save, {}), 0);
            EXPECT_EQ(Shell("exiftool -s3 -Artist " + name), artist);
            if (name != "followed.webp") {
                EXPECT_EQ(Shell("exiftool -warning " + name), "");
            }
            EXPECT_EQ(Shell("identify -format '%wx%h' " + name), name == "lying.webp" ? "47x63" : "63x47");
            if (name != "lying.webp") { // this file is encoded again
                EXPECT_EQ(look(name), before);
            }
        }
        // lying.webp is stored as 63 x 47 but shown upright as 47 x 63. The saves above have
        // stored it upright, so a further turn gives 63 x 47 again. The other files go the
        // opposite way.
        view.Proc().Rotate(90);
        EXPECT_EQ(Choose(save, {}), 0);
        EXPECT_EQ(Shell("identify -format '%wx%h' " + name), name == "lying.webp" ? "63x47" : "47x63");
    }
    PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = false;
}

TEST_F(FileCommands, WhatAnotherProgramHasWrittenMeanwhileStays) {
    Shell("convert -size 30x20 plasma: photo.jpg; convert photo.jpg photo.png\n"
          "convert photo.jpg -rotate 90 +repage photo.jpg pages.tif");
    for (const auto& [name, page] : {std::pair("photo.jpg", ""), {"photo.png", ""}, {"pages.tif", "::1"}}) {
        SCOPED_TRACE(name);
        const QString file = name;
        OpenAndChange(file + page);
        EXPECT_EQ(Choose(save, {}), 0);
        if (file == "photo.jpg") {
            // This changes the file outside the normal save. The view must take it for its own
            // work and not for that of another program.
            EXPECT_TRUE(view.IO().InjectJpegEXIF(Path(file))); // a change by the same component
        }
        For<TPixolanViewNegative>(view).trigger();
        EXPECT_EQ(Choose(save, {}), 0);
        // Writes the file behind the view's back. For pages.tif a second picture is added, so that
        // the page at index 1 still exists and its absence can't be the reason for another file.
        Shell("convert -size 40x50 xc:red " + QString(*page ? "xc:blue " : "") + file);
        const QByteArray written = Bytes(file);
        For<TPixolanViewNegative>(view).trigger();
        SaveAsProposed();
        EXPECT_EQ(Bytes(file), written);
    }

    // Another picture has got the name of the file. It has the same size and nearly the same time.
    Shell("convert -size 30x20 xc:red one.bmp; convert -size 30x20 xc:blue two.bmp\n"
          "touch -d '2020-01-01 10:00:00' one.bmp; touch -d '2020-01-01 10:00:01' two.bmp");
    OpenAndChange("one.bmp");
    // Size alone doesn't show the exchange, and the times are only one second apart. The view must
    // still notice that this isn't the file it has opened.
    Shell("mv two.bmp one.bmp");
    const QByteArray renamed = Bytes("one.bmp");
    SaveAsProposed();
    EXPECT_EQ(Bytes("one.bmp"), renamed);

    // A file that the view itself is still writing wasn't changed by another program.
    view.IO().AsyncMode = true;
    Shell("convert -size 30x20 xc:red xc:blue moving.gif; convert moving.gif pages.tif\n"
          "touch -d yesterday photo.jpg pages.tif moving.gif");
    for (const QString name : {"photo.jpg", "pages.tif::1", "moving.gif::1"}) {
        SCOPED_TRACE(qPrintable(name));
        ASSERT_TRUE(OpenPicture(view, {Path(name)}));
        view.IO().WaitThreads(false);
        QApplication::processEvents();
        // The second save may begin while the first is still being written. The file differs from
        // what was opened, but by the view's own doing, so no dialog may appear.
        for (int i = 0; i < 2; ++i) {
            view.Proc().Negative();
            EXPECT_EQ(Choose(save, {}), 0);
        }
    }
    EXPECT_TRUE(WaitUntil([&] { return !view.Modified(); }));
    view.IO().AsyncMode = false;

    // This must also work after a page of the document was saved as a picture.
    WritePdf("book.pdf", {"one", "two"});
    view.PdfViewer().SetEnabled(true);
    ASSERT_TRUE(OpenPicture(view, {Path("book.pdf")}));
    for (const bool isWritten : {false, true}) {
        // Gives the document a change to save. In the first round Save writes without a dialog,
        // although a page was exported in between. In the second round another program has written
        // the file, and a name is asked for.
        view.PdfViewer().SetPageRotation(0, isWritten ? pxpr180 : pxpr90Clockwise);
        ASSERT_TRUE(SavePicture(view, Path("page.png")));
        if (isWritten)
            WritePdf("book.pdf", {"one", "two", "three"});
        EXPECT_EQ(Choose(save, {}), isWritten);
    }
}

TEST_F(FileCommands, APictureThatNeedsAnotherFileKeepsItsTypeAsLongAsItHasNoLayers) {
    QFile::copy(TestData("archives/album.zip"), Path("album.zip"));
    QFile::copy(TestData("video/h264.mp4"), Path("film.mp4"));
    // An ICO file becomes a CUR file by its third byte, which is 2 instead of 1. `tail -c +4` adds
    // the rest from the fourth byte on.
    Shell("convert -size 16x16 gradient: -depth 16 deep.tif; convert -size 16x16 xc:red -colorspace CMYK "
          "ad.jpg; convert -size 16x16 xc:red -fill none -draw 'point 0,0' hand.ico\n"
          "(printf '\\0\\0\\2'; tail -c +4 hand.ico) > hand.cur\n"
          "ffmpeg -v error -i film.mp4 -c copy broadcast.ts\n"
          "echo '<svg xmlns=\"http://www.w3.org/2000/svg\"><circle r=\"40\"/></svg>' > disc.svg");
    QString title;
    auto& saveLayers = For<TPixolanViewLayersSave>(view);
    // Each case has the file, the name proposed for a flat picture, and the one proposed with a
    // layer. A picture from an archive, a film or a drawing can't go back to where it came from.
    // Where its type can't be written, JPEG or PNG is proposed, and with layers always the
    // program's own format.
    const std::tuple<QString, QString, QString> cases[] = {
        {"album.zip/album/a.ppm", "a.ppm", "a.qzn"},
        {"film.mp4", "film.jpeg", "film.qzn"},
        {"deep.tif", "deep (2).tif", "deep.qzn"},
        {"ad.jpg", "ad (2).jpg", "ad.qzn"},
        {"hand.cur", "hand.png", "hand.qzn"},
        {"disc.svg", "disc.png", "disc.qzn"},
        {"broadcast.ts", "broadcast.jpeg", "broadcast.qzn"}};
    for (const auto& [name, flat, layered] : cases) {
        OpenAndChange(name);
        EXPECT_EQ(ProposedName(saveLayers, &title), flat);
        EXPECT_EQ(title.endsWith(": its higher color depth would be lost"), name == "deep.tif");
        EXPECT_EQ(title.endsWith(": its colors for print would be lost"), name == "ad.jpg");
        view.LayersAdd(pxlkShape);
        EXPECT_EQ(ProposedName(saveLayers), layered);
        view.LayersClear(false);
    }

    // A JPEG file can't have a hole, which every command must take into account.
    Shell("convert -size 64x32 xc:red photo.jpg");
    ASSERT_TRUE(OpenPicture(view, {Path("photo.jpg")}));
    view.Proc().CastAlpha(50, 9, 0, 40);
    // Without the file, each of the four commands has to ask for a name, Save included. As the
    // picture now has a transparent part, all of them must propose PNG instead of JPEG.
    Shell("rm photo.jpg");
    for (TPXAction* command :
         std::initializer_list<TPXAction*>{&saveLayers, &For<TPixolanViewLayersPromptToSave>(view), &save,
                                           &For<TPixolanViewPromptToSave>(view)})
        EXPECT_EQ(ProposedName(*command), "photo.png");
}

// Black letters must stay black, however often they are saved.
TEST_F(FileCommands, APictureInInksGoesBackUnlessSomethingWasPaintedOnIt) {
    // Prints the four inks of one pixel. "0 0 0 255" is black ink alone. A detour through RGB
    // could mix black from all inks, which is what the test wants to rule out.
    const auto ink = [&](const QString& name) {
        return Shell("convert " + name + " -depth 8 -crop 1x1+9+9 cmyk:- | od -An -tu1 | xargs");
    };
    for (const QString name : {"ad.jpg", "ad.tif"}) {
        SCOPED_TRACE(qPrintable(name));
        Shell("convert -size 64x48 'xc:cmyk(0,0,0,255)' -depth 8 -colorspace CMYK " + name);
        ASSERT_EQ(ink(name), "0 0 0 255");
        ASSERT_TRUE(OpenPicture(view, {Path(name)}));
        for (const int right : {55, 50}) {
            // Cropping needs no new colours, so the inks can go back to the file without a
            // question. It is done twice, as the second save starts from what the first has
            // written.
            view.Proc().Crop(0, 0, right, 40);
            EXPECT_EQ(Choose(save, {}), 0);
            EXPECT_EQ(ink(name), "0 0 0 255");
        }
        // Painting in red can't be expressed in the old inks without loss, so the first round asks
        // for a name and saves the copy. From then on the copy is the document, and the second
        // round saves into it without a dialog.
        for (const int dialogs : {1, 0}) { // the copy has no inks that could be lost
            view.PXBitmap()->FillRect(32, 24, 40, 32, dialogs ? clRed : clBlue);
            view.SetModified(true);
            EXPECT_EQ(Choose(save, Path("copy-" + name)), dialogs);
        }
        EXPECT_EQ(ink(name), "0 0 0 255");
    }
    EXPECT_EQ(ink("copy-ad.jpg"), "0 0 0 255");
}

TEST_F(FileCommands, APictureWhoseNameTellsNoTypeKeepsItsOwn) {
    Shell("convert -size 30x20 xc:red photo.jpg; convert photo.jpg photo.png; convert photo.jpg photo.tif\n"
          "cp photo.jpg photo.v2; cp photo.jpg photo; cp photo.png photo.old; cp photo.tif 'Mr.Smith'");
    // The ends of these names look like extensions but aren't those of a known type. The type
    // comes from the content, and the proposal appends the right extension to the whole name.
    for (const auto& [name, type, proposal] : {std::tuple{"photo.v2", "JPEG", "photo.v2.jpeg"},
                                               {"photo", "JPEG", "photo.jpeg"},
                                               {"photo.old", "PNG", "photo.old.png"},
                                               {"Mr.Smith", "TIFF", "Mr.Smith.tiff"}}) {
        SCOPED_TRACE(name);
        OpenAndChange(name);
        EXPECT_EQ(ProposedName(For<TPixolanViewPromptToSave>(view)), proposal);
        EXPECT_EQ(Choose(save, {}), 0);
        EXPECT_EQ(Shell(QString("identify -format %m ") + name), type);
        view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clBlue, 1, clBlue);
        // A drawn layer is merged into the file on saving. The second round shows that the type
        // also holds when the file was written by the view itself.
        for (int i = 0; i < 2; ++i) {
            view.SetModified(true);
            EXPECT_EQ(Choose(save, {}), 0);
            EXPECT_EQ(Shell(QString("identify -format %m ") + name), type);
        }
        view.LayersClear(false);
    }
}

// A microscope's description of a picture may be longer than a JPEG file allows.
TEST_F(FileCommands, ThePictureKeepsItsTypeUntilItIsInAnotherFile) {
    TPXBitmap cells(30, 20, clRed);
    cells.FillRect(4, 4, 5, 5, clNavy);
    TPixolanIO io(cells);
    // A segment of a JPEG file has a 16-bit length, so 100,000 bytes don't fit into one. The
    // picture must be saved all the same.
    io.Params().EXIF_ImageDescription = QByteArray(100'000, 'x');
    io.SaveToFile(Path("cells.tif"), 0);
    ASSERT_TRUE(OpenPicture(view, {Path("cells.tif")}));
    Choose(For<TPixolanViewPromptToSave>(view), Path("cells.jpg"));
    EXPECT_EQ(Shell("identify -format '%m %wx%h' cells.jpg"), "JPEG 30x20")
        << qPrintable(Complaints().join('|'));

    view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clBlue, 1, clBlue);
    Choose(For<TPixolanViewLayersPromptToSave>(view), Path("cells.qzn"));
    EXPECT_FALSE(view.Modified());
    // The JPEG file is only a copy that holds less. The file with the layers has to remain the
    // document, in both its name and its type.
    Choose(For<TPixolanViewLayersPromptToSave>(view), Path("copy.jpg"));
    EXPECT_TRUE(QFile::exists(Path("copy.jpg")));
    EXPECT_EQ(view.IO().Params().Filename, Path("cells.qzn"));
    EXPECT_EQ(view.IO().Params().FileType, ioPXN);
}

TEST_F(FileCommands, LayersGoIntoAPhotographOnlyWhenTheUserAgrees) {
    Shell("convert -size 30x20 xc:red -fill navy -draw 'rectangle 7,7 8,8' photo.png");
    const QByteArray photo = Bytes("photo.png");
    auto& saveLayers = For<TPixolanViewLayersSave>(view);
    const auto answer = [&](QMessageBox::StandardButton button) { return SaveAndAnswer(button, "kept.qzn"); };
    const auto openAndDraw = [&](const QString& name) {
        ASSERT_TRUE(OpenPicture(view, {Path(name)}));
        view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clBlue, 1, clBlue);
    };
    openAndDraw("photo.png");
    EXPECT_EQ(answer(QMessageBox::Cancel), 0);
    EXPECT_TRUE(view.Modified());
    // No means that the photograph stays as it is. The file dialog then offers another file, and
    // kept.qzn becomes the document.
    EXPECT_EQ(answer(QMessageBox::No), 1);
    EXPECT_FALSE(view.Modified());
    EXPECT_EQ(Bytes("photo.png"), photo);
    EXPECT_EQ(view.IO().Params().Filename, Path("kept.qzn"));

    openAndDraw("photo.png");
    EXPECT_EQ(answer(QMessageBox::Yes), 0);
    // 5,5 lies in the blue rectangle and 20,5 outside it, so the layer has been merged into the
    // photograph and the rest has stayed.
    EXPECT_EQ(Shell("convert photo.png -format '%[hex:p{5,5}] %[hex:p{20,5}]' info:"), "0000FF FF0000");
    view.SetModified(true);
    EXPECT_EQ(Choose(saveLayers, {}), 0) << "asked once";
    EXPECT_FALSE(view.Modified());

    // PDF and SVG files show the layers, but can't return them. A PSD file returns them as pictures.
    for (const char* name : {"map.pdf", "map.svg", "map.psd"}) {
        SCOPED_TRACE(name);
        openAndDraw("photo.png");
        // The first call cancels the question and must leave neither a file nor a saved state. The
        // second one agrees, after which Save no longer asks for this file.
        const auto saveAs = [&](QMessageBox::StandardButton button) {
            const hand::TInDialog<QMessageBox> user([=](QMessageBox& box) { box.button(button)->click(); });
            Choose(For<TPixolanViewLayersPromptToSave>(view), Path(name));
            return user.Count;
        };
        EXPECT_EQ(saveAs(QMessageBox::Cancel), 1);
        EXPECT_TRUE(view.Modified() && !QFile::exists(Path(name)));
        EXPECT_EQ(saveAs(QMessageBox::Yes), 1);
        EXPECT_FALSE(view.Modified());
        view.SetModified(true);
        EXPECT_EQ(Choose(saveLayers, {}), 0) << "asked once";
        EXPECT_FALSE(view.Modified());
    }
    openAndDraw("map.svg");
    SaveMergedAs("other.svg");

    Shell("rm map.psd");
    ASSERT_TRUE(OpenPicture(view, {Path("photo.png")}));
    TPXBitmap tile(12, 12, clBlue);
    view.LayersAdd(tile, 2, 2);
    SaveMergedAs("map.psd");

    // If another program writes to the file while the user is asked, its picture must stay.
    Shell("cp photo.png other.png");
    openAndDraw("other.png");
    {
        // The other program writes while the question is open, after the user's decision was
        // prepared but before it is carried out. The view has to check the file again after the
        // answer and ask for another name; that dialog is cancelled here, so the change stays
        // unsaved.
        const hand::TInDialog<QMessageBox> user([&](QMessageBox& box) {
            Shell("convert -size 90x60 xc:lime other.png");
            box.button(QMessageBox::Yes)->click();
        });
        EXPECT_EQ(Choose(saveLayers, {}), 1);
    }
    EXPECT_EQ(Shell("identify -format %wx%h other.png"), "90x60");
    EXPECT_TRUE(view.Modified());

    WritePages("pages.tif", 3, 16);
    // The answer for the first page holds for the whole file, so the second page is saved without
    // a question. The third page must keep its grey level.
    for (const QString page : {"pages.tif", "pages.tif::1"}) {
        openAndDraw(page);
        EXPECT_EQ(page == "pages.tif" ? answer(QMessageBox::Yes) : Choose(saveLayers, {}), 0);
    }
    EXPECT_EQ(Shell("convert pages.tif -format '%[hex:p{5,5}] ' info:"), "0000FF 0000FF 030303");
}

// A blue bar covers a green name, in files that keep layers.
TEST_F(FileCommands, ABarOverANameIsBurnedInWhenTheUserWantsThat) {
    Shell("convert -size 200x100 xc:white -fill lime -draw 'rectangle 50,40 99,59' scan.png");
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByUser});
    for (const QString name : {"a.pdf", "a.psd", "a.svg", "a.qzn"})
        for (const auto button : {QMessageBox::Save, QMessageBox::Yes}) {
            SCOPED_TRACE(qPrintable(name));
            // Yes keeps the layers, so the green name stays in the file below the bar. Save burns
            // the bar in, and the name must be gone. The program's own format keeps its layers
            // without asking.
            const bool isAsked = name != "a.qzn", keepsLayers = !isAsked || button == QMessageBox::Yes;
            ASSERT_TRUE(OpenPicture(view, {Path("scan.png")}));
            view.LayersAdd(pxsRectangle, TRect{40, 30, 110, 70}, clBlue, 1, clBlue);
            // An existing file would bring a second question, about replacing it, and spoil the
            // count.
            Shell("rm -f " + name);
            {
                const hand::TInDialog<QMessageBox> user(
                    [=](QMessageBox& box) { box.button(button)->click(); });
                Choose(For<TPixolanViewLayersPromptToSave>(view), Path(name));
                EXPECT_EQ(user.Count, isAsked ? 1 : 0);
            }
            EXPECT_EQ(HoldsGreen(name), keepsLayers);
            EXPECT_EQ(view.LayersCount(), keepsLayers ? 2 : 1) << "the view shows what the file holds";
            EXPECT_FALSE(view.Modified());
            // The next save does the same without asking.
            view.SetModified(true);
            EXPECT_EQ(Choose(For<TPixolanViewLayersSave>(view), {}), 0);
            EXPECT_FALSE(view.Modified());
            EXPECT_EQ(HoldsGreen(name), keepsLayers);
            // Burning in also merges the layers in the view, but as a step that can be undone.
            // After the undo, the picture differs from the file again and counts as modified.
            if (!keepsLayers) {
                view.Proc().Undo();
                EXPECT_EQ(view.LayersCount(), 2);
                EXPECT_TRUE(view.Modified());
            }
        }
}

TEST_F(FileCommands, ABarOnAPageOfADocumentIsBurnedInWhenTheUserWantsThat) {
    WritePdf("deed.pdf", {"Smith", "Jones"});
    TPXPdfViewer& document = view.PdfViewer();
    document.SetEnabled(true);
    document.SetAllowLayers(true);
    QImage bar(300, 150, QImage::Format_RGB32);
    bar.fill(Qt::blue);
    for (const QString way : {"drawn", "drawn on a page that was left", "pasted"})
        for (const auto button : {QMessageBox::Save, QMessageBox::Yes}) {
            SCOPED_TRACE(qPrintable(way));
            ASSERT_TRUE(OpenPicture(view, {Path("deed.pdf")}));
            if (way == "pasted") {
                QApplication::clipboard()->setImage(bar);
                EXPECT_TRUE(document.PasteFromClipboard(0, 0));
            } else {
                view.LayersAdd(pxsRectangle, TRect{0, 0, 300, 150}, clBlue, 1, clBlue);
            }
            // true becomes page index 1, so in the second case the covered page isn't the one
            // shown when the file is saved. In the other two cases the first page stays.
            document.SetPageIndex(way.endsWith("left"));
            const auto expectSaved = [&] {
                EXPECT_FALSE(view.Modified());
                // "Smith" is below the bar and may stay in the text of the file only if the user
                // has said Yes. "Jones", on the other page, must be found in both cases, and the
                // bar must be visible in both.
                EXPECT_EQ(Shell("pdftotext new.pdf - | grep -c Smith || true").trimmed(),
                          button == QMessageBox::Yes ? "1" : "0");
                EXPECT_EQ(Shell("pdftotext new.pdf - | grep -c Jones").trimmed(), "1");
                EXPECT_EQ(
                    Shell(
                        "pdftoppm -r 20 -l 1 new.pdf | convert - -posterize 2 -format '%[hex:p{9,9}]' info:"),
                    "0000FF");
            };
            {
                const hand::TInDialog<QMessageBox> user(
                    [=](QMessageBox& box) { box.button(button)->click(); });
                Choose(For<TPixolanViewPromptToSave>(view), Path("new.pdf"));
                EXPECT_EQ(user.Count, 1);
            }
            expectSaved();
            view.SetModified(true);
            EXPECT_EQ(Choose(For<TPixolanViewSave>(view), {}), 0);
            expectSaved();
            Shell("rm new.pdf");
        }
}

// What was burned in is a picture in the view, too, so no later file gets it.
TEST_F(FileCommands, ANameThatIsGoneForGoodReturnsToNoFile) {
    WritePdf("deed.pdf", {"Smith", "Jones", "Brown"});
    TPXPdfViewer& document = view.PdfViewer();
    document.SetEnabled(true);
    ASSERT_TRUE(OpenPicture(view, {Path("deed.pdf")}));
    const auto cover = [&](int page) {
        document.SetPageIndex(page);
        QImage bar(300, 150, QImage::Format_RGB32);
        bar.fill(Qt::blue);
        QApplication::clipboard()->setImage(bar);
        EXPECT_TRUE(document.PasteFromClipboard(0, 0));
    };
    const auto turnLastPage = [&] {
        // Turns the last page by two of the four steps. This gives the document a change to save
        // and doesn't touch the covered pages.
        document.SetPageRotation(2, TPXPdfPageRotation((document.GetPageRotation(2) + 2) % 4));
    };
    const auto textOf = [&](const QString& name) { return Shell("pdftotext " + name + " - | xargs"); };
    cover(0);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Save, "a.pdf"), 1);
    EXPECT_EQ(textOf("a.pdf"), "Jones Brown");
    Shell("mv a.pdf sent.pdf");
    // The file was moved, and the view is told so. The next save has to go to sent.pdf, and the
    // name that was burned in must not come back there.
    FollowMovedFile(view, Path("a.pdf"), Path("sent.pdf"));
    turnLastPage();
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 0);
    EXPECT_EQ(textOf("sent.pdf"), "Jones Brown");
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes, "copy.pdf"), 0);
    EXPECT_EQ(textOf("copy.pdf"), "Jones Brown");

    // Each page that is covered later brings the question again, whatever was answered before.
    cover(1);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 1);
    // "Jones" was covered but kept, as the answer was Yes. Turning another page brings no new
    // question, and the text is still in the file.
    turnLastPage();
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 0);
    EXPECT_EQ(textOf("copy.pdf"), "Jones Brown");
    cover(2);
    // Save now removes everything that is covered, not only on the page covered last. "Jones" from
    // the earlier answer goes as well, so no text is left.
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Save), 1);
    EXPECT_EQ(textOf("copy.pdf"), "");
}

TEST_F(FileCommands, TheQuestionAboutLayersAlsoTellsThatACutOutGetsAWhiteBackground) {
    for (const int alpha : {255, 0})
        for (const char* name : {"product.jpg", "product.png", "product.bmp"}) {
            Shell("rm -f product.*; convert -size 40x30 'xc:#f00c' " + QByteArray(name));
            ASSERT_TRUE(OpenPicture(view, {Path(name)}));
            view.PXBitmap()->AlphaFillRect(0, 0, 9, 9, uint8_t(alpha));
            TPXBitmap tile(5, 5, clBlue);
            view.LayersAdd(tile, 20, 20);
            EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 1);
            // The question always speaks of the layer. Transparency is mentioned only where it is
            // lost: with a part that was cut out, alpha 0, and a format without transparency.
            EXPECT_EQ(LastQuestion.contains("transparency"), alpha == 0 && name == QString("product.jpg"))
                << name << ' ' << alpha;
            // It is asked again when more is cut out than the user has agreed to.
            for (const bool losesMore : {alpha == 255 && name == QString("product.jpg"), false}) {
                view.GetLayer(0).Bitmap()->AlphaFillRect(0, 10, 9, 19, 0);
                view.SetModified(true);
                EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), losesMore) << name << ' ' << alpha;
            }
        }
}

TEST_F(FileCommands, EachBarInADocumentBringsTheQuestionAgainButNotEachLayerOfACollageOrPoster) {
    Shell("convert -size 200x100 gradient:red-lime scan.png");
    const auto paste = [&](int x) {
        TPXBitmap picture(40, 20, clBlue);
        view.LayersAdd(picture, x, 10);
    };
    const auto drawBar = [&](int x) {
        view.LayersAdd(pxsRectangle, Bounds(x, 50, 40, 20), clBlack, 1, clBlack);
    };
    // Goes through what a user does in turn: the first pasted picture is asked about, the second
    // isn't, as it is just a collage. A drawn bar may be there to hide something, so in a PDF file
    // each new one is asked about again.
    for (const QString name : {"a.svg", "a.pdf", "a.psd"}) {
        SCOPED_TRACE(qPrintable(name));
        ASSERT_TRUE(OpenPicture(view, {Path("scan.png")}));
        paste(10);
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes, name), 1);
        EXPECT_FALSE(EnterKeepsLayers);
        paste(100);
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 0) << "the user has said that it is a collage";
        LastQuestion.clear();
        drawBar(10);
        QuestionsOnSaving(QMessageBox::Yes); // in a PSD file, figures can't be edited again
        EXPECT_EQ(LastQuestion.contains("uncover"), name == "a.pdf");
        EXPECT_EQ(EnterKeepsLayers, name == "a.pdf");
        // Layer 3 is the bar, after the photograph and the two pasted pictures. Moving it doesn't
        // make it a new one.
        view.GetLayer(3).SetPosX(20);
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 0) << "asked once for each";
        drawBar(100);
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), name == "a.pdf");
    }
    // The view still holds the layers of a.psd. For another PSD file Enter keeps them, whereas for
    // a PDF file the careful answer is the default.
    for (const QString name : {"b.psd", "b.pdf"}) {
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes, name), 1);
        EXPECT_EQ(EnterKeepsLayers, name == "b.psd") << "others may get the document";
    }

    ASSERT_TRUE(OpenPicture(view, {Path("a.psd"), 0, /*AsLayers=*/true}));
    view.SetModified(true);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 0) << "others can already uncover it";
    paste(150);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 1);
    EXPECT_TRUE(EnterKeepsLayers);
    paste(120);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 0);

    // The file has got layers without the question, as nothing was hidden.
    ASSERT_TRUE(OpenPicture(view, {Path("scan.png")}));
    view.LayersAdd(QString("Title"), 12, clBlack, "Arial", TFontStyles(), 20, 20);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes, "c.psd"), 1);
    EXPECT_FALSE(EnterKeepsLayers);
    // The picture covers 10 to 50 by 10 to 30 and so part of the title at 20,20. Now something is
    // hidden for the first time, which needs a question although the file already has layers.
    // Enter keeps them, as the user goes on with this file.
    paste(10);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 1);
    EXPECT_TRUE(EnterKeepsLayers);

    // The program's own layers file is kept by the user, but others may get a PSD file.
    ASSERT_TRUE(OpenPicture(view, {Path("scan.png")}));
    drawBar(10);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes, "own.qzn"), 0);
    // own.psd is saved from the view in which the bar was drawn, opened.psd after own.qzn was
    // opened again. In both cases the new file is the first that others may get, so Enter must not
    // keep the layers.
    for (const QString name : {"own.psd", "opened.psd"}) {
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes, name), 1);
        EXPECT_FALSE(EnterKeepsLayers) << qPrintable(name);
        ASSERT_TRUE(OpenPicture(view, {Path("own.qzn")}));
    }

    // A save that was called off has given the picture no such file.
    ASSERT_TRUE(OpenPicture(view, {Path("scan.png")}));
    view.LayersAdd(QString("Title"), 12, clBlack, "Arial", TFontStyles(), 20, 20);
    {
        const hand::TInDialog<QMessageBox> user(
            [](QMessageBox& box) { box.button(QMessageBox::Cancel)->click(); });
        // The user cancels, so no file is written. If the view remembered d.psd as a file with
        // layers, the default below would be the wrong one.
        Choose(For<TPixolanViewLayersPromptToSave>(view), Path("d.psd"));
        EXPECT_EQ(user.Count, 1);
    }
    drawBar(10);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Save, "d.psd"), 1);
    EXPECT_FALSE(EnterKeepsLayers);
}

TEST_F(FileCommands, ABarOverATextOrAPastedScanIsBurnedInToo) {
    Shell("convert -size 200x100 xc:white sheet.png");
    const auto write = [&] { view.LayersAdd(QString("Smith"), 12, clBlack, "Arial", TFontStyles(), 20, 20); };
    const auto pasteScan = [&] {
        TPXBitmap scan(100, 60, clWhite);
        scan.FillRect(10, 10, 50, 20, clLime);
        view.LayersAdd(scan, 10, 10);
    };
    for (const QString name : {"a.pdf", "a.psd", "a.svg"})
        for (const bool isText : {true, false}) {
            SCOPED_TRACE(qPrintable(name));
            Shell("rm -f " + name);
            ASSERT_TRUE(OpenPicture(view, {Path("sheet.png")}));
            isText ? write() : pasteScan();
            // The bar lies over the text or over the green part of the pasted scan. In both cases
            // the covered part is in a layer of its own and not in the picture at the bottom, and
            // merging has to reach it too.
            view.LayersAdd(pxsRectangle, TRect{15, 15, 90, 50}, clBlack, 1, clBlack);
            EXPECT_EQ(QuestionsOnSaving(QMessageBox::Save, name), 1);
            EXPECT_EQ(view.LayersCount(), 1);
            EXPECT_FALSE(HoldsGreen(name));
        }
    EXPECT_EQ(Shell("pdftotext a.pdf - | xargs"), "");
}

// The user who sends the flat picture goes on with the layers.
TEST_F(FileCommands, OnePictureInAnotherFileChangesNothingForTheFileWithTheLayers) {
    Shell("convert -size 200x100 gradient:red-lime -depth 8 PNG24:scan.png");
    ASSERT_TRUE(OpenPicture(view, {Path("scan.png")}));
    view.LayersAdd(QString("Smith"), 12, clBlack, "Arial", TFontStyles(), 20, 20);
    view.LayersAdd(pxsRectangle, Bounds(15, 15, 60, 30), clBlue, 1, clBlue);
    // a.psd is the document with the layers. The two files that follow are flat copies, so the
    // view must keep its three layers and stay with a.psd, where Save has nothing new to ask.
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes, "a.psd"), 1);
    for (const QString name : {"b.pdf", "b.jpg"}) {
        SCOPED_TRACE(qPrintable(name));
        QuestionsOnSaving(QMessageBox::Save, name);
        EXPECT_EQ(view.LayersCount(), 3);
        view.SetModified(true);
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 0);
    }
    view.LayersAdd(pxsRectangle, Bounds(100, 15, 60, 30), clBlue, 1, clBlue);
    EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), 0);
    EXPECT_EQ(view.LayersCount(), 4);
}

TEST_F(FileCommands, WhatWasCroppedAwayStaysInAFileOnlyWhenTheUserWantsThat) {
    Shell("convert -size 200x100 xc:white sheet.png");
    view.SetLayersCropped(true);
    for (const QString name : {"a.pdf", "a.psd", "a.svg"})
        for (const auto answer : {QMessageBox::Yes, QMessageBox::Save}) {
            SCOPED_TRACE(qPrintable(name));
            Shell("rm -f " + name);
            ASSERT_TRUE(OpenPicture(view, {Path("sheet.png")}));
            TPXBitmap photo(100, 80, clLime);
            photo.FillRect(50, 0, 99, 79, clBlue);
            // The left half of the photo is green, and at x = 10 it covers the columns 10 to 59.
            // The crop begins at 70, so all the green is outside and only a part of the blue
            // remains visible.
            view.LayersAdd(photo, 10, 10);
            view.SetLayersCurrent(0);
            view.Proc().Crop({70, 0, 199, 99});
            EXPECT_EQ(QuestionsOnSaving(answer, name), 1);
            EXPECT_EQ(HoldsGreen(name), answer == QMessageBox::Yes);
            view.SetModified(true);
            EXPECT_EQ(QuestionsOnSaving(answer), 0);
            if (answer == QMessageBox::Yes) {
                view.SetLayersCurrent(0);
                // The picture is 130 wide after the first crop. This one cuts 10 more columns from
                // the left, which the user hasn't been asked about.
                view.Proc().Crop({10, 0, 129, 99});
                EXPECT_EQ(QuestionsOnSaving(answer), 1) << "more is cropped away";
            }
        }

    // The writing begins at 50 within the signature. At x = -40 it starts at 10 and is fully
    // visible; at x = -70 it starts at -20 and is partly cut off. Only the second case needs a
    // question.
    for (const int x : {-40, -70}) { // an empty margin may lie beyond the edge, but not the writing
        ASSERT_TRUE(OpenPicture(view, {Path("sheet.png")}));
        TPXBitmap signature(100, 80, clWhite);
        signature.FillRect(50, 20, 80, 22, clBlue);
        view.LayersAdd(signature, x, 10);
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes, QString("margin%1.psd").arg(x)), x == -40 ? 0 : 1);
    }
}

TEST_F(FileCommands, KeepingLayersTurnsTextsIntoPicturesOnlyWhenTheUserKnows) {
    Shell("convert -size 200x100 gradient:red-lime scan.png");
    for (const bool hasText : {true, false}) {
        Shell("rm -f a.psd");
        ASSERT_TRUE(OpenPicture(view, {Path("scan.png")}));
        TPXBitmap picture(40, 20, clBlue);
        view.LayersAdd(picture, 10, 10);
        const auto write = [&] {
            view.LayersAdd(QString("Smith"), 12, clBlack, "Arial", TFontStyles(), 100, 10);
        };
        if (hasText)
            write();
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes, "a.psd"), 1);
        EXPECT_EQ(LastQuestion.contains("can't be edited again"), hasText);
        write();
        // If the first save had a text, the user already knows that texts become pictures, and
        // another one brings no question. Otherwise this is the first text, and the question has
        // to come with that warning.
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Yes), hasText ? 0 : 1);
        EXPECT_TRUE(LastQuestion.contains("can't be edited again"));
    }
}

TEST_F(FileCommands, PastedPicturesHideWhatIsBelowTheirOpaqueParts) {
    WritePdf("deed.pdf", {"Smith", "Jones"});
    Shell("cp " + TestData("pdf/form.pdf") + " .");
    TPXPdfViewer& document = view.PdfViewer();
    document.SetEnabled(true);
    const auto paste = [&](QSize size, QColor paper, const std::function<void(QPainter&)>& draw, QPoint at) {
        QImage picture(size, QImage::Format_ARGB32);
        picture.fill(paper);
        QPainter painter(&picture);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(Qt::blue, 3));
        painter.setBrush(Qt::blue);
        draw(painter);
        // The painter must have finished before the picture is handed to the clipboard.
        painter.end();
        QApplication::clipboard()->setImage(picture);
        EXPECT_TRUE(document.PasteFromClipboard(at.x(), at.y()));
    };
    const auto saveAs = [&](const QString& name, QMessageBox::StandardButton answer) {
        const hand::TInDialog<QMessageBox> user([=](QMessageBox& box) { box.button(answer)->click(); });
        Choose(For<TPixolanViewPromptToSave>(view), Path(name));
        return user.Count;
    };
    const auto roundBar = [](QPainter& painter) { painter.drawRoundedRect(2, 2, 295, 145, 30, 30); };
    const auto signature = [](QPainter& painter) {
        // Draws a zigzag across the picture in steps of 20, from top to bottom and back. Its thin
        // lines leave most of the ground free, unlike the filled bar.
        for (int x = 0; x < 290; x += 20)
            painter.drawLine(x, 145 * (x / 20 % 2), x + 20, 145 * (x / 20 % 2 == 0));
    };
    // The bar has transparent corners but hides the text below its filled part. Thin lines on a
    // transparent ground don't hide it. On white paper the place decides: over an empty part of
    // the form nothing is hidden, over a text it is.
    const struct {
        const char* File;
        QSize Size;
        QColor Paper;
        std::function<void(QPainter&)> Drawing;
        QPoint Place;
        bool Hides;
    } cases[] = {
        {"deed.pdf", {300, 150}, Qt::transparent, roundBar, {0, 0}, true},
        {"deed.pdf", {300, 150}, Qt::transparent, signature, {0, 0}, false},
        {"form.pdf", {80, 60}, Qt::white, signature, {110, 70}, false},
        {"form.pdf", {80, 60}, Qt::white, signature, {10, 70}, true}, // over the text of a field
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        ASSERT_TRUE(OpenPicture(view, {Path(each.File)}));
        paste(each.Size, each.Paper, each.Drawing, each.Place);
        // With the answer Cancel, a picture that hides something leaves no file. One that hides
        // nothing is saved without a question, so the file is removed before the next case.
        EXPECT_EQ(saveAs("new.pdf", QMessageBox::Cancel), int(each.Hides));
        Shell("rm -f new.pdf");
    }

    // What another session has left below a picture goes, too, when the file is to hide it for good.
    ASSERT_TRUE(OpenPicture(view, {Path("deed.pdf")}));
    paste({300, 150}, Qt::transparent, roundBar, {0, 0});
    EXPECT_EQ(saveAs("kept.pdf", QMessageBox::Yes), 1);
    // kept.pdf still has "Smith" below the picture from the first session. Opened anew, it has no
    // change at all, yet saving it has to bring the question, and Save has to remove the text.
    ASSERT_TRUE(OpenPicture(view, {Path("kept.pdf")}));
    EXPECT_EQ(saveAs("sent.pdf", QMessageBox::Save), 1);
    EXPECT_EQ(Shell("pdftotext sent.pdf - | xargs"), "Jones");
    ASSERT_TRUE(OpenPicture(view, {Path("kept.pdf")}));
    document.SetPageIndex(1);
    paste({300, 150}, Qt::transparent, roundBar, {0, 0});
    {
        const hand::TInDialog<QMessageBox> user(
            [](QMessageBox& box) { box.button(QMessageBox::Save)->click(); });
        // This time the file is saved under its own name. Both the text covered in this session
        // and the one covered before it have to go.
        Choose(For<TPixolanViewSave>(view), {});
        EXPECT_EQ(user.Count, 1);
    }
    EXPECT_EQ(Shell("pdftotext kept.pdf - | xargs"), "");
}

TEST_F(FileCommands, FilledFiguresOfOtherProgramsHideWhatIsBelow) {
    view.PdfViewer().SetEnabled(true);
    for (const bool isFilled : {true, false}) {
        QFile file(Path("deed.pdf"));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        // Writes a small document by hand, with a square over the text "Smith". The square is
        // either filled, with `f`, or only framed, with `S`. Both letters take one byte, so the
        // stated length of 14 holds for either one. A filled square hides the name and needs the
        // question; a frame doesn't.
        file.write(R"(%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[5 0 R]
/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>> endobj
4 0 obj <</Length 34>> stream
BT /F 20 Tf 20 50 Td (Smith) Tj ET
endstream endobj
5 0 obj <</Type/Annot/Subtype/Square/Rect[10 40 90 70]/F 4/AP<</N 6 0 R>>)" +
                   QByteArray(isFilled ? "/IC[0 0 0]" : "") + R"(>> endobj
6 0 obj <</Type/XObject/Subtype/Form/BBox[0 0 80 30]/Length 14>> stream
0 0 80 30 re )" + (isFilled ? "f" : "S") +
                   R"(
endstream endobj
trailer <</Root 1 0 R>>)");
        file.close();
        ASSERT_TRUE(OpenPicture(view, {Path("deed.pdf")}));
        const QString name = isFilled ? "filled.pdf" : "frame.pdf";
        EXPECT_EQ(QuestionsOnSaving(QMessageBox::Save, name), isFilled);
        EXPECT_EQ(Shell("pdftotext " + name + " - | xargs"), isFilled ? "" : "Smith");
    }
}

// A stamp on one page of an atlas mustn't delay the question until all maps have been read.
TEST_F(FileCommands, OnlyPagesWithNotesAreSearchedForHiddenParts) {
    QByteArray numbers, pages;
    // The pages are the objects 10 to 109, which leaves 1 to 4 for the catalog, the page list, the
    // shared map and the stamp. Only the first page refers to the stamp.
    for (int i = 10; i < 110; ++i) {
        const QByteArray number = QByteArray::number(i);
        numbers += number + " 0 R ";
        pages += number + " 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 3 0 R" +
                 (i == 10 ? "/Annots[4 0 R]" : "") + ">> endobj\n";
    }
    // 50,000 lines make 700,000 bytes, and all 100 pages share them. Reading every page would mean
    // 5 million lines to draw. The lines stay between 0,0 and 9,9, so the stamp at 90,40 hides
    // nothing.
    const QByteArray map = QByteArray("0 0 m 9 9 l S\n").repeated(50'000);
    QFile file(Path("atlas.pdf"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(
        "%PDF-1.4\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n2 0 obj <</Type/Pages/Count 100/Kids[" +
        numbers + "]>> endobj\n" + pages + "3 0 obj <</Length " + QByteArray::number(map.size()) +
        ">> stream\n" + map +
        "endstream endobj\n4 0 obj <</Type/Annot/Subtype/Stamp/Rect[90 40 99 70]/F 4>> endobj\n"
        "trailer <</Root 1 0 R>>");
    file.close();
    view.PdfViewer().SetEnabled(true);
    ASSERT_TRUE(OpenPicture(view, {Path("atlas.pdf")}));
    QElapsedTimer time;
    time.start();
    EXPECT_FALSE(view.PdfViewer().HidesPartOfPages(/*sinceSaved=*/false));
    EXPECT_LT(time.elapsed(), 5000);
}

TEST_F(FileCommands, WhatWasCutOutBecomesWhiteOnlyWhenTheUserAgrees) {
    Shell("convert -size 64x32 xc:red -fill lime -draw 'rectangle 32,0 63,31' -quality 95 photo.jpg");
    const QByteArray photo = Bytes("photo.jpg");
    const auto openAndCutOut = [&] {
        ASSERT_TRUE(OpenPicture(view, {Path("photo.jpg")}));
        // Makes the green right half transparent, which a JPEG file can't store. At 60,9 the
        // picture is then empty and at 9,9 it is still opaque.
        view.Proc().CastAlpha(50, 9, 0, 40);
    };
    openAndCutOut();
    EXPECT_EQ(SaveAndAnswer(QMessageBox::Cancel, {}), 0);
    EXPECT_TRUE(view.Modified());
    EXPECT_EQ(SaveAndAnswer(QMessageBox::No, "cut.png"), 1);
    EXPECT_FALSE(view.Modified());
    EXPECT_EQ(Bytes("photo.jpg"), photo);
    EXPECT_EQ(Shell("convert cut.png -format '%[fx:p{9,9}.a] %[fx:p{60,9}.a]' info:"), "1 0");

    openAndCutOut();
    EXPECT_EQ(SaveAndAnswer(QMessageBox::Yes, {}), 0);
    EXPECT_EQ(Shell("convert photo.jpg -format '%[hex:p{60,9}]' info:"), "FFFFFF");
    view.SetModified(true);
    EXPECT_EQ(Choose(For<TPixolanViewLayersSave>(view), {}), 0) << "asked once";
    EXPECT_FALSE(view.Modified());
    view.LayersAdd(pxlkShape);
    // The consent to the white ground doesn't extend to layers that are added later. They bring a
    // question of their own.
    EXPECT_EQ(SaveAndAnswer(QMessageBox::Cancel, {}), 0) << "layers are another matter";
}

TEST_F(FileCommands, AShadowGetsAWhiteGroundOnlyWhenTheUserAgrees) {
    Shell("convert -size 60x60 xc:none -fill red -draw 'circle 30,30 30,12' logo.png; convert logo.png "
          "logo.gif");
    const QByteArray logo = Bytes("logo.gif");
    ASSERT_TRUE(OpenPicture(view, {Path("logo.png")}));
    {
        // Rejects any question that comes up, and the count shows that none did. A GIF file has no
        // half transparent pixels, but the smooth edge of a circle isn't worth asking about.
        const hand::TInDialog<QMessageBox> user([](QMessageBox& box) { box.reject(); });
        EXPECT_EQ(Choose(For<TPixolanViewLayersPromptToSave>(view), Path("smooth.gif")), 1);
        EXPECT_EQ(user.Count, 0) << "smooth edges are no loss";
        EXPECT_FALSE(view.Modified());
    }
    // The user is also asked if only the layer's opacity makes the picture translucent.
    view.GetLayer(0).SetOpacity(0.5);
    EXPECT_EQ(SaveAndAnswer(QMessageBox::Cancel, {}), 0);
    EXPECT_TRUE(view.Modified());

    const auto openAndAddShadow = [&] {
        ASSERT_TRUE(OpenPicture(view, {Path("logo.gif")}));
        view.Proc().AddSoftShadow(5, 4, 4);
    };
    openAndAddShadow();
    EXPECT_EQ(SaveAndAnswer(QMessageBox::No, "shadow.png"), 1);
    EXPECT_EQ(Bytes("logo.gif"), logo);
    // Counts the different levels of transparency. More than 50 show that the soft shadow was
    // stored and not reduced to fully visible or invisible pixels.
    EXPECT_GT(Shell("convert shadow.png -alpha extract -format %k info:").toInt(), 50);

    // Some options of a file format can't keep translucent parts either.
    Shell("convert -size 60x60 gradient:red-blue -rotate 90 gradient:lime -compose screen -composite -alpha "
          "set -channel A "
          "-evaluate multiply 0.5 colors.png");
    ASSERT_TRUE(OpenPicture(view, {Path("colors.png")}));
    // Answers by closing the box, so a name for which a question comes isn't written. A count of 0
    // also means that the file was saved.
    const auto countQuestions = [&](const QString& name) {
        const hand::TInDialog<QMessageBox> user([](QMessageBox& box) { box.reject(); });
        Choose(For<TPixolanViewLayersPromptToSave>(view), Path(name));
        return user.Count;
    };
    // TIFF can store transparency, but not with each of its options. The cases are JPEG
    // compression, a fax compression that doesn't apply to colours, two colours, and a PNG picture
    // with a limited palette.
    view.IO().Params().TIFF_Compression = ioTIFF_JPEG;
    EXPECT_EQ(countQuestions("as jpeg.tif"), 1);
    view.IO().Params().TIFF_Compression = ioTIFF_G4FAX; // isn't used for colours
    EXPECT_EQ(countQuestions("full.tif"), 0);
    EXPECT_NEAR(Shell("convert full.tif -format '%[fx:p{9,9}.a]' info:").toDouble(), 0.5, 0.01);
    view.IO().Params().TIFF_Compression = ioTIFF_LZW;
    view.IO().Params().AskForDepth(1, 1);
    EXPECT_EQ(countQuestions("two colors.tif"), 1);
    view.IO().Params().AskForDepth(8, 1);
    EXPECT_TRUE(LosesTranslucentParts("few colors.png", view.IO()));
    EXPECT_EQ(countQuestions("few colors.png"), 1);

    openAndAddShadow();
    EXPECT_EQ(SaveAndAnswer(QMessageBox::Yes, {}), 0);
    EXPECT_NE(Bytes("logo.gif"), logo);
    view.SetModified(true);
    EXPECT_EQ(Choose(For<TPixolanViewLayersSave>(view), {}), 0) << "asked once";
    EXPECT_FALSE(view.Modified());
}

TEST_F(FileCommands, AFaxStaysOneWhenASpotIsWipedOff) {
    Shell("convert -size 64x32 xc:black xc:black -monochrome -compress group4 fax.tif");
    ASSERT_TRUE(OpenPicture(view, {Path("fax.tif"), 0}));
    view.Select(8, 8, 24, 24);
    // Cutting out leaves a hole, and the eraser does the same on the other page. A fax has no
    // transparency, so the user is asked, and the holes become white without turning the page into
    // a colour picture.
    For<TPixolanViewCutToClipboard>(view).Execute();
    EXPECT_EQ(SaveAndAnswer(QMessageBox::Yes, {}), 0);

    ASSERT_TRUE(OpenPicture(view, {Path("fax.tif"), 1}));
    view.BrushTool().SetBrushFill(pxbfEraser);
    view.BrushTool().StartPainting(16, 16);
    view.BrushTool().EndPainting();
    EXPECT_EQ(SaveAndAnswer(QMessageBox::Yes, {}), 0);
    EXPECT_EQ(Shell("convert fax.tif -format '%z %C %[hex:p{16,16}] %[hex:p{60,16}] ' info:"),
              "1 Group4 FFFFFF 000000 1 Group4 FFFFFF 000000");

    // The compression also stays if the page has had colours only for a while.
    ASSERT_TRUE(OpenPicture(view, {Path("fax.tif"), 0}));
    TPXBitmap stamp(8, 8, px24RGB, clRed);
    const int layer = view.LayersAdd(stamp, 2, 2);
    // The red stamp can't be stored with one bit, so this page has to give up the fax compression.
    // The other page keeps its own. When the stamp is gone, the page must return to it.
    EXPECT_EQ(SaveAndAnswer(QMessageBox::Yes, {}), 0);
    EXPECT_EQ(Shell("identify -format '%C ' fax.tif"), "LZW Group4");
    view.LayersRemove(layer);
    EXPECT_EQ(Choose(save, {}), 0);
    EXPECT_EQ(Shell("identify -format '%C ' fax.tif"), "Group4 Group4");
}

TEST_F(FileCommands, APhotographBecomesASmallIconOnlyWhenTheUserAgrees) {
    Shell("convert -size 400x300 xc:red photo.png");
    const auto saveAs = [&](const QString& name, QMessageBox::StandardButton button) {
        const hand::TInDialog<QMessageBox> user([=](QMessageBox& box) { box.button(button)->click(); });
        Choose(For<TPixolanViewLayersPromptToSave>(view), Path(name));
        return user.Count;
    };
    ASSERT_TRUE(OpenPicture(view, {Path("photo.png")}));
    EXPECT_EQ(saveAs("photo.wbmp", QMessageBox::Cancel), 1);
    EXPECT_EQ(saveAs("photo.ico", QMessageBox::Cancel), 1);
    EXPECT_FALSE(QFile::exists(Path("photo.ico")));
    EXPECT_EQ(saveAs("photo.ico", QMessageBox::Yes), 1);
    // An icon holds at most 256 pixels in each direction, so 400 x 300 becomes 256 x 192.
    EXPECT_EQ(Shell("identify -format %wx%h photo.ico"), "256x192");
    view.SetModified(true);
    EXPECT_EQ(Choose(For<TPixolanViewLayersSave>(view), {}), 0) << "asked once";

    ASSERT_TRUE(OpenPicture(view, {Path("photo.png")}));
    view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clBlue, 1, clBlue);
    const hand::TInDialog<QMessageBox> careful([](QMessageBox& box) {
        EXPECT_TRUE(box.text().contains("of that size")) << "not only that it has layers";
    });
    Choose(For<TPixolanViewLayersPromptToSave>(view), Path("drawn.ico"));
    EXPECT_EQ(careful.Count, 1);

    ASSERT_TRUE(OpenPicture(view, {Path("photo.png")}));
    // The user has chosen a size here, so a smaller picture is no surprise and needs no question.
    // Below, the choice is cleared, and a picture of 64 x 48 fits as it is.
    view.IO().Params().ICO_Sizes[0] = {32, 24};
    EXPECT_EQ(saveAs("small.ico", QMessageBox::Cancel), 0) << "that is what was chosen";
    view.Proc().Resample(64, 48, rfLinear);
    view.IO().Params().ICO_Sizes[0] = {};
    EXPECT_EQ(saveAs("tiny.ico", QMessageBox::Cancel), 0);
    EXPECT_EQ(saveAs("tiny.wbmp", QMessageBox::Cancel), 0);
    EXPECT_EQ(Shell("identify -format '%wx%h ' small.ico tiny.ico"), "32x24 64x48");
}

TEST_F(FileCommands, WhatHas16BitsInTheWindowKeepsThemUnderANewName) {
    Shell("convert -size 32x32 gradient:red-blue -depth 16 deep.tif; convert deep.tif deep.png");
    view.IO().SetNativePixelFormat(true);
    for (const QString from : {"deep.tif", "deep.png"})
        for (const QString to : {"copy.tif", "copy.png", "copy.ppm"})
            for (const bool isEdited : {false, true}) {
                ASSERT_TRUE(OpenPicture(view, {Path(from)}));
                if (isEdited)
                    For<TPixolanViewNegative>(view).trigger();
                EXPECT_EQ(Choose(For<TPixolanViewPromptToSave>(view), Path(to)), 1);
                EXPECT_EQ(Shell("identify -format %z " + to), "16") << qPrintable(from + to) << isEdited;
                Shell("rm " + to);
            }
    // The picture in the window has only 8 bits of transparency, which suffice for the second file.
    for (const auto& [alpha, dialogs] : {std::pair(32767, 1), {32896, 0}}) {
        Shell(QString("convert deep.tif -alpha set -channel A -evaluate set %1 PNG64:deep.png").arg(alpha));
        ASSERT_TRUE(OpenPicture(view, {Path("deep.png")}));
        view.Proc().Flip(fdHorizontal);
        EXPECT_EQ(Choose(save, {}), dialogs) << alpha;
    }
}

TEST_F(FileCommands, AJpegKeepsTheFinenessOfItsColors) {
    // The sampling before and after saving. The first three stay as they are. 1x2 isn't kept but
    // becomes 1x1, which is finer, so no colour detail is given up.
    const std::pair<const char*, const char*> cases[] = {
        {"1x1", "1x1"}, {"2x1", "2x1"}, {"2x2", "2x2"}, {"1x2", "1x1"}};
    for (const auto& [before, after] : cases) {
        Shell(QString("convert -size 32x32 plasma: -quality 95 -sampling-factor %1 photo.jpg").arg(before));
        OpenAndChange("photo.jpg");
        EXPECT_EQ(Choose(save, {}), 0);
        EXPECT_EQ(Shell("identify -format '%Q %[jpeg:sampling-factor]' photo.jpg"),
                  QString("95 %1,1x1,1x1").arg(after));
    }
    // A photograph from an archive keeps its quality as well.
    Shell("convert -size 32x32 plasma: -quality 95 photo.jpg; tar cf album.tar photo.jpg");
    // The archive is opened once through the path of the picture in it and once as a whole. The
    // copy takes the quality of 95 either way.
    for (const char* name : {"album.tar/photo.jpg", "album.tar"}) {
        ASSERT_TRUE(OpenPicture(view, {Path(name)}));
        QFile::remove(Path("copy.jpg"));
        EXPECT_EQ(Choose(For<TPixolanViewLayersPromptToSave>(view), Path("copy.jpg")), 1);
        EXPECT_EQ(Shell("identify -format %Q copy.jpg"), "95") << name;
    }
    // The first file stores its colours as RGB, and tiffcp makes a second one with coarser
    // colours. Each must keep its way when it is saved.
    Shell("convert -size 32x32 plasma: -compress jpeg fine.tif; tiffcp -c jpeg fine.tif coarse.tif");
    for (const auto& [name, colors] :
         {std::pair{"fine.tif", "RGB color"}, {"coarse.tif", "Subsampling: 2, 2"}}) {
        OpenAndChange(name);
        EXPECT_EQ(Choose(save, {}), 0);
        EXPECT_TRUE(Shell(QString("tiffinfo ") + name).contains(colors)) << name;
    }
}

TEST_F(FileCommands, APageThatCannotBeReplacedGetsAnotherFile) {
    WritePages("pages.tif", 4, 16);
    const QByteArray old = Bytes("pages.tif");
    OpenAndChange("pages.tif::2");
    {
        const TFullDisk full(100);
        EXPECT_EQ(Choose(save, {}), 1);
    }
    // An open dialog whose file wasn't loaded may leave this index behind.
    view.IO().Params().SetImageIndex(0);
    EXPECT_EQ(Choose(save, {}), 1);
    EXPECT_EQ(Bytes("pages.tif"), old);
    ExpectUnsaved();
}

TEST_F(FileCommands, AnUndoStepDoesNotFollowToAnotherPage) {
    WritePages("pages.tif", 2, 16);
    OpenAndChange("pages.tif");
    // The undo step belongs to the first page. Applied to the second one, it would put the picture
    // of the first page there.
    For<TPixolanViewSeekNext>(view).trigger();
    EXPECT_EQ(view.IO().Params().ImageIndex(), 1);
    EXPECT_FALSE(view.Proc().CanUndo());
}

TEST_F(FileCommands, APageThatWasSavedAloneHasNoOthersBesideIt) {
    WritePages("pages.tif", 3, 16);
    for (const char* name : {"page.png", "page.tif"}) {
        ASSERT_TRUE(OpenPicture(view, {Path("pages.tif::1")}));
        EXPECT_TRUE(IsEnabled(For<TPixolanViewSeekNext>(view)));
        ASSERT_TRUE(SavePicture(view, Path(name)));
        // Checked for TIFF as well, where the new file could have more pages but holds just this
        // one. The index has to return to 0, as 1 no longer exists.
        EXPECT_FALSE(IsEnabled(For<TPixolanViewSeekNext>(view))) << name;
        EXPECT_EQ(view.IO().Params().ImageIndex(), 0) << name;
    }
}

TEST_F(FileCommands, ASaveInTheBackgroundAnswersForItselfAlone) {
    Shell("convert -size 30x20 xc:red photo.bmp");
    OpenAndChange("photo.bmp");
    view.IO().AsyncMode = true;
    // Holds the background work back, so both saves and the later change are in place before
    // anything is written. The second save fails because its folder doesn't exist.
    view.IO().SuspendThreads();
    save.Execute();
    view.IO().SaveToFile(Path("no/folder.bmp"), 0);
    view.Proc().Negative();
    view.IO().ResumeThreads();
    // The command gets its file name although another save fails. The file holds the picture as it
    // was when Save was run, red inverted to 00FFFF. The inversion after that isn't in the file,
    // so the view stays modified.
    EXPECT_TRUE(WaitUntil([&] { return !save.Filename().isEmpty(); }));
    EXPECT_EQ(Shell("convert photo.bmp -format '%[hex:p{0,0}]' info:"), "00FFFF");
    EXPECT_TRUE(view.Modified());
}

TEST_F(FileCommands, WhatIsSavedDoesNotDependOnTheSelectedLayer) {
    Shell("convert -size 30x20 xc:red photo.bmp");
    OpenAndChange("photo.bmp");
    view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clBlue, 1, clBlue);
    TPXBitmap sticker(4, 4, px24RGB, clLime);
    view.LayersAdd(sticker, 20, 10);
    for (int layer = 0; layer < 3; ++layer) {
        SCOPED_TRACE(layer);
        const QString copy = QString("copy%1.png").arg(layer);
        // Makes each of the three layers the current one in turn. The file must hold all of them
        // merged every time, which the three pixels show: one of the photograph, one of the
        // rectangle and one of the sticker.
        view.SetLayersCurrentEx(layer, true, true, true);
        view.SetModified(true);
        EXPECT_EQ(Choose(save, {}), 0);
        EXPECT_FALSE(view.Modified());
        Choose(For<TPixolanViewPromptToSave>(view), Path(copy));
        for (const QString& name : {QString("photo.bmp"), copy})
            EXPECT_EQ(Shell("convert " + name +
                            " -alpha off -format '%wx%h %[hex:p{0,0}] %[hex:p{5,5}] %[hex:p{22,12}]' info:"),
                      "30x20 00FFFF 0000FF 00FF00");
        // Saving the copy may have changed the document's name, so the next round starts from
        // photo.bmp again.
        view.IO().Params().Filename = Path("photo.bmp");
    }

    const QByteArray photo = Bytes("photo.bmp");
    // Now copy.png is the document. The next save has to go there and leave photo.bmp alone.
    SaveMergedAs("copy.png");
    view.SetModified(true);
    EXPECT_EQ(Choose(For<TPixolanViewLayersSave>(view), {}), 0);
    EXPECT_EQ(Bytes("photo.bmp"), photo);
}

TEST_F(FileCommands, APictureChosenForALayerCanBeUndone) {
    Shell("convert -size 30x20 xc:red good.png; echo broken > broken.png");
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByUser});
    TPXBitmap sticker(4, 4, px24RGB, clBlue);
    view.LayersAdd(sticker, 2, 2);
    auto& choose = For<TPXImageLayerExecuteOpenDialog>(view);
    // In the second round the layer has been given other proportions first. A failed attempt must
    // leave no undo step and no change in size.
    for (const int height : {4, 40}) {
        if (height == 40)
            view.GetLayer(1).SetBounds(2, 2, 60, height);
        TPXLayer& layer = view.GetLayer(1);
        const int width = layer.Width();
        Choose(choose, Path("broken.png"));
        EXPECT_EQ(Complaints().size(), 1);
        EXPECT_FALSE(view.Proc().CanUndo());
        EXPECT_EQ(layer.Height(), height);
        Choose(choose, Path("good.png"));
        EXPECT_EQ(layer.Bitmap()->Width(), 30);
        // The new picture is 30 x 20, and the layer has to take over its proportions of 3 to 2.
        // The undo brings back both the old picture and the old bounds.
        EXPECT_EQ(layer.Width() * 2, layer.Height() * 3);
        view.Proc().Undo();
        EXPECT_EQ(view.GetLayer(1).Bitmap()->Width(), 4);
        EXPECT_EQ(view.GetLayer(1).Width(), width);
        EXPECT_EQ(view.GetLayer(1).Height(), height);
    }
    // A handler of the undo step may remove the layer.
    view.SetOnSaveUndo([&](auto&&...) {
        if (view.LayersCount() > 1)
            view.LayersRemoveEx(1, false, false, false, true);
    });
    Choose(choose, Path("good.png"));
    EXPECT_EQ(view.LayersCount(), 1);
}

TEST_F(FileCommands, APictureThatCannotBeReadMakesNoLayerAndIsTold) {
    Shell("echo broken > broken.png");
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoPromptForImage});
    auto& add = For<TPixolanViewImageLayersAdd>(view);
    for (const bool byDialog : {false, true}) {
        // The layer can be added directly or through its dialog. Both ways have to give exactly
        // one message and leave only the layer that was there before.
        add.UseNewLayerDialog = byDialog;
        const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
            dialog.findChild<QLineEdit*>("fileNameEdit")->setText(Path("broken.png"));
            static_cast<QDialog&>(dialog).accept();
        });
        add.trigger();
        EXPECT_EQ(Complaints().size(), 1) << byDialog;
        EXPECT_EQ(view.LayersCount(), 1);
    }
}

TEST_F(FileCommands, TheMouseTellsWhetherTheProgramOrTheUserIsAwaited) {
    TPixolanView view;
    ShowPicture(view);
    const hand::TInDialog<QMessageBox> user([](QMessageBox& question) {
        EXPECT_EQ(ScreenCursor(), crDefault);
        question.accept();
    });
    const auto seesHourglass = [&](const std::function<bool()>& work) {
        TCursor seen = crDefault;
        // The first call of the progress handler opens a question, during which the mouse must
        // have its normal shape, as the user is awaited. When the box is closed, the hourglass has
        // to be back, and after the work it must be gone.
        view.IO().OnProgress = [&](void*, int) {
            if (seen == crDefault)
                ShowMessageBox(nullptr, QMessageBox::Question, "", "Go on?");
            seen = ScreenCursor();
        };
        return work() && seen == crHourGlass && ScreenCursor() == crDefault;
    };
    EXPECT_TRUE(seesHourglass([&] { return SavePicture(view, Path("a.png")); }));
    EXPECT_TRUE(seesHourglass([&] { return OpenPicture(view, {Path("a.png")}); }));
    EXPECT_GT(user.Count, 0);
}

TEST_F(FileCommands, OnlyASaveThatSucceededCounts) {
    Shell("convert -size 200x200 plasma: -depth 8 photo.bmp");
    for (const bool async : {false, true}) {
        SCOPED_TRACE(async);
        // A new command for each round, since its file name must be empty until this round's save
        // succeeds.
        auto& command = For<TPixolanViewSave>(view);
        const QByteArray old = Bytes("photo.bmp");
        view.IO().AsyncMode = false;
        OpenAndChange("photo.bmp");
        view.IO().AsyncMode = async;
        {
            // The picture has 200 * 200 pixels of 3 bytes, 120,000 bytes in all, so the writing
            // fails midway. The old file must still be complete after that, and the next attempt,
            // with room, must succeed.
            const TFullDisk full(65536);
            command.Execute();
            EXPECT_EQ(NextComplaints(), QStringList{"Unable to save to " + Path("photo.bmp") +
                                                    "\n\nThere is no room left, or the device has failed"});
        }
        EXPECT_EQ(Bytes("photo.bmp"), old);
        ExpectUnsaved();
        command.Execute();
        EXPECT_TRUE(WaitUntil([&] { return !command.Filename().isEmpty(); }));
        EXPECT_NE(Bytes("photo.bmp"), old);
        EXPECT_FALSE(view.Modified());
    }
}

TEST_F(FileCommands, OpeningEndsTheUndoStepsOnlyWhenAPictureCame) {
    Shell("convert -size 30x20 xc:red good0.tif; cp good0.tif good1.tif; echo broken > broken.tif");
    for (const bool async : {false, true}) {
        SCOPED_TRACE(async);
        // Each round has a file of its own. With the same name twice, the wait below would be over
        // at once in the second round.
        const QString good = Path(QString("good%1.tif").arg(async));
        view.SetAsyncLoading(async);
        view.Proc().Negative();
        Choose(open, Path("broken.tif"));
        EXPECT_EQ(NextComplaints().size(), 1);
        EXPECT_TRUE(view.Proc().CanUndo());
        Choose(open, good);
        EXPECT_TRUE(WaitUntil([&] { return open.Filename() == good; }));
        EXPECT_FALSE(view.Proc().CanUndo());
        EXPECT_EQ(view.PXBitmap_Width(), 30);
        EXPECT_FALSE(view.Modified());
        EXPECT_EQ(view.IO().Params().Filename, good);
    }
}

TEST_F(FileCommands, WhatAHandlerChangesWhenAPictureHasComeCounts) {
    Shell("convert -size 30x20 xc:red photo.png");
    // The handler changes the picture while it is being opened. The end of the loading must not
    // reset the view to unmodified, or this change would be lost unnoticed.
    view.OnLayerNotify = [](TPixolanView& changed, int, TPXLayerEvent event) {
        if (event == pxlAction)
            changed.Proc().Negative();
    };
    Choose(open, Path("photo.png"));
    EXPECT_TRUE(view.Modified());
}

TEST_F(FileCommands, AFileTakesThePlaceOfAllThatTheOneBeforeHadLeft) {
    Shell("convert -size 30x20 xc:red a.png; convert -size 20x10 xc:blue b.png");
    const auto words = [&] { view.LayersAdd("Words", 9, clBlack, "Arial", TFontStyles{}, 1, 1); };
    const auto sticker = [&] {
        TPXBitmap picture(4, 4, px24RGB, clLime);
        view.LayersAdd(picture, 2, 2);
    };
    // What may be left of the picture before: a text, a pasted layer, a mirrored or moved layer,
    // and a view whose lowest layer was removed. None of it may affect the file opened next.
    const std::function<void()> changes[] = {words, sticker, [&] { view.GetLayer(0).SetFlip(fdHorizontal); },
                                             [&] { view.GetLayer(0).SetPosX(-9); },
                                             [&] {
                                                 sticker();
                                                 view.LayersRemove(0);
                                             }};
    for (const auto& change : changes)
        for (const bool asLayers : {false, true}) {
            Choose(open, Path("a.png"));
            change();
            const QByteArray old = Bytes("a.png");
            if (asLayers)
                Choose(For<TPixolanViewLayersPromptToOpen>(view), Path("b.png"));
            else
                Choose(open, Path("b.png"));
            ASSERT_EQ(view.LayersCount(), 1);
            const TPXLayer& picture = view.GetLayer(0);
            EXPECT_TRUE(picture.PosX() == 0 && picture.Flip() == fdNone && picture.Locked());
            EXPECT_EQ(view.IO().Params().Filename, Path("b.png"));
            EXPECT_FALSE(view.Modified() || view.Proc().CanUndo());
            view.Proc().Negative();
            EXPECT_EQ(Choose(save, {}), 0);
            // Blue inverted is FFFF00. The save goes to b.png, at its full size, while a.png keeps
            // its bytes. After that b.png is made anew, as the next round needs it in blue.
            EXPECT_EQ(Shell("convert b.png -format '%wx%h %[hex:p{1,1}]' info:"), "20x10 FFFF00");
            EXPECT_EQ(Bytes("a.png"), old);
            Shell("convert -size 20x10 xc:blue b.png");
        }
}

TEST_F(FileCommands, WhatIsBeingTypedIsSaved) {
    const int index = view.LayersAdd("Old", 30, clBlack, "Arial", TFontStyles{}, 40, 40);
    // Gives the view a document without writing one, so the first save has a name to start from.
    view.IO().Params().Filename = Path("typed.png");
    for (const QString name : {"typed.png", "typed.qzn"}) {
        if (name.endsWith("png"))
            SaveMergedAs(name);
        else
            Choose(For<TPixolanViewLayersPromptToSave>(view), Path(name));
        const QByteArray before = Bytes(name);
        view.LayersActivateTextEditor(index);
        auto* editor = qobject_cast<QTextEdit*>(view.LayersTextEditor());
        ASSERT_TRUE(editor);
        // The text is still in the editor and not yet in the layer. Saving has to take it over
        // first, for the merged picture as well as for the file with layers. The two words differ,
        // so the second file changes as well.
        editor->setPlainText(name.endsWith("png") ? "Hi" : "No");
        EXPECT_TRUE(SavePicture(view, Path(name)));
        EXPECT_TRUE(Bytes(name) != before) << qPrintable(name);
        EXPECT_FALSE(view.Modified());
    }
}

TEST_F(FileCommands, TheOptionsShowAllLayersAsTheyAreSaved) {
    TPXBitmap sticker(4, 4, px24RGB, clLime);
    view.LayersAdd(sticker, 2, 2);
    const hand::TInDialog<TfIOPreviews> options([](TfIOPreviews& form) {
        // The options dialog must show the merged picture in its full size of 120 x 80 and not
        // just the selected layer. The pixel at 3,3 is in the sticker, whose green is 255.
        EXPECT_TRUE(form.qznSource->PXBitmap()->IsSize(120, 80));
        EXPECT_EQ(form.qznSource->PXBitmap()->Pixels(3, 3).g, 255);
        // Sets a quality that is unlikely to be there by chance, to show that the options chosen
        // in the form reach the saved file.
        form.findChild<QSpinBox*>("edtJPEGQuality")->setValue(31);
        form.accept();
    });
    const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
        dialog.findChild<QLineEdit*>("fileNameEdit")->setText(Path("merged.jpg"));
        dialog.findChild<QPushButton*>("AdvancedButton")->click();
        static_cast<QDialog&>(dialog).accept();
    });
    For<TPixolanViewPromptToSave>(view).Execute();
    EXPECT_EQ(options.Count, 1);
    EXPECT_EQ(Shell("identify -format '%wx%h %Q' merged.jpg"), "120x80 31");
}

// Merging uses the progress dialog that is already open.
TEST_F(FileCommands, NoOptionsAreShownWhenTheMergingForThemWasCalledOff) {
    TPXBitmap sticker(4, 4, px24RGB, clLime);
    view.LayersAdd(sticker, 2, 2);
    const hand::TInDialog<TfIOPreviews> options([](auto&&) {});
    const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
        dialog.findChild<QLineEdit*>("fileNameEdit")->setText(Path("merged.jpg"));
        QProgressDialog progress;
        progress.setWindowModality(Qt::ApplicationModal);
        // The progress dialog is already cancelled when the button is clicked. The merging that
        // starts then finds it and stops, so there is no picture for which options could be shown.
        progress.cancel();
        progress.show();
        dialog.findChild<QPushButton*>("AdvancedButton")->click();
    });
    For<TPixolanViewPromptToSave>(view).Execute();
    EXPECT_EQ(user.Count, 1);
    EXPECT_EQ(options.Count, 0);
}

TEST_F(FileCommands, ThePictureIsSavedAsItsLayerShowsIt) {
    Shell("convert -size 15x20 xc:red -size 15x20 xc:blue +append photo.png");
    for (const QString name : {"mirrored.png", "mirrored.psd"}) {
        Choose(open, Path("photo.png"));
        // The layer is only shown mirrored, and its own pixels stay as they are. The file must
        // have blue on the left, at 1,1, and red on the right, at 28,1. For the PSD file, "[0]"
        // takes the merged picture.
        view.GetLayer(0).SetFlip(fdHorizontal);
        view.GetLayer(0).SetSelected(true);
        Choose(For<TPixolanViewPromptToSave>(view), Path(name));
        EXPECT_EQ(
            Shell("convert '" + name + "[0]' -alpha off -format '%wx%h %[hex:p{1,1}] %[hex:p{28,1}]' info:"),
            "30x20 0000FF FF0000");
    }
}

TEST_F(FileCommands, ADrawingThatIsCutOffChangesNothing) {
    Shell("convert -size 30x20 xc:red photo.png; echo '<svg width=\"40\" height=\"40\"><rect width=\"9\" "
          "height=\"9\"/><circle r=\"4\"' > cut.svg");
    Choose(open, Path("photo.png"));
    // The drawing ends in the middle of an element. The user gets one message, and the picture,
    // its size and its file name have to stay.
    Choose(For<TPixolanViewLayersPromptToOpen>(view), Path("cut.svg"));
    EXPECT_EQ(Complaints().size(), 1);
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_EQ(view.PXBitmap_Width(), 30);
    EXPECT_EQ(view.IO().Params().Filename, Path("photo.png"));
}

TEST_F(FileCommands, ColorsThatAreGivenUpForOneFileStayInTheNext) {
    Shell("convert -size 30x20 xc:gray scan.tif; convert -size 30x20 xc:red PNG24:photo.png\n"
          "convert -size 30x20 xc:white -monochrome -compress group4 page.tif");
    // Sets options as the pages of the options dialog do.
    const auto saveWith = [this](const QString& name, auto choose) {
        const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
            dialog.findChild<QLineEdit*>("fileNameEdit")->setText(Path(name));
            choose(view.IO().Params());
            static_cast<QDialog&>(dialog).accept();
        });
        EXPECT_TRUE(For<TPixolanViewLayersPromptToSave>(view).Execute());
    };
    const auto inBlackAndWhite = [](TIOParams& params) { params.AskForDepth(1, 1); };
    ASSERT_TRUE(OpenPicture(view, {Path("scan.tif")}));
    saveWith("fax.tif", inBlackAndWhite);
    EXPECT_EQ(Shell("identify -format %z fax.tif"), "1");
    view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clRed, 1, clRed);
    // The copy in black and white is the document now. The red rectangle doesn't fit into one bit,
    // and the file must get its colour instead of a black spot.
    EXPECT_EQ(SaveAndAnswer(QMessageBox::Yes, {}), 0);
    SaveMergedAs("copy.png");
    for (const QString name : {"fax.tif", "copy.png"})
        EXPECT_EQ(Shell("convert " + name + " -format '%[hex:p{5,5}]' info:"), "FF0000");

    ASSERT_TRUE(OpenPicture(view, {Path("photo.png")}));
    saveWith("grey.jpg", [](TIOParams& params) {
        params.JPEG_Smooth = 50;
        params.JPEG_DCTMethod = ioJPEG_IFAST;
        params.JPEG_ColorSpace = ioJPEG_GRAYLEV;
        params.AskForDepth(8, 3);
    });
    saveWith("color.jpg", [](TIOParams&) {});
    EXPECT_EQ(Shell("identify -format '%[colorspace] ' grey.jpg color.jpg"), "Gray sRGB");
    EXPECT_EQ(view.IO().Params().JPEG_Smooth, 0) << "each photograph that is saved next would be blurred";
    EXPECT_NE(view.IO().Params().JPEG_DCTMethod, ioJPEG_IFAST);

    // The copy itself keeps the options with which it was saved.
    const auto inJpeg = [](TIOParams& params) {
        params.TIFF_Compression = ioTIFF_JPEG;
        params.AskForDepth(8, 3);
    };
    saveWith("small.tif", inJpeg);
    saveWith("exact.tif", [](TIOParams&) {});
    saveWith("own.tif", inJpeg);
    // own.tif was saved last and is the document, so Save has to use JPEG again. Red inverted
    // gives 00FFFF. The file that is opened and saved after it starts without this option.
    For<TPixolanViewNegative>(view).trigger();
    EXPECT_EQ(Choose(save, {}), 0);
    ASSERT_TRUE(OpenPicture(view, {Path("photo.png")}));
    saveWith("next.tif", [](TIOParams&) {});
    EXPECT_EQ(Shell("identify -format '%C %[hex:p{5,5}] ' small.tif exact.tif own.tif next.tif"),
              "JPEG FE0000 None FF0000 JPEG 00FFFF None FF0000");

    // A page that is opened while a copy is still being written has its own options.
    view.IO().AsyncMode = true;
    // The copy can't be written yet when the next page is opened. When its work is done, it has to
    // put options back, and it must not put them over those of the page that has come in the
    // meantime.
    view.IO().SuspendThreads();
    saveWith("late.tif", inBlackAndWhite);
    bool isOpen = false;
    OpenPicture(view, {Path("page.tif")}, [&](TPXWorkOutcome) { isOpen = true; });
    view.IO().ResumeThreads();
    ASSERT_TRUE(WaitUntil([&] { return isOpen; }));
    EXPECT_EQ(view.IO().Params().BitsPerSample, 1);
}

TEST_F(FileCommands, SavingSelectsNothing) {
    Shell("convert -size 30x20 xc:red photo.png");
    Choose(open, Path("photo.png"));
    view.LayersAdd(pxsRectangle, TRect{2, 2, 9, 9}, clBlue, 1, clBlue);
    SaveMergedAs("a.psd");
    view.IO().SaveToFile(Path("b.png"), 0);
    // Saving needs all layers merged, but the selection of the user, only layer 1, has to be the
    // same afterwards.
    EXPECT_EQ(view.LayersSelectedList(), TPXArrayOfInteger{1});
}

TEST_F(FileCommands, AnUpperLayerDoesNotTakeThePlaceOfThePhotograph) {
    Shell("convert -size 30x20 xc:red photo.bmp");
    OpenAndChange("photo.bmp");
    TPXBitmap sticker(4, 4, px24RGB, clBlue);
    view.LayersAdd(sticker, 2, 2);
    // The sticker of 4 x 4 was added last. The file must still get the whole picture of 30 x 20.
    save.Execute();
    EXPECT_EQ(Shell("identify -format %wx%h photo.bmp"), "30x20");
}

TEST_F(FileCommands, WhoDoesNotWantToLoseTheLayersIsAskedForAnotherFile) {
    view.LayersAdd(pxsRectangle, TRect{60, 20, 100, 60}, clBlue, 1, clBlue);
    QStringList names{Path("flat.png"), Path("whole.qzn")};
    const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
        dialog.findChild<QLineEdit*>("fileNameEdit")->setText(names.takeFirst());
        static_cast<QDialog&>(dialog).accept();
    });
    // Clicks what Enter would choose. That must not merge the layers but lead back to the file
    // dialog, where the second name is taken from the list.
    const hand::TInDialog<QMessageBox> careful([](QMessageBox& box) { box.defaultButton()->click(); });
    For<TPixolanViewLayersPromptToSave>(view).Execute();
    EXPECT_EQ(careful.Count, 1);
    EXPECT_TRUE(!QFile::exists(Path("flat.png")) && QFile::exists(Path("whole.qzn")));
}

TEST_F(FileCommands, LayersAreMergedOnlyForFormatsThatHaveNone) {
    view.PXBitmap()->FillRect(70, 30, 72, 32, clNavy); // hidden by the figure
    view.LayersAdd(pxsRectangle, TRect{60, 20, 100, 60}, clBlue, 1, clBlue);
    auto& saveAs = For<TPixolanViewLayersPromptToSave>(view);
    auto& saveLayers = For<TPixolanViewLayersSave>(view);
    auto& openLayers = For<TPixolanViewLayersPromptToOpen>(view);
    SaveMergedAs("flat.png");
    EXPECT_EQ(Shell("convert flat.png -alpha off -format '%[hex:p{80,40}] %[hex:p{20,20}]' info:"),
              "0000FF FF0000");
    // The formats that can show the layers take them without merging. Each file becomes the
    // document in turn, a.qzn last, and the loop below depends on that.
    for (const QString name : {"a.svg", "a.pdf", "a.psd", "a.qzn"}) {
        const hand::TInDialog<QMessageBox> careless(
            [](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
        Choose(saveAs, Path(name));
        EXPECT_EQ(careless.Count, name == "a.qzn" ? 0 : 1) << "whether others may lift the figure";
        view.SetModified(true);
        EXPECT_EQ(Choose(saveLayers, {}), 0) << qPrintable(name);
        EXPECT_EQ(saveLayers.Filename(), Path(name));
    }
    view.SetModified(true);
    QString toldName;
    // Handlers that are told of the finished save read the document's name. They must already find
    // a.qzn there, not the name of the copy.
    view.SetOnFinishWork([&](void*) { toldName = view.IO().Params().Filename; });
    for (const QString name : {"b.psd", "b.svg", "b.pdf", "b.png"}) {
        const hand::TInDialog<QMessageBox> careless(
            [](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
        Choose(saveAs, Path(name));
        EXPECT_EQ(careless.Count, name == "b.png" ? 0 : 1);
        EXPECT_EQ(toldName, Path("a.qzn")) << qPrintable(name) << ", to who hears of the save";
        EXPECT_TRUE(QFile::exists(Path(name))) << qPrintable(name);
        // These files hold less than a.qzn, so they count as copies: the document keeps its name,
        // and its last change is still unsaved.
        EXPECT_EQ(view.IO().Params().Filename, Path("a.qzn")) << qPrintable(name) << " holds less";
        EXPECT_TRUE(view.Modified()) << qPrintable(name);
    }

    Shell("echo broken > broken.png");
    Choose(openLayers, Path("broken.png"));
    EXPECT_EQ(Complaints().size(), 1);
    EXPECT_EQ(view.LayersCount(), 2);
    Choose(openLayers, Path("flat.png"));
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_EQ(view.IO().Params().Filename, Path("flat.png"));
    EXPECT_FALSE(view.Modified());
    Choose(openLayers, Path("a.qzn"));
    EXPECT_EQ(view.LayersCount(), 2);
}

TEST_F(FileCommands, APageOfADocumentBecomesAPictureAsFineAsAScan) {
    WritePdf("book.pdf", {"one", "two"});
    view.PdfViewer().SetEnabled(true);
    Choose(open, Path("book.pdf"));
    view.PdfViewer().SetPageIndex(1);
    const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
        EXPECT_EQ(dialog.windowTitle(), "Save All 2 Pages as PDF, or Page 2 as a Picture");
        dialog.findChild<QLineEdit*>("fileNameEdit")->setText(Path("page.tif"));
        static_cast<QDialog&>(dialog).accept();
    });
    For<TPixolanViewPromptToSave>(view).Execute();
    EXPECT_EQ(user.Count, 1);
    EXPECT_EQ(Shell("identify -units PixelsPerInch -format '%x %y' page.tif"), "300 300");
    Shell("pdftoppm -r 300 -f 2 -singlefile book.pdf expected");
    // Compares the page with one drawn by another program at the same 300 dpi. Both are cut to
    // 2400 x 3400 first, so a size that was rounded differently doesn't matter.
    EXPECT_LT(
        Shell("convert page.tif expected.ppm -gravity northwest -extent 2400x3400 -metric RMSE -compare "
              "-format '%[distortion]' info:")
            .toDouble(),
        0.01);
}

TEST_F(FileCommands, PagesOfADocumentAreMovedImportedDeletedAndSaved) {
    WritePdf("book.pdf", {"one", "two", "three"});
    WritePdf("more.pdf", {"four", "six"});
    Shell("echo broken > broken.pdf");
    auto& import = For<TPXPdfViewerImportPages>(view);
    auto& remove = For<TPXPdfViewerDeletePage>(view);
    EXPECT_FALSE(import.Enabled());
    view.PdfViewer().SetEnabled(true);
    Choose(open, Path("book.pdf"));
    EXPECT_FALSE(For<TPixolanViewNegative>(view).Enabled() || For<TPXPdfViewerPromotePage>(view).Enabled());

    // The pages are now "two one three", with "one" at index 1. The import puts "four" and "six"
    // in at this place, which gives "two four six one three".
    For<TPXPdfViewerDemotePage>(view).trigger();
    EXPECT_EQ(view.PdfViewer().PageIndex(), 1);
    Choose(import, Path("broken.pdf"));
    EXPECT_EQ(Complaints().size(), 1);
    Choose(import, Path("more.pdf"));
    const int page = view.PdfViewer().PageIndex();
    // Removes "four", and "six" moves up to the same index. That is the order the saved file has
    // to show.
    remove.trigger();
    EXPECT_EQ(view.PdfViewer().PageIndex(), page) << "the next one takes its place";
    EXPECT_EQ(Choose(save, {}), 0);
    EXPECT_EQ(Shell("pdftotext book.pdf - | tr -s '[:space:]' ' '"), "two six one three");
    EXPECT_FALSE(IsEnabled(save));

    // Four pages are left, so three of the five calls remove one. The last page can't be removed,
    // and the other two calls must do nothing.
    for (int i = 0; i < 5; ++i)
        remove.Execute();
    EXPECT_EQ(view.PdfViewer().PageCount(), 1);
    EXPECT_FALSE(remove.Enabled());
}

}
