// The control and its look.
#include <algorithm>
#include <cmath>

#include <QGraphicsProxyWidget>
#include <QPainter>
#include <QPainterPath>
#include <QScrollBar>
#include <QStyle>
#include <QTextBlock>
#include <QTextLayout>

#include "foundation/definitions/temporarily.h"
#include "foundation/pxxThemes.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/find_dialogs.h"
#include "layers/rich_edit/spelling_marks.h"
#include "layers/rich_edit/text_area.h"
#include "layers/rich_text/rich_text.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

constexpr int GutterWidth = 8;
// Zooms are in percent.
constexpr int SmallestZoom = 2;
constexpr int LargestZoom = 6400;

// Returns a scroll bar that replaces one of the text field, which would be scaled with the field.
QScrollBar* BarFor(QScrollBar& hidden, QWidget& parent) {
    // The two bars drive each other. This doesn't go round in circles, because setValue sends no
    // signal if the value is unchanged. The new bar stays hidden until Arrange decides.
    auto* bar = new QScrollBar(hidden.orientation(), &parent);
    bar->hide();
    QObject::connect(bar, &QScrollBar::valueChanged, &hidden, &QScrollBar::setValue);
    QObject::connect(&hidden, &QScrollBar::valueChanged, bar, &QScrollBar::setValue);
    return bar;
}

}

// Puts the text field into a graphics scene, so that a transform can scale it. The view doesn't
// scroll; the field does, through bars that stand outside the scene and keep their size.
TPXRichEdit::TPXRichEdit(QWidget* parent) : QGraphicsView(parent), fText(std::make_unique<TPXRichText>()) {
    setScene(new QGraphicsScene(this));
    // A click beside the text field leaves the focus in it.
    scene()->setStickyFocus(true);
    setAlignment(Qt::AlignLeft | Qt::AlignTop);
    setTransformationAnchor(NoAnchor);
    setRenderHint(QPainter::SmoothPixmapTransform);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    Document().setUndoRedoEnabled(true);
    Document().setModified(false);
    fArea = new TPXTextArea(*this, Document());
    scene()->addWidget(fArea)->setFocus();
    fArea->setFocus();
    fHorzBar = BarFor(*fArea->horizontalScrollBar(), *this);
    fVertBar = BarFor(*fArea->verticalScrollBar(), *this);
    // Queued, so that Arrange runs after the layout that has changed the range. A direct call
    // caused by Arrange itself would be dropped because of fArranging.
    for (const QScrollBar* hidden : {fArea->horizontalScrollBar(), fArea->verticalScrollBar()})
        connect(hidden, &QScrollBar::rangeChanged, this, &TPXRichEdit::Arrange, Qt::QueuedConnection);
    // contentsChanged is also sent after an edit that has changed nothing.
    connect(&Document(), &QTextDocument::contentsChange, this, [this] { fHasNewContent = true; });
    // The flag is cleared before TextChanged runs, so an edit made by an event handler is reported
    // as well.
    connect(&Document(), &QTextDocument::contentsChanged, this, [this] {
        if (std::exchange(fHasNewContent, false))
            TextChanged();
    });
    connect(&Document(), &QTextDocument::undoCommandAdded, this, &TPXRichEdit::UndoStepAdded);
    connect(fArea, &QTextEdit::cursorPositionChanged, this, &TPXRichEdit::SelectionChanged);
    connect(fArea, &QTextEdit::selectionChanged, this, &TPXRichEdit::SelectionChanged);
    UpdateColors();
    Arrange();
}

TPXRichEdit::~TPXRichEdit() {
    // With fQuiet set, nothing that happens during the destruction fires OnChange or
    // OnSelectionChange.
    fQuiet = fUpdatingToolbar = true;
    delete fToolbar;
    delete fFindDialog;
    delete fReplaceDialog;
    // The marks belong to the document, so they go while it still exists.
    fSpellingMarks.reset();
    // The text field has to be deleted before its document.
    delete std::exchange(fArea, nullptr)->graphicsProxyWidget();
}

QTextDocument& TPXRichEdit::Document() const {
    return fText->Document();
}

// The look

