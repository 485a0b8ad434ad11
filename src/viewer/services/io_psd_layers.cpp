#include "viewer/services/io_psd_layers.h"

#include "bitmap/pxxBitmaps.h"
#include "io/component/layered_view.h"
#include "processing/rows/allocation.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

class TLayeredView final : public IPXLayeredView {
public:
    explicit TLayeredView(TPixolanView& view) : fView(view) {}

    void AssignPSDLayersToView(bool replace, const std::vector<std::unique_ptr<TPXLayer>>& layers,
                               TSize documentSize) override;
    std::vector<TPXLayer*> LayerList() override;
    std::unique_ptr<TPXBitmap> DrawDocument() override;

private:
    TPixolanView& fView;
};

}

void TLayeredView::AssignPSDLayersToView(bool replace, const std::vector<std::unique_ptr<TPXLayer>>& layers,
                                         TSize documentSize) {
    // Without a layer at its corner, the document's area stays as a background.
    std::unique_ptr<TPXImageLayer> area;
    if (layers.front()->PosX() != 0 || layers.front()->PosY() != 0) {
        area = std::make_unique<TPXImageLayer>(nullptr);
        AllocateBitmap(*area->Bitmap(), documentSize.Width, documentSize.Height, px24RGB, clWhite);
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
    {
        const TControlScope lock = fView.LockedUpdate();
        if (replace && fView.AttachedPdfViewer())
            fView.AttachedPdfViewer()->Close();
        if (replace)
            fView.LayersClear(true);
        if (area)
            take(*area);
        for (const auto& layer : layers)
            take(*layer);
    }
    fView.SetLayersCurrentEx(top, false, /*deselectOthers=*/true, true);
}

std::vector<TPXLayer*> TLayeredView::LayerList() {
    std::vector<TPXLayer*> list;
    for (int i = 0; i < fView.LayersCount(); ++i)
        list.push_back(&fView.GetLayer(i));
    return list;
}

std::unique_ptr<TPXBitmap> TLayeredView::DrawDocument() {
    // On white, as other programs expect it, and not on the colour of the view.
    const TPXRectangle all = fView.LayersRect(false, false);
    TPXBitmap drawn;
    AllocateBitmap(drawn, std::max(all.width, 1), std::max(all.height, 1), px24RGB, clWhite);
    fView.LayersDrawTo(drawn, false);
    auto document =
        NewBitmap(std::max(all.x + all.width, 1), std::max(all.y + all.height, 1), px24RGB, clWhite);
    drawn.CopyRectTo(*document, 0, 0, all.x, all.y, drawn.Width(), drawn.Height());
    // One bit a pixel would be a document without layers; a fourth byte would be its transparency.
    const TPXPixelFormat format = fView.GetLayer(0).Bitmap()->PixelFormat();
    document->SetPixelFormat(format == px1g || format == px32RGB ? px24RGB : format);
    return document;
}

void OfferLayersToPSD() {
    SetLayeredViewFactory([](TPXAttachedView* attached) -> std::unique_ptr<IPXLayeredView> {
        auto* view = dynamic_cast<TPixolanView*>(attached);
        return view ? std::make_unique<TLayeredView>(*view) : nullptr;
    });
}

}
