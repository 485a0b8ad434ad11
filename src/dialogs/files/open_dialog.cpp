/*
 * Runs a dialog that chooses files, and serves as the base of the save dialog. Execute either
 * makes one call with a set of options or uses a QFileDialog window extended by a picture panel
 * and an info panel. In the second case Run leads to RunWindow, which fills the controls, shows
 * the window and copies the result into the fields only if the user accepts. While the window has
 * a handle, properties such as the file name are read from its controls, otherwise from those
 * fields. Signals of the window end in the Do methods, which update the preview before they notify
 * the caller.
 */
#include <QAbstractItemView>
#include <QComboBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>

#include "dialogs/files/file_dialog_parts.h"
#include "dialogs/files/file_preview.h"
#include "dialogs/forms/dialog_form.h"
#include "dialogs/pxopensavedlg.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxwords.h"
#include "io/formats/file_formats.h"
#include "pdf/pxxPdfiumCore.h"
#include "platform/desktop/dialog_filter.h"
#include "platform/desktop/dialogs.h"
#include "platform/desktop/file_window.h"
#include "platform/desktop/message_box.h"
#include "platform/events.h"
#include "platform/files/free_file_name.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Includes types that a dialog doesn't offer, so that "scan.nef" doesn't become "scan.nef.png".
QString RegisteredTypes() {
    return GetFileFormatMasks(true, true, true);
}

// Turns "tif" into ".tif" and leaves ".tif" as it is. An empty extension stays empty, as a lone
// dot would count as an extension to add.
QString WithDot(const QString& extension) {
    return extension.isEmpty() || extension.startsWith(QLatin1Char('.')) ? extension
                                                                         : QLatin1Char('.') + extension;
}

// Qt prefers a file that is selected in the list to the typed name.
void DeselectListed(QFileDialog& window) {
    // The list is found by the object name that Qt's own dialog gives it. If there is no such
    // child, nothing happens.
    for (QAbstractItemView* list : window.findChildren<QAbstractItemView*>("listView"))
        list->clearSelection();
}

// Shows a title such as "Unable to save to scan.tif: it has other pages" inside the dialog, too, as few users
// look for a reason in the title bar.
void ShowReasonOfTitle(QFileDialog& window) {
    QLayout& layout = *window.layout();
    // Removes the label of an earlier run first, so that a title without a reason doesn't leave an
    // old one on show. Deleting null does nothing.
    delete layout.menuBar();
    if (!window.windowTitle().contains(": "))
        return;
    auto* reason = new QLabel(window.windowTitle());
    // A file name in the title may contain characters such as "<b>", which would otherwise be
    // taken for markup.
    reason->setTextFormat(Qt::PlainText);
    reason->setWordWrap(true);
    reason->setMargin(12);
    layout.setMenuBar(reason); // at the top of the dialog
}

}

TOpenPixolanDialog::TOpenPixolanDialog()
    : ZoomFilter(PXGlobalSettings().DefaultResampleFilter()),
      fPreview(std::make_unique<TPXFilePreview>(*this)) {
    QFileDialog& window = Window();
    AddSidePanel(window, &PicturePanel());
    ShowUnnamedPictures(window);
    // The cast to a reference throws std::bad_cast if the window has another layout, so a mismatch
    // shows up here and not as a misplaced panel.
    auto& grid = dynamic_cast<QGridLayout&>(*window.layout());
    // The row count is the index of the first free row, so the panel goes below everything else.
    // It takes one row, and -1 extends it to the last column.
    grid.addWidget(&InfoPanel(), grid.rowCount(), 0, 1, -1);

    // The exchange stores the new name and returns the old one, so repeated reports of the same
    // file don't load the preview again.
    WatchSelection(window, [this] {
        if (const QString selection = FileName(); std::exchange(fLastSelection, selection) != selection)
            DoSelectionChange();
    });
    // Stops the preview, which may still be reading: the dialog can't return before that has ended.
    QObject::connect(&window, &QDialog::finished, [this] { fPreview->Clear(); });
    QObject::connect(&window, &QFileDialog::directoryEntered,
                     [this] { Handle() ? DoFolderChange() : void(); });
    QObject::connect(&TypeList(), &QComboBox::activated, [this](int index) {
        // RunWindow emits this signal itself to make Qt filter the list. Without a handle, that is
        // not passed on as a choice by the user.
        if (!Handle())
            return;
        // Entries of the list count from 0, entries of a filter from 1: the first entry has index
        // 0 here and is number 1 in the filter.
        fMissingExtension = GetFilterExtension(fShownFilter, index + 1);
        DoTypeChange();
    });
}

