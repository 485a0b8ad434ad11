#include "foundation/storage/stored_text.h"

#include <algorithm>

#include "foundation/definitions/errors.h"
#include "platform/text/text.h"

namespace pixolan {

static int32_t ReadCount(TStream& stream) {
    int32_t count = stream.ReadValue<int32_t>();
    if (count < 0)
        throw EPXException(FormatPXError(pxerRead));
    return count;
}

static QByteArray ReadExactly(TStream& stream, int64_t size) {
    QByteArray bytes = stream.ReadBytes(size);
    if (bytes.size() < size)
        throw EPXException(FormatPXError(pxerRead));
    return bytes;
}

void StreamWriteAnsiString(TStream& stream, const QByteArray& text) {
    stream.WriteValue(int32_t(text.size()));
    stream.WriteBytes(text);
}

QByteArray StreamReadAnsiString(TStream& stream) {
    return ReadExactly(stream, ReadCount(stream));
}

void StreamWriteString(TStream& stream, const QString& text) {
    stream.WriteValue(int32_t(text.size()));
    stream.WriteBuffer(text.utf16(), int64_t(text.size()) * 2);
}

QString StreamReadString(TStream& stream) {
    QByteArray bytes = ReadExactly(stream, int64_t(ReadCount(stream)) * 2);
    return QString(reinterpret_cast<const QChar*>(bytes.constData()), bytes.size() / 2);
}

void StreamWriteStringList(TStream& stream, const QStringList& lines) {
    stream.WriteValue(int32_t(lines.size()));
    for (const QString& line : lines)
        StreamWriteAnsiString(stream, TextToAnsi(line));
}

QStringList StreamReadStringList(TStream& stream) {
    QStringList lines;
    for (int32_t left = ReadCount(stream); left > 0; --left)
        lines.append(AnsiToText(StreamReadAnsiString(stream)));
    return lines;
}

void StreamWriteFont(TStream& stream, const TFont& font) {
    StreamWriteString(stream, font.Name());
    stream.WriteValue(uint8_t(font.Charset()));
    stream.WriteValue(int32_t(font.Color()));
    stream.WriteValue(int32_t(font.Height()));
    stream.WriteValue(font.Style().ToBits());
}

void StreamReadFont(TStream& stream, TFont& font) {
    font.SetName(StreamReadString(stream));
    font.SetCharset(stream.ReadValue<uint8_t>());
    font.SetColor(TColor(stream.ReadValue<int32_t>()));
    font.SetHeight(stream.ReadValue<int32_t>());
    font.SetStyle(TFontStyles::FromBits(stream.ReadValue<uint8_t>() & 0x0F));
}

void StreamWriteAnsiTextLine(TStream& stream, const QByteArray& text) {
    stream.WriteBytes(text + "\r\n");
}

int64_t StreamFindAnsi(TStream& stream, const QByteArray& text, int64_t limit) {
    int64_t start = stream.Position();
    int64_t end = std::min(limit, stream.Size());
    QByteArray window;
    while (!text.isEmpty() && start < end) {
        QByteArray block = stream.ReadBytes(64 * 1024);
        window += block;
        qsizetype found = window.indexOf(text);
        if (found >= 0 && start + found < end) {
            stream.SetPosition(start + found + text.size());
            return start + found;
        }
        if (block.isEmpty() || found >= 0)
            break;
        // The text may begin in this block and end in the next.
        qsizetype done = std::max<qsizetype>(window.size() - text.size() + 1, 0);
        window.remove(0, done);
        start += done;
    }
    return -1;
}

void StreamReadChecked(TStream& stream, bool& failed, void* buffer, int64_t count) {
    if (stream.Read(buffer, count) != count)
        failed = true;
}

void StreamWriteChecked(TStream& stream, bool& failed, const void* buffer, int64_t count) {
    if (stream.Write(buffer, count) != count)
        failed = true;
}

int64_t CopyStreamWithProgress(TStream& destination, TStream& source, int64_t count, void* sender,
                               const TPXProgressEvent& onProgress) {
    constexpr int64_t Unit = 10 << 20;
    if (count == 0)
        source.SetPosition(0);
    int64_t left = std::max<int64_t>(source.Size() - source.Position(), 0);
    count = count <= 0 ? left : std::min(count, left);

    int64_t units = count / Unit;
    int lastPercent = -1;
    QByteArray block(std::min<int64_t>(count, 256 * 1024), Qt::Uninitialized);
    for (left = count; left > 0;) {
        int64_t part = std::min<int64_t>(left, block.size());
        source.ReadBuffer(block.data(), part);
        destination.WriteBuffer(block.constData(), part);
        left -= part;
        if (!onProgress || units == 0)
            continue;
        int percent = int(((units - left / Unit) * 100 + units / 2) / units);
        if (percent != lastPercent)
            onProgress(sender, lastPercent = percent);
    }
    return count;
}

}
