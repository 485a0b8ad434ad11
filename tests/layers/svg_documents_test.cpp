// Writes the layers of a view as SVG documents, and imports such documents as layers.
#include <QBuffer>
#include <QFontMetricsF>
#include <QPainter>
#include <QRegularExpression>
#include <QXmlStreamReader>

#include "codecs/failure_reasons.h"
#include "foundation/colors/color_spaces.h"
#include "io/pixolanio.h"
#include "layer_samples.h"
#include "layers/pxxSVG.h"
#include "layers/svg/svg_drawing.h"
#include "layers/svg/svg_pictures.h"
#include "layers/svg/svg_values.h"
#include "params/io_params.h"
#include "platform/engines/svg_engine.h"
#include "platform/text/direction_marks.h"
#include "processing/pixolanproc.h"
#include "support/full_disk.h"
#include "support/picture_font.h"
#include "support/pictures.h"
#include "support/test_data.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

// Turns SVG text into layers of a view and views into SVG, then checks counts, positions, colours
// and limits. Fragments go through Import, which wraps them in a page of 300 x 300 and returns how
// many layers were added, or -1 if the import fails. Round trips write with SaveToStream into a
// memory stream, set its position back to 0 and read it into a view or bitmap. Layer 0 is the
// background, so the first imported figure is layer 1. Looks are mostly judged on MergedStack over
// white, by single pixels or against what the SVG engine draws.
static int Import(TPixolanView& view, const QString& body, bool append = false) {
    return TPXSVGParser().ParseSVG("<svg width='300' height='300'>" + body + "</svg>", view, append, true);
}

TEST(LayersAsSvg, DocumentIsXmlWhateverTheTexts) {
    TPixolanView view;
    TMemoryStream file;
    // A new view has nothing above its background. SaveToStreamSVG then aborts and leaves the
    // stream empty, whereas SaveToStream with ioSVG, used further down, also writes a picture
    // alone.
    view.IO().SaveToStreamSVG(file);
    EXPECT_TRUE(view.IO().Aborting());
    EXPECT_EQ(file.Size(), 0);

    // An ampersand must be escaped in XML, and the emoji takes two UTF-16 units that have to stay
    // together.
    const QString text = "Müller & Söhne 😀";
    ASSERT_EQ(Import(view, "<text x='10' y='50'>x</text>"), 1);
    // The font name holds markup characters, and the hint a control character that XML 1.0 forbids
    // even as a character reference. The escape ends before the z, which is no hexadecimal digit.
    Change(view.GetLayer(1), "Width=280|FontName=<A&B>|Hint=a\x01z|Text=" + text);
    // XML forbids "]]>" in plain character data, and a lone half of a surrogate pair has no valid
    // UTF-8 form. Both must be dealt with for the document to be readable at all.
    view.IO().Params().SVG_Title = QString("]]>") + QChar(0xD800);
    view.IO().SaveToStream(file, ioSVG);
    ASSERT_FALSE(view.IO().Aborting());
    // atEnd() also turns true at the first error, so the loop ends on a malformed document too and
    // hasError() tells the two outcomes apart.
    QXmlStreamReader reader(file.Bytes());
    while (!reader.atEnd())
        reader.readNext();
    EXPECT_FALSE(reader.hasError()) << file.Bytes().toStdString();

    // Reading goes on where writing stopped, so without this the import would find nothing.
    file.SetPosition(0);
    ASSERT_EQ(view.LayersImport(file, 0, false), 2); // with the background
    EXPECT_EQ(dynamic_cast<TPXTextLayer&>(view.GetLayer(1)).Text(), text);
    // Only the start is compared, because the lone surrogate behind it can't be expressed in XML.
    EXPECT_TRUE(view.IO().Params().SVG_Title.startsWith("]]>"));
}

TEST(LayersAsSvg, EmAndPercentCountFromTheSizeOfTheText) {
    TPixolanView view;
    // The tspan with its own x and the one with its own size each become a layer, which makes
    // three with "First".
    ASSERT_EQ(Import(view, "<text x='10' y='60' font-size='40'>First<tspan x='10' dy='1.2em'>Second</tspan>"
                           "<tspan font-size='50%' baseline-shift='super'>2</tspan></text>"),
              3);
    // A layer is placed by its top edge, whereas SVG places text by its baseline. Adding the
    // ascent of the layer's font makes lines of different sizes comparable.
    const auto baseline = [&](int index) {
        auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(index));
        return text.PosY() + QFontMetricsF(ToQFont(*text.Font(), true)).ascent();
    };
    // The height of a font may carry a sign, so only its amount is compared.
    const auto size = [&](int index) {
        return std::abs(dynamic_cast<TPXTextLayer&>(view.GetLayer(index)).Font()->Height());
    };
    // 1.2em of a 40 pixel text is 48 pixels. The tolerance allows for positions and ascents that
    // are rounded to pixels.
    EXPECT_NEAR(baseline(2) - baseline(1), 48, 2);
    // The raised 2 stands 16 pixels above the line of "Second", which is 0.4 of the surrounding
    // size of 40. Its own size is 50% of 40, thus 20.
    EXPECT_NEAR(baseline(2) - baseline(3), 16, 2);
    EXPECT_EQ(size(2), 40);
    EXPECT_EQ(size(3), 20);
}

// A line of a drawing runs from left to right unless the file says otherwise. That of a layer runs as its
// first letter does.
TEST(LayersAsSvg, ATextKeepsItsDirectionAndBlanks) {
    const QString hebrew = "שלום";
    // Each case holds the attributes, the text in the file and the text expected in the layer. A
    // direction mark is put in front only where the first letter would give the layer another
    // direction than the file asks for: Hebrew first in a left to right line, or Latin first in a
    // right to left one. Hebrew alone needs no mark. Runs of blanks shrink to one and leading
    // blanks vanish, unless xml:space or white-space keeps them.
    const std::tuple<const char*, QString, QString> cases[] = {
        {"", hebrew + " Hill", LeftToRightMark + hebrew + " Hill"},
        {"direction='rtl'", hebrew + " Hill", hebrew + " Hill"},
        {"direction='rtl'", "Hill " + hebrew, RightToLeftMark + ("Hill " + hebrew)},
        {"", hebrew + ' ' + hebrew, hebrew + ' ' + hebrew},
        {"", " a  b", "a b"},
        {"xml:space='preserve'", "a  b", "a  b"},
        {"style='white-space:pre'", "a  b", "a  b"}};
    for (const auto& [attributes, text, expected] : cases) {
        TPixolanView view, again;
        ASSERT_EQ(Import(view, QString("<text x='200' y='50' %1>%2</text>").arg(attributes, text)), 1);
        TMemoryStream file;
        view.IO().SaveToStream(file, ioSVG);
        file.SetPosition(0);
        ASSERT_EQ(again.LayersImport(file, 0, false), 2); // with the background
        // The text is checked after the import and again after a round trip, so that marks and
        // blanks are neither lost nor doubled when the file is written.
        for (TPixolanView* one : {&view, &again}) {
            auto& layer = dynamic_cast<TPXTextLayer&>(one->GetLayer(1));
            EXPECT_EQ(layer.Text(), expected);
            // The start of a right to left line is its right end. With x at 200 such a layer
            // therefore begins well to the left of 190, while the others begin near 200.
            EXPECT_EQ(layer.PosX() < 190, QByteArrayView(attributes).contains("rtl")) << attributes;
        }
    }
}

