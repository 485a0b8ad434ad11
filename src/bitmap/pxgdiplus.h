// The library's drawing surface: smooth lines, figures, paths and text over a plain canvas.
//
// pen_brush.cpp: TPXPen and TPXBrush. canvas_state.cpp: state and transforms. canvas_figures.cpp: lines,
// rectangles, ellipses. canvas_arcs.cpp: arcs, pies and curves. canvas_paths.cpp: polylines and paths.
// canvas_text.cpp: text. canvas_images.cpp: pictures. canvas_engine.cpp: complete figures.
#pragma once

#include <functional>
#include <memory>
#include <span>

#include <QBrush>
#include <QPainterPath>
#include <QPen>
#include <QTransform>

#include "bitmap/canvas/drawing_styles.h"
#include "foundation/geometry/geometry.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

class TPXBitmap;
class TStream;

enum TPXCanvasSmoothingMode : uint8_t {
    pxsmInvalid,
    pxsmDefault,
    pxsmBestPerformance,
    pxsmBestRenderingQuality,
    pxsmNone,
    pxsmAntialias,
    pxsmAntialias8x8
};
enum TPXCanvasInterpolationMode : uint8_t {
    pxiiInvalid,
    pxiiDefault,
    pxiiLowQuality,
    pxiiHighQuality,
    pxiiBilinear,
    pxiiBicubic,
    pxiiNearestNeighbor,
    pxiiHighQualityBilinear,
    pxiiHighQualityBicubic
};
enum TPXTextRenderingHintMode : uint8_t {
    pxtrTextRenderingHintSystemDefault,
    pxtrTextRenderingHintSingleBitPerPixelGridFit,
    pxtrTextRenderingHintSingleBitPerPixel,
    pxtrTextRenderingHintAntiAliasGridFit,
    pxtrTextRenderingHintAntiAlias,
    pxtrTextRenderingHintClearTypeGridFit
};
enum TPXCanvasCompositingMode : uint8_t { pxCompositingModeSourceOver, pxCompositingModeSourceCopy };
enum TPXCanvasCompositingQuality : uint8_t {
    pxCompositingQualityDefault,
    pxCompositingQualityHighSpeed,
    pxCompositingQualityHighQuality,
    pxCompositingQualityGammaCorrected,
    pxCompositingQualityAssumeLinear
};
enum TPXFillMode : uint8_t { pxfmFillModeAlternate, pxfmFillModeWinding };
enum TPXCanvasPenLineCap : uint8_t {
    pxlcFlat,
    pxlcSquare,
    pxlcRound,
    pxlcTriangle,
    pxlcNoAnchor,
    pxlcSquareAnchor,
    pxlcRoundAnchor,
    pxlcDiamondAnchor,
    pxlcArrowAnchor,
    pxlcCustom,
    pxlcAnchorMask
};

// Smooth drawing is always available. These remain for callers that count its users.
inline void LoadGdiPlus() {}
inline void UnloadGdiPlus(bool /*force*/) {}

TPenStyle GPPenStyleToPenStyle(TPXGPPenStyle style);

struct TPXGradientPoints {
    QPointF P1;
    QPointF P2;
};
// Returns where a gradient over `rect` begins and ends.
TPXGradientPoints CalcGradientPoints(TPXGDIPlusGradient direction, const TRect& rect);

// A pen with transparency, fractional width, joins and caps. A plain pen behind it follows its changes.
class TPXPen {
public:
    explicit TPXPen(TPen* pen = nullptr); // borrowed

    TColor Color() const { return fColor; }
    void SetColor(TColor color);
    int Transparency() const { return fTransparency; } // 0 invisible to 255 opaque
    void SetTransparency(int transparency) { fTransparency = transparency; }
    float Width() const { return fWidth; }
    void SetWidth(float width);
    TPenStyle Style() const { return fStyle; }
    void SetStyle(TPenStyle style);
    TPenMode Mode() const { return fMode; } // for plain drawing only
    void SetMode(TPenMode mode);
    TPXCanvasPenLineJoin LineJoin() const { return fLineJoin; }
    void SetLineJoin(TPXCanvasPenLineJoin join) { fLineJoin = join; }
    void SetMiterLimit(float limit) { fMiterLimit = limit; } // for pxljMiterClipped
    TPXCanvasPenLineCap LineStartCap() const { return fLineStartCap; }
    void SetLineStartCap(TPXCanvasPenLineCap cap) { fLineStartCap = cap; }
    TPXCanvasPenLineCap LineEndCap() const { return fLineEndCap; }
    void SetLineEndCap(TPXCanvasPenLineCap cap) { fLineEndCap = cap; }

