// Tells whether what was kept of a file still belongs to it.
#pragma once

#include <cstdlib>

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

// Another program has written there since. A file that is gone doesn't count. Servers may correct the time of a
// new file by a second or two.
inline bool HasChanged(const TFileStamp& file) {
    const TFileStamp now = StampOf(file.Name);
    return file.Modified.isValid() && now.Modified.isValid() &&
           (now.Size != file.Size || std::abs(file.Modified.secsTo(now.Modified)) > 2);
}

}
