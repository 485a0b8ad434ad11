// Decides which work goes to the component's own thread, and takes over its results.
#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/tasks/occupancy.h"
#include "io/background/async_queue.h"
#include "io/background/hand_over.h"
#include "io/component/operation.h"
#include "io/pixolanio.h"

namespace pixolan {

// While the component works on a bitmap of its own, there is no view that must stay responsive. Without a
// thread the work is done at once.
bool TPixolanIO::WorksInBackground() const {
    return AsyncMode && !fOwnBitmap && fQueue->HasThread();
}

bool TPixolanIO::IsInsideWork() const {
    return CalledFromWorkerThread() || fOperation->RunsOnThisThread();
}

TPXHandOver& TPixolanIO::HandOver() {
    if (!fHandOver)
        fHandOver =
            std::make_unique<TPXHandOver>([this](const TPXIONotice& notice) { DeliverNotice(notice); },
                                          [this] { return !IsFree(fPXBitmap); });
    return *fHandOver;
}

bool TPixolanIO::Queued(std::function<void()> work) {
    const auto failed = std::make_shared<std::atomic<bool>>(false);
    const bool queued = PutInLine(std::move(work), [failed](bool done) { *failed = !done; });
    if (queued)
        fLoadInLine = failed;
    return queued;
}

bool TPixolanIO::PutInLine(std::function<void()> work, std::function<void(bool done)> then) {
    if (IsInsideWork())
        return false;
    if (!WorksInBackground()) {
        // Work that runs now must not use the same bitmap as work that is still queued.
        WaitThreads(false);
        return false;
    }
    TPXIOOperation::TViewThen view;
    std::shared_ptr<TPXBitmap> room; // in place of the view's picture
    if (fPixolanView) {
        fViewBackground = fPixolanView->Background();
        HandOver();
    }
    if (fPixolanView && fPXBitmap) {
        room = RoomForPicture(*this);
        view = {bool(OnProgress), fPXBitmap->ParamsEnabled() ? &fPXBitmap->Params() : nullptr,
                ProfileBelow()};
    }
    fQueue->Add([this, work = std::move(work), then = std::move(then), view, room,
                 ended = std::exchange(fOperation->Follower, {})] {
        const TTemporarily worked(fWorkerBitmap, room.get());
        fOperation->ViewThen = view;
        bool done = false;
        try {
            done = RunOperation([&] {
                if (!Aborting())
                    work();
            });
        } catch (...) {
            // The exception is reported by `Aborting` and by the last notice.
        }
        if (then)
            then(done);
        if (ended && fPixolanView) {
            TPXIOOutcome outcome = fOperation->Outcome();
            outcome.HasFailed = !done; // other threads may have set it since
            fHandOver->PostNotice(
                {{}, {fOperation->Number(), outcome}, [=, kind = outcome.Kind()] { ended(kind); }});
        }
    });
    return true;
}

bool TPixolanIO::FollowWork(const std::function<void()>& start, std::function<void(TPXWorkOutcome)> ended) {
    // A handler of work that is done at once may destroy the component.
    const std::shared_ptr<TPXIOOperation> operation = fOperation;
    const std::weak_ptr<const void> life = Life();
    const uint64_t before = operation->Number();
    std::exception_ptr error;
    {
        const TTemporarily follower(operation->Follower, ended);
        try {
            start();
        } catch (const EControlDestroyed&) {
            throw;
        } catch (const std::exception& raised) {
            error = std::current_exception();
            if (operation->Number() == before) // it failed before it could begin
                RefuseWork(QString::fromUtf8(raised.what()));
        } catch (...) {
            error = std::current_exception();
        }
        if (life.expired())
            return false;
        if (!operation->Follower)
            return true;
    }
    const TPXWorkOutcome outcome = operation->Outcome().Kind();
    ended(outcome);
    if (outcome == TPXWorkOutcome::Done && error)
        std::rethrow_exception(error);
    return outcome == TPXWorkOutcome::Done;
}

bool TPixolanIO::QueuedSave(std::function<void()> save) {
    if (IsInsideWork())
        return false;
    // When a load has failed, the picture from before it must not be saved under the new one's name.
    const auto loadFailed = [load = fLoadInLine] { return load && *load; };
    const QString reason = "The picture that was to be saved couldn't be loaded";
    const auto work = [this, save = std::move(save), loadFailed, reason] {
        if (loadFailed())
            RefuseWork(reason);
        else
            save();
    };
    if (!WorksInBackground()) {
        const auto load = fLoadInLine;
        WaitThreads(false);
        AwaitsSave = true;
        fOperation->SaveIsNext = !loadFailed();
        if (fOperation->SaveIsNext)
            return false;
        RefuseWork(reason);
        fLoadInLine = load; // until its notice arrives
        return true;
    }
    if (!fPixolanView || !fPXBitmap)
        return PutInLine([work, inLine = fOperation->SaveInLine] { work(); });
    fPixolanView->FileMayHaveChanged(); // the view would learn too late whether the save has failed
    const TPXHandOver::TBooking booking = HandOver().Book();
    TakeLoadedPicture();
    HandOver().FillIn(booking, *fPXBitmap);
    const auto saveBooked = [this, booking, work, inLine = fOperation->SaveInLine] {
        const std::shared_ptr<TPXBitmap> picture = *booking;
        const TTemporarily saved(fWorkerBitmap, picture.get());
        work();
    };
    return PutInLine(saveBooked, [this](bool done) { AwaitsSave = !done; });
}

// In a view that loads in the background, a new load cancels the one that is still running.
bool TPixolanIO::LoadLater(std::function<void()> load, bool opensDocument) {
    if (IsInsideWork() || fOwnBitmap || !fPXBitmap)
        return false;
    const bool inBackground =
        fPixolanView && fPixolanView->AsyncLoading() && (opensDocument || fPixolanView->LayersCurrent() == 0);
    if (!AsyncMode && !inBackground)
        return false;
    if (!AsyncMode) // a save may still be queued from when `AsyncMode` was on
        WaitThreads(fOperation->SaveInLine.use_count() == 1);
    const TTemporarily async(AsyncMode, true);
    CheckBitmapAvailable(false);
    return Queued(std::move(load));
}

// Puts in the picture that was loaded, unless an operation is working on the old one.
bool TPixolanIO::TakeLoadedPicture() {
    if (!fHandOver || !IsGuiThread() || !fPXBitmap || !IsFree(fPXBitmap))
        return false;
    const TPXHandOver::TPicture picture = fHandOver->TakePicture();
    if (!picture.Bitmap || !fPXBitmap)
        return false;
    const TTemporarily arriving(TPXHandOver::Arriving, &picture);
    TakeOver(*picture.Bitmap, picture.IsDocument);
    return true;
}

// Asks the user a question of the running work. Meanwhile the component is occupied, as if the work ran on
// this thread.
std::optional<QString> TPixolanIO::AskForWork(const TPXQuestion& question) {
    if (fOperation->StopRequested() || fOperation->RefusesLoads)
        return {};
    const TPXUse kept = Keep(this);
    const TControlScope letGo = AtEnd([this] { LetGoOfPicture(); });
    const TPXUse use = Occupy(this);
    return question();
}

// Returns False in the handler of a question of the running work.
bool TPixolanIO::FinishLine(bool abortAll) {
    if (fQueue->Count() > 0) {
        const std::weak_ptr<const void> life = Life();
        const TPXUse kept = Keep(this);
        const bool isFinished = fQueue->Wait(abortAll);
        if (life.expired() || IsAbandoned(this))
            throw EControlDestroyed();
        if (!isFinished)
            return false;
    }
    if (fHandOver && IsGuiThread())
        fHandOver->KnowEnds();
    return true;
}

void TPixolanIO::WaitThreads(bool abortAll) {
    // While a view is making room for a picture, it must not get a later one.
    if (CalledFromWorkerThread() || fTakingOver || !FinishLine(abortAll))
        return;
    fLoadInLine.reset();
    TakeLoadedPicture();
}

void TPixolanIO::SuspendThreads() {
    fQueue->Suspend();
}

void TPixolanIO::ResumeThreads() {
    fQueue->Resume();
}

int TPixolanIO::ThreadsCount() {
    const int count = fQueue->Count();
    // A caller that gets 0 may look at the picture, so the last one must be put in, unless an earlier one is
    // just being put in.
    if (count == 0 && !fTakingOver && FinishLine(false))
        TakeLoadedPicture();
    return count;
}

bool TPixolanIO::HasWorkInLine() const {
    return fQueue->Count() > 0;
}

bool TPixolanIO::CalledFromWorkerThread() const {
    return fQueue->IsWorker();
}

}
