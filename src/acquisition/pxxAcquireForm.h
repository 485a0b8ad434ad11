// The dialog in which the user picks a scanner, camera or card.
#pragma once

#include <QDialog>

#include "processing/convert/button_images.h"

class QLabel;
class QListWidget;
class QPushButton;
class QStyleOptionViewItem;

namespace pixolan {

// Sources are passed as identifiers (see AcquireSourceToStr).
class TPXAcquireForm : public QDialog {
public:
    static constexpr int NoGlyphs = -900;

    TPXAcquireForm();

    void SetSources(const QStringList& sources);
    // Empty if no source is selected. Setting a source that isn't listed clears the selection.
    QString SelectedSource() const;
    void SetSelectedSource(const QString& source);
    // The tint of the icons, or NoGlyphs. It takes effect when the dialog is first shown.
    int DeviceGlyphHue = -999;
    void UpdateLanguage();

    void accept() override;

    QLabel* const lblCaption;
    QListWidget* const lbxSources;
    QPushButton* btnOK = nullptr;
    QPushButton* btnCancel = nullptr;

protected:
    void showEvent(QShowEvent* event) override;

private:
    TPXImageList imlDevices; // scanner, camera, drive, device
    bool fHaveActivated = false;
};

// Draws an item of a list or combo box: the name of the source, with an icon for the kind of device if there
// are icons.
void DrawAcquireSourceItem(QPainter& painter, const QStyleOptionViewItem& item, const QString& source,
                           const TPXImageList& icons);

}
