// The layers file among the formats of the IO component.
#pragma once

namespace pixolan {

class TPixolanView;
class TStream;

void RegisterLayersFileFormat();

// For layers that come from no file, as those of an undo step or of the clipboard: the view's parameters go
// on describing the file that is open.
bool LoadLayersKeepingParams(TPixolanView& view, TStream& stream, bool append);

}
