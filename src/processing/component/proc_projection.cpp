// TPixolanProc: drawing in perspective, tiles, joined pictures.

#include "foundation/pxwords.h"
#include "processing/geometry/projection.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// Draws a picture into the component's image as a card in perspective, repeats the image as tiles,
// or replaces it by two joined pictures. Both ProjectDraw overloads describe a card and pass it to
// DrawCard, which works out the corners and draws through Process. PerspectiveDraw starts from
// corners that the caller already has. Corners that enclose no area are sorted out before an
// operation begins, so they leave no undo step. The returned corners show where the card lies, and
// default ones mean that the image was refused.
static TPXQuadCoords DrawCard(TPixolanProc& proc, const TPXBitmap& source, const TProjectedCard& card,
                              const TDrawnAlpha& alpha) {
    const TPXQuadCoords corners = CalcProjectedCorners(card);
    if (!EnclosesArea(corners)) // the card is seen from its edge
        return corners;
    // Process returns false if the image's format is refused. An exception from the drawing passes
    // through, and the operation's destructor then calls the change off.
    const bool drawn =
        proc.Process({px24RGB}, PXMsg_ProjectDraw, pxopProjectDraw, [&](TPXBitmap& bitmap, const TRect&) {
            DrawProjectedCard(source, bitmap, corners, alpha);
        });
    return drawn ? corners : TPXQuadCoords{};
}

void TPixolanProc::PerspectiveDraw(const TPXBitmap& source, const TPXQuadCoords& corners, int alphaMin,
                                   int alphaMax, bool mergeAlpha) {
    if (!EnclosesArea(corners))
        return;
    Process({px24RGB}, PXMsg_PerspectiveDraw, pxopPerspectiveDraw, [&](TPXBitmap& bitmap, const TRect&) {
        DrawBitmapPerspective(source, bitmap, corners, {alphaMin, alphaMax, mergeAlpha});
    });
}

TPXQuadCoords TPixolanProc::ProjectDraw(const TPXBitmap& source, TPoint center, TSize size, double depth,
                                        TPoint translation, double rotateX, double rotateY, int alphaMin,
                                        int alphaMax, bool mergeAlpha) {
    // The card lists the translation before the depth, unlike the parameters. FitCardToSource gets
    // the source as well, so the card it returns may differ in size from the one requested.
    return DrawCard(*this, source,
                    FitCardToSource(source, {center, size, translation, depth, rotateX, rotateY}),
                    {alphaMin, alphaMax, mergeAlpha});
}

TPXQuadCoords TPixolanProc::ProjectDraw(const TPXBitmap& source, TPoint center, double scale, double depth,
                                        TPoint translation, double rotateX, double rotateY, int alphaMin,
                                        int alphaMax, bool mergeAlpha) {
    // The fraction is cut off, not rounded: a source 15 wide at scale 0.5 gives a card 7 wide.
    // This size is used as it is, without FitCardToSource.
    const TSize size{TruncCoordinate(source.Width() * scale), TruncCoordinate(source.Height() * scale)};
    return DrawCard(*this, source, {center, size, translation, depth, rotateX, rotateY},
                    {alphaMin, alphaMax, mergeAlpha});
}

void TPixolanProc::MakeTile(int columns, int rows) {
    // PrepareProcBitmap has to come before IsEmpty, as it makes sure that there is a bitmap to
    // ask. Counts below 1 are turned away first, without touching the view.
    if (columns < 1 || rows < 1 || !PrepareProcBitmap({}) || fPXBitmap->IsEmpty())
        return;
    ProcessWholeImage({}, PXMsg_TileImage, pxopMakeTile, [&](TPXBitmap& bitmap) {
        TPXBitmap tile;
        // The tile has to be a copy, because the bitmap it comes from is resized and overwritten
        // below.
        tile.AssignEx(bitmap, false);
        int width = tile.Width(), height = tile.Height();
        // Multiplied in 64 bits, as 50000 columns of 50000 pixels make 2500000000, more than an
        // int holds. The exception leaves before the resize, and the operation calls the change
        // off.
        int64_t newWidth = int64_t(columns) * width, newHeight = int64_t(rows) * height;
        if (newWidth > INT32_MAX || newHeight > INT32_MAX)
            throw std::bad_alloc();
        bitmap.Resize(int(newWidth), int(newHeight));
        // Read after Resize, which may have changed the bitmap's format, so that tile and target
        // agree when copying.
        tile.SetPixelFormat(bitmap.PixelFormat()); // a full palette has no room for the background
        // An image of 100 by 50 with 2 columns and 3 rows gives 200 by 150, and the last copy
        // starts at 100, 100. These products can't overflow, as they stay below the sizes checked
        // above.
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column)
                tile.CopyRectTo(bitmap, 0, 0, column * width, row * height, width, height,
                                tile.HasAlphaChannel());
    });
}

int TPixolanProc::JoinBitmaps(const TPXBitmap& source1, const TPXBitmap& source2, bool joinVertically,
                              TColor background, bool stripOverlap, double minEquality, bool exhaustive,
                              double coverage) {
    const TJoinOptions options{.Vertically = joinVertically,
                               .Background = background == pxBackgroundColor ? Background() : background,
                               .StripOverlap = stripOverlap,
                               .MinEquality = minEquality,
                               .Exhaustive = exhaustive,
                               .Coverage = coverage};
    // Stays 0 if the image is refused, so a return value of 0 doesn't prove that the pictures were
    // joined.
    int overlap = 0;
    // The component's image receives the result, whatever the selection. With pxopNoUndo and no
    // caption, this is not offered as an ordinary undo step.
    ProcessWholeImage({px24RGB}, {}, pxopNoUndo, [&](TPXBitmap& bitmap) {
        overlap = JoinTwoBitmaps(bitmap, source1, source2, options, OnPercent());
    });
    return overlap;
}

}
