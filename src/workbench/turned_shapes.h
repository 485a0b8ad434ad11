#pragma once

#include <map>
#include <optional>

#include <QUuid>

#include "viewer/view_types.h"

namespace pixolan {

class TPXShapeLayer;

// Lets shapes keep their size when they are rotated.
class TTurnedShapes {
public:
    // To be called after every event of the shape, and with pxlSelected if it may have been rotated with its
    // picture.
    void Follow(TPXShapeLayer& shape, TPXLayerEvent event);

private:
    struct TUpright {
        TDPoint Size;
        TDPoint Box; // the box for the current rotation
        bool IsLocked;
    };
    static void Store(TPXShapeLayer& shape, const TUpright& upright);
    static std::optional<TUpright> StoredIn(const TPXShapeLayer& shape);
    static TUpright UprightOf(TPXShapeLayer& shape);
    static void FitBox(TPXShapeLayer& shape, TUpright upright);
    void KeepSize(TPXShapeLayer& shape, TPXLayerEvent event);

    std::map<QUuid, TUpright> fLast; // the last state of shapes without stored data
};

}
