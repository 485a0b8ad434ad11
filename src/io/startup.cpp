#include "foundation/startup.h"

#include "io/fileformats.h"

namespace pixolan {

void AddIoStartUp() {
    AddStartStep(TPXStartPlace::InputOutput, RegisterBuiltinFileFormats, FreeFileFormats);
}

}
