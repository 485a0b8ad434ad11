// Has screen readers know each view as a picture, with its file's name and what is written on it.
#pragma once

namespace pixolan {

void StartSpeakingOfPictures();
void StopSpeakingOfPictures();

}
