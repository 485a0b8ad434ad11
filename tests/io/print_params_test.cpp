/*
 * Checks that the settings of the print preview survive a round trip through a stream, and how
 * they are set and read as text. The first test saves changed values, looks at some of the bytes
 * and then loads whole, headless, shortened and damaged copies. The second sets a property by name
 * and reads it back from the same object.
 */
#include <gtest/gtest.h>

#include "io/printing/preview_params.h"
#include "platform/files/streams.h"

using namespace pixolan;

TEST(PrintPreviewParams, ReadsBothStreamFormsAndKeepsWhatTheyLack) {
    TIOPrintPreviewParams saved;
    saved.MarginTop = 0.25;
    saved.Position = ppBottom;
    saved.PrintSelected = true;
    saved.ContactSheetWidth = 77;
    saved.MaxiDlgMaximized = false;
    TMemoryStream stream;
    saved.SaveToStream(stream);
    const QByteArray bytes = stream.Bytes();
    ASSERT_EQ(bytes.size(), 132);
    EXPECT_EQ(bytes.left(12), QByteArray("\4\0\0\0PXPPQ\0\0\0", 12));
    EXPECT_EQ(bytes.mid(97, 2), "\1M");

    auto read = [](const QByteArray& from) {
        TMemoryStream source(from);
        TIOPrintPreviewParams params;
        params.LoadFromStream(source);
        return params;
    };
    EXPECT_TRUE(read(bytes) == saved);
    TIOPrintPreviewParams older = saved;
    older.ContactSheetWidth = 1200;
    older.MaxiDlgMaximized = true;
    // Bytes 0 to 11 are the header, so mid(12) is the form without one. In it, and in a copy cut
    // at byte 100, ContactSheetWidth and MaxiDlgMaximized come out as 1200 and true instead of the
    // saved 77 and false.
    EXPECT_TRUE(read(bytes.mid(12)) == older);
    EXPECT_TRUE(read(bytes.left(100)) == older);
    EXPECT_TRUE(read("ab") == TIOPrintPreviewParams());
    EXPECT_EQ(read(QByteArray(bytes).replace(44, 1, "x")).Position, ppCenter);
}

TEST(PrintPreviewParams, PropertiesAsText) {
    const struct {
        const char *Name, *Set, *Read;
    } cases[] = {{"marginleft", "1,5\r", "1.5"},     {"GAMMA", "x", "0"},    {"PrintThumbnails", "1", "true"},
                 {"ContactSheetWidth", "abc", "12"}, {"Position", "x", "0"}, {"Size", "9", "1"},
                 {"HeadingColor", "clRed", "clRed"}, {"Unknown", "1", ""}};
    for (const auto& c : cases) {
        TIOPrintPreviewParams params;
        params.SetProperty(c.Name, c.Set);
        EXPECT_EQ(params.GetProperty(c.Name).toStdString(), c.Read) << c.Name;
    }
}
