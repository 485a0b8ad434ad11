// What the fields of a form show when the file has no appearance for them.
#pragma once

#include <vector>

#include "platform/adapters/pdf_structure/pdf_objects.h"

#include <qpdf/QPDFAcroFormDocumentHelper.hh>

namespace pixolan {

// Returns the texts of fields that have no appearance, or an outdated one that the library can't mend. The
// fields are hidden, so the caller must draw the texts. `letters` is the number of letters that are still
// allowed, and is reduced.
std::vector<TPdfFormText> TakeUnseenTexts(QPDFAcroFormDocumentHelper& form, const TObject& page,
                                          qsizetype& letters);
// Removes whatever can't be a field or an annotation, such as a page or null. The library copies a field with
// all its relatives unchecked, and a page among them would leave a document that ends the program.
void MendForm(QPDF& pdf);
std::vector<TObject> SignedFields(QPDF& pdf);
// Returns what the operators of a default appearance (/DA) set.
TPdfTextStyle DefaultStyle(QPDF& pdf, const std::string& appearance);

}
