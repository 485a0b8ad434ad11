/*
 * Loads, changes and saves PDF documents and judges the results with other programs as well as
 * with this one. The loading tests write small files by hand or lock them with qpdf, and open them
 * through TPixolanIO, TIOParams or TPdfDocument, partly from several threads or from inside a
 * handler. The tests of the fixture change a freshly loaded sample and examine the file that
 * Saved() writes: its words, its picture, its raw objects or its structure. Many numbers rest on
 * the four pages of the sample, which begin with Alpha on page 0, Bravo on page 1 and Charlie on
 * page 2.
 */
#include <semaphore>
#include <thread>

#include <QApplication>
#include <QElapsedTimer>
#include <QInputDialog>
#include <QScopeGuard>
#include <QTimer>

#include <gmock/gmock.h>

#include "bitmap/lists/multi_bitmap.h"
#include "foundation/containers/dictionary.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/questions.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "params/multi_params.h"
#include "pdf/document/page_space.h"
#include "pdf/document/shared_document.h"
#include "pdf/judges.h"
#include "pdf/pxpdf.h"
#include "pdf/pxxPdfiumCore.h"
#include "support/pictures.h"
#include "support/printed_pages.h"
#include "support/processor_time.h"
#include "support/read_file.h"
#include "support/shell.h"
#include "support/typed_password.h"
#include "viewer/pixolanview.h"

using namespace pixolan;
using namespace pixolan::judges;

namespace {

// Gives each test a newly loaded sample and a folder of its own, so that no change reaches another
// test.
class PdfDocument : public testing::Test {
protected:
    PdfDocument() { document.LoadFromFile(Sample()); }

    // Writes the document as it is now and returns the path. Each call writes to the same path, so
    // a result of an earlier state has to be read before the next call. The stream is closed on
    // return, before the caller opens the file.
    QString Saved() {
        const QString file = folder.filePath("saved.pdf");
        TFileStream stream(file, fmCreate);
        document.SaveToStream(stream);
        return file;
    }

