/*
 * Opens and builds ICC profiles with Little CMS and converts pixels between them. A profile from
 * OpenColorProfile goes into CreateColorTransform, and the result into TransformColors, which uses
 * quick tables where they exist and the library otherwise. The functions that build profiles
 * return bytes, which must be opened like those of a file. The bytes also identify a profile in
 * the two memories, one for the last profile and one for recent transforms, each under its own
 * lock.
 */
#include "platform/engines/color_management.h"

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <mutex>
#include <string_view>
#include <vector>

#include <QFile>
#include <QStandardPaths>
#include <QtEndian>

#include <lcms2.h>

#include "platform/engines/color_tables.h"

namespace pixolan {

namespace {

using TProfileHandle = std::unique_ptr<void, decltype(&cmsCloseProfile)>;
using TToneCurve = std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)>;

cmsUInt32Number FormatOf(TColorLayout layout) {
    switch (layout) {
    case TColorLayout::RGB:
        return TYPE_RGB_8;
    case TColorLayout::BGR:
        return TYPE_BGR_8;
    case TColorLayout::InvertedCMYK:
        return TYPE_CMYK_8_REV;
    case TColorLayout::CMYK6:
        // The two extra bytes make the library advance six bytes per pixel while it reads four
        // inks.
        return COLORSPACE_SH(PT_CMYK) | EXTRA_SH(2) | CHANNELS_SH(4) | BYTES_SH(1);
    case TColorLayout::Lab:
        return TYPE_Lab_8;
    case TColorLayout::Gray8:
        return TYPE_GRAY_8;
    case TColorLayout::Gray16:
        return TYPE_GRAY_16;
    case TColorLayout::RGB48:
        return TYPE_RGB_16;
    case TColorLayout::BigEndianRGB48:
        // The library swaps the bytes of each sample, which amounts to big-endian on a
        // little-endian machine.
        return TYPE_RGB_16_SE;
    case TColorLayout::YCbCr:
        return TYPE_YCbCr_8;
    }
    return 0;
}

// Returns the same bytes for the same colours, as files and pictures are compared by their profiles. So the
// date of creation is cleared.
QByteArray ProfileBytes(cmsHPROFILE profile) {
    // The place of the date in the header of an ICC profile.
    constexpr qsizetype DateAt = 24, DateSize = 12;
    cmsUInt32Number size = 0;
    // Without a buffer the library only reports the size. A null profile gives empty bytes, so
    // callers can pass on a failed creation unchecked.
    if (!profile || !cmsSaveProfileToMem(profile, nullptr, &size))
        return {};
    QByteArray bytes(int(size), '\0');
    return cmsSaveProfileToMem(profile, bytes.data(), &size)
               ? bytes.replace(DateAt, DateSize, QByteArray(DateSize, '\0'))
               : QByteArray();
}

// Must be called before ProfileBytes, as the description is part of the bytes. The library stores
// a copy, so the text object is freed here.
void SetDescription(cmsHPROFILE profile, const char* text) {
    cmsMLU* description = cmsMLUalloc(nullptr, 1);
    cmsMLUsetASCII(description, "en", "US", text);
    cmsWriteTag(profile, cmsSigProfileDescriptionTag, description);
    cmsMLUfree(description);
}

}

class TColorProfile {
public:
    TColorProfile(cmsHPROFILE handle, const QByteArray& bytes)
        : Handle(handle, cmsCloseProfile), Bytes(bytes) {}
    TProfileHandle Handle;
    const QByteArray Bytes; // from which the profile was opened
    // Lets IsSRGB keep its answer in a const profile that several threads share.
    mutable std::once_flag IsCompared;
    mutable bool IsSRGB = false;
};

class TColorTransform {
public:
    explicit TColorTransform(cmsHTRANSFORM handle) : Handle(handle, cmsDeleteTransform) {}
    std::unique_ptr<void, decltype(&cmsDeleteTransform)> Handle;
    std::unique_ptr<const TColorTables> Tables; // null unless they replace the handle
};

