// What is expected here follows from the SVG standard, not from our own drawing.
#include <gtest/gtest.h>

#include <utility>

#include <QScopeGuard>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "layers/pxxSVG.h"
#include "params/io_params.h"
#include "support/picture_font.h"
#include "support/printing.h"
#include "support/processor_time.h"

using namespace pixolan;

namespace {

// Both places are filled by one arg call, so a percent sign or a %1 inside the body, as in
// x='50%', isn't taken for a place to fill. The header goes into the root tag as it stands; an
// empty one gives a root without a size.
QString Document(const QString& body, const char* header = R"(width="100" height="100")") {
    return QStringLiteral("<svg %1>%2</svg>").arg(QLatin1String(header), body);
}

// A size of -1 by -1 leaves the picture's size to the document. ProcessDefines has to be set
// before ParseSVG runs, as the parser lives only for this one call. The result is the parser's own
// verdict.
bool Draw(const QString& document, TPXBitmap& bitmap, TSize size = {-1, -1}) {
    TPXSVGParser parser;
    parser.ProcessDefines = true;
    return parser.ParseSVG(document, bitmap, size, false, false);
}

// The box grows by one pixel at a time. Uniting a null QRect with another gives the other one, so
// the first pixel found sets the box, and a picture without ink gives back a null QRect. The
// threshold drops the faint edges of smoothing: a pixel covered by a quarter has an alpha of about
// 64 and is left out, one covered by half has about 128 and counts.
QRect InkOf(TPXBitmap& bitmap) {
    QRect ink;
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            if (bitmap.Alpha(x, y) > 100)
                ink |= QRect(x, y, 1, 1);
    return ink;
}

// EXPECT_TRUE is used because an ASSERT would return without a value, which a function with a
// result can't do. After a failure the box is still measured, on whatever the bitmap then holds.
QRect InkOf(const QString& body) {
    TPXBitmap bitmap;
    EXPECT_TRUE(Draw(Document(body), bitmap)) << body.toStdString();
    return InkOf(bitmap);
}

// A picture of two by two pixels, all red
const QString kPicture = "data:image/gif;base64,R0lGODdhAgACAIAAAP8AAAAAACwAAAAAAgACAAACAoRRADs=";

}

