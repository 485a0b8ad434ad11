/*
 * Turns the figures of an SVG drawing into layers, in the order in which they are painted.
 * TFigureCollector needs Begin first, for the page and the budgets. Take then makes one or two
 * layers of a figure, or a picture if it has too many points, and appends them to one flat list.
 * Groups are positions in that list: EndGroup takes out what was added since BeginGroup, joins,
 * clips and blends it, and puts it back for the group around it. Drawings that would cost too much
 * end in ESVGBeyondLayers.
 */
#include "viewer/layers/svg_figures.h"

#include <algorithm>
#include <iterator>
#include <numeric>

#include <QPainter>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/model/layer_merge.h"
#include "layers/svg/svg_pictures.h"
#include "layers/svg/svg_values.h"
#include "platform/memory.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Returns null for tags that are no figures and for figures that fail to load, so one bad figure
// doesn't spoil the drawing.
std::unique_ptr<TPXLayer> LayerOfSVGTag(TPixolanView& view, const TPXSVGTag& tag,
                                        const TSVGContext& context) {
    if (!IsSVGFigure(tag.TagType))
        return nullptr;
    try {
        std::unique_ptr<TPXLayer> layer = CreateLayer(LayerKindOfSVGTag(tag, context), &view);
        layer->SetBounds(0, 0, 1, 1);
        // The defaults come before the tag, so that what the tag says replaces them. The blend
        // mode is set last for the same reason.
        if (!view.LayerDefaults().isEmpty())
            layer->SetProperties(view.LayerDefaults());
        layer->LoadFromSVGTag(tag, context);
        layer->SetOperation(tag.BlendMode);
        return layer;
    } catch (const ESVGBeyondLayers&) {
        throw; // such a figure is most of the drawing, which is useless without it
    } catch (const std::exception&) {
        return nullptr;
    }
}

namespace {

// Returns nothing for texts, pictures and tags that can't be read.
std::optional<TSVGOutline> OutlineOf(const TPXSVGTag& tag, TSVGContext context) {
    context.RaisesThinLines = false;
    if (!IsSVGFigure(tag.TagType) || tag.TagType == pxstImage || tag.TagType == pxstText)
        return std::nullopt;
    try {
        TSVGOutline outline;
        return ReadSVGFigure(tag, context, outline) ? std::optional(std::move(outline)) : std::nullopt;
    } catch (const EPXException&) {
        return std::nullopt;
    }
}

// Whether the line begins and ends in the middle of pixels.
bool IsOnPixels(const TSVGPathData& line) {
    constexpr double nearly = 0.1;
    return std::ranges::all_of(line.Points, [](TDPoint p) {
        return std::abs(p.X - std::floor(p.X) - 0.5) < nearly &&
               std::abs(p.Y - std::floor(p.Y) - 0.5) < nearly;
    });
}

// Looks at the last step of each part of the path, which is the one before a move or at the very
// end. It leaves open ends unless it closes the path. A move with nothing after it draws nothing
// and has no ends.
bool HasEnds(const TSVGPathData& path) {
    for (size_t i = 0; i < path.Formats.size(); ++i)
        if ((i + 1 == path.Formats.size() || path.Formats[i + 1].Action == pxpaMoveTo) &&
            !path.Formats[i].ClosePath && path.Formats[i].Action != pxpaMoveTo)
            return true;
    return false;
}

// Whether the outline can't be a layer's border, which is some whole pixels wide, has no gaps, and has plain
// ends and corners.
bool NeedsPaintedOutline(const TSVGOutline& figure, TPXSVGTagType type) {
    constexpr double nearly = 0.1, leastWithEnds = 2,
                     miterLimit = 4; // the ends of a line below `leastWithEnds` can't be seen
    const TSVGShapeStyle& style = figure.Style;
    if (!style.IsOutlined())
        return false;
    // Round shapes and single lines have no corners to join, and neither have rectangles whose
    // path contains curves, as these are rounded.
    const bool hasCorners =
        type != pxstCircle && type != pxstEllipse && type != pxstLine &&
        !(type == pxstRect && std::ranges::any_of(figure.Path.Formats, [](const auto& format) {
              return format.Action == pxpaBezierCurveTo;
          }));
    const bool isPlain = (!hasCorners || figure.IsPolylineOnPixels() ||
                          (style.Corners == Qt::SvgMiterJoin && style.MiterLimit == miterLimit)) &&
                         (style.Caps == Qt::FlatCap || !HasEnds(figure.Path));
    // A width of 2.05 is near enough to a border of 2. Widths of 2.5 and 0.5 are each half a pixel
    // away from the nearest border, 3 and 1, and have to be painted.
    const double border = std::max(std::round(style.StrokeWidth), 1.0);
    return figure.IsStretched || !style.Dashes.isEmpty() || std::abs(style.StrokeWidth - border) > nearly ||
           (style.StrokeWidth >= leastWithEnds && !isPlain) || (type == pxstLine && !IsOnPixels(figure.Path));
}

// Returns a mask for `area` that is white where the group shows something.
std::unique_ptr<TPXImageLayer> MaskOf(const TSVGGroup& group, const QRect& area) {
    QImage image(area.size(), QImage::Format_Grayscale8);
    // A new QImage has undefined content, so the parts outside the clip must be set to black.
    image.fill(Qt::black);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing, !group.IsClipUpright());
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::white);
    // The image begins at the corner of `area`: with a corner at (30, 40), the point (35, 50) is
    // painted at (5, 10).
    painter.drawPolygon(group.Clip.translated(-area.topLeft()));
    painter.end();
    auto values = std::make_unique<TPXBitmap>();
    values->Assign(image);
    auto mask = std::make_unique<TPXImageLayer>(nullptr, std::move(values));
    mask->SetBounds(area.x(), area.y(), 0, 0);
    return mask;
}

