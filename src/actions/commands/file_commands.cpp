// Opening and saving, of pictures and of layers.
#include <QFileInfo>

#include "actions/commands/prompts.h"
#include "actions/commands/write_back.h"
#include "actions/pxxActionsLayers.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "pdf/pdf_viewer.h"
#include "platform/controls/messages.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

using TDialogOptions = TPixolanIO::TFileDialogOptions;

struct TWorkResult {
    TPXWorkOutcome Outcome;
    QString FileName;              // what the parameters named when the work ended
    bool ChangedMeanwhile = false; // the view, while the work ran in the background
};

// Hands on the result of a work that the view's IO component does in the background. A child of the view.
class TAwaitedWork : public QObject {
public:
    TAwaitedWork(TPixolanView& view, std::function<void(const TWorkResult&)> then)
        : QObject(&view), fView(view), fThen(std::move(then)),
          fReceiver([this](const TMessage&) { Settle(); }),
          fSubscription(view.RegisterBitmapChangeEvent([this](TPXView&, TPXChangeType change) {
              fChanged = fChanged || change == pxctImageChange;
          })) {}

    // For the worker. The message arrives just behind the work's finish notice.
    std::function<void(TPXWorkOutcome)> Follower() {
        return [&io = fView.IO(), result = fResult, number = fReceiver.Number()](TPXWorkOutcome outcome) {
            *result = {outcome, io.Params().Filename};
            PostControlMessage(number, {});
        };
    }

    void SettleAtOnce(bool done) {
        *fResult = {done ? TPXWorkOutcome::Done : TPXWorkOutcome::Failed, fView.IO().Params().Filename};
        fChanged = false;
        Settle();
    }

private:
    void Settle() {
        fView.RemoveBitmapChangeEvent(fSubscription);
        deleteLater();
        const auto then = std::move(fThen);
        try {
            then({fResult->Outcome, fResult->FileName, fChanged});
        } catch (const EControlDestroyed&) {
        }
    }

    TPixolanView& fView;
    std::function<void(const TWorkResult&)> fThen;
    std::shared_ptr<TWorkResult> fResult = std::make_shared<TWorkResult>();
    bool fChanged = false;
    TMessageReceiver fReceiver;
    void* fSubscription;
};

void RunFileWork(TPXAction& action, TPixolanView& view, const std::function<bool()>& work,
                 std::function<void(const TWorkResult&)> then) {
    const QPointer<TAwaitedWork> awaited = new TAwaitedWork(view, std::move(then));
    const QPointer<TPXAction> self(&action);
    bool accepted = false, inLine = false;
    view.IO().SetAborting(false);
    try {
        inLine = view.IO().FollowWork([&] { accepted = work(); }, awaited->Follower());
    } catch (const std::exception&) {
    }
    if (awaited && !inLine)
        awaited->SettleAtOnce(accepted && !view.IO().Aborting());
    if (!awaited || !self)
        throw EControlDestroyed{};
}

// The answer of these two is the component's `Aborting`, which may come later.
bool Load(TPixolanView& view, const QString& fileName) {
    view.IO().LoadFromFile(fileName, true);
    return true;
}

bool Write(TPixolanView& view, const QString& fileName) {
    view.IO().SaveToFile(fileName, 0);
    return true;
}

bool Import(TPixolanView& view, const QString& fileName) {
    if (view.LayersImport(fileName, false, 0) < 0)
        return false;
    // Name and metadata are still those of the former picture, whose file Save would overwrite.
    view.IO().Params().ReadFrom({}, 0, [] {});
    return true;
}

// A file of such a type is more than the one picture that can be made of it.
bool HoldsLayers(const QString& fileName) {
    const TIOFileType type = GetBuiltinFileTypeByExtension(fileName, elWithRegistry);
    return type == ioPDF || type == ioPSD || type == ioPXN || type == ioSVG;
}

bool WriteLayers(TPixolanView& view, const QString& fileName, bool mayMerge) {
    if (!mayMerge || view.LayersCount() == 1 || HoldsLayers(fileName))
        return Write(view, fileName);
    if (!view.LayersSaveMergedTo(fileName, false))
        return false;
    // The next Save must not go to the photograph that this copy was to spare. A file of layers stays the
    // document.
    if (TIOParams& params = view.IO().Params(); !HoldsLayers(params.Filename)) {
        params.Filename = fileName;
        params.FileType = GetBuiltinFileTypeByExtension(fileName, elWithRegistry);
    }
    return true;
}

TDialogOptions ForPictures(const QString& title = {}, TIOFileType preferred = -1, TIOFileType only = -1) {
    return {
        .Title = title, .DefaultFileType = preferred, .LimitToFileType = only, .ShowFormats = pxsfImagesOnly};
}

