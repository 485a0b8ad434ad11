// Tests how SVG drawings look when they are opened as pictures.
#include <QPainter>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "params/io_params.h"
#include "platform/budget.h"
#include "platform/files/streams.h"
#include "support/shell.h"

using namespace pixolan;

namespace {

// The tag is left open, so what is appended starts with attributes such as the size and has to
// bring the closing >.
constexpr const char* Start =
    R"(<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" )";

void WriteFile(const QString& name, const QByteArray& content) {
    TFileStream(name, fmCreate).WriteBytes(content);
}

// Returns the picture on white, as a viewer shows it.
QImage OnWhite(const QImage& picture) {
    QImage shown(picture.size(), QImage::Format_RGB32);
    shown.fill(Qt::white);
    // The painter lives for this statement only, so it is done with shown before the image is
    // returned. Painting over white makes the colours of fully transparent pixels irrelevant,
    // which programs may store differently.
    QPainter(&shown).drawImage(0, 0, picture);
    return shown;
}

// Returns the share of the pixels for which the other picture has no similar colour nearby.
double Strangers(const QImage& picture, const QImage& other) {
    constexpr int Tolerance = 32;
    const auto isLike = [](QRgb a, QRgb b) {
        return std::abs(qRed(a) - qRed(b)) <= Tolerance && std::abs(qGreen(a) - qGreen(b)) <= Tolerance &&
               std::abs(qBlue(a) - qBlue(b)) <= Tolerance;
    };
    int count = 0;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x) {
            bool isFound = false;
            // Looks at up to 3 x 3 pixels around the same place, cut off at the borders of the
            // other picture, so a shift by one pixel doesn't count.
            for (int v = std::max(y - 1, 0); v <= y + 1 && v < other.height() && !isFound; ++v)
                for (int u = std::max(x - 1, 0); u <= x + 1 && u < other.width() && !isFound; ++u)
                    isFound = isLike(picture.pixel(x, y), other.pixel(u, v));
            count += !isFound;
        }
    // The share isn't symmetric. If the other picture has a thin line on white that this one
    // lacks, the white pixels here still find white beside the line; the line is noticed only when
    // the two change places. A picture without pixels would mean a division by zero.
    return double(count) / picture.width() / picture.height();
}

}

