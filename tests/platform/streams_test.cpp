/*
 * Runs one sequence of checks on a memory stream and on a file stream, so that both keep the same
 * rules for seeking, short reads, gaps and resizing. The sequence needs an empty, writable stream,
 * and its steps build on the content and position that earlier ones leave. Separate tests cover
 * what concerns one kind alone: memory that can't be had, and paths that aren't regular files.
 */
#include "platform/files/streams.h"

#include <new>

#include <gtest/gtest.h>

#include "support/printing.h"
#include <sys/stat.h>

#include <QFile>
#include <QTemporaryDir>

#include "platform/memory.h"

namespace pixolan {

// Checks what holds for every kind of stream.
static void CheckStream(TStream& stream) {
    stream.WriteBuffer("0123456789", 10);
    // Seek returns the new position counted from the start: 10 - 4 = 6.
    EXPECT_EQ(stream.Seek(-4, soEnd), 6);
    EXPECT_EQ(stream.ReadValue<char>(), '6');
    EXPECT_EQ(stream.Seek(1, soCurrent), 8);
    char rest[10];
    // Two bytes are left after position 8. Read returns a short count and then 0, whereas
    // ReadValue throws.
    EXPECT_EQ(stream.Read(rest, 10), 2);
    EXPECT_EQ(stream.Read(rest, 10), 0);
    int32_t untouched = 77;
    EXPECT_FALSE(stream.TryReadValue(untouched));
    EXPECT_EQ(untouched, 77);
    EXPECT_THROW(stream.ReadValue<char>(), EStreamError);
    EXPECT_THROW(stream.Seek(-11, soEnd), EStreamError);

    // Writing beyond the end fills the gap with zeros: bytes 10 and 11 here, with the 'x' at 12.
    stream.SetPosition(12);
    stream.WriteValue('x');
    for (const int64_t claimed : {int64_t(60) << 20, int64_t(1) << 40}) {
        stream.SetPosition(8);
        const QByteArray bytes = stream.ReadBytes(claimed);
        EXPECT_EQ(bytes, QByteArray("89\0\0x", 5));
        EXPECT_LT(bytes.capacity(), 1000); // otherwise a file with many such claims could use up the memory
    }

    stream.SetSize(3);
    // Cutting the stream pulls the position, which was 13, back to the new end.
    EXPECT_EQ(stream.Position(), 3);
    stream.SetSize(5);
    TMemoryStream copy;
    // Without a count the whole stream is copied, although its position is 3.
    EXPECT_EQ(copy.CopyFrom(stream), 5);
    EXPECT_EQ(copy.Bytes(), QByteArray("012\0\0", 5));
    stream.SetPosition(2);
    // Only three bytes follow position 2, so a demand for four fails.
    EXPECT_THROW(copy.CopyFrom(stream, 4), EStreamError);
}

TEST(Streams, MemoryFollowsTheRules) {
    TMemoryStream stream;
    CheckStream(stream);
}

TEST(Streams, FileFollowsTheRules) {
    QTemporaryDir folder;
    TFileStream stream(folder.filePath("a"), fmCreate);
    CheckStream(stream);
}

TEST(Streams, MemoryThatTheMachineLacksIsRefused) {
    TMemoryStream stream;
    EXPECT_THROW(stream.SetSize(TotalMemory() + 1), std::bad_alloc);
    EXPECT_EQ(stream.Size(), 0);
    EXPECT_GT(AvailableMemory(), 0);
    EXPECT_LE(AvailableMemory(), TotalMemory());
}

TEST(Streams, OnlyRegularFilesAreOpened) {
    QTemporaryDir folder;
    QString pipe = folder.filePath("pipe");
    // Opening a pipe to read normally waits for a writer, so the refusal must come without such a
    // wait.
    ASSERT_EQ(mkfifo(QFile::encodeName(pipe).constData(), 0600), 0);
    for (TFileMode mode : {fmOpenRead, fmOpenReadWrite, fmCreate}) {
        EXPECT_THROW(TFileStream(pipe, mode), EFileError);
        EXPECT_THROW(TFileStream(folder.path(), mode), EFileError);
    }
    try {
        TFileStream(folder.filePath("missing"), fmOpenRead);
        FAIL();
    } catch (const EFileError& error) {
        EXPECT_EQ(error.Text(),
                  "Cannot open \"" + folder.filePath("missing") + "\": No such file or directory");
    }
}

}
