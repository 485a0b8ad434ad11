// Tests EXIF blocks that are built, found and read again, and their maker notes.
#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/metadata_blocks.h"
#include "foundation/pxsettings.h"
#include "params/exif/maker_note.h"
#include "params/io_params.h"
#include "params/tiff/tiff_bytes.h"

using namespace pixolan;
using namespace Qt::StringLiterals;

namespace {

// Returns a directory of two entries: the short number 7, and three short numbers behind the entries, at
// `offset`.
QByteArray Directory(uint32_t offset, bool little) {
    auto word = [&](int value) { return TiffBytes(uint16_t(value), little); };
    auto entry = [&](int tag, uint32_t count) {
        return word(tag) + word(tdShort) + TiffBytes(count, little);
    };
    // A short number fills the first two of the four value bytes in either byte order, so a zero
    // word follows the 7. Three of them take 6 bytes, so the second entry holds an offset instead.
    return word(2) + entry(1, 1) + word(7) + word(0) + entry(2, 3) + TiffBytes(offset, little) +
           QByteArray(4, 0) + word(300) + word(301) + word(302);
}
// 2 bytes for the number of entries, 2 * 12 for the entries and 4 for the next directory. A
// directory at 1000 has its three numbers at 1030.
constexpr int TableSize = 30;

// Puts the note behind `position` zeros, so that offsets that count from the start of the stream
// are right for a note made for that place.
void ReadNote(TPXTagsHandler& note, const QByteArray& bytes, int position, bool little,
              bool clearOnFail = true) {
    TMemoryStream stream(QByteArray(position, 0) + bytes);
    stream.SetPosition(position);
    note.ReadFromStream(stream, bytes.size(), little, position, clearOnFail);
}

}

// Reads each note as if it lay at 1000, builds a block with it and parses that block. Offsets that
// count from the start of the block must be corrected for the new place, those that count from
// within the note must not.
TEST(ExifBlock, CarriesMakerNotesOfEveryKindToAnotherPlace) {
    constexpr int At = 1000;
    // Offsets with `At` count from the start of the block, those without it from the start of the
    // note. In the last case they count from a TIFF header 10 bytes inside the note, so the
    // numbers are at 8 + 30 = 38. Some notes have another byte order than their block.
    const struct {
        QByteArray Note;
        bool ExifIsLittleEndian;
    } cases[] = {
        {Directory(At + TableSize, true), true},
        {QByteArray("SONY DSC \0\0\0", 12) + Directory(At + 12 + TableSize, false), false},
        {QByteArray("QVC\0\0\0", 6) + Directory(At + 6 + TableSize, false), true},
        {QByteArray("OLYMP\0\2\0", 8) + Directory(At + 8 + TableSize, true), true},
        {QByteArray("OLYMPUS\0II\3\0", 12) + Directory(12 + TableSize, true), false},
        {QByteArray("AOC\0MM", 6) + Directory(At + 6 + TableSize, false), false},
        {QByteArray("SIGMA\0\0\0\1\0", 10) + Directory(At + 10 + TableSize, true), true},
        {QByteArray("RICOH\0\0\0", 8) + Directory(At + 8 + TableSize, false), false},
        {QByteArray("Ricoh\xCF\0\0", 8) + Directory(At + 8 + TableSize, true), true},
        {QByteArray("Apple iOS\0\0\1MM", 14) + Directory(14 + TableSize, false), false},
        {QByteArray("LEICA\0\0\0", 8) + Directory(8 + TableSize, true), true},
        {QByteArray("FUJIFILM\14\0\0\0", 12) + Directory(12 + TableSize, true), false},
        {QByteArray("Nikon\0\2\x10\0\0MM\0*\0\0\0\10", 18) + Directory(8 + TableSize, false), true},
    };
    for (const auto& c : cases)
        for (bool isEdited : {false, true}) {
            SCOPED_TRACE(c.Note.left(5).toStdString());
            TIOParams params, again;
            params.EXIF_HasEXIFData = true;
            TPXTagsHandler& note = params.EXIF_MakerNote();
            ReadNote(note, c.Note, At, c.ExifIsLittleEndian);
            EXPECT_EQ(note.UnparsedData(), c.Note);
            if (isEdited) {
                // The directory is expected at the start of Data(), with the low byte of a number
                // first even if the note is big-endian. Byte 10, behind the entry count (2) and
                // the tag, type and count (8), is then the low byte of the 7. In big-endian data
                // this would make 0x0907.
                note.Data().Memory()[2 + 8] = 9;
                note.Update();
            }
            ASSERT_TRUE(ParseExifBlock(BuildExifBlock(params, true), again, true));
            EXPECT_EQ(again.EXIF_MakerNote().GetInteger(1), isEdited ? 9 : 7);
            // These are reached through the offset, so unlike the number above they show whether
            // it was corrected.
            EXPECT_EQ(again.EXIF_MakerNote().GetIntegerArray(2), (std::vector<int64_t>{300, 301, 302}));
        }
}

