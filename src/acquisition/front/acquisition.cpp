/*
 * Ties one component to its TWAIN, WIA and camera objects and outlives it when a handler destroys
 * it during a scan. Pages, progress and the closing notice travel from the drivers through this
 * object to the component's functions, and each step first checks the shared flag `fIsOwned`.
 */
#include "acquisition/front/acquisition.h"

#include "foundation/definitions/temporarily.h"
#include "platform/controls/messages.h"

namespace pixolan {

std::shared_ptr<TPXAcquisition> TPXAcquisition::Of(TPXAcquisitionLink& link,
                                                   const std::function<TPXAcquiringComponent()>& describe) {
    if (!link.Get())
        link.Set(std::make_shared<TPXAcquisition>(describe()));
    return std::static_pointer_cast<TPXAcquisition>(link.Get());
}

TPXAcquisition::TPXAcquisition(TPXAcquiringComponent component) : fComponent(std::move(component)) {
    Front.AttachedTwainParams = &Twain;
    Front.AttachedDCIMParams = &DCIM;
}

void TPXAcquisition::SetAborting(bool value) {
    Front.Aborting = DCIM.Aborting = value;
}

// The flag falls first, so that the closing run no longer calls into the component.
void TPXAcquisition::Disown() {
    fIsOwned = false;
    SetAborting(true);
    CloseModeless();
}

TPXView* TPXAcquisition::View() const {
    return IsGuiThread() && fIsOwned ? fComponent.View() : nullptr;
}

std::optional<TFont> TPXAcquisition::DialogFont() const {
    return fIsOwned && fComponent.DialogFont ? fComponent.DialogFont() : std::nullopt;
}

TIOParams* TPXAcquisition::Params() const {
    return fIsOwned && fComponent.Params ? fComponent.Params() : nullptr;
}

TPXWia& TPXAcquisition::Wia() {
    if (!fWIA) {
        fWIA = std::make_unique<TPXWia>(this);
        fWIA->OnProgress = [this](int percent) { return fIsOwned && fComponent.WiaProgress(percent); };
    }
    return *fWIA;
}

// A null `params` afterwards tells the driver side that the component and its parameters are gone.
TPXMultiCallBack TPXAcquisition::PageHandler() {
    return [this](TPXBitmap& bitmap, TIOParams*& params, int dpiX, int dpiY) {
        const std::shared_ptr<TPXAcquisition> share = shared_from_this();
        if (fIsOwned)
            ForDriver([&] { fComponent.TakePage(bitmap, params, dpiX, dpiY); });
        if (!fIsOwned)
            params = nullptr;
    };
}

std::shared_ptr<void> TPXAcquisition::TakeTurn() {
    if (fIsAcquiring.exchange(true))
        return nullptr;
    // The pointer only serves as a token: its deleter frees the turn, and `share` keeps the flag
    // alive until then.
    return {this, [share = shared_from_this()](void*) { share->fIsAcquiring = false; }};
}

bool TPXAcquisition::OpenModeless(bool nativePixelFormat) {
    const std::shared_ptr<TPXAcquisition> share = shared_from_this();
    Twain.FreeResources();
    Twain.ForgetLastError();
    const auto onClose = [this] {
        const std::shared_ptr<TPXAcquisition> closing = shared_from_this();
        // Reset before the component is told, so that its handler no longer finds this run in
        // `fgrec`.
        fgrec.reset();
        if (fIsOwned)
            ForDriver([&] { fComponent.TellClosed(Twain.LastError != 0); });
    };
    {
        const TTemporarily opening(fIsOpening, true);
        fgrec = PXTWAINAcquireOpen(Twain, nativePixelFormat, PageHandler(), onClose);
    }
    // If the component was destroyed during the opening, `Disown` ran before `fgrec` was assigned,
    // so the run is closed here.
    if (!fIsOwned)
        CloseModeless();
    return fgrec != nullptr;
}

}
