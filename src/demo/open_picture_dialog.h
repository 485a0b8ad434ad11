// The dialog that asks for a picture and shows it before it is opened.
#pragma once

#include "multiview/loading/thumbnail_loader.h"
#include "platform/controls/messages.h"
#include "platform/desktop/file_window.h"

class QLabel;

namespace pixolan {

class TOpenPictureDialog : public TFileWindow {
public:
    explicit TOpenPictureDialog(QWidget* parent = nullptr);
    ~TOpenPictureDialog() override { LeaveShare(*this); }

private:
    void LoadPreview(const QString& fileName);
    void ShowPreview();

    QLabel* fPreview;
    uint64_t fSelected = 0; // the number of the selection that the preview is for
    TMessageReceiver fReceiver;
    TThumbnailLoader fLoader;
};

}