// Other programs have moved maker notes without correcting the offsets. Readers can correct them if all are
// wrong by the same amount.
TEST(ExifBlock, LeavesAMakerNoteWithTheOffsetsOfAnotherPlaceAsItIs) {
    constexpr int At = 1000;
    // Instead of 1030, the offsets are 430 in front of the note, 1010 among its entries, 1050 with
    // 2 bytes left in the note, and 1630 behind it.
    for (const int wrongBy : {-600, -20, 20, 600}) {
        const QByteArray bytes = Directory(uint32_t(At + TableSize + wrongBy), true) + QByteArray(16, 0);
        TMemoryStream file(QByteArray(At, 0) + bytes);
        TPXTagsHandler note;
        ReadNote(note, bytes, At, true);
        EXPECT_EQ(note.GetIntegerArray(2), (std::vector<int64_t>{300, 301, 302})) << wrongBy;
        TPXTagsHandlerRelocator(file, At, 500, true).Relocate();
        EXPECT_EQ(file.Bytes().mid(At), bytes) << wrongBy;
    }
    // The offsets are right here, but the last value is cut off.
    TPXTagsHandler note;
    // Of the 6 bytes at 1030, 4 are left. The result must be empty: neither the two whole numbers,
    // nor values from a place to which a supposed error of the offset leads.
    ReadNote(note, Directory(At + TableSize, true).chopped(2), At, true);
    EXPECT_EQ(note.GetIntegerArray(2), std::vector<int64_t>());
}

TEST(ExifBlock, MovesTheDirectoriesInsideAMakerNote) {
    // Returns a note with a number and a second directory that it points to. The second directory ends with
    // its own offset.
    auto noteAt = [](uint32_t at, bool little, uint16_t number) {
        // The name, the entry count, two entries and the zeros take 8 + 2 + 24 + 4 = 38 bytes, so
        // the second directory is at `at` + 38 and its numbers are at `at` + 68. The TIFF header
        // at the end states `at` itself. All three change when the note moves.
        return QByteArray("OLYMP\0\2\0", 8) + TiffBytes(uint16_t(2), little) +
               TiffBytes(uint16_t(1), little) + TiffBytes(uint16_t(tdShort), little) +
               TiffBytes(uint32_t(1), little) + TiffBytes(number, little) + QByteArray(2, 0) +
               TiffBytes(uint16_t(0x2010), little) + TiffBytes(uint16_t(tdIFD), little) +
               TiffBytes(uint32_t(1), little) + TiffBytes(at + 38, little) + QByteArray(4, 0) +
               Directory(at + 38 + TableSize, little) + TiffHeaderBytes(little, TiffVersion, at);
    };
    for (bool little : {true, false})
        for (uint16_t number : {7, 9}) {
            TPXTagsHandler note;
            ReadNote(note, noteAt(1000, little, 7), 1000, little);
            note.Data().Memory()[2 + 8] = char(number);
            note.Update();
            TMemoryStream stream(QByteArray(40, 0));
            stream.SetPosition(40);
            // From 1000 to 40, the offsets fall by 960: 1038 becomes 78, 1068 becomes 108, and
            // 1000 becomes 40.
            note.WriteToStream(stream, 0);
            EXPECT_EQ(stream.Bytes().mid(40), noteAt(40, little, number));
            // The bytes stay at 40 and just their offsets grow by 500, to what they would be for a
            // note at 540.
            TPXTagsHandlerRelocator(stream, 40, 500, true).Relocate();
            EXPECT_EQ(stream.Bytes().mid(40), noteAt(540, little, number));
        }
}

