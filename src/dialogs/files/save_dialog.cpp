/*
 * Extends the open dialog for saving, with an Advanced button that edits the parameters of
 * whatever is attached: an IO, an MIO or a view. Run copies the parameters before the window opens
 * and puts them back unless the user accepts; ShowAdvanced copies those of the remaining images
 * before its pages can change them. Each change of the name or type updates the button and, for a
 * directly attached IO, the file type.
 */
#include <QComboBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>

#include "dialogs/files/file_preview.h"
#include "dialogs/forms/dialog_form.h"
#include "dialogs/pxopensavedlg.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxwords.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/formats/video_masks.h"
#include "io/pxmio.h"
#include "multiview/pxmview.h"
#include "platform/desktop/dialog_filter.h"
#include "platform/desktop/dialogs.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

TPreviewParams PreviewPagesOf(TIOFileType fileType) {
    constexpr std::pair<TIOFileType, TPreviewParam> Pages[] = {
        {ioTIFF, ppTIFF}, {ioGIF, ppGIF},   {ioJPEG, ppJPEG}, {ioBMP, ppBMP},
        {ioPNG, ppPNG},   {ioJP2, ppJ2000}, {ioJ2K, ppJ2000}, {ioPDF, ppPDF}};
    for (const auto& [type, page] : Pages)
        if (type == fileType)
            return {page};
    // An empty set means that the type has no page, which disables the Advanced button.
    return {};
}

}

TSavePixolanDialog::TSavePixolanDialog() {
    QObject::connect(Preview().AdvancedButton, &QPushButton::clicked, [this] { ShowAdvanced(); });
    // Remembers the name, as Qt changes it when the entry is activated afterwards.
    QObject::connect(&TypeList(), &QComboBox::currentIndexChanged,
                     [this] { fNameBeforeTypeChange = NameEdit().text(); });
    // `textEdited` reports only what the user types. Text that Qt sets itself when the type
    // changes doesn't overwrite the remembered name.
    QObject::connect(&NameEdit(), &QLineEdit::textEdited,
                     [this](const QString& name) { fNameBeforeTypeChange = name; });
    KeepQuotationMarks(NameEdit());
}

TSavePixolanDialog::~TSavePixolanDialog() = default;

// What is attached

void TSavePixolanDialog::SetAttachedPixolanIO(std::nullptr_t) {
    // The other overloads call this first, so at most one of the three is attached at a time.
    fIO = nullptr;
    fMIO = nullptr;
    fView = nullptr;
}

void TSavePixolanDialog::SetAttachedPixolanIO(TPixolanIO* io) {
    SetAttachedPixolanIO(nullptr);
    fIO = io;
}

void TSavePixolanDialog::SetAttachedPixolanIO(TPixolanMIO* mio) {
    SetAttachedPixolanIO(nullptr);
    fMIO = mio;
}

void TSavePixolanDialog::SetAttachedPixolanIO(TPXView* view) {
    SetAttachedPixolanIO(nullptr);
    fView = view;
}

TPixolanIO* TSavePixolanDialog::AttachedPixolanIO() const {
    // The cast gives null for no view and for a view of another kind. The result is then fIO,
    // which is null if a view was attached.
    auto* view = dynamic_cast<TPixolanView*>(fView.data());
    return view ? &view->IO() : fIO;
}

TPixolanMIO* TSavePixolanDialog::AttachedPixolanMIO() const {
    if (auto* view = dynamic_cast<TPXCustomMView*>(fView.data()))
        return &view->MIO();
    return fMIO;
}

// Returns null past the last image, which ends the loops that copy and restore. A single IO has
// parameters for image 0 only.
TIOParams* TSavePixolanDialog::WorkingParams(int image) const {
    if (TPixolanMIO* mio = AttachedPixolanMIO())
        return image < mio->ParamsCount() ? mio->Params(image) : nullptr;
    TPixolanIO* io = AttachedPixolanIO();
    return io && image == 0 ? &io->Params() : nullptr;
}

void TSavePixolanDialog::RememberParams(int images) {
    // Starts after the images already copied, so a later call can't replace original values by
    // edited ones. With three images, Run copies image 0 and the first ShowAdvanced copies 1 and
    // 2.
    for (int image = int(fSnapshot.size()); image < images && WorkingParams(image); ++image)
        fSnapshot.emplace_back(std::make_unique<TIOParams>())->Assign(*WorkingParams(image));
}

void TSavePixolanDialog::RestoreParams() {
    for (int image = 0; image < std::ssize(fSnapshot) && WorkingParams(image); ++image)
        WorkingParams(image)->Assign(*fSnapshot[size_t(image)]);
}

// Running

QString TSavePixolanDialog::DefaultFilter() const {
    // Only the two formats named below have a narrower variant here. Any other value of
    // ShowFormats is passed on unchanged.
    const bool multiOnly = AutoMultiOnly && AttachedPixolanMIO();
    return BuildFilter(multiOnly && ShowFormats == pxsfImagesAndVideos ? pxsfMultiImagesAndVideos
                       : multiOnly && ShowFormats == pxsfImagesOnly    ? pxsfMultiImagesOnly
                                                                       : ShowFormats);
}

