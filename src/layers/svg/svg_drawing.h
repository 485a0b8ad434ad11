// Draws SVG figures as pixels.
#pragma once

#include <QImage>

#include "layers/svg/svg_tags.h"

class QPainter;

namespace pixolan {

// Returns false if the tag isn't a figure or can't be read. Never raises because of the tag's content.
//
// Figures aren't rounded to whole pixels, and their points are corners of pixels. So figures that touch in
// the file also touch in the picture.
bool DrawSVGTag(TPXBitmap& target, const TPXSVGTag& tag, const TSVGContext& context);
bool DrawSVGTag(QPainter& painter, const TPXSVGTag& tag, const TSVGContext& context);

struct TSVGPicture {
    QImage Image; // in Format_ARGB32_Premultiplied; null when nothing lies on the page
    QRect Part;   // of the image, which is to be shown
    QPoint Place; // of that part on the page
};

// Returns a picture of the figure without its opacity, as far as it lies on the page.
TSVGPicture PictureOfSVGFigure(const TPXSVGTag& tag, TSVGContext context, const QRectF& page);

// Returns true if the tag is an opaque picture of the size `pixels` that fills the page, which is drawn
// smaller. The picture can then be used as it is.
bool ReadPageOfOnePicture(const TPXSVGTag& tag, const TSVGContext& context, QSize page, QSize pixels,
                          TPXBitmap& picture);

// Copies a part of an image in Format_ARGB32_Premultiplied. Returns false if there is no memory for it.
bool CopyPremultiplied(const QImage& image, const QRect& part, TPXBitmap& bitmap, bool alphaInPixels);

}
