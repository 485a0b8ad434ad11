#include "workbench/editor_window.h"

#include <QAbstractEventDispatcher>
#include <QClipboard>
#include <QDir>
#include <QDockWidget>
#include <QLabel>
#include <QLocale>
#include <QMenuBar>
#include <QMimeData>
#include <QScreen>
#include <QSlider>
#include <QStatusBar>
#include <QVBoxLayout>

#include "actions/commands/action_list.h"
#include "actions/menus/button_icons.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsFolder.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxActionsMulti.h"
#include "actions/pxxMenus.h"
#include "actions/pxxToolbars.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/desktop/file_names.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "io/archives/archive_paths.h"
#include "io/component/picture_facts.h"
#include "io/pxmio.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "multiview/layer_mview.h"
#include "pdf/pdf_viewer.h"
#include "processing/pixolanproc.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/rulers/ruler_params.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/fill_tool.h"
#include "viewer/tools/overlay_buttons.h"
#include "viewer/tools/rotate_tool.h"
#include "viewer/tools/tool_support.h"
#include "workbench/turned_captions.h"

namespace pixolan {

constexpr TPXMouseInteract MovingOnPages{miPdfSelectObject, miPdfSelectAnnotation};
// Commands, by their numbers in the library's catalogue (actions/menus/catalogue.cpp).
constexpr int OpenID = 1000, SaveID = 1001, SaveAsID = 1002, SelectPdfID = 1500, FirstTurnID = 1511,
              LastTurnID = 1513, OpenLayersID = 2000, SaveLayersID = 2001, OpenNotesID = 6001;
// Drawings of buttons, by cmake/button_images.cmake.
constexpr int OpenIcon = 2017, CropIcon = 2038, RefreshIcon = 2094, ParentFolderIcon = 2095;

void SetEditorDefaults() {
    TPXGlobalSettings& settings = PXGlobalSettings();
    TIOParamDefaults& files = settings.IOParamDefaults();
    files.EnableAdjustOrientation = files.RAW_UseCameraWB = true;
    settings.SetDefaultLayerEnableFormatting(true);
    const bool isMetric = QLocale().measurementSystem() == QLocale::MetricSystem;
    settings.SetDialogMeasureUnit(isMetric ? pxduSelectableDefCm : pxduSelectableDefInches);
    // Who sorts photographs renames, moves and deletes them.
    settings.SetFolderMViewSelectionPopupMenu(settings.FolderMViewSelectionPopupMenu() +
                                              TPixolanMViewButtons{imbFileEdit});
    settings.SetFolderMViewDefaultPopupMenu(settings.FolderMViewDefaultPopupMenu() +
                                            TPixolanMViewButtons{imbFileClipboard}); // also into an empty one
}

void KeepUndoSteps(TPixolanView& view) {
    view.Proc().SetAutoUndo(true);
    view.Proc().SetUndoLimit(100);
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByUser});
}

// The library's hairlines and small black letters would be lost on a photograph.
static void DressNewLayer(TPixolanView& view, int index, TPXLayerKind kind) {
    const int unit = std::max(std::max(view.GetLayer(0).Width(), view.GetLayer(0).Height()) / 200, 2);
    TPXLayer& layer = view.GetLayer(index);
    if (TFont* font = layer.Font()) {
        font->SetHeight(-8 * unit);
        font->SetColor(clRed);
    }
    if (kind == pxlkImage || kind == pxlkText)
        return;
    layer.SetBorderColor(clRed);
    layer.SetBorderWidth(unit);
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer)) {
        line->SetShapeSize(6 * unit);
        line->SetShapeFillColor(clRed);
    }
}

