/*
 * Renders the current image at the given size into the EXIF bitmap, created on first use, then
 * applies the stored orientation; without an image nothing is drawn.
 */
#include "bitmap/pxxBitmaps.h"
#include "params/io_params.h"
#include "processing/geometry/exif_orientation.h"
#include "processing/pixolanproc.h"

namespace pixolan {

void TIOParams::UpdateEXIFThumbnail(int width, int height, TResampleFilter filter, bool maintainAspectRatio) {
    if (!fExifBitmap)
        fExifBitmap = std::make_unique<TPXBitmap>();
    if (TPXBitmap* image = PXBitmap()) {
        TPixolanProc(*image).ResampleTo(*fExifBitmap, width, height, filter, maintainAspectRatio);
        ApplyExifOrientation(*fExifBitmap, fOrientation);
    }
}

}
