// A camera or phone as an imaging device: an item for each storage, folder and file.
#include <QBuffer>
#include <QImageReader>

#include "platform/controls/messages.h"
#include "platform/files/streams.h"
#include "platform/imaging/imaging_devices.h"
#include "platform/portable/portable_devices.h"
#include "platform/scanners/device_chooser.h"

namespace pixolan {

namespace {

// The longest side, in pixels, of a thumbnail after decoding. Larger pictures are reduced to it,
// smaller ones keep their size.
constexpr int ThumbnailSize = 160;
// Up to this size, a picture without a thumbnail is read whole to make one.
constexpr int64_t LargestStandIn = 16 << 20;

// Shared by all items of one camera, so a file item still works after the root item is gone. The
// listener is called without a check and must therefore hold a function.
struct TCameraState {
    TImagingDeviceInfo Info;
    TImagingListener Listener;
};

// An item stores only the description of its object from the time it was listed, and no
// connection. Each access to the device opens it by its id, mostly through `Use`, which turns
// device errors into false.
class TCameraItem : public TImagingItem {
public:
    TCameraItem(std::shared_ptr<const TCameraState> camera, TDeviceObject object)
        : fCamera(std::move(camera)), fObject(std::move(object)) {}

    // The type of a file follows from its name alone, so nothing is read from the device. With the
    // MIME type image/jpeg, the result is 0x2003, and 0x2083 after `Delete`.
    uint32_t ItemType() override {
        const uint32_t deleted = fIsDeleted ? uint32_t(WiaItemTypeDeleted) : 0;
        if (fObject.Kind == TDeviceObjectKind::Device)
            return WiaItemTypeRoot | WiaItemTypeDevice | WiaItemTypeFolder;
        if (fObject.Kind == TDeviceObjectKind::Storage)
            return WiaItemTypeFolder | WiaItemTypeStorage;
        if (fObject.Kind == TDeviceObjectKind::Folder)
            return WiaItemTypeFolder | deleted;
        const uint32_t file = WiaItemTypeFile | WiaItemTypeTransfer | deleted;
        const QString kind = MimeTypeOfName(fObject.Name).section(u'/', 0, 0);
        if (kind == u"image")
            return file | WiaItemTypeImage;
        if (kind == u"video")
            return file | WiaItemTypeVideo;
        return kind == u"audio" ? file | WiaItemTypeAudio : file;
    }

    // Each call asks the device again and makes new items, which share neither a cached thumbnail
    // nor the deleted flag with earlier ones. An empty list can also mean that the device couldn't
    // be opened.
    TImagingItems Children() override {
        TImagingItems items;
        Use([&](IPortableDevice& device) {
            for (const TDeviceObject& child : device.Children(fObject.Id))
                items.push_back(std::make_shared<TCameraItem>(fCamera, child));
        });
        return items;
    }

    // The device itself answers from its stored description, except for the connection status,
    // which is 1 only if opening succeeds right now. Other items build their values anew for each
    // call.
    std::optional<TImagingValue> Read(uint32_t property) override {
        if (fObject.Kind == TDeviceObjectKind::Device)
            return property == WIA_DPA_CONNECT_STATUS ? TImagingValue{int(KeepOpen() != nullptr)}
                                                      : ValueIn(DeviceValues(fCamera->Info), property);
        TImagingValues values{{WIA_IPA_ITEM_NAME, {fObject.Name}}, {WIA_IPA_FULL_ITEM_NAME, {fObject.Id}}};
        if (fObject.Kind == TDeviceObjectKind::File) {
            values[WIA_IPA_ITEM_TIME] = {fObject.Modified};
            // The property is an int, so a file of 3221225472 bytes is reported with 2147483647.
            values[WIA_IPA_ITEM_SIZE] = {int(std::clamp<int64_t>(fObject.Size, 0, INT32_MAX))};
            values[WIA_IPA_FORMAT] = WritableFormat(Format());
            values[WIA_IPA_TYMED] = WritableList(TYMED_CALLBACK, {TYMED_CALLBACK});
        }
        // The thumbnail needs the device, so it is fetched only when one of its three properties
        // is asked for. The comparison relies on their consecutive numbers. Without a thumbnail,
        // all three are missing.
        if (property >= WIA_IPC_THUMBNAIL && property <= WIA_IPC_THUMB_HEIGHT && !Thumbnail().isNull()) {
            values[WIA_IPC_THUMBNAIL] = {DIBRowsOf(Thumbnail())};
            values[WIA_IPC_THUMB_WIDTH] = {Thumbnail().width()};
            values[WIA_IPC_THUMB_HEIGHT] = {Thumbnail().height()};
        }
        return ValueIn(values, property);
    }