TEST(SvgReading, FiguresLieWhereTheFileSays) {
    // The rectangle lies in defs, so it isn't drawn where it stands. A use element with #r brings
    // it into the picture, 20 by 10 in the units that apply there.
    const QString box = R"(<defs><rect id="r" width="20" height="10"/></defs>)";
    // The boxes can be worked out by hand. In the first, 10% of 100 gives x 10, a quarter inch at
    // 96 pixels gives y 24, and 2E+1 by 1000E-2 is 20 by 10. In the path with "zv30", z takes the
    // pen back to 10,10, so v30h-5 leads to 5,40. The symbol's 2 by 1 units go into 40 by 40 at a
    // scale of 20 and are centred, which adds 10 to y. The square picture in 60 by 20 becomes 20
    // by 20 and moves from x 10 to 30.
    const std::pair<QString, QRect> cases[] = {
        {"<rect\tid=' x=\"7\" >' x='10%'\ny='.25in' width='2E+1' height='1000E-2'/>", {10, 24, 20, 10}},
        {R"(<rect x="20" y="20" width="20" height="20" stroke="red" stroke-width="10"/>)", {15, 15, 30, 30}},
        {R"(<circle cx="-4960" cy="50" r="5000"/>)", {0, 0, 40, 100}},
        {R"(<path d="M10 50a20 20 0 0140 0z"/>)", {10, 30, 40, 20}},
        {R"(<path d="m10 10 20 0v10h-20zv30h-5v-30"/>)", {5, 10, 25, 30}},
        {R"*(<path transform="translate(50 50) rotate(90) scale(1 2)" d="M-20 0A20 5 0 0 1 20 0z"/>)*",
         {50, 30, 10, 40}},
        {R"*(<polygon transform="scale(-1,1)" points="-10,10 -30,10 -30,20 -10,20"/>)*", {10, 10, 20, 10}},
        {R"*(<line x2="30" stroke="red" stroke-width="4" transform="matrix(0 1 -1 0 50 10)"/>)*",
         {48, 10, 4, 30}},
        {box + R"*(<g transform="scale(2)"><use href="#r" x="5" y="10" width="100" height="100"/></g>)*",
         {10, 20, 40, 20}},
        {R"(<use xlink:href="#s" x="10" width="40" height="40"/><symbol id="s" viewBox="0 0 2 1"><circle cx="1" cy=".5" r=".5"/></symbol>)",
         {20, 10, 20, 20}},
        {box + R"(<svg x="30" y="40" width="5"><use href="#r"/></svg>)", {30, 40, 5, 10}},
        {box + R"(<svg x="30" width="5" style="overflow:visible"><use href="#r"/></svg>)", {30, 0, 20, 10}},
        {box + R"(<svg width="40" height="40" viewBox="0 0 4 4"><svg x="50%"><use href="#r"/></svg></svg>)",
         {20, 0, 20, 40}},
        {box + R"(<g style="display:none"><use href="#r" x="50"/></g><use href="#r"/>)", {0, 0, 20, 10}},
        {box +
             R"(<switch><use href="#r" systemLanguage="fr"/><use href="#r" x="30"/><use href="#r" y="30"/></switch>)",
         {30, 0, 20, 10}},
        {R"(<a href="a?b&c"><path d="M0 0 L10"/><rect width="5" height="5"/></a>)", {0, 0, 5, 5}},
        {R"*(<image preserveAspectRatio="none" transform="rotate(90 50 50)" x="50" y="50" width="40" height="20" href=")*" +
             kPicture + "\"/>",
         {30, 50, 20, 40}},
        {R"(<image x="10" width="60" height="20" href=")" + kPicture + "\"/>", {30, 0, 20, 20}},
        {R"(<image x="10" width="60" height="20" preserveAspectRatio="xMinYMid slice" href=")" + kPicture +
             "\"/>",
         {10, 0, 60, 20}},
    };
    // QRect compares position and size, so a figure that is one pixel off fails. The loop goes on
    // after a failure, and the body is printed to tell which case it was.
    for (const auto& [body, ink] : cases)
        EXPECT_EQ(InkOf(body), ink) << body.toStdString();
}

