// What the picture looks like in the window, and what mouse, keys and commands do there.
#include <algorithm>

#include <QApplication>
#include <QClipboard>
#include <QLabel>
#include <QMimeData>
#include <QScreen>
#include <QStatusBar>

#include "actions/commands/action_list.h"
#include "actions/commands/editor.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "actions/pxxActionsMulti.h"
#include "actions/pxxMenus.h"
#include "actions/pxxToolbars.h"
#include "foundation/desktop/clipboard_files.h"
#include "foundation/desktop/file_names.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "io/formats/file_formats.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "pdf/pdf_viewer.h"
#include "processing/pixolanproc.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/tools/crop_tool.h"
#include "viewer/tools/fill_tool.h"
#include "viewer/tools/layer_creation.h"
#include "viewer/tools/overlay_buttons.h"
#include "viewer/tools/rotate_tool.h"
#include "viewer/tools/tool_support.h"
#include "workbench/editor_window.h"
#include "workbench/turned_captions.h"
#include "workbench/turned_shapes.h"

namespace pixolan {

// ---- Look -------------------------------------------------------------------------------------------------

// The longer side of a photograph has 200 of these, the shorter one of a long strip 100.
int TEditorWindow::Unit() {
    const auto [shorter, longer] = std::minmax({fView.GetLayer(0).Width(), fView.GetLayer(0).Height()});
    return std::max(std::min(longer / 200, shorter / 100), 2);
}

// The library's hairlines and small black letters would be lost on a photograph.
static void DressNewLayer(TPXLayer& layer, int unit) {
    const TPXLayerKind kind = layer.Kind();
    if (TFont* font = layer.Font()) {
        font->SetHeight(-8 * unit);
        font->SetColor(clRed);
    }
    if (kind == pxlkImage || kind == pxlkText)
        return;
    layer.SetBorderColor(clRed);
    layer.SetBorderWidth(unit);
    if (kind == pxlkShape) // it is drawn around something, which stays in sight
        layer.SetFillColor(clNone);
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer)) {
        line->SetShapeSize(6 * unit);
        line->SetShapeFillColor(clRed);
    }
}

// The box, but for the empty end of its lines. The cursor stands behind the words.
static TRect RoomOfWords(TPXTextLayer& text, const TRect& picture) {
    TRect room = text.LayerRect();
    if (text.HasFrame() || text.AutoSize() || room.Right <= picture.Right) // to look for the words takes time
        return room;
    const int end = text.Text().isEmpty() ? room.Left : SeenRect(text).Right;
    room.Right = std::min(room.Right, end + std::abs(text.Font()->Height()) / 2);
    return room;
}

// A document is what its background covers, and all else ends there. But no word shall vanish: neither by the
// box of its text, nor as it is typed beyond the edge. Nor do the handles of the box. What the user has moved
// there stays until it becomes larger than it was.
static void KeepWords(TPixolanView& view, int changed, TPXLayerEvent event, TSize was) {
    for (int i = 1; i < view.LayersCount(); ++i) {
        auto* text = dynamic_cast<TPXTextLayer*>(&view.GetLayer(i));
        if (!text || !(text->Selected() || i == changed))
            continue;
        KeepLines(*text, event);
        bool grows = event == pxlCreated || event == pxlEdited || event == pxlTextEditorChange;
        if (event == pxlEditedProps && text->Rotate() == 0) { // it may have larger letters now
            const int height = text->Height();
            text->SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
            grows = text->Height() > height ||
                    (FollowsWords(*text) && (text->Width() > was.Width || text->Height() > was.Height));
        }
        if (!grows)
            continue;
        const std::optional<TRect> picture = CroppingRect(view.GetLayer(0));
        if (!picture || Intersection(text->LayerRect(), *picture) == text->LayerRect())
            continue;
        const TDPoint way = ShiftInto(RoomOfWords(*text, *picture), *picture);
        text->MoveTo(text->PosXD() + way.X, text->PosYD() + way.Y);
        if (event != pxlTextEditorChange && !text->AutoSize() && !text->HasFrame() &&
            text->LayerRect().Right > picture->Right)
            FollowWords(*text);
        view.PositionTextEditor(false);
    }
}

// Of the selected layers and this one, or of all.
static void KeepShapes(TTurnedShapes& shapes, TPixolanView& view, int changed, TPXLayerEvent event) {
    for (int i = 1; i < view.LayersCount(); ++i) {
        auto* shape = dynamic_cast<TPXShapeLayer*>(&view.GetLayer(i));
        if (shape && !shape->Locked() && (shape->Selected() || i == changed || changed == pxliAll))
            shapes.Follow(*shape, event);
    }
}

