#include <algorithm>
#include <array>
#include <cmath>

#include <QStringConverter>
#include <QtEndian>

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "codecs/png/png_metadata.h"
#include "params/io_params.h"
#include "platform/engines/color_management.h"
#include "platform/files/streams.h"

namespace pixolan {

static constexpr QByteArrayView Signature("\x89PNG\r\n\x1A\n", 8);

static constexpr const char* XmpKey = "XML:com.adobe.xmp";
// Some programs write binary blocks as text. The key is this text and the kind of the block.
static constexpr const char* RawProfileKey = "Raw profile type ";

namespace {

constexpr double SRGBGamma = 0.45455;
constexpr std::array<double, 8> SRGBPlaces = {0.3127, 0.329, 0.64, 0.33, 0.3, 0.6, 0.15, 0.06};

struct TText {
    QByteArray Key;
    QByteArray Value;
    bool IsUnicode = false;
};

class TMetadataReader {
public:
    TMetadataReader(TIOParams& params, int64_t fileSize)
        : fParams(params), fRoom(std::min<int64_t>((8 << 20) + 40 * fileSize, MaxInflatedMetadata)),
          fRoomForProfile(fRoom) {}

    void ReadChunk(const QByteArray& type, const QByteArray& data);
    // Called after all chunks: makes a profile of what they say about the colours, if the file has none.
    void TakeColors();
    bool HasAllTexts() const { return fHasAllTexts; }

private:
    void ReadProfile(QByteArray data);
    void ReadExif(const QByteArray& block);
    QByteArray InflateText(const QByteArray& data);
    TText ReadText(const QByteArray& type, const QByteArray& data);
    void TakeText(const TText& text);
    void TakeRawProfile(const QByteArray& kind, const QByteArray& block);

