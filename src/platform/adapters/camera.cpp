// Cameras, phones and players through libgphoto2. The ID of an object is its path in the driver.
// Neither the library nor its drivers have assertions.
#include <atomic>
#include <exception>
#include <fcntl.h>
#include <mutex>
#include <span>

#include <QDeadlineTimer>
#include <QDir>
#include <QFile>
#include <QScopeGuard>

#include <gphoto2/gphoto2-version.h>
#include <gphoto2/gphoto2.h>

#include "platform/engines/camera_engine.h"
#include "platform/files/native_names.h"
#include "platform/files/streams.h"
#include "platform/text/distinct_names.h"

namespace pixolan {

namespace {

static_assert(EDeviceError::HeldByOthers == GP_ERROR_IO_USB_CLAIM);

// Gives back results that aren't negative, so that a count or an index can be used in the same
// expression. Called with a constant error, as in Object and Write, it serves to throw that error.
int Checked(int result) {
    if (result == GP_ERROR_IO_USB_CLAIM)
        throw EDeviceError(result,
                           "Another program, most likely the desktop's file manager, holds the device");
    if (result < GP_OK)
        throw EDeviceError(result, QString::fromUtf8(gp_result_as_string(result)));
    return result;
}

template <typename T>
using TOwned = std::unique_ptr<T, int (*)(T*)>;

template <typename T>
TOwned<T> Make(int (*create)(T**), int (*release)(T*)) {
    T* object = nullptr;
    Checked(create(&object));
    return {object, release};
}

// The library loads and unloads its drivers without a lock of its own.
std::mutex& DriverLock() {
    // Search and Open hold this lock, and the destructor of TCamera too. It isn't recursive, so
    // the constructor of TCamera, which Open runs under the lock, must not take it again.
    static std::mutex lock;
    return lock;
}

// Receives the bytes of one file from the camera. No exception may pass through the library.
struct TReception {
    const IPortableDevice::TSink& Sink;
    uint64_t Size = 0;
    std::exception_ptr Error;

    static int OnSize(void* self, uint64_t* size) {
        *size = static_cast<TReception*>(self)->Size;
        return GP_OK;
    }
    static int OnBytes(void* self, unsigned char* bytes, uint64_t* count) {
        auto& reception = *static_cast<TReception*>(self);
        try {
            // A driver may go on sending after it was told to stop. The sink then gets no more
            // bytes, and the first error is the one that's kept.
            if (!reception.Error)
                reception.Sink(bytes, int64_t(*count));
            reception.Size += *count;
        } catch (...) {
            reception.Error = std::current_exception();
        }
        // The code asks the library to stop. Fetch throws the stored exception itself once the
        // library has returned.
        return reception.Error ? GP_ERROR_CANCEL : GP_OK;
    }
};

GPContextFeedback AskForCancel(GPContext*, void* isCancelled) {
    return (*static_cast<std::function<bool()>*>(isCancelled))() ? GP_CONTEXT_FEEDBACK_CANCEL
                                                                 : GP_CONTEXT_FEEDBACK_OK;
}

// A camera is one connection that does one thing at a time, so methods that talk to it hold fLock.
// Below DeviceObjectId come the storages that were read when it was opened, and below them the
// folders and files, whose IDs are also the paths that the library gets.
class TCamera : public IPortableDevice {
public:
    TCamera(const CameraAbilities& abilities, GPPortInfo port)
        : fAbilities(abilities), fContext(gp_context_new(), gp_context_unref),
          fCamera(Make(gp_camera_new, gp_camera_unref)) {
        // The driver and the port have to be known before gp_camera_init connects to the device.
        // If a step throws, the destructor doesn't run, but fCamera is still released under the
        // lock that Open holds.
        Checked(gp_camera_set_abilities(fCamera.get(), abilities));
        Checked(gp_camera_set_port_info(fCamera.get(), port));
        Checked(gp_camera_init(fCamera.get(), fContext.get()));
        ReadStorages();
    }
    ~TCamera() override {
        const std::lock_guard lock(DriverLock());
        // Members are destroyed after this body, when the lock is free again, so the camera has to
        // be released here.
        fCamera.reset();
    }

