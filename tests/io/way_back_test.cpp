// Tests which pictures may be saved back into their files.
#include "io/editing/fineness.h"
#include "io/editing/way_back.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "bitmap/lists/multi_bitmap.h"
#include "bitmap/pxxBitmaps.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "platform/files/native_names.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/shell.h"
#include "support/test_data.h"

using namespace pixolan;

// Each sample goes through the same questions: which way leads back into the file, whether a
// failed load or a second look at the header changes the answer, and whether a copy of the picture
// gets the same one. A new sample needs a line in the script and one in the table.
TEST(WayBack, IsFoundWithoutHarmToWhatElseIsInTheFile) {
    const QTemporaryDir folder;
    // The damaged samples keep their length where they can: damaged.jpg has zeros in bytes 4097 to
    // 8192 and goes on with byte 8193 of the original, so only the contents tell of the damage. In
    // padded.jpg, the zeros stand before the last two bytes, the end marker, and do no harm. The
    // names with \xe9 are not valid UTF-8. The perl lines for the TIFF files replace a tag's
    // number in place, so no offset in the file moves.
    Shell(folder.path(), R"(
        convert -size 16x16 xc:red -quality 97 photo.jpg
        echo nothing > none.jpg
        cp photo.jpg $'caf\xe9.jpg'
        convert -size 64x64 plasma: whole.gif
        convert whole.gif whole.jpg
        for type in gif jpg; do head -c -99 whole.$type > half.$type; done
        convert -size 400x400 -seed 1 plasma: large.jpg
        (head -c 4096 large.jpg; head -c 4096 /dev/zero; tail -c +8193 large.jpg) > damaged.jpg
        # Here the zeros stand for more pixels than what they replace, and a rest of the data is left over.
        convert -size 400x400 -seed 1 xc:gray +noise Random noise.jpg
        (head -c 40000 noise.jpg; head -c 4096 /dev/zero; tail -c +44097 noise.jpg) > zeros.jpg
        (head -c -2 photo.jpg; head -c 512 /dev/zero; tail -c 2 photo.jpg) > padded.jpg
        (cat photo.jpg; printf '\0\0\0\030ftypmp42\0\0\0\0isommp42') > phone.jpg
        # Two pictures of one scene, or a photograph and its preview. The index stands behind the start.
        for kind in 2 1; do
            perl -0777 -ne 'BEGIN { $kind = shift } $index = "MPF\0II*\0" .
                pack("V v vvVV V V4 V4", 8, 1, 0xB002, 7, 32, 26, 0, 0x30000, length($_) + 64, 0, 0,
                     $kind << 16 | 2, length($_), length($_) + 54, 0);
                print "\xFF\xD8\xFF\xE2", pack("n", length($index) + 2), $index, substr($_, 2), $_' \
                $kind photo.jpg > kind$kind.jpg
        done
        convert -size 16x16 xc:red xc:blue moving.webp
        cp moving.webp $'caf\xe9.webp'
        convert -size 16x16 xc:red xc:blue -depth 8 pages.tif
        convert -size 400x400 pattern:checkerboard -compress group4 fax.tif
        convert -size 400x400 -seed 1 plasma: -colorspace gray -ordered-dither o8x8 -compress group4 page.tif
        (head -c 4096 page.tif; head -c 512 /dev/zero; tail -c +4609 page.tif) > faulty.tif
        head -c -999 pages.tif > half.tif # ends between two pages
        convert -size 16x16 xc:red xc:blue pages.dcx
        convert -size 16x16 xc:red -depth 8 one.ppm
        convert -size 17x3 pattern:checkerboard -compress none text.pbm
        (cat one.ppm; echo; cat one.ppm) > row.ppm
        (cat text.pbm text.pbm) > row.pbm
        convert -size 16x16 xc:red -depth 8 -compress none text.ppm
        (cat one.ppm; head -c 99 /dev/zero) > padded.ppm
        convert -size 16x16 xc:red xc:red xc:blue layers.psd
        cp layers.psd document.jpg
        convert -size 16x16 xc:gray -define png:bit-depth=16 -define png:color-type=0 deep.png
        # A text that is too long to be read when it is unpacked
        convert -size 16x16 xc:red small.png
        perl -MCompress::Zlib -0777 -ne '$text = "zTXtWorkflow\0\0" . compress("a" x 12e6);
            print substr($_, 0, 33), pack("N", length($text) - 4), $text, pack("N", crc32($text)), substr($_, 33)' \
            small.png > workflow.png
        convert -size 16x16 gradient: -depth 32 deeper.tif
        convert -size 16x16 gradient: -depth 16 -define quantum:format=signed signed.tif
        convert -size 16x16 gradient:gray20-gray70 -depth 32 -compress zip \
            -define quantum:format=floating-point tones.tif
        cp tones.tif heights.tif
        tiffset -u 341 heights.tif # which number is white
        convert -size 16x16 gradient: -depth 32 -compress zip -define quantum:format=floating-point shares.tif
        convert -size 16x16 xc:red -colorspace CMYK -depth 8 inks.tif
        convert -size 16x16 xc:red -depth 8 -alpha set -compress none infrared.tif
        tiffset -s 338 1 0 infrared.tif
        convert -size 16x16 xc:red -depth 8 -density 72 -units PixelsPerInch preview.tif
        tiffset -s 254 1 preview.tif
        perl -pi -e 's/\x28\x01\x03\0/\x4a\x01\x03\0/' preview.tif # the unit becomes a directory
        # Stacks of microscopes: planes that no directory tells of, and records beside the pages.
        plane() { convert -size 16x16 xc:gray -depth 8 -compress none -set comment $'ImageJ=1\nimages=3\n' "$@"; }
        plane plane.tif
        perl -pi -e 's/\x29\x01\x03\0/\x3c\x01\x03\0/' plane.tif # with a tag that makes all others go along
        plane -endian MSB pile-msb.tif
        convert -size 16x16 xc:gray -depth 8 -compress none -set comment '{"shape": [3, 16, 16], "truncated": true}' \
            pile-py.tif
        convert -size 16x16 xc:gray -depth 8 -compress none -set comment \
            "{\"info\": \"$(printf %300s)\", \"truncated\": true, \"shape\": [3, 16, 16]}" pile-info.tif
        plane TIFF64:pile-64.tif
        cp plane.tif pile.tif
        for stack in pile*.tif; do head -c 512 /dev/zero >> $stack; done
        perl -pe 's/\x0e\x01\x02\0/\x5d\x83\x02\0/' plane.tif > metamorph.stk
        perl -pe 's/\x0e\x01\x02\0/\x6c\x86\x02\0/' plane.tif > zeiss.lsm
        perl -0777 -pe 'substr($_, 8, 4) = "\x90\xc7\x43\x03"' plane.tif > manager.tif
        perl -0777 -pe 'substr($_, 8, 4) = "CR\2\0"' plane.tif > camera.tif)");
    // These two files come from the library itself: a TIFF file that carries a block of Photoshop
    // data beside its picture, and a HEIC file that serves as the base for the two samples below.
    TPixolanIO layered;
    layered.PXBitmap()->Allocate(16, 16, clRed);
    layered.Params().SetTIFF_PhotoshopImageSourceData(
        std::make_unique<TMemoryStream>(QByteArray(36, ' ') + "MIB8ryaL"));
    layered.SaveToFile(folder.filePath("layers.tif"), ioTIFF);
    layered.SaveToFile(folder.filePath("phone.heic"), 0);
    // phone.heic gets an empty box of 8 bytes at its end. In long.heic another box stands before
    // that one, with 1 as its size, which means that the real length follows in 64 bits: octal 22
    // is 18, the 16 bytes of the header and "AB". Only a reader that follows the long form gets to
    // the last box.
    Shell(folder.path(), R"(cp phone.heic long.heic; printf '\0\0\0\010mpvd' >> phone.heic
        printf '\0\0\0\1mdat\0\0\0\0\0\0\0\022AB\0\0\0\010mpvd' >> long.heic)");
    const struct {
        const char* Name;
        // What WayBackInto has to answer after a load that did not ask for the native pixel
        // format. Some of the files that get None here, such as deep.png and inks.tif, get
        // WholeFile further down, where the load asks for it.
        TWayBack Way;
        // What HoldsOnePictureAlone has to answer. It is independent of the way: half.jpg holds
        // one picture but can't be saved into, and pages.tif holds several but lets a single page
        // be replaced.
        bool IsAlone;
    } cases[] = {
        {"photo.jpg", TWayBack::WholeFile, true}, {"caf\xE9.jpg", TWayBack::WholeFile, true},
        {"whole.gif", TWayBack::WholeFile, true}, {"half.gif", TWayBack::None, true},
        {"half.jpg", TWayBack::None, true},       {"damaged.jpg", TWayBack::None, true},
        {"zeros.jpg", TWayBack::None, true},      {"padded.jpg", TWayBack::WholeFile, true},
        {"phone.jpg", TWayBack::None, true},      {"phone.heic", TWayBack::None, true},
        {"kind2.jpg", TWayBack::None, true},      {"kind1.jpg", TWayBack::WholeFile, true},
        {"moving.webp", TWayBack::None, false},   {"caf\xE9.webp", TWayBack::None, false},
        {"pages.tif", TWayBack::TiffPage, false}, {"pages.dcx", TWayBack::None, false},
        {"row.ppm", TWayBack::None, false},       {"row.pbm", TWayBack::None, false},
        {"text.ppm", TWayBack::WholeFile, true},  {"padded.ppm", TWayBack::WholeFile, true},
        {"text.pbm", TWayBack::WholeFile, true},  {"layers.psd", TWayBack::None, false},
        {"deep.png", TWayBack::None, true},       {"inks.tif", TWayBack::None, true},
        {"preview.tif", TWayBack::None, true},    {"layers.tif", TWayBack::None, false},
        {"infrared.tif", TWayBack::None, true},   {"document.jpg", TWayBack::None, false},
        {"half.tif", TWayBack::None, true},       {"fax.tif", TWayBack::WholeFile, true},
        {"faulty.tif", TWayBack::None, true},     {"plane.tif", TWayBack::WholeFile, true},
        {"pile.tif", TWayBack::None, false},      {"pile-msb.tif", TWayBack::None, false},
        {"pile-64.tif", TWayBack::None, false},   {"pile-py.tif", TWayBack::None, false},
        {"pile-info.tif", TWayBack::None, false}, {"metamorph.stk", TWayBack::None, false},
        {"zeiss.lsm", TWayBack::None, false},     {"manager.tif", TWayBack::None, false},
        {"long.heic", TWayBack::None, true},      {"small.png", TWayBack::WholeFile, true},
        {"workflow.png", TWayBack::None, true},
    };
    for (const auto& [native, way, isAlone] : cases) {
        // The names in the table are bytes as the file system has them, so they go through
        // NameFromNative. A plain conversion from UTF-8 would not find the files with \xE9.
        const QString name = folder.path() + "/" + NameFromNative(native);
        TPixolanIO io;
        // ASSERT_NE on two truth values demands that they differ: half.gif and faulty.tif must
        // fail to load, and all others must load, even damaged ones such as half.jpg. The checks
        // below run for the failed loads as well.
        ASSERT_NE(io.LoadFromFile(name, true), name.endsWith("half.gif") || name.endsWith("faulty.tif"))
            << native;
        TPixolanProc(*io.PXBitmap()).Negative(); // otherwise the file would still hold this picture
        EXPECT_EQ(WayBackInto(name, io), way) << native;
        // The object must not lose or change what it knows about the first file when another load
        // fails. Otherwise the answer for `name` would differ in the next line.
        EXPECT_FALSE(io.LoadFromFile(folder.filePath("none.jpg"), true));
        EXPECT_EQ(WayBackInto(name, io), way) << native << " after a load that has failed";
        ASSERT_TRUE(io.ParamsFromFile(name, false)) << native;
        EXPECT_EQ(WayBackInto(name, io), way) << native << " after its header was read again";
        EXPECT_EQ(HoldsOnePictureAlone(name), isAlone) << native;
        // Only files with a single picture are tried this way. The copy gets the parameters and
        // the pixels separately and never loads the file, so all that WayBackInto needs has to
        // travel with AssignParams.
        if (isAlone) {
            TPixolanIO shown; // gets its picture from a list
            shown.AssignParams(io);
            shown.PXBitmap()->Assign(*io.PXBitmap());
            EXPECT_EQ(WayBackInto(name, shown), way) << native;
        }
        // The JPEG files that reach this point are all made from photo.jpg, which was written with
        // a quality of 97, so one number fits them all.
        if (name.endsWith("jpg") && way == TWayBack::WholeFile) {
            KeepQualityOfFile(name, io.Params());
            EXPECT_EQ(io.Params().JPEG_Quality, 97) << native;
        }
    }

    // A picture that is taken out of a stack and saved under a new name must leave the stack's
    // marks behind, or its own file would be refused as well. Each round writes over
    // taken-out.tif. Injecting EXIF data into the stack itself has to fail, since that would
    // change a file whose other planes the library doesn't account for.
    for (const char* stack : {"/pile.tif", "/metamorph.stk", "/zeiss.lsm", "/manager.tif"}) {
        const QString name = folder.filePath("taken-out.tif");
        TPixolanIO io;
        ASSERT_TRUE(io.LoadFromFile(folder.path() + stack, true)) << stack;
        io.SaveToFile(name, ioTIFF);
        EXPECT_EQ(WayBackInto(name, io), TWayBack::WholeFile) << "the picture alone, out of " << stack;
        EXPECT_FALSE(io.InjectTIFFEXIF(folder.path() + stack, 0)) << stack;
    }
    // An object that has loaded nothing is enough here: the refusal has to come from the file, not
    // from what was read before.
    EXPECT_FALSE(TPixolanIO().InjectTIFFEXIF(folder.filePath("camera.tif"), 0));

    // The list loads the file in its own way, so this makes sure that the count of warnings
    // reaches the parameters of its entries, where a later save can find it.
    TPXMultiBitmap list;
    ASSERT_TRUE(list.Read(folder.filePath("damaged.jpg")));
    EXPECT_GT(list.Params(0)->JPEG_WarningTot, 0) << "what a list has of it is known to be damaged, too";

    // If a bitmap in memory holds everything that the file has, a save loses nothing.
    const auto expectNatively = [&](const QString& name, TWayBack way) {
        TPixolanIO io, shown; // `shown` gets its picture from a list
        io.Params().NativePixelFormat = true;
        ASSERT_TRUE(io.LoadFromFile(name, true)) << name.toStdString();
        EXPECT_EQ(WayBackInto(name, io), way) << name.toStdString();
        shown.Params().AssignWithPicture(io.Params());
        shown.PXBitmap()->Assign(*io.PXBitmap());
        EXPECT_EQ(WayBackInto(name, shown), way) << name.toStdString();
    };
    ASSERT_TRUE(TPXBitmap(16, 16, px24RGB, clTeal).Write(folder.filePath("own.dcm")));
    // deep.png and inks.tif were None in the table because a load without the native format
    // reduces them. Here nothing is reduced, so the whole file may be replaced.
    for (const char* name : {"/deep.png", "/inks.tif", "/shares.tif", "/tones.tif", "/own.dcm"})
        expectNatively(folder.path() + name, TWayBack::WholeFile);
    // Measured values would change, as the reader reduces their bits, shifts them, stretches them or shows
    // them through a window.
    for (const char* name : {"/deeper.tif", "/signed.tif", "/heights.tif"})
        expectNatively(folder.path() + name, TWayBack::None);
    expectNatively(TestData("dicom/signed16.dcm"), TWayBack::None);
    Shell(folder.path(), "rm caf*"); // Qt can't remove these files
}

