#include "acquisition/video/media_types.h"

#include <span>

#include <QtEndian>

#include "foundation/storage/bits.h"
#include "foundation/text/numbers.h"

namespace pixolan {

namespace {

using TName = std::pair<uint32_t, const char*>;
using TNames = std::span<const TName>;

// clang-format off
constexpr TName MajorTypes[] = {{1, "Audio"}, {2, "Video"}, {3, "Protected"}, {4, "SAMI"}, {5, "Script"},
                                {6, "Image"}, {7, "HTML"}, {8, "Binary"}, {9, "FileTransfer"}};
constexpr TName SubTypes[] = {
    {1, "PCM"}, {3, "Float"}, {8, "DTS"}, {9, "DRM"}, {10, "MSP1"}, {20, "RGB24"}, {21, "ARGB32"}, {22, "RGB32"},
    {23, "RGB565"}, {24, "RGB555"}, {41, "RGB8"}, {80, "MPEG"}, {85, "MP3"}, {146, "Dolby_AC3_SPDIF"},
    {353, "WMAudioV8"}, {354, "WMAudioV9"}, {355, "WMAudio_Lossless"}, {356, "WMASPDIF"}, {5632, "ADTS"},
    {5648, "AAC"}};
constexpr TName Lightings[] = {{1, "Bright"}, {2, "Office"}, {3, "Dim"}, {4, "Dark"}};
constexpr TName InterlaceModes[] = {
    {2, "Progressive"}, {3, "FieldInterleavedUpperFirst"}, {4, "FieldInterleavedLowerFirst"},
    {5, "FieldSingleUpper"}, {6, "FieldSingleLower"}, {7, "MixedInterlaceOrProgressive"}};
constexpr TName ContentHints[] = {{0, "None"}, {1, "16:9"}, {2, "2.35:1"}};
// clang-format on

using TNumber = std::optional<uint32_t> TPXMediaType::*;
using TTruth = std::optional<bool> TPXMediaType::*;

// Properties that are converted unchanged in both directions.
constexpr std::pair<const char*, TNumber> Numbers[] = {
    {"AudioBitsPerSample", &TPXMediaType::AudioBitsPerSample},
    {"AudioNumChannels", &TPXMediaType::AudioNumChannels},
    {"AudioSamplesPerSecond", &TPXMediaType::AudioSamplesPerSecond},
    {"AudioBlockAlignment", &TPXMediaType::AudioBlockAlignment},
    {"AudioAvgBytesPerSecond", &TPXMediaType::AudioAvgBytesPerSecond},
    {"VideoRotation", &TPXMediaType::VideoRotation}};
constexpr std::pair<const char*, TTruth> Truths[] = {
    {"Compressed", &TPXMediaType::Compressed},
    {"AllSamplesIndependent", &TPXMediaType::AllSamplesIndependent},
    {"AudioPreferWaveFormatEx", &TPXMediaType::AudioPreferWaveFormatEx}};

QString NameOf(TNames names, uint32_t value, const QString& otherwise) {
    const auto found = std::ranges::find(names, value, &TName::first);
    return found != names.end() ? found->second : otherwise;
}

uint32_t ValueOf(TNames names, const QString& name) {
    const auto found = std::ranges::find_if(names, [&](const TName& row) { return name == row.second; });
    return found != names.end() ? found->first : 0;
}

}

QString MajorTypeName(const TPXMediaType& type) {
    return type.MajorType ? NameOf(MajorTypes, uint32_t(*type.MajorType), "Unknown") : QString();
}

QString SubTypeName(uint32_t subType) {
    char letters[5] = {};
    qToLittleEndian(subType, letters);
    return NameOf(SubTypes, subType, QString::fromLatin1(letters));
}

uint32_t SubTypeOfName(const QString& name) {
    const uint32_t listed = ValueOf(SubTypes, name);
    return listed ? listed
                  : qFromLittleEndian<uint32_t>(name.toLatin1().leftJustified(4, 0, true).constData());
}

std::optional<TPixelLayout> LayoutOfSubType(uint32_t subType) {
    constexpr std::pair<uint32_t, TPixelLayout> Layouts[] = {{CodingRGB24, TPixelLayout::BGR24},
                                                             {CodingRGB32, TPixelLayout::BGR32},
                                                             {FourCC("YUY2"), TPixelLayout::YUY2},
                                                             {FourCC("I420"), TPixelLayout::I420},
                                                             {FourCC("NV12"), TPixelLayout::NV12}};
    for (const auto& [known, layout] : Layouts)
        if (known == subType)
            return layout;
    return std::nullopt;
}

bool IsDecodableSubType(const QString& name) {
    return LayoutOfSubType(SubTypeOfName(name.toUpper())).has_value();
}

int DefaultStrideOf(const TPXMediaType& type) {
    if (type.DefaultStride)
        return *type.DefaultStride;
    const int width = type.FrameSize.value_or(TSize()).Width;
    const uint32_t subType = type.SubType.value_or(0);
    if (width < 1 || width > INT32_MAX / 8)
        return 0;
    // RGB is stored as in a BMP file: from the bottom up, with rows padded to 4 bytes.
    constexpr std::pair<uint32_t, int> RGBBytes[] = {{20, 3}, {21, 4}, {22, 4}, {23, 2}, {24, 2}, {41, 1}};
    for (const auto& [known, bytes] : RGBBytes)
        if (known == subType)
            return -int(CalcRowLength(width, bytes * 8));
    if (subType == FourCC("UYVY") || subType == FourCC("YVYU"))
        return TightStep(TPixelLayout::YUY2, width);
    if (subType == FourCC("YV12") || subType == FourCC("IYUV"))
        return width;
    const std::optional<TPixelLayout> layout = LayoutOfSubType(subType);
    return layout ? TightStep(*layout, width) : 0;
}

TPXDictionary DescribeMediaType(const TPXMediaType& type) {
    TPXDictionary description;
    if (!type.MajorType)
        return description;
    description.Insert("MajorType", MajorTypeName(type));
    if (type.SubType)
        description.Insert("SubType", SubTypeName(*type.SubType));
    for (const auto& [key, truth] : Truths)
        if (type.*truth)
            description.Insert(key, *(type.*truth));
    if (type.AvgBitrate)
        description.Insert("AvgBitrate", double(*type.AvgBitrate));
    if (type.FrameSize) {
        description.Insert("FrameWidth", double(type.FrameSize->Width));
        description.Insert("FrameHeight", double(type.FrameSize->Height));
    }
    description.Insert("DefaultStride", DefaultStrideOf(type));
    for (const auto& [key, rate] : {std::pair{"FrameRate", type.FrameRate},
                                    {"FrameRateMax", type.FrameRateMax},
                                    {"FrameRateMin", type.FrameRateMin}})
        if (rate && rate->Denominator != 0)
            description.Insert(key, rate->Value());
    if (type.InterlaceMode)
        description.Insert("InterlaceMode", NameOf(InterlaceModes, *type.InterlaceMode, "Unknown"));
    if (type.VideoLighting)
        description.Insert("VideoLighting", NameOf(Lightings, *type.VideoLighting, "Unknown"));
    for (const auto& [key, number] : Numbers)
        if (type.*number)
            description.Insert(key, double(*(type.*number)));
    if (type.AudioFloatSamplesPerSecond)
        description.Insert("AudioFloatSamplesPerSecond", *type.AudioFloatSamplesPerSecond);
    if (const auto& aspect = type.PixelAspectRatio)
        description.Insert("PixelAspectRatio",
                           QStringLiteral("%1:%2").arg(aspect->Numerator).arg(aspect->Denominator));
    if (type.SourceContentHint)
        description.Insert("SourceContentHint", NameOf(ContentHints, *type.SourceContentHint, {}));
    return description;
}

TPXMediaType BuildMediaType(const TPXDictionary& description) {
    auto find = [&](const char* key) { return description.Find(key, TPXKeySearch::Recursive); };
    TPXMediaType type;
    if (const TPXDictionaryValue* name = find("MajorType"))
        type.MajorType = TPXMajorType(ValueOf(MajorTypes, name->ToText()));
    if (const TPXDictionaryValue* name = find("SubType"))
        type.SubType = SubTypeOfName(name->ToText());
    if (const TPXDictionaryValue* rate = find("FrameRate")) {
        const TPXFraction fraction = FloatToFraction(rate->ToDouble(), 5e-9);
        type.FrameRate = {fraction.Numerator, fraction.Denominator};
    }
    if (find("FrameWidth") && find("FrameHeight"))
        type.FrameSize = {find("FrameWidth")->ToInteger(), find("FrameHeight")->ToInteger()};
    if (const TPXDictionaryValue* name = find("InterlaceMode"))
        type.InterlaceMode = ValueOf(InterlaceModes, name->ToText());
    if (const TPXDictionaryValue* name = find("VideoLighting"))
        type.VideoLighting = ValueOf(Lightings, name->ToText());
    for (const auto& [key, number] : Numbers)
        if (const TPXDictionaryValue* value = find(key))
            type.*number = uint32_t(value->ToInteger());
    for (const auto& [key, truth] : Truths)
        if (const TPXDictionaryValue* value = find(key))
            type.*truth = value->ToBoolean();
    if (const TPXDictionaryValue* value = find("PixelAspectRatio")) {
        const TRatio aspect{value->ToText().section(':', 0, 0).toInt(),
                            value->ToText().section(':', 1).toInt()};
        if (aspect.Numerator != 0 && aspect.Denominator != 0)
            type.PixelAspectRatio = aspect;
    }
    return type;
}

TPXMediaType MediaTypeOfStream(TStreamKind kind, const TStreamFormat& format) {
    TPXMediaType type{.MajorType = kind == TStreamKind::Sound ? TPXMajorType::Audio : TPXMajorType::Video,
                      .SubType = format.Coding,
                      .Compressed = format.Compressed,
                      .AllSamplesIndependent = !format.Compressed || format.Coding == FourCC("MJPG")};
    if (format.BitRate > 0)
        type.AvgBitrate = uint32_t(std::min<int64_t>(format.BitRate, UINT32_MAX));
    if (kind == TStreamKind::Sound) {
        type.AudioNumChannels = format.Sound.Channels;
        type.AudioSamplesPerSecond = format.Sound.Rate;
        type.AudioBitsPerSample = 16;
        type.AudioAvgBytesPerSecond =
            format.Compressed ? format.BitRate / 8 : format.Sound.BytesOf(MediaSecond);
        if (!format.Compressed)
            type.AudioBlockAlignment = format.Sound.BlockSize();
        return type;
    }
    type.FrameSize = format.Size;
    if (format.FrameRate.IsPositive())
        type.FrameRate = format.FrameRate;
    type.InterlaceMode = format.Fields == TFieldOrder::Unknown ? 7 : 1 + uint32_t(format.Fields);
    type.PixelAspectRatio = format.PixelAspect;
    type.VideoRotation = 0; // pictures come upright
    if (const std::optional<TPixelLayout> layout = LayoutOfSubType(format.Coding))
        type.DefaultStride = TightStep(*layout, format.Size.Width);
    return type;
}

}
