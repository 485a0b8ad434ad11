// Has screen readers know each grid as a list, with its entries and which of them are chosen.
#pragma once

namespace pixolan {

void StartSpeakingOfGrids();
void StopSpeakingOfGrids();

}
