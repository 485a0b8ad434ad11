// What stands in a text beside letters: pictures, files, links to files, and the objects of other programs.
#pragma once

#include <optional>

#include <QImage>
#include <QTextCursor>

#include "layers/rich_text/text_styles.h"
#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

enum class TPXPictureKind : uint8_t { PNG, JPEG, EMF, WMF, DIB };
enum class TPXObjectKind : uint8_t { Picture, Embedded, Linked };

// The bytes are kept as they came and are written back unchanged.
struct TPXTextObject {
    TPXObjectKind Kind = TPXObjectKind::Picture;
    QString Class;
    QByteArray Data;
    TPXPictureKind PictureKind = TPXPictureKind::PNG;
    QByteArray Picture;
    TSize Size; // twips; 0: the picture's own
    bool FixedSize = false;
    QImage Shown; // what a document has made of the picture, so that a copy needn't decode it again
};

inline constexpr int64_t MostPicturePixels = 100'000'000; // in one text

// Null for bytes that are no picture of their kind, or one of more than `mostPixels`. A metafile is drawn at
// twice the object's size.
QImage DecodePicture(const TPXTextObject& object, int64_t mostPixels);
TPXTextObject PictureObject(const QImage& image);
QImage ImageOfBitmap(const TPXBitmap& bitmap);

// `image` is the decoded picture; for a null one a grey field stands.
void InsertObjectAt(QTextCursor& cursor, const TPXTextObject& object, const QImage& image,
                    const TPXCharStyle& style);
std::optional<TPXTextObject> ObjectOf(const QTextCharFormat& format);
// A format with another style that still is the same picture, or the same cell of a table.
QTextCharFormat Restyled(const QTextCharFormat& format, const TPXCharStyle& style);

// A file in an object of the class "Package", which word processors can open, or the name of one in a link.
struct TPXPackedFile {
    QString Name;
    QByteArray Content;
};
inline constexpr char PackageClass[] = "Package";
QByteArray PackFile(const TPXPackedFile& file, TPXObjectKind kind);
std::optional<TPXPackedFile> UnpackFile(const TPXTextObject& object);

}
