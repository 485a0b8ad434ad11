// Tests a disk that can't be read at one place: what is loaded from it, or changed on it, must be right or
// refused.
#include <QFileInfo>
#include <QLoggingCategory>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "bitmap/lists/multi_bitmap.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"
#include "codecs/jpeg/jpeg_transform.h"
#include "io/editing/jpeg_transforms.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "support/failing_disk.h"
#include "support/numbered_films.h"
#include "support/read_file.h"
#include "support/shell.h"

using namespace pixolan;

namespace {

constexpr int Places = 12; // tested in each file
// How often reading fails at the place: once, as when a second attempt succeeds, or each time.
constexpr int Recoveries[] = {1, INT32_MAX};

// Files must be longer than any buffer, and every byte must matter.
struct TNoise : TPXBitmap {
    // Noise can hardly be compressed, so the files stay long in each format. The same seed gives
    // the same picture, and the top byte is taken because the low bits of such a generator repeat
    // after a few steps.
    explicit TNoise(int seed, int width = 400, int height = 300) : TPXBitmap(width, height, px24RGB) {
        // Unsigned, because the multiplication below overflows on purpose and has to wrap at 32
        // bits.
        auto number = uint32_t(seed);
        for (int y = 0; y < height; ++y)
            for (int i = 0; i < 3 * width; ++i)
                Scanline(y)[i] = uint8_t((number = number * 1664525 + 1013904223) >> 24);
    }
};

// MakeFile creates the files, and ExpectRightOrRefused runs the same work on them twice over:
// first on a sound disk, for the result to compare with, then with reading failing at one place
// after the other.
class FailingDisk : public testing::Test {
protected:
    // The failures provoked here would fill the log. The rules hold for the whole process, so the
    // destructor takes them back.
    FailingDisk() { QLoggingCategory::setFilterRules("pixolan.*=false"); }
    ~FailingDisk() override { QLoggingCategory::setFilterRules({}); }

    // Creates a file with three different pictures if the format has pages, otherwise with one.
    QString MakeFile(TIOFileType type, const std::function<void(TIOParams&)>& choose = {}) {
        // The number serves as the name and as the seed of the noise, so no two files of a test
        // are alike.
        const int count = ++fFiles;
        const QString name = fFolder.filePath(QString::number(count) + '.' +
                                              GetFileFormatInfoByType(type)->SuitableExtension());
        const bool hasPages = type == ioTIFF || type == ioGIF || type == ioDCX;
        TNoise first(count);
        TPixolanIO io(first);
        if (choose)
            choose(io.Params());
        io.SaveToFile(name, type);
        // Runs with 100 and 200 for formats with pages, and not at all for others. Index seed /
        // 100 puts the new pages at 1 and 2, behind the first one.
        for (int seed = 100; hasPages && seed < 300; seed += 100) {
            TNoise page(count + seed);
            TPixolanIO inserting(page);
            if (choose)
                choose(inserting.Params());
            inserting.Params().SetImageIndex(seed / 100);
            if (type == ioTIFF)
                inserting.InsertToFileTIFF(name);
            else if (type == ioGIF)
                inserting.InsertToFileGIF(name);
            else if (type == ioDCX)
                inserting.InsertToFileDCX(name);
        }
        return name;
    }

