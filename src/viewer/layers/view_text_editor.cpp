// Editing the text of a layer, or the label of a line, in place.
//
// Typed text goes into the layer at once, so that it is saved, merged and printed with it. The old text is
// kept until the editing ends, in case it has to come back.
#include <algorithm>

#include <QTextBlock>

#include "bitmap/shapes/shapes.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/kinds/text_place.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_text/formatted_text.h"
#include "layers/rich_text/rich_text.h"
#include "viewer/layers/layer_captions.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/layers/plain_text_editor.h"
#include "viewer/layers/word_room.h"
#include "viewer/pixolanview.h"
#include "viewer/services/view_document.h"
#include "viewer/tools/draft_layer.h"
#include "viewer/tools/layer_points.h"

namespace pixolan {

namespace {

// At a zoom of 100 %.
constexpr TSize SmallestEditor{100, 30};

// What the editor needs to know of a text layer or a line.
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

QString PlainTextOf(TPXLayer& layer) {
    return EditedTextOf(layer).Text;
}

QString RichTextOf(const TPXLayer& layer) {
    const auto* text = dynamic_cast<const TPXTextLayer*>(&layer);
    return text ? text->RichText() : QString();
}

// Files and programs end lines with or without a carriage return.
bool IsSameText(QString a, QString b) {
    return a.remove(u'\r') == b.remove(u'\r');
}

void SetPlainText(TPXLayer& layer, const QString& text) {
    if (layer.Kind() == pxlkLine)
        static_cast<TPXLineLayer&>(layer).SetLabelText(text);
    else
        static_cast<TPXTextLayer&>(layer).SetText(text);
}

int MaxWidthOf(const TPXLayer& layer) {
    const auto* text = dynamic_cast<const TPXTextLayer*>(&layer);
    return text ? text->MaxWidth() : -1;
}

bool FillsItsBox(TPXLayer& layer) {
    auto* text = layer.Kind() == pxlkText ? &static_cast<TPXTextLayer&>(layer) : nullptr;
    return text && !text->Text().isEmpty() && text->MaxWidth() == -1 && !text->AutoSize() &&
           IsTextBox(text->BorderShape()) && text->SizeOfText().Width == text->Width();
}

std::optional<TTextPlace> PlaceOfText(TPXLayer& layer) {
    auto* text = dynamic_cast<TPXTextLayer*>(&layer);
    return text ? std::optional<TTextPlace>(*text) : std::nullopt;
}

// Returns the layer's fill colour or, without one, a colour on which its text can be read.
TColor EditorBackground(TColor fill, TColor text) {
    if (fill != clNone)
        return fill;
    const TRGB color = ColorToTRGB(text);
    return std::min({color.r, color.g, color.b}) >= 245 ? CreateColorRGB(78, 78, 78) : clWhite;
}

// Returns the place of the text in client pixels.
TRect TextBoxOf(TPXLayer& layer, double factorX, double factorY) {
    const TRect box = layer.ClientAreaBox();
    if (layer.Kind() != pxlkLine)
        return box;
    const TRect label = static_cast<TPXLineLayer&>(layer).LabelRect();
    return Bounds(box.Left + RoundCoordinate(label.Left * factorX),
                  box.Top + RoundCoordinate(label.Top * factorY), RoundCoordinate(label.Width() * factorX),
                  RoundCoordinate(label.Height() * factorY));
}

// An empty label has no place yet, so the editor goes where a blank one would be.
TRect TextBoxToFill(TPXLayer& layer, double factorX, double factorY) {
    if (layer.Kind() != pxlkLine || !PlainTextOf(layer).isEmpty())
        return TextBoxOf(layer, factorX, factorY);
    TPXLineLayer labelled(layer.Owner());
    labelled.Assign(layer);
    labelled.SetLabelText(" ");
    return TextBoxOf(labelled, factorX, factorY);
}

}

// What the layer had before the typing.
struct TTypedText {
    TTypedText(TPixolanView& view, TPXLayer& layer)
        : Text(PlainTextOf(layer)), RichText(RichTextOf(layer)), Place(layer.PosXD(), layer.PosYD()),
          Size(layer.WidthD(), layer.HeightD()), MaxWidth(MaxWidthOf(layer)), FillsBox(FillsItsBox(layer)),
          BoxAlignment(EditedTextOf(layer).Alignment), KeptPlace(PlaceOfText(layer)),
          Undo(view, view.WantsLayersUndo(loAutoUndoChangesByUser), PXMsg_EditLayerText, pxuLayer,
               pxopLayerProperties) {}

