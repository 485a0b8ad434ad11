/*
 * Enciphers or deciphers the pixel bytes of a bitmap in place, in blocks of 8 bytes, with a key of
 * four 32-bit words. ScrambleBitmap and UnscrambleBitmap differ only in the block function that
 * they hand to CipherBitmap, which runs CipherRows over the pixels and then over the alpha
 * channel, if there is one. CipherRows shares the rows among threads, but the key of a block
 * depends only on its position, so the number of bands doesn't affect the result.
 */
#include "processing/effects/scrambling.h"

#include <QtEndian>

#include "foundation/storage/bits.h"
#include "foundation/tasks/random.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

constexpr int BlockSize = 8, Rounds = 32;
constexpr uint32_t Delta = 0x9E3779B9;

struct TBlock {
    uint32_t Y, Z;
};

// This isn't the round of the published cipher: sums and exclusive ors are evaluated strictly from left to
// right.
uint32_t Mix(uint32_t x, uint32_t sum, uint32_t firstKey, uint32_t secondKey) {
    // This needn't be reversible: the result is only added to, or subtracted from, the half of the
    // block that isn't `x`. All sums wrap at 2^32.
    return (((((x << 4) + firstKey) ^ x) + sum) ^ (x >> 5)) + secondKey;
}

TBlock Encipher(TBlock block, const TScramblingKey& key) {
    for (uint32_t round = 1; round <= Rounds; ++round) {
        block.Y += Mix(block.Z, round * Delta, key[0], key[1]);
        block.Z += Mix(block.Y, round * Delta, key[2], key[3]);
    }
    return block;
}

TBlock Decipher(TBlock block, const TScramblingKey& key) {
    // Takes the rounds back from the last to the first, and Z before Y in each, because Encipher
    // computed Z from the new Y.
    for (uint32_t round = Rounds; round >= 1; --round) {
        block.Z -= Mix(block.Y, round * Delta, key[2], key[3]);
        block.Y -= Mix(block.Z, round * Delta, key[0], key[1]);
    }
    return block;
}

using TCipher = TBlock (*)(TBlock, const TScramblingKey&);

void CipherRows(TPXBitmap& bitmap, TCipher cipher, const TScramblingKey& key,
                TPXEncryptionAlgorithm algorithm, const TPercentEvent& onPercent) {
    const int64_t rowSize = CalcRowLength(bitmap.Width(), bitmap.BitCount(), 8), blocks = rowSize / BlockSize;
    RunRowsInBands(
        0, bitmap.Height(), GetImageProcThreadCount(bitmap.Width(), bitmap.Height()),
        [&](int band, int first, int end) {
            TPXRandomGenerator generator(key[0], key[1], key[2], key[3]);
            auto nextKey = [&]() -> TScramblingKey {
                if (algorithm == pxeaTEA)
                    return key;
                // A braced list is evaluated from left to right, so the four numbers are drawn in
                // a fixed order.
                return {generator.NextDWORD(), generator.NextDWORD(), generator.NextDWORD(),
                        generator.NextDWORD()};
            };
            // Every band has its own generator, which must catch up with the rows above: with 5
            // blocks a row, a band that starts at row 10 discards 50 keys.
            for (int64_t skipped = 0; skipped < first * blocks; ++skipped) // keys continue from row to row
                nextKey();

            TPercentReporter report(onPercent);
            for (int y = first; y < end; ++y) {
                uint8_t* bytes = bitmap.Scanline(y);
                for (int64_t i = 0; i < blocks; ++i, bytes += BlockSize) {
                    const TBlock block =
                        cipher({qFromLittleEndian<uint32_t>(bytes), qFromLittleEndian<uint32_t>(bytes + 4)},
                               nextKey());
                    qToLittleEndian(block.Y, bytes);
                    qToLittleEndian(block.Z, bytes + 4);
                }
                // A row of 15 bytes leaves 7 after its only block. Byte 5 of these is combined
                // with bits 8 to 15 of key[1]. An exclusive or undoes itself, so both directions
                // share this loop.
                for (size_t i = 0; i < size_t(rowSize % BlockSize); ++i)
                    bytes[i] ^= uint8_t(key[i / 4] >> i % 4 * 8);
                if (band == 0)
                    report.BitmapRow(y, end);
            }
        });
    bitmap.SetFull(false);
}

void CipherBitmap(TPXBitmap& bitmap, TCipher cipher, const TScramblingKey& key,
                  TPXEncryptionAlgorithm algorithm, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty() || (algorithm != pxeaTEA && algorithm != pxeaTEA2))
        return;
    CipherRows(bitmap, cipher, key, algorithm, onPercent);
    if (TPXBitmap* alpha = bitmap.AlphaChannelOpt()) {
        // The keys start from the beginning again for the alpha channel.
        CipherRows(*alpha, cipher, key, algorithm, onPercent);
        alpha->SyncFull();
    }
}

}

TScramblingKey KeyFromBytes(std::span<const uint8_t> bytes) {
    TScramblingKey key;
    if (bytes.size() < sizeof key)
        throw EPXException("The key must have 16 bytes");
    // The bytes 01 02 03 04 become the word 0x04030201 on any processor.
    qFromLittleEndian<uint32_t>(bytes.data(), std::ssize(key), key.data());
    return key;
}

TScramblingKey KeyFromPassphrase(const QByteArray& passphrase) {
    // Each character multiplies word i by 2^(i+3) + 2^(i+13) - 1 and adds its own code, modulo
    // 2^32. For "ab", all words are 97 after the first character, and then key[0] becomes 97 *
    // 8199 + 98 = 795401.
    TScramblingKey key{};
    for (char character : passphrase)
        for (size_t i = 0; i < key.size(); ++i)
            key[i] = uint8_t(character) + (key[i] << (i + 3)) + (key[i] << (i + 13)) - key[i];
    return key;
}

void ScrambleBitmap(TPXBitmap& bitmap, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm,
                    const TPercentEvent& onPercent) {
    CipherBitmap(bitmap, Encipher, key, algorithm, onPercent);
}

void UnscrambleBitmap(TPXBitmap& bitmap, const TScramblingKey& key, TPXEncryptionAlgorithm algorithm,
                      const TPercentEvent& onPercent) {
    CipherBitmap(bitmap, Decipher, key, algorithm, onPercent);
}

}