// Goes through each format with and without the native pixel format. What counts is the depth of
// the bitmap in memory compared with that of the file: a bitmap with 8 bits per channel must not
// replace a file with more.
TEST(WayBack, IsNoneWhereTheFileKeepsFinerColorsThanASaveWould) {
    const QTemporaryDir folder;
    Shell(folder.path(), R"(
        convert -size 32x32 gradient:red-blue -depth 16 deep.png
        convert deep.png deep.tif
        convert deep.png deep.ppm
        convert deep.png -compress none text.ppm
        convert deep.png -colorspace gray deep.pgm
        ffmpeg -v error -i deep.png -frames:v 1 -pix_fmt yuv420p10le -c:v libaom-av1 -still-picture 1 deep.avif)");
    TPXBitmap deep;
    TIOParams native;
    native.NativePixelFormat = true;
    // Makes sure that the source really arrives with 16 bits per channel. With fewer, the files
    // written from it below would be shallow and the test would prove nothing.
    ASSERT_TRUE(deep.Read(folder.filePath("deep.png"), &native) && deep.PixelFormat() == px48RGB);
    for (const char* name : {"deep.jp2", "deep.j2k", "deep.jxr"})
        ASSERT_TRUE(deep.Write(folder.filePath(name))) << name;
    for (const char* fileName : {"deep.png", "deep.tif", "deep.ppm", "text.ppm", "deep.pgm", "deep.jp2",
                                 "deep.j2k", "deep.avif", "deep.jxr"}) {
        const QString name = folder.filePath(fileName);
        // The order matters. The round with false comes first and expects None for a bitmap of 8
        // bits, so it doesn't save and the file is still deep for the round with true, which may
        // write into it.
        for (const bool asRead : {false, true}) {
            TPixolanIO io;
            io.Params().NativePixelFormat = asRead;
            ASSERT_TRUE(io.LoadFromFile(name, true)) << fileName;
            io.PXBitmap()->FillRect(0, 0, 1, 1, clRed); // otherwise the pixels of a HEIF file would be kept
            // The AVIF writer always writes 8 bits.
            const bool isDeep = io.PXBitmap()->BitCount() / io.PXBitmap()->ChannelCount() > 8,
                       isWrittenSo = isDeep && !name.endsWith("avif");
            // The depth is taken per channel: px48RGB gives 48 / 3 = 16, which is more than 8,
            // while 24 bits in three channels give 8. The bitmap decides, not `asRead`, so a
            // reader that delivers fine colors unasked would be judged correctly, too.
            EXPECT_EQ(WayBackInto(name, io), isWrittenSo ? TWayBack::WholeFile : TWayBack::None)
                << fileName << asRead;
            // A promise of WholeFile is tested by keeping it: the file is saved and read again
            // natively, and must come back in the same pixel format.
            if (isWrittenSo) {
                TPXBitmap saved;
                io.SaveToFile(name, 0);
                EXPECT_TRUE(saved.Read(name, &native) && saved.PixelFormat() == io.PXBitmap()->PixelFormat())
                    << fileName;
            }
        }
        // Once the file itself has fewer bits, it can be saved into.
        ASSERT_TRUE(TPXBitmap(32, 32, clRed).Write(name)) << fileName;
        // A new object, so that nothing it knows stems from the deep file that had this name
        // before.
        TPixolanIO io;
        ASSERT_TRUE(io.LoadFromFile(name, true)) << fileName;
        EXPECT_TRUE(TakesWholeFile(WayBackInto(name, io))) << fileName;
    }
}

