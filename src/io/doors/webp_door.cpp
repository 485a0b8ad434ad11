#include "codecs/bridges/webp.h"
#include "foundation/pxsettings.h"
#include "io/doors/door.h"

namespace pixolan {

static void Read(TCodecLoad& load) {
    const TPXImagingEngine engine = PXGlobalSettings().ActiveWebPEngine(true);
    const auto plugIn = engine == pxenLegacy ? FindCodecFormat(ioPlugInWebP) : std::nullopt;
    // The system has no other codec for it than that of the plug-in.
    if (engine == pxenDLL || engine == pxenWIC)
        WebPReadStream(load.Stream, load.Bitmap, load.Params, load.Progress);
    else if (plugIn && plugIn->Read)
        plugIn->Read(load);
    else
        load.IO.SetAborting(true);
    load.Params.SetImageCount(1);
    load.Params.UpdateDpi(dpiCheckValidity);
}

static void Write(TCodecSave& save) {
    const TPXImagingEngine engine = PXGlobalSettings().ActiveWebPEngine(false);
    const auto plugIn = engine == pxenLegacy ? FindCodecFormat(ioPlugInWebP) : std::nullopt;
    if (engine == pxenDLL)
        WebPWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress);
    else if (plugIn && plugIn->Write)
        plugIn->Write(save);
    else
        save.IO.SetAborting(true);
}

static const TCodecFormat WebPFormat = {
    .FileType = ioWEBP,
    .Read = Read,
    .Write = Write,
    .WrittenFormats = {px24RGB, px32RGB},
    .SyncAlpha = true,
};

// Without an engine no work begins, and nobody is notified.
static bool CanLoad() {
    return PXGlobalSettings().ActiveWebPEngine(true) != pxenNone;
}

static bool CanSave(TPixolanIO& io) {
    const bool hasEngine = PXGlobalSettings().ActiveWebPEngine(false) != pxenNone;
    if (!hasEngine)
        io.SetAborting(true);
    return hasEngine;
}

bool TPixolanIO::LoadFromFileWebP(const QString& fileName) {
    return CanLoad() && LoadCodecFile(*this, WebPFormat, fileName).value_or(0) >= 0;
}

bool TPixolanIO::LoadFromStreamWebP(TStream& stream) {
    return CanLoad() && LoadCodecStream(*this, WebPFormat, stream).value_or(0) >= 0;
}

void TPixolanIO::SaveToFileWebP(const QString& fileName) {
    if (CanSave(*this))
        SaveCodecFile(*this, WebPFormat, fileName);
}

void TPixolanIO::SaveToStreamWebP(TStream& stream) {
    if (CanSave(*this))
        SaveCodecStream(*this, WebPFormat, stream);
}

void TPixolanIO::ParamsFromStreamWebP(TStream& stream) {
    ParamsFromStream(stream, ioWEBP);
}

void OpenWebPDoor() {
    RegisterCodecFormat(WebPFormat);
}

}