bool TSavePixolanDialog::Run() {
    const TIOParams* params = WorkingParams(0);
    // An attached MIO that has no parameters for a first image ends the run before the window
    // opens.
    if (!params && AttachedPixolanMIO())
        return false;
    bool accepted = false;
    // Runs after `accepted` has its final value, so a cancelled dialog undoes what the advanced
    // pages changed. The copies are dropped only after they were restored.
    const TControlScope end(Window(), [&] {
        if (!accepted)
            RestoreParams();
        fSnapshot.clear();
    });
    RememberParams(1);
    Preview().AdvancedButton->setVisible(params && ExOptions.Has(sdShowAdvanced));
    // A type that can only be read has no usual extension, so the proposed name determines the new type.
    accepted = RunWindow(ExOptions.Has(sdShowPreview),
                         params ? ExtensionInFilter(params->Filename, Filter()) : QString());
    return accepted;
}

void TSavePixolanDialog::DoShow() {
    // The proposed name was set in code, which emits no `textEdited`, so it has to be remembered
    // here.
    fNameBeforeTypeChange = NameEdit().text();
    UpdateAdvancedButton();
    TOpenPixolanDialog::DoShow();
}

// Refuses the name of a film before the user is asked whether to replace it.
bool TSavePixolanDialog::AcceptsName() {
    const QString name = FileName();
    if (!IsFilmName(name) || !ExtensionInFilter(name, Filter()).isEmpty())
        return true;
    ShowErrorMessage(&Window(), ExtractFileName(name) + ": " +
                                    TranslateText(ObstacleOfOtherName(name, AttachedPixolanMIO())));
    return false;
}

bool TSavePixolanDialog::DoCanClose() {
    // Brings the file type of a directly attached IO in line with the final name before OnCanClose
    // is fired.
    UpdateAdvancedButton();
    return TOpenPixolanDialog::DoCanClose();
}

void TSavePixolanDialog::DoSelectionChange() {
    UpdateAdvancedButton();
    TOpenPixolanDialog::DoSelectionChange();
}

void TSavePixolanDialog::DoTypeChange() {
    // Must come first, as the button depends on the extension in the name field.
    AdjustNameToType();
    UpdateAdvancedButton();
    TOpenPixolanDialog::DoTypeChange();
}

// Qt has replaced everything after the last dot with the first extension of the type. That is right for
// "a.jpg", but wrong for "v1.2 draft", and for "a.tif" if the type is "*.tiff;*.tif".
void TSavePixolanDialog::AdjustNameToType() {
    const QString extension = ExtensionOf(fNameBeforeTypeChange);
    // Qt's change is kept only if the old extension belongs to another entry: "a.png" stays
    // "a.jpg" after a switch to JPEG.
    if (extension.isEmpty() || FindFilterIndexOfExt(Filter(), extension, true) == FilterIndex())
        NameEdit().setText(fNameBeforeTypeChange);
}

// The Advanced button

TSavePixolanDialog::TAdvancedPages TSavePixolanDialog::AdvancedPagesOfName() const {
    const TPXFileFormatInfo* format = GetFileFormatInfoByExtension(CurrentExtension());
    // If the name's extension has no known format, the first extension of the selected entry
    // decides.
    if (!format)
        format = GetFileFormatInfoByExtension(GetFilterExtension(Filter(), FilterIndex()));
    if (!format)
        return {};
    const TPreviewParams pages = PreviewPagesOf(format->FileType);
    // A document in the viewer is saved unchanged.
    TPixolanIO* io = AttachedPixolanIO();
    const bool showsDocument = io && io->AttachedPixolan() && io->AttachedPixolan()->AttachedPdfViewer();
    // For a PDF document in the viewer the pages are empty, which disables the button, but the
    // file type is still returned.
    return {pages.Has(ppPDF) && showsDocument ? TPreviewParams() : pages, format->FileType};
}

void TSavePixolanDialog::UpdateAdvancedButton() {
    const TAdvancedPages advanced = AdvancedPagesOfName();
    // Only a directly attached IO follows each change. The IO of an attached view gets its type in
    // ShowAdvanced.
    if (fIO)
        fIO->Params().FileType = advanced.FileType;
    Preview().AdvancedButton->setEnabled(!advanced.Pages.IsEmpty());
}

void TSavePixolanDialog::ShowAdvanced() {
    const TAdvancedPages advanced = AdvancedPagesOfName();
    if (advanced.Pages.IsEmpty())
        return;
    RememberParams(INT32_MAX);
    if (TPixolanIO* io = AttachedPixolanIO()) {
        io->Params().FileType = advanced.FileType;
        io->DoPreviews(advanced.Pages);
    } else if (TPixolanMIO* mio = AttachedPixolanMIO()) {
        mio->DoPreviews(AllImages, advanced.Pages);
    }
    UpdateAdvancedButton();
}

}
