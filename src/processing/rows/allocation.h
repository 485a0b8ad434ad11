// Allocation of bitmaps that raises an exception if there is no memory.
#pragma once

#include <memory>
#include <new>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Like TPXBitmap::Allocate, but raises std::bad_alloc if there is no memory.
inline void AllocateBitmap(TPXBaseBitmap& bitmap, int width, int height, TPXPixelFormat format,
                           double fillValue = pxNoFill, int alpha = 255) {
    if (!bitmap.Allocate(width, height, format, fillValue, alpha))
        throw std::bad_alloc();
}

inline std::unique_ptr<TPXBitmap> NewBitmap(int width, int height, TPXPixelFormat format,
                                            double fillValue = pxNoFill, int alpha = 255) {
    auto bitmap = std::make_unique<TPXBitmap>();
    AllocateBitmap(*bitmap, width, height, format, fillValue, alpha);
    return bitmap;
}

// Returns a copy for work that reads the old pixels while it writes the new ones. It has no alpha channel and
// no settings.
inline std::unique_ptr<TPXBitmap> CopyPixelsOf(const TPXBitmap& bitmap) {
    auto copy = std::make_unique<TPXBitmap>();
    copy->AssignImage(bitmap);
    if (copy->IsEmpty() && !bitmap.IsEmpty())
        throw std::bad_alloc();
    return copy;
}

}
