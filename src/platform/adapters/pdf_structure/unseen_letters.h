// Letters over the words of a page that readers find and copy, but don't show.
#pragma once

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

class TUnseenLetters {
public:
    // Returns the operators that write the letters side by side.
    QByteArray Write(const std::u32string& letters, QPointF start, double width, double size);

    // Returns the fonts of all letters. The pages must have them under these names.
    std::vector<TObject> Fonts(QPDF& document) const;
    static QByteArray FontName(size_t index) { return IPdfStructure::UnseenFont + QByteArray::number(index); }

private:
    std::u32string fLetters;
};

}