    bool IsVisible() const {
        return fStyle != psClear && fColor != clNone && fTransparency > 0 && fWidth > 0;
    }
    // A QPen has a single, plain cap for both ends, so open paths are drawn with Stroke.
    QPen ToQPen() const;
    void Stroke(QPainter& painter, const QPainterPath& path) const;

private:
    TPen* fPen;
    TColor fColor = clWhite;
    int fTransparency = 255;
    float fWidth = 1;
    TPenStyle fStyle = psSolid;
    TPenMode fMode = pmCopy;
    TPXCanvasPenLineJoin fLineJoin = pxljMiter;
    float fMiterLimit = 10;
    TPXCanvasPenLineCap fLineStartCap = pxlcFlat;
    TPXCanvasPenLineCap fLineEndCap = pxlcFlat;
};

// A brush with transparency, a colour behind hatches, and gradients. A plain brush behind it follows its
// changes.
class TPXBrush {
public:
    explicit TPXBrush(TBrush* brush = nullptr); // borrowed

    TColor Color() const { return fColor; }
    void SetColor(TColor color); // a clear brush stays clear
    int Transparency() const { return fTransparency; }
    void SetTransparency(int transparency) { fTransparency = transparency; }
    // The colour between the lines of a hatch, and at the end of a gradient.
    TColor BackColor() const { return fBackColor; }
    void SetBackColor(TColor color) { fBackColor = color; }
    int BackTransparency() const { return fBackTransparency; }
    void SetBackTransparency(int transparency) { fBackTransparency = transparency; }
    TBrushStyle Style() const { return fStyle; }
    void SetStyle(TBrushStyle style);
    TPXFillMode FillMode() const { return fFillMode; }
    void SetFillMode(TPXFillMode mode) { fFillMode = mode; }
    const TBitmap* Bitmap() const { return fBrush ? fBrush->Bitmap() : nullptr; }
    void SetBitmap(const TBitmap* bitmap);

    // The gradient runs from Color to BackColor over `rect`. gpgNone with an empty rectangle ends it.
    void SetGradient(TPXGDIPlusGradient direction, const TRect& rect);
    void SetGradient(TPXGDIPlusGradient direction, int width, int height);
    bool HasGradient() const { return fHasGradient; }

    bool IsVisible() const;
    QBrush ToQBrush() const;
    // Returns what lies under a hatch, and no brush for other styles.
    QBrush BackQBrush() const;

private:
    TBrush* fBrush;
    TColor fColor = clWhite;
    int fTransparency = 255;
    TColor fBackColor = clBlack;
    int fBackTransparency = 0;
    TBrushStyle fStyle = bsSolid;
    TPXFillMode fFillMode = pxfmFillModeAlternate;
    bool fHasGradient = false;
    TPXGradientPoints fGradPoints;
};

// A vector picture in the WMF or EMF format. A picture that can't be read has no size and is of none of the
// kinds. The same is true of a drawing that has only EMF+ records, because only records in the older form are
// played.
class TPXMetafile {
public:
    explicit TPXMetafile(const QString& fileName);
    explicit TPXMetafile(TStream& stream);
    ~TPXMetafile();
    TPXMetafile(const TPXMetafile&) = delete;
    TPXMetafile& operator=(const TPXMetafile&) = delete;

    int Width() const;
    int Height() const;
    bool IsWmf() const;
    bool IsEmf() const;
    bool IsEmfPlus() const;
    bool IsEmfPlusDual() const;

private:
    friend class TPXCanvas;
    struct TRecords;
    std::unique_ptr<TRecords> fRecords;
};

struct TPXKeyPoint {
    float x = 0;
    float y = 0;
    float size = 0;
};

