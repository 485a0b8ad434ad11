/*
 * Prints small made-up pictures into a file and examines what arrives on the paper. The shared
 * Printer() writes to the file of a TPrintedPages object, which is created before anything is
 * printed and reads pages, text and embedded pictures back from it. A PrintImage call outside a
 * TPrintJob makes a document of its own that replaces the last one, while calls inside a job share
 * one document that is complete after Finish(). Positions are checked in dots, at 100 dots per
 * inch unless a test sets another resolution, mostly by finding the box around a colour.
 */
#include <sys/resource.h>

#include <QFile>
#include <QPainter>
#include <QRandomGenerator>

#include <gtest/gtest.h>

#include "io/pixolanio.h"
#include "platform/graphics/bitmap.h"
#include "platform/memory.h"
#include "support/full_disk.h"
#include "support/pictures.h"
#include "support/printed_pages.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// Returns margins that leave 8 x 10 inches, beginning at (10, 20).
TPXPrintLayout EightByTen(TPXSize size, double width = 0, double height = 0) {
    // The division by 100 turns dots into inches, so this layout is right only at 100 dots per
    // inch, and tests that set another resolution must not use it. The last two margins are what
    // remains of the paper after 0.1 + 8 and 0.2 + 10 inches, so the area is the same on any paper
    // that is large enough.
    return {.Margins = {0.1, 0.2, Printer().PageWidth() / 100.0 - 8.1, Printer().PageHeight() / 100.0 - 10.2},
            .Size = size,
            .SpecWidth = width,
            .SpecHeight = height};
}

testing::AssertionResult IsNear(const QRect& a, const QRect& b) {
    // Comparing the four edges covers place and size at once. Two dots are allowed for rounding.
    if (std::max({qAbs(a.left() - b.left()), qAbs(a.top() - b.top()), qAbs(a.right() - b.right()),
                  qAbs(a.bottom() - b.bottom())}) <= 2)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << a.x() << "," << a.y() << " " << a.width() << "x" << a.height();
}

}

TEST(Printing, PaperAndPreviewShowThePictureWhereTheLayoutSays) {
    const TPrintedPages printed;
    // A picture of 3:2 that must fit into 6 x 1 inches is limited by the height and becomes 150 x
    // 100 dots. In the lower right corner it begins at 810 - 150 = 660 and 1020 - 100 = 920.
    TPXPrintLayout corner = EightByTen(pxsSpecifiedSize, 6, 1);
    corner.HorizontalPos = pxhpRight;
    corner.VerticalPos = pxvpBottom;
    // Box is where the 300 x 200 pixels land. At 50 dpi their normal size is 600 x 400 dots, which
    // centred in the area begins at 10 + 100 = 110 and 20 + 300 = 320. Filling the page takes 1500
    // x 1000 dots, so the sides are cut at the edges of the paper and not at the margins.
    const struct {
        TPXPrintLayout Layout;
        TSize Dpi;
        QRect Box;
    } cases[] = {{EightByTen(pxsFitToPage), {50, 50}, {10, 253, 800, 533}},
                 {EightByTen(pxsFitToPageStretch), {50, 50}, {10, 20, 800, 1000}},
                 {EightByTen(pxsNormal), {50, 50}, {110, 320, 600, 400}},
                 {EightByTen(pxsNormal), {300, 300}, {360, 486, 100, 67}},
                 {EightByTen(pxsFillPage), {50, 50}, {0, 20, Printer().PageWidth(), 1000}},
                 {corner, {50, 50}, {660, 920, 150, 100}},
                 // The pixels of a fax are higher than wide.
                 {EightByTen(pxsFitToPage), {100, 50}, {35, 20, 750, 1000}},
                 {EightByTen(pxsNormal), {100, 50}, {260, 320, 300, 400}},
                 {corner, {100, 50}, {735, 920, 75, 100}}};
    TPXBitmap picture(300, 200, clRed);
    TPixolanIO io(picture);
    TPrintJob job(Printer());
    for (const auto& c : cases) {
        // The job starts with an open page. A new one before the first case would leave a blank
        // page and spoil the count below.
        if (&c != cases)
            Printer().NewPage();
        io.Params().UpdateDpi(c.Dpi.Width, c.Dpi.Height);
        EXPECT_EQ(io.PrintImage(nullptr, c.Layout), 1);
        TBitmap preview;
        // The width is more than enough, so the height sets the scale. The page appears at about
        // half its size, and the expected box is halved too.
        io.PreviewPrintImage(preview, {2000, Printer().PageHeight() / 2 + 5}, nullptr, c.Layout);
        EXPECT_TRUE(IsNear(BoxOfColor(preview.AsImage(), Qt::red), {c.Box.topLeft() / 2, c.Box.size() / 2}))
            << &c - cases;
    }
    // The file must be complete before its pages are read.
    job.Finish();
    const QList<QImage> pages = printed.Pages();
    ASSERT_EQ(pages.size(), qsizetype(std::size(cases)));
    for (int i = 0; i < pages.size(); ++i)
        EXPECT_TRUE(IsNear(BoxOfColor(pages[i], Qt::red), cases[i].Box)) << i;
}