TDialogOptions ForLayers(const QString& title = {}, bool onlyLayersFiles = false) {
    return {.Title = title,
            .DefaultFileType = ioPXN,
            .LimitToFileType = onlyLayersFiles ? ioPXN : -1,
            .ShowFormats = pxsfLayerFormatsPriority};
}

// The frames of an animation are often painted over one another: a change would then show in the later ones.
bool NextGifFrameDepends(const QString& fileName, int index) {
    TPXBitmap frame;
    TIOParams params;
    const auto fillsScreen = [&](int which) {
        params.GIF_RAWLoad = true;
        return frame.Read(fileName + "::" + QString::number(which), &params) && params.GIF_XPos == 0 &&
               params.GIF_YPos == 0 && frame.Width() >= params.GIF_WinWidth &&
               frame.Height() >= params.GIF_WinHeight;
    };
    if (fillsScreen(index) && params.GIF_Action == ioGIF_DrawBackground)
        return false;
    return !fillsScreen(index + 1) || frame.HasAlphaChannel(true) || params.GIF_Action == ioGIF_RestorePrev;
}

// How the picture can go back into the file that it came from without harm to what else is there.
enum class TWayBack : uint8_t { None, WholeFile, TiffPage, GifFrame };

TWayBack WayBack(TPixolanView& view, const QString& fileName) try {
    // An address, a member of an archive and a file on a camera stand in no folder.
    if (fileName.isEmpty() || !QFileInfo(QFileInfo(fileName).path()).isDir())
        return TWayBack::None;
    const TIOFileType loaded = view.IO().Params().FileType,
                      named = GetBuiltinFileTypeByExtension(fileName, elWithRegistry);
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(named != 0 ? named : loaded);
    if (!format || !format->WriteFunction || loaded == ioRAW || IsUncountedAnimation(fileName))
        return TWayBack::None;
    const bool holdsAllPages = view.IsPdfViewerEnabled() && view.PdfViewer().DocValid();
    const TPixolanIO::TPictureSource& source = view.IO().PictureSource;
    if (!holdsAllPages && source.FileName == fileName && HoldsLayers(fileName))
        return TWayBack::None;
    const int count = holdsAllPages ? 1 : GetFileImageCount(fileName),
              index = view.IO().Params().ImageIndex();
    if (count <= 1)
        return TWayBack::WholeFile;
    // An open dialog sets the index for the file that it has chosen, whether or not that is loaded.
    if (source.FileName != fileName || source.ImageIndex != index)
        return TWayBack::None;
    const TIOFileType found = DetectFileFormat(fileName, dmContent);
    if (found == ioGIF && (index == count - 1 || !NextGifFrameDepends(fileName, index)))
        return TWayBack::GifFrame;
    return found == ioTIFF ? TWayBack::TiffPage : TWayBack::None;
} catch (const EPlatformError&) {
    return TWayBack::None;
}

bool ReplacePage(TPixolanView& view, const QString& fileName, TWayBack way) {
    way == TWayBack::TiffPage ? view.IO().ReplaceFileTIFF(fileName) : view.IO().ReplaceFileGIF(fileName);
    return true;
}

}

void TPixolanViewFileAction::Open(TPixolanView& view, const QString& fileName,
                                  const std::function<bool()>& load) {
    view.IO().WaitThreads(false);
    const QString formerName = view.IO().Params().Filename;
    RunFileWork(*this, view, load,
                [self = QPointer(this), &view, fileName, formerName](const TWorkResult& result) {
                    const bool done = result.Outcome == TPXWorkOutcome::Done;
                    // What could be read of a damaged file has replaced the picture too.
                    if (done || result.FileName != formerName)
                        ForgetUndoSteps(view);
                    if (result.Outcome == TPXWorkOutcome::Failed)
                        TellNotLoaded();
                    if (!done || !self)
                        return;
                    self->fFilename = fileName;
                    self->NotifyWithoutChange(view);
                });
}

void TPixolanViewFileAction::Save(TPixolanView& view, const QString& fileName, bool mayMerge) {
    const bool writesAll = mayMerge || view.LayersCount() == 1 || HoldsLayers(fileName);
    RunFileWork(
        *this, view, [&] { return WriteLayers(view, fileName, mayMerge); },
        [self = QPointer(this), &view, fileName, writesAll](const TWorkResult& result) {
            if (result.Outcome != TPXWorkOutcome::Done)
                return TellNotSaved(fileName);
            if (HoldsLayers(fileName) && view.IO().ThreadsCount() == 0)
                view.IO().PictureSource = {};
            if (writesAll && !result.ChangedMeanwhile)
                view.SetModified(false);
            if (self)
                self->fFilename = fileName;
        });
}

bool TPixolanViewFileAction::SaveAs(TPixolanView& view, const TDialogOptions& options, bool mayMerge) {
    const QString name = Guarded(view, [&] { return view.IO().ExecuteSaveDialog(options); });
    if (!name.isEmpty())
        Save(view, name, mayMerge);
    return !name.isEmpty();
}

