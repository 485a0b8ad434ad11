// The resources that image editors keep in the APP13 segments of a JPEG: IPTC, the resolution, clipping paths
// and many more.
#pragma once

#include <optional>

#include <QByteArray>
#include <QList>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXIPTCInfoList;

// These functions take the resources in one block, as TIFF files contain them, and remove the editor's
// thumbnail, or the copy of the IPTC records.
QByteArray WithoutThumbnailResource(const QByteArray& resources);
QByteArray WithoutIPTCResource(const QByteArray& resources);
// Returns the resources about the rights to the picture: whether it is protected, and the web address.
QByteArray RightsResources(const QByteArray& resources);

// All other functions take the payloads of a file's APP13 segments, in their order.

QList<QByteArray> WithoutThumbnailResource(const QList<QByteArray>& segments);
QByteArray RightsResources(const QList<QByteArray>& segments);
// Returns false when there are no datasets.
bool ReadIPTCResource(const QList<QByteArray>& segments, TPXIPTCInfoList& iptc);

// Returns dots per inch, or 0 when the resources contain none.
TDPoint ReadResolutionResource(const QList<QByteArray>& segments);

// Returns the payloads with these datasets in the place of the old ones, and with all other resources,
// followed by `more`. Nothing when a segment can't hold the datasets.
std::optional<QList<QByteArray>> ReplaceIPTCResource(const QList<QByteArray>& segments,
                                                     const TPXIPTCInfoList& iptc,
                                                     const QByteArray& more = {});

}
