// A shape fills its box, and would be squeezed in it when it is rotated. So the box is fitted to the shape,
// whose proportions are locked at slanted angles. Meanwhile its upright size is kept in the layer's user
// data, which files contain, too.
#include "workbench/turned_shapes.h"

#include <cmath>

#include "bitmap/canvas/points_list.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/point_runs.h"
#include "layers/kinds/shape_layer.h"

namespace pixolan {

namespace {

int DrawnDegrees(const TPXShapeLayer& shape) {
    return RoundCoordinate(shape.Rotate());
}

TDPoint BoxOf(const TPXLayer& shape) {
    return {shape.WidthD(), shape.HeightD()};
}

// Returns the extent of the outline after another rotation by `degrees`.
TDPoint ExtentOf(TPXShapeLayer& shape, int degrees) {
    TPXDPointArray outline = shape.Outline().Points;
    RotateDPoints(outline, {}, degrees);
    TPXDPointsList points;
    points.SetPoints(outline);
    const TDRect range = points.GetPointsRange();
    return {range.Width(), range.Height()};
}

// Changes the box until the outline has the extent `wanted`, as the room for the line depends on the box. At
// slanted angles, so do the proportions, which include the line. `upright` is the extent before rotation.
void GiveExtent(TPXShapeLayer& shape, TDPoint wanted, TDPoint upright, TDPoint box) {
    constexpr int rounds = 8;
    const int degrees = DrawnDegrees(shape);
    for (int i = 0; i < rounds; ++i) {
        shape.SetBounds(0, 0, std::max(box.X, 1.0), std::max(box.Y, 1.0));
        if (degrees != 0) {
            const TDPoint now = ExtentOf(shape, -degrees);
            shape.SetOriginalAspectRatio(shape.OriginalAspectRatio() * upright.X * now.Y /
                                         (upright.Y * now.X));
        }
        const TDPoint now = ExtentOf(shape, 0);
        const double room = std::min(wanted.X - now.X, wanted.Y - now.Y); // it is the same on all sides
        box = {box.X + room, box.Y + room};
    }
}

// Returns the upright size of a slanted shape with locked proportions.
TDPoint UprightSizeOf(TPXShapeLayer& shape, int degrees) {
    TPXShapeLayer upright(nullptr);
    upright.Assign(shape);
    upright.SetFlip(fdNone);
    const TDPoint extent = ExtentOf(upright, -degrees);
    upright.SetRotate(0);
    upright.SetAspectRatioLocked(false);
    GiveExtent(upright, extent, extent, extent);
    return {WithoutDust(upright.WidthD()), WithoutDust(upright.HeightD())};
}

// Rotates an upright shape, and gives it the box in which it keeps its size.
void TurnToSlant(TPXShapeLayer& shape, int degrees) {
    const TDPoint box = BoxOf(shape), own = ExtentOf(shape, 0), turned = ExtentOf(shape, degrees);
    shape.SetAspectRatioLocked(true);
    shape.SetRotate(degrees);
    GiveExtent(shape, turned, own, {box.X - own.X + turned.X, box.Y - own.Y + turned.Y});
}

}

void TTurnedShapes::Store(TPXShapeLayer& shape, const TUpright& upright) {
    QByteArray data = "turned";
    for (const double value : {upright.Size.X, upright.Size.Y, upright.Box.X, upright.Box.Y})
        data += ' ' + QByteArray::number(value, 'g', 9);
    shape.SetUserData(data + (upright.IsLocked ? " locked" : " free"));
}

std::optional<TTurnedShapes::TUpright> TTurnedShapes::StoredIn(const TPXShapeLayer& shape) {
    const QList<QByteArray> data = shape.UserData().split(' ');
    if (data.size() != 6 || data[0] != "turned")
        return {};
    const TUpright upright{{data[1].toDouble(), data[2].toDouble()},
                           {data[3].toDouble(), data[4].toDouble()},
                           data[5] == "locked"};
    const bool isSound =
        upright.Size.X >= 1 && upright.Size.Y >= 1 && upright.Box.X >= 1 && upright.Box.Y >= 1;
    return isSound ? std::optional(upright) : std::nullopt;
}

// Copies don't have the stored data. If a slanted one is locked, its rotation has caused that.
TTurnedShapes::TUpright TTurnedShapes::UprightOf(TPXShapeLayer& shape) {
    const int degrees = DrawnDegrees(shape);
    const TDPoint box = BoxOf(shape);
    const bool isSlanted = degrees % 90 != 0, isLocked = shape.AspectRatioLocked();
    if (isSlanted && isLocked)
        return {UprightSizeOf(shape, degrees), box, /*IsLocked=*/false};
    return {isSlanted || degrees % 180 == 0 ? box : TDPoint(box.Y, box.X), box, isLocked};
}

// Gives the shape the box and the locking that it needs at its current angle, and stores them.
void TTurnedShapes::FitBox(TPXShapeLayer& shape, TUpright upright) {
    const int degrees = DrawnDegrees(shape);
    const bool isUpright = degrees % 360 == 0;
    const TDPoint box = BoxOf(shape);
    TPXShapeLayer turned(nullptr);
    turned.Assign(shape);
    turned.SetFlip(fdNone); // a mirrored one has the same box
    turned.SetRotate(0);
    turned.SetAspectRatioLocked(false);
    turned.SetBounds(0, 0, upright.Size.X, upright.Size.Y);
    if (degrees % 90 != 0)
        TurnToSlant(turned, degrees);
    else if (degrees % 180 != 0)
        turned.SetBounds(0, 0, upright.Size.Y, upright.Size.X);
    upright.Box = BoxOf(turned);

    const TDPoint place(shape.PosXD() + (box.X - upright.Box.X) / 2,
                        shape.PosYD() + (box.Y - upright.Box.Y) / 2);
    shape.SetAspectRatioLocked(false); // the proportions are locked again below, for the new box
    shape.SetBounds(isUpright ? WithoutDust(place.X) : place.X, isUpright ? WithoutDust(place.Y) : place.Y,
                    upright.Box.X, upright.Box.Y);
    shape.SetAspectRatioLocked(isUpright ? upright.IsLocked : turned.AspectRatioLocked());
    if (turned.AspectRatioLocked())
        shape.SetOriginalAspectRatio(turned.OriginalAspectRatio());
    if (isUpright)
        shape.SetUserData({});
    else
        Store(shape, upright);
}

void TTurnedShapes::KeepSize(TPXShapeLayer& shape, TPXLayerEvent event) {
    const bool isTurned = event == pxlRotating || event == pxlRotated, isEdited = event == pxlEditedProps;
    const int degrees = DrawnDegrees(shape);
    const bool isUpright = degrees % 360 == 0, isSlanted = degrees % 90 != 0;
    const TDPoint box = BoxOf(shape);
    std::optional<TUpright> upright = StoredIn(shape);
    if (!upright) {
        if (!isTurned || !shape.UserData().isEmpty())
            return;
        const auto last = fLast.find(shape.Guid());
        upright = last != fLast.end() ? last->second : TUpright{box, box, shape.AspectRatioLocked()};
    }
    if (isUpright && !isTurned && !isEdited) { // it has become upright with the whole picture
        shape.SetAspectRatioLocked(upright->IsLocked);
        shape.SetUserData({});
        return;
    }
    if (!isTurned && !isEdited && event != pxlResized)
        return;
    // The shape may have been resized since then, alone or with the whole picture. If only its proportions
    // were unlocked, the resulting box isn't what the user meant.
    if (!isEdited || !isSlanted || shape.AspectRatioLocked()) {
        const double factor = std::sqrt(box.X * box.Y / (upright->Box.X * upright->Box.Y));
        upright->Size = {WithoutDust(upright->Size.X * factor), WithoutDust(upright->Size.Y * factor)};
    }
    FitBox(shape, *upright);
}

void TTurnedShapes::Follow(TPXShapeLayer& shape, TPXLayerEvent event) {
    KeepSize(shape, event);
    if (shape.UserData().isEmpty())
        fLast[shape.Guid()] = UprightOf(shape);
}

}