TEST(SvgReading, FiguresHaveTheirPaint) {
    // The rectangle fills the picture, so the tested pixel at 50,50 lies far from its smoothed
    // edges.
    const QString rect = R"(<rect width="100" height="100" %1/>)";
    const QString fading =
        R"(<linearGradient id="f"><stop stop-color="white" stop-opacity="0"/><stop style="stop-color:blue"/></linearGradient>)";
    // A TColor holds blue in its highest byte: skyblue is #87CEEB in CSS and 0xEBCE87 here. Alphas
    // are products times 255, such as .4 * .5 * 255 = 51 for the rgba colour with a fill-opacity.
    // hsl(210, 50%, 40%) has its largest channel at .6 and its smallest at .2, which makes
    // #336699. Cases that expect no paint name clWhite with an alpha of 0, the colour that Pixels
    // gives there.
    const struct {
        QString Body;
        TColor Color;
        int Alpha = 255;
    } cases[] = {
        {rect.arg("fill='rgb(100%, 0%, 0%)'"), clRed},
        {rect.arg("fill='rgba(1,2,3,0)'"), clWhite, 0},
        {rect.arg("fill='rgba(255, 0, 0, .4)' fill-opacity='.5'"), clRed, 51},
        {rect.arg("fill='#F006'"), clRed, 102},
        {rect.arg("fill='red' opacity='50%' fill-opacity='40%'"), clRed, 51},
        {rect.arg("fill='#ff000033'"), clRed, 51},
        {rect.arg("fill='hsl(210, 50%, 40%)'"), 0x996633},
        {rect.arg("style='fill:HSLA(-240deg 100% 50% / 20%)'"), clLime, 51},
        {rect.arg("fill='hsl(red)'"), clBlack},
        {rect.arg("fill='skyblue'"), 0xEBCE87},
        {rect.arg("style='fill:grey' fill='red' opacity='.8' fill-opacity='.5'"), 0x808080, 102},
        {"<g color='lime' fill='currentColor'>" + rect.arg("fill='nonsense'") + "</g>", clLime},
        {rect.arg("class='x a' style='fill:currentColor'") +
             "<style>.a,.b{color:red} /* .a{} */ .a{color:blue} @media print{.a{color:red}}</style>",
         clBlue},
        {rect.arg("class='a b'") + "<style>" + QString(".a{fill:red}.b{fill:lime}").repeated(99) +
             ".a{fill:blue}.b{color:red}</style>",
         clBlue},
        {rect.arg("fill='url(#g)'") + fading + R"(<radialGradient id="g" xlink:href="#f"/>)", clBlue, 128},
        {rect.arg("fill='url(#g) red'") +
             R"(<radialGradient id="g" href="#h"/><radialGradient id="h" href="#g"/>)",
         clRed},
        {R"(<g fill-rule="evenodd"><path d="M0 0H99V99H0zM9 9H90V90H9z"/></g>)", clWhite, 0},
        {R"(<path d="M0 0H9V9zM60 90a5 5 0 1 0 1 0H99V0z"/>)", clWhite, 0},
        {R"(<path d="M0 50H99" fill-opacity="0" stroke="red" stroke-width="9"/>)", clRed},
        {R"(<image width="100" height="100" href="data:image/png;base64,)" +
             Document(rect.arg("")).toUtf8().toBase64() + "\"/>",
         clWhite, 0},
    };
    for (const auto& c : cases) {
        TPXBitmap bitmap;
        // A document that can't be drawn ends the test, since its pixels would mean nothing.
        ASSERT_TRUE(Draw(Document(c.Body), bitmap)) << c.Body.toStdString();
        // Colour and alpha are checked apart. Red at 20% must still read as clRed here, not as red
        // mixed with the ground.
        EXPECT_EQ(bitmap.Pixels(50, 50).ToColor(), c.Color) << c.Body.toStdString();
        EXPECT_EQ(bitmap.Alpha(50, 50), c.Alpha) << c.Body.toStdString();
    }
}

TEST(SvgReading, EachOfManyGroupsFadesAsOne) {
    TPXBitmap bitmap;
    // Both squares cover the same pixels, so a group that is drawn first and faded afterwards
    // shows only lime, at an alpha of about 128. Fading each square on its own would let black
    // shine through and give about 191, as .5 + .5 * .5 = .75.
    const QString group = "<g opacity='.5'><path d='M0 0H9V9H0z'/><path d='M0 0H9V9H0z' fill='lime'/></g>";
    // The 200 groups in front lie at 0,0, and only the last one, moved by 50, reaches the pixel at
    // 55,5. So the test shows that fading still works after many others, in a picture of four
    // million pixels.
    ASSERT_TRUE(Draw(Document(group.repeated(200) + "<g transform='translate(50)'>" + group + "</g>",
                              "width='2000' height='2000'"),
                     bitmap));
    EXPECT_EQ(bitmap.Pixels(55, 5).ToColor(), clLime);
    EXPECT_NEAR(bitmap.Alpha(55, 5), 128, 1);
}

#ifndef __SANITIZE_ADDRESS__ // drawing would take longer than is allowed
TEST(SvgReading, HundredsOfLargeOutlinedFiguresMayFade) {
    TPXBitmap bitmap;
    // Fill and stroke overlap, so the opacity has to act on the two together and can't just be
    // multiplied into each paint. With a layer of full size for each oval, 300 of them would come
    // to 576 million pixels. Only the verdict is tested here, no pixel.
    const QString oval =
        "<ellipse cx='800' cy='600' rx='780' ry='580' fill='red' stroke='blue' opacity='.1'/>";
    EXPECT_TRUE(Draw(Document(oval.repeated(300), "width='1600' height='1200'"), bitmap));
}
#endif

