// Opening and saving, of pictures and of layers.
#include <QFileInfo>

#include "actions/commands/prompts.h"
#include "actions/pxxActionsLayers.h"
#include "codecs/picture_form.h"
#include "dialogs/files/file_cancel.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxwords.h"
#include "io/editing/lossless_turns.h"
#include "io/editing/way_back.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_facts.h"
#include "io/pixolanio.h"
#include "params/format_table.h"
#include "pdf/pdf_viewer.h"
#include "platform/desktop/message_box.h"
#include "platform/files/disk_answers.h"
#include "platform/text/text.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/services/covered_picture.h"

namespace pixolan {

namespace {

using TDialogOptions = TPixolanIO::TFileDialogOptions;

TDialogOptions ForPictures(const QString& title = {}, TIOFileType preferred = -1, TIOFileType only = -1) {
    return {
        .Title = title, .DefaultFileType = preferred, .LimitToFileType = only, .ShowFormats = pxsfImagesOnly};
}

// Shows the options of the chosen format with a preview of all layers merged.
void ChooseOptionsForMerged(TPixolanView& view) {
    TPixolanIO& io = view.IO();
    TPXBitmap merged;
    if (!MergeWithCancel(view, merged))
        return;
    const TControlScope asUsual = io.Temporarily(io.OnDoPreviews, {});
    io.DoPreviews({ppAUTO}, &merged);
}

TDialogOptions ForLayers(const QString& title = {}, bool onlyLayersFiles = false) {
    return {.Title = title,
            .DefaultFileType = ioPXN,
            .LimitToFileType = onlyLayersFiles ? ioPXN : -1,
            .ShowFormats = pxsfLayerFormatsPriority};
}

// A picture without layers is saved in its own type, not as a layers file.
bool IsPictureWithoutLayers(TPixolanView& view) {
    const QString& name = view.IO().Params().Filename;
    return view.LayersCount() == 1 &&
           (name.isEmpty() || !HoldsLayers(name) || view.IO().PictureSource.IsFlat);
}

// Returns -1 for the type of the picture's file. A pasted picture has no file, and becomes one that every
// program can open.
TIOFileType TypeOfPicture(TPixolanView& view) {
    return view.IO().Params().Filename.isEmpty() ? ioPNG : -1;
}

// What is lost in a file of a certain type, or can't be edited again when the file is opened.
enum class TLoss : uint8_t { None, Layers, Editing, Transparency, TranslucentParts, Pixels };

bool HasTextsOrFigures(TPixolanView& view) {
    int layer = view.LayersCount() - 1;
    while (layer > 0 && view.GetLayer(layer).Kind() == pxlkImage)
        --layer;
    return layer > 0;
}

TLoss LossIn(const QString& name, TPixolanView& view) {
    const TKeptLayers kept = LayersSavedIn(name, view);
    const TPXRectangle shown = view.LayersRect(false, false);
    if (kept == TKeptLayers::None && LosesPixels(name, view.IO(), {shown.width, shown.height}))
        return TLoss::Pixels; // worse than the loss of layers
    if (view.LayersCount() == 1)
        return kept != TKeptLayers::None                ? TLoss::None
               : LosesTransparency(name, view.IO())     ? TLoss::Transparency
               : LosesTranslucentParts(name, view.IO()) ? TLoss::TranslucentParts
                                                        : TLoss::None;
    // The last case is a drawing whose layers were read from a file of the same type.
    if (kept == TKeptLayers::All || (kept == TKeptLayers::Pictures && !HasTextsOrFigures(view)) ||
        (kept == TKeptLayers::Look && !view.IO().PictureSource.IsFlat &&
         GetFileTypeByFileName(name) == GetFileTypeByFileName(view.IO().Params().Filename)))
        return TLoss::None;
    return kept == TKeptLayers::None ? TLoss::Layers : TLoss::Editing;
}

// The file for which the user has accepted the loss.
QString& AgreedFile(TLoss loss, TPixolanView& view) {
    TPixolanIO::TPictureSource& source = view.IO().PictureSource;
    return loss == TLoss::Layers || loss == TLoss::Editing ? source.MergedFile : source.LesserFile;
}

// Whether the layers lie on a cut-out, which would get a white background in a file of that name.
bool LosesCutOut(const QString& name, TPixolanView& view) {
    TPXBitmap* const picture = view.GetLayer(0).Bitmap();
    TPXBitmap* const alpha = picture ? picture->AlphaChannelOpt() : nullptr;
    return alpha && !alpha->SyncFull() &&
           !KeepsTransparency(FormatRow(TypeToWrite(name, view.IO())), view.IO().Params(), *picture);
}

bool IsAgreed(TLoss loss, const QString& name, TPixolanView& view) {
    if (loss == TLoss::None || (loss == TLoss::Layers && name == AboutLayers(view).FlatFile))
        return true;
    // The background may have been cut out since the user was asked about the layers.
    return name == AgreedFile(loss, view) &&
           (loss != TLoss::Layers || name == AgreedFile(TLoss::Transparency, view) ||
            !LosesCutOut(name, view));
}

void NoteAgreed(TLoss loss, const QString& name, TPixolanView& view) {
    if (loss != TLoss::None)
        AgreedFile(loss, view) = name;
    if (loss == TLoss::Layers && LosesCutOut(name, view))
        AgreedFile(TLoss::Transparency, view) = name;
}

TMsgLanguageWords QuestionAbout(TLoss loss, const QString& name, TPixolanView& view) {
    switch (loss) {
    case TLoss::Layers:
        return LosesCutOut(name, view) ? PXMsg_XCantHoldLayersOrTransparency : PXMsg_XCantHoldLayers;
    case TLoss::Editing:
        return PXMsg_LayersCantBeEditedAgainInX;
    case TLoss::TranslucentParts:
        return PXMsg_XCantHoldTranslucentParts;
    case TLoss::Pixels:
        return PXMsg_XCantHoldAPictureOfThatSize;
    default:
        return PXMsg_XCantHoldTransparency;
    }
}

// A bar that covers a name looks permanent, and so does a crop, but in a file that keeps layers, anybody can
// undo them. So this asks whether to save a single picture instead. The user is asked again only when other
// layers hide something, and only once for all layers of a collage or poster. Enter keeps the layers if the
// picture already has a file with them, but not in a new PDF document, which other people may get. The
// program's own layers files are chosen for their layers, so there is no question about them, and they don't
// count as a file with layers here. Returns false if the user cancels the saving.
bool AskOnceToBurnIn(const QString& name, TPixolanView& view) {
    TPXPdfViewer* const document = view.AttachedPdfViewer() ? &view.PdfViewer() : nullptr;
    const TKeptLayers kept = LayersSavedIn(name, view);
    const bool keepsLayers = document ? GetFileTypeByFileName(name) == ioPDF
                                      : kept != TKeptLayers::None && kept != TKeptLayers::All;
    if (!keepsLayers)
        return true;
    TAboutLayers& about = AboutLayers(view);
    const bool isKnown = name == about.CoveredFile;
    const THidingLayers hiding = document ? document->HidingNotes() : HidingLayers(view);
    if (!HidesMore(hiding, isKnown ? about : TAboutLayers()) &&
        !(document && document->HidesPartOfPages(/*sinceSaved=*/isKnown)))
        return true;
    // The same question also mentions this loss, as nobody wants to answer two.
    const TLoss loss = document ? TLoss::None : LossIn(name, view);
    const QString alsoLost = document ? "\n\n" + LookupMsgWord(PXMsg_OnlyPagesWithItBecomePictures)
                             : IsAgreed(loss, name, view)
                                 ? QString()
                                 : "\n\n" + LookupMsgWord(PXMsg_LayersCantBeEditedAgainThere);
    const bool enterKeepsLayers = about.KeepsLayers && (isKnown || GetFileTypeByFileName(name) != ioPDF);
    const auto answer =
        ShowMessageBox(&view, QMessageBox::Warning, LookupMsgWord(PXMsg_Save),
                       FormatText(LookupMsgWord(PXMsg_WhatIsHiddenStaysInX), ExtractFileName(name)) + "\n\n" +
                           LookupMsgWord(PXMsg_OnePictureHidesItForGood) + alsoLost,
                       QMessageBox::Save | QMessageBox::Yes | QMessageBox::Cancel,
                       enterKeepsLayers ? QMessageBox::Yes : QMessageBox::Save,
                       {{QMessageBox::Save, LookupMsgWord(PXMsg_OnePicture)},
                        {QMessageBox::Yes, LookupMsgWord(PXMsg_KeepLayers)}});
    if (answer == QMessageBox::Cancel)
        return false;
    const bool isFlat = answer == QMessageBox::Save;
    if (!document && isFlat) { // the picture's own file may still be another one, with layers
        about.FlatFile = name;
        if (isKnown)
            about.CoveredFile.clear();
        return true;
    }
    about.CoveredFile = name;
    about.Known = hiding;
    about.KeepsLayers = !isFlat;
    if (document) {
        document->HidesForGood = isFlat;
    } else {
        const TRect picture = view.GetLayer(0).LayerRect();
        about.Collage = TSize{picture.Width(), picture.Height()};
        NoteAgreed(loss, name, view);
    }
    return true;
}

// After a save that has merged the layers although the file can keep them, the view shows the one picture of
// the file. Otherwise the user would believe that the layers are saved. An undo brings them back, but not
// those on pages of a document.
void ShowOnePicture(const QString& name, TPixolanView& view) {
    if (name != view.IO().Params().Filename || view.Modified())
        return;
    if (view.AttachedPdfViewer())
        return view.PdfViewer().ShowSavedPictures();
    TAboutLayers& about = AboutLayers(view);
    if (name != about.FlatFile)
        return;
    view.LayersMergeAll(true);
    view.IO().PictureSource.HeldPicture = view.IO().ShownPicture();
    view.IO().PictureSource.MergedFile.clear();
    about.FlatFile.clear();
    about.KeepsLayers = false;
    view.SetModified(false);
}

// Whether the user has only turned an animation, which shows one of its frames. Then all frames are turned.
bool IsPlayingTurned(TPixolanView& view) {
    return AboutLayers(view).IsOfPlaying && view.LayersCount() == 1 && LooksLikeItsBitmap(view.GetLayer(0)) &&
           IsAnimationTurned(view.IO());
}

// Nobody has chosen the frame that an animation was showing when the user began to work on it. Returns false
// if the user doesn't want to change that frame alone.
bool AskOnceAboutPlayedFrame(TPixolanView& view) {
    if (!AboutLayers(view).IsOfPlaying)
        return true;
    const TIOParams& params = view.IO().Params();
    const auto answer = ShowMessageBox(
        &view, QMessageBox::Question, LookupMsgWord(PXMsg_Save),
        FormatText(
            TranslateText("Only picture %d of %d was changed. Save it and leave the others as they are?"),
            params.ImageIndex() + 1, params.ImageCount()),
        QMessageBox::Save | QMessageBox::Cancel, QMessageBox::Save);
    if (answer == QMessageBox::Save)
        AboutLayers(view).IsOfPlaying = false;
    return answer == QMessageBox::Save;
}

// Returns Yes without a question if nothing is lost, or if the user has already accepted the loss.
QMessageBox::StandardButton AskOnceToLose(const QString& name, TPixolanView& view) {
    const TLoss loss = LossIn(name, view);
    if (IsAgreed(loss, name, view))
        return QMessageBox::Yes;
    const auto answer =
        ShowMessageBox(&view, QMessageBox::Question, LookupMsgWord(PXMsg_Save),
                       FormatText(LookupMsgWord(QuestionAbout(loss, name, view)), ExtractFileName(name)) +
                           "\n\n" + LookupMsgWord(PXMsg_NoLeadsToAnotherFile),
                       QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, QMessageBox::No);
    if (answer == QMessageBox::Yes)
        NoteAgreed(loss, name, view);
    return answer;
}

// Whether the document stays complete in its own file, whatever the new one lacks.
bool IsExport(const QString& name, TPixolanView& view) {
    return view.AttachedPdfViewer() ||
           (view.LayersCount() > 1 &&
            LayersSavedIn(name, view) < LayersSavedIn(view.IO().Params().Filename, view));
}

// Without this title, users who see one of three scanned pages would believe that all are saved. Nobody
// expects that of a film.
QString TitleForOneOfMany(TPixolanView& view) {
    if (TPXAttachedPdfViewer* document = view.AttachedPdfViewer())
        return document->PageCount() > 1 ? FormatText(LookupMsgWord(PXMsg_SaveAllXPagesOrPageX),
                                                      document->PageCount(), document->PageIndex() + 1)
                                         : QString();
    const TIOParams& params = view.IO().Params();
    const TIOFileType type = params.FileType;
    const bool isFilm = type == ioAVI || type == ioMPEG || type == ioWMV;
    return params.ImageCount() > 1 && !isFilm ? FormatText(LookupMsgWord(PXMsg_SaveOnlyPictureXOfX),
                                                           params.ImageIndex() + 1, params.ImageCount())
                                              : QString();
}

// Leaves out the folder, in which the dialog opens anyway, to keep the title short.
QString TitleForOtherName(TPixolanView& view, const QString& reason, bool allPages = false) {
    const TIOParams& params = view.IO().Params();
    const QString what = allPages ? FormatText(LookupMsgWord(PXMsg_SaveAllXPictures), params.ImageCount())
                                  : TitleForOneOfMany(view),
                  text = FormatText(LookupMsgWord(PXMsg_UnableToSaveToX), ExtractFileName(params.Filename));
    return (what.isEmpty() ? text : what + " - " + text) + (reason.isEmpty() ? "" : ": " + reason);
}

bool IsPage(TWayBack way) {
    return way == TWayBack::TiffPage || way == TWayBack::GifFrame;
}

// A page can be replaced by one merged picture, but not by layers. An animation is turned as a whole.
TFoundWayBack WayBackOfShown(TPixolanView& view, bool mayMerge) {
    const TFoundWayBack way = WayBackInto(view.IO().Params().Filename, view.IO());
    if (way == TWayBack::GifFrame && IsPlayingTurned(view))
        return {TWayBack::TurnedFile};
    return IsPage(way) && !mayMerge && view.LayersCount() > 1 ? TFoundWayBack() : way;
}

// Checked after the dialog, as the file may have changed meanwhile, and the user may have typed any name.
QString ObstacleToAllPages(TPixolanView& view, const TFoundWayBack& way, const QString& name) {
    return way != TWayBack::TiffPage
               ? ExtractFileName(view.IO().Params().Filename) + ": " + TranslateText(way.Obstacle)
           : GetFileTypeByFileName(name) != ioTIFF ? LookupMsgWord(PXMsg_OnlyTIFFHoldsAllPictures)
                                                   : QString();
}

bool LeadsToFileOfPicture(TPixolanIO& io, const QString& name) {
    const QString own = io.Params().Filename;
    return IsFileOfPicture(io, own) && IsSameFile(name, own);
}

bool MayReplaceAll(TPixolanView& view, const QString& name) {
    const QString loss = LossByReplacing(name, view.IO());
    return loss.isEmpty() ||
           ShowMessageBox(&view, QMessageBox::Warning, LookupMsgWord(PXMsg_Save),
                          loss + "\n\n" + LookupMsgWord(PXMsg_ReplaceItAllTheSame),
                          QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
}

}

void TPixolanViewFileAction::Open(TPixolanView& view, const TPictureToOpen& picture) {
    Guarded(view, [&] {
        OpenPicture(view, picture, [self = QPointer(this), &view, picture](TPXWorkOutcome outcome) {
            if (outcome == TPXWorkOutcome::Failed)
                TellNotLoaded(view.IO().FailureText());
            if (outcome != TPXWorkOutcome::Done || !self)
                return;
            self->fFilename = picture.FileName;
            self->NotifyWithoutChange(view);
        });
    });
}

TFileWorkEnded TPixolanViewFileAction::AfterSaving(TPixolanView& view, const QString& fileName) {
    return [self = QPointer(this), &view, fileName](TPXWorkOutcome outcome) {
        if (outcome == TPXWorkOutcome::Failed) {
            TellNotSaved(fileName, view.IO().FailureText());
        } else if (outcome == TPXWorkOutcome::Done && self) {
            self->fFilename = fileName;
            const TControlScope undo = BeginAutoUndo(view);
            ShowOnePicture(fileName, view);
        }
    };
}

// Layers can be saved without a picture below them.
bool TPixolanViewFileAction::HasSomethingToSave(TPixolanView& view) {
    return HasImage(view, true) || (ViewEnabled(view) && view.LayersCount() > 1);
}

bool TPixolanViewFileAction::SaveAs(TPixolanView& view, TDialogOptions options, TMerging merging,
                                    bool allPages) {
    Guarded(view, [&] { view.FinishEditing(); }); // an unfinished figure doesn't count as a layer
    const bool mayMerge = merging != TMerging::Never;
    if (options.Title.isEmpty())
        options.Title = TitleForOneOfMany(view);
    const std::function<void()> restoreQuality = KeepQualityOfPicture(view);
    bool hasOptions = false;
    const QString name = Guarded(view, [&] {
        TPixolanIO& io = view.IO();
        TPXDoPreviewsEvent showOptions = io.OnDoPreviews;
        if (!showOptions && mayMerge && view.LayersCount() > 1)
            showOptions = [&view](void*, bool& handled) {
                ChooseOptionsForMerged(view);
                handled = true;
            };
        const TControlScope restore =
            io.Temporarily(io.OnDoPreviews, [&hasOptions, showOptions](void* sender, bool& handled) {
                hasOptions = true;
                if (showOptions)
                    showOptions(sender, handled);
            });
        // The dialog sets the type of the new file, but the layers may remain in the old one.
        const TControlScope restoreType =
            io.Temporarily(io.Params().FileType, TIOFileType(io.Params().FileType));
        return io.ExecuteSaveDialog(options);
    });
    // No command merges the pages of a document with what lies on them.
    const bool mayKeepLayers = merging == TMerging::IfAgreed || view.AttachedPdfViewer();
    if (mayKeepLayers && !name.isEmpty() && !allPages) {
        if (name == AboutLayers(view).FlatFile) // the user may now want to keep the layers
            AboutLayers(view).FlatFile.clear();
        if (!Guarded(view, [&] { return AskOnceToBurnIn(name, view); })) {
            restoreQuality();
            return false;
        }
    }
    if (merging == TMerging::IfAgreed && !name.isEmpty() && !allPages && !IsExport(name, view)) {
        const auto answer = Guarded(view, [&] { return AskOnceToLose(name, view); });
        if (answer != QMessageBox::Yes) {
            restoreQuality();
            if (view.LayersCount() > 1) {
                options.DefaultFileType = ioPXN;
                options.InitialDir = ExtractFilePath(name);
                options.InitialFileName = QFileInfo(name).completeBaseName() + '.' +
                                          GetFileFormatInfoByType(ioPXN)->SuitableExtension();
            }
            return answer == QMessageBox::No && SaveAs(view, options, merging);
        }
    }
    // If the user chooses the picture's own file, its other pages must not be lost.
    const bool isOwn = LeadsToFileOfPicture(view.IO(), name);
    TFoundWayBack way = isOwn || allPages ? WayBackOfShown(view, mayMerge) : TFoundWayBack();
    if (way == TWayBack::TurnedFile && hasOptions) // turning without loss would ignore them
        way = {};
    const auto mayWrite = [&] {
        const QString obstacle = allPages ? ObstacleToAllPages(view, way, name) : QString();
        if (!obstacle.isEmpty())
            TellNotSaved(name, obstacle);
        if (IsPage(way) && !AskOnceAboutPlayedFrame(view))
            return false;
        return obstacle.isEmpty() && ((isOwn && way != TWayBack::None) || MayReplaceAll(view, name));
    };
    if (name.isEmpty() || !Guarded(view, mayWrite)) {
        restoreQuality();
        return false;
    }
    if (!IsExport(name, view))
        NoteAgreed(LossIn(name, view), name, view);
    const auto ended = [restoreQuality, told = AfterSaving(view, name)](TPXWorkOutcome outcome) {
        restoreQuality();
        told(outcome);
    };
    Guarded(view, [&] {
        way == TWayBack::TurnedFile || IsPage(way)
            ? SavePictureBack(view, way, mayMerge, ended, way == TWayBack::TiffPage ? name : QString())
            : SavePicture(view, name, mayMerge, ended);
    });
    return true;
}

bool TPixolanViewFileAction::SaveBack(TPixolanView& view, TDialogOptions options, TMerging merging) {
    // Name and page may already be those of a picture that is still loading.
    view.IO().WaitThreads(false);
    Guarded(view, [&] { view.FinishEditing(); });
    view.IO().AwaitsSave = true;
    const QString name = view.IO().Params().Filename;
    const TFoundWayBack way = WayBackOfShown(view, merging != TMerging::Never);
    // The title explains why a dialog appears, although the user only wanted to save.
    if (!name.isEmpty())
        options.Title = TitleForOtherName(view, TranslateText(way.Obstacle));
    const bool isPage = IsPage(way), mayMerge = merging != TMerging::Never;
    if (way == TWayBack::None)
        return SaveAs(view, options, merging);
    if (isPage && !Guarded(view, [&] { return AskOnceAboutPlayedFrame(view); }))
        return false;
    if ((merging == TMerging::IfAgreed || view.AttachedPdfViewer()) &&
        !Guarded(view, [&] { return AskOnceToBurnIn(name, view); }))
        return false;
    if (merging == TMerging::IfAgreed && !IsAgreed(LossIn(name, view), name, view)) {
        const auto answer = Guarded(view, [&] { return AskOnceToLose(name, view); });
        if (answer == QMessageBox::No) {
            options.Title.clear();
            return SaveAs(view, options, merging);
        }
        // Starts again, as the file may have changed during the question.
        return answer == QMessageBox::Yes && SaveBack(view, options, merging);
    }
    const auto ended = [=, self = QPointer(this), &view,
                        told = AfterSaving(view, name)](TPXWorkOutcome outcome) {
        if (!isPage || outcome != TPXWorkOutcome::Failed || !self)
            return told(outcome);
        TDialogOptions elsewhere = options;
        const bool allPages = way == TWayBack::TiffPage;
        if (allPages)
            elsewhere.DefaultFileType = elsewhere.LimitToFileType = ioTIFF;
        elsewhere.Title = TitleForOtherName(view, view.IO().FailureText(), allPages);
        self->SaveAs(view, elsewhere, merging, allPages);
    };
    Guarded(view, [&] { SavePictureBack(view, way, mayMerge, ended); });
    return true;
}

// ---- Pictures ---------------------------------------------------------------------------------------------

constinit const TViewCommand TPixolanViewPromptToOpen::Row{.image = 7,
                                                           .shortcut = "Ctrl+O",
                                                           .needs = {iapSupportsPdfViewer},
                                                           .caption = {PXMsg_OpenFile, "..."},
                                                           .hint = PXMsg_LoadAnImageFromFile};

bool TPixolanViewPromptToOpen::Run(TPixolanView& view) {
    const TChosenFile file = AskFile(*this, view, ForPictures(DialogTitle, DefaultFilter, LimitToFileType));
    if (!file.Name.isEmpty())
        Open(view, {file.Name, file.Frame});
    return false; // `Open` sends the event when the picture has been loaded
}

constinit const TViewCommand TPixolanViewSave::Row{.image = 8,
                                                   .shortcut = "Ctrl+S",
                                                   .needs = {iapSupportsPdfViewer},
                                                   .caption = PXMsg_Save,
                                                   .hint = PXMsg_SaveChangesToThisImageToFile};

bool TPixolanViewSave::CanRun(TPixolanView& view) {
    return HasSomethingToSave(view) && (!EnableOnlyWhenChanged || view.Modified());
}

bool TPixolanViewSave::Run(TPixolanView& view) {
    if (!ViewEnabled(view))
        return false;
    SaveBack(view, ForPictures(), TMerging::Always);
    return true;
}

constinit const TViewCommand TPixolanViewPromptToSave::Row{.image = 9,
                                                           .shortcut = "Ctrl+Alt+S",
                                                           .needs = {iapSupportsPdfViewer},
                                                           .caption = {PXMsg_SaveAs, "..."},
                                                           .hint = PXMsg_SaveThisImageToANewFilename};

bool TPixolanViewPromptToSave::CanRun(TPixolanView& view) {
    return HasSomethingToSave(view);
}

bool TPixolanViewPromptToSave::Run(TPixolanView& view) {
    SaveAs(view, ForPictures(DialogTitle, DefaultFilter, LimitToFileType), TMerging::Always);
    return true;
}

// ---- Layers -----------------------------------------------------------------------------------------------

constinit const TViewCommand TPixolanViewLayersPromptToOpen::Row{
    .image = 7, .shortcut = "Ctrl+O", .caption = {PXMsg_OpenFile, "..."}, .hint = PXMsg_LoadAnImageFromFile};

bool TPixolanViewLayersPromptToOpen::Run(TPixolanView& view) {
    const TChosenFile file = AskFile(*this, view, ForLayers(DialogTitle, LockToQZN));
    if (!file.Name.isEmpty())
        Open(view, {file.Name, file.Frame, /*AsLayers=*/true});
    return false;
}

constinit const TViewCommand TPixolanViewLayersSave::Row{
    .image = 8, .shortcut = "Ctrl+S", .caption = PXMsg_Save, .hint = PXMsg_SaveChangesToThisImageToFile};

// If all layers have been deleted, a blank pixel would replace the file.
bool TPixolanViewLayersSave::CanRun(TPixolanView& view) {
    return HasSomethingToSave(view) && !view.IO().Params().Filename.isEmpty() &&
           (!EnableOnlyWhenChanged || view.Modified());
}

bool TPixolanViewLayersSave::Run(TPixolanView& view) {
    return SaveBack(view, IsPictureWithoutLayers(view) ? ForPictures({}, TypeOfPicture(view)) : ForLayers(),
                    AutoSaveMerged ? TMerging::IfAgreed : TMerging::Never);
}

constinit const TViewCommand TPixolanViewLayersPromptToSave::Row{.image = 9,
                                                                 .shortcut = "Ctrl+Alt+S",
                                                                 .caption = {PXMsg_SaveAs, "..."},
                                                                 .hint = PXMsg_SaveThisImageToANewFilename};

bool TPixolanViewLayersPromptToSave::CanRun(TPixolanView& view) {
    return HasSomethingToSave(view);
}

bool TPixolanViewLayersPromptToSave::Run(TPixolanView& view) {
    TDialogOptions options = ForLayers(DialogTitle, LockToQZN);
    if (!LockToQZN && (OffersOwnType || IsPictureWithoutLayers(view)))
        options.DefaultFileType = TypeOfPicture(view);
    return SaveAs(view, options, AutoSaveMerged ? TMerging::IfAgreed : TMerging::Never);
}

}