TEST(Printing, PagesOfAPosterJoinToThePicture) {
    const TPrintedPages printed;
    // The picture has so few pixels that the edges of the pages run through them.
    QImage source(7, 5, QImage::Format_RGB32);
    // The factors give neighbouring pixels very different colours, so a shifted or repeated strip
    // at a joint shows up in the comparison.
    for (int i = 0; i < 35; ++i)
        source.setPixel(i % 7, i / 7, qRgb(i * 97 % 256, i * 151 % 256, i * 53 % 256));
    TPXBitmap picture;
    picture.Assign(source);
    TPixolanIO io(picture);
    // The poster may be 2 pages wide and 3 high. A picture of 7:5 reaches the width of 1600 dots
    // first and is then 1142 dots high, which takes two rows of pages, so 4 pages are made and not
    // 6.
    const TPXPrintLayout layout = EightByTen(pxsMultiplePages, 2, 3);
    TBitmap preview;
    EXPECT_EQ(io.PreviewPrintImage(preview, {300, 300}, nullptr, layout), 4);
    EXPECT_EQ(io.PrintImage(nullptr, layout), 4);

    const QList<QImage> pages = printed.Pages();
    ASSERT_EQ(pages.size(), 4);
    QImage joined(1600, 2000, QImage::Format_RGB32);
    // The pages come row by row. The area within the margins is cut out of each and laid beside
    // the others without a gap.
    for (int i = 0; i < 4; ++i)
        QPainter(&joined).drawImage(i % 2 * 800, i / 2 * 1000, pages[i], 10, 20, 800, 1000);
    // The picture is centred in the two rows, so it begins at (2000 - 1142) / 2 = 429.
    EXPECT_LT(Difference(joined.copy(0, 429, 1600, 1142), source.scaled(1600, 1142)).Share, 0.02);
}

// Counts the columns of a page that are neither black nor white.
static int GreyColumns(const TPrintedPages& printed) {
    // Reads the first page of the document printed last, so it must be called after each print and
    // before the next one.
    const QImage page = printed.Pages().value(0);
    int count = 0;
    // One row near the middle of the page is enough, as the edges examined here run through it.
    // The limits 16 and 240 let nearly black and nearly white dots pass as clean.
    for (int x = 100; x < 700; ++x) {
        const int grey = qGray(page.pixel(x, 500));
        count += grey > 16 && grey < 240;
    }
    return count;
}

