/*
 * Drives a view with a PDF document open in it and checks both what the window shows and what gets
 * written to disk. Each test starts with the fixture's private copy of a four-page sample, acts
 * through mouse, keys, clipboard or direct calls, and then compares screen pixels, or the saved
 * file rendered or read again, with expected places, colours and words. The view and its PDF part
 * share the current page, zoom, selection, layers and modified state, so many tests change one
 * side and look at the other. The order of steps matters, as a mouse mode, page or clipboard
 * content set earlier decides what the next drag, click or paste does.
 */
#include <gmock/gmock.h>

#include <QClipboard>
#include <QLineEdit>
#include <QPushButton>

#include "foundation/pxsettings.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "pdf/judges.h"
#include "pdf/pdf_viewer.h"
#include "processing/pixolanproc.h"
#include "support/pictures.h"
#include "support/printed_pages.h"
#include "support/read_file.h"
#include "support/typed_password.h"
#include "support/view_driver.h"
#include "support/waiting.h"
#include "viewer/layers/plain_text_editor.h"
#include "viewer/rulers/ruler_params.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;
using namespace pixolan::judges;

namespace {

// In these tests, a point is a pixel, and the page lies in the corner of the window.
class PdfViewer : public TDrivenView {
protected:
    PdfViewer() {
        TPXPdfViewerDefaults settings = pdf.Settings();
        // At 72 DPI and zoom 100 one PDF point is one pixel, so mouse places, pixels of a rendered
        // page and word boxes can be compared without conversion.
        settings.DPI = 72;
        settings.Options.Exclude(pxpoAutoButtons);
        pdf.SetSettings(settings);
        pdf.SetEnabled(true);
        // Tests overwrite this copy freely. The sample itself must stay as it is, because some
        // tests load it again for a fresh document.
        QFile::copy(Sample(), file);
        EXPECT_TRUE(view.IO().LoadFromFile(file, true));
    }

    // Returns the path, so that a check can save and look at the result in one expression, as in
    // PictureOf(Saved(), 1). Saving also resets the modified state, which matters to tests that
    // look at it afterwards.
    QString Saved() {
        view.IO().SaveToFile(file, 0);
        return file;
    }

    TPXPdfViewer& pdf = view.PdfViewer();
    QTemporaryDir folder;
    // Must be declared after the folder, since members are initialised in the order of their
    // declaration and the path is built from it.
    const QString file = folder.filePath("open.pdf");
};

TEST_F(PdfViewer, RulersMeasureTheCurrentPageInItsOwnResolution) {
    view.SetShowRulers({rdHorizontal, rdVertical});
    view.RulerParams().SetUnits(pxuInches);
    pdf.SetShowAllPages(true);
    view.SetZoom(200);
    for (const int page : {0, 2}) {
        pdf.SetPageIndex(page);
        // A page has 72 pixels to the inch, so the ruler's mark for 1 inch must lie where the view
        // puts bitmap pixel 72, on either page.
        EXPECT_NEAR(40 + view.RulerParams().HorzRuler().PixelOf(1), view.XBmp2Scr(72), 1);
        EXPECT_NEAR(40 + view.RulerParams().VertRuler().PixelOf(1), view.YBmp2Scr(72), 1);
    }
}

TEST_F(PdfViewer, PagesAreShownAtTheViewsZoomAndTurnedBySeeking) {
    EXPECT_FALSE(view.IsEmpty());
    EXPECT_EQ(view.IO().Params().ImageCount(), 4);
    view.IO().Seek(pxioSeekNext);
    view.IO().Seek(pxioSeekNext);
    EXPECT_EQ(view.IO().Params().ImageIndex(), 2);
    view.SetZoom(1200);
    view.SetViewXY(1440, 360);
    // Zoom 1200 makes 12 pixels of a point, so the expected picture is rendered at 12 * 72 = 864
    // DPI and cut out at the scroll position. A page merely enlarged from 72 DPI would be too
    // blurred to match.
    EXPECT_LT(Difference(Shown(), PictureOf(file, 2, 12 * 72).copy(1440, 360, 400, 300)).Share, 0.04);

    // Saving as a picture writes the page.
    const QString picture = folder.filePath("page.png");
    view.IO().SaveToFile(picture, 0);
    EXPECT_LT(Difference(QImage(picture), PictureOf(file, 2)).Share, 0.02);
    ASSERT_TRUE(view.IO().LoadFromFile(picture, true));
    EXPECT_FALSE(pdf.DocValid());
    // The number after the colons counts from 0, like PageIndex().
    EXPECT_TRUE(view.IO().LoadFromFile(file + "::3", true));
    EXPECT_EQ(pdf.PageIndex(), 3);
}

// Otherwise the document would still be shown, and be saved under the name of the new picture.
TEST_F(PdfViewer, WhateverTakesTheDocumentsPlaceClosesIt) {
    const TPXBitmap picture(20, 20, clRed);
    TPixolanView other;
    other.Assign(picture);
    other.LayersAdd(pxsEllipse, 2, 2, 9, 9);
    view.IO().Params().PSD_LoadLayers = true;
    for (const char* name : {"a.qzn", "a.psd", "a.svg"}) {
        other.IO().SaveToFile(folder.filePath(name), 0);
        ASSERT_TRUE(view.IO().LoadFromFile(folder.filePath(name), true));
        EXPECT_FALSE(pdf.DocValid()) << name;
        // Opens the document again, so that the next format also has one to close.
        pdf.LoadFromFile(file);
    }
    view.Assign(picture);
    EXPECT_FALSE(pdf.DocValid());
    pdf.LoadFromFile(file);
    pdf.SetEnabled(false);
    EXPECT_FALSE(pdf.DocValid());
}

TEST_F(PdfViewer, OnlyTheOpenDocumentIsShownTurned) {
    pdf.SetViewRotation(pxpr90Clockwise);
    // Loading the same file again must start from the normal rotation. Only the view was turned,
    // so there is nothing in the file that could bring the turn back.
    ASSERT_TRUE(view.IO().LoadFromFile(file, true));
    EXPECT_EQ(pdf.ViewRotation(), pxprNormal);
}

TEST_F(PdfViewer, AmongAllPagesTheCurrentOneFollowsScrolling) {
    view.SetMouseInteractGeneral({miSelect});
    pdf.SetShowAllPages(true);
    EXPECT_TRUE(view.MouseInteractGeneral().IsEmpty());
    view.SetViewY(430);
    EXPECT_EQ(pdf.PageIndex(), 2);
    // Pages lie below each other with a gap of 10: page 0 is 200 high, page 1 starts at 210, and
    // page 2 at 420.
    EXPECT_EQ(pdf.PageOrigin(2), (TPoint{65, 420}));
    // Bitmap coordinates count from the corner of the current page, not of the first one: 430 -
    // 420 = 10.
    EXPECT_EQ(view.YScr2Bmp(0), 10);
    // Shown() counts from the window's corner. With page 2 starting at x = 65 and scrolled up by
    // 10, this is the point 30, 40 of that page.
    EXPECT_EQ(QColor(Shown().pixel(65 + 30, 30)), Qt::red);
    pdf.SetPageIndex(1);
    // The coupling works both ways: scrolling chooses the page, and choosing a page scrolls to its
    // top edge.
    EXPECT_EQ(view.ViewY(), 210);
    view.Fit();
    EXPECT_NEAR(view.Zoom(), 107, 1);
}

// Otherwise the scroll bar would cover the ends of all lines.
TEST_F(PdfViewer, WidePagesFitBesideTheScrollBar) {
    pdf.SetShowAllPages(true);
    view.SetScrollBars(ssBoth);
    view.resize(200, 300);
    view.Fit();
    EXPECT_EQ(view.GetMaxViewXY().X, 0);
    EXPECT_GT(view.GetMaxViewXY().Y, 0);
}

// Otherwise "Delete Page" could delete a page of which only a strip is visible.
TEST_F(PdfViewer, AmongAllPagesTheCurrentOneIsThatWhichFillsTheWindow) {
    pdf.SetShowAllPages(true);
    // The window is 300 high. At 50 it shows 150 rows of page 0 and 140 of page 1, so page 0 is
    // current; at 70 it is 130 against 160, so page 1 is. At 290, page 1 has 120 rows left and
    // page 2 has 170. The way back is tested too, since the result must not depend on the
    // direction of scrolling.
    for (const auto& [y, page] : std::vector<std::pair<int, int>>{
             {50, 0}, {70, 1}, {250, 1}, {290, 2}, {250, 1}, {100, 1}, {50, 0}}) {
        view.SetViewY(y);
        EXPECT_EQ(pdf.PageIndex(), page) << y;
    }
}

TEST_F(PdfViewer, AmongAllPagesTheChosenOneStaysWhileItOrWhatIsSelectedThereIsSeen) {
    pdf.SetShowAllPages(true);
    view.SetZoom(50);
    pdf.SetPageIndex(1);
    // At zoom 50 several pages fit into the window. Page 1 was chosen and is still seen, so a
    // small scroll must not hand over to its neighbour.
    view.SetViewY(20);
    EXPECT_EQ(pdf.PageIndex(), 1);
    view.SetZoom(100);
    pdf.SetPageIndex(0);
    view.SetMouseInteractGeneral({miPdfSelectRgn});
    Drag({{230, 150}, {270, 170}});
    // Only 40 rows of page 0 are left here, fewer than of page 1, but the selection reaches down
    // to 170 and is still partly visible, which holds the page.
    view.SetViewY(160);
    EXPECT_EQ(pdf.PageIndex(), 0);
    EXPECT_TRUE(view.Selected());
    // Now the selection has left the window at the top. The page changes, and the selection, which
    // belonged to page 0, goes with it.
    view.SetViewY(180);
    EXPECT_EQ(pdf.PageIndex(), 1);
    EXPECT_FALSE(view.Selected());
}

TEST_F(PdfViewer, TextIsSelectedFromTheMarginAndAcrossPages) {
    view.SetMouseInteractGeneral({miPdfSelectText});
    // Starts in the empty margin left of the first line and ends right of the second one, so the
    // selection has to snap to the nearest text.
    Drag({{2, 33}, {290, 95}});
    EXPECT_EQ(pdf.SelectedText(), "Alpha first\nSecond block");
    EXPECT_NE(QColor(Shown().pixel(73, 33)), Qt::white);
    DoubleClick({110, 95});
    ASSERT_TRUE(view.Proc().CopyToClipboard());
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "block");

