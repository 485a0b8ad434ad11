/*
 * Gives the toolbar's special buttons their looks, clicks, states and menus: boxes for colours,
 * fonts and sizes, the list of shapes, the alignment button and the drop-downs for histories. Most
 * entry points receive a TServed, which has resolved the attached control into a view and an
 * editor, either of which may be null. FaceOfBox reads the value to be shown, ClickSpecialControl
 * changes it, and RefreshSpecialControl has it painted again. A click returns the ID to report, or
 * 0 for none. Dialogs let other code run, so view, editor or layer are checked or fetched again
 * after them.
 */
#include "actions/toolbars/special_controls.h"

#include <QComboBox>
#include <QMenu>
#include <QTextEdit>

#include "actions/commands/mouse_modes.h"
#include "actions/commands/prompts.h"
#include "actions/menus/menu_builder.h"
#include "actions/pxxActionsLayers.h"
#include "dialogs/pxxLayerPropsForm.h"
#include "foundation/desktop/dialogs.h"
#include "layers/kinds/shape_layer.h"
#include "layers/pxxRichEdit.h"
#include "pdf/pdf_viewer.h"
#include "platform/desktop/windows.h"
#include "platform/graphics/color_names.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/tools/fill_tool.h"

namespace pixolan {

namespace {

constexpr int LongestHistory = 30;
constexpr int StylePage = 1;             // of the dialog for layers
constexpr int FirstAlignmentIcon = 2005; // in the order of TPXParaAlignment

TPXRichEdit* RichEditOf(const TServed& served) {
    return dynamic_cast<TPXRichEdit*>(served.Editor.data());
}

TPXParaAlignment AlignmentOf(const TServed& served) {
    TPXRichEdit* editor = RichEditOf(served);
    // Without a TPXRichEdit the button looks left-aligned, and Align does nothing.
    return editor ? editor->Paragraph().Alignment() : paLeftJustify;
}

TPXLayer* SelectedLayerWith(TPixolanView* view, TPXLayerFeatures feature) {
    // Null stands both for a missing view and for a layer without the feature, so callers test a
    // single pointer. It shouldn't be kept across a dialog, as the selection may change meanwhile.
    return view && view->FirstSelectedLayer().SupportsFeature(feature) ? &view->FirstSelectedLayer()
                                                                       : nullptr;
}

// Faces

TBoxFace Swatch(const QWidget* control, TColor color) {
    // With clNone the box paints an empty frame, which is how a disabled control looks.
    return {TBoxFace::Swatch, control && control->isEnabled() ? color : clNone};
}

TBoxFace OneText(const QString& text) {
    return {TBoxFace::OneText, clNone, text};
}

QString BrushSizeText(const TPXBrushToolInteraction& brush) {
    const int width = brush.BrushWidth(), height = brush.BrushHeight();
    // A brush of 20 by 10 gives "20/10", one of 20 by 20 gives "20". From a sum of 200 on, only
    // the width is shown: 150 by 60 gives "150".
    return width != height && width + height < 200 ? QStringLiteral("%1/%2").arg(width).arg(height)
                                                   : QString::number(width);
}

// The font of the layer or of the selected text.
struct TShownFont {
    QString Name;
    QString Size;
    TColor Color = clNone;
};

TShownFont FontOf(const TServed& served, bool ofLayer) {
    // A layer without a font ends up at the empty result, as both branches below require that the
    // layer isn't asked for. The size is shown without its sign, so -12 appears as 12.
    if (const TFont* font = ofLayer && served.View ? served.View->CurrentLayer()->Font() : nullptr)
        return {font->Name(), QString::number(std::abs(font->Size())), font->Color()};
    if (TPXRichEdit* editor = ofLayer ? nullptr : RichEditOf(served)) {
        const TPXTextAttributes& text = editor->SelAttributes();
        return {text.Name(), QString::number(text.Size()), text.Color()};
    }
    // QFont::pointSize() is -1 for a font that was set in pixels, so the size comes from
    // QFontInfo, which describes the font really used.
    if (const auto* editor = ofLayer ? nullptr : qobject_cast<QTextEdit*>(served.Editor))
        return {editor->currentFont().family(), QString::number(QFontInfo(editor->currentFont()).pointSize()),
                FromQRgb(editor->textColor().rgb())};
    return {};
}

// Clicks

// Raises EControlDestroyed if the view has been destroyed meanwhile.
bool AskColor(TPixolanView& view, TColor& color, QWidget& box) {
    // The colour passed in is where the dialog starts, and it receives the choice. Callers must
    // use it only if the result is true.
    bool confirmed = false;
    view.Fire(std::function([&] { confirmed = ExecuteColorDialogBelow(color, &box); }));
    return confirmed;
}

void ChooseBrushColor(TPixolanView& view, QWidget& box) {
    if (TColor color = view.BrushTool().BrushColor; AskColor(view, color, box))
        ApplySelectedColor(view, color, {pxccChromaKeyColor, pxccBrushColor, pxccFillColor});
}

void ChooseLayerColor(TPixolanView& view, QWidget& box, bool ofBorder) {
    const TPXLayer* layer = SelectedLayerWith(&view, ofBorder ? pxlfBorder : pxlfFill);
    TColor color = !layer ? clNone : ofBorder ? layer->BorderColor() : layer->FillColor();
    // The dialog needs a colour to start from, also when the layer has none or no suitable layer
    // is selected.
    if (color == clNone)
        color = ofBorder ? clBlack : clWhite;
    if (!AskColor(view, color, box))
        return;
    QStringList lines{(ofBorder ? "PXLP_BorderColor=" : "PXLP_FillColor=") + ColorToString(color)};
    // A border of width 0 would stay invisible, and FaceOfBox would show it as missing, so
    // choosing a colour also gives it a width. The layer is fetched again because the dialog has
    // been open since the first look.
    if (ofBorder && view.FirstSelectedLayer().BorderWidth() == 0)
        lines.append(QStringLiteral("PXLP_BorderWidth=1"));
    view.LayersSetPropertiesEx(pxliSelected, lines, view.LayerOptions().Has(loAutoUndoChangesByUser),
                               LookupMsgWord(ofBorder ? PXMsg_Border : PXMsg_Fill));
    view.DoLayerNotify(view.LayersCurrent(), pxlAction);
}

void ChooseBorderStyle(TPixolanView& view) {
    TPXLayerPropertiesDlg::LastPage = StylePage;
    bool confirmed = false;
    view.Fire(std::function([&] { confirmed = view.LayersShowPropertiesDialog(pxliSelected); }));
    // The notification would mark an unchanged picture as modified.
    if (confirmed && view.Modified())
        view.DoLayerNotify(view.LayersCurrent(), pxlAction);
}

// Ends the layer modes, or a drag that begins on a layer would move the layer.
void DragOverLayers(TPixolanView& view, TPXMouseInteractItem mode) {
    // Only the modes named here are taken away; other layer modes stay on. The general modes, in
    // contrast, are replaced by the single new one.
    view.SetMouseInteractLayers(view.MouseInteractLayers() - CreatingModes - TransformingModes -
                                TPXMouseInteractLayers{mlEditLayerPoints});
    view.SetMouseInteractGeneral({mode});
}

// Returns false if nothing was changed.
bool PromptInEditor(TPXRichEdit& editor, const QWidget& box, bool forColor) {
    if (editor.ReadOnly())
        return false;
    // The editor may be destroyed while the dialog is open. That counts as not confirmed, so
    // ChooseLayerFont then leaves the view alone, which may have gone as well.
    const QPointer<TPXRichEdit> alive(&editor);
    const TPoint below = GetPointBelowControl(box);
    const bool confirmed =
        forColor ? editor.PromptForColor(below.X, below.Y) : editor.PromptForFont(below.X, below.Y);
    // Also after a cancelled dialog, so that typing continues in the text.
    if (alive)
        editor.setFocus();
    return alive && confirmed;
}

// Uses the command, as it knows when an undo step is due. The caller reports the box instead of the command.
template <typename Command>
void RunUnreported(TPixolanView& view, QWidget& box) {
    Command command;
    command.BindTo(&view);
    // The handler is back in place when this scope ends, even if the command raises an exception.
    const TControlScope unreported = view.Temporarily(view.OnActionExecute, {});
    command.Execute(&box);
}

void ChooseLayerFont(TPixolanView& view, TPXRichEdit* editor, QWidget& box, bool forColor) {
    // Without an open editor the font of the layer changes, through the command. While its text is
    // being edited, the dialog applies to the editor instead, and the view must be told here.
    if (!editor) {
        forColor ? RunUnreported<TPXLayerFontColorSelect>(view, box)
                 : RunUnreported<TPXLayerFontSelect>(view, box);
    } else if (PromptInEditor(*editor, box, forColor)) {
        view.Update();
        view.DoLayerNotify(view.LayersCurrent(), pxlAction);
    }
}

void ChooseShape(TPixolanView& view, TPXShape shape) {
    view.setFocus();
    // Fetches the layer at each use, as it may be another one, or none, after the undo step has
    // been saved.
    const auto current = [&] { return dynamic_cast<TPXShapeLayer*>(view.CurrentLayer()); };
    // Choosing the shape that the layer already has must not leave an empty undo step.
    if (!current() || current()->Shape() == shape)
        return;
    // Must come before the change, as it keeps the state to which undo returns.
    view.SaveLayersUndo(loAutoUndoChangesByUser, PXMsg_Shape, pxuLayer, pxopLayerProperties);
    if (TPXShapeLayer* layer = current()) {
        layer->SetShape(shape);
        if (layer->AspectRatioLocked())
            layer->RestoreAspectRatio(true);
        view.Update();
    }
}

void AddLayerFromFile(TPixolanView& view) {
    // The dialog of the view's IO component would forget which page of its file the picture is.
    QString fileName;
    view.Fire(std::function([&] { fileName = view.ChooseImageFile(); }));
    if (fileName.isEmpty())
        return;
    int index = -1;
    {
        // Adding the layer counts as a change by the user, although code does it.
        const TPXLayerOptions options = view.LayerOptions();
        // Restores the options at the end of the block, also if adding raises an exception and
        // before any message is shown.
        const TControlScope restore = view.AtEnd([&] { view.SetLayerOptions(options); });
        if (options.Has(loAutoUndoChangesByUser))
            view.SetLayerOptions(options + TPXLayerOptions{loAutoUndoChangesByCode});
        index = view.LayersAdd(fileName);
    }
    // A cancelled choice has returned above, so a negative index here means that adding the chosen
    // file failed.
    if (index < 0)
        TellNotLoaded();
}

void TurnDocument(TPixolanView& view) {
    // The rotations are numbered 0 to 3 and go round: after 3 comes (3 + 1) % 4 = 0.
    if (view.isEnabled() && view.IsPdfViewerEnabled())
        view.PdfViewer().SetViewRotation(TPXPdfPageRotation((view.PdfViewer().ViewRotation() + 1) % 4));
}

// Returns the ID to report. Cases that end with break report their own, even if the user has
// cancelled their dialog.
int ClickForView(int id, QWidget& control, TPixolanView& view, TPXRichEdit* editor) {
    switch (id) {
    case idZoom:
        // Switches between full size and fitting. The zoom is rounded just as FaceOfBox shows it,
        // so a click on a box that reads 100% fits the picture.
        RoundCoordinate(view.Zoom()) != 100 ? view.SetZoom(100) : view.Fit();
        break;
    case idBrushColor:
        ChooseBrushColor(view, control);
        break;
    case idBrush:
        // Reported under the ID of the size command, and only if the dialog returns true.
        return view.BrushShowPropertiesDialog(true) ? idBrushSize : 0;
    case idBorderColor:
    case idFillColor:
        ChooseLayerColor(view, control, id == idBorderColor);
        break;
    case idBorderWidth:
        ChooseBorderStyle(view);
        break;
    case idLayerFont:
    case idLayerFontColor:
        ChooseLayerFont(view, editor, control, id == idLayerFontColor);
        break;
    case idShape:
        // The list must hold the shapes in the order of TPXShape, as its index is used as the
        // value. RefreshSpecialControl relies on the same order.
        ChooseShape(view, TPXShape(static_cast<QComboBox&>(control).currentIndex()));
        return 0;
    case idSelect:
        DragOverLayers(view, miSelect);
        break;
    case idMeasure:
        DragOverLayers(view, miMeasureLength);
        break;
    case idAddLayers:
        // Replaces all layer modes, so that new image layers can be drawn and then moved, resized
        // or rotated.
        view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers, mlCreateImageLayers});
        break;
    case idAdjustColors:
        view.Proc().DoPreviews({peContrast, peHSV, peHSL, peRGB, peEqualize, peGamma, peAutoEnhance,
                                peColorCurve, peLevels, peOtherColor});
        break;
    case idRetouch:
        view.SetMouseInteractGeneral({miRetouchTool});
        break;
    case idPdfRotation:
        TurnDocument(view);
        break;
    case idNewLayer:
        AddLayerFromFile(view);
        break;
    }
    return id;
}

