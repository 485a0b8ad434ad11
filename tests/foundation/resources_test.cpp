/*
 * Reads resources out of a DLL from the test data, first by type and name, then as the frames of
 * icon and cursor groups, and last from damaged copies of the same file. Types, names and frames
 * are addressed by index, and a bookmark joins the three to lead from a single image back to its
 * group. The last test walks through whatever the extractor still finds, to show that broken
 * directories don't lead it outside the file.
 */
#include "foundation/storage/resources.h"

#include <gtest/gtest.h>

#include <QRandomGenerator>
#include <QTemporaryDir>

#include "foundation/definitions/errors.h"
#include "foundation/desktop/file_names.h"
#include "platform/files/streams.h"
#include "support/printing.h"
#include "support/test_data.h"

namespace pixolan {

static QByteArray Bytes(TPXResourceExtractor::TBuffer buffer) {
    return QByteArray(reinterpret_cast<const char*>(buffer.data()), qsizetype(buffer.size()));
}

TEST(Resources, AreFoundByTypeAndName) {
    TPXResourceExtractor resources(TestData("resources/resources.dll"));
    ASSERT_TRUE(resources.IsValid());
    EXPECT_EQ(resources.TypesCount(), 7);
    EXPECT_EQ(Bytes(resources.GetBuffer("RCDATA", "picture")), "hello resource");
    EXPECT_EQ(Bytes(resources.GetBuffer(pxtrRCData, "INTRESOURCE:7")), "second");
    EXPECT_EQ(Bytes(resources.GetBuffer("mytype", "STUFF")), "hello resource");
    // A name that isn't there gives a null buffer, while the indexes below that are out of range
    // throw.
    EXPECT_EQ(resources.GetBuffer("RCDATA", "missing").data(), nullptr);
    EXPECT_EQ(resources.GetFriendlyTypes(resources.IndexOfType("INTRESOURCE:14")), "GroupIcon");
    // With 7 types the last index is 6, so 7 is the first that must be refused.
    EXPECT_THROW(resources.GetTypes(7), EPXException);
    EXPECT_THROW(resources.GetNames(0, 1), EPXException);
    EXPECT_EQ(GetFileVersionString(TestData("resources/resources.dll")), "3.14.15.926");
}

TEST(Resources, GroupsGiveTheirFrames) {
    TPXResourceExtractor resources(TestData("resources/resources.dll"));
    int icons = resources.IndexOfType(pxtrGroupIcon), cursors = resources.IndexOfType(pxtrGroupCursor);
    std::vector<TPXGroupFrame> frames = resources.GetGroupFrames(icons, 0);
    ASSERT_EQ(frames.size(), 3u);
    EXPECT_EQ(frames[0].Width, 256);
    EXPECT_EQ(frames[2].Height, 16);
    EXPECT_TRUE(Bytes(resources.GetFrameBuffer(icons, 0, 0)).startsWith("\x89PNG"));
    EXPECT_EQ(resources.GetFrameBuffer(icons, 0, 1).size(), 4264u);
    // Index 3 is one past the three frames. It gives an empty buffer, not an exception.
    EXPECT_TRUE(resources.GetFrameBuffer(icons, 0, 3).empty());
    EXPECT_EQ(resources.GetGroupFrames(cursors, 0).at(0).Height, 16);

    // The image with index 1 among the single icons is frame 1 of the first group, so both ways
    // must reach the same 4264 bytes.
    TPXResourceBookmark second{icons, 0, 1};
    EXPECT_EQ(resources.GetGroupAndFrame(resources.IndexOfType(pxtrIcon), 1), second);
    EXPECT_EQ(resources.GetBuffer(second).size(), 4264u);
    // A group isn't itself a frame of a group, so there is nothing to lead back to.
    EXPECT_FALSE(resources.GetGroupAndFrame(icons, 0));
}

TEST(Resources, DamagedFilesDoNoHarm) {
    QByteArray sound = TFileStream(TestData("resources/resources.dll"), fmOpenRead).ReadBytes(1 << 20);
    QTemporaryDir folder;
    // The fixed seed gives the same damage in each run, so a failure can be repeated.
    QRandomGenerator random(1);
    for (int round = 0; round < 300; ++round) {
        // Rounds 0, 3, 6 and so on also cut the file at a random length, which may be 0.
        QByteArray bytes = sound.left(round % 3 == 0 ? random.bounded(int(sound.size())) : sound.size());
        for (int change = 0; change < 20 && !bytes.isEmpty(); ++change) {
            // Damages headers and the resource directory, where it matters.
            int at = random.bounded(2) ? random.bounded(1024)
                                       : int(sound.indexOf("M\0Y\0T\0")) - random.bounded(700);
            // The first two bytes stay as they are, so that damage to the signature doesn't end
            // the parsing at once.
            if (at >= 2 && at < bytes.size())
                bytes[at] = char(random.bounded(2) ? 255 : random.bounded(256));
        }
        TFileStream(folder.filePath("damaged"), fmCreate).WriteBytes(bytes);
        TPXResourceExtractor resources(folder.filePath("damaged"));
        uint64_t sum = 0;
        for (int type = 0; type < resources.TypesCount(); ++type)
            for (int name = 0; name < resources.GetNamesCount(type); ++name) {
                // Reading the bytes matters more than their sum: a buffer that reaches beyond the
                // file is touched here.
                for (uint8_t byte : resources.GetBuffer(type, name))
                    sum += byte;
                sum += resources.GetGroupFrames(type, name).size();
            }
        EXPECT_LT(sum, uint64_t(1) << 32);
    }
    EXPECT_FALSE(TPXResourceExtractor(folder.filePath("missing")).IsValid());
    EXPECT_FALSE(TPXResourceExtractor(folder.path()).IsValid());
}

}
