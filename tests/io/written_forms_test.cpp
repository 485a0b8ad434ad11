// Tests that a saved picture looks as it was shown, whatever the form of the file that it, or the picture
// before it, came from.
#include <QDir>
#include <QImage>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "bitmap/metadata/dicom_tags.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/shell.h"

using namespace pixolan;

namespace {

constexpr int Width = 48, Height = 36;

// The script runs in the folder of the suite, and SetUpTestSuite lists what it leaves there, so a
// line added here adds a source to each test that loops over fSources. The shell splits the
// unquoted $size and $veil into words but doesn't parse them again, which is why the parentheses
// within $veil need no backslash while those of the icon do.
constexpr char MakeSources[] = R"(
size="-size 48x36"
convert $size xc:yellow -fill red +antialias -draw 'rectangle 9,9 30,30' two.gif
convert $size -seed 7 plasma:fractal -alpha set -fill none -draw 'color 0,0 point rectangle 0,0 9,35' -colors 256 full.gif
convert $size -seed 3 plasma:fractal -threshold 50% -compress Group4 fax.tif
convert $size gradient: -depth 8 grey.jpg
convert $size gradient: -depth 16 grey16.png
convert $size gradient:red-blue -depth 16 -define png:color-type=2 rgb16.png
veil="( $size gradient:white-gray20 -rotate 180 ) -alpha off -compose copyopacity -composite -depth 16"
convert $size gradient:red-blue $veil rgba16.png
convert $size gradient:red-blue -depth 8 -colorspace CMYK -compress zip inked.tif
convert $size gradient:lime-blue -depth 8 -alpha set -channel A -fx 'i/w' +channel rgba.png
convert $size gradient:red-blue -depth 8 -compress jpeg jpeg.tif
convert $size xc:black -fill white -draw 'circle 20,20 20,6' \( -clone 0 -resize 16x12! \) icon.ico
convert $size gradient:red-blue -depth 8 -colors 9 -repage 200x200+70+90 frame.gif
)";

// The tests share one folder, and the sources are listed before the first of them runs, so files
// written later don't join the list. They must not take the name of a source, though, or the tests
// after them would load something else.
class WrittenForms : public testing::Test {
protected:
    static void SetUpTestSuite() {
        fFolder = std::make_unique<QTemporaryDir>();
        PXGlobalSettings().SetUseCMYKProfile(false); // other programs don't know the profile of a press
        Run(MakeSources);
        // Each entry of the palette has its own alpha.
        QImage soft(Width, Height, QImage::Format_Indexed8);
        // Column 0 is fully transparent and column 47 gets red 208, blue 188 and alpha 235. The
        // factor 5 keeps alpha within a byte up to a Width of 52.
        for (int i = 0; i < Width; ++i)
            soft.setColor(i, qRgba(255 - i, 40, 4 * i, 5 * i));
        // The index of a pixel is its column, so each entry is seen over the full height.
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x)
                soft.setPixel(x, y, uint(x));
        soft.save(fFolder->filePath("soft.png"));
        // The list is taken last, so that it includes soft.png.
        fSources = QDir(fFolder->path()).entryList(QDir::Files);
    }
    static void TearDownTestSuite() {
        fFolder.reset();
        // The settings are global and outlive the suite. The value is set to true, not to one
        // remembered from before.
        PXGlobalSettings().SetUseCMYKProfile(true);
    }

    // Scripts run inside the folder and can use bare file names, while the calls of the library
    // need the full path. The folder must exist already.
    static QByteArray Run(const QString& script) { return Shell(fFolder->path(), script); }

    // A pointer, because the folder is to be made when the suite starts and deleted with its files
    // when the suite ends, not when the program does.
    static inline std::unique_ptr<QTemporaryDir> fFolder;
    static inline QStringList fSources;
};

