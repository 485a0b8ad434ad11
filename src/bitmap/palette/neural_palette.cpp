/*
 * Trains a row of neurons, one for each palette entry, on samples of the image and rounds them to
 * colours at the end. For each sample, Contest picks a winner, and Move pulls it and its
 * neighbours in the row towards the sample's colour. The strength and the reach of that pull
 * shrink as learning goes on, so that the early samples arrange the row and the later ones only
 * adjust it. Everything is integer arithmetic, and the palette needs at least one entry.
 */
#include "bitmap/palette/neural_palette.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

namespace {

constexpr int ColorShift = 4;
constexpr int InitialAlpha = 1 << 10; // how far the winner moves, in units of 1/1024
constexpr int RadiusShift = 6;
constexpr int RadiusUnit = 1 << 8;
constexpr int NeighbourUnit = InitialAlpha * RadiusUnit;
constexpr int FrequencyShift = 10;
constexpr int FrequencyGain = 64;
// Equals FrequencyGain << FrequencyShift. Each change of a frequency thus changes the bias by 1024
// times as much the other way, and the two stay in step.
constexpr int BiasLoss = 65536;
constexpr int BiasShift = 12;

// Returns how many pixels there are for each one that is sampled.
int SampleFactor(int64_t pixels, int quality) {
    // Quality 0 samples one pixel in 30, 50 one in 15, and 100 each pixel.
    if (quality >= 0)
        return (100 - std::min(quality, 100)) * 29 / 100 + 1;
    if (pixels < 2000)
        return 1;
    return int(std::clamp(std::nearbyint((double(pixels) * 13 - 26000) / 148000 + 2), 1.0, 30.0));
}

// Returns the distance between samples in pixels. It has no common divisor with the image's size, so that
// samples come from everywhere.
int SampleStep(int64_t pixels) {
    // With a width of 499, a step of 499 would stay in the first column for ever. A step without a
    // common divisor reaches each pixel once before it repeats.
    for (int prime : {499, 491, 487})
        if (pixels * 3 % prime != 0)
            return prime;
    return 503;
}

// The neurons begin as a grey ramp. Samples of the image pull them towards its colours.
class TNeuralPalette {
public:
    TNeuralPalette(const TPXBitmap& image, std::span<TRGB> colorMap, int quality);

private:
    void Learn(const TPXBitmap& image, int sampleFactor);
    int Contest(int blue, int green, int red);
    void Move(size_t neuron, int blue, int green, int red, int weight, int unit);

