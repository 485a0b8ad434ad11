// The base of the single-picture viewer and of the multi-picture view: background, scroll bars, wheel, locks.
//
//   construction, locks, handlers, setters   pxview.cpp
//   scroll bars and wheel                    layout/scroll_bars.cpp
//   touch                                    input/view_gestures.cpp
//   background styles                        painting/background.cpp
//   debug and version texts                  painting/view_overlays.cpp
#pragma once

#include <functional>
#include <list>
#include <memory>

#include <QImage>

#include "platform/controls/control.h"
#include "viewer/input/gestures.h"
#include "viewer/view_types.h"

class QDialog;

namespace pixolan {

class TBitmap;
class TPXBitmap;
class TTouchReader;
struct TPXBackground;

using TPXBitmapChangeEvent = std::function<void(TPXView& sender, TPXChangeType change)>;

class TPXView : public TCustomControl {
public:
    explicit TPXView(QWidget* parent = nullptr);
    ~TPXView() override;

    static QString PixolanVersion();

    // ---- For descendants ----------------------------------------------------------------------------------

    virtual TPXBitmap* GetPXBitmap() { return nullptr; }
    virtual TBitmap* GetBitmap() { return nullptr; }
    // `direction` -1 is a turn of the wheel away from the user.
    virtual void MouseWheelScroll(int direction, int x, int y) = 0;
    virtual double Zoom() const = 0;
    virtual void SetZoom(double percent) = 0;
    virtual int ViewX() const = 0;
    virtual int ViewY() const = 0;
    virtual void SetViewX(int x) = 0;
    virtual void SetViewY(int y) = 0;
    // Recomputes the layout and paints again.
    virtual void Update() = 0;
    virtual void ImageChange(int /*changeSource*/) {}
    // Whether the control is in a window.
    virtual bool HasParentWindow() const;

    // ---- Locks --------------------------------------------------------------------------------------------
    //
    // Locks are counted. Unlocking returns the count, and updates the view when it has reached 0.

    virtual void LockPaint() { ++fLockPaint; }
    virtual int UnlockPaint();
    virtual int NPUnlockPaint(); // without the update
    virtual void LockUpdate() { ++fLockUpdate; }
    virtual int UnlockUpdate();
    // These lock until the end of a scope.
    [[nodiscard]] TControlScope LockedPaint();
    [[nodiscard]] TControlScope LockedUpdate();
    int LockPaintCount() const { return fLockPaint; }
    int LockUpdateCount() const { return fLockUpdate; }

    // Has the picture rendered again and paints `rect`, before the function returns if `updateNow` is set.
    void UpdateRect(const TRect& rect, bool updateNow);
    TPXUpdateReason UpdateReason() const { return fUpdateReason; }
    // What the next `Update` is for.
    void SetUpdateReason(TPXUpdateReason reason) { fUpdateReason = reason; }

    // ---- Following the view -------------------------------------------------------------------------------

    // `RemoveBitmapChangeEvent` takes the result. A handler may end its own registration, even while the view
    // is being destroyed.
    void* RegisterBitmapChangeEvent(TPXBitmapChangeEvent handler);
    void RemoveBitmapChangeEvent(void* handle);
    virtual void CallBitmapChangeEvents(TPXChangeType change);

    // ---- Background ---------------------------------------------------------------------------------------

    TColor Background() const { return fBackground; }
    virtual void SetBackground(TColor color) { fBackground = color; }
    TPXBackgroundStyle BackgroundStyle() const { return fBackgroundStyle; }
    void SetBackgroundStyle(TPXBackgroundStyle style);
    TColor BackgroundColor2() const { return fBackgroundColor2; } // clNone: chosen to suit `Background`
    void SetBackgroundColor2(TColor color);
    TPXGDIPlusGradient GradientDir() const { return fGradientDir; }
    void SetGradientDir(TPXGDIPlusGradient direction);
    TColor GradientEndColor() const { return fGradientEndColor; }
    void SetGradientEndColor(TColor color);
    // A colour of clNone keeps the current one. The change shows at the next update.
    void SetChessboardStyle(int size, TBrushStyle brushStyle = bsSolid, TColor color1 = clNone,
                            TColor color2 = clNone);
    const QImage& Wallpaper() const { return fWallpaper; }
    void SetWallpaper(const QImage& picture);
    TPXWallpaperStyle WallpaperStyle() const { return fWallpaperStyle; }
    void SetWallpaperStyle(TPXWallpaperStyle style);
    int OuterMargin() const { return fOuterMargin; } // pixels on every side of the view area
    void SetOuterMargin(int margin);
    TColor HighlightColor = 0x3539E5;

    // ---- Zoom, wheel, scroll bars -------------------------------------------------------------------------

    int MaxZoom = 0; // percent; 0: the largest that the view can show
    TPXMouseWheelParams MouseWheelParams;
    TPXMouseWheelParams MouseWheelParamsAlt; // with Ctrl, unless its action is pxmwNone
    TPXScrollBarParams HScrollBarParams;
    TPXScrollBarParams VScrollBarParams;
    TScrollStyle ScrollBars() const { return fScrollBars; }
    virtual void SetScrollBars(TScrollStyle bars);
    TScrollStyle CurrentScrollBars() const; // the bars that are shown now
    bool ScrollBarsAlwaysVisible() const { return fScrollBarsAlwaysVisible; }
    void SetScrollBarsAlwaysVisible(bool always);

