/*
 * Checks that data deflated in pieces forms one valid zlib stream, by unpacking it with Qt, and
 * that the pieces cost hardly any size.
 */
#include <random>

#include <QtEndian>
#include <gtest/gtest.h>

#include "foundation/storage/zlib_streams.h"
#include "foundation/tasks/thread_pool.h"

using namespace pixolan;

TEST(DeflatingStream, ItsPiecesAreOneStream) {
    // More data than all cores take at once, with repetitions that extend over the ends of pieces
    std::mt19937 random(1);
    QByteArray plain((2 * GetProcessorCoreCount() + 1) * (1 << 20) + 12345, Qt::Uninitialized);
    // Of each 30,000 bytes, the first 20,000 repeat those 30,000 earlier, which is just within
    // deflate's window of 32,768.
    for (qsizetype i = 0; i < plain.size(); ++i)
        plain[i] = i % 30'000 < 20'000 && i >= 30'000 ? plain[i - 30'000] : char(random());

    for (const bool compresses : {true, false})
        for (const qsizetype size : {qsizetype(0), qsizetype(1), qsizetype(1 << 20), plain.size()}) {
            TMemoryStream target;
            TDeflatingStream stream(target, compresses);
            // The steps grow as 1, 3, 9 and so on. 1'000'003 is a prime, so the remainder never
            // becomes 0, which would make the loop endless.
            for (qsizetype done = 0, step = 1; done < size; done += step, step = step * 3 % 1'000'003)
                stream.WriteBuffer(plain.constData() + done, step = std::min(step, size - done));
            stream.Finish();
            const quint32 prefix = qToBigEndian(quint32(size)); // part of Qt's own format
            const QByteArray packed = QByteArray(reinterpret_cast<const char*>(&prefix), 4) + target.Bytes();
            EXPECT_TRUE(qUncompress(packed) == plain.left(size)) << size;
            if (compresses && size == plain.size()) {
                // A piece that couldn't refer to the data before it would store repeated bytes
                // anew and exceed these 0.1 percent.
                EXPECT_LT(target.Size(), qCompress(plain).size() * 1.001);
            }
        }
}