void TEditorWindow::SetUpView() {
    fView.setFocusPolicy(Qt::StrongFocus); // Tab leads to it, too
    fView.SetBorder(false);
    fView.SetBackgroundOuter(0x585858);
    // What pictures get where they have nothing, such as the corners of a turned photograph. A hole stays
    // one to the eye.
    fView.SetBackground(clWhite);
    fView.SetBackgroundColor2(0xD8D8D8);
    fView.SetBackgroundStyle(pxbsChessboard);
    fView.SetAutoShrink(true);
    fView.DelayZoomFilter = true;
    fView.MagicWandMode = pxwExclusive; // a click beside a figure doesn't select the figure, too
    fView.FillTool().Tolerance = fView.MagicWandTolerance; // in a photograph no two pixels are quite alike
    fView.CloneTool().ClipToBounds = true;                 // what is cloned ends with the picture
    fView.CropTool().Options.Include(pxcoLimitToBounds);   // who begins beside a corner means the corner
    fView.CropTool().Options.Include(pxcoRotationGrip);    // and beside the frame, another one
    fView.RotateTool().AntialiasMode = pxrFast;            // straight edges get no stairs
    fView.RotateTool().MouseSensitivity = 0.25;            // a crooked horizon is off by a few degrees only
    fView.ButtonParams().MaxHeightButtons = false; // what lies at the side of a page can be moved, too
    fView.SetLayersCropped(true);
    TPXGripStyle grips;
    grips.Size = qRound(grips.Size * devicePixelRatioF()); // in the screen's own pixels
    fView.SetSelectionGripStyle(grips);
    fView.SetLayersGripStyle(grips);
    fView.LayersResizeAspectRatio = pxarLayerDefaultOnCornerGrip;
    // Whoever has written a text and presses Delete doesn't mean the photograph below it.
    fView.SetLayerOptions(fView.LayerOptions() + TPXLayerOptions{loAutoTextEditing, loProtectBackground,
                                                                 loAutoSelectMask, loAutoUndoChangesByUser});
    fView.OnNewLayer = [this](TPixolanView& view, int index, TPXLayerKind) {
        if (fCopies)
            return;
        DressNewLayer(view.GetLayer(index), Unit());
        fLooks.Dress(view.GetLayer(index), Unit());
    };
    const auto shapes = std::make_shared<TTurnedShapes>();
    const auto size = std::make_shared<TSize>(); // of the current layer, as it was seen last
    const auto remember = [this, size] {
        if (const TPXLayer* layer = fView.CurrentLayer())
            *size = {layer->Width(), layer->Height()};
    };
    fView.OnLayerNotify = [=](TPixolanView& view, int changed, TPXLayerEvent event) {
        KeepShapes(*shapes, view, changed, event);
        KeepWords(view, changed, event, *size);
        remember();
    };
    fView.OnImageChangeEx = [=](TPixolanView& view, int change) {
        if (change == pxicLayers)
            return;
        KeepShapes(*shapes, view, pxliAll, pxlSelected);
        remember();
    };
    fView.Proc().SetAutoUndo(true);
    fView.Proc().SetUndoLimit(100);

    TIOParams& files = fView.IO().Params();
    files.PSD_LoadLayers = true;
    files.TIFF_Compression = ioTIFF_LZW; // of new files
    files.PNG_Filter = ioPNG_FILTER_ALL; // photographs take half the room
    ChoosePdfPages();
    fView.OnImageSeek = [this](TPixolanView&, TPXIOSeekDestination, const QString&, int& frame) {
        LeaveFrame(frame);
    };
    fView.OnImageLoaded = [this](TPixolanView&) { MakeRoomForColors(); };
    fView.SetOnSaveUndo([this](TPixolanProc& proc, TPXUndoSource) { MakeRoomForStroke(proc); });
    // An animation moves until somebody begins to work on it.
    fView.OnPlayFrame = [this](TPixolanView& animation, int, bool&) {
        if (!IsMouseAtRest() || animation.Selected() || animation.LayersCount() > 1 ||
            QApplication::activeModalWidget())
            animation.SetPlaying(false);
    };
}

// ---- Mouse ------------------------------------------------------------------------------------------------

// Around the view lie the window's own tools. So a small toolbar stays in it: above what it serves, else
// below that. It never covers the handle.
static void KeepInView(TPixolanView& view, QWidget& toolbar, int lowerEdge, const QRect& handle = {}) {
    constexpr int gap = 4;
    const QRect area(view.mapToGlobal(QPoint()), view.size());
    QRect place = toolbar.geometry();
    place.moveRight(std::min(place.right(), area.right()));
    place.moveLeft(std::max(place.left(), area.left()));
    // One that is wider than the view ends with the screen.
    place.moveRight(std::min(place.right(), view.screen()->availableGeometry().right()));
    const auto leaveHandle = [&] {
        if (place.intersects(handle.translated(area.topLeft())))
            place.moveBottom(area.top() + handle.top() - gap);
    };
    leaveHandle();
    if (place.top() < area.top())
        place.moveTop(area.top() + std::max(lowerEdge, handle.bottom()) + gap);
    place.moveBottom(std::min(place.bottom(), area.bottom()));
    leaveHandle(); // there is room neither above nor below
    toolbar.setGeometry(place);
}

// The round one that turns the selected layer. It isn't there while the points of a line can be moved.
static QRect TurningHandle(TPixolanView& view) {
    const TPXMouseInteractLayers mode = view.MouseInteractLayers();
    TPXLayer& layer = view.FirstSelectedLayer();
    if (!mode.Has(mlRotateLayers) || (mode.Has(mlEditLayerPoints) && layer.SupportsFeature(pxlfPointEditing)))
        return {};
    const QRect grip = view.GetLayerGripRects(layer.LayerIndex()).back().ToQt();
    const double ratio = view.devicePixelRatioF();
    return {grip.topLeft() / ratio, grip.size() / ratio};
}

// That a click means: by its words, or within its frame, which is seen while it is selected. A locked one is
// written upon, as the picture is.
static int TextAt(TPixolanView& view, TPoint point) {
    const auto isText = [&](int layer) {
        return layer > 0 && view.GetLayer(layer).Kind() == pxlkText && view.GetLayer(layer).Visible() &&
               !view.GetLayer(layer).Locked();
    };
    const int hit = view.FindLayerAt(point.X, point.Y, /*selectablesOnly=*/true, /*selectTransparent=*/false);
    if (isText(hit))
        return hit;
    const int current = view.LayersCurrent();
    return isText(current) && view.CurrentLayer()->PointOverLayer(point.X, point.Y, true, 0) ? current : -1;
}

