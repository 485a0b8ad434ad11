/*
 * Gives a form a list of thumbnails for choosing pictures, next to its preview, and turns the
 * choice into a contact sheet. NewSelectorBeside creates the controls and has to run before
 * FillSelector, which needs an empty list and fills it from mio, index for index. The combo box,
 * the number field and the list show one choice: ShowSelection writes it into the field, and
 * Subset reads it from the list or the field. ChosenImages and NewSheet build on Subset, and
 * RunJob finally carries the choice over to the view of mio.
 */
#include "dialogs/printing/image_selector.h"

#include <QComboBox>
#include <QLineEdit>
#include <QMenu>
#include <QSplitter>
#include <QVBoxLayout>

#include "foundation/pxsettings.h"
#include "foundation/text/numbers.h"
#include "io/formats/file_formats.h"
#include "io/pxmio.h"
#include "multiview/pxmview.h"

namespace pixolan {

namespace {

constexpr int ThumbSide = 150, ZoomStep = 20, LargestThumbSide = 410;

// The list uses device pixels.
int OnScreen(const QWidget& list, int length) {
    return qRound(length * list.devicePixelRatioF());
}

TPixolanMView* NewThumbnailList(TPXCaptions& captions) {
    auto* list = new TPixolanMView;
    list->SetStoreType(pxtThumb);
    list->SetModernStyling(false, OnScreen(*list, ThumbSide), OnScreen(*list, ThumbSide));
    list->SetGridWidth(1);
    list->SetHorizBorder(8);
    list->SetLeftGap(6);
    list->SetRightGap(6);
    list->SetBackground(clBtnFace);
    list->SetStretchSmallImages(true);
    list->SetThumbnailDisplayFilter(PXGlobalSettings().DefaultPreviewsZoomFilter());
    list->SetEnableMultiSelect(true);
    list->MultiSelectionOptions = {pxmoDontSelectOnAdd};
    list->SelectedImageAlwaysVisible = true;
    list->PopupMenu = new QMenu(list);
    for (const auto& [word, step] :
         {std::pair(PXMsg_ZoomIn, ZoomStep), std::pair(PXMsg_ZoomOut, -ZoomStep)}) {
        QAction* action = list->PopupMenu->addAction(QString(), [list, by = step] {
            // At a pixel ratio of 1, the side starts at 150; five steps down reach 50 and thirteen
            // steps up reach 410, which is also the size to which AddThumbnail reduces pictures.
            // The ratio is read at each click, so a move to another screen is respected.
            const int side =
                std::clamp(list->ThumbWidth() + OnScreen(*list, by), 50, OnScreen(*list, LargestThumbSide));
            list->SetThumbWidth(side);
            list->SetThumbHeight(side);
        });
        captions.Add([action, text = word] { action->setText(LookupMsgWord(text)); });
    }
    return list;
}

}

QWidget* TPXImageSelector::NewSelectorBeside(QWidget* preview, TPXCaptions& captions,
                                             const std::function<void()>& changed) {
    cmbPrintSelector = captions.NewList({PXMsg_PrintAll, PXMsg_PrintSelected, PXMsg_PrintSpecified});
    edtPrintCustom = captions.Hint(new QLineEdit, PXMsg_PrintSpecifiedHint);
    PixolanMView1 = NewThumbnailList(captions);
    // The handlers hold a copy of changed and end with preview, their context object. The field is
    // brought up to date first, so that changed finds the new choice.
    QObject::connect(cmbPrintSelector, &QComboBox::currentIndexChanged, preview, [=, this] {
        ShowSelection();
        changed();
    });
    // This signal comes only from typing; textChanged would also answer to the setText in
    // ShowSelection. While the text gives no numbers, the list keeps its selection.
    QObject::connect(edtPrintCustom, &QLineEdit::textEdited, preview, [=, this] {
        if (const std::optional<std::vector<int>> specified = Subset())
            PixolanMView1->SetMultiSelectedImagesList(*specified);
        changed();
    });
    PixolanMView1->OnImageSelect = [=, this](TPXCustomMView&, int) {
        ShowSelection();
        changed();
    };

    auto* column = new QWidget;
    auto* rows = new QVBoxLayout(column);
    rows->setContentsMargins(0, 0, 1, 0); // from right to left, the last pixel is outside the splitter
    rows->addWidget(cmbPrintSelector);
    rows->addWidget(edtPrintCustom);
    rows->addWidget(PixolanMView1, 1);
    column->setMinimumWidth(120);
    auto* splitter = new QSplitter;
    splitter->setChildrenCollapsible(false);
    splitter->addWidget(column);
    splitter->addWidget(preview);
    splitter->setStretchFactor(1, 1);
    splitter->setSizes({190, 660});
    return splitter;
}

QComboBox* TPXImageSelector::NewStyleList(TPXCaptions& captions) {
    return captions.NewList({PXMsg_Flat, PXMsg_SoftShadow,
                             TPXWording::InEnglish("Image Border", {PXMsg_Border, " 1"}),
                             TPXWording::InEnglish("Outer Border", {PXMsg_Border, " 2"})},
                            PXMsg_Style);
}

// Pictures that haven't been loaded yet are not loaded here, as a folder may have thousands of them.
void TPXImageSelector::AddThumbnail(int idx) {
    const TPXImageInfo& source = *mio.PXMBitmap()->GetImageInfo(idx);
    // Works only if the list has exactly idx entries, as the new one must get the index idx. Even
    // a picture that can't be accessed gets an entry, so that later indexes still match those of
    // mio.
    PixolanMView1->AppendImage();
    if (!source.HasPixels() && source.HasLoadableFile()) {
        PixolanMView1->SetImageFileName(idx, source.Filename);
        TPXImageInfo& info = *PixolanMView1->PXMBitmap().GetImageInfo(idx);
        info.SourceType = source.SourceType;
        info.IsArchive = source.IsArchive;
    } else if (const TPXBitmap* picture = mio.AccessImageBitmap(idx, false)) {
        // Annotations are positioned in the picture's own pixels, so it can't be reduced.
        const int side = PixolanMView1->AnnotationsVisible() ? 0 : LargestThumbSide;
        TPXBitmap reduced;
        picture->AssignTo(reduced, side, side, rfFastLinear);
        mio.ReleaseImageBitmap(idx, false);
        if (PixolanMView1->AnnotationsVisible())
            PixolanMView1->MIO().Params(idx)->Assign(*mio.Params(idx));
        PixolanMView1->SetPXBitmapEx(idx, reduced);
    }
}

void TPXImageSelector::FillSelector(const TIOPrintPreviewParams& params, bool showAnnotations) {
    TPXAttachedMView* view = mio.AttachedMView();
    auto* grid = dynamic_cast<TPXCustomMView*>(view);
    TPixolanMView& list = *PixolanMView1;
    list.LockUpdate();
    // Set before the loop, since AddThumbnail asks for it to decide on size and parameters.
    list.SetAnnotationsVisible(showAnnotations);
    if (view) {
        list.TopTextFont() = view->TextFont(pxtpTop);
        list.InfoTextFont() = view->TextFont(pxtpInfo);
        list.BottomTextFont() = view->TextFont(pxtpBottom);
        list.SetTextTruncSide(view->TextTruncSide());
    }
    for (int idx = 0; idx < mio.PXMBitmap()->Count(); ++idx) {
        AddThumbnail(idx);
        const TPXImageInfo& source = *mio.PXMBitmap()->GetImageInfo(idx);
        // Only a TPXCustomMView can tell what kind an entry is; without one, each entry counts as
        // a picture.
        const TPXFolderImageType type = grid ? grid->GetImageType(idx) : pxftSupportedImage;
        // A sheet at least names a picture that is damaged, or protected by a password.
        if (type == pxftSupportedImage ||
            (type == pxftFile && CanReadFileExtension(source.Filename, /*videoResult=*/false)))
            fPictures.push_back(idx);
        TPXImageInfo& entry = *list.PXMBitmap().GetImageInfo(idx);
        entry.BottomText = view ? view->GetDefaultText(idx, pxtpBottom) : source.BottomText;
        if (params.ThumbnailShowText) {
            entry.TopText = view ? view->GetDefaultText(idx, pxtpTop) : source.TopText;
            entry.InfoText = view ? view->GetDefaultText(idx, pxtpInfo) : source.InfoText;
        }
        // An entry without text gets its number, counted from 1: index 0 becomes "Image 1".
        if (entry.TopText.isEmpty() && entry.BottomText.isEmpty() && entry.InfoText.isEmpty())
            entry.TopText = QStringLiteral("Image %1").arg(idx + 1);
    }
    fShowText = params.ThumbnailShowText;
    list.SetSelectedImage(fPictures.empty() ? 0 : fPictures.front());
    std::vector<int> selected = view ? view->MultiSelectedImagesList() : std::vector<int>();
    // The view may have entries selected that can't go on a sheet. If no other is left, the list
    // keeps the selection it has.
    std::erase_if(selected, [&](int idx) { return !IsPicture(idx); });
    if (!selected.empty())
        list.SetMultiSelectedImagesList(selected);
    list.UnlockUpdate();
    cmbPrintSelector->setCurrentIndex(params.PrintSelected ? Selected : All);
    // Setting the index sends no signal if it doesn't change, so the field is filled by a direct
    // call.
    ShowSelection();
}

// The displayed numbers begin at 1.
void TPXImageSelector::ShowSelection() {
    const bool showsAll = cmbPrintSelector->currentIndex() == All;
    TPXArrayOfInteger numbers;
    // Indexes 0 and 4 are shown as 1 and 5. With All, the numbers come from mio, and the selection
    // in the list stays as it is.
    for (int idx : showsAll ? mio.ImagesToWrite(false) : PixolanMView1->MultiSelectedImagesList())
        numbers.push_back(idx + 1);
    edtPrintCustom->setText(IntegerListToRangeText(numbers, true));
    edtPrintCustom->setEnabled(cmbPrintSelector->currentIndex() == Specified);
}

std::optional<std::vector<int>> TPXImageSelector::Subset() {
    // An empty selection is returned as an empty vector, not as nullopt, so ChosenImages yields no
    // pictures in that case.
    if (cmbPrintSelector->currentIndex() == Selected)
        return PixolanMView1->MultiSelectedImagesList();
    const TPXArrayOfInteger specified =
        ParseIntegerRangeList(edtPrintCustom->text(), PixolanMView1->ImageCount(), false);
    // The null result means that there is no subset: All is chosen, or the field has no usable
    // numbers. ChosenImages then takes the images to write from mio, and RunJob leaves the view's
    // selection alone.
    if (cmbPrintSelector->currentIndex() != Specified || specified.empty())
        return std::nullopt;
    return std::vector<int>(specified.begin(), specified.end());
}

std::vector<int> TPXImageSelector::ChosenImages() {
    std::vector<int> images = Subset().value_or(mio.ImagesToWrite(false));
    std::erase_if(images, [&](int idx) { return !IsPicture(idx); });
    return images;
}

TPXContactSheet TPXImageSelector::NewSheet(int style) {
    TPXContactSheet sheet;
    sheet.Images = ChosenImages();
    // At most one of these three flags is true, since a style has one value; with the flat style
    // all are false.
    sheet.DropShadow = style == ptSoftShadow;
    sheet.ImageBorder = style == ptBorder;
    sheet.CellBorder = style == ptCellBorder;
    sheet.AllowUnreadable = true;
    sheet.BorderColor = clGray;
    sheet.ShowText = fShowText;
    return sheet;
}

bool TPXImageSelector::RunJob(const std::function<void()>& job) {
    // Taken before the job, because mio itself can't be asked once it is destroyed.
    const std::weak_ptr<const void> life = mio.Life();
    job();
    if (life.expired()) // a handler has ended the opener's view
        return false;
    const bool isDone = !mio.Aborting();
    auto* view = dynamic_cast<TPXCustomMView*>(mio.AttachedMView());
    if (const std::optional<std::vector<int>> subset = Subset(); subset && view) {
        // Multiple selection is switched on just for the transfer, as the view may have it off,
        // and then gets its former value back. This happens after an aborted job too.
        const bool wasEnabled = view->EnableMultiSelect();
        view->SetEnableMultiSelect(true);
        view->SetMultiSelectedImagesList(*subset);
        view->SetEnableMultiSelect(wasEnabled);
    }
    return isDone;
}

}
