// Unique identifiers in DICOM files.
#pragma once

#include <QString>

class QUuid;

namespace pixolan {

// Returns the UID that writes `uuid` as one decimal number.
QString ToDicomUID(const QUuid& uuid);

}
