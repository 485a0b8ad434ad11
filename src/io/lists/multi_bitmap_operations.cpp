// Processes the images of a list, compares them, and removes some of them.
#include <cstdlib>
#include <map>

#include "bitmap/lists/multi_bitmap.h"
#include "foundation/colors/color_spaces.h"
#include "platform/graphics/bitmap.h"
#include "processing/pixolanproc.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

// ---- Processing ----

void TPXCustomMultiBitmap::ChangeImage(int idx, const std::function<void(TPXBitmap&)>& change) {
    // The change is made to a loan and reaches the list with SaveChanges. If `change` throws,
    // SaveChanges isn't reached.
    TPXLentImage image(*this, idx);
    image->OnProgress = Firing(OnProgress);
    change(*image);
    image.SaveChanges();
    Update();
}

void TPXCustomMultiBitmap::ChangeAll(const std::function<void(int idx)>& change) {
    // ChangeImage calls Update for each image. Here these calls are gathered into one at the end.
    UpdateOnceAfter([&] {
        for (int idx = 0; idx < Count(); ++idx) {
            DoProgress(idx, Count());
            if (HasIndex(idx)) // a handler may have deleted it
                change(idx);
        }
    });
}

void TPXCustomMultiBitmap::Flip(int idx, TFlipDir direction) {
    ChangeImage(idx, [&](TPXBitmap& image) { image.Flip(direction); });
}

void TPXCustomMultiBitmap::Rotate(int idx, double angle, TPXAntialiasMode antialiasMode,
                                  TColor backgroundColor) {
    ChangeImage(idx, [&](TPXBitmap& image) { image.Rotate(angle, antialiasMode, backgroundColor); });
}

void TPXCustomMultiBitmap::Resample(int idx, double scaleBy, TResampleFilter filter) {
    ChangeImage(idx, [&](TPXBitmap& image) { image.Resample(scaleBy, filter); });
}

void TPXCustomMultiBitmap::Resample(int idx, int newWidth, int newHeight, TResampleFilter filter,
                                    bool maintainAspectRatio, bool shrinkOnly) {
    ChangeImage(idx, [&](TPXBitmap& image) {
        image.Resample(newWidth, newHeight, filter, maintainAspectRatio, shrinkOnly);
    });
}

void TPXCustomMultiBitmap::FlipAll(TFlipDir direction) {
    ChangeAll([&](int idx) { Flip(idx, direction); });
}

void TPXCustomMultiBitmap::RotateAll(double angle, TPXAntialiasMode antialiasMode, TColor backgroundColor) {
    ChangeAll([&](int idx) { Rotate(idx, angle, antialiasMode, backgroundColor); });
}

void TPXCustomMultiBitmap::ResampleAll(double scaleBy, TResampleFilter filter) {
    ChangeAll([&](int idx) { Resample(idx, scaleBy, filter); });
}

void TPXCustomMultiBitmap::ResampleAll(int newWidth, int newHeight, TResampleFilter filter,
                                       bool maintainAspectRatio, bool shrinkOnly) {
    ChangeAll([&](int idx) { Resample(idx, newWidth, newHeight, filter, maintainAspectRatio, shrinkOnly); });
}

TBitmap* TPXCustomMultiBitmap::GetAsTempBitmap(int imageIndex, int id, int maxWidth, int maxHeight,
                                               double scale) {
    // Both sizes are packed into one number: 100 x 50 becomes 100 * 2^32 + 50. The cast to
    // uint32_t keeps a negative height from spilling into the half that holds the width.
    const std::tuple key{imageIndex, id, int64_t(maxWidth) << 32 | uint32_t(maxHeight)};
    if (fTempBitmap && key == fTempBitmapKey)
        return fTempBitmap.get();
    // The list owns the bitmap, so a pointer returned earlier is valid only until a call with
    // another key gets here.
    fTempBitmap.reset();
    if (!HasIndex(imageIndex) || (!fIsVirtual && !EnsureImageLoaded(imageIndex)))
        return nullptr;
    const TPXLentImage image(*this, imageIndex);
    fTempBitmap = std::make_unique<TBitmap>();
    *fTempBitmap = image->GetAsTempBitmap(id, maxWidth, maxHeight, scale);
    fTempBitmapKey = key;
    return fTempBitmap.get();
}

// ---- Comparing ----

int TPXCustomMultiBitmap::IndexOf(const QByteArray& hash) {
    // An empty hash finds nothing, as it would otherwise match the first image that has no hash.
    for (int idx = 0; idx < Count() && !hash.isEmpty() && !fIsVirtual; ++idx)
        if (ImageHash(idx).compare(hash, Qt::CaseInsensitive) == 0)
            return idx;
    return -1;
}

