// Plain drawing on whole pixels, without transparency; only text is smoothed.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include <QImage>
#include <QList>
#include <QPainter>
#include <QRegion>
#include <QTransform>

#include "platform/geometry.h"
#include "platform/graphics/colors.h"
#include "platform/graphics/graphics.h"

namespace pixolan {

class TBitmap;

// Pixels that a canvas draws on: a bitmap, the front image of a control, a printer's page.
class TSurface {
public:
    virtual ~TSurface() = default;
    virtual TSize Size() const = 0;
    // Returns an image that is laid over the pixels for one use. It must not be a shared copy of a QImage, as
    // painting would leave the original untouched: `LayOver` makes a suitable image.
    virtual QImage Begin() = 0;
    // Ends the use. `changed` is the area that may have changed, empty after reading only.
    virtual void End(const QRect& changed) = 0;
    // Returns a painter that must stay open, such as a printer's; null when each call gets its own.
    virtual QPainter* KeptPainter() { return nullptr; }
};

// Returns an image over the memory of `image`. Only one of the two may be painted on at a time.
QImage LayOver(QImage& image);

// Returns the lengths of dashes and gaps in pen widths; empty for a solid line.
QList<qreal> DashPattern(TPenStyle style);
Qt::BrushStyle BrushPattern(TBrushStyle style);

enum TCopyMode : uint8_t { cmSrcCopy, cmSrcInvert, cmSrcAnd, cmSrcPaint };

// Rectangles exclude their right and bottom edge. Lines leave out their last pixel.
class TCanvas {
public:
    // The surface must outlive the canvas.
    explicit TCanvas(TSurface& surface);
    TCanvas(const TCanvas&) = delete;
    TCanvas& operator=(const TCanvas&) = delete;

    TFont& Font() { return fFont; }
    const TFont& Font() const { return fFont; }
    TPen& Pen() { return fPen; }
    const TPen& Pen() const { return fPen; }
    TBrush& Brush() { return fBrush; }
    const TBrush& Brush() const { return fBrush; }
    TCopyMode CopyMode() const { return fCopyMode; }
    void SetCopyMode(TCopyMode mode) { fCopyMode = mode; }

    // Lines
    TPoint PenPos() const { return fPenPos; }
    void MoveTo(int x, int y) { fPenPos = {x, y}; }
    void LineTo(int x, int y);
    void Polyline(std::span<const TPoint> points);

    // Figures, filled with the brush and outlined with the pen
    void FillRect(const TRect& rect);
    void Rectangle(const TRect& rect);
    void RoundRect(const TRect& rect, int cornerWidth, int cornerHeight);
    void Ellipse(const TRect& rect);
    void Polygon(std::span<const TPoint> points);
    // Counter-clockwise inside `box`, from the ray through `from` to the ray through `to`.
    void Arc(const TRect& box, TPoint from, TPoint to);
    void Pie(const TRect& box, TPoint from, TPoint to);

    // Single pixels. Outside the surface, reading gives clNone and writing does nothing.
    TColor Pixels(int x, int y) const;
    void SetPixels(int x, int y, TColor color);

    // Pictures, without their alpha. Stretching takes the nearest pixel.
    void Draw(int x, int y, const TBitmap& bitmap);
    void StretchDraw(const TRect& dest, const TBitmap& bitmap);
    void CopyRect(const TRect& dest, const TCanvas& source, const TRect& sourceRect);
    void DrawImage(const TRect& dest, const QImage& image, const TRect& sourceRect);

    // Text. `y` is the top of the line. A brush that is not clear fills the background. Trailing blanks are
    // not measured.
    void TextOut(int x, int y, const QString& text);
    void TextRect(const TRect& clip, int x, int y, const QString& text);
    TSize TextExtent(const QString& text) const;
    int TextWidth(const QString& text) const { return TextExtent(text).Width; }
    int TextHeight(const QString& text) const { return TextExtent(text).Height; }
    // Returns `text`, cut so that it fits `width` pixels together with "..." at its end.
    QString EllipsizedText(const QString& text, int width) const;

    // Surface, clip and transform
    TSize SurfaceSize() const { return fSurface.Size(); }
    // Says that the fourth byte of 32-bit pixels is no alpha, so that drawings are blended with the colours.
    void SetFourthByteUnused(bool value) { fFourthByteUnused = value; }
    // In surface pixels, before the transform; no region draws everywhere.
    const std::optional<QRegion>& Clip() const { return fState.clip; }
    void SetClip(const std::optional<QRegion>& clip) { fState.clip = clip; }
    void IntersectClip(const TRect& rect);
    // The smallest rectangle around what can be drawn on, in the canvas's coordinates.
    TRect ClipRect() const;
    const QTransform& Transform() const { return fState.transform; }
    void SetTransform(const QTransform& transform) { fState.transform = transform; }
    void Translate(int dx, int dy);

    // Clip and transform, to be put back later.
    struct TState {
        std::optional<QRegion> clip;
        QTransform transform;
    };
    TState SaveState() const { return fState; }
    void RestoreState(const TState& state) { fState = state; }

private:
    friend class TPainting;

    void DrawFigure(const QRect& area, const std::function<void(QPainter&)>& draw);

    TSurface& fSurface;
    TFont fFont;
    TPen fPen;
    TBrush fBrush;
    TPoint fPenPos;
    TCopyMode fCopyMode = cmSrcCopy;
    bool fFourthByteUnused = false;
    TState fState;
};

// A painter on a canvas's surface for one drawing call, with the canvas's clip and transform. Only one may
// live at a time on a surface.
class TPainting {
public:
    // Smooth edges cost 5 to 20 times as much on 24-bit rows as on premultiplied ones. So a blended painting
    // is drawn into an image of its own, which is laid over the surface in the end. It needs an area, and
    // doesn't support composition modes.
    enum class TWay : uint8_t { Direct, Blended };

    // `area` is what the call may touch, in the canvas's coordinates; null stands for everything.
    explicit TPainting(TCanvas& canvas, const QRect& area = {}) : TPainting(canvas, canvas.fState, area) {}
    // Uses `state` in place of the canvas's own clip and transform.
    TPainting(TCanvas& canvas, const TCanvas::TState& state, const QRect& area, TWay way = TWay::Direct);
    ~TPainting();
    TPainting(const TPainting&) = delete;
    TPainting& operator=(const TPainting&) = delete;

    QPainter* operator->() { return fPainter; }
    QPainter& operator*() { return *fPainter; }

private:
    void LayOverSurface();

    TSurface& fSurface;
    QRect fChanged;
    QImage fImage;
    QImage fAside;
    QPainter fOwnPainter;
    QPainter* fPainter;
};

}
