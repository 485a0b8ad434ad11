/*
 * Keeps a stack of images, of which the highest is painted on. Begin has to come first, as it
 * creates the drawing at the bottom. A group that stands apart gets a transparent level, which
 * EndGroup blends, fades and paints on the level below, limited to the area noted as covered.
 * Images of ended groups are cleared and used again. Take ends what is still open and hands out
 * the drawing.
 */
#include "layers/svg/svg_drawing_levels.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include <QPainterPath>

#include "foundation/colors/blending.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/tasks/thread_pool.h"
#include "layers/svg/svg_values.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

constexpr int PixelBytes = 4;

// Returns a transparent image. The system allocates memory only for the part that is painted on.
//
// Smooth drawing is many times faster on premultiplied pixels.
QImage ClearImage(QSize size) {
    // Zeroed memory is a transparent image in this format. The image owns the memory and releases
    // it with std::free.
    const size_t row = size_t(size.width()) * PixelBytes;
    void* const pixels = std::calloc(size_t(size.height()), row);
    if (!pixels)
        throw std::bad_alloc();
    return {static_cast<uchar*>(pixels),         size.width(), size.height(), qsizetype(row),
            QImage::Format_ARGB32_Premultiplied, std::free,    pixels};
}

// The colour is blended only as far as the lower pixel is opaque, and the alpha stays that of the
// upper one. With a lower alpha of 128, a value of 200 alone and 100 blended gives (200 * 127 +
// 100 * 128 + 127) / 255 = 150.
QRgb Blended(QRgb upper, QRgb lower, TPXRenderOperation mode, int row) {
    const int share = qAlpha(lower);
    if (qAlpha(upper) == 0 || share == 0)
        return upper;
    const auto colorOf = [](QRgb pixel) {
        const QRgb color = qUnpremultiply(pixel);
        return CreateTRGB(uint8_t(qRed(color)), uint8_t(qGreen(color)), uint8_t(qBlue(color)));
    };
    const TRGB alone = colorOf(upper);
    TRGB both = colorOf(lower);
    BlendPixel(alone, both, mode, row);
    const auto mix = [share](int ofOne, int ofBoth) {
        return (ofOne * (255 - share) + ofBoth * share + 127) / 255;
    };
    return qPremultiply(
        qRgba(mix(alone.r, both.r), mix(alone.g, both.g), mix(alone.b, both.b), qAlpha(upper)));
}

// Blends the colours of the figure with those of the picture below it.
void BlendWith(const QImage& picture, QImage& figure, const QRect& area, TPXRenderOperation mode) {
    uchar* const own = figure.bits(); // called by one thread only, as it may make a copy
    RunInBands(area.width(), area.height(), [&](int, int first, int end) {
        for (int y = area.top() + first; y < area.top() + end; ++y) {
            QRgb* pixels = reinterpret_cast<QRgb*>(own + y * figure.bytesPerLine());
            const QRgb* below = reinterpret_cast<const QRgb*>(picture.constScanLine(y));
            // The last result is reused, as drawings have long runs of one colour and some modes are slow.
            QRgb upper = 0, lower = 0, blended = 0;
            for (int x = area.left(); x <= area.right(); ++x) {
                // The starting values fit together, as a transparent upper pixel gives 0.
                if (pixels[x] != upper || below[x] != lower)
                    blended = Blended(upper = pixels[x], lower = below[x], mode, y);
                pixels[x] = blended;
            }
        }
    });
}

// Only narrows the clipping, so that of the outer groups remains in force. The caller has to save
// the painter before.
void CutOff(QPainter& painter, const TSVGGroup& group) {
    if (group.Clip.isEmpty())
        return;
    if (group.IsClipUpright())
        return painter.setClipRect(group.Clip.boundingRect(), Qt::IntersectClip);
    QPainterPath path;
    path.addPolygon(group.Clip);
    painter.setClipPath(path, Qt::IntersectClip);
}

}

void TDrawingLevels::Begin(TSize size, TColor background) {
    const QSizeF page = LimitSVGPage(QSizeF(size.Width, size.Height));
    QImage image = ClearImage({std::max(int(page.width()), 1), std::max(int(page.height()), 1)});
    PreferLargePages(image.bits(), image.sizeInBytes()); // all of it will be read
    if (background != clNone)
        image.fill(ToQColor(background));
    // A level is held by a pointer because its painter refers to its image, which mustn't move
    // when the vector grows.
    fLevels.push_back(std::make_unique<TLevel>(std::move(image)));
}

bool TDrawingLevels::HasRoomForLevel() const {
    constexpr int64_t mostAtOnce = int64_t(3) << 28, // bytes
        mostLaidDown = int64_t(1) << 30;             // pixels: some seconds
    // A drawing of 4000 x 4000 takes 64000000 bytes, so a new level is allowed while there are at
    // most 12, the drawing included. A cleared image needs no new memory.
    const int64_t bytes = int64_t(Size().width()) * Size().height() * PixelBytes;
    return fLaidDown < mostLaidDown && bytes * int64_t(fLevels.size()) <= mostAtOnce &&
           (!fClear.empty() || IsMemoryAvailable(bytes));
}

// After false nothing has changed, so EndGroup mustn't be called for this group.
bool TDrawingLevels::BeginGroup(const TSVGGroup& group) {
    if (group.IsApart() && !HasRoomForLevel())
        return false;
    // Saved and clipped on the level below, before the new one is added, so the clip acts when the
    // group is laid down.
    Painter().save();
    CutOff(Painter(), group);
    fGroups.push_back(group);
    if (!group.IsApart())
        return true;
    if (fClear.empty())
        fClear.push_back(ClearImage(Size()));
    fLevels.push_back(std::make_unique<TLevel>(std::move(fClear.back())));
    fClear.pop_back();
    return true;
}

// LayDown removes the level first. Painter() is then the one saved in BeginGroup, and restoring it
// also resets the opacity.
void TDrawingLevels::EndGroup() {
    if (fGroups.back().IsApart())
        LayDown(fGroups.back());
    Painter().restore();
    fGroups.pop_back();
}

void TDrawingLevels::LayDown(const TSVGGroup& look) {
    const std::unique_ptr<TLevel> group = std::move(fLevels.back());
    fLevels.pop_back();
    QPainter& below = Painter();
    if (const QRect area = group->Covered.toAlignedRect() & group->Image.rect(); !area.isEmpty()) {
        fLaidDown += int64_t(area.width()) * area.height();
        // Without this, an outer group would leave out what its inner groups have painted.
        Covered() |= area;
        if (look.BlendMode != pxlNormal)
            BlendWith(fLevels.back()->Image, group->Image, area, look.BlendMode);
        below.setOpacity(look.Opacity);
        below.drawImage(area.topLeft(), group->Image, area);
        // Painting transparent colour normally would change nothing. Only the covered area is
        // cleared, so pixels painted outside it would show up in a later group.
        group->Painter.setCompositionMode(QPainter::CompositionMode_Clear);
        group->Painter.fillRect(area, Qt::transparent);
    }
    // The painter has to end before its image is moved away.
    group->Painter.end();
    fClear.push_back(std::move(group->Image));
}

// The lowest level stays behind without its image, so nothing can be painted on it afterwards.
QImage TDrawingLevels::Take() {
    while (!fGroups.empty())
        EndGroup();
    Painter().end();
    return std::move(fLevels.back()->Image);
}

}