void TEditorWindow::SetUpMouse() {
    RestMouse();
    SetUpWheel(false);
    fView.SetAutoToolbars({pxvSelection, pxvLayerSelection});
    fView.OnHoverToolbar = [](TPixolanView& view, TPixolanViewHoverToolbar& toolbar,
                              TPXHoverToolbarEventType event) {
        if (event != pxhtPosition)
            return;
        const bool isForLayer = toolbar.ButtonMode() == pxvLayerSelection;
        const TRect served =
            isForLayer ? view.FirstSelectedLayer().ClientAreaBox() : view.SelectionScreenBox();
        KeepInView(view, toolbar, qRound(served.Bottom / view.devicePixelRatioF()),
                   isForLayer ? TurningHandle(view) : QRect());
    };
    fView.OnActivateTextEditor = [this](TPixolanView& view, int, QWidget* editor) {
        auto* text = dynamic_cast<TPXRichEdit*>(editor);
        if (!text)
            return;
        text->OnHoverToolbar = [&view](TPXRichEdit& words, QWidget* toolbar, TPXHoverToolbarEventType event) {
            if (event == pxhtPosition)
                KeepInView(view, *toolbar, words.geometry().bottom());
        };
        // Words of a note or another program become as large as those around them, not as they were there.
        text->OnQueryAcceptData = [this](TPXRichEdit& words, const QMimeData& data, bool, bool& handled) {
            const QClipboard& clipboard = *QGuiApplication::clipboard();
            handled = &data == clipboard.mimeData() && data.hasText() &&
                      (!clipboard.ownsClipboard() || fCopiedNote);
            if (handled)
                words.SetSelText(data.text());
        };
    };
    fView.OnContextPopup = [this](TPoint mouse) {
        // As the tip of that tool says.
        if (fView.MouseInteractGeneral().Has(miZoom) && mouse != TPoint{-1, -1}) {
            fView.ZoomOut(false, mouse.X, mouse.Y);
            return true;
        }
        // The background is a layer too, but its menu is that of the picture.
        fView.PopupMenus = {pxvEditing, pxvSelection, pxvPdfEditing};
        if (fView.LayersCurrent() > 0)
            fView.PopupMenus.Include(pxvLayerSelection);
        return false;
    };
    fView.OnDblClick = [this] {
        if (fView.InteractionState() == pxisCropping)
            fView.CropTool().Crop();
        else if (IsMouseAtRest() && !fView.MouseInteractGeneral().Has(miZoom))
            QMetaObject::invokeMethod(this, &TEditorWindow::LookCloser, Qt::QueuedConnection);
    };
    // With the tool for texts a click upon one goes on with that. Elsewhere it counts as a drag over room for
    // a line, unless it ends another text. A hand moves a little as it clicks.
    fView.OnMouseDown = [this](TMouseButton, TShiftState shift, int x, int y) {
        fPress = {x, y};
        fCopies = shift.Has(ssCtrl) && fView.MouseInteractLayers().Has(mlMoveLayers);
        if (!shift.Has(ssDouble))
            fMayWrite = fView.TextEditingLayer() < 0;
    };
    fView.OnMouseUp = [this](TMouseButton button, TShiftState shift, int x, int y) {
        fCopies = false;
        const double reach = QApplication::startDragDistance() * fView.devicePixelRatioF();
        if (button != mbLeft || !fView.MouseInteractLayers().Has(mlCreateTextLayers) ||
            std::max(std::abs(x - fPress.X), std::abs(y - fPress.Y)) >= reach)
            return;
        TPXLayerCreateInteraction& tool = fView.LayerCreateTool();
        const int text = TextAt(fView, {x, y});
        if (text > 0)
            QMetaObject::invokeMethod(
                this, [=, this] { fView.LayersActivateTextEditor(text); }, Qt::QueuedConnection);
        if (text > 0 || !fMayWrite)
            return tool.Cancel();
        // Room for ten letters or more, however large they have been chosen. A narrow picture has shorter
        // lines.
        TPXTextLayer next(fView.GetLayer(0).Owner());
        DressNewLayer(next, Unit());
        fLooks.Dress(next, Unit());
        const double zoom = fView.Zoom() / 100, letter = std::abs(next.Font()->Height()) * zoom;
        const double width = std::min(10 * letter, fView.GetLayer(0).Width() * zoom);
        tool.MouseMoveExclusive(shift, x + RoundCoordinate(width), y + RoundCoordinate(1.5 * letter), true);
    };
    // The ruler goes when the button is released, and whoever has measured wants to write it down.
    fView.OnMeasure = [this](TPixolanView&, TPXMeasureType, TPXLayer& ruler, double, TPXUnits&) {
        fUse.setText(ruler.RulerHint().replace("\r\n", ", "));
    };
    fView.OnUserInteraction = [this](TPixolanView& view, TPXUserInteractionEvent event, int) {
        if (event == pxiPDFObjectAdded) // whoever pastes something on a page wants to move it to its place
            view.SetMouseInteractGeneral(MovingOnPages);
        else if (event == pxiCropEnacted) // the tool is still at work
            QMetaObject::invokeMethod(this, &TEditorWindow::RestMouse, Qt::QueuedConnection);
    };
}

