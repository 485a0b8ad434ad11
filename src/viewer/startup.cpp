/*
 * Adds the viewer's start steps for layer files, PSD layers and spoken pictures; only the last one
 * brings a stop function.
 */
#include "foundation/startup.h"

#include "viewer/services/io_layers_file.h"
#include "viewer/services/io_psd_layers.h"
#include "viewer/services/spoken_picture.h"

namespace pixolan {

void AddViewerStartUp() {
    AddStartStep(TPXStartPlace::Viewer, RegisterLayersFileFormat, nullptr);
    AddStartStep(TPXStartPlace::Viewer, OfferLayersToPSD, nullptr);
    AddStartStep(TPXStartPlace::Viewer, StartSpeakingOfPictures, StopSpeakingOfPictures);
}

}
