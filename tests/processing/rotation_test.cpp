/*
 * Checks turning and mirroring, from exact pixel moves to free angles. Quarter turns and mirrors
 * must carry over every byte, so random pictures are compared pixel by pixel with the place each
 * one came from. Free angles are held to a reference, to the colour in the centre, and to the rule
 * that alpha takes the same size as the picture. The last test covers the formulas for the size
 * that remains after cropping.
 */
#include "processing/geometry/rotation.h"

#include "pictures.h"

namespace pixolan {

constexpr TPXPixelFormat AllFormats[] = {px1g,  px8p,   px8g,    px16g,    px24RGB,
                                         px32f, pxCMYK, px48RGB, pxCIELab, px32RGB};

// Returns the bytes of one pixel, or its bit.
static QByteArray PixelOf(const TPXBitmap& bitmap, int x, int y) {
    // Eight of these pixels share a byte, so a pixel has no bytes of its own and its bit is
    // returned as a character.
    if (bitmap.BitCount() == 1)
        return QByteArray(1, bitmap.Pixels_px1g(x, y) ? '1' : '0');
    int bytes = bitmap.BitCount() / 8;
    // The stored bytes are compared, not colours read through Pixels, which would hide lost low
    // bits in the formats with more than 8 bits per channel.
    return QByteArray(reinterpret_cast<const char*>(bitmap.Scanline(y)) + x * bytes, bytes);
}

TEST(Rotation, QuarterTurnsAndMirrorsMoveEveryPixelAndItsAlpha) {
    // Unequal sides reveal exchanged axes. With 45 pixels a 1-bit row ends inside a byte (5 * 8 +
    // 5), which is where shifted bits go wrong most easily.
    constexpr int w = 45, h = 37;
    struct TCase {
        double Angle;
        TFlipDir Flip;
        // Leads from a pixel of the result back to the pixel of the source that must be there.
        TPoint (*SourceOf)(int x, int y);
    };
    // Positive angles turn counterclockwise: at 90 degrees the result's (0,0) comes from (44,0),
    // the top right corner. At -90 and 270 it comes from (0,36), the bottom left one.
    const TCase cases[] = {{90, fdNone,
                            [](int x, int y) {
                                return TPoint{w - 1 - y, x};
                            }},
                           {-90, fdNone,
                            [](int x, int y) {
                                return TPoint{y, h - 1 - x};
                            }},
                           {270, fdNone,
                            [](int x, int y) {
                                return TPoint{y, h - 1 - x};
                            }},
                           {180, fdNone,
                            [](int x, int y) {
                                return TPoint{w - 1 - x, h - 1 - y};
                            }},
                           {360, fdNone,
                            [](int x, int y) {
                                return TPoint{x, y};
                            }},
                           {0, fdHorizontal,
                            [](int x, int y) {
                                return TPoint{w - 1 - x, y};
                            }},
                           {0, fdVertical, [](int x, int y) {
                                return TPoint{x, h - 1 - y};
                            }}};
    for (TPXPixelFormat format : AllFormats)
        for (TPXAntialiasMode mode : {pxrNone, pxrFast, pxrBicubic})
            for (const TCase& c : cases) {
                TPXBitmap source(w, h, format);
                FillRandomly(source, 5);
                // A seed different from that of the picture keeps alpha from following the
                // colours, so a mix-up of the two would be noticed.
                FillRandomly(*source.AlphaChannel(), 6);
                TPXBitmap turned(source);
                // The smoothing mode must make no difference at these angles, since every target
                // pixel falls exactly on a source pixel. In each case either the turn or the flip
                // changes nothing.
                turned.Rotate(c.Angle, mode, clBlack);
                turned.Flip(c.Flip);
                ASSERT_TRUE(turned.HasAlphaChannel());
                for (int y = 0; y < turned.Height(); ++y)
                    for (int x = 0; x < turned.Width(); ++x) {
                        TPoint from = c.SourceOf(x, y);
                        ASSERT_EQ(PixelOf(turned, x, y), PixelOf(source, from.X, from.Y))
                            << "format " << format << " angle " << c.Angle << " at " << x << ',' << y;
                        ASSERT_EQ(turned.Alpha(x, y), source.Alpha(from.X, from.Y));
                    }
            }
}

TEST(Rotation, BilinearAgreesWithAnotherProgram) {
    TPXBitmap photo, reference;
    LoadPicture("photo.png", photo);
    LoadPicture("turned_7.3.png", reference);
    photo.Rotate(7.3, pxrBilinear, clBlack);
    EXPECT_LE(LargestDifference(photo, reference), 1);
}

// Every method turns the image and its alpha channel to the same size, and shows the same picture.
TEST(Rotation, AllRoutesAgree) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    // The angles lie close to special cases on purpose: almost 0, around 45, just below 90, just
    // above 180, and 725.5, which is two full turns and 5.5 degrees.
    for (TPXPixelFormat format : {px24RGB, px1g, px8g, px32RGB})
        for (double angle :
             {0.001, 1.0, -12.5, 33.3, 45.0, 45.0004, 89.9, 100.0, -135.0, 181.0, 300.0, 725.5})
            for (TPXAntialiasMode mode : {pxrNone, pxrFast, pxrBilinear, pxrBicubic}) {
                TPXBitmap turned(photo);
                turned.SetPixelFormat(format);
                // With clNone as the ground the uncovered corners become transparent, so an alpha
                // channel is expected in every format.
                turned.Rotate(angle, mode, clNone);
                const TPXBitmap* alpha = turned.AlphaChannelOpt();
                ASSERT_TRUE(alpha);
                ASSERT_TRUE(alpha->IsSize(turned.Width(), turned.Height(), px8g))
                    << "format " << format << " angle " << angle << " mode " << mode;
                ASSERT_EQ(alpha->Pixels_px8(turned.Width() / 2, turned.Height() / 2), 255);
                // The corner is checked only at an angle where it is clearly uncovered. At 0.001
                // degrees the picture still reaches it.
                if (angle == 33.3) {
                    ASSERT_EQ(alpha->Pixels_px8(0, 0), 0);
                }
                if (format == px24RGB) {
                    TRGB middle = turned.Pixels(turned.Width() / 2, turned.Height() / 2);
                    TRGB expected = photo.Pixels(photo.Width() / 2, photo.Height() / 2);
                    // The centre stays in place, but it can fall between two pixels, so a
                    // neighbouring colour of the photo has to be accepted.
                    ASSERT_NEAR(middle.g, expected.g, 25) << "angle " << angle << " mode " << mode;
                }
            }
}

