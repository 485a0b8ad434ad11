/*
 * Checks that the letters of a page are read in the order in which they were meant, and that the
 * text can be found and marked where it is seen. Pages are written by hand through WritePage or
 * saved from a view with text layers, and then loaded again. Find gives a range of the text,
 * TextOf turns a range into boxes, and CaretAt turns a point back into a position, so the tests
 * can play them against each other. Many cases show one line on pages that are stored turned or
 * upside down, because only what is seen may count. Three tests ask the structure engine directly
 * what it passes on for reading.
 */
#include <gtest/gtest.h>

#include "io/pixolanio.h"
#include "pdf/judges.h"
#include "pdf/pxxPdfiumCore.h"
#include "support/read_file.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// Completes an object whose number the caller has written, such as "5 0 obj ". The length is taken
// from the array, so bytes of zero in the content do no harm.
QByteArray StreamOf(const QByteArray& bytes) {
    return "<< /Length " + QByteArray::number(bytes.size()) + " >> stream\n" + bytes + "\nendstream endobj\n";
}

// These are entries without the surrounding brackets, so a test can add its own widths or table of
// letters. The font is one of the standard ones and needs no font file in the document.
const QByteArray Helvetica = "/Type /Font /Subtype /Type1 /BaseFont /Helvetica";

// Each test gets its own fixture and thus its own folder, which is removed with all that is in it.
// Within a test the same file is written over for each case, so a document has to be loaded after
// its page was written.
class PdfReadingOrder : public testing::Test {
protected:
    // Writes a document with one page. `frame` has its box and rotation. `objects` begin with number 5.
    void WritePage(const QByteArray& frame, const QByteArray& fonts, const QByteArray& content,
                   const QByteArray& objects = {}) {
        // The stream is a temporary object and closes the file at the end of the statement, so it
        // is complete when it is loaded. There is no table of objects, and readers have to search
        // for them. The size of 12 leaves room for objects up to number 11.
        TFileStream(file, fmCreate)
            .WriteBytes("%PDF-1.7\n1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj\n"
                        "2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj\n"
                        "3 0 obj << /Type /Page /Parent 2 0 R /Contents 4 0 R /MediaBox " +
                        frame + " /Resources << /Font << " + fonts + " >> >> >> endobj\n4 0 obj " +
                        StreamOf(content) + objects + "trailer << /Root 1 0 R /Size 12 >>\n%%EOF\n");
    }

    // The folder has to stand before the file name, as members are initialised in this order and
    // the name is made from the folder's path.
    const QTemporaryDir folder;
    const QString file = folder.filePath("lines.pdf");
};

