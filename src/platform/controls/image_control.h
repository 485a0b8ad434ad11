// A control that shows a bitmap.
#pragma once

#include <QWidget>

#include "platform/graphics/bitmap.h"

namespace pixolan {

class TImage : public QWidget {
public:
    explicit TImage(QWidget* parent = nullptr) : QWidget(parent) {}

    // Call update() after a change.
    TBitmap& Bitmap() { return fBitmap; }
    QSize sizeHint() const override { return {fBitmap.Width(), fBitmap.Height()}; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    TBitmap fBitmap;
};

}
