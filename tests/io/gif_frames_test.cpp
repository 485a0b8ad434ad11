// Tests inserting frames into GIF files and removing them. ImageMagick shows the result.
#include <QLoggingCategory>
#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "bitmap/lists/multi_bitmap.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"
#include "io/editing/unopened_files.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "support/processor_time.h"

using namespace pixolan;
using namespace Qt::StringLiterals;

namespace {

// The tests write a GIF file, change it through TPixolanIO, TPXMultiBitmap or the deleting
// functions, and then look at it from outside: as a list of frame sizes, as composed pictures or
// as raw bytes. All of them work on the one file fFile, so a test that tries several changes
// writes the saved bytes back before each of them. fIO is also reused within a test, and its
// picture, image index and texts stay set until something replaces them. Many tests compare the
// composed frames before and after a change, because a stored frame may look different once the
// frames below it change.
class GifFrames : public testing::Test {
protected:
    // The width distinguishes the frames.
    TPixolanIO& Frame(int width, TColor color, int index) {
        // Each call replaces the picture in fIO with one of a single colour that is 4 rows high.
        // The returned object is fIO itself, so a call that inserts or replaces can follow
        // directly and takes its place from the image index.
        fIO.PXBitmap()->Allocate(width, 4, color);
        fIO.Params().SetImageIndex(index);
        return fIO;
    }

    std::string Seen() const {
        QProcess convert;
        // Each frame gives its own width, the width of the screen and the colour of its top left
        // pixel. A red frame of 10 columns on a screen of 30 reads "10/30 FF0000, ". Messages from
        // the error output are added, so a complaint about the file makes the comparison fail too.
        convert.start("convert", {fFile, "-alpha", "off", "-format", "%w/%W %[hex:p{0,0}], ", "info:"});
        convert.waitForFinished(-1);
        return (convert.readAllStandardOutput() + convert.readAllStandardError()).toStdString();
    }

    // Returns each frame as an animation shows it, on grey.
    QByteArrayList Shown() const {
        QProcess convert;
        // Coalescing draws each frame onto what the earlier ones left, so the result shows whole
        // screens and not the stored patches.
        convert.start("convert", {fFile, "-coalesce", "-background", "gray", "-alpha", "remove", "-depth",
                                  "8", "rgb:-"});
        convert.waitForFinished(-1);
        const QByteArray pixels = convert.readAllStandardOutput();
        // The pictures arrive as one run of 3600 bytes per frame, which fits only files with a
        // screen of 40 x 30. If the program fails, there are no pixels and the list is empty,
        // which is why many tests first assert the number of frames.
        constexpr int FrameBytes = 40 * 30 * 3;
        QByteArrayList frames;
        for (qsizetype at = 0; at < pixels.size(); at += FrameBytes)
            frames += pixels.mid(at, FrameBytes);
        return frames;
    }

    QByteArray Content() const { return TFileStream(fFile, fmOpenRead).ReadBytes(INT64_MAX); }

    QTemporaryDir fFolder;
    // Members are initialised in the order of their declaration, so the folder has to stand before
    // the file name that is made from it.
    const QString fFile = fFolder.filePath("frames.gif");
    TPixolanIO fIO;
};

}

TEST_F(GifFrames, AreInsertedReplacedAndDeleted) {
    Frame(10, clRed, 0).SaveToFileGIF(fFile);
    EXPECT_FALSE(Content().contains("\x21\xFE\0"_ba)) << "many programs give up at a comment without text";
    // Old files have no graphic control extension.
    QByteArray old = Content().replace(3, 3, "87a");
    // The control extension takes 8 bytes: three that introduce it, four of data and a closing
    // zero. Creating the file anew drops its old content.
    TFileStream(fFile, fmCreate).WriteBytes(old.remove(old.indexOf("\x21\xF9\x04"), 8));

    // Inserting and replacing return the number of frames that the file has afterwards, and 0 on
    // failure.
    EXPECT_EQ(Frame(20, clBlue, 0).InsertToFileGIF(fFile), 2);
    // A place behind the last frame appends. The order is now blue, red, lime, and the white frame
    // then goes between red and lime.
    EXPECT_EQ(Frame(30, clLime, 7).InsertToFileGIF(fFile), 3);
    EXPECT_EQ(Frame(15, clWhite, 2).InsertToFileGIF(fFile), 4);
    EXPECT_EQ(Frame(25, clYellow, 2).ReplaceFileGIF(fFile), 4);
    // The screen has grown from 10 to 30 columns along with the widest frame, and the first frame,
    // once 20 wide, now fills it.
    EXPECT_EQ(Seen(), "30/30 0000FF, 10/30 FF0000, 25/30 FFFF00, 30/30 00FF00, ");
    EXPECT_TRUE(DeleteGIFFrameFromFile(fFile, 0));
    EXPECT_EQ(DeleteGIFFrame(fFile, 1, true), 2);
    // With false, nothing is removed. The call only returns how many frames would remain, and the
    // next check still finds both.
    EXPECT_EQ(DeleteGIFFrame(fFile, 0, false), 1);
    EXPECT_EQ(Seen(), "30/30 FF0000, 30/30 00FF00, ");
    EXPECT_FALSE(DeleteGIFFrameFromFile(fFile, 2)) << "there is none";
    EXPECT_EQ(Content().count("\x21\xF9\x04"), 2) << "a frame's control goes with it";
    // The file was marked 87a above. Control extensions belong to version 89a, so the mark has to
    // change when frames with them are added.
    EXPECT_TRUE(Content().startsWith("GIF89a"));
    EXPECT_EQ(Content().count("NETSCAPE2.0"), 1);
    EXPECT_TRUE(DeleteGIFFrameFromFile(fFile, 0));
    EXPECT_FALSE(DeleteGIFFrameFromFile(fFile, 0)) << "no program opens a file without a picture";
    // For the last frame, 0 means refusal here: the file keeps its picture, as the next check
    // shows.
    EXPECT_EQ(DeleteGIFFrame(fFile, 0, true), 0);
    EXPECT_EQ(Seen(), "30/30 00FF00, ");
}