TEST_F(PdfReadingOrder, LinesInTwoDirectionsAreReadFoundAndMarkedAsTheyWereWritten) {
    const std::pair<const char*, const char*> cases[] = {
        {"עברית with English (and 12) סוף.", "English"},
        {"המחיר הוא 12.50 ש\"ח (כולל מע\"מ)", "12.50"},
        {"קובץ report.pdf נשמר", "report.pdf"},
        {"השתמשו ב-Pixolan כדי לפתוח PDF, ואז שמרו.", "לפתוח"},
        {"He said \"שלום עולם\" (twice), and left.", "שלום עולם"},
        {"תאריך: 01/02/2027", "תאריך"},
        {"اللغة العربية with English (and 12) نهاية", "نهاية"},
        {"العدد ١٢٣ هنا", "١٢٣"},
        {"هاتف 04-1234567 الآن بعد 15% خصم", "الآن"},
        {"שלום 👍 PDF סוף", "סוף"}};
    for (const auto& [line, word] : cases) {
        SCOPED_TRACE(line);
        TPixolanView view;
        view.Assign(TPXBitmap(600, 100, clWhite));
        view.LayersAdd(QString(line), 18, clBlack, QString("DejaVu Sans"), TFontStyles(), 9, 20);
        view.IO().SaveToFile(file, 0);
        TPdfDocument document;
        document.LoadFromFile(file);
        const QString text = document.PageText(0).Text;
        EXPECT_EQ(text.trimmed().toStdString(), line);
        ASSERT_FALSE(document.Objects(0).empty());
        EXPECT_EQ(document.Objects(0)[0].GetText().trimmed().toStdString(), line);
        const std::optional<TPdfTextRange> hit = document.Find(0, {word}, 0);
        ASSERT_TRUE(hit);
        QRectF box;
        for (const QRectF& part : document.TextOf(0, *hit).Boxes)
            box |= part;
        // The carets are set just inside the left and right edges of the word as it is seen. In a
        // word that runs from right to left the left edge has the higher position. For the date
        // line it is 5 at the left and 0 at the right, while "English" in the first line gives 11
        // and 18. So the smaller one is taken as the start.
        const int left = document.CaretAt(0, {box.left() + 0.1, box.center().y()});
        const int right = document.CaretAt(0, {box.right() - 0.1, box.center().y()});
        EXPECT_EQ(text.mid(std::min(left, right), std::abs(right - left)).toStdString(), word);
        // Turning the page changes where the letters are seen but must not change the order in
        // which they are read.
        document.SetPageRotation(0, pxpr90Clockwise);
        EXPECT_EQ(document.PageText(0).Text.trimmed().toStdString(), line);
    }
}

TEST_F(PdfReadingOrder, TheSmallWordsOfAListStayLines) {
    TPixolanView view;
    view.Assign(TPXBitmap(1600, 200, clWhite));
    // Short words below one another could be taken for a column of upright letters, which is read
    // downwards as one line. They start at the same left edge, 24 pixels apart.
    for (const auto& [word, y] : {std::pair("Milk", 10), {"Eggs", 34}, {"Bread", 58}})
        view.LayersAdd(QString(word), 9, clBlack, QString("DejaVu Sans"), TFontStyles(), 20, y);
    view.IO().SaveToFile(file, 0);
    TPdfDocument document;
    document.LoadFromFile(file);
    EXPECT_EQ(document.PageText(0).Text.toStdString(), "Milk\r\nEggs\r\nBread");
}

TEST_F(PdfReadingOrder, CopiesForReadingTextLeaveOutPictures) {
    TPXBitmap noise(200, 200, clWhite);
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 200; ++x)
            noise.SetPixels(x, y, {uint8_t(x * x * y), uint8_t(x * y * y >> 3), uint8_t(x * x + 7 * y * y)});
    TPixolanView view;
    view.Assign(noise);
    view.IO().SaveToFile(file, 0);
    const auto structure = Engine<IPdfStructureEngine>().Open(ReadFile(file), {});
    // The same page is written twice. Just the second call passes a transform, and its result has
    // to be free of the picture.
    EXPECT_GT(structure->WriteVariants(0, {}).size(), 10000);
    EXPECT_LT(structure->WriteVariants(0, {}, QTransform()).size(), 2000);
}

