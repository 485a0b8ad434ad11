// Handles the pages that arrive while a scanner's dialog stays open.
#include "bitmap/pxxBitmaps.h"
#include "io/pixolanio.h"

namespace pixolan {

void TPixolanIO::FireAcquireBitmap(TPXBitmap& bitmap, int dpiX, int dpiY, bool& handled) {
    Fire(OnAcquireBitmap, this, bitmap, dpiX, dpiY, handled);
}

// Stores a scanned page as the component's picture, unless the handler has taken care of it.
// `params` is redirected only when the page is stored; on the early returns the caller keeps its
// own.
void TPixolanIO::DoAcquireBitmap(TPXBitmap& bitmap, TIOParams*& params, int dpiX, int dpiY) {
    WaitThreads(false);
    if (!PrepareBitmap(false, {}, false))
        return;
    // Taken before the event, because afterwards even reading a member would be invalid if the
    // handler destroyed the component.
    const std::weak_ptr<void> alive = fAcquisition.Life();
    bool handled = false;
    FireAcquireBitmap(bitmap, dpiX, dpiY, handled);
    if (handled || alive.expired())
        return;
    params = &Params();
    ReplacePicture([&](TPXBitmap& picture) {
        params->ForgetLastFile({});
        params->UpdateDpi(dpiX, dpiY);
        params->Width = bitmap.Width();
        params->Height = bitmap.Height();
        if (AutoAdjustDPI)
            AdjustDPI(bitmap);
        picture.Assign(bitmap);
        picture.SetModified(true);
    });
}

void TPixolanIO::DoAcquireClose() {
    Fire(OnAcquireClose, this);
}

}
