/*
 * Carries results from the worker thread to the GUI thread under one mutex: notices in a queue,
 * and the latest loaded picture in a single slot. A posted notice also posts an empty message,
 * which delivers at most one notice on arrival. Queued saves hold bookings that a newly loaded
 * picture overwrites, while the view's picture fills only an empty one.
 */
#include "io/background/hand_over.h"

#include <algorithm>

#include <QTimer>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

static constexpr int RetryInterval = 20; // milliseconds

TPXHandOver::TPXHandOver(std::function<void(const TPXIONotice&)> deliver, std::function<bool()> isBusy)
    : fDeliver(std::move(deliver)), fIsBusy(std::move(isBusy)),
      fReceiver([this](const TMessage&) { DeliverNext(); }) {}

TPXHandOver::~TPXHandOver() = default;

void TPXHandOver::PostNotice(TPXIONotice notice) {
    std::lock_guard lock(fMutex);
    if (notice.Report.Outcome)
        fLastEnd = notice.Report.Number;
    fNotices.push_back(std::move(notice));
    PostControlMessage(fReceiver.Number(), {});
}

void TPXHandOver::DeliverNext() {
    if (fIsBusy()) {
        // The notice stays at the front, so order is kept. The timer holds the receiver's number,
        // as this object may be gone when it fires.
        QTimer::singleShot(RetryInterval, [number = fReceiver.Number()] { PostControlMessage(number, {}); });
        return;
    }
    std::unique_lock lock(fMutex);
    // `TakeNotices` may have emptied the queue while messages were still on their way.
    if (fNotices.empty())
        return;
    const TPXIONotice notice = std::move(fNotices.front());
    fNotices.pop_front();
    lock.unlock();
    // `KnowEnds` may be ahead already: if 7 is known, a late notice of job 5 leaves it at 7.
    if (notice.Report.Outcome)
        fKnownEnd = std::max(fKnownEnd, notice.Report.Number);
    // A handler may destroy the component, and this object with it.
    const auto deliver = fDeliver;
    deliver(notice);
}

std::deque<TPXIONotice> TPXHandOver::TakeNotices() {
    std::lock_guard lock(fMutex);
    return std::exchange(fNotices, {});
}

static std::shared_ptr<TPXBitmap> CopyOf(const TPXBitmap& picture) {
    auto copy = std::make_shared<TPXBitmap>();
    copy->AssignEx(picture, false);
    return copy;
}

void TPXHandOver::PostPicture(TPicture picture) {
    std::lock_guard lock(fMutex);
    std::shared_ptr<TPXBitmap> copy;
    for (const auto& waiting : fBookings)
        if (TBooking booking = waiting.lock()) {
            if (!copy)
                copy = CopyOf(*picture.Bitmap);
            *booking = copy;
        }
    // If a document is replaced before it was fetched, the view must still be cleared for a
    // document, so the flags accumulate.
    picture.IsDocument |= fPicture.IsDocument;
    picture.HasName |= fPicture.HasName;
    fPicture = std::move(picture);
}

TPXHandOver::TPicture TPXHandOver::TakePicture() {
    std::lock_guard lock(fMutex);
    return std::exchange(fPicture, {});
}

TPXHandOver::TBooking TPXHandOver::Book() {
    auto booking = std::make_shared<std::shared_ptr<TPXBitmap>>();
    std::lock_guard lock(fMutex);
    std::erase_if(fBookings, [](const auto& waiting) { return waiting.expired(); });
    fBookings.push_back(booking);
    return booking;
}

void TPXHandOver::FillIn(const TBooking& booking, const TPXBitmap& current) {
    std::shared_ptr<TPXBitmap> copy = CopyOf(current);
    std::lock_guard lock(fMutex);
    if (!*booking)
        *booking = std::move(copy);
}

}