TEST_F(PdfReadingOrder, LettersThatAreDrawnOneByOneMakeALineHoweverTheirPageIsTurned) {
    // The first three pages look alike, and so do those with a vertical line. The next ones are seen upside
    // down, one of them with the unseen letters of a scan. The last one has a number that is too long.
    const QByteArray across = " BT /F 20 Tf 150 50 Td (Q) Tj 15.6 0 Td (u) Tj 11.1 0 Td"
                              " (i) Tj 4.4 0 Td (c) Tj 10 0 Td (k) Tj ET",
                     down = " BT /F 20 Tf 150 80 Td (Q) Tj 0 -16 Td (u) Tj 0 -16 Td"
                            " (i) Tj 0 -16 Td (c) Tj 0 -16 Td (k) Tj ET";
    // The numbers at the end are how many objects the page has and where the word's left edge is
    // seen. The word starts at 150 and is about 51 wide. Upright it begins near 151, and upside
    // down it runs back to 150 - 51 = 99. Letters below one another stay five objects, though they
    // are read as one word. Unseen letters and the page with the long number give no object at
    // all, but their text is still read.
    const std::tuple<const char*, QByteArray, size_t, int> pages[] = {
        {"[0 0 300 100] /Rotate 0", across, 1, 151},
        {"[0 0 100 300] /Rotate 90", "0 1 -1 0 100 0 cm" + across, 1, 151},
        {"[0 0 300 100] /Rotate 180", "-1 0 0 -1 300 100 cm" + across, 1, 151},
        {"[0 0 300 100] /Rotate 0", down, 5, 151},
        {"[0 0 100 300] /Rotate 90", "0 1 -1 0 100 0 cm" + down, 5, 151},
        {"[0 0 300 100] /Rotate 180", across, 1, 99},
        {"[0 0 300 100] /Rotate 180", "3 Tr" + across, 0, 99},
        {"[0 0 300 100] /Rotate 0", "-1 0 0 -1 300 100 cm" + across, 1, 99},
        {"[0 0 100 300] /Rotate 90", "0 0 99999999999999999999 9 re n 0 1 -1 0 100 0 cm" + across, 0, 151}};
    for (const auto& [frame, content, objects, left] : pages) {
        SCOPED_TRACE(std::string(frame) + ' ' + content.toStdString());
        WritePage(frame, "/F << " + Helvetica + " >>", content);
        TPdfDocument document;
        document.LoadFromFile(file);
        EXPECT_EQ(document.PageText(0).Text.toStdString(), "Quick");
        QRectF box;
        for (const QRectF& part : document.PageText(0).Boxes)
            box |= part;
        EXPECT_NEAR(box.left(), left, 2);
        ASSERT_EQ(document.Objects(0).size(), objects);
        // Just a page with a single object has the whole word in it, so its text and place can be
        // compared.
        if (objects == 1) {
            EXPECT_EQ(document.Objects(0)[0].GetText().toStdString(), "Quick");
            EXPECT_NEAR(document.Objects(0)[0].GetBoundsEx().Left, left, 2);
        }
    }
}

TEST_F(PdfReadingOrder, TheLastLetterOfAWordIsMarkedWhereATableRunsDownThePage) {
    // The matrix turns the lines so that they run down the page. "Milk" starts 50 points below the
    // top and is about 35.5 long, so it ends near 85.5. The point at 85 lies in the last part of
    // the k, and the caret has to come after it, at 4, and not in the gap before the number, which
    // begins at 150.
    WritePage("[0 0 100 300]", "/F << " + Helvetica + " >>",
              "0 -1 1 0 0 300 cm BT /F 20 Tf 50 70 Td (Milk) Tj 100 0 Td (30) Tj"
              " -100 -30 Td (Eggs) Tj 100 0 Td (12) Tj ET");
    TPdfDocument document;
    document.LoadFromFile(file);
    EXPECT_EQ(document.PageText(0).Text.toStdString(), "Milk 30\r\nEggs 12");
    EXPECT_EQ(document.CaretAt(0, {75, 85}), 4);

    // Now each letter of the word is drawn by itself and there is no table. The same point must
    // give the same position.
    WritePage(
        "[0 0 100 300]", "/F << " + Helvetica + " >>",
        "0 -1 1 0 0 300 cm BT /F 20 Tf 50 70 Td (M) Tj 16.7 0 Td (i) Tj 4.4 0 Td (l) Tj 4.4 0 Td (k) Tj ET");
    document.LoadFromFile(file);
    EXPECT_EQ(document.PageText(0).Text.toStdString(), "Milk");
    EXPECT_EQ(document.CaretAt(0, {75, 85}), 4);
}

