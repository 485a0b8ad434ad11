// Reduces a photograph to the width of a screen, against libvips on as many threads.
#include "vips_race.h"

#include <QImage>

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resampling.h"

using namespace pixolan;

// Both sides allocate their result within the measured time, while the conversion of the
// photograph is done before.
static void LanczosTo1920(benchmark::State& state) {
    const QImage file = QImage(RacePhoto()).convertToFormat(QImage::Format_BGR888);
    if (file.isNull())
        return state.SkipWithError("the photograph is missing");
    const int width = file.width(), height = file.height();
    TPXBitmap photo(width, height, px24RGB);
    // libvips expects the lines of an image in memory without padding, so they are collected here.
    std::vector<uint8_t> packed;
    for (int y = 0; y < height; ++y) {
        std::copy_n(file.constScanLine(y), width * 3, photo.Scanline(y));
        packed.insert(packed.end(), photo.Scanline(y), photo.Scanline(y) + width * 3);
    }
    Race(
        state,
        [&] {
            // Multiplies before dividing to keep the proportions: 3172 * 1920 / 5640 gives 1079,
            // rounded down.
            TPXBitmap reduced(1920, height * 1920 / width, px24RGB);
            ResampleBitmap(photo, reduced, rfLanczos3);
        },
        [&] {
            // Borrows the pixels, so `packed` must outlive it. The resize is only carried out by
            // the copy to memory further down.
            VipsImage* source =
                vips_image_new_from_memory(packed.data(), packed.size(), width, height, 3, VIPS_FORMAT_UCHAR);
            VipsImage* reduced = nullptr;
            vips_resize(source, &reduced, 1920.0 / width, "kernel", VIPS_KERNEL_LANCZOS3, nullptr);
            g_object_unref(vips_image_copy_memory(reduced));
            g_object_unref(reduced);
            g_object_unref(source);
        });
}
RACE(LanczosTo1920);
