// What the samples of a stream are, and how that is told to programs: as a dictionary.
#pragma once

#include <optional>

#include "foundation/containers/dictionary.h"
#include "platform/video/media.h"

namespace pixolan {

// clang-format off
enum class TPXMajorType : uint8_t {
    Default, Audio, Video, Protected, SAMI, Script, Image, HTML, Binary, FileTransfer
};
// clang-format on

// What is not known is left out.
struct TPXMediaType {
    std::optional<TPXMajorType> MajorType;
    std::optional<uint32_t> SubType; // four letters, or one of the numbers for RGB and for sound
    std::optional<bool> Compressed;
    std::optional<uint32_t> AvgBitrate;
    std::optional<bool> AllSamplesIndependent;

    std::optional<TSize> FrameSize;
    std::optional<int> DefaultStride; // negative: the last row comes first
    std::optional<TRatio> FrameRate, FrameRateMax, FrameRateMin;
    std::optional<uint32_t> InterlaceMode, VideoLighting, VideoRotation, SourceContentHint;
    std::optional<TRatio> PixelAspectRatio;

    std::optional<uint32_t> AudioBitsPerSample, AudioNumChannels, AudioSamplesPerSecond, AudioBlockAlignment,
        AudioAvgBytesPerSecond;
    std::optional<double> AudioFloatSamplesPerSecond;
    std::optional<bool> AudioPreferWaveFormatEx;
};

TPXDictionary DescribeMediaType(const TPXMediaType& type);
// Keys are looked for in inner dictionaries too. Those that only report are not taken: bit rate, stride, the
// range of rates, the rate of floats, the content hint.
TPXMediaType BuildMediaType(const TPXDictionary& description);
TPXMediaType MediaTypeOfStream(TStreamKind kind, const TStreamFormat& format);

// Empty when the type has none.
QString MajorTypeName(const TPXMediaType& type);
QString SubTypeName(uint32_t subType);
uint32_t SubTypeOfName(const QString& name);
// The type's own, else that of its subtype and width. 0 when there is none.
int DefaultStrideOf(const TPXMediaType& type);

// The layout of a subtype that the sample decoders know.
std::optional<TPixelLayout> LayoutOfSubType(uint32_t subType);
// In any case of the letters.
bool IsDecodableSubType(const QString& name);

}
