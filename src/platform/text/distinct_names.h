// Distinct names for things that come with the same name.
#pragma once

#include <QSet>
#include <QString>

namespace pixolan {

class TDistinctNames {
public:
    // Returns the name itself the first time, then "name (2)", "name (3)". Case makes no difference.
    QString Take(const QString& name) {
        QString distinct = name;
        for (int number = 2; fTaken.contains(distinct.toCaseFolded()); ++number)
            distinct = name + QStringLiteral(" (%1)").arg(number);
        fTaken.insert(distinct.toCaseFolded());
        return distinct;
    }

private:
    QSet<QString> fTaken;
};

}
