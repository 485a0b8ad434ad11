#include "workbench/editor_window.h"
#include "foundation/pxwords.h"
#include "platform/text/text.h"

#include <algorithm>

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QDockWidget>
#include <QLocale>
#include <QMenuBar>
#include <QResizeEvent>
#include <QScreen>
#include <QShortcut>
#include <QStatusBar>
#include <QVBoxLayout>

#include "acquisition/pxxAcquire.h"
#include "actions/commands/action_list.h"
#include "actions/menus/button_icons.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxMenus.h"
#include "actions/pxxToolbars.h"
#include "layers/model/layer_look.h"
#include "pdf/pdf_viewer.h"
#include "platform/text/direction_marks.h"
#include "processing/pixolanproc.h"
#include "viewer/input/cursor_images.h"
#include "viewer/rulers/ruler_params.h"
#include "viewer/tools/crop_tool.h"

namespace pixolan {

// Commands, by their numbers in the library's catalogue (actions/menus/catalogue.cpp).
constexpr int OpenID = 1000, SaveID = 1001, SaveAsID = 1002, UndoID = 1044, RedoID = 1045, SelectPdfID = 1500,
              FirstTurnID = 1511, LastTurnID = 1513, OpenLayersID = 2000, SaveLayersID = 2001,
              OpenNotesID = 6001;
constexpr int FitID = 1; // our own
// Drawings of buttons, by cmake/button_images.cmake.
constexpr int OpenIcon = 2017, CropIcon = 2038, TextIcon = 2064, FitIcon = 2096;

void SetEditorDefaults() {
    TPXGlobalSettings& settings = PXGlobalSettings();
    TIOParamDefaults& files = settings.IOParamDefaults();
    files.EnableAdjustOrientation = files.RAW_UseCameraWB = true;
    settings.SetDefaultLayerEnableFormatting(true);
    settings.SetUseEXIFDateTime(true); // photographs are sorted by when they were taken
    const bool isMetric = QLocale().measurementSystem() == QLocale::MetricSystem;
    settings.SetDialogMeasureUnit(isMetric ? pxduSelectableDefCm : pxduSelectableDefInches);
    // Sorting photographs includes renaming, moving and deleting them. "Open" would start another program.
    settings.SetFolderMViewSelectionPopupMenu(settings.FolderMViewSelectionPopupMenu() +
                                              TPixolanMViewButtons{imbFileEdit} -
                                              TPixolanMViewButtons{imbFileExecute});
    settings.SetFolderMViewDefaultPopupMenu(settings.FolderMViewDefaultPopupMenu() +
                                            TPixolanMViewButtons{imbFileClipboard}); // for empty folders, too
    settings.SetRichEditorPopupMenu(settings.RichEditorPopupMenu() +
                                    TPXRichEditButtons{irbRichEditFont, irbRichEditFontStyle});
}

TEditorWindow::TEditorWindow() {
    // On a small screen the window is maximised, as the size of its frame isn't known before it is shown.
    const QSize usual(1260, 820), room = screen()->availableSize() * 0.94;
    resize(usual.boundedTo(room));
    if (size() != usual)
        setWindowState(Qt::WindowMaximized);
    setCentralWidget(&fView);
    SetUpView();
    SetUpMouse();
    SetUpKeys();
    SteerCommands();
    AddToolbars();
    AddDock(PXMsg_Folder, Qt::LeftDockWidgetArea, &fFolder.Toolbar(), fFolder);
    AddLayerList();
    AddNotes();
    AddMenus();
    AddStatusBar();
    AcceptDroppedFiles();
    connect(qApp, &QGuiApplication::commitDataRequest, this, &TEditorWindow::AskBeforeLogout,
            Qt::DirectConnection);
    connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock, this,
            &TEditorWindow::ShowState);
    qApp->installEventFilter(this);
}

TEditorWindow::~TEditorWindow() {
    disconnect(qApp, nullptr, this, nullptr); // the focus moves on while its parts are deleted
    TActionList::Instance().OnUpdate = TActionList::Instance().OnExecute = {};
}

void TEditorWindow::Afterwards(std::function<void()> work) {
    fAfterwards.push_back(std::move(work));
    if (fHasPainted)
        ShowTheRest();
}

