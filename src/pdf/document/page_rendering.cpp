// Pages as pixels.
#include "pdf/pxxPdfiumCore.h"

#include <QPainter>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "pdf/document/note_painting.h"
#include "pdf/document/page_space.h"
#include "pdf/document/shared_document.h"

namespace pixolan {

namespace {

// A page with more pixels than A4 at 600 dpi is rendered in bands, each of which reads the page again.
constexpr int64_t PixelsAtOnce = 35e6;
// The limit for pages without a requested size: an A0 poster at 300 dpi.
constexpr double MostRendered = 140e6;

// Puts the page on a background of one colour and returns 24-bit pixels. The input is read as
// 32-bit QRgb whose colours aren't yet multiplied by alpha.
QImage OnPaper(const QImage& page, TColor paper) {
    const QRgb below = ToQColor(paper).rgb();
    QImage result(page.size(), QImage::Format_BGR888);
    // QImage reports a failed allocation only by being null.
    if (result.isNull())
        throw std::bad_alloc();
    for (int y = 0; y < page.height(); ++y) {
        const auto* from = reinterpret_cast<const QRgb*>(page.constScanLine(y));
        uint8_t* to = result.scanLine(y);
        for (int x = 0, width = page.width(); x < width; ++x) {
            const int alpha = qAlpha(from[x]);
            const QRgb plain = alpha == 0 ? below : from[x];
            // The shifts give blue, green and red, the byte order of BGR888. Adding 127 rounds the
            // division: 200 with alpha 128 on white is (200 * 128 + 255 * 127 + 127) / 255 = 227.
            for (const int shift : {0, 8, 16})
                *to++ = alpha == 0 || alpha == 255 ? uint8_t(plain >> shift)
                                                   : uint8_t((uint8_t(plain >> shift) * alpha +
                                                              uint8_t(below >> shift) * (255 - alpha) + 127) /
                                                             255);
        }
    }
    return result;
}

}

// Paints the notes that the engine leaves out. `image` begins at `corner` of the page, which is `size` pixels
// large.
void TPdfDocument::PaintNotes(int page, QSize size, QPoint corner, QImage& image) const try {
    // The notes are read once for each page. No value means that they haven't been read yet, while
    // an empty list means that there are none. If reading throws, the value stays unset and the
    // next call tries again.
    std::optional<std::vector<TPdfUnseenNote>>& notes = Page(page).UnseenNotes;
    if (!notes)
        notes = fStructure->UnseenNotes(page);
    if (notes->empty())
        return;
    const QTransform toPage = UserToPage(page);
    const QRectF whole = toPage.mapRect(Structure().Frame(page).Box);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    // Leads from user space through page points to pixels of the image. For a page of 595 x 842
    // points at 1190 x 1684 pixels and a corner of (0, 500), the point (0, 250) lands on the pixel
    // (0, 0).
    painter.setTransform(toPage * RectOnto(whole, QRectF(-corner, size)));
    for (const TPdfUnseenNote& note : *notes)
        PaintNote(painter, note);
} catch (const EPdfError&) {
    // a damaged page is shown without them
}

// The engine can't turn a part of a page, so the pixels are turned.
QImage TPdfDocument::RenderPart(int page, const TRendering& rendering, const TRect& part) const {
    Page(page);
    // `part` is given in the turned page, but the engine needs it in the upright one, so it is
    // mapped back. With one quarter turn and a size of 800 x 600, the upright page is 600 x 800,
    // and the top 100 rows of the result are its left 100 columns.
    const QSize upright =
        TurnedSize(rendering.Rotation, QSizeF(rendering.Size.Width, rendering.Size.Height)).toSize();
    const QRect source =
        QuarterTurns(rendering.Rotation, upright).inverted().mapRect(QRectF(part.ToQt())).toRect();
    QImage image = Display().Render(page, upright, source, rendering.Options);
    // The notes are painted while the image is still upright, so they are turned together with the
    // page.
    if (rendering.Options.Annotations)
        PaintNotes(page, upright, source.topLeft(), image);
    if (rendering.Rotation != pxprNormal)
        image = image.transformed(QTransform().rotate(90 * rendering.Rotation));
    return OnPaper(image, rendering.Paper);
}

void TPdfDocument::RenderInBands(int page, const TRendering& rendering,
                                 const std::function<void(const QImage&, int)>& take) const {
    const auto [width, height] = rendering.Size;
    // A width of 4960 gives bands of 7056 rows, so a page 7016 high takes one. The minimum of 1
    // keeps the loop moving for extremely wide pages.
    const int band = int(std::max<int64_t>(PixelsAtOnce / width, 1));
    const int overlap = height / 100; // otherwise thumbnails of a printed page show the paper between them
    for (int top = 0; top < height; top += band) {
        // Every band but the first begins `overlap` rows early, and its image replaces those rows
        // of the band before. With a size of 5000 x 14000, the second band covers rows 6860 to
        // 14000. `take` has to accept such overlapping bands, from top to bottom.
        const int begin = std::max(top - overlap, 0);
        take(RenderPart(page, rendering, {0, begin, width, std::min(top + band, height)}), begin);
    }
}

void TPdfDocument::RenderPage(int page, const TRendering& rendering, TPXBitmap& bitmap) const {
    const auto [width, height] = rendering.Size;
    // The bands are gathered in a bitmap of their own, so `bitmap` isn't touched if rendering
    // throws halfway.
    TPXBitmap rendered;
    AllocateImage(rendered, "PDF", width, height, px24RGB, {0, 0, ExpansionUnlimited});
    RenderInBands(page, rendering, [&](const QImage& band, int top) {
        for (int y = 0; y < band.height(); ++y)
            CopyPixels(band.constScanLine(y), rendered.Scanline(top + y), band.width(), 24);
    });
    bitmap.RemoveAlphaChannel();
    bitmap.TakePixels(rendered);
}

TPdfPageRaster CalcPdfPageRaster(QSizeF points, TSize maxSize) {
    // A limit of 0 or less means that this side is free. The smaller ratio wins, so the page fits
    // both limits in its own proportions: 595 x 842 points within 1000 x 1000 give 707 x 1000
    // pixels at about 85.5 dpi.
    const auto limit = [](int pixels, double length) { return pixels > 0 ? pixels / length : INFINITY; };
    double scale =
        std::min<double>(limit(maxSize.Width, points.width()), limit(maxSize.Height, points.height()));
    // Neither side is limited, so the resolution comes from the settings, at least 1 dpi. The cap
    // on the area applies only here: a page of 14400 x 14400 points gets at most about 11832
    // pixels a side, or 59 dpi.
    if (std::isinf(scale)) {
        scale = std::max(PXGlobalSettings().PdfViewerDefaults().DPI, 1) / 72.0;
        // The largest page would take a gigabyte at the resolution of a screen.
        scale = std::min(scale, std::sqrt(MostRendered / (points.width() * points.height())));
    }
    // Even a very narrow page keeps one pixel per side.
    const auto side = [&](double length) { return std::max(RoundCoordinate(length * scale), 1); };
    return {{side(points.width()), side(points.height())}, 72 * scale, 72 * scale};
}

void RenderPdfPageToBitmap(TPXBitmap* bitmap, const TPdfDocument& document, int page, TSize maxSize,
                           TColor background, TIOParams& params) {
    const QSizeF points = document.PageSize(page);
    const TPdfPageRaster raster = CalcPdfPageRaster(points, maxSize);
    const bool annotations = PXGlobalSettings().PdfViewerDefaults().Options.Has(pxpoAnnotations);
    // Without a bitmap nothing is rendered, but the parameters are filled in all the same, which
    // is enough to learn the size and the metadata.
    if (bitmap)
        document.RenderPage(page, {raster.Size, pxprNormal, background, {.Annotations = annotations}},
                            *bitmap);
    params.Width = params.OriginalWidth = raster.Size.Width;
    params.Height = params.OriginalHeight = raster.Size.Height;
    params.BitsPerSample = 8;
    params.SamplesPerPixel = 3;
    params.UpdateDpi(raster.XRes, raster.YRes);
    // The paper size is in points, unlike the width and height above, which are in pixels.
    params.PDF_PaperWidth = RoundCoordinate(points.width());
    params.PDF_PaperHeight = RoundCoordinate(points.height());
    params.SetImageCount(document.PageCount());
    document.CopyMetaDataToParams(params);
}

int RenderPdfStreamPageToBitmap(TStream& stream, int page, TPXBitmap* bitmap, TSize maxSize,
                                TColor background, const QString& password, TIOParams& params,
                                std::function<bool()> goesOn) {
    TSilentProgress progress;
    // The count is set last, within the codec's run, and returned only if RunCodec reports
    // success. In any other case the result is -1. The document lives only inside that run, so
    // nothing may refer to it later.
    int pageCount = -1;
    const bool rendered = RunCodec(progress, [&] {
        const TSharedDocument document(stream, password, params.Filename, std::move(goesOn));
        RenderPdfPageToBitmap(bitmap, *document, page, maxSize, background, params);
        pageCount = (*document).PageCount();
    });
    return rendered ? pageCount : -1;
}

}
