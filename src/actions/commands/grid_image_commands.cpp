// Changing the current picture of a grid, and writing it back to its file.
#include "actions/commands/preview_pages.h"
#include "actions/commands/prompts.h"
#include "actions/pxxActionsMulti.h"
#include "bitmap/pixels/turns.h"
#include "dialogs/files/file_cancel.h"
#include "foundation/desktop/file_names.h"
#include "io/archives/archive_paths.h"
#include "io/editing/lossless_turns.h"
#include "io/editing/unopened_files.h"
#include "io/editing/way_back.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_metadata.h"
#include "io/picture/picture_number.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "multiview/pxxFolderMView.h"
#include "processing/pixolanproc.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

namespace {

int CurrentIndex(const TPXCustomMView& view) {
    return view.DisplayMode() == mdSingle ? view.VisibleFrame() : view.SelectedImage();
}

// Selects the current image, as the processing component works on the selected one. Returns null if it is no
// picture.
TPixolanMView* ReadyForProcessing(TPXCustomMView& view, const TPixolanMViewProcAction& command) {
    auto* grid = dynamic_cast<TPixolanMView*>(&view);
    if (!grid)
        RefuseActionTarget();
    if (!view.isEnabled())
        return nullptr;
    if (view.DisplayMode() == mdSingle)
        view.SetSelectedImage(view.VisibleFrame());
    if (view.GetPXBitmap())
        return grid;
    if (command.AutoSaveChanges && command.OnAutoSaveError)
        CallHandler(command.OnAutoSaveError, *grid, grid->ImageFileName(CurrentIndex(view)), NotLoadedText());
    else
        TellNotLoaded();
    return nullptr;
}

// Writes the picture to its file. `shown` is the picture that the grid will show.
void SaveBack(TPixolanMView& view, int idx, const TPXBitmap& shown, int jpegQuality, bool isUpright,
              const TGoesOn& goesOn) {
    const QPointer<QObject> alive(&view); // a progress handler may change or destroy the grid
    const QString name = view.ImageFileName(idx);
    TIOParams params;
    const TIOParams* const known = view.MIO().Params(idx);
    if (known)
        params.AssignWithPicture(*known);
    const auto takeShown = [&, isKnown = known != nullptr](TPixolanIO& io) {
        if (!alive)
            throw EControlDestroyed();
        io.PXBitmap()->AssignEx(shown, false);
        // The program may have changed the texts of the picture meanwhile.
        const TIOParams* const present = view.ImageFileName(idx) == name ? view.MIO().Params(idx) : nullptr;
        if (present || isKnown)
            io.Params().AssignWithPicture(present ? *present : params);
        if (isUpright)
            io.Params().SetEXIF_Orientation(1);
    };
    ChangeFile(name, takeShown, jpegQuality, goesOn);
}

// Returns how the picture has been turned since it was saved, including by an undo. Returns nothing if it was
// changed in any other way. A picture that the program has loaded itself is compared with the file. `last` is
// the turn that the command has made.
std::optional<TPXTurns> TurnSinceSaved(TPixolanMView& view, int idx, const TPXBitmap& picture,
                                       const TPXTurns& last) {
    TPixolanMView::TPictureInFile file = view.PictureInFile();
    if (file.Look == 0) {
        TPXBitmap stored;
        if (!stored.Read(view.ImageFileName(idx)))
            return {};
        file = {HashOfLook(stored), PictureNumber(stored.Turns())};
    }
    const TPXTurns turn = TurnBetween(file.Number, PictureNumber(picture.Turns()));
    // If this turn is the only change, a large picture needn't be compared.
    const bool isAllThereWas = !view.IsEdited(idx) && PictureNumber(turn) == PictureNumber(last);
    return isAllThereWas || DiffersByTurn(picture, turn, file.Look) ? std::optional(turn) : std::nullopt;
}

// Returns true if the file's orientation tag is 1 afterwards. The view has turned the picture by that tag to
// show it.
bool TurnShownFile(TPixolanMView& view, int idx, const TPXTurns& turn, const TGoesOn& goesOn) {
    const TIOParams* shown = view.MIO().Params(idx);
    const TIOParams usual;
    const bool isShownUpright = (shown ? shown : &usual)->JPEG_EnableAdjustOrientation;
    return TurnFile(view.ImageFileName(idx), turn, isShownUpright, goesOn);
}

// Stops the grid from looking for new files while one is written, so that `idx` remains the index of the
// picture.
TControlScope WithoutRefresh(TPixolanMView& view) {
    auto* folder = dynamic_cast<TPixolanFolderMView*>(&view);
    const bool refreshes = folder && folder->AutoRefresh();
    if (refreshes)
        folder->SetAutoRefresh(false);
    return TControlScope(view, [=] {
        if (refreshes)
            folder->SetAutoRefresh(true);
    });
}

void SaveTurned(TPixolanMView& view, int idx, const TPXBitmap& picture, const TPXTurns& last,
                const TGoesOn& goesOn) {
    const QPointer<QObject> alive(&view);
    const QString name = view.ImageFileName(idx);
    const bool isThere = CheckFileExists(name);
    // A JPEG file gets the picture upright, as it is shown.
    bool isUpright = isThere && DetectFileFormat(name, dmContent) == ioJPEG;
    if (const auto turn = isThere ? TurnSinceSaved(view, idx, picture, last) : std::nullopt)
        isUpright = TurnShownFile(view, idx, *turn, goesOn);
    else
        SaveBack(view, idx, picture, 0, isUpright, goesOn);
    const bool isStillThere = alive && view.ImageFileName(idx) == name;
    if (TIOParams* shown = isStillThere && isUpright ? view.MIO().Params(idx) : nullptr)
        shown->SetEXIF_Orientation(1);
}

}

