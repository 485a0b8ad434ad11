// One run of the TWAIN engine, and the steps that take it up and down through the states of the standard.
// Each step acts only in its own state, so the steps down may be called in any state.
#pragma once

#include <QPointer>
#include <QWidget>

#include "acquisition/imscan.h"
#include "foundation/settings/settings_types.h"
#include "platform/controls/messages.h"
#include "platform/scanners/source_manager.h"

namespace pixolan {

// clang-format off
enum ErrorDetail : uint8_t {
    ED_NONE, ED_START_TRIPLET_ERRS, ED_CAP_GET, ED_CAP_SET, ED_DSM_FAILURE, ED_DS_FAILURE, ED_END_TRIPLET_ERRS,
    ED_NOT_STATE_4, ED_NULL_HCON, ED_BAD_HCON, ED_BAD_CONTYPE, ED_BAD_ITEMTYPE, ED_CAP_GET_EMPTY,
    ED_CAP_SET_EMPTY
};
// clang-format on

enum TTwainTransferMode : uint8_t { tmNative, tmBuffered, tmFile };

// Passes the events of a modeless run's source to the run, on the GUI thread and outside all handlers.
class TPXProxyWin {
public:
    explicit TPXProxyWin(TGrec& run);

private:
    static void WndProc(TGrec& run);
    TMessageReceiver fReceiver;
};

struct TGrec {
    explicit TGrec(TPXTwainShared& shared) : PTwainShared(&shared) {}
    explicit TGrec(TPXTwainParams& params);
    // Takes the run down to state 1.
    ~TGrec();
    TGrec(const TGrec&) = delete;
    TGrec& operator=(const TGrec&) = delete;

    bool ShouldStop() const;

    // 1 nothing loaded, 2 manager loaded, 3 manager open, 4 source open, 5 source enabled, 6 page ready, 7
    // page being transferred
    int nState = 1;
    std::unique_ptr<TSourceManager> Manager;
    TTwainIdentity AppId;
    TTwainIdentity SourceId;
    // Both are null after a modeless run has been closed. `TWParams` is also null in runs that use only the
    // manager.
    TPXTwainParams* TWParams = nullptr;
    TPXTwainShared* PTwainShared;

    TTwainResult rc = TWRC_SUCCESS;           // of the last call
    TTwainCondition condition = TWCC_SUCCESS; // of the last call that failed
    bool driverException = false;
    ErrorDetail nErrDetail = ED_NONE; // the first error, with its codes
    uint16_t nErrRC = 0;
    uint16_t nErrCC = 0;

    TTwainDestination Destination;
    TProgressRec* Progress = nullptr;
    TTwainTransferMode TransferMode = tmNative;
    bool gmulti = false;
    bool modal = false;
    bool uiOnly = false;
    bool BWToInvert = false; // 0 means white in bilevel strips

    bool sending = false; // an event is being handled, and others may arrive
    bool fAborting = false;
    bool transferDone = false;
    bool closedOK = false;
    bool breakModalLoop = false;
    std::vector<QPointer<QWidget>> WindowList; // disabled while the source is enabled

    // Only for modeless runs
    std::unique_ptr<TPXProxyWin> ProxyWin;
    TPXTWCloseCallBack closeCallbackProc;
    std::shared_ptr<TGrec> Self; // keeps the run alive until it is closed and off the stack
    bool closing = false;
};

bool HasTwainOption(TPXTwainCompatibilityOption option);

// Sets `IsInsideTwain` during its lifetime. It converts to false if another run had already set that.
class TTwainTurn {
public:
    TTwainTurn();
    ~TTwainTurn();
    explicit operator bool() const { return fIsOurs; }

private:
    bool fIsOurs;
    QPointer<QWidget> fActiveWindow;
};

// These call the source and the manager. The three numbers identify the call in the log. The result is true
// for TWRC_SUCCESS. A failure is stored in the parameters, and no exception gets out.
using TTwainCall = std::function<TTwainResult(TSourceManager&)>;
bool PXTW_DS(TGrec& run, TTwainGroup group, TTwainData data, TTwainMessage message, const TTwainCall& call);
bool PXTW_Mgr(TGrec& run, const TTwainCall& call);
TTwainCondition GetConditionCode(TGrec& run);
QString ConditionCodeText(int condition);
inline constexpr char CancelText[] = "The scan was cancelled";
void RecordErrorDetail(TGrec& run, ErrorDetail detail);

bool PXTW_LoadSourceManager(TGrec& run);
bool PXTW_OpenSourceManager(TGrec& run);
// Opens the selected source, or the default source if that is no longer there.
bool PXTW_OpenSource(TGrec& run);
// Loads and opens the manager, and opens the source.
bool OpenSelectedSource(TGrec& run);
bool PXTW_EnableSource(TGrec& run);

// Goes from state 7 to 6 if more pages are pending, else to 5.
void EndTransfer(TGrec& run);
bool PXTW_AbortAllPendingXfers(TGrec& run);
bool PXTW_DisableSource(TGrec& run);
bool PXTW_CloseSource(TGrec& run);
bool PXTW_CloseSourceManager(TGrec& run);
bool PXTW_UnloadSourceManager(TGrec& run, bool release);

// Handles the next event of the source. False when there was none.
bool PXTW_MessageHook(TGrec& run);
void PXTW_ModalEventLoop(TGrec& run);

// Called in state 6. The first transfers one page to the destination, the second passes every pending page to
// the handler.
void PXTW_XferReady(TGrec& run);
void PXTW_XferReadyMulti(TGrec& run);

}
