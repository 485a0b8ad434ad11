// Which engine decodes and encodes a format, and the plug-ins that the choice depends on.
#include <mutex>

#include "foundation/pxsettings.h"
#include "foundation/pxvision.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Indexes into the arrays of engines. The order matters: the formats up to `cCameraRaw` keep a
// resolved engine, and the range tests below rely on that. PDF and WebP come after them because
// their engine is worked out anew at each call.
enum { cJPEG, cPNG, cJPEG2000, cCameraRaw, cPDF, cWebP };

// The order in which plug-ins are tried.
constexpr TPXPlugIn PlugIns[] = {pxpiPXVision,    pxpiPXLib,    pxpiLanguages, pxpiPDFium,
                                 pxpiImageMagick, pxpiSevenZip, pxpiWebP};
// Tested before a line is added, so the log can end up longer than this by one entry.
constexpr int MaxLogLength = 10000;

// Guards the text of the loading log, which the three log methods below read and write.
std::mutex gLogLock;

// The callback may be unset; then no format counts as registered.
bool IsRegistered(TIOFileType type) {
    const TPXEngineFacts& facts = EngineFacts();
    return facts.IsFormatRegistered && facts.IsFormatRegistered(type);
}

// Formats without a flag here, such as camera raw, have no native engine as far as `ResolveEngine`
// is concerned.
bool HasNativeEngine(int format) {
    const TPXEngineFacts& facts = EngineFacts();
    return format == cJPEG       ? facts.NativeJPEG
           : format == cPNG      ? facts.NativePNG
           : format == cJPEG2000 ? facts.NativeJPEG2000
                                 : false;
}

// Asking about a plug-in that isn't active may load it through `PlugInAvailable`. The line then
// says "Available", and the next call, which finds it active, shows its version.
QString PlugInLine(const char* name, TPXPlugIn plugIn) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    QString state;
    if (settings.ActivePlugIns().Has(plugIn)) {
        const QString version = settings.PixolanVersion().GetPlugInVersion(plugIn);
        state = version.isEmpty() ? QStringLiteral("Loaded") : 'v' + version;
    } else {
        state =
            settings.PlugInAvailable({plugIn}) ? QStringLiteral("Available") : QStringLiteral("Unavailable");
    }
    return FormatTextDot("%s: %s", name, state);
}

// Lists the engines with the one in force in brackets, such as "JPEG Engines: [DLL], WIC". Callers
// pass `pxenNone` in place of an engine that they lack, and it is skipped. If the engine in force
// isn't in the list, nothing is bracketed.
QString EngineLine(const char* name, TPXImagingEngine inForce,
                   std::initializer_list<TPXImagingEngine> engines) {
    QStringList texts;
    for (const TPXImagingEngine engine : engines) {
        if (engine == pxenNone)
            continue;
        const char* text = engine == pxenDLL ? "DLL" : engine == pxenNative ? "Native" : "WIC";
        texts += engine == inForce ? FormatTextDot("[%s]", text) : QString::fromLatin1(text);
    }
    return FormatTextDot("%s Engines: %s", name,
                         texts.isEmpty() ? QStringLiteral("None") : texts.join(QStringLiteral(", ")));
}

}

// `format` must be one of the numbers above, as it indexes the array directly. Setting the
// resolved engine back to `pxenAuto` makes the next `ResolveEngine` start from the new choice;
// otherwise the old result would stay in force.
void TPXGlobalSettings::SetImagingEngine(int format, TPXImagingEngine engine) {
    TValues& values = Values();
    values.Engines[size_t(format)] = engine;
    if (format <= cCameraRaw)
        values.ResolvedEngines[size_t(format)] = pxenAuto;
}

// Leaves the choices for PDF and WebP as they are.
void TPXGlobalSettings::SetImagingEngines(TPXImagingEngine engine) {
    for (int format = cJPEG; format <= cCameraRaw; ++format)
        SetImagingEngine(format, engine);
}

// Turns the user's choice into a definite engine and remembers it. In `ResolvedEngines`,
// `pxenAuto` means "not decided yet", which works because the result is never `pxenAuto`. A
// remembered engine stays until the choice is set again or `recheck` is true, so a plug-in loaded
// later doesn't change it by itself.
TPXImagingEngine TPXGlobalSettings::ResolveEngine(int format, bool recheck) const {
    std::atomic<TPXImagingEngine>& resolved = Values().ResolvedEngines[size_t(format)];
    TPXImagingEngine engine = resolved;
    if (recheck || engine == pxenAuto)
        engine = ImagingEngine(format);

    const bool native = HasNativeEngine(format);
    const bool systemAllowed = format != cJPEG2000;
    const bool legacyAllowed = format == cCameraRaw;
    // A choice that the format can't serve falls back to the automatic one. An explicit `pxenDLL`
    // passes without a look at whether the plug-in is there.
    if ((engine == pxenNative && !native) || (engine == pxenWIC && !systemAllowed) ||
        (engine == pxenLegacy && !legacyAllowed))
        engine = pxenAuto;
    // The plug-in goes first, then the native codec, then the system's. JPEG 2000 may not use the
    // system's, so without plug-in and native codec it ends at `pxenDLL`; that result therefore
    // doesn't prove that the plug-in is loaded.
    if (engine == pxenAuto)
        engine = PlugInAvailable({pxpiPXLib}) ? pxenDLL
                 : native                     ? pxenNative
                 : systemAllowed              ? pxenWIC
                                              : pxenDLL;
    resolved = engine;
    return engine;
}

