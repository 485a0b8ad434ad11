/*
 * Drives the print forms, the desktop's print dialogs and the saving of contact sheets as a user
 * would, and then examines the pages, files and stored parameters that result. The calls that open
 * a dialog block, so each test first sets up a hand or a timer that acts inside the dialog. Pages
 * are read back from the file that the printer wrote. The printer, the folder for dialogs and the
 * unit of measurement are shared by the whole program, so tests that change them depend on their
 * being set back.
 */
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QProgressDialog>
#include <QPushButton>
#include <QScopeGuard>
#include <QScreen>
#include <QTemporaryDir>
#include <gmock/gmock.h>

#include "codecs/system/frame_pixels.h"
#include "dialogs/hand.h"
#include "dialogs/iopreviews.h"
#include "dialogs/printing/list_forms.h"
#include "dialogs/printing/picture_forms.h"
#include "foundation/desktop/folders.h"
#include "io/pxmio.h"
#include "multiview/pxxFolderMView.h"
#include "platform/controls/application.h"
#include "platform/desktop/file_window.h"
#include "platform/memory.h"
#include "support/full_disk.h"
#include "support/numbered_pictures.h"
#include "support/printed_pages.h"
#include "support/test_data.h"
#include "support/view_driver.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/overlay_buttons.h"

using namespace pixolan;

namespace {

// Prints a plain red picture, which can be found on a page by its colour. The destructor sets the
// unit back because it is a global setting that one of the tests changes.
class PrintForms : public testing::Test {
protected:
    PrintForms() { fIO.ResetPrinter = false; } // keeps the paper and resolution of `fPrinted`
    ~PrintForms() override { PXGlobalSettings().SetDialogMeasureUnit(pxduInches); }

    TPrintedPages fPrinted;
    // Declared before `fIO`, which is built from it.
    TPXBitmap fPicture{400, 300, TColor(clRed)};
    TPixolanIO fIO{fPicture};
};

}

// Follows a poster from the preview to the file. Sheets that the picture doesn't reach are neither
// counted nor printed.
TEST_F(PrintForms, APosterHasThePagesThatTheCaptionNames) {
    int headings = 0;
    const hand::TInDialog<TfpxPrnForm1> user([&](TfpxPrnForm1& form) {
        form.cmbPrintSize->setCurrentIndex(psMultiplePages);
        form.edtPagesWide->setValue(2);
        form.edtPagesHigh->setValue(3);
        form.PrintPreview();
        // Two by three sheets are allowed, but at two sheets wide a 4:3 picture needs only two
        // rows, hence 4 pages and not 6.
        EXPECT_EQ(form.windowTitle(), "Print (Page 1 of 4)");
        for (int click = 0; click < 3; ++click)
            form.qznPreview->ButtonParams().DoButtonClick(pxbtNext, mbLeft, {});
        // Three clicks lead from page 1 to page 4, the last one, where there is nothing left to go
        // forward to.
        EXPECT_EQ(form.qznPreview->ShowButtons(), TPXVButtons{pxbtPrevious});
        // The preview doesn't accept a pasted picture, and goes on showing what is printed.
        ASSERT_TRUE(TPXBitmap(30, 20, TColor(clLime)).CopyToClipboard());
        THand hand(*form.qznPreview);
        hand.held = Qt::ControlModifier;
        hand.Key(Qt::Key_V);
        EXPECT_NE(form.qznPreview->PXBitmap()->Width(), 30);
        form.edtPagesHigh->setValue(1);
        form.PrintPreview();
        // The preview stood on page 4, so with fewer pages it has to move back to the last one
        // that exists.
        EXPECT_EQ(form.windowTitle(), "Print (Page 2 of 2)");
        {
            QProgressDialog cancelled; // one that is already open also controls the printing
            cancelled.setWindowModality(Qt::ApplicationModal);
            cancelled.cancel();
            cancelled.show();
            form.btnPrint->click();
            // The cancelled job leaves the form open and writes no file. The progress dialog must
            // be gone before the next click, or it would cancel that job too.
            EXPECT_TRUE(form.isVisible() && !QFile::exists(fPrinted.FileName()));
        }
        // Set only now, so that it counts the job that succeeds.
        fIO.OnPrintPage = [&](auto&&...) { ++headings; };
        form.btnPrint->click();
        EXPECT_EQ(headings, 1) << "of the whole poster";
    });
    ASSERT_TRUE(fIO.DoPrintPreviewDialog(pxdtMaxi));
    EXPECT_EQ(fPrinted.Pages().size(), 2);
    // For a poster, Width holds a number of pages and not a length.
    EXPECT_EQ(fIO.PrintPreviewParams().Width, 2);
}

