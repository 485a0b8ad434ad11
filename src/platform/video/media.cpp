/*
 * Reads the steady clock in units of 100 ns, and copies a picture in its own size into tightly
 * packed bytes.
 */
#include "platform/video/media.h"

#include <chrono>

namespace pixolan {

TMediaTime SystemMediaTime() {
    return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count() / 100;
}

QByteArray PictureToBytes(const IVideoPicture& picture, TPixelLayout layout) {
    const TSize size = picture.Size();
    const int step = TightStep(layout, size.Width);
    QByteArray bytes(PictureBytes(layout, step, size.Height), Qt::Uninitialized);
    // The buffer starts uninitialized, so a failed conversion must not hand it out.
    if (!picture.ConvertTo({layout, size, reinterpret_cast<uint8_t*>(bytes.data()), step}))
        bytes.clear();
    return bytes;
}

}
