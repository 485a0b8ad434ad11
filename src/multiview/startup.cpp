/*
 * Registers the start and stop steps for speaking of grids.
 */
#include "foundation/startup.h"

#include "multiview/grid/spoken_grid.h"

namespace pixolan {

void AddMultiviewStartUp() {
    AddStartStep(TPXStartPlace::Others, StartSpeakingOfGrids, StopSpeakingOfGrids);
}

}