    TDeviceAbilities Abilities() override {
        return {.Writes = (fAbilities.folder_operations & GP_FOLDER_OPERATION_PUT_FILE) != 0,
                .Deletes = (fAbilities.file_operations & GP_FILE_OPERATION_DELETE) != 0,
                .TakesPictures = (fAbilities.operations & GP_OPERATION_CAPTURE_IMAGE) != 0};
    }

    TDeviceObject Object(const QString& id) override {
        if (id == DeviceObjectId)
            return {.Id = id, .Name = QString::fromUtf8(fAbilities.model), .Kind = TDeviceObjectKind::Device};
        // fStorages doesn't change after the constructor, so it's read without the lock.
        for (const TDeviceObject& storage : fStorages)
            if (storage.Id == id)
                return storage;
        const std::lock_guard lock(fLock);
        const TPlace place(id);
        const QString parent = ParentPathOf(id);
        const QString name = NameFromNative(place.Name);
        if (Names(parent, gp_camera_folder_list_folders).contains(name))
            return {id, parent, name, TDeviceObjectKind::Folder};
        if (!Names(parent, gp_camera_folder_list_files).contains(name))
            Checked(GP_ERROR_FILE_NOT_FOUND);
        return File(parent, name);
    }

    std::vector<TDeviceObject> Children(const QString& id) override {
        if (id == DeviceObjectId)
            return fStorages;
        const std::lock_guard lock(fLock);
        std::vector<TDeviceObject> children;
        for (const QString& name : Names(id, gp_camera_folder_list_folders))
            children.push_back({ChildObjectId(id, name), id, name, TDeviceObjectKind::Folder});
        for (const QString& name : Names(id, gp_camera_folder_list_files))
            children.push_back(File(id, name));
        return children;
    }

    void Read(const QString& id, const TSink& sink) override { Fetch(id, GP_FILE_TYPE_NORMAL, sink); }

    QByteArray Thumbnail(const QString& id) override {
        TMemoryStream thumbnail;
        // A driver's error means that there's no thumbnail. As Fetch reports a cancel as
        // EDeviceError too, that also ends in empty bytes.
        try {
            Fetch(id, GP_FILE_TYPE_PREVIEW,
                  [&](const uint8_t* bytes, int64_t count) { thumbnail.WriteBuffer(bytes, count); });
        } catch (const EDeviceError&) {
            return {};
        }
        return thumbnail.Bytes();
    }

    void Write(const QString& folderId, const QString& name, TFileStream& source) override {
        const std::lock_guard lock(fLock);
        const TPlace place(ChildObjectId(folderId, name));
        // File names on cards ignore case.
        if (Names(folderId, gp_camera_folder_list_files).contains(name, Qt::CaseInsensitive))
            Checked(GP_ERROR_FILE_EXISTS);
        // Set after the test for an existing file, so it can't delete one that was there before.
        // Being declared ahead of the other guards, it runs last, when the cancel function is gone
        // and can't stop the deletion.
        QScopeGuard removePartial([&] { DeleteFile(place); });
        // Sends from a file handle, as not every driver can send from a callback. The library closes the
        // handle that it gets.
        const int handle = fcntl(source.Handle(), F_DUPFD_CLOEXEC, 0);
        CameraFile* made = nullptr;
        Checked(handle < 0 ? GP_ERROR_IO : gp_file_new_from_fd(&made, handle));
        const TOwned<CameraFile> file(made, gp_file_unref);
        gp_file_set_name(made, place.Name.constData());
        gp_file_set_mime_type(made, qPrintable(MimeTypeOfName(name)));
        // fCancels is compared with its value at the start. If it's 3 then, Cancel makes it 4 and
        // the transfer stops, while the next one starts from 4 and runs. Nothing has to be reset.
        std::function<bool()> isCancelled = [&, cancels = fCancels.load()] { return fCancels != cancels; };
        gp_context_set_cancel_func(fContext.get(), AskForCancel, &isCancelled);
        // The context lives as long as the camera but isCancelled ends with this method, so the
        // pointer to it must be taken back on each way out.
        const QScopeGuard unwatch([&] { gp_context_set_cancel_func(fContext.get(), nullptr, nullptr); });
        Checked(gp_camera_folder_put_file(fCamera.get(), place.Folder.constData(), place.Name.constData(),
                                          GP_FILE_TYPE_NORMAL, made, fContext.get()));
        // Some drivers don't report a full card.
        if (const int64_t size = File(folderId, name).Size; size >= 0 && size != source.Size())
            Checked(GP_ERROR_IO_WRITE);
        // Reached if the size on the camera fits or isn't known. If 4096 of 5000 bytes have
        // arrived, the test above throws and the partial file is deleted.
        removePartial.dismiss();
    }

