// The drawing surface that the records of a metafile expect: a state with objects, mapping and a path, over a
// painter.
//
// metafile_device.cpp: state, objects and figures. metafile_regions.cpp: clipping and regions.
// metafile_text.cpp: text. metafile_pictures.cpp: pictures and gradients.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include <QFont>
#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <QRegion>
#include <QTransform>

#include "bitmap/canvas/painting_budget.h"
#include "bitmap/metafile/metafile_fonts.h"

namespace pixolan {

struct TMetafileText {
    QPointF Position;
    QString Text;
    std::vector<double> Advances = {}; // logical widths of the characters; may be empty
    bool HasGlyphNumbers = false;      // the text holds the font's own numbers, in the order they are seen
    std::optional<QRectF> Background = {};
    std::optional<QRectF> Clip = {};
};

struct TMetafileVertex {
    QPointF Position;
    QColor Color;
};

class TMetafileDevice {
public:
    // `toTarget` maps device units to the painter's coordinates; nothing is drawn outside `target`. The
    // painter is left without its transform and with another clip. The larger the file, the more it may
    // paint.
    TMetafileDevice(QPainter& painter, const QTransform& toTarget, const QRectF& target, int64_t fileBytes);

    // Something of the picture could not be drawn.
    bool IsPartial = false;
    // The file has asked for more work than any real drawing needs.
    bool IsExhausted() const { return fWork.IsSpent() || fPainted.IsSpent(); }
    // More was drawn beside the picture than in it: its header has a wrong frame.
    bool IsMostlyOutside() const { return fDrawnOutside > fDrawnInside; }

    enum TMapMode : int {
        mmText = 1,
        mmLoMetric,
        mmHiMetric,
        mmLoEnglish,
        mmHiEnglish,
        mmTwips,
        mmIsotropic,
        mmAnisotropic
    };
    enum TTextAlign : int { taUpdatePosition = 1, taRight = 2, taCenter = 6, taBottom = 8, taBaseline = 24 };
    // The truth tables of source, pattern and destination.
    enum TRasterOp : uint8_t {
        ropBlack = 0x00,
        ropInvert = 0x55,
        ropXor = 0x66,
        ropAnd = 0x88,
        ropNothing = 0xAA,
        ropCopy = 0xCC,
        ropOr = 0xEE,
        ropPattern = 0xF0,
        ropWhite = 0xFF
    };
    static TRasterOp RasterOp(uint32_t stored) { return TRasterOp(stored >> 16 & 255); }

    struct TState {
        QPen Pen{Qt::black, 0};
        QBrush Brush{Qt::white};
        TMetafileFont Font;
        QColor TextColor = Qt::black;
        QColor BackColor = Qt::white;
        bool OpaqueBack = true;
        int TextAlign = 0;
        Qt::FillRule FillRule = Qt::OddEvenFill;
        bool Draws = true;            // off while a raster operation leaves everything as it is
        bool CounterClockwise = true; // of arcs
        QPointF Position;             // logical
        QTransform World;
        int MapMode = mmText;
        QPointF WindowOrg, WindowExt{1, 1}, ViewportOrg, ViewportExt{1, 1};
        std::optional<QRegion> Clip; // in pixels
    };
    TState State;
    QPointF UnitsPerMillimeter{4, 4}; // of the device that the file was made for

    // As the records have them.
    void SetBackMode(uint32_t mode) { State.OpaqueBack = mode == 2; }
    void SetFillMode(uint32_t mode) { State.FillRule = mode == 2 ? Qt::WindingFill : Qt::OddEvenFill; }
    void SetMixMode(uint32_t mode) { State.Draws = mode != 11; }

    void Save() { fSaved.push_back(State); }
    // Negative: counted from the last one saved.
    void Restore(int index);

