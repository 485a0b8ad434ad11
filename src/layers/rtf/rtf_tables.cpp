#include "layers/rtf/rtf_tables.h"

#include "layers/rtf/rtf_words.h"

namespace pixolan {

namespace {

constexpr int UsualCellWidth = 1500;
constexpr int NarrowestCell = 3 * TwipsPerPixel;
constexpr int ThickestBorder = 20 * TwipsPerPixel;

}

bool TRtfTables::GoTo(int depth) {
    depth = std::clamp(depth, 0, DeepestTable);
    while (int(fLevels.size()) > depth + 1) {
        const int innermost = int(fLevels.size()) - 1;
        if (!fLevels.back().Blocks.empty())
            EndCell(innermost);
        EndRow(innermost, {});
        std::vector<TPXTableRow> rows = std::move(fLevels.back().Rows);
        fLevels.pop_back();
        if (!rows.empty())
            fLevels.back().Blocks.push_back({.Rows = std::move(rows)});
    }
    while (int(fLevels.size()) <= depth) {
        if (fLevels.size() > 1 && !fNested.Take(int64_t(1) << fLevels.size()))
            return false;
        fLevels.emplace_back();
    }
    return true;
}

void TRtfTables::AddParagraph(TPXTextBlock paragraph, int depth) {
    // Some writers don't repeat \intbl within a row.
    if (depth == 0 && fLevels.size() > 1 && !fLevels[1].Cells.empty())
        depth = 1;
    GoTo(depth);
    fLevels.back().Blocks.push_back(std::move(paragraph));
}

void TRtfTables::EndCell(int depth) {
    if (!GoTo(depth))
        return;
    TLevel& level = fLevels.back();
    TPXTextBlocks blocks = std::exchange(level.Blocks, {});
    if (level.Cells.size() < MostColumns)
        level.Cells.push_back(std::move(blocks));
    else
        std::move(blocks.begin(), blocks.end(), std::back_inserter(level.Cells.back()));
}

void TRtfTables::EndRow(int depth, const TPXRowStyle& style) {
    if (!GoTo(depth))
        return;
    TLevel& level = fLevels.back();
    if (level.Cells.empty())
        return;
    TPXTableRow row{style, std::exchange(level.Cells, {})};
    row.Style.Cells.resize(row.Cells.size());
    int left = style.Left;
    for (TPXCellStyle& cell : row.Style.Cells)
        left = cell.Right =
            cell.Right <= left ? left + UsualCellWidth : std::max(cell.Right, left + NarrowestCell);
    level.Rows.push_back(std::move(row));
}

TPXTextBlocks TRtfTables::Finish() {
    GoTo(0);
    return std::move(fLevels.front().Blocks);
}

bool TRtfRowDefinition::Take(const TRtfToken& word, const TRtfHeader& header) {
    const std::string_view name = word.Chars;
    const int length = std::clamp(word.Number, -LongestTwips, 4 * LongestTwips);
    if (name.starts_with("brdr")) {
        // These begin the borders of a paragraph.
        if (name.size() == 5 && std::string_view("tlbr").find(name[4]) != std::string_view::npos)
            fSide = -1;
        if (fSide < 0)
            return true;
        TPXCellStyle::TBorder& border = fCell.Borders[fSide];
        if (name == "brdrw")
            border.Width = std::clamp(length, 0, ThickestBorder);
        else if (name == "brdrcf")
            border.Color = header.Color(word.Number, clBlack);
        else if (name == "brdrnone" || name == "brdrnil" || name == "brdrtbl")
            border.Width = 0;
        else if (!word.HasNumber)
            border.Width = std::max(border.Width, TwipsPerPixel);
    } else if (!name.starts_with("tr") && !name.starts_with("cl") && name != "cellx") {
        return false;
    } else if (name == "trowd") {
        *this = {};
    } else if (name == "cellx") {
        fCell.Right = length;
        if (fRow.Cells.size() < MostColumns)
            fRow.Cells.push_back(fCell);
        fCell = {};
        fSide = -1;
    } else if (name == "trleft") {
        fRow.Left = std::min(length, LongestTwips);
    } else if (name == "trrh") {
        fRow.Height = std::abs(length);
    } else if (name == "trgaph" || name == "trpaddl" || name == "clpadt") { // Word's "t" is the left one
        fRow.CellMargin = std::clamp(length, 0, UsualCellWidth);
    } else if (name == "clcbpat") {
        fCell.Background = header.Color(word.Number, clNone);
    } else if (name == "clmrg" || name == "clvmrg") {
        (name == "clmrg" ? fCell.JoinsLeft : fCell.JoinsAbove) = true;
    } else if (const auto alignment = IndexOfWord(RtfRowAlignments, name)) {
        fRow.Alignment = TPXParaAlignment(*alignment);
    } else if (const auto place = IndexOfWord(RtfCellAlignments, name)) {
        fCell.VertAlign = TPXCellStyle::TVertAlign(*place);
    } else if (name.starts_with("clbrdr") || name.starts_with("trbrdr")) {
        fSide = IndexOfWord(RtfCellSides, name).value_or(-1);
    }
    return true;
}

}
