// The dialog that asks for a picture and shows it before it is opened.
#pragma once

#include <QFileDialog>

#include "multiview/loading/thumbnail_loader.h"
#include "platform/controls/messages.h"

class QLabel;

namespace pixolan {

class TOpenPictureDialog : public QFileDialog {
public:
    explicit TOpenPictureDialog(QWidget* parent = nullptr);

private:
    void LoadPreview(const QString& fileName);
    void ShowPreview();

    QLabel* fPreview;
    uint64_t fSelected = 0; // the number of the selection that the preview is for
    TMessageReceiver fReceiver;
    TThumbnailLoader fLoader;
};

}
