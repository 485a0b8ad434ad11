// Tells whether a file has changed since something was stored about it.
#pragma once

#include <cstdlib>

#include "foundation/desktop/file_names.h"

namespace pixolan {

struct TFileStamp {
    QString Name = {};
    int64_t Size = 0;
    QDateTime Modified = {};
    // Whether this program has just written the file: a server may still correct the time by a second or two.
    bool IsNew = false;

    friend bool operator==(const TFileStamp& a, const TFileStamp& b) {
        return a.Name == b.Name && a.Size == b.Size && a.Modified == b.Modified;
    }
};

inline TFileStamp StampOf(const QString& fileName) {
    const TPXFileFacts facts = GetFileSizeAndDates(fileName).value_or(TPXFileFacts());
    return {fileName, facts.Size, facts.Modified};
}

inline TFileStamp StampOfNew(const QString& fileName) {
    TFileStamp file = StampOf(fileName);
    file.IsNew = true;
    return file;
}

// Whether another program has written to the file, or another file has taken its name. A file that is gone
// counts as unchanged.
inline bool HasChanged(const TFileStamp& file) {
    const TFileStamp now = StampOf(file.Name);
    const int tolerance = file.IsNew ? 2000 : 0; // milliseconds
    return file.Modified.isValid() && now.Modified.isValid() &&
           (now.Size != file.Size || std::abs(file.Modified.msecsTo(now.Modified)) > tolerance);
}

}
