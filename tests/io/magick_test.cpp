// Tests the formats of the ImageMagick plug-in.
#include "codecs/bridges/magick.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "foundation/pxsettings.h"
#include "io/editing/fineness.h"
#include "io/editing/way_back.h"
#include "io/formats/detection.h"
#include "io/formats/format_methods.h"
#include "io/pixolanio.h"
#include "processing/pixolanproc.h"
#include "support/numbered_films.h"
#include "support/printing.h"
#include "tiny_format.h"

using namespace pixolan;

namespace {

constexpr TIOFileType ioMIFF = 0x200E;

class Magick : public testing::Test {
protected:
    Magick() { PXGlobalSettings().RegisterPlugIns({pxpiImageMagick}, false); }
    ~Magick() override {
        for (const auto& format : MagickFormats())
            UnregisterFileFormat(format.Typ);
        for (const auto& [type, methods] : fBuiltIn)
            if (methods.LoadFromFile)
                RegisterFormatMethods(type, methods);
        PXGlobalSettings().SetActivePlugIns(PXGlobalSettings().ActivePlugIns() - TPXPlugIns{pxpiImageMagick});
    }

    const std::map<TIOFileType, TPXFormatMethods> fBuiltIn = {{ioWEBP, MethodsOf(ioWEBP)},
                                                              {ioHEIF, MethodsOf(ioHEIF)}};
    QTemporaryDir fFolder;
    TPixolanIO fIO;
};

QByteArray Miff(const QByteArray& facts, const QByteArray& samples) {
    return "id=ImageMagick " + facts + "\n\f\n:\x1A" + samples;
}

}

TEST_F(Magick, RegistersItsRowsOnce) {
    const int count = PXGlobalSettings().FileFormatCount();
    TPXMiscPluginsImageMagick::RegisterPlugin({}, false, true);
    EXPECT_EQ(PXGlobalSettings().FileFormatCount(), count);
    EXPECT_EQ(GetFileTypeByExtension("webp"), ioPlugInWebP);
    EXPECT_FALSE(GetFileFormatInfoByType(ioPlugInPS));
    EXPECT_FALSE(GetFileFormatInfoByExtension("json")->ReadFunction);
}

TEST_F(Magick, LeavesFilmsToTheLibrary) {
    for (const char* film : {"h264.mp4::7", "mpeg1.mpg::7"}) {
        EXPECT_TRUE(fIO.LoadFromFile(Film(film), true)) << film;
        EXPECT_EQ(NumberShown(*fIO.PXBitmap()), 7) << film;
    }
}

TEST_F(Magick, ReadsPagesByContentWhateverTheName) {
    const QString name = fFolder.filePath("a;touch b[1]");
    WriteFile(name,
              Miff("columns=2 rows=1 depth=16 colorspace=Gray units=PixelsPerCentimeter resolution=300x300",
                   "\x12\x34\x56\x78") +
                  Miff("columns=1 rows=1 depth=8 colorspace=sRGB", "rgb"));
    EXPECT_EQ(GetFileImageCount(name), 2);
    ASSERT_TRUE(fIO.ParamsFromFile(name, ioMIFF));
    EXPECT_EQ(fIO.Params().DpiX(), 762);
    EXPECT_TRUE(fIO.Params().XMP_Info().contains("Geometry: 2x1\n  Resolution: 300x300"));
    fIO.SetNativePixelFormat(true);
    ASSERT_TRUE(fIO.LoadFromFileAuto(name));
    ASSERT_TRUE(fIO.PXBitmap()->IsSize(2, 1, px16g));
    EXPECT_EQ(fIO.PXBitmap()->Pixels_px16g(1, 0), 0x5678);
    ASSERT_TRUE(fIO.LoadFromFileAuto(name + "::1"));
    EXPECT_EQ(fIO.PXBitmap()->Pixels(0, 0), (TRGB{'b', 'g', 'r'}));
    EXPECT_FALSE(fIO.LoadFromFileAuto(name + "::2"));
}

TEST_F(Magick, ReadsAFileWithTheCoderOfItsRowOnly) {
    const QString name = fFolder.filePath("drawing.fits");
    WriteFile(name, "<svg xmlns='http://www.w3.org/2000/svg' width='4' height='4'/>");
    EXPECT_FALSE(fIO.LoadFromFile(name, GetFileTypeByFileName(name)));
}

TEST_F(Magick, LetsNoDrawingOpenAnotherFile) {
    const QString name = fFolder.filePath("drawing.msvg"), other = fFolder.filePath("private.ppm");
    const QByteArray start = "<svg xmlns:xlink='http://www.w3.org/1999/xlink' width='4' height='4'>";
    WriteFile(other, "P6 1 1 255 abc");
    WriteFile(name, start + "<rect width='2' height='2'/></svg>");
    EXPECT_TRUE(fIO.LoadFromFile(name, false));
    WriteFile(name, start + "<image width='2' height='2' xlink:href='" + other.toUtf8() + "'/></svg>");
    EXPECT_FALSE(fIO.LoadFromFile(name, false));
}

TEST_F(Magick, LeavesToTheLibraryWhatItOnlyReads) {
    fIO.PXBitmap()->Allocate(64, 48, clRed);
    for (const TIOFileType type : {TIOFileType(0), ioPlugInHEIF, ioHEIF}) {
        const QString name = fFolder.filePath(QString("%1.avif").arg(type));
        fIO.SaveToFile(name, type);
        EXPECT_TRUE(!fIO.Aborting() && TPixolanIO().LoadFromFile(name, false)) << type;
    }
    TMemoryStream stream;
    fIO.SaveToStream(stream, ioPlugInHEIF);
    EXPECT_TRUE(!fIO.Aborting() && stream.Size() > 0);
}

