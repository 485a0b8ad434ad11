// Tests pictures with transparency: the colours of transparent pixels must not become visible through any
// operation.
#include "processing/geometry/mixing.h"

#include <cmath>
#include <functional>

#include "pictures.h"
#include "processing/pixolanproc.h"
#include "processing/resample/resampling.h"
#include "support/fake_view.h"

namespace pixolan {

namespace {

// Run is a plain function pointer, so a change can use constants but no variables of the test.
// Name is the text of the call, for messages.
struct TChange {
    const char* Name;
    void (*Run)(TPixolanProc& p);
};
// The macro is variadic because the commas between the arguments of a call would otherwise
// separate macro arguments.
#define CHANGE(...)                                                                                          \
    TChange {                                                                                                \
#__VA_ARGS__, [](TPixolanProc & p) { p.__VA_ARGS__; }                                                \
    }

// Each entry mixes neighbouring pixels or uncovers new ground. The pictures have 64 x 64 pixels,
// so sizes like 130 enlarge and 31 or 37 reduce them. Red as a background would stand out at once
// if it got into a visible pixel.
const TChange Changes[] = {
    CHANGE(Resample(130, 130, rfLanczos3)),
    CHANGE(Resample(37, 31, rfLanczos3)),
    CHANGE(Resample(130, 130, rfTriangle)),
    CHANGE(Resample(130, 130, rfFastLinear)),
    CHANGE(Resample(31, 37, rfFastLinear)),
    CHANGE(Resample(130, 130, rfBilinear)),
    CHANGE(Resample(130, 130, rfBicubic)),
    CHANGE(Resample(31, 37, rfBicubic)),
    CHANGE(Resample(130, 130, rfWICCubicHQ)),
    CHANGE(Resample(31, 37, rfWICFant)),
    CHANGE(Rotate(30, pxrFast, clRed)),
    CHANGE(Rotate(30, pxrBilinear, clRed)),
    CHANGE(Rotate(130, pxrBicubic, clNone)),
    CHANGE(RotateAndCrop(10, pxrBicubic)),
    CHANGE(Crop(TRect{8, 6, 50, 55}, 20, pxrBilinear)),
    CHANGE(Crop(std::array{TDPoint(2, 3), TDPoint(58, 8), TDPoint(55, 52), TDPoint(5, 60)})),
    CHANGE(ImageResizeBorders(3, 4, 5, 6, 0, clRed)),
    CHANGE(Blur(6)),
    CHANGE(MotionBlur(30, 9, 5)),
    CHANGE(Pixelize(12, false)),
    CHANGE(Wave(4, 7, 30, false)),
    CHANGE(Swirl(0.6)),
    CHANGE(Warp({32, 12}, 9, 9, 12)),
    CHANGE(Sharpen(30, 5)),
    CHANGE(UnsharpMask(2, 1, 0)),
    CHANGE(AutoSharp(60, 0.035)),
    CHANGE(Convolve(std::vector<double>(25, 1), 5, 5, 0.04)),
    CHANGE(MedianFilter(5, 5, 50, 50, 1, 0, mfMedianFilter)),
    CHANGE(SymmetricNearestNeighbour(5)),
    CHANGE(Maximum(2)),
    CHANGE(Minimum(2)),
};

// Draws a disc with a soft edge. The pixels around it are transparent black, as most programs store them.
void DrawDisc(TPXBitmap& image, TRGB color) {
    // Allocate gives the picture this size, format and transparency whatever it was before, so a
    // used bitmap can be passed. The disc is opaque up to 23.5 pixels from the centre and ends at
    // 24.5; a distance of 24 gives 0.5, stored as 127.
    image.Allocate(64, 64, px24RGB, 0, 0);
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x)
            if (double alpha = std::clamp(24.5 - std::hypot(x - 31.5, y - 31.5), 0.0, 1.0); alpha > 0) {
                image.SetPixels(x, y, color);
                image.SetAlpha(x, y, uint8_t(alpha * 255));
            }
}

}