// Without an alpha channel each pixel counts as opaque. The sum needs 64 bits: 3000 x 3000 opaque
// pixels already give 2,295,000,000, more than a signed 32-bit number holds.
int64_t SumOfAlpha(const TPlacedBitmap& look) {
    const TPXBitmap* alpha = look.Alpha();
    if (!alpha)
        return int64_t(look->Width()) * look->Height() * 255;
    int64_t sum = 0;
    for (int y = 0; y < alpha->Height(); ++y)
        sum = std::accumulate(alpha->Scanline(y), alpha->Scanline(y) + alpha->Width(), sum);
    return sum;
}

QRectF BoxOf(const TPXLayer& figure) {
    const TRect covered = CoveredRect(figure);
    return QRectF(covered.Left, covered.Top, covered.Width(), covered.Height());
}

double AreaOf(const TPXLayer& figure) {
    const QRectF box = BoxOf(figure);
    return box.width() * box.height();
}

// Compares each box with those before it and stops at the first overlap. The box itself is already
// in the list, hence the `end() - 1`. Boxes that merely share an edge don't overlap.
bool Overlap(const TFigureCollector::TFigures& figures) {
    std::vector<std::pair<QRectF, bool>> earlier;
    return std::ranges::any_of(figures, [&](const auto& figure) {
        const QRectF box = BoxOf(*figure);
        const bool isText = figure->Kind() == pxlkText;
        earlier.emplace_back(box, isText);
        // The boxes of two lines of text may touch, but their letters don't.
        return std::any_of(earlier.begin(), earlier.end() - 1, [&](const auto& other) {
            return !(isText && other.second) && other.first.intersects(box);
        });
    });
}

}

// The view is held by reference, so `fAlive` is what tells whether it still exists.
TFigureCollector::TFigureCollector(TPixolanView& view) : fView(view), fAlive(view.Life()) {}

