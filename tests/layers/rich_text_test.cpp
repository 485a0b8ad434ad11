// Tests formatted text without a window: RTF is read, written and painted.
#include <algorithm>

#include <gtest/gtest.h>

#include <QFontDatabase>
#include <QGlyphRun>
#include <QPainter>
#include <QTextBlock>
#include <QTextFrame>
#include <QTextLayout>
#include <QThread>

#include "layers/kinds/text_layer.h"
#include "layers/rich_text/list_markers.h"
#include "layers/rich_text/rich_text.h"
#include "layers/rtf/rtf.h"
#include "platform/files/streams.h"
#include "platform/graphics/text_layout.h"
#include "rich_samples.h"
#include "support/printing.h"
#include "support/processor_time.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

std::unique_ptr<TPXRichText> Read(const QString& rtf) {
    auto text = std::make_unique<TPXRichText>();
    text->SetRTFText(rtf);
    return text;
}

QStringList Markers(const TPXRichText& text) {
    QStringList markers;
    TPXListCounter counter;
    for (QTextBlock block = text.Document().begin(); block.isValid(); block = block.next())
        if (const int number = counter.Next(ParaStyleOf(block)); IsListItem(block))
            markers << ListMarker(ParaStyleOf(block), number);
    return markers;
}

QImage Picture(TPXRichText& text, QRgb ground = 0xFFFFFFFF) {
    QImage image(260, 260, QImage::Format_RGB32);
    image.fill(ground);
    QPainter painter(&image);
    text.Paint(painter, {{0, 0, 260, 260}});
    return image;
}

}

TEST(RichText, ReadsWhatOthersWrite) {
    const std::pair<const char*, const char*> cases[] = {
        {R"(one\par two\line three\tab x\par)", "one\ntwo\nthree\tx"},
        {R"(\{a\\b\} \'80\~\emdash)", "{a\\b} €\u00A0—"},
        {R"({\fonttbl{\f0\fcharset204 A;}{\f1\fcharset128 B;}}\f0\'c4\'e0\f1\'95\\)", "Да表"},
        {R"(\ansicpg1253\'e1)", "α"},
        {R"(\uc2\u20013\'d6\'d0{\uc0\u25991}\u-10179??\u-8704??!)", "中文😀!"},
        {R"({\fonttbl{\f0\fcharset2 Symbol;}}\f0 ab)", "αβ"},
        {R"({\info{\title T}}{\*\unknown{x}\bin3 }}}y}{\header h}a{\v b}c)", "ac"},
        {R"({\upr{old}{\*\ud{new}}}{\field{\*\fldinst PAGE}{\fldrslt 7}})", "new7"},
        {R"(a{\footnote\pard note\par})", "a [note ]"},
        {R"(\trowd\cellx900\cellx1800\intbl a\cell\pard\intbl\itap2 b\nestcell c\nestcell)"
         R"({\*\nesttableprops\trowd\cellx400\cellx800\nestrow}{\nonesttables\par}\pard\intbl d\cell\row\pard e)",
         "a\tb\tc\nd\ne"},
    };
    for (const auto& [body, expected] : cases)
        EXPECT_EQ(Read(QString("{\\rtf1 %1}").arg(body))->ReadableText(), expected) << body;
}

TEST(RichText, ListsCountOnAcrossOtherParagraphs) {
    const auto text = Read(
        R"({\rtf1{\*\listtable{\list{\listlevel\levelnfc1\levelstartat3{\leveltext\'02\'00.;}})"
        R"({\listlevel\levelnfc4{\leveltext\'03(\'01);}\li900}\listid7}}{\*\listoverridetable{\listoverride\listid7\ls1}})"
        R"(\pard\ls1{\listtext III.}a\par\ilvl1 b\par c\par\ilvl0 d\par\pard between\par\ls1 e\par f\par})");
    const QStringList expected{"III.", "(a)", "(b)", "IV.", "V.", "VI."};
    EXPECT_EQ(Markers(*text), expected);
    EXPECT_EQ(Markers(*Read(text->RTFText())), expected);
    EXPECT_EQ(text->Text(), "a\nb\nc\nd\nbetween\ne\nf");
    EXPECT_EQ(text->ReadableText(), "III. a\n(a) b\n(b) c\nIV. d\nbetween\nV. e\nVI. f");
}