TEST_F(GifFrames, DontGoOntoAScreenThatTheFileCantHold) {
    Frame(10, clRed, 0).SaveToFileGIF(fFile);
    const QByteArray small = Content();
    // This comment has 300 blocks of 255 letters with a length byte each, 76,800 bytes in all, so
    // the second file is far larger than the first for a similar claim.
    const QByteArray comment = "\x21\xFE" + ('\xFF' + QByteArray(255, 'a')).repeated(300) + '\0';
    // The second file could be decoded, but comparing its frames would take gigabytes.
    for (const auto& [sides, text, rest] : {std::tuple("\x40\x9C\x30\x75", "40000 x 30000", QByteArray()),
                                            std::tuple("\xE0\x2E\xE0\x2E", "12000 x 12000", comment)}) {
        // The width and height stand at byte 6, low byte first: 40 9C is 0x9C40, or 40000. The
        // last byte, the trailer, is taken off so that the extra blocks come before it.
        const QByteArray claim = QByteArray(small).replace(6, 4, sides).chopped(1) + rest + ';';
        TFileStream(fFile, fmCreate).WriteBytes(claim);
        // Both methods have to refuse, name the size in their message and leave each byte of the
        // file alone.
        for (const auto put : {&TPixolanIO::InsertToFileGIF, &TPixolanIO::ReplaceFileGIF}) {
            TPixolanIO& io = Frame(20, clBlue, 0);
            EXPECT_EQ((io.*put)(fFile), 0);
            EXPECT_TRUE(io.FailureText().contains(text)) << qPrintable(io.FailureText());
            EXPECT_EQ(Content(), claim);
        }
    }
    // In a picture of one colour, a million pixels take only some hundred bytes.
    fIO.PXBitmap()->Allocate(6000, 5000, clRed);
    fIO.SaveToFileGIF(fFile);
    // These 30 million pixels are accepted, while the 144 million of the second file above are
    // not. Frame() has replaced the large picture in fIO by now, so the screen size comes from the
    // file.
    EXPECT_EQ(Frame(20, clBlue, 0).InsertToFileGIF(fFile), 2) << qPrintable(fIO.FailureText());
}

TEST_F(GifFrames, RepeatAsOftenAsBefore) {
    const QByteArray loop = "NETSCAPE2.0";
    Frame(10, clRed, 0).SaveToFileGIF(fFile);
    EXPECT_EQ(Frame(10, clBlue, 1).InsertToFileGIF(fFile), 2);
    QByteArray once = Content();
    ASSERT_EQ(once.count(loop), 1) << "a picture that becomes an animation repeats";
    // The whole extension has 19 bytes: 3 before the name, 11 for the name and 5 behind it. Only
    // the step from one picture to two adds it, so replacing a frame in a file that already has
    // two must not bring it back.
    TFileStream(fFile, fmCreate).WriteBytes(once.remove(once.indexOf(loop) - 3, 19));
    EXPECT_EQ(Frame(10, clLime, 0).ReplaceFileGIF(fFile), 2);
    EXPECT_EQ(Seen(), "10/10 00FF00, 10/10 0000FF, ");
    EXPECT_EQ(Content().count(loop), 0);
}

