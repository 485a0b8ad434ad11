// The layers file among the formats of the IO component.
#pragma once

namespace pixolan {

class TPixolanView;
class TStream;

void RegisterLayersFileFormat();

// Loads layers that come from no file, such as those of an undo step or of the clipboard. The view's
// parameters go on describing the file that is open.
bool LoadLayersKeepingParams(TPixolanView& view, TStream& stream, bool append);

}
