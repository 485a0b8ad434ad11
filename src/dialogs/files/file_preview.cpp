/*
 * Builds the two panels that the file dialogs add, and fills them from the selected file. A file
 * is shown in one of three ways: as parameters only, as one picture, or as thumbnails of its
 * frames. A load starts by emptying the panels and empties them again if it fails or is no longer
 * wanted. Progress calls handle events, so the user can choose another file while one is still
 * being read; fLoading and fLeft then let the running load finish early and start again with the
 * latest name. Prepare() must come before each run, as sizes and visibility follow the dialog's
 * properties.
 */
#include "dialogs/files/file_preview.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QCoreApplication>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QStyle>
#include <QToolButton>

#include "dialogs/files/preview_window.h"
#include "dialogs/forms/dialog_form.h"
#include "dialogs/forms/preview_view.h"
#include "dialogs/pxopensavedlg.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/file_names.h"
#include "foundation/text/numbers.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/formats/video_masks.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "multiview/pxmview.h"
#include "params/format_table.h"
#include "platform/text/text.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// In milliseconds. Showing a progress bar for a quick load would only slow it down.
constexpr int ProgressDelay = 200;

// Returns the widget with its own type, so that a control can be created, named and assigned in
// one expression.
template <typename Widget>
Widget* Named(Widget* widget, const QString& name) {
    widget->setObjectName(name);
    return widget;
}

QToolButton* NewToolButton(const QString& name, const QString& icon, QStyle::StandardPixmap otherwise) {
    auto* button = Named(new QToolButton, name);
    button->setAutoRaise(true);
    button->setIcon(QIcon::fromTheme(icon, button->style()->standardIcon(otherwise)));
    return button;
}

// A long text must not push the list of files aside.
QLabel* NewInfoLabel(const QString& name) {
    auto* label = Named(new QLabel, name);
    label->setTextFormat(Qt::PlainText);
    label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    return label;
}

// Returns 1 for formats in which counting is slow.
int CountFrames(const QString& fileName, TIOFileType type) {
    return FormatRow(type).Is(ftQuickCount) ? GetFileImageCount(fileName) : 1;
}

// AVI and DCX count even with one frame, because CountFrames() may return 1 without having
// counted. An icon file with five images is still shown as one picture, unless the global settings
// list its extension.
bool IsForThumbnails(const QString& fileName, TIOFileType type, int frames) {
    const QString extension = GetFileExtLower(fileName, false);
    const QStringList further =
        PXGlobalSettings().PreviewAdditionalMultipageExts().split(QLatin1Char(','), Qt::SkipEmptyParts);
    return type == ioAVI || type == ioDCX || (frames > 1 && type != ioICO) ||
           further.contains(extension, Qt::CaseInsensitive);
}

}

// The controls

TPXFilePreview::TPXFilePreview(TOpenPixolanDialog& dialog) : fDialog(dialog) {
    MakePicturePanel();
    MakeInfoPanel();
}