TPXImagingEngine TPXGlobalSettings::ActiveJPEGEngine(bool recheck) const {
    return ResolveEngine(cJPEG, recheck);
}

TPXImagingEngine TPXGlobalSettings::ActivePNGEngine(bool recheck) const {
    return ResolveEngine(cPNG, recheck);
}

TPXImagingEngine TPXGlobalSettings::ActiveJPEG2000Engine(bool recheck) const {
    return ResolveEngine(cJPEG2000, recheck);
}

TPXImagingEngine TPXGlobalSettings::ActiveCameraRawEngine(bool recheck) const {
    return ResolveEngine(cCameraRaw, recheck);
}

// The native engine serves only when not loading. A user who chose it still gets the plug-in for
// loading, if available. With the automatic choice and no PDFium, the result is `pxenNative` when
// not loading; when loading it is `pxenLegacy` if a reader is registered, else `pxenNone`.
TPXImagingEngine TPXGlobalSettings::ActivePDFEngine(bool loading) const {
    const TPXImagingEngine choice = PDFEngine();
    const bool automatic = choice == pxenAuto;
    if ((automatic || choice == pxenDLL || (loading && choice == pxenNative)) &&
        PlugInAvailable({pxpiPDFium}))
        return pxenDLL;
    if ((automatic || choice == pxenNative) && !loading)
        return pxenNative;
    if ((automatic || choice == pxenLegacy) && (IsRegistered(ioPlugInPDFReader) || IsRegistered(ioPlugInPDF)))
        return pxenLegacy;
    return pxenNone;
}

// Tries plug-in, native, registered legacy format and system engine in that order, each only if
// the choice is automatic or names it. Native and system engines are considered for loading only,
// so otherwise the result is `pxenDLL`, `pxenLegacy` or `pxenNone`.
TPXImagingEngine TPXGlobalSettings::ActiveWebPEngine(bool loading) const {
    const TPXImagingEngine choice = WebPEngine();
    const bool automatic = choice == pxenAuto;
    if ((automatic || choice == pxenDLL) && PlugInAvailable({pxpiWebP}))
        return pxenDLL;
    if (loading && (automatic || choice == pxenNative) && EngineFacts().NativeWebP)
        return pxenNative;
    if ((automatic || choice == pxenLegacy) && IsRegistered(ioPlugInWebP))
        return pxenLegacy;
    return loading && (automatic || choice == pxenWIC) ? pxenWIC : pxenNone;
}

TPXPlugIns TPXGlobalSettings::RegisterPlugIns(TPXPlugIns plugIns, bool exeFolderOnly) {
    return RegisterPlugIns(PlugInFolder(exeFolderOnly), plugIns);
}

// An empty set stands for all plug-ins. The result holds everything active, including plug-ins
// that weren't asked for.
TPXPlugIns TPXGlobalSettings::RegisterPlugIns(const QString& folder, TPXPlugIns plugIns) {
    for (const TPXPlugIn plugIn : PlugIns) {
        if (!plugIns.IsEmpty() && !plugIns.Has(plugIn))
            continue;
        if (!ActivePlugIns().Has(plugIn))
            LoadPlugIn(plugIn, folder, false);
        // Marked even if loading failed, so that a later silent `PlugInAvailable` doesn't search
        // again.
        Values().CheckedPlugIns |= TPXPlugIns{plugIn}.ToBits();
    }
    return ActivePlugIns();
}

// Loads what is missing, then tells whether the whole set is active. A silent call tries each
// plug-in once; with `raiseException` it tries again despite the mark and asks `PlugInFolder` for
// the folder with the opposite argument.
bool TPXGlobalSettings::PlugInAvailable(TPXPlugIns plugIns, bool raiseException) const {
    TValues& values = Values();
    for (const TPXPlugIn plugIn : PlugIns) {
        const TPXPlugIns one{plugIn};
        if (!plugIns.Has(plugIn) || ActivePlugIns().Has(plugIn))
            continue;
        if (raiseException || !(values.CheckedPlugIns & one.ToBits()))
            LoadPlugIn(plugIn, PlugInFolder(!raiseException), raiseException);
        values.CheckedPlugIns |= one.ToBits();
    }
    // True only if every requested plug-in is active: {PDFium, WebP} with just WebP loaded gives
    // false. An empty set gives true.
    return (ActivePlugIns() * plugIns) == plugIns;
}