TEST_F(PdfReadingOrder, LinesThatRunInAnotherDirectionThanMostAreReadAndMarkedWhole) {
    const QByteArray most = "BT /F 20 Tf 20 250 Td (Upright) Tj 0 -30 Td (lines) Tj ET ",
                     other = " cm BT /F 20 Tf 0 0 Td (Q) Tj 15.6 0 Td (u) Tj 11.1 0 Td"
                             " (i) Tj 4.4 0 Td (c) Tj 10 0 Td (k) Tj ET";
    // Each case has the matrix for the word, a point inside its first letter and one inside its
    // last, counted from the upper left corner. In the first case the baseline starts at 150, 100
    // from below, which is 200 from above, and the word runs up by 51 to 149. The last two words
    // lie partly or wholly outside of the page, and they have to be read and marked as well.
    const std::tuple<const char*, QPointF, QPointF> cases[] = {{"0 1 -1 0 150 100", {145, 195}, {145, 150}},
                                                               {"-1 0 0 -1 150 100", {145, 205}, {100, 205}},
                                                               {"0 -1 1 0 150 100", {155, 205}, {155, 250}},
                                                               {"0 1 -1 0 150 -9", {145, 305}, {145, 259}},
                                                               {"0 1 -1 0 900 100", {895, 195}, {895, 150}}};
    for (const auto& [place, start, end] : cases) {
        SCOPED_TRACE(place);
        WritePage("[0 0 300 300]", "/F << " + Helvetica + " >>", most + place + other);
        TPdfDocument document;
        document.LoadFromFile(file);
        EXPECT_EQ(document.PageText(0).Text.toStdString(), "Upright\r\nlines\r\nQuick");
        // "Upright" and "lines" take 7 and 5 letters, and each of the two line breaks takes 2. So
        // the turned word begins at 7 + 2 + 5 + 2 = 16 and ends at 21.
        EXPECT_EQ(document.CaretAt(0, start), 16);
        EXPECT_EQ(document.CaretAt(0, end), 21);
        QRectF box;
        for (const QRectF& part : document.TextOf(0, {16, 5}).Boxes)
            box |= part;
        // The box gets a margin of two points, as the points were chosen near its edges.
        EXPECT_TRUE(box.adjusted(-2, -2, 2, 2).contains(start)) << box.x() << ' ' << box.y();
        EXPECT_TRUE(box.adjusted(-2, -2, 2, 2).contains(end)) << box.right() << ' ' << box.bottom();
    }
}