// A progress dialog that is already open also controls the merging.
TEST_F(PrintForms, NothingIsPrintedWhenTheMergingOfLayersWasCalledOff) {
    TPixolanView view;
    view.Assign(fPicture);
    view.LayersAdd(pxsEllipse, TRect{10, 10, 90, 90}, clRed, 1, clBlue);
    view.IO().ResetPrinter = false;
    int reports = 0;
    // Reports in both passes prove that the merging began, so that the first pass really stops it
    // and doesn't skip it.
    view.SetOnProgress([&](auto&&...) { ++reports; });
    const hand::TInDialog<TfpxPrnForm2> user([](auto&&) {});
    for (const bool callsOff : {true, false}) {
        QProgressDialog progress;
        progress.setWindowModality(Qt::ApplicationModal);
        if (callsOff) {
            progress.cancel();
            progress.show();
        }
        // False in both passes, as the hand never confirms the form. What tells them apart is
        // whether the form appeared at all and whether the work counts as aborted.
        EXPECT_FALSE(view.IO().DoPrintPreviewDialog(pxdtDialog, {}, false, {}, true));
        EXPECT_EQ(view.IO().Aborting(), callsOff);
        EXPECT_EQ(user.Count, callsOff ? 0 : 1);
        EXPECT_GT(std::exchange(reports, 0), 0);
    }
}

// Printing by the shell's verb opens the form for lists, and its description opens a window of
// properties. The hand takes part in both: it notes titles and labels, and clicks Print where
// there is such a button.
TEST_F(PrintForms, TheShellsVerbsPrintAllPagesOfAFileAndDescribeIt) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("pages.tif");
    TPXMultiBitmap pages;
    for (const TColor color : {clRed, clBlue, clLime})
        pages.AppendImage(TPXBitmap(40, 30, color));
    // EXIF separates the parts of a date with colons, so the window must convert it to the form of
    // the user's locale, as expected below.
    pages.Params(0)->EXIF_DateTimeOriginal = "2026:12:01 10:04:00";
    pages.Params(0)->SetEXIF_GPSLatitude(-48.20845);
    pages.Params(0)->SetEXIF_GPSLongitude(16.3731);
    ASSERT_TRUE(pages.Write(name));
    QStringList titles, texts;
    const hand::TInDialog<> user([&](QDialog& dialog) {
        titles += dialog.windowTitle();
        for (const QLabel* label : dialog.findChildren<QLabel*>())
            texts += label->text();
        if (auto* form = dynamic_cast<TfpxPrnForm3*>(&dialog))
            form->btnPrint->click();
    });
    ShellExecuteFile(name, sevPrint);
    EXPECT_EQ(fPrinted.Pages().size(), 3);
    ShellExecuteFile(name, sevProperties);
    // Title 0 is that of the print form, so the properties come second.
    EXPECT_EQ(titles.value(1), "pages.tif - Properties");
    EXPECT_TRUE(texts.contains("-48.20845, 16.37310"));
    EXPECT_TRUE(texts.contains(QLocale().toString(QDateTime({2026, 12, 1}, {10, 4}), QLocale::ShortFormat)));
    EXPECT_THROW(ShellExecuteFile(folder.path(), sevPrint), EPXException);
}

// Changing the unit converts the numbers in the fields but not the lengths. The stored parameters
// stay in inches.
TEST_F(PrintForms, LengthsStayTheSameOnPaperWhateverTheUnit) {
    PXGlobalSettings().SetDialogMeasureUnit(pxduSelectableDefInches);
    const hand::TInDialog<TfpxPrnForm2> user([](TfpxPrnForm2& form) {
        form.cmbPrintSize->setCurrentIndex(psSpecifiedSize);
        form.cmbPosition->setCurrentIndex(ppTopLeft);
        form.edtWidth->setValue(4);
        // The height follows the width at the picture's ratio: 4 inches by 300 / 400 make 3.
        EXPECT_EQ(form.edtHeight->value(), 3);
        form.cmbMeasurement->setCurrentIndex(1);
        EXPECT_DOUBLE_EQ(form.edtMarginLeft->value(), 2.54);
        // 5.08 cm are 2 inches.
        form.edtMarginTop->setValue(5.08);
        form.btnPrint->click();
    });
    ASSERT_TRUE(fIO.DoPrintPreviewDialog());
    const QRect box = BoxOfColor(fPrinted.Pages().value(0), Qt::red);
    // The page is read at 100 dots per inch: margins of 1 and 2 inches put the picture at (100,
    // 200), and 4 x 3 inches make it 400 x 300. The two boxes allow 2 dots more or less on each
    // side.
    EXPECT_TRUE(QRect(98, 198, 404, 304).contains(box) && box.contains(QRect(102, 202, 396, 296)));
    EXPECT_DOUBLE_EQ(fIO.PrintPreviewParams().MarginTop, 2);
    EXPECT_DOUBLE_EQ(fIO.PrintPreviewParams().Width, 4);
}

