/*
 * Builds small DICOM files in memory or loads prepared ones, reads them with DicomReadStream and
 * compares samples, tags and resolutions with values worked out beforehand. Round trips pass a
 * bitmap and its parameters through Written and load the resulting bytes again. With
 * pxdrSetBlackWhite the samples stay unstretched and the window goes into the black and white
 * values of the bitmap, whereas pxdrAdjust stretches greys over the whole range. A read that goes
 * wrong shows in the Failed flag of TLoaded.
 */
#include "codecs/dicom/dicom.h"

#include <QLoggingCategory>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "codecs/dicom/dicom_elements.h"
#include "codecs/dicom/frame_tags.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/png/png.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "support/printing.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

QByteArray FileBytes(const QString& name) {
    return TFileStream(TestData("dicom/" + name + ".dcm"), fmOpenRead).ReadBytes(INT64_MAX);
}

// Returns the samples of a bitmap, with colours as red, green and blue.
std::vector<int> SamplesOf(const TPXBitmap& bitmap) {
    std::vector<int> samples;
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            if (bitmap.PixelFormat() == px24RGB) {
                const TRGB pixel = bitmap.Pixels_px24RGB(x, y);
                samples.insert(samples.end(), {pixel.r, pixel.g, pixel.b});
            } else {
                // Floats are compared as hundredths, cut to whole numbers, so 0.25 becomes 25.
                samples.push_back(bitmap.PixelFormat() == px1g    ? bitmap.Pixels_px1g(x, y)
                                  : bitmap.PixelFormat() == px8g  ? bitmap.Pixels_px8(x, y)
                                  : bitmap.PixelFormat() == px16g ? bitmap.Pixels_px16g(x, y)
                                                                  : int(bitmap.Pixels_px32f(x, y) * 100));
            }
    return samples;
}

// Loads one frame, counted from 0, and keeps the bitmap together with the parameters found. The
// frame and the range must be set before the read, since the reader takes both from Params.
struct TLoaded {
    explicit TLoaded(const QByteArray& file, int frame = 0, TPXDicomRange range = pxdrSetBlackWhite) {
        TMemoryStream stream(file);
        TProgressRec progress = InitProgressRecNoEvent(Failed, true);
        Params.SetImageIndex(frame);
        Params.DICOM_Range = range;
        DicomReadStream(stream, &Bitmap, Params, progress);
    }

    TPXBitmap Bitmap;
    TIOParams Params;
    std::atomic<bool> Failed;
};

// Returns a file with one row of grey samples. `change` may add tags.
QByteArray RowFile(int bits, const char* hexSamples, const std::function<void(TPXDicomTags&)>& change) {
    const QByteArray samples = QByteArray::fromHex(hexSamples);
    TPXDicomTags tags;
    tags.SetTagNumeric(0x0028, 0x0010, 1);
    // The number of columns follows from the data: 3 bytes with 12 bits per sample make 2 columns.
    // With several frames or colours this is too many, and `change`, which runs last, has to set
    // the tag again.
    tags.SetTagNumeric(0x0028, 0x0011, double(samples.size() * 8 / bits));
    tags.SetTagNumeric(0x0028, 0x0100, bits);
    tags.AddTag(0x7FE0, 0x0010, dvOW, samples);
    change(tags);
    TDicomElementWriter writer(false);
    writer.AddTags(tags);
    return writer.Bytes();
}

// Writes the frames into one file. Size and sample format come from the first frame alone, so the
// others must match it, and they are stored in the caller's `params`. `turns` tells the writer how
// the pixels have been moved since they were read.
QByteArray Written(TIOParams& params, std::initializer_list<TPXBitmap*> frames, const TPXTurns& turns = {}) {
    const TPXBitmap& first = **frames.begin();
    params.Width = first.Width();
    params.Height = first.Height();
    params.SamplesPerPixel = first.ChannelCount();
    // For px24RGB these are 24 / 3 = 8 bits.
    params.BitsPerSample = first.BitCount() / first.ChannelCount();
    TMemoryStream stream;
    TProgressRec progress;
    auto context = BeginDicomWrite(stream, params, int(frames.size()), true, progress, turns);
    for (TPXBitmap* frame : frames)
        AddDicomWriteImage(*context, *frame);
    EndDicomWrite(std::move(context));
    return stream.Bytes();
}

// Mutes the log of the codecs, as many tests read damaged files on purpose, and restores the
// default rules so that other tests keep their messages.
class Dicom : public testing::Test {
protected:
    void SetUp() override { QLoggingCategory::setFilterRules("pixolan.codecs=false"); }
    void TearDown() override { QLoggingCategory::setFilterRules({}); }
};

}