// Away from oneself means up the page, and nearer to what the mouse points at.
void TEditorWindow::SetUpWheel(bool forDocument) {
    const TPXMouseWheelParams zoom{
        .InvertDirection = true, .Action = pxmwZoom, .Value = 20, .ZoomPosition = pxmwMouse},
        scroll{.Action = pxmwVScroll};
    fView.MouseWheelParams = forDocument ? scroll : zoom;
    fView.MouseWheelParamsAlt = zoom;
}

// A double click shows the single pixels, and the next one the whole again. The library's own goes by steps.
void TEditorWindow::LookCloser() {
    if (fView.TextEditingLayer() >= 0) // it was meant for that
        return;
    if (fView.CanScroll())
        return fView.Fit(false);
    const double before = fView.Zoom();
    const TPoint mouse = fView.MousePos();
    fView.ZoomIn(/*fitAndFullOnly=*/true, mouse.X, mouse.Y);
    if (fView.Zoom() == before)
        fView.ZoomOut(/*fitAndFullOnly=*/true);
}

void TEditorWindow::RestMouse() {
    fView.SetMouseInteractLayers({});
    fView.SetMouseInteractGeneral({miScroll});
}

// Whoever goes on to the next picture wants to look at it. But dust is removed from one after the other, and
// they are measured so.
void TEditorWindow::LeaveTool() {
    constexpr TPXMouseInteract stays =
        LookingTools + SelectingOnPages + MovingOnPages +
        TPXMouseInteract{miBrushTool,   miCloneTool,      miRetouchTool, miMeasureLength,
                         miMeasureRect, miMeasureEllipse, miMeasurePath, miMeasureAngle};
    if (!fView.MouseInteractLayers().IsEmpty() || !(fView.MouseInteractGeneral() - stays).IsEmpty())
        RestMouse();
}

// It only looks at the picture.
bool TEditorWindow::IsMouseAtRest() {
    return fView.MouseInteractLayers().IsEmpty() && (fView.MouseInteractGeneral() - LookingTools).IsEmpty();
}

// Then a key may be meant for the tool, or for what is selected, and not for the file.
bool TEditorWindow::IsAtWork() {
    return fView.Selected() || fView.LayersCurrent() > 0 || !(IsMouseAtRest() || fView.IsPdfViewerEnabled());
}

// ---- Keys -------------------------------------------------------------------------------------------------

// A click in the folder opens a picture, and the next thing is to look closely, to turn it, or to search a
// document. So these keys work there, too, and where a layer is chosen.
void TEditorWindow::AddKeys() {
    const auto addKeys = [this](QAction& command, const QList<QKeySequence>& keys) {
        command.setShortcuts(keys);
        command.setShortcutContext(Qt::WidgetShortcut);
        for (QWidget* place : std::initializer_list<QWidget*>{&fView, &fFolder, &fLayers})
            place->addAction(&command);
    };
    const auto add = [&](TPXAction* command, int id, const QList<QKeySequence>& keys) {
        command->BindTo(&fView);
        command->Tag = id; // by which the menus show the key
        addKeys(*command, keys);
        return command;
    };
    auto* fit = new QAction(this);
    connect(fit, &QAction::triggered, [this] {
        if (!fView.IsPdfViewerEnabled())
            fView.Fit(false);
    });
    addKeys(*fit, {Qt::Key_F});
    add(new TPixolanViewZoomIn(this), ZoomInID, {QKeySequence("Ctrl++"), QKeySequence("Ctrl+=")});
    add(new TPixolanViewZoomOut(this), ZoomOutID, {QKeySequence("Ctrl+-")});
    add(new TPixolanViewZoomFullSize(this), FullSizeID, {QKeySequence("Ctrl+0")});
    add(new TPXPdfViewerFindDialog(this), 0, {QKeySequence::Find});
    add(new TPixolanViewRedo(this), 0, {QKeySequence("Ctrl+Shift+Z")}); // as in most programs, beside Ctrl+Y
    for (TPXAction* turn : {add(new TPixolanViewRotateLeft(this), RotateLeftID, {QKeySequence("Ctrl+L")}),
                            add(new TPixolanViewRotateRight(this), RotateRightID, {QKeySequence("Ctrl+R")})})
        turn->OnUpdate = [this](TPXAction& command, bool& handled) {
            // It would seem to mean all that are selected. Those have their menu.
            if ((handled = fFolder.hasFocus() && fFolder.MultiSelectedImagesCount() > 1))
                command.setEnabled(false);
        };
}

// The selected line, when its label waits for the first word.
static TPXLineLayer* LineToLabel(TPixolanView& view) {
    auto* line = dynamic_cast<TPXLineLayer*>(view.CurrentLayer());
    return line && line->LabelPosition() != pxlpHide && line->LabelText().trimmed().isEmpty() ? line
                                                                                              : nullptr;
}

// That word makes it, and nothing before.
static void BeginLabel(TPixolanView& view) {
    const TPXLineLabelPos position = LineToLabel(view)->LabelPosition();
    view.Proc().CallOff(view.Proc().GetUndoInfo(0).Id);
    if (auto* line = dynamic_cast<TPXLineLayer*>(view.CurrentLayer()))
        line->SetLabelPosition(position);
}

