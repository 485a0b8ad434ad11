#include "foundation/startup.h"

#include "io/formats/file_formats.h"

namespace pixolan {

void AddIoStartUp() {
    AddStartStep(TPXStartPlace::InputOutput, RegisterBuiltinFileFormats, FreeFileFormats);
}

}