TEST(Printing, SmallPhotographsGetNoStairsAndFaxesNoGreys) {
    const TPrintedPages printed;
    TPXBitmap picture(32, 40, clWhite);               // each pixel is a quarter of an inch wide
    picture.FillRect(0, 0, 15, 39, TColor(0x080808)); // photographs have few pixels that are quite black
    TPixolanIO(picture).PrintImage(nullptr, EightByTen(pxsFitToPage));
    // The edge between the halves is 25 dots wide when a pixel is blended into the next one. With
    // hard pixels there would be hardly a grey column.
    EXPECT_GT(GreyColumns(printed), 12);
    // With one bit per pixel the same picture counts as a fax, and its edge must stay hard.
    picture.SetPixelFormat(px1g);
    TPixolanIO(picture).PrintImage(nullptr, EightByTen(pxsFitToPage));
    EXPECT_LE(GreyColumns(printed), 2);
}

TEST(Printing, FiguresOnASmallPictureAreSharp) {
    const TPrintedPages printed;
    TPixolanView view;
    view.PXBitmap()->Allocate(80, 100, clWhite);
    view.Update();
    // At 10 dpi the 80 x 100 pixels measure 8 x 10 inches, so both sizes in the loop give the same
    // box. A pixel is 10 dots wide, and the ellipse from (20, 30) begins at 10 + 200 = 210 and 20
    // + 300 = 320.
    view.IO().Params().UpdateDpi(10, 10);
    view.LayersAdd(pxsEllipse, TRect{20, 30, 60, 70}, clBlack, 1, clBlack);
    for (const TPXSize size : {pxsFitToPage, pxsNormal}) {
        view.IO().PrintImage(nullptr, EightByTen(size), {.Layers = true});
        // The row crosses the outline twice, with up to two soft dots each time. An ellipse
        // enlarged from the pixels of the picture would show many more.
        EXPECT_LE(GreyColumns(printed), 4) << size;
        EXPECT_TRUE(IsNear(BoxOfColor(printed.Pages().value(0), Qt::black), {210, 320, 400, 400})) << size;
    }
    // The photograph or the scan below them is printed as it is without them.
    const auto corner = [&](bool withFigure) {
        view.IO().PrintImage(nullptr, EightByTen(pxsFitToPage), {.Layers = withFigure});
        // These 150 dots are 15 pixels of the picture. They contain the edges of the square drawn
        // below, but not the ellipse, which begins 200 dots from the left.
        return printed.Pages().value(0).copy(10, 20, 150, 150);
    };
    // The one-bit format comes last, because the view keeps its picture from one round to the next
    // and the colours can't be brought back.
    for (const auto& [format, color] : {std::pair(px24RGB, clRed), {px24RGB, clBlack}, {px1g, clBlack}}) {
        view.PXBitmap()->FillRect(0, 0, 9, 9, color);
        view.PXBitmap()->SetPixelFormat(format);
        EXPECT_LT(Difference(corner(true), corner(false)).Share, 0.01) << format;
    }
}

TEST(Printing, ScansKeepTheirPixels) {
    const TPrintedPages printed;
    // The scan has a little more than two pixels for each dot, and each of its lines is one pixel wide.
    TPXBitmap scan(1601, 2001, clWhite);
    for (int x = 0; x < 1601; x += 2)
        scan.FillRect(x, 0, x, 2000, clBlack);
    // The copy is made before the loop changes the format of the scan, so it still can take a red
    // stamp.
    TPXBitmap stamped(scan);
    stamped.FillRect(100, 100, 299, 199, clRed);
    for (const TPXPixelFormat format : {px1g, px8p, px24RGB}) {
        scan.SetPixelFormat(format);
        TPixolanIO(scan).PrintImage(nullptr, EightByTen(pxsFitToPageStretch));
        const QImage lines = printed.Picture();
        // Reduced to the 800 dots of the area, the lines would run together to grey. The picture
        // must therefore be embedded with its own pixels, and with one bit for each whatever its
        // format was.
        EXPECT_EQ(lines.size(), QSize(1601, 2001)) << format;
        EXPECT_EQ(lines.depth(), 1) << format;
        EXPECT_EQ(lines.pixelColor(1500, 500), QColor(Qt::black)) << format;
        EXPECT_EQ(lines.pixelColor(1501, 500), QColor(Qt::white)) << format;
    }
    TPixolanIO(stamped).PrintImage(nullptr, EightByTen(pxsFitToPageStretch));
    const QImage lines = printed.Picture();
    EXPECT_EQ(lines.size(), QSize(1601, 2001));
    // A little colour neither makes the scan a photograph nor gets lost.
    EXPECT_EQ(lines.pixelColor(200, 150), QColor(Qt::red));
    EXPECT_EQ(lines.pixelColor(1501, 500), QColor(Qt::white));
}

