// Copying from the pages, and pasting onto them.
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/rectangles.h"
#include "io/component/bitmap_clipboard.h"
#include "pdf/document/page_space.h"
#include "pdf/pdf_viewer.h"
#include "pdf/pxpdf.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr double PasteMargin = 36; // points
constexpr double PastedFontSize = 12;

// Trimmed, so that text of mere white space counts as empty and PasteFromClipboard refuses it,
// even though CanPasteFromClipboard only asks whether there is text.
QString ClipboardText() {
    return QGuiApplication::clipboard()->text().trimmed();
}

}

bool TPXPdfViewer::CanCopyToClipboard() {
    return DocValid() && (HasSelectedText() || fParent.Selected());
}

bool TPXPdfViewer::CopyToClipboard() {
    if (!CanCopyToClipboard())
        return false;
    // The text of a selected object or annotation takes precedence over selected text. If the
    // result is empty, as it may be for a picture, the selected region is copied as a bitmap
    // instead.
    QString text = SelectedText();
    if (const auto object = fParent.Selected() ? ObjectOf(fItem) : std::nullopt)
        text = object->GetText();
    else if (const auto annotation = fParent.Selected() ? AnnotationOf(fItem) : std::nullopt)
        text = annotation->GetText();
    if (!text.isEmpty()) {
        QGuiApplication::clipboard()->setText(text.remove('\r'));
        return true;
    }
    if (!fParent.Selected())
        return false;
    TPXBitmap page;
    // Drawn in the size of PageRect, as the selected rectangle and its mask are measured in these
    // pixels.
    RenderWithNotes({PageRect().Width(), PageRect().Height()}, page);
    return CopyBitmapToClipboard(page, {PXGlobalSettings().ClipboardCopyFormats(),
                                        {fSettings.DPI, fSettings.DPI},
                                        RectangleToRect(fParent.SelectedRect()),
                                        &fParent.SelectionMask(),
                                        {255, 255, 255}});
}

bool TPXPdfViewer::CanCutToClipboard() {
    return HasSelectedItem() && fParent.Selected() && !IsSelectedItemLocked();
}

bool TPXPdfViewer::CutToClipboard(bool deleteOnly) {
    // Unless the item is only to be deleted, it stays on the page when copying fails.
    if (!CanCutToClipboard() || (!deleteOnly && !CopyToClipboard()))
        return false;
    // Removing the item can lead to DocumentChanged, which clears the selection, so the index is
    // kept for the events below.
    const int item = fItem;
    if (const auto object = ObjectOf(item)) {
        object->Remove();
        DoUserInteraction(pxiPDFObjectRemoved, item - FirstPdfObject);
    } else if (const auto annotation = AnnotationOf(item)) {
        annotation->Remove();
        DoUserInteraction(pxiPDFAnnotationRemoved, item - FirstPdfAnnotation);
    }
    return true;
}

bool TPXPdfViewer::CanPasteFromClipboard() {
    const QMimeData* offered = QGuiApplication::clipboard()->mimeData();
    return DocValid() && (ClipboardHasBitmap() || (offered && offered->hasText()));
}

// The result is in points of the page as it is displayed.
QRectF TPXPdfViewer::PlaceToPaste(bool hasRegion) {
    const QSizeF size = fDocument->PageSize(fPageIndex);
    const QRectF page({}, TurnedSize(fViewRotation, size));
    // A selected region is given in pixels of the picture, the visible area in those of the
    // screen, so each needs its own way back to the page.
    const QTransform toPage = (hasRegion ? PageToPixels() : PageToScreen(fPageIndex)).inverted();
    const QRect shown =
        (hasRegion ? RectangleToRect(fParent.SelectedRect()) : fParent.AreaInsideRulers()).ToQt();
    // The left transformation applies first: from pixels to points of the unturned page, then to
    // the page as it is seen.
    const QRectF place = (toPage * QuarterTurns(fViewRotation, size)).mapRect(QRectF(shown));
    // If the place lies wholly beside the page, the whole page is used.
    return place.intersects(page) ? place & page : page;
}

