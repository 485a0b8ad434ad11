// The wavelets and the arithmetic coding of JPEG 2000. Failure raises EPlatformError with the library's
// reason.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "platform/engines/engine.h"

namespace pixolan {

class TStream;

enum TJ2kContainer : uint8_t { jkFile, jkCodestream };

struct TJ2kSampleFormat {
    int Precision = 8; // bits
    bool IsSigned = false;
    int StepX = 1; // pixels across for one sample; `StepY` counts down
    int StepY = 1;
};

// A decoded component. Positions are counted in its own samples, from the origin of the file's grid.
struct TJ2kPlane : TJ2kSampleFormat {
    int64_t Left = 0;
    int64_t Top = 0;
    int Width = 0;
    int Height = 0;
    const int32_t* Samples = nullptr;
};

struct TJ2kDecoding {
    TJ2kContainer Container;
    int Reduction; // how often width and height are halved
    // The wanted rows of the grid at full size; both 0: all.
    int64_t Top;
    int64_t Bottom;
    int Threads;
};

struct TJ2kEncoding {
    enum TColors : uint8_t { Grey, RGB, YCbCr };

    TJ2kContainer Container;
    int Width, Height;
    int TileWidth, TileHeight;
    TColors Colors;
    std::vector<TJ2kSampleFormat> Components; // an additional component after the colours is alpha
    bool IsLossy;
    double Ratio;          // of the sizes before and after; 0: no limit
    double SignalToNoise;  // decibels, in place of the ratio; 0: no limit
    bool ResolutionsFirst; // orders the data by resolutions, else by quality
    int Threads;
};

class IJpeg2000Engine : public IEngine {
public:
    static constexpr TEngineName EngineName{"jpeg2000", "libopenjp2-7-dev"};

    // Decodes from the stream's position on. The planes are in the order of their meaning, with a palette
    // applied, and only valid during the call of `take`. `goesOn` is called regularly, and returns false to
    // end the call.
    using TTakePlanes = std::function<void(std::span<const TJ2kPlane>)>;
    virtual void Decode(TStream& stream, const TJ2kDecoding& decoding, const TTakePlanes& take,
                        const std::function<bool()>& goesOn) = 0;

    // Fills the span with samples of a component's row, beginning at `column`. Returns false to stop the
    // work.
    using TGiveSamples = std::function<bool(int component, int column, int row, std::span<uint16_t>)>;
    virtual void Encode(TStream& stream, const TJ2kEncoding& encoding, const TGiveSamples& give) = 0;
};

}