void TPXRichEdit::Arrange() {
    // Resizing the viewport below can lead back here through resizeEvent. fArea is null once the
    // destructor has begun to delete the field.
    if (fArranging || !fArea)
        return;
    const TTemporarily arranging(fArranging, true);
    // With a fixed line width, the edge given to SetTextPlace stays.
    if (fLineWidth == 0)
        fTextEdge.Y = RoomForMarks();
    // Copies the state of a hidden bar to its visible twin and returns the thickness to reserve, 0
    // if the bar isn't shown. Signals are blocked, as setRange may move the value and would then
    // scroll the text.
    const auto follow = [&](QScrollBar& bar, const QScrollBar& hidden, bool wanted) {
        const QSignalBlocker quiet(bar);
        bar.setRange(hidden.minimum(), hidden.maximum());
        bar.setPageStep(hidden.pageStep());
        bar.setSingleStep(hidden.singleStep());
        bar.setValue(hidden.value());
        bar.setEnabled(hidden.maximum() > 0);
        // Without fHideScrollBars, a wanted bar with nothing to scroll stays visible but disabled.
        bar.setHidden(!wanted || (fHideScrollBars && hidden.maximum() == 0));
        return bar.isHidden() ? 0 : style()->pixelMetric(QStyle::PM_ScrollBarExtent);
    };
    const int right = follow(*fVertBar, *fArea->verticalScrollBar(), fScrollBars & ssVertical);
    const int bottom =
        follow(*fHorzBar, *fArea->horizontalScrollBar(), (fScrollBars & ssHorizontal) && !fWordWrap);
    setViewportMargins(0, 0, right, bottom);
    // The bars lie in the strips that the margins leave free. If the contents are 200 wide and the
    // bar 16, the client has 184 pixels from 0 to 183, and the bar begins at 184, hence the + 1.
    const QRect client = contentsRect().adjusted(0, 0, -right, -bottom);
    fVertBar->setGeometry(client.right() + 1, client.top(), right, client.height());
    fHorzBar->setGeometry(client.left(), client.bottom() + 1, client.width(), bottom);

    // The room for the text in units of the scene: 184 pixels less an edge of 4 are 90 units at a
    // scale of 2.
    const QSize room(int((client.width() - fTextEdge.X) / Scale()),
                     int((client.height() - fTextEdge.Y) / Scale()));
    const QPoint origin(fTextOrigin.X + (fGutterSelection ? GutterWidth : 0), fTextOrigin.Y);
    setTransform(QTransform::fromScale(Scale(), Scale()));
    // Turns an edge in widget pixels into scene units. An edge of 4 at a scale of 2 gives 2.125,
    // so the scene begins at -2.125 and the field's corner moves inwards by 4 pixels.
    const auto before = [this](int edge) {
        constexpr double Hair = 0.25; // Qt cuts the corner to whole pixels of the widget
        return edge > 0 ? (edge + Hair) / Scale() : 0;
    };
    setSceneRect(
        QRectF({}, room.expandedTo({1, 1})).adjusted(-before(fTextEdge.X), -before(fTextEdge.Y), 0, 0));
    // Lines that don't wrap also need a width, in which they are centred.
    const auto lines = fLineWidth > 0 ? QTextEdit::FixedPixelWidth
                       : fWordWrap    ? QTextEdit::WidgetWidth
                                      : QTextEdit::NoWrap;
    const auto words = fWordWrap ? QTextOption::WrapAtWordBoundaryOrAnywhere : QTextOption::NoWrap;
    // Arrange also runs on each resize, so the text is laid out anew only if the wrapping or the
    // width differs.
    if (fArea->lineWrapMode() != lines || fArea->wordWrapMode() != words ||
        fArea->lineWrapColumnOrWidth() != fLineWidth)
        fArea->LayOutAnew([&] {
            fArea->setLineWrapMode(lines);
            fArea->setWordWrapMode(words);
            fArea->setLineWrapColumnOrWidth(fLineWidth);
        });
    fArea->setGeometry(QRect(origin, (room - QSize(origin.x(), origin.y())).expandedTo({1, 1})));
}

// Returns how far marks reach out of the first line at its top, in pixels of the widget.
int TPXRichEdit::RoomForMarks() const {
    // Ink above the line has a negative top: -2.3 at a scale of 2 gives 4.6, rounded up to 5. A
    // block that has no lines yet needs no room.
    const QTextLayout& first = *Document().firstBlock().layout();
    const double top = first.lineCount() > 0 ? InkOf(first.lineAt(0)).top() : 0;
    return RoundCoordinate(std::ceil(std::max(-top, 0.0) * Scale()));
}

