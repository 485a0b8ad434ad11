// How an IO component holds its scanners and cameras, whose code belongs to a higher folder.
#pragma once

#include <memory>
#include <mutex>

namespace pixolan {

class IPXAcquisition {
public:
    virtual ~IPXAcquisition() = default;

    // Can be called from any thread.
    virtual void SetAborting(bool value) = 0;
    // Called when the component is destroyed. A scan that is still on the stack ends without any notice.
    virtual void Disown() = 0;
};

class TPXAcquisitionLink {
public:
    ~TPXAcquisitionLink() {
        if (fAcquisition)
            fAcquisition->Disown();
    }

    // Returns null until the first use of a device.
    std::shared_ptr<IPXAcquisition> Get() const {
        const std::lock_guard lock(fLock);
        return fAcquisition;
    }
    void Set(std::shared_ptr<IPXAcquisition> acquisition) {
        const std::lock_guard lock(fLock);
        fAcquisition = std::move(acquisition);
    }
    void SetAborting(bool value) const {
        if (const std::shared_ptr<IPXAcquisition> acquisition = Get())
            acquisition->SetAborting(value);
    }
    // Expires with the component, which a handler may destroy during a scan.
    std::weak_ptr<void> Life() const { return fLife; }

private:
    std::shared_ptr<bool> fLife = std::make_shared<bool>();
    mutable std::mutex fLock;
    std::shared_ptr<IPXAcquisition> fAcquisition;
};

}
