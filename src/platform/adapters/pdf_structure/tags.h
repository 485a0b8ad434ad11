// What a document tells those who can't see its pages: a tree of chapters, texts and figures, whose leaves
// are numbered pieces of the pages' content.
#pragma once

#include <map>
#include <set>

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

struct TImport;

// The pages that have come are tagged by numbers that mean something else here, or those of another copy.
void UntagPages(TImport& import);
void BringTags(TImport& import);

// Numbers of pieces, by page; none: all of the page.
using TPieces = std::map<QPDFObjGen, std::set<int>>;
// Drops what is read aloud in their place, also of a figure or a chapter that has only a part there.
void DropSpokenTexts(QPDF& pdf, const TPieces& pieces);
// The page is about to get that content. What is read aloud in place of what isn't shown any more is dropped,
// and the result is the content without it.
QByteArray WithoutSpokenTexts(QPDF& pdf, TObject page, const QByteArray& content);

}
