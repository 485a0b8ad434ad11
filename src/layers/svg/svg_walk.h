// Walks through an SVG document. Figures get the style, transform and link of their containers.
#pragma once

#include <functional>

#include <QPolygonF>

#include "layers/svg/svg_document.h"
#include "layers/svg/svg_tags.h"

namespace pixolan {

// A container that is translucent, blends, or clips its content.
struct TSVGGroup {
    double Opacity = 1;
    TPXRenderOperation BlendMode = pxlNormal;
    QPolygonF Clip = {}; // the visible rectangle, maybe rotated; empty if nothing is clipped

    // Whether the group has to be drawn into a picture of its own.
    bool IsApart() const { return Opacity < 1 || BlendMode != pxlNormal; }
    bool IsClipUpright() const;
};

// The properties of a part that is shown as a picture.
struct TSVGPictureLook {
    QString Title, Link;
    TPXRenderOperation BlendMode = pxlNormal;
};

struct TSVGWalk {
    const TSVGDocument& Document;
    const TSVGContext& Context;
    QTransform Origin; // applied after all transforms of the document
    // Whether to follow each `use`, and to split texts into their spans.
    bool ConvertTags;
    // Whether style sheets and gradients are definitions instead of tags.
    bool ProcessDefines;
    // Called before each tag. An exception ends the walk.
    std::function<void()> CountTag;
    // Gets each tag. `viewport` is what percentages in the tag refer to. Without this function, tags are only
    // counted.
    std::function<void(const TPXSVGTag&, QSizeF viewport)> TakeTag = {};
    // Called before each element; false ends the walk.
    std::function<bool(int percent)> TellProgress;
    // Called before and after the tags of a group, to show them as one. If BeginGroup is empty or returns
    // false, each tag fades and blends by itself.
    std::function<bool(const TSVGGroup&)> BeginGroup = {};
    std::function<void()> EndGroup = {};
    // Gets the marked groups of the document. If this returns false, their tags are handled like all others.
    std::function<bool(const TSVGElement&, const TSVGPictureLook&)> TakePicture = {};
};

// Raises EPXException if `use` elements multiply the figures excessively.
void WalkSVGDocument(const TSVGWalk& walk);

struct TSVGSpan {
    QString Content; // a text element of its own
    TSVGStyle Style;
};
// Returns the pieces of a text element in their order. `style` is that of the element itself. For layers,
// `layerScale` is the number of their pixels in a unit of the element; otherwise it is 0.
std::vector<TSVGSpan> SplitSVGText(const TSVGElement& text, const TSVGStyle& style,
                                   const TSVGContext& context, double layerScale);

}
