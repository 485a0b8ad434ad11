// The picture's transparency.
#include "viewer/pixolanview.h"

namespace pixolan {

void TPixolanView::SetEnableAlphaChannel(bool enable) {
    if (std::exchange(fEnableAlphaChannel, enable) != enable)
        Update();
}

TPXBitmap* TPixolanView::AlphaChannel() {
    return IsPXBitmapValid(true) ? fPXBitmap->AlphaChannel() : nullptr;
}

bool TPixolanView::HasAlphaChannel(bool validate) {
    return IsPXBitmapValid(true) && fPXBitmap->HasAlphaChannel(validate);
}

void TPixolanView::RemoveAlphaChannel(bool merge) {
    if (!IsPXBitmapValid(true))
        return;
    fPXBitmap->RemoveAlphaChannel(merge, fBackground);
    Update();
}

}
