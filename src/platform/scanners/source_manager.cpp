/*
 * Runs a scanner session as a ladder of states: 2 closed, 3 manager open, 4 source open, 5
 * enabled, 6 and 7 transferring. Operations that depend on the state pass through InState, which
 * checks it and turns an EScanError into a return code and a condition for GetStatus. OpenManager
 * lists the scanners, OpenSource creates one, Enable shows the dialog or posts an event, and
 * ProcessEvent delivers that event and enters state 6. The way down mirrors this, so the dialog is
 * gone before the scanner it refers to. The default scanner and remembered settings are shared by
 * all sessions under one lock.
 */
#include "platform/scanners/source_manager.h"

#include <map>
#include <mutex>

#include "platform/controls/messages.h"
#include "platform/scanners/device_chooser.h"
#include "platform/scanners/scan_dialog.h"
#include "platform/scanners/scan_settings.h"

namespace pixolan {

// The user's choices are kept while the program runs, as drivers forget their settings when they are closed.
static std::mutex ChoicesLock;
static QString DefaultScanner;
static std::map<QString, QByteArray> SettingsByName;

static void RememberSettings(const TScanner& scanner) {
    const std::lock_guard lock(ChoicesLock);
    SettingsByName[scanner.Info().Name] = SaveScanSettings(scanner.Options());
}

static QByteArray RememberedSettings(const TScanner& scanner) {
    const std::lock_guard lock(ChoicesLock);
    // For a name without an entry, operator[] adds an empty array, so the first opening of a
    // scanner restores from empty data.
    return SettingsByName[scanner.Info().Name];
}

TSourceManager::TSourceManager() = default;
// Defined here because the header only declares TScanDialog, and unique_ptr needs the complete
// type to delete it.
TSourceManager::~TSourceManager() = default;

TTwainResult TSourceManager::Fail(TTwainCondition condition) {
    fCondition = condition;
    return TWRC_FAILURE;
}

TTwainResult TSourceManager::Fail(const EScanError& error) {
    switch (error.Fault) {
    case TScanFault::Cancelled:
        // A cancel is no failure: the return code alone reports it, and GetStatus then gives
        // TWCC_SUCCESS.
        fCondition = TWCC_SUCCESS;
        return TWRC_CANCEL;
    case TScanFault::Unsupported:
        return Fail(TWCC_BADPROTOCOL);
    case TScanFault::Busy:
        return Fail(TWCC_MAXCONNECTIONS);
    case TScanFault::Invalid:
        // Below state 4 no source is open yet, so the fault concerns the choice of scanner; later
        // it concerns a value.
        return Fail(fState < 4 ? TWCC_NODS : TWCC_BADVALUE);
    case TScanFault::Jammed:
        return Fail(TWCC_PAPERJAM);
    case TScanFault::NoPaper:
        return Fail(TWCC_NOMEDIA);
    case TScanFault::CoverOpen:
        return Fail(TWCC_INTERLOCK);
    case TScanFault::NoMemory:
        return Fail(TWCC_LOWMEMORY);
    case TScanFault::AccessDenied:
        return Fail(TWCC_DENIED);
    case TScanFault::NoAnswer:
        return Fail(TWCC_CHECKDEVICEONLINE);
    case TScanFault::DeviceError:
        break;
    }
    return Fail(TWCC_BUMMER);
}

TTwainResult TSourceManager::InState(int lowest, int highest,
                                     const std::function<TTwainResult()>& operation) {
    if (fState < lowest || fState > highest)
        return Fail(TWCC_SEQERROR);
    fCondition = TWCC_SUCCESS;
    // Restarted for each operation, so the time that the program spends between two calls doesn't
    // count towards TimeOut.
    fSilence.start();
    try {
        return operation();
    } catch (const EScanError& error) {
        // During a transfer the error is kept, and Job() throws it again until the batch ends. A
        // cancel leads to state 7, where only EndTransfer can end the batch; other errors lead to
        // state 6, where ResetTransfers works too.
        if (fState >= 6) {
            fFault = error;
            fState = error.Fault == TScanFault::Cancelled ? 7 : 6;
        }
        return Fail(error);
    }
}

TTwainResult TSourceManager::GetStatus(TTwainCondition& condition) {
    // Bypasses InState, which would clear the condition before it could be read.
    condition = std::exchange(fCondition, TWCC_SUCCESS);
    return TWRC_SUCCESS;
}

TTwainResult TSourceManager::OpenManager() {
    return InState(2, 2, [&] {
        const std::optional<std::vector<TScannerInfo>> scanners = ListScanners();
        if (!scanners)
            return Fail(TWCC_BUMMER);
        // An empty list is no error: state 3 is reached, GetFirst returns TWRC_ENDOFLIST and
        // GetDefault fails with TWCC_NODS.
        fScanners = *scanners;
        fState = 3;
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::CloseManager() {
    return InState(3, 3, [&] {
        fState = 2;
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::Describe(size_t index, TTwainIdentity& source) {
    // Callers rely on this check: a name that OpenSource can't find among 3 scanners arrives as
    // index 3, and the default of an empty list as index 0.
    if (index >= fScanners.size())
        return Fail(TWCC_NODS);
    const TScannerInfo& scanner = fScanners[index];
    source = {.Id = uint32_t(index + 1),
              .VersionInfo = ScannerDriverVersion(),
              .Manufacturer = scanner.Vendor,
              .ProductFamily = scanner.Model,
              .ProductName = scanner.Name};
    return TWRC_SUCCESS;
}

TTwainResult TSourceManager::GetFirst(TTwainIdentity& source) {
    fNextListed = 0;
    return GetNext(source);
}

TTwainResult TSourceManager::GetNext(TTwainIdentity& source) {
    return InState(3, 7, [&] {
        return fNextListed < fScanners.size() ? Describe(fNextListed++, source) : TWRC_ENDOFLIST;
    });
}

size_t TSourceManager::DefaultIndex() const {
    // The mutex isn't recursive, so a caller must not hold it already.
    const std::lock_guard lock(ChoicesLock);
    const auto found = std::ranges::find(fScanners, DefaultScanner, &TScannerInfo::Name);
    return found == fScanners.end() ? 0 : size_t(found - fScanners.begin());
}

TTwainResult TSourceManager::GetDefault(TTwainIdentity& source) {
    return InState(3, 7, [&] { return Describe(DefaultIndex(), source); });
}

TTwainResult TSourceManager::UserSelect(TTwainIdentity& source, const QWidget* parent) {
    return InState(3, 7, [&] {
        if (!IsGuiThread())
            return Fail(TWCC_OPERATIONERROR);
        QStringList names;
        for (const TScannerInfo& scanner : fScanners)
            names << scanner.Name;
        const int chosen = ChooseDevice(names, int(names.indexOf(source.ProductName)), parent);
        if (chosen < 0)
            return TWRC_CANCEL;
        const TTwainResult result = Describe(size_t(chosen), source);
        // Locked only after the dialog has closed, so that sessions in other threads don't wait
        // for the user.
        const std::lock_guard lock(ChoicesLock);
        DefaultScanner = source.ProductName;
        return result;
    });
}

TTwainResult TSourceManager::OpenSource(TTwainIdentity& source) {
    return InState(3, 3, [&] {
        const auto named = std::ranges::find(fScanners, source.ProductName, &TScannerInfo::Name);
        const size_t index =
            source.ProductName.isEmpty() ? DefaultIndex() : size_t(named - fScanners.begin());
        // Describe has already set the condition. It also fills in `source`, so a program that
        // passed an empty name learns which scanner was opened.
        if (Describe(index, source) != TWRC_SUCCESS)
            return TWRC_FAILURE;
        fScanner = std::make_unique<TScanner>(fScanners[index]);
        RestoreScanSettings(*fScanner, RememberedSettings(*fScanner));
        fTransferCount = -1;
        fMechanism = TWSX_NATIVE;
        // Set last, so an exception from the lines above leaves the session in state 3.
        fState = 4;
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::CloseSource() {
    return InState(4, 4, [&] {
        fScanner.reset();
        fState = 3;
        return TWRC_SUCCESS;
    });
}

void TSourceManager::Post(TTwainMessage message) {
    fEvents.push_back(message);
    Fire(OnEvent);
}

void TSourceManager::ShowDialog(const TTwainUserInterface& ui, bool settingsOnly) {
    using TPurpose = TScanDialog::TPurpose;
    fDialog = std::make_unique<TScanDialog>(*fScanner, settingsOnly ? TPurpose::Settings : TPurpose::Scan,
                                            ui.Parent);
    // A dialog for settings only gets no OnScan, so it never posts MSG_XFERREADY and the session
    // can't reach state 6.
    if (!settingsOnly)
        fDialog->OnScan = [this] {
            RememberSettings(*fScanner);
            fDialog->SetBusy(true);
            Post(MSG_XFERREADY);
        };
    fDialog->OnPreviewEnded = [this] { Post(MSG_NULL); };
    QObject::connect(fDialog.get(), &QDialog::accepted, [this] {
        RememberSettings(*fScanner);
        Post(MSG_CLOSEDSOK);
    });
    QObject::connect(fDialog.get(), &QDialog::rejected, [this] { Post(MSG_CLOSEDSREQ); });
    fDialog->setModal(ui.ModalUI);
    if (ui.Place)
        ui.Place(*fDialog);
    fDialog->show();
}

TTwainResult TSourceManager::Enable(const TTwainUserInterface& ui) {
    return InState(4, 4, [&] {
        if (ui.ShowUI && !IsGuiThread())
            return Fail(TWCC_OPERATIONERROR);
        fState = 5;
        if (ui.ShowUI)
            ShowDialog(ui, false);
        else
            Post(MSG_XFERREADY);
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::EnableUIOnly(const TTwainUserInterface& ui) {
    return InState(4, 4, [&] {
        if (!IsGuiThread())
            return Fail(TWCC_OPERATIONERROR);
        fState = 5;
        ShowDialog(ui, true);
        return TWRC_SUCCESS;
    });
}

TTwainResult TSourceManager::Disable() {
    return InState(5, 5, [&] {
        fDialog.reset();
        // Events left over from this session would otherwise reach the next one; an old
        // MSG_XFERREADY would start a transfer unasked.
        fEvents.clear();
        fState = 4;
        return TWRC_SUCCESS;
    });
}

bool TSourceManager::StopPreview() {
    if (!fDialog || !fDialog->IsPreviewing())
        return false;
    fDialog->Cancel();
    return true;
}

TTwainResult TSourceManager::ProcessEvent(TTwainMessage& message) {
    return InState(5, 7, [&] {
        message = MSG_NULL;
        // In states 6 and 7 events stay queued, so a request to close waits until the batch has
        // ended and the state is 5 again.
        if (fEvents.empty() || fState != 5)
            return TWRC_NOTDSEVENT;
        message = fEvents.front();
        fEvents.pop_front();
        if (message == MSG_XFERREADY) {
            fState = 6;
            fPagesDone = 0;
        }
        return TWRC_DSEVENT;
    });
}

}
