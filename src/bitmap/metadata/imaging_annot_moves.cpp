// Moves marks together with the page that they lie on. Their format has only upright boxes: on a page that is
// turned by a few degrees they keep their shape, and only their middle is in the right place.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "bitmap/metadata/imaging_annot.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/rectangles.h"

namespace pixolan {

namespace {

// Where a step to the right and a step down on the page lead after the move.
struct TSteps {
    QPointF Right, Down;

    TSteps(const QTransform& way, QPointF from)
        : Right(way.map(from + QPointF(1, 0)) - way.map(from)),
          Down(way.map(from + QPointF(0, 1)) - way.map(from)) {}

    double Width() const { return std::hypot(Right.x(), Right.y()); }
    double Height() const { return std::hypot(Down.x(), Down.y()); }
    bool LieAcross() const { return std::abs(Right.y()) > std::abs(Right.x()); }
    bool AreMirrored() const { return Right.x() * Down.y() < Right.y() * Down.x(); }
};

std::shared_ptr<const TPXBitmap> Turned(const std::shared_ptr<const TPXBitmap>& image, const TSteps& steps) {
    const QPointF right = steps.AreMirrored() ? -steps.Right : steps.Right;
    const long quarters = std::lround(std::atan2(-right.y(), right.x()) / (std::numbers::pi / 2));
    if (!image || (quarters == 0 && !steps.AreMirrored()))
        return image;
    auto turned = std::make_shared<TPXBitmap>(*image);
    if (steps.AreMirrored())
        turned->Flip(fdHorizontal);
    turned->Rotate(90 * double(quarters));
    return turned;
}

// Returns nothing for a mark that is no longer on the page.
std::optional<TPXImagingObject> Moved(TPXImagingObject mark, const QTransform& way, TSize page) {
    TRect& bounds = mark.attrib.lrBounds;
    const QPointF corner(bounds.Left, bounds.Top);
    const QRectF before(corner, QPointF(bounds.Right, bounds.Bottom)), covered = way.mapRect(before);
    if (covered.right() < 0 || covered.bottom() < 0 || covered.left() > page.Width ||
        covered.top() > page.Height)
        return std::nullopt;

    const TSteps steps(way, before.center());
    double width = before.width() * steps.Width(), height = before.height() * steps.Height();
    // Texts stay upright, so that they can be read.
    if (steps.LieAcross() && !mark.IsText())
        std::swap(width, height);
    const QPointF middle = way.map(before.center());
    TDRect box(middle.x() - width / 2, middle.y() - height / 2, middle.x() + width / 2,
               middle.y() + height / 2);
    if (mark.IsLine())
        box = {covered.left(), covered.top(), covered.right(), covered.bottom()};
    if (mark.IsText() && steps.LieAcross()) {
        const TDPoint inside = ShiftInto(box, {0, 0, double(page.Width), double(page.Height)});
        box.Offset(inside.X, inside.Y);
    }
    box.Offset(std::nearbyint(box.Left) - box.Left, std::nearbyint(box.Top) - box.Top);
    bounds = box.ToRect();

    for (TPoint& point : mark.points) {
        const QPointF now = way.map(corner + QPointF(point.X, point.Y));
        point = {RoundCoordinate(now.x() - bounds.Left), RoundCoordinate(now.y() - bounds.Top)};
    }
    const auto grow = [](int32_t& value, double growth) {
        if (value != 0)
            value = RoundCoordinate(std::copysign(std::max(std::abs(value * growth), 1.0), value));
    };
    grow(mark.attrib.uLineSize, std::sqrt(steps.Width() * steps.Height()));
    grow(mark.attrib.lfFont.lfHeight, steps.Height());
    grow(mark.attrib.lfFont.lfWidth, steps.Width());
    mark.image = Turned(mark.image, steps);
    return mark;
}

}

void TPXImagingAnnot::Move(const TPXPath& before, const TPXPath& now) {
    if (before != fPresent) {
        fWritten = before;
        fUnmoved = fObjects;
    }
    fPresent = now;
    fObjects.clear();
    const TPXPath path = PathSince(fWritten, now);
    for (const TPXImagingObject& mark : fUnmoved) {
        std::optional<TPXImagingObject> moved;
        const auto goesOn = [&](const TPXPlace& canvas) {
            moved = Moved(mark, canvas.Way, canvas.Size);
            return moved.has_value();
        };
        if (std::ranges::all_of(path, goesOn))
            fObjects.push_back(std::move(*moved));
    }
}

}
