/*
 * Lets the user choose save options on tabs and see their effect: the source is written to memory
 * with them, read back and shown beside the original. CurrentParams holds the edits of the open
 * page, and Params receives them only on Apply or when the dialog is accepted. An edit goes
 * through Edited, which starts a timer if live preview is on; the timer, the Preview button and
 * the check box all lead to ShowResultPreview. Until the first showEvent, fInitialized keeps the
 * preview from running.
 */
#include "dialogs/iopreviews.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTabWidget>
#include <QWheelEvent>

#include "codecs/picture_form.h"
#include "dialogs/forms/preview_view.h"
#include "dialogs/options/format_pages.h"
#include "foundation/text/numbers.h"
#include "io/pixolanio.h"
#include "platform/controls/page_control.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr int MillisecondsOfRest = 750; // from the last change until the result is updated

}

TfIOPreviews::TfIOPreviews(const TPXBitmap& picture, TIOParams& params, QWidget* over)
    : TPXDialogForm(over), Params(params), PixelFormat(picture.PixelFormat()), qznSource(NewPreviewView()),
      qznPreview(NewPreviewView()), pbrPreview(new QProgressBar), PageControl1(new QTabWidget),
      lblOriginalSize(new QLabel), lblCompressedSize(new QLabel),
      btnPreview(fCaptions.NewButton(PXMsg_Preview)), btnApply(fCaptions.NewButton(PXMsg_Apply)),
      chkLockPreview(fCaptions.NewCheckBox(PXMsg_LivePreview, PXMsg_LivePreviewHint)),
      fAppliedFormat(PixelFormat) {
    fCaptions.Caption(this, PXMsg_ParametersPreview);
    for (TFormatPage* page : NewFormatPages(*this, fCaptions))
        PageControl1->addTab(page, page->Title);
    LayOut();

    qznSource->Assign(picture);
    qznSource->SetMouseInteractGeneral({miZoom, miScroll});
    qznSource->OnViewChange = [this](TPXView&, int) { MirrorSource(); };
    qznPreview->Blank();
    lblOriginalSize->setText(FormatBytesOrKB(picture.RowLen() * picture.Height(), 102400));

    tmrApplyAct.SetInterval(MillisecondsOfRest);
    tmrApplyAct.OnTimer = [this] { ShowResultPreview(); };
    connect(PageControl1, &QTabWidget::currentChanged, this, &TfIOPreviews::PageChanged);
    connect(btnPreview, &QPushButton::clicked, this, &TfIOPreviews::ShowResultPreview);
    connect(btnApply, &QPushButton::clicked, this, [this] {
        UpdateParams(Params);
        // PageChanged returns to this format, so a format chosen on a page outlasts a change of
        // tab only after Apply.
        fAppliedFormat = PixelFormat;
        btnApply->setEnabled(false);
    });
    connect(this, &QDialog::accepted, this, [this] { UpdateParams(Params); });
    connect(this, &QDialog::finished, this, [this] { tmrApplyAct.SetEnabled(false); });
    connect(chkLockPreview, &QCheckBox::toggled, this, [this](bool locked) {
        btnPreview->setVisible(!locked);
        if (locked)
            ShowResultPreview();
    });
}

void TfIOPreviews::LayOut() {
    // The hidden bar keeps its place in the grid; otherwise the views would change their height at
    // the start and end of each preview.
    QSizePolicy keepsItsRoom = pbrPreview->sizePolicy();
    keepsItsRoom.setRetainSizeWhenHidden(true);
    pbrPreview->setSizePolicy(keepsItsRoom);
    pbrPreview->setFixedHeight(8);
    pbrPreview->setTextVisible(false);
    pbrPreview->hide();

    const auto sizeRow = [this](TMsgLanguageWords word, QLabel* value) {
        auto* row = new QHBoxLayout;
        row->addWidget(fCaptions.NewLabel({word, ":"}));
        row->addWidget(value, 1);
        return row;
    };
    auto* buttons = new QVBoxLayout;
    buttons->addWidget(NewButtons(Qt::Vertical));
    for (QPushButton* button : {btnPreview, btnApply}) {
        // Buttons in a QDialog are auto-default unless told otherwise, and Enter in a field of the
        // page could press one of these.
        button->setAutoDefault(false);
        buttons->addWidget(button);
    }
    buttons->addStretch(1);

    auto* grid = new QGridLayout(this);
    grid->addWidget(fCaptions.NewLabel({PXMsg_Source, ":"}), 0, 0);
    grid->addWidget(qznSource, 1, 0);
    grid->addWidget(fCaptions.NewLabel({PXMsg_Result, ":"}), 0, 1);
    grid->addWidget(qznPreview, 1, 1);
    grid->addLayout(sizeRow(PXMsg_OriginalSize, lblOriginalSize), 2, 0);
    grid->addLayout(sizeRow(PXMsg_CompressedSize, lblCompressedSize), 2, 1);
    grid->addWidget(pbrPreview, 3, 0, 1, 2);
    grid->addWidget(PageControl1, 4, 0, 1, 2);
    grid->addWidget(chkLockPreview, 5, 0, 1, 2);
    grid->addLayout(buttons, 1, 2, 5, 1);
    grid->setRowStretch(1, 1);
    grid->setColumnStretch(0, 1);
    grid->setColumnStretch(1, 1);
    setSizeGripEnabled(true);
}

