// The dialog in which the user chooses how a picture is to be saved, and sees what comes of it.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "dialogs/forms/dialog_form.h"
#include "dialogs/options/format_page.h"
#include "io/component/io_types.h"
#include "platform/controls/timer.h"

class QProgressBar;

namespace pixolan {

class TPixolanView;

// The pages edit a copy of the parameters. OK and Apply write it back, with the file type of the page in
// front; turning the page drops what wasn't applied.
class TfIOPreviews : public TPXDialogForm, private IFormatPageOwner {
public:
    // The picture is copied, the parameters are borrowed.
    TfIOPreviews(const TPXBitmap& picture, TIOParams& params, QWidget* over = nullptr);

    // False when it comes to no page: ppAUTO alone, for a file type that has none.
    bool SetPreviewParams(TPreviewParams pages);
    // Without the options that few people need.
    void SetSimplified(bool simplified);
    // Saves the picture to memory and shows what that reads as, with its size.
    void ShowResultPreview();
    void UpdateParams(TIOParams& destParams);

    TIOParams& Params;
    TIOParams CurrentParams;
    // What the chosen colours ask of the picture; pxNull where no format has just these.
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
    QCheckBox* chkLockPreview; // the result follows each change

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
