// Draws on paper, in PDF and in SVG files: letters as letters, and those that are pictures in their font,
// such as coloured emoji, as pictures.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include <QList>
#include <QPointF>
#include <QString>

class QPainter;
class QRectF;
class QTextItem;

namespace pixolan {

// Whether letters without outlines have to be drawn as pictures. Many programs show them in one colour if
// they are text in an SVG file.
bool TakesOnlyOutlines(const QPainter& painter);

// Must be called before a page of a printer or PDF file is finished. Raises std::bad_alloc if there is too
// little memory, as Qt would then write an empty page.
void RequireMemoryForPage();

// Ends the painter. When there is no memory for finishing the last page, the painter and its file stay
// unfinished, as Qt's destructor would end the program.
struct TPaperPainterEnd {
    void operator()(QPainter* painter) const;
};
using TPaperPainter = std::unique_ptr<QPainter, TPaperPainterEnd>;

// Draws `area` as a picture of `scale` pixels for each unit, or of fewer where that would be too many.
void DrawAsPicture(QPainter& painter, const QRectF& area, double scale,
                   const std::function<void(QPainter&)>& draw);

using TDrawLetters = std::function<void(QPainter& dest, QPointF start, const QTextItem& letters)>;
// Calls `draw` with a painter that passes everything on to `paper`, letters by `drawLetters`.
void PassOn(QPainter& paper, const TDrawLetters& drawLetters, const std::function<void(QPainter&)>& draw);

// Calls `draw` with a painter that passes everything on to `paper`. Letters that begin at one of the points
// in `pictures`, which lie on their baselines, become pictures with `scale` pixels for each unit. In a PDF
// file an unseen letter lies over each.
void DrawOnPaper(QPainter& paper, const QList<QPointF>& pictures, double scale,
                 const std::function<void(QPainter&)>& draw);

// The letters that lie over pictures in PDF files. Each stands for one text, so that readers can be told
// which.
constexpr char16_t FirstBraille = 0x2800;
constexpr int BrailleCount = 256;

// Letters that are drawn at once, in one font.
struct TDrawnText {
    QPointF Start; // on the baseline, in the coordinates of the painter at that moment
    double Width;
    QString Text;
    bool IsReversed; // written from right to left
};

// A device for PDF files that keeps the texts that are drawn on it, in their order there.
class TTextKeeper {
public:
    virtual ~TTextKeeper() = default;

    std::vector<std::vector<TDrawnText>> TextsOfPages; // keeps none without a page
};

// Must be called when `draw` draws texts on `paper`. Adds them to its last page if the device keeps texts.
void KeepTexts(const QPainter& paper, const std::function<void(QPainter&)>& draw);

}
