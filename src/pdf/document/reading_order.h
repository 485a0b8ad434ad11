// Finds the order in which a text was written from the order in which it is seen.
#pragma once

#include <utility>
#include <vector>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

// Where the written letters of a page are in the text that the engine returns. Without places, both texts
// have the same order.
struct TReadingOrder {
    std::vector<int> Places = {};                 // of the written letters
    std::vector<std::pair<int, int>> Carets = {}; // at the left and the right edge of each returned letter

    // The boxes that the engine returns, from left to right, and how much higher each one is on the page.
    // Only for pages whose lines have letters at different heights.
    std::vector<std::pair<QRectF, double>> Rises = {};

    // Returns the pieces of the engine's text, each with its start and end, that hold the written letters
    // from `first` to `end`.
    std::vector<std::pair<int, int>> Told(int first, int end) const;
    QRectF OnPage(const QRectF& told) const;
};

bool HasLettersFromRight(const QString& text);
// Reads a page of a document with stand-ins (see `StandInFor`), whose lines the engine returns from left to
// right. Returns its text as it was written. `shown` has the letters of everything that the page shows, in
// any order, if this is a part of it. After `count` pages, the document may have others with the true heights
// of letters.
std::pair<TPdfText, TReadingOrder> ReadWithStandIns(IPdfDisplay& display, int page, int count,
                                                    const QTransform& toShown, const QString& shown = {});

}
