/*
 * Keeps annotations as one block of bytes, with a flag that tells vector objects from layers. In
 * image files a signature in front shows the kind; the stream form has none, so LoadFromStream
 * looks into the content. Vector content is loaded and saved without being interpreted, and
 * counting its objects raises EPXException.
 */
#include "bitmap/metadata/pixolan_annot.h"

#include <QtEndian>

#include "foundation/definitions/errors.h"
#include "foundation/storage/stored_text.h"

namespace pixolan {

static constexpr QByteArrayView VectorSignature = "PIXOLANANNOT", LayersSignature = "QZNVIEWANNOT";

// Returns the number of layers, 0 when the content is no layers stream. Such a stream begins with its magic
// text, a version, a compression and the count.
static int CountLayers(const QByteArray& content) {
    constexpr qsizetype CountAt = 21;
    if (!content.startsWith("PIXOLANLAYERS") || content.size() < CountAt + 4)
        return 0;
    // The count takes bytes 21 to 24, so shorter content has been turned away above. A negative
    // count becomes 0.
    return std::max(qFromLittleEndian<int32_t>(content.constData() + CountAt), 0);
}

int TPXPixolanAnnot::ObjectsCount() const {
    if (fPXVectObjects)
        CopyToTPixolanVect();
    return CountLayers(fData);
}

void TPXPixolanAnnot::Assign(const TPXPixolanAnnot& source) {
    fData = source.fData;
    fPXVectObjects = source.fPXVectObjects;
}

bool TPXPixolanAnnot::BufferContainsPixolanAnnot(const QByteArray& buffer) {
    return buffer.startsWith(VectorSignature) || buffer.startsWith(LayersSignature);
}

void TPXPixolanAnnot::LoadFromBuffer(const QByteArray& buffer) {
    Clear();
    if (!BufferContainsPixolanAnnot(buffer))
        return;
    fPXVectObjects = buffer.startsWith(VectorSignature);
    // Both signatures have 12 characters, so the length of one serves for either.
    fData = buffer.mid(VectorSignature.size());
}

QByteArray TPXPixolanAnnot::SaveToBuffer() const {
    return IsEmpty() ? QByteArray()
                     : (fPXVectObjects ? VectorSignature : LayersSignature).toByteArray() + fData;
}

void TPXPixolanAnnot::SaveToStream(TStream& stream) const {
    StreamWriteAnsiString(stream, fData);
}

void TPXPixolanAnnot::LoadFromStream(TStream& stream) {
    Clear();
    fData = StreamReadAnsiString(stream);
    // A layer count above 0 means layers; any other content is taken for vector objects.
    fPXVectObjects = CountLayers(fData) == 0;
}

void TPXPixolanAnnot::CopyToTPixolanVect() const {
    throw EPXException(FormatPXError(pxerVectUnavailable));
}

void TPXPixolanAnnot::CopyFromTPixolanVect() {
    CopyToTPixolanVect();
}

}
