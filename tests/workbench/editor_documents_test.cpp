// Reading and printing documents with several pages.
#include <algorithm>

#include <QAbstractButton>
#include <QMenuBar>
#include <QMessageBox>
#include <QPushButton>
#include <QShortcut>
#include <QSlider>
#include <QStatusBar>

#include "actions/pxxActions.h"
#include "bitmap/lists/multi_bitmap.h"
#include "dialogs/hand.h"
#include "dialogs/printing/list_forms.h"
#include "params/io_params.h"
#include "pdf/pdf_viewer.h"
#include "support/printed_pages.h"
#include "support/test_data.h"
#include "support/typed_password.h"
#include "viewer/tools/overlay_buttons.h"
#include "workbench/open_editor.h"

using namespace pixolan;

TEST_F(EditorWindow, WhoHasSelectedTextOnAPageMovesTheNextPhotographByHand) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("book.pdf"));
    window.GoTo(folder.filePath("book.pdf"));
    // Sets the mouse to selecting in a PDF, as a reader of the document would. The photograph
    // opened afterwards has to bring scrolling back by itself.
    view.SetMouseInteractGeneral({miPdfSelectText, miPdfSelectRgn});
    Rest();
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miPdfSelectText));
    EXPECT_EQ(view.ButtonParams().ButtonState(pxbtPrevious), TButtonState::Hidden) << "on the first page";
    EXPECT_EQ(view.ButtonParams().ButtonState(pxbtNext), TButtonState::Enabled);
    window.GoTo(folder.filePath("2.png"));
    Rest();
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miScroll));
}

TEST_F(EditorWindow, NoWindowThatComesUpLeavesTheSliderForPagesPressed) {
    QFile::copy(TestData("tiff/multipage.tif"), folder.filePath("pages.tif"));
    window.GoTo(folder.filePath("pages.tif"));
    Rest();
    auto& pages = *window.statusBar()->findChild<QSlider*>();
    // Presses without letting go, so that the slider is still down when the question opens.
    THand(pages).Press({5, pages.height() / 2});
    ASSERT_TRUE(pages.isSliderDown());
    QMessageBox question(&window);
    question.open(); // the question gets the release of the button
    EXPECT_FALSE(pages.isSliderDown());
    question.reject();

    // The slider must also keep the keyboard focus if the question appears while a third window is active.
    window.activateWindow();
    pages.setFocus();
    // This dialog takes the activation, and the slider no longer has the keyboard focus when the
    // question opens.
    QDialog other;
    other.show();
    other.activateWindow();
    Rest();
    ASSERT_FALSE(pages.hasFocus());
    question.open();
    question.reject();
    // focusWidget names the child that gets the keys once the window is active again. hasFocus
    // would be false while another window is active.
    EXPECT_EQ(window.focusWidget(), &pages);
}

TEST_F(EditorWindow, PageDownGoesOnAlsoOnTheSliderForPages) {
    QFile::copy(TestData("tiff/multipage.tif"), folder.filePath("pages.tif"));
    window.GoTo(folder.filePath("pages.tif"));
    Rest();
    const auto keys = window.statusBar()->findChild<QSlider*>()->findChildren<QShortcut*>();
    for (const auto& [key, page] : {std::pair(Qt::Key_PageDown, 1), {Qt::Key_PageUp, 0}}) {
        // Emits the shortcut's own signal, so this tests what the shortcut does and not how a key
        // reaches it. Page Down leads from page 0 to 1, Page Up back to 0.
        emit(*std::ranges::find(keys, QKeySequence(key), &QShortcut::key))->activated();
        Rest();
        EXPECT_EQ(view.IO().Params().ImageIndex(), page);
    }
    // The window may show its state between two quick steps.
    auto& pages = *window.statusBar()->findChild<QSlider*>();
    for (int step = 0; step < 2; ++step) {
        pages.triggerAction(QSlider::SliderSingleStepAdd);
        // The event loop sends this signal before it waits. Sending it here lets all that listens
        // to it run between the two steps. If that put the slider back to the page still shown,
        // the second step would end at 1 and not at 2.
        emit QAbstractEventDispatcher::instance()->aboutToBlock();
    }
    Rest();
    EXPECT_EQ(view.IO().Params().ImageIndex(), 2);
}

