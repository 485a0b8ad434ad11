// The library's own annotations: the layers of a view, kept inside a TIFF or JPEG file.
//
// pixolan_annot.cpp: the blob. codecs/tiff/tiff_annotations.cpp: finding it in a TIFF file.
// viewer/layers/annotation_layers.cpp: to and from layers.
#pragma once

#include <QByteArray>
#include <QString>

namespace pixolan {

class TIOParams;
class TPixolanView;
class TPXBitmap;
class TStream;

// Older files have vector objects instead of layers. They are kept as they are, but everything that has to
// understand them raises EPXException.
class TPXPixolanAnnot {
public:
    explicit TPXPixolanAnnot(TIOParams* parent = nullptr) : Parent(parent) {}

    // The parameters that own this object; borrowed.
    TIOParams* Parent;

    bool IsEmpty() const { return fData.isEmpty(); }
    bool HasVectorialObjects() const { return fPXVectObjects; }
    int ObjectsCount() const;
    void Clear() { fData.clear(); }
    void Assign(const TPXPixolanAnnot& source);

    // The form in image files: a signature, then the content. Without content, the buffer is empty; without a
    // signature, nothing is loaded.
    static bool BufferContainsPixolanAnnot(const QByteArray& buffer);
    static bool TIFFContainsPixolanAnnot(TStream& stream, int imageIndex);
    static bool TIFFContainsPixolanAnnot(const QString& fileName, int imageIndex);
    void LoadFromBuffer(const QByteArray& buffer);
    QByteArray SaveToBuffer() const;
    // The form in stored parameters: a length, then the content.
    void SaveToStream(TStream& stream) const;
    void LoadFromStream(TStream& stream);

    // Without `target`, these use the view of the IO component that the parent belongs to; when there is
    // none, they raise EPXException.
    void CopyToTPixolanView(TPixolanView* target = nullptr) const;
    // Copies all layers except pictures. Raises EPXException when they take 64 KB or more.
    void CopyFromTPixolanView(TPixolanView* target = nullptr);
    void DrawToBitmap(TPXBitmap& target) const;
    [[noreturn]] void CopyToTPixolanVect() const;
    [[noreturn]] void CopyFromTPixolanVect();

private:
    QByteArray fData;
    bool fPXVectObjects = true;
};

}
