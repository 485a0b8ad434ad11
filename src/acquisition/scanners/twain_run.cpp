/*
 * Drives a run up and down through TWAIN's states: 2 with the manager loaded, 3 with it open, 4
 * with a source open, 5 with the source enabled, 6 with a page ready and 7 during its transfer.
 * Each step checks `nState` first and changes it afterwards, so the destructor can climb down from
 * wherever a run has stopped. Requests pass through `PXTW_Mgr` or `PXTW_DS`, which leave their
 * outcome in the run. While the source is enabled, the modal loop waits for events and the message
 * hook answers them with transfers or by disabling the source.
 */
#include "acquisition/scanners/twain_run.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QEventLoop>
#include <QScopeGuard>
#include <QTimer>

#include "acquisition/scanners/twain_capabilities.h"
#include "acquisition/scanners/twain_log.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/pxsettings.h"
#include "platform/desktop/gui_application.h"
#include "platform/desktop/windows.h"

namespace pixolan {

bool HasTwainOption(TPXTwainCompatibilityOption option) {
    return PXGlobalSettings().TwainCompatibilityOptions().Has(option);
}

// Makes testing and setting the program's flag a single step, so that two threads can't both get
// the turn.
static std::mutex TurnLock;

bool IsTwainBusy() {
    const std::lock_guard lock(TurnLock);
    return PXGlobalSettings().IsInsideTwain();
}

TTwainTurn::TTwainTurn() : fActiveWindow(IsGuiThread() ? QApplication::activeWindow() : nullptr) {
    const std::lock_guard lock(TurnLock);
    // The old value tells whether this object got the turn. Setting a flag that is already set
    // changes nothing, and the destructor clears it only for the object that found it clear.
    fIsOurs = !PXGlobalSettings().IsInsideTwain();
    PXGlobalSettings().SetIsInsideTwain(true);
}

TTwainTurn::~TTwainTurn() {
    if (!fIsOurs)
        return;
    // The scanner's dialog may have taken the focus. It is given back before the flag is cleared,
    // while no other run can begin.
    if (fActiveWindow && !fActiveWindow->isActiveWindow())
        fActiveWindow->activateWindow();
    const std::lock_guard lock(TurnLock);
    PXGlobalSettings().SetIsInsideTwain(false);
}

static void FillAppIdentity(TTwainIdentity& identity, const TPXTwainParams& params) {
    identity = {.Language = params.Language,
                .Country = params.Country,
                .VersionInfo = params.AppVersionInfo(),
                .Manufacturer = params.AppManufacturer(),
                .ProductFamily = params.AppProductFamily(),
                .ProductName = params.AppProductName()};
}

TGrec::TGrec(TPXTwainParams& params) : TWParams(&params), PTwainShared(&params.TwainShared) {
    FillAppIdentity(AppId, params);
    // File transfer wins if both kinds are asked for. A run that begins as buffered may still
    // become native in `PXTW_SetCapabilities`.
    TransferMode = params.FileTransfer() || params.CompatibilityMode ? tmFile
                   : params.BufferedTransfer()                       ? tmBuffered
                                                                     : tmNative;
}

// The steps go in the order of the states, and a step whose state the run hasn't reached does
// nothing. So a run that failed halfway is cleaned up here too.
TGrec::~TGrec() {
    PXTW_CloseSource(*this);
    PXTW_CloseSourceManager(*this);
    PXTW_UnloadSourceManager(*this, HasTwainOption(pxtcReleaseTwainResources));
}

bool TGrec::ShouldStop() const {
    return fAborting || (Progress && Progress->Aborting && *Progress->Aborting);
}

// Calls

QString ConditionCodeText(int condition) {
    static constexpr const char* FeederError = "Transfer failed because of a feeder error";
    // The index is the condition code, so the order matters and unused codes need their nullptr.
    // Neighbouring literals without a comma between them form one entry.
    static constexpr const char* Texts[] = {
        "Operation worked",
        "General failure. Unload Source immediately",
        "Not enough memory to complete operation",
        "Source Manager unable to find the specified Source",
        "Source is connected to maximum supported number of applications",
        "Source or Source Manager reported an error to the user and handled the error; no application action "
        "required",
        "Capability not supported by Source or operation (get, set) is not supported on capability, or "
        "capability "
        "had dependencies on other capabilities and cannot be operated upon at this time",
        nullptr,
        nullptr,
        "Unrecognized operation triplet",
        "Data parameter out of supported range",
        "Illegal operation for current Source Manager Source state",
        "Unknown destination in DSM_Entry",
        "Capability not supported by Source",
        "Operation not supported on capability",
        "Capability has dependencies on other capabilities and cannot be operated upon at this time",
        "File System operation is denied (file is protected)",
        "Operation failed because file already exists",
        "File not found",
        "Operation failed because directory is not empty",
        FeederError,
        FeederError,
        "The file could not be written",
        "The scanner doesn't answer",
        "A cover or lid is open",
        nullptr,
        nullptr,
        nullptr,
        nullptr,
        "There is no paper in the feeder"};
    // The cast turns a negative code into a huge number, which fails the range check. Code 7 is in
    // range but has no text, and gives "Unknown Condition 7".
    return size_t(condition) < std::size(Texts) && Texts[condition]
               ? Texts[condition]
               : QStringLiteral("Unknown Condition %1").arg(condition);
}

TTwainCondition GetConditionCode(TGrec& run) {
    TTwainCondition condition = TWCC_SEQERROR;
    // Below state 3 no open manager could be asked, so the answer is a sequence error. If the
    // question itself fails, it is a general failure.
    if (run.nState >= 3 && run.Manager->GetStatus(condition) != TWRC_SUCCESS)
        return TWCC_BUMMER;
    return condition;
}

// Keeps the first error, as later ones tend to be its consequences. The codes are copied only for
// details between `ED_CAP_GET` and `ED_DS_FAILURE`, so the order of that enumeration matters, and
// no other request may come between the failure and this call.
void RecordErrorDetail(TGrec& run, ErrorDetail detail) {
    if (run.nErrDetail != ED_NONE)
        return;
    const bool hasCodes = detail >= ED_CAP_GET && detail <= ED_DS_FAILURE;
    run.nErrDetail = detail;
    run.nErrRC = hasCodes ? uint16_t(run.rc) : 0;
    run.nErrCC = hasCodes ? uint16_t(run.condition) : 0;
}

static void Call(TGrec& run, const char* tag, const TTwainCall& call) {
    // Set beforehand, so that a missing manager or an exception counts as a failure rather than
    // leaving the result of the previous request.
    run.rc = TWRC_FAILURE;
    run.driverException = false;
    try {
        if (run.Manager)
            run.rc = call(*run.Manager);
    } catch (const std::exception& error) {
        TwainLogWrite(tag, QStringLiteral("Exception -> ") + error.what());
        run.driverException = true;
    }
}

// A missing capability is not an error of the run, as programs ask for many that a source lacks.
static QString NoteFailure(TGrec& run, bool isError = true) {
    // After an exception in the driver, it isn't asked for the reason; a general failure is
    // assumed.
    run.condition = run.driverException ? TWCC_BUMMER : GetConditionCode(run);
    const QString text = run.rc == TWRC_CANCEL ? CancelText : ConditionCodeText(run.condition);
    if (run.TWParams && isError)
        run.TWParams->SetLastError(run.rc, text);
    return text;
}

bool PXTW_DS(TGrec& run, TTwainGroup group, TTwainData data, TTwainMessage message, const TTwainCall& call) {
    TwainLogWrite(__func__, QString::asprintf("DSM_Entry(%8X %4X %4X)", group, data, message));
    Call(run, __func__, call);
    // For these data a refusal is an ordinary answer. It is logged and sets the run's condition,
    // but doesn't become the last error that the program sees.
    const bool asksAbility = data == DAT_CAPABILITY || data == DAT_IMAGELAYOUT || data == DAT_CUSTOMDSDATA;
    // The end of a page and the answer about an event aren't failures, yet they make this function
    // return false, so callers that care must look at `run.rc`. `NoteFailure` is evaluated as an
    // argument, so the condition is set even while the log is off.
    if (run.rc != TWRC_SUCCESS && run.rc != TWRC_XFERDONE && data != DAT_EVENT)
        TwainLogWrite(__func__, NoteFailure(run, !asksAbility));
    return run.rc == TWRC_SUCCESS;
}

bool PXTW_Mgr(TGrec& run, const TTwainCall& call) {
    Call(run, __func__, call);
    if (run.rc != TWRC_SUCCESS)
        TwainLogWrite(__func__, "PXTW_Mgr : " + NoteFailure(run));
    return run.rc == TWRC_SUCCESS;
}

// Steps up

bool PXTW_LoadSourceManager(TGrec& run) {
    // A reference into the shared data, so that later runs with the same parameters find the
    // engine already loaded.
    IScannerEngine*& engine = run.PTwainShared->hDSMLib;
    try {
        TwainLogWrite(__func__, engine ? "Already loaded" : "Loading");
        engine = &Engine<IScannerEngine>();
    } catch (const EEngineMissing& error) {
        if (run.TWParams)
            run.TWParams->SetLastError(TWRC_FAILURE, error.Text());
    }
    if (engine && run.nState < 2) {
        run.Manager = std::make_unique<TSourceManager>();
        // The function refers to the run, which in turn owns the manager, so the run must stay at
        // its address while the manager exists.
        run.Manager->ShouldStop = [&run] { return run.ShouldStop(); };
        run.nState = 2;
    }
    return TwainLogResult(__func__, run.nState >= 2);
}

bool PXTW_OpenSourceManager(TGrec& run) {
    if (run.nState == 2 && PXTW_Mgr(run, &TSourceManager::OpenManager))
        run.nState = 3;
    return TwainLogResult(__func__, run.nState >= 3);
}

static void SetCustomDSData(TGrec& run) {
    if (const QByteArray data = run.TWParams->SourceSettings().Bytes(); !data.isEmpty())
        PXTW_DS(run, DG_CONTROL, DAT_CUSTOMDSDATA, MSG_SET,
                [&](auto& source) { return source.SetCustomData(data); });
}

static void GetCustomDSData(TGrec& run) {
    QByteArray data;
    PXTW_DS(run, DG_CONTROL, DAT_CUSTOMDSDATA, MSG_GET,
            [&](auto& source) { return source.GetCustomData(data); });
    // An empty answer leaves the settings that were saved earlier.
    if (data.isEmpty() || !run.TWParams)
        return;
    run.TWParams->SourceSettings().Clear();
    run.TWParams->SourceSettings().WriteBytes(data);
}

bool PXTW_OpenSource(TGrec& run) {
    if (run.nState != 3) {
        TwainLogWrite(__func__, "Already loaded");
        return false;
    }
    // The manager opens its default source for an empty identity, which is what remains if no
    // source is selected.
    TTwainIdentity& source = run.SourceId = {};
    if (const QString name = run.TWParams->GetSourceName(run.TWParams->SelectedSource()); !name.isEmpty()) {
        bool isListed = PXTW_Mgr(run, [&](auto& manager) { return manager.GetFirst(source); });
        // The name must match exactly. The identity is emptied before each step, so that nothing
        // of the previous source is left in it when the list ends.
        while (isListed && source.ProductName != name)
            isListed = PXTW_Mgr(run, [&](auto& manager) { return manager.GetNext(source = {}); });
    }
    TwainLogWrite(__func__, source.ProductName.isEmpty() ? QStringLiteral("Opening default source")
                                                         : "Opening \"" + source.ProductName + '"');
    if (!PXTW_Mgr(run, [&](auto& manager) { return manager.OpenSource(source); })) {
        RecordErrorDetail(run, ED_DSM_FAILURE);
        return TwainLogResult(__func__, false);
    }
    run.nState = 4;
    // A source accepts these data only in state 4. Since they come before the negotiation,
    // capabilities that are sent later prevail over the saved settings.
    SetCustomDSData(run);
    TwainLogWrite(__func__,
                  "Success opening name:\"" + source.ProductName + "\" ver:\"" + source.VersionInfo +
                      QString::asprintf("\" twain:%u.%u", source.ProtocolMajor, source.ProtocolMinor));
    return true;
}

bool OpenSelectedSource(TGrec& run) {
    // Stops at the first step that fails; the destructor of the run undoes the earlier ones.
    return PXTW_LoadSourceManager(run) && PXTW_OpenSourceManager(run) && PXTW_OpenSource(run);
}

// The active window stays enabled, since that is where a program has its Cancel button. So do its parents, as
// a disabled window disables its children.
static void DisableOtherWindows(TGrec& run) {
    // A window that is already disabled is not listed, or `PXTW_DisableSource` would later enable
    // a window that the program itself had disabled.
    for (QWidget* window : QApplication::topLevelWidgets())
        if (window->isVisible() && window->isEnabled() && window != QApplication::activeWindow() &&
            !window->findChildren<QWidget*>().contains(QApplication::activeWindow())) {
            window->setEnabled(false);
            run.WindowList.emplace_back(window);
        }
}

// Centring on the owner needs an active window. Without one, the dialog is centred on the monitor
// instead.
static void PlaceDialog(QWidget& dialog) {
    const TPXDialogCentering centering = PXGlobalSettings().TwainDialogCentering();
    const QWidget* active = QApplication::activeWindow();
    if (centering == pxcOwnerFormCenter && active) {
        const QRect frame = active->frameGeometry();
        CenterWindowInRect(dialog, Bounds(frame.x(), frame.y(), frame.width(), frame.height()));
    } else if (centering != pxcDefaultPosition) {
        CenterWindowOnActiveMonitor(dialog);
    }
}

bool PXTW_EnableSource(TGrec& run) {
    if (run.nState != 4) {
        TwainLogWrite(__func__, "Already enabled");
        return false;
    }
    TTwainUserInterface ui{run.TWParams->VisibleDialog, run.modal, run.TWParams->Window(), PlaceDialog};
    // A source that lacks this capability is taken as unable to work without its dialog, so the
    // dialog is shown against the program's wish.
    if (!ui.ShowUI && !GetOneBool(run, CAP_UICONTROLLABLE).value_or(false)) {
        TwainLogWrite(__func__, "CAP_UICONTROLLABLE=False");
        ui.ShowUI = true;
    }
    // A scan without a dialog may run in another thread, where the program's windows must not be
    // touched.
    if (ui.ShowUI || run.uiOnly)
        CheckWidgets("The dialog of a scanner");
    else if (IsGuiThread())
        DisableOtherWindows(run);
    TwainLogWrite(__func__, QString::asprintf("ShowUI=%d hParent=%p ModalUI=%d", -int(ui.ShowUI),
                                              static_cast<const void*>(ui.Parent), -int(ui.ModalUI)));
    TwainLogWrite(__func__, run.uiOnly ? "UI Only" : "Scanning");
    PXTW_DS(run, DG_CONTROL, DAT_USERINTERFACE, run.uiOnly ? MSG_ENABLEDSUIONLY : MSG_ENABLEDS,
            [&](auto& source) { return run.uiOnly ? source.EnableUIOnly(ui) : source.Enable(ui); });
    // The return code is tested instead of the result of `PXTW_DS`, because a source may also
    // answer TWRC_CHECKSTATUS. It is then enabled, though not quite as asked.
    if (run.rc == TWRC_FAILURE || run.rc == TWRC_CANCEL)
        RecordErrorDetail(run, ED_DS_FAILURE);
    else
        run.nState = 5;
    return TwainLogResult(__func__, run.nState == 5);
}

// Steps down

void EndTransfer(TGrec& run) {
    int pending = 0;
    // Any count but 0 means that another page is waiting, including the -1 of a source that
    // doesn't know how many. So 3 or -1 leads to state 6, and 0 to state 5. If the request fails,
    // the run stays in state 7.
    if (run.nState == 7 && PXTW_DS(run, DG_CONTROL, DAT_PENDINGXFERS, MSG_ENDXFER,
                                   [&](auto& source) { return source.EndTransfer(pending); }))
        run.nState = pending != 0 ? 6 : 5;
}

bool PXTW_AbortAllPendingXfers(TGrec& run) {
    // Ends the modal loop even if the source refuses to give up its transfers.
    run.breakModalLoop = true;
    // The pages still waiting can be discarded only in state 6, so a transfer in progress is ended
    // first.
    EndTransfer(run);
    if (run.nState == 6 &&
        PXTW_DS(run, DG_CONTROL, DAT_PENDINGXFERS, MSG_RESET, &TSourceManager::ResetTransfers))
        run.nState = 5;
    return run.nState < 6;
}

bool PXTW_DisableSource(TGrec& run) {
    // An exception in a page handler leaves the run in the middle of a batch.
    run.fAborting |= run.nState > 5;
    PXTW_AbortAllPendingXfers(run);
    if (run.nState == 5) {
        PXTW_DS(run, DG_CONTROL, DAT_USERINTERFACE, MSG_DISABLEDS, &TSourceManager::Disable);
        // Goes down even if the source has refused, so that closing it can still be tried. The log
        // keeps the refusal.
        run.nState = 4;
        TwainLogResult(__func__, run.rc == TWRC_SUCCESS);
    }
    // Done in any state, as the windows were disabled before the source was asked and it may have
    // failed. The list is emptied first, so a second call finds nothing to do. A window deleted in
    // the meantime has become null.
    for (const QPointer<QWidget>& window : std::exchange(run.WindowList, {}))
        if (window)
            window->setEnabled(true);
    return run.nState < 5;
}

bool PXTW_CloseSource(TGrec& run) {
    PXTW_DisableSource(run);
    // If the source refuses to close, the state stays at 4 and the steps that follow leave the
    // manager alone.
    if (run.nState == 4 && TwainLogResult(__func__, PXTW_Mgr(run, &TSourceManager::CloseSource)))
        run.nState = 3;
    return run.nState <= 3;
}

bool PXTW_CloseSourceManager(TGrec& run) {
    if (run.nState == 3 && TwainLogResult(__func__, PXTW_Mgr(run, &TSourceManager::CloseManager)))
        run.nState = 2;
    return run.nState <= 2;
}

bool PXTW_UnloadSourceManager(TGrec& run, bool release) {
    if (run.nState == 2) {
        // The manager belongs to the run and goes in any case. The engine behind it is shared, and
        // is given up only with `release`.
        run.Manager.reset();
        run.nState = 1;
        TwainLogWrite(__func__, release ? "Unload OK" : "Not Unloaded, for future uses");
    }
    if (release && run.PTwainShared)
        TwainFreeShared(*run.PTwainShared);
    return run.nState == 1;
}

// Events

// Whether the source's dialog has shown the fault and stays open, so that the user can fix it and scan again,
// or close the dialog. A cancel always ends a modal run.
static bool IsLeftToTheUser(const TGrec& run) {
    // `ShouldStop` would be no use here, as it is true whenever `fAborting` is, and that is when
    // the hook asks. So only the program's own wish to end is tested.
    const bool isStoppedByProgram =
        run.closing || (run.Progress && run.Progress->Aborting && *run.Progress->Aborting);
    const std::optional<TScanFault> fault = run.Manager->FaultInDialog();
    return fault && !isStoppedByProgram && !(run.modal && fault == TScanFault::Cancelled);
}

bool PXTW_MessageHook(TGrec& run) {
    // Handling an event runs transfers, which may lead back here. `sending` turns such a nested
    // call away, so that no event is handled within another.
    if (run.nState < 5 || run.sending) {
        TwainLogWrite(__func__, QStringLiteral("state = %1").arg(run.nState));
        return false;
    }
    const TTemporarily sending(run.sending, true);
    TTwainMessage message = MSG_NULL;
    PXTW_DS(run, DG_CONTROL, DAT_EVENT, MSG_PROCESSEVENT,
            [&](auto& source) { return source.ProcessEvent(message); });
    // Taken now, because the requests below overwrite `run.rc`.
    const bool wasEvent = run.rc == TWRC_DSEVENT;
    TwainLogWrite(__func__, QString::asprintf("Event.msg=$%.4X", message));
    if (message == MSG_XFERREADY) {
        run.nState = 6;
        // An error of an earlier scan from the same open dialog must not be taken for one of this
        // scan.
        if (run.TWParams)
            run.TWParams->ForgetLastError();
        run.gmulti ? PXTW_XferReadyMulti(run) : PXTW_XferReady(run);
        // If the dialog has shown a paper jam and stays open, the flags are cleared, the modal
        // loop goes on and the user can scan again. Otherwise the source is disabled, which ends
        // the loop.
        if (run.fAborting && IsLeftToTheUser(run))
            run.fAborting = run.transferDone = run.breakModalLoop = false;
        if (run.fAborting)
            PXTW_DisableSource(run);
        else if (run.TWParams->VisibleDialog)
            ReadUsersChoices(run);
        TwainLogWrite(__func__, "Processed MSG_XFERREADY");
    } else if (message == MSG_CLOSEDSREQ) {
        TwainLogWrite(__func__, "Processed MSG_CLOSEDSREQ");
        PXTW_DisableSource(run);
    } else if (message == MSG_CLOSEDSOK) {
        TwainLogWrite(__func__, "Processed MSG_CLOSEDSOK");
        run.closedOK = true;
        // Custom data can be read only in state 4, so the source is disabled before they are
        // fetched.
        PXTW_DisableSource(run);
        GetCustomDSData(run);
        ReadUsersChoices(run);
    }
    return wasEvent;
}

// Returns false if the program quits or the wait must end. Only a source with a dialog, which needs the GUI
// thread, has events to wait for.
static bool WaitForEvent(TGrec& run, const QDeadlineTimer& deadline) {
    constexpr int HasEvent = 0x7A11; // never the exit code of a program
    if (!IsGuiThread())
        return false;
    QEventLoop loop;
    QTimer watch;
    // Looks every 50 ms whether the time is up or the run should stop. If `StopPreview` returns
    // true, the wait goes on and a later tick tries again.
    watch.callOnTimeout([&] {
        if ((deadline.hasExpired() || run.ShouldStop()) && !run.Manager->StopPreview())
            loop.exit();
    });
    watch.start(50);
    run.Manager->OnEvent = [&] { loop.exit(HasEvent); };
    // The handler refers to the local `loop`. This guard is declared after it and so runs before
    // it is destroyed, and no event can reach a loop that is gone.
    const QScopeGuard forget([&] { run.Manager->OnEvent = {}; });
    // If the program quits, the loop returns another code, which ends the wait as a timeout does.
    return loop.exec() == HasEvent;
}

void PXTW_ModalEventLoop(TGrec& run) {
    const int timeOut = run.Manager->TimeOut = PXGlobalSettings().TwainLoopTimeOut();
    // A setting of 0 or less becomes -1, a deadline that never expires; 60000 gives the source a
    // minute.
    const auto newDeadline = [timeOut] { return QDeadlineTimer(timeOut > 0 ? timeOut : -1); };
    QDeadlineTimer deadline = newDeadline();
    // `PXTW_AbortAllPendingXfers` also sets this flag outside the loop, and a leftover would end
    // the loop at once.
    run.breakModalLoop = false;
    // The hook is asked before each wait, so events that are already there are handled without
    // delay. Only when it finds none does the loop wait, and a wait without an event ends it.
    while (run.nState >= 5 && !run.transferDone && !run.breakModalLoop)
        if (PXTW_MessageHook(run))
            deadline = newDeadline(); // a scan may take long, and the user may continue after it
        else if (!WaitForEvent(run, deadline))
            break;
    run.breakModalLoop = false;
}

}
