// Tests what all formats have in common: several pictures in one stream, an open picture that stays as it is,
// and metadata.
#include <gtest/gtest.h>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "io/pixolanio.h"
#include "platform/files/streams.h"

using namespace pixolan;

TEST(CodecFrame, ReadsPicturesThatFollowOneAnother) {
    TMemoryStream stream;
    TPixolanIO io;
    io.StreamHeaders = true;
    for (int width : {10, 20, 30}) {
        io.PXBitmap()->Allocate(width, 5, px24RGB, 0x808080);
        io.SaveToStream(stream, ioJPEG);
        ASSERT_FALSE(io.Aborting());
    }
    stream.SetPosition(0);
    for (int width : {10, 20, 30}) {
        ASSERT_TRUE(io.LoadFromStream(stream, 0));
        EXPECT_EQ(io.PXBitmap()->Width(), width);
    }
    EXPECT_EQ(stream.Position(), stream.Size());

    // A JPEG picture without a header can be read as well.
    TMemoryStream plain;
    io.StreamHeaders = false;
    io.SaveToStream(plain, ioJPEG);
    EXPECT_TRUE(plain.Bytes().startsWith("\xFF\xD8"));
    plain.SetPosition(0);
    io.StreamHeaders = true;
    EXPECT_TRUE(io.LoadFromStreamJpeg(plain));
    // A TIFF picture must have the header.
    plain.SetPosition(0);
    EXPECT_EQ(io.LoadFromStreamTIFF(plain), -1);
}

TEST(CodecFrame, ConvertsForTheFileOnly) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(4, 4, px48RGB, 0x123456);
    io.PXBitmap()->AlphaChannel()->Fill(77.0);
    for (TIOFileType type : {ioJPEG, ioGIF, ioBMP, ioPNG}) {
        TMemoryStream stream;
        io.SaveToStream(stream, type);
        EXPECT_FALSE(io.Aborting()) << type;
        EXPECT_EQ(io.PXBitmap()->PixelFormat(), px48RGB) << type;
        EXPECT_EQ(io.PXBitmap()->AlphaChannel()->Pixels_px8(1, 1), 77) << type;
    }
}

TEST(CodecFrame, PutsTheParametersIntoJpegMarkers) {
    // A resolution resource with a name of odd length, as image editors write it: 72 dots per inch
    const QByteArray resource = QByteArray("Photoshop 3.0\0", 14) + QByteArray("8BIM\x03\xED\x02", 7) + "ab" +
                                QByteArray("\0\0\0\0\x10\0\x48\0\0\0\1\0\1\0\x48\0\0\0\1\0\1", 21);
    TPixolanIO io;
    io.PXBitmap()->Allocate(4, 4, px24RGB, 0);
    io.Params().SetDpi(300);
    io.Params().JPEG_MarkerList().AddMarker(237, resource);
    io.Params().IPTC_Info().SetUserChanged(false);
    io.Params().SetXMP_Info("<x:xmpmeta/>");
    TMemoryStream stream;
    io.SaveToStream(stream, ioJPEG);
    ASSERT_FALSE(io.Aborting());
    EXPECT_TRUE(stream.Bytes().contains(QByteArray("\x01\x2C\0\0\0\1\0\1\x01\x2C\0\0\0\1\0\1", 16)));

    TPixolanIO other;
    stream.SetPosition(0);
    ASSERT_TRUE(other.LoadFromStream(stream, 0));
    EXPECT_EQ(other.Params().XMP_Info(), "<x:xmpmeta/>");
    EXPECT_EQ(other.Params().DpiX(), 300);

    // A damaged resource, whose size exceeds the marker, stays as it is.
    io.Params().JPEG_MarkerList().SetMarker(0, 237, resource.left(30));
    io.SaveToStream(stream, ioJPEG);
    EXPECT_FALSE(io.Aborting());
}