void TPXFilePreview::MakePicturePanel() {
    fZoomComboBox = fCaptions.Hint(Named(new QComboBox, "ZoomCombo"), PXMsg_Zoom);
    // The data of an item is its percentage, and -1 stands for fitting. The text stays empty here
    // because the caption function below fills it in the user's language.
    fZoomComboBox->addItem({}, -1);
    fCaptions.Add([this] { fZoomComboBox->setItemText(0, LookupMsgWord(PXMsg_Fit)); });
    for (const int percent : {25, 50, 75, 100, 125, 150, 175, 200, 300, 400})
        fZoomComboBox->addItem(FormatText("%d%%", percent), percent);
    // A percentage needs all pixels, so a picture that was read at a reduced size is loaded again
    // first. Fitting is content with what is there.
    QObject::connect(fZoomComboBox, &QComboBox::currentIndexChanged, [this] {
        if (Zoom() > 0 && !fPreviewIsFullSize)
            Load(PreviewCheck->isChecked(), true);
        UpdatePreviewZoom();
    });
    fPreviewButton = NewToolButton("PreviewButton", "zoom-in", QStyle::SP_FileDialogContentsView);
    fCaptions.Hint(fPreviewButton, PXMsg_Preview);
    QObject::connect(fPreviewButton, &QToolButton::clicked, [this] { ShowPreviewWindow(); });

    fPixolanView = Named(new TPixolanView, "PixolanView");
    fPixolanView->SetCursor(crDefault);
    fPixolanView->SetMouseInteractGeneral({miScroll});
    ForbidEditing(*fPixolanView);
    // LoadPicture() looks at the bitmap and the parameters as soon as the call returns, so the
    // load must be finished by then.
    fPixolanView->SetAsyncLoading(false);
    fPixolanView->SetOnProgress([this](void*, int percent) { ShowProgress(percent); });
    // Delayed, or the window would swallow the release of the mouse button.
    fPixolanView->OnDblClick = [this] { QTimer::singleShot(0, fPreviewButton, &QToolButton::click); };
    MakeThumbnails();

    PicturePanel = Named(new QWidget, "PicturePanel");
    PicturePanel->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
    auto* column = new QVBoxLayout(PicturePanel);
    column->setContentsMargins(6, 0, 0, 0);
    auto* tools = new QHBoxLayout;
    tools->addWidget(fZoomComboBox);
    tools->addWidget(fPreviewButton);
    tools->addWidget(fPlayButton);
    tools->addStretch();
    column->addLayout(tools);
    column->addWidget(fPixolanView, 1);
    column->addWidget(fPixolanMView, 1);
    for (size_t i = 0; i < fPicLabels.size(); ++i)
        column->addWidget(fPicLabels[i] = NewInfoLabel(QStringLiteral("PicLabel%1").arg(i + 1)));
    // The bar belongs to the panel but to no layout. ShowProgress() places it over the picture, so
    // showing it moves nothing else.
    fProgressBar = Named(new QProgressBar(PicturePanel), "ProgressBar");
    fProgressBar->hide();
}

void TPXFilePreview::MakeThumbnails() {
    fPlayButton = NewToolButton("PlayButton", "media-playback-start", QStyle::SP_MediaPlay);
    fCaptions.Hint(fPlayButton, PXMsg_Animate)->setCheckable(true);
    // This signal also comes when the code checks the button, so Empty() stops and LoadPreview()
    // starts the animation through it. It does not come if the state stays the same.
    QObject::connect(fPlayButton, &QToolButton::toggled, [this](bool down) { Play(down); });

    TPixolanMView& view = *(fPixolanMView = Named(new TPixolanMView, "PixolanMView"));
    view.SetBorder(true);
    view.MouseInteract = {mmiSelect, mmiScroll};
    view.SetScrollBars(ssHorizontal);
    view.SetGridWidth(0);
    view.SetFillThumbnail(false);
    view.SetStyle(pxmsFlat);
    view.SoftShadow.Enabled = true;
    view.SetEnableAlphaChannel(true);
    view.OnProgress = [this](void*, int percent) { ShowProgress(percent); };
    // A negative index is stored as frame 0, while ShowFrameInfo() ignores it and leaves the
    // labels as they are.
    view.OnImageSelect = [this](TPXCustomMView&, int frame) {
        fDialog.SelectedFrame = std::max(frame, 0);
        ShowFrameInfo(frame);
    };
    view.OnAllDisplayed = [this](TPXCustomMView& sender) { ShowFrameInfo(sender.SelectedImage()); };
}

void TPXFilePreview::MakeInfoPanel() {
    InfoPanel = Named(new QWidget, "InfoPanel");
    auto* row = new QHBoxLayout(InfoPanel);
    row->setContentsMargins({});
    row->addWidget(PreviewCheck = Named(fCaptions.NewCheckBox(PXMsg_Preview), "PreviewCheck"));
    // Checked before the handler is connected, or the constructor would already call Show().
    PreviewCheck->setChecked(true);
    QObject::connect(PreviewCheck, &QCheckBox::toggled,
                     [this](bool checked) { checked ? Show(fFileName) : Clear(); });
    auto* texts = new QVBoxLayout;
    for (size_t i = 0; i < fInfoLabels.size(); ++i)
        texts->addWidget(fInfoLabels[i] = NewInfoLabel(QStringLiteral("InfoLabel%1").arg(i + 1)));
    row->addLayout(texts, 1);
    row->addStretch();
    row->addWidget(AdvancedButton = Named(fCaptions.NewButton({PXMsg_Advanced, "..."}), "AdvancedButton"));
    AdvancedButton->hide();
}