// Returns red, green and blue of each pixel.
QByteArray OnWhite(const TPXBitmap& picture) {
    // The conversions below change the picture, so they are done on a copy and the caller's
    // picture keeps its format.
    TPXBitmap colors(picture);
    colors.SetAlphaLocation(iaAlphaChannel);
    colors.SetPixelFormat(px24RGB);
    QByteArray samples;
    for (int y = 0; y < colors.Height(); ++y)
        for (int x = 0; x < colors.Width(); ++x) {
            const TRGB color = colors.Pixels_px24RGB(x, y);
            // Without an alpha channel a pixel counts as opaque. Adding 127 rounds the blend to
            // the nearest value: a sample of 100 at alpha 128 gives (12800 + 32385 + 127) / 255 =
            // 177, and alpha 0 gives 255, the white page.
            const int alpha = colors.HasAlphaChannel() ? colors.Alpha(x, y) : 255;
            for (int sample : {color.r, color.g, color.b})
                samples += char((sample * alpha + 255 * (255 - alpha) + 127) / 255);
        }
    // The samples follow each other row by row, three bytes a pixel without padding, as in the raw
    // rgb output of convert with which they are compared.
    return samples;
}

// The result is the mean absolute difference of a sample, from 0 to 255. Different sizes give 255,
// the worst value, so that they fail wherever the tolerance is lower. The arrays must not both be
// empty, because the sum is divided by their size.
double MeanDifference(QByteArrayView found, QByteArrayView wanted) {
    if (found.size() != wanted.size())
        return 255;
    double sum = 0;
    // The casts matter where char is signed: 255 would be read as -1 and seem to be just 1 away
    // from 0.
    for (qsizetype i = 0; i < wanted.size(); ++i)
        sum += std::abs(uint8_t(found[i]) - uint8_t(wanted[i]));
    return sum / double(wanted.size());
}

}

// A GIF has no translucent pixels. Laid over white, those of a smooth edge would be a rim on every other
// page. But a shadow can't be seen otherwise.
TEST_F(WrittenForms, SmoothFiguresHaveNoRimInAGIF) {
    Run(R"(
        convert -size 90x90 xc:none -fill navy -draw 'circle 45,45 45,9' figure.png
        convert figure.png -filter Lanczos -resize 50% smaller.png
        convert -size 90x90 xc:none -fill black -draw 'circle 45,45 45,20' -blur 0x8 shadow.png)");
    // The flag tells whether pale pixels are expected: not at the edges of the two figures, but in
    // the shadow, which consists of little else than soft transitions.
    for (const auto& [name, hasGreys] :
         {std::pair("figure.png", false), {"smaller.png", false}, {"shadow.png", true}}) {
        SCOPED_TRACE(name);
        TPXBitmap(fFolder->filePath(name)).Write(fFolder->filePath("a.gif"), ioGIF);
        // Qt reads the file, so a mistake shared by the library's own reader and writer can't go
        // unnoticed.
        const QImage saved(fFolder->filePath("a.gif"));
        // Navy and black both have a red of 0, so a red above 60 can only come from mixing with a
        // lighter page.
        int seen = 0, pale = 0;
        for (int y = 0; y < saved.height(); ++y)
            for (int x = 0; x < saved.width(); ++x)
                if (const QRgb color = saved.pixel(x, y); qAlpha(color) != 0) {
                    ++seen;
                    pale += qRed(color) > 60;
                }
        // This guards the next check, which an empty picture would pass for the two figures. Their
        // circle has a radius of 36 in 90 pixels, or the same at half the size, and covers about
        // half of the picture.
        EXPECT_GT(seen, saved.width() * saved.height() / 4);
        EXPECT_EQ(pale > 0, hasGreys);
    }
}

