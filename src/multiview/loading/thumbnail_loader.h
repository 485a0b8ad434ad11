// Makes thumbnails of files on worker threads, one for each core. The workers don't know the view or its
// list: they get a name and a serial number, and return the number with the picture.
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

// The message that thumbnails are ready to be taken.
inline constexpr uint32_t PXM_THUMBNAILS = 8060;

class TThumbnailLoader {
public:
    explicit TThumbnailLoader(TControlNumber receiver) : fReceiver(receiver) {}
    // Stops the reads that are running, and waits for them.
    ~TThumbnailLoader();

    // Replaces all requests that haven't been started; the most urgent come first. Serial numbers that are
    // being worked on, or whose thumbnails are waiting to be taken, are ignored.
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
    // A frame of a GIF is drawn over the previous one, so one worker at a time reads them, with this reader.
    TEntryReader fAnimationReader{&fStop};
    bool fIsAnimationBusy = false;
    std::vector<std::thread> fWorkers;
    TPXThreadsEnd fEnd{[this] { Stop(); }};
};

}
