// The two forms that print one picture.
#pragma once

#include "dialogs/printing/page_form.h"

namespace pixolan {

class TPixolanIO;
class TPXBitmap;

class TPXPictureForm : public TPXPageForm {
protected:
    // Both must outlive the form.
    TPXPictureForm(TPixolanIO& io, const TPXBitmap& printBitmap, QWidget* over);

    void LoadParameters() override;
    TPreviewPage DrawPreview(TBitmap& page, TSize maximum) override;
    bool Print() override;

private:
    TPixolanIO& IO;
    const TPXBitmap& fPrintBitmap;
};

// Settings along the top, and a preview that fills the window.
class TfpxPrnForm1 : public TPXPictureForm {
public:
    TfpxPrnForm1(TPixolanIO& io, const TPXBitmap& printBitmap, QWidget* over = nullptr);

protected:
    TStoredSize StoredSize() override;
};

// As small as a dialog, with a choice between inches and centimetres if the settings allow it.
class TfpxPrnForm2 : public TPXPictureForm {
public:
    TfpxPrnForm2(TPixolanIO& io, const TPXBitmap& printBitmap, QWidget* over = nullptr);

    QComboBox* cmbMeasurement;

private:
    QWidget* NewSizeGroup();
    void ChangeUnit(TPXDialogsMeasureUnit unit);
};

}
