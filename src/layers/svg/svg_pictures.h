// What an SVG document holds and no layer can: figures with gradients, patterns or markers, and whatever is
// filtered, masked or cut to a shape. Each is drawn as a picture of its own by the engine for drawings.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include <QDeadlineTimer>
#include <QImage>
#include <QRectF>

#include "layers/svg/svg_document.h"
#include "layers/svg/svg_style.h"

namespace pixolan {

class ISvgDrawing;

// Of all that come from one document: painting them anew takes about a second.
inline constexpr double kMostLayerPixels = 1 << 28;

class TSVGPictures {
public:
    // Marks them in the document. Its view box is drawn in `page` pixels. Without the engine none is marked.
    // Raises ESVGBeyondLayers when the document itself is one. `goesOn` is asked while one is drawn.
    TSVGPictures(TSVGDocument& document, const TSVGDefinitions& definitions, const QRectF& viewBox,
                 QSizeF page, std::function<bool()> goesOn);
    ~TSVGPictures();

    // Comes before the first is drawn, for each that will be.
    void Expect(const TSVGElement& element);

    struct TPicture {
        QImage Image; // in Format_ARGB32; null when nothing of it lies on the page
        QPoint Place;
    };
    // Of a marked element. Raises EPlatformError when it can't be drawn, and when all of them take too long;
    // ESVGBeyondLayers when those that are expected are too large together.
    TPicture Draw(const TSVGElement& element);

private:
    // Roughly, on the page, with a `margin` in pixels of the sketch.
    QRectF InkOnSketch(const QString& id, int margin);
    void CheckArea();

    const std::function<bool()> fGoesOn;
    QByteArray fDocument;
    std::unique_ptr<ISvgDrawing> fDrawing;
    int64_t fMillisecondsLeft = 0; // for all pictures together
    QDeadlineTimer fEnd;           // of them, while one is drawn
    QSize fPage;
    std::vector<QString> fExpected; // the first ones
};

}