TEST(Printing, OnlyBlackAndWhiteContentMakesAScan) {
    const TPrintedPages printed;
    for (const TColor page : {clWhite, clBlack}) {
        TPXBitmap framed(1600, 2000, page);
        framed.FillRect(500, 700, 1099, 1299, clTeal); // a tenth of the page
        TPixolanIO(framed).PrintImage(nullptr, EightByTen(pxsFitToPageStretch));
        // 800 is the width of the area in dots, so the picture was reduced as a photograph is. The
        // teal square covers 600 x 600 of 1600 x 2000 pixels, too much for a scan on white as well
        // as on black paper.
        EXPECT_EQ(printed.Picture().width(), 800) << page;
    }
    // The fixed seed gives the same noise in every run.
    QRandomGenerator random(1);
    const auto addNoise = [&](TPXBitmap& picture, int frame, TRGB color) {
        // Some pixels are hit more than once, so fewer than half of the picture's pixels change.
        // The frame stays free of noise.
        for (int i = 0; i < picture.Width() * picture.Height() / 2; ++i)
            picture.SetPixels(random.bounded(frame, picture.Width() - frame),
                              random.bounded(frame, picture.Height() - frame), color);
    };
    for (const int frame : {0, 50}) {
        TPXBitmap night(400, 500, clWhite);
        night.FillRect(frame, frame, 399 - frame, 499 - frame, clBlack);
        addNoise(night, frame, {20, 10, 10});
        TPixolanIO(night).PrintImage(nullptr, EightByTen(pxsSpecifiedSize, 2, 2.5));
        // Two inches are 200 dots. A dark photograph is reduced although its pixels are nearly
        // black, with or without a white frame around it.
        EXPECT_EQ(printed.Picture().width(), 200) << frame;
    }
    TPXBitmap lines(1600, 500, TColor(0xFAFAFA)); // with soft edges, as a scanned sheet of music has them
    addNoise(lines, 0, {255, 250, 255});          // colour scanners make few pixels quite white or black
    for (int y = 0; y < 500; y += 200) {
        lines.FillRect(0, y, 1599, y + 2, clGray);
        lines.FillRect(0, y + 1, 1599, y + 1, TColor(0x202020));
    }
    TPixolanIO(lines).PrintImage(nullptr, EightByTen(pxsFitToPageStretch));
    // The sheet keeps its 1600 pixels, although its paper is not quite white and its lines not
    // quite black.
    EXPECT_EQ(printed.Picture().width(), 1600);
}

TEST(Printing, AVeryLongPictureAppears) {
    const TPrintedPages printed;
    TPXBitmap picture(20000, 3, clRed);
    TPixolanIO(picture).PrintImage(nullptr, EightByTen(pxsFitToPage));
    // The height comes to 3 x 800 / 20000 = 0.12 dots. Rounded to nothing, the picture would
    // vanish.
    EXPECT_GE(BoxOfColor(printed.Pages().value(0), Qt::red).width(), 798);
}

