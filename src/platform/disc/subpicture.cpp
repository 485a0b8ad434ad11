/*
 * Turns the control data and run-coded pixels of a subpicture into a TSubpicture, and blends it
 * over a film picture when that is converted to rows. DecodeSubpicture first walks the chain of
 * steps, which gives times, colours, area and the offsets of two fields, and only then lets
 * DecodeField fill the even and the odd rows. LaySubpictureOver blends nothing itself: it wraps
 * both pictures in a TCoveredPicture, whose ConvertTo does the work on each call.
 */
#include "platform/disc/subpicture.h"

#include <algorithm>

namespace pixolan {

namespace {

using TBytes = std::span<const uint8_t>;

// The field consists of runs, made of half bytes. The lowest two bits of a run are the colour, and longer
// runs have more zeros before them.
void DecodeField(TBytes data, int offset, int firstRow, TSubpicture& picture) {
    const int width = picture.Area.Width();
    // Counts half bytes, so an even value stands for the high half of a byte, which is read first.
    int64_t half = int64_t(offset) * 2;
    auto next = [&] {
        const int byte = int(DiscNumber(data, half / 2, 1));
        return half++ % 2 ? byte & 15 : byte >> 4;
    };
    // Each row starts at a whole byte, so an odd position is rounded up after a row. The other
    // field fills the rows skipped here.
    for (int y = firstRow; y < picture.Area.Height(); y += 2, half += half % 2)
        for (int x = 0; x < width;) {
            int code = next();
            // Takes one to four half bytes, going on while the value is too small for its length.
            // The half bytes 1 and 2 give 18: a run of 4 pixels in colour 2.
            for (int limit = 4; limit <= 64 && code < limit; limit *= 4)
                code = code << 4 | next();
            // After four half bytes a value below 4 has no length, and its colour fills the rest
            // of the row. Other runs are at least 1 long, so x always advances, and they are cut
            // at the row's end.
            const int run = code < 4 ? width - x : std::min(code >> 2, width - x);
            std::fill_n(picture.Pixels.begin() + y * width + x, run, uint8_t(code & 3));
            x += run;
        }
}

class TCoveredPicture final : public IVideoPicture {
public:
    TCoveredPicture(TVideoPicture picture, std::shared_ptr<const TSubpicture> cover,
                    const std::array<uint32_t, 16>& palette, const TDiscButton* selected)
        : fPicture(std::move(picture)), fCover(std::move(cover)), fPalette(palette),
          fSelected(selected && selected->Colors ? *selected : TDiscButton()) {}

    TSize Size() const override { return fPicture->Size(); }

    bool ConvertTo(const TPictureRows& rows) const override {
        // The film must be in the rows before the cover is blended, as the loop below reads its
        // pixels back.
        if (rows.Layout > TPixelLayout::BGR32 || rows.Size != Size() || !fPicture->ConvertTo(rows))
            return false;
        const TRect area = Intersection(fCover->Area, {0, 0, rows.Size.Width, rows.Size.Height});
        const int pixelBytes = TightStep(rows.Layout, 1);
        for (int y = area.Top; y < area.Bottom; ++y) {
            const uint8_t* cover = &fCover->Pixels[size_t((y - fCover->Area.Top) * fCover->Area.Width())];
            for (int x = area.Left; x < area.Right; ++x) {
                const uint32_t colors = fSelected.Area.Contains({x, y}) ? fSelected.Colors : fCover->Colors;
                // The low 16 bits of the colours hold four opacities, the high 16 bits four
                // palette indexes. For pixel value 2 and colours 0x32100F00 the shift is 8, the
                // opacity 15 and the palette index 2.
                const int shift = 4 * cover[x - fCover->Area.Left];
                const uint32_t opacity = colors >> shift & 15, color = fPalette[colors >> (16 + shift) & 15];
                uint8_t* pixel = rows.Top + int64_t(y) * rows.Step + x * pixelBytes;
                // Opacity runs from 0, which leaves the film, to 15, which replaces it; the 7
                // rounds to the nearest value. A fourth byte of the pixel is left as it is.
                for (int i = 0; opacity && i < 3; ++i)
                    pixel[i] =
                        uint8_t(((color >> 8 * i & 255) * opacity + pixel[i] * (15 - opacity) + 7) / 15);
            }
        }
        return true;
    }

private:
    TVideoPicture fPicture;
    std::shared_ptr<const TSubpicture> fCover;
    std::array<uint32_t, 16> fPalette;
    TDiscButton fSelected;
};

}

// The pixels are followed by a chain of steps, each with a delay and some commands. The last step refers to
// itself.
std::shared_ptr<const TSubpicture> DecodeSubpicture(const QByteArray& unit) {
    const TBytes data(reinterpret_cast<const uint8_t*>(unit.constData()), size_t(unit.size()));
    auto picture = std::make_shared<TSubpicture>();
    int at = 2;
    auto take = [&](int count) { return int(DiscNumber(data, std::exchange(at, at + count), count)); };
    int fields[2] = {};
    // A step must begin at or after the place where reading has stopped, so the chain only runs
    // forward. A last step at 100 that names 100 ends the loop, because by then `at` is beyond it.
    for (int step = take(2); step >= at && step < int(data.size());) {
        at = step;
        // The delay counts units of 1024 ticks of a 90 kHz clock: 90 means 1.024 seconds.
        const TMediaTime delay = take(2) * 1024 * MediaSecond / 90000;
        step = take(2);
        // A byte above 7 ends the commands of this step.
        for (int command; at < int(data.size()) && (command = take(1)) <= 7;)
            if (command <= 1) {
                picture->Start = delay;
                picture->IsForced = command == 0;
            } else if (command == 2) {
                picture->End = delay;
            } else if (command == 3) {
                picture->Colors = (picture->Colors & 0xFFFF) | uint32_t(take(2)) << 16;
            } else if (command == 4) {
                // A fade has several steps, of which the strongest is kept.
                picture->Colors =
                    (picture->Colors & 0xFFFF0000) | std::max(picture->Colors & 0xFFFF, uint32_t(take(2)));
            } else if (command == 5) {
                // Each three bytes hold two numbers of 12 bits, the first and the last column or
                // row. 0x0002CF gives 0 and 719, and the added 1 makes the right edge 720, which
                // is outside the area.
                const int across = take(3), down = take(3);
                picture->Area = {across >> 12, down >> 12, (across & 4095) + 1, (down & 4095) + 1};
            } else if (command == 6) {
                fields[0] = take(2);
                fields[1] = take(2);
            } else {
                // The length includes its own two bytes, which are already read.
                const int length = take(2);
                at += std::max(length - 2, 0);
            }
    }
    // The limit keeps the pixels to 1024 × 1024 bytes at most. A first offset of 0 means that no
    // command has named the fields.
    if (picture->Area.IsEmpty() || picture->Area.Right > 1024 || picture->Area.Bottom > 1024 ||
        fields[0] == 0)
        return nullptr;
    picture->Pixels.resize(size_t(picture->Area.Area()));
    for (int field : {0, 1})
        DecodeField(data, fields[field], field, *picture);
    return picture;
}

// `subpicture` must not be null, so a null result of DecodeSubpicture has to be sorted out before.
TVideoPicture LaySubpictureOver(TVideoPicture picture, std::shared_ptr<const TSubpicture> subpicture,
                                const std::array<uint32_t, 16>& palette, const TDiscButton* selected) {
    return std::make_shared<TCoveredPicture>(std::move(picture), std::move(subpicture), palette, selected);
}

}