// Both files store the transparency in 16 bits, but only one needs them. Eight rows from 0 to
// 65535 are about 9362 apart, hexadecimal 2492, which 8 bits can't hold. In rough.tif the mask was
// rounded to 8 bits first, and a value such as 36 widens to 36 * 257 = 9252, hexadecimal 2424,
// which comes back from 8 bits unchanged. So the values have to be looked at, not just the depth
// that the file declares.
TEST(WayBack, IsNoneWhereOnly16BitsHoldTheTransparency) {
    const QTemporaryDir folder;
    Shell(folder.path(), R"(
        convert -size 32x8 gradient: -depth 16 fine.pgm
        convert -size 32x8 gradient: -depth 8 rough.pgm
        for mask in fine rough; do
            convert -size 32x8 xc:red $mask.pgm -alpha off -compose CopyOpacity -composite -depth 16 \
                -define tiff:alpha=unassociated $mask.tif
        done)");
    for (const char* fileName : {"fine.tif", "rough.tif"}) {
        const QString name = folder.filePath(fileName);
        TPixolanIO io;
        io.Params().NativePixelFormat = true;
        ASSERT_TRUE(io.LoadFromFile(name, true));
        EXPECT_EQ(WayBackInto(name, io), *fileName == 'f' ? TWayBack::None : TWayBack::WholeFile) << fileName;
    }
}

