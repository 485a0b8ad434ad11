/*
 * Keeps pixels of 1, 8, 24 or 32 bits in memory that the bitmap owns, or that `Wrap` borrows, and
 * converts them with the help of QImage. `AsImage` shows the pixels to Qt without a copy, and
 * `AssignImage` copies an image in. `fPixels` points to the pixels in either case, while `fOwned`
 * is empty for borrowed ones. Since `Allocate` frees the old pixels, a conversion must have its
 * result in other memory before calling it. New pixels or a new palette bring a new revision.
 */
#include "platform/graphics/bitmap.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>

#include "platform/graphics/canvas.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

// 4-bit pixels get a byte each and can keep a palette. Formats that aren't listed become 24-bit.
TPixelFormat Storable(TPixelFormat format) {
    switch (format) {
    case pf1bit:
    case pf8bit:
    case pf32bit:
        return format;
    case pf4bit:
        return pf8bit;
    default:
        return pf24bit;
    }
}

// Expects a format that `Storable` has returned: pf4bit would count as 24 bits here.
int BitsOf(TPixelFormat format) {
    return format == pf1bit ? 1 : format == pf8bit ? 8 : format == pf32bit ? 32 : 24;
}

QRgb ToQRgb(TColor color) {
    return ToQColor(color).rgb();
}

// The comparison includes the opacity, so a table with a transparent white doesn't pass. A 1-bit
// image in red and white doesn't either, and `AssignImage` then keeps its colours.
bool IsBlackAndWhite(const QImage& image) {
    return image.depth() == 1 && std::ranges::all_of(image.colorTable(), [](QRgb color) {
               return color == qRgb(0, 0, 0) || color == qRgb(255, 255, 255);
           });
}

// Qt would take memory that the machine can't back, or return an empty image when it gets none.
QImage ConvertedImage(const QImage& image, QImage::Format format) {
    const int64_t pixels = int64_t(image.width()) * image.height();
    const int bytesOfPixel = QImage::toPixelFormat(format).bitsPerPixel() / 8;
    // An image that has the format already shares its pixels and needs no memory.
    if (format != image.format() && !IsMemoryAvailable(pixels * bytesOfPixel))
        throw std::bad_alloc();
    const QImage converted = image.convertToFormat(format);
    if (converted.isNull() && !image.isNull())
        throw std::bad_alloc();
    return converted;
}

// The square of the distance suffices for comparing. It is 3 * 255 * 255 = 195075 at most, so an
// int holds it.
int ColorDistance(QRgb a, QRgb b) {
    int red = qRed(a) - qRed(b), green = qGreen(a) - qGreen(b), blue = qBlue(a) - qBlue(b);
    return red * red + green * green + blue * blue;
}

}

// Built once, at the first call. `SetPalette` compares with it to recognise grey bitmaps.
const std::vector<TColor>& GreyRamp() {
    static const std::vector<TColor> ramp = [] {
        std::vector<TColor> greys(256);
        for (int i = 0; i < 256; ++i)
            greys[i] = RGB(i, i, i);
        return greys;
    }();
    return ramp;
}

// All bitmaps and threads share the counter, so no two calls return the same number. The first is
// 1.
uint64_t TBitmap::NextRevision() {
    static std::atomic<uint64_t> last;
    return ++last;
}

// Colour-mapped pixels can't be painted on, so a 24-bit copy takes the drawing and is mapped back.
class TBitmap::TPixelSurface : public TSurface {
public:
    explicit TPixelSurface(TBitmap& bitmap) : fBitmap(bitmap) {}

    TSize Size() const override { return {fBitmap.Width(), fBitmap.Height()}; }

