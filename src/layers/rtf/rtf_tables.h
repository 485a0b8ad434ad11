// RTF has no tables, only paragraphs that say how deep in one they stand, and marks that end cells and rows.
// This puts them together.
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
        TPXTextBlocks Blocks;             // of its cell
    };
    // False when there are too many tables within tables: what the inner ones hold stays in the outer one's
    // cell.
    bool GoTo(int depth);

    std::vector<TLevel> fLevels{1};
    TBudget fNested{50'000}; // each level doubles the work of laying a table out
};

// The words from \trowd to the last \cellx.
class TRtfRowDefinition {
public:
    // False for a word that isn't one of them.
    bool Take(const TRtfToken& word, const TRtfHeader& header);
    const TPXRowStyle& Style() const { return fRow; }

private:
    TPXRowStyle fRow;
    TPXCellStyle fCell;
    int fSide = -1; // whose border is being described
};

}
