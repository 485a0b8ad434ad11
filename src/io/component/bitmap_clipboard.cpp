/*
 * Turns a bitmap into clipboard data in several formats and turns clipboard data back into a
 * bitmap. When copying, CreateClipboardData cuts out the masked or chosen part, stores it as BMP
 * and, on request, as raw data and PNG; CopyBitmapToClipboard then gives the result to the system
 * clipboard. When pasting, the ReadableFormats table is walked in order until a reader yields a
 * picture, with Qt's own image as the last resort. The two directions share byte layouts: what
 * AddFileHeader and the raw format write must match what ReadBMP, ClipboardPixelHeight and ReadRaw
 * expect.
 */
#include "io/component/bitmap_clipboard.h"

#include <QClipboard>
#include <QImage>
#include <QMimeData>
#include <QtEndian>

#include "bitmap/color_profile/color_matching.h"
#include "bitmap/color_profile/icc.h"
#include "bitmap/mask/mask.h"
#include "foundation/definitions/file_types.h"
#include "foundation/storage/bits.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "platform/desktop/gui_application.h"
#include "platform/files/streams.h"
#include "processing/geometry/mixing.h"
#include "processing/painting/painting.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// The program's own format keeps every pixel format, the alpha channel and the tone settings.
constexpr QLatin1String RawFormat("application/x-pixolan-raw");
constexpr QLatin1String PNGFormat("image/png");
// A packed DIB after the 14 bytes of a file header
constexpr QLatin1String BMPFormat("image/bmp");

constexpr qsizetype FileHeaderSize = 14;

// The pixel offset is found backwards, as the total size less the pixel bytes, so a palette of any
// length is covered. Ten rows of 32 bytes after a 40-byte header make a DIB of 360 bytes: the size
// is 374 and the offset 374 - 320 = 54.
QByteArray AddFileHeader(const QByteArray& dib, int width, int height) {
    // The bit count is the 16-bit field at byte 14 of a BITMAPINFOHEADER.
    const int bitCount = qFromLittleEndian<uint16_t>(dib.constData() + 14);
    const int64_t pixelBytes = CalcRowLength(width, bitCount) * height;
    const int64_t size = FileHeaderSize + dib.size();
    QByteArray header("BM");
    // File size, reserved field and pixel offset, 4 bytes each, make up the 14 bytes together with
    // "BM".
    for (int64_t value : {size, int64_t(0), size - pixelBytes}) {
        const uint32_t little = qToLittleEndian(uint32_t(value));
        header.append(reinterpret_cast<const char*>(&little), sizeof(little));
    }
    return header + dib;
}

// Returns the picture for formats without alpha. `opaque` is only used if something is transparent.
const TPXBitmap& LaidOver(TColor background, const TPXBitmap& bitmap, TPXBitmap& opaque) {
    // The result refers either to the argument or to `opaque`, so both must outlive its use. An
    // opaque bitmap isn't copied.
    if (!IsTranslucent(bitmap))
        return bitmap;
    opaque.AssignEx(bitmap, false);
    if (opaque.PixelFormat() == px32RGB)
        opaque.SetPixelFormat(px24RGB); // the alpha becomes a channel
    opaque.RemoveAlphaChannel(true, background);
    return opaque;
}

// Returns the selected pixels on the background colour.
QByteArray CutOutAsDIB(const TPXBitmap& picture, const TPXMask& mask, const TClipboardCopy& copy) {
    TPXBitmap opaque;
    const TPXBitmap& bitmap = LaidOver(copy.Background.ToColor(), picture, opaque);
    // The mask's right and bottom edges are inclusive, hence the + 1: from 10 to 19 there are 10
    // columns.
    auto box = NewBitmap(mask.X2 - mask.X1 + 1, mask.Y2 - mask.Y1 + 1, bitmap.PixelFormat(), 0);
    bitmap.CopyPaletteTo(*box);
    // The fill has to come before the selected pixels are copied, as it covers the whole box.
    FillRegion(*box, WholeBitmap(*box), copy.Background);
    mask.CopyPXBitmap(*box, bitmap, true, false, false);
    return CopyBitmapToDIB(*box, {}, copy.Dpi);
}

// The colour profile follows the raw picture.
bool ReadRaw(const QByteArray& bytes, TPXBitmap& bitmap) {
    TMemoryStream stream(bytes);
    if (!bitmap.LoadRawFromStream(stream))
        return false;
    // The count is the size of the whole buffer, more than can be left after the picture, so it
    // asks for everything up to the end.
    if (const QByteArray profile = stream.ReadBytes(bytes.size()); !profile.isEmpty())
        bitmap.ColorProfile().LoadFromBuffer(profile);
    return true;
}

