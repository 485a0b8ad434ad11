// Changing the current picture of a grid, and writing it back to its file.
#include <algorithm>
#include <array>

#include "actions/commands/preview_pages.h"
#include "actions/commands/prompts.h"
#include "actions/pxxActionsMulti.h"
#include "codecs/failure_reasons.h"
#include "foundation/desktop/file_names.h"
#include "io/archives/archive_paths.h"
#include "io/editing/fineness.h"
#include "io/editing/jpeg_transforms.h"
#include "io/editing/way_back.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/pxmio.h"
#include "multiview/pxxFolderMView.h"
#include "platform/text/text.h"
#include "processing/pixolanproc.h"

namespace pixolan {

namespace {

int CurrentIndex(const TPXCustomMView& view) {
    return view.DisplayMode() == mdSingle ? view.VisibleFrame() : view.SelectedImage();
}

// The processing component works on the selected image. Null when that is no picture.
TPixolanMView* ReadyForProcessing(TPXCustomMView& view) {
    auto* grid = dynamic_cast<TPixolanMView*>(&view);
    if (!grid)
        RefuseActionTarget();
    if (!view.isEnabled())
        return nullptr;
    if (view.DisplayMode() == mdSingle)
        view.SetSelectedImage(view.VisibleFrame());
    if (view.GetPXBitmap())
        return grid;
    TellNotLoaded();
    return nullptr;
}

void Turn(TPixolanProc& proc, TJpegTransform transform) {
    if (transform == jtRotate90 || transform == jtRotate270)
        proc.Rotate(transform == jtRotate90 ? 270 : 90);
    else
        proc.Flip(transform == jtFlipHorizontal ? fdHorizontal : fdVertical);
}

// Not every writer has the deep samples that its reader knows, so it is tried.
bool KeepsDepth(TPXBitmap& picture, const TIOParams& params, int bitsPerSample) {
    if (bitsPerSample <= 8)
        return true;
    TIOParams used, written;
    used.Assign(params);
    TMemoryStream trial;
    if (picture.BitCount() / picture.ChannelCount() <= 8 || !picture.Write(trial, params.FileType, &used))
        return false;
    trial.SetPosition(0);
    return written.Read(trial, params.FileType) && written.BitsPerSample >= bitsPerSample;
}

void Require(bool holds, const char* reason) {
    if (!holds)
        throw EPXException(reason);
}

// Says what the codecs tell of it.
void RequireSaved(const char* otherwise, const std::function<bool()>& save) {
    const TFailureReasons reasons;
    if (!save())
        throw EPXException(reasons.Texts.isEmpty() ? QString(otherwise) : reasons.Texts.last());
}

struct TChange {
    TJpegTransform Turn = jtNone; // the last one
    bool IsTurnOnly = false;      // the file has the picture as it was before that
};

void Reencode(TPixolanMView& view, int idx, const QString& fileName, int jpegQuality, TChange change) {
    constexpr char tooFine[] = "The file has more colors than could be saved.";
    // Never the thumbnail, which is all that a folder view keeps of a picture.
    TPXBitmap picture;
    view.CopyToPXBitmap(idx, picture, true);

    // The grid may have less than the file: the readable part of a damaged one, 8 bits of 16, RGB for inks.
    TPXBitmap stored;
    TIOParams storedParams;
    storedParams.NativePixelFormat = true;
    Require(!CheckFileExists(fileName) || (stored.Read(fileName, &storedParams, true) &&
                                           !IsDamaged(fileName, storedParams.JPEG_WarningTot)),
            "The file is damaged.");
    Require(!CheckFileExists(fileName) || !HasCompanions(fileName),
            "Its film or further photographs would be lost.");
    Require(!HoldsOtherSamples(fileName, 0, storedParams.TIFF_Normalize32fImages), tooFine);
    const int bits = storedParams.BitsPerSample;
    constexpr TPXPixelFormats inks{pxCMYK, pxCIELab}, deep{px16g, px32f, px48RGB};
    const bool losesInks = inks.Has(stored.PixelFormat()) && !inks.Has(picture.PixelFormat()),
               holdsMore = losesInks ||
                           (deep.Has(stored.PixelFormat()) && stored.PixelFormat() != picture.PixelFormat());
    TIOParams& params = view.MIO().Params(idx) ? *view.MIO().Params(idx) : storedParams;
    params.FollowTurns(picture);
    const auto write = [&](TPXBitmap& bitmap, TIOParams& how) {
        Require(KeepsDepth(bitmap, how, bits), tooFine);
        RequireSaved("The picture could not be written.", [&] { return bitmap.Write(fileName, &how); });
    };
    if (holdsMore && change.IsTurnOnly) {
        TPixolanProc proc(stored);
        Turn(proc, change.Turn);
        KeepQualityOfFile(fileName, storedParams);
        return write(stored, storedParams);
    }

    // The pixels of a fax are not square. What was done before may have turned the picture, too, or back: its
    // size tells, unless it is square or was cropped. Other resolutions were set for it as it lies.
    const TSize inFile{stored.Width(), stored.Height()}, now{picture.Width(), picture.Height()};
    const bool isUpright = now == inFile, isTurned = now == TSize{inFile.Height, inFile.Width};
    const bool liesAcross = change.IsTurnOnly || isUpright == isTurned
                                ? change.Turn == jtRotate90 || change.Turn == jtRotate270
                                : isTurned;
    const int across = storedParams.DpiX(), down = storedParams.DpiY();
    if (across != down && std::minmax({across, down}) == std::minmax({params.DpiX(), params.DpiY()}))
        liesAcross ? params.UpdateDpi(down, across) : params.UpdateDpi(across, down);
    params.TieResolutions(picture);

    Require(!losesInks, tooFine);
    KeepQualityOfFile(fileName, params);
    if (jpegQuality > 0)
        params.JPEG_Quality = jpegQuality;
    write(picture, params);
}

// Something has been done to the picture and not saved. One that the program has loaded itself counts as
// edited, too, but is still the file's.
bool DiffersFromFile(TPixolanMView& view, int idx) {
    const QString name = view.ImageFileName(idx);
    if (name.isEmpty() || !view.IsEdited(idx))
        return false;
    TPXBitmap picture, stored;
    view.CopyToPXBitmap(idx, picture, true);
    return !stored.Read(name) || !stored.Equals(picture);
}

// The eight ways to turn and mirror, in the order of the orientation tag: each is what makes a picture with
// that tag upright. It takes (x, y) to (M[0] x + M[1] y, M[2] x + M[3] y), with y pointing down.
struct TTurn {
    TJpegTransform Transform;
    std::array<int, 4> M;
};
constexpr TTurn Turns[] = {{jtNone, {1, 0, 0, 1}},         {jtFlipHorizontal, {-1, 0, 0, 1}},
                           {jtRotate180, {-1, 0, 0, -1}},  {jtFlipVertical, {1, 0, 0, -1}},
                           {jtTranspose, {0, 1, 1, 0}},    {jtRotate90, {0, -1, 1, 0}},
                           {jtTransverse, {0, -1, -1, 0}}, {jtRotate270, {0, 1, -1, 0}}};

TJpegTransform UprightAndThen(int orientation, TJpegTransform transform) {
    if (orientation < 2 || orientation > 8)
        return transform;
    const auto &first = Turns[orientation - 1].M,
               &then = std::ranges::find(Turns, transform, &TTurn::Transform)->M;
    const std::array both{then[0] * first[0] + then[1] * first[2], then[0] * first[1] + then[1] * first[3],
                          then[2] * first[0] + then[3] * first[2], then[2] * first[1] + then[3] * first[3]};
    return std::ranges::find(Turns, both, &TTurn::M)->Transform;
}

// The blocks of the JPEG file are moved, and nothing is coded anew unless a part of the picture would be
// lost.
void TurnJpegFile(TPixolanMView& view, int idx, const QString& fileName, TJpegTransform transform) {
    auto* folder = dynamic_cast<TPixolanFolderMView*>(&view);
    const bool refreshes = folder && folder->AutoRefresh();
    if (refreshes)
        folder->SetAutoRefresh(false);
    const TControlScope restore(view, [&] {
        if (refreshes)
            folder->SetAutoRefresh(true);
    });
    // The file's tag becomes 1, so its pixels must also get the turn that the view has given them for
    // showing.
    TIOParams* shown = view.MIO().Params(idx);
    TIOParams stored;
    if ((shown ? *shown : stored).JPEG_EnableAdjustOrientation && stored.Read(fileName, ioJPEG))
        transform = UprightAndThen(stored.EXIF_Orientation(), transform);
    RequireSaved("Error performing lossless transformation", [&] {
        return JpegTransformFileInPlace(fileName, {.Transform = transform, .KeepsWholePicture = true}, true,
                                        false);
    });
    if (shown)
        shown->SetEXIF_Orientation(1);
}

}

bool TPixolanMViewProcAction::CanAutoSaveChanges(QObject* target) const {
    TPXCustomMView* view = TargetView(target);
    const int idx = view && view->isEnabled() ? CurrentIndex(*view) : -1;
    if (idx < 0 || view->GetImageType(idx) != pxftSupportedImage)
        return false;
    // The grid has only the merged picture of layers, and only the first of many pages.
    const QString name = view->ImageFileName(idx);
    return !name.isEmpty() && !name.contains(u"::") && !IsArchivePath(name, true, true) &&
           (!CheckFileExists(name) || HoldsOnePictureAlone(name));
}

void TPixolanMViewProcAction::AutoSave(TPixolanMView& view,
                                       const std::function<void(int, const QString&)>& save,
                                       const std::function<void()>& takeBack) {
    const int idx = CurrentIndex(view);
    const QString name = view.ImageFileName(idx);
    // The program saves a list of pages as a whole.
    if (!AutoSaveChanges || name.isEmpty() || name.contains(u"::"))
        return;
    try {
        Require(CanAutoSaveChanges(&view), "The file holds more than this picture.");
        Require(!view.HasFileChanged(idx), "The file has been changed meanwhile.");
        save(idx, name);
        view.ImageSaved(idx);
        view.UpdateAttachedPixolanView(true);
    } catch (const std::exception& error) {
        takeBack();
        if (OnAutoSaveError)
            CallHandler(OnAutoSaveError, view, name, QString::fromUtf8(error.what()));
        else
            TellNotSaved(name, QString::fromUtf8(error.what()));
    }
}

bool TPixolanMViewPreviewsAction::Run(TPXCustomMView& view) {
    TPixolanMView* grid = ReadyForProcessing(view);
    if (!grid)
        return false;
    // What hasn't been saved before isn't lost with the rest.
    TPXBitmap before;
    if (AutoSaveChanges && grid->IsEdited(CurrentIndex(*grid)))
        grid->CopyToPXBitmap(CurrentIndex(*grid), before, true);
    const auto takeBack = [&] {
        const int idx = CurrentIndex(*grid);
        before.IsEmpty() ? grid->ForgetEdits(idx) : grid->SetPXBitmapEx(idx, before);
    };
    if (Guarded(view,
                [&] { return grid->Proc().DoPreviews(TPreviewEffects::FromBits(uint32_t(fRow.value))); }))
        AutoSave(
            *grid, [&](int idx, const QString& name) { Reencode(*grid, idx, name, OverrideJpegQuality, {}); },
            takeBack);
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
    TPixolanMView* grid = ReadyForProcessing(view);
    if (!grid)
        return false;
    const auto transform = TJpegTransform(fRow.value);
    const bool isTurnOnly = !AutoSaveChanges || !DiffersFromFile(*grid, CurrentIndex(*grid));
    Guarded(view, [&] { Turn(grid->Proc(), transform); });
    const auto save = [&](int idx, const QString& name) {
        const bool isJpeg = QStringList{"jpg", "jpeg", "jpe", "jif"}.contains(GetFileExtLower(name, false));
        if (isJpeg && isTurnOnly)
            return TurnJpegFile(*grid, idx, name, transform);
        // It is upright as it is shown.
        if (TIOParams* shown = isJpeg ? grid->MIO().Params(idx) : nullptr)
            shown->SetEXIF_Orientation(1);
        Reencode(*grid, idx, name, 0, {transform, isTurnOnly});
    };
    const TJpegTransform back = transform == jtRotate90    ? jtRotate270
                                : transform == jtRotate270 ? jtRotate90
                                                           : transform;
    const auto takeBack = [&] {
        Guarded(view, [&] { Turn(grid->Proc(), back); });
        if (TIOParams* shown = grid->MIO().Params(CurrentIndex(*grid)); shown && grid->GetPXBitmap())
            shown->FollowTurns(*grid->GetPXBitmap());
        if (isTurnOnly)
            grid->ForgetEdits(CurrentIndex(*grid));
    };
    AutoSave(*grid, save, takeBack);
    return true;
}

constinit const TGridCommand TPixolanMViewFlipHorizontal::Row{
    .image = 16,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = PXMsg_FlipHorizontal,
    .hint = PXMsg_FlipTheImageFromLeftToRight,
    .value = jtFlipHorizontal};

constinit const TGridCommand TPixolanMViewFlipVertical::Row{
    .image = 17,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = PXMsg_FlipVertical,
    .hint = PXMsg_FlipTheImageFromTopToBottom,
    .value = jtFlipVertical};

constinit const TGridCommand TPixolanMViewRotateRight::Row{
    .image = 15,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = PXMsg_RotateRight,
    .hint = PXMsg_RotateTheImage90Clockwise,
    .value = jtRotate90};

constinit const TGridCommand TPixolanMViewRotateLeft::Row{
    .image = 13,
    .needs = {gnPictureGrid, gnFiles, gnSelection, gnCurrentImage},
    .caption = PXMsg_RotateLeft,
    .hint = PXMsg_RotateTheImage90CounterClockwise,
    .value = jtRotate270};

}
