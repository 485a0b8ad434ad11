// The pictures that cameras and phones keep in their DCIM folders, on the device or on its card.
#pragma once

#include <atomic>
#include <vector>

#include "acquisition/front/acquire_types.h"
#include "acquisition/pxxWPD.h"
#include "foundation/definitions/records.h"
#include "platform/events.h"

namespace pixolan {

// A storage that has a DCIM folder.
struct TPXPortableDevicesSource {
    QString Name;
    QString Path;
    QString DeviceID;
    QString DeviceName;
    QString FolderID;
    bool IsDrive = false;
};

// On failure the result is false, and a message box that doesn't block the caller tells the user why.
class TPXDcimAcquire : public TEventSource {
public:
    explicit TPXDcimAcquire(IPXAcquireOwner* owner = nullptr);
    TPXDcimAcquire(const TPXDcimAcquire&) = delete;
    TPXDcimAcquire& operator=(const TPXDcimAcquire&) = delete;

    QString AcquireFormats;             // empty: all known formats
    std::atomic<bool> Aborting = false; // ends a run; a partly copied file is removed
    TPXPortableDeviceLogEvent OnLog;

    // Sources. The list is made on first use and kept. `Refresh` keeps the selected source if it is still
    // there.

    bool Refresh();
    int SourceCount();
    TPXPortableDevicesSource GetSources(int index);
    // `name` is that of the source or of its device. Returns -1 if there is none.
    int SourceNameToIndex(const QString& name);
    int SelectedSource();
    void SetSelectedSource(int index);

    // Reads the first readable picture. `params` may be null.
    bool Acquire(TPXBitmap& bitmap, TIOParams* params);
    // Reads all readable pictures.
    bool Acquire(const TPXMultiCallBack& onGetImage, const TPXProgressEvent& onProgress);
    // Copies all files, including films, into one folder. If a name is taken, the copy becomes "IMG_0001
    // (2).JPG".
    bool CopyImages(const QString& folder, const TPXProgressEvent& onProgress, bool deleteFromSource);
    // Does the work of the three methods above. Bitmap, parameters, handler and folder are all optional.
    bool AcquireEx(bool multiple, TPXBitmap* bitmap, TIOParams* params, const TPXMultiCallBack& onGetImage,
                   const QString& folder, bool deleteFromSource, const TPXProgressEvent& onProgress);

private:
    bool InitDcimSources();
    void AddSourcesOf(const TPXPortableDevice& device);

    IPXAcquireOwner* fOwner;
    TPXPortableDevices fPortableDevices;
    std::vector<TPXPortableDevicesSource> fSources;
    bool fSourcesInitialized = false;
    QString fWhyNotListed; // error of a device that couldn't be opened
    QString fSelectedDeviceID;
    QString fSelectedFolderID;
};

}
