// Tests the stream format of the parameters.
#include <gtest/gtest.h>

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/dicom_tags.h"
#include "bitmap/metadata/imaging_annot.h"
#include "foundation/containers/dictionary.h"
#include "params/io_params.h"
#include "support/printing.h"

using namespace pixolan;

namespace {

QByteArray RecordOf(TIOParams& params) {
    TMemoryStream stream;
    params.SaveToStream(stream);
    return stream.Bytes();
}

// The literals set here are repeated in the checks of the first test, so change both together. The
// other tests use the result as parameters to be cleared and as a long record to cut.
void Fill(TIOParams& params) {
    // The three escaped bytes are the UTF-8 form of one character, so the name goes beyond ASCII.
    params.Filename = QString::fromUtf8("/\xE5\x86\x99.tif");
    params.SetImageIndex(3);
    params.EXIF_HasEXIFData = true;
    params.EXIF_Make = "Maker";
    params.EXIF_Block = "as the file had it";
    params.SetEXIF_FNumber(2.8);
    // EXIF keeps a latitude unsigned, with a separate north or south reference, so a negative
    // value tests the sign as well.
    params.SetEXIF_GPSLatitude(-12.5);
    params.SetXMP_Info("<x:xmpmeta><title>Rose</title></x:xmpmeta>");
    params.SetIPTC_Photoshop(5, "Title");
    // The temporary array lives until the end of this statement, so its pointer is good only
    // during the call.
    params.InitColorMap(2, std::array<TRGB, 2>{{{1, 2, 3}, {4, 5, 6}}}.data());
    params.SetTIFF_PhotoshopImageSourceData(std::make_unique<TMemoryStream>("layers"));
    params.DICOM_Tags().SetTagString(0x0010, 0x0010, "Doe^Jane");
    params.InputICCProfile().Assign_AdobeRGB1998();
    params.ImagingAnnot().AddObject({.attrib = {.uType = pxmkHollowRectangle}});
    // Of these two entries the password must stay out of the record, while the other must come
    // back.
    params.Dict().Insert("PDF:Password", "secret");
    params.Dict().Insert("Own", 7);
    params.GIF_LoopCount = 3;
    params.WIC_CodecInfo.Version = "the last value";
}

}

TEST(ParamsStream, BringsEverythingBackButPasswords) {
    TIOParams written, read;
    Fill(written);
    const QByteArray record = RecordOf(written);
    // The 23 bytes are a little-endian length of 15, the 15 letters of the marker and four more
    // bytes. The size is passed explicitly because the literal contains zero bytes.
    EXPECT_TRUE(record.startsWith(QByteArray("\x0F\0\0\0PXIOPARAMSMAGIC\x90\x33\0\0", 23)));
    // Values that control how an image is read, or are left over from another one, must not matter.
    read.SetImageIndex(9);
    read.GetMetaData = false;
    read.DICOM_Tags().SetTagString(0x0010, 0x0020, "other");
    // Trailing bytes show where loading stops. Asking for 9 bytes and getting just the 4 of "next"
    // proves that the record was consumed exactly.
    TMemoryStream stream(record + "next");
    read.LoadFromStream(stream, true);
    EXPECT_EQ(stream.ReadBytes(9), "next");

    EXPECT_EQ(read.Filename, written.Filename);
    EXPECT_EQ(read.TIFF_ImageIndex(), 3);
    EXPECT_EQ(read.EXIF_Make, "Maker");
    EXPECT_EQ(read.EXIF_Block, written.EXIF_Block);
    EXPECT_DOUBLE_EQ(read.EXIF_FNumber(), 2.8);
    EXPECT_DOUBLE_EQ(read.EXIF_GPSLatitude(), -12.5);
    EXPECT_EQ(read.XMP_Info(), written.XMP_Info());
    // This entry was never inserted by hand: it stems from the XMP text, and the recursive search
    // finds it below the top level.
    EXPECT_EQ(read.Dict().GetString("title", TPXKeySearch::Recursive), "Rose");
    EXPECT_EQ(read.Dict().GetInteger("Own"), 7);
    EXPECT_FALSE(read.Dict().HasKey("PDF:Password"));
    // Saving must leave the password in the source object.
    EXPECT_TRUE(written.Dict().HasKey("PDF:Password"));
    EXPECT_EQ(read.GIF_LoopCount, 3);
    EXPECT_EQ(read.Dict().Count(), written.Dict().Count() - 1) << "all but the password";
    EXPECT_EQ(read.IPTC_Photoshop(5), "Title");
    EXPECT_EQ(read.ColorMap()[1], (TRGB{4, 5, 6}));
    EXPECT_EQ(read.TIFF_PhotoshopImageSourceData()->ReadBytes(9), "layers");
    // Equal counts also show that the tag set on the target before loading is gone.
    EXPECT_EQ(read.DICOM_Tags().Count(), written.DICOM_Tags().Count());
    EXPECT_EQ(read.InputICCProfile().Raw(), written.InputICCProfile().Raw());
    EXPECT_EQ(read.ImagingAnnot().ObjectsCount(), 1);
    EXPECT_EQ(read.WIC_CodecInfo.Version, "the last value");
}