TEST(SvgReading, TracedDrawingsAreOneLongPath) {
    QString points = "M10 10";
    // x runs from 10 to 89 and starts over after 80 points, y goes on by one after 250. The last
    // point, with i = 19999, is at 89,89. The drawing thus spans some 80 pixels both ways, and the
    // bound of 75 leaves room for faint edges.
    for (int i = 0; i < 20000; ++i)
        points += QStringLiteral("L%1 %2").arg(10 + i % 80).arg(10 + i / 250);
    const QRect ink = InkOf("<path d='" + points + "z' stroke='black'/>");
    EXPECT_GT(std::min(ink.width(), ink.height()), 75);
}

TEST(SvgReading, APaintThatCannotBeDrawnIsNone) {
    const QString pattern =
        "<defs><pattern id='p' width='9' height='9'><rect width='5' height='5'/></pattern></defs>";
    // Without a colour after the url nothing may be drawn, not even in the default black. With
    // one, as in the next line, that colour takes the pattern's place.
    EXPECT_TRUE(InkOf(pattern + "<rect width='50' height='50' fill='url(#p)'/>").isEmpty());
    EXPECT_FALSE(InkOf(pattern + "<rect width='50' height='50' fill='url(#p) red'/>").isEmpty());
}

TEST(SvgReading, TextStandsOnItsAnchor) {
    const QString font = R"(<g font-family="'Arial', serif" font-size="20">%1</g>)";
    const QRect plain = InkOf(font.arg(R"(<text x="50" y="40" text-anchor="end">H H</text>)"));
    // bottom() is the last row that has ink, so letters that stand on a baseline at 40 end in row
    // 39. The right edge is nearer to 48 than to 49, since a letter keeps some room at its side.
    EXPECT_EQ(plain.bottom(), 39);
    EXPECT_NEAR(plain.right(), 48, 1);
    EXPECT_NEAR(plain.width(), 31, 1);
    // Spaces, tabs and line breaks shrink to one space and vanish at both ends, and &#72; is an H.
    // In the second text the shifts add up to the same anchor: -1200 + 1250 = 50 and 50 - 10 = 40.
    // So the boxes must match without any tolerance.
    for (const char* same : {"<text x='50' y='40' text-anchor='end'>\n  H\n\t <tspan>H</tspan>\n</text>",
                             "<text transform='translate(-1200 50)' text-anchor='end'><tspan x='1250' "
                             "y='-10'>H &#72;</tspan></text>"})
        EXPECT_EQ(InkOf(font.arg(same)), plain) << same;
}

TEST(SvgReading, LettersThatArePicturesAreSeenHoweverTheyLie) {
    // The documents ask for the font by its name, so this object is kept until the last of them is
    // drawn.
    const TPictureFont installed;
    const auto inkOf = [](double size, const char* transform) {
        return InkOf(
            QStringLiteral(R"(<text font-family="Picture Letters" font-size="%1" transform="%2">%3</text>)")
                .arg(size)
                .arg(transform)
                .arg(TPictureFont::Letter));
    };
    // A size of 2 scaled by 10 is 20 again, so the letter must come out like the plain one but for
    // rounding. skewX(-45) shifts each point sideways by as much as it lies above the baseline, as
    // the tangent of 45 degrees is 1. The box therefore widens by the letter's height.
    const QRect plain = inkOf(20, "translate(20 60)"), enlarged = inkOf(2, "translate(20 60) scale(10)"),
                skewed = inkOf(20, "translate(20 60) skewX(-45)");
    EXPECT_GT(plain.width(), 15);
    EXPECT_LE((enlarged.topLeft() - plain.topLeft()).manhattanLength(), 2);
    EXPECT_LE((enlarged.bottomRight() - plain.bottomRight()).manhattanLength(), 2);
    EXPECT_NEAR(skewed.width(), plain.width() + plain.height(), 4);
    // At this size the picture sees only a small part from inside the letter, so it must be filled
    // to its edges. A square of 90000 pixels a side would have 8.1 billion of them, too many to
    // draw in full first.
    EXPECT_EQ(inkOf(90000, "translate(-9000 9000)"), QRect(0, 0, 100, 100));
}