// The native pixel format is on in both cases, so the refusal can't come from a reduction that the
// caller could have avoided. volume.tif is an ordinary picture of one plane whose tag 32997 is set
// to a depth of 3, and that tag alone has to be enough.
TEST(WayBack, IsNoneWhereNegativeColorsOrPlanesOfAVolumeWouldBeLost) {
    const QTemporaryDir folder;
    Shell(folder.path(), R"(
        convert -size 16x16 plasma: -depth 16 -define quantum:format=signed signed.tif
        convert -size 16x16 gradient: -depth 8 volume.tif && tiffset -s 32997 3 volume.tif)");
    for (const char* fileName : {"signed.tif", "volume.tif"}) {
        const QString name = folder.filePath(fileName);
        TPixolanIO io;
        io.Params().NativePixelFormat = true;
        ASSERT_TRUE(io.LoadFromFile(name, true));
        EXPECT_EQ(WayBackInto(name, io), TWayBack::None) << fileName;
    }
}

// The usual quality would make a phone's photograph several times as large, and a finer one worse.
TEST(WayBack, AHeifPhotographStaysAsLargeAndAsFineAsItIs) {
    const QTemporaryDir folder;
    Shell(folder.path(), "convert -size 200x150 plasma: -depth 8 photo.png");
    const struct {
        const char* Coding;
        // What is expected on the library's own scale, in percent. For AVIF it equals the number
        // given to the encoder, but for HEIC the scales differ: 34 there corresponds to 43 here,
        // and 50 to 80.
        int QualityOfHEIC, QualityOfAVIF;
        // The default stands for the rows that name no chroma format.
        TIOJPEGCromaSubsampling Subsampling = ioJPEG_HIGH;
    } cases[] = {{"-q 34", 43, 34},
                 {"-q 50", 80, 50},
                 {"-q 90", 99, 90},
                 {"-q 68 -p chroma=444", 95, 68, ioJPEG_NONE},
                 {"-q 68 -p chroma=422", 95, 68, ioJPEG_MEDIUM},
                 {"-L", 100, 100}}; // lossless, in some versions except for half of the colour samples
    for (const auto& [coding, qualityOfHEIC, qualityOfAVIF, subsampling] : cases)
        for (const QString type : {"heic", "avif"}) {
            SCOPED_TRACE(coding + type.toStdString());
            const QString name = folder.filePath("photo." + type);
            Shell(folder.path(), QString("heif-enc %1 %2 photo.png -o photo.%3 2>&1")
                                     .arg(type == "avif" ? "-A" : "", coding, type));
            // Has to be taken before the save, which writes over the same file.
            const int64_t size = QFileInfo(name).size();
            TPixolanIO io;
            ASSERT_TRUE(io.LoadFromFile(name, true));
            // The size is handled after the quality, and both work on the same parameters. The
            // checks below see the joint result, which may be as low as 43 percent.
            KeepQualityOfFile(name, io.Params());
            KeepSizeOfFile(name, io.Params());
            // Lossless parameters count as a quality of 1, which is what the row with "-L"
            // expects. The tolerance allows for one step of a hundredth and some rounding.
            EXPECT_NEAR(io.Params().Lossless ? 1 : io.Params().ImageQuality(),
                        (type == "avif" ? qualityOfAVIF : qualityOfHEIC) / 100.0, 0.015);
            EXPECT_EQ(io.Params().JPEG_CromaSubsampling, subsampling);
            io.SaveToFile(name, 0);
            // The picture is saved unchanged, so the new size may differ from the old one by a
            // fifth at most, up or down.
            EXPECT_NEAR(double(QFileInfo(name).size()) / size, 1, 0.2);
        }
    EXPECT_EQ(FinenessOfFile(TestData("heif/gain_map.heic"), 0).Quality, 80) << "in tiles";
}

