// A small image editor made of the library's parts, to try them by hand or by script.
//
//   workbench [--hover] [--zoom PERCENT] [--sample-layers] [--navigator] [--play] [FILE | FOLDER]
//   workbench --bare | --mode NAME... [...]
//
// The second form shows the view alone. Modes are named as in the code: miSelect, mlMoveLayers... There
// Ctrl+Z undoes, Ctrl+Y redoes, Ctrl+D deselects. After each change of the selection or of a layer by the
// user a line about it goes to the standard output.
#include <QAbstractEventDispatcher>
#include <QCloseEvent>
#include <QCommandLineParser>
#include <QDir>
#include <QDockWidget>
#include <QHBoxLayout>
#include <QLabel>
#include <QMainWindow>
#include <QMenuBar>
#include <QMessageBox>
#include <QShortcut>
#include <QStatusBar>
#include <QTextStream>

#include "actions/menus/button_icons.h"
#include "actions/pxxActionsFolder.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxMenus.h"
#include "actions/pxxToolbars.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/desktop/file_names.h"
#include "foundation/startup.h"
#include "io/pixolanio.h"
#include "layers/pxxRichEdit.h"
#include "multiview/layer_mview.h"
#include "multiview/pxxFolderMView.h"
#include "pdf/pdf_viewer.h"
#include "platform/controls/application.h"

using namespace pixolan;

