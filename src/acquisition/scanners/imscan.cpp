/*
 * Runs sessions with a scanner source in two styles, and makes short runs that need only the
 * source manager. The blocking style keeps its TGrec on the stack and stays in an event loop until
 * the source is done. The modeless style puts the TGrec on the heap, where it owns itself through
 * Self, and a proxy receiver handles the events of the source one message at a time until the run
 * is closed. In both styles the source list and capabilities are read first, then the source is
 * opened, given its capabilities and enabled, in that order.
 */
#include "acquisition/imscan.h"

#include "acquisition/scanners/twain_capabilities.h"
#include "acquisition/scanners/twain_log.h"
#include "acquisition/scanners/twain_run.h"

namespace pixolan {

// Each call makes a short run of its own, and so must come before the source is opened.
static void ReadListAndCapabilities(TPXTwainParams& params) {
    params.FillSourceList();
    params.EnsureCapabilities();
}

bool PXTW_Acquire(const TTwainDestination& destination, bool multiple, TPXTwainParams& params,
                  TProgressRec& progress) {
    ReadListAndCapabilities(params);
    // Declared before the run, so it is released after the run has been destroyed. Another run
    // can't get its turn while this one still exists.
    const TTwainTurn turn;
    if (!turn) {
        params.SetLastError(TWRC_FAILURE, "Another scan is running");
        return false;
    }
    TwainLogWrite(__func__, "begin");
    if (params.CompatibilityMode)
        params.SetFileTransfer(true);
    TGrec run(params);
    run.Destination = destination;
    run.Progress = &progress;
    run.gmulti = multiple;
    run.modal = true;
    run.uiOnly = params.ShowSettingsOnly;
    if (!OpenSelectedSource(run) || !PXTW_SetCapabilities(run))
        return false;
    // Otherwise the feeder would draw in a second sheet after the first.
    if (!multiple)
        SetOneINT16Capability(run, CAP_XFERCOUNT, 1);
    if (!PXTW_EnableSource(run))
        return false;
    PXTW_ModalEventLoop(run);
    TwainLogWrite(__func__, "end");
    // An ordinary run succeeds if a transfer was completed and nothing aborted it. A run that only
    // shows the settings transfers nothing, so there it counts that the user closed the window
    // with OK.
    const bool isDone = (run.transferDone && !run.fAborting) || (run.closedOK && run.uiOnly);
    // The source does not report every cancel.
    if (!isDone && params.LastError == TWRC_SUCCESS)
        params.SetLastError(TWRC_CANCEL, CancelText);
    return isDone;
}

// The modeless run

// Frees a run that is closed, unless a transfer or a preview is still on the stack.
static void _PXTWAINAcquireClose(TGrec& run) {
    // `closing` is already set at this point. If a transfer is on the stack, WndProc sees the flag
    // once the transfer returns, and calls PXTWAINAcquireClose again to finish the work.
    if (run.sending || (run.Manager && run.Manager->StopPreview()))
        return;
    PXTW_CloseSource(run);
    PXTW_CloseSourceManager(run);
    PXTW_UnloadSourceManager(run, true);
    run.ProxyWin.reset();
    // Ends the ownership of the run by itself. The caller must hold another reference, since it
    // still uses the run afterwards.
    run.Self.reset();
}

void PXTWAINAcquireClose(std::shared_ptr<TGrec>& handle) {
    // Taking the pointer out of the handle keeps the run alive to the end of this function and
    // leaves the handle null, so a second call with the same handle does nothing.
    const std::shared_ptr<TGrec> run = std::move(handle);
    if (!run)
        return;
    TwainLogWrite(__func__, "begin");
    run->closing = run->fAborting = true;
    _PXTWAINAcquireClose(*run);
    run->TWParams = nullptr;
    run->PTwainShared = nullptr;
    run->Destination = {};
    // The callback is taken out before it is called, so it runs only once even if the run has to
    // be closed in two steps.
    if (const TPXTWCloseCallBack onClose = std::exchange(run->closeCallbackProc, {}))
        onClose();
    TwainLogWrite(__func__, "end");
}

TPXProxyWin::TPXProxyWin(TGrec& run) : fReceiver([&run](const TMessage&) { WndProc(run); }) {
    // The handler captures the number of the receiver and no pointer to this object. `run.Manager`
    // must exist already, so the proxy is created after the source has been opened.
    run.Manager->OnEvent = [number = fReceiver.Number()] { PostControlMessage(number, {}); };
}

void TPXProxyWin::WndProc(TGrec& record) {
    // This copy keeps the run alive while the code below closes it, which resets Self.
    std::shared_ptr<TGrec> run = record.Self;
    TwainLogWrite("TPXProxyWin.WWndProc", QStringLiteral("state=%1").arg(run->nState));
    // Messages may arrive during a transfer. The outer call then handles the events that they announce.
    if (run->sending)
        return;
    try {
        while (!run->closing && PXTW_MessageHook(*run)) {
        }
    } catch (...) {
        PXTWAINAcquireClose(run);
        throw;
    }
    // A source that was disabled by a failure sends no more events.
    if (run->closing || run->nState < 5)
        PXTWAINAcquireClose(run);
}

std::shared_ptr<TGrec> PXTWAINAcquireOpen(TPXTwainParams& params, bool nativePixelFormat,
                                          TPXMultiCallBack onPage, TPXTWCloseCallBack onClose) {
    ReadListAndCapabilities(params);
    auto run = std::make_shared<TGrec>(params);
    // From here on a failure also reaches `onClose`, which is then called before this function
    // returns. The result is null in that case, because PXTWAINAcquireClose empties `run`.
    run->Destination = {.TakePage = std::move(onPage), .NativePixelFormat = nativePixelFormat};
    run->closeCallbackProc = std::move(onClose);
    run->gmulti = true;
    if (OpenSelectedSource(*run) && PXTW_SetCapabilities(*run)) {
        // Must come before the proxy is created, because WndProc reaches the run through Self.
        run->Self = run;
        run->ProxyWin = std::make_unique<TPXProxyWin>(*run);
        PXTW_EnableSource(*run);
    }
    if (run->nState < 5)
        PXTWAINAcquireClose(run);
    TwainLogWrite(__func__, QString::asprintf("result= %p", static_cast<void*>(run.get())));
    return run;
}

// Runs that use only the manager

bool TwainFillSourceList(std::vector<TTwainIdentity>& sources, TPXTwainShared& shared) {
    const TTwainTurn turn;
    if (!turn)
        return false;
    // Cleared only once the turn is ours: if another run is active, the caller keeps its old list.
    sources.clear();
    TGrec run(shared);
    if (!PXTW_LoadSourceManager(run) || !PXTW_OpenSourceManager(run))
        return false;
    TTwainIdentity source;
    for (bool isListed = PXTW_Mgr(run, [&](auto& manager) { return manager.GetFirst(source); }); isListed;
         isListed = PXTW_Mgr(run, [&](auto& manager) { return manager.GetNext(source); }))
        if (!source.ProductName.isEmpty())
            sources.push_back(source);
    return true;
}

static TTwainIdentity DefaultSource(TGrec& run) {
    TTwainIdentity source;
    PXTW_Mgr(run, [&](auto& manager) { return manager.GetDefault(source); });
    return source;
}

QString TwainGetDefaultSourceName(TPXTwainShared& shared) {
    const TTwainTurn turn;
    TGrec run(shared);
    return turn && PXTW_LoadSourceManager(run) && PXTW_OpenSourceManager(run) ? DefaultSource(run).ProductName
                                                                              : QString();
}

bool TwainSelectSourceDialog(QString& name, TPXTwainShared& shared, const QWidget* parent,
                             bool raiseIfNoManager) {
    const TTwainTurn turn;
    TGrec run(shared);
    if (!turn || !PXTW_LoadSourceManager(run))
        return false;
    // Becomes null if the widget is destroyed in the meantime, where a plain pointer would dangle.
    const QPointer<const QWidget> window = parent;
    if (!PXTW_OpenSourceManager(run)) {
        if (raiseIfNoManager)
            throw EPXException("Twain device not found!");
        return false;
    }
    TTwainIdentity source = DefaultSource(run);
    if (!PXTW_Mgr(run, [&](auto& manager) { return manager.UserSelect(source, window); }))
        return false;
    name = source.ProductName;
    return true;
}

// The engine itself stays loaded until the program ends.
void TwainFreeShared(TPXTwainShared& shared) {
    shared = {};
}

}