    pdf.SetShowAllPages(true);
    // Ends on page 1, which starts at 210: 243 - 210 = 33 is the height of its first line. The
    // text is simplified before the comparison, since what separates the pages doesn't matter
    // here.
    Drag({{93, 95}, {74, 243}});
    EXPECT_EQ(pdf.SelectedText().simplified(), "block Bravo");

    pdf.SetShowAllPages(false);
    pdf.SetViewRotation(pxpr90Clockwise);
    // Turned clockwise, a point x, y of the 300 by 200 page is seen at 200 - y, x. So 105, 40 is
    // the point 40, 95, which lies in the first word of the second line.
    DoubleClick({105, 40});
    EXPECT_EQ(pdf.SelectedText(), "Second");

    // If the page itself is turned, its lines run down, and the first one is at the right.
    pdf.SetViewRotation(pxprNormal);
    pdf.SetPageRotation(0, pxpr90Clockwise);
    // The same drag as at the beginning, seen on the turned page: 2, 33 becomes 200 - 33 = 167, 2,
    // and the second line at y = 95 comes to x = 105.
    Drag({{167, 2}, {105, 290}});
    EXPECT_EQ(pdf.SelectedText(), "Alpha first\nSecond block");
}

TEST_F(PdfViewer, ARegionIsCopiedAsAPictureAndPastedOntoAPage) {
    view.SetMouseInteractGeneral({miPdfSelectText, miPdfSelectRgn});
    Drag({{230, 150}, {270, 170}});
    ASSERT_TRUE(view.Proc().CopyToClipboard());
    pdf.SetPageIndex(2);
    // The region was selected on page 0 and must not count as a selection on page 2.
    EXPECT_FALSE(pdf.CanCopyToClipboard());
    ASSERT_TRUE(pdf.PasteFromClipboard(20, 200));
    QGuiApplication::clipboard()->setText("Müller");
    ASSERT_TRUE(pdf.PasteFromClipboard(20, 150));
    EXPECT_TRUE(pdf.PageModified());
    // The region is 40 by 20, so pasted at 20, 200 it covers this pixel. The text is pasted above
    // it, at y = 150.
    EXPECT_EQ(QColor(PictureOf(Saved(), 2).pixel(55, 215)), Qt::red);
    EXPECT_FALSE(pdf.PageModified());
    // The file was just saved by the line before the last check, so it is read here without saving
    // again.
    EXPECT_LT((BoxOfWord(file, "Müller").topLeft() - QPointF(20, 150)).manhattanLength(), 3);
}

