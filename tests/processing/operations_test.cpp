// Runs every operation of the component on every pixel format, with and without alpha and a selection.
#include "pictures.h"
#include "processing/pxfft.h"
#include "support/fake_view.h"

namespace pixolan {

namespace {

// The order matters: `Check` tests for `Reach >= Selection` to find the operations that must leave
// everything outside the selection alone. A new value that ignores the selection has to stand
// before `Selection`.
enum TReach {
    WholeImage, // ignores the selection
    Selection,  // changes only the selection of a view
    Rectangle,  // the same, and without a view only SelectedRect
};

// `Run` is a plain function pointer, so the lambdas in the table can't capture anything. Their
// arguments have to be literals, temporaries or names from namespace scope such as `Dark` and
// `Stamp()`.
struct TOperationCase {
    const char* Name;
    TReach Reach;
    void (*Run)(TPixolanProc& p);
};

// The bitmap is created at the first call and then shared by all operations and measurements that
// need a second picture. It is const, so no case can alter it for the next one.
const TPXBitmap& Stamp() {
    static const TPXBitmap stamp(5, 4, clTeal);
    return stamp;
}

constexpr TRGB Dark{20, 30, 40}, Light{200, 210, 220};
// The corners form a slanted quadrilateral that still fits into the 13 x 9 picture of `Check`,
// where x ends at 12 and y at 8.
const std::array<TDPoint, 4> Skewed{TDPoint(1, 1), TDPoint(10, 2), TDPoint(11, 8), TDPoint(2, 7)};

// Takes the call as variadic arguments, because the commas between its parameters would otherwise
// split it. The call is used twice: as text for `Name` and, after `p.`, as code.
// `OPERATION(Selection, Blur(2))` gives the name "Blur(2)" and runs `p.Blur(2)`.
#define OPERATION(reach, ...)                                                                                \
    TOperationCase {                                                                                         \
#__VA_ARGS__, reach, [](TPixolanProc & p) { p.__VA_ARGS__; }                                         \
    }

// Every entry runs in three tests and on pictures as small as one pixel, so several arguments are
// deliberately larger than the picture. The tests recognise exceptions by the beginning of the
// name. An operation with random results therefore needs its name in the lists of
// `GiveEveryFormatWhatTheyGiveA24BitCopy` and `SeeNothingOfWhatIsHidden`, or it will fail there.
const TOperationCase Operations[] = {
    // Size, rotation, cropping
    OPERATION(WholeImage, Resample(20, 7, rfLanczos3)),
    OPERATION(WholeImage, Resample(5, 17, rfWICFant)),
    OPERATION(WholeImage, ImageResize(20, 7, pxhCenter, pxvBottom, 100)),
    OPERATION(WholeImage, ImageResizeBorders(1, 2, 3, 4)),
    OPERATION(WholeImage, Rotate(33, pxrFast)),
    OPERATION(WholeImage, RotateAndCrop(7, pxrBicubic)),
    OPERATION(WholeImage, Flip(fdHorizontal)),
    OPERATION(WholeImage, Crop(2, 1, 20, 5)),
    OPERATION(WholeImage, Crop({2, 1, 9, 6}, 20, pxrBilinear)),
    OPERATION(WholeImage, Crop(Skewed)),
    OPERATION(WholeImage, CropShape({1, 1, 10, 7}, pxsEllipse)),
    OPERATION(WholeImage, CropSel()),
    OPERATION(WholeImage, CropSel(true)),
    OPERATION(WholeImage, AutoCrop(100, clBlack)),
    OPERATION(WholeImage, AutoCrop2(6)),
    // Perspective, tiles
    OPERATION(Selection, PerspectiveDraw(Stamp(), {0, 0, 12, 1, 11, 8, 1, 7}, 0, 200, false)),
    OPERATION(Selection, ProjectDraw(Stamp(), {4, 3}, 2.0, 100, {}, 10, 20)),
    OPERATION(WholeImage, MakeTile(2, 3)),
    // Pixel formats
    OPERATION(WholeImage, ConvertTo(16, pxDithering)),
    OPERATION(WholeImage, ConvertTo(px8p, pxptFixedHalftone27, pxdtOrdered4x4)),
    OPERATION(WholeImage, ConvertTo(px8p, pxptMedianCut, pxdtSolid)),
    OPERATION(WholeImage, ConvertToPalette(8, {}, pxThreshold)),
    OPERATION(WholeImage, ConvertTo24Bit()),
    OPERATION(WholeImage, ConvertToBWOrdered()),
    OPERATION(WholeImage, ConvertToBWThreshold(-2)),
    OPERATION(WholeImage, ConvertToBW_FloydSteinberg()),
    OPERATION(WholeImage, ConvertToBWLocalThreshold(3, pxtMean, 2)),
    // Transparency, shadows
    OPERATION(Rectangle, SetTransparentColors(Dark, Light, 9)),
    OPERATION(Selection, RemoveChromaKey(Light, 0.3, 30, 2, 0, true)),
    OPERATION(WholeImage, FeatherAlphaEdges(2)),
    OPERATION(WholeImage, AddSoftShadow(2, 1, 1)),
    OPERATION(WholeImage, AddInnerShadow(2, 1, 1)),
    // Tone
    OPERATION(Rectangle, Contrast(40)),
    OPERATION(Selection, Contrast3(40, 0)),
    OPERATION(Selection, AdjustBrightnessContrastSaturation(20, 20, 20)),
    OPERATION(Rectangle, IntensityRGBAll(10, -20, 30)),
    OPERATION(Selection, Intensity(10, 240, 30, true)),
    OPERATION(Selection, GammaCorrect(2.2, {})),
    OPERATION(Selection, Negative()),
    // Hue and saturation
    OPERATION(Rectangle, HSLvar(30, 10, 10)),
    OPERATION(Rectangle, HSVvar(30, 10, 10)),
    OPERATION(Selection, AdjustSaturation(50)),
    OPERATION(Selection, AdjustTint(60)),
    OPERATION(Selection, Colorize(100, 60, 1.5)),
    OPERATION(Rectangle, ConvertToSepia(20)),
    OPERATION(Rectangle, ConvertToGray()),
    // Levels, white balance, enhancement
    OPERATION(Rectangle, HistEqualize(Dark, Light)),
    OPERATION(Rectangle, HistAutoEqualize()),
    OPERATION(Rectangle, AdjustLevels(20, 90, 220, 10, 250)),
    OPERATION(Rectangle, Threshold(Dark, Light, Light, Dark)),
    OPERATION(Rectangle, Threshold2(30, 200, true, false, true)),
    OPERATION(Selection, Contrast2(-2)),
    OPERATION(Selection, AdjustLumSatHistogram(-3, 0.5)),
    OPERATION(Selection, WhiteBalance_Coef(1.5, 1, 0.5)),
    OPERATION(Selection, WhiteBalance_GrayWorld()),
    OPERATION(Selection, WhiteBalance_WhiteAt(9, 3)),
    OPERATION(Selection, WhiteBalance_AutoWhite()),
    OPERATION(Selection, AdjustGainOffset()),
    OPERATION(Rectangle, AdjustTemperature(3000)),
    OPERATION(Selection, AutoImageEnhance1(1)),
    OPERATION(Selection, AutoImageEnhance1()),
    OPERATION(Selection, AutoImageEnhance2()),
    OPERATION(Selection, AutoImageEnhance2(3, 7, 0, 5000, true)),
    OPERATION(Selection, AutoImageEnhance3()),
    // Channels, colour ranges, colour cubes
    OPERATION(WholeImage, SetFromRGBChannels(Stamp(), Stamp(), Stamp())),
    OPERATION(Selection, DisposeChannels("R0G")),
    OPERATION(Selection, ShiftChannel(2, INT32_MIN, pxcGreen, -1)),
    OPERATION(Rectangle, CastColorRange(Dark, Light, Dark)),
    OPERATION(Rectangle, MatchHSVRange(0, 200, 0, 99, 0, 99, Dark, Light)),
    OPERATION(Rectangle, MapGrayToColor({&Dark, 1})),
    OPERATION(Rectangle, RemoveRedEyes()),
    OPERATION(Rectangle, ApplyCubeLUT(TestData("tone/mixing.cube"))),
    // Effects
    OPERATION(Rectangle, BumpMapping(3, 3, 9, -9, 30, Light)),
    OPERATION(Selection, Lens(4, 3, 40, 9, -3)),
    OPERATION(Selection, Wave(30, 2, 0, false)),
    OPERATION(Selection, Wave(3, 2, 0, true)),
    OPERATION(Rectangle, Swirl(0.6)),
    OPERATION(WholeImage, Swirl(9, 6, 50, 0.6)),
    OPERATION(Selection, RadialStretch(1e300, 0, 0, 1, 0, 1, 0, 1, 0, 0, 0, -2)),
    OPERATION(Selection, RoundImage(4, 30)),
    OPERATION(Selection, Warp({3, 3}, 2, 1, 8)),
    OPERATION(WholeImage, Reflection(0, 200, 80)),
    OPERATION(Selection, PencilSketch(true, 7, 50, 1, 0.5, 2, 0.5, 0.2, 0.5, 0.5, true)),
    OPERATION(WholeImage, Cartoonify(1, 2, 4, 4, 30)),
    OPERATION(WholeImage, Cartoonify(clNavy, true, 1, 2, 4, 4, 30)),
    OPERATION(Rectangle, Pixelize(3, false)),
    OPERATION(Rectangle, Pixelize(1e30, true)),
    OPERATION(Rectangle, Random(0.5, 0.3)),
    // Hidden data, scrambling
    OPERATION(WholeImage, WriteHiddenText("text")),
    OPERATION(WholeImage, ClearHiddenText()),
    OPERATION(WholeImage, Encrypt("phrase", pxeaTEA)),
    OPERATION(WholeImage, Decrypt("phrase")),
    // Filters
    OPERATION(Selection, Blur(2)),
    OPERATION(Rectangle, Sharpen(30, 3)),
    OPERATION(Rectangle, UnsharpMask(2, 1, 0)),
    OPERATION(Selection, AutoSharp(60, 0.035)),
    OPERATION(Selection, MotionBlur(30, 3, 2)),
    OPERATION(Rectangle, RemoveIsolatedPixels(0, 2)),
    OPERATION(Rectangle, RemoveIsolatedPixels(2, 2)),
    OPERATION(Selection, RemoveNoise(2, false)),
    OPERATION(WholeImage, EdgeDetect_Sobel()),
    OPERATION(WholeImage, EdgeDetect_ShenCastan(0.99, 0.9, 7, 0, true)),
    // Painting
    OPERATION(WholeImage, Clear()),
    OPERATION(Selection, ClearSel(true, 9)),
    OPERATION(Rectangle, Fill(Light)),
    OPERATION(Rectangle, Fill(clRed, 0.4)),
    OPERATION(Rectangle, GradientFill(clRed, clWhite, gdVertical)),
    OPERATION(Rectangle, GradientFill(clRed, clWhite, gpgDiagonal)),
    OPERATION(Rectangle, AlphaFill(77)),
    OPERATION(Rectangle, AlphaFill(0, 200, gdHorizontal)),
    OPERATION(Rectangle, Merge(Stamp(), 30)),
    OPERATION(Rectangle, Merge(TPXBitmap(13, 9, clRed), TPXBitmap(13, 9, px8g, 99))),
    OPERATION(Rectangle, PaintMark(1, Dark)),
    OPERATION(Selection, CastColor(0, 0, clRed, 200, 3, true, 50)),
    OPERATION(Selection, CastAlpha(0, 0, 50, 200)),
    OPERATION(WholeImage, TextOut(1, -2, "Text", TFont(), 20, true, true)),
    OPERATION(WholeImage, TextOutEx(0, 0, 12, 8, "Text", TFont(), 0, {}, {.FillColor = clRed})),
    OPERATION(Rectangle, Convolve(std::vector<double>(15, 1), 5, 3, 0.1)),
    OPERATION(Rectangle, ApplyFilterPreset(3)),
    OPERATION(Rectangle, MedianFilter(3, 4, 50, 50, 1, 100, mfMedianFilter)),
    OPERATION(Rectangle, MedianFilter(31, 3, 50, 50, 1, 50, mfEdgeExtract)),
    OPERATION(Rectangle, WallisFilter(2, 2, 50, 50, 50, 10, 50, false)),
    OPERATION(Rectangle, WallisFilter(300, 90, 50, 50, 50, 10, 50, true)),
    OPERATION(Rectangle, Opening(1)),
    OPERATION(Rectangle, Maximum(40)),
    OPERATION(Selection, SymmetricNearestNeighbour(20)),
    OPERATION(WholeImage, Deinterlace(pxdIntelliMerge)),
    OPERATION(Selection, FTClearZone(0, 0, 40, 300, false)),
};

// `InFourthByte` keeps alpha within the pixel and thus goes only with px32RGB. The tests skip it
// for the other formats.
enum TAlpha { Opaque, InChannel, InFourthByte };
// `ByMask` selects through the view of the document, `ByRectangle` through the properties of the
// component with the bitmap attached directly.
enum TSelected { Nothing, ByMask, ByRectangle };

// Fills a picture with noise of the given format. The noise is made in 24 bits and then converted,
// except for px8p, which starts with palette indices so that no colours have to be reduced.
void MakePicture(TPXBitmap& image, TSize size, TPXPixelFormat format, TAlpha alpha, unsigned seed = 5) {
    TPXBitmap noise(size.Width, size.Height, format == px8p ? px8p : px24RGB);
    FillRandomly(noise, seed);
    // The first and third values wrap around at 256: entry 40 becomes {24, 40, 216}. The second
    // value is the index itself, so no two entries are equal.
    for (int i = 0; i < noise.PaletteLength(); ++i)
        noise.SetPalette(i, {uint8_t(i * 7), uint8_t(i), uint8_t(i * 31)});
    // Through 8-bit gray, the finer formats get only levels that a 24-bit copy can hold as well.
    // Otherwise a comparison with such a copy could start with rounding differences.
    if (format == px16g || format == px32f)
        noise.SetPixelFormat(px8g); // px24RGB has the same levels
    noise.SetPixelFormat(format);
    if (alpha != Opaque) {
        FillRandomly(*noise.AlphaChannel(), 6);
        noise.AlphaChannel()->SyncFull();
    }
    // The separate channel is dropped only after the location has been switched, so the fourth
    // byte is the one place where alpha is left.
    if (alpha == InFourthByte) {
        noise.SetAlphaLocation(iaRGBA);
        noise.ReplaceAlphaChannel(nullptr);
    }
    noise.SwitchTo(image);
}

// Makes a picture that is fully transparent on two sides. The seed only affects the colours hidden there.
void MakeLogo(TPXBitmap& image, TPXPixelFormat format, TAlpha alpha, unsigned seed) {
    // `image` gets the default seed and `hidden` the given one, so two logos with different seeds
    // agree wherever they are visible. Both start opaque, as the transparency is made below. With
    // px8p their palettes are equal too, so copied indices keep their colours.
    TPXBitmap hidden;
    MakePicture(image, {40, 30}, format, Opaque);
    MakePicture(hidden, {40, 30}, format, Opaque, seed);
    // These are the left 8 columns and the bottom 9 rows. Of the 40 x 30 pixels, 32 x 21 stay
    // visible, from (8, 0) to (39, 20).
    for (const TRect& side : {TRect{0, 0, 8, 30}, TRect{0, 21, 40, 30}}) {
        hidden.CopyRectTo(image, side.Left, side.Top, side.Left, side.Top, side.Width(), side.Height());
        // Runs after the copy, so that alpha ends up as 0 whatever the copy did to it. The corners
        // are inclusive here, hence the - 1.
        image.AlphaFillRect(side.Left, side.Top, side.Right - 1, side.Bottom - 1, 0);
    }
    if (alpha == InFourthByte)
        image.SetAlphaLocation(iaRGBA);
}

// Returns the format, the palette, the samples and the alpha.
QByteArray Content(const TPXBitmap& image) {
    // The flag is cleared in a copy, so that it can't make two otherwise equal pictures differ and
    // the image under test isn't touched.
    TPXBitmap copy(image);
    copy.SetFull(false);
    return copy.SaveRawToBuffer();
}

// If the operation had to convert the image, the original is converted likewise before they are compared.
bool OutsideIsUnchanged(const TPXBitmap& original, const TPXBitmap& result, const TPXMask& selected) {
    TPXBitmap before(original), after(result);
    // Alpha is moved out of the pixels in both pictures first. It is then compared by `Alpha`
    // alone, wherever the two kept it before.
    before.SetAlphaLocation(iaAlphaChannel);
    after.SetAlphaLocation(iaAlphaChannel);
    before.SetPixelFormat(after.PixelFormat());
    if (!after.IsSize(before.Width(), before.Height()))
        return false;
    // The fourth byte of px32RGB is left out, as it holds no colour. For px1g the division gives 1
    // / 8 = 0 bytes, so `memcmp` finds no difference and the comparison of `Pixels` decides.
    const size_t bytes = after.PixelFormat() == px32RGB ? 3 : size_t(after.BitCount() / 8);
    // The raw samples are compared in addition to `Pixels`, whose 8-bit values could hide a small
    // change in a 16-bit or floating-point sample.
    for (int y = 0; y < after.Height(); ++y)
        for (int x = 0; x < after.Width(); ++x)
            if (!selected.IsPointInside(x, y) &&
                (before.Pixels(x, y) != after.Pixels(x, y) || before.Alpha(x, y) != after.Alpha(x, y) ||
                 std::memcmp(before.GetSegment(y, x, 1), after.GetSegment(y, x, 1), bytes) != 0))
                return false;
    return true;
}

// Runs one operation on a fresh document and checks what holds for all of them: the task has
// ended, pixels outside the selection are as before, and a single undo restores the picture
// exactly. A failed ASSERT leaves only this function, so the caller has to look for fatal failures
// itself.
void Check(const TOperationCase& operation, TSize size, TPXPixelFormat format, TAlpha alpha,
           TSelected selected) {
    TFakeDocument document;
    TPXBitmap& image = document.Layers[0];
    MakePicture(image, size, format, alpha);
    const TPXBitmap original(image);
    auto proc = NewProc(document, 2);
    proc->SetUndoLocation(pxMemory);
    // Right and bottom belong to the box, which thus covers x = 3 to 10 and y = 2 to 6. In the
    // tiny picture it is the one pixel there is.
    const TRect box = size.Width > 1 ? TRect{3, 2, 10, 6} : TRect{0, 0, 0, 0};
    if (selected != Nothing)
        document.Select(box);
    // The holes at a corner and in the middle reveal an operation that changes the whole bounding
    // box instead of following the mask. The value 100 adds a partly selected pixel. A picture of
    // one pixel has no room for these points.
    if (selected == ByMask && size.Width > 1) {
        document.Mask.SetPixel(3, 2, 0);
        document.Mask.SetPixel(6, 4, 0);
        document.Mask.SetPixel(7, 4, 100);
    } else if (selected == ByRectangle) {
        proc->SetAttachedPXBitmap(&image);
        proc->SetSelected(true);
        // `SelectedRect` excludes its right and bottom edges, unlike the box, so it becomes {3, 2,
        // 11, 7}.
        proc->SetSelectedRect({box.Left, box.Top, box.Right + 1, box.Bottom + 1});
    }

    operation.Run(*proc);

    ASSERT_EQ(proc->ProgressTask(), pxtUnknown);
    // `document.Mask` is right for `ByRectangle` too, because the same box was selected in the
    // document before. Operations on the whole image are left out, as they may even change its
    // size.
    if (operation.Reach >= Selection && selected != Nothing) {
        ASSERT_TRUE(OutsideIsUnchanged(original, image, document.Mask));
    }
    // An operation made of several steps must still leave one entry at most. Having none is
    // accepted, but then the undo below can't hide a change, and the comparison fails if there was
    // one.
    ASSERT_LE(proc->UndoCount(), 1);
    if (size.Width == 1)
        return; // a blank view has a single pixel, of which no snapshot is taken
    proc->Undo();
    // Compares the stored form, so an operation that converted the picture must also get its old
    // format and palette back.
    ASSERT_TRUE(Content(image) == Content(original));
}

// ---- Measuring ----

QString Text(double value) {
    // Six significant digits absorb tiny differences in floating-point sums: 0.12345678 becomes
    // "0.123457". The space at the end keeps consecutive numbers apart when the other overloads
    // join them.
    return QString::number(value, 'g', 6) + u' ';
}

QString Text(const TRect& rect) {
    return Text(rect.Left) + Text(rect.Top) + Text(rect.Right) + Text(rect.Bottom);
}

// Joins the texts of the elements in order. An empty list gives an empty text.
template <typename T>
QString Text(const std::vector<T>& values) {
    QString text;
    for (const T& value : values)
        text += Text(value);
    return text;
}

// The hash stands for the whole picture, which keeps the messages short. The pointer must not be
// null.
QString Text(const std::unique_ptr<TPXBitmap>& image) {
    return QString::fromLatin1(image->GetHash().toHex());
}

// Brings histograms of different lengths to 256 levels, so that those of different formats can be
// compared. With 65536 entries, entry 300 is counted at level 300 * 256 / 65536 = 1; with 256
// entries each keeps its place. Red, blue and gray follow one another in one list of 768 counts.
// An empty histogram gives zeros, as the loop with the division never runs.
QString Text(const TPXHistogram& histogram) {
    std::vector<double> counts(3 * 256);
    for (size_t i = 0; i < histogram.size(); ++i) {
        const size_t level = i * 256 / histogram.size();
        counts[level] += histogram[i].R;
        counts[256 + level] += histogram[i].B;
        counts[512 + level] += histogram[i].Gray;
    }
    return Text(counts);
}

struct TMeasurement {
    const char* Name;
    QString (*Run)(TPixolanProc& p);
};

// Unlike `OPERATION`, this takes a whole expression that names `p` itself, so a result can be
// processed further, as with `.ToColor()`. The overload of `Text` follows from the type of the
// result. The names consequently begin with "p.".
#define MEASURE(...)                                                                                         \
    TMeasurement {                                                                                           \
#__VA_ARGS__, [](TPixolanProc & p) { return Text(__VA_ARGS__); }                                     \
    }

// Each entry runs on pictures with hidden colours, and in every format against a 24-bit copy. It
// must neither change the picture nor return anything random. A result of a new type needs an
// overload of `Text`.
const TMeasurement Measurements[] = {
    MEASURE(p.CalcAverageRGB(0).ToColor()),
    MEASURE(p.CalcAverageRGB(20).ToColor()),
    MEASURE(p.CalcAverageRGB(-9).ToColor()),
    MEASURE(p.CalcStdDev()),
    MEASURE(p.GetHistogram({hkRed, hkBlue, hkGray})),
    MEASURE(p.CalcImageNumColors()),
    MEASURE(p.CalcImageTransparency(100)),
    MEASURE(p.CalcDensityHistogram(100, 100).Rows),
    MEASURE(p.GetDominantColor().Color),
    MEASURE(p.GetDominantColors(3, 250, 5)),
    MEASURE(p.CompareWith(Stamp(), {})),
    MEASURE(p.CompareHistogramWith(Stamp(), pxcmpHamming, false)),
    MEASURE(p.SkewDetection(0, 180, 1, true)),
    MEASURE(p.SkewDetectionFine(1, 0.5, 2, true)),
    MEASURE(p.CalcOrientation()),
    MEASURE(p.SeparateObjects(4, true, 2)),
    MEASURE(p.SeparateObjects(4, true, Dark, Light, 2)),
    MEASURE(p.AutoCrop(100, clNone, false)),
    MEASURE(p.AutoCrop2(6, false)),
    MEASURE(p.GuessChromaKeyColor().ToColor()),
    MEASURE(p.MatchHSVRange(0, 200, 0, 99, 0, 99, {}, {})),
    MEASURE(p.GetRGBChannel(pxcGreen)),
    MEASURE(p.GetHSVChannel(0)),
    MEASURE(p.GetCMYKChannels(3)),
    MEASURE(p.FTCreateImage(pxitGrayscale, 20, -1)->ComplexWidth()),
    MEASURE(p.TextOut({1, 1, 9, 9}, "Text", TFont(), 0, true)),
    MEASURE(p.GetHiddenDataSpace()),
    MEASURE(p.ReadHiddenText().size()),
    MEASURE([&] {
        // The function fills an array and returns a number. Both are needed as one value for
        // `Text`, so the first colour is added to the number.
        std::array<TRGB, 4> palette;
        return p.CalcImagePalette(palette) + palette[0].ToColor();
    }()),
};

}

TEST(Operations, KeepToTheSelectionAndAreUndoneInEveryFormat) {
    // The lambda confines the `return` of a failed ASSERT to one operation. The first failure ends
    // the remaining combinations of that operation, and the loop goes on with the next.
    for (const TOperationCase& operation : Operations)
        [&] {
            // Counts through the enumeration, so formats that are added between px1g and px32RGB
            // are tested without further changes.
            for (int format = px1g; format <= px32RGB; ++format)
                for (TAlpha alpha : {Opaque, InChannel, InFourthByte})
                    for (TSelected selected : {Nothing, ByMask, ByRectangle})
                        for (TSize size : {TSize{13, 9}, TSize{1, 1}}) {
                            // Only operations with the reach `Rectangle` obey `SelectedRect`
                            // without a view. An operation on the whole image thus runs 2 x 2 x 2
                            // = 8 times per format, and 12 times with px32RGB, which has the third
                            // kind of alpha.
                            if ((alpha == InFourthByte && format != px32RGB) ||
                                (selected == ByRectangle && operation.Reach != Rectangle))
                                continue;
                            ASSERT_NO_FATAL_FAILURE(
                                Check(operation, size, TPXPixelFormat(format), alpha, selected))
                                << operation.Name << ": format " << int(format) << ", alpha " << alpha
                                << ", selection " << selected << ", width " << size.Width;
                        }
        }();
}

// The effect of an operation must not depend on how the pixels are stored. CMYK and Lab aren't tested, as
// they can't hold the colours of this noise. Nor are turning and scaling with a palette, as they need colours
// that it doesn't have.
TEST(Operations, GiveEveryFormatWhatTheyGiveA24BitCopy) {
    for (const TOperationCase& operation : Operations) {
        const std::string name = operation.Name;
        const bool isWhole = operation.Reach == WholeImage;
        if (name.starts_with("Random") || name.starts_with("PencilSketch") || name.starts_with("Encrypt") ||
            name.starts_with("Decrypt"))
            continue; // the result is random or noise
        for (TPXPixelFormat format : {px8p, px8g, px16g, px32f, px48RGB, px32RGB})
            for (TAlpha alpha : {Opaque, InChannel, InFourthByte}) {
                if ((isWhole && format == px8p) || (alpha == InFourthByte && format != px32RGB))
                    continue;
                TFakeDocument document, colors;
                TPXBitmap& image = document.Layers[0];
                TPXBitmap& expected = colors.Layers[0];
                // Operations on the whole image get a larger picture and a selection, which
                // `CropSel` needs and the others are expected to ignore. The rest run on the small
                // picture without a selection.
                MakePicture(image, isWhole ? TSize{40, 30} : TSize{13, 9}, format, alpha);
                expected.Assign(image);
                // Alpha has to leave the fourth byte before the conversion, as a 24-bit pixel has
                // no room for it.
                expected.SetAlphaLocation(iaAlphaChannel);
                expected.SetPixelFormat(px24RGB);
                if (isWhole) {
                    document.Select({5, 3, 30, 21});
                    colors.Select({5, 3, 30, 21});
                }
                operation.Run(*NewProc(document, 1));
                operation.Run(*NewProc(colors, 1));
                // Has to be read before the loop, which converts `image` itself. It is the format
                // after the operation: if that made a one-bit picture, the 24-bit result is
                // reduced to one bit as well.
                const TPXPixelFormat stored = image.PixelFormat();
                for (TPXBitmap* result : {&image, &expected}) {
                    result->SetAlphaLocation(iaAlphaChannel);
                    result->SetPixelFormat(px24RGB);
                    // Comes after the conversion to 24 bits, so that both pictures get the same
                    // black in the same format.
                    result->SetColorFromAlpha(0, 0, clBlack); // colours of transparent pixels don't count
                    if (stored != px8p)                       // rounds both pictures like the stored format
                        result->SetPixelFormat(stored);
                }
                SCOPED_TRACE(testing::Message() << name << ": format " << int(format) << ", alpha " << alpha);
                // Each of these few pixels fills several levels, and with 16 bits their order is known more
                // exactly.
                const bool isFiner = format == px48RGB && name == "HistAutoEqualize()";
                // The small picture has 13 x 9 = 117 pixels. Equalized over 256 levels, each is
                // worth a little more than two, so swapping a few neighbours in the order already
                // exceeds the usual tolerance of 2.
                EXPECT_LE(LargestDifference(image, expected), isFiner ? 8 : 2);
                EXPECT_LE(LargestDifference(*image.AlphaChannel(), *expected.AlphaChannel()), 2);
            }
    }
}

// Runs each operation on two logos that differ only where alpha is 0. If the results differ
// visibly, the operation let hidden colours flow into visible pixels or into its statistics.
TEST(Operations, SeeNothingOfWhatIsHidden) {
    for (const TOperationCase& operation : Operations) {
        const std::string name = operation.Name;
        // Compares the beginning of the call as it is written in the table. "AlphaFill" therefore
        // covers both of its entries, while "CropSel(true)" leaves `CropSel()` in the test.
        const auto isOneOf = [&](std::initializer_list<const char*> beginnings) {
            return std::any_of(beginnings.begin(), beginnings.end(),
                               [&](const char* beginning) { return name.starts_with(beginning); });
        };
        if (isOneOf({"Random", "PencilSketch", "Encrypt",
                     "Decrypt"}) || // random results
                                    // These operations reveal hidden colours.
            isOneOf({"AlphaFill", "CastAlpha", "CropSel(true)", "SetTransparentColors"}))
            continue;
        for (TPXPixelFormat format : {px1g, px8p, px8g, px24RGB, px48RGB, px32RGB}) {
            std::array<TFakeDocument, 2> documents;
            for (unsigned i : {0u, 1u}) {
                TPXBitmap& image = documents[i].Layers[0];
                // The seeds are 7 and 8, and both differ from the default seed 5 of the visible
                // part.
                MakeLogo(image, format, format == px32RGB ? InFourthByte : InChannel, i + 7);
                operation.Run(*NewProc(documents[i], 1));
                image.SetAlphaLocation(iaAlphaChannel);
                image.SetPixelFormat(px24RGB);
                // Pixels that are still transparent may keep their different colours, so they are
                // painted black before the comparison.
                image.SetColorFromAlpha(0, 0, clBlack);
            }
            TPXBitmap &first = documents[0].Layers[0], &second = documents[1].Layers[0];
            SCOPED_TRACE(testing::Message() << name << ": format " << int(format));
            EXPECT_LE(LargestDifference(first, second), 1);
            EXPECT_LE(LargestDifference(*first.AlphaChannel(), *second.AlphaChannel()), 1);
        }
    }
}

// Two logos with different hidden colours must give the same text. There is no tolerance here
// apart from the six digits that `Text` keeps.
TEST(Measuring, CountsWhatIsSeen) {
    for (const TMeasurement& measurement : Measurements)
        for (TPXPixelFormat format : {px1g, px8p, px24RGB, px32RGB}) {
            // The prefix doesn't match `p.CompareHistogramWith`, which is tested like the others.
            if (std::string(measurement.Name).starts_with("p.CompareWith"))
                continue; // is told to ignore alpha
            TFakeDocument first, second;
            MakeLogo(first.Layers[0], format, format == px32RGB ? InFourthByte : InChannel, 7);
            MakeLogo(second.Layers[0], format, format == px32RGB ? InFourthByte : InChannel, 8);
            EXPECT_EQ(measurement.Run(*NewProc(first, 2)).toStdString(),
                      measurement.Run(*NewProc(second, 2)).toStdString())
                << measurement.Name << ": format " << int(format);
        }
}

TEST(Measuring, ChangesNothingAndReadsEveryFormatAsColours) {
    for (const TMeasurement& measurement : Measurements)
        for (int format = px1g; format <= px32RGB; ++format)
            for (TAlpha alpha : {Opaque, InChannel, InFourthByte})
                for (bool selected : {false, true}) {
                    if (alpha == InFourthByte && format != px32RGB)
                        continue;
                    SCOPED_TRACE(testing::Message() << measurement.Name << ": format " << format << ", alpha "
                                                    << alpha << ", selected " << selected);
                    TFakeDocument document, colors;
                    MakePicture(document.Layers[0], {40, 30}, TPXPixelFormat(format), alpha);
                    const TPXBitmap original(document.Layers[0]);
                    colors.Layers[0].Assign(original);
                    colors.Layers[0].SetPixelFormat(px24RGB);
                    if (selected) {
                        document.Select({5, 3, 30, 21});
                        colors.Select({5, 3, 30, 21});
                    }
                    // Kept in a variable, unlike the other components here, because its undo count
                    // is read after the measurement.
                    const auto proc = NewProc(document, 2);

                    const QString found = measurement.Run(*proc);

                    // The copy gets a component and a document of its own, so nothing the first
                    // measurement left behind can influence the second.
                    EXPECT_EQ(found.toStdString(), measurement.Run(*NewProc(colors, 2)).toStdString());
                    EXPECT_TRUE(Content(document.Layers[0]) == Content(original));
                    // An unchanged picture isn't enough: a measurement must not take a snapshot or
                    // register as an edit of the document either.
                    EXPECT_EQ(proc->UndoCount(), 0);
                    EXPECT_EQ(document.Edits, 0);
                }
}

}