// A document is what its background covers, and all else ends there. But no word shall vanish: neither by the
// box of its text, nor as it is typed beyond the edge.
static void KeepWords(TPixolanView& view, int changed, TPXLayerEvent event) {
    for (int i = 1; i < view.LayersCount(); ++i) {
        auto* text = dynamic_cast<TPXTextLayer*>(&view.GetLayer(i));
        if (!text || !(text->Selected() || i == changed))
            continue;
        KeepLines(*text, event);
        if (event == pxlEditedProps && text->Rotate() == 0)
            text->SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
        if (event != pxlCreated && event != pxlEdited && event != pxlTextEditorChange)
            continue;
        if (const std::optional<TRect> picture = CroppingRect(view.GetLayer(0))) {
            const TDPoint way = ShiftInto(text->LayerRect(), *picture);
            text->MoveTo(text->PosXD() + way.X, text->PosYD() + way.Y);
            view.PositionTextEditor(false);
        }
    }
}

TEditorWindow::TEditorWindow(TPixolanView& view, QWidget& center) : fView(view) {
    resize(QSize(1260, 820).boundedTo(screen()->availableSize()));
    setCentralWidget(&center);
    view.SetBorder(false);
    view.SetBackgroundOuter(0x585858);
    // What pictures get where they have nothing, such as the corners of a turned photograph. A hole stays
    // one to the eye.
    view.SetBackground(clWhite);
    view.SetBackgroundColor2(0xD8D8D8);
    view.SetBackgroundStyle(pxbsChessboard);
    view.DelayZoomFilter = true;
    view.MagicWandMode = pxwExclusive; // a click beside a figure doesn't select the figure, too
    view.FillTool().Tolerance = view.MagicWandTolerance; // in a photograph no two pixels are quite alike
    // What is cloned ends with the picture.
    view.CloneTool().ClipToBounds = true;
    view.SetAutoShrink(true);
    view.IO().Params().PSD_LoadLayers = true;
    view.IO().Params().TIFF_Compression = ioTIFF_LZW; // of new files
    view.IO().Params().PNG_Filter = ioPNG_FILTER_ALL; // photographs take half the room
    ChoosePdfPages();
    // The background is a layer too, but its menu is that of the picture.
    view.OnContextPopup = [&view](auto&&...) {
        view.PopupMenus = {pxvEditing, pxvSelection, pxvPdfEditing};
        if (view.LayersCurrent() > 0)
            view.PopupMenus.Include(pxvLayerSelection);
        return false;
    };
    view.OnImageSeek = [this](TPixolanView&, TPXIOSeekDestination, const QString&, int& frame) {
        LeaveFrame(frame);
    };
    view.OnImageLoaded = [this](TPixolanView&) { MakeRoomForColors(); };
    view.SetOnSaveUndo([this](TPixolanProc& proc, TPXUndoSource) { MakeRoomForStroke(proc); });
    // Documents know these keys themselves.
    view.OnVirtualKey = [](TPixolanView& picture, uint32_t key, uint32_t, bool isDown) {
        if (isDown && (key == VK_PRIOR || key == VK_NEXT) && !picture.IsPdfViewerEnabled())
            picture.IO().Seek(key == VK_PRIOR ? pxioSeekPrior : pxioSeekNext);
    };
    // Who pastes or adds a picture goes on with that, also right after a click in the folder, and wants to
    // move it to its place.
    view.OnActionExecute = [&view](TPXView&, QObject& command, int) {
        const bool pastes = dynamic_cast<TPixolanViewPasteFromClipboard*>(&command);
        if (pastes)
            view.setFocus();
        if ((pastes || dynamic_cast<TPixolanViewLayersAdd*>(&command)) && view.LayersCurrent() > 0 &&
            view.CurrentLayer()->Kind() == pxlkImage) {
            view.SetMouseInteractGeneral({});
            view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers});
        }
    };
    // Whoever pastes something on a page wants to move it to its place.
    view.OnUserInteraction = [](TPixolanView& document, TPXUserInteractionEvent event, int) {
        if (event == pxiPDFObjectAdded)
            document.SetMouseInteractGeneral(MovingOnPages);
    };
    view.OnNewLayer = DressNewLayer;
    view.OnLayerNotify = KeepWords;
    // What lies at the side of a page can be moved, too.
    view.ButtonParams().MaxHeightButtons = false;
    view.SetLayersCropped(true);
    view.LayersResizeAspectRatio = pxarLayerDefaultOnCornerGrip;
    view.RotateTool().AntialiasMode = pxrFast; // straight edges get no stairs
    // Whoever has written a text and presses Delete doesn't mean the photograph below it.
    view.SetLayerOptions(view.LayerOptions() +
                         TPXLayerOptions{loAutoTextEditing, loProtectBackground, loAutoSelectMask});
    view.SetAutoToolbars({pxvSelection, pxvLayerSelection});
    AddToolbars();
    AddFolder();
    AddLayerList();
    AddNotes();
    AddMenus();
    SteerCommands();
    AddStatusBar();
    connect(qApp, &QGuiApplication::commitDataRequest, this, &TEditorWindow::AskBeforeLogout,
            Qt::DirectConnection);
    qApp->installEventFilter(this);
    AcceptDroppedFiles();
}