// The texts belong to all frames. A picture from elsewhere adds none of its own.
TEST_F(GifFrames, GoBackWithTheTextsThatWereChanged) {
    const auto titled = [](const QByteArray& title) {
        return "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF "
               "xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
               "xmlns:dc='http://purl.org/dc/elements/1.1/' dc:title='" +
               title + "'/></rdf:RDF></x:xmpmeta>";
    };
    const auto texts = [&] {
        QProcess exiftool;
        // The values come in one line with tabs between them, and a dash stands for a missing one.
        // A file with comment "first", title "old" and two frames gives "first\told\t2".
        exiftool.start("exiftool", {"-T", "-Comment", "-XMP-dc:Title", "-FrameCount", fFile});
        exiftool.waitForFinished(-1);
        return exiftool.readAllStandardOutput().trimmed().toStdString();
    };
    fIO.Params().GIF_Comments = {"first"};
    fIO.Params().SetXMP_Info(titled("old"));
    Frame(10, clRed, 0).SaveToFileGIF(fFile);
    ASSERT_EQ(Frame(10, clBlue, 1).InsertToFileGIF(fFile), 2);
    ASSERT_EQ(texts(), "first\told\t2");

    TPixolanIO editor;
    ASSERT_TRUE(editor.LoadFromFile(fFile + "::1", true));
    const QByteArray before = Content();
    ASSERT_EQ(editor.ReplaceFileGIF(fFile), 2);
    // Nothing was edited after loading, so even the bytes stay the same.
    EXPECT_EQ(Content(), before);
    // Only the title differs from what was read, so only the title is written and the comment
    // stays.
    editor.Params().SetXMP_Info(titled("new"));
    ASSERT_EQ(editor.ReplaceFileGIF(fFile), 2);
    EXPECT_EQ(texts(), "first\tnew\t2");
    editor.Params().GIF_Comments = {"second"};
    ASSERT_EQ(editor.ReplaceFileGIF(fFile), 2);
    EXPECT_EQ(texts(), "second\tnew\t2");

    TPixolanIO other;
    other.PXBitmap()->Allocate(10, 4, clLime);
    // This object has never read the file, so its empty texts don't mean that those in the file
    // should go.
    ASSERT_EQ(other.ReplaceFileGIF(fFile), 2);
    EXPECT_EQ(texts(), "second\tnew\t2");
    // Here the empty list is a change, because this object held the comment "second" before. The
    // comment is therefore removed from the file.
    editor.Params().GIF_Comments.clear();
    ASSERT_EQ(editor.ReplaceFileGIF(fFile), 2);
    EXPECT_EQ(texts(), "-\tnew\t2");
}

// Later frames hold only what changes, as in most animations.
TEST_F(GifFrames, LookAsBeforeWhenAnotherChanges) {
    // The list is taken by value, so removing a frame doesn't touch the caller's copy.
    auto without = [](QByteArrayList frames, int place) {
        frames.removeAt(place);
        return frames;
    };
    const struct {
        const char *Disposal, *First, *Patch;
    } cases[] = {{"none", "xc:red", "xc:blue"},
                 {"background", "xc:red", "xc:blue"},
                 {"previous", "xc:red", "xc:blue"},
                 // Together, the frames have more colours than a single frame can hold.
                 {"none", "plasma:", "plasma:"},
                 {"previous", "plasma:", "plasma:"}};
    for (const auto& [disposal, first, patch] : cases) {
        SCOPED_TRACE(std::string(disposal) + " " + first);
        const bool hasFewColors = *first == 'x';
        // The file gets a full first frame and three patches that overlap one another, so each
        // change uncovers or hides parts of other frames. The fixed seed makes the plasma the same
        // on each run.
        const QString options = "-seed 1 -delay 10 -loop 3 ( -size 40x30 %2 -colors 256 ) -dispose %1 "
                                "( -size 8x6 %3 -repage 40x30+4+4 ) ( -size 9x9 xc:lime -repage 40x30+8+6 ) "
                                "( -size 5x20 %3 -repage 40x30+2+8 )";
        QProcess::execute("convert", options.arg(disposal, first, patch).split(' ') << fFile);
        // In old files, the first frame has no control extension. Programs then apply that of a frame
        // inserted before it.
        QByteArray animation = Content();
        animation.remove(animation.indexOf("\x21\xF9\x04"), 8);
        TFileStream(fFile, fmCreate).WriteBytes(animation);
        // These 16 bytes are the name, the loop count and the closing zero, so finding them later
        // proves that the count of 3 was kept too.
        const QByteArray loop = animation.mid(animation.indexOf("NETSCAPE2.0"), 16);
        const QByteArrayList before = Shown();
        ASSERT_EQ(before.size(), 4);
        // Place 0 has nothing below it, while place 2 has frames both below and above.
        for (int place : {0, 2}) {
            SCOPED_TRACE(place);
            fIO.Params().SetImageIndex(place);
            ASSERT_TRUE(fIO.LoadFromFile(fFile, ioGIF));
            EXPECT_EQ(fIO.ReplaceFileGIF(fFile), 4);
            EXPECT_TRUE(Shown() == before) << "put back as it was";
            EXPECT_TRUE(without(Shown(), place) == without(before, place));

            constexpr TPoint Hole{6, 6};
            fIO.PXBitmap()->SetAlpha(Hole.X, Hole.Y, 0);
            EXPECT_EQ(fIO.ReplaceFileGIF(fFile), 4);
            // The pixel starts at byte (6 * 40 + 6) * 3 = 738. At place 2 it lies inside the patch
            // of frame 1, which covers columns 4 to 11 and rows 4 to 9. It must still show the
            // grey of empty space, so the frame before has to be cleared first.
            EXPECT_EQ(Shown()[place].mid((Hole.Y * 40 + Hole.X) * 3, 3).toHex(), "7e7e7e")
                << "earlier frames show through";
            EXPECT_TRUE(without(Shown(), place) == without(before, place));

            // The frame after the deleted one needs its own colours and those below all the others, which a
            // single frame may not be able to hold.
            if (hasFewColors || place > 0) {
                // The replacements above have altered the file, so deletion starts again from the
                // four original frames.
                TFileStream(fFile, fmCreate).WriteBytes(animation);
                EXPECT_TRUE(DeleteGIFFrameFromFile(fFile, place));
                EXPECT_TRUE(Shown() == without(before, place));
            }

            TFileStream(fFile, fmCreate).WriteBytes(animation);
            EXPECT_EQ(Frame(40, clBlack, place).InsertToFileGIF(fFile), 5);
            EXPECT_TRUE(without(Shown(), place) == before);
            EXPECT_TRUE(Content().contains(loop)) << "it repeats as often as it did";
            // The next place loads its frame from this file and expects four frames, not the five
            // left by the insertion.
            TFileStream(fFile, fmCreate).WriteBytes(animation);
        }
    }
}

