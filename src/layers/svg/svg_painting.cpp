// A paint device that writes SVG, for content that only a painter can draw.
#include <algorithm>

#include <QFontMetricsF>
#include <QPaintEngine>
#include <QPainter>
#include <QPainterPath>
#include <QPixmap>

#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/geometry.h"
#include "layers/svg/svg_path.h"
#include "layers/svg/svg_writer.h"
#include "platform/graphics/joined_words.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Returns nothing for an identity or a pure shift, so a caller that gets an empty result must add
// the offset to its own coordinates, as drawImage and AddWords do.
QString MatrixAttr(const QTransform& m) {
    if (m.type() <= QTransform::TxTranslate)
        return {};
    return FormatTextDot(" transform=\"matrix(%s %s %s %s %s %s)\"", SvgNumber(m.m11()), SvgNumber(m.m12()),
                         SvgNumber(m.m21()), SvgNumber(m.m22()), SvgNumber(m.dx()), SvgNumber(m.dy()));
}

// Turns painter calls into SVG elements, appended to fElements in drawing order. Claiming
// AllFeatures keeps QPainter from emulating brushes, transforms or opacity by other means.
// updateState can stay empty because the drawing methods ask painter() for pen, brush, clip and
// transform at the moment of each call.
class TSvgPaintEngine final : public QPaintEngine {
public:
    explicit TSvgPaintEngine(const TSvgLook& look) : QPaintEngine(AllFeatures), fLook(look) {}

    // Closes a text still open, then hands the elements over. The uncut string is moved out, so
    // this is meant to be called once, after painting has ended.
    QString Take() {
        EndText();
        return fCut ? SvgCut(fElements, {fCut->left(), fCut->top(), fCut->right(), fCut->bottom()})
                    : std::move(fElements);
    }

    bool begin(QPaintDevice*) override { return true; }
    bool end() override { return true; }
    Type type() const override { return SVG; }
    void updateState(const QPaintEngineState&) override {}

    void drawPath(const QPainterPath& path) override { AddFigure(path, painter()->brush()); }

    void drawPolygon(const QPointF* points, int count, PolygonDrawMode mode) override {
        QPainterPath path(points[0]);
        for (int i = 1; i < count; ++i)
            path.lineTo(points[i]);
        if (mode != PolylineMode)
            path.closeSubpath();
        // An open polyline gets an empty brush, since an SVG path with a fill would be filled as
        // if it were closed.
        AddFigure(path, mode == PolylineMode ? QBrush() : painter()->brush());
    }

    void drawPixmap(const QRectF& place, const QPixmap& picture, const QRectF& source) override {
        drawImage(place, picture.toImage(), source, Qt::AutoColor);
    }

    void drawImage(const QRectF& place, const QImage& image, const QRectF& source,
                   Qt::ImageConversionFlags) override {
        if (!IsSeen(place))
            return;
        // An image element can't stand inside a text element, so the open text ends first.
        EndText();
        TPXBitmap picture;
        picture.Assign(image.copy(source.toRect()));
        const QTransform placed = painter()->deviceTransform();
        const QString turned = MatrixAttr(placed);
        // With a shift by (10, 5), a place at (0, 0) is written at (10, 5) and needs no group.
        // With scaling or rotation the place stays in local coordinates and the group around it
        // carries the matrix.
        const QRectF box = turned.isEmpty() ? placed.mapRect(place) : place;
        const QString element =
            SvgImage(picture, ioPNG, {box.left(), box.top(), box.right(), box.bottom()}, {});
        fElements += turned.isEmpty() ? element : FormatTextDot("<g%s>%s</g>", turned, element);
    }

