/*
 * Puts a small picture with known pixels on the clipboard and reads it back in two ways: as
 * another program would, by decoding the offered BMP and PNG bytes with Qt, and through
 * PasteFromClipboard. CreateClipboardData yields such data without the clipboard, so options can
 * be tried while the copied picture stays there for the final paste. The second test goes the
 * other way, with a picture and a text offered by Qt.
 */
#include <cmath>

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>

#include <gtest/gtest.h>

#include "bitmap/color_profile/icc.h"
#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "io/component/bitmap_clipboard.h"
#include "support/printing.h"

using namespace pixolan;

TEST(Clipboard, OtherProgramsSeeTheSamePicture) {
    TPXBitmap picture(7, 5, clRed);
    // The fields are blue, green, red, so this has to come back as #1e140a, which is 30, 20, 10.
    picture.Row<TRGB>(1)[2] = {10, 20, 30};
    picture.SetAlpha(3, 4, 77);
    picture.SetAlpha(5, 2, 0);
    const QByteArray before = picture.GetHash();
    ASSERT_TRUE(picture.CopyToClipboard(true, true, 144, 144));
    EXPECT_EQ(picture.GetHash(), before);

    const QMimeData* data = QGuiApplication::clipboard()->mimeData();
    const QImage forWidgets = QGuiApplication::clipboard()->image(); // for Qt's widgets in this program
    EXPECT_EQ(forWidgets.size(), QSize(picture.Width(), picture.Height()));
    for (const char* format : {"image/bmp", "image/png"}) {
        const QImage seen = QImage::fromData(data->data(format));
        ASSERT_EQ(seen.size(), QSize(7, 5)) << format;
        // BMP and PNG keep whole dots per metre: 144 / 0.0254 gives 5669, and 5669 * 0.0254 is
        // 143.99, hence the rounding.
        EXPECT_EQ(std::lround(seen.dotsPerMeterX() * 0.0254), 144) << format;
        EXPECT_EQ(seen.pixelColor(2, 1).name(), "#1e140a") << format;
        EXPECT_EQ(seen.pixelColor(6, 0).name(), "#ff0000") << format;
    }

    const auto transparentPixel = [](const QMimeData& copied) {
        return QImage::fromData(copied.data("image/bmp")).pixelColor(5, 2).name();
    };
    EXPECT_EQ(transparentPixel(*data), "#ffffff");
    TPXMask all;
    all.AllocateBits(7, 5, 8, 255);
    all.SyncRect();
    // Blue comes first in Background, too, so the transparent pixel turns blue.
    EXPECT_EQ(transparentPixel(*CreateClipboardData(picture, {.Mask = &all, .Background = {255, 0, 0}})),
              "#0000ff");
    picture.ColorProfile().Assign_AdobeRGB1998();
    EXPECT_TRUE(CreateClipboardData(picture, {.Formats = {pxfPNG}})->data("image/png").contains("iCCP"));
    const QImage withoutProfile = QImage::fromData(CreateClipboardData(picture, {})->data("image/bmp"));
    EXPECT_NE(withoutProfile.pixelColor(2, 1).name(), "#1e140a") << "it has to be sRGB";

    TPXBitmap pasted;
    ASSERT_TRUE(pasted.PasteFromClipboard());
    EXPECT_EQ(pasted.GetHash(), before);
    EXPECT_EQ(pasted.Alpha(3, 4), 77);
}

TEST(Clipboard, PastesWhatOthersOfferAndNothingElse) {
    QImage picture(6, 4, QImage::Format_RGB32);
    picture.fill(Qt::blue);
    QGuiApplication::clipboard()->setImage(picture);
    TPXBitmap pasted;
    EXPECT_TRUE(pasted.PasteFromClipboard());
    EXPECT_TRUE(pasted.IsSize(6, 4));
    EXPECT_EQ(pasted.Pixels(5, 3), (TRGB{255, 0, 0}));

    QGuiApplication::clipboard()->setText(QStringLiteral("no picture"));
    // A refused paste must leave the earlier 6 x 4 picture in place.
    EXPECT_FALSE(pasted.PasteFromClipboard());
    EXPECT_TRUE(pasted.IsSize(6, 4));
}