void TEditorWindow::ShowTheRest() {
    fHasPainted = true;
    for (const auto& work : std::exchange(fAfterwards, {}))
        work();
}

// Returns the name under which the settings keep the place of a toolbar or panel. It is the same in every
// language.
static QString KeptName(TMsgLanguageWords title) {
    switch (title) {
    case PXMsg_Picture:
        return "Picture";
    case PXMsg_CropAndText:
        return "Crop and Text";
    case PXMsg_Tools:
        return "Tools";
    case PXMsg_LayerTools:
        return "Layer Tools";
    case PXMsg_Folder:
        return "Folder";
    case PXMsg_Layers:
        return "Layers";
    default:
        return "Notes";
    }
}

// The toolbars also provide the shortcuts. Pictures are saved with the commands for layers, which write
// everything that is visible.
void TEditorWindow::AddToolbars() {
    const auto add = [this](TMsgLanguageWords title, TPixolanViewButtons buttons) {
        auto* toolbar = new TPixolanViewToolbar(this);
        toolbar->setWindowTitle(LookupMsgWord(title));
        toolbar->setObjectName(KeptName(title));
        toolbar->SetLockUpdate(true);
        toolbar->SetAttachedPixolanView(&fView);
        toolbar->SetButtons(buttons);
        toolbar->setMinimumHeight(39); // some are empty for a document, and all of them at first
        addToolBar(toolbar);
        Afterwards([toolbar] { toolbar->SetLockUpdate(false); });
        return toolbar;
    };
    const TPixolanViewButtons editing = PXGlobalSettings().ImageEditingToolbar().Buttons();
    const TPixolanViewButtons tools{ivbImageEditTools};
    TPixolanViewToolbar* picture =
        add(PXMsg_Picture,
            editing - tools - TPixolanViewButtons{ivbImageSave} +
                TPixolanViewButtons{ivbLayersOpenSave, ivbImageSeek, ivbImagePrint, ivbMouseMeasure});
    picture->OnAddButton = [this](void*, int, int id, bool& include) {
        include = include || (fView.IsPdfViewerEnabled() && (id == SaveID || id == SaveAsID));
    };
    // Documents have their own button for fitting.
    picture->OnAddCustomButton = [this](void*, int beforeID, TPXCustomButton& fit) {
        if (beforeID == FullSizeID && !fView.IsPdfViewerEnabled())
            fit = {true, FitID, LookupMsgWord(PXMsg_FitToWindow).remove('&'),
                   LookupMsgWord(PXMsg_ShowAllOfThePicture), FitIcon};
    };
    picture->OnActionExecute = [this](void*, int id, bool& handled) {
        if ((handled = id == OpenID))
            AskAndOpen();
        else if ((handled = id == FitID))
            fView.Fit(false);
        else if ((handled = id == SaveLayersID && fFolder.ShownFile().isEmpty()))
            Run<TPixolanViewLayersPromptToSave>();
        else if ((handled = id == SelectPdfID)) // the button alone would only open a menu
            Run<TPixolanViewMousePdfSelect>();
    };
    // A picture without a file, for example from the clipboard, can be saved under a new name.
    picture->OnActionUpdate = [=, this](void*, int id, bool& handled) {
        handled = id == SaveLayersID && fFolder.ShownFile().isEmpty();
        for (QAction* button : picture->actions())
            if (handled && TCustomPixolanToolbar::ButtonID(*button) == id)
                button->setEnabled(fView.Modified());
    };
    addToolBarBreak();

    // The library has no command for the first tool, and has the second only among those for layers.
    auto& first = *new TButtonBar;
    first.setWindowTitle(LookupMsgWord(PXMsg_CropAndText));
    first.setObjectName(KeptName(PXMsg_CropAndText));
    addToolBar(&first);
    first.Add(fCropTool, CropIcon);
    first.Add(fTextTool, TextIcon);
    fTextTool.BindTo(&fView);
    fCropTool.setCheckable(true);
    fCropTool.setStatusTip(LookupMsgWord(PXMsg_HowToCrop));
    connect(&fCropTool, &QAction::triggered, [this](bool on) {
        SelectPicture(); // a text would stay selected beside it
        RestMouse();
        if (on)
            fView.SetMouseInteractGeneral({miCropTool});
        fView.setFocus();
    });
    add(PXMsg_Tools, tools + TPixolanViewButtons{ivbMouseLayerEditing});
    add(PXMsg_LayerTools,
        {ivbLayersEdit, ivbLayersEditCurrent, ivbLayersGroup, ivbLayersMoveAndAlign, ivbLayersPropsDlg});
}