TEST_F(GifFrames, HaveNothingBesideASmallFirstOne) {
    QProcess::execute("convert", {"-size", "40x30", "-dispose", "background", "(", "xc:none", "-fill", "red",
                                  "-draw", "rectangle 5,5 20,20", ")", "(", "xc:none", "-fill", "lime",
                                  "-draw", "rectangle 9,9 30,20", ")", fFile});
    QByteArrayList expected = Shown();
    // The corner lies outside the red rectangle, so its pixel gives the colour that empty space
    // has in the output. The expected pictures are built from it.
    const QByteArray ground = expected.value(0).first(3);
    ASSERT_EQ(Frame(12, clBlue, 0).InsertToFileGIF(fFile), 3);
    const QByteArray row = "\0\0\xFF"_ba.repeated(12) + ground.repeated(28);
    // The new frame covers 12 columns and 4 rows. The 28 columns beside it and the 26 rows below
    // it must stay empty.
    expected.prepend(row.repeated(4) + ground.repeated(26 * 40));
    EXPECT_TRUE(Shown() == expected);

    // The space beside a frame also stays empty if that frame becomes the first one and has no transparent
    // colour.
    QProcess::execute("convert", {"-dispose", "background", "-size", "40x30", "xc:red", "-size", "8x6", "(",
                                  "xc:lime", "-repage", "40x30+4+4", ")", fFile});
    EXPECT_TRUE(DeleteGIFFrameFromFile(fFile, 0));
    // The patch starts at column 4 and row 4 and measures 8 x 6, which leaves 28 empty columns on
    // its right and 20 empty rows below it. The red ground has gone with the deleted frame.
    const QByteArray limeRow = ground.repeated(4) + "\0\xFF\0"_ba.repeated(8) + ground.repeated(28);
    EXPECT_TRUE(Shown() ==
                QByteArrayList{ground.repeated(4 * 40) + limeRow.repeated(6) + ground.repeated(20 * 40)});
}

TEST_F(GifFrames, TheFirstOneMayBeAFax) {
    QProcess::execute("convert", {"-size", "40x30", "xc:red", "xc:lime", fFile});
    TPixolanIO& fax = Frame(20, clBlue, 0);
    fax.Params().UpdateDpi(200, 100);
    EXPECT_EQ(fax.InsertToFileGIF(fFile), 3);
    EXPECT_EQ(Shown().size(), 3);
    // With 200 dots per inch across and 100 down, a pixel is twice as high as it is wide. The 4
    // rows are therefore drawn as 8, which makes 160 blue pixels.
    EXPECT_EQ(Shown().value(0).count("\0\0\xFF"_ba), 20 * 8);
}

