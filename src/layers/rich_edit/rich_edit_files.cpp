// Files and printing.
#include <QAbstractTextDocumentLayout>

#include "foundation/desktop/file_names.h"
#include "foundation/pxwords.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/text_printing.h"
#include "layers/rich_text/rich_text.h"
#include "layers/rich_text/word_processor.h"
#include "layers/rtf/rtf.h"
#include "platform/desktop/dialogs.h"
#include "platform/files/files.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// The caller of a prompt can't tell a failure from a cancelled dialog, so the user is told here.
bool Refused(TMsgLanguageWords pattern, const QString& fileName) try {
    // Called as the last term of an || after OpenFromFile or SaveToFile, so it runs on failure and
    // passes that failure on with its own false.
    QString text = FormatText(LookupMsgWord(pattern), fileName);
    // startsWith covers doc and docx alike; the hint about the word processor is added when none
    // can be found at this moment.
    if (GetFileExtLower(fileName, false).startsWith(u"doc") && !IsWordProcessorAvailable())
        text += "\n\n" + LookupMsgWord(PXMsg_WordFilesNeedLibreOffice);
    // Thrown and caught in the same function, because ReportCaughtException works on the exception
    // being handled.
    throw EPXException(text);
} catch (const EPXException&) {
    ReportCaughtException();
    return false;
}

// Filters are pairs of label and pattern, joined by '|'. This list has no '|' at either end, so
// whoever appends to it has to supply one.
QString OwnTypes() {
    return LookupMsgWord(PXMsg_RichTextFiles) + " (*.rtf)|*.rtf|" + LookupMsgWord(PXMsg_TextFiles) +
           " (*.txt)|*.txt";
}

QString WordType() {
    // Starts with '|' because it is appended to OwnTypes.
    return '|' + LookupMsgWord(PXMsg_WordFiles) + " (*.docx, *.doc)|*.docx;*.doc";
}

// Decides for both directions: these names go through ImportFromWord or ExportToWord instead of a
// stream. A pdf is included for saving, although the dialog for opening doesn't list it.
bool IsForWordProcessor(const QString& fileName) {
    const QString extension = GetFileExtLower(fileName, false);
    return extension == u"docx" || extension == u"doc" || extension == u"pdf";
}

bool IsForText(const QString& fileName) {
    return GetFileExtLower(fileName, false) == u"txt";
}

}

void TPXRichEdit::LoadFromStream(TStream& stream) {
    // Reads from the current position to the end, so a caller may have consumed a header before.
    const QByteArray bytes = stream.ReadBytes(stream.Size() - stream.Position());
    // An editor for plain text shows RTF source as it is, without interpreting it.
    if (fPlainText || !IsRTF(bytes))
        return SetText(DecodeTextFile(bytes));
    // The content is read completely before the text is touched, so a damaged stream throws and
    // leaves the old text in place.
    TPXTextContent content = ReadRTF(bytes, fText->DefaultStyle());
    if (!content.IsComplete)
        throw EPXException(FormatPXError(pxerStreamCorrupt));
    ReplaceAllText([&] { fText->SetContent(std::move(content)); });
}

void TPXRichEdit::SaveToStream(TStream& stream) const {
    // Plain text is written as UTF-8 and RTF as one byte per character. The modified state and the
    // file name stay as they are, so SaveToFile sets them itself.
    stream.WriteBytes(fPlainText ? fText->ReadableText().toUtf8() : RTFText().toLatin1());
}

bool TPXRichEdit::LosesFormats() const {
    // TextByChoice is left out on purpose: someone who has already saved formatted text as text
    // isn't asked again at the next save.
    return fFileHolds == TFileContent::Text && fText->HasFormats();
}

bool TPXRichEdit::NeedsFilename() const {
    // True if saving without a name has to ask first: there is no file yet, it was imported by the
    // word processor, it can't hold the formats, or it was changed by someone else.
    return fFile.Name.isEmpty() || fFileHolds == TFileContent::More || LosesFormats() || HasChanged(fFile);
}

bool TPXRichEdit::OpenFromFile(const QString& fileName) try {
    if (fileName.isEmpty())
        return false;
    // The stamp is taken before reading. A change made while the file is being read then still
    // shows up in HasChanged.
    const TFileStamp read = StampOf(fileName);
    TFileContent holds = TFileContent::More;
    if (!IsForWordProcessor(fileName)) {
        TFileStream file(fileName, fmOpenRead);
        // Read once into memory, so that the check for RTF and the loading see the same bytes.
        TMemoryStream bytes(file.ReadBytes(file.Size()));
        // The name alone doesn't make a file formatted: an .rtf file without RTF in it counts as
        // Text and is later saved as text.
        holds = IsForText(fileName) || !IsRTF(bytes.Bytes()) ? TFileContent::Text : TFileContent::Formats;
        LoadFromStream(bytes);
    } else if (!ImportFromWord(fileName)) {
        // The import may have ended because the editor was deleted, so no member may be used on
        // this path.
        return false;
    }
    // Reached after a successful load; a failed one keeps the previous file name, stamp and kind.
    SetModified(false);
    fFile = read;
    fFileHolds = holds;
    return true;
} catch (const std::exception&) {
    return false;
}

