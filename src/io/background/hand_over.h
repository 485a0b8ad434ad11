// Passes notices and pictures between the thread of an IO component and the view that it works for. The view
// goes on painting meanwhile, so the thread touches neither the view nor its bitmap.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "io/component/operation.h"
#include "platform/controls/messages.h"

namespace pixolan {

class TPXBitmap;
class TPixolanIO;

struct TPXIONotice {
    TMessage Message;
    TPXIOOperation::TReport Report;  // of the job that sends the notice
    std::function<void()> Then = {}; // called instead of handling the message
};

// Created and destroyed on the GUI thread
class TPXHandOver {
public:
    // `deliver` gets each notice on the GUI thread, in order. Notices wait while `isBusy` returns True.
    TPXHandOver(std::function<void(const TPXIONotice&)> deliver, std::function<bool()> isBusy);
    ~TPXHandOver();

    void PostNotice(TPXIONotice notice);
    // Removes and returns the notices that haven't been delivered yet.
    std::deque<TPXIONotice> TakeNotices();
    // Whether the GUI thread knows of all jobs that have ended, because it has received their notices or has
    // seen that no job is left.
    bool EndsAreKnown() const { return fKnownEnd == fLastEnd; }
    void KnowEnds() { fKnownEnd = fLastEnd; }

    // A loaded picture. It replaces an earlier one that hasn't been fetched yet.
    struct TPicture {
        std::unique_ptr<TPXBitmap> Bitmap;
        bool IsDocument = false; // it replaces everything that the view shows
        bool HasName = false;    // it comes from a file with a name
        const TPixolanIO* Reader = nullptr;
    };
    // The picture that the GUI thread is putting in. The parameters may already be in use for the next one.
    static inline const TPicture* Arriving = nullptr;
    void PostPicture(TPicture picture);
    TPicture TakePicture();

    // The picture for a queued save: the one from the loads queued before it, or else the view's picture at
    // the time of the request. Call `Book` first, then fetch the picture that has arrived, then call
    // `FillIn`.
    using TBooking = std::shared_ptr<std::shared_ptr<TPXBitmap>>;
    TBooking Book();
    void FillIn(const TBooking& booking, const TPXBitmap& current);

private:
    void DeliverNext();

    std::function<void(const TPXIONotice&)> fDeliver;
    std::function<bool()> fIsBusy;
    TMessageReceiver fReceiver;
    std::mutex fMutex;
    std::deque<TPXIONotice> fNotices;
    std::atomic<uint64_t> fLastEnd = 0; // number of the operation that ended last
    uint64_t fKnownEnd = 0;
    TPicture fPicture;
    std::vector<TBooking::weak_type> fBookings;
};

}