namespace {

// In the order of their ordinals.
const QStringList GeneralModes =
    QString("miZoom miScroll miMovingScroll miSelect miSelectPolygon miSelectCircle miSelectZoom "
            "miSelectMagicWand "
            "miSelectLasso miSelectChromaKey miCropTool miBrushTool miCloneTool miRotateTool miColorFill "
            "miAlphaFill "
            "miMeasureLength miMeasureRect miMeasureEllipse miMeasurePath miMeasureAngle miColorPicker "
            "miRetouchTool "
            "miSmoothZoom miAdjustBlackWhite miPdfSelectText miPdfSelectRgn miDblClickZoom miTransformTool "
            "miPdfSelectObject miPdfSelectAnnotation miSpaceBarToScroll")
        .split(' ');
// Each name's position is cast to a TPXMouseInteractLayerItem, so the order must match that enum:
// mlResizeLayers at index 1 becomes item 1. Each piece but the last ends in a blank; without it
// two names would fuse and later ones would move down by one.
const QStringList LayerModes =
    QString(
        "mlMoveLayers mlResizeLayers mlRotateLayers mlCreateImageLayers mlCreateShapeLayers "
        "mlCreateLineLayers "
        "mlCreatePolylineLayers mlCreateAngleLayers mlCreateTextLayers mlClickCreateLineLayers "
        "mlClickCreatePolylineLayers mlDrawCreatePolylineLayers mlClickCreateAngleLayers mlEditLayerPoints")
        .split(' ');

// Collects the names in two local sets and hands them to the view only when all are known, so an
// unknown name returns false and leaves the view's modes as they were.
bool SetModes(TPixolanView& view, const QStringList& names) {
    TPXMouseInteract general;
    TPXMouseInteractLayers layers;
    for (const QString& name : names) {
        if (GeneralModes.contains(name))
            general.Include(TPXMouseInteractItem(GeneralModes.indexOf(name)));
        else if (LayerModes.contains(name))
            layers.Include(TPXMouseInteractLayerItem(LayerModes.indexOf(name)));
        else
            return false;
    }
    // Both sets are replaced, even if one stayed empty: with miSelect alone, no layer mode remains
    // on.
    view.SetMouseInteractGeneral(general);
    view.SetMouseInteractLayers(layers);
    return true;
}

// Adds an image, an ellipse, a line and a text, which lie apart from each other. The tile is
// yellow in one corner, so that a turn or a flip of it can be seen.
void AddSampleLayers(TPixolanView& view) {
    TPXBitmap tile(120, 80, clTeal);
    tile.FillRect(0, 0, 59, 39, clYellow);
    view.LayersAdd(tile, 40, 40);
    view.LayersAdd(pxsEllipse, TRect{220, 40, 340, 140}, clNavy, 3, clAqua);
    view.LayersAdd(TPoint{40, 200}, TPoint{180, 260}, clRed, 4);
    view.LayersAdd(QStringLiteral("Text layer"), 24, clBlack, QStringLiteral("Arial"), TFontStyles{}, 220,
                   200);
}

// The handlers capture nothing and work on the sender they are given. Qt::endl flushes, so a
// script that reads from a pipe gets each line at once.
void ReportChanges(TPixolanView& view) {
    view.OnSelectionChange = [](TPixolanView& sender) {
        const TPXRectangle box = sender.SelectedRect();
        QTextStream(stdout)
            << QString("selection %1 %2 %3 %4").arg(box.x).arg(box.y).arg(box.width).arg(box.height)
            << Qt::endl;
    };
    // Prints index, left, top, width, height and angle. If the tile of the sample layers, being
    // layer 1, is moved to 50, 40, the line is "layer 1 50 40 120 80 0". Other events, such as
    // those for selecting, print nothing.
    view.OnLayerNotify = [](TPixolanView& sender, int index, TPXLayerEvent event) {
        if (event != pxlMoved && event != pxlResized && event != pxlRotated)
            return;
        const TPXLayer& layer = sender.GetLayer(index);
        QTextStream(stdout) << "layer " << index << ' ' << layer.PosX() << ' ' << layer.PosY() << ' '
                            << layer.Width() << ' ' << layer.Height() << ' ' << layer.Rotate() << Qt::endl;
    };
}

// The window owns the shortcuts, whose lambdas keep a reference to the view, so the view must live
// as long as the window. In main it is a child of that window.
void AddKeys(QWidget& window, TPixolanView& view) {
    new QShortcut(QKeySequence("Ctrl+Z"), &window, [&] { view.Proc().Undo(true); });
    new QShortcut(QKeySequence("Ctrl+Y"), &window, [&] { view.Proc().Redo(true); });
    new QShortcut(QKeySequence("Ctrl+D"), &window, [&] { view.Deselect(); });
}

// Replaces the picture, its layers and the undo history. The layers are cleared before the file is
// read, so a caller who might still want the old picture has to ask first, as Open does. After a
// failure the view stays with its layers cleared and its wheel set for the new kind of file.
bool Load(TPixolanView& view, const QString& fileName) {
    view.LayersClear(false);
    const bool isDocument = FileHasExt(fileName, ".pdf");
    // The extension alone decides, and it must do so before loading, as the viewer has to be on
    // when the document is read. In a document the wheel scrolls and its alternative zooms; in a
    // picture the wheel zooms and the alternative does nothing.
    view.PdfViewer().SetEnabled(isDocument);
    view.MouseWheelParams.Action = isDocument ? pxmwVScroll : pxmwZoom;
    view.MouseWheelParamsAlt.Action = isDocument ? pxmwZoom : pxmwNone;
    if (!view.IO().LoadFromFile(fileName, true))
        return false;
    // Steps of the former picture must not be undone into the new one, and a file just loaded has
    // nothing to save.
    view.Proc().ClearAllUndo();
    view.Proc().ClearAllRedo();
    view.SetModified(false);
    return true;
}

// A folder at the left, the picture in the middle, its layers at the right, notes below.
class TEditorWindow : public QMainWindow {
public:
    // The window becomes the owner of center, which holds the view. The folder list and the notes
    // already exist when the body runs, since their member initializers create them; the Add
    // functions then put them into docks.
    TEditorWindow(TPixolanView& view, QWidget& center) : fView(view) {
        resize(1260, 820);
        setCentralWidget(&center);
        view.SetBorder(false);
        view.SetBackground(0x585858);
        // The background is a layer too, but its menu is that of the picture.
        view.OnContextPopup = [&view](auto&&...) {
            // Chosen anew at each request, so that the menu follows the current layer. Layer 0 is
            // the background.
            view.PopupMenus = {pxvEditing, pxvSelection, pxvPdfEditing};
            if (view.LayersCurrent() > 0)
                view.PopupMenus.Include(pxvLayerSelection);
            return false;
        };
        view.SetAutoToolbars({pxvSelection, pxvLayerSelection});
        AddToolbars();
        AddFolder();
        AddLayerList();
        AddNotes();
        AddMenus();
        AddStatusBar();
    }

