// A page taken apart. Each portion of its content is rendered as a page of its own, on transparent paper.
#include "pdf/pxxPdfiumCore.h"

#include <algorithm>
#include <cmath>

#include <QElapsedTimer>
#include <QPainter>

#include "bitmap/pxxBitmaps.h"
#include "pdf/page_portions.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

namespace {

constexpr int64_t LargestPage = 32 << 20; // in pixels
constexpr int64_t MostPixels = 1 << 28;   // of all parts: a gigabyte
constexpr int LongestTime = 60'000;       // milliseconds; each part may take as long as a page
// Where a part lies is found out on a page that is no larger.
constexpr double PixelsToSearch = 1 << 20;

// Around all that isn't fully transparent.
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

// Without an image when the page shows nothing.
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

// But for roundings.
bool LookAlike(const QImage& one, const QImage& other) {
    constexpr int Tolerance = 24;
    const auto isNear = [](QRgb p, QRgb q) {
        return std::abs(qRed(p) - qRed(q)) <= Tolerance && std::abs(qGreen(p) - qGreen(q)) <= Tolerance &&
               std::abs(qBlue(p) - qBlue(q)) <= Tolerance;
    };
    for (int y = 0; y < one.height(); ++y) {
        const auto* row = reinterpret_cast<const QRgb*>(one.constScanLine(y));
        if (!std::equal(row, row + one.width(), reinterpret_cast<const QRgb*>(other.constScanLine(y)),
                        isNear))
            return false;
    }
    return true;
}

// The background comes first. Nothing when there is nothing to move on it, or the parts would show something
// else than `whole`, which is the page on its paper.
std::vector<TCutOut> TakeApart(IPdfStructure& document, int page, const QImage& whole, QRgb paper,
                               const std::function<bool()>& goesOn) {
    const std::vector<TPdfPortion> portions = CutIntoPortions(document, page);
    if (portions.size() < 2)
        return {};
    std::vector<QByteArray> contents;
    for (const TPdfPortion& portion : portions)
        contents.push_back(portion.Content);
    const auto pages =
        Engine<IPdfDisplayEngine>().Open(document.WriteVariants(page, contents, false), {}, goesOn);

    std::vector<TCutOut> parts{{{}, QImage(whole.size(), whole.format())}};
    parts.front().Image.fill(paper);
    int64_t pixels = 0;
    for (size_t i = 0; i < portions.size(); ++i) {
        TCutOut part = CutOut(*pages, int(i), whole.size());
        if (part.Image.isNull())
            continue;
        // Drawings belong to the background, unless they lie over something else, and so does a picture that
        // fills the page.
        const bool isBelow =
            portions[i].Kind == TPdfPortion::Drawing
                ? std::none_of(parts.begin() + 1, parts.end(),
                               [&](const TCutOut& other) { return other.Box().intersects(part.Box()); })
                : parts.size() == 1 && part.Image.size() == whole.size();
        if (isBelow) {
            Draw(part, parts.front().Image);
            continue;
        }
        pixels += int64_t(part.Image.width()) * part.Image.height();
        if (pixels > MostPixels)
            return {};
        if (portions[i].Kind != TPdfPortion::Drawing)
            part.Text = pages->Text(int(i)).Text.simplified();
        parts.push_back(std::move(part));
    }
    // What blends in a way that the content alone doesn't tell shows now.
    QImage together = parts.front().Image;
    std::for_each(parts.begin() + 1, parts.end(), [&](const TCutOut& part) { Draw(part, together); });
    return parts.size() > 1 && LookAlike(together, whole) ? std::move(parts) : std::vector<TCutOut>();
}

std::unique_ptr<TPXBitmap> ToBitmap(const QImage& image) {
    auto bitmap = std::make_unique<TPXBitmap>();
    if (!image.hasAlphaChannel()) {
        bitmap->Assign(image);
        return bitmap;
    }
    // Of an image, an alpha that is the same everywhere would count as none.
    TBitmap graphic;
    graphic.AssignImage(image);
    bitmap->AssignEx(graphic);
    return bitmap;
}

}

std::vector<TPdfDocument::TPart> TPdfDocument::RenderParts(int page, const TRendering& rendering) const {
    std::vector<TPart> parts;
    const auto [width, height] = rendering.Size;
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
    try {
        // Forms and notes are content in a copy.
        std::unique_ptr<IPdfStructure> flattened;
        const auto isNote = [](const TPdfAnnotationData& item) { return item.Subtype != "/Link"; };
        if (Structure().HasForm() ||
            (rendering.Options.Annotations && std::ranges::any_of(Structure().Annotations(page), isNote)))
            flattened = Engine<IPdfStructureEngine>().Open(Structure().WriteFlattened(), fPassword.toUtf8());
        for (const TCutOut& part : TakeApart(flattened ? *flattened : Structure(), page, whole,
                                             ToQColor(rendering.Paper).rgb(), goesOn))
            parts.push_back({{part.Place.x(), part.Place.y()}, ToBitmap(part.Image), part.Text});
    } catch (const EPdfError&) {
        parts.clear(); // a damaged page may show more as a whole
    }
    if (parts.empty())
        parts.push_back({.Picture = ToBitmap(whole)});
    return parts;
}

}
