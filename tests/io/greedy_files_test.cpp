// Tests small files that ask for a lot of work. Each load ends after a moment, with an error or with what was
// drawn until then. Without a limit it would succeed after a long time.
#include <array>
#include <cstring>

#include <QFileInfo>
#include <QProcess>
#include <QTemporaryDir>
#include <QtEndian>

#include "bitmap/canvas/painting_budget.h"
#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pixels/turns.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/icon_directory.h"
#include "codecs/dicom/dicom_elements.h"
#include "codecs/failure_reasons.h"
#include "codecs/psd/psd_layers.h"
#include "foundation/colors/color_spaces.h"
#include "io/editing/jpeg_transforms.h"
#include "io/editing/unopened_files.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "io/pxxSevenZip.h"
#include "layers/pxxLayers.h"
#include "layers/pxxSVG.h"
#include "layers/svg/svg_document.h"
#include "processing/pixolanproc.h"
#include "support/processor_time.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// Files that are long although they hold little
class TPackedFiles {
public:
    // Each object unpacks the archive again into a temporary folder of its own, which
    // QTemporaryDir removes with the object. A test may therefore overwrite or turn an unpacked
    // file without a trace in the other tests.
    TPackedFiles() { T7zInArchive(TestData("greedy.zip")).ExtractToFolder({}, fFolder.path(), true, false); }
    // It only joins the path and doesn't ask whether the file exists, so tests name the files that
    // they write with it too.
    QString operator()(const QString& name) const { return fFolder.filePath(name); }

private:
    QTemporaryDir fFolder;
};

TEST(GreedyFiles, EndAfterAMomentAndAreNoSuccess) {
    const struct {
        const char* Name;
        // Tells whether the failed load must leave a part of the picture behind or an empty
        // bitmap.
        bool IsDrawn;
    } files[] = {{"metafiles/bad/stretched.emf", true},      {"metafiles/bad/stretched.wmf", true},
                 {"metafiles/bad/spikes.emf", true},         {"metafiles/bad/letters.emf", true},
                 {"metafiles/bad/clip_of_spikes.emf", true}, {"svg/bad/circles.svg", true},
                 {"psd/bad/layers_of_zeros.psd", false}};
    for (const auto& [name, isDrawn] : files) {
        TPixolanIO io;
        // The load has to report a failure even where something was drawn. A caller that only
        // looked at the bitmap would take a part for the whole.
        EXPECT_FALSE(io.LoadFromFile(TestData(name), true)) << name;
        EXPECT_EQ(!io.PXBitmap()->IsEmpty(), isDrawn) << name;
    }
}

// The window shows the last reason. Few users understand an error of a codec, so a general one follows it.
TEST(GreedyFiles, APartThatOpensHasALastReasonThatUsersUnderstand) {
    const QTemporaryDir folder;
    const QString bitmap = folder.filePath("half.bmp");
    ASSERT_TRUE(TPXBitmap(50, 50, clRed).Write(bitmap));
    // At three bytes a pixel the 2500 pixels need 7500 bytes, so a cut to 4000 keeps the header
    // and loses about half of the picture.
    ASSERT_TRUE(QFile::resize(bitmap, 4000));
    for (const auto& [name, reason] :
         {std::pair(bitmap, "The data is damaged, and a part of the picture may be missing"),
          {TestData("metafiles/bad/clip_of_spikes.emf"),
           "The drawing is damaged or too complex: a part of it is missing"}}) {
        // It has to exist before the load whose reasons it shows, and each file gets a new one, so
        // that the last text can't stem from the file before.
        const TFailureReasons reasons;
        EXPECT_TRUE(TPixolanIO().LoadDocument(name));
        ASSERT_FALSE(reasons.Texts.isEmpty()) << reason;
        // The reason starts with the path that was given to the load, so the text is compared with
        // that path in front.
        EXPECT_EQ(reasons.Texts.last(), name + ": " + reason);
    }
}

TEST(GreedyFiles, DrawingsEndAlsoWhereNoEngineDrawsThem) {
    for (const char* name : {"pictures", "circles", "spikes"}) {
        TPXBitmap bitmap;
        // The parser is called directly here, without TPixolanIO around it. It returns false
        // because it stopped early, while the bitmap keeps what was drawn before.
        EXPECT_FALSE(TPXSVGParser().ParseSVG(TestData(QStringLiteral("svg/bad/%1.svg").arg(name)), nullptr,
                                             bitmap, {-1, -1}, true, false, false))
            << name;
        EXPECT_FALSE(bitmap.IsEmpty()) << name;
    }
}

// Returns a file with frames of one pixel and additional private tags.
QByteArray DicomFile(int frames, int moreTags) {
    TPXDicomTags tags;
    // The tags below are added in rising order of group and element, from 0009 over 0028 to 7FE0,
    // so the list is in order without being sorted.
    tags.SetSorted(false);
    // The element is cast to 16 bits and starts at 0x1000, so there is room for 61,440 private
    // tags. The largest call asks for 60,000.
    for (int i = 0; i < moreTags; ++i)
        tags.AddTag(0x0009, uint16_t(0x1000 + i), dvLO, "x ");
    tags.SetTagString(0x0028, 0x0008, QString::number(frames));
    // One row, one column and 8 bits make a frame of a single byte. The pixel data below therefore
    // has exactly as many bytes as there are frames.
    tags.SetTagNumeric(0x0028, 0x0010, 1);
    tags.SetTagNumeric(0x0028, 0x0011, 1);
    tags.SetTagNumeric(0x0028, 0x0100, 8);
    tags.AddTag(0x7FE0, 0x0010, dvOB, QByteArray(frames, 'a'));
    TDicomElementWriter writer(false);
    writer.AddTags(tags);
    return writer.Bytes();
}

