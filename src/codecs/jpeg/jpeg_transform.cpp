/*
 * Rearranges the coefficients of a JPEG picture without decoding them to pixels. The constructor
 * of TJpegBlockMover reduces a transform to an optional transposition followed by mirrors and
 * settles the size of the result, from which a crop then takes its part. Move relies on these
 * values: for a block of the result it looks up the block of the source, and corrects the
 * coefficients inside it. It handles one component per call, because components can differ in
 * their number of blocks.
 */
#include "codecs/jpeg/jpeg_transform.h"

#include <algorithm>

#include "codecs/guard.h"

namespace pixolan {

static bool IsOneOf(TJpegTransform transform, std::initializer_list<TJpegTransform> set) {
    return std::ranges::find(set, transform) != set.end();
}

int OrientationOf(TJpegTransform transform) {
    switch (transform) {
    case jtFlipHorizontal:
        return 2;
    case jtRotate180:
        return 3;
    case jtFlipVertical:
        return 4;
    case jtTranspose:
        return 5;
    case jtRotate90:
        return 6;
    case jtTransverse:
        return 7;
    case jtRotate270:
        return 8;
    default:
        return 1;
    }
}

TJpegBlockMover::TJpegBlockMover(const TJpegTransformOptions& options, TSize picture, TSize unit)
    : fTransposes(IsOneOf(options.Transform, {jtTranspose, jtTransverse, jtRotate90, jtRotate270})),
      fMirrorsX(IsOneOf(options.Transform, {jtFlipHorizontal, jtTransverse, jtRotate90, jtRotate180})),
      fMirrorsY(IsOneOf(options.Transform, {jtFlipVertical, jtTransverse, jtRotate180, jtRotate270})),
      fInPlace(IsOneOf(options.Transform, {jtNone, jtFlipHorizontal})), fSize(picture), fUnit(unit) {
    if (options.Transform > jtRotate270)
        throw EImageDataError("JPEG", "there is no such transform");
    // From here on, sizes are those of the result. Rotating 100 x 50 pixels by 90 degrees with
    // units of 16 x 16 gives 50 x 100. The mirror along X can't move the last 50 % 16 = 2 columns,
    // so the size becomes 48 x 100, or stays 50 x 100 if the whole picture is to be kept.
    if (fTransposes) {
        std::swap(fSize.Width, fSize.Height);
        std::swap(fUnit.Width, fUnit.Height);
    }
    const TSize partUnit{fMirrorsX ? fSize.Width % fUnit.Width : 0,
                         fMirrorsY ? fSize.Height % fUnit.Height : 0};
    fNeedsPixels = options.KeepsWholePicture && partUnit != TSize{0, 0};
    if (!fNeedsPixels)
        fSize = {fSize.Width - partUnit.Width, fSize.Height - partUnit.Height};
    if (fSize.Width == 0 || fSize.Height == 0)
        throw EImageDataError("JPEG", "the picture is smaller than the blocks that would be mirrored");
    if (options.Transform == jtCrop)
        Crop(options.CutRect);
}

void TJpegBlockMover::Crop(const TRect& rect) {
    // Returns the first unit to keep and replaces length by the length that is kept. With a unit
    // of 16 and a length of 100, keeping 20 to 40 gives start 16, end 48, length 32 and the result
    // 1.
    auto cut = [](int first, int last, int unit, int& length) {
        if (first < 0 || first >= length || last < first)
            throw EImageDataError("JPEG", "the rectangle to keep is not in the picture");
        const int start = first / unit * unit, end = (std::min(last, length - 1) / unit + 1) * unit;
        // Data beyond the picture's edge only fills the last unit.
        length = std::min(end - start, length - start);
        return first / unit;
    };
    fFirstUnit = {cut(rect.Left, rect.Right, fUnit.Width, fSize.Width),
                  cut(rect.Top, rect.Bottom, fUnit.Height, fSize.Height)};
}

TSize TJpegBlockMover::Units() const {
    return {(fSize.Width + fUnit.Width - 1) / fUnit.Width, (fSize.Height + fUnit.Height - 1) / fUnit.Height};
}

// A mirror changes the sign of the odd frequencies along its axis.
static TJpegBlock Signs(bool mirrorsX, bool mirrorsY) {
    TJpegBlock signs;
    // With both mirrors, a coefficient that is odd in both directions changes its sign twice, so
    // it stays as it is: i = 9 is row 1, column 1, and gets 1.
    for (size_t i = 0; i < signs.size(); ++i)
        signs[i] = (mirrorsX && i % 2 == 1) != (mirrorsY && i / 8 % 2 == 1) ? -1 : 1;
    return signs;
}

static TJpegBlock Transposed(const TJpegBlock& block) {
    TJpegBlock result;
    for (size_t row = 0; row < 8; ++row)
        for (size_t column = 0; column < 8; ++column)
            result[row * 8 + column] = block[column * 8 + row];
    return result;
}

static TJpegBlock Signed(TJpegBlock block, const TJpegBlock& signs) {
    for (size_t i = 0; i < block.size(); ++i)
        block[i] = int16_t(block[i] * signs[i]);
    return block;
}

void TJpegBlockMover::Move(TJpegBlockRows source, TJpegBlockRows target, TSize sampling) const {
    const int columns = Units().Width * sampling.Width, rows = Units().Height * sampling.Height;
    const TJpegBlock signs = Signs(fMirrorsX, fMirrorsY);
    if (fInPlace) {
        // Without a mirror there is nothing to move. The source isn't read here: the target must
        // already hold the blocks.
        for (int y = 0; y < rows && fMirrorsX; ++y) {
            TJpegBlock* row = target[size_t(y)];
            std::reverse(row, row + columns);
            for (int x = 0; x < columns; ++x)
                row[x] = Signed(row[x], signs);
        }
        return;
    }
    for (int y = 0; y < rows; ++y) {
        // Mirrors apply to positions in the result. After a transposition, fromX therefore selects
        // a row of the source and fromY a column.
        const int fromY = (fMirrorsY ? rows - 1 - y : y) + fFirstUnit.Y * sampling.Height;
        for (int x = 0; x < columns; ++x) {
            const int fromX = (fMirrorsX ? columns - 1 - x : x) + fFirstUnit.X * sampling.Width;
            target[size_t(y)][x] = Signed(
                fTransposes ? Transposed(source[size_t(fromX)][fromY]) : source[size_t(fromY)][fromX], signs);
        }
    }
}

}
