// A view that shows nothing, and records what it is told
#pragma once

#include <functional>

#include <QStringList>

#include "bitmap/pxxBitmaps.h"
#include "io/component/attached_view.h"

namespace pixolan {

// Offers Bitmap as the only layer and writes the calls that matter to tests into Told, in the
// order in which they come, so a test can compare the whole sequence.
class TFakeView : public TPXAttachedView {
public:
    // Passes true, which means that the view is being destroyed, so that the follower lets go of
    // it.
    ~TFakeView() override {
        if (fFollower)
            fFollower(true);
    }

    TPXBitmap Bitmap;
    QStringList Told;
    // Begins as true, so that it shows when SetModified(false) has been called.
    bool Modified = true;
    bool LoadsAsync = false;

    TControlNumber MessageNumber() override { return fReceiver.Number(); }
    TPXBitmap* FileBitmap() override { return &Bitmap; }
    // Keeps one follower. The returned pointer is a mere token, as unsubscribing clears whatever
    // is there.
    void* SubscribeBitmapChange(std::function<void(bool destroying)> handler) override {
        fFollower = std::move(handler);
        return this;
    }
    void UnsubscribeBitmapChange(void*) override { fFollower = nullptr; }
    bool AsyncLoading() override { return LoadsAsync; }
    void WaitForImageReady() override {}
    int LayersCount() override { return 1; }
    int LayersCurrent() override { return 0; }
    void MoveFileLayer(int, int) override {}
    void DoIONotify(TPXIOWorkType workType) override { Told << "work " + QString::number(workType); }
    void SetProgressTask(TPXTask) override {}
    void UpdateAfterIO() override { Told << "update"; }
    void ImageChange() override { Told << "changed"; }
    void PictureLoaded() override { Told << "loaded"; }
    void SetModified(bool modified) override { Modified = modified; }
    void DoImageSeek(TPXIOSeekDestination, const QString&, int&) override {}
    TColor Background() override { return clWhite; }
    void SetBackground(TColor) override {}
    TPXAttachedPdfViewer* AttachedPdfViewer() override { return nullptr; }

private:
    std::function<void(bool destroying)> fFollower;
    // Messages sent to MessageNumber arrive here and are handled as for a view. Declared last, so
    // that it is destroyed before the members that the handling may use.
    TMessageReceiver fReceiver{[this](const TMessage& message) { HandleIOMessage(*this, message); }};
};

}