void TPXFilePreview::Prepare(bool showPicture) {
    fShowPicture = showPicture;
    fFileName.clear();
    fCaptions.Update();
    // The fonts come first, as the width below is measured with the panel's font.
    for (QWidget* panel : {PicturePanel, InfoPanel})
        UseDialogFont(*panel);
    PicturePanel->setVisible(showPicture);
    PreviewCheck->setVisible(showPicture);
    InfoPanel->setVisible(fDialog.ExtendedDialog);
    fZoomComboBox->setVisible(fDialog.ExtendedDialog);
    for (QLabel* label : fInfoLabels)
        label->setVisible(!showPicture);
    for (QLabel* label : fPicLabels) {
        label->setVisible(fDialog.ExtendedDialog);
        label->setAlignment(fDialog.PreviewSize == pxspDefault ? Qt::AlignLeft : Qt::AlignRight);
    }
    // Wide enough for "12,000 x 12,000 pixels, 16 Million Colors" in the user's font.
    const int width = std::max(233, 44 * PicturePanel->fontMetrics().averageCharWidth());
    // With characters 7 pixels wide on average, 44 * 7 = 308 exceeds 233, so the views get at
    // least 308 x 217 by default and 456 x 283 if large.
    const QSize size(width + (fDialog.PreviewSize == pxspLarge ? 148 : 0),
                     fDialog.PreviewSize == pxspDefault ? 217 : 283);
    fPixolanView->setMinimumSize(size);
    fPixolanMView->setMinimumSize(size);
    fPixolanMView->ThumbnailResampleFilter = fDialog.ZoomFilter;
    fPixolanMView->SetThumbnailDisplayFilter(fDialog.ZoomFilter);
    fPlayButton->setVisible(!fDialog.AlwaysAnimate);
    ApplyBackground();
    Empty();
    fZoomComboBox->setCurrentIndex(0);
}

void TPXFilePreview::ApplyBackground() {
    UsePreviewBackground(*fPixolanView);
    UsePreviewBackground(*fPixolanMView);
    // PreviewBorderStyle is the index into this table and must be from 0 to 3. With 0, the style
    // that UsePreviewBackground() has just set is kept, so that call must come first.
    const TPXBackgroundStyle styles[] = {fPixolanView->BackgroundStyle(), pxbsCropped, pxbsCropShadow,
                                         pxbsSoftShadow};
    const TPXBackgroundStyle style = styles[fDialog.PreviewBorderStyle];
    fPixolanView->SetBackgroundStyle(style);
    fPixolanView->SetBorder(style != pxbsCropped && style != pxbsCropShadow && style != pxbsSoftShadow);
}

// Loading

void TPXFilePreview::Show(const QString& fileName) {
    fFileName = fileName;
    // Only the name changes during a load. When Load() gets control back, it shows whatever name
    // is stored then: if the user moves from a to b to c while a is read, b is skipped.
    if (fLoading)
        return Leave();
    Load(fShowPicture && PreviewCheck->isChecked(), Zoom() > 0);
}

// Another file may be chosen while this one is read.
void TPXFilePreview::Load(bool loadImage, bool fullSize) {
    if (fLoading)
        return;
    // Reset for each load, or a mark left by an earlier one would make this one look unwanted.
    fLeft = false;
    LoadPreview(loadImage, fullSize);
    // LoadPreview() has already reset fLoading, so Show() really loads, with the check box and the
    // zoom as they are now. An empty name, left by Clear(), ends the sequence.
    if (fLeft && !fFileName.isEmpty())
        Show(fFileName);
}

// If nothing is being read, the name is kept, so that the check box can bring the file back.
// During a load the name is emptied to keep Load() from starting another, and LoadPreview()
// empties the views on its way out.
void TPXFilePreview::Clear() {
    if (!fLoading)
        return Empty();
    fFileName.clear();
    Leave();
}