// All visible pixels together have more colours than a single frame can hold.
TEST_F(GifFrames, KeepTheirColorsWhenAFewPixelsOfOneChange) {
    for (const char* colors : {"sRGB", "gray"}) {
        const QString options = "( -size 40x30 -seed 1 plasma: -colors 250 ) ( -size 20x20 -seed 2 plasma: "
                                "-repage 40x30+5+5 ) ( -size 18x18 -seed 3 plasma: -repage 40x30+15+10 ) "
                                "-colorspace %1 -set delay 10";
        QProcess::execute("convert", options.arg(colors).split(' ') << fFile);
        const QByteArray animation = Content();
        const QByteArrayList before = Shown();
        ASSERT_EQ(before.size(), 3);
        for (int edited = 0; edited < 3; ++edited) {
            // Each round changes one frame of the original file, so that edits of earlier rounds
            // don't add up.
            TFileStream(fFile, fmCreate).WriteBytes(animation);
            fIO.Params().SetImageIndex(edited);
            ASSERT_TRUE(fIO.LoadFromFile(fFile, ioGIF));
            fIO.PXBitmap()->SetPixelFormat(px24RGB);
            QByteArrayList expected = before;
            for (int x = 6; x < 9; ++x) {
                fIO.PXBitmap()->SetPixels_px24RGB(x, 6, {250, 3, uint8_t(x)});
                // TRGB takes blue first, so {250, 3, x} appears in the output as x, 3, 250. Only
                // the edited frame is expected to change, though later frames are drawn over the
                // same place.
                expected[edited].replace((6 * 40 + x) * 3, 3, QByteArray(1, char(x)) + "\3\xFA");
            }
            ASSERT_EQ(fIO.ReplaceFileGIF(fFile), 3);
            EXPECT_TRUE(Shown() == expected) << colors << ' ' << edited;
        }
    }
}

TEST_F(GifFrames, KeepTheirColorsInASavedList) {
    // Some frames vanish, some leave a hole, and the last one is a new picture.
    QProcess::execute("convert",
                      QString("-size 40x30 -seed 1 plasma: -colors 250 ( -size 20x20 -seed 2 plasma: -repage "
                              "40x30+5+5 ) ( -size 18x18 -seed 3 plasma: -repage 40x30+15+10 ) -dispose "
                              "background ( -size 18x18 -seed 4 plasma: -repage 40x30+20+5 ) ( -size 9x9 "
                              "-seed 5 plasma: -repage 40x30+2+3 ) -dispose none ( -size 40x30 -seed 6 "
                              "plasma: -colors 250 ) -set delay 10")
                              .split(' ')
                          << fFile);
    const QByteArrayList before = Shown();
    ASSERT_EQ(before.size(), 6);
    // The list is saved over the very file that its pictures come from, so they must not be lost
    // when it is written.
    TPXMultiBitmap list(fFile);
    ASSERT_TRUE(list.SaveToFile(fFile));
    EXPECT_TRUE(Shown() == before);
}

// Frames that are still drawn on the same ground are copied. After a deleted one, this may have to wait until
// the frames in between have drawn what it did.
TEST_F(GifFrames, StayAsTheyAreStoredInASavedList) {
    QProcess::execute(
        "convert", QString("-size 40x30 -seed 1 plasma: ( -size 20x20 -seed 2 plasma: -repage 40x30+5+5 ) ( "
                           "-size 18x18 -seed 3 plasma: -repage 40x30+15+10 ) -dispose background ( -size "
                           "18x18 -seed 4 plasma: -repage 40x30+20+5 ) -dispose previous ( -size 9x9 -seed "
                           "5 plasma: -repage 40x30+2+3 ) -dispose none ( -size 20x9 -seed 6 plasma: -repage "
                           "40x30+9+3 ) -set delay 10 -colors 60 +map")
                           .split(' ')
                       << fFile);
    // This runs from the last control extension to the end of the file. If the saved file ends
    // with the same bytes, the frame was copied and not encoded again.
    const QByteArray animation = Content(), lastFrame = animation.mid(animation.lastIndexOf("\x21\xF9\4"));
    const QByteArrayList before = Shown();
    ASSERT_EQ(before.size(), 6);
    constexpr int LeavesHole = 3; // which no later frame can make
    for (const int deleted : {0, 1, LeavesHole}) {
        SCOPED_TRACE(deleted);
        TFileStream(fFile, fmCreate).WriteBytes(animation);
        TPXMultiBitmap list;
        for (int frame = 0; frame < 6; ++frame)
            list.SetImageFileName(list.AppendImage(), QStringLiteral("%1::%2").arg(fFile).arg(frame));
        list.DeleteImage(deleted);
        for (int save = 0; save < 2;
             ++save) { // the second time from the pictures that the first one has kept
            // After the first save, the file has five frames, 0 to 4. A name that ends in "::5"
            // then leads nowhere, and the names behind the deleted frame would lead to the wrong
            // picture.
            ASSERT_TRUE(list.SaveToFile(fFile));
            QByteArrayList expected = before;
            expected.removeAt(deleted);
            EXPECT_TRUE(Shown() == expected);
            EXPECT_EQ(Content().endsWith(lastFrame), deleted != LeavesHole);
        }
        // The list counts in thousandths of a second and the file in hundredths, so 300 is read
        // back as 30. Frames that are copied have to take over such a change as well.
        list.SetImageDelayTime(1, 300);
        ASSERT_TRUE(list.SaveToFile(fFile));
        TIOParams second;
        second.SetImageIndex(1);
        ASSERT_TRUE(second.Read(fFile, ioGIF));
        EXPECT_EQ(second.GIF_DelayTime, 30);
    }
}