    void MakeFolder(const QString& folderId, const QString& name) override {
        const std::lock_guard lock(fLock);
        const TPlace place(ChildObjectId(folderId, name));
        Checked(gp_camera_folder_make_dir(fCamera.get(), place.Folder.constData(), place.Name.constData(),
                                          fContext.get()));
    }

    void Delete(const QString& id, bool withContents) override {
        const std::lock_guard lock(fLock);
        // Object throws for an ID that doesn't exist. It takes fLock again, as Children and the
        // inner Delete do, which needs a recursive lock.
        const TDeviceObjectKind kind = Object(id).Kind;
        if (kind == TDeviceObjectKind::File)
            return void(Checked(DeleteFile(TPlace(id))));
        if (kind != TDeviceObjectKind::Folder)
            throw EDeviceError(EPERM);
        // Children returns a finished list, so deleting doesn't disturb the loop. Without
        // withContents the first child ends it before anything is deleted.
        for (const TDeviceObject& child : Children(id)) {
            if (!withContents)
                throw EDeviceError(ENOTEMPTY);
            Delete(child.Id, true);
        }
        const TPlace place(id);
        Checked(gp_camera_folder_remove_dir(fCamera.get(), place.Folder.constData(), place.Name.constData(),
                                            fContext.get()));
    }

    // Takes no lock, as the transfer to be stopped holds fLock until it ends.
    void Cancel() override { ++fCancels; }

    QString TakePicture() override {
        const std::lock_guard lock(fLock);
        CameraFilePath path{};
        Checked(gp_camera_capture(fCamera.get(), GP_CAPTURE_IMAGE, &path, fContext.get()));
        return IdOf(path);
    }

    QString WaitForNewFile(int milliseconds) override {
        const std::lock_guard lock(fLock);
        // Other events come in between, so the wait goes on with what is left: with 2000 ms and an
        // event after 500, the next wait gets about 1500. fLock is held all the while, so other
        // calls to the camera wait too.
        for (const QDeadlineTimer end(milliseconds); !end.hasExpired();) {
            CameraEventType type = GP_EVENT_TIMEOUT;
            void* data = nullptr;
            Checked(gp_camera_wait_for_event(fCamera.get(), int(end.remainingTime()), &type, &data,
                                             fContext.get()));
            // The library leaves the event's data to the caller. It's released on each turn, and
            // on return after IdOf has copied the names.
            const QScopeGuard release([&] { free(data); });
            if (type == GP_EVENT_FILE_ADDED && data)
                return IdOf(*static_cast<CameraFilePath*>(data));
        }
        return {};
    }

private:
    struct TPlace {
        // The number of slashes less one is the index of the last part: "/DCIM/A.JPG" has two, so
        // the name is at index 1. A missing part gives an empty name.
        explicit TPlace(const QString& id)
            : Folder(NativeName(ParentPathOf(id))),
              Name(NativeName(SplitObjectId(id).value(id.count(u'/') - 1))) {}
        QByteArray Folder;
        QByteArray Name;
    };

