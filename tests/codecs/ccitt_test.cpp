/*
 * Checks the CCITT fax decoder against bit strings made by hand, and the encoder against strips
 * from TIFF files and by reading its own rows back. Rows are compared as the positions where the
 * colour changes, beginning with white. The two-dimensional decoder reads each row relative to the
 * one before, so the loops swap `above` and `row` after every row; without the swap the next row
 * would be read against a stale one.
 */
#include "codecs/tiff/ccitt.h"

#include <numeric>

#include <gtest/gtest.h>

#include "codecs/coding/bit_order.h"
#include "params/tiff/tiff_container.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// Fills each byte from its highest bit and skips spaces, so "1 01" gives 0xA0. Unused bits of the
// last byte stay 0.
QByteArray Packed(const char* bits) {
    QByteArray bytes;
    int count = 0;
    for (; *bits; ++bits)
        if (*bits != ' ') {
            if (count++ % 8 == 0)
                bytes += '\0';
            bytes.back() = char(bytes.back() | (*bits - '0') << (7 - (count - 1) % 8));
        }
    return bytes;
}

// Even entries begin a black run and odd ones end it. A run that lasts to the edge has no closing
// entry, because the loop stops at the first change that isn't below the width.
std::vector<int> Changes(const TCCITTRow& row) {
    std::vector<int> changes;
    for (int i = 0; row.Change(i) < row.Width(); ++i)
        changes.push_back(row.Change(i));
    return changes;
}

const uint8_t* Data(const QByteArray& bytes) {
    return reinterpret_cast<const uint8_t*>(bytes.constData());
}

}

// Some encoders write runs without pixels. The next row may refer to them as changes.
TEST(Ccitt, RunsWithoutPixelsCountAsChanges) {
    // First row: horizontal mode with 0 white and 0 black, horizontal mode with 3 white and 2 black, vertical
    // mode to the end. Second row: pass mode, horizontal mode with 4 white and 1 black.
    const QByteArray data = Packed("001 00110101 0000110111 001 1000 11 1  0001 001 1011 010 1");
    TCCITTInput input(Data(data), data.size());
    TCCITTRow above(12), first(12), second(12);
    DecodeCCITTRow2D(input, cgGroup4, above, first);
    EXPECT_EQ(Changes(first), (std::vector<int>{0, 0, 3, 5}));
    // Pass mode must end at the second change of the row above, which is 0 here, so the 4 white
    // pixels end at 4. If the empty run had been dropped, pass mode would end at 5 and the result
    // would be 9, 10.
    DecodeCCITTRow2D(input, cgGroup4, first, second);
    EXPECT_EQ(Changes(second), (std::vector<int>{4, 5}));
}

// The codings leave no choice, so the strips must equal those of another encoder byte by byte.
TEST(Ccitt, EncodesWhatOthersEncode) {
    struct {
        const char* file;
        TCCITTEncoder::TCoding coding;
        int fillOrder;
    } cases[] = {{"tiff/fax/g4_lsb.tif", TCCITTEncoder::Group4, 2},
                 {"tiff/fax/g3_1d.tif", TCCITTEncoder::Group3_1D, 1}};
    for (auto& test : cases) {
        TFileStream stream(TestData(test.file), fmOpenRead);
        TPXTIFFIFDReader page;
        page.Stream = &stream;
        int count = 0;
        ASSERT_TRUE(page.ReadIFD(0, ReadTIFFHeader(stream)->FirstIFD, count));
        // Tags 273 and 279 hold the offsets and byte counts of the strips. Only the first strip is
        // read, so the whole picture has to lie in it.
        stream.SetPosition(page.ReadInteger(273, 0, 0));
        const QByteArray strip = stream.ReadBytes(page.ReadInteger(279, 0, 0));
        const int width = int(page.ReadInteger(256, 0, 0)), height = int(page.ReadInteger(257, 0, 0));

        QByteArray data = strip;
        // Only the copy is reversed for the decoder. `strip` keeps the bit order of the file, in
        // which the encoder writes too.
        if (test.fillOrder == 2)
            ReverseBits(data.data(), data.size());
        TCCITTInput input(Data(data), data.size());
        TMemoryStream encoded;
        std::atomic<bool> aborting = false;
        TCCITTEncoder encoder(test.coding, width, encoded, test.fillOrder, aborting);
        TCCITTRow above(width), row(width);
        std::vector<uint8_t> bits(size_t(width + 7) / 8);
        for (int y = 0; y < height; ++y) {
            if (test.coding == TCCITTEncoder::Group4)
                DecodeCCITTRow2D(input, cgGroup4, above, row);
            else
                DecodeCCITTRow1D(input, row);
            row.Paint(bits.data());
            // WriteRow takes set bits as black, the opposite of what Paint produces.
            for (uint8_t& byte : bits)
                byte = uint8_t(~byte);
            encoder.WriteRow(bits.data());
            std::swap(above, row);
        }
        encoder.Finish();
        EXPECT_FALSE(aborting);
        EXPECT_TRUE(encoded.Bytes().startsWith(strip))
            << test.file << " " << encoded.Bytes().toHex(' ').data() << "\n"
            << strip.toHex(' ').data();
    }
}

