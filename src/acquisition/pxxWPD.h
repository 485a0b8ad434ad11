// Browsing cameras, phones, players and cards, and moving files to and from them.
//
// By subject, and the file of each in portable/:
//   devices, folders, paths, searches       browsing.cpp
//   copying, creating, deleting             copying.cpp
//   full properties, capability report      inspection.cpp
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include <QStringList>

#include "acquisition/portable/portable_types.h"
#include "io/component/device_paths.h"
#include "platform/events.h"

namespace pixolan {

class IPortableDevice;
class TStream;
struct TDeviceObject;

// Nothing here raises: a failure is False, -1 or an empty result, with its reason in `LastError`. No device
// stays open between calls. One object serves one thread at a time.
//
// An empty device ID stands for the active device where a method navigates; any other becomes the active one.
// A depth of -1 has no limit, and 0 stays in the folder.
class TPXPortableDevices : public TEventSource {
public:
    bool Sorted = true;            // folders first, then by name
    bool HideEmptyDevices = false; // those without a storage
    TPXPortableDeviceLogEvent OnLog;
    // Asked while a file comes from a device. False ends its transfer, and nothing of it stays.
    std::function<bool()> GoesOn;
    const QString& LastError() const { return fLastError; }
    // Whose failure that was: the device's, or one on this side, such as a full disk.
    bool HasDeviceFailed() const { return fHasDeviceFailed; }

    // Devices. The list is read on first need, and again while it is empty.

    bool RefreshDevices();
    int DeviceCount();
    TPXPortableDevice GetDevices(int index);
    int DeviceIDToIndex(const QString& deviceID);
    QString LookupDeviceFriendlyName(const QString& deviceID);
    // By name or description. Refreshes the list.
    QString LookupDeviceID(const QString& friendlyName);

    // The objects of the active folder, or those that the last search found

    const QString& ActiveDeviceID() const { return fActiveDeviceID; }
    void SetActiveDeviceID(const QString& deviceID);
    const QString& ActiveFolderID() const { return fActiveFolderID; }
    void SetActiveFolderID(const QString& folderID);

    int ObjectCount();
    TPXWPDObject GetObjects(int index);
    int ObjectIDToIndex(const QString& objectID);
    // In any case; the same case goes first.
    int FilenameToIndex(const QString& fileName);
    bool ObjectIsFolder(const QString& objectID) { return ObjectIsFolder(ObjectIDToIndex(objectID)); }
    bool ObjectIsFolder(int index) { return GetObjects(index).ObjectType == pxwFolder; }

    // An empty folder ID lists the storages.
    bool NavigateToFolderID(const QString& deviceID, const QString& folderID, bool includeSubFolders,
                            TPXWPDObjectTypes types);
    // While no folder is active, every device is asked for it.
    bool NavigateToFolderID(const QString& folderID, bool includeSubFolders, TPXWPDObjectTypes types);
    // The device may be given by its name, or by a path that begins with "WPD:".
    bool NavigateToFolderPath(const QString& deviceID, const QString& path, bool includeSubFolders,
                              TPXWPDObjectTypes types);
    bool NavigateToFolderPath(const QString& path, bool includeSubFolders, TPXWPDObjectTypes types);
    bool CanNavigateToParent() const;
    bool NavigateToParent();

    // `path` begins with the name of a storage.
    QString PathToFolderID(const QString& deviceID, const QString& path);
    QString PathToFolderID(const QString& path);

    // `fileExtensions` as "*.jpg;*.png".
    bool FindFilesOfType(const QString& deviceID, const QString& folderID, const QString& fileExtensions,
                         int maxDepth);
    bool FindFilesOfType(const QString& folderID, const QString& fileExtensions, int maxDepth);
    // "name" is the whole name, "name*" its beginning, "*name" any part of it.
    bool FindFilesByName(const QString& deviceID, const QString& folderID, const QString& searchText,
                         TPXWPDObjectTypes types, int maxDepth);
    bool FindFilesByName(const QString& folderID, const QString& searchText, TPXWPDObjectTypes types,
                         int maxDepth);

    // Copying. A move deletes only when the whole copy has reached its disk. Lists of indexes hold decimal
    // numbers; a list ends at its first failure with -1, else with the number of its items.