void TEditorWindow::SetUpKeys() {
    AddKeys();
    fView.OnSpecialKey = [this](TPixolanView&, int key, TShiftState shift, bool& handled) {
        handled = shift.IsEmpty() && fView.InteractionState() == pxisNone && TakeKey(key);
    };
    // Whoever leaves a text by Escape wants to keep its words, and a copied picture can't go into them.
    fView.OnTextEditorKeyDown = [this](TPixolanView& view, uint16_t& key, TShiftState shift) {
        const TEditor text(*view.LayersTextEditor());
        const uint16_t pressed = std::exchange(key, 0);
        const bool isControl = shift == TShiftState{ssCtrl};
        if (pressed == VK_ESCAPE)
            view.FinishEditing();
        else if (isControl && pressed == 'V')
            Run<TPixolanViewPasteFromClipboard>();
        else if (isControl && pressed == 'Y')
            text.Redo(); // a plain field knows only Ctrl+Shift+Z
        else if (isControl && pressed == 'Z' && !text.CanUndo())
            Run<TPixolanViewUndo>();
        else
            key = pressed;
    };
    fView.OnVirtualKey = [this](TPixolanView&, uint32_t key, uint32_t, bool isDown) {
        if (!isDown)
            return;
        if (key == VK_SPACE && !IsAtWork())
            Run<TPixolanViewSeekNext>();
        else if (key == VK_BACK && !IsAtWork())
            Run<TPixolanViewSeekPrior>();
        if (fView.IsPdfViewerEnabled()) // which knows the others itself
            return;
        if (key == VK_PRIOR)
            Run<TPixolanViewSeekPrior>();
        else if (key == VK_NEXT)
            Run<TPixolanViewSeekNext>();
        else if (key == VK_HOME)
            Run<TPixolanViewSeekFirst>();
        else if (key == VK_END)
            Run<TPixolanViewSeekLast>();
    };
    // Delete means the part that is marked, or the file of a picture that nobody works on. The folder asks
    // first.
    fView.OnKeyboardShortcut = [this](TPXView&, TPXKeyboardShortcut key, bool& allow) {
        if (key == pxksRightAlign && !fView.IsLayerEditingMode())
            allow = false; // Ctrl+R turns a picture. Where there is none, it doesn't mean rulers.
        if (key != pxksDelete)
            return;
        if (fView.Selected() && !IsFigureSelected() && !fView.IsPdfViewerEnabled()) {
            allow = false;
            fView.Proc().CutToClipboard(pxcpSelection, /*cutAlpha=*/true, /*deleteOnly=*/true);
        } else if (!IsAtWork() && fView.LayersCount() == 1 && ShownEntry() >= 0 &&
                   ShownEntry() == fFolder.SelectedImage()) {
            allow = false;
            QMetaObject::invokeMethod(
                this, [this] { fFolder.DeleteSelectedFilesFromFolder(); }, Qt::QueuedConnection);
        }
    };
}

// Escape gives up one thing after the other. The arrows move what is selected, else the part that one looks
// at, else they go on to the next picture.
bool TEditorWindow::TakeKey(int key) {
    if (key == VK_ESCAPE) {
        if (fView.Selected()) {
            fView.Deselect();
        } else if (!IsMouseAtRest() || fView.LayersCurrent() > 0) {
            RestMouse();
            SelectPicture();
        } else if (isFullScreen()) {
            fFullScreen.trigger();
        } else {
            return false;
        }
        return true;
    }
    const int across = (key == VK_RIGHT) - (key == VK_LEFT), down = (key == VK_DOWN) - (key == VK_UP);
    if ((across == 0 && down == 0) || fView.Selected() || fView.LayersCurrent() > 0 ||
        (fView.IsPdfViewerEnabled() && fView.CanScroll())) // as it does itself
        return false;
    if (fView.CanScroll())
        fView.SetViewXY(fView.ViewX() + across * fView.ClientWidth() / 10,
                        fView.ViewY() + down * fView.ClientHeight() / 10);
    else if (across != 0)
        ChooseNeighbour(across);
    return true;
}

// ---- Commands ---------------------------------------------------------------------------------------------

template <typename... Kinds>
static bool Is(const QObject& command) {
    return (dynamic_cast<const Kinds*>(&command) || ...);
}

// What the editor does in place of a command.
struct TInstead {
    std::function<void()> Run;
    bool Enabled = true;
};

// A copied file only brings its name.
static bool ClipboardHasWords() {
    static constexpr char question = 0;
    return TActionList::Instance().OncePerClipboard(&question, 0, [] {
        const QMimeData* offered = QGuiApplication::clipboard()->mimeData();
        return offered && offered->hasText() && !offered->hasUrls();
    });
}

// A picture or layers go before them.
static bool ClipboardHasOnlyWords(TPixolanView& view) {
    static constexpr char question = 0;
    return TActionList::Instance().OncePerClipboard(&question, view.IsPdfViewerEnabled(), [&] {
        return ClipboardHasWords() && !view.Proc().CanPasteFromClipboard(pxcpLayer);
    });
}

// The file of a picture that was copied in another program. Nothing when there are several, or when something
// else can be pasted.
static QString CopiedPicture(TPixolanView& view) {
    const QStringList files = PasteFilesFromClipboard().value_or(TPXPastedFiles()).Files;
    const bool isPicture = files.size() == 1 && GetFileTypeByFileName(files.front()) != 0;
    return isPicture && !view.Proc().CanPasteFromClipboard(pxcpLayer) ? files.front() : QString();
}

