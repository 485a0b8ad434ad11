// How an IO component holds its scanners and cameras, which live in a higher folder.
#pragma once

#include <memory>
#include <mutex>

namespace pixolan {

class IPXAcquisition {
public:
    virtual ~IPXAcquisition() = default;

    // From any thread.
    virtual void SetAborting(bool value) = 0;
    // The component goes. A scan that is still on the stack ends, and tells nobody.
    virtual void Disown() = 0;
};

class TPXAcquisitionLink {
public:
    ~TPXAcquisitionLink() {
        if (fAcquisition)
            fAcquisition->Disown();
    }

    // Null until first need.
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
    // Expires with the component, which a handler may destroy in the middle of a scan.
    std::weak_ptr<void> Life() const { return fLife; }

private:
    std::shared_ptr<bool> fLife = std::make_shared<bool>();
    mutable std::mutex fLock;
    std::shared_ptr<IPXAcquisition> fAcquisition;
};

}
