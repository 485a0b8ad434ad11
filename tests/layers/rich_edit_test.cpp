// Tests the editor for formatted text by its functions and by keys.
#include <gtest/gtest.h>

#include <sys/stat.h>

#include <QAccessible>
#include <QClipboard>
#include <QFileDialog>
#include <QKeyEvent>
#include <QMimeData>
#include <QPainter>
#include <QPdfWriter>
#include <QTemporaryDir>

#include "dialogs/hand.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/find_dialogs.h"
#include "layers/rich_text/rich_text.h"
#include "layers/rtf/rtf.h"
#include "rich_samples.h"
#include "support/picture_font.h"
#include "support/printed_pages.h"
#include "support/printing.h"
#include "support/read_file.h"

using namespace pixolan;

namespace {

// Gives each test a visible editor of its own and a folder that vanishes with it. Keys and mouse
// events are sent straight to the editor and are dealt with before the call returns, so a test can
// check the result at once.
class RichEdit : public testing::Test {
protected:
    TPXRichEdit edit;
    QTemporaryDir folder;

    RichEdit() {
        // The tests of alignment rely on this width: a letter beyond 250 is at the right edge, one
        // below 20 at the left.
        edit.resize(300, 200);
        edit.show();
    }

    void Key(int key, Qt::KeyboardModifiers held = {}, const QString& text = {}) {
        QKeyEvent event(QEvent::KeyPress, key, held, text);
        QApplication::sendEvent(&edit, &event);
    }
    // Qt's key codes for letters are those of the capitals, hence toUpper; the letter itself
    // travels as the text of the event. Return and Tab have codes of their own and must be told
    // apart, or they would arrive as unknown keys.
    void Type(const QString& text) {
        for (const QChar c : text)
            Key(c == u'\r'   ? int(Qt::Key_Return)
                : c == u'\t' ? int(Qt::Key_Tab)
                             : c.toUpper().unicode(),
                {}, c);
    }
    void Mouse(QEvent::Type type, int index) {
        // A little inside the letter, as its place is the upper left corner, on the border to the
        // letter before.
        const QPoint at = edit.GetCharPos(index).ToQt() + QPoint(2, 5);
        // On release the left button is the cause of the event but is no longer held.
        QMouseEvent event(type, at, edit.viewport()->mapToGlobal(at), Qt::LeftButton,
                          type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, {});
        QApplication::sendEvent(edit.viewport(), &event);
    }
    // Reads the format by selecting the letter, and leaves it selected. A test that still needs
    // its own selection must set it again afterwards.
    TPXCharStyle StyleAt(int index) {
        edit.SetSelection(index, index + 1, false);
        return edit.SelAttributes().Read();
    }
    // Replaces a file of that name and returns its full path. The file is closed when the function
    // ends, so the content is on the disk before anyone opens it.
    QString Write(const QString& name, const QByteArray& bytes) {
        QFile file(folder.filePath(name));
        file.open(QIODevice::WriteOnly);
        file.write(bytes);
        return file.fileName();
    }
};

}

// Compares the editor with the same text painted without an editor, pixel by pixel. For this the
// frame, margins and scroll bars have to go, so that the text begins at the corner in both
// pictures.
TEST_F(RichEdit, ShowsWhatIsPaintedElsewhereAtEveryZoom) {
    edit.setFrameShape(QFrame::NoFrame);
    edit.SetAllowGutterSelection(false);
    edit.SetScrollBars(ssNone);
    edit.SetReadOnly(true);
    edit.SetTextPlace({0, 0}, 0);
    edit.SetRTFText(EverySort);
    for (const int zoom : {50, 67, 100, 150, 200, 300}) {
        edit.SetZoom(zoom);
        // The window grows with the zoom, so the same part of the text is compared at each step.
        edit.resize(3 * zoom, 3 * zoom);
        QCoreApplication::processEvents();
        edit.clearFocus(); // hides the caret; the window gave the editor the focus when it became active
        TPXRichText text;
        text.SetRTFText(EverySort);
        // Both pictures have the same format, because only then does the comparison look at
        // nothing but colours.
        QImage painted(edit.size(), QImage::Format_RGB32);
        painted.fill(Qt::white);
        QPainter painter(&painted);
        text.Paint(painter,
                   {.Rect = {0, 0, 3 * zoom, 3 * zoom}, .ScaleX = zoom / 100.0, .ScaleY = zoom / 100.0});
        EXPECT_TRUE(edit.grab().toImage().convertToFormat(QImage::Format_RGB32) == painted) << zoom;
    }
}

// Qt's layout in pages would never end for such a text.
TEST_F(RichEdit, ATextOfTenMillionPixelsIsSeenToItsEndAtAnyWidth) {
    // \fs counts half points, so a letter is 1638 points high, and 4000 paragraphs of that come to
    // about ten million pixels.
    edit.SetRTFText("{\\rtf1 " + QStringLiteral("\\fs3276 a\\par ").repeated(4000) + "}");
    const int end = edit.GetTextLengthEx();
    edit.SetSelection(end, end, true);
    edit.resize(400, 300);
    // The width and the wrapping change only after the view has gone to the end. The end must then
    // still be in view, not below the window's height of 300.
    edit.SetWordWrap(false);
    QCoreApplication::processEvents();
    EXPECT_LE(edit.GetCharPos(end).Y, 300);
}

