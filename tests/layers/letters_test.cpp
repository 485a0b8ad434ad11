// No letter of a text layer is cut off, though marks and slanted letters reach out of their lines.
#include <QAbstractTextDocumentLayout>
#include <QCoreApplication>
#include <QFile>
#include <QFontDatabase>
#include <QFontInfo>
#include <QGraphicsScene>
#include <QKeyEvent>
#include <QPainter>
#include <QRawFont>
#include <QStringEncoder>
#include <QTextDocument>
#include <QtEndian>

#include "layer_samples.h"
#include "layers/model/layer_look.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_text/rich_text.h"
#include "platform/graphics/joined_words.h"
#include "platform/graphics/text_layout.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

struct TWriting {
    const char* Font;
    bool IsSlanted;
    const char* Text;
};
// These writings stack marks above or below their letters, slant them, or let them climb. The
// first one is also used on its own, by its index, where letters have to reach above the box.
constexpr TWriting Writings[] = {{"DejaVu Sans", false, "TIẾNG VIỆT ỄẲ\nẤỄǺ"},
                                 {"DejaVu Sans", false, "A\u030A\u0301 U\u0308\u0304 q\u0323\u0331"},
                                 {"Liberation Serif", true, "fjord of\njaff f"},
                                 {"DejaVu Sans", false, "ที่นี่ ปู่ญู"},
                                 {"DejaVu Sans", false, "བསྒྲུབས"},
                                 {"DejaVu Sans", false, "مُحَمَّدٌ إِلَّا"},
                                 {"Noto Nastaliq Urdu", false, "خوش آمدید"}};

// Makes a layer that fits its text. The font has to be set before SizeToText(), which measures
// with it, so the size is the last step.
std::unique_ptr<TPXTextLayer> LayerOf(const TWriting& writing, bool isFormatted) {
    auto layer = std::make_unique<TPXTextLayer>(nullptr);
    TFont font;
    font.SetName(writing.Font);
    font.SetHeight(-40);
    font.SetStyle(writing.IsSlanted ? TFontStyles{fsItalic} : TFontStyles());
    layer->SetFont(font);
    layer->SetEnableFormatting(isFormatted);
    isFormatted ? layer->SetRichText(writing.Text) : layer->SetText(writing.Text);
    layer->SizeToText();
    return layer;
}

// The same text, drawn by Qt with room on all sides.
QImage Whole(const TWriting& writing, int lineWidth) {
    constexpr int Room = 200;
    TPXRichText text;
    TPXCharStyle style;
    // The font is taken from a layer with the same writing, so both drawings start from the same
    // letters.
    style.SetFont(*LayerOf(writing, true)->Font());
    text.SetDefaultStyle(style);
    text.SetText(writing.Text);
    // The lines have to break where they do in the layer, so the page gets the same width. A
    // height of -1 keeps the document on a single page.
    text.Document().setPageSize(QSizeF(lineWidth, -1));
    QImage image(lineWidth + 2 * Room, RoundCoordinate(text.Document().size().height()) + 2 * Room,
                 QImage::Format_ARGB32_Premultiplied);
    image.fill(0);
    QPainter painter(&image);
    painter.translate(Room, Room);
    text.Document().documentLayout()->draw(&painter, {});
    return image;
}

// Adds up the opacity of all pixels instead of counting them, so even a faint edge that is cut off
// lowers the sum. The bitmap needs an alpha channel.
int64_t InkOfLook(const TPXBitmap& bitmap) {
    int64_t ink = 0;
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            ink += bitmap.AlphaChannelOpt()->Scanline(y)[x];
    return ink;
}

// Uses the same scale as InkOfLook(), from 0 to 255 for each pixel, so that both sums can be
// compared directly.
int64_t InkOfImage(const QImage& image) {
    int64_t ink = 0;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            ink += qAlpha(image.pixel(x, y));
    return ink;
}

