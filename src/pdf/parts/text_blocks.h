// The texts in the content of a page, and that content with one of them moved or taken out.
#pragma once

#include <optional>
#include <vector>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

// What stands in one line between BT and ET, up to a gap or another font, or the call of a form that is
// nothing but a text.
struct TPdfTextBlock {
    size_t First = 0; // of the operations
    size_t Last = 0;
    QTransform ToUser = {};   // the transformation matrix where it begins
    TPdfTextStyle Style = {}; // of its first letter; the baseline in user space
    bool HasOneStyle = true;  // all of it, on one line
    bool Clips = false;       // its letters let through what is painted behind it
    QByteArray Alone = {};    // a content that shows this and nothing else
    // The text's own matrix where the block is cut off from what stands before or behind it between the same
    // BT and ET.
    std::optional<QTransform> CutBefore = {}, CutBehind = {};
};

class TPdfTextBlocks {
public:
    TPdfTextBlocks(IPdfStructure& document, int page);

    const std::vector<TPdfTextBlock>& Blocks() const { return fBlocks; }
    // What follows the block finds the same state as before. `change` works in user space.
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
