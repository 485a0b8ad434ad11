// The way through an SVG document: containers hand their style, transform and link down to their figures.
#pragma once

#include <functional>

#include <QPolygonF>

#include "layers/svg/svg_document.h"
#include "layers/svg/svg_tags.h"

namespace pixolan {

// A container that isn't opaque, blends, or cuts off what lies outside of it.
struct TSVGGroup {
    double Opacity = 1;
    TPXRenderOperation BlendMode = pxlNormal;
    QPolygonF Clip = {}; // a rectangle where it is seen, maybe turned; empty when nothing is cut off

    // It takes a picture of its own to show it.
    bool IsApart() const { return Opacity < 1 || BlendMode != pxlNormal; }
    bool IsClipUpright() const;
};

// Of what is shown as a picture.
struct TSVGPictureLook {
    QString Title, Link;
    TPXRenderOperation BlendMode = pxlNormal;
};

struct TSVGWalk {
    const TSVGDocument& Document;
    const TSVGContext& Context;
    QTransform Origin; // applied after all transforms of the document
    // Follow each `use`, and split a text into its spans.
    bool ConvertTags;
    // Style sheets and gradients are definitions, not tags.
    bool ProcessDefines;
    // Before each tag. What it raises ends the walk.
    std::function<void()> CountTag;
    // `viewport` is what percentages in the tag refer to. Without it, tags are only counted.
    std::function<void(const TPXSVGTag&, QSizeF viewport)> TakeTag = {};
    // Before each element; false ends the walk.
    std::function<bool(int percent)> TellProgress;
    // Around the tags of a group, to show them as one. Without the first, or when it answers false, each tag
    // fades and blends by itself.
    std::function<bool(const TSVGGroup&)> BeginGroup = {};
    std::function<void()> EndGroup = {};
    // Of the marked groups of the document. When it answers false, their tags are taken as all others.
    std::function<bool(const TSVGElement&, const TSVGPictureLook&)> TakePicture = {};
};

// Raises EPXException when `use` elements multiply the figures beyond reason.
void WalkSVGDocument(const TSVGWalk& walk);

struct TSVGSpan {
    QString Content; // a text element of its own
    TSVGStyle Style;
};
// The pieces of a text element in their order. `style` is that of the element itself.
std::vector<TSVGSpan> SplitSVGText(const TSVGElement& text, const TSVGStyle& style,
                                   const TSVGContext& context);

}
