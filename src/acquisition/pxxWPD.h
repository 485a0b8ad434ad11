// Browsing cameras, phones, players and cards, and moving files to and from them.
//
// Members by subject, with their source files in portable/:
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

// No method raises. On failure the result is false, -1 or empty, and `LastError` tells the reason. No device
// stays open between calls. Only one thread at a time may use an object.
//
// In methods that navigate, an empty device ID stands for the active device, and any other ID makes that
// device active. A depth of -1 means no limit; 0 stays in the folder.
class TPXPortableDevices : public TEventSource {
public:
    bool Sorted = true;            // folders first, then by name
    bool HideEmptyDevices = false; // those without a storage
    TPXPortableDeviceLogEvent OnLog;
    // Called while a file is copied from a device. Returning false stops the transfer and removes the partial
    // file.
    std::function<bool()> GoesOn;
    const QString& LastError() const { return fLastError; }
    // Whether the device caused the failure, and not this computer, for example with a full disk.
    bool HasDeviceFailed() const { return fHasDeviceFailed; }

    // Devices. The list is read on first use, and again whenever it is empty.

    bool RefreshDevices();
    int DeviceCount();
    TPXPortableDevice GetDevices(int index);
    int DeviceIDToIndex(const QString& deviceID);
    QString LookupDeviceFriendlyName(const QString& deviceID);
    // Finds a device by name or description, after refreshing the list.
    QString LookupDeviceID(const QString& friendlyName);

    // The objects of the active folder, or those that the last search found

    const QString& ActiveDeviceID() const { return fActiveDeviceID; }
    void SetActiveDeviceID(const QString& deviceID);
    const QString& ActiveFolderID() const { return fActiveFolderID; }
    void SetActiveFolderID(const QString& folderID);

    int ObjectCount();
    TPXWPDObject GetObjects(int index);
    int ObjectIDToIndex(const QString& objectID);
    // Ignores case, but prefers a name in the same case.
    int FilenameToIndex(const QString& fileName);
    bool ObjectIsFolder(const QString& objectID) { return ObjectIsFolder(ObjectIDToIndex(objectID)); }
    bool ObjectIsFolder(int index) { return GetObjects(index).ObjectType == pxwFolder; }

    // An empty folder ID lists the storages.
    bool NavigateToFolderID(const QString& deviceID, const QString& folderID, bool includeSubFolders,
                            TPXWPDObjectTypes types);
    // If no folder is active, the folder is looked up on every device.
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

    // Copying. A move deletes the original only when the complete copy is safely on its disk. Indexes are
    // passed as decimal numbers. A call for several files stops at the first failure and returns -1;
    // otherwise it returns their number.

    // Writes at the stream's position, and then rewinds the stream. If an object has no thumbnail, the whole
    // file is copied.
    bool CopyStreamFromDevice(const QString& deviceID, const QString& objectID, TStream& destination,
                              bool thumbnail);
    bool CopyStreamFromDevice(int index, TStream& destination, bool thumbnail);
    // Replaces an existing file when the copy is complete. Copying a thumbnail never deletes the original. If
    // the device refuses to delete a moved file, the copy stays, and `LastError` tells why.
    bool CopyFileFromDevice(const QString& deviceID, const QString& objectID, const QString& fileName,
                            bool thumbnail, bool moveFile);
    bool CopyFileFromDevice(int index, const QString& fileName, bool thumbnail, bool moveFile);
    int CopyFileFromDevice(const QStringList& indexes, const QString& folder, bool thumbnail, bool moveFile);
    // Fails if the folder already has a file of that name.
    bool CopyFileToDevice(const QString& deviceID, const QString& folderID, const QString& fileName,
                          bool moveFile);
    int CopyFileToDevice(const QString& deviceID, const QString& folderID, const QStringList& fileNames,
                         bool moveFile);
    bool CreateFolderOnDevice(const QString& deviceID, const QString& folderID, const QString& folderName);

    // Returns the number of deleted objects, or -1 if any of them remains. The list of objects is not
    // refreshed.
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
    // Describes the capabilities of the device in lines of text.
    bool EnumDeviceProperties(const QString& deviceID, QStringList& lines);

    // Opening a camera is slow: keep the result while making several calls. Returns null on failure.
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

// Returns a valid local name for a file of a device: the last part of `name`, shortened if necessary. Empty
// if there is none.
QString LocalNameForDeviceFile(const QString& name);
// Implements LoadPortableDeviceFile.
std::unique_ptr<TMemoryStream> FetchDeviceFile(const QString& path);

}
