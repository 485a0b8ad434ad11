// Choosing a device and its items, taking a picture, and turning what the device sends into bitmaps.
#include "acquisition/pxwia.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp.h"
#include "codecs/failure_reasons.h"
#include "foundation/containers/lists.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/progress.h"
#include "io/formats/detection.h"
#include "params/io_params.h"
#include "platform/desktop/gui_application.h"
#include "platform/files/files.h"
#include "platform/scanners/device_chooser.h"

namespace pixolan {

// Connects to a device the user picks, lets the device's own dialog narrow the tree to chosen
// items, and transfers an item as bitmaps. Transfer gathers the bands the device sends into a
// buffer and passes each finished page to ReadPage. ReadPage decodes it, then hands it to
// ProcessingBitmap, OnGetPage and the parameters, which must be set before the transfer starts.
// fHasDeviceFailed tells the caller afterwards whether the device or the program ended it.
bool TPXWia::ConnectToUsingDialog(bool exceptOnNoSource) {
    ListDevices();
    QStringList names;
    for (const TPXWiaDeviceInfo& device : fDevicesInfo)
        names << device.Name;
    const int chosen = names.isEmpty() ? -1 : ChooseDevice(names, fCurrentIndex, OwnerWindow(fOwner));
    if (chosen < 0 && exceptOnNoSource)
        throw EPXException("WIA device not found!");
    return chosen >= 0 && ConnectTo(chosen);
}

bool TPXWia::ShowAcquireDialog(bool) {
    if (!CheckConnected())
        return false;
    // Holds the device through the dialog, since an event during it may drop fRoot. That is why
    // fRoot is tested again afterwards.
    const std::shared_ptr<TImagingItem> device = fRoot->This;
    CheckWidgets("The dialog of a device");
    const TImagingItems chosen = device->ShowDialog(OwnerWindow(fOwner));
    if (chosen.empty() || !fRoot) {
        UpdateItems();
        return false;
    }
    // The chosen items replace the full tree, so a later Transfer without an item takes the first
    // of them.
    fRoot->Children.clear();
    AddChildren(*fRoot, chosen);
    return true;
}

// Returns only what the camera itself reports as new, since the last picture of the tree may be an old one.
std::shared_ptr<TImagingItem> TPXWia::TakeNewPicture() {
    constexpr int MostTries = 50;
    const std::shared_ptr<TImagingItem> device = fRoot->This;
    fLastEvent = pxeNone;
    std::optional<std::shared_ptr<TImagingItem>> taken = device->TakePicture();
    // No value means that taking the picture failed, which ends the loop at once. A null pointer
    // means that the picture hasn't shown up yet, and the camera is asked again, up to 50 times.
    for (int tries = 0; taken && !*taken && tries < MostTries; ++tries)
        taken = device->Synchronize();
    UpdateItems();
    return taken.value_or(nullptr);
}

bool TPXWia::Transfer(TPXWiaItem* item, bool multiPage) {
    // Assumed until the transfer proves otherwise, so the early returns below count as failures of
    // the device.
    fHasDeviceFailed = true;
    if (!CheckConnected())
        return false;
    // A picture that was taken into the camera's memory is lost when the connection closes.
    const std::shared_ptr<void> connection = fRoot->This->KeepOpen();
    // TakePicture alone isn't enough, as Connect also sets it for scanners.
    const bool takesPicture = TakePicture && fIsCamera;
    item = Resolve(item);
    // Shares ownership of the item, so it outlives a rebuild of the tree during the transfer.
    const std::shared_ptr<TImagingItem> source = takesPicture ? TakeNewPicture()
                                                 : item       ? item->This
                                                              : nullptr;
    if (!source)
        return false;
    // If the device refuses several pages, the transfer falls back to a single one.
    if (!multiPage || !source->Write(WIA_IPA_TYMED, TYMED_MULTIPAGE_CALLBACK))
        source->Write(WIA_IPA_TYMED, TYMED_CALLBACK);
    source->Write(WIA_IPA_FORMAT, TransferFormat == pxtfJpeg ? WiaImgFmt_JPEG : WiaImgFmt_MEMORYBMP);

    QUuid format;
    std::optional<TMemoryStream> page;
    bool isStopped = false; // by the program, not by the device
    const bool hasArrived = source->Transfer([&](const TImagingBand& band) {
        if (band.Message == IT_MSG_DATA_HEADER) {
            // The format comes from the header and not from the request above, as the device may
            // send something else.
            format = band.Format;
        } else if (band.Message == IT_MSG_DATA) {
            // A large page arrives in one piece, which is taken over without copying.
            if (page)
                page->WriteBytes(band.Data);
            else
                page.emplace(band.Data).SetPosition(band.Data.size());
        } else if (band.Message != IT_MSG_STATUS && page) {
            if (!ReadPage(format, page->Bytes()))
                return !(isStopped = true);
            // Without this, the message that ends the transfer would deliver the last page a
            // second time.
            page.reset();
        }
        isStopped = OnProgress && !Fire(OnProgress, std::max(band.Percent, 0));
        return !isStopped;
    });
    // A page that ReadPage rejects sets isStopped too, so it isn't blamed on the device.
    fHasDeviceFailed = !hasArrived && !isStopped;
    if (const QString reason = fHasDeviceFailed ? source->FailureText() : QString(); !reason.isEmpty())
        ReportFailureReason(reason);
    if (hasArrived && takesPicture && DeleteTakenPicture)
        source->Delete();
    return hasArrived;
}

static bool Decode(const QUuid& format, const QByteArray& bytes, TPXBitmap& bitmap, TIOParams& params) {
    TPXMemStream stream(bytes.constData(), bytes.size());
    // A memory bitmap lacks the file header by which a format is detected, so it goes straight to
    // the BMP reader. For the rest, the contents decide.
    if (format != WiaImgFmt_MEMORYBMP)
        return bitmap.Read(stream, DetectStreamFormat(stream), &params);
    TSilentProgress progress;
    BmpReadStream(stream, &bitmap, params, progress, nullptr, {bytes.size(), true});
    return !progress.HasFailed && !bitmap.IsEmpty();
}

static bool SaveBuffer(const QString& name, const char* extension, const QByteArray& bytes) try {
    // The extension follows the data: "scan.tmp" becomes "scan.jpg" for a JPEG page.
    TFileReplacement file(ExtractFilePath(name) + ExtractFileNameNoExt(name) + extension);
    file.Stream().WriteBytes(bytes);
    file.Commit();
    return true;
} catch (const EStreamError&) {
    return false;
}

bool TPXWia::ReadPage(const QUuid& format, const QByteArray& bytes) {
    const bool isJpeg = format == WiaImgFmt_JPEG;
    const bool isBmpFile = format == WiaImgFmt_BMP;
    const bool isBmp = isBmpFile || format == WiaImgFmt_MEMORYBMP;
    if (isJpeg || isBmp)
        TransferFormat = isJpeg ? pxtfJpeg : isBmpFile ? pxtfBitmap : pxtfRawBitmap;
    const char* extension = isJpeg ? ".jpg" : isBmpFile ? ".bmp" : ".raw";
    if (!SaveTransferBufferAs.isEmpty() && !SaveBuffer(SaveTransferBufferAs, extension, bytes))
        return false;

    TPXBitmap page;
    TIOParams read;
    read.NativePixelFormat = NativePixelFormat;
    if (!Decode(format, bytes, page, read))
        return false;
    const auto describe = [&](TIOParams* params) {
        // For bitmaps only the resolution, sample layout and size are copied, so the receiver's
        // other settings survive. Other formats replace them all.
        if (params && isBmp) {
            params->UpdateDpi(read.DpiX(), read.DpiY());
            params->BitsPerSample = read.BitsPerSample;
            params->SamplesPerPixel = read.SamplesPerPixel;
            params->TakeFormAsRead();
            params->Width = read.Width;
            params->Height = read.Height;
        } else if (params) {
            params->Assign(read);
        }
    };
    if (ProcessingBitmap)
        HandOverPage(page, *ProcessingBitmap);
    // Calls a copy, so the handler may change OnGetPage while it runs.
    if (const TPXMultiCallBack onPage = OnGetPage) {
        TIOParams* receivers = nullptr;
        // The callback can point receivers at its own parameters, which are filled in after it
        // returns. If it leaves the pointer null, nothing is written.
        onPage(ProcessingBitmap ? *ProcessingBitmap : page, receivers, read.DpiX(), read.DpiY());
        describe(receivers);
    }
    ProcessingInfo = {read.DpiX(), read.DpiY()};
    // The owner's parameters are used only when the caller gave none.
    describe(ProcessingParams || !fOwner ? ProcessingParams : fOwner->Params());
    return true;
}

}
