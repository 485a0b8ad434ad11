#include "foundation/startup.h"

#include "foundation/pxvision.h"
#include "io/formats/file_formats.h"

namespace pixolan {

static void StartFormats() {
    RegisterBuiltinFileFormats();
    // With it, a registered plug-in can be chosen as the engine for PDF and WebP.
    EngineFacts().IsFormatRegistered = [](TIOFileType type) {
        return GetFileFormatInfoByType(type) != nullptr;
    };
}

void AddIoStartUp() {
    AddStartStep(TPXStartPlace::InputOutput, StartFormats, FreeFileFormats);
}

}