TEST_F(PdfViewer, WhatWasChosenLastIsCopied) {
    for (const TPXMouseInteractItem mode : {miSelect, miSelectCircle, miSelectLasso, miPdfSelectRgn}) {
        view.SetMouseInteractGeneral({miPdfSelectText});
        DoubleClick({110, 95});
        EXPECT_EQ(pdf.SelectedText(), "block");
        view.SetMouseInteractGeneral({mode});
        // Three points, because a lasso needs a shape that encloses something; the other modes
        // take the same drag.
        Drag({{230, 150}, {270, 150}, {250, 170}});
        ASSERT_TRUE(view.Proc().CopyToClipboard());
        // The word is still what was selected first. If it were copied, the clipboard would hold
        // "block"; a region is copied as a picture, which leaves the text empty.
        EXPECT_EQ(QGuiApplication::clipboard()->text(), "") << int(mode);
    }
}

TEST_F(PdfViewer, APastedPictureComesIntoSightOrIntoTheSelectedRegionAndCanBeMovedAndDeleted) {
    TPXBitmap picture(60, 40, px24RGB, clRed);
    // The halves differ in colour, so that a turned or mirrored picture is noticed, not only a
    // misplaced one. FillRect includes its last row and column.
    picture.FillRect(30, 0, 59, 39, clBlue);
    // At 72 DPI the 60 by 40 pixels become 60 by 40 points, the size at which the picture is then
    // looked for on the page.
    picture.CopyToClipboard(true, true, 72, 72);
    for (const bool isTurned : {false, true}) {
        SCOPED_TRACE(isTurned);
        pdf.SetPageRotation(1, isTurned ? pxpr90Clockwise : pxprNormal);
        pdf.SetPageIndex(1);
        const QImage clean = PictureOf(Saved(), 1);
        // Saves the document and looks for the picture in the file rather than on the screen. The
        // two coloured boxes together must give the whole picture, with red left of blue.
        const auto expectAt = [&](int x, int y) {
            const QImage page = PictureOf(Saved(), 1);
            const QRect left = BoxOfColor(page, Qt::red), right = BoxOfColor(page, Qt::blue);
            EXPECT_EQ(left | right, QRect(x, y, 60, 40));
            EXPECT_LT(left.right(), right.left());
        };
        view.SetMouseInteractGeneral({miPdfSelectText, miPdfSelectRgn});
        ASSERT_TRUE(pdf.PasteFromClipboard());
        // Without a region, the picture goes to the middle of the page as it is seen. On a page of
        // 300 by 200, center() is 149, 99, which gives 120, 80 for the corner; a turned page gives
        // 70, 130.
        const QPoint place = clean.rect().center() - QPoint(29, 19);
        expectAt(place.x(), place.y());
        view.SetMouseInteractGeneral({miPdfSelectObject, miPdfSelectAnnotation});
        Drag({{place.x() + 20, place.y() + 20}, {place.x() + 30, place.y() + 35}});
        expectAt(place.x() + 10, place.y() + 15);
        Key(Qt::Key_Delete);
        // The pixels must be the same as before the paste, so nothing of the picture may stay in
        // the page.
        EXPECT_EQ(PictureOf(Saved(), 1), clean);

        view.Select(TRect{100, 120, 180, 180});
        ASSERT_TRUE(pdf.PasteFromClipboard());
        // The region is 80 by 60 and the picture 60 by 40, so it is centred with 10 to spare on
        // each side: 100 + 10, 120 + 10.
        expectAt(110, 130);
        Key(Qt::Key_Delete);
    }
    view.OnUserInteraction = [&](auto&, TPXUserInteractionEvent event, int) {
        // The document is closed from inside the paste that reports the change. The paste must
        // cope with having no document when the handler returns.
        if (event == pxiPdfDocChanged)
            pdf.Close();
    };
    EXPECT_TRUE(pdf.PasteFromClipboard());
}

TEST_F(PdfViewer, APictureIsDraggedByAPlaceThatHasTextBelow) {
    TPXBitmap(150, 60, px24RGB, clLime).CopyToClipboard(true, true, 72, 72);
    ASSERT_TRUE(pdf.PasteFromClipboard(10, 10));
    view.SetMouseInteractGeneral({miPdfSelectObject, miPdfSelectAnnotation});
    // The point 73, 33 lies in the first line of text, but the picture covers it from 10, 10 to
    // 160, 70. What lies on top must be taken, and moves by 20, 30.
    Drag({{73, 33}, {93, 63}});
    EXPECT_EQ(BoxOfColor(PictureOf(Saved()), Qt::green), QRect(30, 40, 150, 60));
}

TEST_F(PdfViewer, WhatIsFramedIsDraggedAlsoOverOtherWordsAndAClickFindsThose) {
    pdf.SetPageIndex(1);
    const QRectF words = BoxOfWord(file, "Bravo");
    QGuiApplication::clipboard()->setText("A large stamp\nof several lines\nupon a page");
    // Places the large text so that the word "Bravo" lies inside its frame, and both objects
    // compete for the same point.
    ASSERT_TRUE(pdf.PasteFromClipboard(int(words.left()) - 5, int(words.top()) - 12));
    view.SetMouseInteractGeneral({miPdfSelectObject, miPdfSelectAnnotation});
    const TPoint onWords(int(words.center().x()), int(words.center().y()));
    // What was pasted is selected at once, so its index can be read here and compared after the
    // drags.
    const int stamp = pdf.SelectedObject();
    ASSERT_GE(stamp, 0);
    ASSERT_TRUE(view.IsPointInsideSelection(onWords.X, onWords.Y));
    Drag({onWords, {onWords.X, onWords.Y + 100}});
    EXPECT_EQ(pdf.SelectedObject(), stamp);
    EXPECT_EQ(BoxOfWord(Saved(), "Bravo"), words);
    // Puts the stamp back over the word, since the click must choose between the two. A click
    // without movement looks for what is under the mouse, while a drag keeps to what is framed.
    Drag({{onWords.X, onWords.Y + 100}, onWords});
    Click(onWords);
    EXPECT_TRUE(pdf.SelectedObject() >= 0 && pdf.SelectedObject() != stamp) << pdf.SelectedObject();
}

