// The names of the standard's capabilities, for logs and listings.
#include "acquisition/scanners/twain_capabilities.h"

namespace pixolan {

// Returns a view of the table, not a copy. The array is static, so the span stays valid for the
// whole run of the program; with a plain local array it would dangle on return. The rows are not
// sorted by code: after 0x1050 the table goes back to 0x0100, and there are gaps, such as the one
// between 0x100B and 0x100D. A lookup must therefore scan the rows, and a code can't serve as an
// index. TwainIterateCaps asks the source about each row in turn, so a new row adds a query there,
// and the order of the rows is the order of the listing.
std::span<const TCapabilityName> CapabilityNames() {
    // clang-format off
    static constexpr TCapabilityName Names[] = {
        {0x0001, "Cap_XferCount"}, {0x1000, "Cap_Author"}, {0x1001, "Cap_Caption"},
        {0x1002, "Cap_FeederEnabled"}, {0x1003, "Cap_FeederLoaded"}, {0x1004, "Cap_TimeDate"},
        {0x1005, "Cap_SupportedCaps"}, {0x1006, "Cap_ExtendedCaps"}, {0x1007, "Cap_AutoFeed"},
        {0x1008, "Cap_ClearPage"}, {0x1009, "Cap_FeedPage"}, {0x100A, "Cap_RewindPage"},
        {0x100B, "Cap_Indicators"}, {0x100D, "Cap_PaperDetectAble"}, {0x100E, "Cap_UIControllable"},
        {0x100F, "Cap_DeviceOnline"}, {0x1010, "Cap_AutoScan"}, {0x1011, "Cap_ThumbnailsEnabled"},
        {0x1012, "Cap_Duplex"}, {0x1013, "Cap_DuplexEnabled"}, {0x1014, "Cap_EnableDSUIOnly"},
        {0x1015, "Cap_CustomDSData"}, {0x1016, "Cap_Endorser"}, {0x1017, "Cap_JobControl"},
        {0x1018, "Cap_Alarms"}, {0x1019, "Cap_AlarmVolume"}, {0x101A, "Cap_AutomaticCapture"},
        {0x101B, "Cap_TimeBeforeFirstCapture"}, {0x101C, "Cap_TimeBetweenCaptures"},
        {0x101E, "Cap_MaxBatchBuffers"}, {0x101F, "Cap_DeviceTimeDate"}, {0x1020, "Cap_PowerSupply"},
        {0x1021, "Cap_CameraPreviewUI"}, {0x1022, "Cap_DeviceEvent"}, {0x1024, "Cap_SerialNumber"},
        {0x1026, "Cap_Printer"}, {0x1027, "Cap_PrinterEnabled"}, {0x1028, "Cap_PrinterIndex"},
        {0x1029, "Cap_PrinterMode"}, {0x102A, "Cap_PrinterString"}, {0x102B, "Cap_PrinterSuffix"},
        {0x102C, "Cap_Language"}, {0x102D, "Cap_FeederAlignment"}, {0x102E, "Cap_FeederOrder"},
        {0x1030, "Cap_ReacquireAllowed"}, {0x1032, "Cap_BatteryMinutes"}, {0x1033, "Cap_BatteryPercentage"},
        {0x1034, "Cap_CameraSide"}, {0x1035, "Cap_Segmented"}, {0x1036, "Cap_CameraEnabled"},
        {0x1037, "Cap_CameraOrder"}, {0x1038, "Cap_MicrEnabled"}, {0x1039, "Cap_FeederPrep"},
        {0x103A, "Cap_FeederPocket"}, {0x103B, "Cap_AutomaticSenseMedium"},
        {0x103C, "Cap_CustomInterfaceGUID"}, {0x103D, "Cap_SupportedCapsSegmentUnique"},
        {0x103E, "Cap_SupportedDATs"}, {0x103F, "Cap_DoubleFeedDetection"},
        {0x1040, "Cap_DoubleFeedDetectionLength"}, {0x1041, "Cap_DoubleFeedDetectionSensitivity"},
        {0x1042, "Cap_DoubleFeedDetectionResponse"}, {0x1043, "Cap_PaperHandling"},
        {0x1044, "Cap_IndicatorsMode"}, {0x1045, "Cap_PrinterVerticalOffset"},
        {0x1046, "Cap_PowerSaveTime"}, {0x1047, "Cap_PrinterCharRotation"},
        {0x1048, "Cap_PrinterFontStyle"}, {0x1049, "Cap_PrinterIndexLeadChar"},
        {0x104A, "Cap_PrinterIndexMaxValue"}, {0x104B, "Cap_PrinterIndexNumDigits"},
        {0x104C, "Cap_PrinterIndexStep"}, {0x104D, "Cap_PrinterIndexTrigger"},
        {0x104E, "Cap_PrinterStringPreview"}, {0x104F, "Cap_SheetCount"},
        {0x1050, "Cap_ImageAddressEnabled"}, {0x0100, "Icap_Compression"}, {0x0101, "Icap_PixelType"},
        {0x0102, "Icap_Units"}, {0x0103, "Icap_XferMech"}, {0x1100, "Icap_AutoBright"},
        {0x1101, "Icap_Brightness"}, {0x1103, "Icap_Contrast"}, {0x1104, "Icap_CustHalfTone"},
        {0x1105, "Icap_ExposureTime"}, {0x1106, "Icap_Filter"}, {0x1107, "Icap_FlashUsed"},
        {0x1108, "Icap_Gamma"}, {0x1109, "Icap_HalfTones"}, {0x110A, "Icap_Highlight"},
        {0x110C, "Icap_ImageFileFormat"}, {0x110D, "Icap_LampState"}, {0x110E, "Icap_LightSource"},
        {0x1110, "Icap_Orientation"}, {0x1111, "Icap_PhysicalWidth"}, {0x1112, "Icap_PhysicalHeight"},
        {0x1113, "Icap_Shadow"}, {0x1114, "Icap_Frames"}, {0x1116, "Icap_XNativeResolution"},
        {0x1117, "Icap_YNativeResolution"}, {0x1118, "Icap_XResolution"}, {0x1119, "Icap_YResolution"},
        {0x111A, "Icap_MaxFrames"}, {0x111B, "Icap_Tiles"}, {0x111C, "Icap_BitOrder"},
        {0x111D, "Icap_CCITTKFactor"}, {0x111E, "Icap_LightPath"}, {0x111F, "Icap_PixelFlavor"},
        {0x1120, "Icap_PlanarChunky"}, {0x1121, "Icap_Rotation"}, {0x1122, "Icap_SupportedSizes"},
        {0x1123, "Icap_Threshold"}, {0x1124, "Icap_XScaling"}, {0x1125, "Icap_YScaling"},
        {0x1126, "Icap_BitOrderCodes"}, {0x1127, "Icap_PixelFlavorCodes"}, {0x1128, "Icap_JPEGPixelType"},
        {0x112A, "Icap_TimeFill"}, {0x112B, "Icap_BitDepth"}, {0x112C, "Icap_BitDepthReduction"},
        {0x112D, "Icap_UndefinedImageSize"}, {0x112E, "Icap_ImageDataSet"}, {0x112F, "Icap_ExtImageInfo"},
        {0x1130, "Icap_MinimumHeight"}, {0x1131, "Icap_MinimumWidth"},
        {0x1134, "Icap_AutoDiscardBlankPages"}, {0x1136, "Icap_FlipRotation"},
        {0x1137, "Icap_BarcodeDetectionEnabled"}, {0x1138, "Icap_SupportedBarcodeTypes"},
        {0x1139, "Icap_BarcodeMaxSearchPriorities"}, {0x113A, "Icap_BarcodeSearchPriorities"},
        {0x113B, "Icap_BarcodeSearchMode"}, {0x113C, "Icap_BarcodeMaxRetries"},
        {0x113D, "Icap_BarcodeTimeout"}, {0x113E, "Icap_ZoomFactor"},
        {0x113F, "Icap_PatchCodeDetectionEnabled"}, {0x1140, "Icap_SupportedPatchCodeTypes"},
        {0x1141, "Icap_PatchCodeMaxSearchPriorities"}, {0x1142, "Icap_PatchCodeSearchPriorities"},
        {0x1143, "Icap_PatchCodeSearchMode"}, {0x1144, "Icap_PatchCodeMaxRetries"},
        {0x1145, "Icap_PatchCodeTimeout"}, {0x1146, "Icap_FlashUsed2"}, {0x1147, "Icap_ImageFilter"},
        {0x1148, "Icap_NoiseFilter"}, {0x1149, "Icap_Overscan"}, {0x1150, "Icap_AutomaticBorderDetection"},
        {0x1151, "Icap_AutomaticDeskew"}, {0x1152, "Icap_AutomaticRotate"}, {0x1153, "Icap_JPEGQuality"},
        {0x1154, "Icap_FeederType"}, {0x1155, "Icap_ICCProfile"}, {0x1156, "Icap_AutoSize"},
        {0x1157, "Icap_AutomaticCropUsesFrame"}, {0x1158, "Icap_AutomaticLengthDetection"},
        {0x1159, "Icap_AutomaticColorEnabled"}, {0x115A, "Icap_AutomaticColorNonColorPixelType"},
        {0x115B, "Icap_ColorManagementEnabled"}, {0x115C, "Icap_ImageMerge"},
        {0x115D, "Icap_ImageMergeHeightThreshold"}, {0x115E, "Icap_SupportedExtImageInfo"},
        {0x115F, "Icap_FilmType"}, {0x1160, "Icap_Mirror"}, {0x1161, "Icap_JPEGSubSampling"},
        {0x1202, "Acap_XferMech"},
    };
    // clang-format on
    return Names;
}

// Gives a printable name for any code, including codes that the table doesn't have, so callers
// need not check first. For example, 0x0101 becomes "Icap_PixelType", while 0x8001, which has no
// row, becomes "$8001". The result is meant for people to read: nothing here turns such a text
// back into a code.
QString GetCapabilityName(uint16_t code) {
    // A linear scan, because the table isn't in numeric order. The first row with the code wins,
    // so a second row with the same code would never be found here, although a full listing would
    // still show it.
    for (const TCapabilityName& row : CapabilityNames())
        if (row.Code == code)
            return row.Name;
    // The precision pads with zeros to four hexadecimal digits, so 0x0002 gives "$0002". As the
    // parameter has 16 bits, four digits are always enough, and the fallback texts all have the
    // same length.
    return QString::asprintf("$%.4X", code);
}

// Joins the names in the order of the list and keeps duplicates. A list of 0x1000 and 0x8001
// becomes "Cap_Author, $8001". ValueText uses this for the one capability whose values are
// themselves capability codes.
QString CapabilityCodesToNames(const TPXIntegerList& codes) {
    QStringList names;
    // The list holds wider integers, and the cast keeps their low 16 bits. A code that was stored
    // as a negative number still finds its name that way: -32767 becomes 0x8001.
    for (int code : codes.Items())
        names << GetCapabilityName(uint16_t(code));
    // An empty list gives a dash, so that a line of a listing doesn't end after its colon.
    return names.isEmpty() ? "-" : names.join(", ");
}

}
