// The sources of all three APIs in one list, choosing one, and acquiring from it.
#include "acquisition/imscan.h"
#include "acquisition/pxwia.h"
#include "acquisition/pxxAcquire.h"
#include "acquisition/pxxAcquireForm.h"
#include "acquisition/pxxDCIM.h"
#include "codecs/failure_reasons.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/pxwords.h"
#include "foundation/tasks/progress.h"
#include "platform/desktop/gui_application.h"
#include "platform/scanners/scan_dialog.h"
#include "platform/scanners/twain_types.h"
#include "viewer/pxview.h"

namespace pixolan {

// Numbers and names the devices of TWAIN, WIA and DCIM through one set of calls, lets the user or
// the program choose one, and acquires through the chosen API. Listing turns an API and an index
// into a TPXAcquireSource, whose text form goes to the dialog; SetSourceByStr turns the chosen
// text back into an API and an index. fSelectedSourceApi holds the chosen API, while that API's
// own object holds the selected device. Acquire depends on both, and looks for devices again if
// the API lists none.
static constexpr TPXAcquireApi AllApis[] = {pxaTwain, pxaWIA, pxaDCIM};

// An empty set stands for all APIs, so a caller that has no preference can pass {}.
static bool Includes(TPXAcquireApis apis, TPXAcquireApi api) {
    return apis.IsEmpty() || apis.Has(api);
}

// Fetches the WIA object from fOwner on first use and keeps it in fWiaParams. Code that runs after
// a positive SourceCount(pxaWIA) can therefore use fWiaParams directly.
TPXWia* TPXAcquireParams::AttachedWIAParams() {
    if (!fWiaParams && fOwner)
        fWiaParams = &fOwner->Wia();
    return fWiaParams;
}

// Listing

int TPXAcquireParams::SourceCount(TPXAcquireApi api) {
    if (api == pxaTwain && AttachedTwainParams)
        return AttachedTwainParams->SourceCount();
    // Counting WIA devices isn't passive: DevicesInfoCount connects to the first device if none is
    // connected yet.
    if (api == pxaWIA && AttachedWIAParams())
        return fWiaParams->DevicesInfoCount();
    // Gives 0 for pxaNone and for an API whose object is missing, so a positive count also proves
    // that the object is there.
    return api == pxaDCIM && AttachedDCIMParams ? AttachedDCIMParams->SourceCount() : 0;
}

TPXAcquireSource TPXAcquireParams::SourceInfo(TPXAcquireApi api, int index) {
    // This check also guards the pointers used below, since an index can only be below the count
    // if the API's object exists.
    if (index < 0 || index >= SourceCount(api))
        return {};
    if (api == pxaTwain) {
        const QString name = AttachedTwainParams->GetSourceName(index);
        // The kind of a TWAIN source is guessed from its name, whatever the case of the letters.
        // "SCAN" is tried first, so "ScanCam" becomes a scanner, "WebCam" a camera, and a name
        // with neither word stays pxadUnknown.
        const auto says = [&](const char* word) { return name.contains(word, Qt::CaseInsensitive); };
        return {api, index, name, says("SCAN") ? pxadScanner : says("CAM") ? pxadCamera : pxadUnknown};
    }
    if (api == pxaWIA) {
        const TPXWiaDeviceInfo& device = *fWiaParams->GetDevicesInfo(index);
        return {api, index, device.Name, device.DeviceType == pxwScanner ? pxadScanner : pxadCamera};
    }
    const TPXPortableDevicesSource source = AttachedDCIMParams->GetSources(index);
    return {api, index, source.Name.isEmpty() ? "Device" : source.Name,
            source.IsDrive ? pxadDrive : pxadDevice};
}

void TPXAcquireParams::FillListWithSources(QStringList& list, TPXAcquireApis apis, bool nameOnly) {
    list.clear();
    // Goes through the APIs in the order of AllApis. The stable sort below keeps that order for
    // entries whose keys are equal.
    for (const TPXAcquireApi api : AllApis)
        for (int index = 0, count = Includes(apis, api) ? SourceCount(api) : 0; index < count; ++index) {
            const TPXAcquireSource source = SourceInfo(api, index);
            list << (nameOnly ? source.Name : AcquireSourceToStr(source));
        }
    // The "|" after a name would sort after letters, and so put "Scanner 2" before "Scanner".
    const auto key = [](QString text) { return text.toCaseFolded().replace(u'|', u'\1'); };
    // A list of TWAIN or WIA sources alone stays unsorted, so a position in it is also the
    // source's index. Other sets, the empty one included, are sorted, and there a position says
    // nothing about the index.
    if (apis != TPXAcquireApis{pxaTwain} && apis != TPXAcquireApis{pxaWIA})
        std::ranges::stable_sort(list, {}, key);
}

int TPXAcquireParams::IndexOfName(TPXAcquireApi api, const QString& name) {
    // The count is tested before the objects are used below, as it is 0 when the API's object is
    // missing.
    if (name.isEmpty() || SourceCount(api) == 0)
        return -1;
    if (api == pxaTwain)
        return AttachedTwainParams->SourceNameToIndex(name);
    return api == pxaWIA ? fWiaParams->SourceNameToIndex(name) : AttachedDCIMParams->SourceNameToIndex(name);
}

TPXAcquireSource TPXAcquireParams::FindListed(const QString& name) {
    // The first API that knows the name wins, so a device that both TWAIN and WIA list under one
    // name is found as a TWAIN source.
    for (const TPXAcquireApi api : AllApis)
        if (const int index = IndexOfName(api, name); index >= 0)
            return SourceInfo(api, index);
    return {};
}

TPXAcquireSource TPXAcquireParams::FindSourceByName(const QString& name) {
    return IsAcquireSourceStr(name) ? StrToAcquireSource(name) : FindListed(name);
}

void TPXAcquireParams::Refresh(TPXAcquireApis apis) {
    if (Includes(apis, pxaTwain) || Includes(apis, pxaWIA))
        ForgetScanners();
    if (Includes(apis, pxaTwain) && AttachedTwainParams)
        AttachedTwainParams->SetDefaultParams();
    // Tests fWiaParams rather than AttachedWIAParams(), so a refresh doesn't fetch the WIA object
    // if nothing has used it yet.
    if (Includes(apis, pxaWIA) && fWiaParams)
        fWiaParams->Refresh();
    if (Includes(apis, pxaDCIM) && AttachedDCIMParams)
        AttachedDCIMParams->Refresh();
}

// Finds devices that were off or unplugged at the last search. Searching for scanners takes seconds, so this
// is only done when the user chooses a source or there is none.
void TPXAcquireParams::LookAgain(TPXAcquireApis apis) {
    if (Includes(apis, pxaTwain) || Includes(apis, pxaWIA)) {
        // TPXWia::Refresh calls ForgetScanners itself, so the other branch is needed only when WIA
        // isn't refreshed. The TWAIN sources are listed anew in both cases, even if only WIA was
        // asked for.
        if (Includes(apis, pxaWIA) && AttachedWIAParams())
            fWiaParams->Refresh();
        else
            ForgetScanners();
        if (AttachedTwainParams)
            AttachedTwainParams->ListSourcesAnew();
    }
    if (Includes(apis, pxaDCIM) && AttachedDCIMParams)
        AttachedDCIMParams->Refresh();
}

// Choosing

TPXAcquireApi TPXAcquireParams::SelectedSourceApi() {
    // Falls back to TWAIN without storing it, so that merely asking doesn't select a source.
    // SelectedSource does store the fallback.
    return fSelectedSourceApi == pxaNone && SourceCount(pxaTwain) > 0 ? pxaTwain : fSelectedSourceApi;
}

TPXAcquireSource TPXAcquireParams::SelectedSource() {
    if (fSelectedSourceApi == pxaNone && SourceCount(pxaTwain) > 0)
        SetSource(pxaTwain);
    const TPXAcquireApi api = SelectedSourceApi();
    if (SourceCount(api) == 0)
        return {};
    // SourceInfo checks the range, so an API with nothing selected, whose index is -1, gives an
    // empty source.
    return SourceInfo(api, api == pxaTwain ? AttachedTwainParams->SelectedSource()
                           : api == pxaWIA ? fWiaParams->ConnectedDeviceIndex()
                                           : AttachedDCIMParams->SelectedSource());
}

bool TPXAcquireParams::SetSource(TPXAcquireApi api, int index) {
    // The API is stored before the device is tried and stays selected even if this returns false.
    fSelectedSourceApi = api;
    if (api == pxaTwain && AttachedTwainParams) {
        // For TWAIN, -1 asks for the default source, and a result that is still negative fails.
        // WIA and DCIM take a negative index as 0, the first device.
        index = index == -1 ? AttachedTwainParams->GetDefaultSource() : index;
        if (index >= 0)
            AttachedTwainParams->SetSelectedSource(index);
        return index >= 0;
    }
    if (api == pxaWIA && AttachedWIAParams())
        return fWiaParams->ConnectTo(std::max(index, 0));
    if (api != pxaDCIM || !AttachedDCIMParams)
        return false;
    AttachedDCIMParams->SetSelectedSource(std::max(index, 0));
    return true;
}

bool TPXAcquireParams::SetSource(TPXAcquireApi api, const QString& name) {
    if (api == pxaDCIM) {
        // An unknown DCIM name leaves the selected API as it was, whereas the code below switches
        // to TWAIN or WIA before it looks for the name.
        const int index = IndexOfName(api, name);
        return index >= 0 && SetSource(api, index);
    }
    fSelectedSourceApi = api;
    if (api == pxaTwain)
        return AttachedTwainParams && AttachedTwainParams->SelectSourceByName(name);
    return api == pxaWIA && AttachedWIAParams() && fWiaParams->ConnectTo(name);
}

bool TPXAcquireParams::SetSourceByStr(const QString& text) {
    TPXAcquireSource source;
    try {
        // Text that isn't in the form of AcquireSourceToStr raises an exception and is then looked
        // up as a plain device name.
        source = StrToAcquireSource(text);
    } catch (const EPXException&) {
        source = FindListed(text);
    }
    // The location in the text may be out of date if devices came or went since it was made. If
    // the text says location 2 but the device of that name is now at 0, the name decides and 0 is
    // used. The location serves as a last resort when the name isn't listed.
    const bool isInPlace = SourceInfo(source.Api, source.Location).Name == source.Name;
    const int listed = isInPlace ? -1 : IndexOfName(source.Api, source.Name);
    return SetSource(source.Api, listed >= 0 ? listed : source.Location);
}

bool TPXAcquireParams::SelectSource(TPXAcquireApis apis, int deviceGlyphHue) {
    // Must come before the sources are counted or listed below, or a device switched on since the
    // last search would be missing from the choice.
    LookAgain(apis);
    if (apis == TPXAcquireApis{pxaTwain}) {
        if (SourceCount(pxaTwain) == 0) // the dialog would be empty
            throw EPXException(LookupMsgWord(PXMsg_NoAcquisitionDevices));
        QString name;
        return AttachedTwainParams &&
               TwainSelectSourceDialog(name, AttachedTwainParams->TwainShared, OwnerWindow(fOwner), true) &&
               SetSource(pxaTwain, name);
    }
    if (apis != TPXAcquireApis{pxaWIA})
        return ChooseFromAll(apis, deviceGlyphHue);
    if (!AttachedWIAParams() || !fWiaParams->ConnectToUsingDialog(false))
        return false;
    // Reached only after a device was connected, so cancelling the dialog keeps the API selected
    // before.
    fSelectedSourceApi = pxaWIA;
    return true;
}

bool TPXAcquireParams::ChooseFromAll(TPXAcquireApis apis, int deviceGlyphHue) {
    QStringList sources;
    // Passes false for nameOnly because SetSourceByStr needs the API and the location, which a
    // bare name lacks.
    FillListWithSources(sources, apis, false);
    CheckWidgets("The choice of a device");
    TPXAcquireForm form;
    form.SetSources(sources);
    // SelectedSource may itself select the default TWAIN source here, if no API was selected yet.
    form.SetSelectedSource(AcquireSourceToStr(SelectedSource()));
    form.DeviceGlyphHue = deviceGlyphHue;
    TPXView* view = fOwner ? fOwner->View() : nullptr;
    const std::optional<TFont> font = fOwner ? fOwner->DialogFont() : std::nullopt;
    form.setFont(ToQFont(font ? *font : GetScaledDialogFont(view)));
    KeepAbove(form, view);
    // Fires before the test for an empty list, so a handler gets the form even when the exception
    // follows.
    if (view)
        view->Fire(view->OnShowDialog, *view, pxfAcquireSource, form);
    if (sources.isEmpty())
        throw EPXException(LookupMsgWord(PXMsg_NoAcquisitionDevices));
    return form.exec() == QDialog::Accepted && SetSourceByStr(form.SelectedSource());
}

// Acquiring

bool TPXAcquireParams::Acquire(TPXBitmap& bitmap, TIOParams* params, const TPXProgressEvent& onProgress,
                               bool nativePixelFormat) {
    return Acquire(false, &bitmap, params, {}, onProgress, nativePixelFormat);
}

bool TPXAcquireParams::Acquire(const TPXMultiCallBack& onGetImage, const TPXProgressEvent& onProgress,
                               bool nativePixelFormat) {
    return Acquire(true, nullptr, nullptr, onGetImage, onProgress, nativePixelFormat);
}

bool TPXAcquireParams::Acquire(bool multiple, TPXBitmap* bitmap, TIOParams* params,
                               const TPXMultiCallBack& onGetImage, const TPXProgressEvent& onProgress,
                               bool nativePixelFormat) {
    // Clears an abort left from an earlier call, which would otherwise end the loop over WIA
    // pictures before its first turn.
    Aborting = false;
    // SelectedSourceApi gives pxaNone only when TWAIN lists nothing, so TWAIN is searched. If a
    // source turns up, the later calls settle on TWAIN by themselves.
    if (const TPXAcquireApi api = SelectedSourceApi(); SourceCount(api) == 0)
        LookAgain({api == pxaNone ? pxaTwain : api});
    if (TPXWia* wia = Wia())
        return AcquireWithWia(*wia, multiple, bitmap, params, onGetImage, nativePixelFormat);
    if (SelectedSourceApi() == pxaDCIM && AttachedDCIMParams)
        return AttachedDCIMParams->AcquireEx(multiple, bitmap, params, onGetImage, {}, false, onProgress);
    TPXTwainParams* twain = Twain();
    if (!twain) {
        const QString reason = LookupMsgWord(PXMsg_NoAcquisitionDevices);
        // The reason goes to two places: the TWAIN object, for callers that read its last error,
        // and ReportFailureReason.
        if (AttachedTwainParams)
            AttachedTwainParams->SetLastError(TWRC_FAILURE, reason);
        ReportFailureReason(reason);
        return false;
    }
    TProgressRec progress = InitProgressRec(fOwner ? fOwner->Component() : this, Aborting, onProgress);
    // Without this, the error of an earlier acquisition could be reported below as the reason for
    // this one.
    twain->ForgetLastError();
    const bool hasCome =
        PXTW_Acquire({bitmap, params, onGetImage, nativePixelFormat}, multiple, *twain, progress);
    // A cancel by the user isn't reported as a failure, though the result is still false.
    if (!hasCome && twain->LastError != TWRC_CANCEL && !twain->LastErrorStr.isEmpty())
        ReportFailureReason(twain->LastErrorStr);
    if (QWidget* window = OwnerWindow(fOwner))
        window->setFocus();
    return hasCome;
}

bool TPXAcquireParams::AcquireWithWia(TPXWia& wia, bool multiple, TPXBitmap* bitmap, TIOParams* params,
                                      const TPXMultiCallBack& onGetImage, bool nativePixelFormat) {
    if (fWIAVisibleDialog && !wia.ShowAcquireDialog(true))
        return false;
    // These values carry the arguments to TPXWia::ReadPage, which runs inside Transfer and reads
    // them from the object. They must be in place before the first Transfer.
    const TTemporarily target(wia.ProcessingBitmap, bitmap);
    const TTemporarily described(wia.ProcessingParams, params);
    const TTemporarily handler(wia.OnGetPage, onGetImage, bool(onGetImage));
    const TTemporarily native(wia.NativePixelFormat, nativePixelFormat);
    // Connect sets TakePicture for scanners and clears it for cameras, so unless the program
    // changes it, this branch serves cameras.
    if (multiple && fWIAVisibleDialog && wia.Device()->Children.size() > 1 && !wia.TakePicture) {
        // The tree holds the pictures that the user has chosen. One that can't be read doesn't stop the
        // others.
        bool hasAny = false, isMissingAny = false;
        // The device and the size are read again on each turn, as the tree may be replaced while a
        // picture is transferred.
        for (size_t index = 0; wia.Device() && index < wia.Device()->Children.size() && !Aborting; ++index) {
            const bool hasCome = wia.Transfer(wia.Device()->Children[index].get(), false);
            hasAny |= hasCome;
            // Counts failures of the device, not a stop by the program. If the second of three
            // pictures fails on the device, the first and third are still delivered, but the
            // result is false.
            isMissingAny |= !hasCome && wia.HasDeviceFailed();
        }
        return hasAny && !isMissingAny && !Aborting;
    }
    // Without a selected feeder, a request for several pages becomes a request for one.
    multiple = multiple && WiaHas(WIA_DPS_DOCUMENT_HANDLING_SELECT, WIA_FEEDER);
    if (multiple) {
        // The user may have asked for both sides in the dialog.
        const bool duplex = fDuplex || (fWIAVisibleDialog && DuplexEnabled());
        wia.SetDeviceProperty(WIA_DPS_DOCUMENT_HANDLING_SELECT, WIA_FEEDER | (duplex ? WIA_DUPLEX : 0));
    }
    // With nullptr, Transfer takes the first image in the tree, which after the dialog is the
    // first of the chosen items.
    return wia.Transfer(nullptr, multiple);
}

}
