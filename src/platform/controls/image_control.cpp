/*
 * Draws a bitmap unscaled at the top left and, on destruction, calls its users' handlers from a
 * map emptied beforehand, so that they may call WhenDestroyed.
 */
#include "platform/controls/image_control.h"

#include <QPainter>

namespace pixolan {

TImage::~TImage() {
    for (const auto& [user, handler] : std::exchange(fUsers, {}))
        if (handler)
            handler();
}

void TImage::paintEvent(QPaintEvent*) {
    QPainter(this).drawImage(0, 0, fBitmap.AsImage());
}

}
