// The drawing surface for the records of a metafile: a state with objects, mapping and a path, over a
// painter.
//
// metafile_device.cpp: state, objects and figures. metafile_regions.cpp: clipping and regions.
// metafile_text.cpp: text. metafile_pictures.cpp: pictures and gradients.
#pragma once

#include <array>
#include <optional>
#include <set>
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
    bool HasGlyphNumbers = false;      // the text holds glyph numbers of the font, in visual order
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

    // Whether a part of the picture could not be drawn.
    bool IsPartial = false;
    // Whether the file has asked for more work than any real drawing needs.
    bool IsExhausted() const { return fWork.IsSpent() || fPainted.IsSpent(); }
    // Whether more was drawn beside the picture than in it. Its header then has a wrong frame.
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
    // Raster operations, as truth tables of source, pattern and destination.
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
        bool CounterClockwise = true; // the direction of arcs
        QPointF Position;             // logical
        QTransform World;
        int MapMode = mmText;
        QPointF WindowOrg, WindowExt{1, 1}, ViewportOrg, ViewportExt{1, 1};
        std::optional<QRegion> Clip; // in pixels
    };
    TState State;
    QPointF UnitsPerMillimeter{4, 4}; // of the device that the file was made for

    // These take the values that records have.
    void SetBackMode(uint32_t mode) { State.OpaqueBack = mode == 2; }
    void SetFillMode(uint32_t mode) { State.FillRule = mode == 2 ? Qt::WindingFill : Qt::OddEvenFill; }
    void SetMixMode(uint32_t mode) { State.Draws = mode != 11; }

    void Save() { fSaved.push_back(State); }
    // A negative index counts from the last saved state.
    void Restore(int index);

    // The objects of the file, by number.
    struct TObject {
        enum TKind : uint8_t { Free, Pen, Brush, Font, Region, Other } Kind = Free;
        QPen PenValue;
        QBrush BrushValue; // one bit per pixel: drawn in the present colours of text and background
        TMetafileFont FontValue;
        QPainterPath RegionValue; // logical
    };
    void SetObject(size_t index, TObject object);
    void AddObject(TObject object);     // takes the lowest free number
    TObject Object(size_t index) const; // also finds stock objects; returns a free one when there is none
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
    // Continues at the current position, and moves that to the end of the figure.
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
    // Returns the painter with the present clip. It is set only here, because files change the clip far more
    // often than they draw.
    QPainter& Painter();
    void DrawLetters(const TMetafileText& text);
    void CountPlace(const QRectF& pixels) { ++(pixels.intersects(fPicture) ? fDrawnInside : fDrawnOutside); }

    // The limit for coordinates, since files may contain any number. Farther out nothing is visible, and
    // dashes would take forever.
    static constexpr double Farthest = 100000;

    QPainter& fPainter;
    QTransform fToPixels; // from device units
    QRectF fPicture;      // in pixels
    QRegion fBounds;      // the visible part of the picture; nothing is drawn outside of it
    int fDrawnInside = 0; // figures and texts
    int fDrawnOutside = 0;
    std::optional<QRegion> fPainterClip;
    TBudget fWork{100'000'000}; // in rectangles of regions
    TPaintingBudget fPainted;
    std::set<std::pair<QString, int>> fUsedFonts; // by name and size
    std::vector<TState> fSaved;
    std::vector<TObject> fObjects;
    size_t fFirstFree = 0; // no object below this one is free
    QPainterPath fPath;    // in pixels
    bool fInPath = false;
    bool fPathOpen = false;
};

QColor ColorFromRef(uint32_t color);

}