TEST(SvgReading, DocumentIsFittedIntoThePicture) {
    const struct {
        const char* Header;
        // In the second case 20 by 10 units go into 400 by 120 at 12 pixels a unit, the smaller of
        // 20 and 12. They take 240 pixels of the width and are centred, which leaves 80 at the
        // left, so the rectangle begins at 80 + (1 + 1) * 12 = 104. With neither a size nor a
        // viewBox, the picture is as large as the figure.
        TSize Asked, Size;
        QRect Ink;
    } cases[] = {
        {R"(viewBox="0 0 6.4 4.8" width="640" height="480")", {-1, -1}, {640, 480}, {100, 100, 200, 100}},
        {R"(viewBox="-1 0 20 10")", {400, 120}, {400, 120}, {104, 12, 24, 12}},
        {"", {-1, -1}, {2, 1}, {0, 0, 2, 1}},
        {R"(width="1e300" height="1")", {-1, -1}, {7812, 1}, {}}};
    for (const auto& c : cases) {
        TPXBitmap bitmap;
        ASSERT_TRUE(Draw(Document(R"(<rect x="1" y="1" width="2" height="1"/>)", c.Header), bitmap, c.Asked))
            << c.Header;
        // The outer brackets are needed, or the preprocessor would split the macro's argument at
        // the comma between the braces.
        EXPECT_EQ((TSize{bitmap.Width(), bitmap.Height()}), c.Size) << c.Header;
        EXPECT_EQ(InkOf(bitmap), c.Ink) << c.Header;
    }
}

TEST(SvgReading, APictureTooLargeToBePaintedIsOpenedAsItIsWhereItStandsAlone) {
    int& most = PXGlobalSettings().SVGParams().MaxLayerSize;
    // std::exchange sets the limit to 1 and hands the old value to the guard in one step. The
    // limit is a global setting, so it has to be restored however the test ends, also when an
    // ASSERT returns early.
    const QScopeGuard restore([&most, was = std::exchange(most, 1)] { most = was; });
    const QString picture = "<image width='2' height='2' href='" + kPicture + "'%1/>";
    // A side of 2 means that the picture was taken over as it is, a side of 1 that it was painted
    // under the limit. A title or a plain group doesn't alter the pixels. A second figure, an
    // opacity, a scale or a turn does, so these cases have to be painted.
    const std::pair<QString, int> cases[] = {{picture.arg(""), 2},
                                             {"<title>Plan</title><g>" + picture.arg("") + "</g>", 2},
                                             {picture.arg("") + "<rect width='1' height='1' fill='red'/>", 1},
                                             {picture.arg(" opacity='.5'"), 1},
                                             {picture.arg(" transform='scale(1.5)'"), 1},
                                             {picture.arg(" transform='rotate(180 1 1)'"), 1}};
    for (const auto& [body, side] : cases) {
        TPXBitmap bitmap;
        ASSERT_TRUE(Draw(Document(body, "width='2' height='2'"), bitmap)) << body.toStdString();
        EXPECT_TRUE(bitmap.IsSize(side, side)) << body.toStdString();
        EXPECT_EQ(bitmap.Pixels(side - 1, side - 1).ToColor(), clRed) << body.toStdString();
    }
}