    static QString IdOf(const CameraFilePath& path) {
        return *path.name ? ChildObjectId(NameFromNative(path.folder), NameFromNative(path.name)) : QString();
    }

    void ReadStorages() {
        CameraStorageInformation* list = nullptr;
        int count = 0;
        const bool known = gp_camera_get_storageinfo(fCamera.get(), &list, &count, fContext.get()) >= GP_OK;
        const QScopeGuard release([&] { free(list); });
        TDistinctNames names;
        const auto add = [&](const QString& id, QString name) {
            // A name such as " Card/1 " becomes "Card-1", and one that's blank becomes "Storage".
            name = name.trimmed().replace(u'/', u'-').replace(u'\\', u'-');
            fStorages.push_back({id, DeviceObjectId.toString(), names.Take(name.isEmpty() ? "Storage" : name),
                                 TDeviceObjectKind::Storage});
        };
        // A driver that doesn't know storages has its folders at the top.
        if (!known)
            return add("/", {});
        for (const CameraStorageInformation& storage : std::span(list, size_t(count))) {
            // fields tells which texts the driver has filled in. The label comes first, then the
            // description, and both can be missing or blank.
            QString name =
                storage.fields & GP_STORAGEINFO_LABEL ? QString::fromUtf8(storage.label) : QString();
            if (name.trimmed().isEmpty() && storage.fields & GP_STORAGEINFO_DESCRIPTION)
                name = QString::fromUtf8(storage.description);
            add(storage.fields & GP_STORAGEINFO_BASE ? NameFromNative(storage.basedir) : "/", name);
        }
    }

    QStringList Names(const QString& folderId, decltype(gp_camera_folder_list_files)* fill) {
        SplitObjectId(folderId);
        const TOwned<CameraList> list = Make(gp_list_new, gp_list_unref);
        Checked(fill(fCamera.get(), NativeName(folderId).constData(), list.get(), fContext.get()));
        QStringList names;
        for (int index = 0; index < gp_list_count(list.get()); ++index) {
            const char* bytes = nullptr;
            Checked(gp_list_get_name(list.get(), index, &bytes));
            const QString name = NameFromNative(bytes);
            // IDs are paths, so a name with a slash would point elsewhere, and "." or ".." would
            // lead Delete back into the same folder or out of it.
            if (!name.isEmpty() && name != u"." && name != u".." && !name.contains(u'/'))
                names << name;
        }
        return names;
    }

    TDeviceObject File(const QString& folderId, const QString& name) {
        TDeviceObject file{ChildObjectId(folderId, name), folderId, name};
        CameraFileInfo info{};
        // A camera that can't tell about the file is no error here: the object then has its ID,
        // parent and name, and the size keeps its default.
        if (gp_camera_file_get_info(fCamera.get(), NativeName(folderId).constData(),
                                    NativeName(name).constData(), &info, fContext.get()) < GP_OK)
            return file;
        if (info.file.fields & GP_FILE_INFO_SIZE)
            file.Size = int64_t(info.file.size);
        if (info.file.fields & GP_FILE_INFO_MTIME)
            file.Created = file.Modified = QDateTime::fromSecsSinceEpoch(info.file.mtime);
        return file;
    }

