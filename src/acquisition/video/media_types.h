// The media type of a stream, and its description for programs as a dictionary.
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

// Unknown properties are empty.
struct TPXMediaType {
    std::optional<TPXMajorType> MajorType;
    std::optional<uint32_t> SubType; // a four-character code, or a number for RGB and sound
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
// Finds keys in inner dictionaries, too. Ignores those that are only informative: bit rate, stride, range of
// frame rates, sample rate as a float, content hint.
TPXMediaType BuildMediaType(const TPXDictionary& description);
TPXMediaType MediaTypeOfStream(TStreamKind kind, const TStreamFormat& format);

// Empty if the type has no name.
QString MajorTypeName(const TPXMediaType& type);
QString SubTypeName(uint32_t subType);
uint32_t SubTypeOfName(const QString& name);
// Returns the stride of the type, else the usual one for its subtype and width, or 0 if there is none.
int DefaultStrideOf(const TPXMediaType& type);

// Returns nothing for a subtype that the sample decoders don't support.
std::optional<TPixelLayout> LayoutOfSubType(uint32_t subType);
// Ignores case.
bool IsDecodableSubType(const QString& name);

}
