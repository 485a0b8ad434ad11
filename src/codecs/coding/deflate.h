// Inflates and deflates zlib data that lies in memory as a whole. This is two to three times as fast as
// TInflater (guard.h), which can also work in pieces and with damaged data.
#pragma once

#include <cstdint>
#include <span>

#include <QByteArray>

struct libdeflate_compressor;

namespace pixolan {

// Returns the number of bytes written; -1 when the data is damaged or needs more room.
int64_t InflateWhole(std::span<const uint8_t> data, std::span<uint8_t> output);

// For use by one thread at a time.
class TDeflater {
public:
    explicit TDeflater(int level); // 0 to 12
    ~TDeflater();
    TDeflater(const TDeflater&) = delete;
    TDeflater& operator=(const TDeflater&) = delete;

    QByteArray Compress(std::span<const uint8_t> data);

private:
    libdeflate_compressor* fCompressor;
};

}
