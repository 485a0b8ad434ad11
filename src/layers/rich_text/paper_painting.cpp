/*
 * Lets code that paints with an ordinary QPainter paint on another one, `paper`, without knowing
 * it. DrawOnPaper opens a painter on a device that has no pixels of its own. The shapes, pictures
 * and texts it draws go through that device's engine, which copies the painter's state to `paper`
 * and repeats the call there. Text that begins at one of the listed points takes a detour through
 * DrawAsPicture.
 */
#include "layers/rich_text/paper_painting.h"

#include <algorithm>

#include <QPaintEngine>
#include <QPainter>
#include <QPainterPath>
#include <QPixmap>

#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

// Claims all features, so that QPainter hands its calls over as they are and emulates nothing.
// updateState can stay empty, as Pass reads the state from the painter for each call.
class TPaperEngine final : public QPaintEngine {
public:
    TPaperEngine(QPainter& paper, const QList<QPointF>& pictures)
        : QPaintEngine(AllFeatures), fPaper(paper), fPictures(pictures) {}

    bool begin(QPaintDevice*) override { return true; }
    bool end() override { return true; }
    Type type() const override { return User; }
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
        constexpr double Sharpness = 3; // of 96 dots per inch
        // `start` lies on the baseline, in the same coordinates as the points. The limit allows
        // for rounding: a point that is off by 0.2 in x and y matches (0.4), one that is off by
        // 0.3 in both doesn't (0.6).
        const bool isPicture = std::ranges::any_of(
            fPictures, [&](QPointF picture) { return (picture - start).manhattanLength() < 0.5; });
        const QRectF box(start.x(), start.y() - letters.ascent(), letters.width(),
                         letters.ascent() + letters.descent());
        Pass([&] {
            if (isPicture)
                DrawAsPicture(fPaper, box.toAlignedRect(), Sharpness,
                              [&](QPainter& dest) { dest.drawTextItem(start, letters); });
            else
                fPaper.drawTextItem(start, letters);
        });
    }

private:
    template <typename Draw>
    void Pass(Draw&& draw) {
        const QPainter& from = *painter();
        fPaper.save();
        // Combines with the transform that the paper has already: if the paper is scaled by 2 and
        // the painter moved by 10, a point at 0 lands at 20. It must come before the clip path,
        // which is in the painter's own coordinates.
        fPaper.setTransform(from.deviceTransform(), true);
        if (from.hasClipping())
            fPaper.setClipPath(from.clipPath(), Qt::IntersectClip);
        fPaper.setRenderHints(from.renderHints());
        fPaper.setOpacity(fPaper.opacity() * from.opacity());
        fPaper.setPen(from.pen());
        fPaper.setBrush(from.brush());
        fPaper.setBrushOrigin(from.brushOrigin());
        draw();
        fPaper.restore();
    }

    QPainter& fPaper;
    const QList<QPointF>& fPictures;
};

class TPaperDevice final : public QPaintDevice {
public:
    TPaperDevice(QPainter& paper, const QList<QPointF>& pictures)
        : fEngine(paper, pictures), fDpi(paper.device()->logicalDpiX()) {}
    QPaintEngine* paintEngine() const override { return &fEngine; }

protected:
    int metric(PaintDeviceMetric which) const override {
        constexpr int Largest = 1 << 20;
        if (which == PdmDevicePixelRatioScaled)
            return int(devicePixelRatioFScale());
        return which == PdmWidth || which == PdmHeight        ? Largest
               : which >= PdmDpiX && which <= PdmPhysicalDpiY ? fDpi
                                                              : 1;
    }

private:
    mutable TPaperEngine fEngine;
    const int fDpi;
};

}

void DrawOnPaper(QPainter& paper, const QList<QPointF>& pictures,
                 const std::function<void(QPainter&)>& draw) {
    TPaperDevice device(paper, pictures);
    QPainter painter(&device);
    // Pass sets this painter's hints on the paper, so without this line the paper's own would give
    // way to the default ones.
    painter.setRenderHints(paper.renderHints());
    draw(painter);
}

}
