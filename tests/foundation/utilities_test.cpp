/*
 * Holds hash streams, text scrambling, the random generator, the string splitter and the folder
 * search to exact results. Digests, cipher text and random numbers are compared with values made
 * elsewhere, so a routine that merely agrees with itself doesn't pass. The folder test fills a
 * temporary folder with awkward names and links and runs masks over it.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include "foundation/definitions/errors.h"
#include "foundation/desktop/folder_walk.h"
#include "foundation/storage/hash_stream.h"
#include "foundation/storage/scrambling.h"
#include "foundation/tasks/random.h"
#include "foundation/text/splitter.h"
#include "platform/files/streams.h"
#include "support/printing.h"

namespace pixolan {

TEST(HashStream, GivesPublishedDigests) {
    struct {
        TPXHashAlgorithm Algorithm;
        const char *Empty, *Abc;
    } cases[] = {
        {QCryptographicHash::Md5, "d41d8cd98f00b204e9800998ecf8427e", "900150983cd24fb0d6963f7d28e17f72"},
        {QCryptographicHash::Sha1, "da39a3ee5e6b4b0d3255bfef95601890afd80709",
         "a9993e364706816aba3e25717850c26c9cd0d89d"},
    };
    for (auto& c : cases)
        for (bool buffered : {false, true}) {
            TPXHashStream stream(c.Algorithm, buffered);
            // Asking for the hash doesn't close the stream: the bytes written afterwards still
            // count, and how they are divided over the calls makes no difference.
            EXPECT_EQ(stream.GetHash(), c.Empty);
            stream.WriteBytes("a");
            stream.WriteBytes("bc");
            EXPECT_EQ(stream.GetHash(), c.Abc);
        }
}

TEST(HashStream, OnlyBufferedOnesGiveBytesBack) {
    TPXHashStream buffered(QCryptographicHash::Md5, true), plain(QCryptographicHash::Md5);
    buffered.WriteBytes("abd");
    // Going back to position 2 lets the c replace the d. The digest must then be that of "abc", so
    // it comes from the final content and not from the order of writing.
    buffered.SetPosition(2);
    buffered.WriteBytes("c");
    EXPECT_EQ(buffered.GetHash(), "900150983cd24fb0d6963f7d28e17f72");
    char byte;
    try {
        plain.Read(&byte, 1);
        FAIL();
    } catch (const EPXException& error) {
        EXPECT_EQ(error.Text(), "Read error - Hash stream not buffered. Create a buffered stream!");
    }
}

TEST(HashStream, TextsDifferByTheirLastCharacter) {
    // This isn't the digest of the three bytes "abc" that the tests above expect. HashString()
    // therefore can't be exchanged for a stream that is fed with the plain ASCII bytes.
    EXPECT_EQ(HashString("abc", QCryptographicHash::Md5), "ce1473cf80c6b3fda8e3dfc006adc315");
    EXPECT_NE(HashString("page0001", QCryptographicHash::Md5),
              HashString("page0002", QCryptographicHash::Md5));
}

TEST(Scrambling, IsRC4WithTheDigestAsKey) {
    // Made with: printf 'Hello, world' | openssl enc -rc4 -provider legacy -K $(printf secret | md5sum | cut
    // -c1-32) | base64
    EXPECT_EQ(EncryptString("Hello, world", "secret", QCryptographicHash::Md5), "3nuPh3PIq/CEI2Qs\r\n");
    // The text has 600,000 characters, two in each group of six outside ASCII, so both length and
    // character conversion have to survive the way back.
    QString text = QString("Grüße ").repeated(100000);
    QByteArray scrambled = EncryptString(text, "pw", QCryptographicHash::Sha1);
    EXPECT_EQ(DecryptString(scrambled, "pw", QCryptographicHash::Sha1), text);
    EXPECT_THROW(DecryptString("not base64!", "pw", QCryptographicHash::Sha1), EPXException);
}

TEST(RandomGenerator, RepeatsItsSequence) {
    // The first numbers that the inventor of the method has published
    TPXRandomGenerator generator(0);
    EXPECT_EQ(generator.NextDWORD(), 3701687786u);
    EXPECT_EQ(generator.NextDWORD(), 458299110u);
    EXPECT_EQ(generator.NextDWORD(), 2500872618u);
    TPXRandomGenerator pairs(QByteArray{});
    // The first number drawn becomes the lower half and the second the upper half.
    EXPECT_EQ(pairs.NextINT64(), int64_t(458299110) << 32 | 3701687786u);
    // A number as the seed isn't the same as its digits as bytes.
    EXPECT_NE(TPXRandomGenerator(1).NextDWORD(), TPXRandomGenerator(QByteArray("1")).NextDWORD());
}

// Each character of the delimiters separates by itself. A delimiter at the end adds an empty
// piece, but an empty text has no pieces at all. With BypassSpaces the white space around pieces
// goes, including line ends, and a delimiter together with spaces separates only once: "10, 20
// 30" gives three pieces although comma and space are both delimiters.
TEST(StringSplitter, KeepsEmptyPieces) {
    struct {
        const char *Text, *Delimiters;
        TPXStringSplitter::TSpaces Spaces;
        QStringList Pieces;
    } cases[] = {
        {"a,b,", ",", TPXStringSplitter::KeepSpaces, {"a", "b", ""}},
        {",a,,b", ",;", TPXStringSplitter::KeepSpaces, {"", "a", "", "b"}},
        {"", ",", TPXStringSplitter::KeepSpaces, {}},
        {" a ;b", ",;", TPXStringSplitter::KeepSpaces, {" a ", "b"}},
        {" a ; b\n", ",;", TPXStringSplitter::BypassSpaces, {"a", "b"}},
        {"10, 20  30", ", ", TPXStringSplitter::BypassSpaces, {"10", "20", "30"}},
        {"  ", ",", TPXStringSplitter::BypassSpaces, {}},
    };
    for (auto& c : cases)
        EXPECT_EQ(TPXStringSplitter(c.Text, c.Delimiters, c.Spaces).Strings(), c.Pieces) << c.Text;
    // An index beyond the last piece gives an empty string.
    EXPECT_EQ(TPXStringSplitter("a", ",").GetString(5), "");
}

// Masks ignore case, and so does the order: A.jpg comes before b.JPG. Square brackets in a mask
// are ordinary characters. A link to a folder counts as a folder, and a link that leads nowhere is
// listed only when hidden items are wanted. Asking for hidden items alone finds nothing, since
// that only widens a search for files or folders.
TEST(FolderContent, IsFilteredAndInOrder) {
    QTemporaryDir folder;
    for (const char* name :
         {"b.JPG", "A.jpg", "c.png", "noext", ".hidden.jpg", "we[1]rd.jpg", "new\nline.jpg"})
        TFileStream(folder.filePath(name), fmCreate).WriteBytes("123");
    QDir(folder.path()).mkdir("Dir.jpg");
    QFile::link("Dir.jpg", folder.filePath("link.jpg"));
    QFile::link("nowhere", folder.filePath("dangling.jpg"));

    struct {
        const char* Mask;
        TPXDirItems Wanted;
        QStringList Names;
    } cases[] = {
        {"*.jpg", {pxdiFiles}, {"A.jpg", "b.JPG", "new\nline.jpg", "we[1]rd.jpg"}},
        {"*.*", {pxdiFolders}, {"Dir.jpg", "link.jpg"}},
        {"*.jpg",
         {pxdiFiles, pxdiHidden},
         {".hidden.jpg", "A.jpg", "b.JPG", "dangling.jpg", "new\nline.jpg", "we[1]rd.jpg"}},
        {"?o*", {pxdiFiles}, {"noext"}},
        {"we[1]rd.jpg", {pxdiFiles}, {"we[1]rd.jpg"}},
        {"*.*", {pxdiHidden}, {}},
        {"*.gif", {pxdiFiles, pxdiFolders}, {}},
    };
    for (auto& c : cases)
        EXPECT_EQ(TPXDirContent::PopulateStrings(folder.filePath(c.Mask), c.Wanted, false), c.Names)
            << c.Mask;
    EXPECT_EQ(FindFirstMatchingFile(folder.filePath("*.png")), folder.filePath("c.png"));
    EXPECT_EQ(FindFirstMatchingFile(folder.filePath("missing/*")), "");
}

}
