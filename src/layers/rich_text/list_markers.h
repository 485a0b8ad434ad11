// Bullets and numbers. A list consists of successive paragraphs with the same numbering. Qt's own lists
// aren't used, as they always begin at 1 and can't put their markers at an indent.
#pragma once

#include <vector>

#include <QFont>
#include <QTextBlock>

#include "layers/rich_text/text_styles.h"

namespace pixolan {

inline bool IsListItem(const QTextBlock& block) {
    return block.isValid() && block.blockFormat().hasProperty(pxtpNumbering);
}

// Counts the items of lists. It gets the paragraphs in the order of the text. Items with a larger indent
// don't end a list.
class TPXListCounter {
public:
    // Starts at `block`, which may be in the middle of a list.
    explicit TPXListCounter(const QTextBlock& block = {});
    // Returns the number of the next paragraph; 0 if it has no numbering.
    int Next(const TPXParaStyle& style);

private:
    struct TLevel {
        TPXParaStyle Style;
        int Number;
    };
    std::vector<TLevel> fLevels;
};

QString ListMarker(const TPXParaStyle& style, int number);
// Returns the format of the paragraph's first letter, without underlines and background.
QTextCharFormat ListMarkerFormat(const QTextBlock& block);
QFont ListMarkerFont(const QTextBlock& block);
// Indents first lines whose marker needs more room, in the lists between these positions.
void FitListMarkers(QTextDocument& document, int from, int to);

}
