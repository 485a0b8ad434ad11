// The menus, the hovering toolbar and the dialogs of a view.
#include <QApplication>
#include <QMenu>

#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "foundation/text/texts.h"
#include "io/formats/file_formats.h"
#include "layers/kinds/text_layer.h"
#include "layers/kinds/text_place.h"
#include "params/io_params.h"
#include "platform/desktop/dialogs.h"
#include "processing/pixolanproc.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/layers/fax.h"
#include "viewer/layers/layer_captions.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"
#include "viewer/services/view_extensions.h"
#include "viewer/tools/layer_creation.h"
#include "viewer/tools/layer_points.h"

namespace pixolan {

namespace {

QString AskDesktopForImageFile(TPixolanView&) {
    return ExecuteOpenDialog({.Title = LookupMsgWord(PXMsg_OpenFile),
                              .Filter = BuildFileDialogFilter(false, pxsfImagesOnly, 0, 0, {})});
}

std::optional<TPXViewMode> DocumentMode(const TPixolanView& view, TPXViewModes modes) {
    for (const TPXViewMode mode : {pxvPdfEditing, pxvPdfViewing})
        if (modes.Has(mode) && view.IsPdfViewerEnabled())
            return mode;
    return {};
}

// Whether the view has the focus. This is also true while a list drops down from its toolbar, but not in a
// dialog or in the editor over a layer.
bool HoldsFocus(const QWidget& view) {
    const QWidget* widget = QApplication::focusWidget();
    const bool inPopup = widget && widget->window()->windowFlags().testFlag(Qt::Popup);
    while (inPopup && widget && widget != &view)
        widget = widget->parentWidget();
    return widget == &view;
}

// Returns the first of the modes that don't depend on what is selected.
std::optional<TPXViewMode> GeneralMode(TPXViewModes modes) {
    for (const TPXViewMode mode : {pxvLayerEditing, pxvEditing, pxvViewing})
        if (modes.Has(mode))
            return mode;
    return {};
}

}

TPXViewExtensions& ViewExtensions() {
    static TPXViewExtensions extensions{
        .FillPopupMenu = [](TPixolanView&, TPXViewMode, QMenu&) {},
        .ShowHoverToolbar = [](TPixolanView&, std::optional<TPXViewMode>) {},
        .ShowLayerProperties = [](TPixolanView&, int, const QString&) { return false; },
        .ChooseImageFile = AskDesktopForImageFile};
    return extensions;
}

// Menus

// The point (-1, -1) stands for what is selected.
std::optional<TPXViewMode> TPixolanView::PopupMenuMode(TPoint point) {
    const bool byKey = point == TPoint{-1, -1};
    if (const std::optional<TPXViewMode> mode = DocumentMode(*this, PopupMenus))
        return mode;
    const auto isOnLayer = [&] {
        return byKey ? fLayersCurrent > 0 || !fSelected
                     : FindLayerAt(point.X, point.Y, true, SelectsTransparentPixels()) == fLayersCurrent;
    };
    if (PopupMenus.Has(pxvLayerSelection) && isOnLayer())
        return pxvLayerSelection;
    const TControlScope base = InClientPixels();
    if (PopupMenus.Has(pxvSelection) && (byKey ? fSelected : IsPointInsideSelection(point.X, point.Y)))
        return pxvSelection;
    return GeneralMode(PopupMenus);
}

bool TPixolanView::ContextPopup(TPoint mousePos) {
    if (TPXView::ContextPopup(mousePos) || fInteractionList.PopupMenuExclusive(mousePos))
        return true;
    const TPoint asked = mousePos;
    const bool byKey = asked == TPoint{-1, -1};
    if (byKey) {
        TRect box = Intersection(fLayersCurrent > 0 ? CurrentLayer()->ClientAreaBox()
                                 : fSelected        ? SelectionScreenBox()
                                                    : TRect(),
                                 ClientRect());
        if (box.IsEmpty())
            box = ClientRect();
        mousePos = {(box.Left + box.Right) / 2, (box.Top + box.Bottom) / 2};
    }
    QMenu* menu = PopupMenu;
    const auto newMenu = [&]() -> QMenu& {
        // The old menu is deleted later, as it may be running one of its commands.
        if (fPopup)
            fPopup->deleteLater();
        return *(menu = fPopup = new QMenu(this));
    };
    if (!byKey && fRulerParams->EnablePopupMenu && fRulerParams->PtOverRuler(mousePos.X, mousePos.Y))
        fRulerParams->AddItemsToPopupMenu(newMenu());
    else if (const std::optional<TPXViewMode> mode = menu ? std::nullopt : PopupMenuMode(asked))
        ViewExtensions().FillPopupMenu(*this, *mode, newMenu());
    if (!menu || menu->isEmpty())
        return false;
    menu->popup(mapToGlobal(ToWidget({mousePos.X, mousePos.Y, 1, 1}).topLeft()));
    return true;
}

// The toolbar

void TPixolanView::SetAutoToolbars(TPXViewModes modes) {
    fAutoToolbars = modes;
    UpdateAutoToolbar();
}

// Updates the toolbar later, when the current change is complete.
void TPixolanView::AskForToolbarUpdate() {
    if (HandleAllocated() && !fDestroying && !std::exchange(fToolbarUpdatePosted, true))
        PostControlMessage(Number(), {MsgToolbar});
}

void TPixolanView::changeEvent(QEvent* event) {
    TPXView::changeEvent(event);
    if (event->type() == QEvent::EnabledChange || event->type() == QEvent::ActivationChange)
        AskForToolbarUpdate();
    else if (!fShowRulers.IsEmpty() && !fDestroying &&
             (event->type() == QEvent::FontChange || event->type() == QEvent::PaletteChange))
        fRulerParams->Update(true);
    if (event->type() == QEvent::PaletteChange && !fDestroying)
        UpdateRect(ClientRect(), false);
}

void TPixolanView::showEvent(QShowEvent*) {
    AskForToolbarUpdate();
}

void TPixolanView::hideEvent(QHideEvent*) {
    AskForToolbarUpdate();
}

std::optional<TPXViewMode> TPixolanView::AutoToolbarMode() {
    if (!isVisible() || !isEnabled() || window()->isMinimized() || !HoldsFocus(*this))
        return {};
    if (const std::optional<TPXViewMode> mode = DocumentMode(*this, fAutoToolbars))
        return mode;
    TRect area = AreaInsideRulers();
    area = {area.Left + fOuterMargin, area.Top + fOuterMargin, area.Right - fOuterMargin,
            area.Bottom - fOuterMargin};
    const auto whenSeen = [&](TPXViewMode mode, const TRect& box) {
        return RectWithinRectTolerance(box, area, 0.5) ? std::optional(mode) : std::nullopt;
    };
    if (fAutoToolbars.Has(pxvLayerSelection) && fLayersCurrent > 0 && CurrentLayer()->Selected())
        return LayerCreateTool().Active() || LayerPointsTool().Active()
                   ? std::nullopt
                   : whenSeen(pxvLayerSelection, FirstSelectedLayer().ClientAreaBox());
    if (fAutoToolbars.Has(pxvSelection) && fSelected)
        return fSelectionMouse->IsMakingFigure() ? std::nullopt
                                                 : whenSeen(pxvSelection, SelectionScreenBox());
    return GeneralMode(fAutoToolbars);
}

void TPixolanView::UpdateAutoToolbar() {
    fToolbarUpdatePosted = false;
    try {
        const std::optional<TPXViewMode> mode = fAutoToolbars.IsEmpty() ? std::nullopt : AutoToolbarMode();
        if (std::exchange(fShowsToolbar, mode.has_value()) || mode)
            ViewExtensions().ShowHoverToolbar(*this, mode);
        PXGlobalSettings().UpdateToolbars(false);
    } catch (const std::exception&) {
        // This function runs after every change, and would report the same error each time.
    }
}

// Dialogs

QString TPixolanView::ChooseImageFile() {
    QString fileName;
    Fire(std::function([&] { fileName = ViewExtensions().ChooseImageFile(*this); }));
    return fileName;
}

void TPixolanView::LayerImageWillChange(TPXLayer& layer) {
    // An undo step of a picture always belongs to the current layer. A layer with a size of its own takes the
    // new picture's proportions, so its size is saved too.
    const TPXUndoSource source = &layer != CurrentLayer() ? pxuObjectsAndLayers
                                 : layer.IsOriginalSize() ? pxuImage
                                                          : pxuFullLayer;
    SaveLayersUndo(loAutoUndoChangesByUser, PXMsg_SelectImage, source, pxopChooseLayerImage);
}

bool TPixolanView::LayersShowPropertiesDialog(int layer) {
    LayersCancelEditor(true); // or the editor's text would replace the one from the dialog
    TTentativeUndo undo(*this, WantsLayersUndo(loAutoUndoChangesByUser), PXMsg_SetLayerProperties, pxuLayer,
                        pxopLayerProperties);
    if (!IsLayerIndex(layer))
        layer = fLayersCurrent;
    // Every edit gives the layer another date.
    const QDateTime date = LayerAt(layer).ModifiedDate();
    // With AutoSize, the box of a text grows from its corner while the dialog is open. The text then returns
    // to its place, unless the user has moved or turned it.
    const auto poseOf = [](const TPXLayer& shown) {
        return std::tuple(shown.PosXD(), shown.PosYD(), shown.Rotate());
    };
    const auto pose = poseOf(LayerAt(layer));
    auto* text = dynamic_cast<TPXTextLayer*>(&LayerAt(layer));
    const auto place = text && text->AutoSize() ? std::optional<TTextPlace>(*text) : std::nullopt;
    if (!ViewExtensions().ShowLayerProperties(*this, layer, {}))
        return false;
    if (IsLayerIndex(layer) && LayerAt(layer).ModifiedDate() == date)
        return true;
    undo.Keep();
    text = IsLayerIndex(layer) ? dynamic_cast<TPXTextLayer*>(&LayerAt(layer)) : nullptr;
    if (text && place && poseOf(*text) == pose)
        place->Restore(*text);
    Update();
    DoLayerNotify(layer, pxlEditedProps);
    return true;
}

bool TPixolanView::LayersNewLayerDialog(TPXLayerKind kind, bool promptForImage, int insertPos) {
    TFax fax;
    TNewLayer wanted{.Kind = kind, .Fax = &fax};
    TPXBitmap picture;
    if (kind == pxlkImage && promptForImage) {
        const QString fileName = ChooseImageFile();
        if (fileName.isEmpty())
            return false;
        TIOParams params;
        if (!ReadFromElsewhere(fileName, picture, params))
            throw EPXException(NotLoadedText(fileName));
        wanted.SrcBitmap = &picture;
        wanted.PixelHeight = params.PixelHeightOnScreen();
    }
    RememberSaved();
    const QByteArray selected = SaveSelected();
    const bool savesUndo = WantsLayersUndo(loAutoUndoChangesByUser);
    // This step is also needed when only handlers save steps, as theirs contain the layer.
    TTentativeUndo undo(*this, savesUndo || WantsLayersUndo(loAutoUndoChangesByCode), NewLayerCaption(kind),
                        pxuObjectsAndLayers, NewLayerOperation(kind));
    TLayerRef added; // handlers may insert others below it, remove it, or raise
    bool confirmed = false;
    const TControlScope end = AtEnd([&] {
        if (confirmed) {
            if (savesUndo)
                undo.Keep();
            return UpdateChanged(pxicLayers);
        }
        if (added.Layer()) {
            Proc().ClearUndoOfLayer(added.Index()); // steps of handlers that have painted on it
            LayersRemoveEx(added.Index(), false, false, false, true);
        }
        TakeBackSquarePixels(fax);
        undo.ReplaceLaterSteps();
        LoadSelected(selected);
        UpdateChanged(pxicUndone);
    });
    Deselect();
    InsertLayer(insertPos < 0 ? WithMasks({fLayersCurrent}).back() + 1 : insertPos, wanted,
                [&](TPXLayer& layer) {
                    added = {*this, layer};
                });
    DoNewLayer(added.Index(), kind);
    confirmed = added.Layer() && ViewExtensions().ShowLayerProperties(*this, added.Index(),
                                                                      LookupMsgWord(NewLayerCaption(kind)));
    return confirmed;
}

}
