// The objects in a text: pictures, files, links to files, and the objects of other programs.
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

// The bytes are stored as they were read, and written back unchanged.
struct TPXTextObject {
    TPXObjectKind Kind = TPXObjectKind::Picture;
    QString Class;
    QByteArray Data;
    TPXPictureKind PictureKind = TPXPictureKind::PNG;
    QByteArray Picture;
    TSize Size; // twips; 0: the picture's own
    bool FixedSize = false;
    QImage Shown; // the decoded picture, so that a copy needn't decode it again
};

// The limits for all pictures of one text together.
struct TPictureBudget {
    int64_t Pixels = 100'000'000;
    double DrawingSeconds = 1; // of this thread's processor time, for metafiles
};

// Returns a null image if the bytes aren't a picture of the stated kind, or need more than the budget allows.
// A metafile is drawn at twice the object's size, and as far as the time allows.
QImage DecodePicture(const TPXTextObject& object, TPictureBudget& budget);
QImage DecodePicture(const TPXTextObject& object);
TPXTextObject PictureObject(const QImage& image);
QImage ImageOfBitmap(const TPXBitmap& bitmap);

// `image` is the decoded picture. A null image is shown as a grey field.
void InsertObjectAt(QTextCursor& cursor, const TPXTextObject& object, QImage image,
                    const TPXCharStyle& style);
std::optional<TPXTextObject> ObjectOf(const QTextCharFormat& format);
// Returns the format with another style. It remains the format of the same picture or table cell.
QTextCharFormat Restyled(const QTextCharFormat& format, const TPXCharStyle& style);

// A file in an object of the class "Package", which word processors can open, or the name of a linked file.
struct TPXPackedFile {
    QString Name;
    QByteArray Content;
};
inline constexpr char PackageClass[] = "Package";
QByteArray PackFile(const TPXPackedFile& file, TPXObjectKind kind);
std::optional<TPXPackedFile> UnpackFile(const TPXTextObject& object);

}
