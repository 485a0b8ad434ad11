// A stream for the callbacks of outside libraries, which no exception may leave.
#pragma once

#include <cstdint>
#include <exception>

#include "platform/files/streams.h"

namespace pixolan {

// Borrows a stream. An operation that raises returns as if the stream were empty, which a library may take
// for a valid picture. So `RethrowReadError` must follow each call that may have read: it raises the
// exception of the read.
class TPXVCLStreamProvider {
public:
    explicit TPXVCLStreamProvider(TStream& stream) : fStream(stream) {}

    int64_t size() const noexcept {
        return Silently<int64_t>(0, [&] { return fStream.Size(); });
    }
    int64_t tell() const noexcept {
        return Silently<int64_t>(0, [&] { return fStream.Position(); });
    }
    bool seek(int64_t offset, TSeekOrigin origin) noexcept {
        return Silently(false, [&] { return fStream.Seek(offset, origin) >= 0; });
    }
    bool eof() const noexcept { return tell() >= size(); }

    // Returns the number of bytes that were read.
    int64_t silent_read(void* buffer, int64_t count) noexcept {
        try {
            return fStream.Read(buffer, count);
        } catch (...) {
            fReadError = std::current_exception();
            return 0;
        }
    }
    int64_t silent_write(const void* buffer, int64_t count) noexcept {
        return Silently<int64_t>(0, [&] { return fStream.Write(buffer, count); });
    }
    // Returns -1 at the end.
    int silent_getc() noexcept {
        uint8_t byte;
        return silent_read(&byte, 1) == 1 ? byte : -1;
    }

    void RethrowReadError() const {
        if (fReadError)
            std::rethrow_exception(fReadError);
    }

private:
    template <typename T, typename F>
    static T Silently(T otherwise, const F& operation) noexcept {
        try {
            return operation();
        } catch (const std::exception&) {
            return otherwise;
        }
    }

    TStream& fStream;
    std::exception_ptr fReadError;
};

}
