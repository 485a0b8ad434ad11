// The base of the controls that draw themselves.
//
// A control keeps a front image of its client area. Code draws into it at any time through `Canvas`, and what
// it drew appears on the screen. When a part of the client area is invalid, `Paint` runs with the canvas
// clipped to that part. All coordinates are device pixels of the client area: the widget without its border
// and without the scroll bars that are shown.
#pragma once

#include <array>
#include <functional>
#include <memory>

#include <QRegion>
#include <QWidget>

#include "platform/controls/cursors.h"
#include "platform/controls/input.h"
#include "platform/controls/messages.h"
#include "platform/events.h"
#include "platform/geometry.h"
#include "platform/graphics/canvas.h"

class QScrollBar;

namespace pixolan {

class TBitmap;

enum TScrollBarKind : uint8_t { sbHorizontal, sbVertical };

// What the user did with a scroll bar. scTrack comes while the thumb is dragged, scPosition when it is let
// go.
enum TScrollCode : uint8_t {
    scLineUp,
    scLineDown,
    scPageUp,
    scPageDown,
    scPosition,
    scTrack,
    scTop,
    scBottom,
    scEndScroll
};

class TCustomControl : public QWidget, public TEventSource {
public:
    explicit TCustomControl(QWidget* parent = nullptr);
    ~TCustomControl() override;

    // The number under which messages can be posted to the control, from any thread.
    TControlNumber Number() const { return fReceiver.Number(); }
    // True from the moment before the control is first shown.
    bool HandleAllocated() const { return fCreated; }

    // Size
    int Width() const;
    int Height() const;
    int ClientWidth() const { return ClientSize().Width; }
    int ClientHeight() const { return ClientSize().Height; }
    TSize ClientSize() const;
    TRect ClientRect() const { return {0, 0, ClientWidth(), ClientHeight()}; }
    int BorderWidth() const;
    bool HasBorder() const { return fBorder; }
    void SetBorder(bool border);
    TPoint ClientToScreen(TPoint point) const;
    TPoint ScreenToClient(TPoint point) const;

    // Drawing
    TCanvas& Canvas();
    // Copies a part of a bitmap of client size to the same place; faster than the canvas.
    void CopyFrom(const TBitmap& source, const TRect& rect);
    void Invalidate();
    void InvalidateRect(const TRect& rect);
    // Paints what is invalid and brings it to the screen before it returns. Inside `Paint` this happens
    // later.
    void Repaint();
    bool IsPainting() const { return fPainting; }

    // Scroll bars. Only `SetScrollInfo` and `SetScrollPos` move the thumb permanently.
    bool IsScrollBarShown(TScrollBarKind kind) const { return fShown[kind]; }
    void ShowScrollBar(TScrollBarKind kind, bool shown);
    // The thumb moves from 0 to `maximum` - `page` + 1.
    void SetScrollInfo(TScrollBarKind kind, int maximum, int page, int position);
    void SetScrollPos(TScrollBarKind kind, int position);
    void EnableScrollBar(TScrollBarKind kind, bool enabled);
    // Thickness of a bar in device pixels.
    int ScrollBarSize(TScrollBarKind kind) const;

    // Mouse
    // True while the left button is held after it went down in the control.
    bool MouseCapture() const { return fCaptured; }
    TPoint MousePos() const;

    // Owner's events. Those with a result return true to stop the control's own handling.
    std::function<void(TMouseButton, TShiftState, int x, int y)> OnMouseDown;
    std::function<void(TShiftState, int x, int y)> OnMouseMove;
    std::function<void(TMouseButton, TShiftState, int x, int y)> OnMouseUp;
    std::function<bool(TShiftState, int delta, TPoint mousePos)> OnMouseWheel;
    std::function<void()> OnMouseEnter;
    std::function<void()> OnMouseLeave;
    std::function<void()> OnClick;
    std::function<void()> OnDblClick;
    std::function<bool(TPoint mousePos)> OnContextPopup;
    std::function<void(uint16_t& key, TShiftState)> OnKeyDown;
    std::function<void(uint16_t& key, TShiftState)> OnKeyUp;
    std::function<void(QString& text)> OnKeyPress;

    QSize sizeHint() const override;

protected:
    // Descendants extend these and call the inherited body, which fires the events.
    virtual void WndProc(const TMessage& message);
    // Called once, before the control is first shown.
    virtual void CreateWnd() {}
    virtual void Paint() {}
    // Called when the client area has changed its size.
    virtual void Resized() {}
    virtual void FocusChanged(bool focused);
    virtual void MouseDown(TMouseButton button, TShiftState shift, int x, int y);
    virtual void MouseMove(TShiftState shift, int x, int y);
    virtual void MouseUp(TMouseButton button, TShiftState shift, int x, int y);
    // Called after the second press of a double click, whose `MouseDown` had ssDouble.
    virtual void DblClick(TMouseButton button, TShiftState shift, int x, int y);
    virtual void MouseEnter();
    virtual void MouseLeave();
    // Called once for each notch. `delta` is 120 away from the user and -120 towards them. Returns true when
    // the event is handled.
    virtual bool MouseWheel(TShiftState shift, int delta, TPoint mousePos);
    // Called after the release of the right button, or with (-1, -1) for the keyboard. Returns true when the
    // event is handled.
    virtual bool ContextPopup(TPoint mousePos);
    // These methods set `key` to 0 when they have handled it. `keyData` has the scan code in bits 16 to 23,
    // Alt in bit 29, a repeated press in bit 30 and a release in bit 31.
    virtual void KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift);
    virtual void KeyUp(uint16_t& key, uint32_t keyData, TShiftState shift);
    virtual void KeyPress(QString& text);
    virtual void ScrollBarMoved(TScrollBarKind kind, TScrollCode code, int position);

    TPoint ToClient(QPointF widgetPoint) const;
    QRect ToWidget(const QRect& client) const;

    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;

private:
    class TFrontImage;

    QRegion PaintInvalid();
    void PlaceScrollBars();
    void ClientSizeChanged();
    void ScrollBarAction(TScrollBarKind kind, int action);
    void Press(QMouseEvent* event, bool second);

    TMessageReceiver fReceiver;
    std::unique_ptr<TFrontImage> fFront;
    std::unique_ptr<TCanvas> fCanvas;
    std::array<QScrollBar*, 2> fBars{};
    std::array<bool, 2> fShown{};
    std::array<int, 2> fScrollPos{};
    QRegion fInvalid;
    TSize fLastClientSize;
    int fWheelRest = 0;
    bool fBorder = false;
    bool fCreated = false;
    bool fPainting = false;
    bool fCaptured = false;
};

// Must be called before a child is hidden, else the keyboard goes on to the next control. Also works in a
// window that isn't active, as just after a dialog.
void LeaveKeyboardToParent(QWidget& child);

}