// Each source is loaded, changed and saved in each target format, with and without the native
// pixel format, which makes 13 * 5 * 13 * 2 = 1690 files. Another program then decodes them all in
// one run, and each is compared with the picture that was in memory.
TEST_F(WrittenForms, ShowWhatTheViewShowed) {
    const struct {
        const char* Name;
        void (*Make)(TPXBitmap&);
    } changes[] = {
        {"unchanged", [](TPXBitmap&) {}},
        {"reduced",
         [](TPXBitmap& picture) {
             TPixolanProc(picture).Resample(Width / 2, Height / 2, rfLanczos3, false);
         }},
        {"in black and white", [](TPXBitmap& picture) { TPixolanProc(picture).ConvertToBWThreshold(-1); }},
        {"with a red mark",
         [](TPXBitmap& picture) {
             // The format is changed first, because a picture of greys or with a palette may have
             // no red to paint with.
             picture.SetPixelFormat(px24RGB);
             picture.FillRect(2, 2, 12, 12, clRed);
         }},
        // The transparency increases to the left, with more pairs of grey and alpha than a palette has
        // entries.
        {"made translucent",
         [](TPXBitmap& picture) {
             // At a width of 48, alpha is 0 in column 0, 128 in column 12 and would be 256 in
             // column 24, where the minimum holds it at 255. So the left half fades and the right
             // half is opaque.
             picture.SetPixelFormat(px8g);
             for (int y = 0; y < picture.Height(); ++y)
                 for (int x = 0; x < picture.Width(); ++x)
                     picture.SetAlpha(x, y, std::min(255, 512 * x / picture.Width()));
         }},
    };
    // Tolerances are in steps of a sample from 0 to 255. The large ones leave room for lossy
    // compression and, in a GIF, for the palette and for pixels that are either opaque or
    // transparent.
    const struct {
        const char* Extension;
        double Tolerance; // of the mean difference
    } targets[] = {{"png", 0.7}, {"tif", 2.5}, {"tga", 0.5}, {"ico", 0.5}, {"bmp", 0.5},
                   {"ppm", 0.7}, {"gif", 8},   {"jpg", 12},  {"pcx", 0.5}, {"dcx", 0.5},
                   {"psd", 0.7}, {"j2k", 6},   {"jp2", 6}};

    // The expected samples are kept until all files are written, since decoding them happens in a
    // single run at the end.
    struct TSaved {
        QString Name;
        QByteArray Expected;
        double Tolerance;
    };
    std::vector<TSaved> files;
    QString list;
    for (const bool isNative : {false, true})
        for (const QString& source : fSources)
            for (const auto& change : changes)
                for (const auto& target : targets) {
                    // A new component for each file keeps the cases apart. What an earlier file
                    // may leave behind is the subject of the next test.
                    TPixolanIO io;
                    io.Params().NativePixelFormat = isNative;
                    ASSERT_TRUE(io.LoadFromFile(fFolder->filePath(source), true)) << qPrintable(source);
                    change.Make(*io.PXBitmap());
                    const QString name =
                        QString("%1, %2%3.%4")
                            .arg(source, change.Name, isNative ? ", native" : "", target.Extension);
                    // No type is passed, so the extension of the name has to tell the format.
                    io.SaveToFile(fFolder->filePath(name), 0);
                    EXPECT_FALSE(io.Aborting()) << qPrintable(name);
                    // A bare code stream doesn't tell whether its last channel is alpha.
                    const bool isUnclear = name.endsWith("j2k") && io.PXBitmap()->HasAlphaChannel();
                    // A tolerance of 255 can't be exceeded, so the colours of an unclear file
                    // aren't judged, but its size still counts for the position of the files after
                    // it.
                    files.push_back({name, OnWhite(*io.PXBitmap()), isUnclear ? 255 : target.Tolerance});
                    // The quotes protect the blanks and commas in the names. The suffix [0] takes
                    // just the first picture of a file, so that each adds exactly one to the
                    // output.
                    list += "'" + name + "[0]' ";
                }
    // Raw output has no headers: the pictures follow each other in the order of the list and can
    // be told apart only by their expected sizes. Removing alpha over white does the same as
    // OnWhite.
    const QByteArray seen =
        Run("convert " + list + "-background white -alpha remove -colorspace sRGB -depth 8 rgb:-");
    qsizetype at = 0;
    for (const TSaved& file : files) {
        const qsizetype size = file.Expected.size();
        // A file of the wrong size shifts all that follow, so the first name reported is the one
        // to look at. The assertion stops before a slice would reach past the end.
        ASSERT_LE(at + size, seen.size());
        EXPECT_LE(MeanDifference(QByteArrayView(seen).sliced(at, size), file.Expected), file.Tolerance)
            << qPrintable(file.Name);
        at += size;
    }
    // Bytes left over mean that some picture came out larger than expected.
    EXPECT_EQ(at, seen.size());
}

