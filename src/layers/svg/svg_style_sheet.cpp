/*
 * Reads style sheets into rules and finds the declarations that apply to an element. Read makes
 * one rule for each selector and indexes it by the selector's last compound. StyleOf looks up the
 * rules that could apply, tests them against the path from the root, and joins their declarations
 * with the stronger ones later. Sheets must be read in the order of the document, as rules of
 * equal weight are ranked by position. Reading selectors and matching them is charged to a
 * TWorkBudget.
 */
#include "layers/svg/svg_style_sheet.h"

#include <algorithm>

#include "layers/svg/svg_document.h"
#include "platform/budget.h"

namespace pixolan {

namespace {

// A name weighs 1, so "g rect.wide" weighs 102. The levels stay apart up to 99 parts of a kind.
constexpr int IdWeight = 10000, kClassWeight = 100;
// A selector, each of its parts and each rule take a microsecond to read, and some hundred bytes.
constexpr int64_t StepsOfPart = 300;

QString WithoutComments(QStringView sheet) {
    QString text;
    for (qsizetype start; (start = sheet.indexOf(u"/*")) >= 0;) {
        text += sheet.first(start);
        const qsizetype end = sheet.indexOf(u"*/", start + 2);
        sheet = end < 0 ? QStringView() : sheet.sliced(end + 2);
    }
    return text.append(sheet);
}

// Returns the position of the brace that closes the one at `open`.
qsizetype EndOfBlock(QStringView sheet, qsizetype open) {
    // Inner blocks are counted, so Read can pass over an "@media" block as a whole. An unclosed
    // block reaches to the end of the sheet.
    int depth = 0;
    for (qsizetype at = open; at < sheet.size(); ++at)
        if ((depth += (sheet[at] == u'{') - (sheet[at] == u'}')) == 0)
            return at;
    return sheet.size();
}
}

TSVGSelected::TSVGSelected(const TSVGElement& element) : Name(element.Name), Id(element.Attribute(u"id")) {
    for (QStringView name : element.Attribute(u"class").tokenize(u' ', Qt::SkipEmptyParts))
        Classes.insert(name);
}

std::vector<TSVGStyleSheet::TCompound> TSVGStyleSheet::ReadSelector(QStringView selector, TWorkBudget& work) {
    std::vector<TCompound> compounds;
    bool isChild = false;
    const QString spaced = selector.toString().replace(u'>', QLatin1String(" > "));
    for (QStringView word : QStringView(spaced).tokenize(u' ', Qt::SkipEmptyParts)) {
        if (word == u">") {
            isChild = true;
            continue;
        }
        // The mark of a ">" holds for the next compound only, so it is cleared as it is taken.
        TCompound compound{.IsChild = std::exchange(isChild, false)};
        while (!word.isEmpty()) {
            work.Take(StepsOfPart);
            const auto isPart = [](QChar c) {
                return c.isLetterOrNumber() || c == u'-' || c == u'_' || c.unicode() > 127;
            };
            const QChar kind = word[0];
            const bool isMarked = kind == u'.' || kind == u'#' || kind == u'*';
            const auto end = std::find_if_not(word.begin() + isMarked, word.end(), isPart);
            const QString name = QStringView(word.begin() + isMarked, end).toString();
            // Only "*" stands without a name. Anything else without one, such as the colon of
            // ":hover" or a bracket, gives an empty result, and Read skips the selector.
            if (name.isEmpty() != (kind == u'*'))
                return {};
            if (kind == u'.')
                compound.Classes << name;
            else if (!name.isEmpty())
                (kind == u'#' ? compound.Id : compound.Name) = name;
            word = {end, word.end()};
        }
        compounds.push_back(std::move(compound));
    }
    return compounds;
}

void TSVGStyleSheet::Read(QString sheet, TWorkBudget& work) {
    sheet = WithoutComments(sheet);
    for (qsizetype start = 0, open; (open = sheet.indexOf(u'{', start)) >= 0;) {
        const qsizetype close = EndOfBlock(sheet, open);
        // A statement without a block, such as "@import", may precede the rule; only the text
        // after its semicolon is the selector.
        const QString selectors = sheet.mid(start, open - start).section(u';', -1).simplified();
        start = close + 1;
        if (selectors.startsWith(u'@'))
            continue;
        work.Take(StepsOfPart * (1 + selectors.count(u',')));
        TRule rule;
        for (QStringView declaration : QStringView(sheet).sliced(open + 1, close - open - 1).tokenize(u';')) {
            const qsizetype mark = declaration.indexOf(u'!');
            QString& declarations = mark < 0 ? rule.Declarations : rule.Important;
            declarations.append(declaration.first(mark < 0 ? declaration.size() : mark)).append(u';');
        }
        for (const QString& selector : selectors.split(u',')) {
            rule.Selector = ReadSelector(selector, work);
            if (rule.Selector.empty())
                continue;
            // The same object serves for each selector of the list, so the sum must start again.
            rule.Weight = 0;
            for (const TCompound& compound : rule.Selector)
                rule.Weight += IdWeight * !compound.Id.isEmpty() +
                               kClassWeight * int(compound.Classes.size()) + !compound.Name.isEmpty();
            const TCompound& last = rule.Selector.back();
            // "rect.wide#a" is filed under "#a", and "*" under the empty name. One key is enough,
            // as an element has to match all of the last compound. The size before the rule is
            // added is its index.
            fRulesOf.insert(!last.Id.isEmpty()        ? u'#' + last.Id
                            : !last.Classes.isEmpty() ? u'.' + last.Classes.front()
                                                      : last.Name,
                            fRules.size());
            fRules.push_back(rule);
        }
    }
}

bool TSVGStyleSheet::TCompound::Matches(const TSVGSelected& element, TWorkBudget& work) const {
    work.Take(1 + Classes.size());
    return (Name.isEmpty() || element.Name == Name) && (Id.isEmpty() || element.Id == Id) &&
           std::ranges::all_of(Classes, [&](const QString& name) { return element.Classes.contains(name); });
}

// Uses the nearest ancestor that matches. Only a selector with both kinds of steps might need another one.
bool TSVGStyleSheet::TRule::Matches(const std::vector<TSVGSelected>& path, TWorkBudget& work) const {
    if (!Selector.back().Matches(path.back(), work))
        return false;
    auto next = path.rbegin() + 1;
    for (size_t i = Selector.size() - 1; i > 0; --i) {
        const auto fits = [&](const TSVGSelected& ancestor) {
            return Selector[i - 1].Matches(ancestor, work);
        };
        // `next` is the nearest ancestor not yet used. A child step allows only that one;
        // otherwise the search goes on towards the root, so "svg rect" skips the groups in
        // between.
        const auto found = Selector[i].IsChild ? next : std::find_if(next, path.rend(), fits);
        if (found == path.rend() || (Selector[i].IsChild && !fits(*found)))
            return false;
        next = found + 1;
    }
    return true;
}

QString TSVGStyleSheet::StyleOf(const std::vector<TSVGSelected>& path, QStringView style,
                                TWorkBudget& work) const {
    const TSVGSelected& element = path.back();
    std::vector<size_t> matching;
    const auto look = [&](const QString& key) {
        for (auto [rule, end] = fRulesOf.equal_range(key); rule != end; ++rule)
            if (fRules[*rule].Matches(path, work))
                matching.push_back(*rule);
    };
    look({});
    look(element.Name.toString());
    if (!element.Id.isEmpty())
        look(u'#' + element.Id.toString());
    for (QStringView name : element.Classes)
        look(u'.' + name.toString());
    // Among equal weights, the index keeps the order in which the rules were read.
    std::ranges::sort(matching, {}, [&](size_t rule) { return std::pair(fRules[rule].Weight, rule); });
    QString whole, important;
    for (size_t rule : matching) {
        const TRule& declared = fRules[rule];
        // Each letter is read several times later on.
        constexpr int stepsOfLetter = 10;
        work.Take(stepsOfLetter * (declared.Declarations.size() + declared.Important.size()));
        whole += declared.Declarations;
        important += declared.Important;
    }
    // This relies on later declarations winning, as in TSVGStyle::ReadDeclarations. The element's
    // own style may lack a final semicolon, hence the extra one before the important ones.
    return whole.append(style).append(important.isEmpty() ? u"" : u";").append(important);
}
}
