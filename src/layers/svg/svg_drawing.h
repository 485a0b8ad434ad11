// SVG figures as pixels.
#pragma once

#include <QSize>

#include "layers/svg/svg_tags.h"

class QPainter;

namespace pixolan {

// False when the tag is no figure or can't be read; never raises for what the tag holds.
//
// Figures are not rounded to pixels, and their points are the corners of pixels: neighbours that touch in the
// file touch in the picture.
bool DrawSVGTag(TPXBitmap& target, const TPXSVGTag& tag, const TSVGContext& context);
bool DrawSVGTag(QPainter& painter, const TPXSVGTag& tag, const TSVGContext& context);

// True when the tag is an opaque picture of so many pixels that fills the page, which is drawn smaller: then
// the picture can be had as it is.
bool ReadPageOfOnePicture(const TPXSVGTag& tag, const TSVGContext& context, QSize page, QSize pixels,
                          TPXBitmap& picture);

}
