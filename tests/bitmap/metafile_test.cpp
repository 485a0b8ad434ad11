// The drawings in tests/data/metafiles and their picture were exported from one SVG by another program.
#include <gtest/gtest.h>

#include <random>

#include <QFile>

#include "bitmap/pxgdiplus.h"
#include "platform/files/streams.h"
#include "support/printing.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// Leaves the result of Draw() aside, as damaged files come through here too.
QImage Drawn(const TPXMetafile& metafile, int width, int height) {
    TBitmap bitmap(width, height, pf24bit);
    TPXCanvas(bitmap.Canvas()).Draw(metafile, 0, 0, width, height);
    return bitmap.AsImage().convertToFormat(QImage::Format_RGB32);
}

// Returns nothing if the file can't be opened, which callers have to check before they take a
// remainder by its size.
QByteArray Contents(const char* name) {
    QFile file(TestData(QStringLiteral("metafiles/") + name));
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

}

TEST(Metafile, DrawsWhatTheOtherProgramShows) {
    const QImage reference(TestData("metafiles/figures.png"));
    ASSERT_FALSE(reference.isNull());
    for (const char* name : {"figures.emf", "figures.wmf"}) {
        const TPXMetafile metafile(TestData(QStringLiteral("metafiles/") + name));
        EXPECT_NEAR(double(metafile.Width()) / metafile.Height(), 4.0 / 3, 0.01);
        EXPECT_EQ(metafile.IsWmf(), QLatin1String(name).endsWith(QLatin1String("wmf")));
        const QImage drawn = Drawn(metafile, reference.width(), reference.height());
        int64_t difference = 0, far = 0;
        for (int y = 0; y < drawn.height(); ++y)
            for (int x = 0; x < drawn.width(); ++x) {
                // Compares greys, so a wrong colour of the same brightness goes unnoticed here.
                const int d = std::abs(qGray(drawn.pixel(x, y)) - qGray(reference.pixel(x, y)));
                difference += d;
                // Counted apart from the mean, which would hide a small figure that is missing
                // altogether: a few pixels far off hardly move it.
                far += d > 96;
            }
        const double pixels = drawn.width() * drawn.height();
        // The frame of one file was rounded to whole millimetres, which moves its lines by half a pixel.
        EXPECT_LT(difference / pixels, 5) << name;
        EXPECT_LT(far / pixels, 0.02) << name;
    }
}

TEST(Metafile, DamagedFilesDrawWhatIsLeft) {
    std::mt19937 random(1);
    for (const char* name : {"figures.emf", "figures.wmf"}) {
        const QByteArray whole = Contents(name);
        ASSERT_FALSE(whole.isEmpty());
        for (int i = 0; i < 150; ++i) {
            // Every third file is also cut to a random length, which may be 0; the loop below then
            // has no byte to change and must not divide by the size.
            QByteArray damaged = i % 3 ? whole : whole.left(qsizetype(random() % size_t(whole.size())));
            for (int k = 0; k < 8 && !damaged.isEmpty(); ++k)
                damaged[qsizetype(random() % size_t(damaged.size()))] = char(random());
            TMemoryStream stream(damaged);
            // Nothing is expected of the picture. The test passes if reading and drawing come back
            // without a crash or an exception.
            Drawn(TPXMetafile(stream), 40, 30);
        }
    }
    // A file that can't be read gives an empty metafile of neither kind, not an exception.
    const TPXMetafile missing(QStringLiteral("/no/such/drawing.emf"));
    EXPECT_EQ(missing.Width(), 0);
    EXPECT_FALSE(missing.IsWmf() || missing.IsEmf());
}
