// The two forms that print one picture.
#pragma once

#include "dialogs/printing/page_form.h"
#include "io/printing/printing_types.h"

namespace pixolan {

class TPixolanIO;

class TPXPictureForm : public TPXPageForm {
protected:
    // The component and the bitmap must outlive the form.
    TPXPictureForm(TPixolanIO& io, const TPXPrintPicture& picture, QWidget* over);

    void LoadParameters() override;
    TPreviewPage DrawPreview(TBitmap& page, TSize maximum) override;
    bool Print() override;

private:
    TPixolanIO& IO;
    const TPXPrintPicture fPicture;
};

// Settings along the top, and a preview that fills the window.
class TfpxPrnForm1 : public TPXPictureForm {
public:
    TfpxPrnForm1(TPixolanIO& io, const TPXPrintPicture& picture, QWidget* over = nullptr);

protected:
    TStoredSize StoredSize() override;
};

// As small as a dialog, with a choice between inches and centimetres if the settings allow it.
class TfpxPrnForm2 : public TPXPictureForm {
public:
    TfpxPrnForm2(TPixolanIO& io, const TPXPrintPicture& picture, QWidget* over = nullptr);

    QComboBox* cmbMeasurement;

private:
    QWidget* NewSizeGroup();
    void ChangeUnit(TPXDialogsMeasureUnit unit);
};

}