TOpenPixolanDialog::~TOpenPixolanDialog() = default;

// Properties

QString TOpenPixolanDialog::FileName() const {
    // `value(0)` returns an empty string if nothing is selected, where an access by index would be
    // invalid.
    return Handle() ? Window().selectedFiles().value(0) : fFileName;
}

int TOpenPixolanDialog::FilterIndex() const {
    // Counts from 1. A list without a current entry has index -1, which gives 0.
    return Handle() ? TypeList().currentIndex() + 1 : fFilterIndex;
}

void TOpenPixolanDialog::SetInitialDir(const QString& folder) {
    // "/pictures/" becomes "/pictures", but the root "/" keeps its only character.
    fInitialDir = folder.size() > 1 && folder.endsWith(QLatin1Char('/')) ? folder.chopped(1) : folder;
}

void TOpenPixolanDialog::SetFilter(const QString& filter) {
    fFilter = filter;
    // An empty filter switches the automatic filter on, any other switches it off.
    fAutoSetFilter = filter.isEmpty();
}

void TOpenPixolanDialog::SetAutoSetFilter(bool automatic) {
    // Must be read before the flag changes, so that the filter in effect until now is the one that
    // is stored.
    fFilter = Filter();
    fAutoSetFilter = automatic;
}

QString TOpenPixolanDialog::DefaultFilter() const {
    return BuildFilter(ShowFormats);
}

QString TOpenPixolanDialog::BuildFilter(TPXShowFormats formats) const {
    return BuildFileDialogFilter(IsSaveDialog(), formats, AutoSetFilterFileType, 0, ExtendedFilters);
}

QWidget& TOpenPixolanDialog::PicturePanel() const {
    return *fPreview->PicturePanel;
}

QWidget& TOpenPixolanDialog::InfoPanel() const {
    return *fPreview->InfoPanel;
}

QCheckBox& TOpenPixolanDialog::PreviewCheck() const {
    return *fPreview->PreviewCheck;
}

// Running

bool TOpenPixolanDialog::Execute() {
    fFiles.clear();
    SelectedFrame = 0;
    if (!IsSaveDialog())
        PreparePdfEngines();
    // Returns before the notifications about custom controls, which concern only the window that
    // RunWindow shows.
    if (ModernDialog)
        return RunModern();
    Notify(OnCreateCustomControls);
    const TControlScope end(Window(), [this] { Notify(OnDestroyCustomControls); });
    return Run();
}

bool TOpenPixolanDialog::Run() {
    return RunWindow(true, {});
}

bool TOpenPixolanDialog::RunModern() {
    TFileDialogOptions options{.Title = Title, .Filter = Filter(), .Folder = fInitialDir};
    options.OtherTypes = RegisteredTypes();
    options.OverwritePrompt = Options.Has(ofOverwritePrompt);
    options.FilterIndex = FilterDefault > 0
                              ? FindFilterIndexOfFileType(options.Filter, FilterDefault, !IsSaveDialog())
                              : fFilterIndex;
    if (!fFileName.isEmpty()) {
        // A relative name is joined to the initial folder: "a.tif" in "/pictures" gives
        // "/pictures/a.tif". QDir returns an absolute name unchanged.
        options.FileName = QDir(fInitialDir).filePath(fFileName);
        if (FilterDefault <= 0)
            options.FilterIndex =
                FindFilterIndexOfExt(options.Filter, GetFileExtLower(fFileName, true), false);
    }
    if (IsSaveDialog())
        fFiles = {ExecuteSaveDialog(options)};
    else
        fFiles = Options.Has(ofAllowMultiSelect) ? ExecuteOpenFilesDialog(options)
                                                 : QStringList{ExecuteOpenDialog(options)};
    // Without this, the empty name of a call that chose nothing would count as a file. Of several
    // files, only the refused ones are dropped, whereas DoCanClose keeps the window open if one of
    // them is refused.
    fFiles.removeIf([this](const QString& name) { return name.isEmpty() || !MayReturn(name); });
    fFileName = fFiles.value(0);
    return !fFiles.isEmpty();
}

