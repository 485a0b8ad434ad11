// Selecting, viewing, styles, sorting and columns of a grid.
#include <algorithm>

#include "actions/pxxActionsMulti.h"
#include "dialogs/files/preview_window.h"
#include "multiview/pxxFolderMView.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

double ZoomOfStyle(TPXMStyle style) {
    return style == pxmsFlat ? 100 : style == pxmsLargeFlat ? 200 : style == pxmsFlatAndWide ? 50 : -1;
}

std::vector<TPXPixolanMViewDefaultText> ColumnsOf(const TPXCustomMView& view) {
    std::vector columns{view.DefaultTopText(), view.DefaultInfoText(), view.DefaultBottomText()};
    std::erase(columns, pxdtNone);
    return columns;
}

}

bool TBasePixolanMViewAction::IsTargetKind(const QObject& object) const {
    return fRow.needs.Has(gnPictureGrid) ? dynamic_cast<const TPixolanMView*>(&object) != nullptr
                                         : TTargetAction::IsTargetKind(object);
}

bool TBasePixolanMViewAction::MeetsNeeds(TPXCustomMView& view) const {
    const int idx = view.SelectedImage();
    if ((fRow.needs.Has(gnFiles) && view.ImageCount() == 0) || (fRow.needs.Has(gnSelection) && idx < 0))
        return false;
    return !fRow.needs.Has(gnCurrentImage) || view.GetImageType(idx) == pxftSupportedImage ||
           (view.StoreType() == pxtNormal && view.ImageWidth(idx) >= 2 && view.ImageHeight(idx) >= 2);
}

constinit const TGridCommand TPixolanMViewSelectAll::Row{
    .image = 11,
    .shortcut = "Ctrl+A",
    .needs = {gnPictureGrid, gnFiles},
    .caption = PXMsg_SelectAll,
    .hint = PXMsg_SelectAllImagesInTheGrid,
    .visible = [](TPXCustomMView& view) { return view.EnableMultiSelect() && view.DisplayMode() == mdGrid; },
    .execute = [](TPXCustomMView& view) { view.SelectAll(); }};

constinit const TGridCommand TPixolanMViewShowText::Row{
    .image = 216,
    .type = pxaCheckbox,
    .needs = {gnSelection},
    .caption = PXMsg_DisplayThumbnailText,
    .hint = PXMsg_DisplayTextForThumbnails,
    .enabled = [](TPXCustomMView& view) { return view.Style() == pxmsFlat; },
    .checked = [](TPXCustomMView& view) { return view.ShowText(); },
    .checkRule = TCheckRule::OffWithCommand,
    .execute = [](TPXCustomMView& view) { view.SetShowText(!view.ShowText()); }};

constinit const TGridCommand TPixolanMViewViewImage::Row{
    .image = 250,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = {PXMsg_ViewImage, "..."},
    .hint = PXMsg_ShowAPreviewOfTheSelectedImage};

bool TPixolanMViewViewImage::Run(TPXCustomMView& view) {
    ShowMViewPreviewForm(dynamic_cast<TPixolanMView*>(&view), {.AutoShrink = AutoShrink,
                                                               .AutoStretch = AutoStretch,
                                                               .Maximized = Maximized,
                                                               .ShowButtons = ShowButtons});
    return true;
}

// ---- Styles -----------------------------------------------------------------------------------------------

TPixolanMViewBaseStyleAction::TPixolanMViewBaseStyleAction(const TRow& row, QObject* owner)
    : TBasePixolanMViewAction(row, owner), ThumbnailZoom(ZoomOfStyle(TPXMStyle(row.value))) {}

bool TPixolanMViewBaseStyleAction::IsOn(TPXCustomMView& view) {
    return view.Style() == fRow.value &&
           (view.Style() != pxmsFlat || (ThumbnailZoom == 100 ? view.Zoom() == 100 : view.Zoom() > 100));
}

bool TPixolanMViewBaseStyleAction::Run(TPXCustomMView& view) {
    const TControlScope lock = view.LockedUpdate();
    if (AutoAdjustStyle)
        view.AutoAdjustStyle = true;
    if (fRow.value != pxmsFlat)
        view.SetShowText(true);
    view.SetDisplayMode(mdGrid);
    if (ThumbnailZoom > 0)
        view.SetZoom(ThumbnailZoom);
    view.SetStyle(TPXMStyle(fRow.value));
    return true;
}

constinit const TGridCommand TPixolanMViewStyleShowThumbs::Row{.image = 112,
                                                               .type = pxaRadioButton,
                                                               .needs = {gnFiles},
                                                               .caption = PXMsg_ThumbnailView,
                                                               .hint = PXMsg_DisplayThumbnails,
                                                               .value = pxmsFlat};

constinit const TGridCommand TPixolanMViewStyleShowLargeThumbs::Row{.image = 130,
                                                                    .type = pxaRadioButton,
                                                                    .needs = {gnFiles},
                                                                    .caption = PXMsg_LargeThumbnailView,
                                                                    .hint = PXMsg_DisplayLargeThumbnails,
                                                                    .value = pxmsLargeFlat};

constinit const TGridCommand TPixolanMViewStyleShowDetails::Row{.image = 113,
                                                                .type = pxaRadioButton,
                                                                .needs = {gnFiles},
                                                                .caption = PXMsg_DetailView,
                                                                .hint = PXMsg_DisplayFileDetails,
                                                                .value = pxmsFlatAndWide};

constinit const TGridCommand TPixolanMViewStyleShowColumns::Row{.image = 128,
                                                                .type = pxaRadioButton,
                                                                .needs = {gnFiles},
                                                                .caption = PXMsg_ColumnView,
                                                                .hint = PXMsg_DisplayFileColumns,
                                                                .value = pxmsColumns};

