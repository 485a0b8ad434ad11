/*
 * Connects WebP to loading and saving. The load and save methods pass WebPFormat to the shared
 * codec routines, whose callbacks ReadWebP and WriteWebP choose the engine from the settings. The
 * engine is asked for separately for loading and for saving, so one direction can work while the
 * other has none.
 */
#include "codecs/bridges/webp.h"
#include "codecs/guard.h"
#include "codecs/system/wic_formats.h"
#include "foundation/pxsettings.h"
#include "io/doors/door.h"
#include "platform/engines/webp_engine.h"

namespace pixolan {

static void ReadWebP(TCodecLoad& load) {
    const TPXImagingEngine engine = PXGlobalSettings().ActiveWebPEngine(true);
    // The plug-in is looked up under its own type, not under ioWEBP, which this file registers for
    // itself. A legacy engine without a plug-in ends in the aborting branch below.
    const auto plugIn = engine == pxenLegacy ? FindCodecFormat(ioPlugInWebP) : std::nullopt;
    if (engine == pxenWIC)
        WicReadStream(load.Stream, ioWEBP, load.Bitmap, load.Params, load.Progress);
    else if (engine == pxenDLL)
        WebPReadStream(load.Stream, load.Bitmap, load.Params, load.Progress);
    else if (plugIn && plugIn->Read)
        plugIn->Read(load);
    else
        load.IO.SetAborting(true);
    load.Params.SetImageCount(1);
    load.Params.UpdateDpi(dpiCheckValidity);
}

// If the engine can't be loaded, the reason is logged, as for a codec that fails.
static void RefuseSave(TPixolanIO& io) {
    TProgressRec unwatched;
    // Asks for the engine only to make its failure show up in RunCodec; the engine itself isn't
    // used.
    RunCodec(unwatched, Engine<IWebPEngine>);
    io.SetAborting(true);
}

static void WriteWebP(TCodecSave& save) {
    const TPXImagingEngine engine = PXGlobalSettings().ActiveWebPEngine(false);
    const auto plugIn = engine == pxenLegacy ? FindCodecFormat(ioPlugInWebP) : std::nullopt;
    // There is no branch for pxenWIC here, unlike in ReadWebP: that value ends in RefuseSave.
    if (engine == pxenDLL)
        WebPWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress);
    else if (plugIn && plugIn->Write)
        plugIn->Write(save);
    else
        RefuseSave(save.IO);
}

static const TCodecFormat WebPFormat = {
    .FileType = ioWEBP,
    .Read = ReadWebP,
    .Write = WriteWebP,
};

// Without an engine no work begins, and no notices are sent.
static bool CanLoad() {
    return PXGlobalSettings().ActiveWebPEngine(true) != pxenNone;
}

static bool CanSave(TPixolanIO& io) {
    const bool hasEngine = PXGlobalSettings().ActiveWebPEngine(false) != pxenNone;
    if (!hasEngine)
        RefuseSave(io);
    return hasEngine;
}

bool TPixolanIO::LoadFromFileWebP(const QString& fileName) {
    // An empty result counts as 0 and therefore as success; only a negative number makes this
    // false.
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
