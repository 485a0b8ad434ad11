/*
 * Finds the parts of an SVG document that need a picture, and draws them one by one through the
 * drawing engine. TSearch walks the tree once and collects these parts; the constructor of
 * TSVGPictures marks them and builds the text that the engine will open. Expect then gathers ids,
 * and the first Draw opens the text and checks the expected area before it draws. All drawing
 * shares one allowance of time and one of pixels, and an exception ends the work when either is
 * used up.
 */
#include "layers/svg/svg_pictures.h"

#include <algorithm>
#include <cmath>
#include <span>

#include <QHash>
#include <QScopedValueRollback>

#include "layers/svg/svg_tags.h"
#include "layers/svg/svg_values.h"
#include "platform/engines/svg_engine.h"

namespace pixolan {

namespace {

// If there are more, adjacent ones share a picture.
constexpr int MostPictures = 200;
// Counts visits rather than elements, as the target of several `use` elements may be visited more
// than once.
constexpr int64_t MostSteps = 300'000;

// Such a value names a gradient, pattern, filter or the like elsewhere, where a plain colour or
// `none` doesn't.
bool IsReference(const QString& value) {
    return value.startsWith(u"url(");
}

// Finds the largest parts that must be drawn as one.
class TSearch {
public:
    TSearch(const TSVGDocument& document, const TSVGDefinitions& definitions)
        : fDocument(document), fDefinitions(definitions) {}

    // Returns these parts, and whether each of them blends.
    QHash<const TSVGElement*, bool> Run(const QTransform& shown) {
        Look(fDocument.Root(), {}, shown);
        return std::move(fFound);
    }

private:
    // Returns whether the element or something in it can't be a layer. Raises EPXException if `use` elements
    // multiply the figures excessively.
    bool Look(const TSVGElement& element, TSVGStyle outer, const QTransform& around) {
        // Restores the level on every way out, including the early returns and exceptions.
        const QScopedValueRollback deeper(fLevel, fLevel + 1);
        if (fLevel > DeepestSVGElement || !fSteps.Take(1))
            throw EPXException("Max tag count exceeded");
        fDocument.Work().Take(element.Characters());
        const TPXSVGTagType type = SVGTagTypeOf(element.Name);
        const bool isContainer = type == pxstSVG || type == pxstGroup || type == pxstLink ||
                                 type == pxstSwitch || type == pxstSymbol;
        // The search ends at other elements, and their children aren't visited from here.
        if (!isContainer && type != pxstUse && !IsSVGFigure(type))
            return false;
        // Opacity and blending apply to the outer element as a whole and aren't inherited. `outer`
        // is a copy, so the caller's style keeps both.
        outer.Take(TSVGStyle::Opacity, {});
        outer.Take(TSVGStyle::BlendMode, {});
        const TSVGStyle style = outer.For(element);
        if (style.Hides())
            return false;
        const QTransform placed = Placed(element, around);
        bool holdsOne = type == pxstText && HoldsMoreThanLetters(element, style, placed);
        if (isContainer)
            for (const TSVGElement& child : element.Children)
                holdsOne |= Look(child, style, placed);
        else if (type == pxstUse)
            holdsOne = LooksThrough(element, style, placed);
        // These can't be divided into a picture and layers. A group at half opacity that holds a
        // masked figure becomes one picture, while in a plain group only the figure does and its
        // siblings remain layers. Children come first, so parts inside such a group may already be
        // in fFound when it is added.
        const bool isOne = type == pxstText || type == pxstUse || type == pxstSwitch ||
                           style.WholeOpacity() < 1 || !style[TSVGStyle::BlendMode].isEmpty();
        if (!IsSpecial(element, type, style, placed) && !(holdsOne && isOne))
            return holdsOne;
        // Inside the target of a `use` element nothing is added. The result travels up to the
        // outermost `use` element, which is then marked in its place.
        if (fDepth == 0)
            fFound.insert(&element, !style[TSVGStyle::BlendMode].isEmpty());
        return true;
    }

