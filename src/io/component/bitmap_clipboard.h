// Copying bitmaps to the clipboard and pasting them
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "processing/convert/dib.h"

class QMimeData;

namespace pixolan {

struct TClipboardCopy {
    TPXClipboardCopyFormats Formats; // in addition to BMP, which is always copied
    TDpi Dpi;
    TRect Region;            // right and bottom are exclusive; empty: the whole bitmap
    TPXMask* Mask = nullptr; // used instead of the region unless it is empty
    TRGB Background{};       // around the selected pixels, in the format without alpha
};

// Returns the bitmap in all its formats, so that the caller can add more. Returns nullptr when the bitmap is
// empty.
std::unique_ptr<QMimeData> CreateClipboardData(const TPXBitmap& bitmap, const TClipboardCopy& copy);
// Returns False when the clipboard is left unchanged.
bool CopyBitmapToClipboard(const TPXBitmap& bitmap, const TClipboardCopy& copy);

// Whether the clipboard offers a picture format. The picture may still prove unreadable.
bool ClipboardHasBitmap();
// Reads the richest format that can be read. Returns nullptr when there is none.
std::unique_ptr<TPXBitmap> PasteBitmapFromClipboard();
// Returns the height of the picture's pixels relative to their width, which isn't 1 for a fax. Always 1 for
// pictures of other programs.
double ClipboardPixelHeight();

}
