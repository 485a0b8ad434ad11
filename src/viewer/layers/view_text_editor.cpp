// Editing the text of a layer, or the label of a line, where it stands.
#include <algorithm>

#include <QTextBlock>

#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"
#include "platform/not_built.h"
#include "processing/component/undo.h"
#include "viewer/layers/plain_text_editor.h"
#include "viewer/pixolanview.h"
#include "viewer/services/view_document.h"

namespace pixolan {

namespace {

// At 100 %.
constexpr TSize SmallestEditor{100, 30};

// What the editor needs to know of either kind.
struct TEditedText {
    QString Text;
    TColor Background;
    TPXAlignment Alignment;
    bool WordWrap;
    bool ReadOnly;
    int ShrunkFontHeight; // 0 when the font is drawn as it is
};

TEditedText EditedTextOf(TPXLayer& layer) {
    if (layer.Kind() == pxlkLine) {
        auto& line = static_cast<TPXLineLayer&>(layer);
        return {line.LabelText(),      line.LabelFillColor(),
                line.LabelAlignment(), false,
                line.ReadOnly(),       line.TextOverflow() == pxoShrink ? line.TextDrawFontHeight() : 0};
    }
    auto& text = static_cast<TPXTextLayer&>(layer);
    return {text.Text(),      text.FillColor(),
            text.Alignment(), text.WordWrap() && !text.AutoSize(),
            text.ReadOnly(),  text.TextOverflow() == pxoShrink ? text.TextDrawFontHeight() : 0};
}

// Where the layer has no colour of its own, one on which its text can be read.
TColor EditorBackground(TColor fill, TColor text) {
    if (fill != clNone)
        return fill;
    const TRGB color = ColorToTRGB(text);
    return std::min({color.r, color.g, color.b}) >= 245 ? CreateColorRGB(78, 78, 78) : clWhite;
}

// On the screen.
TRect TextBoxOf(TPXLayer& layer, double factorX, double factorY) {
    const TRect box = layer.ClientAreaBox();
    if (layer.Kind() != pxlkLine)
        return box;
    const TRect label = static_cast<TPXLineLayer&>(layer).LabelRect();
    return Bounds(box.Left + RoundCoordinate(label.Left * factorX),
                  box.Top + RoundCoordinate(label.Top * factorY), RoundCoordinate(label.Width() * factorX),
                  RoundCoordinate(label.Height() * factorY));
}

}

QWidget* TPixolanView::LayersTextEditor() {
    if (fTextEditingLayer >= FirstPdfObject)
        return fDocumentEditor;
    return fTextEditingLayer < 0 ? nullptr : fTextEditor;
}

bool TPixolanView::IsOverLayerText(int index, TPoint point) {
    TPXLayer& layer = LayerAt(index);
    return layer.SupportsFeature(pxlfTextEditing) &&
           (layer.Kind() != pxlkLine ||
            PointInRectIncl(point.X, point.Y, TextBoxOf(layer, fZoomD100X, fZoomD100Y)));
}

// Beginning

void TPixolanView::LayersActivateTextEditor(int index) {
    if (index >= FirstPdfObject)
        return EditDocumentText(index);
    const auto hasText = [&] {
        return IsLayerIndex(index) &&
               (LayerAt(index).Kind() == pxlkText || LayerAt(index).Kind() == pxlkLine);
    };
    if (hasText())
        LayersCancelEditor(true);
    if (!hasText())
        return;
    TPXLayer& layer = LayerAt(index);
    if (layer.Kind() == pxlkText && static_cast<TPXTextLayer&>(layer).EnableFormatting())
        NotBuilt("TPixolanView::LayersActivateTextEditor");
    if (!fTextEditor) {
        fTextEditor = new TPXEdit(this);
        fTextEditor->setFrameShape(QFrame::NoFrame);
        fTextEditor->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        fTextEditor->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        fTextEditor->OnKeyDown = [this](uint16_t& key, TShiftState shift) { TextEditorKeyDown(key, shift); };
        fTextEditor->OnChange = [this] { TextEditorChange(); };
        fTextEditor->OnClick = [this] { DoLayerNotify(fTextEditingLayer, pxlTextEditorClick); };
    }
    const TEditedText edited = EditedTextOf(layer);
    fTextEditor->SetText(edited.Text);
    fTextEditor->setReadOnly(edited.ReadOnly);
    fTextEditor->setLineWrapMode(edited.WordWrap ? QTextEdit::WidgetWidth : QTextEdit::NoWrap);
    fTextEditor->SetAlignment(edited.Alignment);
    fTextEditor->SetColors(layer.Font()->Color(), EditorBackground(edited.Background, layer.Font()->Color()));
    fTextEditingLayer = index;
    PositionTextEditor(true);
    if (edited.Text == PXGlobalSettings().DefaultLayerText())
        fTextEditor->selectAll();
    else
        fTextEditor->moveCursor(QTextCursor::End);
    fTextEditor->show();
    fTextEditor->setFocus();
    RenderAgain();
    Fire(OnActivateTextEditor, *this, index, fTextEditor);
}

void TPixolanView::SetPlainTextEditorFont(const TFont&) {
    PositionTextEditor(true);
}

// As large as the layer's text, and never too small for what has been typed.
void TPixolanView::PositionTextEditor(bool setFont) {
    if (fTextEditingLayer >= FirstPdfObject)
        return PositionDocumentEditor(setFont);
    if (fTextEditingLayer < 0)
        return;
    TPXLayer& layer = GetLayer(fTextEditingLayer);
    const TEditedText edited = EditedTextOf(layer);
    const double ratio = devicePixelRatioF();
    if (setFont) {
        TFont font = *layer.Font();
        const double height = edited.ShrunkFontHeight != 0 ? edited.ShrunkFontHeight : font.Height();
        const double factor = layer.ScaleLocking().Has(pxslSize) ? 1 : fZoomD100Y;
        font.SetHeight(RoundCoordinate(std::clamp(height * factor / ratio, -4000.0, 4000.0)));
        fTextEditor->setFont(ToQFont(font));
    }
    const TRect box = TextBoxOf(layer, fZoomD100X, fZoomD100Y);
    const int typed = edited.WordWrap ? 0 : RoundCoordinate(fTextEditor->WidestLine() * ratio);
    const TRect place = Bounds(
        box.Left, box.Top, std::max({box.Width(), RoundCoordinate(SmallestEditor.Width * fZoomD100X), typed}),
        std::max(box.Height(), RoundCoordinate(SmallestEditor.Height * fZoomD100Y)));
    fTextEditor->setGeometry(ToWidget(place.ToQt()));
    fTextEditor->EnlargeToFitText();
}

// While it lasts

void TPixolanView::TextEditorKeyDown(uint16_t& key, TShiftState shift) {
    Fire(OnTextEditorKeyDown, *this, key, shift);
    const bool saves = key == VK_RETURN && shift.IsEmpty() && !fLayerOptions.Has(loAllowReturnsInPlainText);
    if (!fKeyInteract.Has(vkiLayerEditing) || (!saves && key != VK_ESCAPE))
        return;
    key = 0;
    LayersCancelEditor(saves);
}

void TPixolanView::TextEditorChange() {
    if (fTextEditingLayer < 0)
        return;
    PositionTextEditor(false);
    RenderAgain();
    DoLayerNotify(fTextEditingLayer, pxlTextEditorChange);
}

// Ending

void TPixolanView::LayersCancelEditor(bool saveChanges) {
    if (fTextEditingLayer >= FirstPdfObject)
        return EndDocumentEditing(saveChanges);
    const int index = std::exchange(fTextEditingLayer, -1);
    if (index < 0)
        return;
    const QString text = fTextEditor->Text();
    const bool changes = saveChanges && text != EditedTextOf(GetLayer(index)).Text;
    if (changes)
        SaveLayersUndo(loAutoUndoChangesByUser, PXMsg_EditLayerText, pxuLayer, pxopLayerProperties);
    if (auto* line = changes ? dynamic_cast<TPXLineLayer*>(&GetLayer(index)) : nullptr)
        line->SetLabelText(text);
    if (auto* layer = changes ? dynamic_cast<TPXTextLayer*>(&GetLayer(index)) : nullptr)
        layer->SetText(text);
    // Before it is hidden, or the focus would go on to the next control.
    if (fTextEditor->hasFocus())
        setFocus();
    fTextEditor->hide();
    Fire(OnDeactivateTextEditor, *this, index, fTextEditor);
    if (saveChanges)
        DoLayerNotify(index, pxlEdited);
    Update();
}

}
