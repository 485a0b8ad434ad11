/*
 * Saves pictures, layers, lists of pages and joined documents as PDF and checks the result by
 * reading it back. A test builds its input in code or takes a sample document, writes into its own
 * temporary folder, and then questions the file with command-line tools such as pdfimages,
 * pdftotext and qpdf, with the library's own reader, or by comparing rendered pages. Later tests
 * delete, turn, reorder and join pages of loaded documents, some of them with passwords, and check
 * both what must survive and what must be gone. The last ones limit processor time and memory.
 */
#include <random>

#include <QFontDatabase>
#include <gmock/gmock.h>

#include "bitmap/color_profile/icc.h"
#include "codecs/tiff/tiff.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "layers/kinds/text_layer.h"
#include "layers/layer_samples.h"
#include "layers/rich_text/rich_text.h"
#include "multiview/pxmview.h"
#include "pdf/judges.h"
#include "pdf/pdf_viewer.h"
#include "pdf/pxpdf.h"
#include "pdf/pxxPdfiumCore.h"
#include "platform/engines/pdf_engine.h"
#include "platform/files/streams.h"
#include "platform/memory.h"
#include "processing/pixolanproc.h"
#include "support/full_disk.h"
#include "support/ink.h"
#include "support/numbered_pictures.h"
#include "support/picture_font.h"
#include "support/pictures.h"
#include "support/printed_pages.h"
#include "support/processor_time.h"
#include "support/typed_password.h"
#include "viewer/pixolanview.h"

using namespace pixolan;
using namespace pixolan::judges;
using testing::HasSubstr;

namespace {

// GoogleTest makes a new fixture for each test, so a test starts with an empty folder, and
// QTemporaryDir deletes the folder with its contents when the test ends.
class PdfWriting : public testing::Test {
protected:
    QTemporaryDir folder;
    // Members are initialized in the order of their declaration, so the folder has to stand before
    // the path that is made from it.
    const QString file = folder.filePath("written.pdf");

    // simplified() turns the padding and line breaks of pdfinfo into single blanks, so a test can
    // look for "Pages: 4" without knowing the layout.
    std::string Info() { return QString(Output("pdfinfo", {file})).simplified().toStdString(); }

    // Writes a document from its objects, of which the first is the catalogue.
    QString WrittenDocument(const QByteArrayList& objects) {
        // Calls within one test share this name, so a later document replaces an earlier one.
        const QString name = folder.filePath("by_hand.pdf");
        // The cross-reference table grows along with the objects. Its first entry is the free
        // object 0 that the format asks for. An entry must be 20 bytes long, here ten digits and
        // ten more characters, because readers compute its place from the object's number.
        QByteArray document = "%PDF-1.7\n", places = "0000000000 65535 f \n";
        // An object's number is its position in the list, counted from 1. References such as "3 0
        // R" in a caller's list go wrong if an object is inserted before the one they mean.
        for (int number = 1; const QByteArray& object : objects) {
            // The offset must be taken before the object is appended. For the first object it is
            // 9, the length of "%PDF-1.7" and its line break, which gives "0000000009 00000 n".
            places += QByteArray::number(document.size()).rightJustified(10, '0') + " 00000 n \n";
            document += QByteArray::number(number++) + " 0 obj\n" + object + "\nendobj\n";
        }
        // The count includes object 0, hence the added one. The start is read before the table is
        // appended, since startxref has to tell where the table begins.
        const QByteArray count = QByteArray::number(objects.size() + 1),
                         start = QByteArray::number(document.size());
        document += "xref\n0 " + count + '\n' + places + "trailer << /Root 1 0 R /Size " + count +
                    " >>\nstartxref\n" + start + "\n%%EOF\n";
        TFileStream(name, fmCreate).WriteBytes(document);
        return name;
    }
};

// Paints an asymmetric picture whose rows end within a byte.
void Paint(TPXBitmap& bitmap, TPXPixelFormat format) {
    // The rows are filled in 24 bits and converted at the end, so one loop serves both formats. At
    // one bit per pixel, 77 columns take 9 bytes and 5 bits. The largest values, 3 * 76 = 228 and
    // 5 * 44 = 220, still fit into a byte.
    bitmap.Allocate(77, 45, px24RGB);
    // For px1g the pixels are already black or white, so the conversion has nothing to round.
    // Column 0 of row 0 gives 0 and is black; column 10 of row 4 gives 100 / 50 + 4 = 6 and is
    // white.
    for (int y = 0; y < 45; ++y)
        for (int x = 0; x < 77; ++x)
            bitmap.Row<TRGB>(y)[x] = format != px1g             ? TRGB{uint8_t(3 * x), uint8_t(5 * y), 200}
                                     : (x * x / 50 + y) % 7 < 3 ? TRGB{}
                                                                : TRGB{255, 255, 255};
    bitmap.SetPixelFormat(format);
}

TEST_F(PdfWriting, EveryCompressionGivesThePixelsBack) {
    // A row holds a setting and the filter expected for a bilevel and for a coloured picture. The
    // two can differ because a coding need not suit both: with G4 or JPEG, bilevel pictures are
    // written as fax and coloured ones as JPEG.
    const struct {
        TIOPDFCompression Compression;
        const char* Bilevel;
        const char* Colors;
    } cases[] = {{ioPDF_UNCOMPRESSED, "", ""},
                 {ioPDF_RLE, "/RunLengthDecode", ""},
                 {ioPDF_G4FAX, "/CCITTFaxDecode", "/DCTDecode"},
                 {ioPDF_G3FAX2D, "/CCITTFaxDecode", ""},
                 {ioPDF_JPEG, "/CCITTFaxDecode", "/DCTDecode"},
                 {ioPDF_LZW, "/LZWDecode", "/LZWDecode"}};
    for (const auto& [compression, bilevel, colors] : cases)
        for (const TPXPixelFormat format : {px1g, px24RGB}) {
            SCOPED_TRACE(testing::Message() << int(compression) << " " << int(format));
            TPixolanIO io;
            Paint(*io.PXBitmap(), format);
            // This has to be taken before the load below, which replaces the bitmap of the same
            // io.
            const QImage original = ImageOf(*io.PXBitmap());
            io.Params().PDF_Compression = compression;
            // The page gets as many units as the picture has pixels, so loading it at 77 by 45 can
            // be compared pixel by pixel, without scaling.
            io.Params().PDF_PaperWidth = 77;
            io.Params().PDF_PaperHeight = 45;
            io.SaveToFile(file, 0);
            ASSERT_FALSE(io.Aborting());

            QFile written(file);
            ASSERT_TRUE(written.open(QFile::ReadOnly));
            // The first filter named in the file is taken for that of the picture.
            const QString filter = QRegularExpression("/\\w+Decode\\b").match(written.readAll()).captured();
            EXPECT_EQ(filter, format == px1g ? bilevel : colors);
            // JPEG changes pixels slightly, so a mean difference of up to 3 is allowed for it. The
            // other codings must return the very same pixels.
            const double loss = filter == "/DCTDecode" ? 3 : 0;
            // pdfimages extracts the stored picture without rendering the page and numbers its
            // files from 000. This judges the written data apart from the library's own reader,
            // which follows.
            Output("pdfimages", {"-png", file, folder.filePath("image")});
            EXPECT_LE(Difference(QImage(folder.filePath("image-000.png")), original).Mean, loss);
            ASSERT_TRUE(io.LoadFromFilePDF(file, 77, 45, {}));
            EXPECT_LE(Difference(ImageOf(*io.PXBitmap()), original).Mean, loss);
        }
}

// With other lossless codings, viewers are so slow that they give up a white sheet of A0.
TEST_F(PdfWriting, DrawingsAreWrittenInTheCodingThatIsReadFastest) {
    // No compression is set here or in the next two tests, so they cover the default choice, which
    // depends on the picture: drawings stay exact, while noisy grey becomes a JPEG.
    TPixolanIO io;
    io.PXBitmap()->Allocate(77, 45, clWhite);
    io.PXBitmap()->FillRect(10, 5, 60, 20, RGB(200, 60, 50));
    const QImage original = ImageOf(*io.PXBitmap());
    io.SaveToFile(file, 0);
    QFile written(file);
    ASSERT_TRUE(written.open(QFile::ReadOnly));
    // The height in the same string ties the filter to the picture of 45 rows, since other streams
    // of a file may use Flate too. The order of the two keys is therefore part of the expectation.
    EXPECT_TRUE(written.readAll().contains("/FlateDecode /Height 45"));
    Output("pdfimages", {"-png", file, folder.filePath("image")});
    EXPECT_EQ(Difference(QImage(folder.filePath("image-000.png")), original).Mean, 0);
}

TEST_F(PdfWriting, ThinColouredLinesKeepTheirColours) {
    QImage drawing(400, 300, QImage::Format_RGB32);
    drawing.fill(Qt::white);
    QPainter painter(&drawing);
    painter.setRenderHint(QPainter::Antialiasing);
    for (int i = 0; i < 30; ++i) {
        painter.setPen(QPen(QColor::fromHsv(i * 12, 255, 255), 2));
        painter.drawEllipse(QPointF(i * 97 % 400, i * 61 % 300), 70, 50);
    }
    // The painter has to finish before the image is read.
    painter.end();
    TPixolanIO io;
    DrawGraphicToBitmap(drawing, *io.PXBitmap());
    io.SaveToFile(file, 0);
    Output("pdfimages", {"-png", file, folder.filePath("image")});
    EXPECT_EQ(Difference(QImage(folder.filePath("image-000.png")), drawing).Mean, 0);
}

TEST_F(PdfWriting, GreyScansAreAsSmallAsPhotographs) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(300, 300, px8g);
    // An engine without a seed starts from the same state in every run, so the noise is
    // repeatable. It gives greys from 240 to 247, and such noise is what lossless codings can
    // hardly shrink.
    std::minstd_rand noise;
    for (int y = 0; y < 300; ++y)
        std::generate_n(io.PXBitmap()->Row<uint8_t>(y), 300, [&] { return uint8_t(240 + noise() % 8); });
    io.SaveToFile(file, 0);
    QFile written(file);
    ASSERT_TRUE(written.open(QFile::ReadOnly));
    EXPECT_TRUE(written.readAll().contains("/DCTDecode"));
}

