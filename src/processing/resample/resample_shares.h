// What every filter that mixes pixels comes down to, along one axis: the source pixels of each target pixel,
// and their weights.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

namespace pixolan {

struct TShare {
    int Source; // lies inside the image
    float Weight;
};

// The shares of the target indexes from `Begin` on.
struct TShares {
    int Begin;
    std::vector<TShare> All;
    std::vector<size_t> FirstOf = {0}; // first share of each index, and one more for the end

    explicit TShares(int begin) : Begin(begin) {}
    void Add(int source, double weight) { All.push_back({source, float(weight)}); }
    void EndPixel() { FirstOf.push_back(All.size()); }

    std::span<const TShare> operator[](int index) const {
        const size_t first = FirstOf[size_t(index - Begin)];
        return {All.data() + first, FirstOf[size_t(index - Begin) + 1] - first};
    }
    int FirstSource() const { return std::ranges::min(All, {}, &TShare::Source).Source; }
    int LastSource() const { return std::ranges::max(All, {}, &TShare::Source).Source; }
};

}