// Does nothing unless the editor is a TPXRichEdit.
void Align(const TServed& served, TPXParaAlignment alignment) {
    if (TPXRichEdit* editor = RichEditOf(served)) {
        editor->setFocus();
        // Left must mean left here, but a right-to-left editor exchanges left and right.
        if (editor->BiDiMode() == bdRightToLeft && alignment <= paRightJustify)
            alignment = alignment == paLeftJustify ? paRightJustify : paLeftJustify;
        editor->Paragraph().SetAlignment(alignment);
    }
}

// States

// Returns nothing for a button that doesn't stand for mouse modes.
std::optional<bool> IsDown(int id, TPixolanView& view) {
    const auto any = [&](TPXMouseInteract modes) { return !(view.MouseInteractGeneral() * modes).IsEmpty(); };
    constexpr TPXMouseInteractLayers Creating{mlCreateImageLayers,         mlCreateShapeLayers,
                                              mlCreateTextLayers,          mlClickCreateLineLayers,
                                              mlClickCreatePolylineLayers, mlClickCreateAngleLayers};
    // A button is down for a whole group of modes, not just for the one that its click sets:
    // idSelect stays down while the lasso is active. Groups overlap, so miSelect holds down
    // idPdfSelect as well.
    switch (id) {
    case idSelect:
        return any(
            {miSelect, miSelectPolygon, miSelectCircle, miSelectMagicWand, miSelectLasso, miSelectChromaKey});
    case idMeasure:
        return any({miMeasureLength, miMeasureRect, miMeasureEllipse, miMeasurePath, miMeasureAngle});
    case idAddLayers:
        return !(view.MouseInteractLayers() * Creating).IsEmpty();
    case idRetouch:
        // The smart eraser is a fill of the brush tool but counts as retouching; the brush with
        // any other fill doesn't.
        return any({miRetouchTool}) ||
               (any({miBrushTool}) && view.BrushTool().BrushFill() == pxbfSmartEraser);
    case idPdfSelect:
        return any({miSelect, miSelectPolygon, miSelectCircle, miSelectZoom, miSelectLasso, miPdfSelectRgn});
    default:
        return {};
    }
}

