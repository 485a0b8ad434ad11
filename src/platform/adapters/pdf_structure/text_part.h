// What is left of a page's content for reading its texts.
#pragma once

#include <QByteArray>

namespace pixolan {

struct TTextPart {
    QByteArray Content;
    // Whether lines may run in another way than from left to right: something is turned or mirrored, or
    // letters are drawn one by one, as in columns.
    bool MayBeTurned = false;
};
// Leaves out the operations that only draw figures or choose their look, which are nearly all of a large
// plan.
TTextPart WithoutFigures(const QByteArray& content);

}
