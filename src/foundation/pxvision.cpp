/*
 * Keeps one loader for each plug-in in a table and goes through it to load an engine, ask its
 * version and unload it. Subsystems fill the table first; LoadPlugIn then runs the entry's
 * function and notes success in the settings. One recursive lock covers the table and these notes.
 * UnloadPlugIns empties the table, so plug-ins must be registered again before another load. Two
 * further functions translate between pixel formats and the vision library's depth and channels.
 */
#include "foundation/pxvision.h"

#include <array>
#include <mutex>

#include <QCoreApplication>

#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "platform/engines/vision.h"

namespace pixolan {

namespace {

constexpr int PlugInCount = pxpiWebP + 1;

// Recursive: loading one plug-in may ask for another.
std::recursive_mutex gPlugInLock;

// An entry that nobody registered holds empty functions, which LoadPlugIn treats as a plug-in that
// is not there. Callers hold gPlugInLock.
std::array<TPXPlugInLoader, PlugInCount>& Loaders() {
    static std::array<TPXPlugInLoader, PlugInCount> loaders;
    return loaders;
}

QString MissingText(TPXPlugIn plugIn) {
    static constexpr const char* PlugInNames[PlugInCount] = {
        "PXLib", "PXVision", "PXLang", "PDF engine", "ImageMagick", "archive engine", "WebP"};
    if (plugIn == pxpiPXVision)
        return QStringLiteral(
                   "A required library file (pxvision.dll) has not been initialized or is outdated "
                   "(Version expected: %1)")
            .arg(TPXVersion().PXLibVersionStr());
    return QStringLiteral("A required library file (%1) was not found")
        .arg(QLatin1String(PlugInNames[plugIn]));
}

// The codec library is part of the program: it cannot be missing or outdated.
bool LoadBuiltinPXLib(const QString&, bool) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    // The active flag is still unset at the first load, as LoadPlugIn sets it only afterwards, so
    // these lines enter the log once until the plug-in is unloaded.
    if (!settings.ActivePlugIns().Has(pxpiPXLib)) {
        settings.AppendDLLLoadingLog(QStringLiteral("PXLIB INITIALIZATION..."), true);
        settings.AppendDLLLoadingLog(QStringLiteral("PXLib Version: ") + TPXVersion().PXLibVersionStr());
        settings.AppendDLLLoadingLog(QStringLiteral("PXLib Create: ok"));
    }
    return true;
}

void SetActive(TPXPlugIn plugIn, bool active) {
    TPXGlobalSettings& settings = PXGlobalSettings();
    const TPXPlugIns one{plugIn};
    // Reads the set, changes one member and writes it back; without gPlugInLock, which both
    // callers hold, two loads at once could lose one of the changes.
    settings.SetActivePlugIns(active ? settings.ActivePlugIns() + one : settings.ActivePlugIns() - one);
}

}

void SetPlugInLoader(TPXPlugIn plugIn, TPXPlugInLoader loader) {
    std::lock_guard lock(gPlugInLock);
    Loaders()[plugIn] = std::move(loader);
}

void SetPlugInEngine(TPXPlugIn plugIn, TEngineLoader& engine) {
    // The engine is captured by reference and has to outlive its table entry.
    auto load = [plugIn, &engine](const QString& folder, bool raiseError) {
        try {
            engine.Load(folder);
            return true;
        } catch (const EEngineMissing& error) {
            PXGlobalSettings().AppendDLLLoadingLog(error.Text(), true);
            // Throwing here keeps the engine's own reason in the message; LoadPlugIn could only
            // name the file.
            if (raiseError)
                throw EPXException(MissingText(plugIn) + QStringLiteral(". ") + error.Text());
            return false;
        }
    };
    SetPlugInLoader(plugIn, {load, [&engine] { return engine.Load().Version(); }, {}});
}

bool LoadPlugIn(TPXPlugIn plugIn, const QString& folder, bool raiseError) {
    std::lock_guard lock(gPlugInLock);
    const TPXPlugInLoader& loader = Loaders()[plugIn];
    const bool loaded = loader.Load && loader.Load(folder, raiseError);
    if (!loaded && raiseError)
        throw EPXException(MissingText(plugIn));
    // A failed attempt leaves the flag as it is, so a plug-in that was active stays so.
    if (loaded)
        SetActive(plugIn, true);
    return loaded;
}

QString PlugInVersion(TPXPlugIn plugIn) {
    std::lock_guard lock(gPlugInLock);
    const TPXPlugInLoader& loader = Loaders()[plugIn];
    return loader.Version ? loader.Version() : QString();
}

QString PlugInFolder(bool useExeFolder) {
    return useExeFolder ? QCoreApplication::applicationDirPath() : QString();
}

void RegisterBuiltinPlugIns() {
    auto version = [] { return TPXVersion().PXLibVersionStr(); };
    SetPlugInLoader(pxpiPXLib, {LoadBuiltinPXLib, version, {}});
    SetPlugInEngine(pxpiPXVision, EngineLoader<IVisionEngine>());
    SetPlugInLoader(pxpiLanguages, {LoadLanguagePlugIn, {}, FreeLanguagePlugIn});
}

void UnloadPlugIns() {
    std::lock_guard lock(gPlugInLock);
    for (const TPXPlugIn plugIn :
         {pxpiPXLib, pxpiPXVision, pxpiImageMagick, pxpiLanguages, pxpiWebP, pxpiSevenZip, pxpiPDFium}) {
        TPXPlugInLoader& loader = Loaders()[plugIn];
        // Unload has to run before the entry is cleared, and only for a plug-in that is active.
        if (loader.Unload && PXGlobalSettings().ActivePlugIns().Has(plugIn))
            loader.Unload();
        SetActive(plugIn, false);
        loader = {};
    }
    EngineFacts() = {};
}

TPXEngineFacts& EngineFacts() {
    static TPXEngineFacts facts;
    return facts;
}

bool PXLibAvailable(bool useExeFolder, bool raiseError) {
    return LoadPlugIn(pxpiPXLib, PlugInFolder(useExeFolder), raiseError);
}

bool PXVisionAvailable(bool useExeFolder, bool raiseError) {
    return LoadPlugIn(pxpiPXVision, PlugInFolder(useExeFolder), raiseError);
}

TPXVisionType PixelFormatToVisionType(TPXPixelFormat format) {
    switch (format) {
    case px1g:
        return {vdBit, 1};
    case px8p:
    case px8g:
        return {vdByte, 1};
    case px16g:
        return {vdWord, 1};
    case px24RGB:
    case pxCIELab:
        return {vdByte, 3};
    case px32f:
        return {vdFloat, 1};
    case pxCMYK:
    case px32RGB:
        return {vdByte, 4};
    case px48RGB:
        return {vdWord, 3};
    default:
        return {};
    }
}

TPXPixelFormat VisionTypeToPixelFormat(TPXVisionType type) {
    // px8p, pxCIELab and pxCMYK are left out because they share their description with a listed
    // format: {vdByte, 1} gives px8g, {vdByte, 3} gives px24RGB and {vdByte, 4} gives px32RGB.
    for (const TPXPixelFormat format : {px1g, px8g, px16g, px24RGB, px32f, px32RGB, px48RGB})
        if (PixelFormatToVisionType(format) == type)
            return format;
    return pxNull;
}

TRGB PXVisionRGBToTRGB(uint32_t value) {
    // 0x00112233 gives the bytes 0x33, 0x22 and 0x11, in this order; the highest byte is dropped.
    return {uint8_t(value), uint8_t(value >> 8), uint8_t(value >> 16)};
}

}
