/*
 * Converts BGR pixels between two RGB profiles made of a matrix and curves, with table lookups in
 * place of the library's transform. `Of` is the way in: Fill computes the tables, then AgreesWith
 * compares them with the real transform, and a failure of either gives null. Convert reads what
 * Fill has stored, so it needs a successful Fill before it.
 */
#include "platform/engines/color_tables.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include <lcms2.h>
#include <lcms2_plugin.h>

namespace pixolan {

namespace {

// The scale of the light values, which after a shift serve as indexes into the tables of samples.
constexpr int StepsOfLight = 1 << 14; // from black to white

// Blue, green and red.
struct TPrimaries {
    // Each colour is a column, in the order of the bytes of a pixel.
    cmsMAT3 ToXYZ;
    std::array<const cmsToneCurve*, 3> Curves; // owned by the profile
};

std::optional<TPrimaries> PrimariesOf(cmsHPROFILE profile) {
    constexpr std::array colorants = {cmsSigBlueColorantTag, cmsSigGreenColorantTag, cmsSigRedColorantTag};
    constexpr std::array curves = {cmsSigBlueTRCTag, cmsSigGreenTRCTag, cmsSigRedTRCTag};
    // Profiles that work by lookup tables can't be expressed as one matrix and are left to the
    // library.
    if (cmsGetColorSpace(profile) != cmsSigRgbData || !cmsIsMatrixShaper(profile))
        return std::nullopt;
    TPrimaries primaries;
    for (size_t i = 0; i < 3; ++i) {
        const auto* place = static_cast<const cmsCIEXYZ*>(cmsReadTag(profile, colorants[i]));
        primaries.Curves[i] = static_cast<const cmsToneCurve*>(cmsReadTag(profile, curves[i]));
        if (!place || !primaries.Curves[i])
            return std::nullopt;
        primaries.ToXYZ.v[0].n[i] = place->X;
        primaries.ToXYZ.v[1].n[i] = place->Y;
        primaries.ToXYZ.v[2].n[i] = place->Z;
    }
    return primaries;
}

}

std::unique_ptr<const TColorTables> TColorTables::Of(void* from, void* to, void* transform) {
    auto tables = std::make_unique<TColorTables>();
    return tables->Fill(from, to) && tables->AgreesWith(transform) ? std::move(tables) : nullptr;
}

bool TColorTables::Fill(void* from, void* to) {
    const std::optional<TPrimaries> source = PrimariesOf(from), target = PrimariesOf(to);
    cmsMAT3 fromXYZ, matrix;
    // Primaries that lie on one line have no inverse, and the tables are given up.
    if (!source || !target || !_cmsMAT3inverse(&target->ToXYZ, &fromXYZ))
        return false;
    // Leads from the light of the source straight to that of the target.
    _cmsMAT3per(&matrix, &fromXYZ, &source->ToXYZ);
    for (size_t i = 0; i < 3; ++i)
        for (size_t sample = 0; sample < 256; ++sample) {
            const double light = cmsEvalToneCurveFloat(source->Curves[i], float(sample) / 255) * StepsOfLight;
            // What this sample of channel i adds to the light of target channel k. The matrix
            // product is thereby reduced to adding three entries per pixel.
            for (int k = 0; k < 3; ++k)
                fLight[i][sample][k] = float(matrix.v[k].n[i] * light);
        }
    for (int k = 0; k < 3; ++k) {
        // Colours that the target can't show lie below black or above white.
        double least = 0, most = 0;
        // The least and the greatest sum that any pixel can reach in target channel k.
        for (const auto& channel : fLight) {
            const auto ends = std::ranges::minmax(channel, {}, [k](const TLanes& light) { return light[k]; });
            least += ends.min[k];
            most += ends.max[k];
        }
        // Bounds the table to about 131,000 entries. The negated form also refuses a range that is
        // not a number.
        if (!(most - least < 8 * StepsOfLight))
            return false;
        // Makes the least sum 0.5, so that cutting off the fraction in Convert rounds to the
        // nearest index. One channel suffices, as each sum has one entry of it. With a least sum
        // of -1000, black gets 1000.5 and so index 1000, for which the table below computes a
        // light of 0.
        for (TLanes& light : fLight[0])
            light[k] += float(0.5 - least);
        const std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)> curve(
            cmsReverseToneCurve(target->Curves[size_t(k)]), cmsFreeToneCurve);
        if (!curve)
            return false;
        std::vector<uint8_t>& table = fTables[size_t(k)];
        // The 2 leaves room at the end for the added half and for rounding errors of the sums.
        for (int step = 0; step < most - least + 2; ++step) {
            const double light = std::clamp((step + least) / StepsOfLight, 0.0, 1.0);
            const double sample = cmsEvalToneCurveFloat(curve.get(), float(light));
            table.push_back(uint8_t(std::lround(std::clamp(sample, 0.0, 1.0) * 255)));
        }
        // Points to the first equal table, at the latest the one just filled, so equal channels
        // share memory. The pointers lead into this object's vectors, which must not change
        // afterwards.
        fSamples[size_t(k)] = std::ranges::find(fTables, table)->data();
    }
    return true;
}

bool TColorTables::AgreesWith(void* transform) const {
    // 18 values per channel make 5832 colours, none of which may differ by more than 1 in any
    // channel.
    constexpr int Step = 15;
    std::vector<uint8_t> colors;
    for (int blue = 0; blue <= 255; blue += Step)
        for (int green = 0; green <= 255; green += Step)
            for (int red = 0; red <= 255; red += Step)
                colors.insert(colors.end(), {uint8_t(blue), uint8_t(green), uint8_t(red)});
    std::vector<uint8_t> exact(colors.size()), quick(colors.size());
    const int count = int(colors.size() / 3);
    cmsDoTransform(transform, colors.data(), exact.data(), cmsUInt32Number(count));
    Convert(colors.data(), quick.data(), count);
    return std::ranges::equal(exact, quick, [](int one, int other) { return std::abs(one - other) <= 1; });
}

void TColorTables::Convert(const uint8_t* input, uint8_t* output, int count) const {
    using TIntegers [[gnu::vector_size(16)]] = int32_t;
    const auto [blue, green, red] = fSamples;
    for (const uint8_t* const end = input + 3 * int64_t(count); input != end; input += 3, output += 3) {
        // All three input bytes are read before an output byte is written, so a row can be
        // converted in place.
        const TLanes light = fLight[0][input[0]] + fLight[1][input[1]] + fLight[2][input[2]];
        const auto step = __builtin_convertvector(light, TIntegers);
        output[0] = blue[step[0]];
        output[1] = green[step[1]];
        output[2] = red[step[2]];
    }
}

}