// They bring the keys, too. Pictures are saved by the commands for layers, which write all that is seen.
void TEditorWindow::AddToolbars() {
    const auto add = [this](const QString& title, TPixolanViewButtons buttons) {
        auto* toolbar = new TPixolanViewToolbar(this);
        toolbar->setWindowTitle(title);
        toolbar->SetAttachedPixolanView(&fView);
        toolbar->SetButtons(buttons);
        toolbar->setMinimumHeight(39); // a document leaves some empty
        addToolBar(toolbar);
        return toolbar;
    };
    const TPixolanViewButtons editing = PXGlobalSettings().ImageEditingToolbar().Buttons();
    const TPixolanViewButtons tools{ivbImageEditTools};
    TPixolanViewToolbar* picture = add(
        "Picture", editing - tools - TPixolanViewButtons{ivbImageSave} +
                       TPixolanViewButtons{ivbLayersOpenSave, ivbImageSeek, ivbImagePrint, ivbMouseMeasure});
    picture->OnAddButton = [this](void*, int, int id, bool& include) {
        include = include || (fView.IsPdfViewerEnabled() && (id == SaveID || id == SaveAsID));
    };
    picture->UpdateToolbar(true);
    picture->OnActionExecute = [this](void*, int id, bool& handled) {
        if ((handled = id == OpenID))
            AskAndOpen();
        else if ((handled = id == SaveLayersID && FileName().isEmpty()))
            SaveAs();
        else if ((handled = id == SelectPdfID)) { // it only opens a menu by itself
            TPixolanViewMousePdfSelect select;
            select.SetPixolanView(&fView);
            select.Execute();
        }
    };
    // Who saves what came from the clipboard is asked for a name.
    picture->OnActionUpdate = [=, this](void*, int id, bool& handled) {
        handled = id == SaveLayersID && FileName().isEmpty();
        for (QAction* button : picture->actions())
            if (handled && TCustomPixolanToolbar::ButtonID(*button) == id)
                button->setEnabled(fView.Modified());
    };
    addToolBarBreak();

    // The library has no command for this tool.
    QToolBar* crop = addToolBar("Crop");
    fCropTool.setIcon(ButtonIcon(ImageIndexOf(CropIcon), *crop, crop->iconSize().width(), 0));
    fCropTool.setCheckable(true);
    fCropTool.setStatusTip("Drag a frame, also beyond the picture, then press Enter");
    connect(&fCropTool, &QAction::triggered, [this](bool on) {
        fView.SetLayersCurrentEx(0, true, true, true); // a text would stay selected beside it
        fView.SetMouseInteractLayers({});
        fView.SetMouseInteractGeneral({on ? miCropTool : miScroll});
        fView.setFocus();
    });
    crop->addAction(&fCropTool);
    add("Tools", tools + TPixolanViewButtons{ivbMouseLayerEditing});
    add("Layers",
        {ivbLayersEdit, ivbLayersEditCurrent, ivbLayersGroup, ivbLayersMoveAndAlign, ivbLayersPropsDlg});
}

