// What one piece of work may cost in all. Each thing that a hostile file asks for can be modest while their
// sum isn't: so the sum is counted, and asked about before the work is done.
//
//   TBudget memory(AvailableMemory());
//   while (...)
//       if (!memory.Take(block.size()))
//           throw std::bad_alloc();
//
// A document's budget is the same on every road that it takes. The table below has what a small one may ask
// for, and how much more for each of its bytes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <utility>

#include "platform/errors.h"

namespace pixolan {

struct TDocumentCost {
    double AlwaysFree;
    double PerByte;
};

// In opaque pixels, of which the painter fills some six in a nanosecond. A document may well have a hundred
// translucent layers as large as the page.
inline constexpr TDocumentCost PaintedPixels{5e9, 10'000};
// Of all pages, frames or members that are decoded as the document is opened. One that changes little takes a
// few bytes, and each becomes a whole picture.
inline constexpr TDocumentCost DecodedPixels{100e6, 5000};
// What is kept of each, beside its pixels, takes the room of so many.
inline constexpr int64_t PixelsOfAnEntry = 50'000;
// In letters and comparisons, a few nanoseconds each: for texts and tables in which one part can ask for a
// look at many others.
inline constexpr TDocumentCost ReadingSteps{300e6, 100};

class TBudget {
public:
    // In whatever the caller counts: pixels to paint, bytes, tables.
    explicit TBudget(int64_t most) : fLeft(most) {}
    TBudget(const TDocumentCost& cost, int64_t documentBytes, double more = 0)
        : fLeft(int64_t(std::min(cost.AlwaysFree + cost.PerByte * double(documentBytes) + more, 9e18))) {}

    // False when `amount` is more than what is left, and from then on always.
    bool Take(int64_t amount) {
        fLeft = amount <= fLeft ? fLeft - amount : -1;
        return fLeft >= 0;
    }
    bool IsSpent() const { return fLeft < 0; }

private:
    int64_t fLeft;
};

// The budget of a long work, which its user may call off meanwhile.
class TWorkBudget {
public:
    TWorkBudget(const TDocumentCost& cost, int64_t documentBytes, std::function<bool()> goesOn = {})
        : fAmount(cost, documentBytes), fGoesOn(std::move(goesOn)),
          fBetweenQuestions(int64_t(cost.AlwaysFree / 100)) {}

    // Comes before the work is done. Raises EPlatformError when it is too much for a document of that size,
    // and when it has been called off.
    void Take(int64_t amount) {
        if (!fAmount.Take(amount))
            throw EPlatformError(QStringLiteral("The file asks for more work than one of its size may"));
        fSinceQuestion += amount;
        if (fSinceQuestion < fBetweenQuestions)
            return;
        fSinceQuestion = 0;
        if (fGoesOn && !fGoesOn())
            throw EPlatformError(QStringLiteral("It was called off"));
    }

private:
    TBudget fAmount;
    std::function<bool()> fGoesOn;
    int64_t fBetweenQuestions; // some milliseconds
    int64_t fSinceQuestion = 0;
};
}
