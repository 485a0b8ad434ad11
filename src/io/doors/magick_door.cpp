// Registers the formats of the ImageMagick plug-in.
#include "codecs/bridges/magick.h"
#include "codecs/system/wic_formats.h"
#include "foundation/pxsettings.h"
#include "foundation/pxvision.h"
#include "io/doors/door.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "platform/engines/magick_engine.h"

namespace pixolan {

// The functions of the row capture `format` by reference, so the entry in the list of formats must
// live as long as the row is registered.
static std::unique_ptr<TPXFileFormatInfo> RowFor(const TPXMiscPluginsImageMagick_Format& format) {
    auto info = std::make_unique<TPXFileFormatInfo>();
    info->FileType = format.Typ;
    info->FullName = format.Des;
    info->Extensions = format.Ext;
    // The library's own codecs are used for these types, as they support metadata and profiles.
    info->ServedAs = format.Typ == ioPlugInWebP ? ioWEBP : format.Typ == ioPlugInHEIF ? ioHEIF : 0;
    info->CountFunction = [&format](TStream& stream) { return GetMagickImageCount(stream, format); };
    // A format that can't be read gets neither a read function nor a test of its content.
    if (format.Read) {
        info->ReadFunction = [&format](TStream& stream, TPXBitmap* bitmap, TIOParams& params,
                                       TProgressRec& progress) {
            MagickReadStream(stream, bitmap, params, progress, format);
        };
        // Drawings that are recognised by their content are opened by the library itself.
        if (format.Typ != ioPlugInSVG)
            info->TryFunction = [&format](TStream& stream, TIOFileType) {
                return IsMagickStream(stream, format);
            };
    }
    // When neither branch applies, the write function stays empty.
    if (format.Wrt)
        info->WriteFunction = [&format](TStream& stream, TPXBitmap& bitmap, TIOParams& params,
                                        TProgressRec& progress) {
            MagickWriteStream(stream, bitmap, params, progress, format);
        };
    else if (format.Typ == ioPlugInHEIF) // written by the library itself
        info->WriteFunction = [](TStream& stream, TPXBitmap& bitmap, TIOParams& params,
                                 TProgressRec& progress) {
            WicWriteStream(stream, ioHEIF, bitmap, params, progress);
        };
    return info;
}

// Returns a text that names the package to install.
static QString WhyMissing(const QString& folder) {
    // Loads the engine only to obtain the error text. The result is empty if loading succeeds
    // after all.
    try {
        EngineLoader<IMagickEngine>().Load(folder);
        return {};
    } catch (const EEngineMissing& error) {
        return error.Text();
    }
}

// Marks the plug-in as active and adds rows for the formats that nothing else serves yet.
void TPXMiscPluginsImageMagick::RegisterPlugin(const QString& folder, bool includeGhostScript,
                                               bool raiseException) {
    if (!IsAvailable(folder)) {
        // Without `raiseException`, a missing library changes nothing. The caller can tell from
        // the active plug-ins, as the loader below does.
        if (raiseException)
            throw EPXException("The ImageMagick library could not be found on this system. " +
                               WhyMissing(folder));
        return;
    }
    TPXGlobalSettings& settings = PXGlobalSettings();
    settings.SetActivePlugIns(settings.ActivePlugIns() + TPXPlugIns{pxpiImageMagick});
    for (const TPXMiscPluginsImageMagick_Format& format : MagickFormats()) {
        const bool needsGhostScript = format.Typ == ioPlugInPDF || format.Typ == ioPlugInPS;
        // Types that already have a row keep it, so a second call doesn't add them twice. PDF also
        // counts as served when a PDF engine is active.
        const bool isServed = GetFileFormatInfoByType(format.Typ) ||
                              (format.Typ == ioPlugInPDF && settings.ActivePDFEngine(true) != pxenNone);
        if (!isServed && (includeGhostScript || !needsGhostScript))
            RegisterFileFormat(RowFor(format));
    }
    // Removes the library's own rows only. The plug-in's rows for WebP and HEIF lead to these
    // types through `ServedAs`.
    UnregisterFileFormat(ioWEBP);
    UnregisterFileFormat(ioHEIF);
}

void OpenMagickDoor() {
    auto load = [](const QString& folder, bool raiseError) {
        // PDF and PS are left out on this way, as they would need Ghostscript. They are only added
        // by a direct call that asks for them.
        TPXMiscPluginsImageMagick::RegisterPlugin(folder, false, raiseError);
        return PXGlobalSettings().ActivePlugIns().Has(pxpiImageMagick);
    };
    SetPlugInLoader(pxpiImageMagick, {load, {}, TPXMiscPluginsImageMagick::Finalize});
}

}