// Letters of a layer are as large as whole pixels.
TEST(LayersAsSvg, LinesKeepTheEndByWhichTheyAreAligned) {
    // At a size of 7.4 the letters of the layer differ in width from those of the file. The
    // difference grows with the length of the line, so a short and a long line are compared at
    // each anchor.
    for (const char* anchor : {"start", "middle", "end"}) {
        TPixolanView view;
        ASSERT_EQ(
            Import(view, QString("<g font-size='7.4' text-anchor='%1'><text x='150' y='50'>Hill</text>"
                                 "<text x='150' y='70'>A hill from which nobody has come back</text></g>")
                             .arg(anchor)),
            2);
        // Gives the x of the point that must stay fixed: the left edge for start, the middle for
        // middle and the right edge for end. The first letter of the anchor is enough to tell them
        // apart.
        const auto anchorOf = [&](int index) {
            TPXLayer& layer = view.GetLayer(index);
            return layer.PosX() + (*anchor == 's' ? 0 : *anchor == 'm' ? layer.Width() / 2 : layer.Width());
        };
        // The bound against the file is looser than the one between the two lines, since the eye
        // notices lines that are out of step with each other.
        EXPECT_NEAR(anchorOf(1), 150, 3) << anchor;
        EXPECT_NEAR(anchorOf(2), anchorOf(1), 1) << anchor;
    }
}

// The place of the second layer depends on the width of the first. If it were taken from letters
// of 7.55 pixels while the layer draws them at 8, the long first part would run into the red
// words.
TEST(LayersAsSvg, WordsOfSmallLettersDoNotOverlapTheNextOnes) {
    // Returns the distance from the right edge of the first layer to the left edge of the second.
    // A negative result means that they overlap.
    const auto gapAt = [](double size) {
        TPixolanView view;
        // EXPECT is used because ASSERT returns without a value, which a lambda that returns a
        // number doesn't allow.
        EXPECT_EQ(Import(view, QString("<text x='10' y='50' font-size='%1'>A hill from which nobody has come "
                                       "back <tspan fill='red'>in time</tspan></text>")
                                   .arg(size)),
                  2);
        return view.GetLayer(2).PosX() - view.GetLayer(1).PosX() - view.GetLayer(1).Width();
    };
    // 7.55 and 8.45 both round to 8, one upwards and one downwards, so both gaps must equal that
    // of a text which needs no rounding.
    EXPECT_NEAR(gapAt(7.55), gapAt(8), 1);
    EXPECT_NEAR(gapAt(8.45), gapAt(8), 1);
}

// Kept blanks make the first line wider, but its visible word must still begin where the same word
// without blanks does.
TEST(LayersAsSvg, BlanksBehindAWordDoNotMoveIt) {
    TPixolanView view;
    ASSERT_EQ(Import(view, "<text x='50' y='50' xml:space='preserve'>Hill          </text>"
                           "<text x='50' y='80'>Hill</text>"),
              2);
    EXPECT_EQ(view.GetLayer(1).PosX(), view.GetLayer(2).PosX());
}

// Words of one line become separate layers, so the order that bidirectional text has on the screen
// must be reproduced by their positions.
TEST(LayersAsSvg, ColouredWordsStandInTheOrderOfTheirLine) {
    const QString first = "שלום", second = "עולם";
    // The arrays list the four parts from left to right by their place in the file. In a left to
    // right line the two Hebrew words form one run that is read from the right, hence 0, 2, 1, 3.
    // In a right to left line everything is reversed. The first pair fixes the type, so the second
    // can be written in plain braces.
    for (const auto& [direction, order] : {std::pair("ltr", std::array{0, 2, 1, 3}), {"rtl", {3, 2, 1, 0}}}) {
        TPixolanView view;
        ASSERT_EQ(
            Import(view, QString("<text x='150' y='50' text-anchor='middle' direction='%1'>Hill "
                                 "<tspan>%2</tspan> <tspan fill='red'>%3</tspan> <tspan>a</tspan></text>")
                             .arg(direction, first, second)),
            4);
        // Layers are numbered in the order of the file, behind the background, so part n is layer
        // n + 1. Comparing neighbours is enough to prove the whole order.
        for (int i = 1; i < 4; ++i)
            EXPECT_LT(view.GetLayer(order[i - 1] + 1).PosX(), view.GetLayer(order[i] + 1).PosX())
                << direction;
    }
}

TEST(LayersAsSvg, ComeBackWithTheirBlendModesAndFormats) {
    TPixolanView view, other;
    view.PXBitmap()->Allocate(200, 160, clSilver);
    Change(view.GetLayer(view.LayersAdd(pxsEllipse, TRect{20, 20, 90, 70}, clRed, 3, clYellow)),
           "Operation=4");
    auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 10, 80, 180, 70)));
    text.SetEnableFormatting(true);
    // RTF gives sizes in half points: fs24 is 12 points and fs40 is 20. cf1 picks the first colour
    // of the table, red, and cf0 goes back to the default.
    text.SetRichText("{\\rtf1 {\\fonttbl{\\f0 Arial;}}{\\colortbl;\\red255\\green0\\blue0;}\\f0\\fs24 "
                     "plain \\b\\cf1 bold\\b0\\cf0\\par\\fs40 large}");
    TMemoryStream file;
    view.IO().SaveToStream(file, ioSVG);
    ASSERT_FALSE(view.IO().Aborting());
    file.SetPosition(0);
    // The five are the background, the ellipse and one layer for each of the three runs of
    // formatted text.
    ASSERT_EQ(other.LayersImport(file, 0, false), 5);
    // This pixel lies outside the ellipse, which starts at 20, 20, so it shows the background
    // alone.
    EXPECT_EQ(other.GetLayer(0).Bitmap()->Pixels(9, 9), ColorToTRGB(clSilver));
    EXPECT_EQ(other.GetLayer(1).Operation(), pxlMul);
    const std::tuple<const char*, int, TColor> runs[] = {
        {"plain", 12, clBlack}, {"bold", 12, clRed}, {"large", 20, clBlack}};
    // The runs follow the background and the ellipse, so they are layers 2 to 4. Only the second,
    // "bold", may have the bold style.
    for (int i = 0; i < 3; ++i) {
        auto& run = dynamic_cast<TPXTextLayer&>(other.GetLayer(2 + i));
        const auto& [letters, size, color] = runs[i];
        EXPECT_EQ(run.Text(), letters);
        EXPECT_EQ(run.Font()->Size(), size);
        EXPECT_EQ(run.Font()->Color(), color);
        EXPECT_EQ(run.Font()->Style().Has(fsBold), i == 1);
    }
}

TEST(LayersAsSvg, LettersFromOtherFontsAreAsLargeAsTheRest) {
    TPixolanView view;
    view.PXBitmap()->Allocate(200, 160, clSilver);
    auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 10, 10, 180, 140)));
    text.SetEnableFormatting(true);
    text.SetRichText(R"({\rtf1{\fonttbl{\f0 Noto Sans;}}\f0\fs48 \u2980?\u2990?\u3007? x{\super 2}})");
    TMemoryStream file;
    view.IO().SaveToStream(file, ioSVG);
    QStringList sizes;
    // Collects the value of every font-size attribute in the document, with its unit.
    for (const QRegularExpressionMatch& size :
         QRegularExpression("font-size=\"([^\"]*)").globalMatch(QString::fromUtf8(file.Bytes())))
        sizes << size.captured(1);
    sizes.removeDuplicates();
    // fs48 is 24 points, or 32 pixels at 96 dpi, and the raised 2 has two thirds of that. Any
    // third value would mean that letters from a substitute font were scaled differently. The
    // order is that of first appearance.
    EXPECT_EQ(sizes, QStringList({"32px", "21.333px"}));
}