// Panels are narrower in a small window, to leave more room for the picture.
static int PanelWidth(int window) {
    return std::clamp(window / 4, 170, 250);
}

QDockWidget* TEditorWindow::AddDock(TMsgLanguageWords title, Qt::DockWidgetArea area, QToolBar* toolbar,
                                    QWidget& control) {
    auto* dock = new QDockWidget(LookupMsgWord(title), this);
    dock->setObjectName(KeptName(title));
    auto* page = new QWidget;
    auto* rows = new QVBoxLayout(page);
    rows->setContentsMargins({});
    rows->setSpacing(0);
    if (toolbar)
        rows->addWidget(toolbar);
    rows->addWidget(&control, 1);
    dock->setWidget(page);
    control.setAccessibleName(dock->windowTitle());
    addDockWidget(area, dock);
    if (area != Qt::BottomDockWidgetArea)
        resizeDocks({dock}, {PanelWidth(width())}, Qt::Horizontal);
    return dock;
}

void TEditorWindow::AddLayerList() {
    fLayers.SetBorder(false);
    fLayers.SetModernStyling();
    fLayers.SetStyle(pxmsFlatAndWide);
    fLayers.SetEnableMultiSelect(true);
    fLayers.PopupMenus = {pxmvDefault, pxmvSelection};
    // If the user chooses a text or a pasted picture here, it can be moved, unless another tool is in use.
    fLayers.OnImageSelect = [this](TPXCustomMView&, int entry) {
        const bool isUpon = fLayers.LayerOfEntry(entry) > 0;
        if (isUpon && (IsMouseAtRest() || LacksPixels()))
            EditLayers();
        else if (!isUpon && fView.MouseInteractLayers().Has(mlMoveLayers))
            RestMouse();
    };
    auto* remove = new TPixolanViewLayersRemoveCurrent(this);
    remove->BindTo(&fView);
    remove->setShortcut(Qt::Key_Delete);
    remove->setShortcutContext(Qt::WidgetShortcut); // the view has its own
    fLayers.addAction(remove);
    AddDock(PXMsg_Layers, Qt::RightDockWidgetArea, nullptr, fLayers);
}

// Panels that the user hasn't resized follow the width of the window. In a very small window they have
// already been squeezed.
void TEditorWindow::resizeEvent(QResizeEvent* event) {
    QMainWindow::resizeEvent(event);
    const int before = PanelWidth(event->oldSize().width()), now = PanelWidth(width());
    const bool isTight = fView.width() < now;
    for (QDockWidget* panel : findChildren<QDockWidget*>())
        if (panel->isVisible() && dockWidgetArea(panel) != Qt::BottomDockWidgetArea &&
            (panel->width() == before || (isTight && panel->width() > now && panel->width() < before)))
            resizeDocks({panel}, {now}, Qt::Horizontal);
}

void TEditorWindow::AddNotes() {
    TFont font;
    font.SetName("Arial");
    font.SetSize(11);
    fNotes.SetFont(font);
    fNotes.SetModified(false);
    fNotes.OnChange = [this](TPXRichEdit&) { fStepBeforeNote = fView.Proc().GetUndoInfo(0).Id; };
    fNotes.OnKeyDown = [this](TPXRichEdit&, uint16_t& key, TShiftState shift) {
        const bool isRedo = (key == 'Y' && shift == TShiftState{ssCtrl}) ||
                            (key == 'Z' && shift == TShiftState{ssCtrl, ssShift});
        if (!isRedo && (key != 'Z' || shift != TShiftState{ssCtrl}))
            return;
        key = 0;
        isRedo ? Run<TPixolanViewRedo>() : Run<TPixolanViewUndo>();
    };
    auto* toolbar = new TPXRichEditToolbar;
    toolbar->SetAttachedRichEdit(&fNotes);
    toolbar->SetButtons(toolbar->Buttons() - TPXRichEditButtons{irbRichEditClipboard, irbObjects} +
                        TPXRichEditButtons{irbRichEditOpen, irbRichEditSave});
    toolbar->OnActionExecute = [this](void*, int id, bool& handled) {
        handled = id == OpenNotesID && !MayDiscardNotes();
    };
    setCorner(Qt::BottomLeftCorner, Qt::LeftDockWidgetArea);
    setCorner(Qt::BottomRightCorner, Qt::RightDockWidgetArea);
    QDockWidget* dock = AddDock(PXMsg_Notes, Qt::BottomDockWidgetArea, toolbar, fNotes);
    resizeDocks({dock}, {140}, Qt::Vertical);
    dock->hide(); // users would look there for the texts of the picture
}

