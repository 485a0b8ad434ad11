// Takes a page apart. Each portion of its content is rendered as a page of its own, on transparent paper.
#include "pdf/pxxPdfiumCore.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <new>
#include <utility>

#include <QElapsedTimer>
#include <QPainter>

#include "bitmap/pxxBitmaps.h"
#include "pdf/document/form_text.h"
#include "pdf/parts/page_portions.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

namespace {

constexpr int64_t LargestPage = 32 << 20; // in pixels
constexpr int64_t MostPixels = 1 << 28;   // of all parts: a gigabyte
constexpr int LongestTime = 60'000;       // milliseconds; each part may take as long as a page
// The position of a part is found by rendering a page that is no larger.
constexpr double PixelsToSearch = 1 << 20;

// Returns the box around all pixels that aren't fully transparent.
QRect VisibleBox(const QImage& image) {
    int left = image.width(), right = -1, top = -1, bottom = -1;
    const auto isVisible = [](QRgb pixel) { return qAlpha(pixel) != 0; };
    for (int y = 0; y < image.height(); ++y) {
        const auto* row = reinterpret_cast<const QRgb*>(image.constScanLine(y));
        const auto* end = row + image.width();
        const auto* first = std::find_if(row, end, isVisible);
        if (first == end)
            continue;
        while (!isVisible(*--end))
            ;
        left = std::min(left, int(first - row));
        right = std::max(right, int(end - row));
        top = top < 0 ? y : top;
        bottom = y;
    }
    return {QPoint(left, top), QPoint(right, bottom)};
}

struct TCutOut {
    QPoint Place;
    QImage Image;
    QString Text = {};

    QRect Box() const { return {Place, Image.size()}; }
};

TCutOut Trimmed(const QImage& image, QPoint place) {
    const QRect box = VisibleBox(image);
    return box.isValid() ? TCutOut{place + box.topLeft(), image.copy(box)} : TCutOut();
}

// The result has no image if the page shows nothing.
TCutOut CutOut(IPdfDisplay& pages, int page, QSize size) {
    const QRect whole({}, size);
    const double scale = std::sqrt(PixelsToSearch / size.width() / size.height());
    if (scale >= 1)
        return Trimmed(pages.Render(page, size, whole, {}), {});
    const QSize small = (QSizeF(size) * scale).toSize().expandedTo({1, 1});
    const QRect found = VisibleBox(pages.Render(page, small, QRect({}, small), {}));
    if (!found.isValid())
        return {};
    const auto toSize =
        QTransform::fromScale(double(size.width()) / small.width(), double(size.height()) / small.height());
    const QRect part = toSize.mapRect(QRectF(found.adjusted(-1, -1, 1, 1))).toAlignedRect() & whole;
    return Trimmed(pages.Render(page, size, part, {}), part.topLeft());
}

void Draw(const TCutOut& part, QImage& page) {
    QPainter(&page).drawImage(part.Place, part.Image);
}

// Whether a pixel or one beside it has such a colour. Letters that are drawn separately may be rounded to
// another place.
bool ShowsThere(const QImage& image, int x, int y, QRgb color) {
    constexpr int Tolerance = 24;
    std::array<int, 3> least{255, 255, 255}, most{};
    for (int row = std::max(y - 1, 0); row <= std::min(y + 1, image.height() - 1); ++row) {
        const auto* pixels = reinterpret_cast<const QRgb*>(image.constScanLine(row));
        for (int column = std::max(x - 1, 0); column <= std::min(x + 1, image.width() - 1); ++column)
            for (size_t i = 0; i < 3; ++i) {
                const int value = pixels[column] >> (8 * i) & 255;
                least[i] = std::min(least[i], value);
                most[i] = std::max(most[i], value);
            }
    }
    return std::ranges::all_of(std::array<size_t, 3>{0, 1, 2}, [&](size_t i) {
        const int value = color >> (8 * i) & 255;
        return value >= least[i] - Tolerance && value <= most[i] + Tolerance;
    });
}

// Returns where two pictures of a page differ, row by row.
std::vector<bool> Differences(const QImage& one, const QImage& other) {
    if (one.size() != other.size()) // Qt got no memory for one of them
        throw std::bad_alloc();
    std::vector<bool> differs(size_t(one.width()) * size_t(one.height()));
    auto at = differs.begin();
    for (int y = 0; y < one.height(); ++y) {
        const auto* row = reinterpret_cast<const QRgb*>(one.constScanLine(y));
        const auto* otherRow = reinterpret_cast<const QRgb*>(other.constScanLine(y));
        for (int x = 0; x < one.width(); ++x, ++at)
            if (row[x] != otherRow[x])
                *at = !ShowsThere(one, x, y, otherRow[x]) || !ShowsThere(other, x, y, row[x]);
    }
    return differs;
}

struct TPageInParts {
    QImage Background; // as large as the page, and opaque
    std::vector<TCutOut> Parts = {};