    static QTransform Placed(const TSVGElement& element, const QTransform& around) {
        try {
            return ApplySVGTransformList(element.Attribute(u"transform"), around);
        } catch (const EPXException&) {
            return around; // such a figure is left out
        }
    }

    // Looks into the target of a `use` element. Parts of it aren't marked, as they are drawn in another
    // place.
    bool LooksThrough(const TSVGElement& use, const TSVGStyle& style, const QTransform& placed) {
        const TSVGElement* target = fDocument.TargetOf(use);
        if (!target || fDepth == DeepestSVGUse)
            return false;
        // A target can inherit its paint from the `use` element, and a gradient may turn a plain
        // figure into a special one. A remembered result is therefore taken only if neither paint
        // is a reference.
        const bool isPlain = !IsReference(style[TSVGStyle::Fill]) && !IsReference(style[TSVGStyle::Stroke]);
        if (const auto known = fUsed.constFind(target); isPlain && known != fUsed.cend())
            return *known;
        // Entered before the search goes deeper, so a target that uses itself finds this entry and
        // the recursion ends. Where the entry isn't consulted, fDepth sets the limit.
        fUsed.insert(target, false);
        ++fDepth;
        const bool holdsOne = Look(*target, style, placed);
        --fDepth;
        fUsed.insert(target, holdsOne);
        return holdsOne;
    }

    bool IsSpecial(const TSVGElement& element, TPXSVGTagType type, const TSVGStyle& style,
                   const QTransform& placed) const {
        // These three count for all types that get here, containers and `use` elements included.
        // The tests after them are for groups and figures only.
        for (const auto property : {TSVGStyle::Filter, TSVGStyle::Mask, TSVGStyle::ClipPath})
            if (IsReference(style[property]))
                return true;
        if (type == pxstGroup)
            return HoldsFacets(element, style);
        if (!IsSVGFigure(type))
            return false;
        // An embedded SVG drawing is special wherever it stands, any other embedded picture only
        // if the transform slants it.
        if (type == pxstImage)
            return element.Href().startsWith(u"data:image/svg") ||
                   (element.Href().startsWith(u"data:") && IsSlanting(placed));
        if (PaintsOutlineFirst(style))
            return true;
        for (const auto paint : {TSVGStyle::Fill, TSVGStyle::Stroke})
            if (IsReference(style[paint]) && !fDefinitions.IsPlainPaint(style[paint]))
                return true;
        // Other figures, such as rectangles, may carry these properties without any effect.
        const bool canHaveMarkers =
            type == pxstPath || type == pxstLine || type == pxstPolyline || type == pxstPolygon;
        for (const auto marker : {TSVGStyle::MarkerStart, TSVGStyle::MarkerMid, TSVGStyle::MarkerEnd})
            if (canHaveMarkers && IsReference(style[marker]))
                return true;
        return false;
    }

    // Whether the group is a surface of facets without soft edges. As layers they would have some, and what
    // lies below would shine through between them.
    static bool HoldsFacets(const TSVGElement& group, const TSVGStyle& style) {
        const auto isFacet = [&](const TSVGElement& part) {
            return (part.Name == u"polygon" || part.Name == u"path") &&
                   style.For(part)[TSVGStyle::Fill] != u"none";
        };
        // It takes two facets, as a single one has no neighbour to leave a gap to. Only direct
        // children are counted.
        return style[TSVGStyle::ShapeRendering] == u"crispEdges" &&
               std::ranges::count_if(group.Children, isFacet) > 1;
    }

    // Whether the filling covers the inner half of the outline. In a layer the outline covers the filling.
    static bool PaintsOutlineFirst(const TSVGStyle& style) {
        const QString& order = style[TSVGStyle::PaintOrder];
        const qsizetype outline = order.indexOf(u"stroke"), filling = order.indexOf(u"fill");
        const QString& color = style[TSVGStyle::Stroke];
        // A name that is missing from the list comes after those given, so `stroke` alone puts the
        // outline first, as does `stroke fill`. With `fill stroke` the positions are 5 and 0, and
        // the result is false. The order matters only if both are painted.
        return outline >= 0 && (filling < 0 || outline < filling) && !color.isEmpty() && color != u"none" &&
               style[TSVGStyle::Fill] != u"none";
    }

