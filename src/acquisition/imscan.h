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
    bool NativePixelFormat = false; // else 24 bits, or 1
};

// Returns when the pages have come or the dialog is closed. True when all came, or the settings were
// confirmed. False when a batch broke off, whose pages so far have been delivered, and while another run is
// going on. Without a dialog any thread may call it.
bool PXTW_Acquire(const TTwainDestination& destination, bool multiple, TPXTwainParams& params,
                  TProgressRec& progress);

using TPXTWCloseCallBack = std::function<void()>;
// Opens the source's dialog beside the program and returns. The run lasts until the user or
// `PXTWAINAcquireClose` ends it, and `params` must too. `onClose` is called once, also when the result is
// null.
std::shared_ptr<TGrec> PXTWAINAcquireOpen(TPXTwainParams& params, bool nativePixelFormat,
                                          TPXMultiCallBack onPage, TPXTWCloseCallBack onClose);
// Also from a handler of the run. Afterwards it touches nothing of the caller's; a transfer that is on the
// stack frees the scanner on its way out.
void PXTWAINAcquireClose(std::shared_ptr<TGrec>& run);

// False when the source manager can't be opened.
bool TwainFillSourceList(std::vector<TTwainIdentity>& sources, TPXTwainShared& shared);
QString TwainGetDefaultSourceName(TPXTwainShared& shared);
// `name` is changed only by OK.
bool TwainSelectSourceDialog(QString& name, TPXTwainShared& shared, const QWidget* parent,
                             bool raiseIfNoManager);
void TwainFreeShared(TPXTwainShared& shared);
// The setting `IsInsideTwain`, for any thread.
bool IsTwainBusy();

}
