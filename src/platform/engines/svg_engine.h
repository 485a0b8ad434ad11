// Draws SVG documents with all that the language has: gradients, filters, masks, patterns, styles, texts.
//
// A document is read in a separate process, which gets its bytes and nothing else. Embedded pictures are
// drawn, but linked files and addresses are not. Failures raise EPlatformError with the reason.
#pragma once

#include <functional>
#include <memory>

#include <QByteArray>
#include <QImage>
#include <QRectF>

#include "platform/engines/engine.h"

namespace pixolan {

// An open document, for one thread at a time. Several calls for one document cost far less than opening it
// again.
class ISvgDrawing {
public:
    virtual ~ISvgDrawing() = default;

    // Returns the size in pixels, 96 to an inch. Empty when the document has no size and fills any area.
    virtual QSizeF Size() = 0;

    // Draws `part` of the document, which as a whole fills `size` pixels as far as its proportions allow. The
    // result has Format_ARGB32_Premultiplied and transparent paper. If it would take too much memory, it is
    // drawn at half the size, or less, and enlarged.
    //
    // `element` is the id of the only element to be drawn, with its children; when it is empty, all elements
    // are drawn. The element has the same place and look as in the document, with the effects of the groups
    // around it. Its picture may lack empty rows at the top, and tells their number as its `offset`.
    virtual QImage Draw(QSizeF size, const QRect& part, const QString& element = {}) = 0;
    // Returns the area where `Draw` leaves colour, in pixels of `Size`.
    virtual QRectF PaintedArea(const QString& element = {}) = 0;
    // Returns the processor time that the drawing has taken so far, in seconds.
    virtual double ProcessorTime() const = 0;

    // Memory that the caller uses for pictures from this drawing. It counts as memory of the drawing.
    int64_t KeptBytes = 0;
};

// The drawing takes too much time or memory.
class ESvgWithoutEnd : public EPlatformError {
public:
    using EPlatformError::EPlatformError;

    QImage Part;         // what was drawn until then; null when nothing was
    bool IsLate = false; // it has used up its time
};

class ISvgEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"svg", "librsvg2-dev"};

    // Prepares for this many drawings at once, such as those of a folder.
    virtual void Expect(size_t drawings) = 0;

    // The document may be compressed. Raises EEngineMissing where the library isn't installed. Long calls ask
    // `goesOn`, which returns false to end them with an error.
    virtual std::unique_ptr<ISvgDrawing> Open(const QByteArray& document,
                                              const std::function<bool()>& goesOn = {}) = 0;
    // Draws a document without opening it first, which costs less. Large documents get more time and memory,
    // but none counts for more than `countedSize` bytes.
    virtual QImage Draw(const QByteArray& document, QSizeF size, QSize picture,
                        const std::function<bool()>& goesOn = {}, int64_t countedSize = INT64_MAX) = 0;
};

}