TEST(GreedyFiles, DicomFramesShareTheirTagsUntilOneIsChanged) {
    const QTemporaryDir folder;
    const TProcessorTime taken;
    // With a list for each frame, 1000 frames of 50,000 tags would make 50 million tags.
    const QByteArray file = DicomFile(1000, 50'000);
    TPixolanMIO frames;
    ASSERT_TRUE(frames.LoadFromBuffer(file.constData(), file.size(), ioDICOM));
    ASSERT_EQ(frames.ParamsCount(), 1000);
    // These are references into the parameters of the frames and no copies, so a later change of
    // frame 999 is visible through the second one.
    const TPXDicomTags &first = frames.Params(0)->DICOM_Tags(), &last = frames.Params(999)->DICOM_Tags();
    // The addresses of the first tags are compared, not their values. Equal values would also be
    // found in two separate lists, equal addresses only in a shared one.
    EXPECT_EQ(&*first.begin(), &*last.begin());
    // Writing has to end the sharing for this frame alone: the new name must appear in frame 999
    // and be missing in frame 0.
    frames.Params(999)->DICOM_Tags().SetTagString(0x0010, 0x0010, "Somebody");
    EXPECT_EQ(last.GetTagString(0x0010, 0x0010), "Somebody");
    EXPECT_FALSE(first.GetTag(0x0010, 0x0010));
    frames.SaveToFile(folder.filePath("a.dcm"));
    // The result of the save is looked up here, as the call above isn't asked for one.
    EXPECT_FALSE(frames.Aborting());
    EXPECT_LT(taken.Seconds(), 10); // it takes minutes if each frame has its own tags
}

TEST(GreedyFiles, DicomFramesThatAreReadOneByOneShareTheirTagsToo) {
    QByteArray file = DicomFile(1000, 60'000);
    TPixolanIO io;
    // One object reads all frames, but each time from a new stream and with the index set before
    // the load. The bytes are captured by reference, so a later change of them reaches the next
    // read.
    const auto read = [&](int frame) {
        TMemoryStream stream(file);
        io.Params().SetImageIndex(frame);
        EXPECT_TRUE(io.LoadFromStream(stream, ioDICOM)) << frame;
    };
    // The first read has to go through all 60,000 tags, so it is done before the clock starts.
    read(0);
    TIOParams first;
    // The parameters of the first frame are put aside because the same object is loaded 999 times
    // more. They are compared with those of the last frame below.
    first.Assign(io.Params());
    const TProcessorTime taken;
    for (int frame = 1; frame < 1000; ++frame)
        read(frame);
    // It takes half a minute if the tags are read for each frame.
    EXPECT_LT(taken.Seconds(), 5);
    // std::as_const chooses the const access to both lists, so that the comparison itself can't
    // change what it looks at.
    EXPECT_EQ(&*std::as_const(first.DICOM_Tags()).begin(), &*std::as_const(io.Params().DICOM_Tags()).begin());

    // Another file of the same length has its own tags.
    file.replace(file.indexOf("x "), 2, "y ");
    // Frame 1 was read before from the old bytes. If the tags were recognised by the length of the
    // file alone, the old value "x " would come back.
    read(1);
    EXPECT_EQ(io.Params().DICOM_Tags().GetTagString(0x0009, 0x1000), "y ");
}

QByteArray IconsOfOnePicture(uint16_t count) {
    const QTemporaryDir folder;
    EXPECT_TRUE(TPXBitmap(256, 256, clRed).Write(folder.filePath("red.png")));
    // INT64_MAX as the number of bytes stands for everything up to the end of the file.
    const QByteArray png = TFileStream(folder.filePath("red.png"), fmOpenRead).ReadBytes(INT64_MAX);
    const TIconDirectoryHeader header{0, itIcon, count};
    // A width and height of 0 mean 256 in an icon directory. The last number is the place of the
    // picture right behind the directory: with 3000 entries of 16 bytes and a header of 6, that is
    // 48,006.
    const TIconDirectoryEntry entry{
        0, 0, 0, 0, 1, 32, uint32_t(png.size()), uint32_t(sizeof header + count * sizeof entry)};
    // The same entry is repeated, so all icons point at the one picture at the end. An additional
    // icon costs the file 16 bytes, but a reader 256 x 256 pixels.
    return QByteArray(reinterpret_cast<const char*>(&header), sizeof header) +
           QByteArray(reinterpret_cast<const char*>(&entry), sizeof entry).repeated(count) + png;
}

// One file has less than a byte per frame, and all icons of the other are the same picture.
TEST(GreedyFiles, ListsEndBeforeTheyAreMuchLargerThanTheirFile) {
    const QByteArray icons = IconsOfOnePicture(3000);
    const QByteArray pixels = DicomFile(10'000, 0);
    for (const auto& [file, type] : {std::pair(icons, ioICO), {pixels, ioDICOM}}) {
        TPixolanMIO list;
        // Both loads fail, yet what was read before the limit stays in the list. Of 3000 icons and
        // 10,000 frames, more than 1000 must be left, and fewer than 4000.
        EXPECT_FALSE(list.LoadFromBuffer(file.constData(), file.size(), type)) << type;
        EXPECT_GT(list.PXMBitmap()->Count(), 1000) << type;
        EXPECT_LT(list.PXMBitmap()->Count(), 4000) << type;
    }
    // Reading only the parameters makes no pictures, but 10,000 descriptions from a file of this
    // size are refused as well.
    EXPECT_FALSE(TPixolanMIO().ParamsFromBuffer(pixels.constData(), pixels.size(), ioDICOM));
}

// Each frame adds one pixel to a large picture.
TEST(GreedyFiles, FramesThatAreManyAreMadeWhenTheyAreSeen) {
    TPXMultiBitmap list;
    ASSERT_TRUE(list.LoadFromFile(TestData("gif/bad/many_frames.gif")));
    ASSERT_EQ(list.Count(), 200);
    // The order jumps far ahead, then back, and then on by one. A frame must come out right no
    // matter which one was made before it.
    for (const int idx : {1, 150, 100, 101}) {
        TPXBitmap frame;
        list.CopyToPXBitmap(idx, frame);
        // The checks below look at columns up to 151, which have to lie inside the picture.
        ASSERT_GT(frame.Width(), 200);
        // Frame 100 must have its own pixel in column 100, but not yet that of frame 101 in column
        // 101. So it is neither an earlier nor a later state of the animation.
        EXPECT_EQ(frame.Alpha(idx, 5), 255) << idx;
        EXPECT_EQ(frame.Alpha(idx + 1, 5), 0) << idx;
    }
}

// The pictures of these files are sound. Their other data is only kept if that costs little.
TEST(GreedyFiles, SavingWhatTheyCarryCostsLittle) {
    const QTemporaryDir folder;
    for (const char* name : {"shared_metadata", "large_table"}) {
        // The picture is loaded once and then saved in four formats, each with its own clock. One
        // slow format can't hide behind the quick ones.
        TPixolanIO io;
        ASSERT_TRUE(io.LoadFromFile(TestData(QStringLiteral("png/bad/%1.png").arg(name)), true));
        // Previews in the file don't match the picture any more.
        TPixolanProc(*io.PXBitmap()).Flip(fdHorizontal);
        for (const char* type : {"jpg", "tif", "jxr", "tga"}) {
            SCOPED_TRACE(testing::Message() << name << " as " << type);
            const QString file = folder.filePath(QStringLiteral("a.%1").arg(type));
            const TProcessorTime taken;
            io.SaveToFile(file, 0);
            EXPECT_LT(taken.Seconds(), 4);
            EXPECT_FALSE(io.Aborting());
            // This catches a writer that repeats the shared or oversized data for each place that
            // names it, even if it does so quickly.
            EXPECT_LT(QFileInfo(file).size(), 2'000'000);
        }
    }
}

// The files have endless comments, a table that leads to a division by zero, a block at which the decoder's
// library ends the program, and data that another library copies until it has gigabytes.
TEST(GreedyFiles, OpenAndTurnWithoutHarmToTheProgram) {
    const TPackedFiles file;
    // The clock starts after the archive was unpacked, so that work isn't counted.
    const TProcessorTime taken;
    TPixolanIO io;
    EXPECT_TRUE(io.LoadFromFile(file("comments.jpg"), true));
    const TJpegTransformOptions turn{.Transform = jtRotate90, .KeepsWholePicture = true};
    EXPECT_TRUE(JpegTransformFile(file("zero_in_table.jpg"), file("turned.jpg"), turn, true));
    // The turned file must not only be written but also be readable, which a mere success of the
    // transformation wouldn't show.
    EXPECT_TRUE(io.LoadFromFile(file("turned.jpg"), true));
    EXPECT_FALSE(io.LoadFromFile(file("high_throughput.jhc"), true));
#ifndef __SANITIZE_ADDRESS__ // the memory of other processes isn't limited then
    EXPECT_FALSE(io.LoadFromFile(file("shared_exif.heic"), true));
#endif
    EXPECT_LT(taken.Seconds(), 4);
}

TEST(GreedyFiles, ManyPicturesInOneFileDontAllCostTheirTimeAtOnce) {
    constexpr int seconds = 5;
    const TPackedFiles file;
    for (const auto& [name, count] : {std::pair("scans.jpg", 1), {"frames_of_a_pixel.gif", 8000}}) {
        // The clock starts anew for each file, so both have the full five seconds.
        const TProcessorTime taken;
        TPXMultiBitmap list;
        EXPECT_TRUE(list.LoadFromFile(file(name))) << name;
        EXPECT_EQ(list.Count(), count) << name;
        EXPECT_LT(taken.Seconds(), seconds) << name;
    }
}

TEST(GreedyFiles, PagesShareWhatTheyNameTogether) {
    const TPackedFiles file;
    const TProcessorTime taken;
    TPXMultiBitmap zeros, list;
    ASSERT_TRUE(zeros.LoadFromFile(file("pages_of_zeros.tif")));
    EXPECT_EQ(zeros.Count(), 500);
    EXPECT_EQ(zeros.ImageWidth(499), 8000);
    // The 500 pages are 8000 pixels wide. The limits for the size of the saved files only hold if
    // equal pages aren't written out one by one.
    ASSERT_TRUE(zeros.SaveToFile(file("saved.gif")));
    EXPECT_LT(QFileInfo(file("saved.gif")).size(), 30'000'000);
    EXPECT_EQ(GetFileImageCount(file("saved.gif")), 500);
    ASSERT_TRUE(zeros.SaveToFile(file("saved.ps")));
    EXPECT_LT(QFileInfo(file("saved.ps")).size(), 2'000'000);
    // Here the only good result is an exception: this format is refused before the disk fills up,
    // although the list itself is sound.
    EXPECT_THROW(zeros.SaveToFile(file("saved.dcm")), EPXException); // the file would have 96 GB
    ASSERT_TRUE(list.LoadFromFile(file("shared_metadata.tif")));
    ASSERT_EQ(list.Count(), 3000);
    // As with the DICOM tags, the addresses are compared. The first and the last of 3000 pages
    // must point at the same bytes, and constData() makes no copy of them.
    EXPECT_EQ(list.Params(0)->XMP_Info().constData(), list.Params(2999)->XMP_Info().constData());
    TIOMultiParams headers;
    // The same has to hold on the other way to the data, on which only the parameters are read and
    // no pictures.
    ASSERT_TRUE(headers.Read(file("shared_metadata.tif"), ioTIFF));
    EXPECT_EQ(headers.GetParams(0)->XMP_Info().constData(), headers.GetParams(2999)->XMP_Info().constData());
    EXPECT_TRUE(headers.GetParams(2999)->TIFF_Pages.Offsets.empty())
        << "a table of all pages in each of them";
    ASSERT_TRUE(list.SaveToFile(file("saved.tif")));
    EXPECT_LT(QFileInfo(file("saved.tif")).size(), 1'000'000);
    // Each page of both lists now asks for LZW. The second list overwrites the file of the first,
    // so size and count are checked inside the loop, for 3000 and then for 500 pages.
    for (TPXMultiBitmap* each : {&list, &zeros}) {
        for (int idx = 0; idx < each->Count(); ++idx)
            each->Params(idx)->TIFF_Compression = ioTIFF_LZW;
        ASSERT_TRUE(each->SaveToFile(file("coded_anew.tif")));
        EXPECT_LT(QFileInfo(file("coded_anew.tif")).size(), 1'000'000);
        EXPECT_EQ(GetFileImageCount(file("coded_anew.tif")), each->Count());
    }
    // This turns the unpacked file in place. It comes last because the list and the headers above
    // were read from the same file.
    TurnFile(file("shared_metadata.tif"), {.Quarters = 1}, true);
    EXPECT_LT(QFileInfo(file("shared_metadata.tif")).size(), 1'000'000);
    EXPECT_EQ(GetFileImageCount(file("shared_metadata.tif")), 3000);
    EXPECT_LT(taken.Seconds(), 40); // it takes minutes if all pages are decoded
}

TEST(GreedyFiles, PagesShareTheirKeywordsAndProfile) {
    const TPackedFiles file;
    const TProcessorTime taken;
    TIOMultiParams pages;
    ASSERT_TRUE(pages.Read(file("shared_records.tif"), ioTIFF));
    EXPECT_LT(taken.Seconds(), 40);
    ASSERT_EQ(pages.Count(), 1000);
    TIOParams &first = *pages.GetParams(0), &last = *pages.GetParams(999);
    // The raw bytes of the profile have one address for the first and the last page, so 1000 pages
    // hold them once.
    EXPECT_EQ(last.InputICCProfile().Raw().constData(), first.InputICCProfile().Raw().constData());
    EXPECT_TRUE(last.InputICCProfile().IsValid());
    // One string is changed in the last page only. The first page must keep its own "abc", and the
    // other strings of the last page must survive, up to number 12,999.
    last.IPTC_Info().SetStrings(0, "other");
    EXPECT_EQ(first.IPTC_Info().Strings(0), "abc");
    EXPECT_EQ(last.IPTC_Info().Strings(12'999), "abc");
}

// Returns a texture file with thousands of pictures of 4 x 4 pixels.
QByteArray TextureArray() {
    constexpr uint32_t Pictures = 9000;
    // The 37 numbers make 148 bytes, and those that aren't set here or below are zero. They are
    // copied as they lie in memory, so this relies on a machine that stores the low byte first.
    std::array<uint32_t, 37> header{0x20534444, 124, 0x1007, 4, 4};
    header[19] = 32;
    header[20] = 4;
    header[21] = 0x30315844; // "DX10"
    header[32] = 71;
    header[33] = 3;
    header[35] = Pictures;
    // Each picture takes 8 bytes, so 9000 of them and the header make a file of 72,148 bytes.
    return QByteArray(reinterpret_cast<const char*>(header.data()), sizeof header) +
           QByteArray(Pictures * 8, '\x55');
}

// Each image is cheap, but reading every one of them would take from ten seconds to minutes if it looked
// through all the others, or through what they share.
TEST(GreedyFiles, TheImagesOfAFileAreDescribedInAMoment) {
    constexpr int seconds = 8;
    const TPackedFiles file;
    const auto write = [&](const char* name, const QByteArray& bytes) {
        TFileStream(file(name), fmCreate).WriteBuffer(bytes.constData(), bytes.size());
    };
    // These two files are made here and put next to the unpacked ones, so the loop below finds all
    // of them by name.
    write("icons.ico", IconsOfOnePicture(60'000));
    write("array.dds", TextureArray());
    const struct {
        const char* Name;
        bool IsRead; // a file whose pages have too much is refused
    } cases[] = {{"shared_texts.tif", false}, {"shared_fields.tif", false}, {"shared_strips.tif", true},
                 {"pictures.heic", true},     {"icons.ico", true},          {"array.dds", true}};
    for (const auto& [name, isRead] : cases) {
        const TProcessorTime taken;
        EXPECT_EQ(TIOMultiParams().Read(file(name), true), isRead) << name;
        EXPECT_LT(taken.Seconds(), seconds) << name;
        if (isRead)
            continue;
        // Without their pictures, the pages are listed at once, and only read for a save.
        TPXMultiBitmap list;
        ASSERT_TRUE(list.LoadFromFile(file(name), false, true)) << name;
        // The list now has a page less than its file when it is saved.
        list.DeleteImage(list.Count() - 1);
        EXPECT_THROW(list.SaveToFile(file("saved.tif")), EPXException) << name;
        // A save that fails must not leave a part of a file behind. Both refused cases use this
        // name, so a file left by the first would also be noticed in the second.
        EXPECT_FALSE(QFileInfo::exists(file("saved.tif"))) << name;
        // The clock still runs from before the first read, hence twice the time for the read and
        // the attempt to save.
        EXPECT_LT(taken.Seconds(), 2 * seconds) << name;
    }
}

// Returns an animation of which each frame covers the whole screen with a few bytes.
QByteArray LargeFrames(int count, uint16_t side) {
    const auto number = [](uint16_t value) { return QByteArray(reinterpret_cast<const char*>(&value), 2); };
    // The literals contain zero bytes, at which a C string would end, so their lengths are given:
    // 3, 8 and 6. They have to be changed together with the text.
    const QByteArray size = number(side) + number(side), black(3, '\0'), white(3, '\xFF'),
                     restored("\x21\xF9\x04\x0D\x01\0\0\0", 8), picture("\0\x02\x02\x4C\x01\0", 6);
    // A frame has 8 + 1 + 4 + 4 + 6 = 23 bytes. With 1000 frames and a side of 5000, about 23
    // kilobytes ask for 25 billion pixels.
    const QByteArray frame = restored + ',' + QByteArray(4, '\0') + size + picture;
    return "GIF89a" + size + QByteArray("\x80\0\0", 3) + black + white + frame.repeated(count) + ';';
}

// All pages of such a file together are far too much for the memory.
TEST(GreedyFiles, ThousandsOfLargePagesAreRefusedOrWaitUntilTheyAreShown) {
    const QTemporaryDir folder;
    const auto file = [&](const char* name) { return folder.filePath(name); };
    const auto write = [&](const char* name, const QByteArray& bytes) {
        TFileStream(file(name), fmCreate).WriteBuffer(bytes.constData(), bytes.size());
    };
    const TProcessorTime taken;
    write("frames.gif", LargeFrames(1000, 5000));
    TPXMultiBitmap frames;
    // Loading succeeds because the frames are only counted and not yet drawn.
    ASSERT_TRUE(frames.LoadFromFile(file("frames.gif")));
    EXPECT_EQ(frames.Count(), 1000);
    TPixolanIO io;
    // The number after the colons picks a single frame, counted from zero. The last of 1000 is
    // refused, although the list that merely names it was accepted.
    EXPECT_FALSE(io.LoadFromFile(file("frames.gif::999"), ioGIF));

    TPXBitmap page(200, 200, clRed);
    TPXMultiBitmap pages;
    pages.AppendImage(page);
    ASSERT_TRUE(pages.SaveToFile(file("pages.dcx")));
    QByteArray dcx = TFileStream(file("pages.dcx"), fmOpenRead).ReadBytes(INT64_MAX);
    // The file with one page starts with three numbers of four bytes: its mark, the place of the
    // page and a zero that ends the table. The page itself follows at byte 12.
    const QByteArray pcx = dcx.mid(12);
    // Every entry is first set to 4008, the length of the new table and thus the place of the page
    // behind it. Then the mark replaces the first entry and zero the last, which leaves 1000
    // entries for the same page.
    std::vector<uint32_t> table(1002, 1002 * sizeof(uint32_t));
    std::memcpy(table.data(), dcx.constData(), sizeof(uint32_t));
    table.back() = 0;
    write("pages.dcx", QByteArray(reinterpret_cast<const char*>(table.data()),
                                  qsizetype(table.size() * sizeof(uint32_t))) +
                           pcx);
    EXPECT_FALSE(pages.LoadFromFile(file("pages.dcx")));
    EXPECT_LT(taken.Seconds(), 40); // it takes minutes if all are drawn
}

// Returns an animation of which each frame has 256 colours of its own, so that no frame can draw what two of
// them have drawn.
QByteArray FramesWithNewColors(int count, uint16_t side) {
    constexpr int Tile = 16, Colors = 256, CodeBits = 9, Clear = 256, End = 257, BetweenClears = 128;
    QByteArray codes, blocks;
    uint32_t bits = 0;
    int bitCount = 0;
    // Codes are packed from the lowest bit up, and each full byte is written at once. The code 256
    // writes a byte 0 and leaves a single bit 1 for the next call. At most 7 + 9 bits wait, which
    // fits the 32 bits.
    const auto put = [&](int code) {
        bits |= uint32_t(code) << bitCount;
        for (bitCount += CodeBits; bitCount >= 8; bitCount -= 8, bits >>= 8)
            codes += char(bits);
    };
    for (int color = 0; color < Colors; ++color) {
        // The reader adds an entry to its table for nearly each code, starting at 258. Clearing
        // after 128 codes keeps the table below 512, where codes would grow to ten bits. All 256
        // colours in one go would reach that limit.
        if (color % BetweenClears == 0)
            put(Clear);
        put(color);
    }
    put(End);
    // The 259 codes make 2331 bits, which are 291 bytes and 3 bits. This writes the last 3, so
    // there are 292 bytes.
    codes += char(bits);
    // A block holds at most 255 bytes and starts with its length, so the 292 bytes become blocks
    // of 255 and 37.
    for (qsizetype at = 0; at < codes.size(); at += 255)
        blocks += char(std::min<qsizetype>(codes.size() - at, 255)) + codes.mid(at, 255);
    const auto number = [](int value) { return QByteArray{1, char(value)} + char(value >> 8); };
    QByteArray file = "GIF89a" + number(side) + number(side) + QByteArray(3, '\0');
    for (int frame = 0; frame < count; ++frame) {
        // The tiles lie on a falling line, each 32 pixels right of and 16 below the one before, so
        // none touches another. The hundredth starts at 3168, 1584, well inside a side of 5000.
        file += ',' + number(frame * 2 * Tile) + number(frame * Tile) + number(Tile) + number(Tile) + '\x87';
        // The first byte differs between the colours of a frame, and the second is the number of
        // the frame. So no colour occurs twice, as long as there are at most 256 frames.
        for (int color = 0; color < Colors; ++color)
            file += QByteArray{1, char(color)} + char(frame) + char(color * frame);
        file += '\x08' + blocks + '\0';
    }
    return file + ';';
}

TEST(GreedyFiles, AFrameIsDeletedFromALargeAnimationInSecondsOrNotAtAll) {
    constexpr int seconds = 10;
    const QTemporaryDir folder;
    const QString source = folder.filePath("source.gif"), saved = folder.filePath("saved.gif");
    // The clock starts after the load, so only deleting and saving count. Refusing with an
    // exception is allowed here. Whether a file was made is checked after each call.
    const auto deleteFrame = [&](const QByteArray& file) {
        TFileStream(source, fmCreate).WriteBuffer(file.constData(), file.size());
        TPXMultiBitmap list;
        ASSERT_TRUE(list.LoadFromFile(source));
        const TProcessorTime taken;
        list.DeleteImage(1);
        try {
            list.SaveToFile(saved);
        } catch (const EPlatformError&) {
        }
        EXPECT_LT(taken.Seconds(), seconds);
    };
    deleteFrame(LargeFrames(1000, 5000));
    EXPECT_EQ(GetFileImageCount(saved), 999) << "the others are copied";
    // Without this, the file of the first call would still be there, and the check after the
    // second call would say nothing.
    ASSERT_TRUE(QFile::remove(saved));
    deleteFrame(FramesWithNewColors(100, 5000));
    EXPECT_FALSE(QFileInfo::exists(saved)) << "each of the others would have to be coded anew";
}

TEST(GreedyFiles, PagesThatShareTheirPixelsKeepTheirPlaceAmongOthers) {
    const TPackedFiles file;
    TPXMultiBitmap list;
    ASSERT_TRUE(list.LoadFromFile(file("shared_metadata.tif")));
    // Index 12 is deleted until it doesn't exist any more, which keeps the first twelve pages.
    while (list.Count() > 12)
        list.DeleteImage(12);
    // The changed pages split the others into the runs 1 to 3, 5 to 8 and 10 to 11. A writer that
    // stores shared pixels once must not mix up the runs.
    for (const int changed : {0, 4, 9})
        list.SetImage(changed, TPXBitmap(16, 16, changed == 4 ? clRed : clLime));
    // Page 7 lies within a run of equal pixels and differs only in its time. It must not be merged
    // with its neighbours, which is checked at the end.
    list.SetImageDelayTime(7, 500);
    // The AVI is written by a call of its own. The loop below finds the file already there and
    // only saves the other three.
    TPixolanMIO(list).SaveToFileAVI(file("saved.avi"), "DIB ");
    for (const char* name : {"saved.gif", "saved.tif", "saved.dcx", "saved.avi"}) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(QFileInfo::exists(file(name)) || list.SaveToFile(file(name)));
        TPXMultiBitmap saved;
        ASSERT_TRUE(saved.LoadFromFile(file(name)));
        ASSERT_EQ(saved.Count(), list.Count());
        for (int idx = 0; idx < list.Count(); ++idx) {
            TPXBitmap before, after;
            list.CopyToPXBitmap(idx, before);
            saved.CopyToPXBitmap(idx, after);
            // One pixel near the middle is enough to tell the red, green and unchanged pages
            // apart.
            EXPECT_EQ(after.Pixels(8, 8), before.Pixels(8, 8)) << idx;
        }
    }
    TPXMultiBitmap animation;
    ASSERT_TRUE(animation.LoadFromFile(file("saved.gif")));
    for (const int idx : {6, 7, 8})
        EXPECT_EQ(animation.ImageDelayTime(idx), list.ImageDelayTime(idx)) << idx;
}

TEST(GreedyFiles, ThirtyThousandFramesAreReadAndWrittenOneByOne) {
    const TPackedFiles file;
    const TProcessorTime taken;
    TPixolanMIO frames;
    // The parameters and then the list are read by the same object, so the time below covers both
    // ways through all 30,000 frames, and the save.
    ASSERT_TRUE(frames.ParamsFromFile(file("frames.gif"), ioGIF));
    ASSERT_TRUE(frames.LoadFromFile(file("frames.gif")));
    frames.SaveToFile(file("saved.gif"));
    EXPECT_EQ(GetFileImageCount(file("saved.gif")), 30'000);
    // It takes minutes if each frame is searched from the start.
    EXPECT_LT(taken.Seconds(), 60);
}

TEST(GreedyFiles, FramesThatWereNeverSeenAreFoundTogetherForASave) {
    constexpr int seconds = 10;
    const TPackedFiles file;
    const QByteArray film = DicomFile(5000, 100);
    TFileStream(file("film.dcm"), fmCreate).WriteBuffer(film.constData(), film.size());
    TPXMultiBitmap dots; // each frame adds one, and the file has only that
    TPXBitmap picture(60, 60, clWhite);
    for (int idx = 0; idx < 50; ++idx) {
        // The picture isn't cleared between the frames, so frame 0 has one red dot and frame 49
        // has fifty.
        picture.SetPixels(idx, idx, ColorToTRGB(clRed));
        dots.AppendImage(picture);
    }
    ASSERT_TRUE(dots.SaveToFile(file("dots.gif")));
    const struct {
        const char* Name;
        // The first frame that is used and the number of frames. The 2000 frames from 28,000 on
        // lie at the far end of their file, where a search from the start costs the most.
        int First, Count;
    } files[] = {{"dots.gif", 0, 50}, {"frames.gif", 28'000, 2000}, {"film.dcm", 0, 5000}};
    for (const auto& [name, first, count] : files) {
        SCOPED_TRACE(name);
        TPXMultiBitmap list;
        // The entries only get the name of a file and a frame, and no pixels. The save has to find
        // all of them itself.
        for (int idx = 0; idx < count; ++idx)
            list.SetImageFileName(list.AppendImage(),
                                  QStringLiteral("%1::%2").arg(file(name)).arg(first + idx));
        list.DeleteImage(5);
        const TProcessorTime taken;
        TPixolanMIO mio(list);
        // The target is the file from which the entries still have to be read. It can only be
        // replaced once all that is needed was taken from it.
        mio.SaveToFile(file(name));
        EXPECT_FALSE(mio.Aborting());
        EXPECT_LT(taken.Seconds(), seconds);
        EXPECT_EQ(GetFileImageCount(file(name)), count - 1);
        // After the save, the last entry is number count - 2. Its old frame number is past the end
        // of the shorter file, so asking for its width shows whether the entries were renumbered.
        EXPECT_GT(list.ImageWidth(count - 2), 0) << "the entries still name their old places";
    }
    TPXMultiBitmap saved;
    ASSERT_TRUE(saved.LoadFromFile(file("dots.gif")));
    for (int idx = 0; idx < saved.Count(); ++idx) {
        TPXBitmap before, after;
        // Picture 5 was deleted, so from there on each saved picture is compared with the next
        // original: saved number 5 with original number 6.
        dots.CopyToPXBitmap(idx < 5 ? idx : idx + 1, before);
        saved.CopyToPXBitmap(idx, after);
        EXPECT_TRUE(after.Equals(before)) << idx;
    }
}

// The images of an icon can all be the same bytes, and larger than our own icons.
TEST(GreedyFiles, IconsThatStayAreCopiedOnce) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("icons.ico"), picture = folder.filePath("picture.png");
    // The test needs the program convert of ImageMagick. Its noisy picture is 400 pixels wide,
    // more than the 256 of a usual icon.
    ASSERT_EQ(QProcess::execute("convert", {"-size", "400x400", "plasma:", picture}), 0);
    const QByteArray png = TFileStream(picture, fmOpenRead).ReadBytes(INT64_MAX);
    const auto icons = [&](uint16_t count) {
        // Everything that isn't set stays zero, also the width and height of the entries. The
        // count is stored in one byte, so this serves for small counts only.
        QByteArray file(6 + 16 * count, '\0');
        file[2] = 1;
        file[4] = char(count);
        // Each entry gets the length of the picture at byte 8 and its place at byte 12. With five
        // icons the place is 6 + 16 * 5 = 86, the same for all.
        for (int at = 6; at < 6 + 16 * count; at += 16) {
            qToLittleEndian(uint32_t(png.size()), file.data() + at + 8);
            qToLittleEndian(uint32_t(6 + 16 * count), file.data() + at + 12);
        }
        return file + png;
    };
    TFileStream(name, fmCreate).WriteBytes(icons(5));
    TPXMultiBitmap list;
    for (int idx = 0; idx < 5; ++idx)
        list.SetImageFileName(list.AppendImage(), QStringLiteral("%1::%2").arg(name).arg(idx));
    list.DeleteImage(1);
    ASSERT_TRUE(list.SaveToFile(name));
    // The saved file must match to the byte: four entries, each pointing to byte 70, and the
    // picture behind them only once.
    EXPECT_EQ(TFileStream(name, fmOpenRead).ReadBytes(INT64_MAX), icons(4));
    TPXBitmap first, expected;
    list.CopyToPXBitmap(0, first); // the file is another one now
    ASSERT_TRUE(expected.Read(picture));
    EXPECT_TRUE(first.Equals(expected));
    // An image that was changed is made anew, and fits into an icon.
    first.SetPixels(5, 5, ColorToTRGB(clRed));
    list.SetImage(0, first);
    ASSERT_TRUE(list.SaveToFile(name));
    TPXMultiBitmap saved;
    ASSERT_TRUE(saved.LoadFromFile(name));
    ASSERT_EQ(saved.Count(), 4);
    // The changed image was scaled down from 400 to 256, while an untouched one keeps its 400, as
    // its bytes were copied.
    EXPECT_EQ(saved.ImageWidth(0), 256);
    EXPECT_EQ(saved.ImageWidth(3), 400);
}

TEST(GreedyFiles, AProfileWithThousandsOfStepsForEachPixelIsNone) {
    TPXICC profile;
    profile.Assign_sRGBProfile();
    QByteArray bytes = profile.Raw();
    for (const char steps : {'\0', '\1'}) { // 3 or 65,539
        // The four bytes from the twelfth on form one number with the high byte first. The loop
        // puts 0 or 1 into its second byte, which gives 3 or 65,536 + 3.
        const QByteArray start = QByteArray("mpet\0\0\0\0\0\3\0\3\0", 13) + steps + QByteArray("\0\3", 2);
        // The first round overwrites an element of type "mluc", and the second finds the "mpet"
        // that the first one left. The length stays the same, so all places named in the profile
        // remain right.
        bytes.replace(bytes.indexOf(steps ? "mpet" : "mluc"), start.size(), start);
        profile.LoadFromBuffer(bytes);
        // The same element with three steps is accepted, so the refusal is due to the number of
        // steps and not to the type.
        EXPECT_EQ(profile.IsValid(), !steps);
    }
}

// A metafile of this size can ask for 30,000 patterns. Each wakes other threads if it is higher than their
// share.
TEST(GreedyFiles, HighPatternsCostMoreThanTheirPixels) {
    for (const int height : {30, 90}) {
        // The budget leaves 24 for each of the 30,000 patterns. The triangles cover 1920 or 5760
        // pixels, and only the higher ones may use up the budget.
        TPaintingBudget budget({0, 0, 128, 128}, 720'000);
        QPainterPath figure;
        figure.addPolygon(QPolygonF{{0, 0}, {128, 0}, {0, double(height)}});
        for (int i = 0; i < 30'000; ++i)
            budget.TakeShades(figure);
        EXPECT_EQ(budget.IsSpent(), height > 30) << height;
    }
}

// A line of some bytes can have any number of dashes.
TEST(GreedyFiles, DashesCostMoreThanTheLineThatTheyMake) {
    QPainterPath line;
    line.lineTo(4000, 0);
    for (const double length : {0.1, 3.0}) {
        QPen pen(Qt::red, 3);
        // Qt measures dashes in widths of the pen. With 0.1, a dash and its gap take 0.6 pixels,
        // so the line has over 6600 dashes. With 3.0 they take 18 pixels, which makes about 220.
        pen.setDashPattern({length, length});
        // This leaves 35 for each of the 200 strokes. The line and the pen width are the same in
        // both rounds, so only the dashes decide.
        TPaintingBudget budget({0, 0, 4000, 4000}, 7000);
        for (int i = 0; i < 200; ++i)
            budget.TakeStroke(line, pen);
        EXPECT_EQ(budget.IsSpent(), length < 1) << length;
    }
}

TEST(GreedyFiles, APlanMayBeHatchedWithThousandsOfDottedLines) {
    QPainterPath line;
    line.lineTo(720, 720);
    const QPen pen(Qt::black, 2.4, Qt::DotLine);
    constexpr int lines = 8000, bytesOfLine = 44;
    // The budget is 352,000, which is 44 for each line, as if it grew with the bytes that the
    // lines take in a file. This guards the other side: a limit that is too strict would spoil
    // honest plans.
    TPaintingBudget budget({0, 0, 8000, 5600}, lines * bytesOfLine);
    for (int i = 0; i < lines; ++i)
        budget.TakeStroke(line, pen);
    EXPECT_FALSE(budget.IsSpent());
}

TEST(GreedyFiles, TheMembersOfAnArchiveAreListedOnce) {
    const TPackedFiles file;
    const TProcessorTime taken;
    TIOMultiParams members;
    ASSERT_TRUE(members.Read(file("icons.tar"), true));
    EXPECT_EQ(members.Count(), 2000);
    EXPECT_LT(taken.Seconds(), 2);
}

// They would take a gigabyte of the disk.
TEST(GreedyFiles, PicturesOfAnArchiveAreLimitedByItsOwnSize) {
    const TPackedFiles file;
    TPXMultiBitmap list;
    EXPECT_FALSE(list.LoadFromFile(file("blank_pictures.zip")));
    // Only the few pictures that were reached before the limit may be in the list.
    EXPECT_LT(list.Count(), 10);
}

// Joins the header of gzip and the data without the header of zlib.
QByteArray Packed(const QByteArray& drawing) {
    // qCompress puts four bytes with the length before the two bytes of the zlib header, hence the
    // six that are skipped. The end is still that of zlib, so this suits readers that stop where
    // the packed data ends.
    return QByteArray("\x1F\x8B\x08\0\0\0\0\0\0\3", 10) + qCompress(drawing).mid(6);
}

// What these drawings may cost depends on the size of their files, which is some kilobytes.
TEST(GreedyFiles, PackedDrawingsCostNoMoreThanTheirFileIsWorth) {
    const TProcessorTime taken;
    for (const char* rule : {"a,", "a ", "a{}"}) {
        // The rules aim at different parts of the parser: a long list of selectors, a long chain
        // of nested ones, and millions of empty rules. Each has at least 4.8 million characters.
        const QByteArray drawing = "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'><style>" +
                                   QByteArray(rule).repeated(2'400'000) + "b{}</style></svg>";
        const QByteArray file = Packed(drawing);
        // The size that counts is ten times that of the packed file and not the unpacked size,
        // which would allow far more work.
        EXPECT_EQ(CountedSVGSize(file, drawing.size()), 10 * file.size());
        TMemoryStream stream(file);
        TPXBitmap bitmap;
        TPXSVGParser parser;
        parser.ProcessDefines = true;
        EXPECT_FALSE(parser.ParseSVG({}, &stream, bitmap, {-1, -1}, true, false, true)) << rule;
    }
    EXPECT_LT(taken.Seconds(), 12);
}

// Looking for a font takes a millisecond, even if there is none of that name.
TEST(GreedyFiles, ATextCanNotAskForThousandsOfFonts) {
    QString text = QStringLiteral("<svg xmlns='http://www.w3.org/2000/svg'><text>");
    // Each name is different, so remembering the fonts that were already looked for doesn't help.
    for (int i = 0; i < 20'000; ++i)
        text += QStringLiteral("<tspan font-family='F%1'>a</tspan>").arg(i);
    const TProcessorTime taken;
    TPXSVGTags tags;
    // The parser has to give up: 20,000 searches of a millisecond would take about 20 seconds.
    EXPECT_FALSE(TPXSVGParser().ParseSVG(text + "</text></svg>", tags, true));
    EXPECT_LT(taken.Seconds(), 8);
}

TEST(GreedyFiles, SmallLayersThatAreClippedToALargeOneChangeOnlyWhatTheyCover) {
    constexpr int side = 3000, layers = 3000;
    auto ground = std::make_unique<TPXBitmap>(side, side, clLime);
    ground->AlphaChannel()->Fill(100);
    // The layer takes over the bitmap, so the result is read through base.Bitmap() further down.
    TPXImageLayer base(nullptr, std::move(ground));
    TPXImageLayer dot(nullptr, std::make_unique<TPXBitmap>(1, 1, clRed));
    const TProcessorTime taken;
    for (int i = 0; i < layers; ++i) {
        // The first dot lies at -1, outside the large layer, and the last at 2998. Going through
        // all nine million pixels for each of the 3000 dots would make 27 billion steps.
        dot.SetPosX(i - 1);
        MergeIntoBase(dot, nullptr, base);
    }
    EXPECT_LT(taken.Seconds(), 5);
    TPXBitmap& merged = *base.Bitmap();
    EXPECT_EQ(merged.Pixels(layers - 2, 0), ColorToTRGB(clRed));
    // The column after the last dot and the row below must be untouched, so a dot changes nothing
    // beyond its own pixel.
    EXPECT_EQ(merged.Pixels(layers - 1, 0), ColorToTRGB(clLime));
    EXPECT_EQ(merged.Pixels(0, 1), ColorToTRGB(clLime));
    // The red dot is opaque, but it is clipped to the layer below and so must not raise the
    // opacity of 100 there.
    EXPECT_EQ(merged.Alpha(0, 0), 100);
}

// A small file may unpack to a large drawing, but not to one that takes half a minute to read.
TEST(GreedyFiles, PackedDrawingsAreReadAsFarAsDrawingsShrink) {
    for (const int megabytes : {7, 40}) {
        const QByteArray drawing = "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'>" +
                                   QByteArray(megabytes << 20, ' ') + "<rect width='9' height='9'/></svg>";
        const QByteArray file = Packed(drawing);
        // Seven megabytes of spaces must come back complete. Of forty, the result must differ from
        // the drawing, as reading ends before.
        EXPECT_EQ(UnpackSVG(file) == drawing, megabytes == 7) << megabytes;
    }
}

// The file is too short to show the progress of the work.
TEST(GreedyFiles, ALargeEmptyGIFCanBeCalledOffWhileItIsTurned) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("empty.gif");
    ASSERT_TRUE(TPXBitmap(6000, 6000, clRed).Write(file));
    int notices = 0;
    // The first call already returns false, which asks to stop.
    const auto stop = [&](int) { return ++notices < 1; };
    EXPECT_THROW(TurnFile(file, {.Quarters = 1}, true, stop), EPXException);
    // At least one notice must have come, or the exception would have had another cause than the
    // request to stop.
    EXPECT_GT(notices, 0);
}

TEST(GreedyFiles, AMetafileCanBeCalledOff) {
    TPixolanIO io;
    int notices = 0; // one for each percent of the drawing
    io.OnProgress = [&](void*, int) {
        ++notices;
        io.SetAborting(true);
    };
    EXPECT_FALSE(io.LoadFromFile(TestData("metafiles/figures.emf"), true));
    // Some notices may still come after the request, so more than one is allowed. A drawing that
    // went on to its end would give about a hundred.
    EXPECT_LT(notices, 10);
}

}
