/*
 * Runs drawing code with a painter of its own, so that calls can be changed on their way to the
 * real one. PassOn sets up a device whose engine repeats paths, pictures and texts on the target
 * and hands texts to a function. DrawOnPaper uses this to turn chosen letters into pictures, while
 * KeepTexts runs the drawing with an engine that only notes the texts. A drawing may therefore run
 * more than once and has to give the same result each time.
 */
#include "platform/graphics/paper_painting.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <span>
#include <utility>

#include <QFontMetricsF>
#include <QImage>
#include <QPaintEngine>
#include <QPainter>
#include <QPainterPath>
#include <QPixmap>

#include "platform/memory.h"

namespace pixolan {

namespace {

// Gives transparent pixels the colour of the visible ones before them, as programs that shrink a picture mix
// these colours in.
void ContinueColors(QImage& picture) {
    // Premultiplied pixels can't keep a colour when they are transparent, so the format has to
    // change first.
    picture.convertTo(QImage::Format_ARGB32);
    const std::span pixels(reinterpret_cast<QRgb*>(picture.bits()), size_t(picture.sizeInBytes()) / 4);
    const auto isSeen = [](QRgb pixel) { return qAlpha(pixel) > 127; };
    const auto first = std::ranges::find_if(pixels, isSeen);
    // Transparent pixels before the first visible one take its colour. A picture without visible
    // pixels gets black.
    QRgb last = first == pixels.end() ? 0 : *first;
    // Pixels with an alpha from 1 to 127 neither give nor take a colour, as they show one of their
    // own. The colour carries over from the end of a row to the next.
    for (QRgb& pixel : pixels)
        if (isSeen(pixel))
            last = pixel;
        else if (qAlpha(pixel) == 0)
            pixel = last & RGB_MASK;
}

// Gets what painters draw, with the given resolution.
class TDrawingDevice final : public QPaintDevice {
public:
    TDrawingDevice(QPaintEngine& engine, int dpi) : fEngine(engine), fDpi(dpi) {}
    QPaintEngine* paintEngine() const override { return &fEngine; }

protected:
    int metric(PaintDeviceMetric which) const override {
        constexpr int Largest = 1 << 20;
        // Qt expects this ratio multiplied by a large factor. The 1 given below for other metrics
        // would be read as a ratio of almost 0.
        if (which == PdmDevicePixelRatioScaled)
            return int(devicePixelRatioFScale());
        return which == PdmWidth || which == PdmHeight        ? Largest
               : which >= PdmDpiX && which <= PdmPhysicalDpiY ? fDpi
                                                              : 1;
    }

private:
    QPaintEngine& fEngine;
    const int fDpi;
};

// Returns null if the texts aren't kept.
TTextKeeper* KeeperOf(const QPainter& paper) {
    auto* keeper = dynamic_cast<TTextKeeper*>(paper.device());
    // Callers may add to the last page, so a keeper without pages counts as none.
    return keeper && !keeper->TextsOfPages.empty() ? keeper : nullptr;
}

// Draws nothing and keeps the texts.
class TTextEngine final : public QPaintEngine {
public:
    explicit TTextEngine(std::vector<TDrawnText>& texts) : QPaintEngine(AllFeatures), fTexts(texts) {}

    bool begin(QPaintDevice*) override { return true; }
    bool end() override { return true; }
    Type type() const override { return User; }
    void updateState(const QPaintEngineState&) override {}
    void drawPath(const QPainterPath&) override {}
    void drawPolygon(const QPointF*, int, PolygonDrawMode) override {}
    void drawPixmap(const QRectF&, const QPixmap&, const QRectF&) override {}
    void drawImage(const QRectF&, const QImage&, const QRectF&, Qt::ImageConversionFlags) override {}
    void drawTextItem(const QPointF& start, const QTextItem& letters) override {
        QString text = letters.text();
        if (text == QChar(QChar::SoftHyphen) && letters.width() == 0)
            return;                        // it is only drawn at the end of a line
        text.remove(QChar::ByteOrderMark); // no letter, but left in some pasted texts
        fTexts.push_back(
            {start, letters.width(), text, bool(letters.renderFlags() & QTextItem::RightToLeft)});
    }

private:
    std::vector<TDrawnText>& fTexts;
};

class TPaperEngine final : public QPaintEngine {
public:
    // By claiming all features, the engine keeps QPainter from emulating some of them, so that
    // calls arrive as they were made.
    TPaperEngine(QPainter& paper, const TDrawLetters& drawLetters)
        : QPaintEngine(AllFeatures), fPaper(paper), fDrawLetters(drawLetters) {}

