// Draws SVG documents with all that the language has: gradients, filters, masks, patterns, styles, texts.
//
// A document is read in a process of its own, which gets its bytes and nothing else: pictures inside of it
// are drawn, files and addresses that it links to are not. What can't be read raises EPlatformError with the
// reason.
#pragma once

#include <functional>
#include <memory>

#include <QByteArray>
#include <QImage>
#include <QRectF>

#include "platform/engines/engine.h"

namespace pixolan {

// For one thread at a time. Several questions about one document cost far less than opening it again.
class ISvgDrawing {
public:
    virtual ~ISvgDrawing() = default;

    // In pixels, 96 an inch. Empty when the document has none and fills whatever it is given.
    virtual QSizeF Size() = 0;

    // `part` of the drawing, in Format_ARGB32_Premultiplied, when the whole fills `size` pixels, as far as
    // its proportions allow. The paper is transparent. `element` is the id of the only element to be drawn,
    // with what it holds: it lies and looks as in the document, also by the groups around it. Empty: all of
    // them.
    virtual QImage Draw(QSizeF size, const QRect& part, const QString& element = {}) = 0;
    // Where that leaves colour, in pixels of `Size`.
    virtual QRectF PaintedArea(const QString& element = {}) = 0;
};

// It takes too much time or memory.
class ESvgWithoutEnd : public EPlatformError {
public:
    using EPlatformError::EPlatformError;

    QImage Part;         // what was drawn until then; null when nothing was
    bool IsLate = false; // whoever draws it in another way would need as long again
};

class ISvgEngine : public IEngine {
public:
    static constexpr TEngineName cName{"svg", "librsvg2-dev"};

    // Gets ready for so many at once, such as those of a folder.
    virtual void Expect(size_t drawings) = 0;

    // Also a compressed document. Raises EEngineMissing where the library isn't installed. `goesOn` is asked
    // while a call takes long; false ends it with an error.
    virtual std::unique_ptr<ISvgDrawing> Open(const QByteArray& document,
                                              const std::function<bool()>& goesOn = {}) = 0;
    // The document itself as a picture, which costs less than to open it first.
    virtual QImage Draw(const QByteArray& document, QSizeF size, QSize picture,
                        const std::function<bool()>& goesOn = {}) = 0;
};

}
