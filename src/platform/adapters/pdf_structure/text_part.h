// What is left of a page's content for reading its texts.
#pragma once

#include <QByteArray>

namespace pixolan {

struct TTextPart {
    QByteArray Content;
    bool HasTurns = false; // whether it may turn or mirror anything, which few pages do
};
// Leaves out the operations that only draw figures or choose their look, which are nearly all of a large
// plan.
TTextPart WithoutFigures(const QByteArray& content);

}