TEST(WayBack, ADamagedWebPFrameHasSomeQuality) {
    // The headers take 20 bytes, and 84 bytes of 0xFF follow as the frame. The dashes stand where
    // lengths belong and read as more than 700 million, far beyond the 104 bytes that exist. The
    // quality must still come out above 0.
    TMemoryStream file("RIFF----WEBPVP8 ----" + QByteArray(84, '\xFF'));
    EXPECT_GT(FinenessOf(file, 0).Quality, 0);
}

// The length of the headers depends on the program.
TEST(WayBack, TheQualityOfAnyAvifFileIsFound) {
    const QTemporaryDir folder;
    // A tile in AV1 is at most 4096 pixels wide, so a width of 4200 can't do with one.
    Shell(folder.path(), "convert -size 4200x80 plasma: photo.png"); // gives at least two tiles
    for (const QString coder :
         {"libaom-av1 -cpu-used 8 -crf 20", "libsvtav1 -crf 30", "librav1e -speed 10 -qp 80"}) {
        // The expected value is taken from the file itself: ffmpeg lists the headers, and sed
        // keeps only the number behind base_q_idx. If there is no such line, toInt gives 0 and the
        // assertion below stops the test.
        const int step =
            Shell(folder.path(), "ffmpeg -v error -y -i photo.png -frames:v 1 -pix_fmt yuv420p -c:v " +
                                     coder + R"( photo.avif 2> /dev/null
            ffmpeg -i photo.avif -c copy -bsf:v trace_headers -f null - 2>&1 |
                sed -n 's/.* base_q_idx .* = //p')")
                .toInt();
        ASSERT_GT(step, 0);
        // The step grows as the quality falls: 0 gives 100, 126 gives 50 and 252 gives 0.
        EXPECT_NEAR(FinenessOfFile(folder.filePath("photo.avif"), 0).Quality, 100 - step / 2.52, 1)
            << qPrintable(coder);
    }
}

