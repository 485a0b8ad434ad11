// Content tests of metafiles.
#pragma once

namespace pixolan {

class TStream;

bool IsEMFStream(TStream& stream);
bool IsWMFStream(TStream& stream);

}
