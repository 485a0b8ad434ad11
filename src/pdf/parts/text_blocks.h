// Finds the texts in the content of a page, and returns the content with one of them moved or removed.
#pragma once

#include <optional>
#include <vector>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

// A text on one line up to a gap or another font, also across ET and BT, or the call of a form that contains
// only a text.
struct TPdfTextBlock {
    size_t First = 0; // index of an operation
    size_t Last = 0;
    QTransform ToUser = {};   // the transformation matrix where it begins
    TPdfTextStyle Style = {}; // of its first letter; the baseline in user space
    bool HasOneStyle = true;  // all of it, on one line
    bool Clips = false;       // its letters clip what is painted after it
    QByteArray Alone = {};    // content that shows only this block
    // The text matrix at either end, if the block is cut off there from other text between the same BT and
    // ET.
    std::optional<QTransform> CutBefore = {}, CutBehind = {};
};

class TPdfTextBlocks {
public:
    TPdfTextBlocks(IPdfStructure& document, int page);

    const std::vector<TPdfTextBlock>& Blocks() const { return fBlocks; }
    // The content after the block finds the same state as before. `change` applies to user space.
    QByteArray WithTransformed(const TPdfTextBlock& block, const QTransform& change) const;
    QByteArray Without(const TPdfTextBlock& block) const;

private:
    void Read(IPdfStructure& document, int page, bool cutsTexts);
    QByteArray BytesOf(size_t first, size_t last) const;
    QByteArray AsWholeText(const TPdfTextBlock& block, int decimals) const;
    QByteArray WithReplaced(const TPdfTextBlock& block, const QByteArray& bytes) const;

    TPdfContent fContent;
    std::vector<TPdfTextBlock> fBlocks;
};

}