    QImage Together() const {
        QImage page = Background;
        for (const TCutOut& part : Parts)
            Draw(part, page);
        return page;
    }
};

bool HasPixelWhere(const TCutOut& part, const std::vector<bool>& places, int pageWidth) {
    for (int y = 0; y < part.Image.height(); ++y) {
        const auto* row = reinterpret_cast<const QRgb*>(part.Image.constScanLine(y));
        const auto place = places.begin() + int64_t(part.Place.y() + y) * pageWidth + part.Place.x();
        for (int x = 0; x < part.Image.width(); ++x)
            if (place[x] && qAlpha(row[x]) != 0)
                return true;
    }
    return false;
}

// Whether a pixel and those beside it are transparent.
bool IsClear(const QImage& image, int x, int y) {
    for (int row = std::max(y - 1, 0); row <= std::min(y + 1, image.height() - 1); ++row) {
        const auto* pixels = reinterpret_cast<const QRgb*>(image.constScanLine(row));
        for (int column = std::max(x - 1, 0); column <= std::min(x + 1, image.width() - 1); ++column)
            if (qAlpha(pixels[column]) != 0)
                return false;
    }
    return true;
}

// Some content looks different when it is rendered alone, such as a marker that darkens the text below it, or
// a note that only viewers draw. Such parts are merged into the background, which is then corrected to look
// like the page.
void Reconcile(TPageInParts& page, const QImage& whole, const std::function<bool()>& goesOn) {
    std::vector<bool> differs;
    const auto isDifferent = [&](const TCutOut& part) {
        const bool result = HasPixelWhere(part, differs, whole.width());
        if (result)
            Draw(part, page.Background);
        return result;
    };
    do {
        if (!goesOn())
            return page.Parts.clear();
        differs = Differences(page.Together(), whole);
    } while (std::erase_if(page.Parts, isDifferent) > 0);
    TPageInParts above{QImage(whole.size(), QImage::Format_ARGB32), std::move(page.Parts)};
    above.Background.fill(Qt::transparent);
    const QImage covers = above.Together();
    page.Parts = std::move(above.Parts);
    auto at = differs.begin();
    for (int y = 0; y < whole.height(); ++y) {
        const auto* row = reinterpret_cast<const QRgb*>(whole.constScanLine(y));
        auto* background = reinterpret_cast<QRgb*>(page.Background.scanLine(y));
        for (int x = 0; x < whole.width(); ++x, ++at)
            if (row[x] != background[x] && (*at || IsClear(covers, x, y)))
                background[x] = row[x];
    }
}

// The result has no parts if there is nothing to move.
TPageInParts TakeApart(IPdfStructure& document, int page, const QImage& whole, QRgb paper,
                       const std::function<bool()>& goesOn) {
    TPageInParts result{whole};
    const std::vector<TPdfPortion> portions = CutIntoPortions(document, page, goesOn);
    if (portions.size() == 1 && portions.front().Kind == TPdfPortion::Drawing)
        return result;
    std::vector<QByteArray> contents;
    for (const TPdfPortion& portion : portions)
        contents.push_back(portion.Content);
    const auto pages = Engine<IPdfDisplayEngine>().Open(document.WriteVariants(page, contents), {}, goesOn);

    result.Background.fill(paper);
    int64_t pixels = 0;
    for (size_t i = 0; i < portions.size(); ++i) {
        TCutOut part = CutOut(*pages, int(i), whole.size());
        if (part.Image.isNull())
            continue;
        // Drawings belong to the background unless they overlap another part. So does a first picture that
        // fills the page.
        const bool isBelow =
            portions[i].Kind == TPdfPortion::Drawing
                ? std::ranges::none_of(
                      result.Parts, [&](const TCutOut& other) { return other.Box().intersects(part.Box()); })
                : result.Parts.empty() && part.Image.size() == whole.size();
        if (isBelow) {
            Draw(part, result.Background);
            continue;
        }
        pixels += int64_t(part.Image.width()) * part.Image.height();
        if (pixels > MostPixels)
            return {whole};
        if (portions[i].Kind != TPdfPortion::Drawing)
            part.Text = pages->Text(int(i), {}).Text.simplified();
        result.Parts.push_back(std::move(part));
    }
    Reconcile(result, whole, goesOn);
    return result;
}

std::unique_ptr<TPXBitmap> ToBitmap(const QImage& image) {
    auto bitmap = std::make_unique<TPXBitmap>();
    if (!image.hasAlphaChannel()) {
        bitmap->Assign(image);
        return bitmap;
    }
    // If the alpha of an image were the same everywhere, it would be ignored.
    TBitmap graphic;
    graphic.AssignImage(image);
    bitmap->AssignEx(graphic);
    return bitmap;
}

}

