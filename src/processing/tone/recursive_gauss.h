// A Gaussian blur whose cost doesn't depend on its width: one third-order recursion runs forwards along a
// line, and another one back (Young and van Vliet).
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

namespace pixolan {

// Blurs several channels side by side. At both ends, the line continues as its mirror image.
template <size_t Channels>
class TRecursiveGauss {
public:
    using TSample = std::array<double, Channels>;
    using TState = std::array<TSample, 3>; // the last results, the newest first

    // The states with which the recursions enter a piece of a line. With them, the piece can be blurred
    // without the rest.
    struct TEntry {
        TState Forward, Backward;
    };

    explicit TRecursiveGauss(double sigma) {
        const double q = sigma >= 2.5   ? 0.98711 * sigma - 0.96330
                         : sigma >= 0.5 ? 3.97156 - 4.14554 * std::sqrt(1 - 0.26891 * sigma)
                                        : 0.1147705;
        const double q2 = q * q, q3 = q2 * q, b0 = 1.57825 + 2.44413 * q + 1.4281 * q2 + 0.422205 * q3;
        const std::array exact{(2.44413 * q + 2.85619 * q2 + 1.26661 * q3) / b0,
                               -(1.4281 * q2 + 1.26661 * q3) / b0, 0.422205 * q3 / b0};
        const std::array single{double(float(exact[0])), double(float(exact[1])), double(float(exact[2]))};
        // From a sigma of about 200 on, the gain is lost in the rounding of floats, and the filter would
        // oscillate.
        fFeedback = std::abs(GainOf(single) / GainOf(exact) - 1) < 0.5 ? single : exact;
        fGain = GainOf(fFeedback);
    }

    // Works in place. `entries` receives one entry for each piece of `pieceLength` samples, or is empty.
    void Blur(std::span<TSample> line, size_t pieceLength = SIZE_MAX, std::span<TEntry> entries = {}) {
        const size_t length = line.size(), pieces = (length - 1) / pieceLength + 1;
        auto piece = [&](size_t i) {
            return line.subspan(i * pieceLength, std::min(pieceLength, length - i * pieceLength));
        };
        fMirrored.assign(line.rbegin(), line.rend());

        TState state = Run({}, fMirrored.begin(), fMirrored.end());
        fMirrored.assign(line.rbegin(), line.rend());
        for (size_t i = 0; i < pieces; ++i) {
            if (!entries.empty())
                entries[i].Forward = state;
            state = Run(state, piece(i).begin(), piece(i).end());
        }
        Run(state, fMirrored.begin(), fMirrored.end());

        state = Run({}, fMirrored.rbegin(), fMirrored.rend());
        for (size_t i = pieces; i-- > 0;) {
            if (!entries.empty())
                entries[i].Backward = state;
            state = Run(state, piece(i).rbegin(), piece(i).rend());
        }
    }

    // Gives a piece the same result as Blur, without the rest of its line.
    void BlurAgain(std::span<TSample> piece, const TEntry& entry) const {
        Run(entry.Forward, piece.begin(), piece.end());
        Run(entry.Backward, piece.rbegin(), piece.rend());
    }

private:
    static double GainOf(const std::array<double, 3>& feedback) {
        return 1 - (feedback[0] + feedback[1] + feedback[2]);
    }

    template <typename Iterator>
    TState Run(const TState& state, Iterator sample, Iterator end) const {
        const auto [b1, b2, b3] = fFeedback;
        const double gain = fGain;
        TSample last = state[0], second = state[1], third = state[2];
        for (; sample != end; ++sample)
#pragma GCC unroll 3
            for (size_t c = 0; c < Channels; ++c) {
                const double result = gain * (*sample)[c] + b3 * third[c] + b2 * second[c] + b1 * last[c];
                third[c] = second[c];
                second[c] = last[c];
                last[c] = (*sample)[c] = result;
            }
        return {last, second, third};
    }

    std::array<double, 3> fFeedback;
    double fGain;
    std::vector<TSample> fMirrored;
};

}
