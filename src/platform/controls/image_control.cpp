#include "platform/controls/image_control.h"

#include <QPainter>

namespace pixolan {

void TImage::paintEvent(QPaintEvent*) {
    QPainter(this).drawImage(0, 0, fBitmap.AsImage());
}

}