// Chinese and Japanese letters are as wide as high. Narrow ones stand below one another in tables.
TEST_F(PdfReadingOrder, ColumnsOfUprightLettersAreReadAsLines) {
    // The columns are read downwards, and the right one comes first. Letters of 20 points that
    // follow at steps of 20 belong together, and a step of 24 leaves a blank, as in "ABCD E". The
    // last cases are lists and tables below a heading, where the same arrangement has to stay
    // separate lines.
    const std::pair<const char*, const char*> cases[] = {
        // a heading, a turned word, two digits side by side, and letters that are spaced out
        {"/F 20 Tf 1 0 0 1 50 280 Tm (H) Tj 14.4 0 Td (e) Tj 11.1 0 Td (a) Tj 11.1 0 Td (d) Tj"
         " /W 20 Tf 1 0 0 1 200 250 Tm (A) Tj 0 -20 Td (B) Tj"
         " /F 20 Tf 0 -1 1 0 202 246 Tm (word) Tj /W 20 Tf 1 0 0 1 200 187 Tm (C) Tj 0 -20 Td (D) Tj"
         " /F 20 Tf 1 0 0 1 200 147 Tm (1) Tj 10 0 Td (2) Tj /W 20 Tf 1 0 0 1 200 127 Tm (E) Tj"
         " 1 0 0 1 150 250 Tm (F) Tj 0 -26 Td (G) Tj 0 -36 Td (H) Tj",
         "Head\r\nABwordCD12E\r\nF G H"},
        // two short columns alone
        {"/W 20 Tf 1 0 0 1 200 250 Tm (A) Tj 0 -20 Td (B) Tj 0 -20 Td (C) Tj 0 -20 Td (D) Tj 0 -24 Td (E) Tj"
         " 1 0 0 1 170 250 Tm (F) Tj 0 -20 Td (G) Tj 0 -20 Td (H) Tj 0 -20 Td (I) Tj 0 -24 Td (J) Tj",
         "ABCD E\r\nFGHI J"},
        // three digits that are wider than their square, and four narrowed ones
        {"/W 20 Tf 1 0 0 1 200 250 Tm (A) Tj"
         " /F 20 Tf 1 0 0 1 193 230 Tm (1) Tj 11.1 0 Td (0) Tj 11.1 0 Td (0) Tj"
         " /W 20 Tf 1 0 0 1 200 208 Tm (B) Tj"
         " /F 20 Tf 0.45 0 0 1 200 188 Tm (2) Tj 11.1 0 Td (0) Tj 11.1 0 Td (2) Tj 11.1 0 Td (7) Tj"
         " /W 20 Tf 1 0 0 1 200 168 Tm (C) Tj",
         "A100B2027C"},
        // the font of the column is set before that of the heading
        {"/W 20 Tf ET"
         " q BT /F 20 Tf 20 280 Td (H) Tj 14.4 0 Td (e) Tj 11.1 0 Td (a) Tj 11.1 0 Td (d) Tj ET Q"
         " BT 200 250 Td (A) Tj 0 -20 Td (B) Tj 0 -20 Td (C) Tj",
         "Head\r\nABC"},
        {"/F 20 Tf 1 0 0 1 20 280 Tm (A list of three lines) Tj /W 20 Tf 1 0 0 1 20 250 Tm (A) Tj"
         " 0 -27.5 Td (B) Tj 0 -27.5 Td (C) Tj",
         "A list of three lines\r\nA\r\nB\r\nC"},
        // digits, and a dash that ends where they do
        {"/F 20 Tf 1 0 0 1 20 280 Tm (A table of four rows) Tj 1 0 0 1 200 250 Tm (7) Tj 0 -20 Td (8) Tj"
         " /W 20 Tf -8.9 -20 Td (-) Tj /F 20 Tf 8.9 -20 Td (9) Tj",
         "A table of four rows\r\n7\r\n8\r\n-\r\n9"}};
    for (const auto& [letters, text] : cases) {
        // The font W has the shapes of Helvetica, but its 95 widths, for the codes 32 to 126, are
        // all 1000. Each of its letters is thus as wide as the font is high, like a Chinese one.
        WritePage("[0 0 300 300]",
                  "/F << " + Helvetica + " >> /W << " + Helvetica + " /FirstChar 32 /Widths [" +
                      QByteArray("1000 ").repeated(95) + "] >>",
                  "BT " + QByteArray(letters) + " ET");
        TPdfDocument document;
        document.LoadFromFile(file);
        EXPECT_EQ(document.PageText(0).Text.toStdString(), text);
        // This word is only in the first case, and it takes the two digits side by side as one
        // step of the column.
        const std::optional<TPdfTextRange> word = document.Find(0, {"D12E"}, 0);
        if (!word)
            continue;
        QRectF box; // of three squares, where they are seen
        for (const QRectF& part : document.TextOf(0, *word).Boxes)
            box |= part;
        // The baselines of D, 12 and E are 133, 153 and 173 below the top of the page. A box that
        // was laid along a line from left to right would be wider than 30 or not high enough.
        EXPECT_TRUE(QRectF(195, 112, 30, 65).contains(box) && box.height() > 45)
            << box.x() << ' ' << box.y() << ' ' << box.width() << ' ' << box.height();
        EXPECT_EQ(document.Objects(0).front().GetText().toStdString(), "Head");
    }
}