    void Restore(TPXLayer& layer) {
        if (auto* text = dynamic_cast<TPXTextLayer*>(&layer)) {
            text->SetMaxWidth(MaxWidth);
            text->SetAlignment(BoxAlignment);
            text->SetRichText(RichText);
        }
        SetPlainText(layer, Text);
        if (layer.Kind() == pxlkText)
            layer.SetBounds(Place.X, Place.Y, Size.X, Size.Y);
        KeptPlace = PlaceOfText(layer);
    }
    // Lets the box grow with the typed text, and with nothing else. A line that has filled its box, as in a
    // drawing, becomes longer, and others are wrapped.
    void FitBox(TPXTextLayer& layer) {
        KeptPlace->TakeAlignment(layer);
        layer.MoveTo(Place.X, Place.Y);
        layer.SetMaxWidth(MaxWidth);
        if (layer.TextOverflow() == pxoShrink)
            return;
        if (!layer.AutoSize())
            layer.SetBounds(Place.X, Place.Y, Size.X, Size.Y);
        FillsBox ? layer.SizeToText(/*enlargeOnly=*/true) : MakeRoomForWords(layer);
        if (layer.Rotate() == 0)
            KeptPlace->Restore(layer);
    }
    // The editor of a turned text stands at the corner of its box, which must not move while the user types.
    void End(TPXLayer& layer) const {
        if (auto* text = dynamic_cast<TPXTextLayer*>(&layer); text && text->Rotate() != 0)
            KeptPlace->Restore(*text);
    }

    QString Text;
    QString RichText;
    TDPoint Place;
    TDPoint Size;
    int MaxWidth;
    bool FillsBox;
    TPXAlignment BoxAlignment;
    std::optional<TTextPlace> KeptPlace; // a line has none
    TTentativeUndo Undo;
};

QWidget* TPixolanView::LayersTextEditor() {
    if (fTextEditingLayer >= FirstPdfObject)
        return fDocumentEditor;
    return fTextEditingLayer < 0 ? nullptr : fRichEditor ? static_cast<QWidget*>(fRichEditor) : fTextEditor;
}

bool TPixolanView::IsOverLayerText(int index, TPoint point) {
    TPXLayer& layer = LayerAt(index);
    return layer.SupportsFeature(pxlfTextEditing) &&
           (layer.Kind() != pxlkLine ||
            PointInRectIncl(point.X, point.Y, TextBoxOf(layer, fZoomD100X, fZoomD100Y)));
}

// Beginning

// Whether the text is the one that a new layer begins with, even if it was made earlier, in this language or
// in English. For the label of a line that is a blank.
bool TPixolanView::IsPlaceholder(const QString& text) const {
    return text == u" " || text == PXGlobalSettings().DefaultLayerText() || text == fTextPlaceholder ||
           TranslateText(text) == LookupMsgWord(PXMsg_DoubleClickToEditText);
}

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
        return ActivateRichEditor(index);
    if (fRichEditor)
        std::exchange(fRichEditor, nullptr)->deleteLater();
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
    fTextEditor->setLineWrapMode(QTextEdit::NoWrap);
    fTextEditor->SetAlignment(edited.Alignment);
    fTextEditor->SetColors(layer.Font()->Color(), EditorBackground(edited.Background, layer.Font()->Color()));
    fTextEditingLayer = index;
    PositionTextEditor(true);
    if (IsPlaceholder(edited.Text))
        fTextEditor->selectAll();
    else
        fTextEditor->moveCursor(QTextCursor::End);
    fTextEditor->show();
    fTextEditor->setFocus();
    RenderAgain();
    Fire(OnActivateTextEditor, *this, index, fTextEditor);
}

void TPixolanView::ActivateRichEditor(int index) {
    if (fTextEditor)
        std::exchange(fTextEditor, nullptr)->deleteLater();
    if (!fRichEditor) {
        fRichEditor = new TPXRichEdit(this);
        fRichEditor->setAccessibleName(LookupMsgWord(PXMsg_Text));
        fRichEditor->setFrameShape(QFrame::NoFrame);
        fRichEditor->SetScrollBars(ssNone);
        fRichEditor->SetAllowGutterSelection(false);
        fRichEditor->OnKeyDown = [this](TPXRichEdit&, uint16_t& key, TShiftState shift) {
            TextEditorKeyDown(key, shift);
        };
        fRichEditor->OnChange = [this](TPXRichEdit&) { TextEditorChange(); };
        fRichEditor->OnClick = [this](TPXRichEdit&) { DoLayerNotify(fTextEditingLayer, pxlTextEditorClick); };
    }
    auto& layer = static_cast<TPXTextLayer&>(LayerAt(index));
    fRichEditor->Clear();
    fRichEditor->SetFont(*layer.Font());
    layer.RichText().isEmpty() ? fRichEditor->SetText(layer.Text(), TPXParaAlignment(layer.Alignment()))
                               : fRichEditor->SetRTFText(layer.RichText());
    fRichEditor->SetColor(EditorBackground(layer.FillColor(), layer.Font()->Color()));
    fRichEditor->SetReadOnly(layer.ReadOnly());
    fRichEditor->SetAutoToolbar(fLayerOptions.Has(loShowRichTextToolbar));
    fTextEditingLayer = index;
    PositionTextEditor(true);
    if (IsPlaceholder(layer.Text()))
        fRichEditor->SelectAll();
    else
        fRichEditor->SetSelStart(fRichEditor->GetTextLengthEx());
    fRichEditor->show();
    fRichEditor->setFocus();
    RenderAgain();
    Fire(OnActivateTextEditor, *this, index, fRichEditor);
}

