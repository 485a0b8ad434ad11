// Compares each frame of an animation with what another program shows.
#include <QDir>
#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "support/shell.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// Returns all frames, one below the other, as red, green, blue and alpha.
QByteArray FramesOfReference(const QString& fileName) {
    QProcess convert;
    // Coalescing turns partial frames into full screens. All frames then take the same number of
    // bytes, and a frame is found by multiplying.
    convert.start("convert", {fileName, "-coalesce", "-depth", "8", "rgba:-"});
    convert.waitForFinished(-1);
    return convert.readAllStandardOutput();
}

// Colours of transparent pixels don't count.
int DifferentPixels(TPXBitmap& picture, const char* reference) {
    // The reference has to point to the first byte of a frame and hold four bytes for each pixel
    // of the picture, as it moves along with x and y.
    int different = 0;
    const TPXBitmap* alpha = picture.AlphaChannelOpt();
    for (int y = 0; y < picture.Height(); ++y)
        for (int x = 0; x < picture.Width(); ++x, reference += 4) {
            const TRGB pixel = picture.Pixels(x, y);
            const uint8_t opacity = alpha ? alpha->Pixels_px8(x, y) : 255;
            const auto* expected = reinterpret_cast<const uint8_t*>(reference);
            // The opacity has to agree in any case, the colours only where it isn't 0. TRGB starts
            // with blue, hence the reversed order.
            if (opacity != expected[3] || (opacity && pixel != TRGB{expected[2], expected[1], expected[0]}))
                ++different;
        }
    return different;
}

}

// Programs differ in what they show beside a frame that doesn't cover the screen.
TEST(Animation, PicturesOfDifferentSizesHaveNothingBesideThem) {
    const QTemporaryDir folder;
    Shell(folder.path(), "convert -size 60x40 xc:red a.gif; convert -size 20x60 xc:blue b.gif\n"
                         "convert -size 30x20 plasma: c.jpg");
    TPixolanMIO list;
    list.LoadFromFiles(
        QStringList{folder.filePath("a.gif"), folder.filePath("b.gif"), folder.filePath("c.jpg")}.join('|'));
    list.SaveToFile(folder.filePath("all.gif"));
    ASSERT_FALSE(list.Aborting());
    // The screen takes the largest width and the largest height, 60x60, with each picture centred.
    // The 60x40 picture covers rows 10 to 49, so it is opaque at 50,30 and transparent at 30,55.
    // The one of 20x60 covers columns 20 to 39 and is the reverse. The one of 30x20 covers columns
    // 15 to 44 and rows 20 to 39, so of the outer points only 17,30 is opaque.
    EXPECT_EQ(Shell(folder.path(),
                    "convert all.gif -coalesce -format '%wx%h %[fx:p{30,30}.a] %[fx:p{30,55}.a] "
                    "%[fx:p{50,30}.a] %[fx:p{17,30}.a]\n' info:"),
              "60x60 1 0 1 1\n60x60 1 1 0 0\n60x60 1 0 0 1\n")
        << "all have the same middle";
}

TEST(Animation, ALargerPictureThatIsPutInLeavesRoomBesideTheOthers) {
    const QTemporaryDir folder;
    Shell(folder.path(),
          "convert -size 30x20 xc:red xc:lime -loop 0 all.gif; convert -size 60x40 xc:blue large.png");
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(folder.filePath("large.png"), true));
    // The index counts from 0, so the blue picture goes between red and lime.
    io.Params().SetImageIndex(1);
    EXPECT_EQ(io.InsertToFileGIF(folder.filePath("all.gif")), 3);
    // The old frames keep their place at the top left while the screen grows to 60x40. Centred,
    // they would start at 15,10 and leave the point 5,5 transparent.
    EXPECT_EQ(Shell(folder.path(),
                    "convert all.gif -coalesce -format '%wx%h %[pixel:p{5,5}] %[fx:p{50,30}.a]\n' info:"),
              "60x40 srgba(255,0,0,1) 0\n60x40 srgba(0,0,255,1) 1\n60x40 srgba(0,255,0,1) 0\n");
}

TEST(Animation, LooksAtEachFrameAsElsewhere) {
    const QDir folder(TestData("animations"));
    for (const QString& name : folder.entryList({"*.gif"})) {
        const QString file = folder.filePath(name);
        const QByteArray reference = FramesOfReference(file);
        TPixolanIO io;
        ASSERT_TRUE(io.LoadFromFile(file, true)) << name.toStdString();
        const int count = io.Params().ImageCount();
        const int64_t frameSize = int64_t(io.PXBitmap()->Width()) * io.PXBitmap()->Height() * 4;
        // The comparisons below read at frameSize * index without checking, so the sizes have to
        // agree first.
        ASSERT_EQ(reference.size(), frameSize * count) << name.toStdString();
        auto expectFrame = [&](int index) {
            EXPECT_EQ(DifferentPixels(*io.PXBitmap(), reference.constData() + frameSize * index), 0)
                << name.toStdString() << " frame " << index;
        };
        expectFrame(0);
        for (int index = 1; index < count; ++index) {
            ASSERT_EQ(io.Seek(pxioSeekNext), index) << name.toStdString();
            expectFrame(index);
        }
        // A frame may build on those before it, so going back can't simply draw over what is
        // shown. This direction needs its own pass.
        for (int index = count - 2; index >= 0; --index) {
            ASSERT_EQ(io.Seek(pxioSeekPrior), index) << name.toStdString();
            expectFrame(index);
        }
        // The loop has ended at frame 0, so this jumps over all frames between, which still have
        // to leave their marks.
        ASSERT_EQ(io.Seek(pxioSeekLast), count - 1);
        expectFrame(count - 1);
    }
}

TEST(Parameters, AreReadWithoutThePicture) {
    const QString file = TestData("animations/dispose_prev.gif");
    TPixolanIO io;
    // A picture of 3x3 stands in the bitmap beforehand. That its width is still 3 afterwards shows
    // that only the parameters were read.
    io.PXBitmap()->Allocate(3, 3, px24RGB, 0);
    ASSERT_TRUE(io.ParamsFromFile(file, TIOFileType(0)));
    EXPECT_EQ(io.Params().FileType, ioGIF);
    EXPECT_EQ(io.Params().ImageCount(), 5);
    EXPECT_EQ(io.PXBitmap()->Width(), 3);
    // A wrong type given by the caller isn't corrected from the content. The call fails and clears
    // the type found before.
    EXPECT_FALSE(io.ParamsFromFile(file, ioPNG));
    EXPECT_EQ(io.Params().FileType, 0);
    EXPECT_FALSE(io.ParamsFromFile("/nowhere.gif", true));
    EXPECT_TRUE(io.Aborting());
}
