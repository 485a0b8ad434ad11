// Turns all frames of a file together, without changing their colours.
#include <algorithm>
#include <span>

#include <QtEndian>

#include "bitmap/pixels/turns.h"
#include "codecs/gif/gif.h"
#include "codecs/gif/gif_lzw.h"
#include "codecs/guard.h"
#include "platform/files/streams.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

// Holds one palette index per byte and rows without padding, as EncodeGIFLZW expects them.
struct TPicture {
    TPicture(int width, int height)
        : Width(width), Height(height), Memory(TakeMemory(int64_t(width) * height, false)) {
        if (!Memory)
            throw std::bad_alloc();
    }
    std::span<uint8_t> Pixels() const { return {Memory.get(), size_t(Width) * size_t(Height)}; }

    int Width, Height;
    TMemory Memory;
};

// Takes the picture by value, so that one moved in is mirrored in its own memory.
TPicture Mirrored(TPicture picture) {
    for (auto row = picture.Pixels().begin(); row != picture.Pixels().end(); row += picture.Width)
        std::reverse(row, row + picture.Width);
    return picture;
}

// Turns the picture counter-clockwise.
TPicture TurnedByQuarter(const TPicture& picture) {
    constexpr int Strip = 64; // columns, so that the rows they become stay in the processor's cache
    TPicture turned(picture.Height, picture.Width);
    const std::span<uint8_t> target = turned.Pixels();
    for (int left = 0; left < picture.Width; left += Strip)
        for (int y = 0; y < picture.Height; ++y) {
            const uint8_t* row = picture.Pixels().data() + size_t(y) * size_t(picture.Width);
            // Column x becomes row Width - 1 - x, and y becomes the column. In a picture of 3 by 2
            // the top right pixel, x 2 and y 0, goes to the top left.
            for (int x = left; x < std::min(left + Strip, picture.Width); ++x)
                target[size_t(picture.Width - 1 - x) * size_t(turned.Width) + size_t(y)] = row[x];
        }
    return turned;
}

// Moves a frame's rectangle within the screen, mirroring first and then turning, the same order in
// which TurnFrame changes the pixels. On a screen of 100 by 50, one quarter takes left 10, top 5,
// right 30, bottom 20 to 5, 70, 20, 90.
TRect Turned(TRect place, TSize screen, const TPXTurns& turn) {
    if (turn.IsMirrored)
        place = {screen.Width - place.Right, place.Top, screen.Width - place.Left, place.Bottom};
    for (int i = 0; i < turn.Quarters; ++i) {
        place = {place.Top, screen.Width - place.Right, place.Bottom, screen.Width - place.Left};
        // The next quarter measures from the width of the screen as turned so far.
        std::swap(screen.Width, screen.Height);
    }
    return place;
}

QByteArray ReadTable(TStream& source, char flags) {
    return flags & 0x80 ? ReadExactly(source, 3 << ((flags & 7) + 1), "GIF") : QByteArray();
}

void TurnFrame(TStream& source, TStream& target, TSize screen, const TPXTurns& turn,
               const std::function<bool(int percent)>& goesOn) {
    enum { Interlaced = 0x40 };
    QByteArray fields = ReadExactly(source, 9, "GIF");
    const auto number = [&](int at) { return int(qFromLittleEndian<uint16_t>(fields.constData() + at)); };
    const int width = number(4), height = number(6);
    const TRect place = Turned(Bounds(number(0), number(2), width, height), screen, turn);
    const QByteArray table = ReadTable(source, fields[8]);
    const bool isInterlaced = fields[8] & Interlaced;
    const int bits = source.ReadValue<uint8_t>();
    // DecodeGIFLZW reads this byte itself; it is needed here to ask the encoder for the same code
    // size.
    source.Seek(-1, soCurrent);
    CheckImageSize("GIF", width, height, px8g, TImageData(BytesLeft(source), 8, ExpansionLZW));
    TPicture picture(width, height);
    const auto store = [&](int row, const uint8_t* pixels) {
        std::copy_n(pixels, width, picture.Pixels().data() + int64_t(row) * width);
        return row % 512 != 0 || goesOn(0);
    };
    // A frame that juts out of the screen can get a negative position: mirrored at width 100, a
    // right edge of 110 becomes a left edge of -10, which the unsigned fields can't hold.
    if (place.Left < 0 || place.Top < 0 || !DecodeGIFLZW(source, {width, height, isInterlaced}, 0, store))
        throw EImageDataError("GIF", "a frame is damaged, or lies outside the picture");
    if (turn.IsMirrored)
        picture = Mirrored(std::move(picture));
    // Reversing all pixels is a half turn and needs no second picture. Three quarters are this and
    // one more quarter.
    if (turn.Quarters >= 2)
        std::ranges::reverse(picture.Pixels());
    if (turn.Quarters % 2 != 0)
        picture = TurnedByQuarter(picture);
    const int turned[] = {place.Left, place.Top, picture.Width, picture.Height};
    // Just the first 8 bytes change. The flags after them stay, as they must match the table and
    // the row order written below.
    for (int i = 0; i < 4; ++i)
        qToLittleEndian(uint16_t(turned[i]), fields.data() + 2 * i);
    target.WriteBytes(fields + table);
    if (!EncodeGIFLZW(target, {picture.Width, picture.Height, isInterlaced}, bits, picture.Pixels().data(),
                      goesOn))
        throw EImageDataError("GIF", "turning was cancelled");
}

}

void TurnGIF(TStream& file, TStream& target, const TPXTurns& turn, const std::function<bool()>& goesOn) {
    enum { Image = 0x2C, Extension = 0x21, Trailer = 0x3B };
    // Copying the file adds a missing trailer, and removes stray bytes between blocks.
    TMemoryStream source;
    // The loop below ends at a trailer, so it relies on the one that this copy makes sure of.
    if (constexpr int none = -1; !CopyGIFWithoutFrame(file, source, none))
        throw EImageDataError("GIF", "the file is damaged");
    source.SetPosition(0);
    QByteArray header = ReadExactly(source, 13, "GIF");
    const TSize screen(qFromLittleEndian<uint16_t>(header.constData() + 6),
                       qFromLittleEndian<uint16_t>(header.constData() + 8));
    // `screen` itself keeps the old size, which TurnFrame needs for placing the frames.
    if (turn.Quarters % 2 != 0) {
        qToLittleEndian(uint16_t(screen.Height), header.data() + 6);
        qToLittleEndian(uint16_t(screen.Width), header.data() + 8);
    }
    target.WriteBytes(header + ReadTable(source, header[10]));
    const auto frameGoesOn = [&](int) { return !goesOn || goesOn(); };
    for (uint8_t mark = 0; mark != Trailer;) {
        mark = source.ReadValue<uint8_t>();
        target.WriteValue(mark);
        if (mark == Image) {
            TurnFrame(source, target, screen, turn, frameGoesOn);
        } else if (mark == Extension) {
            target.WriteValue(source.ReadValue<uint8_t>());
            uint8_t size = 0;
            // Copies the empty end block too, so the extension arrives unchanged.
            do {
                size = source.ReadValue<uint8_t>();
                target.WriteValue(size);
                target.WriteBytes(ReadExactly(source, size, "GIF"));
            } while (size > 0);
        }
    }
}

}