// Red 200 and green 60 in Adobe RGB are about 231 and 57 in sRGB, which has the smaller gamut.
// Without a conversion the red would still be 200, far outside the tolerance of 2. LZW is set
// because a lossy coding could shift the colours by itself.
TEST_F(PdfWriting, APictureWithAnotherColourProfileIsWrittenInSRGB) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(8, 8, RGB(200, 60, 50));
    io.Params().InputICCProfile().Assign_AdobeRGB1998();
    io.Params().PDF_Compression = ioPDF_LZW;
    io.SaveToFile(file, 0);
    Output("pdfimages", {"-png", file, folder.filePath("image")});
    // The second argument names the way that the colour took, so a failure tells which of the four
    // outputs was wrong.
    const auto expectSRGB = [](QColor color, const char* road) {
        EXPECT_NEAR(color.red(), 231, 2) << road;
        EXPECT_NEAR(color.green(), 57, 2) << road;
    };
    expectSRGB(QImage(folder.filePath("image-000.png")).pixelColor(3, 3), "picture");

    // Colours are also converted for layers, in an SVG document and on paper.
    TPXBitmap photo;
    Paint(photo, px24RGB);
    // The patch covers the pixel (3, 3) that is examined. The white rectangle added below stays
    // clear of it and is there so that the view has a layer to write.
    photo.FillRect(0, 0, 30, 30, RGB(200, 60, 50));
    photo.ColorProfile().Assign_AdobeRGB1998();
    TPixolanView view;
    view.Assign(photo);
    view.LayersAdd(pxsRectangle, TRect{60, 30, 70, 40}, clBlack, 1, clWhite);
    view.IO().Params().PDF_Compression = ioPDF_LZW;
    view.IO().SaveToFile(file, 0);
    Output("pdfimages", {"-png", file, folder.filePath("layer")});
    expectSRGB(QImage(folder.filePath("layer-000.png")).pixelColor(3, 3), "layers");
    TPXBitmap drawn;
    view.IO().SaveToFile(folder.filePath("drawn.svg"), 0);
    ASSERT_TRUE(drawn.Read(folder.filePath("drawn.svg")));
    expectSRGB(ImageOf(drawn).pixelColor(3, 3), "SVG");
    // This has to exist before the printing starts, because the pages are fetched from it
    // afterwards.
    const TPrintedPages printed;
    view.IO().PrintImage(nullptr, {});
    const QImage page = printed.Pages().value(0);
    // The margins of the paper aren't known here, so the point is counted from the corner of the
    // ink. Nine pixels further in, it lies on the patch.
    expectSRGB(page.pixelColor(InkOf(page).topLeft() + QPoint(9, 9)), "paper");
}

TEST_F(PdfWriting, APictureFindsItsPlaceOnThePaper) {
    // The picture of 220 x 110 pixels at 110 dpi measures 2 x 1 inches, or 144 x 72 points. Paper
    // of 420 x 300 with margins of 10 leaves 400 x 280, so the picture grows to 400 x 200;
    // centred, it begins at 10 + (280 - 200) / 2 = 50. With a paper of 0 x 0 the page is the
    // picture and its margins, 144 + 20 = 164 by 72 + 20 = 92.
    const struct {
        TSize Paper;
        TIOPDFImageOptions Options;
        QSize Page;
        QRect Place;
        // At 55 dpi the 110 rows are 2 inches high, so the picture becomes a square. On the fixed
        // paper the free height of 280 then limits both sides.
        int DpiY = 110;
    } cases[] = {{{420, 300}, {}, {420, 300}, {10, 10, 400, 200}},
                 {{420, 300}, {pxpioCentered}, {420, 300}, {10, 50, 400, 200}},
                 {{420, 300}, {pxpioShrinkOnly}, {420, 300}, {10, 10, 144, 72}},
                 {{0, 0}, {}, {164, 92}, {10, 10, 144, 72}},
                 {{420, 300}, {}, {420, 300}, {10, 10, 280, 280}, 55},
                 {{0, 0}, {}, {164, 164}, {10, 10, 144, 144}, 55}};
    for (const auto& [paper, options, page, place, dpiY] : cases) {
        TPXBitmap bitmap(220, 110, clBlack);
        TPixolanIO io(bitmap);
        io.Params().UpdateDpi(110, dpiY);
        io.Params().PDF_PaperWidth = paper.Width;
        io.Params().PDF_PaperHeight = paper.Height;
        io.Params().PDF_PageMargin = 10;
        io.Params().PDF_ImageOptions = options;
        io.SaveToFilePDF(file);
        QImage expected(page, QImage::Format_RGB32);
        expected.fill(Qt::white);
        QPainter(&expected).fillRect(place, Qt::black);
        // A small share of the pixels may differ, because the edges of a scaled picture need not
        // fall on whole pixels.
        EXPECT_LT(Difference(PictureOf(file), expected).Share, 0.02) << paper.Width;

        // The page must look the same with a figure over the picture.
        TPixolanView view;
        view.Assign(bitmap);
        view.IO().AssignParams(io);
        // The figure is black and lies within the black picture, so the expected image holds for
        // both ways of writing.
        view.LayersAdd(pxsRectangle, TRect{20, 20, 60, 60}, clBlack, 1, clBlack);
        if (options.IsEmpty()) {
            view.IO().SaveToFilePDF(file);
            EXPECT_LT(Difference(PictureOf(file), expected).Share, 0.02) << paper.Width << " with layers";
        }
    }
}

TEST_F(PdfWriting, NoPageIsLargerThanReadersShow) {
    for (const bool hasLayers : {false, true}) {
        TPixolanView view;
        view.Assign(TPXBitmap(20000, 50, clBlack));
        if (hasLayers)
            view.LayersAdd(pxsRectangle, TRect{10, 10, 30, 30}, clLime, 1, clLime);
        view.IO().Params().SetPDF_PaperSize(pxpAuto);
        // At 72 dpi a pixel is a point, so the page would measure 20000 x 50. It is scaled by
        // 14400 / 20000 = 0.72 to the largest width, and the height follows: 50 * 0.72 = 36.
        view.IO().Params().SetDpi(72);
        view.IO().SaveToFilePDF(file);
        EXPECT_THAT(Info(), HasSubstr("14400 x 36 pts"));
        view.IO().Params().EXIF_Make = "Maker"; // with EXIF data, 72 dpi means that there is no resolution
        // 20000 pixels on 4800 points are 300 dpi, which is the resolution assumed when none is
        // known. The height is 50 * 72 / 300 = 12, and at this size the limit doesn't matter.
        view.IO().SaveToFilePDF(file);
        EXPECT_THAT(Info(), HasSubstr("4800 x 12 pts"));
    }
}

