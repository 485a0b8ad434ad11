// Writes SVG: single elements, each as one line of text, and whole documents.
//
// svg_elements.cpp: figures. svg_text_elements.cpp: text. svg_painting.cpp: the output of a painter.
// svg_writer.cpp: documents. svg_layer_output.cpp: layers.
//
// Coordinates are those of pixel corners; angles are in degrees counter-clockwise. The result is an empty
// text if there is nothing to show.
#pragma once

#include <functional>
#include <span>

#include <QStringList>

#include "foundation/geometry/rectangles.h"
#include "foundation/pxxDefs.h"
#include "platform/graphics/graphics.h"

class QPainter;

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXLayer;
class TPXLayerHost;
class TStream;

struct TSvgLook {
    int LineWidth = 0;
    TColor LineColor = clNone;
    TColor FillColor = clNone;
    double Opacity = 1; // 0 to 1; from 10 on, 0 to 255
    QString Title = {};
    QString Id = {};
    double FillOpacity = 1, LineOpacity = 1; // 0 to 1, multiplied by `Opacity`
    bool RoundCorners = false;               // of the line

    // A layer's border lies inside its box, but an SVG outline is centred on its points.
    double Inset() const { return LineColor == clNone ? 0 : LineWidth / 2.0; }
};

// Escapes a text, and leaves out characters that XML doesn't allow.
QString SvgEscape(const QString& text);
// Marks a line that runs from right to left. Otherwise its brackets and full stops would be on the wrong
// side.
QString SvgWords(const QString& text, bool isRightToLeft);
QString SvgColor(TColor color);
QString SvgTitle(const QString& title);
QString SvgIdAttr(const QString& id);
QString SvgNumber(double value); // with three decimals at most
QString SvgRotateAttr(TDPoint center, double angle);
QString SvgOpacityAttr(double opacity);
QString SvgLink(const QString& element, const QString& url);
// Clips the elements to the box.
QString SvgCut(const QString& elements, const TDRect& box);

QString SvgLine(TDPoint from, TDPoint to, const TSvgLook& look);
// Markers separate runs, which become the sub-paths of one path; open runs aren't filled. Rotated points are
// fitted back into their bounds.
QString SvgPolyPoints(std::span<const TDPoint> points, bool closed, const TSvgLook& look, double angle = 0);
// Writes one element for each run.
QString SvgPolyRuns(std::span<const TPoint> points, bool closed, const TSvgLook& look, double angle = 0);
QString SvgPath(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats,
                const TSvgLook& look);
// Fits the shape into `box`, including its border.
QString SvgShape(TPXShape shape, const TDRect& box, TSvgLook look, double angle = 0, int shapeModifier = 0);
// Without a `format`, this writes JPEG, or PNG for a picture with transparency. Raises if the picture can't
// be encoded.
QString SvgImage(const TPXBitmap& bitmap, TIOFileType format, const TDRect& box, const TSvgLook& look,
                 double angle = 0);

struct TSvgTextPlace {
    TDRect Box;
    TPXAlignment Alignment = pxjLeft;
    TPXLayout Layout = pxlTop;
    double Angle = 0;
    int Margin = 0;
    TFlipDir Flip = fdNone; // after the rotation, about the middle of `FlipBox`
    TRect FlipBox = {};
};
// These functions use only opacity, title and id of `look`.
QString SvgTextLine(const QString& text, const TFont& font, const TSvgTextPlace& place, TDPoint turnCenter,
                    const TSvgLook& look);
// Writes one element for each line. The box has the size of the lines, and is rotated with them.
QString SvgTextLines(const QStringList& lines, const TFont& font, const TSvgTextPlace& place,
                     const TSvgLook& look);
// Writes a text that is aligned in the box, and rotated inside it.
QString SvgTextBox(const QString& text, const TFont& font, const TSvgTextPlace& place, const TSvgLook& look,
                   bool wordWrap = true);

// Writes what `paint` draws in pixels of the picture. Letters remain text: each run has its font and colour,
// and the place where it was laid out.
QString SvgPainting(const std::function<void(QPainter&)>& paint, const TSvgLook& look);

// Writes the layer as the view shows it. Figures and texts don't become pictures if SVG can describe their
// whole look.
QString SvgLayer(TPXLayer& layer);

struct TSvgLayers {
    QStringList Lines;
    TPXRectangle ViewBox;
};
TSvgLayers SvgCollectLayers(TPXLayerHost& view, TProgressRec& progress);

// Writes the layers of `view`, or the bitmap if that is null, in UTF-8 and with the proportions of the
// screen. If there is nothing to show, it writes nothing and sets the abort flag.
void SvgWriteStream(TStream& stream, TPXLayerHost* view, const TPXBitmap* bitmap, const TIOParams& params,
                    TProgressRec& progress);

}
