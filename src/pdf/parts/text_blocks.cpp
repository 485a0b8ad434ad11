#include "pdf/parts/text_blocks.h"

#include <cmath>
#include <tuple>
#include <utility>

#include "pdf/parts/content_state.h"
#include "pdf/parts/shown_letters.h"

namespace pixolan {

namespace {

// On a page with more blocks, each letter is a block of its own. Its texts are then taken as a whole, as each
// block takes a moment to examine.
constexpr size_t MostBlocks = 500;

QByteArray Concatenation(const QTransform& matrix, int decimals) {
    return '\n' + ToOperands(matrix, decimals) + "cm\n";
}

QByteArray TextFrom(const QTransform& line, int decimals) {
    return "BT\n" + ToOperands(line, decimals) + "Tm\n";
}

bool HaveOneLook(const TPdfTextStyle& a, const TPdfTextStyle& b) {
    return std::tie(a.FontName, a.Size, a.Color) == std::tie(b.FontName, b.Size, b.Color);
}

// Whether letters of this size at `place` continue the text that ends with `last`. Many programs place each
// letter by itself. Others begin again after a pair of letters that are moved together, such as "To". Some
// show a text again, slightly shifted, to make it bold.
bool GoesOn(const TShownLetters& last, const QTransform& place, double size, bool isNewText) {
    const QTransform step = place * last.Baseline.inverted();
    // Justified lines are stretched at their blanks, and letters may be spaced out. A wider gap leads to the
    // next cell of a table. Browsers begin a new text for each cell, which may end with a blank. They also do
    // so within a line, without a gap, for words in another direction and for blanks of another font.
    const bool isBehindBlank = isNewText ? last.AreBlank : last.EndWithBlank;
    const double widest = isBehindBlank ? 2 : isNewText ? 0.1 : 0.6;
    const double nearest = isNewText ? last.End - 0.1 * size : std::min(last.End, 0.0) - 1.2 * size;
    return step.dx() > nearest && step.dx() < last.End + widest * size && std::abs(step.dy()) < 0.5 * size &&
           std::abs(step.m22() - 1) < 0.01;
}

// Returns operators with the same effect on the following text, but without the text of this one.
QByteArray WithoutText(const TPdfOperation& operation) {
    TPdfContentState set;
    set.Take(operation);
    return IsOneOf(operation.Operator, {"'", "\""}) ? set.TextCalls.values().join() + "T*\n" : "";
}

}

TPdfTextBlocks::TPdfTextBlocks(IPdfStructure& document, int page) : fContent(document.Content(page, {})) {
    Read(document, page, true);
    if (fBlocks.size() > MostBlocks) {
        fBlocks.clear();
        Read(document, page, false);
    }
}

void TPdfTextBlocks::Read(IPdfStructure& document, int page, bool cutsTexts) {
    TPdfContentReader reader(document, page);
    std::optional<TPdfTextBlock> block, next; // `next` would begin where the text can be cut
    bool shown = false, visible = false, moved = false, clips = false;
    TShownLetters last;
    int marks = 0; // open marks, which may spell out or hide their contents
    const auto begin = [&](size_t at) {
        const TPdfContentState& state = reader.State();
        return TPdfTextBlock{.First = at, .ToUser = state.ToUser, .Alone = state.TextCalls.values().join()};
    };
    const auto end = [&](size_t index) {
        block->Last = index;
        block->Clips = clips;
        block->Alone = Concatenation(block->ToUser, 5) + block->Alone + AsWholeText(*block, 5);
        // Invisible text, as recognised in a scan, can be searched, but changes to it wouldn't be visible.
        if (shown && visible && block->ToUser.isInvertible())
            fBlocks.push_back(*block);
        block.reset();
        shown = false;
    };
    for (size_t i = 0; i < fContent.Operations.size(); ++i) {
        const TPdfOperation& operation = fContent.Operations[i];
        const QByteArray& name = operation.Operator;
        const QByteArray following =
            i + 1 < fContent.Operations.size() ? fContent.Operations[i + 1].Operator : QByteArray();
        if (cutsTexts && block && shown && !next && marks == 0 && !clips) {
            next = begin(i);
            next->CutBefore = reader.State().Line;
        }
        reader.Take(operation);
        const TPdfContentState& state = reader.State();
        if (name == "BT" && block) {
            next = begin(i);
        } else if (name == "BT") {
            block = begin(i);
            next.reset();
            shown = clips = false;
            marks = 0;
        } else if (name == "ET" && block) {
            // The next text may continue this one, if the font says where this one ends.
            if (!next || following != "BT" || reader.FontLetters().Widths.isEmpty())
                end(i);
        } else if (const auto style =
                       name == "Do" && !block ? document.TextFormStyle(page, operation.Name) : std::nullopt) {
            block = begin(i);
            shown = visible = true;
            block->Style = *style;
            block->Style.Baseline *= state.ToUser;
            end(i);
        }
        if (!block)
            continue;
        if (IsOneOf(name, {"BMC", "BDC"}))
            ++marks;
        else if (name == "EMC" && marks > 0)
            --marks;
        moved = moved || IsOneOf(name, {"BT", "Td", "TD", "Tm", "T*", "'", "\""});
        if (!ShowsText(operation))
            continue;
        if (shown && visible && state.Font.startsWith(IPdfStructure::UnseenFont))
            continue; // this text only says what the letters before it mean
        const bool isVisible = state.TextMode != state.Invisible;
        const TPdfTextStyle style{
            document.FontName(page, state.Font).section('+', -1), // without a subset's tag
            state.FontSize, state.Color, state.Line * state.ToUser};
        TShownLetters letters = moved ? TShownLetters{style.Baseline} : last;
        letters.Add(operation, state, reader.FontLetters());
        const bool isNewText = next && !next->CutBefore, isLastBlank = letters.AreBlank && following == "ET";
        if (shown && (isVisible != visible || !(isLastBlank || HaveOneLook(block->Style, style)) ||
                      (moved && !GoesOn(last, style.Baseline, style.Size, isNewText)))) {
            if (moved && next) {
                block->CutBehind = next->CutBefore;
                end(next->First - 1);
                block = next;
            } else {
                block->HasOneStyle = false;
            }
        }
        visible = isVisible || (shown && visible);
        if (!std::exchange(shown, true))
            block->Style = style;
        last = letters;
        next.reset();
        moved = false;
        clips = clips || state.TextMode >= state.FirstClipping;
    }
}

QByteArray TPdfTextBlocks::BytesOf(size_t first, size_t last) const {
    const qsizetype start = fContent.Operations[first].Start;
    return fContent.Bytes.mid(start, fContent.Operations[last].End - start);
}

QByteArray TPdfTextBlocks::WithReplaced(const TPdfTextBlock& block, const QByteArray& bytes) const {
    return fContent.Bytes.left(fContent.Operations[block.First].Start) + '\n' + bytes + '\n' +
           fContent.Bytes.mid(fContent.Operations[block.Last].End);
}

// Returns the block as a complete text with BT and ET.
QByteArray TPdfTextBlocks::AsWholeText(const TPdfTextBlock& block, int decimals) const {
    return (block.CutBefore ? TextFrom(*block.CutBefore, decimals) : QByteArray()) +
           BytesOf(block.First, block.Last) + (block.CutBehind ? "\nET" : "");
}

// Doesn't use q and Q, as fonts and colours that the block sets also apply to the following ones.
QByteArray TPdfTextBlocks::WithTransformed(const TPdfTextBlock& block, const QTransform& change) const {
    const QTransform local = block.ToUser * change * block.ToUser.inverted();
    return WithReplaced(block, (block.CutBefore ? "ET" : "") + Concatenation(local, 9) +
                                   AsWholeText(block, 9) + Concatenation(local.inverted(), 9) +
                                   (block.CutBehind ? TextFrom(*block.CutBehind, 9) : QByteArray()));
}

QByteArray TPdfTextBlocks::Without(const TPdfTextBlock& block) const {
    QByteArray rest;
    for (size_t i = block.First; i <= block.Last; ++i) {
        const TPdfOperation& operation = fContent.Operations[i];
        if (operation.Operator == "BDC")
            rest += "/Span BMC\n"; // its properties may spell the text out
        else if (ShowsText(operation))
            rest += WithoutText(operation);
        else if (operation.Operator != "Do")
            rest += BytesOf(i, i) + '\n';
    }
    if (block.Clips) // without the letters, everything after it is clipped away
        rest += "0 0 0 0 re W n\n";
    return WithReplaced(block, rest);
}

}
