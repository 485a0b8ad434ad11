/*
 * Adds the registration of the WebP plug-in to the start steps.
 */
#include "foundation/startup.h"

#include "codecs/bridges/webp.h"

namespace pixolan {

void AddCodecsStartUp() {
    AddStartStep(TPXStartPlace::Codecs, RegisterWebPPlugIn, nullptr);
}

}
