// The words of a document that Qt has written.
#pragma once

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

// Lets readers find and copy the words as they were written. `texts` has the texts of each page, in their
// order. For most shapes, the table of their font names the letters, also where Qt leaves them out: for rare
// Chinese letters, joined Arabic ones, the brackets that some fonts have for use beside digits, and pictures
// such as emoji. Words that readers would still get wrong, such as most of Hindi and Urdu, have unseen
// letters over them.
void TellWords(QPDF& document, const std::vector<std::vector<TDrawnText>>& texts);

}