TEST_F(Magick, CostsNoMetadataWhereTheLibraryHasACodec) {
    for (const char* extension : {"webp", "heic", "avif"}) {
        const QString name = fFolder.filePath(QString("photo.") + extension);
        fIO.PXBitmap()->Allocate(64, 48, clRed);
        fIO.Params().EXIF_Artist = "Somebody";
        fIO.Params().EXIF_HasEXIFData = true;
        fIO.SaveToFile(name, 0);
        ASSERT_FALSE(fIO.Aborting()) << extension;
        for (const bool pixels : {false, true}) {
            TPixolanIO io;
            ASSERT_TRUE(pixels ? io.LoadFromFile(name, true) : io.ParamsFromFile(name, true)) << extension;
            EXPECT_EQ(io.Params().EXIF_Artist, "Somebody") << extension << pixels;
        }
    }
}

// The library's own codecs must still be used, as the plug-in ignores everything beside the pixels.
TEST_F(Magick, LeavesPhotographsTheirWayBack) {
    const QStringList types = BuildFileDialogFilter(true, pxsfImagesOnly, -1, 0, {}).split('|');
    for (const QString extension : {"webp", "heic", "avif"}) {
        SCOPED_TRACE(qPrintable(extension));
        EXPECT_FALSE(types.filter("." + extension, Qt::CaseInsensitive).isEmpty());
        const QString name = fFolder.filePath("photo." + extension);
        fIO.PXBitmap()->Allocate(64, 48, clRed);
        fIO.Params().SetImageQuality(0.95);
        fIO.SaveToFile(name, 0);
        TPixolanIO io;
        ASSERT_TRUE(io.LoadFromFile(name, true));
        EXPECT_EQ(WayBackInto(name, io), TWayBack::TurnedFile);
        TPixolanProc(*io.PXBitmap()).Negative();
        EXPECT_EQ(WayBackInto(name, io), TWayBack::WholeFile);
        io.Params().SetImageQuality(0.1);
        KeepQualityOfFile(name, io.Params());
        EXPECT_GT(io.Params().ImageQuality(), 0.8);
        EXPECT_EQ(TypeToPropose(io), GetFileTypeByFileName(name));
    }
}

TEST_F(Magick, WritesNoFilmsThatNobodyPlays) {
    for (const TIOFileType type : {0x200C, 0x2010}) {
        TMemoryStream stream;
        fIO.PXBitmap()->Allocate(64, 48, clRed);
        fIO.SaveToStream(stream, type);
        EXPECT_TRUE(fIO.Aborting()) << type;
    }
}

TEST_F(Magick, GetsNoDrawingsUnaskedButAPlugInForThemDoes) {
    const QString name = fFolder.filePath("drawing.svg");
    WriteFile(name, "<svg xmlns='http://www.w3.org/2000/svg' width='4' height='4'>"
                    "<rect width='4' height='4' fill='#102030'/></svg>");
    ASSERT_TRUE(fIO.LoadFromFile(name, false));
    EXPECT_EQ(fIO.Params().FileType, ioSVG);
    EXPECT_EQ(fIO.PXBitmap()->Pixels(1, 1).ToColor(), RGB(0x10, 0x20, 0x30));
    ASSERT_TRUE(fIO.LoadFromFile(name, TIOFileType(0)));
    EXPECT_EQ(fIO.Params().FileType, ioSVG) << "by its content";

    constexpr TIOFileType ioPlugIn = 4118;
    auto plugIn = std::make_unique<TPXFileFormatInfo>();
    plugIn->FileType = ioPlugIn;
    plugIn->ReadFunction = [](TStream&, TPXBitmap* bitmap, TIOParams&, TProgressRec&) {
        bitmap->Allocate(7, 7, clLime);
    };
    RegisterFileFormat(std::move(plugIn));
    EXPECT_TRUE(fIO.LoadFromFile(name, false));
    UnregisterFileFormat(ioPlugIn);
    EXPECT_EQ(fIO.PXBitmap()->Width(), 7);
}

TEST_F(Magick, WritesColorsAlphaAndBits) {
    const QString name = fFolder.filePath("picture.miff");
    fIO.PXBitmap()->Allocate(3, 2, px48RGB, 0x102030);
    fIO.PXBitmap()->SetAlpha(1, 1, 77);
    fIO.SaveToFile(name, 0);
    ASSERT_TRUE(!fIO.Aborting() && fIO.LoadFromFileAuto(name));
    EXPECT_EQ(fIO.PXBitmap()->Pixels(1, 1).ToColor(), TColor(0x102030));
    EXPECT_EQ(fIO.PXBitmap()->Alpha(1, 1), 77);

    fIO.PXBitmap()->Allocate(9, 1, px1g, 0);
    fIO.PXBitmap()->SetPixels_px1g(8, 0, true);
    fIO.SaveToFile(name, 0);
    ASSERT_TRUE(!fIO.Aborting() && fIO.LoadFromFileAuto(name) && fIO.PXBitmap()->IsSize(9, 1, px1g));
    EXPECT_TRUE(fIO.PXBitmap()->Pixels_px1g(8, 0) && !fIO.PXBitmap()->Pixels_px1g(7, 0));
}
