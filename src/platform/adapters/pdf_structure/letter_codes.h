// The tables of fonts by which readers of a document turn its shapes into letters, and place them.
#pragma once

#include <map>

#include "platform/adapters/pdf_structure/pdf_objects.h"

namespace pixolan {

using TLetterTable = std::map<ushort, QString>; // the letters of each shape that has any

TLetterTable ReadTable(const QByteArray& table);
// Reads a table that Qt has written, and mends it. Qt names the lowest code that a font uses for a shape.
// For 日 this is the code of a radical, for a blank that of a tab, for an Arabic letter perhaps that of one
// of its forms, and for "fi" in one shape a code of its own. With these codes, words couldn't be found or
// copied as they were written. Braille letters are left out, as they may stand for pictures.
TLetterTable ReadLetters(const TObject& table);
// Reads the widths of a font's letters.
TPdfFontLetters ReadWidths(const TObject& font);
constexpr const char* OwnTable = "Letters"; // the name of the tables that are written here
// Returns a table for a font whose shapes have numbers of `bytes` bytes.
QByteArray LetterCodes(const TLetterTable& letters, int bytes);

}
