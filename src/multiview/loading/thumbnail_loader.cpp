#include "multiview/loading/thumbnail_loader.h"

#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "foundation/tasks/questions.h"
#include "foundation/tasks/thread_pool.h"

namespace pixolan {

TThumbnailLoader::~TThumbnailLoader() {
    Stop();
}

void TThumbnailLoader::Stop() {
    {
        const std::lock_guard lock(fLock);
        fStop = true;
    }
    fWake.notify_all();
    for (std::thread& worker : fWorkers)
        worker.join();
    fWorkers.clear();
}

void TThumbnailLoader::Want(const std::vector<TEntryRequest>& requests) {
    const std::lock_guard lock(fLock);
    fWaiting.clear();
    for (const TEntryRequest& request : requests)
        if (!fBegun.contains(request.Serial))
            fWaiting.push_back({request, request.FileName.contains(".gif::", Qt::CaseInsensitive)});
    const size_t needed = std::min(fWaiting.size() + fBegun.size(), size_t(GetProcessorCoreCount()));
    while (fWorkers.size() < needed)
        fWorkers.emplace_back([this] { Work(); });
    if (!fWaiting.empty())
        fWake.notify_all();
}

std::vector<TEntryRead> TThumbnailLoader::TakeFinished() {
    const std::lock_guard lock(fLock);
    for (const TEntryRead& read : fFinished)
        fBegun.erase(read.Serial);
    return std::exchange(fFinished, {});
}

bool TThumbnailLoader::HasBegun(uint64_t serial) {
    const std::lock_guard lock(fLock);
    return fBegun.contains(serial);
}

std::vector<TThumbnailLoader::TJob>::iterator TThumbnailLoader::NextJob() {
    return std::ranges::find_if(fWaiting,
                                [&](const TJob& job) { return !job.IsAnimationFrame || !fIsAnimationBusy; });
}

void TThumbnailLoader::Work() {
    // The user isn't asked for the passwords of pictures that are only listed.
    QuestionsOfThisThread() = [](const TPXQuestion&) { return std::optional<QString>(); };
    TEntryReader ownReader(&fStop);
    std::unique_lock lock(fLock);
    for (;;) {
        if (NextJob() == fWaiting.end())
            ownReader.Rest();
        fWake.wait(lock, [&] { return fStop || NextJob() != fWaiting.end(); });
        if (fStop)
            return;
        const auto next = NextJob();
        const TJob job = std::move(*next);
        fWaiting.erase(next);
        fBegun.insert(job.Request.Serial);
        fIsAnimationBusy |= job.IsAnimationFrame;

        lock.unlock();
        TEntryRead read = (job.IsAnimationFrame ? fAnimationReader : ownReader).Read(job.Request);
        lock.lock();

        if (job.IsAnimationFrame) {
            fIsAnimationBusy = false;
            fWake.notify_one();
        }
        fFinished.push_back(std::move(read));
        if (fFinished.size() == 1)
            PostControlMessage(fReceiver, {PXM_THUMBNAILS});
    }
}

}
