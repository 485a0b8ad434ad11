// Tells whether what was kept of a file still belongs to it.
#pragma once

#include "foundation/desktop/file_names.h"

namespace pixolan {

struct TFileStamp {
    QString Name;
    int64_t Size = 0;
    QDateTime Modified;

    friend bool operator==(const TFileStamp&, const TFileStamp&) = default;
};

inline TFileStamp StampOf(const QString& fileName) {
    const TPXFileFacts facts = GetFileSizeAndDates(fileName).value_or(TPXFileFacts());
    return {fileName, facts.Size, facts.Modified};
}

}
