// SVG figures as layers of a view.
#pragma once

namespace pixolan {

class TPixolanView;
struct TPXSVGTag;
struct TSVGContext;

// Adds one layer on top, without an undo step; a tag that is no figure adds none. False when the tag can't be
// read or is too large: nothing is added then.
bool SVGTagToLayer(TPixolanView& view, const TPXSVGTag& tag, const TSVGContext& context);

}
