/*
 * Follows the operators of a page's content and keeps what they set: matrices, font, gaps, colour
 * and the start of the line. `TPdfContentReader` handles `q` and `Q` with a stack of states and
 * passes all other operations to the current `TPdfContentState`. Operations must arrive in the
 * order of the content, because most of them build on what came before.
 */
#include "pdf/parts/content_state.h"

#include <algorithm>
#include <cmath>

#include <QColor>

namespace pixolan {

bool IsOneOf(const QByteArray& name, std::initializer_list<const char*> names) {
    return std::ranges::any_of(names, [&](const char* other) { return name == other; });
}

bool ShowsText(const TPdfOperation& operation) {
    return IsOneOf(operation.Operator, {"Tj", "TJ", "'", "\""});
}

QByteArray ToOperands(const QTransform& matrix, int decimals) {
    QByteArray text;
    for (const double value :
         {matrix.m11(), matrix.m12(), matrix.m21(), matrix.m22(), matrix.dx(), matrix.dy()})
        text += QByteArray::number(value, 'f', decimals) + ' ';
    return text;
}

// Any other number of operands counts as the identity.
static QTransform MatrixOf(const std::vector<double>& n) {
    return n.size() == 6 ? QTransform(n[0], n[1], n[2], n[3], n[4], n[5]) : QTransform();
}

// The number of components is a sufficient hint at the colour space.
static QRgb ColorOf(std::vector<double> n) {
    for (double& component : n)
        component = std::clamp(component, 0.0, 1.0);
    const auto part = [&](size_t i) { return float(n[i]); };
    if (n.size() == 4)
        return QColor::fromCmykF(part(0), part(1), part(2), part(3)).rgb();
    if (n.size() == 3)
        return QColor::fromRgbF(part(0), part(1), part(2)).rgb();
    // No numbers, as with a pattern that has just a name, give 0.
    return n.size() == 1 ? QColor::fromRgbF(part(0), part(0), part(0)).rgb() : 0;
}

void TPdfContentState::Take(const TPdfOperation& operation) {
    const QByteArray& name = operation.Operator;
    const std::vector<double>& numbers = operation.Numbers;
    // Kept as text that can be written into content again: `Tc` with 0.5 becomes " 0.50000 Tc" and
    // a line break.
    if (IsOneOf(name, {"Tf", "Tc", "Tw", "Tz", "TL", "Ts"}) && numbers.size() == 1)
        TextCalls[name] = operation.Name + ' ' + QByteArray::number(numbers[0], 'f', 5) + ' ' + name + '\n';
    if (name == "cm") {
        // The new matrix comes first, as it applies within the space that the earlier ones have
        // set up.
        ToUser = MatrixOf(numbers) * ToUser;
    } else if (IsOneOf(name, {"g", "rg", "k", "sc", "scn"})) {
        Color = ColorOf(numbers);
    } else if (name == "Tf" && numbers.size() == 1) {
        Font = operation.Name;
        FontSize = std::abs(numbers[0]);
    } else if (name == "TL" && numbers.size() == 1) {
        Leading = numbers[0];
    } else if (name == "Tc" && numbers.size() == 1) {
        LetterGap = numbers[0];
    } else if (name == "Tw" && numbers.size() == 1) {
        WordGap = numbers[0];
    } else if (name == "Tz" && numbers.size() == 1) {
        Stretch = numbers[0] / 100;
    } else if (name == "Tr" && numbers.size() == 1) {
        TextMode = int(std::clamp(numbers[0], 0.0, 7.0));
    } else if (name == "BT") {
        Line = {};
    } else if (name == "Tm") {
        Line = MatrixOf(numbers);
    } else if (IsOneOf(name, {"Td", "TD"}) && numbers.size() == 2) {
        Line.translate(numbers[0], numbers[1]);
        // Taken as an operator of its own, so that `TextCalls` learns of it too: "0 -14 TD" sets a
        // leading of 14.
        if (name == "TD")
            Take({"TL", {-numbers[1]}});
    } else if (IsOneOf(name, {"T*", "'", "\""})) {
        Line.translate(0, -Leading);
        // The two gaps precede the string, the one for words first.
        if (name == "\"" && numbers.size() == 2) {
            Take({"Tw", {numbers[0]}});
            Take({"Tc", {numbers[1]}});
        }
    }
}

void TPdfContentReader::Take(const TPdfOperation& operation) {
    // A `Q` without a `q` falls through to the state, which ignores it. So there is always a
    // current state.
    if (operation.Operator == "q")
        fStates.push_back(fStates.back());
    else if (operation.Operator == "Q" && fStates.size() > 1)
        fStates.pop_back();
    else
        fStates.back().Take(operation);
}

const TPdfFontLetters& TPdfContentReader::FontLetters() {
    // Looked up once for each font name. The reference returned should not be kept while another
    // font is looked up, since the hash may move its entries.
    std::optional<TPdfFontLetters>& letters = fFonts[State().Font];
    if (!letters)
        letters = fDocument.FontLetters(fPage, State().Font);
    return *letters;
}

}
