/*
 * Splits a page's content into blocks of text and rebuilds the content with one of them replaced,
 * moved or removed. The constructor walks once through the operations, tracking the graphics
 * state, and records each block as a range of operation indexes. The editing methods cut the bytes
 * at these indexes and return new content, leaving the stored one as it was, so a second edit
 * doesn't include the first.
 */
#include "pdf/text_blocks.h"

#include <map>

#include "pdf/content_state.h"

namespace pixolan {

namespace {

struct TTextState : TPdfContentState {
    std::map<QByteArray, QByteArray> Settings; // the last call of each operator that sets something for text
};

QByteArray Concatenation(const QTransform& matrix, int decimals) {
    return '\n' + ToOperands(matrix, decimals) + "cm\n";
}

}

TPdfTextBlocks::TPdfTextBlocks(IPdfStructure& document, int page) : fContent(document.Content(page)) {
    std::vector<TTextState> saved;
    TTextState state;
    std::optional<TPdfTextBlock> block;
    bool shown = false;
    // `Alone` starts with the matrix and text settings in force before the block, because its own
    // bytes don't repeat them.
    const auto begin = [&](size_t index) {
        block = {index, index, state.ToUser, {}, Concatenation(state.ToUser, 5)};
        for (const auto& setting : state.Settings)
            block->Alone += setting.second + '\n';
        shown = false;
    };
    const auto end = [&](size_t index) {
        block->Last = index;
        block->Alone += BytesOf(block->First, index);
        // Blocks that show nothing are dropped, as are those with a singular matrix, which
        // `WithTransformed` couldn't invert.
        if (shown && block->ToUser.isInvertible())
            fBlocks.push_back(*block);
        block.reset();
    };
    for (size_t i = 0; i < fContent.Operations.size(); ++i) {
        const TPdfOperation& operation = fContent.Operations[i];
        const QByteArray& name = operation.Operator;
        if (IsOneOf(name, {"Tf", "Tc", "Tw", "Tz", "TL", "Ts"}))
            state.Settings[name] = BytesOf(i, i);
        // The copy includes `Settings`, so a font set between q and Q is forgotten after Q. A Q
        // without q is ignored.
        if (name == "q") {
            saved.push_back(state);
        } else if (name == "Q" && !saved.empty()) {
            state = std::move(saved.back());
            saved.pop_back();
        }
        state.Take(operation);
        if (name == "BT") {
            begin(i);
        } else if (name == "ET" && block) {
            end(i);
        } else if (const auto style =
                       name == "Do" && !block ? document.TextFormStyle(page, operation.Name) : std::nullopt) {
            begin(i);
            shown = true;
            block->Style = *style;
            block->Style.Baseline *= state.ToUser;
            end(i);
        }
        // Only the first operation that shows text determines the style.
        if (block && ShowsText(operation) && !std::exchange(shown, true))
            block->Style = {document.FontName(page, state.Font), state.FontSize, state.Color,
                            state.Line * state.ToUser};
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

// Not between q and Q: fonts and colours that the block sets hold for the next ones too.
QByteArray TPdfTextBlocks::WithTransformed(const TPdfTextBlock& block, const QTransform& change) const {
    // The change applies in user space, but cm acts in the block's own coordinates. If `ToUser`
    // doubles and `change` moves by 10, `local` moves by 5. `change` must be invertible, since the
    // inverse restores the matrix for what follows.
    const QTransform local = block.ToUser * change * block.ToUser.inverted();
    return WithReplaced(block, Concatenation(local, 9) + BytesOf(block.First, block.Last) +
                                   Concatenation(local.inverted(), 9));
}

QByteArray TPdfTextBlocks::Without(const TPdfTextBlock& block) const {
    QByteArray rest;
    for (size_t i = block.First; i <= block.Last; ++i) {
        const TPdfOperation& operation = fContent.Operations[i];
        // The mark itself has to stay, because the EMC that ends it remains in the content.
        if (operation.Operator == "BDC")
            rest += "/Span BMC\n"; // its properties may spell the text out
        else if (!ShowsText(operation) && operation.Operator != "Do")
            rest += BytesOf(i, i) + '\n';
    }
    return WithReplaced(block, rest);
}

}
