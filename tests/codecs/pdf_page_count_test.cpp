/*
 * Checks page counting on PDF text held in memory, from a small file with a trailer down to loose
 * objects and text that is no PDF.
 */
#include <gtest/gtest.h>

#include "codecs/bridges/pdf_page_count.h"

#include "platform/files/streams.h"

using namespace pixolan;

namespace {

// Counting starts at position 3, not 0, so a count that moves the stream without putting it back
// is noticed.
int Count(const QByteArray& document) {
    TMemoryStream stream(document);
    stream.SetPosition(3);
    const int count = GetPdfStreamPageCount(stream);
    EXPECT_EQ(stream.Position(), 3);
    return count;
}

}

TEST(PdfPageCount, ReadsTheTreeAndFallsBackToItsRoot) {
    const QByteArray objects = "%PDF-1.4\n"
                               "1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj\n"
                               "2 0 obj <</Type/Pages/Count 2/Kids[3 0 R 4 0 R]>> endobj\n"
                               "3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>> endobj\n"
                               "4 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>> endobj\n";
    EXPECT_EQ(Count(objects + "trailer <</Root 1 0 R/Size 5>>\n%%EOF\n"), 2);
    EXPECT_EQ(Count("7 0 obj << /Type /Pages /Parent 1 0 R /Count 5 >> 8 0 obj << /Type /Pages /Count 12 >>"),
              12);
    // A node with a parent is no root, so its 5 must not be taken.
    EXPECT_EQ(Count("<< /Type /Pages /Parent 1 0 R /Count 5 >>"), 0);
    EXPECT_EQ(Count("no document"), 0);
}