QDockWidget* TEditorWindow::AddDock(const QString& title, Qt::DockWidgetArea area, QToolBar* toolbar,
                                    QWidget& control) {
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

void TEditorWindow::AddFolder() {
    auto* toolbar = new QToolBar;
    const auto add = [&](QAction* action, int icon) {
        action->setIcon(ButtonIcon(ImageIndexOf(icon), *toolbar, toolbar->iconSize().width(), 0));
        toolbar->addAction(action);
    };
    auto* choose = new QAction("Choose Folder...", this);
    connect(choose, &QAction::triggered, [this] {
        if (QString folder = fFolder.Folder(); BrowseForFolder({}, folder))
            fFolder.SetFolder(folder);
    });
    add(choose, OpenIcon);
    add(new TPXFolderMViewOpenParentFolder(this), ParentFolderIcon);
    add(new TPXFolderMViewRefreshFileList(this), RefreshIcon);
    auto* deleteFiles = new TPXFolderMViewDeleteSelectedFilesFromFolder(this);
    deleteFiles->setShortcuts({Qt::Key_Delete, deleteFiles->shortcut()});
    auto* rename = new TPXFolderMViewRenameSelectedFile(this);
    rename->setShortcut(Qt::Key_F2);
    // Ctrl+C and Ctrl+V are for the picture, also right after a click here: files have their menu.
    for (TPXAction* command :
         std::initializer_list<TPXAction*>{deleteFiles, rename, new TPixolanMViewSelectAll(this)}) {
        command->BindTo(&fFolder);
        command->RequiresFocus = true; // elsewhere the key means a part of the picture or a text
        fFolder.addAction(command);
    }
    // A click here opens a document, and the next thing is to search it. The view knows the key itself.
    auto* find = new TPXPdfViewerFindDialog(this);
    find->BindTo(&fView);
    find->setShortcut(QKeySequence::Find);
    find->setShortcutContext(Qt::WidgetShortcut);
    fFolder.addAction(find);
    QDockWidget* dock = AddDock("Folder", Qt::LeftDockWidgetArea, toolbar, fFolder);
    resizeDocks({dock}, {250}, Qt::Horizontal);
    auto* name = new QLabel;
    name->setTextFormat(Qt::PlainText);
    toolbar->addWidget(name);
    name->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    name->setMinimumWidth(1);
    fFolder.SetBorder(false);
    const int side = qRound(110 * devicePixelRatioF()); // in the screen's own pixels
    fFolder.SetModernStyling(true, side, side);
    fFolder.SetFileTypes(pxfAllImagesAndVideos);
    fFolder.SetAutoRefresh(true);
    fFolder.SetStoreType(pxtFastThumb);
    fFolder.AutoAdjustStyle = fFolder.SelectedImageAlwaysVisible = true;
    fFolder.PopupMenus = {pxmvDefault, pxmvSelection};
    fFolder.OnFolderChanged = [name](TPixolanFolderMView& folder) {
        name->setText(' ' + QDir(folder.Folder()).dirName());
        name->setToolTip("<p>" + folder.Folder().toHtmlEscaped());
        // Where the dialogs for files begin. A card that is the current folder can't be ejected.
        if (!folder.Folder().startsWith("/media/") && !folder.Folder().startsWith("/run/media/"))
            QDir::setCurrent(folder.Folder());
    };
    // After the click, which a question would interrupt. A picture that isn't left is marked again. Who
    // selects several files means to do something to them.
    fFolder.OnImageSelect = [this](TPXCustomMView&, int idx) {
        const auto open = [this, file = fFolder.ImageFileName(idx)] {
            if (file != fFolder.SelectedFilename())
                return; // the user has gone on
            if ((file != FileName() || ShownEntry() < 0) && !Open(file) && fView.Modified())
                fFolder.SetSelectedImage(ShownEntry());
            fMarkedFile = FileName();
        };
        if (fFolder.GetImageType(idx) != pxftFolder && fFolder.MultiSelectedImagesCount() <= 1)
            QMetaObject::invokeMethod(this, open, Qt::QueuedConnection);
    };
    // A link doesn't change with the file that it leads to.
    fView.OnIONotify = [this](auto&&, TPXIOWorkType event) {
        if (event == pxftAfterSave)
            QMetaObject::invokeMethod(
                &fFolder, [this] { fFolder.RefreshFileList(); }, Qt::QueuedConnection);
    };
    fFolder.OnFileMoved = [this](TPixolanFolderMView&, const QString& oldName, const QString& newName) {
        const bool isShown = NameAfterMove(FileName(), oldName, {}) != FileName(),
                   isAsInFile = !fView.Modified() && !fView.Proc().CanUndo();
        FollowMovedFile(fView, oldName, newName);
        if (newName.isEmpty() && oldName == fMarkedFile)
            fMarkedFile.clear(); // it is marked again when it is saved anew
        if (!isShown || !isAsInFile)
            return;
        // Who sorts photographs needn't be asked about each, and goes on to the next.
        fView.SetModified(false);
        const auto goOn = [this] {
            if (ShownEntry() < 0)
                CallHandler(fFolder.OnImageSelect, fFolder, fFolder.SelectedImage());
        };
        QMetaObject::invokeMethod(this, goOn, Qt::QueuedConnection);
    };
    // The folder's menu has turned the file, say. What has been worked on stays.
    fFolder.OnImageLoaded = [this](TPXCustomMView&, int idx) {
        const QString file = fFolder.ImageFileName(idx);
        if (file == FileName() && HasChanged(fView.IO().PictureSource.Holder) && !fView.Modified() &&
            !fView.Proc().CanUndo() && !fView.Proc().CanRedo())
            QMetaObject::invokeMethod(
                this, [=, this] { Open(file, fView.IO().Params().ImageIndex()); }, Qt::QueuedConnection);
    };
}

int TEditorWindow::ShownEntry() {
    const bool isThere =
        IsFileOfPicture(fView.IO(), FileName()) && !HasChanged(fView.IO().PictureSource.Holder);
    return isThere ? fFolder.FilenameToIndex(FileName()) : -1;
}

// Also when it has a new name: whoever clicks on the old file then wants to go back to it.
void TEditorWindow::MarkShownFile() {
    const QString file = FileName();
    // Another program has moved or deleted it. Its neighbour, which is marked now, nobody has chosen.
    if (!file.isEmpty() && file == fMarkedFile && !CheckFileExists(GetArchiveFileOfPath(file, true)) &&
        fFolder.FilenameToIndex(file) < 0) {
        fMarkedFile.clear();
        fFolder.SetSelectedImage(-1);
    }
    const int shown = file == fMarkedFile ? -1 : ShownEntry();
    if (shown < 0)
        return;
    fMarkedFile = file;
    if (!fFolder.IsSelected(shown))
        fFolder.SetSelectedImage(shown);
}

void TEditorWindow::AddLayerList() {
    auto& list = *new TPixolanLayerMView;
    list.SetBorder(false);
    list.SetModernStyling();
    list.SetStyle(pxmsFlatAndWide);
    list.SetEnableMultiSelect(true);
    list.PopupMenus = {pxmvDefault, pxmvSelection};
    list.SetAttachedPixolanView(&fView);
    auto* remove = new TPixolanViewLayersRemoveCurrent(this);
    remove->BindTo(&fView);
    remove->setShortcut(Qt::Key_Delete);
    remove->setShortcutContext(Qt::WidgetShortcut); // the view has its own
    list.addAction(remove);
    resizeDocks({AddDock("Layers", Qt::RightDockWidgetArea, nullptr, list)}, {270}, Qt::Horizontal);
}

void TEditorWindow::AddNotes() {
    TFont font;
    font.SetName("Arial");
    font.SetSize(11);
    fNotes.SetFont(font);
    fNotes.SetModified(false);
    auto* toolbar = new TPXRichEditToolbar;
    toolbar->SetAttachedRichEdit(&fNotes);
    toolbar->SetButtons(toolbar->Buttons() - TPXRichEditButtons{irbRichEditClipboard, irbObjects} +
                        TPXRichEditButtons{irbRichEditOpen, irbRichEditSave});
    toolbar->OnActionExecute = [this](void*, int id, bool& handled) {
        handled = id == OpenNotesID && !MayDiscardNotes();
    };
    setCorner(Qt::BottomLeftCorner, Qt::LeftDockWidgetArea);
    setCorner(Qt::BottomRightCorner, Qt::RightDockWidgetArea);
    resizeDocks({AddDock("Notes", Qt::BottomDockWidgetArea, toolbar, fNotes)}, {140}, Qt::Vertical);
}

// What they offer depends on the view, so they are filled as they open.
void TEditorWindow::AddMenus() {
    const auto add = [this](const QString& title, TPixolanViewButtons buttons,
                            std::function<void(QMenu&)> more = {}) {
        QMenu* menu = menuBar()->addMenu(title);
        connect(menu, &QMenu::aboutToShow, [=, this] {
            BuildViewPopupMenu(*menu, fView, buttons, 0);
            // The library adds the turns of a document's view to any menu.
            if (!buttons.Has(ivbImageZoom))
                for (QAction* item : menu->actions())
                    if (const int id = TCustomPixolanToolbar::ButtonID(*item);
                        id >= FirstTurnID && id <= LastTurnID)
                        delete item;
            if (more)
                more(*menu);
            if (menu->isEmpty()) // it would never open again
                menu->addAction("Nothing for a Document")->setEnabled(false);
        });
    };
    add("&File", {ivbImageSave, ivbLayersOpenSave, ivbImagePrint},
        [this](QMenu& menu) { CompleteFileMenu(menu); });
    add("&Edit", {ivbImageClipboard, ivbMouseSelect, ivbImageEditUndo}, [this](QMenu& menu) {
        auto* copyAll = new QAction("Copy &All Layers", &menu); // "Copy" takes the current one
        copyAll->setEnabled(fView.LayersCount() > 1 && !fView.IsPdfViewerEnabled());
        connect(copyAll, &QAction::triggered, [this] {
            TPXBitmap merged;
            if (fView.LayersSaveMergedTo(merged, false))
                merged.CopyToClipboard(true, true, fView.DpiX(), fView.DpiY());
        });
        menu.insertAction(menu.actions().value(2), copyAll);
        auto* move = menu.addAction("&Move Texts, Notes and Pasted Pictures");
        move->setVisible(fView.IsPdfViewerEnabled());
        move->setCheckable(true);
        move->setChecked(fView.MouseInteractGeneral() == MovingOnPages);
        connect(move, &QAction::triggered, [this](bool on) {
            fView.SetMouseInteractGeneral(on ? MovingOnPages
                                             : TPXMouseInteract{miPdfSelectText, miPdfSelectRgn});
        });
    });
    add("&View", {ivbImageSeek, ivbImageZoom, ivbMouseZoomAndScroll, ivbMouseMeasure}, [this](QMenu& menu) {
        auto* units = new QMenu("Measure I&n", &menu);
        menu.insertMenu(menu.actions().back(), units); // beside the tools that measure
        fView.RulerParams().AddItemsToPopupMenu(*units);
        connect(units, &QMenu::triggered, [](QAction* unit) {
            PXGlobalSettings().SetDefaultMeasureUnit(TPXUnits(unit->data().toInt()));
        });
        for (QDockWidget* dock : findChildren<QDockWidget*>())
            menu.addAction(dock->toggleViewAction());
    });
    add("&Image", {ivbImageEditRotate, ivbImageEditFlip, ivbImageEditOther, ivbImageEditDialogPreview,
                   ivbImageEditColors, ivbImageEditColorPreview});
    add("&Tools", {ivbImageEditTools},
        [this](QMenu& menu) { menu.insertAction(menu.actions().value(0), &fCropTool); });
    add("&Layer", {ivbMouseLayerEditing, ivbLayersEdit, ivbLayersEditCurrent, ivbLayersGroup, ivbLayersRotate,
                   ivbLayersOther, ivbLayersPropsDlg, ivbLayersMoveAndAlign});
}

// A picture or layers go before them, and a copied file only brings its name.
static bool ClipboardHasOnlyWords(TPixolanView& view) {
    const QMimeData* offered = QGuiApplication::clipboard()->mimeData();
    return offered && offered->hasText() && !offered->hasUrls() &&
           !view.Proc().CanPasteFromClipboard(pxcpLayer);
}

// Upon the picture, as if the user had written them there.
static void PasteWords(TPixolanView& view) {
    const auto editor = [&] { return dynamic_cast<TPXRichEdit*>(view.LayersTextEditor()); };
    if (view.TextEditingLayer() >= 0) {
        if (editor())
            editor()->PasteFromClipboard();
        return;
    }
    view.SetLayersCurrentEx(view.LayersCount() - 1, true, true, true); // it comes to lie above that
    TPixolanViewTextLayersAdd newText;
    newText.SetPixolanView(&view);
    newText.Execute();
    const TControlScope oneStep = WithoutAutoUndo(view);
    view.LayersActivateTextEditor(view.LayersCurrent());
    if (editor())
        editor()->PasteAsPlainText(); // as large as the picture needs it, not as its page had it
    view.LayersCancelEditor(true);    // so Escape takes back what is typed from now on, and not these words
    view.LayersActivateTextEditor(view.LayersCurrent());
}

// Whichever menu, button or key the user takes.
void TEditorWindow::SteerCommands() {
    const QClipboard* const clipboard = QGuiApplication::clipboard();
    connect(clipboard, &QClipboard::dataChanged, this, [=, this] {
        fCopied = clipboard->ownsClipboard() && fView.Selected() ? fView.SelectedRect() : TPXRectangle();
    });
    connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, this, [this] {
        const bool isEmpty = FileName().isEmpty() && !fView.Modified();
        // Whoever has just copied what is selected wants it elsewhere. Other pictures are fitted into the
        // frame.
        const bool isCopied = fView.Selected() && fView.SelectedRect() == fCopied;
        const bool asLayer = !isEmpty && (isCopied || !fView.Selected()) && !fView.IsPdfViewerEnabled();
        for (const QPointer<TPXAction>& action : TActionList::Instance().Actions()) {
            // What comes from the clipboard is put upon the open picture, and not in its place.
            if (auto* paste = dynamic_cast<TPixolanViewPasteFromClipboard*>(action.data())) {
                paste->PasteDest = asLayer ? pxcpLayer : pxcpAuto;
                const auto hasWords = [=, this] {
                    return asLayer && TActionList::Instance().OncePerClipboard(
                                          this, 0, [this] { return ClipboardHasOnlyWords(fView); });
                };
                paste->OnUpdate = [=](TPXAction& command, bool& handled) {
                    if ((handled = hasWords()))
                        command.setEnabled(true);
                };
                paste->OnExecute = [=, this](TPXAction&, bool& handled) {
                    if ((handled = hasWords()))
                        PasteWords(fView);
                    else if (isCopied)
                        fView.Deselect();
                };
            }
            // Texts and figures are also begun upon what is selected. Whoever chooses their tool once more
            // goes on with it.
            if (auto* tool = dynamic_cast<TPixolanViewMouseInteractLayers*>(action.data());
                tool && !dynamic_cast<TPixolanViewMouseEditLayers*>(tool))
                tool->OnExecute = [this](TPXAction& command, bool& handled) {
                    fView.SetLayersCurrentEx(0, true, true, true);
                    handled = command.Checked();
                };
            // The folder's menu turns files, also that of the open picture.
            if (auto* change = dynamic_cast<TPixolanMViewProcAction*>(action.data()))
                change->OnExecute = [this](TPXAction&, bool& handled) { handled = !BringUpToDate(); };
        }
    });
}

