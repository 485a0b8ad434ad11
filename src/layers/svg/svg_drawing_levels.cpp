#include "layers/svg/svg_drawing_levels.h"

#include <algorithm>

#include "foundation/colors/blending.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/tasks/thread_pool.h"
#include "layers/svg/svg_values.h"

namespace pixolan {

namespace {

QImage WorkingImage(TSize size, TColor background) {
    const QSizeF page = LimitSVGPage(QSizeF(size.Width, size.Height));
    // Smooth drawing is many times faster on premultiplied pixels.
    QImage image(std::max(int(page.width()), 1), std::max(int(page.height()), 1),
                 QImage::Format_ARGB32_Premultiplied);
    if (image.isNull())
        throw std::bad_alloc();
    image.fill(background == clNone ? QColor(Qt::transparent) : ToQColor(background));
    return image;
}

// Gives the figure the colours that it has over the picture when it blends.
void BlendWith(const QImage& picture, QImage& figure, TPXRenderOperation mode) {
    const auto colorOf = [](QRgb pixel) {
        const QRgb color = qUnpremultiply(pixel);
        return CreateTRGB(uint8_t(qRed(color)), uint8_t(qGreen(color)), uint8_t(qBlue(color)));
    };
    uchar* const own = figure.bits(); // of one thread: it may take a copy
    RunInBands(figure.width(), figure.height(), [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            QRgb* pixels = reinterpret_cast<QRgb*>(own + y * figure.bytesPerLine());
            const QRgb* below = reinterpret_cast<const QRgb*>(picture.constScanLine(y));
            for (int x = 0; x < figure.width(); ++x) {
                if (qAlpha(pixels[x]) == 0 || qAlpha(below[x]) == 0)
                    continue;
                const TRGB upper = colorOf(pixels[x]);
                TRGB blended = colorOf(below[x]);
                BlendPixel(upper, blended, mode, y);
                const auto mix = [share = qAlpha(below[x])](int alone, int both) {
                    return (alone * (255 - share) + both * share + 127) / 255;
                };
                pixels[x] = qPremultiply(qRgba(mix(upper.r, blended.r), mix(upper.g, blended.g),
                                               mix(upper.b, blended.b), qAlpha(pixels[x])));
            }
        }
    });
}

}

bool TDrawingLevels::BeginGroup(const TSVGGroup& group) {
    constexpr int64_t most = 1 << 29, mostAtOnce = 1 << 26; // in pixels
    const int64_t area = int64_t(Size().width()) * Size().height();
    fGroupPixels += area;
    if (fGroupPixels > most || area * int64_t(fLevels.size()) > mostAtOnce)
        return false;
    Open(group, {Size().width(), Size().height()}, clNone);
    return true;
}

void TDrawingLevels::EndGroup() {
    const std::unique_ptr<TLevel> group = std::move(fLevels.back());
    fLevels.pop_back();
    group->Painter.end();
    if (group->Look.BlendMode != pxlNormal)
        BlendWith(fLevels.back()->Image, group->Image, group->Look.BlendMode);
    Painter().setOpacity(group->Look.Opacity);
    Painter().drawImage(0, 0, group->Image);
    Painter().setOpacity(1);
    fFree.push_back(std::move(group->Image));
}

QImage TDrawingLevels::Take() {
    while (fLevels.size() > 1)
        EndGroup();
    Painter().end();
    return std::move(fLevels.back()->Image);
}

void TDrawingLevels::Open(const TSVGGroup& look, TSize size, TColor background) {
    QImage image;
    if (fFree.empty()) {
        image = WorkingImage(size, background);
    } else {
        image = std::move(fFree.back());
        fFree.pop_back();
        image.fill(Qt::transparent);
    }
    const auto& level = fLevels.emplace_back(new TLevel{look, std::move(image)});
    level->Painter.begin(&level->Image);
    level->Painter.setRenderHint(QPainter::Antialiasing);
}

}