TEST_F(PdfViewer, ADragAtTheEdgeSizesOnlyWhatWasSelectedBefore) {
    TPXBitmap(150, 60, px24RGB, clLime).CopyToClipboard(true, true, 72, 72);
    ASSERT_TRUE(pdf.PasteFromClipboard(10, 100));
    view.SetMouseInteractGeneral({miPdfSelectObject, miPdfSelectAnnotation});
    // Pasting has selected the picture. Without this, the first drag would already find a frame
    // whose edge it could pull.
    pdf.ClearSelection();
    // Starts one pixel below the top edge, but nothing is selected, so the whole picture moves
    // down by 20.
    Drag({{50, 101}, {50, 121}});
    EXPECT_EQ(BoxOfColor(PictureOf(Saved()), Qt::green), QRect(10, 120, 150, 60));
    // The same kind of drag now finds the picture selected and pulls its top edge: the top goes
    // from 120 to 130, the height from 60 to 50, and the bottom stays.
    Drag({{50, 120}, {50, 130}});
    EXPECT_EQ(BoxOfColor(PictureOf(Saved()), Qt::green), QRect(10, 130, 150, 50));
}

TEST_F(PdfViewer, WhatIsPastedStandsUprightHoweverTheViewIsTurned) {
    TPXBitmap picture(60, 40, px24RGB, clRed);
    picture.FillRect(30, 0, 59, 39, clBlue);
    view.SetMouseInteractGeneral({miPdfSelectText, miPdfSelectRgn});
    for (const int quarters : {1, 2, 3}) {
        SCOPED_TRACE(quarters);
        pdf.SetViewRotation(TPXPdfPageRotation(quarters));
        // Has to be repeated in each round, because the text below replaces the picture on the
        // clipboard.
        picture.CopyToClipboard(true, true, 72, 72);
        view.Select(TRect{100, 60, 160, 100});
        ASSERT_TRUE(pdf.PasteFromClipboard());
        pdf.ClearSelection();
        const QImage shown = Shown();
        EXPECT_EQ(QColor(shown.pixel(110, 80)), Qt::red);
        EXPECT_EQ(QColor(shown.pixel(150, 80)), Qt::blue);
        QGuiApplication::clipboard()->setText("upright");
        view.Select(TRect{40, 120, 180, 160});
        ASSERT_TRUE(pdf.PasteFromClipboard());
        const TPXRectangle box = view.SelectedRect();
        // A word that stood on its side would give a frame higher than wide.
        EXPECT_GT(box.width, 2 * box.height);
        EXPECT_NEAR(box.x, 40, 3);
        EXPECT_NEAR(box.y, 120, 5);
        pdf.CutToClipboard(true);
    }
}

TEST_F(PdfViewer, ATextLabelsAPastedPictureHoweverPageAndViewAreTurned) {
    view.SetMouseInteractGeneral({miPdfSelectObject, miPdfSelectAnnotation});
    for (const auto& [page, seen] : {std::pair(0, 0), {1, 0}, {0, 1}, {1, 3}, {2, 3}}) {
        SCOPED_TRACE(QString("%1, %2").arg(page).arg(seen).toStdString());
        // Each round needs an unturned page without the objects of the round before. The sample is
        // loaded, not the fixture's copy, as that one is overwritten by Saved().
        pdf.LoadFromFile(Sample());
        pdf.SetPageIndex(1);
        pdf.SetPageRotation(1, TPXPdfPageRotation(page));
        pdf.SetViewRotation(TPXPdfPageRotation(seen));
        // Finds the letters in the saved file, in the coordinates of the screen: the stored page
        // is turned as the view is, and black is looked for only within the green picture, where
        // the page's own text can't be mistaken for the label. The box is then moved back from the
        // picture to the page. It is empty when there are no letters on the picture.
        const auto letters = [&] {
            const QImage stored = PictureOf(Saved(), 1).transformed(QTransform().rotate(90 * seen));
            const QRect picture = BoxOfColor(stored, Qt::green);
            return BoxOfColor(stored.copy(picture), Qt::black).translated(picture.topLeft());
        };
        TPXBitmap(150, 120, px24RGB, clLime).CopyToClipboard(true, true, 72, 72);
        view.Select(TRect{20, 40, 170, 160});
        ASSERT_TRUE(pdf.PasteFromClipboard());
        QGuiApplication::clipboard()->setText("HHH");
        pdf.ClearSelection();
        view.Select(TRect{30, 10, 170, 30});
        ASSERT_TRUE(pdf.PasteFromClipboard());
        // The text was pasted above the picture, which begins at y = 40, and is moved by 10, 50
        // onto it. Its frame comes to 40, 60, and the letters begin a little inside.
        Drag({{40, 17}, {50, 67}});
        const QRect label = letters();
        EXPECT_LT((label.topLeft() - QPoint(41, 63)).manhattanLength(), 4);
        EXPECT_GT(label.width(), 2 * label.height());
        ASSERT_TRUE(pdf.CopyToClipboard());
        EXPECT_EQ(QGuiApplication::clipboard()->text(), "HHH");

        // Letters grow with their frame, but keep their size when more are typed.
        const TPXRectangle frame = view.SelectedRect();
        const TPoint corner{frame.x + frame.width, frame.y + frame.height};
        // Pulls the corner out by the width and height of the frame, which doubles both. The old
        // corner is then the middle of the new frame, so the clicks below can use it to hit the
        // text.
        Drag({corner, {corner.X + frame.width, corner.Y + frame.height}});
        const QRect large = letters();
        EXPECT_GT(large.height(), 1.7 * label.height());
        DoubleClick(corner);
        auto* editor = dynamic_cast<TPXEdit*>(view.LayersTextEditor());
        ASSERT_TRUE(editor);
        Key(Qt::Key_H, "H", editor);
        Key(Qt::Key_H, "H", editor);
        Key(Qt::Key_Return, {}, editor);
        EXPECT_NEAR(letters().height(), large.height(), 2);
        // Three letters have become five of the same size, so the width grows by 5 / 3 while the
        // height stays.
        EXPECT_NEAR(letters().width(), large.width() * 5 / 3, 6);
        EXPECT_TRUE(IsSound(file));
        Click(corner);
        Key(Qt::Key_Delete);
        EXPECT_TRUE(letters().isEmpty());
    }
}

