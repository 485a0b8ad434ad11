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
    // Direction -1 is a turn away from the user.
    virtual void MouseWheelScroll(int direction, int x, int y) = 0;
    virtual double Zoom() const = 0;
    virtual void SetZoom(double percent) = 0;
    virtual int ViewX() const = 0;
    virtual int ViewY() const = 0;
    virtual void SetViewX(int x) = 0;
    virtual void SetViewY(int y) = 0;
    // Recomputes the layout and paints anew.
    virtual void Update() = 0;
    virtual void ImageChange(int /*changeSource*/) {}
    // The control stands in a window.
    virtual bool HasParentWindow() const;

    // ---- Locks --------------------------------------------------------------------------------------------
    //
    // Each counts. Unlocking updates the view when the count has reached 0, and answers the count.

    virtual void LockPaint() { ++fLockPaint; }
    virtual int UnlockPaint();
    virtual int NPUnlockPaint(); // without the update
    virtual void LockUpdate() { ++fLockUpdate; }
    virtual int UnlockUpdate();
    // The same until the end of a scope.
    [[nodiscard]] TControlScope LockedPaint();
    [[nodiscard]] TControlScope LockedUpdate();
    int LockPaintCount() const { return fLockPaint; }
    int LockUpdateCount() const { return fLockUpdate; }

    // The picture must be rendered again; `updateNow` paints before it returns.
    void UpdateRect(const TRect& rect, bool updateNow);
    TPXUpdateReason UpdateReason() const { return fUpdateReason; }
    // What the next `Update` is for.
    void SetUpdateReason(TPXUpdateReason reason) { fUpdateReason = reason; }

    // ---- Following the view -------------------------------------------------------------------------------

    // The result ends the registration. A handler may end its own, also while the view is being destroyed.
    void* RegisterBitmapChangeEvent(TPXBitmapChangeEvent handler);
    void RemoveBitmapChangeEvent(void* handle);
    virtual void CallBitmapChangeEvents(TPXChangeType change);

    // ---- Background ---------------------------------------------------------------------------------------

    TColor Background() const { return fBackground; }
    virtual void SetBackground(TColor color) { fBackground = color; }
    TPXBackgroundStyle BackgroundStyle() const { return fBackgroundStyle; }
    void SetBackgroundStyle(TPXBackgroundStyle style);
    TColor BackgroundColor2() const { return fBackgroundColor2; } // clNone: chosen to suit the first
    void SetBackgroundColor2(TColor color);
    TPXGDIPlusGradient GradientDir() const { return fGradientDir; }
    void SetGradientDir(TPXGDIPlusGradient direction);
    TColor GradientEndColor() const { return fGradientEndColor; }
    void SetGradientEndColor(TColor color);
    // Colours that are clNone stay as they are. Shows at the next update.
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

    int MaxZoom = 0; // percent; 0: as far as the view can
    TPXMouseWheelParams MouseWheelParams;
    TPXMouseWheelParams MouseWheelParamsAlt; // with Ctrl, unless its action is pxmwNone
    TPXScrollBarParams HScrollBarParams;
    TPXScrollBarParams VScrollBarParams;
    TScrollStyle ScrollBars() const { return fScrollBars; }
    virtual void SetScrollBars(TScrollStyle bars);
    TScrollStyle CurrentScrollBars() const; // those that are shown
    bool ScrollBarsAlwaysVisible() const { return fScrollBarsAlwaysVisible; }
    void SetScrollBarsAlwaysVisible(bool always);

    // ---- Touch --------------------------------------------------------------------------------------------

    TPXViewerGestures Gestures;
    std::function<void(TPXView&, const TPXGesture&, bool& handled)> OnPixolanGesture;
    // One step of a gesture, as the fingers make them. False when nothing came of it.
    bool HandleGesture(const TPXGesture& gesture);

    // ---- Texts over the picture ---------------------------------------------------------------------------

    TPXDrawDebugInfo DrawDebugInfo() const { return fDrawDebugInfo; }
    void SetDrawDebugInfo(TPXDrawDebugInfo when);
    bool DrawVersion() const { return fDrawVersion; }
    void SetDrawVersion(bool draw);
    void SetDrawTextProperties(int fontSize, TColor fontColor, double fontOpacity);
    QString GetDebugInfo();

    // ---- Events -------------------------------------------------------------------------------------------

    // May change the zoom that is about to be set.
    std::function<void(TPXView&, double& newZoom)> OnZoomIn;
    std::function<void(TPXView&, double& newZoom)> OnZoomOut;
    // 0 scrolled, 1 zoomed, 3 black and white point.
    std::function<void(TPXView&, int change)> OnViewChange;
    // 0 horizontal origin, 1 vertical origin, 2 zoom. May change the value.
    std::function<void(TPXView&, int change, double& value)> OnViewChanging;
    std::function<void(TPXView&, TPXKeyboardShortcut, bool& allow)> OnKeyboardShortcut;
    // Before a dialog of the library is shown for this view, and after a command has run on it.
    std::function<void(TPXView&, TPXDlgType, QDialog& dialog)> OnShowDialog;
    // `action`: the command with its `ImageIndex`, or a control of a toolbar with its button ID.
    std::function<void(TPXView&, QObject& action, int id)> OnActionExecute;

protected:
    virtual void InitializeView() = 0;
    // Descendants call it first when they are destroyed, so that handlers still meet the whole view.
    void EndBitmapChangeEvents();
    virtual void DoViewChange(int change);
    void DoViewChanging(int change, double& value);
    void DoViewChanging(int change, int& value);

    virtual void DoPixolanGesture(const TPXGesture& gesture, bool& handled);
    // What a gesture does in views that can do more than scroll and zoom.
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
    // A label, or a label and its value, separated by a colon.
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
    // What the window shows, and whether it must be rendered again before it is shown.
    std::unique_ptr<TPXBitmap> fBackBuffer;
    bool fUpdateBackBuffer = false;
    bool fUserAction = false;
    TScrollStyle fScrollBars = ssBoth;
    bool fScrollBarsAlwaysVisible = false;
    int fLockPaint = 0;
    int fLockUpdate = 0;

    // As they were when the running gesture began. The point is one of the screen.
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
