// Writes SVG: single elements, each as one line of text, and whole documents.
//
// svg_elements.cpp: figures. svg_text_elements.cpp: text. svg_painting.cpp: what a painter draws.
// svg_writer.cpp: documents. svg_layer_output.cpp: what each kind of layer makes of them.
//
// Coordinates count from the corners of pixels; angles are degrees counter-clockwise. What has nothing to
// show gives an empty text.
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
    double FillOpacity = 1, LineOpacity = 1; // 0 to 1, within `Opacity`
    bool RoundCorners = false;               // of the line

    // A layer's border lies inside its box, an SVG outline astride its points.
    double Inset() const { return LineColor == clNone ? 0 : LineWidth / 2.0; }
};

// Characters that XML doesn't allow are left out.
QString SvgEscape(const QString& text);
// A line that goes from right to left says so: else its brackets and full stops are put on the wrong side.
QString SvgWords(const QString& text, bool isRightToLeft);
QString SvgColor(TColor color);
QString SvgTitle(const QString& title);
QString SvgIdAttr(const QString& id);
QString SvgNumber(double value); // thousandths at most
QString SvgRotateAttr(TDPoint center, double angle);
QString SvgOpacityAttr(double opacity);
QString SvgLink(const QString& element, const QString& url);
// Of the elements only what lies in the box.
QString SvgCut(const QString& elements, const TDRect& box);

QString SvgLine(TDPoint from, TDPoint to, const TSvgLook& look);
// Markers separate runs, which become the sub-paths of one path; open runs are not filled. Turned points are
// fitted back into their bounds.
QString SvgPolyPoints(std::span<const TDPoint> points, bool closed, const TSvgLook& look, double angle = 0);
// One element for each run.
QString SvgPolyRuns(std::span<const TPoint> points, bool closed, const TSvgLook& look, double angle = 0);
QString SvgPath(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats,
                const TSvgLook& look);
// In `box`, border included.
QString SvgShape(TPXShape shape, const TDRect& box, TSvgLook look, double angle = 0, int shapeModifier = 0);
// Without a format: JPEG, or PNG where something is transparent. Raises when the picture can't be encoded.
QString SvgImage(const TPXBitmap& bitmap, TIOFileType format, const TDRect& box, const TSvgLook& look,
                 double angle = 0);

struct TSvgTextPlace {
    TDRect Box;
    TPXAlignment Alignment = pxjLeft;
    TPXLayout Layout = pxlTop;
    double Angle = 0;
    int Margin = 0;
    TFlipDir Flip = fdNone; // after the turn, about the middle of `FlipBox`
    TRect FlipBox = {};
};
// All take only opacity, title and id from the look.
QString SvgTextLine(const QString& text, const TFont& font, const TSvgTextPlace& place, TDPoint turnCenter,
                    const TSvgLook& look);
// One element for each line. The box is as large as they are, and turned with them.
QString SvgTextLines(const QStringList& lines, const TFont& font, const TSvgTextPlace& place,
                     const TSvgLook& look);
// The same for a text that is aligned in the box, and turned inside of it.
QString SvgTextBox(const QString& text, const TFont& font, const TSvgTextPlace& place, const TSvgLook& look,
                   bool wordWrap = true);

// The figures and pictures that `paint` draws in pixels of the picture, and its letters as text: each run
// with its font and colour, where it was laid out.
QString SvgPainting(const std::function<void(QPainter&)>& paint, const TSvgLook& look);

// What the view shows of the layer. Its figures and its text stay such where SVG can say all of its look.
QString SvgLayer(TPXLayer& layer);

struct TSvgLayers {
    QStringList Lines;
    TPXRectangle ViewBox;
};
TSvgLayers SvgCollectLayers(TPXLayerHost& view, TProgressRec& progress);

// The layers of `view`, or without one the bitmap, in UTF-8, as high as the window shows them. With nothing
// to show, nothing is written and the abort flag is set.
void SvgWriteStream(TStream& stream, TPXLayerHost* view, const TPXBitmap* bitmap, const TIOParams& params,
                    TProgressRec& progress);

}
