// The resources that image editors keep in the APP13 segments of a JPEG: IPTC, the resolution, clipping paths
// and many more.
#pragma once

#include <optional>

#include <QByteArray>
#include <QList>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXIPTCInfoList;

// The same resources as TIFF files have them, in one block: without the thumbnail that an editor keeps there,
// and without the copy of the IPTC records.
QByteArray WithoutThumbnailResource(const QByteArray& resources);
QByteArray WithoutIPTCResource(const QByteArray& resources);
// What of them tells whose the picture is: whether it is protected, and the web address.
QByteArray RightsResources(const QByteArray& resources);

// All others take the payloads of a file's APP13 segments, in their order.

QList<QByteArray> WithoutThumbnailResource(const QList<QByteArray>& segments);
QByteArray RightsResources(const QList<QByteArray>& segments);
// False when there are no datasets.
bool ReadIPTCResource(const QList<QByteArray>& segments, TPXIPTCInfoList& iptc);

// In dots per inch, 0 when they say nothing.
TDPoint ReadResolutionResource(const QList<QByteArray>& segments);

// The payloads with these datasets in the place of the old ones, and all other resources as they were, with
// `more` behind them. Nothing when the datasets are more than a segment holds.
std::optional<QList<QByteArray>> ReplaceIPTCResource(const QList<QByteArray>& segments,
                                                     const TPXIPTCInfoList& iptc,
                                                     const QByteArray& more = {});

}