TEST_F(PdfReadingOrder, TextsAreReadWithoutTheFiguresAroundThem) {
    // The content is full of traps. A comment has an open bracket, and so has the inline picture,
    // whose six bytes, three by two in grey, contain " EI " as well. Whoever stops at the first EI
    // takes that bracket for the start of a string and swallows the text. The text itself has m, l
    // and f, which are also the names of drawing commands, but it has to stay.
    WritePage("[0 0 100 300] /Rotate 90", "/F << " + Helvetica + " >>",
              "0 1 -1 0 100 0 cm q 1 0 0 1 5 5 cm 0 0 9 9 re f Q % 5 m (\n"
              "BI /W 3 /H 2 /BPC 8 /CS /G ID  EI (\1 EI /A << /B (a > \\) 5 m) >> BDC"
              " q [3 2] 0 d BT /F 20 Tf 50 50 Td (6 m \\) (l) f) Tj ET 0 0 m 5 5 l S Q EMC");
    const auto structure = Engine<IPdfStructureEngine>().Open(ReadFile(file), {});
    const QByteArray left = structure->TextContent(0).Bytes;
    // These are remains of the filled box, the dash pattern and the line.
    for (const char* figure : {"re f", " 0 d", "5 5"})
        EXPECT_FALSE(left.contains(figure)) << left.toStdString();
    // The document is then read in the usual way, where the text must come out with its brackets
    // and without the backslash.
    TPdfDocument document;
    document.LoadFromFile(file);
    EXPECT_EQ(document.PageText(0).Text.toStdString(), "6 m ) (l) f");
}

TEST_F(PdfReadingOrder, ASmallFileWithAnEndlessPageTakesLittleMemory) {
    const QByteArray turn = "q 0 1 -1 0 0 0 cm ";
    for (const int megabytes : {10, 70}) {
        // qCompress puts four bytes with the length in front of the zlib data, and a PDF filter
        // doesn't expect them. The piece is 18 bytes long and opens a level that is never closed,
        // so it packs extremely well.
        const QByteArray packed = qCompress(turn.repeated((megabytes << 20) / turn.size())).mid(4);
        // This second object 4 takes the place of the empty content that WritePage has written,
        // since the later one counts when a reader has to search for the objects.
        WritePage("[0 0 300 100]", {}, {},
                  "4 0 obj << /Filter /FlateDecode /Length " + QByteArray::number(packed.size()) +
                      " >> stream\n" + packed + "\nendstream endobj\n");
        const auto structure = Engine<IPdfStructureEngine>().Open(ReadFile(file), {});
        // A page that unpacks to 10 megabytes is read to its end and has no text operations. At 70
        // megabytes the reading has to stop with an error rather than fill the memory.
        if (megabytes > 64)
            EXPECT_THROW(structure->TextContent(0), EPdfError);
        else
            EXPECT_TRUE(structure->TextContent(0).Operations.empty());
    }
}