// The editor's lines begin and break where the layer's do, however large the editor has to be.
void TPixolanView::PositionRichEditor(bool setZoom) {
    auto& layer = static_cast<TPXTextLayer&>(GetLayer(fTextEditingLayer));
    const double factor = layer.ScaleLocking().Has(pxslSize) ? 1 : fZoomD100X, ratio = devicePixelRatioF();
    const int zoom = std::clamp(RoundCoordinate(factor * 100), 2, 6400);
    if (setZoom)
        fRichEditor->SetZoom(zoom);
    TPXRichText text = fRichEditor->UnzoomedText();
    TSize typed;
    const TPXTextRoom room =
        layer.FormattedTextRoom([&](int wrapWidth) { return typed = text.TextSize(wrapWidth); });
    // The editor also shows what the layer would cut off at its left or top.
    const TPoint origin{std::max(room.Text.Left, room.Space.X), std::max(room.Text.Top, room.Space.Y)};
    const int lineWidth = std::max(room.Text.Width(), room.WrapWidth > 0 ? 1 : typed.Width);
    const double scale = factor * fRichEditor->Zoom() / zoom;
    // Letters may reach out of the lines, and then also out of the layer's box.
    const QRectF ink = text.InkRect(lineWidth);
    const auto edge = [&](double before) {
        return RoundCoordinate(std::ceil(std::max(before, 0.0) * scale / ratio));
    };
    const TPoint edges{edge(-ink.left() - origin.X), edge(-ink.top() - origin.Y)};
    fRichEditor->SetWordWrap(room.WrapWidth > 0);
    fRichEditor->SetTextPlace(origin, lineWidth, factor * 100 / zoom / ratio, edges);

    const auto side = [&](int box, int smallest, int textEnd) {
        constexpr int caret = 2;
        return std::max({box, RoundCoordinate(smallest * fZoomD100X),
                         RoundCoordinate(std::ceil((textEnd + caret) * scale))});
    };
    const TRect box = layer.ClientAreaBox();
    const QRect place = ToWidget(QRect(
        box.Left, box.Top,
        side(box.Width(), SmallestEditor.Width, origin.X + RoundCoordinate(std::ceil(ink.right()))),
        side(box.Height(), SmallestEditor.Height, origin.Y + RoundCoordinate(std::ceil(ink.bottom())))));
    fRichEditor->setGeometry(place.adjusted(-edges.X, -edges.Y, 0, 0));
}

void TPixolanView::SetPlainTextEditorFont(const TFont&) {
    PositionTextEditor(true);
}

// Makes the editor as large as the layer's text, and never too small for what has been typed.
void TPixolanView::PositionTextEditor(bool setFont) {
    if (fTextEditingLayer >= FirstPdfObject)
        return PositionDocumentEditor(setFont);
    if (fTextEditingLayer < 0)
        return;
    if (fRichEditor)
        return PositionRichEditor(setFont);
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
    const TRect box = TextBoxToFill(layer, fZoomD100X, fZoomD100Y);
    const int typed = edited.WordWrap ? 0 : RoundCoordinate(fTextEditor->WidestLine() * ratio);
    const TRect place = Bounds(
        box.Left, box.Top, std::max({box.Width(), RoundCoordinate(SmallestEditor.Width * fZoomD100X), typed}),
        std::max(box.Height(), RoundCoordinate(SmallestEditor.Height * fZoomD100Y)));
    fTextEditor->setGeometry(ToWidget(place.ToQt()));
    // The editor's lines break where the layer's do, however wide the editor has to be.
    if (edited.WordWrap)
        fTextEditor->SetWrapWidth(RoundCoordinate(box.Width() / ratio));
    fTextEditor->EnlargeToFitText();
}

// During the editing

