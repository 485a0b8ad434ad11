// Drawing in perspective, joining pictures, and copying polygons.
#pragma once

#include <span>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "platform/graphics/colors.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
class TBitmap;

// The alpha of the drawn picture. If both limits are 0 or more, it fades between them from top to bottom.
struct TDrawnAlpha {
    int Min = -1;
    int Max = -1;
    bool Merge = true;      // blend the colours; else copy them and write the alpha
    int Transparency = 255; // upper limit
};

// Returns false if the corners lie on one line, so that nothing can be drawn between them.
bool EnclosesArea(const TPXQuadCoords& corners);

// Draws the source between four corners: its upper left, upper right, lower right and lower left.
void DrawBitmapPerspective(const TPXBitmap& source, TPXBitmap& target, const TPXQuadCoords& corners,
                           const TDrawnAlpha& alpha);

// A card in space that is turned about its centre and seen from the front. Angles are in degrees.
struct TProjectedCard {
    TPoint Center; // on the target
    TSize Size;
    TPoint Translation;
    double Depth = 0;
    double RotateX = 0;
    double RotateY = 0;
};

TPXQuadCoords CalcProjectedCorners(const TProjectedCard& card);
// Returns the largest card inside the given one that has the source's proportions.
TProjectedCard FitCardToSource(const TPXBitmap& source, const TProjectedCard& card);
// Draws the source between the corners. If `alpha` has limits, its mirror image is drawn below and fades
// between them.
void DrawProjectedCard(const TPXBitmap& source, TPXBitmap& target, const TPXQuadCoords& corners,
                       const TDrawnAlpha& alpha);
// Draws the source on the card and returns its corners.
TPXQuadCoords ProjectDrawBitmap(const TPXBitmap& source, TPXBitmap& target, const TProjectedCard& card,
                                const TDrawnAlpha& alpha);
// Does the same with the source's proportions fitted into the card.
TPXQuadCoords ProjectDrawFit(const TPXBitmap& source, TPXBitmap& target, const TProjectedCard& card,
                             const TDrawnAlpha& alpha);

struct TJoinOptions {
    bool Vertically = false;
    TColor Background = TColor(0);
    bool StripOverlap = false; // look for the part that both pictures show, and leave it out of the first
    double MinEquality = 0.9;
    bool Exhaustive = false;
    double Coverage = 1; // share of the pixels that are compared
};

// Puts both pictures beside or below each other into the target. Returns the overlap in pixels.
int JoinTwoBitmaps(TPXBitmap& target, const TPXBitmap& first, const TPXBitmap& second,
                   const TJoinOptions& options, const TPercentEvent& onPercent = {});

// These copy the pixels inside a polygon. Its points are positions in the source for CopyPolygonFromBitmap,
// and in the target for CopyPolygonToBitmap. `position` is where the corner of its box lies in the other
// bitmap.
void CopyPolygonFromBitmap(const TBitmap& source, std::span<const TPoint> polygon, TPoint position,
                           TBitmap& target);
void CopyPolygonToBitmap(const TBitmap& source, std::span<const TPoint> polygon, TPoint position,
                         TBitmap& target);

}
