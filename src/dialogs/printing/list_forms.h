// The two forms for many images: one prints them, one saves them as contact sheets.
#pragma once

#include "dialogs/printing/image_selector.h"
#include "dialogs/printing/page_form.h"
#include "params/io_params.h"

namespace pixolan {

class TPXColorButton;

// Prints one image per page, or sheets of thumbnails.
class TfpxPrnForm3 : public TPXPageForm, public TPXImageSelector {
public:
    // The component must have a list, and outlive the form.
    explicit TfpxPrnForm3(TPixolanMIO& io, QWidget* over = nullptr);

    bool PrintAnnotations = false;

    QSpinBox* edtThumbnailColumns;
    QSpinBox* edtThumbnailRows;
    QComboBox* cmbThumbnailStyle;
    TPXNumberField* edtThumbnailSpacing;

protected:
    void LoadParameters() override;
    void SaveParameters() override;
    void UpdateSizeControls() override;
    TPreviewPage DrawPreview(TBitmap& page, TSize maximum) override;
    bool Print() override;

private:
    bool PrintsThumbnails() const;
    TPXContactSheet Sheet();
    bool PrintOneByOne();

    std::vector<QWidget*> fThumbnailControls;
};

class TfpxPrnForm4 : public TPXPrintForm, public TPXImageSelector {
public:
    explicit TfpxPrnForm4(TPixolanMIO& io, QWidget* over = nullptr);

    QLineEdit* edtBaseFilename;
    QPushButton* btnSelectFilename;
    QPushButton* btnSave;
    // In pixels
    QSpinBox* edtWidth;
    QSpinBox* edtHeight;
    QSpinBox* edtMargins;
    QSpinBox* edtSpacing;
    TPXColorButton* btnBGColor;
    QComboBox* cmbThumbnailStyle;
    QSpinBox* edtColumns;
    QSpinBox* edtRows;
    QLineEdit* edtHeading;
    QCheckBox* chkHeadingAppend;
    QSpinBox* edtHeadingSize;
    TPXColorButton* btnHeadingColor;

protected:
    void LoadParameters() override;
    void SaveParameters() override;
    TPreviewPage DrawPreview(TBitmap& page, TSize maximum) override;
    bool Execute() override;

private:
    QLayout* NewFileRow();
    QWidget* NewSizeGroup();
    QWidget* NewStyleGroup();
    QWidget* NewHeadingGroup();
    TPXColorButton* NewColorButton(TMsgLanguageWords hint);
    TPXContactSheet Sheet();
    TSize SheetSize() const { return {edtWidth->value(), edtHeight->value()}; }
    void SelectFileName();
    bool MayReplace(int sheetCount);

    TIOParams fCoding; // save options, as chosen together with the file name
};

}