TEST_F(GifFrames, BringAsManyColorsAsTheyCanHoldInASavedList) {
    TPXMultiBitmap list;
    QByteArrayList expected;
    for (const uint8_t blue : {0, 99}) {
        TPXBitmap picture(40, 30, clRed); // red is the first colour of the first frame
        picture.SetPixelFormat(px24RGB);
        QByteArray pixels = "\xFF\0\0"_ba.repeated(40 * 30);
        // The square holds 256 different colours. In the first picture, red is one of them (i =
        // 0), so the whole picture fits. In the second one, red would be colour 257, so that frame
        // can only store the square and has no entry left for a transparent colour.
        for (int i = 0; i < 256; ++i) {
            const int x = 4 + i % 16, y = 4 + i / 16;
            const TRGB color{blue, uint8_t(i), uint8_t(255 - i)};
            picture.SetPixels_px24RGB(x, y, color);
            const char bytes[] = {char(color.r), char(color.g), char(color.b)};
            pixels.replace((y * 40 + x) * 3, 3, bytes, 3);
        }
        list.InsertImage(list.Count(), picture);
        expected += pixels;
    }
    ASSERT_TRUE(list.SaveToFile(fFile));
    EXPECT_TRUE(Shown() == expected);
}

// This includes frames of few colours, as in drawings and screenshots.
TEST_F(GifFrames, DrawOnlyWhatTheyChangeInASavedList) {
    for (const char* colors : {"16", "128"}) {
        QStringList options = QString("-size 40x30 -seed 1 plasma: -colors %1").arg(colors).split(' ');
        // Each small frame is a square of 3 x 3 pixels, cut from the first picture after it was
        // shifted by 7 columns. With the first picture, this makes 11 frames.
        for (int x = 0; x < 10; ++x)
            options << "("
                    << "-clone"
                    << "0"
                    << "-roll"
                    << "+7+0"
                    << "-crop" << QString("3x3+%1+4").arg(3 * x) << ")";
        QProcess::execute("convert", options << "-set"
                                             << "delay"
                                             << "10" << fFile);
        const QByteArrayList before = Shown();
        ASSERT_EQ(before.size(), 11);
        const qsizetype size = Content().size();
        TPXMultiBitmap list(fFile);
        ASSERT_TRUE(list.SaveToFile(fFile));
        EXPECT_TRUE(Shown() == before) << colors;
        EXPECT_LT(Content().size(), 4 * size) << colors; // complete frames would take seven times as much
    }
}

// A transparent colour is only needed in animations. It would make other programs take a single picture for a
// transparent one.
TEST_F(GifFrames, AreOpaqueWhereAPictureIsAlone) {
    const auto hasAlpha = [&] {
        QProcess identify;
        identify.start("identify", {"-format", "%[channels]", fFile});
        identify.waitForFinished(-1);
        return identify.readAllStandardOutput().startsWith("srgba");
    };
    // The picture is alone in the file after each of three ways of writing it: saving, replacing
    // and saving as a list.
    Frame(10, clRed, 0).SaveToFileGIF(fFile);
    EXPECT_FALSE(hasAlpha());
    Frame(20, clRed, 0).ReplaceFileGIF(fFile);
    EXPECT_FALSE(hasAlpha());
    TPXMultiBitmap list(fFile);
    ASSERT_TRUE(list.SaveToFile(fFile));
    EXPECT_FALSE(hasAlpha());
}

// Some programs clear a frame without a transparent colour to the background colour.
TEST_F(GifFrames, LeaveNothingBehindWhereASavedListHasHoles) {
    QStringList options = QString("-dispose background -size 40x30 -delay 10").split(' ');
    // The squares grow and shrink in turn, so a smaller one shows at once if something of a larger
    // one was left. The list of options grows with each square, which gives each its own hue.
    for (const char* square :
         {"0,0 39,29", "13,13 20,20", "8,8 25,25", "13,13 20,20", "5,5 26,26", "5,5 6,6", "0,0 39,29"})
        options << "("
                << "xc:none"
                << "-fill" << QString("hsl(%1,255,128)").arg(40 * options.size() % 360) << "-draw"
                << QString("rectangle %1").arg(square) << ")";
    QProcess::execute("convert", options << fFile);
    const QByteArrayList before = Shown();
    ASSERT_EQ(before.size(), 7);
    TPXMultiBitmap list(fFile);
    ASSERT_TRUE(list.SaveToFile(fFile));
    EXPECT_TRUE(Shown() == before);
    // In the byte after the length, 8 means that the frame is cleared to the background, and the
    // lowest bit, which announces a transparent colour, is not set. No frame may have this
    // combination.
    EXPECT_EQ(Content().count("\x21\xF9\x04\x08"), 0);
}

