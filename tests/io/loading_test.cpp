// Tests the way from a file to a bitmap or a view.
#include <stdexcept>

#include <QScopeGuard>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "fake_view.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "params/multi_params.h"
#include "platform/controls/image_control.h"
#include "platform/graphics/canvas.h"
#include "support/printing.h"
#include "support/test_data.h"
#include "support/test_server.h"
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
        EXPECT_EQ(finished, 1) << c.Name;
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
    // A file with exactly that name takes precedence.
    EXPECT_TRUE(io.LoadFromFile(File("b.tny::7", fRed), true));
    EXPECT_EQ(io.Params().ImageIndex(), 0);
}

TEST_F(Loading, AnIndexFromANameOrASeekIsForThatFileAlone) {
    const QString pages = TestData("tiff/multipage.tif"), single = TestData("tiff/palette.tif");
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(pages + "::2", true));
    EXPECT_GT(io.LoadFromFileTIFF(single), 0);
    ASSERT_TRUE(io.LoadFromFile(TestData("gif/two_frames.gif"), true));
    ASSERT_EQ(io.Seek(pxioSeekLast), 1);
    EXPECT_TRUE(io.LoadFromFile(single, true));

    io.Params().SetImageIndex(2);
    ASSERT_TRUE(io.LoadFromFile(pages, true));
    EXPECT_FALSE(io.LoadFromFile(single, true)) << "the caller's own index stays";
}

TEST_F(Loading, AListGetsTheParametersOfEveryPage) {
    TIOMultiParams pages;
    ASSERT_TRUE(pages.Read(TestData("tiff/multipage.tif"), true));
    ASSERT_EQ(pages.Count(), 3);
    EXPECT_EQ(pages.GetParams(2)->ImageIndex(), 2);
    EXPECT_NE(pages.GetParams(0)->BitsPerSample, pages.GetParams(1)->BitsPerSample);
    EXPECT_FALSE(pages.Read(File("text", "no picture"), false));
}

TEST_F(Loading, ALoadWithoutPixelsChangesNothing) {
    QByteArray hugeScreen = ReadFile(TestData("gif/two_frames.gif"));
    hugeScreen.replace(6, 4, "\xFF\xFF\xFF\xFF");
    for (const QString& bad :
         {File("a.png", "no picture"), File("b.tny", "no picture"), File("c.gif", hugeScreen)}) {
        TPixolanIO io;
        const QString good = File("good.tny", fRed);
        ASSERT_TRUE(io.LoadFromFile(good, true));
        io.Params().EXIF_Make = "Maker";
        io.PXBitmap()->AlphaFill(7);
        io.PXBitmap()->Changed();
        EXPECT_FALSE(io.LoadFromFile(bad, true)) << qPrintable(bad);
        EXPECT_EQ(io.PXBitmap()->Alpha(0, 0), 7) << qPrintable(bad);
        EXPECT_TRUE(io.PXBitmap()->Modified()) << qPrintable(bad);
        EXPECT_EQ(io.Params().EXIF_Make, "Maker") << qPrintable(bad);
        EXPECT_EQ(io.Params().Filename, good) << qPrintable(bad);
    }
}

TEST_F(Loading, WhatAHandlerCallsOffChangesNothing) {
    TPixolanIO io;
    const QString good = File("good.tny", fRed), other = File("other.tny", TinyFile(7, 20, {}));
    ASSERT_TRUE(io.LoadFromFile(good, true));
    const int width = io.PXBitmap()->Width();
    io.OnProgress = [&](void*, int percent) { io.SetAborting(percent >= 50); };
    EXPECT_FALSE(io.LoadFromFile(other, true));
    EXPECT_EQ(io.PXBitmap()->Width(), width);
    EXPECT_EQ(io.Params().Filename, good);
}

TEST_F(Loading, TellsNoEnglishDetailsInOtherLanguages) {
    const QString bad = File("bad.jpg", "no picture");
    TPixolanIO io;
    EXPECT_FALSE(io.LoadFromFile(bad, true));
    EXPECT_EQ(io.FailureText(), bad + ": JPEG: there is no start marker");
    SetCustomizedWord(msEnglish, PXMsg_ItContainsNoPictureThatCanBeRead, "Kein Bild");
    const QScopeGuard english(ClearCustomizedWords);
    EXPECT_FALSE(io.LoadFromFile(bad, true));
    EXPECT_EQ(io.FailureText(), bad + ": Kein Bild");
}

TEST_F(Loading, SaysWhyAFileIsNoPicture) {
    TPixolanIO io;
    for (const QString& bad :
         {File("a.png", "no picture"), File("b.txt", "words"), File("missing", "x") + "."}) {
        bool failed = false;
        try {
            failed = !io.LoadFromFile(bad, true);
        } catch (const EFileError&) {
            failed = true;
        }
        EXPECT_TRUE(failed);
        EXPECT_TRUE(io.FailureText().contains(bad) && io.FailureText().size() > bad.size() + 5)
            << qPrintable(io.FailureText());
    }
    // Most programs write the list of pages last.
    EXPECT_FALSE(io.LoadFromFile(File("a.tif", QByteArray("II*\0\0\1\0\0", 8).leftJustified(99)), true));
    EXPECT_TRUE(io.FailureText().contains("cut off")) << qPrintable(io.FailureText());
    const QString good = File("good.tny", fRed);
    // This is what happens in a program that hasn't started the library.
    TPXFileFormatList* formats = PXGlobalSettings().FileFormats();
    PXGlobalSettings().SetFileFormats(nullptr);
    EXPECT_FALSE(io.LoadFromFile(good, true));
    PXGlobalSettings().SetFileFormats(formats);
    EXPECT_TRUE(io.FailureText().contains("TPXLibrary"));
    EXPECT_TRUE(io.LoadFromFile(good, true));
    EXPECT_EQ(io.FailureText(), "");
}