    // The objects of the file by number.
    struct TObject {
        enum TKind : uint8_t { Free, Pen, Brush, Font, Region, Other } Kind = Free;
        QPen PenValue;
        QBrush BrushValue; // one bit a pixel: in the colours that text and its background have at the time
        TMetafileFont FontValue;
        QPainterPath RegionValue; // logical
    };
    void SetObject(size_t index, TObject object);
    void AddObject(TObject object);     // takes the lowest free number
    TObject Object(size_t index) const; // stock objects too; a free one where there is none
    void SelectObject(size_t index);
    void DeleteObject(size_t index);
    static TObject MakePen(uint32_t style, double width, uint32_t color);
    static TObject MakeBrush(uint32_t style, uint32_t color, uint32_t hatch);
    static TObject MakePatternBrush(const QImage& pattern, bool isInTextColors);

    // Figures in logical coordinates. Between BeginPath and EndPath they only add to the path.
    void MoveTo(QPointF p) {
        State.Position = p;
        fPathOpen = false;
    }
    void LineTo(QPointF p);
    void Figure(const QPainterPath& figure, bool filled);
    // Continues at the current position, which moves to the end.
    void Continue(const QPainterPath& figure);
    void BeginPath();
    void EndPath() { fInPath = false; }
    void CloseFigure();
    void DrawPath(bool fill, bool stroke);

    // Clipping
    enum TClipMode : int { cmAnd = 1, cmOr, cmXor, cmDiff, cmCopy };
    void ClipArea(const QPainterPath& area, int mode); // logical
    void ClipDeviceArea(const QPainterPath& area, int mode);
    void ClipByPath(int mode);
    void OffsetClip(QPointF offset); // logical

    // Areas, in logical coordinates
    void FillArea(const QRectF& area, TRasterOp rasterOp);
    void FillArea(const QPainterPath& area, const QBrush& brush);
    void InvertArea(const QPainterPath& area);
    void FrameArea(const QPainterPath& area, const QBrush& brush, QPointF thickness);
    void FillGradient(const TMetafileVertex& from, const TMetafileVertex& to, Qt::Orientation direction);
    void FillTriangle(std::array<TMetafileVertex, 3> corners);

    void Text(const TMetafileText& text);
    void Picture(const QImage& image, const QRectF& target, const QRectF& source, TRasterOp rasterOp,
                 double opacity = 1);

private:
    QTransform ToPixels() const;
    QPainterPath Mapped(const QPainterPath& path) const { return Mapped(path, ToPixels()); }
    static QPainterPath Mapped(const QPainterPath& path, const QTransform& transform);
    static QPointF Nearby(QPointF p);
    QPen ScaledPen() const;
    void Draw(const QPainterPath& mapped, bool fill, bool stroke);
    QBrush Colored(const QBrush& brush);
    void Fill(const QPainterPath& mapped, const QBrush& brush);
    QRegion PixelsOf(const QPainterPath& mapped);
    void CombineClip(const QRegion& pixels, int mode);
    // With the clip of this moment. Files change it far more often than they draw.
    QPainter& Painter();
    void DrawLetters(const TMetafileText& text);
    void CountPlace(const QRectF& pixels) { ++(pixels.intersects(fPicture) ? fDrawnInside : fDrawnOutside); }

    // Files may hold any number. Farther out nothing is visible, and dashes would take for ever.
    static constexpr double kFarthest = 100000;

    QPainter& fPainter;
    QTransform fToPixels; // from device units
    QRectF fPicture;      // in pixels
    QRegion fBounds;      // of what is seen of it: nothing is drawn outside
    int fDrawnInside = 0; // figures and texts
    int fDrawnOutside = 0;
    std::optional<QRegion> fPainterClip;
    TBudget fWork{100'000'000}; // in rectangles of regions
    TPaintingBudget fPainted;
    std::vector<TState> fSaved;
    std::vector<TObject> fObjects;
    size_t fFirstFree = 0; // no object below this one is free
    QPainterPath fPath;    // in pixels
    bool fInPath = false;
    bool fPathOpen = false;
};

QColor ColorFromRef(uint32_t color);

}