TEST_F(PdfViewer, LinksLeadToPagesOrAreReported) {
    std::vector<TPXUserInteractionEvent> events;
    view.OnUserInteraction = [&](TPixolanView&, TPXUserInteractionEvent event, int) {
        events.push_back(event);
    };
    Click({160, 170});
    // The mouse has to come over the link before it can press it, so the hover is reported first.
    EXPECT_THAT(events, testing::ElementsAre(pxiPdfHoverLink, pxiPdfClickedLink));
    EXPECT_EQ(pdf.LinkAddress(), "https://example.org/");
    Click({40, 170});
    EXPECT_EQ(pdf.PageIndex(), 2);
}

TEST_F(PdfViewer, ALinkIsWhereItIsSeenHoweverThePageIsTurnedAndZoomed) {
    const TSize page{300, 200};
    const TPoint link{160, 170};
    TPXUserInteractionEvent hover = pxiPdfHoverOther;
    view.OnUserInteraction = [&](TPixolanView&, TPXUserInteractionEvent event, int) {
        if (event == pxiPdfHoverLink || event == pxiPdfHoverOther)
            hover = event;
    };
    // Where the link is seen after each turn of the 300 by 200 page. For 160, 170 that is 30, 160
    // after a quarter clockwise, 140, 30 after a half and 170, 140 after three quarters.
    const std::pair<TPXPdfPageRotation, TPoint> turns[] = {
        {pxprNormal, link},
        {pxpr90Clockwise, {page.Height - link.Y, link.X}},
        {pxpr180, {page.Width - link.X, page.Height - link.Y}},
        {pxpr270Clockwise, {link.Y, page.Width - link.X}}};
    for (const bool turnsPage : {true, false})
        for (const auto& [turn, seen] : turns)
            for (const double zoom : {33.0, 70.0, 250.0}) {
                // Only one of the two rotations is used at a time, and the other is set back to
                // normal, so that turns of an earlier round don't add up.
                pdf.SetPageRotation(0, turnsPage ? turn : pxprNormal);
                pdf.SetViewRotation(turnsPage ? pxprNormal : turn);
                view.SetZoom(zoom);
                view.SetViewXY(90, 70);
                // Takes a point of the page as seen at zoom 100. The scroll position is read back
                // instead of being taken as 90, 70, since a page that is small at this zoom may
                // not scroll that far.
                const auto move = [&](TPoint to) {
                    Move({int(to.X * zoom / 100) - view.ViewX(), int(to.Y * zoom / 100) - view.ViewY()});
                };
                // Leaves the link first. Otherwise the state of the round before could pass for a
                // hit.
                move({0, 0});
                EXPECT_EQ(hover, pxiPdfHoverOther) << turnsPage << turn << " " << zoom;
                move(seen);
                EXPECT_EQ(hover, pxiPdfHoverLink) << turnsPage << turn << " " << zoom;
            }
}

TEST_F(PdfViewer, SearchingGoesRoundTheDocument) {
    // Each search goes on from the last hit: page 0, then page 3, then round to page 0. The
    // capitals show that case is ignored.
    for (const int page : {0, 3, 0}) {
        ASSERT_TRUE(pdf.Find({"FIRST"}));
        EXPECT_EQ(pdf.PageIndex(), page);
    }
    // The word does stand in the document, on page 1, but the search is at page 0 and must not
    // find it with this argument.
    EXPECT_FALSE(pdf.Find({"Bravo"}, false));
    ASSERT_TRUE(pdf.Find({"first", false, true}));
    EXPECT_EQ(pdf.PageIndex(), 3);

    pdf.FindDialog("charlie turned");
    Key(Qt::Key_Return, {}, view.findChild<QLineEdit*>());
    // The dialog searches on its own time after the key, so the result has to be waited for.
    EXPECT_TRUE(WaitUntil([&] { return pdf.PageIndex() == 2; }));
}

TEST_F(PdfViewer, APageThatIsTurnedBackIsAsTheFileHasIt) {
    const auto turn = [&](int page, int quarters) {
        // The mask keeps the sum within 0 to 3, also for a turn back: (0 - 1) & 3 = 3.
        pdf.SetPageRotation(page, TPXPdfPageRotation((pdf.GetPageRotation(page) + quarters) & 3));
    };
    for (int quarters = 1; quarters <= 4; ++quarters) {
        view.Proc().Rotate(90);
        // Four quarters bring the page back to the state of the file, so only the first three
        // leave something to save.
        EXPECT_EQ(view.Modified(), quarters < 4);
    }
    turn(0, 1);
    turn(1, 2);
    // The turns of two pages are interleaved, so that each page must be compared with its own
    // state in the file. Undoing one of them isn't enough.
    turn(0, -1);
    EXPECT_TRUE(view.Modified());
    turn(1, 2);
    EXPECT_FALSE(view.Modified());

    turn(0, 1);
    // Saving makes the turned page the state to compare with. From here on, turning it back is the
    // change.
    Saved();
    EXPECT_FALSE(view.Modified());
    turn(0, -1);
    EXPECT_TRUE(view.Modified()) << "the file has it turned";

    const std::function<void()> otherChanges[] = {[&] { view.SetModified(true); },
                                                  [&] { pdf.MovePages({0}, 1); },
                                                  [&] { pdf.PasteFromClipboard(20, 150); }};
    QGuiApplication::clipboard()->setText("text");
    for (const auto& change : otherChanges) {
        // Declares the current state to be the saved one, whatever the round before has left.
        view.SetModified(false);
        EXPECT_FALSE(view.Modified());
        turn(0, 1);
        change();
        // Takes back only the turn. The other change, made in between, must keep the document
        // modified.
        turn(0, -1);
        EXPECT_TRUE(view.Modified()) << &change - otherChanges;
    }

    // A page that comes back to its place isn't a change either.
    view.SetModified(false);
    turn(0, 1);
    pdf.MovePages({0}, 2);
    // The page is upright again, but it lies at index 2 instead of 0, so the order still differs
    // from the file.
    turn(2, -1);
    EXPECT_TRUE(view.Modified());
    pdf.MovePages({2}, 0);
    EXPECT_FALSE(view.Modified());
    pdf.DeletePages(2);
    EXPECT_TRUE(view.Modified());
}

