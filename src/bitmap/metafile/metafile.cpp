// Vector pictures.
#include "bitmap/canvas/smooth_painting.h"
#include "bitmap/metafile/metafile_players.h"
#include "platform/files/streams.h"

namespace pixolan {

struct TPXMetafile::TRecords {
    explicit TRecords(const QByteArray& file) : File(file), Header(ReadEmfHeader(file)) {
        if (Header.Kind == TMetafileHeader::Unreadable)
            Header = ReadWmfHeader(file);
    }

    QByteArray File;
    TMetafileHeader Header;
};

TPXMetafile::TPXMetafile(const QString& fileName) {
    QByteArray file;
    try {
        TFileStream stream(fileName, fmOpenRead);
        file = stream.ReadBytes(stream.Size());
    } catch (const EPlatformError&) {
    }
    fRecords = std::make_unique<TRecords>(file);
}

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
    const QRectF target(x, y, width < 1 || height < 1 ? metafile.Width() : width,
                        width < 1 || height < 1 ? metafile.Height() : height);
    // Not drawn aside: raster operations need the pixels below them.
    TSmoothPainting painting(*this);
    painting.UsePixelCorners();
    const auto play = metafile.IsWmf() ? PlayWmf : PlayEmf;
    return play(metafile.fRecords->File, header, *painting, target, progress);
}

}
