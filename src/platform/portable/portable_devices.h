// Cameras, phones, players and memory cards as trees of objects: the device, its storages, their folders and
// files. Callable from any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include <QDateTime>
#include <QString>

#include "platform/errors.h"

namespace pixolan {

class TFileStream;

// An operation of a device has failed. `Code` is negative: an error number of the system or the driver.
class EDeviceError : public EPlatformError {
public:
    static constexpr int HeldByOthers = -53;

    EDeviceError(int code, const QString& text) : EPlatformError(text), Code(code) {}
    // `reason` is a value of errno.
    explicit EDeviceError(int reason) : EDeviceError(-reason, qt_error_string(reason)) {}

    int Code;
};

enum class TDeviceKind : uint8_t { Drive, Camera, Player, Phone };

struct TDeviceInfo {
    QString Id;   // begins with DeviceIdPrefix, and stays the same after replugging
    QString Name; // unique among the devices, without delimiters of paths
    QString Model;
    QString Manufacturer;
    QString Port;
    TDeviceKind Kind = TDeviceKind::Drive;
};

inline constexpr QStringView DeviceIdPrefix = u"\\\\?\\";
// The ID of the device itself, the parent of the storages. Every other ID is a path that begins with "/".
inline constexpr QStringView DeviceObjectId = u"DEVICE";
inline constexpr int MaxDeviceFolderDepth = 64;
inline constexpr int64_t DeviceBlockSize = 256 * 1024;

enum class TDeviceObjectKind : uint8_t { Device, Storage, Folder, File };

struct TDeviceObject {
    QString Id;
    QString ParentId;
    QString Name; // as the device gives it: must be checked before it names a local file
    TDeviceObjectKind Kind = TDeviceObjectKind::File;
    QDateTime Created;
    QDateTime Modified;
    int64_t Size = -1; // -1: unknown
    QString LocalName; // the path of the same file in the system, if there is one
};

struct TDeviceAbilities {
    bool Writes = false;
    bool Deletes = false;
    bool TakesPictures = false;
};

// An open device. Every method raises EDeviceError when it fails.
class IPortableDevice {
public:
    // Takes the next block. An exception ends the transfer and goes on to the caller.
    using TSink = std::function<void(const uint8_t* bytes, int64_t count)>;

    virtual ~IPortableDevice() = default;

    virtual TDeviceAbilities Abilities() = 0;
    virtual TDeviceObject Object(const QString& id) = 0;
    virtual std::vector<TDeviceObject> Children(const QString& id) = 0;

    virtual void Read(const QString& id, const TSink& sink) = 0;
    // Returns an empty array when the object has no thumbnail.
    virtual QByteArray Thumbnail(const QString& id) = 0;
    // Creates a file with all of `source`. Never replaces an existing file, and leaves nothing behind after a
    // failure.
    virtual void Write(const QString& folderId, const QString& name, TFileStream& source) = 0;
    virtual void MakeFolder(const QString& folderId, const QString& name) = 0;
    // Deletes files and folders only, never the device or a storage.
    virtual void Delete(const QString& id, bool withContents) = 0;
    // Ends a transfer that runs in another thread.
    virtual void Cancel() = 0;

    // Returns the ID of the new file; empty when the camera reports it later.
    virtual QString TakePicture() = 0;
    // Returns the ID of a file that the camera has just made; empty when none appeared in that time.
    virtual QString WaitForNewFile(int milliseconds) = 0;
};

// Searches again at every call. Cameras are missing where their library is not installed.
std::vector<TDeviceInfo> ListPortableDevices();
// Opens a device. All callers share one connection, which ends with the last pointer to it. Raises
// EDeviceError.
std::shared_ptr<IPortableDevice> OpenPortableDevice(const QString& deviceId);

// Tells the user why a device can't be opened.
QString OpenFailureText(const EDeviceError& error);

// Adds a device to the list for as long as the object lives.
class TAddedDevice {
public:
    using TOpener = std::function<std::unique_ptr<IPortableDevice>()>;

    TAddedDevice(const TDeviceInfo& info, TOpener open);
    // Adds a folder, such as the copy of a card, as a drive with one storage of the same name.
    TAddedDevice(const QString& folder, const QString& name);
    ~TAddedDevice();
    TAddedDevice(const TAddedDevice&) = delete;
    TAddedDevice& operator=(const TAddedDevice&) = delete;

    const QString& Id() const { return fId; }

private:
    QString fId;
};

// Reads the whole file. Also raises when the device delivers fewer bytes than it has announced.
void ReadDeviceFile(IPortableDevice& device, const QString& id, const IPortableDevice::TSink& sink);
// Chooses the type by the extension; "application/octet-stream" for an unknown one.
QString MimeTypeOfName(const QString& name);

// For implementations of IPortableDevice.

// Joins DeviceIdPrefix and the parts, whose delimiters are encoded.
QString MakeDeviceId(const QStringList& parts);
// Raises for a name that is empty, "." or "..", or contains a delimiter.
QString ChildObjectId(const QString& folderId, const QString& name);
// Returns the names from the top down; none for "/". Raises for an invalid path, and for one that is too
// deep.
QStringList SplitObjectId(const QString& id);
QString ParentPathOf(const QString& id);

}