TEST(ParamsStream, AddsNoMetadata) {
    TIOParams written, read;
    // The target starts full, so loading an empty record has to clear it, not merely add nothing.
    Fill(read);
    TMemoryStream stream(RecordOf(written));
    read.LoadFromStream(stream, true);
    EXPECT_TRUE(written.ContainsInfo().IsEmpty());
    EXPECT_TRUE(read.ContainsInfo().IsEmpty());
    EXPECT_EQ(read.GIF_LoopCount, 0);

    written.EXIF_ImageDescription = "Only words";
    TMemoryStream words(RecordOf(written));
    read.LoadFromStream(words, true);
    EXPECT_EQ(read.EXIF_ImageDescription, "Only words");
    // A description alone must not turn on the EXIF flag.
    EXPECT_FALSE(read.EXIF_HasEXIFData);
}

// Older versions stored the description of a TIFF page separately from that of its EXIF data, which took
// precedence.
TEST(ParamsStream, OfTwoDescriptionsThatOfTheEXIFDataHolds) {
    for (bool hasEXIF : {true, false}) {
        TIOParams written, read;
        written.EXIF_Block = "as the file had it";
        written.EXIF_HasEXIFData = hasEXIF;
        written.EXIF_ImageDescription = "tags";
        QByteArray record = RecordOf(written);
        // Only the last occurrence is changed, so the two stored descriptions differ. The
        // replacement also has 4 letters, which keeps the stored lengths and offsets valid.
        record.replace(record.lastIndexOf("tags"), 4, "page");
        TMemoryStream stream(record);
        read.LoadFromStream(stream, true);
        EXPECT_EQ(read.EXIF_ImageDescription, hasEXIF ? "tags" : "page");
    }
}

TEST(ParamsStream, ReadsTheFirstVersion) {
    TMemoryStream stream;
    auto numbers = [&](std::initializer_list<int> values) {
        for (int value : values)
            stream.WriteValue(value);
    };
    auto zeros = [&](int count) { stream.WriteBytes(QByteArray(count, 0)); };
    numbers({0, 1});
    stream.WriteBytes("a\x05"); // name and type
    numbers({8, 3, 640, 480, 72, 72, 0});
    zeros(38 + 40 + 12 + 7); // TIFF, GIF, JPEG, PCX and BMP
    numbers({7, 7, 7, 7});   // icons and cursors
    zeros(5);
    numbers({9}); // PNG
    // Writing left the position at the end, so it must go back before loading.
    stream.SetPosition(0);
    TIOParams params;
    // Both start at 4 to show what loading touches: the hot spot must become 0, while the TGA
    // position keeps its 4.
    params.CUR_XHotSpot = params.TGA_XPos = 4;
    params.LoadFromStream(stream, false);
    EXPECT_EQ(params.Filename, "a");
    EXPECT_EQ(params.FileType, ioBMP);
    EXPECT_EQ(params.CUR_XHotSpot, 0);
    EXPECT_EQ(params.TGA_XPos, 4);
    EXPECT_EQ(params.PNG_Compression, 9);
    EXPECT_EQ(stream.Position(), stream.Size());
}

TEST(ParamsStream, ACutRecordRaises) {
    TIOParams params;
    Fill(params);
    const QByteArray record = RecordOf(params);
    // Lengths run 0, 13, 26 and so on, always short of the full size, so even an empty stream must
    // raise. The same object is reused after each failed load.
    for (qsizetype length = 0; length < record.size(); length += 13) {
        TMemoryStream cut(record.left(length));
        EXPECT_THROW(params.LoadFromStream(cut, true), EPlatformError) << length;
    }
}