    // On a failing disk, `work` must have the same result as on a sound one, or refuse. It returns a
    // description of what it has read, or an empty one when it refuses.
    void ExpectRightOrRefused(const QString& what, const QString& fileName,
                              const std::function<QByteArray()>& work) {
        // The order counts: the file is read before the work and again after it. If the work only
        // reads, both contents are the same, and if it edits, the second one is what an edit on a
        // failing disk has to produce.
        const QByteArray original = ReadFile(fileName), right = work(), changed = ReadFile(fileName);
        const auto restore = [&] {
            TFileStream file(fileName, fmCreate);
            file.WriteBytes(original);
        };
        // An empty result stands for a refusal, so work that fails on a sound disk would pass all
        // checks below without testing anything.
        ASSERT_FALSE(right.isEmpty()) << what.toStdString();
        int failures = 0;
        for (int times : Recoveries)
            for (int i = 0; i < Places; ++i) {
                // The round before may have edited the file. It is written anew before the disk
                // begins to fail.
                restore();
                // The middle of each of 12 equal parts: a file of 240 bytes is tried at 10, 30, 50
                // and so on up to 230.
                const int64_t place = original.size() * (2 * i + 1) / (2 * Places);
                QByteArray made;
                {
                    // The disk fails only within this block. The checks below read the whole file
                    // and would otherwise stumble over the same place.
                    const TFailingDisk disk(fileName, place, times);
                    try {
                        // When this throws an EFileError, the result stays empty, which counts as
                        // a refusal. Any other exception ends the test.
                        made = work();
                    } catch (const EFileError&) {
                    }
                    // Counts the rounds in which the place was really read, since work may get by
                    // without some parts of a file.
                    failures += disk.HasFailed();
                }
                const auto where = [&] {
                    return what.toStdString() + ", byte " + std::to_string(place) + " of " +
                           std::to_string(original.size()) + (times == 1 ? ", once" : "");
                };
                // A refusal must leave the file as it was. Otherwise both the result and the file
                // must equal those from the sound disk, so half an edit is as wrong as a wrong
                // picture.
                if (made.isEmpty())
                    EXPECT_TRUE(ReadFile(fileName) == original) << where() << ": refused, yet changed";
                else
                    EXPECT_TRUE(made == right && ReadFile(fileName) == changed) << where() << ": wrong";
            }
        // Of the 24 rounds at least 6 must have met the failing place, or the test would prove
        // little.
        EXPECT_GE(failures, Places / 2) << what.toStdString();
    }

    QTemporaryDir fFolder;
    int fFiles = 0;
};

}

TEST_F(FailingDisk, LoadsNoPictureWithHoles) {
    struct {
        const char* Name;
        TIOFileType Type;
        std::function<void(TIOParams&)> Choose = {};
    } const cases[] = {
        {"JPEG", ioJPEG, [](TIOParams& params) { params.JPEG_Quality = 98; }},
        {"progressive JPEG", ioJPEG,
         [](TIOParams& params) {
             params.JPEG_Quality = 98;
             params.JPEG_Progressive = true;
         }},
        {"TIFF", ioTIFF, [](TIOParams& params) { params.TIFF_Compression = ioTIFF_UNCOMPRESSED; }},
        {"TIFF with LZW", ioTIFF, [](TIOParams& params) { params.TIFF_Compression = ioTIFF_LZW; }},
        {"TIFF with Deflate", ioTIFF, [](TIOParams& params) { params.TIFF_Compression = ioTIFF_ZIP; }},
        {"TIFF with JPEG", ioTIFF, [](TIOParams& params) { params.TIFF_Compression = ioTIFF_JPEG; }},
        {"TIFF with PackBits", ioTIFF, [](TIOParams& params) { params.TIFF_Compression = ioTIFF_PACKBITS; }},
        {"GIF", ioGIF},
        {"PNG", ioPNG},
        {"BMP", ioBMP},
        {"icon", ioICO},
        {"PCX", ioPCX},
        {"DCX", ioDCX},
        {"Targa", ioTGA},
        {"portable pixmap", ioPXM},
        {"DICOM", ioDICOM},
        {"JPEG 2000", ioJP2},
        {"JPEG 2000 stream", ioJ2K},
        {"Photoshop", ioPSD},
        {"WebP", ioWEBP},
        {"HD Photo", ioHDP},
    };
    for (const auto& c : cases) {
        const QString file = MakeFile(c.Type, c.Choose);
        ExpectRightOrRefused(c.Name, file, [&] {
            TPixolanIO io;
            if (!io.LoadFromFile(file, c.Type))
                return QByteArray();
            // The count is part of the result, so that a file whose later pages can't be reached
            // isn't taken for a shorter one.
            return io.PXBitmap()->GetHash() + ' ' + QByteArray::number(io.Params().ImageCount());
        });
        ExpectRightOrRefused(QString(c.Name) + " as a document, which may be damaged", file, [&] {
            TPixolanIO io;
            return io.LoadDocument(file) ? io.PXBitmap()->GetHash() : QByteArray();
        });
        // Here the type has to be found from the file itself, and a failure while looking must not
        // lead to another format.
        ExpectRightOrRefused(QString(c.Name) + " of unknown type", file, [&] {
            TPixolanIO io;
            if (!io.LoadFromFileAuto(file))
                return QByteArray();
            return io.PXBitmap()->GetHash() + ' ' + QByteArray::number(io.Params().ImageCount());
        });
    }
}

