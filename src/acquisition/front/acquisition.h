// All that one IO component has for scanners and cameras.
#pragma once

#include "acquisition/imscan.h"
#include "acquisition/pxwia.h"
#include "acquisition/pxxAcquire.h"
#include "acquisition/pxxDCIM.h"
#include "io/component/acquisition_link.h"

namespace pixolan {

// Calls what may destroy the component for a driver, through which nothing may be raised. `IsOwned` tells it.
template <typename Call>
void ForDriver(Call&& call) {
    try {
        call();
    } catch (const EControlDestroyed&) {
    }
}

// The component's side. None of it is called after the component has gone.
struct TPXAcquiringComponent {
    void* Component = nullptr;
    bool IsMultiImage = false;
    std::function<TPXView*()> View;
    std::function<std::optional<TFont>()> DialogFont; // may be empty
    std::function<TIOParams*()> Params;               // may be empty
    TPXWiaOnProgress WiaProgress;
    TPXMultiCallBack TakePage;
    std::function<void(bool hasFailed)> TellClosed; // of the modeless run, and how its last scan ended
};

// A scan lets events through, and any of their handlers may destroy the component. So whoever scans holds a
// share of this, and asks `IsOwned` afterwards.
class TPXAcquisition : public IPXAcquisition,
                       public IPXAcquireOwner,
                       public std::enable_shared_from_this<TPXAcquisition> {
public:
    // That of the link, made on first need.
    static std::shared_ptr<TPXAcquisition> Of(TPXAcquisitionLink& link,
                                              const std::function<TPXAcquiringComponent()>& describe);
    explicit TPXAcquisition(TPXAcquiringComponent component);

    bool IsOwned() const { return fIsOwned; }
    // To the component, while there is one.
    TPXMultiCallBack PageHandler();

    // Not empty for the one caller who may acquire now. A second, from a click or a timer that the first has
    // let through, must leave it alone.
    std::shared_ptr<void> TakeTurn();

    bool IsModelessOpen() const { return fgrec || fIsOpening; }
    bool OpenModeless(bool nativePixelFormat);
    void CloseModeless() { PXTWAINAcquireClose(fgrec); }

    void SetAborting(bool value) override;
    void Disown() override;
    void* Component() const override { return fComponent.Component; }
    bool IsMultiImage() const override { return fComponent.IsMultiImage; }
    TPXView* View() const override;
    std::optional<TFont> DialogFont() const override;
    TIOParams* Params() const override;
    TPXWia& Wia() override;
    void SelectApi(TPXAcquireApi api) override { Front.SetSelectedSourceApi(api); }

private:
    TPXAcquiringComponent fComponent;
    std::atomic<bool> fIsOwned = true;
    std::atomic<bool> fIsAcquiring = false;
    bool fIsOpening = false;
    std::unique_ptr<TPXWia> fWIA;
    std::shared_ptr<TGrec> fgrec;

public:
    TPXAcquireParams Front{this};
    TPXTwainParams Twain{this};
    TPXDcimAcquire DCIM{this};
};

}