TEST_F(PdfWriting, AlphaAndTextsAreKeptAndTheCallersBitmapStays) {
    // Black with an alpha of 128 lets 127 of 255 parts of the white paper through, which is the
    // grey of 127 expected below.
    TPXBitmap bitmap(20, 20, px8g, 0.0, 128);
    TPixolanIO io(bitmap);
    io.Params().PDF_Title = "Ω and more";
    io.SaveToFilePDF(file);
    // The io works on the caller's bitmap, so a save that needs another pixel format must not
    // convert it in place.
    EXPECT_EQ(bitmap.PixelFormat(), px8g);
    EXPECT_TRUE(IsSound(file));
    EXPECT_THAT(Info(), HasSubstr("Title: Ω and more"));
    EXPECT_THAT(Info(), HasSubstr("595 x 842"));
    EXPECT_NEAR(qGray(PictureOf(file).pixel(100, 100)), 127, 1);
    // The fill reaches the next save through the same bitmap and leaves the alpha alone, so the
    // result lies halfway between 100 and white, at 177. JPEG can't hold an alpha channel, so the
    // transparency has to be stored beside the colours.
    bitmap.Fill(100.0);
    io.Params().PDF_Compression = ioPDF_JPEG;
    io.SaveToFilePDF(file);
    EXPECT_NEAR(qGray(PictureOf(file).pixel(100, 100)), (100 + 255) / 2, 2);

    // After loading and saving again, the paper has the same size.
    TPixolanIO again;
    ASSERT_TRUE(again.LoadFromFile(file, true));
    again.SaveToFile(file, 0);
    EXPECT_THAT(Info(), HasSubstr("595 x 842"));
}

TEST_F(PdfWriting, APageThatIsTurnedAndChangedFillsItsPaper) {
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(Sample(), true));
    TPixolanProc proc(*io.PXBitmap());
    // The fill wipes out the page's content, so the save must write the changed bitmap and not the
    // page that was loaded.
    proc.Fill(clRed);
    // The turns add up: the page of 300 x 200 stands upright after the first and lies again after
    // the second. The ink must be as large as the page, so neither a margin nor the old shape of
    // the paper may remain.
    for (const QSize size : {QSize(200, 300), QSize(300, 200)}) {
        proc.Rotate(-90);
        io.SaveToFile(file, 0);
        const QImage page = PictureOf(file);
        EXPECT_EQ(page.size(), size);
        EXPECT_EQ(InkOf(page).size(), size);
    }
}

TEST_F(PdfWriting, LayersLookAsInTheViewAndTextStaysText) {
    TPixolanView view;
    view.Assign(TPXBitmap(400, 300, TColor(0xE0FFFF)));
    view.LayersAdd(pxsStar5, TRect{20, 20, 140, 140}, clBlack, 3, clRed);
    TPXBitmap picture;
    Paint(picture, px24RGB);
    view.GetLayer(view.LayersAdd(picture, 100, 80, 154, 90)).SetOpacity(0.5);
    view.GetLayer(view.LayersAdd(picture, 280, 30)).SetRotate(30);
    view.LayersAdd(TPoint{10, 280}, TPoint{390, 180}, clBlue, 5);
    view.LayersAdd(std::vector<TPoint>{{250, 200}, {380, 220}, {300, 290}}, true, clBlack, 2, clLime);
    view.LayersAdd(QString("Müller Привет"), 18, clBlack, QString("Arial"), TFontStyles(), 10, 200);
    // This black rectangle covers the whole page but is invisible. If it were written, the
    // comparison below would fail at once.
    view.GetLayer(view.LayersAdd(pxsRectangle, TRect{0, 0, 400, 300}, clBlack, 1, clBlack)).SetVisible(false);
    view.IO().Params().PDF_PaperWidth = 400;
    view.IO().Params().PDF_PaperHeight = 300;
    view.IO().SaveToFile(file, 0);

    TPXBitmap merged;
    view.LayersSaveMergedTo(merged, false);
    EXPECT_TRUE(IsSound(file));
    // Page and view have the same size, so they can be compared directly. Up to 4 % of the pixels
    // may differ, as two renderers don't smooth edges alike.
    EXPECT_LT(Difference(PictureOf(file), ImageOf(merged)).Share, 0.04);
    // Letters written as outlines or pixels could pass the comparison above, but would give no
    // text here.
    EXPECT_EQ(TextOf(file), "Müller Привет");
}

// A progress handler destroys the view in the middle of a save, once through the view's own io,
// which dies with it, and once through a separate io that is attached to the view. In both cases
// the save must stop and leave no file behind.
TEST_F(PdfWriting, EndsWithTheViewWhoseLayersAreWritten) {
    for (const char* name : {"ended.pdf", "ended.svg"})
        for (const bool isOwnComponent : {true, false}) {
            SCOPED_TRACE(testing::Message() << name << ", " << isOwnComponent);
            auto view = std::make_unique<TPixolanView>();
            view->Assign(TPXBitmap(400, 300, clWhite));
            view->LayersAdd(pxsRectangle, TRect{60, 30, 70, 40}, clBlack, 1, clWhite);
            TPixolanIO other;
            other.SetAttachedPixolan(view.get());
            TPixolanIO& io = isOwnComponent ? view->IO() : other;
            // With the view's own io, the handler belongs to what it destroys, so nothing may
            // follow the reset. If the other io reports progress again, the reset does nothing,
            // because the pointer is already empty.
            io.OnProgress = [&](void*, int) { view.reset(); };
            io.SaveToFile(folder.filePath(name), 0);
            // The reference io may be dangling by now, so just the pointer and the folder are
            // examined.
            EXPECT_FALSE(view) << "the user has closed its window";
            EXPECT_FALSE(QFile::exists(folder.filePath(name))) << "half a document";
        }
    // A handler may also end a viewer that saves a document.
    TPXBitmap page(40, 30, clRed);
    TPixolanIO(page).SaveToFile(file, 0);
    auto view = std::make_unique<TPixolanView>();
    view->PdfViewer().SetEnabled(true);
    ASSERT_TRUE(view->IO().LoadFromFile(file, true));
    view->SetOnProgress([&](void*, int) { view.reset(); });
    view->IO().SaveToFile(folder.filePath("ended.pdf"), 0);
    EXPECT_FALSE(view);
}

TEST_F(PdfWriting, TextStandsWhereTheViewHasIt) {
    // Frames, fills and lines are absent or white, so the words are the only ink, and its centre
    // tells where they stand. The last two cases put a label on a slanted and on a level line.
    const std::tuple<TPXLayerKind, const char*> cases[] = {
        {pxlkText, "TextAlignment=2|TextLayout=1"},
        {pxlkText, "TextAlignment=1|TextLayout=2|WordWrap=0"},
        {pxlkText, "FillColor=clWhite|HorzMargin=0.2|VertMargin=0.3"},
        {pxlkLine, "LinePoints=20,150,280,50|LineColor=clWhite|LabelPosition=3"},
        {pxlkLine, "LinePoints=20,100,280,100|LineColor=clWhite|LabelPosition=3"}};
    for (const auto& [kind, properties] : cases) {
        TPixolanView view;
        view.Assign(TPXBitmap(300, 200, clWhite));
        view.LayersAdd(kind, 20, 20, 260, 160);
        // Text and LabelText are both set, so one string serves text layers and the labels of
        // lines.
        Change(view.GetLayer(1), QString("Text=Words|LabelText=Words|BorderColor=clNone|") + properties);
        view.IO().Params().PDF_PaperWidth = 300;
        view.IO().Params().PDF_PaperHeight = 200;
        view.IO().SaveToFile(file, 0);
        TPXBitmap merged;
        view.LayersSaveMergedTo(merged, false);
        const QRect shown = InkOf(ImageOf(merged));
        // Two empty rectangles would have the same centre, so without ink the next comparison
        // would prove nothing.
        EXPECT_FALSE(shown.isEmpty()) << properties;
        EXPECT_LE((InkOf(PictureOf(file)).center() - shown.center()).manhattanLength(), 4) << properties;
    }
}