TEST(Letters, AreWholeInEveryScriptHoweverTheTextLies) {
    for (const TWriting& writing : Writings) {
        SCOPED_TRACE(writing.Text);
        const auto upright = LayerOf(writing, true);
        // The layer keeps 2 pixels free on its left and right, so its lines are 4 pixels narrower
        // than its box.
        const double ink = double(InkOfImage(Whole(writing, upright->Width() - 4)));
        for (const char* const lies :
             {"", "AutoSize=1", "Flip=1", "AutoSize=1|Rotate=90", "AutoSize=1|Rotate=180",
              "AutoSize=1|Rotate=270|Flip=2", "AutoSize=1|Rotate=30"}) {
            const auto layer = LayerOf(writing, true);
            Change(*layer, lies);
            // Only the turn by 30 degrees contains "=30". It blends neighbouring pixels and may
            // change the sum by 2 percent, while the other cases merely rearrange pixels and must
            // be nearly exact.
            const double slack = QString(lies).contains("=30") ? 0.02 : 0.0001; // smooth rotation rounds
            EXPECT_NEAR(InkOfLook(*LookOf(*layer, nullptr, {1, 1}, {})), ink, ink * slack) << lies;
            QImage page(900, 900, QImage::Format_ARGB32_Premultiplied); // as for SVG and PDF
            page.fill(0);
            if (const auto draw = layer->FormattedDrawing()) {
                // The middle of the page leaves room on all sides, so only the drawing itself
                // could cut letters off. The drawing is fetched again after the move, because the
                // first one was made for the old place.
                layer->MoveTo(300, 300);
                QPainter painter(&page);
                layer->FormattedDrawing()(painter);
                // The painter has to finish before the pixels of its page are read.
                painter.end();
                EXPECT_NEAR(InkOfImage(page), ink, ink * 0.02) << lies;
            }
        }
    }
}

TEST(Letters, OfPlainTextAreWholeToo) {
    for (const TWriting& writing : Writings) {
        const auto layer = LayerOf(writing, false), roomy = LayerOf(writing, false);
        // A box with 100 more pixels in both directions can't cut anything off. If the fitting box
        // shows just as much ink, it is whole as well.
        roomy->SetBounds(0, 0, layer->Width() + 100, layer->Height() + 100);
        EXPECT_EQ(InkOfLook(*LookOf(*layer, nullptr, {1, 1}, {})),
                  InkOfLook(*LookOf(*roomy, nullptr, {1, 1}, {})))
            << writing.Text;
    }
}

