/*
 * Keeps one formatted text in a QTextDocument that is laid out at 96 dots per inch, and moves it
 * in and out as plain text, RTF or TPXTextContent. New content goes through SetContent, and a
 * change of the document drops the sizes that TextSize and InkRect have stored. To paint, LayOut
 * takes these sizes, finds the text's place and leaves the document at the right line width, on
 * which Draw relies. Painting on a bitmap draws on a transparent image first and blends the result
 * into the pixels.
 */
#include "layers/rich_text/rich_text.h"

#include <algorithm>

#include <QAbstractTextDocumentLayout>
#include <QGuiApplication>
#include <QPainter>
#include <QPalette>
#include <QStringDecoder>
#include <QTextBlock>
#include <QTextLayout>

#include "layers/rich_text/decorations.h"
#include "layers/rtf/rtf.h"
#include "platform/graphics/joined_words.h"
#include "platform/graphics/paper_painting.h"
#include "platform/graphics/text_layout.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

constexpr char16_t BeginningOfFrame = 0xFDD0;
constexpr char16_t EndOfFrame = 0xFDD1;
// In twips: half an inch, or 48 pixels of the layout.
constexpr int DefaultTabWidth = 720;

// Only gives the layout its resolution.
class TLayoutDevice final : public QPaintDevice {
public:
    QPaintEngine* paintEngine() const override { return nullptr; }

protected:
    int metric(PaintDeviceMetric which) const override {
        if (which == PdmDevicePixelRatioScaled)
            return int(devicePixelRatioFScale());
        return which >= PdmDpiX && which <= PdmPhysicalDpiY ? 96 : 1;
    }
};

// Returns the pixel's new alpha.
uint8_t BlendOver(TRGB& pixel, int alpha, QRgb premultiplied) {
    // Weights in 255ths of 255ths.
    const int under = alpha * (255 - qAlpha(premultiplied)), total = qAlpha(premultiplied) * 255 + under;
    // The letters' colours are premultiplied, the bitmap's aren't, so the sum is divided by the
    // total weight. Red 64 with alpha 128 over an opaque 200: `under` is 32385 and the total
    // 65025, which gives 64 + 99.6 and rounds to 164. Two alphas of 0 make the total 0, hence the
    // 1.
    const float share = 1.0f / float(std::max(total, 1));
    const auto mix = [&](int over, int old) {
        return uint8_t(std::min(float(over * 255 * 255 + old * under) * share + 0.5f, 255.0f));
    };
    pixel.r = mix(qRed(premultiplied), pixel.r);
    pixel.g = mix(qGreen(premultiplied), pixel.g);
    pixel.b = mix(qBlue(premultiplied), pixel.b);
    return uint8_t((total + 127) / 255);
}

}

bool MayBeHigherThanPages(const QTextDocument& document) {
    constexpr double HighestWithPages = 8e6;
    return document.property(MostHeightProperty).toDouble() > HighestWithPages;
}

void SetLineWidth(QTextDocument& document, double width) {
    const QSizeF page(width, MayBeHigherThanPages(document) ? 0 : -1);
    // Setting a page size starts a new layout even if nothing changes, so an equal one is left
    // alone.
    if (document.pageSize() != page)
        document.setPageSize(page);
}

void DrawFormattedText(QPainter& painter, const QTextDocument& text, const QRectF& area,
                       const std::function<void(QPainter&)>& draw) {
    constexpr double Sharpness = 3; // of pictures, for 96 dots per inch
    std::vector<TPlacedText> texts;
    for (const QTextBlock& block : BlocksAround(text, area))
        if (const QRectF box = text.documentLayout()->blockBoundingRect(block); box.intersects(area))
            texts.push_back({block.layout(), box.topLeft()});
    DrawTexts(painter, texts, Sharpness, draw);
}

QString DecodeTextFile(const QByteArray& bytes) {
    if (const auto marked = QStringDecoder::encodingForData(bytes))
        return QStringDecoder(*marked).decode(bytes);
    return AnsiToText(bytes);
}

QString WithoutStructure(QString text) {
    text.removeIf([](QChar c) {
        return c == BeginningOfFrame || c == EndOfFrame || c == QChar::ObjectReplacementCharacter ||
               c.isNull();
    });
    return text.replace(u'\v', QChar::LineSeparator).replace(u'\f', u'\n');
}

