#include "pdf/text_blocks.h"

#include <map>

#include <QColor>

namespace pixolan {

namespace {

// As much of the graphics state as decides where letters lie and what they look like.
struct TTextState {
    QTransform ToUser;
    std::map<QByteArray, QByteArray> Settings; // the last call of each operator that sets something for text
    QByteArray Font;
    double FontSize = 0;
    double Leading = 0;
    QRgb Color = 0;
};

bool IsOneOf(const QByteArray& name, std::initializer_list<const char*> names) {
    return std::ranges::any_of(names, [&](const char* other) { return name == other; });
}

bool ShowsText(const TPdfOperation& operation) {
    return IsOneOf(operation.Operator, {"Tj", "TJ", "'", "\""});
}

QTransform MatrixOf(const std::vector<double>& n) {
    return n.size() == 6 ? QTransform(n[0], n[1], n[2], n[3], n[4], n[5]) : QTransform();
}

QByteArray Concatenation(const QTransform& m, int decimals) {
    QByteArray text = "\n";
    for (const double value : {m.m11(), m.m12(), m.m21(), m.m22(), m.dx(), m.dy()})
        text += QByteArray::number(value, 'f', decimals) + ' ';
    return text + "cm\n";
}

// The number of components tells the colour space well enough.
QRgb ColorOf(std::vector<double> n) {
    for (double& component : n)
        component = std::clamp(component, 0.0, 1.0);
    const auto part = [&](size_t i) { return float(n[i]); };
    if (n.size() == 4)
        return QColor::fromCmykF(part(0), part(1), part(2), part(3)).rgb();
    if (n.size() == 3)
        return QColor::fromRgbF(part(0), part(1), part(2)).rgb();
    return n.size() == 1 ? QColor::fromRgbF(part(0), part(0), part(0)).rgb() : 0;
}

}

TPdfTextBlocks::TPdfTextBlocks(IPdfStructure& document, int page) : fContent(document.Content(page)) {
    std::vector<TTextState> saved;
    TTextState state;
    std::optional<TPdfTextBlock> block;
    bool shown = false;
    QTransform line;
    const auto begin = [&](size_t index) {
        block = {index, index, state.ToUser, {}, Concatenation(state.ToUser, 5)};
        for (const auto& setting : state.Settings)
            block->Alone += setting.second + '\n';
        shown = false;
        line = {};
    };
    const auto end = [&](size_t index) {
        block->Last = index;
        block->Alone += BytesOf(block->First, index);
        if (shown && block->ToUser.isInvertible())
            fBlocks.push_back(*block);
        block.reset();
    };
    for (size_t i = 0; i < fContent.Operations.size(); ++i) {
        const TPdfOperation& operation = fContent.Operations[i];
        const QByteArray& name = operation.Operator;
        const std::vector<double>& numbers = operation.Numbers;
        if (IsOneOf(name, {"Tf", "Tc", "Tw", "Tz", "TL", "Ts"}))
            state.Settings[name] = BytesOf(i, i);
        if (name == "q") {
            saved.push_back(state);
        } else if (name == "Q" && !saved.empty()) {
            state = std::move(saved.back());
            saved.pop_back();
        } else if (name == "cm") {
            state.ToUser = MatrixOf(numbers) * state.ToUser;
        } else if (IsOneOf(name, {"g", "rg", "k", "sc", "scn"})) {
            state.Color = ColorOf(numbers);
        } else if (name == "Tf" && numbers.size() == 1) {
            state.Font = operation.Name;
            state.FontSize = std::abs(numbers[0]);
        } else if (name == "TL" && numbers.size() == 1) {
            state.Leading = numbers[0];
        } else if (name == "Tm") {
            line = MatrixOf(numbers);
        } else if (IsOneOf(name, {"Td", "TD"}) && numbers.size() == 2) {
            line.translate(numbers[0], numbers[1]);
        } else if (IsOneOf(name, {"T*", "'", "\""})) {
            line.translate(0, -state.Leading);
        } else if (name == "BT") {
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
        if (block && ShowsText(operation) && !std::exchange(shown, true))
            block->Style = {document.FontName(page, state.Font), state.FontSize, state.Color,
                            line * state.ToUser};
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
    const QTransform local = block.ToUser * change * block.ToUser.inverted();
    return WithReplaced(block, Concatenation(local, 9) + BytesOf(block.First, block.Last) +
                                   Concatenation(local.inverted(), 9));
}

QByteArray TPdfTextBlocks::Without(const TPdfTextBlock& block) const {
    QByteArray rest;
    for (size_t i = block.First; i <= block.Last; ++i) {
        const TPdfOperation& operation = fContent.Operations[i];
        if (operation.Operator == "BDC")
            rest += "/Span BMC\n"; // its properties may spell the text out
        else if (!ShowsText(operation) && operation.Operator != "Do")
            rest += BytesOf(i, i) + '\n';
    }
    return WithReplaced(block, rest);
}

}