// Loading a file must replace all that the file before it left in the component. So each source is
// loaded after each source, itself included, and what is then saved must match, byte for byte,
// what a new component writes.
TEST_F(WrittenForms, AreThoseOfAFreshComponent) {
    const TIOFileType targets[] = {ioPNG, ioTIFF, ioGIF, ioJPEG, ioBMP,  ioPCX,
                                   ioTGA, ioPXM,  ioICO, ioPSD,  ioDICOM};
    for (const QString& source : fSources) {
        const auto save = [&](TPixolanIO& io, TIOFileType type) {
            EXPECT_TRUE(io.LoadFromFile(fFolder->filePath(source), true));
            // Set after loading, so that nothing from the file replaces it, and alike for both
            // components, so that the time of saving can't make the bytes differ.
            io.Params().TGA_Date = 0;
            // Otherwise each file gets its own number.
            io.Params().DICOM_Tags().SetTagString(0x0008, 0x0018, "1.2.3");
            TMemoryStream file;
            io.SaveToStream(file, type);
            EXPECT_FALSE(io.Aborting());
            return file.Bytes();
        };
        for (const TIOFileType type : targets) {
            TPixolanIO fresh;
            const QByteArray expected = save(fresh, type);
            for (const QString& before : fSources) {
                TPixolanIO used;
                ASSERT_TRUE(used.LoadFromFile(fFolder->filePath(before), true));
                // Comparing within EXPECT_TRUE keeps a failure from printing two whole files.
                EXPECT_TRUE(save(used, type) == expected)
                    << qPrintable(before) << ", then " << qPrintable(source) << " as type " << type;
            }
        }
    }
}

TEST_F(WrittenForms, KeepSixteenBitsBesideTransparency) {
    // The order counts: greya16.png is made from greya16.tif, which is made from rgba16.png.
    Run("convert rgba16.png -interlace PNG interlaced16.png; convert rgba16.png rgba16.tif;"
        "convert rgba16.png -colorspace gray -type GrayscaleAlpha greya16.tif;"
        "convert greya16.tif -define png:color-type=4 greya16.png;"
        // One colour of the file is marked as transparent.
        "convert rgba16.png -alpha off -transparent \"$(convert rgba16.png -alpha off -format "
        "'%[pixel:p{9,9}]' info:)\""
        "    -define png:color-type=2 key16.png");
    for (const char* name :
         {"rgba16.png", "interlaced16.png", "greya16.png", "key16.png", "rgba16.tif", "greya16.tif"}) {
        SCOPED_TRACE(name);
        TPixolanIO io;
        io.Params().NativePixelFormat = true;
        ASSERT_TRUE(io.LoadFromFile(fFolder->filePath(name), true));
        // The names of the grey files begin with g, and this letter selects the expected format.
        EXPECT_EQ(io.PXBitmap()->PixelFormat(), name[0] == 'g' ? px16g : px48RGB);
        io.SaveToFile(fFolder->filePath(QString("saved-") + name), 0);
        // Returns the peak difference between the original and the saved file as a fraction of the
        // full range, for the colours ("off") or for alpha ("extract"). The metric is printed like
        // "128 (0.00195)", and without parentheses its last word is the fraction. It arrives on
        // the error output, and compare fails when pictures differ, hence the redirection and "||
        // true".
        const auto difference = [&](const char* part) {
            return Run(QString("for file in %1 saved-%1; do convert $file -alpha %2 $file.miff; done;"
                               "compare -metric PAE %1.miff saved-%1.miff null: 2>&1 | tr -d '()' || true")
                           .arg(name, part))
                .split(' ')
                .last()
                .toDouble();
        };
        EXPECT_EQ(difference("off"), 0);
        // Alpha is kept in 8 bits, and rounding to them is off by half a step at most, 0.5 / 255
        // or about 0.002. The rest allows for the digits printed.
        EXPECT_LT(difference("extract"), 0.5 / 255 + 1e-4);
    }
}

