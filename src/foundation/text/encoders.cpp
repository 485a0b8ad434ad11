/*
 * Writes bytes as Base64, Ascii85 or run-length packets, and reads Base64 back. The Base64
 * functions work piece by piece from stream to stream, so the data needn't fit into memory; the
 * other two build their whole result in memory.
 */
#include "foundation/text/encoders.h"

#include <algorithm>

namespace pixolan {

void Base64EncodeStream(TStream& source, TStream& destination, int lineLength) {
    // Rounds up to whole groups, as padding may stand only at the end of the data: 70 characters
    // become 18 groups, which are 72 characters from 54 bytes. Zero still gives one group.
    int64_t groupsPerLine = std::max((int64_t(lineLength) + 3) / 4, int64_t(1));
    for (;;) {
        QByteArray line = source.ReadBytes(groupsPerLine * 3);
        if (line.isEmpty())
            return;
        destination.WriteBytes(line.toBase64() + "\r\n");
    }
}

// Returns where the data of a "data:image/png;base64,..." address begin, or 0 for plain data.
static int64_t SkipAddress(TStream& source) {
    qsizetype marker = source.ReadBytes(60).indexOf("base64,");
    return marker < 1 ? 0 : marker + 7;
}

// Returns 0 to 63, or -1 for a character outside the alphabet.
static int DigitValue(char character) {
    if (character >= 'A' && character <= 'Z')
        return character - 'A';
    if (character >= 'a' && character <= 'z')
        return character - 'a' + 26;
    if (character >= '0' && character <= '9')
        return character - '0' + 52;
    return character == '+' ? 62 : character == '/' ? 63 : -1;
}

void Base64DecodeStream(TStream& source, TStream& destination) {
    // SkipAddress has moved the position by reading, so plain data are set back to 0.
    if (source.Position() == 0)
        source.SetPosition(SkipAddress(source));
    uint32_t group = 0;
    int digits = 0, pads = 0;
    QByteArray decoded;
    auto writeGroup = [&] {
        // One digit has 6 bits, too few for a byte.
        if (digits == 1)
            throw EStreamError("Base64 data are cut off");
        // Fills the missing digits with zeros. Two digits have 12 bits, are shifted by 12 more to
        // 24, and yield one byte.
        group <<= 6 * (4 - digits);
        const char bytes[] = {char(group >> 16), char(group >> 8), char(group)};
        decoded.append(bytes, digits - 1);
        group = 0;
        digits = 0;
    };
    for (QByteArray block; pads == 0 && !(block = source.ReadBytes(64 * 1024)).isEmpty();) {
        for (char character : block) {
            if (character == ' ' || character == '\t' || character == '\r' || character == '\n')
                continue;
            // The first pad ends the decoding: `break` leaves this block, and `pads` keeps the
            // next from being read.
            if (character == '=' && digits >= 2) {
                ++pads;
                break;
            }
            int value = DigitValue(character);
            if (value < 0)
                throw EStreamError("Not a Base64 character");
            group = group << 6 | uint32_t(value);
            if (++digits == 4)
                writeGroup();
        }
        // `group` and `digits` live on, since a block may end within a group.
        destination.WriteBytes(decoded);
        decoded.clear();
    }
    if (digits > 0)
        writeGroup();
    destination.WriteBytes(decoded);
}

QByteArray Ascii85Encode(std::span<const uint8_t> bytes) {
    constexpr int FullLine = 74;
    QByteArray text;
    text.reserve(qsizetype(bytes.size() / 4 * 5 + bytes.size() / 30 + 16));
    int column = 0;
    for (size_t at = 0; at < bytes.size(); at += 4) {
        size_t count = std::min<size_t>(bytes.size() - at, 4);
        uint32_t value = 0;
        for (size_t i = 0; i < 4; ++i)
            value = value << 8 | (i < count ? bytes[at + i] : 0);
        // The short form stands for four bytes, so a shorter last group of zeros is written in
        // digits.
        if (value == 0 && count == 4) {
            text += 'z';
            ++column;
        } else {
            char digits[5];
            // The last digit comes first. A single last byte 1 is filled up to 16777216, and its
            // first two digits, 0 and 27, are written as "!<".
            for (int i = 4; i >= 0; --i, value /= 85)
                digits[i] = char('!' + value % 85);
            text.append(digits, qsizetype(count) + 1);
            column += int(count) + 1;
        }
        // Tested after whole groups, so a line is broken at 75 to 79 characters.
        if (column > FullLine) {
            text += "\r\n";
            column = 0;
        }
    }
    return text + "~>\r\n";
}

QByteArray PackBitsEncode(std::span<const uint8_t> bytes) {
    constexpr size_t MaxPacket = 128;
    constexpr char EndOfData = char(128);
    QByteArray packed;
    for (size_t at = 0; at < bytes.size();) {
        size_t end = std::min(bytes.size(), at + MaxPacket), next = at + 1;
        if (next < end && bytes[next] == bytes[at]) {
            while (next < end && bytes[next] == bytes[at])
                ++next;
            // Runs of 2 to 128 bytes give 255 down to 129, which leaves 128 free for the end mark.
            packed += char(257 - (next - at));
            packed += char(bytes[at]);
        } else {
            // The first byte of the next run still belongs to this packet.
            while (next < end && (next + 1 == bytes.size() || bytes[next] != bytes[next + 1]))
                ++next;
            // The bytes 1 2 3 3 3 become 2 1 2 3 for the literal packet, 255 3 for the run, and
            // 128.
            next = std::min(next + 1, end);
            packed += char(next - at - 1);
            packed.append(reinterpret_cast<const char*>(&bytes[at]), qsizetype(next - at));
        }
        at = next;
    }
    return packed + EndOfData;
}

}
