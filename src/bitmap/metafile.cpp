// Vector pictures.
#include "bitmap/pxgdiplus.h"
#include "platform/not_built.h"

namespace pixolan {

// Holds nothing, because both constructors below only call NotBuilt and read no records from their
// source.
struct TPXMetafile::TRecords {};

TPXMetafile::TPXMetafile(const QString&) {
    NotBuilt("TPXMetafile::TPXMetafile");
}

TPXMetafile::TPXMetafile(TStream&) {
    NotBuilt("TPXMetafile::TPXMetafile");
}

TPXMetafile::~TPXMetafile() = default;

}