// Adds shortcuts to the menu, as they belong to the commands of the view and the toolbars.
void TEditorWindow::ShowKeys(const QMenu& menu) {
    QList<QAction*> commands = fView.actions();
    for (const auto* toolbar : findChildren<QToolBar*>(Qt::FindDirectChildrenOnly))
        commands += toolbar->actions();
    for (const QAction* command : commands)
        for (QAction* item : menu.actions())
            if (const int id = TCustomPixolanToolbar::ButtonID(*command);
                id != 0 && id == TCustomPixolanToolbar::ButtonID(*item) && !command->shortcut().isEmpty())
                item->setText(item->text() + '\t' + command->shortcut().toString(QKeySequence::NativeText) +
                              LeftToRightMark);
}

// The content of menus depends on the view, so they are filled when they open.
void TEditorWindow::AddMenus() {
    const auto add = [this](TMsgLanguageWords title, TPixolanViewButtons buttons,
                            std::function<void(QMenu&)> more = {}) {
        QMenu* menu = menuBar()->addMenu(LookupMsgWord(title));
        connect(menu, &QMenu::aboutToShow, [=, this] {
            BuildViewPopupMenu(*menu, fView, buttons, 0);
            // The library adds the commands for rotating a document's view to every menu.
            if (!buttons.Has(ivbImageZoom))
                for (QAction* item : menu->actions())
                    if (const int id = TCustomPixolanToolbar::ButtonID(*item);
                        id >= FirstTurnID && id <= LastTurnID)
                        delete item;
            if (more)
                more(*menu);
            if (menu->isEmpty()) // an empty menu would never open again
                menu->addAction(LookupMsgWord(PXMsg_NothingForADocument))->setEnabled(false);
            UnderlineLetters(*menu);
            ShowKeys(*menu);
        });
    };
    add(PXMsg_FileMenu, {ivbImageSave, ivbLayersOpenSave, ivbImagePrint},
        [this](QMenu& menu) { CompleteFileMenu(menu); });
    add(PXMsg_EditMenu, {ivbImageClipboard, ivbMouseSelect, ivbImageEditUndo},
        [this](QMenu& menu) { CompleteEditMenu(menu); });
    add(PXMsg_ViewMenu, {ivbImageSeek, ivbImageZoom, ivbMouseZoomAndScroll, ivbMouseMeasure},
        [this](QMenu& menu) { CompleteViewMenu(menu); });
    add(PXMsg_ImageMenu,
        {ivbImageEditRotate, ivbImageEditFlip, ivbImageEditOther, ivbImageEditDialogPreview,
         ivbImageEditColors, ivbImageEditColorPreview},
        [this](QMenu& menu) { CompleteImageMenu(menu); });
    add(PXMsg_ToolsMenu, {ivbImageEditTools}, [this](QMenu& menu) {
        menu.insertActions(menu.actions().value(0), {&fCropTool, &fTextTool});
    });
    add(PXMsg_LayerMenu,
        {ivbMouseLayerEditing, ivbLayersEdit, ivbLayersEditCurrent, ivbLayersGroup, ivbLayersRotate,
         ivbLayersOther, ivbLayersPropsDlg, ivbLayersMoveAndAlign},
        [this](QMenu& menu) {
            // The figures of a drawing can be edited as layers, and are then sharp at any zoom.
            if (fView.IO().Params().FileType == ioSVG && fView.IO().PictureSource.IsFlat)
                menu.addAction(LookupMsgWord(PXMsg_OpenTheDrawingAsLayers),
                               [this] { Open(fFolder.ShownFile(), 0, /*asLayers=*/true); });
        });

    // These commands belong to the window, as their shortcuts always have to work.
    fFullScreen.setCheckable(true);
    fFullScreen.setShortcut(Qt::Key_F11);
    connect(&fFullScreen, &QAction::triggered, this, &TEditorWindow::ShowOnlyPicture);
    fQuit.setShortcut(QKeySequence("Ctrl+Q"));
    connect(&fQuit, &QAction::triggered, this, &QWidget::close);
    fCopyAll.setShortcut(QKeySequence("Ctrl+Shift+C"));
    connect(&fCopyAll, &QAction::triggered, [this] {
        fView.InteractionList().MakeWay(); // a ruler isn't copied
        TPXBitmap merged;
        if (MergeWithCancel(fView, merged))
            merged.CopyToClipboard(true, true, fView.DpiX(), fView.DpiY());
    });
    fPasteNew.setShortcut(QKeySequence("Ctrl+Shift+V"));
    connect(&fPasteNew, &QAction::triggered, this, &TEditorWindow::PasteAsNewPicture);
    // The usual shortcut of most programs, in addition to that of the library, which has separate commands
    // for documents and layers.
    auto* saveAs = new QAction(this);
    saveAs->setShortcut(QKeySequence("Ctrl+Shift+S"));
    connect(saveAs, &QAction::triggered, [this] {
        fView.IsPdfViewerEnabled() ? Run<TPixolanViewPromptToSave>() : Run<TPixolanViewLayersPromptToSave>();
    });
    addActions({&fFullScreen, &fQuit, &fCopyAll, &fPasteNew, saveAs});
}

