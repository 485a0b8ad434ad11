/*
 * Builds the table that describes the image effects: for each operation a caption, its parameters
 * with ranges and defaults, and the function that applies it. Small builders turn a pointer to a
 * field into a parameter whose closures copy, reset, read and write that field, so code that walks
 * the table, such as the streaming, needs to know no single field. An apply function gets the
 * effect and a target, which holds the bitmap, its processor and, for previews, the scale and the
 * size of the real picture. Parameters are stored by position without names, so new ones belong at
 * the end of their row.
 */
#include "effects/effect_table.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/fitting.h"
#include "foundation/storage/stored_text.h"
#include "processing/effects/pencil_sketch.h"
#include "processing/effects/stylizing.h"
#include "processing/pixolanproc.h"
#include "processing/pxfft.h"
#include "processing/resample/resampling.h"
#include "processing/tone/tone_curves.h"

namespace pixolan {

namespace {

using E = TPXImageEffect;
using enum TParameterKind;

// ---- The stored form of parameters that aren't numbers ----

void WriteField(TStream& stream, const QString& text) {
    StreamWriteString(stream, text);
}

void ReadField(TStream& stream, QString& text) {
    text = StreamReadString(stream);
}

// The filter is stored as one value, factors and divisor together, so the reader has to ask for
// the same type.
void WriteField(TStream& stream, const TGraphFilter& filter) {
    stream.WriteValue(filter);
}

void ReadField(TStream& stream, TGraphFilter& filter) {
    filter = stream.ReadValue<TGraphFilter>();
}

// Stores a 32-bit count and then four doubles for each zone: x, y, width and height. Right and
// bottom edges are not stored; ClearFrequencies gets them from the rectangle.
void WriteField(TStream& stream, const std::vector<QRectF>& zones) {
    stream.WriteValue(int32_t(zones.size()));
    for (const QRectF& zone : zones)
        stream.WriteValue(std::array{zone.x(), zone.y(), zone.width(), zone.height()});
}

// Replaces the zones that were there. A count of zero or less gives an empty list, and no memory
// is reserved from the count, so the list grows just with the zones that could be read.
void ReadField(TStream& stream, std::vector<QRectF>& zones) {
    zones.clear();
    for (int32_t left = stream.ReadValue<int32_t>(); left > 0; --left) {
        const auto [x, y, width, height] = stream.ReadValue<std::array<double, 4>>();
        // One test covers the four numbers: a NaN or an infinity makes the sum non-finite, and
        // infinities of opposite sign add up to NaN. A NaN has to be stopped here because
        // std::clamp in ClearFrequencies would let it through to the rounding.
        if (!std::isfinite(x + y + width + height))
            throw EPXException(FormatPXError(pxerStreamCorrupt));
        zones.emplace_back(x, y, width, height);
    }
}

// ---- The kinds of parameters ----

template <typename T>
TEffectParameter Bound(TEffectParameter parameter, T E::*field, const T& usual) {
    // The closures hold a pointer to a member and no object, so one table serves any number of
    // effects. The default is captured by value and lives as long as the parameter.
    parameter.Copy = [field](const E& from, E& to) { to.*field = from.*field; };
    parameter.SetDefault = [field, usual](E& effect) { effect.*field = usual; };
    // Numbers, switches, enumerations and colours travel as double, which holds each 32-bit
    // integer exactly. Other types get `Write` and `Read` instead and have no `Get` or `Set`. The
    // stream code tells the two groups apart by whether `Write` is set, so a parameter must not
    // have both.
    if constexpr (std::is_scalar_v<T>) {
        parameter.Get = [field](const E& effect) { return double(effect.*field); };
        // Stores the value without checking it against the range; that is up to the caller, as
        // ReadParameters does. Whole numbers are rounded because a plain cast would turn 2.9 into
        // 2 and, for a switch, 0.4 into true.
        parameter.Set = [field](E& effect, double value) {
            if constexpr (std::is_floating_point_v<T>)
                effect.*field = value;
            else
                effect.*field = T(std::llround(value));
        };
    } else {
        // The type of the field selects the overload. A new type needs its own WriteField and
        // ReadField above this template: they are in an unnamed namespace, where
        // argument-dependent lookup would not find them if they were declared later.
        parameter.Write = [field](const E& effect, TStream& stream) { WriteField(stream, effect.*field); };
        parameter.Read = [field](E& effect, TStream& stream) { ReadField(stream, effect.*field); };
    }
    return parameter;
}

// The range limits what a stream may contain, and saving fails with an exception for a value
// outside of it. Widening a range is harmless to stored effects, while narrowing it makes some of
// them unreadable.
TEffectParameter Whole(TMsgLanguageWords word, int E::*field, int minimum, int maximum, int usual,
                       TParameterKind kind = Number) {
    return Bound({word, kind, double(minimum), double(maximum)}, field, usual);
}

TEffectParameter Real(TMsgLanguageWords word, double E::*field, double minimum, double maximum, double usual,
                      TParameterKind kind = Number) {
    // The fifth value depends on the maximum: the rotation angle with 180 gets 1, gamma with 5
    // gets 2, and refraction with exactly 10 still gets 2.
    return Bound({word, kind, minimum, maximum, maximum > 10 ? 1 : 2}, field, usual);
}

// A percentage of a side of the picture, which keeps its meaning when the picture has another
// size. The maximum may exceed 100: the light of the bump map can be three times as wide as the
// picture.
TEffectParameter Share(TMsgLanguageWords word, double E::*field, double usual, double maximum = 100) {
    return Real(word, field, 0, maximum, usual, Percent);
}

TEffectParameter Gray(TMsgLanguageWords word, int E::*field, int usual) {
    return Whole(word, field, 0, 255, usual, Level);
}

// Needs no range, because the stream code accepts just 0 and 1 for the kind `Switch`.
TEffectParameter Check(TMsgLanguageWords word, bool E::*field, bool usual) {
    return Bound({word, Switch}, field, usual);
}

// Has no range either: for the kind `Color`, the stream code accepts what fits into 32 unsigned
// bits.
TEffectParameter Paint(TMsgLanguageWords word, TColor E::*field, TColor usual) {
    return Bound({word, Color}, field, usual);
}

// The first choice is the default. `last` is the last value of the type, if the choices don't include it.
template <typename T>
TEffectParameter OneOf(TMsgLanguageWords word, T E::*field, const std::vector<TEffectChoice>& choices,
                       T last = {}) {
    // The largest value is searched for, because the choices stand in the order of display and not
    // of their numbers. `choices` must not be empty, since both the maximum and the default come
    // from it. Putting another choice first also changes what is used for stored effects that lack
    // this parameter.
    const int highest = std::ranges::max(choices, {}, &TEffectChoice::Value).Value;
    return Bound(
        {.Word = word, .Kind = Choice, .Maximum = double(std::max(highest, int(last))), .Choices = choices},
        field, T(choices.front().Value));
}

// For values that have no simple range; `text` renders them for display. A scalar field such as
// Resize_Width still goes through `Get` and `Set` and may be any 32-bit integer, which lets the -1
// of ResizedSize be stored. Fields of other types go through `Write` and `Read`.
template <typename T>
TEffectParameter Other(TMsgLanguageWords word, T E::*field, const T& usual, QString (*text)(const E&)) {
    return Bound({.Word = word, .Kind = ByHand, .Text = text}, field, usual);
}

// Restricts a parameter to some methods of its effect, as one bit for each method: methods 0 and 2
// give the mask 5. The mask is cleared first because all bits set means "independent of the
// method" to TEffectRow::Uses. Method numbers must be from 0 to 31, or the shift is undefined.
TEffectParameter For(std::initializer_list<int> methods, TEffectParameter parameter) {
    parameter.Methods = 0;
    for (const int method : methods)
        parameter.Methods |= 1u << method;
    return parameter;
}

// Only the first parameter of a group carries the heading: in the levels row it is given to the
// minimum, and the maximum follows without one.
TEffectParameter Under(TMsgLanguageWords heading, TEffectParameter parameter) {
    parameter.Heading = heading;
    return parameter;
}

// Returns a text such as "(0 -1 0 | -1 5 -1 | 0 -1 0) / 1".
QString FilterText(const E& e) {
    QStringList rows;
    for (const auto& row : e.UserFilt_Values.Values)
        rows << QStringLiteral("%1 %2 %3").arg(row[0]).arg(row[1]).arg(row[2]);
    return QStringLiteral("(%1) / %2").arg(rows.join(QStringLiteral(" | "))).arg(e.UserFilt_Values.Divisor);
}

// ---- Functions that take more than a line ----

int PartOf(int side, double percent) {
    // Multiplies before dividing, in floating point: 25 percent of 401 pixels is 100.25, hence
    // 100. The result isn't limited to the side, so 300 percent of 400 gives 1200.
    return RoundCoordinate(side * percent / 100);
}

TRGB GrayOf(int level) {
    return {ClampByte(level), ClampByte(level), ClampByte(level)};
}

// The two levels may come in either order, as nothing stops the user from setting the shadows
// above the highlights. `low` ends at 254 so that 255 - low, the divisor below, is at least 1. The
// automatic method uses neither level.
void Equalize(const TEffectTarget& on, const E& e) {
    const int low = ClampInt(std::min(e.Equalize_Low, e.Equalize_High), 0, 254);
    const int high = ClampInt(std::max(e.Equalize_Low, e.Equalize_High), 0, 255);
    if (e.Equalize_Method == pxemAutomatic)
        return on.Proc.HistAutoEqualize();
    // Takes the levels as they are; the conversion below is needed for HistEqualize alone.
    if (e.Equalize_Method == pxemThreshold)
        return on.Proc.Threshold(GrayOf(low), GrayOf(high), GrayOf(0), GrayOf(255));
    // HistEqualize looks for white after it has moved black, and does nothing when the two levels are equal.
    const int white = std::max(RoundCoordinate((high - low) * 255.0 / (255 - low)), 1);
    // With the levels 55 and 205, white becomes 150 * 255 / 200 = 191, which is where 205 lies
    // once 55 has been moved to 0. The result can happen to equal `low`: 100 and 161 give 61 * 255
    // / 155 = 100, so 101 is passed. As `low` is at most 254, this never exceeds 255.
    on.Proc.HistEqualize(GrayOf(low), GrayOf(white == low ? white + 1 : white));
}

void CorrectGamma(const TEffectTarget& on, const E& e) {
    TPXChannels channels;
    for (const auto& [wanted, channel] :
         {std::pair{e.Gamma_Red, pxcRed}, {e.Gamma_Green, pxcGreen}, {e.Gamma_Blue, pxcBlue}})
        if (wanted)
            channels.Include(channel);
    // With the three switches off, the picture stays as it is.
    if (!channels.IsEmpty())
        on.Proc.GammaCorrect(e.Gamma_Value, channels);
}

// The settings read in each case must match the `For` lists of this effect's row, which state the
// methods that use a parameter. Slope and cut belong to the general method, gamma and saturation
// to tone mapping.
void Enhance(const TEffectTarget& on, const E& e) {
    switch (e.AutoEnhance_Method) {
    case pxenToneMapping:
        return on.Proc.AutoImageEnhance3(e.AutoEnhance_Gamma, e.AutoEnhance_Saturation);
    case pxenStretchColors:
        return on.Proc.AdjustGainOffset();
    case pxenEnhanceContrast:
        return on.Proc.WallisFilter(2, 2, 50, 50, 50, 10, 50, false);
    case pxenWhiteBalance:
        return on.Proc.WhiteBalance_AutoWhite();
    // The general method, which is also the default of the table, comes here.
    default:
        return on.Proc.AutoImageEnhance1(60, e.AutoEnhance_Slope, e.AutoEnhance_Cut, 2);
    }
}

void ApplyCurves(const TEffectTarget& on, const E& e) {
    TPXToneCurves curves;
    // Without stored points there is no text to parse, and the curves stay as they were
    // constructed.
    if (!e.ColorCurve_Points.isEmpty())
        curves.ReadString(e.ColorCurve_Points);
    curves.Apply(on.Bitmap);
    // The curves wrote to the bitmap directly, not through the processor, so the processor has to
    // be updated afterwards. ClearFrequencies does the same after it has rebuilt the bitmap.
    on.Proc.Update();
}

// As in Morph, the last branch serves the first choice of the table, here gray. A new method
// therefore needs a case of its own, or it silently acts as that choice.
void Recolor(const TEffectTarget& on, const E& e) {
    switch (e.OtherColor_Method) {
    case pxceSepia:
        return on.Proc.ConvertToSepia(e.OtherColor_SepiaDepth);
    case pxceNegative:
        return on.Proc.Negative();
    case pxceGrayWorld:
        return on.Proc.WhiteBalance_GrayWorld();
    default:
        return on.Proc.ConvertToGray();
    }
}

void Morph(const TEffectTarget& on, const E& e) {
    switch (e.Morph_Method) {
    case pxmoMinimum:
        return on.Proc.Minimum(e.Morph_WindowSize);
    case pxmoOpening:
        return on.Proc.Opening(e.Morph_WindowSize);
    case pxmoClosing:
        return on.Proc.Closing(e.Morph_WindowSize);
    default:
        return on.Proc.Maximum(e.Morph_WindowSize);
    }
}

// Removes waves from the picture: transforms it, clears zones of the spectrum and builds the
// bitmap anew. Without zones the costly transform is skipped, unless the picture has to become
// gray, which the transform does on its way.
void ClearFrequencies(const TEffectTarget& on, const E& e) {
    if (e.FFT_Zones.empty() && !e.FFT_GrayScale)
        return;
    const auto transform = on.Proc.FTCreateImage(e.FFT_GrayScale ? pxitGrayscale : pxitRGB, -1, -1);
    // The zones are measured from the middle of the spectrum, and both directions use the same
    // side.
    const int side = transform->ComplexWidth(), middle = side / 2;
    // In a reduced copy the same wave takes fewer pixels.
    const auto steps = [&](double frequency) {
        // Turns a frequency, given as a fraction of the side, into steps from the middle. With a
        // side of 512, 0.1 gives 51 steps at full size; in a copy at scale 0.5 it becomes 0.2 and
        // gives 102. The clamp keeps large stored values and small scales from overflowing an
        // integer.
        return RoundCoordinate(std::clamp(frequency / on.Scale, -1.0, 1.0) * side);
    };
    for (const QRectF& zone : e.FFT_Zones) {
        const TRect box{steps(zone.left()), steps(zone.top()), steps(zone.right()), steps(zone.bottom())};
        transform->ClearZone(middle + box.Left, middle + box.Top, middle + box.Right, middle + box.Bottom);
        // The spectrum of a real picture holds each wave twice, at opposite places around the
        // middle, so both have to go. With the middle at 256, a box from (20, 30) to (40, 50)
        // clears 276 to 296 by 286 to 306, and here 216 to 236 by 206 to 226. Left and right, and
        // top and bottom, change places to keep the corners in order.
        transform->ClearZone(middle - box.Right, middle - box.Bottom, middle - box.Left, middle - box.Top);
    }
    transform->BuildBitmap(on.Bitmap);
    on.Proc.Update();
}

void Stylize(const TEffectTarget& on, const E& e) {
    if (e.OtherEffects_Method == pxoePencilSketch) {
        // Supplies the settings that the effect doesn't offer to the user; TCartoon below has the
        // same role.
        const TPencilSketch usual;
        // These fixed sizes refer to the full picture, so they are multiplied by the scale to make
        // a preview look alike. A size of 7 at a scale of 0.05 would round to 0, hence the minimum
        // of 1.
        on.Proc.PencilSketch(e.PencilSketch_GrayScale, usual.LevelSteps, usual.MaxTextures,
                             std::max(RoundCoordinate(usual.EdgeBlurAmount * on.Scale), 1), usual.EdgeAmount,
                             usual.LineThickness * on.Scale, usual.DarkeningFactor, usual.LineAlpha,
                             usual.LineDensity, e.PencilSketch_Lightness, usual.AntialiasedLines);
    } else if (e.OtherEffects_Method == pxoeCartoon) {
        const TCartoon usual;
        on.Proc.Cartoonify(clBlack, e.Cartoon_Overlay, e.Cartoon_Radius, usual.RemoveNoiseSize,
                           std::max(RoundCoordinate(usual.ThresholdWindowSize * on.Scale), 1),
                           usual.ThresholdOffset, e.Cartoon_Contrast);
    } else {
        // The range in the table starts at 1, but the field itself can hold less, so the
        // wavelength is limited again here.
        on.Proc.Wave(e.Wave_Amplitude, std::max(e.Wave_WaveLength, 1), e.Wave_Phase, e.Wave_Reflective);
    }
}

// Flips first and turns afterwards. The order matters: after a single flip, the same angle would
// turn the picture's content the other way if the steps were exchanged. The processor counts
// angles in the opposite direction, hence the minus sign, and clNone in place of a colour asks for
// a transparent background.
void Rotate(const TEffectTarget& on, const E& e) {
    if (e.Rotate_FlipHorizontal)
        on.Proc.Flip(fdHorizontal);
    if (e.Rotate_FlipVertical)
        on.Proc.Flip(fdVertical);
    on.Proc.Rotate(-e.Rotate_Angle, e.Rotate_Quality, e.Rotate_Transparent ? clNone : e.Rotate_Background);
}

// `StandsFor` has a width only if the bitmap is a reduced copy; it is then the size of the real
// picture. The new size is computed from that one, because the requested pixels refer to it and
// not to the copy.
void Resize(const TEffectTarget& on, const E& e) {
    const TSize own{on.Bitmap.Width(), on.Bitmap.Height()};
    const bool isPreview = on.StandsFor.Width > 0;
    TSize size = ResizedSize(e, isPreview ? on.StandsFor : own);
    // A preview shows the proportions, and how coarse a small result is. More pixels than these aren't needed
    // for that.
    constexpr int LargestPreview = 1024;
    // For a copy of 800 x 600, a result of 2000 x 1500 is reduced to 1024 x 768, while one of 200
    // x 150 stays and shows its coarse pixels. A copy with a side above 1024 raises the limit to
    // that side.
    const int longest = std::max({own.Width, own.Height, LargestPreview});
    if (isPreview)
        size = CalcFitSize(size, {longest, longest}, false, false);
    // Fitting a very long and narrow picture can round its short side to 0, which would leave no
    // picture.
    on.Proc.Resample(std::max(size.Width, 1), std::max(size.Height, 1), e.Resize_Filter);
}

void Crop(const TEffectTarget& on, const E& e) {
    const TRect kept = CroppedRect(e, {on.Bitmap.Width(), on.Bitmap.Height()});
    // CroppedRect returns the first column and row that are cut off, whereas the processor expects
    // the last ones that are kept. Of 100 columns with 10 cut at the left and 20 at the right, 10
    // to 79 remain.
    on.Proc.Crop(kept.Left, kept.Top, kept.Right - 1, kept.Bottom - 1);
}

void Sharpen(const TEffectTarget& on, const E& e) {
    // A pixel without neighbours would be compared with black, and become far too bright.
    if (e.Sharpen_Size >= 2 && on.Bitmap.Width() > 1 && on.Bitmap.Height() > 1)
        on.Proc.Sharpen(e.Sharpen_Intensity, e.Sharpen_Size);
}

// The method makes pixels transparent, and the feathering then softens the edges that this has
// created, so it has to come last. The tolerance is passed as it is, except to the chroma key,
// which takes a fraction: 30 becomes 0.3.
void MakeTransparent(const TEffectTarget& on, const E& e) {
    const TRGB color = ColorToTRGB(e.Transparency_Color);
    const auto pixel = [](int side, double percent) {
        // Truncates to find the pixel that contains the point: 50 percent of 5 columns is 2.5,
        // which lies in column 2. The clamp is needed for 100 percent, which would be column 200
        // of a picture that ends at 199.
        return ClampInt(TruncCoordinate(side * percent / 100), 0, side - 1);
    };
    if (e.Transparency_Method == pxtmFloodFill)
        on.Proc.CastAlpha(pixel(on.Bitmap.Width(), e.Transparency_Left),
                          pixel(on.Bitmap.Height(), e.Transparency_Top), 0, e.Transparency_Tolerance);
    else if (e.Transparency_Method == pxtmChromaKey)
        on.Proc.RemoveChromaKey(color, e.Transparency_Tolerance / 100.0, e.Transparency_Saturation, 0, 0,
                                false);
    else
        on.Proc.SetTransparentColorsAround(color, e.Transparency_Tolerance, 0);
    if (e.Transparency_Feathering > 0)
        on.Proc.FeatherAlphaEdges(e.Transparency_Feathering);
}

// ---- The table ----

std::vector<TEffectRow> MakeTable() {
    using On = const TEffectTarget&;
    // An upper limit for cropping that fits into an int. The size of the picture isn't known here,
    // so CroppedRect limits the values when the effect is applied.
    constexpr int AnyLength = 1 << 30;
    // Each pixel counts once, its neighbours not at all, and the sum is divided by 1, so a new
    // filter effect leaves the picture as it is.
    const TGraphFilter unchanged{{{{0, 0, 0}, {0, 1, 0}, {0, 0, 0}}}, 1};
    return {
        // Colours
        {peContrast,
         PXMsg_Contrast,
         {Whole(PXMsg_Contrast, &E::Contrast_Contrast, -100, 100, 0),
          Whole(PXMsg_Brightness, &E::Contrast_Brightness, -255, 255, 0)},
         [](On on, const E& e) {
             // Contrast comes before brightness; in the opposite order it would work on levels
             // that have already been shifted.
             on.Proc.Contrast(e.Contrast_Contrast, /*keepsGrays=*/true);
             on.Proc.IntensityRGBAll(e.Contrast_Brightness, e.Contrast_Brightness, e.Contrast_Brightness);
         }},
        {peHSV,
         PXMsg_HSV,
         {Whole(PXMsg_Hue, &E::HSV_Hue, -180, 180, 0),
          Whole(PXMsg_Saturation, &E::HSV_Saturation, -100, 100, 0),
          Whole(PXMsg_Value, &E::HSV_Value, -100, 100, 0)},
         [](On on, const E& e) {
             // Converting to whole degrees and percents changes colours by itself.
             if (e.HSV_Hue != 0 || e.HSV_Saturation != 0 || e.HSV_Value != 0)
                 on.Proc.HSVvar(e.HSV_Hue, e.HSV_Saturation, e.HSV_Value);
         }},
        {peHSL,
         PXMsg_HSL,
         {Whole(PXMsg_Hue, &E::HSL_Hue, -180, 180, 0),
          Whole(PXMsg_Saturation, &E::HSL_Saturation, -100, 100, 0),
          Whole(PXMsg_Luminosity, &E::HSL_Luminosity, -100, 100, 0)},
         [](On on, const E& e) { on.Proc.HSLvar(e.HSL_Hue, e.HSL_Saturation, e.HSL_Luminosity); }},
        {peRGB,
         PXMsg_RGB,
         {Whole(PXMsg_Red, &E::RGB_Red, -255, 255, 0), Whole(PXMsg_Green, &E::RGB_Green, -255, 255, 0),
          Whole(PXMsg_Blue, &E::RGB_Blue, -255, 255, 0)},
         [](On on, const E& e) { on.Proc.IntensityRGBAll(e.RGB_Red, e.RGB_Green, e.RGB_Blue); }},
        {peEqualize,
         PXMsg_Equalization,
         {OneOf(PXMsg_Method, &E::Equalize_Method,
                {{PXMsg_Equalize, pxemManual},
                 {PXMsg_Automatic, pxemAutomatic},
                 {PXMsg_Threshold, pxemThreshold}}),
          For({pxemManual, pxemThreshold}, Gray(PXMsg_Shadows, &E::Equalize_Low, 0)),
          For({pxemManual, pxemThreshold}, Gray(PXMsg_Highlights, &E::Equalize_High, 255))},
         Equalize},
        {peGamma,
         PXMsg_GammaCorrection,
         {Real(PXMsg_Gamma, &E::Gamma_Value, 0.1, 5, 1), Check(PXMsg_Red, &E::Gamma_Red, true),
          Check(PXMsg_Green, &E::Gamma_Green, true), Check(PXMsg_Blue, &E::Gamma_Blue, true)},
         CorrectGamma},
        {peAutoEnhance,
         PXMsg_AutoEnhance,
         {OneOf(PXMsg_Method, &E::AutoEnhance_Method,
                {{PXMsg_General, pxenGeneral},
                 {PXMsg_ToneMapping, pxenToneMapping},
                 {PXMsg_StretchColors, pxenStretchColors},
                 {PXMsg_EnhanceContrast, pxenEnhanceContrast},
                 {PXMsg_WhiteBalance, pxenWhiteBalance}}),
          For({pxenGeneral}, Whole(PXMsg_Slope, &E::AutoEnhance_Slope, 1, 89, 20)),
          For({pxenGeneral}, Whole(PXMsg_Range, &E::AutoEnhance_Cut, 1, 100, 25)),
          For({pxenToneMapping}, Real(PXMsg_Gamma, &E::AutoEnhance_Gamma, 0.05, 1, 0.35)),
          For({pxenToneMapping}, Whole(PXMsg_Saturation, &E::AutoEnhance_Saturation, 0, 200, 80, Percent))},
         Enhance},
        {peColorCurve,
         PXMsg_ColorCurve,
         {Other(PXMsg_Points, &E::ColorCurve_Points, {}, [](const E& e) { return e.ColorCurve_Points; })},
         ApplyCurves},
        {peLevels,
         PXMsg_Levels,
         {Gray(PXMsg_Shadows, &E::Levels_Shadow, 0), Gray(PXMsg_MidTones, &E::Levels_MidTone, 128),
          Gray(PXMsg_Highlights, &E::Levels_Highlight, 255),
          Under(PXMsg_OutputLevels, Gray(PXMsg_Minimum, &E::Levels_OutShadow, 0)),
          Gray(PXMsg_Maximum, &E::Levels_OutHighlight, 255)},
         [](On on, const E& e) {
             on.Proc.AdjustLevels(e.Levels_Shadow, e.Levels_MidTone, e.Levels_Highlight, e.Levels_OutShadow,
                                  e.Levels_OutHighlight);
         }},
        {peOtherColor,
         PXMsg_ColorEffects,
         {OneOf(PXMsg_Method, &E::OtherColor_Method,
                {{PXMsg_ConvertToGray, pxceGray},
                 {PXMsg_Sepia, pxceSepia},
                 {PXMsg_Negative, pxceNegative},
                 {PXMsg_GrayWorld, pxceGrayWorld}}),
          For({pxceSepia}, Whole(PXMsg_Intensity, &E::OtherColor_SepiaDepth, 1, 100, 20))},
         Recolor},

        // Filters
        {peUserFilt,
         PXMsg_UserFilter,
         {Other(PXMsg_FilterValues, &E::UserFilt_Values, unchanged, FilterText)},
         [](On on, const E& e) { on.Proc.ApplyFilter(e.UserFilt_Values); }},
        {peBumpMap,
         PXMsg_BumpMap,
         {Share(PXMsg_Left, &E::BumpMap_Left, 50), Share(PXMsg_Top, &E::BumpMap_Top, 50),
          Share(PXMsg_Width, &E::BumpMap_Width, 100, 300), Share(PXMsg_Height, &E::BumpMap_Height, 100, 300),
          Whole(PXMsg_SourceImageQuantity, &E::BumpMap_Source, 0, 100, 50, Percent),
          Paint(PXMsg_Light, &E::BumpMap_Color, clWhite)},
         [](On on, const E& e) {
             const int width = on.Bitmap.Width(), height = on.Bitmap.Height();
             // The stored width and height are those of the whole light, and the processor gets
             // half of each: 100 percent of 800 pixels is passed as 400.
             on.Proc.BumpMapping(PartOf(width, e.BumpMap_Left), PartOf(height, e.BumpMap_Top),
                                 PartOf(width, e.BumpMap_Width / 2), PartOf(height, e.BumpMap_Height / 2),
                                 e.BumpMap_Source, ColorToTRGB(e.BumpMap_Color));
         }},
        {peLens,
         PXMsg_Lens,
         {Share(PXMsg_Left, &E::Lens_Left, 50), Share(PXMsg_Top, &E::Lens_Top, 50),
          Share(PXMsg_Width, &E::Lens_Width, 50), Share(PXMsg_Height, &E::Lens_Height, 50),
          Real(PXMsg_Refraction, &E::Lens_Refraction, 1, 10, 2)},
         [](On on, const E& e) {
             const int width = on.Bitmap.Width(), height = on.Bitmap.Height();
             // Unlike in the bump map, width and height are passed undivided: 50 percent of 800
             // pixels is 400.
             on.Proc.Lens(PartOf(width, e.Lens_Left), PartOf(height, e.Lens_Top), PartOf(width, e.Lens_Width),
                          PartOf(height, e.Lens_Height), e.Lens_Refraction);
         }},
        {peMorph,
         PXMsg_MorphFilter,
         {OneOf(PXMsg_Method, &E::Morph_Method,
                {{PXMsg_Maximum, pxmoMaximum},
                 {PXMsg_Minimum, pxmoMinimum},
                 {PXMsg_Opening, pxmoOpening},
                 {PXMsg_Closing, pxmoClosing}}),
          Whole(PXMsg_WindowSize, &E::Morph_WindowSize, 1, 50, 2, Length)},
         Morph},
        {peFFT,
         PXMsg_FFT,
         {Other(PXMsg_FtClearZone, &E::FFT_Zones, {},
                [](const E& e) { return QString::number(e.FFT_Zones.size()); }),
          Check(PXMsg_GrayScale, &E::FFT_GrayScale, false)},
         ClearFrequencies},
        {pePixelize,
         PXMsg_Pixelize,
         {Whole(PXMsg_BlockSize, &E::Pixelize_BlockSize, 2, 300, 20, Length)},
         [](On on, const E& e) { on.Proc.Pixelize(e.Pixelize_BlockSize, false); }},
        {peOtherEffects,
         PXMsg_OtherEffects,
         {OneOf(PXMsg_Method, &E::OtherEffects_Method,
                {{PXMsg_Wave, pxoeWave},
                 {PXMsg_PencilSketch, pxoePencilSketch},
                 {PXMsg_Cartoonify, pxoeCartoon}}),
          For({pxoeWave}, Whole(PXMsg_Amplitude, &E::Wave_Amplitude, 0, 200, 10, Length)),
          For({pxoeWave}, Whole(PXMsg_Wavelength, &E::Wave_WaveLength, 1, 500, 40, Length)),
          For({pxoeWave}, Whole(PXMsg_Phase, &E::Wave_Phase, 0, 359, 0)),
          For({pxoeWave}, Check(PXMsg_Reflective, &E::Wave_Reflective, false)),
          For({pxoePencilSketch}, Real(PXMsg_Brightness, &E::PencilSketch_Lightness, 0.5, 4, 1.8)),
          For({pxoePencilSketch}, Check(PXMsg_GrayScale, &E::PencilSketch_GrayScale, true)),
          For({pxoeCartoon}, Whole(PXMsg_Radius, &E::Cartoon_Radius, 1, 20, 4, Length)),
          For({pxoeCartoon}, Whole(PXMsg_Contrast, &E::Cartoon_Contrast, 0, 100, 30)),
          For({pxoeCartoon}, Check(PXMsg_Overlay, &E::Cartoon_Overlay, true))},
         Stylize},

        // Editing
        {peRotate,
         PXMsg_Rotate,
         {Real(PXMsg_Angle, &E::Rotate_Angle, -180, 180, 0),
          OneOf(PXMsg_Quality, &E::Rotate_Quality,
                {{PXMsg_HighestQuality, pxrBicubic},
                 {PXMsg_Linear, pxrBilinear},
                 {PXMsg_NearestNeighbor, pxrNone}}),
          Paint(PXMsg_Background, &E::Rotate_Background, clWhite),
          Check(PXMsg_Transparent, &E::Rotate_Transparent, false),
          Check(PXMsg_FlipHorizontal, &E::Rotate_FlipHorizontal, false),
          Check(PXMsg_FlipVertical, &E::Rotate_FlipVertical, false)},
         Rotate},
        {peResize,
         PXMsg_Resize,
         {Other(PXMsg_Width, &E::Resize_Width, 0,
                [](const E& e) { return e.Resize_Width > 0 ? QString::number(e.Resize_Width) : QString(); }),
          Other(
              PXMsg_Height, &E::Resize_Height, 0,
              [](const E& e) { return e.Resize_Height > 0 ? QString::number(e.Resize_Height) : QString(); }),
          OneOf(PXMsg_Quality, &E::Resize_Filter,
                {{PXMsg_HighestQuality, rfWICCubicHQ},
                 {PXMsg_Linear, rfLinear},
                 {PXMsg_NearestNeighbor, rfNone}}),
          Check(PXMsg_MaintainAspectRatio, &E::Resize_MaintainAspectRatio, true)},
         Resize},
        {peCrop,
         PXMsg_Crop,
         {Whole(PXMsg_Left, &E::Crop_Left, 0, AnyLength, 0, Across),
          Whole(PXMsg_Top, &E::Crop_Top, 0, AnyLength, 0, Down),
          Whole(PXMsg_Right, &E::Crop_Right, 0, AnyLength, 0, Across),
          Whole(PXMsg_Bottom, &E::Crop_Bottom, 0, AnyLength, 0, Down)},
         Crop},
        {peSharpen,
         PXMsg_Sharpen,
         {Whole(PXMsg_Intensity, &E::Sharpen_Intensity, 1, 100, 10),
          Whole(PXMsg_Size, &E::Sharpen_Size, 2, 40, 4, Length)},
         Sharpen},
        {peSmoothing,
         PXMsg_Smoothing,
         {OneOf(PXMsg_Method, &E::Smoothing_Method,
                {{PXMsg_Blur, pxsmBlur}, {PXMsg_NearestNeighbor, pxsmNearestNeighbor}}),
          For({pxsmBlur}, Real(PXMsg_Radius, &E::Smoothing_BlurRadius, 0.1, 100, 3, Length)),
          For({pxsmNearestNeighbor}, Whole(PXMsg_Radius, &E::Smoothing_Radius, 1, 20, 3, Length))},
         [](On on, const E& e) {
             // Each method has a radius of its own, a whole number here and a real one for the
             // blur. They are separate fields under the same caption, so switching the method
             // keeps both.
             if (e.Smoothing_Method == pxsmNearestNeighbor)
                 on.Proc.SymmetricNearestNeighbour(e.Smoothing_Radius);
             else
                 on.Proc.Blur(e.Smoothing_BlurRadius);
         }},
        {peSoftShadow,
         PXMsg_SoftShadow,
         {OneOf(PXMsg_Position, &E::SoftShadow_Position,
                {{PXMsg_BottomRight, pxspBottomRight},
                 {PXMsg_BottomLeft, pxspBottomLeft},
                 {PXMsg_TopRight, pxspTopRight},
                 {PXMsg_TopLeft, pxspTopLeft},
                 {PXMsg_All_Glow, pxspAll},
                 {PXMsg_Inner_Glow_B, pxspInner}}),
          Real(PXMsg_Radius, &E::SoftShadow_Radius, 0, 100, 8, Length),
          For({pxspBottomRight, pxspBottomLeft, pxspTopRight, pxspTopLeft},
              Whole(PXMsg_Offset, &E::SoftShadow_Offset, 0, 200, 10, Length)),
          For({pxspBottomRight, pxspBottomLeft, pxspTopRight, pxspTopLeft, pxspAll},
              Whole(PXMsg_Intensity, &E::SoftShadow_Intensity, 0, 100, 100, Percent)),
          Paint(PXMsg_Color, &E::SoftShadow_Color, clBlack),
          For({pxspBottomRight, pxspBottomLeft, pxspTopRight, pxspTopLeft, pxspAll},
              Check(PXMsg_ResizeImage, &E::SoftShadow_AdaptSize, true))},
         [](On on, const E& e) {
             // All settings are passed for each position, including those that the `For` lists
             // leave out, such as the offset for a glow on all sides.
             on.Proc.AddSoftShadow(e.SoftShadow_Radius, e.SoftShadow_Offset, e.SoftShadow_Position,
                                   e.SoftShadow_AdaptSize, e.SoftShadow_Color, e.SoftShadow_Intensity);
         }},
        {peTransparency,
         PXMsg_Transparency,
         {OneOf(PXMsg_Method, &E::Transparency_Method,
                {{PXMsg_TransparentColor, pxtmColor},
                 {PXMsg_FillTransparencyAtPoint, pxtmFloodFill},
                 {PXMsg_RemoveChromaKey, pxtmChromaKey}}),
          For({pxtmColor, pxtmChromaKey}, Paint(PXMsg_Color, &E::Transparency_Color, clWhite)),
          For({pxtmFloodFill}, Share(PXMsg_Left, &E::Transparency_Left, 0)),
          For({pxtmFloodFill}, Share(PXMsg_Top, &E::Transparency_Top, 0)),
          Whole(PXMsg_Tolerance, &E::Transparency_Tolerance, 0, 255, 30),
          For({pxtmChromaKey}, Whole(PXMsg_Saturation, &E::Transparency_Saturation, 0, 99, 30)),
          Whole(PXMsg_Feathering, &E::Transparency_Feathering, 0, 100, 0, Length)},
         MakeTransparent},
    };
}

}

// The method is the value of the row's first parameter, so a row that uses `For` must begin with
// its choice of methods. With the mask 5, method 2 gives 5 >> 2 = 1 and is used, while method 1
// gives 2, whose lowest bit is 0. The comparison has to come first: rows such as the colour curve
// begin with a parameter that has no `Get`, and calling it would throw. The & 31 keeps the shift
// defined for odd values.
bool TEffectRow::Uses(const TEffectParameter& parameter, const TPXImageEffect& effect) const {
    return parameter.Methods == ~0u || (parameter.Methods >> (int(Parameters.front().Get(effect)) & 31) & 1);
}

// The table is built at the first call, which C++ guarantees to happen once even with several
// threads. It isn't changed afterwards, so spans and row pointers stay valid while the program
// runs. SaveToStream writes the number of rows as one byte, which limits the table to 255.
std::span<const TEffectRow> EffectTable() {
    static const std::vector<TEffectRow> table = MakeTable();
    return table;
}

// Returns null for an operation without a row, such as peAll or an unknown number from a stream.
// Callers have to check for that, as LoadFromStream does to skip such records.
const TEffectRow* FindEffectRow(TPreviewEffect operation) {
    for (const TEffectRow& row : EffectTable())
        if (row.Operation == operation)
            return &row;
    return nullptr;
}

// The four settings are amounts to cut from the sides, not coordinates. The left and top cuts win,
// and at least one pixel remains: of 100 columns with 70 cut at the left and 50 at the right, the
// right cut is reduced to 29, leaving column 70 alone. The picture must have at least one pixel,
// and the returned right and bottom are exclusive.
TRect CroppedRect(const TPXImageEffect& effect, TSize picture) {
    const int left = ClampInt(effect.Crop_Left, 0, picture.Width - 1);
    const int top = ClampInt(effect.Crop_Top, 0, picture.Height - 1);
    return {left, top, picture.Width - ClampInt(effect.Crop_Right, 0, picture.Width - 1 - left),
            picture.Height - ClampInt(effect.Crop_Bottom, 0, picture.Height - 1 - top)};
}

TSize ResizedSize(const TPXImageEffect& effect, TSize picture) {
    const TSize asked{effect.Resize_Width, effect.Resize_Height};
    // Without a positive side there is nothing to aim at, so the picture keeps its size; this
    // includes -1 for both sides.
    if (asked.Width <= 0 && asked.Height <= 0)
        return picture;
    // A picture of 2400 x 1600 pixels gets 683 rows at a width of 1024. This is the nearest number, as in
    // other programs.
    constexpr int AsNeeded = std::numeric_limits<int>::max();
    // A side of -1 follows from the other one and keeps the proportions, even if
    // Resize_MaintainAspectRatio is off. The huge limit for it leaves the given side to decide.
    // Stretching is allowed so that a picture can also grow: 500 x 400 at a width of 1000 becomes
    // 1000 x 800.
    if (asked.Width == -1 || asked.Height == -1)
        return CalcFitSize(
            picture,
            {asked.Width == -1 ? AsNeeded : asked.Width, asked.Height == -1 ? AsNeeded : asked.Height},
            /*fill=*/false, /*canStretch=*/true);
    return CalcResampleSize(asked, picture, effect.Resize_MaintainAspectRatio);
}

}
