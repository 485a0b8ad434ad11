// The look of the picture in the window, and what mouse and keys do there.
#include <algorithm>

#include <QApplication>
#include <QClipboard>
#include <QLabel>
#include <QMimeData>
#include <QScreen>

#include "actions/commands/editor.h"
#include "actions/pxxActions.h"
#include "actions/pxxToolbars.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "pdf/pdf_viewer.h"
#include "platform/controls/reading_order.h"
#include "platform/text/text.h"
#include "processing/pixolanproc.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/layers/word_room.h"
#include "viewer/tools/crop_tool.h"
#include "viewer/tools/fill_tool.h"
#include "viewer/tools/layer_creation.h"
#include "viewer/tools/overlay_buttons.h"
#include "viewer/tools/rotate_tool.h"
#include "workbench/editor_window.h"
#include "workbench/turned_captions.h"
#include "workbench/turned_shapes.h"

namespace pixolan {

// ---- Look -------------------------------------------------------------------------------------------------

// Returns 1/200 of the picture's longer side, or for a long strip 1/100 of its shorter side.
int TEditorWindow::Unit() {
    const auto [shorter, longer] = std::minmax({fView.GetLayer(0).Width(), fView.GetLayer(0).Height()});
    return std::max(std::min(longer / 200, shorter / 100), 2);
}

// Fits the size of brushes to the picture, unless the user has chosen another one.
void TEditorWindow::FitBrushes() {
    const int size = 3 * Unit(), before = std::exchange(fBrushSize, size);
    if (size == before)
        return;
    for (TPXCursorToolInteraction* tool : std::initializer_list<TPXCursorToolInteraction*>{
             &fView.BrushTool(), &fView.CloneTool(), &fView.RetouchTool()})
        if (before == 0 || tool->BrushSize() == before)
            tool->SetBrushSize(size);
    PXGlobalSettings().UpdateToolbars(false);
}

// The library blurs all pictures by the same few pixels, which wouldn't hide a face in a large photograph.
// Here a larger brush also blurs more.
static void FitBlurring(TPXRetouchToolInteraction& tool) {
    const int strength = std::min(tool.BrushWidth(), tool.BrushHeight()) / 4;
    tool.BlurRadius = std::clamp(strength, 5, 100);
    tool.PixelizeBlockSize = std::max(strength, 10);
}

// The library's hairlines and small black letters would hardly be visible on a photograph.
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
    if (kind == pxlkShape) // it is usually drawn around something that has to stay visible
        layer.SetFillColor(clNone);
    if (auto* line = dynamic_cast<TPXLineLayer*>(&layer)) {
        line->SetShapeSize(6 * unit);
        line->SetShapeFillColor(clRed);
    }
}

// Users mean the angle between the arms, even when they have drawn the other arm first.
static void TakeSmallerAngle(TPXLayer& layer) {
    if (auto* angle = dynamic_cast<TPXAngleLayer*>(&layer); angle && angle->SweepAngle() > 180)
        angle->InvertAngle();
}

// Removes the empty space beside the picture, as the handles of the box would be out of sight. It comes back
// when it is needed. Words in the picture stay where they are.
static void DropHiddenSpace(TPXTextLayer& text, const TRect& picture) {
    const TRect box = text.LayerRect();
    int left = std::max(picture.Left - box.Left, 0), right = std::max(box.Right - picture.Right, 0);
    if (text.AlignmentOfLines() == pxjCenter)
        left = right = std::max(left, right);
    text.SetLineLimit(std::max(text.LineLimit(), text.Width()));
    text.SetBounds(text.PosXD() + left, text.PosYD(), std::max(text.Width() - left - right, 1),
                   text.HeightD());
    MakeRoomForWords(text);
}

// Whether the box has become too small for its letters.
static bool LacksRoom(TPXTextLayer& text) {
    return text.SizeOfText(/*lengthenOnly=*/true).Height > text.Height() ||
           text.WidthForWords() > text.Width();
}