// The pasted item is upright, however the view is turned. It is selected, so that the user can move or delete
// it.
bool TPXPdfViewer::PasteFromClipboard(int x, int y) {
    if (!CanPasteFromClipboard())
        return false;
    const std::unique_ptr<TPXBitmap> picture = PasteBitmapFromClipboard();
    const QString text = picture ? QString() : ClipboardText();
    if (!picture && text.isEmpty())
        return false;

    // A negative coordinate means that the caller names no place. A selected item also counts as a
    // selection of the view, but its box is no region to paste into.
    const bool isPlaced = x >= 0 && y >= 0, hasRegion = fParent.Selected() && !HasSelectedItem();
    const QSizeF pageSize = fDocument->PageSize(fPageIndex);
    const QTransform toSeen = QuarterTurns(fViewRotation, pageSize);
    const QRectF page({}, TurnedSize(fViewRotation, pageSize)), place = PlaceToPaste(hasRegion);
    // Small places get a smaller margin: in one of 100 by 80 points it is 20, not 36.
    const double margin = std::min({PasteMargin, place.width() / 4, place.height() / 4});
    const QPointF corner = isPlaced    ? toSeen.map(QPointF(x, y))
                           : hasRegion ? place.topLeft()
                                       : place.topLeft() + QPointF(margin, margin);
    // Near the edge the rest can be tiny or negative: on a page 595 points wide, a corner at 580
    // with a margin of 36 leaves -21, which becomes 36.
    const QSizeF restOfPage =
        QRectF(corner, page.bottomRight() - QPointF(margin, margin)).size().expandedTo({36, 36});

    // Must come before the page changes, as DocumentChanged would cancel the editing of a PDF item
    // instead of finishing it.
    fParent.LayersCancelEditor(true);
    // Annotations are above the whole content of the page.
    const bool isCovered =
        std::ranges::any_of(fDocument->Annotations(fPageIndex), &TPdfAnnotation::CoversText);
    if (picture) {
        const QSizeF room = isPlaced ? restOfPage : place.size();
        // From pixels to points: 600 pixels at 150 DPI become 288 points. A DPI of 0 counts as 1,
        // which avoids a division by zero. Pictures too large for the room are shrunk in
        // proportion, but small ones are not enlarged.
        QSizeF size = QSizeF(picture->Width(), picture->Height()) * 72 / std::max(fSettings.DPI, 1);
        if (size.width() > room.width() || size.height() > room.height())
            size.scale(room, Qt::KeepAspectRatio);
        QRectF box(corner, size);
        if (!isPlaced)
            box.moveCenter(place.center());
        // The box is in points of the page as seen, while the stamp needs those of the unturned
        // page. The view's rotation goes along to keep the picture upright.
        fDocument->AddStamp(fPageIndex, ToDRect(toSeen.inverted().mapRect(box)), *picture, fViewRotation);
        // HidesPartOfPages looks at this set when asked about changes since the last save;
        // MarkSaved empties it. A handler may have closed the document during the call above.
        if (DocValid())
            fPastedUpon.insert(fDocument->PageNumber(fPageIndex));
    } else if (isCovered) {
        // Text in the content would vanish beneath the covering annotation, so it becomes an
        // annotation itself.
        fDocument->AddFreeText(fPageIndex, toSeen.inverted().map(corner), text, PastedFontSize,
                               fViewRotation);
    } else {
        TFont font;
        font.SetName(QStringLiteral("Arial"));
        font.SetColor(clBlack);
        const auto draw = [&](TPXPDFBuilder& builder) {
            builder.AddText(ToDRect({corner, restOfPage}).ToRect(), {text, font, PastedFontSize});
        };
        // The text is laid out in points as seen; the inverse transformation takes it to the
        // unturned page.
        fDocument->DrawOnPage(fPageIndex, draw, toSeen.inverted());
    }
    if (!DocValid()) // a handler of the change has closed it
        return true;
    // The new item is expected at the end of its list: stamps and free texts among the
    // annotations, drawn text among the objects.
    if (picture || isCovered)
        SelectAnnotation(int(fDocument->Annotations(fPageIndex).size()) - 1);
    else
        SelectObject(int(fDocument->Objects(fPageIndex).size()) - 1);
    DoUserInteraction(pxiPDFObjectAdded, fPageIndex);
    return true;
}

}
