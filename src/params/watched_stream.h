// A stream for readers and writers that don't report progress.
#pragma once

#include <functional>

#include "params/shifted_stream.h"

namespace pixolan {

// Asks `goesOn` after each megabyte whether to continue. Once it returns false, no more bytes pass, as if the
// device had failed.
class TWatchedStream final : public TShiftedStream {
public:
    TWatchedStream(TStream& stream, std::function<bool(int64_t bytes)> goesOn)
        : TShiftedStream(stream, 0), fGoesOn(std::move(goesOn)) {}

    int64_t Read(void* buffer, int64_t count) override {
        return Passes(count) ? TShiftedStream::Read(buffer, count) : 0;
    }
    int64_t Write(const void* buffer, int64_t count) override {
        return Passes(count) ? TShiftedStream::Write(buffer, count) : 0;
    }

private:
    bool Passes(int64_t count) {
        constexpr int64_t Megabyte = 1 << 20;
        fUntold += count;
        if (!fIsStopped && fUntold >= Megabyte)
            fIsStopped = !fGoesOn(std::exchange(fUntold, 0));
        return !fIsStopped;
    }

    const std::function<bool(int64_t)> fGoesOn;
    int64_t fUntold = 0;
    bool fIsStopped = false;
};

}
