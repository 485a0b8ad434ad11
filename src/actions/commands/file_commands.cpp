// Opening and saving, of pictures and of layers.
#include <QFileInfo>
#include <QTimer>

#include "actions/commands/prompts.h"
#include "actions/pxxActionsLayers.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "pdf/pdf_viewer.h"

namespace pixolan {

namespace {

using TDialogOptions = TPixolanIO::TFileDialogOptions;

// Hands on the outcome of a work that the view's IO component does in the background. A child of the view.
class TAwaitedWork : public QTimer {
public:
    TAwaitedWork(TPixolanView& view, std::function<void(bool done)> then)
        : QTimer(&view), fView(view), fThen(std::move(then)) {
        callOnTimeout(this, [this] {
            if (fView.IO().ThreadsCount() == 0)
                Settle();
        });
        start(10);
    }

    // The component knows the outcome of its last work only, so this comes before it gets another.
    static void SettleAll(TPixolanView& view) {
        for (QObject* child : QObjectList(view.children()))
            if (auto* work = dynamic_cast<TAwaitedWork*>(child); work && work->isActive())
                return work->Settle();
    }

private:
    void Settle() {
        stop();
        deleteLater();
        fView.IO().WaitThreads(false);
        const auto then = std::move(fThen);
        then(!fView.IO().Aborting());
    }

    TPixolanView& fView;
    std::function<void(bool)> fThen;
};

void RunFileWork(TPXAction& action, TPixolanView& view, const std::function<bool()>& work,
                 std::function<void(bool done)> then) {
    action.Guarded(view, [&] { TAwaitedWork::SettleAll(view); });
    view.IO().SetAborting(false);
    const bool accepted = action.Guarded(view, [&] {
        try {
            return work();
        } catch (const std::exception&) {
            return false;
        }
    });
    if (accepted && view.IO().ThreadsCount() > 0)
        new TAwaitedWork(view, std::move(then));
    else
        then(accepted && !view.IO().Aborting());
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

bool NeedsMerging(TPixolanView& view, const QString& fileName) {
    const TIOFileType type = GetBuiltinFileTypeByExtension(fileName, elWithRegistry);
    return view.LayersCount() > 1 && type != ioPDF && type != ioPSD && type != ioPXN && type != ioSVG;
}

bool WriteLayers(TPixolanView& view, const QString& fileName, bool mayMerge) {
    return mayMerge && NeedsMerging(view, fileName) ? view.LayersSaveMergedTo(fileName, false)
                                                    : Write(view, fileName);
}

QString AskSaveName(TPXAction& action, TPixolanView& view, const TDialogOptions& options) {
    return action.Guarded(view, [&] { return view.IO().ExecuteSaveDialog(options); });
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
    if (!format || !format->WriteFunction || loaded == ioRAW)
        return TWayBack::None;
    const bool holdsAllPages = view.IsPdfViewerEnabled() && view.PdfViewer().DocValid();
    const int count = holdsAllPages ? 1 : GetFileImageCount(fileName),
              index = view.IO().Params().ImageIndex();
    if (count <= 1)
        return TWayBack::WholeFile;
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
    const QString formerName = view.IO().Params().Filename;
    RunFileWork(*this, view, load, [self = QPointer(this), &view, fileName, formerName](bool done) {
        // What could be read of a damaged file has replaced the picture too.
        if ((done || view.IO().Params().Filename != formerName) && view.Proc().AutoUndo()) {
            view.Proc().ClearAllUndo();
            view.Proc().ClearAllRedo();
        }
        if (!done)
            return TellNotLoaded();
        if (!self)
            return;
        self->fFilename = fileName;
        self->NotifyWithoutChange(view);
    });
}

void TPixolanViewFileAction::Save(TPixolanView& view, const QString& fileName,
                                  const std::function<bool()>& save) {
    RunFileWork(*this, view, save, [self = QPointer(this), &view, fileName](bool done) {
        if (!done)
            return TellNotSaved(fileName);
        view.SetModified(false);
        if (self)
            self->fFilename = fileName;
    });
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
    QString name = view.IO().Params().Filename;
    const TWayBack way = WayBack(view, name);
    // The IO component writes the current picture: that of an upper layer must not take the photograph's
    // place.
    const bool upperLayer = view.LayersCurrent() > 0 && view.IsPXBitmapValid(true);
    const bool onePage = (way == TWayBack::TiffPage || way == TWayBack::GifFrame) && !upperLayer;
    if (way != TWayBack::WholeFile && !onePage)
        name = AskSaveName(*this, view, ForPictures());
    if (!name.isEmpty())
        Save(view, name,
             [&] { return onePage ? ReplacePage(view, name, way) : WriteLayers(view, name, upperLayer); });
    return true;
}

constinit const TViewCommand TPixolanViewPromptToSave::Row{.image = 9,
                                                           .shortcut = "Ctrl+Alt+S",
                                                           .needs = {iapRequiresImage, iapSupportsPdfViewer},
                                                           .caption = {PXMsg_SaveAs, "..."},
                                                           .hint = PXMsg_SaveThisImageToANewFilename};

bool TPixolanViewPromptToSave::Run(TPixolanView& view) {
    const QString name = AskSaveName(*this, view, ForPictures(DialogTitle, DefaultFilter, LimitToFileType));
    if (!name.isEmpty())
        Save(view, name, [&] { return Write(view, name); });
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
    QString name = view.IO().Params().Filename;
    const TWayBack way = WayBack(view, name);
    // A page is replaced by one picture, not by merged layers.
    const bool onePage = (way == TWayBack::TiffPage || way == TWayBack::GifFrame) && view.LayersCount() == 1;
    if (way != TWayBack::WholeFile && !onePage)
        name = AskSaveName(*this, view, ForLayers());
    if (name.isEmpty())
        return false;
    Save(view, name,
         [&] { return onePage ? ReplacePage(view, name, way) : WriteLayers(view, name, AutoSaveMerged); });
    return true;
}

constinit const TViewCommand TPixolanViewLayersPromptToSave::Row{.image = 9,
                                                                 .shortcut = "Ctrl+Alt+S",
                                                                 .caption = {PXMsg_SaveAs, "..."},
                                                                 .hint = PXMsg_SaveThisImageToANewFilename};

bool TPixolanViewLayersPromptToSave::Run(TPixolanView& view) {
    const QString name = AskSaveName(*this, view, ForLayers(DialogTitle, LockToQZN));
    if (name.isEmpty())
        return false;
    Save(view, name, [&] { return WriteLayers(view, name, AutoSaveMerged); });
    return true;
}

}