// Draws the letters that reach out of the text field at its left and top.
void TPXRichEdit::drawForeground(QPainter* painter, const QRectF& rect) {
    const QRectF field = fArea->geometry();
    // There is nothing to add without an edge, if the part to paint lies within the field, or once
    // the text is scrolled down and its first line has left the top.
    if (fTextEdge == TPoint() || field.contains(rect) || fArea->verticalScrollBar()->value() > 0)
        return;
    QPainterPath outside;
    outside.addRect(rect);
    QPainterPath inside;
    inside.addRect(field);
    painter->save();
    // The field has already painted its own area. Without the clip, letters would be painted twice
    // there and their smooth edges would get darker.
    painter->setClipPath(outside - inside, Qt::IntersectClip);
    painter->translate(field.topLeft());
    fText->Draw(*painter, rect.translated(-field.topLeft()));
    painter->restore();
}

void TPXRichEdit::resizeEvent(QResizeEvent* event) {
    QGraphicsView::resizeEvent(event);
    Arrange();
}

void TPXRichEdit::UpdateColors() {
    // An open search dialog has the focus itself, but the match it has found must remain visible.
    const bool searches =
        (fFindDialog && fFindDialog->isVisible()) || (fReplaceDialog && fReplaceDialog->isVisible());
    const bool hides = fHideSelection && !hasFocus() && !searches;
    QPalette colors = palette();
    const TColor paper = GetThemedColor(colors, tcrEdit, fColor);
    if (paper == fColor) // a palette for dark paper has white letters
        colors.setColor(QPalette::Text, Qt::black);
    colors.setColor(QPalette::Base, ToQColor(paper));
    // Taken from the active group of the widget's own palette. The selection thus looks the same
    // without focus, and returns after it was hidden by an empty brush.
    for (const QPalette::ColorRole role : {QPalette::Highlight, QPalette::HighlightedText})
        colors.setBrush(role, hides ? QBrush() : palette().brush(QPalette::Active, role));
    fArea->setPalette(colors);
    setBackgroundBrush(ToQColor(paper));
}

bool TPXRichEdit::ReadOnly() const {
    return fArea->isReadOnly();
}

void TPXRichEdit::SetReadOnly(bool readOnly) {
    fArea->setReadOnly(readOnly);
    // Has to follow setReadOnly, which sets the flags itself and leaves out selecting by keyboard.
    // Without the editable flag the field remains read-only.
    if (readOnly)
        fArea->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    UpdateAutoToolbar();
}

void TPXRichEdit::SetFont(const TFont& font) {
    fFont = font;
    fDefAttributes.Assign(font);
}

void TPXRichEdit::SetColor(TColor color) {
    fColor = color;
    UpdateColors();
}

void TPXRichEdit::SetZoom(int zoom) {
    // Zero and negative values mean 100 percent. 1 becomes 2, and 10000 becomes 6400.
    fZoom = zoom <= 0 ? 100 : std::clamp(zoom, SmallestZoom, LargestZoom);
    Arrange();
}

void TPXRichEdit::SetWordWrap(bool wrap) {
    fWordWrap = wrap;
    Arrange();
}

// A line width of 0 or less lets the lines follow the field or run on without wrapping; Arrange
// then measures edge.Y itself and ignores the one given here.
void TPXRichEdit::SetTextPlace(TPoint origin, int lineWidth, double scale, TPoint edge) {
    fTextOrigin = origin;
    fTextEdge = edge;
    fLineWidth = std::max(lineWidth, 0);
    fBaseScale = scale > 0 ? scale : 1;
    Arrange();
}

void TPXRichEdit::SetScrollBars(TScrollStyle bars) {
    fScrollBars = bars;
    Arrange();
}

void TPXRichEdit::SetHideScrollBars(bool hide) {
    fHideScrollBars = hide;
    Arrange();
}

void TPXRichEdit::SetHideSelection(bool hide) {
    fHideSelection = hide;
    UpdateColors();
}

void TPXRichEdit::SetAllowGutterSelection(bool allow) {
    fGutterSelection = allow;
    Arrange();
}

