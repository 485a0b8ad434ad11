// The figures of an SVG document as layers that are in no stack yet.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "bitmap/canvas/painting_budget.h"
#include "layers/pxxLayers.h"
#include "layers/svg/svg_drawing.h"
#include "layers/svg/svg_tags.h"
#include "layers/svg/svg_walk.h"

namespace pixolan {

class TPixolanView;

// Returns null when the tag isn't a figure, can't be read or is too large.
std::unique_ptr<TPXLayer> LayerOfSVGTag(TPixolanView& view, const TPXSVGTag& tag, const TSVGContext& context);

// Collects figures as layers. Groups that layers can't show become pictures: layers fade and blend one by
// one, and can't be clipped.
class TFigureCollector {
public:
    using TFigures = std::vector<std::unique_ptr<TPXLayer>>;

    explicit TFigureCollector(TPixolanView& view);

    // Must be called first. The other methods raise ESVGBeyondLayers when all figures together take too long
    // to be painted.
    void Begin(QSizeF page, int64_t documentBytes);
    void Take(const TPXSVGTag& tag, const TSVGContext& context);
    bool BeginGroup(const TSVGGroup& group);
    void EndGroup();
    void TakePicture(const TSVGPicture& picture, const TSVGPictureLook& look);

    TFigures Release() { return std::move(fFigures); }

private:
    struct TGroup {
        TSVGGroup Look;
        std::ptrdiff_t First;
    };

    void CheckView() const; // raises when a handler of the progress has closed the view
    void Add(const TPXSVGTag& tag, const TSVGContext& context);
    // Layers are painted again at each change of zoom, and small files may ask for any number of large ones.
    void CountLayer(double pixels);
    void CountPicture(double pixels); // for a picture that is made here
    void Join(TFigures& figures);
    // Returns null when nothing of the figure can be seen.
    std::unique_ptr<TPXLayer> SeenThrough(const TSVGGroup& group, std::unique_ptr<TPXLayer> figure);

    void CountPainting(const TSVGOutline& figure);

    TPixolanView& fView;
    const std::weak_ptr<const void> fAlive;
    TFigures fFigures;
    std::vector<TGroup> fGroups;
    QRectF fPage;
    TPaintingBudget fBudget{QRectF()};
    double fPixels = 0;       // of layers
    TBudget fHiddenPixels{0}; // of pictures that are larger than they are shown
    TBudget fPoints{0};       // each dash has some
};

}