TEST_F(PdfReadingOrder, LettersAreReadInOrderHoweverAProgramDrawsAndTellsThem) {
    // The left side is what the page draws, mostly with letters that stand for Hebrew ones: a, b
    // and c are the first three. "(cba)" is drawn from left to right, so it is seen as a Hebrew
    // word and has to be read from its right end. Digits keep their own direction within such a
    // line.
    const std::pair<const char*, const char*> cases[] = {
        {"(cba 12) Tj", "12 אבג"},
        {"[(a)1100(b)1100(c)] TJ", "אבג"}, // each letter is drawn left of the one before
        {"(\\(b\\) a) Tj", "א (ב)"},       // the brackets are told as they are seen
        {"(\\)b\\( a) Tj", "א (ב)"},       // as they were written
        {"(mls) Tj", "سلام"},              // one shape stands for two letters
        {"/Span << /ActualText <FEFF05B8> >> BDC (x) Tj EMC (a) Tj", "אָ"}, // the page spells a mark out
        {"/Span << /ActualText <FEFF05D205D1> >> BDC (x) Tj EMC (a) Tj", "אגב"},
        {"/Span << /ActualText <FEFF05D005B8> >> BDC (a) Tj EMC 1 0 0 1 250 50 Tm (b) Tj", "ב אָ"},
        // browsers draw a vowel mark first, above its letter
        {"(cba ) Tj /Span << /ActualText <FEFF05D005B8> >> BDC 41 15 Td (x) Tj -3 -15 Td (a) Tj EMC",
         "אָ אבג"},
        // letters of a word stand at different heights, and a blank is drawn alone
        {"(a) Tj 12 9 Td (b) Tj 12 -9 Td (c) Tj 12 0 Td ( ) Tj 3 0 Td (a) Tj", "א גבא"},
        {"1 0 0 1 50 50 Tm (a) Tj 1 0 0 1 62 59 Tm (b) Tj 1 0 0 1 50 25 Tm (c) Tj", "בא\r\nג"},
        {"(a) Tj /Span << /ActualText <FEFF200C> >> BDC 11 0 Td ( ) Tj EMC 0 0 Td (b) Tj", "ב\u200Cא"},
        {"(\\362\\361\\360) Tj", "אבג"}, // from a range that begins with other letters
        {"(def) Tj (a) Tj", "א٤٫٦"},
        {"(cba cba) Tj 0 -25 Td (xyz a) Tj",
         "אבג אבג\r\nא xyz"},                                   // the page tells the second line's direction
        {"/G 20 Tf (ba) Tj", "אב"},                             // a font without a table
        {"/H 20 Tf -1 0 0 1 100 50 Tm [<05D005D1>] TJ", "אב"}}; // mirror writing, as in scans
    for (const auto& [drawn, words] : cases)
        for (const auto& [turn, place] :
             {std::pair("0", ""), {"90", ""}, {"180", ""}, {"270", ""}, {"0", "-1 0 0 -1 200 100 cm "}}) {
            // The second range maps code 80 to 0560, so F2, which is \\362 in the drawn string,
            // gives 0560 + 72 = 05D2, the third Hebrew letter. The code of l stands for two Arabic
            // letters. When the shapes are put in reading order, these two must not be swapped.
            const QByteArray letters = "2 beginbfrange <61> <63> <05D0>\n<80> <FF> <0560> endbfrange\n"
                                       "7 beginbfchar <20> <0020> <6C> <06440627> <6D> <0645>\n<73> <0633>"
                                       " <64> <0664> <65> <066B> <66> <0666> endbfchar";
            // The three fonts tell their letters in different ways: F by a table, G only by the
            // names of its shapes, and H by codes of two bytes. In H the map has 5D2 entries, in
            // hexadecimal, just enough for the last code 05D1, and all lead to one shape. So the
            // letters can't be guessed from their looks.
            WritePage("[0 0 200 100] /Rotate " + QByteArray(turn), "/F 5 0 R /G 7 0 R /H 8 0 R",
                      QByteArray(place) + "BT /F 20 Tf 100 50 Td " + drawn + " ET",
                      "5 0 obj << " + Helvetica +
                          " /ToUnicode 6 0 R /Encoding << /Differences [0 /a] >> >> endobj\n6 0 obj " +
                          StreamOf(letters) + "7 0 obj << " + Helvetica +
                          " /Encoding << /Differences [97 /afii57664 /afii57665] >> >> endobj\n"
                          "8 0 obj << /Type /Font /Subtype /Type0 /BaseFont /Helvetica /Encoding /Identity-H"
                          " /ToUnicode 9 0 R /DescendantFonts [10 0 R] >> endobj\n"
                          "10 0 obj << /Type /Font /Subtype /CIDFontType2 /BaseFont /Helvetica /DW 500"
                          " /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >>"
                          " /CIDToGIDMap 11 0 R >> endobj\n9 0 obj " +
                          StreamOf("1 beginbfrange <05D0> <05D1> <05D0> endbfrange") + "11 0 obj " +
                          StreamOf(QByteArray("\0A", 2).repeated(0x5D2))); // one shape for all letters
            TPdfDocument document;
            document.LoadFromFile(file);
            EXPECT_EQ(document.PageText(0).Text.trimmed().toStdString(), words)
                << place << drawn << " turned by " << turn;
        }
}