// Whether each pixel would go through so many steps that a small picture takes minutes. Real profiles have
// fewer than ten.
static bool HasEndlessSteps(cmsHPROFILE profile) {
    constexpr uint32_t MostSteps = 100;
    // An `mpet` tag starts with its type, four reserved bytes and two channel counts of two bytes
    // each, so the number of its steps follows at byte 12.
    constexpr int CountAt = 12;
    for (int i = 0; i < cmsGetTagCount(profile); ++i) {
        // Zeroed, so that a tag shorter than 16 bytes counts as having no steps.
        std::array<char, CountAt + 4> start{};
        cmsReadRawTag(profile, cmsGetTagSignature(profile, cmsUInt32Number(i)), start.data(), start.size());
        if (std::string_view(start.data(), 4) == "mpet" &&
            qFromBigEndian<uint32_t>(start.data() + CountAt) > MostSteps)
            return true;
    }
    return false;
}

// Keeps the last profile, as the pages of a document mostly have the same one, which may be megabytes long.
std::shared_ptr<const TColorProfile> OpenColorProfile(const QByteArray& bytes) {
    if (bytes.isEmpty())
        return nullptr;
    static std::mutex lock;
    // A weak pointer: the profile is remembered only as long as somebody still uses it.
    static std::weak_ptr<const TColorProfile> last;
    // The lock is held just to copy the pointer. Comparing megabytes happens after it is released,
    // and `known` keeps the profile alive meanwhile.
    const auto known = [] {
        const std::lock_guard guard(lock);
        return last.lock();
    }();
    if (known && known->Bytes == bytes)
        return known;
    const cmsHPROFILE handle = cmsOpenProfileFromMem(bytes.constData(), bytes.size());
    if (!handle)
        return nullptr;
    // Takes over the handle before the check, so that a refused profile is closed on return.
    const auto profile = std::make_shared<const TColorProfile>(handle, bytes);
    if (HasEndlessSteps(handle))
        return nullptr;
    const std::lock_guard guard(lock);
    last = profile;
    return profile;
}

QByteArray SRGBProfile() {
    TProfileHandle profile(cmsCreate_sRGBProfile(), cmsCloseProfile);
    return ProfileBytes(profile.get());
}

static constexpr std::array PlacesOfSRGB{0.3127, 0.3290, 0.64, 0.33, 0.30, 0.60, 0.15, 0.06};

// All three channels get the same curve, so equal samples give a neutral grey. The library copies
// the curve, which stays the caller's to free.
static TProfileHandle CreateRGBProfile(cmsToneCurve* curve, const std::array<double, 8>& places) {
    const auto& [whiteX, whiteY, redX, redY, greenX, greenY, blueX, blueY] = places;
    const cmsCIExyY white{whiteX, whiteY, 1};
    const cmsCIExyYTRIPLE primaries{{redX, redY, 1}, {greenX, greenY, 1}, {blueX, blueY, 1}};
    cmsToneCurve* curves[] = {curve, curve, curve};
    return {cmsCreateRGBProfile(&white, &primaries, curves), cmsCloseProfile};
}

static TProfileHandle CreateRGBProfile(double power, const std::array<double, 8>& places) {
    // The exponent, factor, offset, slope and threshold of the library's curve type 4: from
    // 0.04045 up the light is ((s + 0.055) / 1.055) ^ 2.4, below it s / 12.92. A sample of 0.5
    // gives about 0.214.
    constexpr double ofSRGB[] = {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045};
    constexpr int PowerAboveLine = 4;
    const TToneCurve gamma(power > 0 ? cmsBuildGamma(nullptr, power)
                                     : cmsBuildParametricToneCurve(nullptr, PowerAboveLine, ofSRGB),
                           cmsFreeToneCurve);
    return CreateRGBProfile(gamma.get(), places);
}

QByteArray AdobeRGBProfile() {
    const TProfileHandle profile =
        CreateRGBProfile(563 / 256.0, {0.3127, 0.3290, 0.64, 0.33, 0.21, 0.71, 0.15, 0.06});
    SetDescription(profile.get(), "Adobe RGB (1998)");
    return ProfileBytes(profile.get());
}

QByteArray RGBProfile(double gamma, const std::array<double, 8>& places) {
    return ProfileBytes(CreateRGBProfile(gamma, places).get());
}

