// The layers file among the formats of the IO component.
#pragma once

namespace pixolan {

void RegisterLayersFileFormat();

}