QString TPXGlobalSettings::DLLLoadingLog() const {
    std::lock_guard lock(gLogLock);
    const QString& log = Values().DLLLoadingLog;
    return log.isEmpty() ? QStringLiteral("No plug-ins loaded") : log;
}

void TPXGlobalSettings::SetDLLLoadingLog(const QString& text) {
    std::lock_guard lock(gLogLock);
    Values().DLLLoadingLog = text;
}

// Entries are dropped, not cut, once the log is longer than the limit.
void TPXGlobalSettings::AppendDLLLoadingLog(const QString& line, bool blankLineBefore) const {
    std::lock_guard lock(gLogLock);
    QString& log = Values().DLLLoadingLog;
    if (!DLLLoadingLogEnabled() || log.size() > MaxLogLength)
        return;
    if (blankLineBefore && !log.isEmpty())
        log += QStringLiteral("\r\n");
    log += line + QStringLiteral("\r\n");
}

// Gives one line of the report for each index from 0 to 12 and an empty string beyond, so a caller
// can count up until nothing comes back. Building a line can load plug-ins: PXLib is looked for
// whatever the index.
QString TPXGlobalSettings::GetDebugStr(int index) const {
    const TPXVersion& version = PixolanVersion();
    const bool library = PlugInAvailable({pxpiPXLib});
    const TPXImagingEngine dll = library ? pxenDLL : pxenNone;
    auto native = [](int format) { return HasNativeEngine(format) ? pxenNative : pxenNone; };
    switch (index) {
    case 0:
        return FormatTextDot("Pixolan Version: v%s (%s)", version.VersionStr(), version.DateStr());
    case 1:
        if (PlugInAvailable({pxpiPXVision}))
            return FormatTextDot("PXVision DLL: v%s", version.PXLibVersionStr());
        return library ? FormatTextDot("PXLib DLL: v%s", version.PXLibVersionStr())
                       : QStringLiteral("PXVision/PXLib DLL: Unavailable");
    case 2:
        return PlugInLine("PXLang DLL", pxpiLanguages);
    case 3:
        return PlugInLine("PDFium DLL", pxpiPDFium);
    case 4:
        return PlugInLine("SevenZip DLL", pxpiSevenZip);
    case 5:
        return PlugInLine("WebP DLL", pxpiWebP);
    case 6:
        return PlugInLine("ImageMagick DLL", pxpiImageMagick);
    case 7:
        return EngineLine("JPEG", ActiveJPEGEngine(), {dll, native(cJPEG), pxenWIC});
    case 8:
        return EngineLine("PNG", ActivePNGEngine(), {dll, native(cPNG), pxenWIC});
    case 9:
        return EngineLine("JPEG2000", ActiveJPEG2000Engine(), {dll, native(cJPEG2000)});
    case 10:
        return EngineLine("Raw", ActiveCameraRawEngine(), {dll, pxenWIC});
    case 11:
        // PDF and WebP have plug-ins of their own, so `dll`, which stands for PXLib, isn't used
        // for them.
        return EngineLine("PDF", ActivePDFEngine(false),
                          {PlugInAvailable({pxpiPDFium}) ? pxenDLL : pxenNone, pxenNative});
    case 12:
        return EngineLine("WebP", ActiveWebPEngine(true),
                          {PlugInAvailable({pxpiWebP}) ? pxenDLL : pxenNone, pxenWIC});
    default:
        return {};
    }
}

// Empty means that the plug-in isn't active. A failure while reading the version becomes
// "Unknown", so that a report never fails because of it.
QString TPXVersion::GetPlugInVersion(TPXPlugIn plugIn) const {
    if (!PXGlobalSettings().ActivePlugIns().Has(plugIn))
        return {};
    try {
        return PlugInVersion(plugIn);
    } catch (...) {
        return QStringLiteral("Unknown");
    }
}

// Starts with every bit set and clears the exceptions, so a module added to the enumeration counts
// as present unless it is listed here.
TPixolanModules TPXGlobalSettings::PixolanModules() const {
    TPixolanModules modules;
    modules.set();
    for (const TPixolanModule missing : {pxmoPXIntegratePXVect, pxmoCMS, pxmoNeuralNet, pxmoNativePNG,
                                         pxmoNativeJPEG2000, pxmoPXUseFileDialogClass})
        modules.reset(missing);
    return modules;
}

}