void TFigureCollector::Begin(QSizeF page, int64_t documentBytes) {
    fPage = QRectF({0, 0}, page);
    fBudget = TPaintingBudget(fPage, documentBytes);
    // A dozen scans of 24 megapixels pass even if they are nearly blank.
    constexpr TDocumentCost hiddenPixels{130e6, 100};
    fHiddenPixels = TBudget(hiddenPixels, documentBytes);
    constexpr TDocumentCost points{5e6, 10}; // 5 million points take 320 MB
    fPoints = TBudget(points, documentBytes);
}

// Runs before any layer is made, so a drawing that is too costly is given up early.
void TFigureCollector::CountPainting(const TSVGOutline& figure) {
    const QPainterPath path = FormattedPath(figure.Path.Points, figure.Path.Formats);
    const TSVGShapeStyle& style = figure.Style;
    if ((style.IsFilled() && !fBudget.TakeFill(path, style.Opacity * style.FillOpacity == 1)) ||
        (style.IsOutlined() && !fBudget.TakeStroke(path, style.Pen())))
        throw ESVGBeyondLayers("SVG: the drawing paints over the whole picture too often");
}

void TFigureCollector::Take(const TPXSVGTag& tag, const TSVGContext& context) {
    CheckView();
    const std::optional<TSVGOutline> outline = OutlineOf(tag, context);
    if (outline)
        CountPainting(*outline);
    if (outline && outline->HasTooManyPoints(tag.TagType)) {
        const TSVGPicture picture = PictureOfSVGFigure(tag, context, fPage);
        // The group adds the opacity and blend mode, which TakePicture isn't told here.
        BeginGroup({outline->Style.Opacity, tag.BlendMode});
        TakePicture(picture, {tag.Title, tag.Link});
        return EndGroup();
    }
    // A filled figure with an opaque outline that a border can show stays one layer. With a
    // StrokeOpacity of 0.5 it is split, and without a filling it can stay whole again.
    const bool isPainted = outline && NeedsPaintedOutline(*outline, tag.TagType);
    if (!outline || !outline->Style.IsOutlined() ||
        (!isPainted && (!outline->Style.IsFilled() || outline->Style.StrokeOpacity == 1)))
        return Add(tag, context);
    // The filling and the outline become separate layers when the filling shines through the outline, as a
    // layer's border would hide it, or when a border can't show the outline.
    TPXSVGTag figure = tag;
    TSVGContext part = context;
    // The group takes over the blend mode and the parts get the normal one, otherwise it would be
    // applied to each part and once more by EndGroup.
    BeginGroup({outline->Style.Opacity, std::exchange(figure.BlendMode, pxlNormal)});
    part.Part = TSVGContext::Filling;
    if (outline->Style.IsFilled())
        Add(figure, part);
    part.Part = isPainted ? TSVGContext::PaintedOutline : TSVGContext::Outline;
    part.RaisesThinLines = !isPainted;
    Add(figure, part);
    EndGroup();
}

bool TFigureCollector::BeginGroup(const TSVGGroup& group) {
    // An index is kept, not an iterator, since the list may move in memory as figures are added.
    fGroups.push_back({group, std::ptrdiff_t(fFigures.size())});
    return true;
}

// Must match an earlier BeginGroup. The changed members go back to the end of the list, where they
// belong to the enclosing group. Opacities thus multiply: a member of 1 in two nested groups of
// 0.5 ends at 0.25.
void TFigureCollector::EndGroup() {
    CheckView();
    const auto [group, first] = std::move(fGroups.back());
    fGroups.pop_back();
    const auto begin = fFigures.begin() + first;
    TFigures members(std::make_move_iterator(begin), std::make_move_iterator(fFigures.end()));
    fFigures.erase(begin, fFigures.end());
    // Members that overlap would show through each other if each got the group's opacity. Joined
    // into one picture, they fade as a whole.
    if (group.IsApart() && Overlap(members))
        Join(members);
    for (std::unique_ptr<TPXLayer>& member : members) {
        // A member that the clip hides completely is dropped here.
        if (!group.Clip.isEmpty() && !(member = SeenThrough(group, std::move(member))))
            continue;
        member->SetOpacity(member->Opacity() * group.Opacity);
        // A normal group leaves the members their own blend modes.
        if (group.BlendMode != pxlNormal)
            member->SetOperation(group.BlendMode);
        fFigures.push_back(std::move(member));
    }
}

