// Moving files to and from a device. Nothing is deleted before its copy is safe.
#include <climits>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QSet>

#include "acquisition/pxxWPD.h"
#include "foundation/desktop/file_names.h"
#include "platform/files/files.h"
#include "platform/files/free_file_name.h"
#include "platform/files/native_names.h"
#include "platform/portable/portable_devices.h"

namespace pixolan {

// Devices may use either separator. Without one the result is -1, and adding 1 gives 0, the start
// of the name.
static qsizetype LastDelimiter(const QString& path) {
    return std::max(path.lastIndexOf(u'/'), path.lastIndexOf(u'\\'));
}

// Makes a name that can be appended to a local folder. Anything before the last separator is
// dropped, so a name from the device can't lead into another folder. The result is empty if
// nothing usable is left, which callers must check.
QString LocalNameForDeviceFile(const QString& name) {
    const QString last = name.mid(LastDelimiter(name) + 1);
    if (last == u"." || last == u".." || last.contains(QChar(0)))
        return {};
    QString stem = ExtractFileNameNoExt(last);
    const QString extension = last.mid(stem.size());
    // The limit applies to the encoded bytes, not to characters, so the name is measured again
    // after each cut. With UTF-8 and a limit of 255, 200 letters "ä" and ".jpg" take 404 bytes;
    // 125 letters remain, with 254 bytes. The extension is kept, and a surrogate pair is removed
    // as a whole.
    while (!stem.isEmpty() && NativeName(stem + extension).size() > NAME_MAX)
        stem.chop(stem.back().isLowSurrogate() ? 2 : 1);
    return stem + extension;
}

// Compares the identity of the files instead of their paths, so links to the same file are
// recognized too. The result is false if either can't be examined, as with a target that doesn't
// exist yet.
static bool IsSameFile(const QString& a, const QString& b) {
    struct stat first {};
    struct stat second {};
    return stat(NativeName(a).constData(), &first) == 0 && stat(NativeName(b).constData(), &second) == 0 &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

// The name of a new file is on the disk only after its folder has been written there, too.
static void SyncFolderOf(const QString& fileName) {
    // The name is made absolute first, so that a bare file name also has a folder to open. Errors
    // are ignored here.
    const int folder =
        open(NativeName(ExtractFilePath(AbsoluteName(fileName))).constData(), O_RDONLY | O_CLOEXEC);
    if (folder >= 0) {
        fsync(folder);
        close(folder);
    }
}

// The date of the file may be the only record of when a film was taken.
static void KeepDate(const QString& fileName, const QDateTime& modified) {
    // A missing date, or one not after the start of 1970, is taken as unknown, and the copy keeps
    // the time of copying.
    if (!modified.isValid() || modified.toSecsSinceEpoch() <= 0)
        return;
    // The first entry is the time of access, which is left alone; the second is the time of
    // modification, in whole seconds.
    const timespec times[] = {{0, UTIME_OMIT}, {time_t(modified.toSecsSinceEpoch()), 0}};
    utimensat(AT_FDCWD, NativeName(fileName).constData(), times, 0);
}

// Text that isn't a number gives -1, for which `GetObjects` returns an empty object.
static int IndexOf(const QString& text) {
    bool isNumber = false;
    const int index = text.toInt(&isNumber);
    return isNumber ? index : -1;
}

void TPXPortableDevices::Fetch(IPortableDevice& device, const QString& objectID, TStream& destination,
                               bool thumbnail) {
    Log("Content: Valid");
    // If the device has no thumbnail for the object, the whole file is delivered instead.
    const QByteArray small = thumbnail ? device.Thumbnail(objectID) : QByteArray();
    if (small.isEmpty())
        ReadDeviceFile(device, objectID, [&](const uint8_t* bytes, int64_t count) {
            // Asked before each block is written. The cancellation is raised as an error of the
            // device, so `WithDevice` reports it as such and `CopyIntoFolder` doesn't blame the
            // folder.
            if (GoesOn && !GoesOn())
                throw EDeviceError(ECANCELED);
            destination.WriteBuffer(bytes, count);
        });
    else
        destination.WriteBytes(small);
    Log("Stream: Valid");
    // Lets the caller read from the start without having to rewind.
    destination.SetPosition(0);
}

// If this returns false, `destination` may already have received part of the file.
bool TPXPortableDevices::CopyStreamFromDevice(const QString& deviceID, const QString& objectID,
                                              TStream& destination, bool thumbnail) {
    fLastError.clear();
    return WithDevice(deviceID,
                      [&](IPortableDevice& device) { Fetch(device, objectID, destination, thumbnail); });
}

// The index refers to the listed objects of the active device. If nothing is listed yet, the
// active folder is read first.
bool TPXPortableDevices::CopyStreamFromDevice(int index, TStream& destination, bool thumbnail) {
    return CopyStreamFromDevice(fActiveDeviceID, GetObjects(index).ID, destination, thumbnail);
}

bool TPXPortableDevices::CopyFileFromDevice(const QString& deviceID, const QString& objectID,
                                            const QString& fileName, bool thumbnail, bool moveFile) {
    fLastError.clear();
    return WithDevice(deviceID, [&](IPortableDevice& device) {
        const TDeviceObject object = device.Object(objectID);
        // On a mounted drive, the target may be the very file that is to be copied. With
        // `moveFile`, deleting the source would then delete the only copy.
        if (IsSameFile(object.LocalName, fileName))
            throw EFileError("Cannot replace", fileName, EEXIST);
        TFileReplacement file(fileName);
        Fetch(device, objectID, file.Stream(), thumbnail);
        // Reached only after the whole file has arrived, since `Fetch` raises on an error or a
        // cancellation.
        file.Commit();
        // The date is set by name, so the file must have its final name by now.
        KeepDate(fileName, object.Modified);
        // A thumbnail doesn't replace the original, so the file on the device stays even if a move
        // was asked for.
        if (moveFile && !thumbnail) {
            // Must come before the deletion. After a power failure in between, the file would
            // otherwise be gone from the device while its copy has no name on the disk.
            SyncFolderOf(fileName);
            // The result isn't checked: the copy is complete, so the call succeeds even if the
            // original can't be deleted. The reason is then in `fLastError`.
            DeleteFromDevice(deviceID, objectID, true);
        }
    });
}

bool TPXPortableDevices::CopyFileFromDevice(int index, const QString& fileName, bool thumbnail,
                                            bool moveFile) {
    return CopyFileFromDevice(fActiveDeviceID, GetObjects(index).ID, fileName, thumbnail, moveFile);
}

// Stops at the first failure and returns -1; files copied before stay, and with `moveFile` their
// originals may be gone. The indexes remain valid during a move because deleting doesn't change
// the list of objects.
int TPXPortableDevices::CopyFileFromDevice(const QStringList& indexes, const QString& folder, bool thumbnail,
                                           bool moveFile) {
    const std::shared_ptr<IPortableDevice> connection = OpenDevice(fActiveDeviceID);
    QSet<QString> written;
    for (const QString& index : indexes) {
        const TPXWPDObject object = GetObjects(IndexOf(index));
        const QString name = LocalNameForDeviceFile(object.Filename);
        if (name.isEmpty())
            return -1;
        // A search may find files of the same name in several folders.
        QString target = AddTrailingPathDelimiter(folder) + name;
        // Only names written by this call are avoided; a file that was there before is replaced.
        // Names are compared without case, as "A.JPG" and "a.jpg" are one file on some file
        // systems.
        if (written.contains(target.toCaseFolded()))
            target = FreeFileName(target);
        if (!CopyFileFromDevice(fActiveDeviceID, object.ID, target, thumbnail, moveFile))
            return -1;
        written.insert(target.toCaseFolded());
    }
    return int(indexes.size());
}

bool TPXPortableDevices::CopyFileToDevice(const QString& deviceID, const QString& folderID,
                                          const QString& fileName, bool moveFile) {
    if (deviceID.isEmpty() || folderID.isEmpty())
        return false;
    fLastError.clear();
    const bool copied = WithDevice(deviceID, [&](IPortableDevice& device) {
        Log("Copying " + fileName + " to folder: " + folderID);
        // Opened within the work, so that a missing local file also ends as a false result with
        // its message.
        TFileStream source(fileName, fmOpenRead);
        Log("Stream: Valid");
        try {
            device.Write(folderID, ExtractFileName(fileName), source);
        } catch (const EDeviceError& error) {
            Log(QStringLiteral("Write failure: %1").arg(error.Code));
            Log("Commit failure!");
            // Passed on after logging, so that `WithDevice` records the error and the source file
            // isn't deleted.
            throw;
        }
        Log(QStringLiteral("Bytes read: %1").arg(source.Size()));
        Log("File copied");
    });
    // The stream was closed at the end of the work above, and the original is removed only if the
    // device took the whole file without an error.
    if (copied && moveFile)
        unlink(NativeName(fileName).constData());
    return copied;
}

// Stops at the first file that fails. Those before it are on the device by then and, with
// `moveFile`, no longer here.
int TPXPortableDevices::CopyFileToDevice(const QString& deviceID, const QString& folderID,
                                         const QStringList& fileNames, bool moveFile) {
    const std::shared_ptr<IPortableDevice> connection = OpenDevice(deviceID);
    for (const QString& fileName : fileNames)
        if (!CopyFileToDevice(deviceID, folderID, fileName, moveFile))
            return -1;
    return int(fileNames.size());
}

bool TPXPortableDevices::CreateFolderOnDevice(const QString& deviceID, const QString& folderID,
                                              const QString& folderName) {
    return WithDevice(deviceID, [&](IPortableDevice& device) {
        // Set before the attempt, so that the next access reads the folder again even if creating
        // it fails halfway.
        fObjectsInitialized = false;
        device.MakeFolder(folderID, folderName);
    });
}

// Tries each ID even after a failure and keeps the first error. The result is the number deleted
// only if that is all of them: with one failure among three, two objects are gone and the result
// is -1.
int TPXPortableDevices::Delete(const QString& deviceID, const QStringList& objectIDs, bool deleteSubObjects,
                               const QString& logged, QString& resultText) {
    fLastError.clear();
    resultText.clear();
    const std::shared_ptr<IPortableDevice> device = OpenDevice(deviceID);
    if (!device)
        return -1;
    Log("Deleting file: " + logged);
    int deleted = 0;
    for (const QString& id : objectIDs) {
        try {
            // An empty ID would mean the whole device, which must not be deleted.
            const TDeviceObjectKind kind = id.isEmpty() ? TDeviceObjectKind::Device : device->Object(id).Kind;
            // Storages are refused like the device itself. The error is caught below, so the
            // remaining IDs are still tried.
            if (kind == TDeviceObjectKind::Device || kind == TDeviceObjectKind::Storage)
                throw EDeviceError(EPERM);
            device->Delete(id, deleteSubObjects);
            ++deleted;
        } catch (const EDeviceError& error) {
            if (fLastError.isEmpty())
                fLastError = error.Text();
        }
    }
    if (!objectIDs.isEmpty()) {
        // Without an error, this is the system's text for code 0, success. For an empty list the
        // text stays empty and the result is 0.
        resultText = fLastError.isEmpty() ? qt_error_string(0) : fLastError;
        Log("Delete: " + resultText);
    }
    return deleted == objectIDs.size() ? deleted : -1;
}

int TPXPortableDevices::DeleteFromDevice(const QString& deviceID, const QString& objectID,
                                         bool deleteSubObjects, QString& resultText) {
    return Delete(deviceID, {objectID}, deleteSubObjects, objectID, resultText);
}

// Drops the text; after a failure the reason can still be read from the last error.
int TPXPortableDevices::DeleteFromDevice(const QString& deviceID, const QString& objectID,
                                         bool deleteSubObjects) {
    QString resultText;
    return DeleteFromDevice(deviceID, objectID, deleteSubObjects, resultText);
}

int TPXPortableDevices::DeleteFromDevice(const QString& deviceID, const QStringList& objectIDs,
                                         bool deleteSubObjects, QString& resultText) {
    return Delete(deviceID, objectIDs, deleteSubObjects, {}, resultText);
}

int TPXPortableDevices::DeleteFromDevice(const QString& deviceID, const QStringList& objectIDs,
                                         bool deleteSubObjects) {
    QString resultText;
    return DeleteFromDevice(deviceID, objectIDs, deleteSubObjects, resultText);
}

int TPXPortableDevices::DeleteFromDevice(const QStringList& indexes, bool deleteSubObjects) {
    QStringList objectIDs;
    // All indexes are turned into IDs before the first deletion. One that is invalid gives an
    // empty ID, which `Delete` refuses, so the result is -1 although the others are deleted.
    for (const QString& index : indexes)
        objectIDs << GetObjects(IndexOf(index)).ID;
    return DeleteFromDevice(fActiveDeviceID, objectIDs, deleteSubObjects);
}

// Opens the active device for itself to pass the request on, and returns false if there is none.
bool TPXPortableDevices::Cancel() {
    return !fActiveDeviceID.isEmpty() &&
           WithDevice(fActiveDeviceID, [](IPortableDevice& device) { device.Cancel(); });
}

// Reads a file given by a path with device, folders and name into memory. The result is null if a
// step fails, be it the device, the folder, the name or the transfer.
std::unique_ptr<TMemoryStream> FetchDeviceFile(const QString& path) {
    const QString full = IsPortableDevicePath(path) ? path : "WPD:" + path;
    const qsizetype nameStart = LastDelimiter(full) + 1;
    // An object of its own, so that the active device and folder of others don't change.
    TPXPortableDevices devices;
    // The file is looked up by name, so sorting would be wasted work.
    devices.Sorted = false;
    // A path that ends with a separator names no file. The separator stays with the folder part,
    // and `FindFolder` gets just one at the end.
    if (nameStart == full.size() || !devices.NavigateToFolderPath(full.left(nameStart), false, {pxwFile}))
        return nullptr;
    const int index = devices.FilenameToIndex(full.mid(nameStart));
    auto stream = std::make_unique<TMemoryStream>();
    // The navigation has made the device active, so the index is enough to fetch the file.
    return index >= 0 && devices.CopyStreamFromDevice(index, *stream, false) ? std::move(stream) : nullptr;
}

}
