// Paints images into a px24RGB bitmap.
#include <gtest/gtest.h>

#include "bitmap/color_profile/icc.h"
#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "foundation/pxsettings.h"

namespace pixolan {
namespace {

constexpr TRGB White{255, 255, 255};
constexpr TRGB Black{};

// Makes each pixel tell its place: blue is x, green is y. Both wrap at 256, so places are unique
// only in images up to that size. Returns the image so that calls can be chained.
TPXBitmap& FillWithCoordinates(TPXBitmap& image) {
    for (int y = 0; y < image.Height(); ++y)
        for (int x = 0; x < image.Width(); ++x)
            image.Row<TRGB>(y)[x] = {uint8_t(x), uint8_t(y), 7};
    return image;
}

// Paints the image's first pixel over a ground of the colour `below` and returns the result. A
// ground unlike the expected colour shows whether anything was painted at all.
TRGB Paint(const TPXBitmap& image, TRGB below = White, const TPXRenderOptions& options = {}) {
    TPXBitmap target(1, 1, px24RGB, below.ToColor());
    image.RenderToTPXBitmap(target, {0, 0, 1, 1}, {0, 0, 1, 1}, options);
    return target.Pixels(0, 0);
}

TEST(Painting, NearestStretchTakesTheRightPixels) {
    TPXBitmap image(100, 100, px24RGB);
    FillWithCoordinates(image);
    struct {
        TPXRectangle Dst, Src;
    } cases[] = {
        {{0, 0, 40, 40}, {0, 0, 40, 40}},       // one to one
        {{2, 1, 20, 20}, {0, 0, 10, 10}},       // twice the size
        {{-37, 3, 320, 320}, {5, 6, 10, 10}},   // 3200 %, begins inside a source pixel
        {{-3, -3, 30, 30}, {0, 0, 90, 90}},     // a third of the size
        {{10, 10, 50, 50}, {-4, -4, 100, 100}}, // beyond the image
        {{0, 0, 37, 41}, {11, 3, 83, 71}},
    };
    for (const auto& c : cases) {
        TPXBitmap target(40, 40, px24RGB, clWhite);
        image.RenderToTPXBitmap(target, c.Dst, c.Src);
        for (int y = 0; y < 40; ++y)
            for (int x = 0; x < 40; ++x) {
                // The source pixel under a target pixel, rounded down. In the case of 3200 %, x =
                // 0 lies 37 pixels into the picture, and 37 x 10 / 320 = 1.16 gives column 5 + 1 =
                // 6. The tiny addend keeps quotients that should be whole from falling to the
                // number below.
                double u = c.Src.x + std::floor((x - c.Dst.x) * double(c.Src.width) / c.Dst.width + 1e-9);
                double v = c.Src.y + std::floor((y - c.Dst.y) * double(c.Src.height) / c.Dst.height + 1e-9);
                // Pixels outside the target rectangle or the image must keep the white ground. In
                // the case beyond the image, x = 10 maps to column -4 and stays white, while x =
                // 12 maps to column 0.
                bool isInside = x >= c.Dst.x && y >= c.Dst.y && x < c.Dst.x + c.Dst.width &&
                                y < c.Dst.y + c.Dst.height && u >= 0 && v >= 0 && u < 100 && v < 100;
                TRGB expected = isInside ? TRGB{uint8_t(u), uint8_t(v), 7} : White;
                ASSERT_EQ(target.Row<TRGB>(y)[x], expected) << x << "," << y << " of " << c.Dst.width;
            }
    }
}

TEST(Painting, WritesTheUpdateRectangleOnly) {
    TPXBitmap image(100, 100, px24RGB, clRed), target(100, 100, px24RGB, clWhite);
    // Right and bottom belong to the rectangle: 5 to 7 are three pixels each way, hence the 9
    // below.
    TRect update{5, 5, 7, 7};
    image.RenderToTPXBitmap(target, {0, 0, 100, 100}, {0, 0, 100, 100}, {.UpdRect = &update});
    int painted = 0;
    for (int y = 0; y < 100; ++y)
        for (int x = 0; x < 100; ++x)
            painted += target.Pixels(x, y) != White;
    EXPECT_EQ(painted, 9);
    EXPECT_EQ(target.Pixels(7, 7), (TRGB{0, 0, 255}));
}

TEST(Painting, EveryFormatShowsItsColour) {
    TRGB color{40, 90, 200};
    for (TPXPixelFormat format : {px8p, px24RGB, px48RGB, pxCIELab, px32RGB, pxCMYK}) {
        TPXBitmap image(1, 1, format);
        // A pixel of this format is an index, and that of the new image is 0, so the colour goes
        // into entry 0 of the palette.
        if (format == px8p)
            image.SetPalette(0, color);
        else
            image.SetPixels(0, 0, color);
        TRGB drawn = Paint(image);
        int tolerance = format == pxCMYK ? 10 : 2; // ink has fewer colours
        EXPECT_NEAR(drawn.b, color.b, tolerance) << format;
        EXPECT_NEAR(drawn.g, color.g, tolerance) << format;
        EXPECT_NEAR(drawn.r, color.r, tolerance) << format;
    }
    // Black is painted on white and white on black, so a format that paints nothing fails.
    for (TPXPixelFormat format : {px1g, px8g, px16g, px32f}) {
        TPXBitmap image(1, 1, format);
        EXPECT_EQ(Paint(image), Black) << format;
        image.SetPixels(0, 0, White);
        EXPECT_EQ(Paint(image, Black), White) << format;
    }
    // Samples outside 0 to 1 must be cut to the nearest end. The ground is neither black nor
    // white.
    for (float sample : {1.5f, -0.2f}) {
        TPXBitmap image(1, 1, px32f, double(sample));
        EXPECT_EQ(Paint(image, {9, 9, 9}), sample > 1 ? White : Black);
    }
    // Each grey must come back exactly. If samples were cut off instead of rounded, those stored a
    // little too small would turn out one step darker.
    for (int grey = 0; grey < 256; ++grey)
        EXPECT_EQ(Paint(TPXBitmap(1, 1, px32f, grey / 255.0)).g, grey);
}

TEST(Painting, InksAreShownThroughTheImagesOwnProfile) {
    TPXBitmap image(1, 1, pxCMYK);
    image.SetPixels_pxCMYK(0, 0, {200, 150, 100, 220});
    // Taken before the image gets a profile of its own, for the comparison below.
    TRGB plain = Paint(image);
    image.ColorProfile().Assign_CMYKProfile();
    if (!image.ColorProfile().IsValid())
        GTEST_SKIP() << "no press profile is installed";
    // The setting is shared by the whole process. It is restored before the expectations, so later
    // tests find it as it was.
    bool before = PXGlobalSettings().UseCMYKProfile();
    PXGlobalSettings().SetUseCMYKProfile(false);
    TRGB shown = Paint(image), formula = ConvertCMYKToRGB({200, 150, 100, 220});
    PXGlobalSettings().SetUseCMYKProfile(before);
    // With the setting off, the image's own profile must still be used: the colour equals the one
    // from before and differs from the plain formula.
    EXPECT_EQ(shown, plain);
    EXPECT_NE(shown, formula);
}

TEST(Painting, AlphaTransparencyAndOpacityMix) {
    TPXBitmap image(1, 1, px24RGB, clWhite);
    struct {
        int Alpha, Transparency;
        double Opacity;
        // The grey of white painted on black. Alpha 200 with transparency 100 is expected to give
        // 99, close to the smaller of the two; their product would give 78. Half the opacity
        // halves it to 49.
        int Grey;
    } cases[] = {
        {255, 255, 1, 255}, {0, 255, 1, 0}, {128, 255, 1, 127}, {200, 100, 1, 99}, {200, 100, 0.5, 49}};
    for (const auto& c : cases) {
        image.SetAlpha(0, 0, uint8_t(c.Alpha));
        image.AlphaChannel()->SyncFull();
        TPXRenderOptions options{.Transparency = c.Transparency, .Opacity = c.Opacity};
        EXPECT_EQ(Paint(image, Black, options).g, c.Grey) << c.Alpha;
        options.EnableAlpha = false;
        // With full transparency and opacity, nothing but alpha could dim the pixel, so without
        // alpha it must be pure white.
        if (c.Transparency == 255) {
            EXPECT_EQ(Paint(image, Black, options), White);
        }
    }
    // The ground doesn't shine through opaque pixels beside a translucent one.
    TPXBitmap row(12, 1, px24RGB, clWhite), below(12, 1, px24RGB, clBlack);
    // Only the first pixel is translucent; the eleven after it must cover the black completely.
    row.SetAlpha(0, 0, 128);
    row.AlphaChannel()->SyncFull();
    row.DrawToTPXBitmap(below, 0, 0);
    for (int x = 1; x < 12; ++x)
        EXPECT_EQ(below.Pixels(x, 0), White) << x;
    TPXBitmap inPixels(1, 1, px32RGB);
    inPixels.Row<TRGBA>(0)[0] = {255, 255, 255, 128};
    // The fourth byte is ignored until SetAlphaLocation() declares it to be alpha.
    EXPECT_EQ(Paint(inPixels, Black), White);
    inPixels.SetAlphaLocation(iaRGBA);
    EXPECT_NE(Paint(inPixels, Black), Black);
}

TEST(Painting, AdjustmentsChangeThePictureAndNotThePixels) {
    TPXBitmap image(3, 1, px8g);
    for (int x = 0; x < 3; ++x)
        image.Scanline(0)[x] = uint8_t(100 + 50 * x);
    // The window from 100 to 200 is spread over 0 to 255: 150 lies in the middle, at 127.5, and is
    // shown as 128. The stored sample must remain 150.
    image.SetBlackValue(100);
    image.SetWhiteValue(200);
    TPXBitmap target(3, 1, px24RGB, clRed);
    image.DrawToTPXBitmap(target, 0, 0);
    EXPECT_EQ(target.Pixels(0, 0).g, 0);
    EXPECT_EQ(target.Pixels(1, 0).g, 128);
    EXPECT_EQ(target.Pixels(2, 0).g, 255);
    EXPECT_EQ(image.Pixels_px8(1, 0), 150);

    TPXBitmap color(1, 1, px24RGB, RGB(250, 100, 30));
    // The lowest contrast leaves nothing but the middle grey, whatever the colour.
    color.SetContrast(-100);
    EXPECT_EQ(Paint(color), (TRGB{128, 128, 128}));
    color.SetContrast(0);
    // Red is 250 here, and 250 + 20 must stop at 255 instead of wrapping around to 14.
    color.SetChannelOffset(pxcRed, 20);
    EXPECT_EQ(Paint(color), (TRGB{30, 100, 255}));
    // A mask of 255 lets the adjustment through in full: red is still 255, where the bare pixel
    // has 250.
    color.AdjustmentsMask().AllocateBits(1, 1, 8);
    color.AdjustmentsMask().SetPixel(0, 0, 255);
    EXPECT_EQ(Paint(color).r, 255);
    // All entries are equal, so the result doesn't depend on which one the pixel picks.
    color.AssignColorMap(TPXArrayOfTRGB(16, TRGB{1, 2, 3}));
    EXPECT_EQ(Paint(color), (TRGB{1, 2, 3}));
}

// The picture must not tremble: what a filter shows at a place doesn't depend on how much of the picture is
// visible, or painted again.
TEST(Painting, FilteredPicturesStayInPlaceWhileScrolling) {
    TPXBitmap squares(60, 60, px24RGB);
    for (int y = 0; y < 60; ++y)
        for (int x = 0; x < 60; ++x)
            squares.Row<TRGB>(y)[x] = x / 5 % 2 != y / 5 % 2 ? White : Black;
    for (const TPXPixelFormat format : {px24RGB, px1g, px8p, pxCMYK, px48RGB})
        for (const bool isTranslucent : {false, true}) {
            TPXBitmap image(squares);
            image.SetPixelFormat(format);
            // Gives a band in the middle its own alpha, so edges between translucent and opaque
            // pixels are filtered and scrolled as well.
            if (isTranslucent)
                image.AlphaFillRect(20, 0, 40, 59, 90);
            for (const TResampleFilter filter :
                 {rfFastLinear, rfLanczos3, rfBilinear, rfWICCubicHQ, rfProjectBW})
                for (const int size : {30, 41, 47, 91, 480}) {
                    SCOPED_TRACE(::testing::Message()
                                 << "format " << format << ", filter " << filter << ", size " << size);
                    TPXBitmap whole(size, size, clRed);
                    image.RenderToTPXBitmap(whole, {0, 0, size, size}, {0, 0, 60, 60}, {.Filter = filter});
                    // The limit keeps the part of 20 pixels inside the whole picture: at size 30
                    // the offsets are 0 and 7, at 480 they run to 35.
                    for (int offset = 0; offset <= std::min(size - 20, 40); offset += 7) {
                        TPXBitmap part(20, 20, clRed);
                        // Smaller than the part and away from its corner, so a filter that starts
                        // its steps at the update rectangle would be found out.
                        const TRect asked{3, 4, 15, 19};
                        // The picture is moved left and up by the offset, so pixel x of the part
                        // is pixel x + offset of the whole.
                        image.RenderToTPXBitmap(part, {-offset, -offset, size, size}, {0, 0, 60, 60},
                                                {.Filter = filter, .UpdRect = &asked});
                        for (int y = asked.Top; y <= asked.Bottom; ++y)
                            for (int x = asked.Left; x <= asked.Right; ++x)
                                ASSERT_EQ(part.Pixels(x, y), whole.Pixels(x + offset, y + offset))
                                    << x << ',' << y << " at " << offset;
                    }
                }
        }
}

TEST(Painting, UsesTheCallersTablesAndSurvivesWrongOnes) {
    TPXBitmap image(10, 10, px24RGB), target(10, 10, px24RGB, clWhite);
    FillWithCoordinates(image);
    // Each entry names the source column or row for one target pixel. Target (0, 3) thus shows
    // column 9 of row 4. The -3 is expected to show column 0, and the 5000 to leave the ground
    // white.
    std::vector<int> columns{9, 8, 7, 6, 5, 4, -3, 2, 1, 5000}, rows(10, 4);
    image.RenderToTPXBitmap(target, {0, 0, 10, 10}, {0, 0, 10, 10}, {.XLUT = columns, .YLUT = rows});
    EXPECT_EQ(target.Pixels(0, 3), (TRGB{9, 4, 7}));
    EXPECT_EQ(target.Pixels(6, 3), (TRGB{0, 4, 7}));
    EXPECT_EQ(target.Pixels(9, 3), White);
}

TEST(Painting, RefusesOtherTargets) {
    TPXBitmap image(2, 2, px24RGB), target(2, 2, px32RGB);
    EXPECT_THROW(image.DrawToTPXBitmap(target, 0, 0), EPXException);
}

TEST(Painting, StretchRectToShowsTheWindowOfMeasuredValues) {
    TPXBitmap image(40, 30, clGray), target(10, 10, px24RGB);
    image.SetPixelFormat(px16g);
    image.SetBlackValue(1000);
    image.SetWhiteValue(2000);
    // The grey of 128 becomes about 128 x 257 = 32896 in 16 bits, far above the white value of
    // 2000, so it must show as 255. Without the window it would stay 128. The whole image and a
    // part of it are both tried.
    for (TPXRectangle part : {TPXRectangle{0, 0, 40, 30}, TPXRectangle{3, 4, 20, 20}}) {
        image.StretchRectTo(target, {0, 0, 10, 10}, part, rfFastLinear);
        EXPECT_EQ(target.Pixels(5, 5).g, 255) << part.width;
    }
}

TEST(Painting, StretchRectToShowsWhatIsAdjusted) {
    for (const TPXPixelFormat format : {px24RGB, px48RGB})
        for (const bool isTranslucent : {false, true}) {
            TPXBitmap image(40, 30, RGB(90, 90, 90)), shown(40, 30, px24RGB), target(10, 10, px24RGB);
            image.SetPixelFormat(format);
            if (isTranslucent)
                image.AlphaFillRect(0, 0, 39, 29, 100);
            image.SetContrast(50);
            // The reference is painted without alpha, because StretchRectTo() is expected to keep
            // colour and alpha apart.
            image.RenderToTPXBitmap(shown, {0, 0, 40, 30}, {0, 0, 40, 30}, {.EnableAlpha = false});
            image.StretchRectTo(target, {0, 0, 10, 10}, {0, 0, 40, 30}, rfTriangle);
            // If the contrast changed nothing, the comparison below would prove nothing.
            EXPECT_NE(shown.Pixels(5, 5).g, 90);
            EXPECT_NEAR(target.Pixels(5, 5).g, shown.Pixels(5, 5).g, 1) << int(format);
            EXPECT_EQ(target.Alpha(5, 5), isTranslucent ? 100 : 255);
        }
}

TEST(Painting, StretchRectToWritesTheAlphaToo) {
    TPXBitmap image(4, 4, px24RGB, clRed), target(6, 6, px24RGB, clWhite);
    // Alpha 255, a transparency of 128 and an opacity of one half make 64. The colour arrives
    // unmixed, and the pixels around the rectangle keep their alpha of 255.
    image.StretchRectTo(target, {1, 1, 4, 4}, {0, 0, 4, 4}, rfNone, 128, 0.5);
    EXPECT_EQ(target.Alpha(1, 1), 64);
    EXPECT_EQ(target.Alpha(0, 0), 255);
    EXPECT_EQ(target.Pixels(4, 4), (TRGB{0, 0, 255}));
}

constexpr TResampleFilter SmoothFilters[] = {rfTriangle, rfLanczos3, rfFastLinear,
                                             rfBilinear, rfBicubic,  rfWICFant};

TEST(Painting, FiltersAndTurnedViewsPaintAFlatImageAsItIs) {
    const struct {
        TPXPixelFormat Format;
        double Unit; // the step of a sample that equals 1 in a byte
    } formats[] = {{px8p, 1},   {px8g, 1},      {px16g, 257},  {px24RGB, 1}, {px32f, 1 / 255.0},
                   {pxCMYK, 1}, {px48RGB, 257}, {pxCIELab, 1}, {px32RGB, 1}};
    for (auto [format, unit] : formats)
        for (bool hasWindow : {false, true}) {
            TPXBitmap image(12, 12, RGB(100, 120, 140));
            image.SetPixelFormat(format);
            if (hasWindow) {
                // The window is given in steps of a byte and scaled to the format: 60 becomes
                // 15420 at a unit of 257.
                image.SetBlackValue(60 * unit);
                image.SetWhiteValue(230 * unit);
            } else {
                image.SetChannelOffset(pxcRed, int(20 * unit));
                image.SetContrast(5);
            }
            // Painted without scaling. In an image of one colour, a filter can only mix equal
            // pixels, so every result must come close to this one.
            const TRGB expected = Paint(image);
            // A square turned by 90 degrees covers the same 12 x 12 pixels, so the same source
            // rectangle serves both views.
            TPXVirtualRotatedBitmap turned(image, 90, clBlack);
            for (const TPXBitmap* shown : {&image, static_cast<TPXBitmap*>(&turned)})
                for (TResampleFilter filter : {rfNone, rfFastLinear, rfLanczos3, rfBicubic, rfWICFant}) {
                    TPXBitmap target(20, 20, px24RGB);
                    shown->RenderToTPXBitmap(target, {0, 0, 20, 20}, {0, 0, 12, 12}, {.Filter = filter});
                    // The middle is far from the edges, where a filter could mix in what lies
                    // outside.
                    const TRGB got = target.Pixels(10, 10);
                    EXPECT_LE(
                        std::max({abs(got.r - expected.r), abs(got.g - expected.g), abs(got.b - expected.b)}),
                        2)
                        << "format " << int(format) << ", window " << hasWindow << ", filter " << int(filter)
                        << ", turned " << (shown != &image);
                }
        }
}

TEST(Painting, AComputedImageIsFilteredLikeItsCopy) {
    TPXBitmap image(300, 300, px24RGB); // large enough for several threads
    FillWithCoordinates(image).AlphaFill(0, 255, gdHorizontal);
    TPXVirtualRotatedBitmap turned(image, 30, clBlue);
    // Alpha is turned by the same angle as the colours, with 0 for the corners that the turned
    // image doesn't cover.
    turned.ReplaceAlphaChannel(std::make_unique<TPXVirtualRotatedBitmap>(*image.AlphaChannel(), 30, 0));
    // The copy holds the same pixels as a plain bitmap, so any difference comes from how the
    // filter reads the computed one.
    const TPXBitmap copy(turned);
    for (TResampleFilter filter : SmoothFilters) {
        TPXBitmap got(450, 450, clWhite), expected(450, 450, clWhite);
        const TPXRectangle whole{0, 0, copy.Width(), copy.Height()};
        turned.RenderToTPXBitmap(got, {0, 0, 450, 450}, whole, {.Filter = filter});
        copy.RenderToTPXBitmap(expected, {0, 0, 450, 450}, whole, {.Filter = filter});
        EXPECT_TRUE(got.Equals(expected)) << int(filter);
    }
}

TEST(Painting, AnEmptyUpdateRectangleDrawsNothing) {
    const TPXBitmap image(10, 10, clRed);
    // Empty because the right edge, 4, lies left of the left edge, 9, although top and bottom are
    // in order.
    const TRect empty{9, 2, 4, 8};
    for (TResampleFilter filter : SmoothFilters) {
        TPXBitmap target(20, 20, clBlack);
        image.RenderToTPXBitmap(target, {0, 0, 20, 20}, {0, 0, 10, 10},
                                {.Filter = filter, .UpdRect = &empty});
        EXPECT_TRUE(target.IsAllBlack());
    }
}

TEST(Painting, AlphaInTheFourthByteSurvivesScaling) {
    TPXBitmap image(8, 8, px32RGB);
    image.Fill(TRGBA{0, 0, 200, 128});
    // Leaves the fourth byte as the only place that holds the 128.
    image.RemoveAlphaChannel();
    for (TResampleFilter filter : {rfNone, rfTriangle, rfFastLinear, rfBicubic, rfProjectBW}) {
        TPXBitmap lower(16, 16, clBlack);
        lower.MergeWithAlpha(image, 0, 0, 16, 16, 255, filter);
        // Red 200 at alpha 128 over black gives 200 x 128 / 255, about 100.
        EXPECT_EQ(lower.Pixels(8, 8), (TRGB{0, 0, 100})) << int(filter);

        TPXBitmap marked(image), smaller;
        marked.SetAlphaLocation(iaRGBA);
        marked.AssignTo(smaller, 4, 4, filter);
        EXPECT_EQ(smaller.Alpha(2, 2), 128) << int(filter);
        marked.AssignImage(TPXBitmap(8, 8, clBlue));
        // The blue picture is opaque, yet the alpha in the fourth byte must outlast the new
        // colours.
        EXPECT_EQ(marked.Alpha(2, 2), 128);
    }

    // A new picture without alpha keeps the alpha that the target had, and its own fourth byte doesn't count.
    TPXBitmap marked(image), opaque(8, 8, px32RGB);
    marked.SetAlphaLocation(iaRGBA);
    // The fourth byte is 0 but isn't declared as alpha here. If it were copied along, the result
    // would be 0 instead of 128.
    opaque.Fill(TRGBA{0, 0, 255, 0});
    opaque.RemoveAlphaChannel();
    marked.AssignImage(opaque);
    EXPECT_EQ(marked.Alpha(2, 2), 128);
}

TEST(Painting, OntoCanvases) {
    TPXBitmap image(2, 2, clRed);
    image.SetAlpha(1, 1, 0);
    const struct {
        std::function<void(TCanvas&)> Draw;
        TPoint Red, Transparent;
        // The colour expected where the image is transparent; clNone leaves that place unchecked.
        TColor Behind;
    } cases[] = {
        {[&](TCanvas& c) { image.RenderToCanvas(c, 2, 2, 4, 4, rfNone, 0, clLime); }, {3, 3}, {5, 5}, clLime},
        {[&](TCanvas& c) { image.DrawToCanvas(c, 2, 2); }, {2, 2}, {3, 3}, clNone},
        {[&](TCanvas& c) {
             image.RenderToCanvasWithAlpha(c, {2, 2, 4, 4}, {0, 0, 2, 2});
         },
         {3, 3},
         {5, 5},
         clBlue},
        {[&](TCanvas& c) { image.DrawToCanvasWithAlpha(c, 2, 2); }, {2, 2}, {3, 3}, clBlue},
    };
    // At twice the size, the transparent pixel (1, 1) covers columns and rows 4 and 5, so (5, 5)
    // shows what is behind. At its own size, it lands on (3, 3).
    for (const auto& c : cases) {
        TPXBitmap target(8, 8, clBlue);
        c.Draw(target.Canvas());
        // One step below 255 is allowed for the rounding of a blend.
        EXPECT_GE(target.Pixels(c.Red.X, c.Red.Y).r, 254);
        // (1, 1) and (6, 6) touch the corners of the largest rectangle, 2 to 5, from outside, so
        // painting one pixel too far would show.
        EXPECT_EQ(target.Pixels(1, 1).ToColor(), clBlue);
        EXPECT_EQ(target.Pixels(6, 6).ToColor(), clBlue);
        if (c.Behind != clNone) {
            EXPECT_EQ(target.Pixels(c.Transparent.X, c.Transparent.Y).ToColor(), c.Behind);
        }
    }
}

}

}