// The file that is being read is no longer wanted. Its reader finds out at its next step.
void TPXFilePreview::Leave() {
    fLeft = true;
    fPixolanView->IO().SetAborting(true);
    fPixolanMView->MIO().SetAborting(true);
}

void TPXFilePreview::Empty() {
    ShowLabels(nullptr);
    // With nothing shown, there is nothing to read again at full size, so a change of the zoom
    // must not start a load.
    fPreviewIsFullSize = true;
    fPlayButton->setChecked(false);
    fPlayButton->setEnabled(false);
    fPixolanMView->Clear();
    fPixolanMView->hide();
    fPixolanView->show();
    fPixolanView->LayersClear(false);
    fPixolanView->Blank();
    // Must follow the change of the play button above, since stopping the animation calls
    // Play(false), which enables this button.
    fPreviewButton->setEnabled(false);
    fZoomComboBox->setEnabled(false);
}

void TPXFilePreview::LoadPreview(bool loadImage, bool fullSize) {
    // A handler may process events, which may lead here again.
    if (fLoading)
        return;
    // Ends with this function, however it is left. Load() relies on that when it shows the next
    // file.
    const TTemporarily loading(fLoading, true);
    // Browsing a folder must not ask for the password of every locked document.
    const TControlScope askAgain(*PicturePanel, [asks = PXGlobalSettings().AutoPromptForPassword()] {
        PXGlobalSettings().SetAutoPromptForPassword(asks);
    });
    // Must follow the scope above, which remembers the user's setting when it is created. In the
    // other order it would restore false.
    PXGlobalSettings().SetAutoPromptForPassword(false);
    Empty();
    const std::optional<TPXFileFacts> file = GetFileSizeAndDates(fFileName);
    // A missing file, a folder or anything else that isn't an ordinary file ends here, with the
    // panels already empty.
    if (!file || file->IsFolder || !file->IsOrdinary)
        return;
    fFileSize = file->Size;
    fLoadingTime.start();
    bool loaded = false;
    try {
        // Otherwise choices made for the previous file, such as reading only its thumbnail, would
        // apply to this one.
        fPixolanView->IO().Params().SetDefaultParams();
        if (!loadImage) {
            loaded = LoadParams();
        } else {
            const TPXBusyCursor busy;
            // The content decides, so a wrong extension does no harm. If the result is 0,
            // LoadPicture() still tries the name, to find films.
            const TIOFileType type = DetectFileFormat(fFileName, dmContent);
            const int frames = CountFrames(fFileName, type);
            if (fDialog.ShowAllFrames && IsForThumbnails(fFileName, type, frames))
                loaded = LoadFrames();
            else
                loaded = LoadPicture(fullSize, type, frames);
        }
    } catch (const std::exception&) {
        // The file can still be chosen. Opening it then reports the error.
    }
    fProgressBar->hide();
    // A load that was left may have filled a view in part, so it is treated like a failed one.
    if (loaded && !fLeft)
        fPreviewButton->setEnabled(true);
    else
        Empty();
    // LoadFrames() is what enables the play button, so a single picture never gets here, nor does
    // a load that was just emptied. Checking the button starts Play().
    if (loaded && fPlayButton->isEnabled() && fDialog.AlwaysAnimate)
        fPlayButton->setChecked(FileHasExt(fFileName, ".gif") || FileHasExt(fFileName, ".avi"));
}

// Reads no pixels. A handler of the dialog replaces the reading, and its last argument, true,
// tells it that parameters are enough. The zoom box stays disabled, which tells
// ShowPreviewWindow() that the picture itself must still be loaded.
bool TPXFilePreview::LoadParams() {
    TPixolanIO& io = fPixolanView->IO();
    if (fDialog.OnPreviewFile)
        fDialog.Fire(fDialog.OnPreviewFile, fDialog, *fPixolanView, fFileName, true);
    else if (!io.ParamsFromFile(fFileName, false))
        return false;
    fFrames = 1;
    ShowLabels(&io.Params());
    return true;
}