    TPXRichEdit& Notes() { return fNotes; }
    // Shows a folder itself, or the folder of a file with that file selected. Started in /tmp,
    // "pics/a.png" becomes the folder /tmp/pics. The folder is set first, because the index is
    // looked up in its list.
    void Browse(const QString& path) {
        const QFileInfo file(path);
        fFolder.SetFolder(file.isDir() ? file.absoluteFilePath() : file.absolutePath());
        fFolder.SetSelectedImage(fFolder.FilenameToIndex(file.absoluteFilePath()));
    }

protected:
    void closeEvent(QCloseEvent* event) override {
        // A refused event keeps the window open. If the user cancels for the picture, the && skips
        // the question about the notes.
        event->setAccepted(MayDiscardPicture() && MayDiscardNotes());
    }

private:
    // They bring the keys, too. Pictures are saved by the commands for layers, which write all that is seen.
    void AddToolbars() {
        // Returns the toolbar, so that the first one can get handlers. The title is what the main
        // window's own context menu lists it by.
        const auto add = [this](const QString& title, TPixolanViewButtons buttons) {
            auto* toolbar = new TPixolanViewToolbar(this);
            toolbar->setWindowTitle(title);
            toolbar->SetAttachedPixolanView(&fView);
            toolbar->SetButtons(buttons);
            toolbar->setMinimumHeight(39); // a document leaves some empty
            addToolBar(toolbar);
            return toolbar;
        };
        // The starting set is that of the library's image toolbar. Its tools are split off into a
        // toolbar of their own, and saving is exchanged for the commands that write layers.
        const TPixolanViewButtons editing = PXGlobalSettings().ImageEditingToolbar().Buttons();
        const TPixolanViewButtons tools{ivbImageEditTools};
        TPixolanViewToolbar* picture =
            add("Picture",
                editing - tools - TPixolanViewButtons{ivbImageSave} +
                    TPixolanViewButtons{ivbLayersOpenSave, ivbImageSeek, ivbImagePrint, ivbMouseMeasure});
        // The set has no ivbImageSave, yet a PDF document is saved by just these two commands. So
        // they are let in while the PDF viewer is on; include is only ever raised here, not
        // cleared.
        picture->OnAddButton = [this](void*, int, int id, bool& include) {
            include = include || (fView.IsPdfViewerEnabled() && (id == SaveID || id == SaveAsID));
        };
        // The assignment inside the condition is meant: handled becomes true for the open command
        // alone. That one goes through AskAndOpen, which asks about unsaved changes and moves the
        // folder list along.
        picture->OnActionExecute = [this](void*, int id, bool& handled) {
            if ((handled = id == OpenID))
                AskAndOpen();
        };
        addToolBarBreak();
        add("Tools", tools + TPixolanViewButtons{ivbMouseLayerEditing});
        add("Layers",
            {ivbLayersEdit, ivbLayersEditCurrent, ivbLayersGroup, ivbLayersMoveAndAlign, ivbLayersPropsDlg});
    }