// Later choices override earlier ones: the last index, then the entry for the proposed name, then
// FilterDefault or, without that, the usual extension. FilterDefault gives way to a proposed name
// of another type: with "a.png" and TIFF as the default, the entry for PNG stays selected.
int TOpenPixolanDialog::InitialFilterIndex(const QString& usualExtension) const {
    int index = fFilterIndex;
    if (!fFileName.isEmpty())
        index = FindFilterIndexOfExt(fShownFilter, GetFileExtLower(fFileName, true), false);
    if (FilterDefault > 0) {
        if (fFileName.isEmpty() || GetFileTypeByFileName(fFileName) == FilterDefault)
            index = FindFilterIndexOfFileType(fShownFilter, FilterDefault, !IsSaveDialog());
    } else if (!usualExtension.isEmpty()) {
        index = FindFilterIndexOfExt(fShownFilter, usualExtension, false);
    }
    // Any result outside the list falls back to the first entry.
    return index >= 1 && index <= TypeList().count() ? index : 1;
}

bool TOpenPixolanDialog::RunWindow(bool showPreview, const QString& usualExtension) {
    QFileDialog& window = Window();
    window.setAcceptMode(IsSaveDialog() ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    // Qt would refuse "photo" for "photo.png", so `MayReturn` checks whether the file exists.
    window.setFileMode(Options.Has(ofAllowMultiSelect) && !IsSaveDialog() ? QFileDialog::ExistingFiles
                                                                          : QFileDialog::AnyFile);
    window.setWindowTitle(!Title.isEmpty() ? Title
                                           : LookupMsgWord(IsSaveDialog() ? PXMsg_SaveAs : PXMsg_OpenFile));
    // Reads the window title, so it has to follow the call that sets it.
    ShowReasonOfTitle(window);
    window.setOption(QFileDialog::DontConfirmOverwrite, !Options.Has(ofOverwritePrompt));
    window.setOption(QFileDialog::DontResolveSymlinks, Options.Has(ofNoDereferenceLinks));
    window.setSizeGripEnabled(Options.Has(ofEnableSizing));
    if (Options.Has(ofForceShowHidden))
        window.setFilter(window.filter() | QDir::Hidden);
    if (!HistoryList.isEmpty())
        window.setHistory(HistoryList);

    // Stays the same for the whole run, so that indexes and extensions refer to the entries on
    // show. It and the name filters must be set before InitialFilterIndex, which searches the one
    // and counts the others.
    fShownFilter = Filter();
    window.setNameFilters(ToNameFilters(fShownFilter));
    const int index = InitialFilterIndex(usualExtension);
    // Selected by index, as descriptions may be equal. Qt filters the list when an entry is activated.
    TypeList().setCurrentIndex(index - 1);
    // Setting the index in code doesn't emit `activated`, so that is done here. An empty list has
    // no entry to activate.
    if (TypeList().count() > 0)
        emit TypeList().activated(index - 1);
    // A copy of "photo.jpg" becomes "copy.jpg", although ".jpeg" is the first extension of its type.
    const bool keepsUsual =
        !usualExtension.isEmpty() && FindFilterIndexOfExt(fShownFilter, usualExtension, false) == index;
    // DefaultExt has priority over both other sources. This comes after the entry is selected, as
    // the last source depends on its index.
    fMissingExtension = !DefaultExt.isEmpty() ? WithDot(DefaultExt)
                        : keepsUsual          ? WithDot(usualExtension)
                                              : GetFilterExtension(fShownFilter, index);

    // The proposed name may contain a folder: "sub/a.tif" with the initial folder "/pictures"
    // opens "/pictures/sub", while an absolute folder replaces the initial one.
    const QString folder = ExtractFilePath(fFileName);
    ShowFolder(window, folder.isEmpty() ? fInitialDir : QDir(fInitialDir).filePath(folder));
    const TControlScope leave(window, [&] { LeaveShare(window); });
    NameEdit().clear();
    if (IsSaveDialog()) {
        const QString unnamed =
            window.directory().filePath(LookupMsgWord(PXMsg_Untitled) + fMissingExtension);
        NameEdit().setText(ExtractFileName(fFileName.isEmpty() ? FreeFileName(unnamed) : fFileName));
        DeselectListed(Window());
    } else {
        window.selectFile(ExtractFileName(fFileName));
    }
    // An empty value tells DoShow that the proposed file has not been reported yet, even if the
    // last run ended with the same name.
    fLastSelection.clear();
    fPreview->Prepare(showPreview);

    // After a cancel, the name and the filter index keep the values from before the run.
    if (!TaskModalDialog())
        return false;
    fFiles = window.selectedFiles();
    fFileName = fFiles.value(0);
    fFilterIndex = TypeList().currentIndex() + 1;
    Options.Exclude(ofExtensionDifferent);
    // With ".tif" as the extension to add, "a.png" sets the flag and "a.tif" clears it.
    if (!fMissingExtension.isEmpty() && ExtensionOf(fFileName) != fMissingExtension.toLower())
        Options.Include(ofExtensionDifferent);
    return true;
}

// While it is open

QString TOpenPixolanDialog::ExtensionOf(const QString& fileName) const {
    return ExtensionInFilter(fileName, fShownFilter + QLatin1Char('|') + RegisteredTypes());
}

QString TOpenPixolanDialog::CurrentExtension() const {
    // Goes by the text in the name field, not by the selected file, so it follows the user's
    // typing.
    const QString own = ExtensionOf(NameEdit().text());
    return own.isEmpty() ? fMissingExtension.toLower() : own;
}

// Completes the name before Qt asks whether to replace the file, so that the question is about the final
// name.
void TOpenPixolanDialog::CompleteName() {
    const QString typed = NameEdit().text();
    const QFileInfo file(FileName());
    if (typed.isEmpty() || !ExtensionOf(typed).isEmpty() || file.isDir() || fMissingExtension.isEmpty())
        return;
    // Matters only when opening: "photo" becomes "photo.png" if there is no "photo" but a
    // "photo.png". With several files the field may hold more than one name, so it is left alone.
    // When saving, the extension is added in any case.
    const bool asTyped = Window().fileMode() == QFileDialog::ExistingFiles || file.exists() ||
                         !QFileInfo::exists(file.filePath() + fMissingExtension);
    if (!IsSaveDialog() && asTyped)
        return;
    // Qt updates its selection from the text only while the field has the focus.
    NameEdit().setFocus();
    DeselectListed(Window());
    NameEdit().setText(CompleteFileName(typed, fMissingExtension, {}));
}

// Tells the user the reason for a refusal, so callers need no message of their own. A file that
// doesn't exist may be returned when saving; when opening, that takes ofCreatePrompt and a Yes
// from the user.
bool TOpenPixolanDialog::MayReturn(const QString& fileName) {
    const auto refuse = [&](TMsgLanguageWords reason) {
        ShowErrorMessage(&Window(), FormatText(LookupMsgWord(reason), fileName));
        return false;
    };
    const std::optional<TPXFileFacts> file = GetFileSizeAndDates(fileName);
    if (file && (file->IsFolder || !file->IsOrdinary))
        return refuse(PXMsg_XIsNotARegularFile);
    if (file && Options.Has(ofNoReadOnlyReturn) && IsFileReadOnly(fileName))
        return refuse(PXMsg_XIsReadOnly);
    if (file || IsSaveDialog())
        return true;
    if (!Options.Has(ofCreatePrompt))
        return refuse(PXMsg_XWasNotFound);
    return ShowMessageBox(&Window(), QMessageBox::Question, Window().windowTitle(),
                          FormatText(LookupMsgWord(PXMsg_CreateMissingFileX), fileName),
                          QMessageBox::Yes | QMessageBox::No) == QMessageBox::Yes;
}

bool TOpenPixolanDialog::DoCanClose() {
    const QStringList names = Window().selectedFiles();
    // Stops at the first name that is refused, so the user gets one message and not one for each
    // file.
    if (!std::ranges::all_of(names, [this](const QString& name) { return MayReturn(name); }))
        return false;
    // The preview may still show another file.
    if (names.value(0) != fLastSelection)
        SelectedFrame = 0;
    bool canClose = true;
    // Lets the handler of OnCanClose see the chosen files. They are forgotten afterwards, as the
    // handler may refuse; RunWindow stores them again once the window was accepted.
    fFiles = names;
    const TControlScope forget(Window(), [this] { fFiles.clear(); });
    Fire(OnCanClose, this, canClose);
    return canClose;
}

void TOpenPixolanDialog::DoShow() {
    TPXCommonDialog::DoShow();
    // A file proposed before the window was shown may not have been reported. If WatchSelection
    // has already done so, fLastSelection is filled and the handler isn't called twice.
    if (!fFileName.isEmpty() && fLastSelection.isEmpty()) {
        fLastSelection = FileName();
        DoSelectionChange();
    }
}

void TOpenPixolanDialog::DoSelectionChange() {
    // The frame belonged to the previous file. It is reset before the preview and the handler run,
    // so that what they choose isn't overwritten.
    SelectedFrame = 0;
    fPreview->Show(FileName());
    Notify(OnSelectionChange);
}

void TOpenPixolanDialog::DoTypeChange() {
    Notify(OnTypeChange);
}

void TOpenPixolanDialog::DoFolderChange() {
    Notify(OnFolderChange);
}

}
