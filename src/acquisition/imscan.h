// Whole runs of the TWAIN engine, from loading the source manager to unloading it. The steps of a run are in
// scanners/twain_run.h.
#pragma once

#include <atomic>
#include <memory>

#include "acquisition/pxtwain.h"

namespace pixolan {

struct TGrec;

// Where the pages of a run go: one into `Bitmap` and `Params`, or all of them to `TakePage`.
struct TTwainDestination {
    TPXBitmap* Bitmap = nullptr; // stays as it was unless a whole page arrives
    TIOParams* Params = nullptr; // may be null
    TPXMultiCallBack TakePage;
    bool NativePixelFormat = false; // false: 24 bits a pixel, or 1 if bilevel
};

// Returns when the pages have arrived or the dialog is closed. The result is true if all pages arrived or the
// settings were confirmed. It is false if a batch broke off, whose earlier pages have been delivered, or if
// another run is going on. Any thread may call this if no dialog is shown.
bool PXTW_Acquire(const TTwainDestination& destination, bool multiple, TPXTwainParams& params,
                  TProgressRec& progress);

using TPXTWCloseCallBack = std::function<void()>;
// Opens the source's modeless dialog and returns. The run lasts until the user or `PXTWAINAcquireClose` ends
// it, and `params` must live as long. `onClose` is called once, even if the result is null.
std::shared_ptr<TGrec> PXTWAINAcquireOpen(TPXTwainParams& params, bool nativePixelFormat,
                                          TPXMultiCallBack onPage, TPXTWCloseCallBack onClose);
// May be called from a handler of the run. Afterwards the run uses nothing that belongs to the caller. If a
// transfer is still on the stack, the scanner is released when that returns.
void PXTWAINAcquireClose(std::shared_ptr<TGrec>& run);

// Returns false if the source manager can't be opened or another run is going on.
bool TwainFillSourceList(std::vector<TTwainIdentity>& sources, TPXTwainShared& shared);
QString TwainGetDefaultSourceName(TPXTwainShared& shared);
// Changes `name` only if the user confirms the dialog.
bool TwainSelectSourceDialog(QString& name, TPXTwainShared& shared, const QWidget* parent,
                             bool raiseIfNoManager);
void TwainFreeShared(TPXTwainShared& shared);
// Returns the setting `IsInsideTwain`. Any thread may call this.
bool IsTwainBusy();

}
