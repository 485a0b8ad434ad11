/*
 * Carries pictures and packed files between plain TPXTextObject values and a text document.
 * InsertObjectAt shows an image that is no finer than needed, but stores the object's original
 * bytes in the character's format, from where ObjectOf reads them back; Restyled takes them along
 * into a new style. DecodePicture makes the image from the bytes and charges its pixels, and for
 * metafiles the drawing time, to a budget that several calls can share. PackFile and UnpackFile
 * write and read the record of an embedded or linked file, both with TObjectRecord.
 */
#include "layers/rich_text/text_objects.h"

#include <atomic>

#include <QPixmap>
#include <QTextDocument>
#include <QUrl>
#include <QtEndian>

#include "bitmap/metafile/metafile_record.h"
#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "platform/budget.h"
#include "platform/controls/messages.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

constexpr TSize StandInSize{32 * TwipsPerPixel, 32 * TwipsPerPixel};
constexpr int LargestMetafileSide = 2048;
constexpr int FinestPicture = 4; // pixels of a picture for each pixel of the layout

// Returns the number of pixels according to the header; 0 if there is none.
int64_t ClaimedPixels(TPXPictureKind kind, const QByteArray& bytes) {
    const char* data = bytes.constData();
    // In 64 bits, so that neither the product nor the absolute value overflows. A DIB's height is
    // negative if its rows run from top to bottom.
    const auto area = [](int64_t width, int64_t height) { return std::abs(width) * std::abs(height); };
    if (kind == TPXPictureKind::PNG && bytes.size() >= 24)
        return area(qFromBigEndian<int32_t>(data + 16), qFromBigEndian<int32_t>(data + 20));
    if (kind == TPXPictureKind::DIB && bytes.size() >= 40)
        return area(qFromLittleEndian<int32_t>(data + 4), qFromLittleEndian<int32_t>(data + 8));
    // Walks the segments that follow the file's two starting bytes. The 9 bytes checked are what a
    // start of frame needs: its height is at 5 and its width at 7.
    for (qsizetype at = 2; kind == TPXPictureKind::JPEG && at + 9 <= bytes.size() && data[at] == '\xFF';) {
        const auto marker = uint8_t(data[at + 1]);
        if ((marker & 0xF0) == 0xC0 && marker != 0xC4 && marker != 0xC8 && marker != 0xCC) // start of frame
            return area(qFromBigEndian<uint16_t>(data + at + 5), qFromBigEndian<uint16_t>(data + at + 7));
        // A segment's length counts its own two bytes but not the marker's: from 2, a length of 16
        // leads to 20. A second FF is only filling, so the marker is looked for one byte further
        // on.
        at += marker == 0xFF ? 1 : 2 + qFromBigEndian<uint16_t>(data + at + 2);
    }
    return 0;
}

QImage DrawMetafile(const TPXTextObject& object, TPictureBudget& budget) {
    TMemoryStream stream(object.Picture);
    const TPXMetafile metafile(stream);
    const auto side = [](int twips, int own) {
        // Twice the layout's resolution, within limits: an object that is 200 pixels wide is drawn
        // with 400, one of 1500 with 2048. Without a size, the metafile's own counts.
        return std::clamp(twips > 0 ? 2 * twips / TwipsPerPixel : own, 1, LargestMetafileSide);
    };
    const int width = side(object.Size.Width, metafile.Width()),
              height = side(object.Size.Height, metafile.Height());
    if (int64_t(width) * height > budget.Pixels || budget.DrawingSeconds <= 0)
        return {};
    budget.Pixels -= int64_t(width) * height;
    TPXBitmap drawn(width, height, px32RGB, clWhite); // with alpha 0
    drawn.SetAlphaLocation(iaRGBA);
    const double start = ProcessorSeconds(), end = start + budget.DrawingSeconds;
    // The callback returns false when the processor time is used up. What is left goes back to the
    // budget; at 0 or below, the next metafile isn't drawn at all.
    drawn.PXCanvas().Draw(metafile, 0, 0, width, height, [&](int) { return ProcessorSeconds() < end; });
    budget.DrawingSeconds = end - ProcessorSeconds();
    TPXBitmap bitmap;
    bitmap.CopyFromTBitmap(drawn.VclBitmap());
    // A blank channel would make the whole picture transparent. Without it, the white ground
    // shows.
    if (bitmap.HasAlphaChannel() && bitmap.AlphaChannel()->IsBlank())
        bitmap.RemoveAlphaChannel();
    return ImageOfBitmap(bitmap);
}