// Draws smoothly, or through the plain canvas when the caller or the settings want that. Operations that only
// smooth drawing has raise "Method requires GDI+" on a plain canvas.
//
// FillRect and Rectangle cover one pixel less to the right and below than on a plain canvas, so callers add
// one.
class TPXCanvas {
public:
    // The canvas is borrowed. Its clip and transform are restored at the end.
    explicit TPXCanvas(TCanvas& canvas, bool antiAlias = true, bool useGDIPlus = true);
    ~TPXCanvas();
    TPXCanvas(const TPXCanvas&) = delete;
    TPXCanvas& operator=(const TPXCanvas&) = delete;

    // ---- State --------------------------------------------------------------------------------------------

    TCanvas& GDICanvas() { return fCanvas; }
    TFont& Font() { return fCanvas.Font(); }
    TPXPen& Pen() { return fPen; }
    TPXBrush& Brush() { return fBrush; }
    bool UseGDIPlus() const { return fUseGDIPlus; }
    TPXCanvasSmoothingMode SmoothingMode() const { return fSmoothingMode; }
    void SetSmoothingMode(TPXCanvasSmoothingMode mode) { fSmoothingMode = mode; }
    TPXCanvasInterpolationMode InterpolationMode() const { return fInterpolationMode; }
    void SetInterpolationMode(TPXCanvasInterpolationMode mode) { fInterpolationMode = mode; }
    TPXTextRenderingHintMode TextRendering() const { return fTextRendering; }
    void SetTextRendering(TPXTextRenderingHintMode hint) { fTextRendering = hint; }
    void SetCompositingMode(TPXCanvasCompositingMode mode,
                            TPXCanvasCompositingQuality quality = pxCompositingQualityDefault);
    TPXCanvasTextStyling& TextStyling() { return fTextStyling; }
    int FontTransparency() const { return fFontTransparency; } // for text without styling
    void SetFontTransparency(int transparency) { fFontTransparency = transparency; }
    // When this is off, text keeps a sixth of its size free on both sides.
    bool TypographicDrawText() const { return fTypographicDrawText; }
    void SetTypographicDrawText(bool typographic) { fTypographicDrawText = typographic; }

    // The bitmap that the canvas draws on, borrowed. Without one, the size is -1.
    TPXBitmap* Owner() const { return fOwner; }
    void SetOwner(TPXBitmap* owner) { fOwner = owner; }
    int CanvasWidth() const;
    int CanvasHeight() const;
    // Returns the owner's reduced copy (see TPXBitmap), or nullptr without an owner.
    TBitmap* GetAsTempBitmap(int id, int maxWidth, int maxHeight, double scale = 1);
    // An object that lives as long as the canvas and is released last, such as a region that copies what was
    // drawn on it back into its bitmap.
    void SetROIBitmap(std::shared_ptr<void> bitmap) { fROIBitmap = std::move(bitmap); }
    // Called before the canvas is destroyed.
    std::function<void()> OnDestroy;

    // ---- Where drawing lands ------------------------------------------------------------------------------

    void SetClipRect(const TRect& rect);
    void Translate(double dx, double dy);
    void Rotate(double angle); // clockwise, in degrees, about the origin
    void MatrixTransform(const TAffineMatrix& matrix);
    void ResetTransform();

    // ---- Lines --------------------------------------------------------------------------------------------

    TPoint PenPos() const { return fPenPos; }
    void SetPenPos(TPoint position);
    void MoveTo(int x, int y) { SetPenPos({x, y}); }
    void LineTo(int x, int y);
    void DrawLine(double x1, double y1, double x2, double y2);
    // Draws an arc that bends the line by `curve` (0: straight). ExtendByCurvedLine adds its bounds.
    void DrawCurvedLine(double x1, double y1, double x2, double y2, double curve);
    static void ExtendByCurvedLine(TRect& bounds, double x1, double y1, double x2, double y2, double curve);
    // Draws a smooth curve through all points.
    void DrawCurvedLine(std::span<const TPoint> points);
    // Draws lines from (Left, Top) to (Right, Bottom). clNone and a negative width keep the pen's values.
    void DrawLines(std::span<const TRect> lines, TColor lineColor, int lineWidth, TPXGPPenStyle lineStyle);

    // ---- Rectangles and ellipses --------------------------------------------------------------------------