// The names carry the expected answer, "true" or "false", and the loop at the end looks at every
// file in the folder. So photo.png has to be removed, and a new sample only needs a fitting name.
TEST(WayBack, WhatIsLosslessStaysSo) {
    const QTemporaryDir folder;
    Shell(folder.path(), R"(
        for lossless in true false; do
            convert -size 16x16 plasma: -define webp:lossless=$lossless still-$lossless.webp
            convert -size 16x16 plasma: plasma: -define webp:lossless=$lossless moving-$lossless.webp
        done
        convert -size 64x64 plasma: photo.png
        heif-enc -q 95 photo.png -o other-false.heic > /dev/null
        rm photo.png)");
    for (const bool isLossless : {true, false})
        for (const QString type : {"heic", "avif"}) {
            TIOParams params;
            params.Lossless = isLossless;
            TPXBitmap(16, 16, clRed)
                .Write(folder.filePath(QString("still-%1.").arg(isLossless ? "true" : "false") + type),
                       &params);
        }
    // Written without parameters, and still expected to be recognized as lossless.
    ASSERT_TRUE(TPXBitmap(16, 16, clRed).Write(folder.filePath("untold-true.jxr")));
    for (const QString& name : QDir(folder.path()).entryList(QDir::Files)) {
        TIOParams params;
        // Starts from false, so that a true can only come from KeepQualityOfFile.
        params.Lossless = false;
        KeepQualityOfFile(folder.filePath(name), params);
        EXPECT_EQ(params.Lossless, name.contains("true")) << qPrintable(name);
    }
}

