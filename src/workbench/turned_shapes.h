#pragma once

#include <map>
#include <optional>

#include <QUuid>

#include "viewer/view_types.h"

namespace pixolan {

class TPXShapeLayer;

// Shapes keep their size when they are turned.
class TTurnedShapes {
public:
    // After every event of the shape, and with pxlSelected after it may have been turned with its picture.
    void Follow(TPXShapeLayer& shape, TPXLayerEvent event);

private:
    struct TUpright {
        TDPoint Size;
        TDPoint Box; // that it has got for it
        bool IsLocked;
    };
    static void Store(TPXShapeLayer& shape, const TUpright& upright);
    static std::optional<TUpright> StoredIn(const TPXShapeLayer& shape);
    static TUpright UprightOf(TPXShapeLayer& shape);
    static void FitBox(TPXShapeLayer& shape, TUpright upright);
    void KeepSize(TPXShapeLayer& shape, TPXLayerEvent event);

    std::map<QUuid, TUpright> fLast; // of those that have no such data, as they were seen last
};

}