TEST(SvgReading, TagsCarryWhatTheyInherit) {
    TPXSVGParser parser;
    TPXSVGTags tags;
    ASSERT_TRUE(
        parser.ParseSVG(R"*(<!DOCTYPE svg [<!ENTITY paint "red">]><svg viewBox="5 0 10 10"><!-- note -->
        <a href="there"><g fill="&paint;" transform="translate(1 2)"><rect stroke="&paint;"><desc> box </desc></rect></g></a></svg>)*",
                        tags, true));
    // The lines below use fixed indices, so a shorter list must end the test here.
    ASSERT_EQ(tags.size(), 3u);
    EXPECT_EQ(tags[1].Title, "note");
    // The entity is already replaced by its value. The desc has left the content and becomes the
    // title, without the spaces around it.
    EXPECT_EQ(tags[2].Content, R"(<rect stroke="red"></rect>)");
    EXPECT_EQ(tags[2].InheritedStyles, R"(fill="red")");
    // The viewBox begins at 5,0, which moves everything by -5. With the group's own 1,2 that makes
    // -4,2.
    EXPECT_EQ(tags[2].ActiveTransforms, "translate(-4,2)");
    EXPECT_EQ(tags[2].Title, "box");
    EXPECT_EQ(tags[2].Link, "there");
    // A result of false doesn't mean an empty list: 2000 tags are there all the same.
    EXPECT_FALSE(parser.ParseSVG(Document(QString("<rect/>").repeated(2000)), tags, true));
    EXPECT_EQ(tags.size(), 2000u);
}

TEST(SvgReading, SloppyXmlIsRead) {
    TPXSVGParser parser;
    TPXSVGTags tags;
    // Strict XML allows none of this: two hyphens within a comment, an emoji written as two
    // surrogates, a control character, a bare ampersand, an entity that no DTD declares. In the
    // title only the control character is lost.
    EXPECT_TRUE(parser.ParseSVG(Document("<!-- a -- b ---><title>&#xD83D;&#xDE00;\x01 R&D&nbsp;é</title>"),
                                tags, true));
    EXPECT_EQ(parser.SvgTitle(), "😀 R&D\u00A0é");
}

TEST(SvgReading, DocumentWithoutSizeIsCutToItsFigures) {
    // Native pixels carry the alpha as their fourth byte, so it is looked up in two ways. Both
    // must give .4 * 255 = 102.
    for (bool native : {false, true}) {
        TPXBitmap bitmap;
        // The root has no size, and the fourth argument is true, unlike in Draw. The picture then
        // begins at the figure's corner 20,30, which is why pixel 0,0 has its paint.
        EXPECT_TRUE(
            TPXSVGParser().ParseSVG(Document("<rect x='20' y='30' width='50' height='40' opacity='.4'/>", ""),
                                    bitmap, {-1, -1}, true, native));
        EXPECT_EQ(QSize(bitmap.Width(), bitmap.Height()), QSize(50, 40));
        EXPECT_EQ(native ? bitmap.Scanline(0)[3] : bitmap.Alpha(0, 0), 102);
    }
}

