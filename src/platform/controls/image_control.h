// A control that shows a bitmap.
#pragma once

#include <QWidget>

#include "platform/graphics/bitmap.h"
#include <functional>
#include <map>

namespace pixolan {

class TImage : public QWidget {
public:
    explicit TImage(QWidget* parent = nullptr) : QWidget(parent) {}
    ~TImage() override;

    // Calls `handler` before the bitmap is destroyed, for a `user` that works on it. nullptr removes the
    // handler.
    void WhenDestroyed(const void* user, std::function<void()> handler) { fUsers[user] = std::move(handler); }

    // Call update() after a change.
    TBitmap& Bitmap() { return fBitmap; }
    QSize sizeHint() const override { return {fBitmap.Width(), fBitmap.Height()}; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    TBitmap fBitmap;
    std::map<const void*, std::function<void()>> fUsers;
};

}
