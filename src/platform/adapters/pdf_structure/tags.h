// The tags of a document, which tell its content to people who can't see the pages. They are a tree of
// chapters, texts and figures, whose leaves are numbered pieces of the pages' content.
#pragma once

#include <map>
#include <set>

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

struct TImport;

// Removes the numbers by which copied pages are tagged, as they mean something else in this document, or
// belong to another copy.
void UntagPages(TImport& import);
void BringTags(TImport& import);

// Numbers of pieces for each page. An empty set stands for the whole page.
using TPieces = std::map<QPDFObjGen, std::set<int>>;
// Drops the texts that are read aloud in place of these pieces, also those of figures and chapters that only
// have a part there.
void DropSpokenTexts(QPDF& pdf, const TPieces& pieces);
// Must be called before the page gets `content`. Drops the texts that are read aloud in place of what isn't
// shown any more, and returns the content without them.
QByteArray WithoutSpokenTexts(QPDF& pdf, TObject page, const QByteArray& content);

}
