// The boxes of dark objects on a light background, such as photos that were scanned together.

#include <algorithm>

#include "bitmap/mask/mask.h"
#include "processing/analysis/regions.h"
#include "processing/analysis/statistics.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

namespace {

bool IsInRange(TRGB c, const TObjectSearch::TRange& range) {
    return range.Begin.r <= c.r && c.r <= range.End.r && range.Begin.g <= c.g && c.g <= range.End.g &&
           range.Begin.b <= c.b && c.b <= range.End.b;
}

// Selects the background and a frame of one pixel around the image, so that every object is a hole.
void SelectBackground(const TPXBitmap& bitmap, const TObjectSearch& search, TPXMask& mask) {
    const int width = bitmap.Width();
    const bool isColor = bitmap.PixelFormat() == px24RGB;
    mask.AllocateBits(width + 2, bitmap.Height() + 2, 8, 255);
    TGrayRows grays(bitmap);
    const int threshold = isColor ? grays.GrayOf(CalcAverageColor(bitmap, WholeBitmap(bitmap))) : 200;
    for (int y = 0; y < bitmap.Height(); ++y) {
        uint8_t* out = mask.GetScanline(y + 1) + 1;
        if (isColor && search.Background) {
            const TRGB* row = bitmap.Row<TRGB>(y);
            std::transform(row, row + width, out,
                           [&](TRGB c) { return IsInRange(c, *search.Background) ? 255 : 0; });
        } else {
            const uint8_t* row = grays[y];
            std::transform(row, row + width, out, [&](uint8_t gray) { return gray < threshold ? 0 : 255; });
        }
    }
}

// Boxes include their right and bottom.
TRect Around(const TRect& a, const TRect& b) {
    return {std::min(a.Left, b.Left), std::min(a.Top, b.Top), std::max(a.Right, b.Right),
            std::max(a.Bottom, b.Bottom)};
}

bool BelongTogether(const TRect& a, const TRect& b, bool whenTouching) {
    if (whenTouching)
        return a.Left <= b.Right && b.Left <= a.Right && a.Top <= b.Bottom && b.Top <= a.Bottom;
    const TRect both = Around(a, b);
    return both == a || both == b;
}

// Goes from the top down, and compares each box only with boxes that reach down to it, as a scan may have a
// million specks. A box that has grown may touch one that was left behind, so this is repeated until nothing
// is merged.
void MergeBoxes(std::vector<TRect>& boxes, bool whenTouching) {
    std::stable_sort(boxes.begin(), boxes.end(),
                     [](const TRect& a, const TRect& b) { return a.Top < b.Top; });
    for (size_t count = 0; count != boxes.size();) {
        count = boxes.size();
        std::vector<TRect> kept;
        std::vector<size_t> reaching;
        for (const TRect& box : boxes) {
            std::erase_if(reaching, [&](size_t i) { return kept[i].Bottom < box.Top; });
            const auto partner = std::find_if(reaching.begin(), reaching.end(), [&](size_t i) {
                return BelongTogether(kept[i], box, whenTouching);
            });
            if (partner != reaching.end()) {
                kept[*partner] = Around(kept[*partner], box);
            } else {
                reaching.push_back(kept.size());
                kept.push_back(box);
            }
        }
        boxes = std::move(kept);
    }
}

}

std::vector<TRect> FindObjectBoxes(const TPXBitmap& bitmap, const TObjectSearch& search) {
    if (bitmap.IsEmpty())
        return {};
    TPXMask background;
    SelectBackground(bitmap, search, background);
    const TRect frame{0, 0, background.Width() - 1, background.Height() - 1};

    // An outline runs through the background pixels next to an object.
    std::vector<TRect> boxes;
    for (const std::vector<TPoint>& outline : TraceMaskOutlines(background, frame, search.Quality)) {
        TRect box{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
        for (TPoint point : outline)
            box = Around(box, {point.X, point.Y, point.X, point.Y});
        if (outline.size() > 3 && box != frame)
            boxes.push_back(box);
    }
    MergeBoxes(boxes, search.MergeCommonAreas);

    // Outlines on a coarse grid may drift by a pixel, even out of the image.
    std::vector<TRect> objects;
    for (const TRect& box : boxes)
        if (box.Width() > 1 && box.Height() > 1 && std::max(box.Width(), box.Height()) >= search.MinSize)
            objects.push_back({std::max(box.Left, 0), std::max(box.Top, 0),
                               std::min(box.Right, frame.Right) - 2, std::min(box.Bottom, frame.Bottom) - 2});
    return objects;
}

}
