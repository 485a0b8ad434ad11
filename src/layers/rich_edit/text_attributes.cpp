/*
 * Turns reads and writes of single attributes into work on the document's formats. The letter
 * setters end in one Change(), which hands the style of each piece of text to a callback, so a
 * write to one field leaves the other differences in a mixed selection alone. The paragraph
 * setters do the same block by block. Scope() picks the letters for a selection or a word, while
 * the default text stands for the whole document. Points become twips on the way in, and the
 * getters divide them again.
 */
#include "layers/rich_edit/text_attributes.h"

#include <QTextBlock>

#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/text_area.h"
#include "layers/rich_edit/text_ranges.h"
#include "layers/rich_text/rich_text.h"

namespace pixolan {

namespace {

constexpr int LongestPoints = LongestTwips / TwipsPerPoint;
constexpr int LeastListIndent = 10 * TwipsPerPoint;

// Clamps before it multiplies, so that a huge number of points can't overflow and the result stays
// within LongestTwips on either side of zero.
int TwipsOf(int points) {
    return std::clamp(points, -LongestPoints, LongestPoints) * TwipsPerPoint;
}

// Calls `visit` with each attribute and the fields that it stands for.
template <typename Visitor>
void ForEachAttribute(Visitor visit) {
    using S = TPXCharStyle;
    visit(caBold, &S::Bold);
    // Weight and boldness share one field, so either both are consistent or neither is.
    visit(caWeight, &S::Bold);
    visit(caColor, &S::Color);
    visit(caFace, &S::Name);
    visit(caItalic, &S::Italic);
    visit(caSize, &S::Size);
    visit(caStrikeOut, &S::StrikeOut);
    visit(caUnderline, &S::Underline);
    visit(caProtected, &S::Protected);
    visit(caOffset, &S::Offset);
    visit(caHidden, &S::Hidden);
    visit(caCharset, &S::Charset);
    visit(caLink, &S::Link);
    visit(caBackColor, &S::BackColor);
    visit(caDisabled, &S::Disabled);
    // caRevAuthor isn't visited, so a comparison doesn't exclude it and an assignment copies
    // nothing for it.
    visit(caSubscript, &S::Subscript);
}

}

// Letters

QTextCursor TPXTextAttributes::Scope() const {
    QTextCursor cursor = fRichEdit.Selection();
    if (fType != atWord || cursor.hasSelection())
        return cursor;
    // Selects in a copy, because there may be no word at the cursor, as in an empty paragraph. The
    // bare cursor is then the result.
    QTextCursor word = cursor;
    word.select(QTextCursor::WordUnderCursor);
    return word.hasSelection() ? word : cursor;
}

TPXCharStyle TPXTextAttributes::Read() const {
    const QTextCursor scope = Scope();
    // A cursor's charFormat() describes the letter before its position, which for a selection is
    // its last letter or one outside it. FormatAt() gives the first selected letter.
    const QTextCharFormat format =
        scope.hasSelection() ? FormatAt(fRichEdit.Document(), scope.selectionStart()) : scope.charFormat();
    // A format without a size counts as no format of its own and reads as the default style.
    return fType == atDefaultText || !format.hasProperty(pxtpSize) ? fRichEdit.fText->DefaultStyle()
                                                                   : CharStyleOf(format);
}

void TPXTextAttributes::Change(const std::function<void(TPXCharStyle&)>& change) {
    QTextDocument& document = fRichEdit.Document();
    // Must be read before SetDefaultStyle(), because `old` tells below which pieces still follow
    // the old default.
    const TPXCharStyle old = Read();
    TPXCharStyle style = old;
    change(style);
    if (fType == atDefaultText) {
        // Text without a format of its own changes, too.
        fRichEdit.fText->SetDefaultStyle(style);
        if (fRichEdit.GetTextLengthEx() == 0 && !fRichEdit.CanUndo() && !fRichEdit.Modified())
            return fRichEdit.Clear();
        fRichEdit.Edit(unUnknown, [&](QTextCursor&) {
            // A piece must match the old default in full. If that goes from plain 10 to plain 12,
            // a plain 10 piece becomes 12, but a bold 10 piece keeps its size.
            RestyleRange(document, 0, fRichEdit.GetTextLengthEx(),
                         [&](TPXCharStyle& own) { own = own == old ? style : own; });
        });
        return;
    }
    const QTextCursor scope = Scope();
    // A length of 1 is an empty paragraph, which has just its mark. It has no pieces, but
    // RestyleRange() still changes the paragraph's own letter format. A bare cursor among letters
    // leaves the document as it is.
    if (scope.hasSelection() || scope.block().length() == 1)
        fRichEdit.Edit(unUnknown, [&](QTextCursor&) {
            // Passes on `change` and not `style`, which would give all pieces the attributes of
            // the first one. The callback therefore runs many times and must not count its calls.
            for (const TCharRange& range : RangesOf(scope))
                RestyleRange(document, range.cpMin, range.cpMax, change);
        });
    // Prepares the format of the next typed letter. When atWord has found a word, the scope has a
    // selection and this is skipped.
    if (!scope.hasSelection())
        fRichEdit.fArea->setCurrentCharFormat(ToFormat(style));
    fRichEdit.UpdateAutoToolbar();
}

TPXConsistentAttributes TPXTextAttributes::ConsistentAttributes() const {
    if (fType == atDefaultText)
        return {};
    // caRevAuthor is 16, so this is (2 << 16) - 1 = 131071, with bits 0 to 16 set. The loop then
    // takes out what differs from the first letter; without a selection, nothing is taken out.
    auto consistent = TPXConsistentAttributes::FromBits((2 << caRevAuthor) - 1);
    const TPXCharStyle first = Read();
    for (const TPXTextPiece& piece : PiecesOf(Scope())) {
        const TPXCharStyle style = CharStyleOf(piece.Format);
        ForEachAttribute([&](TPXConsistentAttribute attribute, auto field) {
            if (style.*field != first.*field)
                consistent.Exclude(attribute);
        });
    }
    return consistent;
}

void TPXTextAttributes::Assign(const TFont& font) {
    Change([&](TPXCharStyle& style) { style.SetFont(font); });
}

void TPXTextAttributes::Assign(const TPXTextAttributes& source) {
    // Both are read before the change, since `source` may describe the very text that is about to
    // change.
    const TPXCharStyle wanted = source.Read();
    const TPXConsistentAttributes consistent = source.ConsistentAttributes();
    Change([&](TPXCharStyle& style) {
        // The default text reports nothing as consistent, so its style is copied whole and the
        // steps below keep it.
        if (source.fType == atDefaultText)
            style = wanted;
        ForEachAttribute([&](TPXConsistentAttribute attribute, auto field) {
            if (consistent.Has(attribute))
                style.*field = wanted.*field;
        });
        // The underline color and the address have no attribute of their own, so they follow
        // caUnderline and caLink.
        style.UnderlineColor = consistent.Has(caUnderline) ? wanted.UnderlineColor : style.UnderlineColor;
        style.URL = consistent.Has(caLink) ? wanted.URL : style.URL;
    });
}

void TPXTextAttributes::AssignTo(TFont& font) const {
    font = Read().Font();
}

void TPXTextAttributes::SetName(const QString& name) {
    Write(&TPXCharStyle::Name, name.left(31));
}

void TPXTextAttributes::SetSize(int points) {
    // TwipsOf() clamps first, so abs() can't meet the least int, which has no positive
    // counterpart. A size of 0 becomes one point.
    Write(&TPXCharStyle::Size, std::max(std::abs(TwipsOf(points)), TwipsPerPoint));
}

int TPXTextAttributes::Height() const {
    // Adding half the divisor rounds to the nearest pixel: 10 points give 996 / 72 = 13.
    return (Size() * 96 + 36) / 72;
}

void TPXTextAttributes::SetHeight(int pixels) {
    // The reverse, also rounded: 13 pixels give 984 / 96 = 10. The product needs 64 bits for large
    // heights.
    SetSize(int((std::abs(int64_t(pixels)) * 72 + 48) / 96));
}

void TPXTextAttributes::SetColor(TColor color) {
    Write(&TPXCharStyle::Color,
          color == clWindowText || color == clDefault ? clWindowText : ColorToRGB(color));
}

void TPXTextAttributes::SetBackColor(TColor color) {
    Write(&TPXCharStyle::BackColor,
          color == clWindow || color == clDefault || color == clNone ? clWindow : ColorToRGB(color));
}

void TPXTextAttributes::SetStyle(TFontStyles styles) {
    Change([&](TPXCharStyle& style) { style.SetStyles(styles); });
}

void TPXTextAttributes::SetUnderline(bool on) {
    // Keeps an underline type that ranks above utSolid and raises utNone to it, so this depends on
    // the order of the enum.
    Change([&](TPXCharStyle& style) { style.Underline = on ? std::max(style.Underline, utSolid) : utNone; });
}

void TPXTextAttributes::SetUnderlineType(TPXUnderlineType type) {
    Write(&TPXCharStyle::Underline, type);
}

void TPXTextAttributes::SetUnderlineColor(TPXUnderlineColor color) {
    Write(&TPXCharStyle::UnderlineColor, color);
}

void TPXTextAttributes::SetOffset(int points) {
    Write(&TPXCharStyle::Offset, TwipsOf(points));
}

void TPXTextAttributes::SetLink(bool on) {
    Write(&TPXCharStyle::Link, on);
}

// Paragraphs

TPXParaStyle TPXParaAttributes::Read() const {
    return ParaStyleOf(fRichEdit.Document().findBlock(fRichEdit.SelStart()));
}

TPXParaAlignment TPXParaAttributes::Alignment() const {
    return SeenAlignmentOf(fRichEdit.Document().findBlock(fRichEdit.SelStart()));
}

void TPXParaAttributes::Change(const std::function<void(TPXParaStyle&)>& change) {
    // For a bare cursor at 10 the limit is max(9, 10) = 10, so a paragraph that begins there is
    // still included.
    fRichEdit.Edit(unUnknown, [&](QTextCursor& cursor) {
        // A selection that ends behind a paragraph mark doesn't touch the next paragraph.
        for (const TCharRange& range : RangesOf(cursor))
            for (QTextBlock block = cursor.document()->findBlock(range.cpMin);
                 block.isValid() && block.position() <= std::max(range.cpMax - 1, range.cpMin);
                 block = block.next()) {
                const TPXParaStyle old = ParaStyleOf(block);
                TPXParaStyle style = old;
                change(style);
                // Paragraphs that already have the wanted style are not written again.
                if (style != old)
                    QTextCursor(block).setBlockFormat(ToFormat(style));
            }
    });
}

void TPXParaAttributes::Assign(const TPXParaAttributes& source) {
    Change([wanted = source.Read()](TPXParaStyle& style) { style = wanted; });
}

void TPXParaAttributes::SetAlignment(TPXParaAlignment alignment) {
    // The comparison relies on left and right coming before the other alignments in the enum.
    if (fRichEdit.BiDiMode() == bdRightToLeft && alignment <= paRightJustify)
        alignment = alignment == paLeftJustify ? paRightJustify : paLeftJustify;
    if (alignment == paJustify)
        fRichEdit.SetAdvancedTypography(true);
    // The field is an optional, and Write() deduces one type from both arguments, so the value
    // must be wrapped.
    Write(&TPXParaStyle::Alignment, std::optional(alignment));
}

void TPXParaAttributes::WriteLength(int TPXParaStyle::*field, int points) {
    Write(field, TwipsOf(points));
}

void TPXParaAttributes::SetNumbering(TPXNumbering numbering) {
    Change([&](TPXParaStyle& style) {
        // Works per paragraph: an indent of 25 points stays, and one of 4 becomes 10.
        style.LeftIndent = numbering == nbNone ? 0 : std::max(style.LeftIndent, LeastListIndent);
        style.Numbering = numbering;
    });
}

void TPXParaAttributes::SetNumberingStart(int start) {
    Write(&TPXParaStyle::NumberingStart, std::clamp(start, 0, 65535));
}

void TPXParaAttributes::SetHeadingStyle(TPXHeadingStyle style) {
    Write(&TPXParaStyle::HeadingStyle, std::clamp(style, 0, 9));
}

void TPXParaAttributes::SetTabCount(int count) {
    Change([&](TPXParaStyle& style) { style.Tabs.resize(size_t(std::clamp(count, 0, MostTabs))); });
}

TPXTabStop TPXParaAttributes::TabStop(int index) const {
    const std::vector<TPXTabStop> stops = Read().Tabs;
    // The cast turns a negative index into a huge number, so one comparison rejects both ends.
    return size_t(index) < stops.size() ? stops[index] : TPXTabStop{};
}

void TPXParaAttributes::ChangeTab(int index, const std::function<void(TPXTabStop&)>& change) {
    // Must come before the resize, where a negative index would ask for an enormous list.
    if (index < 0 || index >= MostTabs)
        return;
    // Starts from the stops of the first paragraph and writes the whole list back, so all touched
    // paragraphs end up with the same stops.
    std::vector<TPXTabStop> stops = Read().Tabs;
    // With one stop and index 3, the list grows to 4, and stops 1 and 2 get default values.
    stops.resize(std::max(stops.size(), size_t(index) + 1));
    change(stops[index]);
    if (stops[index].Alignment != tbOrdinary || stops[index].Leader != tlNone)
        fRichEdit.SetAdvancedTypography(true);
    Write(&TPXParaStyle::Tabs, stops);
}

void TPXParaAttributes::SetTab(int index, int points) {
    ChangeTab(index, [&](TPXTabStop& stop) { stop.Position = TwipsOf(points); });
}

void TPXParaAttributes::SetTabAlignment(int index, TPXTabAlignment alignment) {
    ChangeTab(index, [&](TPXTabStop& stop) { stop.Alignment = alignment; });
}

void TPXParaAttributes::SetTabLeader(int index, TPXTabLeader leader) {
    ChangeTab(index, [&](TPXTabStop& stop) { stop.Leader = leader; });
}

}