TEST_F(PdfWriting, WordsAreCopiedAsTheyWereWritten) {
    // The font is a wish: characters that it lacks are drawn with others. DejaVu Sans has no
    // Devanagari or Thai, for example, so those rows also test text whose font was substituted.
    std::vector<std::pair<const char*, QString>> cases{
        {"DejaVu Sans", "हिन्दी शिक्षा"},
        {"DejaVu Sans", "ปู่ญู กั้น"},
        {"DejaVu Sans", "Two words"},
        {"DejaVu Sans", "“Hello”, he said to me"}, // begins with a small letter
        {"DejaVu Sans", "שלום רב תודה על מכתבך"},
        {"DejaVu Sans", "Nr. 1234567890, 10"},      // has many letters of one width
        {"DejaVu Sans", "Auflage, Office"},         // "fl" is one shape
        {"Liberation Sans", "long\u200Bword here"}, // older versions have no blank without a width
        {"Noto Sans", "Très Gut\u202F! Oui"},       // the blank is narrow
        {"Noto Sans", "о\u0301 море"},
        {"DejaVu Sans", "a \uFEFFpasted text"},
        {"Noto Sans Devanagari", "Donau\u00ADdampf hier"}, // has no soft hyphen
        {"DejaVu Sans", "שָׁלוֹם עוֹלָם"},
        {"DejaVu Sans", "السلام لا كتاب"},      // lam and alef are one shape
        {"Noto Kufi Arabic", "کیا یہ ٹھیک ہے"}, // has no codes for many shapes
        {"Noto Kufi Arabic", "ٹھیک زبان فارسی می\u200Cخواهم"},
        {"Noto Kufi Arabic", "سأل 👍🏽"},
        {"Noto Naskh Arabic", "السلام والله لله"}, // draws joined letters as two shapes in one place
        {"Noto Naskh Arabic", "رَسُولُ مُحَمَّدٌ"},
        {"Noto Nastaliq Urdu", "میری کتاب ٹھیک"}}; // draws the dots by themselves, and words aslant
    // The Chinese rows need a font that not every system has, so they are added when one is
    // installed.
    if (!QFontDatabase::families(QFontDatabase::SimplifiedChinese).isEmpty())
        for (const char* words : {"日本 人民见马", "古 𠀋"})
            cases.emplace_back("DejaVu Sans", words);
    // The first pattern matches the direction marks that pdftotext puts around embedded text. The
    // second matches the soft hyphen, the blank without width and U+FEFF, which a copy may lose,
    // so they are removed before comparing. U+200C isn't among them, so the Persian row must
    // return it.
    static const QRegularExpression directions("[\u202A-\u202C]"), unseen("[\u00AD\u200B\uFEFF]");
    for (const auto& [font, words] : cases)
        for (const bool isFormatted : {false, true}) {
            SCOPED_TRACE(words.toStdString() + (isFormatted ? ", formatted" : ""));
            TPixolanView view;
            view.Assign(TPXBitmap(300, 200, clWhite));
            view.LayersAdd(pxlkText, 20, 20, 260, 160);
            auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(1));
            text.Font()->SetName(font);
            TPXCharStyle style;
            style.SetFont(*text.Font());
            TPXRichText formatted;
            formatted.SetDefaultStyle(style);
            formatted.SetText(words);
            text.SetEnableFormatting(isFormatted);
            isFormatted ? text.SetRichText(formatted.RTFText()) : text.SetText(words);
            view.IO().SaveToFile(file, 0);
            const std::string told = QString(words).remove(unseen).simplified().toStdString();
            // The text is read back in two independent ways: as a selection in the library's own
            // viewer, and by a command-line tool.
            TPixolanView reader;
            reader.PdfViewer().SetEnabled(true);
            reader.IO().LoadFromFile(file, true);
            reader.PdfViewer().SelectAll();
            EXPECT_EQ(reader.PdfViewer().SelectedText().remove(unseen).simplified().toStdString(), told);
            const bool isReversed = words.isRightToLeft();
            const QString read = isReversed ? QString(Output("pdftotext", {file, "-"})) : TextOf(file);
            EXPECT_EQ(QString(read).remove(directions).remove(unseen).simplified().toStdString(), told);

            // The last word must be selected where it stands, without the one before.
            std::u32string last = words.split(' ').last().toStdU32String();
            if (isReversed)
                std::ranges::reverse(last);
            // The last word ends at the right edge of the ink, or at the left edge if the text
            // runs from right to left. A point 5 pixels inside that edge must lie in the word's
            // box, and a box as wide as the whole ink would include the words before it.
            const QRect ink = InkOf(PictureOf(file));
            const QRectF box = BoxOfWord(file, QString::fromStdU32String(last));
            EXPECT_TRUE(box.contains(isReversed ? ink.left() + 5 : ink.right() - 5, ink.center().y()));
            EXPECT_LT(box.width(), ink.width());
        }
}

// Some readers hide words that are told by unseen letters while they are selected.
TEST_F(PdfWriting, WordsBesideNarrowBlanksNeedNoUnseenLetters) {
    TPixolanView view;
    view.Assign(TPXBitmap(300, 200, clWhite));
    view.LayersAdd(QString("Prix\u202F: 5\u202F000 francs"), 18, clBlack, QString("DejaVu Sans"),
                   TFontStyles(), 9, 20);
    view.IO().SaveToFile(file, 0);
    EXPECT_EQ(TextOf(file), "Prix : 5 000 francs");
    QFile written(file);
    ASSERT_TRUE(written.open(QFile::ReadOnly));
    EXPECT_FALSE(written.readAll().contains("/Unseen"));
}

TEST_F(PdfWriting, APrintedLineIsRemovedAsAWholeWithTheLettersThatTellIt) {
    const std::pair<const char*, const char*> cases[] = {
        {"DejaVu Sans", "हिन्दी"},
        {"DejaVu Sans", "Forum — Team\u00A0!"},
        {"DejaVu Sans", "“Forum”  —  Team\u00A0!"},
        {"DejaVu Sans", "“Hello”, he said to me"},
        {"Noto Sans Anatolian Hieroglyphs", "“Unfriendly”"}}; // has no bold letters, so they are drawn twice
    for (const auto& [font, words] : cases) {
        // This receives the printed document, so it has to exist before BeginDoc.
        const TPrintedPages printed;
        Printer().BeginDoc();
        Printer().Canvas().Font().SetName(font);
        Printer().Canvas().Font().SetStyle({fsBold});
        Printer().Canvas().TextOut(50, 50, words);
        Printer().EndDoc();
        TPdfDocument document;
        document.LoadFromFile(printed.FileName());
        // The line must be one object even where it is drawn in pieces, as with letters drawn
        // twice to look bold. The test stops here otherwise, since the lines below use the first
        // object.
        ASSERT_EQ(document.Objects(0).size(), 1u) << words;
        EXPECT_EQ(document.Objects(0)[0].GetText().toStdString(), QString(words).simplified().toStdString());
        EXPECT_TRUE(document.Objects(0)[0].HasOneStyle()) << "it can't be retyped";
        document.Objects(0)[0].Remove();
        {
            // The stream ends with this block, before other programs open the file.
            TFileStream saved(file, fmCreate);
            document.SaveToStream(saved);
        }
        EXPECT_EQ(TextOf(file), "");
        EXPECT_TRUE(InkOf(PictureOf(file)).isEmpty());
    }
}

// Saves a page of 300 x 200 pixels, and compares where its letters lie with the merged picture.
void SaveAndExpectSameInk(TPixolanView& view, const QString& file) {
    view.IO().Params().PDF_PaperWidth = 300;
    view.IO().Params().PDF_PaperHeight = 200;
    view.IO().SaveToFile(file, 0);
    TPXBitmap merged;
    view.LayersSaveMergedTo(merged, false);
    const QRect shown = InkOf(ImageOf(merged)), written = InkOf(PictureOf(file));
    // Two pages without ink would agree in their corners, so some width is required first.
    // Comparing both corners, and not just the centre, also finds letters of the wrong size.
    EXPECT_GT(shown.width(), 20);
    EXPECT_LE((written.topLeft() - shown.topLeft()).manhattanLength(), 4);
    EXPECT_LE((written.bottomRight() - shown.bottomRight()).manhattanLength(), 4);
}