    // Sends the file unchanged, so that nothing of it is lost.
    bool Transfer(const TImagingCallback& callback) override {
        // `ReadDeviceFile` gets no result from its block function here, so an exception is the way
        // out of it. `Use` catches it, and the transfer returns false.
        const auto tell = [&](const TImagingBand& band) {
            if (!callback(band))
                throw EDeviceError(ECANCELED);
        };
        return Use([&](IPortableDevice& device) {
            tell({IT_MSG_DATA_HEADER, 0, Format()});
            int64_t received = 0;
            ReadDeviceFile(device, fObject.Id, [&](const uint8_t* bytes, int64_t count) {
                received += count;
                // The larger of both sizes is the divisor, so a file longer than listed stays at
                // 100 percent. With a size of 1000, 250 bytes give 25 and 1200 bytes give 100.
                const int percent =
                    fObject.Size > 0 ? int(received * 100 / std::max(fObject.Size, received)) : -1;
                // The byte array copies the block, so a callback may keep the band after the block
                // is gone.
                tell({IT_MSG_DATA, percent, {}, {reinterpret_cast<const char*>(bytes), count}});
            });
            tell({IT_MSG_TERMINATION, 100});
        });
    }

    bool Delete() override {
        if (!Use([&](IPortableDevice& device) { device.Delete(fObject.Id, false); }))
            return false;
        // The flag and the event follow only a successful deletion. The item object remains and
        // reports the flag in `ItemType`.
        fIsDeleted = true;
        fCamera->Listener(TImagingEvent::ItemDeleted);
        return true;
    }

    // The item keeps no reference to the connection, so the caller decides how long to hold it.
    std::shared_ptr<void> KeepOpen() override {
        try {
            return OpenPortableDevice(fCamera->Info.Id);
        } catch (const EDeviceError&) {
            return nullptr;
        }
    }