    // Puts an optional toolbar above the control, which gets all the remaining height by its
    // stretch of 1. The layouts make both of them children of the dock's page, so they are deleted
    // with the window.
    QDockWidget* AddDock(const QString& title, Qt::DockWidgetArea area, QToolBar* toolbar, QWidget& control) {
        auto* dock = new QDockWidget(title, this);
        auto* page = new QWidget;
        auto* rows = new QVBoxLayout(page);
        rows->setContentsMargins({});
        rows->setSpacing(0);
        if (toolbar)
            rows->addWidget(toolbar);
        rows->addWidget(&control, 1);
        dock->setWidget(page);
        addDockWidget(area, dock);
        return dock;
    }

    void AddFolder() {
        auto* toolbar = new QToolBar;
        // Captures the local toolbar pointer by reference, so it may be called only until
        // AddFolder returns.
        const auto add = [&](QAction* action, int icon) {
            action->setIcon(ButtonIcon(ImageIndexOf(icon), *toolbar, toolbar->iconSize().width(), 0));
            toolbar->addAction(action);
        };
        auto* choose = new QAction("Choose Folder...", this);
        connect(choose, &QAction::triggered, [this] {
            // The dialog starts from the current folder and changes the variable in place. If it
            // returns false, the list stays where it is.
            if (QString folder = fFolder.Folder(); BrowseForFolder({}, folder))
                fFolder.SetFolder(folder);
        });
        add(choose, 2017);
        add(new TPXFolderMViewOpenParentFolder(this), 2095);
        add(new TPXFolderMViewRefreshFileList(this), 2094);
        // The dock has to be added before resizeDocks can give it a width.
        QDockWidget* dock = AddDock("Folder", Qt::LeftDockWidgetArea, toolbar, fFolder);
        resizeDocks({dock}, {250}, Qt::Horizontal);
        auto* name = new QLabel;
        toolbar->addWidget(name);
        // A label normally asks for the width of its whole text. The minimum of 1 lets a long
        // folder name be cut off instead of widening the dock; the tooltip has the full path.
        name->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
        name->setMinimumWidth(1);
        fFolder.SetBorder(false);
        fFolder.SetModernStyling(true, 110, 110);
        fFolder.SetAutoRefresh(true);
        fFolder.AutoAdjustStyle = fFolder.SelectedImageAlwaysVisible = true;
        fFolder.PopupMenus = {pxmvDefault, pxmvSelection};
        // Set before main calls Browse, so the first folder gets its name shown as well.
        fFolder.OnFolderChanged = [name](TPixolanFolderMView& folder) {
            name->setText(' ' + QDir(folder.Folder()).dirName());
            name->setToolTip(folder.Folder());
        };
        // After the click, which a question would interrupt.
        fFolder.OnImageSelect = [this](TPXCustomMView&, int idx) {
            // The file name is taken now and not when the queued call runs, since the list
            // refreshes itself and the index could mean another file by then. With the window as
            // the context, Qt drops the call if the window is gone.
            QMetaObject::invokeMethod(
                this, [this, file = fFolder.ImageFileName(idx)] { Open(file); }, Qt::QueuedConnection);
        };
    }

    void AddLayerList() {
        auto& list = *new TPixolanLayerMView;
        list.SetBorder(false);
        list.SetModernStyling();
        list.SetStyle(pxmsFlatAndWide);
        list.SetEnableMultiSelect(true);
        list.PopupMenus = {pxmvDefault, pxmvSelection};
        // The list shows and selects the layers of this view, which must be attached for that.
        list.SetAttachedPixolanView(&fView);
        resizeDocks({AddDock("Layers", Qt::RightDockWidgetArea, nullptr, list)}, {270}, Qt::Horizontal);
    }

