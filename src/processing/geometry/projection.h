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

// What alpha the drawn picture gets. With both limits 0 or more it fades from top to bottom within them.
struct TDrawnAlpha {
    int Min = -1;
    int Max = -1;
    bool Merge = true;      // blend the colours; else copy them and write the alpha
    int Transparency = 255; // upper limit
};

// False for corners on one line, between which nothing can be drawn.
bool EnclosesArea(const TPXQuadCoords& corners);

// Draws the source between four corners: its upper left, upper right, lower right and lower left.
void DrawBitmapPerspective(const TPXBitmap& source, TPXBitmap& target, const TPXQuadCoords& corners,
                           const TDrawnAlpha& alpha);

// A card in space that is turned about its centre, in degrees, and seen from the front.
struct TProjectedCard {
    TPoint Center; // on the target
    TSize Size;
    TPoint Translation;
    double Depth = 0;
    double RotateX = 0;
    double RotateY = 0;
};

TPXQuadCoords CalcProjectedCorners(const TProjectedCard& card);
// The largest card inside the given one that has the proportions of the source.
TProjectedCard FitCardToSource(const TPXBitmap& source, const TProjectedCard& card);
// Draws the source between the corners and, when `alpha` has limits, its mirror image below, which fades
// within them.
void DrawProjectedCard(const TPXBitmap& source, TPXBitmap& target, const TPXQuadCoords& corners,
                       const TDrawnAlpha& alpha);
// Draws the source on the card and returns its corners.
TPXQuadCoords ProjectDrawBitmap(const TPXBitmap& source, TPXBitmap& target, const TProjectedCard& card,
                                const TDrawnAlpha& alpha);
// The same with the source's proportions fitted into the card.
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

// Copy the pixels inside a polygon, whose points are those of the larger bitmap; `position` is the place of
// the smaller bitmap's corner there.
void CopyPolygonFromBitmap(const TBitmap& source, std::span<const TPoint> polygon, TPoint position,
                           TBitmap& target);
void CopyPolygonToBitmap(const TBitmap& source, std::span<const TPoint> polygon, TPoint position,
                         TBitmap& target);

}