// The frame before wasn't meant to be removed.
TEST_F(GifFrames, LeaveNothingBehindWhereOneWithAHoleComesLater) {
    TPXMultiBitmap list;
    for (const TColor color : {clRed, clLime})
        list.InsertImage(list.Count(), TPXBitmap(40, 30, color));
    ASSERT_TRUE(list.SaveToFile(fFile));
    fIO.PXBitmap()->Allocate(40, 30, clBlue);
    // One transparent pixel is enough: the red frame below has to be removed before this one is
    // drawn, or it would show through.
    fIO.PXBitmap()->AlphaChannel()->Scanline(5)[5] = 0;
    fIO.Params().SetImageIndex(1);
    ASSERT_EQ(fIO.ReplaceFileGIF(fFile), 2);
    EXPECT_EQ(Content().count("\x21\xF9\x04\x08"), 0) << "a frame is cleared to the background colour";
}

// Some programs look for the background colour among the colours of the frame, and fail if the frame has
// fewer.
TEST_F(GifFrames, OfTwoColorsHaveATransparentOneAmongOthersOfMore) {
    TPXBitmap& picture = *fIO.PXBitmap();
    for (const bool isAmongLike : {false, true}) {
        QProcess::execute("convert", {"-size", "40x30", "plasma:", fFile});
        picture.Allocate(40, 30, px1g, 0);
        picture.SetPixels_px1g(5, 5, true);
        // This replaces the plasma file by one whose first frame has the same two colours.
        if (isAmongLike)
            fIO.SaveToFileGIF(fFile);
        fIO.Params().SetImageIndex(1);
        ASSERT_EQ(fIO.InsertToFileGIF(fFile), 2);
        // The lowest bit of this byte tells whether the frame has a transparent colour. It is set
        // behind the plasma and not behind a frame of the same two colours, which lets the latter
        // be read back as px1g.
        EXPECT_EQ(bool(Content()[Content().lastIndexOf("\x21\xF9\x04") + 3] & 1), !isAmongLike);
        ASSERT_TRUE(fIO.LoadFromFile(fFile, ioGIF));
        EXPECT_EQ(picture.PixelFormat() == px1g, isAmongLike);
    }
}

TEST_F(GifFrames, AreWholeBehindOneWithHoles) {
    QProcess::execute("convert", {"-dispose", "none", "-size", "40x30", "xc:none", "-fill", "red", "-draw",
                                  "rectangle 5,5 9,9", "xc:lime", "(", "-size", "8x6", "xc:blue", "-repage",
                                  "40x30+4+4", ")", fFile});
    QByteArrayList frames = Shown();
    ASSERT_EQ(frames.size(), 3);
    // The blue patch was drawn on the lime frame. When that goes, the last frame has to bring the
    // lime ground itself and also cover the red and the holes of the first.
    frames.removeAt(1);
    EXPECT_TRUE(DeleteGIFFrameFromFile(fFile, 1));
    EXPECT_TRUE(Shown() == frames);
}

// Each frame has as many colours as possible, so none is left for transparency.
TEST_F(GifFrames, ThatCoverTheChangedOneStayAsTheyAre) {
    QProcess::execute("convert", QString("-size 60x60 -seed 1 plasma: -seed 2 plasma: -dispose previous "
                                         "-seed 3 plasma: -dispose none -size 20x20 xc:red")
                                         .split(' ')
                                     << fFile);
    // Shown() expects a screen of 40 x 30, so these frames of 60 x 60 are read through fIO. The
    // conversion to px24RGB makes the bytes comparable whatever palette a frame has.
    const auto read = [&](int frame) {
        fIO.Params().SetImageIndex(frame);
        EXPECT_TRUE(fIO.LoadFromFile(fFile, ioGIF));
        TPXBitmap picture(*fIO.PXBitmap());
        picture.SetPixelFormat(px24RGB);
        return picture.SaveRawToBuffer();
    };
    const QByteArray animation = Content();
    for (const int changed : {0, 1, 2}) {
        std::vector<QByteArray> before, after;
        TFileStream(fFile, fmCreate).WriteBytes(animation);
        for (int frame = 0; frame < 4; ++frame)
            before.push_back(read(frame));
        // Frame() sets the place but makes only 4 rows, so the picture is allocated again to cover
        // the screen.
        Frame(60, clBlack, changed).PXBitmap()->Allocate(60, 60, clBlack);
        ASSERT_EQ(fIO.ReplaceFileGIF(fFile), 4);
        for (int frame = 0; frame < 4; ++frame)
            after.push_back(read(frame));
        for (int frame = 0; frame < 4; ++frame)
            EXPECT_EQ(before[size_t(frame)] == after[size_t(frame)], frame != changed) << frame << changed;
    }
}

