// Tests the registry of formats, the table of extensions, and the recognition of content.
#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/formats/format_methods.h"
#include "support/printing.h"
#include "support/test_data.h"
#include "tiny_format.h"

using namespace pixolan;

namespace {

// Each test calls the format functions directly and compares the results with values written out
// in the test, often in a table of cases whose text or name is printed on failure. The fixture
// keeps fTiny alive while a test body runs, so the cases that expect ioTINY run with that plug-in
// format present. The registry and the settings are global and outlive the fixture, so a test that
// changes them has to put them back before it ends.
class Formats : public testing::Test {
protected:
    TTinyFormat fTiny;
};

}

// An extension counts with or without its dot and in either case, so ".wmf" and "WmF" give the
// same type. Empty text, a lone dot and unknown extensions give 0 instead of an error.
TEST_F(Formats, AreFoundByExtension) {
    struct {
        const char* Extension;
        TIOFileType FileType;
    } cases[] = {
        {".wmf", ioWMF}, {"WmF", ioWMF},  {"eps", ioPS},   {"tny", ioTINY}, {"", 0},
        {".", 0},        {"mkv", ioMPEG}, {".wmv", ioWMV}, {"avi", 0},      {"txt", 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(GetFileTypeByExtension(c.Extension), c.FileType) << c.Extension;
    // The only dot belongs to the folder, so the file itself has no extension.
    EXPECT_EQ(GetFileTypeByFileName("/some.wmf/folder"), 0);
    EXPECT_TRUE(CanReadFileExtension("a.wmf", false));
    EXPECT_FALSE(CanReadFileExtension("a.ps", false)) << "can only be written";
    EXPECT_EQ(GetFileFormatExtension(ioPS, 1), "EPS");
    // An index behind the last extension gives empty text, so a caller can count upwards until
    // nothing comes back.
    EXPECT_EQ(GetFileFormatExtension(ioPS, 2), "");
    EXPECT_EQ(GetFileFormatInfoByType(ioPS)->SuitableExtension(), "ps");

    // Extensions that are assigned to the system's decoders take precedence.
    PXGlobalSettings().SetWICFileTypes("*.wmf;*.xyz");
    EXPECT_EQ(GetFileFormatInfoByExtension("wmf")->FileType, ioOtherWIC);
    // The setting is global. Unless it is emptied again, "wmf" would still lead to ioOtherWIC in
    // tests that run later in the same process.
    PXGlobalSettings().SetWICFileTypes("");
}

TEST_F(Formats, HaveTheirPlaceAmongTheOthers) {
    // The methods have to be copied before the format is unregistered, because registering it
    // again needs them. The format must then return to its old place between ioWMF and ioPS
    // instead of going to the end.
    const TPXFormatMethods methods = MethodsOf(ioTGA);
    UnregisterFileFormat(ioTGA);
    RegisterFormatMethods(ioTGA, methods);
    std::vector<TIOFileType> types;
    for (const auto& format : *PXGlobalSettings().FileFormats())
        types.push_back(format->FileType);
    // A type that is missing gives the end of the list, which is not less than any place, so it
    // can't pass on the left side of a comparison.
    auto at = [&](TIOFileType type) { return std::find(types.begin(), types.end(), type); };
    EXPECT_LT(at(ioWMF), at(ioTGA));
    EXPECT_LT(at(ioTGA), at(ioPS));
    EXPECT_LT(at(ioPS), at(ioTINY));
}

TEST_F(Formats, AreOfferedByFileDialogs) {
    const QString masks = GetFileFormatMasks(true, false, true);
    EXPECT_TRUE(masks.contains("*.jpeg;") && masks.endsWith("*.WMV"));
    EXPECT_EQ(GetFileFormatExtensionMasks(ioBMP).section(';', 0, 0), "*.bmp");
    const QString filter = "All (*.png;*.bmp)|*.png;*.bmp|PNG (*.png)|*.png|BMP (*.bmp)|*.bmp";
    // Entries are counted from 1 in pairs of label and masks. The first entry also contains *.bmp,
    // but the one for BMP alone, the third, is preferred. Type 0 matches none and gives 0.
    EXPECT_EQ(FindFilterIndexOfFileType(filter, ioBMP, true), 3);
    EXPECT_EQ(FindFilterIndexOfFileType(filter, 0, true), 0);
}

TEST_F(Formats, StayWithAFileThatGetsAnotherName) {
    const QTemporaryDir folder;
    // This is the only file in the folder. It holds PNG data, so "photo.png" is accepted for it,
    // while for "photo.jpg", which doesn't exist and is judged by its name, the old extension is
    // added.
    TPXBitmap(8, 8, px24RGB, clRed).Write(folder.filePath("misnamed.jpg"), ioPNG);
    const struct {
        const char *Old, *Typed, *New;
    } cases[] = {
        {"photo.jpg", "beach", "beach.jpg"},         {"PHOTO.JPG", "beach.", "beach.JPG"},
        {"photo.jpg", "photo.jpeg", "photo.jpeg"},   {"photo.jpg", "photo.v2", "photo.v2.jpg"},
        {"photo.jpg", "photo.png", "photo.png.jpg"}, {"misnamed.jpg", "photo.png", "photo.png"},
        {"film.mp4", "St. Ives", "St. Ives.mp4"},    {"album.zip", "album", "album.zip"},
        {"notes.txt", "notes.md", "notes.md"},       {"photo.jpg", "", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(NameForFile(folder.filePath(c.Old), c.Typed), c.New);
}

TEST_F(Formats, MakeTheFilterOfFileDialogs) {
    const QString jpeg = "JPEG Image (*.jpeg;*.jpg)|*.jpeg;*.jpg;*.jpe;*.jif;*.jfif",
                  own = "Mine|*.my;*.mine";
    const QStringList open = BuildFileDialogFilter(false, pxsfImagesAndVideos, ioJPEG, 2, own).split('|');
    // Four pairs of label and masks make eight parts: the preferred JPEG, the caller's own entry,
    // all images and all files.
    ASSERT_EQ(open.size(), 8);
    EXPECT_EQ(open.first(4).join('|'), jpeg + '|' + own);
    EXPECT_EQ(open[4], "All Image Files (*.jpeg;*.png;*.bmp;*.tiff;*.gif...)");
    // The label stops after five masks, but the masks themselves are complete and include the
    // caller's own.
    EXPECT_TRUE(open[5].startsWith("*.jpeg;*.jpg;*.png;") && open[5].endsWith(";*.wmv;*.my;*.mine"));
    EXPECT_EQ(open.last(2).join('|'), "All Files (*.*)|*.*");

    const QString save = BuildFileDialogFilter(true, pxsfImagesOnly, 0, 0, {});
    EXPECT_TRUE(save.startsWith(jpeg + "|Portable Network Graphics (*.png)|*.png|Windows Bitmap (*.bmp)|"));
    EXPECT_EQ(save.count("PostScript"), 1);
    EXPECT_FALSE(save.contains("*.cur") || save.contains("*.avi;") || save.contains("*.avi)") ||
                 save.contains("*.*"));

    const QString multi = BuildFileDialogFilter(false, pxsfMultiImagesOnly, 0, 0, {});
    EXPECT_TRUE(multi.startsWith("All Multi-Image Files (*.tiff;*.gif;*.ico;"));
    EXPECT_TRUE(multi.contains("|*.dcx") && !multi.contains("*.png"));
    EXPECT_TRUE(multi.contains("*.webp") && save.contains("*.webp"));
    // WebP is offered for opening several images and for saving one, but not for saving several.
    EXPECT_FALSE(BuildFileDialogFilter(true, pxsfMultiImagesOnly, 0, 0, {}).contains("*.webp"));
}

TEST_F(Formats, AreSavedByAFixedTable) {
    // Without flags, AVI and registered plug-ins give 0. Each flag adds its own group, and a name
    // without an extension gives 0 even with the registry.
    struct {
        const char* Name;
        unsigned Lookup;
        TIOFileType FileType;
    } cases[] = {
        {"a.JPG", elBuiltin, ioJPEG}, {"a.tar", elBuiltin, ioPlugInArchive},
        {"a.avi", elBuiltin, 0},      {"a.avi", elWithAVI, ioAVI},
        {"a.tny", elBuiltin, 0},      {"a.tny", elWithRegistry, ioTINY},
        {"a.pxn", elBuiltin, ioRAW},  {"a", elWithRegistry, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(GetBuiltinFileTypeByExtension(c.Name, c.Lookup), c.FileType) << c.Name;
}

TEST_F(Formats, AnOrdinaryTIFFMayHaveTheNameOfACamerasFile) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("scan.nef");
    ASSERT_TRUE(QFile::copy(TestData("tiff/lzw_predictor.tif"), name));
    for (const TDetectionMode mode : {dmContent, dmContentThenExtension})
        EXPECT_EQ(DetectFileFormat(name, mode), ioTIFF);
    TPXBitmap bitmap;
    EXPECT_TRUE(bitmap.Read(name));
}

TEST_F(Formats, AreRecognisedByContent) {
    // The padding gives short signatures enough data behind them, and in one case moves "<svg>"
    // 600 bytes away from the start.
    const QByteArray much(600, 'x');
    struct {
        const char* What;
        QByteArray Data;
        TIOFileType FileType;
    } cases[] = {
        {"GIF", "GIF89a" + much, ioGIF},
        {"GIF without anything behind", "GIF89a", 0},
        {"stream header", QByteArray("JFIF\0\0\0\0\1\0\0\0x", 13), ioJPEG},
        {"stream header alone", QByteArray("JFIF\0\0\0\0\1\0\0\0", 12), 0},
        {"PCX", "\x0A\x05\x01" + much, ioPCX},
        {"bitmap with a JPEG's first bytes among its pixels", "BM" + much.left(40) + "\xFF\xD8\xFF" + much,
         ioBMP},
        {"AVI", "RIFF1234AVI LIST" + much, ioAVI},
        {"SVG", "<?xml version=\"1.0\"?>\n<svg>", ioSVG},
        {"SVG too far away", much + "<svg>", 0},
        {"plug-in", TinyFile(1, 1, {}), ioTINY},
        {"nothing", "", 0},
    };
    for (const auto& c : cases) {
        // Other pictures may precede this one in a stream.
        TMemoryStream stream("GIF89a of an earlier picture" + c.Data);
        // The text in front is 28 bytes long and starts like a GIF. Detection that began at 0
        // instead of the current position would find a GIF in all cases, and it must leave the
        // position where it was for the decoder that follows.
        stream.SetPosition(28);
        EXPECT_EQ(DetectStreamFormat(stream), c.FileType) << c.What;
        EXPECT_EQ(stream.Position(), 28) << c.What;
    }
}
