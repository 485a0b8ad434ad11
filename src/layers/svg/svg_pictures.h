// The parts of an SVG document that layers can't show: figures with gradients, patterns or markers, and
// everything with a filter, a mask or a clipping path. The engine for drawings draws each of them as a
// picture.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include <QImage>
#include <QRectF>

#include "layers/svg/svg_document.h"
#include "layers/svg/svg_drawing.h"
#include "layers/svg/svg_style.h"
#include "platform/budget.h"

namespace pixolan {

class ISvgDrawing;

// The limit for all layers of a document together. Painting that many pixels takes about a second, and as
// pictures they take 900 MB.
inline constexpr double MostLayerPixels = 225e6;

// Returns the part of the picture that isn't fully transparent.
QRect InkOf(const QImage& picture);

class TSVGPictures {
public:
    // Marks these parts in the document, or none if the engine is missing. Raises ESVGBeyondLayers if the
    // whole document is one of them. `page` is the size of the view box in pixels. `goesOn` is called while a
    // part is drawn.
    TSVGPictures(TSVGDocument& document, const TSVGDefinitions& definitions, const QRectF& viewBox,
                 QSizeF page, std::function<bool()> goesOn);
    ~TSVGPictures();

    // To be called for each part that will be drawn, before the first one is.
    void Expect(const TSVGElement& element);

    // Draws a marked element. Raises EPlatformError if it can't be drawn, or if all of them together take too
    // long, and ESVGBeyondLayers if the expected ones are too large together.
    TSVGPicture Draw(const TSVGElement& element);
    // Whether the document can still be drawn as one picture instead.
    bool HasTimeForWhole() const;

private:
    // Returns the approximate area of an element on the page, measured on a small sketch. `margin` is in
    // pixels of the sketch.
    QRectF InkOnSketch(const QString& id, int margin);
    void CheckArea();
    double SecondsLeft() const;
    void CheckTime() const; // raises ESvgWithoutEnd when no time is left

    const std::function<bool()> fGoesOn;
    QByteArray fDocument;
    std::unique_ptr<ISvgDrawing> fDrawing;
    double fSeconds = 0; // for the whole document
    TWorkClock fWork;
    QSize fPage;
    std::vector<QString> fExpected; // ids of the first ones
    double fPixels = 0;             // of the pictures that have been drawn
};

}
