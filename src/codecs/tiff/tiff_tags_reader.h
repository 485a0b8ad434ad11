// The tags of one page of a TIFF file, or of a directory that belongs to it, without the pixels.
#pragma once

#include <memory>

#include "params/tiff/tag_getters.h"

namespace pixolan {

// If there is no such file structure, page or directory, all tags are absent.
class TPXTIFTagsReader : public TPXTagGetters {
public:
    // The file stays open as long as the reader, or one made from it, lives. Raises EFileError.
    static TPXTIFTagsReader CreateFromFile(const QString& fileName, int imageIndex);
    // The header is at the stream's position; offsets count from the stream's beginning. The stream must
    // outlive the reader.
    static TPXTIFTagsReader CreateFromStream(TStream& stream, int imageIndex);
    // Returns the directory that a tag points to: 34665 EXIF, 34853 GPS, 40965 interoperability.
    static TPXTIFTagsReader CreateFromIFD(const TPXTIFTagsReader& tagReader, uint16_t ifdTag);

    int ImageCount() const { return fImageCount; }

private:
    std::shared_ptr<TStream> fFileStream;
    int fImageCount = 0;
};

}