void TPixolanView::TextEditorKeyDown(uint16_t& key, TShiftState shift) {
    Fire(OnTextEditorKeyDown, *this, key, shift);
    const bool typesReturns = fLayerOptions.Has(
        LayersTextEditor() == fRichEditor ? loAllowReturnsInRichText : loAllowReturnsInPlainText);
    const bool saves = key == VK_RETURN && shift.IsEmpty() && !typesReturns;
    if (!fKeyInteract.Has(vkiLayerEditing) || (!saves && key != VK_ESCAPE))
        return;
    key = 0;
    const int edited = fTextEditingLayer;
    LayersCancelEditor(saves);
    RemoveEmptyText(*this, edited);
}

void TPixolanView::TextEditorChange() {
    TakeTypedText();
    if (fTextEditingLayer < 0)
        return;
    // The user may have chosen white for what is typed from here on.
    if (fRichEditor && IsLayerIndex(fTextEditingLayer))
        fRichEditor->SetColor(
            EditorBackground(static_cast<TPXTextLayer&>(LayerAt(fTextEditingLayer)).FillColor(),
                             fRichEditor->SelAttributes().Color()));
    PositionTextEditor(false);
    RenderAgain();
    DoLayerNotify(fTextEditingLayer, pxlTextEditorChange);
}

// Whether the user has undone all typing, step by step in the editor or by deleting it.
bool TPixolanView::IsTypingUndone() const {
    if (!fTypedText || !fRichEditor)
        return fTypedText && IsSameText(fTextEditor->Text(), fTypedText->Text);
    return !fRichEditor->Modified() || (fTypedText->Text.isEmpty() && fRichEditor->GetTextLengthEx() == 0);
}

void TPixolanView::TakeTypedText() {
    const auto isTyped = [this] {
        return IsLayerIndex(fTextEditingLayer) &&
               (fRichEditor ? fRichEditor->Modified() || fTypedText
                            : !IsSameText(fTextEditor->Text(), PlainTextOf(LayerAt(fTextEditingLayer))));
    };
    if (!isTyped())
        return;
    const bool isFirst = !fTypedText;
    if (isFirst) {
        RememberSaved();
        const auto before = std::make_shared<TTypedText>(*this, LayerAt(fTextEditingLayer));
        // A handler of the undo step may have ended the editing.
        if (!isTyped())
            return;
        fTypedText = before;
    }
    TPXLayer& layer = LayerAt(fTextEditingLayer);
    if (IsTypingUndone())
        return fTypedText->Restore(layer);
    if (fRichEditor)
        static_cast<TPXTextLayer&>(layer).SetTypedRichText(fRichEditor->RTFText());
    else
        SetPlainText(layer, fTextEditor->Text());
    if (layer.Kind() == pxlkText)
        fTypedText->FitBox(static_cast<TPXTextLayer&>(layer));
    if (isFirst)
        ImageChange(pxicLayers);
}

// Ending

void TPixolanView::LayersCancelEditor(bool saveChanges) {
    if (saveChanges)
        fInteractionList.MakeWay();
    EndTextEditing(saveChanges);
}

void TPixolanView::FinishEditing() {
    const int edited = fTextEditingLayer;
    LayersCancelEditor(true);
    RemoveEmptyText(*this, edited);
    LayerPointsTool().Leave();
}

void TPixolanView::EndTextEditing(bool saveChanges) {
    if (fTextEditingLayer >= FirstPdfObject)
        return EndDocumentEditing(saveChanges);
    if (saveChanges)
        TakeTypedText();
    saveChanges = saveChanges && !IsTypingUndone();
    const int index = std::exchange(fTextEditingLayer, -1);
    if (index < 0)
        return;
    std::shared_ptr<TTypedText> before = std::exchange(fTypedText, nullptr);
    const bool changed = before != nullptr;
    if (before && saveChanges) {
        before->End(GetLayer(index));
        if (fRichEditor)
            fRichEditor->SelAttributes().AssignTo(*GetLayer(index).Font());
        // The first words of a text belong to the step that drew it: an undo of the words alone would leave a
        // layer that can't be seen.
        const bool wasDrawnForThem = before->Text.isEmpty() && index == LayersCount() - 1 &&
                                     LayerAt(index).Kind() == pxlkText &&
                                     Proc().GetUndoInfo(1).Operation == NewLayerOperation(pxlkText);
        if (!wasDrawnForThem)
            before->Undo.Keep();
    } else if (before) {
        before->Restore(GetLayer(index));
    }
    before.reset(); // also takes back an undo step that wasn't kept
    QWidget* editor = fRichEditor ? static_cast<QWidget*>(fRichEditor) : fTextEditor;
    LeaveKeyboardToParent(*editor);
    editor->hide();
    Fire(OnDeactivateTextEditor, *this, index, editor);
    if (changed)
        saveChanges ? DoLayerNotify(index, pxlEdited) : ImageChange(pxicUndone);
    Update();
}

}