bool ReadPNG(const QByteArray& bytes, TPXBitmap& bitmap) {
    return bitmap.Read(bytes.constData(), bytes.size(), ioPNG);
}

bool ReadBMP(const QByteArray& bytes, TPXBitmap& bitmap) {
    // Without this check, reading the offset at byte 10 and slicing off the header could run past
    // the end of a short buffer.
    if (bytes.size() <= FileHeaderSize)
        return false;
    // The file header tells where the pixels begin, which the DIB alone leaves to a guess.
    const qsizetype pixelsAt = qFromLittleEndian<uint32_t>(bytes.constData() + 10);
    // The pixels can't begin before byte 54, which is the file header plus the smallest info
    // header accepted here, nor at or after the end. Otherwise an empty array is passed and
    // CopyFromDIB has to locate them itself.
    const bool isPlausible = pixelsAt >= FileHeaderSize + 40 && pixelsAt < bytes.size();
    return bitmap.CopyFromDIB(bytes.sliced(FileHeaderSize),
                              isPlausible ? bytes.sliced(pixelsAt) : QByteArray());
}

bool ReadEMF(const QByteArray& bytes, TPXBitmap& bitmap) {
    TMemoryStream stream(bytes);
    return TPixolanIO(bitmap).ImportMetafile(stream, -1, -1, true, clWhite, false);
}

// Other programs take one of the file formats. Qt's widgets in this program ask for a QImage, which is
// created on demand.
class TPictureData : public QMimeData {
public:
    // QtFormat is never stored with setData, so it has to be announced here and in hasFormat for
    // Qt to ask retrieveData for it.
    QStringList formats() const override { return QMimeData::formats() << QtFormat; }
    bool hasFormat(const QString& name) const override {
        return name == QtFormat || QMimeData::hasFormat(name);
    }

protected:
    QVariant retrieveData(const QString& name, QMetaType type) const override {
        if (name != QtFormat)
            return QMimeData::retrieveData(name, type);
        // The call to data() comes back to retrieveData with a stored format's name and takes the
        // branch above, so it doesn't recurse further. PNG is preferred because it can hold alpha.
        return QImage::fromData(data(QMimeData::hasFormat(PNGFormat) ? PNGFormat : BMPFormat));
    }

private:
    static constexpr QLatin1String QtFormat = QLatin1String("application/x-qt-image");
};

// Pairs a MIME name with its reader. A reader returns false for unusable bytes, and the paste then
// goes on to the next entry.
struct TReadableFormat {
    QLatin1String Name;
    bool (*Read)(const QByteArray& bytes, TPXBitmap& bitmap);
};

// Ordered from the richest format to the poorest
constexpr TReadableFormat ReadableFormats[] = {
    {RawFormat, ReadRaw},
    {PNGFormat, ReadPNG},
    {BMPFormat, ReadBMP},
    {QLatin1String("image/emf"), ReadEMF},
    {QLatin1String("image/x-emf"), ReadEMF},
};

}

std::unique_ptr<QMimeData> CreateClipboardData(const TPXBitmap& bitmap, const TClipboardCopy& copy) {
    if (bitmap.IsEmpty())
        return nullptr;
    const bool isMasked = copy.Mask && !copy.Mask->IsEmpty();
    // A region that is empty after clipping, or that covers the whole bitmap, leaves `part` empty,
    // and the original is used without a copy.
    const TRect region = ClipToBitmap(copy.Region, bitmap);
    TPXBitmap part;
    // A mask takes precedence over the region. AssignRect takes inclusive edges, so a region from
    // 0 to 10 is passed as 0 to 9.
    if (isMasked)
        bitmap.CopyWithMask1(part, *copy.Mask);
    else if (!region.IsEmpty() && region != WholeBitmap(bitmap))
        part.AssignRect(bitmap, {region.Left, region.Top, region.Right - 1, region.Bottom - 1}, false);
    const TPXBitmap& picture = part.IsEmpty() ? bitmap : part;

    TPXBitmap opaque;
    // The mask's coordinates refer to the uncut bitmap, so CutOutAsDIB gets that and not
    // `picture`. What InSRGB returns lives until the end of this statement, by which time the DIB
    // is finished.
    const QByteArray dib = isMasked
                               ? CutOutAsDIB(*InSRGB(bitmap), *copy.Mask, copy)
                               : CopyBitmapToDIB(LaidOver(clWhite, *InSRGB(picture), opaque), {}, copy.Dpi);
    if (dib.isEmpty())
        return nullptr;
    auto data = std::make_unique<TPictureData>();
    // The pixel offset is calculated from this width and height, so they must be those of the
    // picture in the DIB.
    data->setData(BMPFormat, AddFileHeader(dib, picture.Width(), picture.Height()));
    TIOParams params;
    params.UpdateDpi(copy.Dpi.X, copy.Dpi.Y);
    // Wide-gamut colours aren't sRGB, so they need their profile.
    if (const TPXICC* profile = bitmap.ColorProfileOpt(); profile && !profile->IsApplied())
        params.InputICCProfile().Assign(*profile);
    // ReadRaw takes whatever follows the picture as the profile, so nothing else may be appended
    // here.
    if (copy.Formats.Has(pxfPixolan))
        data->setData(RawFormat, picture.SaveRawToBuffer() + params.InputICCProfile().Raw());
    // Saving isn't const because it may store the file's name, which a stream doesn't have.
    if (TMemoryStream png;
        copy.Formats.Has(pxfPNG) && const_cast<TPXBitmap&>(picture).Write(png, ioPNG, &params))
        data->setData(PNGFormat, png.Bytes());
    // A PNG that couldn't be written is simply left out, since the BMP is already stored.
    return data;
}