TEST(Letters, AreAsThickInSmallSizes) {
    const QStringList fonts = QFontDatabase::families();
    const QString name = fonts.contains("Inter") ? "Inter" : "Noto Sans CJK JP"; // Qt thickens their letters
    if (!fonts.contains(name))
        GTEST_SKIP() << "no such font is installed";
    const auto ink = [](const QString& name, TFontStyles style, const QString& text, int pixels,
                        double zoom = 1) {
        TPXTextLayer layer(nullptr);
        TFont font;
        font.SetName(name);
        font.SetStyle(style);
        font.SetHeight(-pixels);
        layer.SetFont(font);
        // A text that starts with a brace is RTF. Its size is given in half points, which are 3/2
        // of the pixels at 96 dpi: 12 pixels are 9 points, or 18 half points.
        layer.SetEnableFormatting(text.startsWith("{"));
        text.startsWith("{") ? layer.SetRichText(text.arg(name).arg(pixels * 3 / 2)) : layer.SetText(text);
        layer.SizeToText();
        // Ink grows with the square of the letter size, so it is divided by that. What remains is
        // the relative thickness, which should be the same for 12 and 120 pixels.
        return double(InkOfLook(*LookOf(layer, nullptr, {zoom, zoom}, {}))) / std::pow(pixels * zoom, 2);
    };
    const QString formatted = R"({\rtf1{\fonttbl{\f0 %1;}}\f0\fs%2 )";
    const QString rightToLeft = "\u202E";
    // Plain words, words in reverse direction, formatted and raised ones, and list numbers are all
    // covered. The code 8238 in the RTF is the same character as U+202E, and the question mark
    // after it is only a substitute.
    for (const QString& text :
         {QString("Word 日本"), rightToLeft + "Word", formatted + R"(Word {\b bold}\par})",
          formatted + R"({\super 2}\par})", formatted + R"({\super \u8238?Word}\par})",
          formatted + R"({\*\pn\pnlvlbody\pndec{\pntxta .}}.\par})"})
        EXPECT_NEAR(ink(name, {}, text, 12) / ink(name, {}, text, 120), 1, 0.08) << text.toStdString();
    // Both have no bold letters, so Qt makes them. Only the first one has PostScript outlines.
    for (const QString thin : {"Inter Thin", "DejaVu Math TeX Gyre"}) {
        if (!fonts.contains(thin))
            continue;
        const double bold = ink(thin, {fsBold}, "Word", 120);
        // This proves that the letters do get bolder. Otherwise, the comparisons below would also
        // succeed with letters that were never thickened.
        EXPECT_GT(bold, 1.5 * ink(thin, {}, "Word", 120)) << thin.toStdString();
        EXPECT_NEAR(ink(thin, {fsBold}, "Word", 12) / bold, 1, 0.08) << thin.toStdString();
        // The added thickness has to follow the zoom: 40 pixels at 0.5 and 120 at 0.25 must look
        // like large bold letters that were scaled down.
        EXPECT_NEAR(ink(thin, {fsBold}, "Word", 40, 0.5) / bold, 1, 0.08) << thin.toStdString();
        EXPECT_NEAR(ink(thin, {fsBold}, "Word", 120, 0.25) / bold, 1, 0.08) << thin.toStdString();
    }
    // The first font lacks the arrow, and the second one has no bold letters.
    QFont font;
    font.setFamilies({"Liberation Serif", "DejaVu Math TeX Gyre"});
    font.setBold(true);
    const auto width = [&](int pixels) {
        font.setPixelSize(pixels);
        return TTextLayout("x\u20D7", font).Outline({}).boundingRect().width() / pixels;
    };
    // Divided by the font size, the width must not depend on it. An accent or a thickening that
    // scales differently from the letter would show here.
    EXPECT_NEAR(width(20), width(100), 0.01);
}

// Returns a bold font with a table of variable fonts. Like these, it doesn't tell that its letters are bold.
QByteArray VariableFont() {
    const QString source = "/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf";
    // The weight is the 16-bit number at offset 4 of the OS/2 table. A value of 699 stays just
    // below 700, the weight of bold.
    constexpr int Weight = 4, AlmostBold = 699;
    QFile file(source);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray properties = QRawFont(source, 12).fontTable("OS/2");
    QByteArray bold = properties;
    qToBigEndian(quint16(AlmostBold), bold.data() + Weight);
    QStringEncoder wide(QStringConverter::Utf16BE);
    const QByteArray name = wide(u"Liberation Sans"), unknown = wide(u"Varying Letters");
    // Each replacement is as long as what it replaces, so all offsets in the font stay valid.
    // Renaming the tag of one table makes the font appear variable, and both family names have 15
    // characters.
    return file.readAll().replace(properties, bold).replace("gasp", "fvar").replace(name, unknown);
}

