// Formatted text without a window: reads and writes RTF, measures and paints.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <QTextDocument>

#include "bitmap/pxxBitmaps.h"
#include "layers/rich_text/text_content.h"

namespace pixolan {

struct TPXTextPlacement {
    TRect Rect; // cuts off lines that don't fit in, but no letters that reach out of their lines
    TPXHAlign HAlign = pxhLeft;
    TPXVAlign VAlign = pxvTop;
    double ScaleX = 1;
    double ScaleY = 1;
    bool WordWrap = true;
    int LineWidth = 0; // unscaled; 0: that of the rectangle
};

// Measuring and painting share one layout, at 96 dots per inch on every screen. An object belongs to the
// thread that made it.
class TPXRichText {
public:
    TPXRichText();
    TPXRichText(const TPXRichText& other);
    TPXRichText& operator=(const TPXRichText&) = delete;

    QTextDocument& Document() const { return *fDocument; }
    int Length() const { return fDocument->characterCount() - 1; }
    // The style of plain text, and of RTF that doesn't name any fonts.
    const TPXCharStyle& DefaultStyle() const { return fDefaultStyle; }
    void SetDefaultStyle(const TPXCharStyle& style) { fDefaultStyle = style; }

    // One character for each position: LF ends paragraphs, lines and cells.
    QString Text() const { return TextBetween(0, Length()); }
    QString TextBetween(int from, int to) const;
    QString ReadableText() const; // see ReadableTextOf
    bool HasFormats() const;      // or pictures, tables and the like, which plain text can't have
    void SetText(const QString& text, TPXParaAlignment alignment = paLeftJustify);
    QString RTFText() const;
    void SetRTFText(const QString& rtf); // any other text is taken as plain text
    void SetContent(TPXTextContent content);

    // Returns the size in pixels, rounded up. A `wrapWidth` of 0 doesn't wrap.
    TSize TextSize(int wrapWidth);
    // Returns the area of the text when its lines are this wide, with the letters that reach out of it.
    QRectF InkRect(int lineWidth);
    // Returns the pixels that the text may take. They may reach beyond the placement.
    TRect PaintedRect(const TPXTextPlacement& placement) { return LayOut(placement).Painted; }
    void Paint(QPainter& painter, const TPXTextPlacement& placement);
    // Paints over what the bitmap shows, and updates its alpha channel.
    void Paint(TPXBitmap& bitmap, const TPXTextPlacement& placement);
    // Draws the part `area` of the text in its current layout.
    void Draw(QPainter& painter, const QRectF& area) const;

private:
    struct TPlace {
        QPointF Origin; // the corner of the text, unscaled and from the corner of the placement
        QRectF Area;    // the part of the text that is seen
        TRect Painted;  // the pixels that it takes
    };
    TPlace LayOut(const TPXTextPlacement& placement);

    // The last results of TextSize and InkRect, valid until the text changes. Each painting needs them, and
    // measuring lays the text out twice.
    struct TMeasured {
        int WrapWidth;
        TSize Size;
    };
    std::optional<TMeasured> fMeasured;
    struct TInk {
        int LineWidth;
        QRectF Rect;
    };
    std::optional<TInk> fInk;
    void ForgetSize() {
        fMeasured.reset();
        fInk.reset();
    }
    std::unique_ptr<QTextDocument> fDocument = std::make_unique<QTextDocument>();
    TPXCharStyle fDefaultStyle;
};

// Calls `draw`, which paints the part `area` of `text`. On paper, coloured emoji become pictures.
void DrawFormattedText(QPainter& painter, const QTextDocument& text, const QRectF& area,
                       const std::function<void(QPainter&)>& draw);

// Decodes a text file by its byte order mark, otherwise as UTF-8, or else as Windows-1252.
QString DecodeTextFile(const QByteArray& bytes);
// Removes characters that a document would read as its own structure.
QString WithoutStructure(QString text);

}