void TPXRichEdit::SetBiDiMode(TBiDiMode mode) {
    if (std::exchange(fBiDiMode, mode) == mode)
        return;
    fParagraph.Change([&](TPXParaStyle& style) {
        // Left to right leaves the direction to the text of each paragraph. The other modes force
        // right to left.
        style.Direction = mode == bdLeftToRight ? Qt::LayoutDirectionAuto : Qt::RightToLeft;
    });
    SetAlignment(fAlignment);
}

void TPXRichEdit::SetAlignment(TAlignment alignment) {
    fAlignment = alignment;
    fParagraph.SetAlignment(TPXParaAlignment(alignment));
}

void TPXRichEdit::SetSpellChecking(bool on) {
    if (on == SpellChecking())
        return;
    const TTemporarily quiet(fQuiet, true); // adding the marks doesn't change the text
    // Puts the old value back at the end. A change noted while the marks are added is forgotten,
    // but one noted earlier by a surrounding Quietly survives.
    const TTemporarily unchanged(fChangedQuietly, false);
    fSpellingMarks = on ? TPXSpellingMarks::Create(Document()) : nullptr;
}

TPXLanguageOptions TPXRichEdit::LanguageOptions() const {
    return SpellChecking() ? fLanguageOptions + TPXLanguageOptions{rlSpellChecking} : fLanguageOptions;
}

void TPXRichEdit::SetLanguageOptions(TPXLanguageOptions options) {
    // The spelling option isn't kept here but derived from SpellChecking(), so the two can't
    // disagree.
    fLanguageOptions = options - TPXLanguageOptions{rlSpellChecking};
    SetSpellChecking(options.Has(rlSpellChecking));
}

// Events

void TPXRichEdit::Quietly(const std::function<void()>& change) {
    {
        // The scope ends the quiet before the change is reported. In a nested call fQuiet is still
        // true afterwards, so TextChanged just notes the change again, and the outermost call
        // reports it once.
        const TTemporarily quiet(fQuiet, true);
        change();
    }
    if (std::exchange(fChangedQuietly, false))
        TextChanged();
    SelectionChanged();
}

void TPXRichEdit::TextChanged() {
    // The first line may have got higher or lower marks, which moves the field.
    if (fLineWidth == 0 && RoomForMarks() != fTextEdge.Y)
        Arrange();
    if (fTextEdge != TPoint()) // the text field updates only itself
        viewport()->update();
    if (fQuiet) {
        fChangedQuietly = true;
        return;
    }
    Fire(OnChange);
    UpdateAutoToolbar();
}

void TPXRichEdit::SelectionChanged() {
    // Both cursor signals end here, so the new selection is stored and compared with the last one
    // to report it once. While quiet it isn't even stored, so that Quietly can still notice the
    // difference at its end.
    if (fQuiet || std::exchange(fReportedSelection, GetSelection()) == GetSelection())
        return;
    UpdateAutoToolbar();
    Fire(OnSelectionChange);
}

void TPXRichEdit::DoTextNotFound(TFindDialog& dialog) {
    Fire(OnTextNotFound, dialog.FindText());
}

void TPXRichEdit::DoCloseFindDialog(TFindDialog& dialog) {
    Fire(OnCloseFindDialog, dialog);
}

void TPXRichEdit::DoURLClick(const QString& url, TMouseButton button) {
    Fire(OnURLClick, url, button);
}

void TPXRichEdit::DoURLHover(const QString& url) {
    Fire(OnURLHover, url);
}

bool TPXRichEdit::DoDragAllowed(TShiftState shift, TPXDropEffects& effects) {
    // Stays false unless a handler sets it, which tells the caller that nobody has decided. The
    // two methods below work alike.
    bool handled = false;
    Fire(OnDragAllowed, shift, effects, handled);
    return handled;
}

bool TPXRichEdit::DoGetDragDropEffect(TShiftState shift, TPXDropEffects& effects) {
    bool handled = false;
    Fire(OnGetDragDropEffect, shift, effects, handled);
    return handled;
}

bool TPXRichEdit::DoQueryAcceptData(const QMimeData& data, bool really) {
    bool handled = false;
    Fire(OnQueryAcceptData, data, really, handled);
    return handled;
}

}
