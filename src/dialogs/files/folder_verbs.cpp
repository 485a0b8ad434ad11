// How folder views and ShellExecuteFile open and print files and folders, and show their properties.
#include "dialogs/files/folder_verbs.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLocale>
#include <QPushButton>

#include "dialogs/forms/dialog_form.h"
#include "foundation/desktop/file_names.h"
#include "foundation/desktop/own_verbs.h"
#include "foundation/text/numbers.h"
#include "io/pxmio.h"
#include "multiview/loading/entry_reader.h"
#include "multiview/pxxFolderMView.h"
#include "platform/files/native_names.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

void ShowProperties(QWidget* over, const QString& fileName) {
    // Without the final slash, "/home/pictures/" is shown as "pictures" in "/home". The root "/"
    // must stay as it is.
    const QString path = fileName.size() > 1 && fileName.endsWith('/') ? fileName.chopped(1) : fileName;
    const std::optional<TPXFileFacts> file = GetFileSizeAndDates(path);
    // Thrown before the form is created, so no empty window appears.
    if (!file)
        throw EFileError("Cannot open", path, ENOENT);

    TPXDialogForm form(over);
    form.setWindowTitle(GetShellDisplayName(path) + " - " + LookupMsgWord(PXMsg_Properties));
    auto* rows = new QFormLayout(&form);
    rows->setSizeConstraint(QLayout::SetFixedSize);
    // Plain text keeps a file name that contains tags from being shown as formatted text. The
    // values can be selected to copy them.
    auto add = [&](TMsgLanguageWords caption, const QString& value) {
        auto* label = new QLabel(value);
        label->setTextFormat(Qt::PlainText);
        label->setTextInteractionFlags(Qt::TextSelectableByMouse);
        rows->addRow(LookupMsgWord(caption) + ':', label);
    };
    add(PXMsg_Name, GetShellDisplayName(path));
    add(PXMsg_Folder, ExtractFilePath(path));
    if (file->IsFolder) {
        add(PXMsg_Type, LookupMsgWord(PXMsg_Folder));
        const qsizetype count = ListFolder(path).size();
        add(PXMsg_Size, FormatText(count == 1 ? "%d item" : "%d items", count));
    } else {
        add(PXMsg_Type, GetShellFileTypeName(path, true));
        add(PXMsg_Size, FormatByteSize(file->Size));
        // Only a file whose header can be read as a picture gets the further rows. Any other file
        // simply ends with its type and size.
        if (const TEntryRead header = TEntryReader::ReadHeader(path); header.Params) {
            const TIOParams& photo = *header.Params;
            add(PXMsg_Dimensions, photo.ImageInfoStr());
            // 0 means that the picture has no readable date.
            if (const double taken = ExifStrToDateTime(AnsiToText(photo.EXIF_DateTimeOriginal)); taken != 0)
                add(PXMsg_DateTaken, QLocale().toString(DaysToDateTime(taken), QLocale::ShortFormat));
            const double latitude = photo.EXIF_GPSLatitude(), longitude = photo.EXIF_GPSLongitude();
            // Both values are 0 if no place is stored, while a place on the equator or the prime
            // meridian has just one zero and is still shown. The decimal point doesn't depend on
            // the user's language, as a comma already separates the two: "48.85840, 2.29450".
            if (latitude != 0 || longitude != 0) // written as online maps understand it
                add(PXMsg_PlaceOfPhotograph, FormatTextDot("%.5f, %.5f", latitude, longitude));
        }
    }
    add(PXMsg_DateCreated, QLocale().toString(file->Created, QLocale::ShortFormat));
    add(PXMsg_DateModified, QLocale().toString(file->Modified, QLocale::ShortFormat));

    auto* buttons = new QDialogButtonBox;
    buttons->addButton(LookupMsgWord(PXMsg_Close), QDialogButtonBox::RejectRole)->setDefault(true);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &form, &QDialog::reject);
    rows->addRow(buttons);
    form.exec();
}

// The print settings are kept for the next time, unless the view has been destroyed meanwhile.
bool PrintEntry(TPixolanFolderMView& view, int idx) {
    // The print dialog handles events, so the view may be gone when it returns. For the same
    // reason the picture and its parameters are copied into an object of this function before the
    // dialog opens.
    const QPointer<QWidget> alive(&view);
    TPixolanIO io;
    view.CopyToPXBitmap(idx, *io.PXBitmap(), true);
    io.AssignParams(*view.MIO().Params(idx));
    io.PrintPreviewParams() = view.MIO().PrintPreviewParams();
    const bool isPrinted = io.DoPrintPreviewDialog(pxdtDialog, ExtractFileName(view.ImageFileName(idx)));
    if (alive)
        view.MIO().PrintPreviewParams() = io.PrintPreviewParams();
    return isPrinted;
}

// Prints all pages, each of which is loaded only when it is printed.
void PrintFile(const QString& fileName) {
    TPixolanMView pages;
    // A file may open although its first page can't be read. Its width is then not positive, and
    // the error comes before a print dialog is shown.
    if (!pages.LoadFromFileOnDemand(fileName) || pages.ImageWidth(0) <= 0)
        throw EPXException(QStringLiteral("Shell execute error: \"%1\"").arg(fileName));
    pages.MIO().DoPrintPreviewDialog(ExtractFileName(fileName));
}

// Shows an error of the command to the user.
bool Attempt(QWidget& view, const std::function<bool()>& command) {
    // The command may open a dialog during which the view is destroyed. The pointer is then null,
    // and the message appears without a parent.
    const QPointer<QWidget> alive(&view);
    try {
        return command();
    } catch (const EPlatformError& error) {
        ShowErrorMessage(alive, error.Text());
        return false;
    }
}

// Returns true if the command ran without a platform error, whatever the user did in its dialog.
// An empty path gives false without a message. Other kinds of exceptions reach the caller.
bool Execute(QWidget& view, const QString& path, TShellExecuteVerb verb) {
    return !path.isEmpty() && Attempt(view, [&] {
        verb == sevProperties ? ShowProperties(&view, path) : ShellExecuteFile(path, verb);
        return true;
    });
}

}

void OfferOwnVerbs() {
    // The first function prints and the second shows the properties. No view is known here, so the
    // active window becomes the parent.
    OwnVerbs() = {PrintFile,
                  [](const QString& fileName) { ShowProperties(QApplication::activeWindow(), fileName); }};
}

bool TPixolanFolderMView::ExecuteFile(int idx, TShellExecuteVerb verb) {
    // SelectedFile is a placeholder and must be replaced first, as the calls below need a real
    // index.
    if (idx == SelectedFile)
        idx = SelectedImage();
    // A folder opens inside this view if possible. Otherwise OpenSubfolder() returns false and the
    // entry goes to Execute() like any file.
    if ((verb == sevDefault || verb == sevOpen) && OpenSubfolder(idx))
        return true;
    // Folders and entries of unknown type are refused without a message.
    if (verb == sevPrint)
        return GetImageType(idx) != pxftUnknown && GetImageType(idx) != pxftFolder &&
               Attempt(*this, [&] { return PrintEntry(*this, idx); });
    return Execute(*this, ImageFileName(idx), verb);
}

// Folders can't be edited or printed, only opened.
bool TPixolanFolderMView::ExecuteFolder(TShellExecuteVerb verb) {
    return Execute(*this, NormalizeFolder(fFolder), verb == sevProperties ? verb : sevExplore);
}

}