TEST(TransparentPictures, HiddenColoursDontComeToLight) {
    for (TPXPixelFormat format : {px24RGB, px8g, px16g, px32f, px48RGB, pxCMYK, pxCIELab, px32RGB})
        for (const TChange& change : Changes) {
            TPXBitmap image;
            DrawDisc(image, {40, 200, 90});
            image.SetPixelFormat(format);
            if (format == px32RGB)
                image.SetAlphaLocation(iaRGBA);
            // The conversion may change the colour, to a grey for instance, so the measure is the
            // colour read back and not the one that was drawn.
            const TRGB color = image.Pixels(32, 32);
            TPixolanProc proc(image);
            change.Run(proc);
            int visible = 0;
            for (int y = 0; y < image.Height(); ++y)
                for (int x = 0; x < image.Width(); ++x)
                    if (image.Alpha(x, y) > 0) {
                        ++visible;
                        const TRGB now = image.Pixels(x, y);
                        // the change that one step of a sample makes to a colour
                        const int tolerance = format == pxCIELab || format == pxCMYK ? 3 : 1;
                        EXPECT_TRUE(std::abs(now.b - color.b) <= tolerance &&
                                    std::abs(now.g - color.g) <= tolerance &&
                                    std::abs(now.r - color.r) <= tolerance)
                            << change.Name << ", format " << format << " at " << x << ", " << y << ": "
                            << int(now.r) << ' ' << int(now.g) << ' ' << int(now.b) << ", alpha "
                            << int(image.Alpha(x, y));
                    }
            // Guards against a test that compares nothing. The disc has about 1800 pixels, of
            // which some 500 are left after a reduction to 31 x 37. The next line makes sure that
            // transparent pixels remain as well.
            ASSERT_GT(visible, 300) << change.Name << ", format " << format;
            ASSERT_LT(visible, image.Width() * image.Height()) << change.Name << ", format " << format;
        }
}

// A half selected pixel shows half of the old picture and half of the new one, over any ground.
TEST(TransparentPictures, ASoftSelectionShowsTheOldAndTheNewByTheirShares) {
    // The last two entries are there for a change of alpha rather than of colours, which the
    // selection has to share out as well.
    const TChange changes[] = {CHANGE(Blur(6)),           CHANGE(Wave(4, 7, 30, false)),
                               CHANGE(Swirl(0.6)),        CHANGE(Pixelize(12, false)),
                               CHANGE(ClearSel(true, 0)), CHANGE(AlphaFill(90))};
    const TRect box{2, 20, 61, 63};
    auto shown = [](TPXBitmap& image, int x, int y, int ground) {
        // Lays the green of a pixel over a ground as a viewer would. Black and white grounds
        // together reveal errors in colour as well as in alpha.
        return (image.Pixels(x, y).g * image.Alpha(x, y) + ground * (255 - image.Alpha(x, y))) / 255.0;
    };
    for (TPXPixelFormat format : {px24RGB, px48RGB, px32RGB})
        for (const TChange& change : changes) {
            // The same change runs on soft with a partial mask and on whole with the plain
            // selection, while old stays as drawn. The expected pixel is mixed from the latter
            // two.
            TFakeDocument old, soft, whole;
            for (TFakeDocument* document : {&old, &soft, &whole}) {
                DrawDisc(document->Layers[0], {40, 200, 90});
                document->Layers[0].SetPixelFormat(format);
                document->Select(box);
            }
            for (int y = box.Top; y <= box.Bottom; ++y)
                for (int x = box.Left; x <= box.Right; ++x)
                    soft.Mask.SetPixel(x, y, std::min(255, 20 + 4 * (x - box.Left)));
            change.Run(*NewProc(soft, 1));
            change.Run(*NewProc(whole, 1));
            for (int y = 0; y < 64; ++y)
                for (int x = 0; x < 64; ++x)
                    for (int ground : {0, 255}) {
                        // A share of 0.2 between an old 100 and a new 200 gives 120. Outside the
                        // box the share is 0, so the old picture must show unchanged.
                        const double share = soft.Mask.GetPixel(x, y) / 255.0;
                        const double expected = shown(old.Layers[0], x, y, ground) * (1 - share) +
                                                shown(whole.Layers[0], x, y, ground) * share;
                        ASSERT_NEAR(shown(soft.Layers[0], x, y, ground), expected, 3)
                            << change.Name << ", format " << format << " at " << x << ", " << y;
                    }
        }
}