TEST_F(PdfViewer, PageCommandsChangeTheOpenFile) {
    pdf.SetPageIndex(1);
    view.Proc().Rotate(90);
    // Rotate() turns counter-clockwise for a positive angle, while the page's rotation is counted
    // clockwise: 360 - 90 = 270.
    EXPECT_EQ(pdf.GetPageRotation(1), pxpr270Clockwise);
    EXPECT_TRUE(pdf.DocModified());
    ASSERT_TRUE(pdf.DeletePages(0));
    // The page that was current moves up from 1 to 0 and remains the current one.
    EXPECT_EQ(pdf.PageIndex(), 0);
    // One page is gone already, so index 2 is now the last page of the sample. "Bravo" and
    // "Charlie" are left.
    ASSERT_TRUE(pdf.DeletePages(2));
    EXPECT_FALSE(pdf.ImportPages(TestData("pdf/make.py"), {}, -1));
    // Nothing has been saved yet, so the file still has its four pages. Page ranges count from 1,
    // which makes "2" the page with "Bravo", and -1 appends it.
    ASSERT_TRUE(pdf.ImportPages(file, "2", -1));
    EXPECT_EQ(TextOf(Saved()), "Bravo secret|Charlie turned|Bravo secret");
}

TEST_F(PdfViewer, AnObjectIsDraggedRetypedAndCut) {
    const QRectF before = BoxOfWord(file, "Second");
    view.SetMouseInteractGeneral({miPdfSelectObject, miPdfSelectAnnotation});
    Drag({{50, 93}, {70, 123}});
    EXPECT_EQ(pdf.SelectedObject(), 1);
    // The drag goes from 50, 93 to 70, 123, so the word must have moved by 20, 30 in the saved
    // file.
    EXPECT_EQ(BoxOfWord(Saved(), "Second").toRect(), before.translated(20, 30).toRect());

    DoubleClick({70, 123});
    auto* editor = dynamic_cast<TPXEdit*>(view.LayersTextEditor());
    ASSERT_TRUE(editor);
    EXPECT_EQ(editor->palette().color(QPalette::Text), QColor(Qt::blue)) << "as on the page";
    view.SetModified(false);
    Key(Qt::Key_X, "x", editor);
    EXPECT_TRUE(view.Modified()) << "who opens another file now is asked first";
    // Text that isn't confirmed yet counts as a change as long as it differs from the object's
    // text. Taking the letter away again leaves nothing to save.
    Key(Qt::Key_Backspace, {}, editor);
    EXPECT_FALSE(view.Modified());
    Key(Qt::Key_S, "s", editor);
    // Return takes the typed text over into the page, so the change now outlasts the editor.
    Key(Qt::Key_Return, {}, editor);
    EXPECT_TRUE(view.Modified());
    Click({240, 30});
    EXPECT_EQ(pdf.SelectedAnnotation(), 3);
    Key(Qt::Key_Delete);
    // The second line has been moved, but the first is still in its place, and cutting must now
    // take this one instead of the deleted annotation.
    Click({50, 33});
    ASSERT_TRUE(view.Proc().CutToClipboard());
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "Alpha first");
    EXPECT_TRUE(TextOf(Saved()).startsWith("Second blocks|")) << TextOf(file).toStdString();
}

TEST_F(PdfViewer, NotesAreSavedAndPrintedOnThePageThatTheyWereDrawnOver) {
    pdf.SetAllowLayers(true);
    view.Proc().SetAutoUndo(true);
    // The layers below are added by code rather than by the mouse, and Undo() is tested on them,
    // so changes by code have to be recorded as well.
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    const auto write = [&](const QString& note) {
        view.LayersAdd(pxsRectangle, TRect{150, 40, 200, 80}, clBlue, 1, clBlue);
        view.LayersAdd(note, 12, clBlack, "Arial", TFontStyles{}, 120, 110);
        view.LayersDeselectAll();
        EXPECT_TRUE(view.Modified());
    };
    // Page 1 gets no notes, so its picture can tell at the end whether one has strayed onto it.
    const QImage clean = PictureOf(file, 1);
    for (const int page : {0, 2, 3}) {
        SCOPED_TRACE(page);
        pdf.SetPageIndex(page);
        pdf.SetViewRotation(page == 3 ? pxpr90Clockwise : pxprNormal);
        write(QString("note%1").arg(page));
        // A save that fails, here for want of the folder, must not mark the notes as saved.
        EXPECT_FALSE(SavePicture(view, folder.filePath("no/folder.pdf")));
        EXPECT_TRUE(view.Modified());
        ASSERT_TRUE(SavePicture(view, file));
        EXPECT_FALSE(view.Modified());
        const QImage shown = Shown(), stored = PictureOf(file, page);
        const QTransform turn = QTransform().rotate(page == 3 ? 90 : 0);
        // The file holds the page upright, while page 3 is shown turned, so the stored picture is
        // turned before it is compared with the screen.
        const QImage upright = stored.transformed(turn);
        EXPECT_LT(Difference(shown.copy(upright.rect()), upright).Share, 0.02);

        // After a save, the notes are still layers.
        view.Proc().Undo();
        // Takes back only the text. The page itself counts as one layer, so 3 becomes 2: page and
        // rectangle.
        EXPECT_EQ(view.LayersCount(), 2);
        EXPECT_TRUE(pdf.DocValid());
        view.Proc().Redo();
        EXPECT_EQ(view.LayersCount(), 3);
    }
    const TPrintedPages printed;
    ASSERT_TRUE(pdf.Print(false, "Sample", false));
    const QImage paper = printed.Pages()[3];
    const auto count = [](const QImage& picture) {
        int blue = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                blue += picture.pixel(x, y) == qRgb(0, 0, 255);
        return blue;
    };
    // Page 3 is current and its notes are still layers over it, so this shows that printing draws
    // them as well.
    EXPECT_GT(count(paper), 1000);

    pdf.SetPageIndex(1);
    EXPECT_EQ(view.LayersCount(), 1);
    // The steps that could be undone belonged to the layers of page 3, which have now been drawn
    // into their page.
    EXPECT_FALSE(view.Proc().CanUndo());
    ASSERT_TRUE(SavePicture(view, file));
    for (const char* note : {"note0", "note2", "note3"})
        EXPECT_EQ(TextOf(file).count(note), 1) << note;
    EXPECT_EQ(PictureOf(file, 1), clean);
    EXPECT_TRUE(IsSound(file));

    // The notes must not move to the next file either.
    write("gone");
    ASSERT_TRUE(view.IO().LoadFromFile(Sample(), true));
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_FALSE(view.Proc().CanUndo() || view.Modified());
}

