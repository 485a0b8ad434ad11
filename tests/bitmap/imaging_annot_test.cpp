// Tests the metadata block of imaging annotations.
#include "bitmap/metadata/imaging_annot.h"

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"

using namespace pixolan;

namespace {

// QByteArray copies the bytes, in the machine's own order, so the list may end with the call.
QByteArray Numbers(std::initializer_list<int32_t> numbers) {
    return {reinterpret_cast<const char*>(numbers.begin()), qsizetype(numbers.size() * 4)};
}

// Returns a block as 16-bit programs wrote it, with four more bytes after the length.
QByteArray OldBlock(const char* name, const QByteArray& data) {
    // The 12 counts the name, filled up with zeros to 8 bytes, and the 4 bytes of the length. The
    // zero after the length lies outside that count.
    return Numbers({6, 12}) + QByteArray(name).leftJustified(8, 0) + Numbers({int(data.size()), 0}) + data;
}

// The font height is the 13th number, at byte 48 of the 164. Zeros fill the rest.
QByteArray Mark(int kind, int fontHeight = 0) {
    return Numbers({5, 164}) +
           Numbers({kind, 10, 20, 30, 40, 0, 0, 0, 0, 0, 0, 0, fontHeight}).leftJustified(164, 0);
}

}

TEST(ImagingAnnot, ReadsEachMarkWithItsOwnBlocks) {
    // Five marks go in and four come out, because the second has no points and is dropped. The
    // third claims 1 << 30 points but carries two, and just these two are read.
    const QByteArray block = Numbers({0, 0}) + Mark(3) + OldBlock("OiAnoDat", Numbers({2, 2, 1, 2, 3, 4})) +
                             Mark(3) + // a mark without points
                             Mark(4) + OldBlock("OiAnoDat", Numbers({9, 1 << 30, 5, 6, 7, 8})) + Mark(7, 12) +
                             OldBlock("OiAnText", Numbers({0, 1000, 750, 2}) + "Hi") + Mark(10);
    TPXImagingAnnot annotations;
    annotations.LoadFromStandardBuffer(block);
    ASSERT_EQ(annotations.ObjectsCount(), 4);
    EXPECT_EQ(annotations.GetObject(0).points, (std::vector<TPoint>{{1, 2}, {3, 4}}));
    EXPECT_EQ(annotations.GetObject(1).points, (std::vector<TPoint>{{5, 6}, {7, 8}}));
    EXPECT_EQ(annotations.GetObject(2).text, "Hi");
    EXPECT_EQ(annotations.GetObject(2).attrib.lfFont.lfHeight, 120) << "16 pixels";
    EXPECT_EQ(annotations.GetObject(3).text, "");

    // A cut at any byte damages at least the last mark, so fewer than four may remain.
    for (qsizetype length = 0; length < block.size(); ++length) {
        annotations.Clear();
        annotations.LoadFromStandardBuffer(block.left(length));
        EXPECT_LT(annotations.ObjectsCount(), 4);
    }
}

TEST(ImagingAnnot, WritesWhatItReads) {
    TPXImagingAnnot written, read;
    TPXImagingObject picture, note;
    picture.attrib.uType = pxmkImage;
    picture.image = std::make_shared<TPXBitmap>(5, 3, clRed);
    note.attrib.uType = pxmkNote;
    note.text = "Note";
    written.AddObject(picture);
    written.AddObject(note);
    const QByteArray block = written.SaveToStandardBuffer();
    // The literal is split because \0 followed by the digit 2 would be read as one octal escape.
    EXPECT_TRUE(block.mid(30).startsWith(Numbers({2, 12}) + QByteArray("OiIndex\0\2\0\0\0"
                                                                       "2\0",
                                                                       14)))
        << "the number of marks";
    read.LoadFromStandardBuffer(block);
    ASSERT_EQ(read.ObjectsCount(), 2);
    EXPECT_EQ(read.GetObject(0).image->Pixels(4, 2), (TRGB{0, 0, 255}));
    EXPECT_EQ(read.SaveToStandardBuffer(), block);
}

TEST(ImagingAnnot, AMarkThatWasCutOffStaysAwayFromABorder) {
    TPXImagingAnnot annotations;
    annotations.AddObject({.attrib = {.uType = pxmkHollowRectangle, .lrBounds = {10, 10, 20, 20}}});
    TPXTurns page;
    const TPXPath whole = page.PathTo({100, 50});
    // The first step cuts off the left half of the page, and the second makes it 100 wide again
    // with an empty left half. The mark at 10 to 20 was in the lost half, so it is hidden but must
    // be kept for the way back.
    page.PutOnCanvas({-50, 0}, {50, 50});
    page.PutOnCanvas({50, 0}, {100, 50});
    annotations.Move(whole, page.PathTo({100, 50}));
    EXPECT_EQ(annotations.ObjectsCount(), 0);
    annotations.Move(page.PathTo({100, 50}), whole);
    EXPECT_EQ(annotations.ObjectsCount(), 1);
}

TEST(ImagingAnnot, ATextIsReadAlsoOnAPageThatIsTurned) {
    TPXImagingAnnot annotations;
    const TRect upperMargin{30, 0, 70, 10};
    annotations.AddObject({.attrib = {.uType = pxmkTypedText, .lrBounds = upperMargin}});
    // Maps (x, y) to (y, 100 - x). The centre of the text goes from (50, 5) to (5, 50). The text
    // stays 40 wide and 10 high, which would put its left side at -15, so it is pushed to 0.
    const QTransform toTheLeft(0, -1, 1, 0, 0, 100);
    const TPXPath upright{{{}, {100, 50}}}, turned{{toTheLeft, {50, 100}}};
    annotations.Move(upright, turned);
    EXPECT_EQ(annotations.GetObject(0).attrib.lrBounds, (TRect{0, 45, 40, 55}));
    // The pushed rectangle alone would lead back to a centre of (50, 20), so the result depends on
    // the place before the push.
    annotations.Move(turned, upright);
    EXPECT_EQ(annotations.GetObject(0).attrib.lrBounds, upperMargin);
}
