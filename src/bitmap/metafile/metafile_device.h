// The drawing surface that the records of a metafile expect: a state with objects, mapping and a path, over a
// painter.
#pragma once

#include <vector>

#include <QFont>
#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <QTransform>

namespace pixolan {

struct TMetafileFont {
    double Height = -12; // negative: of the em square, positive: of the whole line
    double Angle = 0;    // degrees, counter-clockwise
    int Weight = 400;
    bool Italic = false;
    bool Underline = false;
    bool StrikeOut = false;
    QString Face;
};

class TMetafileDevice {
public:
    // `toTarget` maps device units to the painter's coordinates.
    TMetafileDevice(QPainter& painter, const QTransform& toTarget);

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
    enum TRasterOp : uint32_t {
        ropCopy = 0x00CC0020,
        ropAnd = 0x008800C6,
        ropOr = 0x00EE0086,
        ropXor = 0x00660046,
        ropNothing = 0x00AA0029,
        ropBlack = 0x00000042,
        ropWhite = 0x00FF0062,
        ropPattern = 0x00F00021
    };

    struct TState {
        QPen Pen{Qt::black, 0};
        QBrush Brush{Qt::white};
        TMetafileFont Font;
        QColor TextColor = Qt::black;
        QColor BackColor = Qt::white;
        bool OpaqueBack = true;
        int TextAlign = 0;
        Qt::FillRule FillRule = Qt::OddEvenFill;
        bool Draws = true; // off while a raster operation leaves everything as it is
        QPointF Position;  // logical
        QTransform World;
        int MapMode = mmText;
        QPointF WindowOrg, WindowExt{1, 1}, ViewportOrg, ViewportExt{1, 1};
        QPainterPath Clip; // in the painter's coordinates
        bool HasClip = false;
    };
    TState State;
    QPointF UnitsPerMillimeter{4, 4}; // of the device that the file was made for

    void Save() { fSaved.push_back(State); }
    // Negative: counted from the last one saved.
    void Restore(int index);

    // The objects of the file by number.
    struct TObject {
        enum TKind : uint8_t { Free, Pen, Brush, Font, Other } Kind = Free;
        QPen PenValue;
        QBrush BrushValue;
        TMetafileFont FontValue;
    };
    void SetObject(size_t index, TObject object);
    void AddObject(TObject object); // takes the lowest free number
    void SelectObject(size_t index);
    void DeleteObject(size_t index);
    static TObject MakePen(uint32_t style, double width, uint32_t color);
    static TObject MakeBrush(uint32_t style, uint32_t color, uint32_t hatch);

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
    const QPainterPath& Path() const { return fPath; } // in the painter's coordinates

    enum TClipMode : int { cmAnd = 1, cmOr, cmXor, cmDiff, cmCopy };
    void Clip(const QPainterPath& area, int mode); // in the painter's coordinates
    void ClipRect(const QRectF& rect, int mode);   // logical

    // `advances`: logical widths of the characters; may be empty.
    void Text(QPointF position, const QString& text, const std::vector<double>& advances);
    void Picture(const QImage& image, const QRectF& target, const QRectF& source, uint32_t rasterOp,
                 double opacity = 1);
    void FillArea(const QRectF& area, uint32_t rasterOp);
    void FillArea(const QRectF& area, const QBrush& brush);

    QTransform ToTarget() const;
    const QTransform& DeviceToTarget() const { return fToTarget; }

private:
    QPainterPath Mapped(const QPainterPath& path) const;
    QPen ScaledPen() const;
    void ApplyClip();
    void Draw(const QPainterPath& mapped, bool fill, bool stroke);

    QPainter& fPainter;
    QTransform fToTarget;
    QPainterPath fBounds; // of the picture: nothing is drawn outside
    std::vector<TState> fSaved;
    std::vector<TObject> fObjects;
    QPainterPath fPath;
    bool fInPath = false;
    bool fPathOpen = false;
};

QColor ColorFromRef(uint32_t color);

}