QByteArray RGBProfileOfNumbers(int primaries, int transfer) {
    constexpr int PQ = 16, HLG = 18;
    // The keys are the numbers of the primaries; the values are in the order that RGBProfile
    // takes.
    static const std::map<int, std::array<double, 8>> places{
        {4, {0.310, 0.316, 0.67, 0.33, 0.21, 0.71, 0.14, 0.08}},
        {5, {0.3127, 0.3290, 0.64, 0.33, 0.29, 0.60, 0.15, 0.06}},
        {6, {0.3127, 0.3290, 0.630, 0.340, 0.310, 0.595, 0.155, 0.070}},
        {7, {0.3127, 0.3290, 0.630, 0.340, 0.310, 0.595, 0.155, 0.070}},
        {8, {0.310, 0.316, 0.681, 0.319, 0.243, 0.692, 0.145, 0.049}},
        {9, {0.3127, 0.3290, 0.708, 0.292, 0.170, 0.797, 0.131, 0.046}},
        {11, {0.314, 0.351, 0.680, 0.320, 0.265, 0.690, 0.150, 0.060}},
        {12, {0.3127, 0.3290, 0.680, 0.320, 0.265, 0.690, 0.150, 0.060}},
        {22, {0.3127, 0.3290, 0.630, 0.340, 0.295, 0.605, 0.155, 0.077}}};
    const auto found = places.find(primaries);
    if (found == places.end() || transfer == PQ || transfer == HLG)
        return {};
    // A power of 0 selects the curve of sRGB, which so also serves the transfers not named here.
    // Primaries 12 with transfer 13 thus give Display P3.
    const double gamma = transfer == 4 ? 2.2 : transfer == 5 ? 2.8 : transfer == 8 ? 1 : 0;
    return RGBProfile(gamma, found->second);
}

// Here `gamma` goes straight to the library: unlike in RGBProfile, 0 doesn't stand for the curve
// of sRGB.
QByteArray GrayProfile(double gamma) {
    const TToneCurve curve(cmsBuildGamma(nullptr, gamma), cmsFreeToneCurve);
    const TProfileHandle profile(cmsCreateGrayProfile(cmsD50_xyY(), curve.get()), cmsCloseProfile);
    return ProfileBytes(profile.get());
}

// Converts the curve of a profile in Lab, which leads to lightness, to one that leads to light.
static TToneCurve FromLightness(const cmsToneCurve* curve) {
    std::array<cmsFloat32Number, 4096> light;
    for (size_t i = 0; i < light.size(); ++i) {
        // The curve yields 0 to 1 for a lightness of 0 to 100. A value of 0.5 is a lightness of
        // 50, which becomes a light of ((50 + 16) / 116) ^ 3, about 0.184.
        const cmsCIELab color{100.0 * cmsEvalToneCurveFloat(curve, float(i) / (light.size() - 1)), 0, 0};
        cmsCIEXYZ seen;
        cmsLab2XYZ(nullptr, &seen, &color);
        light[i] = float(seen.Y);
    }
    return {cmsBuildTabulatedToneCurveFloat(nullptr, light.size(), light.data()), cmsFreeToneCurve};
}

QByteArray RGBProfileWithGreysOf(const TColorProfile& profile) {
    const cmsHPROFILE greys = profile.Handle.get();
    auto* curve = static_cast<cmsToneCurve*>(cmsReadTag(greys, cmsSigGrayTRCTag)); // owned by the profile
    if (cmsGetColorSpace(greys) != cmsSigGrayData || !curve)
        return {};
    // Declared outside the branch because `curve` may point into it until the new profile is made.
    TToneCurve light(nullptr, cmsFreeToneCurve);
    if (cmsGetPCS(greys) == cmsSigLabData) {
        light = FromLightness(curve);
        curve = light.get();
    }
    // With one curve for all channels, a pixel with three equal samples gets the light that the
    // grey profile gives that sample.
    const TProfileHandle colors = CreateRGBProfile(curve, PlacesOfSRGB);
    SetDescription(colors.get(), "sRGB colours with the greys of a photograph");
    return ProfileBytes(colors.get());
}