// Whoever writes a note, the name of a file or a text upon the picture means that, and not what is selected
// in the picture. But a picture that comes without words is pasted upon the picture, and what was done before
// the first word is undone there.
static std::optional<TInstead> OnWords(TPixolanView& view, const TPXAction& command) {
    QWidget* const focused = TActionList::Instance().FocusedControl();
    QWidget* const open = focused && TEditor::IsEditor(*focused) ? focused : view.LayersTextEditor();
    if (!open)
        return {};
    const TEditor text(*open);
    const bool isOnPicture = open == view.LayersTextEditor();
    if (Is<TPixolanViewCutToClipboard>(command))
        return TInstead{[=] { text.Cut(); }, text.HasSelection()};
    if (Is<TPixolanViewCopyToClipboard>(command))
        return TInstead{[=] { text.Copy(); }, text.HasSelection()};
    if (Is<TPixolanViewPasteFromClipboard>(command) && (isOnPicture ? ClipboardHasWords() : text.CanPaste()))
        return TInstead{[=] { text.Paste(); }};
    // Too many presses in a note don't change the picture.
    const bool staysThere = !isOnPicture && (text.CanUndo() || text.CanRedo());
    if (Is<TPixolanViewUndo>(command) && (text.CanUndo() || staysThere))
        return TInstead{[=] { text.Undo(); }, text.CanUndo()};
    if (Is<TPixolanViewRedo>(command) && (text.CanRedo() || staysThere))
        return TInstead{[=] { text.Redo(); }, text.CanRedo()};
    return {};
}

// The words of a text upon the picture go and come back as one step. True when that was all: a text without a
// word goes at its end, and no redo brings it back.
static bool UndoWords(TPixolanView& view) {
    if (!view.LayersTextEditor())
        return false;
    const TEditor text(*view.LayersTextEditor());
    while (text.CanRedo() && !text.ReadOnly())
        text.Redo();
    const int before = view.LayersCount();
    const bool isNewLabel = !text.CanUndo() && LineToLabel(view);
    view.FinishEditing();
    return view.LayersCount() < before || isNewLabel;
}

// What is new lies near the corner of the picture, and a copy beside its original. Whoever looks at another
// part wants it there: in the middle, and beside what has come there before. New words wrap there.
static void BringIntoSight(TPixolanView& view, bool isNewText = false) {
    const TPXArrayOfInteger layers = view.LayersSelectedList();
    const TRect sight = Intersection(view.VisibleBitmapRect(), view.GetLayer(0).LayerRect());
    TRect box = RectangleToRect(view.LayersRect(/*selectedOnly=*/true, /*excludeLayer0=*/true));
    if (layers.empty() || sight.IsEmpty() || !Intersection(box, sight).IsEmpty())
        return;
    TPXLayer& first = view.GetLayer(layers.front());
    if (const int room = sight.Width() * 3 / 4; isNewText && box.Width() > room) {
        box.Right = box.Left + room;
        first.SetWidth(room);
    }
    // A large one begins in sight.
    TPoint way{std::max((sight.Left + sight.Right - box.Left - box.Right) / 2, sight.Left - box.Left),
               std::max((sight.Top + sight.Bottom - box.Top - box.Bottom) / 2, sight.Top - box.Top)};
    const auto isTaken = [&] {
        for (int i = 1; i < layers.front(); ++i)
            if (const TPXLayer& other = view.GetLayer(i);
                other.PosX() == first.PosX() + way.X && other.PosY() == first.PosY() + way.Y)
                return true;
        return false;
    };
    const int step = std::max(qRound(2000 / view.Zoom()), 1); // 20 pixels of the screen
    while (isTaken())
        way = {way.X + step, way.Y + step};
    for (const int layer : layers)
        view.GetLayer(layer).MoveTo(view.GetLayer(layer).PosXD() + way.X,
                                    view.GetLayer(layer).PosYD() + way.Y);
}

// Upon the picture, as if the user had written them there.
void TEditorWindow::PasteWords() {
    EditLayers();
    const auto editor = [this] { return dynamic_cast<TPXRichEdit*>(fView.LayersTextEditor()); };
    fView.Deselect();
    fView.SetLayersCurrentEx(fView.LayersCount() - 1, true, true, true); // it comes to lie above that
    {
        const TControlScope unreported = fView.Temporarily(fView.OnActionExecute, {});
        TPixolanViewTextLayersAdd newText;
        newText.SetPixolanView(&fView);
        newText.Execute();
    }
    BringIntoSight(fView, /*isNewText=*/true);
    const TControlScope oneStep = WithoutAutoUndo(fView);
    fView.LayersActivateTextEditor(fView.LayersCurrent());
    if (editor())
        editor()->PasteAsPlainText(); // as large as the picture needs it, not as its page had it
    fView.LayersCancelEditor(true);   // what is typed from now on is a step of its own
    fView.LayersActivateTextEditor(fView.LayersCurrent());
}

// What comes from the clipboard is put upon the open picture, and not in its place. But whoever has just
// copied what is selected wants it elsewhere, and other pictures are fitted into the frame.
bool TEditorWindow::PastesAsLayer() {
    return MayPasteLayers() && (HasCopiedSelection() || !fView.Selected());
}

bool TEditorWindow::MayPasteLayers() {
    const bool isEmpty = FileName().isEmpty() && !fView.Modified();
    return !isEmpty && !fView.IsPdfViewerEnabled();
}