void TEditorWindow::CompleteFileMenu(QMenu& menu) {
    for (QAction* item : menu.actions()) {
        const int id = TCustomPixolanToolbar::ButtonID(*item);
        if (id == OpenLayersID || (id == SaveLayersID && FileName().isEmpty()) ||
            (!fView.IsPdfViewerEnabled() && (id == SaveID || id == SaveAsID)))
            delete item;
    }
    auto* open = new QAction(ButtonIcon(ImageIndexOf(OpenIcon), menu, 16, 0), "&Open...", &menu);
    connect(open, &QAction::triggered, [this] { AskAndOpen(); });
    menu.insertAction(menu.actions().front(), open);
    menu.addAction("Contact Sheets of the &Pages...", [this] { PrintPages(); })
        ->setEnabled(fView.IO().Params().ImageCount() > 1);
    menu.addAction("Contact Sheets of the &Folder...", [this] { PrintFolder(); })
        ->setEnabled(fFolder.ImageCount() > 0);
    menu.addSeparator();
    menu.addAction("Select S&canner...", [this] { fView.IO().SelectAcquireSource({}, 0); });
    menu.addAction("Scan to &TIFF File...", [this] { ScanToFile(); });
    menu.addSeparator();
    menu.addAction("&Quit", this, &QWidget::close);
}

