// Pictures, and files as objects.
#include <QDesktopServices>
#include <QFileIconProvider>
#include <QMimeData>
#include <QPainter>

#include "foundation/pxwords.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/object_dialogs.h"
#include "layers/rich_edit/text_ranges.h"
#include "platform/desktop/dialogs.h"
#include "platform/desktop/message_box.h"
#include "platform/files/files.h"

namespace pixolan {

namespace {

// Inserts pictures and files into the text as objects, and saves, resizes or opens the one that is
// selected. The ways of inserting all end in InsertTextObject, which replaces the selection and
// leaves the new object selected, so that SelectedObject finds it. Files pass through
// InsertObjectFromInfo, which packs their content, or only their path for a link, and gives the
// object a preview or an icon to show. The methods that lead to InsertTextObject test
// fAllowObjects first, as it doesn't do so itself; saving and opening work without it.
constexpr int IconSide = 32;
constexpr int LargestPreview = 320;
// This is 268,435,456 bytes, which still fits an int before it is widened. Links are exempt, as
// they store only a path.
constexpr int64_t LargestEmbeddedFile = 256 << 20;

// The file's icon above its name.
QImage IconOf(const QFileInfo& file) {
    const QFont font = ToQFont(TFont());
    const QFontMetrics metrics(font);
    // The middle of a long name is left out, so that its start and its extension stay readable.
    // The name takes at most 5 * 32 = 160 pixels.
    const QString name = metrics.elidedText(file.fileName(), Qt::ElideMiddle, 5 * IconSide);
    QImage image(std::max(metrics.horizontalAdvance(name), IconSide) + 4, IconSide + metrics.height() + 2,
                 QImage::Format_ARGB32_Premultiplied);
    image.fill(0);
    QPainter painter(&image);
    QFileIconProvider().icon(file).paint(&painter, (image.width() - IconSide) / 2, 0, IconSide, IconSide);
    painter.setFont(font);
    painter.drawText(image.rect(), Qt::AlignHCenter | Qt::AlignBottom, name);
    return image;
}

// A null image means that there is no picture to show. InsertObjectFromInfo then draws the icon
// instead.
QImage PreviewOf(const QString& fileName) {
    TPXBitmap picture, preview;
    if (!picture.Read(fileName))
        return {};
    picture.AssignTo(preview, LargestPreview, LargestPreview, rfLanczos3);
    return ImageOfBitmap(preview);
}

}

void TPXRichEdit::InsertTextObject(const TPXTextObject& object) {
    const int start = SelStart();
    Quietly([&] {
        Replace(unUnknown, [&](QTextCursor& cursor) {
            InsertObjectAt(cursor, object, DecodePicture(object), TypingStyle(cursor));
        });
        // The caret now stands behind the object, so an object inserted at 10 is selected as 10 to
        // 11. If the length limit has removed it again, both ends are equal and nothing is
        // selected.
        SetSelection(start, SelStart(), true);
    });
}

std::optional<TPXTextObject> TPXRichEdit::SelectedObject() const {
    // An object takes one character in the document. A selection that holds anything besides it
    // counts as no object.
    if (SelLength() != 1 || Document().characterAt(SelStart()) != QChar::ObjectReplacementCharacter)
        return std::nullopt;
    return ObjectOf(FormatAt(Document(), SelStart()));
}

// Pictures

void TPXRichEdit::InsertImage(const QImage& graphic, bool sizeable) {
    if (!fAllowObjects || graphic.isNull())
        return;
    TPXTextObject picture = PictureObject(graphic);
    picture.FixedSize = !sizeable;
    InsertTextObject(picture);
}

void TPXRichEdit::InsertImage(const TPXBitmap& bitmap, bool sizeable) {
    if (fAllowObjects && !bitmap.IsEmpty())
        InsertImage(ImageOfBitmap(bitmap), sizeable);
}

void TPXRichEdit::InsertImage(const QString& fileName, bool sizeable) {
    TPXBitmap bitmap;
    try {
        bitmap.Read(fileName);
    } catch (const EFileError&) {
        return; // as for a file that isn't a picture
    }
    InsertImage(bitmap, sizeable);
}

// `dest` keeps its content if no object is selected or its picture can't be decoded. For a file,
// the picture is its preview or icon, not the file.
bool TPXRichEdit::SaveSelectedImage(TPXBitmap& dest) const {
    const std::optional<TPXTextObject> object = SelectedObject();
    const QImage image = object ? DecodePicture(*object) : QImage();
    if (!image.isNull())
        dest.Assign(image);
    return !image.isNull();
}

bool TPXRichEdit::SaveSelectedImage(const QString& fileName) const {
    TPXBitmap bitmap;
    return SaveSelectedImage(bitmap) && bitmap.Write(fileName);
}

// Files

void TPXRichEdit::InsertObject(const QString& oleClassName, bool iconic) {
    InsertObjectFromInfo({.CreateType = ctNewObject, .ShowAsIcon = iconic, .ClassName = oleClassName});
}

void TPXRichEdit::InsertObjectFromFile(const QString& fileName, bool iconic) {
    InsertObjectFromInfo({.CreateType = ctFromFile, .ShowAsIcon = iconic, .FileName = fileName});
}

void TPXRichEdit::InsertLinkToFile(const QString& fileName, bool iconic) {
    InsertObjectFromInfo({.CreateType = ctLinkToFile, .ShowAsIcon = iconic, .FileName = fileName});
}

void TPXRichEdit::InsertObjectFromInfo(const TCreateInfo& info) {
    if (!fAllowObjects)
        return;
    if (info.CreateType == ctNewObject)
        throw EOleError("No program serves objects of the class " + info.ClassName);
    const bool fromData = info.CreateType == ctFromData || info.CreateType == ctLinkFromData;
    // Data without a URL, with a URL that isn't local, or without a data object gives an empty
    // path, which the next test refuses. Of several files only the first is used.
    const QFileInfo file(!fromData         ? info.FileName
                         : info.DataObject ? info.DataObject->urls().value(0).toLocalFile()
                                           : QString());
    const bool links = info.CreateType == ctLinkToFile || info.CreateType == ctLinkFromData;
    // A directory isn't a file and ends here too. The size matters only if the content is going to
    // be read into memory.
    if (!file.isFile() || !file.isReadable() || (!links && file.size() > LargestEmbeddedFile))
        throw EOleError("Cannot make an object of the file " + file.filePath());
    // A link needs the absolute path to be found again later. An embedded file gets only its name,
    // so the document doesn't tell in which directory it was.
    TPXPackedFile packed{links ? file.absoluteFilePath() : file.fileName(), {}};
    if (!links)
        packed.Content = TFileStream(file.filePath(), fmOpenRead).ReadBytes(file.size());
    // Without ShowAsIcon each file is tried as a picture first; the icon serves for those that
    // turn out not to be one.
    const QImage preview = info.ShowAsIcon ? QImage() : PreviewOf(file.filePath());
    TPXTextObject object = PictureObject(preview.isNull() ? IconOf(file) : preview);
    // PackFile is given the kind, so it has to be set before the data is packed.
    object.Kind = links ? TPXObjectKind::Linked : TPXObjectKind::Embedded;
    object.Class = QLatin1String(PackageClass);
    object.Data = PackFile(packed, object.Kind);
    InsertTextObject(object);
}

bool TPXRichEdit::InsertObjectDialog() {
    const std::optional<TCreateInfo> info = fAllowObjects ? ChooseObjectFile(this) : std::nullopt;
    if (info)
        InsertObjectFromInfo(*info);
    return info.has_value();
}

bool TPXRichEdit::ObjectPropertiesDialog() {
    std::optional<TPXTextObject> object = fAllowObjects ? SelectedObject() : std::nullopt;
    const std::optional<TSize> size = object ? ShowObjectProperties(this, *object) : std::nullopt;
    // The exchange stores the new size and yields the old one, so an unchanged size makes no edit.
    // The object is still selected, which lets InsertTextObject replace it with the resized copy.
    // The result only says that the dialog was confirmed, even if the text is protected and
    // nothing changes.
    if (size && std::exchange(object->Size, *size) != *size && UserMayChange(Selection()))
        InsertTextObject(*object);
    return size.has_value();
}

// The name and the picture come from the document and may be misleading. So the user confirms what is opened,
// or where it is saved.
void TPXRichEdit::ActivateSelectedObject() {
    const std::optional<TPXTextObject> object = SelectedObject();
    const std::optional<TPXPackedFile> file = object ? UnpackFile(*object) : std::nullopt;
    if (!file)
        return;
    if (object->Kind == TPXObjectKind::Linked) {
        if (ShowMessageBox(this, QMessageBox::Question, LookupMsgWord(PXMsg_OpenFile), file->Name,
                           QMessageBox::Open | QMessageBox::Cancel) == QMessageBox::Open)
            QDesktopServices::openUrl(QUrl::fromLocalFile(file->Name));
        return;
    }
    // The suggested name loses all directories, whichever separator they use: section() cuts
    // behind the last backslash and fileName() behind the last slash, so "a\b/c.txt" becomes
    // "b/c.txt" and then "c.txt".
    const QString name = ExecuteSaveDialog({.Title = LookupMsgWord(PXMsg_SaveAs),
                                            .Filter = "All Files|*.*",
                                            .FileName = QFileInfo(file->Name.section(u'\\', -1)).fileName()});
    if (name.isEmpty())
        return;
    TFileReplacement target(name);
    // Commit comes only after the whole content is written. An exception from WriteBytes skips it.
    target.Stream().WriteBytes(file->Content);
    target.Commit();
}

}