bool TPXRichEdit::SaveToFile(QString fileName) try {
    // PromptToSave calls back with the chosen name, which isn't empty, so this doesn't recurse
    // further.
    if (fileName.isEmpty() && NeedsFilename())
        return PromptToSave();
    if (fileName.isEmpty())
        fileName = fFile.Name;
    // A file that was read as text is saved as text, whatever its name.
    const bool holdsText = fFileHolds == TFileContent::Text || fFileHolds == TFileContent::TextByChoice,
               isText = IsForText(fileName) || (holdsText && fileName == fFile.Name);
    if (!IsForWordProcessor(fileName)) {
        TFileReplacement file(fileName);
        if (isText) {
            // Text gets a final line end if it lacks one: "ab" becomes "ab\n", while "ab\n" and an
            // empty text stay as they are.
            const QString text = fText->ReadableText();
            file.Stream().WriteBytes((text.isEmpty() || text.endsWith(u'\n') ? text : text + u'\n').toUtf8());
        } else {
            SaveToStream(file.Stream());
        }
        // Committed after the last write, so an exception during writing skips it.
        file.Commit();
    } else if (!ExportToWord(fileName)) {
        return false;
    }
    SetModified(false);
    // The stamp is renewed after writing, so that HasChanged compares with this save and not with
    // the state before it.
    fFile = StampOfNew(fileName);
    // Formatted text that was just saved as text becomes TextByChoice, which keeps LosesFormats
    // quiet. Without formats it is Text, so formats added later bring the question up.
    fFileHolds = !isText               ? TFileContent::Formats
                 : fText->HasFormats() ? TFileContent::TextByChoice
                                       : TFileContent::Text;
    return true;
} catch (const std::exception&) {
    return false;
}

bool TPXRichEdit::PromptToOpen(QString caption, bool allowImport) {
    const bool hasWord = allowImport && CanImportExport();
    const QString filter = LookupMsgWord(PXMsg_AllDocumentTypes) + "|*.rtf;*.txt" +
                           (hasWord ? ";*.docx;*.doc|" : "|") + OwnTypes() +
                           (hasWord ? WordType() : QString()) + '|' + LookupMsgWord(PXMsg_AllFiles) + "|*.*";
    // The editor can be deleted while the dialog is open, so this is tested before any member is
    // used again.
    const QPointer<QObject> alive(this);
    const QString name =
        ExecuteOpenDialog({.Title = caption.isEmpty() ? LookupMsgWord(PXMsg_OpenFile) : caption,
                           .Filter = filter,
                           .FileName = fFile.Name});
    return alive && !name.isEmpty() && (OpenFromFile(name) || Refused(PXMsg_UnableToOpenX, name));
}

bool TPXRichEdit::PromptToSave(QString caption, bool allowExport) {
    QString filter = OwnTypes();
    if (allowExport && CanImportExport())
        filter += WordType() + '|' + LookupMsgWord(PXMsg_PDFFile) + " (*.pdf)|*.pdf";
    if (caption.isEmpty())
        caption = LookupMsgWord(PXMsg_SaveAs);
    // A change by someone else takes precedence in the caption over the loss of formats, as there
    // is room for one warning.
    if (HasChanged(fFile))
        caption +=
            " - " + FormatText(LookupMsgWord(PXMsg_XWasChangedInTheMeantime), ExtractFileName(fFile.Name));
    else if (LosesFormats())
        caption += " - " + FormatText(LookupMsgWord(PXMsg_XCanOnlyHoldTheWords), ExtractFileName(fFile.Name));
    // If the formats would be lost, the same name is proposed as RTF: "notes.txt" becomes
    // "notes.rtf" in the same folder.
    const QString proposed =
        LosesFormats() ? ExtractFilePath(fFile.Name) + ExtractFileNameNoExt(fFile.Name) + ".rtf" : fFile.Name;
    const QPointer<QObject> alive(this);
    const QString name = ExecuteSaveDialog({.Title = caption, .Filter = filter, .FileName = proposed});
    return alive && !name.isEmpty() && (SaveToFile(name) || Refused(PXMsg_UnableToSaveToX, name));
}

bool TPXRichEdit::CanImportExport() {
    // The first answer is kept, so opening further dialogs doesn't search again. Refused asks
    // afresh instead.
    if (!fWordAvailable)
        fWordAvailable = IsWordProcessorAvailable();
    return *fWordAvailable;
}

bool TPXRichEdit::ImportFromWord(const QString& fileName) {
    const QPointer<QObject> alive(this);
    const std::optional<QByteArray> rtf = ImportWordDocument(fileName);
    // The editor is tested first, because the next step reads fText.
    if (!alive || !rtf)
        return false;
    TPXTextContent content = ReadRTF(*rtf, fText->DefaultStyle());
    if (!content.IsComplete)
        return false;
    ReplaceAllText([&] { fText->SetContent(std::move(content)); });
    return true;
}

bool TPXRichEdit::ExportToWord(const QString& fileName) {
    const QPointer<QObject> alive(this);
    // The RTF is made before the export starts. If the editor is gone afterwards, the result is
    // false even for a written file, which stops SaveToFile from touching its members.
    return ExportWordDocument(RTFText().toLatin1(), fileName) && alive;
}

void TPXRichEdit::Print(const QString& title) const {
    // The drawing function refers to this local object, so all pages have to be drawn before
    // PrintTextPages returns.
    const TPXRichText text(*fText);
    PrintTextPages(text.Document(), title,
                   [&](QPainter& painter, const QRectF& area) { text.Draw(painter, area); });
}

}