// The slider goes through the pages of a document and the frames of a film.
void TEditorWindow::AddStatusBar() {
    auto* frames = new QSlider(Qt::Horizontal);
    frames->setFixedWidth(300);
    frames->setFocusPolicy(Qt::ClickFocus);
    const auto show = [=, this](int frame) {
        if (fView.IsPdfViewerEnabled())
            return fView.PdfViewer().SetPageIndex(frame);
        if (frame == fView.IO().Params().ImageIndex())
            return;
        // The question that comes then gets the release of the mouse, and the slider would step on for ever.
        if (fView.Modified()) {
            const QSignalBlocker silence(frames);
            const bool hadFocus = frames->hasFocus();
            frames->setEnabled(false);
            frames->setEnabled(true);
            if (hadFocus)
                frames->setFocus();
        }
        Open(FileName(), frame);
    };
    // Later, as the slider only begins to repeat a step when it has told of the first.
    connect(frames, &QSlider::actionTriggered, [=, this] {
        const int frame = frames->sliderPosition();
        QMetaObject::invokeMethod(
            this, [=] { show(frame); }, Qt::QueuedConnection);
    });
    auto* facts = new QLabel;
    statusBar()->addPermanentWidget(facts);
    statusBar()->addPermanentWidget(frames);
    connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, facts, [=, this] {
        const QString name = ExtractFileName(FileName());
        // Not by setWindowModified, which wakes the window manager even when nothing changes.
        setWindowTitle((name.isEmpty() ? "Untitled" : name) + (fView.Modified() ? "*" : "") + " - Workbench");
        MarkShownFile();
        // The small letters of a scan can be read, and who zooms in sees the single pixels.
        const TResampleFilter filter = fView.Zoom() < 100 ? rfFastLinear : rfNone;
        if (fView.ZoomFilter() != filter)
            fView.SetZoomFilter(filter);
        const int index = fView.IO().Params().ImageIndex(), count = fView.IO().Params().ImageCount();
        const TPXLayer& base = fView.GetLayer(0);
        QStringList texts;
        if (!fView.IsPdfViewerEnabled())
            texts += QString("%1 x %2 pixels").arg(base.Width()).arg(base.Height());
        if (count > 1)
            texts += QString("%1 of %2").arg(index + 1).arg(count);
        facts->setText(texts.join(", "));
        frames->setVisible(count > 1);
        if (!frames->isSliderDown()) {
            frames->setRange(0, count - 1);
            frames->setPageStep(std::max(count / 10, 1));
            frames->setValue(index);
        }
        fCropTool.setEnabled(!fView.IsPdfViewerEnabled());
        fCropTool.setChecked(fView.MouseInteractGeneral().Has(miCropTool));
    });
}

}
