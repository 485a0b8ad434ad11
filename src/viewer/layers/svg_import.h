// SVG figures as layers of a view.
#pragma once

namespace pixolan {

class TPixolanView;
struct TPXSVGTag;
struct TSVGContext;

// Adds one layer on top, without an undo step. A tag that isn't a figure adds none. Returns false and adds
// nothing when the tag can't be read or is too large.
bool SVGTagToLayer(TPixolanView& view, const TPXSVGTag& tag, const TSVGContext& context);

}