    TIOParams& fParams;
    // All texts share one limit, as a small file could otherwise hold any number of large ones. Texts shrink
    // to a tenth, and regular ones to a thirtieth.
    int64_t fRoom;
    // The profile has its own limit, so that the colours never depend on the texts.
    int64_t fRoomForProfile;
    bool fHasAllTexts = true;
    bool fHasExif = false;
    bool fIsGray = false;
    bool fIsSRGB = false;
    QByteArray fNumbers; // codes for the colours: first that of the primaries, then that of the curve
    double fGamma = 0;
    std::array<double, 8> fPlaces = SRGBPlaces; // of white, red, green and blue
};

}

// Removes the part up to the next zero byte, with that byte, and returns it. Without a zero byte, takes all
// that is left.
static QByteArray TakeField(QByteArray& data) {
    const qsizetype length = data.indexOf('\0');
    if (length < 0)
        return std::exchange(data, {});
    const QByteArray field = data.left(length);
    data.remove(0, length + 1);
    return field;
}

QByteArray TMetadataReader::InflateText(const QByteArray& data) {
    const QByteArray text = InflateBounded(data.constData(), data.size(), fRoom);
    fHasAllTexts = fHasAllTexts && (!text.isEmpty() || fRoom > 0);
    return text;
}

TText TMetadataReader::ReadText(const QByteArray& type, const QByteArray& data) {
    TText text;
    text.Value = data;
    text.Key = TakeField(text.Value);
    if (type == "zTXt") {
        text.Value = InflateText(text.Value.mid(1));
    } else if (type == "iTXt") {
        text.IsUnicode = true;
        const bool isCompressed = text.Value.startsWith('\1');
        text.Value.remove(0, 2);
        TakeField(text.Value); // language
        TakeField(text.Value); // keyword in that language
        if (isCompressed)
            text.Value = InflateText(text.Value);
    }
    return text;
}

// The text consists of an empty line, a line with any name for the block, a line with its length, and
// hexadecimal digits.
static QByteArray DecodeRawProfile(QByteArrayView text) {
    const auto takeLine = [&text] {
        const auto end = std::ranges::find_if(text, [](char c) { return c == '\n' || c == '\r'; });
        const QByteArrayView line(text.begin(), end);
        text = text.sliced(line.size());
        text = text.sliced(text.startsWith("\r\n") ? 2 : !text.isEmpty());
        return line;
    };
    for (int i = 0; i < 3; ++i)
        takeLine();
    QByteArray digits;
    for (QByteArrayView line; !(line = takeLine()).isEmpty();)
        digits.append(line);
    return QByteArray::fromHex(digits);
}

static QString EncodeRawProfile(const QByteArray& block, const char* kind) {
    constexpr qsizetype DigitsInLine = 72;
    const QByteArray digits = block.toHex();
    QByteArray text = QByteArray("\n") + kind + '\n' + QByteArray::number(block.size()).rightJustified(8);
    for (qsizetype at = 0; at < digits.size(); at += DigitsInLine)
        text += '\n' + digits.mid(at, DigitsInLine);
    return QString::fromLatin1(text + '\n');
}

// The packet may be in UTF-16, which the zero bytes beside its first character, "<", reveal.
static QString XmpText(const QByteArray& packet) {
    const auto encoding = packet.startsWith('\0')             ? QStringConverter::Utf16BE
                          : packet.mid(1, 1).startsWith('\0') ? QStringConverter::Utf16LE
                                                              : QStringConverter::Utf8;
    return QStringDecoder(encoding)(packet);
}

std::vector<TPngText> PngTexts(const TIOParams& params) {
    std::vector<TPngText> texts;
    for (qsizetype i = 0; i < std::min(params.PNG_TextKeys.size(), params.PNG_TextValues.size()); ++i) {
        // Metadata isn't written as it was read, since the parameters may have changed.
        const QString& key = params.PNG_TextKeys[i];
        if (key != XmpKey && !key.startsWith(RawProfileKey))
            texts.push_back({key, params.PNG_TextValues[i]});
    }
    if (!params.XMP_Info().isEmpty())
        texts.push_back({XmpKey, XmpText(WholeXmpPacket(params))});
    QByteArray resources = RightsToWrite(params);
    if (params.IPTC_Info().Count() > 0) {
        // The records are written as in a JPEG file, but without the name of the program at the beginning.
        constexpr int NameSize = 14;
        resources.prepend(params.IPTC_Info().SaveToStandardBuffer(true).mid(NameSize));
    }
    if (!resources.isEmpty())
        texts.push_back({QString(RawProfileKey) + "iptc", EncodeRawProfile(resources, "iptc")});
    return texts;
}

// A file has this data once. Its thumbnail can take a while, so further ones are ignored.
void TMetadataReader::ReadExif(const QByteArray& block) {
    if (!std::exchange(fHasExif, true))
        ParseExifBlock(block, fParams, IsExifMarker(block));
}

void TMetadataReader::TakeRawProfile(const QByteArray& kind, const QByteArray& block) {
    if (block.isEmpty())
        return;
    // An APP1 marker of a JPEG file contains EXIF data or an XMP packet.
    if (kind == "exif" || (kind == "APP1" && IsExifMarker(block))) {
        ReadExif(block);
    } else if (kind == "APP1") {
        ReadXmpMarkers({block}, fParams);
    } else if (kind == "xmp") {
        fParams.SetXMP_Info(block);
    } else if (kind == "iptc" || kind == "8bim") {
        // Some programs write two such texts: one with the records alone, and one with the other data of an
        // image editor.
        if (TPXIPTCInfoList records; records.LoadFromStandardBuffer(block))
            fParams.IPTC_Info().Assign(records);
        if (const QByteArray rights = RightsResources(block); !rights.isEmpty())
            fParams.TIFF_PhotoshopImageResources = rights;
    }
}

void TMetadataReader::TakeText(const TText& text) {
    const QString key = QString::fromLatin1(text.Key);
    const QString value = text.IsUnicode ? QString::fromUtf8(text.Value) : QString::fromLatin1(text.Value);
    fParams.PNG_TextKeys += key;
    fParams.PNG_TextValues += value;

    if (text.Key.startsWith(RawProfileKey)) {
        TakeRawProfile(text.Key.mid(qstrlen(RawProfileKey)), DecodeRawProfile(text.Value));
    } else if (text.Key == XmpKey) {
        QByteArray packet = text.Value;
        fParams.SetXMP_Info(TakeField(packet));
    } else if (!key.isEmpty() && !value.isEmpty()) {
        fParams.PNG_Chunks += key + '=' + value;
    }
}

// Ignores a profile that is damaged, or made for other colours than those of the file.
void TMetadataReader::ReadProfile(QByteArray data) {
    TakeField(data); // name
    TPXICC profile;
    data.remove(0, 1);
    profile.LoadFromBuffer(InflateBounded(data.constData(), data.size(), fRoomForProfile));
    if (profile.IsValid() && profile.InputColorSpace() == (fIsGray ? "GRAY" : "RGB "))
        fParams.InputICCProfile().Assign(profile);
}

void TMetadataReader::ReadChunk(const QByteArray& type, const QByteArray& data) {
    const auto number = [&](size_t index) {
        return qFromBigEndian<uint32_t>(
                   data.mid(qsizetype(index) * 4, 4).leftJustified(4, '\0').constData()) /
               1e5;
    };
    if (type == "IHDR")
        fIsGray = data.size() > 9 && !(data[9] & pngRGB);
    else if (type == "eXIf")
        ReadExif(data);
    else if (type == "iCCP")
        ReadProfile(data);
    else if (type == "sRGB")
        fIsSRGB = true;
    else if (type == "cICP")
        fNumbers = data;
    else if (type == "gAMA")
        fGamma = number(0);
    else if (type == "cHRM")
        for (size_t i = 0; i < fPlaces.size(); ++i)
            fPlaces[i] = number(i);
    else
        TakeText(ReadText(type, data));
}

void TMetadataReader::TakeColors() {
    // These codes take precedence over everything else that the file says about its colours.
    if (fNumbers.size() >= 2 && !fIsGray)
        if (const QByteArray named = RGBProfileOfNumbers(fNumbers[0], fNumbers[1]); !named.isEmpty())
            return fParams.InputICCProfile().LoadFromBuffer(named);
    constexpr double Tolerance = 0.01; // programs round the numbers differently
    const bool isUsual = std::abs(fGamma - SRGBGamma) < Tolerance &&
                         (fIsGray || std::ranges::equal(fPlaces, SRGBPlaces, [](double a, double b) {
                              return std::abs(a - b) < Tolerance;
                          }));
    if (fParams.InputICCProfile_Assigned() || fIsSRGB || isUsual || fGamma <= 0)
        return;
    const QByteArray profile = fIsGray ? GrayProfile(1 / fGamma) : RGBProfile(1 / fGamma, fPlaces);
    if (!profile.isEmpty())
        fParams.InputICCProfile().LoadFromBuffer(profile);
}

bool ReadPngMetadata(TStream& stream, TIOParams& params) {
    params.PNG_TextKeys.clear();
    params.PNG_TextValues.clear();
    params.PNG_Chunks.clear();
    return PeekStream(stream, true, [&] {
        if (stream.ReadBytes(Signature.size()) != Signature)
            return true;
        TMetadataReader reader(params, BytesLeft(stream));
        QByteArrayList readable = {"IHDR", "cICP", "iCCP", "sRGB", "gAMA", "cHRM"};
        if (params.GetMetaData)
            readable << "eXIf"
                     << "tEXt"
                     << "zTXt"
                     << "iTXt";
        for (;;) {
            const QByteArray head = ReadExactly(stream, 8, "PNG"), type = head.mid(4);
            const int64_t length = qFromBigEndian<uint32_t>(head.constData());
            const int64_t next = stream.Position() + length + 4; // after the checksum
            if (type == "IEND" || length > BytesLeft(stream)) {
                reader.TakeColors();
                return reader.HasAllTexts();
            }
            if (length <= MaxInflatedMetadata && readable.contains(type)) {
                try {
                    reader.ReadChunk(type, ReadExactly(stream, length, "PNG"));
                } catch (const EFileError&) {
                    throw;
                } catch (const std::exception&) {
                    // One unusable chunk doesn't affect the others.
                }
            }
            stream.SetPosition(next);
        }
    });
}

}
