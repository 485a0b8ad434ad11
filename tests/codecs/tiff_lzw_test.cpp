#include "codecs/tiff/tiff_lzw.h"

#include <gtest/gtest.h>

#include "platform/files/streams.h"

using namespace pixolan;

static const uint8_t* Data(const QByteArray& bytes) {
    return reinterpret_cast<const uint8_t*>(bytes.constData());
}

static QByteArray Decoded(const QByteArray& data, qsizetype size, int rowBytes) {
    TTIFFLZWDecoder decoder(Data(data), data.size());
    QByteArray output(size, 'x');
    for (qsizetype at = 0; at < size; at += rowBytes)
        decoder.Read(reinterpret_cast<uint8_t*>(output.data()) + at,
                     std::min<qsizetype>(rowBytes, size - at));
    return output;
}

// Files of other encoders are tested in pictures_test.cpp. This test covers the special cases of the table:
// strings that are used at once, growing code widths, and full tables.
TEST(TiffLzw, ReadsBackWhatItWrites) {
    QByteArray same(300000, 'a'), mixed, noise;
    unsigned random = 1;
    for (int i = 0; i < 200000; ++i) {
        random = random * 1103515245 + 12345;
        noise += char(random >> 16);
        mixed += char((random >> 16) % 100 < 90 ? 'a' : random >> 24);
    }
    for (const QByteArray& bytes : {QByteArray(), QByteArray("a"), QByteArray("aaa"), same, mixed, noise})
        for (int rowBytes : {1000, 77}) {
            TMemoryStream stream;
            std::atomic<bool> aborting = false;
            TTIFFLZWEncoder encoder(stream, aborting);
            for (qsizetype at = 0; at < bytes.size(); at += 501)
                encoder.Write(Data(bytes) + at, std::min<qsizetype>(501, bytes.size() - at));
            encoder.Finish();
            EXPECT_TRUE(Decoded(stream.Bytes(), bytes.size(), rowBytes) == bytes) << bytes.size();
        }
}

// The codes are clear, 'a', 'b', 258 = "ab", 260 = "aba" and the end.
TEST(TiffLzw, KnowsBothBitOrders) {
    EXPECT_EQ(Decoded(QByteArray::fromHex("80184C50282404"), 7, 7), "abababa");
    EXPECT_EQ(Decoded(QByteArray::fromHex("00C38811483020"), 7, 7), "abababa");
}
