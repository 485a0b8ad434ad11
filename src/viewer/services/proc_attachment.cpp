// The view as the processing component sees it.
#include "bitmap/mask/mask.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

class TProcessedPixolanView : public TPXProcessedView {
public:
    explicit TProcessedPixolanView(TPixolanView& view) : fView(view) {}

    TPXView* View() override { return &fView; }
    TPXBitmap* GetPXBitmap() override { return fView.GetPXBitmap(); }
    void* SubscribeBitmapChange(std::function<void(bool destroying)> handler) override {
        return fView.SubscribeBitmapChange(std::move(handler));
    }
    void UnsubscribeBitmapChange(void* subscription) override { fView.UnsubscribeBitmapChange(subscription); }
    void WaitForImageReady() override { fView.WaitForImageReady(); }
    void ImageEdited() override {
        fView.SetUpdateReason(pxurImageEdited);
        fView.Update();
        fView.ImageChange(1);
    }
    void UndoneOrRedone() override {
        fView.Update();
        fView.ImageChange(4);
    }
    void RepaintAround(TPoint center, int radius) override {
        const int x = fView.XBmp2Scr(center.X), y = fView.YBmp2Scr(center.Y);
        const int reach = RoundCoordinate(fView.Zoom() / 100 * (radius + 1.0));
        fView.UpdateRect({x - reach, y - reach, x + reach + 1, y + reach + 1}, false);
    }
    void SetProgressTask(TPXTask task) override { fView.SetProgressTask(task); }
    TColor Background() override { return fView.Background(); }
    void SetBackground(TColor color) override { fView.SetBackground(color); }
    void LeaveLegacyBitmap() override { fView.SetLegacyBitmap(false); }
    bool Selected() override { return fView.Selected(); }
    TPXMask* SelectionMask() override { return &fView.SelectionMask(); }
    bool HasLayers() override { return true; }
    int LayersCount() override { return fView.LayersCount(); }
    int LayersCurrent() override { return fView.LayersCurrent(); }
    TPXBitmap* LayerBitmap(int index) override {
        TPXLayer& layer = fView.GetLayer(index);
        return layer.Kind() == pxlkImage ? layer.Bitmap() : nullptr;
    }

private:
    TPixolanView& fView;
};

}

void TPixolanProc::SetAttachedPixolan(TPXView* view) {
    auto* viewer = dynamic_cast<TPixolanView*>(view);
    AttachView(viewer ? std::make_unique<TProcessedPixolanView>(*viewer) : nullptr);
}

}