    QImage Begin() override {
        QImage image = fBitmap.AsImage();
        if (image.format() != QImage::Format_Indexed8) {
            // `AsImage` wraps the pixels as constant, and painting on it would make QImage copy
            // them first. This one wraps the writable pointer, so the drawing lands in the bitmap
            // itself.
            QImage writable(fBitmap.fPixels, fBitmap.fWidth, fBitmap.fHeight, fBitmap.fRowLen,
                            image.format());
            if (image.format() == QImage::Format_Mono)
                writable.setColorTable(image.colorTable());
            return writable;
        }
        // Kept until `End`, which takes a copy that isn't null as the sign that pixels must be
        // mapped back.
        fCopy = image.convertToFormat(QImage::Format_BGR888);
        return LayOver(fCopy);
    }

    // The area is clipped because `MapBack` doesn't check its coordinates. Dropping the copy keeps
    // a later `End` from mapping old pixels back.
    void End(const QRect& changed) override {
        if (!fCopy.isNull())
            MapBack(changed & fCopy.rect());
        fCopy = QImage();
    }

private:
    void MapBack(const QRect& area) {
        std::vector<QRgb> palette;
        for (TColor color : fBitmap.fPalette)
            palette.push_back(ToQRgb(color));
        QRgb lastColor = 0;
        int lastIndex = -1;
        for (int y = area.top(); y <= area.bottom(); ++y) {
            uint8_t* row = fBitmap.ScanLine(y);
            for (int x = area.left(); x <= area.right(); ++x) {
                QRgb color = fCopy.pixel(x, y);
                // Untouched pixels keep their index even if the palette has a colour twice. With
                // the same red at 3 and 7, a search would turn a 7 into a 3.
                if (color == palette[row[x]])
                    continue;
                // Neighbours often have the same colour, so the last result saves a search through
                // 256 entries. -1 means that there is none yet.
                if (lastIndex < 0 || color != lastColor) {
                    auto nearest = std::min_element(palette.begin(), palette.end(), [&](QRgb a, QRgb b) {
                        return ColorDistance(a, color) < ColorDistance(b, color);
                    });
                    lastIndex = int(nearest - palette.begin());
                    lastColor = color;
                }
                row[x] = uint8_t(lastIndex);
            }
        }
    }

    TBitmap& fBitmap;
    QImage fCopy;
};

void TBitmap::TFree::operator()(uint8_t* pixels) const {
    GiveMemoryBack(pixels);
}

TBitmap::TBitmap() : fPalette(GreyRamp()) {}

TBitmap::TBitmap(int width, int height, TPixelFormat format) : TBitmap() {
    Allocate(width, height, Storable(format));
}

TBitmap::TBitmap(const TBitmap& other) : TBitmap() {
    *this = other;
}

TBitmap& TBitmap::operator=(const TBitmap& other) {
    // `Allocate` would free the pixels before they are copied.
    if (this == &other)
        return *this;
    Allocate(other.fWidth, other.fHeight, other.fFormat);
    // Rows are copied singly because wrapped pixels may have another row length. 30 pixels of 24
    // bits take 92 bytes here, but may lie 100 bytes apart in the other bitmap.
    for (int y = 0; y < fHeight; ++y)
        std::memcpy(ScanLine(y), other.ScanLine(y), std::min(fRowLen, other.fRowLen));
    fPalette = other.fPalette;
    fGreyPalette = other.fGreyPalette;
    return *this;
}

TBitmap::~TBitmap() = default;

int TBitmap::BitCount() const {
    return BitsOf(fFormat);
}

// Negative sizes count as 0, and without pixels `fPixels` is null. The members change only after
// the memory has been obtained, so a bitmap stays as it was when this raises. The palette isn't
// touched.
void TBitmap::Allocate(int width, int height, TPixelFormat format) {
    width = std::max(width, 0);
    height = std::max(height, 0);
    // Rows are padded to whole 32-bit words: 5 pixels of 24 bits are 120 bits, (120 + 31) / 32 = 4
    // words, or 16 bytes.
    int64_t rowLen = (int64_t(width) * BitsOf(format) + 31) / 32 * 4;
    std::unique_ptr<uint8_t, TFree> pixels;
    if (rowLen > 0 && height > 0) {
        // Dividing the limit can't overflow, as the product could.
        if (rowLen > std::numeric_limits<int64_t>::max() / 2 / height)
            throw std::bad_alloc();
        const int64_t size = rowLen * height;
        pixels.reset(TakeMemory(size, false));
        if (!pixels)
            throw std::bad_alloc();
        // All bits set mean white, also with the grey palette, and opaque in 32 bits.
        std::memset(pixels.get(), 0xFF, size_t(size));
    }
    fOwned = std::move(pixels);
    fPixels = fOwned.get();
    fWidth = width;
    fHeight = height;
    fFormat = format;
    fRowLen = rowLen;
    fRevision = NextRevision();
}