TEST(SvgDrawings, LookAsInOtherPrograms) {
    // The gradients are put into several drawings: l runs diagonally, r is round, and h takes its
    // stops from l. The raw strings need the delimiter * because a bracket followed by a quotation
    // mark, as in the rotation here, would end a plain one.
    const QByteArray shades =
        R"*(<defs><linearGradient id="l" x2="1" y2="1"><stop stop-color="#fc0"/><stop offset=".5" stop-color="red"/>
        <stop offset="1" stop-color="navy" stop-opacity=".3"/></linearGradient><radialGradient id="r" cx=".3" cy=".3"><stop stop-color="white"/>
        <stop offset="1" stop-color="#060"/></radialGradient><linearGradient id="h" xlink:href="#l" gradientTransform="rotate(90)"/></defs>)*";
    const QByteArrayList drawings = {
        // Sizes
        R"*(width="24" height="24"><circle cx="12" cy="12" r="11" fill="teal"/></svg>)*",
        R"*(width="241.246" height="348.856"><path d="M0 0L241 348M241 0L0 348" stroke="black" stroke-width="3"/></svg>)*",
        R"*(viewBox="10 10 187 140"><rect x="10" y="10" width="90" height="140" fill="navy"/></svg>)*",
        R"*(width="40mm" height="1in" viewBox="0 0 50 50"><rect width="50" height="50" fill="olive"/></svg>)*",
        R"*(width="80" height="40" viewBox="0 0 50 50" preserveAspectRatio="none"><circle cx="25" cy="25" r="25"/></svg>)*",
        // Paints
        R"*(width="90" height="60">)*" + shades + R"*(<rect width="90" height="60" fill="url(#l)"/></svg>)*",
        R"*(width="60" height="60">)*" + shades +
            R"*(<circle cx="30" cy="30" r="28" fill="url(#r)"/></svg>)*",
        R"*(width="60" height="60">)*" + shades +
            R"*(<path d="M5 55L30 5L55 55" fill="none" stroke="url(#h)" stroke-width="9"/></svg>)*",
        R"*(width="60" height="60"><pattern id="p" width="10" height="10" patternUnits="userSpaceOnUse"><circle cx="5" cy="5" r="4" fill="red"/></pattern><rect width="60" height="60" fill="url(#p)"/></svg>)*",
        R"*(width="60" height="60" color="purple"><rect width="60" height="30" fill="currentColor" fill-opacity=".4"/></svg>)*",
        // Lines
        R"*(width="96" height="96" viewBox="0 0 24 24" fill="none" stroke="black" stroke-width="2" stroke-linecap="round"><circle cx="12" cy="12" r="10"/><path d="M12 16v-4M12 8h.01"/></svg>)*",
        R"*(width="80" height="80" fill="none" stroke="green" stroke-width="8"><path d="M10 70L40 10L70 70" stroke-linejoin="round"/><path d="M5 40H75" stroke-dasharray="12 6"/></svg>)*",
        R"*(width="80" height="80"><marker id="m" markerWidth="4" markerHeight="4" refX="2" refY="2" orient="auto"><path d="M0 0L4 2L0 4z" fill="red"/></marker><path d="M10 40H60" stroke="black" stroke-width="5" marker-end="url(#m)"/></svg>)*",
        R"*(width="80" height="80"><path fill-rule="evenodd" d="M40 5L62 72L4 30H76L18 72z" fill="maroon"/></svg>)*",
        // Parts that are hidden, cut and faded
        R"*(width="80" height="80"><clipPath id="c"><circle cx="40" cy="40" r="30"/></clipPath><rect width="80" height="80" fill="blue" clip-path="url(#c)"/></svg>)*",
        R"*(width="80" height="80">)*" + shades +
            R"*(<mask id="m"><rect width="80" height="80" fill="url(#r)"/></mask><rect width="80" height="80" fill="red" mask="url(#m)"/></svg>)*",
        R"*(width="80" height="80"><g opacity=".5"><rect width="50" height="50" fill="red"/><rect x="25" y="25" width="50" height="50" fill="blue"/></g></svg>)*",
        R"*(width="80" height="80"><rect width="80" height="80" fill="red" visibility="hidden"/><rect width="40" height="40" display="none"/><circle cx="40" cy="40" r="9"/></svg>)*",
        R"*(width="80" height="80"><rect width="40" height="80" style="mix-blend-mode:multiply;fill:gray"/></svg>)*",
        // Filters
        R"*(width="80" height="80"><filter id="f"><feGaussianBlur stdDeviation="5"/></filter><circle cx="40" cy="40" r="20" fill="orange" filter="url(#f)"/></svg>)*",
        R"*(width="80" height="80"><filter id="f"><feOffset dx="6" dy="6"/><feColorMatrix values="0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 .5 0"/><feMerge><feMergeNode/><feMergeNode in="SourceGraphic"/></feMerge></filter><rect x="15" y="15" width="40" height="40" fill="lime" filter="url(#f)"/></svg>)*",
        // Style sheets
        R"*(width="80" height="80"><style>rect{fill:green}#a{fill:red}.b{stroke:blue;stroke-width:6}g>circle{fill:gold}</style><rect width="40" height="40"/><rect id="a" x="40" width="40" height="40"/><g><circle class="b" cx="40" cy="60" r="15"/></g></svg>)*",
        // Reuse
        R"*(width="80" height="80"><symbol id="s" viewBox="0 0 2 2"><circle cx="1" cy="1" r="1"/></symbol><use xlink:href="#s" width="30" height="30" fill="red"/><use href="#s" x="30" y="30" width="50" height="50"/></svg>)*",
        R"*(width="80" height="80"><svg x="10" y="10" width="40" height="40" viewBox="0 0 10 10"><circle cx="8" cy="8" r="5" fill="brown"/></svg></svg>)*",
        R"*(width="80" height="80"><switch><rect systemLanguage="xx" width="80" height="80"/><rect width="30" height="80" fill="pink"/></switch></svg>)*",
        R"*(width="80" height="80"><image width="80" height="40" xlink:href="data:image/gif;base64,R0lGODdhAgACAIAAAP8AAAAAACwAAAAAAgACAAACAoRRADs="/></svg>)*",
        // Texts
        R"*(width="120" height="60"><text x="60" y="30" font-family="Arial" font-size="24" font-weight="700" text-anchor="middle">Bold</text><text x="5" y="55" style="font:italic 20px serif">slanted</text></svg>)*",
        R"*(width="120" height="60"><path id="p" d="M10 50Q60 0 110 50" fill="none"/><text font-family="Times New Roman" font-size="16"><textPath xlink:href="#p">along a path</textPath></text></svg>)*",
        R"*(width="120" height="60"><text x="5" y="40" font-family="Liberation Mono" font-size="20" letter-spacing="3">A<tspan fill="red" dy="-8">B</tspan>C</text></svg>)*",
    };
    const QTemporaryDir folder;
    for (qsizetype i = 0; i < drawings.size(); ++i)
        WriteFile(folder.filePath(QString("%1.svg").arg(i)), Start + drawings[i]);
    // One call renders the drawings in a batch, as 0.svg.png and so on, to fit 300 x 300. The
    // results of rsvg-convert are what ours are measured against.
    Shell(folder.path(),
          "for f in *.svg; do rsvg-convert -w 300 -h 300 --keep-aspect-ratio $f -o $f.png; done");
    for (qsizetype i = 0; i < drawings.size(); ++i) {
        const QString name = folder.filePath(QString("%1.svg").arg(i));
        TPixolanIO io;
        ASSERT_TRUE(io.ImportFromFileSVG(name, 300, 300, true)) << drawings[i].data();
        QImage drawn(name + ".png");
        io.SaveToFile(name + "-ours.png", ioPNG);
        QImage ours(name + "-ours.png");
        // Strangers compares by position, so different sizes would make its result meaningless; a
        // drawing of 90 x 60 has to become 300 x 200 in both.
        ASSERT_EQ(ours.size(), drawn.size()) << drawings[i].data();
        ours = OnWhite(ours);
        drawn = OnWhite(drawn);
        // Both directions are measured and the worse one counts. Of 300 x 300 pixels, 0.005 allows
        // 450 strangers.
        EXPECT_LE(std::max(Strangers(ours, drawn), Strangers(drawn, ours)), 0.005) << drawings[i].data();
    }
}

// Only the engine can draw gradients.
TEST(SvgDrawings, AreDrawnWholeOnEveryRoad) {
    // The upper half runs from red at the left to blue at the right, and the lower half stays
    // empty. So a few pixels tell whether the gradient was drawn and whether transparency came
    // along.
    const QByteArray document =
        R"*(<?xml version="1.0"?><svg xmlns="http://www.w3.org/2000/svg" width="20" height="10"><title>Shades</title>
        <linearGradient id="g"><stop stop-color="red"/><stop offset="1" stop-color="blue"/></linearGradient>
        <rect width="20" height="5" fill="url(#g)"/></svg>)*";
    const QTemporaryDir folder;
    // a.svg says what it is, b.jpg says something wrong and c says nothing, so the last two have
    // to be recognized by their content.
    const QString named = folder.filePath("a.svg"), misnamed = folder.filePath("b.jpg"),
                  bare = folder.filePath("c");
    for (const QString& name : {named, misnamed, bare})
        WriteFile(name, document);
    // Programs that assemble drawings from texts write such comments.
    WriteFile(folder.filePath("g.svg"),
              QByteArray(document).replace("<title>", "<!-- M\xFCller --&-- --><title>"));
    // Runs after a.svg is written, since the copies are made from it: d.svgz is compressed, e the
    // same without an extension, and f.zip an archive.
    Shell(folder.path(), "gzip -c a.svg >d.svgz; cp d.svgz e; zip -q f.zip a.svg");
    TMemoryStream stream(document);
    // Each entry loads the document in its own way and tells the width to expect, 20 unless it
    // asks for another size. The sloppy file has a byte that is no UTF-8 and -- inside a comment,
    // both forbidden in XML, and still has to load.
    const struct {
        const char* Road;
        std::function<bool(TPixolanIO&)> Load;
        int Width = 20;
    } roads[] = {
        {"name", [&](TPixolanIO& io) { return io.LoadFromFile(named, false); }},
        {"another name", [&](TPixolanIO& io) { return io.LoadFromFile(misnamed, true); }},
        {"no name", [&](TPixolanIO& io) { return io.LoadFromFile(bare, TIOFileType(0)); }},
        {"the drawers' type", [&](TPixolanIO& io) { return io.LoadFromFile(named, TIOFileType(4118)); }},
        {"compressed", [&](TPixolanIO& io) { return io.LoadFromFile(folder.filePath("d.svgz"), false); }},
        {"compressed, no name", [&](TPixolanIO& io) { return io.LoadFromFile(folder.filePath("e"), true); }},
        {"sloppy", [&](TPixolanIO& io) { return io.LoadFromFile(folder.filePath("g.svg"), true); }},
        {"archive", [&](TPixolanIO& io) { return io.LoadFromFile(folder.filePath("f.zip/a.svg"), true); }},
        {"stream", [&](TPixolanIO& io) { return io.LoadFromStream(stream, 0); }},
        {"size", [&](TPixolanIO& io) { return io.ImportFromFileSVG(named, 200, 100, true); }, 200},
        {"thumbnail",
         [&](TPixolanIO& io) {
             // Must come before the load, which takes its scale from these parameters; the result
             // is 100 wide instead of 20.
             io.Params().OptimizeLoadingParams(100, 100, true);
             return io.LoadFromFile(named, true);
         },
         100},
        {"native format",
         [&](TPixolanIO& io) {
             io.SetNativePixelFormat(true);
             return io.LoadFromFile(named, true);
         }},
    };
    for (const auto& road : roads) {
        TPixolanIO io;
        ASSERT_TRUE(road.Load(io)) << road.Road << ": " << io.FailureText().toStdString();
        TPXBitmap& bitmap = *io.PXBitmap();
        EXPECT_EQ(bitmap.Width(), road.Width) << road.Road;
        // At x = 1 the middle of the pixel is 1.5 / 20 = 7.5 % along the gradient, which leaves
        // red at about 236. Near the right edge blue is as strong.
        EXPECT_GT(bitmap.Pixels(1, 1).r, 200) << road.Road;
        EXPECT_GT(bitmap.Pixels(bitmap.Width() - 2, 1).b, 200) << road.Road;
        // The rectangle ends at half the height, so a pixel near the bottom is transparent. The
        // native format is left out of this check.
        EXPECT_TRUE(io.NativePixelFormat() || bitmap.Alpha(1, bitmap.Height() - 2) == 0) << road.Road;
        EXPECT_EQ(io.Params().FileType, ioSVG) << road.Road;
        EXPECT_EQ(io.Params().SVG_Title, "Shades") << road.Road;
        // The parameters keep the width of the document, even if the picture was drawn 100 or 200
        // wide.
        EXPECT_EQ(io.Params().Width, 20) << road.Road;
    }
    TPXMultiBitmap list(named);
    ASSERT_EQ(list.Count(), 1);
    EXPECT_GT(TPXLentImage(list, 0)->Pixels(18, 1).b, 200);
}

TEST(SvgDrawings, ACompressedOneIsSavedCompressed) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("a.svgz");
    TPixolanIO io;
    io.PXBitmap()->Allocate(30, 20, clRed);
    io.SaveToFile(name, 0);
    ASSERT_FALSE(io.Aborting());
    // The extension alone asks for compression, as type 0 is passed. Finding the end tag shows
    // that the text was written to its end.
    EXPECT_TRUE(Shell(folder.path(), "gunzip <a.svgz").contains("</svg>"));
    ASSERT_TRUE(TPixolanIO().LoadFromFile(name, false));
}

TEST(SvgDrawings, ALargeOneIsHalvedAndOneWithoutEndRefused) {
    TPixolanIO io;
    const auto load = [&](const QByteArray& document) {
        TMemoryStream stream(Start + document);
        return io.LoadFromStream(stream, ioSVG);
    };
    ASSERT_TRUE(load(R"*(width="100000" height="100"><rect width="50000" height="100"/></svg>)*"));
    // 100000 / 16 = 6250, so the width was halved four times.
    EXPECT_EQ(io.PXBitmap()->Width(), 6250);
    // u0 is one rectangle and each further group uses the previous one ten times, so a document of
    // a few kilobytes asks for 10^9 rectangles at u9.
    QByteArray nested = "<rect id='u0' width='1' height='1'/>";
    for (int i = 1; i <= 9; ++i)
        nested += "<g id='u" + QByteArray::number(i) + "'>" +
                  ("<use xlink:href='#u" + QByteArray::number(i - 1) + "'/>").repeated(10) + "</g>";
    // Here the document is flat but the work for a pixel is large: 100 x 50 pixels with 1000
    // octaves, 5000 times over, are 25 billion steps.
    const QByteArray foggy = "<filter id='f'><feTurbulence numOctaves='1000'/></filter>" +
                             QByteArray("<rect width='100' height='50' filter='url(#f)'/>").repeated(5000);
    for (const QByteArray& endless : {"<defs>" + nested + "</defs><use xlink:href='#u9'/>", foggy}) {
        EXPECT_FALSE(load("width='200' height='100'>" + endless + "</svg>"));
        EXPECT_FALSE(io.FailureText().isEmpty());
    }
}

// The engine would take ten seconds for lines that cross each other so often. The paper has margins above and
// below, and covers its outermost pixels only in part.
TEST(SvgDrawings, ATangleOfLinesIsSeenAlthoughTheEngineGivesUp) {
    // The steps are large and taken modulo the primes 1999 and 1997, so the lines cross the whole
    // square and no point comes twice among the 8000.
    QByteArray path = "M0 0";
    for (int i = 1; i < 8000; ++i)
        path += "L" + QByteArray::number(i * 739 % 1999) + " " + QByteArray::number(i * 1201 % 1997);
    const QTemporaryDir folder;
    // The viewBox is scaled by 1999.6 / 2000 and centred, which leaves (2400 - 1999.6) / 2 = 200.2
    // pixels free above and below; the paper's edges thus fall inside pixels.
    WriteFile(folder.filePath("a.svg"), Start +
                                            QByteArray("width='1999.6' height='2400' viewBox='0 0 2000 2000'>"
                                                       "<rect width='100%' height='100%' fill='white'/>") +
                                            "<path fill='red' d='" + path + "'/></svg>");
    const TFailureReasons reasons;
    TPixolanIO io;
    ASSERT_TRUE(io.LoadDocument(folder.filePath("a.svg")));
    ASSERT_EQ(io.PXBitmap()->Width(), 2000);
    // The centre of the drawing lies at y = 2400 / 2 = 1200. White paper would have 255 in green,
    // so a value below 9 means that the red lines are there.
    EXPECT_LT(io.PXBitmap()->Pixels(1000, 1200).g, 9);
    ASSERT_EQ(reasons.Texts.size(), 1); // and the file isn't said to be damaged
    EXPECT_TRUE(reasons.Texts[0].contains("takes too long")) << reasons.Texts[0].toStdString();
}

// The engine gives up, and the parser would paint the dashes for twenty seconds.
TEST(SvgDrawings, ThereIsOneLimitForTheEngineAndTheParser) {
    // The curve is painted 401 times, once itself and 400 times through use, and its short dashes
    // with round ends, 60 wide, are costly to outline.
    TMemoryStream stream(Start + QByteArray(R"*(width="2000" height="2000"><g opacity="0.5">
        <path id="a" fill="none" stroke="red" stroke-width="60" stroke-dasharray="1 2" stroke-linecap="round"
              d="M0 0C1237 232 120 335 610 1857S338 1429 1319 1326 357 528 965 1912z"/>)*") +
                         QByteArray("<use xlink:href='#a'/>").repeated(400) + "</g></svg>");
    // Counts processor time, so waiting for other programs doesn't make the test fail.
    const double start = ProcessorSeconds();
    TPixolanIO io;
    EXPECT_FALSE(io.LoadFromStream(stream, ioSVG));
    EXPECT_EQ(io.PXBitmap()->Width(), 2000);
    // The 4 seconds cover both attempts together; a limit started anew for the parser would add to
    // the first.
    EXPECT_LT(ProcessorSeconds() - start, 4);
}