TPXRichText::TPXRichText() {
    // The layout keeps only a pointer to the device, which must therefore outlive the documents.
    // One for all is enough, as it has no state.
    static TLayoutDevice device;
    fDocument->setUndoRedoEnabled(false);
    fDocument->setDefaultFont(ToQFont(TFont()));
    fDocument->setDocumentMargin(0);
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    option.setTabStopDistance(TwipsToLayout(DefaultTabWidth));
    option.setUseDesignMetrics(true);
    fDocument->setDefaultTextOption(option);
    fDocument->documentLayout()->setPaintDevice(&device);
    // The document itself is the context, so the connection ends with it. The lambda holds `this`,
    // which stays right because a copy makes its own document and connections.
    QObject::connect(fDocument.get(), &QTextDocument::contentsChange, fDocument.get(),
                     [this](int position, int, int added) {
                         JoinWords(*fDocument, position, added);
                         ForgetSize();
                     });
    // The font that some letters lacked may be installed now.
    if (const auto* program = qobject_cast<QGuiApplication*>(QCoreApplication::instance()))
        QObject::connect(program, &QGuiApplication::fontDatabaseChanged, fDocument.get(), [this] {
            fDocument->markContentsDirty(0, fDocument->characterCount());
            ForgetSize();
        });
    SetText({});
}

TPXRichText::TPXRichText(const TPXRichText& other) : TPXRichText() {
    fDefaultStyle = other.fDefaultStyle;
    SetContent(ContentOf(other.Document(), 0, other.Length()));
}

// The text

QString TPXRichText::TextBetween(int from, int to) const {
    // A cursor can't be used, as it selects whole cells in a table.
    QString text;
    from = std::max(from, 0);
    to = std::min(to, Length());
    for (QTextBlock block = fDocument->findBlock(from); block.isValid() && block.position() < to;
         block = block.next()) {
        // In a block at 10 with the text "abcde", the range from 12 to 16 skips 2 and takes 4
        // characters: "cde" and the LF that stands for the paragraph's end.
        const int skipped = std::max(from - block.position(), 0);
        text += (block.text() + u'\n').mid(skipped, to - block.position() - skipped);
    }
    return text.replace(QChar::LineSeparator, u'\n');
}

QString TPXRichText::ReadableText() const {
    return ReadableTextOf(ContentOf(*fDocument, 0, Length()));
}

// Links don't count, as addresses become links automatically.
bool TPXRichText::HasFormats() const {
    const auto isPlain = [this](const TPXTextRun& run) {
        TPXCharStyle style = run.Style;
        style.Link = fDefaultStyle.Link;
        return !run.Object && style == fDefaultStyle;
    };
    return !std::ranges::all_of(ContentOf(*fDocument, 0, Length()).Blocks, [&](const TPXTextBlock& block) {
        return block.Rows.empty() && block.Style == TPXParaStyle() &&
               std::ranges::all_of(block.Runs, isPlain);
    });
}

void TPXRichText::SetText(const QString& text, TPXParaAlignment alignment) {
    TPXParaStyle style;
    if (alignment != paLeftJustify) // every text begins like this, even if it is read from the right
        style.Alignment = alignment;
    SetContent({.Blocks = {{.Style = style,
                            .MarkStyle = fDefaultStyle,
                            .Runs = {{fDefaultStyle, WithoutStructure(text), nullptr}}}}});
}

QString TPXRichText::RTFText() const {
    TPXTextContent content = ContentOf(*fDocument, 0, Length());
    content.EndsParagraph = true;
    return QString::fromLatin1(WriteRTF(content));
}

void TPXRichText::SetRTFText(const QString& rtf) {
    const QByteArray bytes = RTFBytes(rtf);
    if (IsRTF(bytes))
        SetContent(ReadRTF(bytes, fDefaultStyle));
    else
        SetText(rtf);
}

