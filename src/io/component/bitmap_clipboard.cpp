// How a bitmap travels over the clipboard.
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/file_types.h"
#include "foundation/pxsettings.h"
#include "platform/files/streams.h"
#include "platform/graphics/bitmap.h"
#include "processing/convert/dib.h"

namespace pixolan {

namespace {

// Our own form keeps every pixel format, the alpha channel and the tone settings.
const QString RawFormat = QStringLiteral("application/x-pixolan-raw");
const QString PNGFormat = QStringLiteral("image/png");
// A packed DIB with the 14 bytes that a file has in front of it.
const QString BMPFormat = QStringLiteral("image/bmp");

constexpr qsizetype FileHeaderSize = 14;

QByteArray AddFileHeader(const QByteArray& dib, int width, int height) {
    const int64_t bitCount = qFromLittleEndian<uint16_t>(dib.constData() + 14);
    const int64_t pixelBytes = (bitCount * width + 31) / 32 * 4 * height;
    const int64_t size = FileHeaderSize + dib.size();
    QByteArray header("BM");
    for (int64_t value : {size, int64_t(0), size - pixelBytes}) {
        const uint32_t little = qToLittleEndian(uint32_t(value));
        header.append(reinterpret_cast<const char*>(&little), sizeof(little));
    }
    return header + dib;
}

}

bool TPXBitmap::CopyToClipboard(bool includePixolanFormat, bool includePNGFormat, int dpiX, int dpiY) {
    if (Width() < 2 || Height() < 2)
        return false;
    const TPXGlobalSettings& settings = PXGlobalSettings();
    const TDpi dpi{dpiX > 0 ? dpiX : settings.DefaultDpiX(), dpiY > 0 ? dpiY : settings.DefaultDpiY()};
    const QByteArray dib = CopyBitmapToDIB(*this, {}, dpi);
    if (dib.isEmpty())
        return false;
    auto data = std::make_unique<QMimeData>();
    data->setData(BMPFormat, AddFileHeader(dib, Width(), Height()));
    if (includePixolanFormat)
        data->setData(RawFormat, SaveRawToBuffer());
    if (includePNGFormat) {
        TMemoryStream png;
        if (Write(png, ioPNG)) {
            png.SetPosition(0);
            data->setData(PNGFormat, png.ReadBytes(png.Size()));
        }
    }
    QGuiApplication::clipboard()->setMimeData(data.release());
    return true;
}

bool TPXBitmap::PasteFromClipboard() {
    const QMimeData* data = QGuiApplication::clipboard()->mimeData();
    if (!data)
        return false;
    const QByteArray raw = data->data(RawFormat), png = data->data(PNGFormat), bmp = data->data(BMPFormat);
    // The richest form that can be read.
    bool pasted = !raw.isEmpty() && LoadRawFromBuffer(raw);
    if (!pasted && !png.isEmpty())
        pasted = Read(png.constData(), png.size(), ioPNG);
    if (!pasted && bmp.size() > FileHeaderSize)
        pasted = CopyFromDIB(bmp.sliced(FileHeaderSize));
    if (const QImage image = pasted ? QImage() : data->imageData().value<QImage>(); !image.isNull()) {
        TBitmap bitmap;
        bitmap.AssignImage(image);
        CopyFromTBitmap(bitmap);
        pasted = true;
    }
    if (pasted)
        Changed();
    return pasted;
}

}
