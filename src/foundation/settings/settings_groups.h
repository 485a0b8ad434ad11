// Groups of settings that are passed on together.
#pragma once

#include <QString>

#include "foundation/settings/settings_types.h"
#include "platform/graphics/colors.h"

namespace pixolan {

// The box in which a view shows hints about its tools.
struct TPXHintStyle {
    TColor BorderColor = cl3DDkShadow;
    TColor FillColor = clWhite;
    int Transparency = 128; // 255: opaque
};

// The initial values of new image parameters.
struct TIOParamDefaults {
    bool EnableAdjustOrientation = false; // readers turn photographs upright; else they stay as stored
    bool RAW_AutoAdjustColors = false;
    bool RAW_HalfSize = false;
    bool RAW_GetEmbeddedJpeg = false;
    int RAW_EmbeddedJpegMinWidth = 800;
    int RAW_EmbeddedJpegMinHeight = 800;
    TPXRAWEmbeddedJpegLoading RAW_EmbeddedJpegLoading = pxrlDefault;
    TPXRAWInterpolation RAW_Interpolation = pxRAWInterpolationPPG;
    bool RAW_QuickInterpolate = true;
    bool RAW_UseAutoWB = false;
    bool RAW_UseCameraWB = false;
    TIOJPEGDctMethod JPEG_DCTMethod = ioJPEG_ISLOW;
    int JPEG_Quality = 80;
    TIOJPEGScale JPEG_Scale = ioJPEG_FULLSIZE;
    bool PSD_LoadLayers = false;
    TPXDicomRange DICOM_Range = pxdrAdjust;
};

struct TPXPdfViewerDefaults {
    TColor SelectionColor = 0xFF901E;
    int SelectionMerging = 3;
    TColor HighlightColor = 0x328EFE;
    TColor FormFieldColor = 0xFF901E; // no effect: forms are only shown
    int FormFieldAlpha = 25;          // no effect
    TPXPdfViewerOptions Options{pxpoAutoButtons, pxpoAnnotations, pxpoOptimizeForLCD, pxpoPageLinks};
    int DPI = 72; // also for pages that are loaded as pictures; set to the screen's resolution at the start
};

// Limits of the SVG reader.
struct TPXSVGParams {
    bool AllowWebDownload = false;
    TColor ForceBackground = clNone;
    int MaxLayerSize = 10000; // pixels; larger drawings open at a half, a quarter...
    int MaxPointCount = 5000;
    int MaxTagCount = 2000;
};

// Where a dialog was shown last. -1 for left and top and 0 for the sizes mean that nothing is stored yet.
struct TPXSizeRect {
    int Left = -1;
    int Top = -1;
    int Width = 0;
    int Height = 0;

    friend bool operator==(const TPXSizeRect&, const TPXSizeRect&) = default;
};

// The look of a control's toolbar. Changing hue, width or buttons rebuilds the visible toolbars; position and
// alignment take effect when a toolbar is placed the next time.
class TPXCustomToolbarParams {
public:
    TPXCustomToolbarParams(TPXToolbarPosition position, TAlignment alignment)
        : Position(position), Alignment(alignment) {}

    TPXToolbarPosition Position;
    TAlignment Alignment;

    int ImageHue() const { return fImageHue; }
    void SetImageHue(int hue);
    bool WideToolbar() const { return fWideToolbar; }
    void SetWideToolbar(bool wide);

protected:
    static void UpdateToolbars();

private:
    int fImageHue = 0;
    bool fWideToolbar = false;
};

template <typename Set>
class TPXToolbarParams : public TPXCustomToolbarParams {
public:
    TPXToolbarParams(Set buttons, TPXToolbarPosition position, TAlignment alignment)
        : TPXCustomToolbarParams(position, alignment), fButtons(buttons) {}

    Set Buttons() const { return fButtons; }
    void SetButtons(Set buttons) {
        if (buttons == fButtons)
            return;
        fButtons = buttons;
        UpdateToolbars();
    }

private:
    Set fButtons;
};
using TPixolanViewToolbarParams = TPXToolbarParams<TPixolanViewButtons>;
using TPXRichEditToolbarParams = TPXToolbarParams<TPXRichEditButtons>;

}
