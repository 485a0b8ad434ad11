#include "viewer/services/io_psd_layers.h"

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/pixel_formats.h"
#include "io/component/layered_view.h"
#include "layers/model/layer_look.h"
#include "processing/rows/allocation.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

namespace pixolan {

namespace {

class TLayeredView final : public IPXLayeredView {
public:
    explicit TLayeredView(TPixolanView& view) : fView(view) {}

    void AssignPSDLayersToView(bool replace, const std::vector<std::unique_ptr<TPXLayer>>& layers,
                               TSize documentSize, const std::function<void()>& taken) override;
    std::vector<std::shared_ptr<TPXLayer>> LayerList() override { return fView.SharedLayers(); }
    TDrawnDocument DrawDocument(const std::function<bool(int)>& goesOn) override;

private:
    TPixolanView& fView;
};

}

void TLayeredView::AssignPSDLayersToView(bool replace, const std::vector<std::unique_ptr<TPXLayer>>& layers,
                                         TSize documentSize, const std::function<void()>& taken) {
    const TRect document{0, 0, documentSize.Width, documentSize.Height};
    const TRect lowest = layers.front()->LayerRect();
    QRect all = lowest.ToQt();
    for (const auto& layer : layers)
        if (!layer->IsMask() && !layer->Cropped())
            all |= layer->LayerRect().ToQt();
    // Layers that reach beyond the canvas are cropped to it.
    const bool isWhole = all.size() == document.ToQt().size();
    for (const auto& layer : layers)
        if (replace && !isWhole && !layer->IsMask() &&
            Intersection(layer->LayerRect(), document) != layer->LayerRect())
            layer->SetCropped(true);
    // If no layer fills the document, an empty background keeps its area.
    std::unique_ptr<TPXImageLayer> area;
    if (lowest != document && !(isWhole && lowest.Left == 0 && lowest.Top == 0)) {
        area = std::make_unique<TPXImageLayer>(nullptr);
        AllocateBitmap(*area->Bitmap(), documentSize.Width, documentSize.Height, px24RGB, clWhite, 0);
        area->SetLocked(true);
    }
    int top = 0;
    auto take = [&, intoLayer0 = replace](TPXLayer& source) mutable {
        constexpr TPixolanView::TNewLayer Empty{
            .PosX = 0, .PosY = 0, .Width = 1, .Height = 1, .AssignDefaults = false, .SelLayer = false};
        const int index = std::exchange(intoLayer0, false) ? 0 : fView.LayersAddEx(Empty);
        if (!source.IsMask())
            top = index;
        if (fView.LegacyBitmap())
            fView.GetLayer(index).Assign(source);
        else
            fView.GetLayer(index).Swap(source);
    };
    const TControlScope lock = fView.LockedUpdate();
    const int countBefore = fView.LayersCount();
    if (replace && fView.AttachedPdfViewer())
        fView.AttachedPdfViewer()->Close();
    if (replace) {
        ForgetStepsToOtherFile(fView);
        fView.LayersClear(false);
        fView.GetLayer(0).SetDefaults(); // its picture is replaced below
    }
    if (area)
        take(*area);
    for (const auto& layer : layers)
        take(*layer);
    if (replace)
        fView.GetLayer(0).SetLocked(true); // like every background; the next picture is opened into it
    fView.SetLayersCurrentEx(top, false, /*deselectOthers=*/true, true);
    taken();
    // Only now do the component's parameters describe the document again.
    for (int i = replace ? fView.LayersCount() : countBefore; i < fView.LayersCount(); ++i) {
        fView.BringFromElsewhere(fView.GetLayer(i));
        fView.GetLayer(i).InvalidateCache();
    }
}

static bool IsGreyPicture(TPXLayer& layer) {
    return layer.Kind() == pxlkImage && GreyFormats.Has(layer.Bitmap()->PixelFormat()) &&
           !HasEffects(layer) && layer.ScaledBorderWidth(1) == 0;
}

// Returns the format of the background with a few exceptions. A document with one bit per pixel can't have
// layers, a fourth byte would be its transparency, and greys and palettes have no room for the colours of
// other layers.
static TPXPixelFormat DocumentFormat(TPixolanView& view) {
    const TPXPixelFormat format = view.GetLayer(0).Bitmap()->PixelFormat();
    if (format == px1g || format == px8p || format == px32RGB)
        return px24RGB;
    if (!GreyFormats.Has(format))
        return format;
    for (int i = 0; i < view.LayersCount(); ++i)
        if (TPXLayer& layer = view.GetLayer(i); !layer.IsMask() && !IsGreyPicture(layer))
            return format == px8g ? px24RGB : px48RGB;
    return format == px8g ? px8g : px16g;
}

// Colours of the screen can't be converted back into the same inks. Where nothing covers the background, the
// document gets the background's own.
static void RestoreInks(TPXBitmap& document, TPXLayer& merged, TPXLayer& background) {
    const TPXBitmap& inks = *background.Bitmap();
    if (inks.PixelFormat() != document.PixelFormat() ||
        !TPXPixelFormats{pxCMYK, pxCIELab}.Has(inks.PixelFormat()) || !LooksLikeItsBitmap(background))
        return;
    const auto shown = AsShown(inks);
    const TRect place = background.LayerRect(), all = merged.LayerRect(), both = Intersection(place, all);
    const int size = inks.BitCount() / 8;
    for (int y = both.Top; y < both.Bottom; ++y) {
        const TRGB* color = merged.Bitmap()->Row<TRGB>(y - all.Top) + (both.Left - all.Left);
        const TRGB* own = shown->Row<TRGB>(y - place.Top) + (both.Left - place.Left);
        const uint8_t* from = inks.Scanline(y - place.Top) + int64_t(both.Left - place.Left) * size;
        uint8_t* to = document.Scanline(y - all.Top) + int64_t(both.Left - all.Left) * size;
        for (int x = both.Left; x < both.Right; ++x, ++color, ++own, from += size, to += size)
            if (*color == *own)
                std::copy_n(from, size, to);
    }
}

TLayeredView::TDrawnDocument TLayeredView::DrawDocument(const std::function<bool(int)>& goesOn) {
    // Merged on white, not on the view's background colour.
    const auto merged = fView.MergedStack(clWhite, goesOn);
    if (!merged)
        return {};
    const TRect all = merged->LayerRect();
    auto document = std::make_unique<TPXBitmap>(*merged->Bitmap());
    document->SetPixelFormat(DocumentFormat(fView));
    RestoreInks(*document, *merged, fView.GetLayer(0));
    return {std::move(document), {all.Left, all.Top}};
}

void OfferLayersToPSD() {
    SetLayeredViewFactory([](TPXAttachedView* attached) -> std::unique_ptr<IPXLayeredView> {
        auto* view = dynamic_cast<TPixolanView*>(attached);
        return view ? std::make_unique<TLayeredView>(*view) : nullptr;
    });
}

}