TEST_F(EditorWindow, NoPageIsDeletedWithoutAQuestion) {
    QFile::copy(TestData("pdf/sample.pdf"), folder.filePath("book.pdf"));
    window.GoTo(folder.filePath("book.pdf"));
    const int pages = view.PdfViewer().PageCount();
    // No comes first and has to leave the number of pages alone. Yes then takes away exactly one.
    for (const auto answer : {QMessageBox::No, QMessageBox::Yes}) {
        // Execute doesn't return while the question is open, so the answer is arranged before. The
        // timer fires in the event loop of the question.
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

TEST_F(EditorWindow, WhoBrowsesByKeysLeavesADocumentAtItsEnds) {
    // The name sorts between 1.png and 2.png, so the document has a neighbour on either side.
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
        // The conversion to std::string compares the letters. Two plain literals would be compared
        // by their addresses.
        const bool isForward = next == std::string("2.png");
        // Starts one page before the end in question. The first key has to turn to the last page
        // and stay in the document, and only the second may leave it. Backwards that is page 1,
        // page 0, then 1.png.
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
    // With a single page the loops below would have nothing to turn and would pass without
    // testing.
    ASSERT_GT(last, 0);
    // Left and Right have to stay first: they are the only way tried while all pages are shown,
    // and the only one spared the extra turn at the end.
    const std::function<void(int)> ways[] = {
        [&](int step) { hand.Key(step > 0 ? Qt::Key_Right : Qt::Key_Left); },
        [&](int step) { hand.Key(step > 0 ? Qt::Key_Down : Qt::Key_Up); },
        [&](int step) {
            // The wheel counts the other way round: a step forward in the document is a turn by
            // -1.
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
                    // One turn may only scroll within a page, so many can be needed. The limit of
                    // 1000 ends the loop if the keys lead nowhere.
                    for (int i = 0; i < 1000 && page() != end; ++i)
                        turn(step);
                    EXPECT_EQ(page(), end);
                    // One more turn at the end must not leave the document. The file shown is
                    // checked after all the rounds.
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
    // Makes the page much higher than the window, so that a key has something to scroll before it
    // turns the page.
    view.SetZoom(8 * view.Zoom());
    view.PdfViewer().SetPageIndex(0);
    // At the very top there is nothing before, so Page Up has to leave the view there.
    hand.Key(Qt::Key_PageUp);
    EXPECT_EQ(view.ViewY(), 0);
    const int last = view.PdfViewer().PageCount() - 1;
    for (const auto& [key, end] : {std::pair(Qt::Key_PageDown, last), {Qt::Key_PageUp, 0}})
        for (int i = 0; i < 1000 && view.PdfViewer().PageIndex() != end; ++i) {
            // Noted before the key, because the place from which a page was left can't be asked
            // afterwards.
            const int page = view.PdfViewer().PageIndex(), y = view.ViewY(), bottom = view.GetMaxViewXY().Y;
            ASSERT_GT(bottom, 0);
            hand.Key(key);
            if (view.PdfViewer().PageIndex() != page) {
                // Going on is allowed only from the bottom of a page and leads to the top of the
                // next. Going back is allowed only from the top and leads to the bottom of the
                // page before, whose height is asked anew.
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
        // The focus is put on the folder first, so that finding it in the view afterwards is the
        // work of the click.
        files.setFocus();
        list.Click({(cell.Left + cell.Right) / 2, (cell.Top + cell.Bottom) / 2});
        Rest();
    };
    click();
    EXPECT_EQ(files.ShownEntry(), document);
    EXPECT_TRUE(view.hasFocus());
    click(); // as the second half of a double click
    EXPECT_TRUE(view.hasFocus());

    // The neighbour is chosen first, so that the key Right arrives at the document. Unlike a
    // click, a key must leave the focus in the folder, or the next key would go to the document.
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
    // Half the width and then the old one again. Both changes have to leave the top of the first
    // page in place.
    for (const QSize size : {QSize(before.width() / 2, before.height()), before}) {
        window.resize(size);
        Rest();
        EXPECT_EQ(view.PdfViewer().PageIndex(), 0);
        EXPECT_EQ(view.ViewY(), 0);
    }
}

TEST_F(EditorWindow, ADrawingKeepsItsColoursAsPdf) {
    const QString file = folder.filePath("drawing.pdf");
    view.IO().SaveToFile(file, 0);
    QFile written(file);
    ASSERT_TRUE(written.open(QFile::ReadOnly));
    const QByteArray document = written.readAll();
    // Shows that there is a picture in the file at all. Otherwise the next line would also hold
    // for a document without any.
    EXPECT_TRUE(document.contains("/Subtype /Image"));
    // DCTDecode is the PDF filter for JPEG data, which would change the colours of a drawing.
    EXPECT_FALSE(document.contains("/DCTDecode")) << "JPEG";
}

TEST_F(EditorWindow, AFaxIsPrintedWholeAndWithWhatWasWrittenOnIt) {
    TPXMultiBitmap pages;
    for (const TColor color : {clRed, clBlue, clLime})
        pages.AppendImage(TPXBitmap(400, 300, color));
    ASSERT_TRUE(pages.Write(folder.filePath("fax.tif"), ioTIFF));
    // Opens the second page, the blue one, so the red rectangle is drawn there.
    window.GoTo(folder.filePath("fax.tif"), 1);
    view.LayersAdd(pxsRectangle, TRect{100, 100, 300, 200}, clRed, 1, clRed);
    std::optional<TPrintedPages> paper;
    // Has to exist before the command runs, because Execute goes on only when the dialog is done.
    // If no dialog comes up, paper stays empty, and the check after it fails.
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
    // The first page is red by itself. On the blue second page red can only come from the
    // rectangle.
    EXPECT_FALSE(BoxOfColor(printed[1], Qt::red).isEmpty());
    EXPECT_TRUE(view.Modified());
    view.SetModified(false);
}

TEST_F(EditorWindow, ContactSheetsOfAProtectedDocumentAskForNoPassword) {
    QFile::copy(TestData("pdf/protected.pdf"), folder.filePath("book.pdf"));
    // Counts how often a password is asked for. Opening the document takes one, and the contact
    // sheet has to do without another.
    int asked = 0;
    const TTypedPassword typed([&] {
        ++asked;
        return "sesame";
    });
    window.GoTo(folder.filePath("book.pdf"));
    ASSERT_EQ(asked, 1);
    std::optional<TPrintedPages> paper;
    const hand::TInDialog<TfpxPrnForm3> user([&](TfpxPrnForm3& form) {
        const auto listed = [&] { return BoxOfColor(form.PixolanMView1->grab().toImage(), Qt::white); };
        // The list is filled while the dialog is open, so the page is waited for. A white area
        // higher than 120 pixels is taken for the page, anything smaller for an icon.
        EXPECT_TRUE(WaitUntil([&] { return listed().height() > 120; })) << "an icon in place of the page";
        paper.emplace();
        form.btnPrint->click();
    });
    QMenu& file = *window.menuBar()->actions().front()->menu();
    // Lets the menu bring its entries up to date, as when a user opens it. The list of entries is
    // therefore taken afterwards.
    emit file.aboutToShow();
    const QList<QAction*> items = file.actions();
    (*std::ranges::find_if(items, [](QAction* item) { return item->text().contains("&Pages"); }))->trigger();
    ASSERT_TRUE(paper);
    EXPECT_EQ(paper->Pages().size(), 1);
    EXPECT_EQ(asked, 1);
}

TEST_F(EditorWindow, ContactSheetsNameADocumentThatTheyCantShow) {
    QFile::copy(TestData("pdf/protected.pdf"), folder.filePath("book.pdf"));
    const TTypedPassword none([] { return ""; });
    TEditorFolder& files = window.Folder();
    files.RefreshFileList();
    ASSERT_TRUE(WaitUntil([&] { return files.ImageCount() == 3; }));
    const int book = files.FilenameToIndex(folder.filePath("book.pdf"));
    // Waits until the folder lists the document as a plain file. Printing earlier would test a
    // document that has not been tried yet.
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
    // The sheet has no picture of the document to show, so its name has to stand in the printed
    // text.
    EXPECT_TRUE(paper->Text().contains("book.pdf"));
}
