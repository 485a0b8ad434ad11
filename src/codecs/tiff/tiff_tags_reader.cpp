/*
 * Opens a TIFF page or a directory below it for reading its tags; files go through the stream
 * variant, and a subdirectory starts from a copy of its parent's reader.
 */
#include "codecs/tiff/tiff_tags_reader.h"

#include "codecs/tiff/tiff.h"

namespace pixolan {

TPXTIFTagsReader TPXTIFTagsReader::CreateFromFile(const QString& fileName, int imageIndex) {
    auto file = std::make_shared<TFileStream>(fileName, fmOpenRead);
    TPXTIFTagsReader reader = CreateFromStream(*file, imageIndex);
    // Moving the pointer doesn't move the stream, so what the reader has stored about it remains
    // valid.
    reader.fFileStream = std::move(file);
    return reader;
}

TPXTIFTagsReader TPXTIFTagsReader::CreateFromStream(TStream& stream, int imageIndex) {
    TPXTIFTagsReader reader;
    OpenTIFFPageIFD(stream, reader.fImageCount, imageIndex, reader.fIFD);
    return reader;
}

TPXTIFTagsReader TPXTIFTagsReader::CreateFromIFD(const TPXTIFTagsReader& tagReader, uint16_t ifdTag) {
    TPXTIFTagsReader reader = tagReader;
    reader.fIFD.Clear();
    reader.fImageCount = 0;
    if (const int64_t offset = tagReader.GetInteger(ifdTag); offset > 0)
        reader.fIFD.ReadIFD(0, offset, reader.fImageCount);
    return reader;
}

}