// A failed job shows one message and leaves the form open for another try. Since nothing was
// printed, the margin goes back to 1, while the size of the window is kept.
TEST_F(PrintForms, AJobThatFailsLeavesTheFormOpenAndCancelKeepsOnlyTheSize) {
    Printer().SetOutputFile("/no/such/folder/a.pdf");
    const hand::TInDialog<QMessageBox> reader([](QMessageBox&) {});
    const hand::TInDialog<TfpxPrnForm2> user([&](TfpxPrnForm2& form) {
        for (double margin : {1.5, 10.0}) {
            form.edtMarginLeft->setValue(margin);
            form.btnPrint->click();
            EXPECT_TRUE(form.isVisible());
        }
        Printer().SetOutputFile(fPrinted.FileName());
        form.edtMarginLeft->setValue(1.5);
        {
            // Has a scope of its own, so that the disk is full for this one click.
            const TFullDisk disk(500);
            form.btnPrint->click();
        }
        EXPECT_TRUE(form.isVisible());
        // Two attempts at a folder that doesn't exist and one on the full disk.
        EXPECT_EQ(reader.Count, 3);
        form.resize(900, 600);
    });
    EXPECT_FALSE(fIO.DoPrintPreviewDialog());
    EXPECT_EQ(fIO.PrintPreviewParams().MarginLeft, 1);
    EXPECT_EQ(fIO.PrintPreviewParams().DlgWidth, 900);
}

// The hand acts anew each time the form opens. It finds "1-10" again the second time, so a typed
// range must not be remembered.
TEST_F(PrintForms, ARangeOfImagesIsPrintedUnderTheirOwnNumbers) {
    TPixolanMView view;
    AppendNumbered(view.PXMBitmap(), {1, 2, 3, 4, 5, 6, 7, 8, 9, 10});
    view.MIO().OnPrintPage = [](void*, const TPXPrintPageInfo& page, QString& heading, TFont&) {
        // For single images, Index is the place in the list and not in the selection, so the
        // chosen 2, 3 and 7 keep their numbers. For thumbnails it counts sheets.
        heading = (page.ThumbnailPrinting ? "Sheet" : "Image") + QString::number(page.Index + 1);
    };
    const hand::TInDialog<TfpxPrnForm3> user([](TfpxPrnForm3& form) {
        EXPECT_EQ(form.edtPrintCustom->text(), "1-10");
        form.cmbPrintSelector->setCurrentIndex(TfpxPrnForm3::Specified);
        form.edtPrintCustom->setText("2-3, 7");
        form.edtThumbnailColumns->setValue(1);
        form.edtThumbnailRows->setValue(2);
        form.PrintPreview();
        // The caption depends on whether the form starts with single images or with thumbnails: 3
        // images make 3 pages, or 2 sheets of 1 x 2.
        EXPECT_THAT(form.windowTitle(), testing::AnyOf("Print (3 pages)", "Print (Page 1 of 2)"));
        form.btnPrint->click();
    });
    ASSERT_TRUE(view.MIO().DoPrintPreviewDialog());
    EXPECT_EQ(fPrinted.Text().simplified(), "Image2 Image3 Image7");
    ASSERT_TRUE(view.MIO().DoPrintPreviewDialog({}, false, {}, true));
    EXPECT_EQ(fPrinted.Text().simplified(), "Sheet1 Sheet2");

    view.MIO().OnProgress = [&](void*, int) {
        // Waits until the printer is at work, so that the progress of the preview doesn't stop
        // anything yet.
        if (Printer().Printing())
            view.MIO().SetAborting(true);
    };
    for (const bool thumbnails : {false, true}) {
        view.MIO().PrintPreviewParams().PrintThumbnails = thumbnails;
        EXPECT_FALSE(view.MIO().DoPrintPreviewDialog());
        // The file still holds the sheets of the earlier job, because a job that was stopped
        // doesn't replace it.
        EXPECT_EQ(fPrinted.Text().simplified(), "Sheet1 Sheet2");
    }
}