TEST(WayBack, TheQualityOfAFileIsKept) {
    const QTemporaryDir folder;
    Shell(folder.path(), R"(
        convert -size 300x200 plasma: photo.png
        for quality in 60 95; do
            convert photo.png -quality $quality $quality.jpg
            convert photo.png -quality $quality $quality.webp
            cwebp -quiet -segments 1 -q $quality photo.png -o plain-$quality.webp
            convert photo.png -compress jpeg -quality $quality $quality.tif
            convert photo.png $quality.tif -compress jpeg -quality $quality second-$quality.tif
            img2dcm $quality.jpg $quality.dcm
        done
        rm photo.png)");
    // Takes whatever the script has left in the folder. photo.png is gone by then, as it would be
    // judged by JPEG_Quality, which says nothing about it.
    for (const QString& name : QDir(folder.path()).entryList(QDir::Files)) {
        TIOParams params;
        // The truth value serves as an index: 1 for the files named second-*, whose second page
        // comes from the other TIFF file, and 0 for the rest.
        params.SetImageIndex(name.startsWith("second"));
        KeepQualityOfFile(folder.filePath(name), params);
        // Each format keeps its quality in a parameter of its own. The one for WebP is a fraction,
        // so 0.95 becomes 95, with 0.5 added to round it.
        const int quality = name.endsWith("webp")  ? int(params.ImageQuality() * 100 + 0.5)
                            : name.endsWith("tif") ? params.TIFF_JPEGQuality
                            : name.endsWith("dcm") ? params.DICOM_JPEGQuality
                                                   : params.JPEG_Quality;
        // Files made with 60 are expected to give 80, not 60: KeepQualityOfFile by itself doesn't
        // go down to such a low value, whereas 95 is taken over.
        EXPECT_NEAR(quality, name.contains("95") ? 95 : 80, 2) << qPrintable(name);
    }
}

