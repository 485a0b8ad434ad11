// Enumerations and sets of the settings, including those that belong to the codecs, toolbars and viewers
// above. Sets are stored as bit masks of the width given here.
#pragma once

#include <bitset>
#include <cstdint>

#include "platform/set.h"

namespace pixolan {

// Packed by hand: one value per line would make this file 400 lines long.
// clang-format off

// Engines and plug-ins

// What decodes and encodes a format: the built-in codec, a plug-in or system engine, or an older route.
enum TPXImagingEngine : uint8_t { pxenAuto, pxenNative, pxenDLL, pxenWIC, pxenLegacy, pxenNone };

// Each value is a bit in an 8-bit mask, so an eighth plug-in still fits and a ninth needs a wider
// type. This isn't the order of loading: the table in engines.cpp tries PXVision before PXLib.
enum TPXPlugIn : uint8_t {
    pxpiPXLib, pxpiPXVision, pxpiLanguages, pxpiPDFium, pxpiImageMagick, pxpiSevenZip, pxpiWebP
};
using TPXPlugIns = TSet<TPXPlugIn, uint8_t>;

// There are 71 modules, more than a 64-bit mask can hold, hence the bitset. Its size comes from
// the last name, so `pxmoLegacyFormats` must stay last, or modules after it would fall outside.
enum TPixolanModule : uint8_t {
    pxmoPXView, pxmoPXVect, pxmoPXIntegratePXVect, pxmoMultiView, pxmoFolderMView, pxmoMViewAnimation,
    pxmoShellComponents, pxmoLayers, pxmoLayerProps, pxmoInteractiveTools, pxmoPdfViewer, pxmoAcquisition,
    pxmoWPD, pxmoDB, pxmoIPDialog, pxmoOpenSaveDialogs, pxmoIODialog, pxmoPrinting, pxmoPrintDialogs, pxmoWIC,
    pxmoDirectShow, pxmoMMF, pxmoCMS, pxmoTransitionEffects, pxmoExtraTransitionEffects, pxmoNeuralNet,
    pxmoResourceExtractor, pxmoImagingAnnot, pxmoPixolanAnnot, pxmoTiffHandler, pxmoFFT, pxmoRFBProtocol,
    pxmoUseGdiPlus, pxmoSlippyMap, pxmoShellThumbnails, pxmoActions, pxmoEquirectangularRenderer, pxmoHashing,
    pxmoVFW, pxmoRichText, pxmoRichEditObjectSupport, pxmoRichEditFindAndReplace, pxmoToolbars, pxmoPopups,
    pxmoExtraControls, pxmoTGraphic, pxmoPXPenSupport, pxmoRawFormats, pxmoDicom, pxmoQZN, pxmoMetaFiles,
    pxmoICOWriting, pxmoSVG, pxmoPSD, pxmoZLib, pxmoAVI, pxmoMiscPlugins, pxmoNativeJPEG, pxmoPNG,
    pxmoNativePNG, pxmoJPEG2000, pxmoNativeJPEG2000, pxmoPDF, pxmoTwainTaskWindows, pxmoCheckPXLibVersion,
    pxmoPXUseFileDialogClass, pxmoMetaListView, pxmoWICExif, pxmoZip, pxmoWebP, pxmoLegacyFormats
};
using TPixolanModules = std::bitset<pxmoLegacyFormats + 1>;

// `pxosUnknown` is the highest value, so a test such as `>= pxosWin10` accepts an unknown system
// too. Exclude it explicitly where that matters.
enum TPXOpSys : uint8_t {
    pxosWin95, pxosWin98, pxosWinME, pxosWinNT4, pxosWin2000, pxosWinXP, pxosWin2003, pxosWinVista, pxosWin7,
    pxosWin8, pxosWin10, pxosWin11, pxosUnknown
};

// Formats

enum TPXEXIFInteroperabilityIndexUsage : uint8_t { pxiiNone, pxiiApplyOnly, pxiiApplyAndReset };

// A zeroed value means `pxmhDiscard`, so code that wants to keep maker notes has to set another
// one.
enum TPXEXIFMakerNotesHandling : uint8_t {
    pxmhDiscard, pxmhDecodeOrDiscardRaw, pxmhDecodeOrMaintainRaw, pxmhDecodeAndSaveRaw, pxmhMaintainRawOnly
};

enum TPXDICOMWindowingStrategy : uint8_t {
    pxwsUseProvidedPixelRanges, pxwsCalculateFromBitsStored, pxwsCalculateFromActualPixels
};

// New image parameters start with `pxdrAdjust`, which is also the zero value.
enum TPXDicomRange : uint8_t { pxdrAdjust, pxdrSetBlackWhite };

// The same three methods, in the same order, as in libjpeg: accurate integer, fast integer and
// floating point.
enum TIOJPEGDctMethod : uint8_t { ioJPEG_ISLOW, ioJPEG_IFAST, ioJPEG_FLOAT };

// The zero value is `ioJPEG_AUTOCALC`, while `TIOParamDefaults` starts with `ioJPEG_FULLSIZE`.
// Parameters that are merely zeroed therefore differ from the defaults.
enum TIOJPEGScale : uint8_t { ioJPEG_AUTOCALC, ioJPEG_FULLSIZE, ioJPEG_HALF, ioJPEG_QUARTER, ioJPEG_EIGHTH };

// Ways to work out the colours that a sensor pixel didn't record. New image parameters start with
// PPG, which has the value 2, not with the first name.
enum TPXRAWInterpolation : uint8_t {
    pxRAWInterpolationLinear, pxRAWInterpolationVNG, pxRAWInterpolationPPG, pxRAWInterpolationAHD,
    pxRAWInterpolationDCB
};

enum TPXRAWEmbeddedJpegLoading : uint8_t { pxrlDefault, pxrlScaled, pxrlWIC };

// Used as a set, so one copy can ask for both formats.
enum TPXClipboardCopyFormat : uint8_t { pxfPixolan, pxfPNG };
using TPXClipboardCopyFormats = TSet<TPXClipboardCopyFormat, uint8_t>;

// `TPXPdfViewerDefaults` turns all four on. An option added here stays off there until it is added
// to that list as well.
enum TPXPdfViewerOption : uint8_t { pxpoAutoButtons, pxpoAnnotations, pxpoOptimizeForLCD, pxpoPageLinks };
using TPXPdfViewerOptions = TSet<TPXPdfViewerOption, uint8_t>;

// Six of the mask's eight bits are taken.
enum TPXTwainCompatibilityOption : uint8_t {
    pxtcCropBufferedTransferImage, pxtcReleaseTwainResources, pxtcReuseTwainWindowHandle,
    pxtcModelessSelectSource, pxtcExplicitlySetCapabilities, pxtcExplicitAcquireFrame
};
using TPXTwainCompatibilityOptions = TSet<TPXTwainCompatibilityOption, uint8_t>;

// Viewers, layers and dialogs

enum TPXDPIScaling : uint8_t {
    pxdsDisabled, pxdsEnabled, pxdsDisabledInternalEx, pxdsDisabledInternalFontEx
};

enum TPXDialogCentering : uint8_t { pxcDefaultPosition, pxcOwnerFormCenter, pxcScreenCenter };

// Nine values need nine bits: `pxleCachingScaleLarge` is number 8 and wouldn't fit into an 8-bit
// mask. It keeps its place although it does nothing, so stored masks stay readable.
enum TPXLayerFastDrawingEffect : uint8_t {
    pxleNoAntiAlias, pxleNoImageFilters, pxleNoFeathering, pxleNoMasks, pxleNoRotationFilter,
    pxleNoSoftShadows, pxleNoTextSmoothing, pxleNoUpdateWhileSizing,
    pxleCachingScaleLarge // stored, but without effect: cached layers always have their full size
};
using TPXLayerFastDrawingEffects = TSet<TPXLayerFastDrawingEffect, uint16_t>;

enum TPXLayerCacheMethod : uint8_t {
    pxcmImageLayerRendering, pxcmImageLayerContent, pxcmOtherLayerRendering, pxcmOtherLayerContent
};
using TPXLayerCacheMethods = TSet<TPXLayerCacheMethod, uint8_t>;

// Groups of commands on toolbars and popup menus

enum TPixolanViewButton : uint8_t {
    // All 32 bits of the mask are in use, the last name being number 31. One more group needs a
    // 64-bit mask, and a name put in the middle would shift the meaning of masks that are already
    // stored. The assertion at the end of the file catches a change in the count.
    ivbImageOpen, ivbImageSave, ivbImageSeek, ivbImagePrint, ivbImageZoom, ivbImageClipboard,
    ivbMouseZoomAndScroll, ivbMouseSelect, ivbMouseMeasure, ivbMouseLayerEditing, ivbImageEditRotate,
    ivbImageEditFlip, ivbImageEditOther, ivbImageEditDialogPreview, ivbImageEditColors,
    ivbImageEditColorPreview, ivbImageEditTools, ivbImageEditUndo, ivbLayersOpenSave, ivbLayersEdit,
    ivbLayersEditCurrent, ivbLayersGroup, ivbLayersStyle, ivbLayersRotate, ivbLayersOther, ivbLayersSize,
    ivbLayersFont, ivbLayersFontStyle, ivbLayersFontAlignment, ivbLayersProps, ivbLayersPropsDlg,
    ivbLayersMoveAndAlign
};
using TPixolanViewButtons = TSet<TPixolanViewButton, uint32_t>;

// The numbers run to 18, so the 32-bit mask has 13 bits to spare. New groups belong at the end,
// with the assertion below adjusted.
enum TPixolanMViewButton : uint8_t {
    imbSelect, imbViewStyle, imbViewColumns, imbViewOther, imbSorting, imbFolderRefresh, imbFolderOpen,
    imbFolderEdit, imbFolderProperties, imbImagePrint, imbImageRotate, imbImageFlip,
    imbImageEditDialogPreview, imbImageImageColorPreview, imbImagePreview, imbFileExecute, imbFileClipboard,
    imbFileEdit, imbFileProperties
};
using TPixolanMViewButtons = TSet<TPixolanMViewButton, uint32_t>;

// Ten values, too many for 8 bits. The assertion below doesn't cover this set, so a change of
// order here goes unnoticed by the compiler.
enum TPixolanLayerMViewButton : uint8_t {
    ilbSelect, ilbViewStyle, ilbViewColumns, ilbViewOther, ilbLayersEdit, ilbLayersEditCurrent,
    ilbLayersGroup, ilbLayersRename, ilbLayersProps, ilbLayersUndo
};
using TPixolanLayerMViewButtons = TSet<TPixolanLayerMViewButton, uint16_t>;

// Sixteen values fill the 16-bit mask exactly; another one needs `uint32_t`.
enum TPXRichEditButton : uint8_t {
    irbRichEditNew, irbRichEditOpen, irbRichEditSave, irbRichEditPrint, irbRichEditFont, irbRichEditFontStyle,
    irbRichEditAlignment, irbRichEditBullets, irbRichEditSelect, irbRichEditClipboard, irbRichEditOther,
    irbRichEditUndo, irbFindAndReplace, irbObjects, irbRichEditView, irbRichEditSpellChecking
};
using TPXRichEditButtons = TSet<TPXRichEditButton, uint16_t>;

// Where a hover toolbar sits: outside or inside the edges of its control, or beside the selection.
enum TPXToolbarPosition : uint8_t {
    // The values come in pairs, the upper place even and the lower one odd: `pxpTop` is 2 and
    // `pxpBottom` is 3.
    pxpAbove, pxpBelow, pxpTop, pxpBottom, pxpAboveSelection, pxpBelowSelection
};

// Centre is 2, after right, so the numbers don't run from left to right across the control.
enum TAlignment : uint8_t { taLeftJustify, taRightJustify, taCenter };

// clang-format on

static_assert(ivbLayersMoveAndAlign == 31 && imbFileProperties == 18 && irbRichEditSpellChecking == 15);

}
