// The pictures that cameras and phones keep in their DCIM folders, on the device or on its card.
#pragma once

#include <atomic>
#include <vector>

#include "acquisition/front/acquire_types.h"
#include "acquisition/pxxWPD.h"
#include "foundation/definitions/records.h"
#include "platform/events.h"

namespace pixolan {

// A storage that has such a folder.
struct TPXPortableDevicesSource {
    QString Name;
    QString Path;
    QString DeviceID;
    QString DeviceName;
    QString FolderID;
    bool IsDrive = false;
};

// What goes wrong is told to the user in a message box, for which nobody waits, and the result is False.
class TPXDcimAcquire : public TEventSource {
public:
    explicit TPXDcimAcquire(IPXAcquireOwner* owner = nullptr);
    TPXDcimAcquire(const TPXDcimAcquire&) = delete;
    TPXDcimAcquire& operator=(const TPXDcimAcquire&) = delete;

    QString AcquireFormats;             // "*.jpg;*.png"; empty: all that are known
    std::atomic<bool> Aborting = false; // ends a run; nothing stays of a file on its way
    TPXPortableDeviceLogEvent OnLog;

    // Sources. The list is made on first need and kept; the selected one is found again after `Refresh`.

    bool Refresh();
    int SourceCount();
    TPXPortableDevicesSource GetSources(int index);
    // By the name of the source or of its device; -1 for none.
    int SourceNameToIndex(const QString& name);
    int SelectedSource();
    void SetSelectedSource(int index);

    // The first picture that can be read. `params` may be null.
    bool Acquire(TPXBitmap& bitmap, TIOParams* params);
    // All that can be read.
    bool Acquire(const TPXMultiCallBack& onGetImage, const TPXProgressEvent& onProgress);
    // All files, films too, into one folder. None takes the place of another: "IMG_0001 (2).JPG".
    bool CopyImages(const QString& folder, const TPXProgressEvent& onProgress, bool deleteFromSource);
    // What the three are made of; each of bitmap, parameters, handler and folder may be missing.
    bool AcquireEx(bool multiple, TPXBitmap* bitmap, TIOParams* params, const TPXMultiCallBack& onGetImage,
                   const QString& folder, bool deleteFromSource, const TPXProgressEvent& onProgress);

private:
    bool InitDcimSources();
    void AddSourcesOf(const TPXPortableDevice& device);

    IPXAcquireOwner* fOwner;
    TPXPortableDevices fPortableDevices;
    std::vector<TPXPortableDevicesSource> fSources;
    bool fSourcesInitialized = false;
    QString fWhyNotListed; // of a device that couldn't be opened
    QString fSelectedDeviceID;
    QString fSelectedFolderID;
};

}