    void AddNotes() {
        TFont font;
        font.SetName("Arial");
        font.SetSize(11);
        fNotes.SetFont(font);
        // Comes after the font, so that setting it can't count as a change that would have to be
        // saved.
        fNotes.SetModified(false);
        auto* toolbar = new TPXRichEditToolbar;
        toolbar->SetAttachedRichEdit(&fNotes);
        toolbar->SetButtons(toolbar->Buttons() - TPXRichEditButtons{irbRichEditClipboard, irbObjects} +
                            TPXRichEditButtons{irbRichEditOpen, irbRichEditSave});
        // True stops the toolbar from opening other notes over unsaved ones. The question is asked
        // for this one command only, as the && ends early for the others.
        toolbar->OnActionExecute = [this](void*, int id, bool& handled) {
            handled = id == OpenNotesID && !MayDiscardNotes();
        };
        // Gives the lower corners to the sides: the folder and the layers take the full height,
        // and the notes lie below the picture only.
        setCorner(Qt::BottomLeftCorner, Qt::LeftDockWidgetArea);
        setCorner(Qt::BottomRightCorner, Qt::RightDockWidgetArea);
        resizeDocks({AddDock("Notes", Qt::BottomDockWidgetArea, toolbar, fNotes)}, {140}, Qt::Vertical);
    }

    // What they offer depends on the view, so they are filled as they open.
    void AddMenus() {
        // The inner lambda copies the menu pointer, the buttons and the function, because it runs
        // long after AddMenus has returned. The extra function comes after the filling, so it can
        // take entries away as well as add some.
        const auto add = [this](const QString& title, TPixolanViewButtons buttons,
                                std::function<void(QMenu&)> more = {}) {
            QMenu* menu = menuBar()->addMenu(title);
            connect(menu, &QMenu::aboutToShow, [=, this] {
                BuildViewPopupMenu(*menu, fView, buttons, 0);
                if (more)
                    more(*menu);
            });
        };
        add("&File", {ivbImageSave, ivbLayersOpenSave, ivbImagePrint}, [this](QMenu& menu) {
            // actions() returns a copy of the list, so an entry may be deleted while the loop
            // runs; a deleted QAction leaves its menu by itself.
            for (QAction* item : menu.actions()) {
                const int id = TCustomPixolanToolbar::ButtonID(*item);
                // The menu gets an open command of its own below. Saving the plain picture is left
                // to documents, as in the toolbar.
                if (id == OpenLayersID || (!fView.IsPdfViewerEnabled() && (id == SaveID || id == SaveAsID)))
                    delete item;
            }
            // A child of the menu, made anew at each opening. It goes before the first entry, so
            // the groups above must leave at least one.
            auto* open = new QAction(ButtonIcon(ImageIndexOf(2017), menu, 16, 0), "&Open...", &menu);
            connect(open, &QAction::triggered, [this] { AskAndOpen(); });
            menu.insertAction(menu.actions().front(), open);
            menu.addSeparator();
            // Goes by close, so that closeEvent asks about unsaved changes here too.
            menu.addAction("&Quit", this, &QWidget::close);
        });
        add("&Edit", {ivbImageClipboard, ivbMouseSelect, ivbImageEditUndo});
        add("&View", {ivbImageSeek, ivbImageZoom, ivbMouseZoomAndScroll, ivbMouseMeasure},
            [this](QMenu& menu) {
                // The action belongs to its dock and is merely listed here. It is ticked while the
                // dock is shown.
                for (QDockWidget* dock : findChildren<QDockWidget*>())
                    menu.addAction(dock->toggleViewAction());
            });
        add("&Image", {ivbImageEditRotate, ivbImageEditFlip, ivbImageEditOther, ivbImageEditDialogPreview,
                       ivbImageEditColors, ivbImageEditColorPreview});
        add("&Tools", {ivbImageEditTools});
        add("&Layer", {ivbMouseLayerEditing, ivbLayersEdit, ivbLayersEditCurrent, ivbLayersGroup,
                       ivbLayersRotate, ivbLayersOther, ivbLayersPropsDlg, ivbLayersMoveAndAlign});
    }

