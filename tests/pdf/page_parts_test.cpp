/*
 * Opens pages of PDF documents as layers and checks that the layers together still show what the
 * page does, while its texts and pictures stand apart. Small documents are written by hand:
 * OnePage wraps a content stream, and Text, Picture and Settings make the pieces of it. The table
 * of cases reads each document twice, once through LayersImport and once through AsOnePicture, and
 * compares the merged layers with that picture. The later tests turn to what surrounds the import:
 * undoing it, what may happen while a password is asked for, and the tie between the layers and
 * the document's file.
 */
#include <gmock/gmock.h>

#include "foundation/pxsettings.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "pdf/judges.h"
#include "pdf/pxxPdfiumCore.h"
#include "processing/pixolanproc.h"
#include "support/pictures.h"
#include "support/test_data.h"
#include "support/typed_password.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;
using namespace pixolan::judges;

namespace {

// Returns a document of one page without a table of its objects, which readers can find by themselves.
QByteArray OnePage(const QByteArray& content, const QByteArray& keys = "/MediaBox [0 0 300 200]") {
    // The form Tint covers the whole page with yellow and sets its blend mode itself. A page that
    // just says "/Tint Do" therefore blends without a sign of it in its own content. One case also
    // uses the form as the look of a highlight.
    const QByteArray tints = "/Multiply gs 1 1 0 rg 0 0 300 200 re f";
    // Group 6 is switched off here, so whatever a page encloses in "/OC /Hidden BDC" and "EMC"
    // must not be seen. The form and the page share object 5 as their resources, which is how the
    // form finds its own blend mode.
    return "%PDF-1.5\n"
           "1 0 obj << /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [6 0 R] /D << /OFF [6 0 R] >> >> "
           ">> "
           "endobj\n"
           "2 0 obj << /Type /Pages /Count 1 /Kids [3 0 R] >> endobj\n"
           "3 0 obj << /Type /Page /Parent 2 0 R /Resources 5 0 R /Contents 4 0 R " +
           keys +
           " >> endobj\n"
           "4 0 obj << /Length " +
           QByteArray::number(content.size()) + " >> stream\n" + content +
           "\nendstream endobj\n"
           "5 0 obj << /Font << /F 7 0 R >> /Properties << /Hidden 6 0 R >> /XObject << /Tint 8 0 R >>"
           " /ExtGState << /Multiply << /BM /Multiply >> /Normal << /BM /Normal >> /Half << /ca 0.5 >> >> >> "
           "endobj\n"
           "6 0 obj << /Type /OCG /Name (Hidden) >> endobj\n"
           "7 0 obj << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> endobj\n"
           "8 0 obj << /Type /XObject /Subtype /Form /BBox [0 0 300 200] /Resources 5 0 R /Length " +
           QByteArray::number(tints.size()) + " >> stream\n" + tints +
           "\nendstream endobj\n"
           "trailer << /Root 1 0 R >>\n";
}

// The place is the start of the baseline, counted from the lower left corner of the page. The text
// is filled in last, so a percent sign with a number in it stays as it is. It isn't escaped, so
// brackets in it must come in pairs.
QByteArray Text(int x, int y, const QByteArray& text) {
    return QByteArray("BT /F 12 Tf %1 %2 Td (%3) Tj ET\n")
        .replace("%1", QByteArray::number(x))
        .replace("%2", QByteArray::number(y))
        .replace("%3", text);
}

// Writes "/S0 gs /S1 gs" and so on, and repeats the whole row. With 900 names and 300 rounds a
// page changes its settings 270,000 times. None of the names is in the resources that OnePage
// writes.
QByteArray Settings(int count, int times) {
    QByteArray settings;
    for (int i = 0; i < count; ++i)
        settings += "/S" + QByteArray::number(i) + " gs ";
    return settings.repeated(times);
}

// Draws one green pixel, which the matrix stretches to the size of the picture. "90 0 0 20 20 100"
// makes it 90 wide and 20 high with its lower left corner at 20, 100. The surrounding q and Q keep
// the matrix away from what follows.
QByteArray Picture(const QByteArray& place) {
    return "q " + place + " cm BI /W 1 /H 1 /CS /RGB /BPC 8 /F /AHx ID 20a040> EI Q\n";
}

// This is the yardstick for the layers, as the same bytes are read without taking the page apart.
// A failed read is only reported and doesn't end the test, since the function has to return a
// picture.
QImage AsOnePicture(const QByteArray& document) {
    TMemoryStream stream(document);
    TPXBitmap picture;
    EXPECT_TRUE(picture.Read(stream, ioPDF));
    return ImageOf(picture);
}

// Layer 0 is left out because it holds the paper and all that couldn't be taken apart. Pictures
// add an empty string, so their number and their place between the texts are compared too.
QStringList NamesAboveBackground(TPixolanView& view) {
    QStringList names;
    for (int i = 1; i < view.LayersCount(); ++i)
        names << view.GetLayer(i).Name();
    return names;
}

TEST(PdfPageAsLayers, ShowsWhatThePageDoesAndItsTextsAndPicturesCanBeMoved) {
    // The red box covers 30 to 50 across and 140 to 170 up. A text that starts at 20, 150 runs
    // underneath it, so there the box has to become a layer between texts. A text at 100, 20 isn't
    // touched, and the box can stay on the paper.
    const QByteArray box = "1 0 0 rg 30 140 20 30 re f\n";
    // An empty list of names means that the page stays one picture, because taking it apart would
    // be useless or cost too much. Even then it has to look right, as the comparison below is made
    // for every case.
    const struct {
        const char* What;
        QByteArray Document;
        QStringList Names; // a picture has no name
    } cases[] = {
        {"lines make a paragraph, also around an underlined one",
         OnePage(Text(20, 180, "One") + Text(20, 166, "two") + "20 164 m 40 164 l S\n" +
                 Text(20, 152, "three") + "BT /F 24 Tf 20 126 Td (Heading) Tj ET"),
         {"One two three", "Heading"}},
        {"a text is cut where it jumps, and keeps the colour and the steps that were set before",
         OnePage("BT /F 12 Tf 1 0 0 rg 20 180 Td (One) Tj 0 -14 TD (two) Tj 0 -50 Td (Three) Tj T* (four) Tj"
                 " 0 -50 Td 3 1 (Five) \" ET\n" +
                 Text(150, 180, "Six")),
         {"One two", "Three four", "Five", "Six"}},
        {"the next column is another text",
         OnePage(Text(20, 180, "One") + Text(20, 166, "two") + Text(150, 180, "Three") +
                 Text(150, 166, "four")),
         {"One two", "Three four"}},
        {"a box lies between two texts",
         OnePage(Text(20, 150, "Below") + box + Text(35, 160, "Above")),
         {"Below", "", "Above"}},
        {"a translucent box", OnePage(Text(20, 150, "Below") + "/Half gs " + box), {"Below", ""}},
        {"a drawing that covers nothing stays on the paper", OnePage(Text(100, 20, "Text") + box), {"Text"}},
        {"strips are one picture",
         OnePage(Picture("90 0 0 20 20 100") + Picture("90 0 0 20 20 80") + Picture("50 0 0 50 200 20")),
         {"", ""}},
        {"photographs on a larger one, and beside a form",
         OnePage("q .2 0 0 .2 0 0 cm /Tint Do Q " + Picture("150 0 0 150 100 40") +
                 Picture("50 0 0 50 120 60") + Text(20, 180, "Text")),
         {"", "", "", "Text"}},
        {"a clipped text",
         OnePage("q 20 100 40 9 re W n " + Text(20, 95, "Clipped") + "Q " + Text(20, 20, "Whole")),
         {"Clipped", "Whole"}},
        {"what is seen through letters",
         OnePage(Text(20, 180, "Before") +
                 "q BT /F 60 Tf 7 Tr 20 60 Td (Hole) Tj ET 1 0 0 rg 0 0 300 90 re f Q " +
                 Text(20, 20, "After")),
         {"Before", "Hole", "After"}},
        {"what blends stays with what is below it",
         OnePage(Text(20, 150, "Below") + "/Multiply gs " + box + "/Normal gs " + Text(20, 20, "Later")),
         {"Later"}},
        {"a form that blends by itself",
         OnePage(Text(20, 150, "Below") + "/Tint Do " + Text(20, 20, "Later")),
         {"Later"}},
        {"a marker darkens what it touches, and a note has no look of its own",
         OnePage(Text(20, 150, "Marked") + Text(20, 20, "Plain"),
                 "/MediaBox [0 0 300 200] /Annots [<< /Type /Annot /Subtype /Highlight /F 4"
                 " /Rect [20 140 50 170] /AP << /N 8 0 R >> >>"
                 " << /Type /Annot /Subtype /Text /Rect [200 150 220 170] /Contents (Note) >>]"),
         {"Plain"}},
        {"a hidden text",
         OnePage("/OC /Hidden BDC " + Text(20, 150, "Hidden") + "EMC " + Text(20, 20, "Shown")),
         {"Shown"}},
        {"a turned and cropped page",
         OnePage(box + Text(20, 150, "Turned"),
                 "/MediaBox [0 0 300 200] /CropBox [10 20 290 190] /Rotate 90"),
         {"Turned"}},
        {"a large page, whose sides aren't whole points",
         OnePage(box + Text(1000, 700, "Far"), "/MediaBox [0 0 1200.9 800.9]"),
         {"Far"}},
        {"a long text is named by its beginning",
         OnePage(Text(20, 150, QByteArray("word ").repeated(20))),
         {QString("word ").repeated(10) + "..."}},

        {"a scan with the words that were read on it",
         OnePage(Picture("300 0 0 200 0 0") + "3 Tr " + Text(20, 150, "Invisible")),
         {}},
        {"more texts than anybody can use",
         OnePage((Text(20, 150, "A") + Text(20, 20, "B")).repeated(10'000)),
         {}},
        {"more settings than can be compared", OnePage(Settings(900, 300) + Text(20, 150, "A")), {}},
        {"endless nesting",
         OnePage(Text(20, 150, "A") + QByteArray("q ").repeated(100'000) + Text(20, 20, "B")),
         {}},
    };
    for (const auto& [what, document, names] : cases) {
        SCOPED_TRACE(what);
        TPixolanView view;
        TMemoryStream stream(document);
        // The background counts as a layer, so even a page that isn't taken apart gives 1.
        EXPECT_EQ(view.LayersImport(stream, ioPDF, false, 0), names.size() + 1);
        EXPECT_EQ(NamesAboveBackground(view), names);
        // The lowest layer is paper. If it had transparent places where texts were lifted off,
        // they would show when a text is moved.
        EXPECT_FALSE(view.GetLayer(0).Bitmap()->HasAlphaChannel());
        TPXBitmap merged;
        view.LayersSaveMergedTo(merged, false);
        const TDifference difference = Difference(ImageOf(merged), AsOnePicture(document));
        EXPECT_LT(difference.Mean, 0.02);
        EXPECT_EQ(difference.Share, 0);
    }
}

TEST(PdfPageAsLayers, APartIsWhereItIsOnAPageWhoseSidesAreNoWholePoints) {
    TPdfDocument document;
    TMemoryStream stream(OnePage("80 0 9 300 re f 0 80 300 9 re f", "/MediaBox [0 0 100.9 99.9]"));
    document.LoadFromStream(stream);
    // At 20 pixels for a point the page of 100.9 by 99.9 points has 2018 by 1998 pixels, and the
    // upright bar begins at pixel 1600. If the width were cut to 100 points, the bar would begin
    // near 1614, and a part would no longer match the same piece of the whole.
    const TPdfDocument::TRendering rendering{{2018, 1998}};
    const QImage whole = document.RenderPart(0, rendering, {0, 0, 2018, 1998});
    for (const TRect part : {Bounds(1500, 100, 500, 600), Bounds(300, 1300, 1600, 600)})
        EXPECT_LT(Difference(document.RenderPart(0, rendering, part), whole.copy(part.ToQt())).Share, 0.0001);
}

TEST(PdfPageAsLayers, NotesAndFilledInFieldsAreThere) {
    TPixolanView view;
    view.LayersImport(Sample(), false, 3);
    EXPECT_EQ(NamesAboveBackground(view), QStringList({"Delta first", "Filled in"}));
}

TEST(PdfPageAsLayers, AppendedOnesCanBeTakenBack) {
    TPixolanView view;
    view.show();
    view.PXBitmap()->Allocate(50, 40, clRed);
    // The import is a change made by code and not by a user, so it needs this option besides the
    // automatic undo to be recorded.
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    view.Proc().SetAutoUndo(true);
    EXPECT_EQ(view.LayersImport(Sample(), true, 1), 3); // the page, its text and its picture
    EXPECT_EQ(view.LayersCount(), 4);
    // One step takes back all three layers, and the red picture that was there before keeps its
    // size.
    view.Proc().Undo();
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_EQ(view.PXBitmap()->Width(), 50);
}

TEST(PdfPageAsLayers, TheViewMayGoWhileAPasswordIsAskedFor) {
    auto view = std::make_unique<TPixolanView>();
    // The password is right, as the next test opens the same document with it. The opening can
    // fail here only because the view is gone. After the callback returns, the reference that
    // OpenPicture was given no longer leads to an object.
    const TTypedPassword user([&] {
        view.reset();
        return "sesame";
    });
    EXPECT_FALSE(OpenPicture(*view, {.FileName = TestData("pdf/protected.pdf"), .AsLayers = true}));
    EXPECT_FALSE(view);
}

TEST(PdfPageAsLayers, NothingElseIsOpenedWhileAPasswordIsAskedFor) {
    TPixolanView view;
    // The second opening starts inside the first one, on the same view. It has to throw and leave
    // the first one undisturbed, which then ends with its own file name in the parameters.
    const TTypedPassword user([&] {
        EXPECT_THROW(OpenPicture(view, {.FileName = Sample()}), EPXException);
        return "sesame";
    });
    EXPECT_TRUE(OpenPicture(view, {.FileName = TestData("pdf/protected.pdf"), .AsLayers = true}));
    EXPECT_EQ(view.IO().Params().Filename, TestData("pdf/protected.pdf"));
    EXPECT_TRUE(OpenPicture(view, {.FileName = Sample()})) << "the view is free again";
}

// If the layers were saved under the document's name, its other pages would be lost.
TEST(PdfPageAsLayers, OpenedOnesAreNoWayBackIntoTheDocument) {
    TPixolanView view;
    // The page is chosen by the end of the name, which is not part of the file name that the view
    // keeps.
    ASSERT_TRUE(OpenPicture(view, {.FileName = Sample() + "::1", .AsLayers = true}));
    EXPECT_EQ(view.LayersCount(), 3);
    EXPECT_EQ(view.IO().Params().Filename, Sample());
    EXPECT_EQ(view.IO().Params().DpiX(), PXGlobalSettings().PdfViewerDefaults().DPI);
    EXPECT_EQ(WayBackInto(Sample(), view.IO()), TWayBack::None);
    EXPECT_FALSE(view.CanSeek(pxioSeekNext, false)) << "the next page would lie below the texts of this one";

    // Saving under a new name is still possible. The copy is then read for its parameters alone,
    // to see that the title and the size in pixels have come along.
    const QTemporaryDir folder;
    const QString copy = folder.filePath("copy.pdf");
    ASSERT_TRUE(SavePicture(view, copy));
    TPixolanIO io;
    ASSERT_TRUE(io.ParamsFromFile(copy, false));
    EXPECT_EQ(io.Params().PDF_Title, "Sample");
    EXPECT_EQ(io.Params().Width, view.PXBitmap()->Width());
    EXPECT_EQ(io.Params().Height, view.PXBitmap()->Height());
}

}