// A run of 3000 pixels takes three codes.
TEST(Ccitt, ReadsBackAllRunLengths) {
    constexpr int Width = 9000;
    for (auto coding :
         {TCCITTEncoder::MH, TCCITTEncoder::Group3_1D, TCCITTEncoder::Group3_2D, TCCITTEncoder::Group4}) {
        TMemoryStream encoded;
        std::atomic<bool> aborting = false;
        TCCITTEncoder encoder(coding, Width, encoded, 1, aborting);
        std::vector<std::vector<int>> rows;
        // Tries each length up to 70, then steps of 61 up to 2998. The last row ends its second
        // black run at 8 + 2 * 2998 = 6004, which still fits the width.
        for (int run = 0; run <= 3000; run += run < 70 ? 1 : 61) {
            rows.push_back({7, 7 + run, 7 + 2 * run, 8 + 2 * run});
            // Pixels can't express empty runs, so only the single black pixel at 7 remains.
            if (run == 0)
                rows.back() = {7, 8};
            std::vector<uint8_t> bits((Width + 7) / 8);
            for (size_t i = 0; i < rows.back().size(); i += 2)
                for (int x = rows.back()[i]; x < rows.back()[i + 1]; ++x)
                    bits[size_t(x) / 8] |= uint8_t(0x80 >> x % 8);
            encoder.WriteRow(bits.data());
        }
        encoder.Finish();

        TCCITTInput input(Data(encoded.Bytes()), encoded.Size());
        TCCITTRow above(Width), row(Width);
        for (auto& expected : rows) {
            if (coding == TCCITTEncoder::MH)
                DecodeCCITTRowMH(input, row);
            else if (coding == TCCITTEncoder::Group3_1D)
                DecodeCCITTRow1D(input, row);
            else
                DecodeCCITTRow2D(input, coding == TCCITTEncoder::Group4 ? cgGroup4 : cgGroup3, above, row);
            ASSERT_EQ(Changes(row), expected) << "coding " << int(coding);
            std::swap(above, row);
        }
    }
}

TEST(Ccitt, UncompressedPixels) {
    // The data are 2 black pixels, the code for uncompressed data, 3 white pixels and a black one, five white
    // ones, and the end code with one white pixel, after which black follows.
    const QByteArray data = Packed("001 00110101 11  0000001111 0001 000001 00000001 1  1");
    TCCITTInput input(Data(data), data.size());
    TCCITTRow above(16), row(16);
    // The pixels add up to 2 + 4 + 5 + 1 = 12, where black begins. The final 1 is vertical mode
    // and carries it to the edge at 16, which Changes doesn't list.
    DecodeCCITTRow2D(input, cgGroup4, above, row);
    EXPECT_EQ(Changes(row), (std::vector<int>{0, 2, 5, 6, 12}));
}