std::vector<TPdfDocument::TPart> TPdfDocument::RenderParts(int page, TSize size, bool withAnnotations) const {
    std::vector<TPart> parts;
    const TRendering rendering{.Size = size, .Options = {.Annotations = withAnnotations}};
    const auto [width, height] = size;
    if (int64_t(width) * height > LargestPage) {
        parts.push_back({.Picture = std::make_unique<TPXBitmap>()});
        RenderPage(page, rendering, *parts.front().Picture);
        return parts;
    }
    const QImage whole =
        RenderPart(page, rendering, {0, 0, width, height}).convertToFormat(QImage::Format_RGB32);
    QElapsedTimer time;
    time.start();
    const auto goesOn = [&] { return time.elapsed() < LongestTime && (!fGoesOn || fGoesOn()); };
    TPageInParts inParts{whole};
    try {
        // In a flattened copy, forms and notes are part of the content.
        std::unique_ptr<IPdfStructure> flattened;
        const auto isNote = [](const TPdfAnnotationData& item) { return item.Subtype != "/Link"; };
        if (Structure().HasForm() ||
            (withAnnotations && std::ranges::any_of(Structure().Annotations(page), isNote)))
            flattened = Engine<IPdfStructureEngine>().Open(Structure().WriteFlattened(PaintFormTexts),
                                                           fPassword.toUtf8());
        inParts = TakeApart(flattened ? *flattened : Structure(), page, whole,
                            ToQColor(rendering.Paper).rgb(), goesOn);
    } catch (const EPdfError&) {
        // a damaged page may show more as a whole
    }
    parts.push_back({.Picture = ToBitmap(inParts.Parts.empty() ? whole : inParts.Background)});
    for (TCutOut& part : inParts.Parts) {
        const QImage image = std::exchange(part.Image, {}); // keeps each image only once in memory
        parts.push_back({{part.Place.x(), part.Place.y()}, ToBitmap(image), part.Text});
    }
    return parts;
}

}
