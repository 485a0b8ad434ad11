// Bullets and numbers. A list is nothing but paragraphs with the same numbering, one after the other; Qt's
// own lists can neither begin at another number than 1 nor put their marker at an indent.
#pragma once

#include <vector>

#include <QFont>
#include <QTextBlock>

#include "layers/rich_text/text_styles.h"

namespace pixolan {

inline bool IsListItem(const QTextBlock& block) {
    return block.isValid() && block.blockFormat().hasProperty(pxtpNumbering);
}

// Counts paragraphs that are given to it in the order of the text. Items that are indented further don't end
// a list.
class TPXListCounter {
public:
    // Ready for `block`, wherever in its list that stands.
    explicit TPXListCounter(const QTextBlock& block = {});
    // 0 for a paragraph without numbering.
    int Next(const TPXParaStyle& style);

private:
    struct TLevel {
        TPXParaStyle Style;
        int Number;
    };
    std::vector<TLevel> fLevels;
};

QString ListMarker(const TPXParaStyle& style, int number);
// That of the paragraph's first letter, without its lines and colours behind.
QTextCharFormat ListMarkerFormat(const QTextBlock& block);
QFont ListMarkerFont(const QTextBlock& block);
// Indents first lines whose marker is wider than its room, in the lists between these positions.
void FitListMarkers(QTextDocument& document, int from, int to);

}