// All layers are cropped to the background. This keeps words visible that the box of their text would cut
// off, or that are typed beyond the edge. A text that the user has moved there stays until it grows.
static void KeepWords(TPixolanView& view, int changed, TPXLayerEvent event) {
    for (int i = 1; i < view.LayersCount(); ++i) {
        auto* text = dynamic_cast<TPXTextLayer*>(&view.GetLayer(i));
        if (!text || !(text->Selected() || i == changed))
            continue;
        KeepLines(*text, event);
        bool grows = event == pxlCreated || event == pxlEdited || event == pxlTextEditorChange;
        const TRect before = text->LayerRect();
        const bool mayLackRoom = event == pxlEditedProps || (event == pxlEdited && LacksRoom(*text));
        if (mayLackRoom && text->Rotate() == 0)
            MakeRoomForWords(*text);
        else if (event == pxlResized && !text->AutoSize() &&
                 text->GroupIndex() == 0) // it may have more lines
            text->SizeToText(/*enlargeOnly=*/true, /*lengthenOnly=*/true);
        grows |= text->LayerRect() != before;
        if (!grows)
            continue;
        const std::optional<TRect> picture = CroppingRect(view.GetLayer(0));
        if (!picture || Intersection(DrawnRect(*text), *picture) == DrawnRect(*text))
            continue;
        const TRect box = text->LayerRect();
        if (!text->AutoSize() && !text->HasFrame() &&
            (box.Left < picture->Left || box.Right > picture->Right))
            DropHiddenSpace(*text, *picture);
        const TDPoint way = ShiftInto(DrawnRect(*text), *picture);
        text->MoveTo(text->PosXD() + way.X, text->PosYD() + way.Y);
        view.PositionTextEditor(false);
    }
}

// Updates the selected shapes and `changed`, or all shapes.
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
    // Places without a picture become white, such as the corners of a rotated photograph. Transparent parts
    // show a chessboard.
    fView.SetBackground(clWhite);
    fView.SetBackgroundColor2(0xD8D8D8);
    fView.SetBackgroundStyle(pxbsChessboard);
    fView.SetAutoShrink(true);
    fView.DelayZoomFilter = true; // while the picture moves, it is drawn quickly
    fView.DelayZoomTime = 1;
    fView.MagicWandMode = pxwExclusive; // a click beside a figure doesn't select the figure, too
    fView.FillTool().Tolerance = fView.MagicWandTolerance; // in a photograph no two pixels are quite alike
    fView.CloneTool().ClipToBounds = true;                 // cloning ends at the edges of the picture
    fView.CropTool().Options.Include(pxcoLimitToBounds);   // a drag from beside a corner starts at it
    fView.CropTool().Options.Include(pxcoRotationGrip);    // so a drag beside the frame begins a new one
    fView.RotateTool().AntialiasMode = pxrBicubic;         // rotated pictures stay sharp, with smooth edges
    fView.CropTool().AntialiasMode = fView.LayersRotationFilter = pxrBicubic;
    fView.LayersMergeFilter = rfWICCubicHQ;
    fView.RotateTool().MouseSensitivity = 0.25;    // a crooked horizon is off by a few degrees only
    fView.RotateTool().KeyboardRotateStep = 0;     // the arrow keys go on to the next picture
    fView.ButtonParams().MaxHeightButtons = false; // or objects at the side of a page couldn't be moved
    fView.SetSelectionMaskDepth(8);                // round selections get smooth edges
    fView.SetLayersCropped(true);
    TPXGripStyle grips;
    grips.Size = qRound(grips.Size * devicePixelRatioF()); // in physical pixels
    fView.SetSelectionGripStyle(grips);
    fView.SetLayersGripStyle(grips);
    fView.LayersResizeAspectRatio = pxarLayerDefaultOnCornerGrip;
    // With loProtectBackground, pressing Delete after writing a text doesn't remove the photograph below it.
    fView.SetLayerOptions(fView.LayerOptions() + TPXLayerOptions{loAutoTextEditing, loProtectBackground,
                                                                 loAutoSelectMask, loAutoUndoChangesByUser});
    fView.OnNewLayer = [this](TPixolanView& view, int index, TPXLayerKind) {
        if (fCopies)
            return;
        DressNewLayer(view.GetLayer(index), Unit());
        fLooks.Dress(view.GetLayer(index), Unit());
    };
    const auto shapes = std::make_shared<TTurnedShapes>();
    fView.OnLayerNotify = [shapes](TPixolanView& view, int changed, TPXLayerEvent event) {
        KeepShapes(*shapes, view, changed, event);
        KeepWords(view, changed, event);
        if (event == pxlCreated)
            TakeSmallerAngle(view.GetLayer(changed));
    };
    fView.OnImageChangeEx = [shapes](TPixolanView& view, int change) {
        if (change != pxicLayers)
            KeepShapes(*shapes, view, pxliAll, pxlSelected);
    };
    fView.Proc().SetAutoUndo(true);
    fView.Proc().SetUndoLimit(100);

    TIOParams& files = fView.IO().Params();
    files.PSD_LoadLayers = true;
    files.TIFF_Compression = ioTIFF_LZW; // of new files
    files.PNG_Filter = ioPNG_FILTER_ALL; // this halves the size of photographs
    ChoosePdfPages();
    fView.PdfViewer().SetShowAllPages(true); // documents are read from one page to the next
    fView.OnImageSeek = [this](TPixolanView&, TPXIOSeekDestination, const QString&, int& frame) {
        LeaveFrame(frame);
    };
    fView.OnImageLoaded = [this](TPixolanView&) {
        MakeRoomForColors();
        fScale.TakePicture();
    };
    fView.OnIONotify = [this](auto&&, TPXIOWorkType event) {
        if (event == pxftBeforeSave) {
            fScale.Store();
            fSaving.emplace(fView, LookupMsgWord(PXMsg_SavingThePicture));
        }
        if (event != pxftAfterSave)
            return;
        fSaving.reset();
        Soon([this] { fFolder.RefreshFileList(); }); // a symbolic link doesn't change with its file
    };
    // An animation plays until the user begins to work on it.
    fView.SetOnSaveUndo([this](TPixolanProc& proc, TPXUndoSource) {
        fView.SetPlaying(false);
        MakeRoomForStroke(proc);
    });
    fView.OnPlayFrame = [this](TPixolanView& animation, int, bool&) {
        if (!IsMouseAtRest() || animation.Selected() || animation.LayersCount() > 1 ||
            QApplication::activeModalWidget())
            animation.SetPlaying(false);
    };
}

