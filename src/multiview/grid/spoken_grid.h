// Presents each grid to screen readers as a list, with its entries and their selection.
#pragma once

namespace pixolan {

void StartSpeakingOfGrids();
void StopSpeakingOfGrids();

}