void TPXRichText::SetContent(TPXTextContent content) {
    content.EndsParagraph = false; // a document's last paragraph has its mark already
    const bool undoes = fDocument->isUndoRedoEnabled();
    // Replacing the content can't be undone: switching undo off also drops the earlier steps,
    // which belong to the old text.
    fDocument->setUndoRedoEnabled(false);
    fDocument->clear();
    // Reset before the insertion, so that the height of the former text doesn't decide whether the
    // new one gets pages.
    fDocument->setProperty(MostHeightProperty, 0);
    fDocument->setDocumentMargin(0);
    QTextCursor cursor(fDocument.get());
    cursor.setBlockCharFormat(ToFormat(fDefaultStyle));
    InsertContent(cursor, content);
    fDocument->setUndoRedoEnabled(undoes);
}

// Measuring and painting

TSize TPXRichText::TextSize(int wrapWidth) {
    if (fMeasured && fMeasured->WrapWidth == wrapWidth)
        return fMeasured->Size;
    SetLineWidth(*fDocument, wrapWidth > 0 ? wrapWidth : -1);
    const double height = fDocument->size().height();
    // Starts with the ideal width and widens by a pixel until the text is no higher than at the
    // full width. With a wrap width of 200, an ideal width of 150 and a word that drops to a new
    // line up to 151, the result is 152. Without wrapping, the loop doesn't run. The document is
    // left at the last width tried, so callers must set their own.
    int width = RoundCoordinate(std::ceil(fDocument->idealWidth()));
    // A line may need a little more than it fills, above all if its last letter is slanted.
    for (; width < wrapWidth; ++width) {
        SetLineWidth(*fDocument, width);
        if (fDocument->size().height() <= height)
            break;
    }
    fMeasured = {wrapWidth, {width, RoundCoordinate(std::ceil(height))}};
    return fMeasured->Size;
}

QRectF TPXRichText::InkRect(int lineWidth) {
    if (fInk && fInk->LineWidth == lineWidth)
        return fInk->Rect;
    SetLineWidth(*fDocument, lineWidth);
    const QRectF area(0, 0, lineWidth, fDocument->size().height());
    QRectF all = area;
    for (QTextBlock block = fDocument->begin(); block.isValid(); block = block.next()) {
        // Measuring the ink of letters takes as long as their layout. After this many, each line simply gets
        // the most room that it may need.
        constexpr int MostSeen = 50'000;
        // Lines are placed relative to their block, so their boxes and ink are moved by its
        // corner.
        const QPointF corner = fDocument->documentLayout()->blockBoundingRect(block).topLeft();
        for (int i = 0; i < block.layout()->lineCount(); ++i) {
            const QTextLine line = block.layout()->lineAt(i);
            const QRectF box = line.naturalTextRect();
            const double room = box.height() / 2;
            const bool isSeen = block.position() + line.textStart() < MostSeen;
            const QRectF ink = isSeen ? InkOf(line) : box.adjusted(-room, -room, room, room);
            all |= WithInk(area, box.translated(corner), ink.translated(corner));
        }
    }
    fInk = {lineWidth, all};
    return all;
}

void TPXRichText::Draw(QPainter& painter, const QRectF& area) const {
    QAbstractTextDocumentLayout::PaintContext context;
    // The colour for text that names none; the palette's own could be light on a dark desktop.
    context.palette.setColor(QPalette::Text, Qt::black);
    context.clip = area;
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    DrawFormattedText(painter, *fDocument, area, [&](QPainter& dest) {
        fDocument->documentLayout()->draw(&dest, context);
        DrawDecorations(dest, *fDocument, area);
    });
}