TEST_F(PdfWriting, LettersWithoutOutlinesAreSeenAndKeepTheirWidths) {
    // The font has to be installed before QFont looks for its name, and it must stay until the
    // last layer is drawn, so the object lives as long as the test.
    const TPictureFont installed;
    const QString words = QStringLiteral("Hot ") + TPictureFont::Letter + " yes";
    QFont font("Picture Letters");
    font.setPixelSize(50);
    // The width is measured before the first save and again after each one, because writing must
    // leave the font as it was for everybody else.
    const double width = QFontMetricsF(font).horizontalAdvance(words);
    const std::tuple<TPXLayerKind, const char*, QString> cases[] = {
        {pxlkText, "WordWrap=0", words},
        {pxlkText, "TextBorderWidth=2|TextBorderColor=clWhite", ""},
        {pxlkText,
         "EnableFormatting=1|RichText={\\rtf1{\\fonttbl{\\f0 Picture Letters;}}{\\colortbl;"
         "\\red255\\green255\\blue255;}\\f0\\fs60\\cf1 Hot \\u-8192? yes}",
         words},
        {pxlkLine, "LinePoints=20,100,280,100|LineColor=clWhite|LabelPosition=3", words}};
    for (const auto& [kind, properties, text] : cases) {
        TPixolanView view;
        view.Assign(TPXBitmap(300, 200, clWhite));
        view.LayersAdd(kind, 20, 20, 260, 160);
        // Both arguments are filled in at once, so a percent sign inside the words or properties
        // can't be mistaken for another place.
        Change(view.GetLayer(1), QString("Text=%1|LabelText=%1|BorderColor=clNone|FontName=Picture Letters|"
                                         "FontSize=30|FontColor=clWhite|%2")
                                     .arg(words, properties));
        SCOPED_TRACE(properties);
        SaveAndExpectSameInk(view, file);
        EXPECT_EQ(TextOf(file), text) << properties;
        EXPECT_EQ(QFontMetricsF(font).horizontalAdvance(words), width) << properties;
    }
}

TEST_F(PdfWriting, LettersWithoutOutlinesAreSeenFromRightToLeft) {
    const TPictureFont installed;
    const QString letter(TPictureFont::Letter);
    for (const bool isFormatted : {false, true}) {
        TPixolanView view;
        view.Assign(TPXBitmap(300, 200, clWhite));
        view.LayersAdd(pxlkText, 20, 20, 260, 160);
        auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(1));
        text.Font()->SetName("Picture Letters");
        text.SetEnableFormatting(isFormatted);
        TPXRichText formatted;
        TPXCharStyle style;
        style.SetFont(*text.Font());
        formatted.SetDefaultStyle(style);
        // U+202E forces the letters after it to run from right to left, which letters from the
        // private area don't do by themselves.
        formatted.SetText(QChar(0x202E) + letter + letter);
        isFormatted ? text.SetRichText(formatted.RTFText()) : text.SetText(formatted.Text());
        SCOPED_TRACE(isFormatted);
        SaveAndExpectSameInk(view, file);
    }
}

TEST_F(PdfWriting, PageByPageReplacesTheFileOnlyWhenThereIsAPage) {
    ASSERT_TRUE(QFile::copy(Sample(), file));
    {
        TPXBitmap bitmap(8, 8, clRed);
        TPixolanIO io(bitmap);
        io.CreatePDFFile(file);
        // Closed without a page, the document is given up. Aborting() reports this, and the sample
        // stays under its name.
        io.ClosePDFFile();
        EXPECT_TRUE(io.Aborting());
        io.CreatePDFFile(file);
        for (int i = 0; i < 3; ++i)
            io.SaveToPDF();
        // These are still the four pages of the sample. The new document takes the name when it is
        // finished, which here happens as io is destroyed at the end of the block.
        EXPECT_THAT(Info(), HasSubstr("Pages: 4"));
    }
    EXPECT_THAT(Info(), HasSubstr("Pages: 3"));
}

TEST_F(PdfWriting, AListBecomesPagesAndComesBack) {
    TPixolanMIO out, in;
    AppendNumbered(*out.PXMBitmap(), {10, 120, 230});
    out.SaveToFile(file);
    ASSERT_TRUE(in.LoadFromFilePDF(file, 60, 60));
    // The numbers travel as pictures and are recognized on the loaded pages, so this checks the
    // content of the pages together with their order.
    EXPECT_EQ(NumbersOf(*in.PXMBitmap()), (std::vector{10, 120, 230}));
    EXPECT_EQ(in.PXMBitmap()->ImageHeight(2), 60);
}

TEST_F(PdfWriting, APictureThatComesAgainStandsOnceInTheFile) {
    TMemoryStream pages;
    TIOParams place;
    TSilentProgress progress;
    TPXBitmap red(40, 30, clRed);
    TiffWriteStream(pages, false, red, place, progress);
    // The stream already holds page 0. A repeat adds the same picture at the given place and
    // returns the new count, so place 1 gives 2 and place 4 gives 5.
    for (const int page : {1, 2, 3, 4}) {
        pages.SetPosition(0);
        place.SetImageIndex(page);
        ASSERT_EQ(TiffRepeatPage(pages, place, progress), page + 1);
    }
    pages.SetPosition(0);
    TPXMultiBitmap list;
    ASSERT_TRUE(list.LoadFromStream(pages));
    // Blue replaces one of the equal pages, so the second page must get an object of its own,
    // without affecting the ones after it.
    list.SetImage(1, TPXBitmap(40, 30, clBlue));
    list.InsertImage(5);
    list.SetImage(5, red); // the list can't know beforehand that it is the same picture
    ASSERT_TRUE(list.SaveToFile(file));
    std::map<QByteArray, QByteArray> pagesOfObjects;
    // pdfimages prints two heading lines, then a line for each picture with the page in the first
    // column and the object's number in the eleventh. The length check skips the empty end of the
    // output.
    for (const QByteArray& line : Output("pdfimages", {"-list", file}).split('\n').mid(2))
        if (const QByteArrayList columns = line.simplified().split(' '); columns.size() > 10)
            pagesOfObjects[columns[10]] += columns[0];
    std::vector<QByteArray> shared;
    for (const auto& [object, numbers] : pagesOfObjects)
        shared.push_back(numbers);
    // The page numbers were strung together for each object, so "3456" means that pages 3 to 6
    // draw one and the same object.
    EXPECT_THAT(shared, testing::UnorderedElementsAre("1", "2", "3456"));
}

TEST_F(PdfWriting, AGridMakesTheLaterPagesWhenTheyAreNeeded) {
    std::vector<int> numbers;
    for (int page = 0; page < 24; ++page)
        numbers.push_back(5 + 10 * page);
    TPixolanMIO out, in;
    AppendNumbered(*out.PXMBitmap(), numbers);
    out.SaveToFile(file);
    TPixolanMView grid;
    ASSERT_TRUE(grid.MIO().LoadFromFilePDF(file, 60, 60));
    // With the file gone, the pages that haven't been rendered yet must come from what the grid
    // itself holds.
    ASSERT_TRUE(QFile::remove(file));
    // The last page has no picture yet, but its height is already known, so the grid can be laid
    // out without rendering it.
    EXPECT_EQ(grid.PXMBitmap().GetImageInfo(23)->image, nullptr);
    EXPECT_EQ(grid.ImageHeight(23), 60);

    // After this the numbers begin with 15. Saving has to produce the missing pages and keep them
    // matched to their new places.
    grid.DeleteImage(0);
    numbers.erase(numbers.begin());
    grid.MIO().SaveToFile(file);
    ASSERT_TRUE(in.LoadFromFilePDF(file, 60, 60));
    EXPECT_EQ(NumbersOf(*in.PXMBitmap()), numbers);
}

TEST_F(PdfWriting, PagesThatNobodyChangedInAGridKeepTheirText) {
    TPixolanMView grid;
    ASSERT_TRUE(grid.MIO().LoadFromFilePDF(Sample()));
    const int count = grid.ImageCount();
    ASSERT_GT(count, 2);
    // pdftotext counts pages from 1, while the grid counts from 0.
    const auto textOf = [](const QString& document, int page) {
        const QString number = QString::number(page + 1);
        return QString(Output("pdftotext", {"-f", number, "-l", number, document, "-"})).trimmed();
    };
    const QString text = textOf(Sample(), count - 1);
    ASSERT_FALSE(text.isEmpty());
    // Proc() works on the selected image, so the selection has to come first.
    grid.SetSelectedImage(1);
    grid.Proc().Negative();
    // Wider paper forces a new layout of page 0. The settings of the last page ask for nothing
    // that changes its look: the size it already has, a title, and a coding for pictures. It must
    // therefore be copied with its text.
    grid.MIO().Params(0)->PDF_PaperWidth += 40;
    grid.MIO().Params(count - 1)->SetPDF_PaperSize(pxpAuto); // the page already has this size
    grid.MIO().Params(count - 1)->PDF_Title = "Another";
    grid.MIO().Params(count - 1)->PDF_Compression = ioPDF_JPEG;
    // The second round shows that a save doesn't use up or alter what the grid keeps of its pages.
    for (int round = 0; round < 2; ++round) {
        grid.MIO().SaveToFile(file);
        EXPECT_THAT(Info(), HasSubstr("Pages: " + std::to_string(count)));
        EXPECT_EQ(textOf(file, 0), "") << "it was laid out anew";
        EXPECT_EQ(textOf(file, 1), "") << "it is a picture now";
        EXPECT_EQ(textOf(file, count - 1), text);
    }
    EXPECT_THAT(QString(Output("qpdf", {"--check", file})).toStdString(), HasSubstr("No syntax"));
}

