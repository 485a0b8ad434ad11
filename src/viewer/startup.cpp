#include "foundation/startup.h"

#include "viewer/services/io_layers_file.h"

namespace pixolan {

void AddViewerStartUp() {
    AddStartStep(TPXStartPlace::Viewer, RegisterLayersFileFormat, nullptr);
}

}