TEST_F(PdfReadingOrder, LettersAtDifferentHeightsAreMarkedWhereTheyStand) {
    // Both pages look alike, but the second one is stored on its side.
    for (const auto& [frame, turn] :
         {std::pair("[0 0 300 100] /Rotate 0", ""), {"[0 0 100 300] /Rotate 90", "0 1 -1 0 100 0 cm"}}) {
        SCOPED_TRACE(frame);
        // The steps of 23 and 34 are a little more than the widths of two and three letters at
        // 11.1 each, so the parts follow one another closely, and the middle one is raised by 9.
        // Read from the right, the b is the third letter of one word.
        WritePage(frame, "/F << " + Helvetica + " /ToUnicode 5 0 R >>",
                  QByteArray(turn) + " BT /F 20 Tf 50 50 Td (aa) Tj 23 9 Td (aba) Tj 34 -9 Td (a) Tj ET",
                  "5 0 obj " + StreamOf("1 beginbfrange <61> <62> <05D0> endbfrange"));
        TPdfDocument document;
        document.LoadFromFile(file);
        EXPECT_EQ(document.PageText(0).Text.toStdString(), "אאבאאא");
        const std::optional<TPdfTextRange> hit = document.Find(0, {"ב"}, 0);
        ASSERT_TRUE(hit);
        const TPdfText raised = document.TextOf(0, *hit);
        ASSERT_EQ(raised.Boxes.size(), 1u);
        // The raised baseline is 59 from below and so 41 from above, the other one is at 50. A box
        // for the whole line would have the same bottom for both.
        EXPECT_NEAR(raised.Boxes[0].bottom(), 41, 1);
        EXPECT_NEAR(document.PageText(0).Boxes[0].bottom(), 50, 1);
        ASSERT_FALSE(document.Objects(0).empty());
        // A b reaches about 14 points above its baseline, so the object's top is 41 - 14 = 27. The
        // object includes the raised letters.
        EXPECT_NEAR(document.Objects(0)[0].GetBoundsEx().Top, 27, 1);
    }
}

TEST_F(PdfReadingOrder, AWordIsFoundInItsPlaceBehindShapesWithoutLetters) {
    // The codes 2 and 3 draw shapes that stand for no letter. If they were counted in the text but
    // not among the boxes, or the other way round, everything behind them would be marked in the
    // wrong place.
    WritePage("[0 0 300 100]", "/F << " + Helvetica + " >>",
              "BT /F 20 Tf 10 50 Td (\\002ab\\002\\003) Tj 100 0 Td (secret) Tj ET");
    TPdfDocument document;
    document.LoadFromFile(file);
    const std::optional<TPdfTextRange> hit = document.Find(0, {"secret"}, 0);
    ASSERT_TRUE(hit);
    const TPdfText found = document.TextOf(0, *hit);
    ASSERT_EQ(found.Boxes.size(), 1u);
    // The word starts at 110 and is about 54 points wide. Both limits are just below this, so a
    // box that slipped to another letter or lost one at its end is noticed.
    EXPECT_GT(found.Boxes[0].left(), 109);
    EXPECT_GT(found.Boxes[0].width(), 50);
    // The way back must agree: the left edge of the box leads to the position at which the word
    // was found.
    EXPECT_EQ(document.CaretAt(0, {found.Boxes[0].left(), 50}), hit->First);
}

}