    bool begin(QPaintDevice*) override { return true; }
    bool end() override { return true; }
    Type type() const override { return User; }
    // Nothing needs to be noted, as Pass reads the whole state from the painter at each call.
    void updateState(const QPaintEngineState&) override {}

    void drawPath(const QPainterPath& path) override {
        Pass([&] { fPaper.drawPath(path); });
    }
    void drawPolygon(const QPointF* points, int count, PolygonDrawMode mode) override {
        Pass([&] {
            if (mode == PolylineMode)
                fPaper.drawPolyline(points, count);
            else
                fPaper.drawPolygon(points, count, mode == WindingMode ? Qt::WindingFill : Qt::OddEvenFill);
        });
    }
    void drawPixmap(const QRectF& place, const QPixmap& picture, const QRectF& source) override {
        Pass([&] { fPaper.drawPixmap(place, picture, source); });
    }
    void drawImage(const QRectF& place, const QImage& picture, const QRectF& source,
                   Qt::ImageConversionFlags flags) override {
        Pass([&] { fPaper.drawImage(place, picture, source, flags); });
    }
    void drawTextItem(const QPointF& start, const QTextItem& letters) override {
        Pass([&] { fDrawLetters(fPaper, start, letters); });
    }

private:
    template <typename Draw>
    void Pass(Draw&& draw) {
        const QPainter& from = *painter();
        fPaper.save();
        // Comes before the clip, which is in the coordinates of the inner painter. It adds to the
        // paper's own transform: on paper scaled by 2, a shift by 10 becomes 20.
        fPaper.setTransform(from.deviceTransform(), true);
        if (from.hasClipping())
            fPaper.setClipPath(from.clipPath(), Qt::IntersectClip);
        fPaper.setRenderHints(from.renderHints());
        // Opacities multiply, so 0.5 on paper of 0.5 gives 0.25.
        fPaper.setOpacity(fPaper.opacity() * from.opacity());
        fPaper.setPen(from.pen());
        fPaper.setBrush(from.brush());
        fPaper.setBrushOrigin(from.brushOrigin());
        draw();
        fPaper.restore();
    }

