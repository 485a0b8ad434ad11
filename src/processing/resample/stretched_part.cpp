/*
 * Computes one part of a scaled picture from just the old pixels that contribute to it. The
 * constructor calculates the shares for both axes and derives from them the rectangle that the
 * caller must supply. DrawTo then weighs by alpha, takes plain means, or applies the shares.
 */
#include "processing/resample/stretched_part.h"

#include <vector>

#include "processing/resample/resample_means.h"
#include "processing/resample/resample_translucent.h"
#include "processing/resample/resample_wic.h"
#include "processing/rows/bands.h"

namespace pixolan {

TStretchedPart::TStretchedPart(TSize from, TSize to, const TRect& part, TResampleFilter filter)
    : fFrom(from), fTo(to), fPart(part), fFilter(filter),
      fColumns(SharesOf(filter, TImageAxis::Columns, from.Width, to.Width, part.Left, part.Right)),
      fRows(SharesOf(filter, TImageAxis::Rows, from.Height, to.Height, part.Top, part.Bottom)) {
    const int x = fColumns.FirstSource(), y = fRows.FirstSource();
    fNeeded = {x, y, fColumns.LastSource() + 1 - x, fRows.LastSource() + 1 - y};
    // `colors` begins at the corner of the needed rectangle, so the shares must count from there.
    // If columns 40 to 59 are needed, the width is 59 + 1 - 40 = 20, and column 40 becomes 0.
    fColumns.CountFrom(x);
    fRows.CountFrom(y);
}

bool TStretchedPart::CanTakeMeansOf(TPXPixelFormat format) const {
    return fFilter == rfFastLinear && CanTakeMeans(format, fFrom, fTo);
}

void TStretchedPart::DrawTo(TPXBitmap& target, const TPXBitmap& colors, const TPXBitmap* alpha) const {
    const auto starts = [](int from, int to, int begin, int end, int first) {
        std::vector<int> starts = BlockStarts(from, to, begin, end);
        // The blocks are counted in the whole picture, and need the same shift.
        for (int& start : starts)
            start -= first;
        return starts;
    };
    if (alpha || colors.AlphaLocation() == iaRGBA) {
        target.SetAlphaLocation(colors.AlphaLocation());
        ResampleWeighed(colors, alpha, target, fColumns, fRows, WholeBitmap(target), {});
    } else if (CanTakeMeansOf(colors.PixelFormat())) {
        TakeMeans(colors, target, {}, starts(fFrom.Width, fTo.Width, fPart.Left, fPart.Right, fNeeded.x),
                  starts(fFrom.Height, fTo.Height, fPart.Top, fPart.Bottom, fNeeded.y));
    } else {
        ResampleByShares(colors, target, fColumns, fRows, WholeBitmap(target));
    }
}

}
