// Tests levels, white balance, channels, colour cubes and automatic enhancement.
#include <QTemporaryFile>

#include "foundation/colors/color_spaces.h"
#include "pictures.h"
#include "processing/pixolanproc.h"
#include "processing/tone/color_cubes.h"
#include "processing/tone/levels.h"

namespace pixolan {

namespace {

using TColors = std::vector<TRGB>;
using TChange = std::function<void(TPixolanProc&)>;

// Takes red, green and blue in that order, whereas a braced TRGB begins with blue. Coloured values
// in these tests therefore go through Rgb.
constexpr auto Rgb = CreateTRGB;
constexpr TRGB Grey(uint8_t level) {
    return {level, level, level};
}

// The colours become one row from left to right, so the x in a call such as
// WhiteBalance_WhiteAt(1, 0) is an index into the list.
void MakeRow(TPXBitmap& image, const TColors& colors) {
    image.Allocate(int(colors.size()), 1, px24RGB);
    std::copy(colors.begin(), colors.end(), image.Row<TRGB>(0));
}

TColors ColorsOf(const TPXBitmap& image) {
    TColors colors;
    for (int x = 0; x < image.Width(); ++x)
        colors.push_back(image.Pixels(x, 0));
    return colors;
}

// The processor works on the caller's bitmap through a pointer, so the result remains in image
// after the processor is gone. The bitmap must be attached before the change runs.
void Apply(TPXBitmap& image, const TChange& change) {
    TPixolanProc proc;
    proc.SetAttachedPXBitmap(&image);
    change(proc);
}

TPX3DLutArray LoadCube(const QByteArray& text) {
    // The file gets its name only when it is opened and is deleted together with this object, so
    // it has to be read before the function returns. Without the flush, the loader, which opens it
    // by name, could find it empty.
    QTemporaryFile file;
    file.open();
    file.write(text);
    file.flush();
    return LoadCubeFile(file.fileName());
}

// This cube exchanges red and blue.
const QByteArray ExchangingCube = "0 0 0\n0 0 1\n0 1 0\n0 1 1\n1 0 0\n1 0 1\n1 1 0\n1 1 1";

}

// Makes two initializers from one call: its text, which names the case in a failure, and a
// function that runs it on a processor. The variadic form lets commas inside the arguments
// through.
#define CALL(...) #__VA_ARGS__, [](TPixolanProc & p) { p.__VA_ARGS__; }

TEST(Colors, PixelsWorkedOutByHand) {
    // Static because the functions made by CALL capture nothing and could not use an ordinary
    // local array.
    static const TRGB Two[] = {Rgb(1, 2, 3), Rgb(4, 5, 6)};
    // Some results traced: AdjustLevels(20, 128, 220, 50, 150) maps 120 to 50 + 100 * 100 / 200 =
    // 100, and 240 to 160, which is past the upper output level. The gray world case has channel
    // means of 200, 100 and 50, hence factors of 1, 2 and 4, and 150 * 2 stops at 255.
    // AdjustGainOffset stretches blue from 10..61 to 0..255, so 20 gives 10 * 255 / 51 = 50, while
    // the constant red of 7 stays.
    const struct {
        const char* Name;
        // DisposeChannels reads its characters for blue, green and red in turn: with "rgb" blue
        // receives red and red receives blue, and "0?" clears blue and leaves the other two.
        TChange Change;
        // CastColorRange with a tolerance of 5 around level 5 takes 10 but not 11. Two mapped
        // colours divide the grey levels between 127 and 128. The cube without interpolation
        // divides there too, as its nearest entry is 0 for 127 and 1 for 128.
        TColors Before, After;
    } cases[] = {
        {CALL(HistEqualize(Grey(50), Grey(200))), {Grey(50), Grey(200)}, {Grey(0), Grey(238)}},
        {CALL(AdjustLevels(20, 128, 220, 50, 150)), {Rgb(20, 120, 240)}, {Rgb(50, 100, 160)}},
        {CALL(AdjustLevels(0, 64, 255, 0, 255)), {Grey(64)}, {Grey(198)}},
        {CALL(AdjustLevels(0, 191, 255, 0, 255)), {Grey(128)}, {Grey(65)}},
        {CALL(AdjustLevels(10, 128, 10, 0, 255)), {Grey(77)}, {Grey(77)}},
        {CALL(Threshold(Grey(50), Grey(200), Rgb(1, 2, 3), Rgb(4, 5, 6))),
         {Rgb(50, 200, 201)},
         {Rgb(1, 200, 6)}},
        {CALL(Threshold(51, 170, true, false, true)), {Rgb(0, 100, 100)}, {Rgb(51, 100, 87)}},
        {CALL(Threshold2(0, 255, true, true, true)), {Rgb(0, 100, 255)}, {Rgb(0, 100, 255)}},
        {CALL(Contrast2(1)), {Grey(100), Grey(101)}, {Grey(127), Grey(255)}},
        {CALL(Contrast2(0)), {Grey(0), Grey(100), Grey(255)}, {Grey(0), Grey(100), Grey(255)}},
        {CALL(Contrast2(-0.5)),
         {Grey(9), Grey(90), Grey(90), Grey(90), Grey(90)},
         {Grey(170), Grey(255), Grey(255), Grey(255), Grey(255)}},
        {CALL(AdjustLumSatHistogram(1, 400)),
         {Rgb(80, 60, 60), Rgb(90, 9, 9), Rgb(90, 9, 9)},
         {Grey(0), Rgb(255, 0, 0), Rgb(255, 0, 0)}},
        {CALL(WhiteBalance_Coef(2, 1, 0.5)),
         {Rgb(100, 100, 101), Grey(200)},
         {Rgb(200, 100, 50), Rgb(255, 200, 100)}},
        {CALL(WhiteBalance_GrayWorld()),
         {Rgb(200, 50, 30), Rgb(200, 150, 70)},
         {Rgb(200, 100, 120), Rgb(200, 255, 255)}},
        {CALL(WhiteBalance_WhiteAt(1, 0)),
         {Rgb(200, 30, 2), Rgb(100, 90, 0)},
         {Rgb(255, 30, 4), Rgb(200, 90, 0)}},
        {CALL(WhiteBalance_WhiteAt(2, 0)), {Grey(9), Grey(1)}, {Grey(9), Grey(1)}},
        // The second colour is too dark to count. The third has the hue of the sky.
        {CALL(WhiteBalance_AutoWhite()),
         {Rgb(204, 200, 190), Grey(100), Rgb(200, 210, 220)},
         {Grey(255), Rgb(125, 127, 134), Rgb(250, 255, 255)}},
        {CALL(AdjustGainOffset()),
         {Rgb(7, 0, 10), Rgb(7, 1, 20), Rgb(7, 2, 61)},
         {Rgb(7, 0, 0), Rgb(7, 127, 50), Rgb(7, 255, 255)}},
        {CALL(AdjustTemperature(2799)), {Grey(255), Grey(100)}, {Rgb(255, 169, 87), Rgb(100, 66, 34)}},
        {CALL(AdjustTemperature(50000)), {Grey(255)}, {Rgb(155, 188, 255)}},
        {CALL(DisposeChannels("rgb")), {Rgb(1, 2, 3)}, {Rgb(3, 2, 1)}},
        {CALL(DisposeChannels("0?")), {Rgb(1, 2, 3)}, {Rgb(1, 2, 0)}},
        {CALL(ShiftChannel(1, 0, pxcRed, -1)),
         {Grey(1), Grey(2), Grey(3)},
         {Grey(1), Rgb(1, 2, 2), Rgb(2, 3, 3)}},
        {CALL(ShiftChannel(-1, 0, pxcBlue, 9)), {Grey(1), Grey(2)}, {Rgb(1, 1, 2), Rgb(2, 2, 9)}},
        {CALL(CastColorRange(Grey(5), Grey(99), 5)),
         {Rgb(0, 10, 5), Rgb(0, 11, 5)},
         {Grey(99), Rgb(0, 11, 5)}},
        {CALL(MatchHSVRange(100, 140, 50, 99, 0, 99, Grey(1), Grey(2))),
         {Rgb(0, 200, 0), Rgb(190, 200, 190)},
         {Grey(1), Grey(2)}},
        {CALL(MapGrayToColor(Two)), {Grey(127), Grey(128)}, {Two[0], Two[1]}},
        {CALL(RemoveRedEyes()),
         {Grey(100), Rgb(200, 40, 40), Rgb(160, 80, 80)},
         {Grey(100), Rgb(0, 30, 20), Rgb(96, 72, 64)}},
        {CALL(ApplyCubeLUT(LoadCube("LUT_3D_SIZE 2\n" + ExchangingCube))),
         {Rgb(10, 128, 200)},
         {Rgb(200, 128, 10)}},
        {CALL(ApplyCubeLUT(LoadCube("LUT_3D_SIZE 2\n" + ExchangingCube), false)),
         {Rgb(127, 128, 200)},
         {Rgb(255, 255, 0)}},
        // A red drawing on white keeps its red.
        {CALL(AutoImageEnhance1()), {Rgb(255, 9, 9), Grey(255)}, {Rgb(255, 0, 0), Grey(255)}},
        {CALL(AutoImageEnhance2()), {Grey(90), Grey(90)}, {Grey(90), Grey(90)}},
        {CALL(AutoImageEnhance3()), {Grey(0), Grey(0)}, {Grey(0), Grey(0)}},
    };
    for (const auto& c : cases) {
        TPXBitmap image;
        MakeRow(image, c.Before);
        Apply(image, c.Change);
        EXPECT_EQ(ColorsOf(image), c.After) << c.Name;
    }
}

TEST(Colors, PicturesEqualTheirReferences) {
    const struct {
        const char* Name;
        TChange Change;
        QString Source, Reference;
        // The largest difference allowed: 0 demands the exact picture, 1 leaves room for rounding.
        int Tolerance;
    } cases[] = {
        {CALL(HistAutoEqualize()), "small", "auto_equalized", 0},
        {CALL(ApplyCubeLUT(TestData("tone/mixing.cube"))), "small", "mixed", 1},
        {CALL(AutoImageEnhance1(15, 20, 40, 2)), "small", "colors_equalized", 0},
        {CALL(AutoImageEnhance2()), "wide", "retinex", 1},
        {CALL(AutoImageEnhance2(4, 1, 2, 40, true)), "wide", "retinex_luma", 1},
        {CALL(AutoImageEnhance3(0.35, 100)), "wide", "adapted", 0},
    };
    for (const auto& c : cases) {
        TPXBitmap image, reference;
        LoadPicture("../tone/" + c.Source + ".png", image);
        LoadPicture("../tone/" + c.Reference + ".png", reference);
        Apply(image, c.Change);
        EXPECT_LE(LargestDifference(image, reference), c.Tolerance) << c.Name;
    }
}

// If the reduced copy had the requested width, each of its 600,000 pixels would be compared with all others.
TEST(Colors, ATallImageIsEnhancedInTimeAndDownToItsEnd) {
    for (TSize size : {TSize{10, 60000}, TSize{1, 600000}}) {
        TPXBitmap image(size.Width, size.Height, RGB(100, 100, 100));
        image.FillRect(0, size.Height - 1000, size.Width - 1, size.Height - 1, RGB(140, 140, 140));
        Apply(image, [](TPixolanProc& p) { p.AutoImageEnhance1(10); });
        // The samples lie 100 rows above and below the start of the lighter band, which fills the
        // last 1000 rows. Levels 100 and 140 must move apart, even this close to the end.
        EXPECT_LT(image.Pixels(0, size.Height - 1100).g, 100);
        EXPECT_GT(image.Pixels(0, size.Height - 900).g, 200);
    }
}

TEST(Colors, ChannelsComeApartAndTogetherAgain) {
    const TColors colors{Rgb(255, 0, 51), Rgb(0, 255, 0), Grey(255), Grey(0)};
    TPXBitmap image, red, green, blue;
    MakeRow(image, colors);
    Apply(image, [&](TPixolanProc& p) {
        double percentage;
        // Blue adds up to 51 + 0 + 255 + 0 = 306 of a possible 1020, hence 30 percent.
        EXPECT_EQ(ColorsOf(*p.GetRGBChannel(pxcBlue, &percentage)),
                  (TColors{Grey(51), Grey(0), Grey(255), Grey(0)}));
        EXPECT_DOUBLE_EQ(percentage, 30);
        // Green has a hue of 120 degrees, which becomes 120 * 255 / 360 = 85.
        EXPECT_EQ(p.GetHSVChannel(5)->Pixels(1, 0), Grey(85));
        EXPECT_EQ(p.GetHSVChannel(1)->Pixels(2, 0), Grey(0));
        EXPECT_EQ(p.GetCMYKChannels(3)->Pixels(2, 0), Grey(255));
        // White and black are the two pixels without saturation. The call must only count, because
        // the channels fetched next have to give back the original colours.
        EXPECT_EQ(p.MatchHSVRange(0, 359, 0, 0, 0, 99, {}, {}), 2);

        p.GetRGBChannelAll(red, green, blue);
        // The old size, format and pixels are gone after this, so SetFromRGBChannels has to
        // restore all of them from the three channels.
        image.Allocate(9, 9, px8g);
        p.SetFromRGBChannels(red, green, blue);
    });
    EXPECT_EQ(ColorsOf(image), colors);
}

TEST(Colors, WhatIsRefusedLeavesNoUndoEntry) {
    const struct {
        const char* Name;
        TChange Change;
        QString Error;
    } cases[] = {
        {CALL(WhiteBalance_WhiteAt(-1, 0)), ""},
        {CALL(MapGrayToColor({})), ""},
        {CALL(MatchHSVRange(0, 359, 0, 99, 0, 99, {}, {})), ""},
        {CALL(AutoImageEnhance1(0)), ""},
        {CALL(AutoImageEnhance2(3, 0, 1.8, 2)), ""},
        {CALL(AutoImageEnhance3(0)), "Invalid Gamma value"},
        {CALL(SetFromRGBChannels(TPXBitmap(2, 2, px24RGB), TPXBitmap(2, 2, px8g), TPXBitmap(2, 2, px24RGB))),
         "Bitmaps are not 24bit"},
        {CALL(SetFromRGBChannels(TPXBitmap(2, 2, px24RGB), TPXBitmap(2, 2, px24RGB),
                                 TPXBitmap(2, 3, px24RGB))),
         "Bitmaps are not same size"},
    };
    for (const auto& c : cases) {
        TPXBitmap image(4, 4, clTeal);
        Apply(image, [&](TPixolanProc& p) {
            // Must come before the change, since the count says something only while entries are
            // recorded automatically.
            p.SetAutoUndo(true);
            // The error is caught inside the change, while the processor still exists and its undo
            // count can be read.
            EXPECT_EQ(ErrorOf([&] { c.Change(p); }), c.Error) << c.Name;
            EXPECT_EQ(p.UndoCount(), 0) << c.Name;
        });
    }
}

TEST(Colors, CubeFilesAreReadOrRefusedWithTheirReason) {
    const QByteArray size = "LUT_3D_SIZE 2\n";
    // The accepted files have a byte order mark, bare carriage returns, doubled spaces, or 600
    // bytes of comments that mention the 1D keyword without meaning it. Cutting 6 characters
    // removes the last entry and leaves 7 of the 8 needed. The size 2000000000 has to be refused
    // before it is cubed, as the product exceeds 64 bits. The number 1e999 is too large for a
    // double and is refused like nan.
    const std::pair<QByteArray, QString> cases[] = {
        {"\xEF\xBB\xBF" + size + "DOMAIN_MIN 0.000 0.000 0.000\rDOMAIN_MAX 1 1 1\r" + ExchangingCube, ""},
        {QByteArray("# not a LUT_1D_SIZE\n").repeated(30) + size +
             QByteArray(ExchangingCube).replace(" ", "  "),
         ""},
        {"LUT_1D_SIZE 2\n0 0 0\n1 1 1\n", "1D Cube files are unsupported!"},
        {size + "DOMAIN_MAX 2 2 2\n" + ExchangingCube, "Variable range Cube files are unsupported!"},
        {ExchangingCube, "Invalid Cube File"},
        {size + ExchangingCube.chopped(6), "Invalid Cube File"},
        {"LUT_3D_SIZE 1\n" + ExchangingCube, "Invalid Cube File"},
        {"LUT_3D_SIZE 256\n" + ExchangingCube, "Invalid Cube File"},
        {"LUT_3D_SIZE 2000000000\n" + ExchangingCube, "Invalid Cube File"},
        {size + "0 nan 0\n" + ExchangingCube, "Not a float"},
        {size + "0 1e999 0\n" + ExchangingCube, "Not a float"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ErrorOf([&] { LoadCube(c.first); }), c.second) << c.first.toStdString();
}

TEST(Colors, AReferenceLendsItsHistogramWithoutItsBlackBorder) {
    TPXBitmap reference(8, 8, clBlack);
    // The target is twice as wide as high, so the middle 8 x 4 part of the reference counts, rows
    // 2 to 5. Without its black border 6 x 2 pixels remain, half of each colour. The darker half
    // of the target takes the darker colour, the lighter half the other.
    reference.FillRect(1, 3, 3, 4, RGB(200, 60, 30));
    reference.FillRect(4, 3, 6, 4, RGB(240, 90, 50));
    reference.FillRect(0, 0, 7, 0, clWhite); // above the part with the target's proportions
    for (TPXPixelFormat format : {px24RGB, px48RGB}) {
        TPXBitmap target(4, 2, format, RGB(10, 10, 10));
        target.FillRect(2, 0, 3, 1, RGB(20, 20, 20));
        MatchHistogramToReference(reference, target);
        EXPECT_EQ(target.Pixels(0, 0), Rgb(200, 60, 30));
        EXPECT_EQ(target.Pixels(3, 0), Rgb(240, 90, 50));
        // An entirely black reference has nothing left inside its border, so the target must keep
        // its colours.
        MatchHistogramToReference(TPXBitmap(8, 4, clBlack), target);
        EXPECT_EQ(target.Pixels(0, 0), Rgb(200, 60, 30));
    }
}

}
