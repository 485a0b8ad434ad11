// The texts in the content of a page, and that content with one of them moved or taken out.
#pragma once

#include <vector>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

// From BT to ET, or the call of a form that is nothing but a text.
struct TPdfTextBlock {
    size_t First = 0; // of the operations
    size_t Last = 0;
    QTransform ToUser = {};   // the transformation matrix where it begins
    TPdfTextStyle Style = {}; // of its first letter; the baseline in user space
    QByteArray Alone = {};    // a content that shows this and nothing else
};

class TPdfTextBlocks {
public:
    TPdfTextBlocks(IPdfStructure& document, int page);

    const std::vector<TPdfTextBlock>& Blocks() const { return fBlocks; }
    // What follows the block finds the same state as before. `change` works in user space.
    QByteArray WithTransformed(const TPdfTextBlock& block, const QTransform& change) const;
    QByteArray Without(const TPdfTextBlock& block) const;

private:
    QByteArray BytesOf(size_t first, size_t last) const;
    QByteArray WithReplaced(const TPdfTextBlock& block, const QByteArray& bytes) const;

    TPdfContent fContent;
    std::vector<TPdfTextBlock> fBlocks;
};

}