// The format chosen without a selection applies to the next letters, across line breaks too. It is
// no change of the text itself: the six changes are two letters before it and four keys after it.
TEST_F(RichEdit, AFormatAtTheBareCaretHoldsForWhatIsTyped) {
    int changes = 0;
    edit.OnChange = [&](TPXRichEdit&) { ++changes; };
    Type("ab");
    Key(Qt::Key_B, Qt::ControlModifier);
    Type("c\r\rd");
    EXPECT_EQ(edit.Text(), "abc\n\nd");
    EXPECT_EQ(changes, 6);
    EXPECT_FALSE(StyleAt(1).Bold);
    EXPECT_TRUE(StyleAt(2).Bold && StyleAt(5).Bold);

    edit.SelectAll();
    edit.SelAttributes().SetSize(1);
    // The key for a smaller font has no effect at size 1.
    Key(Qt::Key_Comma, Qt::ControlModifier);
    EXPECT_EQ(edit.SelAttributes().Size(), 1);
    // "ab" isn't bold and the rest is, so the selection has no common value for bold, but it has
    // one for the size. Changing the size must leave the bold letters bold.
    EXPECT_FALSE(edit.SelAttributes().ConsistentAttributes().Has(caBold));
    EXPECT_TRUE(edit.SelAttributes().ConsistentAttributes().Has(caSize));
    EXPECT_TRUE(StyleAt(2).Bold);
}

TEST_F(RichEdit, ParagraphRules) {
    TPXParaAttributes& paragraph = edit.Paragraph();
    paragraph.SetLeftIndent(4);
    // A number needs room, so the indent of 4 is raised to 10.
    paragraph.SetNumbering(nbArabicNumbers);
    EXPECT_EQ(paragraph.LeftIndent(), 10);
    Type("a\r");
    EXPECT_EQ(paragraph.Numbering(), nbArabicNumbers);
    // Return in an empty numbered paragraph ends the list and takes back the indent, instead of
    // adding another number.
    Type("\r");
    EXPECT_EQ(paragraph.Numbering(), nbNone);
    EXPECT_EQ(paragraph.LeftIndent(), 0);
    // Setting the tab with index 5 creates those before it, which makes 6. Index 31 is past the
    // last possible one and is ignored, and a count of 99 is cut to 31.
    paragraph.SetTab(5, 50);
    paragraph.SetTab(31, 50);
    EXPECT_EQ(paragraph.TabCount(), 6);
    EXPECT_EQ(paragraph.Tab(5), 50);
    paragraph.SetTabCount(99);
    EXPECT_EQ(paragraph.TabCount(), 31);
    edit.SetBiDiMode(bdRightToLeft);
    // In an editor that reads from the right, left and right change places.
    paragraph.SetAlignment(paLeftJustify);
    EXPECT_EQ(paragraph.Alignment(), paRightJustify);
}

// Without a choice by the user, the first letter with a direction decides on which side a
// paragraph begins. The decision is made anew when the text is replaced, and it is written to the
// RTF, so that loading gives the same picture.
TEST_F(RichEdit, AParagraphBeginsWhereItsFirstLetterWants) {
    const auto place = [&] { return edit.GetCharPos(0).X; };
    Type("שלום");
    EXPECT_GT(place(), 250);
    EXPECT_EQ(edit.Paragraph().Alignment(), paRightJustify);
    const QString rtf = edit.RTFText();
    EXPECT_TRUE(rtf.contains("\\qr\\rtlpar")) << "for other programs";
    edit.SetRTFText(rtf);
    EXPECT_GT(place(), 250);
    // Typing replaces the selected Hebrew word, and the paragraph must go back to the left with
    // it.
    edit.SelectAll();
    Type("Hello");
    EXPECT_LT(place(), 20);
    EXPECT_EQ(edit.Paragraph().Alignment(), paLeftJustify);

    edit.SetText("שלום");
    // Centring says nothing about the direction, which therefore still follows the words.
    edit.Paragraph().SetAlignment(paCenter);
    EXPECT_TRUE(edit.RTFText().contains("\\rtlpar"));
    edit.SelectAll();
    Type("Hello.");
    EXPECT_FALSE(edit.RTFText().contains("\\rtlpar")) << "the full stop would be on the left";

    edit.SetText("سلام");
    EXPECT_GT(place(), 250);
    edit.Paragraph().SetAlignment(paLeftJustify); // the user's choice stays
    EXPECT_LT(place(), 100);
    // The choice must also survive saving and loading, although the words alone would put the
    // paragraph at the right.
    edit.SetRTFText(edit.RTFText());
    EXPECT_LT(place(), 100);
}

// The alignment moves a line but must not turn its order of reading. The Hebrew line has the
// indices 0 to 4 and ends at 5, the English one has 6 to 11 and ends at 12.
TEST_F(RichEdit, ALineIsReadInTheDirectionOfItsWordsInEveryAlignment) {
    for (const TPXParaAlignment alignment : {paLeftJustify, paRightJustify, paCenter, paJustify}) {
        edit.SetText("שלום.");
        edit.Paragraph().SetAlignment(alignment);
        edit.SetSelStart(5);
        Type("\rHello.");
        for (const char* when : {"typed", "saved and loaded"}) {
            // Read from the right, the end is to the left of the beginning.
            EXPECT_LT(edit.GetCharPos(5).X, edit.GetCharPos(0).X) << alignment << when;
            EXPECT_GT(edit.GetCharPos(11).X, edit.GetCharPos(6).X) << alignment << when;
            // The Hebrew line touches the left edge with its end only if it is aligned to the
            // left. In justified text it is a last line, which isn't stretched and so stays at the
            // right.
            EXPECT_EQ(edit.GetCharPos(5).X < 20, alignment == paLeftJustify) << alignment << when;
            EXPECT_EQ(edit.GetCharPos(12).X > 250, alignment == paRightJustify) << alignment << when;
            // The second pass checks the same places after a round trip through RTF.
            edit.SetRTFText(edit.RTFText());
        }
    }
}

