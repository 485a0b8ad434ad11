// The picture's transparency, and reading and changing the pixels that are selected.
#include <algorithm>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/definitions/pixel_formats.h"
#include "foundation/geometry/fitting.h"
#include "layers/model/layer_look.h"
#include "processing/component/selection_box.h"
#include "processing/geometry/projection.h"
#include "processing/painting/painting.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/vectorized_selection.h"

namespace pixolan {

// Besides refusing layers without pixels, this waits for the picture and fits the mask to its
// size. The methods that call it rely on both, so the call comes before they touch fPXBitmap or
// the mask.
void TPixolanView::CheckImageLayer() {
    if (!PrepareSelecting())
        throw EPXException(FormatPXError(pxerImageLayersOnly));
}

// Transparency

void TPixolanView::SetEnableAlphaChannel(bool enable) {
    // The exchange returns the old value, so setting the same value again causes no update.
    if (std::exchange(fEnableAlphaChannel, enable) != enable)
        Update();
}

TPXBitmap* TPixolanView::AlphaChannel() {
    return IsPXBitmapValid(true) ? fPXBitmap->AlphaChannel() : nullptr;
}

bool TPixolanView::HasAlphaChannel(bool validate) {
    return IsPXBitmapValid(true) && fPXBitmap->HasAlphaChannel(validate);
}

void TPixolanView::RemoveAlphaChannel(bool merge) {
    if (!IsPXBitmapValid(true))
        return;
    fPXBitmap->RemoveAlphaChannel(merge, InDocument(LayerAt(0), fBackground));
    Update();
}

void TPixolanView::SetSelectedAreaAlpha(int alpha) {
    if (!PrepareSelecting())
        return;
    const TPXMask& mask = *fSelectionMask;
    // An `alpha` of -1 has a meaning of its own with an 8-bit mask: the more a pixel is selected,
    // the more transparent it gets, so a mask value of 200 leads to an alpha of 55. With a 1-bit
    // mask or without a selection, -1 is clamped to 0.
    const auto level = uint8_t(std::clamp(alpha, 0, 255));
    if (mask.IsEmpty()) {
        fPXBitmap->AlphaFill(level);
    } else {
        const bool byMask = alpha == -1 && mask.BitsPerPixel() == 8;
        // The box of the mask includes its last row and column. Apart from the case of -1, every
        // pixel with a value above 0 gets the full level, however weakly it is selected.
        for (int y = mask.Y1; y <= mask.Y2; ++y)
            for (int x = mask.X1; x <= mask.X2; ++x)
                if (const int value = mask.GetPixel(x, y))
                    fPXBitmap->SetAlpha(x, y, byMask ? uint8_t(255 - value) : level);
    }
    UpdateChanged(pxicProcessed);
}

void TPixolanView::CopyToBitmapWithAlpha(TBitmap& dest, int x, int y) {
    CheckImageLayer();
    // The transparency may be a channel of its own or part of the pixels. The test comes before
    // `dest` is changed.
    if (!fPXBitmap->HasAlphaChannel() && fPXBitmap->AlphaLocation() != iaRGBA)
        throw EPXException(QStringLiteral("Bitmap does not have an alpha channel"));
    dest.SetPixelFormat(pf24bit);
    const int width = fPXBitmap->Width(), height = fPXBitmap->Height();
    fPXBitmap->RenderToTBitmap(dest, {x, y, width, height}, {0, 0, width, height});
}

void TPixolanView::SetAlphaRangePixelsColor(int alphaMin, int alphaMax, TRGB color) {
    CheckImageLayer();
    fPXBitmap->SetColorFromAlpha(alphaMin, alphaMax, color);
    Update();
}

// Changing the selected pixels

void TPixolanView::SetSelectedPixelsColor(TRGB color) {
    CheckImageLayer();
    // Other pixel formats are left alone without an error. Here an empty mask means that nothing
    // is coloured, whereas SetSelectedAreaAlpha then takes the whole picture.
    if (fPXBitmap->PixelFormat() != px24RGB || fSelectionMask->IsEmpty())
        return;
    ClearMasked(*fPXBitmap, *fSelectionMask, TRGBToColor(color));
    Update();
}

void TPixolanView::ApplyBitmapToSelection(TPXBitmap& source, bool mergeAlpha, bool maintainAspectRatio,
                                          bool canStretch) {
    if (!PrepareSelecting() || source.IsEmpty() || fPXBitmap->IsEmpty())
        return;
    // A copy of the selection, to be cut to the source's proportions and transparency.
    TPXMask mask;
    if (fSelected && !fSelectionMask->IsEmpty()) {
        mask.Assign(fSelectionMask.get());
    } else {
        // Without a selection the whole picture is the target. SyncRect sets the box from which
        // the size is worked out next.
        mask.AllocateBits(fPXBitmap->Width(), fPXBitmap->Height(), 1, 255);
        mask.SyncRect();
    }
    // The box includes its last column and row, so 10 to 19 makes a width of 10.
    TSize size{mask.X2 - mask.X1 + 1, mask.Y2 - mask.Y1 + 1};
    if (maintainAspectRatio)
        size = CalcFitSize({source.Width(), source.Height()}, size, false, canStretch);
    // A very narrow source may be fitted to a width or height of 0, and at least one pixel is
    // needed to scale to.
    size = {std::max(size.Width, 1), std::max(size.Height, 1)};
    // Goes back to inclusive borders, hence the size less 1. When the proportions are kept, the
    // picture sits at the top left of the selection, and the mask is cut to what it covers.
    const TRect box = Bounds(mask.X1, mask.Y1, size.Width - 1, size.Height - 1);
    mask.Intersect(box.Left, box.Top, box.Right, box.Bottom);
    TPXBitmap fitted;
    source.AssignTo(fitted, -size.Width, -size.Height, rfNone);
    if (mergeAlpha && fitted.HasAlphaChannel()) {
        // One bit can't hold partial transparency, so the mask is widened first. Once the mask
        // carries the alpha values, `fitted` no longer needs its own channel.
        mask.SetBitsPerPixel(8);
        mask.CombineWithAlpha(*fitted.AlphaChannel(), box.Left, box.Top, false);
        fitted.RemoveAlphaChannel();
    }
    AdaptToImage(fitted, *fPXBitmap, Proc().AutoConvertFormat());
    mask.SetBox(box);
    fitted.CopyWithMask2(*fPXBitmap, mask);
    Update();
}

void TPixolanView::ApplyBitmapToSelection(TBitmap& source, bool maintainAspectRatio, bool canStretch) {
    TPXBitmap copy(source);
    copy.CheckFormat({px1g, px24RGB}, true);
    ApplyBitmapToSelection(copy, false, maintainAspectRatio, canStretch);
}

void TPixolanView::CopyFromPolygon(TBitmap& source, std::span<const TPoint> polygon, TPoint position) {
    CheckImageLayer();
    // The access through VclBitmap may move the pixels to another place in memory, so the location
    // is noted before and set again afterwards.
    const TPXLocation location = fPXBitmap->Location();
    CopyPolygonFromBitmap(source, polygon, position, fPXBitmap->VclBitmap());
    fPXBitmap->SetLocation(location);
    Update();
}

// Copying the selected pixels

void TPixolanView::CopyToPolygon(TBitmap& dest, std::span<const TPoint> polygon, TPoint position) {
    CheckImageLayer();
    // The polygon is taken from a temporary TBitmap, so the layer's own picture keeps its format
    // and location.
    TBitmap picture;
    fPXBitmap->CopyToTBitmap(picture);
    CopyPolygonToBitmap(picture, polygon, position, dest);
}

void TPixolanView::CopySelectionToBitmap(TPXBitmap& dest, bool fillBackground) {
    CheckImageLayer();
    // The mask is out of date in a navigator, and while the mouse changes the polygons.
    TPXMask present;
    const bool behind = (IsEditingSelection() || fIsNavigator) && !fVectorizedSelection->IsEmpty();
    if (behind) {
        present.Assign(fSelectionMask.get());
        // If the polygons describe the entire selection, the copy of the mask starts empty and is
        // drawn afresh. If they are partial, the rest exists only in the mask, so they are drawn
        // over it. fSelectionMask itself stays as it is.
        if (!fPolygonsArePartial)
            present.Empty();
        fVectorizedSelection->RasterizeTo(present);
    }
    // With clNone the unselected pixels get no background colour. That is chosen only when this
    // view shows transparency and the caller hasn't asked for a filled background.
    const TColor unselected =
        fillBackground || !fEnableAlphaChannel ? InDocument(LayerAt(0), fBackground) : clNone;
    const TPXBitmap* picture = fPXBitmap;
    std::optional<TPXBitmap> colors; // greys and palettes may lack the background colour
    if (unselected != clNone && (GreyFormats.Has(picture->PixelFormat()) || picture->PixelFormat() == px8p)) {
        // The conversion works on a copy, so the layer keeps its format. The copy has to outlive
        // the block, since `picture` points to it until the end.
        colors.emplace(*picture).SetPixelFormat(px24RGB);
        picture = &*colors;
    }
    picture->CopyWithMask1(dest, behind ? present : *fSelectionMask, unselected);
}

void TPixolanView::CopySelectionToBitmap(TBitmap& dest, bool fillBackground) {
    TPXBitmap copy;
    CopySelectionToBitmap(copy, fillBackground);
    copy.CheckFormat({px1g, px24RGB}, true);
    copy.CopyToTBitmap(dest);
}

void TPixolanView::AssignSelTo(TPXBitmap& dest) {
    CheckImageLayer();
    if (fSelectionMask->IsEmpty())
        dest.Assign(*fPXBitmap);
    else
        CopySelectionToBitmap(dest, false);
}

void TPixolanView::AssignSelTo(TBitmap& dest) {
    CheckImageLayer();
    // With nothing selected, the whole picture is copied. Otherwise the pixels around the
    // selection are filled with the background.
    if (fSelectionMask->IsEmpty())
        fPXBitmap->CopyToTBitmap(dest);
    else
        CopySelectionToBitmap(dest, true);
}

void TPixolanView::AssignSelTo(TPixolanView& dest) {
    CheckImageLayer();
    TPXBitmap copy;
    // The surroundings of the selection are filled when `dest` doesn't show transparency. The
    // background colour is handed over as well, so that it matches the filled pixels.
    if (fSelectionMask->IsEmpty())
        copy.Assign(*fPXBitmap);
    else
        CopySelectionToBitmap(copy, !dest.EnableAlphaChannel());
    dest.SetBackground(fBackground);
    dest.Assign(copy);
}

}