TEST_F(Loading, AnAddressThatGivesNothingIsNamedWithoutItsPassword) {
    TPixolanIO io;
    EXPECT_FALSE(io.LoadFromFile("http://joe:secret@127.0.0.1:1/a.png", true));
    EXPECT_TRUE(io.FailureText().contains("127.0.0.1:1/a.png")) << qPrintable(io.FailureText());
    EXPECT_FALSE(io.FailureText().contains("secret"));
}

TEST_F(Loading, ForgetsTheColourSpaceAndTheResolutionOfTheFileBefore) {
    for (TIOJPEGColorspace callers : {ioJPEG_YCbCr, ioJPEG_RGB}) {
        TPixolanIO io;
        io.Params().JPEG_ColorSpace = callers;
        ASSERT_TRUE(io.LoadFromFile(TestData("jpeg/gray.jpg"), true));
        EXPECT_EQ(io.Params().JPEG_ColorSpace, ioJPEG_GRAYLEV);
        io.Params().SetDpi(123); // as if the file had this resolution
        ASSERT_TRUE(io.LoadFromFile(File("a.tny", fRed), true));
        EXPECT_EQ(io.Params().JPEG_ColorSpace, callers);
        EXPECT_EQ(io.Params().DpiX(), PXGlobalSettings().DefaultDpiX());
    }
}

TEST_F(Loading, AnXRayKeepsItsDepthWhateverWasDrawnBefore) {
    TPixolanIO io;
    io.SetNativePixelFormat(true);
    const std::function<void()> drawings[] = {
        [&] { ASSERT_TRUE(io.LoadFromFile(TestData("metafiles/figures.emf"), true)); },
        [&] {
            io.PXBitmap()->Canvas().FillRect({0, 0, 2, 2});
        }};
    for (const auto& draw : drawings) {
        draw();
        ASSERT_TRUE(io.LoadFromFile(TestData("dicom/grey12_rle.dcm"), true));
        EXPECT_EQ(io.PXBitmap()->PixelFormat(), px16g);
    }
}

TEST_F(Loading, FetchesAddressesAndResources) {
    const QByteArray pages = ReadFile(TestData("tiff/multipage.tif"));
    const QByteArray reply =
        "HTTP/1.1 200 OK\r\nContent-Length: " + QByteArray::number(pages.size()) + "\r\n\r\n" + pages;
    const TServer server({{"/pages.tif", reply}, {"/a::b/pages.tif", reply}});
    const TPXBitmap third(TestData("tiff/multipage.tif::2")), first(TestData("tiff/multipage.tif"));
    ASSERT_NE(first.GetHash(), third.GetHash());
    TPXBitmap bitmap;
    ASSERT_TRUE(bitmap.LoadFromFile(server.Url("/pages.tif::2").replace("//", "//joe:secret@"), true));
    EXPECT_EQ(bitmap.GetHash(), third.GetHash());
    EXPECT_EQ(bitmap.Filename(), server.Url("/pages.tif::2").replace("//", "//joe@"));
    ASSERT_TRUE(bitmap.LoadFromFile(server.Url("/a::b/pages.tif"), true));
    EXPECT_EQ(bitmap.GetHash(), first.GetHash());

    // Resources of this program are complete files.
    EXPECT_TRUE(bitmap.LoadFromResource(TestData("bmp/rle8.bmp"), ioBMP));
    EXPECT_TRUE(TPixolanIO().LoadFromResource(TestData("ico/bilevel.ico"), ioICO));

    // Resources of other modules can also be chosen by number.
    ASSERT_TRUE(bitmap.LoadFromResource(TestData("resources/resources.dll"), "Icon", 1));
    EXPECT_TRUE(bitmap.IsSize(256, 256));
    EXPECT_FALSE(bitmap.LoadFromResource(TestData("resources/resources.dll"), "Icon", 999));
}

TEST_F(Loading, GoesToAnImageControlWhileItLives) {
    TPixolanIO io;
    {
        TImage image;
        io.SetAttachedTImage(&image);
        ASSERT_TRUE(io.LoadFromFile(File("a.tny", fRed), true));
        EXPECT_EQ(image.Bitmap().Width(), 3);
        EXPECT_EQ(image.Bitmap().ScanLine(1)[2], 255);
    }
    EXPECT_EQ(io.AttachedTImage(), nullptr);
    EXPECT_TRUE(io.LoadFromFile(File("a.tny", fRed), true));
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
        EXPECT_EQ(view.Told, QStringList({"work 0", "update", "loaded", "work 1"}));
        EXPECT_FALSE(view.Modified);
    }
    // Without the view, the component has a bitmap of its own.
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