TEST_F(WrittenForms, TranslucentGreysTakeNoRoomForColorsInAPng) {
    // The variable ends in "png:color-type", so "$veil=4" completes the option to
    // "png:color-type=4".
    Run("veil='( +clone -rotate 180 ) -alpha off -compose copyopacity -composite -define png:color-type'\n"
        "convert -size 40x300 gradient: $veil=4 -depth 8 grey.png\n"
        "convert grey.png -define png:color-type=6 colors.png; convert grey.png grey.tif\n"
        "convert grey.png -profile /usr/share/color/icc/ghostscript/default_rgb.icc"
        " -define png:color-type=6 profile.png\n"
        "convert -size 40x300 gradient: $veil=4 -depth 16 deep.png\n"
        "convert grey.png -fill red -draw 'point 0,150' -define png:color-type=6 spot.png");
    // The form is the bit depth and the colour type as exiftool prints them. Colours are expected
    // where they are needed: for a single red pixel, or for a profile that describes RGB.
    const struct {
        const char *Name, *Form;
    } cases[] = {{"grey.png", "8 Grayscale with Alpha"},  {"colors.png", "8 Grayscale with Alpha"},
                 {"grey.tif", "8 Grayscale with Alpha"},  {"profile.png", "8 RGB with Alpha"},
                 {"deep.png", "16 Grayscale with Alpha"}, {"spot.png", "8 RGB with Alpha"}};
    for (const auto& [name, form] : cases) {
        SCOPED_TRACE(name);
        TPixolanIO io;
        // A form that begins with 1 is one of 16 bits, which needs the native format.
        io.Params().NativePixelFormat = form[0] == '1';
        ASSERT_TRUE(io.LoadFromFile(fFolder->filePath(name), true));
        io.SaveToFile(fFolder->filePath("saved.png"), 0);
        EXPECT_EQ(Run("exiftool -s3 -BitDepth -ColorType saved.png").simplified(), form);
        // Deep alpha is rounded to 8 bits. One step of these is 257 of 65535, so the peak error is
        // about 128 and its text begins with "12". The other files must come back exactly, as "0
        // ".
        EXPECT_EQ(Run(QString("compare -metric PAE %1 saved.png null: 2>&1 || true").arg(name)).left(2),
                  form[0] == '1' ? "12" : "0 ")
            << "8 bits of alpha are kept";
    }

    // A palette has no room for every colour at every transparency.
    TPixolanIO io, again;
    ASSERT_TRUE(io.LoadFromFile(fFolder->filePath("spot.png"), true));
    io.PXBitmap()->SetPixelFormat(px8p);
    io.SaveToFile(fFolder->filePath("saved.png"), 0);
    ASSERT_TRUE(again.LoadFromFile(fFolder->filePath("saved.png"), true));
    // This pixel is translucent, with an alpha of about 85, and lies away from the red spot.
    EXPECT_EQ(again.PXBitmap()->Alpha(20, 100), io.PXBitmap()->Alpha(20, 100));
}

TEST_F(WrittenForms, HaveOneBitAgainWhereReadersDisagreeOnItsColors) {
    for (const TIOFileType type : {ioPCX, ioDCX, ioPSD, ioJP2, ioJ2K}) {
        TPixolanIO fax, again;
        ASSERT_TRUE(fax.LoadFromFile(fFolder->filePath("fax.tif"), true));
        fax.Params().J2000_ColorSpace = ioJ2000_GRAYLEV;
        // Saves to memory, so that the sizes of the results show how many bits a pixel took.
        const auto saved = [type](TPixolanIO& io) {
            TMemoryStream file;
            io.SaveToStream(file, type);
            return file.Bytes();
        };
        fax.Params().FileType = type; // as the dialog does while the name is being typed
        const QByteArray usual = saved(fax);
        // Saving twice must give the same size, or the first saving has changed the settings for
        // the second.
        EXPECT_EQ(saved(fax).size(), usual.size()) << type;
        fax.Params().AskForDepth(1, 1);
        const QByteArray asked = saved(fax);
        EXPECT_LT(asked.size(), usual.size()) << type;
        TMemoryStream file(asked);
        ASSERT_TRUE(again.LoadFromStream(file, type));
        EXPECT_EQ(again.PXBitmap()->PixelFormat(), px1g);
        EXPECT_TRUE(OnWhite(*again.PXBitmap()) == OnWhite(*fax.PXBitmap())) << type;
        // The second component wasn't asked for one bit. It has to take the depth from the file it
        // loaded.
        EXPECT_EQ(saved(again).size(), asked.size()) << type;
    }
}

