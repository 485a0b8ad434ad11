// The dialog that asks for a picture and shows it before it is opened.
#pragma once

#include <QFileDialog>

class QLabel;

namespace pixolan {

class TOpenPictureDialog : public QFileDialog {
public:
    explicit TOpenPictureDialog(QWidget* parent = nullptr);

private:
    void ShowPreview(const QString& fileName);

    QLabel* fPreview;
};

}