    QPainter& fPaper;
    // Only a reference, so the function must outlive the engine, as it does in PassOn.
    const TDrawLetters& fDrawLetters;
};

// Draws an unseen Braille letter over a picture, and another one for each other text. `FirstBraille` says
// why.
void HoldPlace(QPainter& paper, QPointF start, const QTextItem& letters) {
    const QChar letter(FirstBraille + uint(qHash(letters.text()) % BrailleCount));
    QFont font;
    font.setPixelSize(std::max(int(letters.ascent() + letters.descent()), 1));
    const double width = std::max(QFontMetricsF(font).horizontalAdvance(letter), 1.0);
    // Stretches the letter to the width of the picture, in percent: 30 over a letter of 12 gives
    // 250. QFont takes no more than 4000.
    font.setStretch(std::clamp(int(std::round(100 * letters.width() / width)), 1, 4000));
    paper.setFont(font);
    paper.setPen(Qt::transparent);
    paper.drawText(start, letter);
}

}

bool TakesOnlyOutlines(const QPainter& painter) {
    const QPaintEngine::Type type = painter.paintEngine()->type();
    return type == QPaintEngine::Pdf || type == QPaintEngine::SVG;
}

void RequireMemoryForPage() {
    RequireMemory(32 << 20); // Qt compresses pages in parts of 10 MB
}

// A shortage of memory arrives as std::bad_alloc, which must not leave a deleter.
void TPaperPainterEnd::operator()(QPainter* painter) const {
    try {
        RequireMemoryForPage();
        if (painter->isActive())
            painter->end();
    } catch (const std::bad_alloc&) {
        return;
    }
    delete painter;
}

void DrawAsPicture(QPainter& painter, const QRectF& area, double scale,
                   const std::function<void(QPainter&)>& draw) {
    constexpr double MostPixels = 32e6;
    // An area of 8000 by 8000 gets a scale of at most 0.707, which makes about 5657 by 5657
    // pixels. The 1.0 avoids a division by zero for empty areas.
    scale = std::min(scale, std::sqrt(MostPixels / std::max(area.width() * area.height(), 1.0)));
    QImage picture((area.size() * scale).toSize().expandedTo({1, 1}), QImage::Format_ARGB32_Premultiplied);
    if (picture.isNull())
        throw std::bad_alloc();
    picture.fill(Qt::transparent);
    {
        // The block ends this painter before ContinueColors changes the pixels.
        QPainter letters(&picture);
        letters.setRenderHints(painter.renderHints());
        letters.setPen(painter.pen());
        // Uses the rounded size of the picture instead of `scale`, so that the area fills it
        // exactly: 10.4 units at scale 2 get 21 pixels, hence a factor of 2.019.
        letters.scale(picture.width() / area.width(), picture.height() / area.height());
        letters.translate(-area.topLeft());
        draw(letters);
    }
    ContinueColors(picture);
    const bool wasLossless = painter.testRenderHint(QPainter::LosslessImageRendering);
    // Without this hint a PDF file may store the picture as JPEG, which blurs fine edges.
    painter.setRenderHint(QPainter::LosslessImageRendering);
    painter.drawImage(area, picture);
    painter.setRenderHint(QPainter::LosslessImageRendering, wasLossless);
}

void PassOn(QPainter& paper, const TDrawLetters& drawLetters, const std::function<void(QPainter&)>& draw) {
    TPaperEngine engine(paper, drawLetters);
    TDrawingDevice device(engine, paper.device()->logicalDpiX());
    // Declared last, so that it ends while its device and engine still exist.
    QPainter painter(&device);
    // Transform, clip and opacity must not be copied as well. Pass adds them to those of the
    // paper, and they would count twice.
    painter.setRenderHints(paper.renderHints());
    painter.setPen(paper.pen());
    draw(painter);
}

void DrawOnPaper(QPainter& paper, const QList<QPointF>& pictures, double scale,
                 const std::function<void(QPainter&)>& draw) {
    const auto drawLetters = [&](QPainter& dest, QPointF start, const QTextItem& letters) {
        // Allows for rounding: for a picture at (100, 50), letters at (100.2, 50.1) match, and
        // those at (100.4, 50.2) don't.
        const bool isPicture = std::ranges::any_of(
            pictures, [&](QPointF picture) { return (picture - start).manhattanLength() < 0.5; });
        if (!isPicture)
            return dest.drawTextItem(start, letters);
        const QRectF box(start.x(), start.y() - letters.ascent(), letters.width(),
                         letters.ascent() + letters.descent());
        DrawAsPicture(dest, box.toAlignedRect(), scale,
                      [&](QPainter& picture) { picture.drawTextItem(start, letters); });
        // Comes after the picture, so that the unseen letter lies on top.
        if (KeeperOf(dest))
            HoldPlace(dest, start, letters);
    };
    PassOn(paper, drawLetters, draw);
}

void KeepTexts(const QPainter& paper, const std::function<void(QPainter&)>& draw) {
    TTextKeeper* keeper = KeeperOf(paper);
    if (!keeper)
        return;
    // The engine adds straight to the last page, so `draw` must not begin a new page.
    TTextEngine engine(keeper->TextsOfPages.back());
    TDrawingDevice device(engine, paper.device()->logicalDpiX());
    QPainter painter(&device);
    draw(painter);
}

}
