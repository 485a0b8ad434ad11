// Has screen readers know each editor of formatted text as one.
#pragma once

namespace pixolan {

void StartSpeakingOfTexts();
void StopSpeakingOfTexts();

}
