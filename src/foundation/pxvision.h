// The engines that the library reaches as plug-ins: codec library, vision library, language words, PDF,
// archives and further formats.
#pragma once

#include <functional>

#include <QString>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TEngineLoader;

// How a plug-in is loaded and unloaded. The subsystem that uses an engine registers it at its start.
struct TPXPlugInLoader {
    // Loads the engine unless that has happened already, from `folder` or, when that is empty, from where the
    // system finds it. Returns true when the engine can be used. With `raiseError` a missing engine raises
    // EPXException.
    std::function<bool(const QString& folder, bool raiseError)> Load;
    std::function<QString()> Version;
    std::function<void()> Unload;
};
void SetPlugInLoader(TPXPlugIn plugIn, TPXPlugInLoader loader);
// Registers a plug-in that is just an engine of the platform.
void SetPlugInEngine(TPXPlugIn plugIn, TEngineLoader& engine);

// Loads a plug-in and notes in the settings whether it is active. Callable from any thread.
bool LoadPlugIn(TPXPlugIn plugIn, const QString& folder, bool raiseError);
QString PlugInVersion(TPXPlugIn plugIn);

// Returns the folder for an availability test: that of the program, or an empty text for where the system
// looks.
QString PlugInFolder(bool useExeFolder);

// Called by the library's start and stop.
void RegisterBuiltinPlugIns();
void UnloadPlugIns();

// Other facts on which the choice of an engine depends. The subsystems that know them set them at their
// start.
struct TPXEngineFacts {
    bool NativeJPEG = false;
    bool NativePNG = false;
    bool NativeJPEG2000 = false;
    bool NativeWebP = false; // reads only
    std::function<bool(TIOFileType)> IsFormatRegistered;
};
TPXEngineFacts& EngineFacts();

// The codec library is a part of this one, so it is always there. Its engines for JPEG 2000 and camera RAW
// are loaded when a file needs them.
bool PXLibAvailable(bool useExeFolder = false, bool raiseError = false);

// The vision library warps, repairs and denoises. It is optional.
bool PXVisionAvailable(bool useExeFolder = false, bool raiseError = false);

// The vision library's description of a pixel format.
struct TPXVisionType {
    uint32_t Depth = 0;
    int Channels = 0;

    friend bool operator==(const TPXVisionType&, const TPXVisionType&) = default;
};
TPXVisionType PixelFormatToVisionType(TPXPixelFormat format);
// Returns pxNull for a combination without a format.
TPXPixelFormat VisionTypeToPixelFormat(TPXVisionType type);

// Converts a value that holds blue in its low byte.
TRGB PXVisionRGBToTRGB(uint32_t value);

}