// Three pictures on two pages each make 6 pages. Stopping at page 1, 3 or 6 must leave no file,
// not even when the last page has already begun.
TEST_F(PrintForms, PostersOfAListCanBeStoppedBetweenTheirPages) {
    TPixolanMView view;
    AppendNumbered(view.PXMBitmap(), {1, 2, 3});
    view.MIO().PrintPreviewParams().Size = psMultiplePages;
    view.MIO().PrintPreviewParams().Width = view.MIO().PrintPreviewParams().Height = 2;
    const hand::TInDialog<TfpxPrnForm3> user([](TfpxPrnForm3& form) { form.btnPrint->click(); });
    // Page 7 is never reached, so that pass runs to its end. It has to be the last one, as its
    // file would make the checks for a missing file fail.
    for (const int last : {1, 3, 6, 7}) { // of two pages for each picture
        int page = 0;
        view.MIO().OnProgress = [&](void*, int percent) {
            // Keeps the highest number seen, as the printer's count may fall back when the job
            // ends.
            page = std::max(page, Printer().PageNumber());
            if (page == last)
                view.MIO().SetAborting(true);
            if (percent == 100)
                throw std::runtime_error("A failing handler changes nothing");
        };
        EXPECT_EQ(view.MIO().DoPrintPreviewDialog(), last > 6);
        EXPECT_EQ(page, std::min(last, 6));
        EXPECT_EQ(QFile::exists(fPrinted.FileName()), last > 6);
    }
}

// The handler called at the end of the work either destroys the view that is calling it or throws.
// The first must not crash, and the second must reach the exception viewer.
TEST_F(PrintForms, AHandlerMayFailOrEndTheView) {
    QStringList shown;
    SetExceptionViewer([&](const QString& text) { shown += text; });
    for (const bool thumbnails : {false, true})
        for (const bool endsView : {true, false}) {
            auto view = std::make_unique<TPixolanMView>();
            AppendNumbered(view->PXMBitmap(), {1, 2, 3});
            view->MIO().PrintPreviewParams().PrintThumbnails = thumbnails;
            const hand::TInDialog<TfpxPrnForm3> user([&](TfpxPrnForm3& form) {
                view->MIO().OnFinishWork = [&](void*) {
                    if (endsView)
                        return view.reset();
                    throw std::runtime_error("No room in the log");
                };
                form.btnPrint->click();
            });
            view->MIO().DoPrintPreviewDialog();
            // Lets queued events run, so that an exception reported with delay is in `shown`
            // before it is checked.
            QCoreApplication::processEvents();
            EXPECT_EQ(view == nullptr, endsView);
            EXPECT_EQ(shown.contains("No room in the log"), !endsView);
            shown.clear();
        }
    // The viewer is global and refers to `shown`, which ends with this test.
    SetExceptionViewer({});
}

#ifndef __SANITIZE_ADDRESS__
// AllowUnreadable lets a sheet go on past damaged files. A picture for which there is no memory
// isn't damaged, so the job has to fail instead of leaving it out.
TEST_F(PrintForms, NoPictureOfAListIsLeftOutForLackOfMemory) {
    const QTemporaryDir folder;
    // 16 million pixels take 48 million bytes even at three bytes each, more than the 40 << 20
    // (about 42 million) granted below.
    TPXBitmap(4000, 4000, clRed).SaveToFile(folder.filePath("large.png"));
    TPixolanFolderMView view;
    view.SetFolder(folder.path());
    const TPXContactSheet sheet{.Columns = 1, .Rows = 1, .AllowUnreadable = true};
    // With enough memory the same job succeeds, so the failure below can only come from the
    // shortage.
    view.MIO().PrintImages(nullptr, sheet);
    EXPECT_THROW(RequireMemory(int64_t(1) << 50), std::bad_alloc); // gives back what is kept for pictures
    const TFullMemory memory(40 << 20);
    EXPECT_THROW(view.MIO().PrintImages(nullptr, sheet), EPXException);
}
#endif