    // Writes from the stream's position on and rewinds it. Without a thumbnail the whole file comes.
    bool CopyStreamFromDevice(const QString& deviceID, const QString& objectID, TStream& destination,
                              bool thumbnail);
    bool CopyStreamFromDevice(int index, TStream& destination, bool thumbnail);
    // Replaces a file of that name when the copy is complete. Nothing is deleted for its thumbnail. Where the
    // device keeps a file that was to be moved, it is copied, and `LastError` says why.
    bool CopyFileFromDevice(const QString& deviceID, const QString& objectID, const QString& fileName,
                            bool thumbnail, bool moveFile);
    bool CopyFileFromDevice(int index, const QString& fileName, bool thumbnail, bool moveFile);
    int CopyFileFromDevice(const QStringList& indexes, const QString& folder, bool thumbnail, bool moveFile);
    // Refuses a name that the folder has already.
    bool CopyFileToDevice(const QString& deviceID, const QString& folderID, const QString& fileName,
                          bool moveFile);
    int CopyFileToDevice(const QString& deviceID, const QString& folderID, const QStringList& fileNames,
                         bool moveFile);
    bool CreateFolderOnDevice(const QString& deviceID, const QString& folderID, const QString& folderName);

    // The number of objects, or -1 when one of them stays. The list of objects is not read again.
    int DeleteFromDevice(const QString& deviceID, const QString& objectID, bool deleteSubObjects);
    int DeleteFromDevice(const QString& deviceID, const QString& objectID, bool deleteSubObjects,
                         QString& resultText);
    int DeleteFromDevice(const QString& deviceID, const QStringList& objectIDs, bool deleteSubObjects);
    int DeleteFromDevice(const QString& deviceID, const QStringList& objectIDs, bool deleteSubObjects,
                         QString& resultText);
    int DeleteFromDevice(const QStringList& indexes, bool deleteSubObjects);
    // Ends the transfers that are running on the active device.
    bool Cancel();

    // Inspection

    bool GetObjectAdvancedProps(const QString& deviceID, const QString& objectID,
                                TPXWPDObjectAdvancedProps& props);
    bool GetObjectAdvancedProps(const QString& objectID, TPXWPDObjectAdvancedProps& props);
    bool GetObjectAdvancedProps(int index, TPXWPDObjectAdvancedProps& props);
    QString LookupObjectFriendlyName(const QString& deviceID, const QString& objectID);
    QString LookupObjectFriendlyName(const QString& objectID);
    // What the device can do, as lines of text.
    bool EnumDeviceProperties(const QString& deviceID, QStringList& lines);

    // Opening a camera takes long: who makes many calls keeps the result meanwhile. Null after a failure.
    std::shared_ptr<IPortableDevice> OpenDevice(const QString& deviceID);

private:
    struct TSearch;
    struct TPathParts;

    void Log(const QString& message);
    // Runs `work` on the open device. False when either fails.
    bool WithDevice(const QString& deviceID, const std::function<void(IPortableDevice&)>& work);
    void Fetch(IPortableDevice& device, const QString& objectID, TStream& destination, bool thumbnail);
    void EnsureDevices();
    void EnsureObjects();
    bool List(const QString& deviceID, const QString& folderID, const TSearch& search);
    bool Find(const QString& deviceID, const QString& folderID, const TSearch& search);
    bool Enumerate(IPortableDevice& device, const QString& folderID, const TSearch& search, int depth,
                   const QString& prefix);
    void SortObjects();
    TPathParts SplitPath(const QString& deviceID, const QString& path);
    QString FindFolder(IPortableDevice& device, const QString& folderID, const QString& rest);
    int Delete(const QString& deviceID, const QStringList& objectIDs, bool deleteSubObjects,
               const QString& logged, QString& resultText);

    std::vector<TPXPortableDevice> fDevices;
    std::vector<TPXWPDObject> fObjects;
    bool fObjectsInitialized = false;
    QString fLastError;
    bool fHasDeviceFailed = false;
    QString fActiveDeviceID;
    QString fActiveFolderID;
};

// What a local file may be called after a name from a device: its last part. Empty when that won't do.
QString LocalNameForDeviceFile(const QString& name);
// What stands behind LoadPortableDeviceFile.
std::unique_ptr<TMemoryStream> FetchDeviceFile(const QString& path);

}