// The inner directory lies in an entry of undefined type, which doesn't tell that it holds
// offsets. They must be moved all the same, and in big-endian order even if the note around them
// is little-endian.
TEST(ExifBlock, MovesABigEndianDirectoryInsideAMakerNoteOfAnyOrder) {
    auto noteAt = [](uint32_t at, bool little) {
        const QByteArray inner =
            QByteArray("[Ricoh Camera Info]\0", 20) + Directory(at + 46 + TableSize, false);
        return QByteArray("Ricoh\0\0\0", 8) + TiffBytes(uint16_t(1), little) +
               TiffBytes(uint16_t(0x2001), little) + TiffBytes(uint16_t(tdUndefined), little) +
               TiffBytes(uint32_t(inner.size()), little) + TiffBytes(at + 26, little) + QByteArray(4, 0) +
               inner;
    };
    for (bool little : {true, false}) {
        TPXTagsHandler note;
        ReadNote(note, noteAt(1000, little), 1000, little);
        TMemoryStream stream(QByteArray(40, 0));
        stream.SetPosition(40);
        note.WriteToStream(stream, 0);
        EXPECT_EQ(stream.Bytes().mid(40).toHex(), noteAt(40, little).toHex());
    }
}

TEST(ExifBlock, KeepsAnUnknownMakerNoteAsTheSettingSays) {
    const QByteArray unknown = "a note of its own kind";
    for (TPXEXIFMakerNotesHandling handling : {pxmhDiscard, pxmhDecodeOrMaintainRaw, pxmhDecodeAndSaveRaw,
                                               pxmhMaintainRawOnly, pxmhDecodeOrDiscardRaw}) {
        PXGlobalSettings().SetEXIFMakerNotesHandling(handling);
        TIOParams params, again;
        params.EXIF_HasEXIFData = true;
        // The text is no directory, so `clearOnFail` is false to have its bytes left for the
        // setting to decide about.
        ReadNote(params.EXIF_MakerNote(), unknown, 0, true, false);
        ASSERT_TRUE(ParseExifBlock(BuildExifBlock(params, false), again, false));
        // This goes by the numeric order of the settings: those above pxmhDecodeOrDiscardRaw keep
        // the bytes, the others leave an empty note. Whoever reorders them changes what is
        // expected here.
        EXPECT_EQ(again.EXIF_MakerNote().UnparsedData(), handling > pxmhDecodeOrDiscardRaw ? unknown : "")
            << int(handling);
    }
}

TEST(ExifBlock, IsFoundBehindAMakerNoteThatComesFirst) {
    const auto entry = [](int tag, int type, int count, uint32_t value) {
        return TiffBytes(uint16_t(tag), true) + TiffBytes(uint16_t(type), true) +
               TiffBytes(uint32_t(count), true) + TiffBytes(value, true);
    };
    const QByteArray end(4, 0), note = "a note at  8";
    // The note lies at 8 and the main directory at 20. That one takes 2 + 24 + 4 = 30 bytes, so
    // the EXIF directory is at 50, and both come behind the note.
    const QByteArray block = TiffHeaderBytes(true, TiffVersion, 20) + note + TiffBytes(uint16_t(2), true) +
                             entry(274, tdShort, 1, 6) + entry(34665, tdLong, 1, 50) + end +
                             TiffBytes(uint16_t(1), true) + entry(37500, tdUndefined, 12, 8) + end;
    TIOParams params, again;
    ASSERT_TRUE(ParseExifBlock(block, params, false));
    params.EXIF_Artist = "Somebody";
    const QByteArray changed = BuildExifBlock(params, false);
    // Offsets in a note of unknown structure can't be corrected, so it must stay at 8 while the
    // artist is added elsewhere.
    EXPECT_EQ(changed.mid(8, 12), note);
    ASSERT_TRUE(ParseExifBlock(changed, again, false));
    EXPECT_EQ(again.EXIF_Artist, "Somebody");
}