TEST_F(PrintForms, TheFirstFileIsProposedWhereOtherDialogsBegin) {
    const QTemporaryDir pictures;               // not in the user's home
    SetFolderForDialogs(pictures.path() + '/'); // as lists of files name it
    // With no file set, the dialog has to propose one.
    Printer().SetOutputFile({});
    QString proposed;
    QTimer user;
    // Looks every millisecond for a visible dialog, since the blocking call below leaves no other
    // moment to act in it.
    QObject::connect(&user, &QTimer::timeout, [&] {
        auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!open || !open->isVisible())
            return;
        proposed = open->findChild<QLineEdit*>("filename")->text();
        EXPECT_FALSE(open->findChild<QWidget*>("copies")->isEnabled()) << "for a file";
        auto* outputs = open->findChild<QComboBox*>("printers");
        // Inserting before the current entry moves that to index 1, so choosing 0 is a real change
        // and the dialog reacts to it.
        outputs->insertItem(0, "A printer");
        outputs->setCurrentIndex(0);
        EXPECT_TRUE(open->findChild<QWidget*>("copies")->isEnabled());
        // A printer would keep the choice of pages for all later jobs.
        EXPECT_FALSE(open->findChild<QWidget*>("printAll")->isVisibleTo(open->findChild<QWidget*>("tabs")));
        open->reject();
    });
    user.start(1);
    EXPECT_FALSE(Printer().ExecuteSetupDialog(nullptr));
    // QFileInfo gives the folder without the slash at the end, so this also shows that the slash
    // isn't doubled in the proposed name.
    EXPECT_EQ(QFileInfo(proposed).path(), pictures.path());
    SetFolderForDialogs({});
}

// The dialog numbers pages from 1, while the result counts from 0: 2 to 5 becomes {1, 2, 3, 4},
// and with even pages alone {1, 3}. No value at all stands for a dialog that was left without a
// choice.
TEST_F(PrintForms, TheChosenPagesOfADocumentArePrinted) {
    struct {
        const char* Choice;
        int PageSet; // all, odd, even
        std::optional<std::vector<int>> Pages;
        const char* List = "1, 4-5";
        int From = 2, To = 5;
    } const cases[] = {{"printRange", 0, {{1, 2, 3, 4}}},
                       {"printRange", 2, {{1, 3}}},
                       {"pagesRadioButton", 0, {{0, 3, 4}}},
                       {"pagesRadioButton", 1, {{0, 4}}},
                       {"pagesRadioButton", 0, std::nullopt, "12"}, // beyond the end: the dialog stays open
                       {"printRange", 2, std::nullopt, "", 3, 3},   // no page is both
                       {"printCurrentPage", 0, {{6}}},
                       {"printAll", 1, {{0, 2, 4, 6, 8}}}};
    for (const auto& [choice, pageSet, pages, list, from, to] : cases) {
        SCOPED_TRACE(choice);
        bool isChosen = false;
        QTimer user;
        QObject::connect(&user, &QTimer::timeout, [&] {
            auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            if (!open || !open->isVisible())
                return;
            // Still open at the second look means that accept() was refused, so the dialog is
            // rejected and the result stays empty.
            if (std::exchange(isChosen, true))
                return open->reject(); // the dialog refuses the choice
            open->findChild<QAbstractButton*>(choice)->setChecked(true);
            open->findChild<QSpinBox*>("to")->setValue(to);
            open->findChild<QSpinBox*>("from")->setValue(from);
            open->findChild<QLineEdit*>("pagesLineEdit")->setText(list);
            open->findChild<QComboBox*>("pageSetCombo")->setCurrentIndex(pageSet);
            open->accept();
        });
        user.start(1);
        // A document of 9 pages, with the one at index 6 as the current page.
        EXPECT_EQ(Printer().ExecutePrintDialog(nullptr, 9, 6), pages);
        if (pages) {
            // Even an aborted job uses up the file that was chosen for it.
            Printer().BeginDoc();
            Printer().Abort();
            EXPECT_TRUE(Printer().NeedsSetup()) << "The file was chosen for one job.";
        }
    }
}

