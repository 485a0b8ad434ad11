// The rules of an SVG document's style sheets, and which elements they are about.
#pragma once

#include <vector>

#include <QMultiHash>
#include <QSet>
#include <QStringList>

namespace pixolan {

class TWorkBudget;
struct TSVGElement;

// What selectors ask of an element, which must outlive it.
struct TSVGSelected {
    explicit TSVGSelected(const TSVGElement& element);

    QStringView Name, Id;
    QSet<QStringView> Classes;
};

class TSVGStyleSheet {
public:
    // May be called for one sheet after the other. What says more than names, classes, ids and ancestors is
    // passed over, and so are rules for other media.
    void Read(QString sheet);
    bool IsEmpty() const { return fRules.empty(); }
    // Of the last element on the path from the root. `style` is its own.
    QString StyleOf(const std::vector<TSVGSelected>& path, QStringView style, TWorkBudget& work) const;

private:
    // "rect.wide#a", of which everything holds.
    struct TCompound {
        QString Name, Id; // empty: any
        QStringList Classes;
        bool IsChild = false; // directly inside what the one before it says

        bool Matches(const TSVGSelected& element, TWorkBudget& work) const;
    };
    struct TRule {
        std::vector<TCompound> Selector; // the last one is the element itself
        int Weight = 0;                  // ids before classes before names
        QString Declarations, Important;

        bool Matches(const std::vector<TSVGSelected>& path, TWorkBudget& work) const;
    };

    static std::vector<TCompound> ReadSelector(QStringView selector);

    std::vector<TRule> fRules;
    QMultiHash<QString, size_t> fRulesOf; // by "#id", or else ".class", or else the name of the last compound
};

}
