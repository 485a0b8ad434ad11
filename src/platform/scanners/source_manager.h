// Scanners as the sources of the TWAIN standard: one method for each operation, with the standard's states,
// return codes and condition codes.
//
// By subject, and the file of each:
//   the manager, sources, the dialog, events    source_manager.cpp
//   capabilities, the frame, custom data        source_capabilities.cpp
//   transfers                                   source_transfers.cpp
#pragma once

#include <deque>

#include <QElapsedTimer>
#include <QRectF>

#include "platform/events.h"
#include "platform/scanners/scan_job.h"
#include "platform/scanners/twain_types.h"

class QWidget;

namespace pixolan {

class TScanDialog;

struct TTwainUserInterface {
    bool ShowUI = false;
    bool ModalUI = false;
    const QWidget* Parent = nullptr;
    std::function<void(QWidget& dialog)> Place; // may be empty
};

// A session of one program with at most one source. It works in any thread, but dialogs need the GUI thread.
// An operation in the wrong state fails with TWCC_SEQERROR.
class TSourceManager : public TEventSource {
public:
    TSourceManager();
    ~TSourceManager();

    // Called when an event waits for `ProcessEvent`. The handler must only take note of that, as an operation
    // or the dialog is still running.
    std::function<void()> OnEvent;
    // Called while an operation waits for the scanner. When it returns true, the operation ends with
    // TWRC_CANCEL.
    TShouldStop ShouldStop;
    // Milliseconds without a new row after which a transfer fails; 0: never.
    int TimeOut = 0;

    // Returns why the last operation failed, and clears the condition.
    TTwainResult GetStatus(TTwainCondition& condition);

    // The manager: states 2 and 3

    TTwainResult OpenManager();
    TTwainResult CloseManager();
    TTwainResult GetFirst(TTwainIdentity& source);
    TTwainResult GetNext(TTwainIdentity& source);
    // Returns the source that the user has chosen last, else the first one.
    TTwainResult GetDefault(TTwainIdentity& source);
    TTwainResult UserSelect(TTwainIdentity& source, const QWidget* parent);
    // Opens the source by its name, or the default source when the name is empty.
    TTwainResult OpenSource(TTwainIdentity& source);
    TTwainResult CloseSource();

    // An open source: state 4. Methods that only read are allowed in the later states too.

    TTwainResult GetCapability(uint16_t code, TTwainCapability& capability);
    // Returns TWRC_CHECKSTATUS when the scanner has taken a value near the one that was asked for.
    TTwainResult SetCapability(uint16_t code, const TTwainCapability& capability);
    // In inches.
    TTwainResult GetImageLayout(QRectF& frame);
    TTwainResult SetImageLayout(const QRectF& frame);
    TTwainResult GetCustomData(QByteArray& data);
    TTwainResult SetCustomData(const QByteArray& data);
    TTwainResult GetMemorySetup(TTwainBufferSizes& sizes);
    TTwainResult GetFileSetup(TTwainFileSetup& setup);
    TTwainResult SetFileSetup(const TTwainFileSetup& setup);

    // An enabled source: state 5

    // Without its dialog the source is ready at once, and asks to be closed after the last page.
    TTwainResult Enable(const TTwainUserInterface& ui);
    TTwainResult EnableUIOnly(const TTwainUserInterface& ui);
    TTwainResult Disable();
    // Takes the next event and returns TWRC_DSEVENT. The message is MSG_XFERREADY, which leads to state 6,
    // MSG_CLOSEDSREQ, MSG_CLOSEDSOK, or MSG_NULL at the end of a preview.
    TTwainResult ProcessEvent(TTwainMessage& message);
    // Stops the preview that the dialog makes. Returns false when there is none. The session must live on
    // until the event that follows the preview's end.
    bool StopPreview();

    // Transfers: states 6 and 7

    TTwainResult GetImageInfo(TTwainImageInfo& info);
    TTwainResult TransferNative(QByteArray& dib);
    TTwainResult TransferMemory(TTwainStrip& strip);
    // The file must exist.
    TTwainResult TransferFile();
    // Draws in the next sheet when the program wants more pages. `pending` is then -1, as a feeder can't
    // count its sheets.
    TTwainResult EndTransfer(int& pending);
    TTwainResult ResetTransfers();
    // Returns why the last batch broke off, as long as the dialog is open. The dialog shows the reason, and
    // the user can start another batch.
    std::optional<TScanFault> FaultInDialog() const;

private:
    struct TCapabilityAccess;
    std::optional<TCapabilityAccess> FindCapability(uint16_t code);

    TTwainResult Fail(TTwainCondition condition);
    TTwainResult Fail(const EScanError& error);
    // Runs `operation` when the state lies between `lowest` and `highest`.
    TTwainResult InState(int lowest, int highest, const std::function<TTwainResult()>& operation);
    TTwainResult Describe(size_t index, TTwainIdentity& source);
    size_t DefaultIndex() const;
    void ShowDialog(const TTwainUserInterface& ui, bool settingsOnly);
    void Post(TTwainMessage message);
    bool IsStopped();
    TScanJob& Job();
    void EndBatch();

    int fState = 2;
    TTwainCondition fCondition = TWCC_SUCCESS;
    std::vector<TScannerInfo> fScanners;
    size_t fNextListed = 0;
    std::deque<TTwainMessage> fEvents;

    std::unique_ptr<TScanner> fScanner;
    int fTransferCount = -1; // pages that the program wants; -1: all
    int fMechanism = TWSX_NATIVE;
    TTwainFileSetup fFileSetup;
    std::unique_ptr<TScanDialog> fDialog;

    std::unique_ptr<TScanJob> fJob;
    std::optional<EScanError> fFault;     // the error that has ended the batch
    std::optional<EScanError> fLastFault; // the error of the batch before
    int fPagesDone = 0;
    QElapsedTimer fSilence;
    int fRowsHeard = 0;
};

}