TEST(Letters, OfVariableFontsAreNotMadeBoldOnceMore) {
    const int id = QFontDatabase::addApplicationFontFromData(VariableFont());
    // If the font were refused or had another name, Qt would silently use a different one, and the
    // checks below would say nothing.
    ASSERT_EQ(QFontDatabase::applicationFontFamilies(id), QStringList("Varying Letters"));
    for (const int pixels : {20, 100}) {
        QFont font("Varying Letters");
        font.setPixelSize(pixels);
        // The second font lacks this letter.
        for (const QStringList& fonts :
             {QStringList{"Varying Letters"}, {"DejaVu Serif", "Varying Letters"}}) {
            font.setFamilies(fonts);
            font.setBold(false);
            const double usual = TTextLayout("ℓ", font).Outline({}).boundingRect().width();
            font.setBold(true);
            // Thickened letters would be wider. The width must therefore stay the same when bold
            // is switched on.
            EXPECT_EQ(TTextLayout("ℓ", font).Outline({}).boundingRect().width(), usual)
                << fonts[0].toStdString() << ' ' << pixels;
            // Words that were drawn one by one would lose the blanks between them in SVG files.
            EXPECT_EQ(FontsOfJoinedWords("ℓ ℓ", font).size(), 1) << fonts[0].toStdString();
        }
        font.setFamily("Varying Letters");
        // Neither font has this rare accent, so another one shows the letter with it.
        const QRectF accented = TTextLayout("x\u1AB0", font).Ink();
        font.setFamily("Liberation Sans");
        // The font is still bold here. Letter and accent come from the substitute font in both
        // cases, so the pictures have to cover the same area.
        EXPECT_EQ(accented, TTextLayout("x\u1AB0", font).Ink()) << pixels;
    }
    // Fonts belong to the whole application, so this one is removed before other tests look for
    // theirs.
    QFontDatabase::removeApplicationFont(id);
}

TEST(Letters, ReachOutOfTheBoxWithoutMovingTheText) {
    TWriting writing{"DejaVu Sans", false, "VIET"};
    const auto plain = LayerOf(writing, true);
    writing.Text = "VIẾT";
    const auto marked = LayerOf(writing, true);
    // The accent must not enlarge the box or push the text down. It only shows in the drawn box,
    // which starts more than 3 pixels higher.
    EXPECT_EQ(marked->LayerRect(), plain->LayerRect());
    EXPECT_EQ(plain->DrawnBox(), plain->LayerRect());
    EXPECT_LT(marked->DrawnBox().Top, -3);
    // A picture made of the layer shows as much of it, in the same place.
    TPXImageLayer picture(nullptr, *marked, 1, false);
    EXPECT_EQ(picture.LayerRect(), DrawnRect(*marked));
    // The comparison starts at row 20, below the accent, where both words have the same letters.
    const TRect letters{0, 20, plain->Width(), plain->Height()};
    // The picture begins at the top of the accent. If that is at -5, row 20 of the layer is row 25
    // of the picture.
    const int above = -marked->DrawnBox().Top;
    EXPECT_EQ(Ink(*picture.Bitmap(), {0, 20 + above, plain->Width(), plain->Height() + above}),
              Ink(*Rendering(*plain), letters));
}

// Where no picture ends the document, the topmost letters do.
TEST(Letters, AreWholeInADocumentThatConsistsOfThem) {
    TPixolanView view;
    const int index = view.LayersAdd(pxlkText, 0, 0, 100, 50);
    auto& layer = dynamic_cast<TPXTextLayer&>(view.GetLayer(index));
    layer.Assign(*LayerOf(Writings[0], true));
    layer.MoveTo(0, 0);
    EXPECT_LT(DrawnRect(layer).Top, -3);
    // The box of the layer starts at 0, so a document that was measured by boxes would cut the
    // accents off.
    EXPECT_EQ(view.LayersRect(false, false).y, DrawnRect(layer).Top);
}

