// Rendering the back buffer: background, layers from the bottom up, and marks.
#include <algorithm>

#include <QDeadlineTimer>

#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/occupancy.h"
#include "layers/model/layer_look.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/painting/paused_painting.h"
#include "viewer/pixolanview.h"
#include "viewer/services/view_document.h"

namespace pixolan {

// Whether a layer that blends reaches beyond the opaque part of the picture. There it must blend only with
// the layers below, never with the window behind them.
static bool BlendsBesidePicture(TPixolanView& view) {
    TPXLayer& picture = view.GetLayer(0);
    // A bottom layer that isn't an image leaves this null and counts as not opaque.
    const TPXBitmap* bitmap = picture.Kind() == pxlkImage ? picture.Bitmap() : nullptr;
    const TPXBitmap* alpha = bitmap ? bitmap->AlphaChannelOpt() : nullptr;
    // One thing that lets the background through is enough to fail: a mask, an alpha channel that
    // isn't full, or reduced opacity.
    const bool isOpaque = bitmap && view.ShowsLayer(picture) && ShowsPlainBitmap(picture) &&
                          !picture.GetLayerMask() && bitmap->AlphaLocation() != iaRGBA &&
                          !(alpha && !alpha->Full()) && picture.Transparency() == 255 &&
                          picture.Opacity() >= 1;
    // The loop starts above the picture, which has no layer below it to blend with.
    for (int i = 1; i < view.LayersCount(); ++i) {
        TPXLayer& layer = view.GetLayer(i);
        if (!view.ShowsLayer(layer) || layer.Operation() == pxlNormal)
            continue;
        const TRect covered = CroppedRect(layer, picture.LayerRect(), view.LayersCropped());
        // If the intersection differs from the covered area, a part lies beside the picture: a
        // layer from 80 to 120 over a picture from 0 to 100 leaves 80 to 100. A soft shadow counts
        // as reaching out without being measured.
        if (!isOpaque || layer.SoftShadow.Enabled || Intersection(covered, picture.LayerRect()) != covered)
            return true;
    }
    return false;
}

// Returns the colours in which layers are painted over each other. The screen's colours would be too few for
// that, and some blend modes would give other results than in a file.
static TDocumentColors PaintedColors(TPXLayer& background) {
    return PXGlobalSettings().ApplyColorProfileOnRendering() ? DocumentColorsOf(background)
                                                             : TDocumentColors();
}

// Clips the canvas to `part`, whose last column and row belong to it. The pixels outside are painted already
// and would be drawn over themselves.
TControlScope TPixolanView::LimitedTo(TCanvas& canvas, const TRect* part) {
    // The caller must hold the returned scope while it paints, since its end restores the clip,
    // and the canvas must outlive it. Without a part the clip stays as it is. A last column of 99
    // becomes an exclusive edge of 100.
    const TCanvas::TState whole = canvas.SaveState();
    if (part)
        canvas.IntersectClip({part->Left, part->Top, part->Right + 1, part->Bottom + 1});
    return AtEnd([&canvas, whole] { canvas.RestoreState(whole); });
}

// The next painting goes on from here, unless something has changed.
void TPixolanView::PausePainting(const TRect& area, int nextLayer, std::unique_ptr<TPXPane> pane) {
    fPausedPainting = std::make_shared<TPausedPainting>();
    fPausedPainting->Area = area;
    fPausedPainting->NextLayer = nextLayer;
    // The pane leaves PaintToEx here and is handed back when the painting continues, so that the
    // layers above still blend with what it holds.
    fPausedPainting->Pane = std::move(pane);
    TPXBitmap& painted = fPausedPainting->Painted;
    painted.Allocate(fBackBuffer->Width(), fBackBuffer->Height(), px24RGB);
    // The copy is taken before PaintToEx applies the soft crop, converts colours and draws
    // gadgets. Continuing from the finished buffer would do these steps twice, and pxsfAdd would
    // brighten the surroundings again.
    fBackBuffer->CopyRectTo(painted, 0, 0, 0, 0, painted.Width(), painted.Height());
    // The mouse must already find the layers that aren't painted yet.
    for (int i = nextLayer; i < LayersCount(); ++i)
        LayerAt(i).UpdateClientAreaBox(true);
    // This asks for the next paint, in which PaintRect finds fPausedPainting and goes on.
    InvalidateRect(area);
}

void TPixolanView::PaintToEx(TPXBitmap& dest, const TRect* updateRect, bool drawBackground,
                             bool drawGadgets) {
    // Pauses belong to the back buffer alone. Painting into another bitmap neither continues a
    // paused painting nor takes it away.
    const bool isWindow = &dest == fBackBuffer.get();
    // Moving the pointer out leaves the member null, so the painting counts as finished unless
    // PausePainting sets it again below.
    const std::shared_ptr<TPausedPainting> paused = isWindow ? std::move(fPausedPainting) : nullptr;
    // While a tool wants the buffer renewed, PaintRect drops a paused painting each time, and a
    // slow one would start over without end.
    const bool mayPause = isWindow && LongestPainting >= 0 && !fInteractionList.NeedBackBufferUpdate();
    // A deadline of -1 never expires. A continued painting gets half the time: a limit of 200
    // leaves 100 for each later pass.
    const QDeadlineTimer pause(!mayPause ? -1 : paused ? LongestPainting / 2 : LongestPainting);
    UpdateLayersRect();
    UpdateSourceAndTables();
    const TPXBitmap* alpha =
        fPXBitmap->AlphaLocation() == iaAlphaChannel ? fPXBitmap->AlphaChannelOpt() : nullptr;
    if (alpha && (alpha->Width() != fPXBitmap->Width() || alpha->Height() != fPXBitmap->Height()))
        return;
    const TControlScope limit = LimitedTo(dest.Canvas(), updateRect);
    TPXViewDocument* document = ShownDocument();
    std::unique_ptr<TPXPane> pane;
    if (paused) {
        // This wipes out the soft crop, gadgets and marks that the last pass drew over the
        // unfinished picture.
        paused->Painted.CopyRectTo(dest, 0, 0, 0, 0, dest.Width(), dest.Height());
        pane = std::move(paused->Pane);
    } else if (document) {
        // The pages take the place of layer 0, so the background is painted here and not with the
        // first layer.
        if (drawBackground)
            PaintBackground(dest, fBackgroundOuter);
        document->PaintPages(dest, AreaInsideRulers());
    } else if (!dest.IsEmpty() && BlendsBesidePicture(*this)) {
        pane = std::make_unique<TPXPane>(dest);
    }
    // Noted now, as a pause moves the pane away before the question is asked again.
    const bool usesPane = pane != nullptr;
    const TLayers painted = fLayers; // keeps them alive: a handler may remove any of them
    // True while the background is still missing. Pages have brought theirs, and a continued
    // painting has it in its copy.
    bool first = !document && !paused;
    const int lowest = document ? 1 : 0;
    // The count is read anew in each round, because a handler may add or remove layers.
    for (int i = paused ? paused->NextLayer : lowest; i < LayersCount() && !(document && ForbidsLayers());
         ++i) {
        if (i == fTextEditingLayer || !ShowsLayer(LayerAt(i)))
            continue;
        PaintLayer(i, pane ? *pane : dest, updateRect, drawBackground, first);
        first = false;
        // The handlers in PaintLayer may have shortened the list, and the lines below use this
        // index again.
        if (!IsLayerIndex(i))
            break;
        if (drawGadgets && i == fLayersCurrent && LayerAt(i).DrawOuter())
            DimOutsideLayer(dest, i);
        // A handler for drawn layers takes the place of the group marker.
        if (OnDrawLayer)
            Fire(OnDrawLayer, *this, dest, i, LayerAt(i).UpdateClientAreaBox(false));
        else if (drawGadgets)
            PaintGroupMarker(dest, i);
        // The check follows a painted layer, so each pass gets at least one further, however short
        // the limit. No pause is made after the last index. Pausing reads `updateRect`, which
        // therefore mustn't be null when pauses are allowed.
        if (i + 1 < LayersCount() && pause.hasExpired()) {
            PausePainting(*updateRect, i + 1, std::move(pane));
            break;
        }
    }
    if (usesPane)
        dest.Changed();
    if (!document)
        ApplySoftCrop(dest);
    if (drawBackground) {
        // The counterpart of FromScreen in PaintLayer: after the layers are blended in the
        // document's colours, the picture goes back to those of the screen. Gadgets and marks
        // follow later and so keep their own colours.
        PaintedColors(LayerAt(0))
            .ToScreen(dest, Intersection(dest.Canvas().ClipRect(), Bounds(fOffX, fOffY, fRW, fRH)));
        // `first` is still true if no layer was shown, and then nobody has painted the background
        // yet.
        if (first && !fInteractionList.PaintBackgroundExclusive(dest))
            PaintBackground(dest, fBackgroundOuter);
    }
    if (!drawGadgets)
        return;
    if (!document || !ForbidsLayers())
        PaintLayerGadgets(dest);
    PaintSelectionMarks(dest);
    if (!document)
        PaintPixelGrid(dest);
}

bool TPixolanView::ShowsLayer(const TPXLayer& layer) const {
    // Both sides must be below the minimum: with a minimum of 2, an image of 1 x 50 is shown and
    // one of 1 x 1 isn't.
    const bool isSmall = layer.Kind() == pxlkImage && layer.OriginalWidth() < fMinBitmapSize &&
                         layer.OriginalHeight() < fMinBitmapSize;
    return layer.Visible() && !isSmall && !IsEmptyBackground(layer);
}

TResampleFilter TPixolanView::FilterOf(TPXLayer& layer) {
    // At this size each pixel maps to one on the screen, so a filter has nothing to do.
    if (layer.IsOriginalSize() && fZoomX == 100 && fZoomY == 100)
        return rfNone;
    const auto* image = dynamic_cast<const TPXImageLayer*>(&layer);
    const bool hasOwn = image && image->UseResampleFilter();
    const TResampleFilter filter = hasOwn ? image->ResampleFilter() : fZoomFilter;
    // A better filter waits while the view is unsettled, except in layer editing, or while this
    // painting lacks the zoom filter. A layer with its own filter is spared the second reason, but
    // not the first.
    const bool waits = (!IsLayerEditingMode() && fViewStable != 0) || (!hasOwn && fLacksZoomFilter);
    if (!waits)
        return filter;
    // Waiting images get a quick substitute, and other layers go unfiltered.
    return image ? QuickFilter(layer, *layer.Bitmap(), filter) : rfNone;
}

// Paints one layer, preceded by the background if it is the first. The early exits don't apply to
// a first layer, since the background would be lost with it. They still call AfterLayerPaint, as a
// full painting does.
void TPixolanView::PaintLayer(int index, TPXBitmap& target, const TRect* updateRect, bool drawBackground,
                              bool first) {
    TPXBitmap& dest = TPXPane::WindowOf(target);
    TPXLayer& layer = *fLayers[size_t(index)];
    // Rendering a drawn layer would take long, although nothing of it shows.
    if (!first && layer.Kind() != pxlkImage && !layer.SoftShadow.Enabled && !layer.Selected() &&
        !RectIntersectsRect(layer.UpdateClientAreaBox(true), {-1, -1, dest.Width(), dest.Height()})) {
        AfterLayerPaint(index, dest, updateRect);
        return;
    }
    const bool isPart = updateRect && *updateRect != AreaInsideRulers();
    if (!first && isPart && !RectIntersectsRect(layer.PaintedArea(), *updateRect)) {
        // The layer is skipped, but its box on the screen must still follow the current zoom and
        // position.
        layer.UpdateClientAreaBox(true);
        AfterLayerPaint(index, dest, updateRect);
        return;
    }
    // Layers other than images count as transparent, so the background below them is painted.
    bool transparent = true;
    if (layer.Kind() == pxlkImage) {
        TPXBitmap& bitmap = *layer.Bitmap();
        const TPXBitmap* alpha = bitmap.AlphaChannelOpt();
        transparent = bitmap.AlphaLocation() == iaRGBA || (alpha && !alpha->Full());
    }
    if (drawBackground && first && !fInteractionList.PaintBackgroundExclusive(dest)) {
        if (!PictureCovers(dest, transparent))
            PaintBackground(dest, fBackgroundOuter);
        if (index == 0 && fBackgroundOuter != clNone && transparent)
            PaintBackground(dest, clNone, true);
        // Pixels that the layer overwrites completely needn't be converted from the screen's
        // colours first. One transparent spot, or a size that differs from the whole, makes the
        // conversion necessary.
        const bool coversAll = !transparent && LooksLikeItsBitmap(layer) &&
                               layer.Width() == fLayersRect.width && layer.Height() == fLayersRect.height;
        if (!coversAll)
            PaintedColors(LayerAt(0))
                .FromScreen(dest, Intersection(dest.Canvas().ClipRect(), Bounds(fOffX, fOffY, fRW, fRH)));
    }

    if (!fInteractionList.PaintLayerExclusive(dest, index)) {
        TPXLayerPainting painting;
        painting.XLUT = fShownColumns;
        painting.YLUT = fShownRows;
        painting.UpdRect = updateRect;
        painting.Picture = {fOffX, fOffY, fRW, fRH, fScX, fScY, fScW, fScH};
        painting.FastDrawing = DrawsInHaste(index);
        painting.EnableAlpha = fEnableAlphaChannel;
        painting.SolidBackground = fBackgroundStyle == pxbsSolid && first;
        painting.Filter = FilterOf(layer);
        painting.SizeFilter = LayersMergeFilter; // as in a merge, whatever the zoom
        painting.RotationFilter = LayersRotationUseFilterOnPreview ? LayersRotationFilter : pxrNone;
        painting.ResizingLayer = InteractionState() == pxisResizingLayer;
        // A layer that is itself a mask is painted without one.
        painting.Mask = layer.IsMask() ? nullptr : layer.GetLayerMask();
        // The picture at index 0 defines what is outside, so it isn't faded itself.
        if (index > 0 && fSoftCrop == pxsfAlphaBlend)
            painting.OutsideAlpha = fSoftCropValue;
        TPXBitmap* bitmap = layer.Kind() == pxlkImage ? layer.Bitmap() : nullptr;
        // Marks the bitmap as in use until the block ends. One that is already occupied is left to
        // its present holder.
        const TPXUse use = bitmap && IsFree(bitmap) ? Occupy(bitmap) : nullptr;
        layer.PaintTo(target, index, painting);
    } else if (auto* pane = dynamic_cast<TPXPane*>(&target); pane && IsLayerIndex(index)) {
        const TRect box = Intersection(layer.ClientAreaBox(), {0, 0, dest.Width(), dest.Height()});
        // The tool has painted into the window, past the pane. Without taking these pixels over,
        // later layers would blend with the state before it. The far edges lose 1, as the last
        // column and row are included here: a right edge of 60 becomes 59.
        pane->TakeFromWindow({box.Left, box.Top, box.Right - 1, box.Bottom - 1});
    }
    if (IsLayerIndex(index))
        AfterLayerPaint(index, dest, updateRect);
}

void TPixolanView::SetSoftCrop(TPXSoftCropMode mode) {
    fSoftCrop = mode;
    ComponentStuffChanged();
}

void TPixolanView::SetSoftCropValue(int value) {
    // The value is added to 8-bit channels or used as an alpha, so 300 becomes 255 and -5 becomes
    // 0.
    fSoftCropValue = std::clamp(value, 0, 255);
    ComponentStuffChanged();
}

void TPixolanView::ApplySoftCrop(TPXBitmap& dest) {
    // pxsfAlphaBlend isn't handled here, as PaintLayer passes it to each layer as OutsideAlpha.
    if (fSoftCrop != pxsfGrid && fSoftCrop != pxsfAdd)
        return;
    // Working within the clip matters for pxsfAdd: pixels outside it keep their earlier
    // brightening and would get it again.
    const TRect picture = fLayers.front()->UpdateClientAreaBox(false), part = dest.Canvas().ClipRect();
    for (int y = part.Top; y < part.Bottom; ++y) {
        // The rows are read as three bytes per pixel, so `dest` must be a 24-bit bitmap, as the
        // back buffer is.
        TRGB* pixel = dest.Row<TRGB>(y);
        for (int x = part.Left; x < part.Right; ++x) {
            if (picture.Contains({x, y}))
                continue;
            if (fSoftCrop == pxsfAdd)
                for (uint8_t* channel : {&pixel[x].b, &pixel[x].g, &pixel[x].r})
                    *channel = uint8_t(std::min(*channel + fSoftCropValue, 255));
            else if ((x + y) % 2 == 0)
                pixel[x] = {128, 128, 128};
        }
    }
}

// The pixel grid of highly magnified pictures

void TPixolanView::PaintPixelGrid(TPXBitmap& dest) {
    // A negative setting means the current layer, and one that is too high means the topmost: 9
    // with 4 layers gives 3.
    const int index = fDisplayGridLyr >= 0 ? std::min(fDisplayGridLyr, LayersCount() - 1) : fLayersCurrent;
    const int least = PXGlobalSettings().MinZoomDisplayGrid();
    // The zoom is tested again because a pixel grid that was chosen explicitly gets past
    // EffectiveGridKind at any zoom.
    if (EffectiveGridKind() != pxdgPixelGrid || index < 0 || (fZoomX < least && fZoomY < least) ||
        (fLayersRect.width <= 1 && fLayersRect.height <= 1))
        return;
    TPXLayer& layer = GetLayer(index);
    const TPXDrawingInfo& info = layer.DrawingInfo();
    if (!layer.Visible() || info.WidthSrc <= 0 || info.HeightSrc <= 0)
        return;
    TCanvas& canvas = dest.Canvas();
    // One line more than there are pixels closes the grid at the far edge.
    for (int i = 0; i <= info.WidthSrc; ++i) {
        canvas.Pen() = GridPen(i);
        const int x = RoundCoordinate(info.XDst + double(i) * info.WidthDst / info.WidthSrc);
        canvas.MoveTo(x, info.YDst);
        canvas.LineTo(x, info.YDst + info.HeightDst);
    }
    for (int i = 0; i <= info.HeightSrc; ++i) {
        canvas.Pen() = GridPen(i);
        const int y = RoundCoordinate(info.YDst + double(i) * info.HeightDst / info.HeightSrc);
        canvas.MoveTo(info.XDst, y);
        canvas.LineTo(info.XDst + info.WidthDst, y);
    }
    // A negative coordinate means that no pixel is highlighted.
    const auto [x, y] = fHighlightedPixel;
    if (x < 0 || y < 0)
        return;
    canvas.Pen() = {};
    canvas.Pen().SetColor(HighlightedPixelColor);
    canvas.Pen().SetWidth(2);
    canvas.Brush().SetStyle(bsClear);
    // The far corner is where the next pixel begins, so the frame encloses the whole magnified
    // pixel.
    canvas.RoundRect(
        {layer.ConvXBmp2Scr(x), layer.ConvYBmp2Scr(y), layer.ConvXBmp2Scr(x + 1), layer.ConvYBmp2Scr(y + 1)},
        5, 5);
    canvas.Brush().SetStyle(bsSolid);
}

void TPixolanView::SetHighlightedPixel(TPoint pixel) {
    if (fHighlightedPixel == pixel)
        return;
    fHighlightedPixel = pixel;
    // The whole client area is updated, which covers both the old place of the mark and the new
    // one.
    UpdateRect(ClientRect(), false);
}

}