// ---- Mouse ------------------------------------------------------------------------------------------------

// Keeps a small toolbar inside the view, as the window's own tools are around it. It is placed above or below
// one of `things`, and covers none of them. If there isn't enough room, the first ones have priority.
static void KeepInView(TPixolanView& view, QWidget& toolbar, const QList<QRect>& things) {
    constexpr int gap = 4;
    const QRect area(view.mapToGlobal(QPoint()), view.size());
    QRect place = toolbar.geometry();
    place.moveRight(std::min(place.right(), area.right()));
    place.moveLeft(std::max(place.left(), area.left()));
    // A toolbar that is wider than the view ends at the edge of the screen.
    place.moveRight(std::min(place.right(), view.screen()->availableGeometry().right()));
    const int proposed = place.top();
    const auto findsRoom = [&](int count) {
        const QList<QRect> kept = things.first(std::min<int>(count, things.size()));
        const auto isFree = [&](int top) {
            place.moveTop(top);
            const QRect covered = place.translated(-area.topLeft());
            return top >= area.top() && place.bottom() <= area.bottom() &&
                   std::ranges::none_of(kept, [&](const QRect& thing) { return thing.intersects(covered); });
        };
        return isFree(proposed) || std::ranges::any_of(kept, [&](const QRect& thing) {
                   return isFree(area.top() + thing.top() - gap - place.height()) ||
                          isFree(area.top() + thing.bottom() + gap);
               });
    };
    if (!findsRoom(things.size()) && !findsRoom(2) && !findsRoom(1))
        place.moveBottom(area.bottom());
    toolbar.setGeometry(place);
}

static QRect InWidget(const TPixolanView& view, const TRect& box) {
    const double ratio = view.devicePixelRatioF();
    return QRectF(box.Left / ratio, box.Top / ratio, box.Width() / ratio, box.Height() / ratio)
        .toAlignedRect();
}

