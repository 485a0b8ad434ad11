// Lets screen readers treat each editor of formatted text as a text field.
#pragma once

namespace pixolan {

void StartSpeakingOfTexts();
void StopSpeakingOfTexts();

}