// Follows one printer through several pictures and counts how often the setup appears. It must
// come again when the file would be replaced or was chosen for another picture, but not directly
// after it was confirmed.
TEST_F(PrintForms, TheSetupKeepsItsPaperAndComesAgainBeforeItsFileIsReplaced) {
    // The title distinguishes the desktop's dialog from the form, and from the question that the dialog asks.
    bool confirms = true;
    int setups = 0;
    QString proposed;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!open || open->windowTitle() != "Print Setup")
            return;
        ++setups;
        proposed = QFileInfo(open->findChild<QLineEdit*>("filename")->text()).fileName();
        // Types the count as the number of copies: 1 in the setup that is confirmed first, more in
        // the later ones. The number that remains thus tells which setup took effect.
        open->findChild<QSpinBox*>("copies")->setValue(setups);
        confirms ? open->accept() : open->reject();
    });
    user.start(1);
    Printer().SetPaper(QPageSize(QPageSize::A5));
    ASSERT_TRUE(Printer().ExecuteSetupDialog(nullptr));
    const int width = Printer().PageWidth();

    // The fixture turns this off. With it on, the paper from the setup must survive nevertheless.
    fIO.ResetPrinter = true;
    confirms = false;
    bool prints = true;
    const hand::TInDialog<TfpxPrnForm2> printing([&](TfpxPrnForm2& form) {
        // In the pass that doesn't print, the setup is opened by its button and confirmed, and
        // then the form is cancelled.
        if (!prints)
            form.btnSetup->click();
        (prints ? form.btnPrint : form.btnCancel)->click();
    });
    ASSERT_TRUE(fIO.DoPrintPreviewDialog());
    EXPECT_EQ(Printer().PageWidth(), width);
    EXPECT_EQ(setups, 1);

    // Blue from here on, so that red on the page later proves that the first print wasn't
    // replaced.
    fPicture.Fill(clBlue);
    EXPECT_FALSE(fIO.DoPrintPreviewDialog(pxdtDialog, "next.jpg"));
    EXPECT_EQ(setups, 2);
    EXPECT_EQ(proposed, "next.pdf");
    EXPECT_EQ(Printer().Copies(), 1) << "of the setup that was confirmed";
    EXPECT_FALSE(BoxOfColor(fPrinted.Pages().value(0), Qt::red).isEmpty());

    // The next picture doesn't get the name of an earlier file that was moved elsewhere.
    QFile::remove(fPrinted.FileName());
    EXPECT_FALSE(fIO.DoPrintPreviewDialog(pxdtDialog, "last.jpg"));
    EXPECT_EQ(setups, 3);
    EXPECT_EQ(proposed, "last.pdf");

    // The next picture isn't printed into a file that was chosen for another one, which then wasn't printed.
    confirms = true;
    prints = false;
    EXPECT_FALSE(fIO.DoPrintPreviewDialog(pxdtDialog, "other.jpg"));
    confirms = false;
    prints = true;
    EXPECT_FALSE(fIO.DoPrintPreviewDialog(pxdtDialog, "last.jpg"));
    // One from the button in the cancelled form and one before the next picture.
    EXPECT_EQ(setups, 5);
    EXPECT_EQ(proposed, "last.pdf");

    // Nor does a document get its own name, which would replace it by its print.
    const QString document = QFileInfo(fPrinted.FileName()).dir().filePath("document.pdf");
    ASSERT_TRUE(QFile::copy(TestData("pdf/sample.pdf"), document));
    EXPECT_FALSE(fIO.DoPrintPreviewDialog(pxdtDialog, document));
    EXPECT_EQ(proposed, "document (2).pdf");
}

TEST_F(PrintForms, AFailedJobKeepsWhatWasChosenInTheSetup) {
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [] {
        auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        // Finds the button only in the desktop's dialog, so the timer leaves other windows alone.
        if (auto* grey = open ? open->findChild<QAbstractButton*>("grayscale") : nullptr) {
            grey->setChecked(true);
            open->accept();
        }
    });
    user.start(1);
    ASSERT_TRUE(Printer().ExecuteSetupDialog(nullptr));
    {
        const TFullDisk disk(500);
        // Thrown to the caller, as no form is there to show a message.
        EXPECT_THROW(fIO.PrintImage(nullptr, {}), EFileError);
    }
    fIO.PrintImage(nullptr, {});
    Printer().ResetDeviceMode(); // the next test prints in colour
    // Grey is the plain mean of the channels here: (255 + 0 + 0) / 3 = 85.
    EXPECT_FALSE(BoxOfColor(fPrinted.Pages().value(0), QColor(85, 85, 85)).isEmpty());
}

