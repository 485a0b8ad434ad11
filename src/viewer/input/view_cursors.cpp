// The cursor over the view, and the shapes around the mouse that can replace it.
#include <algorithm>
#include <cmath>

#include "viewer/input/cursor_images.h"
#include "viewer/pixolanview.h"

namespace pixolan {

void TPixolanView::LoadCursors() {
    RegisterViewerCursors();
}

void TPixolanView::ShowCursor(TCursor cursor) {
    if (fCurrentCursor == cursor && !fFirstTimeSetCursor)
        return;
    fCurrentCursor = cursor;
    setCursor(CursorOf(cursor));
}

void TPixolanView::SetCursor(TCursor cursor) {
    Fire(OnSetCursor, *this, cursor);
    fCursor = cursor;
    ShowCursor(cursor);
}

void TPixolanView::SetTempCursor(TCursor cursor, bool onMouseDown) {
    // While a zone shape surrounds the mouse, the cursor asked for gives way to crNone.
    if (fCurrZoneCursor.Shape != pxcsDefault)
        cursor = crNone;
    // The event comes before the test of AutoCursors, so the owner hears of the cursor even when
    // the view doesn't change it.
    Fire(OnSetCursor, *this, cursor);
    if (!AutoCursors)
        return;
    ShowCursor(cursor);
    if (onMouseDown) {
        // Just the first cursor is saved, so several calls in a row still lead back to the one
        // before them.
        if (!fSavedScreenCursor)
            fSavedScreenCursor = ScreenCursor();
        SetScreenCursor(cursor);
    }
}

void TPixolanView::SetTempCursor_Sizing(double gripAngle) {
    // fmod keeps the sign, so -30 stays negative and must become 330.
    double angle = std::fmod(gripAngle, 360);
    if (angle < 0)
        angle += 360;
    // Each cursor serves two opposite directions, 45 degrees wide each.
    static constexpr TCursor Cursors[] = {crSize0, crSize45, crSize90, crSize135};
    // An angle of 100 gives 1.72, rounded up to 2, hence crSize90. 350 gives 8, which wraps round
    // to crSize0.
    const int eighth = int(std::ceil((angle - 22.5) / 45));
    SetTempCursor(Cursors[std::max(eighth, 0) % 4], false);
}

void TPixolanView::SetTempCursor_Rotation(int x, int y, int centerX, int centerY) {
    // Straight above, below or beside the centre none of the four corner cursors fits, so the
    // present one stays.
    if (x == centerX || y == centerY)
        return;
    const bool above = y < centerY;
    if (x < centerX)
        SetTempCursor(above ? crTurnTopLeft : crTurnBottomLeft, false);
    else
        SetTempCursor(above ? crTurnTopRight : crTurnBottomRight, false);
}

void TPixolanView::RestoreCursor() {
    // Going through SetTempCursor keeps the rules for zone shapes and AutoCursors.
    SetTempCursor(fCursor, false);
    if (fSavedScreenCursor)
        SetScreenCursor(*std::exchange(fSavedScreenCursor, std::nullopt));
}

bool TPixolanView::IsCursorCustom() const {
    return fCurrentCursor != fCursor && fCurrentCursor != crDefault && fCurrentCursor != crMove &&
           fCurrentCursor != crAddToSelection && fCurrentCursor != crSubtractFromSelection;
}

// Zone cursors

int TPixolanView::ZoneCursorSize() const {
    const auto [width, height] = fZoneCursorSize;
    return width == height ? width : width * 10000 + height;
}

void TPixolanView::SetZoneCursorSize(int size) {
    // Two sides share one number: 1200080 means 120 by 80, while 50 means a square of 50.
    // ZoneCursorSize packs them the same way.
    fZoneCursorSize = size > 9999 ? TSize{size / 10000, size % 10000} : TSize{size, size};
    ZoneCursorChanged();
}

void TPixolanView::SetZoneCursor(TPXCursorShape shape) {
    fZoneCursor = shape;
    ZoneCursorChanged();
}

void TPixolanView::ZoneCursorChanged() {
    // Replaces a temporary shape or bitmap by the shape and size that were set for the view.
    fCurrZoneCursor = {fZoneCursor, fZoneCursorSize, nullptr};
    RestoreCursor();
}

void TPixolanView::SetZoneCursorBitmap(const TPXBitmap* bitmap) {
    // Without a bitmap, or with one below 5 pixels on a side, the ordinary zone shape comes back.
    if (!bitmap || bitmap->Width() < 5 || bitmap->Height() < 5) {
        ZoneCursorChanged();
        return;
    }
    fCurrZoneCursor = {
        pxcsRectangle, {bitmap->Width(), bitmap->Height()}, std::make_unique<TPXBitmap>(*bitmap), true};
    RestoreCursor();
}

void TPixolanView::SetTempZoneCursor(TPXCursorShape shape, int width, int height) {
    if (width <= 0)
        return;
    // A height of zero or less means the same as the width.
    fCurrZoneCursor = {shape, {width, height > 0 ? height : width}, nullptr, true};
    RestoreCursor();
}

TSize TPixolanView::ZoneCursorOnScreen() {
    const auto [width, height] = fCurrZoneCursor.Size;
    // A shape that belongs to the layer is stretched with it as well as zoomed; others are just
    // zoomed.
    const TDPoint stretch = fCurrZoneCursor.IsOfLayer ? CurrentLayer()->Stretch() : TDPoint(1, 1);
    return {TruncCoordinate(width * stretch.X * fZoomD100X),
            TruncCoordinate(height * stretch.Y * fZoomD100Y)};
}

}
