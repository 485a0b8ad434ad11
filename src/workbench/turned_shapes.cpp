// A shape fills its box, and would be squeezed there when it is turned. So the box follows it, and its
// proportions are locked while it stands on a slant. Meanwhile its upright size stays in the layer's user
// data, also in its file.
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

// `degrees` about its middle.
TDPoint ExtentOf(TPXShapeLayer& shape, int degrees) {
    TPXDPointArray outline = shape.Outline().Points;
    RotateDPoints(outline, {}, degrees);
    TPXDPointsList points;
    points.SetPoints(outline);
    const TDRect range = points.GetPointsRange();
    return {range.Width(), range.Height()};
}

// Changes its box until its outline has this extent: the room for its line depends on the box. On a slant, so
// do the proportions, which are those of the figure with its line. `upright` is its extent before the turn.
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

// Of one that stands on a slant with its proportions.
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

// Leaves it on a slant, in the box in which it is as large as it was upright.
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

// Copies come without the data: it was the turn that has locked one on a slant.
TTurnedShapes::TUpright TTurnedShapes::UprightOf(TPXShapeLayer& shape) {
    const int degrees = DrawnDegrees(shape);
    const TDPoint box = BoxOf(shape);
    const bool isSlanted = degrees % 90 != 0, isLocked = shape.AspectRatioLocked();
    if (isSlanted && isLocked)
        return {UprightSizeOf(shape, degrees), box, /*IsLocked=*/false};
    return {isSlanted || degrees % 180 == 0 ? box : TDPoint(box.Y, box.X), box, isLocked};
}

// Gives it the box and the lock that its present angle needs, and notes them.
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
    shape.SetAspectRatioLocked(false); // they are locked as they are in the new box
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
    if (isUpright && !isTurned && !isEdited) { // it came to stand upright with the whole picture
        shape.SetAspectRatioLocked(upright->IsLocked);
        shape.SetUserData({});
        return;
    }
    if (!isTurned && !isEdited && event != pxlResized)
        return;
    // Since then it may have been resized, alone or with the whole picture. Whoever has unlocked its
    // proportions hasn't meant the box that it has got by that.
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