TEST(TransparentPictures, AutomaticCorrectionsMeasureWhatIsSeen) {
    const TChange changes[] = {CHANGE(Contrast(40)),
                               CHANGE(HistAutoEqualize()),
                               CHANGE(AdjustLumSatHistogram(-3, 0.5)),
                               CHANGE(WhiteBalance_GrayWorld()),
                               CHANGE(AdjustGainOffset()),
                               CHANGE(AutoImageEnhance1()),
                               CHANGE(AutoImageEnhance2()),
                               CHANGE(AutoImageEnhance3()),
                               CHANGE(ConvertToBWThreshold(-2)),
                               CHANGE(Cartoonify(1, 2, 4, 4, 30))};
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    // The picture is reduced before its alpha is set, so the border between hidden and visible
    // pixels stays sharp.
    photo.Resample(60, 45, rfTriangle);
    for (int y = 0; y < 45; ++y)
        for (int x = 0; x < 60; ++x)
            photo.SetAlpha(x, y, x < 20 || y > 30 ? 0 : 255);
    for (const TChange& change : changes) {
        // The two copies differ just in the colour of their transparent pixels. A correction that
        // included these in its statistics would treat the visible ones differently in each copy.
        std::array<TPXBitmap, 2> results;
        for (TPXBitmap& result : results) {
            result.Assign(photo);
            // The range from 0 to 0 picks the fully transparent pixels. The address tells the
            // first copy from the second.
            result.SetColorFromAlpha(0, 0, &result == &results[0] ? clBlack : clFuchsia);
            TPixolanProc proc(result);
            change.Run(proc);
            // Some changes may leave another pixel format, so both results return to 24 bits. The
            // hidden pixels then get one colour, as they differ by design and must not count.
            result.SetPixelFormat(px24RGB);
            result.SetColorFromAlpha(0, 0, clBlack);
        }
        EXPECT_EQ(LargestDifference(results[0], results[1]), 0) << change.Name;
    }
}

TEST(TransparentPictures, AreLaidOverOthersAsTheyAreSeen) {
    const TRGB green{40, 200, 90};
    // The logo is laid over the ground without a mask, with a fully open mask, and through a
    // perspective whose corners are those of the logo itself, so the result must be the same three
    // times.
    const std::function<void(TPixolanProc&, const TPXBitmap&)> ways[] = {
        [](TPixolanProc& p, const TPXBitmap& logo) { p.Merge(logo, 0); },
        [](TPixolanProc& p, const TPXBitmap& logo) { p.Merge(logo, TPXBitmap(64, 64, px8g, 255)); },
        [](TPixolanProc& p, const TPXBitmap& logo) {
            p.PerspectiveDraw(logo, {0, 0, 63, 0, 63, 63, 0, 63}, -1, -1, true);
        },
    };
    for (size_t way = 0; way < std::size(ways); ++way)
        for (int groundAlpha : {0, 255})
            for (TColor hidden : {clBlack, clFuchsia}) {
                SCOPED_TRACE(testing::Message() << "way " << way << ", ground " << groundAlpha);
                TPXBitmap logo, ground(64, 64, clWhite, groundAlpha);
                DrawDisc(logo, green);
                // Fuchsia would show on the white ground if a way of drawing took the colour of a
                // pixel without regard to its alpha.
                logo.SetColorFromAlpha(0, 0, hidden);
                TPixolanProc proc(ground);
                ways[way](proc, logo);
                EXPECT_EQ(ground.Pixels(32, 32), green);
                // A picture without an alpha channel counts as opaque. The logo must make even a
                // transparent ground opaque in the middle.
                EXPECT_EQ(ground.HasAlphaChannel() ? ground.Alpha(32, 32) : 255, 255);
                EXPECT_EQ(ground.HasAlphaChannel() ? ground.Alpha(1, 1) : 255, groundAlpha);
                // On a transparent ground the colour of this corner can't be seen, so it isn't
                // checked.
                if (groundAlpha) {
                    EXPECT_EQ(ground.Pixels(1, 1).ToColor(), clWhite);
                }
            }
}