void TEditorWindow::PasteFile() {
    fView.FinishEditing();
    if (!MayPasteLayers()) // there was only a text without a word
        return;
    const QString name = CopiedPicture(fView);
    TPXBitmap picture;
    TIOParams file;
    if (!picture.Read(name, &file))
        return statusBar()->showMessage(ExtractFileName(name) + " can't be opened.");
    fView.BringFromElsewhere(picture);
    fView.Deselect();
    const double pixelHeight = file.PixelHeightOnScreen();
    QSizeF size(picture.Width(), picture.Height() * pixelHeight);
    // The grips of a photograph that is larger than the open picture would lie out of sight.
    if (const QSizeF room(fView.GetLayer(0).Width(), fView.GetLayer(0).Height());
        size.boundedTo(room) != size)
        size.scale(room, Qt::KeepAspectRatio);
    fView.LayersAddEx({.Width = std::max(qRound(size.width()), 1),
                       .Height = std::max(qRound(size.height()), 1),
                       .SrcBitmap = &picture,
                       .DoSaveUndo = true,
                       .PixelHeight = pixelHeight});
    BringIntoSight(fView);
    EditLayers();
}

bool TEditorWindow::HasCopiedSelection() {
    return fView.Selected() && fView.SelectedRect() == fCopied;
}

std::optional<TInstead> TEditorWindow::InsteadOf(const TPXAction& command) {
    // Who turns the picture by a button while he writes a note takes back that first.
    const TPixolanProc& picture = fView.Proc();
    const bool isTurn =
        (Is<TPixolanViewUndo>(command) && picture.GetUndoInfo(0).Id > fStepBeforeNote) ||
        (Is<TPixolanViewRedo>(command) && !fNotes.CanRedo() && picture.GetRedoInfo(0).Id > fStepBeforeNote);
    if (!fNotes.hasFocus() || !isTurn)
        if (const std::optional<TInstead> onWords = OnWords(fView, command))
            return onWords;
    // The frame of that tool is no selection to the library, but it looks like one.
    if (Is<TPixolanViewCrop>(command) && fView.InteractionState() == pxisCropping)
        return TInstead{[this] { fView.CropTool().Crop(); }};
    if (SeeksInFolder(command)) {
        const int entry = PictureFor(command);
        return TInstead{[=, this] { Choose(entry); }, entry >= 0 && entry != fFolder.SelectedImage()};
    }
    if (!Is<TPixolanViewPasteFromClipboard>(command) || !MayPasteLayers())
        return {};
    if (ClipboardHasOnlyWords(fView))
        return TInstead{[this] { PasteWords(); }};
    const auto isFile = [this] { return !CopiedPicture(fView).isEmpty(); };
    if (TActionList::Instance().OncePerClipboard(this, 0, isFile))
        return TInstead{[this] { PasteFile(); }};
    return {};
}

// Whichever menu, button or key the user takes.
void TEditorWindow::SteerCommands() {
    const QClipboard* const clipboard = QGuiApplication::clipboard();
    connect(clipboard, &QClipboard::dataChanged, this, [=, this] {
        fCopied = clipboard->ownsClipboard() && fView.Selected() ? fView.SelectedRect() : TPXRectangle();
        fCopiedNote = clipboard->ownsClipboard() && fNotes.hasFocus();
    });
    TActionList& commands = TActionList::Instance();
    commands.OnUpdate = [this](TPXAction& command, bool& handled) {
        if (auto* paste = dynamic_cast<TPixolanViewPasteFromClipboard*>(&command))
            paste->PasteDest = PastesAsLayer() ? pxcpLayer : pxcpAuto;
        if (Is<TPixolanViewBaseSeek>(command))
            NameSeek(command);
        const std::optional<TInstead> instead = InsteadOf(command);
        if ((handled = instead || MeansPicture(command))) {
            command.setEnabled(!instead || instead->Enabled);
            command.setChecked(false); // a tool for pixels
        }
    };
    commands.OnExecute = [this](TPXAction& command, bool& handled) {
        if (const std::optional<TInstead> instead = InsteadOf(command)) {
            instead->Run();
            handled = true;
            return;
        }
        if (MeansPicture(command))
            LeaveFigure();
        if (Is<TPixolanViewUndo>(command)) {
            handled = UndoWords(fView);
        } else if (Is<TPixolanViewPasteFromClipboard>(command)) {
            if (MayPasteLayers()) // a picture would hide the text that is being written
                fView.FinishEditing();
            if (HasCopiedSelection())
                fView.Deselect();
        } else if (Is<TPixolanViewMouseEditLayers>(command)) {
            // Who has just drawn a line would go on with its points, and couldn't turn it.
            if (!command.Checked())
                fView.SetMouseInteractLayers({});
        } else if (Is<TPixolanViewMouseInteractLayers>(command)) {
            // Texts and figures are also begun upon what is selected. Whoever chooses their tool once more
            // goes on with it.
            SelectPicture();
            handled = command.Checked();
        } else if (Is<TPixolanMViewProcAction>(command)) {
            // The folder's menu turns files, also that of the open picture.
            auto* turn = dynamic_cast<TPixolanMViewTurnAction*>(&command);
            handled = !BringUpToDate() || (turn && TurnSelected(*turn));
        } else if (Is<TPixolanViewBaseSeek>(command)) {
            fView.SetPlaying(false);
        } else if (auto* saveAs = dynamic_cast<TPixolanViewLayersPromptToSave*>(&command)) {
            saveAs->OffersOwnType = true; // a photograph with a text upon it is still one
        }
    };
    fView.OnActionExecute = [this](TPXView&, QObject& command, int) { FollowCommand(command); };
}