void TFigureCollector::TakePicture(const TSVGPicture& picture, const TSVGPictureLook& look) {
    CheckView();
    if (picture.Image.isNull())
        return;
    auto bitmap = std::make_unique<TPXBitmap>();
    if (!CopyPremultiplied(picture.Image, picture.Part, *bitmap, false))
        throw ESVGBeyondLayers("SVG: the pictures in the drawing are too large");
    auto layer = std::make_unique<TPXImageLayer>(&fView, std::move(bitmap));
    layer->SetBounds(picture.Place.x(), picture.Place.y(), 0, 0);
    layer->SetOperation(look.BlendMode);
    layer->SetName(look.Title);
    layer->SetURL(look.Link);
    CountLayer(AreaOf(*layer));
    fFigures.push_back(std::move(layer));
}

void TFigureCollector::CheckView() const {
    // The layers are made for `fView`, which may not be used once the view is destroyed.
    if (fAlive.expired())
        throw EControlDestroyed();
}

void TFigureCollector::Add(const TPXSVGTag& tag, const TSVGContext& context) {
    auto figure = LayerOfSVGTag(fView, tag, context);
    // Nobody would find a figure this far away, and a merged picture would be nearly empty.
    const double far = 10.0 * PXGlobalSettings().SVGParams().MaxLayerSize;
    // With a MaxLayerSize of 1000, figures up to 10,000 pixels outside the page are kept.
    if (!figure || !BoxOf(*figure).intersects(fPage.adjusted(-far, -far, far, far)))
        return;
    // A picture that is shown much smaller than it is also takes time and memory.
    constexpr double ofReducing = 0.25; // compared with painting a pixel
    const TPXBitmap* picture = figure->Kind() == pxlkImage ? figure->Bitmap() : nullptr;
    const double pixels = picture ? double(picture->Width()) * picture->Height() : 0;
    // A picture of 4000 x 3000 pixels shown at 100 x 100 counts as 3 million pixels, not as
    // 10,000.
    CountLayer(std::max(AreaOf(*figure), pixels * ofReducing));
    const bool isEmbedded = picture && tag.Content.contains(u"data:"); // the bytes of others are elsewhere
    // Counts pixels of 24 bits, as elsewhere: a fax takes little room.
    const double hidden = isEmbedded ? std::max(pixels - AreaOf(*figure), 0.0) * picture->BitCount() / 24 : 0;
    // Just the pixels beyond the shown area count. For that same picture they are 11.99 million at
    // 24 bits, but about half a million at 1 bit.
    if (!fHiddenPixels.Take(int64_t(hidden)))
        throw ESVGBeyondLayers("SVG: the pictures in the drawing are too large");
    const auto* const line = dynamic_cast<const TPXPolylineLayer*>(figure.get());
    if (line && !fPoints.Take(line->PointCount()))
        throw ESVGBeyondLayers("SVG: the drawing has too many dashes");
    fFigures.push_back(std::move(figure));
}

// The sum runs over the whole drawing. Nothing is given back when layers are joined or cut, as the
// work has been done.
void TFigureCollector::CountLayer(double pixels) {
    fPixels += pixels;
    if (fPixels > MostLayerPixels)
        throw ESVGBeyondLayers("SVG: the drawing has too many large layers");
}

void TFigureCollector::CountPicture(double pixels) {
    constexpr double least = 50'000; // smaller pictures take as long
    constexpr int weight = 4, bytesOfPixel = 8;
    // A picture of 100 x 100 pixels costs 4 x 50,000 = 200,000, one of a million pixels costs 4
    // million. The latter also needs 8 MB of free memory.
    CountLayer(weight * std::max(pixels, least));
    if (!IsMemoryAvailable(int64_t(pixels * bytesOfPixel)))
        throw ESVGBeyondLayers("SVG: the pictures in the drawing are too large");
}