TEST_F(FailingDisk, LosesNoPageOfAList) {
    for (TIOFileType type : {ioTIFF, ioGIF, ioDCX}) {
        const QString file = MakeFile(type);
        ExpectRightOrRefused("list in " + file, file, [&] {
            TPXMultiBitmap list;
            TPixolanMIO io(list);
            QByteArray hashes;
            if (!io.LoadFromFile(file, type))
                return hashes;
            // One hash for each picture, in order: a page that is lost, doubled or exchanged
            // changes the text.
            for (int i = 0; i < list.Count(); ++i)
                hashes += list.ImageHash(i) + ' ';
            return hashes;
        });
    }
}

TEST_F(FailingDisk, LosesNothingWhenAFileIsEdited) {
    const QString tiff = MakeFile(ioTIFF), gif = MakeFile(ioGIF), dcx = MakeFile(ioDCX),
                  jpeg = MakeFile(ioJPEG, [](TIOParams&params) { params.JPEG_Quality = 98; }),
                  dicom = MakeFile(ioDICOM);
    const TNoise page(7, 100, 80);
    // The result is the content of the edited file, so each edit has to report its success itself.
    // Picture and component are made anew in each round, and index 1 means the middle page where a
    // file has three.
    const auto edit = [&](const char* what, const QString& file,
                          const std::function<bool(TPixolanIO & io)>& change) {
        ExpectRightOrRefused(what, file, [&] {
            TPXBitmap picture(page);
            TPixolanIO io(picture);
            io.Params().SetImageIndex(1);
            return change(io) ? ReadFile(file) : QByteArray();
        });
    };
    // For edits that return nothing. Whether they went well is told by Aborting alone.
    const auto succeeds = [](TPixolanIO& io) { return !io.Aborting(); };
    edit("TIFF inserting", tiff, [&](TPixolanIO& io) { return io.InsertToFileTIFF(tiff) > 0; });
    edit("TIFF replacing", tiff, [&](TPixolanIO& io) { return io.ReplaceFileTIFF(tiff) > 0; });
    edit("GIF inserting", gif, [&](TPixolanIO& io) { return io.InsertToFileGIF(gif) > 0; });
    edit("GIF replacing", gif, [&](TPixolanIO& io) { return io.ReplaceFileGIF(gif) > 0; });
    edit("GIF deleting", gif, [&](TPixolanIO&) { return DeleteGIFFrame(gif, 1, true) > 0; });
    edit("GIF looping", gif, [&](TPixolanIO&) { return WriteGIFLoopExtension(gif, 3, 0, 0); });
    edit("DCX inserting", dcx, [&](TPixolanIO& io) {
        io.InsertToFileDCX(dcx);
        return succeeds(io);
    });
    edit("JPEG turning", jpeg,
         [&](TPixolanIO&) { return JpegTransformFileInPlace(jpeg, {.Transform = jtRotate90}, true, false); });
    edit("JPEG EXIF", jpeg, [&](TPixolanIO& io) {
        io.Params().EXIF_HasEXIFData = true;
        io.Params().EXIF_Artist = "Ada";
        return io.InjectJpegEXIF(jpeg);
    });
    edit("TIFF EXIF", tiff, [&](TPixolanIO& io) {
        io.Params().EXIF_HasEXIFData = true;
        io.Params().EXIF_Artist = "Ada";
        return io.InjectTIFFEXIF(tiff, 1);
    });
    edit("DICOM tags", dicom, [&](TPixolanIO& io) { return io.InjectDICOMTags(dicom); });
}

