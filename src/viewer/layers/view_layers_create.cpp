// Creating layers from the selection, an area of one colour, a file, a text, or transparency.
#include <cmath>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/polyline_layer.h"
#include "processing/analysis/regions.h"
#include "processing/pixolanproc.h"
#include "viewer/layers/layer_captions.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

// The copy lies where the original is seen, and is resized, turned and mirrored like its layer.
int TPixolanView::LayersCreateFromSelection(int index) {
    const TControlScope lock = LockedUpdate();
    auto bitmap = std::make_unique<TPXBitmap>();
    TDPoint corner(0, 0);
    if (fSelected) {
        // Only the selected piece is copied, so its upper left corner is kept too. Without a
        // selection the whole bitmap is copied and the corner stays (0, 0).
        CopySelectionToBitmap(*bitmap, !fEnableAlphaChannel);
        corner = {double(SelX1()), double(SelY1())};
    } else {
        WaitForImageReady();
        bitmap->AssignEx(*CurrentLayer()->Bitmap(), false);
    }
    const TPXLayer& source = *CurrentLayer();
    // Where this corner is seen in the picture now. The new layer is moved until its own corner is
    // seen there.
    const TDPoint seen = source.BitmapToPicture(corner);
    const bool resized = !source.IsOriginalSize();
    const TDPoint stretch = source.Stretch();
    // A copy 50 wide from a layer stretched twofold is shown 100 wide. For a layer at its original
    // size, -1 leaves the size to the bitmap.
    const int width = resized ? RoundCoordinate(bitmap->Width() * stretch.X) : -1;
    const int height = resized ? RoundCoordinate(bitmap->Height() * stretch.Y) : -1;
    const double angle = source.Kind() == pxlkImage ? source.Rotate() : 0;
    const TFlipDir flip = source.Flip();
    const int created =
        InsertLayerAndTell(index, loAutoUndoChangesByCode,
                           {pxlkImage, 0, 0, width, height, bitmap.get(), false}, [&](TPXLayer& layer) {
                               layer.SetRotate(angle);
                               layer.SetFlip(flip);
                               // Turning and mirroring move the corner, so it is measured after
                               // both. If it should be at (120, 80) but is at (100, 90), the layer
                               // moves by 20 and -10.
                               const TDPoint shown = layer.BitmapToPicture({});
                               layer.SetPosX(layer.PosX() + RoundCoordinate(seen.X - shown.X));
                               layer.SetPosY(layer.PosY() + RoundCoordinate(seen.Y - shown.Y));
                           });
    Deselect(); // only now, so that undoing selects it again
    return created;
}

// The layer is inserted at the origin and gets its place from the points. They must be in picture
// coordinates already, which is why both callers send them through `BitmapToPicture`.
int TPixolanView::InsertOutlineLayer(int position, std::span<const TDPoint> outline, bool closed) {
    return InsertLayerAndTell(position, loAutoUndoChangesByCode, {pxlkPolyline, 0, 0}, [&](TPXLayer& layer) {
        auto& polyline = static_cast<TPXPolylineLayer&>(layer);
        polyline.SetPointsD(outline, pxpbBitmap);
        polyline.SetPolylineClosed(closed);
    });
}

int TPixolanView::LayersCreatePolylineFromSelection(int index, bool closePolygon) {
    constexpr int Fineness = 4;
    PrepareSelecting();
    std::vector<TPXDPointArray> outlines;
    if (!fSelectionMask->IsEmpty())
        for (const std::vector<TPoint>& traced :
             TraceMaskOutlines(*fSelectionMask, fSelectionMask->Box(), Fineness)) {
            const TRect box = GetPointsBounds(traced);
            // Leaves out specks that are under 3 in both directions. A strip of 2 by 40 is kept.
            if (traced.size() < 2 || (box.Width() < 3 && box.Height() < 3))
                continue;
            outlines.emplace_back();
            // All outlines are mapped before the first layer is inserted, since another layer may
            // be the current one afterwards.
            for (const TPoint point : traced)
                outlines.back().push_back(CurrentLayer()->BitmapToPicture(point));
        }
    const TControlScope lock = LockedUpdate();
    // Saved once for all outlines and only if there are any. The insertions below save nothing
    // themselves, so a single undo takes them all back.
    if (!outlines.empty())
        SaveLayersUndo(loAutoUndoChangesByCode, NewLayerCaption(pxlkPolyline), pxuObjectsAndLayers,
                       NewLayerOperation(pxlkPolyline));
    const TControlScope oneStep = WithoutAutoUndo(*this);
    int last = -1;
    for (const TPXDPointArray& outline : outlines)
        last = InsertOutlineLayer(index < 0 || last < 0 ? index : last + 1, outline, closePolygon);
    Deselect();
    return last;
}

