// The rules of an SVG document's style sheets, and the elements to which they apply.
#pragma once

#include <vector>

#include <QMultiHash>
#include <QSet>
#include <QStringList>

namespace pixolan {

class TWorkBudget;
struct TSVGElement;

// The properties of an element that selectors test. The element must outlive this object.
struct TSVGSelected {
    explicit TSVGSelected(const TSVGElement& element);

    QStringView Name, Id;
    QSet<QStringView> Classes;
};

class TSVGStyleSheet {
public:
    // Adds the rules of a sheet. Selectors with more than names, classes, ids and ancestors are ignored, and
    // so are rules for other media.
    void Read(QString sheet, TWorkBudget& work);
    bool IsEmpty() const { return fRules.empty(); }
    // Returns the style of the last element in `path`, which begins at the root. `style` is that element's
    // own.
    QString StyleOf(const std::vector<TSVGSelected>& path, QStringView style, TWorkBudget& work) const;

private:
    // A part of a selector, such as "rect.wide#a". All of it has to match.
    struct TCompound {
        QString Name, Id; // empty: any
        QStringList Classes;
        bool IsChild = false; // directly inside an element that matches the one before

        bool Matches(const TSVGSelected& element, TWorkBudget& work) const;
    };
    struct TRule {
        std::vector<TCompound> Selector; // the last one is the element itself
        int Weight = 0;                  // ids before classes before names
        QString Declarations, Important;

        bool Matches(const std::vector<TSVGSelected>& path, TWorkBudget& work) const;
    };

    static std::vector<TCompound> ReadSelector(QStringView selector, TWorkBudget& work);

    std::vector<TRule> fRules;
    QMultiHash<QString, size_t> fRulesOf; // by "#id", or else ".class", or else the name of the last compound
};

}