// Liberation Sans, which stands for Arial, has no place for single marks.
TEST(Letters, AreOneWithTheMarksBehindThem) {
    const auto look = [](const char* text, bool isFormatted) {
        return ImageOfBitmap(
            *LookOf(*LayerOf({"Liberation Sans", false, text}, isFormatted), nullptr, {1, 1}, {}));
    };
    for (const bool isFormatted : {true, false}) {
        // A letter with two separate marks has to look like the single character that contains
        // both.
        EXPECT_EQ(look("A\u030A\u0301 E\u0302\u0303", isFormatted), look("\u01FA \u1EC4", isFormatted));
        // If the second mark were lost everywhere, the comparison above would still succeed. So
        // the letter with ring and accent has to differ from the one with only the ring.
        EXPECT_NE(look("\u01FA", isFormatted), look("\u00C5", isFormatted));
    }
    // Other scripts keep their characters: some have shapes of their own.
    const QString others = "\uFB2A \uF900 \u0915\u093C";
    // The usual Unicode composition would replace the first two of these characters by others.
    // Only the Latin letter may change.
    EXPECT_EQ(WithComposedLetters(others + "e\u0301"), others + "\u00E9");
}

// Keyboards of Vietnam, for example, send the marks after their letter.
TEST(Letters, TakeTheMarksThatAreTypedBehindThem) {
    TPXRichEdit edit;
    edit.show();
    // The events go straight to the editor, so the test doesn't depend on the focus or the
    // keyboard of the system. For letters, the text matters and not the key code.
    const auto press = [&](int key, const QString& text, Qt::KeyboardModifiers modifiers = {}) {
        QKeyEvent event(QEvent::KeyPress, key, modifiers, text);
        QCoreApplication::sendEvent(&edit, &event);
    };
    press(Qt::Key_V, "V");
    // Bold is switched on between the V and the marked letter. Composing that letter must not lose
    // the attribute, which the selection from 1 to 3 checks below.
    edit.SelAttributes().SetBold(true);
    for (const QChar letter : QString("e\u0323\u0302t"))
        press(Qt::Key_E, QString(letter));
    EXPECT_EQ(edit.Text(), "V\u1EC7t");
    // The search has to compose its text as well, or three typed characters would not match the
    // one that is stored.
    EXPECT_EQ(edit.FindText("e\u0323\u0302", 0, 3, {}), 1);
    edit.SetSelection(1, 3, false);
    EXPECT_TRUE(edit.SelAttributes().Bold());
    EXPECT_TRUE(edit.SelAttributes().ConsistentAttributes().Has(caBold));

    QStringList steps;
    // The number of steps isn't prescribed, only that at most six lead back to the empty text and
    // that none of them shows a bare dot below.
    for (int i = 0; i < 6 && edit.CanUndo(); ++i) {
        press(Qt::Key_Control, "", Qt::ControlModifier);
        press(Qt::Key_Z, "", Qt::ControlModifier);
        steps.push_back(edit.Text());
        EXPECT_FALSE(steps.back().contains(QChar(0x0323)));
    }
    EXPECT_EQ(steps.back(), "");
    for (int i = 0; i < 6; ++i)
        press(Qt::Key_Y, "", Qt::ControlModifier);
    EXPECT_EQ(edit.Text(), "V\u1EC7t");
}

TEST(Letters, OfTheFirstLineInAnEditorAreAsHighAsOthers) {
    const auto height = [](const QString& text) {
        TPXRichEdit edit;
        edit.resize(200, 200);
        TFont font;
        font.SetName("DejaVu Sans");
        font.SetHeight(-40);
        edit.SetFont(font);
        edit.SetText(text);
        edit.show();
        QCoreApplication::processEvents();
        const QImage image = edit.viewport()->grab().toImage().copy(14, 0, 100, 150); // without the caret
        // The rectangle grows to enclose all dark pixels, so its height is that of the letters
        // including their marks.
        QRect seen;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                if (qGray(image.pixel(x, y)) < 128)
                    seen |= QRect(x, y, 1, 1);
        return seen.height();
    };
    // The marks on the first line have nothing but the editor's edge above them. On the second
    // line they have a whole line of room, so equal heights mean that nothing is missing.
    EXPECT_EQ(height("ỄẲ"), height("\nỄẲ"));
}