TEST(RichText, EveryAttributeComesBack) {
    const TPXCharStyle letters{"Müller {Sans}", 230,  true,    true, true,        clRed,
                               clYellow,        204,  fpFixed, -40,  sbSubscript, utDashDot,
                               ucTeal,          true, true,    true, true,        R"(file://a\b{c})"};
    const TPXParaStyle paragraph{paJustify,
                                 Qt::RightToLeft,
                                 300,
                                 200,
                                 100,
                                 40,
                                 60,
                                 lsSpecified,
                                 320,
                                 nbUpperCaseLetter,
                                 nsEnclosed,
                                 4,
                                 500,
                                 2,
                                 ptTableCellEnd,
                                 {{900, tbDecimal, tlDouble}, {1200, tbVertical, tlNone}}};
    const QString words = "Müller & Söhne 中文 😀 {\\}";
    TPXRichText text;
    text.SetContent(
        {.Blocks = {{paragraph, {}, {{letters, words, nullptr}, {{.Link = true}, "bare", nullptr}}, {}}}});
    const auto back = Read(text.RTFText());
    const TPXTextBlock block = ContentOf(back->Document(), 0, back->Length()).Blocks.at(0);
    EXPECT_EQ(back->Text(), words + "bare");
    EXPECT_TRUE(block.Style == paragraph);
    EXPECT_TRUE(block.Runs.at(0).Style == letters);
    EXPECT_TRUE(block.Runs.at(1).Style == TPXCharStyle{.Link = true});

    const auto first = Read(EverySort), second = Read(first->RTFText());
    EXPECT_EQ(second->RTFText(), first->RTFText());
    EXPECT_EQ(Picture(*second), Picture(*first));
    EXPECT_EQ(Picture(*std::make_unique<TPXRichText>(*first)), Picture(*first));
    EXPECT_EQ(Markers(*first), (QStringList{"9.", "10.", "•"}));
}

// With more than 255 fonts, Qt alone doesn't find it.
TEST(RichText, EmojiAreFoundHoweverManyFontsThereAre) {
    if (!QFontDatabase::hasFamily("Noto Color Emoji"))
        GTEST_SKIP();
    QTextLayout text("👩", ToQFont(TFont()));
    text.beginLayout();
    text.createLine();
    text.endLayout();
    const QList<QGlyphRun> glyphs = text.glyphRuns();
    ASSERT_FALSE(glyphs.isEmpty());
    EXPECT_NE(glyphs.first().glyphIndexes().first(), 0u);
}

// DejaVu Sans lacks the second letter, which would be taken from another font and join with none.
TEST(RichText, UrduWordsAreWhole) {
    const QStringList fonts = QFontDatabase::families(QFontDatabase::Arabic);
    if (!fonts.contains("DejaVu Sans") || !fonts.contains("Noto Sans Arabic"))
        GTEST_SKIP();
    const QString word = "کہاں";
    TFont font;
    const auto widthIn = [&](const QString& name) {
        font.SetName(name);
        return TTextLayout(word, ToQFont(font)).Size().width();
    };
    const double width = widthIn("DejaVu Sans");
    EXPECT_TRUE(std::ranges::any_of(
        fonts, [&](const QString& name) { return name != font.Name() && widthIn(name) == width; }));
    TPXRichText text;
    text.SetDefaultStyle({.Name = "DejaVu Sans", .Size = font.Size() * TwipsPerPoint});
    text.SetText(word);
    EXPECT_NEAR(text.TextSize(0).Width, width, 1);
}

