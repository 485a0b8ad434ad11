/*
 * Finds the DCIM folders on connected devices and brings their files to the caller, either as
 * decoded pictures or as copies in a folder. The sources are listed on first use and kept until
 * `Refresh`; the selection is stored as IDs, not as an index into them. The public ways to acquire
 * all lead to `AcquireEx`, which searches the selected folder with its sub-folders and then
 * fetches one file after another. Listing the sources and acquiring share the one
 * `fPortableDevices` with its active device, folder and object list, so a run works on its own
 * copy of that list.
 */
#include <QApplication>
#include <QElapsedTimer>

#include "acquisition/pxxDCIM.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/progress.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "params/io_params.h"
#include "platform/desktop/message_box.h"
#include "platform/files/free_file_name.h"
#include "platform/files/streams.h"

namespace pixolan {

// Returns at once. The box appears when the event loop of the application's thread gets to it, so
// a run on any thread can report an error without waiting for the user.
static void PostErrorBox(const QString& text) {
    const auto show = [text] {
        auto* box = new TMessageBox(QMessageBox::Critical, QApplication::applicationDisplayName(), text,
                                    QMessageBox::Ok, QApplication::activeWindow());
        // Nobody keeps a pointer to the box, so it deletes itself when it is closed.
        box->setAttribute(Qt::WA_DeleteOnClose);
        // Otherwise closing the box could end the application if it is the last window.
        box->setAttribute(Qt::WA_QuitOnClose, false);
        box->open();
    };
    QMetaObject::invokeMethod(qApp, show, Qt::QueuedConnection);
}

// The handler keeps `this`, so the object must stay at its address. The sender passed on is the
// one that `fPortableDevices` reports.
TPXDcimAcquire::TPXDcimAcquire(IPXAcquireOwner* owner) : fOwner(owner) {
    fPortableDevices.OnLog = [this](void* sender, const QString& message) { Fire(OnLog, sender, message); };
}

// The folders at the top level of a device are its storages. Each one with a DCIM folder becomes a
// source, so a device may give several sources or none.
void TPXDcimAcquire::AddSourcesOf(const TPXPortableDevice& device) {
    const std::shared_ptr<IPortableDevice> connection = fPortableDevices.OpenDevice(device.ID);
    if (!fPortableDevices.NavigateToFolderID(device.ID, {}, false, {pxwFolder}))
        return;
    // The indexes stay valid during the loop: the device is already the active one, so
    // `PathToFolderID` doesn't reset the listed objects.
    const int storages = fPortableDevices.ObjectCount();
    for (int index = 0; index < storages; ++index) {
        const QString storage = fPortableDevices.GetObjects(index).FriendlyName;
        const QString path = storage + "\\DCIM\\";
        // With one storage the device "Camera" is listed as "Camera", with two as "Camera Card1"
        // and "Camera Card2". Storages without a DCIM folder count as well.
        const QString name = storages < 2 ? device.FriendlyName : device.FriendlyName + u' ' + storage;
        if (const QString folderID = fPortableDevices.PathToFolderID(device.ID, path); !folderID.isEmpty())
            fSources.push_back({name, path, device.ID, device.FriendlyName, folderID, device.IsDrive});
    }
}

// A list without any source counts as initialized too. If the devices can't be enumerated, the
// flag stays unset and the next call tries again.
bool TPXDcimAcquire::InitDcimSources() {
    if (fSourcesInitialized)
        return true;
    fSources.clear();
    if (!fPortableDevices.RefreshDevices())
        return false;
    // Must be kept now, since the navigation in `AddSourcesOf` clears the last error. It is the
    // message shown later if there is no source to select.
    fWhyNotListed = fPortableDevices.LastError();
    for (int index = 0, count = fPortableDevices.DeviceCount(); index < count; ++index)
        AddSourcesOf(fPortableDevices.GetDevices(index));
    return fSourcesInitialized = true;
}

bool TPXDcimAcquire::Refresh() {
    fSourcesInitialized = false;
    return InitDcimSources();
}

int TPXDcimAcquire::SourceCount() {
    InitDcimSources();
    return int(fSources.size());
}

TPXPortableDevicesSource TPXDcimAcquire::GetSources(int index) {
    // `SourceCount` comes first because it builds the list if need be. An index out of range gives
    // an empty source.
    return index < SourceCount() && index >= 0 ? fSources[size_t(index)] : TPXPortableDevicesSource();
}

// The names of the sources and of their devices are tried first, without regard to case. If
// several sources belong to the named device, the first is returned.
int TPXDcimAcquire::SourceNameToIndex(const QString& name) {
    if (name.isEmpty())
        return -1;
    for (int index = 0; index < SourceCount(); ++index)
        if (QStringList{GetSources(index).Name, GetSources(index).DeviceName}.contains(name,
                                                                                       Qt::CaseInsensitive))
            return index;
    // The name may be a stored drive letter.
    if (name.size() > 2 && name.mid(1, 2) != u":\\")
        return -1;
    const QString drive = name.left(1).toUpper() + (name.size() == 1 ? ":" : "");
    for (int index = 0; index < SourceCount(); ++index)
        if (GetSources(index).Name.startsWith(drive))
            return index;
    return -1;
}

// Looks the stored IDs up in the current list. If nothing was selected or the selection is gone,
// the first source is returned, or -1 if there is none.
int TPXDcimAcquire::SelectedSource() {
    for (int index = 0; index < SourceCount(); ++index)
        if (const TPXPortableDevicesSource source = GetSources(index);
            source.DeviceID.compare(fSelectedDeviceID, Qt::CaseInsensitive) == 0 &&
            source.FolderID.compare(fSelectedFolderID, Qt::CaseInsensitive) == 0)
            return index;
    return fSources.empty() ? -1 : 0;
}

// The owner is switched to this interface even if `index` is invalid; the selection then stays as
// it was.
void TPXDcimAcquire::SetSelectedSource(int index) {
    if (fOwner)
        fOwner->SelectApi(pxaDCIM);
    if (const TPXPortableDevicesSource source = GetSources(index); !source.DeviceID.isEmpty()) {
        fSelectedDeviceID = source.DeviceID;
        fSelectedFolderID = source.FolderID;
    }
}

// Stops at the first file that can be read as a picture. Progress isn't reported for a single
// picture.
bool TPXDcimAcquire::Acquire(TPXBitmap& bitmap, TIOParams* params) {
    return AcquireEx(false, &bitmap, params, {}, {}, false, {});
}

bool TPXDcimAcquire::Acquire(const TPXMultiCallBack& onGetImage, const TPXProgressEvent& onProgress) {
    return AcquireEx(true, nullptr, nullptr, onGetImage, {}, false, onProgress);
}

bool TPXDcimAcquire::CopyImages(const QString& folder, const TPXProgressEvent& onProgress,
                                bool deleteFromSource) {
    return AcquireEx(true, nullptr, nullptr, {}, folder, deleteFromSource, onProgress);
}

static bool Deliver(TStream& file, TPXBitmap* bitmap, TIOParams* params, const TPXMultiCallBack& onGetImage) {
    // Reading goes into a local bitmap, so the caller's bitmap and parameters stay untouched if
    // the file isn't a readable picture.
    TPXBitmap picture;
    TIOParams read;
    if (!picture.Read(file, DetectStreamFormat(file), &read))
        return false;
    if (bitmap)
        HandOverPage(picture, *bitmap);
    if (params)
        params->Assign(read);
    if (onGetImage) {
        // If the page has been handed over to the caller's bitmap, the callback must get that one
        // instead of `picture`.
        TPXBitmap& lent = bitmap ? *bitmap : picture;
        // The callback may set this pointer to parameters of its own. They are filled after it
        // returns, so they must still exist then.
        TIOParams* receivers = nullptr;
        onGetImage(lent, receivers, read.DpiX(), read.DpiY());
        if (receivers)
            receivers->Assign(read);
    }
    return true;
}

// Returns false if the device doesn't deliver the file. Raises if the folder can't take it.
static bool CopyIntoFolder(TPXPortableDevices& devices, const QString& deviceID, const TPXWPDObject& object,
                           const QString& folder, bool deleteFromSource) {
    const QString name = LocalNameForDeviceFile(object.Filename);
    if (name.isEmpty())
        throw EPXException("Unable to copy to: " + folder);
    // Folders of one card may contain files of the same name, so a free name is chosen for each
    // copy.
    const QString target = FreeFileName(AddTrailingPathDelimiter(folder) + name);
    if (devices.CopyFileFromDevice(deviceID, object.ID, target, false, deleteFromSource))
        return true;
    // A folder that can't take this file would probably not take the next ones either, so the run
    // ends. If the device failed, just this file is skipped.
    if (!devices.HasDeviceFailed())
        throw EPXException("Unable to copy to: " + target);
    return false;
}

// The `try` spans the whole function: whatever standard exception comes from the device, the
// decoder, the folder or a handler ends in a message box and a false result. Files that have
// already been copied or delivered stay so.
bool TPXDcimAcquire::AcquireEx(bool multiple, TPXBitmap* bitmap, TIOParams* params,
                               const TPXMultiCallBack& onGetImage, const QString& folder,
                               bool deleteFromSource, const TPXProgressEvent& onProgress) try {
    if (!InitDcimSources())
        return false;
    Aborting = false;
    // The list may have been made before the camera was connected, so an empty one is read once
    // more before giving up.
    if (fSelectedDeviceID.isEmpty() && fSources.empty())
        Refresh();
    if (fSelectedDeviceID.isEmpty()) {
        fSelectedDeviceID = GetSources(0).DeviceID;
        fSelectedFolderID = GetSources(0).FolderID;
    }
    // Handlers may choose another source or refresh the list during the run.
    const QString deviceID = fSelectedDeviceID;
    if (deviceID.isEmpty())
        throw EPXException(fWhyNotListed.isEmpty() ? QString("No device available") : fWhyNotListed);
    // Rounds to the nearest percent: 1 of 3 gives (100 + 1) / 3 = 33, and 2 of 3 gives (200 + 1) /
    // 3 = 67. `count` must not be 0; the calls with `objects.size()` come from within the loop,
    // where there is at least one object.
    const auto report = [&](size_t done, size_t count) {
        if (multiple)
            CallProgressEvent(this, int((done * 100 + count / 2) / count), onProgress);
    };
    report(0, 1);

    // Users empty the card after copying, so all its files are copied. Only pictures, however, are read into
    // memory.
    const QString masks = !AcquireFormats.isEmpty() ? AcquireFormats
                          : folder.isEmpty()        ? GetFileFormatMasks(true, true, false)
                                                    : QString();
    // Held during the whole run, although each fetch below opens the device for itself.
    const std::shared_ptr<IPortableDevice> connection = fPortableDevices.OpenDevice(deviceID);
    if (!connection)
        throw EPXException("Cannot access device: " + fPortableDevices.LastError());
    if (!fPortableDevices.FindFilesOfType(deviceID, fSelectedFolderID, masks, -1))
        throw EPXException("Cannot access device");
    // A file that the device doesn't deliver doesn't stop the others, but is reported at the end.
    QStringList missing;
    // The search succeeds even if a sub-folder can't be read. The error text left behind is the
    // only sign of it.
    if (!fPortableDevices.LastError().isEmpty())
        missing << "a folder";
    // A handler that refreshes the sources clears the object list, so the loop needs its own copy.
    std::vector<TPXWPDObject> objects;
    for (int index = 0; index < fPortableDevices.ObjectCount(); ++index)
        objects.push_back(fPortableDevices.GetObjects(index));
    if (objects.empty() && missing.isEmpty())
        PostErrorBox("No images were found on the specified device.");

    bool hasAny = false;
    size_t index = 0;
    // Copying a film takes minutes, during which the user may want to stop.
    QElapsedTimer sinceReport;
    sinceReport.start();
    // `Fetch` asks this between the blocks of a file, so a long film can be stopped in the middle
    // and the progress handler is called during it. The handler refers to local variables and must
    // not stay in place after the run.
    const TTemporarily<std::function<bool()>> watching(fPortableDevices.GoesOn, [&] {
        constexpr int Pause = 100; // milliseconds
        if (sinceReport.elapsed() >= Pause) {
            report(index, objects.size());
            sinceReport.start();
        }
        return !Aborting;
    });
    // A single acquisition goes on past files that can't be read until one is delivered.
    for (; index < objects.size() && !Aborting && (multiple || !hasAny); ++index) {
        const TPXWPDObject& object = objects[index];
        report(index, objects.size());
        // A file that arrives but isn't a readable picture is passed over without being reported
        // as missing. If there is also a folder, the copy below reports a failure of the device,
        // so that the name isn't listed twice.
        if (bitmap || onGetImage) {
            TMemoryStream file;
            if (fPortableDevices.CopyStreamFromDevice(deviceID, object.ID, file, false))
                hasAny |= Deliver(file, bitmap, params, onGetImage);
            else if (folder.isEmpty())
                missing << object.Filename;
        }
        if (folder.isEmpty())
            continue;
        if (CopyIntoFolder(fPortableDevices, deviceID, object, folder, deleteFromSource))
            hasAny = true;
        else
            missing << object.Filename;
    }
    // -1 if nothing is missing. With three missing files it is 2, and the text reads "Cannot
    // read", the first name, "and 2 more".
    const qsizetype others = missing.size() - 1;
    // Comes after the loop, so that the readable files have arrived before the error is raised. A
    // run that the user stopped, or a single picture that was found, needs no message.
    if (others >= 0 && !Aborting && (multiple || !hasAny))
        throw EPXException("Cannot read " + missing.front() +
                           (others > 0 ? QStringLiteral(" and %1 more").arg(others) : QString()));
    return hasAny && !Aborting;
} catch (const std::exception& error) {
    PostErrorBox("Error encountered retrieving your images: " + QString::fromUtf8(error.what()));
    return false;
}

}