TEST_F(RichEdit, TheCaretWaitsWhereTheNextLetterOfTheSameScriptGoes) {
    // The new paragraph is empty and has no direction of its own, so it takes that of the one
    // before, and the caret waits at the right.
    Type("שלום\r");
    EXPECT_GT(edit.GetCharPos(5).X, 250);
    // Digits and stops don't decide the direction. The paragraph stays one that is read from the
    // right, and its end at index 8 is left of its first digit.
    Type("12.\r");
    EXPECT_LT(edit.GetCharPos(8).X, edit.GetCharPos(5).X) << "the full stop is at the left";
    Type("Hello.");
    EXPECT_LT(edit.GetCharPos(9).X, 20);
    EXPECT_GT(edit.GetCharPos(14).X, edit.GetCharPos(10).X);
    // The first three paragraphs take 5 + 4 = 9 places. How many letters one undo step covers
    // doesn't matter this way; the loop stops when "Hello." is gone.
    while (edit.GetTextLengthEx() > 9)
        edit.Undo();
    EXPECT_GT(edit.GetCharPos(9).X, 250);
    Type("שלום");
    edit.SetSelection(9, 13, false);
    // Replacing by a call must turn the paragraph just as typing does.
    edit.SetSelText("Hello");
    EXPECT_LT(edit.GetCharPos(9).X, 20);
}

// The expected places are those in LibreOffice. Many programs say nothing about the direction of text that is
// read from the right, so that it is found by its words then.
TEST_F(RichEdit, AParagraphKeepsTheDirectionThatItsFileGives) {
    // A stated direction goes before the words, even if they disagree: "Hello." after \rtlpar is
    // read from the right. Only the last case states none, and there the Hebrew word decides,
    // against the \ql.
    const struct {
        const char *Words, *Text;
        bool IsAtTheRight, IsReadFromTheRight;
    } cases[] = {
        {"\\ltrpar\\ql", "שלום means hello.", false, false},
        {"\\ltrpar", "שלום.", false, false},
        {"\\ltrpar\\qr", "שלום means hello.", true, false},
        {"\\rtlpar\\qr", "שלום.", true, true},
        {"\\rtlpar\\ql", "שלום.", false, true},
        {"\\rtlpar", "Hello.", false, true},
        {"\\rtlpar\\qr", "Hello.", true, true},
        {"\\ql", "שלום.", true, true},
    };
    for (const auto& c : cases) {
        QString letters;
        for (const QChar letter : QString(c.Text))
            letters += QStringLiteral("\\u%1?").arg(letter.unicode());
        edit.SetRTFText(QStringLiteral("{\\rtf1\\pard%1 %2\\par}").arg(c.Words, letters));
        for (const char* when : {"loaded", "saved and loaded"}) {
            // The end and the second letter suffice for both questions: the larger X tells whether
            // the line reaches the right edge, and their order tells the direction.
            const int end = edit.GetCharPos(edit.GetTextLengthEx()).X, second = edit.GetCharPos(1).X;
            EXPECT_EQ(std::max(end, second) > 250, c.IsAtTheRight) << c.Words << c.Text << when;
            EXPECT_EQ(end < second, c.IsReadFromTheRight) << c.Words << c.Text << when;
            edit.SetRTFText(edit.RTFText());
        }
    }
}

// Of the four steps only the last two are kept, the cut and the adding of "c". Further presses of
// the key find nothing, so "a" and "b" stay.
TEST_F(RichEdit, UndoGoesBackToItsLimit) {
    edit.SetUndoLimit(2);
    for (const char* word : {"a", "b", "c"})
        edit.AddLine(word);
    edit.SelectAll();
    edit.CutToClipboard();
    EXPECT_EQ(edit.UndoName(), unCut);
    for (int i = 0; i < 4; ++i)
        Key(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(edit.Text(), "a\nb\n");
    EXPECT_FALSE(edit.CanUndo());
    // Brings back "c", after which the cut is the next step to redo.
    edit.Redo();
    EXPECT_EQ(edit.RedoName(), unCut);
    // Setting the whole text starts afresh: there is nothing to undo, and the text counts as
    // unmodified.
    edit.SetText("new");
    EXPECT_FALSE(edit.CanUndo() || edit.Modified());
}

TEST_F(RichEdit, ProtectedTextAndMaxLengthHold) {
    // The letters at 1 and 2 are protected. Typing between them, deleting the second from behind
    // and cutting a selection that includes them must all fail, and the cut must not take the
    // unprotected letters either.
    edit.SetRTFText(R"({\rtf1 a{\protect bc}d})");
    edit.SetSelStart(2);
    Type("x");
    edit.SetSelStart(3);
    Key(Qt::Key_Backspace);
    edit.SelectAll();
    edit.CutToClipboard();
    EXPECT_EQ(edit.Text(), "abcd");
    edit.SetMaxLength(7);
    edit.SetSelStart(4);
    // Four letters are there and seven are allowed, so three of the five are inserted, and the
    // next key does nothing.
    edit.SetSelRTFText("{\\b 12345}");
    Type("x");
    EXPECT_EQ(edit.Text(), "abcd123");
    EXPECT_EQ(edit.MaxLength(), 7);
}

// Typed by keys, and sent by an input method.
TEST_F(RichEdit, AMarkBecomesPartOfTheLetterBeforeIt) {
    const QString acute = QChar(0x0301);
    const struct {
        const char* Before;
        TCharRange Selection;
        QString Typed;
        int MaxLength;
        QString Expected;
    } cases[] = {
        {"cafe", {4, 4}, acute, 0, "café"},
        {"cafe", {4, 4}, acute, 4, "café"},
        {"cafes", {4, 5}, acute, 0, "café"},
        {"caf", {3, 3}, "e" + acute, 0, "café"},
        {"caf", {3, 3}, "e" + acute, 4, "café"},
        {R"({\protect cafe}s)", {4, 4}, acute, 0, "cafe" + acute + "s"},
    };
    for (const auto& c : cases)
        for (const bool isMethod : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << c.Expected.toStdString() << ' ' << c.MaxLength << ' ' << isMethod);
            // Lifts the limit of the case before, which could otherwise cut the text being loaded.
            // 0 means no limit.
            edit.SetMaxLength(0);
            edit.SetRTFText(QString(R"({\rtf1 %1})").arg(c.Before));
            const QString before = edit.Text();
            edit.SetMaxLength(c.MaxLength);
            edit.SetSelection(c.Selection.cpMin, c.Selection.cpMax, false);
            const auto type = [&](const QString& text) {
                // An input method delivers finished text without any key, and so takes another way
                // into the editor than a key press. Both ways must give the same result.
                QInputMethodEvent method;
                method.setCommitString(text);
                QKeyEvent key(QEvent::KeyPress, 0, Qt::NoModifier, text);
                isMethod ? QApplication::sendEvent(&edit, &method) : QApplication::sendEvent(&edit, &key);
            };
            type(c.Typed);
            EXPECT_EQ(edit.Text(), c.Expected);
            // The mark and the letter that it changed have to come back in one step.
            edit.Undo();
            EXPECT_EQ(edit.Text(), before);
            edit.Redo();
            EXPECT_EQ(edit.Text(), c.Expected);
        }
    edit.SetMaxLength(0);
    edit.SetText("e");
    edit.SetSelStart(1);
    // Bold is switched on at the caret, but the mark joins a letter that isn't bold and takes over
    // its format. Only the "b" after it is bold.
    Key(Qt::Key_B, Qt::ControlModifier);
    Type(acute + "b");
    EXPECT_EQ(edit.Text(), "éb");
    EXPECT_TRUE(!StyleAt(0).Bold && StyleAt(1).Bold);
}

