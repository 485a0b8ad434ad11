// Formatted text without a window: a document, its RTF, its size and its picture.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include <QTextDocument>

#include "bitmap/pxxBitmaps.h"
#include "layers/rich_text/text_content.h"

namespace pixolan {

struct TPXTextPlacement {
    TRect Rect; // nothing is painted outside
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
    // Of plain text, and of RTF that names no fonts.
    const TPXCharStyle& DefaultStyle() const { return fDefaultStyle; }
    void SetDefaultStyle(const TPXCharStyle& style) { fDefaultStyle = style; }

    // One character for each position: LF ends paragraphs, lines and cells.
    QString Text() const { return TextBetween(0, Length()); }
    QString TextBetween(int from, int to) const;
    QString ReadableText() const; // see ReadableTextOf
    bool HasFormats() const;      // or pictures, tables and the like, which plain text can't have
    void SetText(const QString& text, TPXParaAlignment alignment = paLeftJustify);
    QString RTFText() const;
    void SetRTFText(const QString& rtf); // what is no RTF is plain text
    void SetContent(TPXTextContent content);

    // Pixels, rounded up. A `wrapWidth` of 0 wraps nothing.
    TSize TextSize(int wrapWidth);
    void Paint(QPainter& painter, const TPXTextPlacement& placement);
    // Over what the bitmap shows, its alpha channel too.
    void Paint(TPXBitmap& bitmap, const TPXTextPlacement& placement);
    // The part `area` of the text as it is laid out.
    void Draw(QPainter& painter, const QRectF& area) const;

private:
    // The last answer of TextSize until the text changes. To find it the text is laid out twice, and each
    // painting asks.
    struct TMeasured {
        int WrapWidth;
        TSize Size;
    };
    std::optional<TMeasured> fMeasured;
    std::unique_ptr<QTextDocument> fDocument = std::make_unique<QTextDocument>();
    TPXCharStyle fDefaultStyle;
};

// `draw` paints the part `area` of `text`. Letters that paper doesn't take become pictures there.
void DrawFormattedText(QPainter& painter, const QTextDocument& text, const QRectF& area,
                       const std::function<void(QPainter&)>& draw);

// Of a text file: by its byte order mark, else UTF-8, else Windows-1252.
QString DecodeTextFile(const QByteArray& bytes);
// Text as it goes into a document: without the characters that a document reads as its own structure.
QString WithoutStructure(QString text);

}
