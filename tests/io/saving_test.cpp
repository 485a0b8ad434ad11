// Tests that the old file stays until the new one is complete.
#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "io/pixolanio.h"
#include "support/full_disk.h"
#include "support/printing.h"
#include "tiny_format.h"

using namespace pixolan;

namespace {

class Saving : public testing::Test {
protected:
    // Members are initialized in the order of their declaration, so fFolder must stay ahead of
    // fFile, which asks it for a path. Both exist when this body writes the file that a save has
    // to replace or spare.
    Saving() { WriteFile(fFile, "the old picture"); }

    QTemporaryDir fFolder;
    const QString fFile = fFolder.filePath("picture.tny");
    TTinyFormat fTiny;
};

}

TEST_F(Saving, GoesByExtensionOrType) {
    TPixolanIO io;
    EXPECT_THROW(io.SaveToFile(fFile, 0), EPXException) << "there is nothing to save";
    io.PXBitmap()->Allocate(2, 1, px24RGB, 0x0000FF);
    io.SaveToFile(fFile, 0);
    EXPECT_FALSE(io.Aborting());
    EXPECT_EQ(ReadFile(fFile), TinyFile(2, 1, {0, 0, 255}));
    EXPECT_EQ(io.Params().Filename, fFile);

    TMemoryStream stream;
    io.SaveToStream(stream, ioTINY);
    EXPECT_EQ(stream.Bytes(), TinyFile(2, 1, {0, 0, 255}));
    io.SaveToStream(stream, 4711);
    EXPECT_TRUE(io.Aborting());
}

TEST_F(Saving, LeavesTheOpenPictureAsItIs) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(2, 1, px48RGB, 0x0000FF);
    io.SaveToFile(fFile, 0);
    // The file holds 8 bits a sample, so the 48-bit picture is converted for writing. That must
    // not touch the open picture, which would lose its depth.
    EXPECT_EQ(ReadFile(fFile), TinyFile(2, 1, {0, 0, 255}));
    EXPECT_EQ(io.PXBitmap()->PixelFormat(), px48RGB);
}

TEST_F(Saving, KeepsTheOldFileWhenItFails) {
    TPixolanIO io;
    // Noise, which no format can compress
    io.PXBitmap()->Allocate(250, 250, px24RGB);
    // The multiplication wraps at 32 bits, which is defined for unsigned numbers, and gives the
    // same noise in each run. The picture has 250 * 750 = 187500 bytes, far more than the 16384
    // given to the full disk.
    uint32_t noise = 1;
    for (int y = 0; y < 250; ++y)
        for (int i = 0; i < 750; ++i)
            io.PXBitmap()->Scanline(y)[i] = uint8_t((noise = noise * 1664525 + 1013904223) >> 24);

    for (const char* name : {"a.tny", "a.bmp", "a.gif", "a.jpg", "a.png", "a.svg"}) {
        const QString file = fFolder.filePath(name);
        WriteFile(file, "the old picture");
        auto expectFailure = [&](const char* what) {
            EXPECT_TRUE(io.Aborting()) << name << ": " << what;
            EXPECT_TRUE(ReadFile(file) == "the old picture") << name << ": " << what;
            EXPECT_EQ(io.Params().Filename, "") << name << ": " << what;
        };
        // At 100 percent the new content may be complete, yet a cancelled save still has to leave
        // the old file in place.
        for (const int at : {50, 100}) {
            io.OnProgress = [&](void*, int percent) {
                if (percent >= at)
                    io.SetAborting(true);
            };
            io.SaveToFile(file, 0);
            expectFailure(at == 100 ? "cancelled at the end" : "cancelled");
        }
        io.OnProgress = nullptr;

        try {
            // The disk goes out of scope before the checks, which read the file again. Whether a
            // stream error leaves SaveToFile or is handled inside, the state afterwards has to be
            // the same.
            TFullDisk disk(16384);
            io.SaveToFile(file, 0);
        } catch (const EStreamError&) {
        }
        expectFailure("the disk is full");
        EXPECT_TRUE(io.FailureText().contains("no room")) << name << ": " << qPrintable(io.FailureText());
        QFile::remove(file);
    }
    // With the targets removed, a temporary file that a failed save left behind would show up
    // here, even a hidden one.
    EXPECT_EQ(QDir(fFolder.path()).entryList(QDir::Files | QDir::Hidden), QStringList{"picture.tny"});
}

TEST_F(Saving, WritesPicturesAsText) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(2, 1, px24RGB, 0xFFFFFF);
    io.PXBitmap()->SetPixels(0, 0, {0, 0, 0});
    io.Params().Filename = "/some/where/my.own.tny";
    auto text = [&](TPXTextFormat format) {
        TMemoryStream stream;
        io.SaveToText(stream, ioTINY, format);
        return stream.Bytes();
    };
    // The folder is dropped and the dot within the name becomes an underscore. The 12 bytes are 4
    // for TINY, one each for width and height, and 2 * 3 for the pixels.
    EXPECT_EQ(text(pxtfPascal), "const\r\n"
                                "  my_own.tny_Size = 12;\r\n"
                                "  my_own.tny : array [0..my_own.tny_Size - 1] of byte = (\r\n"
                                "    $54,$49,$4E,$59,$02,$01,$00,$00,$00,$FF,$FF,$FF);\r\n");
    EXPECT_EQ(text(pxtfHex), "\\\\ Size=12\r\n"
                             "0x54,0x49,0x4E,0x59,0x02,0x01,0x00,0x00,0x00,0xFF,0xFF,0xFF\r\n");
    EXPECT_EQ(text(pxtfASCIIArt), "W \r\n");

    TMemoryStream address("data:image/tiny;base64," + text(pxtfBase64));
    TPixolanIO other;
    EXPECT_TRUE(other.LoadFromText(address, pxtfBase64));
    EXPECT_EQ(other.PXBitmap()->Pixels(1, 0), (TRGB{255, 255, 255}));
    EXPECT_THROW(other.LoadFromText(address, pxtfHex), EPXException);
}
