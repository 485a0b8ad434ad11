#include "demo/open_picture_dialog.h"

#include <QFileInfo>
#include <QLabel>
#include <QScopeGuard>

#include "bitmap/pxxBitmaps.h"
#include "dialogs/files/file_dialog_parts.h"
#include "foundation/pxsettings.h"
#include "params/io_params.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

namespace {

constexpr int PreviewSide = 200;
// More would hold up the choice.
constexpr qint64 LargestPreviewedFile = 32 << 20;
constexpr int64_t MostPreviewedPixels = 50'000'000;

bool IsQuickToRead(const QString& fileName) {
    const QFileInfo info(fileName);
    TIOParams params;
    return info.isFile() && info.size() <= LargestPreviewedFile && params.Read(fileName, 0) &&
           int64_t(params.Width) * params.Height <= MostPreviewedPixels;
}

}

TOpenPictureDialog::TOpenPictureDialog(QWidget* parent) : QFileDialog(parent), fPreview(new QLabel(this)) {
    setWindowTitle(QStringLiteral("Open"));
    setFileMode(ExistingFile);
    fPreview->setFixedSize(PreviewSide + 10, PreviewSide + 10);
    fPreview->setAlignment(Qt::AlignCenter);
    fPreview->setFrameShape(QFrame::StyledPanel);
    AddSidePanel(*this, fPreview);
    WatchSelection(*this, [this] { ShowPreview(selectedFiles().value(0)); });
}

void TOpenPictureDialog::ShowPreview(const QString& fileName) {
    fPreview->clear();
    // The password is asked for when the file is opened, not for a glance at it.
    TPXGlobalSettings& settings = PXGlobalSettings();
    const auto restore = qScopeGuard(
        [&, asks = settings.AutoPromptForPassword()] { settings.SetAutoPromptForPassword(asks); });
    settings.SetAutoPromptForPassword(false);
    try {
        TPXBitmap picture, small;
        if (!IsQuickToRead(fileName) || !picture.Read(fileName) || picture.IsEmpty())
            return;
        picture.AssignTo(small, PreviewSide, PreviewSide, rfFastLinear);
        const QColor paper = palette().color(QPalette::Window);
        TPXBitmap shown(small.Width(), small.Height(), RGB(paper.red(), paper.green(), paper.blue()));
        small.DrawToCanvasWithAlpha(shown.Canvas(), 0, 0);
        TBitmap result;
        shown.AssignTo(result);
        fPreview->setPixmap(QPixmap::fromImage(result.AsImage()));
    } catch (const std::exception&) {
        // A file without a preview can still be opened, and the answer comes then.
    }
}

}
