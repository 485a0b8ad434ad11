// Makes thumbnails of files on worker threads, one for each core. The workers know nothing of a view or its
// list: they get a name and a serial number, and hand the number back with the picture.
#pragma once

#include <condition_variable>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "foundation/tasks/threads_end.h"
#include "multiview/loading/entry_reader.h"
#include "platform/controls/messages.h"

namespace pixolan {

// Thumbnails wait to be taken.
inline constexpr uint32_t PXM_THUMBNAILS = 8060;

class TThumbnailLoader {
public:
    explicit TThumbnailLoader(TControlNumber receiver) : fReceiver(receiver) {}
    // Stops the reads that are running, and waits for them.
    ~TThumbnailLoader();

    // What is wanted now, the most urgent first, in place of all that hasn't begun. A serial number that is
    // being worked on, or waits to be taken, is passed over.
    void Want(const std::vector<TEntryRequest>& requests);
    std::vector<TEntryRead> TakeFinished();
    bool HasBegun(uint64_t serial);

private:
    struct TJob {
        TEntryRequest Request;
        bool IsAnimationFrame;
    };

    void Stop();
    void Work();
    std::vector<TJob>::iterator NextJob();

    const TControlNumber fReceiver;
    std::mutex fLock;
    std::condition_variable fWake;
    std::atomic<bool> fStop = false;
    std::vector<TJob> fWaiting;
    std::set<uint64_t> fBegun;
    std::vector<TEntryRead> fFinished;
    // A frame of a GIF is drawn over the one before: one worker at a time reads them, with this reader.
    TEntryReader fAnimationReader{&fStop};
    bool fIsAnimationBusy = false;
    std::vector<std::thread> fWorkers;
    TPXThreadsEnd fEnd{[this] { Stop(); }};
};

}