// Menus

void FillHistory(QMenu& menu, TPixolanView& view, bool redo) {
    TPixolanProc& proc = view.Proc();
    // Limits the menu and not the history: of 50 steps, 30 are listed.
    const int count = std::min(redo ? proc.RedoCount() : proc.UndoCount(), LongestHistory);
    if (count == 0)
        menu.addAction(LookupMsgWord(PXMsg_None))->setEnabled(false);
    for (int step = 0; step < count; ++step) {
        QString caption = redo ? proc.RedoCaptions(step) : proc.UndoCaptions(step);
        // A single & in a menu marks the next letter as a shortcut and disappears, so "Cut &
        // Paste" must become "Cut && Paste".
        QAction& item = *menu.addAction(caption.replace(u'&', QStringLiteral("&&")));
        // The menu may outlive the view, hence the guarded pointer. The step is fixed when the
        // menu is filled, so the menu must be filled again after the history has changed.
        WhenTriggered(item, [view = QPointer(&view), redo, step] {
            if (view)
                redo ? view->Proc().RedoAt(step, true) : view->Proc().UndoAt(step, true);
        });
    }
}

void FillAlignments(QMenu& menu, const TServed& served) {
    // Indexed by the value of the alignment, so the words must stay in the order of the enum,
    // whatever the order of the menu.
    constexpr TMsgLanguageWords Words[] = {PXMsg_AlignTextLeft, PXMsg_AlignTextRight, PXMsg_CenterText,
                                           PXMsg_JustifyText};
    for (const TPXParaAlignment alignment : {paLeftJustify, paRightJustify, paCenter, paJustify}) {
        QAction* item = menu.addAction(LookupMsgWord(Words[alignment]));
        // Copies `served`, as the reference is gone by the time the item is clicked.
        WhenTriggered(*item, [=] { Align(served, alignment); });
        item->setCheckable(true);
        item->setChecked(alignment == AlignmentOf(served));
    }
}

}

