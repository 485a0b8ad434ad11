// A webcam as an imaging device: the device's item, and below it one item for the camera's picture.
#include <QDeadlineTimer>
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <QVBoxLayout>

#include "platform/controls/messages.h"
#include "platform/desktop/windows.h"
#include "platform/imaging/imaging_devices.h"
#include "platform/scanners/scan_dialog.h"
#include "platform/scanners/scan_job.h"
#include "platform/video/live_sources.h"

namespace pixolan {

namespace {

// The first pictures are dark, as the camera is still finding its exposure.
constexpr int WarmUpPictures = 8;
// Limits the whole of Snap and not the wait for a single picture. The viewfinder has no such
// limit, as the user can cancel it.
constexpr int LongestWait = 5000; // milliseconds

// Each step needs the one before it. When one fails, the result is null and the camera is released
// on return.
std::unique_ptr<TCamera> StartCamera(const QString& path) {
    std::unique_ptr<TCamera> camera = TCamera::Open(path);
    const bool runs =
        camera && camera->Use(0, TStreamUse::Decoded) && camera->Start() == TStartResult::Started;
    return runs ? std::move(camera) : nullptr;
}

// Waits a moment for the next picture. Without one, `picture` keeps the old one.
TReadResult TakeNextPicture(TCamera& camera, QImage& picture) {
    TMediaSample sample;
    const TReadResult result = camera.Read(sample);
    if (result != TReadResult::Sample)
        return result;
    const TSize size = sample.Picture->Size();
    // The picture is converted into an image of its own, so a failure halfway can't damage the old
    // one. Rows of a QImage are padded to 4 bytes, so the row length has to be passed along: 322
    // pixels take 966 bytes but occupy 968.
    QImage next(size.Width, size.Height, QImage::Format_BGR888);
    if (next.isNull() ||
        !sample.Picture->ConvertTo({TPixelLayout::BGR24, size, next.bits(), int(next.bytesPerLine())}))
        return TReadResult::Nothing;
    picture = next;
    return result;
}

// Takes a picture without any window. Returns a null image when the camera doesn't start, fails or
// delivers nothing in time, or when the callback cancels.
QImage Snap(const QString& path, const TImagingCallback& callback) {
    const std::unique_ptr<TCamera> camera = StartCamera(path);
    QImage last;
    const QDeadlineTimer end(LongestWait);
    // Nine pictures are read, each replacing the one before, so the eight of the warm-up are
    // dropped. If time runs out earlier, the latest picture so far is used.
    for (int seen = 0; camera && seen <= WarmUpPictures && !end.hasExpired();) {
        const TReadResult result = TakeNextPicture(*camera, last);
        // The callback is also asked when no picture came, so a slow camera can be cancelled. The
        // progress runs from 0 to 88 percent, as `seen` is at most 8 here.
        if (result == TReadResult::Error || !callback({IT_MSG_STATUS, seen * 100 / (WarmUpPictures + 1)}))
            return {};
        seen += result == TReadResult::Sample;
    }
    return last;
}

// Returns the picture that is shown when the user takes it; null when the user cancels.
QImage SnapInViewfinder(const TImagingDeviceInfo& info, const QWidget* owner) {
    QDialog dialog;
    dialog.setWindowTitle(info.Name);
    // Otherwise closing this dialog could end the program when no other window is open.
    dialog.setAttribute(Qt::WA_QuitOnClose, false);
    // May be null. The dialog opens all the same, and the first tick of the timer shows the
    // message.
    const std::unique_ptr<TCamera> camera = StartCamera(info.Port);
    auto* finder = new QLabel;
    finder->setAlignment(Qt::AlignCenter);
    finder->setMinimumSize(320, 240);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Cancel);
    QPushButton* take = buttons->addButton("&Take Picture", QDialogButtonBox::AcceptRole);
    take->setDefault(true);
    // Stays disabled until there is a picture to return.
    take->setEnabled(false);
    auto* layout = new QVBoxLayout(&dialog);
    layout->addWidget(finder, 1);
    layout->addWidget(buttons);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    dialog.resize(664, 540);
    KeepAbove(dialog, owner);