// Bravo is deleted, Alpha is turned, and Delta becomes a picture.
TEST_F(PdfWriting, WhatBelongsToADocumentStaysWhenAGridSavesIt) {
    TPixolanMView grid;
    ASSERT_TRUE(grid.MIO().LoadFromFilePDF(TestData("pdf/protected.pdf"), -1, -1, "sesame"));
    grid.DeleteImage(1);
    grid.SetSelectedImage(0);
    grid.Proc().Rotate(90);
    grid.SetSelectedImage(2);
    grid.Proc().Negative();
    // After the deletion the grid holds Alpha, Charlie and Delta. The move puts Delta first, so
    // the saved order is Delta, Alpha, Charlie.
    grid.PXMBitmap().MoveImage(2, 0);
    grid.MIO().SaveToFile(file);
    EXPECT_EQ(Output("pdftotext", {file, "-"}), "");

    const QString open = folder.filePath("open.pdf");
    // --qdf writes the streams uncompressed, so a search through the bytes also finds words inside
    // them. The output is overwritten by each call, so open.pdf belongs to the latest one.
    const auto decrypted = [&] {
        Output("qpdf", {"--password=sesame", "--decrypt", "--qdf", file, open});
        return Output("cat", {open});
    };
    const QByteArray whole = decrypted();
    // Bars separate the pages. Delta is a picture and gives no words, so the text begins with a
    // bar.
    EXPECT_EQ(TextOf(open), "|Alpha first Second block Note|Charlie turned");
    EXPECT_GT(PictureOf(open, 1).height(), PictureOf(open, 1).width());
    for (const char* kept : {"About Delta", "note.txt"})
        EXPECT_TRUE(whole.contains(kept)) << kept;
    for (const char* gone : {"Bravo", "SECRETPIXELS", "Filled"})
        EXPECT_FALSE(whole.contains(gone)) << gone;
    const QString facts = Output("qpdf", {"--json", "--json-key=outlines", "--json-key=pagelabels", open});
    // A bookmark must lead to a page's new place, while the page labels keep their old numbering:
    // a label that starts at 4 is still there, although just three pages are left.
    EXPECT_THAT(facts.simplified().remove(' ').toStdString(),
                testing::AllOf(HasSubstr("\"destpageposfrom1\":1"), HasSubstr("\"/St\":4"), HasSubstr("A-")));
    TPdfDocument saved;
    saved.LoadFromFile(open);
    // The link on Alpha, now at index 1, must lead to index 2, where Charlie has moved.
    EXPECT_EQ(saved.Annotations(1)[0].TargetPage(), 2);

    // A single page is saved for another person.
    grid.SetSelectedImage(2);
    // The second argument limits the save to the selected page, Charlie. Neither the neighbours'
    // words nor the attached note may come along.
    grid.MIO().SaveToFile(file, true);
    const QByteArray part = decrypted();
    EXPECT_EQ(TextOf(open), "Charlie turned");
    for (const char* gone : {"Alpha", "Delta", "note.txt"})
        EXPECT_FALSE(part.contains(gone)) << gone;

    // Loading appends to the pages that are already there. The file then mixes protected and open
    // pages, and the protection must cover it as a whole.
    ASSERT_TRUE(grid.MIO().LoadFromFilePDF(Sample()));
    grid.MIO().SaveToFile(file);
    EXPECT_EQ(Output("pdftotext", {file, "-"}), "") << "a few of its pages are secret";
}

TEST_F(PdfWriting, PagesThatCameOnDemandStayPages) {
    // This is declared before the password helper, whose lambda refers to it. It stays empty while
    // the grid loads, so questions asked then aren't counted.
    std::function<void()> onQuestion;
    const TTypedPassword user([&] {
        if (onQuestion)
            onQuestion();
        return "sesame";
    });
    ASSERT_TRUE(QFile::copy(TestData("pdf/protected.pdf"), file));
    auto grid = std::make_unique<TPixolanMView>();
    ASSERT_TRUE(grid->LoadFromFileOnDemand(file));
    ASSERT_EQ(grid->ImageCount(), 4);
    grid->DeleteImage(1);
    grid->SetSelectedImage(0);
    grid->Proc().Rotate(90);
    grid->SetSelectedImage(2);
    grid->Proc().Negative();
    int questions = 0;
    onQuestion = [&] { ++questions; };
    for (int round = 0; round < 2; ++round) {
        grid->MIO().SaveToFile(file);
        // The total is still 1 after the second round, so the password typed for the first save
        // has to be remembered.
        EXPECT_EQ(questions, 1);
        EXPECT_EQ(Output("pdftotext", {file, "-"}), "");
        // Alpha was turned, so its words lie elsewhere on the page and pdftotext reads them in
        // another order. Delta is a picture by now and adds none.
        EXPECT_EQ(QString(Output("pdftotext", {"-upw", "sesame", file, "-"})).simplified(),
                  "Second block Alpha first Note Charlie turned");
    }

    // The pages or the grid may be removed while the user looks for the password.
    const QByteArray saved = Output("cat", {file});
    // The round that destroys the grid must come last, because there is nothing left to load into
    // afterwards.
    for (const bool isClosed : {false, true}) {
        // The previous handler would remove pages if the load asked for a password, so it is taken
        // away first.
        onQuestion = {};
        ASSERT_TRUE(grid->LoadFromFileOnDemand(file));
        onQuestion = [&] { isClosed ? grid.reset() : grid->Clear(); };
        try {
            grid->MIO().SaveToFile(file);
        } catch (const EPXException&) {
            // The save may throw if the grid is gone, but not if it was merely cleared. In both
            // cases the file must keep its bytes.
            EXPECT_TRUE(isClosed);
        }
        EXPECT_EQ(Output("cat", {file}), saved);
    }
}

TEST_F(PdfWriting, PagesThatAListHasLoadedStayPages) {
    TPXMultiBitmap list;
    ASSERT_TRUE(list.LoadFromFile(Sample(), false, true));
    list.Rotate(0, 90);
    // The result is the index of the added page, 4 after the pages 0 to 3. The text expected below
    // has five pages, so just the first page of the sample is appended.
    ASSERT_EQ(list.AppendImage(Sample()), 4);
    for (int round = 0; round < 2; ++round) {
        EXPECT_GT(list.ImageWidth(2), 0);
        ASSERT_TRUE(list.SaveToFile(file));
        EXPECT_EQ(TextOf(file).toStdString(), "Alpha first Second block Note|Bravo secret|Charlie turned|"
                                              "Delta first Filled in|Alpha first Second block Note");
    }
}

TEST_F(PdfWriting, PagesStayPagesInAnotherList) {
    TPixolanMIO list;
    {
        // The source is destroyed before the list is saved, so the copied pages must hold on to
        // their document. Page 2 is inserted first and page 0 before it, which puts Alpha ahead of
        // Charlie.
        TPixolanMIO source;
        ASSERT_TRUE(source.LoadFromFile(Sample()));
        for (const int page : {2, 0})
            list.PXMBitmap()->InsertImage(0, *source.PXMBitmap(), page);
    }
    list.SaveToFile(file);
    EXPECT_EQ(TextOf(file).toStdString(), "Alpha first Second block Note|Charlie turned");
}

TEST_F(PdfWriting, ManyPagesThatAnybodyMayReadDontOpenASecretOne) {
    const QString readable = folder.filePath("readable.pdf");
    // The copy is encrypted with an owner password and forbids extraction, so both documents that
    // are joined below carry restrictions, but of different strength.
    Output("qpdf", {"--encrypt", "", "owner", "256", "--extract=n", "--", Sample(), readable});
    TPixolanMView grid;
    ASSERT_TRUE(grid.MIO().LoadFromFilePDF(TestData("pdf/protected.pdf"), -1, -1, "sesame"));
    // One page remains of the secret document. The pages added next outnumber it, yet the joined
    // file must still ask for its password.
    while (grid.ImageCount() > 1)
        grid.DeleteImage(1);
    ASSERT_TRUE(grid.MIO().LoadFromFilePDF(readable));
    grid.MIO().SaveToFile(file);
    EXPECT_EQ(Output("pdftotext", {file, "-"}), "");
    EXPECT_THAT(QString(Output("pdftotext", {"-upw", "sesame", file, "-"})).toStdString(),
                HasSubstr("Alpha"));
}

