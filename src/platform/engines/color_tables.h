// Quick conversion of the colours of photographs for the screen.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace pixolan {

// Converts pixels of blue, green and red in 8 bits between two profiles that consist of a matrix and three
// curves, like those of cameras, phones and screens. Lcms takes several times as long for them.
class TColorTables {
public:
    // The arguments are handles of lcms: two profiles, and the transform between them. Returns null for
    // profiles of another kind, and whenever the colours would differ from those of the transform.
    static std::unique_ptr<const TColorTables> Of(void* from, void* to, void* transform);

    void Convert(const uint8_t* input, uint8_t* output, int count) const;

private:
    using TLanes [[gnu::vector_size(16)]] = float;

    bool Fill(void* from, void* to);
    bool AgreesWith(void* transform) const;

    // What each sample of the input adds to the light of the output, in steps of its tables.
    std::array<std::array<TLanes, 256>, 3> fLight;
    std::array<std::vector<uint8_t>, 3> fTables;
    std::array<const uint8_t*, 3> fSamples; // by their light; equal tables are used once, as that saves cache
};

}
