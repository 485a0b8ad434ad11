// The dialog in which the user chooses the save options of a picture and sees their result.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "dialogs/forms/dialog_form.h"
#include "dialogs/options/format_page.h"
#include "io/component/io_types.h"
#include "platform/controls/timer.h"

class QProgressBar;

namespace pixolan {

class TPixolanView;

// The pages edit a copy of the parameters. OK and Apply write it back, with the file type of the current
// page. Changing the page discards changes that were not applied.
class TfIOPreviews : public TPXDialogForm, private IFormatPageOwner {
public:
    // Copies the picture, but not the parameters.
    TfIOPreviews(const TPXBitmap& picture, TIOParams& params, QWidget* over = nullptr);

    // Returns false if there is no page to show: with ppAUTO alone, for a file type without a page.
    bool SetPreviewParams(TPreviewParams pages);
    // Whether to hide options that few people need.
    void SetSimplified(bool simplified);
    // Saves the picture to memory, reads it back, and shows it with its size.
    void ShowResultPreview();
    void UpdateParams(TIOParams& destParams);

    TIOParams& Params;
    TIOParams CurrentParams;
    // The pixel format that the chosen colours require; pxNull if there is none for them.
    TPXPixelFormat PixelFormat;
    bool DefaultLockPreview = false;
    TPXDitherMethod DefaultDitherMethod = pxThreshold;

    TPixolanView* qznSource;
    TPixolanView* qznPreview;
    QProgressBar* pbrPreview;
    QTabWidget* PageControl1;
    QLabel* lblOriginalSize;
    QLabel* lblCompressedSize;
    QPushButton* btnPreview;
    QPushButton* btnApply;
    QCheckBox* chkLockPreview; // updates the result after each change

protected:
    void showEvent(QShowEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    TIOParams& EditedParams() override { return CurrentParams; }
    TPXPixelFormat SourceFormat() override;
    void Edited(bool changesResult) override;
    void Imply(TPXPixelFormat format) override { PixelFormat = format; }
    std::span<const TRGB> ResultPalette() override;

    void LayOut();
    TFormatPage& Page() const;
    void PageChanged();
    void FillPage();
    bool MakeResult();
    void MirrorSource();

    TTimer tmrApplyAct;
    TPXPixelFormat fAppliedFormat;
    bool fInitialized = false;
    bool fResultIsCurrent = false;
};

}
