// The values that a picture has in several kinds of metadata: author, title, dates, place and the like.
// Programs set the EXIF fields, and the other kinds repeat them (codecs/repeated_texts.h).
#pragma once

#include "bitmap/metadata/meta_lists.h"
#include "params/exif/exif_fields.h"

namespace pixolan {

struct TMetadataTexts {
    TIOExifFields EXIF;
    double DpiX = 0;
    double DpiY = 0;
    QByteArray XMP;
    TPXIPTCInfoList IPTC;
    QStringList PNG;
};

}