    void FillRect(const TRect& rect);
    void FillRect(const TRect& rect, TColor color);
    void Rectangle(const TRect& rect);
    void Rectangle(int x1, int y1, int x2, int y2) { Rectangle(TRect{x1, y1, x2, y2}); }
    // Changes pen and brush permanently. clNone leaves out the outline or the filling.
    void RectangleEx(int x1, int y1, int x2, int y2, TColor penColor, int penWidth, int penTransparency,
                     TColor brushColor, int brushTransparency);
    void RoundRect(int x1, int y1, int x2, int y2, int cornerWidth, int cornerHeight);
    void Ellipse(const TDRect& rect);
    void Ellipse(double x1, double y1, double x2, double y2) { Ellipse(TDRect(x1, y1, x2, y2)); }
    void GradientFillRect(const TRect& rect, TPXGDIPlusGradient direction);
    void GradientFillRect(const TRect& rect, TColor fromColor, TColor toColor, TPXGDIPlusGradient direction);
    // These draw many figures at once. A TRect includes its right and bottom edge.
    void DrawRects(std::span<const TRect> rects, TColor lineColor, int lineWidth, bool ellipses,
                   TBrushStyle brushStyle);
    void DrawRects(std::span<const TPXRectangle> rects, TColor lineColor, int lineWidth, bool ellipses,
                   TBrushStyle brushStyle);
    void DrawRects(std::span<const TPXKeyPoint> points, TColor lineColor, int lineWidth, bool ellipses,
                   TBrushStyle brushStyle);

    // ---- Arcs and pies ------------------------------------------------------------------------------------

    // These run counter-clockwise inside `box` from the ray through `from` to the ray through `to`.
    void Arc(const TRect& box, TPoint from, TPoint to);
    void Pie(const TRect& box, TPoint from, TPoint to);
    // Angles clockwise from the right.
    void Pie(double x, double y, double width, double height, double startAngle, double sweepAngle);
    // Draws an arc with the given radius between two points; ExtendByArc adds the circle's bounds. Both do
    // nothing when the points are too far apart or equal.
    void Arc(double x1, double y1, double x2, double y2, double radius, bool invert);
    static void ExtendByArc(TRect& bounds, double x1, double y1, double x2, double y2, double radius,
                            bool invert);

    // ---- Polygons, shapes and paths -----------------------------------------------------------------------

    void Polyline(std::span<const TPoint> points);
    void Polygon(std::span<const TPoint> points);
    // The points may include markers, which separate sub-paths.
    void PolylineD(std::span<const TDPoint> points, bool closed);
    void PolygonD(std::span<const TDPoint> points) { PolylineD(points, true); }
    // A single sub-path that is smoothed (`smoothing` 0 to 100) is fitted into `box` afterwards.
    void DrawDPointsPolyline(std::span<const TDPoint> points, bool closed, int smoothing, const TRect& box);
    void DrawShape(const TRect& rect, TPXShape shape);
    void DrawLinesPath(std::span<const TDPoint> points, bool closePath);
    void DrawLinesPath(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats);

    // ---- Text ---------------------------------------------------------------------------------------------
    //
    // A layout rectangle includes its right and bottom edge.

    void DrawText(const QString& text, const TRect& boundingRect, TPXAlignment alignment = pxjLeft);
    void DrawText(const QString& text, const TRect& boundingRect, int angle, TPXAlignment alignment);
    void DrawText(const QString& text, int x, int y, int angle = 0, TPXAlignment alignment = pxjLeft);
    void TextOut(int x, int y, const QString& text) { DrawText(text, x, y); }
    void TextRect(const TRect& rect, int x, int y, const QString& text);
    TSize MeasureText(const QString& text, int angle = 0);
    TSize MeasureText(const QString& text, const TRect& boundingRect, int angle);
    // Returns the text with the line breaks that it needs to fit into `room` when it is turned. Upright lines
    // that don't fit are left out.
    QString WrapText(const QString& text, TSize room, int angle);
    // Adds no line breaks. The lines are aligned to each other; the bounds of all lines, turned and enlarged,
    // begin at `corner`.
    void DrawTextLines(const QString& lines, TPoint corner, int angle, TPXAlignment alignment,
                       double scale = 1);
    TSize TextExtent(const QString& text);
    int TextWidth(const QString& text) { return TextExtent(text).Width; }
    int TextHeight(const QString& text) { return TextExtent(text).Height; }
    // These use the plain canvas.
    TSize GDITextExtent(const QString& text) { return fCanvas.TextExtent(text); }
    int GDITextWidth(const QString& text) { return fCanvas.TextWidth(text); }
    int GDITextHeight(const QString& text) { return fCanvas.TextHeight(text); }
    void GDITextOut(int x, int y, const QString& text) { fCanvas.TextOut(x, y, text); }
    void GDITextRect(const TRect& rect, int x, int y, const QString& text, bool opaque);

