/*
 * Shows a preview beside the file list while the user chooses. A new selection goes to
 * LoadPreview, which gives the loader a numbered request; the loader reports through fReceiver,
 * and ShowPreview then takes what is finished. The number tells the current selection from earlier
 * ones, whose pictures may arrive late.
 */
#include "demo/open_picture_dialog.h"

#include <QFileInfo>
#include <QLabel>

#include "bitmap/pxxBitmaps.h"
#include "dialogs/files/file_dialog_parts.h"
#include "params/io_params.h"
#include "pdf/pxxPdfiumCore.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

static constexpr int PreviewSide = 200;

// The loader is given the receiver's number, so fReceiver has to stay declared before fLoader.
TOpenPictureDialog::TOpenPictureDialog(QWidget* parent)
    : TFileWindow(parent), fPreview(new QLabel(this)), fReceiver([this](const TMessage&) { ShowPreview(); }),
      fLoader(fReceiver.Number()) {
    PreparePdfEngines();
    setWindowTitle(QStringLiteral("Open"));
    setFileMode(ExistingFile);
    fPreview->setFixedSize(PreviewSide + 10, PreviewSide + 10);
    fPreview->setAlignment(Qt::AlignCenter);
    fPreview->setFrameShape(QFrame::StyledPanel);
    AddSidePanel(*this, fPreview);
    WatchSelection(*this, [this] { LoadPreview(selectedFiles().value(0)); });
}

// Loads on another thread, so that the user can go on choosing.
void TOpenPictureDialog::LoadPreview(const QString& fileName) {
    fPreview->clear();
    // Counts up even if there is nothing to load, as for a folder, so that a late picture of the
    // previous file isn't shown.
    ++fSelected;
    if (QFileInfo(fileName).isFile())
        fLoader.Want({{.Serial = fSelected, .FileName = fileName, .Box = {PreviewSide, PreviewSide}}});
    else
        fLoader.Want({});
}

// A file without a preview can still be opened, and an error is reported only then.
void TOpenPictureDialog::ShowPreview() {
    for (const TEntryRead& read : fLoader.TakeFinished()) {
        if (read.Serial != fSelected || !read.Picture)
            continue;
        TPXBitmap& small = *read.Picture;
        // Transparent parts show the dialog's own background.
        const QColor paper = palette().color(QPalette::Window);
        TPXBitmap shown(small.Width(), small.Height(), RGB(paper.red(), paper.green(), paper.blue()));
        small.DrawToCanvasWithAlpha(shown.Canvas(), 0, 0);
        TBitmap result;
        shown.AssignTo(result);
        fPreview->setPixmap(QPixmap::fromImage(result.AsImage()));
    }
}

}
