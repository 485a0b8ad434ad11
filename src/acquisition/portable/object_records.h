// Fills the fields that all records of device objects share.
#pragma once

#include "foundation/desktop/file_names.h"
#include "platform/portable/portable_devices.h"

namespace pixolan {

template <typename TRecord>
void FillObjectRecord(TRecord& record, const TDeviceObject& object) {
    // Other kinds, such as storages, keep their name only as `FriendlyName`; they get no file name
    // and are never hidden.
    const bool isNamed = object.Kind == TDeviceObjectKind::File || object.Kind == TDeviceObjectKind::Folder;
    record.FriendlyName = object.Name;
    record.Filename = isNamed ? object.Name : QString();
    record.IsHidden = isNamed && object.Name.startsWith(u'.');
    record.DateCreated = DateTimeToDays(object.Created);
    record.DateModified = DateTimeToDays(object.Modified);
    // A negative size becomes 0; converted directly, -1 would turn into the largest 64-bit number.
    record.SizeBytes = uint64_t(std::max<int64_t>(object.Size, 0));
}

}