TPXRichText::TPlace TPXRichText::LayOut(const TPXTextPlacement& placement) {
    const TRect& rect = placement.Rect;
    // Written as a negation so that a scale that isn't a number is refused, too.
    if (rect.IsEmpty() || !(placement.ScaleX > 0 && placement.ScaleY > 0))
        return {};
    const QSizeF room(rect.Width() / placement.ScaleX, rect.Height() / placement.ScaleY);
    int width = placement.LineWidth > 0 ? placement.LineWidth : std::max(TruncCoordinate(room.width()), 1);
    QPointF origin;
    if (!placement.WordWrap || placement.HAlign != pxhLeft) {
        const int used = std::max(TextSize(placement.WordWrap ? width : 0).Width, 1);
        // Left-aligned text without wrapping gets at least its own width, so that no line breaks.
        // With another alignment, the layout shrinks to the text and moves as a whole: in a room
        // of 150, a text of 100 moves by 25 if HAlign is 1 and by 50 if it is 2. A text wider than
        // the room gets a negative origin.
        width = placement.HAlign == pxhLeft ? std::max(width, used) : used;
        origin.setX((room.width() - used) * int(placement.HAlign) / 2);
    }
    // Needed even after TextSize, which leaves the last width it tried, or does no layout at all
    // if it has a stored answer.
    SetLineWidth(*fDocument, width);
    const QSizeF size(width, fDocument->size().height());
    origin.setY((room.height() - size.height()) * int(placement.VAlign) / 2);
    origin = {std::trunc(origin.x()), std::trunc(origin.y())};
    // Both rectangles are in the text's coordinates, in which the placement begins at minus the
    // origin.
    const QRectF own(-origin, room), area = WithInk(own, {{}, size}, InkRect(width));
    // Rounds up to whole pixels, but the small term keeps a rounding error from costing one: 1.5
    // at scale 2 gives 3, and 10.0000001 at scale 1 stays 10.
    const auto pixels = [](double length, double scale) { return int(std::ceil(length * scale - 1e-6)); };
    return {origin,
            area,
            {rect.Left - pixels(own.left() - area.left(), placement.ScaleX),
             rect.Top - pixels(own.top() - area.top(), placement.ScaleY),
             rect.Right + pixels(area.right() - own.right(), placement.ScaleX),
             rect.Bottom + pixels(area.bottom() - own.bottom(), placement.ScaleY)}};
}

void TPXRichText::Paint(QPainter& painter, const TPXTextPlacement& placement) {
    auto [origin, area, painted] = LayOut(placement);
    if (painted.IsEmpty())
        return;
    painter.save();
    painter.setClipRect(painted.ToQt(), painter.hasClipping() ? Qt::IntersectClip : Qt::ReplaceClip);
    // The origin is unscaled, so it comes after the scale: corner 20, scale 2 and origin 5 let the
    // text begin at 30.
    painter.translate(placement.Rect.Left, placement.Rect.Top);
    painter.scale(placement.ScaleX, placement.ScaleY);
    painter.translate(origin);
    // The area isn't reduced on paper: lines that only touch it are drawn there, too, but wouldn't be
    // searched for coloured emoji.
    if (!TakesOnlyOutlines(painter)) {
        constexpr double Reach = 300; // of accents above their line, for example
        area &= painter.clipBoundingRect().adjusted(-Reach, -Reach, Reach, Reach);
    }
    Draw(painter, area);
    painter.restore();
}

void TPXRichText::Paint(TPXBitmap& bitmap, const TPXTextPlacement& placement) {
    const TRect box = Intersection(LayOut(placement).Painted, Bounds(0, 0, bitmap.Width(), bitmap.Height()));
    if (box.IsEmpty())
        return;
    QImage scratch(box.Width(), box.Height(), QImage::Format_ARGB32_Premultiplied);
    if (scratch.isNull())
        throw std::bad_alloc();
    scratch.fill(0);
    {
        // In a scope of its own, so that painting has ended before the pixels are read.
        QPainter painter(&scratch);
        // The other Paint narrows an existing clip instead of replacing it, so only the part of
        // the text in this box is drawn.
        painter.setClipRect(scratch.rect());
        painter.translate(-box.Left, -box.Top);
        Paint(painter, placement);
    }
    if (bitmap.PixelFormat() != px24RGB)
        bitmap.SetPixelFormat(px24RGB);
    TPXBitmap* alphas = bitmap.HasAlphaChannel() ? bitmap.AlphaChannel() : nullptr;
    for (int y = 0; y < box.Height(); ++y) {
        const auto* letters = reinterpret_cast<const QRgb*>(scratch.constScanLine(y));
        TRGB* pixels = bitmap.Row<TRGB>(box.Top + y) + box.Left;
        uint8_t* alpha = alphas ? alphas->Scanline(box.Top + y) + box.Left : nullptr;
        for (int x = 0; x < box.Width(); ++x)
            if (letters[x] != 0) {
                // Without an alpha channel, the bitmap counts as opaque. Where there is no letter,
                // pixel and alpha stay untouched.
                const uint8_t covered = BlendOver(pixels[x], alpha ? alpha[x] : 255, letters[x]);
                if (alpha)
                    alpha[x] = covered;
            }
    }
    if (alphas)
        alphas->SyncFull();
}

}