// Returns the places of the round rotation handle and of all selected layers. There is no such handle while
// the points of a line can be moved.
static QList<QRect> SelectedThings(TPixolanView& view) {
    const TPXMouseInteractLayers mode = view.MouseInteractLayers();
    TPXLayer& first = view.FirstSelectedLayer();
    QList<QRect> things;
    if (mode.Has(mlRotateLayers) && !(mode.Has(mlEditLayerPoints) && first.SupportsFeature(pxlfPointEditing)))
        things << InWidget(view, view.GetLayerGripRects(first.LayerIndex()).back());
    things << InWidget(view, first.ClientAreaBox());
    for (const int layer : view.LayersSelectedList())
        things << InWidget(view, view.GetLayer(layer).ClientAreaBox());
    return things;
}

// Returns the text that a click means, or -1. The click has to hit its words, or its frame, which is visible
// while the text is selected. Locked texts don't count: the user can write over them, as over the picture.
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
        KeepInView(view, toolbar,
                   toolbar.ButtonMode() == pxvLayerSelection
                       ? SelectedThings(view)
                       : QList{InWidget(view, view.SelectionScreenBox())});
    };
    fView.OnActivateTextEditor = [this](TPixolanView& view, int, QWidget* editor) {
        auto* text = dynamic_cast<TPXRichEdit*>(editor);
        if (!text)
            return;
        text->OnHoverToolbar = [&view](TPXRichEdit& words, QWidget* toolbar, TPXHoverToolbarEventType event) {
            if (event == pxhtPosition)
                KeepInView(view, *toolbar, {words.geometry()});
        };
        // Text from the notes or another program gets the size of the text around it, and not its original
        // one.
        text->OnQueryAcceptData = [this](TPXRichEdit& words, const QMimeData& data, bool, bool& handled) {
            const QClipboard& clipboard = *QGuiApplication::clipboard();
            handled = &data == clipboard.mimeData() && data.hasText() &&
                      (!clipboard.ownsClipboard() || fCopiedNote);
            if (handled)
                words.SetSelText(data.text());
        };
    };
    fView.OnContextPopup = [this](TPoint mouse) {
        // With the zoom tool, the right button zooms out, as the tool's hint says.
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
            Soon([this] { LookCloser(); });
    };
    // With the text tool, a click on a text edits it. Elsewhere a click counts as a drag over the room for a
    // line, unless it ends the editing of another text. The mouse may move a little during a click.
    fView.OnMouseDown = [this](TMouseButton, TShiftState shift, int x, int y) {
        fPress = {x, y};
        FitBlurring(fView.RetouchTool());
        fCopies = shift.Has(ssCtrl) && fView.MouseInteractLayers().Has(mlMoveLayers);
        if (!shift.Has(ssDouble))
            fMayWrite = fView.TextEditingLayer() < 0;
    };
    fView.OnMouseMove = [this](TShiftState shift, int x, int y) {
        // In the library, Alt keeps the proportions of figures and frames. Many desktops use that key to move
        // the window, so Shift does the same here.
        fView.SetForceALTkey(shift.Has(ssShift) && (fView.MouseInteractGeneral().Has(miCropTool) ||
                                                    !fView.MouseInteractLayers().IsEmpty()));
        // The middle button scrolls, so that the user can go on painting elsewhere without leaving the brush.
        if (!shift.Has(ssMiddle))
            return;
        fView.SetViewXY(fView.ViewX() + fPress.X - x, fView.ViewY() + fPress.Y - y);
        fPress = {x, y};
    };
    fView.OnMouseUp = [this](TMouseButton button, TShiftState shift, int x, int y) {
        fCopies = false;
        if (fAwaitsLine && fScale.HasLine())
            Soon([this] { SetScale(); });
        const double reach = QApplication::startDragDistance() * fView.devicePixelRatioF();
        if (button != mbLeft || !fView.MouseInteractLayers().Has(mlCreateTextLayers) ||
            std::max(std::abs(x - fPress.X), std::abs(y - fPress.Y)) >= reach)
            return;
        TPXLayerCreateInteraction& tool = fView.LayerCreateTool();
        const int text = TextAt(fView, {x, y});
        if (text > 0)
            Soon([=, this] { fView.LayersActivateTextEditor(text); });
        if (text > 0 || !fMayWrite)
            return tool.Cancel();
        // The box begins small, so that the user can write another name close to it.
        TPXTextLayer next(fView.GetLayer(0).Owner());
        DressNewLayer(next, Unit());
        fLooks.Dress(next, Unit());
        const int letter = std::abs(next.Font()->Height());
        constexpr int least = 5; // a shorter drag would count as none
        const int side = std::max(RoundCoordinate(1.5 * letter * fView.Zoom() / 100), least);
        tool.MouseMoveExclusive(shift, x + side, y + side, true);
        if (auto* text = dynamic_cast<TPXTextLayer*>(tool.Draft().Layer()))
            GrowWithWords(*text);
    };
    // The ruler disappears when the button is released, so the result is shown in the status bar.
    fView.OnMeasure = [this](TPixolanView&, TPXMeasureType, TPXLayer& ruler, double, TPXUnits&) {
        ShowMeasure(ruler);
    };
    fView.OnUserInteraction = [this](TPixolanView& view, TPXUserInteractionEvent event, int) {
        if (event == pxiPDFObjectAdded) // the user can then move it to its place
            view.SetMouseInteractGeneral(MovingOnPages);
        else if (event == pxiCropEnacted) // the tool is still at work
            Soon([this] { RestMouse(); });
    };
}