    QImage shown;
    // Declared after everything that its function uses, so it is destroyed first and can't fire on
    // objects that are gone.
    QTimer refresh;
    refresh.callOnTimeout([&] {
        const TReadResult result = camera ? TakeNextPicture(*camera, shown) : TReadResult::Error;
        if (result == TReadResult::Nothing)
            return;
        take->setEnabled(result == TReadResult::Sample);
        // Just the view is scaled to the label; `shown` keeps the full size for the transfer.
        if (result == TReadResult::Sample)
            return finder->setPixmap(QPixmap::fromImage(
                shown.scaled(finder->size(), Qt::KeepAspectRatio, Qt::SmoothTransformation)));
        // An error is final: no further picture is tried and Cancel is what remains.
        refresh.stop();
        finder->setText("The camera is in use or gives no picture");
    });
    refresh.start(10);
    return ExecuteModal(dialog) ? shown : QImage();
}

// Holds either a picture taken in the viewfinder or just the camera's path, from which Transfer
// takes one when asked.
class TWebcamPicture : public TImagingItem {
public:
    // The first transfer sends `taken` if there is one. Each other transfer takes a new picture.
    explicit TWebcamPicture(const QString& path, const QImage& taken = {}) : fPath(path), fTaken(taken) {}

    uint32_t ItemType() override { return WiaItemTypeImage | WiaItemTypeFile | WiaItemTypeTransfer; }
    // These values are fixed, so reading them doesn't need the camera.
    std::optional<TImagingValue> Read(uint32_t property) override {
        return ValueIn({{WIA_IPA_ITEM_NAME, {"Picture"}},
                        {WIA_IPA_FORMAT, WritableFormat(WiaImgFmt_MEMORYBMP)},
                        {WIA_IPA_TYMED, WritableList(TYMED_CALLBACK, {TYMED_CALLBACK})}},
                       property);
    }
    bool Transfer(const TImagingCallback& callback) override {
        // The exchange empties fTaken, so the second transfer takes a new picture instead of
        // repeating the first.
        const QImage picture = fTaken.isNull() ? Snap(fPath, callback) : std::exchange(fTaken, {});
        // Header and rows go out as one block with 24 bits per pixel. The termination message
        // follows only when that was accepted.
        return !picture.isNull() &&
               SendDIB(DIBHeader(picture.width(), picture.height(), 24, 0, 0) + DIBRowsOf(picture),
                       callback) &&
               callback({IT_MSG_TERMINATION, 100});
    }

private:
    QString fPath;
    QImage fTaken;
};

// Starts no camera by itself. Its children take their picture during the transfer, while
// ShowDialog returns an item that already carries the one the user chose.
class TWebcam : public TImagingItem {
public:
    explicit TWebcam(const TImagingDeviceInfo& info) : fInfo(info) {}

    uint32_t ItemType() override { return WiaItemTypeRoot | WiaItemTypeDevice | WiaItemTypeFolder; }
    TImagingItems Children() override { return {std::make_shared<TWebcamPicture>(fInfo.Port)}; }
    std::optional<TImagingValue> Read(uint32_t property) override {
        // Opens the device just for this test and closes it at once, without starting a stream.
        if (property == WIA_DPA_CONNECT_STATUS)
            return TImagingValue{int(TCameraDevice::Open(fInfo.Port) != nullptr)};
        return ValueIn(DeviceValues(fInfo), property);
    }
    TImagingItems ShowDialog(const QWidget* parent) override {
        // The dialog can only run on the GUI thread. On another one this gives an empty list, as
        // if the user had cancelled.
        const QImage taken = IsGuiThread() ? SnapInViewfinder(fInfo, parent) : QImage();
        return taken.isNull() ? TImagingItems()
                              : TImagingItems{std::make_shared<TWebcamPicture>(fInfo.Port, taken)};
    }

private:
    TImagingDeviceInfo fInfo;
};

}

std::shared_ptr<TImagingItem> CreateWebcamItem(const TImagingDeviceInfo& info) {
    return std::make_shared<TWebcam>(info);
}

}