// Programs that ignore the resolution would show the page flat.
TEST_F(WrittenForms, HaveTheHeightOfAFaxedPageWhereNothingElseTellsIt) {
    // Gives, for each frame, the size and the rounded red of the pixels in rows 10 and 13 of
    // column 8, where 0 is black and 1 is white.
    const auto looksOf = [](const QString& names) {
        return Run("for f in " + names + R"(; do
            convert $f -coalesce -format '%wx%h %[fx:round(p{8,10}.r)]%[fx:round(p{8,13}.r)];' info:; done)");
    };
    TPixolanIO fax;
    fax.PXBitmap()->Allocate(16, 12, px1g, clWhite);
    // Rows 0 to 5 of 12 are black. At 200 by 100 dots per inch each row has to be written twice,
    // so the border moves to row 12: row 10 is black and row 13 is white, hence "16x24 01;".
    fax.PXBitmap()->FillRect(0, 0, 15, 5, clBlack);
    fax.Params().UpdateDpi(200, 100);
    for (const QString name : {"a.gif", "a.webp", "a.heic", "a.avif", "a.jp2", "a.j2k", "a.tga", "a.pbm",
                               "a.wbmp", "a.dds", "a.ico", "a.svg"}) {
        fax.SaveToFile(fFolder->filePath(name), 0);
        EXPECT_EQ(looksOf(name), "16x24 01;") << qPrintable(name);
    }
    // A PNG does tell its resolution, so it keeps its 12 rows and the ratio of 2.
    fax.SaveToFile(fFolder->filePath("a.png"), 0);
    EXPECT_EQ(
        Run("identify -units PixelsPerInch -format '%wx%h %[fx:round(resolution.x/resolution.y)]' a.png"),
        "16x12 2");
    fax.SaveToFile(fFolder->filePath("a.dcm"), 0);
    // The spacing is in millimetres, that of the rows first: 25.4 / 100 = 0.254 and 25.4 / 200 =
    // 0.127.
    EXPECT_EQ(Run("exiftool -s3 -Rows -PixelSpacing a.dcm").simplified(), "12 0.254\\0.127");
    // The stretching is for the file alone. The picture in memory and its resolution must be as
    // before.
    EXPECT_EQ(fax.PXBitmap()->Height(), 12);
    EXPECT_EQ(fax.Params().DpiY(), 100);

    TPXMultiBitmap pages;
    for (int page : {0, 1}) {
        pages.AppendImage(*fax.PXBitmap());
        // Each page has parameters of its own, so the resolution has to be set for each.
        pages.Params(page)->UpdateDpi(200, 100);
    }
    TPixolanMIO(pages).SaveToFile(fFolder->filePath("pages.gif"), 0);
    EXPECT_EQ(looksOf("pages.gif"), "16x24 01;16x24 01;");

    fax.Params().SetImageIndex(1);
    EXPECT_EQ(fax.InsertToFileGIF(fFolder->filePath("pages.gif")), 3);
    EXPECT_EQ(looksOf("pages.gif"), QByteArray("16x24 01;").repeated(3));
    fax.CreateAVIFile(fFolder->filePath("a.avi"), 25, "DIB ", {});
    fax.SaveToAVI();
    // The file has to be closed before another program can read it whole.
    fax.CloseAVIFile();
    EXPECT_EQ(Run("ffprobe -v error -show_entries stream=width,height -of csv=p=0 a.avi").trimmed(), "16,24");
}

TEST_F(WrittenForms, AReducedLogoHasNoWhiteRimInAGif) {
    TPixolanIO logo;
    // The transparent pixels are red too, so resampling mixes red with red, and any other colour
    // in the file must come from the way it was written.
    logo.PXBitmap()->Allocate(90, 90, px24RGB, clRed, 0);
    logo.PXBitmap()->AlphaFillRect(30, 30, 59, 59, 255);
    TPixolanProc(*logo.PXBitmap()).Resample(50, 50, rfLanczos3, false);
    logo.SaveToFile(fFolder->filePath("logo.gif"), 0);
    // The opaque square of 30 pixels shrinks to 30 * 50 / 90 = 16.7. The pixels at its edge that
    // are covered only in part may not add a rim.
    EXPECT_EQ(Run("convert logo.gif -trim -format '%wx%h' info:"), "16x16") << "16.7 pixels a side";
    // Laid over red, the logo must vanish: a second colour would be the rim.
    EXPECT_EQ(Run("convert logo.gif -background red -flatten -format %k info:"), "1");
}

// Other programs use the size in the directory of the icon.
TEST_F(WrittenForms, PhotographsOfAListAreWholeInAnIcon) {
    TPXMultiBitmap photos;
    photos.AppendImage(TPXBitmap(400, 300, px24RGB, clRed));
    TPixolanMIO(photos).SaveToFile(fFolder->filePath("photos.ico"), 0);
    // The longer side is reduced to 256, the most an icon can have, and the other in proportion:
    // 300 * 256 / 400 = 192. A single colour shows that nothing was padded.
    EXPECT_EQ(Run("convert photos.ico -format '%wx%h %k' info:"), "256x192 1");
}

