// A palette learnt by a neural network, for many colours.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXBitmap;

// Samples of the image pull the neurons, which begin as a grey ramp, to where its colours are.
class TNeuralPalette {
public:
    // A px24RGB image. Quality 0 (fast) to 100 (every pixel is looked at); -1: by the image's size.
    TNeuralPalette(const TPXBitmap& image, std::span<TRGB> colorMap, int quality);

    int IndexOf(TRGB color) const;

private:
    struct TNeuron {
        int Blue, Green, Red;
        int Index; // in the palette
    };

    void Learn(const TPXBitmap& image, int sampleFactor);
    int Contest(int blue, int green, int red);
    void Move(size_t neuron, int blue, int green, int red, int weight, int unit);
    void BuildGreenIndex();
    int Search(TRGB color) const;

    // A channel each, so that the contest runs over all neurons at once. 1/16 of a colour step.
    std::vector<int> fBlue, fGreen, fRed;
    std::vector<int> fFrequency, fBias;
    std::vector<int> fDistance, fBiasedDistance;

    std::vector<TNeuron> fNeurons; // the result, by green
    std::array<int, 256> fGreenIndex{};
    // The answers given last: 8 bits of the colour that the slot does not say, and the index + 1.
    mutable std::vector<std::atomic<uint32_t>> fKnown;
};

}
