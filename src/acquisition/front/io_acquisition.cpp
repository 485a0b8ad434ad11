// The scanner and camera methods of the component for single pictures.
#include "acquisition/front/acquisition.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "io/pixolanio.h"
#include "viewer/pxview.h"

namespace pixolan {

// The description is built on the first call only. Its functions hold a plain pointer to this
// component, which is why `TPXAcquisition` stops calling them once it is disowned.
std::shared_ptr<TPXAcquisition> TPixolanIO::Acquisition() {
    return TPXAcquisition::Of(fAcquisition, [this] {
        return TPXAcquiringComponent{
            .Component = this,
            .View = [this] { return dynamic_cast<TPXView*>(fPixolanView); },
            .DialogFont = [this] { return PreviewFontEnabled ? std::optional(PreviewFont) : std::nullopt; },
            .Params = [this] { return &Params(); },
            .WiaProgress = [this](int percent) { return WiaProgress(percent); },
            .TakePage = std::bind_front(&TPixolanIO::DoAcquireBitmap, this),
            .TellClosed =
                [this](bool hasFailed) {
                    // The abort flag is set before the event, so that a handler can tell a failed
                    // run from a completed one.
                    if (hasFailed)
                        SetAborting(true);
                    DoAcquireClose();
                }};
    });
}

bool TPixolanIO::SelectAcquireSource(TPXAcquireApis apis, int deviceGlyphHue) {
    return Acquisition()->Front.SelectSource(apis, deviceGlyphHue);
}

bool TPixolanIO::SetAcquireSource(TPXAcquireApi api, const QString& location) {
    return Acquisition()->Front.SetSource(api, location);
}

bool TPixolanIO::SetAcquireSource(TPXAcquireApi api, int location) {
    return Acquisition()->Front.SetSource(api, location);
}

TPXAcquireSource TPixolanIO::SelectedAcquireSource() {
    return Acquisition()->Front.SelectedSource();
}

TPXAcquireParams& TPixolanIO::AcquireParams() {
    return Acquisition()->Front;
}

TPXTwainParams& TPixolanIO::TwainParams() {
    return Acquisition()->Twain;
}

TPXDcimAcquire& TPixolanIO::DCIMParams() {
    return Acquisition()->DCIM;
}

TPXWia& TPixolanIO::WIAParams() {
    return Acquisition()->Wia();
}

void TPixolanIO::TwainAcquireClose() {
    Acquisition()->CloseModeless();
}

bool TPixolanIO::TwainAcquireOpen() {
    // The turn covers only the opening and is given back on return. From then on, `IsModelessOpen`
    // is what blocks another scan.
    const std::shared_ptr<void> turn = Acquisition()->TakeTurn();
    if (!turn || Acquisition()->IsModelessOpen() || !fPixolanView)
        return false;
    const bool nativePixelFormat = NativePixelFormat();
    SetAborting(false);
    return Acquisition()->OpenModeless(nativePixelFormat);
}

bool TPixolanIO::WiaProgress(int percent) {
    // The handler may destroy this component, so its life is watched from outside. `expired` must
    // be tested first, because `Aborting` reads a member. A false result asks the driver to stop.
    const std::weak_ptr<void> alive = fAcquisition.Life();
    SetProgressTask(pxtAcquisition);
    ForDriver([&] { DoProgress(this, percent); });
    return !alive.expired() && !Aborting();
}

// A TWAIN run that only shows the settings counts as a dialog, too, even if `VisibleDialog` is
// off.
static bool ShowsDialog(TPXAcquisition& acquisition) {
    return acquisition.Front.VisibleDialog() ||
           (acquisition.Front.SelectedSourceApi() == pxaTwain && acquisition.Twain.ShowSettingsOnly);
}

// Scans one page into a separate bitmap and swaps it in on success. On the GUI thread, a scan
// without a dialog is queued if possible and then runs through this method again on a worker; the
// result true then means only that it was accepted.
bool TPixolanIO::Acquire(bool resetParams) {
    const std::shared_ptr<TPXAcquisition> acquisition = Acquisition();
    if (!CalledFromWorkerThread()) {
        if (acquisition->IsModelessOpen())
            return true;
        const bool showsDialog = ShowsDialog(*acquisition);
        if (!acquisition->IsOwned())
            return false;
        if (!showsDialog && Queued([=, this] { Acquire(resetParams); }))
            return true;
        WaitThreads(false);
    }
    // Taken only after the attempt to queue, because the queued call takes its own turn.
    std::shared_ptr<void> turn = acquisition->TakeTurn();
    if (!turn)
        return false;
    QStringList reasons;
    // Every way out after the turn was taken passes through here, so that the work is always
    // reported as finished. The turn is released first, which lets a handler of that event start
    // the next scan. If the component is gone, none of its members is touched.
    const auto finish = [&](bool hasCome) {
        turn.reset();
        if (acquisition->IsOwned()) {
            if (!hasCome)
                RunOperation([&] {
                    for (const QString& reason : reasons)
                        ReportFailureReason(reason);
                    SetAborting(true);
                });
            ForDriver([&] { DoFinishWork(pxftAfterAcquire); });
        }
        return hasCome;
    };
    ClearAborting();
    if (Aborting() || !PrepareBitmap(false, {}, false))
        return finish(false);

    // The page and its parameters are built separately, so that a paper jam or a cancel leaves the old
    // picture.
    TPXBitmap page;
    TIOParams params;
    // Works on a copy, so resetting or filling in the parameters leaves those of the current
    // picture alone until the page is accepted.
    params.Assign(Params());
    if (resetParams)
        params.SetDefaultParams();
    params.ForgetLastFile({});
    // Ownership is tested again after the handler, and before `Aborting`, which must not be read
    // from a destroyed component.
    const auto onProgress = [&](void* sender, int percent) {
        if (acquisition->IsOwned())
            ForDriver([&] { DoProgress(sender, percent); });
        // A request to stop may have arrived just before the front end cleared its flag.
        if (!acquisition->IsOwned() || Aborting())
            acquisition->SetAborting(true);
    };
    const auto announce = [&](TPXBitmap& picture) {
        bool handled = false;
        ForDriver([&] { FireAcquireBitmap(picture, params.DpiX(), params.DpiY(), handled); });
        if (acquisition->IsOwned() && AutoAdjustDPI && acquisition->Front.SelectedSourceApi() == pxaTwain)
            AdjustDPI(picture);
    };
    bool hasCome = false;
    try {
        const bool nativePixelFormat = NativePixelFormat();
        DoStartWork(pxftBeforeAcquire);
        {
            // Gathers the failure texts while the scan runs. They are copied to `reasons` before
            // this object goes out of scope, because `finish` needs them later.
            const TFailureReasons collected;
            // A page that arrives after the component was destroyed counts as no page.
            hasCome = acquisition->Front.Acquire(page, &params, onProgress, nativePixelFormat) &&
                      acquisition->IsOwned();
            reasons = collected.Texts;
        }
        // A dialog that only changes settings succeeds without a page.
        if (hasCome && !page.IsEmpty()) {
            // A worker must not touch the view's bitmap, so its handler is called before the page is handed
            // over.
            const bool isWorker = CalledFromWorkerThread();
            hasCome = PrepareBitmap(false, {}, false) && ReplacePicture([&](TPXBitmap& picture) {
                          Params().Assign(params);
                          // The name is only the scanner's caption for the page, not that of a file that
                          // contains it.
                          PictureSource.OtherFile = params.Filename;
                          page.SwitchTo(picture);
                          picture.SetModified(true);
                          if (isWorker)
                              announce(picture);
                      });
            // On the GUI thread the event comes after the replacement, so a handler sees the new
            // page as the component's picture. It may destroy the component, so ownership is
            // tested before the call and again before `Update`.
            if (hasCome && !isWorker && acquisition->IsOwned()) {
                announce(*PXBitmap());
                if (acquisition->IsOwned())
                    Update();
            }
        }
    } catch (...) {
        // The turn is freed and the end reported before the exception goes on to the caller.
        finish(false);
        throw;
    }
    return finish(hasCome);
}

}