// Olympus cameras count only the first directory of their note, or keep values elsewhere in the block.
TEST(ExifBlock, KeepsWhatAMakerNoteHasBehindItAndEmptiesWhatElseItMisses) {
    const auto entry = [](int tag, int type, int count, uint32_t value) {
        return TiffBytes(uint16_t(tag), true) + TiffBytes(uint16_t(type), true) +
               TiffBytes(uint32_t(count), true) + TiffBytes(value, true);
    };
    // OwnSize is 62, so the second directory is at 162 and its numbers are at 192. Entry 37500
    // states 62 as the length of the note, which leaves that directory outside. Entry 2 points to
    // 60, into the filling in front of the note.
    constexpr int At = 100, OwnSize = 8 + 2 + 4 * 12 + 4;
    const QByteArray end(4, 0),
        behind = Directory(At + OwnSize + TableSize, true),
        note = "OLYMP\0\1\0"_ba + TiffBytes(uint16_t(4), true) + entry(1, tdShort, 1, 7) +
               entry(2, tdAscii, 9, 60) + entry(3, tdShort, 3, At + OwnSize + TableSize) +
               entry(0x2010, tdIFD, 1, At + OwnSize) + end;
    const QByteArray block = (TiffHeaderBytes(true, TiffVersion, 8) + TiffBytes(uint16_t(1), true) +
                              entry(34665, tdLong, 1, 30) + end)
                                 .leftJustified(30, 0) +
                             (TiffBytes(uint16_t(1), true) + entry(37500, tdUndefined, OwnSize, At) + end)
                                 .leftJustified(At - 30, 'x') +
                             note + behind;
    TIOParams params, again;
    ASSERT_TRUE(ParseExifBlock(block, params, false));
    params.EXIF_Artist = "Somebody with a long name";
    const QByteArray changed = BuildExifBlock(params, false);
    ASSERT_TRUE(ParseExifBlock(changed, again, false));
    EXPECT_EQ(again.EXIF_Artist, "Somebody with a long name");
    // What lies behind the note keeps its place, so 162 and 192 stay right. The text at 60 doesn't
    // belong to the note, and its entry gets count 0 and offset 0 rather than pointing to whatever
    // is there later.
    EXPECT_EQ(changed.mid(At, OwnSize + behind.size()),
              QByteArray(note).replace(entry(2, tdAscii, 9, 60), entry(2, tdAscii, 0, 0)) + behind);
    EXPECT_EQ(again.EXIF_MakerNote().UnparsedDataLength(), OwnSize + behind.size());
}

TEST(ExifBlock, ChangesOnlyWhatWasEdited) {
    // The block has the orientation, a tag without a field in TIOParams, and an EXIF directory. That
    // directory has another such tag and a maker note of unknown structure, which names its own place.
    for (bool little : {true, false}) {
        auto entry = [&](int tag, int type, int count, uint32_t value) {
            return TiffBytes(uint16_t(tag), little) + TiffBytes(uint16_t(type), little) +
                   TiffBytes(uint32_t(count), little) + TiffBytes(value, little);
        };
        // A short number fills the first two value bytes. As a big-endian number of 32 bits, 6
        // must be 0x00060000 to give the bytes 0, 6, 0, 0.
        auto shortValue = [&](int value) { return uint32_t(little ? value : value << 16); };
        const QByteArray end(4, 0), note = "a note at 92";
        // The main directory takes 2 + 36 + 4 = 42 bytes from 8 to 50, and the EXIF directory 2 +
        // 24 + 4 = 30 bytes up to 80. Twelve zeros bring the note to 92, and the last text follows
        // at 104.
        const QByteArray block = TiffHeaderBytes(little, TiffVersion, 8) + TiffBytes(uint16_t(3), little) +
                                 entry(274, tdShort, 1, shortValue(6)) +
                                 entry(316, tdAscii, 4, little ? 0x00636261 : 0x61626300) +
                                 entry(34665, tdLong, 1, 50) + end + TiffBytes(uint16_t(2), little) +
                                 entry(36881, tdAscii, 7, 80 + 24) + entry(37500, tdUndefined, 12, 92) + end +
                                 QByteArray(12, 0) + note + "+02:00\0"_ba;
        TIOParams params;
        ASSERT_TRUE(ParseExifBlock(block, params, false));
        EXPECT_EQ(BuildExifBlock(params, false), block);
        // The 12 free bytes ahead of the note are too few for this name, but the note must not
        // give way to it.
        params.EXIF_Artist = "Somebody with a name that is longer than the room before the note";
        const QByteArray changed = BuildExifBlock(params, false);
        EXPECT_EQ(changed.left(2), little ? "II" : "MM");
        EXPECT_EQ(changed.mid(92, 12), note);
        for (const char* kept : {"abc", "+02:00", "Somebody"})
            EXPECT_TRUE(changed.contains(kept)) << kept;
        EXPECT_EQ(BuildExifBlock(params, false), changed);
        params.EXIF_Artist.clear();
        EXPECT_FALSE(BuildExifBlock(params, false).contains("Somebody"));
    }
}

