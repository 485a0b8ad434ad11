// Limits on the cost of one piece of work. Each thing that a hostile file asks for can be modest while their
// sum isn't, so the sum is counted and checked before the work is done.
//
//   TBudget memory(AvailableMemory());
//   while (...)
//       if (!memory.Take(block.size()))
//           throw std::bad_alloc();
//
// A document has the same budget whichever way it is opened. The constants below say how much a small
// document may ask for, and how much more for each of its bytes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <ctime>
#include <functional>
#include <utility>

#include "platform/errors.h"

namespace pixolan {

struct TDocumentCost {
    double AlwaysFree;
    double PerByte;
};

// Opaque pixels that are painted, about six of them in a nanosecond. A document may well have a hundred
// translucent layers as large as the page.
inline constexpr TDocumentCost PaintedPixels{5e9, 10'000};
// Pixels of all pages, frames or members that are decoded when the document is opened. A page that changes
// little takes a few bytes in the file, yet becomes a whole picture.
inline constexpr TDocumentCost DecodedPixels{100e6, 5000};
// The least that a page, frame or member counts for: what is kept besides its pixels takes as much memory.
inline constexpr int64_t PixelsOfAnEntry = 50'000;
// Letters that are read and comparisons that are made, which take a few nanoseconds each. For texts and
// tables in which one part can refer to many others.
inline constexpr TDocumentCost ReadingSteps{300e6, 100};

// Returns the processor time that the calling thread has used. Unlike the time that has passed, it doesn't
// depend on what else the machine does.
inline double ProcessorSeconds(clockid_t clock = CLOCK_THREAD_CPUTIME_ID) {
    timespec time{};
    clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

// Measures how long work takes: in processor time or on the clock, whichever is less. Work on several cores
// uses more processor time than passes on the clock, and work on a busy machine uses less.
class TWorkClock {
public:
    explicit TWorkClock(clockid_t processor = CLOCK_THREAD_CPUTIME_ID)
        : fProcessor(processor), fUsedBefore(ProcessorSeconds(processor)) {}

    // `elsewhere` is the processor time that another process has used for the same work.
    double Seconds(double elsewhere = 0) const {
        return std::min(ProcessorSeconds(fProcessor) - fUsedBefore + elsewhere,
                        ProcessorSeconds(CLOCK_MONOTONIC) - fStart);
    }

private:
    clockid_t fProcessor;
    double fUsedBefore, fStart = ProcessorSeconds(CLOCK_MONOTONIC);
};

class TBudget {
public:
    // `most` is in whatever unit the caller counts: pixels to paint, bytes, tables.
    explicit TBudget(int64_t most) : fLeft(most) {}
    TBudget(const TDocumentCost& cost, int64_t documentBytes, double more = 0)
        : fLeft(int64_t(std::min(cost.AlwaysFree + cost.PerByte * double(documentBytes) + more, 9e18))) {}

    // Returns false when `amount` is more than what is left, and from then on always.
    bool Take(int64_t amount) {
        fLeft = amount <= fLeft ? fLeft - amount : -1;
        return fLeft >= 0;
    }
    bool IsSpent() const { return fLeft < 0; }

private:
    int64_t fLeft;
};

// The budget of a long task that the user may cancel.
class TWorkBudget {
public:
    TWorkBudget(const TDocumentCost& cost, int64_t documentBytes, std::function<bool()> goesOn = {})
        : fAmount(cost, documentBytes), fGoesOn(std::move(goesOn)),
          fBetweenQuestions(int64_t(cost.AlwaysFree / 100)) {}

    // Must be called before the work is done. Raises EPlatformError when the work is too much for a document
    // of that size, and when it has been cancelled.
    void Take(int64_t amount) {
        if (!fAmount.Take(amount))
            throw EPlatformError(QStringLiteral("The file would take too much work for its size"));
        fSinceQuestion += amount;
        if (fSinceQuestion < fBetweenQuestions)
            return;
        fSinceQuestion = 0;
        if (fGoesOn && !fGoesOn())
            throw EPlatformError(QStringLiteral("It was cancelled"));
    }

private:
    TBudget fAmount;
    std::function<bool()> fGoesOn;
    int64_t fBetweenQuestions; // work of some milliseconds
    int64_t fSinceQuestion = 0;
};
}