TEST(SvgReading, HostileDocumentsEnd) {
    const TPictureFont installed;
    QString hugeLetters = "<g font-family='Picture Letters'>";
    // Each of the 60 letters has a size of its own, so an image made for one doesn't fit the next.
    for (int size = 5000; size < 5060; ++size)
        hugeLetters +=
            QStringLiteral("<text y='%1' font-size='%1'>%2</text>").arg(size).arg(TPictureFont::Letter);
    QString tenOfTen = R"(<defs><rect id="0" width="99" height="99"/>)";
    // Each level uses the one below it ten times, so a single use of level 10 stands for 10^10
    // rectangles, written with about a hundred short tags. The defs stays open here and is closed
    // in the table.
    for (int level = 1; level <= 10; ++level)
        tenOfTen += QStringLiteral("<g id='%1'>%2</g>")
                        .arg(level)
                        .arg(QStringLiteral("<use href='#%1'/>").arg(level - 1).repeated(10));
    QString definitions, attributes;
    // Keeping a copy of the text for each of the 240 levels would take some 250 million
    // characters, as the comment in the innermost one has 1 << 20.
    for (int i = 0; i < 240; ++i)
        definitions += QStringLiteral("<defs id='%1'>").arg(i);
    definitions += "<!--" + QString(1 << 20, 'x') + "-->" + QString("</defs>").repeated(240);
    // The names all differ. Comparing each with those before it would take about 5 billion steps.
    for (int i = 0; i < 100'000; ++i)
        attributes += QStringLiteral(" a%1=''").arg(i);
    // The flag is the result that Draw must give. An element that uses itself still counts as
    // sound, a stray end tag or 100000 open groups don't. In the case with 64 rules, matching the
    // classes anew at each use would take 64 * 990 * 100 * 400, or some 2.5 billion, comparisons.
    const std::pair<QString, bool> cases[] = {
        {definitions, true},
        {"<rect" + attributes + "/>", false},
        {"<style>" + QString(".x.y{}").repeated(300) + "</style><rect class='" +
             QString("x ").repeated(3000) + "'/>",
         true},
        {"<defs><rect id='a'><!--" + QString(500'000, 'x') + "--></rect></defs>" +
             QString("<use href='#a'/>").repeated(30'000),
         false},
        {R"(<g id="a"><use href="#a"/><use id="b" href="#b"/></g>)", true},
        {tenOfTen + "</defs><use href='#10'/>", false},
        {QString("<g>").repeated(100000), false},
        {"</rect>", false},
        {hugeLetters + "</g>", true},
        {"<text y='20'>" + QString("wide words ").repeated(20000) + "</text>", true},
        // Signs on one letter; each of them takes two characters.
        {"<text y='20'>a" + QString("\U0001D167").repeated(400'000) + "</text>", true},
        {"<style>" + QString(".a{fill:red}").repeated(64) + "</style><defs><g id='a' class='" +
             QString("a ").repeated(990) + "'/><g id='b'>" + QString("<use href='#a'/>").repeated(100) +
             "</g></defs>" + QString("<use href='#b'/>").repeated(400),
         false},
        {QStringLiteral(
             R"*(<g transform="scale(#) rotate(#) scale(#)" stroke="red" stroke-width="#" font-size="#"><circle r="#"/>
            <text x="#">x</text><path d="M0 0A# # # 1 1 # 5C# 0 0 # 1 1"/><image width="#" height="#" href="%1"/></g>)*")
             .replace('#', "1e300")
             .arg(kPicture),
         true}};
    // Created once the documents are built, so that only reading and drawing them counts. The
    // bound below holds for all cases together.
    const TProcessorTime taken;
    for (const auto& [body, isSound] : cases) {
        TPXBitmap bitmap;
        // Some bodies have hundreds of thousands of characters, so the message shows the first 60.
        EXPECT_EQ(Draw(Document(body), bitmap), isSound) << body.left(60).toStdString();
    }
    EXPECT_LT(taken.Seconds(), 25);
}

TEST(SvgReading, ComponentLoadsFromWhereTheStreamStands) {
    // The byte FC is ü in Latin-1 but not valid in UTF-8, and no encoding is declared. The five
    // letters in front aren't part of the document, hence the position of 5.
    const QByteArray file =
        "ahead<svg width='1in' height='10'><title>M\xFCller</title><rect width='5' height='5'/></svg>";
    TPXBitmap bitmap;
    TPixolanIO io(bitmap);
    TMemoryStream stream(file);
    stream.SetPosition(5);
    ASSERT_TRUE(io.ParamsFromStream(stream, 0));
    // An inch has 96 pixels in SVG. Reading the parameters alone must leave the bitmap empty.
    EXPECT_EQ(io.Params().Width, 96);
    EXPECT_TRUE(bitmap.IsEmpty());
    stream.SetPosition(5);
    ASSERT_TRUE(io.LoadFromStream(stream, 0));
    EXPECT_EQ(io.Params().SVG_Title, "Müller");
    EXPECT_EQ(io.Params().FileType, ioSVG);

    // What precedes the damage is shown, and the load reports a failure.
    TMemoryStream cut("<svg width='20' height='10'><rect width='5' height='5'/><rect wi");
    EXPECT_FALSE(io.LoadFromStream(cut, 0));
    EXPECT_EQ(InkOf(bitmap), QRect(0, 0, 5, 5));
}