// The words are those of LibreOffice, whose fonts for Western, complex and Asian scripts have nothing in
// common.
TEST(RichText, EachKindOfScriptHasItsOwnFont) {
    const struct {
        const char* Words;
        std::vector<std::tuple<QString, QString, int, bool>> Runs;
    } cases[] = {
        {R"({\rtlch\af1\afs60\ab\ltrch\f0\fs24 \u1513? 7 a\plain\u1513?})",
         {{"ש 7 ", "David", 600, true}, {"aש", "Arial", 240, false}}},
        {R"({\rtlch\af1\afs40\ltrch\fs24\b \u1513?})", {{"ש", "David", 400, false}}},
        {R"({\rtlch\afs60\ab \ltrch\loch\dbch\af2\afs50\ab\dbch \u8220?\u20320?\u55360?\u56320? }{\rtlch\afs60\ab \ltrch\loch\fs30\loch (a)})",
         {{"“你𠀀 ", "Song", 500, true}, {"(a)", "Arial", 300, false}}},
        {R"({\ltrch \rtlch\af1\afs60\loch (}{\rtlch\afs60 \ltrch\loch\f0\fs24\loch 12}{\ltrch \rtlch\af1\afs60\loch ) })",
         {{"(", "David", 600, false}, {"12", "Arial", 240, false}, {") ", "David", 600, false}}},
        {R"({\ltrch\rtlch\f1\fs60\b \u1513?.})", {{"ש.", "David", 600, true}}},
        // As Word writes a default paragraph and a run in it.
        {R"(\fs20\loch\f0\hich\af0\dbch\af2\cgrid {\rtlch\fcs1 \af1 \ltrch\fcs0 \fs28 \hich\af0\dbch\af2\loch\f0 a 1 \u20320?})",
         {{"a 1 ", "Arial", 280, false}, {"你", "Song", 280, false}}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.Words);
        const auto text = Read(R"({\rtf1{\fonttbl{\f0 Arial;}{\f1 David;}{\f2 Song;}})" +
                               QString::fromLatin1(test.Words) + '}');
        const auto runsOf = [](const TPXRichText& from) {
            const TPXTextContent content = ContentOf(from.Document(), 0, from.Length());
            std::vector<std::tuple<QString, QString, int, bool>> runs;
            for (const TPXTextRun& run : content.Blocks.at(0).Runs)
                runs.emplace_back(run.Text, run.Style.Name, run.Style.Size, run.Style.Bold);
            return runs;
        };
        EXPECT_EQ(runsOf(*text), test.Runs);
        EXPECT_EQ(runsOf(*Read(text->RTFText())), test.Runs);
    }
}

TEST(RichText, NumbersOfHebrewListsStandWithinTheLine) {
    const auto text = Read(R"({\rtf1{\*\pn\pnlvlbody\pnstart1\pndec{\pntxta .}}\li300\fi-300 \u1513?\par})");
    TPXBitmap picture(260, 40, clWhite);
    text->Paint(picture, {.Rect = {0, 0, 260, 40}, .WordWrap = true, .LineWidth = 200});
    const auto ink = [&](int from, int to) {
        int pixels = 0;
        for (int y = 0; y < 40; ++y)
            for (int x = from; x < to; ++x)
                pixels += picture.Pixels(x, y).r < 200;
        return pixels;
    };
    EXPECT_GT(ink(190, 200), 0);
    EXPECT_EQ(ink(200, 260), 0);
}

TEST(RichText, HiddenLettersTakeNoRoom) {
    EXPECT_EQ(Read(R"({\rtf1 a{\v b\u252?\u20013?\u1513?}c})")->TextSize(0).Width,
              Read(R"({\rtf1 ac})")->TextSize(0).Width);
}

