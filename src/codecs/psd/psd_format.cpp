/*
 * Translates between the numbers of the format and the terms of the program: header, pixel format,
 * blend operations and lengths. Failures show in different ways. A header that isn't accepted
 * comes back with version 0, a mode without a format as pxNull and an unknown blend key as normal,
 * while a length too large for its field raises an error. TPsdLengthField reserves space for a
 * length and later goes back to it, so its stream must allow that.
 */
#include "codecs/psd/psd_format.h"

#include "codecs/guard.h"
#include "codecs/psd/psd.h"

namespace pixolan {

TPSDHeader TPSDHeader::Read(TStream& stream) {
    if (stream.ReadBytes(4) != "8BPS")
        return {};
    TPSDHeader header;
    header.Version = ReadBigEndian<uint16_t>(stream);
    stream.ReadBytes(6); // reserved
    header.Channels = ReadBigEndian<uint16_t>(stream);
    header.Rows = ReadBigEndian<uint32_t>(stream);
    header.Columns = ReadBigEndian<uint32_t>(stream);
    header.Depth = ReadBigEndian<uint16_t>(stream);
    header.Mode = ReadBigEndian<uint16_t>(stream);
    // This is only a rough test. A depth of 3 passes and is turned down by PixelFormat; version 0
    // passes too, but means failure to IsPSDStream anyway.
    const bool isValid = header.Version <= 2 && header.Channels >= 1 && header.Channels <= 24 &&
                         ((header.Depth >= 1 && header.Depth <= 16) || header.Depth == 32) &&
                         header.Mode < 10;
    return isValid ? header : TPSDHeader{};
}

void TPSDHeader::Write(TStream& stream) const {
    stream.WriteBytes("8BPS");
    WriteBigEndian<uint16_t>(stream, uint16_t(Version));
    stream.WriteBytes(QByteArray(6, '\0'));
    WriteBigEndian<uint16_t>(stream, uint16_t(Channels));
    WriteBigEndian<uint32_t>(stream, uint32_t(Rows));
    WriteBigEndian<uint32_t>(stream, uint32_t(Columns));
    WriteBigEndian<uint16_t>(stream, uint16_t(Depth));
    WriteBigEndian<uint16_t>(stream, uint16_t(Mode));
}

TPXPixelFormat TPSDHeader::PixelFormat() const {
    // Beyond this line the depth is 8, 16 or 32, so "not 8" below means 16 bits or floats, which
    // both go into 16-bit samples.
    if (Depth != 8 && Depth != 16 && Depth != 32)
        return Depth == 1 && Mode == psdBitmap ? px1g : pxNull;
    switch (Mode) {
    case psdGray:
    case psdMultichannel:
    case psdDuotone:
        return Depth == 8 ? px8g : px16g;
    case psdIndexed:
        return Depth == 8 ? px8p : pxNull;
    case psdRGB:
        return Depth == 8 ? px24RGB : px48RGB;
    case psdCMYK:
        // 16-bit CMYK and Lab are accepted although these formats have 8-bit samples; the channel
        // reader drops the low bytes.
        return Depth < 32 ? pxCMYK : pxNull;
    case psdLab:
        return Depth < 32 ? pxCIELab : pxNull;
    default:
        return pxNull;
    }
}

bool IsPSDStream(TStream& stream) {
    return PeekStream(stream, false, [&] { return TPSDHeader::Read(stream).Version != 0; });
}

// ---- Blending ----

// When an operation has several keys, the first one is written.
static constexpr struct {
    const char* Key;
    TPXRenderOperation Operation;
} BlendModes[] = {
    {"diff", pxlSub},
    {"mul ", pxlMul},
    {"lite", pxlMAX},
    {"dark", pxlMIN},
    {"scrn", pxlScreen},
    {"smud", pxlExclusion},
    {"over", pxlOverlay},
    {"hLit", pxlHardLight},
    {"sLit", pxlSoftLight},
    {"div ", pxlColorEdge},
    {"idiv", pxlColorBurn},
    {"lddg", pxlAdd},
    {"lbrn", pxlSubtractive},
    {"lLit", pxlStamp},
    {"hue ", pxlHue},
    {"sat ", pxlSaturation},
    {"colr", pxlColor},
    {"lum ", pxlLuminosity},
    // Modes that we don't have are read as the nearest ones:
    {"vLit", pxlStamp},
    {"pLit", pxlHardLight},
    {"hMix", pxlStamp},
    {"dkCl", pxlMIN},
    {"lgCl", pxlMAX},
    {"fsub", pxlSub},
    {"fdiv", pxlColorEdge},
};

TPXRenderOperation PsdBlendKeyToOperation(const QByteArray& key) {
    for (const auto& mode : BlendModes)
        if (key == mode.Key)
            return mode.Operation;
    // "norm" has no entry in the table and ends here, like any unknown key.
    return pxlNormal;
}

QByteArray OperationToPsdBlendKey(TPXRenderOperation operation) {
    for (const auto& mode : BlendModes)
        if (operation == mode.Operation)
            return mode.Key;
    // Callers can recognize an operation without a key by this result, as BlendsUnnamed does in
    // psd_layers.cpp.
    return "norm";
}

// ---- Lengths ----

int64_t ReadPsdLength(TStream& stream, int size) {
    constexpr uint64_t BeyondAnyFile = uint64_t(1) << 56; // and still small enough for sums
    // The cap also keeps very large unsigned values from becoming negative in the cast.
    if (size == 8)
        return int64_t(std::min(ReadBigEndian<uint64_t>(stream), BeyondAnyFile));
    return size == 4 ? ReadBigEndian<uint32_t>(stream) : ReadBigEndian<uint16_t>(stream);
}

void WritePsdLength(TStream& stream, int size, int64_t length) {
    // A 2-byte field takes 65535 but not 65536. The test for 8 comes first because a shift by 64
    // bits is undefined.
    if (size < 8 && length >> (8 * size) != 0)
        throw EImageDataError("PSD", "the picture needs the large document format, PSB");
    // The last `size` of the eight big-endian bytes are the low ones: 300 in two bytes is 01 2C.
    const auto bytes = std::bit_cast<std::array<char, 8>>(qToBigEndian(length));
    stream.WriteBuffer(bytes.data() + 8 - size, size);
}

TPsdLengthField::TPsdLengthField(TStream& stream, int size)
    : fStream(stream), fPosition(stream.Position()), fSize(size) {
    WritePsdLength(stream, size, 0);
}

void TPsdLengthField::Fill(int64_t length) {
    // The stream returns to where it was, so writing can go on after the field is filled.
    const int64_t end = fStream.Position();
    fStream.SetPosition(fPosition);
    WritePsdLength(fStream, fSize, length);
    fStream.SetPosition(end);
}

}
