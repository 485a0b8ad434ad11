// Copying from the pages, and pasting onto them.
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/rectangles.h"
#include "io/component/bitmap_clipboard.h"
#include "params/io_params.h"
#include "pdf/page_space.h"
#include "pdf/pdf_viewer.h"
#include "pdf/pxpdf.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr double PasteMargin = 36; // points
constexpr double PastedFontSize = 12;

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
    if (!CanCutToClipboard() || (!deleteOnly && !CopyToClipboard()))
        return false;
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

bool TPXPdfViewer::PasteFromClipboard(int x, int y) {
    if (!CanPasteFromClipboard())
        return false;
    const std::unique_ptr<TPXBitmap> picture = PasteBitmapFromClipboard();
    const QString text = picture ? QString() : ClipboardText();
    if (!picture && text.isEmpty())
        return false;

    const QRectF page({}, fDocument->PageSize(fPageIndex));
    QRectF seen =
        PageToScreen(fPageIndex).inverted().mapRect(QRectF(fParent.AreaInsideRulers().ToQt())) & page;
    if (seen.isEmpty())
        seen = page;
    const double margin = std::min({PasteMargin, seen.width() / 4, seen.height() / 4});
    const QPointF corner = x < 0 || y < 0 ? seen.topLeft() + QPointF(margin, margin) : QPointF(x, y);
    const QSizeF room =
        QRectF(corner, page.bottomRight() - QPointF(margin, margin)).size().expandedTo({36, 36});

    fParent.LayersCancelEditor(true);
    fDocument->DrawOnPage(fPageIndex, [&](TPXPDFBuilder& builder) {
        if (!picture) {
            TFont font;
            font.SetName(QStringLiteral("Arial"));
            font.SetColor(clBlack);
            return builder.AddText(ToDRect({corner, room}).ToRect(), {text, font, PastedFontSize});
        }
        QSizeF size = QSizeF(picture->Width(), picture->Height()) * 72 / std::max(fSettings.DPI, 1);
        if (size.width() > room.width() || size.height() > room.height())
            size.scale(room, Qt::KeepAspectRatio);
        TIOParams lossless;
        lossless.PDF_Compression = ioPDF_LZW;
        builder.AddImage(ToDRect({corner, size}), *picture, 0, 1, lossless);
    });
    DoUserInteraction(pxiPDFObjectAdded, fPageIndex);
    return true;
}

}
