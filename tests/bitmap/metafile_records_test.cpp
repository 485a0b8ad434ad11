// Tests single records, in files that are put together here from the numbers of the formats.
#include <gtest/gtest.h>

#include <random>

#include "bitmap/pxgdiplus.h"
#include "platform/files/streams.h"
#include "support/pictures.h"
#include "support/printing.h"
#include "support/processor_time.h"

using namespace pixolan;

namespace {

using TNumbers = std::vector<int64_t>;
using TRecords = std::vector<TNumbers>; // each record begins with its type

constexpr QRgb kWhite = 0xFFFFFFFF, kBlack = 0xFF000000, kRed = 0xFFFF0000;
// The high bit marks a stock object, so record 37 can select this brush without a record that
// creates it.
constexpr int64_t kBlackBrush = 0x80000004;

// Joins the lists end to end: {1, 2} + {3} is {1, 2, 3}. `a` is a copy, so a record can be used in
// several sums.
TNumbers operator+(TNumbers a, const TNumbers& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// Returns a file of 100 x 100 pixels.
QByteArray Emf(TRecords records) {
    // The frame of 2500 hundredths of a millimetre is 25 mm, and a device with 400 pixels on 100
    // mm has 4 pixels per mm, which makes 100 pixels. The fields for the file's length and its
    // number of records stay 0.
    records.insert(records.begin(), {1, 0, 0, 99, 99, 0, 0,   2500, 2500, 0x464D4520, 0x10000,
                                     0, 0, 0, 0,  0,  0, 400, 400,  100,  100});
    records.push_back({14, 0, 16, 20});
    TMemoryStream file;
    for (TNumbers& record : records) {
        // The size in bytes comes second in a record and counts itself: {59} becomes 59, 8.
        // Callers leave it out, but the offsets they write into a record must allow for it.
        record.insert(record.begin() + 1, 4 * int64_t(record.size() + 1));
        for (int64_t number : record)
            file.WriteValue(uint32_t(number));
    }
    file.SetPosition(0);
    return file.ReadBytes(file.Size());
}

// Returns a file of 100 x 100 units.
QByteArray Wmf(TRecords records, int unitsPerInch = 96) {
    // Eleven words of placeable header with the box and its units per inch, then the nine words of
    // the header proper. Checksum and sizes stay 0.
    TNumbers words{0xCDD7, 0x9AC6, 0, 0, 0, 100, 100, unitsPerInch, 0, 0, 0, 1, 9, 0x300, 0, 0, 0, 0, 0, 0};
    records.push_back({0});
    // Here the size comes first and is counted in words: {0x12D, 0} becomes 4, 0, 0x12D, 0. Its
    // upper word is fixed at 0, so a record must stay below 65536 words.
    for (const TNumbers& record : records)
        words = words + TNumbers{int64_t(record.size() + 2), 0} + record;
    QByteArray file;
    // The low byte goes first. Negative coordinates keep their sign in the shift: -5 becomes the
    // bytes FB FF.
    for (int64_t word : words)
        file.append(char(word)).append(char(word >> 8));
    return file;
}

// Returns a file that paints itself red and holds another drawing in its comments. The drawing has two parts,
// of which the second is missing unless `isWhole`.
QByteArray WmfWith(const QByteArray& emf, bool isWhole) {
    const auto number = [](qsizetype value) { return TNumbers{value & 0xFFFF, value >> 16}; };
    TRecords records{{0x2FC, 0, 0xFF, 0, 0}, {0x12D, 0}, {0x41B, 105, 105, -5, -5}};
    // Emf() writes multiples of four bytes, so both parts have an even length and the loop over
    // pairs of bytes stays inside them.
    const qsizetype middle = emf.size() / 4 * 2;
    for (const QByteArray& part : {emf.first(middle), emf.sliced(middle)}) {
        // The 34 counts the bytes between the byte count and the data: eleven words and three
        // numbers of two words. Each part announces two parts and the size of the whole drawing.
        TNumbers record = TNumbers{0x626, 15, 34 + part.size(), 0x4D57, 0x4346, 1, 0, 0, 1, 0, 0, 0, 2, 0} +
                          number(part.size()) + number(0) + number(emf.size());
        // Where char is signed, a byte from 0x80 on would be negative without the casts, and its
        // sign bits would spoil the upper byte.
        for (qsizetype i = 0; i < part.size(); i += 2)
            record.push_back(uint8_t(part[i]) | uint8_t(part[i + 1]) << 8);
        records.push_back(record);
    }
    if (!isWhole)
        records.pop_back();
    return Wmf(records);
}

struct TPlayed {
    QImage Image;
    bool IsWhole;
};

// Draws the file stretched to `size` x `size` pixels and passes on what Draw() returned. After the
// conversion pixel() reports full opacity, so its values can be compared with the constants above.
TPlayed Play(const QByteArray& file, int size = 100) {
    TMemoryStream stream(file);
    TBitmap bitmap(size, size, pf24bit);
    const bool isWhole = TPXCanvas(bitmap.Canvas()).Draw(TPXMetafile(stream), 0, 0, size, size);
    return {bitmap.AsImage().convertToFormat(QImage::Format_RGB32), isWhole};
}

TNumbers DibHeader(int width, int height, int bits) {
    return {40, width, height, 1 | bits << 16, 0, 0, 0, 0, 0, 0};
}

// Returns a record that stretches two pixels side by side over the whole picture.
TNumbers Blit(int type, int64_t operation, QRgb left, QRgb right) {
    // Offsets count from the start of the record, with the size that Emf() inserts: 27 numbers are
    // 108 bytes, the header of 40 ends at 148, and the two pixels take 8.
    return TNumbers{type, 0, 0, 0, 0, 0, 0, 100, 100, operation, 0, 0, 0,
                    0,    0, 0, 0, 0, 0, 0, 108, 40,  148,       8, 2, 1} +
           DibHeader(2, 1, 32) + TNumbers{left, right};
}

// Returns records that create a font, select it and write the text at (50, 50). `angle` is in
// tenths of a degree. The text itself begins after 18 numbers and the inserted size, at byte 76.
TRecords Text(const char* face, std::u16string_view text, int options = 0, int angle = 0) {
    TNumbers font{82, 1, -20, 0, angle, 0, 400, 0, 0}, letters;
    const QByteArray name = QByteArray(face).leftJustified(32, 0);
    for (int i = 0; i < 32; i += 2)
        font.push_back(name[i] | name[i + 1] << 16);
    for (size_t i = 0; i < text.size(); i += 2)
        letters.push_back(text[i] | text[i + 1] << 16);
    return {font,
            {37, 1},
            TNumbers{84, 0, 0, 0, 0, 1, 0, 0, 50, 50, int(text.size()), 76, options, 0, 0, 60, 100, 0} +
                letters};
}

// Returns the smallest rectangle around the pixels that aren't white, empty for a blank picture.
// right() and bottom() of a QRect are the last column and row inside it.
QRect InkOf(const QImage& image) {
    QRect ink;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (image.pixel(x, y) != kWhite)
                ink |= QRect(x, y, 1, 1);
    return ink;
}

}

TEST(MetafileRecords, PaintWhereTheyShould) {
    const TNumbers black{37, kBlackBrush}, everything{43, -5, -5, 105, 105};
    // A header of 32 bytes and one rectangle of 16: these are the 48 bytes that the records with a
    // region announce.
    const TNumbers region{32, 1, 1, 16, 10, 10, 50, 50, 10, 10, 50, 50};
    const struct {
        const char* Name;
        QByteArray File;
        // The points are placed where a mistake shows. The lines from (10, 10) enclose a square;
        // without the current position they would be a triangle that misses (15, 15). The frame, 4
        // wide from 10 on, covers (12, 30) and leaves (15, 30).
        QPoint Painted, Spared;
        // The triangle's red falls from 255 at x = 0 to 0 at x = 255, which leaves 205 at x = 50.
        QRgb Color = kBlack;
    } cases[] = {
        {"lines from the current position",
         Emf({black, {59}, {27, 10, 10}, {6, 0, 0, 0, 0, 3, 90, 10, 90, 90, 10, 90}, {61}, {60}, {62}}),
         {15, 15},
         {5, 5}},
        {"arc from the current position",
         Emf({black, {59}, {27, 10, 90}, {55, 10, 10, 90, 90, 90, 50, 10, 50}, {61}, {60}, {62}}),
         {15, 80},
         {80, 80}},
        {"points with their own steps",
         Emf({black, {59}, {56, 0, 0, 0, 0, 3, 10, 10, 90, 10, 90, 90, 0x030206}, {60}, {62}}),
         {80, 20},
         {20, 80}},
        {"filled region", Emf({TNumbers{71, 0, 0, 0, 0, 48, kBlackBrush} + region}), {30, 30}, {60, 60}},
        {"framed region",
         Emf({TNumbers{72, 0, 0, 0, 0, 48, kBlackBrush, 4, 4} + region}),
         {12, 30},
         {15, 30}},
        {"painted region", Emf({black, TNumbers{74, 0, 0, 0, 0, 48} + region}), {30, 30}, {60, 60}},
        {"moved clip", Emf({black, {30, 0, 0, 20, 20}, {26, 40, 40}, everything}), {50, 50}, {10, 10}},
        {"round clip, less a rectangle",
         Emf({black, {59}, {42, 0, 0, 100, 100}, {60}, {67, 5}, {29, 0, 40, 50, 60}, everything}),
         {70, 50},
         {30, 50}},
        {"alpha of each pixel", Emf({Blit(114, 0x01FF0000, kRed, 0)}), {10, 50}, {90, 50}, kRed},
        {"transparent colour", Emf({Blit(116, 0xFF0000, kRed, 0x0000FF)}), {10, 50}, {90, 50}, kRed},
        {"mask",
         Emf({TNumbers{78, 0, 0, 0, 0,   7,  7,   2, 1, 0xAACC0020, 0, 0,   0,  0,   0, 0,
                       0,  0, 0, 0, 128, 40, 168, 8, 0, 0,          0, 176, 48, 224, 4} +
              DibHeader(2, 1, 32) + TNumbers{kRed, kRed} + DibHeader(2, 1, 1) + TNumbers{0, 0xFFFFFF, 0x80}}),
         {7, 7},
         {8, 7},
         kRed},
        {"triangle",
         Emf({{118, 0, 0, 0, 0, 3, 1, 2, 0, 0, 0xFF00, 0, 255, 0, 0, 0, 0, 100, 0xFF00, 0, 0, 1, 2}}),
         {50, 20},
         {90, 90},
         qRgb(205, 0, 0)},
        {"pattern in the colours of texts",
         Emf({TNumbers{93, 1, 2, 32, 40, 72, 4} + DibHeader(2, 1, 1) + TNumbers{0x40},
              {37, 1},
              {24, 0x0000FF},
              everything}),
         {10, 50},
         {11, 50},
         kRed},
        {"pattern in its own colours",
         Wmf({{0x142, 5, 0, 40, 0, 2, 0, 1, 0, 1,    1,      0,    0,    0, 0,
               0,     0, 0, 0,  0, 0, 0, 0, 0, 0xFF, 0xFFFF, 0xFF, 0x40, 0},
              {0x12D, 0},
              {0x41B, 105, 105, -5, -5}}),
         {10, 50},
         {11, 50},
         kRed},
        {"drawing in comments", WmfWith(Emf({black, {43, 0, 0, 50, 50}}), true), {30, 30}, {60, 60}},
        {"clip region of the older kind",
         Wmf({{0x2FC, 0, 0, 0, 0},
              {0x12D, 0},
              {0x6FF, 0, 6, 0, 0, 0, 1, 2, 10, 10, 50, 50, 2, 10, 50, 10, 50, 2},
              {0x12C, 1},
              {0x41B, 100, 100, 0, 0}}),
         {30, 30},
         {60, 60}},
    };
    for (const auto& c : cases) {
        const TPlayed played = Play(c.File);
        EXPECT_TRUE(played.IsWhole) << c.Name;
        EXPECT_EQ(played.Image.pixel(c.Painted), c.Color) << c.Name;
        EXPECT_EQ(played.Image.pixel(c.Spared), kWhite) << c.Name;
    }
}

TEST(MetafileRecords, HalfADrawingInCommentsIsPassedOver) {
    // (60, 60) lies outside the inner rectangle. It would be white if the inner drawing were
    // shown; red comes from the file's own records.
    EXPECT_EQ(Play(WmfWith(Emf({{43, 0, 0, 50, 50}}), false)).Image.pixel(60, 60), kRed);
}

TEST(MetafileRecords, CodesOfMissingFontsBecomeTheirCharacters) {
    const auto cyrillic = [](int charSet, TNumbers text) {
        return Wmf({{0x2FB, -20, 0, 0, 0, 400, 0, charSet << 8, 0, 0, 0},
                    {0x12D, 0},
                    TNumbers{0x521} + text + TNumbers{50, 50}});
    };
    // Each pair holds codes and the text they stand for. The glyph numbers lie 29 below their
    // characters: 0x2B + 29 = 72 is H. The bytes C6 DF in character set 204 are the letters that
    // UTF-8 writes as D0 96 D0 AF.
    const std::pair<QByteArray, QByteArray> pairs[] = {
        {Emf(Text("Symbol", u"a\uF070")), Emf(Text("", u"απ"))},
        {Emf(Text("No Such Font", u"\x2B\x4C", 0x10)), Emf(Text("No Such Font", u"Hi"))},
        {cyrillic(204, {2, 0xDFC6}), cyrillic(0, {4, 0x96D0, 0xAFD0})}};
    for (const auto& [coded, plain] : pairs) {
        // Two blank pictures would agree as well, so there must be ink.
        EXPECT_FALSE(InkOf(Play(coded).Image).isEmpty());
        EXPECT_LT(Difference(Play(coded).Image, Play(plain).Image).Share, 0.004);
    }
}

TEST(MetafileRecords, TextTurnsWithTheMappingAndKeepsToItsClip) {
    TRecords turned = Text("Arial", u"MM", 0, 900);
    EXPECT_LE(InkOf(Play(Emf(turned)).Image).bottom(), 50);
    // Goes before the text because it changes the mapping for what follows: y becomes 100 - y, so
    // the text's point stays at 50 while its direction turns from up to down.
    turned.insert(turned.begin(), {{17, 8}, {9, 1, -1}, {12, 0, 100}});
    EXPECT_GE(InkOf(Play(Emf(turned)).Image).top(), 50);
    EXPECT_EQ(InkOf(Play(Emf(Text("Arial", u"MM", 4))).Image).right(), 59);
}

TEST(MetafileRecords, WhatCannotBeDrawnIsNoSuccess) {
    const TNumbers dual{70, 16, 0x2B464D45, 0x14001, 12, 0}, plusEllipse{70, 16, 0x2B464D45, 0x400E, 12, 0};
    const TNumbers ellipse{42, 0, 0, 50, 50};
    TMemoryStream plusOnly(Emf({dual, plusEllipse}));
    EXPECT_EQ(TPXMetafile(plusOnly).Width(), 0);
    EXPECT_TRUE(Play(Emf({dual, plusEllipse, ellipse})).IsWhole);
    // Cuts off the end record of 20 bytes and the last 4 bytes of the ellipse.
    EXPECT_FALSE(Play(Emf({ellipse}).chopped(24)).IsWhole);
    // Announces 1000 points and holds none.
    EXPECT_FALSE(Play(Emf({ellipse, {3, 0, 0, 0, 0, 1000}})).IsWhole);
    EXPECT_FALSE(Play(Emf(Text("MT Extra", u"&"))).IsWhole);
    // If something is drawn outside the frame, the frame is wrong.
    EXPECT_TRUE(Play(Emf({ellipse, ellipse, {42, 200, 0, 250, 50}})).IsWhole);
    // Above, one ellipse of three was outside and the drawing still counted as whole; two of three
    // are too many.
    EXPECT_FALSE(Play(Emf({ellipse, {42, 200, 0, 250, 50}, {42, 300, 0, 350, 50}})).IsWhole);
}

TEST(MetafileRecords, PlaceableSizeComesFromItsUnits) {
    // 100 units at 480 per inch are 100 / 480 x 96 = 20 pixels.
    TMemoryStream file(Wmf({}, 480));
    EXPECT_EQ(TPXMetafile(file).Width(), 20);
}

// The frames are those of a fine grid, and the lines cross each other on a picture hardly larger than the
// pen.
TEST(MetafileRecords, FramesOfGridsAndLinesOfWidePensEnd) {
    constexpr int side = 1000, frames = 10, scribbles = 40, points = 3000;
    TNumbers grid;
    for (int i = 0; i < side; i += 2)
        grid = grid + TNumbers{i, 0, i + 1, side, 0, i, side - i % 7, i + 1};
    // 500 steps with two rectangles each make 1000: upright strips, and level ones that cross them
    // and end up to 6 units apart.
    const int64_t count = int64_t(grid.size()) / 4;
    const TNumbers frame =
        TNumbers{72,         0, 0, side, side, 32 + 16 * count, kBlackBrush, 1, 1, 32, 1, count,
                 16 * count, 0, 0, side, side} +
        grid;
    std::mt19937 random(1);
    TNumbers scribble{4, 0, 0, side, side, points};
    for (int i = 0; i < 2 * points; ++i)
        scribble.push_back(int64_t(random() % side));
    const TRecords finer{{17, 8}, {9, side, side}, {11, 100, 100}}; // units for the coordinates above
    TRecords framed = finer, scribbled = finer;
    framed.insert(framed.end(), frames, frame);
    // The pen is 200 of 1000 units wide, a fifth of the picture.
    scribbled.insert(scribbled.end(), {{38, 1, 0x10000, 200, 0, 255}, {37, 1}});
    scribbled.insert(scribbled.end(), scribbles, scribble);
    // Begins after the records are built, so only playing them is measured.
    const TProcessorTime taken;
    EXPECT_NE(Play(Emf(framed), side).Image.pixel(0, 0), kWhite);
    EXPECT_EQ(Play(Emf(scribbled), 128).Image.pixel(64, 64), kRed);
    EXPECT_LT(taken.Seconds(), 10);
}

TEST(MetafileRecords, IntricateClipsEnd) {
    std::mt19937 random(1);
    const auto any = [&] { return int64_t(random() % 100); };
    TRecords records;
    for (int i = 0; i < 2500; ++i) {
        // Drawn once and kept, since both corners of the 1 x 1 hole need the same point.
        const int64_t x = any(), y = any();
        records.push_back({29, x, y, x + 1, y + 1});
    }
    TNumbers scribble{3, 0, 0, 0, 0, 20000};
    for (int i = 0; i < 2 * 20000; ++i)
        scribble.push_back(any());
    // The path of 20000 points is intersected with a clip that already has up to 2500 holes. Only
    // success and time are checked, as the random shapes promise no particular pixel.
    records.insert(
        records.end(),
        {{59}, scribble, {60}, {67, 1}, {30, 5, 5, 95, 95}, {37, kBlackBrush}, {43, 0, 0, 100, 100}});
    const TProcessorTime taken;
    EXPECT_TRUE(Play(Emf(records), 300).IsWhole);
    EXPECT_LT(taken.Seconds(), 10);
}
