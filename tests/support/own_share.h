// A network share that only this program can see, and whose server can stop answering.
#pragma once

#include <cerrno>
#include <chrono>
#include <climits>
#include <csignal>
#include <thread>

#include <QByteArray>
#include <QFile>
#include <fcntl.h>
#include <linux/fuse.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <unistd.h>

class TOwnShare {
public:
    // Mounts an empty share over the folder. Must be called on the main thread.
    explicit TOwnShare(const QString& folder) : fFolder(QFile::encodeName(folder)) {
        const int device = open("/dev/fuse", O_RDWR | O_CLOEXEC);
        const QByteArray options = "rootmode=40000,user_id=0,group_id=0,fd=" + QByteArray::number(device);
        if (device >= 0 && unshare(CLONE_NEWNS) == 0 &&
            mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
            mount("server", fFolder, "fuse.share", MS_NOSUID | MS_NODEV, options.constData()) == 0)
            fServer = fork();
        if (fServer == 0)
            Serve(device);
        close(device);
        WaitUntilKnown();
    }
    ~TOwnShare() {
        if (!IsMounted())
            return;
        kill(fServer, SIGKILL); // ends all calls that still wait for an answer
        waitpid(fServer, nullptr, 0);
        umount2(fFolder, MNT_DETACH);
    }
    TOwnShare(const TOwnShare&) = delete;
    TOwnShare& operator=(const TOwnShare&) = delete;

    // False where programs may not mount anything
    bool IsMounted() const { return fServer > 0; }

    void StopAnswering() {
        kill(fServer, SIGUSR1);
        WaitUntilKnown();
    }

private:
    // The library reads the list of shares, and asks their servers, once a second at most.
    static void WaitUntilKnown() { std::this_thread::sleep_for(std::chrono::milliseconds(1100)); }

    // Runs in a process of its own, which always ends: nothing can end a program that waits for its answer.
    [[noreturn]] static void Serve(int device) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        std::signal(SIGALRM, SIG_DFL);
        alarm(60);
        std::signal(SIGUSR1, [](int) {
            for (;;)
                pause();
        });
        alignas(8) static char request[4 * FUSE_MIN_READ_BUFFER];
        for (;;)
            if (read(device, request, sizeof request) > 0)
                Answer(device, *reinterpret_cast<const fuse_in_header*>(request));
            else if (errno == ENODEV)
                _exit(0);
    }

    static void Answer(int device, const fuse_in_header& request) {
        const auto send = [&](int error, const void* answer, size_t size) {
            fuse_out_header head{uint32_t(sizeof(fuse_out_header) + size), -error, request.unique};
            const iovec parts[] = {{&head, sizeof head}, {const_cast<void*>(answer), size}};
            if (writev(device, parts, 2) < 0 && errno == ENODEV)
                _exit(0);
        };
        switch (request.opcode) {
        case FUSE_INIT: {
            fuse_init_out init{};
            init.major = FUSE_KERNEL_VERSION;
            init.minor = FUSE_KERNEL_MINOR_VERSION;
            init.max_write = 4096;
            return send(0, &init, sizeof init);
        }
        case FUSE_GETATTR: {
            fuse_attr_out folder{};
            folder.attr.ino = request.nodeid;
            folder.attr.mode = S_IFDIR | 0755;
            folder.attr.nlink = 2;
            return send(0, &folder, sizeof folder);
        }
        case FUSE_STATFS: {
            fuse_statfs_out disk{};
            disk.st.namelen = NAME_MAX;
            return send(0, &disk, sizeof disk);
        }
        case FUSE_OPENDIR: {
            const fuse_open_out opened{};
            return send(0, &opened, sizeof opened);
        }
        case FUSE_READDIR:
        case FUSE_RELEASEDIR:
            return send(0, nullptr, 0);
        case FUSE_FORGET:
        case FUSE_BATCH_FORGET:
        case FUSE_INTERRUPT:
            return;
        default:
            return send(request.opcode == FUSE_LOOKUP ? ENOENT : ENOSYS, nullptr, 0);
        }
    }

    const QByteArray fFolder;
    pid_t fServer = -1;
};
