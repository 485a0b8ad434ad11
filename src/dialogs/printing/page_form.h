// The controls that place a picture on paper. Lengths are inches everywhere but in the fields.
#pragma once

#include "dialogs/forms/number_field.h"
#include "dialogs/printing/print_form.h"
#include "io/printing/printing_types.h"

namespace pixolan {

class TPXPageForm : public TPXPrintForm {
public:
    QString fTaskName; // the title of the job

    QPushButton* btnPrint;
    QPushButton* btnSetup;
    QComboBox* cmbPrintSize;
    QComboBox* cmbPosition;
    TPXNumberField* edtWidth;
    TPXNumberField* edtHeight;
    QSpinBox* edtPagesWide;
    QSpinBox* edtPagesHigh;
    TPXNumberField* edtMarginLeft;
    TPXNumberField* edtMarginRight;
    TPXNumberField* edtMarginTop;
    TPXNumberField* edtMarginBott;
    TPXNumberField* edtGamma;

protected:
    // The entry of the list of sizes behind those of TIOPrintPreviewSize.
    static constexpr int ThumbnailsEntry = psMultiplePages + 1;

    // The controls are made here; a descendant lays them out.
    TPXPageForm(TIOPrintPreviewParams& params, QWidget* over, int delay, bool withThumbnails);

    // Units of the fields in an inch.
    static double MeasureFactor();
    static QString UnitName();
    static void SetInches(TPXNumberField& field, double inches);
    static double Inches(const TPXNumberField& field) { return field.value() / MeasureFactor(); }
    // " - " and its name; nothing without a printer.
    static QString PrinterPart();

    void LoadParameters() override;
    void SaveParameters() override;
    void AddEdges(TPXBitmap& page) override;
    bool Execute() final;
    // The job itself, when it is settled where it goes. False when it was stopped.
    virtual bool Print() = 0;
    virtual void UpdateSizeControls();
    TPXPrintLayout Layout() const;

    TPXNumberField* NewLengthField(const TPXWording& hint);
    QWidget* NewMarginsGroup();
    // The panel along the top of a large form. `counts` and `otherGroup` are for sheets of thumbnails.
    QLayout* NewTopPanel(const std::vector<QWidget*>& counts = {}, QWidget* otherGroup = nullptr);

    std::vector<QWidget*> fSizeControls;   // what goes with the width and height fields, these included
    std::vector<QWidget*> fPosterControls; // stand in their place for a poster
    QWidget* grpOther = nullptr;
};

}