// Editor is derived from View, so View must be declared first in the class. For a view, the editor
// is the one of its text layers; any other control is taken as the editor itself.
TServed::TServed(QWidget* control)
    : View(dynamic_cast<TPixolanView*>(control)), Editor(View ? View->LayersTextEditor() : control) {}

TBoxFace FaceOfBox(int id, const TServed& served) {
    TPixolanView* view = served.View;
    // Used only by the boxes for border and fill; the other cases ignore it.
    const TPXLayer* layer = SelectedLayerWith(view, id == idFillColor ? pxlfFill : pxlfBorder);
    // A colour without a width, or a width without a colour, counts as no border: the swatch stays
    // empty and the width reads "-".
    const bool bordered = layer && layer->BorderColor() != clNone && layer->BorderWidth() > 0;
    switch (id) {
    case idZoom:
        return OneText(view ? QString::number(RoundCoordinate(view->Zoom())) + u'%' : QStringLiteral("---"));
    case idBrushColor:
        return Swatch(view, view ? view->BrushTool().BrushColor : clNone);
    case idBrush:
        return OneText(view ? BrushSizeText(view->BrushTool()) : QString());
    case idBorderColor:
        return Swatch(view, bordered ? layer->BorderColor() : clNone);
    case idBorderWidth:
        return OneText(bordered ? QString::number(layer->BorderWidth()) : QStringLiteral("-"));
    case idFillColor:
        return Swatch(view, layer ? layer->FillColor() : clNone);
    case idLayerFontColor:
        return Swatch(view, FontOf(served, true).Color);
    case idEditorFontColor:
        return Swatch(served.Editor, FontOf(served, false).Color);
    default:
        const TShownFont font = FontOf(served, id == idLayerFont);
        return {TBoxFace::TwoTexts, clNone, font.Name, font.Size};
    }
}

