// Scrambles the bytes of an image with a key, so that it can't be looked at, and restores them.
//
// This is no protection. The cipher is weak, and the last bytes of a row are only combined with the first
// bytes of the key, which a white margin reveals. The cipher must not change, as stored pictures need it.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include <QByteArray>

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

enum TPXEncryptionAlgorithm : uint8_t {
    pxeaTEA,  // every block of 8 bytes uses the key itself, so equal blocks stay equal
    pxeaTEA2, // every block has a key of its own, which is derived from the given one
};

using TScramblingKey = std::array<uint32_t, 4>;
// Takes the first 16 bytes. Raises EPXException if there are fewer.
TScramblingKey KeyFromBytes(std::span<const uint8_t> bytes);
TScramblingKey KeyFromPassphrase(const QByteArray& passphrase);

// These take any pixel format, and the alpha channel. A palette stays unchanged.
void ScrambleBitmap(TPXBitmap& bitmap, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm,
                    const TPercentEvent& onPercent = {});
void UnscrambleBitmap(TPXBitmap& bitmap, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm,
                      const TPercentEvent& onPercent = {});

}