// Many programs show the coloured letters of a font in one colour, or not at all.
TEST(LayersAsSvg, ColouredEmojiAreSeenInOtherPrograms) {
    // Declared first, so that it is destroyed last and outlives the view whose text names this
    // font.
    const TPictureFont installed;
    TPixolanView view;
    view.PXBitmap()->Allocate(200, 100, clWhite);
    auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 10, 10, 180, 80)));
    text.SetEnableFormatting(true);
    // 57344 is U+E000, the first character of Unicode's private use area, so no ordinary font
    // gives it a standard meaning. fs80 makes the letter 40 points large, which leaves room for
    // the probed pixel.
    text.SetRichText("{\\rtf1{\\fonttbl{\\f0 Picture Letters;}}\\f0\\fs80 \\u57344?}");
    TMemoryStream file;
    view.IO().SaveToStream(file, ioSVG);
    file.SetPosition(0);
    TPXBitmap shown;
    // The document is drawn as a picture rather than imported as layers, which is how another
    // program would show it.
    ASSERT_TRUE(shown.Read(file, ioSVG));
    EXPECT_EQ(shown.Pixels(30, 40), ColorToTRGB(clRed));
}

// 772 is a combining macron, 803 a dot below and 771 a tilde. Such a mark joins the letter before
// it only if both stand in the same run of text.
TEST(LayersAsSvg, LettersKeepMarksFromAnotherFont) {
    TPixolanView view;
    view.PXBitmap()->Allocate(400, 100, clWhite);
    auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 10, 10, 380, 80)));
    text.SetEnableFormatting(true);
    text.SetRichText(
        "{\\rtf1{\\fonttbl{\\f0 Liberation Sans;}}\\f0\\fs40 The mean x\\u772? is 5, q\\u803?\\u771? too}");
    TMemoryStream file;
    view.IO().SaveToStream(file, ioSVG);
    // The macron, 772 or hexadecimal 304, has to follow its x directly. An element of its own for
    // the font of the mark would come between them.
    EXPECT_TRUE(file.Bytes().contains("x&#x0304;")) << file.Bytes().toStdString();
}

// A new view has a single pixel, and a picture may be as small.
TEST(LayersAsSvg, APictureMayBeOnePixelWide) {
    for (const TSize size : {TSize{1, 1}, TSize{1, 9}, TSize{9, 1}}) {
        TPXBitmap picture(size.Width, size.Height, clRed, 100);
        // One pixel differs from the red rest, so that the longer pictures aren't of a single
        // colour. In the picture of 1 x 1 it replaces the only pixel.
        picture.SetPixels(size.Width - 1, size.Height - 1, {1, 2, 250});
        TPixolanView view, other;
        view.Assign(picture);
        TMemoryStream file;
        view.IO().SaveToStream(file, ioSVG);
        ASSERT_FALSE(view.IO().Aborting()) << size.Width << " x " << size.Height;
        file.SetPosition(0);
        ASSERT_TRUE(other.IO().LoadFromStream(file, ioSVG));
        // Both sides are checked, since a side of one pixel is easily lost or enlarged by rounding
        // on the way.
        EXPECT_TRUE(other.PXBitmap()->IsSize(size.Width, size.Height));
        // The partial opacity of 100 has to survive as well as the size.
        EXPECT_EQ(other.PXBitmap()->Alpha(0, 0), 100);
    }
}

TEST(LayersAsSvg, AFaxIsAsHighAsTheWindowShowsIt) {
    TPixolanView view, other;
    // A bitmap with one bit per pixel, like a fax. The top ten of its 30 rows, 0 to 9, become
    // black.
    view.PXBitmap()->Allocate(40, 30, px1g, clWhite);
    view.PXBitmap()->FillRect(0, 0, 39, 9, clBlack);
    // At 200 dpi across and 100 dpi down a pixel is twice as high as it is wide. The 30 rows
    // therefore have to appear as 60.
    view.IO().Params().UpdateDpi(200, 100);
    TMemoryStream file;
    view.IO().SaveToStream(file, ioSVG);
    // Doubled, the black rows 0 to 9 cover 0 to 19, so row 17 must be black and row 22 white. Used
    // for both ways of reading the file, which have to agree.
    const auto expectPage = [&] {
        const auto picture = other.MergedStack(clWhite);
        EXPECT_TRUE(picture->Bitmap()->IsSize(40, 60));
        EXPECT_EQ(picture->Bitmap()->Pixels(20, 17).r, 0);
        EXPECT_EQ(picture->Bitmap()->Pixels(20, 22).r, 255);
    };
    file.SetPosition(0);
    ASSERT_TRUE(other.IO().LoadFromStream(file, ioSVG));
    expectPage();
    // The file is read a second time, now as layers instead of as one picture, and replaces what
    // the view held.
    file.SetPosition(0);
    ASSERT_GE(other.LayersImport(file, ioSVG, false), 1);
    expectPage();
}

TEST(LayersFromSvg, ImportCountsWhatItAddsAndIsOneUndoStep) {
    TPixolanView view;
    // All three settings are needed for the count of undo steps below: undo is recorded, up to
    // nine steps are kept, and changes made by code count too.
    view.Proc().SetAutoUndo(true);
    view.Proc().SetUndoLimit(9);
    view.SetLayerOptions({loAutoUndoChangesByCode});
    const QString box = "<rect width='9' height='9'/>";
    // Five layers are added, yet they must form a single undo step.
    EXPECT_EQ(Import(view, box.repeated(5)), 5);
    // The path whose last command has no coordinates and the empty style add no layer and don't
    // spoil the import, so only the three boxes count.
    EXPECT_EQ(Import(view, box.repeated(3) + "<path d='M0 0L'/><style/>"), 3);
    // With append the former layers stay, and the result counts only the new one.
    EXPECT_EQ(Import(view, box, true), 1);
    // A document that isn't SVG gives -1. It must leave the layers as they are and add no undo
    // step, which the next checks prove.
    EXPECT_EQ(TPXSVGParser().ParseSVG("<html/>", view, false, true), -1);
    // The background, the three boxes of the second import and the appended one. The five of the
    // first import have been replaced.
    EXPECT_EQ(view.LayersCount(), 5);
    EXPECT_EQ(view.GetLayer(0).Width(), 300);
    // One step for each of the three successful imports.
    EXPECT_EQ(view.Proc().UndoCount(), 3);
    // A figure whose stroke is partly transparent may be split into a layer for its fill and one
    // for its stroke. A line has no area to fill, so it must stay one layer.
    for (const char* look :
         {"stroke-width='5'", "stroke-width='4' stroke-opacity='.5'"}) // a line isn't filled
        EXPECT_EQ(Import(view, QString("<line x2='90' y2='70' stroke='red' %1/>").arg(look)), 1) << look;
}