    QTemporaryDir folder;
    TPdfDocument document;
};

// Poppler's boxes are as high as the font, but those of this program are only as high as the letters.
bool LiesOn(const QRectF& ours, const QRectF& word) {
    // The box may stick out by 2 points. Only the longer sides are compared, because the height of
    // the letters differs from that of the font; in turned text the longer side is the height. The
    // limit of 0.85 rejects a box that covers only a part of the word.
    return word.adjusted(-2, -2, 2, 2).contains(ours) &&
           std::max(ours.width(), ours.height()) > 0.85 * std::max(word.width(), word.height());
}

TEST(PdfLoading, FilledFieldsAreSeenWhateverTheFileHasForThem) {
    TPdfDocument form;
    form.LoadFromFile(TestData("pdf/form.pdf"));
    QStringList lines;
    for (const QString& line : form.PageText(0).Text.split('\n', Qt::SkipEmptyParts))
        lines += line.trimmed();
    // If no installed font has the tick mark, its text is its number in the symbol font.
    lines.replaceInStrings("7", "✗");
    // The order in which fields and text come out doesn't matter here, only that each is there
    // once.
    lines.sort();
    EXPECT_EQ(lines, QStringList({"Assam", "Britain", "Ceylon", "First line", "Half seen", "Plain",
                                  "and a second one that is", "longer", "Łódź", "✗"}));
}

// The file has no appearance of the mark, so that the engine has to draw it.
TEST(PdfLoading, AMarkedPlaceIsSeenBesideAFormToo) {
    const auto shown = [](const char* mark, const char* fields) {
        // Each replacement is as long as the original, with blanks added where needed, so the
        // offsets in the file stay right.
        TMemoryStream bytes(ReadFile(Sample()).replace("/FreeText", mark).replace("/Fields", fields));
        TPdfDocument document;
        document.LoadFromStream(bytes);
        return document.RenderPart(0, {.Size = {300, 200}}, {0, 0, 300, 200});
    };
    // The mark has to look the same with and without a usable form. The last comparison, with an
    // unknown kind of mark, shows that it is drawn at all.
    const QImage marked = shown("/Square  ", "/Fields");
    EXPECT_EQ(marked, shown("/Square  ", "/NoForm"));
    EXPECT_NE(marked, shown("/Nothing ", "/Fields"));
}

// The engine draws none of these notes by itself.
TEST(PdfLoading, NotesWithoutAPictureAreSeenUnlessTheyAreHidden) {
    // None of these notes has an appearance of its own, so shapes, borders, arrows and text have
    // to be drawn from the other entries. The last two must not be seen: flag 2 hides a note, and
    // flag 32 keeps it off the screen.
    QByteArray notes;
    for (const char* note : {
             "/Polygon /Rect [10 10 190 90] /Vertices [20 20 60 80 180 30] /C [0 0 1] /IC [1 1 0]",
             "/FreeText /Rect [210 210 390 290] /Contents (Framed) /DA (1 0 0 rg /Helv 24 Tf)",
             "/FreeText /Rect [10 210 190 290] /Contents (Two lines of text) /DA (0 0 1 rg /Helv 24 Tf) /Q 1"
             " /C [1 1 0] /BS << /W 3 >>",
             "/Line /Rect [10 110 190 190] /L [20 120 180 180] /C [1 0 0] /BS << /W 6 >>"
             " /LE [/None /ClosedArrow] /IC [0 1 0]",
             "/PolyLine /Rect [210 110 390 190] /Vertices [220 120 260 180 380 130] /BS << /W 12 >> /CA 0.5",
             "/FreeText /Rect [210 10 290 90] /Contents (Hidden) /C [1 0 0] /F 2",
             "/Line /Rect [310 10 390 90] /L [320 20 380 80] /BS << /W 6 >> /F 32",
         })
        notes += "<< /Type /Annot /Subtype " + QByteArray(note) + " >>\n";
    const QTemporaryDir folder;
    const QString file = folder.filePath("notes.pdf");
    // The notes lie on a turned page too, where their places have to turn along.
    for (const QByteArray rotation : {"0", "90"}) {
        // The third page lies one level deeper in the page tree and gets its size from the topmost
        // node. The stream is a temporary object, so the file is closed before it is loaded.
        TFileStream(file, fmCreate)
            .WriteBytes(
                "%PDF-1.7\n"
                "1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj\n"
                "2 0 obj << /Type /Pages /Count 3 /Kids [3 0 R 4 0 R] /MediaBox [0 0 400 300] >> endobj\n"
                "3 0 obj << /Type /Page /Parent 2 0 R >> endobj\n"
                "4 0 obj << /Type /Pages /Parent 2 0 R /Count 2 /Kids [5 0 R 6 0 R] >> endobj\n"
                "5 0 obj << /Type /Page /Parent 4 0 R >> endobj\n"
                "6 0 obj << /Type /Page /Parent 4 0 R /Rotate " +
                rotation + " /Annots [" + notes + "] >> endobj\ntrailer << /Root 1 0 R /Size 7 >>\n%%EOF\n");
        TPdfDocument document;
        document.LoadFromFile(file);
        const QImage expected = PictureOf(file, 2);
        const TSize size{expected.width(), expected.height()};
        const QImage shown = document.RenderPart(2, {.Size = size}, {0, 0, size.Width, size.Height});
        // Letters and arrows may differ by a pixel.
        const auto coarse = [&](const QImage& page) {
            // Each pixel left stands for 20 by 20 of the page. A shifted edge hardly changes such
            // an average, but a missing or misplaced note does.
            return page.scaled(page.size() / 20, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        };
        EXPECT_LT(Difference(coarse(shown), coarse(expected)).Most, 40);
    }
}

TEST(PdfLoading, ALongNoteThatIsRepeatedForEverIsLeftOut) {
    // One million letters in a note that the page lists 5000 times would be five billion letters
    // to lay out.
    const QByteArray text(1'000'000, 'x');
    const QTemporaryDir folder;
    const QString file = folder.filePath("hostile.pdf");
    TFileStream(file, fmCreate)
        .WriteBytes("%PDF-1.7\n1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj\n"
                    "2 0 obj << /Type /Pages /Count 1 /Kids [3 0 R] /MediaBox [0 0 400 300] >> endobj\n"
                    "3 0 obj << /Type /Page /Parent 2 0 R /Annots [" +
                    QByteArray("4 0 R ").repeated(5000) +
                    "] >> endobj\n4 0 obj << /Type /Annot /Subtype /FreeText /Rect [9 9 99 99] /Contents (" +
                    text + ") >> endobj\ntrailer << /Root 1 0 R /Size 5 >>\n%%EOF\n");
    TPdfDocument document;
    document.LoadFromFile(file);
    QElapsedTimer timer;
    timer.start();
    // The note covers 9 to 99 points from the bottom, so the pixel at y = 250 of 300 would lie
    // inside it. White means that it was left out.
    EXPECT_EQ(document.RenderPart(0, {.Size = {400, 300}}, {0, 0, 400, 300}).pixelColor(50, 250), Qt::white);
    EXPECT_LT(timer.elapsed(), 10'000);
}

// The height of each page is the sum of its number and `extra`.
void PutLongDocument(const QString& fileName, int pages, int extra, int unusedBytes = 40'000'000) {
    QByteArray bytes = "%PDF-1.4\n", kids, table;
    int count = 0;
    // Notes the offset before it appends the object, so the rows of the table stand in the order
    // of the object numbers. A row must have exactly 20 bytes, which is why the offset is filled
    // up to 10 digits.
    const auto add = [&](const QByteArray& object) {
        table += QByteArray::number(bytes.size()).rightJustified(10, '0') + " 00000 n \n";
        bytes += QByteArray::number(++count) + " 0 obj " + object + " endobj\n";
    };
    // The first two objects are the catalog and the page tree, so page 0 is object 3. The calls of
    // `add` below have to keep this order.
    for (int page = 0; page < pages; ++page)
        kids += QByteArray::number(page + 3) + " 0 R ";
    add("<< /Type /Catalog /Pages 2 0 R >>");
    add("<< /Type /Pages /Count " + QByteArray::number(pages) + " /Kids [" + kids + "] >>");
    for (int page = 0; page < pages; ++page)
        add("<< /Type /Page /Parent 2 0 R /MediaBox [0 0 50 " + QByteArray::number(page + extra) + "] >>");
    // No page refers to this stream: it only makes the file long.
    add("<< /Length " + QByteArray::number(unusedBytes) + " >> stream\n" + QByteArray(unusedBytes, ' ') +
        "\nendstream");
    // The size counts the free entry 0 as well, and the start of the table is the length of
    // everything before it.
    const QByteArray size = QByteArray::number(count + 1), start = QByteArray::number(bytes.size());
    TFileStream file(fileName, fmCreate);
    file.WriteBytes(bytes);
    file.WriteBytes("xref\n0 " + size + "\n0000000000 65535 f \n" + table + "trailer << /Root 1 0 R /Size " +
                    size + " >>\nstartxref\n" + start + "\n%%EOF\n");
}

TEST(PdfLoading, ThePagesOfALongDocumentComeOneByOneWithoutOpeningItAnew) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("book.pdf");
    // Reads the parameters of one page by its index and gives 0 if that fails. A height shows
    // which page was read, as no two pages in a file have the same one.
    const auto heightOf = [&](int page) {
        TIOParams params;
        params.SetImageIndex(page);
        return params.Read(file, ioPDF) ? params.PDF_PaperHeight : 0;
    };
    // One has many bytes, the other many pages.
    for (const auto& [pages, unusedBytes] : {std::pair(5'000, 0), {100, 40'000'000}}) {
        PutLongDocument(file, pages, 50, unusedBytes);
        std::vector<int> heights(100);
        // Processor time is measured, so that waiting for a busy machine doesn't count.
        const TProcessorTime taken;
        std::vector<std::thread> threads;
        // The first thread takes pages 0, 4, 8 and so on, the second 1, 5, 9. Each place in
        // `heights` is written by one thread only, so the vector needs no lock.
        for (int first = 0; first < 4; ++first)
            threads.emplace_back([&, first] {
                for (int page = first; page < 100; page += 4)
                    heights[page] = heightOf(page);
            });
        for (std::thread& thread : threads)
            thread.join();
        EXPECT_LT(taken.Seconds(), 5) << pages;
        for (int page = 0; page < 100; ++page)
            EXPECT_EQ(heights[page], page + 50);
    }

    // A handler may load another page, and another document may replace the file.
    TPixolanIO io;
    int heightInHandler = 0;
    // The handler asks for page 7 while the same file is being loaded. The check for 0 keeps it
    // from doing so at each later step.
    io.OnProgress = [&](void*, int) {
        if (heightInHandler == 0)
            heightInHandler = heightOf(7);
    };
    EXPECT_TRUE(io.LoadFromFile(file, ioPDF));
    EXPECT_EQ(heightInHandler, 57);
    // The file changes under the same name: page 3 is now 3 + 90 high, and a document kept from
    // before would still answer 53.
    PutLongDocument(file, 100, 90);
    EXPECT_EQ(heightOf(3), 93);
}

// The reader may wait for the very thread that needs the document next.
TEST(PdfLoading, ALongDocumentIsOpenedAnewWhileItsReaderWaits) {
    const QTemporaryDir folder;
    const QString open = folder.filePath("book.pdf"), locked = folder.filePath("locked.pdf");
    PutLongDocument(open, 100, 50);
    // qpdf would drop the object that nothing refers to and compress the rest, and the locked file
    // would no longer be long.
    Shell(folder.path(), "qpdf --preserve-unreferenced --compress-streams=n "
                         "--encrypt sesame owner 256 -- book.pdf locked.pdf");
    const TTypedPassword user([] { return "sesame"; });
    // The reader stops at a different place for each file: in `goesOn` for the open one, and in
    // the question for the password for the locked one.
    for (const QString& file : {open, locked}) {
        std::binary_semaphore isWaiting(0), isLoaded(0);
        bool isFree = false;
        // Tells the main thread that the reader has stopped, then waits until that thread has
        // loaded the file. If the load in turn waited for the reader, only the 30 seconds would
        // end it, and isFree would be false.
        const auto wait = [&] {
            isWaiting.release();
            isFree = isLoaded.try_acquire_for(std::chrono::seconds(30));
        };
        std::thread reader([&] {
            // Questions are answered per thread, so the reader gets this answer and the main
            // thread that of `user`.
            QuestionsOfThisThread() = [&](const TPXQuestion&) {
                wait();
                return std::optional<QString>("sesame");
            };
            TFileStream stream(file, fmOpenRead);
            // Only the first call waits, and only for the open file; the later ones let the work
            // go on.
            const auto goesOn = [&, isFirst = file == open]() mutable {
                if (std::exchange(isFirst, false))
                    wait();
                return true;
            };
            const TSharedDocument document(stream, {}, file, goesOn);
            TPXBitmap page; // so large that drawing it surely takes long enough for a call of `goesOn`
            (*document).RenderPage(0, {{6000, 6000}}, page);
            isWaiting.release(); // even if `wait` hasn't been called
        });
        // The load must not begin before the reader is in the middle of its work, or the two would
        // not meet.
        isWaiting.acquire();
        TPixolanIO io;
        EXPECT_TRUE(io.LoadFromFile(file, ioPDF));
        isLoaded.release();
        reader.join();
        EXPECT_TRUE(isFree) << file.toStdString();
    }
}

TEST(PdfLoading, APageComesAsAPicture) {
    // Puts the old resolution back at the end, even if an assertion leaves the test early.
    const TTemporarily dpi(PXGlobalSettings().PdfViewerDefaults().DPI, 144);
    TPixolanIO io;
    // The number after "::" counts from 0, so 2 is the third page. Of four pages 3 is the last,
    // and 4 has to fail.
    ASSERT_TRUE(io.LoadFromFile(Sample() + "::2", true));
    EXPECT_LT(Difference(ImageOf(*io.PXBitmap()), PictureOf(Sample(), 2, 144)).Share, 0.01);
    EXPECT_EQ(io.Params().ImageCount(), 4);
    EXPECT_EQ(io.Params().DpiX(), 144);
    EXPECT_EQ(io.Params().PDF_Title, "Sample");
    EXPECT_FALSE(io.LoadFromFile(Sample() + "::4", true));

    // Here only the parameters are read, and they must give the size of the picture: 300 points at
    // 144 pixels per inch are 300 * 144 / 72 = 600.
    TPixolanIO measuring;
    ASSERT_TRUE(measuring.ParamsFromFile(Sample(), false));
    EXPECT_EQ(measuring.Params().FileType, ioPDF);
    EXPECT_EQ(measuring.Params().Width, 600);
}

TEST(PdfLoading, TheLargestPageHasRoomInMemory) {
    // 14400 points are 200 inches, so the width divided by 200 is the resolution. It has to be
    // reduced until the picture stays below 150 million pixels.
    const TPdfPageRaster raster = CalcPdfPageRaster({14400, 14400}, {});
    EXPECT_GT(raster.Size.Width, 10000);
    EXPECT_LT(int64_t(raster.Size.Width) * raster.Size.Height, 150'000'000);
    EXPECT_NEAR(raster.XRes * 200, raster.Size.Width, 1);
}

TEST(PdfLoading, APasswordIsAskedForAndDamageIsAnError) {
    TPixolanIO io;
    const QString locked = TestData("pdf/protected.pdf");
    // A password that is handed over asks no question. The next load uses the first two answers,
    // and the last one gives up after two wrong ones. The list is empty at the end only if no load
    // asked more or less often.
    QStringList answers{"wrong", "sesame", "wrong", "wrong"};
    const TTypedPassword user([&] { return answers.takeFirst(); });
    EXPECT_TRUE(io.LoadFromFilePDF(locked, -1, -1, "sesame"));
    EXPECT_TRUE(io.LoadFromFile(locked, ioPDF));
    EXPECT_FALSE(io.LoadFromFile(locked, ioPDF));
    EXPECT_TRUE(answers.isEmpty());

    TFileStream whole(Sample(), fmOpenRead);
    // The first 300 bytes have a valid beginning but not the rest of the document.
    TMemoryStream cut(whole.ReadBytes(300));
    EXPECT_FALSE(io.LoadFromStream(cut, ioPDF));
}

TEST(PdfLoading, AListThatIsFilledAnewMeanwhileGivesNoPageToOthers) {
    TPXMultiBitmap from, to;
    // While the password is asked for, the source list is emptied and gets a different picture.
    // The page that was to be copied is gone then, and the new picture must not be taken in its
    // place.
    const TTypedPassword user([&] {
        from.Clear();
        from.AppendImage(6, 4);
        return "sesame";
    });
    // The three ways to copy a picture to another list: all of them, one by its index, and from
    // the side of the source.
    for (const std::function<void()>& go : {std::function<void()>([&] { to.InsertImage(0, from); }),
                                            {[&] { to.InsertImage(0, from, 0); }},
                                            {[&] { from.AssignTo(0, to); }}}) {
        from.Clear();
        // The entry has only the name of a file, which is opened when the copy needs its picture.
        // That is when the question comes.
        from.SetImageFileName(from.AppendImage(), TestData("pdf/protected.pdf"));
        EXPECT_THROW(go(), EPXException);
        EXPECT_EQ(to.Count(), 0);
    }
}

// To open a document for each of its pages would take minutes if there are thousands.
TEST(PdfLoading, ADocumentIsOpenedOnceForTheParametersOfAllPages) {
    const QTemporaryDir folder;
    const QString locked = folder.filePath("locked.pdf");
    Shell(folder.path(), "qpdf --encrypt sesame owner 256 -- '" + Sample() + "' locked.pdf");
    int questions = 0;
    const TTypedPassword user([&] {
        ++questions;
        return "sesame";
    });
    // The four pages are read in one go, so one answer has to do for all of them.
    TIOMultiParams pages;
    ASSERT_TRUE(pages.Read(locked, ioPDF));
    EXPECT_EQ(questions, 1);
    ASSERT_EQ(pages.Count(), 4);
    for (int page = 0; page < 4; ++page) {
        TPixolanIO io;
        io.Params().SetImageIndex(page);
        // The same page is read by itself from the sample without a password, to compare the two.
        ASSERT_TRUE(io.ParamsFromFile(Sample(), ioPDF));
        const TIOParams& params = *pages.GetParams(page);
        EXPECT_EQ(params.ImageIndex(), page);
        EXPECT_EQ(params.Height, io.Params().Height);
        EXPECT_EQ(params.PDF_Title, io.Params().PDF_Title);
        EXPECT_EQ(params.Filename, locked);
    }
    EXPECT_FALSE(pages.Read(folder.filePath("none.pdf"), ioPDF));
}

// The program goes on while the password dialog is open.
TEST(PdfLoading, NothingElseIsLoadedWhileItAsksForThePassword) {
    const QString locked = TestData("pdf/protected.pdf");
    TPixolanView view;
    QTimer program;
    int refused = 0;
    // The event loop of the dialog lets this timer run while the outer load is still waiting. It
    // tries a second load of the same viewer, which has to throw, and then answers the dialog so
    // that the first one can end.
    program.callOnTimeout([&] {
        auto* question = qobject_cast<QInputDialog*>(QApplication::activeModalWidget());
        // The timer may fire before the dialog is open.
        if (!question)
            return;
        try {
            view.IO().LoadFromFile(Sample(), true);
        } catch (const EPXException&) {
            ++refused;
        }
        question->setTextValue("sesame");
        question->accept();
    });
    program.start(20);
    EXPECT_TRUE(view.IO().LoadFromFile(locked, ioPDF));
    // The second load was tried and refused once, and the name of the file shows that it has left
    // nothing behind.
    EXPECT_EQ(refused, 1);
    EXPECT_EQ(view.IO().Params().Filename, locked);
}

// The plug-in gets the size and the password in the parameters, where the program may have set options of its
// own.
TEST(PdfLoading, APlugInsOptionsHoldForOneLoad) {
    QStringList asked;
    auto plugIn = std::make_unique<TPXFileFormatInfo>();
    plugIn->FileType = ioPlugInPDFReader;
    // Notes what the plug-in finds in the parameters during the load, with "-" for an entry that
    // is absent.
    plugIn->ReadFunction = [&](TStream&, TPXBitmap* bitmap, TIOParams& params, TProgressRec&) {
        for (const char* key : {"PDF:DesiredWidth", "PDF:DesiredHeight", "PDF:Password"})
            asked += params.Dict().GetString(key, "-");
        bitmap->Allocate(8, 8, clRed);
    };
    RegisterFileFormat(std::move(plugIn));
    const TPXImagingEngine engine = PXGlobalSettings().PDFEngine();
    PXGlobalSettings().SetPDFEngine(pxenLegacy);
    // Runs even if an assertion ends the test early. The plug-in has to go before `asked` does,
    // because its function refers to that list.
    const auto clean = qScopeGuard([&] {
        PXGlobalSettings().SetPDFEngine(engine);
        UnregisterFileFormat(ioPlugInPDFReader);
    });
    TPixolanIO io;
    // The program's own width is 70. The first load replaces it by 300 for its duration, and the
    // second one, without a size, finds 70 again and neither a height nor a password.
    io.Params().Dict().Insert("PDF:DesiredWidth", 70);
    EXPECT_TRUE(io.LoadFromFilePDF(Sample(), 300, 200, "sesame"));
    EXPECT_TRUE(io.LoadFromFilePDF(Sample(), -1, -1, {}));
    EXPECT_EQ(asked.join(' '), "300 200 sesame 70 - -");
    EXPECT_EQ(io.Params().Dict().GetInteger("PDF:DesiredWidth", 0), 70);
}

TEST(PdfRanges, NamePagesFromOne) {
    // Pages are typed from 1 but returned from 0: "5-7" gives 4, 5 and 6. An empty text means all
    // pages, while a gap, a reversed range or a page that doesn't exist makes the whole text
    // invalid.
    EXPECT_EQ(ParsePdfPageRange("1, 3,5-7", 7), (std::vector{0, 2, 4, 5, 6}));
    EXPECT_EQ(ParsePdfPageRange("", 2), (std::vector{0, 1}));
    for (const char* wrong : {"0", "8", "3-2", "1-2-3", "1,,2", "x", "-1"})
        EXPECT_EQ(ParsePdfPageRange(wrong, 7), std::nullopt) << wrong;
}

TEST_F(PdfDocument, APartIsThatOfTheWholePageAtEveryRotation) {
    for (const auto rotation : {pxprNormal, pxpr90Clockwise, pxpr180, pxpr270Clockwise}) {
        // 6 pixels for each point, which is 6 * 72 = 432 pixels per inch in the picture to compare
        // with. The size is that of the turned page, so width and height change places at 90 and
        // 270 degrees.
        const QSize size = TurnedSize(rotation, document.PageSize(2) * 6).toSize();
        const TPdfDocument::TRendering rendering{{size.width(), size.height()}, rotation};
        const QImage whole = document.RenderPart(2, rendering, {0, 0, size.width(), size.height()});
        // The rotation is used as a number of quarter turns, so the values of the enumeration have
        // to run from 0 to 3.
        const QImage expected =
            PictureOf(Sample(), 2, 6 * 72).transformed(QTransform().rotate(90 * rotation));
        EXPECT_LT(Difference(whole, expected).Share, 0.01) << int(rotation);
        // One part near the corner and one further in. They come from the same engine as the whole
        // page, so the limit is five times as strict as the one above.
        for (const TRect part : {Bounds(30, 40, 300, 280), Bounds(690, 700, 300, 280)})
            EXPECT_LT(Difference(document.RenderPart(2, rendering, part), whole.copy(part.ToQt())).Share,
                      0.002);
    }
}

TEST_F(PdfDocument, HitsLieOnTheirWords) {
    for (const auto& [page, word] : {std::pair{0, "block"}, {2, "turned"}, {3, "Filled"}}) {
        // The word is searched in capitals, which differ from the text, so it is found only if
        // case is ignored.
        const auto hit = document.Find(page, {QString(word).toUpper()}, 0);
        ASSERT_TRUE(hit) << word;
        // A hit may consist of several boxes, and their union is compared with the word.
        QRectF box;
        for (const QRectF& part : document.TextOf(page, *hit).Boxes)
            box |= part;
        // On page 3 it is enough that the word is found; its place isn't compared.
        EXPECT_TRUE(page == 3 || LiesOn(box, BoxOfWord(Sample(), word))) << word;
        // With the second option case matters, so the capitals find nothing. From just behind the
        // hit there is none further on, but with the third option the search goes backwards and
        // finds the same one again.
        EXPECT_FALSE(document.Find(page, {QString(word).toUpper(), true}, 0));
        EXPECT_FALSE(document.Find(page, {word}, hit->First + 1));
        EXPECT_EQ(document.Find(page, {word, false, true}, hit->First + 1), hit);
    }
}

TEST_F(PdfDocument, FinePrintIsFoundAsItIsTyped) {
    // The text has curved quotes and a long dash, the search has the plain characters of a
    // keyboard. The reverse holds too: a single "fi" character in the search finds the two
    // letters.
    document.Objects(1)[0].SetText("it’s “fine” 1–2");
    for (const char* typed : {"it's \"fine\" 1-2", "ﬁne"})
        EXPECT_TRUE(document.Find(1, {typed}, 0)) << typed;
}

TEST_F(PdfDocument, TextHasItsFontsSizeUnlessAnotherIsGiven) {
    TFont font;
    font.SetSize(24);
    document.DrawOnPage(3, [&](TPXPDFBuilder& builder) {
        builder.AddText(TDPoint{20, 20}, {.Text = "Own", .Font = font});
        builder.AddText(TDPoint{20, 60}, {.Text = "Given", .Font = font, .FontSize = 9});
    });
    // New texts come last in the list, so the last two are those just added, whatever else is on
    // the page.
    const auto& texts = document.Objects(3);
    ASSERT_GE(texts.size(), 2u);
    EXPECT_NEAR(texts.end()[-2].FontSize(), 24, 0.1);
    EXPECT_NEAR(texts.end()[-1].FontSize(), 9, 0.1);
}

TEST_F(PdfDocument, AChangeThatFailsHalfWayLeavesNoTrace) {
    const QString before = TextOf(Saved());
    EXPECT_THROW(document.DrawOnPage(0,
                                     [](TPXPDFBuilder& builder) {
                                         // The page is emptied before the error, so a document
                                         // that kept the half-done work would have lost its text.
                                         builder.Document().SetContent(0, {});
                                         throw EPdfError(QString("Half done"));
                                     }),
                 EPdfError);
    // A further change is made before saving, because leftovers could be written together with it.
    // Turning a page doesn't affect the text.
    document.SetPageRotation(1, pxpr180);
    EXPECT_EQ(TextOf(Saved()), before);
}

TEST_F(PdfDocument, PagesAreMovedImportedAndTurned) {
    // A page can't be moved twice at once, two of four pages can't begin at position 3, and a
    // document can't lose all its pages.
    EXPECT_FALSE(document.MovePages({0, 0}, 1));
    EXPECT_FALSE(document.MovePages({0, 1}, 3));
    EXPECT_FALSE(document.DeletePages({0, 1, 2, 3}));
    ASSERT_TRUE(document.DeletePages({3}));
    // Pages 0, 1 and 2 are left, and moving the first to position 2 gives 1, 2, 0.
    ASSERT_TRUE(document.MovePages({0}, 2));
    TPdfDocument other;
    other.LoadFromFile(TestData("pdf/protected.pdf"), "sesame");
    // The second page of the other document comes in twice, at positions 1 and 2. Turning one of
    // them must not turn the other.
    ASSERT_TRUE(document.ImportPages(other, "2,2", 1));
    document.SetPageRotation(1, pxpr270Clockwise);
    EXPECT_EQ(document.PageSize(1), QSizeF(200, 300));
    EXPECT_EQ(document.PageSize(2), QSizeF(300, 200));
    EXPECT_EQ(TextOf(Saved()),
              "Bravo secret|Bravo secret|Bravo secret|Charlie turned|Alpha first Second block Note");
    // The link on the Alpha page leads to Charlie, which was page 2 and is now page 3.
    EXPECT_EQ(document.Annotations(4).front().TargetPage(), 3);
    EXPECT_TRUE(IsSound(Saved()));
}

TEST_F(PdfDocument, LinksOfImportedPagesLeadToEachOther) {
    TPdfDocument other;
    other.LoadFromFile(Sample());
    // The copies of pages 0 to 2 become pages 4 to 6. Their links have to lead to the copies, so
    // the target 2 becomes 6 and 1 becomes 5, while the link on the old page 0 still leads to 1.
    ASSERT_TRUE(document.ImportPages(other, "1-3", -1));
    EXPECT_EQ(document.Annotations(4)[0].TargetPage(), 6) << "by name";
    EXPECT_EQ(document.Annotations(4)[1].TargetPage(), 5);
    EXPECT_EQ(document.Annotations(0)[1].TargetPage(), 1);
    EXPECT_TRUE(IsSound(Saved()));
}

// A link refers to a deleted page, and other pages share the dictionary that contains its picture.
TEST_F(PdfDocument, NothingOfADeletedPageIsSaved) {
    // qpdf writes the objects uncompressed in this form, so that a plain search finds texts inside
    // streams too.
    const auto all = [&] { return Output("qpdf", {"--qdf", Saved(), "-"}); };
    // Shows first that the search can find the picture, as its absence later would otherwise prove
    // nothing.
    ASSERT_TRUE(all().contains("SECRETPIXELS"));
    ASSERT_TRUE(document.DeletePages({1, 3}));
    for (const char* gone : {"Bravo", "SECRETPIXELS", "Filled"})
        EXPECT_FALSE(all().contains(gone)) << gone;
    EXPECT_TRUE(IsSound(Saved()));
}

// Each change writes the whole document, which would take minutes if every page were a change.
TEST_F(PdfDocument, AllPagesBecomePicturesInOneChange) {
    std::vector<QImage> before;
    std::vector<int> pages;
    for (int page = 0; page < document.PageCount(); ++page) {
        before.push_back(PictureOf(Sample(), page));
        pages.push_back(page);
    }
    int changes = 0;
    document.OnChange = [&](int) { ++changes; };
    document.TurnIntoPictures(pages);
    EXPECT_EQ(changes, 1);
    const QString file = Saved();
    // Four pages without any text leave only the three separators.
    EXPECT_EQ(TextOf(file), "|||");
    EXPECT_TRUE(IsSound(file));
    for (const int page : pages)
        EXPECT_LT(ShareWithoutLike(PictureOf(file, page), before[size_t(page)]), 0.02) << page;
}

TEST_F(PdfDocument, AProtectedOneStaysProtected) {
    document.LoadFromFile(TestData("pdf/protected.pdf"), "sesame");
    // The document is changed first, so the protection has to survive being written anew. Without
    // the password pdftotext gives nothing, and with it the page after the deleted one comes
    // first.
    ASSERT_TRUE(document.DeletePages({0}));
    EXPECT_EQ(Output("pdftotext", {Saved(), "-"}), "");
    EXPECT_TRUE(Output("pdftotext", {"-upw", "sesame", Saved(), "-"}).startsWith("Bravo"));
}

TEST(PdfLoading, APasswordIsTheSameInOldAndNewDocuments) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("locked.pdf");
    // The kinds of encryption differ in how they use the password: the older ones turn it into a
    // single-byte encoding, and that with 256 bits takes UTF-8. The "ä" in it differs between the
    // two. qpdf writes the weak kinds only if it is allowed to.
    for (const QStringList& strength : {QStringList{"40", "--"},
                                        {"128", "--use-aes=n", "--"},
                                        {"128", "--use-aes=y", "--"},
                                        {"256", "--"}}) {
        SCOPED_TRACE(strength.join(' ').toStdString());
        Output("qpdf", QStringList{"--allow-weak-crypto", "--encrypt", "Käse", "boss"} + strength +
                           QStringList{Sample(), file});
        TPdfDocument document;
        document.LoadFromFile(file, "Käse");
        // The change comes before the text is read, so the document has to stay readable after it.
        document.SetPageRotation(0, pxpr180);
        EXPECT_TRUE(document.PageText(1).Text.contains("Bravo"));
    }
}

TEST_F(PdfDocument, WhatIsDeletedIsNowhereInTheFile) {
    const QString file = folder.filePath("tagged.pdf");
    // Three visible texts say "Secret". One belongs to the structure tree through its number, one
    // carries a copy in its own mark, and one names a copy in the resources of the page. The other
    // two texts have to survive, together with the words in the last mark.
    const QByteArray content =
        "/P << /MCID 0 >> BDC BT /F1 12 Tf 20 160 Td (Secret) Tj ET EMC\n"
        "/P << /MCID 1 >> BDC BT /F1 12 Tf 20 130 Td (Public) Tj ET EMC\n"
        "/Span << /ActualText (Secret) >> BDC BT /F1 12 Tf 20 100 Td (Secret) Tj ET EMC\n"
        "/Span /Spoken BDC BT /F1 12 Tf 20 70 Td (Secret) Tj ET EMC\n"
        "/Span << /ActualText (Kept inside) >> BDC BT /F1 12 Tf 20 40 Td (Open) Tj ET EMC";
    QFile draft(file);
    ASSERT_TRUE(draft.open(QFile::WriteOnly));
    // More copies stand in the private data of the catalog and the page, in the structure tree and
    // in the pixels of the thumbnail.
    draft.write(
        "%PDF-1.7\n1 0 obj\n<< /Type /Catalog /Pages 2 0 R /StructTreeRoot 5 0 R"
        " /PieceInfo << /Draw << /Private (Secret) >> >> >>\nendobj\n"
        "2 0 obj\n<< /Type /Pages /Count 1 /Kids [3 0 R] >>\nendobj\n"
        "3 0 obj\n<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents 4 0 R /StructParents 0"
        " /Resources << /Font << /F1 << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >>"
        " /Properties << /Spoken << /ActualText (Secret) >> >> >> /Thumb 9 0 R"
        " /PieceInfo << /Draw << /Private (Secret) >> >> >>\nendobj\n"
        "4 0 obj\n<< /Length " +
        QByteArray::number(content.size()) + " >>\nstream\n" + content +
        "\nendstream\nendobj\n"
        "5 0 obj\n<< /Type /StructTreeRoot /K 6 0 R /ParentTree << /Nums [0 [7 0 R 8 0 R]] >> >>\nendobj\n"
        "6 0 obj\n<< /S /Document /P 5 0 R /K [7 0 R 8 0 R] /Alt (Secret) >>\nendobj\n"
        "7 0 obj\n<< /S /P /P 6 0 R /Pg 3 0 R /K 0 /ActualText (Secret) >>\nendobj\n"
        "8 0 obj\n<< /S /P /P 6 0 R /Pg 3 0 R /K 1 /ActualText (Kept) >>\nendobj\n"
        "9 0 obj\n<< /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB /Length 6 >>\n"
        "stream\nSecret\nendstream\nendobj\ntrailer << /Root 1 0 R /Size 10 >>\n%%EOF\n");
    draft.close();
    document.LoadFromFile(file);
    // Moving "Public" is a change that deletes nothing, so the copies must still be there
    // afterwards.
    TDRect place = document.Objects(0)[1].GetBoundsEx();
    place.Offset(20, 0);
    document.Objects(0)[1].SetBounds(place);
    const auto saved = [&] { return Output("qpdf", {"--qdf", Saved(), "-"}); };
    EXPECT_GT(saved().count("Secret"), 3) << "the texts are still there";
    // Two of the three texts are removed and the one between them is replaced, as both ways must
    // clear the copies.
    for (const char* text : {"", "New", ""})
        for (const TPdfObject& object : document.Objects(0))
            if (object.GetText() == "Secret") {
                object.SetText(text);
                // The objects are fetched anew for the next text, since the list may not be used
                // further after a change.
                break;
            }
    EXPECT_FALSE(saved().contains("Secret"));
    for (const char* kept : {"(Kept)", "(Kept inside)", "Public", "Open"})
        EXPECT_TRUE(saved().contains(kept)) << kept;
    EXPECT_TRUE(IsSound(Saved()));
}

// The letters are filled with what is painted behind them.
TEST_F(PdfDocument, APatternGoesWithItsLetters) {
    document.DrawOnPage(1, [&](TPXPDFBuilder& builder) {
        // Mode 7 makes the letters a clipping path, so the red rectangle shows only inside them.
        // The blue square comes after Q, where the clipping has ended.
        builder.Document().SetContent(
            1, "q BT /F1 40 Tf 7 Tr 20 100 Td (Filled) Tj ET 1 0 0 rg 0 0 300 200 re f Q"
               " 0 0 1 rg 0 0 20 20 re f");
    });
    ASSERT_EQ(document.Objects(1).size(), 1u);
    document.Objects(1)[0].Remove();
    // If only the letters were removed, the clipping would go with them and red would cover the
    // whole page.
    EXPECT_EQ(BoxOfColor(PictureOf(Saved(), 1), Qt::red), QRect());
    EXPECT_EQ(BoxOfColor(PictureOf(Saved(), 1), Qt::blue).size(), QSize(20, 20));
}

TEST_F(PdfDocument, ChangingOneTextLeavesTheNextAsItWas) {
    const QRectF first = BoxOfWord(Sample(), "Alpha"), second = BoxOfWord(Sample(), "Second");
    ASSERT_EQ(document.Objects(0).size(), 2u);
    EXPECT_EQ(document.Objects(0)[1].GetText(), "Second block");
    EXPECT_EQ(document.Objects(0)[1].GetTextFont().Color(), clBlue);
    EXPECT_EQ(document.Objects(0)[1].FontSize(), 20);

    TDRect moved = document.Objects(0)[0].GetBoundsEx();
    moved.Offset(30, 10);
    document.Objects(0)[0].SetBounds(moved);
    // Both boxes are rounded to whole points, which allows for tiny differences between the two
    // files.
    EXPECT_EQ(BoxOfWord(Saved(), "Alpha").toRect(), first.translated(30, 10).toRect());
    EXPECT_EQ(BoxOfWord(Saved(), "Second").toRect(), second.toRect());

    document.Objects(0)[0].Remove();
    // The second text had its place before the first was moved and has to keep it when the first
    // is gone.
    EXPECT_EQ(BoxOfWord(Saved(), "Second").toRect(), second.toRect());
    EXPECT_FALSE(Output("qpdf", {"--qdf", Saved(), "-"}).contains("Alpha"));
}

// Most programs write all lines of a page between one BT and ET, and some place each letter by itself.
TEST_F(PdfDocument, ALineIsChangedWithoutTheOthersOfItsText) {
    // Each kind of dependence between lines occurs here: TD sets the line distance that ' and T*
    // use later, the \" operator sets spacings for what follows, Td counts from the line before,
    // and a color goes on to the next text. Taking out one line must not lose any of this for the
    // others.
    const QByteArray content = "BT /F1 20 Tf 20 170 Td (Heading) Tj /F1 12 Tf 0 -30 TD (First) Tj (Second) ' "
                               "3 1 (Third) \" /Span << /ActualText (Marked) >> BDC 0 -25 Td (Marked) Tj EMC "
                               "T* (Black) Tj 1 0 0 rg (red) Tj 90 0 Td (Beside) Tj "
                               "0 -25 Td (B) Tj 8 0 Td (y) Tj 6 0 Td (M) Tj 10 0 Td (e) Tj ET "
                               "BT /F1 12 Tf 3 Tr 20 20 Td (Recognised) Tj 0 Tr 0 -15 Td (Below) Tj "
                               "3 Tr 90 0 Td (Again) Tj ET"; // invisible text
    const auto write = [&] {
        document.DrawOnPage(0, [&](TPXPDFBuilder& builder) { builder.Document().SetContent(0, content); });
    };
    // Lists the words with their boxes except the changed one, whether it still has its old text
    // or already the new one. They are sorted, as a change may alter their order in the file.
    const auto wordsBut = [&](const QString& changed) {
        QStringList words = QString(Output("pdftotext", {"-bbox", Saved(), "-"})).split('\n').filter("<word");
        words.removeIf([&](const QString& word) { return word.contains(changed) || word.contains("New"); });
        words.sort();
        return words;
    };
    // Words side by side in two colors make one line, and so do letters placed one by one. The two
    // invisible texts aren't listed.
    const QStringList lines{"Heading",  "First",  "Second", "Third", "Marked",
                            "Blackred", "Beside", "ByMe",   "Below"};
    write();
    ASSERT_EQ(document.Objects(0).size(), lines.size());
    for (int i = 0; i < lines.size(); ++i) {
        SCOPED_TRACE(lines[i].toStdString());
        // Each round starts from the same content, so that a failure concerns one line only.
        write();
        const QStringList others = wordsBut(lines[i]);
        const QRectF before = BoxOfWord(Saved(), lines[i]);
        // The object is fetched at each use, because the change before it has replaced the content
        // of the page.
        const auto line = [&] { return document.Objects(0)[size_t(i)]; };
        EXPECT_EQ(line().GetText(), lines[i]);
        EXPECT_EQ(line().HasOneStyle(), lines[i] != "Blackred");
        TDRect place = line().GetBoundsEx();
        place.Offset(5, -3);
        line().SetBounds(place);
        EXPECT_EQ(BoxOfWord(Saved(), lines[i]).toRect(), before.translated(5, -3).toRect());
        EXPECT_EQ(wordsBut(lines[i]), others);
        line().SetText("New");
        EXPECT_EQ(wordsBut(lines[i]), others);
        EXPECT_FALSE(TextOf(Saved()).contains(lines[i]));
    }
}

// Browsers place anew what follows a pair of letters such as "To", and each word of a justified line. They
// begin a new text for a blank of another font, and for each cell. Ghostscript spaces out the letters of
// several cells. The standard fonts of other programs don't tell where a cell ends. Fonts whose letters are
// drawings may have no name, as in TeX, or a descriptor with the same name for each part, as in browsers.
TEST_F(PdfDocument, ALineIsOneTextWhereverItsLettersArePlacedAnewAndCellsStayApart) {
    // A letter is 6 points wide at size 10. "The quick br" takes 72 and the next part starts after
    // 71, so the word goes on. "We " takes 18 and the next starts after 33, but its blank at the
    // end shows that the line goes on. "Cell" takes 24 and the next starts after 32 without a
    // blank, so that is another cell.
    const QByteArray content =
        "BT /F1 10 Tf 1 0 0 1 20 170 Tm (The quick br) Tj 71 0 Td (own fo) Tj 35 0 Td (x) Tj "
        "1 0 0 1 20 140 Tm (We ) Tj 33 0 Td (justify ) Tj 60 0 Td (lines) Tj "
        "1 0 0 1 20 110 Tm (Cell) Tj 32 0 Td (beside) Tj 43 0 Td (7) Tj "
        "1 0 0 1 20 80 Tm 2 Tc 50 Tz (Wider) Tj 20 0 Td [(let) -1000 (ters)] TJ 33 0 Td (now) Tj 0 Tc 100 Tz "
        "1 0 0 1 20 50 Tm (.) Tj 11 0 Td (W) Tj 11 0 Td (I) Tj 11 0 Td (D) Tj 11 0 Td (E) Tj "
        "1 0 0 1 20 35 Tm 20 Tc (12) Tj 50 0 Td (34) Tj 0 Tc ET "
        "BT 1 0 0 1 20 20 Tm (One) Tj ET BT /F2 10 Tf 1 0 0 1 38 20 Tm ( ) Tj ET "
        "BT /F1 10 Tf 1 0 0 1 47 20 Tm (line) Tj ET BT 1 0 0 1 74 20 Tm (8 ) Tj ET "
        "BT 1 0 0 1 92 20 Tm (9) Tj ET BT /F3 10 Tf 1 0 0 1 20 5 Tm (till) Tj ET BT 1 0 0 1 40 5 Tm (7) Tj "
        "ET BT /F4 10 Tf 1 0 0 1 80 5 Tm (in) Tj /F5 10 Tf 15 0 Td (bold) Tj "
        "/F6 10 Tf 1 0 0 1 150 5 Tm (caf) Tj /F7 10 Tf 18 0 Td (es) Tj ET";
    // Maps the two-byte codes from 0020 to 007E to the same characters, so that both kinds of font
    // give the same text.
    const QByteArray table = "1 beginbfrange\n<0020> <007E> <0020>\nendbfrange";
    for (const bool hasPairs : {false, true}) { // each letter has one byte or two
        SCOPED_TRACE(hasPairs);
        QByteArray shown;
        bool isText = false;
        // Rewrites the texts in brackets as hexadecimal ones and copies the operators as they are:
        // (We) becomes <5765> with one byte for a letter and <00570065> with two.
        for (const char c : content) {
            const bool isBracket = c == '(' || c == ')';
            if (isBracket)
                isText = c == '(';
            if (isBracket)
                shown += isText ? '<' : '>';
            else if (isText)
                shown += (hasPairs ? "00" : "") + QByteArray(1, c).toHex();
            else
                shown += c;
        }
        const QByteArray font =
            hasPairs
                ? "/Subtype /Type0 /Encoding /Identity-H /ToUnicode 5 0 R /DescendantFonts [<< /Type /Font"
                  " /Subtype /CIDFontType2 /BaseFont /Courier /CIDSystemInfo << /Registry (Adobe)"
                  " /Ordering (Identity) /Supplement 0 >> /DW 0 /W [32 [600] 33 126 600] >>]"
                : "/Subtype /Type1 /FirstChar 32 /Widths [" + QByteArray("600 ").repeated(95) + "]";
        // Used for two fonts whose descriptors have the same name, so their letters may join into
        // one word. /F4 and /F5 have no name, and their texts stay apart.
        const QByteArray part =
            "<< /Type /Font /FontDescriptor << /Type /FontDescriptor /FontName /Own >> " + font + " >>";
        const auto stream = [](const QByteArray& data) {
            return "<< /Length " + QByteArray::number(data.size()) + " >> stream\n" + data +
                   "\nendstream endobj\n";
        };
        TMemoryStream file("%PDF-1.5\n1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj\n"
                           "2 0 obj << /Type /Pages /Count 1 /Kids [3 0 R] >> endobj\n"
                           "3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R"
                           " /Resources << /Font << /F1 << /Type /Font /BaseFont /Courier " +
                           font + " >> /F2 << /Type /Font /BaseFont /Helvetica " + font +
                           " >> /F3 << /Type /Font /BaseFont /Helvetica " +
                           (hasPairs ? font : "/Subtype /Type1") + " >> /F4 << /Type /Font " + font +
                           " >> /F5 << /Type /Font " + font + " >> /F6 " + part + " /F7 " + part +
                           " >> >> >> endobj\n4 0 obj " + stream(shown) + "5 0 obj " + stream(table) +
                           "trailer << /Root 1 0 R >>\n");
        document.LoadFromStream(file);
        QStringList texts;
        // Blanks are removed before comparing: only the borders between the texts are tested.
        for (const TPdfObject& object : document.Objects(0))
            texts += QString(object.GetText()).remove(' ');
        EXPECT_EQ(
            texts.join('|').toStdString(),
            "Thequickbrownfox|Wejustifylines|Cell|beside|7|Widerlettersnow|.WIDE|12|34|Oneline|8|9|till|7|"
            "in|bold|cafes");
    }
}

TEST_F(PdfDocument, ARetypedTextKeepsItsPlaceAndCanBeRetyped) {
    // The line on page 2 is turned, so the place has to be kept in both directions.
    for (const int page : {1, 2}) {
        const QRectF before = ToQRect(document.Objects(page)[0].GetBoundsEx());
        const QString text = document.Objects(page)[0].GetText();
        document.Objects(page)[0].SetText("Привет");
        EXPECT_TRUE(TextOf(Saved()).contains("|Привет|"));
        ASSERT_EQ(document.Objects(page).size(), 1u);
        // The copy is loaded from the written document, so it shows that the new text can be found
        // and changed again there. What happens to the copy doesn't touch the original.
        const auto reopened = document.Copy();
        reopened->Objects(page)[0].SetText("Again");
        EXPECT_EQ(reopened->Objects(page)[0].GetText(), "Again");
        // With its first text back, the line has to fill its old box to within 2 points, and the
        // text between must be gone from the file.
        document.Objects(page)[0].SetText(text);
        EXPECT_FALSE(TextOf(Saved()).contains("Привет"));
        const QRectF after = ToQRect(document.Objects(page)[0].GetBoundsEx());
        EXPECT_LT((after.topLeft() - before.topLeft()).manhattanLength(), 2) << page;
        EXPECT_LT((after.bottomRight() - before.bottomRight()).manhattanLength(), 2) << page;
    }
}

TEST_F(PdfDocument, ARetypedHebrewLineKeepsItsRightEnd) {
    for (const int page : {1, 2}) { // the line on the second one goes down
        // Sets a text and returns the end where a line written from right to left begins. That is
        // the right side on page 1, and the bottom on page 2.
        const auto endOf = [&](const char* text) {
            document.Objects(page)[0].SetText(text);
            const TDRect box = document.Objects(page)[0].GetBoundsEx();
            return page == 1 ? box.Right : box.Bottom;
        };
        // The second text is shorter, so a line that kept its left end instead would have its
        // right end far from here.
        const double end = endOf("שלום עולם");
        EXPECT_NEAR(endOf("שלום"), end, 1) << page;
    }
}

TEST_F(PdfDocument, ALongTextStaysOnThePage) {
    for (const int page : {1, 2}) {
        document.Objects(page)[0].SetText("Much longer than the line that stood there before, up to its end");
        // The last word is looked up, as it is the first to leave the page. An empty box would
        // mean that it was lost.
        const QRectF text = BoxOfWord(Saved(), "end");
        EXPECT_TRUE(QRectF({}, document.PageSize(page)).contains(text) && !text.isEmpty()) << page;
        // The word is searched in the whole file, so it has to go before the same text is put on
        // the next page.
        document.Objects(page)[0].Remove();
    }
}

TEST_F(PdfDocument, AnAnnotationShowsItsNewTextAtItsNewPlace) {
    document.Annotations(0)[3].SetText("Changed");
    // The new place comes after the new text, so the picture of the annotation has to be made for
    // the new size as well.
    document.Annotations(0)[3].SetBounds({150, 100, 240, 140});
    EXPECT_TRUE(QRectF(150, 100, 90, 40).contains(BoxOfWord(Saved(), "Changed")));
    document.Annotations(0)[3].Remove();
    EXPECT_FALSE(TextOf(Saved()).contains("Changed"));
}

TEST_F(PdfDocument, AnAnnotationKeepsItsGroundAndItsFrameWithANewText) {
    const QByteArray plain = "/Contents (Note) /DA (/F1 11 Tf)";
    for (const auto& [look, line] : {std::pair<QByteArray, int>("/C [0 1 0] /BS << /W 3 >>", 3),
                                     {"/C [0 1 0]", 1}}) { // readers draw a line of 1 by default
        SCOPED_TRACE(look.toStdString());
        // The new entries are filled up with blanks to the length of the old ones, so the offsets
        // in the file stay right.
        TMemoryStream bytes(ReadFile(Sample()).replace(plain, look.leftJustified(plain.size())));
        document.LoadFromStream(bytes);
        // The second text starts from the picture made for the first, where the ground and the
        // frame could get lost or be drawn twice.
        for (const char* text : {"Changed", "Twice"})
            document.Annotations(0)[3].SetText(text);
        const QImage page = PictureOf(Saved());
        // The ground reaches to the inner edge of the frame: with a line of 3 it is 84 by 34, from
        // 203, 13.
        EXPECT_EQ(BoxOfColor(page, Qt::green), QRect(200, 10, 90, 40).adjusted(line, line, -line, -line));
        // Only the surroundings of the annotation are searched, since the page may have other
        // black text. The part begins at x = 195, so the frame at 200 is found at 5.
        EXPECT_EQ(BoxOfColor(page.copy(195, 0, 100, 60), Qt::black), QRect(5, 10, 90, 40));
    }
}

}