// The pages

bool TfIOPreviews::SetPreviewParams(TPreviewParams pages) {
    // JP2 is looked up as J2K, so both lead to the same page; MakeResult maps the type the other
    // way.
    const TIOFileType type = Params.FileType == ioJP2 ? ioJ2K : Params.FileType;
    int first = -1;
    for (int index = 0; index < PageControl1->count(); ++index) {
        const auto& page = static_cast<TFormatPage&>(*PageControl1->widget(index));
        const bool offered =
            pages.Has(ppALL) || pages.Has(page.Kind) || (pages.Has(ppAUTO) && page.FileType == type);
        PageControl1->setTabVisible(index, offered);
        // The first offered page is only a fallback, replaced by the page of the file's own type.
        // If tabs 1, 3 and 5 are offered and 3 has the type, first goes from 1 to 3 and stays
        // there.
        if (offered && (first < 0 || page.FileType == type))
            first = index;
    }
    PageControl1->setCurrentIndex(first);
    return first >= 0;
}

void TfIOPreviews::SetSimplified(bool simplified) {
    for (int index = 0; index < PageControl1->count(); ++index)
        static_cast<TFormatPage*>(PageControl1->widget(index))->SetSimplified(simplified);
}

TFormatPage& TfIOPreviews::Page() const {
    // The cast holds because the constructor adds only TFormatPage objects as tabs.
    return static_cast<TFormatPage&>(*PageControl1->currentWidget());
}

void TfIOPreviews::PageChanged() {
    if (!fInitialized)
        return;
    // Edits that weren't applied are dropped here: the format returns to the applied one, and
    // FillPage loads CurrentParams from Params again.
    PixelFormat = fAppliedFormat;
    FillPage();
    btnApply->setEnabled(false);
    fResultIsCurrent = false;
    lblCompressedSize->clear();
    if (chkLockPreview->isChecked())
        ShowResultPreview();
}

// Shows the pixel coding that the file would get now.
void TfIOPreviews::FillPage() {
    CurrentParams.Assign(Params);
    TIOPixelCoding coding;
    {
        TPictureForm written(*qznSource->PXBitmap(), CurrentParams, Page().FileType);
        // The coding is copied while written exists. The block ends before TakeCodingAsRead, so
        // that the destructor of written has finished by then.
        coding = CurrentParams;
    }
    CurrentParams.TakeCodingAsRead(coding);
    Page().Fill();
}

TPXPixelFormat TfIOPreviews::SourceFormat() {
    return qznSource->PXBitmap()->PixelFormat();
}

void TfIOPreviews::Edited(bool changesResult) {
    btnApply->setEnabled(true);
    if (!changesResult)
        return;
    fResultIsCurrent = false;
    // Switching off first restarts the interval. Edits at 0 and 500 ms lead to one preview at 1250
    // ms, not to one at 750 ms.
    tmrApplyAct.SetEnabled(false);
    tmrApplyAct.SetEnabled(chkLockPreview->isChecked());
}

void TfIOPreviews::UpdateParams(TIOParams& destParams) {
    destParams.Assign(CurrentParams);
    destParams.FileType = Page().FileType;
}

// The result

std::span<const TRGB> TfIOPreviews::ResultPalette() {
    if (!fResultIsCurrent)
        ShowResultPreview();
    const TIOParams& read = qznPreview->IO().Params();
    // The span points into the parameters of qznPreview and owns nothing. MakeResult resets them,
    // so don't keep it past the next result.
    return {read.ColorMap(), size_t(read.ColorMapCount())};
}

