#include <QtEndian>

#include "bitmap/color_profile/icc.h"
#include "codecs/guard.h"
#include "codecs/metadata_blocks.h"
#include "codecs/png/png_metadata.h"
#include "params/io_params.h"
#include "platform/files/streams.h"

namespace pixolan {

static constexpr QByteArrayView Signature("\x89PNG\r\n\x1A\n", 8);

namespace {

struct TText {
    QByteArray Key;
    QByteArray Value;
    bool IsUnicode = false;
};

class TMetadataReader {
public:
    explicit TMetadataReader(TIOParams& params) : fParams(params) {}

    void ReadChunk(const QByteArray& type, const QByteArray& data);

private:
    QByteArray Inflate(const QByteArray& data);
    TText ReadText(const QByteArray& type, const QByteArray& data);
    void TakeText(const TText& text);

    TIOParams& fParams;
    // All pieces share one limit, or a small file could hold any number of large ones.
    int64_t fRoom = MaxInflatedMetadata;
};

}

// The part up to the next zero byte, which goes too; all that is left when there is none.
static QByteArray TakeField(QByteArray& data) {
    const qsizetype length = data.indexOf('\0');
    if (length < 0)
        return std::exchange(data, {});
    const QByteArray field = data.left(length);
    data.remove(0, length + 1);
    return field;
}

QByteArray TMetadataReader::Inflate(const QByteArray& data) {
    constexpr int64_t MostForAByte = 1032;
    const QByteArray inflated = InflateBounded(data.constData(), data.size(), fRoom);
    fRoom -= inflated.isEmpty() ? std::min<int64_t>(fRoom, data.size() * MostForAByte) : inflated.size();
    return inflated;
}

TText TMetadataReader::ReadText(const QByteArray& type, const QByteArray& data) {
    TText text;
    text.Value = data;
    text.Key = TakeField(text.Value);
    if (type == "zTXt") {
        text.Value = Inflate(text.Value.mid(1));
    } else if (type == "iTXt") {
        text.IsUnicode = true;
        const bool isCompressed = text.Value.startsWith('\1');
        text.Value.remove(0, 2);
        TakeField(text.Value); // language
        TakeField(text.Value); // keyword in that language
        if (isCompressed)
            text.Value = Inflate(text.Value);
    }
    return text;
}

// Some programs write binary blocks as text: a line with the kind, one with the length, then hexadecimal
// digits.
static QByteArray DecodeRawProfile(QByteArray text, QByteArrayView kind) {
    const QList<QByteArray> lines = text.replace("\r\n", "\n").replace('\r', '\n').split('\n');
    if (lines.size() < 4 || lines[1].trimmed() != kind)
        return {};
    QByteArray digits;
    for (qsizetype i = 3; i < lines.size() && !lines[i].isEmpty(); ++i)
        digits += lines[i];
    return QByteArray::fromHex(digits);
}

void TMetadataReader::TakeText(const TText& text) {
    const QString key = QString::fromLatin1(text.Key);
    const QString value = text.IsUnicode ? QString::fromUtf8(text.Value) : QString::fromLatin1(text.Value);
    fParams.PNG_TextKeys += key;
    fParams.PNG_TextValues += value;

    if (text.Key == "Raw profile type exif") {
        const QByteArray block = DecodeRawProfile(text.Value, "exif");
        if (!block.isEmpty())
            ParseExifBlock(block, fParams, IsExifMarker(block));
    } else if (text.Key == "Raw profile type xmp") {
        const QByteArray packet = DecodeRawProfile(text.Value, "xmp");
        if (!packet.isEmpty())
            fParams.SetXMP_Info(packet);
    } else if (text.Key == "XML:com.adobe.xmp") {
        QByteArray packet = text.Value;
        fParams.SetXMP_Info(TakeField(packet));
    } else if (!key.isEmpty() && !value.isEmpty()) {
        fParams.PNG_Chunks += key + '=' + value;
    }
}

void TMetadataReader::ReadChunk(const QByteArray& type, const QByteArray& data) {
    if (type == "eXIf") {
        ParseExifBlock(data, fParams, IsExifMarker(data));
    } else if (type == "iCCP") {
        QByteArray profile = data;
        TakeField(profile); // name
        profile = Inflate(profile.mid(1));
        if (!profile.isEmpty())
            fParams.InputICCProfile().LoadFromBuffer(profile);
    } else {
        TakeText(ReadText(type, data));
    }
}

void ReadPngMetadata(TStream& stream, TIOParams& params) {
    params.PNG_TextKeys.clear();
    params.PNG_TextValues.clear();
    params.PNG_Chunks.clear();
    PeekStream(stream, false, [&] {
        if (stream.ReadBytes(Signature.size()) != Signature)
            return false;
        TMetadataReader reader(params);
        const QByteArrayList readable = {"eXIf", "iCCP", "tEXt", "zTXt", "iTXt"};
        for (;;) {
            const QByteArray head = ReadExactly(stream, 8, "PNG"), type = head.mid(4);
            const int64_t length = qFromBigEndian<uint32_t>(head.constData());
            const int64_t next = stream.Position() + length + 4; // behind the checksum
            if (type == "IEND" || length > BytesLeft(stream))
                return true;
            if (length <= MaxInflatedMetadata && readable.contains(type)) {
                try {
                    reader.ReadChunk(type, ReadExactly(stream, length, "PNG"));
                } catch (const std::exception&) {
                    // One unusable piece doesn't spoil the others.
                }
            }
            stream.SetPosition(next);
        }
    });
}

}
