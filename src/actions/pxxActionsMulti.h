// Ready-made commands for grids of thumbnails.
//
//   the base, selecting, styles, sorting, columns    commands/grid_commands.cpp
//   changing a picture, and writing it back          commands/grid_image_commands.cpp
#pragma once

#include "actions/commands/target_action.h"
#include "multiview/pxmview.h"

namespace pixolan {

enum TPXGridNeed : uint8_t {
    gnPictureGrid, // a TPixolanMView, and no other kind of grid
    gnFiles,
    gnSelection,
    gnCurrentImage // the selected entry is a picture
};
using TGridCommand = TCommand<TPXCustomMView&, TPXGridNeed>;

class TBasePixolanMViewAction : public TTargetAction<TPXCustomMView, TPXGridNeed> {
public:
    explicit TBasePixolanMViewAction(QObject* owner = nullptr) : TTargetAction(OwnRow, owner) {}
    TPXCustomMView* PixolanMView() const { return static_cast<TPXCustomMView*>(Bound()); }
    void SetPixolanMView(TPXCustomMView* view) { BindTo(view); }

protected:
    TBasePixolanMViewAction(const TRow& row, QObject* owner) : TTargetAction(row, owner) {}
    bool IsTargetKind(const QObject& object) const override;
    bool MeetsNeeds(TPXCustomMView& view) const override;

private:
    static constexpr TRow OwnRow{.needs = {gnPictureGrid, gnFiles, gnSelection}};
};

PX_ACTION(TPixolanMViewSelectAll, TBasePixolanMViewAction);
PX_ACTION(TPixolanMViewShowText, TBasePixolanMViewAction);

class TPixolanMViewViewImage : public TBasePixolanMViewAction {
    PX_ACTION_ROW(TPixolanMViewViewImage, TBasePixolanMViewAction);

    bool Run(TPXCustomMView& view) override;

public:
    bool AutoShrink = true;
    bool AutoStretch = false;
    bool Maximized = false;
    bool ShowButtons = true;
};

// ---- Changing a picture -----------------------------------------------------------------------------------

using TPXAutoSaveErrorEvent =
    std::function<void(TPixolanMView& sender, const QString& fileName, const QString& errorMsg)>;

// The constructors of these commands take `AutoSaveChanges` after the owner.
class TPixolanMViewProcAction : public TBasePixolanMViewAction {
public:
    // The picture is written back to its file, at full size. Metadata that the program has set in the list go
    // along with an effect, but not with a turn alone, nor what it sets while the file is written: a view of
    // thumbnails then has those of the file again.
    bool AutoSaveChanges;
    // Without a handler the user is told.
    TPXAutoSaveErrorEvent OnAutoSaveError;
    // False without a file, and for one that may hold layers, or more images than the command changes.
    bool CanAutoSaveChanges(QObject* target) const;

protected:
    TPixolanMViewProcAction(const TRow& row, QObject* owner, bool autoSaveChanges)
        : TBasePixolanMViewAction(row, owner), AutoSaveChanges(autoSaveChanges) {}
    // Runs `change`. Where the picture's file is to follow, `save` writes what has become of the picture;
    // what that raises is reported, and all is as it was. So it is, without a word, when the user calls the
    // save off: then `goesOn` answers False.
    using TSaver = std::function<void(int idx, const TPXBitmap& changed,
                                      const std::function<bool(int percent)>& goesOn)>;
    void AutoSave(TPixolanMView& view, const std::function<void()>& change, const TSaver& save);
};

class TPixolanMViewPreviewsAction : public TPixolanMViewProcAction {
public:
    int OverrideJpegQuality = 0; // 0: the picture's own

protected:
    TPixolanMViewPreviewsAction(const TRow& row, QObject* owner, bool autoSaveChanges = false)
        : TPixolanMViewProcAction(row, owner, autoSaveChanges) {}
    bool Run(TPXCustomMView& view) override;
};

PX_ACTION(TPixolanMViewDoAdjustPreviews, TPixolanMViewPreviewsAction);
PX_ACTION(TPixolanMViewDoEffectPreviews, TPixolanMViewPreviewsAction);
PX_ACTION(TPixolanMViewDoEditPreviews, TPixolanMViewPreviewsAction);

// A JPEG file is flipped and turned without loss.
class TPixolanMViewTurnAction : public TPixolanMViewProcAction {
protected:
    TPixolanMViewTurnAction(const TRow& row, QObject* owner, bool autoSaveChanges = false)
        : TPixolanMViewProcAction(row, owner, autoSaveChanges) {}
    bool Run(TPXCustomMView& view) override;
};

PX_ACTION(TPixolanMViewFlipHorizontal, TPixolanMViewTurnAction);
PX_ACTION(TPixolanMViewFlipVertical, TPixolanMViewTurnAction);
PX_ACTION(TPixolanMViewRotateRight, TPixolanMViewTurnAction);
PX_ACTION(TPixolanMViewRotateLeft, TPixolanMViewTurnAction);

// ---- Styles, sorting, columns -----------------------------------------------------------------------------

class TPixolanMViewBaseStyleAction : public TBasePixolanMViewAction {
public:
    double ThumbnailZoom; // percent; below 0 the view keeps its own
    bool AutoAdjustStyle = true;

protected:
    TPixolanMViewBaseStyleAction(const TRow& row, QObject* owner);
    bool IsOn(TPXCustomMView& view) override;
    bool Run(TPXCustomMView& view) override;
};

PX_ACTION(TPixolanMViewStyleShowThumbs, TPixolanMViewBaseStyleAction);
PX_ACTION(TPixolanMViewStyleShowLargeThumbs, TPixolanMViewBaseStyleAction);
PX_ACTION(TPixolanMViewStyleShowDetails, TPixolanMViewBaseStyleAction);
PX_ACTION(TPixolanMViewStyleShowColumns, TPixolanMViewBaseStyleAction);
PX_ACTION(TPixolanMViewStyleShowFileList, TPixolanMViewBaseStyleAction);

class TPixolanMViewBaseSortAction : public TBasePixolanMViewAction {
public:
    void UpdateLanguage() override;

protected:
    TPixolanMViewBaseSortAction(const TRow& row, QObject* owner);
    bool IsOn(TPXCustomMView& view) override;
    bool Run(TPXCustomMView& view) override;
};

PX_ACTION(TPixolanMViewSortByFilename, TPixolanMViewBaseSortAction);
PX_ACTION(TPixolanMViewSortByFileType, TPixolanMViewBaseSortAction);
PX_ACTION(TPixolanMViewSortByFileSize, TPixolanMViewBaseSortAction);
PX_ACTION(TPixolanMViewSortByCreateDate, TPixolanMViewBaseSortAction);
PX_ACTION(TPixolanMViewSortByEditDate, TPixolanMViewBaseSortAction);
PX_ACTION(TPixolanMViewSortByImageSize, TPixolanMViewBaseSortAction);

// There are three columns: a fourth takes the place of the third.
class TPixolanMViewShowColumn : public TBasePixolanMViewAction {
public:
    explicit TPixolanMViewShowColumn(QObject* owner = nullptr,
                                     TPXPixolanMViewDefaultText column = pxdtFilename);
    TPXPixolanMViewDefaultText Column() const { return fColumn; }
    void SetColumn(TPXPixolanMViewDefaultText column);
    void UpdateLanguage() override;

private:
    static const TRow Row;
    bool IsOn(TPXCustomMView& view) override;
    bool Run(TPXCustomMView& view) override;

    TPXPixolanMViewDefaultText fColumn;
};

}