bool TPXFilePreview::LoadPicture(bool fullSize, TIOFileType type, int frames) {
    TPixolanView& view = *fPixolanView;
    TPixolanIO& io = view.IO();
    // Held until the new zoom is set, so that the picture isn't painted at the zoom of the
    // previous one.
    const TControlScope locked = view.LockedPaint();
    if (!fullSize) {
        io.Params().OptimizeLoadingParams(view.Width(), view.Height(), true);
        if (fDialog.GetExifThumbnail)
            io.Params().SetGetThumbnail(true);
        // The thumbnail is nearly as large as the view, while reading and merging large layers would block
        // the dialog.
        io.Params().QZN_GetThumbnail = true;
    }
    io.AutoAdjustDPI = fDialog.AutoAdjustDPI;
    io.FilteredAdjustDPI = fDialog.FilteredAdjustDPI;
    const TIOFileType film = type == 0 ? MediaTypeOfFileName(fFileName) : 0;
    // Counting the frames of a long film would delay the first one, and an estimate from its clock may be
    // wrong.
    constexpr int64_t LongFilm = 64 << 20;
    // The limit is 64 * 1,048,576 = 67,108,864 bytes. A film of 10 MB is counted and one of 700 MB
    // is not. An AVI file recognized by its content is counted whatever its size.
    const bool isCounted = type == ioAVI || (film && fFileSize < LongFilm);
    // For films this overrides the choice made above, even at full size: one that isn't counted is
    // read as a thumbnail.
    if (film)
        io.Params().SetGetThumbnail(!isCounted);
    if (fDialog.OnPreviewFile)
        fDialog.Fire(fDialog.OnPreviewFile, fDialog, view, fFileName, false);
    else if (!(film ? io.LoadFromFile(fFileName, film) : io.LoadFromFileAuto(fFileName)) &&
             io.PXBitmap()->IsBlank()) // the intact part of a damaged picture is shown
        return false;
    else if (view.LayersCount() > 1)
        view.LayersMergeAll(true);
    const TIOParams& params = io.Params();
    fFrames = isCounted ? params.ImageCount() : frames;
    // A picture of 200 x 150 pixels that was read whole counts as full size, even if a small one
    // was asked for. One of 4000 x 3000 that arrived as 500 x 375 does not, so choosing a
    // percentage reads it again.
    fPreviewIsFullSize = fullSize || (view.PXBitmap()->Width() >= params.OriginalWidth &&
                                      view.PXBitmap()->Height() >= params.OriginalHeight);
    ShowLabels(&params);
    fZoomComboBox->setEnabled(true);
    UpdatePreviewZoom();
    return true;
}

bool TPXFilePreview::LoadFrames() {
    TPixolanMView& view = *fPixolanMView;
    fPixolanView->hide();
    view.show();
    // The play button is already up and sends no signal, so the size of the thumbnails must be set
    // directly.
    Play(false);
    view.MIO().AutoAdjustDPI = fDialog.AutoAdjustDPI;
    view.MIO().FilteredAdjustDPI = fDialog.FilteredAdjustDPI;
    if (fDialog.OnPreviewFile)
        fDialog.Fire(fDialog.OnPreviewFile, fDialog, view, fFileName, false);
    else
        view.LoadFromFileOnDemand(fFileName);
    fFrames = view.MIO().ParamsCount();
    if (fFrames == 0)
        return false;
    // The selected frame may come from a file with more frames: 7 becomes 2 if this file has
    // three.
    view.SetSelectedImage(std::min(fDialog.SelectedFrame, fFrames - 1));
    view.ObtainImageNow(view.SelectedImage(), true, true);
    ShowFrameInfo(view.SelectedImage());
    fPlayButton->setEnabled(true);
    return true;
}

void TPXFilePreview::ShowFrameInfo(int frame) {
    if (frame >= 0 && frame < fPixolanMView->MIO().ParamsCount())
        ShowLabels(fPixolanMView->MIO().Params(frame));
}

void TPXFilePreview::Play(bool playing) {
    TPixolanMView& view = *fPixolanMView;
    const TPXGlobalSettings& settings = PXGlobalSettings();
    // Converts to the pixels of the screen: at a ratio of 2, a thumbnail of 175 x 189 becomes 350
    // x 378.
    const auto scaled = [&](int pixels) { return RoundCoordinate(pixels * view.devicePixelRatioF()); };
    // While playing, one frame fills the view.
    view.SetThumbWidth(playing ? view.Width() - 2 * settings.EdgeX() : scaled(175));
    view.SetThumbHeight(playing ? view.Height() - 2 * settings.EdgeY() : scaled(189));
    view.SetHorizBorder(playing ? 0 : 4);
    view.SetVertBorder(playing ? 0 : 4);
    view.SetPlaying(playing);
    fPreviewButton->setEnabled(!playing);
}

