// The disk takes milliseconds to sync a file. While one of these lives, the new files of its thread are left
// to `Finish`, which syncs all of them at once. Files that take the place of others are synced as ever.
#pragma once

#include <QString>

namespace pixolan {

class TSyncTogether {
public:
    TSyncTogether();
    ~TSyncTogether();
    TSyncTogether(const TSyncTogether&) = delete;
    TSyncTogether& operator=(const TSyncTogether&) = delete;

    static bool IsWaitedFor(); // on this thread

    // When it returns, a power cut can no longer take what was written to the folder's disk.
    void Finish(const QString& folder);
};

}
