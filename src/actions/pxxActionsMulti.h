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
    // Whether the changed picture is written back to its file, at full size. Metadata that the program has
    // set in the list are saved together with an effect. They aren't saved if the picture is only turned, or
    // if they are set while it is being saved: a view of thumbnails then shows the file's metadata again.
    bool AutoSaveChanges;
    // Without a handler, the user gets a message.
    TPXAutoSaveErrorEvent OnAutoSaveError;
    // Returns false if there is no file, or if it may hold layers or more images than the command changes.
    bool CanAutoSaveChanges(QObject* target) const;

protected:
    TPixolanMViewProcAction(const TRow& row, QObject* owner, bool autoSaveChanges)
        : TBasePixolanMViewAction(row, owner), AutoSaveChanges(autoSaveChanges) {}
    // Runs `change`. If the picture's file must be updated, `save` then writes the changed picture. If it
    // raises, the error is reported and the change is undone. If the user cancels the saving, `goesOn`
    // returns false, and the change is undone without a message.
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

// JPEG files are flipped and turned without loss. With `autoSaveChanges` the file itself is turned, and the
// grid reads its metadata again. A title that the program has set only in the grid's parameters is lost then.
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

// Up to three columns are shown: a fourth replaces the third.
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
