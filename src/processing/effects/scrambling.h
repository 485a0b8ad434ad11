// Scrambles the bytes of an image with a key, so that it can't be looked at, and restores them.
//
// This is no protection. The cipher is weak, and the last bytes of a row are only combined with the first of
// the key: a white margin shows them. It stays as it is because stored pictures need it.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include <QByteArray>

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

enum TPXEncryptionAlgorithm : uint8_t {
    pxeaTEA,  // every block of 8 bytes with the key itself: equal blocks stay equal
    pxeaTEA2, // each with a key of its own, drawn from the given one
};

using TScramblingKey = std::array<uint32_t, 4>;
// The first 16 bytes. Raises EPXException when there are fewer.
TScramblingKey KeyFromBytes(std::span<const uint8_t> bytes);
TScramblingKey KeyFromPassphrase(const QByteArray& passphrase);

// Any pixel format, and the alpha channel. A palette stays as it is.
void ScrambleBitmap(TPXBitmap& bitmap, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm,
                    const TPercentEvent& onPercent = {});
void UnscrambleBitmap(TPXBitmap& bitmap, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm,
                      const TPercentEvent& onPercent = {});

}
