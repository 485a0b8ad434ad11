// TPixolanProc: copying, cutting and pasting the image or its selection, and the choice between these and
// layers.
#include <algorithm>
#include <atomic>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/fitting.h"
#include "foundation/pxwords.h"
#include "io/component/bitmap_clipboard.h"
#include "layers/model/layer_look.h"
#include "processing/component/processed_view.h"
#include "processing/component/selection_box.h"
#include "processing/convert/color_reduction.h"
#include "processing/geometry/mixing.h"
#include "processing/painting/painting.h"
#include "processing/pixolanproc.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "viewer/pixolanview.h"
#include "viewer/services/layer_clipboard.h"

namespace pixolan {

namespace {

// The attached component may be something other than a view, or there may be none. The result is
// null then, so each caller tests it before use.
TPixolanView* ViewerOf(const TPixolanProc& proc) {
    return dynamic_cast<TPixolanView*>(proc.AttachedPixolan());
}

// Returns the document that the view shows, as it takes over the automatic commands.
TPXDocumentClipboard* DocumentFor(TPXProcessedView* view, TPXCopyPasteType type) {
    // Only pxcpAuto is handed over. A caller that names the image, the selection or the layers
    // still reaches the code for these, even while a document is shown.
    return view && type == pxcpAuto ? view->DocumentClipboard() : nullptr;
}

// Returns the picture in the colours of the one that it goes into.
std::unique_ptr<TPXBitmap> PastedFor(TPixolanProc& proc) {
    // With nothing to paste, the conditional yields null before the view is looked up, so the
    // conversion is skipped and the caller gets null.
    std::unique_ptr<TPXBitmap> pasted = PasteBitmapFromClipboard();
    if (TPixolanView* const viewer = pasted ? ViewerOf(proc) : nullptr)
        viewer->BringFromElsewhere(*pasted);
    return pasted;
}

// Fills in the formats and the resolution only. CopyOrCutSelection adds the region, mask and
// background, while CopyOrCutImage passes the value on as it is.
TClipboardCopy CopyFor(TPixolanProc& proc) {
    return {PXGlobalSettings().ClipboardCopyFormats(), {proc.GetClipboardDpiX(), proc.GetClipboardDpiY()}};
}

}

int TPixolanProc::GetClipboardDpiX() {
    TPixolanView* viewer = ViewerOf(*this);
    return viewer ? viewer->DpiX() : PXGlobalSettings().DefaultDpiX();
}

int TPixolanProc::GetClipboardDpiY() {
    TPixolanView* viewer = ViewerOf(*this);
    return viewer ? viewer->DpiY() : PXGlobalSettings().DefaultDpiY();
}

// ---- Copying and cutting ----

bool TPixolanProc::CanCopyToClipboard(TPXCopyPasteType source) {
    if (TPXDocumentClipboard* document = DocumentFor(fView.get(), source))
        return document->CanCopy();
    switch (source) {
    case pxcpFullImage:
        return CurrentBitmap() && !fPXBitmap->IsEmpty() &&
               !(ViewerOf(*this) && IsEmptyBackground(*ViewerOf(*this)->CurrentLayer()));
    case pxcpSelection:
        return fView && fView->Selected();
    case pxcpLayer:
        return HasLayersToCopy(ViewerOf(*this));
    default:
        // Each call names its source, so the recursion can't come back to this branch or to the
        // document. CopyToClipboard prefers the sources in the same order.
        return CanCopyToClipboard(pxcpSelection) || CanCopyToClipboard(pxcpLayer) ||
               CanCopyToClipboard(pxcpFullImage);
    }
}

bool TPixolanProc::CanCutToClipboard(TPXCopyPasteType source) {
    if (TPXDocumentClipboard* document = DocumentFor(fView.get(), source))
        return document->CanCut();
    // An automatic cut doesn't fall back on the full image, as an automatic copy does. With
    // neither a selection nor layers to take, the answer is no, and the image can be cut only by
    // asking for pxcpFullImage.
    if (source == pxcpAuto)
        return CanCopyToClipboard(pxcpSelection) || CanCopyToClipboard(pxcpLayer);
    return CanCopyToClipboard(source);
}

bool TPixolanProc::CopyToClipboard(TPXCopyPasteType source) {
    if (TPXDocumentClipboard* document = DocumentFor(fView.get(), source))
        return document->Copy();
    // A source that is named goes straight to its method, without asking CanCopyToClipboard first.
    // These methods report by returning false that there was nothing to copy.
    if (source == pxcpSelection || (source == pxcpAuto && CanCopyToClipboard(pxcpSelection)))
        return CopyOrCutSelection(TClipboardAction::Copy, false);
    if (source == pxcpLayer || (source == pxcpAuto && CanCopyToClipboard(pxcpLayer)))
        return CopyOrCutLayers(TClipboardAction::Copy);
    return CopyOrCutImage(TClipboardAction::Copy);
}

bool TPixolanProc::CutToClipboard(TPXCopyPasteType source, bool cutAlpha, bool deleteOnly) {
    if (TPXDocumentClipboard* document = DocumentFor(fView.get(), source))
        return document->Cut(deleteOnly);
    const TClipboardAction action = deleteOnly ? TClipboardAction::Delete : TClipboardAction::Cut;
    if (source == pxcpSelection || (source == pxcpAuto && CanCutToClipboard(pxcpSelection)))
        return CopyOrCutSelection(action, cutAlpha);
    // An automatic cut without a selection ends up with the layers here, in line with
    // CanCutToClipboard. cutAlpha has a meaning for selections only.
    return source == pxcpFullImage ? CopyOrCutImage(action) : CopyOrCutLayers(action);
}

bool TPixolanProc::SelCopyToClip() {
    // Passes a named source in both cases, so this neither goes to a shown document nor considers
    // the layers, unlike pxcpAuto.
    return CopyToClipboard(CanCopyToClipboard(pxcpSelection) ? pxcpSelection : pxcpFullImage);
}

bool TPixolanProc::SelCutToClip(bool cutAlpha) {
    return CutToClipboard(pxcpSelection, cutAlpha);
}

// The image is erased, and an undo step saved, only when the clipboard has it.
bool TPixolanProc::CopyOrCutImage(TClipboardAction action) {
    // Deleting leaves the clipboard alone, so neither CanCopyToClipboard nor the copying is a
    // condition for it.
    if (!PrepareProcBitmap({}) ||
        (action != TClipboardAction::Delete &&
         !(CanCopyToClipboard(pxcpFullImage) && CopyBitmapToClipboard(*fPXBitmap, CopyFor(*this)))))
        return false;
    if (action == TClipboardAction::Copy)
        return true;
    const bool isCut = action == TClipboardAction::Cut;
    BeginImageChange(isCut ? PXMsg_Cut : PXMsg_Clear, isCut ? pxopCutImage : pxopClear).Commit();
    if (TPixolanView* viewer = ViewerOf(*this)) {
        viewer->Blank(/*keepsFile=*/true);
    } else {
        if (fBitmap)
            fBitmap->SetSize(0, 0); // clearing fPXBitmap would only detach it
        else
            fPXBitmap->Clear();
        Update();
    }
    return true;
}

bool TPixolanProc::CopyOrCutSelection(TClipboardAction action, bool cutAlpha) {
    if (!PrepareProcBitmap({}, false))
        return false;
    // `copy.Mask` below is a bare pointer to the mask that `selection` holds, so `selection` has
    // to live until the clearing is done.
    const TSelection selection = GetReSel();
    if (!selection.Active || selection.Rect.IsEmpty())
        return false;
    TClipboardCopy copy = CopyFor(*this);
    copy.Region = selection.Rect;
    copy.Mask = selection.Mask.get();
    copy.Background = ColorToTRGB(Background());
    if (action != TClipboardAction::Delete && !CopyBitmapToClipboard(*fPXBitmap, copy))
        return false;
    if (action == TClipboardAction::Copy)
        return true;

    const bool isCut = action == TClipboardAction::Cut;
    TUnfinished cut = BeginImageChange(isCut ? PXMsg_CutSelection : PXMsg_DeleteSelection,
                                       isCut ? pxopCutSelection : pxopDeleteSelection);
    // Handlers may run while the change begins and may remove the layer, so the bitmap is prepared
    // again. References to it are taken only after this.
    if (!PrepareProcBitmap({}, false))
        return false;
    TPXBitmap& image = *fPXBitmap;
    image.SetAlphaLocation(iaAlphaChannel);
    if (TPixolanView* viewer = ViewerOf(*this); viewer && viewer->EnableAlphaChannel())
        image.AlphaChannel();
    const TKeptPalettes kept(!fAutoConvertFormat);
    // Null both when the caller wants to keep the transparency and when the image has no alpha
    // channel. Only the colours are cleared then.
    TPXBitmap* alpha = cutAlpha ? image.AlphaChannelOpt() : nullptr;
    if (const TPXMask* mask = copy.Mask) {
        alpha ? ClearMasked(image, *mask, copy.Background, 0) : ClearMasked(image, *mask, copy.Background);
    } else {
        // ClearMasked takes the alpha value 0 as an argument. The rectangle needs a second fill
        // for the channel, which is then synchronised by hand.
        FillRegion(image, selection.Rect, copy.Background);
        if (alpha) {
            FillRegion(*alpha, selection.Rect, {});
            alpha->SyncFull();
        }
    }
    cut.Commit();
    TellEdited();
    return true;
}

// ---- Pasting ----

bool TPixolanProc::CanPasteFromClipboard(TPXCopyPasteType target, bool includeImagesAsLayers) {
    if (TPXDocumentClipboard* document = DocumentFor(fView.get(), target))
        return document->CanPaste();
    // Pasting into a selection needs a selection as well as a picture on the clipboard.
    if (target == pxcpSelection && !CanCopyToClipboard(pxcpSelection))
        return false;
    if (target != pxcpLayer)
        return ClipboardHasBitmap();
    TPixolanView* viewer = ViewerOf(*this);
    if (!viewer)
        return false;
    // A plain picture counts as a layer if the caller allows it or if the current layer isn't
    // layer 0. With layer 0 current and includeImagesAsLayers false, a picture alone gives false,
    // and an automatic paste goes on to the selection or the whole image.
    return ClipboardHasLayers() ||
           ((includeImagesAsLayers || viewer->LayersCurrent() > 0) && ClipboardHasBitmap());
}

bool TPixolanProc::PasteFromClipboard(TPXCopyPasteType target, bool mergeAlpha, bool maintainAspectRatio,
                                      bool canStretch) {
    if (TPXDocumentClipboard* document = DocumentFor(fView.get(), target))
        return document->Paste();
    // Layers come first here, whereas copying prefers the selection. A negative result from
    // PasteLayersFromClipboard means that nothing was pasted.
    if (target == pxcpLayer || (target == pxcpAuto && CanPasteFromClipboard(pxcpLayer, false)))
        return PasteLayersFromClipboard() >= 0;
    if (target == pxcpSelection || (target == pxcpAuto && CanCopyToClipboard(pxcpSelection)))
        return PasteIntoSelection(mergeAlpha, maintainAspectRatio, canStretch);
    return DoPasteFromClipboard();
}

bool TPixolanProc::SelPasteFromClip(bool mergeAlpha, bool maintainAspectRatio, bool canStretch) {
    return PasteFromClipboard(CanCopyToClipboard(pxcpSelection) ? pxcpSelection : pxcpFullImage, mergeAlpha,
                              maintainAspectRatio, canStretch);
}

bool TPixolanProc::DoPasteFromClipboard() {
    // The clipboard is read before the change begins, so a failure to get a picture from it
    // returns without starting an undo step.
    const auto pasted = PrepareProcBitmap({}) ? PastedFor(*this) : nullptr;
    if (!pasted)
        return false;
    TUnfinished paste = BeginImageChange(PXMsg_Paste, pxopPasteImage);
    if (!PrepareProcBitmap({}, false)) // a handler may have removed the layer
        return false;
    CheckLegacyBitmap(pasted->PixelFormat());
    // When the current bitmap encapsulates a TBitmap, the new picture is limited to these five
    // formats before it is assigned.
    if (CurrentBitmap()->EncapsulatedFromTBitmap())
        pasted->CheckFormat({px1g, px8p, px8g, px24RGB, px32RGB}, true);
    TPXTurns turns = fPXBitmap->Turns(); // the parameters describe the new picture as it lies
    // All processing objects share this counter, and it is atomic so that two pastes can't draw
    // the same number. The first paste gets 1, the next 2.
    static std::atomic<int> lastPicture = 0;
    turns.Picture = ++lastPicture;
    pasted->SetTurns(turns);
    fPXBitmap->AssignEx(*pasted, false);
    paste.Commit();
    TellEdited();
    return true;
}

// Adapts a piece to the picture that it goes into at `corner`. The picture shines through the piece's soft
// edge, and doesn't become translucent there.
static void MixWithImage(TPXBitmap& piece, TPXBitmap& image, TPoint corner, bool mayWidenImage) {
    // An opaque piece hides what is below it, so there is nothing to mix and only its format is
    // adapted.
    if (!IsTranslucent(piece))
        return AdaptToImage(piece, image, mayWidenImage);
    image.SetAlphaLocation(iaAlphaChannel);
    // The rectangle includes its last column and row: a piece 10 pixels wide at X = 5 covers
    // columns 5 to 14.
    const TPXBitmap below(image,
                          {corner.X, corner.Y, corner.X + piece.Width() - 1, corner.Y + piece.Height() - 1});
    // The mixing works on 24-bit copies. `below` and `piece` keep their own depth, as the loop
    // further down takes unmixed pixels from them.
    TPXBitmap both(below), colors(piece);
    both.SetPixelFormat(px24RGB);
    colors.SetPixelFormat(px24RGB);
    both.MergeWithAlpha(colors, 0, 0);
    both.AlphaChannel()->SyncFull();
    AdaptToImage(both, image, mayWidenImage);
    // Mixed pixels have only 8 bits per channel, so they are used for the soft edge alone.
    if (const TPXPixelFormat format = below.PixelFormat(); format != px1g && format != px8p) {
        AdaptToImage(piece, image, mayWidenImage);
        // Whole bytes for each pixel, such as 24 / 8 = 3. A 1-bit format would give 0 here, and is
        // excluded by the condition above.
        const int pixelSize = PixelFormatBitCount(format) / 8;
        for (int y = 0; y < piece.Height(); ++y) {
            const uint8_t* alpha = piece.AlphaChannel()->Scanline(y);
            // Alpha 0 takes the pixel from `below` and 255 takes it from `piece`, both at full
            // depth. A value between them, such as 128, keeps the mixed pixel.
            for (int x = 0; x < piece.Width(); ++x)
                if (alpha[x] == 0 || alpha[x] == 255)
                    std::copy_n((alpha[x] == 0 ? below : piece).Scanline(y) + x * pixelSize, pixelSize,
                                both.Scanline(y) + x * pixelSize);
        }
    }
    // The caller goes on with `piece`, so the result has to end up there. The piece's former
    // pixels and alpha are gone after this.
    piece.Swap(both);
}

bool TPixolanProc::PasteIntoSelection(bool mergeAlpha, bool maintainAspectRatio, bool canStretch) {
    if (!PrepareProcBitmap({}))
        return false;
    const TSelection selection = GetReSel();
    const auto pasted = selection.Active && !selection.Rect.IsEmpty() ? PastedFor(*this) : nullptr;
    if (!pasted)
        return false;
    TSize size{selection.Rect.Width(), selection.Rect.Height()};
    if (maintainAspectRatio)
        size = CalcFitSize({pasted->Width(), pasted->Height()}, size, false, canStretch);
    // A long, thin picture fitted into a small selection could otherwise come out with a side of 0
    // pixels.
    size = {std::max(size.Width, 1), std::max(size.Height, 1)};
    // A palette has no room for mixed colours.
    ResampleBitmapInPlace(*pasted, size,
                          fPXBitmap->PixelFormat() == px8p ? rfNone
                                                           : PXGlobalSettings().DefaultResampleFilter());

    // Only maintainAspectRatio without canStretch is recorded as fitted. The other three
    // combinations count as stretched.
    TUnfinished paste =
        BeginImageChange(PXMsg_Paste, canStretch || !maintainAspectRatio ? pxopPasteIntoSelectionStretched
                                                                         : pxopPasteIntoSelectionFitted);
    if (!PrepareProcBitmap({}, false))
        return false;
    TPXMask* const mask = selection.Mask.get();
    pasted->SetAlphaLocation(iaAlphaChannel);
    // The view's selection, if it is still there, takes the shape of what is pasted.
    if (TPXMask* shown = fView ? fView->SelectionMask() : nullptr;
        shown && mask && mergeAlpha && pasted->HasAlphaChannel() && shown->Box() == mask->Box()) {
        // This has to happen before MixWithImage, which replaces the alpha channel of `pasted`.
        // The shown mask starts from the one read earlier and is then combined with the alpha,
        // placed at the mask's top left corner.
        shown->Assign(mask);
        shown->CombineWithAlpha(*pasted->AlphaChannel(), mask->X1, mask->Y1, false);
    }
    if (mergeAlpha)
        MixWithImage(*pasted, *fPXBitmap, {selection.Rect.Left, selection.Rect.Top}, fAutoConvertFormat);
    else
        AdaptToImage(*pasted, *fPXBitmap, fAutoConvertFormat);
    if (mask) {
        // No position is passed, as the place in the image comes from the mask. Without a mask,
        // the corner and size are given explicitly.
        pasted->CopyWithMask2(*fPXBitmap, *mask);
    } else {
        pasted->CopyRectTo(*fPXBitmap, 0, 0, selection.Rect.Left, selection.Rect.Top, size.Width, size.Height,
                           true);
    }
    paste.Commit();
    TellEdited();
    return true;
}

bool TPixolanProc::PointPasteFromClip(int x, int y, bool mergeAlpha) {
    const auto pasted = PrepareProcBitmap({}) ? PastedFor(*this) : nullptr;
    if (!pasted)
        return false;
    // With this base, x and y are client coordinates and have to become pixels of the current
    // layer before they are compared with the bitmap's size.
    if (TPixolanView* viewer = ViewerOf(*this); viewer && viewer->SelectionBase == pxsbClientArea) {
        const TPoint pixel = viewer->CurrentLayer()->PixelAt({x, y});
        x = pixel.X;
        y = pixel.Y;
    }
    // The picture may hang over an edge, but must touch the image. One 100 pixels wide is refused
    // at x = -100, and at x = -99 its last column remains.
    if (x >= fPXBitmap->Width() || y >= fPXBitmap->Height() || x <= -pasted->Width() ||
        y <= -pasted->Height())
        return false;
    const TRect area = ClipToBitmap({x, y, x + pasted->Width(), y + pasted->Height()}, *fPXBitmap);
    // `area` excludes its right and bottom edges, while this constructor includes them, hence the
    // -1. For x = -30 and a width of 100 in an image 200 wide, `area` runs from 0 to 70, and the
    // piece gets columns 30 to 99.
    TPXBitmap piece(*pasted, {area.Left - x, area.Top - y, area.Right - x - 1, area.Bottom - y - 1});

    TUnfinished paste = BeginImageChange(PXMsg_Paste, pxopPointPaste);
    if (!PrepareProcBitmap({}, false))
        return false;
    TPXBitmap& image = *fPXBitmap;
    if (mergeAlpha)
        MixWithImage(piece, image, {area.Left, area.Top}, fAutoConvertFormat);
    else
        AdaptToImage(piece, image, fAutoConvertFormat);
    // A 1-bit mask of the image's size, set only inside `area`, tells CopyWithMask2 where the
    // piece goes.
    TPXMask covered;
    covered.AllocateBits(image.Width(), image.Height(), 1);
    covered.SetRectangle(area.Left, area.Top, area.Right - 1, area.Bottom - 1, 1);
    piece.CopyWithMask2(image, covered);
    paste.Commit();
    TellEdited();
    return true;
}

}
