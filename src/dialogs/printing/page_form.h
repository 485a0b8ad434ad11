// The controls that place a picture on paper. Lengths are in inches, except in the fields.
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
    // In the list of sizes, the entry after those of TIOPrintPreviewSize.
    static constexpr int ThumbnailsEntry = psMultiplePages + 1;

    // Creates the controls; a derived class lays them out.
    TPXPageForm(TIOPrintPreviewParams& params, QWidget* over, int delay, bool withThumbnails);

    // How many units of the fields make an inch.
    static double MeasureFactor();
    static QString UnitName();
    static void SetInches(TPXNumberField& field, double inches);
    static double Inches(const TPXNumberField& field) { return field.value() / MeasureFactor(); }
    // Returns " - " and the name of the printer, or nothing without one.
    static QString PrinterPart();

    void LoadParameters() override;
    void SaveParameters() override;
    void AddEdges(TPXBitmap& page) override;
    bool Execute() final;
    // Prints after the printer has been set up. Returns false if the job was stopped.
    virtual bool Print() = 0;
    virtual void UpdateSizeControls();
    TPXPrintLayout Layout() const;

    TPXNumberField* NewLengthField(const TPXWording& hint);
    QWidget* NewMarginsGroup();
    // Creates the panel along the top of a large form. `counts` and `otherGroup` are for sheets of
    // thumbnails.
    QLayout* NewTopPanel(const std::vector<QWidget*>& counts = {}, QWidget* otherGroup = nullptr);

    std::vector<QWidget*> fSizeControls;   // the fields for width and height, and what belongs to them
    std::vector<QWidget*> fPosterControls; // replace them for a poster
    QWidget* grpOther = nullptr;
};

}