TEST(ExifBlock, AnyFieldCounts) {
    TIOParams params;
    params.SetEXIF_Orientation(6);
    params.SetDpi(300);
    EXPECT_FALSE(HasExifToWrite(params)) << "every picture has these";
    params.SetEXIF_GPSLatitude(47.5);
    EXPECT_TRUE(HasExifToWrite(params));
    BuildExifBlock(params, false);
    params.EXIF_HasEXIFData = false;
    EXPECT_FALSE(HasExifToWrite(params)) << "what was there is to go";
}

TEST(ExifBlock, DoesNotTurnTheThumbnailWithEachSave) {
    for (int orientation = 1; orientation <= 8; ++orientation) {
        TIOParams params, again;
        params.EXIF_HasEXIFData = true;
        params.SetEXIF_Orientation(orientation);
        params.SetEXIF_Bitmap(std::make_unique<TPXBitmap>(32, 16, clBlack));
        // The white square marks the upper left corner. A quarter turn would make the thumbnail 16
        // wide, and a half turn or a mirroring would take the square away from (3, 3).
        params.EXIF_Bitmap()->FillRect(0, 0, 7, 7, clWhite);
        ASSERT_TRUE(ParseExifBlock(BuildExifBlock(params, true), again, true));
        EXPECT_EQ(again.EXIF_Orientation(), orientation);
        ASSERT_TRUE(again.EXIF_Bitmap());
        ASSERT_EQ(again.EXIF_Bitmap()->Width(), 32) << orientation;
        EXPECT_GT(again.EXIF_Bitmap()->Pixels(3, 3).g, 200) << orientation;
    }
}

// A JPEG segment states its length in 16 bits, so it has at most 65535 bytes. The description of
// 65000 fits, but not together with the thumbnail, which is left out. With the artist the texts
// alone have 66000 bytes, so building throws.
TEST(ExifBlock, GivesUpTheThumbnailBeforeAMarkerOverflows) {
    TIOParams params, again;
    params.EXIF_HasEXIFData = true;
    params.EXIF_ImageDescription = QByteArray(65000, 'x');
    params.SetEXIF_Bitmap(std::make_unique<TPXBitmap>(160, 120, clRed));
    ASSERT_TRUE(ParseExifBlock(BuildExifMarker(params), again, true));
    EXPECT_EQ(again.EXIF_ImageDescription, params.EXIF_ImageDescription);
    EXPECT_FALSE(again.EXIF_Bitmap());
    params.EXIF_Artist = QByteArray(1000, 'x');
    EXPECT_THROW(BuildExifMarker(params), EImageDataError);
}

TEST(ExifBlock, IsFoundAndReadInAFileOfUnknownStructure) {
    TIOParams params;
    params.EXIF_HasEXIFData = true;
    params.EXIF_Model = "found";
    params.SetEXIF_Bitmap(std::make_unique<TPXBitmap>(16, 8, clRed));
    const QByteArray block = BuildExifBlock(params, false);
    // A block with the name "Exif" is preferred to one without. The name may lie across the border of two
    // searched chunks.
    for (int before : {131068, 131071, 131072}) {
        // The name starts 4 bytes or 1 byte ahead of 131072, which is 128 KiB, or right at it. The
        // block without a name comes earlier, at 200, so the search must not stop at the first
        // block it meets.
        TMemoryStream stream((QByteArray(200, 1) + block).leftJustified(before, 1) +
                             QByteArray("Exif\0\0", 6) + block);
        ASSERT_EQ(FindExifInStream(stream), before + 6);
        EXPECT_EQ(stream.Position(), 0);
        stream.SetPosition(before + 6);
        TIOParams found;
        ASSERT_TRUE(ReadExifTiffBlock(stream, found, true));
        EXPECT_EQ(stream.Position(), before + 6);
        EXPECT_EQ(found.EXIF_Model, "found");
        EXPECT_TRUE(found.EXIF_Bitmap() && found.EXIF_Bitmap()->Width() == 16);
    }
    TMemoryStream bare(QByteArray(200, 1) + block), none(QByteArray(200, 'I'));
    EXPECT_EQ(FindExifInStream(bare), 200);
    EXPECT_EQ(FindExifInStream(none), -1);
}