    void drawTextItem(const QPointF& start, const QTextItem& item) override {
        const QFont font = item.font();
        const QFontMetricsF metrics(font, paintDevice());
        const QString text = item.text();
        const double natural = metrics.horizontalAdvance(text);
        // If letters come from several fonts, the text is drawn in parts, each of which contains the whole
        // text.
        const bool isPart = item.width() < natural - 1;
        // Example: a text 100 wide arrives as parts of 60 and 40. The first part is narrower than
        // 99, so the whole text is written and fPartsEnd is set 60 to the right. The second has
        // the same text and starts there, so it only moves the end on to 100.
        if (isPart && fPartsOf == text && start.y() == fPartsEnd.y() &&
            std::abs(start.x() - fPartsEnd.x()) < 1) {
            fPartsEnd.rx() += item.width();
            return;
        }
        fPartsOf = isPart ? text : QString();
        fPartsEnd = start + QPointF(item.width(), 0);
        // Marks have no width.
        const QRectF box(start.x(), start.y() - item.ascent(), std::max({item.width(), natural, 1.0}),
                         item.ascent() + item.descent());
        if (text.trimmed().isEmpty() || !IsSeen(box))
            return;
        // pointSizeF is negative for a font that was set in pixels. Otherwise a point is 1/72
        // inch, so at 96 dpi 12 points become 16 pixels.
        const double size = font.pointSizeF() > 0 ? font.pointSizeF() * paintDevice()->logicalDpiY() / 72
                                                  : double(font.pixelSize());
        // The surplus width is shared out among the blanks: 130 instead of 100 with 3 blanks gives
        // 10 each. The lower bound of 1 avoids a division by zero in a text without blanks.
        AddWords(text, start, font, (item.width() - natural) / std::max<qsizetype>(text.count(u' '), 1), size,
                 item.renderFlags() & QTextItem::RightToLeft);
    }

private:
    // Has a side effect: content that crosses the clip sets fCut, by which Take later cuts the
    // result. Call it only for content that is written if the answer is true.
    bool IsSeen(const QRectF& box) {
        if (!painter()->hasClipping())
            return true;
        const QTransform& placed = painter()->deviceTransform();
        // Both boxes are compared in device coordinates. Under a rotation mapRect gives the
        // enclosing upright box, so the test can let through something hidden but doesn't drop
        // something visible.
        const QRectF clip = placed.mapRect(painter()->clipBoundingRect()), seen = placed.mapRect(box);
        if (!seen.intersects(clip))
            return false;
        constexpr double rounding = 1;
        if (!clip.adjusted(-rounding, -rounding, rounding, rounding).contains(seen))
            fCut = clip;
        return true;
    }

    // Within a text, some programs join Arabic letters of two words, as blanks between them are left out.
    void BeginText(bool isRightToLeft) {
        const QTransform placed = painter()->deviceTransform();
        // Successive words share one text element as long as the transform stays the same, because
        // the matrix is an attribute of that element.
        if (fIsInText && fTextPlace == placed && !isRightToLeft)
            return;
        EndText();
        fTextPlace = placed;
        fIsInText = true;
        // The exchange empties both fields, so only the first text element carries the id and the
        // title. An id must be unique within a document.
        fElements += FormatTextDot(R"(<text%s%s xml:space="preserve">)",
                                   SvgIdAttr(std::exchange(fLook.Id, {})), MatrixAttr(placed)) +
                     SvgTitle(std::exchange(fLook.Title, {}));
    }

    void EndText() {
        // The exchange makes a second call harmless, so callers needn't know whether a text is
        // open.
        if (std::exchange(fIsInText, false))
            fElements += QLatin1String("</text>");
    }

    // In justified lines, blanks are wider than in the font, by `widerBlank`.
    void AddWords(const QString& text, QPointF start, const QFont& font, double widerBlank, double size,
                  bool isRightToLeft) {
        // Must agree with MatrixAttr: for a mere shift the element has no matrix, so the start is
        // mapped here. Otherwise it stays local, as the matrix would move it a second time.
        if (const QTransform placed = painter()->deviceTransform(); placed.type() <= QTransform::TxTranslate)
            start = placed.map(start);
        // Text with normal blanks stays in one piece. Two blanks in a row give an empty word,
        // which writes nothing but still moves the start on.
        QStringList words = widerBlank > 0.1 ? text.split(u' ') : QStringList(text);
        // The start moves from left to right, and the last word of a right-to-left text is the
        // leftmost.
        if (isRightToLeft)
            std::ranges::reverse(words);
        const QFontMetricsF metrics(font, paintDevice());
        const QColor color = painter()->pen().color();
        // The words are placed by the widths of these fonts.
        QStringList families = font.families() + FontsOfLetters(text, font);
        families.removeDuplicates();
        const QString look = FormatTextDot(
            R"(font-family="%s" font-size="%spx"%s%s fill="%s"%s)", SvgEscape(families.join(u',')),
            SvgNumber(size), font.italic() ? R"( font-style="italic")" : "",
            font.bold() ? R"( font-weight="bold")" : "", color.name(),
            color.alpha() < 255 ? FormatTextDot(R"( fill-opacity="%s")", SvgNumber(color.alphaF()))
                                : QString());
        for (const QString& word : words) {
            // Many programs leave out blanks at either end.
            if (const QString letters = word.trimmed(); !letters.isEmpty()) {
                BeginText(isRightToLeft);
                // Trimmed blanks at the left edge still take up room. In right-to-left text these
                // are the ones after the letters.
                const qsizetype first = word.indexOf(letters);
                const double indent = metrics.horizontalAdvance(
                    isRightToLeft ? word.mid(first + letters.size()) : word.left(first));
                fElements +=
                    FormatTextDot(R"(<tspan x="%s" y="%s" %s>%s</tspan>)", SvgNumber(start.x() + indent),
                                  SvgNumber(start.y()), look, SvgWords(letters, isRightToLeft));
            }
            // Measures the untrimmed word with one blank: 40 for the word, 5 for the blank and 2
            // extra put the next word 47 further on.
            start.rx() += metrics.horizontalAdvance(word + u' ') + widerBlank;
        }
    }

