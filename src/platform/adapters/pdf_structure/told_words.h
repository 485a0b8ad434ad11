// Words whose shapes don't tell readers their letters.
#pragma once

#include "platform/adapters/pdf_structure/letter_codes.h"

namespace pixolan {

// Returns the content of a page that Qt has written, with the letters of such words. Most of Hindi has shapes
// without a code, and some fonts have such shapes for brackets beside digits, for example. `texts` are those
// on the page, in their order. Each word is told where it stands, so that it can be selected there.
QByteArray WithToldWords(const QByteArray& content, const std::vector<TDrawnText>& texts,
                         const TObject& fonts, const TLetterTables& tables);

}