// Lays the text out in one line with the fonts that FontsOfJoinedWords() chooses. A glyph run
// holds glyphs of one font only, so a second font would produce a second run.
QList<QGlyphRun> RunsOf(const QString& text, const QFont& font) {
    QTextLayout layout(text, font);
    layout.setFormats(FontsOfJoinedWords(text, font));
    layout.beginLayout();
    layout.createLine();
    layout.endLayout();
    return layout.glyphRuns();
}

TEST(Letters, OfOneEmojiComeFromOneFont) {
    if (!QFontDatabase::families().contains("Noto Color Emoji"))
        GTEST_SKIP() << "the font isn't installed";
    for (const QString name : {"A missing font", "DejaVu Sans", "Inter"}) {
        // All but the second are sequences of several characters, such as a hand with a skin tone
        // or the two letters of a flag. If a text font supplied one part, the sequence would fall
        // apart.
        for (const QString emoji : {"👍🏽", "🩷", "✌🏼", "👩‍🚀", "1️⃣", "🏳️‍🌈",
                                    "🇩🇪", "🏴󠁧󠁢󠁥󠁮󠁧󠁿"}) {
            EXPECT_EQ(RunsOf(emoji, name).size(), 1) << name.toStdString() << ' ' << emoji.toStdString();
            EXPECT_EQ(FontsOfLetters(emoji, name).size(), 1) << "so do they in SVG files";
        }
    }
}

TEST(Letters, OfEmojiHaveColours) {
    if (!QFontDatabase::families().contains("Noto Color Emoji"))
        GTEST_SKIP() << "the font isn't installed";
    const QFont withoutColours("DejaVu Sans");
    // The default look as emoji, a variation selector or a joined sequence demands colours here,
    // though the chosen font may have some of these characters itself.
    for (const QString emoji : {"😀", "⭐", "❤️", "😀🇩🇪👍🏽", "👩‍⚕"})
        EXPECT_EQ(FontsOfLetters(emoji, withoutColours), QStringList("Noto Color Emoji"))
            << emoji.toStdString();
    // These are text: the heart has no selector, U+FE0E explicitly asks for the plain form, and
    // digits and signs only become emoji within a sequence.
    for (const QString symbol : {"❤", "😀\uFE0E", "12", "©"})
        EXPECT_EQ(FontsOfLetters(symbol, withoutColours), QStringList("DejaVu Sans")) << symbol.toStdString();
}

TEST(Letters, OfEmojiKeepTheirColoursAtTheirEdges) {
    if (!QFontDatabase::families().contains("Noto Color Emoji"))
        GTEST_SKIP() << "the font isn't installed";
    TPixolanView view; // smooths the edges of its layers
    const auto redness = [](TPXLayerHost* owner) {
        const auto layer = LayerWith(pxlkText, "Text=😀", owner);
        const TPlacedBitmap look = LookOf(*layer, nullptr, {1, 1}, {});
        int64_t red = 0;
        for (int y = 0; y < look->Height(); ++y)
            for (int x = 0; x < look->Width(); ++x)
                red += look->Row<TRGB>(y)[x].r * look.Alpha()->Scanline(y)[x];
        return red;
    };
    EXPECT_EQ(redness(&view), redness(nullptr));
}

TEST(Letters, OfEmojiAreSeenBehindHindi) {
    const QString text = "हिन्दी 🏳️‍🌈";
    const QFont font("DejaVu Sans", 31); // no other test has loaded this size
    if (!QFontDatabase::families().contains("Noto Color Emoji"))
        GTEST_SKIP() << "the font isn't installed";
    for (const QGlyphRun& run : RunsOf(text, font))
        EXPECT_FALSE(run.glyphIndexes().contains(0)) << "a box";
}

