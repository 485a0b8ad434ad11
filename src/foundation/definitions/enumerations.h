// The enumerations and sets that all parts of the library share. Ordinals, and the widths given here, are
// stored in files and streams: values are only ever added at the end.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include <QString>

#include "platform/set.h"

namespace pixolan {

// Packed by hand: one value per line would make this file 700 lines long.
// clang-format off

// Pixels

enum TPXPixelFormat : uint8_t {
    // The ordinals run from 0 to 10 and do not follow the size of a pixel: px32RGB is 10 and
    // px48RGB is 8. Comparing formats with < therefore says nothing about their depth.
    pxNull, px1g, px8p, px8g, px16g, px24RGB, px32f, pxCMYK, px48RGB, pxCIELab, px32RGB
};
using TPXPixelFormats = TSet<TPXPixelFormat, uint16_t>;

enum TPXChannel : uint8_t { pxcRed, pxcGreen, pxcBlue };
using TPXChannels = TSet<TPXChannel, uint8_t>;

enum TPXCMSColorSpace : uint8_t {
    // These ordinals differ from those of TPXPixelFormat, so a cast between the two is wrong:
    // pxcmsCIELab is 4, but pxCIELab is 9.
    pxcmsRGB, pxcmsBGR, pxcmsCMYK, pxcmsCMYK6, pxcmsCIELab, pxcmsGray8, pxcmsGray16, pxcmsRGB48,
    pxcmsRGB48_SE, pxcmsYCBCR
};

// One higher than in TPXChannel, because pxccRGB takes 0: pxcRed is 0 and pxccRed is 1.
enum TPXCurveChannel : uint8_t { pxccRGB, pxccRed, pxccGreen, pxccBlue };

enum TResampleFilter : uint8_t {
    // The rfWIC filters have the ordinals 14 to 18. A filter of another kind added later comes
    // behind them, so a test for "rfWICNearestNeighbor or higher" would then include it.
    rfNone, rfTriangle, rfHermite, rfBell, rfBSpline, rfLanczos3, rfMitchell, rfNearest, rfLinear,
    rfFastLinear, rfBilinear, rfBicubic, rfProjectBW, rfProjectWB, rfWICNearestNeighbor, rfWICLinear,
    rfWICCubic, rfWICFant, rfWICCubicHQ
};

enum TPXAntialiasMode : uint8_t { pxrNone, pxrFast, pxrBilinear, pxrBicubic };

// fdNone is the last value, not the first: a zeroed field means fdHorizontal.
enum TFlipDir : uint8_t { fdHorizontal, fdVertical, fdNone };

enum TPXCropAlgorithm : uint8_t { pxcaSkewedDocument, pxcaAngledPhoto };

// How a source pixel is combined with the destination pixel (see blending.h).
enum TPXRenderOperation : uint8_t {
    // The enumerations here are unscoped, so their names share one namespace. The prefix pxl is
    // also used by TPXLayout and by TPXListChange in lists.h; a second pxlTop or pxlItems would
    // not compile where both are visible.
    pxlNormal, pxlAdd, pxlSub, pxlDiv, pxlMul, pxlOR, pxlAND, pxlXOR, pxlMAX, pxlMIN, pxlAverage, pxlScreen,
    pxlNegation, pxlExclusion, pxlOverlay, pxlHardLight, pxlSoftLight, pxlXFader, pxlColorEdge, pxlColorBurn,
    pxlInverseColorDodge, pxlInverseColorBurn, pxlSoftDodge, pxlSoftBurn, pxlReflect, pxlGlow, pxlFreeze,
    pxlEat, pxlSubtractive, pxlInterpolation, pxlStamp, pxlRed, pxlGreen, pxlBlue, pxlHue, pxlSaturation,
    pxlColor, pxlLuminosity, pxlStereoBW, pxlStereoColor, pxlStereoColorDubois, pxlStereoEven, pxlStereoOdd,
    // Related values need not be neighbours: pxlLuminosity is 37 and pxlLuminosity2 is 43, and the
    // range from pxlStereoBW (38) to pxlStereoOdd (42) misses pxlStereoRedGreen (44).
    pxlLuminosity2, pxlStereoRedGreen
};

// Histograms and previews

enum THistogramScale : uint8_t { pxhsLinear, pxhsLinearClipped, pxhsLogarithmic };

// Red, green and blue have the same ordinals as in TPXChannel, 0 to 2.
enum THistogramKindItem : uint8_t { hkRed, hkGreen, hkBlue, hkGray, hkHue };
using THistogramKind = TSet<THistogramKindItem, uint8_t>;

enum TPreviewEffect : uint8_t {
    // peAll is a plain value with ordinal 0, not a combination of the others. With 25 values, a
    // bit for each would not fit into 16 bits, and 32 bits leave room for seven more.
    peAll, peContrast, peHSV, peHSL, peRGB, peUserFilt, peEqualize, peBumpMap, peLens, peMorph, peRotate,
    peFFT, peGamma, peSharpen, peResize, peSoftShadow, peAutoEnhance, peCrop, peColorCurve, peLevels,
    peSmoothing, pePixelize, peTransparency, peOtherColor, peOtherEffects
};
using TPreviewEffects = TSet<TPreviewEffect, uint32_t>;

// Backgrounds, pens, gradients, shadows

enum TPXBackgroundStyle : uint8_t {
    // There is no value for "no background": 0 is pxbsSolid.
    pxbsSolid, pxbsHorizontal, pxbsVertical, pxbsFDiagonal, pxbsBDiagonal, pxbsCross, pxbsDiagCross,
    pxbsChessboard, pxbsDiagonals, pxbsCropped, pxbsCropShadow, pxbsGradient, pxbsSoftShadow, pxbsPhotoLike,
    pxbsBlurredImage, pxbsPaper, pxbsMetal
};

enum TPXGradientDir : uint8_t { gdHorizontal, gdVertical };

enum TPXGDIPlusGradient : uint8_t {
    // gpgNone takes 0, so the ordinals are one higher than in TPXGradientDir: gdVertical is 1,
    // which is gpgHorizontal here.
    gpgNone, gpgHorizontal, gpgVertical, gpgHorzCenter, gpgVertCenter, gpgDiagonal, gpgDiagonal2,
    gpgDiagCenter, gpgDiagCenter2, gpgLeft, gpgRight, gpgTop, gpgBottom, gpgTopLeft, gpgTopRight,
    gpgBottomLeft, gpgBottomRight
};

enum TPXGPPenStyle : uint8_t {
    pxgpSolid, pxgpDash, pxgpDot, pxgpDashDot, pxgpDashDotDot, pxgpNarrowDash, pxgpWideDash
};

enum TPXShadowPosition : uint8_t {
    // A zeroed field means pxspTopLeft, since there is no value for "no shadow".
    pxspTopLeft, pxspTopRight, pxspBottomLeft, pxspBottomRight, pxspAll, pxspInner
};

// Lines, angles, paths, texts and shapes

enum TPXLineEndShape : uint8_t {
    pxesNone, pxesArrow, pxesCircle, pxesDiamond, pxesArrow2, pxesReverseArrow, pxesBar, pxesDot,
    pxesArrowBar, pxesDecorative
};

enum TPXLineLabelPos : uint8_t {
    pxlpHide, pxlpAtStart, pxlpAtEnd, pxlpAbove, pxlpBelow, pxlpAutoAbove, pxlpAutoBelow
};

enum TPXAngleMode : uint8_t { pxaNormal, pxaInverted, pxaSmallOnly, pxaLargeOnly };

enum TPXTextOverflow : uint8_t { pxoTruncate, pxoShrink, pxoHide };

enum TPXPathAction : uint8_t { pxpaMoveTo, pxpaLineTo, pxpaBezierCurveTo, pxpaQuadraticCurveTo, pxpaArcTo };

// The centre comes after the right side: pxjRight is 1 and pxjCenter is 2. The shortcuts
// pxksCenterAlign (1) and pxksRightAlign (2) have the opposite order, so an alignment can't be
// computed from a shortcut.
enum TPXAlignment : uint8_t { pxjLeft, pxjRight, pxjCenter, pxjJustify };

// As in TPXAlignment, the centre is 2 and stands last, not between the two sides.
enum TPXLayout : uint8_t { pxlTop, pxlBottom, pxlCenter };

enum TPXMagnifyStyle : uint8_t { pxmRectangle, pxmEllipse };

enum TPXMagnifySource : uint8_t { pxmBackgroundLayer, pxmCanvas };

enum TPXShape : uint8_t {
    // The 124 shapes have the ordinals 0 to 123, and the assertion at the end of the file checks
    // the last one. One byte leaves room for 132 more. The prefix pxs is shared with
    // TPXMSortOption, so a shape can't reuse a name from there.
    pxsEllipse, pxsHalfEllipse, pxsQuarterEllipse, pxsEllipseSegment, pxsRectangle, pxsRoundRect, pxsTriangle,
    pxsCorner, pxsDiamond, pxsPentagon, pxsHexagon, pxsHeptagon, pxsOctagon, pxsCustomShape, pxsStar5,
    pxsStar6, pxsCustomStar, pxsArrowLeft, pxsArrowRight, pxsArrowUp, pxsArrowDown, pxsArrowLeftRight,
    pxsArrowUpDown, pxsArrowNW, pxsArrowNE, pxsArrowSW, pxsArrowSE, pxsFatArrowLeft, pxsFatArrowRight,
    pxsFatArrowUp, pxsFatArrowDown, pxsShootingArrowNW, pxsShootingArrowNE, pxsShootingArrowSW,
    pxsShootingArrowSE, pxsLightningLeft, pxsLightningRight, pxsExplosion, pxsCustomExplosion, pxsCross,
    pxsHeart, pxsDoubleHeart, pxsCloud, pxsMoon, pxsSpeechBubbleLeftInShort, pxsSpeechBubbleLeftOutShort,
    pxsSpeechBubbleRightInShort, pxsSpeechBubbleRightOutShort, pxsSpeechBubbleLeftInLong,
    pxsSpeechBubbleLeftOutLong, pxsSpeechBubbleRightInLong, pxsSpeechBubbleRightOutLong, pxsThoughtBubbleLeft,
    pxsThoughtBubbleRight, pxsShield, pxsBadge, pxsNamePlate, pxsFrame, pxsNarrowFrame, pxsFatFrame,
    pxsCircularFrame, pxsPinLeft, pxsPinRight, pxsMarker, pxsRainDrop, pxsBanner, pxsFemale, pxsMale,
    pxsMusic, pxsPower, pxsSmile, pxsRainbow, pxsCandy, pxsSun, pxsBrooch, pxsCog, pxsCog2, pxsCustomCog,
    pxsAsterisk, pxsCustomAsterisk, pxsClover, pxsFlower, pxsFlower2, pxsCustomFlower, pxsRadiance,
    pxsCustomRadiance, pxsCustomRadiance2, pxsSplat, pxsCrown, pxsEnvelope, pxsHandPointLeft,
    pxsHandPointRight, pxsTagLeft, pxsTagRight, pxsTagUp, pxsTagDown, pxsTag2Left, pxsTag2Right, pxsTag2Up,
    pxsTag2Down, pxsChevronLeft, pxsChevronRight, pxsChevronUp, pxsChevronDown, pxsSimpleArrowLeft,
    pxsSimpleArrowRight, pxsSimpleArrowUp, pxsSimpleArrowDown, pxsSimpleArrowNW, pxsSimpleArrowNE,
    pxsSimpleArrowSW, pxsSimpleArrowSE, pxsFlag, pxsDinosaur, pxsPineTree, pxsPalmTree, pxsBalloon,
    pxsGladiator, pxsLink, pxsEarth, pxsMagnifyingGlass, pxsZoomIn, pxsZoomOut, pxsPan
};

// Measuring

enum TPXUnits : uint8_t {
    // TPXMeasureUnits has one text for each unit and takes its size from pxuMiles. A unit added
    // behind pxuMiles must also replace it in that size, or its index would lie outside the array.
    pxuPixels, pxuInches, pxuKM, pxuMeters, pxuCentimeters, pxuMillimeters, pxuMicrons, pxuNanometers,
    pxuFeet, pxuYards, pxuMiles
};
using TPXMeasureUnits = std::array<QString, pxuMiles + 1>;

// Not interchangeable with TPXUnits: pxduInches is 0 and pxuInches is 1, pxduCm is 1 and
// pxuCentimeters is 4.
enum TPXDialogsMeasureUnit : uint8_t { pxduInches, pxduCm, pxduSelectableDefInches, pxduSelectableDefCm };

// Files and folders

enum TPXShowFormats : uint8_t {
    pxsfImagesAndVideos, pxsfImagesOnly, pxsfVideosOnly, pxsfAllOnly, pxsfLayerFormatsOnly,
    pxsfLayerFormatsPriority, pxsfMultiImagesAndVideos, pxsfMultiImagesOnly
};

enum TPXFolderFileTypes : uint8_t { pxfAllImages, pxfAllImagesAndVideos, pxfAllFiles, pxfCustom };

enum TPXDefaultFolder : uint8_t {
    // A zeroed field means pxdfNone, so it names no folder.
    pxdfNone, pxdfDesktop, pxdfDrives, pxdfRootDir, pxdfMyDocuments, pxdfMyPictures, pxdfMyVideos,
    pxdfDevices, pxdfAppExe, pxdfSpecified
};

enum TPXFileDragDropAction : uint8_t { pxdaCopy, pxdaMove };
using TPXFileDragDropActions = TSet<TPXFileDragDropAction, uint8_t>;

enum TPXMSortOption : uint8_t { pxsDescending, pxsCaseSensitive, pxsNaturalSorting };
using TPXMSortOptions = TSet<TPXMSortOption, uint8_t>;

// Controls

enum TPXEnabled : uint8_t { enFalse, enTrue, enAuto };

enum TPXUpdateReason : uint8_t {
    pxurDefault, pxurScrolled, pxurZoomed, pxurSelectionChanged, pxurComponentStuffChanged, pxurImageEdited,
    pxurIO
};

enum TPXMediaFountationNotifyType : uint8_t { pxmfnFRAME, pxmfnSTARTINGCAPTURE, pxmfnENDOFSTREAM };

enum TPXKeyboardShortcut : uint8_t {
    // The values index TPXKeyboardShortcuts, which has 39 entries. A command added behind
    // pxksOpenFile needs a new array size and a new number in the assertion below.
    pxksLeftAlign, pxksCenterAlign, pxksRightAlign, pxksJustified, pxksCopy, pxksCut, pxksPaste,
    pxksFontSelect, pxksBold, pxksItalic, pxksUnderline, pxksBackColorSelect, pxksIncreaseFontSize,
    pxksDecreaseFontSize, pxksClearFormatting, pxksSelectAll, pxksProperties, pxksDelete, pxksUndo, pxksRedo,
    pxksZoomIn, pxksZoomOut, pxksResetZoom, pxksSendBackward, pxksBringForward, pxksEditText,
    pxksIncreaseBorder, pxksDecreaseBorder, pxksIncreaseCurve, pxksDecreaseCurve, pxksInvertAngle, pxksFind,
    pxksFindNext, pxksReplace, pxksRename, pxksRefresh, pxksOpenParent, pxksSystemMenu, pxksOpenFile
};

// A key with its modifiers: the virtual-key code in the low byte, plus the flags below.
using TShortCut = uint16_t;
// The three flags are single bits above the low byte, so they can be combined with the key by
// "or". Ctrl+Shift+Z is 0x4000 + 0x2000 + 0x5A = 0x605A, and the low byte gives back the key 0x5A.
inline constexpr TShortCut scShift = 0x2000;
inline constexpr TShortCut scCtrl = 0x4000;
// The highest of the 16 bits, so a shortcut with Alt would turn negative in a signed 16-bit type.
inline constexpr TShortCut scAlt = 0x8000;
using TPXKeyboardShortcuts = std::array<TShortCut, pxksOpenFile + 1>;

// Languages and words

enum TMsgLanguage : uint8_t {
    // The named languages are 1 to 25, between msSystem (0) and msUser (26). A language added at
    // the end gets 27, so loops over the languages must not take msUser as their upper bound.
    msSystem, msEnglish, msItalian, msGerman, msSpanish, msFrench, msPortuguese, msGreek, msRussian, msDutch,
    msSwedish, msPolish, msJapanese, msCzech, msFinnish, msFarsi, msChinese, msChineseTraditional, msDanish,
    msTurkish, msKorean, msHungarian, msArabic, msSerbian, msNorwegian, msSlovenian, msUser
};
using TMsgLanguages = std::vector<TMsgLanguage>;

// The values are in foundation/pxwords.h, so that a new word doesn't recompile the whole library.
enum TMsgLanguageWords : uint16_t;

// clang-format on

static_assert(pxlStereoRedGreen == 44 && pxsPan == 123 && pxksOpenFile == 38 && peOtherEffects == 24);

}