// Returns the picture in a format that is painted without conversion, and no finer than print needs. A
// painter that reduces a photograph much further skips most of its pixels.
QImage ReadyToShow(QImage image, QSizeF size) {
    if (image.isNull()) {
        image = QImage(1, 1, QImage::Format_RGB32);
        image.fill(Qt::lightGray);
    }
    image.convertTo(image.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    // Each side is limited on its own, as the painter stretches the image to the object's size
    // anyway. For an object of 100 by 50 pixels, a picture of 4000 by 3000 is reduced to 400 by
    // 200, and one of 300 by 1000 to 300 by 200. Smaller ones aren't enlarged.
    const QSize enough = (size.expandedTo({1, 1}) * FinestPicture).toSize();
    return image.scaled(image.size().boundedTo(enough), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

// The records of an object in RTF: little-endian numbers, and zero-terminated texts after their length.
class TObjectRecord {
public:
    explicit TObjectRecord(QByteArray bytes = {}) : fBytes(std::move(bytes)) {}
    const QByteArray& Bytes() const { return fBytes; }

    TObjectRecord& Number(uint32_t value, int size = 4) {
        for (int i = 0; i < size; ++i)
            fBytes += char(value >> 8 * i);
        return *this;
    }
    TObjectRecord& Raw(const QByteArray& bytes) {
        fBytes += bytes;
        return *this;
    }
    TObjectRecord& Counted(const QByteArray& bytes) { return Number(uint32_t(bytes.size())).Raw(bytes); }

    QByteArray Take(qsizetype count) {
        // Near the end, this is shorter than asked for. As the position moves by what was really
        // taken, it never passes the end.
        const QByteArray taken = fBytes.mid(fPosition, count);
        fPosition += taken.size();
        return taken;
    }
    // Missing bytes count as zeros, so behind the end each number is 0 and each counted text is
    // empty.
    uint32_t TakeNumber() { return qFromLittleEndian<uint32_t>(Take(4).leftJustified(4, 0).constData()); }
    QByteArray TakeCounted() { return Take(TakeNumber()); }
    // Takes the zero along. If none is left, indexOf gives -1, the count isn't above 0, and
    // nothing is taken.
    QByteArray TakeToZero() {
        return Take(std::max<qsizetype>(fBytes.indexOf('\0', fPosition) + 1 - fPosition, 0));
    }

private:
    QByteArray fBytes;
    qsizetype fPosition = 0;
};

constexpr uint32_t ObjectVersion = 0x0501;
constexpr uint32_t LinkedFormat = 1;
constexpr uint32_t EmbeddedFormat = 2;
constexpr uint32_t PackageHoldsFile = 0x30000;

}

QImage ImageOfBitmap(const TPXBitmap& bitmap) {
    std::vector<QImage> images;
    bitmap.AddToImageList(images);
    return images.front();
}

QImage DecodePicture(const TPXTextObject& object) {
    TPictureBudget budget;
    return DecodePicture(object, budget);
}

QImage DecodePicture(const TPXTextObject& object, TPictureBudget& budget) try {
    if (object.PictureKind == TPXPictureKind::EMF || object.PictureKind == TPXPictureKind::WMF)
        return DrawMetafile(object, budget);
    // Read from the header before anything is decoded, so that a small file that claims a huge
    // picture is refused before its pixels take memory. The result is also 0 for kinds that
    // ClaimedPixels doesn't know, so below only PNG and JPEG remain after DIB.
    const int64_t pixels = ClaimedPixels(object.PictureKind, object.Picture);
    if (pixels == 0 || pixels > budget.Pixels)
        return {};
    budget.Pixels -= pixels;
    if (object.PictureKind == TPXPictureKind::DIB)
        return ReadPackedDib(object.Picture);
    TPXBitmap bitmap;
    const TIOFileType type = object.PictureKind == TPXPictureKind::PNG ? ioPNG : ioJPEG;
    return bitmap.Read(object.Picture.constData(), object.Picture.size(), type) ? ImageOfBitmap(bitmap)
                                                                                : QImage();
} catch (const EPlatformError&) {
    return {};
}

TPXTextObject PictureObject(const QImage& image) {
    TPXBitmap bitmap;
    bitmap.Assign(image);
    TMemoryStream stream;
    if (!bitmap.Write(stream, ioPNG))
        throw EPXException(FormatPXError(pxerWrite));
    return {.Picture = stream.Bytes()};
}

void InsertObjectAt(QTextCursor& cursor, const TPXTextObject& object, QImage image,
                    const TPXCharStyle& style) {
    QSizeF size(object.Size.Width, object.Size.Height);
    if (size.isEmpty())
        size = image.isNull() ? QSizeF(StandInSize.Width, StandInSize.Height)
                              : QSizeF(image.size()) * TwipsPerPixel;
    if (size.width() > LongestTwips || size.height() > LongestTwips)
        size.scale(LongestTwips, LongestTwips, Qt::KeepAspectRatio);
    image = ReadyToShow(std::move(image), size / TwipsPerPixel);
    // On the GUI thread, Qt's layout needs a pixmap, and would convert an image again for each line that it
    // breaks.
    const QVariant shown = IsGuiThread() ? QVariant(QPixmap::fromImage(std::move(image))) : QVariant(image);
    // Qt would look for a file of the picture's name if the document had no such resource.
    static std::atomic<uint64_t> count;
    // Documents and threads share the counter, so no two pictures inserted here get the same name.
    const QString name = QStringLiteral("picture:%1").arg(++count);
    cursor.document()->addResource(QTextDocument::ImageResource, QUrl(name), shown);
    QTextImageFormat format;
    format.setName(name);
    format.setWidth(TwipsToLayout(std::max(RoundCoordinate(size.width()), TwipsPerPixel)));
    format.setHeight(TwipsToLayout(std::max(RoundCoordinate(size.height()), TwipsPerPixel)));
    format.setProperty(pxtpPictureKind, int(object.PictureKind));
    format.setProperty(pxtpPictureData, object.Picture);
    format.setProperty(pxtpFixedSize, object.FixedSize);
    format.setProperty(pxtpObjectKind, int(object.Kind));
    format.setProperty(pxtpObjectClass, object.Class);
    format.setProperty(pxtpObjectData, object.Data);
    cursor.insertText(QString(QChar::ObjectReplacementCharacter), Restyled(format, style));
}

std::optional<TPXTextObject> ObjectOf(const QTextCharFormat& format) {
    // An image without the properties that InsertObjectAt sets isn't an object.
    if (!format.isImageFormat() || !format.hasProperty(pxtpPictureKind))
        return std::nullopt;
    const QTextImageFormat image = format.toImageFormat();
    return TPXTextObject{.Kind = TPXObjectKind(format.intProperty(pxtpObjectKind)),
                         .Class = format.stringProperty(pxtpObjectClass),
                         .Data = format.property(pxtpObjectData).toByteArray(),
                         .PictureKind = TPXPictureKind(format.intProperty(pxtpPictureKind)),
                         .Picture = format.property(pxtpPictureData).toByteArray(),
                         .Size = {LayoutToTwips(image.width()), LayoutToTwips(image.height())},
                         .FixedSize = format.boolProperty(pxtpFixedSize)};
}

QTextCharFormat Restyled(const QTextCharFormat& format, const TPXCharStyle& style) {
    QTextCharFormat result = ToFormat(style);
    if (IsTableMark(format)) {
        for (const int property : {QTextFormat::ObjectType, QTextFormat::ObjectIndex,
                                   QTextFormat::BackgroundBrush, QTextFormat::TextVerticalAlignment})
            result.setProperty(property, format.property(property));
        // Relies on Qt numbering these properties in one row: spans, paddings and borders. One
        // that isn't set gives an invalid value, which setProperty takes as a removal.
        for (int property = QTextFormat::TableCellRowSpan; property <= QTextFormat::TableCellRightBorderBrush;
             ++property)
            result.setProperty(property, format.property(property));
    } else if (format.isImageFormat()) {
        for (const int property : {QTextFormat::ObjectType, QTextFormat::ImageName, QTextFormat::ImageWidth,
                                   QTextFormat::ImageHeight})
            result.setProperty(property, format.property(property));
        // A new property of objects needs a number between these two, or it is lost when the style
        // changes.
        for (int property = pxtpPictureKind; property <= pxtpObjectData; ++property)
            result.setProperty(property, format.property(property));
    }
    return result;
}

QByteArray PackFile(const TPXPackedFile& file, TPXObjectKind kind) {
    const QByteArray name = TextToAnsi(file.Name) + '\0', className = QByteArray(PackageClass) + '\0';
    TObjectRecord record;
    record.Number(ObjectVersion);
    if (kind == TPXObjectKind::Linked) {
        // The topic is the file. No item, no network name, a reserved number, and updates on request only.
        record.Number(LinkedFormat).Counted(className).Counted(name).Number(0).Number(0).Number(0).Number(1);
    } else {
        // Label, the path that it came from, the path to unpack it to, the content.
        TObjectRecord package;
        package.Number(2, 2).Raw(name).Raw(name).Number(PackageHoldsFile).Counted(name).Counted(file.Content);
        // The two zeros are the lengths of an empty topic and an empty item, which UnpackFile
        // reads as counted texts.
        record.Number(EmbeddedFormat).Counted(className).Number(0).Number(0).Counted(package.Bytes());
    }
    return record.Number(ObjectVersion).Number(0).Bytes(); // no presentation follows
}

std::optional<TPXPackedFile> UnpackFile(const TPXTextObject& object) {
    TObjectRecord record(object.Data);
    record.TakeNumber();
    const uint32_t format = record.TakeNumber();
    const QString className = AnsiFieldToText(record.TakeCounted()),
                  topic = AnsiFieldToText(record.TakeCounted());
    // A link holds only the file's name, so the content stays empty.
    if (format == LinkedFormat)
        return TPXPackedFile{topic, {}};
    if (format != EmbeddedFormat || className != QLatin1String(PackageClass))
        return std::nullopt;
    record.TakeCounted();
    TObjectRecord package(record.TakeCounted());
    package.Take(2);
    const QString label = AnsiFieldToText(package.TakeToZero());
    package.TakeToZero();
    // Data that is cut off before this number ends here, too, as it reads as 0.
    if (package.TakeNumber() != PackageHoldsFile)
        return std::nullopt;
    package.TakeCounted();
    return TPXPackedFile{label, package.TakeCounted()};
}

}
