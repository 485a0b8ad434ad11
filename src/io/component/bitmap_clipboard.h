// How a bitmap travels over the clipboard.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "processing/convert/dib.h"

class QMimeData;

namespace pixolan {

struct TClipboardCopy {
    TPXClipboardCopyFormats Formats; // besides the BMP, which is always there
    TDpi Dpi;
    TRect Region;            // without right and bottom; empty: the whole bitmap
    TPXMask* Mask = nullptr; // one that isn't empty takes the region's place
    TRGB Background{};       // around what the mask selects, in the form that has no alpha
};

// The bitmap in all its forms, for a caller who has more to add. nullptr when it is empty.
std::unique_ptr<QMimeData> CreateClipboardData(const TPXBitmap& bitmap, const TClipboardCopy& copy);
// False when the clipboard stays as it was.
bool CopyBitmapToClipboard(const TPXBitmap& bitmap, const TClipboardCopy& copy);

// Whether a form of picture is offered; it may still prove unreadable.
bool ClipboardHasBitmap();
// From the richest form that can be read; nullptr when there is none.
std::unique_ptr<TPXBitmap> PasteBitmapFromClipboard();
// So high are its pixels, by their width, when it was copied from a fax. 1 for what other programs offer.
double ClipboardPixelHeight();

}