// The preview shows the margins that the desktop's setup keeps free. By default, it keeps nothing free when
// printing to a file.
TEST_F(PrintForms, WithoutMarginsThePictureReachesTheEdgeUnlessTheSetupKeepsThatFree) {
    // Stretched and without margins of its own, the picture has to fill whatever the setup leaves.
    fIO.PrintPreviewParams().Size = psStretchToPage;
    fIO.PrintPreviewParams().MarginLeft = fIO.PrintPreviewParams().MarginTop = 0;
    fIO.PrintPreviewParams().MarginRight = fIO.PrintPreviewParams().MarginBottom = 0;
    for (const double free : {0.0, 100.0}) {
        SCOPED_TRACE(free);
        QTimer user;
        QObject::connect(&user, &QTimer::timeout, [&] {
            auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            if (!open || !open->isActiveWindow()) // users can't type into a window before it is active
                return;
            if (auto* left = open->findChild<QDoubleSpinBox*>("leftMargin"); left && left->isVisible()) {
                if (free > 0)
                    left->setValue(free);
                open->accept();
            } else if (auto* properties = open->findChild<QPushButton*>("properties");
                       properties && open->windowTitle() == "Print Setup") {
                // A timer doesn't fire again while its timeout is still being handled, and click()
                // returns only after the window of properties has closed. So the timer is stopped
                // here and started anew from that window's event loop, where it then sets the
                // margin.
                user.stop();
                QTimer::singleShot(0, &user, [&] { user.start(1); });
                properties->click();
                user.stop();
                open->accept();
            }
        });
        user.start(1);
        ASSERT_TRUE(Printer().ExecuteSetupDialog(nullptr));
        user.stop();
        QRect seen;
        QSize whole;
        const hand::TInDialog<TfpxPrnForm2> printing([&](TfpxPrnForm2& form) {
            form.PrintPreview();
            const QImage preview = FrameOfBitmap(*form.qznPreview->PXBitmap());
            seen = BoxOfColor(preview, Qt::red);
            whole = preview.size();
            form.btnPrint->click();
        });
        ASSERT_TRUE(fIO.DoPrintPreviewDialog());
        const QString file = Printer().OutputFile();
        // Draws the first page at 20 dots per inch into a file with ".png" added to its name, so
        // that the paper is judged as another program sees it.
        QProcess::execute("pdftoppm", {"-r", "20", "-png", "-singlefile", file, file});
        const QImage paper(file + ".png");
        const QRect red = BoxOfColor(paper, Qt::red);
        EXPECT_EQ(red.left() > 0, free > 0) << red.left();
        // Preview and paper differ in pixels, so shares of the page's width are compared.
        EXPECT_NEAR(double(seen.left()) / whole.width(), double(red.left()) / paper.width(), 0.02);
        EXPECT_NEAR(double(seen.width()) / whole.width(), double(red.width()) / paper.width(), 0.02);
        EXPECT_GE(red.height(), paper.height() - 1);
    }
}

// The subfolder doesn't count as a picture, and the empty b.png can't be read. A contact sheet
// still gives the damaged file a place with its name, while printing one picture a page leaves it
// out, which makes 2 pages.
TEST_F(PrintForms, AFolderIsPrintedAroundItsSubfoldersAndDamagedFiles) {
    const QTemporaryDir folder;
    QDir(folder.path()).mkdir("sub");
    fPicture.SaveToFile(folder.filePath("a.png"));
    fPicture.SaveToFile(folder.filePath("c.png"));
    QFile(folder.filePath("b.png")).open(QIODevice::WriteOnly);
    TPixolanFolderMView view;
    view.SetFolder(folder.path());
    view.SetAutoRefresh(true);
    const hand::TInDialog<TfpxPrnForm3> many([&](TfpxPrnForm3& form) {
        // Refreshing is off while the form is open, so that the list can't change under the job,
        // and is on again afterwards.
        EXPECT_FALSE(view.AutoRefresh());
        form.PrintPreview();
        EXPECT_EQ(form.PageCount(), 1) << qPrintable(form.windowTitle());
        form.btnPrint->click();
    });
    const hand::TInDialog<QMessageBox> complaints([](QMessageBox&) {});
    ASSERT_TRUE(view.MIO().DoPrintPreviewDialog({}, false, {}, true));
    EXPECT_EQ(fPrinted.Text().simplified(), "a.png b.png c.png");
    EXPECT_TRUE(view.AutoRefresh());
    view.MIO().PrintPreviewParams().PrintThumbnails = false;
    ASSERT_TRUE(view.MIO().DoPrintPreviewDialog());
    EXPECT_EQ(fPrinted.Pages().size(), 2);

    const hand::TInDialog<TfpxPrnForm2> one([](TfpxPrnForm2& form) { form.btnPrint->click(); });
    // Index 0 is the subfolder, which can't be printed; index 1 is a.png.
    EXPECT_FALSE(view.ExecuteFile(0, sevPrint));
    ASSERT_TRUE(view.ExecuteFile(1, sevPrint));
    EXPECT_EQ(fPrinted.Pages().size(), 1);
    EXPECT_EQ(complaints.Count, 0);
}