    // ---- Pictures -----------------------------------------------------------------------------------------
    //
    // Pictures drawn below 1 x 1 keep their own size. These return false when there is no picture to draw.

    bool DrawImage(const QString& fileName, double x, double y, double width, double height);
    bool DrawImage(TStream& stream, double x, double y, double width, double height);
    bool DrawImage(const TBitmap& bitmap, double x, double y, double width, double height);
    // Also returns false when only a part could be drawn, because the file is damaged or has records that are
    // not played.
    bool Draw(const TPXMetafile& metafile, double x, double y, double width, double height,
              const std::function<bool(int percent)>& progress = {});

    // ---- Complete figures ---------------------------------------------------------------------------------
    //
    // See pxxCanvasUtils.h. `calculateOnly` draws nothing.

    // Without a width or height the box grows to the text. Returns the size that was used.
    TSize AdvancedDrawText(int x, int y, int width, int height, const QString& text,
                           const TPXTextStyle& style, const TPXFrameStyle& frame = {}, bool antiAlias = true,
                           bool calculateOnly = false);
    TRect AdvancedDrawLine(TPoint from, TPoint to, const TPXLineStyle& line, const TPXLineEnds& ends = {},
                           double curve = 0, const TPXLabelStyle& label = {}, bool antiAlias = true,
                           bool calculateOnly = false);
    TSize AdvancedDrawShape(int x, int y, int width, int height, const TPXFrameStyle& figure,
                            bool usePreferredAR = true, bool antiAlias = true, bool calculateOnly = false);
    TRect AdvancedDrawPolyline(std::span<const TPoint> points, const TPXPolylineStyle& style,
                               bool antiAlias = true, bool calculateOnly = false);
    // `points` are the ends of the arms with the vertex between them.
    TRect AdvancedDrawAngle(std::span<const TPoint> points, const TPXAngleStyle& style, bool antiAlias = true,
                            bool calculateOnly = false);

private:
    friend class TSmoothPainting;

    void RequireGDIPlus() const;
    void DrawFigure(const QPainterPath& figure); // filling below, outline above
    void DrawEllipseArc(const TRect& box, TPoint from, TPoint to, bool isPie);
    void DrawSpline(std::span<const TDPoint> points);
    QFont TextFont() const;
    bool IsTextStyled() const;
    double TextPadding() const;
    TSize MeasureTextCore(const QString& text, const QSizeF& box);
    void DrawPlainLines(const QString& lines, TPoint corner, double scale);
    void DrawTextCore(const QString& text, const QRectF& box, TPXAlignment alignment);
    bool DrawQImage(const QImage& image, double x, double y, double width, double height);

    std::shared_ptr<void> fROIBitmap;
    TCanvas& fCanvas;
    TCanvas::TState fSavedState;
    QTransform fTransform;
    std::optional<QRegion> fClip;
    TPXPen fPen;
    TPXBrush fBrush;
    TPXCanvasTextStyling fTextStyling;
    TPoint fPenPos;
    TPXBitmap* fOwner = nullptr;
    bool fUseGDIPlus;
    TPXCanvasSmoothingMode fSmoothingMode;
    TPXCanvasInterpolationMode fInterpolationMode = pxiiInvalid;
    TPXTextRenderingHintMode fTextRendering;
    TPXCanvasCompositingMode fCompositingMode = pxCompositingModeSourceOver;
    int fFontTransparency = 255;
    bool fTypographicDrawText = true;
};

// Returns the path that the points and their formats describe.
QPainterPath FormattedPath(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats);
// Returns the bounds of a path with all its control points and arcs, in whole pixels; markers don't count.
// Raises "Invalid Path" when there are no points.
TDRect GetFormattedPathBounds(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats);

// Prepares the fonts, so that the first text appears without a delay. Never raises.
void WarmUpCanvasText(TCanvas& canvas);

}
