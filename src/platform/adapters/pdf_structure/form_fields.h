// What the fields of a form show where the file has no picture of it.
#pragma once

#include <vector>

#include "platform/adapters/pdf_structure/pdf_objects.h"

#include <qpdf/QPDFAcroFormDocumentHelper.hh>

namespace pixolan {

// Of the page's fields that have no look, or an old one that the library can't mend. They are hidden: who
// calls draws the texts. `letters` says how many there may still be, and counts down.
std::vector<TPdfFormText> TakeUnseenTexts(QPDFAcroFormDocumentHelper& form, const TObject& page,
                                          qsizetype& letters);
// Takes out what can't be a field or an annotation: a page, or nothing at all. The library copies the family
// of a field without looking, and a page in it leaves a document that ends the program.
void MendForm(QPDF& pdf);
// The fields that have been signed.
std::vector<TObject> SignedFields(QPDF& pdf);
// What the operators of a default appearance (/DA) set.
TPdfTextStyle DefaultStyle(QPDF& pdf, const std::string& appearance);

}