    void Fetch(const QString& id, CameraFileType type, const TSink& sink) {
        const std::lock_guard lock(fLock);
        const TPlace place(id);
        // The cancel test sits in front of the sink, so it's made for each block that arrives. Its
        // exception takes the same way as one from the sink, through TReception and back out of
        // this method.
        const TSink watched = [&, cancels = fCancels.load()](const uint8_t* bytes, int64_t count) {
            if (fCancels != cancels)
                throw EDeviceError(ECANCELED);
            sink(bytes, count);
        };
        TReception reception{watched};
        // The file is written to and not read, so the handler has no function for reading. The
        // library keeps the address of reception, which outlives file by being declared first.
        CameraFileHandler handler{TReception::OnSize, nullptr, TReception::OnBytes};
        CameraFile* made = nullptr;
        Checked(gp_file_new_from_handler(&made, &handler, &reception));
        const TOwned<CameraFile> file(made, gp_file_unref);
        // The result is checked last, because after an error of the sink it may be merely the code
        // for a cancel, and the caller should get the sink's exception.
        const int result = gp_camera_file_get(fCamera.get(), place.Folder.constData(), place.Name.constData(),
                                              type, made, fContext.get());
        if (reception.Error)
            std::rethrow_exception(reception.Error);
        Checked(result);
    }

    // Returns the code and doesn't throw, as Write calls it while an exception may be on its way,
    // where a second one would end the program.
    int DeleteFile(const TPlace& place) {
        return gp_camera_file_delete(fCamera.get(), place.Folder.constData(), place.Name.constData(),
                                     fContext.get());
    }

    CameraAbilities fAbilities;
    std::unique_ptr<GPContext, void (*)(GPContext*)> fContext;
    TOwned<Camera> fCamera;
    std::vector<TDeviceObject> fStorages;
    std::recursive_mutex fLock;
    std::atomic<int> fCancels = 0;
};

// Reads what the kernel knows about the device at a port such as "usb:001,004", without opening it.
class TUsbFacts {
public:
    explicit TUsbFacts(const QString& port) {
        // "usb:001,004" gives "001" and "004", which are compared as the numbers 1 and 4. A port
        // without two such parts matches nothing.
        const QStringList numbers = port.section(u':', 1).split(u',');
        for (const QFileInfo& entry : QDir("/sys/bus/usb/devices").entryInfoList(QDir::Dirs)) {
            // Set before the test, as Fact reads from this folder. Entries for a device's
            // interfaces have no busnum and are passed over.
            fFolder = entry.filePath();
            if (numbers.size() == 2 && !Fact("busnum").isEmpty() &&
                Fact("busnum").toInt() == numbers[0].toInt() && Fact("devnum").toInt() == numbers[1].toInt())
                return;
        }
        fFolder.clear();
    }

    QString Fact(const char* name, const QString& otherwise = {}) const {
        QFile file(fFolder + u'/' + name);
        return !fFolder.isEmpty() && file.open(QIODevice::ReadOnly)
                   ? QString::fromUtf8(file.read(256)).trimmed()
                   : otherwise;
    }

private:
    QString fFolder;
};

// Drivers, AbilitiesOf and Describe expect the caller to hold DriverLock, which Search and Open
// take.
class TGphotoEngine : public ICameraEngine {
public:
    QString Version() const override { return QString::fromUtf8(*gp_library_version(GP_VERSION_SHORT)); }

    std::vector<TDeviceInfo> Search() override {
        const std::lock_guard lock(DriverLock());
        std::vector<TDeviceInfo> cameras;
        try {
            const TOwned<CameraList> found = Make(gp_list_new, gp_list_unref);
            if (const TOwned<GPPortInfoList> ports = Ports(); HasUsbDevice(*ports))
                Checked(gp_abilities_list_detect(Drivers(), ports.get(), found.get(), nullptr));
            for (int index = 0; index < gp_list_count(found.get()); ++index) {
                const char* model = nullptr;
                const char* port = nullptr;
                Checked(gp_list_get_name(found.get(), index, &model));
                Checked(gp_list_get_value(found.get(), index, &port));
                // "usb:" alone stands for the first camera that is found.
                if (!QByteArrayView(port).startsWith("disk:") && QByteArrayView(port) != "usb:")
                    cameras.push_back(Describe(QString::fromUtf8(model), QString::fromUtf8(port)));
            }
        } catch (const EDeviceError&) {
            // A machine without ports has no cameras.
        }
        return cameras;
    }