TEST_F(PdfWriting, OfTwoSecretDocumentsTheFirstOnesPasswordOpensBoth) {
    const QStringList passwords{"one", "two"};
    for (const QString& password : passwords)
        Output("qpdf", {"--encrypt", password, "owner", "256", "--", Sample(), folder.filePath(password)});
    for (const int first : {0, 1}) {
        TPixolanMView grid;
        // The pair is 0, 1 in the first round and 1, 0 in the second, so each password is once the
        // first. The files are named after their passwords.
        for (const int each : {first, 1 - first})
            ASSERT_TRUE(
                grid.MIO().LoadFromFilePDF(folder.filePath(passwords[each]), -1, -1, passwords[each]));
        grid.MIO().SaveToFile(file);
        EXPECT_THAT(QString(Output("pdftotext", {"-upw", passwords[first], file, "-"})).toStdString(),
                    HasSubstr("Alpha"));
    }
}

TEST_F(PdfWriting, FormsThatAreJoinedShowWhatWasFilledIn) {
    const QString form = folder.filePath("form.pdf");
    // "true" and "null" have the same length, so the offsets in the cross-reference table stay
    // right. In PDF an entry with the value null counts as absent, so readers use the appearances
    // stored in the form. The w command writes the lines to the new file, changed or not.
    Output("sed", {"s/NeedAppearances true/NeedAppearances null/;w " + form, TestData("pdf/form.pdf")});
    const QString text = TextOf(form);
    ASSERT_THAT(text.toStdString(), HasSubstr("Outdated"));
    TPixolanMView grid;
    for (int copy = 0; copy < 2; ++copy)
        ASSERT_TRUE(grid.MIO().LoadFromFilePDF(form));
    grid.MIO().SaveToFile(file);
    EXPECT_EQ(TextOf(file), text + '|' + text);
}

// A plan of two pages. Its hidden layer is only hidden by the rule for layers that aren't listed.
class PdfPlan : public PdfWriting {
protected:
    QString Plan() {
        // The length is counted from the data, so a stream's content can be edited without
        // adjusting a number.
        const auto stream = [](const QByteArray& data, const QByteArray& keys = {}) {
            return "<< " + keys + " /Length " + QByteArray::number(data.size()) + " >>\nstream\n" + data +
                   "\nendstream";
        };
        // Layers 7 and 8 are declared, BaseState hides what isn't listed, and ON lists 7, so 8 is
        // hidden without being mentioned; copying just the lists would reveal it. The page size
        // and resources stand in the page tree, object 2, and are inherited, so a page that moves
        // to another document has to bring them along.
        return WrittenDocument({
            "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [7 0 R 8 0 R]"
            " /D << /BaseState /OFF /ON [7 0 R] /Order [7 0 R 8 0 R] >> >>"
            " /Names << /EmbeddedFiles << /Names [(note) 9 0 R] >> >> /AF [9 0 R] /Outlines 11 0 R"
            " /StructTreeRoot 14 0 R /MarkInfo << /Marked true >> >>",
            "<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] /MediaBox [0 0 200 100] /Resources"
            " << /Font << /F1 5 0 R >> /Properties << /New 7 0 R /Old 8 0 R >> >> >>",
            "<< /Type /Page /Parent 2 0 R /Contents 6 0 R /StructParents 0 >>",
            "<< /Type /Page /Parent 2 0 R /StructParents 1 >>",
            "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
            stream("/OC /New BDC 0 0 1 rg 0 0 50 50 re f EMC /OC /Old BDC 1 0 0 rg 50 0 50 50 re f EMC"
                   " /P << /MCID 0 >> BDC BT /F1 12 Tf 10 60 Td (Cables) Tj ET EMC"),
            "<< /Type /OCG /Name (New cables) >>",
            "<< /Type /OCG /Name (Old cables) >>",
            "<< /Type /Filespec /F (invoice.xml) /AFRelationship /Data /EF << /F 10 0 R >> >>",
            stream("<invoice/>", "/Type /EmbeddedFile"),
            "<< /First 12 0 R /Last 13 0 R /Count 2 >>",
            "<< /Title (To the cables) /Parent 11 0 R /Next 13 0 R /Dest [3 0 R /Fit] >>",
            "<< /Title (To the second page) /Parent 11 0 R /Prev 12 0 R /Dest [4 0 R /Fit] >>",
            "<< /Type /StructTreeRoot /K 15 0 R /ParentTree << /Nums [0 [16 0 R] 1 [17 0 R]] >> >>",
            "<< /S /Document /P 14 0 R /K [16 0 R 17 0 R] /T (About both pages) >>",
            "<< /S /P /P 15 0 R /Pg 3 0 R /K 0 /ActualText (Read aloud) >>",
            "<< /S /P /P 15 0 R /Pg 4 0 R /K 0 /ActualText (Of the second page) >>",
        });
    }
};

TEST_F(PdfPlan, WhatBelongsToADocumentComesWithItsPages) {
    const auto expectPlanAt = [&](int page) {
        EXPECT_TRUE(IsSound(file));
        const QImage picture = PictureOf(file, page);
        // The squares fill the lower half of a page 100 units high, and PDF counts from the
        // bottom. Seen from the top, (25, 75) lies in the blue square and (75, 75) in the red one,
        // whose layer is off.
        EXPECT_EQ(picture.pixelColor(25, 75), QColor(Qt::blue));
        EXPECT_EQ(picture.pixelColor(75, 75), QColor(Qt::white)) << "it was hidden";
        const QString files = Output("pdfdetach", {"-list", file});
        // The attachments are counted in the whole file. They must appear once, even after the
        // plan has been imported twice.
        EXPECT_EQ(files.count("note.txt"), 1);
        EXPECT_EQ(files.count("invoice.xml"), 1);
        EXPECT_THAT(QString(Output("pdfinfo", {"-struct-text", file})).simplified().toStdString(),
                    HasSubstr("P (block) \"Cables\""));
        const QString outlines =
            QString(Output("qpdf", {"--json", "--json-key=outlines", file})).simplified().remove(' ');
        // qpdf counts pages from 1, hence the added one. The blanks were removed above, which is
        // why the title is searched as one word.
        EXPECT_THAT(outlines.toStdString(), HasSubstr("\"destpageposfrom1\":" + std::to_string(page + 1) +
                                                      ",\"kids\":[],\"object\":\""));
        EXPECT_TRUE(outlines.contains("Tothecables"));
    };
    TPixolanMView grid;
    grid.MIO().LoadFromFiles(Plan() + '|' + Sample());
    grid.MIO().SaveToFile(file);
    expectPlanAt(0);

    TPdfDocument document, plan;
    document.LoadFromFile(Sample());
    plan.LoadFromFile(Plan());
    // Both copies are inserted at index 1, so they stand behind the first page of the sample. Each
    // brings its own structure element, which makes "Read aloud" appear twice, while elements
    // about the second page or both pages stay behind.
    for (int copy = 0; copy < 2; ++copy)
        ASSERT_TRUE(document.ImportPages(plan, "1", 1));
    TFileStream joined(file, fmCreate);
    document.SaveToStream(joined);
    expectPlanAt(1);
    const QByteArray saved = Output("qpdf", {"--qdf", file, "-"});
    EXPECT_EQ(saved.count("Read aloud"), 2);
    for (const char* left : {"About both pages", "second page"})
        EXPECT_FALSE(saved.contains(left)) << left;
}

// One field of the form has the page tree or its own page as its parent, and one claims to be a page.
TEST_F(PdfWriting, ADamagedFormCanBeJoinedWithOtherDocuments) {
    for (const QString damage : {"/Parent 9 0 R /Type /Page", "/Parent 12 0 R /Type /Annot"})
        for (const bool isFirst : {false, true}) {
            SCOPED_TRACE(damage.toStdString() + (isFirst ? " first" : " last"));
            const QString form = folder.filePath("form.pdf");
            // The bar separates the parts of the sed command because the text itself contains
            // slashes. The replacement is longer than the original, so whatever follows it in the
            // file also moves away from its recorded offset.
            Output("sed", {"s|/TI 1 /Type /Annot|/TI 1 " + damage + "|;w " + form, TestData("pdf/form.pdf")});
            TPdfDocument document, other;
            document.LoadFromFile(isFirst ? form : Sample());
            other.LoadFromFile(isFirst ? Sample() : form);
            ASSERT_TRUE(document.ImportPages(other, {}, -1));
            TFileStream joined(file, fmCreate);
            document.SaveToStream(joined);
            EXPECT_TRUE(IsSound(file));
            EXPECT_THAT(TextOf(file).toStdString(), testing::AllOf(HasSubstr("Alpha"), HasSubstr("Ceylon")));
        }
}