void TEditorWindow::CompleteFileMenu(QMenu& menu) {
    for (QAction* item : menu.actions()) {
        const int id = TCustomPixolanToolbar::ButtonID(*item);
        if (id == OpenLayersID || (id == SaveLayersID && fFolder.ShownFile().isEmpty()) ||
            (!fView.IsPdfViewerEnabled() && (id == SaveID || id == SaveAsID)))
            delete item;
    }
    auto* open =
        new QAction(ButtonIcon(ImageIndexOf(OpenIcon), menu, 16, 0), LookupMsgWord(PXMsg_Open), &menu);
    open->setData(OpenID);
    connect(open, &QAction::triggered, [this] { AskAndOpen(); });
    menu.insertAction(menu.actions().front(), open);
    menu.addAction(LookupMsgWord(PXMsg_ContactSheetsOfThePages),
                   [this] { PrintPages(/*asThumbnails=*/true); })
        ->setEnabled(fView.IO().Params().ImageCount() > 1);
    menu.addAction(LookupMsgWord(PXMsg_ContactSheetsOfTheFolder), [this] { PrintFolder(); })
        ->setEnabled(fFolder.ImageCount() > 0);
    menu.addSeparator();
    menu.addAction(LookupMsgWord(PXMsg_SelectScanner), [this] {
        fView.IO().SelectAcquireSource({pxaTwain}, 0); // the other kinds have the same scanners
    });
    menu.addAction(LookupMsgWord(PXMsg_ScanToFile), [this] { ScanToFile(); });
    menu.addSeparator();
    menu.addAction(&fQuit);
}

void TEditorWindow::CompleteEditMenu(QMenu& menu) {
    menu.insertAction(menu.actions().value(2), &fCopyAll);
    menu.insertAction(menu.actions().value(4), &fPasteNew);
    // Undo and Redo come first, as in most programs. The library has them at the end.
    QAction* const line = menu.insertSeparator(menu.actions().front());
    for (QAction* item : menu.actions())
        if (const int id = TCustomPixolanToolbar::ButtonID(*item); id == UndoID || id == RedoID)
            menu.insertAction(line, item);
    auto* move = menu.addAction(LookupMsgWord(PXMsg_MoveTextsNotesAndPastedPictures));
    move->setVisible(fView.IsPdfViewerEnabled());
    move->setCheckable(true);
    move->setChecked(fView.MouseInteractGeneral() == MovingOnPages);
    connect(move, &QAction::triggered,
            [this](bool on) { fView.SetMouseInteractGeneral(on ? MovingOnPages : SelectingOnPages); });
}

