/*
 * Registers the starting and stopping of spoken texts as one start-up step.
 */
#include "foundation/startup.h"

#include "layers/rich_edit/spoken_text.h"

namespace pixolan {

void AddLayersStartUp() {
    AddStartStep(TPXStartPlace::Others, StartSpeakingOfTexts, StopSpeakingOfTexts);
}

}
