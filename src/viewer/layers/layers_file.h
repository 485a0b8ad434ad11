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
    // The thumbnail's information about the picture: resolution, EXIF data, XMP packet and IPTC records. Null
    // without a thumbnail.
    std::shared_ptr<TIOParams> Metadata;

    // Versions that are too old to be written are replaced by the newest.
    void SetWrittenVersion(int version) { Version = version >= 9010 ? version : 13600; }
    void CopyTo(TIOParams& params) const;
};

// The scale that a user has given to a picture, in pixels per inch of the object that it shows. It is kept in
// the description. Returns nothing for any other description.
std::optional<TDPoint> ScaleInDescription(const QString& description);
QString DescribeScale(TDPoint perInch);

// Adds a thumbnail of `picture`, unless that is null or the settings want none.
void WriteLayersStreamHeader(TStream& stream, const TLayersHeader& header, const TPXBitmap* picture);

// Returns nothing if the stream isn't a layers file, and raises if the file is damaged. Leaves the stream at
// the first record. `thumbnail` may be null; it becomes empty when the file has none.
std::optional<TLayersHeader> ReadLayersStreamHeader(TStream& stream, TPXBitmap* thumbnail = nullptr);

// Reads all layers or raises. They belong to `owner`, which may be null, but are in no stack yet.
std::vector<std::unique_ptr<TPXLayer>>
ReadLayerRecords(TStream& stream, const TLayersHeader& header, TPXLayerHost* owner,
                 const std::function<void(int percent)>& onProgress = {});

}
