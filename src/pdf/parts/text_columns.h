// Chinese and Japanese columns on PDF pages.
#pragma once

#include <optional>
#include <vector>

#include <QTransform>

namespace pixolan {

// Where a text begins, or goes on at another place.
struct TTextStart {
    qsizetype Place = 0;                  // in the page's content
    QTransform Letters = {}, ToUser = {}; // from the space of its letters, and from the space around the text
    int Quarters = 0;                     // how far it is turned counter-clockwise
};

// A text that is drawn by one operation.
struct TSeenText {
    TTextStart Start = {};
    qsizetype End = 0; // in the page's content
    double Size = 0;   // of its font
    double Width = 0;
    bool IsLetter = false;
    std::optional<TTextStart> InColumn = {}; // where a letter of a column starts when it is turned clockwise
};

// Finds the letters of columns. They are upright and drawn one by one, and words in other scripts are turned
// clockwise between them. When the letters are turned like these words, a column can be read as a line.
class TColumnFinder {
public:
    // Takes the texts of a page in their order. Returns the letters that now prove to stand in a column.
    std::vector<TSeenText> Take(TSeenText text);

private:
    std::optional<TSeenText> fLast;
};

}
