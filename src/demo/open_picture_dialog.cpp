#include "demo/open_picture_dialog.h"

#include <QFileInfo>
#include <QGridLayout>
#include <QLabel>

#include "bitmap/pxxBitmaps.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

namespace {

constexpr int PreviewSide = 200;
// Larger files would hold up the choice.
constexpr qint64 LargestPreviewedFile = 32 << 20;

}

TOpenPictureDialog::TOpenPictureDialog(QWidget* parent) : QFileDialog(parent), fPreview(new QLabel(this)) {
    setWindowTitle(QStringLiteral("Open"));
    // Only Qt's own dialog has room for the preview.
    setOption(DontUseNativeDialog);
    setFileMode(ExistingFile);
    fPreview->setFixedSize(PreviewSide + 10, PreviewSide + 10);
    fPreview->setAlignment(Qt::AlignCenter);
    fPreview->setFrameShape(QFrame::StyledPanel);
    if (auto* grid = qobject_cast<QGridLayout*>(layout()))
        grid->addWidget(fPreview, 1, grid->columnCount(), Qt::AlignTop);
    connect(this, &QFileDialog::currentChanged, this, [this](const QString& name) { ShowPreview(name); });
}

void TOpenPictureDialog::ShowPreview(const QString& fileName) {
    fPreview->clear();
    const QFileInfo info(fileName);
    if (!info.isFile() || info.size() > LargestPreviewedFile)
        return;
    try {
        TPXBitmap picture;
        if (!picture.Read(fileName) || picture.IsEmpty())
            return;
        TBitmap small;
        picture.AssignTo(small, PreviewSide, PreviewSide, rfFastLinear);
        fPreview->setPixmap(QPixmap::fromImage(small.AsImage()));
    } catch (const std::exception&) {
        // A file without a preview can still be opened, and the answer comes then.
    }
}

}
