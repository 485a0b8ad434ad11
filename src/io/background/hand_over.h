// What passes between the thread of an IO component and the view that it works for. The view paints while the
// work goes on, so the thread touches neither the view nor its bitmap.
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
    TPXIOOperation::TReport Report;  // of the work that it comes from
    std::function<void()> Then = {}; // in place of a message
};

// Made and destroyed on the GUI thread.
class TPXHandOver {
public:
    // `deliver` gets each notice on the GUI thread, in order. They wait while `isBusy` says so.
    TPXHandOver(std::function<void(const TPXIONotice&)> deliver, std::function<bool()> isBusy);
    ~TPXHandOver();

    void PostNotice(TPXIONotice notice);
    // Those that have not arrived yet, and now never will.
    std::deque<TPXIONotice> TakeNotices();
    // Whether the GUI thread knows of all works that have ended: it has got their notices, or has seen that
    // nothing is left.
    bool EndsAreKnown() const { return fKnownEnd == fLastEnd; }
    void KnowEnds() { fKnownEnd = fLastEnd; }

    // A picture that was loaded. It takes the place of one that nobody has fetched yet.
    struct TPicture {
        std::unique_ptr<TPXBitmap> Bitmap;
        bool IsDocument = false; // it replaces all that the view shows
        bool HasName = false;    // of a file
        const TPixolanIO* Reader = nullptr;
    };
    // The one that the GUI thread is putting in. The parameters may be at work for the next one.
    static inline const TPicture* Arriving = nullptr;
    void PostPicture(TPicture picture);
    TPicture TakePicture();

    // The picture for a save that waits in line: what the loads before it bring, else the view's own as it
    // was when the save was asked for. Book first, then fetch what has arrived, then fill in.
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
    std::atomic<uint64_t> fLastEnd = 0; // the number of the operation
    uint64_t fKnownEnd = 0;
    TPicture fPicture;
    std::vector<TBooking::weak_type> fBookings;
};

}