void TEditorWindow::ShowMeasure(TPXLayer& ruler) {
    fScale.TakeMeasure(ruler);
    if (auto* angle = dynamic_cast<TPXAngleLayer*>(&ruler)) // its last point still follows the mouse
        angle->SetAngleMode(pxaSmallOnly);
    const QString text = ruler.RulerHint().replace("\r\n", ", "), origin = fScale.Origin();
    const bool hasScale = ruler.Kind() != pxlkAngle && ruler.MeasuredUnits() != pxuPixels;
    fUse.setText(hasScale && !origin.isEmpty() ? FormatText(LookupMsgWord(PXMsg_XWithScaleOfX), text, origin)
                                               : text);
}

// If there is no line yet, the user is told to measure one first.
void TEditorWindow::SetScale() {
    fAwaitsLine = !fScale.HasLine();
    if (!fAwaitsLine) {
        if (const QString scale = fScale.Ask(*this); !scale.isEmpty())
            fUse.setText(scale);
        return;
    }
    SelectPicture();
    RestMouse();
    fView.SetMouseInteractGeneral({miMeasureLength});
    fShownModes.reset();
    fView.setFocus();
}

// Turning the wheel forward scrolls up in a document, and zooms in on the mouse position in a picture.
void TEditorWindow::SetUpWheel(bool forDocument) {
    const TPXMouseWheelParams zoom{
        .InvertDirection = true, .Action = pxmwZoom, .Value = 20, .ZoomPosition = pxmwMouse},
        scroll{.Action = pxmwVScroll};
    fView.MouseWheelParams = forDocument ? scroll : zoom;
    fView.MouseWheelParamsAlt = zoom;
    fView.OnMouseWheel = [this](TShiftState shift, int delta, TPoint) {
        const bool isAtEnd = fView.ViewY() == (delta > 0 ? 0 : fView.GetMaxViewXY().Y);
        const bool turns =
            shift.IsEmpty() && isAtEnd && fView.IsPdfViewerEnabled() && !fView.PdfViewer().ShowAllPages();
        if (turns)
            fView.PdfViewer().TurnPage(delta > 0 ? -1 : 1);
        return turns;
    };
}