TEST(LayersAsSvg, TextThatIsCutOffComesBackCutOff) {
    TPixolanView view, other;
    view.PXBitmap()->Allocate(200, 100, clWhite);
    // The layer covers the rows 10 to 69. Lines of 24 points, or 32 pixels, are higher than half
    // of its 60 rows, so the second is cut by the lower edge and the third lies wholly below it.
    auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 10, 10, 180, 60)));
    text.SetEnableFormatting(true);
    text.SetRichText("{\\rtf1\\fs48 HHHH\\par HHHH\\par HHHH}");
    TMemoryStream file;
    view.IO().SaveToStream(file, ioSVG);
    file.SetPosition(0);
    ASSERT_EQ(other.LayersImport(file, 0, false), 3); // the background and the visible lines
    // Being cut off must not turn a line that fits into a picture; it stays text that can be
    // edited.
    EXPECT_EQ(other.GetLayer(1).Kind(), pxlkText);
    // Returns the lowest row with a dark pixel, or 0 if there is none. Rows are visited downwards,
    // so the last match wins.
    const auto lowestInk = [](TPixolanView& of) {
        const auto picture = of.MergedStack(clWhite);
        int lowest = 0;
        for (int y = 0; y < 100; ++y)
            for (int x = 0; x < 200; ++x)
                lowest = picture->Bitmap()->Pixels(x, y).r < 128 ? y : lowest;
        return lowest;
    };
    // Row 69 is the last one of the layer. Ink below it would show that the cut was lost, and a
    // smaller number that the second line was dropped.
    EXPECT_EQ(lowestInk(view), 69);
    EXPECT_EQ(lowestInk(other), 69);
}

// Otherwise a logo would get a white box as soon as it was edited.
TEST(LayersFromSvg, StayTransparentAroundTheFigures) {
    TPixolanView view;
    ASSERT_EQ(Import(view, "<rect x='100' y='100' width='90' height='90' fill='red'/>"), 1);
    // Probes a pixel outside the red square, which spans 100 to 189, and one inside it. ASSERT
    // ends only this lambda, so the test itself goes on after a failure.
    const auto check = [](TPXBitmap& picture) {
        ASSERT_TRUE(picture.HasAlphaChannel());
        EXPECT_EQ(picture.AlphaChannel()->Row<uint8_t>(5)[5], 0);
        EXPECT_EQ(picture.AlphaChannel()->Row<uint8_t>(150)[150], 255);
    };
    // White is passed to the merge, but it must not fill the transparent surroundings.
    check(*view.MergedStack(clWhite)->Bitmap());
    TMemoryStream file;
    view.IO().SaveToStream(file, ioSVG);
    file.SetPosition(0);
    TPXBitmap saved;
    ASSERT_TRUE(TPixolanIO(saved).LoadFromStream(file, ioSVG));
    check(saved);
}

#ifndef __SANITIZE_ADDRESS__ // the sanitizer needs addresses of its own
TEST(LayersFromSvg, APaperInOneColourTakesItsMemoryOnce) {
    TPixolanView view;
    // The limit lets one such picture exist but not two, since twice 108 MB is more than 200 MB. A
    // copy of the paper for a layer of its own would therefore fail.
    const TFullMemory limit(200 << 20); // 6000 x 6000 pixels take 108 MB
    EXPECT_EQ(TPXSVGParser().ParseSVG("<svg width='6000' height='6000'>"
                                      "<rect width='6000' height='6000' fill='green'/>"
                                      "<circle cx='99' cy='99' r='9'/></svg>",
                                      view, false, true),
              2);
    // The SVG colour green is 0, 128, 0. The pixel is far from the small circle, so it shows the
    // paper itself.
    EXPECT_EQ(view.PXBitmap()->Pixels(5000, 5000).g, 128);
}
#endif