// It has no pixels. Who turns, sizes, paints or brightens meanwhile goes on with the picture.
bool TEditorWindow::IsFigureSelected() {
    return fView.LayersCurrent() > 0 && fView.CurrentLayer()->Kind() != pxlkImage &&
           !fView.IsPdfViewerEnabled();
}

bool TEditorWindow::LacksPixels() {
    constexpr TPXMouseInteract tools{miCropTool,  miTransformTool, miRotateTool, miBrushTool,
                                     miCloneTool, miRetouchTool,   miColorFill,  miAlphaFill};
    return IsFigureSelected() && !(fView.MouseInteractGeneral() * tools).IsEmpty();
}

bool TEditorWindow::MeansPicture(const TPXAction& command) {
    constexpr int groups[] = {idSelect, idMeasure, idRetouch, idAdjustColors};
    const auto* onView = dynamic_cast<const TBasePXViewAction*>(&command);
    const TPXActionProperties needs = onView ? onView->ActionProperties() : TPXActionProperties();
    return IsFigureSelected() && ((needs.Has(iapRequiresImage) && !needs.Has(iapRequiresSelection)) ||
                                  std::ranges::count(groups, command.Tag) > 0);
}

void TEditorWindow::SelectPicture() {
    fView.FinishEditing();
    fView.SetLayersCurrentEx(0, true, true, true);
}

// A pasted picture that is selected with it is meant rather than the one below all.
void TEditorWindow::LeaveFigure() {
    fView.FinishEditing();
    const auto isPicture = [this](int index) {
        TPXLayer& layer = fView.GetLayer(index);
        return layer.Kind() == pxlkImage && !layer.IsMask();
    };
    const TPXArrayOfInteger selected = fView.LayersSelectedList();
    const auto picture = std::ranges::find_if(selected, isPicture);
    fView.SetLayersCurrentEx(picture == selected.end() ? 0 : *picture, true, true, true);
}

// A photograph has no other frames. Who looks for the next one means the next file.
bool TEditorWindow::SeeksInFolder(const TPXAction& command) {
    return Is<TPixolanViewBaseSeek>(command) && command.FindTarget() == &fView &&
           !fView.IsPdfViewerEnabled() && fView.IO().Params().ImageCount() <= 1;
}

// By what it leads to.
void TEditorWindow::NameSeek(TPXAction& seek) {
    const auto [thing, place] = SeeksInFolder(seek)          ? std::pair("Picture", "picture in the folder")
                                : fView.IsPdfViewerEnabled() ? std::pair("Page", "page")
                                                             : std::pair("Frame", "frame of this image");
    if (seek.Hint().contains(place))
        return;
    seek.UpdateLanguage();
    seek.SetCaption(seek.Caption().replace("Frame", thing));
    seek.SetHint(QString(seek.Hint()).replace("frame of this image", place));
}

static bool ChoosesTool(const QObject& command) {
    return Is<TPixolanViewMouseInteract, TPixolanViewMouseInteractLayers, TPixolanViewToolAction>(command);
}

// The hint of its command, however it was chosen. The groups of the toolbars make theirs only when they drop
// down.
void TEditorWindow::TellUseOfTool() {
    if (fTools.isEmpty())
        for (const int group : {idSelect, idMeasure, idAddLayers, idRetouch})
            AddDropDownActions(fTools, group, [this](TPXAction& tool) { tool.BindTo(&fView); });
    fUse.setText(fCropTool.isChecked() ? fCropTool.statusTip() : QString());
    for (const QPointer<TPXAction>& tool : TActionList::Instance().Actions())
        if (tool && ChoosesTool(*tool)) {
            tool->Update();
            if (tool && tool->Checked())
                fUse.setText(QString(tool->Hint()).replace('\n', ". "));
        }
    if (fView.MouseInteractLayers().Has(mlCreateTextLayers)) // the library's own needs a drag
        fUse.setText("Click where a text is to begin, or drag a box for it");
    else if (fView.MouseInteractGeneral().Has(miCloneTool))
        fUse.setText("Click on what is to be copied, then paint where it is to go");
}

void TEditorWindow::FollowCommand(QObject& command) {
    const bool pastes = Is<TPixolanViewPasteFromClipboard>(command);
    if (ChoosesTool(command)) // of two brushes, say
        fShownModes.reset();
    // The library takes the tool before it up again. Nobody who puts a brush away expects an eraser.
    if (auto* tool = dynamic_cast<TPixolanViewToolAction*>(&command)) {
        tool->Update();
        if (!tool->Checked())
            RestMouse();
    }
    // Who pastes or adds something goes on with that, also right after a click in the folder, and wants to
    // move it to its place.
    if (pastes)
        fView.setFocus();
    if ((pastes || Is<TPixolanViewLayersAdd>(command)) && fView.LayersCurrent() > 0) {
        if (!fView.Selected()) // else pixels have come into the frame
            BringIntoSight(fView, Is<TPixolanViewTextLayersAdd>(command));
        EditLayers();
    }
    // What waits for its words.
    const bool isLabel = Is<TPXLineLayerShowLabel>(command) && LineToLabel(fView);
    if (isLabel)
        BeginLabel(fView);
    if (isLabel || Is<TPixolanViewTextLayersAdd>(command))
        fView.LayersActivateTextEditor(fView.LayersCurrent());
}

void TEditorWindow::EditLayers() {
    RestMouse();
    Run<TPixolanViewMouseEditLayers>();
}

}