// Moves the owned memory without copying pixels, and leaves the source with a size of 0 by 0. The
// palette isn't taken along.
void TBitmap::TakePixels(TBitmap& source) {
    fOwned = std::move(source.fOwned);
    fPixels = fOwned.get();
    fWidth = source.fWidth;
    fHeight = source.fHeight;
    fFormat = source.fFormat;
    fRowLen = source.fRowLen;
    fRevision = NextRevision();
    source.Allocate(0, 0, source.fFormat);
}

void TBitmap::SetSize(int width, int height) {
    if (width == fWidth && height == fHeight)
        return;
    // The new bitmap starts out white, so whatever the old pixels don't cover stays white.
    TBitmap larger(width, height, fFormat);
    int64_t bits = int64_t(std::min(fWidth, larger.fWidth)) * BitCount();
    for (int y = 0; y < std::min(fHeight, larger.fHeight); ++y) {
        std::memcpy(larger.ScanLine(y), ScanLine(y), bits / 8);
        // Handles a last byte that is only partly covered. For 10 pixels of 1 bit, one byte is
        // copied whole and 2 bits remain: 0xFF00 >> 2 ends in 0xC0, which keeps these two and sets
        // the other six to white. With no bits left over the mask is 0.
        if (uint8_t mask = uint8_t(0xFF00 >> bits % 8))
            larger.ScanLine(y)[bits / 8] = uint8_t((ScanLine(y)[bits / 8] & mask) | (0xFF & ~mask));
    }
    fOwned = std::move(larger.fOwned);
    fPixels = fOwned.get();
    fWidth = larger.fWidth;
    fHeight = larger.fHeight;
    fRowLen = larger.fRowLen;
    fRevision = NextRevision();
}

void TBitmap::SetPixelFormat(TPixelFormat format) {
    format = Storable(format);
    if (format == fFormat)
        return;
    if (Empty()) {
        Allocate(fWidth, fHeight, format);
        return;
    }
    // Only a view of `fPixels`, which dangles after `Allocate`.
    QImage image = AsImage();
    if (format == pf1bit) {
        QImage grey = image.convertToFormat(QImage::Format_Grayscale8);
        grey.detach(); // a grey bitmap was not converted, and its pixels are about to go
        Allocate(fWidth, fHeight, format);
        for (int y = 0; y < fHeight; ++y) {
            const uint8_t* from = grey.constScanLine(y);
            for (int x = 0; x < fWidth; ++x)
                if (from[x] < 128)
                    ScanLine(y)[x / 8] &= uint8_t(~(0x80 >> x % 8));
        }
        return;
    }
    if (format == pf8bit) {
        // Grey pictures keep their exact shades this way. Others get a palette from Qt.
        QImage indexed = image.allGray()
                             ? image.convertToFormat(QImage::Format_Grayscale8)
                             : image.convertToFormat(QImage::Format_Indexed8, Qt::ThresholdDither);
        // Transparent pixels become black.
        QList<QRgb> colors = indexed.colorTable();
        // `AssignImage` would also store a table with transparency as 32-bit pixels instead of
        // 8-bit ones.
        for (QRgb& color : colors)
            color |= 0xFF000000;
        indexed.setColorTable(colors);
        AssignImage(indexed);
        return;
    }
    // The format differs from the present one here, so this is a real copy that outlasts
    // `Allocate`.
    const QImage converted =
        ConvertedImage(image, format == pf32bit ? QImage::Format_ARGB32 : QImage::Format_BGR888);
    Allocate(fWidth, fHeight, format);
    for (int y = 0; y < fHeight; ++y)
        std::memcpy(ScanLine(y), converted.constScanLine(y),
                    std::min<int64_t>(fRowLen, converted.bytesPerLine()));
}