// Adds a command for resizing, which few users would look for in the dialog "Edit Image", and one for which
// the library has no button.
void TEditorWindow::CompleteImageMenu(QMenu& menu) {
    if (fView.IsPdfViewerEnabled())
        return;
    auto* resize = new QAction(LookupMsgWord(PXMsg_ResizeMenuItem), &menu);
    resize->setEnabled(!fView.IsEmpty() || IsFigureSelected());
    connect(resize, &QAction::triggered, [this] {
        if (IsFigureSelected())
            LeaveFigure();
        fView.Proc().DoPreviews({peResize});
    });
    menu.insertAction(menu.actions().value(0), resize);
    auto* eyes = menu.addAction(LookupMsgWord(PXMsg_RemoveRedEyes), [this] { fView.Proc().RemoveRedEyes(); });
    eyes->setStatusTip(LookupMsgWord(PXMsg_RemoveTheRedEyeEffectFromTheSelection));
    eyes->setEnabled(fView.Selected() && !IsFigureSelected()); // elsewhere, red is the right colour
}

void TEditorWindow::CompleteViewMenu(QMenu& menu) {
    auto* units = new QMenu(LookupMsgWord(PXMsg_MeasureIn), &menu);
    menu.insertMenu(menu.actions().back(), units); // beside the tools that measure
    fView.RulerParams().AddItemsToPopupMenu(*units);
    for (QAction* unit : units->actions()) // the rulers show pixels where no resolution is known
        unit->setChecked(unit->data().toInt() == PXGlobalSettings().DefaultMeasureUnit());
    auto* scale = new QAction(LookupMsgWord(PXMsg_SetScale), &menu);
    scale->setEnabled(!fView.IsPdfViewerEnabled() && !IsEmptyBackground(fView.GetLayer(0)));
    connect(scale, &QAction::triggered, [this] { SetScale(); });
    menu.insertAction(menu.actions().back(), scale);
    const auto isFullSize = [](const QAction* item) {
        return TCustomPixolanToolbar::ButtonID(*item) == FullSizeID;
    };
    if (const auto items = menu.actions(); !fView.IsPdfViewerEnabled()) {
        auto* fit = new QAction(ButtonIcon(ImageIndexOf(FitIcon), menu, 16, 0),
                                LookupMsgWord(PXMsg_FitToWindow) + "\tF", &menu);
        connect(fit, &QAction::triggered, [this] { fView.Fit(false); });
        menu.insertAction(*std::ranges::find_if(items, isFullSize), fit);
    }
    connect(units, &QMenu::triggered, [this](QAction* unit) { MeasureIn(TPXUnits(unit->data().toInt())); });
    menu.addSeparator();
    for (QDockWidget* dock : findChildren<QDockWidget*>())
        menu.addAction(dock->toggleViewAction());
    menu.addAction(&fFullScreen);
}

void TEditorWindow::MeasureIn(TPXUnits unit) {
    PXGlobalSettings().SetDefaultMeasureUnit(unit);
    fView.RulerParams().SetUnits(unit);
}

