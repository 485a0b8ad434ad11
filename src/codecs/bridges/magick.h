// Further formats through the ImageMagick libraries, registered when those are installed.
#pragma once

#include <QString>

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TStream;

class TPXMiscPluginsImageMagick {
public:
    // Adds the formats to the registry. Without the libraries it does nothing, or raises EPXException.
    static void RegisterPlugin(bool includeGhostScript, bool raiseException);
    static bool IsAvailable();
    static void Finalize();
};

}