// The library for films takes the place where reading fails for their end.
TEST_F(FailingDisk, CountsNoFilmShortAndShowsNoOtherFrame) {
    // The noise makes the film large, so that the failing place lies far from its beginning. A key
    // picture comes every five pictures, and the second film is a copy of the first in another
    // container.
    Shell(fFolder.path(), QString(R"(
        ffmpeg -v error -i %1 -an -vf scale=960:540,noise=alls=20:allf=t -c:v mpeg2video -g 5 -q:v 2 a.ts
        ffmpeg -v error -i a.ts -c copy a.mp4)")
                              .arg(Film("h264.mp4")));
    // Only the second begins with an index, so that its other frames can be found.
    for (const auto& [name, leastShown] : {std::pair{"a.ts", 0}, {"a.mp4", 6}})
        for (const int times : Recoveries) {
            SCOPED_TRACE(name);
            const QString film = fFolder.filePath(name);
            TPixolanIO io;
            // Gives -1 for a refusal, whether it comes as a result or as an exception. A wrong
            // number, in contrast, is compared with the index below.
            const auto frame = [&](int index) {
                try {
                    return io.LoadFromFile(film + "::" + QString::number(index), true)
                               ? NumberShown(*io.PXBitmap())
                               : -1;
                } catch (const EFileError&) {
                    return -1;
                }
            };
            const TFailingDisk disk(film, QFileInfo(film).size() * 2 / 5, times);
            int shown = 0;
            // Asks for 13 pictures, 0 to 48. At least one of them must be refused, or the failure
            // went unnoticed.
            for (int i = 0; i < 50; i += 4)
                if (const int number = frame(i); number >= 0) {
                    ++shown;
                    EXPECT_EQ(number, i);
                    EXPECT_EQ(io.Params().ImageCount(), 50);
                }
            EXPECT_TRUE(disk.HasFailed());
            EXPECT_LT(shown, 13);
            EXPECT_GE(shown, leastShown);
            // A failure that has passed doesn't disturb the count, nor does a lasting one if an
            // index tells it. Without an index the film isn't opened at all, as its count would be
            // too small.
            EXPECT_EQ(io.OpenMediaFile(film), times == 1 || leastShown > 0 ? 50 : 0);
            if (times != 1 && leastShown > 0) {
                // Picture 20 of 50 lies about where reading fails, at two fifths of the file.
                // Picture 40 lies behind that place and must still be reached.
                EXPECT_FALSE(io.LoadFromMediaFile(20));
                EXPECT_TRUE(io.FailureText().contains("Input/output error"))
                    << io.FailureText().toStdString();
                EXPECT_TRUE(io.LoadFromMediaFile(40));
            }
        }
}

TEST_F(FailingDisk, IsNamedWhenAnAVIFilmCantBeOpened) {
    const QString film = fFolder.filePath("a.avi");
    ASSERT_TRUE(QFile::copy(Film("mpeg4.avi"), film));
    const TFailingDisk disk(film, QFileInfo(film).size() / 2);
    TPixolanIO io;
    // Opening reports the failure by 0 and a text, while LoadFromFile throws it.
    EXPECT_EQ(io.OpenAVIFile(film), 0);
    EXPECT_TRUE(io.FailureText().contains("Input/output error")) << io.FailureText().toStdString();
    EXPECT_THROW(io.LoadFromFile(film, true), EFileError);
}
