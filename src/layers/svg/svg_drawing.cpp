/*
 * Paints single SVG tags as pixels. DrawSVGTag chooses a way by the type of the tag: shapes and
 * the outlines of letters end in DrawFigure as paths in the coordinates of the painter, while
 * pictures and coloured letters are drawn as images. Where the context has a budget, it is asked
 * before the costly painting, and what it refuses is left out; where it has a covered area, that
 * area is enlarged by what may be touched. PictureOfSVGFigure paints one figure into an image of
 * its own, and CopyPremultiplied turns such premultiplied pixels into a bitmap with straight
 * colours.
 */
#include "layers/svg/svg_drawing.h"

#include <cmath>
#include <utility>

#include <QFontMetricsF>
#include <QPainter>

#include "bitmap/canvas/figure_painting.h"
#include "bitmap/canvas/painting_budget.h"
#include "bitmap/canvas/smooth_painting.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/tasks/thread_pool.h"
#include "layers/svg/svg_fill_rules.h"
#include "layers/svg/svg_values.h"
#include "platform/desktop/gui_application.h"
#include "platform/graphics/paper_painting.h"
#include "platform/graphics/text_layout.h"
#include "processing/resample/resampling.h"

namespace pixolan {

namespace {

// Longer than any usual line. A longer text is drawn in pieces, and only those that are visible.
constexpr qsizetype LettersAtOnce = 1000;

// Moves the points in place and keeps the kinds of the elements, so the control points of curves
// are mapped like their ends. The path is a copy, so the caller's own stays as it is.
QPainterPath Transformed(QPainterPath path, const QTransform& transform) {
    for (int i = 0; i < path.elementCount(); ++i) {
        const TDPoint point = TransformSVGPoint(path.elementAt(i), transform);
        path.setElementPositionAt(i, point.X, point.Y);
    }
    return path;
}

// Returns a rectangle that may be too large, but not too small, as others rely on it to clip or
// clear. A line of width 10 with a miter limit of 4 can reach 10 * 4 / 2 = 20 from the outline;
// one more unit is for smooth edges. The limit counts as at least 2, which leaves room for square
// ends when mitres are short.
QRectF CoveredBy(const QPainterPath& figure, const TSVGShapeStyle& style) {
    const double reach =
        (style.IsOutlined() ? style.StrokeWidth * std::max(style.MiterLimit, 2.0) / 2 : 0) + 1;
    return figure.controlPointRect() + QMarginsF(reach, reach, reach, reach);
}

// Both opacities multiply: 0.5 and 0.5 give a quarter of the full alpha. PaintFadedFigure sets the
// first to 1, so that only the second is left here.
int FillAlphaOf(const TSVGShapeStyle& style) {
    return UnitFloatToByte(style.Opacity * style.FillOpacity);
}

// The filling comes first, as the inner half of the line has to lie on top of it.
void PaintFigure(QPainter& painter, const QPainterPath& figure, const TSVGShapeStyle& style) {
    if (style.IsFilled())
        FillFigure(painter, figure, ToQColor(style.FillColor, FillAlphaOf(style)));
    if (style.IsOutlined())
        StrokeFigure(painter, figure, style.Pen());
}

// Paints the figure as a whole, so that its filling doesn't shine through the outline. Works in strips, as
// new memory is slow, but in few for a figure with many points, as each strip needs all of them.
void PaintFadedFigure(QPainter& painter, const QPainterPath& figure, TSVGShapeStyle style) {
    // Up to 4096 elements give strips of 1048576 pixels, which is 524 rows at a width of 2000. The
    // upper limit keeps the product at 2^30, which still fits into an int.
    const int pixelsOfStrip = std::clamp(figure.elementCount(), 1 << 12, 1 << 22) * 256;
    // The figure is painted on the strip without this opacity, which is applied once when the
    // strip is drawn. The opacities of filling and line stay in the style.
    const double opacity = std::exchange(style.Opacity, 1);
    // Only the visible part is painted. An empty area has to end here, as its width is a divisor
    // below.
    const QRect area = (CoveredBy(figure, style) & QRectF(painter.window())).toAlignedRect();
    if (area.isEmpty())
        return;
    const int rows = std::clamp(pixelsOfStrip / area.width(), 1, area.height());
    QImage strip(area.width(), rows, QImage::Format_ARGB32_Premultiplied);
    painter.save();
    painter.setOpacity(opacity);
    // One strip serves for all rows, so it is cleared each time. The last one may reach below the
    // area, but what is painted there lies outside the window or is empty.
    for (int top = area.top(); top <= area.bottom(); top += rows) {
        strip.fill(Qt::transparent);
        QPainter apart(&strip);
        apart.setRenderHints(painter.renderHints());
        // Moves the left end of the current row of the area to the corner of the strip.
        PaintFigure(apart, figure.translated(-area.left(), -top), style);
        apart.end();
        painter.drawImage(area.left(), top, strip);
    }
    painter.restore();
}

// Figure and style are copies, as the fill rule is set here and a part that the budget refuses is
// removed by taking away its colour. The other part is still painted.
void DrawFigure(QPainter& painter, QPainterPath figure, TSVGShapeStyle style, const TSVGContext& context) {
    figure.setFillRule(style.EvenOdd ? Qt::OddEvenFill : Qt::WindingFill);
    // With only a filling or only a line, nothing can shine through, so the opacity goes straight
    // into the colour and no strip is needed.
    const bool fadesAsOne = style.Opacity < 1 && style.IsFilled() && style.IsOutlined();
    if (TPaintingBudget* const budget = context.Painted) {
        // A figure that fades as a whole is painted opaque first, and then once with its opacity.
        const double opacity = fadesAsOne ? 1 : style.Opacity;
        // At an opacity of 0.5 and a fill opacity of 1, a figure with a line counts as opaque
        // here, but one without a line doesn't.
        const bool isOpaque = UnitFloatToByte(opacity * style.FillOpacity) == 255;
        if (style.IsFilled() && !budget->TakeFill(figure, isOpaque))
            style.FillColor = clNone;
        // The budget gets the pen with the alpha that it will have on its target, which leaves out
        // the opacity of a figure that fades as one.
        QPen pen = style.Pen();
        pen.setColor(ToQColor(style.StrokeColor, UnitFloatToByte(opacity * style.StrokeOpacity)));
        if (style.IsOutlined() && !budget->TakeStroke(figure, pen))
            style.StrokeColor = clNone;
        // The layer is requested last, and only if a part is left to paint. A return here also
        // leaves the covered area unchanged.
        if ((!style.IsFilled() && !style.IsOutlined()) || (fadesAsOne && !budget->TakeLayer(figure)))
            return;
    }
    if (context.Covered)
        *context.Covered |= CoveredBy(figure, style);
    if (fadesAsOne)
        PaintFadedFigure(painter, figure, style);
    else
        PaintFigure(painter, figure, style);
}

// The result tells only whether the tag could be read. A figure that the budget refuses still
// counts as drawn.
bool DrawOutline(QPainter& painter, const TPXSVGTag& tag, const TSVGContext& context) {
    TSVGOutline outline;
    if (!ReadSVGFigure(tag, context, outline))
        return false;
    DrawFigure(painter, FormattedPath(outline.Path.Points, outline.Path.Formats), outline.Style, context);
    return true;
}

// Draws coloured emoji. The painter would create each of them in its full size, even if little of it is
// visible.
void DrawLetterPicture(QPainter& painter, const QGlyphRun& letters, QPointF corner, const QTransform& placed,
                       double opacity, const TSVGContext& context) {
    // This comes first, as even measuring them is slow.
    if (context.Painted && !context.Painted->TakeLetterPictures(letters.glyphIndexes().size()))
        return;
    // The window is mapped back to the coordinates of the letters, so that the picture contains
    // only their visible part.
    const QRectF window = placed.inverted().mapRect(QRectF(painter.window())),
                 area = (letters.boundingRect().translated(corner) & window).toAlignedRect(),
                 place = placed.mapRect(area);
    // The root of the determinant is the mean scale of both directions. If both are reduced to a
    // quarter, it is 0.25, and an area of 400 x 400 needs a picture of only 100 x 100. Enlarged
    // letters get no more pixels than their area has units.
    const double scale = std::min(1.0, std::sqrt(std::abs(placed.determinant())));
    // A size that the limit would change is out of range. This also refuses a size that isn't a
    // number, as that is unequal even to itself.
    if (area.isEmpty() || !place.intersects(painter.window()) ||
        place.width() != LimitSVGCoordinate(place.width()) ||
        place.height() != LimitSVGCoordinate(place.height()))
        return;
    if (context.Painted && !context.Painted->TakeImage(place, (area.size() * scale).toSize()))
        return;
    if (context.Covered)
        *context.Covered |= place + QMarginsF(1, 1, 1, 1);
    painter.save();
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setOpacity(opacity);
    // The transform is combined with that of the painter and doesn't replace it.
    painter.setTransform(placed, true);
    DrawAsPicture(painter, area, scale, [&](QPainter& dest) { dest.drawGlyphRun(corner, letters); });
    painter.restore();
}

// Lays the text out at one fixed size and scales it to the box, so its proportions don't depend on
// the size in the file. If the font is 120 units high and the box 24, the scale is 0.2.
bool DrawText(QPainter& painter, const TPXSVGTag& tag, const TSVGContext& context) {
    TSVGText text;
    if (!ReadSVGTextTag(tag, context, text))
        return false;
    const QFont font = ToQFont(text.Style.Font(SVGLayoutSize), true);
    const QFontMetricsF metrics(font);
    const double scale = text.Box.Source.height() / metrics.height();
    QTransform placed = text.Box.Transform;
    // The last operation acts first on a point: letters are scaled around the start of the
    // baseline, then moved into the box, and then transformed with it.
    placed.translate(text.Box.Source.left(), text.Baseline).scale(scale, scale);
    QPointF corner(0, -metrics.ascent());
    bool wasSeen = false;
    for (qsizetype start = 0; start < text.Text.size();) {
        qsizetype end = std::min(start + LettersAtOnce, text.Text.size());
        // Doesn't cut a surrogate pair: if its halves are at 999 and 1000, the piece ends at 1001
        // instead of 1000.
        end += end < text.Text.size() && text.Text[end].isLowSurrogate();
        const QString piece = text.Text.sliced(start, end - start);
        const QRectF place(corner, QSizeF(metrics.horizontalAdvance(piece), metrics.height()));
        // Letters may reach beyond their advance width and line height, so a piece counts as
        // visible a little before its place is.
        const QMarginsF overhang = QMarginsF() + SVGLayoutSize;
        const bool isSeen = placed.mapRect(place + overhang).intersects(painter.window());
        if (wasSeen && !isSeen)
            break; // a straight line doesn't come back
        wasSeen = isSeen;
        // A hidden piece is only measured, as the next one starts where it ends. Layout and
        // painting are left out.
        if (isSeen) {
            const TTextLayout letters(piece, font);
            // Puts the baseline of each layout on 0, and not its top at the top of the place, so
            // that pieces of different height stand on one line.
            const QPointF top(corner.x(), -letters.Baseline());
            // The points are transformed instead of the painter, because the budget and the
            // covered area need the figure in the painter's coordinates.
            DrawFigure(painter, Transformed(letters.Outline(top), placed),
                       {.Opacity = text.Style.Opacity, .FillColor = text.Style.Color}, context);
            for (const QGlyphRun& pictures : letters.Pictures())
                DrawLetterPicture(painter, pictures, top, placed, text.Style.Opacity, context);
        }
        corner = place.topRight();
        start = end;
    }
    return true;
}

// May change the bitmap: the rows are copied with four bytes per pixel, so the alpha has to be in
// the pixels first.
QImage PremultipliedImage(TPXBitmap& bitmap) {
    if (bitmap.AlphaLocation() != iaRGBA)
        bitmap.SynchronizeRGBA(false, true);
    QImage image(bitmap.Width(), bitmap.Height(), QImage::Format_ARGB32);
    for (int y = 0; y < image.height(); ++y)
        std::memcpy(image.scanLine(y), bitmap.Scanline(y), size_t(image.bytesPerLine()));
    return std::move(image).convertToFormat(QImage::Format_ARGB32_Premultiplied);
}

// Fully transparent pixels become white.
QRgb Straight(QRgb pixel) {
    // With an alpha of 128, a red of 130 would become 259. It is limited to 128 first, which gives
    // 255.
    const int alpha = qAlpha(pixel);
    if (alpha == 255)
        return pixel;
    if (alpha == 0)
        return 0x00FFFFFF;
    // The engine rounds some colours above their alpha, mostly in patterns. They would overflow.
    return qUnpremultiply(qRgba(std::min(qRed(pixel), alpha), std::min(qGreen(pixel), alpha),
                                std::min(qBlue(pixel), alpha), alpha));
}

// Returns true without painting if the picture is empty or outside the window, but false if it
// can't be read, is out of range or is refused by the budget.
bool DrawImage(QPainter& painter, const TPXSVGTag& tag, const TSVGContext& context) {
    TSVGImage image;
    TPXBitmap bitmap;
    if (!ReadSVGImageTag(tag, context, image, &bitmap))
        return false;
    const QRectF place = image.Box.Transform.mapRect(image.Box.Source);
    if (place.width() != LimitSVGCoordinate(place.width()) ||
        place.height() != LimitSVGCoordinate(place.height()))
        return false;
    if (image.Box.Source.isEmpty() || !place.intersects(painter.window()))
        return true;
    // The budget gets the full size of the bitmap, as all of its pixels are read when it is
    // reduced.
    if (context.Painted && !context.Painted->TakeImage(place, {bitmap.Width(), bitmap.Height()}))
        return false;
    // The picture is reduced here, as the painter takes only four pixels into account. This comes before the
    // conversion, as a large picture may have few bits per pixel.
    const QSize own(bitmap.Width(), bitmap.Height()),
        shown = image.Box.Unturned().size().toSize().expandedTo({1, 1}).boundedTo(own);
    // A picture of 4000 x 3000 that is shown at 400 x 300 is reduced to that size. One of 100 x
    // 100 keeps its size there, as it is never enlarged here; the painter does that.
    ResampleBitmapInPlace(bitmap, {shown.width(), shown.height()},
                          bitmap.PixelFormat() == px1g ? rfFastLinear : rfWICFant);
    const QImage picture = PremultipliedImage(bitmap);
    if (context.Covered)
        *context.Covered |= place + QMarginsF(1, 1, 1, 1);
    painter.save();
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.setOpacity(image.Opacity);
    painter.setTransform(image.Box.Transform, true);
    // The picture is stretched to the source box, so its new number of pixels doesn't change its
    // place.
    painter.drawImage(image.Box.Source, picture);
    painter.restore();
    return true;
}

}

bool DrawSVGTag(QPainter& painter, const TPXSVGTag& tag, const TSVGContext& context) {
    try {
        switch (tag.TagType) {
        case pxstImage:
            return DrawImage(painter, tag, context);
        case pxstText:
            return DrawText(painter, tag, context);
        default:
            return IsSVGFigure(tag.TagType) && DrawOutline(painter, tag, context);
        }
    } catch (const ENoGuiApplication&) {
        // This has to come before the general handler, which would turn it into false. It concerns
        // the program and not the content of the tag.
        throw;
    } catch (const std::exception&) {
        return false;
    }
}

bool DrawSVGTag(TPXBitmap& target, const TPXSVGTag& tag, const TSVGContext& context) {
    TSmoothPainting painting(target.PXCanvas());
    painting.UsePixelCorners();
    return DrawSVGTag(*painting, tag, context);
}

// Reads the filling and the line as two filled figures, and paints them in this order on an image
// of the part of the page that they touch.
TSVGPicture PictureOfSVGFigure(const TPXSVGTag& tag, TSVGContext context, const QRectF& page) {
    QRectF covered;
    bool hasLine = false;
    std::vector<std::pair<QPainterPath, TSVGShapeStyle>> figures;
    // A pen would draw fine lines too wide, and wouldn't be stretched with its line.
    for (const auto part : {TSVGContext::Filling, TSVGContext::PaintedOutline}) {
        context.Part = part;
        TSVGOutline figure;
        if (!ReadSVGFigure(tag, context, figure) || !figure.Style.IsFilled())
            continue;
        figures.emplace_back(FormattedPath(figure.Path.Points, figure.Path.Formats), figure.Style);
        covered |= CoveredBy(figures.back().first, figure.Style);
        // The outline is read last, so a line that was found isn't forgotten in another round.
        hasLine = part == TSVGContext::PaintedOutline;
    }
    const QRect area = (covered & page).toAlignedRect();
    QImage image(area.size(), QImage::Format_ARGB32_Premultiplied);
    // The image is null for an empty area, and also if there is no memory for it. This keeps the
    // width from being 0 in the division below.
    if (image.isNull())
        return {};
    image.fill(Qt::transparent);
    // Where lines overlap, the painter adds up how much of a pixel each of them covers. So they are painted
    // with smaller pixels, one strip at a time.
    constexpr int finePixels = 1 << 24;
    // With a line, each pixel is painted as 3 x 3. At a width of 1000, a strip then has at most
    // 16777216 / 9000 = 1864 rows of the result.
    const int finer = hasLine ? 3 : 1;
    const int rows = std::clamp(finePixels / (finer * finer * area.width()), 1, area.height());
    QImage strip(finer * area.width(), finer * rows, QImage::Format_ARGB32_Premultiplied);
    QPainter whole(&image);
    for (int top = 0; top < area.height(); top += rows) {
        strip.fill(Qt::transparent);
        QPainter painter(&strip);
        painter.setRenderHint(QPainter::Antialiasing);
        // Maps the page to the strip: with a factor of 3 and an area that starts at 10, an x of 12
        // becomes 6.
        const QTransform placed(finer, 0, 0, finer, -finer * area.left(), -finer * (area.top() + top));
        for (const auto& [figure, style] : figures)
            DrawFigure(painter, placed.map(figure), style, {});
        painter.end();
        // Reducing the strip takes the mean of the fine pixels. Rows of the last strip that are
        // below the image are cut off.
        whole.drawImage(0, top,
                        strip.scaled(area.width(), rows, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    }
    whole.end();
    return {image, image.rect(), area.topLeft()};
}

// The picture may already be filled when this returns false, so its content then has no meaning
// for the caller.
bool ReadPageOfOnePicture(const TPXSVGTag& tag, const TSVGContext& context, QSize page, QSize pixels,
                          TPXBitmap& picture) {
    TSVGImage image;
    if (tag.BlendMode != pxlNormal || !ReadSVGImageTag(tag, context, image, &picture))
        return false;
    const QTransform& transform = image.Box.Transform;
    // Allows moving and scaling, but no rotation or shearing. The factors have to be positive, as
    // a mirrored picture couldn't be used as it is.
    const bool isUpright =
        transform.type() <= QTransform::TxScale && transform.m11() > 0 && transform.m22() > 0;
    // Alpha inside the pixels counts as transparency without a look at its values; a separate
    // channel is examined.
    const bool isOpaque = image.Opacity == 1 && picture.AlphaLocation() != iaRGBA &&
                          (!picture.HasAlphaChannel() || picture.AlphaChannel()->SyncFull());
    return isUpright && isOpaque && QSize(picture.Width(), picture.Height()) == pixels &&
           transform.mapRect(image.Box.Source).toRect() == QRect({}, page);
}

// The part has to lie within the image, as its rows and columns are read without a check. The
// alpha goes either into the pixels or into a channel of its own beside 24-bit colours.
bool CopyPremultiplied(const QImage& image, const QRect& part, TPXBitmap& bitmap, bool alphaInPixels) {
    const int width = part.width(), height = part.height();
    bitmap.RemoveAlphaChannel();
    if (!bitmap.Allocate(width, height, alphaInPixels ? px32RGB : px24RGB))
        return false;
    if (alphaInPixels)
        bitmap.SetAlphaLocation(iaRGBA);
    TPXBitmap* alpha = alphaInPixels ? nullptr : bitmap.AlphaChannel();
    // Each band writes only to its own rows, so the threads need no lock.
    RunInBandCount(GetImageProcThreadCount(width, height, true), height, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            const QRgb* from =
                reinterpret_cast<const QRgb*>(image.constScanLine(part.top() + y)) + part.left();
            if (!alpha) {
                std::transform(from, from + width, reinterpret_cast<QRgb*>(bitmap.Scanline(y)), Straight);
                continue;
            }
            TRGB* colors = reinterpret_cast<TRGB*>(bitmap.Scanline(y));
            uint8_t* alphas = alpha->Scanline(y);
            for (int x = 0; x < width; ++x) {
                const QRgb pixel = Straight(from[x]);
                // Blue is the lowest byte: 0x80FF2010 gives the colours 0x10, 0x20, 0xFF and the
                // alpha 0x80.
                colors[x] = {uint8_t(pixel), uint8_t(pixel >> 8), uint8_t(pixel >> 16)};
                alphas[x] = uint8_t(pixel >> 24);
            }
        }
    });
    // Comes after all bands, as they write the alpha directly into the rows.
    if (alpha)
        alpha->SyncFull();
    return true;
}

}
