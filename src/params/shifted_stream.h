// A stream seen from another origin, for structures whose offsets count from their own first byte.
#pragma once

#include <algorithm>

#include "platform/files/streams.h"

namespace pixolan {

// Position 0 is position `origin` of the other stream, which must outlive this one. The origin may be
// negative.
class TShiftedStream : public TStream {
public:
    TShiftedStream(TStream& stream, int64_t origin) : fStream(stream), fOrigin(origin) {}

    int64_t Read(void* buffer, int64_t count) override { return fStream.Read(buffer, count); }
    int64_t Write(const void* buffer, int64_t count) override { return fStream.Write(buffer, count); }
    int64_t Position() const override { return fStream.Position() - fOrigin; }
    void SetPosition(int64_t position) override { fStream.SetPosition(position + fOrigin); }
    int64_t Size() const override { return std::max<int64_t>(fStream.Size() - fOrigin, 0); }
    void SetSize(int64_t size) override { fStream.SetSize(size + fOrigin); }

private:
    TStream& fStream;
    int64_t fOrigin;
};

}