// The memory still belongs to the caller and must outlast its use here. The pixels must already
// lie in the format that `Storable` makes of `format`, as nothing is converted.
void TBitmap::Wrap(void* pixels, int width, int height, TPixelFormat format, int64_t rowLen) {
    fOwned.reset();
    fPixels = static_cast<uint8_t*>(pixels);
    fWidth = width;
    fHeight = height;
    fFormat = Storable(format);
    fRowLen = rowLen;
    fRevision = NextRevision();
}

void TBitmap::SetPalette(std::vector<TColor> palette) {
    // Always 256 entries, so that each byte is a valid index. Shorter palettes are filled up with
    // black, longer ones cut.
    palette.resize(256, clBlack);
    fPalette = std::move(palette);
    fGreyPalette = fPalette == GreyRamp();
    fRevision = NextRevision();
}

TCanvas& TBitmap::Canvas() {
    if (!fCanvas) {
        // The canvas draws on the surface, so the surface must exist first. Both are made at the
        // first call and then reused.
        fSurface = std::make_unique<TPixelSurface>(*this);
        fCanvas = std::make_unique<TCanvas>(*fSurface);
    }
    return *fCanvas;
}

QImage TBitmap::AsImage() const {
    if (Empty())
        return QImage();
    QImage::Format format = fFormat == pf1bit    ? QImage::Format_Mono
                            : fFormat == pf32bit ? QImage::Format_ARGB32
                            : fFormat == pf24bit ? QImage::Format_BGR888
                            : fGreyPalette       ? QImage::Format_Grayscale8
                                                 : QImage::Format_Indexed8;
    // The image doesn't own the pixels and is valid only while they stay where they are. The
    // constant pointer makes QImage copy them before it writes.
    QImage image(const_cast<const uint8_t*>(fPixels), fWidth, fHeight, fRowLen, format);
    // A set bit is white, in line with `Allocate` and `SetPixelFormat`.
    if (format == QImage::Format_Mono)
        image.setColorTable({0xFF000000, 0xFFFFFFFF});
    if (format == QImage::Format_Indexed8) {
        QList<QRgb> table;
        for (TColor color : fPalette)
            table.append(ToQRgb(color));
        image.setColorTable(table);
    }
    return image;
}

void TBitmap::AssignImage(const QImage& image) {
    // Palettes of a TBitmap have no transparency, and 1-bit bitmaps no colours.
    bool indexed = image.format() == QImage::Format_Indexed8 && !image.hasAlphaChannel();
    bool eight = indexed || image.format() == QImage::Format_Grayscale8;
    bool one = IsBlackAndWhite(image);
    QImage source = eight                     ? image
                    : image.hasAlphaChannel() ? ConvertedImage(image, QImage::Format_ARGB32)
                                              : ConvertedImage(image, QImage::Format_BGR888);
    Allocate(source.width(), source.height(), eight ? pf8bit : image.hasAlphaChannel() ? pf32bit : pf24bit);
    for (int y = 0; y < fHeight; ++y)
        std::memcpy(ScanLine(y), source.constScanLine(y), std::min<int64_t>(fRowLen, source.bytesPerLine()));
    if (eight) {
        std::vector<TColor> palette;
        for (QRgb color : image.colorTable())
            palette.push_back(FromQRgb(color));
        // `colorTable` is empty for a grey image, so the ramp takes its place.
        SetPalette(indexed ? palette : GreyRamp());
    }
    // Such an image was stored with 24 bits above. Going by brightness makes white a set bit, even
    // if the image's own table lists white first.
    if (one)
        SetPixelFormat(pf1bit);
}

}
