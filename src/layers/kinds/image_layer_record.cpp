// Image layers in streams.
#include "layers/pxxLayers.h"
#include "platform/not_built.h"

namespace pixolan {

// Neither loading nor saving touches the stream here; both just pass their name to NotBuilt.
void TPXImageLayer::LoadFromStream(TStream&) {
    NotBuilt("TPXImageLayer::LoadFromStream");
}

void TPXImageLayer::SaveToStream(TStream&, bool, TIOFileType, int) {
    NotBuilt("TPXImageLayer::SaveToStream");
}

}
