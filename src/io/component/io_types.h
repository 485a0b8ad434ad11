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
    pxfcAllFrames, // with a view: all frames of the file are composed at once and kept
};

enum class TPXWorkOutcome : uint8_t { Done, Failed, Stopped };

// How strongly the picture in a file is compressed. The readers don't report this.
struct TFineness {
    int Quality = 0; // setting of our JPEG or WebP writer that matches the file; 0: unknown
    // The coarsest setting that keeps the file's colour samples
    TIOJPEGCromaSubsampling JpegSubsampling = ioJPEG_HIGH;
    bool IsLossless = false; // for formats that can be lossless or lossy
};

enum TPXTextFormat : uint8_t { pxtfPascal, pxtfHex, pxtfBase64, pxtfASCIIArt };

// What a screen capture takes. Sources ending in 2 copy the window's place on the screen, without its side
// and bottom borders. The other window sources copy the window itself, even where something covers it.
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

// Pages of the dialog for save parameters
enum TPreviewParam : uint8_t { ppALL, ppAUTO, ppJPEG, ppTIFF, ppGIF, ppBMP, ppPNG, ppJ2000, ppPDF };
using TPreviewParams = TSet<TPreviewParam, uint16_t>;

enum TIOPreviewsParam : uint8_t { ioppDefaultLockPreview, ioppApplyButton };
using TIOPreviewsParams = TSet<TIOPreviewsParam, uint8_t>;

using TNotifyEvent = std::function<void(void* Sender)>;
// A handler sets `handled` when it has taken the picture, or has replaced the dialog.
using TPXAcquireBitmapEvent =
    std::function<void(void* Sender, TPXBitmap& bitmap, int dpiX, int dpiY, bool& handled)>;
using TPXDoPreviewsEvent = std::function<void(void* Sender, bool& handled)>;
using TPXIOPreviewEvent = std::function<void(void* Sender, QDialog& form)>;

}
