// The scanner and camera objects of one IO component.
#pragma once

#include "acquisition/imscan.h"
#include "acquisition/pxwia.h"
#include "acquisition/pxxAcquire.h"
#include "acquisition/pxxDCIM.h"
#include "io/component/acquisition_link.h"

namespace pixolan {

// Runs a handler on behalf of a driver, through which no exception may pass. If the handler destroys the
// component, `IsOwned` is false afterwards.
template <typename Call>
void ForDriver(Call&& call) {
    try {
        call();
    } catch (const EControlDestroyed&) {
    }
}

// What the component provides. None of the functions is called after the component has been destroyed.
struct TPXAcquiringComponent {
    void* Component = nullptr;
    bool IsMultiImage = false;
    std::function<TPXView*()> View;
    std::function<std::optional<TFont>()> DialogFont; // may be empty
    std::function<TIOParams*()> Params;               // may be empty
    TPXWiaOnProgress WiaProgress;
    TPXMultiCallBack TakePage;
    // Called when the modeless run has closed; `hasFailed` tells how its last scan ended.
    std::function<void(bool hasFailed)> TellClosed;
};

// Events are handled during a scan, and any handler may destroy the component. Code that scans therefore
// holds a shared pointer to this object, and checks `IsOwned` afterwards.
class TPXAcquisition : public IPXAcquisition,
                       public IPXAcquireOwner,
                       public std::enable_shared_from_this<TPXAcquisition> {
public:
    // Returns the object of the link, which is created on first use.
    static std::shared_ptr<TPXAcquisition> Of(TPXAcquisitionLink& link,
                                              const std::function<TPXAcquiringComponent()>& describe);
    explicit TPXAcquisition(TPXAcquiringComponent component);

    bool IsOwned() const { return fIsOwned; }
    // Returns a handler that passes pages to the component while that exists.
    TPXMultiCallBack PageHandler();

    // Returns null while another acquisition holds the turn. A click or a timer that is handled during a scan
    // may start a second one, which must then give up.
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
