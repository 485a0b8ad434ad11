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

// Whatever a device can't do. `Code` is negative: the system's or the driver's number.
class EDeviceError : public EPlatformError {
public:
    static constexpr int HeldByOthers = -53;

    EDeviceError(int code, const QString& text) : EPlatformError(text), Code(code) {}
    // `reason` as the system numbers them.
    explicit EDeviceError(int reason) : EDeviceError(-reason, qt_error_string(reason)) {}

    int Code;
};

enum class TDeviceKind : uint8_t { Drive, Camera, Player, Phone };

struct TDeviceInfo {
    QString Id;   // begins with DeviceIdPrefix, and is the same after replugging
    QString Name; // no other device has it; holds no delimiter of paths
    QString Model;
    QString Manufacturer;
    QString Port;
    TDeviceKind Kind = TDeviceKind::Drive;
};

inline constexpr QStringView DeviceIdPrefix = u"\\\\?\\";
// The parent of the storages. Every other ID is a path that begins with "/".
inline constexpr QStringView DeviceObjectId = u"DEVICE";
inline constexpr int MaxDeviceFolderDepth = 64;
inline constexpr int64_t DeviceBlockSize = 256 * 1024;

enum class TDeviceObjectKind : uint8_t { Device, Storage, Folder, File };

struct TDeviceObject {
    QString Id;
    QString ParentId;
    QString Name; // as the device says: not fit for a local file until it is checked
    TDeviceObjectKind Kind = TDeviceObjectKind::File;
    QDateTime Created;
    QDateTime Modified;
    int64_t Size = -1; // -1: unknown
    QString LocalName; // where the system shows the same file, if it does
};

struct TDeviceAbilities {
    bool Writes = false;
    bool Deletes = false;
    bool TakesPictures = false;
};

// An open device. Every method raises EDeviceError when it fails.
class IPortableDevice {
public:
    // Takes the next block. What it raises ends the transfer and goes on to the caller.
    using TSink = std::function<void(const uint8_t* bytes, int64_t count)>;

    virtual ~IPortableDevice() = default;

    virtual TDeviceAbilities Abilities() = 0;
    virtual TDeviceObject Object(const QString& id) = 0;
    virtual std::vector<TDeviceObject> Children(const QString& id) = 0;

    virtual void Read(const QString& id, const TSink& sink) = 0;
    // Empty when there is none.
    virtual QByteArray Thumbnail(const QString& id) = 0;
    // A new file with all of `source`. It takes no other's place, and after a failure nothing of it is left.
    virtual void Write(const QString& folderId, const QString& name, TFileStream& source) = 0;
    virtual void MakeFolder(const QString& folderId, const QString& name) = 0;
    // Files and folders only: never the device or a storage.
    virtual void Delete(const QString& id, bool withContents) = 0;
    // Ends the transfer that another thread is making.
    virtual void Cancel() = 0;

    // The ID of the new file; empty when the camera tells it later.
    virtual QString TakePicture() = 0;
    // The ID of a file that the camera has just made; empty when none came in that time.
    virtual QString WaitForNewFile(int milliseconds) = 0;
};

// Looks anew at every call. Cameras are left out where their library is not installed.
std::vector<TDeviceInfo> ListPortableDevices();
// All who have a device open share one connection, which ends with the last of them. Raises EDeviceError.
std::shared_ptr<IPortableDevice> OpenPortableDevice(const QString& deviceId);

// Why a device can't be opened, for people.
QString OpenFailureText(const EDeviceError& error);

// Lists a device for as long as the object lives.
class TAddedDevice {
public:
    using TOpener = std::function<std::unique_ptr<IPortableDevice>()>;

    TAddedDevice(const TDeviceInfo& info, TOpener open);
    // A folder, such as the copy of a card, as a drive with one storage of the same name.
    TAddedDevice(const QString& folder, const QString& name);
    ~TAddedDevice();
    TAddedDevice(const TAddedDevice&) = delete;
    TAddedDevice& operator=(const TAddedDevice&) = delete;

    const QString& Id() const { return fId; }

private:
    QString fId;
};

// The whole file; fewer bytes than the device has announced raise too.
void ReadDeviceFile(IPortableDevice& device, const QString& id, const IPortableDevice::TSink& sink);
// By the extension; "application/octet-stream" for an unknown one.
QString MimeTypeOfName(const QString& name);

// For those who implement a device.

// DeviceIdPrefix and the parts, made free of delimiters.
QString MakeDeviceId(const QStringList& parts);
// Raises for a name that is empty, a dot or two, or holds a delimiter.
QString ChildObjectId(const QString& folderId, const QString& name);
// The names from the top down; none for "/". Raises for what is no path, leaves it or goes too deep.
QStringList SplitObjectId(const QString& id);
QString ParentPathOf(const QString& id);

}