    void AddStatusBar() {
        auto* facts = new QLabel;
        statusBar()->addPermanentWidget(facts);
        // The signal comes each time the event loop runs out of work and is about to wait. So
        // title and facts catch up with any change without a handler for each kind, but this code
        // runs very often and must stay cheap. The label as the context ends the connection when
        // it is deleted.
        connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, facts,
                [=, this] {
                    // Empty while the picture hasn't come from a file, as after a start with a
                    // folder. A changed a.png gives "a.png* - Workbench".
                    const QString name = ExtractFileName(fView.IO().Params().Filename);
                    // Not by setWindowModified, which wakes the window manager even when nothing changes.
                    setWindowTitle((name.isEmpty() ? "Untitled" : name) + (fView.Modified() ? "*" : "") +
                                   " - Workbench");
                    const TPXLayer& base = fView.GetLayer(0);
                    // Pages count from 0, so index 0 is shown as page 1. For a picture the size is
                    // that of layer 0, the background.
                    facts->setText(fView.IsPdfViewerEnabled()
                                       ? QString("Page %1 of %2")
                                             .arg(fView.PdfViewer().PageIndex() + 1)
                                             .arg(fView.PdfViewer().PageCount())
                                       : QString("%1 x %2 pixels").arg(base.Width()).arg(base.Height()));
                });
    }

    // The folder list follows only when the file was really loaded. A name without a file behind
    // it ends at the first check in Open.
    void AskAndOpen() {
        const QString fileName = TPixolanIO().ExecuteOpenDialog({.InitialDir = fFolder.Folder()});
        if (Open(fileName))
            Browse(fileName);
    }

    // The file is checked first, to spare the user a question that leads nowhere, and the question
    // comes before Load, which clears the layers at once. The message is set in both cases, as an
    // empty one wipes an earlier failure away.
    bool Open(const QString& fileName) {
        if (!CheckFileExists(fileName) || !MayDiscardPicture())
            return false;
        const bool loaded = Load(fView, fileName);
        statusBar()->showMessage(loaded ? QString() : ExtractFileName(fileName) + " could not be loaded.");
        fView.Fit(false);
        return loaded;
    }

    // Tells whether the caller may go on and drop the current state. After Save the flag is read
    // again: if the user left the save dialog or writing failed, it is still set, and the result
    // is false, just as for Cancel. So save has to clear the flag when it succeeds.
    bool MayDiscard(const QString& what, const std::function<bool()>& modified,
                    const std::function<void()>& save) {
        if (!modified())
            return true;
        const auto answer =
            QMessageBox::question(this, "Workbench", "Save the changes to the " + what + "?",
                                  QMessageBox::Save | QMessageBox::Discard | QMessageBox::Cancel);
        if (answer == QMessageBox::Save)
            save();
        return answer == QMessageBox::Discard || !modified();
    }
    // Runs one of the library's commands on the view without any button for it. The command lives
    // just for this call.
    template <typename Command>
    bool Run() {
        Command command;
        command.SetPixolanView(&fView);
        return command.Execute();
    }
    bool MayDiscardPicture() {
        return MayDiscard(
            "picture", [this] { return fView.Modified(); },
            [this] {
                // If the layers can't be saved directly, the user is prompted instead. The last
                // result isn't needed, since MayDiscard looks at the Modified flag.
                if (fView.IsPdfViewerEnabled())
                    Run<TPixolanViewSave>();
                else if (!Run<TPixolanViewLayersSave>())
                    Run<TPixolanViewLayersPromptToSave>();
            });
    }
    bool MayDiscardNotes() {
        return MayDiscard(
            "notes", [this] { return fNotes.Modified(); }, [this] { fNotes.PromptToSave(); });
    }

    // Compared with the ids that the library's toolbars and menus report, so they must equal the
    // library's own numbers.
    static constexpr int OpenID = 1000, SaveID = 1001, SaveAsID = 1002, OpenLayersID = 2000,
                         OpenNotesID = 6001;
    TPixolanView& fView;
    // Created here, to exist before the constructor's body uses them. Once they are in their
    // docks, Qt deletes them as children, so there is no delete in this class.
    TPixolanFolderMView& fFolder = *new TPixolanFolderMView;
    TPXRichEdit& fNotes = *new TPXRichEdit;
};

}

