// Builds tables. RTF has only paragraphs with the depth of the table around them, and marks that end cells
// and rows.
#pragma once

#include "layers/rich_text/text_content.h"
#include "layers/rtf/rtf_header.h"
#include "platform/budget.h"

namespace pixolan {

class TRtfTables {
public:
    // Depth 0 is outside all tables.
    void AddParagraph(TPXTextBlock paragraph, int depth);
    void EndCell(int depth);
    void EndRow(int depth, const TPXRowStyle& style);
    TPXTextBlocks Finish();

private:
    struct TLevel {
        std::vector<TPXTableRow> Rows;
        std::vector<TPXTextBlocks> Cells; // of the row that is being read
        TPXTextBlocks Blocks;             // of the cell that is being read
    };
    // Returns false if there are too many nested tables. The content of the inner ones then stays in the cell
    // of the outer one.
    bool GoTo(int depth);

    std::vector<TLevel> fLevels{1};
    TBudget fNested{5'000}; // each level doubles the work of laying a table out
};

// The description of a row: the words from \trowd to the last \cellx.
class TRtfRowDefinition {
public:
    // Returns false for a word that isn't part of the description.
    bool Take(const TRtfToken& word, const TRtfHeader& header);
    const TPXRowStyle& Style() const { return fRow; }

private:
    TPXRowStyle fRow;
    TPXCellStyle fCell;
    int fSide = -1; // the side whose border is being described
};

}