int TPixolanView::LayersCreateFromEdge(int x, int y, int tolerance, bool maxFilter, int index,
                                       bool checkAlpha) {
    const TPoint seed = ToSelectedPixel(x, y);
    // The point is in pixels of the picture. One outside it gives -1, as does an outline of fewer
    // than two points below.
    if (!PrepareSelecting() || !TRect{0, 0, fPXBitmap->Width(), fPXBitmap->Height()}.Contains(seed))
        return -1;
    TPXDPointArray outline;
    for (const TPoint point : MagicWandOutline(*fPXBitmap, {seed, tolerance, 1, maxFilter, checkAlpha}))
        outline.push_back(CurrentLayer()->BitmapToPicture(point));
    return outline.size() < 2 ? -1 : InsertOutlineLayer(index, outline, true);
}

int TPixolanView::LayersCreateFromClipboard() {
    return Proc().PasteLayersFromClipboard();
}

int TPixolanView::LayersCreateFromFile(const QString& fileName, int index) {
    // An empty name asks the user for a file. If none is chosen, the result is -1, the same as for
    // a file that raises a platform error; other exceptions reach the caller.
    const QString chosen = fileName.isEmpty() ? ChooseImageFile() : fileName;
    try {
        return chosen.isEmpty() ? -1 : LayersInsert(index, chosen);
    } catch (const EPlatformError&) {
        return -1;
    }
}

int TPixolanView::LayersCreateFromText(const TTextPicture& text) {
    TFont font;
    font.SetName(text.FontName);
    font.SetSize(text.FontSize);
    font.SetStyle(text.Style);
    // Black on white gives the letters' coverage, whatever their colour and angle.
    font.SetColor(clBlack);
    TPXBitmap coverage(1, 1, clWhite);
    TPixolanProc writer(coverage);
    writer.SetBackground(clWhite);
    // Slanted letters reach to the left of where they start. The room that isn't needed is cut off below.
    writer.TextOut(std::abs(font.Height()) / 2, 0, text.Text, font, text.Angle, text.Angle == 0, true);
    // Makes the letters white on black, so that the grey value is the coverage: a pixel at the
    // edge with 64 becomes 191, and the empty ground becomes 0.
    coverage.Negative();
    coverage.SetPixelFormat(px8g);

    // The whole bitmap has the colour of the text, and the letters exist only in its alpha
    // channel. Edges therefore blend without a rim of black or white.
    auto bitmap =
        std::make_unique<TPXBitmap>(coverage.Width(), coverage.Height(), ColorToRGB(text.FontColor));
    bitmap->AlphaChannel()->AssignImage(std::as_const(coverage));
    bitmap->AlphaChannel()->SyncFull();
    TPixolanProc proc(*bitmap);
    if (text.AddShadow)
        proc.AddSoftShadow(text.BlurRadius, text.ShadowOffset, text.ShadowOffset, true, clBlack, 100, 128);
    // Comes after the shadow, which would lose its outer part if the border were cut to the
    // letters first.
    proc.CropTransparentBorder();
    return LayersAdd(*bitmap);
}

int TPixolanView::LayersCreateFromAlpha() {
    CheckImageLayer();
    TPXBitmap alpha; // from a copy, as AlphaChannel may add a channel to the picture or change its format
    alpha.AssignImage(std::as_const(*TPXBitmap(*fPXBitmap).AlphaChannel()));
    return InsertLayerAndTell(LayersCount(), loAutoUndoChangesByCode,
                              {.SrcBitmap = &alpha, .PixelHeight = 0});
}

void TPixolanView::LayersCopyToAlpha(int destLayer) {
    CheckImageLayer();
    TPXLayer& layer = GetLayer(destLayer);
    if (layer.Kind() != pxlkImage)
        throw EPXException(FormatPXError(pxerImageLayersOnly));
    // The grey version is made in a copy, so the current picture keeps its colours and size.
    TPXBitmap grey;
    grey.AssignImage(std::as_const(*fPXBitmap));
    grey.SetPixelFormat(px8g);
    // The channel must match the pixels of the target, so its original size counts and not the
    // size at which it is shown.
    grey.Resize(layer.OriginalWidth(), layer.OriginalHeight());
    TPXBitmap& alpha = *layer.Bitmap()->AlphaChannel();
    alpha.AssignImage(std::as_const(grey));
    alpha.SyncFull();
    layer.InvalidateCache();
    UpdateChanged(pxicPixels);
}

// A bitmap that belongs to the caller

void TPixolanView::SetExternalBitmap(TPXBitmap* bitmap) {
    WaitForImageReady();
    // If the current layer has no picture of its own, the lowest one is used. The cast below
    // depends on this.
    if (!fPXBitmapValid)
        SetLayersCurrent(0);
    // The bitmap may live on with somebody else, so it must not keep pointing to this view.
    // Another owner is left alone.
    if (fPXBitmap->Owner() == this)
        fPXBitmap->SetOwner(nullptr);
    auto& layer = static_cast<TPXImageLayer&>(*CurrentLayer());
    // A borrowed bitmap must outlive its use by the layer. Passing null ends the loan and gives
    // the layer a picture of one pixel that it owns.
    if (bitmap)
        layer.BorrowBitmap(*bitmap);
    else
        layer.ReplaceBitmap(std::make_unique<TPXBitmap>(1, 1, px24RGB));
    Update();
}

}
