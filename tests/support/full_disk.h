// Simulates a full disk, a full memory and a folder of another user, for the tests of saving and editing.
#pragma once

#include <csignal>
#include <fstream>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QString>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/memory.h"

// While the object lives, no file of this program can grow beyond the limit, as on a full disk.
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

// While the object lives, this program gets no more than `spare` bytes beyond what it has. The sanitizers
// can't work like this.
class TFullMemory {
public:
    explicit TFullMemory(rlim_t spare) {
        pixolan::ShareOneHeap(); // as our programs do; a new thread would need much memory for its own
        rlim_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        getrlimit(RLIMIT_AS, &fOld);
        rlimit full = fOld;
        full.rlim_cur = pages * rlim_t(sysconf(_SC_PAGESIZE)) + spare;
        setrlimit(RLIMIT_AS, &full);
    }
    ~TFullMemory() { setrlimit(RLIMIT_AS, &fOld); }

private:
    rlimit fOld;
};

// While the object lives, this program can read the folder and its files, but not write there.
class TReadOnlyFolder {
public:
    explicit TReadOnlyFolder(const QString& folder) : fFolder(folder) {
        constexpr uid_t nobody = 65534;
        SetModes(0444, 0555);
        if (fUser == 0) // root can write everywhere
            fIsNobody = seteuid(nobody) == 0;
    }
    ~TReadOnlyFolder() {
        if (fIsNobody && seteuid(fUser) != 0)
            abort();
        SetModes(0644, 0700);
    }

private:
    void SetModes(mode_t files, mode_t folder) {
        for (const QFileInfo& file : QDir(fFolder).entryInfoList(QDir::Files | QDir::Hidden))
            chmod(QFile::encodeName(file.filePath()), files);
        chmod(QFile::encodeName(fFolder), folder);
    }

    const QString fFolder;
    const uid_t fUser = geteuid();
    bool fIsNobody = false;
};