    // ---- Touch --------------------------------------------------------------------------------------------

    TPXViewerGestures Gestures;
    std::function<void(TPXView&, const TPXGesture&, bool& handled)> OnPixolanGesture;
    // Handles one step of a gesture. Returns false when it had no effect.
    bool HandleGesture(const TPXGesture& gesture);

    // ---- Texts over the picture ---------------------------------------------------------------------------

    TPXDrawDebugInfo DrawDebugInfo() const { return fDrawDebugInfo; }
    void SetDrawDebugInfo(TPXDrawDebugInfo when);
    bool DrawVersion() const { return fDrawVersion; }
    void SetDrawVersion(bool draw);
    void SetDrawTextProperties(int fontSize, TColor fontColor, double fontOpacity);
    QString GetDebugInfo();

    // ---- Events -------------------------------------------------------------------------------------------

    // The handlers may change the zoom that is about to be set.
    std::function<void(TPXView&, double& newZoom)> OnZoomIn;
    std::function<void(TPXView&, double& newZoom)> OnZoomOut;
    // `change`: 0 scrolled, 1 zoomed, 3 black and white point.
    std::function<void(TPXView&, int change)> OnViewChange;
    // `change`: 0 horizontal origin, 1 vertical origin, 2 zoom. The handler may change the value.
    std::function<void(TPXView&, int change, double& value)> OnViewChanging;
    std::function<void(TPXView&, TPXKeyboardShortcut, bool& allow)> OnKeyboardShortcut;
    // Called before a dialog of the library is shown for this view.
    std::function<void(TPXView&, TPXDlgType, QDialog& dialog)> OnShowDialog;
    // Called after a command has run on this view. `action` and `id` are the command and its `ImageIndex`, or
    // a control of a toolbar and its button ID.
    std::function<void(TPXView&, QObject& action, int id)> OnActionExecute;

protected:
    virtual void InitializeView() = 0;
    // Descendants call this first in their destructors, so that handlers still find the whole view.
    void EndBitmapChangeEvents();
    virtual void DoViewChange(int change);
    void DoViewChanging(int change, double& value);
    void DoViewChanging(int change, int& value);

    virtual void DoPixolanGesture(const TPXGesture& gesture, bool& handled);
    // The effects of gestures. Views that can do more than scroll and zoom override these.
    virtual void PinchZoom(TPoint /*center*/, double zoom) { SetZoom(zoom); }
    virtual bool LayerGesture(const TPXGesture&) { return false; }

    bool event(QEvent* event) override;
    void CreateWnd() override;
    bool MouseWheel(TShiftState shift, int delta, TPoint mousePos) override;

    // All scroll bars go from 0 to this.
    static constexpr int ScrollRange = 65535;
    void ConfigureScrollBars(TScrollStyle bars, bool enabled, double position, double page);
    void SetScrollBarsVisible(TScrollStyle bars, bool visible);
    static TPXScrollCommand GetScrollCommand(TScrollCode code);

    TPXBackground BaseBackground() const;
    void PaintDebugInfo(int margin);
    void PaintVersionText(int margin);
    // Each line is a label, or a label and its value separated by a colon.
    virtual QStringList DebugLines(bool forOverlay) = 0;
    void ComponentStuffChanged();

    TPXUpdateReason fUpdateReason = pxurDefault;
    bool fInitialized = false;
    TColor fBackground = clBtnFace;
    TPXBackgroundStyle fBackgroundStyle = pxbsSolid;
    TPXGDIPlusGradient fGradientDir = gpgVertical;
    TColor fGradientEndColor = clBtnShadow;
    TColor fBackgroundColor2 = clNone;
    int fOuterMargin = 0;
    int fChessboardSize = 16;
    TBrushStyle fChessboardBrushStyle = bsSolid;
    QImage fWallpaper;
    TPXWallpaperStyle fWallpaperStyle = pxwoNormal;
    // What the window shows. It must be rendered again first while `fUpdateBackBuffer` is set.
    std::unique_ptr<TPXBitmap> fBackBuffer;
    bool fUpdateBackBuffer = false;
    bool fUserAction = false;
    TScrollStyle fScrollBars = ssBoth;
    bool fScrollBarsAlwaysVisible = false;
    int fLockPaint = 0;
    int fLockUpdate = 0;

    // The state when the running gesture began. The point is in screen pixels.
    TPoint fGestureStart;
    int fGestureStartValue = 0;
    TPoint fGestureBaseView;
    double fGestureBaseZoom = 100;

private:
    std::unique_ptr<TTouchReader> fTouchReader; // made by the first touch
    std::list<TPXBitmapChangeEvent> fBmpChange;
    bool fDrawVersion = false;
    TPXDrawDebugInfo fDrawDebugInfo = diNever;
    int fDrawFontSize = 16;
    TColor fDrawFontColor = clYellow;
    double fDrawFontOpacity = 0.66;
};

}
