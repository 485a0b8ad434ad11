// The layers file: a header, a thumbnail if wanted, and one record for each layer from the bottom up.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "layers/pxxLayers.h"

namespace pixolan {

class TIOParams;

struct TLayersHeader {
    int Version = 13600;
    int Compression = -1; // of the pictures in the records
    int LayerCount = 0;
    TSize PictureSize; // around all layers; unknown before version 7000
    QString Description;
    bool Layer0Included = true;
    // What the thumbnail says of the picture: resolution, EXIF data, XMP packet and IPTC records. Nothing is
    // known without one.
    std::shared_ptr<TIOParams> Metadata;

    // One that is too old to be written leaves the newest.
    void SetWrittenVersion(int version) { Version = version >= 9010 ? version : 13600; }
    void CopyTo(TIOParams& params) const;
};

// With a thumbnail of `picture`, where there is one and the settings want thumbnails.
void WriteLayersStreamHeader(TStream& stream, const TLayersHeader& header, const TPXBitmap* picture);

// Nothing for a stream that is no layers file; a damaged one raises. The stream is left at the first record,
// and `thumbnail`, where one is given, is empty when the file has none.
std::optional<TLayersHeader> ReadLayersStreamHeader(TStream& stream, TPXBitmap* thumbnail = nullptr);

// All of them, or an exception. They belong to `owner`, which may be null, but stand in no stack yet.
std::vector<std::unique_ptr<TPXLayer>>
ReadLayerRecords(TStream& stream, const TLayersHeader& header, TPXLayerHost* owner,
                 const std::function<void(int percent)>& onProgress = {});

}