// Five letters are inserted before the selection and one after it. The selection must move from 4
// to 9 with its word, and it must not grow by the "!" that is added at its end.
TEST_F(RichEdit, InsertingLeavesTheSelectionOnItsText) {
    edit.SetText("one two");
    edit.SetSelection(4, 7, false);
    edit.InsertFormattedText(0, "zero ", {fsItalic});
    edit.AddFormattedText("!", {fsBold});
    EXPECT_EQ(edit.SelText(), "two");
    EXPECT_EQ(edit.Text(), "zero one two!");
    // Comes last, because StyleAt changes the selection.
    EXPECT_TRUE(StyleAt(0).Italic && !StyleAt(5).Italic && StyleAt(12).Bold);
}

TEST_F(RichEdit, ReplacesOnlyWhatIsLookedFor) {
    // A single replacement happens only if the selection is the word looked for, in any case of
    // letters; otherwise nothing is replaced. Replacing all starts at the selection, includes it
    // if it matches, and doesn't go round past the end: from index 3 downwards the first "a" is
    // left alone. Replacements aren't searched again, or "a" by "aa" would never end.
    const struct {
        TCharRange Selection;
        const char *Find, *Replace;
        bool Down, All;
        const char* Expected;
    } cases[] = {
        {{0, 14}, "cat", "dog", true, false, "a cat category"},
        {{2, 5}, "category", "x", true, false, "a cat category"},
        {{2, 5}, "CAT", "dog", true, false, "a dog category"},
        {{14, 14}, "a", "aa", false, true, "aa caat caategory"},
        {{3, 3}, "a", "aa", true, true, "a caat caategory"},
        {{2, 5}, "cat", "", true, true, "a  egory"},
    };
    for (const auto& c : cases) {
        edit.SetText("a cat category");
        edit.SetSelection(c.Selection.cpMin, c.Selection.cpMax, false);
        TReplaceDialog& dialog = edit.ReplaceDialog(c.Find);
        dialog.SetReplaceText(c.Replace);
        dialog.SetDown(c.Down);
        dialog.OnReplace(c.All);
        EXPECT_EQ(edit.Text(), c.Expected);
        // However many places were replaced, one step takes them back.
        edit.Undo();
        EXPECT_EQ(edit.Text(), "a cat category");
    }
    int changes = 0;
    edit.OnChange = [&](auto&&...) { ++changes; };
    edit.ReplaceDialog("no such text").OnReplace(true);
    // A search without a result isn't reported as a change, while two replacements at once are
    // reported as one.
    EXPECT_EQ(changes, 0);
    edit.ReplaceDialog("cat").OnReplace(true);
    EXPECT_EQ(changes, 1);
    edit.SetText("a cat category");
    // The text has "cat" at 2 and at 6. Backwards from 8 the second isn't complete, so the first
    // is found. From 3 on there is only the one within "category", which is no whole word. A range
    // that ends at 4 cuts the first one off.
    EXPECT_EQ(edit.FindText("cat", 8, 99, {stBackward}), 2);
    EXPECT_EQ(edit.FindText("cat", 3, 99, {stWholeWord}), -1);
    EXPECT_EQ(edit.FindText("cat", 0, 4, {}), -1);
}

TEST_F(RichEdit, LinksAreClickedWherePressedAndReleased) {
    QStringList clicked;
    edit.OnURLClick = [&](TPXRichEdit&, const QString& url, TMouseButton) { clicked << url; };
    // The address is put between quotation marks in the RTF, so it can't contain any.
    EXPECT_THROW(edit.InsertLink("\"\""), EPXException);
    // Braces and backslashes control RTF. The address must come through saving and loading
    // unchanged, as the clicks below report it.
    edit.InsertLink("x://}\\b{", "first");
    Type(" and www.example.org, ");
    // Index 21 is the full stop after "example". A letter typed within a recognised link must
    // change its address too, and not just the words seen.
    edit.SetSelStart(21);
    Type("s");
    EXPECT_TRUE(edit.RTFText().contains("HYPERLINK \"http://www.examples.org\""));
    edit.SetRTFText(edit.RTFText());
    // The pairs are press and release: within the first link, from the first link to the second,
    // on plain words, and within the second link. Only the first and the last are clicks.
    for (const auto& [down, up] : {std::pair(1, 3), {1, 14}, {7, 7}, {14, 16}}) {
        edit.SetSelStart(0);
        Mouse(QEvent::MouseButtonPress, down);
        Mouse(QEvent::MouseButtonRelease, up);
    }
    EXPECT_EQ(clicked, (QStringList{"x://}\\b{", "www.examples.org"}));
}

