// What a text layer asks of whoever holds, measures and paints its formatted text.
#pragma once

#include <functional>
#include <memory>

#include <QString>

#include "bitmap/canvas/drawing_styles.h"

namespace pixolan {

class TPXBitmap;
class TPXCanvas;

// Sizes are unzoomed pixels.
class IPXFormattedText {
public:
    virtual ~IPXFormattedText() = default;

    virtual QString RTFText() const = 0;
    virtual void SetRTFText(const QString& rtf) = 0;
    virtual bool ImportFromWord(const QString& fileName) = 0;
    virtual QString PlainText() const = 0; // lines end in CR LF
    virtual int DefaultCharHeight() const = 0;
    // `wrapWidth` 0: lines end only where the text ends them.
    virtual TSize TextSize(int wrapWidth) = 0;
    // From the top left of `rect`, into a px24RGB bitmap and its alpha channel, which are transparent.
    virtual void PaintTo(TPXBitmap& dest, const TRect& rect, double scaleX, double scaleY, bool wordWrap) = 0;
};

// While there is none, text layers draw their plain text and keep their RTF as it is.
using TPXFormattedTextFactory = std::unique_ptr<IPXFormattedText> (*)();
void SetFormattedTextFactory(TPXFormattedTextFactory factory);
std::unique_ptr<IPXFormattedText> CreateFormattedText(); // null without a factory

struct TPXTextBoxLayout {
    TSize Size; // that text and frame need
    TRect TextRect;
};
// Lays the text out in `box` and draws the frame, but not the text. pxdmMeasureLabel finds the size.
TPXTextBoxLayout DrawTextBox(TPXCanvas& canvas, const TRect& box, IPXFormattedText& text,
                             const TPXTextStyle& style, const TPXFrameStyle& frame,
                             const TPXDrawing& drawing);

}