bool CopyBitmapToClipboard(const TPXBitmap& bitmap, const TClipboardCopy& copy) {
    std::unique_ptr<QMimeData> data = CreateClipboardData(bitmap, copy);
    if (!data)
        return false;
    // The clipboard takes ownership of the data, hence release().
    SystemClipboard()->setMimeData(data.release());
    return true;
}

bool ClipboardHasBitmap() {
    const QMimeData* data = SystemClipboard()->mimeData();
    auto isOffered = [data](const TReadableFormat& format) { return data->hasFormat(format.Name); };
    // The null test comes first because the lambda dereferences `data`. Only names are compared,
    // so no picture is fetched or decoded.
    return data && (std::any_of(std::begin(ReadableFormats), std::end(ReadableFormats), isOffered) ||
                    data->hasImage());
}

// Each attempt gets a new bitmap, so the remains of a failed read can't end up in the next one. An
// empty picture counts as a failure too.
std::unique_ptr<TPXBitmap> PasteBitmapFromClipboard() {
    const QMimeData* data = SystemClipboard()->mimeData();
    if (!data)
        return nullptr;
    // The formats are tried one by one, as each has to be fetched from the program that offers it.
    for (const TReadableFormat& format : ReadableFormats)
        if (auto bitmap = std::make_unique<TPXBitmap>(); data->hasFormat(format.Name) &&
                                                         format.Read(data->data(format.Name), *bitmap) &&
                                                         !bitmap->IsEmpty())
            return bitmap;
    // Reached when no listed format was readable. The QImage is null if Qt has no image to offer
    // either.
    const QImage image = data->imageData().value<QImage>();
    if (image.isNull())
        return nullptr;
    auto bitmap = std::make_unique<TPXBitmap>();
    bitmap->Assign(image);
    return bitmap;
}

double ClipboardPixelHeight() {
    constexpr qsizetype PixelsPerMetre = FileHeaderSize + 24;
    const QMimeData* data = SystemClipboard()->mimeData();
    // Requiring the raw format restricts this to copies made by this program, whose BMP starts
    // with the header from AddFileHeader.
    const QByteArray bmp = data && data->hasFormat(RawFormat) ? data->data(BMPFormat) : QByteArray();
    // The two resolutions are 4-byte fields at bytes 38 and 42, so at least 46 bytes are needed.
    if (bmp.size() < PixelsPerMetre + 8)
        return 1;
    TIOParams params; // only used for the ratio of the two resolutions
    params.UpdateDpi(qFromLittleEndian<int32_t>(bmp.constData() + PixelsPerMetre),
                     qFromLittleEndian<int32_t>(bmp.constData() + PixelsPerMetre + 4));
    return params.PixelHeightOnScreen();
}

// ---- Methods of the bitmap ----

bool TPXBitmap::CopyToClipboard(bool includePixolanFormat, bool includePNGFormat, int dpiX, int dpiY) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    TClipboardCopy copy;
    // Each direction falls back to its default separately when the given value is zero or
    // negative. Region and mask stay unset, so the whole bitmap is copied.
    copy.Dpi = {dpiX > 0 ? dpiX : settings.DefaultDpiX(), dpiY > 0 ? dpiY : settings.DefaultDpiY()};
    if (includePixolanFormat)
        copy.Formats.Include(pxfPixolan);
    if (includePNGFormat)
        copy.Formats.Include(pxfPNG);
    return CopyBitmapToClipboard(*this, copy);
}

bool TPXBitmap::PasteFromClipboard() {
    // The picture is read into a separate bitmap, so a failed paste leaves this one untouched.
    const std::unique_ptr<TPXBitmap> pasted = PasteBitmapFromClipboard();
    if (!pasted)
        return false;
    AssignEx(*pasted, false);
    Changed();
    return true;
}

}