void TPXFilePreview::ShowLabels(const TIOParams* params) {
    QString format, picture, sizes;
    if (params && params->FileType != 0) {
        format = params->FileTypeStr();
        picture = params->ImageInfoStr();
        if (fFrames > 1)
            picture += FormatText(", %d %s", fFrames, LookupMsgWord(PXMsg_Frames));
        const double bits = params->BitsPerSample == 1 && params->SamplesPerPixel == 1 ? 1 : 24;
        // Estimates the bitmap in memory, with rows in units of 32 bits: 1000 x 1000 pixels at 24
        // bits give about 3 million bytes. Floating point keeps huge dimensions from overflowing,
        // and the clamp below keeps the conversion to int64_t defined.
        const double memory = (bits * params->OriginalWidth + 31) / 32 * 4 * params->OriginalHeight;
        sizes = FormatText("%s (%s), %s (%s)", FormatByteSize(fFileSize), LookupMsgWord(PXMsg_File),
                           FormatByteSize(int64_t(std::clamp(memory, 0.0, 1e18))), LookupMsgWord(PXMsg_Mem));
    }
    fPicLabels[0]->setText(format);
    fPicLabels[1]->setText(picture);
    fPicLabels[2]->setText(sizes);
    // The labels are cut off at the width of the panel, so the tool tip offers the whole text.
    for (QLabel* label : fPicLabels)
        label->setToolTip(label->text());
    fInfoLabels[0]->setText(fShowPicture ? QString() : format);
    fInfoLabels[1]->setText(fShowPicture ? QString() : sizes);
}

void TPXFilePreview::ShowProgress(int percent) {
    // Thumbnails may still report progress after LoadPreview() has returned. That must not bring
    // the bar back, as nothing would hide it.
    if (!fLoading || fLoadingTime.elapsed() < ProgressDelay)
        return;
    const int height = fProgressBar->sizeHint().height();
    // The panel has a left margin of 6, so the bar stays 6 pixels inside the picture on both
    // sides: with a panel of 239 it reaches from 12 to 233.
    fProgressBar->setGeometry(12, (PicturePanel->height() - height) / 2, PicturePanel->width() - 18, height);
    fProgressBar->show();
    fProgressBar->setValue(percent);
    // Lets the user choose another file or close the dialog instead of waiting.
    QCoreApplication::processEvents();
}

// Zoom

int TPXFilePreview::Zoom() const {
    return fZoomComboBox->currentData().toInt();
}

void TPXFilePreview::UpdatePreviewZoom() {
    const TControlScope locked = fPixolanView->LockedPaint();
    fPixolanView->SetAutoShrink(false);
    // Fitting is a zoom of 100 with automatic shrinking, so a small picture isn't enlarged. With a
    // percentage, shrinking stays off and the number applies as chosen.
    fPixolanView->SetZoom(Zoom() > 0 ? Zoom() : 100);
    SetFilterForZoom(*fPixolanView, fPixolanView->Zoom(), fDialog.ZoomFilter);
    fPixolanView->SetAutoShrink(Zoom() < 0);
}

void TPXFilePreview::ShowPreviewWindow() {
    // Also true after LoadParams(), or if the preview is switched off, so the window can be opened
    // without a preview. If the load fails, there are no frames and the zoom box stays disabled,
    // and no window appears.
    if (!fPreviewIsFullSize || !fZoomComboBox->isEnabled())
        Load(true, true);
    const TPXPreviewFormOptions options{.Caption = fFileName};
    if (fPixolanMView->ImageCount() > 0) {
        ShowMViewPreviewForm(fPixolanMView, options);
        fDialog.SelectedFrame = std::max(fPixolanMView->SelectedImage(), 0);
    } else if (fZoomComboBox->isEnabled())
        ShowBitmapPreviewForm(fPixolanView->PXBitmap(), options);
}

}