TEST_F(Dicom, AnXRayIsMeasuredInTrueMillimetres) {
    using TChange = std::function<void(TPXDicomTags&)>;
    const auto text = [](uint16_t group, uint16_t element, const char* value) {
        return [=](TPXDicomTags& tags) { tags.SetTagString(group, element, value); };
    };
    // Spacings name the distance between rows first, so "0.7\\0.5" means 0.7 mm down and 0.5 mm
    // across. The spacing in the body takes precedence over the one at the detector, and a spacing
    // of 0 leaves the default of 300 dpi.
    const TChange detector = text(0x0018, 0x1164, "0.2\\0.2"), body = text(0x0028, 0x0030, "0.7\\0.5"),
                  nonsense = text(0x0028, 0x0030, "0\\0");
    const struct {
        std::vector<TChange> Tags;
        double Across, Down; // millimetres
    } cases[] = {{{detector}, 0.2, 0.2}, {{detector, body}, 0.5, 0.7}, {{nonsense}, 25.4 / 300, 25.4 / 300}};
    for (const auto& each : cases) {
        SCOPED_TRACE(&each - cases);
        TLoaded loaded(RowFile(8, "0102", [&](TPXDicomTags& tags) {
            for (const TChange& change : each.Tags)
                change(tags);
        }));
        EXPECT_NEAR(25.4 / loaded.Params.ExactDpiX(), each.Across, 1e-9);
        EXPECT_NEAR(25.4 / loaded.Params.ExactDpiY(), each.Down, 1e-9);

        const QString stored = loaded.Params.DICOM_Tags().GetTagString(0x0028, 0x0030);
        loaded.Params.DICOM_Range = pxdrAdjust;
        TLoaded copy(Written(loaded.Params, {&loaded.Bitmap}));
        // Compares the text and not only the number, so a round trip may not reformat or round the
        // spacing.
        EXPECT_EQ(copy.Params.DICOM_Tags().GetTagString(0x0028, 0x0030), stored);
        if (&each == &cases[1]) {
            loaded.Params.SwapResolutions(); // as if the picture had been turned
            TLoaded turned(Written(loaded.Params, {&loaded.Bitmap}));
            EXPECT_NEAR(25.4 / turned.Params.ExactDpiX(), 0.7, 1e-6);
            EXPECT_NEAR(25.4 / turned.Params.ExactDpiY(), 0.5, 1e-6);
        }
    }
}