    std::unique_ptr<IPortableDevice> Open(const QString& model, const QString& port) override {
        const std::lock_guard lock(DriverLock());
        const TOwned<GPPortInfoList> ports = Ports();
        const int index = Checked(gp_port_info_list_lookup_path(ports.get(), NativeName(port).constData()));
        GPPortInfo info = nullptr;
        // info belongs to ports, so the list must live until the constructor of TCamera is done.
        Checked(gp_port_info_list_get_info(ports.get(), index, &info));
        return std::make_unique<TCamera>(AbilitiesOf(model), info);
    }

private:
    // Loads the drivers on first use, as that takes 50 ms.
    CameraAbilitiesList* Drivers() {
        if (!fDrivers) {
            TOwned<CameraAbilitiesList> drivers = Make(gp_abilities_list_new, gp_abilities_list_free);
            Checked(gp_abilities_list_load(drivers.get(), nullptr));
            // Assigned after loading, so a failed load isn't kept and the next call tries again.
            fDrivers = std::move(drivers);
        }
        return fDrivers.get();
    }

    static TOwned<GPPortInfoList> Ports() {
        TOwned<GPPortInfoList> ports = Make(gp_port_info_list_new, gp_port_info_list_free);
        Checked(gp_port_info_list_load(ports.get()));
        return ports;
    }

    // Without any USB device, the library would load all its drivers and scan the empty bus once for each of
    // their models, losing memory each time.
    static bool HasUsbDevice(GPPortInfoList& ports) {
        for (int index = 0; index < gp_port_info_list_count(&ports); ++index) {
            GPPortInfo port = nullptr;
            char* path = nullptr;
            Checked(gp_port_info_list_get_info(&ports, index, &port));
            Checked(gp_port_info_get_path(port, &path));
            // The plain "usb:" doesn't name a device, while a path such as "usb:001,004" does.
            if (QByteArrayView(path).startsWith("usb") && QByteArrayView(path) != "usb:")
                return true;
        }
        return false;
    }

    CameraAbilities AbilitiesOf(const QString& model) {
        const int index = Checked(gp_abilities_list_lookup_model(Drivers(), model.toUtf8().constData()));
        CameraAbilities abilities{};
        Checked(gp_abilities_list_get_abilities(Drivers(), index, &abilities));
        return abilities;
    }

    TDeviceInfo Describe(const QString& model, const QString& port) {
        const CameraAbilities abilities = AbilitiesOf(model);
        const TUsbFacts usb(port);
        const auto hex = [](int number) { return QStringLiteral("%1").arg(number, 4, 16, QChar(u'0')); };
        const QString product = "vid_" + usb.Fact("idVendor", hex(abilities.usb_vendor)) + "&pid_" +
                                usb.Fact("idProduct", hex(abilities.usb_product));
        // Drivers for a whole class of devices, and those for a maker's phones, have names that users don't
        // know.
        const bool isPlayer = abilities.device_type == GP_DEVICE_AUDIO_PLAYER;
        // The fallback for the manufacturer is the model's first word: "Acme X1" gives "Acme".
        return {.Id = MakeDeviceId({"usb", product, usb.Fact("serial")}),
                .Name = isPlayer || abilities.usb_vendor == 0 ? usb.Fact("product", model) : model,
                .Model = model,
                .Manufacturer = usb.Fact("manufacturer", model.section(u' ', 0, 0)),
                .Port = port,
                .Kind = isPlayer ? TDeviceKind::Player : TDeviceKind::Camera};
    }

    TOwned<CameraAbilitiesList> fDrivers{nullptr, gp_abilities_list_free};
};

}

}

PIXOLAN_ENGINE(pixolan::TGphotoEngine)