TEST_F(PdfViewer, NotesStayLayersWhenTheirPagesAreLeftAsTheyAre) {
    pdf.SetAllowLayers(true);
    view.LayersAdd(pxsRectangle, TRect{150, 40, 200, 80}, clBlue, 1, clBlue);
    // These three commands fail: the pages are 0 to 3, so there is no index 9, no place 4 and no
    // seventh page to import. The next line sets the rotation that the page already has. None of
    // them may draw the layer into the page.
    EXPECT_FALSE(pdf.DeletePages(9));
    EXPECT_FALSE(pdf.MovePages({0}, 4));
    EXPECT_FALSE(pdf.ImportPages(file, "7", -1));
    pdf.SetPageRotation(0, pdf.GetPageRotation(0));
    EXPECT_EQ(view.LayersCount(), 2);
    ASSERT_TRUE(pdf.MovePages({0}, 3));
    EXPECT_EQ(view.LayersCount(), 1) << "the note has gone with its page";
    EXPECT_NE(PictureOf(Saved(), 3), PictureOf(file, 0));
}

TEST_F(PdfViewer, WhoHearsThatNotesWereDrawnMayCloseTheDocumentOrOpenAnother) {
    pdf.SetAllowLayers(true);
    for (const bool opens : {false, true}) {
        pdf.LoadFromFile(file);
        view.LayersAdd(pxsRectangle, TRect{150, 40, 200, 80}, clBlue, 1, clBlue);
        view.OnUserInteraction = [&](auto&, TPXUserInteractionEvent event, int) {
            if (event == pxiPdfDocChanged)
                opens ? pdf.LoadFromFile(file) : pdf.Close();
        };
        // The deletion first draws the notes into the page, which is reported. The document it was
        // meant for is gone after that, so it must give up and not delete a page of the one opened
        // instead.
        EXPECT_FALSE(pdf.DeletePages(0));
        // Has to be removed before the next round, so that it can't act on the loading and drawing
        // there.
        view.OnUserInteraction = {};
        EXPECT_EQ(pdf.PageCount(), opens ? 4 : 0);
    }
}

// The two engines count the pages of this document differently, so that it can't be changed.
TEST_F(PdfViewer, NotesThatCannotBeDrawnStayInTheirPlaceAndThatIsToldOnce) {
    QByteArray damaged = ReadFile(Sample());
    // The replacement has the same length, so the places of the objects in the file stay right.
    damaged.replace("/Count 4", "/Count 3");
    TMemoryStream stream(damaged);
    pdf.LoadFromStream(stream);
    pdf.SetAllowLayers(true);
    pdf.SetShowAllPages(true);
    view.LayersAdd(pxsRectangle, TRect{150, 40, 200, 80}, clBlue, 1, clBlue);
    int errors = 0;
    view.OnUserInteraction = [&](auto&&, TPXUserInteractionEvent event, auto&&...) {
        errors += event == pxiPdfError;
    };
    // Scrolls step by step beyond page 0, which is 200 high, so its note should be drawn into it.
    // That fails here, and the further steps must not report it again.
    for (int y = 300; y < 420; y += 10)
        view.SetViewY(y);
    EXPECT_EQ(errors, 1);
    TPXPdfViewerDefaults settings = pdf.Settings();
    settings.DPI = 144;
    pdf.SetSettings(settings);
    // A new resolution would need the page to be rendered again under its notes. As they can't be
    // drawn into it, the old setting stays.
    EXPECT_EQ(pdf.Settings().DPI, 72);
    EXPECT_EQ(view.LayersCount(), 2);
}

TEST_F(PdfViewer, APageSavedAsAPictureNeverGivesItsDocumentsNameToTheNextFile) {
    const QString page = folder.filePath("page.png"), next = folder.filePath("next.png");
    TPXBitmap(30, 20, clRed).Write(next);
    for (const bool later : {false, true}) {
        ASSERT_TRUE(OpenPicture(view, {file}));
        view.IO().AsyncMode = later;
        int ended = 0;
        const auto count = [&](TPXWorkOutcome outcome) { ended += outcome == TPXWorkOutcome::Done; };
        EXPECT_TRUE(SavePicture(view, page, true, count));
        EXPECT_EQ(view.IO().Params().Filename, file) << "it stays the document that is open";
        // With AsyncMode the save may still be running when the next file is opened. Its end must
        // not put the document's name back over the new one.
        EXPECT_TRUE(SavePicture(view, page, true, count) && OpenPicture(view, {next}, count));
        // Two saves and one opening report their end, whether at once or later.
        EXPECT_TRUE(WaitUntil([&] { return ended == 3; }));
        EXPECT_EQ(view.IO().Params().Filename, next);
        EXPECT_EQ(view.PXBitmap()->Width(), 30);
        view.IO().AsyncMode = false;
    }
}

TEST_F(PdfViewer, ADocumentMayBeSavedAsSoonAsItIsHeardOf) {
    int saved = 0;
    view.OnImageChange = [&](TPixolanView&) {
        // The handler runs in the middle of opening, so the document must be complete by then.
        // Saving from there must not disturb the opening either.
        EXPECT_GT(pdf.PageCount(), 0) << "nobody hears of the empty view in between";
        saved += view.LayersSaveMergedTo(folder.filePath("copy.png"), false);
        view.IO().SaveToFile(folder.filePath("copy.pdf"), 0);
    };
    EXPECT_TRUE(OpenPicture(view, {file}));
    EXPECT_GT(saved, 0);
    EXPECT_EQ(pdf.PageCount(), 4);
    EXPECT_FALSE(view.Modified());
}

TEST_F(PdfViewer, ThePageAndItsNotesStayWhenAnotherFileCannotBeOpened) {
    pdf.SetAllowLayers(true);
    pdf.SetPageIndex(2);
    view.LayersAdd(pxsRectangle, TRect{10, 10, 30, 30}, clLime, 1, clLime);
    EXPECT_FALSE(OpenPicture(view, {TestData("pdf/make.py")}));
    EXPECT_EQ(pdf.PageIndex(), 2);
    EXPECT_EQ(view.LayersCount(), 2);
}

