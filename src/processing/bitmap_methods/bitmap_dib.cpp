/*
 * Reads device-independent bitmaps from byte arrays into a TPXBitmap and writes them back.
 * Changed() follows every read, even one that failed.
 */
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "params/io_params.h"
#include "processing/convert/dib.h"

namespace pixolan {

// The span only refers to the array's memory, so the array must outlive it.
static std::span<const uint8_t> Bytes(const QByteArray& data) {
    return {reinterpret_cast<const uint8_t*>(data.constData()), size_t(data.size())};
}

bool TPXBitmap::CopyFromDIB(const QByteArray& dib) {
    bool isRead = CopyDIBToBitmap(Bytes(dib), *this) != 0;
    Changed();
    return isRead;
}

bool TPXBitmap::CopyFromDIB(const QByteArray& bitmapInfo, const QByteArray& pixels) {
    bool isRead = CopyDIBToBitmap(Bytes(bitmapInfo), *this, Bytes(pixels)) != 0;
    Changed();
    return isRead;
}

QByteArray TPXBitmap::CreateDIB() const {
    return CreateDIB(0, 0, 0, 0);
}

QByteArray TPXBitmap::CreateDIB(int x1, int y1, int x2, int y2) const {
    // The global resolution is a fallback, replaced if the bitmap has parameters of its own.
    TDpi dpi{PXGlobalSettings().DefaultDpiX(), PXGlobalSettings().DefaultDpiY()};
    if (fIOParams)
        dpi = {fIOParams->DpiX(), fIOParams->DpiY()};
    return CopyBitmapToDIB(*this, {x1, y1, x2, y2}, dpi);
}

}