// Black letters have no colour, and must be printed without any.
TEST_F(WrittenForms, InksStayWhatTheyAre) {
    Run("convert -size 24x16 'xc:cmyk(0,0,0,255)' -fill 'cmyk(200,0,40,10)' -draw 'rectangle 0,0 15,15'"
        " -quality 100 -profile /usr/share/color/icc/ghostscript/default_cmyk.icc press.jpg");
    TPixolanIO io;
    io.SetNativePixelFormat(true);
    ASSERT_TRUE(io.LoadFromFile(fFolder->filePath("press.jpg"), true));
    // Column 20 lies in the part with black ink alone, column 4 in the rectangle with coloured
    // inks. The description of the profile is included, so losing the profile fails as well.
    const auto inksOf = [](const QString& name) {
        return Run("convert " + name + R"( -format '%[icc:description]: %[fx:round(255*p{20,8}.c)]
            %[fx:round(255*p{20,8}.k)] %[fx:round(255*p{4,8}.c)] %[fx:round(255*p{4,8}.y)]' info:)")
            .simplified();
    };
    const QByteArray original = inksOf("press.jpg");
    // Makes sure that the original has no cyan and full black there, since the comparisons below
    // would mean little otherwise.
    EXPECT_TRUE(original.contains(": 0 255 ")) << original.constData();
    for (const TIOJPEGColorspace colors : {ioJPEG_CMYK, ioJPEG_YCbCrK}) {
        io.Params().JPEG_ColorSpace = colors;
        io.Params().JPEG_Quality = 100;
        io.SaveToFile(fFolder->filePath("saved.jpg"), 0);
        EXPECT_EQ(inksOf("saved.jpg"), original) << colors;
    }
    // This colour space has no inks, so here the picture has to be converted.
    io.Params().JPEG_ColorSpace = ioJPEG_YCbCr;
    io.SaveToFile(fFolder->filePath("saved.jpg"), 0);
    EXPECT_EQ(Run("identify -format '%[colorspace]' saved.jpg"), "sRGB");
}

TEST_F(WrittenForms, AJpegOfRedGreenAndBlueTellsItsResolution) {
    TPixolanIO io, again;
    io.PXBitmap()->Allocate(32, 16, clRed);
    io.Params().UpdateDpi(600, 600);
    // The JFIF header, the usual place for the resolution of a JPEG, belongs to files in YCbCr or
    // grey, which makes RGB the case where it is easily lost.
    io.Params().JPEG_ColorSpace = ioJPEG_RGB;
    io.SaveToFile(fFolder->filePath("rgb.jpg"), 0);
    EXPECT_EQ(Run("exiftool -s3 -XResolution -ResolutionUnit rgb.jpg").simplified(), "600 inches");
    ASSERT_TRUE(again.LoadFromFile(fFolder->filePath("rgb.jpg"), true));
    EXPECT_EQ(again.Params().DpiX(), 600);
}

// Converting to the usual colours of a JPEG would lose as much again as the first compression.
TEST_F(WrittenForms, ATiffOfRedGreenAndBlueInJpegKeepsThem) {
    Run("convert -size 32x32 plasma:red-blue -compress jpeg rgb.tif");
    const QString name = fFolder->filePath("rgb.tif");
    TPixolanIO io;
    for (const auto& [format, photometric] : {std::pair(px24RGB, "2"), {px8g, "1"}}) {
        // Loads and saves under one name, so the second round starts from the file that the first
        // has written.
        ASSERT_TRUE(io.LoadFromFile(name, true));
        io.PXBitmap()->SetPixelFormat(format);
        io.SaveToFile(name, 0);
        // With -n the numbers of the tags are shown: compression 7 is JPEG, photometric
        // interpretation 2 is RGB and 1 is grey with black as zero.
        EXPECT_EQ(Run("exiftool -s3 -n -Compression -PhotometricInterpretation rgb.tif").simplified(),
                  QByteArray("7 ") + photometric);
    }
}

TEST_F(WrittenForms, GreysStayGreyWithoutTheirOpaqueAlphaChannelOrDepth) {
    for (const auto& [form, samples] :
         {std::pair("-alpha set -depth 8 -define tiff:alpha=unassociated", "2"), {"-depth 16", "1"}}) {
        Run(QString("convert -size 32x24 gradient: %1 greys.tif").arg(form));
        // Checks that the source really has the form to be tested: two samples with alpha, one
        // without.
        ASSERT_EQ(Run("exiftool -s3 -SamplesPerPixel greys.tif").simplified(), samples);
        const QString name = fFolder->filePath("greys.tif");
        TPixolanIO io;
        ASSERT_TRUE(io.LoadFromFile(name, true));
        io.PXBitmap()->Rotate(90);
        io.SaveToFile(name, 0);
        EXPECT_EQ(Run("exiftool -s3 -SamplesPerPixel greys.tif").simplified(), "1") << form;
    }
}

TEST_F(WrittenForms, InksOfAJpegKeepItsResolution) {
    Run("convert -size 16x16 xc:red -colorspace CMYK -density 300 -units PixelsPerInch inks.jpg");
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(fFolder->filePath("inks.jpg"), true));
    io.SaveToFile(fFolder->filePath("saved.jpg"), 0);
    // One line for each file, so the first checks the source itself. In CMYK, r and g stand for
    // cyan and magenta, and red is no cyan and full magenta: "0 1".
    const QByteArray look =
        Run("identify -format '%[colorspace] %xx%y %U %[fx:round(p.r)] %[fx:round(p.g)]\n'"
            " inks.jpg saved.jpg");
    EXPECT_EQ(look, QByteArray("CMYK 300x300 PixelsPerInch 0 1\n").repeated(2));
}