// The next frame is drawn on the last one that was shown, unless the file has changed since.
TEST_F(GifFrames, AreDrawnOntoWhatTheFileHoldsNow) {
    const auto make = [&](const char* ground) {
        QProcess::execute("convert", {"-size", "40x30", ground, "-size", "8x6", "(", "xc:blue", "-repage",
                                      "40x30+4+4", ")", "(", "xc:lime", "-repage", "40x30+20+8", ")", fFile});
    };
    fIO.GIFFrameCaching = pxfcAlways;
    make("xc:red");
    fIO.Params().SetImageIndex(1);
    ASSERT_TRUE(fIO.LoadFromFile(fFile, ioGIF));
    make("xc:yellow");
    // Frame 1 was shown last, so its picture would normally serve as the ground for frame 2. It
    // comes from the file with the red ground, though, and the file has been written anew under
    // the same name.
    fIO.Params().SetImageIndex(2);
    ASSERT_TRUE(fIO.LoadFromFile(fFile, ioGIF));
    fIO.PXBitmap()->SetPixelFormat(px24RGB);
    // This pixel lies outside both patches and shows the ground, while (5, 5) lies in the patch of
    // frame 1. Both must come from the new file.
    EXPECT_EQ(fIO.PXBitmap()->Pixels(30, 25).ToColor(), clYellow);
    EXPECT_EQ(fIO.PXBitmap()->Pixels(5, 5).ToColor(), clBlue);
}

TEST_F(GifFrames, OfADamagedFileStay) {
    QLoggingCategory::setFilterRules("pixolan.codecs=false");
    Frame(10, clRed, 0).SaveToFileGIF(fFile);
    ASSERT_EQ(Frame(20, clBlue, 1).InsertToFileGIF(fFile), 2);
    // The missing 12 bytes include the trailer and the end of the second frame, while the first
    // frame stays whole. Changing the first one is still refused, since the frame behind it can't
    // be read in full.
    const QByteArray cut = Content().chopped(12);
    TFileStream(fFile, fmCreate).WriteBytes(cut);
    EXPECT_EQ(Frame(30, clLime, 0).InsertToFileGIF(fFile), 0);
    EXPECT_EQ(Frame(30, clLime, 0).ReplaceFileGIF(fFile), 0);
    EXPECT_TRUE(fIO.Aborting());
    EXPECT_FALSE(DeleteGIFFrameFromFile(fFile, 0));
    EXPECT_EQ(Content(), cut);
    EXPECT_EQ(Frame(30, clLime, 1).ReplaceFileGIF(fFile), 2) << "the damaged frame itself may go";

    // If the length of a block is changed to 0, the first frame ends too early, and the pixels that follow
    // look like the trailer.
    QByteArray flipped = Content();
    // The descriptor takes 10 bytes, and its last one holds the size of the colour table in the
    // low three bits. With 0 there, the table has 3 << 1 = 6 bytes. One more byte for the code
    // size brings the first block length to frame + 17.
    const qsizetype frame = flipped.indexOf("\x2C\0\0\0\0\x1E"_ba),
                    length = frame + 11 + (3 << ((flipped[frame + 9] & 7) + 1)); // after the frame's colours
    flipped.replace(length, 3, "\0\1;"_ba);
    TFileStream(fFile, fmCreate).WriteBytes(flipped);
    EXPECT_EQ(Frame(30, clLime, 0).InsertToFileGIF(fFile), 0);
    EXPECT_EQ(Content(), flipped);
    // The filter rules apply to the whole process, so messages of later tests would stay hidden
    // without this.
    QLoggingCategory::setFilterRules({});
}

// Each frame is one pixel on a screen of 35 million.
TEST_F(GifFrames, ManyOnALargeScreenAreChangedSoonOrCalledOff) {
    constexpr uint16_t Side = 5900, Frames = 1000;
    const auto number = [](uint16_t value) { return QByteArray(reinterpret_cast<const char*>(&value), 2); };
    QByteArray file = "GIF89a" + number(Side) + number(Side) + "\x80\0\0"_ba + "\xFF\0\0\0\xFF\0"_ba;
    // Frame i draws one pixel at column and row i and leaves it there, so the frames form a
    // diagonal and each changes almost nothing of the screen.
    for (uint16_t i = 0; i < Frames; ++i)
        file += "\x21\xF9\4\4\0\0\0\0\x2C"_ba + number(i) + number(i) + number(1) + number(1) +
                "\0\2\2\x4C\1\0"_ba;
    file += ';';
    TFileStream(fFile, fmCreate).WriteBytes(file);
    const TProcessorTime taken;
    // The callback answers false, which calls the deletion off. The file must then be exactly as
    // before, so the next call can delete the same frame.
    EXPECT_FALSE(DeleteGIFFrameFromFile(fFile, Frames - 1, [](int) { return false; }));
    EXPECT_EQ(Content(), file);
    EXPECT_TRUE(DeleteGIFFrameFromFile(fFile, Frames - 1));
    EXPECT_EQ(GetFileImageCount(fFile), Frames - 1);
    // It takes a minute if each frame is compared on the whole screen.
    EXPECT_LT(taken.Seconds(), 10);
}