// Clicks on the alignment and editor font boxes return 0, so they aren't reported. Without a view
// the other boxes do nothing, and only idBorderWidth is still reported. A QTextEdit shows its font
// in the box, but a click there has no effect.
int ClickSpecialControl(int id, QWidget& control, const TServed& served) {
    if (id == idAlignment)
        Align(served, TPXParaAlignment((AlignmentOf(served) + 1) % 4));
    else if (id != idEditorFont && id != idEditorFontColor)
        return served.View           ? ClickForView(id, control, *served.View, RichEditOf(served))
               : id == idBorderWidth ? id
                                     : 0;
    else if (TPXRichEdit* editor = RichEditOf(served))
        PromptInEditor(*editor, control, id == idEditorFontColor);
    return 0;
}

void RefreshSpecialControl(int id, QAction& action, QWidget& control, const TServed& served) {
    if (id == idAlignment) {
        action.setEnabled(RichEditOf(served) && served.Editor->isEnabled() &&
                          !RichEditOf(served)->ReadOnly());
    } else if (id == idShape) {
        const auto* layer = served.View ? dynamic_cast<TPXShapeLayer*>(served.View->CurrentLayer()) : nullptr;
        // Without a shape layer the list is disabled and keeps the entry that it showed last.
        action.setEnabled(layer && served.View->isEnabled());
        if (layer)
            static_cast<QComboBox&>(control).setCurrentIndex(layer->Shape());
    } else {
        // The box reads its value through Face when it is painted, so there is nothing to pass on.
        control.update();
    }
}

bool TViewDropDown::CanRun(TPixolanView& view) {
    switch (Tag) {
    case idSelect:
        return !view.IsEmpty(true);
    case idMeasure:
    case idAdjustColors:
    case idRetouch:
        return HasImage(view, false);
    case idPdfSelect:
    case idPdfRotation:
        // The viewer is asked for its document only once it is known to be enabled.
        return view.IsPdfViewerEnabled() && view.PdfViewer().DocValid();
    case idArrangeLayers:
        // Arranging needs at least two layers, and idMoveLayers below at least two selected ones.
        return view.LayersCount() > 1;
    case idMoveLayers:
        return view.LayersSelCount(true) > 1;
    default:
        return true;
    }
}

void TViewDropDown::UpdateTarget(QObject* target) {
    TPixolanView* view = TargetView(target);
    // What counts is whether IsDown has an answer, not which one. So idMeasure is checkable even
    // while it is up, but idAdjustColors never is, and without a view no button is.
    setCheckable(view && IsDown(Tag, *view).has_value());
    TBasePixolanViewAction::UpdateTarget(target);
}

bool TViewDropDown::IsOn(TPixolanView& view) {
    return IsDown(Tag, view).value_or(false);
}

// Returns false for an ID whose menu isn't made here, and leaves that menu untouched.
bool FillSpecialMenu(int id, QMenu& menu, const TServed& served) {
    if (id != idUndo && id != idRedo && id != idAlignment)
        return false;
    // The menu is used again, so the old entries must go or they would pile up. Without a view, a
    // history menu stays empty.
    menu.clear();
    if (id == idAlignment)
        FillAlignments(menu, served);
    else if (served.View)
        FillHistory(menu, *served.View, id == idRedo);
    return true;
}

int AlignmentIcon(const TServed& served) {
    // For centred text, whose value is 2, this gives 2005 + 2 = 2007.
    return FirstAlignmentIcon + AlignmentOf(served);
}

}
