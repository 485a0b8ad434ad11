/*
 * Gives the view its repaint and update locks, its change notifications and its background
 * settings. Most background setters store a value and end in ComponentStuffChanged, which records
 * the reason and then calls Update. The locks are counters, and releasing the last one triggers an
 * Update. Observers of the bitmap register handlers that stay in fBmpChange until they are removed
 * or the view is destroyed.
 */
#include "viewer/pxview.h"

#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "viewer/input/touch_reader.h"

namespace pixolan {

TPXView::TPXView(QWidget* parent) : TCustomControl(parent) {
    SetBorder(true);
    setFocusPolicy(Qt::StrongFocus);
    setAttribute(Qt::WA_AcceptTouchEvents);
}

TPXView::~TPXView() {
    // Handlers run here while the members of this class still exist, but any derived part is
    // already gone.
    EndBitmapChangeEvents();
}

QString TPXView::PixolanVersion() {
    return TPXVersion().VersionStr();
}

bool TPXView::HasParentWindow() const {
    return HandleAllocated();
}

void TPXView::CreateWnd() {
    if (fInitialized)
        return;
    // Set before InitializeView, so a nested call returns at once instead of initializing twice.
    fInitialized = true;
    InitializeView();
}

// Locks

int TPXView::UnlockPaint() {
    // With nested locks, going from 2 to 1 only counts down, and going from 1 to 0 updates. A call
    // at 0 stays at 0 and still updates.
    if (NPUnlockPaint() == 0)
        Update();
    return fLockPaint;
}

int TPXView::NPUnlockPaint() {
    if (fLockPaint > 0)
        --fLockPaint;
    return fLockPaint;
}

int TPXView::UnlockUpdate() {
    if (fLockUpdate > 0)
        --fLockUpdate;
    if (fLockUpdate == 0)
        Update();
    return fLockUpdate;
}

TControlScope TPXView::LockedPaint() {
    LockPaint();
    // The closure captures this, so the view must outlive the returned scope.
    return AtEnd([this] { UnlockPaint(); });
}

TControlScope TPXView::LockedUpdate() {
    LockUpdate();
    return AtEnd([this] { UnlockUpdate(); });
}

void TPXView::UpdateRect(const TRect& rect, bool updateNow) {
    fUpdateBackBuffer = true;
    InvalidateRect(rect);
    if (updateNow)
        Repaint();
}

void TPXView::ComponentStuffChanged() {
    SetUpdateReason(pxurComponentStuffChanged);
    Update();
}

// Following the view

void* TPXView::RegisterBitmapChangeEvent(TPXBitmapChangeEvent handler) {
    // The handle is the address of the stored handler, so fBmpChange must keep its elements in
    // place as others come and go.
    return &fBmpChange.emplace_back(std::move(handler));
}

void TPXView::RemoveBitmapChangeEvent(void* handle) {
    fBmpChange.remove_if([handle](const TPXBitmapChangeEvent& handler) { return &handler == handle; });
}

void TPXView::CallBitmapChangeEvents(TPXChangeType change) {
    // Pointers are collected first, so handlers added during the round are not called until the
    // next one.
    std::vector<TPXBitmapChangeEvent*> handlers;
    for (TPXBitmapChangeEvent& handler : fBmpChange)
        handlers.push_back(&handler);
    // A handler may end its own registration and those of others.
    for (TPXBitmapChangeEvent* handler : handlers) {
        const auto registered = [handler](TPXBitmapChangeEvent& each) { return &each == handler; };
        if (std::any_of(fBmpChange.begin(), fBmpChange.end(), registered))
            Fire(*handler, *this, change);
    }
}

void TPXView::EndBitmapChangeEvents() {
    TPXView::CallBitmapChangeEvents(pxctDestroying);
    fBmpChange.clear();
}

void TPXView::DoViewChange(int change) {
    // Reports only changes made under fUserAction, whereas DoViewChanging fires regardless.
    if (fUserAction)
        Fire(OnViewChange, *this, change);
}

void TPXView::DoViewChanging(int change, double& value) {
    Fire(OnViewChanging, *this, change, value);
}

void TPXView::DoViewChanging(int change, int& value) {
    // Handlers work on a double: 10 is passed as 10.0, and whatever they leave there is rounded
    // back into value.
    double exact = value;
    DoViewChanging(change, exact);
    value = RoundCoordinate(exact);
}

// Background

void TPXView::SetBackgroundStyle(TPXBackgroundStyle style) {
    fBackgroundStyle = style;
    Invalidate();
    ComponentStuffChanged();
}

void TPXView::SetBackgroundColor2(TColor color) {
    fBackgroundColor2 = color;
    Invalidate();
    ComponentStuffChanged();
}

void TPXView::SetGradientDir(TPXGDIPlusGradient direction) {
    // std::exchange stores the new value and returns the old one, so setting the same direction
    // again causes no update.
    if (std::exchange(fGradientDir, direction) != direction)
        ComponentStuffChanged();
}

void TPXView::SetGradientEndColor(TColor color) {
    if (std::exchange(fGradientEndColor, color) != color)
        ComponentStuffChanged();
}

void TPXView::SetChessboardStyle(int size, TBrushStyle brushStyle, TColor color1, TColor color2) {
    fChessboardSize = size;
    fChessboardBrushStyle = brushStyle;
    // clNone leaves the corresponding colour as it was.
    if (color1 != clNone)
        SetBackground(color1);
    if (color2 != clNone)
        fBackgroundColor2 = color2;
}

void TPXView::SetWallpaper(const QImage& picture) {
    fWallpaper = picture;
    ComponentStuffChanged();
}

void TPXView::SetWallpaperStyle(TPXWallpaperStyle style) {
    if (std::exchange(fWallpaperStyle, style) != style)
        ComponentStuffChanged();
}

void TPXView::SetOuterMargin(int margin) {
    if (std::exchange(fOuterMargin, margin) != margin)
        ComponentStuffChanged();
}

}