bool TPixolanMViewProcAction::CanAutoSaveChanges(QObject* target) const {
    TPXCustomMView* view = TargetView(target);
    const int idx = view && view->isEnabled() ? CurrentIndex(*view) : -1;
    if (idx < 0 || view->GetImageType(idx) != pxftSupportedImage)
        return false;
    // The grid holds only the merged picture of layers, and only the first of several pages.
    const QString name = view->ImageFileName(idx);
    return !name.isEmpty() && !name.contains(u"::") && !IsArchivePath(name, true, true) &&
           (!CheckFileExists(name) || HoldsOnePictureAlone(name) ||
            (dynamic_cast<const TPixolanMViewTurnAction*>(this) && HoldsPagesToTurn(name)));
}

void TPixolanMViewProcAction::AutoSave(TPixolanMView& view, const std::function<void()>& change,
                                       const TSaver& save) {
    const QString name = view.ImageFileName(CurrentIndex(view));
    // Pages in a list are saved by the program, all together.
    if (!AutoSaveChanges || name.isEmpty() || name.contains(u"::"))
        return change();
    std::optional<QString> refusal;
    bool isSaved = false, isCalledOff = false;
    const auto saveIfAllowed = [&](int idx, const TPXBitmap& changed) {
        const TControlScope still = WithoutRefresh(view);
        TFileCancel cancel(view.window(), LookupMsgWord(PXMsg_SavingThePicture));
        try {
            // the file may have been removed while the user chose an effect
            if (view.ImageFileName(idx) != name)
                throw EPXException("Another picture was selected in the meantime.");
            if (!CanAutoSaveChanges(&view))
                RefuseToChange(name);
            if (view.HasFileChanged(idx))
                throw EPXException("The file was changed in the meantime.");
            save(idx, changed, [&](int percent) { return cancel.GoesOn(percent); });
            isSaved = true;
        } catch (const std::exception& error) {
            refusal = QString::fromUtf8(error.what());
            isCalledOff = cancel.WasUsed();
            throw;
        }
    };
    try {
        view.SaveChanges(change, saveIfAllowed);
        if (isSaved)
            view.UpdateAttachedPixolanView(true);
    } catch (const std::exception&) {
        if (!refusal)
            throw;
        if (isCalledOff)
            return;
        if (OnAutoSaveError)
            CallHandler(OnAutoSaveError, view, name, *refusal);
        else
            TellNotSaved(name, *refusal);
    }
}

bool TPixolanMViewPreviewsAction::Run(TPXCustomMView& view) {
    TPixolanMView* grid = ReadyForProcessing(view, *this);
    if (!grid)
        return false;
    const auto edit = [&] {
        Guarded(view,
                [&] { return grid->Proc().DoPreviews(TPreviewEffects::FromBits(uint32_t(fRow.value))); });
    };
    AutoSave(*grid, edit, [&](int idx, const TPXBitmap& edited, const TGoesOn& goesOn) {
        SaveBack(*grid, idx, edited, OverrideJpegQuality, false, goesOn);
    });
    return true;
}

constinit const TGridCommand TPixolanMViewDoAdjustPreviews::Row{
    .image = 28,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = {PXMsg_AdjustColors, "..."},
    .hint = PXMsg_PerformColorEnhancementFunctionsOnTheImage,
    .value = int(AdjustPages.ToBits())};

constinit const TGridCommand TPixolanMViewDoEffectPreviews::Row{
    .image = 29,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = {PXMsg_ImageEffects, "..."},
    .hint = PXMsg_PerformEffectsOnTheImage,
    .value = int(EffectPages.ToBits())};

constinit const TGridCommand TPixolanMViewDoEditPreviews::Row{
    .image = 111,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = {PXMsg_EditImage, "..."},
    .hint = PXMsg_PerformEditingFunctionsOnTheImage,
    .value = int(EditPages.ToBits())};

bool TPixolanMViewTurnAction::Run(TPXCustomMView& view) {
    TPixolanMView* grid = ReadyForProcessing(view, *this);
    if (!grid)
        return false;
    const TControlScope hourglass = WithHourglass(); // a HEIF photograph takes a while to be read, too
    const TPXTurns turn = TurnsOfPicture(fRow.value);
    const auto turnIt = [&] { Guarded(view, [&] { TurnKnowingly(grid->Proc(), turn); }); };
    AutoSave(*grid, turnIt, [&](int idx, const TPXBitmap& turned, const TGoesOn& goesOn) {
        SaveTurned(*grid, idx, turned, turn, goesOn);
    });
    return true;
}

// The orientation of the picture afterwards, numbered as in PictureNumber.
enum TWayToLie { OnLeftSide = 1, OnRightSide = 3, Mirrored = 4, Upended = 6 };

constinit const TGridCommand TPixolanMViewFlipHorizontal::Row{
    .image = 16,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = PXMsg_FlipHorizontal,
    .hint = PXMsg_FlipTheImageFromLeftToRight,
    .value = Mirrored};

constinit const TGridCommand TPixolanMViewFlipVertical::Row{
    .image = 17,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = PXMsg_FlipVertical,
    .hint = PXMsg_FlipTheImageFromTopToBottom,
    .value = Upended};

constinit const TGridCommand TPixolanMViewRotateRight::Row{
    .image = 15,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = PXMsg_RotateRight,
    .hint = PXMsg_RotateTheImage90Clockwise,
    .value = OnRightSide};

constinit const TGridCommand TPixolanMViewRotateLeft::Row{
    .image = 13,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = PXMsg_RotateLeft,
    .hint = PXMsg_RotateTheImage90CounterClockwise,
    .value = OnLeftSide};

}
