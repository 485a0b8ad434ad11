// The pictures on which an SVG document is painted.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include <QImage>
#include <QPainter>

#include "layers/svg/svg_walk.h"
#include "platform/geometry.h"
#include "platform/graphics/colors.h"

namespace pixolan {

// A drawing, and above it a level for each group that fades or blends as a whole. The cost of a group depends
// on the area that is painted in it, not on the size of the drawing.
class TDrawingLevels {
public:
    void Begin(TSize size, TColor background);
    // Puts a finished picture of the same size in the place of the drawing.
    void Replace(QImage picture) { fLevels.back() = std::make_unique<TLevel>(std::move(picture)); }
    bool IsBegun() const { return !fLevels.empty(); }
    QPainter& Painter() { return fLevels.back()->Painter; }
    // The painted area of the current level. Code that paints on the level has to enlarge it.
    QRectF& Covered() { return fLevels.back()->Covered; }
    QSize Size() const { return fLevels.back()->Image.size(); }

    // Returns false if there are too many levels, or they are too large.
    bool BeginGroup(const TSVGGroup& group);
    void EndGroup();
    // Returns the drawing, and ends groups that are still open.
    QImage Take();

private:
    struct TLevel {
        explicit TLevel(QImage image) : Image(std::move(image)), Painter(&Image) {
            Painter.setRenderHint(QPainter::Antialiasing);
        }

        QImage Image;
        QPainter Painter;
        QRectF Covered;
    };

    bool HasRoomForLevel() const;
    // Paints the highest level on the one below.
    void LayDown(const TSVGGroup& look);

    std::vector<std::unique_ptr<TLevel>> fLevels;
    std::vector<TSVGGroup> fGroups; // groups that only clip need no level
    std::vector<QImage> fClear;     // from groups that have ended, as new memory is slow
    int64_t fLaidDown = 0;          // in pixels
};

}