    void AddFigure(const QPainterPath& figure, const QBrush& brush) {
        const QPen pen = painter()->pen();
        const double reach = std::max(pen.widthF(), 1.0) / 2; // a level line has no height of its own
        if (figure.isEmpty() || !IsSeen(figure.boundingRect().adjusted(-reach, -reach, reach, reach)))
            return;
        EndText();
        // The points are mapped to device coordinates here, so the path needs no matrix of its
        // own.
        const TSVGPathData path = PathDataOf(painter()->deviceTransform().map(figure));
        const bool isFilled = brush.style() != Qt::NoBrush, isDrawn = pen.style() != Qt::NoPen;
        // A pen whose width rounds to 0 still draws a line of width 1, while 0 stands for no line.
        // rgb() drops the alpha, so the opacities are passed separately.
        fElements += SvgPath(path.Points, path.Formats,
                             {.LineWidth = isDrawn ? std::max(RoundCoordinate(pen.widthF()), 1) : 0,
                              .LineColor = isDrawn ? FromQRgb(pen.color().rgb()) : clNone,
                              .FillColor = isFilled ? FromQRgb(brush.color().rgb()) : clNone,
                              .FillOpacity = brush.color().alphaF(),
                              .LineOpacity = pen.color().alphaF()});
    }

    TSvgLook fLook;
    QString fElements;
    // In device coordinates. Stays unset as long as no content crosses a clip by more than the
    // rounding tolerance.
    std::optional<QRectF> fCut;
    bool fIsInText = false;
    // Has a meaning only while fIsInText is true.
    QTransform fTextPlace;
    QString fPartsOf;
    QPointF fPartsEnd;
};

// A device without a surface of its own, which lends its engine to QPainter and answers questions
// about size and resolution.
class TSvgDevice final : public QPaintDevice {
public:
    explicit TSvgDevice(const TSvgLook& look) : Engine(look) {}
    QPaintEngine* paintEngine() const override { return &Engine; }

    // Mutable because paintEngine() is const but must return a pointer through which the painter
    // can draw.
    mutable TSvgPaintEngine Engine;

protected:
    int metric(PaintDeviceMetric which) const override {
        constexpr int largest = 1 << 20;
        switch (which) {
        case PdmWidth:
        case PdmHeight:
            return largest;
        case PdmDevicePixelRatioScaled:
            // Qt divides this value by the same scale, so the pixel ratio is 1. The default answer
            // of 1 would give a ratio close to 0.
            return int(devicePixelRatioFScale());
        case PdmDpiX:
        case PdmDpiY:
        case PdmPhysicalDpiX:
        case PdmPhysicalDpiY:
            // CSS has 96 pixels to the inch, so font sizes in points come out as they would in a
            // browser.
            return 96;
        default:
            return 1;
        }
    }
};

}

QString SvgPainting(const std::function<void(QPainter&)>& paint, const TSvgLook& look) {
    TSvgDevice device(look);
    {
        // The inner block ends the painter before the elements are taken and before the device is
        // destroyed.
        QPainter painter(&device);
        paint(painter);
    }
    return device.Engine.Take();
}

}
