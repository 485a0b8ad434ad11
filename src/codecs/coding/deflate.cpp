/*
 * Wraps libdeflate's one-call functions for the zlib format, which need the whole input and an
 * output buffer of sufficient size. Inflating creates a decompressor for each call, while
 * TDeflater keeps one compressor for its lifetime.
 */
#include "codecs/coding/deflate.h"

#include <memory>
#include <new>

#include <libdeflate.h>

namespace pixolan {

int64_t InflateWhole(std::span<const uint8_t> data, std::span<uint8_t> output) {
    const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> decompressor(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    size_t size = 0;
    const bool isWhole =
        decompressor && libdeflate_zlib_decompress(decompressor.get(), data.data(), data.size(),
                                                   output.data(), output.size(), &size) == LIBDEFLATE_SUCCESS;
    // Data that inflates to nothing gives 0, so callers must compare with -1 to detect failure.
    return isWhole ? int64_t(size) : -1;
}

TDeflater::TDeflater(int level) : fCompressor(libdeflate_alloc_compressor(level)) {
    if (!fCompressor)
        throw std::bad_alloc();
}

TDeflater::~TDeflater() {
    libdeflate_free_compressor(fCompressor);
}

QByteArray TDeflater::Compress(std::span<const uint8_t> data) {
    // The bound is the worst case for this size, so the output can't run out of room.
    QByteArray output(qsizetype(libdeflate_zlib_compress_bound(fCompressor, data.size())), Qt::Uninitialized);
    output.truncate(qsizetype(libdeflate_zlib_compress(fCompressor, data.data(), data.size(), output.data(),
                                                       size_t(output.size()))));
    return output;
}

}