TEST(Printing, HeadingLayersAndOrientation) {
    const TPrintedPages printed;
    TPixolanView view;
    view.SetBackground(clGreen);
    view.PXBitmap()->Allocate(300, 200, clRed);
    view.Update();
    view.LayersAddEx({.PosX = 250, .PosY = 0, .Width = 50, .Height = 50});
    // The layer just added is the current one, so PXBitmap() now means its picture and no longer
    // the red one.
    view.PXBitmap()->Allocate(50, 50, clBlue);
    view.IO().OnPrintPage = [](void*, const TPXPrintPageInfo&, QString& heading, TFont&) {
        heading += QString(" and on").repeated(20);
    };
    view.IO().PrintImage(nullptr, EightByTen(pxsFitToPage), {.Layers = true}, {.Text = "On###ward"}, true);

    const QString text = printed.Text().trimmed();
    // The marks within the text are not printed, and a heading that is too long for the line ends
    // in dots. The handler has lengthened it before it is fitted.
    EXPECT_TRUE(text.startsWith("Onward and on") && text.endsWith("...")) << text.toStdString();
    const QImage page = printed.Pages().value(0);
    const QRect red = BoxOfColor(page, Qt::red), blue = BoxOfColor(page, Qt::blue);
    EXPECT_GT(red.top(), 75);
    EXPECT_NEAR(red.bottom(), 1019, 2);
    // The wide picture was turned to suit the upright page, so its upper right corner is now the
    // upper left one. The layer is 50 of 200 pixels wide there, a quarter. Unturned, it would be a
    // sixth, at the right.
    EXPECT_TRUE(IsNear(blue, {red.topLeft(), QSize(1, 1) * (red.width() / 4)}));
    EXPECT_EQ(view.Background(), clGreen);
}

TEST(Printing, ASingleLayerLooksOnPaperAsInTheView) {
    const TPrintedPages printed;
    TPixolanView view;
    view.PXBitmap()->Allocate(300, 200, clRed);
    view.PXBitmap()->FillRect(0, 0, 99, 199, clBlue);
    // The flip is a property of the layer, so it must be applied in printing even when there is no
    // other layer to merge.
    view.GetLayer(0).SetFlip(fdHorizontal);
    view.IO().PrintImage(nullptr, EightByTen(pxsFitToPage), {.Layers = true}, {}, false);
    const QImage page = printed.Pages().value(0);
    EXPECT_GT(BoxOfColor(page, Qt::blue).left(), BoxOfColor(page, Qt::red).left());
}

TEST(Printing, FailuresAreToldAndLeaveTheOldFile) {
    const TPrintedPages printed;
    TPXBitmap picture(300, 200, clRed);
    TPixolanIO io(picture);
    io.PrintImage(nullptr, {}, {}, {.Text = "First"});

    TBitmap preview;
    // These layouts leave no width between the margins, ask for less than one page across, and
    // give no size at all. Printing throws, while the preview returns 0 pages.
    for (const TPXPrintLayout& layout :
         {TPXPrintLayout{.Margins = {10, 1, 1, 1}}, EightByTen(pxsMultiplePages, 0.9, 2),
          EightByTen(pxsSpecifiedSize)}) {
        EXPECT_THROW(io.PrintImage(nullptr, layout), EPXException);
        EXPECT_EQ(io.PreviewPrintImage(preview, {300, 300}, nullptr, layout), 0);
    }
    {
        // The inner block ends the shortage before the next print. The file from before must
        // survive the failed one.
        const TFullDisk disk(1000);
        EXPECT_THROW(io.PrintImage(nullptr, {}), EFileError);
    }
    EXPECT_EQ(printed.Text().trimmed(), "First");
    io.PrintImage(nullptr, {}, {}, {.Text = "Second"});
    EXPECT_EQ(printed.Text().trimmed(), "Second") << "there is room again";
    Printer().SetOutputFile(printed.FileName() + ".folder/missing.pdf");
    EXPECT_THROW(io.PrintImage(nullptr, {}), EFileError);
    // No job may be left open by the failure, so there is no document to which a page could be
    // added.
    EXPECT_THROW(Printer().NewPage(), EPrinterError);

    // An enormous size, as by a typing error, must not cost more than its page.
    Printer().SetOutputFile(printed.FileName());
    io.PrintImage(nullptr, EightByTen(pxsSpecifiedSize, 5000, 5000), {}, {});
    EXPECT_EQ(printed.Pages().value(0).pixelColor(400, 500), Qt::red);
}

