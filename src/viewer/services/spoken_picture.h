// Makes screen readers announce each view as a picture, with its file's name and the text on it.
#pragma once

namespace pixolan {

void StartSpeakingOfPictures();
void StopSpeakingOfPictures();

}
