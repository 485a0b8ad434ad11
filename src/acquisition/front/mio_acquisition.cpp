// The scanner and camera methods of the component for lists of images.
#include "acquisition/front/acquisition.h"
#include "io/multi/attached_mview.h"
#include "io/pxmio.h"
#include "platform/desktop/gui_application.h"
#include "viewer/pxview.h"

namespace pixolan {

// Unlike the component for single pictures, this one offers no dialog font and no parameters of
// its own, so those queries yield nothing.
std::shared_ptr<TPXAcquisition> TPixolanMIO::Acquisition() {
    // `DoAcquireBitmap` returns the parameters of the page, and they are handed back to the driver
    // side through the reference. The lambda is copied into the description and thus outlives this
    // call.
    const auto onPage = [this](TPXBitmap& bitmap, TIOParams*& params, int dpiX, int dpiY) {
        params = DoAcquireBitmap(bitmap, dpiX, dpiY);
    };
    return TPXAcquisition::Of(fAcquisition, [&] {
        return TPXAcquiringComponent{.Component = this,
                                     .IsMultiImage = true,
                                     .View = [this] { return dynamic_cast<TPXView*>(fMView); },
                                     .WiaProgress = [this](int percent) { return WiaProgressMIO(percent); },
                                     .TakePage = onPage,
                                     .TellClosed =
                                         [this](bool hasFailed) {
                                             // Set before the event, so that its handler can see
                                             // that the run failed.
                                             if (hasFailed)
                                                 SetAborting(true);
                                             DoAcquireClose();
                                         }};
    });
}

bool TPixolanMIO::SelectAcquireSource(TPXAcquireApis apis, int deviceGlyphHue) {
    return Acquisition()->Front.SelectSource(apis, deviceGlyphHue);
}

bool TPixolanMIO::SetAcquireSource(TPXAcquireApi api, const QString& location) {
    return Acquisition()->Front.SetSource(api, location);
}

bool TPixolanMIO::SetAcquireSource(TPXAcquireApi api, int location) {
    return Acquisition()->Front.SetSource(api, location);
}

TPXAcquireSource TPixolanMIO::SelectedAcquireSource() {
    return Acquisition()->Front.SelectedSource();
}

TPXAcquireParams& TPixolanMIO::AcquireParams() {
    return Acquisition()->Front;
}

TPXTwainParams& TPixolanMIO::TwainParams() {
    return Acquisition()->Twain;
}

TPXDcimAcquire& TPixolanMIO::DCIMParams() {
    return Acquisition()->DCIM;
}

TPXWia& TPixolanMIO::WIAParams() {
    return Acquisition()->Wia();
}

void TPixolanMIO::TwainAcquireClose() {
    Acquisition()->CloseModeless();
}

bool TPixolanMIO::WiaProgressMIO(int percent) {
    const std::weak_ptr<void> alive = fAcquisition.Life();
    SetProgressTask(pxtAcquisition);
    ForDriver([&] { Fire(OnProgress, this, percent); });
    // The order matters: `Aborting` may be read only if the handler has left the component alive.
    return !alive.expired() && !Aborting();
}

// Clears an earlier abort and fixes where the pages go. With five images and image 2 selected, the
// position is 2; with `appendAtEnd`, or without a selection, it is 5. Without an image list it is
// 0.
void TPixolanMIO::BeginAcquiring(bool appendAtEnd) {
    SetAborting(false);
    const int selected = fMView && !appendAtEnd ? fMView->SelectedImage() : -1;
    fTwainNextToInsert = selected >= 0 ? selected : HasImageList() ? List().Count() : 0;
}

bool TPixolanMIO::TwainAcquireOpen() {
    // Held only while the run is opened; afterwards `IsModelessOpen` keeps a second scan out.
    const std::shared_ptr<void> turn = Acquisition()->TakeTurn();
    if (!turn || Acquisition()->IsModelessOpen())
        return false;
    BeginAcquiring(false);
    return Acquisition()->OpenModeless(NativePixelFormat);
}

// Scans on the calling thread and passes each page to the component as it arrives. The result is
// false after a failure, even if some pages have already been added. An open modeless run counts
// as success, and nothing new is started.
bool TPixolanMIO::Acquire(bool appendAtEnd) {
    const std::shared_ptr<TPXAcquisition> acquisition = Acquisition();
    if (acquisition->IsModelessOpen())
        return true;
    std::shared_ptr<void> turn = acquisition->TakeTurn();
    if (!turn)
        return false;
    BeginAcquiring(appendAtEnd);
    SetProgressTask(pxtAcquisition);
    const auto onProgress = [&](void* sender, int percent) {
        if (acquisition->IsOwned())
            ForDriver([&] { Fire(OnProgress, sender, percent); });
    };
    bool hasCome = false;
    // A missing GUI application is an error of the caller and must be reported, but only after the
    // cleanup below. Other standard exceptions just make the result false.
    std::exception_ptr wrongUse;
    try {
        hasCome = acquisition->Front.Acquire(acquisition->PageHandler(), onProgress, NativePixelFormat);
    } catch (const ENoGuiApplication&) {
        wrongUse = std::current_exception();
    } catch (const std::exception&) {
        // The pages before the failure are already in the list.
    }
    // Released before the final events, so that their handlers may start another scan.
    turn.reset();
    // From here on members are used, which is possible only if no handler has destroyed the
    // component.
    if (!acquisition->IsOwned())
        return false;
    if (!hasCome)
        SetAborting(true);
    Update();
    DoFinishWork();
    if (wrongUse)
        std::rethrow_exception(wrongUse);
    return hasCome;
}

}
