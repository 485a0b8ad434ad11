#include "codecs/system/qt_readers.h"

#include <QBuffer>
#include <QImageReader>

#include "codecs/guard.h"

namespace pixolan {

namespace {

class TReader {
public:
    TReader(const QByteArray& file, const QByteArray& format) {
        fBuffer.setData(file);
        fBuffer.open(QIODevice::ReadOnly);
        fReader.setDevice(&fBuffer);
        fReader.setFormat(format);
    }
    QImageReader* operator->() { return &fReader; }

    // Some plug-ins can only read one frame after the other.
    QImage Read(int index) {
        if (index > 0 && !fReader.jumpToImage(index))
            for (int skipped = 0; skipped < index; ++skipped)
                fReader.read();
        const QImage image = fReader.read();
        if (image.isNull())
            throw EImageDataError("Qt", fReader.errorString());
        return image;
    }

private:
    QBuffer fBuffer;
    QImageReader fReader;
};

class TQtDecoder final : public IFrameDecoder {
public:
    TQtDecoder(const QByteArray& file, const QByteArray& format) : fFile(file), fFormat(format) {}

    int FrameCount() override { return std::max(TReader(fFile, fFormat)->imageCount(), 1); }

    // Few plug-ins can describe a frame without reading it. Qt limits the memory for that.
    TFrameFacts Facts(int index) override {
        const QImage image = Decode(index, 1);
        return {.Size = image.size(), .Format = image.format()};
    }

    QImage Decode(int index, int) override {
        if (index != fIndex)
            fImage = TReader(fFile, fFormat).Read(index);
        fIndex = index;
        return fImage;
    }

private:
    const QByteArray fFile, fFormat;
    int fIndex = -1;
    QImage fImage;
};

}

QByteArray QtFormatOf(const QByteArray& head) {
    // Documents may start programs or fetch files. The other formats belong to the library, whose own codecs
    // decide what is a valid file.
    static const QByteArrayList Unwanted = {"svg", "svgz", "pdf",  "eps",  "bmp", "cur", "gif",
                                            "ico", "jpeg", "jpg",  "pbm",  "pgm", "png", "ppm",
                                            "tga", "tif",  "tiff", "wbmp", "webp"};
    const QByteArray format = TReader(head, {})->format().toLower();
    return Unwanted.contains(format) ? QByteArray() : format;
}

std::unique_ptr<IFrameDecoder> OpenWithQt(const QByteArray& file) {
    const QByteArray format = QtFormatOf(file);
    if (format.isEmpty())
        throw EImageDataError("Qt", "no plug-in knows the data");
    return std::make_unique<TQtDecoder>(file, format);
}

}