TEST(WayBack, LeadsIntoNoFileOfAnotherPicture) {
    const QTemporaryDir folder;
    const QString photo = folder.filePath("photo.jpg"), other = folder.filePath("other.jpg"),
                  text = folder.filePath("photo.txt");
    Shell(folder.path(), "convert -size 16x16 xc:red photo.jpg; convert -size 16x16 xc:blue other.jpg");
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(photo, true));
    // Saving as text must not count as a new home for the picture: Filename still names the photo
    // afterwards.
    io.SaveToText(text, ioJPEG, pxtfBase64);
    ASSERT_FALSE(io.Aborting());
    EXPECT_EQ(io.Params().Filename, photo);

    // Now the parameters name the other file while the bitmap still holds the red picture. A
    // matching name must not be enough, or the blue picture would be lost in a save that looks
    // like one into its own file.
    ASSERT_TRUE(io.ParamsFromFile(other, true));
    EXPECT_EQ(io.Params().Filename, other);
    EXPECT_EQ(WayBackInto(other, io), TWayBack::None);
    io.SaveToFile(other, 0);
    EXPECT_EQ(WayBackInto(other, io), TWayBack::WholeFile) << "it has the picture now";
    // Reading the header again is harmless this time, because the file and the bitmap hold the
    // same picture since the save.
    ASSERT_TRUE(io.ParamsFromFile(other, true));
    EXPECT_EQ(WayBackInto(other, io), TWayBack::WholeFile);

    // A save would leave only a quarter of the file's pixels.
    io.Params().JPEG_Scale = ioJPEG_HALF;
    // The scale was set before the load and turns 16 x 16 pixels into 8 x 8, which is 64 of 256.
    ASSERT_TRUE(io.LoadFromFile(photo, true));
    ASSERT_TRUE(io.PXBitmap()->IsSize(8, 8));
    EXPECT_EQ(WayBackInto(photo, io), TWayBack::None);
    // After this save the file itself has 8 x 8 pixels, so there is nothing left to lose and the
    // way is open again.
    io.SaveToFile(photo, 0);
    EXPECT_EQ(WayBackInto(photo, io), TWayBack::WholeFile);
}