// The engine rounds some colours of patterns above their alpha. Orange would become green.
TEST(LayersFromSvg, ColoursDontOverflowWhereTheyAreNearlyTransparent) {
    QImage image(2, 2, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    // Red is 14 although alpha is 13, which valid premultiplied data never has. Dividing gives 14
    // * 255 / 13 = 274, which would wrap to 18 in a byte, while green becomes 177 and would then
    // dominate.
    reinterpret_cast<QRgb*>(image.scanLine(1))[1] = qRgba(14, 9, 0, 13);
    // The alpha can be kept inside the pixels or apart from them, and the limit of 255 has to hold
    // in both forms.
    for (const bool alphaInPixels : {false, true}) {
        TPXBitmap bitmap;
        // Only the pixel at 1, 1 is copied, so it arrives at 0, 0 of the bitmap.
        ASSERT_TRUE(CopyPremultiplied(image, {1, 1, 1, 1}, bitmap, alphaInPixels));
        EXPECT_EQ(bitmap.Pixels(0, 0).r, 255) << alphaInPixels;
        EXPECT_EQ(bitmap.Pixels(0, 0).g, 177) << alphaInPixels;
    }
}

// Separate layers would lose an effect that applies to the whole document, or keep the view busy for seconds.
#ifndef __SANITIZE_ADDRESS__ // drawing would take longer than is allowed
TEST(LayersFromSvg, AreOnePictureWhereLayersWouldNotDo) {
    // 80 layers of a tenth opacity leave 0.9 to the power of 80, about 0.0002, of the page
    // visible, so the result is practically pure red. Each dashed path has about 3000 / 0.7 = 4300
    // dashes, and 300 of them make well over a million.
    const QString large = QString("<rect width='2900' height='2900' fill='red' fill-opacity='.1'/>"),
                  filter = "<filter id='f' filterUnits='userSpaceOnUse' width='300' height='300'>"
                           "<feFlood flood-color='red'/></filter>",
                  manyDashes =
                      "<path d='M0 200H3000' stroke='red' stroke-width='3' stroke-dasharray='.6 .1'/>";
    // The first drawing has a filter on its root, the second fades a group of many large figures,
    // the third has the same figures without a group, and the fourth has too many dashes.
    const QString drawings[] = {
        "<svg xmlns='http://www.w3.org/2000/svg' width='300' height='300' filter='url(#f)'>" + filter +
            "<rect width='9' height='9'/></svg>",
        "<svg width='3000' height='3000'><g opacity='.999'>" + large.repeated(80) + "</g></svg>",
        "<svg width='3000' height='3000'>" + large.repeated(80) + "</svg>",
        "<svg width='3000' height='3000'>" + manyDashes.repeated(300) + "</svg>"};
    for (const QString& drawing : drawings) {
        TPixolanView view;
        EXPECT_EQ(TPXSVGParser().ParseSVG(drawing, view, false, true), 1) << drawing.left(200).toStdString();
        // The single picture is the background itself, with no layer above it.
        EXPECT_EQ(view.LayersCount(), 1);
        // All four drawings are red here: the flood covers 300 x 300, the large squares reach
        // 2900, and the dashed lines run along y = 200.
        const TRGB shown = view.PXBitmap()->Pixels(200, 200);
        EXPECT_GT(shown.r, 250);
        EXPECT_LT(shown.g, 5);
    }
}
#endif

// The file has only some kilobytes, but its pictures would take seconds and a gigabyte.
TEST(LayersFromSvg, AreNotManyHugePicturesInLittleRoom) {
    // 64 million pixels in one colour compress to very little, and they are shown in only 9 x 9.
    // The cost lies in decoding them, which neither the length of the file nor the size on the
    // page reveals.
    QImage huge(8000, 8000, QImage::Format_Mono);
    huge.fill(0);
    QBuffer png;
    huge.save(&png, "PNG");
    const QString picture =
        "<image width='9' height='9' href='data:image/png;base64," + png.data().toBase64() + "'/>";
    TPixolanView view;
    // Two such pictures still become layers of their own, while a third makes the import fall back
    // to one picture of the whole drawing.
    EXPECT_EQ(Import(view, picture.repeated(2)), 2);
#ifndef __SANITIZE_ADDRESS__ // with the sanitizer, drawing takes longer than the program waits
    EXPECT_EQ(Import(view, picture.repeated(3)), 1);
#endif
}

// Drawing all pictures would take seconds.
TEST(LayersFromSvg, TooManyLargePicturesAreKnownBeforeTheFirstIsDrawn) {
    // 20 figures of 4000 x 4000 and 100 of 4000 x 800 both add up to 320 million pixels, so it is
    // the sum that counts and not the size of one figure. 20 of 4000 x 100 make 8 million, which
    // is accepted.
    for (const auto& [count, height, areTooLarge] :
         {std::tuple(20, 4000, true), {100, 800, true}, {20, 100, false}}) {
        const QString figure = QString("<rect width='4000' height='%1' fill='url(#g)'/>").arg(height);
        TSVGDocument document("<svg><linearGradient id='g'><stop/><stop offset='1' stop-color='red'/>"
                              "</linearGradient>" +
                              figure.repeated(count) + "</svg>");
        TSVGPictures pictures(document, TSVGDefinitions(document, true), {0, 0, 4000, 4000}, {4000, 4000},
                              {});
        // Every picture has to be announced with Expect before the first Draw, since the sum is
        // known only then. The gradient is also a child of the root but no picture.
        for (const TSVGElement& child : document.Root().Children)
            if (child.IsPicture)
                pictures.Expect(child);
        const TSVGElement& last = document.Root().Children.back();
        // The very first Draw must throw, before any time is spent on drawing.
        if (areTooLarge)
            EXPECT_THROW(pictures.Draw(last), ESVGBeyondLayers);
        else
            EXPECT_EQ(pictures.Draw(last).Part.height(), height);
    }
}

// They would take two gigabytes.
TEST(LayersFromSvg, AreNotManyLargePicturesOfAPatternThatASketchDoesNotShow) {
    // The pattern has one dot of 1 x 1 in every 50 x 50, which a small sketch can overlook. The
    // real size of the pictures then shows only while they are drawn, so Expect can't refuse them
    // beforehand.
    constexpr int side = 6000;
    TSVGDocument document("<svg><pattern id='p' width='50' height='50' patternUnits='userSpaceOnUse'>"
                          "<rect width='1' height='1'/></pattern>" +
                          QString("<rect width='6000' height='6000' fill='url(#p)'/>").repeated(8) +
                          "</svg>");
    TSVGPictures pictures(document, TSVGDefinitions(document, true), {0, 0, side, side}, {side, side}, {});
    for (const TSVGElement& child : document.Root().Children)
        if (child.IsPicture)
            pictures.Expect(child);
    const TSVGElement& last = document.Root().Children.back();
    // The first picture is still drawn. Its last column of dots starts at 5950, so the part with
    // content is wider than side - 50.
    EXPECT_GT(pictures.Draw(last).Part.width(), side - 50);
    // The memory of the pictures adds up over the calls, even for the same element, so at the
    // latest the third Draw must throw.
    EXPECT_THROW(
        {
            pictures.Draw(last);
            pictures.Draw(last);
        },
        ESVGBeyondLayers);
}

// Drawing it as one picture would take as long again.
TEST(LayersFromSvg, ADrawingThatTakesTooLongIsRefusedAtOnce) {
    // Each of the 150 figures asks for 1000 octaves of noise in 90,000 pixels, which makes more
    // than 13 billion values in all.
    const QString fog = "<filter id='f'><feTurbulence numOctaves='1000'/></filter>" +
                        QString("<rect width='300' height='300' filter='url(#f)'/>").repeated(150);
    TPixolanView view;
    // Has to exist before the import, as it gathers the reasons that are reported meanwhile.
    const TFailureReasons reasons;
    // The result is -1 and not 1: the fallback to a single picture isn't tried.
    EXPECT_EQ(Import(view, fog), -1);
    EXPECT_EQ(reasons.Texts, QStringList("SVG: the drawing takes too long"));
}

// Returns lines that cross each other so often that the engine would take a minute for them.
static QString Tangle(int points) {
    QString path = "M0 0";
    // The products modulo two different primes scatter the points over about 2000 x 2000, so that
    // neighbours in the path lie far apart: 739 1201, then 1478 405, then 218 1606. The result is
    // the same on every run, and no point repeats before about four million.
    for (int i = 1; i < points; ++i)
        path += QString("L%1 %2").arg(i * 739 % 1999).arg(i * 1201 % 1997);
    return path;
}

TEST(LayersFromSvg, ATangleOfLinesIsAPictureWithoutTheEngine) {
    // Both fill rules are tried, since they decide differently which of the many enclosed areas
    // are filled.
    for (const char* rule : {"nonzero", "evenodd"}) {
        TPixolanView view;
        const QString drawing = QString("<svg width='2000' height='2000'><circle r='9'/>"
                                        "<path fill='red' fill-rule='%1' d='%2'/></svg>")
                                    .arg(rule, Tangle(12'000));
        ASSERT_EQ(TPXSVGParser().ParseSVG(drawing, view, false, true), 2);
        // The small circle is layer 1 and the tangle layer 2, which has to be a picture instead of
        // a shape with 12,000 points.
        EXPECT_EQ(view.GetLayer(2).Kind(), pxlkImage);
    }
}

// The two boxes of the group fade together as one picture, and the box behind the group is the
// second layer. The far box lies outside the page of 300 x 300, so it must not stretch that
// picture.
TEST(LayersFromSvg, AFadingGroupIsOnePictureOfWhatLiesOnThePage) {
    TPixolanView view;
    const QString box = "<rect width='9' height='9'/>",
                  far = "<rect x='20000' y='20000' width='9' height='9'/>";
    EXPECT_EQ(Import(view, "<g opacity='0.5'>" + box + box + far + "</g>" + box), 2);
}

TEST(LayersFromSvg, WhatFadesOrBlendsDoesSoAsOne) {
    // Fading the parts one by one would let the red square shine through the blue disc. As one,
    // half a blue disc on white is 127, 127, 255; apart, the centre would become about 127, 63,
    // 191.
    const QString square = "<rect width='200' height='200' fill='red'/>",
                  disc = "<circle cx='100' cy='100' r='50' fill='blue'/>",
                  lines = "<text y='90' font-size='20'>one</text><text y='110' font-size='20'>two</text>",
                  outlined = "<path d='M50 50H150V105H50z' fill='red' stroke='blue' stroke-width='20' "
                             "stroke-opacity='0.5' ";
    // Groups whose parts overlap have to become one picture, while parts that lie apart, such as
    // the two lines of text, may fade as layers of their own. The later cases place the probed
    // pixel just inside or outside a nested svg: a width of 101 still shows it, and 100 cuts it
    // off.
    struct {
        QString Body;
        int Layers;
        // The colour at 100, 100 over white. Nested groups multiply: half blue on red is 127, 0,
        // 127, and half of that on white is 191, 127, 191. With viewBox 0 0 400 200 in 200 x 200
        // the scale is 0.5, so the square ends at 100 and the pixel is white; with slice the scale
        // is 1 and it is red.
        QRgb Expected;
    } const cases[] = {
        {"<g opacity='0.5'>" + square + disc + "</g>", 1, qRgb(127, 127, 255)},
        {"<g opacity='0.5'>" + square + "<g opacity='0.5'>" + disc + disc + "</g></g>", 1,
         qRgb(191, 127, 191)},
        {"<g style='mix-blend-mode:multiply'>" + square + disc + "</g>", 1, qRgb(0, 0, 255)},
        {"<g opacity='0.5'>" + disc + "<rect width='9' height='9'/></g>", 2, qRgb(127, 127, 255)},
        {"<g opacity='0.5'>" + lines + "</g>", 2, qRgb(255, 255, 255)},
        {outlined + "/>", 2, qRgb(127, 0, 127)},
        {outlined + "opacity='0.5'/>", 1, qRgb(191, 127, 191)},
        {"<svg width='101' height='101'>" + disc + "</svg>", 1, qRgb(0, 0, 255)},
        {"<svg width='100' height='101'>" + disc + "</svg>", 1, qRgb(255, 255, 255)},
        {"<g transform='rotate(45)'><svg width='141' height='9'>" + square + "</svg></g>", 1,
         qRgb(255, 255, 255)},
        {"<g transform='translate(-50) skewX(45)'><svg width='20' height='200'>" + square + "</svg></g>", 1,
         qRgb(255, 255, 255)},
        {"<svg width='200' height='200' viewBox='0 0 900 900'><rect width='100%' height='100%' fill='red'/>"
         "</svg>",
         1, qRgb(255, 0, 0)},
        {"<svg width='200' height='200' viewBox='0 0 400 200' preserveAspectRatio='xMidYMin'>" + square +
             "</svg>",
         1, qRgb(255, 255, 255)},
        {"<svg width='200' height='200' viewBox='0 0 400 200' preserveAspectRatio='xMinYMid slice'>" +
             square + "</svg>",
         1, qRgb(255, 0, 0)}};
    for (const auto& [body, layers, expected] : cases) {
        TPixolanView view;
        std::vector<int> told;
        // The event must be raised once for each layer added, so the number of calls is compared
        // with the result.
        view.OnNewLayer = [&](TPixolanView&, int layer, TPXLayerKind) { told.push_back(layer); };
        // The link around the body has to reach the layers, even where several figures are merged
        // into one picture.
        EXPECT_EQ(Import(view, "<a href='page'>" + body + "</a>"), layers) << body.toStdString();
        EXPECT_EQ(int(told.size()), layers) << body.toStdString();
        EXPECT_EQ(view.GetLayer(1).URL(), "page");
        const auto merged = view.MergedStack(clWhite);
        // The page stays transparent after the import, so the alpha has to be worked into the
        // colours before they can be compared.
        merged->Bitmap()->RemoveAlphaChannel(/*merge=*/true);
        const TRGB color = merged->Bitmap()->Pixels(100, 100);
        EXPECT_NEAR(color.r, qRed(expected), 2) << body.toStdString();
        EXPECT_NEAR(color.g, qGreen(expected), 2) << body.toStdString();
        EXPECT_NEAR(color.b, qBlue(expected), 2) << body.toStdString();
    }
}

// Each picture has 200 x 100 pixels. `Red` is a red pixel, and `Page` one that shows the page.
TEST(LayersFromSvg, ShowWhatThePictureOfTheFileShows) {
    // In the first case 100 units are stretched to 200 pixels, so the right half is red. In the
    // second the square keeps its size and moves to the right edge. With slice the scale is 2 and
    // the height of 40 ends at row 80. skewX(45) moves each row right by its y, so at y = 60 the
    // rectangle spans 60 to 120. A nested svg or a use with a side of 0 draws nothing.
    const struct {
        const char *ViewBox, *Body;
        TPoint Red, Page;
    } cases[] = {
        {"viewBox='0 0 100 100' preserveAspectRatio='none'",
         "<rect x='50' width='50' height='100' fill='red'/>",
         {195, 50},
         {90, 50}},
        {"viewBox='0 0 100 100' preserveAspectRatio='xMaxYMid'",
         "<rect width='100' height='100' fill='red'/>",
         {195, 50},
         {90, 50}},
        {"viewBox='0 0 100 100' preserveAspectRatio='xMidYMin slice'",
         "<rect width='100' height='40' fill='red'/>",
         {195, 70},
         {195, 90}},
        {"", "<rect width='60' height='100' fill='red' transform='skewX(45)'/>", {110, 60}, {50, 60}},
        {"", "<circle cx='60' cy='50' r='40' fill='red' transform='skewX(45)'/>", {150, 80}, {100, 80}},
        {"",
         "<rect width='9' height='9' fill='red'/><svg width='0'><rect width='200' height='100'/></svg>",
         {5, 5},
         {50, 50}},
        {"",
         "<symbol id='a'><rect width='200' height='100'/></symbol><rect width='9' height='9' fill='red'/>"
         "<use href='#a' height='0'/>",
         {5, 5},
         {50, 50}}};
    for (const auto& [viewBox, body, red, page] : cases) {
        const QString drawing =
            QStringLiteral("<svg width='200' height='100' %1>%2</svg>").arg(viewBox, body);
        TPixolanView view;
        TPXBitmap picture;
        // Exactly one layer is expected, so the elements without extent must not add an empty one.
        ASSERT_EQ(TPXSVGParser().ParseSVG(drawing, view, false, true), 1) << body;
        ASSERT_TRUE(TPXSVGParser().ParseSVG(drawing, picture, {0, 0}, true, false)) << body;
        const auto merged = view.MergedStack(clWhite);
        // The same points are probed in the picture drawn as a whole and in the stack of layers,
        // which keeps the two ways of reading a file in agreement.
        for (TPXBitmap* shown : {&picture, merged->Bitmap()}) {
            EXPECT_EQ(shown->Pixels(red.X, red.Y), ColorToTRGB(clRed)) << viewBox << body;
            EXPECT_EQ(shown->Pixels(page.X, page.Y), ColorToTRGB(clWhite)) << viewBox << body;
        }
    }
}

// Compares the layers with what the SVG engine draws. The number in each case tells how many of the layers
// are pictures.
TEST(LayersFromSvg, TheStackLooksLikeTheDrawing) {
    // The ring is drawn before the body of every case, so each comparison includes a plain figure
    // beneath the special one. The definitions are shared too, and a case uses them by id, by
    // class or by element name.
    const char *ring = "<circle cx='50' cy='50' r='41.5' fill='none' stroke='navy' stroke-width='8.3'/>",
               *defs =
                   "<linearGradient id='g'><stop stop-color='red'/><stop offset='1' "
                   "stop-color='blue'/></linearGradient>"
                   "<linearGradient id='plain'><stop stop-color='teal'/></linearGradient>"
                   "<filter id='f'><feGaussianBlur stdDeviation='4'/></filter>"
                   "<clipPath id='c'><circle cx='50' cy='50' r='30'/></clipPath>"
                   "<mask id='m'><rect width='50' height='99' fill='white'/></mask>"
                   "<pattern id='p' width='20' height='20' patternUnits='userSpaceOnUse'>"
                   "<rect width='10' height='10'/></pattern>"
                   "<marker id='end' markerWidth='4' markerHeight='4' refX='2' refY='2'>"
                   "<circle cx='2' cy='2' r='2'/></marker>"
                   "<path id='used' d='M10 10H60V60z' fill='url(#g)'/>"
                   "<style>#named{fill:green} polygon{fill:orange} .a .b{fill:purple} .b{fill:red!important}"
                   "g>rect{stroke:none}</style>";
    // More than 6000 points combined with dashes and a slanting close. Such a path has to become a
    // picture.
    const QByteArray manyPoints =
        "<path transform='translate(-9 30)' fill='teal' stroke='red' stroke-width='5' "
        "stroke-dasharray='9 4' opacity='.5' d='M0 0V30" +
        QByteArray("l.01 0").repeated(6000) + "V5z'/>";
    // The unequal scale makes the stroke 0.4 wide in one direction and 0.05 in the other, on top
    // of the thousands of points.
    const QByteArray fineLines = "<path transform='scale(4 .5)' fill='none' stroke='red' stroke-width='.1' "
                                 "d='M3 9L20 180L3 9L20 90L9 9" +
                                 QByteArray("l.001 0").repeated(6000) + "'/>";
    // The second number is 0 where a drawing can be kept as shapes or text, and 1 where an effect,
    // such as a gradient, blur, clip, mask, pattern or marker, has to be turned into pixels.
    const std::pair<const char*, int> cases[] = {
        {"<rect x='10.5' y='20.3' width='50.2' height='30.9' fill='teal'/>", 0},
        {"<rect x='10.3' y='20.3' width='50' height='30' rx='9' fill='teal' stroke='red' stroke-width='4'/>",
         0},
        {"<ellipse cx='50' cy='50' rx='40.4' ry='22.7' transform='rotate(30 50 50)' fill='orange'/>", 0},
        {"<g fill='none' stroke='black' stroke-width='9' stroke-linecap='round'>"
         "<path d='M50 70V45M50 25h.01M30 50h0M30 70h0v0'/><path d='M70 50z'/>"
         "<circle cx='50' cy='50' r='43.3'/></g>",
         0},
        {"<path d='M20 20H80V70' fill='none' stroke='black' stroke-width='12' stroke-linecap='square' "
         "stroke-linejoin='bevel'/>",
         0},
        {"<path d='M10 20H90' stroke='red' stroke-width='7' stroke-dasharray='12 5 3'/>", 0},
        {"<path d='M10 20H90' stroke='red' stroke-width='7' stroke-dasharray='0 12' stroke-linecap='round'/>",
         0},
        {"<path d='M10 20H90' stroke='red' stroke-width='7' stroke-dasharray='0 10' stroke-dashoffset='30' "
         "stroke-linecap='round'/>",
         0},
        {"<path d='M10 10L90 13M10 40.2H90M20.6 50V99' stroke='black' stroke-width='.4'/>", 0},
        {"<polygon points='50,5 80,95 5,40 95,40 20,95' fill-rule='evenodd'/>", 0},
        {"<path d='M50 5L80 95L5 40H95L20 95z' fill-rule='evenodd' fill='red' stroke='black' "
         "stroke-width='3.3'/>",
         0},
        {"<path d='M50 5L80 95L5 40H95L20 95z' fill='red'/>", 0},
        {"<rect width='90' height='90' visibility='hidden'/><g visibility='collapse'>"
         "<rect width='30' height='30' visibility='visible'/></g>",
         0},
        {"<g class='a'><path id='named' d='M0 0H40V40z'/><polygon points='50,0 90,0 90,40'/>"
         "<rect class='b' y='50' width='40' height='40' stroke='black'/></g>",
         0},
        {"<rect width='80' height='80' fill='url(#plain)'/>", 0},
        {"<rect width='80' height='80' fill='url(#g)'/><circle cx='50' cy='50' r='20'/>", 1},
        {"<g opacity='.5'><rect width='80' height='80' fill='url(#g)'/><circle cx='50' cy='50' r='20'/></g>",
         1},
        {"<circle cx='50' cy='50' r='20' filter='url(#f)'/><circle cx='50' cy='50' r='10' fill='red'/>", 1},
        {"<rect x='9' width='90' height='90' fill='olive' clip-path='url(#c)'/>", 1},
        {"<g clip-path='url(#c)'><image width='90' height='90' href='data:image/gif;base64,"
         "R0lGODdhAQABAIAAAAAAAAAAACwAAAAAAQABAAACAkQBADs='/></g>",
         1},
        {"<text x='5' y='60'>Hill</text>", 0},
        {"<g mask='url(#m)'><rect width='90' height='90'/><rect width='60' height='60' fill='red'/></g>", 1},
        {"<rect width='90' height='90' fill='url(#p)'/>", 1},
        {"<path d='M20 50H80' stroke='black' stroke-width='6' marker-end='url(#end)'/>", 1},
        {"<use href='#used' x='20'/><use href='#named'/><path id='named' d='M60 60H90V90z'/>", 1},
        {"<text x='5' y='60' font-size='30' transform='scale(1 2) translate(0 -25)'>Hill</text>", 1},
        {"<text x='50' y='5' writing-mode='tb'>Hill</text>", 1},
        {"<text x='50' y='5' direction='rtl' unicode-bidi='bidi-override'>Hill</text>", 1},
        {"<image width='60' height='60' transform='skewX(30)' href='data:image/gif;base64,"
         "R0lGODdhAQABAIAAAAAAAAAAACwAAAAAAQABAAACAkQBADs='/>",
         1},
        {"<circle cx='50' cy='50' r='30' fill='teal' stroke='red' stroke-width='20' paint-order='stroke'/>",
         1},
        {"<g shape-rendering='crispEdges'><path d='M10 10L90 13L50 51z'/><path d='M10 10L50 51L12 90z'/></g>",
         1},
        {"<g shape-rendering='crispEdges'><path d='M10 20V80' stroke='red' stroke-width='2'/></g>", 0},
        {manyPoints.constData(), 1},
        {fineLines.constData(), 1},
        // The coordinates of a map: metres from a distant point. With larger ones, the engine of Debian
        // 13 leaves out figures that have a transform of their own.
        {"<path transform='translate(-500000 -3400000)' fill='none' stroke='red' stroke-width='3' "
         "stroke-dasharray='9 4' d='M500009 3400009L500090 3400040V3400090'/>",
         0},
        // A chart of milliseconds and shares.
        {"<path transform='translate(55 90) scale(.00004 -50)' fill='none' stroke='red' stroke-width='.06' "
         "d='M0 0L450000 1L900000 .2'/>",
         0},
        {"<g transform='translate(10 10) scale(.5)'><svg width='99' height='99' viewBox='0 0 50 50'>"
         "<rect width='90' height='90' fill='url(#g)'/></svg></g>",
         1}};
    for (const auto& [body, pictures] : cases) {
        const QString drawing =
            QStringLiteral(
                "<svg xmlns='http://www.w3.org/2000/svg' width='200' height='200' viewBox='0 0 100 100'>"
                "<defs>%1</defs>%2%3</svg>")
                .arg(defs, ring, body);
        TPixolanView view;
        TPXSVGParser parser;
        // Has to be set before the parsing, which it influences.
        parser.ProcessDefines = true;
        ASSERT_GT(parser.ParseSVG(drawing, view, false, true), 0) << body;
        int found = 0;
        // The background is left out, since it would otherwise be counted as a picture too.
        for (int i = 1; i < view.LayersCount(); ++i)
            found += view.GetLayer(i).Kind() == pxlkImage;
        EXPECT_EQ(found, pictures) << body;
        const auto merged = view.MergedStack(clWhite);
        merged->Bitmap()->RemoveAlphaChannel(/*merge=*/true);
        TBitmap stack;
        merged->Bitmap()->AssignTo(stack);
        QImage expected(200, 200, QImage::Format_RGB32);
        expected.fill(Qt::white);
        // The painter is a temporary that ends with this statement, so the drawing is complete
        // before the image is compared. The engine draws 100 units into 200 pixels, as the layers
        // do.
        QPainter(&expected).drawImage(
            0, 0, Engine<ISvgEngine>().Open(drawing.toUtf8())->Draw({200, 200}, {0, 0, 200, 200}));
        // Both directions are measured, as one picture may contain something that the other lacks
        // without the reverse being true. Half a percent of 200 x 200 is 200 pixels, which leaves
        // room for differently smoothed edges.
        EXPECT_LE(ShareWithoutLike(stack.AsImage(), expected), 0.005) << body;
        EXPECT_LE(ShareWithoutLike(expected, stack.AsImage()), 0.005) << body;
    }
}

// The layer is turned and flipped about its middle, which must be that of the arrow.
TEST(LayersFromSvg, AnArrowIsAPictureNoLargerThanItself) {
    TPixolanView view;
    ASSERT_EQ(Import(view, "<marker id='end' markerWidth='4' markerHeight='4' refX='2' refY='2'>"
                           "<circle cx='2' cy='2' r='2'/></marker>"
                           "<path d='M120 80H160' stroke='black' stroke-width='2' marker-end='url(#end)'/>"),
              1);
    // A marker is scaled by the stroke width, so its circle has a radius of 2 * 2 = 4 around the
    // end at 160, 80. That gives 156 to 164 across and 76 to 84 down, joined with the line that
    // starts at 120.
    EXPECT_EQ(view.GetLayer(1).LayerRect(), (TRect{120, 76, 164, 84}));
}

// When a figure is stretched, its pointed corners reach further out or less far.
TEST(LayersFromSvg, AreAsLargeWhenTheDrawingIsTurned) {
    // The first two paths have sharp corners whose points reach beyond the line. In the third the
    // style overrides the attributes, so there is a fill but no stroke, and the width of 30 must
    // not enlarge the layer.
    for (const char* path :
         {"<path d='M216 67L145 48L54 126L214 135L193 47' stroke-width='8' ",
          "<path d='M92 80L122 93L92 106L122 120L92 133L122 147' stroke-width='13' ",
          "<path d='M50 80H150V90H50z' stroke-width='30' style='fill:blue;stroke:none' "}) {
        TPixolanView view;
        ASSERT_EQ(Import(view, QByteArray(path) + "fill='none' stroke='blue'/>"), 1);
        // Returns a copy of the image, because the bitmap that it comes from ends with the lambda.
        const auto look = [&] {
            TBitmap stack;
            view.MergedStack(clWhite)->Bitmap()->AssignTo(stack);
            return stack.AsImage().copy();
        };
        // Qt turns clockwise for positive angles and Rotate the other way, hence the opposite
        // sign.
        const QImage expected = look().transformed(QTransform().rotate(-90));
        // The background has to be current for the turn to take the whole stack along and not just
        // one layer.
        view.SetLayersCurrent(0);
        view.Proc().Rotate(90);
        EXPECT_LE(ShareWithoutLike(look(), expected), 0.001) << path;
    }
}

TEST(LayersFromSvg, ATextIsStretchedWithItsDrawing) {
    TPixolanView view;
    // 200 x 100 units are squeezed into 100 x 100 pixels, so the letters keep their height but
    // have half their width. A text layer doesn't do that, and a picture is expected.
    ASSERT_EQ(TPXSVGParser().ParseSVG(
                  "<svg xmlns='http://www.w3.org/2000/svg' width='100' height='100' viewBox='0 0 200 100' "
                  "preserveAspectRatio='none'><text y='70' font-size='60'>Hill</text></svg>",
                  view, false, true),
              1);
    EXPECT_EQ(view.GetLayer(1).Kind(), pxlkImage);
}

TEST(LayersFromSvg, AreAsLargeAsInTheFileAtEveryZoom) {
    // Each figure spans exactly 20 to 40, with half of its stroke included: a radius of 9 and a
    // stroke of 2 reach 10 from the centre. The stroke with an opacity of 0 must not shift the
    // edges.
    for (const char* figure :
         {"<circle cx='30' cy='30' r='10'/>",
          "<circle cx='30' cy='30' r='9' fill='none' stroke='red' stroke-width='2'/>",
          "<rect x='20' y='20' width='20' height='20' rx='6'/>",
          "<rect x='20' y='20' width='20' height='20' stroke='red' stroke-opacity='0'/>",
          "<path d='M20 20h20v20h-20z'/>", "<path d='M20.5 20.5h19v19h-19z' stroke='red'/>"})
        for (const int zoom : {1, 2, 8}) {
            TPixolanView view;
            ASSERT_EQ(Import(view, figure), 1);
            TPXLayer& layer = view.GetLayer(1);
            const auto drawn = Rendering(layer, zoom);
            // Gathers the nearly opaque columns of the middle row, counted from the page's edge at
            // this zoom. Faint smoothing at the edges is left out, and a hollow figure still gives
            // its outer edges first and last.
            std::vector<int> columns;
            for (int x = 0; x < drawn->Width(); ++x)
                if (drawn->Alpha(x, drawn->Height() / 2) > 200)
                    columns.push_back(x + zoom * layer.PosX());
            ASSERT_FALSE(columns.empty());
            // The right edge isn't included, so at zoom 8 the columns run from 160 to 319.
            EXPECT_EQ(columns.front(), 20 * zoom) << figure;
            EXPECT_EQ(columns.back(), 40 * zoom - 1) << figure;
        }
}

// As layers, the figures of this file would take too long.
TEST(LayersAsSvg, CanBeCalledOffWhileTheDrawingBecomesAPicture) {
    TPixolanView view;
    // The first steps only examine the figures. The import would go on for hundreds of steps, and then report
    // that it takes too long.
    constexpr int last = 8;
    int steps = 0;
    // Counts the steps and asks for an abort from the eighth on. Before that it passes false, so
    // the import goes on.
    view.IO().OnProgress = [&](void*, int) { view.IO().SetAborting(++steps >= last); };
    const TFailureReasons reasons;
    TFileStream file(TestData("svg/bad/circles.svg"), fmOpenRead);
    // A cancelled import gives a negative result, as a failed one does.
    EXPECT_LT(view.LayersImport(file, ioSVG, false), 0);
    EXPECT_GE(steps, last);
    // The import has to react within a few steps, also in the phase that draws everything as one
    // picture.
    EXPECT_LT(steps, 2 * last);
    // Calling off isn't a failure, so no reason may be reported, in particular not that the
    // drawing takes too long.
    EXPECT_EQ(reasons.Texts, QStringList());
}