// 24-bit colours are resampled by a function of their own.
TEST(TransparentPictures, AreResampledInOnePassAsChannelByChannel) {
    TPXBitmap image;
    LoadPicture("photo.png", image);
    // Alpha repeats every 23 columns: nine transparent, three opaque, and eleven that rise by 7
    // per row and are opaque from row 37 on. This gives hard edges and soft slopes next to each
    // other.
    for (int y = 0; y < image.Height(); ++y)
        for (int x = 0; x < image.Width(); ++x)
            image.SetAlpha(x, y, uint8_t(x % 23 < 9 ? 0 : x % 23 < 12 ? 255 : std::min(255, 7 * y)));
    for (TResampleFilter filter : {rfTriangle, rfLanczos3, rfMitchell, rfFastLinear, rfBilinear, rfBicubic,
                                   rfWICLinear, rfWICCubic, rfWICFant, rfWICCubicHQ})
        for (const TSize size : {TSize{41, 33}, TSize{301, 290}, TSize{50, 310}}) {
            // The bitmap brings its size along, as ResampleBitmap fills the target it is given.
            TPXBitmap resampled(size.Width, size.Height, px24RGB), expected;
            ResampleBitmap(image, resampled, filter);
            // The slow way: each channel is resampled by itself in floating point, and MixPixels
            // puts the results together in expected.
            MixPixels(image, image.AlphaChannelOpt(), expected, [&](const TMixedChannel& channel) {
                TPXBitmap scaled(size.Width, size.Height, px32f);
                ResampleFiltered(channel.Samples, scaled, filter);
                channel.Samples.TakePixels(scaled);
            });
            for (int y = 0; y < size.Height; ++y)
                for (int x = 0; x < size.Width; ++x) {
                    const int alpha = expected.Alpha(x, y);
                    ASSERT_NEAR(resampled.Alpha(x, y), alpha, 1) << "filter " << filter;
                    const TRGB is = resampled.Pixels(x, y), was = expected.Pixels(x, y);
                    // The less visible a pixel, the more its colour may differ: one level at an
                    // alpha of 255, five at 51, anything at 0.
                    for (const int off : {is.b - was.b, is.g - was.g, is.r - was.r})
                        ASSERT_LE(std::abs(off) * alpha, 255)
                            << "filter " << filter << " at " << x << ", " << y << ", alpha " << alpha;
                }
        }
}

constexpr TPXPixelFormat AllFormats[] = {px1g,  px8p,   px8g,    px16g,    px24RGB,
                                         px32f, pxCMYK, px48RGB, pxCIELab, px32RGB};

// The corner is new ground after each of these changes. One level is allowed, as white may not
// survive a conversion exactly.
TEST(Backgrounds, AreTheWantedColourInEveryFormat) {
    const TChange changes[] = {
        CHANGE(ImageResizeBorders(9, 9, 9, 9)),
        CHANGE(ImageResize(90, 70, pxhCenter, pxvBottom)),
        CHANGE(Crop(-5, -5, 50, 30, clWhite)),
        CHANGE(Rotate(20, pxrNone)),
        CHANGE(Rotate(20, pxrFast)),
        CHANGE(Rotate(20, pxrBicubic)),
        CHANGE(CropShape({3, 3, 50, 30}, pxsEllipse, clWhite)),
    };
    for (TPXPixelFormat format : AllFormats)
        for (const TChange& change : changes) {
            TPXBitmap image;
            LoadPicture("photo.png", image);
            TPixolanProc proc(image);
            proc.SetBackground(clWhite);
            // The photo is reduced to 16 colours, and white may not be among them. The nearest
            // palette entry would not be good enough as a background.
            if (format == px8p)
                proc.ConvertTo(16, pxDithering);
            else
                image.SetPixelFormat(format);
            change.Run(proc);
            const TRGB corner = image.Pixels(0, 0);
            EXPECT_GE(std::min({corner.r, corner.g, corner.b}), 254) << change.Name << ", format " << format;
        }

    TPXBitmap logo(8, 8, px32RGB, clRed);
    // The four bytes are written directly, and SetAlphaLocation then declares the last one to be
    // alpha. The border must fill that byte, too, so all four are compared.
    logo.Fill(TRGBA{0, 0, 255, 255});
    logo.SetAlphaLocation(iaRGBA);
    logo.ResizeBorders(2, 2, 2, 2, clWhite, 255);
    EXPECT_EQ(logo.Pixels_px32RGB(0, 0), (TRGBA{255, 255, 255, 255}));
}

