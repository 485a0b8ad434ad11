// The words of a document that Qt has written.
#pragma once

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

// Lets readers find and copy the words as they were written. `texts` has those of each page, in their order.
// Most shapes are told in the table of their font, also those that Qt leaves out: rare Chinese letters,
// joined Arabic ones, the brackets that some fonts have for use beside digits, and pictures such as emoji.
// Words that would still be read otherwise, such as most of Hindi and Urdu, are told by unseen letters over
// them.
void TellWords(QPDF& document, const std::vector<std::vector<TDrawnText>>& texts);

}