// The fields on the deleted page are related to those on the first page, which appears twice. The document
// doesn't state its number of pages.
TEST_F(PdfWriting, WhatWasFilledInOnADeletedPageGoesWithIt) {
    // Every value that belongs to the deleted page 4 contains "Secret". Field 7 is also reached
    // through the calculation order /CO, widget 12 through the family that it shares with the
    // first page, and the description of the picture through the structure tree. The XFA stream
    // repeats form data outside the fields, so it must go as well.
    const QString form = WrittenDocument({
        "<< /Type /Catalog /Pages 2 0 R /StructTreeRoot 10 0 R"
        " /AcroForm << /Fields [5 0 R 7 0 R] /CO [7 0 R] /XFA 9 0 R >> >>",
        "<< /Type /Pages /Kids [3 0 R 3 0 R 4 0 R] /MediaBox [0 0 300 200] >>",
        "<< /Type /Page /Parent 2 0 R /Annots [6 0 R] >>",
        "<< /Type /Page /Parent 2 0 R /Annots [8 0 R 12 0 R] >>",
        "<< /T (family) /Kids [6 0 R 12 0 R] >>",
        "<< /Subtype /Widget /FT /Tx /T (a) /V (Public) /Parent 5 0 R /Rect [20 20 90 40] >>",
        "<< /FT /Tx /T (b) /V (Secret value) /Kids [8 0 R] >>",
        "<< /Subtype /Widget /Parent 7 0 R /Rect [20 20 90 40] >>",
        "<< /Length 14 >>\nstream\n<a>Secret</a> \nendstream",
        "<< /Type /StructTreeRoot /K [11 0 R] >>",
        "<< /S /Figure /P 10 0 R /Alt (Secret picture) /K << /Type /MCR /Pg 4 0 R /MCID 0 >> >>",
        "<< /Subtype /Widget /FT /Tx /T (c) /V (Secret relative) /Parent 5 0 R /Rect [20 50 90 70] >>",
    });

    TPixolanMView grid;
    ASSERT_TRUE(grid.MIO().LoadFromFilePDF(form));
    // Deleting from the back keeps the index of the other page valid. Of the three entries, the
    // first appearance of page 3 remains.
    grid.DeleteImage(2);
    grid.DeleteImage(1);
    // The second round saves the page together with the sample, since joining documents must not
    // bring back what the first save left out.
    for (const char* where : {"alone", "among the pages of another document"}) {
        SCOPED_TRACE(where);
        grid.MIO().SaveToFile(file);
        const QByteArray saved = Output("qpdf", {"--qdf", file, "-"});
        EXPECT_TRUE(saved.contains("Public"));
        EXPECT_FALSE(saved.contains("Secret"));
        ASSERT_TRUE(grid.MIO().LoadFromFilePDF(Sample()));
    }
}

// Each page shows one of two pictures, but names both.
TEST_F(PdfWriting, APictureGoesWithItsPageWhoeverElseNamesIt) {
    const QByteArray both = "<< /A 8 0 R /B 9 0 R >>",
                     picture = "<< /Subtype /Image /Width 2 /Height 2 /BitsPerComponent 8 /ColorSpace"
                               " /DeviceRGB /Length 12 >>\nstream\n",
                     form = "<< /Subtype /Form /BBox [0 0 1 1] /Resources 6 0 R /Length 5 >>\nstream\n";
    // Both pages name both pictures: through shared resources, a shared dictionary, dictionaries
    // of their own, forms with resources of their own, or a stamp. What a page draws, and not what
    // it names, must decide which picture stays.
    for (const QByteArray& resources :
         {QByteArray("6 0 R"), QByteArray("<< /XObject 7 0 R >>"), "<< /XObject " + both + " >>",
          QByteArray("<< /XObject << /A 10 0 R /B 11 0 R >> >>"),
          // The picture may also be part of a stamp's appearance.
          QByteArray("<< >> /Annots [<< /Subtype /Stamp /Rect [0 0 9 9] /AP << /N 10 0 R >> >>]")}) {
        SCOPED_TRACE(resources.constData());
        const QByteArray page = "<< /Type /Page /Parent 2 0 R /Resources " + resources + " /Contents ";
        // Objects 8 and 9 are the pictures, 10 and 11 the forms that draw them, and 12 and 13 the
        // contents of the two pages. The pictures are 2 x 2 pixels of three bytes, so their 12
        // letters are valid data and can be found in the saved file.
        const QString document = WrittenDocument(
            {"<< /Type /Catalog /Pages 2 0 R >>",
             "<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] /MediaBox [0 0 99 99] >>", page + "12 0 R >>",
             page + "13 0 R >>", "null", "<< /XObject 7 0 R >>", both, picture + "FIRSTPICTURE\nendstream",
             picture + "OTHERPICTURE\nendstream", form + "/A Do\nendstream", form + "/B Do\nendstream",
             "<< /Length 5 >>\nstream\n/A Do\nendstream", "<< /Length 5 >>\nstream\n/B Do\nendstream"});
        TPixolanMView grid;
        ASSERT_TRUE(grid.MIO().LoadFromFilePDF(document));
        grid.DeleteImage(1);
        grid.MIO().SaveToFile(file);
        const QByteArray saved = Output("cat", {file});
        EXPECT_TRUE(saved.contains("FIRSTPICTURE"));
        EXPECT_FALSE(saved.contains("OTHERPICTURE"));
    }
}

// A document with many small layers has so many pictures.
TEST_F(PdfWriting, ThousandsOfPicturesOnAPageTakeAMoment) {
    // Processor time is measured instead of time on the clock, so other programs on a busy machine
    // hardly affect the limit.
    const TProcessorTime taken;
    const std::unique_ptr<IPdfStructure> document = Engine<IPdfStructureEngine>().Create();
    const TPdfImage pixel{.Size = {1, 1}, .Data = "RGB"};
#ifdef __SANITIZE_ADDRESS__
    constexpr int count = 500; // each takes many times as long with the sanitizer
#else
    constexpr int count = 8000;
#endif
    for (const int page : {0, 1})
        document->InsertPage(page, {99, 99});
    for (int i = 0; i < count; ++i)
        document->DrawImage(0, pixel, {}, 1);
    // Changing between the pages checks that drawing continues in the right content. Page 0 gets
    // one more picture and page 1 gets two, which the counts below expect.
    for (const int page : {1, 0, 1})
        document->DrawImage(page, pixel, {}, 0.5);
    EXPECT_EQ(document->Content(0, {}).Bytes.count(" Do "), count + 1);
    EXPECT_EQ(document->Content(1, {}).Bytes.count(" Do "), 2);
    // Drawing takes half a minute if each call copies the existing content.
    EXPECT_LT(taken.Seconds(), 8);
}

#ifndef __SANITIZE_ADDRESS__
// The sanitizer reserves a huge address range for itself, which doesn't go together with a limit
// on memory, so the test is left out there.
TEST_F(PdfWriting, ADocumentWithoutMemoryLeavesTheOldFile) {
    TPixolanView view;
    view.Assign(TPXBitmap(300, 200, clRed));
    view.LayersAdd(pxsRectangle, TRect{20, 20, 60, 60}, clBlack, 1, clBlack);
    view.IO().SaveToFilePDF(file);
    const QImage before = PictureOf(file);
    view.LayersAdd(pxsRectangle, TRect{80, 20, 120, 60}, clBlack, 1, clBlack);
    // The amounts, in MiB, let the save run out of memory at different stages.
    for (const int spare : {2, 12, 24}) {
        // This must happen before the memory is limited. Memory kept for pictures could otherwise
        // serve the save and let it succeed.
        EXPECT_THROW(RequireMemory(int64_t(1) << 50), std::bad_alloc); // gives back what is kept for pictures
        // The limit ends with each round, so rendering the file afterwards has memory again.
        const TFullMemory memory(rlim_t(spare) << 20);
        EXPECT_THROW(view.IO().SaveToFilePDF(file), std::bad_alloc) << spare;
    }
    // The failed saves must leave the first document readable. The last save then shows that the
    // view still works and that the second rectangle does change the page.
    EXPECT_EQ(PictureOf(file), before);
    view.IO().SaveToFilePDF(file);
    EXPECT_NE(PictureOf(file), before);
}
#endif

}