TEST_F(PdfViewer, MayGoWhileItAsksForAPassword) {
    const QString locked = TestData("pdf/protected.pdf");
    std::unique_ptr<TPixolanView> doomed;
    const TTypedPassword user([&] {
        // Destroys the view while it waits for the answer. The password is right, so the calls
        // below end for want of the view, not of the password.
        doomed.reset();
        return "sesame";
    });
    const auto begin = [&]() -> TPixolanView& {
        doomed = std::make_unique<TPixolanView>();
        doomed->PdfViewer().SetEnabled(true);
        return *doomed;
    };
    // The general loader reports the loss of the view by false, while the calls of the PDF part
    // throw.
    EXPECT_FALSE(begin().IO().LoadFromFile(locked, true));
    EXPECT_THROW(begin().PdfViewer().LoadFromFile(locked), EControlDestroyed);
    begin().PdfViewer().LoadFromFile(file);
    // The document itself needs no password and opens normally, so the view is lost only during
    // the import.
    EXPECT_THROW(doomed->PdfViewer().ImportPages(locked, {}, -1), EControlDestroyed);
    EXPECT_FALSE(doomed);
}

// The page has more pixels than are rendered in one piece. The note lies across the edge of two pieces.
TEST_F(PdfViewer, APageIsPrintedAtAnyResolution) {
    TPXBitmap black(595, 842, clBlack);
    TPixolanIO(black).SaveToFilePDF(file); // on A4
    ASSERT_TRUE(view.IO().LoadFromFile(file, true));
    pdf.SetAllowLayers(true);
    // The numbers are fractions of the 595 by 842 page: 0.1 and 0.8 of the width, 0.7 and 0.9 of
    // the height. The checks below use the fractions, as they hold at whatever resolution the
    // paper is looked at.
    view.LayersAdd(pxsRectangle, TRect{60, 590, 476, 758}, clLime, 1, clLime);
    const TPrintedPages printed;
    Printer().SetResolution(700);
    ASSERT_TRUE(pdf.Print(false, "Black", false));
    Printer().SetResolution(100);
    const QImage paper = printed.Pages().value(0);
    const QRect page = BoxOfColor(paper, Qt::black), note = BoxOfColor(paper, Qt::green);
    EXPECT_NEAR(note.left(), page.left() + page.width() * 0.1, 2);
    EXPECT_NEAR(note.right(), page.left() + page.width() * 0.8, 2);
    EXPECT_NEAR(note.top(), page.top() + page.height() * 0.7, 2);
    EXPECT_NEAR(note.bottom(), page.top() + page.height() * 0.9, 2);

    const QImage thumbnail =
        QImage::fromData(Output("pdftocairo", {"-r", "14", "-png", "-singlefile", printed.FileName(), "-"}));
    // Looks down the middle of the page for a light seam between the pieces. Black and the green
    // of the note both have no red, so only a gap can raise it. The ends are left out, as paper
    // may show there.
    for (int y = 10; y < thumbnail.height() - 10; ++y)
        EXPECT_LT(thumbnail.pixelColor(thumbnail.width() / 2, y).red(), 8) << y;
}

// The program that signed the document didn't add the field to the form.
TEST_F(PdfViewer, AnElectronicSignatureIsNotDestroyedUnasked) {
    const QString contract = folder.filePath("contract.pdf");
    // Makes a signed document of the sample: the text field becomes a signature with a byte range,
    // its old value goes, and the form's list of fields is emptied. The path must come last, since
    // sed takes the rest of the line after "w" as the file name.
    Output("sed", {"s|/FT /Tx|/FT /Sig /V << /Type /Sig /ByteRange [0 1 2 3] /Contents (Signed) >>|;"
                   "s|/V (Filled in)||;s|/Fields [^]]*]|/Fields [ ]|;w " +
                       contract,
                   Sample()});
    ASSERT_TRUE(view.IO().LoadFromFile(contract, true));
    EXPECT_EQ(WayBackInto(contract, view.IO()), TWayBack::WholeFile);
    EXPECT_EQ(LossByReplacing(contract, view.IO()), "");
    pdf.SetPageRotation(0, pxpr180);
    // While nothing was changed, the file could be written back whole. A turned page means a new
    // file, to which the signature no longer applies.
    EXPECT_STREQ(WayBackInto(contract, view.IO()).Obstacle, "its electronic signature would be lost");
    EXPECT_NE(LossByReplacing(contract, view.IO()), "");

    // Saving under another name is allowed, as the signed file remains. The new one must then
    // carry no signature.
    view.IO().SaveToFile(file, 0);
    EXPECT_EQ(WayBackInto(file, view.IO()), TWayBack::WholeFile);
    EXPECT_FALSE(Output("qpdf", {"--qdf", file, "-"}).contains("ByteRange")) << "it would pass for a forgery";
    EXPECT_TRUE(IsSound(file));
}

TEST_F(PdfViewer, APageThatIsAsLargeAsThePaperIsPrintedAtItsSize) {
    QFile drawing(file);
    ASSERT_TRUE(drawing.open(QFile::WriteOnly));
    drawing.write("%PDF-1.4\n1 0 obj\n<< /Type /Catalog /Pages 2 0 R >>\nendobj\n"
                  "2 0 obj\n<< /Type /Pages /Count 1 /Kids [3 0 R] >>\nendobj\n"
                  "3 0 obj\n<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents 4 0 R >>\nendobj\n"
                  "4 0 obj\n<< /Length 30 >>\nstream\n0 1 0 rg 108 144 396 504 re f  \nendstream\nendobj\n"
                  "trailer << /Root 1 0 R /Size 5 >>\n%%EOF\n");
    drawing.close();
    pdf.LoadFromFile(file);
    const TPrintedPages printed;
    ASSERT_TRUE(pdf.Print(false, "Drawing", true));
    const QRect box = BoxOfColor(PictureOf(printed.FileName()), Qt::green);
    EXPECT_NEAR(box.left(), 108, 1);
    EXPECT_NEAR(box.top(), 144, 1);
    EXPECT_NEAR(box.width(), 396, 1);
    EXPECT_NEAR(box.height(), 504, 1);
}

TEST_F(PdfViewer, EveryPageIsPrinted) {
    const TPrintedPages printed;
    ASSERT_TRUE(pdf.Print(false, "Sample", false));
    const QList<QImage> pages = printed.Pages();
    ASSERT_EQ(pages.size(), 4);
    // White paper would have a green of 255. A value of 0 shows that the content at this place,
    // right of and below the middle, was printed too.
    EXPECT_EQ(QColor(pages[0].pixel(pages[0].rect().center() + QPoint(139, 83))).green(), 0);
}

}
