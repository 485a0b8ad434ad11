// One drawing call on a surface.
#include "platform/graphics/canvas.h"

#include "platform/memory.h"

namespace pixolan {

namespace {

// Adds what shows through, divided by 255 and rounded, without a division. With `below` 200 and
// `alpha` 128, 25400 / 255 gives 100. The sum fits a byte only because a premultiplied colour is
// never above its alpha.
uint8_t Over(uint8_t above, uint8_t below, uint32_t alpha) {
    uint32_t shown = below * (255 - alpha) + 128;
    return uint8_t(above + ((shown + (shown >> 8)) >> 8));
}

// Blends premultiplied pixels, most of which are empty, over blue, green and red bytes.
void BlendRow(const uint32_t* above, uint8_t* below, int count) {
    for (int x = 0; x < count; ++x, below += 3) {
        uint32_t pixel = above[x];
        if (pixel == 0)
            continue;
        uint32_t alpha = pixel >> 24;
        below[0] = Over(uint8_t(pixel), below[0], alpha);
        below[1] = Over(uint8_t(pixel >> 8), below[1], alpha);
        below[2] = Over(uint8_t(pixel >> 16), below[2], alpha);
    }
}

// The memory of the image is kept for the next one, as fresh pages would take longer than most drawings.
QImage ImageForNow(QSize size) {
    const int rowLength = 4 * size.width();
    uint8_t* const memory = TakeMemory(int64_t(rowLength) * size.height(), false);
    // The image gives the memory back when its last copy goes. Without memory it is null, and the
    // caller paints on the surface itself.
    return memory ? QImage(memory, size.width(), size.height(), rowLength,
                           QImage::Format_ARGB32_Premultiplied, GiveMemoryBack, memory)
                  : QImage();
}

bool IsSlowWhenSmooth(QImage::Format format) {
    return format == QImage::Format_BGR888 || format == QImage::Format_ARGB32 ||
           format == QImage::Format_Grayscale8;
}

}

TPainting::TPainting(TCanvas& canvas, const TCanvas::TState& state, const QRect& area, TWay way)
    : fSurface(canvas.fSurface), fPainter(canvas.fSurface.KeptPainter()) {
    TSize size = fSurface.Size();
    fChanged = QRect(0, 0, size.Width, size.Height);
    if (state.clip)
        fChanged &= state.clip->boundingRect();
    // Without an area the extent of the drawing is unknown, so all of the surface within the clip
    // counts as changed.
    if (!area.isNull())
        fChanged &= state.transform.mapRect(area);

    QPoint origin;
    if (fPainter) {
        // Later calls go on with this painter, so the destructor has to restore what is set below.
        fPainter->save();
    } else {
        fPainter = &fOwnPainter;
        fImage = fSurface.Begin();
        if (canvas.fFourthByteUnused && fImage.format() == QImage::Format_ARGB32)
            fImage.reinterpretAsFormat(QImage::Format_RGB32);
        if (fImage.isNull() || fChanged.isEmpty()) {
            // Gives the painter a single pixel to draw on, so that callers can draw as usual. The
            // empty `fChanged` keeps the destructor from laying it over the surface.
            fChanged = QRect();
            fAside = QImage(1, 1, QImage::Format_ARGB32_Premultiplied);
        } else if (way == TWay::Blended && !area.isNull() && IsSlowWhenSmooth(fImage.format())) {
            fAside = ImageForNow(fChanged.size());
            if (!fAside.isNull()) // else the surface itself is painted on, which is slower
                origin = fChanged.topLeft();
        }
        if (!fAside.isNull())
            fAside.fill(Qt::transparent);
        fOwnPainter.begin(fAside.isNull() ? &fImage : &fAside);
    }
    // The clip is in pixels of the surface, so it must be set before the transform, which would
    // move it.
    if (state.clip)
        fPainter->setClipRegion(state.clip->translated(-origin));
    // The shift comes after the transform. If the picture aside begins at (100, 50), what belongs
    // at (120, 60) lands at (20, 10) in it.
    QTransform transform = state.transform * QTransform::fromTranslate(-origin.x(), -origin.y());
    if (!transform.isIdentity())
        fPainter->setTransform(transform, true);
}

TPainting::~TPainting() {
    if (fPainter != &fOwnPainter) {
        fPainter->restore();
        return;
    }
    // The painter must end before its picture is read, and `fImage` lets go of the pixels before
    // the surface's End.
    fOwnPainter.end();
    if (!fAside.isNull() && !fChanged.isEmpty())
        LayOverSurface();
    fImage = QImage();
    fSurface.End(fChanged);
}

void TPainting::LayOverSurface() {
    if (fImage.format() != QImage::Format_BGR888) {
        // The painter divides a picture with more rows than this among threads. Waking them takes longer than
        // laying down a small figure.
        constexpr int undividedRows = 64, smallArea = 1 << 20;
        const int height = fChanged.height();
        // A figure of 300 by 200 is laid down in strips that begin at rows 0, 64, 128 and 192; one
        // of 2000 by 1000 at once. The step is never 0, as the destructor leaves out empty areas.
        const int rows = int64_t(fChanged.width()) * height < smallArea ? undividedRows : height;
        QPainter painter(&fImage);
        for (int y = 0; y < height; y += rows)
            painter.drawImage(fChanged.topLeft() + QPoint(0, y), fAside, QRect(0, y, fChanged.width(), rows));
        return;
    }
    // The constructor cut `fChanged` to the surface and made `fAside` as large, so neither row is
    // left.
    for (int y = 0; y < fChanged.height(); ++y)
        BlendRow(reinterpret_cast<const uint32_t*>(fAside.constScanLine(y)),
                 fImage.scanLine(fChanged.top() + y) + 3 * fChanged.left(), fChanged.width());
}

}