TEST_F(RichEdit, TablesKeepTheirProperties) {
    TPXTableProperties table{3, 2, 70, 30, 2, clRed, taCenter, taAlignBottom, 5, clYellow, 10}, back;
    // The caret isn't in a table yet, so there are no properties to get. A table without columns
    // is refused.
    EXPECT_FALSE(edit.GetTableProperties(back));
    EXPECT_FALSE(edit.InsertTable({.ColCount = 0}));
    ASSERT_TRUE(edit.InsertTable(table));
    Type("a\tb");
    // The table grows from 2 to 4 rows after it has been filled, so the change has to keep the
    // cells.
    table.RowCount = 4;
    ASSERT_TRUE(edit.SetTableProperties(table));
    edit.SetRTFText(edit.RTFText());
    // Loading has moved the caret. Finding a word in a cell puts it back into the table, which
    // reading the properties requires.
    edit.FindText("b", 0, 99, {stSetSelection});
    ASSERT_TRUE(edit.GetTableProperties(back));
    EXPECT_TRUE(back == table);
}

// The text begins with the empty paragraph before the table, and after it each cell ends with a
// line break. "a" is therefore at 1, "b" at 3 and "f" at 11.
TEST_F(RichEdit, CellsAreTypedIntoAndCutAsABlock) {
    edit.SelAttributes().SetColor(clRed);
    ASSERT_TRUE(edit.InsertTable({.ColCount = 3, .RowCount = 1, .BackgroundColor = clYellow}));
    Key(Qt::Key_I, Qt::ControlModifier);
    // The table has only one row of three cells. The tab after "c" leaves the last cell and adds a
    // second row.
    Type("a\tb\tc\td\te\tf");
    ASSERT_EQ(edit.Text(), "\na\nb\nc\nd\ne\nf\n");
    // Formats chosen before the table and in its first cell hold across the cells. The yellow
    // belongs to the table and isn't a format of the letters.
    EXPECT_TRUE(StyleAt(1).Italic && StyleAt(1).BackColor == clWindow && StyleAt(11).Color == clRed);

    // A selection across cells means the block between its corners: "b", "c", "e" and "f". "d" at
    // 7 lies between the ends in the text, but outside the block.
    edit.SetSelection(3, 12, false);
    edit.SelAttributes().SetBold(true);
    EXPECT_TRUE(StyleAt(11).Bold && !StyleAt(7).Bold);
    // Set again, because StyleAt has moved the selection.
    edit.SetSelection(3, 12, false);
    edit.CutToClipboard();
    // Cutting empties the cells and leaves the table, so the breaks between the cells remain.
    EXPECT_EQ(edit.Text(), "\na\n\n\nd\n\n\n");
    EXPECT_EQ(QApplication::clipboard()->text(), "b\tc\ne\tf");
    edit.Clear();
    // The cut block of two by two cells comes back as a table of its own, with the colour of the
    // old one.
    edit.PasteFromClipboard();
    edit.SetSelStart(1);
    TPXTableProperties pasted;
    ASSERT_TRUE(edit.GetTableProperties(pasted));
    EXPECT_TRUE((pasted == TPXTableProperties{.BackgroundColor = clYellow}));
}

