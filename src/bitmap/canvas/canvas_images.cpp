// Pictures on a canvas.
#include <QBuffer>
#include <QImageReader>

#include "bitmap/canvas/smooth_painting.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

// Draws pictures from files, streams and bitmaps by first turning them into a QImage, which
// DrawQImage then scales into place. A picture that cannot be read arrives there as a null image
// and makes the result false. The interpolation mode decides whether scaling is smoothed.
constexpr int Megabytes = 1024;

QImage ReadImage(QImageReader& reader) {
    // The limit is in megabytes and static, so it holds for other image readers in the program as
    // well.
    QImageReader::setAllocationLimit(Megabytes);
    // An orientation stored in the picture is ignored; it is drawn as its pixels are stored.
    reader.setAutoTransform(false);
    return reader.read();
}

}

bool TPXCanvas::DrawQImage(const QImage& image, double x, double y, double width, double height) {
    if (image.isNull())
        return false;
    // If either measure is below 1, both come from the picture: 50 by 0 draws a picture of 200 by
    // 100 at its full size.
    QRectF target(x, y, width < 1 || height < 1 ? image.width() : width,
                  width < 1 || height < 1 ? image.height() : height);
    TSmoothPainting painting(*this, target);
    painting.UsePixelCorners();
    if (fInterpolationMode == pxiiNearestNeighbor) {
        painting->drawImage(target, image);
        return true;
    }
    painting->setRenderHint(QPainter::SmoothPixmapTransform);
    // The painter interpolates between only four pixels, which is too few for a picture that shrinks.
    QSize size = target.size().toSize();
    // Shrinking in one direction is enough to scale beforehand, even if the other grows.
    bool shrinks = size.width() < image.width() || size.height() < image.height();
    painting->drawImage(target, shrinks && !size.isEmpty()
                                    ? image.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                                    : image);
    return true;
}

bool TPXCanvas::DrawImage(const QString& fileName, double x, double y, double width, double height) {
    RequireGDIPlus();
    QImageReader reader(fileName);
    return DrawQImage(ReadImage(reader), x, y, width, height);
}

bool TPXCanvas::DrawImage(TStream& stream, double x, double y, double width, double height) {
    RequireGDIPlus();
    // Reads from the present position to the end, so the stream must stand at the picture's start.
    // The buffer uses these bytes without copying them, so they must outlive the reader.
    QByteArray bytes = stream.ReadBytes(stream.Size() - stream.Position());
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    return DrawQImage(ReadImage(reader), x, y, width, height);
}

bool TPXCanvas::DrawImage(const TBitmap& bitmap, double x, double y, double width, double height) {
    RequireGDIPlus();
    QImage image = bitmap.AsImage();
    // The fourth byte of a bitmap need not be alpha.
    if (image.format() == QImage::Format_ARGB32)
        image = QImage(image.constBits(), image.width(), image.height(), image.bytesPerLine(),
                       QImage::Format_RGB32);
    return DrawQImage(image, x, y, width, height);
}

}