    // Whether the text has properties that a text layer can't show.
    static bool HoldsMoreThanLetters(const TSVGElement& text, const TSVGStyle& style,
                                     const QTransform& placed) {
        const QString& lines = style[TSVGStyle::WritingMode];
        if (IsStretching(placed) || lines.startsWith(u"tb") || lines.startsWith(u"vertical") ||
            style[TSVGStyle::LetterOrder].endsWith(u"override"))
            return true;
        // A length of zero, such as a letter spacing of 0, counts as not set.
        const auto isSet = [&](TSVGStyle::TProperty property) {
            const QString& value = style[property];
            return !value.isEmpty() && value != u"none" && value != u"normal" &&
                   ParseSVGLength(value, 1, 1) != 0;
        };
        if (isSet(TSVGStyle::Stroke) || isSet(TSVGStyle::LetterSpacing) || isSet(TSVGStyle::WordSpacing) ||
            isSet(TSVGStyle::TextDecoration) || text.Child(u"textPath") ||
            !text.Attribute(u"rotate").isEmpty())
            return true;
        // A span is judged with the style it inherits, so one property deep inside makes the whole
        // text a picture.
        return std::ranges::any_of(text.Children, [&](const TSVGElement& part) {
            return part.Name == u"tspan" && HoldsMoreThanLetters(part, style.For(part), placed);
        });
    }

