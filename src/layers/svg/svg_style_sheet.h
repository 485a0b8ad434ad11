// The rules of an SVG document's style sheets, and which elements they are about.
#pragma once

#include <vector>

#include <QMultiHash>
#include <QStringList>

#include "platform/budget.h"

namespace pixolan {

struct TSVGElement;

class TSVGStyleSheet {
public:
    // May be called for one sheet after the other. What says more than names, classes, ids and ancestors is
    // passed over, and so are rules for other media.
    void Read(QString sheet);
    bool IsEmpty() const { return fRules.empty(); }
    // `style` is the element's own. `ancestors` begin with the root. Costs what is looked at and written.
    QString StyleOf(const TSVGElement& element, const std::vector<const TSVGElement*>& ancestors,
                    QStringView style, TBudget& characters) const;

private:
    // "rect.wide#a", of which everything holds.
    struct TCompound {
        QString Name, Id; // empty: any
        QStringList Classes;
        bool IsChild = false; // directly inside what the one before it says

        bool Matches(const TSVGElement& element) const;
    };
    struct TRule {
        std::vector<TCompound> Selector; // the last one is the element itself
        int Weight = 0;                  // ids before classes before names
        QString Declarations, Important;

        bool Matches(const TSVGElement& element, const std::vector<const TSVGElement*>& ancestors) const;
    };

    static std::vector<TCompound> ReadSelector(QStringView selector);

    std::vector<TRule> fRules;
    QMultiHash<QString, size_t> fRulesOf; // by "#id", or else ".class", or else the name of the last compound
};

}
