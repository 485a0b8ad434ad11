// What every filter that mixes pixels comes down to, along one axis: the source pixels of each target pixel,
// and their weights.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "foundation/pxxDefs.h"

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
    // From now on, both the source pixels from `first` on and the target pixels count from 0.
    void CountFrom(int first) {
        Begin = 0;
        for (TShare& share : All)
            share.Source -= first;
    }
    // From now on, each `size` neighbouring source pixels count as one, which has their mean value.
    void JoinSources(int size) {
        TShares joined(Begin);
        for (size_t i = 0; i + 1 < FirstOf.size(); ++i) {
            for (const TShare& share : (*this)[Begin + int(i)])
                if (joined.All.size() > joined.FirstOf.back() &&
                    joined.All.back().Source == share.Source / size)
                    joined.All.back().Weight += share.Weight;
                else
                    joined.Add(share.Source / size, share.Weight);
            joined.EndPixel();
        }
        *this = std::move(joined);
    }
    int LastSource() const { return std::ranges::max(All, {}, &TShare::Source).Source; }
};

// With rfFastLinear, columns and rows begin differently if the image is enlarged.
enum class TImageAxis { Columns, Rows };

// For any filter that mixes pixels. `begin` and `end` name the target indexes that are needed.
TShares SharesOf(TResampleFilter filter, TImageAxis axis, int sourceLength, int targetLength, int begin,
                 int end);

}