    const TSVGDocument& fDocument;
    const TSVGDefinitions& fDefinitions;
    QHash<const TSVGElement*, bool> fFound;
    QHash<const TSVGElement*, bool> fUsed;
    int fDepth = 0; // of `use` elements
    int fLevel = 0;
    TBudget fSteps{MostSteps};
};

// Whether the element may reach beyond the area that the engine reports, which doesn't include pictures,
// filters and markers.
bool ReachesFarther(const TSVGElement& element) {
    // May be true without need, as for `filter:none` in a style. That costs a sketch but does no
    // harm, since Draw only unites its area with the reported one.
    return element.Name == u"use" || element.Name == u"image" ||
           std::ranges::any_of(element.Attributes,
                               [](const auto& attribute) {
                                   const auto names = [&](QStringView name) {
                                       return attribute.first.startsWith(name) ||
                                              (attribute.first == u"style" &&
                                               attribute.second.contains(name));
                                   };
                                   return names(u"filter") || names(u"marker");
                               }) ||
           std::ranges::any_of(element.Children, ReachesFarther);
}

// Leaves exactly one attribute of this name, at the end of the list, and an empty range from Start
// to End.
void SetAttribute(TSVGElement& element, const QString& name, const QString& value) {
    std::erase_if(element.Attributes, [&](const auto& attribute) { return attribute.first == name; });
    element.Attributes.emplace_back(name, value);
    element.Start = element.End;
}

}

QRect InkOf(const QImage& picture) {
    QRect ink;
    for (int y = 0; y < picture.height(); ++y) {
        // The picture must have 32 bits per pixel with alpha, as its rows are read as QRgb.
        const std::span row(reinterpret_cast<const QRgb*>(picture.constScanLine(y)), picture.width());
        const auto isInk = [](QRgb pixel) { return qAlpha(pixel) > 0; };
        const auto first = std::ranges::find_if(row, isInk);
        if (first == row.end())
            continue;
        // Searching from the right, base() gives the position after the last visible pixel. With
        // ink at 3 and 6 the row spans 3 to 7 and is 4 wide. Rows without ink add nothing, so an
        // invisible picture gives an empty rectangle.
        const auto afterLast = std::find_if(row.rbegin(), row.rend(), isInk).base();
        ink |= QRect(int(first - row.begin()), y, int(afterLast - first), 1);
    }
    return ink;
}

TSVGPictures::TSVGPictures(TSVGDocument& document, const TSVGDefinitions& definitions, const QRectF& viewBox,
                           QSizeF page, std::function<bool()> goesOn)
    : fGoesOn([this, goesOn = std::move(goesOn)] {
          CheckTime();
          return !goesOn || goesOn();
      }),
      fPage(page.toSize()) {
    const QSizeF shown =
        FitSVGViewBox(viewBox.size(), page, document.Root().Attribute(u"preserveAspectRatio")).size();
    // The search starts with the scale from view box to page: 2 for a box 100 wide shown at 200.
    // If the two directions differ, texts count as stretched. The view box must have a width and a
    // height, as both are divisors.
    const QHash<const TSVGElement*, bool> found =
        TSearch(document, definitions)
            .Run(QTransform::fromScale(shown.width() / viewBox.width(), shown.height() / viewBox.height()));
    // fSeconds stays 0 here, so a call of Draw would raise at once. Only marked elements may be
    // passed to it.
    if (found.isEmpty() || !IsEngineAvailable<ISvgEngine>())
        return;
    if (found.contains(&document.Root()))
        throw ESVGBeyondLayers("SVG: the drawing is one picture");
    const auto number = [](double value) { return QString::number(value, 'g', 12); };
    // Comes before the text is put together below, so that the engine gets the document as marked.
    document.MarkPictures(found, found.size() > MostPictures);
    // A copy without children, so the changed attributes don't reach the document itself.
    TSVGElement root{document.Root().Name, document.Root().Attributes};
    SetAttribute(root, QStringLiteral("xmlns"), QStringLiteral("http://www.w3.org/2000/svg"));
    SetAttribute(root, QStringLiteral("xmlns:xlink"), QStringLiteral("http://www.w3.org/1999/xlink"));
    // With the size of the page, one pixel of the engine's drawing is one pixel of the page, and
    // the areas it reports need no conversion.
    SetAttribute(root, QStringLiteral("width"), number(fPage.width()));
    SetAttribute(root, QStringLiteral("height"), number(fPage.height()));
    SetAttribute(root, QStringLiteral("viewBox"),
                 QStringList{number(viewBox.x()), number(viewBox.y()), number(viewBox.width()),
                             number(viewBox.height())}
                     .join(u' '));
    QString text = document.StartTag(root);
    for (const TSVGElement& child : document.Root().Children)
        text += document.Content(child);
    fDocument = (text + QLatin1String("</svg>")).toUtf8();
    // A small file opens within 5 s or not at all.
    constexpr double least = 4.2, bytesOfSecond = 1e6;
    // A document of 2,000,000 bytes gets 6.2 s. The clock starts afresh on the next line, so the
    // search above isn't counted.
    fSeconds = least + double(document.CountedSize()) / bytesOfSecond;
    fWork = TWorkClock();
}

// Defined here because the header only declares ISvgDrawing, and unique_ptr needs the complete
// type to delete it.
TSVGPictures::~TSVGPictures() = default;

double TSVGPictures::SecondsLeft() const {
    // Before the drawing is open there is no processor time of the engine to count. The result may
    // be negative.
    return fSeconds - fWork.Seconds(fDrawing ? fDrawing->ProcessorTime() : 0);
}

void TSVGPictures::CheckTime() const {
    if (SecondsLeft() > 0)
        return;
    ESvgWithoutEnd late(QStringLiteral("SVG: the drawing takes too long"));
    late.IsLate = true;
    throw late;
}

bool TSVGPictures::HasTimeForWhole() const {
    constexpr double least = 2.5; // the whole takes longer than the parts that were drawn so far
    return !fDrawing || SecondsLeft() >= least;
}

QRectF TSVGPictures::InkOnSketch(const QString& id, int margin) {
    constexpr int longestSide = 256;
    // A page of 1024 x 512 gives a sketch of 256 x 128 and a factor of 4 back to the page. On a
    // very narrow page the shorter side would round to 0, hence the minimum of 1.
    const QSize size = fPage.scaled(longestSide, longestSide, Qt::KeepAspectRatio).expandedTo({1, 1});
    const QImage sketch = fDrawing->Draw(size, QRect({}, size), id);
    const QRect ink = InkOf(sketch).translated(sketch.offset());
    const double x = double(fPage.width()) / size.width(), y = double(fPage.height()) / size.height();
    return ink.isEmpty()
               ? QRectF()
               : QTransform::fromScale(x, y).mapRect(QRectF(ink.adjusted(-margin, -margin, margin, margin)));
}

void TSVGPictures::Expect(const TSVGElement& element) {
    // CheckArea may draw a sketch for each id, so their number is limited. It runs only once, when
    // the first Draw opens the document, and ids added later would have no effect.
    if (int(fExpected.size()) < MostPictures)
        fExpected.push_back(element.Attribute(u"id").toString());
}

// Raises if the expected pictures are too large. Small sketches show this quickly, while dozens of large
// pictures take seconds to draw.
void TSVGPictures::CheckArea() {
    // If all of them would fit even at full page size, no sketch is needed. On a page of 4096 x
    // 4096 that holds for 13 pictures, with 218 million pixels, but not for 14, with 235 million.
    if (double(fExpected.size()) * fPage.width() * fPage.height() <= MostLayerPixels)
        return;
    double pixels = 0;
    for (const QString& id : fExpected) {
        // The negative margin takes off the rim, which the coarse sketch makes too wide, so the
        // sum tends to be too small rather than too large.
        const QRectF ink = InkOnSketch(id, -1);
        pixels += std::max(ink.width(), 0.0) * std::max(ink.height(), 0.0);
        if (pixels > MostLayerPixels)
            throw ESVGBeyondLayers("SVG: the drawing has too many large layers");
    }
}

TSVGPicture TSVGPictures::Draw(const TSVGElement& element) {
    CheckTime();
    if (!fDrawing) {
        // Opened on first use, so a document whose pictures are never drawn costs no engine time.
        // CheckArea needs the open drawing for its sketches.
        fDrawing = Engine<ISvgEngine>().Open(fDocument, fGoesOn);
        CheckArea();
    }
    const QString id = element.Attribute(u"id").toString();
    QRectF painted = fDrawing->PaintedArea(id);
    if (ReachesFarther(element))
        painted |= InkOnSketch(id, 1);
    if (painted.isEmpty())
        return {};
    constexpr int softEdge = 1;
    // An area from 10.4 to 20.2 is widened to 10 to 21 and then to 9 to 22, and cut off at the
    // page.
    const QRect part =
        painted.toAlignedRect().adjusted(-softEdge, -softEdge, softEdge, softEdge) & QRect({}, fPage);
    if (part.isEmpty())
        return {};
    // Sketches don't show fine patterns. Masks and groups need pictures of their own while they are drawn.
    constexpr int picturesAtOnce = 5;
    // Five times the area must still fit beside the pictures already drawn. A part of 8000 x 6000
    // is refused even as the first one, as 5 x 48 million pixels exceed the limit.
    if (fPixels + picturesAtOnce * double(part.width()) * part.height() > MostLayerPixels)
        throw ESVGBeyondLayers("SVG: the drawing has too many large layers");
    // With markers, the painted area begins at the page's corner. The picture is reduced to its visible
    // pixels, as it would otherwise be rotated and flipped about a wrong middle.
    const QImage picture = fDrawing->Draw(fPage, part, id);
    const QRect ink = InkOf(picture);
    if (ink.isEmpty())
        return {};
    // Only the visible pixels are counted for good, at 4 bytes each, and not the larger part that
    // was asked for.
    fPixels += double(ink.width()) * ink.height();
    fDrawing->KeptBytes = int64_t(4 * fPixels);
    // The place on the page is the sum of three offsets: with the part at 100,50, a picture offset
    // of 5,0 and ink at 3,2 it is 108,52.
    return {picture, ink, part.topLeft() + picture.offset() + ink.topLeft()};
}

}