TEST_F(RichEdit, PastesFormatsAndOpensNoFiles) {
    edit.SetRTFText(EverySort);
    const QString whole = edit.RTFText();
    edit.SelectAll();
    edit.CutToClipboard();
    Key(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(edit.RTFText(), whole);

    const QString pipe = folder.filePath("pipe");
    // Opening a pipe for reading waits until someone writes to it. If pasting opened the linked
    // style sheet or the picture, the test would hang here.
    mkfifo(qPrintable(pipe), 0600);
    auto* data = new QMimeData;
    data->setHtml(
        QString("<head><link rel=stylesheet type=text/css "
                "href='%1'/></head><body><ol><li><b style='font-size:20px'>bold</b><img src='%1'></ol>")
            .arg(pipe));
    // The clipboard takes over the object, so it must not be deleted here, and the next content
    // needs a new one.
    QApplication::clipboard()->setMimeData(data);
    edit.Clear();
    edit.PasteFromClipboard();
    // Painting is forced as well, since a picture may be fetched only when it is to be shown.
    edit.grab();
    EXPECT_EQ(edit.Text(), "bold");
    // 20 pixels at 96 to the inch are 15 points.
    EXPECT_TRUE(StyleAt(0).Bold && StyleAt(0).Size == 15 * TwipsPerPoint);
    EXPECT_EQ(edit.Paragraph().Numbering(), nbArabicNumbers);

    data = new QMimeData;
    // The clipboard holds no plain text, so the words must be taken from the RTF, without its
    // bold.
    data->setData("text/rtf", "{\\rtf1 {\\b only} RTF}");
    QApplication::clipboard()->setMimeData(data);
    edit.Clear();
    edit.PasteAsPlainText();
    EXPECT_EQ(edit.Text(), "only RTF");
}

TEST_F(RichEdit, OfPagesThatTakeMinutesTheWordsArePasted) {
    QString rules, paragraphs;
    // Ten thousand rules for as many paragraphs make a hundred million comparisons if each rule is
    // tried on each paragraph.
    for (int i = 0; i < 10'000; ++i) {
        rules += QStringLiteral(".c%1 p {color: red} ").arg(i);
        paragraphs += QStringLiteral("<p class=c%1>a</p>").arg(i);
    }
    const QString row = "<tr><td>a</td></tr>", sheet = "<table>" + row.repeated(5000) + "</table>";
    const struct {
        QString Page;
        // Tells whether the page itself is to be pasted. A long but plain table still is; huge
        // spans, thousands of columns, deep nesting and a mass of style rules are not.
        bool IsQuick;
    } pages[] = {{sheet, true},
                 {"<table>" + QString("<tr><td colspan=20000 rowspan=20000>a</td></tr>").repeated(50), false},
                 {sheet + "<table><tr>" + QString("<td>a</td>").repeated(5000), false},
                 {QString("<div>").repeated(100'000), false},
                 {"<style>" + rules + "</style>" + paragraphs, false}};
    for (const auto& [page, isQuick] : pages) {
        auto* data = new QMimeData;
        data->setHtml(page);
        // Offered beside the page, as browsers do. It is what must appear when the page would take
        // too long.
        data->setText("words");
        QApplication::clipboard()->setMimeData(data);
        edit.Clear();
        edit.PasteFromClipboard();
        EXPECT_EQ(edit.Text() != "words", isQuick) << page.left(60).toStdString();
    }
}

TEST_F(RichEdit, PicturesAndFilesComeOutAgain) {
    const TPXBitmap picture(5, 4, clTeal);
    // Objects aren't allowed at first, so the picture is ignored.
    edit.InsertImage(picture, true);
    EXPECT_EQ(edit.Text(), "");
    edit.SetAllowObjects(true);
    // A file that doesn't exist and one without content must leave the text empty too.
    for (const char* name : {"/nowhere.png", "/dev/null"})
        edit.InsertImage(QString(name), true);
    EXPECT_EQ(edit.Text(), "");
    edit.InsertImage(picture, true);
    // Saving the selected picture must not take the way through the clipboard, as this would
    // destroy what the user has copied.
    QApplication::clipboard()->setText("mine");
    TPXBitmap saved;
    // The picture is selected right after it has been inserted, so it can be saved without a
    // further step.
    EXPECT_EQ(edit.SelectionType(), TPXSelectionTypes{slObject});
    ASSERT_TRUE(edit.SaveSelectedImage(saved));
    EXPECT_EQ(ImageOfBitmap(saved), ImageOfBitmap(picture));
    EXPECT_EQ(QApplication::clipboard()->text(), "mine");

    edit.InsertObjectFromFile(Write("notes.bin", "content"), true);
    // Reads the RTF again and unpacks the object. It is the first run of the first block, because
    // it replaced the picture that was still selected.
    const auto file = UnpackFile(*ReadRTF(RTFBytes(edit.RTFText()), {}).Blocks.at(0).Runs.at(0).Object);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->Name + file->Content, "notes.bincontent");
    EXPECT_THROW(edit.InsertObject("Sheet", false), EOleError);
}

// Neither a damaged file nor a folder that doesn't exist may cost the user his text, its name or
// the mark that it is unsaved. Saving afterwards must still go to the good file.
TEST_F(RichEdit, AFailedFileLeavesTextAndName) {
    const QString good = Write("good.txt", "Grüße 中文\n");
    ASSERT_TRUE(edit.OpenFromFile(good));
    Type("x");
    EXPECT_FALSE(edit.OpenFromFile(Write("cut.rtf", EverySort.left(300).toLatin1())));
    EXPECT_FALSE(edit.OpenFromFile(Write("cut.doc", EverySort.left(300).toLatin1())));
    EXPECT_FALSE(edit.SaveToFile(folder.filePath("none/a.rtf")));
    EXPECT_EQ(edit.Filename(), good);
    EXPECT_TRUE(edit.Modified());
    ASSERT_TRUE(edit.SaveToFile());
    ASSERT_TRUE(edit.OpenFromFile(good));
    // The caret was at the start after opening, so the typed letter comes first.
    EXPECT_EQ(edit.Text(), "xGrüße 中文\n");
}

TEST_F(RichEdit, WhatOthersWriteIntoItsFileIsNotReplacedUnasked) {
    const QString name = Write("diary.txt", "Monday\n");
    ASSERT_TRUE(edit.OpenFromFile(name));
    Type("My ");
    // Answers the file dialog for as long as it lives, and counts how often one has appeared.
    const hand::TInDialog<QFileDialog> user([](QFileDialog&) {}); // cancelled
    // Nobody else has touched the file since it was opened, so it is saved without a question.
    EXPECT_TRUE(edit.SaveToFile());
    EXPECT_EQ(user.Count, 0);
    // Stands for another program that writes to the file while the editor has it open.
    Write("diary.txt", "My Monday\nTuesday\n");
    Type("own ");
    // The user is asked now. He cancels, so nothing is saved and the text remains modified; what
    // the other program wrote is still there when the file is opened again.
    EXPECT_FALSE(edit.SaveToFile());
    EXPECT_EQ(user.Count, 1);
    EXPECT_TRUE(edit.Modified());
    ASSERT_TRUE(edit.OpenFromFile(name));
    EXPECT_EQ(edit.Text(), "My Monday\nTuesday\n");
}

TEST_F(RichEdit, FormatsDoNotVanishInATextFileUnasked) {
    QString proposed;
    const hand::TInDialog<QFileDialog> user(
        // The dialog is then cancelled.
        [&](QFileDialog& dialog) { proposed = dialog.selectedFiles().value(0); });
    for (const char* file : {"diary.txt", "diary.md", "diary"}) {
        SCOPED_TRACE(file);
        // The counter runs on over the three names, so each pass compares with its value at the
        // start.
        const int asked = user.Count;
        const QString name = Write(file, "See www.example.com\n\n\ttoday\n");
        ASSERT_TRUE(edit.OpenFromFile(name));
        // Addresses are shown as links, but the editor does that by itself, so they must not count
        // as formats that a text file would lose.
        Type("I: a@b.org \r");
        EXPECT_TRUE(edit.SaveToFile());
        EXPECT_EQ(user.Count, asked) << "typing makes no formats";
        EXPECT_EQ(ReadFile(name), "I: a@b.org \nSee www.example.com\n\n\ttoday\n");

        edit.SetSelection(0, 2, false);
        edit.SelAttributes().SetBold(true);
        // Bold can't be kept in any of these files. The editor proposes the same name with the
        // ending for RTF, and the user's refusal leaves the text unsaved.
        EXPECT_FALSE(edit.SaveToFile());
        EXPECT_EQ(user.Count, asked + 1);
        EXPECT_EQ(proposed, folder.filePath("diary.rtf"));
        EXPECT_TRUE(edit.Modified());
        edit.SelAttributes().SetBold(false);
        edit.Paragraph().SetAlignment(paRightJustify);
        // Bold is gone again, but the alignment is a format too, so a plain file is still not
        // enough.
        EXPECT_TRUE(edit.NeedsFilename());

        // After the user has once chosen to save plain text, he isn't asked again.
        ASSERT_TRUE(edit.SaveToFile(name));
        Type("x");
        EXPECT_TRUE(edit.SaveToFile());
        EXPECT_EQ(user.Count, asked + 1);
        // Plain words must have been written, not RTF under the name of a text file.
        EXPECT_FALSE(ReadFile(name).contains("rtf"));
    }
}

TEST_F(RichEdit, MeasuresInItsOwnPixels) {
    edit.SetText("short\nthe longest line\nend");
    const int width = edit.TextWidth(), height = edit.TextHeight(width);
    // The measured width must be enough for the longest line. If it were too small, this line
    // would wrap and the text would be higher than without any limit, for which 0 stands.
    EXPECT_EQ(height, edit.TextHeight(0));
    edit.SetZoom(200);
    // The width may be off by one pixel through rounding; the height must double exactly, as no
    // line may wrap differently.
    EXPECT_NEAR(edit.TextWidth(), 2 * width, 1);
    EXPECT_EQ(edit.TextHeight(2 * width), 2 * height);
}

TEST_F(RichEdit, PrintsEveryLineOnce) {
    // Catches what is printed, and so has to exist before Print is called.
    const TPrintedPages pages;
    for (int line = 0; line < 100; ++line)
        edit.AddLine(QString("line%1.").arg(line));
    edit.Print("Lines");
    const QString text = pages.Text();
    // Each page ends with a form feed, so there are two pages. No line may be missing or repeated
    // where the first page ends.
    EXPECT_EQ(text.count(u'\f'), 2);
    EXPECT_EQ(text.count("line"), 100);
}

TEST_F(RichEdit, WordsOfAPrintedFileAreCopiedAsTheyWereWritten) {
    const TPrintedPages pages;
    // Letters that fonts join into one sign, a script whose signs change their order, and a
    // character made of two code units. Copied from the printed file, they must give the written
    // text and not the drawn signs.
    const QString words = "Office हिन्दी 😀";
    for (int line = 0; line < 100; ++line)
        edit.AddLine(line % 99 == 0 ? words : QString("line"));
    edit.Print("Words");
    EXPECT_EQ(pages.Text().count(words), 2);
}

TEST_F(RichEdit, ScreenReadersKnowItsText) {
    edit.SetText("cats");
    // Asks for the editor in the way a screen reader does.
    QAccessibleInterface* reader = QAccessible::queryAccessibleInterface(&edit);
    ASSERT_TRUE(reader && reader->textInterface());
    EXPECT_TRUE(reader->state().editable && reader->state().multiLine);
    // The reader's view must follow what is typed. The caret was at the start, so it is at 4 now.
    Type("two ");
    EXPECT_EQ(reader->textInterface()->text(0, 8), "two cats");
    EXPECT_EQ(reader->textInterface()->cursorPosition(), 4);
}

TEST_F(RichEdit, ScreenMagnifiersFindEachLetter) {
    edit.SetText("two short lines\nof words");
    edit.SetZoom(250);
    // Index 20 is the "o" of "words" in the second line. Its red background makes the place
    // visible in the picture, so what is told can be compared with what is seen.
    edit.SetSelection(20, 21, false);
    edit.SelAttributes().SetBackColor(clRed);
    // The selection would cover the red with its own colour.
    edit.SetSelection(0, 0, false);
    QAccessibleTextInterface& text = *QAccessible::queryAccessibleInterface(&edit)->textInterface();
    const QRect letter = text.characterRect(20);
    // The letter's rectangle is told in places on the screen, so the one found in the picture has
    // to be moved by the editor's place.
    const QRect seen = BoxOfColor(edit.grab().toImage(), Qt::red).translated(edit.mapToGlobal(QPoint()));
    ASSERT_GT(seen.width(), 10);
    for (const auto& [told, is] :
         {std::pair(letter.topLeft(), seen.topLeft()), std::pair(letter.bottomRight(), seen.bottomRight())})
        EXPECT_LE((told - is).manhattanLength(), 6);
    EXPECT_EQ(text.offsetAtPoint(letter.center()), 20);
    // Far below the text there is no letter, and the nearest one must not be given instead.
    EXPECT_EQ(text.offsetAtPoint(letter.center() + QPoint(0, 1000)), -1);

    // The field inside the editor is neither a window nor a second text.
    const QAccessibleInterface& program = *QAccessible::queryAccessibleInterface(qApp);
    for (int i = 0; i < program.childCount(); ++i)
        EXPECT_TRUE(program.child(i)->isValid());
    for (QWidget* field : QApplication::allWidgets())
        if (field->graphicsProxyWidget()) {
            EXPECT_FALSE(QAccessible::queryAccessibleInterface(field)->isValid());
        }
}

TEST_F(RichEdit, IsDarkOnADarkDesktopButNotOnPaper) {
    // Full blocks of a large size fill their whole place, so a pixel within a letter has the pure
    // colour of the text.
    edit.DefAttributes().SetSize(30);
    edit.SetText("███");
    const auto shown = [&](int index) {
        const TPoint place = edit.GetCharPos(index);
        return edit.grab().toImage().pixelColor(place.X + 10, place.Y + 25);
    };
    // Paints to white paper, which must show black letters even while the screen has light ones.
    const auto printed = [&] {
        TPXBitmap paper(200, 100, clWhite);
        edit.PaintTo(paper, {0, 0, 200, 100}, pxhLeft, pxvTop, true, false, 1, 1, true);
        return paper.Pixels(10, 25);
    };
    EXPECT_EQ(shown(0), Qt::black);
    // Makes the text light and the background dark, as a dark desktop does.
    QPalette dark(QColor(49, 50, 51));
    dark.setColor(QPalette::Base, QColor(20, 22, 24));
    edit.setPalette(dark);
    EXPECT_EQ(shown(0), dark.color(QPalette::Text));
    // This pixel is near the lower right corner, away from the letters, and shows the background.
    EXPECT_EQ(edit.grab().toImage().pixelColor(280, 180), QColor(20, 22, 24));
    EXPECT_EQ(printed(), TRGB{});
    edit.SetColor(clWhite); // a colour that the program has set stays
    EXPECT_EQ(shown(0), Qt::black);
}

TEST_F(RichEdit, OnlyALetterThatIsAPictureIsPrintedAsOne) {
    // Makes the font available for as long as it lives, so it must outlast the printing.
    const TPictureFont installed;
    const TPrintedPages pages;
    edit.DefAttributes().SetName("Picture Letters");
    // Only the last line is a picture letter. The others must still be found as text in the
    // printed file, while the red of the picture must appear on the second page.
    for (int line = 0; line < 100; ++line)
        edit.AddLine(line == 99 ? QString(TPictureFont::Letter) : QString("line%1.").arg(line));
    edit.Print("Lines");
    const QStringList texts = pages.Text().split(u'\f');
    // Two pages give three parts, since a form feed also follows the last page.
    ASSERT_EQ(texts.size(), 3);
    EXPECT_TRUE(texts[0].contains("line0."));
    EXPECT_TRUE(texts[1].contains("line98."));
    EXPECT_FALSE(BoxOfColor(pages.Pages()[1], Qt::red).isNull());
}

TEST_F(RichEdit, OpensTheWordsOfAPDF) {
    // The ending in capitals must be recognised too.
    const QString name = folder.filePath("letter.PDF");
    {
        // The painter is destroyed before the writer, and both before the file is opened below.
        // Only then is the PDF complete.
        QPdfWriter writer(name);
        QPainter painter(&writer);
        painter.drawText(500, 500, "Grüße");
        writer.newPage();
        painter.drawText(500, 500, "Ende");
    }
    // The beginning of a PDF alone doesn't make one.
    EXPECT_FALSE(edit.OpenFromFile(Write("none.pdf", "%PDF-1.4 nothing")));
    ASSERT_TRUE(edit.OpenFromFile(name));
    // The words of the two pages become two lines.
    EXPECT_EQ(edit.Text(), "Grüße\nEnde");

    // The words don't replace the PDF unless the user chooses that.
    const hand::TInDialog<QFileDialog> user([](QFileDialog&) {}); // cancelled
    EXPECT_FALSE(edit.SaveToFile());
    EXPECT_EQ(user.Count, 1);
    EXPECT_EQ(edit.Filename(), name);
    // Under a name for text nothing is lost, so saving needs no further question.
    edit.SetFilename(folder.filePath("words.txt"));
    EXPECT_TRUE(edit.SaveToFile());
    EXPECT_EQ(user.Count, 1);
}

TEST_F(RichEdit, SpellingMarksAreNoPartOfTheText) {
    edit.SetText("right wrnog");
    // The RTF and the picture are taken before the marks are switched on, to compare with.
    const QString rtf = edit.RTFText();
    const QImage plain = edit.grab().toImage();
    edit.SetSpellChecking(true);
    ASSERT_TRUE(edit.SpellChecking());
    // The picture must differ because the wrong word is marked. The stored text, the mark for
    // changes and the undo steps must not.
    EXPECT_NE(edit.grab().toImage(), plain);
    EXPECT_EQ(edit.RTFText(), rtf);
    EXPECT_FALSE(edit.Modified() || edit.CanUndo());
}

TEST_F(RichEdit, OnlyALinkChangesWhenTheUserTakesTheBlackThatIsOffered) {
    edit.SetText("www.example.org and words");
    // Accepts the colour dialog as it appears, without choosing another colour.
    const hand::TInDialog<> user([](QDialog& dialog) { dialog.accept(); });
    // The first 15 letters are the link. There the black is a change and is stored as such. Plain
    // words already look black, so they keep the colour of the desktop's text and can still follow
    // it.
    for (const auto& [from, to, color] : {std::tuple(0, 15, clBlack), std::tuple(20, 25, clWindowText)}) {
        edit.SetSelection(from, to, false);
        EXPECT_TRUE(edit.PromptForColor(0, 0));
        EXPECT_EQ(StyleAt(from).Color, color) << from;
    }
}