// Measured values are stretched to make them visible, but a part of such a picture doesn't become brighter.
TEST_F(WrittenForms, GreysWithAFractionKeepTheirBrightness) {
    const QString name = fFolder->filePath("numbers.tif");
    struct TCase {
        float Dark, Light;
        int Shown;
    };
    // Values from 0 to 1 are shown as they are, so 0.4 becomes 0.4 * 255 = 102 and isn't stretched
    // to white. Values of 200 and 400 are beyond that range, and the lightest becomes 255.
    for (const auto& [dark, light, shown] : {TCase{0.2f, 0.4f, 102}, {200, 400, 255}}) {
        TPixolanIO io, again;
        io.PXBitmap()->Allocate(2, 1, px32f);
        io.PXBitmap()->SetPixels_px32f(0, 0, dark);
        io.PXBitmap()->SetPixels_px32f(1, 0, light);
        io.SaveToFile(name, 0);
        ASSERT_TRUE(again.LoadFromFile(name, true));
        EXPECT_EQ(again.PXBitmap()->Pixels(1, 0).g, shown);
    }

    TPixolanIO fax;
    ASSERT_TRUE(fax.LoadFromFile(fFolder->filePath("fax.tif"), true));
    fax.PXBitmap()->SetPixelFormat(px32f);
    fax.SaveToFile(name, 0);
    // The metric counts the pixels that differ, so a page of black and white must survive the way
    // through fractions exactly.
    EXPECT_EQ(Run("compare -metric AE fax.tif numbers.tif null: 2>&1 || true"), "0");
}

// A sharp filter makes some pixels brighter than white.
TEST_F(WrittenForms, GreysWithAFractionKeepTheirBrightnessWhenResized) {
    for (const QString depth : {"32", "64"}) {
        SCOPED_TRACE(qPrintable(depth));
        Run("convert -size 40x30 xc:gray60 -fill white -draw 'rectangle 5,5 20,15' -alpha off -compress zip "
            "-define quantum:format=floating-point -depth " +
            depth + " edges.tif");
        TPixolanIO io, again;
        for (TPixolanIO* each : {&io, &again})
            each->SetNativePixelFormat(true);
        ASSERT_TRUE(io.LoadFromFile(fFolder->filePath("edges.tif"), true));
        TPXBitmap& picture = *io.PXBitmap();
        ASSERT_EQ(picture.PixelFormat(), px32f);
        EXPECT_NEAR(picture.Pixels_px32f(0, 0), 0.6, 0.01);
        TPixolanProc(picture).Resample(100, 75, rfLanczos3);
        // The range is computed on a copy, because the picture itself is compared with the saved
        // one below.
        TPXBitmap range(picture);
        range.AutoCalcBWValues();
        // Without values above 1 the test would prove nothing: they are what a writer might cut
        // off or scale down.
        EXPECT_GT(range.WhiteValue(), 1);
        const QString saved = fFolder->filePath("saved.tif");
        io.SaveToFile(saved, 0);
        ASSERT_TRUE(again.LoadFromFile(saved, true));
        EXPECT_TRUE(again.PXBitmap()->Equals(picture));
        EXPECT_EQ(WayBackInto(saved, again), TWayBack::WholeFile);
    }
}