constinit const TGridCommand TPixolanMViewStyleShowFileList::Row{.image = 129,
                                                                 .type = pxaRadioButton,
                                                                 .needs = {gnFiles},
                                                                 .caption = PXMsg_FileListView,
                                                                 .hint = PXMsg_DisplayFileList,
                                                                 .value = pxmsFilenames};

// ---- Sorting ----------------------------------------------------------------------------------------------

TPixolanMViewBaseSortAction::TPixolanMViewBaseSortAction(const TRow& row, QObject* owner)
    : TBasePixolanMViewAction(row, owner) {
    TPixolanMViewBaseSortAction::UpdateLanguage();
}

void TPixolanMViewBaseSortAction::UpdateLanguage() {
    SetCaption(fRow.caption.Text());
    SetHint(FormatText(LookupMsgWord(PXMsg_SortByX), Caption()));
}

bool TPixolanMViewBaseSortAction::IsOn(TPXCustomMView& view) {
    return view.SortOrder() == fRow.value;
}

bool TPixolanMViewBaseSortAction::Run(TPXCustomMView& view) {
    const auto key = TPXPixolanMViewSortBy(fRow.value);
    if (auto* folder = dynamic_cast<TPixolanFolderMView*>(&view))
        folder->SetSortOrder(key);
    else
        view.Sort(key, !view.SortOptions().Has(pxsDescending), view.SortOptions().Has(pxsCaseSensitive));
    return true;
}

constinit const TGridCommand TPixolanMViewSortByFilename::Row{.image = 114,
                                                              .type = pxaRadioButton,
                                                              .needs = {gnPictureGrid, gnFiles},
                                                              .caption = PXMsg_Filename,
                                                              .value = pxsbFilenameWithoutPath,
                                                              .checkRule = TCheckRule::KeptWithControl};

constinit const TGridCommand TPixolanMViewSortByFileType::Row{.image = 115,
                                                              .type = pxaRadioButton,
                                                              .needs = {gnPictureGrid, gnFiles},
                                                              .caption = PXMsg_Type,
                                                              .value = pxsbFileType,
                                                              .checkRule = TCheckRule::KeptWithControl};

constinit const TGridCommand TPixolanMViewSortByFileSize::Row{.image = 116,
                                                              .type = pxaRadioButton,
                                                              .needs = {gnPictureGrid, gnFiles},
                                                              .caption = PXMsg_Size,
                                                              .value = pxsbFileSize,
                                                              .checkRule = TCheckRule::KeptWithControl};

constinit const TGridCommand TPixolanMViewSortByCreateDate::Row{.image = 117,
                                                                .type = pxaRadioButton,
                                                                .needs = {gnPictureGrid, gnFiles},
                                                                .caption = PXMsg_DateCreated,
                                                                .value = pxsbCreateDate,
                                                                .checkRule = TCheckRule::KeptWithControl};

constinit const TGridCommand TPixolanMViewSortByEditDate::Row{.image = 118,
                                                              .type = pxaRadioButton,
                                                              .needs = {gnPictureGrid, gnFiles},
                                                              .caption = PXMsg_DateModified,
                                                              .value = pxsbEditDate,
                                                              .checkRule = TCheckRule::KeptWithControl};

constinit const TGridCommand TPixolanMViewSortByImageSize::Row{.image = 119,
                                                               .type = pxaRadioButton,
                                                               .needs = {gnPictureGrid, gnFiles},
                                                               .caption = PXMsg_Dimensions,
                                                               .value = pxsbImageSize,
                                                               .checkRule = TCheckRule::KeptWithControl};

// ---- Columns ----------------------------------------------------------------------------------------------

constinit const TGridCommand TPixolanMViewShowColumn::Row{
    .image = 131,
    .type = pxaCheckbox,
    .needs = {gnFiles},
    .enabled = [](TPXCustomMView& view) { return view.Style() == pxmsColumns; },
    .checkRule = TCheckRule::KeptWithControl};

TPixolanMViewShowColumn::TPixolanMViewShowColumn(QObject* owner, TPXPixolanMViewDefaultText column)
    : TBasePixolanMViewAction(Row, owner), fColumn(column) {
    TPixolanMViewShowColumn::UpdateLanguage();
}

void TPixolanMViewShowColumn::SetColumn(TPXPixolanMViewDefaultText column) {
    if (std::exchange(fColumn, column) != column)
        UpdateLanguage();
}

void TPixolanMViewShowColumn::UpdateLanguage() {
    SetCaption(GetMViewColumnName(fColumn));
    SetHint(FormatText(LookupMsgWord(PXMsg_ShowColumnX), Caption()));
}

bool TPixolanMViewShowColumn::IsOn(TPXCustomMView& view) {
    return std::ranges::count(ColumnsOf(view), fColumn) > 0;
}

bool TPixolanMViewShowColumn::Run(TPXCustomMView& view) {
    if (view.Style() != pxmsColumns)
        return false;
    std::vector<TPXPixolanMViewDefaultText> columns = ColumnsOf(view);
    if (std::erase(columns, fColumn) == 0) {
        if (columns.size() == 3)
            columns.pop_back();
        columns.push_back(fColumn);
    }
    columns.resize(3, pxdtNone);
    const TControlScope lock = view.LockedUpdate();
    view.SetDefaultTopText(columns[0]);
    view.SetDefaultInfoText(columns[1]);
    view.SetDefaultBottomText(columns[2]);
    return true;
}

}
