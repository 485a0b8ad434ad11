#include "actions/commands/write_back.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include <QFile>
#include <QtEndian>

#include "codecs/jpeg/jpeg_scans.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// The names of the chunks of a PNG or WebP file, as far as the first that holds pixels. None for other files.
QByteArrayList ChunksUpToPixels(const QString& fileName) {
    QFile file(fileName);
    const QByteArray head = file.open(QFile::ReadOnly) ? file.read(12) : QByteArray();
    const bool isPNG = head.startsWith("\x89PNG");
    if (!isPNG && !(head.startsWith("RIFF") && head.endsWith("WEBP")))
        return {};
    const QByteArrayList pixels{"IDAT", "VP8 ", "VP8L", "ANMF"};
    QByteArrayList names;
    for (qint64 place = isPNG ? 8 : 12; names.size() < 10000 && file.seek(place);) {
        const QByteArray header = file.read(8);
        if (header.size() < 8)
            break;
        names += header.mid(isPNG ? 4 : 0, 4);
        if (pixels.contains(names.last()))
            break;
        // A PNG chunk ends in a check sum, one of WebP at an even place.
        place += isPNG ? 12 + qint64(qFromBigEndian<quint32>(header.data()))
                       : 8 + (qint64(qFromLittleEndian<quint32>(header.data() + 4)) + 1) / 2 * 2;
    }
    return names;
}

// The quality at which the standard table for brightness is as fine as the file's. 0 when it has none.
int JpegQualityOf(const QString& fileName) try {
    constexpr double standardSum = 3688;
    QFile file(fileName);
    if (!file.open(QFile::ReadOnly) || file.peek(2) != "\xFF\xD8")
        return 0;
    const QByteArray bytes = file.readAll();
    const TJpegScans scans(bytes);
    const std::array<uint16_t, 64>& table = scans.Quantization(0);
    const double percent = 100 * std::accumulate(table.begin(), table.end(), 0) / standardSum;
    if (percent == 0)
        return 0;
    return int(std::lround(percent <= 100 ? 100 - percent / 2 : 5000 / percent));
} catch (const std::exception&) {
    return 0;
}

}

bool IsUncountedAnimation(const QString& fileName) {
    const QByteArrayList chunks = ChunksUpToPixels(fileName);
    return chunks.contains("acTL") || chunks.contains("ANMF");
}

void KeepQualityOfFile(const QString& fileName, TIOParams& params) {
    params.JPEG_Quality = std::max(params.JPEG_Quality, JpegQualityOf(fileName));
    params.Lossless = params.Lossless || ChunksUpToPixels(fileName).contains("VP8L");
    params.J2000_Rate = 1;
}

}
