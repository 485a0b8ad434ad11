// The dialog in which the user picks a scanner, camera or card.
#pragma once

#include <QDialog>

#include "processing/convert/button_images.h"

class QLabel;
class QListWidget;
class QPushButton;
class QStyleOptionViewItem;

namespace pixolan {

// Sources go in and out as identifiers (see AcquireSourceToStr).
class TPXAcquireForm : public QDialog {
public:
    static constexpr int NoGlyphs = -900;

    TPXAcquireForm();

    void SetSources(const QStringList& sources);
    // Empty while none is selected; one that isn't listed selects none.
    QString SelectedSource() const;
    void SetSelectedSource(const QString& source);
    // The tint of the icons, or NoGlyphs. Counts when the dialog is first shown.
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

// One item of a list or combo box: the icon for the kind of device, when there are icons, and the name.
void DrawAcquireSourceItem(QPainter& painter, const QStyleOptionViewItem& item, const QString& source,
                           const TPXImageList& icons);

}