TEST_F(Dicom, ATurnedPictureTellsHowItLiesInThePatientNow) {
    // The picture has 3 columns 0.5 mm apart and 2 rows 2 mm apart, and its first pixel lies at
    // 10, 20, 30. Mirroring puts the former last column first, at 10 + 2 * 0.5 = 11. A turn to the
    // left starts at the same corner, but its rows now run along the old columns. Cropping by one
    // column and one row gives 10.5 and 22. Resizing to twice the size halves the spacing and
    // drops the place and the directions.
    const struct {
        const char* Name;
        std::function<void(TPXBitmap&)> Turn;
        const char *Letters, *Directions, *Position, *SidesOfPixel;
    } cases[] = {{"as read", [](TPXBitmap&) {}, "L\\P", "1\\0\\0\\0\\1\\0", "10\\20\\30", "2\\0.5"},
                 {"mirrored", [](TPXBitmap& b) { b.Flip(fdHorizontal); }, "R\\P", "-1\\0\\0\\0\\1\\0",
                  "11\\20\\30", "2\\0.5"},
                 {"turned to the left", [](TPXBitmap& b) { b.Rotate(90); }, "P\\R", "0\\1\\0\\-1\\0\\0",
                  "11\\20\\30", "0.5\\2"},
                 {"cropped", [](TPXBitmap& b) { b.Crop(1, 1, 2, 1); }, "L\\P", "1\\0\\0\\0\\1\\0",
                  "10.5\\22\\30", "2\\0.5"},
                 {"resized", [](TPXBitmap& b) { b.Resample(6, 4, rfNone); }, "", "", "", "1\\0.25"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.Name);
        TIOParams params;
        params.SetFileDpi(25.4 / 0.5, 25.4 / 2);
        TPXDicomTags& tags = params.DICOM_Tags();
        for (const auto& [group, element, text] :
             {std::tuple(0x0008, 0x0008, "ORIGINAL\\PRIMARY\\AXIAL"),
              {0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.77.1.4"}, // a photograph
              {0x0018, 0x1164, "2\\0.5"},
              {0x0018, 0x2010, "2\\0.5"},
              {0x0020, 0x0020, "L\\P"},
              {0x0020, 0x0032, "10\\20\\30"},
              {0x0020, 0x0037, "1\\0\\0\\0\\1\\0"},
              {0x0020, 0x000E, "1.2.3"},
              {0x0028, 0x0030, "2\\0.5"}})
            tags.SetTagString(uint16_t(group), uint16_t(element), text);
        // The scale of an ultrasound region and an overlay refer to the old pixels.
        tags.AddTag(0x0018, 0x6011, dvSQ, {}, TPXDicomItems(1));
        tags.AddTag(0x6002, 0x3000, dvOW, "dots");
        TPXBitmap picture(3, 2, px8g);
        each.Turn(picture);
        // Bitmap and parameters are separate, so turning the bitmap leaves the resolutions as they
        // were. After an odd number of quarter turns they must be swapped by hand before writing.
        if (picture.Turns().Quarters % 2)
            params.SwapResolutions();
        TLoaded saved(Written(params, {&picture}, picture.Turns()));
        // Values are padded to an even length, with a zero character in identifiers and a space in
        // other texts; both are removed before comparing.
        const auto text = [&](uint16_t group, uint16_t element) {
            return saved.Params.DICOM_Tags().GetTagString(group, element).remove(QChar(0)).trimmed();
        };
        EXPECT_EQ(text(0x0020, 0x0020), each.Letters);
        EXPECT_EQ(text(0x0020, 0x0037), each.Directions);
        EXPECT_EQ(text(0x0020, 0x0032), each.Position);
        EXPECT_EQ(text(0x0018, 0x1164), each.SidesOfPixel) << "at the detector";
        EXPECT_EQ(text(0x0018, 0x2010), each.SidesOfPixel) << "on a scanned film";
        // These two may stay only in the first case, where no pixel has moved.
        for (const auto& [group, element] : {std::pair(0x0018, 0x6011), {0x6002, 0x3000}})
            EXPECT_EQ(saved.Params.DICOM_Tags().IndexOf(uint16_t(group), uint16_t(element)) >= 0,
                      &each == cases);
        EXPECT_NE(text(0x0020, 0x000E), "1.2.3") << "the scanner's own series";
        // The samples no longer are what the scanner has measured.
        EXPECT_EQ(text(0x0008, 0x0008), "DERIVED\\SECONDARY");
        // This is the class for secondary captures. It replaces the photograph's class even if the
        // picture wasn't turned.
        EXPECT_EQ(text(0x0008, 0x0016), "1.2.840.10008.5.1.4.1.1.7");
        // Writing must adapt a copy of the tags. If it changed the caller's, a second save would
        // apply the turn twice. The space at the end is the padding of the three characters.
        EXPECT_EQ(tags.GetTagString(0x0020, 0x0020), "L\\P ") << "the turn may be undone";
    }
}

// A photograph's 72 dots per inch say nothing about what it shows.
TEST_F(Dicom, APictureFromAnotherFileKeepsItsResolutionIfThatIsKnown) {
    // 50800 dpi are 25.4 / 50800 = 0.0005 mm per pixel. In the other cases the file must contain
    // no spacing at all rather than one that was made up.
    const struct {
        double Dpi;
        const char* Make;
        bool IsKnown;
    } cases[] = {{50800, "", true}, {0, "", false}, {72, "Camera", false}, {-1, "", false}};
    for (const auto& each : cases) {
        TPXBitmap picture(3, 2, px8g);
        TIOParams params;
        if (each.Dpi >= 0) // otherwise it is a new picture, with the resolution of the settings
            params.UpdateDpi(each.Dpi, each.Dpi);
        params.EXIF_Make = each.Make;
        TLoaded copy(Written(params, {&picture}));
        EXPECT_EQ(copy.Params.DICOM_Tags().GetTagString(0x0028, 0x0030).trimmed(),
                  each.IsKnown ? "0.0005\\0.0005" : "")
            << each.Dpi;
    }
}

TEST_F(Dicom, PixelsThatArentSquareKeepTheirShapeWithoutASpacing) {
    // The ratio gives the height first, so a pixel is 4/3 as high as it is wide. After the quarter
    // turn below it has to read 3\\4.
    TLoaded loaded(RowFile(8, "0102", [](TPXDicomTags& tags) { tags.SetTagString(0x0028, 0x0034, "4\\3"); }));
    EXPECT_NEAR(loaded.Params.PixelHeight(), 4.0 / 3, 1e-9);
    EXPECT_EQ(loaded.Params.MeasuringDpi({1, 1}), TDPoint()) << "millimetres aren't known";
    loaded.Params.DICOM_Range = pxdrAdjust;
    loaded.Bitmap.Rotate(90);
    loaded.Params.SwapResolutions();
    TLoaded turned(Written(loaded.Params, {&loaded.Bitmap}, loaded.Bitmap.Turns()));
    EXPECT_EQ(turned.Params.DICOM_Tags().GetTagString(0x0028, 0x0034).trimmed(), "3\\4");
    // Writing a spacing here would claim a size in millimetres that nobody has measured.
    EXPECT_EQ(turned.Params.DICOM_Tags().IndexOf(0x0028, 0x0030), -1);

    TSilentProgress progress;
    TMemoryStream png;
    TIOParams found;
    PngWriteStream(png, turned.Bitmap, turned.Params, progress);
    // Writing leaves the stream at its end, so it has to be rewound before reading.
    png.SetPosition(0);
    PngReadStream(png, nullptr, found, progress);
    // PNG stores the pixel shape as two whole numbers, hence the coarser tolerance. It must also
    // mark them as having no unit, or the ratio would come back as a resolution.
    EXPECT_NEAR(found.PixelHeight(), 3.0 / 4, 1e-4);
    EXPECT_EQ(found.MeasuringDpi({1, 1}), TDPoint());
}

TEST_F(Dicom, AFrameHasTheSpacingPlaceAndValuesThatAreToldOfItAlone) {
    // Builds the tags that belong to one frame, each kind within a sequence of its own. The two
    // frames differ in place, spacing, window and intercept, so values taken from the wrong frame
    // are noticed.
    const auto groupsOf = [](int frame) {
        TPXDicomTags groups;
        const auto add = [&](uint16_t group, uint16_t sequence,
                             std::initializer_list<std::pair<uint16_t, QString>> texts) {
            TPXDicomItems items(1);
            for (const auto& [element, text] : texts)
                items[0].SetTagString(group, element, text);
            groups.AddTag(group, sequence, dvSQ, {}, items);
        };
        add(0x0020, 0x9113, {{0x0032, QString("1\\2\\%1").arg(3 * frame)}});
        add(0x0028, 0x9110, {{0x0030, frame ? "0.8\\0.4" : "8\\4"}});
        add(0x0028, 0x9132, {{0x1050, frame ? "2" : "50"}, {0x1051, "4"}});
        add(0x0028, 0x9145, {{0x1052, frame ? "-10" : "0"}, {0x1053, "1"}});
        return groups;
    };
    TLoaded loaded(RowFile(16, "0000 0000 0a00 0d00",
                           [&](TPXDicomTags& tags) {
                               // The 8 bytes are two frames of 2 samples, whereas RowFile has
                               // counted 4 columns.
                               tags.SetTagNumeric(0x0028, 0x0011, 2);
                               tags.SetTagString(0x0028, 0x0008, "2");
                               tags.AddTag(0x5200, 0x9230, dvSQ, {}, {groupsOf(0), groupsOf(1)});
                           }),
                   1, pxdrAdjust);
    // The second frame holds 10 and 13, which the intercept of -10 turns into 0 and 3. Its window
    // with centre 2 and width 4 goes from 2 - 0.5 - 1.5 = 0 to 2 - 0.5 + 1.5 = 3, so both ends of
    // the range are reached.
    EXPECT_EQ(SamplesOf(loaded.Bitmap), (std::vector{0, 65535}));
    EXPECT_NEAR(25.4 / loaded.Params.ExactDpiX(), 0.4, 1e-9);
    EXPECT_NEAR(25.4 / loaded.Params.ExactDpiY(), 0.8, 1e-9);
    EXPECT_EQ(loaded.Params.DICOM_RescaleIntercept, -10);

    // A frame that is saved alone must carry its values as ordinary tags. The sequence with an
    // item for each frame has to go, since it would still describe two frames.
    TLoaded alone(Written(loaded.Params, {&loaded.Bitmap}), 0, pxdrAdjust);
    EXPECT_EQ(SamplesOf(alone.Bitmap), SamplesOf(loaded.Bitmap));
    TPXDicomTags& tags = alone.Params.DICOM_Tags();
    EXPECT_EQ(tags.GetTagString(0x0028, 0x0030).trimmed(), "0.8\\0.4");
    EXPECT_EQ(tags.GetTagString(0x0020, 0x0032).trimmed(), "1\\2\\3");
    EXPECT_EQ(tags.IndexOf(0x5200, 0x9230), -1);
}

TEST_F(Dicom, EveryLosslessCodingGivesTheExactSamples) {
    struct TCase {
        const char* File;
        int Bits;
        int Colors = 1;
        // Low bits that the coding has left out; they come back as zeros.
        int DroppedBits = 0;
    };
    for (const TCase& test : std::initializer_list<TCase>{{"grey12", 12},
                                                          {"grey12_implicit", 12},
                                                          {"grey12_big_endian", 12},
                                                          {"grey12_rle", 12},
                                                          {"grey12_predictor5", 12},
                                                          {"grey12_point_transform2", 12, 1, 2},
                                                          {"grey12_jpeg2000", 12},
                                                          {"signed16", 16},
                                                          {"signed16_fragments", 16},
                                                          {"signed16_fragments_table", 16},
                                                          {"rgb", 8, 3},
                                                          {"rgb_planes", 8, 3},
                                                          {"rgb_rle", 8, 3},
                                                          {"rgb_lossless", 8, 3},
                                                          {"bits", 1}}) {
        SCOPED_TRACE(test.File);
        const QByteArray file = FileBytes(test.File);
        for (int frame : {0, 1}) {
            std::vector<int> wanted;
            for (int y = 0; y < 21; ++y)
                for (int x = 0; x < 27; ++x)
                    for (int color = 0; color < test.Colors; ++color) {
                        // The prepared files hold this same pattern, so formula and files may only
                        // be changed together. At x = 2, y = 1 in the first frame the word is 524
                        // + 977 + 118 = 1619. With 12 bits that gives 1619 >> 4 = 101, and with
                        // two dropped bits 1619 >> 6 << 2 = 100.
                        const int word =
                            (x * x * 131 + y * 977 + x * y * 59 + color * 21000 + frame * 5003) % 65536;
                        wanted.push_back(word >> (16 - test.Bits + test.DroppedBits) << test.DroppedBits);
                    }
            const TLoaded loaded(file, frame);
            EXPECT_FALSE(loaded.Failed);
            EXPECT_EQ(SamplesOf(loaded.Bitmap), wanted);
        }
        // The files have two frames, so index 2 doesn't exist. Without its last 40 bytes, a file
        // can't give the second frame in full and must not pass off a partial one as read.
        EXPECT_TRUE(TLoaded(file, 2).Failed);
        EXPECT_TRUE(TLoaded(file.chopped(40), 1).Failed);
    }
}

TEST_F(Dicom, WhatCannotBeShownFails) {
    // Names JPEG-LS instead of lossless JPEG as the coding. Both identifiers have the same length,
    // so nothing else in the file moves.
    EXPECT_TRUE(TLoaded(FileBytes("signed16_fragments").replace("1.2.4.70", "1.2.4.80")).Failed);
    EXPECT_TRUE(TLoaded(FileBytes("grey12").left(400)).Failed);
    EXPECT_TRUE(TLoaded(QByteArray(1000, '\0')).Failed);
    // One damaged length hides the size of the picture. Black pixels then look like the end of the file.
    const QByteArray black = FileBytes("rgb").left(500) + QByteArray(3000, '\0');
    // Shows that black pixels alone do no harm, so the failure below comes from the damaged
    // length.
    EXPECT_FALSE(TLoaded(black).Failed);
    // The length of tag 0028,0006 grows from 2 to 130, which swallows the tags behind it. The
    // sizes of the arrays are given because the bytes contain a zero, where a plain string would
    // end.
    EXPECT_TRUE(
        TLoaded(QByteArray(black).replace(QByteArray("\6\0US\2", 5), QByteArray("\6\0US\x82", 5))).Failed);
    // These are 50000 sequences nested in one another, none of them ever closed. Reading them must
    // end in failure and not exhaust the stack.
    EXPECT_TRUE(TLoaded(QByteArray::fromHex("08004011 ffffffff feff00e0 ffffffff").repeated(50000)).Failed);
}

TEST_F(Dicom, ALengthThatSpellsATypeIsStillALength) {
    // The tags have no types here, so a length follows each tag directly. The pixels take 146 *
    // 146 = 21316 = 0x5344 bytes, and stored with the low byte first this length reads "DS", like
    // a type.
    const QByteArray file =
        QByteArray::fromHex(
            "28001000 02000000 9200  28001100 02000000 9200  28000001 02000000 0800  e07f1000") +
        QByteArray("DS\0\0", 4) + QByteArray(146 * 146, 'a');
    TMemoryStream source(file), injected;
    ASSERT_TRUE(DicomInjectTags(source, nullptr, injected));
    // The result has types, so OW and two reserved bytes now precede the unchanged length.
    EXPECT_TRUE(injected.Bytes().endsWith(QByteArray("OW\0\0DS\0\0", 8) + QByteArray(146 * 146, 'a')));
}

// There are two rows between restarts, predicted from above. The differences in a row are 0 and +1, then +1
// and 0.
TEST_F(Dicom, LosslessJpegBeginsAnewAfterARestart) {
    // Fills table 0, while the scan selects table 1. A decoder that always took the first table
    // would read wrong differences.
    const QByteArray unusedTable = "ffc40014 00 01000000000000000000000000000000 05";
    TMemoryStream stream(
        QByteArray::fromHex("ffd8 ffc3000b 08 0004 0002 01 011100" + unusedTable +
                            "ffc40015 01 01010000000000000000000000000000 0001  ffdd0004 0004"
                            "ffda0008 01 0110 02 00 00  5a ffd0 5a ffd9"));
    TPXBitmap bitmap;
    TIOParams params;
    TProgressRec progress;
    EXPECT_EQ(Jpeg8ReadStream(stream, bitmap, params, true, progress), 4);
    // In table 1 the code 0 means no difference, and 10 followed by a 1 means +1, so 0x5A = 0 101
    // 101 0 holds 0, +1, +1, 0. That gives 128, 129 and below them 129, 129. After the restart the
    // prediction begins at 128 again; if it went on from above, the third row would be 129, 130.
    EXPECT_EQ(SamplesOf(bitmap), (std::vector{128, 129, 129, 129, 128, 129, 129, 129}));
}

TEST_F(Dicom, SamplesAreBroughtIntoRange) {
    struct TCase {
        const char* Name;
        int Bits;
        const char* Samples;
        std::map<uint16_t, const char*> Texts; // tags of group 0028
        bool IsSigned;
        TPXDicomRange Range;
        std::vector<int> Wanted;
        std::pair<double, double> BlackAndWhite = {0, 0};
    };
    // A window with centre c and width w goes from c - 0.5 - (w - 1) / 2 to c - 0.5 + (w - 1) / 2.
    // In the first case this is -160 to 239, taken from the first of the two centres. The third
    // sample is 997 - 1024 = -27, a third of the way, hence 21845. Without a window the smallest
    // and largest samples are the ends: -10, -9 and -7 give 0, a third and the full range.
    const TCase cases[] = {
        {"the file's window",
         16,
         "5f03 6003 e503 ef04 f004",
         {{0x1050, "40\\9"}, {0x1051, "400"}, {0x1052, "-1024"}},
         false,
         pxdrAdjust,
         {0, 0, 21845, 65535, 65535}},
        {"all below zero", 16, "f6ff f7ff f9ff", {}, true, pxdrAdjust, {0, 21845, 65535}},
        {"a small slope", 16, "0000 0100 0300", {{0x1053, "0.001"}}, false, pxdrAdjust, {0, 21845, 65535}},
        {"bytes are measured",
         8,
         "0a0b0d0d",
         {{0x1050, "9"}, {0x1051, "2"}, {0x0004, "MONOCHROME1"}},
         false,
         pxdrAdjust,
         {255, 170, 0, 0}},
        {"packed", 12, "234156", {}, false, pxdrSetBlackWhite, {0x123, 0x564}, {0x123, 0x564}},
        {"the window is inverted too",
         16,
         "0000 6400",
         {{0x0004, "MONOCHROME1"}},
         false,
         pxdrSetBlackWhite,
         {65535, 65435},
         {65435, 65535}},
        {"a slope that would overflow",
         16,
         "0000 6400",
         {{0x1053, "2"}},
         true,
         pxdrSetBlackWhite,
         {32768, 32868},
         {32768, 32868}},
        {"a slope that would make values equal",
         16,
         "0000 0100 0300",
         {{0x1053, "0.25"}, {0x1050, "1.5"}, {0x1051, "2"}},
         false,
         pxdrSetBlackWhite,
         {0, 1, 3},
         {2, 6}},
        {"a window between whole numbers",
         16,
         "0000 0200 0300 0400",
         {{0x1053, "0.5"}, {0x1050, "1.25"}, {0x1051, "2.5"}},
         false,
         pxdrAdjust,
         {0, 43690, 65535, 65535}},
        {"integers", 32, "f6ffffff f7ffffff faffffff", {{0x1052, "1000"}}, true, pxdrAdjust, {0, 25, 100}},
        {"floats",
         32,
         "00000000 0000003f 0000803f",
         {{0x1050, "0.5"}, {0x1051, "1"}},
         false,
         pxdrAdjust,
         {0, 50, 100}},
    };
    for (const TCase& test : cases) {
        const auto describe = [&](TPXDicomTags& tags) {
            // The sign also decides how 32 bits are read: the case with signed samples holds whole
            // numbers, the other one floats.
            tags.SetTagNumeric(0x0028, 0x0103, test.IsSigned);
            for (const auto& [element, text] : test.Texts)
                tags.SetTagString(0x0028, element, text);
        };
        const TLoaded loaded(RowFile(test.Bits, test.Samples, describe), 0, test.Range);
        EXPECT_EQ(SamplesOf(loaded.Bitmap), test.Wanted) << test.Name;
        // Slope and intercept are not applied to the samples, so the window is converted to their
        // scale instead. For slope 0.25, centre 1.5 and width 2 it goes from 0.5 to 1.5, which are
        // the samples 2 and 6. With pxdrAdjust both values are 0, because the samples have already
        // been stretched.
        EXPECT_EQ(std::pair(loaded.Bitmap.BlackValue(), loaded.Bitmap.WhiteValue()), test.BlackAndWhite)
            << test.Name;
    }
}

// The rule is sample * slope - offset. Signed 16-bit samples are held 32768 higher than they were
// stored, so the offset must make up for 32768 * slope as well as for the intercept. The slopes
// are exact in binary, which is why the results may be compared without a tolerance.
TEST_F(Dicom, MeasuredValuesFollowFromTheNumbersByOneRule) {
    for (const bool isSigned : {false, true})
        for (const double slope : {0.25, 1.5, 3.0}) {
            const TLoaded loaded(RowFile(16, "0000 0300 e803", [&](TPXDicomTags& tags) {
                tags.SetTagNumeric(0x0028, 0x0103, isSigned);
                tags.SetTagString(0x0028, 0x1052, "-5");
                tags.SetTagString(0x0028, 0x1053, QString::number(slope));
            }));
            std::vector<double> values;
            for (const int number : SamplesOf(loaded.Bitmap))
                values.push_back(number * loaded.Params.DICOM_RescaleSlope -
                                 loaded.Params.DICOM_WindowCenterOffset);
            EXPECT_EQ(values, (std::vector{-5.0, 3 * slope - 5, 1000 * slope - 5})) << isSigned << slope;
        }
}

TEST_F(Dicom, OnlyTheStoredBitsCount) {
    // 12 of 16 bits are in use, and the high bit tells where they lie. With high bit 15, 0x123F is
    // shifted down to 0x123; with 11, the upper four bits of 0xF123 are cut off. Signed samples
    // are raised by 0x800, so 0xFFF, which is -1, becomes 0x7FF.
    const struct {
        const char* Samples;
        int HighBit;
        bool IsSigned;
        std::vector<int> Wanted;
    } cases[] = {{"3f12 0f00", 15, false, {0x123, 0}},
                 {"23f1 00f0", 11, false, {0x123, 0}}, // with an overlay
                 {"23f1 ffff", 11, true, {0x923, 0x7FF}}};
    for (const auto& each : cases) {
        const TLoaded loaded(RowFile(16, each.Samples, [&](TPXDicomTags& tags) {
            tags.SetTagNumeric(0x0028, 0x0101, 12);
            tags.SetTagNumeric(0x0028, 0x0102, each.HighBit);
            tags.SetTagNumeric(0x0028, 0x0103, each.IsSigned);
        }));
        EXPECT_EQ(SamplesOf(loaded.Bitmap), each.Wanted) << &each - cases;
    }
}

TEST_F(Dicom, ATableGivesTheMeasuredValues) {
    const TLoaded loaded(RowFile(8, "02030405", [](TPXDicomTags& tags) {
        TPXDicomItems items(1);
        // The three numbers are the count of entries, the first sample that the table covers, and
        // the bits per entry. Sample 2 lies below the first one, 3, and therefore gets the first
        // entry too.
        items[0].AddTag(0x0028, 0x3002, dvUS, QByteArray::fromHex("0300 0300 1000"));
        items[0].AddTag(0x0028, 0x3006, dvOW, QByteArray::fromHex("0010 0020 00f0"));
        tags.AddTag(0x0028, 0x3000, dvSQ, {}, items);
    }));
    EXPECT_EQ(SamplesOf(loaded.Bitmap), (std::vector{0x1000, 0x1000, 0x2000, 0xF000}));
}

// Other programs use windows for greys only.
TEST_F(Dicom, ColorsAreShownAsTheyAreStored) {
    // With 7 stored bits, 127 is the brightest value, so the samples are scaled to 8 bits: 50 *
    // 255 / 127 is 100. The window of 40 and 80 must have no effect in either case, even with
    // pxdrAdjust.
    for (const int bits : {8, 7}) {
        const TLoaded loaded(RowFile(8, "7f0032",
                                     [&](TPXDicomTags& tags) {
                                         tags.SetTagNumeric(0x0028, 0x0002, 3);
                                         tags.SetTagString(0x0028, 0x0004, "RGB");
                                         // Three samples make one pixel here, while RowFile has
                                         // counted three columns.
                                         tags.SetTagNumeric(0x0028, 0x0011, 1);
                                         tags.SetTagNumeric(0x0028, 0x0101, bits);
                                         tags.SetTagString(0x0028, 0x1050, "40");
                                         tags.SetTagString(0x0028, 0x1051, "80");
                                     }),
                             0, pxdrAdjust);
        EXPECT_EQ(SamplesOf(loaded.Bitmap), (bits == 8 ? std::vector{127, 0, 50} : std::vector{255, 0, 100}));
    }
}

TEST_F(Dicom, SegmentsOfAPaletteAreExpanded) {
    const auto withSegments = [](const char* segments) {
        return RowFile(8, "00020304", [=](TPXDicomTags& tags) {
            tags.SetTagString(0x0028, 0x0004, "PALETTE COLOR");
            for (int color = 1; color <= 3; ++color)
                tags.AddTag(0x0028, 0x1220 + color, dvOW, QByteArray::fromHex(segments));
        });
    };
    // The segments are one entry, a line with three more, and the first segment again.
    const TLoaded loaded(withSegments("0000 0100 0a0a  0100 0300 2828  0200 0100 00000000"));
    // The line goes from 10 to 40 in three steps, so the palette is 10, 20, 30, 40, 10. The pixels
    // use entries 0, 2, 3 and 4.
    EXPECT_EQ(SamplesOf(loaded.Bitmap), (std::vector{10, 10, 10, 30, 30, 30, 40, 40, 40, 10, 10, 10}));
    // This segment refers to itself, and following it would never end.
    EXPECT_TRUE(TLoaded(withSegments("0200 0100 00000000")).Failed);
}

TEST_F(Dicom, FramesAndTagsComeBackAsTheyWereWritten) {
    for (const char* name : {"bits", "signed16", "rgb"})
        for (auto compression :
             {pxdcUncompressed_Implicit, pxdcUncompressed_BE, pxdcRLE, pxdcLosslessJPEG2000}) {
            SCOPED_TRACE(name + std::to_string(compression));
            TLoaded first(FileBytes(name), 0), second(FileBytes(name), 1);
            const bool hasBits = first.Bitmap.PixelFormat() == px1g;
            // Pictures with one bit per pixel aren't tried with JPEG 2000.
            if (hasBits && compression == pxdcLosslessJPEG2000)
                continue;
            TIOParams params;
            params.SetDICOM_Compression(compression);
            TPXDicomItems items(1);
            items[0].SetTagNumeric(0x0018, 0x9087, 1.5);
            params.DICOM_Tags().AddTag(0x0018, 0x9117, dvSQ, {}, items);
            // The length is odd, so padding is needed, and it exceeds 65535, the most that the
            // 16-bit length field of this type can hold when types are written.
            params.DICOM_Tags().AddTag(0x0010, 0x4000, dvLT, QByteArray(70001, 'x'));
            const QByteArray file = Written(params, {&first.Bitmap, &second.Bitmap});
            EXPECT_EQ(file.size() % 2, 0);

            TLoaded loaded(file, 1);
            // RLE works on whole bytes, so the bits come back as 8-bit greys. The original is
            // converted in the same way before comparing.
            if (hasBits && compression == pxdcRLE)
                second.Bitmap.SetPixelFormat(px8g);
            EXPECT_EQ(SamplesOf(loaded.Bitmap), SamplesOf(second.Bitmap));
            TPXDicomTags& tags = loaded.Params.DICOM_Tags();
            // The space is the padding to an even length; no other character may be lost or added.
            EXPECT_EQ(tags.GetTagString(0x0010, 0x4000), QString(70001, 'x') + ' ');
            ASSERT_TRUE(tags.GetTagChildren(0x0018, 0x9117));
            EXPECT_EQ(tags.GetTagChildren(0x0018, 0x9117)->front().GetTagNumeric(0), 1.5);
        }
}

TEST_F(Dicom, APaleOrDarkPictureThatWasSavedIsNotStretched) {
    for (const TPXPixelFormat format : {px8g, px24RGB}) {
        TPXBitmap picture(3, 2, px24RGB);
        // All pixels are equal and far from both black and white, so stretching them to the range
        // they use would change them visibly. Loading with pxdrAdjust matters, as the samples
        // aren't stretched otherwise.
        picture.Fill(TRGBA{.b = 110, .g = 100, .r = 90, .a = 255});
        picture.SetPixelFormat(format);
        TIOParams params;
        EXPECT_EQ(SamplesOf(TLoaded(Written(params, {&picture}), 0, pxdrAdjust).Bitmap), SamplesOf(picture))
            << format;
    }
}

TEST_F(Dicom, OtherProgramsAreToldTheTruthAboutWrittenPixels) {
    TLoaded colors(FileBytes("rgb")), grey(FileBytes("grey12"));
    TIOParams params;
    // The 12-bit samples take 16-bit words, so the pixel tag must have the type OW. The size is
    // given because of the zero byte.
    EXPECT_TRUE(Written(params, {&grey.Bitmap}).contains(QByteArray("\xE0\x7F\x10\0OW", 6)));
    params.SetDICOM_Compression(pxdcJPEG);
    EXPECT_TRUE(Written(params, {&colors.Bitmap}).contains("YBR_FULL_422"));

    QByteArray segment;
    const QByteArray row = QByteArray(130, 'a') + "bcccc";
    DicomEncodeRleRow({reinterpret_cast<const uint8_t*>(row.constData()), size_t(row.size())}, segment);
    // A repeat count n stands for 257 - n copies: 0x81 gives 128, the most that one run can hold,
    // and 0xFD gives the four c. A count below 128 announces n + 1 bytes as they are, so 02 covers
    // the two a that are left over and the b.
    EXPECT_EQ(segment.toHex(), "816102616162fd63");
}

TEST_F(Dicom, InjectionChangesTheTagsAndKeepsThePicture) {
    for (const char* name :
         {"grey12_implicit", "grey12_big_endian", "signed16_fragments", "palette", "bits"}) {
        TPXDicomTags tags;
        tags.SetTagString(0x0010, 0x0010, "Nobody");
        // A false height. Tags that describe the stored pixels must not be taken over, or the
        // picture could no longer be read.
        tags.SetTagNumeric(0x0028, 0x0010, 999);
        TMemoryStream source(FileBytes(name)), result;
        ASSERT_TRUE(DicomInjectTags(source, &tags, result)) << name;
        TLoaded loaded(result.Bytes(), 1);
        EXPECT_EQ(loaded.Params.DICOM_Tags().GetTagString(0x0010, 0x0010), "Nobody") << name;
        EXPECT_EQ(SamplesOf(loaded.Bitmap), SamplesOf(TLoaded(source.Bytes(), 1).Bitmap)) << name;
    }
}

TEST_F(Dicom, TagsWithAValueForEachFrameFollowTheFramesThatStay) {
    TPXDicomTags tags;
    TPXDicomItems positions(4);
    for (int i = 0; i < 4; ++i)
        positions[size_t(i)].SetTagString(0x0020, 0x0032, QString::number(i));
    tags.AddTag(0x5200, 0x9230, dvSQ, {}, positions);
    tags.AddTag(0x0054, 0x0080, dvUS, QByteArray::fromHex("0100 0200 0300 0400")); // numbers of the slices
    tags.SetTagString(0x0018, 0x2002, "a\\b\\c\\d");
    tags.SetTagString(0x0018, 0x1065, "0\\40\\50\\10"); // times since the frame before
    tags.SetTagString(0x0028, 0x0008, "4");
    // Positions in the old order, counted from 0: the second and the fourth frame stay.
    constexpr int Kept[] = {1, 3};
    ASSERT_TRUE(FitTagsToFrames(tags, Kept, 4));
    const TPXDicomItems& kept = *tags.GetTagChildren(0x5200, 0x9230);
    ASSERT_EQ(kept.size(), 2u);
    EXPECT_EQ(kept[1].GetTagString(0x0020, 0x0032).trimmed(), "3");
    // Binary values take two bytes for each frame and must be picked in pairs, unlike texts, which
    // are split at the backslashes.
    EXPECT_EQ(tags.GetTag(0x0054, 0x0080)->Data.toHex(), "02000400");
    EXPECT_EQ(tags.GetTagString(0x0018, 0x2002).trimmed(), "b\\d");
    // Times are relative, so those of dropped frames are added to the next one that stays: 50 + 10
    // = 60. The first frame that stays begins at 0 again.
    EXPECT_EQ(tags.GetTagString(0x0018, 0x1065).trimmed(), "0\\60");
    EXPECT_EQ(tags.GetTagString(0x0028, 0x0008).trimmed(), "2");

    tags.SetTagString(0x0018, 0x1520, "0\\5"); // by how much the X-ray tube was turned since the frame before
    // Only the second of two frames would stay. Its angle is told relative to the first one, so
    // the tags can't be fitted and the call must say so.
    EXPECT_FALSE(FitTagsToFrames(tags, {Kept, 1}, 2));
}

TEST_F(Dicom, FrameThatIsFarLargerThanItsTagsSayIsRefused) {
    QByteArray file = FileBytes("grey12_jpeg2000");
    // The marker for the start of the data and the one for the sizes are followed by a length and
    // a capability field of two bytes each. The width thus begins at 8, and the width of a tile 16
    // bytes after it.
    const qsizetype sizes = file.indexOf("\xFF\x4F\xFF\x51") + 8;
    // Sets the second highest byte of both widths, which adds 0x100000 columns. The tile must grow
    // too, so that the picture still consists of one tile.
    file[sizes + 1] = file[sizes + 17] = 0x10; // makes picture and tile a million columns wider
    const TLoaded loaded(file);
    EXPECT_TRUE(loaded.Failed);
    // The refusal has to come before a bitmap of the false width is made.
    EXPECT_LT(loaded.Bitmap.Width(), 1000);
}