// Returns false if the picture can't be written this way, or can't be read back.
bool TfIOPreviews::MakeResult() {
    const auto showProgress = [this](int half) {
        // Writing fills the first half of the bar and reading the second: 40 percent of reading
        // gives (100 + 40) / 2 = 70.
        return [this, half](void*, int percent) { pbrPreview->setValue((half * 100 + percent) / 2); };
    };
    const TIOFileType type = Page().FileType == ioJ2K ? ioJP2 : Page().FileType;
    TMemoryStream file;
    TPixolanIO writer(*qznSource->PXBitmap());
    UpdateParams(writer.Params());
    writer.SetDefaultDitherMethod(DefaultDitherMethod);
    writer.OnProgress = showProgress(0);
    writer.SaveToStream(file, type);
    if (writer.Aborting())
        return false;
    // Set before reading back, so the size remains even if the result can't be displayed.
    lblCompressedSize->setText(FormatByteSize(file.Size()));

    TPixolanIO& reader = qznPreview->IO();
    reader.Params().SetDefaultParams();
    // A PDF isn't read back; the source is shown in place of the result.
    if (type == ioPDF) {
        qznPreview->Assign(*qznSource->PXBitmap());
        return true;
    }
    // Shows the pixels as they are stored, to compare them with the source.
    reader.Params().GetMetaData = false;
    reader.Params().GIF_RAWLoad = true;
    reader.Params().SetEnableAdjustOrientation(false);
    qznPreview->SetOnProgress(showProgress(1));
    file.SetPosition(0);
    return reader.LoadFromStream(file, type);
}

void TfIOPreviews::ShowResultPreview() {
    tmrApplyAct.SetEnabled(false);
    if (!fInitialized)
        return;
    const TPXBusyCursor busy;
    // The page determines the bit depth of the file, not the picture.
    const TControlScope end(*this, [this, automatic = PXGlobalSettings().AutoSetBitDepth()] {
        PXGlobalSettings().SetAutoSetBitDepth(automatic);
        pbrPreview->hide();
    });
    // This setting is global. The scope above has captured its value before this line and puts it
    // back on each way out, exceptions included.
    PXGlobalSettings().SetAutoSetBitDepth(false);
    lblCompressedSize->clear();
    pbrPreview->setValue(0);
    pbrPreview->show();
    // If MakeResult throws, the assignment below doesn't happen, and the flag remains false.
    fResultIsCurrent = false;
    try {
        fResultIsCurrent = MakeResult();
    } catch (const std::exception&) {
        // The title reports the failure below.
    }
    if (!fResultIsCurrent)
        qznPreview->Blank();
    setWindowTitle(LookupMsgWord(fResultIsCurrent ? PXMsg_ParametersPreview : PXMsg_ResultCannotBeShown));
    MirrorSource();
}

void TfIOPreviews::MirrorSource() {
    const TControlScope lock = qznPreview->LockedPaint();
    for (TPixolanView* view : {qznSource, qznPreview})
        SetFilterForZoom(*view, qznSource->Zoom());
    qznPreview->SetZoom(qznSource->Zoom());
    qznPreview->SetViewXY(qznSource->ViewX(), qznSource->ViewY());
}

// The window

void TfIOPreviews::showEvent(QShowEvent* event) {
    TPXDialogForm::showEvent(event);
    if (fInitialized)
        return;
    // If this checks the box, fInitialized is still false: the toggled handler hides the Preview
    // button, but its call of ShowResultPreview returns at once.
    chkLockPreview->setChecked(DefaultLockPreview);
    fInitialized = true;
    FillPage();
    btnApply->setEnabled(false);
    qznSource->Fit();
    // Delayed until the window is visible.
    QTimer::singleShot(0, this, &TfIOPreviews::ShowResultPreview);
}

void TfIOPreviews::resizeEvent(QResizeEvent* event) {
    TPXDialogForm::resizeEvent(event);
    // A new size fits the source again, so a zoom by the user doesn't outlast resizing.
    qznSource->Fit();
    MirrorSource();
}

void TfIOPreviews::wheelEvent(QWheelEvent* event) {
    event->setAccepted(HandlePageControlWheel(*PageControl1,
                                              ShiftStateOf(event->modifiers(), event->buttons()),
                                              event->angleDelta().y(), event->globalPosition().toPoint()));
}

}