// Qt finds no font for Maldivian letters on many systems.
TEST(Letters, WithoutAFontAreSavedToo) {
    // No font or a single one is accepted. The call has to return in either case.
    EXPECT_LE(FontsOfLetters("ދިވެހި", QFont("DejaVu Sans")).size(), 1);
}

TEST(Letters, OfNastaliqClimb) {
    const QFont font("Noto Nastaliq Urdu", 30);
    // Qt replaces a missing font silently, so the test asks for the one that is really used.
    if (!QFontInfo(font).family().contains("Nastaliq"))
        GTEST_SKIP() << "the font isn't installed";
    const TTextLayout text("کیفیت", font);
    const QRectF ink = text.Ink();
    const double baseline = text.Baseline();
    // If the letters reach 60 pixels above the baseline, they may go less than 30 below it. A
    // baseline in the middle of the sloping word would fail.
    EXPECT_LT(ink.bottom() - baseline, (baseline - ink.top()) / 2) << "only dots and bows lie lower";
}

TEST(Letters, HaveTheirAccentsRightAboveThem) {
    const QFont font("DejaVu Sans", 30);
    const double height = TTextLayout("\u00F3", font).Ink().height(); // a single letter with its accent
    // These pairs have no single character of their own, so the accent has to be placed by the
    // layout. It may end at most a tenth higher than in the ready-made letter.
    for (const QString letter : {"x\u0302", "а\u0301", "v\u030C", "ɔ\u0300"})
        EXPECT_LT(TTextLayout(letter, font).Ink().height(), height * 1.1) << letter.toStdString();
}

// The editor covers the layer, so its letters have to be as whole, and in the same place.
TEST(Letters, StayWhereTheyAreWhenTheyAreEdited) {
    for (const int zoom : {100, 83, 200}) {
        TPixolanView view;
        view.SetBorder(false);
        view.SetCenter(false);
        view.resize(800, 500);
        view.PXBitmap()->Assign(TPXBitmap(700, 400, clWhite));
        view.SetZoom(zoom);
        view.show();
        const int index = view.LayersAdd(pxlkText, 40, 60, 300, 90);
        auto& layer = dynamic_cast<TPXTextLayer&>(view.GetLayer(index));
        layer.Font()->SetName("DejaVu Sans");
        layer.Font()->SetHeight(-40);
        layer.SetEnableFormatting(true);
        layer.SetRichText("ẾỄẲ ẾỄẲ");
        // A selected layer would show its grips, which would be counted among the marks.
        view.LayersDeselectAll();
        QCoreApplication::processEvents();
        const TRect box = layer.ClientAreaBox();
        // What reaches out of the box; grips, the caret and the selection don't.
        const auto marks = [&] {
            // Only the area above the layer's box is examined, in pixels of the view. The letters
            // themselves lie below it, so what is dark here are their marks.
            const QImage image = view.grab().toImage().copy(0, 0, view.width(), box.Top - 1);
            QRect seen;
            for (int y = 0; y < image.height(); ++y)
                for (int x = 0; x < image.width(); ++x)
                    if (qGray(image.pixel(x, y)) < 200)
                        seen |= QRect(x, y, 1, 1);
            return seen;
        };
        const QRect before = marks();
        // Without this, two empty pictures would count as equal, and accents that are cut off in
        // both states would go unnoticed.
        EXPECT_GT(before.width(), 40) << zoom;
        layer.ActivateEditor();
        // If no editor opened, the view would still show the layer itself, and the comparison
        // would succeed for the wrong reason.
        ASSERT_EQ(view.TextEditingLayer(), index);
        QCoreApplication::processEvents();
        const QRect now = marks();
        // The corners may move by 2 pixels in total, horizontally and vertically together, because
        // the zoomed layer and the editor round their positions differently.
        EXPECT_LE((now.topLeft() - before.topLeft()).manhattanLength(), 2) << zoom;
        EXPECT_LE((now.bottomRight() - before.bottomRight()).manhattanLength(), 2) << zoom;
    }
}

}
