// The parameters of a list of images.
#include "params/multi_params.h"

#include <gtest/gtest.h>

#include "support/printing.h"

using namespace pixolan;

TEST(MultiParams, FollowsTheImages) {
    // Each update is applied to four images named A to D, and the text gives their order
    // afterwards, with "_" for a new image without a name. Inserting at 9 appends, moving to 7
    // goes to the end, and deleting at 4 does nothing. A group keeps the order in which it is
    // listed, and its target counts before the group is taken out: {0, 1} moved to 3 lands in
    // front of D.
    const struct {
        TIOMultiParams::TUpdate Update;
        const char* Order; // nullptr: refused
    } cases[] = {
        {{pxpuInsert, 1}, "A_BCD"},
        {{pxpuInsert, 9}, "ABCD_"},
        {{pxpuInsert, -1}, nullptr},
        {{pxpuDelete, 1}, "ACD"},
        {{pxpuDelete, 4}, "ABCD"},
        {{pxpuMove, 0, 2}, "BCAD"},
        {{pxpuMove, 0, 7}, "BCDA"},
        {{pxpuSwap, 0, 3}, "DBCA"},
        {{pxpuSwap, 0, 4}, nullptr},
        {{pxpuMoveGroup, 0, 0, {3, 1}}, "DBAC"},
        {{pxpuMoveGroup, 0, 3, {0, 1}}, "CABD"},
        {{pxpuMoveGroup, 0, 0, {1, 4}}, nullptr},
        {{pxpuAllocate, 0, 2}, "ABCD"},
    };
    for (const auto& [update, order] : cases) {
        TIOMultiParams list;
        list.Allocate(4);
        for (int i = 0; i < 4; ++i)
            list.GetParams(i)->Filename = QChar('A' + i);
        // A refused update throws, and the list has to be as it was before.
        try {
            list.UpdateEx(update.Operation, update.Index, update.ParamEx, update.IndexGroup);
        } catch (const EPXException&) {
        }
        QString found;
        for (int i = 0; i < list.Count(); ++i)
            found += list.GetParams(i)->Filename.leftJustified(1, '_');
        EXPECT_EQ(found, order ? order : "ABCD");
        // A refused update isn't recorded, but one that changes nothing is.
        EXPECT_EQ(list.GetLastOperation(true).Operation, order ? update.Operation : pxpuNone)
            << qPrintable(found);
    }
}

TEST(MultiParams, ANewImageIsEncodedLikeTheOneBefore) {
    TIOMultiParams list, longer;
    list.Allocate(2);
    list.GetParams(0)->TIFF_Compression = ioTIFF_LZW;
    list.GetParams(0)->SetEXIF_Orientation(6);
    // The second entry is asked for only after the first has its compression, which it takes over.
    // The orientation describes one picture and stays behind.
    EXPECT_EQ(list.GetParams(1)->TIFF_Compression, ioTIFF_LZW);
    EXPECT_LE(list.GetParams(1)->EXIF_Orientation(), 1);
    list.DuplicateCompressionInfo(true);
    EXPECT_LE(list.GetParams(1)->EXIF_Orientation(), 1);
    EXPECT_EQ(list.GetParams(2), nullptr);
    longer.Allocate(5);
    // The target had five entries, and the three extra ones have to go.
    longer.Assign(list);
    EXPECT_EQ(longer.Count(), 2);
}

TEST(PDFDates, MayEndAfterAnyPart) {
    // The time is taken as written: the offset of +01'00' doesn't move it, so noon stays .5.
    EXPECT_EQ(PDFDateToDateTime("D:20200229120000+01'00'"), 43890.5);
    EXPECT_EQ(PDFDateToDateTime("2020"), 43831);
    // A part must be complete, so "2020022" with one digit of the day gives 0, just as month 13
    // does.
    for (const char* none : {"", "D:", "D:20201301", "D:2020022", "yesterday"})
        EXPECT_EQ(PDFDateToDateTime(none), 0) << none;
}