bool TPixolanViewFileAction::SaveBack(TPixolanView& view, TDialogOptions options, bool mayMerge) {
    // Name and page are those of the picture that is still on its way.
    view.IO().WaitThreads(false);
    const QString name = view.IO().Params().Filename;
    const TWayBack way = WayBack(view, name);
    // A page is replaced by one picture, not by layers.
    if (way == TWayBack::None || (way != TWayBack::WholeFile && view.LayersCount() > 1))
        return SaveAs(view, options, mayMerge);
    if (way == TWayBack::WholeFile) {
        Save(view, name, mayMerge);
        return true;
    }
    options.Title = FormatText("Unable to save to %s", name);
    RunFileWork(
        *this, view, [&] { return ReplacePage(view, name, way); },
        [self = QPointer(this), &view, name, options](const TWorkResult& result) {
            if (result.Outcome == TPXWorkOutcome::Failed && self)
                return void(self->SaveAs(view, options, false));
            if (result.Outcome != TPXWorkOutcome::Done)
                return TellNotSaved(name);
            if (!result.ChangedMeanwhile)
                view.SetModified(false);
            if (self)
                self->fFilename = name;
        });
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
        Open(view, file.Name, [&] { return Load(view, file.Name + "::" + QString::number(file.Frame)); });
    return false; // `Open` tells the owner, when the picture is there
}

constinit const TViewCommand TPixolanViewSave::Row{.image = 8,
                                                   .shortcut = "Ctrl+S",
                                                   .needs = {iapRequiresImage, iapSupportsPdfViewer},
                                                   .caption = PXMsg_Save,
                                                   .hint = PXMsg_SaveChangesToThisImageToFile};

bool TPixolanViewSave::CanRun(TPixolanView& view) {
    if (!EnableOnlyWhenChanged)
        return true;
    if (!view.IsPdfViewerEnabled())
        return view.Modified();
    const TPXPdfViewer& viewer = view.PdfViewer();
    return viewer.DocModified() || viewer.PageModified() || viewer.FormModified();
}

bool TPixolanViewSave::Run(TPixolanView& view) {
    if (!ViewEnabled(view))
        return false;
    // The IO component writes the current picture: that of an upper layer must not take the photograph's
    // place.
    SaveBack(view, ForPictures(), view.LayersCurrent() > 0 && view.IsPXBitmapValid(true));
    return true;
}

constinit const TViewCommand TPixolanViewPromptToSave::Row{.image = 9,
                                                           .shortcut = "Ctrl+Alt+S",
                                                           .needs = {iapRequiresImage, iapSupportsPdfViewer},
                                                           .caption = {PXMsg_SaveAs, "..."},
                                                           .hint = PXMsg_SaveThisImageToANewFilename};

bool TPixolanViewPromptToSave::Run(TPixolanView& view) {
    SaveAs(view, ForPictures(DialogTitle, DefaultFilter, LimitToFileType), false);
    return true;
}

// ---- Layers -----------------------------------------------------------------------------------------------

constinit const TViewCommand TPixolanViewLayersPromptToOpen::Row{
    .image = 7, .shortcut = "Ctrl+O", .caption = {PXMsg_OpenFile, "..."}, .hint = PXMsg_LoadAnImageFromFile};

bool TPixolanViewLayersPromptToOpen::Run(TPixolanView& view) {
    const QString name = AskFile(*this, view, ForLayers(DialogTitle, LockToQZN)).Name;
    const bool isLayersFile = GetBuiltinFileTypeByExtension(name, elBuiltin) == ioPXN;
    if (!name.isEmpty())
        Open(view, name, [&] { return isLayersFile ? Load(view, name) : Import(view, name); });
    return false;
}

constinit const TViewCommand TPixolanViewLayersSave::Row{
    .image = 8, .shortcut = "Ctrl+S", .caption = PXMsg_Save, .hint = PXMsg_SaveChangesToThisImageToFile};

bool TPixolanViewLayersSave::CanRun(TPixolanView& view) {
    return !view.IO().Params().Filename.isEmpty() && (!EnableOnlyWhenChanged || view.Modified());
}

bool TPixolanViewLayersSave::Run(TPixolanView& view) {
    return SaveBack(view, ForLayers(), AutoSaveMerged);
}

constinit const TViewCommand TPixolanViewLayersPromptToSave::Row{.image = 9,
                                                                 .shortcut = "Ctrl+Alt+S",
                                                                 .caption = {PXMsg_SaveAs, "..."},
                                                                 .hint = PXMsg_SaveThisImageToANewFilename};

bool TPixolanViewLayersPromptToSave::Run(TPixolanView& view) {
    return SaveAs(view, ForLayers(DialogTitle, LockToQZN), AutoSaveMerged);
}

}
