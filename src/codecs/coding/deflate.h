// zlib data that lies in memory as a whole. That is two to three times as fast as a piece at a time, which
// TInflater of the guard can do, and with damaged data too.
#pragma once

#include <cstdint>
#include <span>

#include <QByteArray>

struct libdeflate_compressor;

namespace pixolan {

// The bytes that came; -1 when the data is damaged or needs more room.
int64_t InflateWhole(std::span<const uint8_t> data, std::span<uint8_t> output);

// For one thread at a time.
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
