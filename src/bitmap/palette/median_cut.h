// A palette made by cutting the colour space into boxes, for few colours.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXBitmap;

// Works on 5 bits of each channel: the palette has multiples of 8 up to 248.
class TMedianCut {
public:
    // A px24RGB image. Entries beyond the colours that can be told apart keep their values.
    TMedianCut(const TPXBitmap& image, std::span<TRGB> colorMap);

    int IndexOf(TRGB color) const { return fBoxOfCell[Cell(color.r >> 3, color.g >> 3, color.b >> 3)]; }

private:
    static constexpr int Bins = 32;
    enum { Red, Green, Blue, Channels };
    using THistogram = std::array<int64_t, Bins>;

    struct TBox {
        double Error = 0; // the share in the image's squared error
        std::array<double, Channels> Mean{};
        int64_t Count = 0;
        std::array<THistogram, Channels> Histogram{};
        std::array<int, Channels> First{};
        std::array<int, Channels> End{}; // one past the last
    };
    struct TSplit {
        TBox Low, High;
    };

    static size_t Cell(int red, int green, int blue) { return size_t(red << 10 | green << 5 | blue); }
    void CountColors(const TPXBitmap& image);
    template <typename Visit>
    void VisitCells(const TBox& box, Visit visit) const;
    void Measure(TBox& box) const;
    std::optional<TSplit> Split(const TBox& box) const;
    std::optional<TSplit> Split(const TBox& box, int channel) const;

    std::vector<int64_t> fCounts;
    int64_t fPixels;
    std::vector<TBox> fBoxes;
    std::vector<uint16_t> fBoxOfCell;
};

}