int TPXCustomMultiBitmap::IndexOf(const TPXBitmap& bitmap) {
    return IndexOf(bitmap.GetHash());
}

bool TPXCustomMultiBitmap::Equals(TPXCustomMultiBitmap& list) {
    if (list.Count() != Count())
        return false;
    // A list equals itself, so nothing is hashed then. For two lists the sizes are compared first,
    // which can save computing the hashes.
    for (int idx = 0; idx < Count() && &list != this; ++idx)
        if (list.ImageWidth(idx) != ImageWidth(idx) || list.ImageHeight(idx) != ImageHeight(idx) ||
            list.ImageHash(idx) != ImageHash(idx))
            return false;
    return true;
}

// ---- Removing ----

// The hash covers neither the shape of an image nor its alpha, so it only finds candidates.
int TPXMultiBitmap::RemoveDuplicates() {
    RefuseVirtual();
    const int countBefore = Count();
    std::multimap<QByteArray, int> kept;
    // `kept` maps hashes to the indexes of images that stay. These are all below idx, so deleting
    // at idx doesn't shift them. With A B A C, the second A is deleted, C moves to index 2 and is
    // looked at next, and the result is 1.
    for (int idx = 0; idx < Count();) {
        const QByteArray hash = ImageHash(idx);
        const auto [first, last] = kept.equal_range(hash);
        // An image without a hash is always kept. The loans end with the comparison, before
        // DeleteImage checks that the list is free.
        if (!hash.isEmpty() && std::any_of(first, last, [&](const auto& other) {
                return TPXLentImage(*this, idx)->Equals(*TPXLentImage(*this, other.second));
            }))
            DeleteImage(idx);
        else
            kept.emplace(hash, idx++);
    }
    return countBefore - Count();
}

// Returns how many percent of the visible pixels of a px24RGB page are paper, or -1 if none are visible. The
// noise and the shadows of a scanner count as paper.
static double ShareOfPaper(const TPXBitmap& page, TColor paper) {
    constexpr int Most = 32;
    const TRGB wanted = ColorToTRGB(paper);
    // Pixels that can't be seen are left out of both counts, so a transparent border doesn't
    // change the share.
    const TOpacities opacities(page);
    double pixels = 0, near = 0;
    for (int y = 0; y < page.Height(); ++y) {
        const TRGB* row = page.Row<TRGB>(y);
        opacities.ForEachSeen(y, 0, page.Width(), [&](int x) {
            ++pixels;
            // All three channels must be near: with a paper value of 255, 223 still counts and 222
            // doesn't.
            near += std::abs(row[x].r - wanted.r) <= Most && std::abs(row[x].g - wanted.g) <= Most &&
                    std::abs(row[x].b - wanted.b) <= Most;
        });
    }
    return pixels > 0 ? near / pixels * 100 : -1;
}

int TPXCustomMultiBitmap::RemoveBlankPages(double tolerance, bool complete, bool leftToRight) {
    RefuseVirtual();
    const auto isBlank = [&](int idx) {
        // A page that can't be loaded isn't known to be blank, so it is kept.
        if (!EnsureImageLoaded(idx))
            return false;
        // The conversion below is done on a copy, so the page in the list keeps its pixel format.
        TPXBitmap page;
        CopyToPXBitmap(idx, page);
        if (page.PixelFormat() != px1g)
            page.SetPixelFormat(px24RGB);
        // On a px1g page, the share of the main colour is the result. On other pages that colour
        // is just taken as the paper, and the pixels near it are counted.
        const TColorShare main = TPixolanProc(page).GetDominantColor();
        const double share = page.PixelFormat() == px1g ? main.Percentage : ShareOfPaper(page, main.Color);
        // The tolerance is a fraction, not a percentage. At 0.01, a page with 99.5 percent paper
        // is blank (0.005), and one with 98 percent isn't (0.02). The -1 for a page without
        // visible pixels means not blank.
        return share >= 0 && tolerance >= (100 - share) / 100;
    };
    const int countBefore = Count();
    // HasIndex ends the loop in both directions, at Count() or at -1, and also if the list is
    // empty.
    for (int idx = leftToRight ? 0 : Count() - 1; HasIndex(idx);) {
        const bool blank = isBlank(idx);
        if (blank)
            DeleteImage(idx);
        else if (!complete)
            break;
        // Going right, idx stays after a deletion, because the next page has moved into its place.
        // Going left it always drops by 1, as a deletion shifts only the pages already looked at.
        idx += leftToRight ? !blank : -1;
    }
    return countBefore - Count();
}

}