// A turned picture with transparency must look as if it had been laid over the ground before it was turned.
TEST(Rotation, TurnsTransparentPicturesAsTheyAreSeen) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    TPXBitmap& alpha = *photo.AlphaChannel();
    // Ten of every 40 columns are fully transparent. In the others alpha rises by 3 per row, so
    // that row 20 has 60, which gives both hard edges and soft slopes.
    for (int y = 0; y < photo.Height(); ++y)
        for (int x = 0; x < photo.Width(); ++x)
            alpha.Scanline(y)[x] = uint8_t(x % 40 < 10 ? 0 : std::min(255, 3 * y));
    // The rows were written directly, so the mark that the channel is wholly opaque has to be
    // cleared by hand.
    alpha.SetFull(false);
    for (TPXPixelFormat format : {px24RGB, px8g, px16g, px48RGB, px32RGB})
        for (double angle : {7.3, -130.0})
            for (TPXAntialiasMode mode : {pxrFast, pxrBilinear}) {
                TPXBitmap turned(photo), expected(photo);
                // This picture is laid over silver before the turn and the other one after it.
                // Both then take the same steps, and the results must match.
                expected.RemoveAlphaChannel(true, clSilver);
                for (TPXBitmap* picture : {&turned, &expected}) {
                    picture->SetPixelFormat(format);
                    // Only the transparent picture has its alpha moved into the pixels. The other
                    // one has lost its alpha already.
                    if (format == px32RGB && picture == &turned)
                        picture->SetAlphaLocation(iaRGBA);
                    picture->Rotate(angle, mode, clSilver);
                    // Alpha has to return to its own channel before the conversion to px24RGB,
                    // whose pixels have no fourth byte to hold it.
                    picture->SetAlphaLocation(iaAlphaChannel);
                    picture->SetPixelFormat(px24RGB);
                    picture->RemoveAlphaChannel(true, clSilver);
                }
                EXPECT_LE(LargestDifference(turned, expected), 3)
                    << "format " << int(format) << " angle " << angle << " mode " << int(mode);
            }
}

TEST(Rotation, BackgroundFillsTheCorners) {
    TPXBitmap bits(20, 20, px1g, 0);
    bits.Rotate(45, pxrFast, clWhite);
    EXPECT_TRUE(bits.Pixels_px1g(0, 0));
    TPXBitmap colors(20, 20, clBlack);
    colors.Rotate(45, pxrBilinear, clRed);
    // TRGB lists blue first, so this is red.
    EXPECT_EQ(colors.Pixels(0, 0), (TRGB{0, 0, 255}));
}

TEST(Rotation, SizesAfterCropping) {
    // The proportions are kept. Turned by 30 degrees, 400 x 300 is 400 * 0.5 + 300 * 0.866 = 459.8
    // high. The factor 300 / 459.8 = 0.652 gives 260 x 195, rounded down.
    EXPECT_EQ(CalcAngledPhotoSize({400, 300}, 30), (TSize{260, 195}));
    EXPECT_EQ(CalcSkewedDocumentSize({400, 300}, 180, 1), (TSize{400, 300}));
    // A page of 200 x 300, turned by 10 degrees, fills a picture of 249 x 330.
    TSize page = CalcSkewedDocumentSize({249, 330}, 10, 1);
    EXPECT_NEAR(page.Width, 200, 2);
    EXPECT_NEAR(page.Height, 300, 2);
    // The two equations for width and height have the determinant cos(2 * angle), which is 0 at 45
    // degrees, and near it the solution would grow without bounds. The limit of 500 is the
    // diagonal of 400 x 300.
    for (double angle : {44.9, 45.0, 45.1, -134.99}) {
        TSize size = CalcSkewedDocumentSize({400, 300}, angle, 1);
        EXPECT_LE(std::max(size.Width, size.Height), 500) << angle;
    }
}

}
