// A disk without room, for the tests of saving and editing.
#pragma once

#include <csignal>

#include <sys/resource.h>

// No file of this program may grow beyond the limit while it lives, as on a full disk.
class TFullDisk {
public:
    explicit TFullDisk(rlim_t limit) {
        std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &fOld);
        rlimit full = fOld;
        full.rlim_cur = limit;
        setrlimit(RLIMIT_FSIZE, &full);
    }
    ~TFullDisk() { setrlimit(RLIMIT_FSIZE, &fOld); }

private:
    rlimit fOld;
};
