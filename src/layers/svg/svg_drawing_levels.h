// The pictures that an SVG document is painted on.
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

// A drawing, and over it one for each group that fades or blends as one. A group costs what is painted in it,
// however large the drawing.
class TDrawingLevels {
public:
    void Begin(TSize size, TColor background);
    bool IsBegun() const { return !fLevels.empty(); }
    QPainter& Painter() { return fLevels.back()->Painter; }
    // Of the present level. Whoever paints on it enlarges it by what he covers.
    QRectF& Covered() { return fLevels.back()->Covered; }
    QSize Size() const { return fLevels.back()->Image.size(); }

    // False when there are too many or too large ones for that.
    bool BeginGroup(const TSVGGroup& group);
    void EndGroup();
    // The drawing, also when it was left in the middle of a group.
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
    std::vector<TSVGGroup> fGroups; // those that only cut off need no level
    std::vector<QImage> fClear;     // of groups that have ended: fresh memory is slow
    int64_t fLaidDown = 0;          // in pixels
};

}