    // One vector for each channel, so that the contest runs over all neurons at once. In units of 1/16 colour
    // step.
    std::vector<int> fBlue, fGreen, fRed;
    std::vector<int> fFrequency, fBias;
    std::vector<int> fDistance, fBiasedDistance;
};

TNeuralPalette::TNeuralPalette(const TPXBitmap& image, std::span<TRGB> colorMap, int quality) {
    int count = int(colorMap.size());
    // With 256 neurons, number i starts at 16 * i, which is grey i.
    for (int i = 0; i < count; ++i)
        fBlue.push_back((i << (8 + ColorShift)) / count);
    fGreen = fRed = fBlue;
    fFrequency.assign(size_t(count), 65536 / count);
    fBias.assign(size_t(count), 0);
    fDistance.resize(size_t(count));
    fBiasedDistance.resize(size_t(count));
    Learn(image, SampleFactor(int64_t(image.Width()) * image.Height(), quality));

    auto unbias = [](int value) {
        // Adding half a unit rounds to the nearest step: 1000 / 16 = 62.5 becomes 63. The last of
        // 1024 neurons starts at 4092, which would round to 256 without the clamp.
        return std::clamp((value + (1 << (ColorShift - 1))) >> ColorShift, 0, 255);
    };
    for (int i = 0; i < count; ++i) {
        auto n = size_t(i);
        colorMap[n] = {uint8_t(unbias(fBlue[n])), uint8_t(unbias(fGreen[n])), uint8_t(unbias(fRed[n]))};
    }
}

void TNeuralPalette::Learn(const TPXBitmap& image, int sampleFactor) {
    const int64_t pixels = int64_t(image.Width()) * image.Height();
    const int64_t samples = pixels / sampleFactor;
    // Makes about 100 rounds of shrinking, whatever the image's size. With fewer than 100 samples,
    // each sample ends a round.
    const int64_t cycle = std::max<int64_t>(samples / 100, 1);
    const int step = SampleStep(pixels);
    const int alphaDecrease = 30 + (sampleFactor - 1) / 3;
    const int count = int(fBlue.size());

    int alpha = InitialAlpha;
    int radius = count / 8 << RadiusShift;
    std::vector<int> neighbours; // how strongly the neighbours at each distance move
    auto spread = [&] {
        int reach = radius >> RadiusShift;
        // Below a reach of 2 only the winner moves. Element 0 stays unused, as the winner is moved
        // separately.
        neighbours.assign(size_t(reach > 1 ? reach : 0), 0);
        // The pull falls off with the square of the distance. With a reach of 32, the neighbour at
        // 16 gets 768 * 256 / 1024 = 192, or 192 / 256 of the winner's pull.
        for (int i = 0; i < int(neighbours.size()); ++i)
            neighbours[size_t(i)] = alpha * ((reach * reach - i * i) * RadiusUnit / (reach * reach));
    };
    spread();

    int64_t position = 0;
    for (int64_t i = 1; i <= samples; ++i) {
        TRGB pixel = image.Row<TRGB>(int(position / image.Width()))[position % image.Width()];
        int blue = pixel.b << ColorShift, green = pixel.g << ColorShift, red = pixel.r << ColorShift;
        int winner = Contest(blue, green, red);
        Move(size_t(winner), blue, green, red, alpha, InitialAlpha);
        for (int distance = 1; distance < int(neighbours.size()); ++distance) {
            int weight = neighbours[size_t(distance)];
            if (winner + distance < count)
                Move(size_t(winner + distance), blue, green, red, weight, NeighbourUnit);
            if (winner >= distance)
                Move(size_t(winner - distance), blue, green, red, weight, NeighbourUnit);
        }
        position = (position + step) % pixels;
        if (i % cycle == 0) {
            alpha -= alpha / alphaDecrease;
            radius -= radius / 30;
            // The weights contain both alpha and the radius, so they are worked out anew.
            spread();
        }
    }
}

// Returns the neuron that is nearest to a colour. Neurons that win often are at a disadvantage.
int TNeuralPalette::Contest(int blue, int green, int red) {
    const size_t count = fBlue.size();
    for (size_t i = 0; i < count; ++i) {
        fDistance[i] = std::abs(fBlue[i] - blue) + std::abs(fGreen[i] - green) + std::abs(fRed[i] - red);
        fBiasedDistance[i] = fDistance[i] - (fBias[i] >> BiasShift);
    }
    // Frequencies fade by 1/1024 in each contest, and the bias gains in return, so a neuron that
    // hasn't won for long gets better chances. Frequencies below 1024 no longer fade.
    for (size_t i = 0; i < count; ++i) {
        int loss = fFrequency[i] >> FrequencyShift;
        fFrequency[i] -= loss;
        fBias[i] += loss << FrequencyShift;
    }
    auto first = [](const std::vector<int>& values) {
        int smallest = values[0];
        for (int value : values)
            smallest = std::min(smallest, value);
        return std::find(values.begin(), values.end(), smallest) - values.begin();
    };
    // The plain nearest neuron pays for the win, but the one that is nearest after the bias is
    // returned. One payment lowers the bias by 65536, which adds 16 units, or one colour step, to
    // that neuron's later distances. The current ones were worked out before.
    auto nearest = size_t(first(fDistance));
    fFrequency[nearest] += FrequencyGain;
    fBias[nearest] -= BiasLoss;
    return int(first(fBiasedDistance));
}

// Differences stay below 4096 and weights don't exceed NeighbourUnit, so the product is at most
// about 2^30 and fits an int.
void TNeuralPalette::Move(size_t neuron, int blue, int green, int red, int weight, int unit) {
    fBlue[neuron] -= (fBlue[neuron] - blue) * weight / unit;
    fGreen[neuron] -= (fGreen[neuron] - green) * weight / unit;
    fRed[neuron] -= (fRed[neuron] - red) * weight / unit;
}

}

void LearnPalette(const TPXBitmap& image, std::span<TRGB> colorMap, int quality) {
    TNeuralPalette(image, colorMap, quality);
}

}