TEST_F(PrintForms, FitOnANarrowScreenWithLargeLetters) {
    const QFont usual = QApplication::font();
    // Sets the font back however the test ends, as all windows share it.
    const auto restored = qScopeGuard([&] { QApplication::setFont(usual); });
    QFont large = usual;
    large.setPixelSize(18);
    QApplication::setFont(large);
    TPixolanMIO io;
    AppendNumbered(*io.PXMBitmap(), {9});
    // Takes the common base of the print forms, so that one hand sees both the form for printing
    // and the one for saving.
    const hand::TInDialog<TPXPrintForm> user(
        [](TPXPrintForm& form) { EXPECT_LE(form.width(), form.screen()->availableGeometry().width()); });
    io.DoPrintPreviewDialog();
    io.DoSavePreviewDialog();
    EXPECT_EQ(user.Count, 2);
}

// 25 pictures need more than one sheet, so saving would write over the existing sheet_2.png. After
// No, nothing may be written, not even the first sheet.
TEST_F(PrintForms, NoContactSheetReplacesAFileUnasked) {
    const QTemporaryDir folder;
    TPixolanMIO io;
    AppendNumbered(*io.PXMBitmap(), std::vector(25, 9));
    fPicture.SaveToFile(folder.filePath("sheet_2.png"));
    // Read by the hand at each question, so changing it below changes the next answer.
    auto answer = QMessageBox::No;
    const hand::TInDialog<QMessageBox> asked([&](QMessageBox& box) { box.button(answer)->click(); });
    const hand::TInDialog<TfpxPrnForm4> user([&](TfpxPrnForm4& form) {
        EXPECT_FALSE(form.btnSave->isEnabled());
        form.edtBaseFilename->setText(folder.filePath("sheet.png"));
        form.btnSave->click();
        EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).size(), 1);
        // Still the picture of 400 x 300 and not a sheet.
        EXPECT_EQ(TPXBitmap(folder.filePath("sheet_2.png")).Width(), 400);
        answer = QMessageBox::Yes;
        form.btnSave->click();
    });
    ASSERT_TRUE(io.DoSavePreviewDialog());
    EXPECT_EQ(asked.Count, 2);
    EXPECT_EQ(TPXBitmap(folder.filePath("sheet_2.png")).Width(), 1200);
}

// Each dialog opens the next: the form asks for a name, the file dialog opens the options, and the
// quality chosen there has to reach the file.
TEST_F(PrintForms, ContactSheetsAreCodedAsChosenWithTheirName) {
    const QTemporaryDir folder;
    TPixolanMIO io;
    AppendNumbered(*io.PXMBitmap(), std::vector(4, 90));
    std::vector<int64_t> sizes;
    int quality = 100;
    const hand::TInDialog<TfIOPreviews> options([&](TfIOPreviews& form) {
        form.CurrentParams.JPEG_Quality = quality;
        form.btnOK->click();
    });
    const hand::TInDialog<QFileDialog> naming([&](QFileDialog& window) {
        window.findChild<QLineEdit*>("fileNameEdit")->setText(folder.filePath("sheet.jpg"));
        window.findChild<QPushButton*>("AdvancedButton")->click();
        // Goes through the base class, because accept() is protected in QFileDialog.
        static_cast<QDialog&>(window).accept();
    });
    // The second pass writes to the name of the first and is asked about it.
    const hand::TInDialog<QMessageBox> asked([](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
    const hand::TInDialog<TfpxPrnForm4> user([](TfpxPrnForm4& form) {
        form.btnSelectFilename->click();
        form.btnSave->click();
    });
    // Runs twice, with a quality of 100 and of 5. The same sheet must then take fewer bytes.
    for (; quality > 0; quality -= 95) {
        ASSERT_TRUE(io.DoSavePreviewDialog());
        sizes.push_back(QFileInfo(folder.filePath("sheet.jpg")).size());
    }
    EXPECT_GT(sizes[0], sizes[1]);
}
