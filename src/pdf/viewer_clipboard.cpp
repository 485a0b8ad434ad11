// Copying from the pages, and pasting onto them.
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/rectangles.h"
#include "io/component/bitmap_clipboard.h"
#include "pdf/page_space.h"
#include "pdf/pdf_viewer.h"
#include "pdf/pxpdf.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr double PasteMargin = 36; // points
constexpr double PastedFontSize = 12;

// Text of nothing but white space becomes empty, and pasting then does nothing.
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
    // The text of a framed item takes precedence over selected text. An item without text, or a
    // plain region, is copied as a picture further down.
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
    // Rendered without the zoom, as the selected rectangle and the mask are applied to this
    // bitmap.
    TPXBitmap page;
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
    // Copying comes first, and if it fails the item stays on the page.
    if (!CanCutToClipboard() || (!deleteOnly && !CopyToClipboard()))
        return false;
    // Kept for the event, which reports the position that the item had before its removal.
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

// In page points.
QRectF TPXPdfViewer::PlaceToPaste(bool hasRegion) {
    const QRectF page({}, fDocument->PageSize(fPageIndex));
    // A region is given in unzoomed pixels of the page and the visible area in pixels of the
    // screen, so each needs its own way back to points.
    const QRectF place =
        hasRegion ? PageToPixels().inverted().mapRect(QRectF(RectangleToRect(fParent.SelectedRect()).ToQt()))
                  : PageToScreen(fPageIndex).inverted().mapRect(QRectF(fParent.AreaInsideRulers().ToQt()));
    // If the place lies beside the page, the whole page is used.
    return place.intersects(page) ? place & page : page;
}

// What has come is selected, so that the user can move it or delete it again.
bool TPXPdfViewer::PasteFromClipboard(int x, int y) {
    if (!CanPasteFromClipboard())
        return false;
    // A picture has priority, and the text is read only if there is none.
    const std::unique_ptr<TPXBitmap> picture = PasteBitmapFromClipboard();
    const QString text = picture ? QString() : ClipboardText();
    if (!picture && text.isEmpty())
        return false;

    // The frame of a selected item doesn't count as a region, or the new one would be squeezed
    // into the old item. A negative x or y means that no position was given.
    const bool isPlaced = x >= 0 && y >= 0, hasRegion = fParent.Selected() && !HasSelectedItem();
    const QRectF page({}, fDocument->PageSize(fPageIndex)), place = PlaceToPaste(hasRegion);
    // Small places get a smaller margin: 80 by 200 points give min(36, 20, 50) = 20.
    const double margin = std::min({PasteMargin, place.width() / 4, place.height() / 4});
    const QPointF corner = isPlaced    ? QPointF(x, y)
                           : hasRegion ? place.topLeft()
                                       : place.topLeft() + QPointF(margin, margin);
    // Near or beyond the edge the rest would be tiny or negative, so at least 36 points remain
    // each way.
    const QSizeF restOfPage =
        QRectF(corner, page.bottomRight() - QPointF(margin, margin)).size().expandedTo({36, 36});

    fParent.LayersCancelEditor(true);
    if (picture) {
        const QSizeF room = isPlaced ? restOfPage : place.size();
        // From pixels to points: 300 pixels at 144 DPI are 150 points. A picture that is too large
        // is reduced below, but a small one isn't enlarged.
        QSizeF size = QSizeF(picture->Width(), picture->Height()) * 72 / std::max(fSettings.DPI, 1);
        if (size.width() > room.width() || size.height() > room.height())
            size.scale(room, Qt::KeepAspectRatio);
        QRectF box(corner, size);
        // Without a given position, the picture goes to the middle of the region or of the visible
        // part.
        if (!isPlaced)
            box.moveCenter(place.center());
        fDocument->AddStamp(fPageIndex, ToDRect(box), *picture);
    } else {
        TFont font;
        font.SetName(QStringLiteral("Arial"));
        font.SetColor(clBlack);
        fDocument->DrawOnPage(fPageIndex, [&](TPXPDFBuilder& builder) {
            builder.AddText(ToDRect({corner, restOfPage}).ToRect(), {text, font, PastedFontSize});
        });
    }
    if (!DocValid()) // whoever heard of the change has closed it
        return true;
    // The new item is looked for at the end of its list.
    if (picture)
        SelectAnnotation(int(fDocument->Annotations(fPageIndex).size()) - 1);
    else
        SelectObject(int(fDocument->Objects(fPageIndex).size()) - 1);
    DoUserInteraction(pxiPDFObjectAdded, fPageIndex);
    return true;
}

}
