// Vector pictures.
#include "bitmap/canvas/smooth_painting.h"
#include "bitmap/metafile/metafile_players.h"
#include "platform/files/streams.h"
#include "platform/memory.h"

namespace pixolan {

struct TPXMetafile::TRecords {
    // Tries the 32-bit kind first, and the other reader only when that one finds nothing it can
    // play.
    explicit TRecords(const QByteArray& file) : File(file), Header(ReadEmfHeader(file)) {
        if (Header.Kind == TMetafileHeader::Unreadable)
            Header = ReadWmfHeader(file);
    }

    // Kept whole, because each Draw plays the records from these bytes again.
    QByteArray File;
    TMetafileHeader Header;
};

TPXMetafile::TPXMetafile(const QString& fileName) {
    // An EPlatformError from opening or reading doesn't get out: the array stays empty and goes to
    // the header readers like any other.
    QByteArray file;
    try {
        TFileStream stream(fileName, fmOpenRead);
        file = stream.ReadBytes(stream.Size());
    } catch (const EPlatformError&) {
    }
    fRecords = std::make_unique<TRecords>(file);
}

// Takes all bytes from the present position to the end of the stream.
TPXMetafile::TPXMetafile(TStream& stream)
    : fRecords(std::make_unique<TRecords>(stream.ReadBytes(stream.Size() - stream.Position()))) {}

TPXMetafile::~TPXMetafile() = default;

int TPXMetafile::Width() const {
    return RoundCoordinate(fRecords->Header.Size.width());
}

int TPXMetafile::Height() const {
    return RoundCoordinate(fRecords->Header.Size.height());
}

bool TPXMetafile::IsWmf() const {
    return fRecords->Header.Kind == TMetafileHeader::Wmf ||
           fRecords->Header.Kind == TMetafileHeader::PlaceableWmf;
}

bool TPXMetafile::IsEmf() const {
    return fRecords->Header.Kind == TMetafileHeader::Emf;
}

bool TPXMetafile::IsEmfPlus() const {
    // Rests on the order of TKind, where the EMF+ kinds come after Emf.
    return fRecords->Header.Kind > TMetafileHeader::Emf;
}

bool TPXMetafile::IsEmfPlusDual() const {
    return fRecords->Header.Kind == TMetafileHeader::EmfPlusDual;
}

bool TPXCanvas::Draw(const TPXMetafile& metafile, double x, double y, double width, double height,
                     const std::function<bool(int percent)>& progress) {
    const TMetafileHeader& header = metafile.fRecords->Header;
    if (header.Kind == TMetafileHeader::Unreadable)
        return false;
    // If either side is below 1, both are replaced by the picture's own size; the other side isn't
    // kept.
    const QRectF target(x, y, width < 1 || height < 1 ? metafile.Width() : width,
                        width < 1 || height < 1 ? metafile.Height() : height);
    TSmoothPainting painting(*this);
    painting.UsePixelCorners();
    const auto play = [&](QPainter& painter) {
        return (metafile.IsWmf() ? PlayWmf : PlayEmf)(metafile.fRecords->File, header, painter, target,
                                                      progress);
    };
    // Smooth edges cost many times as much on 24-bit rows, so the drawing goes onto a 32-bit copy. The copy
    // has the present pixels, because raster operations need what is below them.
    const auto* const image = dynamic_cast<const QImage*>(painting->device());
    QImage copy;
    // Four bytes a pixel, counted in 64 bits so that a large image can't overflow an int. Without
    // the memory `copy` stays null and the drawing goes straight to the painting.
    if (image && image->format() == QImage::Format_BGR888 &&
        IsMemoryAvailable(int64_t(4) * image->width() * image->height()))
        copy = image->convertToFormat(QImage::Format_ARGB32_Premultiplied);
    if (copy.isNull())
        return play(*painting);
    QPainter aside(&copy);
    aside.setRenderHints(painting->renderHints());
    aside.setCompositionMode(painting->compositionMode());
    aside.setTransform(painting->transform());
    // A painter gives and takes its clip region in its own coordinates, so the transform has to be
    // set before this.
    if (painting->hasClipping())
        aside.setClipRegion(painting->clipRegion());
    const bool isWhole = play(aside);
    aside.end();
    // The transform was already applied on the copy. Left in place, it would move or scale the
    // pixels a second time.
    painting->resetTransform();
    painting->drawImage(0, 0, copy);
    return isWhole;
}

}
