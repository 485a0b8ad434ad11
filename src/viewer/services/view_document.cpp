// What is different while the view shows a document in place of its picture.
#include "viewer/services/view_document.h"

#include "viewer/layers/plain_text_editor.h"
#include "viewer/pixolanview.h"

namespace pixolan {

bool TPixolanView::IsPdfViewerEnabled() const {
    return fDocument && !fDestroying && fDocument->Enabled();
}

TPXViewDocument* TPixolanView::ShownDocument() const {
    return IsPdfViewerEnabled() && fDocument->PageCount() > 0 ? fDocument : nullptr;
}

TPXAttachedPdfViewer* TPixolanView::AttachedPdfViewer() {
    return ShownDocument();
}

bool TPixolanView::ShowsDocumentWithLayers() {
    return ShownDocument() && fDocument->AllowLayers();
}

// Places

TPoint TPixolanView::PageOrigin() const {
    const TRect page = ShownDocument() ? fDocument->PageRect() : TRect();
    return {page.Left, page.Top};
}

// Returns a size in square pixels. For a document it is that of the largest page, so that the zoom doesn't
// change from page to page.
TSize TPixolanView::SizeToFit() const {
    const TDPoint shape = PixelShape();
    return ShownDocument() ? fDocument->LargestPageSize()
                           : TSize{RoundCoordinate(fLayersRect.width * shape.X),
                                   RoundCoordinate(fLayersRect.height * shape.Y)};
}

// Returns the box in client pixels. In a document, the current page stands for layer 0.
TRect TPixolanView::CurrentLayerBox() {
    if (!ShownDocument() || fLayersCurrent > 0)
        return CurrentLayer()->ClientAreaBox();
    return RectBmp2Scr({0, 0, SelectionSpace().Width, SelectionSpace().Height});
}

// What the mouse may do

bool TPixolanView::SelectsDocumentItem() const {
    return ShownDocument() && fDocument->HasSelectedItem();
}

TPXMouseInteract TPixolanView::LimitedToDocument(TPXMouseInteract interact) const {
    constexpr TPXMouseInteract Always{miZoom,
                                      miScroll,
                                      miMovingScroll,
                                      miSmoothZoom,
                                      miAdjustBlackWhite,
                                      miPdfSelectText,
                                      miPdfSelectRgn,
                                      miDblClickZoom,
                                      miPdfSelectObject,
                                      miPdfSelectAnnotation,
                                      miSpaceBarToScroll};
    constexpr TPXMouseInteract OnOnePage{miSelect,          miSelectPolygon, miSelectCircle,   miSelectZoom,
                                         miSelectMagicWand, miSelectLasso,   miSelectChromaKey};
    if (!IsPdfViewerEnabled())
        return interact;
    return interact * (fDocument->ShowAllPages() ? Always : Always + OnOnePage);
}

bool TPixolanView::ForbidsLayers() const {
    return IsPdfViewerEnabled() && !fDocument->AllowLayers();
}

// The text of an object or annotation, in place

void TPixolanView::EditDocumentText(int item) {
    LayersCancelEditor(true);
    const auto edited = ShownDocument() ? fDocument->ItemText(item) : std::nullopt;
    if (!edited)
        return;
    if (!fDocumentEditor) {
        fDocumentEditor = new TPXEdit(this);
        fDocumentEditor->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        fDocumentEditor->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        fDocumentEditor->OnKeyDown = [this](uint16_t& key, TShiftState shift) {
            TextEditorKeyDown(key, shift);
        };
        fDocumentEditor->OnChange = [this] {
            fDocumentEditor->EnlargeToFitText();
            if (const bool isTyped = IsDocumentTextTyped(); std::exchange(fToldOfTyping, isTyped) != isTyped)
                TellImageChange(pxicLayers);
        };
    }
    fDocumentEditor->SetText(edited->Text);
    // The colour is that of the page, unless the text is too pale for the white editor.
    const TColor color = edited->Font.Color();
    fDocumentEditor->SetColors(qGray(ToQColor(color).rgb()) < 160 ? color : clBlack, clWhite);
    fDocumentText = fDocumentEditor->Text();
    fTextEditingLayer = item;
    PositionDocumentEditor(true);
    fDocumentEditor->moveCursor(QTextCursor::End);
    fDocumentEditor->show();
    fDocumentEditor->setFocus();
    Fire(OnActivateTextEditor, *this, item, fDocumentEditor);
}

// The document gets the text only when the editing ends, but the text must not be lost before.
bool TPixolanView::IsDocumentTextTyped() const {
    return fTextEditingLayer >= FirstPdfObject && fDocumentEditor && fDocumentEditor->Text() != fDocumentText;
}

void TPixolanView::PositionDocumentEditor(bool setFont) {
    auto edited = fDocument->ItemText(fTextEditingLayer);
    if (!edited)
        return;
    if (setFont) {
        edited->Font.SetHeight(RoundCoordinate(edited->Font.Height() / devicePixelRatioF()));
        fDocumentEditor->setFont(ToQFont(edited->Font));
    }
    const TSize least = fTextEditingLayer >= FirstPdfAnnotation
                            ? TSize{ClientWidth() / 5, ClientHeight() / 20}
                            : TSize{RoundCoordinate(100 * fZoomD100X), RoundCoordinate(30 * fZoomD100Y)};
    const TRect box = edited->ClientBox;
    fDocumentEditor->setGeometry(
        ToWidget(QRect(box.Left, box.Top, std::max(RoundCoordinate(box.Width() * 1.2), least.Width),
                       std::max(box.Height(), least.Height))));
    fDocumentEditor->EnlargeToFitText();
}

void TPixolanView::EndDocumentEditing(bool saveChanges) {
    const int item = std::exchange(fTextEditingLayer, -1);
    LeaveKeyboardToParent(*fDocumentEditor);
    fDocumentEditor->hide();
    const QString text = fDocumentEditor->Text();
    if (const auto edited = fDocument->ItemText(item); saveChanges && edited && edited->Text != text)
        fDocument->SetItemText(item, text);
    if (std::exchange(fToldOfTyping, false))
        TellImageChange(pxicUndone);
    Fire(OnDeactivateTextEditor, *this, item, fDocumentEditor);
}

}