#ifndef __SANITIZE_ADDRESS__
// Left out under AddressSanitizer, which reserves far more address space than such a limit allows.
TEST(Printing, AJobWithoutMemoryIsDroppedAndTheNextOneIsPrinted) {
    const TPrintedPages printed;
    TPXBitmap picture(2000, 2000, clRed);
    TPixolanIO io(picture);
    Printer().SetResolution(300);
    io.PrintImage(nullptr, {}, {}, {.Text = "First"});
    // The different amounts, in megabytes, let the memory run out at different steps of the job.
    for (const int spare : {0, 4, 16, 40}) {
        SCOPED_TRACE(spare);
        EXPECT_THROW(RequireMemory(int64_t(1) << 50), std::bad_alloc); // gives back what is kept for pictures
        {
            const TFullMemory memory(rlim_t(spare) << 20);
            EXPECT_THROW(io.PrintImage(nullptr, {}, {}, {.Text = "Dropped"}), std::bad_alloc);
        }
        EXPECT_FALSE(Printer().Printing());
        EXPECT_EQ(printed.Text().trimmed(), "First");
    }
    io.PrintImage(nullptr, {}, {}, {.Text = "Second"});
    EXPECT_EQ(printed.Text().trimmed(), "Second");
}
#endif

TEST(Printing, AFileOfManyPicturesMayBeLargerThanTheMemory) {
    const TPrintedPages printed;
    const auto peak = [] {
        // The peak of a process never falls, and Linux gives it in kilobytes.
        rusage used;
        getrusage(RUSAGE_SELF, &used);
        return int64_t(used.ru_maxrss) * 1024;
    };
    Printer().SetResolution(300);
    // Noise can't be compressed. At 3 bytes for each of 2400 x 3000 pixels a page takes about 21
    // MB, so eight pages surely exceed the 100 MB expected below.
    QImage noise(2400, 3000, QImage::Format_RGB32);
    QRandomGenerator(1).fillRange(reinterpret_cast<quint32*>(noise.bits()), noise.sizeInBytes() / 4);
    TPXBitmap picture;
    picture.Assign(noise);
    TPixolanIO io(picture);
    // One page is printed first, so that what a single page needs is already part of the peak and
    // the difference shows only what piles up over the job.
    io.PrintImage(nullptr, {}, {}, {.Text = "Heading"});
    const int64_t before = peak();
    TPrintJob job(Printer());
    for (int page = 0; page < 8; ++page) {
        if (page > 0)
            Printer().NewPage();
        io.PrintImage(nullptr, {}, {}, {.Text = "Heading"});
    }
    job.Finish();
    const int64_t size = QFile(printed.FileName()).size();
    EXPECT_GT(size, 100 << 20);
    EXPECT_LT(peak() - before, size / 2);
    EXPECT_EQ(printed.Text().count("Heading"), 8);
}

TEST(Printing, NoLineCrossesALargePictureInAThumbnail) {
    const TPrintedPages printed;
    Printer().SetPaper(QPageSize(QPageSize::A6));
    Printer().SetResolution(1200);
    TPXBitmap scan(500, 700, px1g, 0); // is drawn in several parts, with ten or more dots for each pixel
    TPixolanIO(scan).PrintImage(nullptr, {.Margins = {0, 0, 0, 0}, .Size = pxsFitToPage});
    // At 14 dots per inch many printed dots fall into one pixel. Where two parts of the picture
    // don't quite meet, the paper would shine through as a lighter row.
    const QTemporaryDir folder;
    const QString shown = folder.filePath("shown");
    QProcess::execute("pdftocairo", {"-r", "14", "-png", "-singlefile", printed.FileName(), shown});
    const QImage page(shown + ".png");
    ASSERT_FALSE(page.isNull());
    // Only the middle half is examined, away from the borders of the page, where grey is natural.
    for (int y = page.height() / 4; y < page.height() * 3 / 4; ++y)
        EXPECT_EQ(qGray(page.pixel(page.width() / 2, y)), 0) << y;
}
