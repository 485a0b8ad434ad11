// Parameters without the picture.
#include "io/pixolanio.h"
#include "platform/not_built.h"

namespace pixolan {

// None of these four overloads reads anything. They pass their name to NotBuilt and have no result
// to return, so NotBuilt must not come back.
bool TPixolanIO::ParamsFromFile(const QString&, TIOFileType) {
    NotBuilt("TPixolanIO::ParamsFromFile");
}

bool TPixolanIO::ParamsFromFile(const QString&, bool) {
    NotBuilt("TPixolanIO::ParamsFromFile");
}

bool TPixolanIO::ParamsFromStream(TStream&, TIOFileType) {
    NotBuilt("TPixolanIO::ParamsFromStream");
}

bool TPixolanIO::ParamsFromBuffer(const void*, int64_t, TIOFileType) {
    NotBuilt("TPixolanIO::ParamsFromBuffer");
}

}
