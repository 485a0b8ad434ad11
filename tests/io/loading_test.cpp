// The road from a file to a bitmap or a view.
#include <stdexcept>

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "fake_view.h"
#include "io/pixolanio.h"
#include "support/printing.h"
#include "tiny_format.h"

using namespace pixolan;

namespace {

class Loading : public testing::Test {
protected:
    QString File(const QString& name, const QByteArray& bytes) {
        WriteFile(fFolder.filePath(name), bytes);
        return fFolder.filePath(name);
    }

    QTemporaryDir fFolder;
    TTinyFormat fTiny;
    const QByteArray fRed = TinyFile(3, 2, {0, 0, 255});
};

constexpr TRGB Red = {0, 0, 255};

}

TEST_F(Loading, FindsOutWhatAFileIs) {
    struct {
        const char* Name;
        bool CheckUnknown;
        bool Loads;
    } cases[] = {
        {"right.tny", false, true}, {"wrong.jpg", false, false}, {"wrong.jpg", true, true},
        {"unknown", false, false},  {"unknown", true, true},
    };
    for (const auto& c : cases) {
        TPixolanIO io;
        int finished = 0;
        bool aborted = false;
        io.OnFinishWork = [&](void*) {
            ++finished;
            aborted = io.Aborting();
        };
        EXPECT_EQ(io.LoadFromFile(File(c.Name, fRed), c.CheckUnknown), c.Loads) << c.Name;
        EXPECT_EQ(io.Aborting(), !c.Loads) << c.Name;
        EXPECT_EQ(aborted, !c.Loads) << c.Name << ": as the notice says";
        EXPECT_GE(finished, 1) << c.Name;
        if (c.Loads) {
            EXPECT_EQ(io.PXBitmap()->Width(), 3) << c.Name;
            EXPECT_EQ(io.PXBitmap()->Pixels(2, 1), Red) << c.Name;
            EXPECT_EQ(io.Params().FileType, ioTINY) << c.Name;
        }
    }
}

TEST_F(Loading, TellsOnceThatNothingIsKnown) {
    TPixolanIO io;
    int finished = 0;
    io.OnFinishWork = [&](void*) { ++finished; };
    EXPECT_FALSE(io.LoadFromFile(File("text", "just some text"), true));
    EXPECT_EQ(finished, 1);
    EXPECT_FALSE(io.LoadFromFile("::2", TIOFileType(0)));
    EXPECT_FALSE(io.LoadFromBuffer(nullptr, 10, 0));
    EXPECT_TRUE(io.Aborting());
}

TEST_F(Loading, TakesTheNumberOfAPictureFromTheName) {
    TPixolanIO io;
    EXPECT_TRUE(io.LoadFromFile(File("a.tny", fRed) + "::2", true));
    EXPECT_EQ(io.Params().ImageIndex(), 2);
    // A file of just that name wins.
    EXPECT_TRUE(io.LoadFromFile(File("b.tny::7", fRed), true));
    EXPECT_EQ(io.Params().ImageIndex(), 2);
}

TEST_F(Loading, TriesTheContentAfterAReaderHasRaised) {
    auto raising = std::make_unique<TPXFileFormatInfo>();
    raising->FileType = 5001;
    raising->Extensions = "BAD";
    raising->InternalFormat = false;
    raising->ReadFunction = [](TStream&, TPXBitmap*, TIOParams&, TProgressRec&) {
        throw EPXException("not for me");
    };
    RegisterFileFormat(std::move(raising));
    TPixolanIO io;
    bool aborted = false;
    io.OnFinishWork = [&](void*) { aborted = io.Aborting(); };
    EXPECT_THROW(io.LoadFromFile(File("a.bad", "no picture"), true), EPXException);
    EXPECT_TRUE(aborted);
    EXPECT_THROW(io.LoadFromFile(fFolder.filePath("missing.tny"), true), EFileError);
    UnregisterFileFormat(5001);
}

TEST_F(Loading, GoesToWhatIsAttached) {
    TPXBitmap bitmap;
    TPixolanIO io(bitmap);
    ASSERT_TRUE(io.LoadFromFile(File("a.tny", fRed), true));
    EXPECT_EQ(bitmap.Pixels(0, 0), Red);

    {
        TFakeView view;
        io.SetAttachedPixolan(&view);
        ASSERT_TRUE(io.LoadFromFile(File("a.tny", fRed), true));
        EXPECT_EQ(view.Bitmap.Pixels(0, 0), Red);
        EXPECT_EQ(view.Told, QStringList({
                                 "work 0",
                                 "update",
                                 "changed",
                                 "unmodified",
                                 "work 1",
                             }));
    }
    // The view is gone: the component has a bitmap of its own.
    EXPECT_EQ(io.AttachedPixolan(), nullptr);
    EXPECT_TRUE(io.LoadFromFile(File("a.tny", fRed), true));

    io.SetAttachedPXBitmap(nullptr);
    EXPECT_THROW(io.CheckBitmapAvailable(false), EPXException);
}

TEST_F(Loading, MakesPixelsSquare) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(100, 50, px24RGB, 0);
    io.Params().Width = 100;
    io.Params().Height = 50;
    io.Params().UpdateDpi(300, 150);
    io.AdjustDPI();
    EXPECT_EQ(io.PXBitmap()->Height(), 100);
    EXPECT_EQ(io.Params().DpiY(), 300);

    io.Params().UpdateDpi(65535, 2);
    io.AdjustDPI();
    EXPECT_EQ(io.PXBitmap()->Height(), 100) << "no room for more than a million rows";
}

TEST_F(Loading, ServesBitmapsThatLoadThemselves) {
    TIOParams params;
    TPXBitmap bitmap;
    ASSERT_TRUE(bitmap.Read(File("a.tny", fRed), &params));
    EXPECT_EQ(bitmap.Pixels(2, 1), Red);
    EXPECT_EQ(params.FileType, ioTINY);
    EXPECT_EQ(bitmap.FileType(), ioTINY);
    EXPECT_FALSE(bitmap.Read(File("b.tny", "nothing")));

    TPXBitmap copy;
    const QByteArray text = TPXBitmap(fFolder.filePath("a.tny")).AsBase64();
    EXPECT_TRUE(text.startsWith("image/tny;base64,")) << text.toStdString();
    copy.SetAsBase64(text);
    EXPECT_EQ(copy.Pixels(2, 1), Red);
    EXPECT_THROW(copy.SetAsBase64("image/tny;base64,AAAA"), EPXException);
}