TEST(RichText, ObjectsOfOtherProgramsSurviveAnEdit) {
    const auto text =
        Read(R"({\rtf1{\object\objemb{\*\objclass Sheet.1}{\*\objdata 0102fe}{\result{\pict\pngblip )" +
             RedDot + "}}}}");
    QTextCursor(&text->Document()).insertText("x");
    const auto back = Read(text->RTFText());
    const auto object = ContentOf(back->Document(), 1, 2).Blocks.at(0).Runs.at(0).Object;
    ASSERT_TRUE(object);
    EXPECT_EQ(object->Class, "Sheet.1");
    EXPECT_EQ(object->Data.toHex(), "0102fe");
    EXPECT_EQ(object->Picture.toHex(), RedDot.toLatin1());
}

TEST(RichText, HostileFilesEndInSomeText) {
    QStringList files{
        QString(100'000, u'{'),
        R"({\pict\pngblip\bin2147483647 x})",
        R"(\trowd\intbl )" + QString(R"(a\cell )").repeated(2000) + R"(\row)",
        R"(\intbl\itap2000000000 a\nestcell\nestrow\cell\row)",
        R"(\fs999999999\li-99999999\sl-2147483648\up99999999999\trleft-99999\cellx-5 a\cell\row)",
        R"({\pict\pngblip 89504e470d0a1a0a0000000d494844527fffffff7fffffff}{\pict\wmetafile8 0100})"};
    files << R"(\tldot\tx30000)" + QString(R"(\tab )").repeated(1000);
    EXPECT_GT(Read("{\\rtf1 " + files.back())->Document().blockCount(), 1);
    for (QString& file : files)
        file.prepend("{\\rtf1 ");
    for (qsizetype length = 6; length < EverySort.size(); length += 37)
        files << EverySort.left(length);
    for (const QString& file : files) {
        const auto text = Read(file);
        Picture(*text);
        EXPECT_FALSE(ReadRTF(RTFBytes(file), {}).IsComplete);
        EXPECT_TRUE(ReadRTF(RTFBytes(text->RTFText()), {}).IsComplete);
    }
}

TEST(RichText, PicturesOfOneTextShareABudget) {
    QImage dots(20, 20, QImage::Format_RGB32);
    dots.fill(Qt::red);
    const TPXTextObject picture = PictureObject(dots);
    TPXTextObject damaged = picture;
    damaged.Picture.truncate(40);
    TPictureBudget budget{.Pixels = 1300};
    EXPECT_TRUE(DecodePicture(damaged, budget).isNull());
    EXPECT_FALSE(DecodePicture(picture, budget).isNull());
    EXPECT_FALSE(DecodePicture(picture, budget).isNull());
    EXPECT_TRUE(DecodePicture(picture, budget).isNull());

    const QByteArray drawing = TFileStream(TestData("metafiles/figures.emf"), fmOpenRead).ReadBytes(1 << 20);
    const TPXTextObject metafile{
        .PictureKind = TPXPictureKind::EMF, .Picture = drawing, .Size = {1500, 1500}};
    TPictureBudget enough, late{.DrawingSeconds = 0};
    EXPECT_EQ(DecodePicture(metafile, enough).size(), QSize(200, 200));
    EXPECT_LT(enough.DrawingSeconds, TPictureBudget().DrawingSeconds);
    EXPECT_TRUE(DecodePicture(metafile, late).isNull());
}

// Each level of nested tables doubles the work of the layout.
TEST(RichText, TablesWithinTablesAreCountedAndKeepTheirText) {
    const auto tables = [](const TPXRichText& text) {
        return text.Document().rootFrame()->childFrames().value(0)->childFrames().size();
    };
    const QByteArray file = TFileStream(TestData("rtf/bad/nested_tables.rtf"), fmOpenRead).ReadBytes(1 << 20);
    const TProcessorTime taken;
    const auto greedy = Read(QString::fromLatin1(file));
    greedy->TextSize(500);
    EXPECT_LT(taken.Seconds(), 10);
    EXPECT_EQ(greedy->Text().count(u'x'), file.count(" x"));

    const auto usual =
        Read(QString("{\\rtf1 \\trowd\\cellx9000 %1 a\\cell\\row}")
                 .arg(QString(R"(\pard\intbl\itap2 b\nestcell)"
                              R"({\*\nesttableprops\trowd\cellx400\nestrow}\pard\intbl c\par )")
                          .repeated(300)));
    EXPECT_EQ(tables(*usual), 300);
}

// The texts have pictures and lines whose total height exceeds the range of the layout in pages, or letters
// that each have another format than the one before.
TEST(RichText, EndsHoweverHighItIsAndHoweverOftenItChanges) {
    const TProcessorTime taken;
    const QString picture = R"({\pict\pngblip\picwgoal60000\pichgoal60000 00})", letters = R"(\b a\b0 b)";
    EXPECT_LT(Read("{\\rtf1 " + picture.repeated(4000) + "}")->TextSize(500).Height, 8'000'000);
    const QString line = R"(\fs3276 a\par )";
    EXPECT_GT(Read("{\\rtf1 " + line.repeated(4000) + "}")->TextSize(500).Height, 1 << 23);
    const auto busy = Read("{\\rtf1 " + letters.repeated(40'000) + "}");
    Picture(*busy);
    EXPECT_EQ(busy->Text().count(u'a'), 40'000);
    const auto word = Read("{\\rtf1 " + QString(500'000, u'a') + "}");
    EXPECT_GT(word->TextSize(200).Height, 150'000);
    EXPECT_EQ(word->Text().count(u'a'), 500'000);
    QString fonts, words;
    for (int i = 0; i < 20'000; ++i) {
        fonts += QStringLiteral("{\\f%1 Font%1;}").arg(i);
        words += QStringLiteral("\\f%1 a").arg(i);
    }
    EXPECT_EQ(Read("{\\rtf1{\\fonttbl" + fonts + "}" + words + "}")->Text().count(u'a'), 20'000);
    EXPECT_LT(taken.Seconds(), 10);
}

// To end a line, Qt looks through all the rest of a word.
TEST(RichText, LongWordsOfTwoAlphabetsAreDividedToo) {
    constexpr int Pairs = 80'000;
    const TProcessorTime taken;
    const auto text = Read("{\\rtf1 " + QString(R"(\u1488?a)").repeated(Pairs) + "}");
    EXPECT_GT(text->TextSize(500).Height, 20'000);
    EXPECT_EQ(text->Text().count(u'a'), Pairs);
    EXPECT_LT(taken.Seconds(), 5);
}

// The accents of a line reach into the lines above it.
TEST(RichText, PartOfALongTextLooksAsInTheWhole) {
    const QString letter = QStringLiteral("o") + QString(R"(\u776?)").repeated(8) + u' ';
    const auto text = Read(R"({\rtf1{\fonttbl{\f0 DejaVu Sans;}}\f0 )" + letter.repeated(1000) + "}");
    const int height = text->TextSize(300).Height, from = height / 2;
    TPXBitmap whole(300, height, clWhite), part(300, 50, clWhite);
    text->Paint(whole, {.Rect = {0, 0, 300, height}});
    text->Paint(part, {.Rect = {0, -from, 300, height - from}});
    EXPECT_EQ(ImageOfBitmap(part), ImageOfBitmap(whole).copy(0, from, 300, 50));
}

TEST(RichText, LongTextsAreLaidOutOnceUntilTheyChange) {
    TPXTextLayer layer(nullptr);
    layer.SetEnableFormatting(true);
    layer.SetRichText("{\\rtf1 " + QString(R"(\b a\b0  b)").repeated(40'000) + "}");
    std::unique_ptr<TPXBitmap> picture;
    layer.RenderLayer(picture, 100, 100, false, true, false, pxlrPaint);
    const TProcessorTime taken;
    for (int size = 110; size < 300; size += 10)
        layer.RenderLayer(picture, size, size, false, true, false, pxlrPaint);
    EXPECT_LT(taken.Seconds(), 1);
    const auto text = Read(R"({\rtf1 one})");
    const TSize size = text->TextSize(300);
    QTextCursor(&text->Document()).insertText("two\n");
    EXPECT_EQ(text->TextSize(300).Height, 2 * size.Height);
}

TEST(RichText, AlphaIsReal) {
    const auto text = Read(EverySort);
    TPXBitmap letters(260, 260, clWhite, 0), merged(260, 260, RGB(0, 40, 90));
    text->Paint(letters, {{0, 0, 260, 260}});
    merged.MergeWithAlpha(letters, 0, 0);
    const QImage expected = Picture(*text, qRgb(0, 40, 90)), got = ImageOfBitmap(merged);
    int worst = 0;
    for (int y = 0; y < 260; ++y)
        for (int x = 0; x < 260; ++x)
            for (const int shift : {0, 8, 16})
                worst = std::max(worst, std::abs(uint8_t(got.pixel(x, y) >> shift) -
                                                 uint8_t(expected.pixel(x, y) >> shift)));
    EXPECT_LE(worst, 2);
}

TEST(RichText, CentredTextIsSeenWithoutWrappingAndFitsItsOwnSize) {
    const auto text = Read(R"({\rtf1\qc\fs23 one line of several words})");
    const TSize size = text->TextSize(0);
    EXPECT_EQ(text->TextSize(size.Width), size);
    TPXBitmap bitmap(300, 40, clWhite, 0);
    text->Paint(bitmap, {.Rect = {0, 0, 300, 40}, .WordWrap = false});
    bitmap.CropAlpha(0);
    EXPECT_NEAR(bitmap.Width(), size.Width, 3);
}

TEST(RichText, WrappedTextKeepsItsLinesAtTheWidthThatTheyNeed) {
    for (const char* const rtf :
         {R"({\rtf1\fs24 A long summer by the sea})", R"({\rtf1\i\fs60 if the wolf of all stiff hoof})"}) {
        const auto text = Read(rtf);
        for (int width = 40; width < 200; ++width) {
            const TSize size = text->TextSize(width);
            EXPECT_EQ(text->TextSize(size.Width).Height, size.Height) << rtf << width;
        }
    }
}

TEST(RichText, MarginsDontPushRotatedLettersOutOfTheirBox) {
    const auto ink = [](double margin) {
        TPXTextLayer layer(nullptr);
        layer.SetEnableFormatting(true);
        layer.SetRichText(R"({\rtf1\fs60 Copenhagen})");
        layer.SetRotate(45);
        layer.SizeToText();
        layer.SetHorzMargin(margin);
        std::unique_ptr<TPXBitmap> picture;
        layer.RenderLayer(picture, layer.Width(), layer.Height(), false, false, false, pxlrPaint);
        int sum = 0;
        const QImage seen = ImageOfBitmap(*picture);
        for (int y = 0; y < seen.height(); ++y)
            for (int x = 0; x < seen.width(); ++x)
                sum += 255 - seen.pixelColor(x, y).red();
        return sum;
    };
    EXPECT_EQ(ink(0.4), ink(0));
}

TEST(RichText, LayersAreDrawnOnAnyThread) {
    const auto draw = [] {
        TPXTextLayer layer(nullptr);
        layer.SetEnableFormatting(true);
        layer.SetRichText(EverySort);
        layer.SetWidth(260);
        layer.SetHeight(260);
        std::unique_ptr<TPXBitmap> picture;
        layer.RenderLayer(picture, 390, 390, false, true, false, pxlrCopy);
        return ImageOfBitmap(*picture);
    };
    std::array<QImage, 4> pictures;
    std::vector<std::unique_ptr<QThread>> threads;
    for (QImage& picture : pictures)
        threads.emplace_back(QThread::create([&] { picture = draw(); }))->start();
    const QImage alone = draw();
    for (const auto& thread : threads)
        thread->wait();
    for (const QImage& picture : pictures)
        EXPECT_EQ(picture, alone);
}
