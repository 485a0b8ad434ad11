// Syncing a file takes the disk some milliseconds. While an object of this class exists, new files of its
// thread are not synced one by one: `Finish` syncs all of them at once. Files that replace others are still
// synced immediately.
#pragma once

#include <QString>

namespace pixolan {

class TSyncTogether {
public:
    TSyncTogether();
    ~TSyncTogether();
    TSyncTogether(const TSyncTogether&) = delete;
    TSyncTogether& operator=(const TSyncTogether&) = delete;

    static bool IsWaitedFor(); // whether this thread has such an object

    // Returns when everything that was written to the folder's disk would survive a power cut.
    void Finish(const QString& folder);
};

}