QByteArray PressProfile() {
    // If no such file is found, the name is empty, opening fails and the result is empty.
    QFile file(QStandardPaths::locate(QStandardPaths::GenericDataLocation,
                                      QStringLiteral("color/icc/ghostscript/default_cmyk.icc")));
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

static std::shared_ptr<const TColorTransform> NewColorTransform(const TColorProfile& from,
                                                                TColorLayout fromLayout,
                                                                const TColorProfile& to,
                                                                TColorLayout toLayout) {
    // Without the cache of the last colour, threads can share the transform.
    cmsHTRANSFORM handle =
        cmsCreateTransform(from.Handle.get(), FormatOf(fromLayout), to.Handle.get(), FormatOf(toLayout),
                           INTENT_PERCEPTUAL, cmsFLAGS_NOCACHE | cmsFLAGS_HIGHRESPRECALC);
    if (!handle)
        return nullptr;
    const auto transform = std::make_shared<TColorTransform>(handle);
    // The tables read and write three bytes per pixel, blue first, so other layouts stay with the
    // library. `Of` returns null if they don't fit or don't match the handle, which then goes on
    // doing the work.
    if (fromLayout == TColorLayout::BGR && toLayout == TColorLayout::BGR)
        transform->Tables = TColorTables::Of(from.Handle.get(), to.Handle.get(), handle);
    return transform;
}

// Keeps the last transforms, as the photographs of a folder mostly have the same profile.
std::shared_ptr<const TColorTransform> CreateColorTransform(const TColorProfile& from,
                                                            TColorLayout fromLayout, const TColorProfile& to,
                                                            TColorLayout toLayout) {
    // Keyed by the bytes and not by the objects, so a profile that was closed and opened again
    // still finds its transform.
    struct TKnown {
        QByteArray From, To;
        TColorLayout FromLayout, ToLayout;
        std::shared_ptr<const TColorTransform> Transform;
    };
    constexpr size_t MostKnown = 4;
    static std::mutex lock;
    static std::deque<TKnown> last;
    {
        // Released before a transform is created, so that slow work doesn't hold up other threads.
        // Two threads that miss at the same time each create one, and either is usable.
        const std::lock_guard guard(lock);
        const auto known = std::ranges::find_if(last, [&](const TKnown& each) {
            return each.FromLayout == fromLayout && each.ToLayout == toLayout && each.From == from.Bytes &&
                   each.To == to.Bytes;
        });
        if (known != last.end())
            return known->Transform;
    }
    const auto transform = NewColorTransform(from, fromLayout, to, toLayout);
    const std::lock_guard guard(lock);
    // The newest comes first and the oldest is dropped; a hit doesn't change the order. A null
    // transform is kept as well, so a pair that failed isn't tried again while it is remembered.
    last.push_front({from.Bytes, to.Bytes, fromLayout, toLayout, transform});
    if (last.size() > MostKnown)
        last.pop_back();
    return transform;
}

// Compares colours and not names: there are profiles of "linear sRGB", and the usual one has many names.
bool IsSRGB(const TColorProfile& profile) {
    // The comparison runs once per profile object, and other threads wait for it. If no transform
    // can be made, as for a profile that isn't RGB, IsSRGB stays false.
    std::call_once(profile.IsCompared, [&] {
        // Six values per channel, 0, 51 and so on to 255, make 216 colours. One channel of one
        // colour that is off by more than 2 is enough for the answer no.
        constexpr int Step = 51, Tolerance = 2; // of 255
        std::vector<uint8_t> colors;
        for (int red = 0; red <= 255; red += Step)
            for (int green = 0; green <= 255; green += Step)
                for (int blue = 0; blue <= 255; blue += Step)
                    colors.insert(colors.end(), {uint8_t(blue), uint8_t(green), uint8_t(red)});
        const std::shared_ptr<const TColorProfile> usual = OpenColorProfile(SRGBProfile());
        const auto transform = CreateColorTransform(profile, TColorLayout::BGR, *usual, TColorLayout::BGR);
        if (!transform)
            return;
        std::vector<uint8_t> shown(colors.size());
        TransformColors(*transform, colors.data(), shown.data(), int(colors.size() / 3));
        profile.IsSRGB = std::ranges::equal(
            colors, shown, [](int color, int other) { return std::abs(color - other) <= Tolerance; });
    });
    return profile.IsSRGB;
}

// `count` is in pixels, not bytes, and both buffers must have the layouts that the transform was
// created with.
void TransformColors(const TColorTransform& transform, const void* input, void* output, int count) {
    if (transform.Tables)
        transform.Tables->Convert(static_cast<const uint8_t*>(input), static_cast<uint8_t*>(output), count);
    else
        cmsDoTransform(transform.Handle.get(), input, output, cmsUInt32Number(count));
}

}