// A double click shows the single pixels, and the next one the whole picture again. The library's own double
// click zooms in steps.
void TEditorWindow::LookCloser() {
    if (fView.TextEditingLayer() >= 0) // the double click was meant for the text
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

// Resets the tool when the user goes on to the next picture. Tools for retouching and measuring stay, as they
// are often used on one picture after the other.
void TEditorWindow::LeaveTool() {
    constexpr TPXMouseInteract stays =
        LookingTools + SelectingOnPages + MovingOnPages +
        TPXMouseInteract{miBrushTool,   miCloneTool,      miRetouchTool, miMeasureLength,
                         miMeasureRect, miMeasureEllipse, miMeasurePath, miMeasureAngle};
    if (!fView.MouseInteractLayers().IsEmpty() || !(fView.MouseInteractGeneral() - stays).IsEmpty())
        RestMouse();
}

// Whether the mouse is only used for viewing the picture.
bool TEditorWindow::IsMouseAtRest() {
    return fView.MouseInteractLayers().IsEmpty() && (fView.MouseInteractGeneral() - LookingTools).IsEmpty();
}

// Whether a key may be meant for the tool or the selection, and not for the file.
bool TEditorWindow::IsAtWork() {
    return fView.Selected() || fView.LayersCurrent() > 0 || !(IsMouseAtRest() || fView.IsPdfViewerEnabled());
}

// ---- Keys -------------------------------------------------------------------------------------------------

// After a click in the folder has opened a picture, the user often wants to zoom in, rotate it, or search a
// document. So these shortcuts also work in the folder, and in the lists of layers and pages.
void TEditorWindow::AddKeys() {
    const auto addKeys = [this](QAction& command, const QList<QKeySequence>& keys) {
        command.setShortcuts(keys);
        command.setShortcutContext(Qt::WidgetShortcut);
        for (QWidget* place : std::initializer_list<QWidget*>{&fView, &fFolder, &fLayers, &fFrames})
            place->addAction(&command);
    };
    const auto add = [&](TPXAction* command, int id, const QList<QKeySequence>& keys) {
        command->BindTo(&fView);
        command->Tag = id; // the menus find the shortcut by this number
        addKeys(*command, keys);
        return command;
    };
    auto* fit = new QAction(this);
    connect(fit, &QAction::triggered, [this] {
        if (!fView.IsPdfViewerEnabled())
            fView.Fit(false);
    });
    addKeys(*fit, {Qt::Key_F});
    add(new TPixolanViewZoomIn(this), ZoomInID,
        {QKeySequence("Ctrl++"), QKeySequence("Ctrl+="), Qt::Key_Plus, Qt::Key_Equal});
    add(new TPixolanViewZoomOut(this), ZoomOutID, {QKeySequence("Ctrl+-"), Qt::Key_Minus});
    add(new TPixolanViewZoomFullSize(this), FullSizeID, {QKeySequence("Ctrl+0")});
    add(new TPXPdfViewerFindDialog(this), 0, {QKeySequence::Find});
    add(new TPixolanViewRedo(this), 0, {QKeySequence("Ctrl+Shift+Z")}); // as in most programs, beside Ctrl+Y
    for (TPXAction* turn : {add(new TPixolanViewRotateLeft(this), RotateLeftID, {QKeySequence("Ctrl+L")}),
                            add(new TPixolanViewRotateRight(this), RotateRightID, {QKeySequence("Ctrl+R")})})
        turn->OnUpdate = [this](TPXAction& command, bool& handled) {
            // The user would expect the shortcut to rotate all selected files. The folder's menu does that.
            if ((handled = fFolder.hasFocus() && fFolder.MultiSelectedImagesCount() > 1))
                command.setEnabled(false);
        };
}

void TEditorWindow::SetUpKeys() {
    AddKeys();
    fView.OnSpecialKey = [this](TPixolanView&, int key, TShiftState shift, bool& handled) {
        const TSet idle{pxisNone, pxisSelectingPolygon}; // a polygon that waits for its next corner
        handled = shift.IsEmpty() && idle.Has(fView.InteractionState()) && TakeKey(key);
    };
    // Escape keeps the words of a text. A copied picture can't be pasted into a text, so Ctrl+V is left to
    // the view.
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
    // A click in one of these lists ends the editing of a text, so that the user sees that the list gets the
    // next keys.
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) {
        if (fView.TextEditingLayer() >= 0 && (now == &fLayers || now == &fFolder))
            fView.FinishEditing();
    });
    fView.OnVirtualKey = [this](TPixolanView&, uint32_t key, uint32_t, bool isDown) {
        if (!isDown)
            return;
        if ((key == VK_SPACE || key == VK_BACK) && !IsAtWork())
            Browse(key == VK_SPACE ? 1 : -1);
        if (fView.IsPdfViewerEnabled()) // a document handles the other keys itself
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
    // Delete removes the selected part of the picture, or the file of a picture that isn't being edited. The
    // folder asks first.
    fView.OnKeyboardShortcut = [this](TPXView&, TPXKeyboardShortcut key, bool& allow) {
        if (key == pxksRightAlign && !fView.IsLayerEditingMode())
            allow = false; // Ctrl+R rotates a picture, and must not show the rulers if there is none
        if (key == pxksSelectAll && !fView.IsPdfViewerEnabled()) {
            // This selects pixels if a tool for pixels is in use or there are no figures.
            const bool hasFigures = fView.LayersCount() > 1, isAtRest = IsMouseAtRest();
            const bool isOnPixels = !isAtRest && fView.MouseInteractLayers().IsEmpty() && !IsFigureSelected();
            if ((isOnPixels || !hasFigures) && !IsEmptyBackground(*fView.CurrentLayer())) {
                allow = false;
                const TControlScope base = fView.Temporarily(fView.SelectionBase, pxsbBitmap);
                fView.Select(0, 0, fView.PXBitmap()->Width(), fView.PXBitmap()->Height());
            } else if (hasFigures) {
                if (isAtRest)
                    EditLayers(); // so that they can be moved
                if (fView.LayersCurrent() == 0)
                    fView.SetLayersCurrent(fView.LayersCount() - 1); // keys mean figures, not the picture
            }
        }
        if (key != pxksDelete)
            return;
        if (fView.Selected() && !IsFigureSelected() && !fView.IsPdfViewerEnabled()) {
            allow = false;
            fView.Proc().CutToClipboard(pxcpSelection, /*cutAlpha=*/true, /*deleteOnly=*/true);
        } else if (!IsAtWork() && fView.LayersCount() == 1 && fFolder.ShownEntry() >= 0 &&
                   fFolder.ShownEntry() == fFolder.SelectedImage()) {
            allow = false;
            Soon([this] { fFolder.DeleteSelectedFilesFromFolder(); });
        }
    };
}