TEST(Backgrounds, ShowThroughInEveryFormat) {
    for (TPXPixelFormat format : AllFormats)
        for (TPXAlphaLocation place : {iaAlphaChannel, iaRGBA}) {
            // Alpha in the fourth byte needs a format that has one.
            if (place == iaRGBA && format != px32RGB)
                continue;
            // The picture is black but fully transparent, so any black in the results means that
            // alpha was ignored.
            TPXBitmap hidden(40, 30, px24RGB, clBlack, 0), joined;
            hidden.SetPixelFormat(format);
            hidden.SetAlphaLocation(place);
            joined.JoinBitmaps(&hidden, &hidden, false, clWhite);
            // Column 50 belongs to the second copy, which starts at column 40.
            EXPECT_EQ(joined.Pixels(50, 9).ToColor(), clWhite) << format;
            TPixolanProc proc(hidden);
            // Pixel 9, 9 lies inside the shape, so its white comes from the transparency and not
            // from the cut corners.
            proc.CropShape({5, 5, 30, 25}, pxsRectangle, clWhite);
            const TRGB middle = hidden.Pixels(9, 9);
            EXPECT_GE(std::min({middle.r, middle.g, middle.b}), 254) << format;
        }
}

// CIELab has signed colour channels, and the two kinds of stripe, bluish and reddish, lie on both
// sides of zero. If bytes were mixed as unsigned, -3 and 4 would count as 253 and 4 and give 128,
// a glaring colour.
TEST(Straightening, MixesSignedColours) {
    TPXBitmap stripes(40, 30, px24RGB);
    for (int x = 0; x < 40; ++x)
        stripes.FillRect(x, 0, x, 29, x / 5 % 2 ? RGB(150, 155, 160) : RGB(160, 150, 150));
    stripes.SetPixelFormat(pxCIELab);
    stripes.Crop(std::array{TDPoint(2, 2), TDPoint(36, 4), TDPoint(33, 26), TDPoint(4, 24)});
    for (int y = 0; y < stripes.Height(); ++y)
        for (int x = 0; x < stripes.Width(); ++x) {
            const TRGB color = stripes.Pixels(x, y);
            // The channels of each stripe are at most 10 apart. A mixture is no more colourful,
            // and 16 leaves room for rounding.
            ASSERT_LE(std::max({color.r, color.g, color.b}) - std::min({color.r, color.g, color.b}), 16);
        }
}

// A uniform picture must stay uniform near its borders, too.
TEST(UniformPictures, StayUniform) {
    // Windows reach over the border here. Counting the missing pixels as black, or weights that
    // don't add up to 1, would change the level of 40.
    const TChange changes[] = {
        CHANGE(SymmetricNearestNeighbour(6)),
        CHANGE(AutoImageEnhance3(0.35, 80)),
        CHANGE(Blur(6)),
        CHANGE(MotionBlur(30, 9, 5)),
        CHANGE(UnsharpMask(3, 2, 0)),
        CHANGE(Sharpen(30, 5)),
        CHANGE(Pixelize(7, false)),
        CHANGE(MedianFilter(5, 5, 50, 50, 1, 0, mfMedianFilter)),
    };
    for (const TChange& change : changes) {
        TPXBitmap image(60, 40, px24RGB, RGB(40, 40, 40));
        TPixolanProc proc(image);
        change.Run(proc);
        // IsBlank compares the pixels with each other, so an even change of level would pass; what
        // fails is any difference between the border and the middle.
        EXPECT_TRUE(image.IsBlank()) << change.Name;
    }
}

}