void TFigureCollector::Join(TFigures& figures) {
    // Figures outside the page go first, as they would make the merged picture larger without
    // being seen. If none are left, the group vanishes.
    std::erase_if(figures, [&](const auto& figure) { return !BoxOf(*figure).intersects(fPage); });
    if (figures.empty())
        return;
    CountPicture(std::accumulate(figures.begin(), figures.end(), 0.0,
                                 [](double sum, const auto& figure) { return sum + AreaOf(*figure); }));
    // Gives the text that all figures share, or an empty one if they differ. It reads the figures,
    // so it has to be called before they are cleared.
    const auto common = [&](const QString& (TPXLayer::*text)() const) {
        const QString& first = (*figures.front().*text)();
        const bool haveAll =
            std::ranges::all_of(figures, [&](const auto& figure) { return (*figure.*text)() == first; });
        return haveAll ? first : QString();
    };
    std::unique_ptr<TPXImageLayer> whole;
    try {
        whole = MergedLayer(&fView, PairWithMasks(figures), false, {});
    } catch (const EPXException& error) {
        throw ESVGBeyondLayers(error.Text()); // they lie too far apart for one picture
    }
    whole->SetName(common(&TPXLayer::Name));
    whole->SetURL(common(&TPXLayer::URL));
    figures.clear();
    figures.push_back(std::move(whole));
}

// Returns null if nothing of the figure is seen, the figure itself if nothing is cut off, and a
// picture of the rest otherwise. The tests on boxes come first, as they need no painting.
std::unique_ptr<TPXLayer> TFigureCollector::SeenThrough(const TSVGGroup& group,
                                                        std::unique_ptr<TPXLayer> figure) {
    const QRectF box = BoxOf(*figure), opening = group.Clip.boundingRect();
    const bool isUpright = group.IsClipUpright();
    // An upright opening is rounded to whole pixels. Any other is widened to all pixels it
    // touches, so 10.3 to 20.6 becomes 10 to 21, and the mask then shades the edge.
    const QRect seen = isUpright ? box.toRect() & opening.toRect() : (box & opening).toAlignedRect();
    if (seen.isEmpty())
        return nullptr;
    if (isUpright && seen == box.toRect())
        return figure;
    CountPicture(AreaOf(*figure));
    // Only the pixels show whether anything is cut off, as a text has room around its letters.
    TPlacedBitmap cut = LookOf(*figure, nullptr, {1, 1}, {});
    const int64_t all = SumOfAlpha(cut);
    const auto mask = isUpright ? nullptr : MaskOf(group, seen);
    if (mask)
        cut = LookOf(*figure, mask.get(), {1, 1}, {});
    const TRect whole = cut.Rect();
    // QRect's right() and bottom() name the last pixel inside. If `seen` starts at 30 and is 10
    // wide, and `whole` starts at 25, columns 5 to 14 are kept.
    cut.Change().Crop(seen.x() - whole.Left, seen.y() - whole.Top, seen.right() - whole.Left,
                      seen.bottom() - whole.Top);
    const int64_t left = SumOfAlpha(cut);
    if (left == 0)
        return nullptr;
    // No pixel has lost anything, so the figure can stay what it is, such as a text, and needn't
    // become a picture.
    if (left == all)
        return figure;
    auto picture = std::make_unique<TPXImageLayer>(&fView, cut.Release());
    picture->SetBounds(seen.x(), seen.y(), 0, 0);
    // The picture takes the place of the figure, so it needs the figure's own opacity and blend
    // mode. EndGroup applies those of the group afterwards.
    picture->SetOpacity(figure->Opacity());
    picture->SetOperation(figure->Operation());
    picture->SetName(figure->Name());
    picture->SetURL(figure->URL());
    return picture;
}

}
