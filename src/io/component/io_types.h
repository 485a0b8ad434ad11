// Enumerations, small records and events of the IO component.
#pragma once

#include <cstdint>
#include <functional>

#include <QString>

#include "params/io_enums.h"
#include "platform/set.h"

class QDialog;

namespace pixolan {

class TPXBitmap;

enum TPXGIFFrameCaching : uint8_t {
    pxfcNever,
    pxfcAuto, // only while seeking
    pxfcAlways,
    pxfcAllFrames, // with a view: all frames of the file are composed at once, and kept
};

enum class TPXWorkOutcome : uint8_t { Done, Failed, Stopped };

// How hard the picture of a file is compressed, which readers don't report.
struct TFineness {
    int Quality = 0; // at which our writer is as fine as the file's, for JPEG and WebP; 0: not known
    TIOJPEGCromaSubsampling JpegSubsampling = ioJPEG_HIGH; // the coarsest with no fewer colour samples
    bool IsLossless = false;                               // where the format has both
};

enum TPXTextFormat : uint8_t { pxtfPascal, pxtfHex, pxtfBase64, pxtfASCIIArt };

// What a screen capture takes. Those ending in 2 take the window's place on the screen without its side and
// bottom borders; the others take the window itself, also where something covers it.
enum TPXCSSource : uint8_t {
    pxcsScreen, // all monitors
    pxcsPrimary,
    pxcsForegroundWindow,
    pxcsForegroundWindowClient,
    pxcsForegroundWindow2,
    pxcsSpecifiedWindow,
    pxcsSpecifiedWindowClient,
    pxcsSpecifiedWindow2,
    pxcsSpecifiedMonitor,
};

enum TPXCreateAVIFileResult : uint8_t {
    pxaviOK,
    pxaviNOCOMPRESSOR,
    pxaviMEMORY,
    pxaviUNSUPPORTED,
    pxaviUNKNOWNERROR,
};

enum TPXDialogType : uint8_t { pxdtDialog, pxdtMaxi };

// The pages of the dialog for save parameters.
enum TPreviewParam : uint8_t { ppALL, ppAUTO, ppJPEG, ppTIFF, ppGIF, ppBMP, ppPNG, ppJ2000, ppPDF };
using TPreviewParams = TSet<TPreviewParam, uint16_t>;

enum TIOPreviewsParam : uint8_t { ioppDefaultLockPreview, ioppApplyButton };
using TIOPreviewsParams = TSet<TIOPreviewsParam, uint8_t>;

using TNotifyEvent = std::function<void(void* Sender)>;
// A handler that sets `handled` takes the picture, or the place of the dialog.
using TPXAcquireBitmapEvent =
    std::function<void(void* Sender, TPXBitmap& bitmap, int dpiX, int dpiY, bool& handled)>;
using TPXDoPreviewsEvent = std::function<void(void* Sender, bool& handled)>;
using TPXIOPreviewEvent = std::function<void(void* Sender, QDialog& form)>;

}