int main(int argc, char** argv) {
    TApplication application(argc, argv);
    // Lives for the whole run. As the window is declared later, it is destroyed first, then the
    // library, then the application.
    const TPXLibrary library;
    QCommandLineParser arguments;
    arguments.addHelpOption();
    arguments.addOptions({{"bare", "Shows the view alone."},
                          {"mode", "What the mouse does; implies --bare.", "name"},
                          {"hover", "Lets a toolbar hover over the view and the notes at all times."},
                          {"zoom", "The zoom to begin with.", "percent", "100"},
                          {"sample-layers", "Adds a few layers."},
                          {"navigator", "Shows a navigator."},
                          {"rulers", "Shows rulers; their menu has the units."},
                          {"play", "Plays the frames of the file."}});
    arguments.addPositionalArgument("file", "The picture, or a folder.", "[FILE]");
    arguments.process(application);
    // A mode is meant for the plain view, so naming one is enough to leave the editor out.
    const bool bare = arguments.isSet("bare") || arguments.isSet("mode");
    const QString path = arguments.positionalArguments().value(0, QDir::currentPath());

    std::unique_ptr<QWidget> window = std::make_unique<QWidget>();
    window->setWindowTitle("Workbench");
    window->resize(800, 600);
    auto* columns = new QHBoxLayout(window.get());
    columns->setContentsMargins({});
    auto& view = *new TPixolanView;
    columns->addWidget(&view, 1);

    // A folder has no picture of its own, so an empty white one is there to be edited. A file that
    // can't be loaded ends the program with 1 before a window appears.
    if (IsDirectoryPath(path))
        view.Assign(TPXBitmap(640, 480, clWhite));
    else if (!Load(view, path))
        return 1;
    // Has to follow Load, which clears the layers.
    if (arguments.isSet("sample-layers"))
        AddSampleLayers(view);
    // showHelp doesn't return: it prints the options and exits, here with 2.
    if (arguments.isSet("mode") && !SetModes(view, arguments.values("mode")))
        arguments.showHelp(2);
    if (arguments.isSet("navigator")) {
        auto* navigator = new TPixolanView;
        navigator->setFixedSize(200, 150);
        columns->addWidget(navigator, 0, Qt::AlignTop);
        view.SetNavigator(navigator);
    }
    if (arguments.isSet("rulers"))
        view.SetShowRulers({rdHorizontal, rdVertical});
    // Without the option the parser supplies its default of 100, while isSet stays false. The test
    // before Fit below relies on this difference.
    view.SetZoom(arguments.value("zoom").toDouble());
    view.SetPlaying(arguments.isSet("play"));
    view.Proc().SetAutoUndo(true);
    view.Proc().SetUndoLimit(100);
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByUser});
    // Comes after the sample layers and the options, so that closing an untouched window asks
    // nothing.
    view.SetModified(false);
    ReportChanges(view);
    if (bare) {
        AddKeys(*window, view);
    } else {
        // The plain window passes from the unique_ptr to the editor, which makes it its central
        // widget and so its owner. Then the editor takes its place in the pointer.
        auto editor = std::make_unique<TEditorWindow>(view, *window.release());
        editor->Browse(path);
        editor->Notes().SetAutoToolbar(arguments.isSet("hover"));
        window = std::move(editor);
    }
    // Has to follow the editor's constructor, which sets a smaller set of its own; the later call
    // replaces it.
    if (arguments.isSet("hover"))
        view.SetAutoToolbars({pxvEditing, pxvSelection, pxvLayerSelection, pxvPdfEditing});
    window->show();
    // Fitting needs the real size of the view, which the layout gives it when the window is shown.
    // An explicit zoom is kept, and the bare view keeps its 100 percent.
    if (!bare && !arguments.isSet("zoom"))
        view.Fit(false);
    view.setFocus();
    return application.exec();
}