// Hides all other parts of the window, or restores them.
void TEditorWindow::ShowOnlyPicture(bool on) {
    if (on) {
        fPlaceBefore = Place();
        for (QWidget* part : findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
            if (part != centralWidget() && part->isVisible() && !part->isWindow())
                fHidden.append(part);
    }
    for (QWidget* part : fHidden)
        if (part)
            part->setVisible(!on);
    if (!on)
        fHidden.clear();
    setWindowState(windowState().setFlag(Qt::WindowFullScreen, on));
    fView.setFocus();
}

// Returns the place and size of the window, both now and when it isn't maximised. After full screen, Qt
// reports the whole screen for the latter.
QByteArray TEditorWindow::Place() const {
    const bool isLost = isFullScreen() || (isMaximized() && normalGeometry().contains(geometry()));
    return isLost && !fPlaceBefore.isEmpty() ? fPlaceBefore : saveGeometry();
}

// The version of the stored toolbars and panels. If one is added or removed, a new number resets the places
// of the others.
constexpr int ArrangementVersion = 1;
constexpr char PlaceKey[] = "window", PartsKey[] = "parts", OrderKey[] = "order",
               DescendingKey[] = "descending", UnitKey[] = "unit";

// Values that can't be read are ignored.
void TEditorWindow::KeepArrangementIn(const QString& fileName) {
    const QSettings& saved = fArrangement.emplace(fileName, QSettings::IniFormat);
    restoreGeometry(saved.value(PlaceKey).toByteArray());
    restoreState(saved.value(PartsKey).toByteArray(), ArrangementVersion);
    if (const int unit = saved.value(UnitKey).toInt(); unit > pxuPixels && unit <= pxuMiles)
        MeasureIn(TPXUnits(unit));
    if (const int order = saved.value(OrderKey).toInt(); order > pxsbNone && order <= pxsbImageSize) {
        fFolder.SetSortOrder(TPXPixolanMViewSortBy(order));
        const TPXMSortOptions descending{pxsDescending};
        fFolder.SetSortOptions(saved.value(DescendingKey).toBool() ? fFolder.SortOptions() + descending
                                                                   : fFolder.SortOptions() - descending);
    }
}

void TEditorWindow::SaveArrangement() {
    if (!fArrangement)
        return;
    // The window manager hasn't yet given the window its old size when the full screen ends here.
    const QByteArray place = Place();
    if (isFullScreen())
        fFullScreen.trigger();
    fArrangement->setValue(PlaceKey, place);
    fArrangement->setValue(PartsKey, saveState(ArrangementVersion));
    fArrangement->setValue(UnitKey, int(PXGlobalSettings().DefaultMeasureUnit()));
    fArrangement->setValue(OrderKey, int(fFolder.SortOrder()));
    fArrangement->setValue(DescendingKey, fFolder.SortOptions().Has(pxsDescending));
}

void TEditorWindow::AddStatusBar() {
    fUse.setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    statusBar()->addWidget(&fUse, 1);
    statusBar()->addPermanentWidget(&fFacts);
    statusBar()->addPermanentWidget(&fFrames);
    fFrames.setFixedWidth(300);
    fFrames.setFocusPolicy(Qt::ClickFocus);
    fFrames.setAccessibleName(LookupMsgWord(PXMsg_Position));
    // The step is delayed, as the slider begins to repeat it only after this signal.
    connect(&fFrames, &QSlider::actionTriggered, [this] {
        fChosenFrame = fFrames.sliderPosition();
        Soon([this] { GoToChosenFrame(); });
    });
    // By default, Page Down moves a slider back, while it goes forward in the picture.
    const auto add = [this](Qt::Key key, QSlider::SliderAction step) {
        new QShortcut(
            key, &fFrames, [=, this] { fFrames.triggerAction(step); }, Qt::WidgetShortcut);
    };
    add(Qt::Key_PageUp, QSlider::SliderPageStepSub);
    add(Qt::Key_PageDown, QSlider::SliderPageStepAdd);
}

// Several steps may have been made since the last call. Only the newest position counts.
void TEditorWindow::GoToChosenFrame() {
    if (fIsOpening || !fChosenFrame)
        return;
    const int frame = *fChosenFrame;
    if (fView.IsPdfViewerEnabled()) {
        fView.PdfViewer().SetPageIndex(frame);
    } else {
        fView.SetPlaying(false);
        if (frame != fView.IO().Params().ImageIndex())
            Load(fFolder.ShownFile(), frame);
    }
    if (fChosenFrame == frame)
        fChosenFrame.reset();
}

// If a question or a progress dialog appears, it gets the release of the mouse button, and the slider would
// go on forever.
void TEditorWindow::LetGoOfFrames() {
    const QSignalBlocker silence(fFrames);
    const bool hadFocus = focusWidget() == &fFrames; // even if another window is active
    fFrames.setEnabled(false);
    fFrames.setEnabled(true);
    if (hadFocus)
        fFrames.setFocus();
}

// Called whenever the program has handled all events.
void TEditorWindow::ShowState() {
    if (fShowsWork)
        return;
    fWork.reset();
    if (fIsOpening) // and may be asking for a password
        return;
    const bool isDocument = fView.IsPdfViewerEnabled();
    fScale.Follow();
    fFolder.FollowPicture();
    // Documents have other shortcuts, and a hidden toolbar doesn't update its own.
    if (std::exchange(fHadDocument, isDocument) != isDocument)
        for (QToolBar* toolbar : findChildren<QToolBar*>(Qt::FindDirectChildrenOnly))
            if (auto* own = dynamic_cast<TPixolanViewToolbar*>(toolbar); own && !own->isVisible())
                own->UpdateButtons();
    // setWindowModified isn't used, as it wakes the window manager even if nothing changes.
    setWindowTitle(fFolder.ShownName() + (fView.Modified() ? "*" : "") + " - Workbench");
    // The filter keeps letters and thin lines even. From 200 % on, the picture shows its single pixels.
    const TResampleFilter filter = fView.Zoom() < 200 ? rfWICCubicHQ : rfNone;
    if (fView.ZoomFilter() != filter)
        fView.SetZoomFilter(filter);

    const int index = fView.IO().Params().ImageIndex(), count = fView.IO().Params().ImageCount();
    QStringList facts;
    if (!isDocument && !IsEmptyBackground(fView.GetLayer(0))) {
        const TPXCropToolInteraction& crop = fView.CropTool();
        const bool isCropping = crop.InteractionState() == pxisCropping;
        if (isCropping || fView.Selected()) {
            const TRect part = isCropping ? crop.GetBitmapPolygon()
                                          : TRect{fView.SelX1(), fView.SelY1(), fView.SelX2(), fView.SelY2()};
            facts += FormatText(LookupMsgWord(PXMsg_XxXSelected), part.Width() + 1, part.Height() + 1);
        }
        facts +=
            FormatText(LookupMsgWord(PXMsg_XxXPixels), fView.GetLayer(0).Width(), fView.GetLayer(0).Height());
    }
    // If a page is damaged, the view still shows the previous one, but the next step starts from the damaged
    // page.
    const TPixolanIO::TPictureSource& shown = fView.IO().PictureSource;
    const bool isMissing = !isDocument && shown.FileName == fFolder.ShownFile() && shown.ImageIndex != index;
    if (count > 1)
        facts += FormatText(LookupMsgWord(isMissing ? PXMsg_XOfXCantBeOpened : PXMsg_XOfX), index + 1, count);
    fFacts.setText(facts.join(", "));
    fFrames.setVisible(count > 1);
    if (!fFrames.isSliderDown() && !fChosenFrame) {
        fFrames.setRange(0, count - 1);
        fFrames.setPageStep(std::max(count / 10, 1));
        fFrames.setValue(index);
    }

    // A page of a document has only the layers that are drawn on it.
    if (fHasPainted)
        ShowStateOfTools(isDocument ? fView.LayersCount() > 1 : fFolder.ShowsPicture());
}

void TEditorWindow::ShowStateOfTools(bool hasLayers) {
    // Without a mode, dragging would do nothing, and the modes for texts of a page do nothing in a
    // photograph.
    TPXMouseInteract modes = fView.MouseInteractGeneral();
    if (!fView.IsPdfViewerEnabled())
        modes = modes - MovingOnPages - SelectingOnPages;
    const bool isOnLayers = !fView.MouseInteractLayers().IsEmpty();
    constexpr TPXMouseInteract resting{miScroll};
    if (!isOnLayers && (modes - resting).IsEmpty() && fView.MouseInteractGeneral() != resting)
        RestMouse();
    if (LacksPixels()) // for example after an undo
        LeaveFigure();
    FitBrushes();
    if (IsFigureSelected() && fView.InteractionState() == pxisNone && !QApplication::activeModalWidget())
        fLooks.Follow(*fView.CurrentLayer(), Unit());
    fLayers.SetAttachedPixolanView(hasLayers ? &fView : nullptr);
    fLayers.setFocusPolicy(hasLayers ? Qt::StrongFocus : Qt::ClickFocus); // Tab skips an empty list
    fCropTool.setEnabled(hasLayers && !fView.IsPdfViewerEnabled());
    fCopyAll.setEnabled(fView.LayersCount() > 1 && !fView.IsPdfViewerEnabled());
    fCropTool.setChecked(fView.MouseInteractGeneral().Has(miCropTool));
    const std::pair shown(fView.MouseInteractGeneral(), fView.MouseInteractLayers());
    if (std::exchange(fShownModes, shown) != shown)
        TellUseOfTool();
    // A cross would suggest that dragging selects something.
    TCursor cursor = TPixolanView::DefaultCursor;
    if (IsMouseAtRest())
        cursor = fView.CanScroll() ? TCursor(crScrollHand) : TCursor(crDefault);
    if (fView.Cursor() != cursor)
        fView.SetCursor(cursor);
}

}