// Goes through the frames or pages of a file, and then on to the next one. An animation that plays has
// already shown its frames.
void TEditorWindow::Browse(int step) {
    const int frame = fView.IO().Params().ImageIndex() + step;
    if (fView.Playing() || frame < 0 || frame >= fView.IO().Params().ImageCount())
        fFolder.ChooseNeighbour(step);
    else if (step > 0)
        Run<TPixolanViewSeekNext>();
    else
        Run<TPixolanViewSeekPrior>();
}

// Escape gives up full-screen mode, the selection and the tool, one after the other. Enter closes a polygon,
// as a double click does. The arrow keys move what is selected. Otherwise they scroll, and if that isn't
// possible, they go on to the next page or picture. Only Left and Right leave a document at its ends.
bool TEditorWindow::TakeKey(int key) {
    if (key == VK_ESCAPE) {
        if (isFullScreen()) {
            fFullScreen.trigger();
        } else if (fView.Selected()) {
            TSelectionMouse::GiveUpSelection(fView);
        } else if (!IsMouseAtRest() || fView.LayersCurrent() > 0) {
            // A tool for figures stays, so that the next one can be clicked. A brush would go on in the
            // picture below.
            if (fView.LayersCurrent() == 0 || fView.MouseInteractLayers().IsEmpty())
                RestMouse();
            SelectPicture();
        } else {
            return false;
        }
        return true;
    }
    if (key == VK_RETURN && fView.InteractionState() == pxisSelectingPolygon) {
        fView.CloseOpenPolygon();
        return true;
    }
    const int across = (key == VK_RIGHT) - (key == VK_LEFT), down = (key == VK_DOWN) - (key == VK_UP);
    if ((across == 0 && down == 0) || fView.Selected() || fView.LayersCurrent() > 0)
        return false;
    const TPoint before{fView.ViewX(), fView.ViewY()};
    fView.SetViewXY(before.X + across * fView.ClientWidth() / 10,
                    before.Y + down * fView.ClientHeight() / 10);
    if (before != TPoint{fView.ViewX(), fView.ViewY()})
        return true;
    if (fView.IsPdfViewerEnabled())
        across != 0 ? Browse(StepInRow(key, fView)) : fView.PdfViewer().TurnPage(down);
    else if (across != 0 && !fView.CanScroll())
        fFolder.ChooseNeighbour(StepInRow(key, fView));
    return true;
}

}