    TImagingItems ShowDialog(const QWidget* parent) override {
        if (!IsGuiThread())
            return {};
        // Opened here and not through `Use`, which would swallow the error that the user has to
        // see. It is held until the dialog has closed, while pictures and thumbnails are fetched.
        std::shared_ptr<void> connection;
        try {
            connection = OpenPortableDevice(fCamera->Info.Id);
        } catch (const EDeviceError& error) {
            // Opening often fails because the desktop has mounted the camera by itself.
            ShowDeviceFault(fCamera->Info.Name, OpenFailureText(error), parent);
            return {};
        }
        std::vector<std::shared_ptr<TCameraItem>> pictures;
        CollectPictures(pictures);
        // Names and pictures have the same order, since the dialog refers to both by index.
        QStringList names;
        for (const auto& picture : pictures)
            names << picture->fObject.Name;
        // This bypasses the cache of the item, so each request reads from the device again. Small
        // thumbnails are enlarged: 100 x 50 becomes 160 x 80 for a size of 160.
        const auto thumbnail = [&](int index, int size) {
            const QImage picture = pictures[size_t(index)]->FetchThumbnail();
            return picture.isNull()
                       ? picture
                       : picture.scaled(size, size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        };
        TImagingItems chosen;
        for (const int index : ChoosePictures(fCamera->Info.Name, names, thumbnail, parent))
            chosen.push_back(pictures[size_t(index)]);
        return chosen;
    }

    // If the device fails, the assignment is never reached and the outer value stays empty. An
    // empty id from the device gives a null item inside a filled value.
    std::optional<std::shared_ptr<TImagingItem>> TakePicture() override {
        std::optional<std::shared_ptr<TImagingItem>> taken;
        Use([&](IPortableDevice& device) { taken = NewItem(device, device.TakePicture()); });
        return taken;
    }

    // Null stands both for no new file within the time and for a device error.
    std::shared_ptr<TImagingItem> Synchronize() override {
        std::shared_ptr<TImagingItem> item;
        Use([&](IPortableDevice& device) { item = NewItem(device, device.WaitForNewFile(100)); });
        return item;
    }

private:
    // The temporary result of opening lives until `work` returns, so the reference is valid just
    // that long and mustn't be stored. Exceptions other than EDeviceError pass through.
    bool Use(const std::function<void(IPortableDevice&)>& work) const {
        try {
            work(*OpenPortableDevice(fCamera->Info.Id));
            return true;
        } catch (const EDeviceError&) {
            return false;
        }
    }

    std::shared_ptr<TImagingItem> NewItem(IPortableDevice& device, const QString& id) const {
        if (id.isEmpty())
            return nullptr;
        // Looking up the object can throw, so the listener hears only of items that really exist.
        auto item = std::make_shared<TCameraItem>(fCamera, device.Object(id));
        fCamera->Listener(TImagingEvent::ItemCreated);
        return item;
    }

    // Formats other than JPEG and BMP count as undefined, which also stops `FetchThumbnail` from
    // reading such files whole.
    QUuid Format() const {
        const QString mimeType = MimeTypeOfName(fObject.Name);
        if (mimeType == u"image/jpeg")
            return WiaImgFmt_JPEG;
        return mimeType == u"image/bmp" ? WiaImgFmt_BMP : WiaImgFmt_UNDEFINED;
    }

    // Goes down through storages and folders, depth first. The cast holds because `Children`
    // creates nothing but camera items.
    void CollectPictures(std::vector<std::shared_ptr<TCameraItem>>& pictures) {
        for (const std::shared_ptr<TImagingItem>& item : Children()) {
            const auto child = std::static_pointer_cast<TCameraItem>(item);
            if (child->fObject.Kind != TDeviceObjectKind::File)
                child->CollectPictures(pictures);
            else if (child->ItemType() & WiaItemTypeImage)
                pictures.push_back(child);
        }
    }

    QImage FetchThumbnail() const {
        QByteArray bytes;
        Use([&](IPortableDevice& device) {
            bytes = device.Thumbnail(fObject.Id);
            // The listed size is checked before reading, and the bytes received are counted as
            // well, in case the file is longer than listed.
            if (bytes.isEmpty() && Format() != WiaImgFmt_UNDEFINED && fObject.Size <= LargestStandIn)
                ReadDeviceFile(device, fObject.Id, [&](const uint8_t* block, int64_t count) {
                    if (bytes.append(reinterpret_cast<const char*>(block), count).size() > LargestStandIn)
                        throw EDeviceError(EFBIG);
                });
        });
        QBuffer buffer(&bytes);
        QImageReader reader(&buffer);
        // Scaling while decoding avoids a full-size image: 4000 x 3000 becomes 160 x 120. For 8000
        // x 20 the height would be rounded down to 0, so each side is at least 1. An unknown size
        // is negative and leaves the picture unscaled.
        if (const QSize size = reader.size(); std::max(size.width(), size.height()) > ThumbnailSize)
            reader.setScaledSize(
                size.scaled(ThumbnailSize, ThumbnailSize, Qt::KeepAspectRatio).expandedTo({1, 1}));
        return reader.read();
    }

    // A null image is cached too, so a failed fetch isn't repeated for this item.
    const QImage& Thumbnail() {
        if (!fThumbnail)
            fThumbnail = fObject.Kind == TDeviceObjectKind::File ? FetchThumbnail() : QImage();
        return *fThumbnail;
    }

    std::shared_ptr<const TCameraState> fCamera;
    TDeviceObject fObject;
    // Empty until the first request; a null image means that there is no thumbnail.
    std::optional<QImage> fThumbnail;
    bool fIsDeleted = false;
};

}

// Nothing is opened yet, so this succeeds even if the camera is in use elsewhere.
std::shared_ptr<TImagingItem> CreateCameraItem(const TImagingDeviceInfo& info,
                                               const TImagingListener& listener) {
    return std::make_shared<TCameraItem>(
        std::make_shared<TCameraState>(TCameraState{info, listener}),
        TDeviceObject{.Id = DeviceObjectId.toString(), .Kind = TDeviceObjectKind::Device});
}

}
